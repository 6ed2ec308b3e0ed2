#include "boot/stub/tpm-log.h"

#include "boot/runtime/bytes.h"
#include "boot/stub/firmware-memory.h"
#include "boot/stub/stub-log.h"

namespace {

constexpr Guid LOG_TABLE{0xb7799cb0, 0xeca2, 0x4943, {0x96, 0x67, 0x1f, 0xae, 0x07, 0xb7, 0x47, 0xfa}};
constexpr Guid TCG2_FINAL_EVENTS{
    0x1e2ed096, 0x30e2, 0x4254, {0xbd, 0x89, 0x86, 0x3b, 0xbe, 0xf8, 0x23, 0x25}};
constexpr Guid CC_FINAL_EVENTS{0xdd4a4648, 0x2de7, 0x4665, {0x96, 0x4d, 0x21, 0xd9, 0xef, 0x5f, 0xb4, 0x46}};

enum LogVersion : uint8_t { TCG_1_2 = 1, CRYPTO_AGILE = 2 };

struct [[gnu::packed]] TpmEventLogTable {
    uint32_t size;
    uint32_t final_events_preboot_size;
    LogVersion version;
    uint8_t log[];
};

struct FinalEventsTable {
    uint64_t version;
    uint64_t count;
    uint8_t events[];
};

struct FirmwareLog {
    uint64_t first, last;
    LogVersion version;
    const FinalEventsTable *final_events;

    const uint8_t *first_event() const { return reinterpret_cast<const uint8_t *>(first); }
    const uint8_t *last_event() const { return reinterpret_cast<const uint8_t *>(last); }
};

template <typename T> T read(const uint8_t *from) {
    T value;
    memcpy(&value, from, sizeof value);
    return value;
}

// The log's first event, in the old format, tells which digests the others carry and how long each is.
class DigestSizes {
public:
    explicit DigestSizes(const uint8_t *first_event) {
        constexpr uint32_t NO_ACTION = 3;
        constexpr char signature[16] = "Spec ID Event03";
        constexpr uint8_t no_digest[20]{};
        const uint8_t *data = first_event + OLD_HEADER;
        if (read<uint32_t>(first_event) == 0 && read<uint32_t>(first_event + 4) == NO_ACTION &&
            memcmp(first_event + 8, no_digest, sizeof no_digest) == 0 &&
            memcmp(data, signature, sizeof signature) == 0) {
            count_ = read<uint32_t>(data + 24);
            algorithms_ = data + 28;
        }
    }

    static constexpr size_t OLD_HEADER = 32;

    uint32_t count() const { return count_; }
    bool find(uint16_t algorithm, uint16_t *ret) const {
        for (uint32_t i = 0; i < count_; i++)
            if (read<uint16_t>(algorithms_ + i * 4) == algorithm) {
                *ret = read<uint16_t>(algorithms_ + i * 4 + 2);
                return true;
            }
        return false;
    }

private:
    uint32_t count_ = 0;
    const uint8_t *algorithms_ = nullptr;
};

// The size of an event with several digests, 0 when it is none.
uint64_t event_size(const uint8_t *event, const DigestSizes &digests) {
    const uint32_t type = read<uint32_t>(event + 4), count = read<uint32_t>(event + 8);
    if (count == 0 || count != digests.count())
        return 0;
    const uint8_t *next = event + 12;
    for (uint32_t i = 0; i < count; i++) {
        uint16_t size;
        if (!digests.find(read<uint16_t>(next), &size))
            return 0;
        next += sizeof(uint16_t) + size;
    }
    const uint32_t data_size = read<uint32_t>(next);
    if (data_size == 0 && type == 0)
        return 0;
    return static_cast<uint64_t>(next + sizeof data_size - event) + data_size;
}

uint64_t log_size(const FirmwareLog &log) {
    if (!log.last)
        return 0;
    const uint64_t last_size = log.version == CRYPTO_AGILE
                                   ? event_size(log.last_event(), DigestSizes(log.first_event()))
                                   : DigestSizes::OLD_HEADER + read<uint32_t>(log.last_event() + 28);
    return log.last - log.first + last_size;
}

// The events that the firmware logged a second time for the kernel, but that the saved log already has.
uint64_t final_events_size(const FirmwareLog &log) {
    if (!log.final_events)
        return 0;
    const DigestSizes digests(log.first_event());
    uint64_t total = 0;
    for (auto left = static_cast<int32_t>(log.final_events->count); left > 0; left--) {
        const uint64_t size = event_size(log.final_events->events + total, digests);
        if (size == 0)
            break;
        total += size;
    }
    return total;
}

template <typename Protocol> bool get_log(Protocol *protocol, uint32_t format, FirmwareLog &log) {
    uint8_t truncated;
    return protocol->GetEventLog(protocol, format, &log.first, &log.last, &truncated) == EFI_SUCCESS &&
           log.first;
}

const FinalEventsTable *final_events(const Guid &guid) {
    return static_cast<const FinalEventsTable *>(stub_config_table_find(guid));
}

bool find_log(FirmwareLog &log) {
    if (EfiTcg2 * tcg2; locate_protocol(&tcg2) == EFI_SUCCESS) {
        log = {.version = CRYPTO_AGILE, .final_events = final_events(TCG2_FINAL_EVENTS)};
        if (get_log(tcg2, TCG_EVENT_LOG_FORMAT_2, log))
            return true;
        log = {.version = TCG_1_2};
        return get_log(tcg2, TCG_EVENT_LOG_FORMAT_1_2, log);
    }
    EfiCcMeasurement *confidential;
    if (locate_protocol(&confidential) != EFI_SUCCESS)
        return false;
    log = {.version = CRYPTO_AGILE, .final_events = final_events(CC_FINAL_EVENTS)};
    return get_log(confidential, TCG_EVENT_LOG_FORMAT_2, log);
}

} // namespace

void stub_tpm_log_save() {
    FirmwareLog log;
    if (!find_log(log))
        return;

    const uint64_t size = log_size(log);
    OwnedPool<TpmEventLogTable> table;
    if (stub_pool_alloc(sizeof(TpmEventLogTable) + size, table, EFI_ACPI_RECLAIM_MEMORY) != EFI_SUCCESS) {
        stub_log(STUB_ERROR "Unable to allocate memory for event log\n");
        return;
    }
    *table = {
        .size = static_cast<uint32_t>(size),
        .final_events_preboot_size = static_cast<uint32_t>(final_events_size(log)),
        .version = log.version,
    };
    memcpy(table->log, log.first_event(), size);
    if (boot_services()->InstallConfigurationTable(&LOG_TABLE, table.get()) == EFI_SUCCESS)
        (void) table.release();
}
