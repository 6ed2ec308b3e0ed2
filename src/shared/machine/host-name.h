#pragma once
// Gives the kernel its host name at boot: from the kernel command line, /etc/hostname, or the default.
#include "basic/text/name-table.h"
#include "fundamental/api.h"

#include <errno.h>
#include <stdio.h>

enum HostnameSource : int {
    HOSTNAME_STATIC,    // /etc/hostname
    HOSTNAME_TRANSIENT, // the kernel command line
    HOSTNAME_DEFAULT,   // built in
    _HOSTNAME_SOURCE_MAX,
    _HOSTNAME_SOURCE_INVALID = -EINVAL,
};

CV_API_BEGIN
DECLARE_NAMES(hostname_source, HostnameSource);

// 1: the name changed, 0: it stays as it was. Without apply it only says what would happen.
int hostname_setup(bool apply);
int sethostname_idempotent_full(const char *s, bool apply);
int sethostname_idempotent(const char *s);

// -ENOENT: no name in the file, -EBADMSG: not a valid one.
int read_etc_hostname(const char *path, char **ret);
int read_etc_hostname_stream(FILE *f, char **ret);
// 1 when the name had to be cut, -EDOM when that doesn't help.
int shorten_overlong(const char *s, char **ret);
// Lets others know that the default name is in use.
int hostname_update_source_hint(const char *hostname, HostnameSource source);
CV_API_END
