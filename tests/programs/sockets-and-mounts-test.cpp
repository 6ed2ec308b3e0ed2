// Units of what the kernel keeps itself: files and ports that outlive the manager's view of them.
#include "libcorvane/cv-bus/bus-error.h"
#include "libcorvane/cv-bus/cv-bus.h"
#include "tests/programs/small-machine.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

using testing::HasSubstr;
using testing::Not;

// Calls a method of the manager over its private socket from within the machine, as /run is a
// tmpfs of the machine's own. A good reply says nothing of how the job ends: starting
// run-half.mount below passes this check and still fails, so callers wait for state changes in the
// log.
static void tell(SmallMachine &machine, const char *member, const char *unit) {
    machine.inside([&] {
        OwnedBus bus;
        ASSERT_EQ(cv_bus_new(Out(bus)), 0);
        ASSERT_EQ(cv_bus_set_address(bus.get(), "unix:path=/run/corvane/private"), 0);
        ASSERT_GE(cv_bus_start(bus.get()), 0);
        BusError error;
        const int r = cv_bus_call_method(bus.get(), nullptr, "/org/freedesktop/corvane1",
                                         "org.freedesktop.corvane1.Manager", member, &error, nullptr, "ss",
                                         unit, "replace");
        EXPECT_GE(r, 0) << member << " " << unit << ": " << BusErrorText(&error, r).text;
    });
}

// Their files are refused, but somebody mounts the paths by hand.
TEST(SocketsAndMounts, UnmountWhatTheKernelSays) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("run-data.mount", "[Mount]\nWhat=tmpfs\nWhere=/run/other\nType=tmpfs\n");
        machine.unit("run-half.mount", "[Mount]\nWhere=/run/half\nOptions=bind\n");
        // Mounts all three paths by itself, so both units can turn up as mounted without a mount
        // command of theirs. The doubled $ reaches the shell as a single one.
        machine.unit("hand.service",
                     "[Unit]\nWants=run-data.mount run-half.mount\n[Service]\nType=oneshot\n"
                     "RemainAfterExit=yes\nExecStart=/bin/sh -c 'cd /run; mkdir other data half; "
                     "for i in other data half; do mount -t tmpfs $$i $$i; done'\n");
        machine.boot("hand.service");
        EXPECT_TRUE(machine.logs("run-data.mount: Changed dead -> mounted"));
        EXPECT_TRUE(machine.logs("run-half.mount: Changed dead -> mounted"));
        tell(machine, "StopUnit", "run-half.mount");
        EXPECT_TRUE(machine.logs("run-half.mount: Changed unmounting -> dead"));
        tell(machine, "StartUnit", "run-half.mount");
        EXPECT_TRUE(machine.logs("run-half.mount: No mount parameters to operate on."));
        EXPECT_TRUE(machine.logs("run-half.mount: Changed dead -> failed"));
        machine.send(SIGHUP);
        EXPECT_TRUE(machine.logs("Reloading."));
        tell(machine, "StopUnit", "run-data.mount");
        EXPECT_TRUE(machine.logs("run-data.mount: Changed unmounting -> dead"));
        machine.inside([] {
            const std::string mounts = text_of_file("/proc/self/mounts");
            // The stop went to /run/data, where the kernel has the mount, and not to the Where= of
            // the file. The spaces make the whole path match, not just its beginning.
            EXPECT_THAT(mounts, HasSubstr(" /run/other "));
            EXPECT_THAT(mounts, Not(HasSubstr(" /run/data ")));
        });
    });
}

