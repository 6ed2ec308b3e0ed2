#pragma once
// A stream that writes into memory and hands its text over at the end.
#include "fundamental/api.h"

#include <stddef.h>
#include <stdio.h>

struct MemStream;

CV_API_BEGIN
FILE *memstream_init(MemStream *stream);
// Closes the stream and hands over its text, whose size doesn't count the NUL behind it.
int memstream_finalize(MemStream *stream, char **ret, size_t *ret_size);
void memstream_done(MemStream *stream);
int memstream_dump_internal(int level, int error, const char *file, int line, const char *func,
                            MemStream *stream);
CV_API_END

// MemStream m; FILE *f = memstream_init(&m); … return memstream_finalize(&m, ret, nullptr);
struct MemStream {
    FILE *f = nullptr;
    char *buf = nullptr;
    size_t sz = 0;

    MemStream() = default;
    MemStream(const MemStream &) = delete;
    ~MemStream() { memstream_done(this); }
};

// Logs the text line by line.
#define memstream_dump(level, stream) memstream_dump_internal(level, 0, __FILE__, __LINE__, __func__, stream)
