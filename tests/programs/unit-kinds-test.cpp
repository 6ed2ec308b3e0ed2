// What each kind of unit is for, on a small machine.
#include "tests/programs/manager-calls.h"
#include "tests/support/private-bus.h"

#include <sys/stat.h>

using testing::AllOf;
using testing::HasSubstr;

// The text ends inside the [Service] section, so a test may append further service settings to it,
// while a [Unit] section has to be put in front.
static const std::string waits = "[Service]\nExecStart=/bin/sleep 100\n";

TEST(UnitKinds, ServicesStartWhenTheirTypeSaysSo) {
    // The machine below needs a broker for its dbus service and for the client, so without one the
    // test is skipped instead of failing.
    if (!PrivateBus().runs())
        GTEST_SKIP() << "no message broker is installed";
    in_small_machine([](SmallMachine &machine) {
        add_broker(machine);
        machine.unit("exec.service", waits + "Type=exec\n");
        machine.unit("named.service", waits + "Type=dbus\nBusName=a.b\n");
        machine.boot("dbus.service exec.service named.service");
        EXPECT_TRUE(machine.logs("exec.service: Changed start -> running"));
        // Nobody owns a.b yet, so this service can get no further than start until the client
        // below asks for the name.
        EXPECT_TRUE(machine.logs("named.service: Changed dead -> start"));
        machine.inside([] {
            // The name lasts as long as this connection, so the client waits here until the
            // manager has noticed it. Returning at once could drop the name first; returning
            // afterwards closes the bus, and the loss of the name ends the service.
            const OwnedBus bus = connect_to_broker();
            EXPECT_GE(cv_bus_request_name(bus.get(), "a.b", 0), 0);
            wait_until([] {
                return text_of_file("/srv/log").find("named.service: Changed start") != std::string::npos;
            });
        });
        EXPECT_TRUE(machine.logs("named.service: Changed start -> running"));
        EXPECT_TRUE(machine.logs("named.service: Deactivated successfully.")); // the name is gone
    });
}

// Their group is empty between the two commands, which mustn't pass for their end.
TEST(UnitKinds, ServicesWithoutAMainProcessStart) {
    in_small_machine([](SmallMachine &machine) {
        // The shell puts sleep in the background and exits, so no main process remains and
        // ExitType=cgroup ties the service's life to its group. Seven instances start together,
        // which gives a wrongly noticed end seven chances to show.
        machine.unit("a@.service", "[Service]\nType=forking\nExitType=cgroup\nExecStartPre=/bin/true\n"
                                   "ExecStart=/bin/sh -c 'sleep 100 &'\n");
        machine.boot("a@1.service a@2.service a@3.service a@4.service a@5.service a@6.service a@7.service");
        // An array rather than a pointer, since the loop writes to it: name[2] is the digit after
        // the @ and runs from '1' to '7'.
        for (char name[] = "a@1.service: Changed start -> running"; name[2] < '8'; name[2]++)
            EXPECT_TRUE(machine.logs(name));
    });
}

TEST(UnitKinds, ClientsSignalServices) {
    in_small_machine([](SmallMachine &machine) {
        // The line in /srv/up comes after this trap, and main sets its own trap before it starts
        // the child. Once the file is there, neither shell can die of an early USR1. A shell runs
        // its trap when the current command ends, hence the short sleeps.
        machine.folder.file("child", "trap 'echo child >> /srv/got' USR1; echo > /srv/up\n"
                                     "while :; do sleep 0.05; done\n");
        // A trapped signal interrupts wait, so the trap runs at once. The loop then waits again;
        // without it the script would end there, and the service with it.
        machine.folder.file("main", "trap 'echo main >> /srv/got' USR1; sh /srv/child &\n"
                                    "while :; do wait; done\n");
        machine.unit("a.service", "[Service]\nExecStart=/bin/sh /srv/main\n");
        machine.boot("a.service");
        EXPECT_TRUE(machine.writes("up", "\n"));
        const auto kill = [&](const char *who) {
            machine.inside([=] { call_manager("KillUnit", "ssi", "a.service", who, SIGUSR1); });
        };
        kill("main");
        EXPECT_TRUE(machine.writes("got", "main\n"));
        // This time both shells get the signal, and main may add its second line before or after
        // the child's. The test therefore looks for the child's line alone, which the first signal
        // didn't produce.
        kill("all");
        EXPECT_TRUE(machine.writes("got", "child\n"));
    });
}

