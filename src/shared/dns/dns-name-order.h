#pragma once
// Compares domain names label by label. Small and capital letters are the same, and so are a byte and its
// escape.
#include "basic/collections/key-hashing.h"
#include "fundamental/api.h"

CV_API_BEGIN
// 1, 0, or -EINVAL for an invalid name. The root is a part of every name.
int dns_name_equal(const char *x, const char *y);
int dns_name_startswith(const char *name, const char *prefix);
int dns_name_endswith(const char *name, const char *suffix);
int dns_name_equal_skip(const char *name, unsigned n_labels, const char *other); // without its first labels
// 1 with the new name, 0 with NULL when the name has another end.
int dns_name_change_suffix(const char *name, const char *old_suffix, const char *new_suffix, char **ret);
int dns_name_common_suffix(const char *a, const char *b, const char **ret); // *ret points into a

// From the last label to the first, so that a domain is followed by what is below it.
int dns_name_compare_func(const char *a, const char *b);
int dns_name_between(const char *a, const char *b, const char *c); // the order is a circle
void dns_name_hash_func(const char *name, SiphashState *state);
extern const hash_ops dns_name_hash_ops;
extern const hash_ops dns_name_hash_ops_free;
CV_API_END
