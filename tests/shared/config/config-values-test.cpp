/*
 * Feeds text values to the configuration parsers and checks what lands in the target, what is
 * logged and whether the parser fails. Apart from the bounded parser, calls go through set(),
 * whose fixed file, line and key keep the expected messages short; expect_rows() adds a table loop
 * for numeric targets. Tables start their targets with a known old value, which shows whether a
 * refused value left them alone. The ltype argument carries an extra that depends on the parser: a
 * flag, an address family, a length or an index.
 */
#include "basic/collections/hash-containers.h"
#include "basic/net/link-address.h"
#include "basic/process/process-facts.h"
#include "basic/system/resource-limits.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-units.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/config/config-values.h"
#include "tests/support/captured-output.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <string>
#include <sys/resource.h>

namespace {

// Runs one parser on a target. The result is what it logged, without the place, and "!" when the file fails.
std::string set(ConfigParserCallback parser, const char *value, void *target, int ltype = 0) {
    int r = 0;
    std::string message = errors_of(
        [&] { r = parser("a.service", "f", 7, "Service", 3, "Key", ltype, value, target, nullptr); });
    // The prefix "f:7: " has 5 characters and the message ends in a newline, hence size minus 6: 9
    // characters for "Bad" with both give back 3. Text without the prefix, such as an empty one,
    // stays as it is.
    if (message.starts_with("f:7: "))
        message = message.substr(5, message.size() - 6);
    // -ENOEXEC is the one error accepted here; it becomes the "!" in the result.
    EXPECT_TRUE(r >= 0 || r == -ENOEXEC) << value;
    return r < 0 ? "!" + message : message;
}

// Number has to be the exact type the parser writes, because the target travels as a void pointer
// and nothing checks its size.
template <typename Number> struct Row {
    ConfigParserCallback parser;
    const char *value;
    Number result; // 99: unchanged
    const char *message = "";
    int ltype = 0;
    Number start = 99;
};

// Callers name Number explicitly, since it can't be deduced from nested brace lists.
template <typename Number> void expect_rows(std::initializer_list<Row<Number>> rows) {
    for (const auto &[parser, value, result, message, ltype, start] : rows) {
        Number target = start;
        EXPECT_EQ(set(parser, value, &target, ltype), message) << value;
        EXPECT_EQ(target, result) << value << ", " << message;
    }
}

TEST(ConfigValues, Numbers) {
    // Log level and facility share one number, with the level in the low three bits. "debug" on 30
    // (24 + 6) keeps the 24 and gives 31; "daemon" on 14 (8 + 6) keeps the 6 and gives 24 + 6 =
    // 30. From -1, "debug" gives the bare 7. An empty tristate or VLAN protocol stores -1.
    // config_parse_warn_compat leaves the target alone, and its ltype just selects the message.
    expect_rows<int>({
        {config_parse_int, "-5", -5},
        {config_parse_int, "5x", 99, "Failed to parse int value, ignoring: 5x"},
        {config_parse_int32, "2147483648", 99, "Failed to parse int32 value, ignoring: 2147483648"},
        {config_parse_percent, "50%", 50},
        {config_parse_percent, "101%", 99, "Failed to parse percent value, ignoring: 101%"},
        {config_parse_permyriad, "12.5%", 1250},
        {config_parse_permyriad, "x", 99, "Failed to parse permyriad value, ignoring: x"},
        {config_parse_pid, "1", 1},
        {config_parse_pid, "0", 99, "Failed to parse pid value, ignoring: 0"},
        {config_parse_tristate, "", -1},
        {config_parse_tristate, "on", 1},
        {config_parse_tristate, "2", 99, "Failed to parse boolean value for Key=, ignoring: 2"},
        {config_parse_signal, "SIGTERM", SIGTERM},
        {config_parse_signal, "0", 99, "Failed to parse signal name, ignoring: 0"},
        {config_parse_log_level, "debug", 31, "", 0, 30},
        {config_parse_log_level, "debug", 7, "", 0, -1},
        {config_parse_log_level, "loud", 99, "Failed to parse log level, ignoring: loud"},
        {config_parse_log_facility, "daemon", 30, "", 0, 14},
        {config_parse_log_facility, "x", 99, "Failed to parse log facility, ignoring: x"},
        {config_parse_vlanprotocol, "802.1ad", 0x88a8},
        {config_parse_vlanprotocol, "802.1Q", 0x8100},
        {config_parse_vlanprotocol, "802.1Ad", 99, "Failed to parse VLAN protocol value, ignoring: 802.1Ad"},
        {config_parse_vlanprotocol, "", -1},
        {config_parse_warn_compat, "x", 99, "Support for option Key= has been removed and it is ignored",
         DISABLED_LEGACY},
        {config_parse_warn_compat, "x", 99,
         "Support for option Key= has not yet been enabled and it is ignored", DISABLED_EXPERIMENTAL},
        {config_parse_warn_compat, "x", 99, "", DISABLED_CONFIGURATION},
    });
    // Plain numbers follow the C prefixes, so "010" is octal 8, while a mode is octal without any
    // prefix. Percentages scale to the parser's unit: 25% is 250 permille. For the MTU, ltype is
    // the address family and picks the lower bound, 68 or 1280, so 1279 is one too small for
    // AF_INET6.
    expect_rows<unsigned>({
        {config_parse_unsigned, "010", 8},
        {config_parse_unsigned, "0x10", 16},
        {config_parse_unsigned, "", 99, "Failed to parse unsigned value, ignoring: "},
        {config_parse_uint32, "-1", 99, "Failed to parse uint32 value, ignoring: -1"},
        {config_parse_permille, "25%", 250},
        {config_parse_permille, "-", 99, "Failed to parse permille value, ignoring: -"},
        {config_parse_mode, "4755", 04755},
        {config_parse_mode, "8", 99, "Failed to parse mode value, ignoring: 8"},
        {config_parse_mtu, "1500", 1500, "", AF_INET},
        {config_parse_mtu, "60", 99,
         "Maximum transfer unit (MTU) value out of range. Permitted range is 68…4294967295, ignoring: 60",
         AF_INET},
        {config_parse_mtu, "1279", 99,
         "Maximum transfer unit (MTU) value out of range. Permitted range is 1280…4294967295, ignoring: 1279",
         AF_INET6},
        {config_parse_mtu, "x", 99, "Failed to parse MTU value 'x', ignoring: Invalid argument", AF_INET},
    });
    expect_rows<uint8_t>({{config_parse_uint8, "255", 255},
                          {config_parse_uint8, "256", 99, "Failed to parse uint8 value, ignoring: 256"}});
    // An empty port resets the target to 0, although a written "0" is refused.
    expect_rows<uint16_t>(
        {{config_parse_uint16, "65535", 65535},
         {config_parse_uint16, "65536", 99, "Failed to parse uint16 value, ignoring: 65536"},
         {config_parse_ip_port, "80", 80},
         {config_parse_ip_port, "", 0},
         {config_parse_ip_port, "0", 99, "Failed to parse port '0'."}});
    expect_rows<int64_t>({{config_parse_long, "-9223372036854775808", INT64_MIN},
                          {config_parse_long, "", 99, "Failed to parse long value, ignoring: "}});
    expect_rows<double>({{config_parse_double, "0.5", 0.5},
                         {config_parse_double, "0,5", 99, "Failed to parse double value, ignoring: 0,5"}});
    // The start value 99 converts to true, so the refused rows expect true. With ltype 1 a bad
    // value makes the parser return an error instead of ignoring it.
    expect_rows<bool>({{config_parse_bool, "on", true},
                       {config_parse_bool, "f", false},
                       {config_parse_bool, "maybe", true, "Failed to parse boolean value, ignoring: maybe"},
                       {config_parse_bool, "maybe", true, "!Failed to parse boolean value: maybe", 1}});
    // "1K" is refused by the plain parser, 1024 in IEC units and 1000 in SI units. 99999999T is
    // about 10^20, above the 64-bit limit of roughly 1.8 * 10^19, hence the range error. Among the
    // time parsers, an empty value is an error for sec but infinity for sec_def_infinity, and
    // sec_fix_0 turns "0" into infinity.
    expect_rows<uint64_t>({
        {config_parse_uint64, "18446744073709551615", UINT64_MAX},
        {config_parse_uint64, "1K", 99, "Failed to parse uint64 value, ignoring: 1K"},
        {config_parse_iec_size, "1K", 1024},
        {config_parse_iec_size, "x", 99, "Failed to parse size value 'x', ignoring: Invalid argument"},
        {config_parse_si_uint64, "1K", 1000},
        {config_parse_si_uint64, "99999999T", 99,
         "Failed to parse size value '99999999T', ignoring: Numerical result out of range"},
        {config_parse_iec_uint64, "1K", 1024},
        {config_parse_iec_uint64_infinity, "1K", 1024},
        {config_parse_iec_uint64_infinity, "infinity", UINT64_MAX},
        {config_parse_iec_uint64_infinity, "x", 99, "Failed to parse size value, ignoring: x"},
        {config_parse_nsec, "7", 7},
        {config_parse_nsec, "x", 99, "Failed to parse nsec value, ignoring: x"},
        {config_parse_sec, "7", 7 * USEC_PER_SEC},
        {config_parse_sec, "", 99, "Failed to parse sec value, ignoring: "},
        {config_parse_sec_def_infinity, "", USEC_INFINITY},
        {config_parse_sec_def_infinity, "x", 99, "Failed to parse sec_def_infinity value, ignoring: x"},
        {config_parse_sec_fix_0, "0", USEC_INFINITY},
        {config_parse_sec_fix_0, "x", 99, "Failed to parse time value, ignoring: x"},
    });
    expect_rows<unsigned long>(
        {{config_parse_personality, "x86-64", personality_from_string("x86-64")},
         {config_parse_personality, "", PERSONALITY_INVALID},
         {config_parse_personality, "pdp-11", 99, "Failed to parse personality, ignoring: pdp-11"}});
}

// Called directly, because the results go beyond what set() accepts: 1 for a stored number, 0 for
// an ignored one, a negative errno for a failure. The upper bound is included, as "64" shows, and
// the expected messages keep their place and newline.
TEST(ConfigValues, BoundedNumbers) {
    const struct {
        const char *value;
        bool ignoring;
        int result;
        const char *message;
    } cases[] = {{"64", false, 1, ""},
                 {"70", false, -ERANGE, "f:7: Invalid 'Name=70', allowed range is 1..64.\n"},
                 {"0", true, 0, "f:7: Invalid 'Name=0', allowed range is 1..64, ignoring.\n"},
                 {"x", false, -EINVAL, "f:7: Failed to parse 'Name=x': Invalid argument\n"}};
    for (const auto &[value, ignoring, result, message] : cases) {
        unsigned number = 99;
        EXPECT_EQ(errors_of([&] {
                      EXPECT_EQ(config_parse_unsigned_bounded(nullptr, "f", 7, nullptr, 0, "Name", value, 1,
                                                              64, ignoring, &number),
                                result);
                  }),
                  message);
        // A result of 1 is the sole case here that writes; the others leave 99.
        EXPECT_EQ(number, result == 1 ? 64u : 99u);
    }
}

// An empty value leaves a null pointer in these string targets, not an empty string.
TEST(ConfigValues, Texts) {
    const char *const old = "old";
    // Flags tighten config_parse_string: a tab passes without them and is unsafe with
    // CONFIG_PARSE_STRING_SAFE, while "é" is refused once CONFIG_PARSE_STRING_ASCII is added, its
    // two UTF-8 bytes logged in octal. For paths, ltype 1 makes a failure fatal. A lone "-" is a
    // relative path to config_parse_path but a valid value to config_parse_path_or_ignore. An
    // underscore is accepted in a DNS name and refused in a host name.
    const struct {
        ConfigParserCallback parser;
        const char *value;
        const char *result;
        const char *message = "";
        int ltype = 0;
    } cases[] = {
        {config_parse_string, "a\tb", "a\tb"},
        {config_parse_string, "", nullptr},
        {config_parse_string, "a\tb", old, "Specified string contains unsafe characters, ignoring: a\\tb",
         CONFIG_PARSE_STRING_SAFE},
        {config_parse_string, "é", "é", "", CONFIG_PARSE_STRING_SAFE},
        {config_parse_string, "é", old,
         "Specified string contains invalid ASCII characters, ignoring: \\303\\251",
         CONFIG_PARSE_STRING_SAFE | CONFIG_PARSE_STRING_ASCII},
        {config_parse_path, "//a/./b/", "/a/b"},
        {config_parse_path, "", nullptr},
        {config_parse_path, "a", old, "Key= path is not absolute, ignoring: a"},
        {config_parse_path, "/a/../b", old, "!Key= path is not normalized: /a/../b", 1},
        {config_parse_path, "-", old, "Key= path is not absolute, ignoring: -"},
        {config_parse_path_or_ignore, "-", "-"},
        {config_parse_path_or_ignore, "/a/", "/a"},
        {config_parse_ifname, "eth0", "eth0"},
        {config_parse_ifname, "", nullptr},
        {config_parse_ifname, "bad/name", old,
         "Interface name is not valid or too long, ignoring assignment: bad/name"},
        {config_parse_hostname, "", nullptr},
        {config_parse_hostname, "a_b", old, "Specified invalid hostname, ignoring assignment: a_b"},
        {config_parse_hostname, "a.b", "a.b"},
        {config_parse_dns_name, "a_b.c", "a_b.c"},
        {config_parse_dns_name, "a..b", old, "Specified invalid DNS domain name, ignoring assignment: a..b"},
    };
    for (const auto &[parser, value, result, message, ltype] : cases) {
        // Each row gets its own heap copy, because the parser replaces or clears the string that
        // the target owns.
        OwnedString target = copy_text(old);
        EXPECT_EQ(set(parser, value, InOut(target), ltype), message) << value;
        EXPECT_STREQ(target.get(), result) << value;
    }
}

// List parsers append to the old items, and an empty value empties the list. They differ on a
// broken tail: config_parse_strv still adds the a before an unclosed quote, whereas
// config_parse_ifnames drops the eth0 before a trailing backslash.
TEST(ConfigValues, Lists) {
    // A bad interface name is skipped and the words after it still count. Duplicates are dropped
    // against both the new words and the old list, so "eth0 bad/name eth0 old" adds a single eth0.
    // The name "7" is refused unless ltype is 2.
    const struct {
        ConfigParserCallback parser;
        const char *value;
        const char *result; // joined by "|"
        const char *message = "";
        int ltype = 0;
    } cases[] = {
        {config_parse_strv, "a \"b c\" d\\n", "old|a|b c|d\\n"},
        {config_parse_strv, "a \"b", "old|a", "Invalid syntax, ignoring: a \"b"},
        {config_parse_strv, "", ""},
        {config_parse_ifnames, "eth0 bad/name eth0 old", "old|eth0",
         "Interface name is not valid or too long, ignoring assignment: bad/name"},
        {config_parse_ifnames, "7", "old", "Interface name is not valid or too long, ignoring assignment: 7"},
        {config_parse_ifnames, "7", "old|7", "", 2},
        {config_parse_ifnames, "eth0 b\\", "old",
         "Failed to extract interface name, ignoring assignment: eth0 b\\"},
        {config_parse_ifnames, "", ""},
    };
    for (const auto &[parser, value, result, message, ltype] : cases) {
        OwnedStrings target = strv_new("old");
        EXPECT_EQ(set(parser, value, InOut(target), ltype), message) << value;
        EXPECT_STREQ(strv_join(target.get(), "|").get(), result) << value;
    }
}

TEST(ConfigValues, Identifiers) {
    // Non-zero and different from the IDs in the rows, so a wrongly stored zero would show.
    constexpr cv_id128_t old = CV_ID128("00000000000000000000000000000001");
    const struct {
        const char *value;
        cv_id128_t result;
        const char *message = "";
    } cases[] = {{"b61fdac612e94b9182285b998843061f", CV_ID128("b61fdac612e94b9182285b998843061f")},
                 {"b61fdac6", old, "Failed to parse 128-bit ID/UUID, ignoring: b61fdac6"},
                 {"00000000-0000-0000-0000-000000000000", old,
                  "128-bit ID/UUID is all 0, ignoring: 00000000-0000-0000-0000-000000000000"}};
    for (const auto &[value, result, message] : cases) {
        cv_id128_t id = old;
        EXPECT_EQ(set(config_parse_id128, value, &id), message);
        EXPECT_TRUE(cv_id128_equal(id, result)) << value;
    }
}

// The target is the whole array of pointers, and ltype is the index of the slot to fill. The steps
// build on each other: the slot is null after a failure, then holds 10:20, keeps it when 20:10 is
// refused, and takes 30 last.
TEST(ConfigValues, ResourceLimits) {
    struct rlimit *limits[RLIMIT_NLIMITS] = {};
    // Frees the slots even when the ASSERT_TRUE below returns early.
    const OnExit cleanup([&] { rlimit_free_all(limits); });
    EXPECT_EQ(set(config_parse_rlimit, "x", limits, RLIMIT_NOFILE),
              "Failed to parse resource value, ignoring: x");
    EXPECT_EQ(limits[RLIMIT_NOFILE], nullptr);
    EXPECT_EQ(set(config_parse_rlimit, "10:20", limits, RLIMIT_NOFILE), "");
    EXPECT_EQ(set(config_parse_rlimit, "20:10", limits, RLIMIT_NOFILE),
              "Soft resource limit chosen higher than hard limit, ignoring: 20:10");
    ASSERT_TRUE(limits[RLIMIT_NOFILE]);
    EXPECT_EQ(limits[RLIMIT_NOFILE]->rlim_cur, 10u);
    EXPECT_EQ(limits[RLIMIT_NOFILE]->rlim_max, 20u);
    EXPECT_EQ(set(config_parse_rlimit, "30", limits, RLIMIT_NOFILE), "");
    EXPECT_EQ(limits[RLIMIT_NOFILE]->rlim_max, 30u);
}

// For config_parse_hw_addr, ltype is the expected length, here 6 bytes, so the three bytes of
// "02:03:04" are refused and the former address stays.
TEST(ConfigValues, LinkAddresses) {
    hw_addr_data address = {};
    EXPECT_EQ(set(config_parse_hw_addr, "02:03:04:05:06:07", &address, ETH_ALEN), "");
    EXPECT_EQ(set(config_parse_hw_addr, "02:03:04", &address, ETH_ALEN),
              "Not a valid hardware address, ignoring assignment: 02:03:04");
    EXPECT_STREQ(hw_addr_text(&address).text, "02:03:04:05:06:07");
    EXPECT_EQ(set(config_parse_hw_addr, "", &address, ETH_ALEN), "");
    EXPECT_EQ(address.length, 0u);

    // This parser allocates the address itself; a refused value keeps the block and an empty one
    // releases it.
    OwnedBlock<ether_addr> link;
    EXPECT_EQ(set(config_parse_ether_addr, "02:03:04:05:06:07", InOut(link)), "");
    EXPECT_EQ(set(config_parse_ether_addr, "x", InOut(link)),
              "Not a valid MAC address, ignoring assignment: x");
    ASSERT_TRUE(link);
    EXPECT_EQ(link->ether_addr_octet[5], 7);
    EXPECT_EQ(set(config_parse_ether_addr, "", InOut(link)), "");
    EXPECT_FALSE(link);

    for (const auto &[parser, what] :
         {std::pair<ConfigParserCallback, const char *>(config_parse_hw_addrs, "hardware"),
          std::pair<ConfigParserCallback, const char *>(config_parse_ether_addrs, "MAC")}) {
        // The first call adds two addresses, since x is skipped and the repeated one ending in 07
        // counts once. The second adds the one ending in 09 before it stops at the backslash,
        // which makes 3.
        OwnedSet addresses;
        EXPECT_EQ(set(parser, "02:03:04:05:06:07 x 02:03:04:05:06:08 02:03:04:05:06:07", InOut(addresses),
                      ETH_ALEN),
                  std::string("Not a valid ") + what + " address, ignoring: x");
        EXPECT_EQ(set(parser, "02:03:04:05:06:09 \\", InOut(addresses), ETH_ALEN),
                  "Invalid syntax, ignoring: 02:03:04:05:06:09 \\");
        EXPECT_EQ(set_size(addresses.get()), 3u);
        EXPECT_EQ(set(parser, "", InOut(addresses), ETH_ALEN), "");
        EXPECT_FALSE(addresses);
    }
}

// The int behind the 4-byte address is a guard: writing the 16 bytes of an IPv6 address for
// AF_INET would overwrite the 7.
TEST(ConfigValues, Addresses) {
    struct {
        in_addr address;
        int behind;
    } target = {{htonl(INADDR_LOOPBACK)}, 7};
    EXPECT_EQ(set(config_parse_in_addr_non_null, "0.0.0.0", &target, AF_INET),
              "Key= cannot be the ANY address, ignoring: 0.0.0.0");
    EXPECT_EQ(set(config_parse_in_addr_non_null, "::1", &target, AF_INET),
              "Failed to parse Key=, ignoring assignment: ::1");
    EXPECT_EQ(target.address.s_addr, htonl(INADDR_LOOPBACK));
    EXPECT_EQ(set(config_parse_in_addr_non_null, "1.2.3.4", &target, AF_INET), "");
    EXPECT_EQ(target.address.s_addr, inet_addr("1.2.3.4"));
    // An empty value stores 0, the same address that is refused when written out as 0.0.0.0.
    EXPECT_EQ(set(config_parse_in_addr_non_null, "", &target, AF_INET), "");
    EXPECT_EQ(target.address.s_addr, 0u);
    EXPECT_EQ(target.behind, 7);
    in6_addr wide = {};
    EXPECT_EQ(set(config_parse_in_addr_non_null, "::1", &wide, AF_INET6), "");
    EXPECT_TRUE(IN6_IS_ADDR_LOOPBACK(&wide));
}

} // namespace
