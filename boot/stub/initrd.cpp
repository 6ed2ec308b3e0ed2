#include "boot/stub/initrd.h"

#include "boot/runtime/boot-parameters.h"
#include "boot/stub/firmware-memory.h"
#include "boot/stub/measurement.h"
#include "boot/stub/option-files.h"
#include "boot/stub/stub-log.h"
#include "boot/stub/stub-options.h"

namespace {

constexpr Guid LINUX_EFI_INITRD_MEDIA_GUID{
    0x5568e427, 0x68fc, 0x4f3d, {0xac, 0x74, 0xca, 0x55, 0x52, 0x31, 0xcc, 0x68}};

// The place at which boot loaders offer an initial RAM disk.
struct [[gnu::packed]] InitrdDevicePath {
    EfiDevicePath vendor{DEVICE_PATH_MEDIA, DEVICE_PATH_MEDIA_VENDOR, sizeof(EfiDevicePath) + sizeof(Guid)};
    Guid guid = LINUX_EFI_INITRD_MEDIA_GUID;
    EfiDevicePath end{DEVICE_PATH_END, DEVICE_PATH_END_ENTIRE, sizeof(EfiDevicePath)};
};
static_assert(sizeof(InitrdDevicePath) == 24);

// EFI_NOT_FOUND when no boot loader offers one.
EfiStatus load_from_loader(uint64_t hard_limit, InitrdTable &initrd) {
    InitrdDevicePath device;
    EfiDevicePath *path = &device.vendor;
    EfiHandle handle;
    TRY_EFI(boot_services()->LocateDevicePath(&EfiLoadFile2::GUID, &path, &handle));
    EfiLoadFile2 *loader;
    TRY_EFI(handle_protocol(handle, &loader));

    size_t size = 0;
    if (loader->LoadFile(loader, path, false, &size, nullptr) != EFI_BUFFER_TOO_SMALL)
        return EFI_LOAD_ERROR;
    uint64_t address = 0;
    if (size > 0) {
        TRY_EFI(stub_pages_alloc_below(size, &address, hard_limit));
        const size_t allocated = size; // a file that has grown meanwhile changes the size
        if (loader->LoadFile(loader, path, false, &size, at_address<void>(address)) != EFI_SUCCESS) {
            stub_pages_free(allocated, address);
            return EFI_LOAD_ERROR;
        }
    }
    initrd = {address, size};
    stub_log(STUB_INFO "Loaded initrd from LINUX_EFI_INITRD_MEDIA_GUID device path\n");
    return EFI_SUCCESS;
}

EfiStatus load_from_options(EfiLoadedImage *image, uint64_t soft_limit, uint64_t hard_limit,
                            InitrdTable &initrd) {
    constexpr char16_t option[] = u"initrd=";
    TRY_EFI(stub_read_files_from_option(image, option, sizeof option - sizeof(char16_t), soft_limit,
                                        hard_limit, &initrd.base, &initrd.size));
    stub_log(STUB_INFO "Loaded initrd from command line option\n");
    return EFI_SUCCESS;
}

EfiStatus publish(const InitrdTable &initrd, InitrdTable **ret) {
    OwnedPool<InitrdTable> table;
    TRY_EFI(stub_pool_alloc(sizeof(InitrdTable), table));
    *table = initrd;
    TRY_EFI(boot_services()->InstallConfigurationTable(&LINUX_EFI_INITRD_MEDIA_GUID, table.get()));
    *ret = table.release();
    return EFI_SUCCESS;
}

EfiStatus load(EfiLoadedImage *image, uint64_t soft_limit, uint64_t hard_limit, InitrdTable **ret) {
    InitrdTable initrd;
    EfiStatus status = load_from_loader(hard_limit, initrd);
    if (status == EFI_NOT_FOUND) {
        if (!image)
            return EFI_SUCCESS;
        status = load_from_options(image, soft_limit, hard_limit, initrd);
        if (status == EFI_UNSUPPORTED || status == EFI_NOT_READY)
            return EFI_SUCCESS; // nobody asked for one
    }
    if (status != EFI_SUCCESS)
        return status;

    if (initrd.size > 0 && stub_measure_into_pcr(at_address<void>(initrd.base), initrd.size,
                                                 MeasuredEvent::Initrd) == EFI_SUCCESS)
        stub_log(STUB_INFO "Measured initrd data into PCR 9\n");

    status = publish(initrd, ret);
    if (status != EFI_SUCCESS)
        stub_pages_free(initrd.size, initrd.base);
    return status;
}

} // namespace

EfiStatus stub_initrd_load(EfiLoadedImage *image, uint64_t soft_limit, uint64_t hard_limit,
                           InitrdTable **ret) {
    *ret = nullptr;
    if (stub_options.noinitrd)
        return EFI_SUCCESS;
    const EfiStatus status = load(image, soft_limit, hard_limit, ret);
    if (status != EFI_SUCCESS)
        stub_log(STUB_ERROR "Failed to load initrd: 0x%lx\n", status);
    return status;
}
