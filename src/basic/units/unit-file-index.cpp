/*
 * Reads the directories of the unit search path into two maps and answers questions about unit
 * names from them. unit_file_build_name_map() lets an Index fill ids, where the first directory
 * with a name wins, and then turn it round into names by following each entry with
 * unit_ids_map_get(). unit_file_find_fragment() combines both maps, so they must come from the
 * same build. The link functions decide whether a symlink is an alias or a unit file kept
 * elsewhere, and the index relies on them for each link it meets.
 */
#include "basic/units/unit-file-index.h"

#include "basic/collections/hash-containers.h"
#include "basic/files/directory-entries.h"
#include "basic/files/file-kinds.h"
#include "basic/files/link-targets.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/system/system-facts.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector-maps.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "basic/units/unit-names.h"
#include "basic/units/unit-search-paths.h"
#include "fundamental/result.h"

#include <endian.h>
#include <fcntl.h>
#include <initializer_list>
#include <limits.h>
#include <sys/stat.h>

// Seven aliases in a row and then the file still work, as the eighth lookup finds the path. The
// limit also ends circles such as a → b → a.
static constexpr unsigned most_lookups = 8; // of aliases that follow each other

// Both codes mean that there is no file, which the callers accept; others, such as -ELOOP, they
// pass on as errors.
static bool is_missing(int r) { return r == -ENOENT || r == -ENXIO; }
static const char *arrow() { return special_glyph(GLYPH_RIGHT); }

// Links

int unit_validate_alias_symlink_or_warn(int log_level, const char *filename, const char *target) {
    // Only the last components are compared, so the directories play no part here. Refusals over
    // the link's own type give -EINVAL, those over its target -EXDEV, and a link to its own name
    // -ELOOP.
    check(filename && target);
    const char *source = last_path_component(filename), *destination = last_path_component(target);
    OwnedString source_instance, destination_instance;
    const int source_kind = unit_name_to_instance(source, Out(source_instance));
    if (source_kind < 0)
        return log_full_errno(log_level, source_kind, "%s: not a valid unit name \"%s\": %m", filename,
                              source);
    const UnitType type = unit_name_to_type(source);
    if (!unit_type_may_alias(type))
        return log_full_errno(log_level, synthetic_errno(EINVAL),
                              "%s: symlinks are not allowed for units of this type, rejecting.", filename);
    if (source_kind != UNIT_NAME_PLAIN && !unit_type_may_template(type))
        return log_full_errno(log_level, synthetic_errno(EINVAL),
                              "%s: templates not allowed for %s units, rejecting.", filename,
                              unit_type_to_string(type));

    // A link to a file of the same name in another directory ends here too. It is logged at debug
    // level whatever log_level says.
    if (streq(source, destination))
        return log_debug_errno(synthetic_errno(ELOOP), "%s: unit self-alias: %s → %s, ignoring.", filename,
                               source, destination);
    const int destination_kind = unit_name_to_instance(destination, Out(destination_instance));
    if (destination_kind < 0)
        return log_full_errno(
            log_level, destination_kind == -EINVAL ? synthetic_errno(EXDEV) : destination_kind,
            "%s points to \"%s\" which is not a valid unit name: %m", filename, destination);
    if (source_kind != destination_kind &&
        !(source_kind == UNIT_NAME_INSTANCE && destination_kind == UNIT_NAME_TEMPLATE))
        return log_full_errno(log_level, synthetic_errno(EXDEV),
                              "%s: symlink target name type \"%s\" does not match source, rejecting.",
                              filename, destination);
    if (destination_kind == UNIT_NAME_INSTANCE && !streq(source_instance.get(), destination_instance.get()))
        return log_full_errno(log_level, synthetic_errno(EXDEV),
                              "%s: unit symlink target \"%s\" instance name doesn't match, rejecting.",
                              filename, destination);
    if (unit_name_to_type(destination) != type)
        return log_full_errno(log_level, synthetic_errno(EXDEV),
                              "%s: symlink target \"%s\" has incompatible suffix, rejecting.", filename,
                              destination);
    return 0;
}

