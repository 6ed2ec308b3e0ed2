#include "basic/system/firmware-variables.h"

#include "basic/files/inode-flags.h"
#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/system/virtualization.h"
#include "basic/text/name-table.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "basic/time/time-values.h"
#include "fundamental/result.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/stat.h>
#include <unistd.h>

static constexpr size_t VALUE_MAX_SIZE = 4 * 1024 * 1024;
// Ends UTF-16 texts that were cut in the middle of a character, too.
static constexpr size_t VALUE_PADDING = 3;
static constexpr usec_t SLOW_READ = 50 * USEC_PER_MSEC;
// Kept over power cycles, for the boot loader and for the running system.
static constexpr uint32_t WRITTEN_ATTRIBUTE = 1 | 2 | 4;

// The kernel interrupts readers that ask the firmware too often.
static int read_attribute_word(int fd, const char *path, uint32_t *ret) {
    constexpr int READS_AT_ONCE = 21, READS = 26;
    for (int attempt = 1; attempt <= READS; attempt++) {
        if (attempt > READS_AT_ONCE)
            (void) usleep(50 * USEC_PER_MSEC);
        const ssize_t n = read(fd, ret, sizeof(*ret));
        if (n == sizeof(*ret))
            return 0;
        if (n >= 0) {
            log_debug("Read %zi bytes from EFI variable %s, expected %zu.", n, path, sizeof(*ret));
            return -EIO;
        }
        const int r = log_debug_errno(errno, "Reading from \"%s\" failed: %m", path);
        if (r != -EINTR)
            return r;
    }
    return -EBUSY;
}

static int read_variable(const char *path, uint32_t *ret_attribute, void **ret_value, size_t *ret_size) {
    const OwnedFd fd(open(path, O_RDONLY | O_NOCTTY | O_CLOEXEC));
    if (!fd)
        return log_debug_errno(errno, "open(\"%s\") failed: %m", path);
    struct stat status;
    if (fstat(fd.get(), &status) < 0)
        return log_debug_errno(errno, "fstat(\"%s\") failed: %m", path);
    uint32_t attribute = 0;
    const size_t file_size = static_cast<size_t>(status.st_size);
    if (file_size < sizeof(attribute))
        return log_debug_errno(synthetic_errno(ENODATA), "EFI variable %s is shorter than 4 bytes, refusing.",
                               path);
    size_t size = file_size - sizeof(attribute);
    if (size > VALUE_MAX_SIZE)
        return log_debug_errno(synthetic_errno(E2BIG), "EFI variable %s is ridiculously large, refusing.",
                               path);

    if (ret_attribute || ret_value)
        TRY(read_attribute_word(fd.get(), path, &attribute));
    if (ret_value) {
        OwnedString value = TRY_NEW(OwnedString(allocate<char>(size + VALUE_PADDING)));
        const ssize_t n = read(fd.get(), value.get(), size);
        if (n < 0)
            return log_debug_errno(errno, "Failed to read value of EFI variable %s: %m", path);
        size = static_cast<size_t>(n);
        memset(value.get() + size, 0, VALUE_PADDING);
        *ret_value = value.release();
    }
    if (ret_attribute)
        *ret_attribute = attribute;
    if (ret_size)
        *ret_size = size;
    return 0;
}

int efi_get_variable(const char *variable, uint32_t *ret_attribute, void **ret_value, size_t *ret_size) {
    check(variable);
    const OwnedString path = TRY_NEW(strjoin(EFI_VARIABLES, variable));
    if (!ret_attribute && !ret_value && !ret_size)
        return access(path.get(), R_OK) < 0 ? -errno : 0;

    log_debug("Reading EFI variable %s.", path.get());
    const usec_t begin = now(CLOCK_MONOTONIC);
    TRY(read_variable(path.get(), ret_attribute, ret_value, ret_size));
    const usec_t duration = usec_sub(now(CLOCK_MONOTONIC), begin);
    if (duration > SLOW_READ)
        log_debug("Detected slow EFI variable read access on %s: %s", variable,
                  timespan_text(duration, 1).text);
    return 0;
}

