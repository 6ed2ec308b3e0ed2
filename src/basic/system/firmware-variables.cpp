#include "basic/system/firmware-variables.h"

#include "basic/files/line-reading.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <stdlib.h>
#include <string.h>

// A copy that was written early at boot: the firmware's own variable can be slow to read.
static constexpr char cached_options[] =
    "/run/corvane/efivars/CorvaneOptions-8cf2644b-4b0b-428f-9387-6d876050dc67";

int corvane_efi_options_variable(char **ret) {
    check(ret);
    if (const char *options = secure_getenv("CORVANE_EFI_OPTIONS")) {
        *ret = TRY_NEW(strdup(options));
        return 0;
    }
    const int r = read_one_line_file(cached_options, ret);
    return r == -ENOENT ? -ENODATA : r < 0 ? r : 0;
}
