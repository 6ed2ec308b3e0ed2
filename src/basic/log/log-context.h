#pragma once
// Extra journal fields that every record of the calling thread carries while they are pushed:
// LogFields fields(log_context_new("UNIT=", name));
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <stddef.h>
#include <sys/uio.h>

struct LogContext {
    unsigned references;
    char **fields; // "NAME=value" each
    struct iovec *vectors;
    size_t vector_count;
    char *key; // ends in "="
    char *value;
    bool owned;
    LogContext *next, *previous; // the thread's list, the latest first
};

CV_API_BEGIN
// NULL when there is nothing to push or no memory: the records then go without these fields.
// The same pointers pushed again give another reference to the same entry.
LogContext *log_context_new(const char *key, const char *value);
LogContext *log_context_new_strv(char **fields, bool owned);
LogContext *log_context_new_iov(struct iovec *vectors, size_t count, bool owned);
LogContext *log_context_new_strv_consume(char **fields);
LogContext *log_context_new_iov_consume(struct iovec *vectors, size_t count);

LogContext *log_context_ref(LogContext *context);
LogContext *log_context_unref(LogContext *context); // on the thread that pushed it

size_t log_context_num_contexts(void);
size_t log_context_num_fields(void);
bool log_context_enabled(void); // to ask before building fields for the consuming calls
CV_API_END

using LogFields = Owned<LogContext, log_context_unref>;

// The latest context of the calling thread, for the writer of journal records.
const LogContext *log_context_first();
