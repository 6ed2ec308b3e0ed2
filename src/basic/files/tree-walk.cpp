/*
 * Walks a directory tree depth first and tells a callback about what it finds. recurse_dir() reads
 * a directory whole through readdir_all() and passes its entries one by one to a Level, which
 * opens subdirectories and calls recurse_dir() again with one less depth. The callback's answers
 * steer the walk: some skip an entry or leave a directory, and others end everything and become
 * the result. Entries can vanish or change their kind meanwhile, so a name that is gone is passed
 * over without an event.
 */
#include "basic/files/tree-walk.h"

#include "basic/files/directory-entries.h"
#include "basic/files/file-identity.h"
#include "basic/files/mount-ids.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <malloc.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

// The fixed fields take 19 bytes and the longest name 255 and its null: 275, rounded up to a
// multiple of 8.
constexpr size_t LARGEST_ENTRY = 280;
// Set only by the walk itself for nested calls, so callers must keep this bit clear. It tells a
// subdirectory that has vanished, which is no error, from a starting directory that has.
constexpr RecurseDirFlags BELOW_TOPLEVEL = static_cast<RecurseDirFlags>(1u << 31);

static struct dirent64 *next_entry(struct dirent64 *entry) {
    return reinterpret_cast<struct dirent64 *>(reinterpret_cast<char *>(entry) + entry->d_reclen);
}

// "." and ".." are left out in both cases, since following them would lead the walk in circles.
// With the flag, names such as ".git" go as well.
static bool is_ignored(const char *name, RecurseDirFlags flags) {
    return flags & RECURSE_DIR_IGNORE_DOT ? name[0] == '.' : dot_or_dot_dot(name);
}

static int grow_block(OwnedBlock<DirectoryEntries> *block, size_t buffer_size) {
    size_t size;
    if (!add_fits(buffer_size, sizeof(DirectoryEntries), &size))
        return -EFBIG;
    void *grown = realloc(block->get(), size);
    // The block still owns the old memory here, and frees it on return. After success realloc()
    // has dealt with it, so the block must let go without freeing.
    if (!grown)
        return -ENOMEM;
    (void) block->release();
    const size_t usable = malloc_usable_size(grown);
    block->reset(static_cast<DirectoryEntries *>(expand_to_usable(grown, usable)));
    return 0;
}

int readdir_all(int dir_fd, RecurseDirFlags flags, DirectoryEntries **ret) {
    check(dir_fd >= 0);
    OwnedBlock<DirectoryEntries> block;
    TRY(grow_block(&block, 8 * LARGEST_ENTRY));
    block->buffer_size = 0;

    for (;;) {
        // The bytes for records, without the header. It is measured from what the allocator really
        // gave, which may be more than was asked for.
        const size_t room = malloc_usable_size(block.get()) - sizeof(DirectoryEntries);
        char *buffer = reinterpret_cast<char *>(block->buffer);
        const ssize_t length = getdents64(dir_fd, buffer + block->buffer_size, room - block->buffer_size);
        if (length < 0)
            return -errno;
        if (length == 0)
            break;
        block->buffer_size += static_cast<size_t>(length);
        // getdents64() fails if the next record doesn't fit, so there must be room for the largest
        // one before each call. With a room of 2240, the block grows once more than 1960 bytes are
        // taken.
        if (room - block->buffer_size < LARGEST_ENTRY) {
            size_t doubled;
            if (!multiply_fits(room, size_t{2}, &doubled))
                return -EFBIG;
            TRY(grow_block(&block, doubled));
        }
    }

    // Entries that are left out get an empty name.
    size_t kept = 0;
    // Computed anew on each call, because the block may move when it is resized below.
    const auto end = [&] {
        return reinterpret_cast<struct dirent64 *>(reinterpret_cast<char *>(block->buffer) +
                                                   block->buffer_size);
    };
    for (struct dirent64 *entry = block->buffer; entry < end(); entry = next_entry(entry)) {
        int r = 0;
        // Looks at the type only of entries that will be kept. One that has been removed since
        // gives -ENOENT and is left out like the ignored ones.
        if (!is_ignored(entry->d_name, flags) && (flags & RECURSE_DIR_ENSURE_TYPE))
            r = dirent_ensure_type(dir_fd, reinterpret_cast<struct dirent *>(entry));
        if (r < 0 && r != -ENOENT)
            return r;
        // The record itself stays, as its length is needed to reach the next one.
        if (r == -ENOENT || is_ignored(entry->d_name, flags))
            entry->d_name[0] = '\0';
        else
            kept++;
    }

    // The pointers follow the records.
    const size_t records = ALIGN_TO(block->buffer_size, alignof(struct dirent64 *));
    const size_t size = sizeof(DirectoryEntries) + records + kept * sizeof(struct dirent64 *);
    // May move the block, so the pointers into it can be set only afterwards. The space suffices
    // because the loop below picks just the entries counted in kept.
    void *fitted = realloc(block.get(), size);
    if (!fitted)
        return -ENOMEM;
    (void) block.release();
    block.reset(static_cast<DirectoryEntries *>(fitted));
    block->entries = reinterpret_cast<struct dirent64 **>(reinterpret_cast<char *>(block->buffer) + records);
    block->n_entries = 0;
    for (struct dirent64 *entry = block->buffer; entry < end(); entry = next_entry(entry))
        if (entry->d_name[0])
            block->entries[block->n_entries++] = entry;

    // Only the pointers change places. The order is that of the bytes, whatever the locale.
    if (flags & RECURSE_DIR_SORT)
        qsort(block->entries, block->n_entries, sizeof(struct dirent64 *), [](const void *a, const void *b) {
            return strcmp((*static_cast<struct dirent64 *const *>(a))->d_name,
                          (*static_cast<struct dirent64 *const *>(b))->d_name);
        });
    if (ret)
        *ret = block.release();
    return 0;
}

