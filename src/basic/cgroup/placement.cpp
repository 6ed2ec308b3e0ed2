/*
 * Finds the control group of a process and reads from its path which unit, slice, session, user or
 * machine it belongs to. cg_pid_get_path() picks the line of the right hierarchy from
 * /proc/PID/cgroup, cg_shift_path() cuts off the root under which process 1 lives, and
 * decode_path_of() hands the rest to one of the decoders. These step over the leading slices and
 * judge a single component, of which Component holds an unescaped copy. For what a user's own
 * manager runs, skip_user_prefix() first moves behind the manager or session, and the same
 * decoding starts anew from there.
 */
#include "basic/cgroup/placement.h"

#include "basic/cgroup/group-names.h"
#include "basic/cgroup/layout.h"
#include "basic/files/line-reading.h"
#include "basic/files/link-targets.h"
#include "basic/io/streams.h"
#include "basic/process/process-facts.h"
#include "basic/process/process-reference.h"
#include "basic/system/system-facts.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/units/unit-names.h"
#include "basic/users/user-identity.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <limits.h>

static int hand_out_copy(const char *text, char **ret) {
    *ret = TRY_NEW(copy_text(text)).release();
    return 0;
}

// Group specifications

static int simplified_copy(const char *path, char **ret) {
    if (!path_is_normalized(path) || !path_is_absolute(path))
        return -EINVAL;
    TRY(hand_out_copy(path, ret));
    path_simplify(*ret);
    return 0;
}

int cg_split_spec(const char *spec, char **ret_controller, char **ret_path) {
    check(spec);
    OwnedString controller, path;
    if (path_is_absolute(spec))
        TRY(simplified_copy(spec, Out(path)));
    else {
        const size_t length = strcspn(spec, ":");
        controller = TRY_NEW(OwnedString(strndup(spec, length)));
        if (!cg_controller_is_valid(controller.get()))
            return -EINVAL;
        // Both "cpu" and "cpu:" give a controller and no path, "cpu:/a" gives both, and "cpu:a"
        // fails because the path must be absolute. A part that isn't there is handed out as NULL.
        if (spec[length] && spec[length + 1])
            TRY(simplified_copy(spec + length + 1, Out(path)));
    }
    if (ret_controller)
        *ret_controller = controller.release();
    if (ret_path)
        *ret_path = path.release();
    return 0;
}

int cg_mangle_path(const char *path, char **ret) {
    check(path && ret);
    if (path_startswith(path, "/sys/fs/cgroup")) {
        TRY(hand_out_copy(path, ret));
        path_simplify(*ret);
        return 0;
    }
    OwnedString controller, group;
    TRY(cg_split_spec(path, Out(controller), Out(group)));
    // What the specification leaves out is filled in: "cpu" means the root group of that
    // controller, and "/a" means that group in the manager's hierarchy.
    return cg_get_path(controller ? controller.get() : "_corvane", group ? group.get() : "/", nullptr, ret);
}

// What the components of a path say

namespace {

// One component, unescaped. It is empty when it is too long for any name.
struct Component {
    char name[NAME_MAX + 1];

    // One leading underscore is the escape and is dropped, so "_cpu.service" becomes "cpu.service"
    // and "__x" becomes "_x". The length is tested after that, since only what remains has to fit
    // into the buffer.
    Component(const char *path, size_t length) {
        if (length > 0 && *path == '_')
            path++, length--;
        if (length > NAME_MAX)
            length = 0;
        memcpy(name, path, length);
        name[length] = '\0';
    }
    explicit Component(const char *path) : Component(path, strcspn(path, "/")) {}

    bool is_unit() const { return unit_name_is_valid(name, UNIT_NAME_PLAIN | UNIT_NAME_INSTANCE); }
    bool is_slice() const { return endswith(name, ".slice") && unit_name_is_valid(name, UNIT_NAME_PLAIN); }

