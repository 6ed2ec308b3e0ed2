// What becomes of a machine: another start of its user space, and its end.
#include "tests/programs/manager-calls.h"

#include <fstream>
#include <gmock/gmock.h>
#include <linux/capability.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/prctl.h>

// As on most machines, /etc becomes writable only in the course of the start.
TEST(NextStage, AMachineKeepsItsIdentifier) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("writable.service",
                     "[Service]\nType=oneshot\nExecStart=/bin/mount -o remount,bind,rw /etc\n");
        machine.unit("default.target", "[Unit]\nWants=writable.service\n"); // boot() comes too late for that
        std::ofstream("/etc/machine-id") << "";
        ASSERT_EQ(mount(nullptr, "/etc", nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);
        machine.boot("");
        EXPECT_TRUE(machine.logs("Installed transient /etc/machine-id"));
        machine.inside([] {
            wait_until([] { return system("grep -q /etc/machine-id /proc/self/mountinfo") != 0; });
            EXPECT_EQ(text_of_file("/etc/machine-id"), std::string(MACHINE_ID) + "\n");
        });
    });
}

// A stop or a reload whose process ended with the old user space holds nobody up, and its service starts
// anew.
TEST(NextStage, NothingWaitsForProcessesOfTheOldUserSpace) {
    in_small_machine([](SmallMachine &machine) {
        const std::string runs = "[Service]\nExecStart=/bin/sh -c 'echo run >> /srv/%p; exec sleep 100'\n";
        machine.unit("stops.service", runs + "ExecStop=/bin/sh -c 'echo stop > /srv/stop; exec sleep 100'\n");
        machine.unit("reloads.service",
                     runs + "ExecReload=/bin/sh -c 'echo reload > /srv/reload; exec sleep 100'\n");
        machine.boot("stops.service reloads.service");
        EXPECT_TRUE(machine.writes("stops", "run\n"));
        EXPECT_TRUE(machine.writes("reloads", "run\n"));
        machine.inside([] {
            call_manager("StopUnit", "ss", "stops.service", "replace");
            call_manager("ReloadUnit", "ss", "reloads.service", "replace");
        });
        EXPECT_TRUE(machine.writes("stop", "stop"));
        EXPECT_TRUE(machine.writes("reload", "reload"));
        machine.send(SIGRTMIN + 17);
        EXPECT_TRUE(machine.writes("stops", "run\nrun\n"));
        EXPECT_TRUE(machine.writes("reloads", "run\nrun\n"));
    });
}

TEST(NextStage, AContainerThatMayNotRebootJustEnds) {
    in_small_machine([](SmallMachine &machine) {
        ASSERT_EQ(prctl(PR_CAPBSET_DROP, CAP_SYS_BOOT), 0);
        machine.boot("");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.send(SIGRTMIN + 4);
        EXPECT_EQ(machine.end(), 0);
    });
}
