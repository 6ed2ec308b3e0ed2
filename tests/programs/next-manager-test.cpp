// What users have from one manager and must find again with the next one.
#include "libcorvane/cv-daemon/readiness-message.h"
#include "tests/programs/manager-calls.h"
#include "tests/support/private-bus.h"

#include <fcntl.h>
#include <sys/stat.h>

using testing::HasSubstr;

// As sessions of users are.
TEST(NextManager, KeepsScopesAndTheirProcesses) {
    in_small_machine([](SmallMachine &machine) {
        machine.boot("");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.inside([] {
            // The process is started here and not by the manager, which learns of it only through
            // its number in the PIDs property of the scope.
            const pid_t process = fork();
            if (process == 0)
                execl("/bin/sleep", "sleep", "1000", nullptr);
            // The signature reads as name, mode, then 1 property, PIDs, with an array of 1 number,
            // and at last 0 further units.
            call_manager("StartTransientUnit", "ssa(sv)a(sa(sv))", "session.scope", "fail", 1, "PIDs", "au",
                         1, process, 0);
        });
        replace_manager(machine);
        machine.inside([] {
            // The group still has a process under the next manager, so neither the reload nor the
            // replacement ended it.
            EXPECT_NE(text_of_file("/sys/fs/cgroup/system.slice/session.scope/cgroup.procs"), "");
            call_manager("StopUnit", "ss", "session.scope", "replace");
        });
        EXPECT_TRUE(machine.logs("session.scope: Deactivated successfully."));
        EXPECT_TRUE(machine.loses("/sys/fs/cgroup/system.slice/session.scope"));
    });
}

TEST(NextManager, ListensWhereTheOldOneDid) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("door.socket", "[Socket]\nListenFIFO=/srv/door\n");
        // Descriptor 3 is the first one that a service is handed, here the FIFO of door.socket.
        // cat ends when the writer closes it.
        machine.unit("door.service", "[Service]\nExecStart=/bin/sh -c 'cat <&3 > /srv/heard'\n");
        machine.boot("door.socket");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        replace_manager(machine);
        // Nothing has opened the FIFO for writing before, so the service is first started by the
        // next manager, which must have it from the old one.
        std::ofstream(machine.folder.path("door")) << "knock";
        EXPECT_TRUE(machine.writes("heard", "knock"));
    });
}

TEST(NextManager, KeepsStoredDescriptors) {
    in_small_machine([](SmallMachine &machine) {
        // The manager turns $$ into a single $, so it is the shell that expands the names and
        // reads descriptor 3. At the first start nothing is stored yet; only the run after the
        // restart can write "note hello".
        machine.unit("keeps.service",
                     "[Service]\nNotifyAccess=all\nFileDescriptorStoreMax=2\nExecStart=/bin/sh -c "
                     "'echo \"$$LISTEN_FDNAMES $$(cat <&3)\" >> /srv/kept; exec sleep 100'\n");
        machine.boot("keeps.service");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.folder.file("note", "hello");
        machine.inside([] {
            // The message below must come from a process in the group of the service, or
            // NotifyAccess=all would not cover it.
            std::ofstream("/sys/fs/cgroup/system.slice/keeps.service/cgroup.procs") << 0 << std::flush;
            setenv("NOTIFY_SOCKET", "/run/corvane/notify", 1);
            const int fd = open("/srv/note", O_RDONLY | O_CLOEXEC);
            EXPECT_EQ(cv_pid_notify_with_fds(0, 0, "FDSTORE=1\nFDNAME=note", &fd, 1), 1);
            // This waits up to 5000000 microseconds, 5 seconds, until the manager has worked
            // through what was sent before. Without it the process could be gone before the
            // manager finds out to which service it belongs.
            EXPECT_GE(cv_notify_barrier(0, 5000000), 0);
        });
        replace_manager(machine);
        machine.inside([] { call_manager("RestartUnit", "ss", "keeps.service", "replace"); });
        EXPECT_TRUE(machine.writes("kept", "note hello\n"));
    });
}