    // What stands between the two texts: the user of "user@1000.service". It ends the name there.
    char *between(const char *prefix, const char *suffix) {
        // The suffix is sought behind the prefix, so the two can't overlap. A match shortens the
        // name for good, which is why is_unit() has to be asked before. The result points into
        // this component and lives no longer than it.
        char *middle = startswith(name, prefix);
        char *end = middle ? endswith(middle, suffix) : nullptr;
        if (!end)
            return nullptr;
        *end = '\0';
        return middle;
    }
};

} // namespace

static const char *skip_slashes(const char *path) { return path + strspn(path, "/"); }

// The first component that isn't a slice, or the end; before it lies the innermost slice, if there is one.
static const char *skip_slices(const char *path, const char **ret_innermost) {
    *ret_innermost = nullptr;
    // With "/user.slice/user-1000.slice/session-2.scope" two rounds pass the slices, the second
    // leaves the innermost at "user-1000.slice", and the third returns "session-2.scope". At the
    // end of the path the component is empty, which is no slice, so the loop stops there.
    for (;;) {
        path = skip_slashes(path);
        if (!Component(path).is_slice())
            return path;
        *ret_innermost = path;
        path += strcspn(path, "/");
    }
}

static const char *skip_slices(const char *path) {
    const char *innermost;
    return skip_slices(path, &innermost);
}

// Behind what holds the groups of a user's service manager or session; NULL when the path names neither.
static const char *skip_user_prefix(const char *path) {
    path = skip_slices(path);
    uid_t uid;
    // Each test gets a copy of its own, because between() cuts the name it matches.
    Component manager(path), session(path);
    const char *user = manager.between("user@", ".service");
    const char *id = session.between("session-", ".scope");
    if (!(user && parse_uid(user, &uid) >= 0) && !(id && session_id_valid(id)))
        return nullptr;
    return skip_slashes(path + strcspn(path, "/"));
}

int cg_path_decode_unit(const char *cgroup, char **ret_unit) {
    check(cgroup && ret_unit);
    // Nothing is skipped here: "foo.service/sub" gives "foo.service", but a leading slash makes
    // the component empty.
    const Component component(cgroup);
    return component.is_unit() ? hand_out_copy(component.name, ret_unit) : -ENXIO;
}

int cg_path_get_unit(const char *path, char **ret) {
    check(path && ret);
    const Component component(skip_slices(path));
    // An instance may call itself a slice, but there are no such units.
    return component.is_unit() && !endswith(component.name, ".slice") ? hand_out_copy(component.name, ret)
                                                                      : -ENXIO;
}

int cg_path_get_unit_path(const char *path, char **ret) {
    check(path && ret);
    const char *unit = skip_slices(path);
    if (!Component(unit).is_unit())
        return -ENXIO;
    // The unit lies inside the given path, so the distance between them is the length of what
    // comes before. For "/system.slice/foo.service/sub" that is 14, and 11 for the name make 25.
    // An escaping underscore stays in the result, unlike in cg_path_get_unit().
    const size_t length = static_cast<size_t>(unit - path) + strcspn(unit, "/");
    *ret = TRY_NEW(strndup(path, length));
    return 0;
}

int cg_path_get_slice(const char *path, char **ret) {
    check(path && ret);
    const char *innermost;
    (void) skip_slices(path, &innermost);
    return hand_out_copy(innermost ? Component(innermost).name : "-.slice", ret);
}

int cg_path_get_session(const char *path, char **ret) {
    check(path);
    Component unit(skip_slices(path));
    const char *id = unit.is_unit() ? unit.between("session-", ".scope") : nullptr;
    if (!id || !session_id_valid(id))
        return -ENXIO;
    // Without a place for the result the call only tells whether the path lies in a session.
    return ret ? hand_out_copy(id, ret) : 0;
}

