#include "boot/stub/measurement.h"

#include "boot/runtime/bytes.h"
#include "boot/stub/firmware-memory.h"
#include "boot/stub/stub-log.h"

namespace {

constexpr uint32_t MEASURED_PCR = 9;
constexpr uint32_t TAGGED_EVENT = 6;

struct EventKind {
    uint32_t id;
    const char *text;
    uint32_t size; // of the text with its zero
};

constexpr EventKind event_kinds[] = {
    {0x8f3b22ec, "Linux initrd", sizeof "Linux initrd"},
    {0x8f3b22ed, "LOADED_IMAGE::LoadOptions", sizeof "LOADED_IMAGE::LoadOptions"},
};

struct [[gnu::packed]] TaggedEvent {
    EfiMeasurementEvent event;
    uint32_t id;
    uint32_t data_size;
    char data[];
};
static_assert(sizeof(TaggedEvent) == 26);

template <typename Protocol>
EfiStatus measure(Protocol *protocol, uint32_t register_index, const void *data, uint64_t size,
                  const EventKind &kind) {
    OwnedPool<TaggedEvent> record;
    TRY_EFI(stub_pool_alloc(sizeof(TaggedEvent) + kind.size, record));
    *record = {
        .event =
            {
                .Size = static_cast<uint32_t>(sizeof(TaggedEvent)) + kind.size,
                .HeaderSize = sizeof(EfiMeasurementEvent) - sizeof(EfiMeasurementEvent::Size),
                .HeaderVersion = 1,
                .RegisterIndex = register_index,
                .EventType = TAGGED_EVENT,
            },
        .id = kind.id,
        .data_size = kind.size,
    };
    memcpy(record->data, kind.text, kind.size);
    return protocol->HashLogExtendEvent(protocol, 0, reinterpret_cast<uint64_t>(data), size, &record->event);
}

EfiStatus measure_confidential(EfiCcMeasurement *protocol, const void *data, uint64_t size,
                               const EventKind &kind) {
    uint32_t register_index;
    TRY_EFI(protocol->MapPcrToMrIndex(protocol, MEASURED_PCR, &register_index));
    return measure(protocol, register_index, data, size, kind);
}

} // namespace

EfiStatus stub_measure_into_pcr(const void *data, uint64_t size, MeasuredEvent event) {
    const EventKind &kind = event_kinds[static_cast<int>(event)];
    EfiStatus status;
    if (EfiTcg2 * tcg2; locate_protocol(&tcg2) == EFI_SUCCESS)
        status = measure(tcg2, MEASURED_PCR, data, size, kind);
    else if (EfiCcMeasurement * confidential; locate_protocol(&confidential) == EFI_SUCCESS)
        status = measure_confidential(confidential, data, size, kind);
    else
        return EFI_UNSUPPORTED;

    if (status != EFI_SUCCESS)
        stub_log(STUB_WARNING "Failed to measure data for event %d: 0x%lx\n", static_cast<int>(event),
                 status);
    return status;
}
