// Units whose surroundings failed while the manager was replaced, or that were in the middle of something.
#include "core/unit-types/automount.h"
#include "core/unit-types/device.h"
#include "core/unit-types/mount.h"
#include "core/unit-types/scope.h"
#include "core/unit-types/service.h"
#include "core/unit-types/socket.h"
#include "core/unit-types/timer.h"
#include "core/units/unit-state-lines.h"
#include "core/units/unit-states.h"
#include "shared/collections/descriptor-set.h"
#include "tests/core/support/test-manager.h"
#include "tests/support/written-text.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/wait.h>

namespace {

struct RestoredUnits : TestManager {
    // Makes a unit by name without reading any file, and so has to mark it as loaded by hand.
    template <typename Type> Type *unit(const char *name) {
        Unit *u = nullptr;
        EXPECT_EQ(unit_new_for_name(m, sizeof(Type), name, &u), 0);
        u->load_state = UNIT_LOADED;
        return as<Type>(u);
    }
};

// What one manager reads of the former one, it writes for the next one.
TEST_F(RestoredUnits, GoFromManagerToManager) {
    // The lines are both the input and the expected output, so they must stand in the order in
    // which they are written. A status text with a line break is kept escaped, as a real one would
    // end the entry. The path with a space shows that the path is the rest of its line. The job
    // ends with an empty line of its own.
    static constexpr struct {
        const char *name, *file, *lines;
    } cases[] = {
        {"a.service", "[Service]\nExecStart=/bin/true\n",
         "result=timeout\nreload-result=signal\nmain-pid-known=yes\nbus-name-good=yes\nbus-name-owner=:1.5\n"
         "n-restarts=3\nflush-n-restarts=yes\nstatus-text=half a\\nb\nmain-exec-status-pid=9\n"
         "main-exec-status-start=1 2\nmain-exec-status-exit=3 4\nmain-exec-status-code=1\n"
         "main-exec-status-status=7\nnotify-access-override=exec\nwatchdog-timestamp=5 "
         "6\nforbid-restart=yes\nlacked-room=yes\n"
         "watchdog-override-usec=77\nwatchdog-original-usec=88\nreload-begin-usec=99\n"
         "notify-state=stopping\nstatus-errno=2\n"},
        {"a.socket", "[Socket]\nListenStream=/run/a\n", "result=timeout\nn-accepted=3\nn-refused=4\n"},
        {"a.timer", "[Timer]\nOnActiveSec=1\n",
         "result=resources\nlast-trigger-realtime=5\nlast-trigger-monotonic=6\n"},
        {"a.path", "[Path]\nPathExists=/x y\n", "result=resources\npath-spec=PathExists 1 /x y\n"},
        {"mnt.mount", "[Mount]\nWhat=tmpfs\nWhere=/mnt\n",
         "result=timeout\nreload-result=signal\nn-retry-umount=3\n"},
        {"a.scope", "[Scope]\n", "result=timeout\nwas-abandoned=yes\ncontroller=:1.7\n"},
        {"a.target", "[Unit]\nDefaultDependencies=no\n",
         "job\njob-id=7\njob-type=stop\njob-state=waiting\njob-irreversible=yes\njob-sent-dbus-new-signal="
         "yes\n"
         "job-ignore-order=yes\njob-begin=8\njob-begin-running=9\n\n"},
    };
    // Lines that units of every type have. They are searched for apart from the others, so their
    // place in the output is free.
    static constexpr char of_all[] =
        "state-change-timestamp=1 2\ninactive-exit-timestamp=3 4\nactive-enter-timestamp=5 6\n"
        "active-exit-timestamp=7 8\ninactive-enter-timestamp=9 10\ncondition-timestamp=11 12\n"
        "assert-timestamp=13 14\n";
    for (const auto &c : cases) {
        Unit *u = load(c.name, c.file);
        // The empty line at the end closes the unit's entry.
        std::string lines = std::string(c.lines) + of_all + "\n";
        const OwnedFDSet fds(fdset_new());
        FILE *f = fmemopen(lines.data(), lines.size(), "r");
        EXPECT_EQ(unit_deserialize_state(u, f, fds.get()), 0);
        fclose(f);
        const std::string text =
            written([&](FILE *to) { (void) unit_serialize_state(u, to, fds.get(), false); });
        EXPECT_THAT(text, testing::AllOf(testing::HasSubstr(c.lines), testing::HasSubstr(of_all)));
    }
}

// As where other programs have used up what the kernel gives of something.
TEST_F(RestoredUnits, StayWhileNobodyCanListThem) {
    rlimit files;
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &files), 0);
    // With a limit of 0 no further descriptor can be opened, while those already open go on
    // working. The hard limit is kept, as an ordinary process couldn't raise it again.
    const rlimit none = {0, files.rlim_max};
    // First the lists can be read and these units aren't in them, so they become inactive. Then
    // the lists can't be read, which says nothing about the units, so they must stay active. The
    // names differ because the units of the first round are still in the manager.
    for (const bool listed : {true, false}) {
        auto *device = unit<Device>(listed ? "dev-a.device" : "dev-b.device");
        device->deserialized_state = DEVICE_PLUGGED;
        device->deserialized_found = DEVICE_FOUND_VORN;
        auto *mount = unit<Mount>(listed ? "nowhere-a.mount" : "nowhere-b.mount");
        mount->deserialized_state = MOUNT_MOUNTED;

        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, listed ? &files : &none), 0);
        for (const UnitVTable *type : {&device_vtable, &mount_vtable})
            type->enumerate(m);
        // The limit is lifted before the units are restored, so that only the listing suffers from
        // it.
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &files), 0);
        for (Unit *u : {&device->meta, &mount->meta}) {
            EXPECT_EQ(UNIT_VTABLE(u)->coldplug(u), 0);
            UNIT_VTABLE(u)->catchup(u);
            EXPECT_EQ(unit_active_state(u), listed ? UNIT_INACTIVE : UNIT_ACTIVE) << u->id;
        }
    }
}

