// Units whose command is stopped while it runs.
#include "core/unit-types/mount.h"
#include "core/unit-types/service.h"
#include "core/unit-types/socket.h"
#include "core/unit-types/swap.h"
#include "core/units/unit-states.h"
#include "tests/core/support/test-manager.h"

#include <signal.h>
#include <sys/wait.h>

struct ControlProcesses : TestManager {
    // Puts a unit straight into a state without starting it. The time limit of an hour is there so
    // that a timer gets armed but can't fire during the test.
    template <typename Type> Type *busy(const char *name, decltype(Type::state) state) {
        Type *o = as<Type>(load(name));
        o->state = state;
        o->timeout_usec = USEC_PER_HOUR;
        return o;
    }
    // What ended the process after the unit was told to stop.
    template <typename Type> int signal_of_stop(Type *o) {
        const pid_t pid = fork();
        // The child does nothing but wait, so a signal is the only thing that ends it.
        if (pid == 0)
            for (;;)
                pause();
        // The unit has to know the process before stop() is called, or there would be nobody to
        // signal.
        EXPECT_EQ(pidref_set_pid(&o->control_pid, pid), 0);
        (void) UNIT_VTABLE(&o->meta)->stop(&o->meta);
        int status = 0;
        // Waits here and not through the manager's event loop, so the unit never hears of the end
        // and keeps the state that stop() gave it. If stop() sent no signal, this would wait
        // forever.
        EXPECT_EQ(waitpid(pid, &status, 0), pid);
        return WIFSIGNALED(status) ? WTERMSIG(status) : -1;
    }
};

TEST_F(ControlProcesses, AreSignalledAndGetTime) {
    Mount *mount = busy<Mount>("mnt.mount", MOUNT_MOUNTING);
    EXPECT_EQ(signal_of_stop(mount), SIGTERM);
    EXPECT_EQ(mount->state, MOUNT_UNMOUNTING_SIGTERM);
    // The timer matters as much as the signal: without it, a process that ignores SIGTERM would
    // hold the unit in this state for good.
    EXPECT_NE(mount->timer_event_source, nullptr);

    Swap *swap = busy<Swap>("dev-x.swap", SWAP_CLEANING);
    // A swap that is being cleaned has nothing to shut down in order, so it gets SIGKILL at once.
    EXPECT_EQ(signal_of_stop(swap), SIGKILL);
    EXPECT_EQ(swap->state, SWAP_DEACTIVATING_SIGKILL);
    EXPECT_NE(swap->timer_event_source, nullptr);

    Socket *socket = busy<Socket>("a.socket", SOCKET_START_PRE);
    EXPECT_EQ(signal_of_stop(socket), SIGTERM);
    EXPECT_EQ(socket->state, SOCKET_STOP_PRE_SIGTERM);
    EXPECT_NE(socket->timer_event_source, nullptr);
}

TEST_F(ControlProcesses, WithoutOneTheUnitIsDead) {
    // No control process is set here. As no signal is due and no end will be reported, a single
    // stop() must carry the unit all the way to dead.
    Mount *mount = busy<Mount>("mnt.mount", MOUNT_MOUNTING);
    (void) UNIT_VTABLE(&mount->meta)->stop(&mount->meta);
    EXPECT_EQ(mount->state, MOUNT_DEAD);
    Swap *swap = busy<Swap>("dev-x.swap", SWAP_ACTIVATING);
    (void) UNIT_VTABLE(&swap->meta)->stop(&swap->meta);
    EXPECT_EQ(swap->state, SWAP_DEAD);
    Socket *socket = busy<Socket>("a.socket", SOCKET_START_POST);
    (void) UNIT_VTABLE(&socket->meta)->stop(&socket->meta);
    EXPECT_EQ(socket->state, SOCKET_DEAD);
}

TEST_F(ControlProcesses, StartsThatWaitForTheirEndDoNotCount) {
    const auto test = [](auto *o) {
        Unit *u = &o->meta;
        // One start an hour: the second one that counts is refused.
        u->start_ratelimit = {.interval = USEC_PER_HOUR, .burst = 1};
        const auto stopping = o->state;
        // Three tries would break the limit if they counted. While the unit is stopping, each is
        // let through and leaves the state as it was.
        for (int i = 0; i < 3; i++)
            EXPECT_EQ(UNIT_VTABLE(u)->can_start(u), 1) << u->id;
        EXPECT_EQ(o->state, stopping) << u->id;
        // From the zero state starts count again. The first uses up the burst, which proves that
        // the three before took nothing from it; the second is refused and leaves the unit failed.
        o->state = {};
        EXPECT_EQ(UNIT_VTABLE(u)->can_start(u), 1) << u->id;
        EXPECT_LT(UNIT_VTABLE(u)->can_start(u), 0) << u->id;
        EXPECT_EQ(unit_active_state(u), UNIT_FAILED) << u->id;
    };
    test(busy<Mount>("mnt.mount", MOUNT_UNMOUNTING));
    test(busy<Swap>("dev-x.swap", SWAP_DEACTIVATING));
    test(busy<Socket>("a.socket", SOCKET_STOP_PRE));
    Service *service = as<Service>(load("a.service"));
    service->state = SERVICE_STOP_SIGTERM;
    test(service);
}
