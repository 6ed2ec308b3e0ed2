/*
 * Works out which swap area can take a hibernation image and tells the kernel through /sys/power
 * where to find it again. find_suitable_hibernation_device_full reads the kernel's resume setting
 * and the list in /proc/swaps, and turns usable entries into a device number and an offset in
 * pages. With a resume setting only a matching area counts; otherwise priority and free space
 * decide. hibernation_is_safe builds on that search and compares the free swap with the memory in
 * use, while write_resume_config goes the other way and hands a device and offset to the kernel.
 */
#include "shared/power/hibernation-device.h"

#include "basic/files/device-paths.h"
#include "basic/files/file-kinds.h"
#include "basic/files/file-reading.h"
#include "basic/files/file-writing.h"
#include "basic/files/line-reading.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/system/firmware-variables.h"
#include "basic/text/environment-block.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/disks/block-devices.h"
#include "shared/files/btrfs-subvolumes.h"

#include <fcntl.h>
#include <linux/fiemap.h>
#include <linux/fs.h>
#include <linux/magic.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#define RESUME "/sys/power/resume"
#define RESUME_OFFSET "/sys/power/resume_offset"

constexpr uint64_t NO_OFFSET = UINT64_MAX; // the kernel doesn't know of any
constexpr double THRESHOLD = 0.98;         // of the free swap space

// Frees the path that a search has handed over. The pointer is cleared, so a second call does no
// harm.
void hibernation_device_done(HibernationDevice *device) {
    check(device);
    free(device->path);
    device->path = nullptr;
}

// ---- What the kernel resumes from ----

static int read_resume_config(dev_t *ret_devno, uint64_t *ret_offset) {
    OwnedString text;
    int r = read_one_line_file(RESUME, Out(text));
    if (r < 0)
        return log_debug_errno(r, "Failed to read " RESUME ": %m");
    // The file holds major:minor, and 0:0 means that no device is set.
    r = parse_devnum(text.get(), ret_devno);
    if (r < 0)
        return log_debug_errno(r, "Failed to parse " RESUME " devno '%s': %m", text.get());
    r = read_one_line_file(RESUME_OFFSET, Out(text));
    if (r == -ENOENT) {
        log_debug("Kernel does not expose resume_offset, skipping.");
        *ret_offset = NO_OFFSET;
        return 0;
    }
    if (r < 0)
        return log_debug_errno(r, "Failed to read " RESUME_OFFSET ": %m");
    r = safe_atollu(text.get(), ret_offset);
    if (r < 0)
        return log_debug_errno(r, "Failed to parse " RESUME_OFFSET " '%s': %m", text.get());
    // An offset has a meaning only within a device, so one without a device is an error and not
    // taken as unset.
    if (*ret_devno == 0 && *ret_offset != 0 && *ret_offset != NO_OFFSET)
        return log_debug_errno(synthetic_errno(EINVAL),
                               "Found resume_offset=%lu but resume= is unset, refusing.", *ret_offset);
    return 0;
}

static int write_power_file(const char *path, const char *text) {
    return write_string_file(path, text, WRITE_STRING_FILE_UNBUFFERED);
}

// The device's path serves the messages only, and is made from the number if it is null. The
// kernel gets just the two numbers, for instance 8:2 and 35 for a swap file that begins at page 35
// of the device with major 8 and minor 2.
int write_resume_config(dev_t devno, uint64_t offset, const char *device) {
    // Room for the longest values: two numbers of 10 digits, a colon and the NUL take 22 bytes,
    // and a 64-bit offset takes 20 digits and the NUL.
    char number[32], offset_text[24];
    snprintf(number, sizeof number, "%u:%u", major(devno), minor(devno));
    snprintf(offset_text, sizeof offset_text, "%lu", offset);
    OwnedString path;
    int r = 0;
    if (!device) {
        r = device_path_make_canonical(S_IFBLK, devno, Out(path));
        if (r < 0)
            return log_error_errno(r, "Failed to format canonical device path for devno '%s': %m", number);
        device = path.get();
    }
    // In this order: the device's number alone can make the kernel look for an image.
    r = write_power_file(RESUME_OFFSET, offset_text);
    // Without this file the kernel can't be told where a swap file begins on its device. An offset
    // of 0 is the start of the device, so then the missing file is worth only a warning.
    if (r == -ENOENT && offset != 0)
        return log_error_errno(
            synthetic_errno(EOPNOTSUPP),
            "Can't configure hibernation offset %lu, kernel does not support " RESUME_OFFSET ". Refusing.",
            offset);
    if (r == -ENOENT)
        log_warning_errno(r, RESUME_OFFSET " is unavailable, skipping writing swap file offset.");
    else if (r < 0)
        return log_error_errno(r,
                               "Failed to write swap file offset %s to " RESUME_OFFSET " for device '%s': %m",
                               offset_text, device);
    else
        log_debug("Wrote resume_offset=%s for device '%s' to " RESUME_OFFSET ".", offset_text, device);

    r = write_power_file(RESUME, number);
    if (r < 0)
        return log_error_errno(r, "Failed to write device '%s' (%s) to " RESUME ": %m", device, number);
    log_debug("Wrote resume=%s for device '%s' to " RESUME ".", number, device);
    return 0;
}

