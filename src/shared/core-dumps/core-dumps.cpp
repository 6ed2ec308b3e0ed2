/*
 * Parses and sets which kinds of memory the kernel dumps, turns dumps off for the whole machine,
 * and takes a process's identity from its auxiliary vector. coredump_filter_mask_from_string()
 * builds a mask word by word, and set_coredump_filter() applies such a mask to the calling
 * process. parse_auxv() stands by itself and works on bytes that its caller has read.
 */
#include "shared/core-dumps/core-dumps.h"

#include "basic/files/file-writing.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/system/virtualization.h"
#include "basic/text/word-split.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <elf.h>

static constexpr NameTable<CoredumpFilter, _COREDUMP_FILTER_MAX> coredump_filters{{
    {COREDUMP_FILTER_PRIVATE_ANONYMOUS, "private-anonymous"},
    {COREDUMP_FILTER_SHARED_ANONYMOUS, "shared-anonymous"},
    {COREDUMP_FILTER_PRIVATE_FILE_BACKED, "private-file-backed"},
    {COREDUMP_FILTER_SHARED_FILE_BACKED, "shared-file-backed"},
    {COREDUMP_FILTER_ELF_HEADERS, "elf-headers"},
    {COREDUMP_FILTER_PRIVATE_HUGE, "private-huge"},
    {COREDUMP_FILTER_SHARED_HUGE, "shared-huge"},
    {COREDUMP_FILTER_PRIVATE_DAX, "private-dax"},
    {COREDUMP_FILTER_SHARED_DAX, "shared-dax"},
}};
DEFINE_NAMES(coredump_filter, CoredumpFilter, coredump_filters);

// Names are tried before numbers: "elf-headers" is bit 4 and gives 0x10. What is no name is read
// as hexadecimal, so "33" means 0x33.
static int mask_from_word(const char *word, uint64_t *ret) {
    const CoredumpFilter filter = coredump_filter_from_string(word);
    if (filter >= 0)
        *ret = uint64_t(1) << filter;
    else if (streq(word, "default"))
        *ret = COREDUMP_FILTER_MASK_DEFAULT;
    else
        return safe_atollu_full(word, 16, ret);
    return 0;
}

int coredump_filter_mask_from_string(const char *s, uint64_t *ret) {
    check(s);
    check(ret);
    // Words add up: "private-anonymous elf-headers" gives 0x11. An empty string gives 0. An
    // invalid word fails the call even after "all", and *ret is then not written.
    uint64_t mask = 0;
    for (;;) {
        OwnedString word;
        if (TRY(extract_first_word(&s, Out(word))) == 0)
            break;
        if (streq(word.get(), "all")) {
            mask = COREDUMP_FILTER_MASK_ALL;
            continue;
        }
        uint64_t more;
        TRY(mask_from_word(word.get(), &more));
        mask |= more;
    }
    *ret = mask;
    return 0;
}

int set_coredump_filter(uint64_t mask) {
    return write_string_filef("/proc/self/coredump_filter",
                              WRITE_STRING_FILE_UNBUFFERED | WRITE_STRING_FILE_VERIFY_ON_FAILURE, "0x%lx",
                              mask);
}

int disable_coredumps(void) {
    // A negative result, when the detection failed, counts as no container.
    if (detect_container() > 0)
        return 1;
    // The leading bar makes the kernel pipe each dump into the program, which discards it.
    const int r =
        write_string_file("/proc/sys/kernel/core_pattern", "|/bin/false", WRITE_STRING_FILE_UNBUFFERED);
    return r < 0 ? log_debug_errno(r, "Failed to turn off coredumps, ignoring: %m") : 0;
}

// Copies the pair: a vector that was read from elsewhere may lie anywhere.
template <typename Word>
static void read_pair(const void *auxv, size_t index, uint64_t *ret_type, uint64_t *ret_value) {
    Word pair[2];
    memcpy(pair, static_cast<const uint8_t *>(auxv) + index * sizeof(pair), sizeof(pair));
    *ret_type = pair[0];
    *ret_value = pair[1];
}

int parse_auxv(int log_level, uint8_t elf_class, const void *auxv, size_t size_bytes, int *ret_at_secure,
               uid_t *ret_uid, uid_t *ret_euid, gid_t *ret_gid, gid_t *ret_egid) {
    check(auxv || size_bytes == 0);
    if (elf_class != ELFCLASS64 && elf_class != ELFCLASS32)
        return log_full_errno(log_level, synthetic_errno(EPROTONOSUPPORT), "Unknown ELF class %d.",
                              elf_class);
    // A pair takes 16 bytes or 8, by the class of the dumped process and not by ours.
    const size_t pair_size = elf_class == ELFCLASS64 ? 2 * sizeof(uint64_t) : 2 * sizeof(uint32_t);
    if (size_bytes % pair_size != 0)
        return log_full_errno(log_level, synthetic_errno(EIO), "Incomplete auxv structure (%zu bytes).",
                              size_bytes);

    const auto read = elf_class == ELFCLASS64 ? read_pair<uint64_t> : read_pair<uint32_t>;
    // AT_IGNORE lets the loop begin, and makes an empty vector end in ENODATA below.
    uint64_t type = AT_IGNORE, value = 0;
    // Results are written as their entries turn up. An entry that doesn't occur leaves the
    // caller's value as it was, and an error at the end doesn't undo what was written before.
    for (size_t i = 0; i < size_bytes / pair_size && type != AT_NULL; i++) {
        read(auxv, i, &type, &value);
        switch (type) {
        case AT_UID:
            *ret_uid = static_cast<uid_t>(value);
            break;
        case AT_EUID:
            *ret_euid = static_cast<uid_t>(value);
            break;
        case AT_GID:
            *ret_gid = static_cast<gid_t>(value);
            break;
        case AT_EGID:
            *ret_egid = static_cast<gid_t>(value);
            break;
        case AT_SECURE:
            *ret_at_secure = value != 0;
            break;
        }
    }
    // Running out of pairs also ends the loop, so the last type tells whether the vector was
    // complete.
    if (type == AT_NULL && value == 0)
        return 0;
    return log_full_errno(log_level, synthetic_errno(ENODATA),
                          "AT_NULL terminator not found, cannot parse auxv structure.");
}
