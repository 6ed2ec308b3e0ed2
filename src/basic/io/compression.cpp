/*
 * Packs and unpacks blobs in memory. Packing writes into a target of fixed capacity and fails if
 * the result doesn't fit; unpacking grows the caller's buffer through greedy_realloc(), so one
 * buffer can serve many calls. An XZ blob is a complete stream without a checksum, an LZ4 blob is
 * a bare block behind its unpacked size, and a ZSTD blob is a frame that must state its content
 * size. The prefix tests try to unpack only as much as they compare. Functions without a format in
 * their name choose one by the Compression value.
 */
#include "basic/io/compression.h"

#include "basic/io/compression-coders.h"
#include "basic/log/log.h"
#include "basic/text/name-table.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <algorithm>
#include <endian.h>
#include <limits.h>
#include <lz4.h>
#include <string.h>
#include <zstd_errors.h>

constexpr NameTable<Compression, _COMPRESSION_MAX> compressions{{
    {COMPRESSION_NONE, "NONE"},
    {COMPRESSION_XZ, "XZ"},
    {COMPRESSION_LZ4, "LZ4"},
    {COMPRESSION_ZSTD, "ZSTD"},
}};
DEFINE_NAMES(compression, Compression, compressions);

bool compression_supported(Compression compression) {
    return compression >= 0 && compression < _COMPRESSION_MAX;
}

// A few bytes can claim, and even hold, more than a machine's memory.
constexpr uint64_t BLOB_SIZE_MAX = INT_MAX;

// Small data, written often: speed counts for more than the last percent.
constexpr lzma_options_lzma xz_blob_options = {
    .dict_size = 1u << 20,
    .lc = 3,
    .lp = 0,
    .pb = 2,
    .mode = LZMA_MODE_FAST,
    .nice_len = 128,
    .mf = LZMA_MF_HC3,
    .depth = 4,
};
// The list must end with LZMA_VLI_UNKNOWN. The cast is there because the options field is a
// pointer to non-const.
constexpr lzma_filter xz_blob_filters[] = {
    {LZMA_FILTER_LZMA2, const_cast<lzma_options_lzma *>(&xz_blob_options)},
    {LZMA_VLI_UNKNOWN, nullptr},
};
constexpr uint64_t XZ_SOURCE_MIN = 80; // less never shrinks

constexpr size_t LZ4_HEADER = sizeof(uint64_t); // the size of the unpacked data
// Each block of a frame takes at least this many bytes, from which zstd_content_size() derives how
// much a frame can hold.
constexpr size_t ZSTD_BLOCK_HEADER = 3;

static const uint8_t *bytes_of(const void *data) { return static_cast<const uint8_t *>(data); }

int zstd_ret_to_errno(size_t result) {
    switch (ZSTD_getErrorCode(result)) {
    case ZSTD_error_memory_allocation:
        return -ENOMEM;
    case ZSTD_error_dstSize_tooSmall:
        return -ENOBUFS;
    default:
        return -EBADMSG;
    }
}

int compress_blob_xz(const void *source, uint64_t source_size, void *target, size_t capacity,
                     size_t *ret_size) {
    check(source && source_size > 0 && target && capacity > 0 && ret_size);
    if (source_size < XZ_SOURCE_MIN)
        return -ENOBUFS;
    // Goes in as the position to write at and comes back as the end of the output, so it has to
    // start at 0.
    size_t size = 0;
    // Every failure becomes -ENOBUFS, a lack of memory included, so callers can't tell the causes
    // apart.
    if (lzma_stream_buffer_encode(const_cast<lzma_filter *>(xz_blob_filters), LZMA_CHECK_NONE, nullptr,
                                  bytes_of(source), source_size, static_cast<uint8_t *>(target), &size,
                                  capacity) != LZMA_OK)
        return -ENOBUFS;
    *ret_size = size;
    return 0;
}

int compress_blob_lz4(const void *source, uint64_t source_size, void *target, size_t capacity,
                      size_t *ret_size) {
    check(source && source_size > 0 && target && capacity > 0 && ret_size);
    // With 8 bytes or fewer the header alone would be as large as the source. The upper limit
    // keeps the size within the int that the library takes.
    if (source_size <= LZ4_HEADER || source_size > BLOB_SIZE_MAX || capacity <= LZ4_HEADER)
        return -ENOBUFS;
    const int size = LZ4_compress_default(
        static_cast<const char *>(source), static_cast<char *>(target) + LZ4_HEADER,
        static_cast<int>(source_size), static_cast<int>(std::min(capacity - LZ4_HEADER, BLOB_SIZE_MAX)));
    // The library returns 0 when the result doesn't fit the capacity.
    if (size <= 0)
        return -ENOBUFS;
    // Little-endian on every machine: a size of 300 is stored as 2c 01 and six zero bytes. It is
    // copied with memcpy() because the target need not be aligned, and only after the block was
    // packed.
    const uint64_t header = htole64(source_size);
    memcpy(target, &header, sizeof header);
    *ret_size = static_cast<size_t>(size) + LZ4_HEADER;
    return 0;
}

