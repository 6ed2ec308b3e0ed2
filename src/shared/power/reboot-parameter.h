#pragma once
// Restarting the machine, also with an argument for the firmware, which waits in a file for the shutdown's
// end.
#include "fundamental/api.h"
#include "fundamental/flags.h"

enum RebootOptions : unsigned {
    REBOOT_LOUD = 1u << 0,           // messages above debug level
    REBOOT_SIMULATE = 1u << 1,       // only say what would happen
    REBOOT_PLAIN_FALLBACK = 1u << 2, // reboot without an argument when there is none or it doesn't work
};
CV_FLAGS(RebootOptions);

CV_API_BEGIN
// An empty parameter removes the file, unless it is to be kept.
int update_reboot_parameter_and_warn(const char *parameter, bool keep);
int read_reboot_parameter(char **ret); // NULL when there is none
// Returns only when the machine isn't restarted.
int reboot_with_parameter(RebootOptions options);

bool kexec_loaded(void);
// Whether services bring back the state of the last boot, as the kernel command line allows.
bool shall_restore_state(void);
CV_API_END