int efi_get_variable_string(const char *variable, char **ret) {
    check(ret);
    OwnedBlock<void> value;
    size_t size;
    TRY(efi_get_variable(variable, nullptr, Out(value), &size));
    *ret = TRY_NEW(utf16_to_utf8(static_cast<const char16_t *>(value.get()), size));
    return 0;
}

static bool has_value(const char *variable, const void *value, size_t size) {
    uint32_t attribute;
    OwnedBlock<void> current;
    size_t current_size;
    return efi_get_variable(variable, &attribute, Out(current), &current_size) >= 0 &&
           attribute == WRITTEN_ATTRIBUTE && current_size == size && memcmp(current.get(), value, size) == 0;
}

// The kernel takes each write for a whole variable, so attribute and value go out in one.
static int write_variable(int fd, const char *path, const void *value, size_t size) {
    const OwnedString content = TRY_NEW(OwnedString(allocate<char>(sizeof(WRITTEN_ATTRIBUTE) + size)));
    memcpy(content.get(), &WRITTEN_ATTRIBUTE, sizeof(WRITTEN_ATTRIBUTE));
    memcpy(content.get() + sizeof(WRITTEN_ATTRIBUTE), value, size);
    TRY(loop_write(fd, content.get(), sizeof(WRITTEN_ATTRIBUTE) + size));
    // Readers that remember a value look at the times, which the kernel doesn't move here.
    if (futimens(fd, nullptr) < 0)
        (void) log_debug_errno(errno, "Failed to update mtime/atime on %s, ignoring: %m", path);
    return 0;
}

int efi_set_variable(const char *variable, const void *value, size_t size) {
    check(variable);
    check(value || size == 0);
    const OwnedString path = TRY_NEW(strjoin(EFI_VARIABLES, variable));
    if (size > 0 && has_value(variable, value, size)) {
        log_debug("Variable '%s' is already in wanted state, skipping write.", variable);
        return 0;
    }

    // The kernel protects variables from a careless rm.
    unsigned flags;
    const int unlocked =
        chattr_full(AT_FDCWD, path.get(), 0, FS_IMMUTABLE_FL, &flags, nullptr, ChattrFlags{});
    if (unlocked < 0 && unlocked != -ENOENT)
        (void) log_debug_errno(unlocked, "Failed to drop FS_IMMUTABLE_FL flag from '%s', ignoring: %m",
                               path.get());

    OwnedFd fd;
    int result;
    if (size == 0) {
        if (unlink(path.get()) >= 0)
            return 0;
        result = -errno;
    } else {
        fd = OwnedFd(open(path.get(), O_WRONLY | O_CREAT | O_NOCTTY | O_CLOEXEC, 0644));
        result = fd ? write_variable(fd.get(), path.get(), value, size) : -errno;
    }

    if (unlocked >= 0) {
        const int r = chattr_full(fd ? fd.get() : AT_FDCWD, fd ? nullptr : path.get(), flags, FS_IMMUTABLE_FL,
                                  nullptr, nullptr, ChattrFlags{});
        if (r < 0)
            (void) log_debug_errno(r, "Failed to restore FS_IMMUTABLE_FL on '%s', ignoring: %m", path.get());
    }
    return result;
}

int efi_set_variable_string(const char *variable, const char *value) {
    check(value);
    const OwnedBlock<char16_t> text = TRY_NEW(OwnedBlock<char16_t>(utf8_to_utf16(value, SIZE_MAX)));
    return efi_set_variable(variable, text.get(), (char16_strlen(text.get()) + 1) * sizeof(char16_t));
}

static bool booted_through_firmware(void) {
    if (detect_container() > 0)
        return false;
    if (access("/sys/firmware/efi/", F_OK) >= 0)
        return true;
    if (errno != ENOENT)
        (void) log_debug_errno(
            errno, "Unable to test whether /sys/firmware/efi/ exists, assuming EFI not available: %m");
    return false;
}

