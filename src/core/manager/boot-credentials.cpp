/*
 * Gathers credentials from the boot loader, firmware, kernel command line and initrd, and copies
 * each into a file of its own below /run/credentials. Every source ends in
 * ImportCredentialContext::add(), which checks the limits, opens the target directory on first use
 * and creates the file. Once a group of sources is through, the directory is made read-only and
 * its path is exported in an environment variable. If the variables are set already,
 * import_credentials() only links the given directories to the usual places and merges what the
 * initrd left. Entries that are malformed are logged and skipped, while failures to store one end
 * their source but not the whole import.
 */
#include "core/manager/boot-credentials.h"

#include "basic/files/directory-entries.h"
#include "basic/files/file-reading.h"
#include "basic/files/making-and-removing.h"
#include "basic/files/mount-ids.h"
#include "basic/files/mount-points.h"
#include "basic/files/tree-walk.h"
#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/system/kernel-arguments.h"
#include "basic/system/system-facts.h"
#include "basic/system/virtualization.h"
#include "basic/text/binary-text.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/credentials/credential-names.h"
#include "shared/files/copying.h"
#include "shared/labels/labelled-files.h"
#include "shared/mounts/credentials-filesystem.h"
#include "shared/mounts/mounting.h"

#include <initializer_list>
#include <inttypes.h>
#include <stdlib.h>
#include <string.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

// Both limits are equal, so a single credential of 1 MiB may use up the whole budget; after it
// only empty ones still fit.
static constexpr uint64_t CREDENTIAL_SIZE_MAX = 1024 * 1024, CREDENTIALS_TOTAL_SIZE_MAX = 1024 * 1024;
static constexpr char SYSTEM_CREDENTIALS[] = "/run/credentials/@system",
                      ENCRYPTED_CREDENTIALS[] = "/run/credentials/@encrypted",
                      INITRD_CREDENTIALS[] = "/run/credentials/@initrd",
                      FIRMWARE_CREDENTIALS[] = "/sys/firmware/qemu_fw_cfg/by_name/opt/io.corvane.credentials";

// ---- Where they go ----

namespace {
// State of one import into one directory, shared by all sources that write there, so the total
// limit holds across them. The descriptor stays unset until the first credential is accepted;
// without one, the directory is neither created nor touched. The sum and the count grow only after
// a complete write.
struct ImportCredentialContext {
    const char *directory;
    bool with_mount; // in memory that is never swapped out
    OwnedFd target_dir_fd{};
    uint64_t size_sum = 0;
    unsigned n_credentials = 0;

