/*
 * Sets up and commits the machine identifier. machine_id_setup opens the file, takes the
 * identifier that is given, read or generated, and stores it; where /etc can't take it or it's
 * meant to stay transient, install_transient writes it below /run and bind-mounts that file over
 * the one in /etc. machine_id_commit reverses this later: it reads the identifier through the
 * mount, replaces the covered file from within a private mount namespace and then drops the mount.
 * A PlacedFile keeps the parent folder open, so that opening, mounting and unmounting all refer to
 * the same place.
 */
#include "shared/machine/machine-identity.h"

#include "basic/files/file-kinds.h"
#include "basic/files/mount-ids.h"
#include "basic/files/mount-points.h"
#include "basic/files/regular-files.h"
#include "basic/files/safe-lookup.h"
#include "basic/files/syncing.h"
#include "basic/files/temporary-files.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/process/namespace-entry.h"
#include "basic/process/process-facts.h"
#include "basic/system/virtualization.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/credentials/credential-names.h"
#include "shared/labels/labelled-files.h"

#include <initializer_list>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#define MACHINE_ID "/etc/machine-id"
#define TRANSIENT_MACHINE_ID "/run/machine-id"

constexpr Id128Format MACHINE_ID_FORMAT = ID128_FORMAT_PLAIN | ID128_REFUSE_NULL;

namespace {

// A file below a root, held by its folder, so that no link of an image can lead what follows out of it.
struct PlacedFile {
    OwnedString path; // for messages
    OwnedFd folder;
    OwnedString name;

    int find(const char *root, const char *file, ChaseFlags flags = ChaseFlags{}) {
        // Set before the lookup, so that messages can name the file even if that fails; a failed
        // allocation leaves it empty, hence or_none in the callers.
        path = TRY_NEW(path_join(root, file));
        folder.reset(TRY(chase_and_open_parent(file, root, CHASE_PREFIX_ROOT | flags, Out(name))));
        return 0;
    }
    int open(int flags) const {
        // O_NOFOLLOW refuses a link in the last place, and O_NONBLOCK keeps a FIFO from blocking
        // the call before fd_verify_regular can reject it. The mode matters only with O_CREAT.
        OwnedFd fd(
            openat(folder.get(), name.get(), flags | O_NOFOLLOW | O_CLOEXEC | O_NOCTTY | O_NONBLOCK, 0444));
        if (!fd)
            return -errno;
        TRY(fd_verify_regular(fd.get())); // images may hold anything there
        return fd.release();
    }
    // For system calls that take no descriptor.
    OwnedString call_path() const { return format_text("/proc/self/fd/%i/%s", folder.get(), name.get()); }
};

} // namespace

// 1 when the file can be written, 0 when it can only be read.
static int open_machine_id(const char *root, PlacedFile *file, OwnedFd *ret) {
    // Without a mask a created file gets exactly the 0444 of PlacedFile::open. The mask belongs to
    // the whole process, so it's put back on every way out.
    const mode_t old = umask(0);
    const OnExit restore([&] { umask(old); });

    const int found = file->find(root, MACHINE_ID, CHASE_MKDIR_0755);
    if (found < 0)
        return log_error_errno(found, "Cannot open %s: %m", or_none(file->path.get()));
    // A missing file is created here and holds no identifier yet, so machine_id_setup goes on to
    // choose one. If writing is refused, a file that can only be read will do, even an empty one,
    // because a transient file can be mounted over it.
    const int writable = file->open(O_RDWR | O_CREAT);
    if (writable >= 0) {
        ret->reset(writable);
        return 1;
    }
    const int readable = file->open(O_RDONLY);
    if (readable >= 0) {
        ret->reset(readable);
        return 0;
    }
    if (writable == -EROFS && readable == -ENOENT)
        return log_error_errno(readable,
                               "System cannot boot: Missing /etc/machine-id and /etc is mounted read-only.\n"
                               "Booting up is supported only when:\n"
                               "1) /etc/machine-id exists and is populated.\n"
                               "2) /etc/machine-id exists and is empty.\n"
                               "3) /etc/machine-id is missing and /etc is writable.\n");
    return log_error_errno(readable, "Cannot open %s: %m", file->path.get());
}

