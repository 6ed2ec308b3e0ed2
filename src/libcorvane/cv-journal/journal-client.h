#pragma once
// Sends records to the log daemon: lists of fields, messages and errors. Where no daemon listens they vanish
// and the result is 0.
#include "fundamental/api.h"

#include <stdarg.h>
#include <stddef.h>
#include <sys/uio.h>

CV_API_BEGIN
// Fields are "NAME=value"; values may hold any bytes.
int cv_journal_sendv(const struct iovec *fields, size_t count);
// Each format makes one field and is followed by its own arguments; NULL ends the list.
int cv_journal_send(const char *format, ...) __attribute__((sentinel));
int cv_journal_print(int priority, const char *format, ...) __attribute__((format(printf, 2, 3)));
int cv_journal_printv(int priority, const char *format, va_list arguments)
    __attribute__((format(printf, 2, 0)));
// What errno says, after the message if there is one.
int cv_journal_perror(const char *message);

// The same with the place in the source: "CODE_FILE=a.c", "CODE_LINE=7", and the bare name of the function.
int cv_journal_sendv_with_location(const char *file, const char *line, const char *func,
                                   const struct iovec *fields, size_t count);
int cv_journal_send_with_location(const char *file, const char *line, const char *func, const char *format,
                                  ...) __attribute__((sentinel));
int cv_journal_print_with_location(int priority, const char *file, const char *line, const char *func,
                                   const char *format, ...) __attribute__((format(printf, 5, 6)));
int cv_journal_printv_with_location(int priority, const char *file, const char *line, const char *func,
                                    const char *format, va_list arguments)
    __attribute__((format(printf, 5, 0)));
int cv_journal_perror_with_location(const char *file, const char *line, const char *func,
                                    const char *message);

// A socket whose lines become records; level_prefix lets "<3>" before a line choose its priority.
int cv_journal_stream_fd(const char *identifier, int priority, int level_prefix);

// All records of the process go through one socket.
int journal_fd_nonblock(bool nonblock);
void close_journal_fd(void); // for memory checkers only; does nothing without one
CV_API_END
