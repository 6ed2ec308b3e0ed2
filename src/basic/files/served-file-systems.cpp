#include "basic/files/served-file-systems.h"

#include "basic/files/file-reading.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/process/descriptor-sweep.h"
#include "basic/process/process-identity.h"
#include "basic/process/process-reference.h"
#include "basic/time/time-values.h"
#include "basic/users/user-identity.h"
#include "fundamental/result.h"

#include <algorithm>
#include <poll.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>
#include <unistd.h>

// The last field of the line, where the kernel has put no text of the user's before this option.
static uid_t mounter_of(const char *line) {
    static constexpr char option[] = ",user_id=";
    const char *options = strrchr(line, ' ');
    const char *user = options ? strstr(options, option) : nullptr;
    return user ? static_cast<uid_t>(strtoul(user + strlen(option), nullptr, 10)) : 0;
}

int file_system_is_served(dev_t device, uid_t *ret_mounter) {
    static constexpr char devices[] = "/sys/class/bdi";
    char path[sizeof devices + 16];
    snprintf(path, sizeof path, "%s/0:%u", devices, minor(device));
    const bool is_listed = major(device) == 0 && access(path, F_OK) >= 0;
    if (major(device) != 0 || (!is_listed && access(devices, F_OK) >= 0))
        return 0;

    OwnedString table;
    TRY(read_full_file("/proc/self/mountinfo", Out(table), nullptr));
    for (char *line = table.get(), *next; line; line = next) {
        next = strchr(line, '\n');
        if (next)
            *next++ = '\0';
        unsigned above, below;
        if (sscanf(line, "%*u %*u %u:%u", &above, &below) == 2 && makedev(above, below) == device) {
            *ret_mounter = mounter_of(line);
            return 1;
        }
    }
    *ret_mounter = UID_NOBODY; // of a mount that only others see; or, without /sys, of files in layers
    return is_listed;
}

// ---- Asking ----

namespace {
struct Question {
    dev_t device;
    PidRef asker;         // nothing ends it before the answer
    usec_t entered;       // root's only
    usec_t begin, waited; // users' only: how long process 1 has waited since then
};

struct Look {
    int (*look)(const void *what);
    const void *what;
    int fd;
    int *result = nullptr;
};
} // namespace
static constinit Question questions[256] = {};
// The disks of a server may have to wake up first. While one is gone, the others get less, as those of users
// do, which get so much in all for a while: enough for a dozen services of a busy machine that all start with
// a look at a disk far away. What healthy ones take doesn't count.
static constexpr usec_t PATIENCE = 10 * USEC_PER_SEC, LESS_PATIENCE = USEC_PER_SEC, IN_ALL = 5 * USEC_PER_SEC,
                        USUAL = 50 * USEC_PER_MSEC, A_WHILE = USEC_PER_MINUTE, GOOD_FOR = USEC_PER_SEC;
static dev_t left_alone; // by the last look

// It may stay for ever, and must keep nothing open as long.
static int look_for_caller(void *data) {
    const Look *own = static_cast<Look *>(data);
    reset_cached_pid();
    log_forget_fds(); // what is refused is still told
    log_set_open_when_needed(true);
    if (close_all_fds_without_malloc(&own->fd, own->fd >= 0) >= 0)
        *own->result = own->look(own->what);
    return 0;
}

// Older kernels and some containers have no descriptor that tells the end of a process.
static bool ends_in_time(const PidRef &asker, usec_t patience) {
    if (asker.fd >= 0)
        return fd_wait_for_event(asker.fd, POLLIN, patience) > 0;
    for (const usec_t end = now(CLOCK_MONOTONIC) + patience; is_running_child(asker.pid);
         (void) usleep(USEC_PER_MSEC))
        if (now(CLOCK_MONOTONIC) >= end)
            return false;
    return true;
}

static bool is_pending(const Question &question) { return !ends_in_time(question.asker, 0); }

// Null while it is pending. A new one takes the place of the one that was needed least.
static Question *question_about(dev_t device) {
    Question *question = std::ranges::find(questions, device, &Question::device);
    if (question == std::end(questions)) {
        question = std::ranges::min_element(questions, {}, [](const Question &q) {
            return is_pending(q) ? USEC_INFINITY : std::max(q.entered, q.begin);
        });
        if (!is_pending(*question)) {
            pidref_done(&question->asker);
            *question = {.device = device};
        }
    }
    return is_pending(*question) ? nullptr : question;
}

static int ask(Question *question, Look look, usec_t patience) {
    void *const shared =
        mmap(nullptr, sizeof *look.result, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (shared == MAP_FAILED)
        return -errno;
    const OnExit release([=] { munmap(shared, sizeof *look.result); });
    look.result = static_cast<int *>(shared);
    *look.result = -EHOSTDOWN;
    pidref_done(&question->asker); // it has ended late
    const pid_t asker = TRY(clone_with_nested_stack(look_for_caller, SIGCHLD, &look));
    TRY(pidref_set_pid(&question->asker, asker));
    if (ends_in_time(question->asker, patience)) {
        (void) wait_for_terminate(asker, nullptr);
        pidref_done(&question->asker);
    }
    return *look.result;
}

int enter_in_time(dev_t device, int fd) {
    const Question *last = std::ranges::find(questions, device, &Question::device);
    if (last != std::end(questions) && now(CLOCK_MONOTONIC) < last->entered + GOOD_FOR)
        return 0;
    uid_t mounter;
    if (TRY(file_system_is_served(device, &mounter)) == 0)
        return 0;
    const auto is_gone = [](const Question &q) { return q.begin == 0 && is_pending(q); };
    const usec_t patience = std::ranges::any_of(questions, is_gone) ? LESS_PATIENCE : PATIENCE;
    if (Question *question = mounter == 0 ? question_about(device) : nullptr) {
        OwnedString path;
        TRY(fd_get_path(fd, Out(path)));
        const auto has_room = [](const void *place) {
            struct statfs status;
            return statfs(static_cast<const char *>(place), &status) < 0 ? -errno : 0;
        };
        if (ask(question, {has_room, path.get(), -EBADF}, patience) != -EHOSTDOWN) {
            question->entered = now(CLOCK_MONOTONIC);
            return 0;
        }
        log_warning("The file system at %s doesn't answer, going on as if it weren't there.", path.get());
    }
    left_alone = device;
    return -EHOSTDOWN;
}

int ask_in_time(int (*look)(const void *what), const void *what, int fd) {
    left_alone = 0;
    const int r = look(what);
    if (r > 0 || !left_alone)
        return r;
    const usec_t begin = now(CLOCK_MONOTONIC);
    Question *const question = question_about(left_alone);
    if (question && (question->begin == 0 || begin > question->begin + A_WHILE)) {
        question->begin = begin;
        question->waited = 0;
    }
    if (!question || question->waited >= IN_ALL)
        return -EHOSTDOWN;
    const int answer = ask(question, {look, what, fd}, LESS_PATIENCE);
    const usec_t took = now(CLOCK_MONOTONIC) - begin;
    question->waited += took > USUAL ? took : 0;
    if (question->waited >= IN_ALL || is_pending(*question))
        log_warning("A user's file system, %u:%u, answers too slowly, leaving it alone for a while.",
                    major(question->device), minor(question->device));
    return answer;
}

void stop_asking() {
    for (const Question &question : questions)
        if (is_pending(question))
            (void) pidref_kill(&question.asker, SIGKILL);
}
