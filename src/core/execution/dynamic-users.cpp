/*
 * Provides users and groups whose numbers are reserved while units need them. Each name has a
 * socket pair that serves as a store with one place: a datagram in it holds the number and, if the
 * number is dynamic, the descriptor of its locked file. The manager creates and counts the objects
 * and hands the sockets to executors or over a reload as text lines with descriptors. Whoever
 * first realizes a name chooses a number and stores it; later callers read it and put it back.
 * Taking the datagram out for good and removing the file ends the reservation.
 */
#include "core/execution/dynamic-users.h"

#include "basic/collections/key-hashing.h"
#include "basic/files/file-locks.h"
#include "basic/files/line-reading.h"
#include "basic/io/descriptor.h"
#include "basic/io/io-vectors.h"
#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "basic/random/random-source.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "basic/users/passwd-files.h"
#include "basic/users/system-ids.h"
#include "basic/users/user-identity.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/collections/descriptor-set.h"
#include "shared/state/state-lines.h"
#include "shared/users/ipc-removal.h"
#include "shared/users/name-cache.h"

#include <fcntl.h>
#include <grp.h>
#include <initializer_list>
#include <limits.h>
#include <pwd.h>
#include <stddef.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

// It lies under /run, which starts empty at boot, so reservations don't outlive the running
// system.
#define LOCK_FOLDER "/run/corvane/dynamic-uid"

// ---- What waits in the socket pair ----

namespace {

// Dynamic numbers are reserved by the lock on their file; those of existing accounts need none.
struct StoredId {
    uid_t id = UID_INVALID;
    // An flock lock belongs to the open file, not to one descriptor. A copy that waits in the
    // socket therefore keeps the number reserved after the process that chose it has closed its
    // own.
    OwnedFd lock_file;
};

// Taking the datagram and putting it back is one step for the manager and all executors.
class StorageLock {
public:
    // The first socket itself is what gets locked, as the processes that share the store have it
    // anyway. Without LOCK_NB this waits for the current holder.
    explicit StorageLock(const DynamicUser *d)
        : fd_(d->storage_socket[0]), result_(posix_lock(d->storage_socket[0], LOCK_EX)) {}
    // A copy would unlock a second time, possibly while the first is still relied on.
    StorageLock(const StorageLock &) = delete;
    ~StorageLock() {
        if (result_ >= 0)
            (void) posix_lock(fd_, LOCK_UN);
    }
    // A constructor can't return an error, so callers check this before they touch the sockets.
    int result() const { return result_; }

private:
    int fd_, result_;
};

} // namespace

// Empties the store, so the caller must hold a StorageLock and push the content back unless the
// number is to be given up. With MSG_DONTWAIT an empty store gives -EAGAIN at once.
static int dynamic_user_pop(const DynamicUser *d, StoredId *ret) {
    uid_t id;
    struct iovec data = {&id, sizeof id};
    int fd;
    const ssize_t size = receive_one_fd_iov(d->storage_socket[0], &data, 1, MSG_DONTWAIT, &fd);
    if (size < 0)
        return static_cast<int>(size);
    // Owned before the size is checked, so that a malformed datagram doesn't leak its descriptor.
    OwnedFd lock_file(fd);
    if (size != sizeof id)
        return -EBADMSG;
    ret->id = id;
    ret->lock_file = static_cast<OwnedFd &&>(lock_file);
    return 0;
}

// Sends into the second socket what dynamic_user_pop receives from the first. For an existing
// account there is no file, and the number goes alone. The kernel makes its own reference to the
// file, so the caller may close its descriptor afterwards.
static int dynamic_user_push(const DynamicUser *d, const StoredId &stored) {
    const struct iovec data = iovec_of(&stored.id, sizeof stored.id);
    const ssize_t r =
        send_one_fd_iov_sa(d->storage_socket[1], stored.lock_file.get(), &data, 1, nullptr, 0, MSG_DONTWAIT);
    return r < 0 ? static_cast<int>(r) : 0;
}

// -EAGAIN: nothing is stored.
static int read_stored(const DynamicUser *d, StoredId *ret) {
    // Held over both steps: between them the store is empty, and another process would take that
    // for a name without a number.
    const StorageLock lock(d);
    TRY(lock.result());
    TRY(dynamic_user_pop(d, ret));
    return dynamic_user_push(d, *ret);
}

static void flush_name_cache() {
    // The function wants pointers to writable characters, which string literals don't give.
    char passwd[] = "passwd", group[] = "group";
    char *databases[] = {passwd, group, nullptr};
    (void) nscd_flush_cache(databases);
}

