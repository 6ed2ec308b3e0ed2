#pragma once
// Parts of files that are mapped into memory in windows, which neighbouring requests share. Each category
// keeps its latest window, so that what it gave out lasts until its next request. A file that shrinks or
// fails under a mapping makes its requests fail with -EIO from then on, once the program has called
// sigbus_install().
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <errno.h>
#include <stddef.h>
#include <stdint.h>
#include <sys/stat.h>

struct MMapCache;
struct MMapFileDescriptor;

enum MMapCacheCategory : int { // those from 1 to 7 belong to the types of objects
    MMAP_CACHE_CATEGORY_ANY = 0,
    MMAP_CACHE_CATEGORY_HEADER = 8,
    MMAP_CACHE_CATEGORY_PIN = 9,
    _MMAP_CACHE_CATEGORY_MAX,
    _MMAP_CACHE_CATEGORY_INVALID = -EINVAL,
};

CV_API_BEGIN
MMapCache *mmap_cache_new(void);
MMapCache *mmap_cache_ref(MMapCache *m);
MMapCache *mmap_cache_unref(MMapCache *m);
void mmap_cache_stats_log_debug(MMapCache *m);

// 1: the file is new, 0: it was there with the same protection, -EEXIST: with another one.
int mmap_cache_add_fd(MMapCache *m, int fd, int prot, MMapFileDescriptor **ret);
MMapFileDescriptor *mmap_cache_fd_free(MMapFileDescriptor *f); // the descriptor stays open
MMapCache *mmap_cache_fd_cache(MMapFileDescriptor *f);

// The status is the file's as last seen, beyond whose size nothing is mapped: -EADDRNOTAVAIL.
int mmap_cache_fd_get(MMapFileDescriptor *f, MMapCacheCategory category, bool keep_always, uint64_t offset,
                      size_t size, const struct stat *status, void **ret);
// Keeps what the category gave out until the next pin. 0: it stays in any case.
int mmap_cache_fd_pin(MMapFileDescriptor *f, MMapCacheCategory category, void *address, size_t size);
bool mmap_cache_fd_got_sigbus(MMapFileDescriptor *f);
CV_API_END

// How much more than was asked for is there behind the offset that the category gave out last.
uint64_t mmap_cache_fd_room(const MMapFileDescriptor *f, MMapCacheCategory category, uint64_t offset,
                            const struct stat *status);

using OwnedMMapCache = Owned<MMapCache, mmap_cache_unref>;