TEST(UnitKinds, ServicesLeaveNobodyWhenTheirLastCommandHangs) {
    in_small_machine([](SmallMachine &machine) {
        // Two limits run out in turn. After 100ms the service has run too long and is stopped;
        // then ExecStopPost hangs and is cut off after 200ms. KillMode=mixed sends SIGTERM to the
        // main process alone, so the sleep in the background has to go with the final SIGKILL.
        machine.unit("a.service", "[Service]\nKillMode=mixed\nRuntimeMaxSec=100ms\nTimeoutStopSec=200ms\n"
                                  "ExecStart=/bin/sh -c 'sleep 100 & wait'\nExecStopPost=/bin/sleep 100\n");
        machine.boot("a.service");
        EXPECT_TRUE(machine.logs("a.service: Failed with result 'timeout'."));
        EXPECT_TRUE(machine.logs("-> failed"));
        // That a line is missing proves something only once the service has reached its end, so
        // this comes after the wait for the failed state.
        EXPECT_EQ(machine.text("log").find("remains running"), std::string::npos);
    });
}

// The old process has gone, and the new one hasn't told of itself yet.
TEST(UnitKinds, ServicesExchangeTheirProcessAtAReload) {
    in_small_machine([](SmallMachine &machine) {
        // The reload command starts the new process, waits until the manager has logged its
        // RELOADING=1, and only then kills the old one. As kill -0 merely asks whether a process
        // exists, the script returns when the old one is gone. Killing first would look like the
        // end of the service.
        machine.folder.file("exchange",
                            READY_SERVICE " 0 RELOADING=1 &\n"
                                          "until grep -q '(RELOADING=1)' /srv/log; do sleep 0.05; done\n"
                                          "kill $MAINPID; while kill -0 $MAINPID; do sleep 0.05; done\n");
        // The message comes from a child of the reload command and not from the main process, so
        // the manager would ignore it without NotifyAccess=all.
        machine.unit("a.service", "[Service]\nType=notify\nNotifyAccess=all\nExecStart=" READY_SERVICE "\n"
                                  "ExecReload=/bin/sh /srv/exchange\n");
        machine.boot("a.service");
        EXPECT_TRUE(machine.logs("a.service: Changed start -> running"));
        machine.inside([] { call_manager("ReloadUnit", "ss", "a.service", "replace"); });
        // The end of the reload command isn't the end of the reload: the service goes on waiting
        // for word from the new process, although its old main process is dead.
        EXPECT_TRUE(machine.logs("a.service: Changed reload -> reload-notify"));
    });
}

