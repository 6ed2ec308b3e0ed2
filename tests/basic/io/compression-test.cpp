/*
 * Runs XZ, LZ4 and zstd through the same round trips, once from memory to memory and once from
 * descriptor to descriptor. The blob cases pack generated text or noise, then unpack it whole, up
 * to a limit, or just far enough to compare its start. Damaged and handmade blobs pin down the
 * error codes. The stream cases go through a fixture that puts the input into one file, lets the
 * function write to another and keeps the result for the next step.
 */
#include "basic/io/compression.h"
#include "basic/io/descriptor.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <random>
#include <thread>
#include <unistd.h>

namespace {

using Buffer = Owned<void, ::free>;
using CompressBlob = decltype(&compress_blob_xz);
using CompressStream = decltype(&compress_stream_xz);
using DecompressStream = decltype(&decompress_stream_xz);

struct Algorithm {
    Compression compression;
    CompressBlob compress;
    CompressStream compress_stream;
    DecompressStream decompress_stream;
};
// Some tests pick an entry by its index, so the order matters: 0 is XZ, 1 is LZ4 and 2 is zstd.
constexpr Algorithm algorithms[] = {
    {COMPRESSION_XZ, compress_blob_xz, compress_stream_xz, decompress_stream_xz},
    {COMPRESSION_LZ4, compress_blob_lz4, compress_stream_lz4, decompress_stream_lz4},
    {COMPRESSION_ZSTD, compress_blob_zstd, compress_stream_zstd, decompress_stream_zstd},
};

// The fixed seed yields the same bytes on every call, so a test can call this again for the
// expected data instead of keeping a copy.
std::string noise(size_t size) {
    std::mt19937 random(7);
    std::string bytes(size, 0);
    for (char &byte : bytes)
        byte = static_cast<char>(random());
    return bytes;
}

// Compressible, but never the same twice.
std::string prose(size_t size) {
    std::string text = "MESSAGE=";
    for (int i = 0; text.size() < size; i++)
        text += "line " + std::to_string(i * 7919) + " of many; ";
    // The loop adds whole phrases and may overshoot, so the text is cut to the exact size asked
    // for.
    text.resize(size);
    return text;
}

// Packs data into a string of its own. The 1000 spare bytes are there for noise, which grows a
// little when packed; the string is then cut to the size that the compressor reported.
std::string blob(const Algorithm &algorithm, const std::string &data) {
    std::string target(data.size() + 1000, 0);
    size_t size = 0;
    EXPECT_EQ(algorithm.compress(data.data(), data.size(), target.data(), target.size(), &size), 0);
    target.resize(size);
    return target;
}

struct Unpacked {
    int result;
    std::string data;
};
// Returns the code together with the data, which stays empty on failure. A max of 0 sets no limit,
// so the whole blob is unpacked.
Unpacked unpack(Compression compression, const std::string &blob, size_t max = 0) {
    Buffer buffer;
    size_t size = 0;
    const int r = decompress_blob(compression, blob.data(), blob.size(), Out(buffer), &size, max);
    return {r, r < 0 ? "" : std::string(static_cast<char *>(buffer.get()), size)};
}

// Gives 1 if the unpacked data begins with the name followed by '=', 0 if it does not, and a
// negative errno if the blob can't be read.
int starts_with(Compression compression, const std::string &blob, const std::string &name) {
    Buffer buffer;
    return decompress_startswith(compression, blob.data(), blob.size(), Out(buffer), name.data(), name.size(),
                                 '=');
}

TEST(Compression, Names) {
    EXPECT_STREQ(compression_to_string(COMPRESSION_ZSTD), "ZSTD");
    EXPECT_EQ(compression_from_string("LZ4"), COMPRESSION_LZ4);
    EXPECT_EQ(compression_from_string("lz4"), -EINVAL);
    EXPECT_FALSE(compression_supported(_COMPRESSION_MAX));
}

TEST(CompressionBlob, ComesBackWholeOrItsHead) {
    for (const Algorithm &algorithm : algorithms)
        for (const size_t size : {300, 5000, 3000000}) {
            SCOPED_TRACE(std::string(compression_to_string(algorithm.compression)) + std::to_string(size));
            const std::string data = prose(size), packed = blob(algorithm, data);
            EXPECT_LT(packed.size(), data.size());
            EXPECT_EQ(unpack(algorithm.compression, packed).data, data);
            // The limit is a point at which unpacking may stop, not an exact size. The head may be
            // longer than 64 bytes, so it is compared over its own length.
            const std::string head = unpack(algorithm.compression, packed, 64).data;
            EXPECT_EQ(head, data.substr(0, head.size()));
            EXPECT_GE(head.size(), 64u);
            EXPECT_EQ(starts_with(algorithm.compression, packed, "MESSAGE"), 1);
            // For "MESSAG" the next byte is E and not '='. The whole text as a name leaves no byte
            // after it, so neither matches.
            EXPECT_EQ(starts_with(algorithm.compression, packed, "MESSAG"), 0);
            EXPECT_EQ(starts_with(algorithm.compression, packed, data), 0);
        }
}

TEST(CompressionBlob, WhatDoesNotShrinkIsRefused) {
    // Random bytes can't be packed into one byte less than they take, here 499 for 500, so each
    // compressor has to run out of room.
    const std::string data = noise(500);
    std::string target(data.size(), 0);
    size_t size;
    for (const Algorithm &algorithm : algorithms)
        EXPECT_EQ(algorithm.compress(data.data(), data.size(), target.data(), data.size() - 1, &size),
                  -ENOBUFS)
            << compression_to_string(algorithm.compression);

    const std::string zeros(100, 0);
    // The smallest inputs are refused even though the target has 500 bytes: XZ takes 80 bytes but
    // not 79, LZ4 takes 9 but not 8.
    EXPECT_EQ(compress_blob_xz(zeros.data(), 79, target.data(), target.size(), &size), -ENOBUFS);
    EXPECT_EQ(compress_blob_xz(zeros.data(), 80, target.data(), target.size(), &size), 0);
    EXPECT_EQ(compress_blob_lz4(zeros.data(), 8, target.data(), target.size(), &size), -ENOBUFS);
    // Five bytes can't even hold the 8-byte size that precedes the LZ4 data.
    EXPECT_EQ(compress_blob_lz4(zeros.data(), 80, target.data(), 5, &size), -ENOBUFS);
    EXPECT_EQ(compress_blob_lz4(zeros.data(), 9, target.data(), target.size(), &size), 0);
    // The unpacked size is stored first, in 8 bytes with the lowest one in front, so 9 zeros give
    // a 9 and seven zero bytes.
    EXPECT_EQ(target.substr(0, 8), std::string("\x09\0\0\0\0\0\0\0", 8));
}

TEST(CompressionBlob, StrangersBlobs) {
    const std::string data = prose(5000), lz4 = blob(algorithms[1], data), zstd = blob(algorithms[2], data);
    const std::string frame = "\x28\xb5\x2f\xfd";
    const struct {
        const char *name;
        Compression compression;
        std::string blob;
        // The first is expected from unpacking everything, the second from looking for "MESSAGE=".
        // They can differ: 5000 is 0x1388, so a first byte of 0x89 instead of 0x88 claims 5001
        // bytes. The whole then fails, yet its start can still be read and matches.
        int result, starts;
    } cases[] = {
        {"unknown", _COMPRESSION_MAX, zstd, -EPROTONOSUPPORT, -EBADMSG},
        {"none", COMPRESSION_NONE, data, -EPROTONOSUPPORT, -EBADMSG},
        {"cut XZ", COMPRESSION_XZ, blob(algorithms[0], data).substr(0, 30), -ENOMEM, -EBADMSG},
        {"no XZ", COMPRESSION_XZ, data, -ENOMEM, -EBADMSG},
        {"short LZ4", COMPRESSION_LZ4, lz4.substr(0, 8), -EBADMSG, -EBADMSG},
        {"LZ4 that claims 2 GiB", COMPRESSION_LZ4, std::string("\0\0\0\x80\0\0\0\0xyz", 11), -EFBIG, 0},
        {"LZ4 that claims what it can't hold", COMPRESSION_LZ4, std::string("\0\0\0\x7f\0\0\0\0xyz", 11),
         -EBADMSG, 0},
        {"LZ4 that claims one byte more", COMPRESSION_LZ4, "\x89" + lz4.substr(1), -EBADMSG, 1},
        {"cut zstd", COMPRESSION_ZSTD, zstd.substr(0, zstd.size() / 2), -EBADMSG, -EBADMSG},
        {"zstd without its size", COMPRESSION_ZSTD, frame + std::string("\0\x50\x0b\0\0a", 6), -EBADMSG,
         -EBADMSG},
        {"zstd that claims what it can't hold", COMPRESSION_ZSTD,
         frame + std::string("\xe0\xff\xff\xff\xff\xff\xff\xff\x7f\x0b\0\0a", 13), -EBADMSG, -EBADMSG},
    };
    for (const auto &[name, compression, bytes, result, starts] : cases) {
        EXPECT_EQ(unpack(compression, bytes).result, result) << name;
        EXPECT_EQ(starts_with(compression, bytes, "MESSAGE"), starts) << name;
    }
}

// Files that stand in for the descriptors of a program.
class CompressionStream : public testing::Test {
protected:
    // Decompressors take no pointer for the source size, so this wraps them into the four
    // arguments that the other overload passes. The field source_size keeps its earlier value.
    int run(DecompressStream work, const std::string &input, uint64_t max = UINT64_MAX) {
        return run([&](int from, int to, uint64_t limit, uint64_t *) { return work(from, to, limit); }, input,
                   max);
    }
    int run(const auto &work, const std::string &input, uint64_t max = UINT64_MAX) {
        const OwnedFd from(open(folder.file("from", input).c_str(), O_RDONLY | O_CLOEXEC));
        // Emptied for each run, so that output holds nothing from the run before.
        const OwnedFd to(open(folder.file("to").c_str(), O_WRONLY | O_TRUNC | O_CLOEXEC));
        const int r = work(from.get(), to.get(), max, &source_size);
        output = text_of_file(folder.path("to"));
        return r;
    }
    ScratchFolder folder;
    uint64_t source_size = 0;
    std::string output;
};

TEST_F(CompressionStream, ComeBackWhole) {
    for (const Algorithm &algorithm : algorithms)
        for (const std::string &data : {std::string(), std::string("a"), prose(3000000), noise(1500000)}) {
            SCOPED_TRACE(std::string(compression_to_string(algorithm.compression)) + " " +
                         std::to_string(data.size()));
            ASSERT_EQ(run(algorithm.compress_stream, data), 0);
            EXPECT_EQ(source_size, data.size());
            // Copied because the next run overwrites output, while several runs below need the
            // packed bytes.
            const std::string packed = output;
            ASSERT_EQ(run(algorithm.decompress_stream, packed), 0);
            EXPECT_TRUE(output == data);
            // The limit is inclusive: exactly the size of the data passes, one byte less is
            // -EFBIG.
            EXPECT_EQ(run(algorithm.decompress_stream, packed, data.size()), 0);
            // For empty data, size - 1 would wrap round to the largest limit, and nothing would be
            // refused.
            if (data.size() > 1) {
                EXPECT_EQ(run(algorithm.decompress_stream, packed, data.size() - 1), -EFBIG);
                EXPECT_EQ(run(algorithm.decompress_stream, packed.substr(0, packed.size() - 5)), -EBADMSG);
            }
            // Even empty data packs into a stream with some bytes, so an input of no bytes is an
            // error.
            EXPECT_LT(run(algorithm.decompress_stream, std::string()), 0);
        }
}

TEST_F(CompressionStream, LimitsOfCompressors) {
    const std::string data = noise(20000);
    // Noise doesn't shrink, so 20000 bytes exceed the limit. LZ4 and zstd then fail, whereas XZ
    // stops after 10000 bytes of input and still leaves a complete stream.
    EXPECT_EQ(run(compress_stream_lz4, data, 10000), -EFBIG);
    EXPECT_EQ(run(compress_stream_zstd, data, 10000), -EFBIG);
    ASSERT_EQ(run(compress_stream_xz, data, 10000), 0);
    EXPECT_EQ(source_size, 10000u);
    ASSERT_EQ(run(decompress_stream_xz, std::string(output)), 0);
    EXPECT_EQ(output, data.substr(0, 10000));
}

TEST_F(CompressionStream, SeveralFramesAndHiddenOutput) {
    const std::string a = blob(algorithms[2], prose(5000)), b = blob(algorithms[2], noise(300000));
    // Frames placed one after another must unpack into one output, so the end of a frame is not
    // the end of the work.
    ASSERT_EQ(run(decompress_stream_zstd, a + b + a), 0);
    EXPECT_TRUE(output == prose(5000) + noise(300000) + prose(5000));

    // Blocks of 100000 and 131072 equal bytes: the last one is taken in before all of it fits into the
    // output.
    const std::string blocks("\x28\xb5\x2f\xfd\0\x58\x02\x35\x0cx\x03\0\x10y", 14);
    // A loop that ended once the 14 input bytes were taken in would lose the tail of the 231072
    // bytes.
    ASSERT_EQ(run(decompress_stream_zstd, blocks), 0);
    EXPECT_TRUE(output == std::string(100000, 'x') + std::string(131072, 'y'));
}

TEST_F(CompressionStream, TheNameTellsTheAlgorithm) {
    // Only the name is passed on to choose the algorithm; no file called that exists, and the data
    // comes from the descriptors that run opens.
    const auto decompress_as = [&](const char *name) {
        return [=](int from, int to, uint64_t max, uint64_t *) {
            return decompress_stream(name, from, to, max);
        };
    };
    for (const auto &[name, algorithm] :
         {std::pair{"core.lz4", algorithms[1]}, {"core.xz", algorithms[0]}, {"core.zst", algorithms[2]}}) {
        ASSERT_EQ(run(algorithm.compress_stream, "abc"), 0);
        EXPECT_EQ(run(decompress_as(name), std::string(output)), 0) << name;
        EXPECT_EQ(output, "abc");
    }
    EXPECT_EQ(run(decompress_as("core.gz"), "abc"), -EPROTONOSUPPORT);
}

} // namespace