// ---- Swap areas ----

namespace {

// A line of /proc/swaps together with the place to resume from. A device number of 0 marks a file
// without a block device to resume from; the offset counts pages and stays 0 for partitions.
struct SwapEntry {
    char *path; // as the kernel shows it: with escapes for blanks
    bool swapfile;
    uint64_t size, used; // kB
    int priority;
    dev_t devno;
    uint64_t offset;

    uint64_t free_space() const { return size > used ? size - used : 0; }
};

// Owns the array and the paths in it. Copying is forbidden, because both copies would free the
// same memory.
struct SwapEntries {
    SwapEntry *entries = nullptr;
    size_t n = 0;

    SwapEntries() = default;
    SwapEntries(const SwapEntries &) = delete;
    ~SwapEntries() {
        for (size_t i = 0; i < n; i++)
            free(entries[i].path);
        free(entries);
    }
};

} // namespace

static bool is_usable(const char *path, const char *type) {
    const char *in_dev = startswith(path, "/dev/");
    if (streq(type, "file")) {
        // The kernel adds " (deleted)" to the path of an unlinked file and writes the blank as
        // \040.
        if (!endswith(path, "\\040(deleted)"))
            return true;
        log_debug("Swap file '%s' has been deleted, ignoring.", path);
    } else if (!streq(type, "partition")) {
        log_debug("Swap type %s is not supported for hibernation, ignoring device: %s", type, path);
    } else if (in_dev && startswith(in_dev, "zram")) {
        // A zram device keeps its pages in memory, so an image there would not outlast the loss of
        // power.
        log_debug("Swap partition '%s' is a zram device, ignoring.", path);
    } else {
        return true;
    }
    return false;
}

static int read_swap_entries(SwapEntries *ret) {
    const OwnedStream f(fopen("/proc/swaps", "re"));
    if (!f)
        return log_debug_errno(errno, "Failed to open /proc/swaps: %m");
    if (fscanf(f.get(), "%*s %*s %*s %*s %*s\n") == EOF) // the headings
        return 0;
    for (unsigned line = 1;; line++) {
        OwnedString path, type;
        SwapEntry entry = {};
        // With %ms scanf allocates the strings, which path and type then own. A line that yields
        // fewer than 5 values fails the whole read.
        const int n = fscanf(f.get(), "%ms %ms %lu%lu%i\n", Out(path), Out(type), &entry.size, &entry.used,
                             &entry.priority);
        if (n == EOF)
            return 0;
        if (n != 5)
            return log_debug_errno(synthetic_errno(EIO), "Failed to parse /proc/swaps line %u.", line);
        if (!is_usable(path.get(), type.get()))
            continue;
        // The entry only borrows the path until it has been appended, and then the local owner
        // lets go of it. Letting go earlier would leak the path when memory runs out; not letting
        // go would free it twice.
        entry.path = path.get();
        entry.swapfile = streq(type.get(), "file");
        if (!greedy_append(ret->entries, ret->n, entry))
            return log_debug_errno(synthetic_errno(ENOMEM), "Out of memory.");
        (void) path.release();
    }
}

