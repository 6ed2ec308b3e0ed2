/*
 * Tells how the values of each cell type are handled, as an array with one entry per type. An
 * entry says how a value is read from variadic arguments, how many bytes it takes, and how it is
 * shown, ordered and converted to JSON. The functions get the plain bytes of a cell and know its
 * type from their template argument or their place in the array. Text functions either write to
 * the buffer, return a constant, or return null to have the table's replacement text shown; the
 * matching JSON functions mostly give null for the same values.
 */
#include "shared/tools/table-record.h"

#include "basic/files/file-identity.h"
#include "basic/net/ip-address.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/signal-names.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/time/time-values.h"
#include "basic/users/user-identity.h"
#include "fundamental/check.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/json/json-build.h"

#include <arpa/inet.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <type_traits>
#include <utility>

using Buffer = char (&)[CELL_TEXT_MAX];

// Stands for no mode. json_number_or_null() tests for the same value, so text and JSON agree on
// it.
constexpr mode_t NO_MODE = static_cast<mode_t>(-1);

// ---- Taking arguments ----

static const void *take_nothing(Arguments &, ValueStorage &) { return nullptr; }
// The argument is the address of the value itself, so the storage stays unused and the memory
// remains the caller's.
static const void *take_pointer(Arguments &arguments, ValueStorage &) {
    return va_arg(arguments.list, const void *);
}
// The result points into the storage and is good for as long as that is. A value has to fit its 16
// bytes.
template <typename Value> static const void *store(Value value, ValueStorage &storage) {
    return memcpy(storage.bytes, &value, sizeof value);
}
template <typename Value> static const void *take(Arguments &arguments, ValueStorage &storage) {
    return store(va_arg(arguments.list, Value), storage);
}
// Types narrower than int arrive promoted to int, and reading them as themselves would be
// undefined. A value that the type can't hold, such as 300 for uint8_t, fails the check instead of
// being cut to 44.
template <typename Value> static const void *take_narrow(Arguments &arguments, ValueStorage &storage) {
    const int value = va_arg(arguments.list, int);
    check(std::in_range<Value>(value));
    return store(static_cast<Value>(value), storage);
}
// A bool arrives as an int as well; anything but zero counts as true.
static const void *take_boolean(Arguments &arguments, ValueStorage &storage) {
    return store(va_arg(arguments.list, int) != 0, storage);
}

// ---- Order ----

template <typename Value> static int order(const void *a, const void *b) {
    // Compared rather than subtracted, as a difference could overflow or lose its sign when it
    // becomes an int.
    const Value left = value_as<Value>(a), right = value_as<Value>(b);
    return left < right ? -1 : left > right;
}
// Bytes are compared from the first one on, which for IPv6 addresses in network order is their
// numeric order.
template <size_t size> static int order_bytes(const void *a, const void *b) { return memcmp(a, b, size); }
static int order_texts(const void *a, const void *b) {
    return strcmp(static_cast<const char *>(a), static_cast<const char *>(b));
}
static int order_paths(const void *a, const void *b) {
    return path_compare(static_cast<const char *>(a), static_cast<const char *>(b));
}
static int order_lists(const void *a, const void *b) {
    return strv_compare(value_as<strv_view>(a), value_as<strv_view>(b));
}
static int order_devices(const void *a, const void *b) {
    const dev_t left = value_as<dev_t>(a), right = value_as<dev_t>(b);
    // The bits of major and minor are interleaved in dev_t, so comparing whole numbers would mix
    // devices: with glibc 8:256 is 0x100800 and 9:0 is 0x900, yet 8:256 belongs first.
    const unsigned left_parts[] = {major(left), minor(left)}, right_parts[] = {major(right), minor(right)};
    const int by_major = order<unsigned>(&left_parts[0], &right_parts[0]);
    return by_major ? by_major : order<unsigned>(&left_parts[1], &right_parts[1]);
}

// ---- Text ----

static const char *formatted(Buffer buffer, const char *format, auto... values) {
    (void) snprintf(buffer, sizeof buffer, format, values...);
    // Returning the buffer itself is what makes table_data_format() copy the text into the cell.
    return buffer;
}
// Values are widened to long or unsigned long first, so one format for each signedness serves all
// the sizes.
template <typename Value> static const char *number_text(const void *value, Buffer buffer) {
    if constexpr (std::is_signed_v<Value>)
        return formatted(buffer, "%li", static_cast<long>(value_as<Value>(value)));
    else
        return formatted(buffer, "%lu", static_cast<unsigned long>(value_as<Value>(value)));
}
// There is no prefix: 255 is shown as ff.
template <typename Value> static const char *hex_text(const void *value, Buffer buffer) {
    return formatted(buffer, "%lx", static_cast<unsigned long>(value_as<Value>(value)));
}
static const char *percent_text(const void *value, Buffer buffer) {
    return formatted(buffer, "%i%%", value_as<int>(value));
}

