#pragma once
// Asks a person for passwords: at the terminal, through an agent or at the boot splash. Answers can come from
// a credential or from the kernel's keyring, where earlier ones stay for a short time. There may be several.
#include "basic/text/string-vector.h"
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"
#include "shared/bus/bus-connecting.h"

#include <stdint.h>

enum AskPasswordFlags : unsigned {
    ASK_PASSWORD_CACHED_OK = 1u << 0,
    ASK_PASSWORD_CACHE_RESULT = 1u << 1,
    ASK_PASSWORD_SHOW_INPUT = 1u << 2,  // the characters themselves
    ASK_PASSWORD_NO_FEEDBACK = 1u << 3, // not even bullets
    ASK_PASSWORD_FORBID_TTY = 1u << 4,
    ASK_PASSWORD_FORBID_AGENT = 1u << 5,
    ASK_PASSWORD_COLOR_BY_CONSOLE = 1u << 6, // not by what the output can do
    ASK_PASSWORD_FORBID_CREDENTIAL = 1u << 7,
    ASK_PASSWORD_HIDE_GLYPH = 1u << 8,
};
CV_FLAGS(AskPasswordFlags);

CV_API_BEGIN
// The deadline is a moment of the monotonic clock; 0 or USEC_INFINITY: none. -ETIME when it passes,
// -ECANCELED when the person doesn't want to answer, -EUNATCH when the flags leave no way to ask.
int ask_password_auto(const char *message, const char *icon, const char *id, const char *key_name,
                      const char *credential_name, usec_t until, AskPasswordFlags flags, char ***ret);
// The question ends when the flag file vanishes. Without a terminal, the controlling one is asked.
int ask_password_tty(int tty_fd, const char *message, const char *key_name, usec_t until,
                     AskPasswordFlags flags, const char *flag_file, char ***ret);
int ask_password_agent(const char *message, const char *icon, const char *id, const char *key_name,
                       usec_t until, AskPasswordFlags flags, char ***ret);
int ask_password_plymouth(const char *message, usec_t until, AskPasswordFlags flags, const char *flag_file,
                          char ***ret);

// The terminal agent answers questions of other programs for as long as this one runs. 1: started.
int ask_password_agent_open(void);
int ask_password_agent_open_if_enabled(BusTransport transport, bool ask_password);
void ask_password_agent_close(void);

int ask_password_keyring(const char *key_name, AskPasswordFlags flags, char ***ret); // -ENOKEY: nothing there
int keyring_read(int32_t serial, void **ret, size_t *ret_size);
CV_API_END
