/*
 * Reads a secret from a file that begins with an id of the machine, or makes that file when the
 * flags ask for it. get_credential_host_secret derives the id, opens the directory and calls
 * try_host_secret until that yields the secret, fails or has used up its attempts. No lock spans
 * the whole: whoever sees that another process came first returns 0 and looks again. A file with a
 * foreign id is renamed after that id, and is read from there once the machine has this id again.
 */
#include "shared/secrets/host-secret.h"

#include "basic/files/directory-making.h"
#include "basic/files/file-identity.h"
#include "basic/files/file-kinds.h"
#include "basic/files/file-opening.h"
#include "basic/files/inode-flags.h"
#include "basic/files/temporary-files.h"
#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/process/capabilities.h"
#include "basic/random/random-source.h"
#include "basic/text/binary-text.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/owned-bytes.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/disks/block-devices.h"

#include <algorithm>
#include <inttypes.h>
#include <linux/capability.h>
#include <linux/fs.h>
#include <string.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

// Goes into the id that each file begins with. With another value here, existing files would look
// like another machine's and their secrets would no longer be found.
static constexpr cv_id128_t HOST_SECRET_APP_ID = CV_ID128("7fec448816e7571b2a858e7636d18335");
// A new file has 16 + 4096 = 4112 bytes. The larger limit only bounds what is read into memory
// before the id is compared.
static constexpr size_t SECRET_SIZE = 4096, FILE_SIZE_MAX = 16 * 1024 * 1024;
static constexpr unsigned FILE_ATTRIBUTES = FS_SECRM_FL | FS_NODUMP_FL | FS_SYNC_FL | FS_NOCOW_FL;
static constexpr int MAX_ATTEMPTS = 3;

namespace {

struct SecretFile {
    cv_id128_t machine;
    uint8_t secret[SECRET_SIZE];
};

} // namespace

static void warn_not_encrypted(int fd, HostSecretFlags flags, const char *dirname, const char *filename) {
    if (!(flags & HOST_SECRET_WARN_UNENCRYPTED))
        return;
    const int r = fd_is_encrypted(fd);
    if (r < 0)
        log_debug_errno(r, "Failed to determine if credential secret file '%s/%s' is encrypted.", dirname,
                        filename);
    else if (r == 0)
        log_warning("Credential secret file '%s/%s' is not located on encrypted media, using anyway.",
                    dirname, filename);
}

// The file has no name yet, or a temporary one where such files can't be linked.
static int open_new_file(int dir_fd, OwnedFd &ret_fd, OwnedString &ret_name) {
    // Linking a nameless file through its descriptor needs this capability. ret_name stays NULL on
    // this way, which tells the caller that there is nothing to unlink.
    if (have_effective_cap(CAP_DAC_READ_SEARCH) > 0) {
        ret_fd.reset(openat(dir_fd, ".", O_TMPFILE | O_WRONLY | O_CLOEXEC, 0400));
        if (ret_fd)
            return 0;
        log_debug_errno(errno,
                        "Failed to create temporary credential file with O_TMPFILE, proceeding without: %m");
    }
    // The 16 hex digits can't meet the 32 digits of a place for another machine's file in the same
    // directory.
    ret_name = TRY_NEW(format_text("credential.secret.%016" PRIx64, random_u64()));
    ret_fd.reset(openat(dir_fd, ret_name.get(), O_CREAT | O_EXCL | O_NOFOLLOW | O_WRONLY | O_CLOEXEC, 0400));
    if (ret_fd)
        return 0;
    const int error = errno;
    ret_name.reset(); // not ours
    return -error;
}

// -EEXIST: another process was faster.
static int make_credential_host_secret(int dir_fd, cv_id128_t machine_id, HostSecretFlags flags,
                                       const char *dirname, const char *filename, SecretBytes &ret) {
    OwnedFd fd;
    OwnedString temporary;
    TRY(open_new_file(dir_fd, fd, temporary));
    const OnExit remove([&] {
        if (temporary && unlinkat(dir_fd, temporary.get(), 0) < 0)
            log_debug_errno(errno, "Failed to remove temporary credential key: %m");
    });

    // This comes before the first write, since copy-on-write can only be switched off reliably
    // while a file is empty. Not every file system knows these attributes, so a failure doesn't
    // stop the making.
    const int attributes = chattr_full(fd.get(), nullptr, FILE_ATTRIBUTES, FILE_ATTRIBUTES, nullptr, nullptr,
                                       CHATTR_FALLBACK_BITWISE);
    if (attributes < 0)
        log_debug_errno(attributes, "Failed to set file attributes for secrets file, ignoring: %m");

    const Owned<SecretFile, erase_and_free> content(TRY_NEW(allocate_zeroed<SecretFile>()));
    content->machine = machine_id;
    TRY(crypto_random_bytes(content->secret, SECRET_SIZE));
    // Allocated before the file gets its name: if memory ran out afterwards, the call would fail
    // with the secret already in place.
    SecretBytes copy{Owned<void, erase_and_free>(TRY_NEW(memdup(content->secret, SECRET_SIZE))), SECRET_SIZE};
    TRY(loop_write(fd.get(), content.get(), sizeof *content));
    warn_not_encrypted(fd.get(), flags, dirname, filename);

    // Only now does the file appear under its real name, with id and secret complete, so no reader
    // meets half of it. If the name exists by then, -EEXIST makes try_host_secret ask for another
    // look.
    TRY(link_tmpfile_at(fd.get(), dir_fd, temporary.get(), filename, LINK_TMPFILE_SYNC));
    temporary.reset();
    ret = static_cast<SecretBytes &&>(copy);
    return 0;
}

