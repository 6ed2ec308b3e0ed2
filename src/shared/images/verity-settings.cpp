/*
 * Fills a VeritySettings with a root hash, its signature and the path of a hash tree, either from
 * attributes and files beside an image or from a JSON object in a signature partition inside it.
 * Both loaders gather their finds in local owners and hand them over only after the last step that
 * can fail, so an error leaves the caller's struct as it was. The loader for side files keeps
 * values that are already set; the one for the partition compares a hash that is set and then
 * replaces both hash and signature. Each can be switched off by its own environment variable.
 */
#include "shared/images/verity-settings.h"

#include "basic/files/device-paths.h"
#include "basic/files/extended-attributes.h"
#include "basic/files/file-reading.h"
#include "basic/files/line-reading.h"
#include "basic/files/regular-files.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/binary-text.h"
#include "basic/text/environment-block.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/images/dissected-images.h"
#include "shared/json/json-read.h"

#include <fcntl.h>
#include <string.h>
#include <unistd.h>

// Comes to 4194304 bytes and bounds both the partition and a signature file found beside the
// image.
constexpr uint64_t SIGNATURE_PARTITION_MAX = uint64_t{4} << 20;

namespace {

// Bytes that were read or decoded.
struct Bytes {
    OwnedBlock<void> data;
    size_t size = 0;
};

// The hash of one of the two protected file systems, in the image's attribute or else in the file next to it.
struct HashSource {
    PartitionDesignator designator;
    const char *attribute, *suffix, *signature_suffix;
};

} // namespace

constexpr HashSource HASH_SOURCES[] = {
    {PARTITION_ROOT, "user.verity.roothash", ".roothash", ".roothash.p7s"},
    {PARTITION_USR, "user.verity.usrhash", ".usrhash", ".usrhash.p7s"},
};

// Keeps the designator and clears the rest, so a second call frees only null pointers and the
// struct can be loaded again.
void verity_settings_done(VeritySettings *verity) {
    check(verity);
    free(verity->root_hash);
    free(verity->root_hash_sig);
    free(verity->data_path);
    *verity = {.designator = verity->designator};
}

// Of "/srv/os.raw" the first 7 characters are kept, while "/srv/os.img" loses nothing and becomes
// "/srv/os.img.verity". The caller owns the result.
char *build_auxiliary_path(const char *image, const char *suffix) {
    check(image && suffix);
    const char *raw = endswith(image, ".raw");
    const int length = static_cast<int>(raw ? raw - image : strlen(image));
    return format_text("%.*s%s", length, image, suffix).release();
}

// Only a value that parses as false forbids the way; an unset variable or one that can't be parsed
// permits it.
bool verity_way_is_allowed(const char *variable) {
    const int r = getenv_bool_secure(variable);
    if (r < 0 && r != -ENXIO)
        log_debug_errno(r, "Failed to parse $%s, ignoring: %m", variable);
    return r != 0;
}

// ---- Files next to an image ----
// The service manager itself reads them, and whoever owns the folder may have put anything there.

static int read_hash_text(const HashSource &source, const char *image, char **ret) {
    const int r = getxattr_at_malloc(AT_FDCWD, image, source.attribute, AT_SYMLINK_FOLLOW, ret);
    // Only a missing image or attribute leads on to the file. Any other error ends the search, so
    // that a hash isn't quietly taken from elsewhere.
    if (r >= 0 || (r != -ENOENT && !ERRNO_IS_XATTR_ABSENT(r)))
        return r;
    const OwnedString path = TRY_NEW(OwnedString(build_auxiliary_path(image, source.suffix)));
    OwnedStream f;
    const int q = fopen_regular(path.get(), nullptr, {}, nullptr, Out(f));
    return q == -ENOENT ? 0 : q < 0 ? q : read_line(f.get(), LONG_LINE_MAX, ret);
}

