/*
 * Connects to the boot-splash daemon over a local stream socket and sends it a message. Each send
 * opens a connection of its own and closes it on return.
 */
#include "basic/net/boot-splash.h"

#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "fundamental/result.h"

#include <string.h>
#include <sys/socket.h>
#include <sys/un.h>

int plymouth_connect(int flags) {
    constexpr char name[] = "\0/org/freedesktop/plymouthd"; // abstract, so the NUL behind it doesn't count
    OwnedFd fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | flags, 0));
    if (!fd)
        return -errno;
    struct sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    memcpy(address.sun_path, name, sizeof(name) - 1);
    const socklen_t length = offsetof(struct sockaddr_un, sun_path) + sizeof(name) - 1;
    if (connect(fd.get(), reinterpret_cast<const struct sockaddr *>(&address), length) < 0)
        return -errno;
    // The caller owns the descriptor from here on; on the error paths above, OwnedFd closes it.
    return fd.release();
}

int plymouth_send_raw(const void *message, size_t size, int flags) {
    const OwnedFd fd(TRY(plymouth_connect(flags)));
    return loop_write(fd.get(), message, size);
}
