#include "basic/files/safe-lookup.h"

#include "basic/files/file-identity.h"
#include "basic/files/file-kinds.h"
#include "basic/files/file-opening.h"
#include "basic/files/link-targets.h"
#include "basic/files/mount-ids.h"
#include "basic/files/ownership.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/served-file-systems.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/process/process-identity.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/text/paths.h"
#include "basic/text/text-escape.h"
#include "basic/users/passwd-files.h"
#include "basic/users/user-identity.h"
#include "fundamental/result.h"

#include <algorithm>
#include <limits.h>
#include <linux/magic.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <pwd.h>
#include <stdio.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace {

constexpr int LINKS_MAX = 31;

constexpr ChaseFlags CHASE_TO_USE = CHASE_TO_READ | CHASE_TO_WRITE,
                     CHASE_FOR_UNITS = CHASE_TO_LOOK | CHASE_TO_USE;
// Any of these needs a look at each object on the way.
constexpr ChaseFlags CHASE_CHECKS =
    CHASE_REFUSE_AUTOFS | CHASE_SAFE_OWNERSHIP | CHASE_REFUSE_SYMLINKS | CHASE_FOR_UNITS;

OwnedString path_or_unknown(int fd) {
    OwnedString path;
    (void) fd_get_path(fd, Out(path));
    return path;
}

int refuse_autofs(int fd, const char *path, ChaseFlags flags) {
    if (flags & CHASE_LOG_WARNINGS)
        log_warning("Detected autofs mount point %s during canonicalization of %s.",
                    or_none(path_or_unknown(fd).get()), path);
    return -EREMOTE;
}

int refuse_link(int fd, ChaseFlags flags) {
    if (flags & CHASE_LOG_WARNINGS)
        log_warning("Detected symlink where not symlink is allowed at %s, refusing.",
                    or_none(path_or_unknown(fd).get()));
    return -EREMCHG;
}

// Without root's rights nobody has anything to lose that his other programs don't risk, too.
bool is_ours(uid_t owner) { return owner == 0 || geteuid() != 0; }

// One object on the way, held open so that nobody can put another in its place.
struct Place {
    OwnedFd fd;
    struct stat status;

    int open(int dir_fd, const char *name, int flags) {
        fd.reset(openat(dir_fd, name, O_PATH | O_CLOEXEC | flags));
        return fd ? fd_stat_cached(fd.get(), &status) : -errno;
    }
};

// One lookup. "done" is what has been resolved, "rest" what still lies ahead.
class Walk {
public:
    Walk(int dir_fd, const char *path, ChaseFlags flags) : start_fd(dir_fd), asked(path), flags(flags) {}

    int begin(bool at_host_root);
    int run();
    int result_path(char **ret);
    int result_fd() { return here.fd.release(); }
    int result() const { return flags & CHASE_STEP ? !stopped : exists; }

private:
    enum Outcome { ON, END, STEP_DONE };

    int go_up();
    int leave_result();
    int go_into(const char *name);
    int follow(Place &link);
    int is_our_link(Place &link) const;
    int name_missing(const char *name, Place *ret_made);
    int check_transition(const Place &from, const Place &to);
    bool is_behind_link() const { return static_cast<bool>(others_link.fd); }
    bool each_link_owner(const auto &may) const {
        return std::all_of(link_owners, link_owners + n_link_owners, may);
    }
    void go_behind_link(Place &link);
    void leave_link_behind(const Place &folder);
    bool belongs_to_link_owners(const Place &place) const;
    bool link_owners_may(mode_t how, const Place &place) const;
    int check_use() const;
    int waits_for_mount(const Place &child) const;
    int append(const char *name) { return path_extend(InOut(done), name) ? 0 : -ENOMEM; }
    int append_slash() {
        if (!done)
            return append("./");
        return endswith(done.get(), "/") ? 0 : append("/");
    }
    bool in_root() const { return flags & CHASE_AT_RESOLVE_IN_ROOT; }
    bool at_last() const { return !*rest; }
    int is_root(const Place &place) const;

    const int start_fd;
    const char *const asked;
    const ChaseFlags flags;
    OwnedString done, buffer;
    const char *rest = nullptr;
    Place here;
    struct stat start_status;
    int links_left = LINKS_MAX;
    bool keep_slash = false, exists = false, stopped = false;
    // The last link of somebody else, which "rest" comes from but for so many characters at its end. From
    // there on counts what each of those may whose links led here.
    Place others_link;
    size_t rest_after_link = 0;
    uid_t link_owners[LINKS_MAX];
    size_t n_link_owners = 0;
    bool way_is_closed = false; // to them, by a folder on it
};

