#include "libcorvane/cv-device/device-match.h"

#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device.h"

int update_match_strv(Hashmap **table, const char *name, const char *pattern, bool clear_on_none) {
    check(table && name);
    void *stored_name = nullptr;
    char **patterns = static_cast<char **>(hashmap_get2(*table, name, &stored_name));
    if (stored_name) {
        if (!pattern) {
            if (strv_is_empty(patterns) || !clear_on_none)
                return 0;
            TRY(hashmap_update(*table, name, nullptr));
            strv_free(patterns);
            return 1;
        }
        if (strv_contains(patterns, pattern))
            return 0;
        // Appending may move the vector, and putting it back needs no memory.
        const int r = strv_extend(&patterns, pattern);
        (void) hashmap_update(*table, name, patterns);
        return r < 0 ? r : 1;
    }
    OwnedString new_name = TRY_NEW(copy_text(name));
    OwnedStrings new_patterns;
    if (pattern)
        new_patterns = TRY_NEW(strv_new(pattern));
    TRY(hashmap_ensure_put(table, &string_hash_ops_free_strv_free, new_name.get(), new_patterns.get()));
    (void) new_name.release();
    (void) new_patterns.release();
    return 1;
}

bool device_match_sysattr_value(cv_device *device, const char *name, char *const *patterns) {
    const char *value;
    return cv_device_get_sysattr_value(device, name, &value) >= 0 &&
           (strv_is_empty(patterns) || strv_fnmatch(patterns, value));
}

bool device_match_sysattr(cv_device *device, const Hashmap *match, const Hashmap *nomatch) {
    for (const auto &[name, patterns] : entries<const char, char *>(match))
        if (!device_match_sysattr_value(device, name, patterns))
            return false;
    for (const auto &[name, patterns] : entries<const char, char *>(nomatch))
        if (device_match_sysattr_value(device, name, patterns))
            return false;
    return true;
}

static bool lies_below_any(const char *syspath, const Set *parents) {
    for (const char *parent : values<const char>(parents))
        if (path_startswith(syspath, parent))
            return true;
    return false;
}

bool device_match_parent(cv_device *device, const Set *match, const Set *nomatch) {
    const char *syspath;
    return cv_device_get_syspath(device, &syspath) >= 0 && !lies_below_any(syspath, nomatch) &&
           (set_isempty(match) || lies_below_any(syspath, match));
}
