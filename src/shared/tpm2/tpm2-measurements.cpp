#include "shared/tpm2/tpm2-measurements.h"

#include "basic/files/directory-making.h"
#include "basic/files/file-kinds.h"
#include "basic/files/syncing.h"
#include "basic/io/descriptor.h"
#include "basic/io/io-vectors.h"
#include "basic/io/transfer-loops.h"
#include "basic/text/string-vector.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/json/json-build.h"
#include "shared/json/json-edit.h"
#include "shared/json/json-write.h"
#include "shared/tpm2/tpm2-context.h"
#include "shared/tpm2/tpm2-libraries.h"
#include "shared/tpm2/tpm2-names.h"

#include <algorithm>
#include <fcntl.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <span>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

static constexpr NameTable<Tpm2UserspaceEventType, _TPM2_USERSPACE_EVENT_TYPE_MAX> event_types{
    {{TPM2_EVENT_PHASE, "phase"},
     {TPM2_EVENT_FILESYSTEM, "filesystem"},
     {TPM2_EVENT_VOLUME_KEY, "volume-key"},
     {TPM2_EVENT_MACHINE_ID, "machine-id"}}};
DEFINE_NAMES(tpm2_userspace_event_type, Tpm2UserspaceEventType, event_types);

namespace {

struct FirmwareEventType {
    uint32_t type;
    const char *name;
};
constexpr FirmwareEventType firmware_event_types[] = {
    {0x00000000, "preboot-cert"},
    {0x00000001, "post-code"},
    {0x00000003, "no-action"},
    {0x00000004, "separator"},
    {0x00000005, "action"},
    {0x00000006, "event-tag"},
    {0x00000007, "s-crtm-contents"},
    {0x00000008, "s-crtm-version"},
    {0x00000009, "cpu-microcode"},
    {0x0000000a, "platform-config-flags"},
    {0x0000000b, "table-of-devices"},
    {0x0000000c, "compact-hash"},
    {0x0000000d, "ipl"},
    {0x0000000e, "ipl-partition-data"},
    {0x0000000f, "nonhost-code"},
    {0x00000010, "nonhost-config"},
    {0x00000011, "nonhost-info"},
    {0x00000012, "omit-boot-device-events"},
    {0x80000001, "efi-variable-driver-config"},
    {0x80000002, "efi-variable-boot"},
    {0x80000003, "efi-boot-services-application"},
    {0x80000004, "efi-boot-services-driver"},
    {0x80000005, "efi-runtime-services-driver"},
    {0x80000006, "efi-gpt-event"},
    {0x80000007, "efi-action"},
    {0x80000008, "efi-platform-firmware-blob"},
    {0x80000009, "efi-handoff-tables"},
    {0x8000000a, "efi-platform-firmware-blob2"},
    {0x8000000b, "efi-handoff-tables2"},
    {0x8000000c, "efi-variable-boot2"},
    {0x80000010, "efi-hcrtm-event"},
    {0x800000e0, "efi-variable-authority"},
    {0x800000e1, "efi-spdm-firmware-blob"},
    {0x800000e2, "efi-spdm-firmware-config"},
};
static_assert(std::ranges::is_sorted(firmware_event_types, {}, &FirmwareEventType::type));

struct Measurement {
    unsigned pcr_index;
    TPML_DIGEST_VALUES digests;
    Tpm2UserspaceEventType event_type;
    const char *description;
};

} // namespace

const char *tpm2_log_event_type_to_string(uint32_t type) {
    const auto found = std::ranges::lower_bound(firmware_event_types, type, {}, &FirmwareEventType::type);
    return found != std::end(firmware_event_types) && found->type == type ? found->name : nullptr;
}

const char *tpm2_userspace_log_path(void) {
    const char *chosen = secure_getenv("CORVANE_MEASURE_LOG_USERSPACE");
    return chosen ? chosen : "/run/log/corvane/tpm2-measure.log";
}

const char *tpm2_firmware_log_path(void) {
    const char *chosen = secure_getenv("CORVANE_MEASURE_LOG_FIRMWARE");
    return chosen ? chosen : "/sys/kernel/security/tpm0/binary_bios_measurements";
}

