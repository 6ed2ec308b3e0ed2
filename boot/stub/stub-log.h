#pragma once
// The boot stub's messages, printed on the firmware's console. A message begins with the mark of its level;
// without one it always prints.
#include "boot/stub/message-format.h"

#define STUB_ERROR "\0013ERROR: "
#define STUB_WARNING "\0014WARNING: "
#define STUB_INFO "\0016"
#define STUB_DEBUG "\0017DEBUG: "

constexpr int STUB_LOG_DEFAULT = 5, STUB_LOG_QUIET = 4, STUB_LOG_DEBUG = 10;
extern int stub_log_level; // messages below it are printed

// The number of characters formatted, -1 when the message had to be cut.
[[gnu::format(printf, 1, 2)]] int stub_log(const char *format, ...);
void stub_puts(const char *text);
void stub_con_out(const char16_t *text);

// Takes the kernel unpacker's complaints.
void stub_decompress_failed(const char *text);
