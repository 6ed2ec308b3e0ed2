/*
 * Turns text into integers, doubles, ranges, sizes and shares, and formats byte counts and
 * interface names for output. Integers share one path: scan_number() collects the sign, the
 * magnitude and the place where the digits end, scan_whole() insists on that place, and
 * parse_unsigned() or parse_signed() apply the limits and narrow the result. Many of the public
 * functions just add their own limits to this. parse_size() and parse_share() call the scanning
 * functions themselves, because points and suffixes may follow the digits. Nothing here keeps
 * state between calls.
 */
#include "basic/numbers/number-parse.h"

#include "basic/log/error-names.h"
#include "basic/log/log.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <errno.h>
#include <initializer_list>
#include <limits.h>
#include <locale.h>
#include <stdio.h>
#include <stdlib.h>

int parse_boolean(const char *text) {
    for (const char *yes : {"1", "yes", "y", "true", "t", "on"})
        if (strcaseeq(text, yes))
            return 1;
    for (const char *no : {"0", "no", "n", "false", "f", "off"})
        if (strcaseeq(text, no))
            return 0;
    return -EINVAL;
}

// Empty text and the unset word are tested before the booleans, so an unset word that also reads
// as a boolean still gives -1.
int parse_tristate_full(const char *text, const char *unset_word, int *ret) {
    const int value =
        is_empty(text) || (unset_word && streq(text, unset_word)) ? -1 : TRY(parse_boolean(text));
    if (ret)
        *ret = value;
    return 0;
}

namespace {

// Sign and magnitude stay apart until the limits are known, so that both UINT64_MAX and INT64_MIN
// can pass through the same scanner.
struct Number {
    uint64_t magnitude;
    bool negative;
    const char *end; // where the digits end

