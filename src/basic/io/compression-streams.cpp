/*
 * Compresses and decompresses whole descriptors in the XZ, LZ4 and ZSTD formats, as loops that
 * hand input to the library's coder and write what comes out. XZ uses one loop for both
 * directions, the other formats have one for each. max_bytes bounds the output, except in XZ
 * compression, where it bounds the input; UINT64_MAX stands for no limit. Output is counted before
 * it is written, so nothing beyond the limit reaches the target, though earlier chunks may already
 * be there when a function fails.
 */
#include "basic/io/compression-coders.h"
#include "basic/io/compression.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <algorithm>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

constexpr size_t XZ_CHUNK = 8192;
constexpr uint32_t XZ_PRESET = 6;
constexpr size_t LZ4_CHUNK = 512 * 1024;
// The same preferences must go to LZ4F_compressBound() and LZ4F_compressBegin(), because the bound
// depends on the block size.
constexpr LZ4F_preferences_t lz4_preferences = {.frameInfo = {.blockSizeID = LZ4F_max256KB}};

static void log_finished(const char *work, uint64_t from, uint64_t to) {
    if (from == 0)
        log_debug("%s finished (%lu -> %lu bytes)", work, from, to);
    else
        log_debug("%s finished (%lu -> %lu bytes, %.1f%%)", work, from, to,
                  static_cast<double>(to) / static_cast<double>(from) * 100);
}

// Takes bytes off what a limit leaves; UINT64_MAX stays.
static int spend(uint64_t &left, uint64_t bytes) {
    if (left == UINT64_MAX)
        return 0;
    // Compared before subtracting, as the unsigned value would wrap: with 100 left, 60 passes and
    // leaves 40, and another 60 gives -EFBIG.
    if (bytes > left)
        return -EFBIG;
    left -= bytes;
    return 0;
}

// Runs all of a descriptor through the coder. The result is 0, an errno value, or the coder's own error code
// above 0.
static int code_xz(XzCoder &coder, int from_fd, int to_fd, uint64_t max_input, uint64_t max_output) {
    uint8_t input[XZ_CHUNK], output[XZ_CHUNK];
    lzma_action action = LZMA_RUN;
    coder.next_out = output;
    coder.avail_out = sizeof output;
    for (;;) {
        // The coder starts zeroed, so the first pass reads. After the end of the input the action
        // stays LZMA_FINISH, and the loop only drains the coder.
        if (coder.avail_in == 0 && action == LZMA_RUN) {
            // At the limit this asks for 0 bytes, which then looks like the end of the file: with
            // a max_input of 10000 the reads bring at most 8192 and 1808 bytes, and the stream is
            // closed there without an error.
            const ssize_t got = read(from_fd, input, std::min(sizeof input, max_input));
            if (got < 0)
                return -errno;
            if (got == 0)
                action = LZMA_FINISH;
            coder.next_in = input;
            coder.avail_in = static_cast<size_t>(got);
            TRY(spend(max_input, coder.avail_in));
        }
        const lzma_ret result = lzma_code(&coder, action);
        // A stream that is cut off ends here, too: once the coder can make no progress, it returns
        // an error code instead of LZMA_OK.
        if (result != LZMA_OK && result != LZMA_STREAM_END)
            return result;
        // Output gathers until the buffer is full; only the last write may be shorter.
        if (coder.avail_out == 0 || result == LZMA_STREAM_END) {
            const size_t filled = sizeof output - coder.avail_out;
            TRY(spend(max_output, filled));
            TRY(loop_write(to_fd, output, filled));
            coder.next_out = output;
            coder.avail_out = sizeof output;
        }
        if (result == LZMA_STREAM_END)
            return 0;
    }
}

