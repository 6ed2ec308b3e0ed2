/*
 * Answers questions about processes from their control groups, and about users, sessions, seats
 * and machines from small files of keys and values under /run/corvane. The process calls share
 * templates that reduce a pidfd or a socket's peer to a pid. The others turn a uid or name into a
 * path, read the keys they need and translate a missing file or key into the result the caller
 * expects. A null seat is resolved through the caller's session, and a null session through the
 * caller's process. The monitor stands apart: it is an inotify descriptor on the same folders and
 * reports only that something changed.
 */
#include "libcorvane/cv-login/login-state.h"

#include "basic/cgroup/placement.h"
#include "basic/files/directory-entries.h"
#include "basic/files/environment-files.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/io/transfer-loops.h"
#include "basic/net/socket-helpers.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/process-reference.h"
#include "basic/system/host-names.h"
#include "basic/system/system-facts.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/text/word-split.h"
#include "basic/users/user-identity.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/descriptor-handle.h"
#include "libcorvane/state-file.h"

#include <poll.h>
#include <sys/inotify.h>
#include <unistd.h>

// The slash at the end is needed, as names are put straight after these strings: uid 1000 gives
// /run/corvane/users/1000.
#define USERS "/run/corvane/users/"
#define SESSIONS "/run/corvane/sessions/"
#define SEATS "/run/corvane/seats/"
#define MACHINES "/run/corvane/machines/"

// What lies outside of all sessions, units and so on has no such property, which is no failure of the reader.
template <auto reader, typename Value> static int ask_pid(pid_t pid, Value *ret) {
    check_return(pid >= 0, -EINVAL);
    check_return(ret, -EINVAL);
    const int r = reader(pid, ret);
    return r == -ENXIO || r == -ENOMEDIUM ? -ENODATA : r;
}

// Goes from the descriptor to a pid, reads the property by that pid, and then checks that the
// descriptor still stands for it. The value waits in a local until then, so that *ret is written
// only on success.
template <auto by_pid, typename Value> static int ask_pidfd(int pidfd, Value *ret) {
    check_return(pidfd >= 0, -EBADF);
    check_return(ret, -EINVAL);
    pid_t pid;
    Value value;
    TRY(pidfd_get_pid(pidfd, &pid));
    TRY(by_pid(pid, &value));
    // The number may have gone to another process meanwhile.
    const int r = pidfd_verify_pid(pidfd, pid);
    if (r < 0) {
        // Text is allocated by the reader and has to be freed here; a uid has nothing to free.
        if constexpr (__is_same(Value, char *))
            free(value);
        return r;
    }
    *ret = value;
    return 0;
}

template <auto reader, typename Value> static int ask_peer(int fd, Value *ret) {
    check_return(fd >= 0, -EBADF);
    check_return(ret, -EINVAL);
    struct ucred peer;
    TRY(getpeercred(fd, &peer));
    return reader(peer.pid, ret);
}

// Defines three functions for one property: session gives cv_pid_get_session, cv_pidfd_get_session
// and cv_peer_get_session. The pidfd one goes through the pid one and so shares its error codes.
#define PROCESS_PROPERTY(name, Value, reader)                                                                \
    int cv_pid_get_##name(pid_t pid, Value *ret) { return ask_pid<reader>(pid, ret); }                       \
    int cv_pidfd_get_##name(int pidfd, Value *ret) { return ask_pidfd<cv_pid_get_##name>(pidfd, ret); }      \
    int cv_peer_get_##name(int fd, Value *ret) { return ask_peer<reader>(fd, ret); }

PROCESS_PROPERTY(session, char *, cg_pid_get_session)
PROCESS_PROPERTY(unit, char *, cg_pid_get_unit)
PROCESS_PROPERTY(user_unit, char *, cg_pid_get_user_unit)
PROCESS_PROPERTY(machine_name, char *, cg_pid_get_machine_name)
PROCESS_PROPERTY(slice, char *, cg_pid_get_slice)
PROCESS_PROPERTY(user_slice, char *, cg_pid_get_user_slice)
PROCESS_PROPERTY(owner_uid, uid_t, cg_pid_get_owner_uid)

// Every process is in some group, so that its errors are passed on.
int cv_pid_get_cgroup(pid_t pid, char **ret) {
    check_return(pid >= 0, -EINVAL);
    check_return(ret, -EINVAL);
    OwnedString path;
    TRY(cg_pid_get_path("_corvane", pid, Out(path)));
    // With this, a successful call never hands out an empty string.
    if (is_empty(path.get())) // the root
        path = TRY_NEW(copy_text("/"));
    *ret = path.release();
    return 0;
}
int cv_pidfd_get_cgroup(int pidfd, char **ret) { return ask_pidfd<cv_pid_get_cgroup>(pidfd, ret); }
int cv_peer_get_cgroup(int fd, char **ret) { return ask_peer<cv_pid_get_cgroup>(fd, ret); }

