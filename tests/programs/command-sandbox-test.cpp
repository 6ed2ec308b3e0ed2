/*
 * Starts services with given settings in a small machine and judges them by what their shell
 * commands could see and do. The machine's folder appears inside as /srv, so scripts go in and
 * results come out through it. A test writes files and units first, then boots the units by name,
 * waits for a file or log message that shows how far things are, and only then reads the rest. Two
 * helpers cover the common case, one for a single service and one for a chain of services that
 * build on each other's traces. Other tests also send signals to process 1 or run code inside the
 * machine.
 */
#include "basic/text/binary-text.h"
#include "fundamental/memory-blocks.h"
#include "libcorvane/cv-bus/bus-error.h"
#include "libcorvane/cv-bus/cv-bus.h"
#include "shared/secrets/encrypted-credentials.h"
#include "tests/programs/small-machine.h"
#include "tests/support/disk-image.h"
#include "tests/support/pseudo-terminal.h"

#include <fcntl.h>
#include <filesystem>
#include <fstream>

#include <gmock/gmock.h>
#include <unistd.h>

using testing::AllOf;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;

// What a service finds out that runs the commands with the settings.
static void expect_to_see(const std::string &settings, const std::string &commands,
                          const testing::Matcher<const std::string &> &matcher) {
    in_small_machine([&](SmallMachine &machine) {
        machine.folder.folder("root");
        machine.folder.file("look", commands + "\n");
        // Output and errors go to the same file, so a matcher can look for refusals too. The plus
        // sign runs the last command without the unit's restrictions, which could otherwise keep
        // it from writing to /srv, and $$ reaches the shell as one dollar sign. The settings come
        // last so that they can override what is above them. The end file tells that the output is
        // complete.
        machine.unit("a.service",
                     "[Service]\nType=oneshot\nStandardOutput=file:/srv/seen\nStandardError=inherit\n"
                     "ExecStart=/bin/sh /srv/look\n"
                     "ExecStopPost=+/bin/sh -c 'echo $$SERVICE_RESULT > /srv/end'\n" +
                         settings);
        machine.boot("a.service");
        EXPECT_TRUE(machine.writes("end", "\n"));
        EXPECT_THAT(machine.text("seen"), matcher) << settings;
    });
}

TEST(CommandSandbox, UsersFilesAndRights) {
    // CAP_KILL is bit 5 and CAP_CHOWN bit 0, so the bounding set is 0x21, while the effective and
    // ambient sets hold just 0x20. "own tmp" has to follow the NoNewPrivs line directly, which
    // shows that listing the private /tmp printed nothing. With the rest of the system read-only,
    // the state directory must still be writable and belong to the user.
    expect_to_see("User=daemon\nCapabilityBoundingSet=CAP_KILL "
                  "CAP_CHOWN\nAmbientCapabilities=CAP_KILL\nNoNewPrivileges=yes\n"
                  "PrivateTmp=yes\nProtectSystem=strict\nProtectHome=yes\nStateDirectory=app\n"
                  "SystemCallFilter=~uname\nSystemCallErrorNumber=EPERM\n",
                  "id; grep -E '^(Cap(Eff|Bnd|Amb)|NoNewPrivs)' /proc/self/status\n"
                  "ls -A /tmp; touch /tmp/mine && echo own tmp; touch /usr/mine /srv/mine; ls /root; uname\n"
                  "echo $STATE_DIRECTORY; touch $STATE_DIRECTORY/kept && stat -c %U $STATE_DIRECTORY",
                  AllOf(HasSubstr("uid=1(daemon) gid=1(daemon) groups=1(daemon)\n"),
                        HasSubstr("CapEff:\t0000000000000020\n"), HasSubstr("CapBnd:\t0000000000000021\n"),
                        HasSubstr("CapAmb:\t0000000000000020\n"), HasSubstr("NoNewPrivs:\t1\nown tmp\n"),
                        HasSubstr("'/usr/mine': Read-only file system"),
                        HasSubstr("'/srv/mine': Read-only file system"),
                        HasSubstr("'/root': Permission denied"), HasSubstr("uname: cannot get system name"),
                        HasSubstr("/var/lib/app\ndaemon\n")));
}

namespace {
// The name serves for the unit, its script and its two result files, so it must be unique within a
// machine.
struct Look {
    std::string name, settings, commands;
    testing::Matcher<const std::string &> seen;
};
} // namespace

// The same for many services of one machine, which start one after the other. What a service sees ends with
// how it ended.
static void expect_to_see(SmallMachine &machine, const std::vector<Look> &looks, std::string all = "") {
    std::string before;
    for (const Look &look : looks) {
        machine.folder.file(look.name, look.commands + "\n");
        // Each service is ordered after the one before it, so a look can examine what earlier ones
        // left behind. Output is appended because several commands of a unit may write to it, as
        // with the two pwd lines of "home". Settings come last and may replace the command itself,
        // after an empty ExecStart=.
        machine.unit(look.name + ".service", "[Unit]\nAfter=" + before +
                                                 "\n[Service]\nType=oneshot\nStandardError=inherit\n" +
                                                 "StandardOutput=append:/srv/" + look.name + ".seen\n" +
                                                 "ExecStart=/bin/sh /srv/" + look.name +
                                                 "\nExecStopPost=+/bin/sh -c 'echo $$EXIT_STATUS > "
                                                 "/srv/" +
                                                 look.name + ".end'\n" + look.settings);
        before = look.name + ".service";
        all += " " + before;
    }
    machine.boot(all);
    for (const Look &look : looks) {
        EXPECT_TRUE(machine.writes(look.name + ".end", "\n")) << look.name;
        // The exit status is joined to the output: a command that prints "kept" and succeeds gives
        // "kept\n0\n", and one that couldn't be started gives just its status.
        EXPECT_THAT(machine.text(look.name + ".seen") + machine.text(look.name + ".end"), look.seen)
            << look.name;
    }
}