static int find_location(OwnedString &ret_directory, OwnedString &ret_filename) {
    // In a program with raised privileges secure_getenv gives NULL, so the default path is taken
    // there whatever the environment says.
    const char *path = secure_getenv("CORVANE_CREDENTIAL_SECRET");
    if (!path)
        path = "/var/lib/corvane/credential.secret";
    else if (!path_is_absolute(path) || !path_is_normalized(path))
        return -EINVAL;
    TRY(path_extract_directory(path, Out(ret_directory)));
    TRY(path_extract_filename(path, Out(ret_filename)));
    return 0;
}

// The machine's id may be wrong for a while, as with a rescue system. What it has sealed before needs its
// secret when the id is right again, so each id has a place beside the file.
static OwnedString place_aside(const char *filename, const void *machine_id) {
    const OwnedString id(hexmem(machine_id, sizeof(cv_id128_t)));
    return id ? strjoin(filename, ".", id.get()) : nullptr;
}

// Unless somebody else is just doing so.
static int put_aside(int dir_fd, int fd, const void *machine_id, const char *dirname, const char *filename) {
    // Two processes may both have read the foreign id. The lock lasts until the caller closes its
    // descriptor, so the second waits here while the first renames the file.
    if (flock(fd, LOCK_EX) < 0)
        return log_debug_errno(errno, "Failed to flock %s/%s: %m", dirname, filename);
    struct stat status, present;
    if (fstat(fd, &status) < 0)
        return log_debug_errno(errno, "Failed to stat %s/%s: %m", dirname, filename);
    // By now the name may be missing or belong to a fresh file with this machine's id, which
    // mustn't be moved away. Comparing it with the inode behind fd tells.
    if (fstatat(dir_fd, filename, &present, AT_SYMLINK_NOFOLLOW) < 0 || !stat_inode_same(&status, &present))
        return 0;
    if (status.st_nlink > 1)
        return log_debug_errno(synthetic_errno(EPERM), "%s/%s unexpectedly has too many links.", dirname,
                               filename);
    const OwnedString place = TRY_NEW(place_aside(filename, machine_id));
    if (renameat(dir_fd, filename, dir_fd, place.get()) < 0)
        return log_debug_errno(errno, "Failed to put %s/%s aside: %m", dirname, filename);
    return 0;
}

// The type comes first, as the size only means something for a regular file. The mode must be 0400
// exactly, as open_new_file sets it, so even 0600 is refused. A file of 16 bytes would hold an id
// without a secret, so 17 is the least.
static int verify_file(const struct stat &status, const char *dirname, const char *filename) {
    const int r = stat_verify_regular(&status);
    if (r < 0)
        return log_debug_errno(r, "%s/%s is not a regular file: %m", dirname, filename);
    if (status.st_nlink > 1)
        return log_debug_errno(synthetic_errno(EPERM), "%s/%s has too many links, refusing.", dirname,
                               filename);
    if ((status.st_mode & 07777) != 0400)
        return log_debug_errno(synthetic_errno(EPERM), "%s/%s has permissive access mode, refusing.", dirname,
                               filename);
    if (static_cast<size_t>(status.st_size) <= sizeof(cv_id128_t))
        return log_debug_errno(synthetic_errno(EINVAL), "%s/%s is too small, refusing.", dirname, filename);
    if (static_cast<size_t>(status.st_size) > FILE_SIZE_MAX)
        return log_debug_errno(synthetic_errno(E2BIG), "%s/%s is too big, refusing.", dirname, filename);
    return 0;
}