int Walk::begin(bool at_host_root) {
    buffer = OwnedString(TRY_NEW(strdup(asked)));
    rest = buffer.get();
    keep_slash = (flags & CHASE_TRAIL_SLASH) && (endswith(asked, "/") || endswith(asked, "/."));
    if (at_host_root)
        TRY(append("/"));
    TRY(here.open(start_fd, at_host_root ? "/" : ".", O_DIRECTORY));
    start_status = here.status;
    return 0;
}

// Whether a directory is the root of this lookup. The text alone can't tell: directories may be moved
// meanwhile.
int Walk::is_root(const Place &place) const {
    if (!in_root() || !stat_inode_same(&place.status, &start_status))
        return 0;
    int mount, root_mount;
    TRY(path_get_mnt_id_at(place.fd.get(), nullptr, &mount));
    TRY(path_get_mnt_id_at(start_fd, nullptr, &root_mount));
    return mount == root_mount;
}

int Walk::run() {
    for (;;) {
        const char *component;
        const int length = TRY(path_find_first_component(&rest, true, &component));
        if (length == 0) {
            exists = true;
            if (flags & CHASE_PARENT)
                TRY(leave_result());
            TRY(check_use());
            return keep_slash ? append_slash() : 0;
        }
        char name[NAME_MAX + 1];
        memcpy(name, component, static_cast<size_t>(length));
        name[length] = '\0';

        switch (TRY(streq(name, "..") ? go_up() : go_into(name))) {
        case ON:
            break;
        case END:
            return 0;
        case STEP_DONE:
            stopped = true;
            return 0;
        }
    }
}

int Walk::check_transition(const Place &from, const Place &to) {
    if ((flags & CHASE_SAFE_OWNERSHIP) && unsafe_transition(&from.status, &to.status))
        return log_unsafe_transition(from.fd.get(), to.fd.get(), asked, flags);
    if (!(flags & CHASE_FOR_UNITS) || !is_service_manager() || from.status.st_dev == to.status.st_dev)
        return 0;
    const int r = enter_in_time(to.status.st_dev, to.fd.get());
    if (r == -EHOSTDOWN && flags & CHASE_TO_USE)
        log_warning(
            "Not using %s, as the file system there could hold up everything: it doesn't answer, or a "
            "user's program serves it.",
            asked);
    return r;
}

// What the kernel shows as a file, without room for any, does more for root than for others.
static bool is_kept(const Place &place) {
    struct statfs room;
    return fstatfs(place.fd.get(), &room) >= 0 &&
           (room.f_blocks > 0 || room.f_type == RAMFS_MAGIC || room.f_type == TMPFS_MAGIC);
}

// On a user's disk all is his, whoever it belongs to on the machine that it comes from.
bool Walk::belongs_to_link_owners(const Place &place) const {
    uid_t owner; // without /sys, finding him means to read the table of all mounts
    if (is_fs_type_at(place.fd.get(), nullptr, FUSE_SUPER_MAGIC) <= 0 ||
        file_system_is_served(place.status.st_dev, &owner) <= 0 || owner == 0)
        owner = place.status.st_uid;
    return is_kept(place) && each_link_owner([=](uid_t uid) { return uid == owner; });
}

static int refuse_others(const Place &link, const char *target, const char *wish, int error) {
    const uid_t uid = link.status.st_uid;
    const struct passwd *owner = user_in_files(uid);
    // He chose the names, and a line end in one would begin another line of the log.
    const OwnedString from(cescape(or_none(path_or_unknown(link.fd.get()).get()))),
        to(cescape(or_none(target)));
    log_warning("Not following %s to %s: user %u (%s) made that link, who may not %s it himself.",
                or_none(from.get()), or_none(to.get()), uid, owner ? owner->pw_name : "unknown", wish);
    return error;
}

// By the bits of the group, or by the lines of the access list, which those bits limit.
static bool is_let_in(uid_t user, const Place &place, mode_t how) {
    struct {
        posix_acl_xattr_header header;
        posix_acl_xattr_entry lines[128];
    } list = {{}, {{ACL_GROUP_OBJ, S_IRWXO, 0}}};
    if (user == place.status.st_uid)
        return is_kept(place);
    if ((place.status.st_mode >> 3 & how) != how ||
        (getxattr(ProcFdPath(place.fd.get()), "system.posix_acl_access", &list, sizeof list) < 0 &&
         errno == ERANGE))
        return false;
    const auto is_in = [&](gid_t group) { return is_group_member_in_files(user, group); };
    return std::ranges::any_of(list.lines, [&](const posix_acl_xattr_entry &line) {
        return (line.e_perm & how) == how && ((line.e_tag == ACL_USER && line.e_id == user) ||
                                              (line.e_tag == ACL_GROUP && is_in(line.e_id)) ||
                                              (line.e_tag == ACL_GROUP_OBJ && is_in(place.status.st_gid)));
    });
}

