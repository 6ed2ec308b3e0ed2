// The functions of a C library that this code, the compiler and the decompression library count on.
#include "boot/runtime/bytes.h"

namespace {

// The string instructions are the fastest copy that needs no vector registers.
void copy_upwards(void *to, const void *from, size_t size) {
    asm volatile("rep movsb" : "+D"(to), "+S"(from), "+c"(size)::"memory");
}

void copy_downwards(void *to, const void *from, size_t size) {
    auto *target = static_cast<uint8_t *>(to);
    auto *source = static_cast<const uint8_t *>(from);
    for (; size >= sizeof(uint64_t); size -= sizeof(uint64_t)) {
        uint64_t word;
        __builtin_memcpy(&word, source + size - sizeof word, sizeof word);
        __builtin_memcpy(target + size - sizeof word, &word, sizeof word);
    }
    while (size--)
        target[size] = source[size];
}

bool must_copy_downwards(const void *to, const void *from, size_t size) {
    const uintptr_t distance = reinterpret_cast<uintptr_t>(to) - reinterpret_cast<uintptr_t>(from);
    return distance != 0 && distance < size;
}

} // namespace

extern "C" {

void *memcpy(void *to, const void *from, size_t size) {
    if (must_copy_downwards(to, from, size)) [[unlikely]] {
        if (copy_warning)
            copy_warning("Avoiding potentially unsafe overlapping memcpy()!");
        copy_downwards(to, from, size);
    } else {
        copy_upwards(to, from, size);
    }
    return to;
}

void *memmove(void *to, const void *from, size_t size) {
    if (must_copy_downwards(to, from, size))
        copy_downwards(to, from, size);
    else
        copy_upwards(to, from, size);
    return to;
}

void *memset(void *to, int value, size_t size) {
    void *next = to;
    asm volatile("rep stosb" : "+D"(next), "+c"(size) : "a"(value) : "memory");
    return to;
}

int memcmp(const void *a, const void *b, size_t size) {
    const auto *left = static_cast<const uint8_t *>(a), *right = static_cast<const uint8_t *>(b);
    for (size_t i = 0; i < size; i++)
        if (left[i] != right[i])
            return 1;
    return 0;
}

int strcmp(const char *a, const char *b) {
    while (*a && *a == *b)
        a++, b++;
    return static_cast<uint8_t>(*a) - static_cast<uint8_t>(*b);
}

int strncmp(const char *a, const char *b, size_t size) {
    for (; size; size--, a++, b++) {
        if (*a != *b)
            return static_cast<uint8_t>(*a) < static_cast<uint8_t>(*b) ? -1 : 1;
        if (!*a)
            break;
    }
    return 0;
}

size_t strlen(const char *text) {
    size_t length = 0;
    while (text[length])
        length++;
    return length;
}

size_t strnlen(const char *text, size_t size) {
    size_t length = 0;
    while (length < size && text[length])
        length++;
    return length;
}

char *strstr(const char *text, const char *part) {
    const size_t length = strlen(part);
    for (size_t left = strlen(text); left >= length; left--, text++)
        if (memcmp(text, part, length) == 0)
            return const_cast<char *>(text);
    return nullptr;
}

char *strchr(const char *text, int character) {
    for (;; text++) {
        if (*text == static_cast<char>(character))
            return const_cast<char *>(text);
        if (!*text)
            return nullptr;
    }
}

} // extern "C"
