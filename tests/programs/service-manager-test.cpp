/*
 * Boots the manager as process 1 of small machines and judges it by its log and by the files that
 * its services leave in /srv, which the test sees as the machine's folder. A test usually writes
 * units, boots some of them, acts on the machine by signals, sockets or bus calls, and then looks
 * for the traces. Bus calls go to the manager's private socket and so have to be made within
 * machine.inside. Before a test says that something did not happen, it waits for an event by which
 * it would have happened.
 */
#include "libcorvane/cv-bus/bus-error.h"
#include "libcorvane/cv-bus/cv-bus.h"
#include "tests/programs/small-machine.h"
#include "tests/support/file-system-image.h"
#include "tests/support/log-daemon.h"
#include "tests/support/private-bus.h"

#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

using testing::AllOf;
using testing::AnyOf;
using testing::HasSubstr;
using testing::Not;

// The commands stand in single quotes and so can't contain any. The manager puts in variables and
// specifiers before the shell sees the line: "$$LISTEN_FDS" reaches the shell as $LISTEN_FDS, and
// "%p" as the first part of the unit's name. The line break at the end lets further settings
// follow.
static std::string shell(const std::string &commands) { return "ExecStart=/bin/sh -c '" + commands + "'\n"; }

// Calls a service from outside of the machine, through the socket's file in the shared folder. A
// failed connection is noted, but the descriptor is returned all the same. It belongs to the
// caller, and how long it stays open matters to several tests.
static int call(const SmallMachine &machine, const char *name) {
    const int fd = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_un address = {AF_UNIX, {}};
    strcpy(address.sun_path, machine.folder.path(name).c_str());
    EXPECT_EQ(connect(fd, reinterpret_cast<sockaddr *>(&address), sizeof address), 0) << strerror(errno);
    return fd;
}

// From inside of the machine.
static OwnedBus connect_to_manager() {
    // This speaks to the manager directly, so no message broker has to run in the machine. For the
    // same reason the callers give nullptr as the destination.
    OwnedBus bus;
    EXPECT_EQ(cv_bus_new(Out(bus)), 0);
    EXPECT_EQ(cv_bus_set_address(bus.get(), "unix:path=/run/corvane/private"), 0);
    EXPECT_GE(cv_bus_start(bus.get()), 0);
    return bus;
}

// Makes a connection for each call and waits for the answer. After that the manager has taken the
// request, but a job that it queued may still be under way. The values go through C varargs and
// must have the very types that the signature names: a "t" needs a uint64_t, not a plain number.
static OwnedMessage call_manager(const char *member, const char *types, auto... values) {
    const OwnedBus bus = connect_to_manager();
    BusError error;
    OwnedMessage answer;
    const int r =
        cv_bus_call_method(bus.get(), nullptr, "/org/freedesktop/corvane1",
                           "org.freedesktop.corvane1.Manager", member, &error, Out(answer), types, values...);
    EXPECT_GE(r, 0) << member << ": " << BusErrorText(&error, r).text;
    return answer;
}

TEST(ServiceManager, StartsUnitsInOrder) {
    in_small_machine([](SmallMachine &machine) {
        // A oneshot counts as started when its command has ended. If the manager didn't wait for
        // that, the sleep would let the others write their lines first.
        machine.unit("first.service",
                     "[Service]\nType=oneshot\n" + shell("sleep 0.3; echo first >> /srv/order"));
        // The program tells that it is ready after 0.3 seconds, and ExecStartPost= runs only after
        // that. So "ready" in the file stands for the message, not for the mere start of the
        // process.
        machine.unit("ready.service", "[Unit]\nRequires=first.service\nAfter=first.service\n"
                                      "[Service]\nType=notify\nExecStart=" READY_SERVICE " 0.3\n"
                                      "ExecStartPost=/bin/sh -c 'echo ready >> /srv/order'\n");
        machine.unit("last.service", "[Unit]\nRequires=ready.service\nAfter=ready.service\n[Service]\n" +
                                         shell("echo last >> /srv/order; exec sleep 100"));
        // With Type=exec the start itself fails if the program can't be run, which is what keeps
        // dependent.service from starting. With Type=simple the start would count as done before
        // that is known.
        machine.unit("broken.service", "[Service]\nType=exec\nExecStart=/nowhere/program\n");
        machine.unit("dependent.service",
                     "[Unit]\nRequires=broken.service\nAfter=broken.service\n[Service]\n" +
                         shell("echo no >> /srv/order"));
        machine.boot("last.service broken.service dependent.service");
        EXPECT_TRUE(machine.writes("order", "last"));
        // Comparing the whole text also shows that dependent.service has not written its "no".
        EXPECT_EQ(machine.text("order"), "first\nready\nlast\n");
        EXPECT_TRUE(machine.logs("broken.service: Main process exited, code=exited, status=203/EXEC"));
    });
}

TEST(ServiceManager, StartsServicesForSocketsAndTimers) {
    in_small_machine([](SmallMachine &machine) {
        // With Accept=yes each connection gets an instance of echo@.service. The connection is its
        // standard input, and its output goes there as well, so that cat sends back what it reads.
        machine.unit("echo.socket", "[Socket]\nListenStream=/srv/echo\nAccept=yes\n");
        machine.unit("echo@.service", "[Service]\nStandardInput=socket\nExecStart=/bin/cat\n");
        // Without Accept= the service gets the listening socket itself, as descriptor 3. The name
        // given here comes back in LISTEN_FDNAMES, which makes the expected line "1 door
        // socket:[".
        machine.unit("passed.socket", "[Socket]\nListenStream=/srv/passed\nFileDescriptorName=door\n");
        machine.unit("passed.service", "[Service]\n" + shell("echo $$LISTEN_FDS $$LISTEN_FDNAMES $$(readlink "
                                                             "/proc/self/fd/3) > /srv/got; exec sleep 100"));
        machine.unit("tick.timer", "[Timer]\nOnActiveSec=200ms\nAccuracySec=1ms\n");
        machine.unit("tick.service", "[Service]\nType=oneshot\n" + shell("echo tick > /srv/tick"));
        machine.boot("echo.socket passed.socket tick.timer");
        // A call to a socket that isn't there yet would fail at once, so the boot has to be
        // through first.
        EXPECT_TRUE(machine.logs("default.target: Job"));
        EXPECT_TRUE(machine.writes("tick", "tick"));

        const int echo = call(machine, "echo");
        // Five bytes are read into eight that are zero, which leaves the end mark that the
        // comparison as a string needs.
        char answer[8] = {};
        EXPECT_EQ(write(echo, "hello", 5), 5);
        EXPECT_EQ(read(echo, answer, sizeof answer), 5);
        EXPECT_STREQ(answer, "hello");
        close(echo);
        // Hanging up at once is enough: the connection has reached the queue of the listening
        // socket, and that starts the service.
        close(call(machine, "passed"));
        EXPECT_TRUE(machine.writes("got", "1 door socket:["));
    });
}

// Whoever calls or writes meanwhile is served as soon as there is room again, and nothing stays of the starts
// that failed.
TEST(ServiceManager, PortsAndPathsOutliveALackOfProcesses) {
    // The machine has the pids controller in a hierarchy of its own, so a service can forbid new
    // processes altogether by writing 0 to pids.max. Meanwhile the test puts down a letter and
    // calls at the door, and both must be served once the limit is gone.
    in_small_machine(
        [](SmallMachine &machine) {
            // lack.service reads from this pipe and so holds the limit until the test opens the
            // other end. There is no guessing of times.
            ASSERT_EQ(mkfifo(machine.folder.path("end").c_str(), 0600), 0);
            machine.unit("door.socket", "[Socket]\nListenStream=/srv/door\n");
            // One start per second is allowed, so a start that fails soon meets the limit. The
            // private directories give each failed start something to leave behind.
            machine.unit("door.service",
                         "[Unit]\nStartLimitBurst=1\nStartLimitIntervalSec=1s\n[Service]\nPrivateTmp=yes\n" +
                             shell("echo open > /srv/opened; exec sleep 100"));
            machine.unit("letter.path", "[Path]\nPathExists=/srv/letter\n");
            machine.unit("letter.service", "[Unit]\nStartLimitIntervalSec=1s\n[Service]\nRestart=on-failure\n"
                                           "RestartSec=1ms\nExecStart=/bin/mv /srv/letter /srv/read\n");
            // It starts after the socket and the path unit, which are thus at work before the lack
            // begins. While the limit is 0, its shell uses nothing but built-in commands, as it
            // couldn't start a program either.
            machine.unit("lack.service",
                         "[Unit]\nAfter=door.socket letter.path\n[Service]\n" +
                             shell("cd /sys/fs/cgroup/pids; echo 0 > pids.max; "
                                   "echo begins > /srv/lack; read x < /srv/end; echo max > pids.max"));
            machine.boot("door.socket letter.path lack.service");
            ASSERT_TRUE(machine.writes("lack", "begins"));
            machine.folder.file("letter", "news");
            // The restarts follow each other within a millisecond, so they soon run into the start
            // limit. The path unit has to try again after that.
            EXPECT_TRUE(machine.logs("letter.service: Start request repeated too quickly."));
            const int door = call(machine, "door");
            // The socket must go back to listening rather than fail. The call stays in its queue,
            // since door is still open.
            EXPECT_TRUE(machine.logs("door.socket: Changed running -> listening"));
            // Opening the pipe lets the waiting read go on, and lack.service then lifts the limit.
            std::ofstream(machine.folder.path("end")) << "now" << std::endl;
            EXPECT_TRUE(machine.writes("opened", "open"));
            EXPECT_TRUE(machine.writes("read", "news"));
            close(door);
            machine.inside([] {
                EXPECT_TRUE(wait_until([] { // only that of the service that runs stays
                    return std::distance(std::filesystem::directory_iterator("/var/tmp"), {}) == 1;
                }));
            });
        },
        {"pids"});
}

