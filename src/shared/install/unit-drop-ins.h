#pragma once
// Drop-in directories extend a unit without a change to its file: "foo.service.d" for the unit itself, others
// for its aliases, its template, the beginnings of its name ("foo-.service.d") and its whole type
// ("service.d").
#include "fundamental/api.h"

struct Set;

CV_API_BEGIN
// The files in all directories of the unit, in the order in which they apply. 1, or 0 with NULL when there is
// no such directory. With a cache of paths only the directories in it are looked at; they begin with the root
// directory.
int unit_file_find_dropin_paths(const char *root, char **lookup_path, Set *unit_path_cache,
                                const char *dir_suffix, const char *file_suffix, const char *name,
                                const Set *names, char ***ret);
// The same where many units are loaded. *folder_names becomes the names in the cache, which it points into:
// whoever changes the cache frees and clears it.
int unit_file_find_known_dropin_paths(char **lookup_path, Set *unit_path_cache, Set **folder_names,
                                      const char *dir_suffix, const char *file_suffix, const char *name,
                                      const Set *names, char ***ret);

// DIR/UNIT.d/LEVEL-NAME.conf
int drop_in_file(const char *dir, const char *unit, unsigned level, const char *name, char **ret_dir,
                 char **ret_file);
int write_drop_in(const char *dir, const char *unit, unsigned level, const char *name, const char *data);
int write_drop_in_format(const char *dir, const char *unit, unsigned level, const char *name,
                         const char *format, ...) __attribute__((format(printf, 5, 6)));
CV_API_END
