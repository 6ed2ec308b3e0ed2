#include "programs/executor/unit-directories.h"

#include "basic/files/directory-making.h"
#include "basic/files/making-and-removing.h"
#include "basic/files/ownership.h"
#include "basic/files/safe-lookup.h"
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

// The unit may have had an ordinary user until now, or the other way round.
static int move_from_other_place(const char *open_path, const char *private_path, bool is_private) {
    OwnedString name;
    const OwnedFd parent(TRY(open_parent_among_others(open_path, Out(name))));
    struct stat status;
    const bool exists = fstatat(parent.get(), name.get(), &status, AT_SYMLINK_NOFOLLOW) >= 0;
    if (!exists && errno != ENOENT)
        return -errno;
    if (is_private)
        return exists && S_ISDIR(status.st_mode)
                   ? checked(renameat(parent.get(), name.get(), AT_FDCWD, private_path))
                   : 0;
    if ((exists && !S_ISLNK(status.st_mode)) || access(private_path, F_OK) < 0)
        return 0;
    // Without the link, a former attempt ended half-way: a new directory would hide what the unit has.
    if (exists && unlinkat(parent.get(), name.get(), 0) < 0)
        return -errno;
    return checked(renameat(AT_FDCWD, private_path, parent.get(), name.get()));
}

// Whoever gets what a link of others leads to gets what isn't the unit's.
static int open_place(const char *path) {
    return open_among_others(path, O_RDONLY | O_DIRECTORY | O_CLOEXEC, 0);
}

static int make_place(const StartedCommand &c, int type, const ExecDirectoryItem &item) {
    const char *const prefix = c.params.prefix[type];
    const bool is_private = private_part(c, type);
    const OwnedString open_path = TRY_NEW(path_join(prefix, item.path)),
                      private_path = TRY_NEW(path_join(prefix, "private", item.path));
    if (is_private) {
        const OwnedString folder = TRY_NEW(path_join(prefix, "private"));
        TRY(mkdirat_safe_label(AT_FDCWD, folder.get(), 0700, 0, 0, MKDIR_FOLLOW_SYMLINK));
    }
    const char *const path = is_private ? private_path.get() : open_path.get();
    const bool moves_alone = !item.only_create; // else with the item that it lies in
    if (moves_alone) {
        TRY(mkdirat_parents_label(AT_FDCWD, open_path.get(), 0755));
        TRY(mkdirat_parents_label(AT_FDCWD, path, 0755));
        if (type != EXEC_DIRECTORY_CONFIGURATION)
            TRY(move_from_other_place(open_path.get(), private_path.get(), is_private));
    }
    int fd = open_place(path);
    if (fd == -ENOENT) {
        TRY(mkdirat_parents_label(AT_FDCWD, path, 0755));
        TRY(mkdirat_label(AT_FDCWD, path, c.context.directories[type].mode));
        fd = open_place(path);
    }
    OwnedFd place(TRY(fd));
    if (is_private && moves_alone)
        TRY(symlink_idempotent(path, open_path.get(), true));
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