namespace {

// One directory of a walk.
class Level {
public:
    Level(int dir_fd, unsigned mask, unsigned depth, RecurseDirFlags flags, RecurseDirFunc func,
          void *userdata)
        : dir_fd(dir_fd), mask(mask), depth(depth), flags(flags), func(func), userdata(userdata) {}

    int handle(const char *path, struct dirent64 *entry);

private:
    // Without a mask the callback gets no status, even if the walk has read one for its own
    // purposes.
    int tell(int event, const char *path, int inode_fd, const struct dirent64 *entry,
             const struct statx *status) {
        return func(static_cast<RecurseDirEvent>(event), path, dir_fd, inode_fd, entry,
                    mask != 0 ? status : nullptr, userdata);
    }
    // The event carries the error number: EACCES, which is 13, arrives as base + 13. The error
    // must therefore be positive.
    int tell_error(int base, const char *path, const struct dirent64 *entry, int error) {
        return func(static_cast<RecurseDirEvent>(base + error), path, dir_fd, -EBADF, entry, nullptr,
                    userdata);
    }
    int handle_directory(const char *path, struct dirent64 *entry, int inode_fd);
    int handle_other(const char *path, struct dirent64 *entry);
    int is_submount(const char *path, const struct dirent64 *entry, const struct statx &status) const;