TEST(CommandSandbox, FilesOfOthersStayTheirs) {
    in_small_machine([](SmallMachine &machine) {
        machine.folder.folder("roots");
        machine.folder.file("roots/word", "");
        machine.folder.file("given", "old\n");
        machine.folder.file("program", "#!/bin/sh\necho ran\n");
        for (const char *closed : {"roots", "program"})
            chmod(machine.folder.path(closed).c_str(), 0700);
        chmod(machine.folder.path("roots/word").c_str(), 0644);
        chmod(machine.folder.path("given").c_str(), 0600);
        // Here q/b is the link to /srv/roots that planter, as daemon, has put into its own folder.
        // Preparing it for bin would hand root's folder to that user, so the service has to fail,
        // and roots-folder looks at the owners afterwards.
        machine.unit("heir.service",
                     "[Unit]\nAfter=planter.service\nBefore=roots-folder.service\n"
                     "[Service]\nType=oneshot\nUser=bin\nStateDirectory=q/b\nExecStart=/bin/true\n");
        // The part before the equals sign gives the units their names, Input and Output. Both
        // streams lead through links that daemon has planted, to a file it can't read and to one
        // that doesn't exist yet. They must be refused before "unchanged" looks.
        for (const char *stream : {"Input=file:/var/lib/q/in", "Output=append:/var/lib/q/out"})
            machine.unit(std::string(stream, strcspn(stream, "=")) + ".service",
                         std::string("[Unit]\nAfter=planter.service\nBefore=unchanged.service\n[Service]\n"
                                     "Type=oneshot\nUser=daemon\nExecStart=/bin/true\nStandard") +
                             stream + "\n");
        // The service stays until somebody replaces /run/q/a by a link, and then its runtime
        // directory q/a/b is to be removed. Type=exec counts it as started while it is still
        // waiting, which lets linker, ordered after it, do the replacing.
        machine.unit("leaver.service",
                     "[Service]\nType=exec\nRuntimeDirectory=q/a/b\nExecStartPre=/bin/mkdir -p /run/r/b/c\n"
                     "ExecStart=/bin/sh -c 'until test -L /run/q/a; do sleep 0.05; done'\n");
        // As owner of /run/q, daemon can move the folder away and put a link to /run/r there.
        // Removing q/a/b by its path would now reach /run/r/b, so c in that folder has to survive.
        // The long sleep keeps /run/q in place meanwhile.
        machine.unit("linker.service",
                     "[Unit]\nAfter=leaver.service\n[Service]\nUser=daemon\nRuntimeDirectory=q\n"
                     "ExecStart=/bin/sh -c 'mv /run/q/a /run/q/c; ln -s /run/r /run/q/a; exec sleep 100'\n");
        // planter fills a folder of daemon's with links to things of root, and roots-folder and
        // unchanged show that nothing was altered through them. reader gets an open file that it
        // couldn't open itself, yet can't write to it. Where the text is one number other than 0,
        // a step before the command failed: 202 for the planted file, 203 for a program that
        // daemon can't run, 200 for a folder it can't enter. A minus sign before that folder falls
        // back to /, and the capability lets the service in.
        expect_to_see(
            machine,
            {{"planter", "User=daemon\nStateDirectory=q\n",
              "cd $STATE_DIRECTORY; ln -s /srv/roots b; ln -s /srv/given in; ln -s /srv/roots/made out",
              "0\n"},
             {"neighbour", "User=bin\nStateDirectory=q/c\n", "touch $STATE_DIRECTORY/a && echo ran",
              "ran\n0\n"},
             {"neighbour-again", "User=bin\nStateDirectory=q/c\n", "rm $STATE_DIRECTORY/a && echo ran",
              "ran\n0\n"},
             {"roots-folder", "", "stat -c %U /srv/roots /srv/roots/word", "root\nroot\n0\n"},
             {"reader", "User=daemon\nStandardInput=file:/srv/given\n", "cat; echo new >&0",
              HasSubstr("old\n")},
             {"planted-file", "User=daemon\nOpenFile=/var/lib/q/in\n", "cat <&3", "202\n"},
             {"unchanged", "", "cat /srv/given; test ! -e /srv/roots/made", "old\n0\n"},
             {"closed-program", "User=daemon\nExecStart=\nExecStart=/srv/program\n", "", "203\n"},
             {"closed-folder", "User=daemon\nWorkingDirectory=/srv/roots\n", "pwd", "200\n"},
             {"closed-home", "User=daemon\nWorkingDirectory=-/srv/roots\n", "pwd", "/\n0\n"},
             {"open-by-right",
              "User=daemon\nWorkingDirectory=/srv/roots\nAmbientCapabilities=CAP_DAC_OVERRIDE\n", "pwd",
              "/srv/roots\n0\n"},
             {"closer", "", "mkdir -m 0700 /etc/closed", "0\n"},
             {"configured", "User=bin\nConfigurationDirectory=closed\n", "stat -c %a /etc/closed",
              "700\n0\n"},
             {"quiet", "UMask=0077\nStateDirectory=x/y\nStandardOutput=file:/srv/quiet.file\n", "", "0\n"},
             {"modes", "", "stat -c %a /srv/quiet.file /var/lib/x", "600\n755\n0\n"},
             {"no-kernel-log", "User=daemon\nStandardOutput=journal\n",
              "o=$(readlink /proc/$$/fd/1); echo $o > /tmp/out", "0\n"},
             {"pipe", "", "cut -c1-4 /tmp/out", "pipe\n0\n"},
             {"skipped-bind", "ProtectSystem=strict\nBindPaths=-/missing:/srv\n", "touch /srv/a",
              HasSubstr("Read-only file system\n")}},
            "heir.service leaver.service linker.service Input.service Output.service");
        EXPECT_TRUE(
            machine.logs("heir.service: Main process exited, code=exited, status=238/STATE_DIRECTORY"));
        EXPECT_TRUE(machine.logs("Input.service: Main process exited, code=exited, status=208/STDIN"));
        EXPECT_TRUE(machine.logs("Output.service: Main process exited, code=exited, status=209/STDOUT"));
        // The removal is over once this message is there. Looking for c earlier would prove
        // nothing.
        EXPECT_TRUE(machine.logs("leaver.service: Releasing resources"));
        machine.inside([] { EXPECT_EQ(access("/run/r/b/c", F_OK), 0); });
    });
}

