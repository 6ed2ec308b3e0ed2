#include "shared/mounts/mount-descriptors.h"

#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "shared/mounts/mount-attributes.h"
#include "shared/mounts/mounting.h"
#include "shared/mounts/option-words.h"

#include <fcntl.h>
#include <sys/mount.h>
#include <utility>

#ifndef MOVE_MOUNT_BENEATH
#define MOVE_MOUNT_BENEATH 0x200
#endif

namespace {
struct NewFilesystem {
    int log_level;
    const char *what, *type;
    OwnedFd fd;

    int set_options(const char *options) const;
    int set_flag(const char *name) const;
    int set(const char *key, const char *value) const;
};

int NewFilesystem::set(const char *key, const char *value) const {
    const unsigned command = value ? FSCONFIG_SET_STRING : FSCONFIG_SET_FLAG;
    return fsconfig(fd.get(), command, key, value, 0) < 0 ? -errno : 0;
}

int NewFilesystem::set_options(const char *options) const {
    for (;;) {
        std::string_view option;
        int r = next_option_word(&options, &option, OptionQuotes::KeepCommas);
        if (r < 0)
            return log_full_errno(log_level, r, "Failed to parse mount option string \"%s\": %m", options);
        if (r == 0)
            return 0;
        const OwnedString word = TRY_NEW(OwnedString(strndup(option.data(), option.size())));
        if (char *value = strchr(word.get(), '=')) {
            *value++ = 0;
            r = set(word.get(), value);
            if (r < 0)
                return log_full_errno(log_level, r, "Failed to set mount option \"%s=%s\" for \"%s\": %m",
                                      word.get(), value, type);
        } else
            TRY(set_flag(word.get()));
    }
}

int NewFilesystem::set_flag(const char *name) const {
    const int r = set(name, nullptr);
    return r < 0 ? log_full_errno(log_level, r, "Failed to set mount flag \"%s\" for \"%s\": %m", name, type)
                 : 0;
}
} // namespace

int make_fsmount(int error_log_level, const char *what, const char *type, unsigned long flags,
                 const char *options, int userns_fd) {
    check(what && type);
    const int level = error_log_level;
    OwnedString rest, shown;
    int r = mount_option_mangle(options, flags, &flags, Out(rest));
    if (r < 0)
        return log_full_errno(level, r, "Failed to mangle mount options %s: %m", or_empty(options));
    (void) mount_flags_to_string(flags, Out(shown));
    log_debug("Creating mount fd for %s (%s) (%s \"%s\")...", what, type, or_none(shown.get()),
              or_empty(rest.get()));

    const NewFilesystem fs{level, what, type, OwnedFd(fsopen(type, FSOPEN_CLOEXEC))};
    if (!fs.fd)
        return log_full_errno(level, errno, "Failed to open superblock for \"%s\": %m", type);
    if ((r = fs.set("source", what)) < 0)
        return log_full_errno(level, r, "Failed to set mount source for \"%s\" to \"%s\": %m", type, what);
    if (flags & MS_RDONLY && (r = fs.set("ro", nullptr)) < 0)
        return log_full_errno(level, r, "Failed to set read only mount flag for \"%s\": %m", type);
    for (const auto &[flag, name] :
         {std::pair{MS_SYNCHRONOUS, "sync"}, {MS_DIRSYNC, "dirsync"}, {MS_LAZYTIME, "lazytime"}})
        if (flags & flag)
            TRY(fs.set_flag(name));
    TRY(fs.set_options(rest.get()));
    if (fsconfig(fs.fd.get(), FSCONFIG_CMD_CREATE, nullptr, nullptr, 0) < 0)
        return log_full_errno(level, errno, "Failed to realize fs fd for \"%s\" (\"%s\"): %m", what, type);
    OwnedFd fd(fsmount(fs.fd.get(), FSMOUNT_CLOEXEC, 0));
    if (!fd)
        return log_full_errno(level, errno, "Failed to create mount fd for \"%s\" (\"%s\"): %m", what, type);
    r = add_mount_attributes(fd.get(), flags, userns_fd);
    return r < 0 ? log_full_errno(level, r, "Failed to set mount flags for \"%s\" (\"%s\"): %m", what, type)
                 : fd.release();
}

int mount_exchange_graceful(int fsmount_fd, const char *dest, bool mount_beneath) {
    check(fsmount_fd >= 0 && dest);
    if (mount_beneath) {
        if (move_mount(fsmount_fd, "", AT_FDCWD, dest, MOVE_MOUNT_F_EMPTY_PATH | MOVE_MOUNT_BENEATH) >= 0)
            return umount_verbose(LOG_DEBUG, dest, UMOUNT_NOFOLLOW | MNT_DETACH); // the old one lies on top
        if (errno != EINVAL)
            return -errno;
        log_debug_errno(errno, "Failed to mount beneath '%s', falling back to overmount", dest);
    }
    return move_mount(fsmount_fd, "", AT_FDCWD, dest, MOVE_MOUNT_F_EMPTY_PATH) < 0 ? -errno : 0;
}
