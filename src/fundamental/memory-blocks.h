#pragma once
// Heap blocks: copies, arrays that grow, typed objects, and secrets that are erased before they are freed.
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <malloc.h>
#include <new>
#include <stddef.h>
#include <stdint.h>
#include <stdlib.h>

// Names one array that a scope owns: the pointer variable, its element count and what frees both.
struct ArrayCleanup {
    void **parray;
    size_t *pn;
    void (*free_array)(void *array, size_t n);
};

CV_API_BEGIN
// Heap copies; NULL when memory is short. The second one adds a NUL byte.
void *memdup(const void *source, size_t size);
void *memdup_suffix0(const void *source, size_t size);

// Make room for a number of elements. The block's usable size is its capacity, so appending costs constant
// time.
void *greedy_realloc(void **array, size_t needed, size_t element_size);
void *greedy_realloc0(void **array, size_t needed, size_t element_size);
void *greedy_realloc_append(void **array, size_t *count, const void *from, size_t n_from,
                            size_t element_size);

// Tells the compiler that the whole usable size of a block may be written.
void *expand_to_usable(void *block, size_t usable_size) __attribute__((alloc_size(2), noinline));

size_t page_size(void);
void *memcpy_safe(void *destination, const void *source, size_t size);
bool memeqbyte(uint8_t byte, const void *buffer, size_t size);
void *erase_and_free(void *block);
void erase_varp(void **block, size_t size);
void array_cleanup(const ArrayCleanup *cleanup);
char *snprintf_ok(char *buffer, size_t size, const char *format, ...) __attribute__((format(printf, 3, 4)));

// The length rounded up to a multiple of a power of two; SIZE_MAX when that doesn't fit.
size_t ALIGN_TO(size_t length, size_t alignment);
CV_API_END

// The next power of two, at least 2: vectors and texts that grow in place ask for room in these steps.
constexpr size_t growing_size(size_t needed) {
    return needed <= 2                 ? 2
           : needed > SIZE_MAX / 2 + 1 ? needed
                                       : size_t(1) << (64 - __builtin_clzl(needed - 1));
}

using OwnedString = Owned<char, ::free>;
using OwnedSecret = Owned<char, erase_and_free>;
template <typename T> using OwnedBlock = Owned<T, ::free>;

// Ends a text at the given position of the block it was built in, gives the rest back and hands it over.
[[nodiscard]] inline char *release_fitted(OwnedString &&text, char *end) {
    *end = 0;
    if (char *fitted = static_cast<char *>(realloc(text.get(), static_cast<size_t>(end - text.get()) + 1))) {
        (void) text.release();
        return fitted;
    }
    return text.release();
}

// Room for a number of plain elements; NULL when memory is short or the size overflows.
template <typename T> [[nodiscard]] T *allocate(size_t count) {
    return static_cast<T *>(reallocarray(nullptr, count ? count : 1, sizeof(T)));
}
template <typename T> [[nodiscard]] T *allocate_zeroed(size_t count = 1) {
    return static_cast<T *>(calloc(count ? count : 1, sizeof(T)));
}

// An object on the heap with its members as initialised: make_object(Job{.id = 7}). destroy_object() undoes
// it.
template <typename T> [[nodiscard]] T *make_object(T &&initial = {}) {
    void *block = malloc(sizeof(T));
    return block ? new (block) T(static_cast<T &&>(initial)) : nullptr;
}
template <typename T> T *destroy_object(T *object) {
    if (object) {
        object->~T();
        free(object);
    }
    return nullptr;
}

// The same growing calls for typed arrays: if (!greedy_realloc(words, count + 1)) return -ENOMEM;
template <typename T> [[nodiscard]] T *greedy_realloc(T *&array, size_t needed) {
    void *block = array;
    void *grown = greedy_realloc(&block, needed, sizeof(T));
    return grown ? array = static_cast<T *>(grown) : nullptr;
}
template <typename T, auto release> [[nodiscard]] T *greedy_realloc(Owned<T, release> &array, size_t needed) {
    return greedy_realloc(*InOut(array), needed);
}
template <typename T> [[nodiscard]] T *greedy_realloc0(T *&array, size_t needed) {
    void *block = array;
    void *grown = greedy_realloc0(&block, needed, sizeof(T));
    return grown ? array = static_cast<T *>(grown) : nullptr;
}
template <typename T>
[[nodiscard]] T *greedy_realloc_append(T *&array, size_t &count, const T *from, size_t n_from) {
    void *block = array;
    void *grown = greedy_realloc_append(&block, &count, from, n_from, sizeof(T));
    return grown ? array = static_cast<T *>(grown) : nullptr;
}
template <typename T> [[nodiscard]] T *greedy_append(T *&array, size_t &count, T item) {
    if (malloc_usable_size(array) / sizeof(T) <= count && !greedy_realloc(array, count + 1))
        return nullptr;
    array[count++] = item;
    return array;
}
