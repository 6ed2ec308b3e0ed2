#pragma once
// What a piece of a test, with everything it calls, writes to standard error.
#include <functional>
#include <gtest/gtest.h>
#include <string>

inline std::string errors_of(const std::function<void()> &body) {
    testing::internal::CaptureStderr();
    body();
    return testing::internal::GetCapturedStderr();
}
