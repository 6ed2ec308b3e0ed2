#pragma once
// Locales: their variables, their names, which ones are installed, and whether output may be UTF-8.
#include "fundamental/api.h"

#include <errno.h>

enum LocaleVariable {
    VARIABLE_LANG,
    VARIABLE_LANGUAGE,
    VARIABLE_LC_CTYPE,
    VARIABLE_LC_NUMERIC,
    VARIABLE_LC_TIME,
    VARIABLE_LC_COLLATE,
    VARIABLE_LC_MONETARY,
    VARIABLE_LC_MESSAGES,
    VARIABLE_LC_PAPER,
    VARIABLE_LC_NAME,
    VARIABLE_LC_ADDRESS,
    VARIABLE_LC_TELEPHONE,
    VARIABLE_LC_MEASUREMENT,
    VARIABLE_LC_IDENTIFICATION,
    _VARIABLE_LC_MAX,
    _VARIABLE_LC_INVALID = -EINVAL,
};

CV_API_BEGIN
const char *locale_variable_to_string(LocaleVariable variable);
LocaleVariable locale_variable_from_string(const char *name);
void locale_variables_free(char *values[_VARIABLE_LC_MAX]);
// Drops the values that say no more than LANG.
void locale_variables_simplify(char *values[_VARIABLE_LC_MAX]);

bool locale_is_valid(const char *name);
int locale_is_installed(const char *name);
int get_locales(char ***ret);
bool is_locale_utf8(void);
CV_API_END
