#pragma once
// 128-bit identifiers as plain values. What can be done with them stands in cv-id128.
#include <stdint.h>

union cv_id128_t {
    uint8_t bytes[16];
    uint64_t qwords[2];
};
