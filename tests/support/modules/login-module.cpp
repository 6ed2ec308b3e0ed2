// A module that the login system and the C library's user database can load in tests.
#include <security/pam_modules.h>
#include <stdint.h>
#include <stdlib.h>

#pragma GCC visibility push(default)
extern "C" {

// Runs the function whose address its configuration gives: only a module may use a handle's data.
int pam_sm_authenticate(pam_handle_t *handle, int, int, const char **arguments) {
    reinterpret_cast<void (*)(pam_handle_t *)>(strtoull(arguments[0], nullptr, 16))(handle);
    return PAM_SUCCESS;
}
int pam_sm_setcred(pam_handle_t *, int, int, const char **) { return PAM_SUCCESS; }

// Counts how often it was told to keep quiet, and whether it still has to.
int times_blocked, is_blocked;
int _nss_corvane_block(bool block) {
    times_blocked += block;
    is_blocked += block ? 1 : -1;
    return 0;
}
}