// ---- Reserving a number ----

static OwnedString lock_path(uid_t uid) { return format_text(LOCK_FOLDER "/%u", uid); }

// Links from the number to the name and back, for programs that can't ask the manager.
static void make_uid_symlinks(uid_t uid, const char *name, bool create) {
    // For the number 62000 and the name "web", "direct:62000" points to "web" and "direct:web" to
    // "62000". The targets are plain text to be read from the link, not files. An old link is
    // removed first, since symlink() doesn't replace one; with create false it ends there.
    const OwnedString number = format_text("%u", uid);
    if (!number)
        return;
    const char *ends[] = {number.get(), name};
    for (int i : {0, 1}) {
        const OwnedString path = strjoin(LOCK_FOLDER "/direct:", ends[i]);
        if (!path)
            return;
        (void) unlink(path.get());
        if (create && symlink(ends[1 - i], path.get()) < 0)
            log_warning_errno(errno, "Failed to symlink \"%s\": %m", path.get());
    }
}

// Before the descriptor is closed: whoever opens the file meanwhile finds that it has gone.
static void unlink_uid_lock(const StoredId &stored, const char *name) {
    // Without a file the number belongs to an existing account, and there is nothing to remove.
    if (!stored.lock_file)
        return;
    if (const OwnedString path = lock_path(stored.id))
        (void) unlink(path.get());
    make_uid_symlinks(stored.id, name, false);
}

// Lock files don't tell of numbers used outside this scheme, so the user and group databases are
// asked, and IPC objects owned by the number count as well. The false makes clean_ipc_internal
// look without removing.
static bool is_used_by_system(uid_t id) {
    return getpwuid(id) || getgrgid(id) || clean_ipc_internal(id, id, false) > 0;
}

// A file that is left over may hold a longer name. Writing "web" over "database" gives "web", a
// line end and the rest "base"; cutting the file to the 4 bytes written removes the rest.
static int write_name(int fd, const char *name) {
    const struct iovec line[] = {iovec_of(name), iovec_of("\n")};
    const ssize_t size = static_cast<ssize_t>(iovec_total_size(line, 2)), written = pwritev(fd, line, 2, 0);
    // A short write sets no errno, hence -EIO.
    if (written != size)
        return written < 0 ? -errno : -EIO;
    return ftruncate(fd, size) < 0 ? -errno : 0;
}

// 1: the number is reserved, 0: somebody has it.
static int reserve_uid(uid_t uid, const char *name, StoredId *ret) {
    const OwnedString path = TRY_NEW(lock_path(uid));
    OwnedFd fd;
    // Another process may unlink the file between open() and flock(). The lock would then be on a
    // file without a name, while a third process could create and lock a new one under the same
    // path, so the loop opens it again.
    for (struct stat status = {}; status.st_nlink == 0;) { // 0: removed before it was locked
        fd.reset(open(path.get(), O_RDWR | O_CREAT | O_NOFOLLOW | O_NOCTTY | O_CLOEXEC, 0600));
        if (!fd)
            return -errno;
        // Doesn't wait: a number that is locked is in use, and the caller tries another.
        if (flock(fd.get(), LOCK_EX | LOCK_NB) < 0)
            return errno == EAGAIN || errno == EBUSY ? 0 : -errno;
        if (fstat(fd.get(), &status) < 0)
            return -errno;
    }
    // Declared after fd, so on an early return it runs first and the file goes while it is still
    // locked.
    OnExit remove_file([&] { (void) unlink(path.get()); });
    // Checked with the lock held, so that two processes can't both find the number free and take
    // it.
    if (is_used_by_system(uid))
        return 0;
    TRY(write_name(fd.get(), name));
    remove_file.dismiss();
    make_uid_symlinks(uid, name, true);
    ret->id = uid;
    ret->lock_file = static_cast<OwnedFd &&>(fd);
    return 1;
}

// Both ends belong to the range, hence the + 1. With a range of 10 to 14 there are 5 numbers, and
// 23 gives 10 + 23 % 5 = 13.
static uid_t uid_in_range(uint32_t number) {
    return DYNAMIC_UID_MIN + number % (DYNAMIC_UID_MAX - DYNAMIC_UID_MIN + 1);
}