static int user_file(uid_t uid, OwnedString *ret) {
    *ret = TRY_NEW(format_text(USERS "%u", uid));
    return 0;
}

// A user without a file is a valid answer here, "offline", not an error. A file that lacks STATE
// is taken as damaged and gives -EIO.
int cv_uid_get_state(uid_t uid, char **ret) {
    check_return(uid_is_valid(uid), -EINVAL);
    check_return(ret, -EINVAL);
    OwnedString path;
    TRY(user_file(uid, &path));
    const int r = read_state(path.get(), "STATE", ret);
    if (r == -ENOENT) {
        *ret = TRY_NEW(copy_text("offline")).release();
        return 0;
    }
    return r == -ENODATA ? -EIO : r;
}

int cv_uid_get_display(uid_t uid, char **ret) {
    check_return(uid_is_valid(uid), -EINVAL);
    check_return(ret, -EINVAL);
    OwnedString path;
    TRY(user_file(uid, &path));
    const int r = read_state(path.get(), "DISPLAY", ret);
    // Unlike for sessions, a missing file only means that there is no display to name.
    return r == -ENOENT ? -ENODATA : r;
}

int cv_uid_get_login_time(uid_t uid, uint64_t *ret) {
    check_return(uid_is_valid(uid), -EINVAL);
    check_return(ret, -EINVAL);
    OwnedString path, state, time;
    TRY(user_file(uid, &path));
    // Both keys come from one pass over the file, so the state and the time belong together.
    const int r = parse_env_file(nullptr, path.get(), "STATE", InOut(state), "REALTIME", InOut(time));
    if (r < 0)
        return r == -ENOENT ? -ENXIO : r;
    if (is_empty(state.get()) || is_empty(time.get()))
        return -EIO;
    // A file may exist for a user in another state, who then counts as not logged in.
    if (!streq_any(state.get(), "active", "online"))
        return -ENXIO;
    return safe_atollu(time.get(), ret);
}

// A missing file or key means an empty list: the result is 0, with *ret set to nullptr if it was
// asked for. Other errors are passed on.
static int user_list(uid_t uid, const char *key, char ***ret) {
    check_return(uid_is_valid(uid), -EINVAL);
    OwnedString path;
    TRY(user_file(uid, &path));
    const int r = read_state_words(path.get(), key, ret);
    if (r != -ENOENT && r != -ENODATA)
        return r;
    if (ret)
        *ret = nullptr;
    return 0;
}

int cv_uid_get_sessions(uid_t uid, int require_active, char ***ret) {
    return user_list(uid,
                     require_active == 0  ? "ONLINE_SESSIONS"
                     : require_active > 0 ? "ACTIVE_SESSIONS"
                                          : "SESSIONS",
                     ret);
}

int cv_uid_get_seats(uid_t uid, int require_active, char ***ret) {
    return user_list(uid,
                     require_active == 0  ? "ONLINE_SEATS"
                     : require_active > 0 ? "ACTIVE_SEATS"
                                          : "SEATS",
                     ret);
}

// Builds the path for a session id. For null, pid 0 asks for the caller's own session, and the
// errors of that lookup are passed on. The text found stays in own, which has to live until the
// path is joined.
static int session_file(const char *session, OwnedString *ret) {
    OwnedString own;
    if (!session) {
        TRY(cv_pid_get_session(0, Out(own)));
        session = own.get();
    }
    // The id becomes part of a path, so it is checked first, whether it was given or looked up.
    if (!session_id_valid(session))
        return -EINVAL;
    *ret = TRY_NEW(strjoin(SESSIONS, session));
    return 0;
}

// The common way to a session's key. A missing file gives -ENXIO, as there is no such session; a
// missing key gives when_unset, which is -ENODATA for optional keys and -EIO through
// session_get_required.
static int session_get_string(const char *session, const char *key, char **ret, int when_unset = -ENODATA) {
    check_return(ret, -EINVAL);
    OwnedString path;
    TRY(session_file(session, &path));
    const int r = read_state(path.get(), key, ret);
    return r == -ENOENT ? -ENXIO : r == -ENODATA ? when_unset : r;
}

// For what every session has.
static int session_get_required(const char *session, const char *key, char **ret) {
    return session_get_string(session, key, ret, -EIO);
}

