/*
 * Ties the output modes to the names users type, and picks the JSON layout for a mode.
 */
#include "shared/tools/output-modes.h"

// A mode added before _OUTPUT_MODE_MAX makes the table one longer and needs its own row here.
static constexpr NameTable<OutputMode, _OUTPUT_MODE_MAX> output_modes{
    {{OUTPUT_SHORT, "short"},
     {OUTPUT_SHORT_FULL, "short-full"},
     {OUTPUT_SHORT_ISO, "short-iso"},
     {OUTPUT_SHORT_ISO_PRECISE, "short-iso-precise"},
     {OUTPUT_SHORT_PRECISE, "short-precise"},
     {OUTPUT_SHORT_MONOTONIC, "short-monotonic"},
     {OUTPUT_SHORT_DELTA, "short-delta"},
     {OUTPUT_SHORT_UNIX, "short-unix"},
     {OUTPUT_VERBOSE, "verbose"},
     {OUTPUT_EXPORT, "export"},
     {OUTPUT_JSON, "json"},
     {OUTPUT_JSON_PRETTY, "json-pretty"},
     {OUTPUT_JSON_SSE, "json-sse"},
     {OUTPUT_JSON_SEQ, "json-seq"},
     {OUTPUT_CAT, "cat"},
     {OUTPUT_WITH_UNIT, "with-unit"}}};
DEFINE_NAMES(output_mode, OutputMode, output_modes);

JsonFormatFlags output_mode_to_json_format_flags(OutputMode mode) {
    switch (mode) {
    case OUTPUT_JSON_PRETTY:
        return JSON_FORMAT_PRETTY;
    case OUTPUT_JSON_SSE:
        return JSON_FORMAT_SSE;
    case OUTPUT_JSON_SEQ:
        return JSON_FORMAT_SEQ;
    // OUTPUT_JSON ends up here, but so do modes without JSON such as OUTPUT_CAT; the result
    // doesn't tell whether JSON was asked for.
    default:
        return JSON_FORMAT_NEWLINE;
    }
}