// Collects the extents of a regular file in one block, which the caller must free. Each round asks
// twice: first without room for extents, to learn their number, then with room for that many.
int read_fiemap(int fd, struct fiemap **ret) {
    check(fd >= 0 && ret);
    struct stat status;
    if (fstat(fd, &status) < 0)
        return log_debug_errno(errno, "Cannot determine file size: %m");
    if (!S_ISREG(status.st_mode))
        return -ENOTTY;
    const auto size = static_cast<uint64_t>(status.st_size);
    const auto size_with = [](size_t extents) {
        return sizeof(struct fiemap) + extents * sizeof(struct fiemap_extent);
    };
    // Zeroed, so that a file without extents gives a valid map with a count of 0.
    OwnedBlock<struct fiemap> all(TRY_NEW(static_cast<struct fiemap *>(calloc(1, size_with(1)))));
    // The kernel may return a part of them only: go on from the end of the last.
    for (uint64_t start = 0; start < size;) {
        struct fiemap question = {};
        question.fm_start = start;
        question.fm_length = size - start;
        // Data not yet written may have no place on the disk; with this flag the kernel writes it
        // out before it answers.
        question.fm_flags = FIEMAP_FLAG_SYNC;
        if (ioctl(fd, FS_IOC_FIEMAP, &question) < 0)
            return log_debug_errno(errno, "Failed to read extents: %m");
        const unsigned n = question.fm_mapped_extents, before = all->fm_mapped_extents;
        if (n == 0)
            break;
        OwnedBlock<struct fiemap> piece(TRY_NEW(static_cast<struct fiemap *>(calloc(1, size_with(n)))));
        *piece = question;
        // The header was copied from the first question, so both counters have to be set anew for
        // the second.
        piece->fm_extent_count = n;
        piece->fm_mapped_extents = 0;
        if (ioctl(fd, FS_IOC_FIEMAP, piece.get()) < 0)
            return log_debug_errno(errno, "Failed to read extents: %m");
        const unsigned got = piece->fm_mapped_extents;
        if (got == 0)
            break;
        // On success realloc has already freed or reused the old block, so its owner must forget
        // it. On failure the old block is still owned and gets freed on return.
        auto *grown =
            TRY_NEW(static_cast<struct fiemap *>(realloc(all.get(), size_with(size_t{before} + got))));
        (void) all.release();
        all.reset(grown);
        memcpy(grown->fm_extents + before, piece->fm_extents, got * sizeof *piece->fm_extents);
        const struct fiemap_extent &last = piece->fm_extents[got - 1];
        // Copies only the header, since the extents are a flexible array outside its size. It
        // overwrites the running total, which therefore has to be set afterwards from the count
        // saved before.
        memcpy(grown, piece.get(), sizeof *grown);
        grown->fm_mapped_extents = before + got;
        // If the last extent begins at 1 MiB and is 1 MiB long, the next round starts at 2 MiB. An
        // end that makes no progress stops the loop, which would otherwise ask the same question
        // for ever.
        const uint64_t end = last.fe_logical + last.fe_length;
        if (last.fe_flags & FIEMAP_EXTENT_LAST || end <= start)
            break;
        start = end;
    }
    *ret = all.release();
    return 0;
}

// Extents come in the order of the file, so the first one tells where the swap area begins. Btrfs
// goes another way, because its extent maps give addresses inside the filesystem and not on the
// device.
static int find_first_byte(int fd, const char *path, uint64_t *ret) {
    int r = is_fs_type_at(fd, "", BTRFS_SUPER_MAGIC);
    if (r < 0)
        return log_debug_errno(r, "Failed to check if swap file '%s' is on Btrfs: %m", path);
    if (r > 0)
        return btrfs_get_file_physical_offset_fd(fd, ret);
    OwnedBlock<struct fiemap> map;
    r = read_fiemap(fd, Out(map));
    if (r >= 0 && map->fm_mapped_extents == 0)
        r = -ENODATA;
    if (r < 0)
        return log_debug_errno(r, "Failed to read extent map for swap file '%s': %m", path);
    *ret = map->fm_extents[0].fe_physical;
    return 0;
}

