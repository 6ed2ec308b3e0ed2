// Settings name places where an ordinary user may write, and he does his worst there.
#include "basic/io/descriptor.h"
#include "tests/programs/manager-calls.h"
#include "tests/support/fair-time.h"
#include "tests/support/served-disk.h"

#include <fcntl.h>
#include <string.h>
#include <sys/mount.h>
#include <sys/stat.h>

static constexpr uid_t HE = 1;
static constexpr gid_t TEAM = 900;

// A file system of his that never answers, a link to root's files, and one in place of the folder of a
// socket.
static void prepare_places(const OwnedFd &device) {
    // The mode is octal and marks the root as a folder, and allow_other lets users besides HE in,
    // root among them. Nobody reads the requests from the device, so whoever asks this file system
    // for something is left waiting.
    const std::string options = "fd=" + std::to_string(device.get()) +
                                ",rootmode=40000,allow_other,group_id=1,user_id=" + std::to_string(HE);
    ASSERT_EQ(mount("/dev/../srv/his/mute/disk", "/srv/his/mute", "fuse", 0, options.c_str()), 0)
        << strerror(errno);
    // The targets are relative to the folder of the link, so /srv/his/key leads to /srv/roots/key.
    // lchown() gives him the link itself and leaves root's file alone.
    for (const auto &[name, target] :
         {std::pair{"/srv/his/key", "../roots/key"}, {"/srv/his/run", "../roots"}})
        EXPECT_TRUE(symlink(target, name) == 0 && lchown(name, HE, HE) == 0);
}

TEST(PlacesOfOthers, HoldNobodyUpAndLeadNowhere) {
    const OwnedFd device(open("/dev/fuse", O_RDWR | O_CLOEXEC));
    if (!device)
        GTEST_SKIP() << "no /dev/fuse: " << strerror(errno);
    // The units up to the mount reach into the mute file system and must not hold up the manager.
    // Those from reader.service on go through his links and must not reach what root has behind
    // them.
    static constexpr struct {
        const char *name, *text;
    } units[] = {
        {"condition.service",
         "[Unit]\nConditionPathExists=|/srv/his/mute/a\nConditionPathExistsGlob=|/srv/his/mute/*\n"
         "ConditionDirectoryNotEmpty=|/srv/his/mute\n[Service]\nExecStart=/bin/true\n"},
        {"variables.service", "[Service]\nEnvironmentFile=/srv/his/mute/a\nExecStart=/bin/true\n"},
        {"pid.service", "[Service]\nType=forking\nPIDFile=/srv/his/mute/a\nExecStart=/bin/true\n"},
        {"all.path",
         "[Path]\nUnit=condition.service\nPathExists=/srv/his/mute/a\nPathExistsGlob=/srv/his/mute/*\n"
         "DirectoryNotEmpty=/srv/his/mute\nPathChanged=/srv/his/mute/a\nMakeDirectory=yes\n"},
        {"mute.socket", "[Socket]\nService=condition.service\nListenFIFO=/srv/his/mute/a\n"},
        {"srv-his-mute-b.mount", "[Mount]\nWhat=/srv/his/mute\nWhere=/srv/his/mute/b\nOptions=bind\n"},
        {"reader.service",
         "[Service]\nEnvironmentFile=/srv/his/key\nExecStart=/bin/sh -c 'env > /srv/read'\n"},
        {"bound.service", "[Service]\nBindPaths=/srv/his/key:/srv/bound\n"
                          "ExecStart=/bin/sh -c 'cat /srv/bound > /srv/read'\n"},
        {"covered.service", "[Service]\nTemporaryFileSystem=/srv/his/run/made\nExecStart=/bin/true\n"},
        {"writer.service", "[Service]\nStandardOutput=append:/srv/his/key\nExecStart=/bin/echo mine\n"},
        {"run.socket", "[Socket]\nService=condition.service\nListenStream=/srv/his/run/control\n"},
    };
    in_small_machine([&](SmallMachine &machine) {
        machine.folder.file("roots/key", "KEY=roots\n");
        EXPECT_EQ(chmod(machine.folder.path("roots/key").c_str(), 0600), 0);
        machine.folder.folder("his/mute");
        EXPECT_EQ(chown(machine.folder.path("his").c_str(), HE, HE), 0);
        // run.socket names this same socket by way of his link, and starting it must not replace
        // the file. The inode numbers before and after tell.
        machine.unit("roots.socket",
                     "[Socket]\nService=condition.service\nListenStream=/srv/roots/control\n");
        for (const auto &unit : units)
            machine.unit(unit.name, unit.text);
        machine.boot("roots.socket");
        EXPECT_TRUE(machine.logs("Startup finished"));
        machine.inside([&] {
            struct stat before, after;
            EXPECT_EQ(stat("/srv/roots/control", &before), 0);
            prepare_places(device);
            for (const auto &unit : units) {
                // The second call is answered only when the manager is free again, so the measured
                // time includes how long the start kept it busy. The comparison with the start of
                // the array picks out the first unit, which alone may take up to 2 seconds.
                const auto start = [&] {
                    call_manager("StartUnit", "ss", unit.name, "replace");
                    usleep(50000); // it runs
                    call_manager("GetDefaultTarget", "");
                };
                // The first question to a mute server takes a second, the next none.
                EXPECT_LT(seconds_of(start, 1), &unit == units ? 2 : 1) << unit.name;
            }
            EXPECT_TRUE(stat("/srv/roots/control", &after) == 0 && before.st_ino == after.st_ino);
            EXPECT_LT(access("/srv/read", F_OK), 0);
            EXPECT_LT(access("/srv/roots/made", F_OK), 0);
        });
        // grep lists each process whose whole name is corvane, so besides the manager itself this
        // also counts helpers of that name which hang on the mute disk.
        const auto count_managers = [&] {
            machine.inside([] { (void) !system("grep -lx corvane /proc/[0-9]*/comm | wc -l > /srv/count"); });
            return machine.text("count");
        };
        const std::string before = count_managers();
        replace_manager(machine);
        EXPECT_EQ(count_managers(), before) << "those that wait for the mute disk have ended";
        // writer.service was told to append "mine" to this file through the link, so unchanged
        // content shows that it did not get there.
        EXPECT_EQ(machine.text("roots/key"), "KEY=roots\n");
        EXPECT_TRUE(machine.logs("Failed to load environment files: /srv/his/key"));
    });
}