// The answer and the errors share the return value, so callers must compare it with 0: used as a
// plain condition, -ENXIO would count as true.
int cv_session_is_active(const char *session) {
    OwnedString value;
    TRY(session_get_required(session, "ACTIVE", Out(value)));
    return parse_boolean(value.get());
}

int cv_session_is_remote(const char *session) {
    OwnedString value;
    TRY(session_get_string(session, "REMOTE", Out(value)));
    return parse_boolean(value.get());
}

int cv_session_get_state(const char *session, char **ret) {
    return session_get_required(session, "STATE", ret);
}

int cv_session_get_uid(const char *session, uid_t *ret) {
    check_return(ret, -EINVAL);
    OwnedString value;
    TRY(session_get_required(session, "UID", Out(value)));
    return parse_uid(value.get(), ret);
}

int cv_session_get_start_time(const char *session, uint64_t *ret) {
    check_return(ret, -EINVAL);
    OwnedString value;
    TRY(session_get_required(session, "REALTIME", Out(value)));
    return safe_atollu(value.get(), ret);
}

// For texts that a session may lack, which then give -ENODATA. The line for seat defines
// cv_session_get_seat, on which seat_file relies for a null seat.
#define SESSION_TEXT(name, key)                                                                              \
    int cv_session_get_##name(const char *session, char **ret) {                                             \
        return session_get_string(session, key, ret);                                                        \
    }
SESSION_TEXT(username, "USER")
SESSION_TEXT(seat, "SEAT")
SESSION_TEXT(tty, "TTY")
SESSION_TEXT(service, "SERVICE")
SESSION_TEXT(type, "TYPE")
SESSION_TEXT(class, "CLASS")
SESSION_TEXT(display, "DISPLAY")
SESSION_TEXT(remote_user, "REMOTE_USER")
SESSION_TEXT(remote_host, "REMOTE_HOST")

int cv_session_get_vt(const char *session, unsigned *ret) {
    check_return(ret, -EINVAL);
    OwnedString value;
    TRY(session_get_string(session, "VTNR", Out(value)));
    return safe_atou(value.get(), ret);
}

int cv_session_get_desktop(const char *session, char **ret) {
    check_return(ret, -EINVAL);
    OwnedString value;
    TRY(session_get_string(session, "DESKTOP", Out(value)));
    // The file holds this text escaped. The length of the unescaped text is reduced to 0, since
    // callers expect only 0 or an error.
    const ssize_t length = cunescape(value.get(), UnescapeFlags{}, ret);
    return length < 0 ? static_cast<int>(length) : 0;
}

int cv_session_get_leader(const char *session, pid_t *ret) {
    check_return(ret, -EINVAL);
    OwnedString value;
    TRY(session_get_string(session, "LEADER", Out(value)));
    return parse_pid(value.get(), ret);
}

// Works like session_file, but a null seat takes two steps: the caller's session, then that
// session's SEAT. A session without a seat therefore gives -ENODATA before any seat file is read.
static int seat_file(const char *seat, OwnedString *ret) {
    OwnedString own;
    if (!seat) {
        TRY(cv_session_get_seat(nullptr, Out(own)));
        seat = own.get();
    }
    if (!filename_is_valid(seat))
        return -EINVAL;
    *ret = TRY_NEW(strjoin(SEATS, seat));
    return 0;
}

// Any nonzero require_active asks for the active user alone, 0 for all users on the seat. A seat
// without a file or key has nobody on it, hence 0 and no error.
int cv_uid_is_on_seat(uid_t uid, int require_active, const char *seat) {
    check_return(uid_is_valid(uid), -EINVAL);
    OwnedString path, uids;
    TRY(seat_file(seat, &path));
    const int r = read_state(path.get(), require_active ? "ACTIVE_UID" : "UIDS", Out(uids));
    if (r == -ENOENT || r == -ENODATA)
        return 0;
    TRY(r);
    // The uid is compared as a whole word, so that 100 is not found in a list with 1000.
    const OwnedString wanted = TRY_NEW(format_text("%u", uid));
    const char *const words[] = {wanted.get(), nullptr};
    return string_contains_word_strv(uids.get(), nullptr, words, nullptr);
}

