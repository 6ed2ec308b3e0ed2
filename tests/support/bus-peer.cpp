/*
 * Plays a service on a bus connection and thread of its own, so that a test can call it. The
 * constructor returns only after the thread has connected, run the prepare step and requested the
 * names. The thread then processes messages until the destructor sets the stop flag and joins it.
 */
#include "tests/support/bus-peer.h"

#include <gtest/gtest.h>

OwnedBus connect_to(const std::string &address) {
    OwnedBus bus;
    EXPECT_EQ(cv_bus_new(Out(bus)), 0);
    EXPECT_EQ(cv_bus_set_address(bus.get(), address.c_str()), 0);
    EXPECT_EQ(cv_bus_set_bus_client(bus.get(), true), 0);
    EXPECT_GE(cv_bus_start(bus.get()), 0);
    return bus;
}

// The thread starts last because thread_ is declared last: work() finds the other members already
// built.
BusPeer::BusPeer(const std::string &address, const std::vector<std::string> &names, Answer answer,
                 std::function<void(cv_bus *bus)> prepare)
    : address_(address), answer_(std::move(answer)), prepare_(std::move(prepare)),
      thread_([this, names] { work(names); }) {
    ready_.wait(false);
}

BusPeer::~BusPeer() {
    stop_ = true;
    thread_.join();
}

int BusPeer::handle(cv_bus_message *m, void *userdata, cv_bus_error *) {
    uint8_t type;
    EXPECT_GE(cv_bus_message_get_type(m, &type), 0);
    return type == CV_BUS_MESSAGE_METHOD_CALL ? static_cast<BusPeer *>(userdata)->answer_(m) : 0;
}

void BusPeer::work(const std::vector<std::string> &names) {
    const OwnedBus bus = connect_to(address_);
    EXPECT_EQ(cv_bus_add_filter(bus.get(), nullptr, handle, this), 0);
    if (prepare_)
        prepare_(bus.get());
    for (const std::string &name : names)
        EXPECT_EQ(cv_bus_request_name(bus.get(), name.c_str(), 0), 1) << name;
    ready_ = true;
    ready_.notify_all();
    while (!stop_) {
        const int r = cv_bus_process(bus.get(), nullptr);
        if (r < 0)
            break;
        // The 10 ms limit lets the loop notice stop_ even on a quiet bus.
        if (r == 0)
            (void) cv_bus_wait(bus.get(), 10 * USEC_PER_MSEC);
    }
}