TEST(CommandSandbox, DirectoriesFollowTheirUser) {
    in_small_machine([](SmallMachine &machine) {
        const char *const look = "touch $STATE_DIRECTORY/kept && echo kept";
        // The loop stops at the first folder that can't be written, so "wrote" stands for both.
        const std::string both = "for i in one one/sub; do touch /var/lib/$i/kept || exit; done; echo wrote";
        const std::string linked = "RuntimeDirectory=run:link\nStateDirectory=data:link\n";
        const char *const follow = "touch /run/link/a /var/lib/link/a && echo wrote";
        // Each look continues from what the one before left. app passes from daemon to bin, to a
        // dynamic user and back, and touching kept works only if the files change owner along with
        // the folder. For a dynamic user the data lies in /var/lib/private with a link in
        // /var/lib; power-cut removes that link, and moved-back must still find the word. whole
        // and whole/part overlap and must be found in whichever order they are used. 62345 was
        // given to a folder by hand and has to stay.
        expect_to_see(
            machine,
            {{"linked-dynamic", "DynamicUser=yes\nRuntimeDirectoryPreserve=restart\n" + linked, follow,
              "wrote\n0\n"},
             {"linked", "User=bin\n" + linked, follow, "wrote\n0\n"},
             {"first", "User=daemon\nStateDirectory=app\n", look, "kept\n0\n"},
             {"second", "User=bin\nStateDirectory=app\n", look, "kept\n0\n"},
             {"dynamic", "DynamicUser=yes\nStateDirectory=app\n", look, "kept\n0\n"},
             {"third", "User=bin\nStateDirectory=app\n", look, "kept\n0\n"},
             {"moved", "DynamicUser=yes\nStateDirectory=app\n", "echo word > $STATE_DIRECTORY/word", "0\n"},
             {"power-cut", "", "rm /var/lib/app", "0\n"}, // on the way back
             {"moved-back", "User=bin\nStateDirectory=app\n", "cat $STATE_DIRECTORY/word", "word\n0\n"},
             {"nested", "User=daemon\nStateDirectory=one one/sub\n", both, "wrote\n0\n"},
             {"nested-dynamic", "DynamicUser=yes\nStateDirectory=one one/sub\n", both, "wrote\n0\n"},
             {"nested-again", "DynamicUser=yes\nStateDirectory=one one/sub\n", both, "wrote\n0\n"},
             {"back", "User=bin\nStateDirectory=one one/sub\n", both, "wrote\n0\n"},
             {"part", "DynamicUser=yes\nStateDirectory=whole/part\n", look, "kept\n0\n"},
             {"whole", "DynamicUser=yes\nStateDirectory=whole\n", look, "kept\n0\n"},
             {"part-again", "DynamicUser=yes\nStateDirectory=whole/part\n",
              "ls $STATE_DIRECTORY /var/lib/whole/part/kept",
              "/var/lib/whole/part/kept\n\n/var/lib/private/whole/part:\nkept\n0\n"},
             {"new-part", "DynamicUser=yes\nStateDirectory=whole/new\n", look, "kept\n0\n"},
             {"without-user", "StateDirectory=whole\n", "stat -c %u $STATE_DIRECTORY $STATE_DIRECTORY/kept",
              "0\n0\n0\n"},
             // Large networks have people with the numbers that dynamic users get.
             {"given", "StateDirectory=given\n", "chown 62345 $STATE_DIRECTORY", "0\n"},
             {"still-given", "StateDirectory=given\n", "stat -c %u $STATE_DIRECTORY", "62345\n0\n"}});
    });
}

// State on a disk of its own can't move. The service waits for an administrator then, and begins nothing new.
TEST(CommandSandbox, NoNewDirectoryHidesTheData) {
    in_small_machine([](SmallMachine &machine) {
        // Leaves shop as for a dynamic user, a link to private/shop, but with a file system
        // mounted there, and a mounted folder can't be renamed. elsewhere is a link to /srv with
        // an unrelated folder of the same name under private.
        machine.unit("disk.service",
                     "[Unit]\nBefore=shop.service\n[Service]\nType=oneshot\n"
                     "ExecStart=/bin/sh -c 'cd /var/lib; mkdir -p private/shop; ln -s private/shop; "
                     "mount -t tmpfs tmpfs shop; touch shop/orders; ln -s /srv elsewhere; "
                     "mkdir private/elsewhere'\n");
        // Without a dynamic user the data would have to move back to /var/lib/shop. Each attempt
        // fails, and the interval of an hour makes all the quick restarts count together until the
        // limit ends them.
        machine.unit("shop.service",
                     "[Unit]\nStartLimitIntervalSec=1h\n[Service]\nStateDirectory=shop\n"
                     "Restart=on-failure\nRestartSec=10ms\nExecStart=/bin/touch /srv/opened\n");
        machine.unit("linked.service", "[Unit]\nAfter=disk.service\n[Service]\nStateDirectory=elsewhere\n"
                                       "ExecStart=/bin/touch /var/lib/elsewhere/reached\n");
        machine.boot("disk.service shop.service linked.service");
        EXPECT_TRUE(machine.logs("shop.service: Start request repeated too quickly."));
        EXPECT_TRUE(machine.logs("linked.service: Deactivated successfully."));
        // Neither a start with an empty folder nor a loss of the old one is acceptable: the
        // command must not have run, and orders must still be there. The other service simply
        // follows its link, so its file turns up in /srv.
        EXPECT_FALSE(std::filesystem::exists(machine.folder.path("opened")));
        EXPECT_TRUE(std::filesystem::exists(machine.folder.path("reached")));
        machine.inside([] { EXPECT_EQ(access("/var/lib/private/shop/orders", F_OK), 0); });
    });
}

TEST(CommandSandbox, CommandsThatStartTogether) {
    in_small_machine([](SmallMachine &machine) {
        std::string all;
        for (int i = 0; i < 40; i++) {
            const std::string name = "twin" + std::to_string(i) + ".service";
            // Nothing orders these forty, so they create parent folders, users and the shared
            // mount point /run/places/all at the same time. Every second one has a dynamic user.
            // %p becomes the name without its suffix, which gives each a directory of its own, and
            // the second command reads the credential again.
            machine.unit(name,
                         "[Service]\nDynamicUser=" + std::string(i % 2 ? "yes" : "no") +
                             "\nRuntimeDirectory=%p\nStateDirectory=%p\nBindPaths=/srv:/run/places/all\n"
                             "StandardOutput=append:/var/lib/%p/log\nSetCredential=word:secret\n"
                             "ExecStart=/bin/cat ${CREDENTIALS_DIRECTORY}/word\n"
                             "ExecStartPost=/bin/cat ${CREDENTIALS_DIRECTORY}/word\n");
            all += " " + name;
        }
        // Ordered after all forty, its end shows that they have been started, and the log can then
        // be searched for failures.
        machine.unit("last.service",
                     "[Unit]\nAfter=" + all + "\n[Service]\nExecStart=/bin/touch /srv/last\n");
        machine.boot("last.service" + all);
        EXPECT_TRUE(machine.logs("last.service: Deactivated successfully."));
        EXPECT_EQ(machine.text("log").find("Failed with result"), std::string::npos);
    });
}

