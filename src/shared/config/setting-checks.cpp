/*
 * Checks values for parsers of settings. path_simplify_and_warn() tidies a path in place and logs
 * the reason when it refuses one. parse_socket_bind_item() splits a rule at its colons and offers
 * each token to a fixed sequence of small parsers that fill a BindRule; the caller's results are
 * written only once the whole text was accepted.
 */
#include "shared/config/setting-checks.h"

#include "basic/log/log-records.h"
#include "basic/net/protocol-names.h"
#include "basic/numbers/number-parse.h"
#include "basic/system/kernel-names.h"
#include "basic/text/paths.h"
#include "basic/text/unicode-text.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <stdlib.h>

int path_simplify_and_warn(char *path, PathCheckFlags flags, const char *unit, const char *filename,
                           unsigned line, const char *lvalue) {
    check(path && lvalue);
    check(!FLAGS_SET(flags, PATH_CHECK_ABSOLUTE | PATH_CHECK_RELATIVE));
    const char *const suffix = flags & PATH_CHECK_FATAL ? "" : ", ignoring";
    const auto refuse = [&](const char *what) {
        return log_syntax(unit, LOG_ERR, filename, line, -EINVAL, "%s= path %s%s: %s", lvalue, what, suffix,
                          path);
    };

    // Comes before the other checks because their messages print the path.
    if (!utf8_is_valid(path))
        return log_syntax_invalid_utf8(unit, LOG_ERR, filename, line, path);
    if ((flags & PATH_CHECK_ABSOLUTE) && !path_is_absolute(path))
        return refuse("is not absolute");
    if ((flags & PATH_CHECK_RELATIVE) && path_is_absolute(path))
        return refuse("is absolute");

    // Simplified before the next check, so that surplus slashes don't count towards the length.
    path_simplify_full(path, flag_if(flags & PATH_KEEP_TRAILING_SLASH, PATH_SIMPLIFY_TRAILING_SLASH));
    if (!path_is_valid(path))
        return log_syntax(unit, LOG_ERR, filename, line, -EINVAL,
                          "%s= path has invalid length (%zu bytes)%s.", lvalue, strlen(path), suffix);
    return path_is_normalized(path) ? 0 : refuse("is not normalized");
}

namespace {

struct BindRule {
    int family, protocol;
    uint16_t n_ports, first_port;
};

// An unknown word comes back as AF_UNSPEC, which becomes an error here so that the next parser
// gets the token.
int parse_family(const char *token, BindRule *rule) {
    rule->family = TRY(af_from_ipv4_ipv6(token));
    return rule->family == AF_UNSPEC ? -EINVAL : 0;
}

int parse_protocol(const char *token, BindRule *rule) {
    rule->protocol = TRY(ip_protocol_from_tcp_udp(token));
    return 0;
}

int parse_ports(const char *token, BindRule *rule) {
    if (streq(token, "any"))
        return 0;
    uint16_t last;
    TRY(parse_ip_port_range(token, &rule->first_port, &last));
    // Both ends count: "1000-2000" gives 1001 ports, a single port gives 1.
    rule->n_ports = static_cast<uint16_t>(last - rule->first_port + 1);
    return 0;
}

// In the order in which a rule has them; each part may be left out.
constexpr int (*bind_rule_parts[])(const char *, BindRule *) = {parse_family, parse_protocol, parse_ports};

} // namespace

int parse_socket_bind_item(const char *text, int *address_family, int *ip_protocol, uint16_t *nr_ports,
                           uint16_t *port_min) {
    check(text && address_family && ip_protocol && nr_ports && port_min);
    if (!*text)
        return -EINVAL;
    BindRule rule = {};
    size_t next = 0;
    OwnedString token;
    while (TRY(extract_first_word(&text, Out(token), ":", EXTRACT_DONT_COALESCE_SEPARATORS)) > 0) {
        int r = -EINVAL;
        // next also moves past parsers that refused the token, which keeps the order fixed. For
        // "tcp:80", parse_family() refuses "tcp", parse_protocol() takes it and parse_ports() is
        // left for "80". In "80:tcp" no parser is left for "tcp", so the -EINVAL from above
        // stands, as it does for an empty token. -ENOMEM ends the attempts at once.
        while (*token.get() && r < 0 && r != -ENOMEM && next < ELEMENTSOF(bind_rule_parts))
            r = bind_rule_parts[next++](token.get(), &rule);
        TRY(r);
    }
    *address_family = rule.family;
    *ip_protocol = rule.protocol;
    *nr_ports = rule.n_ports;
    *port_min = rule.first_port;
    return 0;
}
