/*
 * Manages the entries of a plan with the texts they own, and gives them their order. A text is
 * either borrowed or owned, and the getters prefer the owned one; a new path is put over the old
 * one without losing it, and only owned texts are freed. mount_path_compare decides which entry
 * has its turn first.
 */
#include "core/sandbox/mount-plan.h"

#include "basic/text/paths.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"

#include <initializer_list>
#include <string.h>

static constexpr NameTable<MountMode, _MOUNT_MODE_MAX> mount_modes{{
    {MOUNT_INACCESSIBLE, "inaccessible"},
    {MOUNT_OVERLAY, "overlay"},
    {MOUNT_IMAGE, "image"},
    {MOUNT_BIND, "bind"},
    {MOUNT_BIND_RECURSIVE, "bind-recursive"},
    {MOUNT_PRIVATE_TMP, "private-tmp"},
    {MOUNT_PRIVATE_TMP_READ_ONLY, "private-tmp-read-only"},
    {MOUNT_PRIVATE_DEV, "private-dev"},
    {MOUNT_BIND_DEV, "bind-dev"},
    {MOUNT_EMPTY_DIR, "empty-dir"},
    {MOUNT_PRIVATE_SYSFS, "private-sysfs"},
    {MOUNT_BIND_SYSFS, "bind-sysfs"},
    {MOUNT_PROCFS, "procfs"},
    {MOUNT_READ_ONLY, "read-only"},
    {MOUNT_READ_WRITE, "read-write"},
    {MOUNT_NOEXEC, "noexec"},
    {MOUNT_EXEC, "exec"},
    {MOUNT_TMPFS, "tmpfs"},
    {MOUNT_RUN, "run"},
    {MOUNT_EXTENSION_DIRECTORY, "extension-directory"},
    {MOUNT_EXTENSION_IMAGE, "extension-image"},
    {MOUNT_MQUEUEFS, "mqueuefs"},
    {MOUNT_READ_WRITE_IMPLICIT, "read-write-implicit"},
}};
DEFINE_NAMES(mount_mode, MountMode, mount_modes);

const char *mount_entry_path(const MountEntry *p) { return p->path_malloc ?: p->path_const; }
const char *mount_entry_source(const MountEntry *p) { return p->source_malloc ?: p->source_const; }
const char *mount_entry_options(const MountEntry *p) { return p->options_malloc ?: p->options_const; }
const char *mount_entry_unprefixed_path(const MountEntry *p) {
    return p->unprefixed_path_malloc ?: p->unprefixed_path_const ?: mount_entry_path(p);
}

bool mount_entry_mounts(const MountEntry *p) {
    return !IN_SET(p->mode, MOUNT_READ_ONLY, MOUNT_READ_WRITE, MOUNT_READ_WRITE_IMPLICIT, MOUNT_NOEXEC,
                   MOUNT_EXEC);
}

// Takes over new_path and remembers just the path before it. With the root /r, /tmp becomes /r/tmp
// and /tmp the unprefixed path; when a link then leads to /r/x, /r/tmp takes that role.
void mount_entry_consume_prefix(MountEntry *p, char *new_path) {
    check(p && new_path && mount_entry_path(p));
    free(p->unprefixed_path_malloc);
    p->unprefixed_path_malloc = p->path_malloc;
    p->unprefixed_path_const = p->path_malloc ? nullptr : p->path_const;
    p->path_malloc = new_path;
    p->has_prefix = true;
}

void mount_entry_done(MountEntry *p) {
    check(p);
    for (char **text : {&p->path_malloc, &p->unprefixed_path_malloc, &p->source_malloc, &p->options_malloc}) {
        free(*text);
        *text = nullptr;
    }
    p->overlay_layers = strv_free(p->overlay_layers);
}

void mount_entry_path_debug_string(const char *root, const MountEntry *m, char **error_path) {
    check(m);
    if (!error_path)
        return;
    const char *path = mount_entry_path(m);
    // Below the root /r, /r/etc is given as /etc. A place outside it, such as that of an
    // extension, is given in full.
    const char *inside = root ? path_startswith_full(path, root, PATH_STARTSWITH_KEEP_SLASH) : nullptr;
    *error_path = strdup(inside ?: path);
}

// Growing may move the array, so pointers to earlier entries must not be used after this call. The
// new entry is all zero, which means MOUNT_INACCESSIBLE, pending and no answers.
MountEntry *mount_list_extend(MountList *ml) {
    check(ml);
    return greedy_append(ml->mounts, ml->n_mounts, MountEntry{}) ? &ml->mounts[ml->n_mounts - 1] : nullptr;
}

void mount_list_done(MountList *ml) {
    check(ml);
    for (MountEntry &m : *ml)
        mount_entry_done(&m);
    free(ml->mounts);
    *ml = {};
}

// Layers have to be in their places before anything else can lie on them.
static int rank(const MountEntry *m) {
    return m->mode == MOUNT_EXTENSION_IMAGE ? 0 : m->mode == MOUNT_EXTENSION_DIRECTORY ? 1 : 2;
}

// What extensions add lies over what another setting mounts there.
static int layer(const MountEntry *m) {
    return !mount_entry_mounts(m) ? 2 : m->mode == MOUNT_OVERLAY ? 1 : 0;
}

int mount_path_compare(const MountEntry *a, const MountEntry *b) {
    if (rank(a) != rank(b))
        return rank(a) < rank(b) ? -1 : 1;
    const int order = path_compare(mount_entry_path(a), mount_entry_path(b));
    // A path comes before those below it, or its mount would cover theirs. At one place the layer
    // goes before the mode: a bind has mode 3 and an overlay 1, yet their layers 0 and 1 put the
    // bind first and the overlay over it. The mode decides only within a layer, as with
    // MOUNT_INACCESSIBLE, 0, before MOUNT_BIND.
    return order ?: layer(a) - layer(b) ?: (a->mode > b->mode) - (a->mode < b->mode);
}
