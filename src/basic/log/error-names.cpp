#include "basic/log/error-names.h"
#include "basic/log/log.h"

bool ERRNO_IS_DISCONNECT(int error) {
    switch (error < 0 ? -error : error) {
    case EPIPE:
    case ENONET:
    case EPROTO:
    case ENOPROTOOPT:
    case ENETDOWN:
    case ENETUNREACH:
    case ENETRESET:
    case ECONNABORTED:
    case ECONNRESET:
    case ENOTCONN:
    case ESHUTDOWN:
    case ETIMEDOUT:
    case ECONNREFUSED:
    case EHOSTDOWN:
    case EHOSTUNREACH:
        return true;
    default:
        return false;
    }
}

int negative_errno() {
    check_return(errno > 0, -EINVAL);
    return -errno;
}

void _reset_errno_(int saved) {
    if (saved >= 0)
        errno = saved;
}
