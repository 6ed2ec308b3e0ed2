#pragma once
// Libraries that are opened when they are first needed. Where one is missing, only its feature is.
#include "fundamental/api.h"

#include <stdarg.h>

CV_API_BEGIN
// Pairs of a pointer to a function pointer and the symbol's name, ended by NULL.
// 1: loaded, 0: it was already, -EOPNOTSUPP: not installed, -ELIBBAD: a symbol is missing.
int dlopen_many_sym_or_warn_sentinel(void **library, const char *filename, int log_level, ...)
    __attribute__((sentinel));
int dlsym_many_or_warn_sentinel(void *library, int log_level, ...) __attribute__((sentinel));
int dlsym_many_or_warnv(void *library, int log_level, va_list symbols);
CV_API_END
