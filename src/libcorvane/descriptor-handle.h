#pragma once
// Public handles that are nothing but a descriptor: its number plus one, so that none is NULL.
#include <stdint.h>

template <typename Handle> Handle *fd_to_handle(int fd) {
    return reinterpret_cast<Handle *>(static_cast<intptr_t>(fd) + 1);
}
template <typename Handle> int handle_to_fd(Handle *handle) {
    return static_cast<int>(reinterpret_cast<intptr_t>(handle) - 1);
}