// Nobody waits for a service that won't ever come.
TEST(ServiceManager, PortsCloseWhenTheirServiceLacksAFile) {
    // A missing EnvironmentFile= without a "-" in front makes each start fail before any program
    // runs. The waiting connection starts the service again and again until the start limit is
    // met, and then the socket has to give up.
    in_small_machine([](SmallMachine &machine) {
        machine.unit("door.socket", "[Socket]\nListenStream=/srv/door\n");
        machine.unit("door.service", "[Service]\nEnvironmentFile=/nowhere\nExecStart=/bin/true\n");
        machine.boot("door.socket");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        // This must stay open until the socket has failed, because it is the waiting call that
        // causes the further starts.
        const int door = call(machine, "door");
        EXPECT_TRUE(machine.logs("door.socket: Failed with result 'service-start-limit-hit'."));
        close(door);
    });
}

TEST(ServiceManager, RestartsWhatFails) {
    in_small_machine([](SmallMachine &machine) {
        // Each run first compares its own ID with the link that the manager keeps for the unit,
        // and only then adds its line. The first and second run find 1 and 2 lines and fail. The
        // third finds 3 and succeeds, so that Restart=on-failure has no more reason to act.
        machine.unit("again.service",
                     "[Service]\nRestart=on-failure\nRestartMode=direct\nRestartSec=50ms\n" +
                         shell("test $$INVOCATION_ID = $$(readlink /run/corvane/units/invocation:%n) && "
                               "echo run >> /srv/runs; test $$(wc -l < /srv/runs) = 3"));
        machine.boot("again.service");
        EXPECT_TRUE(machine.writes("runs", "run\nrun\nrun\n"));
        // Six times the delay of 50 ms before a restart, so a fourth run would show in the file by
        // now.
        usleep(300000);
        EXPECT_EQ(machine.text("runs"), "run\nrun\nrun\n");
    });
}

// What comes while they wait for others to stop first isn't lost.
TEST(ServiceManager, TimersAndPathsGoOnWhenTheirStopIsCanceled) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("tick.timer", "[Timer]\nOnActiveSec=1s\nAccuracySec=1ms\n");
        machine.unit("tick.service", "[Service]\nType=oneshot\n" + shell("echo tick > /srv/tick"));
        machine.unit("notes.path", "[Path]\nPathModified=/srv/note\n");
        machine.unit("notes.service", "[Service]\nType=oneshot\n" + shell("echo noted > /srv/noted"));
        // It is ordered after the timer and the path unit, so they may stop only when it has
        // stopped, and its ExecStop= takes 100 seconds. That keeps their stop jobs waiting for as
        // long as the test needs.
        machine.unit("slow.service", "[Unit]\nRequires=tick.timer notes.path\nAfter=tick.timer notes.path\n"
                                     "[Service]\nExecStart=/bin/sleep 100\nExecStop=/bin/sleep 100\n");
        machine.boot("slow.service");
        EXPECT_TRUE(machine.logs("slow.service: Changed dead -> running"));
        machine.inside([] {
            for (const char *unit : {"tick.timer", "notes.path"})
                call_manager("StopUnit", "ss", unit, "replace");
        });
        // Both events happen while the stop jobs wait: the note is written now, and the timer
        // elapses one second after its start.
        machine.folder.file("note", "new");
        EXPECT_TRUE(machine.logs("tick.timer: Timer elapsed."));
        // Drops the waiting stop jobs. The timer and the path unit stay active and have to catch
        // up on what they put off.
        machine.inside([] { call_manager("ClearJobs", ""); });
        EXPECT_TRUE(machine.writes("tick", "tick"));
        EXPECT_TRUE(machine.writes("noted", "noted"));
    });
}

TEST(ServiceManager, ActsOnWhatHappens) {
    in_small_machine([](SmallMachine &machine) {
        // Each unit writes to a file with its own name, as hangs.service does to /srv/hangs. The
        // line then holds the result and the exit status or signal.
        const std::string result =
            "ExecStopPost=/bin/sh -c 'echo $$SERVICE_RESULT $$EXIT_STATUS > /srv/%p'\n";
        machine.unit("fails.service", "[Unit]\nOnFailure=helps@%n.service\n[Service]\n" + shell("exit 3"));
        machine.unit("helps@.service",
                     "[Service]\nType=oneshot\n" +
                         shell("echo %i $$MONITOR_SERVICE_RESULT $$MONITOR_EXIT_STATUS > /srv/helped"));
        // The program tells that it is ready, but sends no sign of life after that. When the
        // watchdog's second is over it gets SIGABRT, hence "watchdog ABRT".
        machine.unit("hangs.service",
                     "[Service]\nType=notify\nWatchdogSec=1\n" + result + "ExecStart=" READY_SERVICE "\n");
        // BindsTo= takes it down with hangs.service. For itself that is an ordinary stop by
        // SIGTERM, hence "success TERM".
        machine.unit("follows.service", "[Unit]\nBindsTo=hangs.service\nAfter=hangs.service\n"
                                        "[Service]\nExecStart=/bin/sleep 100\n" +
                                            result);
        machine.unit("mnt.mount", "[Mount]\nWhat=tmpfs\nWhere=/mnt\nType=tmpfs\n"
                                  "Options=x-note=disk-by\\x2dlabel-a,mode=0700\n");
        // Nobody names mnt.mount at the boot. It is started because /mnt lies on the way to
        // /mnt/x.
        machine.unit("sees.service", "[Unit]\nRequiresMountsFor=/mnt/x\n[Service]\nType=oneshot\n" +
                                         shell("grep \" /mnt \" /proc/mounts > /srv/mounted"));
        machine.unit("notes.path", "[Path]\nPathExists=/srv/new\nPathExists=/srv/newer\n");
        // Moving the file away ends the condition that started the service. Otherwise the path
        // unit would start it again at once.
        machine.unit("notes.service", "[Service]\nType=oneshot\n" + shell("mv $$TRIGGER_PATH /srv/noted"));
        // The first process ends well, but the PID file that it promised doesn't come, and its
        // child is gone after 0.2 seconds. With nothing left to follow, the result is "protocol".
        machine.unit("dies.service",
                     "[Service]\nType=forking\nPIDFile=/run/never\n" + result + shell("sleep 0.2 & exit 0"));
        machine.boot("fails.service hangs.service follows.service sees.service notes.path dies.service");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.folder.file("new", "news");
        EXPECT_TRUE(machine.writes("helped", "fails.service exit-code 3"));
        EXPECT_TRUE(machine.writes("hangs", "watchdog ABRT"));
        EXPECT_TRUE(machine.writes("follows", "success TERM"));
        EXPECT_TRUE(machine.writes("dies", "protocol"));
        EXPECT_TRUE(machine.writes("mounted", "tmpfs /mnt tmpfs"));
        EXPECT_TRUE(machine.writes("noted", "news"));
        // Comes after the first file has been dealt with, to show that the path unit watches again
        // and names the path that was found this time.
        machine.folder.file("newer", "more");
        EXPECT_TRUE(machine.writes("noted", "more"));
    });
}

// Services that start and restart in unusual ways, one of them with a trap for who reads its PID file.
TEST(ServiceManager, ServicesEndAsTheyShould) {
    in_small_machine([](SmallMachine &machine) {
        // The PID file is a pipe without a writer, and whoever opens it for reading in the plain
        // way would stand still. If the manager did so, neither the timeout of 300 ms nor any
        // other unit would get its turn.
        machine.unit("trap.service", "[Service]\nType=forking\nPIDFile=/run/trap/pid\nTimeoutStartSec=300ms\n"
                                     "User=daemon\nRuntimeDirectory=trap\n" +
                                         shell("mkfifo /run/trap/pid; sleep 100 &"));
        // The shell ends at once and leaves its work to a child. ExitType=cgroup keeps the service
        // alive as long as its group has processes, and NotifyAccess=all lets the child report
        // although it isn't the main process.
        machine.unit("late.service",
                     "[Service]\nType=notify\nNotifyAccess=all\nExitType=cgroup\n" +
                         shell("(sleep 0.3; echo ready > /srv/late; exec " READY_SERVICE ") &"));
        // It finds the file only if its start has really waited for the message of late.service.
        machine.unit("follower.service", "[Unit]\nAfter=late.service\n[Service]\nType=oneshot\n" +
                                             shell("cat /srv/late > /srv/followed"));
        // Works just once, since the folder exists the second time. Each restart of again.service
        // needs this unit anew, so the first restart fails for its sake and must end in "dead"
        // instead of waiting on.
        machine.unit("once.service", "[Service]\nType=oneshot\n" + shell("mkdir /srv/once"));
        machine.unit("again.service", "[Unit]\nRequires=once.service\nAfter=once.service\n"
                                      "[Service]\nRestart=always\nExecStart=/bin/true\n");
        machine.unit("device.service",
                     "[Service]\nType=oneshot\nPIDFile=/srv/device\n" + shell("mknod /srv/device c 1 3"));
        machine.boot("trap.service follower.service late.service again.service device.service");
        EXPECT_TRUE(machine.writes("followed", "ready"));
        EXPECT_TRUE(machine.logs("again.service: Changed auto-restart-queued -> dead"));
        EXPECT_TRUE(machine.logs("trap.service: Failed with result 'timeout'"));
        // As long as the unit holds its resources, a file that is still there would prove nothing.
        EXPECT_TRUE(machine.logs("device.service: Releasing resources"));
        EXPECT_TRUE(machine.folder.has("device")); // no PID file, though it was named as one
    });
}

TEST(ServiceManager, EndsWhatWaitsForAStartThatFails) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("fails.service", "[Service]\nType=oneshot\n" + shell("sleep 0.3; exit 1"));
        // Its start fails because that of fails.service does. The two below are started for it or
        // with it and don't wait for it, so they already run by then: one is no longer needed, the
        // other is bound to a unit that didn't come.
        machine.unit("never.service", "[Unit]\nRequires=fails.service\nAfter=fails.service\n"
                                      "Wants=helps.service\n[Service]\nExecStart=/bin/sleep 100\n");
        machine.unit("helps.service", "[Unit]\nStopWhenUnneeded=yes\n[Service]\nExecStart=/bin/sleep 100\n");
        machine.unit("bound.service", "[Unit]\nBindsTo=never.service\n[Service]\nExecStart=/bin/sleep 100\n");
        machine.boot("bound.service");
        EXPECT_TRUE(machine.logs("helps.service: Deactivated successfully."));
        EXPECT_TRUE(machine.logs("bound.service: Deactivated successfully."));
    });
}

