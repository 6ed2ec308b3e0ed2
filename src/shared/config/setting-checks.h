#pragma once
// Checks that parsers of settings share: paths, and the addresses that a service may bind to.
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <stdint.h>

enum PathCheckFlags : unsigned {
    PATH_CHECK_FATAL = 1u << 0, // the messages don't say that the setting is ignored
    PATH_CHECK_ABSOLUTE = 1u << 1,
    PATH_CHECK_RELATIVE = 1u << 2,
    PATH_KEEP_TRAILING_SLASH = 1u << 3,
};
CV_FLAGS(PathCheckFlags);

CV_API_BEGIN
// Simplifies the path in place. -EINVAL for one that isn't valid, after a message that names the setting.
int path_simplify_and_warn(char *path, PathCheckFlags flags, const char *unit, const char *filename,
                           unsigned line, const char *lvalue);

// "ipv4:tcp:80", "udp:1000-2000", "any". What the text doesn't name is 0; no ports means all.
int parse_socket_bind_item(const char *text, int *address_family, int *ip_protocol, uint16_t *nr_ports,
                           uint16_t *port_min);
CV_API_END
