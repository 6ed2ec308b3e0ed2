#pragma once
// Firmware made of plain memory: a test sets its answers and then looks at what the boot stub did with them.
// One lives at a time. It complains about calls that come after the boot services were left.
#include <csetjmp>
#include <cstring>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "boot/runtime/boot-parameters.h"
#include "boot/stub/firmware-protocols.h"

struct GuidOrder {
    bool operator()(const Guid &left, const Guid &right) const {
        return memcmp(&left, &right, sizeof left) < 0;
    }
};
using ByGuid = std::map<Guid, void *, GuidOrder>;

template <typename Protocol> std::pair<const Guid, void *> offer(Protocol &protocol) {
    return {Protocol::GUID, &protocol};
}

struct FirmwareVariable {
    std::string value;
    uint32_t attributes = EFI_VARIABLE_NON_VOLATILE;
};

struct FirmwareDevice {
    ByGuid protocols;
    std::string path; // the bytes of its device path, without the end
};

// A volume whose files are texts by name. Names begin as the caller writes them.
struct FakeVolume {
    FakeVolume();
    EfiSimpleFileSystem protocol;
    std::map<std::u16string, std::string> files;
    uint64_t missing_bytes = 0; // by which every file is shorter than it claims
    int open_files = 0;
    size_t largest_read = 0;
};

class FakeFirmware {
public:
    FakeFirmware();
    ~FakeFirmware();

    // What the firmware is.
    EfiSystemTable table{};
    std::vector<EfiMemoryDescriptor> memory;
    ByGuid protocols; // found without a device
    std::vector<FirmwareDevice> devices;
    std::map<std::u16string, FirmwareVariable> variables;
    uint64_t no_memory_below = 0; // limits under which no pages can be had
    int stale_map_keys = 0;       // how often the memory map changes just before the exit
    char16_t pressed_key = 0;
    void add_table(const Guid &guid, void *table);

    // Lets the n-th call of a service from now on end with a status.
    void fail(const std::string &service, EfiStatus status, int nth = 1) {
        failures_[service] = {status, nth};
    }

    std::function<void(const std::string &service)> on_call = [](const std::string &) {};

    // What the stub did.
    std::string console;
    std::vector<std::string> calls;
    bool left = false;
    std::vector<uint64_t> named_pages; // addresses that were asked for by name
    long count(const std::string &service) const;
    size_t blocks_in_use() const { return pool_.size() + pages_.size(); }
    void *find_table(const Guid &guid) const;

    static EfiHandle handle(size_t device) { return reinterpret_cast<EfiHandle>(device + 1); }

    // Runs the stub until it ends the image, starts the kernel or stops.
    struct End {
        enum How { Returned, Exit, Kernel, Died } how;
        uint64_t value; // the image's status or the kernel's entry
        boot_params *parameters;
        const char *text; // of the one who stopped
    };
    End run(const std::function<void()> &code);
    [[noreturn]] void end(const End &end);

    static FakeFirmware *current;

private:
    struct Services;
    struct Failure {
        EfiStatus status;
        int nth;
    };
    EfiStatus enter(const char *service);
    FirmwareDevice *device(EfiHandle handle);

    EfiBootServices boot_{};
    EfiRuntimeServices runtime_{};
    EfiTextOutput output_{};
    EfiTextInput input_{};
    std::vector<EfiConfigurationTable> tables_;
    std::map<std::string, Failure> failures_;
    std::map<void *, size_t> pool_;
    std::map<uint64_t, size_t> pages_; // number of pages, 0 for those that exist by name only
    uint64_t map_key_ = 1;
    jmp_buf landing_;
    End end_{};
};

std::string utf8(const char16_t *text);