    // "-0" counts as 0 here; any other negative number is -ERANGE.
    int as_unsigned(uint64_t max, uint64_t *ret) const {
        if (magnitude > max || (negative && magnitude > 0))
            return -ERANGE;
        *ret = magnitude;
        return 0;
    }
    int as_signed(int64_t min, int64_t max, int64_t *ret) const {
        // Subtracting min from 0 in unsigned arithmetic gives the largest magnitude below zero: 20
        // for a min of -20, and 2^63 for INT64_MIN, which has no positive counterpart in int64_t.
        if (magnitude > (negative ? 0 - static_cast<uint64_t>(min) : static_cast<uint64_t>(max)))
            return -ERANGE;
        *ret = static_cast<int64_t>(negative ? 0 - magnitude : magnitude);
        return 0;
    }
};

// Anything that isn't a hexadecimal digit gives 16. No base here is larger, so the loops that
// compare with the base stop there, also at the terminator.
unsigned digit_value(char c) {
    return is_digit(c)            ? c - '0'
           : c >= 'a' && c <= 'f' ? c - 'a' + 10
           : c >= 'A' && c <= 'F' ? c - 'A' + 10
                                  : 16;
}

// Steps over the prefix that tells the base: "0x", "0o" or "0" and "0b".
void find_base(const char **text, unsigned *base) {
    const char *at = *text;
    // Setting bit 0x20 makes a capital letter small, so "0X" works like "0x". Reading at[1] is
    // fine, as at[0] is '0' and not the terminator.
    const char letter = *at == '0' ? static_cast<char>(at[1] | 0x20) : 0;
    unsigned prefix_base = letter == 'x' ? 16 : letter == 'o' ? 8 : letter == 'b' ? 2 : 0;
    // A prefix counts only with a digit of its base behind it. "0x" alone stays unskipped, reads
    // as octal 0 and leaves the "x" over. With base 16 only "0x" is stepped over, because "0b1" is
    // a hexadecimal number of its own there.
    if (prefix_base && digit_value(at[2]) < prefix_base &&
        (*base == 0 || (*base == 16 && prefix_base == 16))) {
        *base = prefix_base;
        *text += 2;
    } else if (*base == 0)
        *base = *at == '0' ? 8 : 10;
}

// Reads the number at the beginning of a text.
int scan_number(const char *text, unsigned base_and_flags, Number *ret) {
    unsigned base = SAFE_ATO_MASK_FLAGS(base_and_flags);
    if ((base_and_flags & SAFE_ATO_NO_LEADING_SPACE) && is_whitespace(*text))
        return -EINVAL;
    text = skip_whitespace(text);
    const bool sign = *text == '-' || *text == '+';
    if ((base_and_flags & SAFE_ATO_NO_SIGN) && sign)
        return -EINVAL;
    // A lone "0" passes, while "07" and "0x7" don't.
    if ((base_and_flags & SAFE_ATO_NO_LEADING_ZERO) && text[0] == '0' && text[1])
        return -EINVAL;

    // The sign has to be stepped over before the base is looked for, so that "-0x10" reads as -16.
    Number number{.magnitude = 0, .negative = *text == '-', .end = nullptr};
    text += sign;
    find_base(&text, &base);
    // At least one digit is needed, which refuses empty text and a sign alone.
    if (digit_value(*text) >= base)
        return -EINVAL;
    bool fits = true;
    // Once a step overflows, fits stays false and the arithmetic is skipped. The answer is then
    // -ERANGE, even if something other than a digit follows.
    for (unsigned digit; (digit = digit_value(*text)) < base; text++)
        fits = fits && multiply_fits(number.magnitude, uint64_t(base), &number.magnitude) &&
               add_fits(number.magnitude, uint64_t(digit), &number.magnitude);
    if (!fits)
        return -ERANGE;
    number.end = text;
    *ret = number;
    return 0;
}

// Reads a number that ends where the text does, or at the given place in it.
int scan_whole(const char *text, const char *end, unsigned base_and_flags, Number *ret) {
    TRY(scan_number(text, base_and_flags, ret));
    // Without an end, the digits have to reach the terminator, so trailing spaces are -EINVAL.
    return (end ? ret->end == end : !*ret->end) ? 0 : -EINVAL;
}

// The max must fit into Result, as the cast at the end doesn't check again. A null ret only
// validates the text.
template <typename Result>
int parse_unsigned(const char *text, const char *end, unsigned base, uint64_t max, Result *ret) {
    check(text);
    // digit_value() knows no digits beyond 'f', so larger bases can't work.
    check(SAFE_ATO_MASK_FLAGS(base) <= 16);
    Number number;
    uint64_t value;
    TRY(scan_whole(text, end, base, &number));
    TRY(number.as_unsigned(max, &value));
    if (ret)
        *ret = static_cast<Result>(value);
    return 0;
}

// The base comes from the text: "0x10" is 16 and "010" is 8. As above, min and max must fit into
// Result.
template <typename Result>
int parse_signed(const char *text, const char *end, int64_t min, int64_t max, Result *ret) {
    check(text);
    Number number;
    int64_t value;
    TRY(scan_whole(text, end, 0, &number));
    TRY(number.as_signed(min, max, &value));
    if (ret)
        *ret = static_cast<Result>(value);
    return 0;
}

} // namespace

int safe_atou_full(const char *text, unsigned base, unsigned *ret) {
    return parse_unsigned(text, nullptr, base, UINT_MAX, ret);
}

int safe_atollu_full(const char *text, unsigned base, uint64_t *ret) {
    return parse_unsigned(text, nullptr, base, UINT64_MAX, ret);
}

int safe_atou8_full(const char *text, unsigned base, uint8_t *ret) {
    return parse_unsigned(text, nullptr, base, UINT8_MAX, ret);
}

int safe_atou16_full(const char *text, unsigned base, uint16_t *ret) {
    return parse_unsigned(text, nullptr, base, UINT16_MAX, ret);
}

// Both limits are inclusive. Numbers beyond UINT_MAX already fail in safe_atou(), also with
// -ERANGE.
int safe_atou_bounded(const char *text, unsigned min, unsigned max, unsigned *ret) {
    unsigned value;
    TRY(safe_atou(text, &value));
    if (value < min || value > max)
        return -ERANGE;
    if (ret)
        *ret = value;
    return 0;
}