int compress_blob_zstd(const void *source, uint64_t source_size, void *target, size_t capacity,
                       size_t *ret_size) {
    check(source && source_size > 0 && target && capacity > 0 && ret_size);
    // Level 0 selects the library's default. ZSTD_compress() also records the content size in the
    // frame, which zstd_content_size() needs for unpacking.
    const size_t size = ZSTD_compress(target, capacity, source, source_size, 0);
    if (ZSTD_isError(size))
        return zstd_ret_to_errno(size);
    *ret_size = size;
    return 0;
}

static bool begin_unpacking_xz(XzCoder &coder, const void *source, uint64_t source_size) {
    if (lzma_stream_decoder(&coder, UINT64_MAX, 0) != LZMA_OK)
        return false;
    coder.next_in = bytes_of(source);
    coder.avail_in = source_size;
    return true;
}

// Lets the coder fill the buffer up to the given size, from where it stopped.
static lzma_ret unpack_xz_up_to(XzCoder &coder, void *buffer, size_t size) {
    // total_out serves as the write position, so the buffer may move between calls as long as its
    // contents move along. With 4096 bytes out and a size of 8192, the next call writes 4096 bytes
    // at most, from offset 4096.
    coder.next_out = static_cast<uint8_t *>(buffer) + coder.total_out;
    coder.avail_out = size - coder.total_out;
    // LZMA_FINISH from the first call on, as all input is already there.
    return lzma_code(&coder, LZMA_FINISH);
}

static int unpack_xz(const void *source, uint64_t source_size, void **buffer, size_t *ret_size, size_t max) {
    check(source && source_size > 0 && buffer && ret_size);
    XzCoder coder;
    if (!begin_unpacking_xz(coder, source, source_size))
        return -ENOMEM;

    const size_t limit = max > 0 ? max : SIZE_MAX;
    // A source of 1000 bytes gets 2000, 4000, 8000 bytes and so on; with a max of 3000 it gets
    // 2000, then 3000. The coder goes on where it stopped, so nothing is unpacked twice.
    for (size_t space = std::min(2 * source_size, limit);; space = std::min(2 * space, limit)) {
        if (!greedy_realloc(buffer, space, 1))
            return -ENOMEM;
        const lzma_ret result = unpack_xz_up_to(coder, *buffer, space);
        if (result != LZMA_OK && result != LZMA_STREAM_END)
            return result == LZMA_MEM_ERROR ? -ENOMEM : -EBADMSG;
        // Reaching max is a success, too: the caller gets the first max bytes, and the rest of the
        // stream is neither unpacked nor checked.
        if (result == LZMA_STREAM_END || coder.total_out >= limit) {
            *ret_size = coder.total_out;
            return 0;
        }
        // The space can't grow any more, so a further pass would only repeat this one.
        if (space == limit)
            return -ENOBUFS;
        // Stops the doubling for data that goes on and on. A stream that has ended was already
        // accepted above.
        if (coder.total_out > BLOB_SIZE_MAX)
            return -EFBIG;
    }
}

int decompress_blob_xz(const void *source, uint64_t source_size, void **buffer, size_t *ret_size,
                       size_t max) {
    const int r = unpack_xz(source, source_size, buffer, ret_size, max);
    return r == -EBADMSG ? -ENOMEM : r; // which callers know from it
}

