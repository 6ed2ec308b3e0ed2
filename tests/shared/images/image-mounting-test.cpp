// Real images on loop devices, mounted by the kernel.
#include "shared/images/dissected-images.h"

#include "basic/io/descriptor.h"
#include "basic/users/user-identity.h"
#include "tests/support/disk-image.h"
#include "tests/support/fair-time.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <linux/loop.h>
#include <sys/file.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

constexpr char RELEASE[] = "ID=small\nVERSION_ID=1\n";

namespace {

// A loop device with an image on it, whose partitions were found.
struct Attached {
    // Declared before the image, so it is destroyed after it: the device has to outlast what was
    // found on it.
    OwnedLoopDevice loop;
    OwnedDissectedImage image;

    // The default policy "*" lets any partition through. Failures are only noted, since a
    // constructor can't return a result, so a test goes on to its own checks.
    explicit Attached(const std::string &path, DissectImageFlags flags = {}, const char *policy_text = "*") {
        const OwnedVeritySettings verity;
        OwnedImagePolicy policy;
        EXPECT_EQ(image_policy_from_string(policy_text, Out(policy)), 0);
        EXPECT_GE(loop_device_make_by_path_at(AT_FDCWD, path.c_str(), -1, UINT32_MAX, LO_FLAGS_PARTSCAN,
                                              LOCK_SH, Out(loop)),
                  0);
        EXPECT_EQ(dissect_loop_device(loop.get(), &verity, nullptr, policy.get(),
                                      DISSECT_IMAGE_ADD_PARTITION_DEVICES |
                                          DISSECT_IMAGE_PIN_PARTITION_DEVICES | flags,
                                      Out(image)),
                  0);
    }
    // An empty place becomes null: the partitions are then mounted without being attached
    // anywhere, and a later call with a path puts them there. The same shift is passed for both
    // user arguments.
    int mount(const std::string &where, DissectImageFlags flags = {}, uid_t shift = UID_INVALID) {
        return dissected_image_mount(image.get(), where.empty() ? nullptr : where.c_str(), shift, shift,
                                     -EBADF, flags);
    }
};

// Asked before the isolated part begins, so that a test can be skipped as a whole.
bool may_attach() { return access("/dev/loop-control", R_OK | W_OK) == 0; }

// A path that can't be examined gives 0, which looks like a mount without flags. A check that a
// flag is missing therefore needs another one beside it which shows that the mount is there.
unsigned long flags_of(const std::string &path) {
    struct statvfs status;
    return statvfs(path.c_str(), &status) < 0 ? 0 : status.f_flag;
}

// A tree with what the tests look for: release data, an init, a host name and a machine identifier
// that is still to be set. The empty folders are places for other partitions to be mounted on.
void put_system(const ScratchFolder &scratch) {
    scratch.file("os/usr/lib/os-release", RELEASE);
    scratch.file("os/sbin/init");
    scratch.file("os/etc/hostname", "small\n");
    scratch.file("os/etc/machine-id", "uninitialized\n");
    scratch.file("os/etc/machine-info", "DEPLOYMENT=test\n");
    // No reader waits for all of it.
    std::filesystem::resize_file(scratch.file("os/etc/initrd-release"), uintmax_t{1} << 40);
    for (const char *folder : {"os/home", "os/boot", "os/var"})
        scratch.folder(folder);
}

} // namespace

