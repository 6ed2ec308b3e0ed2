#pragma once
// An index of all unit files and the links between them, so that loading a unit doesn't search every
// directory.
#include "fundamental/api.h"

#include <stdint.h>

struct Hashmap;
struct LookupPaths;
struct Set;

CV_API_BEGIN
// ids: from each file name to its path, or to the name that it is an alias of. names: from the name of each
// defining file to all names that lead to it. path_cache: every unit file and every directory with drop-ins
// or dependencies. 1: the maps were read anew, 0: no directory changed since the hash was taken. Without a
// hash they are always read.
int unit_file_build_name_map(const LookupPaths *paths, uint64_t *timestamp_hash, Hashmap **unit_ids_map,
                             Hashmap **unit_names_map, Set **path_cache);
bool lookup_paths_timestamp_hash_same(const LookupPaths *paths, uint64_t timestamp_hash, uint64_t *ret_new);

// Paths that these find lie in the map and last as long as it does.
// -ENOENT: no such name, -ENXIO: an alias of nothing, -ELOOP: too many aliases.
int unit_ids_map_get(Hashmap *unit_ids_map, const char *name, const char **ret_fragment_path);
// A unit without a file gets NULL. The set of all its names is new, and may be left out.
int unit_file_find_fragment(Hashmap *unit_ids_map, Hashmap *unit_names_map, const char *unit_name,
                            const char **ret_fragment_path, Set **ret_names);

// 0: an alias of another unit file, 1: the unit's own file, linked from elsewhere or masked.
int unit_file_resolve_symlink(const char *root_dir, char **search_path, const char *dir, int dir_fd,
                              const char *filename, bool resolve_destination_target, char **ret_destination);
int unit_validate_alias_symlink_or_warn(int log_level, const char *filename, const char *target);
// 1 when a link of this name may enable a unit file of that name.
int unit_symlink_name_compatible(const char *symlink, const char *target, bool instance_propagation);

// What the kernel command line calls a run level.
const char *runlevel_to_target(const char *word);
CV_API_END