TEST(UnitKinds, TimersRepeatAndCatchUp) {
    in_small_machine([](SmallMachine &machine) {
        // %p becomes the unit's name without its suffix, so one text serves three services:
        // often.service writes /srv/often, and so on.
        const std::string ticks = "[Service]\nType=oneshot\nExecStart=/bin/sh -c 'echo tick >> /srv/%p'\n";
        // OnUnitActiveSec counts from the last start of the service, which at first there isn't,
        // so OnActiveSec has to bring the first tick. AccuracySec=1ms keeps the manager from
        // putting the ticks off to bundle them with other work.
        machine.unit("often.timer", "[Timer]\nOnActiveSec=100ms\nOnUnitActiveSec=100ms\nAccuracySec=1ms\n");
        machine.unit("often.service", ticks);
        machine.unit("once.timer", "[Timer]\nOnActiveSec=100ms\nAccuracySec=1ms\n");
        machine.unit("once.service", ticks);
        // Plays a machine that was off for three days. The stamp tells when the timer last fired,
        // so it must be in place before missed.timer starts; Requires and After see to that.
        // Midnights have passed since then, and Persistent=yes makes up for them with one start at
        // once.
        machine.unit("off.service",
                     "[Service]\nType=oneshot\nExecStart=/bin/mkdir -p /var/lib/corvane/timers\n"
                     "ExecStart=/bin/touch -d '3 days ago' "
                     "/var/lib/corvane/timers/stamp-missed.timer\n");
        machine.unit("missed.timer", "[Unit]\nDefaultDependencies=no\nRequires=off.service\n"
                                     "After=off.service\n[Timer]\nOnCalendar=daily\nPersistent=yes\n");
        machine.unit("missed.service", ticks);
        machine.boot("often.timer missed.timer once.timer");
        // The first tick is owed to OnActiveSec, so the further two show that OnUnitActiveSec
        // repeats.
        EXPECT_TRUE(machine.writes("often", "tick\ntick\ntick\n"));
        EXPECT_TRUE(machine.writes("missed", "tick\n"));
        EXPECT_TRUE(machine.writes("once", "tick\n"));
        machine.inside([] {
            struct stat stamp;
            EXPECT_EQ(stat("/var/lib/corvane/timers/stamp-missed.timer", &stamp), 0);
            // The catch-up has to renew the stamp, or the next boot would catch up again. It was
            // about 259200 seconds old, and now it must be less than a minute.
            EXPECT_LT(time(nullptr) - stamp.st_mtime, 60);
            call_manager("StopUnit", "ss", "often.timer", "replace");
            // This timer has no repeating setting, so it fires again only because a restart makes
            // OnActiveSec count from the beginning.
            call_manager("RestartUnit", "ss", "once.timer", "replace");
        });
        EXPECT_TRUE(machine.writes("once", "tick\ntick\n"));
        EXPECT_TRUE(machine.logs("often.timer: Deactivated successfully."));
    });
}

TEST(UnitKinds, PathsOfAllKinds) {
    in_small_machine([](SmallMachine &machine) {
        machine.folder.folder("inbox");
        // Pairs a setting with the file that fulfils it. The files are made after the boot, one by
        // one, so each service can be traced to its own condition.
        const char *const cases[][2] = {{"PathExistsGlob=/srv/new-*", "new-1"},
                                        {"DirectoryNotEmpty=/srv/inbox", "inbox/letter"},
                                        {"PathChanged=/srv/written", "written"}};
        std::string all;
        for (const auto &[setting, file] : cases) {
            // The part before the equals sign names the units and, through %p, the file that the
            // service writes: "PathChanged=/srv/written" gives PathChanged.path,
            // PathChanged.service and /srv/PathChanged.
            const std::string name = std::string(setting, strcspn(setting, "="));
            machine.unit(name + ".path", std::string("[Path]\n") + setting + "\n");
            // The service stays alive after its line. The glob and the full folder remain true, so
            // if it ended, its path unit would start it again and again.
            machine.unit(name + ".service",
                         "[Service]\nExecStart=/bin/sh -c 'echo > /srv/%p; exec sleep 100'\n");
            all += " " + name + ".path";
        }
        machine.boot(all);
        // PathChanged reacts to a change that happens while it watches, so no file may be written
        // before the boot has started the path units.
        EXPECT_TRUE(machine.logs("default.target: Job"));
        for (const auto &[setting, file] : cases) {
            machine.folder.file(file, "a");
            EXPECT_TRUE(machine.writes(std::string(setting, strcspn(setting, "=")), "\n"));
        }
    });
}