// The same name gets the same number on every boot, if it can.
static uid_t uid_from_name(const char *name) {
    // Has to stay fixed: another key would give the names other numbers, which then no longer
    // match the owners of directories from earlier runs.
    static constexpr uint8_t key[16] = {0x5b, 0x0e, 0xc7, 0x92, 0x3d, 0x41, 0xf8, 0x6a,
                                        0xe4, 0x17, 0xb9, 0x2c, 0x80, 0xd3, 0x65, 0x9f};
    return uid_in_range(static_cast<uint32_t>(siphash24(name, strlen(name), key)));
}

// First the owners of directories that the unit had before, then the name's own number, then any.
static int pick_uid(char **suggested_paths, const char *name, StoredId *ret) {
    (void) mkdir(LOCK_FOLDER, 0755);
    enum { SUGGESTED, FROM_NAME, RANDOM } source = SUGGESTED;
    // Passes that yield no candidate count too. Without suggested paths, the first pass moves on
    // to the name, the second tries the name's number, and 97 are left for random ones.
    for (int attempts = 99; attempts > 0; attempts--) {
        uid_t candidate;
        if (source == SUGGESTED) {
            struct stat status;
            if (!suggested_paths || !*suggested_paths) {
                source = FROM_NAME;
                continue;
            }
            // Directories that don't exist yet, or whose owner isn't in the dynamic range, are
            // passed over.
            if (stat(*suggested_paths++, &status) < 0 || !uid_is_dynamic(status.st_uid))
                continue;
            candidate = status.st_uid;
        } else if (source == FROM_NAME) {
            candidate = uid_from_name(name);
            // Changed before the attempt, so the name's number is tried once and a taken one leads
            // on to random numbers.
            source = RANDOM;
        } else {
            uint32_t number;
            random_bytes(&number, sizeof number);
            candidate = uid_in_range(number);
        }
        // Zero means taken and leads to the next pass; a real error ends the search.
        if (TRY(reserve_uid(candidate, name, ret)) > 0)
            return 0;
    }
    return -EBUSY;
}

// ---- From the name to the number ----

// Accounts that exist anyway, and names that are numbers. 1: found, 0: the name is free.
static int find_existing(const char *name, bool is_user, uid_t *ret_id, gid_t *ret_gid) {
    uid_t uid;
    gid_t gid, group;
    if (parse_uid(name, &uid) >= 0) {
        *ret_id = *ret_gid = uid;
        return 1;
    }
    // The lookups may change the pointers they get, so each works on its own copy and name stays
    // as it was.
    const char *user_name = name, *group_name = name;
    const bool user_exists = get_user_creds(&user_name, &uid, &gid, nullptr, nullptr, {}) >= 0;
    if (is_user && user_exists) {
        *ret_id = uid;
        *ret_gid = gid;
        return 1;
    }
    const bool group_exists = get_group_creds(&group_name, &group, {}) >= 0;
    if (!is_user && group_exists) {
        *ret_id = *ret_gid = group;
        return 1;
    }
    // The name exists, but as the other kind, such as a group when a user is wanted. A dynamic
    // number under that name would contradict the existing one, so this is an error and not a free
    // name.
    return user_exists || group_exists ? -EILSEQ : 0;
}

static int choose_id(DynamicUser *d, char **suggested_paths, bool is_user, uid_t *ret_id, gid_t *ret_gid) {
    // Keeps programs that honour this lock from adding an account between the check and the
    // reservation. If /etc is read-only, the lock can't be had and the work goes on without it.
    OwnedFd database_lock(take_etc_passwd_lock(nullptr));
    if (!database_lock && database_lock.get() != -EROFS)
        return database_lock.get();
    StoredId chosen, faster;
    gid_t gid;
    // With a dynamic number, the group gets the same number as the user.
    if (TRY(find_existing(d->name, is_user, &chosen.id, &gid)) == 0) {
        TRY(pick_uid(suggested_paths, d->name, &chosen));
        gid = chosen.id;
    }
    // Covers errors as well as the case that another process was faster. It runs before chosen
    // closes its file, and does nothing for existing accounts.
    OnExit give_back([&] { unlink_uid_lock(chosen, d->name); });
    {
        const StorageLock lock(d);
        TRY(lock.result());
        // The store was empty when the caller looked, but choosing took place without the storage
        // lock, so it has to be looked at again.
        const int r = dynamic_user_pop(d, &faster);
        if (r < 0 && r != -EAGAIN)
            return r;
        // Exactly one datagram goes back: the one found here, or else the new choice.
        TRY(dynamic_user_push(d, r < 0 ? chosen : faster));
        if (r >= 0) { // another process stored one meanwhile
            // If either side is dynamic, the stored number wins, so that all processes agree. If
            // both come from existing accounts, the own result stays: with a user "web" of 100 and
            // a group "web" of 200, the store may hold 100 while a group is asked for.
            const bool differs = chosen.lock_file || faster.lock_file;
            *ret_id = differs ? faster.id : chosen.id;
            *ret_gid = differs ? faster.id : gid;
            return 0;
        }
    }
    give_back.dismiss();
    // Released before the flush, so that others don't wait for the lock meanwhile.
    database_lock.reset();
    flush_name_cache();
    *ret_id = chosen.id;
    *ret_gid = gid;
    return 0;
}

