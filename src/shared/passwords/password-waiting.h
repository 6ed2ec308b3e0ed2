#pragma once
// What questions for passwords share: their directory, the cache, and how they wait.
#include "basic/io/descriptor.h"
#include "shared/passwords/password-questions.h"

#include <poll.h>

#define PASSWORD_QUESTIONS "/run/corvane/ask-password" // its timestamps change with the cache

constexpr size_t PASSWORD_SIZE_MAX = 2048;

void add_to_keyring_and_log(const char *key_name, AskPasswordFlags flags, strv_view passwords);

// A question that waits for one of several things to happen.
struct WaitingQuestion {
    usec_t until;
    const char *flag_file, *key_name;
    AskPasswordFlags flags;
    OwnedFd changes; // of the flag file and of the cache

    int watch_flag_file();
    // These two return 1 when another process has left the answer in the cache.
    int watch_cache(strv *ret);
    int wait(struct pollfd *fds, size_t n, strv *ret); // the last entry is the question's own

private:
    int watch(const char *path);
};
