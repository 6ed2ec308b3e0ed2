#pragma once
// The console keymaps that are installed, by name.
#include "basic/files/tree-walk.h"
#include "fundamental/api.h"

struct Set;

// What a walk over keymaps is for: one name, or a collection of all of them.
struct KeymapSearch {
    const char *name;
    Set **names;
};

CV_API_BEGIN
int get_keymaps(char ***ret); // sorted; -ENOENT when there is none
bool keymap_is_valid(const char *name);
int keymap_exists(const char *name); // 1 or 0

// Looks at each entry of a keymap folder for a KeymapSearch. 1: it is the one that is looked for.
int keymap_recurse_dir_callback(RecurseDirEvent event, const char *path, int dir_fd, int inode_fd,
                                const struct dirent64 *entry, const struct statx *status, void *userdata);
CV_API_END
