/*
 * Puts services into chosen states and checks how they take stops, reloads, notify messages and
 * changes that their socket must hear of. The tests load a unit from text, set its fields and then
 * call a unit function or a handler of its vtable directly. Those about manager reloads hand over
 * saved items through deserialize_item or set the deserialized state, and then call coldplug,
 * which brings the timers back. Descriptors travel in a set beside the text, which names them by
 * number.
 */
#include "core/unit-types/service.h"

#include "basic/io/streams.h"
#include "core/unit-types/socket.h"
#include "core/units/unit-starting.h"
#include "core/units/unit-states.h"
#include "shared/collections/descriptor-set.h"
#include "tests/core/support/test-manager.h"
#include "tests/support/isolated-case.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/mount.h>

struct Services : TestManager {};

TEST_F(Services, StoredDescriptorsKeepTheirOrderOverReloads) {
    Unit *u = load("a.service", "[Service]\nExecStart=/bin/true\nFileDescriptorStoreMax=2\n");
    const OwnedFDSet fds(fdset_new());
    for (const char *name : {"first", "second"}) {
        const int fd = fdset_put_dup(fds.get(), open("/dev/null", O_RDONLY | O_CLOEXEC));
        // A record holds the number of the descriptor within the set, its name and a flag, for
        // example "7 first 0".
        const std::string value = std::to_string(fd) + " " + name + " 0";
        EXPECT_EQ(UNIT_VTABLE(u)->deserialize_item(u, "fd-store-fd", value.c_str(), fds.get()), 0);
    }
    std::vector<std::string> names;
    for (const ServiceFDStore *stored : each_in_list<&ServiceFDStore::fd_store>(as<Service>(u)->fd_store))
        names.push_back(stored->fdname);
    // ElementsAre compares the order as well, so putting each new entry at the head of the list
    // would fail.
    EXPECT_THAT(names, testing::ElementsAre("first", "second"));
}

// Who gives up on a service that fails again and again starts anew later.
TEST_F(Services, StopEndsTheCountOfRestarts) {
    Service *s = as<Service>(load("a.service", "[Service]\nExecStart=/bin/true\n"));
    s->state = SERVICE_AUTO_RESTART;
    s->n_restarts = 5;
    EXPECT_EQ(unit_stop(&s->meta), 0);
    EXPECT_EQ(s->state, SERVICE_DEAD);
    // The stop only marks the count for clearing, so its value isn't checked here.
    EXPECT_TRUE(s->flush_n_restarts);
}

TEST_F(Services, WaitOnForTheirRestartAfterReload) {
    Service *s =
        as<Service>(load("a.service", "[Service]\nExecStart=/bin/true\nRestartMode=direct\nRestartSec=1h\n"));
    s->deserialized_state = SERVICE_AUTO_RESTART;
    // The wait began at the state change, so coldplug has to count the hour from there. Counting
    // from the moment of the reload would lengthen the wait each time.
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
    // The unit does have a reload command, so the refusal comes from its state, and -EAGAIN tells
    // the caller to try again later.
    EXPECT_EQ(unit_reload(&s->meta), -EAGAIN);
}

TEST_F(Services, CleaningUpIsNotWatchedOver) {
    Service *s = as<Service>(load("a.service", "[Service]\nExecStart=/bin/true\nNotifyAccess=all\n"));
    const ucred sender = {getpid(), 0, 0};
    // This message asks for the same treatment as a missed watchdog. In these states the service
    // is already being cleaned up or is dead, so the state must not move.
    const char *const tags[] = {"WATCHDOG=trigger", nullptr};
    for (const ServiceState state : {SERVICE_STOP_POST, SERVICE_FINAL_SIGTERM, SERVICE_DEAD}) {
        s->state = state;
        UNIT_VTABLE(&s->meta)->notify_message(&s->meta, &sender, const_cast<char *const *>(tags), nullptr);
        EXPECT_EQ(s->state, state);
    }
}

// A start or a stop has its time-out already.
TEST_F(Services, SignsOfLifeCountWhileTheyRun) {
    Service *s = as<Service>(load("a.service", "[Service]\nExecStart=/bin/true\nNotifyAccess=all\n"));
    s->watchdog_original_usec = USEC_PER_HOUR;
    const ucred sender = {getpid(), 0, 0};
    const char *const tags[] = {"WATCHDOG=1", nullptr};
    // Running comes last because the watchdog timer it creates would stay and spoil the check of
    // any state after it.
    for (const ServiceState state : {SERVICE_START, SERVICE_STOP, SERVICE_STOP_SIGTERM, SERVICE_RUNNING}) {
        s->state = state;
        UNIT_VTABLE(&s->meta)->notify_message(&s->meta, &sender, const_cast<char *const *>(tags), nullptr);
        EXPECT_EQ(s->watchdog_event_source != nullptr, state == SERVICE_RUNNING) << state;
    }
}

