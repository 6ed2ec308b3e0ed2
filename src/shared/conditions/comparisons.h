#pragma once
// Comparison operators at the start of a text, applied to texts, globs and versions: ">=6.1", "!$=5.*".
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <errno.h>

enum CompareOperator : int {
    COMPARE_STRING_EQUAL,
    COMPARE_STRING_UNEQUAL,
    COMPARE_FNMATCH_EQUAL,
    COMPARE_FNMATCH_UNEQUAL,
    COMPARE_LOWER_OR_EQUAL, // from here on: by the order of versions or numbers
    COMPARE_GREATER_OR_EQUAL,
    COMPARE_LOWER,
    COMPARE_GREATER,
    COMPARE_EQUAL,
    COMPARE_UNEQUAL,
    _COMPARE_OPERATOR_MAX,
    _COMPARE_OPERATOR_INVALID = -EINVAL,
};

enum CompareOperatorParseFlags : unsigned {
    COMPARE_ALLOW_FNMATCH = 1u << 0,   // "$=" and "!$="
    COMPARE_EQUAL_AS_STRING = 1u << 1, // "=" and "!=" compare texts
    COMPARE_ALLOW_KEYWORDS = 1u << 2,  // "lt", "ge" and their likes
};
CV_FLAGS(CompareOperatorParseFlags);

CV_API_BEGIN
// Takes the operator off the front of *text.
CompareOperator parse_compare_operator(const char **text, CompareOperatorParseFlags flags);
// 1: it holds, 0: it doesn't, -EINVAL: the operator doesn't fit. The order is negative, 0 or positive.
int test_order(int order, CompareOperator op);
int version_or_fnmatch_compare(CompareOperator op, const char *a, const char *b);
CV_API_END
