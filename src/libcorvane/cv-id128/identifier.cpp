/*
 * Converts 128-bit identifiers between bytes, text and files, looks up those of the machine, the
 * boot and the firmware, and makes random or derived ones. Reading goes from a path to a
 * descriptor, then through check_length(), which judges the form by its length, to
 * cv_id128_from_string(). The identifiers of the machine and the boot are kept for each thread in
 * a cache where the null identifier means that nothing has been read yet. Random and hashed
 * identifiers pass through id128_make_v4_uuid() last, so that they are valid UUIDs.
 */
#include "libcorvane/cv-id128/identifier.h"

#include "basic/files/file-opening.h"
#include "basic/files/mount-ids.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/regular-files.h"
#include "basic/files/syncing.h"
#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/random/random-source.h"
#include "basic/text/binary-text.h"
#include "basic/text/paths.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/sha256-digest.h"
#include "fundamental/text-basics.h"

#include <stdarg.h>

// Both lengths leave out the NUL: 32 digits, or 36 characters with the four dashes.
static constexpr size_t PLAIN_LENGTH = CV_ID128_STRING_MAX - 1;
static constexpr size_t UUID_LENGTH = CV_ID128_UUID_STRING_MAX - 1;

// The dashes of a UUID, as positions in its text.
static constexpr bool is_dash_position(size_t at) { return at == 8 || at == 13 || at == 18 || at == 23; }

// The position counts the dashes already written: after four bytes it is 8 and a dash goes in,
// after two more it is 8 + 1 + 4 = 13. The buffer needs 33 bytes, or 37 with dashes, as a NUL
// follows the digits.
static char *write_digits(cv_id128_t id, char *buffer, bool as_uuid) {
    char *end = buffer;
    for (const uint8_t byte : id.bytes) {
        if (as_uuid && is_dash_position(static_cast<size_t>(end - buffer)))
            *end++ = '-';
        *end++ = hexchar(byte >> 4);
        *end++ = hexchar(byte & 15);
    }
    *end = '\0';
    return buffer;
}

char *cv_id128_to_string(cv_id128_t id, char buffer[CV_ID128_STRING_MAX]) {
    check_return(buffer, nullptr);
    return write_digits(id, buffer, false);
}

char *cv_id128_to_uuid_string(cv_id128_t id, char buffer[CV_ID128_UUID_STRING_MAX]) {
    check_return(buffer, nullptr);
    return write_digits(id, buffer, true);
}

// Takes both forms. The result is written only on success, which the caches rely on to stay null
// after a failure, and a null ret makes this a mere check.
int cv_id128_from_string(const char *text, cv_id128_t *ret) {
    check_return(text, -EINVAL);
    // The length alone decides whether dashes are expected. A longer text counts as 37 here, is
    // taken for plain digits and fails below.
    const bool is_uuid = strnlen(text, UUID_LENGTH + 1) == UUID_LENGTH;
    cv_id128_t id;
    const char *p = text;
    for (uint8_t &byte : id.bytes) {
        // The increment runs only at a dash position, so a correct dash is stepped over and plain
        // digits are left alone.
        if (is_uuid && is_dash_position(static_cast<size_t>(p - text)) && *p++ != '-')
            return -EINVAL;
        const int high = unhexchar(p[0]);
        // The second character is looked at only when the first was a digit, so a text that ends
        // early is never read past its NUL.
        const int low = high < 0 ? high : unhexchar(p[1]);
        if (low < 0)
            return -EINVAL;
        byte = static_cast<uint8_t>(high << 4 | low);
        p += 2;
    }
    // Sixteen bytes are complete here; a 33rd digit, for example, is refused.
    if (*p)
        return -EINVAL;
    if (ret)
        *ret = id;
    return 0;
}

int id128_from_string_nonzero(const char *text, cv_id128_t *ret) {
    check(ret);
    cv_id128_t id;
    TRY(cv_id128_from_string(text, &id));
    if (cv_id128_is_null(id))
        return -ENXIO;
    *ret = id;
    return 0;
}