// A service comes with its device, and another one goes with it.
TEST(UnitKinds, DevicesBringServicesAndTakeThemAway) {
    in_small_machine([](SmallMachine &machine) {
        // The unit name of /dev/disk/by-name/my\x20data: slashes become dashes, the real dash
        // becomes \x2d and the backslash \x5c. The C++ string doubles each backslash once more.
        const std::string disk = "dev-disk-by\\x2dname-my\\x5cx20data.device";
        machine.unit("comes@.service",
                     "[Service]\nExecStart=/bin/sh -c 'echo %I > /srv/comes; exec sleep 100'\n");
        // BindsTo stops the service when the device goes, and After makes its start wait for the
        // device. ExecStopPost then leaves a file as proof of the stop.
        machine.unit("needs.service", "[Unit]\nBindsTo=" + disk + "\nAfter=" + disk + "\n" + waits +
                                          "ExecStopPost=/bin/sh -c 'echo > /srv/gone'\n");
        machine.boot("");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.inside([] {
            EXPECT_EQ(
                system("cd /run; mkdir -p vorn/data vorn/tags/corvane; touch vorn/tags/corvane/c1:3\n" // null
                       "printf 'E:CORVANE_ALIAS=/dev/disk/by-name/my\\\\x20data\\n"
                       "E:CORVANE_WANTS=comes@a\\\\x2db.service\\n"
                       "I:1\\nG:corvane\\nQ:corvane\\nV:1\\n' > vorn/data/c1:3"),
                0);
            // The manager has to look through the database anew before needs.service is asked for,
            // or the start would wait for a device it doesn't know.
            call_manager("Reload", "");
            call_manager("StartUnit", "ss", "needs.service", "replace");
        });
        EXPECT_TRUE(machine.writes("comes", "a-b\n"));
        EXPECT_TRUE(machine.logs("needs.service: Changed dead -> running"));
        machine.inside([] {
            // Without its entry the device is gone at the next Reload, and BindsTo takes
            // needs.service down.
            EXPECT_EQ(system("rm -r /run/vorn"), 0);
            call_manager("Reload", "");
        });
        EXPECT_TRUE(machine.writes("gone", "\n"));
    });
}

TEST(UnitKinds, MountsTakeNewOptions) {
    in_small_machine([](SmallMachine &machine) {
        const std::string mount = "[Mount]\nWhat=tmpfs\nWhere=/mnt\nType=tmpfs\nOptions=size=";
        machine.unit("mnt.mount", mount + "1M\n");
        machine.boot("mnt.mount");
        EXPECT_TRUE(machine.logs("mnt.mount: Changed mounting-done -> mounted"));
        machine.unit("mnt.mount", mount + "2M\n");
        machine.inside([] {
            // Reload makes the manager read the rewritten unit file. Only after that does
            // ReloadUnit have new options to remount with.
            call_manager("Reload", "");
            call_manager("ReloadUnit", "ss", "mnt.mount", "replace");
        });
        EXPECT_TRUE(machine.logs("mnt.mount: Changed remounting -> mounted"));
        // The mount is seen from inside the machine, and the kernel tells the size of a tmpfs in
        // KiB: 2M is 2048k.
        machine.inside([] { EXPECT_THAT(text_of_file("/proc/self/mounts"), HasSubstr("size=2048k")); });
    });
}

TEST(UnitKinds, WhatSocketsMadeGoesWithThem) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("a.socket", "[Socket]\nListenMessageQueue=/letters\nListenStream=/run/a\n"
                                 "Symlinks=/run/link\nRemoveOnStop=yes\nSocketMode=0600\n");
        machine.unit("a.service", waits);
        machine.boot("a.socket");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.inside([] {
            struct stat status;
            // stat follows the link, so this shows that the link leads to something, and the mode
            // checked next is that of the socket itself.
            EXPECT_EQ(stat("/run/link", &status), 0);
            EXPECT_EQ(status.st_mode & 0777, 0600u);
            call_manager("StopUnit", "ss", "a.socket", "replace");
        });
        EXPECT_TRUE(machine.logs("a.socket: Deactivated successfully."));
        for (const char *path : {"/run/a", "/run/link"})
            EXPECT_TRUE(machine.loses(path));
    });
}