TEST(ImageMounting, PutsPartitionsWhereTheyBelong) {
    if (!may_attach())
        GTEST_SKIP() << "no right to loop devices";
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", "/tmp"}}, [] {
        const ScratchFolder scratch;
        put_system(scratch);
        scratch.file("home/user/file");
        const DiskImage disk({{.type = "root", .folder = scratch.path("os")},
                              {.type = "home", .folder = scratch.path("home"), .attributes = "GUID:60"},
                              {.type = "xbootldr", .file_system = "ext4"}});
        ASSERT_TRUE(disk) << disk.problem();
        Attached attached(disk.path());
        const std::string where = scratch.folder("mounted");
        // The check for a system passes thanks to the os-release file in the tree.
        ASSERT_EQ(attached.mount(where, DISSECT_IMAGE_VALIDATE_OS | DISSECT_IMAGE_FSCK), 0);
        EXPECT_EQ(text_of_file(where + "/etc/hostname"), "small\n");
        EXPECT_TRUE(std::filesystem::exists(where + "/home/user/file"));
        // Attribute bit 60 of the home partition arrives as a read-only mount, while the root
        // beside it stays writable.
        EXPECT_TRUE(flags_of(where + "/home") & ST_RDONLY);
        EXPECT_FALSE(flags_of(where) & ST_RDONLY);
        // All three flags have to be set, so the masked value is compared as a whole instead of
        // being tested for any of them.
        EXPECT_EQ(flags_of(where + "/boot") & (ST_NOSUID | ST_NOEXEC | ST_NODEV),
                  ST_NOSUID | ST_NOEXEC | ST_NODEV);

        // Mounts without a place are put there later.
        Attached again(disk.path());
        ASSERT_EQ(again.mount(""), 0);
        // The mount exists by now, but it is held by this descriptor alone.
        EXPECT_GE(again.image->partitions[PARTITION_ROOT].fsmount_fd, 0);
        const std::string second = scratch.path("second");
        ASSERT_EQ(again.mount(second, DISSECT_IMAGE_MKDIR), 0);
        EXPECT_TRUE(std::filesystem::exists(second + "/home/user/file"));
        // Other partitions are mounted below the root, so an ordinary unmount would find it busy.
        // The folder itself stays and is used again below.
        umount2(where.c_str(), MNT_DETACH);
        umount2(second.c_str(), MNT_DETACH);

        // Where nobody can write to the image, it is mounted all the same.
        ASSERT_EQ(mount("/tmp", "/tmp", nullptr, MS_BIND, nullptr), 0);
        // A bind mount ignores the read-only flag when it is made, hence the second call, which
        // changes the new mount.
        ASSERT_EQ(mount(nullptr, "/tmp", nullptr, MS_BIND | MS_REMOUNT | MS_RDONLY, nullptr), 0);
        Attached kept(disk.path());
        // Checking and growing would both write to the device. Where that is impossible they must
        // not make the mount fail.
        EXPECT_EQ(kept.mount(where, DISSECT_IMAGE_FSCK | DISSECT_IMAGE_GROWFS), 0);
        EXPECT_TRUE(flags_of(where) & ST_RDONLY);
        umount2("/tmp", MNT_DETACH);
    });
}

