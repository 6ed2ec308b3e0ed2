#include "shared/process/control-signal.h"

#include "basic/log/log.h"
#include "basic/process/process-facts.h"
#include "basic/process/signal-names.h"
#include "basic/text/text-stream.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/text-basics.h"

#include <malloc.h>
#include <sys/signalfd.h>

static void log_malloc_info() {
    MemStream stream = {};
    FILE *f = memstream_init(&stream);
    if (!f) {
        log_oom();
        return;
    }
    if (malloc_info(0, f) < 0)
        log_error_errno(errno, "Failed to invoke malloc_info(): %m");
    else
        memstream_dump(LOG_INFO, &stream);
    memstream_done(&stream);
}

int sigrtmin18_handler(cv_event_source *s, const signalfd_siginfo *info, void *userdata) {
    check(s);
    check(info);
    OwnedString sender;
    (void) pid_get_comm(static_cast<pid_t>(info->ssi_pid), Out(sender));
    const char *signal = signal_to_string(static_cast<int>(info->ssi_signo));
    const int pid = static_cast<int>(info->ssi_pid);

    // A plain kill() carries no value, whatever stands in the field.
    if (info->ssi_code != SI_QUEUE) {
        log_notice("Received control signal %s from process %i (%s) without command value, ignoring.", signal,
                   pid, or_none(sender.get()));
        return 0;
    }
    const int command = info->ssi_int;
    log_debug("Received control signal %s from process %i (%s) with command 0x%08x.", signal, pid,
              or_none(sender.get()), static_cast<unsigned>(command));

    switch (command) {
    case COMMAND_LOG_LEVEL_BASE ... COMMAND_LOG_LEVEL_BASE + LOG_DEBUG:
        log_set_max_level(command - COMMAND_LOG_LEVEL_BASE);
        return 0;
    case COMMAND_CONSOLE:
        (void) log_set_target_and_open(LOG_TARGET_CONSOLE);
        return 0;
    case COMMAND_JOURNAL:
        (void) log_set_target_and_open(LOG_TARGET_JOURNAL);
        return 0;
    case COMMAND_KMSG:
        (void) log_set_target_and_open(LOG_TARGET_KMSG);
        return 0;
    case COMMAND_NULL:
        (void) log_set_target_and_open(LOG_TARGET_NULL);
        return 0;
    case COMMAND_MEMORY_PRESSURE: {
        const auto *handler = static_cast<const TrimHandler *>(userdata);
        if (handler && handler->trim)
            return handler->trim(s, handler->userdata);
        (void) cv_event_trim_memory();
        return 0;
    }
    case COMMAND_MALLOC_INFO:
        log_malloc_info();
        return 0;
    default:
        log_notice("Received control signal %s with unknown command 0x%08x, ignoring.", signal,
                   static_cast<unsigned>(command));
        return 0;
    }
}
