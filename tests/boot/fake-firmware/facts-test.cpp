// What the stub learns from the firmware and hands to the kernel.
#include <gtest/gtest.h>

#include "boot/stub/machine-identity.h"
#include "boot/stub/option-roms.h"
#include "boot/stub/paging-choice.h"
#include "boot/stub/random-seed.h"
#include "boot/stub/secure-boot-state.h"
#include "boot/stub/stub-log.h"
#include "boot/stub/stub-options.h"
#include "boot/stub/tpm-log.h"
#include "boot/stub/vendor-quirks.h"
#include "boot/unpack/paging-depth.h"
#include "tests/boot/fake-firmware/fake-firmware.h"
#include "tests/boot/fake-firmware/fake-machine.h"

using namespace std::string_literals;

namespace {

TEST(SecureBoot, IsToldByTheVariables) {
    const std::u16string secure = u"SecureBoot", setup = u"SetupMode", shim = u"MokSBStateRT";
    const struct {
        const char *name;
        std::map<std::u16string, FirmwareVariable> variables;
        SecureBootState expected;
    } cases[] = {
        {"no variables", {}, SECURE_BOOT_DISABLED},
        {"off", {{secure, {"\0"s}}}, SECURE_BOOT_DISABLED},
        {"on", {{secure, {"\1"}}, {setup, {"\0"s}}}, SECURE_BOOT_ENABLED},
        {"on, without the second variable", {{secure, {"\1"}}}, SECURE_BOOT_ENABLED},
        {"in setup mode", {{secure, {"\1"}}, {setup, {"\1"}}}, SECURE_BOOT_DISABLED},
        {"checks switched off", {{secure, {"\1"}}, {shim, {"\1", 6}}}, SECURE_BOOT_DISABLED},
        {"checks left on", {{secure, {"\1"}}, {shim, {"\0"s, 6}}}, SECURE_BOOT_ENABLED},
        {"a lasting variable says off", {{secure, {"\1"}}, {shim, {"\1", 7}}}, SECURE_BOOT_ENABLED},
        {"unreadable", {{secure, {"too long"}}}, SECURE_BOOT_UNDETERMINED},
    };
    for (const auto &[name, variables, expected] : cases) {
        FakeFirmware firmware;
        stub_log_level = STUB_LOG_DEBUG;
        firmware.variables = variables;
        EXPECT_EQ(stub_secure_boot_state(), expected) << name;
        EXPECT_EQ(firmware.console, expected == SECURE_BOOT_ENABLED
                                        ? "EFI stub: UEFI Secure Boot is enabled.\r\n"
                                    : expected == SECURE_BOOT_UNDETERMINED
                                        ? "EFI stub: ERROR: Could not determine UEFI Secure Boot status.\r\n"
                                        : "")
            << name;
    }
}

TEST(MemoryOverwrite, IsRequestedWhereTheFirmwareKnowsIt) {
    const std::u16string name = u"MemoryOverwriteRequestControl";
    FakeFirmware firmware;
    stub_enable_mor();
    EXPECT_TRUE(firmware.variables.empty());
    firmware.variables[name] = {"\0"s};
    stub_enable_mor();
    EXPECT_EQ(firmware.variables[name].value, "\1");
    EXPECT_EQ(firmware.variables[name].attributes, 7u);
}

constexpr Guid SEED{0x1ce1e5bc, 0x7ceb, 0x42f2, {0x81, 0xe5, 0x8a, 0xad, 0xf1, 0x80, 0xf5, 0x7b}};

struct Rng {
    EfiRng protocol{nullptr, generate};
    EfiStatus raw = EFI_SUCCESS, standard = EFI_SUCCESS;
    static FIRMWARE_CALL EfiStatus generate(EfiRng *protocol, const Guid *algorithm, size_t size,
                                            uint8_t *buffer) {
        const auto &rng = *reinterpret_cast<Rng *>(protocol);
        EXPECT_TRUE(!algorithm || *algorithm == EfiRng::RAW_ALGORITHM);
        memset(buffer, algorithm ? 'R' : 'S', size);
        return algorithm ? rng.raw : rng.standard;
    }
};

TEST(RandomSeed, JoinsItsSources) {
    const std::string raw(32, 'R'), standard(32, 'S');
    const struct {
        const char *name;
        bool has_rng;
        EfiStatus raw, standard;
        std::string variable;
        int old_size; // -1: none
        const char *failing;
        std::string expected; // empty: the old table stays
        const char *complaint = "";
    } cases[] = {
        {"nothing", false, 0, 0, "", 10, "", ""},
        {"generator", true, 0, 0, "", -1, "", raw},
        {"generator without raw numbers", true, EFI_UNSUPPORTED, 0, "", -1, "", standard},
        {"variable alone", false, 0, 0, "0123456789abcdef", -1, "", "0123456789abcdef"},
        {"all", true, 0, 0, "variable", 5, "", raw + "variable" + "ooooo"},
        {"broken generator", true, EFI_DEVICE_ERROR, 0, "variable", 5, "", "variableooooo"},
        {"variable that stays", true, 0, 0, "variable", 5, "SetVariable", raw + "ooooo"},
        {"only the old one", true, EFI_DEVICE_ERROR, 0, "", 5, "", "",
         "Failed to obtain seed from EFI_RNG_PROTOCOL or EFI variable"},
        {"huge old one", true, 0, 0, "", 600, "", raw},
        {"no memory", true, 0, 0, "", 5, "AllocatePool", "", "Failed to allocate memory for RNG seed."},
        {"no table", true, 0, 0, "", 5, "InstallConfigurationTable", "",
         "Failed to obtain seed from EFI_RNG_PROTOCOL or EFI variable"},
    };
    for (const auto &[name, has_rng, raw_status, standard_status, variable, old_size, failing, expected,
                      complaint] : cases) {
        FakeFirmware firmware;
        Rng rng{.raw = raw_status, .standard = standard_status};
        if (has_rng)
            firmware.protocols.insert(offer(rng.protocol));
        if (!variable.empty())
            firmware.variables[u"RandomSeed"] = {variable};
        void *old = nullptr;
        if (old_size >= 0) {
            boot_services()->AllocatePool(EFI_ACPI_RECLAIM_MEMORY, sizeof(uint32_t) + old_size, &old);
            memcpy(old, &old_size, sizeof old_size);
            memset(static_cast<char *>(old) + sizeof old_size, 'o', old_size);
            firmware.add_table(SEED, old);
        }
        firmware.fail(failing, EFI_DEVICE_ERROR);

        const EfiStatus status = stub_random_seed_install();
        EXPECT_EQ(status == EFI_SUCCESS, !expected.empty()) << name;
        const auto *table = static_cast<const char *>(firmware.find_table(SEED));
        if (expected.empty()) {
            EXPECT_EQ(table, old) << name;
        } else {
            ASSERT_NE(table, nullptr) << name;
            EXPECT_EQ(std::string(table + 4, *reinterpret_cast<const uint32_t *>(table)), expected) << name;
            EXPECT_EQ(firmware.variables.contains(u"RandomSeed"), failing == "SetVariable"s) << name;
        }
        EXPECT_EQ(firmware.blocks_in_use(), table ? old_size > 512 ? 2u : 1u : 0u) << name;
        EXPECT_NE(firmware.console.find(complaint), std::string::npos) << name;
        EXPECT_EQ(firmware.console.find("WARNING: Retaining bootloader-supplied seed only") !=
                      std::string::npos,
                  *complaint != 0)
            << name;
    }
}

template <typename... Numbers> std::string words(Numbers... numbers) {
    std::string text;
    for (const uint32_t number : {static_cast<uint32_t>(numbers)...})
        text.append(reinterpret_cast<const char *>(&number), 4);
    return text;
}
std::string halves(uint16_t first, uint16_t second) { return words(first | second << 16); }

constexpr Guid LOG_TABLE{0xb7799cb0, 0xeca2, 0x4943, {0x96, 0x67, 0x1f, 0xae, 0x07, 0xb7, 0x47, 0xfa}};
constexpr Guid TCG2_FINAL{0x1e2ed096, 0x30e2, 0x4254, {0xbd, 0x89, 0x86, 0x3b, 0xbe, 0xf8, 0x23, 0x25}};
constexpr Guid CC_FINAL{0xdd4a4648, 0x2de7, 0x4665, {0x96, 0x4d, 0x21, 0xd9, 0xef, 0x5f, 0xb4, 0x46}};

constexpr uint16_t SHA1 = 4, SHA256 = 11;

std::string spec_id_event() {
    const std::string data =
        "Spec ID Event03\0"s + words(0, 0x02000200, 2) + halves(SHA1, 20) + halves(SHA256, 32) + "\0"s;
    return words(0, 3) + std::string(20, 0) + words(data.size()) + data;
}
std::string agile_event(const std::string &data, uint16_t second = SHA256) {
    return words(1, 8, 2) + halves(SHA1, 0).substr(0, 2) + std::string(20, '1') +
           halves(second, 0).substr(0, 2) + std::string(32, '2') + words(data.size()) + data;
}
std::string old_event(const std::string &data) {
    return words(1, 8) + std::string(20, '1') + words(data.size()) + data;
}

struct EventLog {
    EfiTcg2 chip{nullptr, get<EfiTcg2>, nullptr};
    EfiCcMeasurement confidential{nullptr, get<EfiCcMeasurement>, nullptr, nullptr};
    static inline std::string agile, old;
    static inline size_t last_size; // 0: no last entry