TEST(ImageMounting, SharesTheFileSystemOfAnImage) {
    if (!may_attach())
        GTEST_SKIP() << "no right to loop devices";
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", "/tmp"}}, [] {
        const ScratchFolder scratch;
        const DiskImage disk({{.type = "root"}});
        ASSERT_TRUE(disk) << disk.problem();
        const std::string reader = scratch.folder("reader"), writer = scratch.folder("writer");
        // The options field isn't const, hence the cast.
        MountOptions read_only = {.partition_designator = PARTITION_ROOT,
                                  .options = const_cast<char *>("ro")};
        const auto mount = [&](const std::string &where, const MountOptions *options) {
            EXPECT_EQ(verity_dissect_and_mount(-EBADF, disk.path().c_str(), where.c_str(), options, nullptr,
                                               nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
                      0);
        };
        // Both orders have to work: a reader joining a writer and a writer joining a reader.
        for (const bool writer_comes_first : {true, false}) {
            if (writer_comes_first)
                mount(writer, nullptr);
            mount(reader, &read_only);
            if (!writer_comes_first)
                mount(writer, nullptr);
            // What was written in the first round is still on the disk in the second, so each
            // round needs a file name of its own.
            const std::string name = writer_comes_first ? "/first" : "/second";
            // The stream is destroyed at the end of the statement, which writes the word out
            // before the next line looks for it.
            std::ofstream(writer + name) << "word";
            // The word can appear at once only because both places show the same file system. Two
            // separate ones on the same data would each keep their own view.
            EXPECT_EQ(text_of_file(reader + name), "word");
            EXPECT_TRUE(flags_of(reader) & ST_RDONLY);
            umount2(reader.c_str(), 0);
            umount2(writer.c_str(), 0);
        }

        // Who only reads leaves the journal to those who write: what is written without it is lost when the
        // old one is played back.
        const DiskImage other({{.type = "root", .file_system = "btrfs", .megabytes = 128}});
        for (const DiskImage *image : {&disk, &other}) {
            ASSERT_TRUE(*image) << image->problem();
            // Two devices for the same image, as two independent programs would have them. The
            // reader comes first, when no writer is in sight yet.
            Attached first(image->path()), second(image->path());
            EXPECT_EQ(first.mount(reader, DISSECT_IMAGE_MOUNT_READ_ONLY), 0);
            EXPECT_EQ(second.mount(writer), 0);
            // The list has the mounts of this namespace, so it covers the reader and the writer at
            // once.
            EXPECT_EQ(text_of_file("/proc/self/mountinfo").find("norecovery"), std::string::npos);
            umount2(reader.c_str(), 0);
            umount2(writer.c_str(), 0);
        }

        // So nobody writes beside those that left out a journal which is still to be played back.
        mount(writer, nullptr);
        // Brings the written data into the journal while the file system stays mounted. The
        // descriptor is closed at the end of the statement, as an open one would keep the unmount
        // below from working.
        EXPECT_EQ(syncfs(OwnedFd(open(writer.c_str(), O_RDONLY | O_CLOEXEC)).get()), 0);
        const std::string path = scratch.path("cut.raw");
        // Copied before the unmount, so the copy looks like a disk after a power cut, with a
        // journal that is still to be played back.
        std::filesystem::copy_file(disk.path(), path);
        umount2(writer.c_str(), 0);
        Attached cut(path);
        ASSERT_EQ(cut.mount(reader, DISSECT_IMAGE_MOUNT_READ_ONLY), 0);
        // The reader sees the state without the journal. Playing it back now would change the data
        // underneath, so the writer is turned away until the reader is gone; then the same call
        // succeeds.
        EXPECT_EQ(cut.mount(writer), -EBUSY);
        umount2(reader.c_str(), 0);
        EXPECT_EQ(cut.mount(writer), 0);
        umount2(writer.c_str(), 0);
    });
}

// His device could write, but there is nothing to write to.
TEST(ImageMounting, LetsOthersLookIntoAnImageThatIsOnlyRead) {
    if (!may_attach())
        GTEST_SKIP() << "no right to loop devices";
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", "/tmp"}}, [] {
        const ScratchFolder scratch;
        scratch.file("os/hostname", "small\n");
        const DiskImage disk({{.type = "root", .file_system = "squashfs", .folder = scratch.path("os")}});
        ASSERT_TRUE(disk) << disk.problem();
        // Opened for writing, so that the device below can write too.
        const OwnedFd file(open(disk.path().c_str(), O_RDWR | O_CLOEXEC));
        OwnedLoopDevice part;
        // The device starts 1 MB into the file, where the first partition begins, and so covers
        // the same data that is mounted next. It stays attached throughout.
        ASSERT_EQ(loop_device_make(file.get(), O_RDWR, 1 << 20, 0, 0, 0, LOCK_UN, Out(part)), 0);
        const std::string where = scratch.folder("mounted");
        // The time limit shows that the call doesn't wait for the other device to go away. It asks
        // for no read-only mount either; squashfs can't be written in any case.
        EXPECT_LT(seconds_of([&] {
                      EXPECT_EQ(verity_dissect_and_mount(-EBADF, disk.path().c_str(), where.c_str(), nullptr,
                                                         nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                                         nullptr),
                                0);
                  }),
                  2)
            << "nor to wait for";
        EXPECT_EQ(text_of_file(where + "/hostname"), "small\n");
        umount2(where.c_str(), 0);
    });
}

