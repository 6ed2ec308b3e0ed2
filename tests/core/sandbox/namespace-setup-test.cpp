/*
 * Checks the mounts of a sandbox in two stages: as a plan, and by their effect in a mount
 * namespace. The plan cases fill NamespaceParameters, let planned() collect and prune the entries
 * and compare them as text, with nothing mounted. Most of the others run in in_a_small_system(),
 * which prepares a few folders below /run, then call setup_namespace() or a single step of it and
 * probe the result with can_write(), flags_of() and plain path lookups.
 */
#include "core/sandbox/namespace-setup.h"

#include "core/sandbox/mount-applying.h"
#include "core/sandbox/mount-collection.h"
#include "core/sandbox/mount-pruning.h"
#include "shared/machine/device-folder.h"
#include "tests/support/captured-output.h"
#include "tests/support/failing-calls.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <fcntl.h>
#include <filesystem>
#include <gmock/gmock.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsSupersetOf;
using testing::Not;

namespace {

// A vector of texts that lives as long as the test's record.
struct Paths {
    // The pointers refer into these strings, so the texts must stay unchanged once the constructor
    // is done.
    std::vector<std::string> texts;
    std::vector<char *> pointers;
    Paths(std::initializer_list<const char *> list) : texts(list.begin(), list.end()) {
        for (std::string &text : texts)
            pointers.push_back(text.data());
        // The receivers get no length, so a null pointer has to end the list.
        pointers.push_back(nullptr);
    }
    operator char **() { return pointers.data(); }
};

// Gives each entry that is left after pruning as "path mode", followed by " noexec" where
// execution is denied and " -" where the entry is marked to be ignored on failure. The order of
// the list is kept, so ElementsAre also checks the order of mounting.
std::vector<std::string> planned(const NamespaceParameters &p, const char *root, bool require_prefix,
                                 char **hierarchies = nullptr) {
    MountList ml = {};
    std::vector<std::string> result;
    EXPECT_EQ(collect_mounts(&p, root, require_prefix, hierarchies, &ml), 0);
    drop_unused_mounts(&ml, root);
    for (const MountEntry &m : ml)
        result.push_back(std::string(mount_entry_path(&m)) + " " + mount_mode_to_string(m.mode) +
                         (m.execute == Answer::No ? " noexec" : "") + (m.ignore ? " -" : ""));
    // The texts were copied into the result before this, because the paths go away with the list.
    mount_list_done(&ml);
    return result;
}

// ---- The plan ----

TEST(MountPlan, LeavesOutWhatNobodyWouldNotice) {
    NamespaceParameters p = {};
    Paths read_only{"/a", "/a/b", "/a/c", "/both", "-/x"}, read_write{"/a/b/c", "/both"}, hidden{"/h"},
        no_exec{"/a/c"};
    const BindMount bind = {
        const_cast<char *>("/s"), const_cast<char *>("/h/deep"), false, false, false, false};
    p.read_only_paths = read_only;
    p.read_write_paths = read_write;
    p.inaccessible_paths = hidden;
    p.no_exec_paths = no_exec;
    p.bind_mounts = &bind;
    p.n_bind_mounts = 1;
    // /a/b only repeats the mode of /a and goes, while /a/c stays for its noexec. /both is asked
    // for in two modes and read-only wins. The bind on /h/deep lies below an inaccessible folder
    // and is dropped. The "-" of "-/x" comes back as the mark at the end. /run/credentials is
    // hidden although no parameter names it.
    EXPECT_THAT(planned(p, "/r", true),
                ElementsAre("/r/a read-only", "/r/a/b/c read-write", "/r/a/c read-only noexec",
                            "/r/both read-only", "/r/h inaccessible", "/r/run/credentials inaccessible -",
                            "/r/x read-only -"));
}

TEST(MountPlan, KnowsPathsOfTheHostFromThoseInside) {
    NamespaceParameters p = {};
    Paths read_only{"/etc", "-+/usr", "+/"};
    p.read_only_paths = read_only;
    // Without a required prefix, "/etc" is a path of the host outside /srv/r and drops out. A "+"
    // places the path below the root: "+/" becomes /srv/r itself, which then covers /srv/r/usr
    // with the same mode.
    EXPECT_THAT(planned(p, "/srv/r", false),
                ElementsAre("/srv/r read-only", "/srv/r/run/credentials inaccessible -"));
    Paths relative{"etc"};
    p.read_only_paths = relative;
    MountList ml = {};
    // A relative path fails the whole collection instead of being skipped.
    EXPECT_EQ(collect_mounts(&p, "/srv/r", false, nullptr, &ml), -EINVAL);
    mount_list_done(&ml);
}

TEST(MountPlan, ProtectsWhatItIsToldTo) {
    NamespaceParameters p = {};
    p.protect_home = PROTECT_HOME_TMPFS;
    p.protect_system = PROTECT_SYSTEM_STRICT;
    p.proc_subset = PROC_SUBSET_PID;
    p.protect_kernel_logs = p.protect_hostname = true;
    // With credentials of its own, the unit gets a tmpfs over /run/credentials and its folder
    // bound into it, in place of the inaccessible entry seen in the other plans.
    p.creds_path = "/run/credentials/a.service";
    // This is the folder that setup_one_tmp_dir() hands out when /tmp is read-only. It turns the
    // entry into private-tmp-read-only, while the ordinary folder for /var/tmp gives private-tmp.
    p.tmp_dir = "/run/corvane/empty";
    p.var_tmp_dir = "/var/tmp/x/tmp";
    EXPECT_THAT(planned(p, "/r", true),
                IsSupersetOf({"/r read-only", "/r/home tmpfs -", "/r/proc procfs",
                              "/r/proc/kmsg inaccessible -", "/r/proc/sys/kernel/hostname read-only -",
                              "/r/run/credentials tmpfs", "/r/run/credentials/a.service bind -",
                              "/r/tmp private-tmp-read-only", "/r/var/tmp private-tmp"}));
}

TEST(MountPlan, SaysWhereAProtectionBeatsAPath) {
    NamespaceParameters p = {};
    Paths read_write{"/etc", "/etc/own"};
    p.read_write_paths = read_write;
    p.protect_system = PROTECT_SYSTEM_FULL;
    // Both the protection and the setting name /etc, and the protection wins, which is worth a
    // message. /etc/own lies deeper, so its read-write entry holds and must not be mentioned.
    EXPECT_THAT(
        errors_of([&] {
            EXPECT_THAT(planned(p, "/r", true), IsSupersetOf({"/r/etc read-only", "/r/etc/own read-write"}));
        }),
        AllOf(HasSubstr("ReadWritePaths=/etc has no effect"), Not(HasSubstr("/etc/own"))));
}

TEST(MountPlan, LaysExtensionsOverTheirHierarchies) {
    NamespaceParameters p = {};
    Paths directories{"-+/ext/one", "/ext/two"}, hierarchies{"/usr"};
    p.extension_directories = directories;
    p.extension_dir = "/stage";
    // Each directory is staged under its index, so the first becomes /stage/0, without the root in
    // front. The overlay on /r/usr comes last because its layers have to be in place by then. The
    // "-" of the first directory stays with its own entry.
    EXPECT_THAT(planned(p, "/r", true, hierarchies),
                ElementsAre("/stage/0 extension-directory -", "/stage/1 extension-directory",
                            "/r/run/credentials inaccessible -", "/r/usr overlay -"));
    // Without hierarchies there is nothing to lay the extensions over, so they aren't staged
    // either.
    EXPECT_THAT(planned(p, "/r", true), ElementsAre("/r/run/credentials inaccessible -"));
}

// ---- In a real namespace ----

bool can_write(const std::string &folder) {
    const std::string file = folder + "/probe";
    const int fd = open(file.c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, 0600);
    if (fd < 0)
        return false;
    close(fd);
    return unlink(file.c_str()) == 0;
}

// A failed statvfs() gives 0, which looks like a mount without flags. Only a flag that is set
// shows that the path was found.
unsigned long flags_of(const char *path) {
    struct statvfs status = {};
    return statvfs(path, &status) < 0 ? 0 : status.f_flag;
}

void in_a_small_system(const std::function<void()> &body) {
    run_isolated({CLONE_NEWNS, {"/run"}}, [&] {
        // A failed ASSERT leaves this lambda, so the body doesn't run on a half-made system.
        ASSERT_EQ(mkdir("/run/corvane", 0755), 0);
        ASSERT_EQ(make_inaccessible_nodes(nullptr, 0, 0), 0);
        for (const char *folder : {"/run/data/open", "/run/data/closed/secret", "/run/other", "/run/src"})
            std::filesystem::create_directories(folder);
        body();
    });
}

TEST(NamespaceSetup, AUnitSeesTheHostWithItsOwnChanges) {
    in_a_small_system([] {
        std::filesystem::create_symlink("/run/data", "/run/link");
        std::filesystem::create_symlink("/run/data/closed", "/run/to-closed");
        // close() fails on the -1 of a failed open(), so one check covers both calls.
        ASSERT_EQ(close(open("/run/src/file", O_CREAT | O_WRONLY, 0644)), 0);
        NamespaceParameters p = {};
        // /run/link and /run/to-closed are links, and the restrictions have to land on the folders
        // behind them. The leading "-" lets setup pass over /run/missing.
        Paths read_only{"/run/link", "-/run/missing"}, read_write{"/run/data/open"}, hidden{"/run/to-closed"},
            links{"/run/data", "/run/new/link"};
        p.read_only_paths = read_only;
        p.read_write_paths = read_write;
        p.inaccessible_paths = hidden;
        p.symlinks = links;
        char *const source = const_cast<char *>("/run/src/file"),
                    *const place = const_cast<char *>("/run/made/for/it"),
                    *const missing = const_cast<char *>("/run/none");
        // The first place doesn't exist and has to be made with its parents, as a file because its
        // source is one. The second source doesn't exist: setup must still succeed and leave
        // nothing at /run/none.
        const BindMount binds[] = {{source, place, true, false, false, false},
                                   {missing, missing, false, false, true, true}};
        p.bind_mounts = binds;
        p.n_bind_mounts = 2;
        TemporaryFileSystem tmpfs = {const_cast<char *>("/run/other"), const_cast<char *>("ro,size=1m")};
        p.temporary_filesystems = &tmpfs;
        p.n_temporary_filesystems = 1;
        p.private_dev = p.mount_nosuid = true;
        umask(027);
        char *error_path = nullptr;
        ASSERT_EQ(setup_namespace(&p, &error_path), 0) << (error_path ?: "");
        // umask() returns the value it replaces, which shows that setup_namespace() gave the
        // caller's 027 back.
        EXPECT_EQ(umask(0), 027u);

        EXPECT_FALSE(can_write("/run/data"));
        EXPECT_TRUE(can_write("/run/data/open"));
        EXPECT_FALSE(std::filesystem::exists("/run/data/closed/secret"));
        // The read-only mount must reach /run/data but not its parent.
        EXPECT_TRUE(can_write("/run"));
        EXPECT_TRUE(std::filesystem::is_regular_file("/run/made/for/it"));
        EXPECT_TRUE(flags_of("/run/made/for/it") & ST_RDONLY);
        EXPECT_FALSE(std::filesystem::exists(missing));
        EXPECT_TRUE(flags_of("/run/other") & ST_RDONLY);
        // The link is made relative to its own folder: from /run/new, /run/data is ../data.
        EXPECT_EQ(std::filesystem::read_symlink("/run/new/link"), "../data");
        EXPECT_FALSE(std::filesystem::exists("/dev/kmsg"));
        EXPECT_TRUE(flags_of("/run/data") & ST_NOSUID);
    });
}

TEST(NamespaceSetup, ProtectsWhatIsMountedAlready) {
    for (const bool is_old_kernel : {false, true})
        in_a_small_system([is_old_kernel] {
            // With mount_setattr() refused, the flags have to be set in another way, and the
            // outcome must be the same.
            if (is_old_kernel)
                refuse_calls({{SYS_mount_setattr, ENOSYS}});
            // The flag must be clear beforehand, or finding it later would say nothing about
            // setup_namespace().
            ASSERT_FALSE(flags_of("/dev") & ST_RDONLY);
            NamespaceParameters p = {};
            Paths read_only{"/dev"};
            p.read_only_paths = read_only;
            p.protect_kernel_tunables = true; // brings /dev and /sys along
            ASSERT_EQ(setup_namespace(&p, nullptr), 0);
            EXPECT_TRUE(flags_of("/dev") & ST_RDONLY);
            EXPECT_TRUE(flags_of("/sys") & ST_RDONLY);
            EXPECT_TRUE(flags_of("/proc/sys") & ST_RDONLY);
        });
}

TEST(NamespaceSetup, ALinkUncoversNothing) {
    in_a_small_system([] {
        std::filesystem::create_directories("/run/src/secret/key");
        std::filesystem::create_directories("/run/data/secret");
        std::filesystem::create_symlink("/run/data", "/run/z"); // comes after /run/data/secret
        NamespaceParameters p = {};
        Paths hidden{"/run/data/secret"};
        p.inaccessible_paths = hidden;
        const BindMount bind = {
            const_cast<char *>("/run/src"), const_cast<char *>("/run/z"), false, false, false, false};
        p.bind_mounts = &bind;
        p.n_bind_mounts = 1;
        ASSERT_EQ(setup_namespace(&p, nullptr), 0);
        EXPECT_TRUE(std::filesystem::exists("/run/data/secret"));
        // If the bind went through /run/z last, /run/src would cover /run/data together with the
        // mount that hides secret, and its key would show. So the link has to be resolved before
        // the order is settled: the bind on /run/data comes first, then the mount on
        // /run/data/secret.
        EXPECT_FALSE(std::filesystem::exists("/run/data/secret/key"));
    });
}

TEST(NamespaceSetup, LayersLieOverAFolder) {
    in_a_small_system([] {
        // Overlay options are split at commas and lower layers at colons, so these names only work
        // when both characters are escaped.
        for (const char *folder : {"/run/usr, :old/own", "/run/stage/0:a/one", "/run/stage/1/two"})
            std::filesystem::create_directories(folder);
        Paths layers{"/run/stage/0:a", "/run/stage/missing", "/run/stage/1"}, missing{"/run/stage/missing"};
        NamespaceParameters p = {};
        MountEntry m = {};
        m.path_const = "/run/usr, :old";
        m.mode = MOUNT_OVERLAY;
        m.overlay_layers = missing;
        // When none of the layers exists, nothing is mounted and the result is 0. Among existing
        // layers, the missing one is just left out.
        EXPECT_EQ(apply_one_mount("/", &m, &p), 0);
        m.overlay_layers = layers;
        ASSERT_EQ(apply_one_mount("/", &m, &p), 1);
        for (const char *name : {"own", "one", "two"})
            EXPECT_TRUE(std::filesystem::exists(std::string(m.path_const) + "/" + name)) << name;
        // The overlay consists of lower layers only, so there is no place for writes to go.
        EXPECT_FALSE(can_write(m.path_const));

        MountEntry extension = {};
        extension.path_const = "/run/stage/2";
        extension.source_const = "/run/no-extension";
        extension.mode = MOUNT_EXTENSION_DIRECTORY;
        // A missing source is an error for an entry of this mode, until ignore turns it into 0.
        EXPECT_EQ(apply_one_mount("/", &extension, &p), -ENOENT);
        extension.ignore = true;
        EXPECT_EQ(apply_one_mount("/", &extension, &p), 0);
    });
}

TEST(NamespaceSetup, APlanMadeByHandMeansWhatItsModesSay) {
    in_a_small_system([] {
        std::filesystem::create_directories("/run/a/b/c");
        // Parents stand before their children, as in the collected plans.
        MountEntry mounts[3] = {};
        mounts[0].path_const = "/run/a";
        mounts[0].mode = MOUNT_READ_ONLY;
        mounts[1].path_const = "/run/a/b";
        mounts[1].mode = MOUNT_READ_WRITE;
        mounts[2].path_const = "/run/a/b/c";
        mounts[2].mode = MOUNT_NOEXEC;
        MountList ml = {mounts, 3};
        const NamespaceParameters p = {};
        ASSERT_EQ(apply_mounts(&ml, "/", &p, nullptr), 1);
        EXPECT_FALSE(can_write("/run/a"));
        EXPECT_TRUE(can_write("/run/a/b"));
        struct statvfs status;
        ASSERT_EQ(statvfs("/run/a/b/c", &status), 0);
        // The nearest entry above decides: c lies below the read-write b, so it gains noexec
        // without becoming read-only like a. Adding 0u makes both sides unsigned.
        EXPECT_EQ(status.f_flag & (ST_RDONLY | ST_NOEXEC), 0u + ST_NOEXEC);
        // The array itself is on the stack, so only what the entries hold is released.
        for (MountEntry &m : ml)
            mount_entry_done(&m);
    });
}

TEST(NamespaceSetup, LinksStayInTheNewRoot) {
    const ScratchFolder root, host;
    // The link is absolute and points to a real folder of the host. Seen from inside the root it
    // means root + host.path(), and that is where the new links must go.
    std::filesystem::create_symlink(host.path(), root.path("var"));
    Paths links{"/var/lib/one", "/var/lib/two"};
    // The second round meets the links of the first and must accept them.
    for (int again = 0; again < 2; again++)
        ASSERT_EQ(create_symlinks_from_tuples(root.path().c_str(), links), 0);
    EXPECT_TRUE(std::filesystem::is_empty(host.path()));
    EXPECT_TRUE(std::filesystem::is_symlink(root.path() + host.path() + "/lib/two"));
}

TEST(NamespaceSetup, ARootDirectoryBecomesTheRoot) {
    in_a_small_system([] {
        for (const char *folder : {"/run/root/etc", "/run/root/usr/bin", "/run/propagate"})
            std::filesystem::create_directories(folder);
        NamespaceParameters p = {};
        Paths read_only{"+/etc", "/etc"};
        p.root_directory = "/run/root";
        p.read_only_paths = read_only;
        p.mount_apivfs = true;
        // Only the parent folder was made above, so setup can't count on finding the unit's own
        // one.
        p.propagate_dir = "/run/propagate/a.service";
        p.incoming_dir = "/run/incoming";
        char *error_path = nullptr;
        ASSERT_EQ(setup_namespace(&p, &error_path), 0) << (error_path ?: "");
        // From here on, paths are those of the new root: /etc is what was /run/root/etc, and
        // /run/data has gone with the old root.
        EXPECT_FALSE(can_write("/etc"));
        EXPECT_TRUE(can_write("/usr/bin"));
        EXPECT_TRUE(std::filesystem::exists("/proc/self/mountinfo"));
        EXPECT_TRUE(std::filesystem::exists("/dev/null"));
        EXPECT_FALSE(std::filesystem::exists("/run/data"));
        // In mountinfo the mount point is followed by the mount's options, so this finds
        // /run/incoming mounted read-only.
        EXPECT_THAT(text_of_file("/proc/self/mountinfo"), HasSubstr(" /run/incoming ro"));
    });
}

TEST(NamespaceSetup, NamesThePlaceThatFailed) {
    in_a_small_system([] {
        // The link points to itself, so resolving it ends in ELOOP.
        std::filesystem::create_symlink("loop", "/run/loop");
        NamespaceParameters p = {};
        Paths read_only{"/run/loop"};
        p.read_only_paths = read_only;
        char *error_path = nullptr;
        EXPECT_EQ(setup_namespace(&p, &error_path), -ELOOP);
        EXPECT_STREQ(error_path, "/run/loop");
        // The caller owns the path it is given on failure.
        free(error_path);
        // A refused unshare() comes back as -ENOANO and not as EPERM, so a caller can tell that no
        // namespace could be made from a mount that failed.
        refuse_calls({{SYS_unshare, EPERM}});
        EXPECT_EQ(setup_namespace(&p, nullptr), -ENOANO);
    });
}

} // namespace
