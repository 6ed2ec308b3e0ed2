#pragma once
// The states of the compression libraries, released on every way out.
#include "fundamental/ownership.h"

#include <lz4frame.h>
#include <lzma.h>
#include <zstd.h>

struct XzCoder : lzma_stream {
    XzCoder() : lzma_stream{} {}
    XzCoder(const XzCoder &) = delete;
    ~XzCoder() { lzma_end(this); }
};

using Lz4Compressor = Owned<LZ4F_cctx, LZ4F_freeCompressionContext>;
using Lz4Decompressor = Owned<LZ4F_dctx, LZ4F_freeDecompressionContext>;
using ZstdCompressor = Owned<ZSTD_CCtx, ZSTD_freeCCtx>;
using ZstdDecompressor = Owned<ZSTD_DCtx, ZSTD_freeDCtx>;

// The errno value, negative, of a failed call of the library.
int zstd_ret_to_errno(size_t result);