// Takes the bits for others first. Sockets, too, do more for root than for him, and where all may make files
// he may not replace those of others.
bool Walk::link_owners_may(mode_t how, const Place &place) const {
    const mode_t mode = place.status.st_mode;
    return !is_behind_link() || !(flags & CHASE_TO_USE) || belongs_to_link_owners(place) ||
           (!S_ISSOCK(mode) && !(how & S_IWOTH && mode & S_ISVTX) && (how == S_IXOTH || is_kept(place)) &&
            ((mode & how) == how ||
             each_link_owner([&](uid_t owner) { return is_let_in(owner, place, how); })));
}

// What was found, or the folder for what is to be made or removed.
int Walk::check_use() const {
    const mode_t to_look = S_ISDIR(here.status.st_mode) ? S_IXOTH : flags & CHASE_TO_READ ? S_IROTH : 0;
    const mode_t how = to_look | (flags & CHASE_TO_WRITE ? S_IWOTH : 0);
    return !way_is_closed && link_owners_may(how, here)
               ? 0
               : refuse_others(others_link, path_or_unknown(here.fd.get()).get(),
                               how & S_IWOTH ? "change" : "use", -ENOLINK);
}

// A walk that ends with ".." or a link to "." stands in the result, and the caller wants what holds it.
// Nothing holds the root, nor the directory that a relative lookup began in.
int Walk::leave_result() {
    if (empty_or_root(done.get()) || TRY(is_root(here)))
        return 0;
    Place above;
    TRY(above.open(here.fd.get(), "..", O_NOFOLLOW | O_DIRECTORY));
    TRY(check_transition(here, above));
    here = static_cast<Place &&>(above);
    return 0;
}

int Walk::go_up() {
    const Outcome unchanged = flags & CHASE_STEP ? STEP_DONE : ON;
    if (in_root() && empty_or_root(done.get()))
        return unchanged;
    if (TRY(is_root(here))) {
        done.reset();
        return unchanged;
    }

    Place parent;
    TRY(parent.open(here.fd.get(), "..", O_NOFOLLOW | O_DIRECTORY));
    if (stat_inode_same(&parent.status, &here.status) && TRY(path_is_root_at(here.fd.get(), nullptr)))
        return unchanged;

    OwnedString shorter;
    const int r = done ? path_extract_directory(done.get(), Out(shorter)) : -EDESTADDRREQ;
    if (!done || (r == -EINVAL && path_is_valid(done.get())))
        TRY(append("..")); // above the directory that a relative lookup began in
    else if (r >= 0 || r == -EDESTADDRREQ)
        done = static_cast<OwnedString &&>(shorter);
    else
        return r;

    if (flags & CHASE_STEP)
        return STEP_DONE;
    TRY(check_transition(here, parent));
    leave_link_behind(parent);
    way_is_closed |= !link_owners_may(S_IXOTH, parent);
    here = static_cast<Place &&>(parent);
    return ON;
}

// What is mounted only when somebody asks for a directory: by the kernel, as further disks in a network disk,
// or by a program behind an automount point, which process 1 couldn't wait for.
int Walk::waits_for_mount(const Place &child) const {
    if (!(flags & CHASE_FOR_UNITS) || !S_ISDIR(child.status.st_mode))
        return 0;
    if (!is_service_manager())
        return 1;
    struct statx known;
    TRY(statx_fallback(child.fd.get(), "", AT_EMPTY_PATH | AT_STATX_DONT_SYNC, 0, &known));
    return (known.stx_attributes & STATX_ATTR_AUTOMOUNT) != 0;
}

int Walk::go_into(const char *name) {
    Place child;
    int r = child.open(here.fd.get(), name, O_NOFOLLOW);
    if (r == -ENOENT && !child.fd) {
        leave_link_behind(here);
        r = name_missing(name, &child);
        if (r == END)
            return END;
    }
    TRY(r);

    TRY(check_transition(here, child)); // before anything asks its file system
    if (TRY(waits_for_mount(child))) {
        TRY(child.open(here.fd.get(), name, O_NOFOLLOW | O_DIRECTORY));
        TRY(check_transition(here, child));
    }
    // Until somebody asks its server, the top of a new disk seems to be closed to all.
    if (is_behind_link() && flags & CHASE_TO_USE && child.status.st_dev != here.status.st_dev &&
        fstat(child.fd.get(), &child.status) < 0)
        return -errno;
    const bool is_folder = S_ISDIR(child.status.st_mode);
    leave_link_behind(is_folder ? child : here);
    way_is_closed |= is_folder && !link_owners_may(S_IXOTH, child);
    if ((flags & CHASE_REFUSE_AUTOFS) && TRY(is_fs_type_at(child.fd.get(), nullptr, AUTOFS_SUPER_MAGIC)))
        return refuse_autofs(child.fd.get(), asked, flags);

    if (S_ISLNK(child.status.st_mode) && !((flags & CHASE_NOFOLLOW_FINAL) && at_last())) {
        // What the links of processes lead to has no path here.
        if (!(flags & CHASE_FOR_UNITS) || is_behind_link() ||
            TRY(is_fs_type_at(child.fd.get(), nullptr, PROC_SUPER_MAGIC)) == 0)
            return follow(child);
        TRY(child.open(here.fd.get(), name, 0));
    }

    TRY(append(name));
    if (at_last() && (flags & CHASE_PARENT)) {
        TRY(check_use());
        exists = true;
        return END;
    }
    here = static_cast<Place &&>(child);
    return ON;
}

