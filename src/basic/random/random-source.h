#pragma once
// Random bytes. random_bytes() never fails or waits and serves names, identifiers and hash keys;
// secrets come from crypto_random_bytes().
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>

CV_API_BEGIN
void random_bytes(void *buffer, size_t size);
// Waits until the kernel's pool has been initialised.
int crypto_random_bytes(void *buffer, size_t size);
// Evenly distributed below max; 0: any value.
uint64_t random_u64_range(uint64_t max);

size_t random_pool_size(void); // in bytes
// Passes a seed on to the kernel. Credit: it counts as entropy. A negative descriptor stands for
// /dev/urandom.
int random_write_entropy(int fd, const void *seed, size_t size, bool credit);
CV_API_END

inline uint64_t random_u64() { return random_u64_range(0); }