bool is_efi_boot(void) {
    static int answer = -1;
    if (answer < 0)
        answer = booted_through_firmware();
    return answer;
}

int read_flag(const char *variable) {
    if (!is_efi_boot())
        return 0;
    OwnedBlock<void> value;
    size_t size;
    TRY(efi_get_variable(variable, nullptr, Out(value), &size));
    return size == 1 ? *static_cast<const char *>(value.get()) != 0 : -EINVAL;
}

bool is_efi_secure_boot(void) {
    static int answer = -1;
    if (answer >= 0)
        return answer;
    const int r = read_flag(EFI_GLOBAL_VARIABLE("SecureBoot"));
    if (r >= 0 || r == -ENOENT)
        return (answer = r > 0);
    (void) log_debug_errno(r, "Error reading SecureBoot EFI variable, assuming not in SecureBoot mode: %m");
    return false;
}

SecureBootMode decode_secure_boot_mode(bool secure_boot, bool audit_mode, bool deployed_mode,
                                       bool setup_mode) {
    if (secure_boot && !audit_mode && !setup_mode)
        return deployed_mode ? SECURE_BOOT_DEPLOYED : SECURE_BOOT_USER;
    if (secure_boot || deployed_mode)
        return SECURE_BOOT_UNKNOWN;
    if (audit_mode)
        return setup_mode ? SECURE_BOOT_AUDIT : SECURE_BOOT_UNKNOWN;
    return setup_mode ? SECURE_BOOT_SETUP : SECURE_BOOT_DISABLED;
}

static SecureBootMode read_secure_boot_mode(void) {
    const int secure = read_flag(EFI_GLOBAL_VARIABLE("SecureBoot"));
    if (secure < 0) {
        if (secure != -ENOENT)
            (void) log_debug_errno(
                secure, "Error reading SecureBoot EFI variable, assuming not in SecureBoot mode: %m");
        return SECURE_BOOT_UNSUPPORTED;
    }
    const int audit = read_flag(EFI_GLOBAL_VARIABLE("AuditMode"));
    const int deployed = read_flag(EFI_GLOBAL_VARIABLE("DeployedMode"));
    const int setup = read_flag(EFI_GLOBAL_VARIABLE("SetupMode"));
    log_debug("Secure boot variables: SecureBoot=%d AuditMode=%d DeployedMode=%d SetupMode=%d", secure, audit,
              deployed, setup);
    return decode_secure_boot_mode(secure > 0, audit > 0, deployed > 0, setup > 0);
}

SecureBootMode efi_get_secure_boot_mode(void) {
    static SecureBootMode answer = _SECURE_BOOT_INVALID;
    if (answer < 0)
        answer = read_secure_boot_mode();
    return answer;
}

static constexpr NameTable<SecureBootMode, _SECURE_BOOT_MAX> secure_boot_modes{{
    {SECURE_BOOT_UNSUPPORTED, "unsupported"},
    {SECURE_BOOT_DISABLED, "disabled"},
    {SECURE_BOOT_UNKNOWN, "unknown"},
    {SECURE_BOOT_AUDIT, "audit"},
    {SECURE_BOOT_DEPLOYED, "deployed"},
    {SECURE_BOOT_SETUP, "setup"},
    {SECURE_BOOT_USER, "user"},
}};
static_assert(secure_boot_modes.complete());

const char *secure_boot_mode_to_string(SecureBootMode mode) { return secure_boot_modes.name(mode); }

static bool file_exists(const char *path) {
    if (access(path, F_OK) >= 0)
        return true;
    if (errno != ENOENT)
        (void) log_debug_errno(errno, "Unable to test whether %s exists, assuming it doesn't: %m", path);
    return false;
}

bool efi_has_tpm2(void) {
    static int answer = -1;
    if (answer < 0)
        answer = is_efi_boot() && (file_exists("/sys/firmware/acpi/tables/TPM2") ||
                                   file_exists("/sys/kernel/security/tpm0/binary_bios_measurements"));
    return answer;
}
