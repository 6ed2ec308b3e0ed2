#pragma once
// String vectors together with hash containers: a set as a packed list, and maps from a text to a vector of
// texts.
#include "fundamental/api.h"

#include <stddef.h>

struct Hashmap;
struct OrderedHashmap;
struct Set;

CV_API_BEGIN
int set_make_nulstr(Set *set, char **ret, size_t *ret_size);

// 1: added, 0: the key's vector has the value already. The map is made when it is first needed.
int _string_strv_hashmap_put(Hashmap **map, const char *key, const char *value);
int _string_strv_ordered_hashmap_put(OrderedHashmap **map, const char *key, const char *value);
CV_API_END

inline int string_strv_put(Hashmap **map, const char *key, const char *value) {
    return _string_strv_hashmap_put(map, key, value);
}
inline int string_strv_put(OrderedHashmap **map, const char *key, const char *value) {
    return _string_strv_ordered_hashmap_put(map, key, value);
}
