/*
 * Collects what is written to a stdio stream in memory. memstream_init() ties the stream to the
 * buffer and size in the object, memstream_finalize() flushes and closes it and passes the buffer
 * on, and memstream_done() disposes of whatever the object still holds, so it can follow either of
 * them.
 */
#include "basic/text/text-stream.h"

#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

FILE *memstream_init(MemStream *stream) {
    check(stream);
    check(!stream->f);
    return stream->f = open_memstream_unlocked(&stream->buf, &stream->sz);
}

int memstream_finalize(MemStream *stream, char **ret, size_t *ret_size) {
    check(stream && stream->f);
    check(ret);

    // If the flush fails, stream and buffer stay in the object for memstream_done().
    TRY(fflush_and_check(stream->f));
    stream->f = safe_fclose(stream->f);
    if (!stream->buf)
        return -ENOMEM;
    if (ret_size)
        *ret_size = stream->sz; // the C library has put a NUL behind the text
    *ret = stream->buf;
    // The buffer belongs to the caller now; memstream_done() must not free it again.
    stream->buf = nullptr;
    stream->sz = 0;
    return 0;
}

void memstream_done(MemStream *stream) {
    check(stream);
    stream->f = safe_fclose(stream->f);
    free(stream->buf);
    stream->buf = nullptr;
    stream->sz = 0;
}

int memstream_dump_internal(int level, int error, const char *file, int line, const char *func,
                            MemStream *stream) {
    check(stream);
    OwnedString text;
    const int r = memstream_finalize(stream, Out(text), nullptr);
    if (r < 0)
        return log_full_errno(level, r, "Failed to flush memstream: %m: %m");
    return log_dump_internal(level, error, file, line, func, text.get());
}
