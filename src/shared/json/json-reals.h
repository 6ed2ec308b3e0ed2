#pragma once
// Reals as decimal text. Both ways round correctly, so that a written real reads back as the same one, and no
// locale has a say.
#include <stddef.h>
#include <stdint.h>

constexpr size_t JSON_REAL_TEXT_MAX = sizeof("-1.234567890123456789012e-308");

// Writes a finite real with 22 digits and its exponent, without NUL; returns the end.
char *json_write_real(char *out, double value);

// The real nearest to digits × 10^exponent. There can be more digits, which only the text holds: it begins at
// the number without its sign. Infinite when no real is that large.
double json_read_real(const char *text, uint64_t digits, bool more_digits, int exponent);
