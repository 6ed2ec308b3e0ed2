/*
 * Recognises, builds and takes apart domain names with an inner structure: reverse names of IP
 * addresses, names of services, and names not worth a query. The readers take labels off the front
 * with DnsLabel::take(), which moves a pointer on to what remains, so that the remainder can be
 * compared with a known tree or kept as the domain. dns_name_address() and dns_service_split()
 * work on local values and fill the caller's variables once nothing can fail any more.
 */
#include "shared/dns/dns-special-names.h"

#include "basic/net/ip-address.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/binary-text.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/dns/dns-name-order.h"
#include "shared/dns/dns-names.h"

#include <initializer_list>

int dns_name_dont_resolve(const char *name) {
    static constexpr struct {
        int (*matches)(const char *name, const char *pattern);
        const char *pattern;
    } rules[] = {
        {dns_name_endswith, "0.in-addr.arpa"},
        {dns_name_equal, "255.255.255.255.in-addr.arpa"},
        {dns_name_equal, "0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.ip6.arpa"},
        {dns_name_endswith, "invalid"},
        {dns_name_endswith, "alt"},
    };
    for (const auto &[matches, pattern] : rules)
        if (TRY(matches(name, pattern)))
            return 1;
    return 0;
}

// ---- Names of addresses ----

int dns_name_reverse(int family, const in_addr_union *address, char **ret) {
    check(address && ret);
    const uint8_t *bytes = address->bytes;
    if (family == AF_INET) {
        *ret = TRY_NEW(format_text("%u.%u.%u.%u.in-addr.arpa", bytes[3], bytes[2], bytes[1], bytes[0]))
                   .release();
        return 0;
    }
    if (family != AF_INET6)
        return -EAFNOSUPPORT;
    char digits[4 * sizeof(in6_addr) + 1], *to = digits;
    // Backwards over the bytes and low half first: a last byte of 0x1a begins the name with
    // "a.1.". Each of the 16 bytes takes four characters.
    for (size_t i = sizeof(in6_addr); i-- > 0;)
        for (const int digit : {bytes[i] & 15, bytes[i] >> 4}) {
            *to++ = hexchar(digit);
            *to++ = '.';
        }
    *to = 0;
    *ret = TRY_NEW(strjoin(digits, "ip6.arpa")).release();
    return 0;
}

static int read_ipv4_labels(const char **name, in_addr_union *ret) {
    for (size_t i = sizeof(in_addr); i-- > 0;) {
        DnsLabel label;
        const int length = TRY(label.take(name));
        // The first label is the last byte. A name that ends early gives length 0 and is refused
        // here; numbers above 255 are left to safe_atou8().
        if (length < 1 || length > 3)
            return -EINVAL;
        TRY(safe_atou8(label.text, &ret->bytes[i]));
    }
    return 0;
}

static int read_ipv6_labels(const char **name, in_addr_union *ret) {
    for (size_t i = sizeof(in6_addr); i-- > 0;) {
        DnsLabel low, high;
        if (TRY(low.take(name)) != 1 || TRY(high.take(name)) != 1)
            return -EINVAL;
        // The lower half comes first in the name, so labels "a" and "1" make 0x1a.
        ret->bytes[i] = static_cast<uint8_t>(TRY(unhexchar(high.text[0])) << 4 | TRY(unhexchar(low.text[0])));
    }
    return 0;
}

int dns_name_address(const char *name, int *ret_family, in_addr_union *ret) {
    check(name && ret_family && ret);
    static constexpr struct {
        int family;
        const char *tree;
        int (*read_labels)(const char **name, in_addr_union *ret);
    } trees[] = {{AF_INET, "in-addr.arpa", read_ipv4_labels}, {AF_INET6, "ip6.arpa", read_ipv6_labels}};
    for (const auto &[family, tree, read_labels] : trees) {
        if (TRY(dns_name_endswith(name, tree)) == 0)
            continue;
        in_addr_union address = {};
        TRY(read_labels(&name, &address));
        // Exactly the tree must be left. Of "5.1.2.0.192.in-addr.arpa" four labels are read and
        // "192.in-addr.arpa" remains, so the answer is 0. A short "2.0.192.in-addr.arpa" has
        // failed before with -EINVAL, as "in-addr" is too long for a byte.
        if (TRY(dns_name_equal(name, tree)) == 0)
            break;
        *ret_family = family;
        *ret = address;
        return 1;
    }
    *ret_family = AF_UNSPEC;
    *ret = {};
    return 0;
}

