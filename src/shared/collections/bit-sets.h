#pragma once
// Sets of small numbers, and sets of processors as settings, the kernel and the bus give them.
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <sched.h>
#include <stddef.h>
#include <stdint.h>

struct Bitmap {
    uint64_t *words;
    size_t n_words;
};

struct CPUSet {
    cpu_set_t *set;
    size_t allocated; // in bytes; 0: no set at all, which isn't the same as an empty one
};

CV_API_BEGIN
Bitmap *bitmap_new(void);
Bitmap *bitmap_copy(const Bitmap *bitmap);
Bitmap *bitmap_free(Bitmap *bitmap);
int bitmap_ensure_allocated(Bitmap **bitmap);
int bitmap_set(Bitmap *bitmap, unsigned bit); // -ERANGE above 65535
void bitmap_unset(Bitmap *bitmap, unsigned bit);
bool bitmap_isset(const Bitmap *bitmap, unsigned bit);
bool bitmap_isclear(const Bitmap *bitmap);
void bitmap_clear(Bitmap *bitmap);
bool bitmap_iterate(const Bitmap *bitmap, unsigned *at, unsigned *ret);
bool bitmap_equal(const Bitmap *a, const Bitmap *b);

void cpu_set_reset(CPUSet *set);
int cpu_set_realloc(CPUSet *set, unsigned n_cpus);
int cpu_set_add(CPUSet *set, unsigned cpu); // -ERANGE above 8191
int cpu_set_add_all(CPUSet *target, const CPUSet *source);
char *cpu_set_to_string(const CPUSet *set);       // "0 1 2 8"
char *cpu_set_to_range_string(const CPUSet *set); // "0-2 8"
int cpu_set_to_dbus(const CPUSet *set, uint8_t **ret, size_t *ret_size);
int cpu_set_from_dbus(const uint8_t *bits, size_t size, CPUSet *ret);
int parse_cpu_set(const char *text, CPUSet *ret);
int parse_cpu_set_full(const char *text, CPUSet *ret, bool warn, const char *unit, const char *filename,
                       unsigned line, const char *setting);
// Adds to the set that is there; an empty text resets it.
int parse_cpu_set_extend(const char *text, CPUSet *old, bool warn, const char *unit, const char *filename,
                         unsigned line, const char *setting);
int cpus_in_affinity_mask(void);
CV_API_END

using OwnedBitmap = Owned<Bitmap, bitmap_free>;

// for (unsigned bit : each_bit(bitmap))
struct BitRange {
    struct End {};
    struct Position {
        const Bitmap *bitmap;
        unsigned at = 0, bit = 0;
        bool more = bitmap_iterate(bitmap, &at, &bit);
        unsigned operator*() const { return bit; }
        Position &operator++() { return more = bitmap_iterate(bitmap, &at, &bit), *this; }
        bool operator!=(End) const { return more; }
    };
    const Bitmap *bitmap;
    Position begin() const { return {bitmap}; }
    End end() const { return {}; }
};
inline BitRange each_bit(const Bitmap *bitmap) { return {bitmap}; }
