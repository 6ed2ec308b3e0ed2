/*
 * Translates errno values to their names and back, sorts out those that mean a lost connection,
 * and reads or restores errno itself.
 */
#include "basic/log/error-names.h"

#include "fundamental/check.h"
#include "fundamental/text-basics.h"

const char *errno_to_name(int error) {
    // Negating as unsigned is defined for INT_MIN too, which becomes 2147483648 and so has no
    // name.
    const unsigned number = error < 0 ? 0U - static_cast<unsigned>(error) : static_cast<unsigned>(error);
    return number == 0 || number > EHWPOISON ? nullptr : strerrorname_np(static_cast<int>(number));
}

int errno_from_name(const char *name) {
    // Second names for numbers that strerrorname_np calls something else: it gives EAGAIN for the
    // value of EWOULDBLOCK, so the loop over the numbers would miss these.
    constexpr struct {
        const char *name;
        int error;
    } second_names[] = {{"EWOULDBLOCK", EWOULDBLOCK}, {"EDEADLOCK", EDEADLOCK}, {"ENOTSUP", ENOTSUP}};

    check(name);
    for (int error = 1; error <= EHWPOISON; error++)
        if (strcaseeq(name, errno_to_name(error)))
            return error;
    for (const auto &second : second_names)
        if (strcaseeq(name, second.name))
            return second.error;
    return -EINVAL;
}

bool ERRNO_IS_DISCONNECT(int error) {
    // Takes errno values of either sign.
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
