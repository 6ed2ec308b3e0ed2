#include "programs/executor/unit-directories.h"

#include "basic/files/directory-entries.h"
#include "basic/files/directory-making.h"
#include "basic/files/file-kinds.h"
#include "basic/files/link-targets.h"
#include "basic/files/making-and-removing.h"
#include "basic/files/ownership.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/environment-block.h"
#include "basic/text/paths.h"
#include "core/execution/execution-queries.h"
#include "shared/files/tree-ownership.h"
#include "shared/labels/labelled-files.h"

#include <stdio.h>
#include <sys/stat.h>

static constexpr const char *variables[] = {"RUNTIME_DIRECTORY", "STATE_DIRECTORY", "CACHE_DIRECTORY",
                                            "LOGS_DIRECTORY",
                                            "CONFIGURATION_DIRECTORY"}; // also exit statuses
static_assert(ELEMENTSOF(variables) == _EXEC_DIRECTORY_TYPE_MAX);

// A number that another unit may get tomorrow must not open today's files: they lie where only root can
// enter.
static const char *private_part(const StartedCommand &c, int type) {
    return exec_directory_is_private(&c.context, static_cast<ExecDirectoryType>(type)) ? "private" : nullptr;
}

OwnedString directory_on_host(const StartedCommand &c, int type, const char *item) {
    return NEED_MEMORY(path_join(c.params.prefix[type], private_part(c, type), item));
}

OwnedString directory_for_unit(const StartedCommand &c, int type, const char *item) {
    return c.has_own_root() ? NEED_MEMORY(path_join(c.params.prefix[type], item))
                            : directory_on_host(c, type, item);
}

// ---- Moving between the places ----

// Two commands that start together do all of this at once: what one of them doesn't find any more, the other
// has moved, and what one is about to make may be there.
namespace {

// Both places of a directory, of which one holds the data.
struct Places {
    OwnedString open, closed;

    const char *data(bool is_private) const { return (is_private ? closed : open).get(); }
    int below(const char *name, Places *ret) const {
        ret->open = TRY_NEW(path_join(open.get(), name));
        ret->closed = TRY_NEW(path_join(closed.get(), name));
        return 0;
    }
    // The open place, which this entry stands for, is a link to the closed one.
    int is_linked(int folder, const char *entry) const {
        OwnedString target, own;
        TRY(readlinkat_malloc(folder, entry, Out(target)));
        TRY(path_make_relative_parent(open.get(), closed.get(), Out(own)));
        return streq(target.get(), own.get());
    }
};

} // namespace

// 1: it was there.
static int move(int from_folder, const char *from, int to_folder, const char *to) {
    if (renameat(from_folder, from, to_folder, to) >= 0)
        return 1;
    return IN_SET(errno, ENOENT, EISDIR) ? 0 : -errno; // the latter for the link that has taken its place
}

