#pragma once
// Configuration files from several directories: one for each name, the earliest directory wins, in order of
// names.
#include "fundamental/api.h"
#include "fundamental/flags.h"

enum ConfFilesFlags : unsigned {
    CONF_FILES_EXECUTABLE = 1u << 0,
    CONF_FILES_REGULAR = 1u << 1,
    CONF_FILES_DIRECTORY = 1u << 2,
    CONF_FILES_BASENAME = 1u << 3,      // names only
    CONF_FILES_FILTER_MASKED = 1u << 4, // an empty file or a link to /dev/null hides the name everywhere
};
CV_FLAGS(ConfFilesFlags);

CV_API_BEGIN
int conf_files_list_strv(char ***ret, const char *suffix, const char *root, ConfFilesFlags flags,
                         const char *const *directories);
int conf_files_list(char ***ret, const char *suffix, const char *root, ConfFilesFlags flags,
                    const char *directory);
int conf_files_list_nulstr(char ***ret, const char *suffix, const char *root, ConfFilesFlags flags,
                           const char *directories);
// Below a directory descriptor, to which the results are relative.
int conf_files_list_strv_at(char ***ret, const char *suffix, int root_fd, ConfFilesFlags flags,
                            const char *const *directories);
int conf_files_list_at(char ***ret, const char *suffix, int root_fd, ConfFilesFlags flags,
                       const char *directory);
int conf_files_list_nulstr_at(char ***ret, const char *suffix, int root_fd, ConfFilesFlags flags,
                              const char *directories);

int conf_files_list_dropins(char ***ret, const char *dropin_dirname, const char *root,
                            const char *const *directories);
// Puts one more file into a list where the same rules want it.
int conf_files_insert(char ***list, const char *root, char **directories, const char *path);
int conf_files_list_with_replacement(const char *root, char **config_directories, const char *replacement,
                                     char ***ret_files, char **ret_replacement_path);
CV_API_END
