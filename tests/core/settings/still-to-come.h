#pragma once
// While the service manager grows, functions that nobody has written yet are traps.
#include <gtest/gtest.h>
#include <string.h>

template <typename Function> bool is_written(Function *function) {
    return memcmp(reinterpret_cast<const void *>(function), "\x0f\x0b", 2) != 0;
}

// Skips the test until the function is there.
#define NEEDS(function)                                                                                      \
    if (!is_written(function))                                                                               \
    GTEST_SKIP() << #function "() is still to come"
