#pragma once
// Compresses and unpacks data with XZ, LZ4 and zstd: blobs in memory, such as the fields of journal files,
// and whole streams between descriptors. What is unpacked may come from strangers.
#include "basic/text/name-table.h"
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>

enum Compression : int {
    COMPRESSION_NONE,
    COMPRESSION_XZ,
    COMPRESSION_LZ4,
    COMPRESSION_ZSTD,
    _COMPRESSION_MAX,
    _COMPRESSION_INVALID = -EINVAL,
};

CV_API_BEGIN
DECLARE_NAMES(compression, Compression);
bool compression_supported(Compression compression);

// -ENOBUFS when the result doesn't fit: with a capacity below the source's size, only what shrinks succeeds.
int compress_blob_xz(const void *source, uint64_t source_size, void *target, size_t capacity,
                     size_t *ret_size);
int compress_blob_lz4(const void *source, uint64_t source_size, void *target, size_t capacity,
                      size_t *ret_size);
int compress_blob_zstd(const void *source, uint64_t source_size, void *target, size_t capacity,
                       size_t *ret_size);

// These unpack into a heap buffer that grows and serves the next calls, too; it begins as NULL. A maximum
// above 0 asks for the head of the data only; LZ4 gives all in any case. -EFBIG: 2 GiB or more.
int decompress_blob(Compression compression, const void *source, uint64_t source_size, void **buffer,
                    size_t *ret_size, size_t max);
// The same, with -EBADMSG for damage in every format.
int decompress_payload(Compression compression, const void *source, uint64_t source_size, void **buffer,
                       size_t *ret_size);
int decompress_blob_xz(const void *source, uint64_t source_size, void **buffer, size_t *ret_size, size_t max);
int decompress_blob_lz4(const void *source, uint64_t source_size, void **buffer, size_t *ret_size,
                        size_t max);
int decompress_blob_zstd(const void *source, uint64_t source_size, void **buffer, size_t *ret_size,
                         size_t max);

// 1 when the data begins with the prefix and one more byte, 0 when not.
int decompress_startswith(Compression compression, const void *source, uint64_t source_size, void **buffer,
                          const void *prefix, size_t prefix_length, uint8_t extra);
int decompress_startswith_xz(const void *source, uint64_t source_size, void **buffer, const void *prefix,
                             size_t prefix_length, uint8_t extra);
int decompress_startswith_lz4(const void *source, uint64_t source_size, void **buffer, const void *prefix,
                              size_t prefix_length, uint8_t extra);
int decompress_startswith_zstd(const void *source, uint64_t source_size, void **buffer, const void *prefix,
                               size_t prefix_length, uint8_t extra);

// UINT64_MAX is no limit. XZ stops reading at the limit; for the others it limits the result, and -EFBIG says
// that more would follow.
int compress_stream_xz(int from_fd, int to_fd, uint64_t max_bytes, uint64_t *ret_source_size);
int compress_stream_lz4(int from_fd, int to_fd, uint64_t max_bytes, uint64_t *ret_source_size);
int compress_stream_zstd(int from_fd, int to_fd, uint64_t max_bytes, uint64_t *ret_source_size);

// The limit is that of the unpacked data: -EFBIG above it. LZ4 reads ordinary files only.
int decompress_stream(const char *filename, int from_fd, int to_fd, uint64_t max_bytes);
int decompress_stream_xz(int from_fd, int to_fd, uint64_t max_bytes);
int decompress_stream_lz4(int from_fd, int to_fd, uint64_t max_bytes);
int decompress_stream_zstd(int from_fd, int to_fd, uint64_t max_bytes);
CV_API_END