int compress_stream_xz(int from_fd, int to_fd, uint64_t max_bytes, uint64_t *ret_source_size) {
    check(from_fd >= 0 && to_fd >= 0);
    XzCoder coder;
    const lzma_ret begun = lzma_easy_encoder(&coder, XZ_PRESET, LZMA_CHECK_CRC64);
    if (begun != LZMA_OK)
        return log_error_errno(synthetic_errno(EINVAL), "Failed to initialize XZ encoder: code %u", begun);
    // Errors of reading, writing and the limit leave through TRY unchanged. Only the coder's own
    // codes, above 0, are logged and become -EBADMSG.
    const int code = TRY(code_xz(coder, from_fd, to_fd, max_bytes, UINT64_MAX));
    if (code > 0)
        return log_error_errno(synthetic_errno(EBADMSG), "Compression failed: code %u",
                               static_cast<unsigned>(code));
    if (ret_source_size)
        *ret_source_size = coder.total_in;
    log_finished("XZ compression", coder.total_in, coder.total_out);
    return 0;
}

int decompress_stream_xz(int from_fd, int to_fd, uint64_t max_bytes) {
    check(from_fd >= 0 && to_fd >= 0);
    XzCoder coder;
    // No memory limit and no flags: without LZMA_CONCATENATED the decoder stops at the end of the
    // first stream, and data after it is not decoded.
    const lzma_ret begun = lzma_stream_decoder(&coder, UINT64_MAX, 0);
    if (begun != LZMA_OK)
        return log_debug_errno(synthetic_errno(ENOMEM), "Failed to initialize XZ decoder: code %u", begun);
    const int code = TRY(code_xz(coder, from_fd, to_fd, UINT64_MAX, max_bytes));
    if (code > 0)
        return log_debug_errno(synthetic_errno(EBADMSG), "Decompression failed: code %u",
                               static_cast<unsigned>(code));
    log_finished("XZ decompression", coder.total_in, coder.total_out);
    return 0;
}

int compress_stream_lz4(int from_fd, int to_fd, uint64_t max_bytes, uint64_t *ret_source_size) {
    Lz4Compressor compressor;
    if (LZ4F_isError(LZ4F_createCompressionContext(Out(compressor), LZ4F_VERSION)))
        return -ENOMEM;
    // The bound covers the worst case for one chunk, and the 64 KiB on top let small results
    // gather. A write comes once more than 65532 bytes are filled, since less than bound + 4 is
    // then free, or at the end of the input.
    const size_t bound = LZ4F_compressBound(LZ4_CHUNK, &lz4_preferences), capacity = bound + 64 * 1024;
    const OwnedBlock<uint8_t> output(TRY_NEW(allocate<uint8_t>(capacity)));
    const OwnedBlock<uint8_t> input(TRY_NEW(allocate<uint8_t>(LZ4_CHUNK)));

    // The frame header goes to the front of the output buffer and is written together with the
    // first compressed data, so filled and total_out start with its size.
    size_t filled = LZ4F_compressBegin(compressor.get(), output.get(), capacity, &lz4_preferences);
    if (LZ4F_isError(filled))
        return -EINVAL;
    log_debug("Buffer size is %zu bytes, header size %zu bytes.", capacity, filled);

    uint64_t total_in = 0, total_out = filled;
    for (;;) {
        const ssize_t got = loop_read(from_fd, input.get(), LZ4_CHUNK, true);
        if (got < 0)
            return static_cast<int>(got);
        // LZ4F_compressUpdate() may keep data inside and return 0 bytes; LZ4F_compressEnd()
        // flushes the rest and adds the end mark. This is why the end of the input takes one more
        // pass, also when the source is empty.
        const size_t n =
            got == 0 ? LZ4F_compressEnd(compressor.get(), output.get() + filled, capacity - filled, nullptr)
                     : LZ4F_compressUpdate(compressor.get(), output.get() + filled, capacity - filled,
                                           input.get(), static_cast<size_t>(got), nullptr);
        if (LZ4F_isError(n))
            return -ENOTRECOVERABLE;
        filled += n;
        total_in += static_cast<size_t>(got);
        total_out += n;
        // total_out includes the header and what still waits in the buffer, so the check has to
        // come before the write below.
        if (total_out > max_bytes)
            return log_debug_errno(synthetic_errno(EFBIG), "Compressed stream longer than %lu bytes",
                                   max_bytes);
        // The next chunk and the end mark need room.
        if (got == 0 || capacity - filled < bound + 4) {
            TRY(loop_write(to_fd, output.get(), filled));
            filled = 0;
        }
        if (got == 0)
            break;
    }
    if (ret_source_size)
        *ret_source_size = total_in;
    log_finished("LZ4 compression", total_in, total_out);
    return 0;
}