// The last parameter has no name because it isn't used: the block is unpacked as a whole, and
// *ret_size can be larger than the caller's max.
int decompress_blob_lz4(const void *source, uint64_t source_size, void **buffer, size_t *ret_size, size_t) {
    check(source && source_size > 0 && buffer && ret_size);
    if (source_size <= LZ4_HEADER)
        return -EBADMSG;
    uint64_t size;
    memcpy(&size, source, sizeof size);
    size = le64toh(size);
    if (size > BLOB_SIZE_MAX)
        return -EFBIG;
    // A source of 108 bytes has a block of 100, so the header may claim up to 25500 bytes.
    const uint64_t block_size = source_size - LZ4_HEADER;
    // No byte of a block stands for more than 255: a larger size is a lie that would only cost memory.
    if (block_size > BLOB_SIZE_MAX || size > block_size * 255)
        return -EBADMSG;
    if (!greedy_realloc(buffer, size, 1))
        return -ENOMEM;
    const int done =
        LZ4_decompress_safe(static_cast<const char *>(source) + LZ4_HEADER, static_cast<char *>(*buffer),
                            static_cast<int>(block_size), static_cast<int>(size));
    // Fewer bytes than the header claims count as damage, just like a failure of the decoder.
    if (done < 0 || static_cast<uint64_t>(done) != size)
        return -EBADMSG;
    *ret_size = size;
    return 0;
}

// -EBADMSG when the frame doesn't tell the size of its data, or tells more than its blocks can hold.
static int zstd_content_size(const void *source, uint64_t source_size, uint64_t *ret) {
    const unsigned long long size = ZSTD_getFrameContentSize(source, source_size);
    // Both sides count blocks, and dividing avoids a product that could overflow. A source of 300
    // bytes has room for 100 block headers, so a claim of 101 times 128 KiB or more is refused.
    if (size == ZSTD_CONTENTSIZE_ERROR || size == ZSTD_CONTENTSIZE_UNKNOWN ||
        size / ZSTD_BLOCKSIZE_MAX > source_size / ZSTD_BLOCK_HEADER)
        return -EBADMSG;
    *ret = size;
    return 0;
}

// Unpacks at least the given number of bytes from the start of the data.
static int unpack_zstd(const void *source, uint64_t source_size, void **buffer, size_t size) {
    const ZstdDecompressor decompressor(TRY_NEW(ZSTD_createDCtx()));
    // At least the library's recommended size, even for a short prefix, so that a whole block can
    // be flushed in one go.
    if (!greedy_realloc(buffer, std::max(ZSTD_DStreamOutSize(), size), 1))
        return -ENOMEM;
    ZSTD_inBuffer input = {.src = source, .size = source_size, .pos = 0};
    // Offers all the room that the allocation really has, which may be more than was asked for.
    ZSTD_outBuffer output = {.dst = *buffer, .size = malloc_usable_size(*buffer), .pos = 0};
    const size_t result = ZSTD_decompressStream(decompressor.get(), &output, &input);
    if (ZSTD_isError(result)) {
        log_debug("ZSTD decoder failed: %s", ZSTD_getErrorName(result));
        return zstd_ret_to_errno(result);
    }
    // A full buffer with data left over is fine, since only the first size bytes matter. Fewer
    // than that means that the frame holds less than it claims or is cut off.
    return output.pos >= size ? 0 : -EBADMSG;
}

int decompress_blob_zstd(const void *source, uint64_t source_size, void **buffer, size_t *ret_size,
                         size_t max) {
    check(source && source_size > 0 && buffer && ret_size);
    uint64_t size = 0;
    TRY(zstd_content_size(source, source_size, &size));
    // Cut before the limit is checked, so that the start of a very large frame can still be had:
    // with a max of 1000, only 1000 bytes count against BLOB_SIZE_MAX.
    if (max > 0)
        size = std::min(size, max);
    if (size > BLOB_SIZE_MAX)
        return -EFBIG;
    TRY(unpack_zstd(source, source_size, buffer, size));
    *ret_size = size;
    return 0;
}

int decompress_blob(Compression compression, const void *source, uint64_t source_size, void **buffer,
                    size_t *ret_size, size_t max) {
    switch (compression) {
    case COMPRESSION_XZ:
        return decompress_blob_xz(source, source_size, buffer, ret_size, max);
    case COMPRESSION_LZ4:
        return decompress_blob_lz4(source, source_size, buffer, ret_size, max);
    case COMPRESSION_ZSTD:
        return decompress_blob_zstd(source, source_size, buffer, ret_size, max);
    // COMPRESSION_NONE ends up here, too.
    default:
        return -EPROTONOSUPPORT;
    }
}

int decompress_payload(Compression compression, const void *source, uint64_t source_size, void **buffer,
                       size_t *ret_size) {
    // Goes round decompress_blob_xz(), which turns -EBADMSG into -ENOMEM, so that damaged data can
    // be told from a lack of memory.
    return compression == COMPRESSION_XZ
               ? unpack_xz(source, source_size, buffer, ret_size, 0)
               : decompress_blob(compression, source, source_size, buffer, ret_size, 0);
}

