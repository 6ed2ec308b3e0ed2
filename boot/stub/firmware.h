#pragma once
// The tables and services that UEFI firmware offers to the boot stub. Members bear the names of the UEFI
// specification. Protocols stand in firmware-protocols.h.
#include <stddef.h>
#include <stdint.h>

#define FIRMWARE_CALL __attribute__((ms_abi))

using EfiStatus = uint64_t;
using EfiHandle = void *;
using EfiEvent = void *;

constexpr EfiStatus EFI_FAILURE_BIT = 1ull << 63;
constexpr EfiStatus EFI_SUCCESS = 0;
constexpr EfiStatus EFI_LOAD_ERROR = EFI_FAILURE_BIT | 1;
constexpr EfiStatus EFI_INVALID_PARAMETER = EFI_FAILURE_BIT | 2;
constexpr EfiStatus EFI_UNSUPPORTED = EFI_FAILURE_BIT | 3;
constexpr EfiStatus EFI_BUFFER_TOO_SMALL = EFI_FAILURE_BIT | 5;
constexpr EfiStatus EFI_NOT_READY = EFI_FAILURE_BIT | 6;
constexpr EfiStatus EFI_DEVICE_ERROR = EFI_FAILURE_BIT | 7;
constexpr EfiStatus EFI_OUT_OF_RESOURCES = EFI_FAILURE_BIT | 9;
constexpr EfiStatus EFI_NOT_FOUND = EFI_FAILURE_BIT | 14;
constexpr EfiStatus EFI_TIMEOUT = EFI_FAILURE_BIT | 18;

// Returns from the calling function with the status of a service that didn't succeed.
#define TRY_EFI(expression)                                                                                  \
    do {                                                                                                     \
        if (const EfiStatus status_ = (expression); status_ != EFI_SUCCESS)                                  \
            return status_;                                                                                  \
    } while (0)

struct Guid {
    uint32_t first;
    uint16_t second, third;
    uint8_t rest[8];

    friend constexpr bool operator==(const Guid &, const Guid &) = default;
};

// A service or a protocol's function. Some answer with something else than a status; nobody here reads that.
template <typename... Arguments> using FirmwareService = EfiStatus(FIRMWARE_CALL *)(Arguments...);
using UnusedService = void *;

struct EfiTableHeader {
    uint64_t Signature;
    uint32_t Revision;
    uint32_t HeaderSize;
    uint32_t CRC32;
    uint32_t Reserved;
};

enum EfiAllocateType : uint32_t { EFI_ALLOCATE_ANY_PAGES, EFI_ALLOCATE_MAX_ADDRESS, EFI_ALLOCATE_ADDRESS };

enum EfiMemoryType : uint32_t {
    EFI_RESERVED_MEMORY,
    EFI_LOADER_CODE,
    EFI_LOADER_DATA,
    EFI_BOOT_SERVICES_CODE,
    EFI_BOOT_SERVICES_DATA,
    EFI_RUNTIME_SERVICES_CODE,
    EFI_RUNTIME_SERVICES_DATA,
    EFI_CONVENTIONAL_MEMORY,
    EFI_UNUSABLE_MEMORY,
    EFI_ACPI_RECLAIM_MEMORY,
    EFI_ACPI_NVS_MEMORY,
    EFI_MEMORY_MAPPED_IO,
    EFI_MEMORY_MAPPED_IO_PORT_SPACE,
    EFI_PAL_CODE,
    EFI_PERSISTENT_MEMORY,
};

constexpr uint64_t EFI_MEMORY_WB = 0x8;
constexpr uint64_t EFI_MEMORY_XP = 0x4000;
constexpr uint64_t EFI_MEMORY_MORE_RELIABLE = 0x10000;
constexpr uint64_t EFI_MEMORY_RO = 0x20000;
constexpr uint64_t EFI_MEMORY_HOT_PLUGGABLE = 0x100000;

struct EfiMemoryDescriptor {
    uint32_t Type;
    uint64_t PhysicalStart;
    uint64_t VirtualStart;
    uint64_t NumberOfPages;
    uint64_t Attribute;
};

// Device paths are chains of nodes without alignment.
struct [[gnu::packed]] EfiDevicePath {
    uint8_t Type;
    uint8_t SubType;
    uint16_t Length;
};

constexpr uint8_t DEVICE_PATH_MEDIA = 4, DEVICE_PATH_MEDIA_VENDOR = 3, DEVICE_PATH_MEDIA_FILE = 4;
constexpr uint8_t DEVICE_PATH_END = 0x7f, DEVICE_PATH_END_ENTIRE = 0xff;

enum EfiLocateSearchType : uint32_t { EFI_ALL_HANDLES, EFI_BY_REGISTER_NOTIFY, EFI_BY_PROTOCOL };
enum EfiTimerDelay : uint32_t { EFI_TIMER_CANCEL, EFI_TIMER_PERIODIC, EFI_TIMER_RELATIVE };
constexpr uint32_t EFI_EVENT_TIMER = 0x80000000;