    template <typename Protocol>
    static FIRMWARE_CALL EfiStatus get(Protocol *, uint32_t format, uint64_t *first, uint64_t *last,
                                       uint8_t *truncated) {
        const std::string &log = format == TCG_EVENT_LOG_FORMAT_2 ? agile : old;
        *truncated = 0;
        *first = log.empty() ? 0 : address_of(log.data());
        *last = last_size ? address_of(log.data() + log.size() - last_size) : 0;
        return EFI_SUCCESS;
    }
};

TEST(TpmLog, IsSavedWithTheSizeOfTheFinalEvents) {
    const std::string agile = spec_id_event() + agile_event("one") + agile_event("last one");
    const std::string old = old_event("one") + old_event("last one");
    const std::string final_events =
        words(1, 0, 2, 0) + agile_event("abc") + agile_event("") + agile_event("not counted");
    const std::string odd_events = words(1, 0, 2, 0) + agile_event("abc") + agile_event("", 99);
    const struct {
        const char *name;
        std::string agile, old;
        size_t last_size;
        bool chip;
        Guid final_guid;
        std::string final_events, expected;
    } cases[] = {
        {"agile", agile, old, agile_event("last one").size(), true, TCG2_FINAL, final_events,
         words(agile.size(), 2 * agile_event("").size() + 3) + "\2" + agile},
        {"agile, without final events", agile, old, agile_event("last one").size(), true, CC_FINAL,
         final_events, words(agile.size(), 0) + "\2" + agile},
        {"unknown digest ends the final events", agile, old, agile_event("last one").size(), true, TCG2_FINAL,
         odd_events, words(agile.size(), agile_event("abc").size()) + "\2" + agile},
        {"only the old format", "", old, old_event("last one").size(), true, TCG2_FINAL, final_events,
         words(old.size(), 0) + "\1" + old},
        {"confidential", agile, old, agile_event("last one").size(), false, CC_FINAL, final_events,
         words(agile.size(), 2 * agile_event("").size() + 3) + "\2" + agile},
        {"no last entry", agile, old, 0, true, CC_FINAL, final_events, words(0, 0) + "\2"},
        {"no log", "", "", 0, true, TCG2_FINAL, final_events, ""},
    };
    for (const auto &[name, agile_log, old_log, last_size, chip, final_guid, final, expected] : cases) {
        FakeFirmware firmware;
        EventLog log;
        EventLog::agile = agile_log, EventLog::old = old_log, EventLog::last_size = last_size;
        firmware.protocols =
            chip ? ByGuid{offer(log.chip), offer(log.confidential)} : ByGuid{offer(log.confidential)};
        firmware.add_table(final_guid, const_cast<char *>(final.data()));
        stub_tpm_log_save();
        const auto *table = static_cast<const char *>(firmware.find_table(LOG_TABLE));
        ASSERT_EQ(table != nullptr, !expected.empty()) << name;
        EXPECT_EQ(table ? std::string(table, expected.size()) : "", expected) << name;

        firmware.add_table(LOG_TABLE, nullptr);
        firmware.fail("AllocatePool", EFI_OUT_OF_RESOURCES);
        stub_tpm_log_save();
        EXPECT_EQ(firmware.console,
                  expected.empty() ? "" : "EFI stub: ERROR: Unable to allocate memory for event log\r\n");
    }
    FakeFirmware firmware;
    stub_tpm_log_save();
    EXPECT_EQ(firmware.find_table(LOG_TABLE), nullptr);
}

struct Smbios {
    EfiSmbios protocol{nullptr, nullptr, nullptr, next};
    static inline std::string record;
    static FIRMWARE_CALL EfiStatus next(EfiSmbios *, uint16_t *handle, uint8_t *type, SmbiosRecord **ret,
                                        EfiHandle *) {
        EXPECT_EQ(*handle, 0xfffe);
        *ret = reinterpret_cast<SmbiosRecord *>(record.data());
        return *type == record[0] ? EFI_SUCCESS : EFI_NOT_FOUND;
    }
    static void set(uint8_t name_index) {
        record = "\1\6\0\0\1"s + static_cast<char>(name_index) + "Maker\0MacBookPro14,3\0\0"s;
    }
};

TEST(MachineIdentity, FindsTheStringThatARecordNames) {
    FakeFirmware firmware;
    EXPECT_EQ(stub_smbios_record(SMBIOS_SYSTEM), nullptr);
    Smbios smbios;
    firmware.protocols.insert(offer(smbios.protocol));
    const std::pair<int, std::string> cases[] = {
        {0, "Maker"}, {1, "Maker"}, {2, "MacBookPro14,3"}, {4, "none"}};
    for (const auto &[index, expected] : cases) {
        Smbios::set(static_cast<uint8_t>(index));
        const SmbiosRecord *record = stub_smbios_record(SMBIOS_SYSTEM);
        const char *text =
            stub_smbios_string(record, reinterpret_cast<const uint8_t *>(record) + SMBIOS_SYSTEM_PRODUCT);
        EXPECT_EQ(text ? text : "none", expected);
    }
    EXPECT_EQ(stub_smbios_record(2), nullptr);
}

struct Properties {
    AppleDeviceProperties protocol{0x10000, nullptr, nullptr, nullptr, get_all};
    static inline std::vector<uint32_t> sizes; // what the firmware needs, call by call
    static inline EfiStatus status;
    static FIRMWARE_CALL EfiStatus get_all(AppleDeviceProperties *, void *buffer, uint32_t *size) {
        const uint32_t needed = sizes.front(), capacity = *size;
        if (sizes.size() > 1)
            sizes.erase(sizes.begin());
        *size = needed;
        if (!buffer || capacity < needed)
            return EFI_BUFFER_TOO_SMALL;
        memset(buffer, 'p', needed);
        return status;
    }
};

struct SetOs {
    AppleSetOs protocol{2, set_version, set_vendor};
    static inline std::string told;
    static inline EfiStatus status;
    static FIRMWARE_CALL EfiStatus set_version(const char *version) {
        return told += version + "; "s, status;
    }
    static FIRMWARE_CALL EfiStatus set_vendor(const char *vendor) { return told += vendor + "; "s, status; }
};

std::string describe_setup_data(const boot_params &parameters) {
    std::string text;
    for (uint64_t next = parameters.hdr.setup_data; next;) {
        const auto *node = at_address<setup_data_node>(next);
        text += std::to_string(node->type) + ":" +
                std::string(reinterpret_cast<const char *>(node + 1), node->len) + " ";
        next = node->next;
    }
    return text;
}

TEST(VendorQuirks, DeviceProperties) {
    const struct {
        const char *name;
        const char16_t *vendor;
        uint64_t version;
        std::vector<uint32_t> sizes;
        EfiStatus status;
        std::string expected, complaint = "";
    } cases[] = {
        {"other vendor", u"Apples", 0x10000, {4}, 0, ""},
        {"at once", u"Apple", 0x10000, {4}, 0, "5:pppp "},
        {"growing", u"Apple", 0x10000, {2, 4, 6}, 0, "5:pppppp "},
        {"none", u"Apple", 0x10000, {0}, 0, ""},
        {"other version",
         u"Apple",
         0x20000,
         {4},
         0,
         "",
         "EFI stub: ERROR: Unsupported properties proto version\r\n"},
        {"broken", u"Apple", 0x10000, {4}, EFI_DEVICE_ERROR, ""},
    };
    for (const auto &[name, vendor, version, sizes, status, expected, complaint] : cases) {
        FakeFirmware firmware;
        firmware.table.FirmwareVendor = vendor;
        Properties properties;
        properties.protocol.Version = version;
        Properties::sizes = sizes, Properties::status = status;
        firmware.protocols.insert(offer(properties.protocol));
        boot_params parameters{};
        stub_apply_vendor_quirks(parameters);
        EXPECT_EQ(describe_setup_data(parameters), expected) << name;
        EXPECT_EQ(firmware.blocks_in_use(), expected.empty() ? 0u : 1u) << name;
        EXPECT_EQ(firmware.console, complaint) << name;
    }
}

TEST(VendorQuirks, OperatingSystemIsNamed) {
    const struct {
        int name_index;
        uint64_t version;
        EfiStatus status;
        std::string told, complaint = "";
    } cases[] = {
        {2, 2, 0, "Apple Inc.; Mac OS X 10.9; "},
        {2, 1, 0, "Mac OS X 10.9; "},
        {2, 0, 0, ""},
        {1, 2, 0, ""},
        {2, 2, EFI_DEVICE_ERROR, "Apple Inc.; Mac OS X 10.9; ",
         "EFI stub: ERROR: Failed to set OS vendor via apple_set_os\r\n"
         "EFI stub: ERROR: Failed to set OS version via apple_set_os\r\n"},
    };
    for (const auto &[name_index, version, status, told, complaint] : cases) {
        FakeFirmware firmware;
        firmware.table.FirmwareVendor = u"Apple";
        Smbios smbios;
        SetOs set_os;
        set_os.protocol.Version = version;
        Smbios::set(static_cast<uint8_t>(name_index));
        SetOs::told.clear(), SetOs::status = status;
        firmware.protocols = {offer(smbios.protocol), offer(set_os.protocol)};
        boot_params parameters{};
        stub_apply_vendor_quirks(parameters);
        EXPECT_EQ(SetOs::told, told);
        EXPECT_EQ(firmware.console, complaint);
    }
}

struct RomDevice {
    EfiPciIo protocol{};
    uint32_t unreadable = ~0u; // an offset in the configuration space
    EfiStatus location_status = EFI_SUCCESS;

