#pragma once
// Regular expressions of the PCRE2 library, which is loaded with the first one.
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <stddef.h>

struct pcre2_real_code_8;
struct pcre2_real_match_data_8;
typedef struct pcre2_real_code_8 Pattern;

enum PatternCase {
    PATTERN_CASE_AUTO, // sensitive when the pattern has an upper-case letter
    PATTERN_CASE_SENSITIVE,
    PATTERN_CASE_INSENSITIVE,
};

CV_API_BEGIN
int dlopen_pcre2(void);
// Without ret the pattern is only checked.
int pattern_compile_and_log(const char *pattern, PatternCase pattern_case, Pattern **ret);
// 1 with the bytes where the match begins and ends, 0 without a match.
int pattern_matches_and_log(Pattern *pattern, const char *message, size_t size, size_t ret_ovec[2]);
Pattern *pattern_free(Pattern *pattern);

// Scope-exit clean-up.
void sym_pcre2_code_freep(struct pcre2_real_code_8 **code);
void sym_pcre2_match_data_freep(struct pcre2_real_match_data_8 **data);
CV_API_END

using OwnedPattern = Owned<Pattern, pattern_free>;
