// A boot loader that runs as an EFI application and enters the boot image at its handover entry.
// It takes the files "bootimage", "options" and "initrd" from its own volume.
#include "boot/runtime/boot-parameters.h"
#include "boot/runtime/bytes.h"
#include "boot/stub/firmware-protocols.h"

// Outside the unnamed namespace so that other files can link to it. loader_start() sets it before
// start() makes its first firmware call.
EfiSystemTable *system_table;

namespace {

constexpr uint64_t PAGE = 4096;
constexpr uint64_t ENTRY_64 = 0x200; // from the start of the part in protected mode
using HandoverEntry = void (*)(EfiHandle image, EfiSystemTable *table, boot_params *parameters);

struct Block {
    uint8_t *data;
    uint64_t size;
};

// What isn't filled later holds garbage, as memory does.
Block allocate(uint64_t size) {
    // On entry this is the highest address allowed, on return the address of the pages. Staying
    // below 4 GiB keeps the 32-bit pointers in the setup header from losing their upper half.
    uint64_t address = UINT32_MAX;
    // Rounds up to whole pages: 4096 bytes take one page, 4097 take two.
    const uint64_t pages = (size + PAGE - 1) / PAGE;
    if (boot_services()->AllocatePages(EFI_ALLOCATE_MAX_ADDRESS, EFI_LOADER_CODE, pages, &address) !=
        EFI_SUCCESS)
        return {};
    memset(at_address<void>(address), 0xa5, pages * PAGE);
    return {at_address<uint8_t>(address), size};
}

EfiStatus read_file(EfiFile *volume, const char16_t *name, Block *ret) {
    EfiFile *file;
    TRY_EFI(volume->Open(volume, &file, name, EFI_FILE_MODE_READ, 0));
    EfiFileInfo info;
    size_t size = sizeof info;
    TRY_EFI(file->GetInfo(file, &EfiFileInfo::GUID, &size, &info));
    *ret = allocate(info.FileSize + 1);
    if (!ret->data)
        return EFI_OUT_OF_RESOURCES;
    // The block was made one byte larger than the file. Setting the size back keeps Read() from
    // overwriting the zero behind the content, which makes "options" usable as a C string.
    ret->size = info.FileSize;
    ret->data[ret->size] = 0;
    return file->Read(file, &ret->size, ret->data);
}

EfiStatus start(EfiHandle self) {
    EfiLoadedImage *image;
    EfiSimpleFileSystem *file_system;
    EfiFile *volume;
    TRY_EFI(handle_protocol(self, &image));
    TRY_EFI(handle_protocol(image->DeviceHandle, &file_system));
    TRY_EFI(file_system->OpenVolume(file_system, &volume));
    // Only initrd starts out empty, since its file may be absent: address and size then stay 0 in
    // the header.
    Block kernel, options, initrd{};
    TRY_EFI(read_file(volume, u"bootimage", &kernel));
    TRY_EFI(read_file(volume, u"options", &options));
    (void) read_file(volume, u"initrd", &initrd);

    const Block page = allocate(sizeof(boot_params));
    auto &parameters = *reinterpret_cast<boot_params *>(page.data);
    // Removes the filling of allocate(), so that all fields outside the copied setup header are 0.
    memset(&parameters, 0, sizeof parameters);
    setup_header &header = parameters.hdr;
    memcpy(&header, kernel.data + SETUP_HEADER_OFFSET, sizeof header);
    header.type_of_loader = 0xff; // a loader without a number
    header.cmd_line_ptr = static_cast<uint32_t>(address_of(options.data));
    header.ramdisk_image = static_cast<uint32_t>(address_of(initrd.data));
    header.ramdisk_size = static_cast<uint32_t>(initrd.size);

    const Block place = allocate(header.init_size);
    // setup_sects doesn't count the boot sector, hence the 1: with 27 the protected-mode part
    // starts at 28 * 512 = 14336.
    const uint64_t setup_size = (header.setup_sects + 1) * 512;
    memcpy(place.data, kernel.data + setup_size, kernel.size - setup_size);
    reinterpret_cast<HandoverEntry>(place.data + ENTRY_64 + header.handover_offset)(self, system_table,
                                                                                    &parameters);
    // Reached only if the image comes back from its entry, which means that it hasn't started.
    return EFI_LOAD_ERROR;
}

} // namespace

extern "C" FIRMWARE_CALL EfiStatus loader_start(EfiHandle self, EfiSystemTable *table) {
    system_table = table;
    return start(self);
}