// Of jobs and scopes; and what is asked of one unit reaches those that follow it.
TEST(UnitKinds, TimeLimitsHold) {
    in_small_machine([](SmallMachine &machine) {
        const std::string slow = "[Service]\nType=oneshot\nExecStart=/bin/sleep 100\n";
        machine.unit("slow.service", slow);
        // slow.service is still starting after 300ms, so this job is held back by After and never
        // runs. JobTimeoutSec counts from the moment the job is queued, so it ends even a waiting
        // job, and the failure calls helps.service.
        machine.unit("waits.service",
                     "[Unit]\nAfter=slow.service\nJobTimeoutSec=300ms\nOnFailure=helps.service\n" + waits);
        machine.unit("helps.service", "[Service]\nExecStart=/bin/sh -c 'echo > /srv/helped'\n");
        // JobRunningTimeoutSec counts only while the job runs. Nothing holds this one back, and
        // its oneshot command keeps it running for 100 seconds, far beyond the limit.
        machine.unit("runs.service", "[Unit]\nJobRunningTimeoutSec=300ms\n" + slow);
        machine.boot("slow.service waits.service runs.service");
        EXPECT_TRUE(machine.logs("Job waits.service/start timed out."));
        EXPECT_TRUE(machine.writes("helped", "\n"));
        EXPECT_TRUE(machine.logs("Job runs.service/start timed out."));
        machine.inside([] {
            // A scope takes in processes that exist already, so the test makes one itself and
            // hands over its PID.
            const pid_t process = fork();
            if (process == 0)
                execl("/bin/sleep", "sleep", "1000", nullptr);
            // The 2 counts the properties and the last 0 is the empty list of further units. The
            // limit is 100000 microseconds, so 100ms; the cast matters because a variadic call
            // would pass a plain int where "t" reads 64 bits.
            call_manager("StartTransientUnit", "ssa(sv)a(sa(sv))", "a.scope", "fail", 2, "PIDs", "au", 1,
                         process, "RuntimeMaxUSec", "t", uint64_t(100000), 0);
        });
        EXPECT_TRUE(machine.logs("a.scope: Failed with result 'timeout'."));
    });
}

// One of those that nobody needs is left out, and the machine starts.
TEST(UnitKinds, ACycleDoesntKeepTheMachineFromStarting) {
    in_small_machine([](SmallMachine &machine) {
        // The three are tied by order alone, a after b after c after a, and none requires another.
        // One job can thus be dropped without taking the other two along.
        machine.unit("a.service", "[Unit]\nAfter=b.service\n" + waits);
        machine.unit("b.service", "[Unit]\nAfter=c.service\n" + waits);
        machine.unit("c.service", "[Unit]\nAfter=a.service\n" + waits);
        machine.boot("a.service b.service c.service");
        EXPECT_TRUE(machine.logs("deleted to break ordering cycle"));
        EXPECT_TRUE(machine.logs("Startup finished"));
        // Read once, after the startup has finished, so no start is still on its way. Which unit
        // was dropped is left open; just the number of those that run is checked.
        const std::string log = machine.text("log");
        int running = 0;
        for (const char *unit : {"a", "b", "c"})
            running += log.find(std::string(unit) + ".service: Changed dead -> running") != std::string::npos;
        EXPECT_EQ(running, 2);
    });
}