// 1: the secret was read or made, 0: the file has changed meanwhile, look again.
static int try_host_secret(int dir_fd, cv_id128_t machine_id, HostSecretFlags flags, const char *dirname,
                           const char *filename, SecretBytes &ret) {
    // For credential.secret this is the same name with a dot and our own id in 32 hex digits. It
    // exists if this machine's file was put aside while the id was a different one.
    const OwnedString own = TRY_NEW(place_aside(filename, &machine_id));
    const bool is_aside = faccessat(dir_fd, own.get(), F_OK, AT_SYMLINK_NOFOLLOW) >= 0;
    const OwnedFd fd(openat(dir_fd, filename, O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NOCTTY));
    if (!fd) {
        // The secret of this id still exists, so it is used even without HOST_SECRET_GENERATE. The
        // inner call looks for a name with the id appended twice, which normally doesn't exist, so
        // it goes no deeper.
        if (errno == ENOENT && is_aside) // the other machine's couldn't be made
            return try_host_secret(dir_fd, machine_id, flags, dirname, own.get(), ret);
        if (errno != ENOENT || !(flags & HOST_SECRET_GENERATE))
            return log_debug_errno(errno, "Failed to open %s/%s: %m", dirname, filename);
        const int r = make_credential_host_secret(dir_fd, machine_id, flags, dirname, filename, ret);
        if (r == -EEXIST) {
            log_debug("Credential secret %s/%s appeared while we were creating it, rereading.", dirname,
                      filename);
            return 0;
        }
        return r < 0 ? log_debug_errno(r, "Failed to create credential secret %s/%s: %m", dirname, filename)
                     : 1;
    }

    struct stat status;
    if (fstat(fd.get(), &status) < 0)
        return log_debug_errno(errno, "Failed to stat %s/%s: %m", dirname, filename);
    // Removed between openat and fstat: the descriptor still works, but later callers wouldn't
    // find this secret any more.
    if (S_ISREG(status.st_mode) && status.st_nlink == 0)
        return 0;
    TRY(verify_file(status, dirname, filename));

    const size_t size = static_cast<size_t>(status.st_size);
    // The additional byte reveals a file that has grown since fstat: n is then size + 1, and the
    // read counts as failed.
    const OwnedSecret content(TRY_NEW(allocate<char>(size + 1)));
    const ssize_t n = loop_read(fd.get(), content.get(), size + 1, false);
    if (n < 0 || static_cast<size_t>(n) != size)
        return log_debug_errno(n < 0 ? static_cast<int>(n) : -EIO, "Failed to read %s/%s: %m", dirname,
                               filename);

    if (memcmp(content.get(), &machine_id, sizeof machine_id) != 0) {
        // The foreign file keeps the main name here and nothing is renamed back, so both ids keep
        // their secrets.
        if (is_aside)
            return try_host_secret(dir_fd, machine_id, flags, dirname, own.get(), ret);
        if (!(flags & HOST_SECRET_GENERATE))
            return log_debug_errno(synthetic_errno(ENOENT), "%s/%s belongs to another machine, ignoring.",
                                   dirname, filename);
        // The place is named after the id in the file, not ours. The next attempt then finds the
        // main name free and makes a new secret there.
        TRY(put_aside(dir_fd, fd.get(), content.get(), dirname, filename));
        return 0;
    }
    const size_t secret_size = size - sizeof machine_id;
    if (secret_size > SECRET_SIZE)
        return log_debug_errno(synthetic_errno(E2BIG), "%s/%s is too big, refusing.", dirname, filename);
    warn_not_encrypted(fd.get(), flags, dirname, filename);
    ret.data.reset(TRY_NEW(memdup(content.get() + sizeof machine_id, secret_size)));
    ret.size = secret_size;
    return 1;
}

// The caller owns the secret and has to erase and free it. With both outputs NULL the file is
// still read or made.
int get_credential_host_secret(HostSecretFlags flags, void **ret, size_t *ret_size) {
    cv_id128_t machine_id;
    TRY(cv_id128_get_machine_app_specific(HOST_SECRET_APP_ID, &machine_id));
    OwnedString directory, filename;
    TRY(find_location(directory, filename));

    (void) mkdirat_parents(AT_FDCWD, directory.get(), 0755);
    const OwnedFd dir_fd(open_mkdir_at(AT_FDCWD, directory.get(), O_CLOEXEC, 0755));
    if (!dir_fd)
        return log_debug_errno(dir_fd.get(), "Failed to create or open directory '%s': %m", directory.get());
    if (flags & HOST_SECRET_REFUSE_TMPFS) {
        const int r = fd_is_temporary_fs(dir_fd.get());
        if (r < 0)
            return log_debug_errno(r, "Failed to check directory '%s': %m", directory.get());
        if (r > 0)
            return log_debug_errno(synthetic_errno(ENOMEDIUM),
                                   "Directory '%s' is on a temporary file system, refusing.",
                                   directory.get());
    }

    // Only a result of 0 costs an attempt, errors return at once. Three cover a bad case: the
    // first puts a foreign file aside, the second loses the race to make a new one, and the third
    // reads the winner's.
    for (int attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
        SecretBytes secret;
        if (TRY(try_host_secret(dir_fd.get(), machine_id, flags, directory.get(), filename.get(), secret)) ==
            0)
            continue;
        if (ret)
            *ret = secret.data.release();
        if (ret_size)
            *ret_size = secret.size;
        return 0;
    }
    return log_debug_errno(synthetic_errno(EIO), "All attempts to create secret store in %s failed.",
                           directory.get());
}