int safe_atoi(const char *text, int *ret) { return parse_signed(text, nullptr, INT_MIN, INT_MAX, ret); }

int safe_atoi16(const char *text, int16_t *ret) {
    return parse_signed(text, nullptr, INT16_MIN, INT16_MAX, ret);
}

int safe_atolli(const char *text, int64_t *ret) {
    return parse_signed(text, nullptr, INT64_MIN, INT64_MAX, ret);
}

int safe_atod(const char *text, double *ret) {
    check(text);
    // The decimal separator depends on the locale of the program. With the "C" locale "1.5" reads
    // the same everywhere.
    const locale_t c_locale = newlocale(LC_ALL_MASK, "C", nullptr);
    if (!c_locale)
        return -errno;
    char *end;
    // strtod_l() tells of overflow through errno, which it leaves alone on success, so it has to
    // be cleared first. It is saved before freelocale() can change it.
    errno = 0;
    const double value = strtod_l(text, &end, c_locale);
    const int error = errno;
    freelocale(c_locale);
    if (error > 0)
        return -error;
    // The first test catches text without a number, the second one anything left behind it.
    if (end == text || *end)
        return -EINVAL;
    if (ret)
        *ret = value;
    return 0;
}

// Octal even without a leading zero: "755" and "0755" are the same mode, while "0o755" is refused
// because the base is fixed. 07777 covers the permissions with the setuid, setgid and sticky bits.
int parse_mode(const char *text, mode_t *ret) {
    return parse_unsigned(text, nullptr, 8 | SAFE_ATO_NO_SIGN, 07777, ret);
}

// "3-7" gives 3 and 7, "5" gives 5 twice. The order isn't checked, so "7-3" passes. Both numbers
// are parsed before either is stored, which leaves the results untouched on failure.
int parse_range(const char *text, unsigned *lower, unsigned *upper) {
    check(text && lower && upper);
    const char *dash = strchr(text, '-');
    unsigned low, high;
    // The first number has to end right at the dash. In "-5" the dash is read as a sign, the
    // digits end behind it, and the text is refused.
    TRY(parse_unsigned(text, dash, 0, UINT_MAX, &low));
    if (dash)
        TRY(safe_atou(dash + 1, &high));
    *lower = low;
    *upper = dash ? high : low;
    return 0;
}

int parse_ip_port_range(const char *text, uint16_t *low, uint16_t *high) {
    check(low && high);
    unsigned first, last;
    TRY(parse_range(text, &first, &last));
    // Port 0, a reversed range such as "9-3" and ports from 65536 on are all -EINVAL; only numbers
    // beyond UINT_MAX give -ERANGE, from parse_range().
    if (first < 1 || first > last || last > UINT16_MAX)
        return -EINVAL;
    *low = static_cast<uint16_t>(first);
    *high = static_cast<uint16_t>(last);
    return 0;
}

int parse_ip_port(const char *text, uint16_t *ret) {
    uint16_t port;
    TRY(safe_atou16_full(text, SAFE_ATO_NO_LEADING_SPACE, &port));
    // Port 0 asks the kernel to choose one, so it doesn't name a port.
    if (port == 0)
        return -EINVAL;
    if (ret)
        *ret = port;
    return 0;
}

// 128 is the length of an IPv6 address. The family isn't known here, so callers with IPv4 have to
// check for 32 themselves.
int parse_ip_prefix_length(const char *text, int *ret) { return parse_unsigned(text, nullptr, 0, 128, ret); }

// Valid indexes start at 1, which leaves negative results free for errors.
int parse_ifindex(const char *text) {
    int ifindex;
    TRY(safe_atoi(text, &ifindex));
    return ifindex > 0 ? ifindex : -EINVAL;
}

// Names are tried first, then numbers up to 4095, the largest error number that the kernel
// returns.
int parse_errno(const char *text) {
    check(text);
    const int named = errno_from_name(text);
    if (named > 0)
        return named;
    int number;
    TRY(parse_signed(text, nullptr, 0, 4095, &number));
    return number;
}

int parse_fd(const char *text) {
    int fd;
    TRY(safe_atoi(text, &fd));
    return fd >= 0 ? fd : -EBADF;
}

