// Finds the entries on the partitions that the boot loader reads.
#include "basic/collections/hash-containers.h"
#include "basic/files/directory-entries.h"
#include "basic/files/file-kinds.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/boot-loader/boot-entries.h"
#include "shared/boot-loader/boot-partitions.h"
#include "shared/boot-loader/kernel-images.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#define LOADER_CONF "/loader/loader.conf"
#define TYPE1_DIRECTORY "/loader/entries"
#define TYPE2_DIRECTORY "/EFI/Linux/"
#define PREPARED_ENTRIES "/run/boot-loader-entries/"

// Shared by the lookups here: paths are taken relative to the given partition root, and symlinks
// are refused.
constexpr ChaseFlags BELOW_ROOT = CHASE_PREFIX_ROOT | CHASE_REFUSE_SYMLINKS;

// Returns 1 for a regular file met for the first time, 0 for one to skip, and a negative error
// otherwise. It marks the file as seen at once, so a second call for the same inode gives 0 even
// if loading it failed after the first.
int config_check_inode_relevant_and_unseen(BootConfig *config, int fd, const char *name) {
    check(config && fd >= 0 && name);
    struct stat status;
    // The open descriptor is examined instead of the name, so the answer holds for the very file
    // that is read afterwards, even if the name is replaced in between.
    if (fstat(fd, &status) < 0)
        return log_error_errno(errno, "Failed to stat('%s'): %m", name);
    if (!S_ISREG(status.st_mode)) {
        log_debug("File '%s' is not a regular file, ignoring.", name);
        return 0;
    }
    if (set_contains(config->inodes_seen, &status)) {
        log_debug("Inode '%s' already seen before, ignoring.", name);
        return 0;
    }
    // The set keeps a pointer, so it needs a heap copy that outlives this call. The copy is
    // released to the set only once it has been added; on failure it is still owned here and
    // freed.
    OwnedBlock<struct stat> copy(static_cast<struct stat *>(memdup(&status, sizeof status)));
    if (!copy || set_ensure_put(&config->inodes_seen, &inode_hash_ops, copy.get()) < 0)
        return log_oom();
    (void) copy.release();
    return 1;
}

// Calls the function with each file of a directory below the root that ends in the suffix.
static int each_file(const char *root, const char *directory, const char *suffix, int open_flags,
                     BootConfig *config, auto function) {
    OwnedString path;
    OwnedDirectory files;
    int r = chase_and_opendir(directory, root, BELOW_ROOT, Out(path), Out(files));
    // A partition without this directory simply has no entries of that kind.
    if (r == -ENOENT)
        return 0;
    if (r < 0)
        return log_error_errno(r, "Failed to open '%s/%s': %m", root, directory);
    for (;;) {
        // readdir gives null both at the end and on failure, and only errno tells them apart, so
        // it is cleared before each round.
        errno = 0;
        const struct dirent *entry = readdir_ensure_type(files.get());
        if (!entry)
            return errno > 0 ? log_error_errno(errno, "Failed to read directory '%s': %m", path.get()) : 0;
        const char *name = entry->d_name;
        // Names with a leading dot are passed over, and the suffix matches in either case, so
        // LINUX.EFI counts as an .efi file.
        if (name[0] == '.' || !dirent_is_file(entry) || !endswith_no_case(name, suffix))
            continue;
        OwnedFd fd(
            openat(dirfd(files.get()), name, O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NOCTTY | open_flags));
        // One file that can't be opened is skipped with a warning, whereas a failed inode check or
        // a negative result of the function ends the whole walk.
        if (!fd) {
            log_warning_errno(errno, "Failed to open %s/%s, ignoring: %m", path.get(), name);
            continue;
        }
        // The descriptor is moved into the function, which closes it or passes it on. The name
        // points into the directory entry and is good only until the next round.
        if (TRY(config_check_inode_relevant_and_unseen(config, fd.get(), name)) > 0)
            TRY(function(static_cast<OwnedFd &&>(fd), path.get(), name));
    }
}

int boot_entries_find_type1(BootConfig *config, const char *root) {
    check(config && root);
    return each_file(root, TYPE1_DIRECTORY, ".conf", 0, config,
                     [&](OwnedFd fd, const char *directory, const char *name) {
                         // The stream takes over the descriptor, so there is a single owner to
                         // close it.
                         const OwnedStream f(take_fdopen(InOut(fd), "r"));
                         if (!f)
                             return log_oom();
                         const int r = boot_config_load_type1(config, f.get(), root, directory, name);
                         return r == -ENOMEM ? r : 0; // a broken file is no reason to miss the others
                     });
}