TEST(CommandSandbox, EveryCommandOfAUnit) {
    in_small_machine([](SmallMachine &machine) {
        machine.folder.folder("tree");
        machine.folder.file("a/word", "a\n");
        machine.folder.file("b/word", "b\n");
        // With the three standard streams open, a limit of 4 leaves one descriptor. It must bind
        // the command and not the work that prepares it.
        machine.unit("few-files.service",
                     "[Service]\nType=oneshot\nLimitNOFILE=4\nPrivateUsers=yes\nUser=daemon\n"
                     "ExecStart=/bin/true\n");
        const std::string system = "BindReadOnlyPaths=/usr /lib /lib64 /bin\nBindPaths=/srv\n";
        // A user or group that ExecStartPre has just added must be known to the next command, so
        // names are looked up for each command and not once for the unit. Of two binds on /mnt the
        // first in the list wins. A filter on rt_sigprocmask must not leave signals blocked from
        // the preparation. mark looks from outside for the file that post-in-tree wrote as /mark,
        // and subgroup moves itself through groups below its own, which works only if they were
        // handed to its user.
        expect_to_see(
            machine,
            {{"secret", "User=daemon\nSetCredential=word:secret\nExecStartPre=+/bin/true\n",
              "cat $CREDENTIALS_DIRECTORY/word", "secret0\n"},
             {"home", "User=daemon\nWorkingDirectory=~\nExecStartPre=+/bin/pwd\n", "pwd",
              "/usr/sbin\n/usr/sbin\n0\n"},
             {"home-of-root", "WorkingDirectory=~\n", "pwd", "/root\n0\n"},
             {"user-made-before",
              "User=late\nExecStartPre=+/bin/sh -c 'echo late:x:4321:4321::/:/bin/sh >> /etc/passwd'\n",
              "id -u", "4321\n0\n"},
             {"groups-made-before",
              "Group=first\nSupplementaryGroups=second\n"
              "ExecStartPre=+/bin/sh -c 'echo first:x:4322: >> /etc/group; echo second:x:4323: >> "
              "/etc/group'\n",
              "id -G", "4322 4323\n0\n"},
             {"first-bind", "BindReadOnlyPaths=/srv/a:/mnt\nBindPaths=/srv/b:/mnt\n", "cat /mnt/word",
              "a\n0\n"},
             {"file-systems", "RestrictFileSystems=~nfs\n", "echo ran", "ran\n0\n"}, // on any kernel
             {"root-is-no-other", "RootDirectory=/\nProtectSystem=strict\n", "echo ran", "ran\n0\n"},
             {"post-in-tree",
              "RootDirectory=/srv/tree\nPermissionsStartOnly=yes\nUser=daemon\nProtectSystem=strict\n"
              "ExecStartPost=/bin/sh -c 'id -un; ls -d /srv /home; touch /mark && echo wrote'\n" +
                  system,
              "echo ran", AllOf(HasSubstr("ran\n"), HasSubstr("/srv\n"), HasSubstr("wrote\n0\n"))},
             {"mark", "", "ls /srv/tree/mark", "/srv/tree/mark\n0\n"},
             {"no-mask", "SystemCallFilter=~rt_sigprocmask\nSystemCallErrorNumber=EPERM\n",
              "grep SigBlk /proc/self/status", "SigBlk:\t0000000000000000\n0\n"},
             {"subgroup", "User=daemon\nDelegate=yes\nDelegateSubgroup=own\n",
              "g=/sys/fs/cgroup$(sed -n s/^0:://p /proc/self/cgroup); mkdir $g/a && echo $$ > "
              "$g/a/cgroup.procs && "
              "echo $$ > $g/cgroup.procs && rmdir $g/a && echo moved",
              "moved\n0\n"}},
            "few-files.service");
        EXPECT_TRUE(machine.logs("few-files.service: Deactivated successfully."));
    });
}

TEST(CommandSandbox, HiddenTreesKeepWhatIsTheUnits) {
    in_small_machine([](SmallMachine &machine) {
        // Hiding a tree must not hide what the unit was given inside it. With /var and /run empty,
        // the service still finds its state and runtime directories, and of /var/lib it sees just
        // app and private. The notification socket has to stay reachable below an empty /run as
        // well.
        expect_to_see(
            machine,
            {{"hidden", "InaccessiblePaths=/run\n", "ls /run; echo ran", "ran\n0\n"},
             {"directories",
              "DynamicUser=yes\nTemporaryFileSystem=/var /run\nStateDirectory=app\nRuntimeDirectory=app\n",
              "ls /var/lib; touch /var/lib/app/a $RUNTIME_DIRECTORY/a && echo wrote",
              "app\nprivate\nwrote\n0\n"},
             {"ready", "TemporaryFileSystem=/run\nType=notify\nNotifyAccess=all\n",
              "test -S $NOTIFY_SOCKET && echo there", "there\n0\n"}});
    });
}

TEST(CommandSandbox, EnvironmentAndAttributes) {
    // The dashes show which variables are empty: LANG was removed, so two of them end the line.
    // Field 41 of the process status is the scheduling policy, where 3 is batch, and cut has
    // inherited it from the shell. The process number in the environment must be the shell's own,
    // and the invocation has 32 digits.
    expect_to_see(
        "User=daemon\nLimitNOFILE=123:456\nUMask=0027\nNice=5\nOOMScoreAdjust=77\nCPUSchedulingPolicy=batch\n"
        "Environment=COLOUR=blue \"TWO=a b\"\nUnsetEnvironment=LANG\nWorkingDirectory=/usr/share\n",
        "ulimit -Sn; ulimit -Hn; umask; nice; cat /proc/self/oom_score_adj; pwd; echo "
        "$COLOUR-$TWO-$HOME-$LANG-\n"
        "cut -d' ' -f41 /proc/self/stat; test $CORVANE_EXEC_PID = $$ && echo mine; echo ${#INVOCATION_ID}",
        "123\n456\n0027\n5\n77\n/usr/share\nblue-a b-/usr/sbin--\n3\nmine\n32\n");
}