    // Borrowed: the caller of recurse_dir() keeps it open for as long as the Level is used.
    const int dir_fd;
    const unsigned mask, depth;
    const RecurseDirFlags flags;
    const RecurseDirFunc func;
    void *const userdata;
};

// Takes only what statx() says it has filled in. A status that was never read has an empty mask
// and changes nothing.
void take_over(struct dirent64 *entry, const struct statx &status) {
    if (status.stx_mask & STATX_TYPE)
        entry->d_type = IFTODT(status.stx_mode);
    if (status.stx_mask & STATX_INO)
        entry->d_ino = status.stx_ino;
}

int Level::is_submount(const char *path, const struct dirent64 *entry, const struct statx &status) const {
    // The mask says whether the kernel reports this attribute here at all. If not, a clear bit
    // would mean nothing, and the mount point is looked up another way.
    if (status.stx_attributes_mask & STATX_ATTR_MOUNT_ROOT)
        return (status.stx_attributes & STATX_ATTR_MOUNT_ROOT) != 0;
    const int r = fd_is_mount_point(dir_fd, entry->d_name, 0);
    if (r < 0)
        log_debug_errno(r, "Failed to determine whether %s is a submount, assuming not: %m", path);
    return r > 0;
}

int Level::handle_directory(const char *path, struct dirent64 *entry, int inode_fd) {
    // The directory was opened successfully, which settles the type even if the entry said
    // DT_UNKNOWN.
    entry->d_type = DT_DIR;
    struct statx status = {};
    if (mask != 0 || (flags & RECURSE_DIR_SAME_MOUNT)) {
        TRY(statx_fallback(inode_fd, "", AT_EMPTY_PATH, mask, &status));
        check(!(status.stx_mask & STATX_TYPE) || S_ISDIR(status.stx_mode));
        take_over(entry, status);
        // Comes before the check of the depth, so a mount at the last level is told as a mount.
        if ((flags & RECURSE_DIR_SAME_MOUNT) && is_submount(path, entry, status))
            return tell(RECURSE_DIR_SKIP_MOUNT, path, inode_fd, entry, &status);
    }
    // With a maximum of 1 the subdirectories of the start are told but not entered; with 2 their
    // entries are told too.
    if (depth <= 1)
        return tell(RECURSE_DIR_SKIP_DEPTH, path, inode_fd, entry, &status);

    int r = tell(RECURSE_DIR_ENTER, path, inode_fd, entry, &status);
    // A directory that the callback declines to enter gets no RECURSE_DIR_LEAVE either.
    if (r != RECURSE_DIR_CONTINUE)
        return r;
    // The nested call must not tell of entering and leaving, because that happens here, with the
    // entry at hand. If the callback leaves the nested directory early, the call still returns 0
    // and RECURSE_DIR_LEAVE follows.
    r = recurse_dir(inode_fd, path, mask, depth - 1, (flags & ~RECURSE_DIR_TOPLEVEL) | BELOW_TOPLEVEL, func,
                    userdata);
    if (r != 0)
        return r;
    return tell(RECURSE_DIR_LEAVE, path, inode_fd, entry, &status);
}

int Level::handle_other(const char *path, struct dirent64 *entry) {
    const char *name = entry->d_name;
    struct statx status = {};
    OwnedFd inode;
    if (flags & RECURSE_DIR_INODE_FD) {
        // Holds on to the inode, so that the status and the callback concern the same file even if
        // the name is given to another.
        inode.reset(openat(dir_fd, name, O_PATH | O_NOFOLLOW | O_CLOEXEC));
        if (!inode) {
            const int error = errno;
            if (error == ENOENT)
                return RECURSE_DIR_CONTINUE;
            log_debug_errno(error, "Failed to open directory entry '%s': %m", name);
            return tell_error(RECURSE_DIR_SKIP_OPEN_INODE_ERROR_BASE, path, entry, error);
        }
        TRY(statx_fallback(inode.get(), "", AT_EMPTY_PATH, mask | STATX_TYPE, &status));
        if (S_ISDIR(status.stx_mode)) { // somebody replaced it just now
            // An O_PATH descriptor can't list a directory, so it is opened again for reading, and
            // the old one is closed only after that.
            inode.reset(TRY(fd_reopen(inode.get(), O_DIRECTORY | O_CLOEXEC)));
            return handle_directory(path, entry, inode.get());
        }
    } else if (mask != 0 || (entry->d_type == DT_UNKNOWN && (flags & RECURSE_DIR_ENSURE_TYPE))) {
        const int r = statx_fallback(dir_fd, name, AT_SYMLINK_NOFOLLOW, mask | STATX_TYPE, &status);
        if (r == -ENOENT)
            return RECURSE_DIR_CONTINUE;
        if (r < 0) {
            log_debug_errno(r, "Failed to stat directory entry '%s': %m", name);
            return tell_error(RECURSE_DIR_SKIP_STAT_INODE_ERROR_BASE, path, entry, -r);
        }
        // Here no descriptor is held to go on with, so the change is told as an error and the
        // directory isn't entered.
        if (S_ISDIR(status.stx_mode)) {
            log_debug_errno(EISDIR, "Non-directory entry '%s' suddenly became a directory: %m", name);
            return tell_error(RECURSE_DIR_SKIP_STAT_INODE_ERROR_BASE, path, entry, EISDIR);
        }
    }
    take_over(entry, status);
    return tell(RECURSE_DIR_ENTRY, path, inode.get(), entry, &status);
}

int Level::handle(const char *path, struct dirent64 *entry) {
    // An unknown type is tried as a directory first, which spares a separate look at it.
    // O_NOFOLLOW keeps the walk from leaving the tree through a symlink.
    if (entry->d_type == DT_DIR || entry->d_type == DT_UNKNOWN) {
        const OwnedFd inode(openat(dir_fd, entry->d_name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        if (inode)
            return handle_directory(path, entry, inode.get());
        const int error = errno;
        if (error == ENOENT)
            return RECURSE_DIR_CONTINUE;
        // These two mean that it isn't a directory but some other file or a symlink, which
        // handle_other() takes.
        if (error != ENOTDIR && error != ELOOP) {
            log_debug_errno(error, "Failed to open directory '%s': %m", path);
            return tell_error(RECURSE_DIR_SKIP_OPEN_DIR_ERROR_BASE, path, entry, error);
        }
    }
    return handle_other(path, entry);
}

// At the start of a walk there is nothing around it to skip or leave, so both answers count as a
// normal end.
bool leaves_quietly(int r) { return r == RECURSE_DIR_LEAVE_DIRECTORY || r == RECURSE_DIR_SKIP_ENTRY; }

} // namespace

int recurse_dir(int dir_fd, const char *path, unsigned statx_mask, unsigned max_depth, RecurseDirFlags flags,
                RecurseDirFunc func, void *userdata) {
    check(dir_fd >= 0);
    check(func);
    if (max_depth == 0)
        return -EOVERFLOW;
    if (max_depth == RECURSE_DIR_DEFAULT_DEPTH)
        max_depth = 100;

    struct statx status = {};
    const auto tell_about_top = [&](RecurseDirEvent event) {
        // The starting directory has no parent descriptor and no entry; its own descriptor goes in
        // the place of the inode's.
        return func(event, path, -1, dir_fd, nullptr, statx_mask != 0 ? &status : nullptr, userdata);
    };
    if (flags & RECURSE_DIR_TOPLEVEL) {
        if (statx_mask != 0)
            TRY(statx_fallback(dir_fd, "", AT_EMPTY_PATH, statx_mask, &status));
        const int r = tell_about_top(RECURSE_DIR_ENTER);
        if (r != RECURSE_DIR_CONTINUE)
            return leaves_quietly(r) ? 0 : r;
    }

    OwnedBlock<DirectoryEntries> entries;
    // Types are left to handle() and handle_other(), which open or query the entries anyway;
    // otherwise some would be queried twice.
    const int r = readdir_all(dir_fd, flags & ~RECURSE_DIR_ENSURE_TYPE, Out(entries));
    if (r == -ENOENT && (flags & BELOW_TOPLEVEL)) // it was removed since it was opened
        return RECURSE_DIR_CONTINUE;
    TRY(r);
    Level level(dir_fd, statx_mask, max_depth, flags, func, userdata);
    for (size_t i = 0; i < entries->n_entries; i++) {
        struct dirent64 *entry = entries->entries[i];
        const OwnedString entry_path = TRY_NEW(path_join(path, entry->d_name));
        const int r = level.handle(entry_path.get(), entry);
        // Ends only this directory: the start of the walk still gets its RECURSE_DIR_LEAVE, and a
        // parent goes on with its next entry.
        if (r == RECURSE_DIR_LEAVE_DIRECTORY)
            break;
        if (r != RECURSE_DIR_CONTINUE && r != RECURSE_DIR_SKIP_ENTRY)
            return r;
    }

    if (flags & RECURSE_DIR_TOPLEVEL) {
        const int r = tell_about_top(RECURSE_DIR_LEAVE);
        return leaves_quietly(r) ? 0 : r;
    }
    return 0;
}

int recurse_dir_at(int dir_fd, const char *path, unsigned statx_mask, unsigned max_depth,
                   RecurseDirFlags flags, RecurseDirFunc func, void *userdata) {
    // Unlike the directories below it, the start may be reached through a symlink.
    const OwnedFd fd(openat(dir_fd, path ? path : ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!fd)
        return -errno;
    return recurse_dir(fd.get(), path, statx_mask, max_depth, flags, func, userdata);
}
