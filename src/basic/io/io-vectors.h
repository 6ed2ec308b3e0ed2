#pragma once
// Scatter-gather vectors: records built field by field, and partial writes that go on where they stopped.
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <string.h>
#include <sys/uio.h>

constexpr size_t IOVW_MAX = 1024; // entries that the kernel takes in one call

// A growable vector. Who owns the bases is decided when it is released.
struct iovec_wrapper {
    struct iovec *iovec;
    size_t count;
};

// Names existing memory as one vector; nothing is copied.
inline struct iovec iovec_of(const void *data, size_t size) { return {const_cast<void *>(data), size}; }
inline struct iovec iovec_of(const char *text) { return iovec_of(text, strlen(text)); }

CV_API_BEGIN
size_t iovec_total_size(const struct iovec *vectors, size_t count);

// Moves past bytes that are already transferred. True when nothing is left.
bool iovec_increment(struct iovec *vectors, size_t count, size_t done);

// Appends field and value as one new string, which the caller frees. NULL when out of memory.
char *set_iovec_string_field(struct iovec *vectors, size_t *count, const char *field, const char *value);
char *set_iovec_string_field_free(struct iovec *vectors, size_t *count, const char *field, char *value);

void iovec_done(struct iovec *vector);
void iovec_array_free(struct iovec *vectors, size_t count);

iovec_wrapper *iovw_new(void);
iovec_wrapper *iovw_free(iovec_wrapper *vectors);      // leaves the bases alone
iovec_wrapper *iovw_free_free(iovec_wrapper *vectors); // frees the bases as well
void iovw_free_contents(iovec_wrapper *vectors, bool free_bases);

// 0, -ENOMEM, or -E2BIG when the vector is full.
int iovw_put(iovec_wrapper *vectors, void *data, size_t size);
int iovw_put_string_field(iovec_wrapper *vectors, const char *field, const char *value);
int iovw_put_string_field_free(iovec_wrapper *vectors, const char *field, char *value);
int iovw_append(iovec_wrapper *target, const iovec_wrapper *source);

void iovw_rebase(iovec_wrapper *vectors, char *old_start, char *new_start);
size_t iovw_size(const iovec_wrapper *vectors);
CV_API_END

using OwnedVectors = Owned<iovec_wrapper, iovw_free>;
using OwnedVectorsAndData = Owned<iovec_wrapper, iovw_free_free>;