static std::string sealed_credential(const char *name, const std::string &text) {
    void *blob = nullptr;
    size_t size = 0;
    OwnedString encoded;
    // The same name goes into the sealed blob and into the setting, so the two agree when the
    // credential is opened. The blob comes from the heap and is freed once its base64 form exists.
    EXPECT_EQ(encrypt_credential_and_warn(CREDENTIAL_KEY_NULL, name, USEC_INFINITY, USEC_INFINITY, nullptr, 0,
                                          nullptr, 0, text.data(), text.size(), &blob, &size),
              0);
    EXPECT_GT(base64mem(blob, size, Out(encoded)), 0);
    free(blob);
    return std::string("SetCredentialEncrypted=") + name + ":" + encoded.get() + "\n";
}

TEST(CommandSandbox, AWorldOfItsOwn) {
    // The first lines must come out whole: the dynamic user is named after a.service, and the two
    // credentials join into one word because neither ends in a newline. Two lines map users, and
    // one network device is left, the loopback. Each command after that is refused by a setting of
    // its own: the device nodes are missing, the kernel's settings are read-only, the set-user-ID
    // bit and the new namespace aren't permitted, and process 1 is invisible.
    expect_to_see(
        "DynamicUser=yes\nPrivateDevices=yes\nPrivateNetwork=yes\nPrivateUsers=yes\nPrivateIPC="
        "yes\nProtectProc=invisible\n"
        "ProtectKernelTunables=yes\nProtectKernelModules=yes\nProtectKernelLogs=yes\nProtectControlGroups="
        "yes\n"
        "ProtectClock=yes\nProtectHostname=yes\nRestrictNamespaces=yes\nRestrictRealtime="
        "yes\nRestrictSUIDSGID=yes\n"
        "RestrictAddressFamilies=AF_UNIX\nMemoryDenyWriteExecute=yes\nLockPersonality=yes\n"
        "SystemCallArchitectures=native\nSystemCallFilter=@system-service\n"
        "StateDirectory=app\nSetCredential=word:secret\n" +
            sealed_credential("sealed", "letter"),
        "echo $USER; echo $(cat $CREDENTIALS_DIRECTORY/word $CREDENTIALS_DIRECTORY/sealed); touch "
        "$STATE_DIRECTORY/kept && echo kept\n"
        "echo $(wc -l < /proc/self/uid_map) users; echo $(grep -c : /proc/net/dev) links; ls -d /dev/kmsg "
        "/dev/vda\n"
        "echo 1 > /proc/sys/kernel/panic; touch /tmp/a; chmod u+s /tmp/a; unshare --net true; ls /proc/1",
        AllOf(HasSubstr("a\nsecretletter\nkept\n2 users\n1 links\n"), HasSubstr("'/dev/kmsg': No such file"),
              HasSubstr("'/dev/vda': No such file"), HasSubstr("panic: Read-only file system"),
              HasSubstr("chmod: changing permissions of '/tmp/a': Operation not permitted"),
              HasSubstr("unshare failed: Operation not permitted"), HasSubstr("'/proc/1': No such file")));
}

TEST(CommandSandbox, AnotherRoot) {
    // The new root starts as an empty folder, so the shell and its libraries have to be bound into
    // it, and /srv too, where the script is. The missing home shows that it isn't the machine's
    // own root.
    expect_to_see("RootDirectory=/srv/root\nMountAPIVFS=yes\nBindReadOnlyPaths=/usr /lib /lib64 /bin /srv\n"
                  "TemporaryFileSystem=/scratch:size=1m\n",
                  "echo $(ls /); touch /usr/mine; touch /scratch/a && echo wrote",
                  AllOf(HasSubstr("scratch"), Not(HasSubstr("home")), HasSubstr("'/usr/mine': Read-only"),
                        HasSubstr("wrote\n")));
}

TEST(CommandSandbox, ACopyOfARootOverReloads) {
    in_small_machine([](SmallMachine &machine) {
        machine.folder.folder("tree");
        // With its suffix the name has 248 bytes, and Linux allows 255 for a file name. A
        // temporary name made by adding more than seven to it would fail.
        const std::string name = std::string(240, 'n') + ".service"; // as long as names may be
        machine.unit(name, "[Service]\nRootDirectory=/srv/tree\nRootEphemeral=yes\nBindPaths=/srv\n"
                           "BindReadOnlyPaths=/usr /lib /lib64 /bin\n"
                           "ExecStart=/bin/sh -c 'echo mine > /word; echo up > /srv/up; exec sleep 100'\n"
                           "ExecStop=/bin/sh -c 'cat /word > /srv/end'\n");
        // Before it, there is what a power cut left.
        machine.unit("cut.service",
                     "[Unit]\nBefore=" + name +
                         "\n[Service]\nType=oneshot\n"
                         "ExecStart=/bin/mkdir -p /var/lib/corvane/ephemeral-trees/.#old/usr\n");
        // Waits for the leftover copy to disappear. It is ordered after the service with a copy of
        // its own, whose start is the occasion for clearing up.
        machine.unit(
            "swept.service",
            "[Unit]\nAfter=" + name +
                "\n[Service]\nExecStart=/bin/sh -c 'while test -e /var/lib/corvane/ephemeral-trees/.#old; "
                "do sleep 0.01; done; echo swept > /srv/swept'\n");
        machine.boot("cut.service swept.service " + name);
        EXPECT_TRUE(machine.writes("up", "up"));
        EXPECT_TRUE(machine.writes("swept", "swept"));
        // Each signal is sent after the message of the one before, so the copy has to last through
        // a reload and then through a new execution of process 1. The stop command reads /word
        // from that same copy, and the tree it was made from must not have the file.
        machine.send(SIGHUP);
        EXPECT_TRUE(machine.logs("Reloading."));
        machine.send(SIGTERM);
        EXPECT_TRUE(machine.logs("Reexecuting."));
        machine.send(SIGRTMIN + 4);
        EXPECT_TRUE(machine.writes("end", "mine"));
        EXPECT_FALSE(std::filesystem::exists(machine.folder.path("tree/word")));
    });
}

