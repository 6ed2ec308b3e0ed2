#pragma once
// Bob Jenkins' lookup3 hashes, by which older journal files find their objects. The functions on words count
// those, the others bytes.
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>

CV_API_BEGIN
uint32_t jenkins_hashword(const uint32_t *k, size_t length, uint32_t initval);
void jenkins_hashword2(const uint32_t *k, size_t length, uint32_t *pc, uint32_t *pb);
uint32_t jenkins_hashlittle(const void *key, size_t length, uint32_t initval);
void jenkins_hashlittle2(const void *key, size_t length, uint32_t *pc, uint32_t *pb);
uint32_t jenkins_hashbig(const void *key, size_t length, uint32_t initval);
CV_API_END

inline uint64_t jenkins_hash64(const void *data, size_t length) {
    uint32_t high = 0, low = 0;
    jenkins_hashlittle2(data, length, &high, &low);
    return static_cast<uint64_t>(high) << 32 | low;
}