// The words are constants, so the buffer isn't needed and the cell keeps no copy.
static const char *boolean_text(const void *value, Buffer) { return yes_no(value_as<bool>(value)); }
static const char *mark_text(const void *value, Buffer) {
    return special_glyph(value_as<bool>(value) ? GLYPH_CHECK : GLYPH_CROSS);
}

// Times that can't be formatted show a dash, whatever replacement text the table has; null would
// have selected that text.
static const char *or_dash(const char *text) { return text ? text : "-"; }
template <TimestampStyle style> static const char *time_text(const void *value, Buffer buffer) {
    return or_dash(format_timestamp_style(buffer, sizeof buffer, value_as<usec_t>(value), style));
}
// The clock is part of the cell type, so realtime and monotonic stamps need different types to be
// measured against the right one.
template <clockid_t clock, bool implicit_left>
static const char *distance_text(const void *value, Buffer buffer) {
    return or_dash(
        format_timestamp_relative_full(buffer, sizeof buffer, value_as<usec_t>(value), clock, implicit_left));
}
template <usec_t accuracy> static const char *span_text(const void *value, Buffer buffer) {
    return or_dash(format_timespan(buffer, sizeof buffer, value_as<usec_t>(value), accuracy));
}

static const char *size_text(const void *value, Buffer buffer) {
    return format_bytes_full(buffer, sizeof buffer, value_as<uint64_t>(value),
                             FORMAT_BYTES_IEC | FORMAT_BYTES_TENTHS | FORMAT_BYTES_SUFFIX_B);
}
static const char *rate_text(const void *value, Buffer buffer) {
    char *number = format_bytes_full(buffer, sizeof buffer, value_as<uint64_t>(value), FormatBytesFlags{});
    // The unit is appended in place, behind a number that is far shorter than the buffer. Null is
    // passed on, as strcat() couldn't take it.
    return number ? strcat(number, "bps") : nullptr;
}

static const char *link_text(const void *value, Buffer buffer) {
    // The name is made in an array of IF_NAMESIZE and then copied with strcpy(), which has no
    // limit of its own; this makes sure that it fits.
    static_assert(CELL_TEXT_MAX >= IF_NAMESIZE);
    const int index = value_as<int>(value);
    // Interface indexes start at 1, so there is no name to look up for zero or less.
    if (index <= 0)
        return nullptr;
    char name[IF_NAMESIZE];
    return format_ifname_full(index, FORMAT_IFNAME_FALLBACK_INDEX, name) < 0 ? nullptr : strcpy(buffer, name);
}
// The value is the address in network order, which is the form that inet_ntop() reads.
template <int family> static const char *address_text(const void *value, Buffer buffer) {
    return inet_ntop(family, value, buffer, sizeof buffer);
}
static const char *id_text(const void *value, Buffer buffer) {
    return cv_id128_to_string(value_as<cv_id128_t>(value), buffer);
}
static const char *uuid_text(const void *value, Buffer buffer) {
    return cv_id128_to_uuid_string(value_as<cv_id128_t>(value), buffer);
}
// Serves groups too, as both kinds of ID are numbers of the same type on Linux and share the
// invalid values.
static const char *user_text(const void *value, Buffer buffer) {
    return uid_is_valid(value_as<uid_t>(value)) ? number_text<uid_t>(value, buffer) : nullptr;
}
// Zero and negative numbers name no single process, so the replacement text is shown.
// json_positive() gives null for them.
static const char *process_text(const void *value, Buffer buffer) {
    return value_as<pid_t>(value) > 0 ? number_text<pid_t>(value, buffer) : nullptr;
}
static const char *signal_text(const void *value, Buffer buffer) {
    return formatted(buffer, "SIG%s", signal_to_string(value_as<int>(value)));
}
static const char *mode_text(const void *value, Buffer buffer) {
    const mode_t mode = value_as<mode_t>(value);
    // The mask leaves the permissions and the set-ID and sticky bits and drops the file type:
    // 0100644 is shown as 0644. JSON keeps the full number, 33188.
    return mode == NO_MODE ? nullptr : formatted(buffer, "%04o", mode & 07777);
}
static const char *inode_type_text(const void *value, Buffer) {
    const mode_t mode = value_as<mode_t>(value);
    return mode == NO_MODE ? nullptr : inode_type_to_string(mode);
}
static const char *device_text(const void *value, Buffer buffer) {
    const dev_t device = value_as<dev_t>(value);
    // Device number 0 means that there is none; json_device() makes the same distinction.
    return device ? formatted(buffer, "%u:%u", major(device), minor(device)) : nullptr;
}

