#include "basic/system/firmware-variables.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/isolated-case.h"

#include <errno.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <string.h>
#include <sys/stat.h>
#include <syslog.h>
#include <unistd.h>

namespace {

using namespace std::string_literals;

#define GLOBAL "-8be4df61-93ca-11d2-aa0d-00e098032b8c"
#define LOADER "-4a67b082-0a4c-41cf-b6c7-440b29bb8c4f"

void store(const std::string &variable, const std::string &content) {
    const std::string path = "/sys/firmware/efi/efivars/" + variable;
    const int fd = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644);
    ASSERT_EQ(write(fd, content.data(), content.size()), static_cast<ssize_t>(content.size())) << path;
    close(fd);
}

// Process 1 takes its environment's word for it that this is no container, where firmware means nothing.
void with_firmware(const std::function<void()> &body) {
    run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWPID, .empty = {"/sys/firmware"}}, [&] {
        setenv("container", "", 1);
        ASSERT_EQ(mkdir("/sys/firmware/efi", 0755) + mkdir("/sys/firmware/efi/efivars", 0755), 0);
        body();
    });
}

TEST(FirmwareVariables, Reading) {
    with_firmware([] {
        store("Text", "\7\0\0\0h\0i\0\0\0"s);
        store("Empty", "\7\0\0\0"s);
        store("Short", "\7\0\0"s);
        store("Large", std::string(4 * 1024 * 1024 + 5, 'x'));
        uint32_t attribute = 0;
        size_t size = 0;
        void *value = nullptr;
        ASSERT_EQ(efi_get_variable("Text", &attribute, &value, &size), 0);
        EXPECT_EQ(attribute, 7u);
        EXPECT_EQ(size, 6u);
        EXPECT_EQ(memcmp(value, "h\0i\0\0\0\0\0", 9), 0);
        free(value);
        ASSERT_EQ(efi_get_variable("Empty", nullptr, &value, &size), 0);
        EXPECT_EQ(size, 0u);
        free(value);
        EXPECT_EQ(efi_get_variable("Text", nullptr, nullptr, &size), 0);
        EXPECT_EQ(size, 6u);
        EXPECT_EQ(efi_get_variable("Text", nullptr, nullptr, nullptr), 0);
        EXPECT_EQ(efi_get_variable("Missing", nullptr, nullptr, nullptr), -ENOENT);
        EXPECT_EQ(efi_get_variable("Missing", nullptr, nullptr, &size), -ENOENT);
        EXPECT_EQ(efi_get_variable("Short", nullptr, nullptr, &size), -ENODATA);
        EXPECT_EQ(efi_get_variable("Large", nullptr, nullptr, &size), -E2BIG);
        OwnedString text;
        ASSERT_EQ(efi_get_variable_string("Text", Out(text)), 0);
        EXPECT_STREQ(text.get(), "hi");
    });
}

TEST(FirmwareVariables, HowTheSystemWasBooted) {
    with_firmware([] {
        EXPECT_TRUE(is_efi_boot());
        store("SecureBoot" GLOBAL, "\7\0\0\0\1\1"s); // not a flag: no answer that would be remembered
        EXPECT_FALSE(is_efi_secure_boot());
        store("SecureBoot" GLOBAL, "\7\0\0\0\1"s);
        EXPECT_TRUE(is_efi_secure_boot());
        store("StubPcrKernelImage" LOADER, "\7\0\0\0001\0002\0"s);
        EXPECT_EQ(efi_measured_uki(LOG_DEBUG), -EREMOTE);
        store("StubPcrKernelImage" LOADER, "\7\0\0\0001\0001\0"s);
        EXPECT_EQ(efi_measured_uki(LOG_DEBUG), 1);
    });
    with_firmware([] {
        EXPECT_FALSE(is_efi_secure_boot());
        EXPECT_EQ(efi_measured_uki(LOG_DEBUG), 0);
    });
}

} // namespace
