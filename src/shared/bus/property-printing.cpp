/*
 * Prints the properties in a bus message as lines of text, choosing the form by the type of the
 * value and, for unsigned numbers, also by the property's name. Each entry passes the filter
 * first, then goes to the caller's print function and, if that declines it, to the printers here.
 * Those turn the value into text and end in one function that compares it with an expected value
 * and writes the line. Throughout, 1 means that the value was read from the message and 0 that it
 * is still there, so the reading position stays right for the next entry.
 */
#include "shared/bus/property-printing.h"

#include "basic/files/mount-points.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/namespace-names.h"
#include "basic/system/kernel-names.h"
#include "basic/text/binary-text.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/time/time-values.h"
#include "fundamental/result.h"

#include <initializer_list>
#include <inttypes.h>
#include <stdio.h>

int bus_print_property_value(const char *name, const char *expected_value, BusPrintPropertyFlags flags,
                             const char *value) {
    check(name);
    // The comparison is with the text as it would be shown, not with the raw value, and a mismatch
    // is no error: the property is just left out.
    if (expected_value && !streq(expected_value, value))
        return 0;
    if (is_empty(value) && !(flags & BUS_PRINT_PROPERTY_SHOW_EMPTY))
        return 0;
    if (flags & BUS_PRINT_PROPERTY_ONLY_VALUE)
        puts(or_empty(value));
    else
        printf("%s=%s\n", name, or_empty(value));
    return 0;
}

int bus_print_property_valuef(const char *name, const char *expected_value, BusPrintPropertyFlags flags,
                              const char *format, ...) {
    const OwnedString text = TRY_NEW(FORMATTED_ARGUMENTS(format));
    return bus_print_property_value(name, expected_value, flags, text.get());
}

// ---- What the names of numbers tell ----

static bool begins_and_ends(const char *name, const char *begin, const char *end) {
    return startswith(name, begin) && endswith(name, end);
}

static bool is_timestamp(const char *name) {
    return endswith(name, "Timestamp") ||
           streq_any(name, "NextElapseUSecRealtime", "LastTriggerUSec", "TimeUSec", "RTCTimeUSec");
}

// What the highest value stands for, or NULL when it is a value like any other.
static const char *meaning_of_highest(const char *name) {
    // For these names the highest 64-bit value isn't a quantity. CPUUsageNSec, for example, gets
    // here by its ending, while IPIngressBytes begins with "IP" rather than "IO" and so reaches
    // its own test further down.
    if (streq_any(name, "CPUWeight", "StartupCPUWeight", "IOWeight", "StartupIOWeight", "CPUShares",
                  "StartupCPUShares", "BlockIOWeight", "StartupBlockIOWeight", "MemoryCurrent",
                  "MemoryAvailable", "TasksCurrent") ||
        begins_and_ends(name, "Memory", "Current") || begins_and_ends(name, "Memory", "Peak") ||
        begins_and_ends(name, "IO", "Bytes") || begins_and_ends(name, "IO", "Operations") ||
        endswith(name, "NSec"))
        return "[not set]";
    // Comparing only the ending also covers names with something in front, such as
    // DefaultMemoryLow or StartupMemoryMax.
    for (const char *limit : {"MemoryLow", "MemoryMin", "MemoryHigh", "MemoryMax", "MemorySwapMax",
                              "MemoryZSwapMax", "MemoryLimit"})
        if (endswith(name, limit))
            return "infinity";
    if (streq_any(name, "TasksMax", "DefaultTasksMax") || startswith(name, "Limit") ||
        startswith(name, "DefaultLimit"))
        return "infinity";
    if (streq_any(name, "IPIngressBytes", "IPIngressPackets", "IPEgressBytes", "IPEgressPackets"))
        return "[no data]";
    return nullptr;
}

static int namespaces_text(uint64_t allowed, OwnedString *ret) {
    // The value is a mask of the namespace types that are allowed, and bits outside this constant
    // are dropped. With none allowed the restriction is total and the text is "yes"; with all of
    // them allowed it is "no"; anything between is given as a list of names.
    constexpr uint64_t ALL = 0x7e020000;
    allowed &= ALL;
    if (allowed != 0 && allowed != ALL)
        return namespace_flags_to_string(allowed, Out(*ret));
    *ret = TRY_NEW(copy_text(yes_no(allowed == 0)));
    return 0;
}