// The log is marked incomplete from before a measurement until its record is written: whoever reads it can
// rely on every record of a log without the mark, and that none is missing.
static constexpr mode_t COMPLETE = 0600, INCOMPLETE = S_ISVTX | COMPLETE;

static int open_log(OwnedFd &ret) {
    const char *path = tpm2_userspace_log_path();
    (void) mkdirat_parents(AT_FDCWD, path, 0755);
    OwnedFd log(open(path, O_WRONLY | O_CREAT | O_NOCTTY | O_NOFOLLOW | O_CLOEXEC, COMPLETE));
    if (!log)
        return log_debug_errno(errno, "Failed to open TPM log file '%s' for writing, ignoring: %m", path);
    if (flock(log.get(), LOCK_EX) < 0)
        return log_debug_errno(errno, "Failed to lock TPM log file '%s', ignoring: %m", path);
    struct stat status;
    if (fstat(log.get(), &status) < 0)
        return log_debug_errno(errno, "Failed to fstat TPM log file '%s', ignoring: %m", path);
    const int r = stat_verify_regular(&status);
    if (r < 0)
        return log_debug_errno(r, "TPM log file '%s' is not regular, ignoring: %m", path);
    if (status.st_mode & S_ISVTX)
        return log_debug_errno(synthetic_errno(ESTALE), "TPM log file '%s' aborted, ignoring.", path);
    if (fchmod(log.get(), INCOMPLETE) < 0)
        return log_debug_errno(errno, "Failed to chmod() TPM log file '%s', ignoring: %m", path);
    ret = static_cast<OwnedFd &&>(log);
    return 0;
}

static const BYTE *bytes_of(const TPMT_HA &digest) { return reinterpret_cast<const BYTE *>(&digest.digest); }

static int make_record(const Measurement &measurement, OwnedString &ret) {
    OwnedJson digests, record;
    for (const TPMT_HA &digest : std::span(measurement.digests.digests, measurement.digests.count)) {
        const size_t size = static_cast<size_t>(tpm2_hash_alg_to_size(digest.hashAlg));
        const int r = json_variant_append_arrayb(
            InOut(digests),
            JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("hashAlg", tpm2_hash_alg_to_string(digest.hashAlg)),
                              JSON_BUILD_PAIR("digest", JSON_BUILD_HEX(bytes_of(digest), size))));
        if (r < 0)
            return log_debug_errno(r, "Failed to append digest object to JSON array: %m");
    }
    cv_id128_t boot_id;
    int r = cv_id128_get_boot(&boot_id);
    if (r < 0)
        return log_debug_errno(r, "Failed to acquire boot ID: %m");
    const char *event_type = tpm2_userspace_event_type_to_string(measurement.event_type);
    r = json_build(
        Out(record),
        JSON_BUILD_OBJECT(
            JSON_BUILD_PAIR_UNSIGNED("pcr", measurement.pcr_index),
            JSON_BUILD_PAIR_VARIANT("digests", digests.get()),
            JSON_BUILD_PAIR_STRING("content_type", "corvane"),
            JSON_BUILD_PAIR("content",
                            JSON_BUILD_OBJECT(JSON_BUILD_PAIR_IF(measurement.description, "string",
                                                                 JSON_BUILD_STRING(measurement.description)),
                                              JSON_BUILD_PAIR("bootId", JSON_BUILD_ID128(&boot_id)),
                                              JSON_BUILD_PAIR_UNSIGNED("timestamp", now(CLOCK_BOOTTIME)),
                                              JSON_BUILD_PAIR_IF(event_type, "eventType",
                                                                 JSON_BUILD_STRING(event_type))))));
    if (r < 0)
        return log_debug_errno(r, "Failed to build log record JSON: %m");
    r = json_variant_format(record.get(), JSON_FORMAT_SEQ, Out(ret));
    return r < 0 ? log_debug_errno(r, "Failed to format JSON: %m") : 0;
}

