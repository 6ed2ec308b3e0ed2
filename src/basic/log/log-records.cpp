/*
 * Logs records made of several NAME=value fields, and the diagnostics for configuration files. A
 * record goes whole to the log daemon when the target uses the journal and a connection is there;
 * otherwise only its MESSAGE= field goes on, through dispatch. log_struct_internal makes the
 * fields from a list of formats, log_struct_iovec_internal takes them ready made, and the syntax
 * calls build such a list from the file, line and unit. When the daemon doesn't get a formatted
 * record, the arguments are read a second time to find the text.
 */
#include "basic/log/log-records.h"

#include "basic/io/io-vectors.h"
#include "basic/log/error-names.h"
#include "basic/log/journal-datagram.h"
#include "basic/log/log-state.h"
#include "basic/process/process-identity.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"

#include <printf.h>
#include <wchar.h>

constexpr size_t LINE_MAX_SIZE = 2048;
constexpr size_t CONVERSIONS_MAX = 128;
constexpr size_t FIELDS_MAX = 512; // each takes two parts of a datagram at least
constexpr size_t FIELDS_SURE_TO_FIT = 200;

const unsigned char _log_message_dummy = 0;

static log_syntax_callback_t syntax_callback;
static void *syntax_callback_userdata;

void skip_format_arguments(const char *format, va_list arguments) {
    int types[CONVERSIONS_MAX];
    // The next format in a list is found only by reading exactly the arguments of this one, each
    // with its right type. "%.*s" yields two types, an int and a string, and "%m" none.
    const size_t count = parse_printf_format(format, CONVERSIONS_MAX, types);
    // parse_printf_format returns how many it needs even when the array is smaller, so this must
    // hold before types is read.
    check(count <= CONVERSIONS_MAX);
    for (size_t i = 0; i < count; i++) {
        // Tested before the base type, because "%n" comes as PA_INT with the pointer flag.
        if (types[i] & PA_FLAG_PTR) {
            (void) va_arg(arguments, void *);
            continue;
        }
        // Default promotions decide what was passed: char and short arrive as int, float as
        // double.
        switch (types[i] & ~PA_FLAG_MASK) {
        case PA_INT:
        case PA_CHAR:
            if (types[i] & (PA_FLAG_LONG | PA_FLAG_LONG_LONG))
                (void) va_arg(arguments, long long);
            else
                (void) va_arg(arguments, int);
            break;
        case PA_WCHAR:
            (void) va_arg(arguments, wint_t);
            break;
        case PA_STRING:
        case PA_WSTRING:
        case PA_POINTER:
            (void) va_arg(arguments, void *);
            break;
        case PA_FLOAT:
        case PA_DOUBLE:
            if (types[i] & PA_FLAG_LONG_DOUBLE)
                (void) va_arg(arguments, long double);
            else
                (void) va_arg(arguments, double);
            break;
        default:
            check_not_reached();
        }
    }
}

int log_format_iovec(struct iovec *vectors, size_t length, size_t *count, bool newline_separator, int error,
                     const char *format, va_list arguments) {
    // Keeps room for a field and its separator, whether or not one is written: with 512 slots and
    // no separators 511 fields fit, and further formats are dropped without an error.
    for (; format && *count + 1 < length; format = va_arg(arguments, const char *)) {
        char *text;
        va_list own;
        va_copy(own, arguments);
        // Set anew for each format, since %m reads errno and the calls of the previous round may
        // have changed it. vasprintf gets a copy of the list because it uses up what it is given.
        errno = plain_errno(error);
        const int size = vasprintf(&text, format, own);
        va_end(own);
        if (size < 0)
            return -EINVAL;
        skip_format_arguments(format, arguments);
        vectors[(*count)++] = iovec_of(text, static_cast<size_t>(size));
        if (newline_separator)
            vectors[(*count)++] = iovec_of("\n");
    }
    return 0;
}

static bool is_text(const struct iovec &field) {
    // The length goes first because a field needs no NUL. "MESSAGE_ID=" doesn't match: its eighth
    // character is '_', not '='.
    return field.iov_len >= strlen("MESSAGE=") && memcmp(field.iov_base, "MESSAGE=", strlen("MESSAGE=")) == 0;
}

static size_t find_text(const struct iovec *fields, size_t count) {
    size_t i = 0;
    while (i < count && !is_text(fields[i]))
        i++;
    return i;
}

// True when the log daemon has the record.
static bool send_record(const LogMessage &message, const struct iovec *fields, size_t count) {
    if (!target_uses_journal(log_state.target) || log_state.journal < 0)
        return false;
    JournalDatagram datagram(message);
    // Where some have to be left out, the text goes first.
    const size_t text = count > FIELDS_SURE_TO_FIT ? find_text(fields, count) : count;
    if (text < count)
        (void) datagram.add(fields[text]);
    for (size_t i = 0; i < count; i++)
        if (i != text && !datagram.add(fields[i]))
            break;
    datagram.log_do_context();
    return datagram.send() > 0;
}

static int dispatch(const LogMessage &message, char *text) {
    return log_dispatch_internal(message.level, message.error, message.file, message.line, message.func,
                                 nullptr, nullptr, nullptr, nullptr, text);
}

