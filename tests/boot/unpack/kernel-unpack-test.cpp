/*
 * Builds a small ELF kernel, compresses it with zstd and has it unpacked into a buffer, then looks
 * at what has been placed and relocated. Damage that is found while the payload is being
 * decompressed comes back as UNPACK_FAILED with a message through complain(). A kernel that
 * unpacks but is malformed stops the machine instead, and last_words() catches what it said. The
 * payload reaches the code under test through the global test_payload, which the fixture sets
 * before each run.
 */
#include "boot/unpack/kernel-unpack.h"

#include <gtest/gtest.h>

#include <elf.h>
#include <zstd.h>

#include "boot/runtime/heap.h"
#include "tests/boot/bare-machine/bare-machine.h"

namespace {

constexpr uint64_t LINK_ADDRESS = 0xffffffff81000000; // virtual
constexpr uint64_t DISTANCE = 0x2000000;
// BOUND is the highest offset at which a field may be relocated. It lies behind both fields of the
// default kernel, at 0x10 and 0x1008.
constexpr size_t FILE_SIZE = 0x3000, BOUND = 0x1800;

// A kernel of two segments, which move down, with a list of fields for each width.
struct Kernel {
    std::vector<int32_t> fields32{0x10}, fields64{0x1008}; // offsets from the kernel's start
    uint64_t alignment = 0x200000;
    char signature = 'E';

    // The file has its headers at 0, the two segments to load at 0x1000 and 0x2000, and the
    // relocation lists from 0x3000 on. The segments end up at 0 and 0x1000 of the output, so the
    // field written at 0x1010 is found at 0x10 and the one at 0x2008 at 0x1008.
    std::vector<uint8_t> build() const {
        std::vector<uint8_t> file(FILE_SIZE);
        const auto put = [&](size_t offset, const auto &value) {
            memcpy(file.data() + offset, &value, sizeof value);
        };
        Elf64_Ehdr header{};
        memcpy(header.e_ident, ELFMAG, SELFMAG);
        header.e_ident[1] = signature;
        // The entry lies 0x123 behind the start, and that distance is what a successful run
        // returns.
        header.e_entry = KERNEL_LINK_ADDRESS + 0x123;
        header.e_phoff = sizeof header;
        header.e_phnum = 3;
        put(0, header);
        // The note in the middle has to be skipped: with its alignment of 1 it would be refused if
        // it were treated like a segment to load.
        const Elf64_Phdr segments[]{
            {PT_LOAD, 0, 0x1000, 0, KERNEL_LINK_ADDRESS, 0x100, 0x100, alignment},
            {PT_NOTE, 0, 0x1000, 0, KERNEL_LINK_ADDRESS + 0x2000, 0x100, 0x100, 1},
            {PT_LOAD, 0, 0x2000, 0, KERNEL_LINK_ADDRESS + 0x1000, 0x1000, 0x1000, alignment},
        };
        put(sizeof header, segments);
        put(0x1000 + 0x10, uint32_t{0x81000010});
        put(0x2000 + 0x08, uint64_t{LINK_ADDRESS + 8});

        const auto append = [&](int32_t value) {
            file.resize(file.size() + sizeof value);
            put(file.size() - sizeof value, value);
        };
        // Each list has its zero in front, so it ends there for a reader that comes from the end
        // of the file: first the 32-bit fields, then the 64-bit ones. Entries keep the low half of
        // an address, 0x81000010 for offset 0x10, and extending the sign gives back
        // 0xffffffff81000010.
        for (const auto *fields : {&fields64, &fields32}) {
            append(0);
            for (int32_t offset : *fields)
                append(static_cast<int32_t>(LINK_ADDRESS + offset));
        }
        return file;
    }
};

std::vector<uint8_t> compress(const std::vector<uint8_t> &data) {
    // The bound is enough for any input of this size. The second step cuts the buffer down to what
    // was really written.
    std::vector<uint8_t> payload(ZSTD_compressBound(data.size()));
    payload.resize(ZSTD_compress(payload.data(), payload.size(), data.data(), data.size(), 1));
    return payload;
}

// The code under test takes a plain function, which can't capture anything, so the text goes
// through a global. unpack() empties it before each run.
std::string complaint;
void complain(const char *text) { complaint = text; }

class KernelUnpack : public testing::Test {
protected:
    // What comes out of it, or UNPACK_FAILED.
    uint64_t unpack(const std::vector<uint8_t> &payload, size_t unpacked_size,
                    uint64_t virtual_address = KERNEL_LINK_ADDRESS) {
        // This points into the caller's vector, which has to live until the unpacking is done.
        test_payload = {.start = payload.data(),
                        .length = payload.size(),
                        .unpacked_size = unpacked_size,
                        .relocation_bound = BOUND};
        complaint.clear();
        return unpack_kernel_payload(address_of(output_.data()), virtual_address, complain);
    }
    uint64_t unpack(const Kernel &kernel, uint64_t virtual_address) {
        const auto file = kernel.build();
        return unpack(compress(file), file.size(), virtual_address);
    }
    template <typename T> T at(size_t offset) const {
        T value;
        memcpy(&value, output_.data() + offset, sizeof value);
        return value;
    }