// The account was removed: the next one to ask decides anew.
static void forget_existing(const DynamicUser *d) {
    // The store is looked at again under the lock, as another process may have put a dynamic
    // number there in the meantime. That one is pushed back; a number without a file is dropped.
    const StorageLock lock(d);
    StoredId stored;
    if (lock.result() >= 0 && dynamic_user_pop(d, &stored) >= 0 && stored.lock_file)
        (void) dynamic_user_push(d, stored);
}

static int dynamic_user_realize(DynamicUser *d, char **suggested_paths, uid_t *ret_uid, gid_t *ret_gid,
                                bool is_user) {
    check(d);
    check(ret_gid);
    // A null ret_uid stands for a request for a group, and the two must agree.
    check(is_user == !!ret_uid);
    uid_t id;
    gid_t gid;
    StoredId stored;
    // Three outcomes count: an empty store means that a number has to be chosen, a file means that
    // the stored number is valid for user and group alike, and a number without a file means that
    // the account is looked up again.
    const int r = read_stored(d, &stored);
    if (r == -EAGAIN)
        TRY(choose_id(d, suggested_paths, is_user, &id, &gid));
    else if (r < 0)
        return r;
    else if (stored.lock_file)
        id = gid = stored.id;
    else if (TRY(find_existing(d->name, is_user, &id, &gid)) == 0) {
        // By name, as a user and a group that are called alike share what is stored, but not the number.
        forget_existing(d);
        return -ESRCH;
    }
    if (ret_uid)
        *ret_uid = id;
    *ret_gid = gid;
    return 0;
}

// Takes the datagram without putting it back, which ends the reservation. The file is removed
// while stored still holds the lock, and stored closes it on return. If nothing was stored, there
// is nothing to flush either.
static void dynamic_user_close(DynamicUser *d) {
    StoredId stored;
    {
        const StorageLock lock(d);
        if (lock.result() < 0 || dynamic_user_pop(d, &stored) < 0)
            return;
        unlink_uid_lock(stored, d->name);
    }
    flush_name_cache();
}

// ---- Objects ----

// Takes the sockets over on success.
static int dynamic_user_add(Manager *m, const char *name, const int storage_socket[2], DynamicUser **ret) {
    // The name lies at the end of the object itself: "web" needs 4 bytes with its null byte, added
    // to the offset of the field.
    const size_t size = strlen(name) + 1;
    OwnedBlock<DynamicUser> d(static_cast<DynamicUser *>(calloc(1, offsetof(DynamicUser, name) + size)));
    if (!d)
        return -ENOMEM;
    // Must come before the object is put into the map, since the key points to this copy and not
    // to the caller's string.
    memcpy(d->name, name, size);
    if (m)
        TRY(hashmap_ensure_put(&m->dynamic_users, &string_hash_ops, d->name, d.get()));
    // Set after the map has accepted the object, as dynamic_user_free takes a manager as the sign
    // that there is an entry to remove.
    d->manager = m;
    // Nothing can fail from here on, so after an error the sockets still belong to the caller.
    d->storage_socket[0] = storage_socket[0];
    d->storage_socket[1] = storage_socket[1];
    *ret = d.release();
    return 0;
}

// Returns 1 for a new object and 0 for a known one, with a reference added in both cases. A known
// object may have no references left, which is why its count is raised directly and not through
// dynamic_user_ref.
int dynamic_user_acquire(Manager *m, const char *name, DynamicUser **ret) {
    check(m);
    check(name);
    check(ret);
    if (auto *known = hashmap_get<DynamicUser>(m->dynamic_users, name)) {
        known->n_ref++;
        *ret = known;
        return 0;
    }
    if (!valid_user_group_name(name, VALID_USER_ALLOW_NUMERIC))
        return -EINVAL;
    OwnedFdPair sockets;
    // Datagrams keep their bounds, so the number and its descriptor arrive together as one
    // message.
    if (socketpair(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0, sockets.fds) < 0)
        return -errno;
    DynamicUser *d;
    TRY(dynamic_user_add(m, name, sockets.fds, &d));
    (void) sockets.release(0);
    (void) sockets.release(1);
    d->n_ref = 1;
    *ret = d;
    return 1;
}