// With the designator unknown, root is tried before /usr, and the first text found settles it: if
// only "os.usrhash" exists, the first round finds nothing and the second sets PARTITION_USR. A
// given path bypasses both attribute and side file, and failing to read it is an error.
static int find_hash(const char *image, const char *given_path, PartitionDesignator *designator, Bytes *ret) {
    OwnedString text;
    if (given_path) {
        TRY(read_one_line_file(given_path, Out(text)));
        if (*designator < 0)
            *designator = PARTITION_ROOT;
    } else
        for (const HashSource &source : HASH_SOURCES)
            if (!text && (*designator < 0 || *designator == source.designator)) {
                TRY(read_hash_text(source, image, Out(text)));
                if (text)
                    *designator = source.designator;
            }
    if (!text)
        return 0;
    TRY(unhexmem(text.get(), Out(ret->data), &ret->size));
    // Sixteen bytes need 32 hex digits: a hash of 64 digits decodes to 32 bytes and passes, one of
    // 30 digits to 15 bytes and fails.
    return ret->size < VERITY_ROOT_HASH_MIN ? -EINVAL : 0;
}

static int find_signature(const char *image, const char *given_path, PartitionDesignator *designator,
                          Bytes *ret) {
    const auto read = [&](const char *path, PartitionDesignator of) {
        OwnedString data;
        const int r = given_path
                          ? read_full_file(path, Out(data), &ret->size)
                          : read_regular(path, nullptr, {}, SIGNATURE_PARTITION_MAX, Out(data), &ret->size);
        // A missing signature is no error, unlike a missing hash file that was given: the data
        // stays null and the search can go on.
        if (r == -ENOENT)
            return 0;
        TRY(r);
        ret->data.reset(data.release());
        if (*designator < 0)
            *designator = of;
        return ret->size == 0 ? -EINVAL : 0;
    };
    if (given_path) {
        TRY(read(given_path, PARTITION_ROOT));
        if (*designator < 0) // also without the file
            *designator = PARTITION_ROOT;
        return 0;
    }
    // Once find_hash has found a hash, the designator is settled and one suffix is tried. Both
    // come into question only when the hash was set beforehand and the designator is unknown.
    for (const HashSource &source : HASH_SOURCES)
        if (!ret->data && (*designator < 0 || *designator == source.designator)) {
            const OwnedString path =
                TRY_NEW(OwnedString(build_auxiliary_path(image, source.signature_suffix)));
            TRY(read(path.get(), source.designator));
        }
    return 0;
}

int verity_settings_load(VeritySettings *verity, const char *image, const char *root_hash_path,
                         const char *root_hash_sig_path) {
    check(verity && image);
    PartitionDesignator designator = verity->designator;
    check(designator < 0 || designator == PARTITION_ROOT || designator == PARTITION_USR);
    if (is_device_path(image) || !verity_way_is_allowed("CORVANE_DISSECT_VERITY_SIDECAR"))
        return 0;

    Bytes hash, signature;
    if (!verity->root_hash)
        TRY(find_hash(image, root_hash_path, &designator, &hash));
    // Without a hash there is nothing that a signature could vouch for, so a given signature path
    // is then ignored.
    if ((verity->root_hash || hash.data) && !verity->root_hash_sig)
        TRY(find_signature(image, root_hash_sig_path, &designator, &signature));
    OwnedString data_path;
    if (!verity->data_path) {
        data_path = TRY_NEW(OwnedString(build_auxiliary_path(image, ".verity")));
        if (access(data_path.get(), F_OK) < 0) {
            // Only absence is tolerated; a path that can't be checked, say for lack of permission,
            // fails the whole load.
            if (errno != ENOENT)
                return -errno;
            data_path.reset();
        }
    }

    if (hash.data) {
        verity->root_hash = static_cast<uint8_t *>(hash.data.release());
        verity->root_hash_size = hash.size;
    }
    if (signature.data) {
        verity->root_hash_sig = static_cast<uint8_t *>(signature.data.release());
        verity->root_hash_sig_size = signature.size;
    }
    if (data_path)
        verity->data_path = data_path.release();
    if (verity->designator < 0)
        verity->designator = designator;
    return 1;
}

// ---- The partition with the signature ----

static int decode_field(JsonVariant *object, const char *name, const char *what,
                        int (*decode)(const char *text, void **ret, size_t *ret_size), Bytes *ret) {
    JsonVariant *field = json_variant_by_key(object, name);
    if (!field)
        return log_debug_errno(synthetic_errno(EINVAL), "Signature JSON object lacks '%s' field.", name);
    if (!json_variant_is_string(field))
        return log_debug_errno(synthetic_errno(EINVAL),
                               "'%s' field of signature JSON object is not a string.", name);
    const int r = decode(json_variant_string(field), Out(ret->data), &ret->size);
    return r < 0 ? log_debug_errno(r, "Failed to parse %s field: %m", what) : 0;
}