// ON when a directory was made in its place, END when the walk ends before it.
int Walk::name_missing(const char *name, Place *ret_made) {
    if (!at_last() && !path_is_safe(rest))
        return -ENOENT;
    if (flags & (CHASE_MKDIR_0755 | CHASE_PARENT | CHASE_NONEXISTENT))
        TRY(check_use());
    if (!at_last() && (flags & CHASE_MKDIR_0755)) {
        ret_made->fd.reset(
            TRY(xopenat(here.fd.get(), name, O_DIRECTORY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC,
                        XOpenFlags{}, 0755)));
        return fstat(ret_made->fd.get(), &ret_made->status) < 0 ? -errno : ON;
    }
    if (at_last() && (flags & CHASE_PARENT)) {
        exists = true;
        return TRY(append(name)), END;
    }
    if (flags & CHASE_NONEXISTENT) {
        if (!path_extend(InOut(done), name, rest))
            return -ENOMEM;
        return END;
    }
    return -ENOENT;
}

// Who serves a file system says whose all in there is, so it counts as his. Elsewhere nobody else makes links
// in a closed folder of ours: one there only bears his number, as after "chown -R".
// And whose the root is, as he unpacked it, has all below it his way without links, too.
int Walk::is_our_link(Place &link) const {
    uid_t mounter;
    if (TRY(file_system_is_served(link.status.st_dev, &mounter)) > 0 && mounter != 0) {
        link.status.st_uid = mounter;
        return is_ours(mounter);
    }
    return is_ours(link.status.st_uid) || link.status.st_uid == start_status.st_uid ||
           (is_ours(here.status.st_uid) && !(here.status.st_mode & (S_IWGRP | S_IWOTH)));
}

int Walk::follow(Place &link) {
    const bool is_others = flags & CHASE_FOR_UNITS && !TRY(is_our_link(link));
    const bool is_refused = flags & CHASE_REFUSE_SYMLINKS;
    if (is_refused && !(flags & CHASE_FOR_UNITS))
        return refuse_link(link.fd.get(), flags);
    if (links_left-- == 0)
        return -ELOOP;

    OwnedString target;
    TRY(readlinkat_malloc(link.fd.get(), "", Out(target)));
    if (is_empty(target.get()))
        return -EINVAL;
    if (is_refused && is_others)
        return refuse_others(link, target.get(), "change all in", -EREMCHG);

    if (path_is_absolute(target.get())) {
        Place root;
        TRY(root.open(in_root() ? start_fd : AT_FDCWD, in_root() ? "." : "/", O_DIRECTORY));
        TRY(check_transition(link, root));
        here = static_cast<Place &&>(root);
        done.reset();
        if (!in_root())
            TRY(append("/"));
    }
    if (is_others)
        go_behind_link(link);
    buffer = TRY_NEW(path_join(target.get(), rest));
    rest = buffer.get();
    return flags & CHASE_STEP ? STEP_DONE : ON;
}

void Walk::go_behind_link(Place &link) {
    rest_after_link = is_behind_link() ? std::min(rest_after_link, strlen(rest)) : strlen(rest);
    n_link_owners = is_behind_link() ? n_link_owners : 0;
    link_owners[n_link_owners++] = link.status.st_uid;
    others_link = static_cast<Place &&>(link);
}

// From his own folder on he could have arranged the same without a link. It may lie in a closed one, as those
// of services without a lasting user do. What is only written he could also replace wherever he may make
// files: a service goes on there with what it made at its first start.
void Walk::leave_link_behind(const Place &folder) {
    if (!is_behind_link() || strlen(rest) > rest_after_link)
        return;
    const bool may_replace = (flags & CHASE_TO_USE) == CHASE_TO_WRITE && !way_is_closed &&
                             link_owners_may(S_IWOTH | S_IXOTH, folder);
    if (!may_replace && !belongs_to_link_owners(folder))
        return;
    others_link.fd.reset();
    way_is_closed = false;
}

