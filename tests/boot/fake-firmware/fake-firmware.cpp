#include "tests/boot/fake-firmware/fake-firmware.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <sys/mman.h>

#include "boot/stub/firmware-memory.h"
#include "boot/stub/message-format.h"
#include "boot/stub/stub-log.h"
#include "boot/stub/stub-options.h"

FakeFirmware *FakeFirmware::current;

// Firmware may use larger descriptors than the program that reads them knows.
static constexpr size_t DESCRIPTOR_SIZE = sizeof(EfiMemoryDescriptor) + 8;

std::string utf8(const char16_t *text) {
    std::string result(stub_format(nullptr, 0, "%ls", utf16_argument(text)), 0);
    stub_format(result.data(), result.size() + 1, "%ls", utf16_argument(text));
    return result;
}

#define SERVICE(name, ...) static FIRMWARE_CALL EfiStatus name(__VA_ARGS__)
#define ENTER TRY_EFI(current->enter(__func__))

struct FakeFirmware::Services {
    SERVICE(AllocatePool, EfiMemoryType, size_t size, void **ret) {
        ENTER;
        if (size > 1ull << 32)
            return EFI_OUT_OF_RESOURCES;
        *ret = malloc(size);
        memset(*ret, 0xa5, size);
        current->pool_[*ret] = size;
        current->map_key_++;
        return EFI_SUCCESS;
    }
    SERVICE(FreePool, void *block) {
        ENTER;
        if (!current->pool_.erase(block)) {
            ADD_FAILURE() << "pool memory that isn't in use was freed";
            return EFI_INVALID_PARAMETER;
        }
        free(block);
        current->map_key_++;
        return EFI_SUCCESS;
    }
    SERVICE(AllocatePages, EfiAllocateType type, EfiMemoryType, size_t count, uint64_t *address) {
        ENTER;
        if (count == 0 || count > 1ull << 32)
            return EFI_OUT_OF_RESOURCES;
        if (type == EFI_ALLOCATE_ADDRESS) {
            current->named_pages.push_back(*address);
            current->pages_[*address] = 0;
            return EFI_SUCCESS;
        }
        if (type == EFI_ALLOCATE_MAX_ADDRESS && *address < current->no_memory_below)
            return EFI_OUT_OF_RESOURCES;
        const bool low = type == EFI_ALLOCATE_MAX_ADDRESS && *address < 1ull << 32;
        void *pages = mmap(nullptr, count * FIRMWARE_PAGE, PROT_READ | PROT_WRITE,
                           MAP_PRIVATE | MAP_ANONYMOUS | (low ? MAP_32BIT : 0), -1, 0);
        if (pages == MAP_FAILED)
            return EFI_OUT_OF_RESOURCES;
        memset(pages, 0xa5, count * FIRMWARE_PAGE);
        *address = reinterpret_cast<uint64_t>(pages);
        current->pages_[*address] = count;
        current->map_key_++;
        return EFI_SUCCESS;
    }
    SERVICE(FreePages, uint64_t address, size_t count) {
        ENTER;
        const auto pages = current->pages_.find(address);
        if (pages == current->pages_.end() || (pages->second && pages->second != count)) {
            ADD_FAILURE() << "pages that aren't in use were freed";
            return EFI_NOT_FOUND;
        }
        if (pages->second)
            munmap(reinterpret_cast<void *>(address), count * FIRMWARE_PAGE);
        current->pages_.erase(pages);
        current->map_key_++;
        return EFI_SUCCESS;
    }
    SERVICE(GetMemoryMap, uint64_t *size, void *map, uint64_t *key, uint64_t *descriptor_size,
            uint32_t *version) {
        ENTER;
        const uint64_t needed = current->memory.size() * DESCRIPTOR_SIZE, capacity = *size;
        *size = needed;
        *descriptor_size = DESCRIPTOR_SIZE;
        *version = 1;
        if (capacity < needed)
            return EFI_BUFFER_TOO_SMALL;
        for (auto *next = static_cast<uint8_t *>(map);
             const EfiMemoryDescriptor &descriptor : current->memory) {
            memcpy(next, &descriptor, sizeof descriptor);
            next += DESCRIPTOR_SIZE;
        }
        *key = current->map_key_;
        return EFI_SUCCESS;
    }
    SERVICE(ExitBootServices, EfiHandle, uint64_t key) {
        ENTER;
        if (current->stale_map_keys-- > 0)
            current->map_key_++;
        if (key != current->map_key_)
            return EFI_INVALID_PARAMETER;
        current->left = true;
        return EFI_SUCCESS;
    }
    SERVICE(Exit, EfiHandle, EfiStatus status, size_t, char16_t *) {
        ENTER;
        current->end({End::Exit, status, nullptr, ""});
    }
    SERVICE(Stall, size_t) {
        ENTER;
        return EFI_SUCCESS;
    }