TEST(ServiceManager, ServicesOutliveReloadAndReexecution) {
    in_small_machine([](SmallMachine &machine) {
        // Adds a line at each stop. The count of the lines tells at the end whether the service
        // was stopped on the way.
        machine.unit("stays.service", "[Service]\nType=notify\nExecStart=" READY_SERVICE "\nRestart=always\n"
                                      "ExecStopPost=/bin/sh -c 'echo stopped >> /srv/ends'\n");
        machine.unit("door.socket", "[Socket]\nListenStream=/srv/door\n");
        machine.unit("door.service", "[Service]\n" + shell("echo opened > /srv/opened; exec sleep 100"));
        // No file exists for also.service yet, so the manager knows it as a unit that wasn't
        // found. After the reload the same name belongs to a service that runs.
        machine.boot("also.service stays.service door.socket");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        EXPECT_EQ(symlink("stays.service", "/etc/corvane/system/also.service"), 0); // a name that was free
        machine.unit("stays.service",
                     "[Unit]\nDescription=Renamed\n[Service]\nType=notify\nExecStart=" READY_SERVICE "\n"
                     "ExecStopPost=/bin/sh -c 'echo stopped >> /srv/ends'\n");
        // SIGHUP makes the manager read its units again, and SIGTERM makes it execute itself anew.
        // In both cases it has to write down its state and take it up again without touching the
        // services.
        machine.send(SIGHUP);
        EXPECT_TRUE(machine.logs("Reloading."));
        machine.send(SIGTERM);
        EXPECT_TRUE(machine.logs("Reexecuting."));
        EXPECT_EQ(machine.text("ends"), "");
        machine.send(SIGRTMIN + 4);
        // When process 1 of a PID namespace powers the machine off, Linux ends it by SIGINT; a
        // reboot would show as SIGHUP. Comparing with SIGINT thus tells an orderly end from a
        // crash and from a reboot.
        EXPECT_EQ(machine.end(), SIGINT);
        // One line means that the service ran through, and that its two names were stopped as one
        // unit.
        EXPECT_EQ(machine.text("ends"), "stopped\n");
    });
}

TEST(ServiceManager, AFirstBootGoesOnAfterAReexecution) {
    in_small_machine([](SmallMachine &machine) {
        // The service asks for the reexecution in the middle of the boot and then stays for half a
        // second, so that the start of late.service is still waiting when the next manager takes
        // over.
        machine.unit("early.service", "[Service]\nType=oneshot\n" + shell("kill -TERM 1; sleep 0.5"));
        machine.unit("late.service", "[Unit]\nAfter=early.service\nConditionFirstBoot=yes\n"
                                     "[Service]\nType=oneshot\n" +
                                         shell("echo first > /srv/late"));
        // Without this file the boot counts as the first one. The next manager has to be told of
        // that, as it can't see it from the file any more once an ID has been written.
        unlink("/etc/machine-id");
        machine.boot("early.service late.service");
        EXPECT_TRUE(machine.writes("late", "first"));
    });
}

// The manager raises the limit for itself alone.
TEST(ServiceManager, CommandsKeepTheUsualLimitOfFilesAfterAReexecution) {
    in_small_machine([](SmallMachine &machine) {
        // A service that restarts every 20 ms shows the limit again and again.
        // StartLimitIntervalSec=0 turns off the start limit, which would stop that after a few
        // runs.
        machine.unit("files.service", "[Unit]\nStartLimitIntervalSec=0\n[Service]\nRestart=always\n"
                                      "RestartSec=20ms\n" +
                                          shell("ulimit -n >> /srv/files"));
        // The soft limit comes first, then the hard one. It is set before the boot, so the manager
        // inherits it, and it has to give 1024 to its commands, not the value to which it raises
        // its own.
        const rlimit usual = {1024, 4096};
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &usual), 0);
        machine.boot("files.service");
        EXPECT_TRUE(machine.writes("files", "1024\n"));
        machine.send(SIGTERM);
        EXPECT_TRUE(machine.logs("Reexecuting."));
        // Emptied once the manager is about to be replaced, so that the lines counted next belong
        // to the time after that.
        machine.folder.file("files", "");
        EXPECT_TRUE(machine.writes("files", "1024\n1024\n1024\n"));
    });
}

TEST(ServiceManager, StartsServicesInFrozenSlices) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("old.service", "[Service]\nSlice=cold.slice\nExecStart=/bin/sleep 100\n");
        // Type=notify matters here: the unit gets to "running" only if its program really runs,
        // which it couldn't in a frozen group.
        machine.unit("new.service",
                     "[Service]\nType=notify\nSlice=cold.slice\nExecStart=" READY_SERVICE "\n");
        machine.boot("old.service");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.inside([] {
            // The slice is frozen while old.service is in it, and the start is asked for right
            // after that, without anybody thawing the slice.
            call_manager("FreezeUnit", "s", "cold.slice");
            call_manager("StartUnit", "ss", "new.service", "replace");
        });
        EXPECT_TRUE(machine.logs("new.service: Changed start -> running"));
    });
}

// A group may be frozen, or can't be made. No command stands still or runs as a part of process 1 for that,
// and whoever calls is served when there is room again.
TEST(ServiceManager, CommandsEnterTheirGroupByThemselves) {
    in_small_machine([](SmallMachine &machine) {
        // The command freezes the group .control, into which the manager then puts the command of
        // ExecStartPost=. That one stands still before it can become /bin/true, and the test looks
        // at what it is at that moment.
        machine.unit("cold.service",
                     "[Service]\nType=oneshot\nDelegate=yes\nDelegateSubgroup=own\n" +
                         shell("cd /sys/fs/cgroup/system.slice/cold.service && mkdir .control && "
                               "echo 1 > .control/cgroup.freeze") +
                         "ExecStartPost=/bin/true\n");
        // Allows full.slice a single group below it, which is that of this service.
        // RemainAfterExit=yes and the sleep keep the place taken, so that no group can be made for
        // late.service.
        machine.unit("narrow.service", "[Service]\nType=oneshot\nRemainAfterExit=yes\nSlice=full.slice\n" +
                                           shell("echo 1 > /sys/fs/cgroup/full.slice/cgroup.max.descendants; "
                                                 "sleep 100 &"));
        machine.unit("late.socket", "[Unit]\nAfter=narrow.service\n[Socket]\nListenStream=/srv/door\n");
        machine.unit("late.service", "[Unit]\nStartLimitBurst=1\nStartLimitIntervalSec=1s\n"
                                     "[Service]\nSlice=full.slice\n" +
                                         shell("echo served > /srv/late; exec sleep 100"));
        machine.boot("cold.service narrow.service late.socket");
        EXPECT_TRUE(machine.logs("late.socket: Changed dead -> listening"));
        const int door = call(machine, "door");
        // The command finds out by itself that it has no group and ends with status 219. The
        // socket goes back to listening with the call still in its queue.
        EXPECT_TRUE(machine.logs("late.service: Main process exited, code=exited, status=219/CGROUP"));
        EXPECT_TRUE(machine.logs("late.socket: Changed running -> listening"));
        machine.inside([] {
            // With room for more groups, the waiting call must lead to a start that works.
            std::ofstream("/sys/fs/cgroup/full.slice/cgroup.max.descendants") << "max" << std::flush;
            pid_t frozen = 0;
            const char *processes = "/sys/fs/cgroup/system.slice/cold.service/.control/cgroup.procs";
            wait_until([&] { return bool(std::ifstream(processes) >> frozen); });
            // The process has to be the small executor already. If it were still a copy of process
            // 1, it would have been frozen as a part of the manager.
            EXPECT_EQ(std::filesystem::read_symlink("/proc/" + std::to_string(frozen) + "/exe").filename(),
                      "corvane-executor");
        });
        EXPECT_TRUE(machine.writes("late", "served"));
        close(door);
    });
}

TEST(ServiceManager, StopsCommandsThatWaitForTheOthers) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("slow.service", "[Service]\nType=oneshot\nExecStart=/bin/sleep 5\n");
        // An idle service waits with its program until the other jobs are done, and slow.service
        // holds those up for 5 seconds. RuntimeMaxSec= ends it after 200 ms, while it still waits.
        // It must obey SIGTERM then: if it were deaf, it would be killed after 3 seconds and the
        // log would show another signal.
        machine.unit("idle.service", "[Service]\nType=idle\nRuntimeMaxSec=200ms\nTimeoutStopSec=3s\n"
                                     "ExecStart=/bin/sleep 100\n"
                                     "ExecStopPost=/bin/sh -c 'echo end > /srv/idle'\n");
        machine.boot("slow.service idle.service");
        EXPECT_TRUE(machine.logs("idle.service: Main process exited, code=killed, status=15/TERM"));
        EXPECT_TRUE(machine.writes("idle", "end"));
    });
}

// The end of a job makes a socket fail, which starts units that cancel all other jobs.
TEST(ServiceManager, TriggersWaitUntilJobsAreInstalled) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("door.socket", "[Unit]\nOnFailure=helps.service\nOnFailureJobMode=flush\n"
                                    "[Socket]\nListenStream=/srv/door\n");
        // A single start per hour is allowed, so each further one is refused for the rest of the
        // test.
        machine.unit("door.service", "[Unit]\nStartLimitBurst=1\nStartLimitIntervalSec=1h\n"
                                     "After=slow.service\n[Service]\nType=oneshot\nExecStart=/bin/true\n");
        machine.unit("helps.service", "[Service]\nType=oneshot\n" + shell("echo helped >> /srv/helped"));
        machine.unit("slow.service", "[Service]\nType=oneshot\nExecStart=/bin/sleep 100\n");
        machine.unit("rival.service",
                     "[Unit]\nConflicts=door.service\n[Service]\nExecStart=/bin/sleep 100\n");
        machine.boot("door.socket");
        const auto start = [&](const char *unit) {
            machine.inside([=] { call_manager("StartUnit", "ss", unit, "replace"); });
        };
        EXPECT_TRUE(machine.logs("default.target: Job"));
        // Uses up the one start that is allowed. The second start below is refused, which makes
        // the socket fail and calls helps.service for the first time.
        start("door.service");
        EXPECT_TRUE(machine.logs("door.service: Deactivated successfully."));
        start("door.service");
        EXPECT_TRUE(machine.logs("helps.service: Deactivated successfully."));
        start("door.socket"); // while its service may still not start
        // Takes 100 seconds, and door.service is ordered after it. The next start of door.service
        // therefore stays in the queue as a waiting job.
        start("slow.service");
        start("door.service");
        // It conflicts with door.service, so putting its jobs in place ends the one that waits.
        // What the socket sets off then must not meddle with jobs that are only half installed.
        start("rival.service");
        EXPECT_TRUE(machine.writes("helped", "helped\nhelped\n"));
        // An orderly end shows that the manager has come through this with its jobs intact.
        machine.send(SIGRTMIN + 4);
        EXPECT_EQ(machine.end(), SIGINT);
    });
}