static int acquire_machine_id_from_credential(cv_id128_t *ret) {
    void *content = nullptr;
    int r = read_credential_with_decryption("system.machine_id", &content, nullptr);
    const OwnedSecret text(static_cast<char *>(content));
    if (r == 0)
        return -ENXIO;
    if (r < 0)
        return log_warning_errno(r, "Failed to read system.machine_id credential, ignoring: %m");
    r = id128_from_string_nonzero(text.get(), ret);
    if (r < 0)
        return log_warning_errno(r, "Failed to parse system.machine_id credential, ignoring: %m");
    log_info("Initializing machine ID from credential.");
    return 0;
}

static int acquire_machine_id_from_dbus(const char *root, cv_id128_t *ret) {
    // The last link isn't followed: on many systems this path is a link to /etc/machine-id, the
    // very file that is being filled.
    const OwnedFd fd(TRY(
        open_regular("/var/lib/dbus/machine-id", root, CHASE_PREFIX_ROOT | CHASE_NOFOLLOW_FINAL, nullptr)));
    TRY(id128_read_fd(fd.get(), MACHINE_ID_FORMAT, ret));
    log_info("Initializing machine ID from D-Bus machine ID.");
    return 0;
}

// What started the container knows better than the hardware, which all containers share.
static int acquire_machine_id_from_host(cv_id128_t *ret) {
    // This branch never goes on to the virtual machine's UUID: without a container_uuid in the
    // environment of PID 1 the result is -ENXIO.
    if (detect_container() > 0) {
        OwnedString uuid;
        if (TRY(getenv_for_pid(1, "container_uuid", Out(uuid))) == 0)
            return -ENXIO;
        TRY(id128_from_string_nonzero(uuid.get(), ret));
        log_info("Initializing machine ID from container UUID.");
        return 0;
    }
    if (!IN_SET(detect_vm(), VIRTUALIZATION_KVM, VIRTUALIZATION_AMAZON, VIRTUALIZATION_QEMU))
        return -ENXIO;
    TRY(id128_get_product(ret));
    log_info("Initializing machine ID from VM UUID.");
    return 0;
}

// The first source that yields an identifier wins, and random numbers are the last resort.
// Credential and host describe the running system, so they are asked only without a root and
// outside a chroot; an image would otherwise get the identity of the machine that prepares it.
// Errors of these sources just lead to the next one.
static int generate_machine_id(const char *root, cv_id128_t *ret) {
    if (acquire_machine_id_from_dbus(root, ret) >= 0)
        return 0;
    if (is_empty(root) && running_in_chroot() <= 0 &&
        (acquire_machine_id_from_credential(ret) >= 0 || acquire_machine_id_from_host(ret) >= 0))
        return 0;

    const int r = cv_id128_randomize(ret);
    if (r < 0)
        return log_error_errno(r, "Failed to generate randomized machine ID: %m");
    log_info("Initializing machine ID from random generator.");
    return 0;
}

static int empty_file(int fd, const char *path) {
    // Truncating doesn't move the file position. Had an earlier read left it at 33, the next write
    // would begin there, behind 33 NUL bytes.
    if (lseek(fd, 0, SEEK_SET) < 0)
        return log_error_errno(errno, "Failed to seek %s: %m", path);
    if (ftruncate(fd, 0) < 0)
        return log_error_errno(errno, "Failed to truncate %s: %m", path);
    return 0;
}

static int write_persistent(int fd, const char *path, cv_id128_t id) {
    TRY(empty_file(fd, path));
    const int r = id128_write_fd(fd, ID128_FORMAT_PLAIN | ID128_SYNC_ON_WRITE, id);
    return r < 0 ? log_error_errno(r, "Failed to write %s: %m", path) : 0;
}

// The next boot is a first boot again, unless the identifier is committed.
static int write_first_boot_marker(int fd, const char *path) {
    TRY(empty_file(fd, path));
    int r = loop_write(fd, "uninitialized\n", SIZE_MAX);
    if (r < 0)
        return log_error_errno(r, "Failed to write uninitialized %s: %m", path);
    r = fsync_full(fd);
    return r < 0 ? log_error_errno(r, "Failed to sync %s: %m", path) : 0;
}

static int write_transient(const PlacedFile &file, cv_id128_t id) {
    const mode_t old = umask(022);
    const OwnedFd fd(file.open(O_WRONLY | O_CREAT | O_TRUNC));
    umask(old);
    // After a failed opening fd holds the negative error itself, which is returned. No sync is
    // asked for, as this file needn't outlive the boot.
    return fd ? id128_write_fd(fd.get(), ID128_FORMAT_PLAIN, id) : fd.get();
}

