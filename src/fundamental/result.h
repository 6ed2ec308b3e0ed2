#pragma once
// Results are ints: a negative errno value for a failure, 0 or more for success.
#include <errno.h>

constexpr int passed_result(int result) { return result; }

// Returns from the calling function when the expression fails; its value is the result otherwise.
#define TRY(expression)                                                                                      \
    ({                                                                                                       \
        const int macro_result = (expression);                                                               \
        if (macro_result < 0) [[unlikely]]                                                                   \
            return macro_result;                                                                             \
        passed_result(macro_result);                                                                         \
    })

// For functions that return a new object, or NULL when memory is short: OwnedString path =
// TRY_NEW(path_join(a, b));
#define TRY_NEW(expression)                                                                                  \
    ({                                                                                                       \
        auto macro_object = (expression);                                                                    \
        if (!macro_object) [[unlikely]]                                                                      \
            return -ENOMEM;                                                                                  \
        static_cast<decltype(macro_object) &&>(macro_object);                                                \
    })
