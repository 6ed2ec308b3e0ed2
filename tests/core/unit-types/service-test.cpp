#include "core/unit-types/service.h"

#include "core/units/unit-starting.h"
#include "shared/containers/descriptor-set.h"
#include "tests/core/support/test-manager.h"

#include <fcntl.h>
#include <gmock/gmock.h>

struct Services : TestManager {};

TEST_F(Services, StoredDescriptorsKeepTheirOrderOverReloads) {
    Unit *u = load("a.service", "[Service]\nExecStart=/bin/true\nFileDescriptorStoreMax=2\n");
    const OwnedFDSet fds(fdset_new());
    for (const char *name : {"first", "second"}) {
        const int fd = fdset_put_dup(fds.get(), open("/dev/null", O_RDONLY | O_CLOEXEC));
        const std::string value = std::to_string(fd) + " " + name + " 0";
        EXPECT_EQ(UNIT_VTABLE(u)->deserialize_item(u, "fd-store-fd", value.c_str(), fds.get()), 0);
    }
    std::vector<std::string> names;
    for (const ServiceFDStore *stored : each_in_list<&ServiceFDStore::fd_store>(as<Service>(u)->fd_store))
        names.push_back(stored->fdname);
    EXPECT_THAT(names, testing::ElementsAre("first", "second"));
}

// Who gives up on a service that fails again and again starts anew later.
TEST_F(Services, StopEndsTheCountOfRestarts) {
    Service *s = as<Service>(load("a.service", "[Service]\nExecStart=/bin/true\n"));
    s->state = SERVICE_AUTO_RESTART;
    s->n_restarts = 5;
    EXPECT_EQ(unit_stop(&s->meta), 0);
    EXPECT_EQ(s->state, SERVICE_DEAD);
    EXPECT_TRUE(s->flush_n_restarts);
}

TEST_F(Services, WaitOnForTheirRestartAfterReload) {
    Service *s =
        as<Service>(load("a.service", "[Service]\nExecStart=/bin/true\nRestartMode=direct\nRestartSec=1h\n"));
    s->deserialized_state = SERVICE_AUTO_RESTART;
    const usec_t since = dual_timestamp_now(&s->meta.state_change_timestamp)->monotonic;
    EXPECT_EQ(UNIT_VTABLE(&s->meta)->coldplug(&s->meta), 0);
    usec_t time = 0;
    EXPECT_EQ(UNIT_VTABLE(&s->meta)->get_timeout(&s->meta, &time), 1);
    EXPECT_EQ(time, since + USEC_PER_HOUR);
}

TEST_F(Services, ReloadsWaitForIdleOnesToStart) {
    Service *s =
        as<Service>(load("a.service", "[Service]\nType=idle\nExecStart=/bin/true\nExecReload=/bin/true\n"));
    s->state = SERVICE_START_PRE;
    EXPECT_EQ(unit_reload(&s->meta), -EAGAIN);
}

TEST_F(Services, CleaningUpIsNotWatchedOver) {
    Service *s = as<Service>(load("a.service", "[Service]\nExecStart=/bin/true\nNotifyAccess=all\n"));
    const ucred sender = {getpid(), 0, 0};
    const char *const tags[] = {"WATCHDOG=trigger", nullptr};
    for (const ServiceState state : {SERVICE_STOP_POST, SERVICE_FINAL_SIGTERM, SERVICE_DEAD}) {
        s->state = state;
        UNIT_VTABLE(&s->meta)->notify_message(&s->meta, &sender, const_cast<char *const *>(tags), nullptr);
        EXPECT_EQ(s->state, state);
    }
}