int parse_nice(const char *text, int *ret) { return parse_signed(text, nullptr, -20, 19, ret); }

// The limit of INT_MAX keeps the value positive in the signed pid_t. Negative numbers and 0 are
// both -ERANGE.
int parse_pid(const char *text, pid_t *ret) {
    pid_t pid;
    TRY(parse_unsigned(text, nullptr, 0, INT_MAX, &pid));
    if (pid == 0)
        return -ERANGE;
    if (ret)
        *ret = pid;
    return 0;
}

int parse_oom_score_adjust(const char *text, int *ret) {
    return parse_signed(text, nullptr, -1000, 1000, ret);
}

// Logs its failures itself, unlike the other parsers here. The checks leave 512, 1024, 2048 and
// 4096.
int parse_sector_size(const char *text, uint64_t *ret) {
    uint64_t size;
    const int r = safe_atollu(text, &size);
    if (r < 0)
        return log_error_errno(r, "Failed to parse sector size parameter %s", text);
    if (size < 512 || size > 4096)
        return log_error_errno(synthetic_errno(ERANGE), "Sector size not between 512 and 4096: %s", text);
    if (!ISPOWEROF2(size))
        return log_error_errno(synthetic_errno(EINVAL), "Sector size not power of 2: %s", text);
    if (ret)
        *ret = size;
    return 0;
}

// The number of bits behind the binary point, so 1.0 is stored as 2048.
constexpr unsigned load_fraction_bits = 11;

int parse_loadavg_fixed_point(const char *text, uint64_t *ret) {
    check(text && ret);
    const char *point = strchr(text, '.');
    if (!point)
        return -EINVAL;
    uint64_t whole, hundredths;
    // Base 10 is given for both parts, since base 0 would take the "08" in "1.08" for octal and
    // refuse it.
    TRY(parse_unsigned(text, point, 10, UINT64_MAX, &whole));
    TRY(safe_atollu_full(point + 1, 10 | SAFE_ATO_NO_SIGN | SAFE_ATO_NO_LEADING_SPACE, &hundredths));
    // The parser found a digit at point[1], so point[2] is at worst the terminator. "1.5" becomes
    // 50 hundredths and is stored as 2048 + 1024 = 3072.
    if (!point[2]) // a single digit is tenths
        hundredths *= 10;
    return store_loadavg_fixed_point(whole, hundredths, ret);
}

int store_loadavg_fixed_point(uint64_t whole, uint64_t hundredths, uint64_t *ret) {
    check(ret);
    // The whole part needs its upper 11 bits clear, or the shift would lose them. The fraction is
    // rounded up: 0.01 is 20.48 units and becomes 21, which gives 1 again when cut back to
    // hundredths, where 20 would give 0.
    if (whole >= uint64_t(1) << (64 - load_fraction_bits) || hundredths >= 100)
        return -ERANGE;
    *ret = (whole << load_fraction_bits) + ((hundredths << load_fraction_bits) + 99) / 100;
    return 0;
}

// Reads exactly the given number of decimal digits, fills missing ones with zeros and rounds by
// the next one. With three digits "25" gives 250 and "2567" gives 257. Rounding can carry: "9996"
// gives 1000, which the caller has to expect. More than nine digits may not fit into the result.
int parse_fractional_part_u(const char **cursor, size_t digits, unsigned *ret) {
    check(cursor && *cursor && ret);
    const char *at = *cursor;
    if (digits > 0 && !is_digit(*at))
        return -EINVAL;
    unsigned value = 0;
    for (size_t i = 0; i < digits; i++)
        value = value * 10 + (is_digit(*at) ? digit_value(*at++) : 0);
    if (is_digit(*at) && *at >= '5')
        value++;
    *cursor = at + strspn(at, DIGITS);
    *ret = value;
    return 0;
}

