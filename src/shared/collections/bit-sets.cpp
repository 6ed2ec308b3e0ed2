/*
 * Two kinds of sets of small numbers: a bitmap of 64-bit words, and a set of CPUs in the layout of
 * the system's cpu_set_t macros. Both grow on demand, zero what they add and refuse numbers above
 * a fixed limit. CPU sets can also be written as text, turned into bytes for the bus and back, and
 * parsed from settings, where a new list may extend or reset an older one. The parsers build a set
 * of their own and hand it over only on success. The last function asks the kernel how many CPUs
 * the calling thread may use.
 */
#include "shared/collections/bit-sets.h"

#include "basic/log/log-records.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <bit>
#include <limits.h>
#include <stdio.h>
#include <string.h>

constexpr unsigned WORD_BITS = 64;
// The highest bit allowed, not a count. It limits a bitmap to 65536 / 64 = 1024 words, or 8 KiB.
constexpr unsigned BITMAP_MAX = 0xffff;
// Also inclusive: 8192 CPUs fit in 1024 bytes.
constexpr unsigned CPU_MAX = 8191;

// Bit 70 lies in word 70 / 64 = 1 and has the mask 1 << 6 there.
static uint64_t mask_of(unsigned bit) { return uint64_t(1) << bit % WORD_BITS; }

Bitmap *bitmap_new(void) { return allocate_zeroed<Bitmap>(); }

Bitmap *bitmap_copy(const Bitmap *bitmap) {
    check(bitmap);
    Owned<Bitmap, bitmap_free> copy(bitmap_new());
    if (!copy)
        return nullptr;
    // An empty bitmap has no words to duplicate, and its copy stays without them.
    if (bitmap->n_words > 0) {
        copy->words = static_cast<uint64_t *>(memdup(bitmap->words, bitmap->n_words * sizeof(uint64_t)));
        if (!copy->words)
            return nullptr;
        copy->n_words = bitmap->n_words;
    }
    return copy.release();
}

// Accepts NULL, and returns NULL so that the caller can clear its pointer in the same statement.
Bitmap *bitmap_free(Bitmap *bitmap) {
    bitmap_clear(bitmap);
    free(bitmap);
    return nullptr;
}

int bitmap_ensure_allocated(Bitmap **bitmap) {
    check(bitmap);
    if (!*bitmap)
        *bitmap = bitmap_new();
    return *bitmap ? 0 : -ENOMEM;
}

int bitmap_set(Bitmap *bitmap, unsigned bit) {
    check(bitmap);
    if (bit > BITMAP_MAX)
        return -ERANGE;
    const size_t word = bit / WORD_BITS;
    if (word >= bitmap->n_words) {
        if (!greedy_realloc(bitmap->words, word + 1))
            return -ENOMEM;
        // Words that were added must start as zero, or bits nobody set would show up. Setting bit
        // 130 in an empty bitmap makes three words, of which the first two stay zero.
        memset(bitmap->words + bitmap->n_words, 0, (word + 1 - bitmap->n_words) * sizeof(uint64_t));
        bitmap->n_words = word + 1;
    }
    bitmap->words[word] |= mask_of(bit);
    return 0;
}

// Never shrinks the bitmap, so zero words can remain at its end; bitmap_equal() allows for them.
void bitmap_unset(Bitmap *bitmap, unsigned bit) {
    if (bitmap_isset(bitmap, bit))
        bitmap->words[bit / WORD_BITS] &= ~mask_of(bit);
}

// Bits beyond the last word, and those of a missing bitmap, count as not set.
bool bitmap_isset(const Bitmap *bitmap, unsigned bit) {
    return bitmap && bit / WORD_BITS < bitmap->n_words && bitmap->words[bit / WORD_BITS] & mask_of(bit);
}

bool bitmap_isclear(const Bitmap *bitmap) {
    return !bitmap || memeqbyte(0, bitmap->words, bitmap->n_words * sizeof(uint64_t));
}

void bitmap_clear(Bitmap *bitmap) {
    if (bitmap) {
        free(bitmap->words);
        *bitmap = {};
    }
}

// The caller starts with *at = 0 and passes it back unchanged. With bits 3 and 70 set, the first
// call gives 3 and leaves 4; the second finds nothing more in word 0, gives 64 + 6 = 70 and leaves
// 71; the third returns false and leaves UINT_MAX, after which every call returns false.
bool bitmap_iterate(const Bitmap *bitmap, unsigned *at, unsigned *ret) {
    check(at);
    check(ret);
    if (!bitmap || *at == UINT_MAX)
        return false;
    uint64_t mask = ~uint64_t(0) << *at % WORD_BITS; // of the first word only the bits from here on
    for (size_t word = *at / WORD_BITS; word < bitmap->n_words; word++, mask = ~uint64_t(0))
        if (const uint64_t bits = bitmap->words[word] & mask) {
            *ret = word * WORD_BITS + std::countr_zero(bits);
            *at = *ret + 1;
            return true;
        }
    *at = UINT_MAX;
    return false;
}

