#pragma once
// The kernel command line: keys with "-" and "_" alike, some of them only for the initial RAM disk ("rd.").
// What the boot loader keeps in the firmware is asked as well, and gives way to the command line.
#include "fundamental/api.h"
#include "fundamental/flags.h"

enum ProcCmdlineFlags : unsigned {
    PROC_CMDLINE_STRIP_RD_PREFIX = 1u << 0,    // in the initial RAM disk "rd.key" is "key"
    PROC_CMDLINE_VALUE_OPTIONAL = 1u << 1,     // a key without "=" counts, too
    PROC_CMDLINE_RD_STRICT = 1u << 2,          // in the initial RAM disk only "rd." keys count
    PROC_CMDLINE_IGNORE_EFI_OPTIONS = 1u << 3, // leave out what the boot loader keeps in the firmware
    PROC_CMDLINE_TRUE_WHEN_MISSING = 1u << 4,
};
CV_FLAGS(ProcCmdlineFlags);

// Gets NULL for a key without "=". A negative result ends the parsing.
typedef int (*proc_cmdline_parse_t)(const char *key, const char *value, void *userdata);

CV_API_BEGIN
int proc_cmdline(char **ret);
int proc_cmdline_strv(char ***ret);
int proc_cmdline_parse(proc_cmdline_parse_t parse, void *userdata, ProcCmdlineFlags flags);
// 1 when the key is there, 0 when it isn't. Without ret only a key without a value counts.
int proc_cmdline_get_key(const char *key, ProcCmdlineFlags flags, char **ret);
int proc_cmdline_get_bool(const char *key, ProcCmdlineFlags flags, bool *ret);
// Pairs of a key and where its value goes, ended by NULL. The result is the number of words that matched.
int proc_cmdline_get_key_many_internal(unsigned flags, ...);

bool proc_cmdline_key_streq(const char *a, const char *b);
// The position behind the prefix, or NULL.
const char *proc_cmdline_key_startswith(const char *text, const char *prefix);
// The words that aren't options of process 1.
int proc_cmdline_filter_pid1_args(char **argv, char ***ret);
// UINT_MAX for a dimension that isn't set.
int proc_cmdline_tty_size(const char *tty, unsigned *ret_rows, unsigned *ret_columns);
CV_API_END

// proc_cmdline_get_key_many(flags, "corvane.unit", Out(unit), "corvane.mask", Out(mask))
template <typename... Pairs> int proc_cmdline_get_key_many(ProcCmdlineFlags flags, Pairs... pairs) {
    static_assert(sizeof...(pairs) % 2 == 0);
    return proc_cmdline_get_key_many_internal(flags, pairs..., nullptr);
}
