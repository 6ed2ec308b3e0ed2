/*
 * Boots small machines whose services run under sandbox settings, and lets each service check from
 * its own inside that the settings hold. A Promise pairs lines of settings with shell conditions.
 * expect_kept makes a oneshot unit of each, runs the conditions through one shared script and lets
 * all of them report to the same file, which has to be empty in the end. The first test joins the
 * entries of the table in pairs and boots them in batches. The second hands over combinations in
 * which one setting makes an exception to another.
 */
#include "tests/programs/small-machine.h"

#include <algorithm>
#include <gmock/gmock.h>
#include <sys/stat.h>

using testing::HasSubstr;
using testing::Not;

// The settings have no line break at their end, while each condition has one: the script reads
// line by line, and pairs are made by appending one text to the other. A condition holds if its
// command succeeds, so what must be impossible starts with "!".
struct Promise {
    std::string settings, conditions; // which a service finds that runs as root
};

// The folder of the machine is /srv inside of it. The promises run side by side, but all of them
// after prepared.service and before end.service, so that /srv/end tells that the last check is
// done.
static void expect_kept(const std::vector<Promise> &promises) {
    in_small_machine([&](SmallMachine &machine) {
        // The word in each folder tells a hidden folder from one that is merely read-only: in the
        // first case the file is gone, in the second it is still found.
        for (const char *folder : {"closed", "source", "open"})
            machine.folder.file(std::string(folder) + "/word", "word\n");
        machine.folder.folder("place");
        machine.folder.folder("other-place");
        machine.folder.file("extension/usr/lib/extension-release.d/extension-release.extension", "ID=_any\n");
        machine.folder.file("extension/usr/share/added", "");
        machine.folder.file("tool", "#!/bin/sh\n");
        chmod(machine.folder.path("tool").c_str(), 0755);
        // The commands run by eval in the shell of the loop itself, with their output thrown away,
        // and a failed one is printed after its settings. They share the loop's standard input, so
        // a condition that read from it would swallow those that follow.
        machine.folder.file("look", "while read -r condition; do eval \"$condition\" > /dev/null 2>&1 || "
                                    "echo \"$(cat $1.settings): $condition\"; done < $1\n");
        // Puts a program outside of /srv for the promises about NoExecPaths= and makes /run/user
        // for those about ProtectHome=. Being a oneshot, it has ended before the first sandbox is
        // set up.
        machine.unit("prepared.service",
                     "[Service]\nType=oneshot\nExecStart=/bin/cp /srv/tool /var/lib/tool\n"
                     "ExecStart=/bin/mkdir -p /run/user\n");
        machine.unit("end.service", "[Service]\nType=oneshot\nExecStart=/bin/sh -c 'echo end > /srv/end'\n");
        std::string all = "prepared.service end.service";
        for (const auto &[settings, conditions] : promises) {
            // The distance is counted in strings, of which a Promise has two: the promises with
            // the indices 0, 1 and 2 become promise0, promise2 and promise4. The numbers have
            // gaps, but no two are the same.
            const std::string name = "promise" + std::to_string(&settings - &promises[0].settings);
            machine.folder.file(name, conditions);
            machine.folder.file(name + ".settings", settings);
            // Appending lets many services report to one file without writing over each other. The
            // shell gets that file already open, so it can complain even where its settings close
            // /srv to it.
            machine.unit(name + ".service", "[Unit]\nAfter=prepared.service\nBefore=end.service\n[Service]\n"
                                            "Type=oneshot\nStandardOutput=append:/srv/broken\n"
                                            "ExecStart=/bin/sh /srv/look /srv/" +
                                                name + "\n" + settings);
            all += " " + name + ".service";
        }
        machine.boot(all);
        // Has to come first, as an empty report means nothing while checks still run.
        EXPECT_TRUE(machine.writes("end", "end"));
        EXPECT_EQ(machine.text("broken"), "");
        // A service whose sandbox can't be set up doesn't get to its script and so reports
        // nothing. Only the log tells of it.
        EXPECT_THAT(machine.text("log"), Not(HasSubstr("Failed with result")));
    });
}