bool id128_is_valid(const char *text) {
    check(text);
    return cv_id128_from_string(text, nullptr) >= 0;
}

// A null text equals nothing and gives 0, but a malformed one gives a negative error. The result
// can't be used as a plain truth value.
int cv_id128_string_equal(const char *text, cv_id128_t id) {
    if (!text)
        return 0;
    cv_id128_t parsed;
    TRY(cv_id128_from_string(text, &parsed));
    return cv_id128_equal(parsed, id);
}

// The null identifier ends the list, so it can't be searched for itself. After a match one more
// argument is still fetched, which at the latest is that ending null.
bool cv_id128_in_set_sentinel(cv_id128_t id, ...) {
    va_list ids;
    va_start(ids, id);
    bool found = false;
    for (cv_id128_t candidate = va_arg(ids, cv_id128_t); !found && !cv_id128_is_null(candidate);
         candidate = va_arg(ids, cv_id128_t))
        found = cv_id128_equal(id, candidate);
    va_end(ids);
    return found;
}

// Whether a file's bytes, which may end with a newline, have one of the allowed lengths.
static int check_length(const char *text, size_t length, Id128Format format) {
    // The result is the length without the newline: 33 bytes that end in one are judged again as
    // 32. That happens once at most, since 32 and 36 have cases of their own.
    switch (length) {
    case 0:
        return -ENOMEDIUM;
    case sizeof("uninitialized") - 1:
    case sizeof("uninitialized\n") - 1:
        // Comparing just the bytes that were read covers the word both with its newline (14 bytes)
        // and without it (13).
        return strneq(text, "uninitialized\n", length) ? -ENOPKG : -EINVAL;
    case PLAIN_LENGTH + 1:
    case UUID_LENGTH + 1:
        if (text[length - 1] != '\n')
            return -EUCLEAN;
        return check_length(text, length - 1, format);
    case PLAIN_LENGTH:
        return format & ID128_FORMAT_PLAIN ? PLAIN_LENGTH : -EUCLEAN;
    case UUID_LENGTH:
        return format & ID128_FORMAT_UUID ? UUID_LENGTH : -EUCLEAN;
    default:
        return -EUCLEAN;
    }
}

int id128_read_fd(int fd, Id128Format format, cv_id128_t *ret) {
    check(fd >= 0);
    char text[UUID_LENGTH + 2]; // one more than the longest that is allowed
    // A file that is too long fills all 38 bytes, a length that check_length() refuses, so there
    // is no need to read on.
    const ssize_t n = loop_read(fd, text, sizeof(text), false);
    if (n < 0)
        return static_cast<int>(n);
    // The NUL replaces the newline or goes behind the last digit. Its index is 36 at most, within
    // the 38 bytes.
    text[TRY(check_length(text, static_cast<size_t>(n), format))] = '\0';
    cv_id128_t id;
    const int r = cv_id128_from_string(text, &id);
    // The length was right but the characters were not: that is bad content of the file, not a bad
    // argument.
    if (r < 0)
        return r == -EINVAL ? -EUCLEAN : r;
    if ((format & ID128_REFUSE_NULL) && cv_id128_is_null(id))
        return -ENOMEDIUM;
    if (ret)
        *ret = id;
    return 0;
}

int id128_read_at(int dir_fd, const char *path, Id128Format format, cv_id128_t *ret) {
    check(path);
    // A FIFO in the place of such a file holds nobody up.
    const OwnedFd fd(
        TRY(xopenat(dir_fd, path, O_RDONLY | O_CLOEXEC | O_NOCTTY | O_NONBLOCK, XOpenFlags{}, 0)));
    return id128_read_fd(fd.get(), format, ret);
}