static int append_record(int log, const Measurement &measurement) {
    OwnedString text;
    TRY(make_record(measurement, text));
    if (lseek(log, 0, SEEK_END) < 0)
        return log_debug_errno(errno, "Failed to seek to end of JSON log: %m");
    int r = loop_write(log, text.get(), SIZE_MAX);
    if (r < 0)
        return log_debug_errno(r, "Failed to write JSON data to log: %m");
    if (fsync(log) < 0)
        return log_debug_errno(errno, "Failed to sync JSON data: %m");
    if (fchmod(log, COMPLETE) < 0)
        return log_debug_errno(errno, "Failed to chmod() TPM log file, ignoring: %m");
    r = fsync_full(log);
    return r < 0 ? log_debug_errno(r, "Failed to sync JSON log: %m") : 0;
}

static int add_digest(TPML_DIGEST_VALUES &digests, const char *bank, const struct iovec &data,
                      const struct iovec &secret) {
    const EVP_MD *algorithm = EVP_get_digestbyname(bank);
    check(algorithm);
    if (digests.count >= ELEMENTSOF(digests.digests))
        return log_debug_errno(synthetic_errno(E2BIG), "Too many banks selected.");
    TPMT_HA &digest = digests.digests[digests.count];
    if (static_cast<size_t>(EVP_MD_get_size(algorithm)) > sizeof digest.digest)
        return log_debug_errno(synthetic_errno(E2BIG), "Hash result too large for TPM2.");
    const int id = tpm2_hash_alg_from_string(EVP_MD_get0_name(algorithm));
    if (id < 0)
        return log_debug_errno(id, "Can't map hash name to TPM2.");
    digest.hashAlg = static_cast<TPMI_ALG_HASH>(id);

    BYTE *bytes = reinterpret_cast<BYTE *>(&digest.digest);
    if (secret.iov_len > 0) {
        if (!HMAC(algorithm, secret.iov_base, static_cast<int>(secret.iov_len),
                  static_cast<const unsigned char *>(data.iov_base), data.iov_len, bytes, nullptr))
            return log_debug_errno(synthetic_errno(ENOTRECOVERABLE),
                                   "Failed to calculate HMAC of data to measure.");
    } else if (EVP_Digest(data.iov_base, data.iov_len, bytes, nullptr, algorithm, nullptr) != 1) {
        return log_debug_errno(synthetic_errno(ENOTRECOVERABLE), "Failed to hash data to measure.");
    }
    digests.count++;
    return 0;
}

int tpm2_extend_bytes(Tpm2Context *c, char **banks, unsigned pcr_index, const void *data, size_t data_size,
                      const void *secret, size_t secret_size, Tpm2UserspaceEventType event_type,
                      const char *description) {
    check(c && (data || data_size == 0) && (secret || secret_size == 0));
    const struct iovec data_bytes = data_size == SIZE_MAX ? iovec_of(static_cast<const char *>(data))
                                                          : iovec_of(data, data_size),
                       secret_bytes = secret_size == SIZE_MAX ? iovec_of(static_cast<const char *>(secret))
                                                              : iovec_of(secret, secret_size);
    if (pcr_index >= TPM2_PCRS_MAX)
        return log_debug_errno(synthetic_errno(EOPNOTSUPP),
                               "Can't measure into unsupported PCR %u, refusing.", pcr_index);
    if (strv_is_empty(banks))
        return 0;
    Measurement measurement = {pcr_index, {}, event_type, description};
    for (const char *bank : each_string(banks))
        TRY(add_digest(measurement.digests, bank, data_bytes, secret_bytes));

    OwnedFd log;
    (void) open_log(log); // the register counts, also without a log
    const TSS2_RC code = sym_Esys_PCR_Extend(c->esys_context, ESYS_TR_PCR0 + pcr_index, ESYS_TR_PASSWORD,
                                             ESYS_TR_NONE, ESYS_TR_NONE, &measurement.digests);
    if (code != TSS2_RC_SUCCESS)
        return log_debug_errno(synthetic_errno(ENOTRECOVERABLE), "Failed to measure into PCR %u: %s",
                               pcr_index, sym_Tss2_RC_Decode(code));
    if (log)
        (void) append_record(log.get(), measurement);
    return 0;
}
