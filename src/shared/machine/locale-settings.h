#pragma once
// The system's locale: LANG and its likes from the kernel command line, /etc/locale.conf or the environment.
#include "basic/terminal/locale-names.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <sys/stat.h>

enum LocaleSourceFlags : unsigned {
    LOCALE_FROM_CMDLINE = 1u << 0, // the first of these that has something to say is used
    LOCALE_FROM_CONF = 1u << 1,
    LOCALE_FROM_ENV = 1u << 2,
    LOCALE_SIMPLIFY = 1u << 3, // drop what says no more than LANG
};
CV_FLAGS(LocaleSourceFlags);

// Owns its texts; a zeroed one is empty. NULL and "" stand for a variable that isn't set.
struct LocaleContext {
    struct stat parsed; // /etc/locale.conf when it was read last
    char *locale[_VARIABLE_LC_MAX];
};

CV_API_BEGIN
void locale_context_clear(LocaleContext *c);
// A failure leaves the context empty. An unchanged file isn't read again.
int locale_context_load(LocaleContext *c, LocaleSourceFlags flags);
// Assignments of the variables that are set, names of the others; either may be NULL.
int locale_context_build_env(const LocaleContext *c, char ***ret_assignments, char ***ret_unset_names);
int locale_context_save(LocaleContext *c, char ***ret_assignments, char ***ret_unset_names);

// Fills the gaps of the array with copies; takes all of the array over; compares.
int locale_context_merge(const LocaleContext *c, char *l[_VARIABLE_LC_MAX]);
void locale_context_take(LocaleContext *c, char *l[_VARIABLE_LC_MAX]);
bool locale_context_equal(const LocaleContext *c, char *l[_VARIABLE_LC_MAX]);

// Puts the system's locale into an environment block.
int locale_setup(char ***environment);
CV_API_END