    RomDevice(uint64_t size, const char *image) {
        protocol.PciRead = read;
        protocol.GetLocation = locate;
        protocol.RomSize = size;
        protocol.RomImage = const_cast<char *>(image);
    }
    static FIRMWARE_CALL EfiStatus read(EfiPciIo *device, EfiPciWidth, uint32_t offset, size_t, void *value) {
        *static_cast<uint16_t *>(value) = static_cast<uint16_t>(0x8000 + offset);
        return reinterpret_cast<RomDevice *>(device)->unreadable == offset ? EFI_DEVICE_ERROR : EFI_SUCCESS;
    }
    static FIRMWARE_CALL EfiStatus locate(EfiPciIo *device, uint64_t *segment, uint64_t *bus,
                                          uint64_t *number, uint64_t *function) {
        *segment = 1, *bus = 2, *number = 3, *function = 4;
        return reinterpret_cast<RomDevice *>(device)->location_status;
    }
};

TEST(OptionRoms, AreCapturedWhereUsable) {
    FakeFirmware firmware;
    RomDevice good(5, "first"), none(0, "x"), no_image(5, nullptr), huge(0x1000001, "x"), no_vendor(5, "x"),
        no_id(5, "x"), nowhere(5, "x"), last(4, "last");
    no_vendor.unreadable = 0, no_id.unreadable = 2, nowhere.location_status = EFI_UNSUPPORTED;
    for (RomDevice *device : {&good, &none, &no_image, &huge, &no_vendor, &no_id, &nowhere, &last})
        firmware.devices.push_back({{offer(device->protocol)}, ""});
    firmware.devices.push_back({{{EfiPciIo::GUID, nullptr}}, ""});

    setup_data_node earlier{0, SETUP_EFI, 0};
    boot_params parameters{};
    parameters.hdr.setup_data = address_of(&earlier);
    stub_capture_option_roms(parameters);

    const auto node = [](uint64_t size, const char *image) {
        return "3:" + words(0x80028000, 0, size, 0, 1, 0, 2, 0, 3, 0, 4, 0) + image + " ";
    };
    EXPECT_EQ(describe_setup_data(parameters), "4: " + node(5, "first") + node(4, "last"));
    EXPECT_EQ(
        firmware.console,
        "EFI stub: ERROR: Failed to read rom->vendor\r\nEFI stub: ERROR: Failed to read rom->devid\r\n");
    EXPECT_EQ(firmware.blocks_in_use(), 2u);
}

enum class Switch { None, Deeper, Shallower };

TEST(PagingChoice, SwitchesWhenTheDepthIsAnother) {
    const struct {
        bool offered, used, unwanted;
        Switch expected;
    } cases[] = {
        {false, false, false, Switch::None},   {true, false, false, Switch::Deeper},
        {true, true, false, Switch::None},     {true, false, true, Switch::None},
        {true, true, true, Switch::Shallower},
    };
    alignas(4096) static uint64_t top[512], below[512];
    top[0] = address_of(below) | 0x67;
    below[5] = 0x1234;
    for (const auto &[offered, used, unwanted, expected] : cases) {
        FakeFirmware firmware;
        machine = {
            .offers_five_levels = offered, .uses_five_levels = used, .top_table = address_of(top) | 0x18};
        stub_options.no5lvl = unwanted;
        EXPECT_EQ(efi_setup_5level_paging(), EFI_SUCCESS);
        EXPECT_EQ(firmware.blocks_in_use(), offered ? 1u : 0u);
        stub_paging_switch();
        EXPECT_EQ(machine.switched_with != 0, expected != Switch::None);
        if (!machine.switched_with)
            continue;

        const auto *code = at_address<uint8_t>(machine.switched_with);
        uint32_t target, unpatched;
        memcpy(&target, code + paging_trampoline.patch_offset, 4);
        memcpy(&unpatched, paging_trampoline.code + paging_trampoline.patch_offset, 4);
        EXPECT_EQ(target, unpatched + machine.switched_with);
        EXPECT_EQ(memcmp(code, paging_trampoline.code, paging_trampoline.patch_offset), 0);
        EXPECT_EQ(std::string(code + sizeof paging_trampoline.code, code + 4096),
                  std::string(4096 - 102, '\x90'));

        const auto *table = at_address<uint64_t>(machine.switched_to);
        EXPECT_LT(machine.switched_to, 1ull << 32);
        EXPECT_EQ(table[0], expected == Switch::Deeper ? address_of(top) | 0x67 : below[0]);
        EXPECT_EQ(table[5], expected == Switch::Deeper ? 0 : below[5]);
    }

    FakeFirmware firmware;
    machine = {.offers_five_levels = true};
    firmware.no_memory_below = 1ull << 32;
    EXPECT_EQ(efi_setup_5level_paging(), EFI_OUT_OF_RESOURCES);
}

} // namespace
