#pragma once
// Terminal devices: opening, owning and resetting them, virtual consoles, and pseudo-terminals.
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <sys/types.h>

enum AcquireTerminalFlags : unsigned {
    ACQUIRE_TERMINAL_TRY = 0,              // fail when another process owns it
    ACQUIRE_TERMINAL_FORCE = 1,            // take it away
    ACQUIRE_TERMINAL_WAIT = 2,             // until the owner closes it
    ACQUIRE_TERMINAL_PERMISSIVE = 1u << 2, // not being permitted is fine
};
CV_FLAGS(AcquireTerminalFlags);

CV_API_BEGIN
int open_terminal(const char *name, int mode);
// Opens a terminal and makes it the controlling one.
int acquire_terminal(const char *name, AcquireTerminalFlags flags, usec_t timeout);
int release_terminal(void);
int terminal_vhangup_fd(int fd);
int terminal_vhangup(const char *name);
int make_console_stdio(void);
int lock_dev_console(void); // a descriptor that keeps others from locking it, too

int reset_terminal_fd(int fd, bool switch_to_text);
int reset_terminal(const char *name);
// UINT_MAX keeps a dimension.
int terminal_set_size_fd(int fd, const char *ident, unsigned rows, unsigned columns);

int chvt(int vt);
int vt_disallocate(const char *name);
int vt_default_utf8(void);
int vt_reset_keyboard(int fd);
int vt_restore(int fd);
int vt_release(int fd, bool restore);

// Names of terminals, with or without "/dev/".
bool tty_is_console(const char *tty);
int vtnr_from_tty(const char *tty);
bool tty_is_vc(const char *tty);
bool tty_is_vc_resolve(const char *tty);
const char *default_term_for_tty(const char *tty);
int resolve_dev_console(char **ret);
int get_kernel_consoles(char ***ret);

int get_ctty_devnr(pid_t pid, dev_t *ret);
int get_ctty(pid_t pid, dev_t *ret_devnr, char **ret);
int getttyname_malloc(int fd, char **ret);
int getttyname_harder(int fd, char **ret);

int ptsname_malloc(int fd, char **ret);
int openpt_allocate(int flags, char **ret_peer);
int openpt_allocate_in_namespace(pid_t pid, int flags, char **ret_peer);
int open_terminal_in_namespace(pid_t pid, const char *name, int mode);
CV_API_END
