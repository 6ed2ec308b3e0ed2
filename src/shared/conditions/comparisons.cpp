/*
 * Splits a comparison operator off a text and applies it to strings, globs or versions. The parser
 * walks a table in order and moves the caller's pointer only on a match. The comparison handles
 * string and glob operators itself and passes the others, with the order of the two versions, to
 * test_order(), which also serves callers that compare plain numbers. Negative results keep "can't
 * be tested" apart from "doesn't hold".
 */
#include "shared/conditions/comparisons.h"

#include "fundamental/text-basics.h"

#include <fnmatch.h>

namespace {

struct OperatorToken {
    CompareOperator op;
    const char *token;
    CompareOperatorParseFlags needed_to_use = {}; // a text that begins like this is refused without them
    CompareOperatorParseFlags needed_to_see = {}; // the row exists only with them
};

// The first match decides, so a token stands before its own beginning.
constexpr OperatorToken tokens[] = {
    {COMPARE_FNMATCH_EQUAL, "$=", COMPARE_ALLOW_FNMATCH},
    {COMPARE_FNMATCH_UNEQUAL, "!$=", COMPARE_ALLOW_FNMATCH},
    {COMPARE_UNEQUAL, "<>"},
    {COMPARE_LOWER_OR_EQUAL, "<="},
    {COMPARE_GREATER_OR_EQUAL, ">="},
    {COMPARE_LOWER, "<"},
    {COMPARE_GREATER, ">"},
    {COMPARE_EQUAL, "=="},
    {COMPARE_STRING_EQUAL, "=", {}, COMPARE_EQUAL_AS_STRING},
    {COMPARE_EQUAL, "="},
    {COMPARE_STRING_UNEQUAL, "!=", {}, COMPARE_EQUAL_AS_STRING},
    {COMPARE_UNEQUAL, "!="},
    {COMPARE_LOWER, "lt", COMPARE_ALLOW_KEYWORDS},
    {COMPARE_LOWER_OR_EQUAL, "le", COMPARE_ALLOW_KEYWORDS},
    {COMPARE_EQUAL, "eq", COMPARE_ALLOW_KEYWORDS},
    {COMPARE_UNEQUAL, "ne", COMPARE_ALLOW_KEYWORDS},
    {COMPARE_GREATER_OR_EQUAL, "ge", COMPARE_ALLOW_KEYWORDS},
    {COMPARE_GREATER, "gt", COMPARE_ALLOW_KEYWORDS},
};

// 1, 0 or -EINVAL for a pattern that can't be used. An absent text is empty here, as it is for the order of
// versions.
int matches_glob(const char *text, const char *pattern) {
    // Without flags, "*" also matches slashes and leading dots.
    const int r = fnmatch(or_empty(pattern), or_empty(text), 0);
    return r == 0 ? 1 : r == FNM_NOMATCH ? 0 : -EINVAL;
}

} // namespace

CompareOperator parse_compare_operator(const char **text, CompareOperatorParseFlags flags) {
    if (!*text)
        return _COMPARE_OPERATOR_INVALID;
    for (const OperatorToken &row : tokens) {
        // Without COMPARE_EQUAL_AS_STRING the first "=" row is passed over and the next one gives
        // COMPARE_EQUAL.
        const char *rest = FLAGS_SET(flags, row.needed_to_see) ? startswith(*text, row.token) : nullptr;
        if (!rest)
            continue;
        // The search ends here instead of trying later rows. *text hasn't moved, so the caller can
        // still read all of it as a plain value.
        if (!FLAGS_SET(flags, row.needed_to_use))
            break;
        *text = rest;
        return row.op;
    }
    return _COMPARE_OPERATOR_INVALID;
}

int test_order(int order, CompareOperator op) {
    switch (op) {
    case COMPARE_LOWER_OR_EQUAL:
        return order <= 0;
    case COMPARE_GREATER_OR_EQUAL:
        return order >= 0;
    case COMPARE_LOWER:
        return order < 0;
    case COMPARE_GREATER:
        return order > 0;
    case COMPARE_EQUAL:
        return order == 0;
    case COMPARE_UNEQUAL:
        return order != 0;
    // String and glob operators end up here, since an order can't answer them.
    default:
        return -EINVAL;
    }
}

int version_or_fnmatch_compare(CompareOperator op, const char *a, const char *b) {
    switch (op) {
    case COMPARE_STRING_EQUAL:
        return streq(a, b);
    case COMPARE_STRING_UNEQUAL:
        return !streq(a, b);
    case COMPARE_FNMATCH_EQUAL:
        return matches_glob(a, b);
    case COMPARE_FNMATCH_UNEQUAL: {
        const int r = matches_glob(a, b);
        // Only 0 and 1 are inverted; negating -EINVAL would turn an unusable pattern into a plain
        // no.
        return r < 0 ? r : !r;
    }
    default:
        return test_order(strverscmp_improved(a, b), op);
    }
}