// Units whose directories lie in this one may have left a folder of links to them, which one link to the
// whole replaces.
static int remove_links(int parent, const char *name, const Places &places) {
    OwnedFd fd(openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    const OwnedDirectory folder(take_fdopendir(InOut(fd)));
    if (!folder)
        return -errno;
    for (const dirent *entry; errno = 0, (entry = readdir_no_dot(folder.get()));) {
        Places below;
        TRY(places.below(entry->d_name, &below));
        const int r = below.is_linked(dirfd(folder.get()), entry->d_name);
        if (r > 0)
            TRY(checked(unlinkat(dirfd(folder.get()), entry->d_name, 0)));
        else if (r != -EINVAL || remove_links(dirfd(folder.get()), entry->d_name, below) < 0)
            return -ENOTEMPTY;
    }
    return errno > 0 ? -errno : checked(unlinkat(parent, name, AT_REMOVEDIR));
}

static int close_away(int parent, const char *name, const Places &places) {
    struct stat status;
    if (fstatat(parent, name, &status, AT_SYMLINK_NOFOLLOW) < 0)
        return errno == ENOENT ? 0 : -errno;
    if (!S_ISDIR(status.st_mode))
        return 0;
    const int r = move(parent, name, AT_FDCWD, places.closed.get());
    return IN_SET(r, -ENOTEMPTY, -EEXIST) ? remove_links(parent, name, places) : r;
}

// The link goes first. When the move behind it fails, as it does for a file system of its own, it is tried
// again at each start: a new directory would hide what the unit has.
static int bring_back(int parent, const char *name, const Places &places) {
    const int r = places.is_linked(parent, name);
    if (IN_SET(r, 0, -EINVAL)) // a directory, or a link of the administrator's
        return 0;
    if (r < 0 && r != -ENOENT)
        return r;
    if (r > 0 && unlinkat(parent, name, 0) < 0 && !IN_SET(errno, ENOENT, EISDIR))
        return -errno;
    return move(AT_FDCWD, places.closed.get(), parent, name);
}

// The unit may have had an ordinary user until now, or the other way round.
static int move_from_other_place(const Places &places, bool is_private) {
    OwnedString name;
    const OwnedFd parent(TRY(open_parent_among_others(places.open.get(), Out(name))));
    return (is_private ? close_away : bring_back)(parent.get(), name.get(), places);
}

// ---- Making them ----

// Whoever gets what a link of others leads to gets what isn't the unit's.
static int open_place(const char *path) {
    return open_among_others(path, O_RDONLY | O_DIRECTORY | O_CLOEXEC, 0);
}

static int open_or_make(const char *path, mode_t mode) {
    const int fd = open_place(path);
    if (fd != -ENOENT)
        return fd;
    TRY(mkdirat_parents_label(AT_FDCWD, path, 0755));
    const int r = mkdirat_label(AT_FDCWD, path, mode);
    return r < 0 && r != -EEXIST ? r : open_place(path);
}

static int link_to(const Places &places) {
    const int r = symlink_idempotent(places.closed.get(), places.open.get(), true);
    // The folder around it may be such a link itself.
    return r == -EEXIST && inode_same_at(AT_FDCWD, places.open.get(), AT_FDCWD, places.closed.get(), 0) > 0
               ? 0
               : r;
}

static int make_place(const StartedCommand &c, int type, const ExecDirectoryItem &item) {
    const char *const prefix = c.params.prefix[type];
    const bool is_private = private_part(c, type);
    const OwnedString closed_folder = TRY_NEW(path_join(prefix, "private"));
    const Places places = {TRY_NEW(path_join(prefix, item.path)),
                           TRY_NEW(path_join(closed_folder.get(), item.path))};
    const char *const path = places.data(is_private);
    if (is_private) {
        TRY(mkdirat_parents_label(AT_FDCWD, closed_folder.get(), 0755)); // at the first boot there is nothing
        TRY(mkdirat_safe_label(AT_FDCWD, closed_folder.get(), 0700, 0, 0, MKDIR_FOLLOW_SYMLINK));
    }
    const bool moves_alone = !item.only_create; // else with the item that it lies in
    bool has_moved = false;
    if (moves_alone) {
        TRY(mkdirat_parents_label(AT_FDCWD, places.open.get(), 0755));
        TRY(mkdirat_parents_label(AT_FDCWD, path, 0755));
        if (type != EXEC_DIRECTORY_CONFIGURATION)
            has_moved = TRY(move_from_other_place(places, is_private)) > 0;
    }
    OwnedFd place(TRY(open_or_make(path, c.context.directories[type].mode)));
    if (is_private && moves_alone)
        TRY(link_to(places));
    // Another unit may get the number that this one had until now.
    if (has_moved && !is_private && !uid_is_valid(c.uid) && c.params.flags & EXEC_CHOWN_DIRECTORIES)
        TRY(fd_chown_recursive(place.get(), 0, 0, 07777));
    return place.release();
}

static int hand_over(const StartedCommand &c, int type, int place) {
    if (type == EXEC_DIRECTORY_CONFIGURATION)
        return 0; // services read it, and who else may do so is the administrator's choice
    const mode_t mode = c.context.directories[type].mode;
    if (!(c.params.flags & EXEC_CHOWN_DIRECTORIES))
        return checked(fchmod(place, mode));
    TRY(fd_chown_recursive(place, c.uid, c.gid, private_part(c, type) ? 01777 : 07777));
    return fchmod_and_chown(place, mode, c.uid, c.gid);
}

static int make_directory(const StartedCommand &c, int type, const ExecDirectoryItem &item) {
    const OwnedFd place(TRY(make_place(c, type, item)));
    TRY(hand_over(c, type, place.get()));
    const OwnedString path = TRY_NEW(path_join(c.params.prefix[type], item.path)); // also when it moves
    for (const char *name : each_string(item.symlinks)) {
        const OwnedString link = TRY_NEW(path_join(c.params.prefix[type], name));
        TRY(mkdirat_parents_label(AT_FDCWD, link.get(), 0755));
        TRY(symlink_idempotent(path.get(), link.get(), true));
    }
    return 0;
}

void make_unit_directories(const StartedCommand &c) {
    for (int type = 0; type < _EXEC_DIRECTORY_TYPE_MAX; type++) {
        const ExecDirectory &directory = c.context.directories[type];
        for (size_t i = 0; c.params.prefix && c.params.prefix[type] && i < directory.n_items; i++)
            NEED(variables[type], make_directory(c, type, directory.items[i]), "Failed to set up %s %s: %m",
                 exec_directory_type_to_string(static_cast<ExecDirectoryType>(type)),
                 directory.items[i].path);
    }
}

OwnedStrings directory_variables(const StartedCommand &c) {
    OwnedStrings result;
    for (int type = 0; type < _EXEC_DIRECTORY_TYPE_MAX; type++) {
        const ExecDirectory &directory = c.context.directories[type];
        OwnedStrings paths;
        for (size_t i = 0; c.params.prefix && c.params.prefix[type] && i < directory.n_items; i++)
            NEED("MEMORY",
                 strv_consume(InOut(paths), directory_for_unit(c, type, directory.items[i].path).release()),
                 "Out of memory.");
        if (!paths)
            continue;
        const OwnedString joined = NEED_MEMORY(OwnedString(strv_join_full(paths.get(), ":", nullptr, true)));
        NEED("MEMORY", strv_env_assign(InOut(result), variables[type], joined.get()), "Out of memory.");
    }
    return result;
}
