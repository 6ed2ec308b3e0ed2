/*
 * Joins a server and a client bus connection through a socketpair within one process and drives
 * both by hand. The constructor configures each end before either is started, then settle() gives
 * the two turns until the handshake and any queued work are done. The two free functions turn a
 * sealed message into bytes and back, so that a test can look at or alter the wire form in
 * between.
 */
#pragma once
// Two connections that talk straight to each other over a pair of sockets.
#include "libcorvane/cv-bus/bus-connection.h"
#include "libcorvane/cv-id128/identifier.h"

#include <gtest/gtest.h>
#include <string>

using PlainBus = Owned<cv_bus, cv_bus_close_unref>;

class BusPair {
public:
    PlainBus server, client;

    explicit BusPair(bool start = true, bool server_takes_fds = true) {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
        EXPECT_EQ(cv_bus_new(Out(server)), 0);
        EXPECT_EQ(cv_bus_set_fd(server.get(), ends[0], ends[0]), 0);
        EXPECT_EQ(cv_bus_set_server(server.get(), true, CV_ID128("0123456789abcdef0123456789abcdef")), 0);
        EXPECT_EQ(cv_bus_negotiate_fds(server.get(), server_takes_fds), 0);
        EXPECT_EQ(cv_bus_new(Out(client)), 0);
        EXPECT_EQ(cv_bus_set_fd(client.get(), ends[1], ends[1]), 0);
        if (start) {
            EXPECT_GE(cv_bus_start(server.get()), 0);
            EXPECT_GE(cv_bus_start(client.get()), 0);
            EXPECT_TRUE(settle());
        }
    }

    // Lets both sides work until neither has anything to do; false when one of them failed.
    bool settle() {
        for (int idle = 0; idle < 2;) {
            const int a = step(server.get()), b = step(client.get());
            if (a < 0 || b < 0)
                return false;
            // Work on either side sets the count back, so it takes two quiet rounds in a row to
            // end: 1 + 0 gives idle 0, then 0 + 0 twice gives 1 and 2.
            idle = a + b == 0 ? idle + 1 : 0;
        }
        return true;
    }

private:
    static int step(cv_bus *bus) {
        // A closed connection counts as idle, so settle() still ends after one side has hung up.
        if (!bus || bus->state == BUS_CLOSED)
            return 0;
        const int r = cv_bus_process(bus, nullptr);
        EXPECT_GE(r, 0) << strerror(-r);
        return r;
    }
};

// A sealed message as it stands on the wire.
inline std::string wire_form(cv_bus_message *m) {
    void *blob;
    size_t size;
    if (bus_message_get_blob(m, &blob, &size) < 0)
        return "no memory";
    const std::string bytes(static_cast<char *>(blob), size);
    free(blob);
    return bytes;
}

inline int parse_wire_form(cv_bus *bus, const std::string &bytes, cv_bus_message **ret) {
    void *copy = memdup(bytes.data(), bytes.size());
    const int r = bus_message_from_malloc(bus, copy, bytes.size(), nullptr, 0, nullptr, ret);
    // Only after a failure is the copy still ours to free; otherwise it belongs to the message.
    if (r < 0)
        free(copy);
    return r;
}