TEST(ServiceManager, ItsStartGoesOnWithTheJobsThatReplaceAllOthers) {
    in_small_machine([](SmallMachine &machine) {
        // Holds up the boot for 100 seconds, so that the start can't finish unless its jobs are
        // replaced.
        machine.unit("slow.service", "[Service]\nType=oneshot\nExecStart=/bin/sleep 100\n");
        machine.unit("other.target", "[Unit]\nDefaultDependencies=no\n");
        machine.boot("slow.service");
        EXPECT_TRUE(machine.logs("slow.service: Changed dead -> start"));
        // The mode "flush" cancels all other jobs, that of the boot among them. The manager
        // mustn't wait for the lost job, but has to finish its start with the new one.
        machine.inside([] { call_manager("StartUnit", "ss", "other.target", "flush"); });
        EXPECT_TRUE(machine.logs("Startup finished"));
        const std::string log = machine.text("log");
        // If the first text were missing, find would return npos, the greatest value there is, and
        // the comparison would fail as it should.
        EXPECT_LT(log.find("other.target changed dead -> active"), log.find("Startup finished"));
    });
}

// One is another name of the next, and the last needs a mount that nobody has asked for yet.
TEST(ServiceManager, FindsUnitsThatCameLater) {
    in_small_machine([](SmallMachine &machine) {
        // None of the three units has a file at the time of the boot.
        machine.unit("asks.service", "[Unit]\nRequires=alias.service real.service late.service\n"
                                     "[Service]\nExecStart=/bin/sleep 100\n");
        // An After= makes the manager load asks.service, and with it the names that it requires,
        // but starts nothing. The manager thus remembers these units as missing.
        machine.unit("knows.service", "[Unit]\nAfter=asks.service\n[Service]\nExecStart=/bin/sleep 100\n");
        machine.unit("srv-data.mount", "[Mount]\nWhat=tmpfs\nWhere=/srv/data\nType=tmpfs\n");
        machine.boot("knows.service");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        // The files come only now, and no reload is asked for. The start below has to look for
        // them again by itself.
        machine.unit("real.service", "[Service]\n" + shell("echo real > /srv/real; exec sleep 100"));
        ASSERT_EQ(symlink("real.service", "/etc/corvane/system/alias.service"), 0) << strerror(errno);
        machine.unit("late.service", "[Unit]\nRequiresMountsFor=/srv/data\n[Service]\n" +
                                         shell("grep /srv/data /proc/mounts > /srv/late; exec sleep 100"));
        machine.inside([] { call_manager("StartUnit", "ss", "asks.service", "replace"); });
        EXPECT_TRUE(machine.writes("real", "real"));
        EXPECT_TRUE(machine.writes("late", "tmpfs"));
    });
}

TEST(ServiceManager, ARestartOutlivesAStopThatIsCanceled) {
    in_small_machine([](SmallMachine &machine) {
        const std::string again = "[Service]\nRestart=always\n" + shell("echo run >> /srv/runs");
        // With a delay of one hour it sits in "auto-restart" for the whole test, unless something
        // changes the delay.
        machine.unit("again.service", again + "RestartSec=1h\n");
        // Its stop lasts until the test creates /srv/go. As it is ordered after again.service, the
        // stop of that one has to wait as long.
        machine.unit("first.service", "[Unit]\nAfter=again.service\n[Service]\nExecStart=/bin/sleep 100\n"
                                      "ExecStop=/bin/sh -c 'until test -e /srv/go; do sleep 0.05; done'\n");
        machine.boot("again.service first.service");
        EXPECT_TRUE(machine.logs("again.service: Changed dead-before-auto-restart -> auto-restart"));
        EXPECT_TRUE(machine.logs("first.service: Changed dead -> running"));
        machine.inside([] {
            call_manager("StopUnit", "ss", "first.service", "replace");
            call_manager("StopUnit", "ss", "again.service", "replace"); // waits for the other one
        });
        // After the reload the restart is due within a millisecond, while the stop job still
        // waits. It is skipped for that job's sake, but must not be forgotten.
        machine.unit("again.service", again + "RestartSec=1ms\n");
        machine.send(SIGHUP);
        EXPECT_TRUE(machine.logs("again.service: Stop job pending for unit, skipping automatic restart."));
        // Replaces the waiting stop job by a start. Then the file lets first.service end, and the
        // service has to run its second time.
        machine.inside([] { call_manager("StartUnit", "ss", "again.service", "replace"); });
        machine.folder.file("go", "");
        EXPECT_TRUE(machine.writes("runs", "run\nrun\n"));
    });
}

// The one that mends a failure needs the unit that failed, and so on for ever.
TEST(ServiceManager, HelpersMayFailWithTheirUnit) {
    in_small_machine([](SmallMachine &machine) {
        const std::string runs = "[Service]\nExecStart=/bin/sleep 100\n";
        machine.unit("absent.service", runs);
        // Requisite= demands that absent.service runs already and doesn't start it, so this unit
        // fails each time. Its helper requires it in turn, so each failure would ask for the next
        // one.
        machine.unit("fails.service", "[Unit]\nRequisite=absent.service\nAfter=absent.service\n"
                                      "OnFailure=mends.service\n" +
                                          runs);
        machine.unit("mends.service", "[Unit]\nRequires=fails.service\nAfter=fails.service\n" + runs);
        machine.boot("fails.service");
        // The manager has to notice the circle and leave the helper alone. The boot then comes to
        // its end and the machine can be switched off.
        EXPECT_TRUE(machine.logs("fails.service: Not triggering OnFailure= dependencies"));
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.send(SIGRTMIN + 4);
        EXPECT_EQ(machine.end(), SIGINT);
    });
}

// It ends the run of all generators, as their time limit does.
TEST(ServiceManager, StartsDespiteAGeneratorThatHangs) {
    in_small_machine([](SmallMachine &machine) {
        const std::string folder = "/etc/corvane/system-generators", generator = folder + "/hangs";
        ASSERT_EQ(mkdir(folder.c_str(), 0755), 0);
        // The generator sends SIGALRM to the process that runs it, which is just what the time
        // limit would do. So the message about 45 seconds appears without anybody having to wait
        // that long.
        std::ofstream(generator) << "#!/bin/sh\nkill -ALRM $PPID\nexec sleep 100\n";
        ASSERT_EQ(chmod(generator.c_str(), 0755), 0);
        machine.unit("hello.service", "[Service]\n" + shell("echo hello > /srv/hello"));
        machine.boot("hello.service");
        EXPECT_TRUE(machine.writes("hello", "hello"));
        EXPECT_TRUE(machine.logs(generator + " or a program run with it didn't end within 45s."));
    });
}

// What services wait for or said while they started, and whom they serve.
TEST(ServiceManager, ReloadsLoseNothing) {
    in_small_machine([](SmallMachine &machine) {
        const std::string wait = "until test -e /srv/go; do sleep 0.05; done";
        // The program reports READY=1 at once and RELOADING=1 right after it, while ExecStartPost=
        // still waits for /srv/go. The manager must keep the second message over its own reload
        // and act on it when the start is done.
        machine.unit("busy.service", "[Service]\nType=notify\nTimeoutStartSec=8\n"
                                     "ExecStart=" READY_SERVICE " 0 RELOADING=1\n"
                                     "ExecStartPost=/bin/sh -c '" +
                                         wait + "'\n");
        // Its first process ends at once, and the number of the sleep is written to the PID file
        // only after /srv/go exists. The watch for that file has to be set up anew after the
        // reload, or the start would never end.
        machine.unit("late.service", "[Service]\nType=forking\nPIDFile=/run/late\n" +
                                         shell("sleep 100 & (" + wait + "; echo $$! > /run/late) &"));
        machine.unit("caller.socket", "[Socket]\nListenStream=/srv/call\nAccept=yes\n");
        machine.unit("caller@.service", "[Service]\nExecStart=/bin/sleep 100\n");
        machine.boot("caller.socket busy.service late.service");
        // All three services must have got to their waiting points before the reload, or it would
        // find nothing to lose.
        EXPECT_TRUE(machine.logs("(RELOADING=1)"));
        EXPECT_TRUE(machine.logs("late.service: Setting watch for PID file"));
        const int caller = call(machine, "call");
        EXPECT_TRUE(machine.logs("Changed dead -> running"));

        machine.send(SIGHUP);
        EXPECT_TRUE(machine.logs("Reloading."));
        // The line stands for the state taken up again: the new record of the unit begins as dead
        // and goes straight to start-post, without another start.
        EXPECT_TRUE(machine.logs("busy.service: Changed dead -> start-post"));
        machine.folder.file("go", "");
        EXPECT_TRUE(machine.logs("late.service: Changed start -> running"));
        EXPECT_TRUE(machine.logs("busy.service: Changed start-post -> reload-notify"));
        // No second READY=1 comes, so the reload of the service is given up after the 8 seconds of
        // TimeoutStartSec= and it counts as running again.
        EXPECT_TRUE(machine.logs("busy.service: Changed reload-notify -> running")); // it never got ready
        machine.send(SIGRTMIN + 4);
        EXPECT_EQ(machine.end(), SIGINT);
        // The instance that serves the call belongs to the socket. This bond has to outlive the
        // reload too, as the socket must stop after the instance.
        EXPECT_THAT(machine.text("log"),
                    HasSubstr("caller.socket: stopping held back, waiting for: caller@0-unknown.service"));
        close(caller);
    });
}

