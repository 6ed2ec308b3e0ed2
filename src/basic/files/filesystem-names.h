#pragma once
// File systems by name, by the magic number of statfs(), and in named sets such as "@network".
#include "fundamental/api.h"

#include <stddef.h>
#include <sys/vfs.h>

using statfs_f_type_t = __fsword_t;

constexpr size_t FILESYSTEM_MAGIC_MAX = 10;

struct FilesystemName {
    const char *name;
    statfs_f_type_t magic[FILESYSTEM_MAGIC_MAX]; // ended by 0 when shorter
};

enum FileSystemSetIndex : unsigned {
    FILESYSTEM_SET_BASIC_API,
    FILESYSTEM_SET_ANONYMOUS,
    FILESYSTEM_SET_APPLICATION,
    FILESYSTEM_SET_AUXILIARY_API,
    FILESYSTEM_SET_COMMON_BLOCK,
    FILESYSTEM_SET_HISTORICAL_BLOCK,
    FILESYSTEM_SET_NETWORK,
    FILESYSTEM_SET_PRIVILEGED_API,
    FILESYSTEM_SET_SECURITY,
    FILESYSTEM_SET_TEMPORARY,
    FILESYSTEM_SET_KNOWN,
    _FILESYSTEM_SET_MAX,
};

struct FileSystemSetEntry {
    const char *name, *help;
    const char *value; // its members, a NUL-separated list
};

CV_API_BEGIN
extern const FileSystemSetEntry filesystem_sets[_FILESYSTEM_SET_MAX];

int fs_type_from_string(const char *name, const statfs_f_type_t **ret);
const char *fs_type_to_string(statfs_f_type_t magic);
const FilesystemName *filesystems_gperf_lookup(const char *name, size_t length);
const FileSystemSetEntry *filesystem_set_find(const char *name);
bool fs_in_group(const struct statfs *status, FileSystemSetIndex set);
CV_API_END
