#pragma once
// Signals: names, masks and handlers. Lists of signals end with -1; a 0 in them is skipped.
#include "fundamental/api.h"

#include <signal.h>

CV_API_BEGIN
const char *signal_to_string(int signal); // "TERM", "RTMIN+2", else the number; valid until the next call
int signal_from_string(const char *text); // with or without "SIG"; -EINVAL, -ERANGE

int sigset_add_many(sigset_t *set, ...);
int sigprocmask_many(int how, sigset_t *ret_old, ...);
int sigaction_many_internal(const struct sigaction *action, ...);
int reset_all_signal_handlers(void);
int reset_signal_mask(void);
int signal_is_blocked(int signal);

// Takes a pending signal without waiting. Its number, or 0 when none is pending.
int pop_pending_signal_internal(int signal, ...);

void propagate_signal(int signal, siginfo_t *info); // called in a handler: the signal comes again
void nop_signal_handler(int signal);
CV_API_END

#define pop_pending_signal(...) pop_pending_signal_internal(__VA_ARGS__, -1)
#define sigaction_many(action, ...) sigaction_many_internal(action, __VA_ARGS__, -1)
#define ignore_signals(...) set_signal_handler(SIG_IGN, __VA_ARGS__)
#define default_signals(...) set_signal_handler(SIG_DFL, __VA_ARGS__)
#define set_signal_handler(handler, ...)                                                                     \
    ({                                                                                                       \
        struct sigaction macro_action = {};                                                                  \
        macro_action.sa_handler = (handler);                                                                 \
        macro_action.sa_flags = SA_RESTART;                                                                  \
        sigaction_many(&macro_action, __VA_ARGS__);                                                          \
    })
