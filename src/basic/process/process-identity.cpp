/*
 * Answers who the calling process is from one process-wide PID cache. The cache goes from UNKNOWN
 * through BEING_FILLED to the PID, and a fork handler sets it back in the child. The main-thread,
 * service-manager and process 1 tests rest on that PID, so a child that skipped the fork handlers
 * has to call reset_cached_pid() first.
 */
#include "basic/process/process-identity.h"

#include "basic/log/log.h"

#include <pthread.h>
#include <sys/prctl.h>
#include <unistd.h>

static constexpr pid_t UNKNOWN = 0, BEING_FILLED = -1;

pid_t cached_pid = UNKNOWN;
static thread_local int main_thread = 0; // 1 yes, -1 no, 0 not known yet

void reset_cached_pid(void) {
    __atomic_store_n(&cached_pid, UNKNOWN, __ATOMIC_SEQ_CST);
    // The thread that forked is the main thread of the child, whatever it was before.
    main_thread = 0;
}

pid_t getpid_cached(void) {
    static bool forks_reset_it = false;

    const pid_t known = __atomic_load_n(&cached_pid, __ATOMIC_ACQUIRE);
    if (known > 0)
        return known;
    pid_t expected = UNKNOWN;
    // One thread wins the exchange and fills the cache. A loser doesn't wait: it asks the kernel
    // itself, or takes the PID that was stored meanwhile and is now in expected.
    if (!__atomic_compare_exchange_n(&cached_pid, &expected, BEING_FILLED, false, __ATOMIC_SEQ_CST,
                                     __ATOMIC_SEQ_CST))
        return expected == BEING_FILLED ? getpid() : expected;

    const pid_t pid = getpid();
    if (!forks_reset_it) {
        if (pthread_atfork(nullptr, nullptr, reset_cached_pid) != 0) {
            // Without the handler a forked child would inherit the parent's PID, so nothing stays
            // cached.
            __atomic_store_n(&cached_pid, UNKNOWN, __ATOMIC_SEQ_CST);
            return pid;
        }
        forks_reset_it = true;
    }
    __atomic_store_n(&cached_pid, pid, __ATOMIC_SEQ_CST);
    return pid;
}

bool is_main_thread(void) {
    if (main_thread == 0)
        main_thread = getpid_cached() == gettid() ? 1 : -1;
    return main_thread > 0;
}

// A forked child has another PID and so stops counting as the service manager.
static pid_t service_manager;
void become_service_manager(void) { service_manager = getpid_cached(); }
bool is_service_manager(void) { return service_manager == getpid_cached(); }

int is_reaper_process(void) {
    if (getpid_cached() == 1)
        return 1;
    int on = 0;
    return prctl(PR_GET_CHILD_SUBREAPER, &on, 0, 0, 0) < 0 ? -errno : on != 0;
}

int make_reaper_process(bool on) {
    if (getpid_cached() == 1)
        return on ? 0 : -EINVAL; // process 1 always reaps
    return prctl(PR_SET_CHILD_SUBREAPER, static_cast<unsigned long>(on), 0, 0, 0) < 0 ? -errno : 0;
}

int must_be_root(void) {
    return geteuid() == 0 ? 0 : log_error_errno(synthetic_errno(EPERM), "Need to be root.");
}
