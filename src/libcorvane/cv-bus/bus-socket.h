#pragma once
// Bytes and descriptors over the transport of a connection. 0: not now, try again when it is ready.
#include "libcorvane/cv-bus/bus-connection.h"

ssize_t bus_write_vectors(cv_bus *bus, const iovec *vectors, size_t n, const int *fds, size_t n_fds);
// Descriptors go to bus->fds, or fail the call with -EIO where nobody wants them.
ssize_t bus_read_bytes(cv_bus *bus, void *to, size_t size, bool want_fds);
// What came along with the end of the authentication waits in our buffer, where no poll() sees it.
bool bus_socket_has_whole_message(cv_bus *bus);