int log_struct_iovec_internal(int level, int error, const char *file, int line, const char *func,
                              const struct iovec *fields, size_t count) {
    if (log_drops(level))
        return log_result(error);
    const KeepErrno keep;
    const LogMessage message{with_facility(level), error, file, line, func};
    if (send_record(message, fields, count))
        return log_result(error);

    const size_t text = find_text(fields, count);
    if (text == count)
        return log_result(error);
    const char *value = static_cast<const char *>(fields[text].iov_base) + strlen("MESSAGE=");
    // The field has a length but perhaps no NUL, and dispatch takes a writable string, hence the
    // copy.
    const size_t length = strnlen(value, fields[text].iov_len - strlen("MESSAGE="));
    const OwnedString copy(strndup(value, length));
    if (copy)
        return dispatch(message, copy.get());
    // Without memory for the copy the stack has to do: a value of 3000 bytes is cut to 2047 and a
    // NUL.
    char cut[LINE_MAX_SIZE];
    *static_cast<char *>(mempcpy(cut, value, length < sizeof cut ? length : sizeof cut - 1)) = 0;
    return dispatch(message, cut);
}

// The whole record for the log daemon. False when it has to be logged in another way.
static bool send_formatted(const LogMessage &message, const char *format, va_list arguments) {
    if (!target_uses_journal(log_state.target))
        return false;
    if (log_state.open_when_needed && !log_state.prohibit_ipc)
        (void) log_open_journal();
    struct iovec fields[FIELDS_MAX];
    size_t count = 0;
    const bool sent =
        log_state.journal >= 0 &&
        log_format_iovec(fields, FIELDS_MAX, &count, false, message.error, format, arguments) >= 0 &&
        send_record(message, fields, count);
    // Runs after success and failure alike, since log_format_iovec leaves count at the strings it
    // made even when it fails.
    while (count > 0)
        iovec_done(&fields[--count]);
    if (log_state.open_when_needed)
        log_close();
    return sent;
}

int log_struct_internal(int level, int error, const char *file, int line, const char *func,
                        const char *format, ...) {
    if (log_drops(level))
        return log_result(error);
    const KeepErrno keep;
    const LogMessage message{with_facility(level), error, file, line, func};
    va_list arguments;
    va_start(arguments, format);
    const bool sent = send_formatted(message, format, arguments);
    va_end(arguments);
    if (sent)
        return log_result(error);

    // The first pass used up the arguments, so the list starts over. Each field is formatted into
    // 2048 bytes on the stack, which leaves 2039 for the text after "MESSAGE=" and the NUL.
    va_start(arguments, format);
    for (; format; format = va_arg(arguments, const char *)) {
        char field[LINE_MAX_SIZE];
        field[0] = 0;
        va_list own;
        va_copy(own, arguments);
        errno = plain_errno(error);
        (void) vsnprintf(field, sizeof field, format, own);
        va_end(own);
        if (char *text = startswith(field, "MESSAGE=")) {
            (void) dispatch(message, text);
            break;
        }
        skip_format_arguments(format, arguments);
    }
    va_end(arguments);
    return log_result(error);
}

void set_log_syntax_callback(log_syntax_callback_t callback, void *userdata) {
    // One callback can't directly replace another: the old one has to be cleared first, and its
    // userdata with it.
    check(!syntax_callback || !callback);
    check(!syntax_callback_userdata || !userdata);
    syntax_callback = callback;
    syntax_callback_userdata = userdata;
}

int log_syntax_internal(const char *unit, int level, const char *config_file, unsigned config_line, int error,
                        const char *file, int line, const char *func, const char *format, ...) {
    if (syntax_callback)
        syntax_callback(unit, level, syntax_callback_userdata);
    if (log_drops(level))
        return log_result(error);

    const KeepErrno keep;
    char text[LINE_MAX_SIZE];
    text[0] = 0;
    va_list arguments;
    va_start(arguments, format);
    // Any %m is resolved here. The formats below take the finished text through %s, so percent
    // signs in it stay as they are.
    errno = plain_errno(error);
    (void) vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);

    // Comes last, so that its absence ends the list.
    const char *unit_field = !unit ? nullptr : getpid_cached() == 1 ? "UNIT=%s" : "USER_UNIT=%s";
    constexpr const char *id = "MESSAGE_ID=c772d24e9a884cbeb9ea12625c306c01";
    if (config_file && config_line > 0)
        return log_struct_internal(level, error, file, line, func, id, "CONFIG_FILE=%s", config_file,
                                   "CONFIG_LINE=%u", config_line, "MESSAGE=%s:%u: %s", config_file,
                                   config_line, text, unit_field, unit, nullptr);
    if (config_file)
        return log_struct_internal(level, error, file, line, func, id, "CONFIG_FILE=%s", config_file,
                                   "MESSAGE=%s: %s", config_file, text, unit_field, unit, nullptr);
    if (unit)
        return log_struct_internal(level, error, file, line, func, id, "MESSAGE=%s: %s", unit, text,
                                   unit_field, unit, nullptr);
    return log_struct_internal(level, error, file, line, func, id, "MESSAGE=%s", text, nullptr);
}

int log_syntax_invalid_utf8_internal(const char *unit, int level, const char *config_file,
                                     unsigned config_line, const char *file, int line, const char *func,
                                     const char *value) {
    // The value isn't valid text, so the message shows it escaped. shown is null when there is no
    // value, which is why or_none stands below.
    const OwnedString shown(value ? utf8_escape_invalid(value) : nullptr);
    (void) log_syntax_internal(unit, level, config_file, config_line, synthetic_errno(EINVAL), file, line,
                               func, "String is not UTF-8 clean, ignoring assignment: %s",
                               or_none(shown.get()));
    return -EINVAL;
}