// ---- JSON ----

static int json_null(const void *, JsonVariant **ret) { return json_variant_new_null(ret); }
static int json_text(const void *value, JsonVariant **ret) {
    return json_variant_new_string(ret, static_cast<const char *>(value));
}
static int json_list(const void *value, JsonVariant **ret) {
    return json_variant_new_array_strv(ret, value_as<strv_view>(value));
}
static int json_boolean(const void *value, JsonVariant **ret) {
    return json_variant_new_boolean(ret, value_as<bool>(value));
}
// The signedness picks the call: an unsigned 64-bit number above INT64_MAX would come out negative
// as a signed one.
template <typename Value> static int json_number(const void *value, JsonVariant **ret) {
    const Value number = value_as<Value>(value);
    if constexpr (std::is_signed_v<Value>)
        return json_variant_new_integer(ret, number);
    else
        return json_variant_new_unsigned(ret, number);
}
// All ones stand for no value.
template <typename Value> static int json_number_or_null(const void *value, JsonVariant **ret) {
    // The marker is converted to the type of the cell, so it is 4294967295 for a 32-bit mode and
    // 18446744073709551615 for a 64-bit size or time.
    return value_as<Value>(value) == Value(-1) ? json_null(value, ret) : json_number<Value>(value, ret);
}
// The same test as in user_text(), so an ID that isn't shown as a number is null here.
static int json_user(const void *value, JsonVariant **ret) {
    return uid_is_valid(value_as<uid_t>(value)) ? json_number<uid_t>(value, ret) : json_null(value, ret);
}
// Reads an int, so it suits the types that are kept as one: interface indexes, process IDs and
// signals.
static int json_positive(const void *value, JsonVariant **ret) {
    return value_as<int>(value) > 0 ? json_number<int>(value, ret) : json_null(value, ret);
}
static int json_signal(const void *value, JsonVariant **ret) {
    // Numbers from _NSIG on are no signals and give null; json_positive() does the same for zero
    // and below.
    return value_as<int>(value) < _NSIG ? json_positive(value, ret) : json_null(value, ret);
}
template <size_t size> static int json_bytes(const void *value, JsonVariant **ret) {
    return json_variant_new_array_bytes(ret, value, size);
}
static int json_id(const void *value, JsonVariant **ret) {
    return json_variant_new_id128(ret, value_as<cv_id128_t>(value));
}
static int json_uuid(const void *value, JsonVariant **ret) {
    return json_variant_new_uuid(ret, value_as<cv_id128_t>(value));
}
static int json_device(const void *value, JsonVariant **ret) {
    const dev_t device = value_as<dev_t>(value);
    // The parts stay separate numbers: 8:1 becomes [8, 1].
    return device ? json_build(ret, JSON_BUILD_ARRAY(JSON_BUILD_UNSIGNED(major(device)),
                                                     JSON_BUILD_UNSIGNED(minor(device))))
                  : json_null(value, ret);
}

// ---- The types ----

namespace {

// Kinds that many types share.
consteval ValueKind text_kind(TableDataType type, decltype(ValueKind::order) order) {
    // There is no text function because table_data_format() deals with texts and lists before it
    // asks for one. The size is 0 as their length differs from value to value.
    return {type, 0, take_pointer, nullptr, order, json_text};
}
consteval ValueKind list_kind(TableDataType type) {
    return {type, 0, take_pointer, nullptr, order_lists, json_list};
}
consteval ValueKind time_kind(TableDataType type, decltype(ValueKind::text) text) {
    // The types differ in their text alone. Order and JSON use the plain number, so a relative
    // time is still written as its full value.
    return {type, sizeof(usec_t), take<usec_t>, text, order<usec_t>, json_number_or_null<usec_t>};
}
// Unless told otherwise, a number is shown in decimal and goes to JSON as it is. Types with values
// that mean nothing pass their own functions.
template <typename Value>
consteval ValueKind number_kind(TableDataType type, decltype(ValueKind::text) text = number_text<Value>,
                                decltype(ValueKind::json) json = json_number<Value>) {
    return {type, sizeof(Value), take<Value>, text, order<Value>, json};
}
// The same as number_kind(), except that the argument is read as an int and checked for its range.
template <typename Value> consteval ValueKind narrow_kind(TableDataType type) {
    return {type, sizeof(Value), take_narrow<Value>, number_text<Value>, order<Value>, json_number<Value>};
}

// value_kind() uses the type as an index, so an entry in the wrong place would have cells read
// with another type's size and functions. A missing entry at the end is filled with zeros, and its
// type 0 doesn't match its place either.
consteval bool in_order(const ValueKind (&kinds)[_TABLE_DATA_TYPE_MAX]) {
    for (int i = 0; i < _TABLE_DATA_TYPE_MAX; i++)
        if (kinds[i].type != i)
            return false;
    return true;
}

} // namespace

