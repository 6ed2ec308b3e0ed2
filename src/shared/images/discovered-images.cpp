/*
 * Looks for machine, portable and extension images in the directories of their class and describes
 * each as a reference-counted Image. Lookup by name, lookup by path and the full listing all fill
 * an Entry, including its stat result, and pass it to image_make, which picks a maker by the type
 * of the inode. The directories are searched in a fixed order, and an image in an earlier one
 * hides those of the same name in later ones. The running system is offered as a machine image as
 * well, under a reserved name.
 */
#include "shared/images/discovered-images.h"

#include "basic/files/directory-entries.h"
#include "basic/files/extended-attributes.h"
#include "basic/files/inode-flags.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/system/system-facts.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/files/btrfs-quota-groups.h"
#include "shared/files/btrfs-subvolumes.h"
#include "shared/images/import-names.h"
#include "shared/json/json-build.h"

#include <initializer_list>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <unistd.h>

#define HOST ".host" // the running system as an image

static constexpr NameTable<ImageType, _IMAGE_TYPE_MAX> image_types{{
    {IMAGE_DIRECTORY, "directory"},
    {IMAGE_SUBVOLUME, "subvolume"},
    {IMAGE_RAW, "raw"},
    {IMAGE_BLOCK, "block"},
}};
DEFINE_NAMES(image_type, ImageType, image_types);

// ---- The record ----

Image *image_ref(Image *i) {
    if (i)
        i->n_ref++;
    return i;
}

// Returns NULL in every case, so a caller can clear its pointer with the result. Only the drop
// from 1 to 0 frees the record with its strings and lists.
Image *image_unref(Image *i) {
    if (!i || --i->n_ref > 0)
        return nullptr;
    free(i->name);
    free(i->path);
    free(i->hostname);
    for (strv pairs : {i->machine_info, i->os_release, i->sysext_release, i->confext_release})
        strv_free(pairs);
    free(i);
    return nullptr;
}

void image_unrefp(Image **i) { image_unref(*i); }

// The key has no destructor because add_image uses the image's own name as the key: it goes away
// with the value, whose reference is dropped by image_unref.
const hash_ops image_hash_ops = typed_hash_ops<string_hash_func, strcmp, nullptr, image_unref>;

// ---- Directory entries as images ----

namespace {
// Borrows everything it points to, including the descriptor, so it must not outlive the open
// directory or the directory entry that it was filled from. The status has to be filled in before
// image_make sees it.
struct Entry {
    int dir_fd;
    const char *dir_path; // NULL: the name is a whole path
    const char *filename;
    struct stat status;
};
} // namespace

// Classes other than the two kinds of extension have no suffix of their own and give NULL.
static const char *class_suffix(ImageClass image_class) {
    return image_class == IMAGE_SYSEXT ? ".sysext" : image_class == IMAGE_CONFEXT ? ".confext" : nullptr;
}

static bool may_be_image(mode_t mode) { return S_ISDIR(mode) || S_ISREG(mode) || S_ISBLK(mode); }

// Device nodes keep their whole file name. For others the class suffix is passed along, and ".raw"
// for regular files only, so a directory isn't expected to carry it.
static int extract_image_name(const char *path, mode_t mode, ImageClass image_class, char **ret) {
    if (S_ISBLK(mode))
        return path_extract_filename(path, ret);
    return extract_pretty(path, class_suffix(image_class), S_ISREG(mode) ? ".raw" : nullptr, ret);
}

static int image_new(ImageType type, ImageClass image_class, const char *name, const Entry &entry,
                     bool read_only, Image **ret) {
    // Both strings are allocated before the record, while their owners can still free them on
    // failure. Once the record exists nothing can fail, so it needs no owner here.
    OwnedString name_copy = TRY_NEW(copy_text(name)),
                path = TRY_NEW(path_join(entry.dir_path, entry.filename));
    Image *image = TRY_NEW(allocate_zeroed<Image>());
    image->n_ref = 1;
    image->type = type;
    image->image_class = image_class;
    image->name = name_copy.release();
    image->path = path_simplify(path.release());
    image->read_only = read_only;
    // UINT64_MAX stands for an unknown size, and image_to_json leaves such values out. The makers
    // overwrite what they can find out; the timestamps start at 0 for the same purpose.
    image->usage = image->usage_exclusive = image->limit = image->limit_exclusive = UINT64_MAX;
    *ret = image;
    return 0;
}

