#pragma once
// While the service manager grows, functions that nobody has written yet are traps.
#include <gtest/gtest.h>
#include <string.h>

// Skips the test until the function is there.
#define NEEDS(function)                                                                                      \
    if (memcmp(reinterpret_cast<const void *>(function), "\x0f\x0b", 2) == 0)                                \
    GTEST_SKIP() << #function "() is still to come"
