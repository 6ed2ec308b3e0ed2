/*
 * Wraps json_parse() and json_variant_format() so that a failure is reported to the running test,
 * which then carries on.
 */
#pragma once
// JSON values from and to text, for tests.
#include "fundamental/memory-blocks.h"
#include "shared/json/json-read.h"
#include "shared/json/json-write.h"

#include <gtest/gtest.h>
#include <string>

inline OwnedJson parsed(const char *json) {
    OwnedJson v;
    EXPECT_EQ(json_parse(json, {}, Out(v)), 0) << json;
    return v;
}

inline std::string text_of(JsonVariant *v) {
    // A missing value gives "", which no JSON value is written as, so a failed search shows up in
    // a comparison.
    OwnedString text;
    const int length = v ? json_variant_format(v, {}, Out(text)) : 0;
    EXPECT_GE(length, 0);
    return text ? std::string(text.get(), static_cast<size_t>(length)) : "";
}
inline std::string text_of(const OwnedJson &v) { return text_of(v.get()); }
