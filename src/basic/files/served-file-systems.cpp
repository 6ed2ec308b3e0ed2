#include "basic/files/served-file-systems.h"

#include "basic/files/file-reading.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/process/child-process.h"
#include "basic/process/process-reference.h"
#include "basic/time/time-values.h"
#include "basic/users/user-identity.h"
#include "fundamental/result.h"

#include <algorithm>
#include <linux/close_range.h>
#include <poll.h>
#include <sched.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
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
    if (major(device) != 0 || (access(path, F_OK) < 0 && access(devices, F_OK) >= 0))
        return 0;

    OwnedString table;
    TRY(read_full_file("/proc/self/mountinfo", Out(table), nullptr));
    *ret_mounter = UID_NOBODY; // of a mount that only others see
    for (char *line = table.get(), *next; line; line = next) {
        next = strchr(line, '\n');
        if (next)
            *next++ = '\0';
        unsigned above, below;
        if (sscanf(line, "%*u %*u %u:%u", &above, &below) == 2 && makedev(above, below) == device) {
            *ret_mounter = mounter_of(line);
            break;
        }
    }
    return 1;
}

// ---- Asking ----

namespace {
struct Question {
    dev_t device;
    PidRef asker; // nothing ends it before the answer
    usec_t answered;
};
} // namespace
static constinit Question questions[16] = {};
static constexpr usec_t PATIENCE = USEC_PER_SEC, GOOD_FOR = USEC_PER_SEC;

// It may stay for ever, and must keep nothing open as long.
static int ask(void *path) {
    struct statfs status;
    if (close_range(0, ~0u, CLOSE_RANGE_UNSHARE) >= 0)
        (void) statfs(static_cast<const char *>(path), &status);
    return 0;
}

static bool has_ended(const Question &question, usec_t patience) {
    return question.asker.fd < 0 || fd_wait_for_event(question.asker.fd, POLLIN, patience) != 0;
}

int file_system_answers(dev_t device, int fd) {
    Question *question = std::ranges::find(questions, device, &Question::device);
    if (question == std::end(questions))
        question = std::ranges::find_if(questions, [](const Question &q) { return has_ended(q, 0); });
    if (question == std::end(questions) || !has_ended(*question, 0))
        return -EHOSTDOWN;
    if (question->device == device && now(CLOCK_MONOTONIC) < question->answered + GOOD_FOR)
        return 0;

    OwnedString path;
    TRY(fd_get_path(fd, Out(path)));
    pidref_done(&question->asker);
    question->device = device;
    const pid_t asker = TRY(clone_with_nested_stack(ask, CLONE_FILES | SIGCHLD, path.get()));
    TRY(pidref_set_pid(&question->asker, asker));
    if (!has_ended(*question, PATIENCE))
        return -EHOSTDOWN;
    question->answered = now(CLOCK_MONOTONIC);
    return 0;
}