static int swap_entry_get_resume_config(SwapEntry *entry) {
    OwnedString path;
    // The path has to be unescaped before open() can find it: "/my swap" is listed as /my\040swap.
    const ssize_t length = cunescape(entry->path, UNESCAPE_RELAX, Out(path));
    if (length < 0)
        return static_cast<int>(length);
    const OwnedFd fd(open(path.get(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
    struct stat status;
    if (!fd || fstat(fd.get(), &status) < 0)
        return -errno;
    // For a device node st_rdev is the device itself, while st_dev would be the filesystem that
    // holds the node.
    if (!entry->swapfile) {
        entry->devno = status.st_rdev;
        return S_ISBLK(status.st_mode) ? 0 : -ENOTBLK;
    }
    TRY(stat_verify_regular(&status));
    // The search skips entries with device number 0 instead of failing on them.
    if (TRY(get_block_device_fd(fd.get(), &entry->devno)) == 0)
        entry->devno = 0;
    uint64_t first_byte;
    TRY(find_first_byte(fd.get(), entry->path, &first_byte));
    // The kernel counts this offset in pages. With pages of 4096 bytes, a first byte of 143360
    // gives 35.
    entry->offset = first_byte / page_size();
    return 0;
}

// Returns 1 when the kernel's resume setting determined the area and 0 when it was picked here.
// Size and used space must be asked for together or not at all.
int find_suitable_hibernation_device_full(HibernationDevice *ret_device, uint64_t *ret_size,
                                          uint64_t *ret_used) {
    check(!ret_size == !ret_used);
    dev_t resume;
    uint64_t resume_offset;
    SwapEntries areas;
    TRY(read_resume_config(&resume, &resume_offset));
    TRY(read_swap_entries(&areas));
    SwapEntry *chosen = nullptr;
    for (SwapEntry *entry = areas.entries; entry < areas.entries + areas.n; entry++) {
        // An error for one area ends the whole search.
        const int r = swap_entry_get_resume_config(entry);
        if (r < 0)
            return log_debug_errno(r, "Failed to get devno and offset for swap '%s': %m", entry->path);
        if (entry->devno == 0) {
            log_debug("Swap file '%s' is not backed by block device, ignoring.", entry->path);
        } else if (resume != 0) {
            // A partition matches by its device alone. A file must match by offset too, as one
            // device can hold several swap files, unless the kernel exposes no offset to compare.
            if (entry->devno != resume ||
                (entry->swapfile && resume_offset != NO_OFFSET && entry->offset != resume_offset))
                continue;
            chosen = entry;
            break;
        } else if (!chosen || entry->priority > chosen->priority ||
                   entry->free_space() > chosen->free_space()) {
            chosen = entry;
        }
    }
    if (!chosen)
        return log_debug_errno(synthetic_errno(ENOSPC),
                               resume != 0 ? "Cannot find swap entry corresponding to " RESUME "."
                                           : "No swap space available for hibernation.");
    if (ret_device) {
        *ret_device = {chosen->devno, chosen->offset, chosen->path};
        // The path now belongs to the caller; left in place, it would be freed again with the
        // list.
        chosen->path = nullptr;
    }
    if (ret_size) {
        *ret_size = chosen->size;
        *ret_used = chosen->used;
    }
    return resume != 0;
}

// Passes on whether a resume device is set, as 1 or 0, or gives a negative error. The bypass turns
// a lack of swap into 0 and skips the comparison with memory, but an area found without a resume
// setting still needs EFI.
int hibernation_is_safe(void) {
    const bool bypass = getenv_bool("CORVANE_BYPASS_HIBERNATION_MEMORY_CHECK") > 0;
    uint64_t size, used;
    int r = find_suitable_hibernation_device_full(nullptr, &size, &used);
    if (r == -ENOSPC && bypass)
        return 0;
    const bool has_resume = TRY(r) > 0;
    if (!has_resume && !is_efi_boot())
        return log_debug_errno(synthetic_errno(ENOTRECOVERABLE),
                               "Not running on EFI and resume= is not set. Hibernation is not safe.");
    if (bypass)
        return 1;
    OwnedString text;
    // This field and the sizes in /proc/swaps are both in kB, so they can be compared directly.
    r = get_proc_field("/proc/meminfo", "Active(anon)", WHITESPACE, Out(text));
    if (r < 0)
        return log_debug_errno(r, "Failed to retrieve Active(anon) from /proc/meminfo: %m");
    uint64_t in_use;
    r = safe_atollu(text.get(), &in_use);
    if (r < 0)
        return log_debug_errno(r, "Failed to parse Active(anon) '%s' from /proc/meminfo: %m", text.get());
    // With a size of 8000000 kB and 1000000 kB used, the limit is 7000000 * 0.98 = 6860000 kB, so
    // 6900000 kB in use gives -ENOSPC. Comparing before subtracting keeps the unsigned difference
    // from wrapping.
    const bool enough =
        static_cast<double>(in_use) <= static_cast<double>(size > used ? size - used : 0) * THRESHOLD;
    log_debug(
        "Detected %s swap for hibernation: Active(anon)=%lu kB, size=%lu kB, used=%lu kB, threshold=%.2g%%",
        enough ? "enough" : "not enough", in_use, size, used, 100 * THRESHOLD);
    return enough ? has_resume : -ENOSPC;
}