bool bitmap_equal(const Bitmap *a, const Bitmap *b) {
    if (a == b)
        return true;
    // NULL equals only NULL, not an allocated bitmap without bits.
    if (!a || !b)
        return false;
    const Bitmap *longer = a->n_words > b->n_words ? a : b;
    const size_t n_common = longer == a ? b->n_words : a->n_words;
    // The shared words must match and the surplus ones be zero, so a bitmap that once held bit 100
    // can still equal one of a single word. memcmp() is skipped for no shared words, when a
    // pointer may be NULL.
    return (n_common == 0 || memcmp(a->words, b->words, n_common * sizeof(uint64_t)) == 0) &&
           memeqbyte(0, longer->words + n_common, (longer->n_words - n_common) * sizeof(uint64_t));
}

// allocated counts bytes, which is what the _S macros expect, so capacity() multiplies by 8 to get
// CPUs.
static bool contains(const CPUSet *set, size_t cpu) { return CPU_ISSET_S(cpu, set->allocated, set->set); }
static size_t capacity(const CPUSet *set) { return set->allocated * CHAR_BIT; }

void cpu_set_reset(CPUSet *set) {
    check(set);
    // Storage and size go together: either both are there or neither is.
    check((set->allocated > 0) == (set->set != nullptr));
    free(set->set);
    *set = {};
}

int cpu_set_realloc(CPUSet *set, unsigned n_cpus) {
    check(set);
    // The size is rounded up to whole longs, so with 64-bit longs a request for one CPU makes room
    // for 64. The set only grows; a smaller request changes nothing.
    const size_t size = CPU_ALLOC_SIZE(size_t(n_cpus));
    if (size <= set->allocated)
        return 0;
    auto *grown = static_cast<cpu_set_t *>(realloc(set->set, size));
    if (!grown)
        return -ENOMEM;
    // realloc() leaves the added bytes undefined, and they would read as random CPUs.
    memset(reinterpret_cast<uint8_t *>(grown) + set->allocated, 0, size - set->allocated);
    *set = {grown, size};
    return 0;
}

int cpu_set_add(CPUSet *set, unsigned cpu) {
    if (cpu > CPU_MAX)
        return -ERANGE;
    // The index becomes a count: CPU 64 needs room for 65.
    TRY(cpu_set_realloc(set, cpu + 1));
    CPU_SET_S(cpu, set->allocated, set->set);
    return 0;
}

int cpu_set_add_all(CPUSet *target, const CPUSet *source) {
    check(target);
    check(source);
    // Begins with the highest CPU, so the target grows at most once. If that first step fails, the
    // target keeps its old contents; after it, the others have room.
    for (size_t cpu = capacity(source); cpu-- > 0;)
        if (contains(source, cpu))
            TRY(cpu_set_add(target, cpu));
    return 1;
}

// Whether neighbours are joined: CPUs 0, 1, 2 and 5 become "0 1 2 5" or "0-2 5".
enum class Runs { Apart, Joined };

static char *write_numbers(const CPUSet *set, Runs runs) {
    check(set);
    const size_t n_cpus = set->set ? CPU_COUNT_S(set->allocated, set->set) : 0;
    // Eleven characters for each CPU hold a separator and ten digits. A range prints only its
    // first and last number, which are two different CPUs, so it never needs more than that.
    char *text = allocate<char>(n_cpus * (strlen("-4294967295")) + 1), *end = text;
    if (!text)
        return nullptr;
    *text = 0;
    for (size_t cpu = 0; cpu < capacity(set); cpu++) {
        if (!contains(set, cpu))
            continue;
        end += sprintf(end, "%s%zu", end == text ? "" : " ", cpu);
        const size_t first = cpu;
        while (runs == Runs::Joined && cpu + 1 < capacity(set) && contains(set, cpu + 1))
            cpu++;
        if (cpu > first)
            end += sprintf(end, "-%zu", cpu);
    }
    return text;
}

char *cpu_set_to_string(const CPUSet *set) { return write_numbers(set, Runs::Apart); }
char *cpu_set_to_range_string(const CPUSet *set) { return write_numbers(set, Runs::Joined); }

// On success the caller owns the copy. Its size is that of the allocation, so zero bytes may
// follow the highest CPU.
int cpu_set_to_dbus(const CPUSet *set, uint8_t **ret, size_t *ret_size) {
    check(set);
    check(ret);
    check(ret_size);
    // Words in little-endian order are the same bits as bytes in ascending order.
    auto *bits = static_cast<uint8_t *>(memdup(set->set, set->allocated));
    if (!bits)
        return -ENOMEM;
    *ret = bits;
    *ret_size = set->allocated;
    return 0;
}

