/*
 * Joins string vectors with sets and maps: a set's members become one block of strings, and a map
 * collects several values under each key.
 */
#include "basic/text/string-vector-maps.h"

#include "basic/collections/hash-containers.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

int set_make_nulstr(Set *set, char **ret, size_t *ret_size) {
    // A NULL set leaves members empty.
    OwnedBlock<char *> members;
    if (set)
        members.reset(TRY_NEW(_hashmap_get_strv(set)));
    return strv_make_nulstr(members.get(), ret, ret_size);
}

// Returns 1 when the value was added and 0 when the key already had it, so no list holds it twice.
template <typename Map> static int put_value(Map **map, const char *key, const char *value) {
    check(map && key && value);
    TRY(hashmap_ensure_allocated(map, &string_strv_hash_ops));
    Map *h = *map;

    if (strv l = hashmap_get<char *>(h, key)) {
        if (strv_contains(l, value))
            return 0;
        TRY(strv_extend(&l, value));
        // Extending can move the array, so the map must get the new pointer before anything else
        // can return.
        check(hashmap_update(h, key, l) >= 0);
        return 1;
    }
    OwnedString new_key = TRY_NEW(copy_text(key));
    OwnedStrings values = TRY_NEW(strv_new(value));
    // Until the map has taken both, their owners free them on an error.
    TRY(hashmap_put(h, new_key.get(), values.get()));
    (void) new_key.release();
    (void) values.release();
    return 1;
}

int _string_strv_hashmap_put(Hashmap **map, const char *key, const char *value) {
    return put_value(map, key, value);
}

int _string_strv_ordered_hashmap_put(OrderedHashmap **map, const char *key, const char *value) {
    return put_value(map, key, value);
}
