#include "boot/stub/random-seed.h"

#include "boot/runtime/bytes.h"
#include "boot/stub/firmware-memory.h"
#include "boot/stub/stub-log.h"

namespace {

// Names both the table and the variable.
constexpr Guid SEED_GUID{0x1ce1e5bc, 0x7ceb, 0x42f2, {0x81, 0xe5, 0x8a, 0xad, 0xf1, 0x80, 0xf5, 0x7b}};
constexpr char16_t SEED_VARIABLE[] = u"RandomSeed";

constexpr size_t RNG_SEED_SIZE = 32;
constexpr uint32_t LARGEST_OLD_SEED = 512;

struct RandomSeedTable {
    uint32_t size;
    uint8_t bytes[];
};

// Writes that the compiler may not leave out although nobody reads them.
void wipe(void *data, size_t size) {
    memset(data, 0, size);
    asm volatile("" : : "r"(data) : "memory");
}

size_t saturating_sum(size_t left, size_t right) {
    size_t sum;
    return __builtin_add_overflow(left, right, &sum) ? SIZE_MAX : sum;
}

size_t variable_size() {
    size_t size = 0;
    const EfiStatus status =
        runtime_services()->GetVariable(SEED_VARIABLE, &SEED_GUID, nullptr, &size, nullptr);
    return status == EFI_BUFFER_TOO_SMALL ? size : 0;
}

bool read_generator(EfiRng *rng, uint8_t *buffer) {
    EfiStatus status = rng->GetRNG(rng, &EfiRng::RAW_ALGORITHM, RNG_SEED_SIZE, buffer);
    if (status == EFI_UNSUPPORTED)
        status = rng->GetRNG(rng, nullptr, RNG_SEED_SIZE, buffer);
    return status == EFI_SUCCESS;
}

// The variable's seed serves one boot only: it counts when it could be deleted.
size_t take_variable(uint8_t *buffer, size_t size) {
    const size_t capacity = size;
    if (runtime_services()->GetVariable(SEED_VARIABLE, &SEED_GUID, nullptr, &size, buffer) == EFI_SUCCESS &&
        runtime_services()->SetVariable(SEED_VARIABLE, &SEED_GUID, 0, 0, nullptr) == EFI_SUCCESS)
        return size;
    wipe(buffer, capacity);
    return 0;
}

void warn_of_old_seed(const RandomSeedTable *old) {
    if (old)
        stub_log(STUB_WARNING "Retaining bootloader-supplied seed only");
}

} // namespace

EfiStatus stub_rng_bytes(size_t size, uint8_t *buffer) {
    EfiRng *rng;
    TRY_EFI(locate_protocol(&rng));
    return rng->GetRNG(rng, nullptr, size, buffer);
}

EfiStatus stub_random_seed_install() {
    EfiRng *rng = nullptr;
    const EfiStatus located = locate_protocol(&rng);
    const bool has_rng = located == EFI_SUCCESS;
    const size_t from_variable = variable_size();
    if (!has_rng && from_variable == 0)
        return located;

    // A boot loader may have left a seed of its own. One that is implausibly large stays where it is.
    auto *old = static_cast<RandomSeedTable *>(stub_config_table_find(SEED_GUID));
    const bool merge_old = old && old->size <= LARGEST_OLD_SEED;

    const size_t capacity = saturating_sum(
        sizeof(RandomSeedTable) + (has_rng ? RNG_SEED_SIZE : 0) + (merge_old ? old->size : 0), from_variable);
    OwnedPool<RandomSeedTable> seed;
    if (const EfiStatus status = stub_pool_alloc(capacity, seed, EFI_ACPI_RECLAIM_MEMORY);
        status != EFI_SUCCESS) {
        stub_log(STUB_WARNING "Failed to allocate memory for RNG seed.\n");
        warn_of_old_seed(old);
        return status;
    }

    // Each source starts where the one before it ended, so that a failed one leaves no gap.
    size_t size = 0;
    if (has_rng && read_generator(rng, seed->bytes))
        size += RNG_SEED_SIZE;
    if (from_variable)
        size += take_variable(seed->bytes + size, from_variable);

    EfiStatus status = EFI_NOT_READY;
    if (size > 0) {
        if (merge_old) {
            memcpy(seed->bytes + size, old->bytes, old->size);
            size += old->size;
        }
        seed->size = static_cast<uint32_t>(size);
        status = boot_services()->InstallConfigurationTable(&SEED_GUID, seed.get());
    }
    if (status != EFI_SUCCESS) {
        wipe(seed.get(), capacity);
        stub_log(STUB_WARNING "Failed to obtain seed from EFI_RNG_PROTOCOL or EFI variable\n");
        warn_of_old_seed(old);
        return status;
    }
    (void) seed.release();
    if (merge_old) {
        wipe(old->bytes, old->size);
        stub_pool_free(old);
    }
    return EFI_SUCCESS;
}