int Walk::result_path(char **ret) {
    if (flags & CHASE_PARENT)
        TRY(stat_verify_directory(&here.status));
    if (!ret)
        return 0;

    if (flags & CHASE_EXTRACT_FILENAME) {
        const int r = done ? path_extract_filename(done.get(), ret) : -EADDRNOTAVAIL;
        if (r != -EADDRNOTAVAIL)
            return r;
        done.reset();
    }
    if (!done)
        TRY(append(keep_slash && !(flags & CHASE_EXTRACT_FILENAME) ? "./" : "."));
    if (stopped) {
        const char *next;
        TRY(path_find_first_component(&rest, true, &next));
        if (next && !path_extend(InOut(done), next))
            return -ENOMEM;
    }
    *ret = done.release();
    return 0;
}

} // namespace

int log_unsafe_transition(int from_fd, int to_fd, const char *path, ChaseFlags flags) {
    if (!(flags & CHASE_LOG_WARNINGS))
        return -ENOLINK;

    const OwnedString from = path_or_unknown(from_fd), to = path_or_unknown(to_fd);
    OwnedString from_owner, to_owner;
    struct stat status;
    if (fstat(from_fd, &status) >= 0)
        from_owner.reset(uid_to_name(status.st_uid));
    if (fstat(to_fd, &status) >= 0)
        to_owner.reset(uid_to_name(status.st_uid));
    log_warning(
        "Detected unsafe path transition %s (owned by %s) %s %s (owned by %s) during canonicalization of %s.",
        or_none(from.get()), or_none(from_owner.get()), special_glyph(GLYPH_RIGHT), or_none(to.get()),
        or_none(to_owner.get()), path);
    return -ENOLINK;
}

// Only process 1 has to look otherwise than the kernel does.
static ChaseFlags needed(ChaseFlags flags) { return is_service_manager() ? flags : flags & ~CHASE_TO_LOOK; }

int chaseat(int dir_fd, const char *path, ChaseFlags flags, char **ret_path, int *ret_fd) {
    check(!(flags & CHASE_PREFIX_ROOT));
    check(!(flags & CHASE_EXTRACT_FILENAME) || !(flags & (CHASE_STEP | CHASE_TRAIL_SLASH)));
    check(!(flags & CHASE_MKDIR_0755) || (flags & (CHASE_NONEXISTENT | CHASE_PARENT)));
    check(!ret_fd || !(flags & (CHASE_NONEXISTENT | CHASE_STEP)));
    check(dir_fd >= 0 || dir_fd == AT_FDCWD);

    if (is_empty(path))
        path = ".";
    const bool at_host_root =
        dir_fd == AT_FDCWD ? path_is_absolute(path) : TRY(path_is_root_at(dir_fd, nullptr)) > 0;
    if (dir_fd == AT_FDCWD || at_host_root)
        flags &= ~CHASE_AT_RESOLVE_IN_ROOT;

    // With nothing to check the kernel finds the object alone, and what it doesn't find has no path either.
    // It would take an absolute path from the host's root.
    constexpr ChaseFlags needs_walk = CHASE_CHECKS | CHASE_NONEXISTENT | CHASE_STEP |
                                      CHASE_AT_RESOLVE_IN_ROOT | CHASE_PARENT | CHASE_MKDIR_0755;
    if (!(needed(flags) & needs_walk) && (at_host_root || !path_is_absolute(path))) {
        OwnedFd fd(
            openat(dir_fd, path, O_PATH | O_CLOEXEC | (flags & CHASE_NOFOLLOW_FINAL ? O_NOFOLLOW : 0)));
        // The walk takes a slash behind the name of a file, and paths of any length. The kernel doesn't.
        if (!fd && !(ret_path && IN_SET(errno, ENOTDIR, ENAMETOOLONG)))
            return -errno;
        if (!ret_path && ret_fd) {
            *ret_fd = fd.release();
            return 0;
        }
    }

    Walk walk(dir_fd, path, flags);
    TRY(walk.begin(at_host_root));
    TRY(walk.run());
    OwnedString result;
    TRY(walk.result_path(ret_path ? Out(result) : nullptr));
    if (ret_path)
        *ret_path = result.release();
    if (ret_fd)
        *ret_fd = walk.result_fd();
    return walk.result();
}

// 1 when lookups below this root are lookups on the host, 0 with the root in its plain absolute form.
static int resolve_root(const char *root, bool missing_is_fine, OwnedString *ret) {
    if (empty_or_root(root))
        return 1;
    const int r = path_is_root_at(AT_FDCWD, root);
    if (r > 0)
        return 1;
    if (r < 0 && !(missing_is_fine && r == -ENOENT))
        return r;
    TRY(path_make_absolute_cwd(root, Out(*ret)));
    path_simplify(ret->get());
    return 0;
}

