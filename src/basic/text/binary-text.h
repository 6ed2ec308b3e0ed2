#pragma once
// Bytes written as text: hexadecimal, base32 with the extended hex alphabet, base64, and dumps for people.
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>
#include <stdio.h>
#include <sys/types.h>

CV_API_BEGIN
// Digits and their values; -EINVAL for a character that is no digit of the kind.
char octchar(int value);
int unoctchar(char c);
char decchar(int value);
int undecchar(char c);
char hexchar(int value);
int unhexchar(char c);
char base32hexchar(int value);
int unbase32hexchar(char c);
char base64char(int value);
char urlsafe_base64char(int value);
int unbase64char(char c); // both alphabets

// Decoders give a heap block with a NUL behind the data, which the size doesn't count. The length SIZE_MAX
// takes the whole text. The secure ones erase what they wrote before a failure.
char *hexmem(const void *bytes, size_t length);
int unhexmem_full(const char *text, size_t length, bool secure, void **ret, size_t *ret_size);
char *base32hexmem(const void *bytes, size_t length, bool padding);
int unbase32hexmem(const char *text, size_t length, bool padding, void **ret, size_t *ret_size);
// Returns the length of the text. The line width SIZE_MAX gives one line.
ssize_t base64mem_full(const void *bytes, size_t length, size_t line_width, char **ret);
// -EPIPE: the text ends too early, -ENAMETOOLONG: something follows the padding.
int unbase64mem_full(const char *text, size_t length, bool secure, void **ret, size_t *ret_size);
// Appends base64 to a line of text, wrapped to the width below it; returns the new length.
ssize_t base64_append(char **text, size_t text_length, const void *bytes, size_t length, size_t indent,
                      size_t width);

void hexdump(FILE *f, const void *bytes, size_t length);
CV_API_END

inline int unhexmem(const char *text, void **ret, size_t *ret_size) {
    return unhexmem_full(text, SIZE_MAX, false, ret, ret_size);
}
inline ssize_t base64mem(const void *bytes, size_t length, char **ret) {
    return base64mem_full(bytes, length, SIZE_MAX, ret);
}
inline int unbase64mem(const char *text, void **ret, size_t *ret_size) {
    return unbase64mem_full(text, SIZE_MAX, false, ret, ret_size);
}
