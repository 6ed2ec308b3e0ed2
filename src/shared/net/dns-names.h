#pragma once
// Domain names as text: labels between dots, in which "\." is a dot, "\\" a backslash and "\032" the byte 32.
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <stddef.h>

constexpr size_t DNS_LABEL_MAX = 63;
constexpr size_t DNS_HOSTNAME_MAX = 253;
constexpr size_t DNS_LABEL_ESCAPED_MAX = DNS_LABEL_MAX * 4 + 1; // with the NUL

enum DnsLabelFlags : unsigned {
    LABEL_LDH = 1u << 0, // letters, digits and inner hyphens only
    LABEL_NO_ESCAPES = 1u << 1,
    LABEL_KEEP_TRAILING_DOT = 1u << 2,
};
CV_FLAGS(DnsLabelFlags);

CV_API_BEGIN
// Takes the next label off *name: its length, 0 at the end.
int dns_label_unescape(const char **name, char *dest, size_t size, DnsLabelFlags flags);
int dns_label_escape(const char *label, size_t length, char *dest, size_t size);
// Both names as one, in their shortest form. Without a result this tells whether they are valid.
int dns_name_concat(const char *a, const char *b, DnsLabelFlags flags, char **ret);
CV_API_END
