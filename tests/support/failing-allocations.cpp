/*
 * Replaces the C allocation functions with ones that count down a per-thread counter and return
 * null with ENOMEM when it reaches 0. FailingAllocation::again() starts each round with the
 * counter one higher, so the failure strikes one allocation later, and failed() reads that same
 * counter.
 */
#include "tests/support/failing-allocations.h"

#include <errno.h>
#include <new>
#include <stdint.h>
#include <stdlib.h>
#include <string.h>

// These definitions stand before the ones of the C library for the whole program, its libraries included.
#ifdef __SANITIZE_ADDRESS__
#define NEXT(name) __interceptor_##name
#else
#define NEXT(name) __libc_##name
#endif

extern "C" {
void *NEXT(malloc)(size_t);
void *NEXT(calloc)(size_t, size_t);
void *NEXT(realloc)(void *, size_t);
}

static thread_local int allocations_left; // the failing one counts down to 0; 0 from the start: none fails

static bool fails_now() {
    // Testing for 0 first keeps a resting counter from going negative. Set to 2, it lets the first
    // call pass at 1, fails the second at 0, and stays there, so later calls succeed.
    if (allocations_left == 0 || --allocations_left != 0)
        return false;
    errno = ENOMEM;
    return true;
}

extern "C" {
void *malloc(size_t size) { return fails_now() ? nullptr : NEXT(malloc)(size); }
void *calloc(size_t count, size_t size) { return fails_now() ? nullptr : NEXT(calloc)(count, size); }
void *realloc(void *old, size_t size) { return fails_now() ? nullptr : NEXT(realloc)(old, size); }
void *reallocarray(void *old, size_t count, size_t size) {
    size_t total;
    // On overflow the old block stays valid and the countdown untouched.
    if (__builtin_mul_overflow(count, size, &total)) {
        errno = ENOMEM;
        return nullptr;
    }
    return realloc(old, total);
}

#ifdef __SANITIZE_ADDRESS__ // whose own copies would go past malloc
char *strndup(const char *text, size_t limit) {
    const size_t size = strnlen(text, limit);
    char *copy = static_cast<char *>(malloc(size + 1));
    if (copy) {
        memcpy(copy, text, size);
        copy[size] = 0;
    }
    return copy;
}
char *strdup(const char *text) { return strndup(text, SIZE_MAX); }
#endif
}

#ifndef __SANITIZE_ADDRESS__
void *operator new(size_t size) {
    // malloc(0) may return null, which would look like exhausted memory here.
    void *block = NEXT(malloc)(size ? size : 1);
    if (!block)
        throw std::bad_alloc();
    return block;
}
void operator delete(void *block) noexcept { free(block); }
void operator delete(void *block, size_t) noexcept { free(block); }
#endif

// Leaving the loop early would otherwise let a later allocation fail.
FailingAllocation::~FailingAllocation() { allocations_left = 0; }

bool FailingAllocation::again() {
    // Before the first round failed() is already true, hence the test of n_. With two allocations
    // in the body, rounds 1 and 2 fail, round 3 ends with 1 left, and the loop stops.
    if (n_ > 0 && !failed()) {
        allocations_left = 0;
        return false;
    }
    allocations_left = ++n_;
    return true;
}

bool FailingAllocation::failed() const { return allocations_left == 0; }
