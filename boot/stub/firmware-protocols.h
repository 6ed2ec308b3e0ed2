#pragma once
// The firmware protocols that the boot stub calls. Members bear the names of the specifications that define
// them.
#include "boot/stub/firmware.h"

struct EfiLoadedImage {
    static constexpr Guid GUID{0x5b1b31a1, 0x9562, 0x11d2, {0x8e, 0x3f, 0x00, 0xa0, 0xc9, 0x69, 0x72, 0x3b}};
    uint32_t Revision;
    EfiHandle ParentHandle;
    EfiSystemTable *SystemTable;
    EfiHandle DeviceHandle;
    EfiDevicePath *FilePath;
    void *Reserved;
    uint32_t LoadOptionsSize;
    void *LoadOptions;
    void *ImageBase;
    uint64_t ImageSize;
};

struct EfiLoadFile2 {
    static constexpr Guid GUID{0x4006c0c1, 0xfcb3, 0x403e, {0x99, 0x6d, 0x4a, 0x6c, 0x87, 0x24, 0xe0, 0x6d}};
    FirmwareService<EfiLoadFile2 *, EfiDevicePath *, bool /*boot policy*/, size_t *, void *> LoadFile;
};

struct EfiDevicePathFromText {
    static constexpr Guid GUID{0x05c99a21, 0xc70f, 0x4ad2, {0x8a, 0x5f, 0x35, 0xdf, 0x33, 0x43, 0xf5, 0x1e}};
    UnusedService ConvertTextToDeviceNode;
    EfiDevicePath *(FIRMWARE_CALL *ConvertTextToDevicePath)(const char16_t *);
};

constexpr uint64_t EFI_FILE_MODE_READ = 1;

struct EfiFileInfo {
    static constexpr Guid GUID{0x09576e92, 0x6d3f, 0x11d2, {0x8e, 0x39, 0x00, 0xa0, 0xc9, 0x69, 0x72, 0x3b}};
    uint64_t Size;
    uint64_t FileSize;
    uint64_t PhysicalSize;
    uint8_t Times[3][16];
    uint64_t Attribute;
    char16_t FileName[256];
};
static_assert(sizeof(EfiFileInfo) == 592);

struct EfiFile {
    uint64_t Revision;
    FirmwareService<EfiFile *, EfiFile **, const char16_t *, uint64_t /*mode*/, uint64_t /*attributes*/> Open;
    FirmwareService<EfiFile *> Close;
    UnusedService Delete;
    FirmwareService<EfiFile *, size_t *, void *> Read;
    UnusedService Write, GetPosition, SetPosition;
    FirmwareService<EfiFile *, const Guid *, size_t *, void *> GetInfo;
};

struct EfiSimpleFileSystem {
    static constexpr Guid GUID{0x964e5b22, 0x6459, 0x11d2, {0x8e, 0x39, 0x00, 0xa0, 0xc9, 0x69, 0x72, 0x3b}};
    uint64_t Revision;
    FirmwareService<EfiSimpleFileSystem *, EfiFile **> OpenVolume;
};

// What a measurement records beside the digest; the event's own data follow.
struct [[gnu::packed]] EfiMeasurementEvent {
    uint32_t Size;
    uint32_t HeaderSize;
    uint16_t HeaderVersion;
    uint32_t RegisterIndex;
    uint32_t EventType;
};
static_assert(sizeof(EfiMeasurementEvent) == 18);

constexpr uint32_t TCG_EVENT_LOG_FORMAT_1_2 = 1, TCG_EVENT_LOG_FORMAT_2 = 2;

struct EfiTcg2 {
    static constexpr Guid GUID{0x607f766c, 0x7455, 0x42be, {0x93, 0x0b, 0xe4, 0xd7, 0x6d, 0xb2, 0x72, 0x0f}};
    UnusedService GetCapability;
    FirmwareService<EfiTcg2 *, uint32_t /*format*/, uint64_t * /*first*/, uint64_t * /*last*/,
                    uint8_t * /*truncated*/>
        GetEventLog;
    FirmwareService<EfiTcg2 *, uint64_t /*flags*/, uint64_t /*address*/, uint64_t /*size*/,
                    EfiMeasurementEvent *>
        HashLogExtendEvent;
};

struct EfiCcMeasurement {
    static constexpr Guid GUID{0x96751a3d, 0x72f4, 0x41a6, {0xa7, 0x94, 0xed, 0x5d, 0x0e, 0x67, 0xae, 0x6b}};
    UnusedService GetCapability;
    FirmwareService<EfiCcMeasurement *, uint32_t, uint64_t *, uint64_t *, uint8_t *> GetEventLog;
    FirmwareService<EfiCcMeasurement *, uint64_t, uint64_t, uint64_t, EfiMeasurementEvent *>
        HashLogExtendEvent;
    FirmwareService<EfiCcMeasurement *, uint32_t /*PCR*/, uint32_t * /*measurement register*/>
        MapPcrToMrIndex;
};

struct EfiRng {
    static constexpr Guid GUID{0x3152bca5, 0xeade, 0x433d, {0x86, 0x2e, 0xc0, 0x1c, 0xdc, 0x29, 0x1f, 0x44}};
    static constexpr Guid RAW_ALGORITHM{
        0xe43176d7, 0xb6e8, 0x4827, {0xb7, 0x84, 0x7f, 0xfd, 0xc4, 0xb6, 0x85, 0x61}};
    UnusedService GetInfo;
    FirmwareService<EfiRng *, const Guid * /*algorithm, null is the default*/, size_t, uint8_t *> GetRNG;
};

struct SmbiosRecord {
    uint8_t Type;
    uint8_t Length;
    uint16_t Handle;
};

