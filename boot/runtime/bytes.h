#pragma once
// Operations on bytes and texts. The image has no C library, so it brings the usual functions itself;
// elsewhere they are the C library's.
#include <stddef.h>
#include <stdint.h>

#if __STDC_HOSTED__
#include <string.h>
#else
extern "C" {
void *memcpy(void *to, const void *from, size_t size);
void *memmove(void *to, const void *from, size_t size);
void *memset(void *to, int value, size_t size);
int memcmp(const void *a, const void *b, size_t size); // only whether they differ, not which one is greater
int strcmp(const char *a, const char *b);
int strncmp(const char *a, const char *b, size_t size);
size_t strlen(const char *text);
size_t strnlen(const char *text, size_t size);
char *strstr(const char *text, const char *part);
char *strchr(const char *text, int character);
}
#endif

// Told when memcpy() is called for regions that overlap. Null: nobody.
extern void (*copy_warning)(const char *text);

// Control characters from tab to carriage return, the space and the space that doesn't break.
constexpr bool is_space(char character) {
    const auto byte = static_cast<uint8_t>(character);
    return (byte >= 0x09 && byte <= 0x0d) || byte == 0x20 || byte == 0xa0;
}

// Base 0 reads 0x as hexadecimal and a leading 0 as octal. *end is where the number stops; it may be null.
uint64_t parse_number(const char *text, const char **end, unsigned base);
int64_t parse_signed_number(const char *text, const char **end, unsigned base);
