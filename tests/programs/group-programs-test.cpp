// What the kernel refuses to the processes of services, while their settings and the manager change.
#include "libcorvane/cv-bus/bus-error.h"
#include "libcorvane/cv-bus/cv-bus.h"
#include "shared/confinement/bpf-programs.h"
#include "tests/programs/small-machine.h"

#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

// Each of these has its letter when a process of the service may do it: send, bind, open a device.
static std::string allowed(const std::string &service) {
    // A 0 written here moves the writing process itself into the group of the service. This has to
    // come before the sockets are made, as the kernel counts a socket to the group of its maker.
    // The temporary stream is closed at the end of the statement, so the move is done by then.
    std::ofstream("/sys/fs/cgroup/system.slice/" + service + "/cgroup.procs") << 0;
    // The letters are added in the fixed order s, b, d, so one text stands for one exact state:
    // "bd" means that binding and the device work and sending does not.
    std::string answer;
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(999);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const auto *to = reinterpret_cast<sockaddr *>(&address);
    const int sender = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0),
              bound = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    // UDP needs nobody at the other end, so this send to the loopback address returns 1 even when
    // no process listens on the port.
    if (sendto(sender, "", 1, 0, to, sizeof address) == 1)
        answer += 's';
    if (bind(bound, to, sizeof address) == 0)
        answer += 'b';
    const int device = open("/dev/kmsg", O_RDONLY | O_CLOEXEC);
    if (device >= 0)
        answer += 'd';
    // Port 999 must be free again for the next attempt of expect_allowed(), or its bind would fail
    // because of this one. After a failed call close() gets -1, which only yields an error that
    // nobody reads.
    for (const int fd : {sender, bound, device})
        close(fd);
    return answer;
}

static void expect_allowed(SmallMachine &machine, const std::string &service, const std::string &expected) {
    machine.inside([&] {
        std::string answer;
        // A change reaches the kernel some time after the signal or call that asked for it, hence
        // the repetition. The result of the waiting is dropped on purpose: answer keeps the last
        // attempt, and the comparison below prints it.
        wait_until([&] { return (answer = allowed(service)) == expected; });
        EXPECT_EQ(answer, expected) << service;
    });
}

static void call(const char *member, const char *types, auto... values) {
    OwnedBus bus;
    ASSERT_EQ(cv_bus_new(Out(bus)), 0);
    ASSERT_EQ(cv_bus_set_address(bus.get(), "unix:path=/run/corvane/private"), 0);
    ASSERT_GE(cv_bus_start(bus.get()), 0);
    BusError error;
    // There is no broker on the private socket, so the destination stays null. The values go
    // through C varargs and must have exactly the width that types names: a "t" needs a uint64_t,
    // and an array is given as its count followed by its elements.
    const int r =
        cv_bus_call_method(bus.get(), nullptr, "/org/freedesktop/corvane1",
                           "org.freedesktop.corvane1.Manager", member, &error, nullptr, types, values...);
    EXPECT_GE(r, 0) << member << ": " << BusErrorText(&error, r).text;
}

TEST(GroupPrograms, FollowTheSettings) {
    in_small_machine([](SmallMachine &machine) {
        const std::string open = "[Service]\nExecStart=/bin/sleep 1000\n";
        // IPAddressDeny and RestrictNetworkInterfaces=~lo both take away the s, as the probe sends
        // over loopback; DevicePolicy takes the d and SocketBindDeny the b. The s only comes back
        // when both of its settings are lifted.
        const std::string closed =
            open +
            "IPAddressDeny=any\nDevicePolicy=closed\nSocketBindDeny=any\nRestrictNetworkInterfaces=~lo\n";
        machine.unit("file.service", closed);
        machine.unit("bus.service", closed);
        machine.unit("at-rest.service", open);
        machine.boot("file.service bus.service");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        expect_allowed(machine, "file.service", "");
        machine.send(SIGTERM);
        EXPECT_TRUE(machine.logs("Reexecuting."));
        expect_allowed(machine, "file.service", "");

        // The service is not started again, so its running group has to lose the restrictions
        // through the reload alone.
        machine.unit("file.service", open);
        machine.send(SIGHUP);
        expect_allowed(machine, "file.service", "sbd");
        machine.inside([] {
            // After the name come the flag for a change at run time and the count of 4 properties,
            // each as name, type and value. The lone 0 after a type is an empty array, which
            // clears the list, and "1, 0" for "(bas)" is a true flag with no interface names.
            call("SetUnitProperties", "sba(sv)", "bus.service", 1, 4, "DevicePolicy", "s", "auto",
                 "IPAddressDeny", "a(iayu)", 0, "SocketBindDeny", "a(iiqq)", 0, "RestrictNetworkInterfaces",
                 "(bas)", 1, 0);
            // A property set on a unit that does not run must not create its group, which the
            // access() below checks.
            call("SetUnitProperties", "sba(sv)", "at-rest.service", 1, 1, "TasksMax", "t", uint64_t{9});
            EXPECT_EQ(access("/sys/fs/cgroup/system.slice/at-rest.service", F_OK), -1);
        });
        expect_allowed(machine, "bus.service", "sbd");
    });
}

