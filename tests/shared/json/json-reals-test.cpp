/*
 * Checks that reals keep their exact value on the way from double to JSON text and back, with
 * snprintf() and strtod() as the judges. Both directions meet in expect_exact(), which two of the
 * cases feed with chosen and with random doubles. The last case starts from texts and goes only
 * one way, as it is about rounding while parsing.
 */
#include "shared/json/json-value.h"

#include "tests/shared/json/json-text.h"

#include <bit>
#include <float.h>
#include <math.h>
#include <random>
#include <stdio.h>
#include <stdlib.h>

namespace {

std::string written(double value) {
    OwnedJson v;
    EXPECT_EQ(json_variant_new_real(Out(v), value), 0);
    return text_of(v);
}

// The C library takes its time, and is right.
void expect_exact(double value) {
    char exact[64];
    snprintf(exact, sizeof(exact), "%.21e", value);
    EXPECT_EQ(written(value), exact);
    EXPECT_EQ(json_variant_real(parsed(exact).get()), value) << exact;
    // Seventeen digits tell any two doubles apart; fewer may land on a neighbour, more must change
    // nothing. DBL_MAX in one digit is 2e+308, which strtod() makes infinite, and the parsed value
    // then has to read as 0.
    for (const int digits : {1, 6, 15, 16, 17, 18, 19, 20, 30}) {
        snprintf(exact, sizeof(exact), "%.*e", digits - 1, value);
        const double expected = strtod(exact, nullptr);
        EXPECT_EQ(json_variant_real(parsed(exact).get()), isfinite(expected) ? expected : 0) << exact;
    }
}

TEST(JsonReals, EveryKind) {
    for (const double value : {0.1,
                               1.5,
                               -0.5,
                               1e300,
                               1e-300,
                               1e21,
                               1e22,
                               1e23,
                               9.999999999999999e22,
                               123456789.0,
                               0x1p-33,
                               0x1p-76,
                               0x1p76,
                               0x1p64,
                               5e-324,
                               DBL_MIN,
                               DBL_MIN - 5e-324,
                               DBL_MAX,
                               9007199254740993.0,
                               0.3,
                               2.0 / 3,
                               9.5367431640625e-7})
        expect_exact(value);
}

TEST(JsonReals, AnyBits) {
    // The seed is fixed, so a failing value comes up again in the next run.
    std::mt19937_64 random(1);
    for (int i = 0; i < 5000; i++) {
        const double value = std::bit_cast<double>(random());
        if (isfinite(value) && value != 0)
            expect_exact(value);
        expect_exact(static_cast<double>(random() % 1000000 + 1) / 1000);
    }
}

TEST(JsonReals, HalfwayBetweenTwo) {
    // 2^53 + 1 lies midway between two doubles and goes to the even one, 9007199254740992; a 1 far
    // behind the point tips it up to 9007199254740994. The last two texts lie just below and just
    // above half of the smallest double, so they give 0 and 5e-324.
    for (const char *json :
         {"9007199254740993.0", "9007199254740993.00000000000000000001", "9007199254740992.99999999",
          "1.00000000000000011102230246251565404236316680908203125",
          "1.00000000000000011102230246251565404236316680908203124", "4503599627370496.5",
          "2.4703282292062327208e-324", "2.4703282292062328e-324"})
        EXPECT_EQ(json_variant_real(parsed(json).get()), strtod(json, nullptr)) << json;
}

} // namespace
