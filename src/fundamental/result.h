#pragma once
// Results are ints: a negative errno value for a failure, 0 or more for success.

constexpr int passed_result(int result) { return result; }

// Returns from the calling function when the expression fails; its value is the result otherwise.
#define TRY(expression)                        \
    ({                                         \
        const int result_ = (expression);      \
        if (result_ < 0) [[unlikely]]          \
            return result_;                    \
        passed_result(result_);                \
    })
