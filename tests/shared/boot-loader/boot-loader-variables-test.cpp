/*
 * Stores EFI variables in the folder that with_firmware sets up and checks what the boot loader
 * readers make of good, bad and absent ones. A test writes with store_text, or with store when it
 * gives the exact bytes including attributes, and then calls the reader within the same callback.
 * Outputs are carried from one case to the next, which shows whether a failed read left them
 * alone.
 */
#include "basic/text/string-vector.h"
#include "shared/boot-loader/boot-loader-variables.h"
#include "tests/support/firmware-folder.h"

#include <errno.h>
#include <string.h>
#include <syslog.h>

namespace {

using namespace std::string_literals;

TEST(BootLoaderVariables, StartTimes) {
    struct Case {
        const char *init, *exec;
        int result;
    };
    with_firmware([] {
        usec_t firmware, loader;
        EXPECT_EQ(efi_loader_get_boot_usec(&firmware, &loader), -ENOENT);
        // Equal times pass, but zero and an exec time before init do not. The difference may reach
        // one hour: 3600000005 - 5 is 3600000000 microseconds and is accepted, one more gives
        // -EIO.
        for (const auto &[init, exec, result] : std::initializer_list<Case>{{"1000", "1000", 0},
                                                                            {"0", "0", -EIO},
                                                                            {"1001", "1000", -EIO},
                                                                            {"5", "3600000005", 0},
                                                                            {"5", "3600000006", -EIO},
                                                                            {"5", "soon", -EINVAL}}) {
            store_text(EFI_LOADER_VARIABLE("LoaderTimeInitUSec"), init);
            store_text(EFI_LOADER_VARIABLE("LoaderTimeExecUSec"), exec);
            EXPECT_EQ(efi_loader_get_boot_usec(&firmware, &loader), result) << init << " " << exec;
        }
        // The fourth row was the last to succeed, so these values also show that the failed reads
        // after it wrote nothing.
        EXPECT_EQ(firmware, 5u);
        EXPECT_EQ(loader, 3600000005u);
    });
}

TEST(BootLoaderVariables, Partition) {
    with_firmware([] {
        cv_id128_t id;
        store_text(EFI_LOADER_VARIABLE("LoaderDevicePartUUID"), "00112233-4455-6677-8899-AABBCCDDEEFF");
        ASSERT_EQ(efi_loader_get_device_part_uuid(&id), 0);
        constexpr cv_id128_t expected = CV_ID128("00112233445566778899aabbccddeeff");
        EXPECT_EQ(memcmp(&id, &expected, sizeof id), 0);
        store_text(EFI_LOADER_VARIABLE("LoaderDevicePartUUID"), "00112233-4455-6677-8899-AABBCCDDEE");
        EXPECT_EQ(efi_loader_get_device_part_uuid(&id), -EIO);
    });
}

TEST(BootLoaderVariables, Features) {
    with_firmware([] {
        uint64_t features = 1;
        EXPECT_EQ(efi_loader_get_features(&features), 0);
        EXPECT_EQ(features, 0u);
        // Both variables get the same text, and a reader takes just the product it knows; 13 is
        // bits 0, 2 and 3. The last row begins like a known name but goes on with other letters,
        // so it must not match.
        for (const auto &[info, loader, stub] :
             std::initializer_list<std::tuple<const char *, uint64_t, uint64_t>>{
                 {"corvane-boot 250", 13, 0}, {"corvane-stub", 0, 1}, {"corvane-booting", 0, 0}}) {
            store_text(EFI_LOADER_VARIABLE("LoaderInfo"), info);
            store_text(EFI_LOADER_VARIABLE("StubInfo"), info);
            EXPECT_EQ(efi_loader_get_features(&features), 0);
            EXPECT_EQ(features, loader) << info;
            EXPECT_EQ(efi_stub_get_features(&features), 0);
            EXPECT_EQ(features, stub) << info;
        }
        // Four attribute bytes come first, then the 64-bit value with its lowest byte in front: 1
        // and 2 give 0x201. LoaderInfo still holds the unknown name, so the bits must come from
        // this variable.
        store(EFI_LOADER_VARIABLE("LoaderFeatures"), "\6\0\0\0\1\2\0\0\0\0\0\0"s);
        EXPECT_EQ(efi_loader_get_features(&features), 0);
        EXPECT_EQ(features, 0x201u);
        store(EFI_LOADER_VARIABLE("LoaderFeatures"), "\6\0\0\0\1\2\0\0"s);
        EXPECT_EQ(efi_loader_get_features(&features), -EINVAL);
    });
}

TEST(BootLoaderVariables, MeasuredKernel) {
    with_firmware([] {
        store_text(EFI_LOADER_VARIABLE("StubPcrKernelImage"), "12");
        EXPECT_EQ(efi_measured_uki(LOG_DEBUG), -EREMOTE);
        store_text(EFI_LOADER_VARIABLE("StubPcrKernelImage"), "11");
        EXPECT_EQ(efi_measured_uki(LOG_DEBUG), 1);
    });
    with_firmware([] { EXPECT_EQ(efi_measured_uki(LOG_DEBUG), 0); });
    with_firmware([] {
        store_text(EFI_LOADER_VARIABLE("StubPcrKernelImage"), "11");
        // The variable alone would give 1, as above; the environment overrules it.
        setenv("CORVANE_FORCE_MEASURE", "no", 1);
        EXPECT_EQ(efi_measured_uki(LOG_DEBUG), 0);
    });
}

TEST(BootLoaderVariables, OfferedEntries) {
    with_firmware([] {
        OwnedStrings entries;
        // Names with a space or a slash and the name .. are dropped without failing the call, and
        // a last name without its closing zero still counts.
        for (const auto &[value, expected] : std::initializer_list<std::pair<std::string, const char *>>{
                 {"one.conf\0not valid\0auto-windows\0"s, "one.conf auto-windows"},
                 {"a\0..\0b/c\0cut"s, "a cut"},
                 {"", ""}}) {
            store(EFI_LOADER_VARIABLE("LoaderEntries"), "\6\0\0\0"s + utf16(value));
            ASSERT_EQ(efi_loader_get_entries(Out(entries)), 0);
            EXPECT_STREQ(strv_join(entries.get(), " ").get(), expected);
        }
    });
}

TEST(BootLoaderVariables, ChoicesForTheNextBoot) {
    with_firmware([] {
        usec_t timeout = 0;
        EXPECT_EQ(efi_loader_get_config_timeout_one_shot(&timeout), -ENOENT);
        // Seconds become microseconds in 64 bits: 18446744073709 times 1000000 still fits below
        // 2^64, one second more does not.
        for (const auto &[text, result] : std::initializer_list<std::pair<const char *, int>>{
                 {"18446744073710", -ERANGE}, {"18446744073709", 0}, {"5", 0}}) {
            store_text(EFI_LOADER_VARIABLE("LoaderConfigTimeoutOneShot"), text);
            EXPECT_EQ(efi_loader_get_config_timeout_one_shot(&timeout), result) << text;
        }
        EXPECT_EQ(timeout, 5 * USEC_PER_SEC);

        constexpr char variable[] = EFI_LOADER_VARIABLE("LoaderEntryOneShot");
        OwnedString entry;
        struct stat status = {};
        EXPECT_EQ(efi_loader_update_entry_one_shot_cache(InOut(entry), &status), -ENOENT);
        store_text(variable, "first");
        EXPECT_EQ(efi_loader_update_entry_one_shot_cache(InOut(entry), &status), 0);
        EXPECT_STREQ(entry.get(), "first");
        // Replaces the cached text while the variable stays as it is. If the next call read the
        // variable again, "first" would come back; status is what carries the knowledge from call
        // to call.
        entry.reset(strdup("remembered"));
        EXPECT_EQ(efi_loader_update_entry_one_shot_cache(InOut(entry), &status), 0);
        EXPECT_STREQ(entry.get(), "remembered") << "an unchanged variable was read again";
        // A changed variable is read again, but a refused value must not push out the cached one.
        store_text(variable, "not valid");
        EXPECT_EQ(efi_loader_update_entry_one_shot_cache(InOut(entry), &status), -EINVAL);
        EXPECT_STREQ(entry.get(), "remembered");
    });
}

} // namespace