int cv_seat_get_active(const char *seat, char **ret_session, uid_t *ret_uid) {
    check_return(ret_session || ret_uid, -EINVAL);
    OwnedString path, session, uid;
    TRY(seat_file(seat, &path));
    const int r = parse_env_file(nullptr, path.get(), "ACTIVE", InOut(session), "ACTIVE_UID", InOut(uid));
    if (r < 0)
        return r == -ENOENT ? -ENXIO : r;
    // A missing key matters only if the caller asked for that value.
    if ((ret_session && !session) || (ret_uid && !uid))
        return -ENODATA;
    // Parsing may fail, so it comes before the session text is handed over; otherwise the caller
    // would get an error together with memory to free.
    if (ret_uid)
        TRY(parse_uid(uid.get(), ret_uid));
    if (ret_session)
        *ret_session = session.release();
    return 0;
}

// As many as there are sessions: the two lists belong together.
static int parse_uids(const char *text, size_t count, uid_t **ret) {
    // The array has room for exactly count uids. With count 2, "1000" ends at i = 1 and "1000 1000
    // 0" reaches a third word at i = 2; both give -EUCLEAN, the latter before anything is written
    // past the end.
    OwnedBlock<uid_t> uids(allocate<uid_t>(count));
    if (!uids)
        return -ENOMEM;
    for (size_t i = 0;; i++) {
        OwnedString word;
        if (TRY(extract_first_word(&text, Out(word))) == 0) {
            if (i != count)
                return -EUCLEAN;
            *ret = uids.release();
            return 0;
        }
        if (i == count)
            return -EUCLEAN;
        TRY(parse_uid(word.get(), &uids[i]));
    }
}

// Returns the number of sessions, also when no list is asked for. The outputs are filled after the
// last step that can fail, so an error leaves them untouched.
int cv_seat_get_sessions(const char *seat, char ***ret_sessions, uid_t **ret_uids, unsigned *ret_n_uids) {
    OwnedString path, session_line, uid_line;
    OwnedStrings sessions;
    OwnedBlock<uid_t> uids;
    TRY(seat_file(seat, &path));
    const int r =
        parse_env_file(nullptr, path.get(), "SESSIONS", InOut(session_line), "UIDS", InOut(uid_line));
    if (r < 0)
        return r == -ENOENT ? -ENXIO : r;
    const int count = session_line ? TRY(strv_split(Out(sessions), session_line.get())) : 0;
    // The uids are parsed only on request, and the count of sessions from the line above is what
    // they are held against.
    if (ret_uids && uid_line)
        TRY(parse_uids(uid_line.get(), static_cast<size_t>(count), Out(uids)));

    // This has to precede the release below, which empties uids. Without ret_uids or a UIDS line
    // the number is 0, even if there are sessions.
    if (ret_n_uids)
        *ret_n_uids = uids ? static_cast<unsigned>(count) : 0;
    if (ret_uids)
        *ret_uids = uids.release();
    if (ret_sessions)
        *ret_sessions = sessions.release();
    return count;
}

// A yes or no from the seat's file, returned directly; a missing file gives -ENXIO.
static int seat_can(const char *seat, const char *key) {
    OwnedString path;
    TRY(seat_file(seat, &path));
    const int r = read_state_boolean(path.get(), key);
    return r == -ENOENT ? -ENXIO : r;
}

int cv_seat_can_tty(const char *seat) { return seat_can(seat, "CAN_TTY"); }
int cv_seat_can_graphical(const char *seat) { return seat_can(seat, "CAN_GRAPHICAL"); }
// The same answer for every seat, without reading a file or looking at the name.
int cv_seat_can_multi_session(const char *) { return 1; }

// A folder that does not exist is an empty list, with 0 as its length.
static int list_files(const char *folder, char ***ret) {
    const int r = get_files_in_directory(folder, ret);
    if (r != -ENOENT)
        return r;
    if (ret)
        *ret = nullptr;
    return 0;
}

int cv_get_seats(char ***ret) { return list_files(SEATS, ret); }
int cv_get_sessions(char ***ret) { return list_files(SESSIONS, ret); }

int cv_get_uids(uid_t **ret) {
    OwnedStrings names;
    TRY(list_files(USERS, Out(names)));
    uid_t *uids = nullptr;
    // The guard refers to the variable, not to its present value, so it frees the right block even
    // after the array has moved while growing.
    OnExit discard([&] { free(uids); });
    size_t count = 0;
    for (const char *name : each_string(names)) {
        uid_t uid;
        // File names that are no uid are skipped and not counted. Running out of memory ends the
        // call.
        if (parse_uid(name, &uid) >= 0 && !greedy_append(uids, count, uid))
            return -ENOMEM;
    }
    if (ret) {
        *ret = uids;
        discard.dismiss();
    }
    return static_cast<int>(count);
}