// What the kernel keeps of it, each record with its priority in front.
static std::string kernel_log(const std::string &word) {
    // Each read gives one record such as "30,1234,5678,-;text", of which "30;text" is kept.
    // Without O_NONBLOCK the last read would wait for news instead of ending the loop. EPIPE tells
    // that old records were overwritten in the meantime; the loop then goes on with the next one
    // that is left.
    const int fd = open("/dev/kmsg", O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    std::string all;
    char record[8192];
    for (ssize_t n; (n = read(fd, record, sizeof record)) > 0 || (n < 0 && errno == EPIPE);)
        if (const std::string text(record, n < 0 ? 0 : static_cast<size_t>(n));
            text.find(word) != std::string::npos)
            all += text.substr(0, text.find(',')) + text.substr(text.find(';'));
    close(fd);
    return all;
}

TEST(ServiceManager, WritesOutputWithoutALogService) {
    if (access("/dev/kmsg", R_OK | W_OK) < 0)
        GTEST_SKIP() << "the kernel's log is closed: " << strerror(errno);
    in_small_machine([](SmallMachine &machine) {
        // The kernel's log is common to all that runs on it, so the word has to be one that no
        // other run of the test writes.
        const std::string word = "word" + std::to_string(getpid()) + machine.folder.path().substr(10);
        // "<3>" in front of a line sets its level. With the facility daemon, which is 3, that
        // gives 3 * 8 + 3 = 27, and the plain line gets 3 * 8 + 6 = 30. The numbers up to 1000
        // make the line longer than 3800 characters, so only its beginning is looked for.
        machine.unit("long.service", "[Service]\nType=oneshot\nSyslogIdentifier=long\n" +
                                         shell("echo \"<3>" + word + " $$(seq -s, 1000)\" && echo " + word +
                                               " && echo passed > /srv/long"));
        // The service runs as another user, but the "+" gives the second command full rights. It
        // copies the name of the process taken for the main one, which must be the sleep and no
        // helper for the output.
        machine.unit("forks.service", "[Service]\nType=forking\nUser=daemon\n" + shell("sleep 100 &") +
                                          "ExecStartPost=+/bin/sh -c 'cp /proc/$$MAINPID/comm /srv/main'\n");
        // The strict policy leaves few devices to the service, and yet its output has to get to
        // the kernel's log. The second echo runs only if the first could write.
        machine.unit("strict.service", "[Service]\nType=oneshot\nDevicePolicy=strict\n" +
                                           shell("echo " + word + " && echo passed > /srv/strict"));
        machine.log_target = "kmsg";
        machine.boot("long.service forks.service strict.service");
        EXPECT_TRUE(machine.writes("long", "passed"));
        EXPECT_TRUE(machine.writes("main", "sleep"));
        EXPECT_TRUE(machine.writes("strict", "passed"));
        const auto all = AllOf(HasSubstr("27;long: " + word + " 1,2,3"), HasSubstr("30;long: " + word + "\n"),
                               HasSubstr("30;sh: " + word + "\n"));
        // The result isn't used: the check below reads the log once more and, if it fails, shows
        // what was there.
        wait_until([&] { return testing::Matches(all)(kernel_log(word)); });
        EXPECT_THAT(kernel_log(word), all);
    });
}

// By the unit's name and, however long its other streams take, by its control group.
TEST(ServiceManager, TellsTheLogServiceWhoSpeaks) {
    in_small_machine([](SmallMachine &machine) {
        // A pipe as the standard error holds up the start of says.service until listens.service
        // opens the other end, 0.3 seconds later.
        ASSERT_EQ(mkfifo(machine.folder.path("errors").c_str(), 0600), 0);
        machine.unit("says.service",
                     "[Unit]\nWants=listens.service\n[Service]\nType=oneshot\nSyslogFacility=local0\n"
                     "DevicePolicy=strict\nStandardError=file:/srv/errors\n" +
                         shell("echo hello; sleep 0.3"));
        machine.unit("listens.service",
                     "[Service]\nStandardOutput=null\n" + shell("sleep 0.3; cat /srv/errors"));
        machine.boot("sysinit.target");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.inside([] {
            // Has to listen before the service starts, or there is nobody to whom its output could
            // go.
            LogDaemon service("/run/corvane/journal/stdout", SOCK_STREAM);
            call_manager("StartUnit", "ss", "says.service", "replace");
            // The head of the stream names the program and the unit. Then comes the priority:
            // local0 is facility 16, which gives 16 * 8 + 6 = 134. After the four flags the text
            // itself follows.
            EXPECT_EQ(service.receive(60000), "sh\nsays.service\n134\n1\n0\n0\n0\nhello\n");
            EXPECT_THAT(service.sender_group, testing::EndsWith("/says.service"));
        });
    });
}

TEST(ServiceManager, StopsWhoWaitsForOthersToOpenAFile) {
    in_small_machine([](SmallMachine &machine) {
        ASSERT_EQ(mkfifo(machine.folder.path("alone").c_str(), 0600), 0);
        // The process waits for a writer to the pipe before it becomes cat, and no writer comes.
        // The boot must not wait for that, and the end of the machine must get rid of it.
        machine.unit("waits.service", "[Service]\nStandardInput=file:/srv/alone\nExecStart=/bin/cat\n");
        machine.boot("waits.service");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.send(SIGRTMIN + 4);
        EXPECT_EQ(machine.end(), SIGINT);
    });
}

TEST(ServiceManager, UserSpaceStartsAgain) {
    in_small_machine([](SmallMachine &machine) {
        // One line for each start. %p is the unit's first name, so the three services write to
        // files of their own.
        const std::string runs = "[Service]\n" + shell("echo run >> /srv/%p; exec sleep 100");
        machine.unit("ends.service", runs);
        machine.unit("stays.service", "[Unit]\nSurviveFinalKillSignal=yes\n" + runs);
        // As a oneshot it never gets past its start, as its command sleeps on. It is thus caught
        // in the middle of its start when user space ends.
        machine.unit("starts.service", runs + "Type=oneshot\n");
        machine.boot("ends.service stays.service starts.service");
        EXPECT_TRUE(machine.writes("ends", "run\n"));
        EXPECT_TRUE(machine.writes("stays", "run\n"));
        EXPECT_TRUE(machine.writes("starts", "run\n"));
        // An empty folder is no root to change to, so the manager has to start again in the old
        // one.
        machine.inside([] {
            mkdir("/run/nextroot", 0755); // in which there is no system
            EXPECT_EQ(umount("/run/credentials/@system"), 0) << strerror(errno); // as before any reboot
        });
        machine.send(SIGRTMIN + 17);
        EXPECT_TRUE(machine.writes("ends", "run\nrun\n"));
        EXPECT_TRUE(machine.writes("starts", "run\nrun\n"));
        // The service that survives the last signal must go on as the same process: a second line
        // would mean a new start.
        EXPECT_EQ(machine.text("stays"), "run\n");
        machine.inside([] {
            EXPECT_EQ(access("/run/credentials/@system/system.machine_id", F_OK), 0);
            // This one looks like a system, but is read-only and has no folder for /dev. If the
            // manager changed to it nevertheless, /bin/true would become process 1 and end at
            // once. The third line below shows that it has stayed.
            EXPECT_EQ(
                system("set -e; n=/run/nextroot; mkdir -p $n/usr/lib/corvane\n" // no place for /dev
                       "for p in corvane corvane-executor; do cp /bin/true $n/usr/lib/corvane/$p; done\n"
                       "mount --bind $n $n; mount -o remount,bind,ro $n"),
                0);
        });
        machine.send(SIGRTMIN + 17);
        EXPECT_TRUE(machine.writes("ends", "run\nrun\nrun\n"));
    });
}

TEST(ServiceManager, ANewRootIsASystemOfItsOwn) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("who.service", "[Service]\nType=oneshot\n" + shell("uname -n > /srv/who; test -s "
                                                                        "/etc/machine-id -a -e "
                                                                        "/run/corvane/first-boot"));
        // An empty file makes this a first boot, in which the manager gets an ID. The new root
        // below has no such file at all and must count as a first boot on its own account.
        std::ofstream("/etc/machine-id") << "";
        machine.boot("who.service");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.inside([] {
            EXPECT_EQ(text_of_file("/etc/machine-id"), std::string(MACHINE_ID) + "\n");
            // The new root is a tmpfs with the big folders of the old one mounted into it and
            // links copied. Only etc is its own, with the units and another host name, by which
            // the service shows in which system it runs.
            EXPECT_EQ(
                system("set -e; mkdir /run/nextroot; mount -t tmpfs tmpfs /run/nextroot; cd /run/nextroot\n"
                       "for d in $(cd /; ls -d */ | grep -vE \"^(dev|etc|proc|run|sys)/\" | tr -d /); do\n"
                       "    if [ -L /$d ]; then cp -a /$d .; else mkdir $d; mount --rbind /$d $d; fi\n"
                       "done\n"
                       "mkdir etc; cp -r /etc/corvane etc; echo next > etc/hostname"),
                0);
        });
        machine.send(SIGRTMIN + 17);
        EXPECT_TRUE(machine.writes("who", "next\n"));
        EXPECT_TRUE(machine.logs("who.service: Deactivated successfully."));
        machine.inside([] { EXPECT_EQ(access("/run/nextroot", F_OK), -1) << "the root is there twice"; });
        EXPECT_TRUE(machine.loses("/run/corvane/first-boot")); // once the start has ended
    });
}

TEST(ServiceManager, WhatEndedWithTheOldUserSpaceMayEndTheNewOne) {
    in_small_machine([](SmallMachine &machine) {
        // To be stopped for the restart of user space is a success as well, so the action follows.
        // The end by SIGINT shows that the machine was powered off for it.
        machine.unit("ends.service",
                     "[Unit]\nSuccessAction=poweroff-force\n[Service]\nExecStart=/bin/sleep 100\n");
        machine.boot("ends.service");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.send(SIGRTMIN + 17);
        EXPECT_EQ(machine.end(), SIGINT);
    });
}

