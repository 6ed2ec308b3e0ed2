#include "shared/json/json-reals.h"

#include <bit>
#include <locale.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

using uint128_t = unsigned __int128;

namespace {

// The first 128 bits of 10^exponent, the highest of them set. Those of the negative powers, which never end,
// are rounded up.
class PowersOfTen {
public:
    static constexpr int first = -342, last = 345;

    consteval PowersOfTen() {
        // Powers of ten and of five have the same bits. Words begin with the lowest.
        constexpr size_t n_words = 18;
        uint64_t words[n_words] = {1};
        for (int exponent = 0; exponent <= last; exponent++) {
            powers_[exponent - first] = highest_bits(words, n_words);
            uint64_t carry = 0;
            for (uint64_t &word : words) {
                const uint128_t product = uint128_t{word} * 5 + carry;
                word = static_cast<uint64_t>(product);
                carry = static_cast<uint64_t>(product >> 64);
            }
        }
        for (uint64_t &word : words)
            word = 0;
        words[n_words - 1] = uint64_t{1} << 63;
        for (int exponent = -1; exponent >= first; exponent--) {
            uint64_t rest = 0;
            for (size_t i = n_words; i-- > 0;) {
                const uint128_t dividend = uint128_t{rest} << 64 | words[i];
                words[i] = static_cast<uint64_t>(dividend / 5);
                rest = static_cast<uint64_t>(dividend % 5);
            }
            powers_[exponent - first] = highest_bits(words, n_words) + 1;
        }
    }

    constexpr uint128_t operator[](int exponent) const { return powers_[exponent - first]; }

private:
    static consteval uint128_t highest_bits(const uint64_t *words, size_t n) {
        while (n > 0 && words[n - 1] == 0)
            n--;
        const uint64_t high = words[n - 1], middle = n > 1 ? words[n - 2] : 0, low = n > 2 ? words[n - 3] : 0;
        const int shift = std::countl_zero(high);
        const uint128_t bits = uint128_t{high} << 64 | middle;
        return shift ? bits << shift | low >> (64 - shift) : bits;
    }

    uint128_t powers_[last - first + 1] = {};
};
constexpr PowersOfTen powers_of_ten;

// The position of the highest bit of 10^exponent.
constexpr int highest_bit_of_power(int exponent) { return exponent * 217706 >> 16; }

constexpr int MANTISSA_BITS = 52, EXPONENT_BIAS = 1023;
constexpr uint64_t HIDDEN_BIT = uint64_t{1} << MANTISSA_BITS;

// The first 128 of the 192 bits of a product; too small by less than 1.
uint128_t multiply(uint64_t a, uint128_t b) {
    return uint128_t{a} * static_cast<uint64_t>(b >> 64) + (uint128_t{a} * static_cast<uint64_t>(b) >> 64);
}

// Lets the C library do what is rare, in the locale that every program has.
template <typename Action> auto in_c_locale(Action action) {
    const locale_t c = newlocale(LC_ALL_MASK, "C", nullptr), old = uselocale(c);
    auto result = action();
    uselocale(old);
    freelocale(c);
    return result;
}

// "00" to "99".
struct DigitPairs {
    char text[200];
    consteval DigitPairs() {
        for (int i = 0; i < 100; i++) {
            text[2 * i] = static_cast<char>('0' + i / 10);
            text[2 * i + 1] = static_cast<char>('0' + i % 10);
        }
    }
};
constexpr DigitPairs digit_pairs;

char *write_digits(char *out, uint64_t number, int n_digits) {
    int i = n_digits;
    for (; i > 1; i -= 2, number /= 100)
        memcpy(out + i - 2, digit_pairs.text + number % 100 * 2, 2);
    if (i > 0)
        *out = static_cast<char>('0' + number);
    return out + n_digits;
}

// Rounds away the lowest bits of a product; 0 when it isn't exact enough to tell which way.
uint128_t round_product(uint128_t product, int n_bits) {
    const uint128_t one = uint128_t{1} << n_bits, half = one / 2, rest = product & (one - 1);
    const uint128_t distance = rest > half ? rest - half : half - rest;
    return distance <= 2 ? 0 : (product >> n_bits) + (rest > half);
}

} // namespace

