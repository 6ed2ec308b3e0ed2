#include "boot/stub/option-files.h"

#include "boot/runtime/boot-parameters.h"
#include "boot/runtime/bytes.h"
#include "boot/stub/firmware-memory.h"
#include "boot/stub/load-options.h"
#include "boot/stub/stub-log.h"
#include "boot/stub/stub-options.h"

namespace {

constexpr size_t NAME_MAX_UNITS = 255;
using FileName = char16_t[NAME_MAX_UNITS + 1];

constexpr uint64_t READ_CHUNK = 0x100000;

void close_file(EfiFile *file) { file->Close(file); }
using OwnedFile = Owned<EfiFile, close_file>;

// UTF-16 text of known length, at any address.
class OptionText {
public:
    OptionText(const void *text, size_t units) : next_(static_cast<const uint8_t *>(text)), left_(units) {}

    // Takes the next file name behind the option's name, wherever in the text that stands.
    bool take_file_name(const char16_t *option, size_t option_units, FileName &name) {
        while (left_ > option_units && memcmp(next_, option, option_units * sizeof *option) != 0)
            skip(1);
        if (left_ <= option_units)
            return false;
        skip(option_units);
        while (left_ > 0 && (unit() == '/' || unit() == '\\'))
            skip(1);

        size_t length = 0;
        for (; left_ > 0 && length < NAME_MAX_UNITS; skip(1)) {
            if (unit() == ' ' || unit() == '\n' || unit() == 0)
                break;
            name[length++] = unit();
        }
        name[length] = 0;
        return true;
    }

private:
    char16_t unit() const {
        char16_t value;
        memcpy(&value, next_, sizeof value);
        return value;
    }
    void skip(size_t units) {
        next_ += units * sizeof(char16_t);
        left_ -= units;
    }

    const uint8_t *next_;
    size_t left_;
};

// File contents, one behind the other, in pages that grow with each file.
class FileData {
public:
    FileData(uint64_t soft_limit, uint64_t hard_limit) : soft_limit_(soft_limit), hard_limit_(hard_limit) {}
    ~FileData() { stub_pages_free(capacity_, address_); }

    EfiStatus reserve(uint64_t more) {
        uint64_t total;
        if (__builtin_add_overflow(size_, more, &total) || total > UINT64_MAX - FIRMWARE_PAGE)
            return EFI_OUT_OF_RESOURCES;
        if (round_up(total, FIRMWARE_PAGE) <= round_up(capacity_, FIRMWARE_PAGE))
            return EFI_SUCCESS;

        uint64_t address;
        TRY_EFI(allocate(total, &address));
        if (size_ > 0)
            memcpy(at_address<void>(address), at_address<void>(address_), size_);
        stub_pages_free(capacity_, address_);
        address_ = address;
        capacity_ = total;
        return EFI_SUCCESS;
    }

    EfiStatus read(EfiFile *file, uint64_t size) {
        while (size > 0) {
            size_t count = size < READ_CHUNK || stub_options.nochunk ? size : READ_CHUNK;
            TRY_EFI(file->Read(file, &count, at_address<void>(address_ + size_)));
            if (count == 0)
                return EFI_LOAD_ERROR; // the file is shorter than it claims
            size_ += count;
            size -= count;
        }
        return EFI_SUCCESS;
    }

    uint64_t size() const { return size_; }
    uint64_t release() {
        capacity_ = 0;
        return address_;
    }

private:
    EfiStatus allocate(uint64_t size, uint64_t *ret) {
        if (soft_limit_ < hard_limit_)
            if (const EfiStatus status = stub_pages_alloc_below(size, ret, soft_limit_);
                status != EFI_OUT_OF_RESOURCES)
                return status;
        return stub_pages_alloc_below(size, ret, hard_limit_);
    }

    uint64_t soft_limit_, hard_limit_;
    uint64_t address_ = 0, size_ = 0, capacity_ = 0;
};

EfiStatus open_volume(EfiSimpleFileSystem *file_system, OwnedFile &ret) {
    const EfiStatus status = file_system->OpenVolume(file_system, Out(ret));
    if (status != EFI_SUCCESS)
        stub_log(STUB_ERROR "Failed to open volume\n");
    return status;
}

// Finds the volume that a file lies on: the one that its name tells, else the image's own.
class Volumes {
public:
    explicit Volumes(EfiLoadedImage *image) : image_(image) {}