int cg_path_get_owner_uid(const char *path, uid_t *ret) {
    check(path && ret);
    const char *innermost;
    (void) skip_slices(path, &innermost);
    // Only the innermost slice counts. If there is none, the empty text matches no prefix and the
    // result is -ENXIO.
    Component slice(or_empty(innermost));
    const char *user = slice.between("user-", ".slice");
    return user && parse_uid(user, ret) >= 0 ? 0 : -ENXIO;
}

int cg_path_get_user_unit(const char *path, char **ret) {
    check(path && ret);
    const char *below = skip_user_prefix(path);
    return below ? cg_path_get_unit(below, ret) : -ENXIO;
}

int cg_path_get_user_slice(const char *path, char **ret) {
    check(path && ret);
    const char *below = skip_user_prefix(path);
    // If nothing follows the manager or session, this still succeeds with "-.slice", whereas
    // cg_path_get_user_unit() fails there.
    return below ? cg_path_get_slice(below, ret) : -ENXIO;
}

int cg_path_get_machine_name(const char *path, char **ret) {
    check(path && ret);
    OwnedString unit;
    TRY(cg_path_get_unit(path, Out(unit)));
    const OwnedString link = TRY_NEW(strjoin("/run/corvane/machines/unit:", unit.get()));
    return readlink_malloc(link.get(), ret);
}

// The groups of processes

// The path in a line of /proc/PID/cgroup, "4:cpu,cpuacct:/group"; NULL for another hierarchy's line. The
// unified one has number 0 and is asked for without a name.
static const char *path_in_line(char *line, const char *hierarchy) {
    char *controllers = strchr(line, ':');
    char *path = controllers ? strchr(++controllers, ':') : nullptr;
    if (!path)
        return nullptr;
    *path++ = '\0';
    if (!hierarchy)
        return startswith(line, "0:") ? path : nullptr;
    const size_t length = strlen(hierarchy);
    // Whole names are compared, so "cpu" isn't found in "cpuacct". Asked for "cpuacct" in
    // "cpu,cpuacct", the first round moves to the comma, the loop's own step goes past it, and the
    // second round matches.
    for (const char *name = controllers;; name++) {
        const size_t name_length = strcspn(name, ",");
        if (name_length == length && memcmp(name, hierarchy, length) == 0)
            return path;
        name += name_length;
        if (!*name)
            return nullptr;
    }
}

int cg_pid_get_path(const char *controller, pid_t pid, char **ret_path) {
    check(pid >= 0 && ret_path);
    if (!controller)
        controller = "_corvane";
    if (!cg_controller_is_valid(controller))
        return -EINVAL;
    const char *hierarchy = TRY(cg_unified_controller(controller)) ? nullptr
                            : streq(controller, "_corvane")        ? "name=corvane"
                                                                   : controller;
    OwnedStream file;
    const int r =
        xfopenat_full(AT_FDCWD, ProcPath(pid, "cgroup"), "re", 0, XFOPEN_NO_LOCKING, nullptr, Out(file));
    // Without a /proc entry the process is gone, and callers are told so rather than that a file
    // is missing.
    TRY(r == -ENOENT ? -ESRCH : r);
    for (;;) {
        OwnedString line;
        if (TRY(read_line(file.get(), LONG_LINE_MAX, Out(line))) == 0)
            return -ENODATA;
        const char *path = path_in_line(line.get(), hierarchy);
        if (!path)
            continue;
        // The kernel adds this to the path of a group that was removed while the process still
        // counted as its member. It is no part of the name.
        const char *end = endswith(path, " (deleted)");
        *ret_path = TRY_NEW(strndup(path, end ? static_cast<size_t>(end - path) : strlen(path)));
        return 0;
    }
}

int cg_pidref_get_path(const char *controller, const PidRef *pid, char **ret_path) {
    check(ret_path);
    if (!pidref_is_set(pid))
        return -ESRCH;
    OwnedString path;
    TRY(cg_pid_get_path(controller, pid->pid, Out(path)));
    // If the number went to another process meanwhile, the path may be that one's, so it is handed
    // out only after this check.
    TRY(pidref_verify(pid));
    *ret_path = path.release();
    return 0;
}

