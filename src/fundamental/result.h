#pragma once
// Results are ints: a negative errno value for a failure, 0 or more for success.
#include <errno.h>

constexpr int passed_result(int result) { return result; }

// Returns from the calling function when the expression fails; its value is the result otherwise.
#define TRY(expression)                        \
    ({                                         \
        const int result_ = (expression);      \
        if (result_ < 0) [[unlikely]]          \
            return result_;                    \
        passed_result(result_);                \
    })

// For functions that return a new object, or NULL when memory is short: OwnedString path = TRY_NEW(path_join(a, b));
#define TRY_NEW(expression)                              \
    ({                                                   \
        auto object_ = (expression);                     \
        if (!object_) [[unlikely]]                       \
            return -ENOMEM;                              \
        static_cast<decltype(object_) &&>(object_);      \
    })
