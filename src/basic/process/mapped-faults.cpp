/*
 * Puts zero pages in the place of mapped pages whose access raised SIGBUS, and queues their
 * addresses. The handler stores each address in a free slot of a fixed array, null meaning free,
 * and the two pop functions empty slots by atomic exchange. A counter beside the array also
 * carries the overflow mark, which stays until sigbus_pop_rest() has found the array empty.
 */
#include "basic/process/mapped-faults.h"

#include "basic/process/signal-names.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"

#include <errno.h>
#include <signal.h>
#include <stdint.h>
#include <sys/mman.h>

constexpr int QUEUE_SIZE = 64;

// Written by the handler, which may run at any time in any thread: no locks, nothing that allocates.
static void *faulted_pages[QUEUE_SIZE];
static int queued; // above the size of the queue once an address was lost

static unsigned installations;
static struct sigaction previous_action;
static size_t size_of_page; // asked for before the handler needs it

static bool exchange(void **slot, void *expected, void *desired) {
    return __atomic_compare_exchange_n(slot, &expected, desired, false, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST);
}

static void sigbus_push(void *page) {
    for (void *&slot : faulted_pages)
        if (exchange(&slot, nullptr, page)) {
            __atomic_fetch_add(&queued, 1, __ATOMIC_SEQ_CST);
            return;
        }
    // No slot was free. Adding the queue's size marks the loss once: 64 becomes 128, and a second
    // loss finds 128 and changes nothing.
    int count = __atomic_load_n(&queued, __ATOMIC_SEQ_CST);
    while (count <= QUEUE_SIZE && !__atomic_compare_exchange_n(&queued, &count, count + QUEUE_SIZE, false,
                                                               __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST))
        ;
}

static bool take_page(void **ret_address) {
    for (void *&slot : faulted_pages) {
        void *page = __atomic_load_n(&slot, __ATOMIC_SEQ_CST);
        // The exchange fails when another thread took this page since the load. Its address must
        // not be given out twice.
        if (!page || !exchange(&slot, page, nullptr))
            continue;
        __atomic_fetch_sub(&queued, 1, __ATOMIC_SEQ_CST);
        *ret_address = page;
        return true;
    }
    return false;
}

int sigbus_pop(void **ret_address) {
    check(ret_address);
    for (;;) {
        const int count = __atomic_load_n(&queued, __ATOMIC_SEQ_CST);
        if (count == 0)
            return 0;
        if (count >= QUEUE_SIZE)
            return -EOVERFLOW;
        // Another thread may have taken the last address since the count was read, so the count is
        // read again.
        if (take_page(ret_address))
            return 1;
    }
}

bool sigbus_pop_rest(void **ret_address) {
    check(ret_address);
    if (take_page(ret_address))
        return true;
    // Takes the overflow mark away: of 128, the 64 pages taken leave 64, and this makes it 0.
    int count = __atomic_load_n(&queued, __ATOMIC_SEQ_CST);
    while (count >= QUEUE_SIZE && !__atomic_compare_exchange_n(&queued, &count, count - QUEUE_SIZE, false,
                                                               __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST))
        ;
    return false;
}

static void sigbus_handler(int signal, siginfo_t *info, void *) {
    check(signal == SIGBUS);
    check(info);
    if (info->si_code != BUS_ADRERR || !info->si_addr) {
        // This signal isn't about a missing page, so whoever handled SIGBUS before gets it.
        check(sigaction(SIGBUS, &previous_action, nullptr) >= 0);
        propagate_signal(signal, info);
        return;
    }
    void *page = reinterpret_cast<void *>(reinterpret_cast<uintptr_t>(info->si_addr) & ~(size_of_page - 1));
    sigbus_push(page);
    // The instruction runs again after the return, and now reads zeros.
    check(mmap(page, size_of_page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED, -1, 0) ==
          page);
}

void sigbus_install() {
    if (installations++ > 0)
        return;
    size_of_page = page_size();
    struct sigaction action = {};
    action.sa_sigaction = sigbus_handler;
    action.sa_flags = SA_SIGINFO;
    check(sigaction(SIGBUS, &action, &previous_action) >= 0);
}

void sigbus_reset() {
    if (installations == 0 || --installations > 0)
        return;
    check(sigaction(SIGBUS, &previous_action, nullptr) >= 0);
}
