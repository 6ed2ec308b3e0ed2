/*
 * Copies, grows, compares and erases raw memory. The growing functions keep no capacity of their
 * own: they ask malloc_usable_size(), so an array they are given must be NULL or the start of a
 * malloc() block. greedy_realloc0() and greedy_realloc_append() go through greedy_realloc(), and a
 * NULL result leaves the caller's pointer, elements and count as they were. A broken precondition
 * goes to check() instead.
 */
#include "fundamental/memory-blocks.h"

#include "fundamental/check.h"
#include "fundamental/flags.h"

#include <malloc.h>
#include <stdarg.h>
#include <stdio.h>
#include <string.h>
#include <unistd.h>

void *memdup(const void *source, size_t size) {
    check(source || size == 0);
    // malloc(0) may return NULL, which would look like a lack of memory here, so an empty copy
    // still gets a byte.
    void *copy = malloc(size ? size : 1);
    return copy ? memcpy_safe(copy, source, size) : nullptr;
}

void *memdup_suffix0(const void *source, size_t size) {
    check(source || size == 0);
    // size + 1 would wrap to 0, and the NUL would land outside the block.
    if (size == SIZE_MAX)
        return nullptr;
    char *copy = static_cast<char *>(malloc(size + 1));
    if (!copy)
        return nullptr;
    copy[size] = 0;
    return memcpy_safe(copy, source, size);
}

// Stays a call of its own: its declaration tells the compiler a new size for the block, and the hardened
// string functions would otherwise still go by the size that was asked for.
void *expand_to_usable(void *block, size_t) { return block; }

void *greedy_realloc(void **array, size_t needed, size_t element_size) {
    check(array);
    if (*array && (element_size == 0 || malloc_usable_size(*array) / element_size >= needed))
        return *array;

    size_t size;
    // Twice the need is asked for, so that repeated appends seldom reallocate: 10 elements of 8
    // bytes ask for 160 bytes, while 3 come to 48 and get the minimum of 64.
    if (needed > SIZE_MAX / 2 || !multiply_fits(needed * 2, element_size, &size))
        return nullptr;
    void *grown = realloc(*array, size < 64 ? 64 : size);
    if (!grown)
        return nullptr;
    return *array = expand_to_usable(grown, malloc_usable_size(grown));
}

void *greedy_realloc0(void **array, size_t needed, size_t element_size) {
    check(array);
    const size_t old_size = *array ? malloc_usable_size(*array) : 0;
    if (!greedy_realloc(array, needed, element_size))
        return nullptr;
    // Clearing starts behind the last whole old element. With 40 usable bytes and elements of 12,
    // kept is 36, so the 4 odd bytes are cleared too. Slots inside the old capacity aren't
    // touched, even unused ones.
    const size_t kept = element_size ? old_size - old_size % element_size : 0;
    const size_t size = malloc_usable_size(*array);
    if (size > kept)
        memset(static_cast<char *>(*array) + kept, 0, size - kept);
    return *array;
}

void *greedy_realloc_append(void **array, size_t *count, const void *from, size_t n_from,
                            size_t element_size) {
    check(array && count);
    check(from || n_from == 0);
    size_t total;
    if (!add_fits(*count, n_from, &total) || !greedy_realloc(array, total, element_size))
        return nullptr;
    memcpy_safe(static_cast<char *>(*array) + *count * element_size, from, n_from * element_size);
    *count = total;
    return *array;
}

size_t page_size() {
    static thread_local size_t size;
    if (size == 0) [[unlikely]] {
        const long answer = sysconf(_SC_PAGESIZE);
        check(answer > 0);
        size = static_cast<size_t>(answer);
    }
    return size;
}

void *memcpy_safe(void *destination, const void *source, size_t size) {
    if (size == 0)
        return destination;
    check(source);
    return memcpy(destination, source, size);
}

bool memeqbyte(uint8_t byte, const void *buffer, size_t size) {
    check(buffer || size == 0);
    const uint8_t *bytes = static_cast<const uint8_t *>(buffer);
    // For 40 bytes, the loop checks 0 to 15 and memcmp() then compares 0 to 23 with 16 to 39.
    // Exactly 16 bytes leave it nothing to compare, which counts as equal.
    for (size_t i = 0; i < 16; i++) {
        if (i >= size)
            return true;
        if (bytes[i] != byte)
            return false;
    }
    // The first 16 bytes are right, so the rest is when each byte equals the one 16 before it.
    return memcmp(bytes, bytes + 16, size - 16) == 0;
}

void *erase_and_free(void *block) {
    if (block) {
        // The growing functions let callers fill the whole usable size, so that much is erased,
        // not just what was asked for.
        const size_t size = malloc_usable_size(block);
        block = expand_to_usable(block, size);
        explicit_bzero(block, size);
        free(block);
    }
    return nullptr;
}

void erase_varp(void **block, size_t size) {
    check(block);
    if (*block && size > 0)
        explicit_bzero(*block, size);
}

void array_cleanup(const ArrayCleanup *c) {
    check(c);
    check(!c->parray == !c->pn);
    if (!c->parray)
        return;
    if (*c->parray) {
        check(c->free_array);
        c->free_array(*c->parray, *c->pn);
    }
    *c->parray = nullptr;
    *c->pn = 0;
}

char *snprintf_ok(char *buffer, size_t size, const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = vsnprintf(buffer, size, format, arguments);
    va_end(arguments);
    return length >= 0 && static_cast<size_t>(length) < size ? buffer : nullptr;
}

size_t ALIGN_TO(size_t length, size_t ali) {
    check(ISPOWEROF2(ali));
    return length > SIZE_MAX - (ali - 1) ? SIZE_MAX : (length + ali - 1) & ~(ali - 1);
}