// What each of these settings promises holds beside any other one.
static const Promise protections[] = {
    {"ProtectSystem=strict",
     "! test -w /usr\n! test -w /etc\n! test -w /run\n! test -w /var/lib\n! test -w /\n"},
    {"ProtectSystem=full", "! test -w /usr\n! test -w /etc\n! test -w /usr/lib\n"},
    {"ProtectHome=yes", "test -z \"$(ls -A /home /root | grep -v :)\"\n! test -w /home\n"},
    {"ProtectHome=read-only", "! test -w /home\n! test -w /root\n! test -w /run/user\n"},
    {"ProtectHome=tmpfs", "! test -w /home\ntest -z \"$(ls -A /root)\"\n"},
    {"ProtectKernelTunables=yes", "! test -w /proc/sys/kernel\n! test -w /sys\n! test -r /proc/kcore/..\n"},
    {"ProtectControlGroups=yes", "! test -w /sys/fs/cgroup\nexec 3> $MEMORY_PRESSURE_WATCH\n"},
    {"ProtectKernelLogs=yes", "! test -c /dev/kmsg || ! head -c1 /dev/kmsg\n"},
    {"ProtectKernelModules=yes", "! ls /usr/lib/modules/*\n"},
    {"ProtectHostname=yes", "! hostname other\n"},
    {"ProtectProc=invisible", "test -r /proc/self/status\n"},
    {"PrivateNetwork=yes", "test $(ls /sys/class/net | wc -l) = 1\n"},
    {"PrivateIPC=yes", "test -d /dev/mqueue\n"},
    {"PrivateUsers=yes", "test $(wc -l < /proc/self/uid_map) = 1\nstat -c %G /usr | grep root\n"},
    {"PrivateTmp=yes", "test -w /tmp\ntest -w /var/tmp\ntest -z \"$(ls -A /tmp)\"\n"},
    {"PrivateDevices=yes", "! test -w /dev\ntest -w /dev/null\n! test -e /dev/loop-control\n"},
    {"PrivateDevices=yes\nBindPaths=/dev/null:/dev/own", "test -c /dev/own\n! test -w /dev\n"},
    {"MountAPIVFS=yes", "test -d /proc/self\ntest -d /sys/fs/cgroup\n"},
    {"NoExecPaths=/\nExecPaths=/usr /lib /lib64 /bin",
     "! test -x /srv/tool\n! test -x /var/lib/tool\n"
     "! { cp /srv/tool /tmp/tool && test -x /tmp/tool; }\n"},
    {"ReadOnlyPaths=/", "! test -w /run\n! test -w /srv/open\n! test -w /sys\n! test -w /proc/sys/kernel\n"
                        "! test -w /home\n! test -w /dev\n"},
    {"InaccessiblePaths=/srv/closed", "! test -e /srv/closed/word\n! test -w /srv/closed\n"},
    {"TemporaryFileSystem=/srv/closed", "! test -e /srv/closed/word\n"},
    {"ReadOnlyPaths=/srv/closed", "! test -w /srv/closed\n"},
    {"ReadWritePaths=/var/log", "test -w /var/log\n"},
    {"StateDirectory=app", "test -w /var/lib/app\n"},
    {"BindPaths=/srv/source:/srv/place", "test -w /srv/place\ntest -e /srv/place/word\n"},
    {"BindReadOnlyPaths=/srv/source:/srv/other-place", "! test -w /srv/other-place\n"
                                                       "test -e /srv/other-place/word\n"},
};

