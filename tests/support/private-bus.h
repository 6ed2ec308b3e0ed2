#pragma once
// A message broker of the test's own, on a socket of its own; it ends with the test.
#include <string>
#include <sys/types.h>

class PrivateBus {
public:
    // The policy is put into the broker's configuration; by default everybody may do everything.
    explicit PrivateBus(
        const std::string &policy =
            "<allow send_destination='*' eavesdrop='true'/><allow eavesdrop='true'/><allow own='*'/>");
    ~PrivateBus();
    PrivateBus(const PrivateBus &) = delete;

    bool runs() const { return pid_ > 0; } // false where no broker is installed
    const std::string &address() const { return address_; }
    pid_t pid() const { return pid_; }
    void stop(); // as if the broker had crashed

private:
    std::string folder_, address_;
    pid_t pid_ = 0;
};
