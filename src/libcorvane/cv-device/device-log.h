#pragma once
// Messages about a device, which bear its name in a field of their own. NULL: there is no device yet.
#include "basic/log/log.h"
#include "fundamental/api.h"

struct cv_device;

CV_API_BEGIN
const char *device_log_name(cv_device *device); // NULL when it isn't known
CV_API_END

#define log_device_internal(device, level, error, ...)                                                       \
    log_object_internal(level, error, __FILE__, __LINE__, __func__, "DEVICE=", device_log_name(device),      \
                        nullptr, nullptr, __VA_ARGS__)
#define log_device_full(device, level, ...)                                                                  \
    ({                                                                                                       \
        const int macro_level = (level);                                                                     \
        if (macro_level <= log_max_level)                                                                    \
            (void) log_device_internal(device, macro_level, 0, __VA_ARGS__);                                 \
    })
#define log_device_debug(device, ...) log_device_full(device, LOG_DEBUG, __VA_ARGS__)
// Give the negative error back, as log_debug_errno() does.
#define log_device_full_errno(device, level, error, ...)                                                     \
    ({                                                                                                       \
        const int macro_level = (level), macro_error = (error);                                              \
        failure_result(log_max_level >= macro_level                                                          \
                           ? log_device_internal(device, macro_level, macro_error, __VA_ARGS__)              \
                           : -((macro_error < 0 ? -macro_error : macro_error) & ~(1 << 30)));                \
    })
#define log_device_debug_errno(device, error, ...)                                                           \
    log_device_full_errno(device, LOG_DEBUG, error, __VA_ARGS__)
#define log_device_warning_errno(device, error, ...)                                                         \
    log_device_full_errno(device, LOG_WARNING, error, __VA_ARGS__)
