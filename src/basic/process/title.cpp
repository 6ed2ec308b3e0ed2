#include "basic/process/title.h"

#include "basic/log/log.h"
#include "basic/process/capabilities.h"
#include "basic/process/process-identity.h"
#include "fundamental/error-classes.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/text-basics.h"

#include <stdint.h>
#include <sys/mman.h>
#include <sys/prctl.h>

#include <linux/capability.h>

int saved_argc = 0;
char **saved_argv = nullptr;

// The memory that /proc/self/cmdline shows since the process was renamed.
static char *shown_memory = nullptr;
static size_t shown_size = 0;
static bool try_to_move = true;

static int set_mm(int field, const char *position) {
    return prctl(PR_SET_MM, field, reinterpret_cast<unsigned long>(position), 0, 0) < 0 ? -errno : 0;
}

static void set_argument_end(const char *end) {
    const int r = set_mm(PR_SET_MM_ARG_END, end);
    if (r < 0)
        log_debug_errno(r, "PR_SET_MM_ARG_END failed, proceeding without: %m");
}

enum class Moved { Nothing, EndOnly, All };

// The kernel wants the start to lie before the end, so which one can move first depends on the addresses.
static Moved point_arguments_to(const char *start, const char *end) {
    int r = set_mm(PR_SET_MM_ARG_START, start);
    if (r >= 0) {
        set_argument_end(end);
        return Moved::All;
    }
    if (ERRNO_IS_PRIVILEGE(r)) {
        log_debug_errno(r, "PR_SET_MM_ARG_START failed: %m");
        return Moved::Nothing;
    }
    log_debug_errno(r, "PR_SET_MM_ARG_START failed, attempting PR_SET_MM_ARG_END hack: %m");
    r = set_mm(PR_SET_MM_ARG_END, end);
    if (r < 0) {
        log_debug_errno(r, "PR_SET_MM_ARG_END hack failed, proceeding without: %m");
        return Moved::Nothing;
    }
    r = set_mm(PR_SET_MM_ARG_START, start);
    if (r < 0) {
        log_debug_errno(r, "PR_SET_MM_ARG_START still failed, proceeding without: %m");
        return Moved::EndOnly;
    }
    return Moved::All;
}

static void move_arguments(const char *name, size_t length) {
    if (!try_to_move)
        return;
    try_to_move = false; // until it has worked once more

    const int allowed = have_effective_cap(CAP_SYS_RESOURCE);
    if (allowed <= 0) {
        if (allowed < 0)
            log_debug_errno(allowed, "Failed to check if we have enough privileges: %m");
        else
            log_debug("Skipping PR_SET_MM, as we don't have privileges.");
        return;
    }

    if (shown_size >= length + 1) {
        memcpy(shown_memory, name, length + 1);
        set_argument_end(shown_memory + length + 1);
        try_to_move = true;
        return;
    }

    const size_t size = ALIGN_TO(length + 1, page_size());
    if (size == SIZE_MAX) {
        log_debug("The requested argument is too long.");
        return;
    }
    void *memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) {
        log_debug_errno(errno, "mmap() failed: %m");
        return;
    }
    char *start = static_cast<char *>(memcpy(memory, name, length + 1));
    const Moved moved = point_arguments_to(start, start + length + 1);
    if (moved == Moved::Nothing)
        (void) munmap(start, size);
    if (moved != Moved::All)
        return; // with one end in the new memory, that memory has to stay
    if (shown_memory)
        (void) munmap(shown_memory, shown_size);
    shown_memory = start;
    shown_size = size;
    try_to_move = true;
}

// Writes the name over a text without making it longer. Returns whether it fitted.
static bool overwrite(char *text, const char *name, size_t length) {
    const size_t room = strlen(text);
    strncpy(text, name, room);
    return length <= room;
}

int rename_process(const char *name) {
    if (is_empty(name))
        return -EINVAL;
    if (!is_main_thread())
        return -EPERM;
    const size_t length = strlen(name);
    constexpr size_t task_name_max = 15;
    bool fitted = length <= task_name_max;
    if (prctl(PR_SET_NAME, name) < 0)
        log_debug_errno(errno, "PR_SET_NAME failed: %m");

    if (program_invocation_name) {
        fitted &= overwrite(program_invocation_name, name, length);
        char *slash = strrchr(program_invocation_name, '/');
        program_invocation_short_name = slash ? slash + 1 : program_invocation_name;
    }

    move_arguments(name, length);

    if (saved_argc > 0) {
        if (saved_argv[0])
            fitted &= overwrite(saved_argv[0], name, length);
        for (int i = 1; i < saved_argc && saved_argv[i]; i++)
            memset(saved_argv[i], 0, strlen(saved_argv[i]));
    }
    return fitted;
}
