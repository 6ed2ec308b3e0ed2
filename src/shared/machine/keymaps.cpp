#include "shared/machine/keymaps.h"

#include "basic/collections/hash-containers.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "fundamental/result.h"

#include <fcntl.h>

#define KEYMAP_FOLDERS "/usr/share/keymaps/\0/usr/share/kbd/keymaps/\0/usr/lib/kbd/keymaps/\0"

constexpr size_t KEYMAP_NAME_MAX = 127;

bool keymap_is_valid(const char *name) {
    return !is_empty(name) && strlen(name) <= KEYMAP_NAME_MAX && utf8_is_valid(name) &&
           filename_is_valid(name) && string_is_safe(name);
}

int keymap_recurse_dir_callback(RecurseDirEvent event, const char *, int, int, const struct dirent64 *entry,
                                const struct statx *, void *userdata) {
    const auto *search = static_cast<const KeymapSearch *>(userdata);
    if (event != RECURSE_DIR_ENTRY || (entry->d_type != DT_REG && entry->d_type != DT_LNK))
        return RECURSE_DIR_CONTINUE;
    const char *suffix = endswith(entry->d_name, ".map");
    if (!suffix)
        suffix = endswith(entry->d_name, ".map.gz");
    if (!suffix)
        return RECURSE_DIR_CONTINUE;

    const OwnedString name =
        TRY_NEW(OwnedString(strndup(entry->d_name, static_cast<size_t>(suffix - entry->d_name))));
    if (search->name)
        return streq(name.get(), search->name);
    if (keymap_is_valid(name.get()))
        TRY(set_put_strdup(search->names, name.get()));
    return RECURSE_DIR_CONTINUE;
}

// 1 when the search ended early.
static int walk_keymaps(KeymapSearch search) {
    for (const char *folder : each_nulstr(KEYMAP_FOLDERS)) {
        const int r = recurse_dir_at(AT_FDCWD, folder, 0, RECURSE_DIR_DEFAULT_DEPTH,
                                     RECURSE_DIR_IGNORE_DOT | RECURSE_DIR_ENSURE_TYPE,
                                     keymap_recurse_dir_callback, &search);
        if (r > 0)
            return 1;
        if (r == -ENOMEM || r == -EMFILE || r == -ENFILE)
            return log_warning_errno(r, "Failed to read keymap list from %s: %m", folder);
        if (r < 0 && r != -ENOENT)
            log_debug_errno(r, "Failed to read keymap list from %s, ignoring: %m", folder);
    }
    return 0;
}

int get_keymaps(char ***ret) {
    check(ret);
    OwnedSet names;
    TRY(walk_keymaps({.name = nullptr, .names = InOut(names)}));
    if (set_isempty(names.get()))
        return -ENOENT;
    OwnedStrings sorted;
    size_t length = 0;
    while (char *name = set_steal_first<char>(names.get()))
        TRY(strv_consume_with_size(InOut(sorted), &length, name));
    *ret = strv_sort(sorted.release());
    return 0;
}

int keymap_exists(const char *name) {
    return keymap_is_valid(name) ? walk_keymaps({.name = name, .names = nullptr}) : -EINVAL;
}
