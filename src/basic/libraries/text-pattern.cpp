// Compiles and runs regular expressions through function pointers that dlopen_pcre2 fills in.
// Compiling a pattern loads the library first, so whoever holds a Pattern can match and free it
// without loading anything. Matching gives 1, 0 or a negative errno, and failures of PCRE2 are
// logged here with the library's own text.
#define PCRE2_CODE_UNIT_WIDTH 8
#include "basic/libraries/text-pattern.h"

#include "basic/libraries/optional-library.h"
#include "basic/log/log.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <pcre2.h>

static void *library;
// These are null until dlopen_pcre2 has succeeded. decltype takes the types from the header
// without making the program link to the library.
static decltype(&pcre2_match_data_create) sym_pcre2_match_data_create;
static decltype(&pcre2_match_data_free) sym_pcre2_match_data_free;
static decltype(&pcre2_code_free) sym_pcre2_code_free;
static decltype(&pcre2_compile) sym_pcre2_compile;
static decltype(&pcre2_get_error_message) sym_pcre2_get_error_message;
static decltype(&pcre2_match) sym_pcre2_match;
static decltype(&pcre2_get_ovector_pointer) sym_pcre2_get_ovector_pointer;

// The preprocessor doesn't expand an argument next to # or ##, so pcre2_compile gives
// sym_pcre2_compile and "pcre2_compile_8" although the header defines that name as a macro. The
// suffix has to agree with PCRE2_CODE_UNIT_WIDTH.
#define SYMBOL(name) &sym_##name, #name "_8"

int dlopen_pcre2(void) {
    return dlopen_many_sym_or_warn_sentinel(
        &library, "libpcre2-8.so.0", LOG_ERR, SYMBOL(pcre2_match_data_create), SYMBOL(pcre2_match_data_free),
        SYMBOL(pcre2_code_free), SYMBOL(pcre2_compile), SYMBOL(pcre2_get_error_message), SYMBOL(pcre2_match),
        SYMBOL(pcre2_get_ovector_pointer), nullptr);
}

Pattern *pattern_free(Pattern *pattern) {
    // A null pattern may come from a process that never loaded the library, where the function
    // pointer is null as well.
    if (pattern)
        sym_pcre2_code_free(pattern);
    return nullptr;
}

void sym_pcre2_code_freep(struct pcre2_real_code_8 **code) {
    check(code);
    *code = pattern_free(*code);
}

void sym_pcre2_match_data_freep(struct pcre2_real_match_data_8 **data) {
    check(data);
    if (*data)
        sym_pcre2_match_data_free(*data);
    *data = nullptr;
}

namespace {

// Holds the buffer for a message; as a temporary in a log call it lives until that call has
// returned.
struct ErrorText {
    unsigned char text[2048];

    explicit ErrorText(int error) {
        if (sym_pcre2_get_error_message(error, text, sizeof(text)) < 0)
            strcpy(reinterpret_cast<char *>(text), "unknown error");
    }
};

} // namespace

static int compile(const char *pattern, uint32_t options, Pattern **ret) {
    int error;
    size_t position;
    OwnedPattern compiled(sym_pcre2_compile(reinterpret_cast<const unsigned char *>(pattern),
                                            PCRE2_ZERO_TERMINATED, options, &error, &position, nullptr));
    if (!compiled)
        return log_error_errno(synthetic_errno(EINVAL), "Bad pattern \"%s\": %s", pattern,
                               ErrorText(error).text);
    // Without ret the compiled pattern is freed on return, and the result alone tells whether it
    // was valid.
    if (ret)
        *ret = compiled.release();
    return 0;
}

// 1 or 0
static int has_upper_case(const char *text) {
    OwnedPattern upper_case;
    // The case must be given here: PATTERN_CASE_AUTO would come back to this function without end.
    // The search sees the pattern as plain text, so the S of "\S+" counts as upper case too.
    TRY(pattern_compile_and_log("[[:upper:]]", PATTERN_CASE_SENSITIVE, Out(upper_case)));
    return pattern_matches_and_log(upper_case.get(), text, strlen(text), nullptr);
}

int pattern_compile_and_log(const char *pattern, PatternCase pattern_case, Pattern **ret) {
    check(pattern);
    TRY(dlopen_pcre2());
    const bool automatic = pattern_case == PATTERN_CASE_AUTO;
    const bool sensitive =
        automatic ? TRY(has_upper_case(pattern)) > 0 : pattern_case == PATTERN_CASE_SENSITIVE;
    log_debug("Doing case %s matching based on %s", sensitive ? "sensitive" : "insensitive",
              automatic ? "pattern casing" : "request");
    return compile(pattern, sensitive ? 0 : PCRE2_CASELESS, ret);
}

int pattern_matches_and_log(Pattern *pattern, const char *message, size_t size, size_t ret_ovec[2]) {
    check(pattern);
    check(message);
    // Room for the whole match only: groups of the pattern don't matter, and make the result 0 instead of 1.
    Owned<pcre2_match_data, [](pcre2_match_data *data) { sym_pcre2_match_data_free(data); }> data(
        sym_pcre2_match_data_create(1, nullptr));
    if (!data)
        return log_oom();
    const int r = sym_pcre2_match(pattern, reinterpret_cast<const unsigned char *>(message), size, 0, 0,
                                  data.get(), nullptr);
    // This code is negative as well, so it has to be sorted out before the errors.
    if (r == PCRE2_ERROR_NOMATCH)
        return 0;
    if (r < 0)
        return log_error_errno(synthetic_errno(EINVAL), "Pattern matching failed: %s", ErrorText(r).text);
    if (ret_ovec) {
        // The offsets belong to the match data, which is freed on return, hence the copy. Finding
        // "ab" in "xxabx" gives 2 and 4: the end is the byte after the match.
        const size_t *offsets = sym_pcre2_get_ovector_pointer(data.get());
        ret_ovec[0] = offsets[0];
        ret_ovec[1] = offsets[1];
    }
    return 1;
}