// ---- Names of services ----

int dns_service_name_is_valid(const char *name) {
    check(name);
    const size_t length = strlen(name);
    return length >= 1 && length <= DNS_LABEL_MAX && utf8_is_valid(name) && !string_has_cc(name, nullptr);
}

static bool is_service_name(const DnsLabel &label) {
    // A zero byte inside the label makes strlen() stop before the label's length; such a label
    // can't be handed on as text.
    return strlen(label.text) == label.length && dns_service_name_is_valid(label.text);
}

// "_ipp"
static bool is_type_label(const DnsLabel &label) {
    return label.length >= 2 && label.text[0] == '_' && is_letter(label.text[1]) &&
           strspn(label.text + 1, LETTERS DIGITS "-") == label.length - 1;
}

int dns_srv_type_is_valid(const char *type) {
    check(type);
    unsigned count = 0;
    for (DnsLabel label; TRY(label.take(&type)) > 0; count++)
        if (count == 2 || !is_type_label(label))
            return 0;
    return count == 2;
}

int dnssd_srv_type_is_valid(const char *type) {
    return TRY(dns_srv_type_is_valid(type)) &&
           (TRY(dns_name_endswith(type, "_tcp")) || TRY(dns_name_endswith(type, "_udp")));
}

int dns_service_join(const char *name, const char *type, const char *domain, char **ret) {
    check(type && domain && ret);
    if (TRY(dns_srv_type_is_valid(type)) == 0 || (name && !dns_service_name_is_valid(name)))
        return -EINVAL;
    if (!name)
        return dns_name_concat(type, domain, {}, ret);
    // Escaping keeps a dot in the name from starting a new label: "A.B" stays one label, "A\.B".
    char escaped[DNS_LABEL_ESCAPED_MAX];
    TRY(dns_label_escape(name, strlen(name), escaped, sizeof escaped));
    OwnedString below;
    TRY(dns_name_concat(type, domain, {}, Out(below)));
    return dns_name_concat(escaped, below.get(), {}, ret);
}

int dns_service_split(const char *joined, char **ret_name, char **ret_type, char **ret_domain) {
    check(joined);
    // Labels that the text doesn't have stay at length 0 and so fail is_type_label().
    DnsLabel labels[3] = {};
    const char *behind[3] = {};
    const char *rest = joined;
    for (size_t i = 0; i < 3 && TRY(labels[i].take(&rest)) > 0; i++)
        behind[i] = rest;

    // A name needs two type labels behind it. With "_ipp._tcp.local" the third label has no
    // underscore, so the first two are taken as the type.
    const bool has_name = is_type_label(labels[1]) && is_type_label(labels[2]) && is_service_name(labels[0]);
    const bool has_type = has_name || (is_type_label(labels[0]) && is_type_label(labels[1]));
    const DnsLabel *type_labels = labels + has_name;

    OwnedString name, type, domain;
    if (has_name)
        name = TRY_NEW(copy_text(labels[0].text));
    if (has_type)
        type = TRY_NEW(strjoin(type_labels[0].text, ".", type_labels[1].text));
    // With "My Printer._ipp._tcp.local" has_name counts as 1 and the domain is behind[2], "local";
    // with a type alone it is behind[1]; otherwise the whole text is the domain.
    TRY(dns_name_concat(has_type ? behind[1 + has_name] : joined, nullptr, {}, Out(domain)));
    if (ret_name)
        *ret_name = name.release();
    if (ret_type)
        *ret_type = type.release();
    if (ret_domain)
        *ret_domain = domain.release();
    return 0;
}
