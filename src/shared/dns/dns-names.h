#pragma once
// Domain names as text: labels between dots, in which "\." is a dot, "\\" a backslash and "\032" the byte 32.
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <stddef.h>
#include <stdint.h>

constexpr size_t DNS_LABEL_MAX = 63;
constexpr size_t DNS_HOSTNAME_MAX = 253;
constexpr size_t DNS_WIRE_FORMAT_HOSTNAME_MAX = 255;
constexpr size_t DNS_N_LABELS_MAX = 127;
constexpr size_t DNS_LABEL_ESCAPED_MAX = DNS_LABEL_MAX * 4 + 1; // with the NUL

enum DnsLabelFlags : unsigned {
    LABEL_LDH = 1u << 0, // letters, digits and inner hyphens only
    LABEL_NO_ESCAPES = 1u << 1,
    LABEL_KEEP_TRAILING_DOT = 1u << 2,
};
CV_FLAGS(DnsLabelFlags);

// Yes and no are 1 and 0 here, -EINVAL an invalid name.
CV_API_BEGIN
// Takes the next label off *name: its length, 0 at the end.
int dns_label_unescape(const char **name, char *dest, size_t size, DnsLabelFlags flags);
// The same from the right. *terminal begins at the end of the name and is NULL once the name is used up.
int dns_label_unescape_suffix(const char *name, const char **terminal, char *dest, size_t size);
int dns_label_escape(const char *label, size_t length, char *dest, size_t size);
int dns_label_escape_new(const char *label, size_t length, char **ret);
// Both names as one, in their shortest form. Without a result this tells whether they are valid.
int dns_name_concat(const char *a, const char *b, DnsLabelFlags flags, char **ret);

int dns_name_count_labels(const char *name);
// What follows after so many labels; 0 when there are fewer.
int dns_name_skip(const char *name, unsigned n_labels, const char **ret);
// The last labels; the result is the number of those before them.
int dns_name_suffix(const char *name, unsigned n_labels, const char **ret);
int dns_name_is_root(const char *name);
int dns_name_is_single_label(const char *name);
int dns_name_dot_suffixed(const char *name);
int dns_name_is_valid_or_address(const char *name);
// As in packets: each label behind its length. The canonical form has small letters.
int dns_name_to_wire_format(const char *name, uint8_t *buffer, size_t size, bool canonical);
CV_API_END

// One label and the way to the next: for (DnsLabel label; TRY(label.take(&rest)) > 0;) …
struct DnsLabel {
    char text[DNS_LABEL_MAX + 1];
    size_t length;

    int take(const char **name) { return keep(dns_label_unescape(name, text, DNS_LABEL_MAX, {})); }
    int take_last(const char *name, const char **terminal) {
        return keep(dns_label_unescape_suffix(name, terminal, text, DNS_LABEL_MAX));
    }

private:
    int keep(int result) {
        length = result > 0 ? static_cast<size_t>(result) : 0;
        text[length] = 0;
        return result;
    }
};
