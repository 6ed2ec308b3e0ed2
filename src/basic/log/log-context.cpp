/*
 * Keeps a list of extra log fields per thread for as long as someone holds a reference to them.
 * Unless there is nothing to push, the log_context_new calls hand their pointers to push, which
 * adds a reference to an entry with the same pointers or puts a new entry at the head. The last
 * log_context_unref takes the entry off the list and frees its data if they are owned. The list
 * and its field count are thread-local and change together, without locks.
 */
#include "basic/log/log-context.h"

#include "basic/io/io-vectors.h"
#include "basic/log/log.h"
#include "basic/text/environment-block.h"
#include "basic/text/string-vector.h"
#include "fundamental/memory-blocks.h"

#include <limits.h>

static thread_local LogContext *contexts; // the latest first
static thread_local size_t field_count;

static size_t fields_of(const LogContext *context) {
    return strv_length(context->fields) + context->vector_count + (context->key != nullptr);
}

static void log_context_attach(LogContext *context) {
    field_count += fields_of(context);
    context->next = contexts;
    if (contexts)
        contexts->previous = context;
    contexts = context;
}

static void detach(LogContext *context) {
    // Counted anew from the entry, so an array has to keep its length while it is pushed: one that
    // grew from 2 strings to 3 would take 3 off a total that got 2.
    const size_t fields = fields_of(context);
    check(field_count >= fields);
    field_count -= fields;
    (context->previous ? context->previous->next : contexts) = context->next;
    if (context->next)
        context->next->previous = context->previous;
}

// Another reference to an entry with the same pointers, or a new one.
static LogContext *push(const LogContext &wanted) {
    for (LogContext *known = contexts; known; known = known->next)
        if (known->key == wanted.key && known->value == wanted.value && known->fields == wanted.fields &&
            known->vectors == wanted.vectors && known->vector_count == wanted.vector_count) {
            // Two owners of the same pointers would free them twice, so only borrowed data may
            // meet an entry that is already in the list.
            check(!wanted.owned);
            return log_context_ref(known);
        }
    LogContext *context = make_object<LogContext>(LogContext(wanted));
    if (context)
        log_context_attach(context);
    return context;
}

LogContext *log_context_new(const char *key, const char *value) {
    check(key && endswith(key, "="));
    check(value);
    // owned stays false: the strings remain the caller's and have to last until the final unref.
    return push({.references = 1, .key = const_cast<char *>(key), .value = const_cast<char *>(value)});
}

LogContext *log_context_new_strv(char **fields, bool owned) {
    // An array without strings still becomes an entry, with 0 fields; only a null array is turned
    // away.
    return fields ? push({.references = 1, .fields = fields, .owned = owned}) : nullptr;
}

LogContext *log_context_new_iov(struct iovec *vectors, size_t count, bool owned) {
    if (!vectors || count == 0)
        return nullptr;
    return push({.references = 1, .vectors = vectors, .vector_count = count, .owned = owned});
}

LogContext *log_context_new_strv_consume(char **fields) {
    LogContext *context = log_context_new_strv(fields, true);
    if (!context)
        strv_free(fields);
    return context;
}

LogContext *log_context_new_iov_consume(struct iovec *vectors, size_t count) {
    LogContext *context = log_context_new_iov(vectors, count, true);
    // Also reached for an array with count 0, so the caller has given the memory away whatever the
    // result.
    if (!context)
        iovec_array_free(vectors, count);
    return context;
}

LogContext *log_context_ref(LogContext *context) {
    if (!context)
        return nullptr;
    check(context->references > 0);
    check(context->references < UINT_MAX);
    context->references++;
    return context;
}

LogContext *log_context_unref(LogContext *context) {
    if (!context)
        return nullptr;
    check(context->references > 0);
    if (--context->references > 0)
        return nullptr;
    // Has to come before the frees, since detach counts the strings in fields.
    detach(context);
    if (context->owned) {
        strv_free(context->fields);
        iovec_array_free(context->vectors, context->vector_count);
        free(context->key);
        free(context->value);
    }
    return destroy_object(context);
}

const LogContext *log_context_first() { return contexts; }
size_t log_context_num_fields() { return field_count; }

size_t log_context_num_contexts() {
    size_t count = 0;
    for (const LogContext *context = contexts; context; context = context->next)
        count++;
    return count;
}

bool log_context_enabled() {
    static int enabled = -1; // not read yet
    if (log_get_max_level() == LOG_DEBUG)
        return true;
    if (enabled < 0) {
        // The answer is kept for all threads, so later changes of the variable have no effect;
        // unset and unparsable are both stored as 0.
        const int r = getenv_bool_secure("CORVANE_ENABLE_LOG_CONTEXT");
        if (r < 0 && r != -ENXIO)
            (void) log_debug_errno(r, "Failed to parse $CORVANE_ENABLE_LOG_CONTEXT, ignoring: %m");
        enabled = r > 0;
    }
    return enabled;
}