TEST(ImageMounting, RefusesWhatDoesntFit) {
    if (!may_attach())
        GTEST_SKIP() << "no right to loop devices";
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", "/tmp"}}, [] {
        const ScratchFolder scratch;
        scratch.file("usr/lib/os-release", RELEASE);
        const std::string where = scratch.folder("mounted");
        // One disk has just a /usr partition, the other a root with an empty file system.
        const DiskImage disk({{.type = "usr", .folder = scratch.path("usr")}}), other({{.type = "root"}});
        ASSERT_TRUE(disk && other) << disk.problem() << other.problem();
        Attached usr(disk.path()), root(other.path());
        EXPECT_EQ(usr.mount(where), -ENXIO);
        // A /usr alone needs an empty root made for it, and that isn't supported without a place
        // to put it. With a place the same flags work.
        EXPECT_EQ(usr.mount("", DISSECT_IMAGE_USR_NO_ROOT | DISSECT_IMAGE_VALIDATE_OS), -EOPNOTSUPP);
        EXPECT_EQ(usr.mount(where, DISSECT_IMAGE_USR_NO_ROOT | DISSECT_IMAGE_VALIDATE_OS), 0);
        EXPECT_EQ(text_of_file(where + "/usr/lib/os-release"), RELEASE);
        struct stat empty_root;
        ASSERT_EQ(stat(where.c_str(), &empty_root), 0);
        // The root that was made for it has to be open to ordinary users, whatever the umask or
        // the defaults for temporary file systems are.
        EXPECT_EQ(empty_root.st_mode & 07777, 0755u);
        umount2(where.c_str(), MNT_DETACH);

        // The root can be mounted but contains no system. To find that out it may have been
        // mounted already, hence the unmount after a refusal.
        EXPECT_EQ(root.mount(where, DISSECT_IMAGE_VALIDATE_OS), -ENOMEDIUM);
        umount2(where.c_str(), MNT_DETACH);
        // The list replaces the types that are usually accepted, and ext4 isn't on it. The
        // variable is removed afterwards so that the following refusals have a cause of their own.
        setenv("CORVANE_DISSECT_FILE_SYSTEMS", "btrfs:xfs", 1);
        EXPECT_EQ(root.mount(where), -EIDRM);
        unsetenv("CORVANE_DISSECT_FILE_SYSTEMS");
        // The field owns its string, so the old one is freed before a new one takes its place. The
        // partition now passes for an encrypted one that nobody has opened.
        free(root.image->partitions[PARTITION_ROOT].fstype);
        root.image->partitions[PARTITION_ROOT].fstype = strdup("crypto_LUKS");
        EXPECT_EQ(root.mount(where), -EUNATCH);
        EXPECT_EQ(dissected_image_acquire_metadata(root.image.get(), {}), -EUNATCH);
    });
}

// They were let in for the hashes that should protect them.
TEST(ImageMounting, HoldsPartitionsToThePolicy) {
    if (!may_attach())
        GTEST_SKIP() << "no right to loop devices";
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", "/tmp"}}, [] {
        const ScratchFolder scratch;
        const std::string where = scratch.folder("mounted");
        // The hash partition is empty. Its presence is enough for the dissection to admit the root
        // under "root=verity".
        const DiskImage disk({{.type = "root"}, {.type = "root-verity", .file_system = "", .megabytes = 1}});
        ASSERT_TRUE(disk) << disk.problem();
        // No root hash was given, so nothing protects the root when it comes to mounting, and the
        // policy has to be applied again. The second policy also permits an unprotected root.
        EXPECT_EQ(Attached(disk.path(), {}, "root=verity").mount(where), -ERFKILL);
        // The Attached lives until the end of the statement, so the device is given up while the
        // mount still uses it.
        EXPECT_EQ(Attached(disk.path(), {}, "root=verity+unprotected").mount(where), 0);
        umount2(where.c_str(), MNT_DETACH);
    });
}

// A read-only ext4 leaves its journal alone, while squashfs has none to leave. Discarding is asked
// for in the third and fourth row too but doesn't appear, as it depends on the type, and the
// fourth has no known one.
TEST(ImageMounting, PicksOptionsByPartitionAndType) {
    const struct {
        PartitionDesignator designator;
        const char *fstype;
        bool rw, discard;
        const char *options;
    } cases[] = {
        {PARTITION_ROOT, "ext4", true, true, "discard,rw,nodev,suid,exec"},
        {PARTITION_ROOT, "ext4", false, false, "norecovery,ro,nodev,suid,exec"},
        {PARTITION_ROOT, "squashfs", false, true, "ro,nodev,suid,exec"},
        {PARTITION_TMP, nullptr, true, true, "rw,nodev,nosuid,exec"},
        {PARTITION_ESP, "vfat", true, false, "umask=0077,rw,nodev,nosuid,noexec"},
    };
    for (const auto &c : cases) {
        OwnedString options;
        ASSERT_EQ(
            partition_pick_mount_options(c.designator, c.fstype, c.rw, c.discard, Out(options), nullptr), 0);
        const std::string text = options.get();
        // The option nosymfollow may or may not be there, so the text is cut off before it. Where
        // it is missing, find gives npos and substr keeps everything.
        EXPECT_EQ(text.substr(0, text.find(",nosymfollow")), c.options);
    }
}