// Adds up terms such as "1G 512M". Suffixes have to become smaller from term to term, and a term
// without one has to be the last.
int parse_size(const char *text, uint64_t base, uint64_t *ret) {
    check(text && ret);
    check(IN_SET(base, 1000, 1024));
    static constexpr char suffixes[] = "EPTGMKB"; // the end of the table stands for no suffix

    uint64_t total = 0;
    const char *next_suffix = suffixes;
    do {
        text = skip_whitespace(text);
        // The scanner would accept a sign, so a minus is caught here, even in "-0".
        if (*text == '-')
            return -ERANGE;
        Number number;
        TRY(scan_number(text, 10, &number));
        text = number.end;

        // The fraction is exact: digits over a power of ten. More than 18 of them don't count.
        uint64_t fraction = 0, ten_power = 1;
        if (*text == '.')
            for (text++; is_digit(*text); text++)
                if (ten_power < 1000000000000000000) {
                    // Stopping at 18 digits keeps both fraction and ten_power within 64 bits.
                    // Further digits are stepped over.
                    fraction = fraction * 10 + digit_value(*text);
                    ten_power *= 10;
                }

        text = skip_whitespace(text);
        if (!next_suffix)
            return -EINVAL;
        // Searching from next_suffix on finds only suffixes smaller than the last one. The
        // terminator is kept out because strchr() would find it, too.
        const char *suffix = *text ? strchr(next_suffix, *text) : nullptr;
        uint64_t factor = 1;
        // Each step towards 'B' is one power of the base: one for 'K', two for 'M', six for 'E',
        // which is 2^60 at most.
        if (suffix)
            for (const char *smaller = suffix; *smaller != 'B'; smaller++)
                factor *= base;
        text += suffix != nullptr;
        next_suffix = suffix ? suffix + 1 : nullptr;

        uint64_t above; // the term rounded up has to fit, too
        if (!add_fits(number.magnitude, uint64_t(fraction > 0), &above) ||
            !multiply_fits(above, factor, &above))
            return -ERANGE;
        // The product of factor and fraction can need about 120 bits. For "1.5K" with base 1024 it
        // is 1024 * 5 / 10 = 512, for a total of 1536. The part is less than one factor, so the
        // check above covers the sum of both.
        const unsigned __int128 part = static_cast<unsigned __int128>(factor) * fraction / ten_power;
        if (!add_fits(total, number.magnitude * factor + static_cast<uint64_t>(part), &total))
            return -ERANGE;
    } while (*text);
    *ret = total;
    return 0;
}

int parse_mtu(int family, const char *text, uint32_t *ret) {
    check(ret);
    uint64_t mtu;
    TRY(parse_size(text, 1024, &mtu));
    // 1280 and 68 are the smallest MTUs that IPv6 and IPv4 allow. Any family but AF_INET6 gets the
    // lower limit.
    if (mtu > UINT32_MAX || mtu < (family == AF_INET6 ? 1280 : 68))
        return -ERANGE;
    *ret = static_cast<uint32_t>(mtu);
    return 0;
}

// Reads a share in units of 10 to the power of -places: 2 for percent, 3 for per mille, 4 for per ten
// thousand. A coarser symbol may bring as many digits behind the point as make up the difference.
static int parse_share(const char *text, size_t places, bool bounded) {
    check(text);
    const char *symbols[] = {"%", "‰", "‱"};
    // The symbol at index i stands for i + 2 places. Symbols finer than the unit aren't tried, so
    // "5‰" is no percentage.
    for (size_t symbol_places = 2; symbol_places <= places; symbol_places++) {
        const char *end = endswith(text, symbols[symbol_places - 2]);
        if (!end)
            continue;

        // For "12.5%" in per mille this is one digit: 12 becomes 12 * 10 + 5 = 125. "12%" is
        // filled up to 120.
        const size_t digits = places - symbol_places;
        const char *point = static_cast<const char *>(memchr(text, '.', static_cast<size_t>(end - text)));
        Number number;
        TRY(scan_whole(text, point ? point : end, 0, &number));
        const char *at = point ? point + 1 : end;
        // Refuses a point without digits, too many digits, and anything else between point and
        // symbol.
        if (point &&
            (at == end || static_cast<size_t>(end - at) > digits || strspn(at, DIGITS) < size_t(end - at)))
            return -EINVAL;
        // Checked before the digits are appended, so that multiplying by up to 100 can't overflow
        // 64 bits.
        if (number.magnitude > INT_MAX)
            return -ERANGE;
        uint64_t value = number.magnitude;
        for (size_t i = 0; i < digits; i++)
            value = value * 10 + (at < end ? digit_value(*at++) : 0);
        const uint64_t whole = places == 2 ? 100 : places == 3 ? 1000 : 10000;
        // The sign is judged only now, because "-0.5%" has a whole part of 0 and is negative all
        // the same.
        if ((number.negative && value > 0) || value > (bounded ? whole : INT_MAX))
            return -ERANGE;
        return static_cast<int>(value);
    }
    return -EINVAL;
}

