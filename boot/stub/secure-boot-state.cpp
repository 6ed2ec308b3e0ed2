#include "boot/stub/secure-boot-state.h"

#include "boot/stub/firmware.h"
#include "boot/stub/stub-log.h"

namespace {

constexpr Guid EFI_GLOBAL_VARIABLE{
    0x8be4df61, 0x93ca, 0x11d2, {0xaa, 0x0d, 0x00, 0xe0, 0x98, 0x03, 0x2b, 0x8c}};
constexpr Guid SHIM_VARIABLE{0x605dab50, 0xe046, 0x4300, {0xab, 0xb6, 0x3d, 0xd8, 0x10, 0xdd, 0x8b, 0x23}};
constexpr Guid MEMORY_OVERWRITE{0xe20939be, 0x32d4, 0x41be, {0xa1, 0x50, 0x89, 0x7f, 0x85, 0xd4, 0x98, 0x29}};

EfiStatus read_byte(const char16_t *name, const Guid &vendor, uint8_t *ret, uint32_t *attributes = nullptr) {
    size_t size = sizeof *ret;
    return runtime_services()->GetVariable(name, &vendor, attributes, &size, ret);
}

// The owner of the machine may have switched the checks off in the first boot loader. Its word counts only
// in a variable that vanishes with the power: anybody could have left a lasting one.
bool checks_are_off() {
    uint8_t off;
    uint32_t attributes;
    return read_byte(u"MokSBStateRT", SHIM_VARIABLE, &off, &attributes) == EFI_SUCCESS &&
           !(attributes & EFI_VARIABLE_NON_VOLATILE) && off == 1;
}

} // namespace

SecureBootState stub_secure_boot_state() {
    uint8_t secure_boot = 0, setup_mode = 0;
    const EfiStatus status = read_byte(u"SecureBoot", EFI_GLOBAL_VARIABLE, &secure_boot);
    if (status == EFI_NOT_FOUND)
        return SECURE_BOOT_DISABLED;
    if (status != EFI_SUCCESS) {
        stub_log(STUB_ERROR "Could not determine UEFI Secure Boot status.\n");
        return SECURE_BOOT_UNDETERMINED;
    }
    if (read_byte(u"SetupMode", EFI_GLOBAL_VARIABLE, &setup_mode) != EFI_SUCCESS)
        setup_mode = 0;
    if (secure_boot == 0 || setup_mode == 1 || checks_are_off())
        return SECURE_BOOT_DISABLED;
    stub_log(STUB_INFO "UEFI Secure Boot is enabled.\n");
    return SECURE_BOOT_ENABLED;
}

void stub_enable_mor() {
    constexpr char16_t name[] = u"MemoryOverwriteRequestControl";
    size_t size = 0;
    if (runtime_services()->GetVariable(name, &MEMORY_OVERWRITE, nullptr, &size, nullptr) == EFI_NOT_FOUND)
        return;
    const uint8_t request = 1;
    runtime_services()->SetVariable(name, &MEMORY_OVERWRITE,
                                    EFI_VARIABLE_NON_VOLATILE | EFI_VARIABLE_BOOT_SERVICE_ACCESS |
                                        EFI_VARIABLE_RUNTIME_ACCESS,
                                    sizeof request, &request);
}
