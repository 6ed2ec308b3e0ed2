#pragma once
// Symbolic names of errno values, and small helpers around errno.
#include "fundamental/api.h"

#include <errno.h>

CV_API_BEGIN
const char *errno_to_name(int error);  // NULL for a number without a name
int errno_from_name(const char *name); // positive; -EINVAL for an unknown name
bool ERRNO_IS_DISCONNECT(int error);   // the peer or the network went away
int negative_errno(void);              // for the result of a call that has just failed; never 0
void _reset_errno_(int saved);         // a negative value leaves errno alone
CV_API_END

// errno is the same after the scope as before it.
class [[nodiscard]] KeepErrno {
public:
    KeepErrno() : saved_(errno) {}
    KeepErrno(const KeepErrno &) = delete;
    ~KeepErrno() { _reset_errno_(saved_); }

private:
    int saved_;
};