// Boots, and mounts with a command that is still at work afterwards.
static void boot_and_mount_slowly(SmallMachine &machine, const std::string &service, const char *settings) {
    // Does the mount with the copied program and then turns into a sleep, so the manager sees the
    // mount in place while its command still runs.
    machine.folder.file("slow", "#!/bin/sh\n/srv/mount \"$@\"; exec sleep 100\n");
    // The order matters: the real program must be copied before the script covers it, for the
    // script calls the copy.
    machine.unit("slow.service", "[Service]\nType=oneshot\nExecStart=/bin/cp /usr/bin/mount /srv/mount\n"
                                 "ExecStart=/bin/chmod 755 /srv/slow\n"
                                 "ExecStart=/srv/mount --bind /srv/slow /usr/bin/mount\n");
    machine.unit("run-data.mount",
                 "[Mount]\nWhat=tmpfs\nWhere=/run/data\nType=tmpfs\n" + std::string(settings));
    machine.unit("user.service", service);
    machine.boot("slow.service user.service");
    EXPECT_TRUE(machine.logs("default.target: Job"));
    tell(machine, "StartUnit", "run-data.mount");
    EXPECT_TRUE(machine.logs("run-data.mount: Changed mounting -> mounting-done"));
}

TEST(SocketsAndMounts, UnmountWhatIsJustMounted) {
    in_small_machine([](SmallMachine &machine) {
        boot_and_mount_slowly(machine, "[Service]\nExecStart=/bin/true\n", "");
        tell(machine, "StopUnit", "run-data.mount");
        EXPECT_TRUE(machine.logs("run-data.mount: Changed unmounting -> dead"));
    });
}

// Also when the time of the command that mounted is up meanwhile.
TEST(SocketsAndMounts, UnmountNothingThatAServiceStillUses) {
    in_small_machine([](SmallMachine &machine) {
        // PartOf= passes the stop on to the service, and After= makes the mount wait until it has
        // stopped. ExecStop lasts until the mount has left unmounting-sigterm, then looks whether
        // /run/data is still there. The pattern -[>] matches "->" but not its own text, so a log
        // line that quotes the command can't end the wait early.
        boot_and_mount_slowly(machine,
                              "[Unit]\nPartOf=run-data.mount\nAfter=run-data.mount\n"
                              "[Service]\nExecStart=/bin/sleep 100\nExecStop=/bin/sh -c '"
                              "until grep \"unmounting-sigterm -[>]\" /srv/log; do sleep 0.1; done; "
                              "sleep 0.3; grep -o /run/data /proc/mounts > /srv/seen'\n",
                              "TimeoutSec=3s\n");
        tell(machine, "StopUnit", "run-data.mount");
        // If the mount had gone before the service was done, grep would find nothing and the file
        // would stay empty.
        EXPECT_TRUE(machine.writes("seen", "/run/data\n"));
        EXPECT_TRUE(machine.logs("run-data.mount: Changed unmounting -> dead"));
    });
}

