/*
 * Reads the directories of a search path and keeps, for each, the names of its entries and an
 * index from unit names to the symlinks that lead to them. Control goes from
 * SearchPathContents::read to read_directory, which sends ordinary links to add_unit_link and
 * folders such as "a.service.wants" to add_dependencies; both end in add_link. Trouble with one
 * link or dependency folder is noted or logged and doesn't stop the scan, but a lack of memory
 * does.
 */
#include "shared/install/search-path-contents.h"

#include "basic/collections/hash-containers.h"
#include "basic/files/directory-entries.h"
#include "basic/files/link-targets.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/units/unit-names.h"
#include "fundamental/result.h"
#include "shared/install/unit-enablement-internal.h"

// A null entry means either the end or an error, and only errno tells them apart, so it is cleared
// before each read. The end gives 0.
int next_visible_entry(DIR *directory, const struct dirent **ret) {
    do {
        errno = 0;
        *ret = readdir_ensure_type(directory);
        if (!*ret)
            return -errno;
    } while (hidden_or_backup_file((*ret)->d_name));
    return 1;
}

static UnitLink *free_links(UnitLink *link) {
    while (link) {
        UnitLink *next = link->next;
        free(link->unit);
        free(link->name);
        free(link);
        link = next;
    }
    return nullptr;
}

// Keys have no function that frees them: the key is the text of the first link in the list, which
// goes with the list.
static constexpr hash_ops link_hash_ops = typed_hash_ops<string_hash_func, strcmp, nullptr, free_links>;

static int add_link(UnitDirectory *directory, const char *unit, const char *name, LinkReason reason) {
    Owned<UnitLink, free_links> link(make_object(UnitLink{nullptr, strdup(unit), strdup(name), reason}));
    if (!link || !link->unit || !link->name)
        return -ENOMEM;
    // The first link must stay first because its unit is the map's key. Links that arrive as A, B
    // and C are therefore kept as A, C, B.
    if (UnitLink *first = hashmap_get<UnitLink>(directory->links, unit)) {
        link->next = first->next;
        first->next = link.release();
        return 0;
    }
    TRY(hashmap_ensure_put(&directory->links, &link_hash_ops, link->unit, link.get()));
    (void) link.release();
    return 0;
}

static int add_unit_link(UnitDirectory *directory, int fd, const char *name) {
    OwnedString target;
    const int r = readlinkat_malloc(fd, name, Out(target));
    if (r < 0) {
        if (r != -ENOENT && directory->unreadable_link == 0)
            directory->unreadable_link = r;
        return r == -ENOMEM ? r : 0;
    }
    const char *unit = last_path_component(target.get());
    if (streq(unit, name))
        return add_link(directory, unit, name, LINK_BY_BOTH);
    // If "alias.service" points to "/usr/lib/systemd/system/real.service", the link is filed under
    // "real.service" by target and under "alias.service" by name.
    TRY(add_link(directory, unit, name, LINK_BY_TARGET));
    return add_link(directory, name, name, LINK_BY_NAME);
}

static int add_dependency(UnitDirectory *directory, const char *name) {
    TRY(add_link(directory, name, name, LINK_BY_TARGET));
    OwnedString template_name;
    const int r = strchr(name, '@') ? unit_name_template(name, Out(template_name)) : -EINVAL;
    if (r < 0)
        return r == -EINVAL ? 0 : r;
    return streq(template_name.get(), name) ? 0
                                            : add_link(directory, template_name.get(), name, LINK_BY_TARGET);
}

bool holds_dependencies(const struct dirent *entry) {
    const char *suffix = strrchr(entry->d_name, '.');
    return IN_SET(entry->d_type, DT_DIR, DT_LNK) && suffix &&
           streq_any(suffix, ".wants", ".requires", ".upholds");
}

static int add_dependencies(UnitDirectory *directory, const char *root_dir, const char *name) {
    const OwnedString path = TRY_NEW(path_join(directory->path, name));
    OwnedDirectory dependencies;
    int r = chase_and_opendir(path.get(), root_dir, ChaseFlags{}, nullptr, Out(dependencies));
    if (IN_SET(r, -ENOMEM, -ENOENT, -ENOTDIR))
        return r == -ENOMEM ? r : 0;
    if (r < 0) {
        (void) log_error_errno(r, "Failed to open directory \"%s\" while scanning for symlinks, ignoring: %m",
                               path.get());
        return 0;
    }
    const struct dirent *entry;
    while ((r = next_visible_entry(dependencies.get(), &entry)) > 0)
        if (entry->d_type == DT_LNK)
            TRY(add_dependency(directory, entry->d_name));
    if (r < 0)
        (void) log_debug_errno(r, "Failed to look up symlinks in \"%s\": %m", path.get());
    return 0;
}

static int read_directory(UnitDirectory *directory, const char *root_dir) {
    OwnedDirectory stream;
    const int r = chase_and_opendir(directory->path, root_dir, ChaseFlags{}, nullptr, Out(stream));
    if (r < 0) {
        // Without permission to list, the contents are unknown rather than empty, and may_have
        // then answers true for any name.
        directory->unlisted = r == -EACCES;
        return IN_SET(r, -ENOENT, -ENOTDIR, -EACCES) ? 0 : r;
    }
    for (;;) {
        errno = 0;
        const struct dirent *entry = readdir_ensure_type(stream.get());
        if (!entry)
            return -errno;
        // Recorded before the filter, so that may_have knows hidden and backup files too.
        TRY(set_put_strdup(&directory->names, entry->d_name));
        if (hidden_or_backup_file(entry->d_name))
            continue;
        // Tested before the plain link, since a dependency folder may itself be a symlink.
        if (holds_dependencies(entry))
            TRY(add_dependencies(directory, root_dir, entry->d_name));
        else if (entry->d_type == DT_LNK)
            TRY(add_unit_link(directory, dirfd(stream.get()), entry->d_name));
    }
}

bool UnitDirectory::may_have(const char *name) const { return unlisted || set_contains(names, name); }

int SearchPathContents::read(const LookupPaths *paths) {
    directories_ = TRY_NEW(allocate_zeroed<UnitDirectory>(strv_length(paths->search_path)));
    for (const char *path : each_string(paths->search_path)) {
        directories_[n_].path = path;
        // n_ grows before the result is checked, so the destructor also frees a directory that was
        // read only in part.
        TRY(read_directory(&directories_[n_++], paths->root_dir));
    }
    return 0;
}

SearchPathContents::~SearchPathContents() {
    for (const UnitDirectory &directory : *this) {
        set_free(directory.names);
        hashmap_free(directory.links);
    }
    free(directories_);
}
