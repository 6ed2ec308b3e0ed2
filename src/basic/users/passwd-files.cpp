#include "basic/users/passwd-files.h"

#include "basic/files/file-locks.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/text-basics.h"

#include <grp.h>
#include <gshadow.h>
#include <pwd.h>
#include <shadow.h>

static int stream_error() { return errno > 0 ? -errno : -EIO; }

template <auto put, typename Entry> static int put_entry(const Entry *entry, FILE *stream) {
    check(entry);
    check(stream);
    errno = 0;
    return put(entry, stream) == 0 ? 0 : stream_error();
}

template <auto get, typename Entry> static int get_entry(FILE *stream, Entry **ret) {
    check(stream);
    check(ret);
    errno = 0;
    Entry *entry = get(stream);
    if (!entry && errno != 0 && errno != ENOENT)
        return stream_error();
    *ret = entry;
    return entry != nullptr;
}

int putpwent_sane(const struct passwd *entry, FILE *stream) { return put_entry<putpwent>(entry, stream); }
int putspent_sane(const struct spwd *entry, FILE *stream) { return put_entry<putspent>(entry, stream); }
int putgrent_sane(const struct group *entry, FILE *stream) { return put_entry<putgrent>(entry, stream); }
int putsgent_sane(const struct sgrp *entry, FILE *stream) { return put_entry<putsgent>(entry, stream); }

int fgetpwent_sane(FILE *stream, struct passwd **ret) { return get_entry<fgetpwent>(stream, ret); }
int fgetspent_sane(FILE *stream, struct spwd **ret) { return get_entry<fgetspent>(stream, ret); }
int fgetgrent_sane(FILE *stream, struct group **ret) { return get_entry<fgetgrent>(stream, ret); }
int fgetsgent_sane(FILE *stream, struct sgrp **ret) { return get_entry<fgetsgent>(stream, ret); }

const struct passwd *user_in_files(uid_t uid) {
    const OwnedStream users(fopen("/etc/passwd", "re"));
    struct passwd *user = nullptr;
    while (users && fgetpwent_sane(users.get(), &user) > 0 && user->pw_uid != uid)
        ;
    return user;
}

bool is_group_member_in_files(uid_t uid, gid_t gid) {
    const struct passwd *user = user_in_files(uid);
    const OwnedStream groups(fopen("/etc/group", "re"));
    struct group *group;
    bool is_member = user && user->pw_gid == gid;
    while (user && !is_member && groups && fgetgrent_sane(groups.get(), &group) > 0)
        is_member = group->gr_gid == gid && strv_contains(group->gr_mem, user->pw_name);
    return is_member;
}

int take_etc_passwd_lock(const char *root) {
    const OwnedString path = path_join(root, "/etc/.pwd.lock");
    if (!path)
        return log_oom_debug();

    // Links in the tree lead no further than its root.
    OwnedFd folder(chase_and_open_parent(
        "/etc/.pwd.lock", root, CHASE_PREFIX_ROOT | CHASE_MKDIR_0755 | CHASE_NOFOLLOW_FINAL, nullptr));
    if (!folder)
        return log_debug_errno(folder.get(), "Cannot open %s: %m", path.get());
    OwnedFd lock(
        openat(folder.get(), ".pwd.lock", O_WRONLY | O_CREAT | O_CLOEXEC | O_NOCTTY | O_NOFOLLOW, 0600));
    if (!lock)
        return log_debug_errno(errno, "Cannot open %s: %m", path.get());
    const int r = unposix_lock(lock.get(), LOCK_EX);
    if (r < 0)
        return log_debug_errno(r, "Locking %s failed: %m", path.get());
    return lock.release();
}

bool valid_gecos(const char *text) {
    return text && utf8_is_valid(text) && !string_has_cc(text, nullptr) && !strchr(text, ':');
}

bool valid_home(const char *path) {
    return !is_empty(path) && valid_gecos(path) && path_is_absolute(path) && path_is_normalized(path);
}

char *mangle_gecos(const char *text) {
    check(text);
    char *copy = strdup(text);
    if (!copy)
        return nullptr;
    for (char *p = copy; *p;) {
        const int length = utf8_encoded_valid_unichar(p, SIZE_MAX);
        if (length <= 0 || is_control(*p) || *p == ':')
            *p++ = ' ';
        else
            p += length;
    }
    return copy;
}
