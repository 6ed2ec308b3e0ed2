/*
 * Turns the text of unit settings into D-Bus properties, each a structure of a name and a variant.
 * A table lookup finds the encoder for a name; the encoder parses the text and then writes through
 * a SettingRecord, mostly by way of append_setting(). Parsing comes before writing, so a refused
 * value leaves the message untouched. Most number encoders are stamped out by two macros, which
 * differ in how the parser hands over its result.
 */
#include "shared/bus/setting-encoders.h"

#include "basic/files/mount-points.h"
#include "basic/log/log-names.h"
#include "basic/log/log.h"
#include "basic/net/protocol-names.h"
#include "basic/net/socket-address.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/process-facts.h"
#include "basic/process/signal-names.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-parse.h"
#include "shared/confinement/secure-bits.h"
#include "shared/confinement/system-call-filters.h"
#include "shared/core-dumps/core-dumps.h"
#include "shared/machine/control-group-making.h"

// The first match wins, and its result is returned as it is, including a failure. The 0 at the end
// lets callers go on to another table.
int append_listed(std::span<const SettingNames> settings, cv_bus_message *m, const char *name,
                  const char *value) {
    for (const SettingNames &setting : settings)
        for (const char *known : setting.names)
            if (streq(name, known))
                return setting.encode(m, name, value);
    return 0;
}

int SettingRecord::done() {
    // close() lowers the depth even after a failure, when it no longer touches the message, so
    // this loop ends in either case. For a plain setting it closes the variant and then the
    // structure around it.
    while (depth_ > 0)
        close();
    return result_ < 0 ? log_error_errno(result_, "Failed to create bus message: %m") : 1;
}

// ---- Texts ----

int bus_append_string(cv_bus_message *m, const char *name, const char *value) {
    // The text isn't checked, so a bad value has to be noticed by the receiver.
    return append_setting(m, name, "s", value);
}

int bus_append_strv(cv_bus_message *m, const char *name, const char *value, ExtractFlags flags) {
    OwnedStrings words;
    const int r = strv_split(Out(words), value, nullptr, flags);
    if (r < 0)
        return r == -ENOMEM ? log_oom() : log_error_errno(r, "Invalid syntax: %s", value);
    // An empty text has no words and is sent as an empty array.
    return SettingRecord(m, name, "as").add_texts(words.get()).done();
}
int append_words(cv_bus_message *m, const char *name, const char *value) {
    return bus_append_strv(m, name, value, EXTRACT_UNQUOTE);
}
int append_unescaped_words(cv_bus_message *m, const char *name, const char *value) {
    return bus_append_strv(m, name, value, EXTRACT_UNQUOTE | EXTRACT_CUNESCAPE);
}

// The size is in bytes; 0 sends an empty array.
int bus_append_byte_array(cv_bus_message *m, const char *name, const void *bytes, size_t size) {
    return SettingRecord(m, name, "ay").add_array('y', bytes, size).done();
}

// The set stays the caller's; just the bytes made from it are freed here.
int append_number_set(cv_bus_message *m, const char *name, const CPUSet *set, const char *what) {
    OwnedBlock<uint8_t> bits;
    size_t size;
    const int r = cpu_set_to_dbus(set, Out(bits), &size);
    return r < 0 ? log_error_errno(r, "Failed to serialize %s: %m", what)
                 : bus_append_byte_array(m, name, bits.get(), size);
}
int append_number_list(cv_bus_message *m, const char *name, const char *value, const char *what) {
    CPUSet set = {};
    // Runs on both ways out, so what parsing put into the set is freed after a failure, too.
    const OnExit clean([&] { cpu_set_reset(&set); });
    const int r = parse_cpu_set(value, &set);
    return r < 0 ? log_error_errno(r, "Failed to parse %s value: %s", name, value)
                 : append_number_set(m, name, &set, what);
}

// ---- Numbers, read by the parsers that unit files have, too ----

static int append_number(cv_bus_message *m, const char *name, int value) {
    // These overloads pick the D-Bus type from the C++ type, so that the type letter and the size
    // of the argument agree. A parser that stores an unsigned is thus sent as "u", one that stores
    // a uint64_t as "t".
    return append_setting(m, name, "i", value);
}
static int append_number(cv_bus_message *m, const char *name, unsigned value) {
    return append_setting(m, name, "u", value);
}
static int append_number(cv_bus_message *m, const char *name, int64_t value) {
    return append_setting(m, name, "x", value);
}
static int append_number(cv_bus_message *m, const char *name, uint64_t value) {
    return append_setting(m, name, "t", value);
}