struct EfiBootServices {
    EfiTableHeader Hdr;
    UnusedService RaiseTPL, RestoreTPL;
    FirmwareService<EfiAllocateType, EfiMemoryType, size_t /*pages*/, uint64_t * /*address*/> AllocatePages;
    FirmwareService<uint64_t /*address*/, size_t /*pages*/> FreePages;
    FirmwareService<uint64_t * /*size*/, void * /*map*/, uint64_t * /*key*/, uint64_t * /*descriptor size*/,
                    uint32_t * /*descriptor version*/>
        GetMemoryMap;
    FirmwareService<EfiMemoryType, size_t, void **> AllocatePool;
    FirmwareService<void *> FreePool;
    FirmwareService<uint32_t /*type*/, uint64_t /*priority*/, void * /*notify*/, void * /*context*/,
                    EfiEvent *>
        CreateEvent;
    FirmwareService<EfiEvent, EfiTimerDelay, uint64_t /*100 ns units*/> SetTimer;
    FirmwareService<size_t, EfiEvent *, size_t * /*index of the event that fired*/> WaitForEvent;
    UnusedService SignalEvent;
    FirmwareService<EfiEvent> CloseEvent;
    UnusedService CheckEvent, InstallProtocolInterface, ReinstallProtocolInterface,
        UninstallProtocolInterface;
    FirmwareService<EfiHandle, const Guid *, void **> HandleProtocol;
    UnusedService Reserved, RegisterProtocolNotify, LocateHandle;
    FirmwareService<const Guid *, EfiDevicePath **, EfiHandle *> LocateDevicePath;
    FirmwareService<const Guid *, void *> InstallConfigurationTable;
    UnusedService LoadImage, StartImage;
    FirmwareService<EfiHandle, EfiStatus, size_t, char16_t *> Exit;
    UnusedService UnloadImage;
    FirmwareService<EfiHandle, uint64_t /*map key*/> ExitBootServices;
    UnusedService GetNextMonotonicCount;
    FirmwareService<size_t /*microseconds*/> Stall;
    UnusedService SetWatchdogTimer, ConnectController;
    FirmwareService<EfiHandle /*controller*/, EfiHandle /*driver*/, EfiHandle /*child*/> DisconnectController;
    UnusedService OpenProtocol, CloseProtocol, OpenProtocolInformation, ProtocolsPerHandle;
    FirmwareService<EfiLocateSearchType, const Guid *, void * /*search key*/, size_t * /*count*/,
                    EfiHandle **>
        LocateHandleBuffer;
    FirmwareService<const Guid *, void * /*registration*/, void **> LocateProtocol;
};
static_assert(offsetof(EfiBootServices, HandleProtocol) == 0x98);
static_assert(offsetof(EfiBootServices, ExitBootServices) == 0xe8);
static_assert(offsetof(EfiBootServices, LocateProtocol) == 0x140);

constexpr uint32_t EFI_VARIABLE_NON_VOLATILE = 1, EFI_VARIABLE_BOOT_SERVICE_ACCESS = 2,
                   EFI_VARIABLE_RUNTIME_ACCESS = 4;

struct EfiRuntimeServices {
    EfiTableHeader Hdr;
    UnusedService GetTime, SetTime, GetWakeupTime, SetWakeupTime, SetVirtualAddressMap, ConvertPointer;
    FirmwareService<const char16_t *, const Guid *, uint32_t * /*attributes*/, size_t *, void *> GetVariable;
    UnusedService GetNextVariableName;
    FirmwareService<const char16_t *, const Guid *, uint32_t /*attributes*/, size_t, const void *>
        SetVariable;
};
static_assert(offsetof(EfiRuntimeServices, SetVariable) == 0x58);

struct EfiInputKey {
    uint16_t ScanCode;
    char16_t UnicodeChar;
};

struct EfiTextInput {
    UnusedService Reset;
    FirmwareService<EfiTextInput *, EfiInputKey *> ReadKeyStroke;
    EfiEvent WaitForKey;
};

struct EfiTextOutput {
    UnusedService Reset;
    FirmwareService<EfiTextOutput *, const char16_t *> OutputString;
};

struct EfiConfigurationTable {
    Guid VendorGuid;
    void *VendorTable;
};

constexpr uint64_t EFI_SYSTEM_TABLE_SIGNATURE = 0x5453595320494249;

struct EfiSystemTable {
    EfiTableHeader Hdr;
    const char16_t *FirmwareVendor;
    uint32_t FirmwareRevision;
    EfiHandle ConsoleInHandle;
    EfiTextInput *ConIn;
    EfiHandle ConsoleOutHandle;
    EfiTextOutput *ConOut;
    EfiHandle StandardErrorHandle;
    EfiTextOutput *StdErr;
    EfiRuntimeServices *RuntimeServices;
    EfiBootServices *BootServices;
    uint64_t NumberOfTableEntries;
    EfiConfigurationTable *ConfigurationTable;
};
static_assert(offsetof(EfiSystemTable, ConfigurationTable) == 0x70);

// The firmware that started the stub: set at the entry, used for every call.
extern EfiSystemTable *system_table;

inline EfiBootServices *boot_services() { return system_table->BootServices; }
inline EfiRuntimeServices *runtime_services() { return system_table->RuntimeServices; }

// Protocols name their own identifier, so that the type alone finds them.
template <typename Protocol> EfiStatus locate_protocol(Protocol **ret) {
    return boot_services()->LocateProtocol(&Protocol::GUID, nullptr, reinterpret_cast<void **>(ret));
}

template <typename Protocol> EfiStatus handle_protocol(EfiHandle handle, Protocol **ret) {
    return boot_services()->HandleProtocol(handle, &Protocol::GUID, reinterpret_cast<void **>(ret));
}

// The firmware's vendor text equals the given one.
bool firmware_vendor_is(const char16_t *vendor);