// Somebody else would get the number, and with it the files.
TEST(NextManager, KeepsTheUsersThatItMade) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("guest.service", "[Service]\nType=exec\nDynamicUser=yes\nExecStart=/bin/sleep 100\n");
        machine.boot("guest.service");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        // The number leaves the machine through a file in the shared folder, which the test reads
        // from outside. It is asked for once with each manager, and both answers have to agree.
        const auto number = [&] {
            machine.inside([] {
                uint32_t uid = 0;
                const OwnedMessage answer = call_manager("LookupDynamicUserByName", "s", "guest");
                EXPECT_GT(cv_bus_message_read(answer.get(), "u", &uid), 0);
                std::ofstream("/srv/uid") << uid;
            });
            return machine.text("uid");
        };
        const std::string first = number();
        replace_manager(machine);
        EXPECT_EQ(number(), first);
        machine.inside([&] { call_manager("StopUnit", "ss", "guest.service", "replace"); });
        // The number is held by a file of that name. It has to go with the service, so the next
        // manager must know that it is the one to free it.
        EXPECT_TRUE(machine.loses("/run/corvane/dynamic-uid/" + first));
    });
}

TEST(NextManager, KeepsTheEnvironmentAndTheLimitOfStarts) {
    in_small_machine([](SmallMachine &machine) {
        // Two starts in an hour are allowed. The boot is the first, the call before the
        // replacement the second, and the third is refused only if the next manager has taken over
        // the count.
        machine.unit("limited.service", "[Unit]\nStartLimitBurst=2\nStartLimitIntervalSec=1h\n"
                                        "[Service]\nType=oneshot\nExecStart=/bin/true\n");
        machine.unit("says.service", "[Service]\nType=oneshot\nExecStart=/bin/sh -c 'echo $A > /srv/says'\n");
        machine.boot("limited.service");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        // The boot has already logged a finished start of this service. With an empty log the line
        // awaited below belongs to the second start, which must be over before the manager is
        // replaced.
        machine.folder.file("log", "");
        machine.inside([] {
            call_manager("SetEnvironment", "as", 1, "A=b");
            call_manager("StartUnit", "ss", "limited.service", "replace");
        });
        EXPECT_TRUE(machine.logs("limited.service/start finished"));
        replace_manager(machine);
        machine.inside([] {
            call_manager("StartUnit", "ss", "says.service", "replace");
            call_manager("StartUnit", "ss", "limited.service", "replace");
        });
        EXPECT_TRUE(machine.writes("says", "b"));
        EXPECT_TRUE(machine.logs("limited.service: Start request repeated too quickly."));
    });
}

// The service speaks while there is no manager, as a generator holds up the next one.
TEST(NextManager, TellsServicesWhatStartedThem) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("a.path", "[Path]\nPathExists=/srv/wanted\n");
        // ExecStop runs only under the next manager, so the name of the path unit and the path
        // itself must have been handed over for the text in /srv/end.
        machine.unit("a.service", "[Service]\nExecStart=/bin/sleep 1000\n"
                                  "ExecStop=/bin/sh -c 'echo $TRIGGER_UNIT $TRIGGER_PATH > /srv/end'\n");
        machine.boot("a.path");
        machine.folder.file("wanted", "");
        EXPECT_TRUE(machine.logs("a.service: Changed dead -> running"));
        replace_manager(machine);
        machine.inside([] { call_manager("StopUnit", "ss", "a.service", "replace"); });
        EXPECT_TRUE(machine.writes("end", "a.path /srv/wanted\n"));
    });
}