TEST(ServiceManager, MayBeSwitchedOffWhileUserSpaceStartsAgain) {
    in_small_machine([](SmallMachine &machine) {
        // The ignored SIGTERM passes on to the sleep, so the service lasts for up to a second
        // after it was told to stop. That keeps the old manager busy for a while.
        machine.unit("slow.service", "[Service]\n" + shell("trap \"\" TERM; echo up > /srv/slow; sleep 1"));
        machine.boot("slow.service");
        EXPECT_TRUE(machine.writes("slow", "up"));
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.send(SIGRTMIN + 17);
        // The last words before one manager gives way to the next. A signal that is blocked and
        // pending stays so when a process executes another program, so the one sent now isn't
        // lost.
        EXPECT_TRUE(machine.logs("not serializing before switch-root"));
        machine.send(SIGRTMIN + 4); // which only the next manager hears
        EXPECT_EQ(machine.end(), SIGINT);
    });
}

TEST(ServiceManager, DoesWhatClientsAsk) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("waits.service", "[Service]\nExecStart=/bin/sleep 100\n");
        machine.unit("waits.timer", "[Timer]\nOnActiveSec=1h\nAccuracySec=3s\n");
        machine.unit("waits.path", "[Path]\nPathExists=/nowhere\n");
        machine.boot("waits.service waits.timer waits.path");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.inside([] {
            // The values follow the signature: name and mode, then one property, ExecStart, with a
            // list of one command. That has its path, three arguments and a flag. The last 0 is
            // the empty list of further units.
            call_manager("StartTransientUnit", "ssa(sv)a(sa(sv))", "extra.service", "fail", 1, "ExecStart",
                         "a(sasb)", 1, "/bin/sh", 3, "sh", "-c", "echo extra > /srv/extra; exec sleep 100", 0,
                         0);
            // The first 1 asks for a setting that lasts until the next boot, so its file lies
            // below /run. The second is the number of properties.
            call_manager("SetUnitProperties", "sba(sv)", "waits.service", 1, 1, "CPUWeight", "t",
                         uint64_t(7));
            EXPECT_THAT(text_of_file("/run/corvane/system.control/waits.service.d/50-CPUWeight.conf"),
                        HasSubstr("[Service]\nCPUWeight=7\n"));
            // Both files hold nothing secret, so everybody may read them, whatever mask the
            // manager runs with.
            struct stat status;
            for (const char *file : {"/run/corvane/transient/extra.service",
                                     "/run/corvane/system.control/waits.service.d/50-CPUWeight.conf"}) {
                EXPECT_EQ(stat(file, &status), 0) << file;
                EXPECT_EQ(status.st_mode & 0777, 0644u) << file;
            }
            const OwnedMessage answer = call_manager("Dump", "");
            const char *dump = "";
            EXPECT_GT(cv_bus_message_read(answer.get(), "s", &dump), 0);
            EXPECT_THAT(dump, HasSubstr("Accuracy: 3s\n"));
            call_manager("StopUnit", "ss", "waits.service", "replace");
        });
        EXPECT_TRUE(machine.writes("extra", "extra"));
        EXPECT_TRUE(machine.logs("waits.service: Deactivated successfully."));
    });
}

// Who has tried a service as a client's unit writes its file next, while it still runs.
TEST(ServiceManager, UnitsOfClientsGiveWayToFiles) {
    in_small_machine([](SmallMachine &machine) {
        machine.boot("");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.inside([] {
            call_manager("StartTransientUnit", "ssa(sv)a(sa(sv))", "tried.service", "fail", 1, "ExecStart",
                         "a(sasb)", 1, "/bin/sleep", 2, "sleep", "100", 0, 0);
            // In the folder for the administrator, while the client's unit with the same name
            // still runs. The reload must not disturb it, and the file has to count after the
            // stop.
            std::ofstream("/etc/corvane/system/tried.service")
                << "[Service]\nExecStart=/bin/sh -c 'echo written > /srv/tried'\n";
            call_manager("Reload", "");
            call_manager("StopUnit", "ss", "tried.service", "replace");
            // The client's file has to go when the unit stops, or it would stand in the way of the
            // new one.
            EXPECT_TRUE(wait_until([] { return access("/run/corvane/transient/tried.service", F_OK) < 0; }));
            call_manager("StartUnit", "ss", "tried.service", "replace");
        });
        EXPECT_TRUE(machine.writes("tried", "written"));
    });
}

TEST(ServiceManager, ReloadsKeepWhatClientsSet) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("limited.service", "[Service]\nExecStart=/bin/sleep 100\n");
        machine.boot("limited.service");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.inside([] {
            // Three properties: the command, a reload that copies the credential, and the
            // credential itself, whose value is given as 6 single bytes. The reload first checks
            // that $MAINPID is alive, so it also shows that the main process is still known.
            call_manager("StartTransientUnit", "ssa(sv)a(sa(sv))", "extra.service", "fail", 3, "ExecStart",
                         "a(sasb)", 1, "/bin/sleep", 2, "sleep", "100", 0, "ExecReload", "a(sasb)", 1,
                         "/bin/sh", 3, "sh", "-c",
                         "kill -0 $MAINPID && until cat /run/credentials/extra.service/* > /srv/reloaded; "
                         "do sleep 0.1; done",
                         0, "SetCredential", "a(say)", 1, "token", 6, 's', 'e', 'c', 'r', 'e', 't', 0);
            struct stat status;
            EXPECT_EQ(stat("/run/corvane/transient/extra.service", &status), 0);
            // Only the owner may read it, since it contains the credential's value.
            EXPECT_EQ(status.st_mode & 0777, 0600u);
            // Sets 71 for good and then 72 until the next boot. The later one must hold, though
            // the first stays on the disk. The loop uses an int because that is what varargs
            // expect for a "b".
            for (const int until_reboot : {false, true})
                call_manager("SetUnitProperties", "sba(sv)", "limited.service", until_reboot, 1, "CPUWeight",
                             "t", uint64_t(71 + until_reboot));
            const auto expect_new_weight = [] {
                const OwnedMessage answer = call_manager("Dump", "");
                const char *dump = "";
                EXPECT_GT(cv_bus_message_read(answer.get(), "s", &dump), 0);
                const char *const unit = strstr(dump, "-> Unit limited.service:");
                ASSERT_TRUE(unit);
                // Cuts out the part of this one unit, up to the next header or, for the last unit,
                // the end of the text. The search starts one character further on, as it would
                // find the unit's own header otherwise.
                const std::string text(unit, strstr(unit + 1, "-> Unit") ?: unit + strlen(unit));
                EXPECT_THAT(text, HasSubstr("\tCPUWeight: 72\n"));
                EXPECT_THAT(text, HasSubstr("\tNeed Daemon Reload: no\n"));
            };
            expect_new_weight();
            // The weight has to be the same after the manager has read everything again, and the
            // files that it wrote itself must not make it ask for another reload.
            call_manager("Reload", "");
            expect_new_weight();
            call_manager("ReloadUnit", "ss", "extra.service", "replace");
        });
        EXPECT_TRUE(machine.writes("reloaded", "secret"));
    });
}

// A manager without privileges, whose own units are in a sandbox all the same.
TEST(ServiceManager, UsersHaveTheirOwn) {
    in_small_machine([](SmallMachine &machine) {
        // Lies where XDG_CONFIG_HOME=/srv/config below makes the user's manager look.
        const std::string units = "config/corvane/user/";
        machine.folder.file(units + "default.target", "[Unit]\nRequires=mine.service alone.service\n"
                                                      "After=mine.service alone.service\n");
        machine.folder.file(units + "alone.service", "[Service]\nType=oneshot\nPrivateNetwork=yes\n"
                                                     "PrivateMounts=no\nExecStart=/bin/true\n");
        // It may write to /srv, but not to /usr. The first echo goes to the output of the manager,
        // and what follows the exec goes to /srv/seen.
        machine.folder.file(
            units + "mine.service",
            "[Service]\nType=oneshot\nRemainAfterExit=yes\nPrivateTmp=yes\nPrivateNetwork=yes\nUser=daemon\n"
            "OOMScoreAdjust=-9\nProtectSystem=strict\nReadWritePaths=/srv\nCacheDirectory=app\n"
            "ExecStop=/bin/sh -c 'echo bye >> /srv/seen'\nStandardError=null\n" +
                shell("echo said; exec > /srv/seen 2>&1; id -u; ls -A /tmp; touch /usr/mine "
                      "$CACHE_DIRECTORY/kept; "
                      "ls /srv/disk; echo done"));
        std::filesystem::copy(SAMPLES "/sample-session", machine.folder.path(units));
        // The first command runs with full rights because of its "+", as the user can't make a
        // folder in /run/user. The second turns the cache folder into a link, which the sandbox of
        // mine.service has to follow.
        machine.unit("user.service",
                     "[Service]\nType=notify-reload\nUser=daemon\nDelegate=yes\nKillMode=mixed\n"
                     "ExecStartPre=+/bin/install -d -o daemon /run/user /run/user/1\n"
                     "ExecStartPre=/bin/sh -c 'mkdir /srv/cache /srv/disk; ln -s /srv/disk /srv/cache/app'\n"
                     "Environment=XDG_RUNTIME_DIR=/run/user/1 XDG_CONFIG_HOME=/srv/config "
                     "XDG_CACHE_HOME=/srv/cache\n"
                     "ExecStart=/usr/lib/corvane/corvane --user --log-target=console\n"
                     "StandardError=file:/srv/errors\n");
        machine.boot("user.service");
        EXPECT_TRUE(machine.logs("user.service: Changed start -> running")) << machine.text("errors");
        EXPECT_TRUE(machine.writes("seen", "done")) << machine.text("errors");
        EXPECT_TRUE(machine.writes("errors", "said\n"));           // where the manager writes, too
        EXPECT_TRUE(machine.writes("errors", "Startup finished")); // otherwise there is nothing to stop
        // The user's number is 1, and the private /tmp adds no line as it is empty. Then /usr
        // refuses the file, and "kept" is found in /srv/disk, so the link was followed.
        EXPECT_EQ(machine.text("seen"),
                  "1\ntouch: cannot touch '/usr/mine': Read-only file system\nkept\ndone\n");
        EXPECT_THAT(machine.text("errors"),
                    Not(AnyOf(HasSubstr("no network of its own"), HasSubstr("memory pressure"))));
        machine.inside([] { call_manager("ReloadUnit", "ss", "user.service", "replace"); });
        EXPECT_TRUE(machine.logs("user.service: Changed reload-notify -> running"));
        machine.send(SIGRTMIN + 4);
        EXPECT_EQ(machine.end(), SIGINT);
        // Written by ExecStop=, so the user's manager has stopped its own services before it
        // ended.
        EXPECT_TRUE(machine.writes("seen", "bye")) << machine.text("errors");
        EXPECT_THAT(machine.text("log"),
                    HasSubstr("user.service: Main process exited, code=exited, status=0/SUCCESS"));
    });
}

