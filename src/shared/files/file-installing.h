#pragma once
// Moves a finished file or tree to its place, where nothing but the whole of it will ever be seen.
#include "fundamental/api.h"
#include "fundamental/flags.h"

enum InstallFileFlags : unsigned {
    INSTALL_FILE_REPLACE = 1u << 0,
    INSTALL_FILE_READ_ONLY = 1u << 1, // as far as the file system can
    INSTALL_FILE_SYNC = 1u << 2,
    INSTALL_FILE_SYNC_FULL = 1u << 3, // and its directory
    INSTALL_FILE_SYNC_FS = 1u << 4,
};
CV_FLAGS(InstallFileFlags);

CV_API_BEGIN
// Without a target name the source stays where it is.
int install_file(int source_atfd, const char *source_name, int target_atfd, const char *target_name,
                 InstallFileFlags flags);
int fs_make_very_read_only(int fd);
int unlinkat_maybe_dir(int dfd, const char *path);
CV_API_END