char *json_write_real(char *out, double value) {
    constexpr uint64_t half = 100'000'000'000; // 10^11: the digits are written in two halves
    const uint64_t bits = std::bit_cast<uint64_t>(value);
    char *const start = out;
    if (bits >> 63)
        *out++ = '-';

    int exponent = 0;
    uint128_t digits = 0;
    if (uint64_t mantissa = bits & (HIDDEN_BIT - 1), biased = bits >> MANTISSA_BITS & 2047;
        mantissa | biased) {
        mantissa |= biased ? HIDDEN_BIT : 0;
        const int shift = std::countl_zero(mantissa);
        const int binary = (biased ? static_cast<int>(biased) : 1) - EXPONENT_BIAS - MANTISSA_BITS - shift;
        mantissa <<= shift;
        // The highest bit tells the decimal exponent, or one less.
        exponent = (binary + 63) * 78913 >> 18;
        auto with_exponent = [&](int decimal) {
            const int n_fraction = 63 - binary - highest_bit_of_power(21 - decimal);
            return round_product(multiply(mantissa, powers_of_ten[21 - decimal]), n_fraction);
        };
        digits = with_exponent(exponent);
        if (digits >= uint128_t{half} * half)
            digits = with_exponent(++exponent);
        if (digits == 0)
            return start + in_c_locale([&] { return snprintf(start, JSON_REAL_TEXT_MAX, "%.21e", value); });
    }

    // Short runs of digits don't wait for each other. The first digit moves before the point.
    const uint64_t high = static_cast<uint64_t>(digits / half), low = static_cast<uint64_t>(digits % half);
    char *end = write_digits(out + 1, high / 1'000'000, 5);
    end = write_digits(end, high % 1'000'000, 6);
    end = write_digits(end, low / 1'000'000, 5);
    end = write_digits(end, low % 1'000'000, 6);
    out[0] = out[1];
    out[1] = '.';
    out = end;
    *out++ = 'e';
    *out++ = exponent < 0 ? '-' : '+';
    if (exponent < 0)
        exponent = -exponent;
    return write_digits(out, static_cast<uint64_t>(exponent), exponent < 100 ? 2 : 3);
}

// The nearest real, or -1 when it is infinite, tiny, or more bits would be needed to tell.
static double nearest_real(uint64_t digits, int exponent) {
    if (exponent < PowersOfTen::first || exponent > 308)
        return -1;
    const int shift = std::countl_zero(digits);
    const uint128_t product = multiply(digits << shift, powers_of_ten[exponent]);
    const int top = static_cast<int>(product >> 127);
    int biased = highest_bit_of_power(exponent) + 63 - shift + top + EXPONENT_BIAS;
    uint64_t mantissa = static_cast<uint64_t>(round_product(product, 126 + top - MANTISSA_BITS));
    if (mantissa == 0)
        return -1;
    if (mantissa >> (MANTISSA_BITS + 1)) {
        mantissa >>= 1;
        biased++;
    }
    if (biased <= 0 || biased >= 2047)
        return -1;
    return std::bit_cast<double>(static_cast<uint64_t>(biased) << MANTISSA_BITS |
                                 (mantissa & (HIDDEN_BIT - 1)));
}

double json_read_real(const char *text, uint64_t digits, bool more_digits, int exponent) {
    static constexpr double exact_powers[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                              1e8,  1e9,  1e10, 1e11, 1e12, 1e13, 1e14, 1e15,
                                              1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};
    if (digits == 0)
        return 0;
    // One operation on two exact numbers rounds only once.
    if (!more_digits && digits <= 2 * HIDDEN_BIT && exponent >= -22 && exponent <= 22)
        return exponent < 0 ? static_cast<double>(digits) / exact_powers[-exponent]
                            : static_cast<double>(digits) * exact_powers[exponent];
    const double value = nearest_real(digits, exponent);
    if (value >= 0 && (!more_digits || value == nearest_real(digits + 1, exponent)))
        return value;
    return in_c_locale([&] { return strtod(text, nullptr); });
}