// Checks the image from the outside in: headers, sections, then whether it is a unified kernel
// image at all. The result is filled in by the last call, after the texts were read from the open
// descriptor. Each failure is logged here, so the caller needs to add no message.
static int load_image(int fd, const char *root, const char *path, BootEntry *ret) {
    OwnedBlock<IMAGE_DOS_HEADER> dos;
    OwnedBlock<PeHeader> header;
    OwnedBlock<IMAGE_SECTION_HEADER> sections;
    int r = pe_load_headers(fd, Out(dos), Out(header));
    if (r < 0)
        return log_warning_errno(r, "Failed to parse PE file '%s': %m", path);
    r = pe_load_sections(fd, dos.get(), header.get(), Out(sections));
    if (r < 0)
        return log_warning_errno(r, "Failed to parse PE sections of '%s': %m", path);
    if (!pe_is_uki(header.get(), sections.get()))
        return log_warning_errno(synthetic_errno(EBADMSG), "Parsed PE file '%s' is not a UKI.", path);

    // Upper limit for either text section, 4194304 bytes, handed to each read below.
    constexpr size_t TEXT_SIZE_MAX = 4 * 1024 * 1024;
    Owned<void, free> release, cmdline;
    r = pe_read_section_data(fd, header.get(), sections.get(), ".osrel", TEXT_SIZE_MAX, Out(release),
                             nullptr);
    if (r < 0)
        return log_warning_errno(r, "Failed to read .osrel section of '%s': %m", path);
    r = pe_read_section_data(fd, header.get(), sections.get(), ".cmdline", TEXT_SIZE_MAX, Out(cmdline),
                             nullptr);
    // The command line is optional: for -ENXIO, a section that isn't there, cmdline stays null and
    // is passed on like that. The .osrel section above has no such exception.
    if (r < 0 && r != -ENXIO)
        return log_warning_errno(r, "Failed to read .cmdline section of '%s': %m", path);
    return boot_entry_load_unified(root, path, static_cast<const char *>(release.get()),
                                   static_cast<const char *>(cmdline.get()), ret);
}

int boot_entries_find_unified(BootConfig *config, const char *root) {
    check(config && root);
    return each_file(root, TYPE2_DIRECTORY, ".efi", O_NONBLOCK, config,
                     [&](OwnedFd fd, const char *directory, const char *name) {
                         const OwnedString path = path_join(directory, name);
                         // Room for one more entry is made before loading, because the image is
                         // loaded straight into the slot behind the last entry. Growing may move
                         // the array, so no pointer into it may be kept from one file to the next.
                         if (!path || !greedy_realloc0(config->entries, config->n_entries + 1))
                             return log_oom();
                         // The slot counts only after a successful load. With three entries, a bad
                         // image leaves n_entries at 3 and the next file uses slot 3 again.
                         if (load_image(fd.get(), root, path.get(), &config->entries[config->n_entries]) >= 0)
                             config->n_entries++;
                         return 0;
                     });
}

// Reads loader.conf, which is looked for on the ESP alone, then the entries of each partition
// given, and finalizes once everything is collected. Either path may be null. Inodes seen are
// remembered in the configuration, so a file reachable through both roots is loaded once.
int boot_config_load(BootConfig *config, const char *esp_path, const char *xbootldr_path) {
    check(config);
    if (esp_path) {
        OwnedString path;
        OwnedStream f;
        int r = chase_and_fopen_unlocked(LOADER_CONF, esp_path, BELOW_ROOT, "re", Out(path), Out(f));
        // A missing loader.conf is fine; any other failure to open it ends the load.
        if (r < 0 && r != -ENOENT)
            return log_error_errno(r, "Failed to open '%s/%s': %m", esp_path, LOADER_CONF);
        if (r >= 0)
            TRY(boot_loader_read_conf(config, f.get(), path.get()));
    }
    const char *const roots[] = {esp_path, xbootldr_path};
    for (const char *root : roots)
        if (root) {
            TRY(boot_entries_find_type1(config, root));
            TRY(boot_entries_find_unified(config, root));
        }
    return boot_config_finalize(config);
}

int boot_config_load_auto(BootConfig *config, const char *override_esp_path,
                          const char *override_xbootldr_path) {
    check(config);
    // Somebody may have collected the entries already, where the partitions can't be looked at.
    if (!override_esp_path && !override_xbootldr_path) {
        // The prepared directory takes the place of the ESP, so it needs the same layout below it.
        // A path given by the caller rules this shortcut out.
        if (access(PREPARED_ENTRIES, F_OK) >= 0)
            return boot_config_load(config, PREPARED_ENTRIES, nullptr);
        if (errno != ENOENT)
            return log_error_errno(errno, "Failed to determine whether " PREPARED_ENTRIES " exists: %m");
    }
    OwnedString esp, xbootldr;
    dev_t esp_device = 0, xbootldr_device = 0;
    TRY(find_esp_and_warn(nullptr, override_esp_path, -1, Out(esp), nullptr, nullptr, nullptr, nullptr,
                          &esp_device));
    const int r =
        find_xbootldr_and_warn(nullptr, override_xbootldr_path, -1, Out(xbootldr), nullptr, &xbootldr_device);
    // -ENOKEY means that no such partition was found, which is no error for this one; xbootldr
    // then stays null and is skipped. The ESP has no such exception.
    if (r < 0 && r != -ENOKEY)
        return r;
    // When both lookups end at one device, the second path is dropped so that it isn't searched
    // twice. Device 0 means unknown and never counts as equal.
    const bool same = esp_device != 0 && esp_device == xbootldr_device;
    return boot_config_load(config, esp.get(), same ? nullptr : xbootldr.get());
}
