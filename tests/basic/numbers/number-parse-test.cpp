/*
 * Checks the number readers and the formatters that go the other way. Most readers run through one
 * table helper, which compares the returned code and the value and makes sure that a failure
 * leaves the output alone; readers that return their value directly or fill several outputs have
 * loops or single checks of their own. The tests go from booleans and plain integers to values
 * with a meaning, such as ports and modes, and then to ranges, fractions, sizes and shares. The
 * tables sit mainly at the limits, where -ERANGE has to be told from -EINVAL.
 */
#include "basic/numbers/number-parse.h"

#include "basic/log/log.h"

#include <climits>
#include <clocale>
#include <cmath>
#include <gtest/gtest.h>
#include <string>

namespace {

// A table of texts with what the reader makes of them: a negative errno or the value.
template <typename Value> struct Case {
    const char *text;
    int result;
    // Rows with a negative result leave it out, since expect_all() then looks for its marker
    // instead.
    Value value = {};
};

// The caller names Value, because the integer type decides which limits are under test. Parse is
// deduced and may be a function or a lambda.
template <typename Value, typename Parse>
void expect_all(Parse parse, std::initializer_list<Case<Value>> cases) {
    for (const auto &c : cases) {
        // The 77 marks an untouched output. It must still be there after a failure, so a caller
        // can keep a default in the variable it passes.
        Value value = 77;
        EXPECT_EQ(parse(c.text, &value), c.result) << '"' << c.text << '"';
        EXPECT_EQ(value, c.result < 0 ? Value(77) : c.value) << '"' << c.text << '"';
    }
}

TEST(NumberParse, Booleans) {
    for (const char *text : {"1", "yes", "YES", "y", "true", "T", "On"})
        EXPECT_EQ(parse_boolean(text), 1) << text;
    for (const char *text : {"0", "no", "N", "False", "f", "OFF"})
        EXPECT_EQ(parse_boolean(text), 0) << text;
    for (const char *text : {"2", "", " 1", "yes ", static_cast<const char *>(nullptr)})
        EXPECT_EQ(parse_boolean(text), -EINVAL);
    // Unset is -1, apart from 0 and 1. Both the empty text and the given word mean it, and the
    // word is compared with case, so "Auto" fails.
    expect_all<int>([](const char *text, int *ret) { return parse_tristate_full(text, "auto", ret); },
                    {{"", 0, -1}, {"auto", 0, -1}, {"no", 0, 0}, {"yes", 0, 1}, {"Auto", -EINVAL}});
    // No extra word is given here, so "auto" has no meaning.
    EXPECT_EQ(parse_tristate("auto", nullptr), -EINVAL);
}

TEST(NumberParse, UnsignedNumbers) {
    // Without a base the prefix decides: 010 and 0o10 are 8, 0x1F is 31, 0b101 is 5, and 08 fails
    // because 8 isn't an octal digit. A space or tab may come first but a vertical tab may not,
    // and nothing may follow the digits. A minus is read as a sign, so -0 is 0 and -1 is out of
    // range rather than malformed. 4294967296 is 2^32, one past the type.
    expect_all<unsigned>(safe_atou, {{"0", 0, 0},
                                     {" \t5", 0, 5},
                                     {"+5", 0, 5},
                                     {"-0", 0, 0},
                                     {"-1", -ERANGE},
                                     {"010", 0, 8},
                                     {"0o10", 0, 8},
                                     {"0O10", 0, 8},
                                     {"0x1F", 0, 31},
                                     {"0X1f", 0, 31},
                                     {"0b101", 0, 5},
                                     {"0B2", -EINVAL},
                                     {"4294967295", 0, UINT_MAX},
                                     {"4294967296", -ERANGE},
                                     {"99999999999999999999", -ERANGE},
                                     {"", -EINVAL},
                                     {" ", -EINVAL},
                                     {"-", -EINVAL},
                                     {"5 ", -EINVAL},
                                     {"5x", -EINVAL},
                                     {"08", -EINVAL},
                                     {"0x", -EINVAL},
                                     {"0b", -EINVAL},
                                     {"- 5", -EINVAL},
                                     {"0x-5", -EINVAL},
                                     {"\v5", -EINVAL},
                                     {"x5", -EINVAL}});
    // 2^64 is one too many, and -1 must not wrap round to the maximum as it does in strtoull().
    expect_all<uint64_t>(safe_atollu, {{"18446744073709551615", 0, UINT64_MAX},
                                       {"18446744073709551616", -ERANGE},
                                       {"0xffffffffffffffff", 0, UINT64_MAX},
                                       {"-1", -ERANGE}});
    expect_all<uint8_t>(safe_atou8, {{"255", 0, 255}, {"256", -ERANGE}});
    expect_all<uint16_t>(safe_atou16, {{"65535", 0, 65535}, {"65536", -ERANGE}});

    const auto with = [](unsigned base) {
        // The base argument also carries the flags. It's captured by value because the inner
        // lambda is used after the outer one has returned.
        return [=](const char *text, unsigned *ret) { return safe_atou_full(text, base, ret); };
    };
    expect_all<unsigned>(with(SAFE_ATO_NO_LEADING_SPACE), {{" 5", -EINVAL}, {"5", 0, 5}});
    // A lone 0 doesn't count as a leading zero, but the one in the prefix 0x does.
    expect_all<unsigned>(with(SAFE_ATO_NO_LEADING_ZERO),
                         {{"010", -EINVAL}, {"0x1", -EINVAL}, {"0", 0, 0}, {"10", 0, 10}});
    // A sign is refused even after a space and even before a zero.
    expect_all<unsigned>(with(SAFE_ATO_NO_SIGN), {{"+5", -EINVAL}, {" -0", -EINVAL}, {"5", 0, 5}});
    // A fixed base of 10 takes away the octal meaning of the zero.
    expect_all<unsigned>(with(10), {{"010", 0, 10}, {"0x10", -EINVAL}, {"a", -EINVAL}});
    // The prefix 0x is still allowed in base 16, but b is a digit there: 0b1 is 11 * 16 + 1 = 177,
    // not binary 1.
    expect_all<unsigned>(with(16), {{"ff", 0, 255}, {"0xff", 0, 255}, {"b1", 0, 0xb1}, {"0b1", 0, 0xb1}});
    EXPECT_EQ(safe_atou("5", nullptr), 0);
    // Base 17 counts as a mistake of the caller, not of the text, and ends the process.
    EXPECT_DEATH(safe_atou_full("5", 17, nullptr), "");

    unsigned bounded;
    EXPECT_EQ(safe_atou_bounded("5", 5, 6, &bounded), 0);
    EXPECT_EQ(safe_atou_bounded("7", 5, 6, &bounded), -ERANGE);
    EXPECT_EQ(safe_atou_bounded("4", 5, 6, &bounded), -ERANGE);
}

TEST(NumberParse, SignedNumbers) {
    // The sign comes before the prefix, so -010 is -8. The negative side reaches one further than
    // the positive one, so INT_MIN can't be read as a positive int and then negated.
    expect_all<int>(safe_atoi, {{"0x10", 0, 16},
                                {"-010", 0, -8},
                                {"2147483647", 0, INT_MAX},
                                {"2147483648", -ERANGE},
                                {"-2147483648", 0, INT_MIN},
                                {"-2147483649", -ERANGE},
                                {"--5", -EINVAL}});
    expect_all<int16_t>(
        safe_atoi16, {{"32767", 0, 32767}, {"32768", -ERANGE}, {"-32768", 0, -32768}, {"-32769", -ERANGE}});
    expect_all<int64_t>(safe_atolli, {{"9223372036854775807", 0, INT64_MAX},
                                      {"9223372036854775808", -ERANGE},
                                      {"-9223372036854775808", 0, INT64_MIN},
                                      {"-9223372036854775809", -ERANGE}});
    // A comma is no decimal point, and 1e999 is refused rather than read as infinity.
    expect_all<double>(
        safe_atod, {{"0.5", 0, 0.5}, {"1e3", 0, 1000}, {"0,5", -EINVAL}, {"", -EINVAL}, {"1e999", -ERANGE}});
}

TEST(NumberParse, Domains) {
    // Modes are octal without needing a prefix: 7777 is 07777, and 10000 is the first value beyond
    // those twelve bits. A sign is malformed.
    expect_all<mode_t>(
        parse_mode,
        {{"0755", 0, 0755}, {"7777", 0, 07777}, {"10000", -ERANGE}, {"+644", -EINVAL}, {"8", -EINVAL}});
    // Port 0 is malformed rather than out of range, and no space may come first.
    expect_all<uint16_t>(parse_ip_port,
                         {{"53", 0, 53}, {"0", -EINVAL}, {"65536", -ERANGE}, {" 53", -EINVAL}});
    expect_all<int>(parse_ip_prefix_length, {{"128", 0, 128}, {"129", -ERANGE}, {"-1", -ERANGE}});
    expect_all<int>(parse_nice, {{"19", 0, 19}, {"20", -ERANGE}, {"-20", 0, -20}, {"-21", -ERANGE}});
    expect_all<int>(parse_oom_score_adjust, {{"-1000", 0, -1000}, {"1001", -ERANGE}});
    // 2147483648 is 2^31, one past the largest pid_t.
    expect_all<pid_t>(
        parse_pid, {{"1", 0, 1}, {"0", -ERANGE}, {"2147483648", -ERANGE}, {"-1", -ERANGE}, {"x", -EINVAL}});
    // IPv6 needs at least 1280 bytes, so 1K, which is 1024, falls short. IPv4 takes the same text,
    // as its minimum is 68.
    expect_all<uint32_t>([](const char *text, uint32_t *ret) { return parse_mtu(AF_INET6, text, ret); },
                         {{"1280", 0, 1280}, {"1279", -ERANGE}, {"1K", -ERANGE}});
    expect_all<uint32_t>([](const char *text, uint32_t *ret) { return parse_mtu(AF_INET, text, ret); },
                         {{"1K", 0, 1024}, {"67", -ERANGE}, {"4G", -ERANGE}});

    // The index is the return value itself, and as 0 names no interface it's refused.
    EXPECT_EQ(parse_ifindex("7"), 7);
    EXPECT_EQ(parse_ifindex("0"), -EINVAL);
    EXPECT_EQ(parse_errno("ENOENT"), ENOENT);
    EXPECT_EQ(parse_errno("0"), 0);
    // One past the highest errno the kernel uses.
    EXPECT_EQ(parse_errno("4096"), -ERANGE);
    EXPECT_EQ(parse_errno("ENOSUCH"), -EINVAL);
    EXPECT_EQ(parse_fd("3"), 3);
    EXPECT_EQ(parse_fd("-1"), -EBADF);

    log_set_max_level(LOG_NULL);
    // 1000 lies between the limits but isn't a power of two, hence -EINVAL. 256 and 8192 are
    // powers of two outside 512 to 4096, hence -ERANGE.
    expect_all<uint64_t>(parse_sector_size, {{"512", 0, 512},
                                             {"4096", 0, 4096},
                                             {"1000", -EINVAL},
                                             {"256", -ERANGE},
                                             {"8192", -ERANGE},
                                             {"x", -EINVAL}});
}

TEST(NumberParse, Ranges) {
    for (const auto &[text, result, low, high, port_result] :
         std::initializer_list<std::tuple<const char *, int, unsigned, unsigned, int>>{
             {"5", 0, 5, 5, 0},
             {"5-10", 0, 5, 10, 0},
             {"10-5", 0, 10, 5, -EINVAL},
             {"0-5", 0, 0, 5, -EINVAL},
             {"1-65536", 0, 1, 65536, -EINVAL},
             {"5-", -EINVAL, 0, 0, -EINVAL},
             {"-5", -EINVAL, 0, 0, -EINVAL},
             {"", -EINVAL, 0, 0, -EINVAL},
             {"1-2-3", -EINVAL, 0, 0, -EINVAL},
             {" -5", -EINVAL, 0, 0, -EINVAL}}) {
        // Malformed rows expect the zeros set here, so a half-read text such as "5-" must not
        // leave its first number behind.
        unsigned lower = 0, upper = 0;
        uint16_t first, last;
        EXPECT_EQ(parse_range(text, &lower, &upper), result) << text;
        EXPECT_EQ(lower, low) << text;
        EXPECT_EQ(upper, high) << text;
        // Ports are stricter: 10-5 and 0-5 pass as plain ranges but not here, and 65536 gives
        // -EINVAL instead of -ERANGE.
        EXPECT_EQ(parse_ip_port_range(text, &first, &last), port_result) << text;
    }
}

TEST(NumberParse, LoadAverages) {
    // The value has 11 fraction bits, so 1.0 is 2048 and .5 adds 1024. The fraction is rounded up:
    // 0.05 * 2048 = 102.4 gives 103. A single digit after the point means tenths, and a third
    // digit is refused. The largest whole part is 2^53 - 1, which makes 2^64 - 2048; with 2^53 the
    // result would overflow.
    expect_all<uint64_t>(parse_loadavg_fixed_point, {{"1.50", 0, 2048 + 1024},
                                                     {"1.5", 0, 2048 + 1024},
                                                     {"0.05", 0, 103},
                                                     {"0.0", 0, 0},
                                                     {"0.99", 0, 2028},
                                                     {"1", -EINVAL},
                                                     {"1.", -EINVAL},
                                                     {".5", -EINVAL},
                                                     {"1.500", -ERANGE},
                                                     {"1.-5", -EINVAL},
                                                     {"1.5.0", -EINVAL},
                                                     {"9007199254740991.00", 0, UINT64_MAX - 2047},
                                                     {"9007199254740992.00", -ERANGE}});
}

TEST(NumberParse, FractionalPart) {
    // Missing digits count as zeros, so 5 read to three digits is 500. Surplus ones are consumed
    // and the first of them rounds: 1234567 gives 123 and 1235 gives 124. 9996 rounds to 1000,
    // which no longer fits three digits, so a caller has to carry it into the whole part. With no
    // digits wanted, 5 rounds to 1.
    for (const auto &[text, digits, value, rest] :
         std::initializer_list<std::tuple<const char *, size_t, int, const char *>>{{"5s", 3, 500, "s"},
                                                                                    {"1234567x", 3, 123, "x"},
                                                                                    {"1235", 3, 124, ""},
                                                                                    {"9996", 3, 1000, ""},
                                                                                    {"s", 3, -EINVAL, "s"},
                                                                                    {"5", 0, 1, ""},
                                                                                    {"", 0, 0, ""}}) {
        // Moves to the first character that isn't a digit; after a failure it's still at the
        // start.
        const char *cursor = text;
        unsigned fraction = 0;
        EXPECT_EQ(parse_fractional_part_u(&cursor, digits, &fraction), value < 0 ? value : 0) << text;
        EXPECT_EQ(fraction, value < 0 ? 0u : unsigned(value)) << text;
        EXPECT_STREQ(cursor, rest);
    }
}

TEST(NumberParse, Sizes) {
    const auto with = [](uint64_t base) {
        return [=](const char *text, uint64_t *ret) { return parse_size(text, base, ret); };
    };
    // Parts add up, 1G 512M being 1073741824 + 536870912, but the units must get smaller, so 512M
    // 1G fails. A bare number ranks below B, which lets "3B 2" make 5. Fractions of a byte are cut
    // off: 1.1K is 1126.4 and gives 1126. The sum is checked as well as its parts: 15E, 1023P and
    // 1024T each fit, but together they are 16E, which is 2^64.
    expect_all<uint64_t>(with(1024), {{"1G 512M", 0, 1610612736},
                                      {"1.5G", 0, 1610612736},
                                      {"512M 1G", -EINVAL},
                                      {"1 2", -EINVAL},
                                      {"1.5K", 0, 1536},
                                      {" 4 K 3B", 0, 4099},
                                      {"3B 2", 0, 5},
                                      {"10.M", 0, 10485760},
                                      {"0", 0, 0},
                                      {"-1", -ERANGE},
                                      {"", -EINVAL},
                                      {"K", -EINVAL},
                                      {"1X", -EINVAL},
                                      {"1KB", -EINVAL},
                                      {"1.1K", 0, 1126},
                                      {"15E", 0, uint64_t(15) << 60},
                                      {"16E", -ERANGE},
                                      {"15.5E", -ERANGE},
                                      {"18446744073709551615", 0, UINT64_MAX},
                                      {"18446744073709551616", -ERANGE},
                                      {"18446744073709551615.5K", -ERANGE},
                                      {"18446744073709551615.5", -ERANGE},
                                      {"15E 1023P 1024T", -ERANGE}});
    // Decimal fractions must come out exact. In binary floating point 1.001 * 1000 falls just
    // below 1001 and would be cut to 1000.
    expect_all<uint64_t>(
        with(1000),
        {{"1.5K", 0, 1500}, {"1.001K", 0, 1001}, {"2.3M", 0, 2300000}, {"1E", 0, 1000000000000000000}});
    EXPECT_DEATH(parse_size("1", 10, nullptr), "");
}

TEST(NumberParse, Shares) {
    struct {
        const char *text;
        // The same text in three units: 12.5% is 125 permille and 1250 permyriad. A share finer
        // than the unit is refused with -EINVAL, not rounded, so 12.5% has no percent value. That
        // goes before the check of the range: -0.5% is -EINVAL in percent but -ERANGE in the finer
        // units.
        int percent, permille, permyriad;
    } cases[] = {
        {"100%", 100, 1000, 10000},
        {"101%", -ERANGE, -ERANGE, -ERANGE},
        {"0%", 0, 0, 0},
        {"50", -EINVAL, -EINVAL, -EINVAL},
        {"12.5%", -EINVAL, 125, 1250},
        {"12.55%", -EINVAL, -EINVAL, 1255},
        {"12.555%", -EINVAL, -EINVAL, -EINVAL},
        {"5‰", -EINVAL, 5, 50},
        {"1.5‰", -EINVAL, -EINVAL, 15},
        {"5‱", -EINVAL, -EINVAL, 5},
        {"10001‱", -EINVAL, -EINVAL, -ERANGE},
        {"12.%", -EINVAL, -EINVAL, -EINVAL},
        {".5%", -EINVAL, -EINVAL, -EINVAL},
        {"1.x%", -EINVAL, -EINVAL, -EINVAL},
        {"%", -EINVAL, -EINVAL, -EINVAL},
        {"-1%", -ERANGE, -ERANGE, -ERANGE},
        {"-0.5%", -EINVAL, -ERANGE, -ERANGE},
        {"4294967296%", -ERANGE, -ERANGE, -ERANGE},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(parse_percent(c.text), c.percent) << c.text;
        EXPECT_EQ(parse_permille(c.text), c.permille) << c.text;
        EXPECT_EQ(parse_permyriad(c.text), c.permyriad) << c.text;
    }
    // Unbounded lifts the limit of 100% but not that of int: 214748364.7% is 2147483647 permille,
    // exactly INT_MAX, and a tenth more is one too many.
    EXPECT_EQ(parse_percent_unbounded("2147483647%"), INT_MAX);
    EXPECT_EQ(parse_permille_unbounded("214748364.7%"), INT_MAX);
    EXPECT_EQ(parse_permille_unbounded("214748364.8%"), -ERANGE);
    EXPECT_EQ(parse_permyriad_unbounded("250%"), 25000);
}

TEST(NumberParse, FormattedBytes) {
    // Tenths are cut, not rounded, so one byte less than 1M shows as 1023.9K. 1536 bytes are 1.5K
    // with either base, as 1.536 loses its last digits. The rows stop at UINT64_MAX - 1 because
    // UINT64_MAX itself yields a null pointer, as the last check shows.
    for (const auto &[bytes, flags, text] :
         std::initializer_list<std::tuple<uint64_t, unsigned, const char *>>{
             {1536, FORMAT_BYTES_IEC | FORMAT_BYTES_TENTHS, "1.5K"},
             {1536, FORMAT_BYTES_IEC, "1K"},
             {1536, FORMAT_BYTES_TENTHS, "1.5K"},
             {999, FORMAT_BYTES_SUFFIX_B, "999B"},
             {999, 0, "999"},
             {0, 0, "0"},
             {1000, 0, "1K"},
             {1023, FORMAT_BYTES_IEC, "1023"},
             {uint64_t(1) << 20, FORMAT_BYTES_IEC, "1M"},
             {(uint64_t(1) << 20) - 1, FORMAT_BYTES_IEC | FORMAT_BYTES_TENTHS, "1023.9K"},
             {UINT64_MAX - 1, FORMAT_BYTES_IEC | FORMAT_BYTES_TENTHS, "15.9E"},
             {UINT64_MAX - 1, 0, "18E"}}) {
        char buffer[FORMAT_BYTES_MAX];
        EXPECT_STREQ(format_bytes_full(buffer, sizeof(buffer), bytes, FormatBytesFlags(flags)), text);
    }
    // 1234 would be written 1.2K. Three bytes hold two characters and the NUL, so the text is cut
    // instead of refused.
    char buffer[3];
    EXPECT_STREQ(format_bytes_full(buffer, sizeof(buffer), 1234, FORMAT_BYTES_TENTHS), "1.");
    EXPECT_EQ(format_bytes_full(buffer, sizeof(buffer), UINT64_MAX, {}), nullptr);
}

TEST(NumberParse, InterfaceNames) {
    // Sixteen bytes also hold the longest fallback text, a percent sign with ten digits and the
    // NUL.
    char name[IF_NAMESIZE];
    EXPECT_EQ(format_ifname_full(1, {}, name), 0);
    EXPECT_STREQ(name, "lo");
    // 0 isn't a valid index, so the fallback doesn't apply to it. INT_MAX is valid but no
    // interface is expected to have it: that's -ENXIO without the fallback and the number as text
    // with it.
    EXPECT_EQ(format_ifname_full(0, FORMAT_IFNAME_FALLBACK_INDEX, name), -EINVAL);
    EXPECT_EQ(format_ifname_full(INT_MAX, {}, name), -ENXIO);
    EXPECT_EQ(format_ifname_full(INT_MAX, FORMAT_IFNAME_FALLBACK_INDEX, name), 0);
    EXPECT_STREQ(name, "2147483647");
    EXPECT_EQ(
        format_ifname_full(INT_MAX, FORMAT_IFNAME_FALLBACK_INDEX | FORMAT_IFNAME_FALLBACK_PERCENT, name), 0);
    EXPECT_STREQ(name, "%2147483647");
}

} // namespace