// With 27 entries there are 27 single ones and 351 pairs, less the 6 whose settings have the same
// name, which makes 372 services.
TEST(SandboxSettings, KeepTheirPromisesInPairs) {
    // Only the first name counts: "PrivateDevices=yes" and the entry that adds a BindPaths= line
    // to it both give PrivateDevices, and are not joined.
    const auto name = [](const Promise &p) { return p.settings.substr(0, p.settings.find('=')); };
    std::vector<Promise> pairs;
    for (const Promise &a : protections)
        for (const Promise &b : protections)
            if (&a == &b)
                pairs.push_back(a);
            else if (&a < &b && name(a) != name(b)) // the later one would take the place of the other
                pairs.push_back({a.settings + "\n" + b.settings, a.conditions + b.conditions});
    while (!pairs.empty()) { // no machine has to start too many at once
        // Taking them from the end spares moving the rest. Of 372, seven machines get 50 each and
        // the last one gets 22.
        const auto some = pairs.end() - static_cast<ptrdiff_t>(std::min<size_t>(pairs.size(), 50));
        expect_kept({some, pairs.end()});
        pairs.erase(some, pairs.end());
    }
}

TEST(SandboxSettings, TheCloserAndPlainerWordCounts) {
    // Among the rules seen here: the deeper path wins, so /etc/corvane is writable though /etc is
    // not. For the same path the stricter setting wins, whichever is written first.
    expect_kept({
        // A protection holds, but for places inside of it.
        {"ProtectSystem=full\nReadWritePaths=/etc", "! test -w /etc\n"},
        {"ProtectSystem=full\nReadWritePaths=/etc/corvane", "test -w /etc/corvane\n! test -w /etc\n"},
        {"ProtectSystem=strict\nReadWritePaths=/ /etc", "! test -w /\ntest -w /etc\n"},
        {"ProtectHome=read-only\nReadWritePaths=/root", "! test -w /root\n! test -w /home\n"},
        {"ProtectKernelTunables=yes\nReadWritePaths=/proc/sys /proc/sys/net",
         "! test -w /proc/sys/kernel/panic\ntest -w /proc/sys/net/ipv4/ip_forward\n"},
        {"ReadWritePaths=/srv/open\nReadOnlyPaths=/srv/open", "! test -w /srv/open\n"},
        {"ProtectSystem=strict\nProtectKernelTunables=yes\nPrivateNetwork=yes\nReadOnlyPaths=/",
         "! test -w /dev\n! test -w /proc/self\n! test -w /home\n! test -w /sys/fs/cgroup\n"},
        {"ReadOnlyPaths=/\nReadWritePaths=/srv\nReadOnlyPaths=/srv/closed",
         "test -w /srv/open\n! test -w /srv/closed\n! test -w /var/lib\n"},
        // Hidden files stay so.
        {"TemporaryFileSystem=/srv/closed\nReadWritePaths=/srv/closed",
         "test -w /srv/closed\n! test -e /srv/closed/word\n"},
        {"ProtectHome=tmpfs\nReadWritePaths=/home", "! test -w /home\ntest -z \"$(ls -A /home)\"\n"},
        {"TemporaryFileSystem=/etc\nProtectSystem=full", "! test -w /etc\n! test -e /etc/passwd\n"},
        {"TemporaryFileSystem=/:ro\nMountAPIVFS=yes\nBindReadOnlyPaths=/usr /bin /lib /lib64 /srv",
         "! test -w /\ntest -w /dev/shm\ntest -w /run\n! test -e /home\n"},
        // What can't be mounted leaves the place to the other settings.
        {"ProtectSystem=strict\nBindPaths=-/missing:/srv/open", "! test -w /srv/open\n"},
        {"ProtectSystem=full\nExtensionDirectories=-/missing\nBindPaths=/srv/source:/opt",
         "! test -w /usr\n! test -w /etc\ntest -e /opt/word\n"},
        {"ProtectSystem=full\nExtensionDirectories=/srv/extension\nBindPaths=/srv/source:/opt",
         "test -e /usr/share/added\n! test -w /usr\n! test -w /etc\ntest -e /opt/word\n"},
        {"NoExecPaths=/\nExecPaths=/usr /bin /lib /lib64\nProtectSystem=strict\nReadWritePaths=/var/lib\n"
         "PrivateTmp=yes",
         "! test -x /var/lib/tool\ntest -w /var/lib\n! { cp /srv/tool /tmp && test -x /tmp/tool; }\n"},
    });
}