TEST(CommandSandbox, WhatUnitsShareOutlivesTheOneThatBegan) {
    in_small_machine([](SmallMachine &machine) {
        // goes starts first and so sets up the /tmp that both use, then ends when it sees the file
        // that stays writes there. stays reads the file again when it is stopped.
        machine.unit("stays.service",
                     "[Service]\nPrivateTmp=yes\nDynamicUser=yes\n"
                     "ExecStart=/bin/sh -c 'echo mine > /tmp/word; exec sleep 100'\n"
                     "ReadWritePaths=/srv\nExecStop=/bin/sh -c 'cat /tmp/word > /srv/end'\n");
        machine.unit(
            "goes.service",
            "[Unit]\nBefore=stays.service\nJoinsNamespaceOf=stays.service\n[Service]\nPrivateTmp=yes\n"
            "ExecStart=/bin/sh -c 'until test -e /tmp/word; do sleep 0.02; done'\n");
        machine.boot("stays.service goes.service");
        EXPECT_TRUE(machine.logs("goes.service: Deactivated successfully."));
        machine.unit("default.target", "[Unit]\n"); // which nobody wants that service for any more
        // After this reload nothing wants goes, and it is dropped altogether. The shared /tmp must
        // remain although the unit that began it is gone, also after process 1 has executed itself
        // anew.
        machine.send(SIGHUP);
        EXPECT_TRUE(machine.logs("goes.service: Collecting."));
        machine.send(SIGTERM);
        EXPECT_TRUE(machine.logs("Reexecuting."));
        machine.send(SIGRTMIN + 4);
        EXPECT_TRUE(machine.writes("end", "mine"));
    });
}

TEST(CommandSandbox, ADiskImageAsRoot) {
    in_small_machine([&](SmallMachine &machine) {
        const ScratchFolder tree;
        // These folders are the places where the unit's binds and the kernel's file systems are
        // mounted. There is no boot among them, and the partition for it must not make one appear
        // in the service.
        for (const char *folder :
             {"usr", "lib", "lib64", "bin", "srv", "home", "proc", "sys", "dev", "run", "tmp"})
            tree.folder(folder);
        tree.file("marker", "from the image\n");
        const DiskImage disk({{.type = "root", .folder = tree.path()}, {.type = "xbootldr"}});
        ASSERT_TRUE(disk) << disk.problem();
        std::filesystem::copy_file(disk.path(), machine.folder.path("os.raw"));
        machine.unit("a.service", "[Service]\nType=oneshot\nRootImage=/srv/os.raw\nMountAPIVFS=yes\n"
                                  "BindReadOnlyPaths=/usr /lib /lib64 /bin\nBindPaths=/srv\n"
                                  "ExecStart=/bin/sh -c 'cat /marker > /srv/seen; test -e /boot || echo no "
                                  "boot loader >> /srv/seen; touch /kept'\n");
        machine.boot("a.service");
        EXPECT_TRUE(machine.writes("seen", "from the image\nno boot loader\n"));
    });
}

// Each command sees the image through mounts of its own, and so does each service.
TEST(CommandSandbox, ADiskImageForManyAtATime) {
    in_small_machine([&](SmallMachine &machine) {
        const ScratchFolder tree;
        for (const char *folder :
             {"usr", "lib", "lib64", "bin", "srv", "home", "proc", "sys", "dev", "run", "tmp", "data"})
            tree.folder(folder);
        const std::string image = machine.folder.path("os.raw");
        const std::string make = "mkfs.ext4 -q -d " + tree.path() + " " + image + " 16M 2>/dev/null";
        if (system(make.c_str()) != 0)
            GTEST_SKIP() << "mkfs.ext4 is missing";
        // %i is the instance. Three services write to one image at the same time, each from its
        // main, post-start and stop command. The post-start command waits for the 300 files of the
        // main one, so up.service, ordered after all three, finds them written.
        machine.unit("w@.service",
                     "[Service]\nRootImage=/srv/os.raw\nBindReadOnlyPaths=/usr /lib /lib64 /bin\n"
                     "BindPaths=/srv\n"
                     "ExecStart=/bin/sh -c 'for i in $$(seq 300); do echo %i > /data/%i-$$i; done; "
                     "touch /srv/full-%i; exec sleep 1000'\n"
                     "ExecStartPost=/bin/sh -c 'echo post > /data/post-%i; "
                     "until test -e /srv/full-%i; do sleep 0.01; done'\n"
                     "ExecStop=/bin/sh -c 'echo stop > /data/stop-%i; echo down > /srv/down-%i'\n");
        machine.unit("up.service", "[Unit]\nAfter=w@1.service w@2.service w@3.service\n"
                                   "[Service]\nType=oneshot\nExecStart=/bin/sh -c 'echo up > /srv/up'\n");
        machine.boot("w@1.service w@2.service w@3.service up.service");
        EXPECT_TRUE(machine.writes("up", "up"));
        machine.send(SIGRTMIN + 4);
        for (const char *number : {"1", "2", "3"})
            EXPECT_TRUE(machine.writes(std::string("down-") + number, "down"));
        machine.send(SIGRTMIN + 14);
        (void) machine.end();

        // The kernel writes the last of it after the last mount.
        const std::string look = "e2fsck -fn " + image +
                                 " >/dev/null 2>&1 && test $(debugfs -R 'ls -p /data' " + image +
                                 " 2>/dev/null | grep -cE '/([123]-|post-|stop-)') = 906";
        // The file system must be free of errors and hold 906 names: for each of three services
        // 300 numbered files, one from the post-start and one from the stop command, 3 * 302.
        // Separate file systems over the same image would overwrite each other's entries.
        EXPECT_TRUE(wait_until([&] { return system(look.c_str()) == 0; }));
    });
}

