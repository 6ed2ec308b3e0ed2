#pragma once
// A disk that a program of the test serves, as users mount those of other machines: with the files "key" and
// "pid", and a link.
#include "basic/io/descriptor.h"

#include <atomic>
#include <string>
#include <sys/types.h>
#include <thread>

class ServedDisk {
public:
    // Whom all in there belongs to, as its server says, and where the link leads.
    explicit ServedDisk(uid_t owner, const std::string &target = "key");
    ~ServedDisk();
    explicit operator bool() const { return static_cast<bool>(device_); } // without /dev/fuse there is none
    void mount(const std::string &place, uid_t user) const;

    std::atomic<int> delay = 0; // of each answer, in milliseconds

private:
    void serve();
    ssize_t answer(const void *question, char *answer);

    const OwnedFd device_;
    const uid_t owner_;
    std::string texts_[3];
    std::atomic<bool> ends_ = false;
    std::thread server_;
};
