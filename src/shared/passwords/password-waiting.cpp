/*
 * Keeps passwords in the user's kernel keyring for a short time and lets questions wait for one to
 * turn up there. add_to_keyring_and_log merges new passwords into the key and then touches the
 * PASSWORD_QUESTIONS directory; a WaitingQuestion that watches this directory wakes up and reads
 * the key again. The same inotify descriptor reports changes of the flag file. The watches have to
 * be set before wait() is called, which also minds the deadline and the caller's own descriptors.
 */
#include "shared/passwords/password-waiting.h"

#include "basic/files/making-and-removing.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/owned-bytes.h"
#include "fundamental/result.h"
#include "shared/labels/labelled-files.h"

#include <linux/keyctl.h>
#include <sys/inotify.h>
#include <sys/syscall.h>
#include <unistd.h>

constexpr unsigned CACHE_SECONDS = 150;

// ---- The cache: a key whose payload holds the passwords with NUL between them ----

int keyring_read(int32_t serial, void **ret, size_t *ret_size) {
    // KEYCTL_READ returns the full size of the payload even where the room is too small. A payload
    // of 250 bytes is tried with room for 100, 200 and then 400.
    for (size_t room = 100;; room *= 2) {
        OwnedSecret payload(TRY_NEW(static_cast<char *>(malloc(room + 1))));
        const long size = syscall(SYS_keyctl, KEYCTL_READ, serial, payload.get(), room, 0);
        if (size < 0)
            return -errno;
        if (static_cast<size_t>(size) > room)
            continue;
        // This NUL is not counted in the returned size.
        payload[size] = 0;
        if (ret)
            *ret = payload.release();
        if (ret_size)
            *ret_size = static_cast<size_t>(size);
        return 0;
    }
}

static int read_cache(const char *key_name, strv *ret) {
    const long serial = syscall(SYS_request_key, "user", key_name, nullptr, 0);
    // A kernel without keyrings, or one that denies access, counts as an empty cache, so that the
    // caller can go on and ask.
    if (serial < 0)
        return ERRNO_IS_NOT_SUPPORTED(errno) || errno == EPERM ? -ENOKEY : -errno;
    SecretBytes payload;
    TRY(keyring_read(static_cast<int32_t>(serial), Out(payload.data), &payload.size));
    *ret = strv_parse_nulstr_full(static_cast<const char *>(payload.data.get()), payload.size, false);
    return *ret ? 0 : -ENOMEM;
}

int ask_password_keyring(const char *key_name, AskPasswordFlags flags, char ***ret) {
    check(key_name);
    check(ret);
    return flags & ASK_PASSWORD_CACHED_OK ? read_cache(key_name, ret) : -EUNATCH;
}

// All passwords with NUL between them, in one block that is erased afterwards.
static int join_passwords(strv_view passwords, SecretBytes *ret) {
    // For "ab" and "c" the block takes 3 + 2 = 5 bytes and the payload is the first 4: ab, NUL, c.
    // The list must not be empty, or size - 1 would wrap; add_to_keyring_and_log turns empty lists
    // away.
    size_t size = 0;
    for (const char *password : each_string(passwords))
        size += strlen(password) + 1;
    char *at = TRY_NEW(static_cast<char *>(malloc(size)));
    ret->data.reset(at);
    ret->size = size - 1;
    for (const char *password : each_string(passwords))
        at = stpcpy(at, password) + 1;
    return 0;
}

static int add_to_cache(const char *key_name, strv_view passwords) {
    OwnedSecrets all;
    const int r = read_cache(key_name, Out(all));
    // A missing key is an empty list. After another failure nothing is written, as that would
    // replace passwords that could not be read.
    if (r < 0 && r != -ENOKEY)
        return r;
    if (TRY(strv_extend_strv(InOut(all), passwords, true)) == 0)
        return 0;
    SecretBytes payload;
    TRY(join_passwords(all.get(), &payload));
    // add_key updates a key of the same name in this keyring, so the merged list takes the place
    // of the old one.
    const long serial =
        syscall(SYS_add_key, "user", key_name, payload.data.get(), payload.size, KEY_SPEC_USER_KEYRING);
    if (serial < 0)
        return -errno;
    // Set again after each write, so the time counts from the last addition.
    if (syscall(SYS_keyctl, KEYCTL_SET_TIMEOUT, serial, CACHE_SECONDS, 0, 0) < 0)
        log_debug_errno(errno, "Failed to adjust kernel keyring key timeout: %m");
    // The changed timestamps are what IN_ATTRIB reports to waiting questions, so this must come
    // after the key is written.
    if (mkdir_p_label(PASSWORD_QUESTIONS, 0755) >= 0) // touch() alone would make a file
        (void) touch(PASSWORD_QUESTIONS);
    log_debug("Added key to kernel keyring as %li.", serial);
    return 1;
}

void add_to_keyring_and_log(const char *key_name, AskPasswordFlags flags, strv_view passwords) {
    if (!key_name || !(flags & ASK_PASSWORD_CACHE_RESULT) || strv_is_empty(passwords))
        return;
    const int r = add_to_cache(key_name, passwords);
    // The caller already has its password, so a failure here is only logged.
    if (r < 0)
        log_debug_errno(r, "Failed to add password to kernel keyring: %m");
}

// ---- Waiting ----

int WaitingQuestion::watch(const char *path) {
    if (!changes)
        changes.reset(inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
    // Attributes are the count of links, too.
    return !changes || inotify_add_watch(changes.get(), path, IN_ATTRIB) < 0 ? -errno : 0;
}

int WaitingQuestion::watch_flag_file() { return flag_file ? watch(flag_file) : 0; }

int WaitingQuestion::watch_cache(strv *ret) {
    if (!key_name || !(flags & ASK_PASSWORD_CACHED_OK))
        return 0;
    // In this order, so that no answer is missed in between. Only root can make the directory.
    (void) mkdir_p_label(PASSWORD_QUESTIONS, 0755);
    const int watched = watch(PASSWORD_QUESTIONS);
    // Without the directory the cache is still read once, just not watched.
    if (watched < 0 && watched != -ENOENT)
        return watched;
    const int r = ask_password_keyring(key_name, flags, ret);
    return r == -ENOKEY ? 0 : r < 0 ? r : 1;
}

int WaitingQuestion::wait(struct pollfd *fds, size_t n, strv *ret) {
    for (;;) {
        // The deadline is a moment, not a span, so the time left is worked out again in each
        // round.
        usec_t timeout = USEC_INFINITY;
        if (until > 0 && until != USEC_INFINITY)
            timeout = usec_sub(until, now(CLOCK_MONOTONIC));
        if (flag_file && access(flag_file, F_OK) < 0)
            return -errno;
        // Without a watch the descriptor is negative, and poll skips such entries.
        fds[n - 1] = {.fd = changes.get(), .events = POLLIN, .revents = 0};
        const int r = ppoll_usec(fds, n, timeout);
        if (r == -EINTR)
            continue;
        if (TRY(r) == 0)
            return -ETIME;
        if (!fds[n - 1].revents)
            return 0;
        (void) flush_fd(changes.get());
        if (key_name && flags & ASK_PASSWORD_CACHED_OK) {
            const int cached = ask_password_keyring(key_name, flags, ret);
            if (cached != -ENOKEY)
                return cached < 0 ? cached : 1;
        }
        // The result counts the ready entries. With 2, one of them is the caller's and must be
        // looked at now; with 1 it was only the watch, so the loop checks the flag file and waits
        // again.
        if (r > 1)
            return 0;
    }
}
