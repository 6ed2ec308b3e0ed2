#pragma once
// Host names: which ones are valid, and the one that this machine has.
#include "fundamental/api.h"
#include "fundamental/flags.h"

enum HostnameValidFlags : unsigned {
    HOSTNAME_VALID_TRAILING_DOT = 1u << 0, // after at least two labels
    HOSTNAME_VALID_DOT_HOST = 1u << 1,     // ".host"
};
CV_FLAGS(HostnameValidFlags);

enum GetHostnameFlags : unsigned {
    GET_HOSTNAME_ACCEPT_LOCALHOST = 1u << 0, // counts as set
    GET_HOSTNAME_USE_DEFAULT = 1u << 1,      // when none is set
    GET_HOSTNAME_FIRST_LABEL = 1u << 2,
};
CV_FLAGS(GetHostnameFlags);

CV_API_BEGIN
bool valid_ldh_char(char c);
bool hostname_is_valid(const char *name, HostnameValidFlags flags);
// Makes a name valid as far as it goes, in place.
char *hostname_cleanup(char *name);
bool is_localhost(const char *name);

char *get_default_hostname(void);
int gethostname_full(GetHostnameFlags flags, char **ret);
int get_pretty_hostname(char **ret);
CV_API_END