// Whatever else belongs to the same user, and to the machine, is none of its business.
TEST(ServiceManager, AUsersManagerEndsAlone) {
    in_small_machine([](SmallMachine &machine) {
        const std::string ends = "ExecStopPost=/bin/sh -c 'echo ended > /srv/%p'\n";
        machine.folder.file("config/corvane/user/default.target", "[Unit]\nDefaultDependencies=no\n");
        // It has the same user as the other manager. A manager that killed all processes of its
        // user at the end would take this one along.
        machine.unit("other.service", "[Service]\nUser=daemon\nExecStart=/bin/sleep 100\n" + ends);
        machine.unit("user.service", "[Unit]\nAfter=other.service\n"
                                     "[Service]\nUser=daemon\nDelegate=yes\n"
                                     "ExecStartPre=+/bin/install -d -o daemon /run/user /run/user/1\n"
                                     "Environment=XDG_RUNTIME_DIR=/run/user/1 XDG_CONFIG_HOME=/srv/config\n"
                                     "ExecStart=/usr/lib/corvane/corvane --user\n"
                                     "ExecReload=/bin/kill -48 $MAINPID\n" // "power off"
                                     "StandardError=file:/srv/errors\n" +
                                         ends);
        machine.boot("other.service user.service");
        EXPECT_TRUE(machine.writes("errors", "Startup finished")) << machine.text("errors");
        // The reload sends signal 48, which is SIGRTMIN + 14 with glibc, where SIGRTMIN is 34. The
        // user's manager has to end by that, and nothing but itself.
        machine.inside([] { call_manager("ReloadUnit", "ss", "user.service", "replace"); });
        EXPECT_TRUE(machine.writes("user", "ended"));
        EXPECT_EQ(machine.text("other"), "");
        // The machine still runs and obeys, so the power-off of the user's manager didn't reach
        // it.
        machine.send(SIGRTMIN + 4);
        EXPECT_EQ(machine.end(), SIGINT);
    });
}

TEST(ServiceManager, ReadsItsSettingsAtEachReload) {
    in_small_machine([](SmallMachine &machine) {
        const auto set = [](int seconds) {
            std::ofstream("/etc/corvane/system.conf")
                << "[Manager]\nDefaultTimeoutStartSec=" << seconds << "\nDefaultStandardOutput=null\n";
        };
        const auto check = [&](uint64_t seconds) {
            machine.inside([=] {
                const OwnedBus bus = connect_to_manager();
                uint64_t timeout = 0;
                // The property counts in microseconds: the 7 seconds of the file are 7000000 here.
                EXPECT_GE(cv_bus_get_property_trivial(bus.get(), nullptr, "/org/freedesktop/corvane1",
                                                      "org.freedesktop.corvane1.Manager",
                                                      "DefaultTimeoutStartUSec", nullptr, 't', &timeout),
                          0);
                EXPECT_EQ(timeout, seconds * 1000000);
            });
        };
        set(7);
        machine.boot("");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        check(7);
        set(8);
        // Without a reload the manager would go on with the 7 that it read at the boot.
        machine.inside([] { call_manager("Reload", ""); });
        check(8);
    });
}

TEST(ServiceManager, SetsWhatAllServicesStartWith) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("shows.service", "[Unit]\nStartLimitIntervalSec=0\n[Service]\nRestart=always\n" +
                                          shell("(ulimit -n; cat /proc/self/oom_score_adj; env | grep PROXY) "
                                                "> /srv/seen; true"));
        // The soft limit is 777 and the hard one 2000, and ulimit -n shows the soft one.
        std::ofstream("/etc/corvane/system.conf")
            << "[Manager]\nDefaultLimitNOFILE=777:2000\nDefaultOOMScoreAdjust=7\n"
               "DefaultEnvironment=PROXY=here\nShowStatus=no\n";
        const rlimit usual = {1024, 4096};
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &usual), 0);
        machine.boot("shows.service");
        EXPECT_TRUE(machine.writes("seen", "777\n7\nPROXY=here\n"));
        // Without the file the defaults have to be back after the reexecution: 1024 from the limit
        // that the manager inherited, and 0 for the score.
        unlink("/etc/corvane/system.conf");
        machine.send(SIGTERM); // the next manager must not take the limit for the usual one
        EXPECT_TRUE(machine.logs("Reexecuting."));
        EXPECT_TRUE(machine.writes("seen", "1024\n0\n"));
    });
}

TEST(ServiceManager, GoesOnWhenItsStateCantBeKept) {
    in_small_machine([](SmallMachine &machine) {
        machine.boot("");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        // Sets the soft limit of process 1 from outside. 0 stands for as much as the hard limit
        // allows, which undoes the lack.
        const auto limit_files = [](rlim_t n) {
            rlimit limit;
            ASSERT_EQ(prlimit(1, RLIMIT_NOFILE, nullptr, &limit), 0);
            limit.rlim_cur = n ? n : limit.rlim_max;
            ASSERT_EQ(prlimit(1, RLIMIT_NOFILE, &limit, nullptr), 0) << strerror(errno);
        };
        machine.inside([&] {
            // One connection serves both calls. With so few descriptors left, the manager couldn't
            // accept a new one, and the answer of the second call would not come.
            const OwnedBus bus = connect_to_manager();
            BusError error;
            const auto reload = [&] {
                return cv_bus_call_method(bus.get(), nullptr, "/org/freedesktop/corvane1",
                                          "org.freedesktop.corvane1.Manager", "Reload", &error, nullptr, "");
            };
            EXPECT_GE(reload(), 0) << BusErrorText(&error, 0).text;
            limit_files(5);
            // The manager needs a descriptor to keep its state in. When it gets none it must
            // refuse the reload and keep all that it has.
            EXPECT_EQ(reload(), -EMFILE);
        });
        // Asks for a reexecution, which fails for the same reason. The caller of a signal gets no
        // answer, so only the log tells.
        machine.send(SIGRTMIN + 25);
        EXPECT_TRUE(machine.logs("going on as before"));
        machine.inside([&] {
            limit_files(0);
            // Covers the program of the manager by a file that can't be executed. The state can be
            // kept this time, but the new program doesn't start, and the old one has to take it
            // back.
            EXPECT_EQ(system("echo damaged > /srv/manager; chmod +x /srv/manager; "
                             "mount --bind /srv/manager $(readlink -f /usr/lib/corvane/corvane)"),
                      0);
        });
        machine.send(SIGRTMIN + 25);
        EXPECT_TRUE(machine.logs("going on with the old one"));
        machine.inside([] {
            // Puts copies of the programs in place. The next attempt must work, so the two that
            // failed have left the manager able to go on.
            EXPECT_EQ(system("umount $(readlink -f /usr/lib/corvane/corvane) && "
                             "cp -rL /usr/lib/corvane /srv/next && ln -sf /srv/next/* /usr/lib/corvane/"),
                      0);
        });
        machine.send(SIGRTMIN + 25);
        machine.inside([] {
            // -ef compares the files themselves, not their names, so process 1 really runs the
            // copy.
            EXPECT_TRUE(wait_until([] { return system("test /proc/1/exe -ef /srv/next/corvane") == 0; }));
        });
        machine.send(SIGRTMIN + 4);
        EXPECT_EQ(machine.end(), SIGINT);
    });
}

// Disks would fill up from boot to boot. Only what is left in them needs a process, which takes the manager
// time.
TEST(ServiceManager, TakesPrivateDirectoriesAlongAtTheEnd) {
    in_small_machine([](SmallMachine &machine) {
        machine.folder.folder("disk");
        // Lays a folder that the test can see over /var/tmp, so that it can still look into it
        // when the machine is gone.
        machine.confine = [] { (void) mount("/srv/disk", "/var/tmp", nullptr, MS_BIND, nullptr); };
        machine.unit("many@.service", "[Service]\nPrivateTmp=yes\n" + shell("exec sleep 100"));
        // The one service that leaves a file in its private directory. The 60 others leave theirs
        // empty.
        machine.unit("writes.service", "[Service]\nType=oneshot\nRemainAfterExit=yes\nPrivateTmp=yes\n" +
                                           shell("touch /var/tmp/a"));
        std::string all = "writes.service ";
        for (int i = 0; i < 60; i++)
            all += "many@" + std::to_string(i) + ".service ";
        machine.boot(all);
        EXPECT_TRUE(machine.logs("Startup finished"));
        EXPECT_FALSE(std::filesystem::is_empty(machine.folder.path("disk")));
        machine.send(SIGRTMIN + 4);
        EXPECT_EQ(machine.end(), SIGINT);
        EXPECT_TRUE(std::filesystem::is_empty(machine.folder.path("disk")));
        const std::string log = machine.text("log"), process = "Spawning process to nuke";
        EXPECT_THAT(log, HasSubstr(process));
        // The first and the last place are the same, so the line is there just once. The check
        // before it is needed, as both would be npos if it were missing.
        EXPECT_EQ(log.find(process), log.rfind(process));
    });
}