// A new type needs its entry at the place that its number gives it. A null order, as for check
// marks, makes table_data_compare() go by the position of the rows.
constexpr ValueKind kinds[_TABLE_DATA_TYPE_MAX] = {
    {TABLE_EMPTY, 0, take_nothing, nullptr, nullptr, json_null},
    text_kind(TABLE_STRING, order_texts),
    text_kind(TABLE_HEADER, order_texts),
    text_kind(TABLE_FIELD, order_texts),
    list_kind(TABLE_STRV),
    list_kind(TABLE_STRV_WRAPPED),
    text_kind(TABLE_PATH, order_paths),
    text_kind(TABLE_PATH_BASENAME, order_paths),
    {TABLE_BOOLEAN, sizeof(bool), take_boolean, boolean_text, order<bool>, json_boolean},
    {TABLE_BOOLEAN_CHECKMARK, sizeof(bool), take_boolean, mark_text, nullptr, json_boolean},
    time_kind(TABLE_TIMESTAMP, time_text<TIMESTAMP_PRETTY>),
    time_kind(TABLE_TIMESTAMP_UTC, time_text<TIMESTAMP_UTC>),
    time_kind(TABLE_TIMESTAMP_RELATIVE, distance_text<CLOCK_REALTIME, false>),
    time_kind(TABLE_TIMESTAMP_RELATIVE_MONOTONIC, distance_text<CLOCK_MONOTONIC, false>),
    time_kind(TABLE_TIMESTAMP_LEFT, distance_text<CLOCK_REALTIME, true>),
    time_kind(TABLE_TIMESTAMP_DATE, time_text<TIMESTAMP_DATE>),
    time_kind(TABLE_TIMESPAN, span_text<0>),
    time_kind(TABLE_TIMESPAN_MSEC, span_text<USEC_PER_MSEC>),
    time_kind(TABLE_TIMESPAN_DAY, span_text<USEC_PER_DAY>),
    number_kind<uint64_t>(TABLE_SIZE, size_text, json_number_or_null<uint64_t>),
    number_kind<uint64_t>(TABLE_BPS, rate_text, json_number_or_null<uint64_t>),
    number_kind<int>(TABLE_INT),
    narrow_kind<int8_t>(TABLE_INT8),
    narrow_kind<int16_t>(TABLE_INT16),
    number_kind<int32_t>(TABLE_INT32),
    number_kind<int64_t>(TABLE_INT64),
    number_kind<unsigned>(TABLE_UINT),
    narrow_kind<uint8_t>(TABLE_UINT8),
    narrow_kind<uint16_t>(TABLE_UINT16),
    number_kind<uint32_t>(TABLE_UINT32),
    number_kind<uint32_t>(TABLE_UINT32_HEX, hex_text<uint32_t>),
    number_kind<uint64_t>(TABLE_UINT64),
    number_kind<uint64_t>(TABLE_UINT64_HEX, hex_text<uint64_t>),
    number_kind<int>(TABLE_PERCENT, percent_text),
    number_kind<int>(TABLE_IFINDEX, link_text, json_positive),
    {TABLE_IN_ADDR, sizeof(in_addr), take_pointer, address_text<AF_INET>, order<uint32_t>,
     json_bytes<sizeof(in_addr)>},
    {TABLE_IN6_ADDR, sizeof(in6_addr), take_pointer, address_text<AF_INET6>, order_bytes<sizeof(in6_addr)>,
     json_bytes<sizeof(in6_addr)>},
    {TABLE_ID128, sizeof(cv_id128_t), take<cv_id128_t>, id_text, order_bytes<sizeof(cv_id128_t)>, json_id},
    {TABLE_UUID, sizeof(cv_id128_t), take<cv_id128_t>, uuid_text, order_bytes<sizeof(cv_id128_t)>, json_uuid},
    number_kind<uid_t>(TABLE_UID, user_text, json_user),
    number_kind<gid_t>(TABLE_GID, user_text, json_user),
    number_kind<pid_t>(TABLE_PID, process_text, json_positive),
    number_kind<int>(TABLE_SIGNAL, signal_text, json_signal),
    number_kind<mode_t>(TABLE_MODE, mode_text, json_number_or_null<mode_t>),
    number_kind<mode_t>(TABLE_MODE_INODE_TYPE, inode_type_text, json_number_or_null<mode_t>),
    {TABLE_DEVNUM, sizeof(dev_t), take<dev_t>, device_text, order_devices, json_device},
};
static_assert(in_order(kinds));

// The caller has to make sure that the type is in range; table_data_to_json() tests it before it
// comes here.
const ValueKind &value_kind(TableDataType type) { return kinds[type]; }
