// Where the firmware and boot loaders enter the image.
#include "boot/runtime/image-bounds.h"
#include "boot/stub/stub-main.h"

extern "C" FIRMWARE_CALL void stub_image_entry(EfiHandle image, EfiSystemTable *table) {
    image_apply_relocations();
    efi_stub_entry(image, table, nullptr);
}

// Called by the handover entry, which has cleared the uninitialised data that the loader didn't know of.
extern "C" void stub_handover_start(EfiHandle image, EfiSystemTable *table, boot_params *parameters) {
    image_apply_relocations();
    efi_stub_entry(image, table, parameters);
}