TEST(ServiceManager, StopsInReverseOrder) {
    in_small_machine([](SmallMachine &machine) {
        // Both stops take equally long. If they ran side by side, the order of the lines would be
        // left to chance.
        const std::string stop = "ExecStop=/bin/sh -c 'sleep 0.2; echo %p >> /srv/stops'\n";
        machine.unit("lower.service", "[Service]\nExecStart=/bin/sleep 100\n" + stop);
        machine.unit(
            "upper.service",
            "[Unit]\nRequires=lower.service\nAfter=lower.service\n[Service]\nExecStart=/bin/sleep 100\n" +
                stop);
        // It ignores SIGTERM and has to be killed after 300 ms, and the end of the machine must
        // not get stuck there.
        machine.unit("deaf.service",
                     "[Service]\nTimeoutStopSec=300ms\n" +
                         shell("trap \"\" TERM; echo up > /srv/deaf; while :; do sleep 1; done"));
        machine.boot("upper.service deaf.service");
        // "up" is written after the trap is set. Without waiting for it, the signal could still
        // end the shell.
        EXPECT_TRUE(machine.writes("deaf", "up"));
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.send(SIGRTMIN + 4);
        EXPECT_EQ(machine.end(), SIGINT);
        EXPECT_EQ(machine.text("stops"), "upper\nlower\n");
    });
}

// As on machines whose controllers have hierarchies of their own.
TEST(ServiceManager, KeepsServicesWithinTheirLimits) {
    in_small_machine(
        [](SmallMachine &machine) {
            // The shell counts too, so 19 of the 40 sleeps find room beside it before the limit of
            // 20 is reached.
            machine.unit("flood.service", "[Service]\nTasksMax=20\nExecStart=/bin/bash -c 'for i in {1..40}; "
                                          "do sleep 1000 & done; wait'\n");
            // The text doubles until it has more than 100000000 characters, so it meets the limit
            // of 20M long before. The kernel then kills the shell, and the result is "signal".
            machine.unit("greedy.service",
                         "[Service]\nMemoryMax=20M\nExecStopPost=/bin/sh -c "
                         "'echo $SERVICE_RESULT > /srv/greedy'\n" +
                             shell("x=a; while [ $${#x} -lt 100000000 ]; do x=$$x$$x; done"));
            // The usual weight of 100 stands for 1024 shares, so 50 gives 512. The quota is half
            // of a period of 100000 microseconds, which is 50000.
            machine.unit("modest.service",
                         "[Service]\nCPUWeight=50\nCPUQuota=50%\n" + shell("exec sleep 1000"));
            machine.boot("flood.service greedy.service modest.service");
            EXPECT_TRUE(machine.writes("greedy", "signal"));
            machine.inside([] {
                // The last text that was read is compared again, so a failure shows what the file
                // held instead of just that time ran out.
                const auto becomes = [](const std::string &file, const std::string &text) {
                    std::string found;
                    wait_until([&] { return (found = text_of_file("/sys/fs/cgroup/" + file)) == text; });
                    EXPECT_EQ(found, text) << file;
                };
                becomes("pids/system.slice/flood.service/pids.current", "20\n");
                becomes("cpu/system.slice/modest.service/cpu.shares", "512\n");
                becomes("cpu/system.slice/modest.service/cpu.cfs_quota_us", "50000\n");
                call_manager("StopUnit", "ss", "flood.service", "replace");
                // While the group exists the file holds a number. No text at all means that the
                // group is gone.
                becomes("pids/system.slice/flood.service/pids.current", "");
            });
        },
        {"none,name=corvane", "cpu", "cpuacct", "blkio", "memory", "devices", "pids"});
}

// Otherwise the one with a weight would compete with all that lie above it.
TEST(ServiceManager, GivesServicesAShareOnceAnotherHasOne) {
    in_small_machine(
        [](SmallMachine &machine) {
            machine.unit("plain.service", "[Service]\n" + shell("exec sleep 1000"));
            machine.unit("weighty.service", "[Service]\nCPUWeight=50\n" + shell("exec sleep 1000"));
            machine.boot("plain.service");
            EXPECT_TRUE(machine.logs("default.target: Job"));
            machine.inside([] {
                const char *group = "/sys/fs/cgroup/cpu/system.slice/plain.service";
                // access returns 0 if the group exists and -1 if not. plain.service, which has no
                // weight, must get its group when weighty.service starts, lose it when that stops
                // and get it again.
                for (const auto &[member, expected] :
                     {std::pair{"StartUnit", 0}, {"StopUnit", -1}, {"StartUnit", 0}}) {
                    call_manager(member, "ss", "weighty.service", "replace");
                    EXPECT_TRUE(wait_until([&] { return access(group, F_OK) == expected; })) << member;
                }
            });
        },
        {"none,name=corvane", "cpu", "cpuacct", "blkio", "memory", "devices", "pids"});
}

// Anybody may ask for the users that it made for services.
TEST(ServiceManager, StartsUnitsWhileSomebodyCallsItWithoutEnd) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("hello.service", "[Service]\n" + shell("echo hello > /srv/hello"));
        machine.boot("");
        EXPECT_TRUE(machine.logs("Startup finished"));
        machine.inside([] {
            if (fork() == 0) {
                // The zero at the end of the string is sent along, since it marks the end of a
                // varlink message.
                constexpr char call[] = R"({"method":"org.varlink.service.GetInfo"})";
                char answer[4096];
                const sockaddr_un address = {AF_UNIX, "/run/corvane/userdb/io.corvane.DynamicUser"};
                int links[20];
                for (int &link : links) {
                    link = socket(AF_UNIX, SOCK_STREAM, 0);
                    if (connect(link, reinterpret_cast<const sockaddr *>(&address), sizeof address) < 0)
                        _exit(1);
                }
                // With MSG_DONTWAIT neither a full queue nor a missing answer stops the loop, so
                // all 20 connections have something to ask all the time.
                for (;;)
                    for (const int link : links) {
                        (void) send(link, call, sizeof call, MSG_DONTWAIT);
                        (void) recv(link, answer, sizeof answer, MSG_DONTWAIT);
                    }
            }
            // The manager must answer this and start the service although the other calls don't
            // end.
            call_manager("StartUnit", "ss", "hello.service", "replace");
        });
        EXPECT_TRUE(machine.writes("hello", "hello"));
    });
}

// The same over the system's bus, where a sender needn't wait for answers.
TEST(ServiceManager, StartsUnitsWhileSomebodySendsItMessagesWithoutEnd) {
    if (!PrivateBus().runs())
        GTEST_SKIP() << "no message broker is installed";
    in_small_machine([](SmallMachine &machine) {
        std::string many;
        for (int i = 0; i < 200; i++) { // for long answers
            const std::string name = "unit" + std::to_string(i) + ".target";
            machine.unit(name, "[Unit]\n");
            many += " " + name;
        }
        // A broker that allows everybody everything, as the test is about the manager's patience
        // and not about rights.
        std::ofstream(machine.folder.path("bus"))
            << "<busconfig><type>system</type>"
               "<listen>unix:path=/run/dbus/system_bus_socket</listen>"
               "<policy context='default'><allow own='*'/>"
               "<allow send_destination='*'/><allow receive_sender='*'/></policy></busconfig>";
        machine.unit("dbus.socket", "[Socket]\nListenStream=/run/dbus/unused\n");
        // The start counts as done only when the broker's socket exists, so whatever comes after
        // it can connect.
        machine.unit("dbus.service",
                     "[Unit]\nRequires=dbus.socket\nAfter=dbus.socket\n[Service]\n"
                     "ExecStart=dbus-daemon --config-file=/srv/bus --nofork --nopidfile\n"
                     "ExecStartPost=/bin/sh -c 'until test -S /run/dbus/system_bus_socket; do "
                     "sleep 0.01; done'\n");
        machine.unit("hello.service", "[Service]\n" + shell("echo hello > /srv/hello"));
        machine.boot("dbus.service" + many);
        EXPECT_TRUE(machine.logs("Startup finished"));
        machine.inside([] {
            // The child sends calls whose answers it doesn't want, and flushes each one. So
            // nothing slows it down but the broker itself.
            if (fork() == 0) {
                OwnedBus bus;
                wait_until([&] { return cv_bus_open_system(Out(bus)) >= 0; });
                for (;;) {
                    OwnedMessage call;
                    (void) cv_bus_message_new_method_call(bus.get(), Out(call), "org.freedesktop.corvane1",
                                                          "/org/freedesktop/corvane1",
                                                          "org.freedesktop.corvane1.Manager", "ListUnits");
                    (void) cv_bus_message_set_expect_reply(call.get(), false);
                    (void) cv_bus_send(bus.get(), call.get(), nullptr);
                    (void) cv_bus_flush(bus.get());
                }
            }
            // Gives the messages time to pile up before the start is asked for.
            sleep(1);
            call_manager("StartUnit", "ss", "hello.service", "replace");
            EXPECT_TRUE(wait_until([] { return access("/srv/hello", F_OK) == 0; }));
        });
    });
}

TEST(ServiceManager, SettingsAreOnTheDiskWhenItSaysSo) {
    in_small_machine([](SmallMachine &machine) {
        FileSystemImage disk("xfs", 320);
        if (!disk)
            GTEST_SKIP() << disk.problem();
        const char *const place = "/etc/corvane/system.control";
        std::filesystem::create_directories(place);
        // The manager thus writes its lasting settings to a disk of their own, whose state after a
        // power cut can be looked at.
        ASSERT_EQ(mount(disk.path().c_str(), place, nullptr, MS_BIND, nullptr), 0);
        machine.unit("a.service", "[Service]\nExecStart=/bin/sleep 1000\n");
        machine.boot("a.service");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        // The first limit, 1073741824, creates the file, and the second, 2147483648, replaces it.
        // Both ways have to reach the disk.
        for (const uint64_t limit : {1u << 30, 1u << 31}) {
            machine.inside([&] {
                // The 0 asks for a setting that outlives the boot, so it goes to /etc and not to
                // /run.
                call_manager("SetUnitProperties", "sba(sv)", "a.service", 0, 1, "MemoryMax", "t", limit);
            });
            // Read as soon as the call has been answered: by then the setting must no longer
            // depend on anything that is merely in memory.
            const std::string settings =
                text_of_file(disk.after_power_cut() + "/a.service.d/50-MemoryMax.conf");
            EXPECT_THAT(settings, HasSubstr("MemoryMax=" + std::to_string(limit)));
        }
    });
}