static int make_subvolume(ImageClass image_class, const char *name, const Entry &entry, bool read_only,
                          int fd, Image **ret) {
    BtrfsSubvolInfo info;
    BtrfsQuotaInfo quota;
    TRY(btrfs_subvol_get_info_fd(fd, 0, &info));
    // A subvolume is read-only if its surroundings are or if its own flag says so.
    TRY(image_new(IMAGE_SUBVOLUME, image_class, name, entry, read_only || info.read_only, ret));
    Image *image = *ret;
    image->crtime = info.otime;
    // Quota numbers are used only when no scan is running, since they are incomplete until it
    // ends. Without usable quotas the four sizes stay unknown and the image is still returned.
    if (btrfs_quota_scan_ongoing(fd) == 0 && btrfs_subvol_get_subtree_quota_fd(fd, 0, &quota) >= 0) {
        image->usage = quota.referenced;
        image->usage_exclusive = quota.exclusive;
        image->limit = quota.referenced_max;
        image->limit_exclusive = quota.exclusive_max;
    }
    return 0;
}

static int make_directory(ImageClass image_class, const char *name, const Entry &entry, bool read_only,
                          Image **ret) {
    const OwnedFd fd(openat(entry.dir_fd, entry.filename, O_RDONLY | O_CLOEXEC | O_NOCTTY | O_DIRECTORY));
    if (!fd)
        return -errno;
    // The top directory of a subvolume looks like any other directory to stat, so the difference
    // can only be found here, after opening it.
    if (btrfs_is_subvol_at(fd.get(), nullptr) > 0)
        return make_subvolume(image_class, name, entry, read_only, fd.get(), ret);
    // Not every file system has these attributes. If they can't be read, the flags stay 0 and the
    // directory isn't taken for immutable.
    unsigned flags = 0;
    (void) read_attr_fd(fd.get(), &flags);
    TRY(image_new(IMAGE_DIRECTORY, image_class, name, entry, read_only || flags & FS_IMMUTABLE_FL, ret));
    (void) fd_getcrtime_at(fd.get(), nullptr, 0, &(*ret)->crtime);
    return 0;
}

static int make_file(ImageClass image_class, const char *name, const Entry &entry, bool read_only,
                     Image **ret) {
    const struct stat &status = entry.status;
    // A file that nobody has write permission for counts as read-only: 0444 & 0222 is 0, while
    // 0644 & 0222 leaves 0200. This looks at the mode alone, not at what the caller may do.
    TRY(image_new(IMAGE_RAW, image_class, name, entry, read_only || !(status.st_mode & 0222), ret));
    Image *image = *ret;
    (void) fd_getcrtime_at(entry.dir_fd, entry.filename, AT_SYMLINK_FOLLOW, &image->crtime);
    image->mtime = timespec_load(&status.st_mtim);
    // st_blocks counts units of 512 bytes whatever the file system's block size is, so 8 blocks
    // are 4096 bytes. For a sparse file this usage can be far below the limit, which is the
    // apparent size.
    image->usage = image->usage_exclusive = static_cast<uint64_t>(status.st_blocks) * 512;
    image->limit = image->limit_exclusive = static_cast<uint64_t>(status.st_size);
    return 0;
}

// What can't be asked stays as it is.
static int ask_device(const Entry &entry, bool *read_only, uint64_t *size) {
    OwnedString directory;
    // The directory is looked up only for the log messages, when the entry has no path for it.
    if (!entry.dir_path)
        (void) fd_get_path(entry.dir_fd, Out(directory));
    const auto log_ignored = [&](const char *problem) {
        log_debug_errno(errno, "Failed to %s device %s/%s, ignoring: %m", problem,
                        entry.dir_path ? entry.dir_path
                        : directory    ? directory.get()
                                       : "(null)",
                        entry.filename);
    };
    // O_NONBLOCK keeps the open from waiting for a device that isn't ready, and O_NOCTTY keeps a
    // terminal from becoming the controlling one.
    const OwnedFd fd(openat(entry.dir_fd, entry.filename, O_RDONLY | O_NONBLOCK | O_CLOEXEC | O_NOCTTY));
    if (!fd)
        return log_ignored("open block"), 0;
    struct stat status;
    if (fstat(fd.get(), &status) < 0)
        return -errno;
    // The name may lead to something else by now than when it was looked at, so the type is
    // checked again on the descriptor before any block device request is sent.
    if (!S_ISBLK(status.st_mode))
        return -ENOTTY;
    int state = 0;
    // A device already known to be read-only isn't asked. If the request fails, state stays 0 and
    // the earlier answer holds.
    if (!*read_only && ioctl(fd.get(), BLKROGET, &state) < 0)
        log_ignored("issue BLKROGET on");
    *read_only = *read_only || state;
    if (ioctl(fd.get(), BLKGETSIZE64, size) < 0)
        log_ignored("issue BLKGETSIZE64 on");
    return 0;
}