    BareMachine machine_;
    // The default kernel unpacks to 0x3000 bytes and four list entries, 0x3010 in all, so there is
    // room to spare.
    std::vector<uint8_t> output_ = std::vector<uint8_t>(0x4000);
};

TEST_F(KernelUnpack, PlacesAndRelocates) {
    EXPECT_EQ(unpack(Kernel{}, KERNEL_LINK_ADDRESS), 0x123u);
    EXPECT_EQ(at<uint32_t>(0x10), 0x81000010);
    EXPECT_EQ(at<uint64_t>(0x1008), LINK_ADDRESS + 8);

    // The output is written anew, so the fields start from their linked values again. The 32-bit
    // one becomes 0x83000010.
    EXPECT_EQ(unpack(Kernel{}, KERNEL_LINK_ADDRESS + DISTANCE), 0x123u);
    EXPECT_EQ(at<uint32_t>(0x10), 0x81000010 + DISTANCE);
    EXPECT_EQ(at<uint64_t>(0x1008), LINK_ADDRESS + 8 + DISTANCE);
    EXPECT_EQ(complaint, "");
}

TEST_F(KernelUnpack, StopsAtABrokenKernel) {
    // The kernel is moved by DISTANCE so that there is something to relocate. One byte past the
    // bound and 8 bytes before the start are refused, while the bound itself is still accepted:
    // nothing stops the machine there, and the last words are "still alive".
    for (const auto &[kernel, words] : std::initializer_list<std::pair<Kernel, const char *>>{
             {{.signature = 'X'}, "Kernel is not a valid ELF file"},
             {{.alignment = 0x1000}, "Alignment of LOAD segment isn't multiple of 2MB"},
             {{.fields32 = {BOUND + 1}}, "32-bit relocation outside of kernel!"},
             {{.fields32 = {-8}}, "32-bit relocation outside of kernel!"},
             {{.fields64 = {BOUND + 1}}, "64-bit relocation outside of kernel!"},
             {{.fields32 = {BOUND}, .fields64 = {BOUND}}, "still alive"},
         })
        EXPECT_NE(machine_.last_words([&] { unpack(kernel, KERNEL_LINK_ADDRESS + DISTANCE); }).find(words),
                  std::string::npos)
            << words;
}

TEST_F(KernelUnpack, ReportsABrokenPayload) {
    const auto file = Kernel{}.build();
    const auto payload = compress(file);
    auto followed = payload, wrong_start = payload, cut_off = payload;
    followed.insert(followed.end(), 100, 'x');
    wrong_start[0]++;
    // The frame then ends too early, which gets another message than data that doesn't fit into
    // the given size.
    cut_off.resize(cut_off.size() - 10);
    struct Case {
        const std::vector<uint8_t> &payload;
        size_t unpacked_size;
        const char *complaint;
    };
    for (const auto &[bytes, size, text] : std::initializer_list<Case>{
             {followed, file.size(), ""},
             {payload, 0, ""}, // not known, so without a bound
             {wrong_start, file.size(), "Input is not in the ZSTD format (wrong magic bytes)"},
             {payload, file.size() - 1, "ZSTD-compressed data is corrupt"},
             {cut_off, file.size(), "ZSTD-compressed data is probably corrupt"},
         }) {
        EXPECT_EQ(unpack(bytes, size), *text ? UNPACK_FAILED : 0x123);
        EXPECT_EQ(complaint, text);
    }
}

TEST_F(KernelUnpack, ReportsAFullHeap) {
    const auto file = Kernel{}.build();
    // What is left of the heap is too little for the decompressor's working memory.
    void *block = boot_heap_alloc(0x2f000);
    EXPECT_EQ(unpack(compress(file), file.size()), UNPACK_FAILED);
    EXPECT_EQ(complaint, "Out of memory while allocating zstd_dctx");
    boot_heap_release(block);
    // Works again after the release, so the failed run has left nothing behind that stands in the
    // way.
    EXPECT_EQ(unpack(compress(file), file.size()), 0x123u);
}

} // namespace