TEST(SocketsAndMounts, SocketsGoOnAfterReloadAndRestart) {
    in_small_machine([](SmallMachine &machine) {
        // The second command doesn't end until /srv/go exists, so the reload can fall between the
        // steps. The name is UTF-8 beyond ASCII, and "r" ends the \xbc escape as it is no hex
        // digit.
        machine.unit("door.socket", "[Socket]\nListenStream=/srv/t\xc3\xbcr\n"
                                    "ExecStartPost=/bin/sh -c 'echo 1 >> /srv/steps'\n"
                                    "ExecStartPost=/bin/sh -c 'echo 2 >> /srv/steps; "
                                    "until test -e /srv/go; do sleep 0.05; done'\n"
                                    "ExecStartPost=/bin/sh -c 'echo 3 >> /srv/steps'\n");
        machine.unit("door.service", "[Service]\nExecStart=/bin/sh -c 'echo open > /srv/open; sleep 100'\n");
        machine.unit("pipe.socket", "[Socket]\nListenFIFO=/run/pipe\nSocketUser=daemon\n"
                                    "ExecStartPost=/bin/sh -c 'stat -c %%U /run/pipe >> /srv/owners'\n");
        machine.unit("pipe.service", "[Service]\nExecStart=/bin/cat\n");
        std::string sides;
        for (const std::string side : {"side1", "side2", "side3", "side4"}) {
            machine.unit(side + ".socket", "[Socket]\nListenStream=/run/" + side + "\n");
            machine.unit(side + ".service", "[Service]\nExecStart=/bin/cat\n");
            sides += " " + side + ".socket";
        }
        machine.boot("door.socket pipe.socket" + sides);
        EXPECT_TRUE(machine.writes("owners", "daemon\n"));
        EXPECT_TRUE(machine.writes("steps", "1\n2\n"));
        // What they listened on is over, which doesn't touch the door.
        for (const char *side : {"side1", "side2", "side3", "side4"}) {
            EXPECT_TRUE(machine.logs(std::string(side) + ".socket: Changed dead -> listening"));
            // Turns the side's name into an alias of door.socket, so at the reload the manager has
            // the state of another socket under a name that now means the door.
            const std::string file = std::string("/etc/corvane/system/") + side + ".socket";
            EXPECT_EQ(unlink(file.c_str()) | symlink("door.socket", file.c_str()), 0);
        }
        machine.send(SIGHUP);
        EXPECT_TRUE(machine.logs("door.socket: Changed dead -> start-post"));
        machine.folder.file("go", "");
        EXPECT_TRUE(machine.logs("door.socket: Changed start-post -> listening"));
        // An exact comparison: a command run twice or left out because of the reload would change
        // the lines.
        EXPECT_EQ(machine.text("steps"), "1\n2\n3\n");

        // The file of a Unix socket can be reached across network namespaces, so the test connects
        // through its own path to the folder. The connection has to start door.service, which
        // shows that the socket still listens.
        const int fd = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        sockaddr_un address = {AF_UNIX, {}};
        strcpy(address.sun_path, machine.folder.path("t\xc3\xbcr").c_str());
        EXPECT_EQ(connect(fd, reinterpret_cast<sockaddr *>(&address), sizeof address), 0) << strerror(errno);
        EXPECT_TRUE(machine.writes("open", "open"));
        close(fd);

        tell(machine, "RestartUnit", "pipe.socket");
        // Two lines are needed, as the first was there since boot; the second shows that the FIFO
        // belongs to daemon after the restart too.
        EXPECT_TRUE(machine.writes("owners", "daemon\ndaemon\n"));
    });
}

TEST(SocketsAndMounts, EveryCommandHasTheUnitsCredentials) {
    in_small_machine([](SmallMachine &machine) {
        const std::string credential = "SetCredential=word:secret\n",
                          command = "=/bin/sh -c 'cat $$CREDENTIALS_DIRECTORY/word >> /srv/words'\n";
        // Three commands append the word without a line break, two here and ExecCondition= in
        // b.service, which gives "secret" three times. The shared text starts with "=" so that
        // each key can go before it.
        machine.unit("a.socket", "[Socket]\nListenStream=/srv/a\nService=b.service\n" + credential +
                                     "ExecStartPre" + command + "ExecStartPost" + command);
        machine.unit("b.service", "[Unit]\nAfter=a.socket\n[Service]\nType=oneshot\n" + credential +
                                      "ExecCondition" + command + "ExecStart=/bin/true\n");
        machine.boot("a.socket b.service");
        EXPECT_TRUE(machine.writes("words", "secretsecretsecret"));
    });
}

TEST(SocketsAndMounts, AReloadMayComeBeforeTheCredentials) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("word.socket", "[Socket]\nListenStream=/srv/word\nAccept=yes\n");
        // Keeps the credential back until /srv/place has content, which the reload command of
        // a.service writes. If the reload waited for the credentials, both would wait for each
        // other.
        machine.unit("word@.service",
                     "[Service]\nStandardOutput=socket\nExecStart=/bin/sh -c '"
                     "echo > /srv/asked; until test -s /srv/place; do sleep 0.05; done; echo secret'\n");
        machine.unit("a.service", "[Unit]\nAfter=word.socket\n[Service]\nLoadCredential=word:/srv/word\n"
                                  "ExecStart=/bin/sleep 100\n"
                                  "ExecReload=/bin/sh -c 'echo $$CREDENTIALS_DIRECTORY > /srv/place'\n");
        machine.boot("word.socket a.service");
        EXPECT_TRUE(machine.writes("asked", "\n"));
        tell(machine, "ReloadUnit", "a.service");
        EXPECT_TRUE(machine.writes("place", "/run/credentials/a.service\n"));
    });
}

