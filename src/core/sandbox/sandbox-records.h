/*
 * Declares the values of the file system protection settings and the records for mounts requested
 * by the administrator, with functions to name, add and free them. A list of records is a plain
 * pointer with a separate count. The add functions update both, and the free functions need the
 * two to match.
 */
#pragma once
// What a unit's processes see of the file system: the settings that protect it, and the mounts that the
// administrator asks for.
#include "basic/text/name-table.h"
#include "fundamental/api.h"
#include "fundamental/memory-blocks.h"
#include "shared/images/mount-options.h"

#include <errno.h>
#include <stddef.h>

// The values count up from zero, so _PROTECT_HOME_MAX is their number and gives the name table its
// size. The invalid value is a negative errno, which lets callers test for < 0 and pass it on as
// an error.
enum ProtectHome : int {
    PROTECT_HOME_NO,
    PROTECT_HOME_YES,
    PROTECT_HOME_READ_ONLY,
    PROTECT_HOME_TMPFS,
    _PROTECT_HOME_MAX,
    _PROTECT_HOME_INVALID = -EINVAL,
};
enum ProtectSystem : int {
    PROTECT_SYSTEM_NO,
    PROTECT_SYSTEM_YES,
    PROTECT_SYSTEM_FULL,
    PROTECT_SYSTEM_STRICT,
    _PROTECT_SYSTEM_MAX,
    _PROTECT_SYSTEM_INVALID = -EINVAL,
};
enum ProtectProc : int {
    PROTECT_PROC_DEFAULT,
    PROTECT_PROC_NOACCESS,
    PROTECT_PROC_INVISIBLE,
    PROTECT_PROC_PTRACEABLE,
    _PROTECT_PROC_MAX,
    _PROTECT_PROC_INVALID = -EINVAL,
};
enum ProcSubset : int { PROC_SUBSET_ALL, PROC_SUBSET_PID, _PROC_SUBSET_MAX, _PROC_SUBSET_INVALID = -EINVAL };

// In a list built by bind_mount_add() both strings belong to the record and are freed with it.
struct BindMount {
    char *source, *destination;
    bool read_only : 1, nosuid : 1, recursive : 1, ignore_enoent : 1;
};

// The options are null when none were given.
struct TemporaryFileSystem {
    char *path, *options;
};

enum MountImageType : int {
    MOUNT_IMAGE_DISCRETE,
    MOUNT_IMAGE_EXTENSION,
    _MOUNT_IMAGE_TYPE_MAX,
    _MOUNT_IMAGE_TYPE_INVALID = -EINVAL,
};

// In a list built by mount_image_add() the strings and the whole chain of mount options belong to
// the record.
struct MountImage {
    char *source, *destination; // an extension has no destination
    MountOptions *mount_options;
    bool ignore_enoent;
    MountImageType type;
};

CV_API_BEGIN
DECLARE_NAMES(protect_home, ProtectHome);
DECLARE_NAMES(protect_system, ProtectSystem);
DECLARE_NAMES(protect_proc, ProtectProc);
DECLARE_NAMES(proc_subset, ProcSubset);

int bind_mount_add(BindMount **b, size_t *n, const BindMount *item);
void bind_mount_free_many(BindMount *b, size_t n);
int temporary_filesystem_add(TemporaryFileSystem **t, size_t *n, const char *path, const char *options);
void temporary_filesystem_free_many(TemporaryFileSystem *t, size_t n);
int mount_image_add(MountImage **m, size_t *n, const MountImage *item);
MountImage *mount_image_free_many(MountImage *m, size_t *n);
CV_API_END