// Nothing that runs may keep a broken machine from its rescue, nor miss its own end.
TEST(UnitKinds, UnitsOfACycleStopAllTheSame) {
    in_small_machine([](SmallMachine &machine) {
        // Each unit is ordered after the other: 'a' writes b.service with After=a.service, and 'b'
        // writes a.service with After=b.service.
        for (const char *other : {"a", "b"})
            machine.unit(*other == 'a' ? "b.service" : "a.service",
                         std::string("[Unit]\nAfter=") + other + ".service\n" + waits +
                             "ExecStop=/bin/sh -c 'echo down >> /srv/stops'\n");
        machine.unit("rescue.target", "[Unit]\nAllowIsolate=yes\nDefaultDependencies=no\n");
        machine.boot("a.service");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        // Started by a request of its own, when a.service has no job left. Order counts between
        // jobs, so the cycle doesn't show until both units have to stop at the same time.
        machine.inside([] { call_manager("StartUnit", "ss", "b.service", "replace"); });
        EXPECT_TRUE(machine.logs("b.service: Changed dead -> running"));
        // Isolating stops what the target doesn't need, so both stop jobs meet in one transaction.
        // Two lines in /srv/stops show that neither ExecStop was skipped.
        machine.inside([] { call_manager("StartUnit", "ss", "rescue.target", "isolate"); });
        EXPECT_TRUE(machine.writes("stops", "down\ndown\n"));
        EXPECT_TRUE(machine.logs("rescue.target/start finished, result=done"));
    });
}

TEST(UnitKinds, ReloadsAndRestartsSpread) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("a.service",
                     "[Unit]\nPropagatesReloadTo=b.service\n" + waits + "ExecReload=/bin/sleep 0.1\n");
        machine.unit("b.service", waits + "ExecReload=/bin/sh -c 'echo reload > /srv/b'\n");
        // PartOf passes on stops and restarts but no start, so c.service has to be named in the
        // boot line. It appends its line, which makes a second start visible.
        machine.unit("c.service", "[Unit]\nPartOf=a.service\n[Service]\n"
                                  "ExecStart=/bin/sh -c 'echo up >> /srv/c; exec sleep 100'\n");
        machine.boot("a.service b.service c.service");
        EXPECT_TRUE(machine.writes("c", "up\n"));
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.inside([] { call_manager("ReloadUnit", "ss", "a.service", "replace"); });
        EXPECT_TRUE(machine.writes("b", "reload"));
        // b.service may be done while a.service still sleeps its 0.1 seconds. The restart has to
        // wait for this job, as it could otherwise replace it.
        EXPECT_TRUE(machine.logs("a.service/reload finished, result=done"));
        machine.inside([] { call_manager("RestartUnit", "ss", "a.service", "replace"); });
        EXPECT_TRUE(machine.writes("c", "up\nup\n"));
    });
}

TEST(UnitKinds, CommandsGetWhatTheirSettingsSay) {
    in_small_machine([](SmallMachine &machine) {
        machine.folder.file("opened", "opened\n");
        machine.folder.file("tools/tool", "#!/bin/sh\necho tool\n");
        chmod(machine.folder.path("tools/tool").c_str(), 0755);
        // The manager turns $$ into $, so the shell sees $LISTEN_FDNAMES and, from four of them,
        // $$ for its own PID. Descriptor 3 is the first one passed in, here the opened file under
        // the name note. Neither sh nor tool has a path, so both rely on ExecSearchPath.
        machine.unit(
            "a.service",
            "[Service]\nType=oneshot\nStandardInputText=hello\nOpenFile=/srv/opened:note:read-only\n"
            "PassEnvironment=container\nExecSearchPath=/srv/tools:/bin:/usr/bin\nCPUAffinity=0\n"
            "IOSchedulingClass=idle\nTimerSlackNSec=12345\nNoExecPaths=/usr/bin/id\nProtectKernelLogs=yes\n"
            "StandardOutput=file:/srv/seen\n"
            "ExecStart=sh -c 'cat; cat <&3; echo $$LISTEN_FDNAMES $$container; tool; taskset -p $$$$; "
            "ionice; cat /proc/self/timerslack_ns; id; cat /dev/kmsg || echo end'\n");
        machine.boot("a.service");
        // The last command writes this word after cat was refused the kernel log, so the whole
        // output is there when it is compared.
        EXPECT_TRUE(machine.writes("seen", "end"));
        EXPECT_THAT(machine.text("seen"),
                    AllOf(HasSubstr("hello\nopened\nnote test\ntool\n"),
                          HasSubstr("mask: 1\nidle\n12345\nsh: 1: id: Permission denied\ncat: "),
                          HasSubstr("\nend\n")));
        machine.inside([] {
            // Three properties follow, the command being a path, three arguments and a flag; the
            // last 0 is the empty list of further units. The file is appended to, so the new line
            // must come after the "end" of the first service.
            call_manager("StartTransientUnit", "ssa(sv)a(sa(sv))", "new.service", "fail", 3,
                         "StandardOutputFileToAppend", "s", "/srv/seen", "Environment", "as", 1, "A=b",
                         "ExecStart", "a(sasb)", 1, "/bin/sh", 3, "sh", "-c", "echo new $A", 0, 0);
        });
        EXPECT_TRUE(machine.writes("seen", "end\nnew b\n"));
    });
}

