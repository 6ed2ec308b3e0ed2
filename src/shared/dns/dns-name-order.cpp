/*
 * Compares domain names by their decoded labels, which DnsLabel takes off one at a time. Tests for
 * equality and for a beginning go from the left, and the search for a suffix repeats the test for
 * equality at each label. The order and the common suffix go from the right, where the top of the
 * hierarchy is. The hash takes in the same decoded labels in small letters, so names that compare
 * as equal also have equal hashes, as the hash_ops need.
 */
#include "shared/dns/dns-name-order.h"

#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/dns/dns-names.h"

// The lengths count, not a NUL, since "\000" puts a zero byte into a label.
static int compare_labels(const DnsLabel &a, const DnsLabel &b) {
    return ascii_strcasecmp_nn(a.text, a.length, b.text, b.length);
}

int dns_name_equal(const char *x, const char *y) {
    check(x && y);
    for (DnsLabel a, b;;) {
        TRY(a.take(&x));
        TRY(b.take(&y));
        if (compare_labels(a, b) != 0)
            return 0;
        // The labels are equal here, so one empty label means that both names ended together.
        if (a.length == 0)
            return 1;
    }
}

int dns_name_startswith(const char *name, const char *prefix) {
    check(name && prefix);
    for (DnsLabel a, b;;) {
        // The prefix goes first, so that an empty one fits before the name is looked at.
        if (TRY(b.take(&prefix)) == 0)
            return 1;
        TRY(a.take(&name));
        if (compare_labels(a, b) != 0)
            return 0;
    }
}

// 1 with the place in the name where the suffix begins.
static int find_suffix(const char *name, const char *suffix, const char **ret) {
    for (DnsLabel label;;) {
        // Comparing before taking lets the whole name count as its own suffix, and the empty rest
        // at the end match the root.
        if (TRY(dns_name_equal(name, suffix))) {
            *ret = name;
            return 1;
        }
        if (TRY(label.take(&name)) == 0)
            return 0;
    }
}

int dns_name_endswith(const char *name, const char *suffix) {
    check(name && suffix);
    const char *start;
    return find_suffix(name, suffix, &start);
}

int dns_name_equal_skip(const char *name, unsigned n_labels, const char *other) {
    const char *rest;
    return TRY(dns_name_skip(name, n_labels, &rest)) ? dns_name_equal(rest, other) : 0;
}

int dns_name_change_suffix(const char *name, const char *old_suffix, const char *new_suffix, char **ret) {
    check(name && old_suffix && new_suffix && ret);
    const char *start;
    if (TRY(find_suffix(name, old_suffix, &start)) == 0) {
        *ret = nullptr;
        return 0;
    }
    // For "foo.example.com" without "example.com" this is "foo.", whose final dot
    // dns_name_concat() drops.
    const OwnedString kept = TRY_NEW(OwnedString(strndup(name, static_cast<size_t>(start - name))));
    TRY(dns_name_concat(kept.get(), new_suffix, {}, ret));
    return 1;
}

int dns_name_common_suffix(const char *a, const char *b, const char **ret) {
    check(a && b && ret);
    const int count_a = TRY(dns_name_count_labels(a)), count_b = TRY(dns_name_count_labels(b));
    const char *end_a = a + strlen(a), *end_b = b + strlen(b);
    int common = 0;
    for (DnsLabel x, y; common < count_a && common < count_b; common++) {
        TRY(x.take_last(a, &end_a));
        TRY(y.take_last(b, &end_b));
        if (compare_labels(x, y) != 0)
            break;
    }
    TRY(dns_name_suffix(a, static_cast<unsigned>(common), ret));
    return 0;
}

int dns_name_compare_func(const char *a, const char *b) {
    check(a && b);
    const char *end_a = a + strlen(a), *end_b = b + strlen(b);
    for (DnsLabel x, y; end_a || end_b;) {
        const int result_a = x.take_last(a, &end_a), result_b = y.take_last(b, &end_b);
        // There is no way to report an error from here, so an invalid label sorts before a valid
        // one, and two invalid ones are equal.
        if (result_a < 0 || result_b < 0)
            return (result_a > result_b) - (result_a < result_b);
        if (const int order = compare_labels(x, y))
            return order;
    }
    return 0;
}

int dns_name_between(const char *a, const char *b, const char *c) {
    const bool behind_a = dns_name_compare_func(a, b) < 0, before_c = dns_name_compare_func(b, c) < 0;
    // When a isn't before c, the range runs over the end of the order: from "x" to "b" it holds
    // "z" and "a". With a equal to c it holds everything but that name.
    return dns_name_compare_func(a, c) < 0 ? behind_a && before_c : behind_a || before_c;
}

void dns_name_hash_func(const char *name, SiphashState *state) {
    check(name);
    // Zeros keep "foo.bar" and "foobar" apart.
    for (DnsLabel label; label.take(&name) > 0;)
        siphash24_compress(ascii_strlower_n(label.text, label.length), label.length + 1, state);
    siphash24_compress("", 1, state);
}

const hash_ops dns_name_hash_ops = typed_hash_ops<dns_name_hash_func, dns_name_compare_func>;
const hash_ops dns_name_hash_ops_free = typed_hash_ops<dns_name_hash_func, dns_name_compare_func, free>;
