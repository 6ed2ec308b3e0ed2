#pragma once
// What the kernel puts into core dumps, and who a dumped process was.
#include "basic/text/name-table.h"
#include "fundamental/api.h"

#include <errno.h>
#include <stddef.h>
#include <stdint.h>
#include <sys/types.h>

// Bits of a filter: kinds of memory that are dumped.
enum CoredumpFilter : int {
    COREDUMP_FILTER_PRIVATE_ANONYMOUS,
    COREDUMP_FILTER_SHARED_ANONYMOUS,
    COREDUMP_FILTER_PRIVATE_FILE_BACKED,
    COREDUMP_FILTER_SHARED_FILE_BACKED,
    COREDUMP_FILTER_ELF_HEADERS,
    COREDUMP_FILTER_PRIVATE_HUGE,
    COREDUMP_FILTER_SHARED_HUGE,
    COREDUMP_FILTER_PRIVATE_DAX,
    COREDUMP_FILTER_SHARED_DAX,
    _COREDUMP_FILTER_MAX,
    _COREDUMP_FILTER_INVALID = -EINVAL,
};

constexpr uint64_t COREDUMP_FILTER_MASK_DEFAULT = 0x33;
constexpr uint64_t COREDUMP_FILTER_MASK_ALL = 0xffffffff;

CV_API_BEGIN
DECLARE_NAMES(coredump_filter, CoredumpFilter);
// Names, "default", "all" and hexadecimal numbers, with blanks between.
int coredump_filter_mask_from_string(const char *s, uint64_t *ret);
int set_coredump_filter(uint64_t mask);
// For the whole machine; 1 in a container, which leaves them alone.
int disable_coredumps(void);

// The identity in the auxiliary vector of a process, whose words may be shorter than ours.
int parse_auxv(int log_level, uint8_t elf_class, const void *auxv, size_t size_bytes, int *ret_at_secure,
               uid_t *ret_uid, uid_t *ret_euid, gid_t *ret_gid, gid_t *ret_egid);
CV_API_END