// Works with a directory that the caller has open, or, when dir is NULL, with a full path in
// filename that is split up here. Just one step of a chain of links is followed. Result 0 gives
// the target's name and 1 the link's own path, or the resolved target in both cases if
// resolve_destination_target is set.
int unit_file_resolve_symlink(const char *root_dir, char **search_path, const char *dir, int dir_fd,
                              const char *filename, bool resolve_destination_target, char **ret_destination) {
    check(filename && ret_destination);
    OwnedString target, own_dir, own_name, real_dir; // the directory may itself be a link
    OwnedFd own_fd;
    int r = 0;
    if (!dir) {
        TRY(path_extract_directory(filename, Out(own_dir)));
        if (TRY(path_extract_filename(filename, Out(own_name))) == O_DIRECTORY)
            return log_warning_errno(synthetic_errno(EISDIR),
                                     "Unexpected path to a directory \"%s\", refusing.", filename);
        // From here dir and filename point into own_dir and own_name, and dir_fd belongs to
        // own_fd; all of them live until the return.
        dir = own_dir.get();
        filename = own_name.get();
        r = chase(dir, root_dir, ChaseFlags{}, Out(real_dir), Out(own_fd));
        dir_fd = own_fd.get();
    }
    // A failure to open the directory skips this and shares the warning below.
    if (r >= 0)
        r = readlinkat_malloc(dir_fd, filename, Out(target));
    if (r < 0)
        return log_warning_errno(r, "Failed to read symlink %s/%s: %m", dir, filename);

    // An absolute target counts from the root directory: with root "/mnt", "/etc/a.service"
    // becomes "/mnt/etc/a.service". A relative one starts at the link's directory.
    OwnedString absolute = TRY_NEW(path_join(path_is_absolute(target.get()) ? root_dir : dir, target.get()));
    OwnedString simple;
    // The last component isn't followed, so a target that is itself an alias keeps its name and
    // gets its own entry in the index. A target that doesn't exist is no error either.
    r = chase(absolute.get(), root_dir, CHASE_NOFOLLOW_FINAL | CHASE_NONEXISTENT, Out(simple), nullptr);
    if (r < 0)
        return log_warning_errno(r, "Failed to resolve symlink %s/%s pointing to %s: %m", dir, filename,
                                 absolute.get());

    for (const char *directory : each_string(search_path)) {
        const char *inside = path_startswith(simple.get(), directory);
        // When dir is a link itself, the resolved target starts with the real directory and would
        // match no entry of the search path. real_dir is set only when the directory was opened
        // here.
        if (!inside && real_dir && path_equal(directory, dir))
            inside = path_startswith(simple.get(), real_dir.get());
        if (!inside)
            continue;
        OwnedString name;
        TRY(path_extract_filename(simple.get(), Out(name)));
        // A target within the search path that fails the check gives an error; it never falls
        // through to being a linked unit file.
        TRY(unit_validate_alias_symlink_or_warn(LOG_NOTICE, filename, simple.get()));
        // inside is the rest of the path after the directory: "sub/a.service" has a slash and so
        // lies in a subdirectory, "a.service" doesn't.
        if (strchr(inside, '/'))
            log_warning("Suspicious symlink %s/%s %s %s, treating as alias.", dir, filename, arrow(),
                        simple.get());
        *ret_destination = resolve_destination_target ? simple.release() : name.release();
        return 0;
    }

    log_debug("Linked unit file: %s/%s %s %s", dir, filename, arrow(), simple.get());
    if (!resolve_destination_target)
        simple = TRY_NEW(path_join(dir, filename));
    *ret_destination = simple.release();
    return 1;
}