TEST_F(RestoredUnits, MaskedServicesKeepTheirDescriptors) {
    auto *s = unit<Service>("a.service");
    s->meta.load_state = UNIT_MASKED;
    const OwnedFDSet fds(fdset_new());
    // The entry names the descriptor by its number within fds, so the same set has to be passed
    // along with it.
    const std::string stored = std::to_string(fdset_put_dup(fds.get(), STDERR_FILENO)) + " x 0";
    EXPECT_GE(UNIT_VTABLE(&s->meta)->deserialize_item(&s->meta, "fd-store-fd", stored.c_str(), fds.get()), 0);
    // The service is masked, but its descriptor was handed over by the former manager and would be
    // lost if it weren't taken.
    EXPECT_EQ(s->n_fd_store, 1u);
}

// With its pipe gone, nothing may be left that a later start or the end of the unit trips over.
TEST_F(RestoredUnits, AutomountsThatNobodyCanServeAreOver) {
    auto *a = unit<Automount>("nowhere-at-all.automount");
    a->deserialized_state = AUTOMOUNT_WAITING;
    // A token is restored but no pipe, as if the descriptor hadn't made it across.
    ASSERT_EQ(UNIT_VTABLE(&a->meta)->deserialize_item(&a->meta, "token", "7", nullptr), 0);
    // Returns 0 all the same: one automount that can't go on is no reason for restoring to fail.
    EXPECT_EQ(UNIT_VTABLE(&a->meta)->coldplug(&a->meta), 0);
    EXPECT_EQ(a->state, AUTOMOUNT_DEAD);
    EXPECT_LT(a->pipe_fd, 0);
}

// Their files name another unit now, which doesn't run.
TEST_F(RestoredUnits, TriggersDontWaitForTheEndOfOthers) {
    add_file("a.service", "[Service]\nExecStart=/bin/true\n");
    auto *timer = as<Timer>(load("a.timer", "[Timer]\nOnCalendar=daily\n"));
    auto *socket = as<Socket>(load("a.socket", "[Socket]\nListenStream=/run/a\n"));
    auto *accepting = as<Socket>(load("b.socket", "[Socket]\nListenStream=/run/b\nAccept=yes\n"));
    // All three are said to have something running, while a.service is loaded but was never
    // started.
    timer->deserialized_state = TIMER_RUNNING;
    socket->deserialized_state = accepting->deserialized_state = SOCKET_RUNNING;
    // The order is that of a real restart: coldplug() takes over the saved state, and catchup()
    // then compares it with how things are now. Left in their running states, these units would
    // wait for an end that never comes, and trigger nothing more.
    for (Unit *u : {&timer->meta, &socket->meta, &accepting->meta}) {
        EXPECT_EQ(UNIT_VTABLE(u)->coldplug(u), 0);
        UNIT_VTABLE(u)->catchup(u);
    }
    EXPECT_EQ(timer->state, TIMER_WAITING);
    EXPECT_EQ(socket->state, SOCKET_LISTENING);
    // With Accept=yes there is a service for each connection and not a single one to look at, yet
    // the outcome must be the same.
    EXPECT_EQ(accepting->state, SOCKET_LISTENING);
}

// It waits for the process that gives its group to a user, not for any that it is to take in.
TEST_F(RestoredUnits, ScopesWaitForTheirHelperAlone) {
    auto *s = unit<Scope>("a.scope");
    s->deserialized_state = SCOPE_START_CHOWN;
    // The time limit counts from the last change of state, so that moment has to be a recent one.
    s->meta.state_change_timestamp.monotonic = now(CLOCK_MONOTONIC);
    // No such process is started; its end is reported by hand below.
    s->control_pid.pid = 4711;
    EXPECT_EQ(UNIT_VTABLE(&s->meta)->coldplug(&s->meta), 0);
    usec_t limit;
    // A result of 1 means that there is a limit, so a helper that hangs can't block the scope
    // forever.
    EXPECT_EQ(UNIT_VTABLE(&s->meta)->get_timeout(&s->meta, &limit), 1);
    // A process other than the helper fails with the same code, and the scope goes on waiting. The
    // identical news about 4711 then makes it fail, so the process number is what makes the
    // difference.
    UNIT_VTABLE(&s->meta)->sigchld_event(&s->meta, 4712, CLD_EXITED, 1);
    EXPECT_EQ(s->state, SCOPE_START_CHOWN);
    UNIT_VTABLE(&s->meta)->sigchld_event(&s->meta, 4711, CLD_EXITED, 1);
    EXPECT_EQ(s->state, SCOPE_FAILED);
}

} // namespace
