/*
 * Reads what the boot loader and the kernel stub left in EFI variables, such as boot times, the
 * partition, features and entry names, and checks the values before handing them out. Getters for
 * numbers and names fetch a variable as text and parse it, while feature masks and the entry list
 * come as raw bytes. Some answers are cached: the one-shot values are read again only when the
 * variable's file has changed, and the measurement answer is kept for the life of the process.
 * Outputs are written only after the checks have passed.
 */
#include "shared/boot-loader/boot-loader-variables.h"

#include "basic/files/file-identity.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/system/firmware-variables.h"
#include "basic/text/environment-block.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <inttypes.h>
#include <stdio.h>
#include <sys/stat.h>

static constexpr unsigned EXPECTED_KERNEL_PCR = 11;

// Parses a plain decimal number and applies no unit. The callers decide: the timeout below reads
// seconds with it and converts them itself.
int read_usec(const char *variable, usec_t *ret) {
    check(ret);
    OwnedString text;
    TRY(efi_get_variable_string(variable, Out(text)));
    return safe_atollu(text.get(), ret);
}

int efi_loader_get_boot_usec(usec_t *ret_firmware, usec_t *ret_loader) {
    check(ret_firmware && ret_loader);
    if (!is_efi_boot())
        return -EOPNOTSUPP;
    usec_t init, exec;
    int r = read_usec(EFI_LOADER_VARIABLE("LoaderTimeInitUSec"), &init);
    if (r < 0)
        return log_debug_errno(r, "Failed to read LoaderTimeInitUSec: %m");
    r = read_usec(EFI_LOADER_VARIABLE("LoaderTimeExecUSec"), &exec);
    if (r < 0)
        return log_debug_errno(r, "Failed to read LoaderTimeExecUSec: %m");
    // The order matters: the values are unsigned, so exec must be known to be no less than init
    // before the two are subtracted. An init of 2000000 and an exec of 5000000 pass with a
    // difference of 3000000; swapped, they are refused.
    if (exec == 0 || exec < init || exec - init > USEC_PER_HOUR)
        return log_debug_errno(
            synthetic_errno(EIO),
            "Bad LoaderTimeInitUSec=%" PRIu64 ", LoaderTimeExecUSec=%" PRIu64 "; refusing.", init, exec);
    *ret_firmware = init;
    *ret_loader = exec;
    return 0;
}

int efi_loader_get_device_part_uuid(cv_id128_t *ret) {
    if (!is_efi_boot())
        return -EOPNOTSUPP;
    OwnedString text;
    TRY(efi_get_variable_string(EFI_LOADER_VARIABLE("LoaderDevicePartUUID"), Out(text)));
    cv_id128_t id;
    uint8_t *b = id.bytes;
    // Reads the UUID as 16 pairs of hex digits in the order they are written, without swapping
    // bytes. Fewer than 16 conversions means malformed text. The bytes go to a local first, so the
    // caller's ID is untouched on failure.
    if (sscanf(text.get(),
               "%2hhx%2hhx%2hhx%2hhx-%2hhx%2hhx-%2hhx%2hhx-%2hhx%2hhx-%2hhx%2hhx%2hhx%2hhx%2hhx%2hhx", &b[0],
               &b[1], &b[2], &b[3], &b[4], &b[5], &b[6], &b[7], &b[8], &b[9], &b[10], &b[11], &b[12], &b[13],
               &b[14], &b[15]) != sizeof(id.bytes))
        return -EIO;
    // The result is optional: with null, the call only tells whether a well-formed UUID is there.
    if (ret)
        *ret = id;
    return 0;
}

int efi_loader_get_config_timeout_one_shot(usec_t *ret) {
    check(ret);
    static usec_t cache;
    static struct stat cache_status;
    struct stat status;
    // The status is taken before the value is read. If the variable changes in between, the older
    // status is the one stored, so the next call sees a difference and reads again.
    if (stat(EFI_VARIABLES EFI_LOADER_VARIABLE("LoaderConfigTimeoutOneShot"), &status) < 0)
        return -errno;
    if (!stat_inode_unmodified(&status, &cache_status)) {
        uint64_t seconds;
        TRY(read_usec(EFI_LOADER_VARIABLE("LoaderConfigTimeoutOneShot"), &seconds));
        // Checked before multiplying, which would otherwise wrap around. A value of 5 passes and
        // is stored as 5000000 microseconds.
        if (seconds > USEC_INFINITY / USEC_PER_SEC)
            return -ERANGE;
        cache = seconds * USEC_PER_SEC;
        cache_status = status;
    }
    *ret = cache;
    return 0;
}

namespace {

// Older releases of our own programs say only who they are: what those could do is known.
struct FeatureSource {
    // The name is just for the log. If the first variable is missing, the info variable is
    // compared with the program's name, and early_features is the answer on a match.
    const char *name;
    const char *variable;
    const char *info_variable;
    const char *program;
    uint64_t early_features;
};

} // namespace

static int read_features(const FeatureSource &source, uint64_t *ret) {
    check(ret);
    if (!is_efi_boot()) {
        *ret = 0;
        // A system not booted through EFI has no features, which counts as success here, whereas
        // the getters for times, partition and entries return -EOPNOTSUPP.
        return 0;
    }
    OwnedBlock<void> value;
    size_t size;
    int r = efi_get_variable(source.variable, nullptr, Out(value), &size);
    if (r == -ENOENT) {
        OwnedString info;
        r = efi_get_variable_string(source.info_variable, Out(info));
        // With both variables missing the answer is 0 features; any other failure to read the info
        // text is passed on.
        if (r < 0 && r != -ENOENT)
            return r;
        *ret = r >= 0 && first_word(info.get(), source.program) ? source.early_features : 0;
        return 0;
    }
    TRY(r);
    // The variable holds the bare 64-bit mask, so anything but exactly 8 bytes is refused before
    // the copy.
    if (size != sizeof(*ret))
        return log_debug_errno(synthetic_errno(EINVAL), "%s EFI variable doesn't have the right size.",
                               source.name);
    memcpy(ret, value.get(), sizeof(*ret));
    return 0;
}