TEST(CommandSandbox, ALinkToItsRootDirectory) {
    in_small_machine([](SmallMachine &machine) {
        for (const char *folder :
             {"usr", "lib", "lib64", "bin", "srv", "home", "proc", "sys", "dev", "run", "tmp", "etc"})
            machine.folder.folder(std::string("trees/1/") + folder);
        machine.folder.link("current", "trees/1");
        // The copy has to be made of the tree behind the link; a copy of the link alone would give
        // no root to run in. The other service checks that read-only protection also reaches a
        // root named by a link.
        machine.unit("b.service", "[Service]\nType=oneshot\nRootDirectory=/srv/current\nRootEphemeral=yes\n"
                                  "BindReadOnlyPaths=/usr /lib /lib64 /bin\nBindPaths=/srv\n"
                                  "ExecStart=/bin/sh -c 'echo copied > /srv/copied'\n");
        machine.unit("a.service",
                     "[Service]\nType=oneshot\nRootDirectory=/srv/current\nProtectSystem=strict\n"
                     "BindReadOnlyPaths=/usr /lib /lib64 /bin\nBindPaths=/srv\n"
                     "ExecStart=/bin/sh -c 'touch /etc/new || echo protected > /srv/seen'\n");
        machine.boot("a.service b.service");
        EXPECT_TRUE(machine.writes("seen", "protected"));
        EXPECT_TRUE(machine.writes("copied", "copied"));
    });
}

// Copies the image into the machine's folder, since the disk itself is a local object here, and
// returns the path by which units find it inside.
static std::string copy_of_image(const SmallMachine &machine, const char *name, const ScratchFolder &tree) {
    const DiskImage disk({{.type = "root", .folder = tree.path()}});
    EXPECT_TRUE(disk) << disk.problem();
    std::filesystem::copy_file(disk.path(), machine.folder.path(name));
    return std::string("/srv/") + name;
}

TEST(CommandSandbox, DiskImagesInItsTree) {
    in_small_machine([&](SmallMachine &machine) {
        const ScratchFolder data, tool, unknown;
        data.file("word", "data\n");
        unknown.file("usr/share/unknown", "for nobody knows which system\n");
        // ID=_any lets the extension fit every system. The image called unknown has no such file,
        // and the minus sign before its path makes that a reason to leave it out instead of
        // failing.
        tool.file("usr/lib/extension-release.d/extension-release.tool", "ID=_any\n");
        tool.file("usr/share/tool", "tool\n");
        const std::string data_image = copy_of_image(machine, "data.raw", data),
                          tool_image = copy_of_image(machine, "tool.raw", tool);
        // The service stays in a loop until an image appears at /run/later, which happens while it
        // is running. The two mounts differ: /run/data from the unit is writable, and the later
        // one isn't.
        machine.unit("a.service",
                     "[Service]\nMountImages=" + data_image + ":/run/data\nExtensionImages=" + tool_image +
                         " -" + copy_of_image(machine, "unknown.raw", unknown) +
                         "\nExecStart=/bin/sh -c 'cat /run/data/word /usr/share/tool > /srv/seen; "
                         "test -e /usr/share/unknown || echo fits >> /srv/seen; "
                         "until cat /run/later/word; do sleep 0.1; done > /srv/later; "
                         "touch /run/data/new && echo writable >> /srv/later; "
                         "touch /run/later/new || echo read-only >> /srv/later; exec sleep 100'\n");
        machine.unit("b.service",
                     "[Service]\nType=oneshot\nPrivateDevices=yes\nExtensionImages=" + tool_image +
                         "\nExecStart=/bin/sh -c 'cat /usr/share/tool > /srv/closed'\n");
        machine.boot("a.service b.service");
        EXPECT_TRUE(machine.writes("seen", "data\ntool\nfits\n"));
        EXPECT_TRUE(machine.writes("closed", "tool\n"));
        machine.inside([&] {
            OwnedBus bus;
            BusError error;
            ASSERT_EQ(cv_bus_new(Out(bus)), 0);
            ASSERT_EQ(cv_bus_set_address(bus.get(), "unix:path=/run/corvane/private"), 0);
            ASSERT_GE(cv_bus_start(bus.get()), 0);
            // The first of the two ones asks for a read-only mount, and the final 0 is the length
            // of an empty list of options. The service was seen running before, so there is a
            // namespace to mount into.
            const int r =
                cv_bus_call_method(bus.get(), nullptr, "/org/freedesktop/corvane1",
                                   "org.freedesktop.corvane1.Manager", "MountImageUnit", &error, nullptr,
                                   "sssbba(ss)", "a.service", data_image.c_str(), "/run/later", 1, 1, 0);
            EXPECT_GE(r, 0) << BusErrorText(&error, r).text;
        });
        EXPECT_TRUE(machine.writes("later", "data\nwritable\nread-only\n"));
    });
}

// Everybody can read the records, and whoever reads them can lock them.
TEST(CommandSandbox, LockedRecordsOfLogins) {
    in_small_machine([](SmallMachine &machine) {
        // When the service ends, a record of that is due in /run/utmp, because of its identifier.
        // The file is created first so that there is something to lock.
        machine.unit("a.service", "[Service]\nUtmpIdentifier=a\nExecStartPre=/bin/touch /run/utmp\n"
                                  "ExecStart=/bin/sh -c 'echo up > /srv/up; until test -e /srv/go; do sleep "
                                  "0.05; done'\n");
        machine.unit("b.path", "[Path]\nPathExists=/srv/go\n");
        machine.unit("b.service", "[Service]\nType=oneshot\nExecStart=/bin/sleep 0.2\n"
                                  "ExecStart=/bin/sh -c 'echo on > /srv/on'\n");
        machine.boot("a.service b.path");
        EXPECT_TRUE(machine.writes("up", "up"));
        machine.inside([] {
            // A read lock on the whole file makes a writer's lock wait. Writing go ends a, whose
            // record is then due, and starts b through its path unit. b sleeps before its second
            // command, so process 1 has to start that one while the lock is in the way. If it
            // waited for the lock, the file "on" wouldn't appear.
            const int records = open("/run/utmp", O_RDONLY);
            struct flock lock = {};
            lock.l_type = F_RDLCK;
            ASSERT_EQ(fcntl(records, F_SETLK, &lock), 0);
            std::ofstream("/srv/go") << "go";
            EXPECT_TRUE(wait_until([] { return access("/srv/on", F_OK) == 0; }))
                << "process 1 waits for the lock";
        });
    });
}