// The type of the number is deduced from the parser. The two names differ where a setting is
// renamed: errors show the one that the user wrote, the message gets sent_name.
template <typename Number>
static int append_stored(int (*parse)(const char *text, Number *ret), cv_bus_message *m, const char *name,
                         const char *value, const char *sent_name) {
    Number number;
    const int r = parse(value, &number);
    return r < 0 ? log_error_errno(r, "Failed to parse %s=%s: %m", name, value)
                 : append_number(m, sent_name, number);
}

// Gives -EINVAL whatever the parser returned, so its callers needn't keep the parser's own error.
static int refuse(const char *name, const char *value) {
    return log_error_errno(-EINVAL, "Failed to parse %s: %s", name, value);
}

// Binds the base, since STORED wants a parser with two arguments. With 1024, "4K" is 4096.
static int parse_binary_size(const char *text, uint64_t *ret) { return parse_size(text, 1024, ret); }
// "kill" is no errno name and gets its own number before the errno parser sees it.
static int parse_errno_or_action(const char *text) {
    return streq(text, "kill") ? SECCOMP_ERRNO_KILL : parse_errno(text);
}

// Two kinds of parsers: the first one stores the number, the second one returns it.
#define STORED(encoder, parse)                                                                               \
    int encoder(cv_bus_message *m, const char *name, const char *value) {                                    \
        return append_stored(parse, m, name, value, name);                                                   \
    }
// The result is an int, so these settings are sent as "i". Just negative numbers mean refusal; 0
// is a valid value. A parser whose valid results can be negative, such as one for nice levels,
// belongs under STORED.
#define RETURNED(encoder, parse)                                                                             \
    int encoder(cv_bus_message *m, const char *name, const char *value) {                                    \
        const int number = parse(value);                                                                     \
        return number < 0 ? refuse(name, value) : append_number(m, name, number);                            \
    }
// Changing a parser's output type here changes the type on the bus as well, which the receiver
// must expect.
STORED(bus_append_parse_mode, parse_mode)
STORED(bus_append_safe_atoi, safe_atoi)
STORED(bus_append_safe_atou, safe_atou)
STORED(bus_append_safe_atou64, safe_atollu)
STORED(bus_append_safe_atoi64, safe_atolli)
STORED(bus_append_parse_size, parse_binary_size)
STORED(bus_append_parse_nsec, parse_nsec)
STORED(bus_append_cg_weight_parse, cg_weight_parse)
STORED(bus_append_cg_cpu_weight_parse, cg_cpu_weight_parse)
STORED(bus_append_cg_cpu_shares_parse, cg_cpu_shares_parse)
STORED(bus_append_cg_blkio_weight_parse, cg_blkio_weight_parse)
STORED(bus_append_parse_nice, parse_nice)
STORED(bus_append_ioprio_parse_priority, ioprio_parse_priority)
STORED(bus_append_coredump_filter_mask_from_string, coredump_filter_mask_from_string)
STORED(bus_append_mount_propagation_flag_from_string, mount_propagation_flag_from_string)
RETURNED(bus_append_ioprio_class_from_string, ioprio_class_from_string)
RETURNED(bus_append_sched_policy_from_string, sched_policy_from_string)
RETURNED(bus_append_signal_from_string, signal_from_string)
RETURNED(bus_append_log_level_from_string, log_level_from_string)
RETURNED(bus_append_log_facility_unshifted_from_string, log_facility_unshifted_from_string)
RETURNED(bus_append_secure_bits_from_string, secure_bits_from_string)
RETURNED(bus_append_seccomp_parse_errno_or_action, parse_errno_or_action)
RETURNED(bus_append_ip_tos_from_string, ip_tos_from_string)
RETURNED(bus_append_parse_ip_protocol, parse_ip_protocol)

int bus_append_parse_boolean(cv_bus_message *m, const char *name, const char *value) {
    // The result has three cases: negative for text that is no boolean, else 0 or 1, which "b"
    // takes as an int.
    const int b = parse_boolean(value);
    return b < 0 ? refuse(name, value) : append_setting(m, name, "b", b);
}

int bus_append_parse_sec_rename(cv_bus_message *m, const char *name, const char *value) {
    // For "TimeoutStartSec" unit - name is 12, so the name sent is "TimeoutStartUSec", and "5s"
    // goes with it as 5000000. A name without the ending is a mistake in a table and fails the
    // check.
    const char *unit = endswith(name, "Sec");
    check(unit);
    const OwnedString sent = format_text("%.*sUSec", int(unit - name), name);
    return sent ? append_stored(parse_sec, m, name, value, sent.get()) : log_oom();
}
