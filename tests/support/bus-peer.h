#pragma once
// A program on a private bus that plays a service: it owns names and answers calls, in a thread of its own.
#include "libcorvane/cv-bus/cv-bus.h"

#include <atomic>
#include <functional>
#include <string>
#include <thread>
#include <vector>

class BusPeer {
public:
    // The answer is given by sending messages. What returns 0 gets the library's own answer.
    using Answer = std::function<int(cv_bus_message *call)>;

    // Prepare may publish objects on the connection before the names are taken.
    BusPeer(const std::string &address, const std::vector<std::string> &names, Answer answer,
            std::function<void(cv_bus *bus)> prepare = {});
    ~BusPeer();
    BusPeer(const BusPeer &) = delete;

private:
    void work(const std::vector<std::string> &names);
    static int handle(cv_bus_message *m, void *userdata, cv_bus_error *error);

    std::string address_;
    Answer answer_;
    std::function<void(cv_bus *bus)> prepare_;
    std::atomic<bool> ready_ = false, stop_ = false;
    std::thread thread_;
};

// A connection of the test's own to the same bus.
OwnedBus connect_to(const std::string &address);