// His link to root's releases, as deployed applications have it, his link to the folder of his group, and a
// disk that a program of his serves.
TEST(PlacesOfOthers, OrdinaryLayoutsWork) {
    static const std::string places[] = {"releases", "team", "disk"};
    static const struct {
        std::string name, settings, command;
    } services[] = {
        {"condition",
         "[Unit]\nConditionFileNotEmpty=/srv/his/%i/key\nConditionPathExistsGlob=/srv/his/%i/k*\n[Service]\n",
         "true"},
        {"variables", "[Service]\nEnvironmentFile=/srv/off\nEnvironmentFile=/srv/his/%i/key\n",
         "test $$KEY = open"},
        {"credential", "[Service]\nLoadCredential=k:/srv/his/%i\n", "test -s ${CREDENTIALS_DIRECTORY}/k_key"},
        {"input", "[Service]\nStandardInput=file:/srv/his/%i/key\n", "grep open"},
        {"bound", "[Service]\nBindPaths=/srv/his/%i:/mnt\n", "test -s /mnt/key"},
        {"open", "[Service]\nProtectSystem=strict\nReadWritePaths=/srv/his/%i /srv/done\n",
         "test -w /srv/his/%i/key"},
        {"watched", "[Service]\nRemainAfterExit=yes\n", "true"},
        {"forking", "[Service]\nType=forking\nPIDFile=/srv/his/%i/pid\n",
         "(sleep 1000 & echo $$! > /srv/his/%i/pid)"},
    };
    in_small_machine([&](SmallMachine &machine) {
        // A mode of 0 leaves the mode as it is. The links need that, because chmod() would follow
        // them and change root's folders.
        const auto put = [&](const char *name, uid_t owner, gid_t group, mode_t mode) {
            const std::string path = machine.folder.path(name);
            EXPECT_TRUE(lchown(path.c_str(), owner, group) == 0 &&
                        (mode == 0 || chmod(path.c_str(), mode) == 0));
        };
        std::ofstream("/etc/group", std::ios::app) << "team:x:" << TEAM << ":daemon\n";
        machine.folder.file("releases/key", "KEY=open\n");
        machine.folder.file("team/key", "KEY=open\n");
        put("team/key", 0, TEAM, 0660);
        put("team", 0, TEAM, 02770);
        machine.folder.folder("his/disk");
        for (const char *name : {"his/releases", "his/team"}) {
            // For "his/team" the text from the slash on is "/team", which gives the link ../team.
            machine.folder.link(name, ".." + std::string(strchr(name, '/')));
            put(name, HE, HE, 0);
        }
        // One EnvironmentFile leads to this link. A device that reads as empty has to be accepted
        // there like an empty file.
        machine.folder.link("off", "/dev/null");
        machine.folder.folder("done");

        // The watched services are not started directly: all.target wants the path units, and
        // these start the service of the same name when they find the key.
        machine.unit("watched@.path", "[Path]\nPathExists=/srv/his/%i/key\n");
        std::string all;
        for (const auto &[name, settings, command] : services) {
            machine.unit(name + "@.service", settings + "ExecStart=/bin/sh -c '" + command +
                                                 " && touch /srv/done/" + name + "-%i'\n");
            for (const std::string &place : places)
                all += name + "@" + place + (name == "watched" ? ".path " : ".service ");
        }
        machine.unit("all.target", "[Unit]\nWants=" + all + "\n");
        ServedDisk disk(HE);
        machine.boot("");
        EXPECT_TRUE(machine.logs("Startup finished"));
        machine.inside([&] {
            // Without a served disk its units are still wanted and may fail. Wants= lets the
            // others start regardless, and the loop below leaves that place out.
            if (disk)
                disk.mount("/srv/his/disk", HE);
            call_manager("StartUnit", "ss", "all.target", "replace");
        });
        for (const auto &service : services)
            for (const std::string &place : places) {
                if (place == "disk" && !disk)
                    continue;
                const std::string done = "done/" + service.name + "-" + place;
                EXPECT_TRUE(wait_until([&] { return machine.folder.has(done); })) << done;
                // The shell makes the mark before it exits, so the mark does not yet show that the
                // manager accepted the PID file. Only the change to running does.
                if (service.name == "forking") {
                    EXPECT_TRUE(machine.logs("forking@" + place + ".service: Changed start -> running"));
                }
            }
    });
}