static int read_signature_partition(const DissectedPartition &p, int fd, OwnedJson &ret) {
    if (p.offset == UINT64_MAX || p.size == UINT64_MAX)
        return -EINVAL;
    if (p.size > SIGNATURE_PARTITION_MAX)
        return log_debug_errno(synthetic_errno(EFBIG),
                               "Verity signature partition is larger than 4M, refusing.");
    // The additional zero byte ends the text even when the JSON fills the partition to its last
    // byte.
    const OwnedString text = TRY_NEW(OwnedString(static_cast<char *>(calloc(p.size + 1, 1))));
    const ssize_t n = pread(fd, text.get(), p.size, static_cast<off_t>(p.offset));
    if (n < 0)
        return -errno;
    if (static_cast<uint64_t>(n) != p.size)
        return -EIO;
    // The parser gets the text only up to its first NUL, so what follows must be padding. In a
    // partition of 8 bytes, "{}" and six zeros pass, while a nonzero byte at index 5 is refused
    // instead of going unnoticed.
    for (size_t i = strlen(text.get()); i < p.size; i++)
        if (text[i])
            return log_debug_errno(synthetic_errno(EINVAL), "Signature data contains embedded NUL byte.");
    const int r = json_parse_with_source(text.get(), nullptr, {}, Out(ret), nullptr, nullptr);
    return r < 0 ? log_debug_errno(r, "Failed to parse signature JSON data: %m") : 0;
}

int dissected_image_load_verity_sig_partition(DissectedImage *m, int fd, VeritySettings *verity) {
    check(m && fd >= 0 && verity);
    // A hash without a signature doesn't end the matter here, because the partition can supply the
    // signature for it.
    if ((verity->root_hash && verity->root_hash_sig) ||
        !verity_way_is_allowed("CORVANE_DISSECT_VERITY_EMBEDDED"))
        return 0;
    PartitionDesignator data = verity->designator;
    // With no designator, root wins if the image has a signature partition for it. Otherwise /usr
    // is assumed, and the test below returns 0 if that one is missing too.
    if (data < 0)
        data = m->partitions[PARTITION_ROOT_VERITY_SIG].found ? PARTITION_ROOT : PARTITION_USR;
    const PartitionDesignator d = partition_verity_sig_of(data);
    check(d >= 0);
    if (!m->partitions[d].found)
        return 0;

    OwnedJson object;
    Bytes hash, signature;
    TRY(read_signature_partition(m->partitions[d], fd, object));
    TRY(decode_field(object.get(), "rootHash", "root hash", unhexmem, &hash));
    if (hash.size < VERITY_ROOT_HASH_MIN)
        return log_debug_errno(synthetic_errno(EINVAL), "Root hash in signature JSON data is too short.");
    // The sizes are compared first, so memcmp stays within both blocks: 32 bytes against 16 differ
    // without a byte being read.
    if (verity->root_hash &&
        (hash.size != verity->root_hash_size || memcmp(hash.data.get(), verity->root_hash, hash.size) != 0)) {
        const OwnedString found(hexmem(hash.data.get(), hash.size)),
            configured(hexmem(verity->root_hash, verity->root_hash_size));
        return log_debug_errno(synthetic_errno(EINVAL),
                               "Root hash in signature JSON data (%s) doesn't match configured hash (%s).",
                               or_none(found.get()), or_none(configured.get()));
    }
    TRY(decode_field(object.get(), "signature", "signature", unbase64mem, &signature));
    if (signature.size == 0)
        return log_debug_errno(synthetic_errno(EINVAL), "Signature in signature JSON data is empty.");

    // Nothing can fail from here on. The old blocks are freed even where the hash was equal, since
    // the new ones take their place.
    verity->designator = data;
    free(verity->root_hash);
    free(verity->root_hash_sig);
    verity->root_hash = static_cast<uint8_t *>(hash.data.release());
    verity->root_hash_size = hash.size;
    verity->root_hash_sig = static_cast<uint8_t *>(signature.data.release());
    verity->root_hash_sig_size = signature.size;
    return 1;
}