TEST(ImageMounting, ReadsWhatTheImageSaysOfItself) {
    if (!may_attach())
        GTEST_SKIP() << "no right to loop devices";
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", "/tmp"}}, [] {
        const ScratchFolder scratch;
        put_system(scratch);
        const DiskImage disk({{.type = "root", .folder = scratch.path("os")}});
        ASSERT_TRUE(disk) << disk.problem();
        Attached attached(disk.path());
        ASSERT_EQ(dissected_image_acquire_metadata(attached.image.get(), DISSECT_IMAGE_VALIDATE_OS), 0);
        const DissectedImage *m = attached.image.get();
        EXPECT_STREQ(m->hostname, "small");
        // "uninitialized" is a valid content of the file and stands for no identifier yet, so the
        // result is zero and not an error.
        EXPECT_TRUE(m->machine_id.qwords[0] == 0 && m->machine_id.qwords[1] == 0);
        // Names and values alternate: 0 is "DEPLOYMENT", 1 its value.
        EXPECT_STREQ(m->machine_info[1], "test");
        EXPECT_STREQ(m->os_release[0], "ID");
        EXPECT_FALSE(m->sysext_release);
        // An empty file at /sbin/init is enough for this.
        EXPECT_EQ(m->has_init_system, 1);
        EXPECT_EQ(scratch.names("os").find("dissect-"), std::string::npos);
    });
}

TEST(ImageMounting, MountsExtensionsForThisSystemOnly) {
    if (!may_attach())
        GTEST_SKIP() << "no right to loop devices";
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", "/tmp"}}, [] {
        const ScratchFolder scratch;
        scratch.file("tree/usr/lib/extension-release.d/extension-release.tool", RELEASE);
        // The image is called tool.raw to go with the suffix of the release file in it. The folder
        // for the mount isn't made here; the call has to do that.
        const std::string image = scratch.path("tool.raw"), where = scratch.path("mounted");
        if (system(("mksquashfs " + scratch.path("tree") + " " + image + " >/dev/null 2>&1").c_str()) != 0)
            GTEST_SKIP() << "mksquashfs is missing";
        // Host is the ID of the system that the extension would be added to, and "1" its version.
        // Both are compared with the release file in the image.
        const auto mount = [&](const char *host, DissectedImage **ret) {
            return verity_dissect_and_mount(-EBADF, image.c_str(), where.c_str(), nullptr,
                                            &image_policy_sysext, host, "1", nullptr, nullptr, nullptr, ret);
        };
        // The extension says "ID=small", so a system called "large" must not get it.
        EXPECT_EQ(mount("large", nullptr), -ESTALE);
        OwnedDissectedImage found;
        ASSERT_EQ(mount("small", Out(found)), 0);
        EXPECT_TRUE(found->single_file_system);
        found.reset(); // the mount stays without it
        EXPECT_TRUE(std::filesystem::exists(where + "/usr/lib/extension-release.d/extension-release.tool"));
        umount2(where.c_str(), MNT_DETACH);
    });
}