static int make_device(ImageClass image_class, const char *name, const Entry &entry, bool read_only,
                       Image **ret) {
    uint64_t size = 0;
    TRY(ask_device(entry, &read_only, &size));
    TRY(image_new(IMAGE_BLOCK, image_class, name, entry, read_only || !(entry.status.st_mode & 0222), ret));
    // The size stays 0 if the device couldn't be opened or asked; the four fields then keep their
    // mark for unknown. Otherwise a device takes up all of its space, so usage and limit are the
    // same.
    if (size != 0)
        (*ret)->usage = (*ret)->usage_exclusive = (*ret)->limit = (*ret)->limit_exclusive = size;
    return 0;
}

// -EMEDIUMTYPE: it is none.
static int image_make(ImageClass image_class, const char *name, const Entry &entry, Image **ret) {
    // What is below /usr is treated as read-only even where it could be written to. Elsewhere only
    // EROFS counts: a lack of permission says something about the caller, not about the image.
    const bool read_only = (entry.dir_path && path_startswith(entry.dir_path, "/usr")) ||
                           (faccessat(entry.dir_fd, entry.filename, W_OK, AT_EACCESS) < 0 && errno == EROFS);
    const mode_t mode = entry.status.st_mode;
    // The three makers share one signature so that one of them can be chosen here. Other kinds of
    // inodes, such as sockets, choose none.
    const auto make = S_ISDIR(mode)   ? make_directory
                      : S_ISREG(mode) ? make_file
                      : S_ISBLK(mode) ? make_device
                                      : nullptr;
    return make ? make(image_class, name, entry, read_only, ret) : -EMEDIUMTYPE;
}

// The system below the root.
static int make_host(const char *root, Image **ret) {
    // With AT_FDCWD and no directory, the file name is the whole path. An empty root becomes "/".
    Entry entry = {AT_FDCWD, nullptr, empty_to_root(root), {}};
    if (stat(entry.filename, &entry.status) < 0)
        return -errno;
    return image_make(IMAGE_MACHINE, HOST, entry, ret);
}

int image_from_path(const char *path, Image **ret) {
    check(path);
    // The root directory has no file name to derive a name from, so it is described as the running
    // system.
    if (path_equal(path, "/"))
        return ret ? make_host(nullptr, ret) : 0;
    Entry entry = {AT_FDCWD, nullptr, path, {}};
    if (stat(path, &entry.status) < 0)
        return -errno;
    const mode_t mode = entry.status.st_mode;
    // Unlike a directory or a device, a regular file must end in ".raw" to count as an image.
    if (!may_be_image(mode) || (S_ISREG(mode) && !endswith(path, ".raw")))
        return -EMEDIUMTYPE;
    // Without a place for the result, the call only tests whether the path could be an image.
    if (!ret)
        return 0;
    OwnedString name;
    // The class can't be told from a path, so it is left invalid and no class suffix is passed for
    // removal.
    TRY(extract_image_name(path, mode, _IMAGE_CLASS_INVALID, Out(name)));
    return image_make(_IMAGE_CLASS_INVALID, name.get(), entry, ret);
}

// ---- Where images are ----

static constexpr const char *machine_directories[] = {"/etc/machines",
                                                      "/run/machines",
                                                      "/var/lib/machines",
                                                      "/var/lib/container",
                                                      "/usr/local/lib/machines",
                                                      "/usr/lib/machines",
                                                      nullptr},
                            *portable_directories[] = {"/etc/portables",     "/run/portables",
                                                       "/var/lib/portables", "/usr/local/lib/portables",
                                                       "/usr/lib/portables", nullptr},
                            *sysext_directories[] = {"/etc/extensions", "/run/extensions",
                                                     "/var/lib/extensions", nullptr},
                            *initrd_sysext_directories[] = {"/etc/extensions", "/run/extensions",
                                                            "/var/lib/extensions", "/.extra/sysext", nullptr},
                            *confext_directories[] = {"/run/confexts", "/var/lib/confexts",
                                                      "/usr/local/lib/confexts", "/usr/lib/confexts",
                                                      nullptr};

