#pragma once
// Connects the terminal of this program with another one, whose master side the caller holds: keys go there,
// its output comes here, and it has the size of the window here. Ctrl-] three times within a second gets the
// user out.
#include "fundamental/api.h"
#include "fundamental/flags.h"
#include "fundamental/ownership.h"

#include <stdint.h>

struct PTYForward;
struct cv_event;

enum PTYForwardFlags : unsigned {
    PTY_FORWARD_READ_ONLY = 1u << 0, // only show the output
    // Programs of the other terminal may all close it, and others open it again.
    PTY_FORWARD_IGNORE_VHANGUP = 1u << 1,
    PTY_FORWARD_IGNORE_INITIAL_VHANGUP = 1u << 2, // until the first output
};
CV_FLAGS(PTYForwardFlags);

// Called once at the end: 0, -ECANCELED after the keys, or what failed. The terminal is as before by then.
typedef int (*PTYForwardHandler)(PTYForward *f, int rcode, void *userdata);

CV_API_BEGIN
int pty_forward_new(cv_event *event, int master, PTYForwardFlags flags, PTYForward **ret);
PTYForward *pty_forward_free(PTYForward *f);

// In place of the loop's end.
void pty_forward_set_handler(PTYForward *f, PTYForwardHandler handler, void *userdata);
int pty_forward_set_ignore_vhangup(PTYForward *f, bool ignore);
bool pty_forward_get_ignore_vhangup(PTYForward *f);
int pty_forward_set_priority(PTYForward *f, int64_t priority);
// A size of its own; UINT_MAX keeps a dimension.
int pty_forward_set_width_height(PTYForward *f, unsigned width, unsigned height);

bool pty_forward_is_done(PTYForward *f);
bool pty_forward_drain(PTYForward *f);                   // end when all output has come; true: it has
int pty_forward_get_last_char(PTYForward *f, char *ret); // -ENXIO: there was none
CV_API_END

using OwnedPTYForward = Owned<PTYForward, pty_forward_free>;