DynamicUser *dynamic_user_ref(DynamicUser *d) {
    if (d) {
        check(d->n_ref > 0 && d->n_ref < UINT_MAX);
        d->n_ref++;
    }
    return d;
}

// It stays until the vacuum, even without references.
static unsigned dynamic_user_unref(DynamicUser *d) {
    check(d->n_ref > 0);
    return --d->n_ref;
}

DynamicUser *dynamic_user_free(DynamicUser *d) {
    if (!d)
        return nullptr;
    // Objects made without a manager are in no map. Freeing closes this process's sockets but
    // doesn't remove the lock file; that is for dynamic_user_close.
    if (d->manager)
        hashmap_remove_value(d->manager->dynamic_users, d->name, d);
    safe_close_pair(d->storage_socket);
    free(d);
    return nullptr;
}

// With close_user false, just the objects go and the lock files stay. The loop removes the entry
// it is at, through dynamic_user_free.
void dynamic_user_vacuum(Manager *m, bool close_user) {
    check(m);
    for (DynamicUser *d : values<DynamicUser>(m->dynamic_users)) {
        if (d->n_ref > 0)
            continue;
        if (close_user) {
            log_debug("Removing orphaned dynamic user %s", d->name);
            dynamic_user_close(d);
        }
        dynamic_user_free(d);
    }
}

// ---- The user and the group of one unit ----

int dynamic_creds_make(Manager *m, const char *user, const char *group, DynamicCreds **ret) {
    check(m);
    check(ret);
    if (!user && !group) {
        *ret = nullptr;
        return 0;
    }
    // If the group can't be acquired, this gives back the reference to the user. Its object then
    // waits for the vacuum.
    Owned<DynamicCreds, dynamic_creds_unref> creds(allocate_zeroed<DynamicCreds>());
    if (!creds)
        return -ENOMEM;
    if (user)
        TRY(dynamic_user_acquire(m, user, &creds->user));
    // A missing group or one of the same name shares the user's object, with a second reference.
    // That way the two fields can be released one by one without asking whether they are equal.
    if (group && !(user && streq(user, group)))
        TRY(dynamic_user_acquire(m, group, &creds->group));
    else
        creds->group = dynamic_user_ref(creds->user);
    *ret = creds.release();
    return 0;
}

DynamicCreds *dynamic_creds_unref(DynamicCreds *creds) {
    if (creds)
        for (DynamicUser *d : {creds->user, creds->group})
            if (d)
                dynamic_user_unref(d);
    free(creds);
    return nullptr;
}

// In contrast to dynamic_creds_unref, the last reference ends the reservation at once. For a
// shared object the first pass lowers the count from 2 to 1, and the second reaches 0 and frees
// it.
DynamicCreds *dynamic_creds_destroy(DynamicCreds *creds) {
    if (creds)
        for (DynamicUser *d : {creds->user, creds->group})
            if (d && dynamic_user_unref(d) == 0) {
                dynamic_user_close(d);
                dynamic_user_free(d);
            }
    free(creds);
    return nullptr;
}

// ---- Over a reload of the manager, and to the executor ----

int dynamic_user_serialize_one(DynamicUser *d, const char *key, FILE *f, FDSet *fds) {
    check(key);
    check(f);
    check(fds);
    if (!d || d->storage_socket[0] < 0 || d->storage_socket[1] < 0)
        return 0;
    int copies[2];
    for (int end : {0, 1}) {
        // The line names descriptors, so they have to travel in the set along with it. A line
        // looks like "web 12 13", with the receiving socket first.
        copies[end] = fdset_put_dup(fds, d->storage_socket[end]);
        if (copies[end] < 0)
            return log_error_errno(copies[end], "Failed to add dynamic user storage fd to serialization: %m");
    }
    TRY(serialize_item_format(f, key, "%s %i %i", d->name, copies[0], copies[1]));
    return 0;
}

int dynamic_user_serialize(Manager *m, FILE *f, FDSet *fds) {
    check(m);
    // One user that can't be written doesn't keep the others from being handed over.
    for (DynamicUser *d : values<DynamicUser>(m->dynamic_users))
        (void) dynamic_user_serialize_one(d, "dynamic-user", f, fds);
    return 0;
}