// The order in each list is the order of precedence. A class without a list gives NULL, which the
// loops over it take as no directories.
static strv_view search_directories(ImageClass image_class) {
    switch (image_class) {
    case IMAGE_MACHINE:
        return machine_directories;
    case IMAGE_PORTABLE:
        return portable_directories;
    case IMAGE_SYSEXT:
        return in_initrd() ? initrd_sysext_directories : sysext_directories;
    case IMAGE_CONFEXT:
        return confext_directories;
    default:
        return nullptr;
    }
}

bool image_in_search_path(ImageClass image_class, const char *root, const char *image_path) {
    check(image_path);
    // The root is cut off but the slash after it kept, so that the rest can be compared with the
    // absolute directories of the list. A path outside the root becomes NULL and matches none of
    // them.
    if (!empty_or_root(root))
        image_path = path_startswith_full(image_path, root, PATH_STARTSWITH_KEEP_SLASH);
    for (const char *directory : each_string(search_directories(image_class))) {
        const char *name = image_path ? path_startswith(image_path, directory) : nullptr;
        if (is_empty(name))
            continue;
        const size_t length = strcspn(name, "/");
        // Only direct children count, though slashes may follow. For "foo.raw" length is 7 and the
        // text ends there; "foo//" passes as well, while "foo/bar" goes on after the slash and
        // doesn't.
        if (length > 0 && name[length + strspn(name + length, "/")] == 0)
            return true;
    }
    return false;
}

// Calls the function for each directory that exists, until it returns something else than 0.
static int each_directory(ImageClass image_class, const char *root, auto function) {
    for (const char *directory : each_string(search_directories(image_class))) {
        OwnedString path;
        OwnedDirectory opened;
        int r = chase_and_opendir(directory, root, CHASE_PREFIX_ROOT, Out(path), Out(opened));
        // Only a missing search directory is passed over. An -ENOENT from the function itself ends
        // the walk like other errors, so the functions have to turn it into 0 where it should be
        // ignored.
        if (r == -ENOENT)
            continue;
        if (r >= 0)
            r = function(path.get(), opened.get());
        if (r != 0)
            return r;
    }
    return 0;
}

// Below a root, links would lead out of it.
static int stat_entry(Entry &entry, const char *root) {
    return fstatat(entry.dir_fd, entry.filename, &entry.status, root ? AT_SYMLINK_NOFOLLOW : 0) < 0 ? -errno
                                                                                                    : 0;
}

// 1: an image of that name is there, 0: something else or nothing.
static int find_entry(Entry &entry, const char *name, const char *file_name, const char *root) {
    // The plain name is tried first, for directories and devices, and the one with ".raw" only if
    // the plain one doesn't exist. A regular file "foo" thus gives 0 without a look at "foo.raw".
    // On 1 the entry holds the name and status that matched.
    entry.filename = name;
    int r = stat_entry(entry, root);
    if (r >= 0)
        return S_ISDIR(entry.status.st_mode) || S_ISBLK(entry.status.st_mode);
    if (r != -ENOENT)
        return r;
    entry.filename = file_name;
    r = stat_entry(entry, root);
    return r == -ENOENT ? 0 : r < 0 ? r : S_ISREG(entry.status.st_mode);
}

int image_find(ImageClass image_class, const char *name, const char *root, Image **ret) {
    check(image_class >= 0 && image_class < _IMAGE_CLASS_MAX);
    if (!image_name_is_valid(name))
        return -ENOENT;
    const OwnedString file_name = TRY_NEW(strjoin(name, ".raw"));
    OwnedImage image;
    int found = TRY(each_directory(image_class, root, [&](const char *path, DIR *directory) {
        Entry entry = {dirfd(directory), path, nullptr, {}};
        if (TRY(find_entry(entry, name, file_name.get(), root)) == 0)
            return 0;
        // An image that vanishes between the two steps gives 0, so the search goes on in the next
        // directory. Without ret nothing is built, and the match alone ends the search.
        const int r = ret ? image_make(image_class, name, entry, Out(image)) : 0;
        return r == -ENOENT || r == -EMEDIUMTYPE ? 0 : r < 0 ? r : 1;
    }));
    // The reserved name is resolved only after the directories, so an entry of that name found
    // there takes precedence.
    if (found == 0 && image_class == IMAGE_MACHINE && streq(name, HOST)) {
        TRY(make_host(root, Out(image)));
        found = 1;
    }
    if (found == 0)
        return -ENOENT;
    if (ret) {
        image->discoverable = true;
        *ret = image.release();
    }
    return 1;
}

int image_find_harder(ImageClass image_class, const char *name_or_path, const char *root, Image **ret) {
    // Success is 1 for a name but 0 for a path, so callers should test for negative results only.
    return image_name_is_valid(name_or_path) ? image_find(image_class, name_or_path, root, ret)
                                             : image_from_path(name_or_path, ret);
}