int cpu_set_from_dbus(const uint8_t *bits, size_t size, CPUSet *ret) {
    check(bits || size == 0);
    check(ret);
    CPUSet set = {};
    // Bit 0 of byte 0 is CPU 0, so the bytes 0x05, 0x01 mean CPUs 0, 2 and 8. An array longer than
    // the limit is accepted as long as the bits above it are zero. *ret is written only on
    // success.
    for (size_t cpu = size * CHAR_BIT; cpu-- > 0;)
        if (bits[cpu / CHAR_BIT] & 1u << cpu % CHAR_BIT)
            if (const int r = cpu > CPU_MAX ? -ERANGE : cpu_set_add(&set, cpu); r < 0) {
                cpu_set_reset(&set);
                return r;
            }
    *ret = set;
    return 0;
}

// From the top, so that a number out of range ends the matter at once and the set grows once.
static int add_range(CPUSet *set, unsigned lower, unsigned upper, unsigned *ret_failed) {
    // Needs lower <= upper. The end is tested after the work, because with lower = 0 a condition
    // such as cpu >= lower would always hold and the unsigned counter would wrap. For "0-9000" the
    // first number tried, 9000, is refused before the set changes.
    for (unsigned cpu = upper;; cpu--) {
        *ret_failed = cpu;
        TRY(cpu_set_add(set, cpu));
        if (cpu == lower)
            return 0;
    }
}

int parse_cpu_set_full(const char *text, CPUSet *ret, bool warn, const char *unit, const char *filename,
                       unsigned line, const char *setting) {
    check(text);
    check(ret);
    CPUSet set = {};
    // Frees the partly built set on each early return; it's dismissed once *ret owns the storage.
    OnExit reset([&] { cpu_set_reset(&set); });

    for (const char *cursor = text;;) {
        OwnedString word;
        int r = extract_first_word(&cursor, Out(word), WHITESPACE ",", EXTRACT_UNQUOTE);
        if (r == -ENOMEM)
            return warn ? log_oom() : r;
        if (r < 0) {
            if (warn)
                log_syntax(unit, LOG_ERR, filename, line, r, "Invalid value for %s: %s", setting, text);
            return r;
        }
        // No words are left. A text without any gives a set with no storage, which
        // parse_cpu_set_extend() takes as a request to reset.
        if (r == 0)
            break;

        unsigned lower, upper, failed;
        r = parse_range(word.get(), &lower, &upper);
        if (r < 0) {
            if (warn)
                log_syntax(unit, LOG_ERR, filename, line, r, "Failed to parse CPU affinity '%s'", word.get());
            return r;
        }
        // A reversed range such as "3-1" is skipped with a warning, and the words after it still
        // count.
        if (lower > upper) {
            if (warn)
                log_syntax(unit, LOG_WARNING, filename, line, 0, "Range '%s' is invalid, %u > %u, ignoring.",
                           word.get(), lower, upper);
            TRY(cpu_set_realloc(&set, 1)); // an empty set isn't the same as none
            continue;
        }
        r = add_range(&set, lower, upper, &failed);
        if (r < 0) {
            if (warn)
                log_syntax(unit, LOG_ERR, filename, line, r, "Cannot add CPU %u to set: %m", failed);
            return r;
        }
    }
    *ret = set;
    reset.dismiss();
    return 0;
}

int parse_cpu_set(const char *text, CPUSet *ret) {
    return parse_cpu_set_full(text, ret, false, nullptr, nullptr, 0, nullptr);
}

// Returns 0 when the text named nothing and the old set was emptied, 1 when the old set was
// extended or replaced. A failure to parse leaves the old set as it was.
int parse_cpu_set_extend(const char *text, CPUSet *old, bool, const char *unit, const char *filename,
                         unsigned line, const char *setting) {
    check(old);
    CPUSet set = {};
    OnExit reset([&] { cpu_set_reset(&set); });
    TRY(parse_cpu_set_full(text, &set, true, unit, filename, line, setting));
    if (!set.set) {
        cpu_set_reset(old);
        return 0;
    }
    // When merging, the new set stays ours and the guard frees it. Otherwise its storage moves to
    // the old set, and the guard must be dismissed.
    if (old->set)
        return cpu_set_add_all(old, &set);
    *old = set;
    reset.dismiss();
    return 1;
}

// The kernel refuses a mask smaller than its own with EINVAL, so the size doubles until it fits.
// The last attempt would be for 16 * 2^59 = 2^63 CPUs, which a 64-bit size_t still holds.
int cpus_in_affinity_mask(void) {
    size_t n_cpus = 16;
    for (int attempt = 0; attempt < 60; attempt++, n_cpus *= 2) {
        const size_t size = CPU_ALLOC_SIZE(n_cpus);
        const OwnedBlock<cpu_set_t> mask(static_cast<cpu_set_t *>(calloc(1, size)));
        if (!mask)
            return -ENOMEM;
        if (sched_getaffinity(0, size, mask.get()) >= 0) {
            const int n = CPU_COUNT_S(size, mask.get());
            return n > 0 ? n : -EINVAL;
        }
        if (errno != EINVAL)
            return -errno;
    }
    return -ENOMEM;
}
