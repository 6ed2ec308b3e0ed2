/*
 * Builds program images from sections and checks how inspect_kernel classifies them and which
 * texts it takes out. inspect writes the content to a temporary file, because the function wants a
 * path, and gathers the results in one record. The test goes from a full unified image through a
 * table of variants to a file cut at each shorter length.
 */
#include "shared/boot-loader/kernel-images.h"

#include "basic/io/descriptor.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/program-image.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

using std::operator""s;

namespace {

struct Inspected {
    int result;
    // Starts as invalid, so the rows that expect an error also show that no type was reported.
    KernelImageType type = _KERNEL_IMAGE_TYPE_INVALID;
    OwnedString cmdline, uname, pretty_name;
};

Inspected inspect(const std::string &content) {
    char path[] = "/tmp/kernel-XXXXXX";
    const OwnedFd file(mkstemp(path));
    EXPECT_EQ(write(file.get(), content.data(), content.size()), static_cast<ssize_t>(content.size()));
    Inspected i;
    i.result = inspect_kernel(AT_FDCWD, path, &i.type, Out(i.cmdline), Out(i.uname), Out(i.pretty_name));
    unlink(path);
    return i;
}

} // namespace

TEST(KernelImages, TellWhatTheyAre) {
    const std::pair<std::string, std::string> linux_section = {".linux", "x"}, initrd = {".initrd", "x"};
    // Zero bytes at the end of .cmdline are dropped, a missing .uname leaves its text null, and
    // NAME stands in because .osrel has no PRETTY_NAME.
    const Inspected unified = inspect(
        program_image({linux_section, initrd, {".osrel", "NAME=Small\n"}, {".cmdline", "quiet\0\0"s}}));
    EXPECT_EQ(unified.result, 0);
    EXPECT_EQ(unified.type, KERNEL_IMAGE_TYPE_UKI);
    EXPECT_STREQ(unified.cmdline.get(), "quiet");
    EXPECT_FALSE(unified.uname);
    EXPECT_STREQ(unified.pretty_name.get(), "Small");

    // Without .initrd, or with 3 as the second argument, the image is a plain PE. A zero byte
    // inside a text gives -EBADMSG, unlike those at its end, and 16385 bytes, one over 16 KiB,
    // give -E2BIG.
    const struct {
        std::string content;
        int result;
        KernelImageType type;
    } cases[] = {
        {program_image({linux_section, initrd, {".osrel", ""}}), 0, KERNEL_IMAGE_TYPE_UKI},
        {program_image({linux_section, {".osrel", ""}}), 0, KERNEL_IMAGE_TYPE_PE},
        {program_image({linux_section, initrd, {".osrel", ""}}, 3), 0, KERNEL_IMAGE_TYPE_PE},
        {program_image({linux_section}, 10, 239), 0, KERNEL_IMAGE_TYPE_UNKNOWN},
        {"some text", 0, KERNEL_IMAGE_TYPE_UNKNOWN},
        {"", 0, KERNEL_IMAGE_TYPE_UNKNOWN},
        {program_image({linux_section, initrd, {".osrel", ""}, {".cmdline", "a\0b"s}}), -EBADMSG,
         _KERNEL_IMAGE_TYPE_INVALID},
        {program_image({linux_section, initrd, {".osrel", ""}, {".uname", std::string(16385, 'x')}}), -E2BIG,
         _KERNEL_IMAGE_TYPE_INVALID},
    };
    for (const auto &[content, result, type] : cases) {
        const Inspected i = inspect(content);
        EXPECT_EQ(i.result, result) << content.size();
        EXPECT_EQ(i.type, type) << content.size();
    }
    // Cut anywhere, a file is no kernel or lacks its text, but nothing is read beyond it.
    const std::string whole = program_image({linux_section, initrd, {".osrel", "NAME=x\n"}});
    // Stops before the full size, since the whole image would be a UKI.
    for (size_t size = 0; size < whole.size(); size++)
        EXPECT_TRUE(inspect(whole.substr(0, size)).type <= KERNEL_IMAGE_TYPE_UNKNOWN) << size;
}