static int bind_mount(const PlacedFile &from, const PlacedFile &to) {
    // With the folder open as descriptor 7 the target is /proc/self/fd/7/machine-id, so the kernel
    // looks the name up in the held folder instead of walking the whole path again.
    const OwnedString source = TRY_NEW(from.call_path()), target = TRY_NEW(to.call_path());
    log_debug("Bind-mounting %s on %s (MS_BIND \"\")...", from.path.get(), to.path.get());
    const int r = mount_nofollow(source.get(), target.get(), nullptr, MS_BIND, nullptr);
    return r < 0 ? log_error_errno(r, "Failed to mount %s (type n/a) on %s (MS_BIND \"\"): %m",
                                   from.path.get(), to.path.get())
                 : 0;
}

static int make_mount_read_only(const PlacedFile &file) {
    const OwnedString target = TRY_NEW(file.call_path());
    log_debug("Changing mount flags %s (MS_RDONLY|MS_REMOUNT|MS_BIND \"\")...", file.path.get());
    // The kernel ignores MS_RDONLY while it makes a bind mount, so the flag takes this second
    // call. MS_BIND beside MS_REMOUNT limits the change to this mount and leaves the rest of /run
    // writable.
    const int r = mount_nofollow(nullptr, target.get(), nullptr, MS_BIND | MS_RDONLY | MS_REMOUNT, nullptr);
    return r < 0 ? log_warning_errno(
                       r, "Failed to mount n/a (type n/a) on %s (MS_RDONLY|MS_REMOUNT|MS_BIND \"\"): %m",
                       file.path.get())
                 : 0;
}

static int unmount(int error_level, const PlacedFile &file, int flags) {
    const OwnedString target = TRY_NEW(file.call_path());
    log_debug("Umounting %s...", file.path.get());
    if (umount2(target.get(), flags | UMOUNT_NOFOLLOW) < 0)
        return log_full_errno(error_level, errno, "Failed to unmount %s: %m", file.path.get());
    return 0;
}

static int install_transient(const char *root, const PlacedFile &file, cv_id128_t id, int success_level) {
    PlacedFile transient;
    int r = transient.find(root, TRANSIENT_MACHINE_ID);
    if (r < 0)
        return log_error_errno(r, "Cannot write %s: %m", or_none(transient.path.get()));
    // Until the mount stands, a failure takes the file in /run away again. After that the file
    // stays, even if the mount can't be made read-only.
    OnExit remove([&] { (void) unlinkat(transient.folder.get(), transient.name.get(), 0); });
    r = write_transient(transient, id);
    if (r < 0)
        return log_error_errno(r, "Cannot write %s: %m", transient.path.get());
    TRY(bind_mount(transient, file));
    remove.dismiss();
    log_full(success_level, "Installed transient %s file.", file.path.get());
    return make_mount_read_only(file);
}

// An identifier from the caller is stored without a look at the old content. A valid one in the
// file is returned with nothing written, whatever keep_transient says.
int machine_id_setup(const char *root, bool keep_transient, cv_id128_t machine_id, cv_id128_t *ret) {
    PlacedFile file;
    OwnedFd fd;
    const bool writable = TRY(open_machine_id(root, &file, &fd));
    const bool given = !cv_id128_is_null(machine_id);
    const bool kept = !given && id128_read_fd(fd.get(), MACHINE_ID_FORMAT, &machine_id) >= 0;
    if (!given && !kept)
        TRY(generate_machine_id(root, &machine_id));

    if (!kept) {
        // A file that can only be read isn't tried: -EROFS stands for the attempt and leads to the
        // transient file. With keep_transient the marker goes to the disk first, and the mount
        // then covers it.
        const int written = !writable        ? -EROFS
                            : keep_transient ? write_first_boot_marker(fd.get(), file.path.get())
                                             : write_persistent(fd.get(), file.path.get(), machine_id);
        fd.reset();
        // Below a root, a failed write to a writable file is final: a mount made here would leave
        // the image itself without the identifier.
        if (written < 0 && writable && !is_empty(root))
            return written;
        if (written < 0 || keep_transient) // a full disk is no reason for a running system to be without one
            TRY(install_transient(root, file, machine_id, keep_transient ? LOG_DEBUG : LOG_INFO));
    }
    if (ret)
        *ret = machine_id;
    return 0;
}

