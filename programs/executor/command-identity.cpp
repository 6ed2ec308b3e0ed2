#include "programs/executor/command-identity.h"

#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "programs/executor/unit-directories.h"

#include <grp.h>
#include <string.h>
#include <sys/socket.h>
#include <sys/uio.h>

static char *copy_or_null(const char *text) {
    return text ? NEED_MEMORY(OwnedString(strdup(text))).release() : nullptr;
}

// Directories that stayed from the last run keep their owner's number in use.
static OwnedStrings owned_directories(const StartedCommand &c) {
    OwnedStrings paths;
    for (int type = 0; type < _EXEC_DIRECTORY_TYPE_MAX; type++) {
        const ExecDirectory &directory = c.context.directories[type];
        if (type == EXEC_DIRECTORY_CONFIGURATION || !c.params.prefix || !c.params.prefix[type])
            continue;
        for (size_t i = 0; i < directory.n_items; i++)
            NEED("MEMORY",
                 strv_consume(InOut(paths), directory_on_host(c, type, directory.items[i].path).release()),
                 "Out of memory.");
    }
    return paths;
}

static void find_dynamic_user(StartedCommand &c) {
    const OwnedStrings paths = owned_directories(c);
    NEED("USER", dynamic_creds_realize(&c.dynamic, paths.get(), &c.uid, &c.gid),
         "Failed to update dynamic user credentials: %m");
    if (!uid_is_valid(c.uid) || !gid_is_valid(c.gid))
        NEED("USER", -ESRCH, "UID or GID validation failed for the dynamic user: %m");
    c.user_name = copy_or_null(c.dynamic.user ? c.dynamic.user->name : nullptr);
    c.home = copy_or_null("/");
}

// A command that doesn't change its user may be there to make the user or the groups.
static bool is_made_later(const StartedCommand &c, int error) { return error == -ESRCH && !c.changes_user(); }

// Of the manager's own user only the texts are of interest, and seldom.
static void find_static_user(StartedCommand &c) {
    const ExecContext &x = c.context;
    if (x.user || x.working_directory_home || x.set_login_environment > 0 || x.pam_name) {
        const OwnedString own = NEED_MEMORY(format_text("%u", getuid()));
        const char *name = x.user ?: own.get(), *home, *shell;
        uid_t uid;
        gid_t gid;
        const int r = get_user_creds(&name, &uid, &gid, &home, &shell, USER_CREDS_CLEAN);
        if (is_made_later(c, r))
            return;
        NEED("USER", r, "Failed to determine credentials of user %s: %m", x.user ?: own.get());
        c.user_name = copy_or_null(name);
        c.home = copy_or_null(home);
        c.shell = copy_or_null(shell);
        if (x.user) {
            c.uid = uid;
            c.gid = gid;
        }
    }
    if (const char *name = c.context.group) {
        const int r = get_group_creds(&name, &c.gid, {});
        if (!is_made_later(c, r))
            NEED("GROUP", r, "Failed to determine credentials of group %s: %m", name);
    }
    // Ordinary users may not set what they are, but name it.
    if (geteuid() != 0) {
        c.uid = c.uid == getuid() ? UID_INVALID : c.uid;
        c.gid = c.gid == getgid() ? GID_INVALID : c.gid;
    }
}

static void add_group(StartedCommand &c, gid_t gid) {
    NEED("MEMORY", greedy_append(c.groups_of_user, c.n_groups_of_user, gid) ? 0 : -ENOMEM, "Out of memory.");
}

static void find_further_groups(StartedCommand &c) {
    if (c.user_name && gid_is_valid(c.gid)) {
        int n = 0;
        (void) getgrouplist(c.user_name, c.gid, nullptr, &n);
        const OwnedBlock<gid_t> groups(
            NEED_MEMORY(OwnedBlock<gid_t>(allocate<gid_t>(static_cast<size_t>(n)))));
        NEED("GROUP", getgrouplist(c.user_name, c.gid, groups.get(), &n) < 0 ? -EAGAIN : 0,
             "Failed to determine the groups of user %s: %m", c.user_name);
        for (int i = 0; i < n; i++)
            add_group(c, groups[i]);
    }
    for (const char *group : each_string(const_cast<strv_view>(c.context.supplementary_groups))) {
        const char *name = group;
        gid_t gid;
        const int r = get_group_creds(&name, &gid, {});
        if (is_made_later(c, r))
            continue;
        NEED("GROUP", r, "Failed to determine supplementary group %s: %m", group);
        add_group(c, gid);
    }
}

void find_identity(StartedCommand &c) {
    if (c.context.dynamic_user && (c.dynamic.user || c.dynamic.group))
        find_dynamic_user(c);
    else
        find_static_user(c);
    find_further_groups(c);
}

void tell_identity_to_manager(const StartedCommand &c) {
    if (c.params.user_lookup_fd < 0 || (!uid_is_valid(c.uid) && !gid_is_valid(c.gid)))
        return;
    const iovec parts[] = {{const_cast<uid_t *>(&c.uid), sizeof c.uid},
                           {const_cast<gid_t *>(&c.gid), sizeof c.gid},
                           {c.params.unit_id, strlen(c.params.unit_id)}};
    NEED("USER", checked(writev(c.params.user_lookup_fd, parts, ELEMENTSOF(parts))),
         "Failed to send user credentials to the manager: %m");
}

void join_groups(const StartedCommand &c) {
    if (uid_is_valid(c.uid) || gid_is_valid(c.gid) || c.n_groups_of_user > 0)
        NEED("GROUP", maybe_setgroups(c.n_groups_of_user, c.groups_of_user),
             "Failed to set up the groups of the process: %m");
    if (gid_is_valid(c.gid))
        NEED("GROUP", checked(setresgid(c.gid, c.gid, c.gid)), "Failed to change group ID: %m");
}
