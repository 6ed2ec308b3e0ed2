#include "boot/stub/machine-identity.h"

#include "boot/runtime/bytes.h"

const SmbiosRecord *stub_smbios_record(uint8_t type) {
    EfiSmbios *smbios;
    if (locate_protocol(&smbios) != EFI_SUCCESS)
        return nullptr;
    uint16_t handle = 0xfffe; // starts the search
    SmbiosRecord *record;
    return smbios->GetNext(smbios, &handle, &type, &record, nullptr) == EFI_SUCCESS ? record : nullptr;
}

const char *stub_smbios_string(const SmbiosRecord *record, const uint8_t *index) {
    if (!record)
        return nullptr;
    const char *text = reinterpret_cast<const char *>(record) + record->Length;
    for (int number = 1; number < *index; number++) {
        if (!*text)
            return nullptr;
        text += strlen(text) + 1;
    }
    return text;
}