static int print_uint64(const char *name, const char *expected, BusPrintPropertyFlags flags, uint64_t value) {
    const auto print = [&](const char *text) {
        return bus_print_property_value(name, expected, flags, text);
    };
    char buffer[FORMAT_TIMESPAN_MAX];
    // Points in time must be tested before spans, as names like LastTriggerUSec also contain
    // "USec" and would otherwise be shown as a duration.
    if (is_timestamp(name))
        return print(format_timestamp(buffer, sizeof buffer, value));
    if (strstr(name, "USec"))
        return print(format_timespan(buffer, sizeof buffer, value, 0));
    if (streq(name, "CoredumpFilter"))
        return bus_print_property_valuef(name, expected, flags, "0x%" PRIx64, value);
    if (streq(name, "MountFlags")) {
        const char *propagation = mount_propagation_flag_to_string(value);
        // A value without a name is an error here, which ends the printing of the whole message.
        return propagation ? print(propagation) : -EINVAL;
    }
    OwnedString text;
    if (streq(name, "RestrictNamespaces")) {
        TRY(namespaces_text(value, &text));
        return print(text.get());
    }
    if (streq_any(name, "CapabilityBoundingSet", "AmbientCapabilities")) {
        TRY(capability_set_to_string(value, Out(text)));
        return print(text.get());
    }
    if (value == 0 && streq_any(name, "CPUWeight", "StartupCPUWeight"))
        return print("idle");
    // Only the highest value is replaced: TasksMax shows "infinity" for it, but 512 stays "512".
    // The names handled above never get this far.
    const char *meaning = value == UINT64_MAX ? meaning_of_highest(name) : nullptr;
    return meaning ? print(meaning) : bus_print_property_valuef(name, expected, flags, "%" PRIu64, value);
}

static int print_uint32(const char *name, const char *expected, BusPrintPropertyFlags flags, uint32_t value) {
    // Modes are shown in octal with at least four digits, so 18 becomes "0022" and 493 becomes
    // "0755".
    if (strstr(name, "UMask") || strstr(name, "Mode"))
        return bus_print_property_valuef(name, expected, flags, "%04o", value);
    if (value == UINT32_MAX && streq_any(name, "UID", "GID"))
        return bus_print_property_value(name, expected, flags, "[not set]");
    return bus_print_property_valuef(name, expected, flags, "%" PRIu32, value);
}

// ---- Values by type ----

// Lists are shown whole, also where a value is expected.
static int print_list(const char *name, BusPrintPropertyFlags flags, const char *text) {
    return bus_print_property_value(name, nullptr, flags, text);
}

static int print_array(const char *name, cv_bus_message *m, BusPrintPropertyFlags flags,
                       const char *contents) {
    OwnedString text;
    if (streq(contents, "s")) {
        TRY(cv_bus_message_enter_container(m, 'a', contents));
        const char *item;
        while (TRY(cv_bus_message_read_basic(m, 's', &item)) > 0) {
            // Quoting keeps items that contain spaces apart in the joined line, and the flag makes
            // an empty item visible as a pair of quotes.
            const OwnedString quoted(TRY_NEW(shell_maybe_quote(item, SHELL_ESCAPE_EMPTY)));
            if (!strextend_with_separator(InOut(text), " ", quoted.get()))
                return -ENOMEM;
        }
        TRY(cv_bus_message_exit_container(m));
        TRY(print_list(name, flags, text.get()));
        return 1;
    }
    // Nothing has been read at this point, so the caller can still skip the array as a whole.
    if (!streq_any(contents, "y", "u"))
        return 0;
    const void *items;
    size_t size;
    TRY(cv_bus_message_read_array(m, *contents, &items, &size));
    if (*contents == 'y')
        text = OwnedString(TRY_NEW(hexmem(items, size)));
    else
        for (size_t i = 0; i < size / sizeof(uint32_t); ++i)
            TRY(strextendf(InOut(text), "%08" PRIx32, static_cast<const uint32_t *>(items)[i]));
    TRY(print_list(name, flags, text.get()));
    return 1;
}