    EfiStatus open(FileName &name, OwnedFile &ret) {
        const EfiStatus status = open_named(name, ret);
        return status == EFI_UNSUPPORTED || status == EFI_NOT_FOUND ? open_own(ret) : status;
    }

private:
    // The name may be a whole device path. Only the part behind the volume remains of it then.
    EfiStatus open_named(FileName &name, OwnedFile &ret) {
        if (!converter_ && locate_protocol(&converter_) != EFI_SUCCESS) {
            converter_ = nullptr;
            return EFI_UNSUPPORTED;
        }
        const OwnedPool<EfiDevicePath> path(converter_->ConvertTextToDevicePath(name));
        EfiDevicePath *file = path.get();
        EfiHandle handle;
        EfiSimpleFileSystem *file_system;
        if (!file ||
            boot_services()->LocateDevicePath(&EfiSimpleFileSystem::GUID, &file, &handle) != EFI_SUCCESS ||
            handle_protocol(handle, &file_system) != EFI_SUCCESS)
            return EFI_NOT_FOUND;
        if (file->Type != DEVICE_PATH_MEDIA || file->SubType != DEVICE_PATH_MEDIA_FILE ||
            file->Length < sizeof *file) {
            stub_log(STUB_WARNING "Unexpected device path node type: (%x, %x)\n", file->Type, file->SubType);
            return EFI_LOAD_ERROR;
        }
        const size_t node_units = (file->Length - sizeof *file) / sizeof(char16_t);
        const size_t length = node_units < NAME_MAX_UNITS ? node_units : NAME_MAX_UNITS;
        memcpy(name, file + 1, length * sizeof(char16_t));
        name[length] = 0;
        return open_volume(file_system, ret);
    }

    EfiStatus open_own(OwnedFile &ret) {
        EfiSimpleFileSystem *file_system;
        if (const EfiStatus status = handle_protocol(image_->DeviceHandle, &file_system);
            status != EFI_SUCCESS) {
            stub_log(STUB_ERROR "Failed to handle fs_proto\n");
            return status;
        }
        return open_volume(file_system, ret);
    }

    EfiLoadedImage *image_;
    EfiDevicePathFromText *converter_ = nullptr;
};

EfiStatus open_file(EfiFile *volume, FileName &name, OwnedFile &ret, uint64_t *ret_size) {
    for (char16_t *unit = name; *unit; unit++)
        if (*unit == '/')
            *unit = '\\';
    if (const EfiStatus status = volume->Open(volume, Out(ret), name, EFI_FILE_MODE_READ, 0);
        status != EFI_SUCCESS) {
        stub_log(STUB_ERROR "Failed to open file: %ls\n", utf16_argument(name));
        return status;
    }
    EfiFileInfo info;
    size_t size = sizeof info;
    if (const EfiStatus status = ret->GetInfo(ret.get(), &EfiFileInfo::GUID, &size, &info);
        status != EFI_SUCCESS) {
        stub_log(STUB_ERROR "Failed to get file info\n");
        return status;
    }
    *ret_size = info.FileSize;
    return EFI_SUCCESS;
}

EfiStatus append_file(Volumes &volumes, FileName &name, FileData &data) {
    OwnedFile volume, file;
    uint64_t size;
    TRY_EFI(volumes.open(name, volume));
    TRY_EFI(open_file(volume.get(), name, file, &size));
    EfiStatus status = data.reserve(size);
    if (status != EFI_SUCCESS) {
        stub_log(STUB_ERROR "Failed to allocate memory for files\n");
        return status;
    }
    status = data.read(file.get(), size);
    if (status != EFI_SUCCESS)
        stub_log(STUB_ERROR "Failed to read file\n");
    return status;
}

} // namespace

EfiStatus stub_read_files_from_option(EfiLoadedImage *image, const char16_t *option, size_t option_size,
                                      uint64_t soft_limit, uint64_t hard_limit, uint64_t *ret_address,
                                      uint64_t *ret_size) {
    if (!ret_address || !ret_size)
        return EFI_INVALID_PARAMETER;
    const void *options = image->LoadOptions;
    uint32_t size = image->LoadOptionsSize;
    stub_load_option_unwrap(&options, &size);

    OptionText text(options, size / sizeof(char16_t));
    Volumes volumes(image);
    FileData data(soft_limit, hard_limit);
    for (FileName name; text.take_file_name(option, option_size / sizeof *option, name);)
        if (name[0]) // an option without a value names no file
            TRY_EFI(append_file(volumes, name, data));
    if (data.size() == 0)
        return EFI_NOT_READY;
    *ret_size = data.size();
    *ret_address = data.release();
    return EFI_SUCCESS;
}