// Puts the root in front of a path that is relative to it, where "." is the root itself.
static int below_root(const char *root, const char *path, char **ret) {
    if (path[0] == '.' && (path[1] == '\0' || path[1] == '/'))
        path++;
    *ret = TRY_NEW(path_join(root, path)).release();
    return 0;
}

int chase(const char *path, const char *root, ChaseFlags flags, char **ret_path, int *ret_fd) {
    check(path);
    if (is_empty(path))
        return -EINVAL;

    OwnedString root_path, absolute;
    if (TRY(resolve_root(root, false, &root_path))) {
        TRY(path_make_absolute_cwd(path, Out(absolute)));
        return chaseat(AT_FDCWD, absolute.get(), flags & ~(CHASE_PREFIX_ROOT | CHASE_AT_RESOLVE_IN_ROOT),
                       ret_path, ret_fd);
    }

    if (flags & CHASE_PREFIX_ROOT)
        absolute = TRY_NEW(path_join(root_path.get(), path));
    else
        TRY(path_make_absolute_cwd(path, Out(absolute)));
    const char *inside = path_startswith(absolute.get(), root_path.get());
    if (!inside)
        return log_full_errno(
            flags & CHASE_LOG_WARNINGS ? LOG_WARNING : LOG_DEBUG, synthetic_errno(ECHRNG),
            "Specified path '%s' is outside of specified root directory '%s', refusing to resolve.",
            absolute.get(), root_path.get());

    const OwnedFd root_fd(open(root_path.get(), O_PATH | O_CLOEXEC | O_DIRECTORY));
    if (!root_fd)
        return -errno;

    OwnedString result;
    OwnedFd fd;
    const int r = TRY(chaseat(root_fd.get(), inside, (flags & ~CHASE_PREFIX_ROOT) | CHASE_AT_RESOLVE_IN_ROOT,
                              ret_path ? Out(result) : nullptr, ret_fd ? Out(fd) : nullptr));
    if (ret_path) {
        if (flags & CHASE_EXTRACT_FILENAME)
            *ret_path = result.release();
        else
            TRY(below_root(root_path.get(), result.get(), ret_path));
    }
    if (ret_fd)
        *ret_fd = fd.release();
    return r;
}

int chaseat_prefix_root(const char *path, const char *root, char **ret) {
    check(path);
    check(ret);
    if (path_is_absolute(path)) {
        *ret = TRY_NEW(strdup(path));
        return 0;
    }
    OwnedString root_path;
    if (TRY(resolve_root(root, true, &root_path)))
        return -EINVAL;
    return below_root(root_path.get(), path, ret);
}

int chase_extract_filename(const char *path, const char *root, char **ret) {
    check(path);
    check(ret);
    if (!path_is_absolute(path))
        return -EINVAL;
    OwnedString root_path;
    if (TRY(resolve_root(root, true, &root_path)) == 0) {
        path = path_startswith(path, root_path.get());
        if (!path)
            return -EINVAL;
    }
    if (!is_empty(path)) {
        const int r = path_extract_filename(path, ret);
        if (r != -EADDRNOTAVAIL)
            return r;
    }
    *ret = TRY_NEW(strdup("."));
    return 0;
}

namespace {

// Where a lookup starts: below a root directory path, or relative to a directory descriptor.
struct Start {
    const char *root;
    int dir_fd;
    bool by_descriptor;

    explicit Start(const char *root) : root(root), dir_fd(AT_FDCWD), by_descriptor(false) {}
    explicit Start(int dir_fd) : root(nullptr), dir_fd(dir_fd), by_descriptor(true) {}

