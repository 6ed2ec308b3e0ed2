#pragma once
// State that one program hands to the next as text: lines of the form KEY=VALUE, in blocks that an empty line
// ends. Descriptors travel beside the text in a set, and their numbers stand in it.
#include "basic/files/line-reading.h"
#include "basic/process/process-reference.h"
#include "basic/text/string-vector.h"
#include "basic/time/rate-limit.h"
#include "basic/time/time-units.h"
#include "fundamental/api.h"

#include <stddef.h>
#include <stdio.h>

struct FDSet;
struct Set;

CV_API_BEGIN
// 1: a line was written, 0: there is nothing to write. A failure writes nothing; errors of the stream itself
// show when it is flushed. Values that aren't escaped have to be one line.
int serialize_item(FILE *f, const char *key, const char *value);
int serialize_item_escaped(FILE *f, const char *key, const char *value);
int serialize_item_format(FILE *f, const char *key, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
int serialize_item_hexmem(FILE *f, const char *key, const void *bytes, size_t length);
int serialize_item_base64mem(FILE *f, const char *key, const void *bytes, size_t length);
int serialize_bool_elide(FILE *f, const char *key, bool value); // only true is written
int serialize_usec(FILE *f, const char *key, usec_t time);
int serialize_dual_timestamp(FILE *f, const char *name, const dual_timestamp *ts);
int serialize_ratelimit(FILE *f, const char *key, const RateLimit *limit);
// A line for each text. The first goes on after a failure and returns it at the end.
int serialize_strv(FILE *f, const char *key, strv_view texts);
int serialize_string_set(FILE *f, const char *key, const Set *texts);
// Duplicates go into the set; the caller keeps its own descriptors.
int serialize_fd(FILE *f, FDSet *fds, const char *key, int fd);
int serialize_fd_many(FILE *f, FDSet *fds, const char *key, const int fd_array[], size_t n_fd_array);
int serialize_pidref(FILE *f, FDSet *fds, const char *key, const PidRef *ref);

// 1 with a line, 0 at the end of a block.
int deserialize_read_line(FILE *f, char **ret);
int deserialize_usec(const char *value, usec_t *ret);
int deserialize_dual_timestamp(const char *value, dual_timestamp *ret);
// The count of events goes on only when the limit is still the same.
void deserialize_ratelimit(RateLimit *limit, const char *name, const char *value);
int deserialize_strv(const char *value, strv *texts); // appends
int deserialize_environment(const char *value, strv *environment);
// What these give belongs to the caller and has left the set.
int deserialize_fd(FDSet *fds, const char *value);
int deserialize_fd_many(FDSet *fds, const char *value, size_t n, int *ret);
int deserialize_pidref(FDSet *fds, const char *value, PidRef *ret);

// A file without a place in the file system. The name shows up in /proc.
int open_serialization_fd(const char *ident);
int open_serialization_file(const char *ident, FILE **ret);
CV_API_END
