#pragma once
// What the parsers of unit settings have in common.
#include "core/units/unit-specifiers.h"
#include "shared/config/setting-checks.h"
#include "shared/config/setting-parsers.h"

#include <limits.h>

// The most that a value may grow to when its specifiers are expanded.
constexpr size_t SETTING_PATH_MAX = PATH_MAX - 1, SETTING_TEXT_MAX = 1024 * 1024, SETTING_NAME_MAX = 255;

// In a parser: simplifies a path, which has to be absolute and normalized. Negative after a warning.
#define check_setting_path(path, flags)                                                                      \
    path_simplify_and_warn(path, PATH_CHECK_ABSOLUTE | (flags), unit, filename, line, lvalue)