// 1 when the value was read, 0 when there is no way to print this type.
static int bus_print_property(const char *name, const char *expected, cv_bus_message *m,
                              BusPrintPropertyFlags flags) {
    char type;
    const char *contents;
    TRY(cv_bus_message_peek_type(m, &type, &contents));
    if (type == 'a')
        return print_array(name, m, flags, contents);
    // Types not in this list are left unread, so that the caller can report and skip them.
    if (!strchr("sbixdut", type))
        return 0;
    union {
        const char *s;
        int b;
        int32_t i;
        uint32_t u;
        int64_t x;
        uint64_t t;
        double d;
    } value;
    // The read fills the member that belongs to the type; the switch must look at that same
    // member.
    TRY(cv_bus_message_read_basic(m, type, &value));
    switch (type) {
    case 's':
        // A line break would look like another property.
        TRY(bus_print_property_value(name, expected, flags,
                                     strchr(value.s, '\n') ? "[unprintable]" : value.s));
        break;
    case 'b':
        // Booleans are compared by meaning, so an expected "true" or "1" both match a value shown
        // as "yes". An expected text that is no boolean gives a negative number and matches
        // nothing. As the comparison is done here, none is passed on.
        if (!expected || parse_boolean(expected) == value.b)
            TRY(bus_print_property_value(name, nullptr, flags, yes_no(value.b)));
        break;
    case 'i':
        TRY(bus_print_property_valuef(name, expected, flags, "%" PRIi32, value.i));
        break;
    case 'x':
        TRY(bus_print_property_valuef(name, expected, flags, "%" PRIi64, value.x));
        break;
    case 'd':
        TRY(bus_print_property_valuef(name, expected, flags, "%g", value.d));
        break;
    case 'u':
        TRY(print_uint32(name, expected, flags, value.u));
        break;
    case 't':
        TRY(print_uint64(name, expected, flags, value.t));
        break;
    }
    return 1;
}

// ---- All of them ----

static bool is_selected(const char *name, char **filter, const char **ret_expected) {
    *ret_expected = nullptr;
    // A bare name in the filter wins over an entry with a value: given both "Id" and "Id=a", the
    // property is shown whatever it holds.
    if (!filter || strv_contains(filter, name))
        return true;
    for (const char *entry : each_string(filter)) {
        const char *rest = startswith(entry, name);
        // For the name "Id" the entry "Id=a" leaves "=a", so "a" is expected. An entry "IdX=a"
        // leaves "X=a" and is passed over. The result points into the filter and lives as long as
        // it does.
        if (rest && *rest == '=') {
            *ret_expected = rest + 1;
            return true;
        }
    }
    return false;
}

static int print_property_or_skip(const char *name, const char *expected, cv_bus_message *m,
                                  bus_message_print_t func, BusPrintPropertyFlags flags) {
    const char *contents;
    TRY(cv_bus_message_peek_type(m, nullptr, &contents));
    TRY(cv_bus_message_enter_container(m, 'v', contents));
    // The caller's function must return 0 only if it left the value unread, because the general
    // printer then reads it from the same position.
    int r = func ? TRY(func(name, expected, m, flags)) : 0;
    if (r == 0)
        r = TRY(bus_print_property(name, expected, m, flags));
    if (r == 0) {
        // When a value is expected nothing is shown, since an unreadable one can't be compared
        // with it.
        if ((flags & BUS_PRINT_PROPERTY_SHOW_EMPTY) && !expected)
            printf("%s=[unprintable]\n", name);
        // The value has to be consumed even if it isn't shown, so that the variant can be left at
        // its end.
        TRY(cv_bus_message_skip(m, contents));
    }
    return cv_bus_message_exit_container(m);
}

int bus_message_print_all_properties(cv_bus_message *m, bus_message_print_t func, char **filter,
                                     BusPrintPropertyFlags flags, Set **found_properties) {
    check(m);
    TRY(cv_bus_message_enter_container(m, 'a', "{sv}"));
    while (TRY(cv_bus_message_enter_container(m, 'e', "sv")) > 0) {
        const char *name, *expected;
        TRY(cv_bus_message_read_basic(m, 's', &name));
        // Names are collected before the filter applies, so the set also holds properties that
        // aren't printed. It keeps copies, as the name itself belongs to the message.
        if (found_properties && set_put_strdup(found_properties, name) < 0)
            return log_oom();
        if (is_selected(name, filter, &expected))
            TRY(print_property_or_skip(name, expected, m, func, flags));
        else
            TRY(cv_bus_message_skip(m, "v"));
        TRY(cv_bus_message_exit_container(m));
    }
    TRY(cv_bus_message_exit_container(m));
    return 0;
}

int bus_print_all_properties(cv_bus *bus, const char *destination, const char *path, bus_message_print_t func,
                             char **filter, BusPrintPropertyFlags flags, Set **found_properties) {
    check(bus);
    check(destination);
    check(path);
    BusError error;
    OwnedMessage reply;
    TRY(cv_bus_call_method(bus, destination, path, "org.freedesktop.DBus.Properties", "GetAll", &error,
                           Out(reply), "s", ""));
    // The reply is held until printing is over, because the names and texts read from it point
    // into it.
    return bus_message_print_all_properties(reply.get(), func, filter, flags, found_properties);
}