// Whoever reads the status must learn which step it was.
TEST(CommandSandbox, FailuresHaveTheirStatus) {
    in_small_machine([](SmallMachine &machine) {
        const std::pair<std::string, std::string> cases[] = {
            {"WorkingDirectory=/nowhere", "200/CHDIR"},
            {"User=nobody-knows", "217/USER"},
            {"Group=nobody-knows", "216/GROUP"},
            {"StandardInput=file:/nowhere", "208/STDIN"},
            {"StandardOutput=file:/nowhere/a", "209/STDOUT"},
            {"BindPaths=/nowhere", "226/NAMESPACE"},
            {"LoadCredential=a:/nowhere", "243/CREDENTIALS"},
            {"SupplementaryGroups=nobody-knows", "216/GROUP"},
            {"NetworkNamespacePath=/nowhere", "225/NETWORK"},
            {"ExecStart=/bin/true\nExecStart=/nowhere", "203/EXEC"},
        };
        std::string all;
        for (size_t i = 0; i < std::size(cases); i++) {
            const std::string name = "case" + std::to_string(i) + ".service";
            // The unit begins with a command that works, so the last case can add a second one
            // that doesn't. Names follow the position in the list, and the message checked for
            // case0 belongs to the first entry.
            machine.unit(name, "[Service]\nType=oneshot\nExecStart=/bin/true\n" + cases[i].first + "\n");
            all += " " + name;
        }
        machine.boot(all);
        EXPECT_TRUE(
            machine.logs("case0.service: Changing to the requested working directory /nowhere failed"));
        for (size_t i = 0; i < std::size(cases); i++)
            EXPECT_TRUE(machine.logs("case" + std::to_string(i) +
                                     ".service: Main process exited, code=exited, status=" + cases[i].second))
                << cases[i].first;
    });
}

TEST(CommandSandbox, Terminals) {
    in_small_machine([](SmallMachine &machine) {
        PseudoTerminal terminal;
        // The percent sign and the dollar sign are doubled because the unit file gives both a
        // meaning. 33 rows must be in effect before the command asks, and the terminal has to
        // belong to daemon.
        machine.unit(
            "ask.service",
            "[Service]\nType=oneshot\nStandardInput=tty-force\nStandardOutput=inherit\nTTYReset=yes\n"
            "TTYPath=" +
                terminal.path() +
                "\nTTYRows=33\nUser=daemon\n"
                "ExecStart=/bin/sh -c 'stty size; tty; read word; echo \"got $$word\"; stat -c %%U "
                "$$(tty); read word'\n"); // the reset discards what nobody has read by then
        machine.unit("both.service",
                     "[Unit]\nAfter=ask.service\n[Service]\nType=oneshot\nStandardOutput=kmsg+console\n"
                     "TTYPath=" +
                         terminal.path() + "\nExecStart=/bin/echo to both\n");
        machine.boot("ask.service both.service");
        std::string shown;
        // Collects all output so far, so a text may arrive in pieces or together with an earlier
        // one. It returns after the wait even if the text is missing, and the check then shows
        // what there was.
        const auto shows = [&](const char *text) {
            wait_until([&] { return (shown += terminal.output()).find(text) != std::string::npos; });
            EXPECT_THAT(shown, HasSubstr(text));
        };
        shows("33 ");
        shows(terminal.path().c_str());
        terminal.type("word\n");
        shows("got word\r\ndaemon\r\n");
        terminal.type("end\n");
        shows("to both\r\n");
    });
}

TEST(CommandSandbox, LoginSessions) {
    in_small_machine([](SmallMachine &machine) {
        std::ofstream("/etc/pam.d/small-machine")
            << "account required pam_permit.so\nauth required pam_permit.so\n"
               "session required pam_env.so readenv=1 envfile=/srv/variables\n"
               "session required pam_exec.so /bin/sh /srv/session\n";
        // The script is slow on purpose: whoever kills the session's helper when the command ends
        // would lose its line in the list. Both files are read when a login begins or ends, so
        // they have to exist before the boot.
        machine.folder.file("session", "sleep 0.1; echo $PAM_TYPE $PAM_USER >> /srv/sessions\n");
        machine.folder.file("variables", "FROM_LOGIN=yes\nWORD=login\n");
        // WORD is set by the login and by the unit, and "yes unit" shows that the unit's value
        // wins while other variables of the login are kept.
        machine.unit("a.service", "[Service]\nPAMName=small-machine\nUser=daemon\nEnvironment=WORD=unit\n"
                                  "ExecStart=/bin/sh -c 'echo $$FROM_LOGIN $$WORD > /srv/seen; sleep 0.2'\n");
        // As for a user's manager: nobody else in the group outlives the command, but for the session's end.
        machine.unit("b.service", "[Service]\nPAMName=small-machine\nUser=nobody\nKillMode=mixed\n"
                                  "ExecStart=/bin/sh -c 'sleep 60 & sleep 0.2'\n");
        machine.unit("c.service", "[Service]\nPAMName=small-machine\nUser=bin\n"
                                  "ExecStartPre=/bin/true\nExecStart=/bin/sleep 60\n");
        // Nor does one that has to be killed leave its session open.
        machine.unit("d.service", "[Service]\nType=exec\nPAMName=small-machine\nUser=games\nKillMode=mixed\n"
                                  "RuntimeMaxSec=100ms\nKillSignal=SIGURG\nTimeoutStopSec=2\n"
                                  "ExecStart=/bin/sleep 60\n");
        // A daemon may still need what its command's login has brought, such as the home.
        machine.unit("e.service",
                     "[Service]\nPAMName=small-machine\nUser=mail\nType=forking\n"
                     "ExecStart=/bin/sh -c '(sleep 0.5; cat /srv/sessions; echo end) > /srv/until-end &'\n");
        machine.boot("a.service b.service c.service d.service e.service");
        EXPECT_TRUE(machine.writes("seen", "yes unit\n"));
        // c sleeps for a minute, so the end of bin's session comes from its ExecStartPre. SIGURG
        // is ignored by default, so d is killed after two more seconds, which must close its
        // session too.
        for (const char *user : {"daemon", "nobody", "bin", "games", "mail"})
            EXPECT_TRUE(machine.writes("sessions", std::string("close_session ") + user + "\n"));
        EXPECT_TRUE(machine.writes("until-end", "end\n"));
        // The daemon copied the list half a second after its command had ended. The end of its
        // session may not be in that copy, although the loop above has seen it arrive later.
        EXPECT_EQ(machine.text("until-end").find("close_session mail"), std::string::npos);
        EXPECT_TRUE(machine.logs("e.service: Main PID guessed"));
        for (const char *name : {"a", "b"})
            EXPECT_TRUE(machine.logs(std::string(name) + ".service: Deactivated successfully."));
    });
}