int decompress_stream_lz4(int from_fd, int to_fd, uint64_t max_bytes) {
    Lz4Decompressor decompressor;
    if (LZ4F_isError(LZ4F_createDecompressionContext(Out(decompressor), LZ4F_VERSION)))
        return -ENOMEM;
    struct stat status;
    if (fstat(from_fd, &status) < 0)
        return log_debug_errno(errno, "fstat() failed: %m");
    const OwnedBlock<uint8_t> output(TRY_NEW(allocate<uint8_t>(LZ4_CHUNK)));

    const size_t size = static_cast<size_t>(status.st_size);
    // Maps the file from its start, whatever the read position of the descriptor is. An empty
    // file, or a pipe, has a size of 0, which mmap() refuses with EINVAL.
    void *const mapped = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, from_fd, 0);
    if (mapped == MAP_FAILED)
        return -errno;
    const OnExit unmap([&] { (void) munmap(mapped, size); });

    uint64_t total_out = 0;
    size_t missing = 0;
    for (size_t position = 0; position < size;) {
        // Both values go in as room and available bytes and come back as bytes written and bytes
        // taken. They must be set anew in each pass.
        size_t produced = LZ4_CHUNK, taken = size - position;
        // The result is a hint of how many bytes the decoder still expects; 0 means that a frame
        // is complete. The value of the last pass is what tells a whole file from a cut one.
        missing = LZ4F_decompress(decompressor.get(), output.get(), &produced,
                                  static_cast<const uint8_t *>(mapped) + position, &taken, nullptr);
        if (LZ4F_isError(missing))
            return -EBADMSG;
        position += taken;
        total_out += produced;
        if (total_out > max_bytes)
            return log_debug_errno(synthetic_errno(EFBIG), "Decompressed stream longer than %lu bytes",
                                   max_bytes);
        TRY(loop_write(to_fd, output.get(), produced));
    }
    if (missing > 0) // the file was cut off
        return -EBADMSG;
    log_finished("LZ4 decompression", size, total_out);
    return 0;
}

static int log_zstd_failure(const char *coder, size_t result) {
    log_debug("ZSTD %s failed: %s", coder, ZSTD_getErrorName(result));
    return zstd_ret_to_errno(result);
}

int compress_stream_zstd(int from_fd, int to_fd, uint64_t max_bytes, uint64_t *ret_source_size) {
    check(from_fd >= 0 && to_fd >= 0);
    const size_t input_size = ZSTD_CStreamInSize(), output_size = ZSTD_CStreamOutSize();
    const OwnedBlock<uint8_t> input_block(TRY_NEW(allocate<uint8_t>(input_size)));
    const OwnedBlock<uint8_t> output_block(TRY_NEW(allocate<uint8_t>(output_size)));
    const ZstdCompressor compressor(TRY_NEW(ZSTD_createCCtx()));
    const size_t checksum_set = ZSTD_CCtx_setParameter(compressor.get(), ZSTD_c_checksumFlag, 1);
    if (ZSTD_isError(checksum_set))
        log_debug("Failed to enable ZSTD checksum, ignoring: %s", ZSTD_getErrorName(checksum_set));

    uint64_t total_in = 0, total_out = 0;
    // The pass that reads nothing still runs the coder, with ZSTD_e_end, to close the frame. An
    // empty source therefore gives a valid, empty frame.
    for (bool last = false; !last;) {
        const ssize_t got = loop_read(from_fd, input_block.get(), input_size, true);
        if (got < 0)
            return static_cast<int>(got);
        last = got == 0;
        total_in += static_cast<size_t>(got);
        ZSTD_inBuffer input = {.src = input_block.get(), .size = static_cast<size_t>(got), .pos = 0};
        for (bool done = false; !done;) {
            ZSTD_outBuffer output = {.dst = output_block.get(), .size = output_size, .pos = 0};
            const size_t left =
                ZSTD_compressStream2(compressor.get(), &output, &input, last ? ZSTD_e_end : ZSTD_e_continue);
            if (ZSTD_isError(left))
                return log_zstd_failure("encoder", left);
            TRY(spend(max_bytes, output.pos));
            TRY(loop_write_full(to_fd, output.dst, output.pos, USEC_INFINITY));
            total_out += output.pos;
            // While input comes, a pass is done when all of it is taken, even if the library holds
            // output back. At the end it is done only when the library reports that nothing is
            // left to flush.
            done = last ? left == 0 : input.pos == input.size;
        }
    }
    if (ret_source_size)
        *ret_source_size = total_in;
    log_finished("ZSTD compression", total_in, total_out);
    return 0;
}