    SERVICE(CreateEvent, uint32_t, uint64_t, void *, void *, EfiEvent *ret) {
        ENTER;
        *ret = current;
        return EFI_SUCCESS;
    }
    SERVICE(SetTimer, EfiEvent, EfiTimerDelay, uint64_t) {
        ENTER;
        return EFI_SUCCESS;
    }
    SERVICE(WaitForEvent, size_t, EfiEvent *, size_t *fired) {
        ENTER;
        *fired = current->pressed_key ? 0 : 1;
        return EFI_SUCCESS;
    }
    SERVICE(CloseEvent, EfiEvent) {
        ENTER;
        return EFI_SUCCESS;
    }
    SERVICE(ReadKeyStroke, EfiTextInput *, EfiInputKey *ret) {
        ENTER;
        *ret = {0, current->pressed_key};
        return EFI_SUCCESS;
    }
    SERVICE(OutputString, EfiTextOutput *, const char16_t *text) {
        ENTER;
        current->console += utf8(text);
        return EFI_SUCCESS;
    }

    SERVICE(LocateProtocol, const Guid *guid, void *, void **ret) {
        ENTER;
        const auto found = current->protocols.find(*guid);
        if (found == current->protocols.end())
            return EFI_NOT_FOUND;
        *ret = found->second;
        return EFI_SUCCESS;
    }
    SERVICE(HandleProtocol, EfiHandle handle, const Guid *guid, void **ret) {
        ENTER;
        FirmwareDevice *device = current->device(handle);
        if (!device || !device->protocols.contains(*guid))
            return EFI_UNSUPPORTED;
        *ret = device->protocols[*guid];
        return EFI_SUCCESS;
    }
    SERVICE(LocateHandleBuffer, EfiLocateSearchType, const Guid *guid, void *, size_t *ret_count,
            EfiHandle **ret) {
        ENTER;
        std::vector<EfiHandle> found;
        for (size_t i = 0; i < current->devices.size(); i++)
            if (current->devices[i].protocols.contains(*guid))
                found.push_back(handle(i));
        if (found.empty())
            return EFI_NOT_FOUND;
        TRY_EFI(AllocatePool(EFI_BOOT_SERVICES_DATA, found.size() * sizeof(EfiHandle),
                             reinterpret_cast<void **>(ret)));
        std::copy(found.begin(), found.end(), *ret);
        *ret_count = found.size();
        return EFI_SUCCESS;
    }
    SERVICE(LocateDevicePath, const Guid *guid, EfiDevicePath **path, EfiHandle *ret) {
        ENTER;
        for (size_t i = 0; i < current->devices.size(); i++) {
            const FirmwareDevice &device = current->devices[i];
            if (device.path.empty() || !device.protocols.contains(*guid) ||
                memcmp(*path, device.path.data(), device.path.size()) != 0)
                continue;
            *path = reinterpret_cast<EfiDevicePath *>(reinterpret_cast<char *>(*path) + device.path.size());
            *ret = handle(i);
            return EFI_SUCCESS;
        }
        return EFI_NOT_FOUND;
    }
    SERVICE(DisconnectController, EfiHandle, EfiHandle, EfiHandle) {
        ENTER;
        return EFI_SUCCESS;
    }
    SERVICE(InstallConfigurationTable, const Guid *guid, void *table) {
        ENTER;
        if (!table && !current->find_table(*guid))
            return EFI_NOT_FOUND;
        current->add_table(*guid, table);
        return EFI_SUCCESS;
    }

    SERVICE(GetVariable, const char16_t *name, const Guid *, uint32_t *attributes, size_t *size, void *data) {
        ENTER;
        const auto found = current->variables.find(name);
        if (found == current->variables.end())
            return EFI_NOT_FOUND;
        const std::string &value = found->second.value;
        const size_t capacity = *size;
        *size = value.size();
        if (capacity < value.size())
            return EFI_BUFFER_TOO_SMALL;
        value.copy(static_cast<char *>(data), value.size());
        if (attributes)
            *attributes = found->second.attributes;
        return EFI_SUCCESS;
    }
    SERVICE(SetVariable, const char16_t *name, const Guid *, uint32_t attributes, size_t size,
            const void *data) {
        ENTER;
        if (size == 0)
            current->variables.erase(name);
        else
            current->variables[name] = {std::string(static_cast<const char *>(data), size), attributes};
        return EFI_SUCCESS;
    }
};

FakeFirmware::FakeFirmware() {
    current = this;
    boot_.AllocatePages = Services::AllocatePages;
    boot_.FreePages = Services::FreePages;
    boot_.GetMemoryMap = Services::GetMemoryMap;
    boot_.AllocatePool = Services::AllocatePool;
    boot_.FreePool = Services::FreePool;
    boot_.CreateEvent = Services::CreateEvent;
    boot_.SetTimer = Services::SetTimer;
    boot_.WaitForEvent = Services::WaitForEvent;
    boot_.CloseEvent = Services::CloseEvent;
    boot_.HandleProtocol = Services::HandleProtocol;
    boot_.LocateDevicePath = Services::LocateDevicePath;
    boot_.InstallConfigurationTable = Services::InstallConfigurationTable;
    boot_.Exit = Services::Exit;
    boot_.ExitBootServices = Services::ExitBootServices;
    boot_.Stall = Services::Stall;
    boot_.DisconnectController = Services::DisconnectController;
    boot_.LocateHandleBuffer = Services::LocateHandleBuffer;
    boot_.LocateProtocol = Services::LocateProtocol;
    runtime_.GetVariable = Services::GetVariable;
    runtime_.SetVariable = Services::SetVariable;
    output_.OutputString = Services::OutputString;
    input_.ReadKeyStroke = Services::ReadKeyStroke;

    table.Hdr.Signature = EFI_SYSTEM_TABLE_SIGNATURE;
    table.Hdr.Revision = 0x20046;
    table.FirmwareVendor = u"House firmware";
    table.ConIn = &input_;
    table.ConOut = &output_;
    table.RuntimeServices = &runtime_;
    table.BootServices = &boot_;

    // The stub's own state, as the image starts with it.
    system_table = &table;
    stub_options = {};
    stub_log_level = STUB_LOG_DEFAULT;
    protection_services = {};
}