int unit_symlink_name_compatible(const char *symlink, const char *target, bool instance_propagation) {
    check(symlink && target);
    if (streq(symlink, target) && unit_name_is_valid(symlink, UNIT_NAME_PLAIN | UNIT_NAME_INSTANCE))
        return 1;
    OwnedString symlink_template;
    const int r = unit_name_template(symlink, Out(symlink_template));
    // A plain name has no template, so the answer is no rather than an error.
    if (r < 0)
        return r == -EINVAL ? 0 : r;
    // The template itself enables instances only when one is given along with it.
    return streq(symlink_template.get(), target) &&
           (instance_propagation || unit_name_is_valid(symlink, UNIT_NAME_INSTANCE));
}

// The index

bool lookup_paths_timestamp_hash_same(const LookupPaths *paths, uint64_t timestamp_hash, uint64_t *ret_new) {
    // Hashes the modification times of the directories, which change when entries are added,
    // removed or renamed, but not when a file is edited in place. The new hash is handed out
    // whether or not it differs.
    check(paths);
    static constexpr uint8_t key[16] = {0x8e, 0x41, 0x1b, 0xc9, 0x57, 0xf2, 0x60, 0x3d,
                                        0xa4, 0x0f, 0x92, 0xe8, 0x25, 0x7b, 0xd6, 0x13};
    SiphashState state;
    siphash24_init(&state, key);
    for (const char *directory : each_string(paths->search_path)) {
        // Whoever writes to these loads the units anew anyway.
        if (streq_any(directory, paths->generator, paths->generator_early, paths->generator_late,
                      paths->transient, paths->persistent_control, paths->runtime_control))
            continue;
        struct stat status;
        if (stat(directory, &status) < 0) {
            // A missing directory adds nothing to the hash, so its later appearance changes the
            // result.
            if (errno != ENOENT)
                log_debug_errno(errno, "Failed to stat %s, ignoring: %m", directory);
            continue;
        }
        // A fixed byte order gives the same hash for the same times on every machine.
        siphash24_compress_value(htole64(timespec_load(&status.st_mtim)), &state);
    }
    const uint64_t updated = siphash24_finalize(&state);
    if (ret_new)
        *ret_new = updated;
    if (updated != timestamp_hash)
        log_debug("Modification times have changed, need to update cache.");
    return updated == timestamp_hash;
}

// Whether a directory may hold drop-ins or dependencies: "foo.service.wants", "service.d".
static bool directory_name_is_valid(const char *name) {
    char unit[NAME_MAX + 1];
    for (const char *suffix : {".wants", ".requires", ".upholds", ".d"})
        if (const char *end = endswith(name, suffix)) {
            // "foo.service.wants" leaves "foo.service", a unit name, and "service.d" leaves
            // "service", a unit type. "foo.d" leaves "foo", which is neither, so it is refused.
            strnscpy_full(unit, sizeof unit, name, static_cast<size_t>(end - name), nullptr);
            if (unit_name_is_valid(unit, UNIT_NAME_ANY) || unit_type_from_string(unit) >= 0)
                return true;
        }
    return false;
}

namespace {

// What one reading of the search path finds.
class Index {
public:
    // Keeps pointers into paths without copying, so paths must outlive the index.
    explicit Index(const LookupPaths *paths, bool with_path_cache)
        : root_(paths->root_dir), search_path_(paths->search_path), with_path_cache_(with_path_cache) {}

    // The order matters: read_directory() needs the expanded path to recognise aliases, and
    // collect_names() needs ids complete, because an alias may point to a file in a later
    // directory. The original search path is read, not the expanded one, so that a link's target
    // isn't read a second time.
    int build() {
        TRY(expand_search_path());
        for (const char *directory : each_string(search_path_))
            TRY(read_directory(directory));
        return collect_names();
    }

    OwnedHashmap ids, names;
    OwnedSet path_cache;

private:
    int expand_search_path();
    int read_directory(const char *directory);
    int add_entry(const char *directory, int dir_fd, const struct dirent *entry);
    int add_unit(const char *name, OwnedString definition, bool masked);
    int collect_names();
    int leads_to_directory(const char *directory, int dir_fd, const char *name) const;

