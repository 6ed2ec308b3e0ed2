#pragma once
// A socket that plays a log daemon and keeps what programs send: journal records, syslog lines or
// notifications. Journal programs look at "/run/corvane/journal/socket" and "/dev/log": take an isolated case
// with its own /run and /dev.
#include "basic/io/descriptor.h"

#include <string>
#include <sys/socket.h>
#include <utility>
#include <vector>

class LogDaemon {
public:
    explicit LogDaemon(const std::string &path, int type = SOCK_DGRAM); // folders on the way are made
    ~LogDaemon();

    // The next message as it came, or "" when none comes in time. A stream gives all there is.
    std::string receive(int milliseconds = 200);
    std::string sender_group; // in which control group the sender of a stream was when it connected

private:
    std::string path_;
    OwnedFd socket_, connection_;
};

// A journal record's fields in order, also those in the binary form.
struct JournalRecord {
    std::vector<std::pair<std::string, std::string>> fields;

    explicit JournalRecord(const std::string &datagram);
    std::string operator[](const std::string &name) const; // the first of that name; "" when there is none
    size_t count(const std::string &name) const;
};