TEST(NextManager, CanBeCalledAgainOnceThereIsRoomForItsSocket) {
    in_small_machine([](SmallMachine &machine) {
        static constexpr char place[] = "/run/corvane/private";
        machine.boot("");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        // A folder at the place of the socket makes the bind of the next manager fail, and
        // unlink() would not remove a folder.
        machine.inside([] {
            ASSERT_EQ(unlink(place), 0);
            ASSERT_EQ(mkdir(place, 0755), 0);
        });
        machine.send(SIGTERM);
        EXPECT_TRUE(machine.logs("Failed to bind private socket"));
        machine.inside([] { ASSERT_EQ(rmdir(place), 0); });
        // The manager has no socket to be called on at this point, so a signal has to ask for the
        // reload in which it binds the socket again.
        machine.send(SIGHUP);
        machine.inside([] { call_manager("GetDefaultTarget", ""); });
    });
}

// Otherwise they would go on for ever, beside those of the next start.
TEST(NextManager, TakesOverProcessesWhoseUnitBecameAnotherName) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("a.service", "[Service]\nType=oneshot\nRemainAfterExit=yes\nExecStart=/bin/true\n");
        machine.unit("b.service", "[Service]\nType=exec\nExecStart=/bin/sleep 1000\n");
        machine.boot("a.service b.service");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        // From this reload on, b.service is a second name of a.service, while the sleep that was
        // started as b still runs. a.service itself has no process left, since /bin/true ended
        // long before, so a process in its group can only be the one of b.
        machine.inside([] {
            ASSERT_EQ(unlink("/etc/corvane/system/b.service"), 0);
            ASSERT_EQ(symlink("a.service", "/etc/corvane/system/b.service"), 0);
            call_manager("Reload", "");
        });
        EXPECT_TRUE(machine.logs("a.service: b.service is only a name of this unit now"));
        const char *group = "/sys/fs/cgroup/system.slice/a.service";
        machine.inside([&] {
            EXPECT_NE(text_of_file(group + std::string("/cgroup.procs")), "");
            EXPECT_NE(access("/sys/fs/cgroup/system.slice/b.service", F_OK), 0);
            // The stop is asked for by the new alias and has to end the process that was taken
            // over, together with the group of a.service.
            call_manager("StopUnit", "ss", "b.service", "replace");
        });
        EXPECT_TRUE(machine.logs("a.service: Deactivated successfully."));
        EXPECT_TRUE(machine.loses(group));
    });
}

TEST(NextManager, HearsWhatWasSaidBefore) {
    in_small_machine([](SmallMachine &machine) {
        // The manager runs this script whenever it loads its units. At the boot /srv/slow is
        // missing and it leaves at once; later it puts up a mark in its output folder, the first
        // argument, and holds the manager until /srv/said exists.
        const std::string folder = "/etc/corvane/system-generators", generator = folder + "/slow";
        ASSERT_EQ(mkdir(folder.c_str(), 0755), 0);
        std::ofstream(generator) << "#!/bin/sh\ntest -e /srv/slow || exit 0\ntouch $1/up\n"
                                    "until test -e /srv/said; do sleep 0.05; done\n";
        ASSERT_EQ(chmod(generator.c_str(), 0755), 0);
        // The mark of the generator tells the service that the next manager is loading and hears
        // nothing yet. In that time it sends its readiness and a call, and 0.3 seconds later it
        // lets the generator go. The final wait keeps the shell alive until both have been dealt
        // with.
        machine.unit(
            "a.service",
            "[Service]\nType=notify\nNotifyAccess=all\nExecStart=/bin/sh -c '"
            "until test -e /run/corvane/generator/up; do sleep 0.05; done; " READY_SERVICE
            " & dbus-send --peer=unix:path=/run/corvane/private --print-reply /org/freedesktop/corvane1 "
            "org.freedesktop.corvane1.Manager.GetDefaultTarget > /srv/answer & "
            "sleep 0.3; echo said > /srv/said; wait'\n");
        machine.boot("a.service");
        // The service must still be starting here; its readiness may only be sent when the next
        // manager is under way.
        EXPECT_TRUE(machine.logs("a.service: Changed dead -> start"));
        // This arms the generator, so it has to exist before the signal and must not exist at the
        // boot.
        machine.folder.file("slow", "");
        machine.send(SIGTERM);
        EXPECT_TRUE(machine.logs("a.service: Changed start -> running"));
        EXPECT_TRUE(machine.writes("answer", "default.target"));
    });
}