// The data must hold at least prefix_length + 1 bytes. With the prefix "FOO" and '=' as extra,
// "FOO=1" matches and "FOOD=1" doesn't.
static bool begins_with(const void *data, const void *prefix, size_t prefix_length, uint8_t extra) {
    return memcmp(data, prefix, prefix_length) == 0 && bytes_of(data)[prefix_length] == extra;
}

int decompress_startswith_xz(const void *source, uint64_t source_size, void **buffer, const void *prefix,
                             size_t prefix_length, uint8_t extra) {
    check(source && source_size > 0 && buffer && prefix);
    XzCoder coder;
    if (!begin_unpacking_xz(coder, source, source_size))
        return -EBADMSG;
    // One byte more than the prefix, for extra, rounded up to a multiple of 8: a prefix of 10
    // bytes asks for 16.
    if (!greedy_realloc(buffer, ALIGN_TO(prefix_length + 1, 8), 1))
        return -ENOMEM;
    const size_t space = malloc_usable_size(*buffer);
    for (;;) {
        const lzma_ret result = unpack_xz_up_to(coder, *buffer, space);
        if (result != LZMA_OK && result != LZMA_STREAM_END)
            return -EBADMSG;
        // Enough is there to decide, so damage further on in the stream goes unnoticed.
        if (coder.total_out > prefix_length)
            return begins_with(*buffer, prefix, prefix_length, extra);
        // The data ended before prefix and extra could both fit, which is a plain mismatch and no
        // error.
        if (result == LZMA_STREAM_END)
            return 0;
    }
}

int decompress_startswith_lz4(const void *source, uint64_t source_size, void **buffer, const void *prefix,
                              size_t prefix_length, uint8_t extra) {
    check(source && source_size > 0 && buffer && prefix);
    if (source_size <= LZ4_HEADER || source_size > BLOB_SIZE_MAX)
        return -EBADMSG;
    if (!greedy_realloc(buffer, ALIGN_TO(prefix_length + 1, 8), 1))
        return -ENOMEM;
    const int done = LZ4_decompress_safe_partial(
        static_cast<const char *>(source) + LZ4_HEADER, static_cast<char *>(*buffer),
        static_cast<int>(source_size - LZ4_HEADER), static_cast<int>(prefix_length + 1),
        static_cast<int>(std::min(malloc_usable_size(*buffer), BLOB_SIZE_MAX)));
    if (done >= 0 && static_cast<size_t>(done) > prefix_length)
        return begins_with(*buffer, prefix, prefix_length, extra);

    // Up to 1.8.2 the library may give less than was asked for.
    if (LZ4_versionNumber() > 10802 || (done > 0 && memcmp(*buffer, prefix, static_cast<size_t>(done)) != 0))
        return 0;
    // Comes into play only with the older library, if the partial call failed, gave nothing, or
    // gave a piece that agrees with the prefix so far. Unpacking the whole block then decides.
    size_t size = 0;
    TRY(decompress_blob_lz4(source, source_size, buffer, &size, 0));
    return size > prefix_length && begins_with(*buffer, prefix, prefix_length, extra);
}

int decompress_startswith_zstd(const void *source, uint64_t source_size, void **buffer, const void *prefix,
                               size_t prefix_length, uint8_t extra) {
    check(source && source_size > 0 && buffer && prefix);
    uint64_t size = 0;
    TRY(zstd_content_size(source, source_size, &size));
    // The stated size alone rules out a match, without unpacking anything.
    if (size <= prefix_length)
        return 0;
    TRY(unpack_zstd(source, source_size, buffer, prefix_length + 1));
    return begins_with(*buffer, prefix, prefix_length, extra);
}

int decompress_startswith(Compression compression, const void *source, uint64_t source_size, void **buffer,
                          const void *prefix, size_t prefix_length, uint8_t extra) {
    switch (compression) {
    case COMPRESSION_XZ:
        return decompress_startswith_xz(source, source_size, buffer, prefix, prefix_length, extra);
    case COMPRESSION_LZ4:
        return decompress_startswith_lz4(source, source_size, buffer, prefix, prefix_length, extra);
    case COMPRESSION_ZSTD:
        return decompress_startswith_zstd(source, source_size, buffer, prefix, prefix_length, extra);
    // Other values give -EBADMSG here, but -EPROTONOSUPPORT in decompress_blob().
    default:
        return -EBADMSG;
    }
}
