/*
 * Binds a Unix socket at a path, collects what programs send there, and splits journal datagrams
 * into fields. receive() reads datagrams from the bound socket itself, but for a stream it first
 * accepts a connection, which it keeps for later calls.
 */
#include "tests/support/log-daemon.h"

#include "tests/support/own-groups.h"

#include <algorithm>
#include <endian.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <poll.h>
#include <string.h>
#include <sys/un.h>
#include <unistd.h>

LogDaemon::LogDaemon(const std::string &path, int type)
    : path_(path), socket_(socket(AF_UNIX, type | SOCK_CLOEXEC, 0)) {
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    // The last byte stays 0 from the initialisation and ends the path.
    strncpy(address.sun_path, path.c_str(), sizeof address.sun_path - 1);
    EXPECT_EQ(bind(socket_.get(), reinterpret_cast<sockaddr *>(&address), sizeof address), 0) << path;
    if (type == SOCK_STREAM) {
        EXPECT_EQ(listen(socket_.get(), 8), 0);
    }
}

LogDaemon::~LogDaemon() { (void) unlink(path_.c_str()); }

// Also true when the peer has hung up; recv() then returns 0 and ends the loop in receive().
static bool readable(int fd, int milliseconds) {
    pollfd ready{fd, POLLIN, 0};
    return poll(&ready, 1, milliseconds) > 0;
}

std::string LogDaemon::receive(int milliseconds) {
    int type = 0;
    socklen_t size = sizeof type;
    EXPECT_EQ(getsockopt(socket_.get(), SOL_SOCKET, SO_TYPE, &type, &size), 0);
    if (type == SOCK_STREAM && !connection_ && readable(socket_.get(), milliseconds)) {
        connection_.reset(accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC));
        // The kernel recorded these credentials when the peer connected.
        ucred sender = {};
        size = sizeof sender;
        EXPECT_EQ(getsockopt(connection_.get(), SOL_SOCKET, SO_PEERCRED, &sender, &size), 0);
        sender_group = group_of(sender.pid);
    }

    const int fd = type == SOCK_STREAM ? connection_.get() : socket_.get();
    std::string message;
    while (fd >= 0 && readable(fd, milliseconds)) {
        std::string piece(1 << 20, '\0');
        const ssize_t n = recv(fd, piece.data(), piece.size(), 0);
        if (n > 0)
            message.append(piece, 0, static_cast<size_t>(n));
        // One recv() takes one whole datagram. A stream is read on until it closes or nothing
        // comes for the given time, which starts anew with each piece.
        if (n <= 0 || type != SOCK_STREAM)
            break;
    }
    return message;
}

// Walks through the datagram with `at` on the start of a field. A line with "=" is a text field; a
// line without one is a name, followed by eight bytes of size, the value and a newline.
JournalRecord::JournalRecord(const std::string &datagram) {
    for (size_t at = 0; at < datagram.size();) {
        // Without a final newline the field ends with the datagram. The "=" found may belong to a
        // later line, hence the comparison with `end`. In "PRIORITY=6\n", `equals` is 8 and `end`
        // 10, so the value is "6" and the next field starts at 11.
        const size_t end = std::min(datagram.find('\n', at), datagram.size()),
                     equals = datagram.find('=', at);
        if (equals < end) {
            fields.emplace_back(datagram.substr(at, equals - at),
                                datagram.substr(equals + 1, end - equals - 1));
            at = end + 1;
            continue;
        }
        uint64_t size = 0; // a name alone: the size of the value and the value follow
        if (end + 1 + sizeof size > datagram.size()) {
            ADD_FAILURE() << "a field without a value: " << datagram.substr(at);
            return;
        }
        // The size is little-endian and may lie at any address, so it is copied.
        memcpy(&size, datagram.data() + end + 1, sizeof size);
        size = le64toh(size);
        fields.emplace_back(datagram.substr(at, end - at), datagram.substr(end + 1 + sizeof size, size));
        // Skips by size, as the value may contain newlines. For "MESSAGE" with a value of 3 bytes:
        // 7 + 1 + 8 + 3 + 1 = 20.
        at = end + 1 + sizeof size + size + 1;
    }
}

std::string JournalRecord::operator[](const std::string &name) const {
    const auto found = std::ranges::find(fields, name, &std::pair<std::string, std::string>::first);
    return found == fields.end() ? "" : found->second;
}

size_t JournalRecord::count(const std::string &name) const {
    return static_cast<size_t>(std::ranges::count(fields, name, &std::pair<std::string, std::string>::first));
}
