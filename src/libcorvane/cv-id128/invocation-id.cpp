// The identifier of the service run that this process belongs to: the manager leaves it in the environment
// and in the kernel's keyring.
#include "libcorvane/cv-id128/identifier.h"

#include "basic/numbers/number-parse.h"
#include "basic/users/user-identity.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <linux/keyctl.h>

using key_serial_t = int32_t;

// The system call reports failure through errno; this turns it into the negative error that the
// callers pass on.
static long keyctl(int operation, key_serial_t key, void *buffer, size_t size) {
    const long n = syscall(SYS_keyctl, operation, key, buffer, size, 0);
    return n < 0 ? -errno : n;
}

// The kernel returns the full size of the description with its NUL, even if it didn't fit. With a
// result of 300 for 256 bytes, the next round allocates 300; it loops because the key may change
// in between.
static int describe_key(key_serial_t key, char **ret) {
    for (size_t size = 256;;) {
        OwnedString text(TRY_NEW(allocate<char>(size)));
        const long n = keyctl(KEYCTL_DESCRIBE, key, text.get(), size);
        if (n < 0)
            return static_cast<int>(n);
        if (static_cast<size_t>(n) <= size) {
            check(n > 0 && text[n - 1] == '\0');
            *ret = text.release();
            return 0;
        }
        size = static_cast<size_t>(n);
    }
}

// Cuts the last field off the description "type;uid;gid;permissions;name".
static int take_last_field(char *description, const char **ret) {
    // The field points into the description, which is cut in place and must outlive it.
    char *separator = strrchr(description, ';');
    if (!separator)
        return -EUCLEAN;
    *separator = '\0';
    *ret = separator + 1;
    return 0;
}

// Anybody can make a key of that name. Root's can be trusted when others may only look at it.
static int check_key(char *description) {
    constexpr unsigned look = 0x01 | 0x02 | 0x08; // view, read, search
    // This is 0x0b0b0000: the possessor and the owner may look. A further bit, such as 0x04 for
    // writing or one for the group or others, leads to refusal.
    constexpr unsigned allowed = look << 24 | look << 16;
    const char *field;
    // With "user;0;0;0b0b0000;invocation_id" the first call drops the name and the second gives
    // the permissions; the loop below then takes the group and the user.
    TRY(take_last_field(description, &field));
    TRY(take_last_field(description, &field));
    unsigned permissions;
    const int r = safe_atou_full(field, 16, &permissions);
    if (r < 0)
        return r == -EINVAL ? -EUCLEAN : r;
    if (permissions & ~allowed)
        return -EPERM;
    for (int i = 0; i < 2; i++) { // group and user
        uid_t owner;
        TRY(take_last_field(description, &field));
        TRY(parse_uid(field, &owner));
        if (owner != 0)
            return -EPERM;
    }
    return 0;
}

static int read_from_keyring(cv_id128_t *ret) {
    const key_serial_t key =
        static_cast<key_serial_t>(syscall(SYS_request_key, "user", "invocation_id", nullptr, 0));
    // Without such a key, or without keyrings in the kernel, the process simply has no invocation.
    if (key == -1)
        return errno == ENOKEY || errno == ENOSYS ? -ENXIO : -errno;
    OwnedString description;
    TRY(describe_key(key, Out(description)));
    // The key's owner and permissions are judged before its content is used.
    TRY(check_key(description.get()));
    cv_id128_t id;
    const long n = keyctl(KEYCTL_READ, key, id.bytes, sizeof(id.bytes));
    if (n < 0)
        return static_cast<int>(n);
    // The payload is 16 raw bytes, not text. The kernel returns the full length of a longer one,
    // so that is noticed too.
    if (n != sizeof(id.bytes))
        return -EUCLEAN;
    *ret = id;
    return 0;
}

int cv_id128_get_invocation(cv_id128_t *ret) {
    static thread_local cv_id128_t cache = {};
    if (cv_id128_is_null(cache)) {
        // secure_getenv() gives null in programs that run with raised privileges, which then ask
        // the keyring.
        const char *text = secure_getenv("INVOCATION_ID");
        const int r = text ? cv_id128_from_string(text, &cache) : read_from_keyring(&cache);
        if (r < 0)
            return text && r == -EINVAL ? -EUCLEAN : r;
        // A null identifier can't be cached, as it means "not read yet".
        if (cv_id128_is_null(cache))
            return -ENOMEDIUM;
    }
    if (ret)
        *ret = cache;
    return 0;
}
