/*
 * Builds up a small /sys/class step by step and checks after each step what the search for a chip
 * finds and what the list prints. The search wants exactly one device, while the list takes any
 * number.
 */
#include "fundamental/memory-blocks.h"
#include "shared/tpm2/tpm2-devices.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/software-chip.h"

#include <errno.h>
#include <filesystem>
#include <gtest/gtest.h>

namespace {

std::string listed() {
    testing::internal::CaptureStdout();
    EXPECT_EQ(tpm2_list_devices(), 0);
    fflush(stdout);
    return testing::internal::GetCapturedStdout();
}

TEST(Tpm2Devices, FoundAndListed) {
    run_with_chip([] {
        // Hides the devices of the real machine, which would otherwise be found as well.
        run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/sys/class"}}, [] {
            const std::filesystem::path devices = "/sys/class/tpmrm";
            OwnedString node;
            // A missing class folder and an empty one give the same answer, and the list treats
            // neither as an error.
            EXPECT_EQ(tpm2_find_device_auto(Out(node)), -ENODEV);
            EXPECT_EQ(listed(), "");
            std::filesystem::create_directories(devices);
            EXPECT_EQ(tpm2_find_device_auto(Out(node)), -ENODEV);
            std::filesystem::create_directories(devices / "tpmrm0");
            std::filesystem::create_directories("/sys/class/MSFT0101:00");
            std::filesystem::create_symlink("../../MSFT0101:00", devices / "tpmrm0/device");
            // The list shows only the last part of the link's target, here tpm_crb.
            std::filesystem::create_symlink("../../bus/drivers/tpm_crb", "/sys/class/MSFT0101:00/driver");
            EXPECT_EQ(tpm2_find_device_auto(Out(node)), 0);
            EXPECT_STREQ(node.get(), "/dev/tpmrm0");
            const std::string one = listed();
            EXPECT_NE(one.find("/dev/tpmrm0 MSFT0101:00 tpm_crb"), std::string::npos) << one;
            std::filesystem::create_directories(devices / "tpmrm1");
            // With two devices the search refuses to choose. The list still shows the second,
            // which has no device link.
            EXPECT_EQ(tpm2_find_device_auto(Out(node)), -ENOTUNIQ);
            EXPECT_NE(listed().find("/dev/tpmrm1"), std::string::npos);
        });
    });
}

} // namespace