TEST(ImageMounting, CopiesNoImagesOnLiveSystems) {
    if (!may_attach())
        GTEST_SKIP() << "no right to loop devices";
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", "/tmp"}}, [] {
        const ScratchFolder scratch;
        scratch.file("tree/word", "word");
        const std::string lower = scratch.folder("lower"), upper = scratch.folder("upper"),
                          live = scratch.folder("live"), where = scratch.folder("mounted"),
                          options = "lowerdir=" + lower + ",upperdir=" + upper +
                                    ",workdir=" + scratch.folder("work");
        // One image with a partition table, and below a bare file system, because the two are
        // opened in different ways.
        const DiskImage disk({{.type = "root", .file_system = "squashfs", .folder = scratch.path("tree")}});
        if (!disk)
            GTEST_SKIP() << disk.problem();
        // Both images go into the lower folder before the overlay is mounted, as changing a lower
        // folder under a mounted overlay has undefined results.
        std::filesystem::copy_file(disk.path(), lower + "/disk.raw");
        ASSERT_EQ(
            system(
                ("mksquashfs " + scratch.path("tree") + " " + lower + "/bare.raw >/dev/null 2>&1").c_str()),
            0);
        ASSERT_EQ(mount("overlay", live.c_str(), "overlay", 0, options.c_str()), 0);
        for (const char *name : {"/disk.raw", "/bare.raw"}) {
            EXPECT_EQ(verity_dissect_and_mount(-EBADF, (live + name).c_str(), where.c_str(), nullptr, nullptr,
                                               nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
                      0);
            EXPECT_EQ(text_of_file(where + "/word"), "word");
            umount2(where.c_str(), 0);
        }
        // Opening a file of the lower folder for writing makes the overlay copy the whole file
        // into the upper one. On a live system that would fill the memory, so nothing may have
        // arrived there.
        EXPECT_TRUE(std::filesystem::is_empty(upper));
        umount2(live.c_str(), MNT_DETACH);
    });
}

TEST(ImageMounting, FindsWhatLiesInAnExtendedPartition) {
    if (!may_attach())
        GTEST_SKIP() << "no right to loop devices";
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", "/tmp"}}, [] {
        const ScratchFolder scratch;
        // The numbers are sectors of 512 bytes. The first partition is an ordinary one without a
        // file system; the second, of type 5, is a container, and the third lies inside it because
        // it starts at 6144, beyond 4096.
        const std::string image = scratch.file("disk.raw"),
                          table = scratch.file("table", "label: dos\n"
                                                        "start=2048, size=2048\n"
                                                        "start=4096, type=5\n"
                                                        "start=6144, bootable\n");
        std::filesystem::resize_file(image, 16 << 20);
        // The file system goes straight to the place of the inner partition: 6144 * 512 is 3 MB
        // into the file. With 12 MB it ends at 15 MB, within the image's 16.
        const std::string make = "sfdisk " + image + " < " + table +
                                 " >/dev/null && mkfs.ext4 -q -E offset=" + std::to_string(6144 * 512) + " " +
                                 image + " 12M 2>/dev/null";
        if (system(make.c_str()) != 0)
            GTEST_SKIP() << "sfdisk or mkfs.ext4 is missing";
        Attached attached(image, DISSECT_IMAGE_GENERIC_ROOT);
        const std::string where = scratch.folder("mounted");
        EXPECT_EQ(attached.mount(where), 0);
        // mkfs.ext4 makes this folder, so finding it shows that the inner partition was mounted.
        EXPECT_TRUE(std::filesystem::exists(where + "/lost+found"));
        umount2(where.c_str(), 0);
    });
}

// Others wait for the loop devices meanwhile.
TEST(ImageMounting, FailsAtOnceWhenAPartitionHasNoPlace) {
    if (!may_attach())
        GTEST_SKIP() << "no right to loop devices";
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", "/tmp"}}, [] {
        const ScratchFolder scratch;
        // The root is empty and read-only, so there is no /home to mount the second partition on,
        // and none can be made.
        const DiskImage disk({{.type = "root", .attributes = "GUID:60"}, {.type = "home"}});
        ASSERT_TRUE(disk) << disk.problem();
        const std::string where = scratch.path("mounted");
        const auto seconds_to_fail = [&] {
            const time_t begin = time(nullptr);
            EXPECT_EQ(verity_dissect_and_mount(-EBADF, disk.path().c_str(), where.c_str(), nullptr, nullptr,
                                               nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
                      -ENOENT);
            // The root was mounted before the home partition failed, and may still be there.
            umount2(where.c_str(), MNT_DETACH);
            // Whole seconds, so the difference can be off by nearly one. The limit of 5 leaves
            // room for that.
            return time(nullptr) - begin;
        };
        // Once may be slow on a busy machine.
        EXPECT_TRUE(seconds_to_fail() < 5 || seconds_to_fail() < 5 || seconds_to_fail() < 5);
    });
}
