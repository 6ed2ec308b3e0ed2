/*
 * Translates the sandbox settings between enum values and their names, and keeps growing arrays of
 * the mounts that a unit asks for. The add functions deep-copy the caller's item into the array,
 * and the matching free functions release the strings and the array together. While an item is
 * being copied, owning locals hold its parts; they let go once the array has taken the item, so a
 * failure halfway leaks nothing and leaves the array's contents as they were.
 */
#include "core/sandbox/sandbox-records.h"

#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <string.h>

static constexpr NameTable<ProtectHome, _PROTECT_HOME_MAX> protect_homes{{
    {PROTECT_HOME_NO, "no"},
    {PROTECT_HOME_YES, "yes"},
    {PROTECT_HOME_READ_ONLY, "read-only"},
    {PROTECT_HOME_TMPFS, "tmpfs"},
}};
DEFINE_NAMES_OR_BOOLEAN(protect_home, ProtectHome, protect_homes, PROTECT_HOME_YES);

static constexpr NameTable<ProtectSystem, _PROTECT_SYSTEM_MAX> protect_systems{{
    {PROTECT_SYSTEM_NO, "no"},
    {PROTECT_SYSTEM_YES, "yes"},
    {PROTECT_SYSTEM_FULL, "full"},
    {PROTECT_SYSTEM_STRICT, "strict"},
}};
DEFINE_NAMES_OR_BOOLEAN(protect_system, ProtectSystem, protect_systems, PROTECT_SYSTEM_YES);

static constexpr NameTable<ProtectProc, _PROTECT_PROC_MAX> protect_procs{{
    {PROTECT_PROC_DEFAULT, "default"},
    {PROTECT_PROC_NOACCESS, "noaccess"},
    {PROTECT_PROC_INVISIBLE, "invisible"},
    {PROTECT_PROC_PTRACEABLE, "ptraceable"},
}};
DEFINE_NAMES(protect_proc, ProtectProc, protect_procs);

static constexpr NameTable<ProcSubset, _PROC_SUBSET_MAX> proc_subsets{{
    {PROC_SUBSET_ALL, "all"},
    {PROC_SUBSET_PID, "pid"},
}};
DEFINE_NAMES(proc_subset, ProcSubset, proc_subsets);

// ---- Mounts that the administrator asks for ----

int bind_mount_add(BindMount **b, size_t *n, const BindMount *item) {
    check(b && n && item);
    OwnedString source(TRY_NEW(strdup(item->source))), destination(TRY_NEW(strdup(item->destination)));
    // The assignment takes over the flags along with the caller's pointers. Both pointers must
    // then be replaced, or the array would later free strings that belong to the caller.
    BindMount copy = *item;
    copy.source = source.get();
    copy.destination = destination.get();
    // If the array can't grow, this returns with both strings still owned by the locals, which
    // free them. Releasing them earlier would leak them.
    TRY_NEW(greedy_append(*b, *n, copy));
    (void) source.release();
    (void) destination.release();
    return 0;
}

void bind_mount_free_many(BindMount *b, size_t n) {
    for (size_t i = 0; i < n; i++) {
        free(b[i].source);
        free(b[i].destination);
    }
    free(b);
}

int temporary_filesystem_add(TemporaryFileSystem **t, size_t *n, const char *path, const char *options) {
    check(t && n && path);
    OwnedString path_copy(TRY_NEW(strdup(path))), options_copy;
    // Null and "" are both stored as a null pointer, so a reader of the list has one case for "no
    // options".
    if (!is_empty(options))
        options_copy = OwnedString(TRY_NEW(strdup(options)));
    TRY_NEW(greedy_append(*t, *n, TemporaryFileSystem{path_copy.get(), options_copy.get()}));
    (void) path_copy.release();
    (void) options_copy.release();
    return 0;
}

void temporary_filesystem_free_many(TemporaryFileSystem *t, size_t n) {
    for (size_t i = 0; i < n; i++) {
        free(t[i].path);
        free(t[i].options);
    }
    free(t);
}

// Appends behind the last item, which keeps the order of the source list. After a failure the
// items copied so far stay in the target, whose owner frees them.
static int copy_mount_options(const MountOptions *from, OwnedMountOptions &to) {
    MountOptions *last = nullptr;
    for (const MountOptions *o = from; o; o = o->mount_options.next) {
        OwnedString text(TRY_NEW(strdup(o->options)));
        MountOptions *item = TRY_NEW(allocate_zeroed<MountOptions>());
        item->partition_designator = o->partition_designator;
        // Nothing between allocating the item and linking it may return early, as the item has no
        // owner in that time.
        item->options = text.release();
        list_insert_after<&MountOptions::mount_options>(*InOut(to), last, item);
        last = item;
    }
    return 0;
}

int mount_image_add(MountImage **m, size_t *n, const MountImage *item) {
    check(m && n && item);
    OwnedString source(TRY_NEW(strdup(item->source))), destination;
    if (item->destination)
        destination = OwnedString(TRY_NEW(strdup(item->destination)));
    OwnedMountOptions options;
    TRY(copy_mount_options(item->mount_options, options));
    TRY_NEW(greedy_append(
        *m, *n, MountImage{source.get(), destination.get(), options.get(), item->ignore_enoent, item->type}));
    (void) source.release();
    (void) destination.release();
    (void) options.release();
    return 0;
}

// Sets the count to zero and returns null, so that a caller can write m = mount_image_free_many(m,
// &n) and is left with a valid empty array.
MountImage *mount_image_free_many(MountImage *m, size_t *n) {
    check(n);
    for (size_t i = 0; i < *n; i++) {
        free(m[i].source);
        free(m[i].destination);
        mount_options_free_all(m[i].mount_options);
    }
    free(m);
    *n = 0;
    return nullptr;
}
