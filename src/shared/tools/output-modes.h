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

enum OutputFlags : unsigned {
    OUTPUT_SHOW_ALL = 1u << 0,
    OUTPUT_FULL_WIDTH = 1u << 1, // cut no lines
    OUTPUT_KERNEL_THREADS = 1u << 9,
    OUTPUT_CGROUP_XATTRS = 1u << 10,
    OUTPUT_CGROUP_ID = 1u << 11,
};
CV_FLAGS(OutputFlags);

CV_API_BEGIN
DECLARE_NAMES(output_mode, OutputMode);
JsonFormatFlags output_mode_to_json_format_flags(OutputMode mode);
CV_API_END