int id128_write_fd(int fd, Id128Format format, cv_id128_t id) {
    check(fd >= 0);
    // A writer must name exactly one form; ID128_FORMAT_ANY has both bits set and fails here.
    check(ISPOWEROF2(format & ID128_FORMAT_ANY));
    if ((format & ID128_REFUSE_NULL) && cv_id128_is_null(id))
        return -ENOMEDIUM;
    const bool as_uuid = format & ID128_FORMAT_UUID;
    const size_t length = as_uuid ? UUID_LENGTH : PLAIN_LENGTH;
    char line[CV_ID128_UUID_STRING_MAX];
    // The newline takes the place of the NUL, so the line is no longer a C string and is written
    // by its length, 33 or 37 bytes.
    write_digits(id, line, as_uuid)[length] = '\n';
    TRY(loop_write(fd, line, length + 1));
    return format & ID128_SYNC_ON_WRITE ? fsync_full(fd) : 0;
}

int id128_write_at(int dir_fd, const char *path, Id128Format format, cv_id128_t id) {
    check(path);
    // Mode 0444 applies to later openings. The descriptor that creates the file can still write to
    // it.
    const OwnedFd fd(TRY(xopenat(
        dir_fd, path, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC | O_NOCTTY | O_NONBLOCK, XOpenFlags{}, 0444)));
    return id128_write_fd(fd.get(), format, id);
}

// Gives what a thread has read before, and reads it otherwise.
static int get_cached(cv_id128_t *cache, int (*read)(cv_id128_t *ret), cv_id128_t *ret) {
    // A null cache means "not read yet". This works because the readers refuse a null identifier,
    // and a failed read leaves the cache as it was, so the next call tries again.
    if (cv_id128_is_null(*cache))
        TRY(read(cache));
    if (ret)
        *ret = *cache;
    return 0;
}

int cv_id128_get_machine(cv_id128_t *ret) {
    // One cache for each thread needs no lock. A thread keeps its first answer even if the file
    // changes later.
    static thread_local cv_id128_t cache = {};
    return get_cached(
        &cache,
        [](cv_id128_t *id) {
            return id128_read_at(AT_FDCWD, "/etc/machine-id", ID128_FORMAT_PLAIN | ID128_REFUSE_NULL, id);
        },
        ret);
}

int cv_id128_get_boot(cv_id128_t *ret) {
    static thread_local cv_id128_t cache = {};
    return get_cached(
        &cache,
        [](cv_id128_t *id) {
            const int r = id128_read_at(AT_FDCWD, "/proc/sys/kernel/random/boot_id",
                                        ID128_FORMAT_UUID | ID128_REFUSE_NULL, id);
            // A missing file has two meanings: without /proc mounted it becomes -ENOSYS, otherwise
            // it stays -ENOENT.
            return r == -ENOENT && proc_mounted() == 0 ? -ENOSYS : r;
        },
        ret);
}

static int read_machine_file(int fd, cv_id128_t *ret) {
    // Takes over the descriptor. It may also be the negative error of the call that opened it,
    // which is passed on before anything is owned.
    const OwnedFd file(TRY(fd));
    return id128_read_fd(file.get(), ID128_FORMAT_PLAIN | ID128_REFUSE_NULL, ret);
}

int id128_get_machine(const char *root, cv_id128_t *ret) {
    // Only the running system's own identifier is cached; that of another root is read from its
    // file each time.
    if (empty_or_root(root))
        return cv_id128_get_machine(ret);
    return read_machine_file(open_regular("/etc/machine-id", root, CHASE_PREFIX_ROOT, nullptr), ret);
}

int id128_get_machine_at(int root_fd, cv_id128_t *ret) {
    check(root_fd >= 0 || root_fd == AT_FDCWD);
    // AT_FDCWD stands for the running system here, not for the working directory, and is tested
    // first so that it never reaches path_is_root_at().
    if (root_fd == AT_FDCWD || TRY(path_is_root_at(root_fd, nullptr)) > 0)
        return cv_id128_get_machine(ret);
    return read_machine_file(open_regular_at(root_fd, "/etc/machine-id", CHASE_AT_RESOLVE_IN_ROOT, nullptr),
                             ret);
}