int efi_loader_get_features(uint64_t *ret) {
    // The fallback mask sets bits 0, 2 and 3, which makes 13.
    return read_features({"LoaderFeatures", EFI_LOADER_VARIABLE("LoaderFeatures"),
                          EFI_LOADER_VARIABLE("LoaderInfo"), "corvane-boot", 1 << 0 | 1 << 2 | 1 << 3},
                         ret);
}

int efi_stub_get_features(uint64_t *ret) {
    return read_features({"StubFeatures", EFI_LOADER_VARIABLE("StubFeatures"),
                          EFI_LOADER_VARIABLE("StubInfo"), "corvane-stub", 1 << 0},
                         ret);
}

int efi_measured_uki(int log_level) {
    // -1 means not known yet. Only 0 and 1 are stored, so after an error the next call tries
    // again.
    static int answer = -1;
    if (answer >= 0)
        return answer;
    int r = getenv_bool_secure("CORVANE_FORCE_MEASURE");
    if (r >= 0)
        return answer = r;
    // -ENXIO just means that the variable isn't set. A value that can't be parsed is logged, and
    // detection goes on as if it were unset.
    if (r != -ENXIO)
        (void) log_debug_errno(r, "Failed to parse $CORVANE_FORCE_MEASURE, ignoring: %m");
    if (!is_efi_boot())
        return answer = 0;

    OwnedString text;
    r = efi_get_variable_string(EFI_LOADER_VARIABLE("StubPcrKernelImage"), Out(text));
    // Without this variable the stub didn't report a measured kernel image, so the answer is a
    // lasting no.
    if (r == -ENOENT)
        return answer = 0;
    if (r < 0)
        return log_full_errno(log_level, r, "Failed to get StubPcrKernelImage EFI variable: %m");
    unsigned pcr;
    r = safe_atou(text.get(), &pcr);
    if (r < 0)
        return log_full_errno(log_level, r, "Failed to parse StubPcrKernelImage EFI variable: %s",
                              text.get());
    // A measurement into another register is neither yes nor no: "11" gives 1, while "12" gives
    // -EREMOTE, logged at the level the caller chose.
    if (pcr != EXPECTED_KERNEL_PCR)
        return log_full_errno(
            log_level, synthetic_errno(EREMOTE),
            "Kernel stub measured kernel image into PCR %u, which is different than expected %u.", pcr,
            EXPECTED_KERNEL_PCR);
    return answer = 1;
}

bool efi_loader_entry_name_valid(const char *name) {
    return filename_is_valid(name) && only_characters(name, LETTERS DIGITS "+-_.");
}

static int add_entry(strv *entries, const char16_t *text, size_t units) {
    // The length is counted in UTF-16 units, but the conversion takes bytes, hence the
    // multiplication.
    OwnedString name = TRY_NEW(OwnedString(utf16_to_utf8(text, units * sizeof(*text))));
    // The name is handed over to the list. One that isn't valid is skipped with a debug message,
    // so it doesn't cost the caller the other names.
    if (efi_loader_entry_name_valid(name.get()))
        return strv_consume(entries, name.release());
    log_debug("Ignoring invalid loader entry '%s'.", name.get());
    return 0;
}

int efi_loader_get_entries(char ***ret) {
    check(ret);
    if (!is_efi_boot())
        return -EOPNOTSUPP;
    OwnedBlock<void> value;
    size_t size;
    TRY(efi_get_variable(EFI_LOADER_VARIABLE("LoaderEntries"), nullptr, Out(value), &size));

    OwnedStrings entries;
    // The end is counted in whole UTF-16 units, so an odd last byte is left out.
    const char16_t *text = static_cast<const char16_t *>(value.get()), *const end =
                                                                           text + size / sizeof(*text);
    // Runs up to and including the end, so that a last name without a terminator is taken too; the
    // end is tested first because nothing may be read there. The units a, 0, b give "a" at index 1
    // and "b" at index 3, the end.
    for (const char16_t *at = text; at <= end; at++)
        if (at == end || *at == 0) {
            TRY(add_entry(InOut(entries), text, static_cast<size_t>(at - text)));
            text = at + 1;
        }
    *ret = entries.release();
    return 0;
}

// The caller owns the name and the status and has to keep them together, as the status tells
// whether the name is still current. Returns 0 both when the cache was current and when it was
// renewed.
int efi_loader_update_entry_one_shot_cache(char **cache, struct stat *cache_status) {
    check(cache && cache_status);
    struct stat status;
    if (stat(EFI_VARIABLES EFI_LOADER_VARIABLE("LoaderEntryOneShot"), &status) < 0)
        return -errno;
    if (stat_inode_unmodified(&status, cache_status))
        return 0;
    OwnedString name;
    TRY(efi_get_variable_string(EFI_LOADER_VARIABLE("LoaderEntryOneShot"), Out(name)));
    if (!efi_loader_entry_name_valid(name.get()))
        return -EINVAL;
    // The old name is freed only now that a valid new one is at hand. Every failure above leaves
    // name and status as they were, so the next call tries again.
    free(*cache);
    *cache = name.release();
    *cache_status = status;
    return 0;
}
