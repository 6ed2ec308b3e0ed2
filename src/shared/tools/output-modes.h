#pragma once
// How tools show log entries and trees of processes.
#include "basic/text/name-table.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"
#include "shared/json/json-write.h"

enum OutputMode : int {
    OUTPUT_SHORT,
    OUTPUT_SHORT_FULL,
    OUTPUT_SHORT_ISO,
    OUTPUT_SHORT_ISO_PRECISE,
    OUTPUT_SHORT_PRECISE,
    OUTPUT_SHORT_MONOTONIC,
    OUTPUT_SHORT_DELTA,
    OUTPUT_SHORT_UNIX,
    OUTPUT_VERBOSE,
    OUTPUT_EXPORT,
    OUTPUT_JSON,
    OUTPUT_JSON_PRETTY,
    OUTPUT_JSON_SSE,
    OUTPUT_JSON_SEQ,
    OUTPUT_CAT,
    OUTPUT_WITH_UNIT,
    _OUTPUT_MODE_MAX,
    _OUTPUT_MODE_INVALID = -EINVAL,
};

// The first two mean the same to log entries and to trees of processes.
enum OutputFlags : unsigned {
    OUTPUT_SHOW_ALL = 1u << 0,
    OUTPUT_NO_LIMITS = OUTPUT_SHOW_ALL, // whole values, whatever they hold
    OUTPUT_FULL_WIDTH = 1u << 1,        // cut no lines
    OUTPUT_WIDE = OUTPUT_FULL_WIDTH,
    OUTPUT_COLORS = 1u << 2,
    OUTPUT_CUTOFF_NOTICE = 1u << 3, // say when older entries are gone
    OUTPUT_WITH_CATALOG = 1u << 4,
    OUTPUT_LEADING_NEWLINE = 1u << 5, // before the first entry only
    OUTPUT_IN_UTC = 1u << 6,
    OUTPUT_HIDE_HOSTNAME = 1u << 7,
    OUTPUT_FIRST_LINE_ONLY = 1u << 8,
    OUTPUT_KERNEL_THREADS = 1u << 9,
    OUTPUT_CGROUP_XATTRS = 1u << 10,
    OUTPUT_CGROUP_ID = 1u << 11,
};
CV_FLAGS(OutputFlags);

CV_API_BEGIN
DECLARE_NAMES(output_mode, OutputMode);
JsonFormatFlags output_mode_to_json_format_flags(OutputMode mode);
CV_API_END
