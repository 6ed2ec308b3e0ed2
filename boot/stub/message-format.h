#pragma once
// A bounded formatter: integers, characters, strings and UTF-16 strings, written as UTF-8.
#include <stdarg.h>
#include <stddef.h>

// The length that the whole output would have; at most size - 1 characters and a zero are written.
[[gnu::format(printf, 3, 0)]] int stub_vformat(char *buffer, size_t size, const char *format,
                                               va_list arguments);
[[gnu::format(printf, 3, 4)]] int stub_format(char *buffer, size_t size, const char *format, ...);

// "%ls" takes UTF-16 here, which the compiler's check of the format knows as wide characters only.
inline const wchar_t *utf16_argument(const char16_t *text) { return reinterpret_cast<const wchar_t *>(text); }