    const char *root_;
    strv search_path_;
    bool with_path_cache_;
    OwnedStrings expanded_; // the search path, and where its links lead to
    OwnedSet masked_;       // definitions that say that there is no such unit; the texts lie in ids
};

// Link targets are compared in resolved form. If "/lib" leads to "/usr/lib", a target below
// "/usr/lib" must still count as inside "/lib", so both spellings go into the list.
int Index::expand_search_path() {
    for (const char *directory : each_string(search_path_)) {
        TRY(strv_extend(InOut(expanded_), directory));
        OwnedString resolved;
        const int r = chase(directory, nullptr, ChaseFlags{}, Out(resolved), nullptr);
        // Only lack of memory stops the build; a directory that can't be resolved stays in the
        // list under its own name.
        if (r == -ENOMEM)
            return r;
        if (r < 0 && r != -ENOENT)
            log_warning_errno(r, "Failed to resolve symlink %s, ignoring: %m", directory);
        if (r >= 0 && !strv_contains(expanded_.get(), resolved.get()))
            TRY(strv_take(InOut(expanded_), static_cast<OwnedString &&>(resolved)));
    }
    return 0;
}

int Index::read_directory(const char *directory) {
    const OwnedDirectory stream(opendir(directory));
    if (!stream) {
        // A missing directory is normal and passes in silence. Other failures are logged and cost
        // only this directory, but lack of memory ends the build.
        if (IN_SET(errno, ENOENT, ENOMEM))
            return errno == ENOENT ? 0 : -ENOMEM;
        log_warning_errno(errno, "Failed to open \"%s\", ignoring: %m", directory);
        return 0;
    }
    while (const struct dirent *entry = readdir_no_dot(stream.get()))
        TRY(add_entry(directory, dirfd(stream.get()), entry));
    // NULL from the loop means the end or an error, and errno tells which. Entries found before an
    // error are kept.
    if (errno)
        log_warning_errno(errno, "Failed to read \"%s\", ignoring: %m", directory);
    return 0;
}

// 1 or 0.
int Index::leads_to_directory(const char *directory, int dir_fd, const char *name) const {
    OwnedString target;
    int r = readlinkat_malloc(dir_fd, name, Out(target));
    if (r < 0 && r != -ENOMEM) {
        log_warning_errno(r, "Failed to read symlink %s/%s, ignoring: %m", directory, name);
        return 0;
    }
    TRY(r);
    const OwnedString path = TRY_NEW(path_join(directory, name));
    struct stat status;
    // The link is followed within the root directory; a plain stat() would take an absolute target
    // from the running system's root. A dangling link gives 0, and only lack of memory is reported
    // as an error.
    r = chase_and_stat(path.get(), root_, ChaseFlags{}, nullptr, &status);
    return r == -ENOMEM ? r : r >= 0 && S_ISDIR(status.st_mode);
}

int Index::add_entry(const char *directory, int dir_fd, const struct dirent *entry) {
    const char *name = entry->d_name;
    const bool is_unit = IN_SET(entry->d_type, DT_REG, DT_LNK) && unit_name_is_valid(name, UNIT_NAME_ANY);
    if (!is_unit) {
        // What isn't a unit file matters only to the path cache. The tests on type and name come
        // first, since following a link costs system calls.
        if (!with_path_cache_ || !IN_SET(entry->d_type, DT_DIR, DT_LNK) || !directory_name_is_valid(name) ||
            (entry->d_type == DT_LNK && !TRY(leads_to_directory(directory, dir_fd, name))))
            return 0;
    }

    OwnedString path = TRY_NEW(strjoin(directory, "/", name));
    if (with_path_cache_) {
        // A unit's path is still needed as its definition, so the cache gets a copy; for a
        // directory the cache is the last user and takes the string itself.
        OwnedString copy = is_unit ? TRY_NEW(copy_text(path.get())) : static_cast<OwnedString &&>(path);
        TRY(set_ensure_consume(InOut(path_cache), &string_hash_ops_free, copy.release()));
    }
    // The first directory wins: a name found earlier hides later ones, though their paths are in
    // the cache by now. A link that was refused left no entry, so a later directory can still
    // supply that name.
    if (!is_unit || hashmap_contains(ids.get(), name))
        return 0;

    if (entry->d_type == DT_REG) {
        struct stat status;
        // A file that is empty, or can't be examined, marks the unit as masked.
        const bool masked = fstatat(dir_fd, name, &status, AT_SYMLINK_NOFOLLOW) < 0 || null_or_empty(&status);
        log_debug("unit_file_build_name_map: normal unit file: %s", path.get());
        return add_unit(name, static_cast<OwnedString &&>(path), masked);
    }
    OwnedString destination;
    const int r =
        unit_file_resolve_symlink(root_, expanded_.get(), directory, dir_fd, name, false, Out(destination));
    // Only a link that leaves the search path can mask, such as one to /dev/null. Any failure of
    // this test except lack of memory counts as masked too.
    const int masked = r > 0 ? null_or_empty_path_with_root(path.get(), root_) : 0;
    if (r == -ENOMEM || masked == -ENOMEM)
        return -ENOMEM;
    // A refused link is skipped without failing the build.
    return r < 0 ? 0 : add_unit(name, static_cast<OwnedString &&>(destination), masked != 0);
}

int Index::add_unit(const char *name, OwnedString definition, bool masked) {
    OwnedString key = TRY_NEW(copy_text(name));
    // The map owns key and definition only once this has succeeded; until then a return frees
    // both.
    int r = hashmap_ensure_put(InOut(ids), &string_hash_ops_free_free, key.get(), definition.get());
    if (r < 0)
        return log_warning_errno(r, "Failed to add entry to hashmap (%s%s%s): %m", name, arrow(),
                                 definition.get());
    (void) key.release();
    const char *stored = definition.release();
    // The set compares addresses, not texts. That works because unit_ids_map_get() hands back the
    // very pointer stored in ids.
    return masked ? set_ensure_put(InOut(masked_), &trivial_hash_ops, stored) : 0;
}

// Each name that leads to a file goes into the list of that file. With a.service as a file and
// b.service as its alias, the list of "a.service" holds both names, its own included.
int Index::collect_names() {
    for (const auto &[name, definition] : entries<const char, const char>(ids)) {
        const char *path;
        int r = unit_ids_map_get(ids.get(), name, &path);
        if (r == -ENOMEM)
            return r;
        // Aliases that lead nowhere or in circles get no entry, nor do masked units, which stay in
        // ids all the same.
        if (r < 0 || set_contains(masked_.get(), path))
            continue;
        const char *defining_name = last_path_component(path);

        // An instance that is an alias of a template stands for that template's instance.
        OwnedString instance, instance_name;
        if (!streq(name, defining_name) && unit_name_is_valid(defining_name, UNIT_NAME_TEMPLATE)) {
            r = unit_name_to_instance(name, Out(instance));
            if (r < 0)
                return log_error_errno(r, "Failed to extract instance part from %s: %m", name);
            if (r == UNIT_NAME_INSTANCE) {
                r = unit_name_replace_instance(defining_name, instance.get(), Out(instance_name));
                if (r == -ENOMEM)
                    return r;
                if (r < 0) {
                    log_debug_errno(r, "Failed to build alias name (%s + %s), ignoring: %m", defining_name,
                                    instance.get());
                    continue;
                }
                // defining_name now points into instance_name, which is therefore declared outside
                // this block.
                defining_name = instance_name.get();
            }
        }
        r = string_strv_put(InOut(names), defining_name, name);
        if (r < 0)
            return log_warning_errno(r, "Failed to add entry to hashmap (%s%s%s): %m", defining_name, arrow(),
                                     name);
    }
    return 0;
}

} // namespace

