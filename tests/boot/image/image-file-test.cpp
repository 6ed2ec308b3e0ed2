// Reads the finished image the way that boot loaders and firmware do.
#include <gtest/gtest.h>

#define ZSTD_STATIC_LINKING_ONLY
#include <elf.h>
#include <zstd.h>

#include "boot/image/image-layout.h"
#include "tests/boot/machines/emulated-machine.h"

namespace {

// The members depend on their order: image_ is read first, at() then takes header_ out of it, and
// core_, the file offset of the protected-mode part, is computed from header_.
class ImageFile : public testing::TestWithParam<const char *> {
protected:
    template <typename T> T at(size_t offset) const {
        T value{};
        // A failed expectation doesn't end the function, so the bounds are tested again before
        // copying. A read beyond the end fails the test and yields zeros.
        EXPECT_LE(offset + sizeof value, image_.size());
        if (offset + sizeof value <= image_.size())
            memcpy(&value, image_.data() + offset, sizeof value);
        return value;
    }

    const std::string image_ = text_of_file(built_image(GetParam()));
    const setup_header header_ = at<setup_header>(SETUP_HEADER_OFFSET);
    const size_t core_ = (header_.setup_sects + 1) * SECTOR;
};
INSTANTIATE_TEST_SUITE_P(Images, ImageFile, testing::Values("bootimage", "large-bootimage"),
                         [](const auto &info) { return info.index ? "Large" : "Small"; });

TEST_P(ImageFile, HoldsTheKernelWhereTheSetupHeaderSays) {
    EXPECT_EQ(at<uint32_t>(0x202), 0x53726448u); // "HdrS"
    // syssize counts units of 16 bytes, so the part after the setup sectors has to end exactly
    // with the file, without a remainder.
    EXPECT_EQ(core_ + header_.syssize * 16, image_.size());
    const size_t start = core_ + header_.payload_offset, end = start + header_.payload_length;
    ASSERT_LE(end, image_.size());
    // The payload is one zstd frame followed by the unpacked size in 4 bytes. A payload of 1004
    // bytes therefore needs a frame of exactly 1000.
    const size_t frame = ZSTD_findFrameCompressedSize(image_.data() + start, header_.payload_length);
    EXPECT_EQ(frame, header_.payload_length - sizeof(uint32_t));

    std::string kernel(at<uint32_t>(end - sizeof(uint32_t)), 0);
    EXPECT_EQ(ZSTD_decompress(kernel.data(), kernel.size(), image_.data() + start, frame), kernel.size());
    EXPECT_TRUE(kernel.starts_with(ELFMAG));
    EXPECT_LT(kernel.size(), header_.init_size);

    // kernel_version counts from the end of the first sector, while kernel_info_offset counts from
    // the protected-mode part.
    EXPECT_TRUE(image_.substr(SECTOR + header_.kernel_version).starts_with("6.18.33-1.hfx26 ("));
    EXPECT_EQ(image_.substr(core_ + header_.kernel_info_offset, 4), "LToP");
}

TEST_P(ImageFile, IsAnApplicationForFirmware) {
    EXPECT_EQ(image_.substr(0, 2), "MZ");
    // The word at 0x3c of the MZ header holds the file offset of the PE headers.
    const auto pe = at<PeHeaders>(at<uint32_t>(0x3c));
    EXPECT_EQ(memcmp(pe.signature, "PE\0", 4), 0);

    // The sections must follow the headers and each other without gaps, in memory as in the file.
    // Addresses advance by the virtual size rounded up to the alignment: 5000 bytes at an
    // alignment of 4096 advance by 8192. The sums must then match the image size and the file
    // size.
    uint32_t next_address = pe.header_size, next_offset = pe.header_size;
    for (const PeSection &section : pe.sections) {
        EXPECT_EQ(section.virtual_address, next_address) << section.name;
        EXPECT_EQ(section.file_offset, next_offset) << section.name;
        EXPECT_EQ(section.file_size % pe.file_alignment, 0u) << section.name;
        next_address +=
            (section.virtual_size + pe.section_alignment - 1) / pe.section_alignment * pe.section_alignment;
        next_offset += section.file_size;
    }
    EXPECT_EQ(next_address, pe.image_size);
    EXPECT_EQ(next_offset, image_.size());

    // The firmware's entry and the handover entry both have to lie within this section.
    const PeSection &code = pe.sections[1];
    EXPECT_GT(pe.entry_point, code.virtual_address);
    EXPECT_LT(pe.entry_point, code.virtual_address + code.virtual_size);
    EXPECT_LT(header_.handover_offset, code.virtual_size);
}

} // namespace