// 1 with the identifier that has to be committed, 0 when there is nothing to do.
static int read_transient(const PlacedFile &file, cv_id128_t *ret) {
    const char *path = file.path.get();
    // A file that nothing is mounted on isn't one of install_transient's, so there is nothing to
    // write back.
    int r = fd_is_mount_point(file.folder.get(), file.name.get(), 0);
    if (r < 0)
        return log_error_errno(r, "Failed to determine whether %s is a mount point: %m", path);
    if (r == 0) {
        log_debug("%s is not a mount point. Nothing to do.", path);
        return 0;
    }
    const OwnedFd fd(file.open(O_RDONLY));
    if (!fd)
        return log_error_errno(fd.get(), "Cannot open %s: %m", path);
    // install_transient mounts from /run, a temporary file system, so a mount backed by anything
    // else isn't its work and is left alone.
    r = fd_is_temporary_fs(fd.get());
    if (r < 0)
        return log_error_errno(r, "Failed to determine whether %s is on a temporary file system: %m", path);
    if (r == 0)
        return log_error_errno(synthetic_errno(EROFS), "%s is not on a temporary file system.", path);
    r = id128_read_fd(fd.get(), MACHINE_ID_FORMAT, ret);
    return r < 0 ? log_error_errno(r, "We didn't find a valid machine ID in %s: %m", path) : 1;
}

// Until the new file is on the disk, the old one tells the next boot that it's the first.
static int replace(const PlacedFile &file, cv_id128_t id) {
    const char *name = file.name.get();
    const int folder = file.folder.get();
    OwnedStream f;
    OwnedString temporary;
    TRY(fopen_temporary_at_label(folder, name, name, Out(f), Out(temporary)));
    OnExit remove([&] { (void) unlinkat(folder, temporary.get(), 0); });
    if (fchmod(fileno(f.get()), 0444) < 0)
        return -errno;
    TRY(id128_write_fd(fileno(f.get()), ID128_FORMAT_PLAIN, id));
    TRY(flink_tmpfile_at(f.get(), folder, temporary.get(), name, LINK_TMPFILE_REPLACE | LINK_TMPFILE_SYNC));
    remove.dismiss();
    return 0;
}

// In a mount namespace of its own the caller uncovers the real file without anybody else seeing that.
static int write_below_mount(const char *root, cv_id128_t id) {
    PlacedFile file; // looked up again: the descriptors of the caller belong to the other namespace
    int r = file.find(root, MACHINE_ID);
    if (r >= 0) {
        TRY(unmount(LOG_ERR, file, 0));
        r = replace(file, id);
    }
    return r < 0 ? log_error_errno(r, "Cannot write %s. This is mandatory to get a persistent machine ID: %m",
                                   or_none(file.path.get()))
                 : 0;
}

int machine_id_commit(const char *root) {
    int r;
    // Committing ends the first boot, so what that boot has written must reach the disk before the
    // identifier does. Otherwise a power cut could leave a system that counts as set up but lacks
    // parts.
    for (const char *folder : {"/etc/", "/var/"})
        if ((r = syncfs_path(AT_FDCWD, folder)) < 0 && r != -ENOENT)
            return log_error_errno(r, "Cannot sync %s: %m", folder);
    sync();

    PlacedFile file;
    r = file.find(root, MACHINE_ID);
    if (r < 0)
        return log_error_errno(r, "Failed to determine whether %s is a mount point: %m",
                               or_none(file.path.get()));
    cv_id128_t id;
    if (TRY(read_transient(file, &id)) == 0)
        return 0;

    OwnedFd initial;
    r = namespace_open(0, nullptr, Out(initial), nullptr, nullptr, nullptr);
    if (r < 0)
        return log_error_errno(r, "Can't fetch current mount namespace: %m");
    r = detach_mount_namespace();
    if (r < 0)
        return log_error_errno(r, "Failed to set up new mount namespace: %m");
    const int written = write_below_mount(root, id);
    // Done before the result of the write is looked at, since a failed write mustn't leave the
    // process in the private namespace either.
    r = namespace_enter(-EBADF, initial.get(), -EBADF, -EBADF, -EBADF);
    if (r < 0)
        return log_warning_errno(r,
                                 "Failed to switch back to initial mount namespace: %m.\n"
                                 "We'll keep transient %s file until next reboot.",
                                 file.path.get());
    if (written < 0)
        return written;

    // The descriptors in file belong to this namespace, so they serve again. MNT_DETACH removes
    // the mount even while processes have the file open.
    r = unmount(LOG_DEBUG, file, MNT_DETACH);
    if (r < 0 && r != -EINVAL) // with the old file, its mount may have gone
        return log_warning_errno(r,
                                 "Failed to unmount transient %s file: %m.\n"
                                 "We keep that mount until next reboot.",
                                 file.path.get());
    return 0;
}
