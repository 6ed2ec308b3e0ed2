#include "basic/system/firmware-variables.h"

#include "basic/files/line-reading.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/system/virtualization.h"
#include "basic/text/environment-block.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "basic/time/time-values.h"
#include "fundamental/result.h"

#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#define VARIABLES "/sys/firmware/efi/efivars/"
#define GLOBAL_VARIABLE(name) name "-8be4df61-93ca-11d2-aa0d-00e098032b8c"
#define LOADER_VARIABLE(name) name "-4a67b082-0a4c-41cf-b6c7-440b29bb8c4f"

static constexpr size_t VALUE_MAX_SIZE = 4 * 1024 * 1024;
static constexpr size_t VALUE_PADDING =
    3; // ends UTF-16 texts that were cut in the middle of a character, too
static constexpr usec_t SLOW_READ = 50 * USEC_PER_MSEC;
static constexpr unsigned EXPECTED_KERNEL_PCR = 11;

// A copy that was written early at boot: the firmware's own variable can be slow to read.
static constexpr char cached_options[] =
    "/run/corvane/efivars/CorvaneOptions-8cf2644b-4b0b-428f-9387-6d876050dc67";

int corvane_efi_options_variable(char **ret) {
    check(ret);
    if (const char *options = secure_getenv("CORVANE_EFI_OPTIONS")) {
        *ret = TRY_NEW(strdup(options));
        return 0;
    }
    const int r = read_one_line_file(cached_options, ret);
    return r == -ENOENT ? -ENODATA : r < 0 ? r : 0;
}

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
    const OwnedString path = TRY_NEW(strjoin(VARIABLES, variable));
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

static int read_flag(const char *variable) {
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
    const int r = read_flag(GLOBAL_VARIABLE("SecureBoot"));
    if (r >= 0 || r == -ENOENT)
        return (answer = r > 0);
    (void) log_debug_errno(r, "Error reading SecureBoot EFI variable, assuming not in SecureBoot mode: %m");
    return false;
}

bool efi_has_tpm2(void) {
    static int answer = -1;
    if (answer < 0)
        answer = is_efi_boot() && (access("/sys/firmware/acpi/tables/TPM2", F_OK) >= 0 ||
                                   access("/sys/kernel/security/tpm0/binary_bios_measurements", F_OK) >= 0);
    return answer;
}

int efi_measured_uki(int log_level) {
    static int answer = -1;
    if (answer >= 0)
        return answer;
    int r = getenv_bool_secure("CORVANE_FORCE_MEASURE");
    if (r >= 0)
        return answer = r;
    if (r != -ENXIO)
        (void) log_debug_errno(r, "Failed to parse $CORVANE_FORCE_MEASURE, ignoring: %m");
    if (!is_efi_boot())
        return answer = 0;

    OwnedString text;
    r = efi_get_variable_string(LOADER_VARIABLE("StubPcrKernelImage"), Out(text));
    if (r == -ENOENT)
        return answer = 0;
    if (r < 0)
        return log_full_errno(log_level, r, "Failed to get StubPcrKernelImage EFI variable: %m");
    unsigned pcr;
    r = safe_atou(text.get(), &pcr);
    if (r < 0)
        return log_full_errno(log_level, r, "Failed to parse StubPcrKernelImage EFI variable: %s",
                              text.get());
    if (pcr != EXPECTED_KERNEL_PCR)
        return log_full_errno(
            log_level, synthetic_errno(EREMOTE),
            "Kernel stub measured kernel image into PCR %u, which is different than expected %u.", pcr,
            EXPECTED_KERNEL_PCR);
    return answer = 1;
}