    int look_up(const char *path, ChaseFlags flags, char **ret_path, int *ret_fd) const {
        return by_descriptor ? chaseat(dir_fd, path, flags, ret_path, ret_fd)
                             : chase(path, root, flags, ret_path, ret_fd);
    }
    // The last name of a resolved path; "" when the path is a root and has none.
    int last_name(const char *path, ChaseFlags flags, char **ret) const {
        if (flags & CHASE_EXTRACT_FILENAME) {
            *ret = TRY_NEW(strdup(path));
            return 0;
        }
        const int r =
            by_descriptor ? path_extract_filename(path, ret) : chase_extract_filename(path, root, ret);
        if (r != -EADDRNOTAVAIL)
            return r;
        *ret = TRY_NEW(strdup(""));
        return 0;
    }
    // Whether the kernel's own call does the same as a lookup would.
    bool plain_call_does(ChaseFlags flags, char **ret_path) const {
        return empty_or_root(root) && dir_fd == AT_FDCWD && !ret_path &&
               !(needed(flags) & (CHASE_CHECKS | CHASE_PARENT | CHASE_MKDIR_0755));
    }
};

void check_operation_flags(const char *path, ChaseFlags flags) {
    check(path);
    check(!(flags & (CHASE_NONEXISTENT | CHASE_STEP)));
}

int link_flag(ChaseFlags flags) { return flags & CHASE_NOFOLLOW_FINAL ? AT_SYMLINK_NOFOLLOW : 0; }

int open_from(const Start &start, const char *path, ChaseFlags flags, int open_flags, char **ret_path) {
    check_operation_flags(path, flags);
    const mode_t mode = open_flags & O_DIRECTORY ? 0755 : 0644;
    if (start.plain_call_does(flags, ret_path))
        return xopenat(AT_FDCWD, path, open_flags | (flags & CHASE_NOFOLLOW_FINAL ? O_NOFOLLOW : 0),
                       XOpenFlags{}, mode);

    OwnedString resolved, name;
    OwnedFd parent;
    TRY(start.look_up(path, flags | CHASE_PARENT, Out(resolved), Out(parent)));
    if (!(flags & CHASE_PARENT))
        TRY(start.last_name(resolved.get(), flags, Out(name)));
    const int fd = TRY(xopenat(parent.get(), name.get(), open_flags | O_NOFOLLOW, XOpenFlags{}, mode));
    if (ret_path)
        *ret_path = resolved.release();
    return fd;
}

int opendir_from(const Start &start, const char *path, ChaseFlags flags, char **ret_path, DIR **ret_dir) {
    check_operation_flags(path, flags);
    check(ret_dir);
    OwnedString resolved;
    OwnedDirectory directory;
    if (start.plain_call_does(flags, ret_path) && !(flags & CHASE_NOFOLLOW_FINAL)) {
        directory.reset(opendir(path));
    } else {
        OwnedFd fd;
        TRY(start.look_up(path, flags, ret_path ? Out(resolved) : nullptr, Out(fd)));
        directory.reset(xopendirat(fd.get(), ".", O_NOFOLLOW));
    }
    if (!directory)
        return -errno;
    if (ret_path)
        *ret_path = resolved.release();
    *ret_dir = directory.release();
    return 0;
}

int stat_from(const Start &start, const char *path, ChaseFlags flags, char **ret_path,
              struct stat *ret_stat) {
    check_operation_flags(path, flags);
    check(ret_stat);
    if (start.plain_call_does(flags, ret_path))
        return fstatat(AT_FDCWD, path, ret_stat, link_flag(flags)) < 0 ? -errno : 0;

    OwnedString resolved;
    OwnedFd fd;
    TRY(start.look_up(path, flags, ret_path ? Out(resolved) : nullptr, Out(fd)));
    if (fstat(fd.get(), ret_stat) < 0)
        return -errno;
    if (ret_path)
        *ret_path = resolved.release();
    return 0;
}

int access_from(const Start &start, const char *path, ChaseFlags flags, int access_mode, char **ret_path) {
    check_operation_flags(path, flags);
    if (start.plain_call_does(flags, ret_path))
        return faccessat(AT_FDCWD, path, access_mode, link_flag(flags)) < 0 ? -errno : 0;

    OwnedString resolved;
    OwnedFd fd;
    TRY(start.look_up(path, flags, ret_path ? Out(resolved) : nullptr, Out(fd)));
    TRY(access_fd(fd.get(), access_mode));
    if (ret_path)
        *ret_path = resolved.release();
    return 0;
}

int fopen_from(const Start &start, const char *path, ChaseFlags flags, const char *mode, char **ret_path,
               FILE **ret_file) {
    check(!(flags & CHASE_PARENT));
    check(mode);
    check(ret_file);
    const int open_flags = TRY(fopen_mode_to_flags(mode));
    OwnedString resolved;
    OwnedFd fd(TRY(open_from(start, path, flags, open_flags, ret_path ? Out(resolved) : nullptr)));
    TRY(take_fdopen_unlocked(InOut(fd), mode, ret_file));
    if (ret_path)
        *ret_path = resolved.release();
    return 0;
}

int unlink_from(const Start &start, const char *path, ChaseFlags flags, int unlink_flags, char **ret_path) {
    check(!(flags & CHASE_PARENT));
    OwnedString resolved, name;
    const OwnedFd parent(TRY(open_from(start, path, flags | CHASE_PARENT | CHASE_NOFOLLOW_FINAL,
                                       O_PATH | O_DIRECTORY | O_CLOEXEC, Out(resolved))));
    TRY(start.last_name(resolved.get(), flags, Out(name)));
    if (unlinkat(parent.get(), name.get(), unlink_flags) < 0)
        return -errno;
    if (ret_path)
        *ret_path = resolved.release();
    return 0;
}

int open_parent_from(const Start &start, const char *path, ChaseFlags flags, char **ret_filename) {
    check_operation_flags(path, flags);
    OwnedFd parent;
    TRY(start.look_up(path, flags | CHASE_PARENT | CHASE_EXTRACT_FILENAME, ret_filename, Out(parent)));
    return parent.release();
}

} // namespace