int cv_get_machine_names(char ***ret) {
    OwnedStrings names, machines;
    TRY(list_files(MACHINES, Out(names)));
    int count = 0;
    for (const char *name : each_string(names)) {
        // Entries with the "unit:" prefix and names that are no valid host name are not machines
        // to list, so they do not count either.
        if (startswith(name, "unit:") || !hostname_is_valid(name, HostnameValidFlags{}))
            continue;
        TRY(strv_extend(InOut(machines), name));
        count++;
    }
    if (ret)
        *ret = machines.release();
    return count;
}

int cv_machine_get_class(const char *machine, char **ret) {
    check_return(machine, -EINVAL);
    check_return(ret, -EINVAL);
    // This name stands for the host itself. It is answered before the host name check and without
    // a file.
    if (streq(machine, ".host")) {
        *ret = TRY_NEW(copy_text("host")).release();
        return 0;
    }
    if (!hostname_is_valid(machine, HostnameValidFlags{}))
        return -EINVAL;
    const int r = read_state(TRY_NEW(strjoin(MACHINES, machine)).get(), "CLASS", ret);
    // A machine file is expected to have a class, so its lack is an I/O error and not a missing
    // property.
    return r == -ENOENT ? -ENXIO : r == -ENODATA ? -EIO : r;
}

// Returns the number of interfaces. A machine without NETIF has none: words stays empty, the loop
// does not run, and the result is 0 with a null array.
int cv_machine_get_ifindices(const char *machine, int **ret) {
    check_return(machine && hostname_is_valid(machine, HostnameValidFlags{}), -EINVAL);
    OwnedStrings words;
    const int r = read_state_words(TRY_NEW(strjoin(MACHINES, machine)).get(), "NETIF", Out(words));
    if (r < 0 && r != -ENODATA)
        return r == -ENOENT ? -ENXIO : r;

    int *indices = nullptr;
    OnExit discard([&] { free(indices); });
    size_t count = 0;
    for (const char *word : each_string(words)) {
        const int index = parse_ifindex(word);
        // One bad word fails the whole call, and the guard frees what was collected so far.
        if (index < 0)
            return -EUCLEAN;
        if (!greedy_append(indices, count, index))
            return -ENOMEM;
    }
    if (ret) {
        *ret = indices;
        discard.dismiss();
    }
    return static_cast<int>(count);
}

// Makes one inotify descriptor with a watch for the chosen category, or for all four if category
// is null. The handle returned is just that descriptor in the shape of a pointer and must not be
// dereferenced.
int cv_login_monitor_new(const char *category, cv_login_monitor **ret) {
    check_return(ret, -EINVAL);
    static constexpr struct {
        const char *category, *folder;
    } folders[] = {{"seat", SEATS}, {"session", SESSIONS}, {"uid", USERS}, {"machine", MACHINES}};

    OwnedFd fd(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
    if (!fd)
        return -errno;
    bool watches = false;
    for (const auto &known : folders) {
        if (category && !streq(category, known.category))
            continue;
        // Files renamed into the folder and files removed are reported; writing to a file in place
        // is not. One folder that cannot be watched fails the call, and the descriptor is closed.
        if (inotify_add_watch(fd.get(), known.folder, IN_MOVED_TO | IN_DELETE) < 0)
            return -errno;
        watches = true;
    }
    // No known category matched the name, so the descriptor would never report anything.
    if (!watches)
        return -EINVAL;
    *ret = fd_to_handle<cv_login_monitor>(fd.release());
    return 0;
}

// Closing the descriptor is all there is to release. The null result lets callers clear their
// variable in the same statement.
cv_login_monitor *cv_login_monitor_unref(cv_login_monitor *monitor) {
    if (monitor)
        safe_close(handle_to_fd(monitor));
    return nullptr;
}

// Drops the pending events unread, so that the descriptor stops being readable. To miss no change,
// flush first and read the state afterwards.
int cv_login_monitor_flush(cv_login_monitor *monitor) {
    check_return(monitor, -EINVAL);
    TRY(flush_fd(handle_to_fd(monitor)));
    return 0;
}

int cv_login_monitor_get_fd(cv_login_monitor *monitor) {
    check_return(monitor, -EINVAL);
    return handle_to_fd(monitor);
}

int cv_login_monitor_get_events(cv_login_monitor *monitor) {
    check_return(monitor, -EINVAL);
    return POLLIN;
}

// The monitor has no timer of its own, so the largest value is given in place of a deadline.
int cv_login_monitor_get_timeout(cv_login_monitor *monitor, uint64_t *ret_usec) {
    check_return(monitor, -EINVAL);
    check_return(ret_usec, -EINVAL);
    *ret_usec = UINT64_MAX;
    return 0;
}