TEST(NextManager, HearsMaskedServices) {
    in_small_machine([](SmallMachine &machine) {
        // The service reports ready, waits for /srv/masked and then sends STOPPING=1, by which
        // time the reload has already masked its unit.
        machine.unit("a.service",
                     "[Service]\nType=notify\nNotifyAccess=all\nExecStart=/bin/sh -c '" READY_SERVICE
                     " & until test -e /srv/masked; do sleep 0.05; done; exec " READY_SERVICE
                     " 0 STOPPING=1'\n");
        machine.boot("a.service");
        EXPECT_TRUE(machine.logs("a.service: Changed start -> running"));
        // A link to /dev/null masks the unit, and this folder goes before the one with the real
        // unit file. The service runs on all the same and its messages still count.
        machine.inside([] {
            EXPECT_EQ(mkdir("/run/corvane/system.control", 0755), 0);
            EXPECT_EQ(symlink("/dev/null", "/run/corvane/system.control/a.service"), 0);
            call_manager("Reload", "");
        });
        machine.folder.file("masked", "");
        EXPECT_TRUE(machine.logs("a.service: Changed running -> stop-sigterm"));
    });
}

TEST(NextManager, KnowsWhoListensAndHolds) {
    if (!PrivateBus().runs())
        GTEST_SKIP() << "no message broker is installed";
    in_small_machine([](SmallMachine &machine) {
        add_broker(machine);
        machine.unit("a.service", "[Service]\nType=oneshot\nExecStart=/bin/true\n");
        machine.boot("dbus.service");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.folder.file("log", "");
        machine.inside([&] {
            const OwnedBus bus = connect_to_broker();
            // Any failure is tried again, since the manager may not have its name on the bus yet.
            const auto call = [&](const char *member, const char *types, auto... values) {
                EXPECT_TRUE(wait_until([&] {
                    return cv_bus_call_method(bus.get(), "org.freedesktop.corvane1",
                                              "/org/freedesktop/corvane1", "org.freedesktop.corvane1.Manager",
                                              member, nullptr, nullptr, types, values...) >= 0;
                })) << member;
            };
            int heard = 0;
            const auto hear = [](cv_bus_message *, void *n, cv_bus_error *) {
                ++*static_cast<int *>(n);
                return 0;
            };
            // The match is set before the manager is replaced, so a signal of the next manager
            // arrives on this same connection.
            EXPECT_GE(cv_bus_match_signal(bus.get(), nullptr, nullptr, "/org/freedesktop/corvane1",
                                          "org.freedesktop.corvane1.Manager", "JobRemoved", hear, &heard),
                      0);
            // The manager sends its signals only while somebody is subscribed. The subscription
            // and the reference to a.service belong to this connection, which stays open through
            // the replacement.
            call("Subscribe", "");
            call("RefUnit", "s", "a.service");
            EXPECT_EQ(kill(1, SIGTERM), 0);
            // The job may start only when the next manager is back on the bus, or its JobRemoved
            // would reach nobody.
            wait_until([] {
                return text_of_file("/srv/log").find("Successfully connected to API bus") !=
                       std::string::npos;
            });
            call_manager("StartUnit", "ss", "a.service", "replace");
            // One call of cv_bus_process() handles at most one message, so it is repeated until
            // the handler has counted a signal.
            EXPECT_TRUE(wait_until([&] { return cv_bus_process(bus.get(), nullptr) >= 0 && heard > 0; }));
            // This succeeds only if the next manager still knows the reference that was taken from
            // the old one.
            call("UnrefUnit", "s", "a.service");
        });
    });
}