FakeFirmware::~FakeFirmware() {
    for (const auto &[block, size] : pool_)
        free(block);
    for (const auto &[address, count] : pages_)
        if (count)
            munmap(reinterpret_cast<void *>(address), count * FIRMWARE_PAGE);
    current = nullptr;
}

EfiStatus FakeFirmware::enter(const char *service) {
    if (left)
        ADD_FAILURE() << service << " was called after the boot services had been left";
    calls.emplace_back(service);
    on_call(service);
    const auto failure = failures_.find(service);
    if (failure == failures_.end() || --failure->second.nth != 0)
        return EFI_SUCCESS;
    return failure->second.status;
}

FirmwareDevice *FakeFirmware::device(EfiHandle handle) {
    const auto index = reinterpret_cast<size_t>(handle) - 1;
    return index < devices.size() ? &devices[index] : nullptr;
}

long FakeFirmware::count(const std::string &service) const { return std::ranges::count(calls, service); }

void FakeFirmware::add_table(const Guid &guid, void *added) {
    std::erase_if(tables_, [&](const auto &entry) { return entry.VendorGuid == guid; });
    if (added)
        tables_.push_back({guid, added});
    table.ConfigurationTable = tables_.data();
    table.NumberOfTableEntries = tables_.size();
}

void *FakeFirmware::find_table(const Guid &guid) const {
    const auto found = std::ranges::find(tables_, guid, &EfiConfigurationTable::VendorGuid);
    return found == tables_.end() ? nullptr : found->VendorTable;
}

FakeFirmware::End FakeFirmware::run(const std::function<void()> &code) {
    end_ = {End::Returned, 0, nullptr, ""};
    if (setjmp(landing_) == 0)
        code();
    return end_;
}

void FakeFirmware::end(const End &end) {
    end_ = end;
    longjmp(landing_, 1);
}

namespace {

struct OpenFile : EfiFile {
    FakeVolume *volume;
    std::string content;
    size_t position;
};

FIRMWARE_CALL EfiStatus close_file(EfiFile *file) {
    auto *open = static_cast<OpenFile *>(file);
    open->volume->open_files--;
    delete open;
    return EFI_SUCCESS;
}

FIRMWARE_CALL EfiStatus read_file(EfiFile *file, size_t *size, void *buffer) {
    auto *open = static_cast<OpenFile *>(file);
    open->volume->largest_read = std::max(open->volume->largest_read, *size);
    *size = open->content.copy(static_cast<char *>(buffer), *size, open->position);
    open->position += *size;
    return EFI_SUCCESS;
}

FIRMWARE_CALL EfiStatus file_info(EfiFile *file, const Guid *, size_t *size, void *buffer) {
    auto *open = static_cast<OpenFile *>(file);
    if (*size < sizeof(EfiFileInfo))
        return EFI_BUFFER_TOO_SMALL;
    *static_cast<EfiFileInfo *>(buffer) = {.FileSize = open->content.size() + open->volume->missing_bytes};
    return EFI_SUCCESS;
}

FIRMWARE_CALL EfiStatus open_file(EfiFile *folder, EfiFile **ret, const char16_t *name, uint64_t, uint64_t);

EfiFile *make_file(FakeVolume *volume, const std::string &content) {
    auto *file = new OpenFile{};
    file->Open = open_file;
    file->Close = close_file;
    file->Read = read_file;
    file->GetInfo = file_info;
    file->volume = volume;
    file->content = content;
    volume->open_files++;
    return file;
}

FIRMWARE_CALL EfiStatus open_file(EfiFile *folder, EfiFile **ret, const char16_t *name, uint64_t, uint64_t) {
    FakeVolume *volume = static_cast<OpenFile *>(folder)->volume;
    const auto found = volume->files.find(name);
    if (found == volume->files.end())
        return EFI_NOT_FOUND;
    *ret = make_file(volume, found->second);
    return EFI_SUCCESS;
}

FIRMWARE_CALL EfiStatus open_volume(EfiSimpleFileSystem *protocol, EfiFile **ret) {
    *ret = make_file(reinterpret_cast<FakeVolume *>(protocol), "");
    return EFI_SUCCESS;
}

} // namespace

FakeVolume::FakeVolume() : protocol{0, open_volume} {}