TEST_F(Services, KeepTheirTimeAndCommandOverReloads) {
    // The spaces in the path and the argument only survive if the command is quoted when written,
    // and the second command makes it matter which one is found again.
    const char text[] = "[Service]\nType=oneshot\nTimeoutStartSec=1\nExecStart=\"/bin/my app\" \"a b\"\n"
                        "ExecStart=/bin/true\n";
    // One unit plays the service before the reload and the other the same service after it.
    Service *s = as<Service>(load("a.service", text)), *next = as<Service>(load("b.service", text));
    s->state = SERVICE_START;
    s->main_command = s->exec_command[SERVICE_EXEC_START];
    dual_timestamp_now(&s->meta.state_change_timestamp);
    // An hour differs from the one second of TimeoutStartSec=, so the right time can only come
    // from the saved deadline, not from the setting.
    const usec_t deadline = s->meta.state_change_timestamp.monotonic + USEC_PER_HOUR;
    ASSERT_EQ(unit_arm_timer(&s->meta, &s->timer_event_source, false, deadline, nullptr), 0);

    const OwnedFDSet fds(fdset_new());
    char *lines = nullptr;
    size_t size = 0;
    FILE *f = open_memstream(&lines, &size);
    EXPECT_EQ(UNIT_VTABLE(&s->meta)->serialize(&s->meta, f, fds.get()), 0);
    fclose(f);
    // Each line is cut at its first equals sign, so values may hold further ones.
    for (char *line = strtok(lines, "\n"); line; line = strtok(nullptr, "\n")) {
        char *value = strchr(line, '=');
        *value++ = '\0';
        EXPECT_EQ(UNIT_VTABLE(&next->meta)->deserialize_item(&next->meta, line, value, fds.get()), 0);
    }
    free(lines);
    // All items must be read before this, since coldplug builds the timer from them.
    EXPECT_EQ(UNIT_VTABLE(&next->meta)->coldplug(&next->meta), 0);
    usec_t time = 0;
    EXPECT_EQ(UNIT_VTABLE(&next->meta)->get_timeout(&next->meta, &time), 1);
    EXPECT_EQ(time, deadline);
    // Pointers are compared: the command must be the object in the list of the new unit, not a
    // copy with equal text.
    EXPECT_EQ(next->main_command, next->exec_command[SERVICE_EXEC_START]);
}

TEST_F(Services, GiveTheirSocketBackWhenDescriptorsStay) {
    Socket *socket = as<Socket>(load("a.socket", "[Socket]\nListenStream=/run/a\n"));
    Service *s = as<Service>(load("a.service", "[Service]\nExecStart=/bin/true\n"));
    socket->state = SOCKET_RUNNING;
    // The service is over but still keeps stored descriptors. The socket must treat it as ended,
    // or it would never listen again.
    s->state = SERVICE_DEAD_RESOURCES_PINNED;
    UNIT_VTABLE(&socket->meta)->trigger_notify(&socket->meta, &s->meta);
    EXPECT_EQ(socket->state, SOCKET_LISTENING);
}

// Process 1 must never wait for a file system that somebody runs and stops answering.
TEST_F(Services, StoreFilesThatNeverAnswer) {
    const int device = open("/dev/fuse", O_RDWR | O_CLOEXEC);
    if (device < 0)
        GTEST_SKIP() << "no /dev/fuse: " << strerror(errno);
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/mnt"}}, [&] {
        const std::string options = "fd=" + std::to_string(device) + ",rootmode=40000,user_id=0,group_id=0";
        // Nobody reads from the device, so a request that needs an answer from this file system
        // would block for good.
        ASSERT_EQ(mount("mute", "/mnt", "fuse", 0, options.c_str()), 0) << strerror(errno);
        ManagerInFolder in;
        Unit *u = in.load("a.service", "[Service]\nExecStart=/bin/true\nFileDescriptorStoreMax=2\n");
        const OwnedFDSet fds(fdset_new());
        // O_PATH gets a descriptor for the mount without opening the folder through its file
        // system.
        const int fd = fdset_put_dup(fds.get(), open("/mnt", O_PATH | O_CLOEXEC));
        // If a call below does block, the signal ends the process instead of hanging the whole
        // run.
        alarm(60);
        EXPECT_EQ(UNIT_VTABLE(u)->deserialize_item(u, "fd-store-fd", (std::to_string(fd) + " a 1").c_str(),
                                                   fds.get()),
                  0);
        EXPECT_EQ(as<Service>(u)->n_fd_store, 1u);
        const OwnedStream f(fopen("/dev/null", "w"));
        // Describing the stored descriptors must not ask the file system either.
        UNIT_VTABLE(u)->dump(u, f.get(), "");
        alarm(0);
    });
    close(device);
}