int unit_file_build_name_map(const LookupPaths *paths, uint64_t *timestamp_hash, Hashmap **unit_ids_map,
                             Hashmap **unit_names_map, Set **path_cache) {
    check(paths && unit_ids_map && unit_names_map);
    // Taken before the directories are read: a change meanwhile shows up next time.
    uint64_t updated_hash = 0;
    // When nothing has changed, the maps and the cache stay as they are.
    if (timestamp_hash && lookup_paths_timestamp_hash_same(paths, *timestamp_hash, &updated_hash))
        return 0;

    // Everything is built on the side, so a failure leaves the caller's maps, cache and hash
    // untouched.
    Index index(paths, path_cache);
    TRY(index.build());

    if (timestamp_hash)
        *timestamp_hash = updated_hash;
    // The old maps go away here, and with them each path that a lookup found in them.
    hashmap_free(*unit_ids_map);
    hashmap_free(*unit_names_map);
    *unit_ids_map = index.ids.release();
    *unit_names_map = index.names.release();
    if (path_cache) {
        set_free(*path_cache);
        *path_cache = index.path_cache.release();
    }
    return 1;
}

// Looking units up

int unit_ids_map_get(Hashmap *unit_ids_map, const char *name, const char **ret_fragment_path) {
    check(name && ret_fragment_path);
    for (unsigned lookups = 0; lookups < most_lookups; lookups++) {
        const char *definition = hashmap_get<const char>(unit_ids_map, name);
        // A first miss isn't tried with the template; find_definition() does that for callers who
        // want it.
        if (!definition && lookups == 0)
            return -ENOENT;
        if (!definition) {
            // An alias of an instance that has no file of its own.
            OwnedString template_name;
            const int r = unit_name_template(name, Out(template_name));
            if (r == -EINVAL)
                return -ENXIO;
            if (r < 0)
                return log_error_errno(r, "Failed to determine template name for %s: %m", name);
            definition = hashmap_get<const char>(unit_ids_map, template_name.get());
            if (!definition)
                return -ENXIO;
        }
        // Definitions are of two sorts: an absolute path ends the search, anything else is the
        // next name to look up.
        if (path_is_absolute(definition)) {
            *ret_fragment_path = definition;
            return 0;
        }
        name = definition;
    }
    return -ELOOP;
}

