#pragma once
// Kinds of errors on which code falls back to another way. The sign of the value does not matter.
#include <errno.h>

// The kernel, the file system or the descriptor does not know the operation.
constexpr bool ERRNO_IS_NOT_SUPPORTED(int error) {
    switch (error < 0 ? -error : error) {
    case EOPNOTSUPP:
    case ENOTTY:
    case ENOSYS:
    case EAFNOSUPPORT:
    case EPFNOSUPPORT:
    case EPROTONOSUPPORT:
    case ESOCKTNOSUPPORT:
        return true;
    default:
        return false;
    }
}

// A file has no such extended attribute, or can't have any.
constexpr bool ERRNO_IS_XATTR_ABSENT(int error) {
    return error == ENODATA || error == -ENODATA || ERRNO_IS_NOT_SUPPORTED(error);
}

// The caller lacks a right, often because it runs in a container.
constexpr bool ERRNO_IS_PRIVILEGE(int error) {
    return error == EPERM || error == -EPERM || error == EACCES || error == -EACCES;
}

// The device isn't there, or not any more.
constexpr bool ERRNO_IS_DEVICE_ABSENT(int error) {
    const int number = error < 0 ? -error : error;
    return number == ENODEV || number == ENXIO || number == ENOENT;
}
