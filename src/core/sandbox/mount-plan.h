#pragma once
// The mounts that make up a unit's view of the file system, one entry for each mount point.
#include "basic/text/name-table.h"
#include "basic/text/string-vector.h"
#include "core/sandbox/sandbox-records.h"
#include "fundamental/api.h"

// Of several mounts for one place, the first of these wins.
enum MountMode : int {
    MOUNT_INACCESSIBLE,
    MOUNT_OVERLAY,
    MOUNT_IMAGE,
    MOUNT_BIND,
    MOUNT_BIND_RECURSIVE,
    MOUNT_PRIVATE_TMP,
    MOUNT_PRIVATE_TMP_READ_ONLY,
    MOUNT_PRIVATE_DEV,
    MOUNT_BIND_DEV,
    MOUNT_EMPTY_DIR,
    MOUNT_PRIVATE_SYSFS,
    MOUNT_BIND_SYSFS,
    MOUNT_PROCFS,
    MOUNT_READ_ONLY,
    MOUNT_READ_WRITE,
    MOUNT_NOEXEC,
    MOUNT_EXEC,
    MOUNT_TMPFS,
    MOUNT_RUN,
    MOUNT_EXTENSION_DIRECTORY,
    MOUNT_EXTENSION_IMAGE,
    MOUNT_MQUEUEFS,
    MOUNT_READ_WRITE_IMPLICIT, // a hole in what a built-in protection covers
    _MOUNT_MODE_MAX,
    _MOUNT_MODE_INVALID = -EINVAL,
};

// Whether the unit may write to a place and all that lies in it, or execute it. Where several settings answer
// for one place, the last of these counts.
enum class Answer : unsigned char {
    NotAsked,  // what holds around it holds here as well
    LeftOpen,  // yes, where only a protection says no around it
    AsItComes, // yes: it was mounted for the unit
    Yes,       // by a setting that names the place
    Protected, // no, by a setting that protects a part of the system
    No,        // by a setting that names the place
};

enum MountEntryState : int {
    MOUNT_PENDING,
    MOUNT_APPLIED,
    MOUNT_SKIPPED, // there was nothing to mount
};

// Of each pair of texts the owned one counts when both are set.
struct MountEntry {
    const char *path_const;
    MountMode mode;
    bool ignore : 1;                // it is fine when the path or the source is missing
    bool has_prefix : 1;            // the path is final, not one inside the new root
    bool read_only : 1, nosuid : 1; // what is mounted here
    Answer write, execute;
    MountEntryState state;
    char *path_malloc;
    const char *unprefixed_path_const; // before its last change
    char *unprefixed_path_malloc;
    const char *source_const;
    char *source_malloc;
    const char *options_const;
    char *options_malloc;
    unsigned long flags; // without MS_RDONLY, which read_only stands for
    unsigned n_followed; // links
    const MountOptions *image_options;
    char **overlay_layers; // the topmost comes last
};

struct MountList {
    MountEntry *mounts;
    size_t n_mounts;

    MountEntry *begin() const { return mounts; }
    MountEntry *end() const { return mounts + n_mounts; }
};

CV_API_BEGIN
DECLARE_NAMES(mount_mode, MountMode);

const char *mount_entry_path(const MountEntry *p);
const char *mount_entry_unprefixed_path(const MountEntry *p);
const char *mount_entry_source(const MountEntry *p);
const char *mount_entry_options(const MountEntry *p);
bool mount_entry_mounts(const MountEntry *p); // or only answers for what is there
void mount_entry_consume_prefix(MountEntry *p, char *new_path);
void mount_entry_done(MountEntry *p);
// For the user: as seen from inside the new root.
void mount_entry_path_debug_string(const char *root, const MountEntry *m, char **error_path);

MountEntry *mount_list_extend(MountList *ml);
void mount_list_done(MountList *ml);
int mount_path_compare(const MountEntry *a, const MountEntry *b);
CV_API_END
