#pragma once
// Messages to everybody who is logged in at a terminal.
#include "fundamental/api.h"

// Whether a terminal gets the message; its path begins with /dev/. Remote logins aren't local.
typedef bool (*WallFilter)(const char *tty, bool is_local, void *userdata);

CV_API_BEGIN
// Every terminal is tried; the result is the first failure. Without a name or a terminal, it is the caller's.
int wall(const char *message, const char *username, const char *origin_tty, WallFilter match_tty,
         void *userdata);
// Doesn't wait for a terminal that is stuck. -ENOTTY: the path names something else.
int write_to_terminal(const char *tty, const char *message);
CV_API_END