// As long as a condition keeps the service from starting, what came in waits, and neither the socket nor the
// path gives up.
TEST(SocketsAndMounts, SocketsAndPathsWaitForTheConditionsOfTheirServices) {
    in_small_machine([](SmallMachine &machine) {
        // Lies there before boot, so the path unit has its reason to start the service while the
        // condition still fails. Its 2 isn't the one written to /run/two.
        machine.folder.file("inbox/letter", "2\n");
        machine.unit("inbox.path", "[Path]\nDirectoryNotEmpty=/srv/inbox\n");
        machine.unit("inbox.service", "[Unit]\nConditionPathExists=/srv/ready\n"
                                      "[Service]\nExecStart=/bin/mv /srv/inbox/letter /srv/delivered\n");
        machine.unit("early.socket", "[Socket]\nListenFIFO=/run/one\nListenFIFO=/run/two\n");
        // Descriptor 3 is the first FIFO listed, /run/one, so "1" is what gets served. The line
        // has to stay in the pipe while the condition fails.
        machine.unit("early.service", "[Unit]\nConditionPathExists=/srv/ready\n"
                                      "[Service]\nExecStart=/bin/sh -c 'head -n 1 <&3 >> /srv/served'\n");
        machine.unit("client.service", "[Unit]\nAfter=early.socket\n[Service]\nExecStart=/bin/sh -c "
                                       "'echo 1 > /run/one; echo 2 > /run/two; sleep 1; touch /srv/ready'\n");
        machine.boot("early.socket client.service inbox.path");
        EXPECT_TRUE(machine.writes("served", "1\n"));
        EXPECT_TRUE(machine.writes("delivered", "2\n"));
    });
}

TEST(SocketsAndMounts, SocketsEndWithWhatTheirCommandsLeft) {
    in_small_machine([](SmallMachine &machine) {
        // The shell ends at once, which finishes the start, but its sleep stays behind in the
        // background and has to be ended with the socket.
        machine.unit("quick.socket",
                     "[Socket]\nListenStream=/run/quick\nExecStartPost=/bin/sh -c 'sleep 100 &'\n");
        machine.unit("quick.service", "[Service]\nExecStart=/bin/cat\n");
        // An ignored signal stays ignored across exec, so this sleep outlives SIGTERM and it takes
        // SIGKILL to end it.
        const std::string stubborn = "[Socket]\nListenStream=/run/stubborn\n"
                                     "ExecStartPost=/bin/sh -c 'trap \"\" TERM; sleep 100 &'\n";
        machine.unit("stubborn.socket", stubborn);
        machine.unit("stubborn.service", "[Service]\nExecStart=/bin/cat\n");
        machine.boot("quick.socket stubborn.socket");
        EXPECT_TRUE(machine.logs("quick.socket: Changed start-post -> listening"));
        EXPECT_TRUE(machine.logs("stubborn.socket: Changed start-post -> listening"));
        tell(machine, "StopUnit", "quick.socket");
        EXPECT_TRUE(machine.logs("quick.socket: Changed final-sigterm -> dead"));
        tell(machine, "StopUnit", "stubborn.socket");
        EXPECT_TRUE(machine.logs("stubborn.socket: Changed listening -> final-sigterm"));
        // Shortens the time limit while the socket is in final-sigterm, so the reloaded manager
        // has to apply the new one to a stop already under way.
        machine.unit("stubborn.socket", stubborn + "TimeoutSec=1\n");
        machine.send(SIGHUP);
        // After a reload the unit starts as dead and takes up its saved state, so this can't be
        // the message awaited above, which began with listening.
        EXPECT_TRUE(machine.logs("stubborn.socket: Changed dead -> final-sigterm"));
        EXPECT_TRUE(machine.logs("stubborn.socket: Changed final-sigkill -> failed"));
    });
}