TEST(UnitKinds, FollowTheSettingsOfTheManager) {
    in_small_machine([](SmallMachine &machine) {
        // Pairs a line of the configuration with the property that must reflect it. Times are set
        // in seconds and read in microseconds, so 3 becomes 3000000. Being static, the table can
        // be used in the lambda below without a capture.
        static constexpr struct {
            const char *line, *property;
            char type;
            uint64_t value;
        } cases[] = {
            {"DefaultRestartSec=3", "DefaultRestartUSec", 't', 3000000},
            {"DefaultTimeoutStopSec=5", "DefaultTimeoutStopUSec", 't', 5000000},
            {"DefaultTimeoutAbortSec=6", "DefaultTimeoutAbortUSec", 't', 6000000},
            {"DefaultDeviceTimeoutSec=7", "DefaultDeviceTimeoutUSec", 't', 7000000},
            {"DefaultStartLimitIntervalSec=8", "DefaultStartLimitIntervalUSec", 't', 8000000},
            {"DefaultStartLimitBurst=9", "DefaultStartLimitBurst", 'u', 9},
            {"DefaultTimerAccuracySec=10", "DefaultTimerAccuracyUSec", 't', 10000000},
            {"DefaultTasksMax=11", "DefaultTasksMax", 't', 11},
            {"DefaultCPUAccounting=yes", "DefaultCPUAccounting", 'b', 1},
            {"DefaultIOAccounting=yes", "DefaultIOAccounting", 'b', 1},
            {"DefaultIPAccounting=yes", "DefaultIPAccounting", 'b', 1},
            {"DefaultMemoryAccounting=no", "DefaultMemoryAccounting", 'b', 0},
            {"DefaultTasksAccounting=no", "DefaultTasksAccounting", 'b', 0},
        };
        std::string text = "[Manager]\n";
        for (const auto &c : cases)
            text += std::string(c.line) + "\n";
        // The temporary stream is closed at the end of this statement, so the file is complete
        // before the manager boots and reads it.
        std::ofstream("/etc/corvane/system.conf") << text;
        machine.boot("");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.inside([] {
            OwnedBus bus;
            EXPECT_EQ(cv_bus_new(Out(bus)), 0);
            // This machine has no broker, so the client talks to the manager directly over its
            // private socket and names no destination in its calls.
            EXPECT_EQ(cv_bus_set_address(bus.get(), "unix:path=/run/corvane/private"), 0);
            EXPECT_GE(cv_bus_start(bus.get()), 0);
            for (const auto &c : cases) {
                // The types 'u' and 'b' fill four of the eight bytes, so the others have to be
                // zero for the comparison.
                uint64_t value = 0;
                EXPECT_GE(cv_bus_get_property_trivial(bus.get(), nullptr, "/org/freedesktop/corvane1",
                                                      "org.freedesktop.corvane1.Manager", c.property, nullptr,
                                                      c.type, &value),
                          0)
                    << c.property;
                EXPECT_EQ(value, c.value) << c.line;
            }
        });
    });
}