int chase_and_open(const char *path, const char *root, ChaseFlags flags, int open_flags, char **ret_path) {
    return open_from(Start(root), path, flags, open_flags, ret_path);
}

int chase_and_openat(int dir_fd, const char *path, ChaseFlags flags, int open_flags, char **ret_path) {
    return open_from(Start(dir_fd), path, flags, open_flags, ret_path);
}

int chase_and_opendir(const char *path, const char *root, ChaseFlags flags, char **ret_path, DIR **ret_dir) {
    return opendir_from(Start(root), path, flags, ret_path, ret_dir);
}

int chase_and_opendirat(int dir_fd, const char *path, ChaseFlags flags, char **ret_path, DIR **ret_dir) {
    return opendir_from(Start(dir_fd), path, flags, ret_path, ret_dir);
}

int chase_and_stat(const char *path, const char *root, ChaseFlags flags, char **ret_path,
                   struct stat *ret_stat) {
    return stat_from(Start(root), path, flags, ret_path, ret_stat);
}

int chase_and_statat(int dir_fd, const char *path, ChaseFlags flags, char **ret_path, struct stat *ret_stat) {
    return stat_from(Start(dir_fd), path, flags, ret_path, ret_stat);
}

int chase_and_access(const char *path, const char *root, ChaseFlags flags, int access_mode, char **ret_path) {
    return access_from(Start(root), path, flags, access_mode, ret_path);
}

int chase_and_accessat(int dir_fd, const char *path, ChaseFlags flags, int access_mode, char **ret_path) {
    return access_from(Start(dir_fd), path, flags, access_mode, ret_path);
}

int chase_and_fopen_unlocked(const char *path, const char *root, ChaseFlags flags, const char *mode,
                             char **ret_path, FILE **ret_file) {
    return fopen_from(Start(root), path, flags, mode, ret_path, ret_file);
}

int chase_and_fopenat_unlocked(int dir_fd, const char *path, ChaseFlags flags, const char *mode,
                               char **ret_path, FILE **ret_file) {
    return fopen_from(Start(dir_fd), path, flags, mode, ret_path, ret_file);
}

int chase_and_unlink(const char *path, const char *root, ChaseFlags flags, int unlink_flags,
                     char **ret_path) {
    return unlink_from(Start(root), path, flags, unlink_flags, ret_path);
}

int chase_and_unlinkat(int dir_fd, const char *path, ChaseFlags flags, int unlink_flags, char **ret_path) {
    return unlink_from(Start(dir_fd), path, flags, unlink_flags, ret_path);
}

int open_among_others(const char *path, int open_flags, mode_t mode) {
    const int access = open_flags & O_ACCMODE;
    const ChaseFlags flags =
        CHASE_LOG_WARNINGS | (open_flags & O_DIRECTORY ? CHASE_TO_WRITE | CHASE_REFUSE_SYMLINKS
                                                       : flag_if(access != O_WRONLY, CHASE_TO_READ) |
                                                             flag_if(access != O_RDONLY, CHASE_TO_WRITE));
    OwnedFd found;
    OwnedString name;
    const int r = chase(path, nullptr, flags, nullptr, Out(found));
    if (r != -ENOENT || !(open_flags & O_CREAT))
        return r < 0 ? r : fd_reopen(found.get(), open_flags & ~O_CREAT);
    const OwnedFd parent(TRY(chase_and_open_parent(path, nullptr, flags, Out(name))));
    const int fd = openat(parent.get(), name.get(), open_flags | O_NOFOLLOW, mode);
    return fd < 0 ? -errno : fd;
}

int open_parent_among_others(const char *path, char **ret_name) {
    return chase_and_open_parent(path, nullptr, CHASE_TO_WRITE | CHASE_REFUSE_SYMLINKS | CHASE_NOFOLLOW_FINAL,
                                 ret_name);
}

int chase_and_open_parent(const char *path, const char *root, ChaseFlags flags, char **ret_filename) {
    return open_parent_from(Start(root), path, flags, ret_filename);
}

int chase_and_open_parent_at(int dir_fd, const char *path, ChaseFlags flags, char **ret_filename) {
    return open_parent_from(Start(dir_fd), path, flags, ret_filename);
}
