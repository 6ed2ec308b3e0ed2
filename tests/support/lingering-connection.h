#pragma once
// A connection over the loopback network whose last close() waits for a peer that doesn't read. Without that
// network there is none.
#include "basic/io/descriptor.h"

#include <netinet/in.h>
#include <string>
#include <sys/socket.h>

struct LingeringConnection {
    const OwnedFd listener{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    OwnedFd fd;

    LingeringConnection() {
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        auto *const place = reinterpret_cast<sockaddr *>(&address);
        OwnedFd client(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        const linger hour = {.l_onoff = 1, .l_linger = 3600};
        if (bind(listener.get(), place, size) < 0 || listen(listener.get(), 1) < 0 ||
            getsockname(listener.get(), place, &size) < 0 || connect(client.get(), place, size) < 0 ||
            setsockopt(client.get(), SOL_SOCKET, SO_LINGER, &hour, sizeof hour) < 0)
            return;
        const std::string much(1 << 20, 'x');
        while (send(client.get(), much.data(), much.size(), MSG_DONTWAIT) > 0)
            ;
        fd.reset(client.release());
    }
};