TEST(GroupPrograms, CountsOutliveTheGroupAndReloads) {
    in_small_machine([](SmallMachine &machine) {
        // It takes bash here, since /dev/udp is no real file but a redirection that bash itself
        // carries out. The process ends at once while RemainAfterExit keeps the unit active, so
        // the count has to last without it.
        machine.unit("a.service", "[Service]\nType=oneshot\nRemainAfterExit=yes\nIPAccounting=yes\n"
                                  "ExecStart=/bin/bash -c 'echo hello > /dev/udp/127.0.0.1/99'\n");
        machine.boot("a.service");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.inside([] {
            // With two reloads in a row, the second has to hand on a count that the manager itself
            // only got from the first.
            call("Reload", "");
            call("Reload", "");
            call("StopUnit", "ss", "a.service", "replace");
        });
        // The 34 bytes are "hello" with its newline, 6, plus 8 for the UDP header and 20 for the
        // IPv4 header.
        EXPECT_TRUE(machine.logs("sent 34B IP traffic"));
    });
}

static void pin_refusal() {
    // The first instruction sets register 0, the return value, to 0 and the second leaves the
    // program. For a program on the packets of a group, 0 means that the packet is dropped.
    const bpf_insn refuse[] = {{BPF_ALU64 | BPF_MOV | BPF_K, 0, 0, 0, 0}, {BPF_JMP | BPF_EXIT, 0, 0, 0, 0}};
    OwnedBPFProgram program;
    ASSERT_EQ(bpf_program_new(BPF_PROG_TYPE_CGROUP_SKB, nullptr, Out(program)), 0);
    ASSERT_EQ(bpf_program_add_instructions(program.get(), refuse, 2), 0);
    ASSERT_EQ(bpf_program_load_kernel(program.get(), nullptr, 0), 0);
    // The pin keeps the program in the kernel after its descriptor is closed at the end of this
    // function. It needs a mounted bpf file system at that place, so the caller mounts one first.
    ASSERT_EQ(bpf_program_pin(program->kernel_fd, "/run/bpf/refusal"), 0);
}

TEST(GroupPrograms, OfOthersStayWhenTheirFilesGo) {
    in_small_machine([](SmallMachine &machine) {
        const std::string open = "[Service]\nExecStart=/bin/sleep 1000\n";
        machine.unit("filtered.service", open + "IPEgressFilterPath=/run/bpf/refusal\n");
        machine.unit("foreign.service", open + "BPFProgram=egress:/run/bpf/refusal\n");
        machine.boot("");
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.inside([] {
            mkdir("/run/bpf", 0755);
            ASSERT_EQ(mount("bpf", "/run/bpf", "bpf", 0, nullptr), 0) << strerror(errno);
            pin_refusal();
        });
        for (const char *order : {"StartUnit", "RestartUnit"}) {
            // The log is emptied in each round, so that the lines of the start cannot pass for
            // those of the restart.
            machine.folder.file("log", "");
            machine.inside([&] {
                for (const char *service : {"filtered.service", "foreign.service"})
                    call(order, "ss", service, "replace");
            });
            EXPECT_TRUE(machine.logs("filtered.service/start finished"));
            EXPECT_TRUE(machine.logs("foreign.service/start finished"));
        }
        expect_allowed(machine, "filtered.service", "bd");
        expect_allowed(machine, "foreign.service", "bd");
        // This removes only the name. The groups to which the program is attached still hold it,
        // so sending stays refused.
        machine.inside([] { ASSERT_EQ(unlink("/run/bpf/refusal"), 0); });
        const auto set_tasks = [&] {
            machine.inside([] {
                for (const char *service : {"filtered.service", "foreign.service"})
                    call("SetUnitProperties", "sba(sv)", service, 1, 1, "TasksMax", "t", uint64_t(77));
            });
        };
        // Each change makes the manager look for the program again, and the log has to show that
        // it was not found. What is already attached must survive that, so the answer stays "bd"
        // after a new property, a reload and a new manager.
        for (const std::function<void()> &change : std::initializer_list<std::function<void()>>{
                 set_tasks, [&] { machine.send(SIGHUP); }, [&] { machine.send(SIGTERM); }}) {
            machine.folder.file("log", "");
            change();
            EXPECT_TRUE(machine.logs("Loading of BPF program from /run/bpf/refusal failed"));
            EXPECT_TRUE(machine.logs("foreign program /run/bpf/refusal does not exist"));
            expect_allowed(machine, "filtered.service", "bd");
            expect_allowed(machine, "foreign.service", "bd");
        }
        // Only now do the settings themselves give up the program, and with the reload the s
        // returns.
        machine.unit("filtered.service", open);
        machine.unit("foreign.service", open);
        machine.send(SIGHUP);
        expect_allowed(machine, "filtered.service", "sbd");
        expect_allowed(machine, "foreign.service", "sbd");
    });
}
