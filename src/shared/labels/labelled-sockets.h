#pragma once
// Sockets that bear the labels of the policy and listen where they should.
#include "basic/net/socket-address.h"
#include "fundamental/api.h"

CV_API_BEGIN
// The new socket. An old socket file in its place is replaced. The label, where given, is the socket's own;
// its file gets the one of its path.
int socket_address_listen(const SocketAddress *a, int flags, int backlog, SocketAddressBindIPv6Only only,
                          const char *bind_to_device, bool reuse_port, bool free_bind, bool transparent,
                          mode_t directory_mode, mode_t socket_mode, const char *label);
CV_API_END