namespace {

// Collects all names of one unit.
struct NameCollector {
    // The pointers are borrowed from the caller, and only found is owned. instance matters only
    // when kind is an instance.
    Hashmap *ids, *names;
    const char *unit_name;
    int kind;
    const char *instance;
    OwnedSet found;

    int add(const char *name) {
        // The same name may come up more than once; the set keeps one, and the alias is logged
        // just the first time.
        const int r = TRY(set_put_strdup(InOut(found), name));
        if (r > 0 && !streq(name, unit_name))
            log_debug("Unit %s has alias %s.", unit_name, name);
        return 0;
    }

    // An instance may have a file of its own, and then it isn't an alias.
    int add_instance_of(const char *alias, const char *fragment_name) {
        OwnedString name;
        int r = unit_name_replace_instance(alias, instance, Out(name));
        if (r < 0)
            return log_debug_errno(r, "Cannot build instance name %s + %s: %m", alias, instance);
        const char *fragment;
        r = unit_ids_map_get(ids, name.get(), &fragment);
        if (r < 0 && !is_missing(r))
            return log_debug_errno(r, "Cannot find instance fragment %s: %m", name.get());
        if (r >= 0 && !streq(last_path_component(fragment), fragment_name)) {
            log_debug("Instance %s has fragment %s and is not an alias of %s.", name.get(), fragment,
                      unit_name);
            return 0;
        }
        return add(name.get());
    }