// ---- All of them ----

static int add_image(Hashmap *images, OwnedImage image) {
    image->discoverable = true;
    // The reference is given up only once the map has the image. If the insertion fails, the
    // parameter still owns it and drops it on return.
    TRY(hashmap_put(images, image->name, image.get()));
    (void) image.release();
    return 0;
}

static int discover_entry(ImageClass image_class, const char *root, Entry &entry, Hashmap *images) {
    int r = stat_entry(entry, root);
    if (r < 0)
        return r == -ENOENT ? 0 : r; // it has just gone
    if (!may_be_image(entry.status.st_mode)) {
        log_debug("Skipping directory entry '%s', which is neither regular file, directory nor block device.",
                  entry.filename);
        return 0;
    }
    OwnedString name;
    r = extract_image_name(entry.filename, entry.status.st_mode, image_class, Out(name));
    // Running out of memory ends the listing, while other failures mean that the name doesn't have
    // the expected form, which concerns this entry only.
    if (r == -ENOMEM)
        return r;
    if (r < 0 || !image_name_is_valid(name.get())) {
        log_debug("Skipping directory entry '%s', which doesn't look like an image.", entry.filename);
        return 0;
    }
    // Checked before the image is built, so hidden entries cost little: with "foo" in
    // /etc/machines, a "foo" in /var/lib/machines is left out.
    if (hashmap_contains(images, name.get()))
        return 0;
    OwnedImage image;
    r = image_make(image_class, name.get(), entry, Out(image));
    if (r < 0)
        return r == -ENOENT || r == -EMEDIUMTYPE ? 0 : r;
    return add_image(images, static_cast<OwnedImage &&>(image));
}

int image_discover(ImageClass image_class, const char *root, Hashmap *images) {
    check(image_class >= 0 && image_class < _IMAGE_CLASS_MAX && images);
    TRY(each_directory(image_class, root, [&](const char *path, DIR *directory) {
        for (;;) {
            // readdir returns NULL both at the end and on failure, and only errno tells them
            // apart. At the end -errno is therefore 0, which makes each_directory go on to the
            // next directory.
            errno = 0;
            const struct dirent *found = readdir_no_dot(directory);
            if (!found)
                return -errno;
            Entry entry = {dirfd(directory), path, found->d_name, {}};
            TRY(discover_entry(image_class, root, entry, images));
        }
    }));
    // Only machine listings include the running system, and an entry already listed under its name
    // isn't replaced.
    if (image_class != IMAGE_MACHINE || hashmap_contains(images, HOST))
        return 0;
    OwnedImage host;
    TRY(make_host(nullptr, Out(host)));
    return add_image(images, static_cast<OwnedImage &&>(host));
}

// ---- For people and programs ----

int image_to_json(const Image *i, JsonVariant **ret) {
    check(i && ret);
    // Sizes that were never found out are left out of the object instead of appearing as a huge
    // number. Timestamps use 0 for that, which the NONZERO pairs leave out.
    const auto known = [](uint64_t size) { return size != UINT64_MAX; };
    return json_build(
        ret, JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("Type", image_type_to_string(i->type)),
                               JSON_BUILD_PAIR_STRING("Class", image_class_to_string(i->image_class)),
                               JSON_BUILD_PAIR_STRING("Name", i->name),
                               JSON_BUILD_PAIR_IF(i->path, "Path", JSON_BUILD_STRING(i->path)),
                               JSON_BUILD_PAIR_BOOLEAN("ReadOnly", i->read_only),
                               JSON_BUILD_PAIR_UNSIGNED_NONZERO("CreationTimestamp", i->crtime),
                               JSON_BUILD_PAIR_UNSIGNED_NONZERO("ModificationTimestamp", i->mtime),
                               JSON_BUILD_PAIR_IF(known(i->usage), "Usage", JSON_BUILD_UNSIGNED(i->usage)),
                               JSON_BUILD_PAIR_IF(known(i->usage_exclusive), "UsageExclusive",
                                                  JSON_BUILD_UNSIGNED(i->usage_exclusive)),
                               JSON_BUILD_PAIR_IF(known(i->limit), "Limit", JSON_BUILD_UNSIGNED(i->limit)),
                               JSON_BUILD_PAIR_IF(known(i->limit_exclusive), "LimitExclusive",
                                                  JSON_BUILD_UNSIGNED(i->limit_exclusive))));
}
