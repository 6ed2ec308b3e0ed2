#pragma once
// The exact bytes of one message for each kind of target.
#include "basic/log/log.h"

struct LogMessage {
    int level; // with the facility
    int error;
    const char *file;
    int line;
    const char *func;
    const char *object_field = nullptr; // "UNIT="
    const char *object = nullptr;
    const char *extra_field = nullptr;
    const char *extra = nullptr;
    const char *prefix = nullptr;
    const char *text = nullptr; // one line
};

// 1: written, 0: there is no connection or the message was refused, negative: the connection failed.
int write_to_journal(const LogMessage &message);
int write_to_syslog(const LogMessage &message);
int write_to_kmsg(const LogMessage &message);
int write_to_console(const LogMessage &message);