    // fragment_name may be NULL for the unit's own name: a link from a template to an instance is
    // refused, so the list of an instance holds no templates that would need it.
    int add_with_aliases(const char *name, const char *fragment_name) {
        if (kind != UNIT_NAME_TEMPLATE)
            TRY(add(name));
        for (const char *alias : each_string(hashmap_get<char *>(names, name)))
            TRY(kind == UNIT_NAME_INSTANCE && unit_name_is_valid(alias, UNIT_NAME_TEMPLATE)
                    ? add_instance_of(alias, fragment_name)
                    : add(alias));
        return 0;
    }
};

} // namespace

// The definition of a unit or else of its template; NULL when there is none.
static int find_definition(Hashmap *ids, const char *unit_name, int kind, const char **ret) {
    *ret = nullptr;
    int r = unit_ids_map_get(ids, unit_name, ret);
    if (r < 0 && !is_missing(r))
        return log_debug_errno(r, "Cannot load unit %s: %m", unit_name);
    // A file of the instance's own comes before that of its template. *ret is still NULL after a
    // miss, as the lookup writes it only on success.
    if (*ret || kind != UNIT_NAME_INSTANCE)
        return 0;

    OwnedString template_name;
    r = unit_name_template(unit_name, Out(template_name));
    if (r < 0)
        return log_debug_errno(r, "Failed to determine template name: %m");
    r = unit_ids_map_get(ids, template_name.get(), ret);
    if (r < 0 && !is_missing(r))
        return log_debug_errno(r, "Cannot load template %s: %m", template_name.get());
    return 0;
}

// Names are gathered in two rounds, first for the name asked for, then for the file that defines
// it. If b.service is an alias of a.service, the first round finds just "b.service", and the list
// of "a.service" supplies the rest.
int unit_file_find_fragment(Hashmap *unit_ids_map, Hashmap *unit_names_map, const char *unit_name,
                            const char **ret_fragment_path, Set **ret_names) {
    check(unit_name && ret_fragment_path);
    OwnedString instance;
    const int kind = TRY(unit_name_to_instance(unit_name, Out(instance)));
    NameCollector collector{unit_ids_map, unit_names_map, unit_name, kind, instance.get(), {}};
    if (ret_names)
        TRY(collector.add_with_aliases(unit_name, nullptr));

    const char *fragment;
    TRY(find_definition(unit_ids_map, unit_name, kind, &fragment));
    // Without a file the unit's own name stands in, and that skips the second round.
    const char *fragment_name = fragment ? last_path_component(fragment) : unit_name;
    if (ret_names && !streq(fragment_name, unit_name))
        TRY(collector.add_with_aliases(fragment_name, fragment_name));

    *ret_fragment_path = fragment;
    // Until here the collector owns the set, so an error on the way frees it.
    if (ret_names)
        *ret_names = collector.found.release();
    return 0;
}

// The result is a string constant and must not be freed. NULL means that the word names no run
// level here.
const char *runlevel_to_target(const char *word) {
    struct Entry {
        const char *word, *target;
        // Entries without this mark count only in the booted system, so "rd.3" finds nothing in
        // the initrd.
        bool in_initrd = false;
    };
    static constexpr Entry targets[] = {
        {"emergency", "emergency.target", true},
        {"-b", "emergency.target"},
        {"rescue", "rescue.target", true},
        {"single", "rescue.target"},
        {"-s", "rescue.target"},
        {"s", "rescue.target"},
        {"S", "rescue.target"},
        {"1", "rescue.target"},
        {"2", "multi-user.target"},
        {"3", "multi-user.target"},
        {"4", "multi-user.target"},
        {"5", "graphical.target"},
    };
    const bool initrd = in_initrd();
    // In the initrd only words with the prefix count: "rd.rescue" becomes "rescue" and matches,
    // while plain "rescue" becomes NULL and is left for the booted system, where in turn
    // "rd.rescue" matches no entry.
    if (word && initrd)
        word = startswith(word, "rd.");
    if (word)
        for (const Entry &entry : targets)
            if (streq(word, entry.word) && (entry.in_initrd || !initrd))
                return entry.target;
    return nullptr;
}