int id128_get_product(cv_id128_t *ret) {
    check(ret);
    cv_id128_t id;
    // Read without ID128_REFUSE_NULL, so that all zeros reach the test below and get the same
    // error as all ones. The device tree is tried only when the first file doesn't exist; other
    // errors end the search.
    int r = id128_read_at(AT_FDCWD, "/sys/class/dmi/id/product_uuid", ID128_FORMAT_UUID, &id);
    if (r == -ENOENT)
        r = id128_read_at(AT_FDCWD, "/proc/device-tree/vm,uuid", ID128_FORMAT_UUID, &id);
    if (r < 0)
        return r;
    // Firmware whose maker never filled the field in.
    if (memeqbyte(0, id.bytes, sizeof(id.bytes)) || memeqbyte(0xff, id.bytes, sizeof(id.bytes)))
        return -EADDRNOTAVAIL;
    *ret = id;
    return 0;
}

// Overwrites six of the 128 bits: in byte 6 the upper four, so that 0xab becomes 0x4b, and in byte
// 8 the upper two, so that 0xff becomes 0xbf.
cv_id128_t id128_make_v4_uuid(cv_id128_t id) {
    id.bytes[6] = (id.bytes[6] & 0x0f) | 0x40; // random
    id.bytes[8] = (id.bytes[8] & 0x3f) | 0x80; // the usual layout
    return id;
}

int cv_id128_randomize(cv_id128_t *ret) {
    check_return(ret, -EINVAL);
    cv_id128_t id;
    random_bytes(id.bytes, sizeof(id.bytes));
    *ret = id128_make_v4_uuid(id);
    return 0;
}

// Keeps 16 of the 32 bytes of the digest, less the six bits that mark a UUID.
static cv_id128_t first_half(const uint8_t digest[SHA256_DIGEST_SIZE]) {
    cv_id128_t id;
    memcpy(id.bytes, digest, sizeof(id.bytes));
    return id128_make_v4_uuid(id);
}

cv_id128_t id128_digest(const void *data, size_t size) {
    check(data || size == 0);
    uint8_t digest[SHA256_DIGEST_SIZE];
    // With SIZE_MAX the data must be a text that ends in a NUL, which isn't hashed. Null data is
    // allowed only with size 0.
    return first_half(
        sha256_direct(data, size == SIZE_MAX ? strlen(static_cast<const char *>(data)) : size, digest));
}

int cv_id128_get_app_specific(cv_id128_t base, cv_id128_t application, cv_id128_t *ret) {
    check_return(ret, -EINVAL);
    check_return(!cv_id128_is_null(application), -ENXIO);
    uint8_t digest[SHA256_DIGEST_SIZE];
    // The base and the application have different roles here. Swapping them would change the
    // derived identifiers, and with them whatever was stored under those.
    hmac_sha256(base.bytes, sizeof(base.bytes), application.bytes, sizeof(application.bytes), digest);
    *ret = first_half(digest);
    return 0;
}

int cv_id128_get_machine_app_specific(cv_id128_t application, cv_id128_t *ret) {
    check_return(ret, -EINVAL);
    cv_id128_t machine;
    TRY(cv_id128_get_machine(&machine));
    return cv_id128_get_app_specific(machine, application, ret);
}

int cv_id128_get_boot_app_specific(cv_id128_t application, cv_id128_t *ret) {
    check_return(ret, -EINVAL);
    cv_id128_t boot;
    TRY(cv_id128_get_boot(&boot));
    return cv_id128_get_app_specific(boot, application, ret);
}

// Hashes the same 16 bytes that id128_compare_func() compares, so equal identifiers get equal
// hashes.
void id128_hash_func(const cv_id128_t *id, SiphashState *state) {
    siphash24_compress(id->bytes, sizeof(id->bytes), state);
}

int id128_compare_func(const cv_id128_t *a, const cv_id128_t *b) {
    return memcmp(a->bytes, b->bytes, sizeof(a->bytes));
}

const hash_ops id128_hash_ops = typed_hash_ops<id128_hash_func, id128_compare_func>;
const hash_ops id128_hash_ops_free = typed_hash_ops<id128_hash_func, id128_compare_func, free>;