int cg_get_root_path(char **ret_path) {
    check(ret_path);
    OwnedString path;
    TRY(cg_pid_get_path("_corvane", 1, Out(path)));
    // Where process 1 puts itself, now and in older versions.
    static constexpr const char *own_groups[] = {"/init.scope", "/system.slice", "/system"};
    // At most one ending is cut: "/machine.slice/c1/init.scope" becomes "/machine.slice/c1", and
    // "/init.scope" becomes the empty text.
    for (const char *own : own_groups)
        if (char *end = endswith(path.get(), own)) {
            *end = '\0';
            break;
        }
    *ret_path = path.release();
    return 0;
}

int cg_shift_path(const char *cgroup, const char *root, const char **ret_shifted) {
    check(cgroup && ret_shifted);
    OwnedString own_root;
    if (!root) {
        TRY(cg_get_root_path(Out(own_root)));
        root = own_root.get();
    }
    // With "/a/b/c" and the root "/a" this points to "b/c", and one step back gives "/b/c". The
    // root itself and groups outside it are returned unchanged. The result points into the
    // caller's text and must not be freed.
    const char *below = path_startswith(cgroup, root);
    *ret_shifted = !is_empty(below) && below > cgroup && below[-1] == '/' ? below - 1 : cgroup;
    return 0;
}

int cg_pid_get_path_shifted(pid_t pid, const char *root, char **ret_cgroup) {
    check(ret_cgroup);
    OwnedString path;
    TRY(cg_pid_get_path("_corvane", pid, Out(path)));
    const char *shifted;
    TRY(cg_shift_path(path.get(), root, &shifted));
    // An unchanged path can be given away as it is. A shifted one starts in the middle of a string
    // that is freed on return, so it needs a copy.
    if (shifted == path.get())
        *ret_cgroup = path.release();
    else
        TRY(hand_out_copy(shifted, ret_cgroup));
    return 0;
}

// Without a root given, the path is taken relative to the group of process 1, so the decoders find
// the units at its start even if the whole system runs inside some group, as in a container.
template <typename Result>
static int decode_path_of(pid_t pid, int (*decode)(const char *, Result *), Result *ret) {
    OwnedString path;
    TRY(cg_pid_get_path_shifted(pid, nullptr, Out(path)));
    return decode(path.get(), ret);
}

int cg_pid_get_unit(pid_t pid, char **ret) { return decode_path_of(pid, cg_path_get_unit, ret); }
int cg_pid_get_slice(pid_t pid, char **ret) { return decode_path_of(pid, cg_path_get_slice, ret); }
int cg_pid_get_session(pid_t pid, char **ret) { return decode_path_of(pid, cg_path_get_session, ret); }
int cg_pid_get_owner_uid(pid_t pid, uid_t *ret) { return decode_path_of(pid, cg_path_get_owner_uid, ret); }
int cg_pid_get_user_unit(pid_t pid, char **ret) { return decode_path_of(pid, cg_path_get_user_unit, ret); }
int cg_pid_get_user_slice(pid_t pid, char **ret) { return decode_path_of(pid, cg_path_get_user_slice, ret); }
int cg_pid_get_machine_name(pid_t pid, char **ret) {
    return decode_path_of(pid, cg_path_get_machine_name, ret);
}

int cg_pidref_get_unit(const PidRef *pid, char **ret) {
    check(ret);
    if (!pidref_is_set(pid))
        return -ESRCH;
    OwnedString unit;
    TRY(cg_pid_get_unit(pid->pid, Out(unit)));
    // As in cg_pidref_get_path(), the check must come after the reading.
    TRY(pidref_verify(pid));
    *ret = unit.release();
    return 0;
}