int decompress_stream_zstd(int from_fd, int to_fd, uint64_t max_bytes) {
    check(from_fd >= 0 && to_fd >= 0);
    const size_t input_size = ZSTD_DStreamInSize(), output_size = ZSTD_DStreamOutSize();
    const OwnedBlock<uint8_t> input_block(TRY_NEW(allocate<uint8_t>(input_size)));
    const OwnedBlock<uint8_t> output_block(TRY_NEW(allocate<uint8_t>(output_size)));
    const ZstdDecompressor decompressor(TRY_NEW(ZSTD_createDCtx()));

    uint64_t total_in = 0, total_out = 0;
    size_t missing = 0;
    // A negative result counts as true as well, so errors reach the check in the body and only 0
    // ends the loop.
    while (const ssize_t got = loop_read(from_fd, input_block.get(), input_size, true)) {
        if (got < 0)
            return static_cast<int>(got);
        total_in += static_cast<size_t>(got);
        ZSTD_inBuffer input = {.src = input_block.get(), .size = static_cast<size_t>(got), .pos = 0};
        // A full output buffer may hide more of it, also when all input is taken.
        for (bool more = true; more;) {
            ZSTD_outBuffer output = {.dst = output_block.get(), .size = output_size, .pos = 0};
            missing = ZSTD_decompressStream(decompressor.get(), &output, &input);
            if (ZSTD_isError(missing))
                return log_zstd_failure("decoder", missing);
            TRY(spend(max_bytes, output.pos));
            TRY(loop_write_full(to_fd, output.dst, output.pos, USEC_INFINITY));
            total_out += output.pos;
            // A missing of 0 means that the frame is complete and flushed, so a buffer that
            // happens to be exactly full needs no further pass then.
            more = input.pos < input.size || (missing > 0 && output.pos == output.size);
        }
    }
    // Without input the decoder never ran and missing is still 0, which would pass for a complete
    // frame.
    if (total_in == 0)
        return log_debug_errno(synthetic_errno(EBADMSG), "ZSTD decoder failed: no data read");
    // missing is a byte count here and no error code, so zstd_ret_to_errno() takes its default
    // case and gives -EBADMSG.
    if (missing > 0) // the last frame was cut off
        return log_zstd_failure("decoder", missing);
    log_finished("ZSTD decompression", total_in, total_out);
    return 0;
}

// Only the ending of the name picks the format; the contents are not looked at beforehand. A file
// with a wrong ending fails in the decoder, one with an unknown ending gives -EPROTONOSUPPORT
// before anything is read.
int decompress_stream(const char *filename, int from_fd, int to_fd, uint64_t max_bytes) {
    if (endswith(filename, ".lz4"))
        return decompress_stream_lz4(from_fd, to_fd, max_bytes);
    if (endswith(filename, ".xz"))
        return decompress_stream_xz(from_fd, to_fd, max_bytes);
    if (endswith(filename, ".zst"))
        return decompress_stream_zstd(from_fd, to_fd, max_bytes);
    return -EPROTONOSUPPORT;
}