struct EfiSmbios {
    static constexpr Guid GUID{0x03583ff6, 0xcb36, 0x4940, {0x94, 0x7e, 0xb9, 0xb3, 0x9f, 0x4a, 0xfa, 0xf7}};
    UnusedService Add, UpdateString, Remove;
    FirmwareService<EfiSmbios *, uint16_t * /*handle*/, uint8_t * /*type*/, SmbiosRecord **,
                    EfiHandle * /*producer*/>
        GetNext;
};

struct EfiMemoryAttributes {
    static constexpr Guid GUID{0xf4560cf6, 0x40ec, 0x4b4a, {0xa1, 0x92, 0xbf, 0x1d, 0x57, 0xd0, 0xb1, 0x89}};
    UnusedService GetMemoryAttributes;
    FirmwareService<EfiMemoryAttributes *, uint64_t /*start*/, uint64_t /*size*/, uint64_t>
        SetMemoryAttributes;
    FirmwareService<EfiMemoryAttributes *, uint64_t /*start*/, uint64_t /*size*/, uint64_t>
        ClearMemoryAttributes;
};

enum : uint32_t { GCD_SYSTEM_MEMORY = 2, GCD_MORE_RELIABLE_MEMORY = 5 };

struct GcdMemorySpace {
    uint64_t BaseAddress;
    uint64_t Length;
    uint64_t Capabilities;
    uint64_t Attributes;
    uint32_t GcdMemoryType;
    EfiHandle ImageHandle;
    EfiHandle DeviceHandle;
};

// Not a protocol: a configuration table of services.
struct EfiDxeServices {
    static constexpr Guid GUID{0x05ad34ba, 0x6f02, 0x4214, {0x95, 0x2e, 0x4d, 0xa0, 0x39, 0x8e, 0x2b, 0xb9}};
    static constexpr uint64_t SIGNATURE = 0x565245535f455844; // "DXE_SERV"
    EfiTableHeader Hdr;
    UnusedService AddMemorySpace, AllocateMemorySpace, FreeMemorySpace, RemoveMemorySpace;
    FirmwareService<uint64_t /*address*/, GcdMemorySpace *> GetMemorySpaceDescriptor;
    FirmwareService<uint64_t /*start*/, uint64_t /*size*/, uint64_t> SetMemorySpaceAttributes;
};

enum EfiPciWidth : uint32_t { EFI_PCI_WIDTH_16 = 1 };

struct EfiPciIo {
    static constexpr Guid GUID{0x4cf5b200, 0x68b8, 0x4ca5, {0x9e, 0xec, 0xb2, 0x3e, 0x3f, 0x50, 0x02, 0x9a}};
    using PciAccess = FirmwareService<EfiPciIo *, EfiPciWidth, uint32_t /*offset*/, size_t /*count*/, void *>;
    UnusedService PollMem, PollIo, MemRead, MemWrite, IoRead, IoWrite;
    PciAccess PciRead, PciWrite;
    UnusedService CopyMem, Map, Unmap, AllocateBuffer, FreeBuffer, Flush;
    FirmwareService<EfiPciIo *, uint64_t * /*segment*/, uint64_t * /*bus*/, uint64_t * /*device*/,
                    uint64_t * /*function*/>
        GetLocation;
    UnusedService Attributes, GetBarAttributes, SetBarAttributes;
    uint64_t RomSize;
    void *RomImage;
};
static_assert(offsetof(EfiPciIo, RomSize) == 0x90);

enum EfiPixelFormat : uint32_t { EFI_PIXEL_RGB, EFI_PIXEL_BGR, EFI_PIXEL_BIT_MASK, EFI_PIXEL_BLT_ONLY };

struct EfiGraphicsMode {
    uint32_t Version;
    uint32_t HorizontalResolution;
    uint32_t VerticalResolution;
    EfiPixelFormat PixelFormat;
    uint32_t RedMask, GreenMask, BlueMask, ReservedMask;
    uint32_t PixelsPerScanLine;
};

struct EfiGraphicsOutput {
    static constexpr Guid GUID{0x9042a9de, 0x23dc, 0x4a38, {0x96, 0xfb, 0x7a, 0xde, 0xd0, 0x80, 0x51, 0x6a}};
    FirmwareService<EfiGraphicsOutput *, uint32_t, size_t *, EfiGraphicsMode **> QueryMode;
    FirmwareService<EfiGraphicsOutput *, uint32_t> SetMode;
    UnusedService Blt;
    struct Current {
        uint32_t MaxMode;
        uint32_t Mode;
        EfiGraphicsMode *Info;
        size_t SizeOfInfo;
        uint64_t FrameBufferBase;
        size_t FrameBufferSize;
    } * Mode;
};

constexpr Guid EFI_CONSOLE_OUT_DEVICE_GUID{
    0xd3b36f2c, 0xd551, 0x11d4, {0x9a, 0x46, 0x00, 0x90, 0x27, 0x3f, 0xc1, 0x4d}};

struct AppleDeviceProperties {
    static constexpr Guid GUID{0x91bd12fe, 0xf6c3, 0x44fb, {0xa5, 0xb7, 0x51, 0x22, 0xab, 0x30, 0x3a, 0xe0}};
    uint64_t Version;
    UnusedService Get, Set, Delete;
    FirmwareService<AppleDeviceProperties *, void *, uint32_t *> GetAll;
};

struct AppleSetOs {
    static constexpr Guid GUID{0xc5c5da95, 0x7d5c, 0x45e6, {0xb2, 0xf1, 0x3f, 0xd5, 0x2b, 0xb1, 0x00, 0x77}};
    uint64_t Version;
    FirmwareService<const char *> SetVersion;
    FirmwareService<const char *> SetVendor;
};