int parse_percent_unbounded(const char *text) { return parse_share(text, 2, false); }
int parse_percent(const char *text) { return parse_share(text, 2, true); }
int parse_permille_unbounded(const char *text) { return parse_share(text, 3, false); }
int parse_permille(const char *text) { return parse_share(text, 3, true); }
int parse_permyriad_unbounded(const char *text) { return parse_share(text, 4, false); }
int parse_permyriad(const char *text) { return parse_share(text, 4, true); }
// Shares above 10000 count as the whole; negative ones must not be passed. Adding 5000 rounds to
// the nearest: 5000 gives 2147483648.
uint32_t permyriad_to_uint32(int permyriad) {
    const auto share = static_cast<uint64_t>(permyriad < 10000 ? permyriad : 10000);
    return static_cast<uint32_t>((share * UINT32_MAX + 5000) / 10000);
}

// Returns the buffer, or nullptr for UINT64_MAX, which leaves the buffer untouched.
char *format_bytes_full(char *buffer, size_t size, uint64_t bytes, FormatBytesFlags flags) {
    check(buffer);
    if (bytes == UINT64_MAX)
        return nullptr;
    const uint64_t kilo = flags & FORMAT_BYTES_IEC ? 1024 : 1000;
    uint64_t smaller = 1; // the factor below that of the suffix
    const char *suffix = "KMGTPE";
    // The factor stays one step below the suffix, so that the tenths can be computed from what
    // remains. 1536 bytes with IEC keep a factor of 1 and give 1536 / 1024 = 1 and 15360 / 1024 %
    // 10 = 5, so "1.5K". Digits beyond the tenths are cut off.
    while (suffix[1] && bytes / smaller / kilo >= kilo) {
        smaller *= kilo;
        suffix++;
    }
    const uint64_t count = bytes / smaller;
    // Only reached with a factor of 1, so count equals bytes here.
    if (count < kilo)
        snprintf(buffer, size, "%lu%s", bytes, flags & FORMAT_BYTES_SUFFIX_B ? "B" : "");
    else if (flags & FORMAT_BYTES_TENTHS)
        snprintf(buffer, size, "%lu.%lu%c", count / kilo, count * 10 / kilo % 10, *suffix);
    else
        snprintf(buffer, size, "%lu%c", count / kilo, *suffix);
    return buffer;
}

int format_ifname_full(int ifindex, FormatIfnameFlags flags, char buffer[IF_NAMESIZE]) {
    check(buffer);
    if (ifindex <= 0)
        return -EINVAL;
    if (if_indextoname(static_cast<unsigned>(ifindex), buffer))
        return 0;
    // The percent flag has no effect without the index flag. With a fallback the result is 0 as
    // well, so callers can't tell it from a real name.
    if (!(flags & FORMAT_IFNAME_FALLBACK_INDEX))
        return -errno;
    snprintf(buffer, IF_NAMESIZE, flags & FORMAT_IFNAME_FALLBACK_PERCENT ? "%%%d" : "%d", ifindex);
    return 0;
}

// The caller owns the copy and has to free it. On failure *ret isn't written.
int format_ifname_full_alloc(int ifindex, FormatIfnameFlags flags, char **ret) {
    check(ret);
    char name[IF_NAMESIZE];
    TRY(format_ifname_full(ifindex, flags, name));
    *ret = TRY_NEW(strdup(name));
    return 0;
}
