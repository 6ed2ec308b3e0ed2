#pragma once
// 128-bit identifiers as plain values. What can be done with them stands in cv-id128.
#include <stdint.h>

union cv_id128_t {
    uint8_t bytes[16]; // in the order of the text
    uint64_t qwords[2];
};

// No identifier.
constexpr cv_id128_t CV_ID128_NULL = {};

void not_a_lower_case_hex_digit(); // not constexpr: the compiler's complaint bears its name

// A constant: CV_ID128("b61fdac612e94b9182285b998843061f")
consteval cv_id128_t CV_ID128(const char (&digits)[33]) {
    cv_id128_t id = {};
    for (int i = 0; i < 32; i++) {
        const char c = digits[i];
        const bool letter = c >= 'a' && c <= 'f';
        if (!letter && (c < '0' || c > '9'))
            not_a_lower_case_hex_digit();
        id.bytes[i / 2] = static_cast<uint8_t>(id.bytes[i / 2] << 4 | (letter ? c - 'a' + 10 : c - '0'));
    }
    return id;
}