    bool accepts(const char *name, uint64_t size) const;
    int acquire_directory();
    template <typename Write>
    int add(const char *name, uint64_t size, const char *failure, const Write &write);
};

// Refusal is no error: the credential is skipped with a warning and its source goes on with the
// next one.
bool ImportCredentialContext::accepts(const char *name, uint64_t size) const {
    if (size > CREDENTIAL_SIZE_MAX) {
        log_warning("Credential '%s' is larger than allowed limit (%s > %s), skipping.", name,
                    format_bytes(size).text, format_bytes(CREDENTIAL_SIZE_MAX).text);
        return false;
    }
    // Compares with what is left instead of adding, so a huge size can't overflow the sum. The
    // subtraction can't wrap, as the sum never passes the total. With 1000000 bytes stored, 48576
    // are left, and a credential of 50000 is skipped.
    if (size > CREDENTIALS_TOTAL_SIZE_MAX - size_sum) {
        log_warning("Accumulated credential size would be above allowed limit (%s+%s > %s), skipping '%s'.",
                    format_bytes(size_sum).text, format_bytes(size).text,
                    format_bytes(CREDENTIALS_TOTAL_SIZE_MAX).text, name);
        return false;
    }
    return true;
}

// Changes the flags of an existing mount only, so the directory has to be a mount point already. A
// failure is logged as a warning and otherwise ignored.
void remount_credentials(const char *directory, bool read_only) {
    (void) mount_verbose_full(LOG_WARNING, nullptr, directory, nullptr,
                              MS_BIND | MS_REMOUNT | credentials_fs_mount_flags(read_only), nullptr, false);
}

// Makes the target writable and opens it, once per context. There are three cases: a mount point
// from an earlier import is remounted writable, a missing directory is created, and a plain
// directory is used as it is; the last two get a new mount if with_mount asks for it.
int ImportCredentialContext::acquire_directory() {
    if (target_dir_fd)
        return 0;
    int r = path_is_mount_point(directory, nullptr, 0);
    if (r < 0 && r != -ENOENT)
        return log_error_errno(r, "Failed to determine if %s is a mount point: %m", directory);
    if (r > 0)
        remount_credentials(directory, false);
    else {
        if (r < 0 && (r = mkdirat_safe_label(AT_FDCWD, directory, 0700, 0, 0, MKDIR_LOG_WARNING)) < 0)
            return log_error_errno(r, "Failed to create %s mount point: %m", directory);
        // The result is dropped on purpose: if the mount fails, the files go into the directory
        // below it.
        if (with_mount)
            (void) mount_credentials_fs(directory, CREDENTIALS_TOTAL_SIZE_MAX, false);
    }
    target_dir_fd.reset(open(directory, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    return target_dir_fd ? 0 : log_error_errno(errno, "Failed to open %s: %m", directory);
}

// 1: added, 0: not wanted. A failure ends its source; what couldn't be written whole is removed.
template <typename Write>
int ImportCredentialContext::add(const char *name, uint64_t size, const char *failure, const Write &write) {
    if (!accepts(name, size))
        return 0;
    TRY(acquire_directory());
    // O_EXCL makes the first source of a name win: a second one gets EEXIST and is ignored below,
    // which is why the order of the sources matters. The file is readable by its owner only, and
    // the write still works because the mode doesn't bind the descriptor that created it.
    OwnedFd fd(openat(target_dir_fd.get(), name,
                      O_WRONLY | O_CLOEXEC | O_CREAT | O_EXCL | O_NOFOLLOW | O_NOCTTY, 0400));
    if (!fd && errno == EEXIST) {
        log_debug("Credential '%s' set twice, ignoring.", name);
        return 0;
    }
    if (!fd)
        return log_error_errno(errno, "Failed to create %s/%s: %m", directory, name);
    const int r = write(fd.get());
    // A partly written file must not stay, since readers couldn't tell it from a whole one and its
    // name would block a later source.
    if (r < 0) {
        (void) unlinkat(target_dir_fd.get(), name, 0);
        // A failure text that contains a quote is completed with the name and a closing quote:
        // "Failed to create credential '" becomes "Failed to create credential 'foo'". One without
        // a quote is logged as it stands.
        return log_error_errno(r, "%s%s%s: %m", failure, strchr(failure, '\'') ? name : "",
                               strchr(failure, '\'') ? "'" : "");
    }
    size_sum += size;
    n_credentials++;
    return 1;
}

// For values that are in memory already; add_from() below does the same for those behind a
// descriptor.
int add_bytes(ImportCredentialContext &c, const char *name, const void *data, size_t size) {
    return c.add(name, size, "Failed to write credential",
                 [&](int fd) { return loop_write(fd, data, size); });
}

int add_from(ImportCredentialContext &c, const char *name, int source, uint64_t size) {
    return c.add(name, size, "Failed to create credential '",
                 [&](int fd) { return copy_bytes(source, fd, size, CopyFlags()); });
}
} // namespace

// Closes an import: the directory is made read-only and then announced in the variable. It must be
// a mount point first, as read-only is a property of the mount. If that fails, the variable is set
// all the same, because the credentials are there and usable.
static int finalize_credentials_dir(const char *directory, const char *variable) {
    const int r = make_mount_point(directory);
    if (r < 0)
        log_warning_errno(r, "Failed to make '%s' a mount point, ignoring: %m", directory);
    else
        remount_credentials(directory, true);
    if (setenv(variable, directory, true) < 0)
        return log_error_errno(errno, "Failed to set $%s environment variable: %m", variable);
    return 0;
}

// ---- Directories that hold them already ----

using OwnedEntries = Owned<DirectoryEntries, free>;

// 0: the directory isn't there or can't be read.
static int list_source(const char *path, int open_flags, const char *missing, OwnedFd &ret_fd,
                       OwnedEntries &ret) {
    ret_fd.reset(open(path, O_RDONLY | O_DIRECTORY | O_CLOEXEC | open_flags));
    if (!ret_fd) {
        if (errno == ENOENT)
            log_debug("No credentials passed %s.", missing);
        else
            log_warning_errno(errno, "Failed to open '%s', ignoring: %m", path);
        return 0;
    }
    // Sorted, so that the same directory is imported in the same order each time; the order
    // decides which credentials still fit when the total runs out.
    const int r = readdir_all(ret_fd.get(), RECURSE_DIR_SORT | RECURSE_DIR_IGNORE_DOT, Out(ret));
    if (r < 0)
        log_warning_errno(r, "Failed to read '%s' contents, ignoring: %m", path);
    return r >= 0;
}

// Lets a range-based for loop run over the entries. It only borrows them, so the owner has to
// outlive the loop.
static auto names_of(const OwnedEntries &entries) {
    struct Names {
        const DirectoryEntries *all;
        dirent64 **begin() const { return all->entries; }
        dirent64 **end() const { return all->entries + all->n_entries; }
    };
    return Names{entries.get()};
}

// Copies one file of a source directory under the given name, which may differ from the file's.
// Anything wrong with the source itself gives 0, so the caller goes on; negative results come only
// from storing it.
static int add_file(ImportCredentialContext &c, int directory, const char *file, const char *name) {
    if (!credential_name_valid(name)) {
        log_warning("Credential '%s' has invalid name, ignoring.", name);
        return 0;
    }
    // O_NONBLOCK keeps the open from hanging on a FIFO without a writer. The type is checked
    // afterwards on the open descriptor, so the file that is checked is the file that is copied.
    const OwnedFd source(openat(directory, file, O_RDONLY | O_CLOEXEC | O_NOCTTY | O_NONBLOCK));
    struct stat status;
    if (!source) {
        log_warning_errno(errno, "Failed to open %s, ignoring: %m", file);
        return 0;
    }
    if (fstat(source.get(), &status) < 0) {
        log_warning_errno(errno, "Failed to stat %s, ignoring: %m", file);
        return 0;
    }
    // The error codes only choose the text for the warning; nothing but a regular file is copied.
    const int r = S_ISREG(status.st_mode) ? 0 : S_ISDIR(status.st_mode) ? -EISDIR : -EBADFD;
    if (r < 0) {
        log_warning_errno(r, "Credential file %s is not a regular file, ignoring: %m", file);
        return 0;
    }
    return add_from(c, name, source.get(), static_cast<uint64_t>(status.st_size));
}

// Takes the files that end in ".cred" and drops the ending: "foo.cred" is stored as "foo". Other
// files are passed over silently.
static int import_boot_directory(ImportCredentialContext &c, const char *path) {
    OwnedFd fd;
    OwnedEntries entries;
    if (list_source(path, 0, strjoin("via ", path).get(), fd, entries) == 0)
        return 0;
    for (const dirent64 *entry : names_of(entries)) {
        const size_t length = strlen(entry->d_name);
        if (length < 5 || !streq(entry->d_name + length - 5, ".cred"))
            continue;
        const OwnedString name(strndup(entry->d_name, length - 5));
        if (!name)
            return log_oom();
        if (TRY(add_file(c, fd.get(), entry->d_name, name.get())) > 0)
            log_debug("Successfully copied boot credential '%s'.", name.get());
    }
    return 0;
}

// Runs in the initrd only. These credentials go to a directory and a variable of their own, apart
// from the ones of import_credentials_trusted(), and have a size budget of their own.
static int import_credentials_boot() {
    if (!in_initrd())
        return 0;
    ImportCredentialContext c{.directory = ENCRYPTED_CREDENTIALS, .with_mount = false};
    // If both directories hold the same name, the one from the first is kept.
    for (const char *path : {"/.extra/credentials/", "/.extra/global_credentials/"})
        TRY(import_boot_directory(c, path));
    if (c.n_credentials == 0)
        return 0;
    log_debug("Imported %u credentials from boot loader.", c.n_credentials);
    return finalize_credentials_dir(ENCRYPTED_CREDENTIALS, "ENCRYPTED_CREDENTIALS_DIRECTORY");
}

// Moves rather than copies: each file is removed once it has been stored. One that was skipped,
// for example because its name exists already, stays behind, and then the rmdir() below fails with
// a warning.
static int import_credentials_initrd(ImportCredentialContext &c) {
    OwnedFd fd;
    OwnedEntries entries;
    if (in_initrd() || list_source(INITRD_CREDENTIALS, O_NOFOLLOW, "from initrd", fd, entries) == 0)
        return 0;
    for (const dirent64 *entry : names_of(entries))
        if (TRY(add_file(c, fd.get(), entry->d_name, entry->d_name)) > 0) {
            log_debug("Successfully copied initrd credential '%s'.", entry->d_name);
            (void) unlinkat(fd.get(), entry->d_name, 0);
        }
    if (rmdir(INITRD_CREDENTIALS) < 0)
        log_warning_errno(errno, "Failed to remove /run/credentials/@initrd after import, ignoring: %m");
    return 0;
}

// ---- The hypervisor ----

// A confidential machine doesn't trust it, and a container would read its host's.
static bool trusts_firmware() { return detect_container() <= 0 && detect_confidential_virtualization() <= 0; }

// Each credential is a directory here, with its length as text in "size" and its content in "raw".
// Every problem with reading these is logged and gives 0, so that one bad entry doesn't stop the
// others.
static int add_firmware_entry(ImportCredentialContext &c, int directory, const char *name) {
    const auto ignored = [&](int r, const char *what, const char *file) {
        log_warning_errno(r, "Failed to %s '%s'/%s/%s, ignoring: %m", what, FIRMWARE_CREDENTIALS, name, file);
        return 0;
    };
    if (!credential_name_valid(name)) {
        log_warning("Credential '%s' has invalid name, ignoring.", name);
        return 0;
    }
    const OwnedFd entry(openat(directory, name, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!entry)
        return ignored(errno, "open", "");
    OwnedString text;
    const int r = read_virtual_file_at(entry.get(), "size", 2047, Out(text), nullptr);
    if (r < 0)
        return ignored(r, "read", "size");
    // The length is needed before the copy, since add() checks the limits with it and copy_bytes()
    // takes it as the upper bound. The text is stripped first, so that a newline at its end
    // doesn't spoil the parsing.
    uint64_t size;
    if (safe_atollu(strstrip(text.get()), &size) < 0) {
        log_warning("Failed to parse size of credential '%s', ignoring: %s", name, text.get());
        return 0;
    }
    const OwnedFd raw(openat(entry.get(), "raw", O_RDONLY | O_CLOEXEC));
    return raw ? add_from(c, name, raw.get(), size) : ignored(errno, "open", "raw");
}

static int import_credentials_qemu(ImportCredentialContext &c) {
    OwnedFd fd;
    OwnedEntries entries;
    if (!trusts_firmware() || list_source(FIRMWARE_CREDENTIALS, 0, "via fw_cfg", fd, entries) == 0)
        return 0;
    for (const dirent64 *entry : names_of(entries))
        if (TRY(add_firmware_entry(c, fd.get(), entry->d_name)) > 0)
            log_debug("Successfully copied qemu fw_cfg credential '%s'.", entry->d_name);
    return 0;
}

// NAME, the separator and a value, which may be binary data as text.
static int add_assignment(ImportCredentialContext &c, const char *name, const char *value, size_t length,
                          bool is_binary, const char *binary_failure) {
    if (!is_binary)
        return add_bytes(c, name, value, length);
    // Decoded before add(), so the limits apply to the binary size and not to the longer text.
    void *data = nullptr;
    size_t size = 0;
    const int r = unbase64mem_full(value, length, true, &data, &size);
    // Takes over the buffer before the result is looked at, so it is freed on every way out.
    const OwnedSecret owned(static_cast<char *>(data));
    if (r < 0) {
        log_warning_errno(r, binary_failure, name);
        return 0;
    }
    return add_bytes(c, name, data, size);
}

static int parse_smbios_string(ImportCredentialContext &c, const char *text, size_t length) {
    static constexpr char plain[] = "io.corvane.credential:", binary[] = "io.corvane.credential.binary:";
    // The text is described by its length and may lack a terminating NUL, so the length is
    // compared before memcmp() reads. Both prefixes can't match at once: after "credential" one
    // goes on with a colon, the other with a dot.
    const bool is_binary = length >= sizeof(binary) - 1 && memcmp(text, binary, sizeof(binary) - 1) == 0;
    if (!is_binary && (length < sizeof(plain) - 1 || memcmp(text, plain, sizeof(plain) - 1) != 0)) {
        const OwnedString escaped(cescape_length(text, length));
        log_debug("Ignoring OEM string: %s", or_none(escaped.get()));
        return 0;
    }
    // For "io.corvane.credential:foo=bar", 29 bytes long, the assignment starts at 22 and the
    // separator is at 25. The name is then "foo" and the value has 29 - 25 - 1 = 3 bytes. The
    // first '=' separates, so those in the value, such as base64 padding, are kept.
    const char *assignment = text + (is_binary ? sizeof(binary) : sizeof(plain)) - 1, *end = text + length;
    const char *separator =
        static_cast<const char *>(memchr(assignment, '=', static_cast<size_t>(end - assignment)));
    if (!separator) {
        log_warning("SMBIOS OEM string lacks '=' character, ignoring.");
        return 0;
    }
    const OwnedString name(strndup(assignment, static_cast<size_t>(separator - assignment)));
    if (!name)
        return log_oom();
    if (!credential_name_valid(name.get())) {
        log_warning("SMBIOS credential name '%s' is not valid, ignoring.", name.get());
        return 0;
    }
    if (TRY(add_assignment(c, name.get(), separator + 1, static_cast<size_t>(end - separator - 1), is_binary,
                           "Failed to base64 decode credential '%s', ignoring: %m")) > 0)
        log_debug("Successfully processed SMBIOS credential '%s'.", name.get());
    return 0;
}

// The strings follow each other, each ended by a NUL. strnlen() stops at the end of the record if
// the last one isn't terminated, and empty strings are skipped.
static int parse_smbios_strings(ImportCredentialContext &c, const char *data, size_t size) {
    for (const char *at = data, *end = data + size; at < end;) {
        const size_t length = strnlen(at, static_cast<size_t>(end - at));
        if (length > 0)
            TRY(parse_smbios_string(c, at, length));
        at += length + 1;
    }
    return 0;
}

static int import_credentials_smbios(ImportCredentialContext &c) {
    constexpr size_t header = 5; // before the strings
    // Records are numbered from 0, and the first that can't be read ends the loop. A missing one
    // is the normal end, so it is logged at debug level only. On machines where firmware isn't
    // trusted, not even the first is tried.
    for (unsigned i = 0; trusts_firmware(); i++) {
        const OwnedString path = format_text("/sys/firmware/dmi/entries/11-%u/raw", i);
        if (!path)
            return log_oom();
        OwnedString record;
        size_t size = 0;
        // All strings of the machine share one record, which the kernel hands out a page at a time.
        const int r = read_full_file(path.get(), Out(record), &size);
        if (r < 0) {
            log_full_errno(r == -ENOENT ? LOG_DEBUG : LOG_WARNING, r, "Failed to open '%s', ignoring: %m",
                           path.get());
            break;
        }
        if (size < header)
            return log_error_errno(EBADMSG, "DMI field header of '%s' too short.", path.get());
        // The first byte has to be the type that the path asked for, the second the header length
        // that is skipped below. Otherwise the strings would start elsewhere, so the source is
        // given up.
        if (record[0] != 11 || record[1] != header)
            return log_error_errno(EBADMSG, "Invalid DMI field header.");
        TRY(parse_smbios_strings(c, record.get() + header, size - header));
    }
    return 0;
}

// ---- The kernel command line ----

static int on_kernel_argument(const char *key, const char *value, void *context) {
    auto &c = *static_cast<ImportCredentialContext *>(context);
    const bool is_binary = proc_cmdline_key_streq(key, "corvane.set_credential_binary");
    if (!is_binary && !proc_cmdline_key_streq(key, "corvane.set_credential"))
        return 0;
    // The first colon separates: "corvane.set_credential=foo:a:b" stores "a:b" under the name
    // "foo". An argument without a value is treated like one without a colon.
    const char *separator = value ? strchr(value, ':') : nullptr;
    if (!separator) {
        log_warning("Credential assignment through kernel command line lacks ':' character, ignoring: %s",
                    key);
        return 0;
    }
    const OwnedString name(strndup(value, static_cast<size_t>(separator - value)));
    if (!name)
        return log_oom();
    if (!credential_name_valid(name.get())) {
        log_warning("Credential name '%s' is invalid, ignoring.", name.get());
        return 0;
    }
    if (TRY(add_assignment(c, name.get(), separator + 1, strlen(separator + 1), is_binary,
                           "Failed to decode binary credential '%s' data, ignoring: %m")) > 0)
        log_debug("Successfully processed kernel command line credential '%s'.", name.get());
    return 0;
}

static int import_credentials_proc_cmdline(ImportCredentialContext &c) {
    const int r = proc_cmdline_parse(on_kernel_argument, &c, ProcCmdlineFlags());
    return r < 0 ? log_error_errno(r, "Failed to parse /proc/cmdline: %m") : 0;
}

// ---- All of them ----

static int import_credentials_trusted() {
    ImportCredentialContext c{.directory = SYSTEM_CREDENTIALS, .with_mount = true};
    int result = 0;
    // The order is the precedence, since add() keeps the first credential of a name: one from
    // fw_cfg wins over one from SMBIOS, then come the command line and the initrd. A source that
    // fails doesn't stop the next; the first error is remembered and returned at the end.
    for (auto source : {import_credentials_qemu, import_credentials_smbios, import_credentials_proc_cmdline,
                        import_credentials_initrd}) {
        const int r = source(c);
        if (result == 0)
            result = r;
    }
    // With nothing imported the variable stays unset, so nobody is pointed to an empty directory.
    if (c.n_credentials > 0) {
        log_debug("Imported %u credentials from kernel command line/smbios/fw_cfg/initrd.", c.n_credentials);
        TRY(finalize_credentials_dir(SYSTEM_CREDENTIALS, "CREDENTIALS_DIRECTORY"));
    }
    return result;
}

// Somebody before us imported them: only the links to their place are missing, and what the initrd left.
static int symlink_credential_dir(const char *variable, const char *given, const char *ours) {
    if (!given || path_equal(given, ours))
        return 0;
    if (!path_is_valid(given) || !path_is_absolute(given))
        return log_error_errno(EINVAL, "String specified via $%s is not a valid absolute path, refusing: %s",
                               variable, given);
    const int r = symlink_idempotent(given, ours, true);
    return r < 0 ? log_error_errno(r, "Failed to link $%s to %s: %m", variable, ours) : 0;
}

// Adds what the initrd left to credentials that an earlier import stored. Existing names win over
// those of the initrd. The context is new, so its size limit counts only what is added now. A
// foreign directory is left alone.
static int merge_credentials_trusted(const char *directory) {
    if (in_initrd())
        return 0;
    if (directory && !path_equal(directory, SYSTEM_CREDENTIALS)) {
        log_debug("Not importing initrd credentials, as foreign $CREDENTIALS_DIRECTORY has been set.");
        return 0;
    }
    ImportCredentialContext c{.directory = SYSTEM_CREDENTIALS, .with_mount = true};
    const int r = import_credentials_initrd(c);
    if (c.target_dir_fd) { // also without anything new: it has been made writable
        log_debug("Merged %u credentials from initrd.", c.n_credentials);
        TRY(finalize_credentials_dir(SYSTEM_CREDENTIALS, "CREDENTIALS_DIRECTORY"));
    }
    return r;
}

// Logs the names found in one directory and returns their number, 0 if no such directory is set,
// or a negative error. Entries whose names aren't valid for credentials are not counted.
static int report(int (*find)(const char **ret), const char *kind) {
    const char *directory;
    const int r = find(&directory);
    if (r == -ENXIO)
        return 0;
    if (r < 0)
        return log_warning_errno(r, "Failed to determine %s directory: %m", kind);
    const OwnedFd fd(open(directory, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!fd)
        return log_warning_errno(errno, "Failed to open credentials directory %s: %m", directory);
    OwnedEntries entries;
    const int k = readdir_all(fd.get(), RECURSE_DIR_SORT | RECURSE_DIR_IGNORE_DOT, Out(entries));
    if (k < 0)
        return log_warning_errno(k, "Failed to enumerate credentials directory %s: %m", directory);
    OwnedStrings names;
    int count = 0;
    for (const dirent64 *entry : names_of(entries))
        if (credential_name_valid(entry->d_name) && strv_extend(InOut(names), entry->d_name) >= 0)
            count++;
    if (count > 0)
        log_info("Received %s: %s", kind, or_none(strv_join(names.get(), ", ").get()));
    return count;
}

static void report_credentials() {
    const int plain = report(get_credentials_dir, "regular credentials"),
              encrypted = report(get_encrypted_credentials_dir, "untrusted credentials");
    log_full(plain > 0 || encrypted > 0 ? LOG_INFO : LOG_DEBUG,
             "Acquired %i regular credentials, %i untrusted credentials.", plain > 0 ? plain : 0,
             encrypted > 0 ? encrypted : 0);
}

// Who waits for the news that the system has started.
static void setenv_notify_socket() {
    void *content = nullptr;
    const int r = read_credential_with_decryption("vmm.notify_socket", &content, nullptr);
    const OwnedSecret address(static_cast<char *>(content));
    if (r < 0)
        log_warning_errno(r, "Failed to read 'vmm.notify_socket' credential, ignoring: %m");
    else if (!is_empty(address.get()) && setenv("NOTIFY_SOCKET", address.get(), true) < 0)
        log_warning_errno(errno, "Failed to set $NOTIFY_SOCKET environment variable, ignoring: %m");
}

// True only for an explicit negative value. If the option is missing, can't be read or can't be
// parsed, the import goes ahead.
static bool is_switched_off() {
    OwnedString value;
    int r = proc_cmdline_get_key("corvane.import_credentials", PROC_CMDLINE_STRIP_RD_PREFIX, Out(value));
    if (r < 0)
        log_debug_errno(r,
                        "Failed to check if 'corvane.import_credentials=' kernel command line option is set, "
                        "ignoring: %m");
    if (r <= 0)
        return false;
    r = parse_boolean(value.get());
    if (r < 0)
        log_debug_errno(r, "Failed to parse 'corvane.import_credentials=' parameter, ignoring: %m");
    return r == 0;
}

// Turns the result into a path or null. Null stands both for a variable that isn't set, which is
// normal and not logged, and for a failure, which gets a warning.
static const char *given_directory(int (*find)(const char **ret), const char *kind) {
    const char *path = nullptr;
    const int r = find(&path);
    if (r < 0 && r != -ENXIO)
        log_warning_errno(r, "Failed to determine %s directory, ignoring: %m", kind);
    return r < 0 ? nullptr : path;
}

// Those that we imported for a user space that ended may have been unmounted with it.
static bool have_gone(const char *directory) {
    // Only our own directory counts, and only if it was found to be empty; an error while looking
    // is taken as not gone. import_credentials() then starts afresh although the variable is set.
    return directory && path_equal(directory, SYSTEM_CREDENTIALS) &&
           dir_is_empty_at(AT_FDCWD, directory, false) > 0;
}

// Returns 0 or the first error, but carries on after a failure, so that one broken source doesn't
// cost the others.
int import_credentials() {
    const char *plain = given_directory(get_credentials_dir, "credentials"),
               *encrypted = given_directory(get_encrypted_credentials_dir, "encrypted credentials");
    int result = 0;
    const auto note = [&](int r) {
        if (result == 0 && r < 0)
            result = r;
    };
    if ((plain || encrypted) && !have_gone(plain)) {
        log_debug("Not importing credentials, $CREDENTIALS_DIRECTORY or $ENCRYPTED_CREDENTIALS_DIRECTORY "
                  "already set.");
        note(symlink_credential_dir("CREDENTIALS_DIRECTORY", plain, SYSTEM_CREDENTIALS));
        note(symlink_credential_dir("ENCRYPTED_CREDENTIALS_DIRECTORY", encrypted, ENCRYPTED_CREDENTIALS));
        note(merge_credentials_trusted(plain));
    } else {
        if (is_switched_off()) {
            log_notice("corvane.import_credentials=no is set, skipping importing of credentials.");
            // Leaves before the report and the notify socket as well, so a credential doesn't set
            // NOTIFY_SOCKET either.
            return 0;
        }
        note(import_credentials_boot());
        note(import_credentials_trusted());
    }
    // These two come last because they look at the credentials that the steps above have put in
    // place.
    report_credentials();
    setenv_notify_socket();
    return result;
}