// Errors are logged at most and not returned; *ret is then left untouched, so the caller has to
// set it beforehand.
void dynamic_user_deserialize_one(Manager *m, const char *value, FDSet *fds, DynamicUser **ret) {
    check(value);
    check(fds);
    OwnedString name, numbers[2];
    if (extract_many_words(&value, nullptr, 0, Out(name), Out(numbers[0]), Out(numbers[1]), nullptr) != 3 ||
        !is_empty(value)) {
        log_debug("Unable to parse dynamic user line.");
        return;
    }
    OwnedFdPair sockets;
    for (int end : {0, 1}) {
        sockets.fds[end] = deserialize_fd(fds, numbers[end].get());
        if (sockets[end] < 0)
            return;
    }
    DynamicUser *d;
    const int r = dynamic_user_add(m, name.get(), sockets.fds, &d);
    if (r < 0) {
        log_debug_errno(r, "Failed to add dynamic user: %m");
        return;
    }
    (void) sockets.release(0);
    (void) sockets.release(1);
    // Without ret the object starts with no references and is subject to the vacuum until somebody
    // acquires it by name. With ret the caller gets the one reference.
    if (ret) {
        d->n_ref++;
        *ret = d;
    }
}

// ---- Lookups ----

int dynamic_user_current(DynamicUser *d, uid_t *ret) {
    check(d);
    StoredId stored;
    TRY(read_stored(d, &stored));
    // The number of an existing account is treated like an empty store, as these lookups are about
    // dynamic users.
    if (!uid_is_dynamic(stored.id))
        return -EAGAIN;
    if (ret)
        *ret = stored.id;
    return 0;
}

int dynamic_user_lookup_name(Manager *m, const char *name, uid_t *ret) {
    check(m);
    check(name);
    auto *d = hashmap_get<DynamicUser>(m->dynamic_users, name);
    const int r = d ? dynamic_user_current(d, ret) : -ESRCH;
    return r == -EAGAIN ? -ESRCH : r;
}

int dynamic_user_lookup_uid(Manager *m, uid_t uid, char **ret) {
    check(m);
    check(ret);
    if (!uid_is_dynamic(uid))
        return -ESRCH;
    const OwnedString path = TRY_NEW(lock_path(uid));
    OwnedString name;
    // Reads the name that write_name put there. An empty file is one that was created but not yet
    // filled, and counts as not found.
    const int r = read_one_line_file(path.get(), Out(name));
    if (r == 0 || r == -ENOENT)
        return -ESRCH;
    if (r < 0)
        return r;
    // The file may be left over, or belong to another manager.
    uid_t current;
    // The name leads back to the number through the store, and both must match before the name is
    // handed out.
    TRY(dynamic_user_lookup_name(m, name.get(), &current));
    if (current != uid)
        return -ESRCH;
    *ret = name.release();
    return 0;
}

// ---- For the executor ----

int dynamic_creds_realize(DynamicCreds *creds, char **suggested_paths, uid_t *uid, gid_t *gid) {
    check(creds);
    check(uid);
    check(gid);
    uid_t user = UID_INVALID;
    gid_t group = GID_INVALID;
    // Sets the group too, so a unit with just a user gets a complete pair.
    if (creds->user)
        TRY(dynamic_user_realize(creds->user, suggested_paths, &user, &group, true));
    // A separate group replaces the one that came with the user. With an existing user of 100 and
    // a dynamic group of 62000, the result is 100 and 62000. A shared object isn't asked twice.
    if (creds->group && creds->group != creds->user)
        TRY(dynamic_user_realize(creds->group, suggested_paths, nullptr, &group, false));
    *uid = user;
    *gid = group;
    return 0;
}

// Frees the objects whatever their counts are, so nobody else in the process may still use them. A
// shared object is freed once.
void dynamic_creds_done(DynamicCreds *creds) {
    check(creds);
    if (creds->group != creds->user)
        dynamic_user_free(creds->group);
    dynamic_user_free(creds->user);
    *creds = {};
}

// Closes the sockets and keeps the objects, so the names can still be read. The null for a shared
// group avoids going through the same pair twice.
void dynamic_creds_close(DynamicCreds *creds) {
    check(creds);
    for (DynamicUser *d : {creds->user, creds->group != creds->user ? creds->group : nullptr})
        if (d)
            safe_close_pair(d->storage_socket);
}
