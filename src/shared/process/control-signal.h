#pragma once
// Commands that daemons take by the signal SIGRTMIN+18 with a value: the log's level and target, and memory.
#include "fundamental/api.h"
#include "libcorvane/cv-event/event-loop.h"

enum ControlCommand : int {
    COMMAND_LOG_LEVEL_BASE = 0x100, // to 0x107: plus the level
    COMMAND_CONSOLE = 0x200,
    COMMAND_JOURNAL = 0x201,
    COMMAND_KMSG = 0x202,
    COMMAND_NULL = 0x203,
    COMMAND_MEMORY_PRESSURE = 0x300,
    COMMAND_MALLOC_INFO = 0x301,
};

// What a daemon may hand over with the signal source, to release memory its own way.
struct TrimHandler {
    int (*trim)(cv_event_source *s, void *userdata);
    void *userdata;
};

CV_API_BEGIN
// The callback of a signal source; its userdata is a TrimHandler or NULL.
int sigrtmin18_handler(cv_event_source *s, const signalfd_siginfo *info, void *userdata);
CV_API_END
