// Finding devices, who they are, and what is above and below them.
#include "libcorvane/cv-device/device-record.h"
#include "tests/libcorvane/cv-device/device-texts.h"
#include "tests/support/device-tree.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/open-descriptors.h"

#include <filesystem>
#include <sys/sysmacros.h>

namespace {

// Builds small device trees, looks devices up in them and compares what each record reports with
// an expected text or errno. Apart from the walk over the machine's own /sys, the tests run inside
// run_with_devices, where make_device lays out a device before it is looked up. The lookups hand
// back an OwnedDevice, from which the getters then read. Expected failures are written as text
// such as "-ENOENT", so one column can hold either a value or an error.
TEST(Device, Identity) {
    run_with_devices([] {
        // The blank line and "junk" hold no key and value and are skipped, while "EMPTY=" is kept
        // with an empty value. DEVMODE=010000 is octal for 4096, above the largest mode 07777, and
        // is missing from the expected properties. LOST=1 has no newline at its end and is dropped
        // as well. MAJOR and MINOR stand first in this text but last in the expected list.
        make_device("/devices/a/sda",
                    {.subsystem = "block",
                     .uevent = "MAJOR=8\nMINOR=1\n\nDEVNAME=sda\njunk\nEMPTY=\nDEVMODE=010000\n"
                               "DEVTYPE=disk\nDISKSEQ=7\nLOST=1",
                     .driver = "/bus/scsi/drivers/sd"});
        // The "!" in a folder name is read as "/", so the sysname is "card0/pcm". Major 0 means no
        // device number, whatever the minor says, and a negative interface index counts as none.
        make_device("/devices/a/card0!pcm", {.uevent = "MAJOR=0\nMINOR=4\nIFINDEX=-3\n"});
        // A name of digits alone has no number part: "123" gives -ENOENT, where "loop7" gives "7".
        // The index 3 can be read, yet the property list stays empty, as it does for the other
        // devices here without a subsystem.
        make_device("/devices/a/123", {.uevent = "DEVMODE=0660\nIFINDEX=3\n"});
        make_device("/devices/loop7");
        // No subsystem link is made here: "module" must follow from the place in /sys alone, just
        // as "drivers" and "subsystem" do for the driver and class folders in the last rows.
        std::filesystem::create_directories("/sys/module/ext4");
        const struct {
            const char *syspath, *sysname, *sysnum, *subsystem, *driver, *devname, *devtype;
            int diskseq, ifindex;
            const char *properties;
        } cases[] = {
            {"/sys/devices/a/sda", "sda", "-ENOENT", "block", "sd", "/dev/sda", "disk", 7, -ENOENT,
             "DEVPATH=/devices/a/sda SUBSYSTEM=block DRIVER=sd DEVNAME=/dev/sda EMPTY= DEVTYPE=disk "
             "DISKSEQ=7 "
             "MAJOR=8 MINOR=1"},
            {"/sys/devices/a/card0!pcm", "card0/pcm", "-ENOENT", "-ENOENT", "-ENOENT", "-ENOENT", "-ENOENT",
             -ENOENT, -ENOENT, ""},
            {"/sys/devices/a/123", "123", "-ENOENT", "-ENOENT", "-ENOENT", "-ENOENT", "-ENOENT", -ENOENT, 3,
             ""},
            {"/sys/devices/loop7", "loop7", "7", "-ENOENT", "-ENOENT", "-ENOENT", "-ENOENT", -ENOENT, -ENOENT,
             ""},
            {"/sys/module/ext4", "ext4", "4", "module", "-ENOENT", "-ENOENT", "-ENOENT", -ENOENT, -ENOENT,
             "DEVPATH=/module/ext4 SUBSYSTEM=module"},
            {"/sys/bus/scsi/drivers/sd", "sd", "-ENOENT", "drivers", "-ENOENT", "-ENOENT", "-ENOENT", -ENOENT,
             -ENOENT, "DEVPATH=/bus/scsi/drivers/sd SUBSYSTEM=drivers"},
            {"/sys/class/block", "block", "-ENOENT", "subsystem", "-ENOENT", "-ENOENT", "-ENOENT", -ENOENT,
             -ENOENT, "DEVPATH=/class/block SUBSYSTEM=subsystem"},
        };
        for (const auto &c : cases) {
            SCOPED_TRACE(c.syspath);
            const OwnedDevice device = device_at(c.syspath);
            EXPECT_EQ(ask(cv_device_get_sysname, device), c.sysname);
            EXPECT_EQ(ask(cv_device_get_sysnum, device), c.sysnum);
            EXPECT_EQ(ask(cv_device_get_subsystem, device), c.subsystem);
            EXPECT_EQ(ask(cv_device_get_driver, device), c.driver);
            EXPECT_EQ(ask(cv_device_get_devname, device), c.devname);
            EXPECT_EQ(ask(cv_device_get_devtype, device), c.devtype);
            uint64_t diskseq = 0;
            int r = cv_device_get_diskseq(device.get(), &diskseq), ifindex = 0;
            // Error and value share one column: a failed call is compared by its errno, a
            // successful one by the number it stored, such as 7 for DISKSEQ=7.
            EXPECT_EQ(r < 0 ? r : static_cast<int>(diskseq), c.diskseq);
            r = cv_device_get_ifindex(device.get(), &ifindex);
            EXPECT_EQ(r < 0 ? r : ifindex, c.ifindex);
            EXPECT_EQ(properties(device), c.properties);
        }
        dev_t devnum;
        EXPECT_EQ(cv_device_get_devnum(device_at("/sys/devices/a/sda").get(), &devnum), 0);
        EXPECT_EQ(devnum, makedev(8, 1));
        EXPECT_EQ(cv_device_get_devnum(device_at("/sys/devices/a/card0!pcm").get(), &devnum), -ENOENT);
        const OwnedDevice device = device_at("/sys/devices/a/123");
        // The mode is filled in from the uevent file, so that has to be read before the field is
        // looked at. The text 0660 is taken as octal.
        EXPECT_EQ(device_read_uevent_file(device.get()), 0);
        EXPECT_EQ(device->devmode, static_cast<mode_t>(0660));
    });
}

TEST(Device, FoundByPathsNumbersAndNames) {
    run_with_devices([] {
        make_device("/devices/a/sda", {.subsystem = "block", .uevent = "MAJOR=8\nMINOR=0\n"});
        // Has a device number but no subsystem, so its node can't be told to be a block or a
        // character one. Opening by /dev/block/8:1 therefore ends in -ENXIO.
        make_device("/devices/a/lone", {.uevent = "MAJOR=8\nMINOR=1\n"});
        make_device("/devices/a/mem", {.subsystem = "mem", .uevent = "MAJOR=1\nMINOR=3\n"});
        make_device("/devices/a/card0!pcm", {.subsystem = "sound"});
        // Creates "file" as a plain folder on the way to x. It has no uevent file of its own, so
        // looking it up must give -ENODEV although the folder exists.
        make_device("/devices/a/file/attributes/x");
        make_device("/devices/a/lo", {.subsystem = "net", .uevent = "IFINDEX=1\n"});
        std::filesystem::create_directories("/sys/dev/block");
        std::filesystem::create_directories("/sys/dev/char");
        std::filesystem::create_directories("/sys/bus/pci/drivers/e1000e");
        std::filesystem::create_symlink("/sys/devices/a/sda", "/sys/dev/block/8:0");
        std::filesystem::create_symlink("/sys/devices/a/lone", "/sys/dev/block/8:1");
        // This link disagrees with its target, whose uevent file says 8:0. A lookup by 8:2 has to
        // notice that and return -ENXIO instead of handing out sda.
        std::filesystem::create_symlink("/sys/devices/a/sda", "/sys/dev/block/8:2");
        std::filesystem::create_symlink("/sys/devices/a/mem", "/sys/dev/char/1:3");
        // Lies outside /sys but leads into it. cv_device_new_from_path follows it to sda, while
        // cv_device_new_from_syspath refuses it with -EINVAL.
        std::filesystem::create_symlink("/sys/devices/a/sda", "/run/disk");

        // The lambdas returned here and below keep bare pointers, which is enough because the
        // table passes string literals.
        const auto by_path = [](const char *path) {
            return [path](cv_device **ret) { return cv_device_new_from_path(ret, path); };
        };
        const auto by_syspath = [](const char *path) {
            return [path](cv_device **ret) { return cv_device_new_from_syspath(ret, path); };
        };
        const auto by_id = [](const char *id) {
            return [id](cv_device **ret) { return cv_device_new_from_device_id(ret, id); };
        };
        const auto by_ifname = [](const char *name) {
            return [name](cv_device **ret) { return cv_device_new_from_ifname(ret, name); };
        };
        const auto by_name = [](const char *subsystem, const char *name) {
            return
                [=](cv_device **ret) { return cv_device_new_from_subsystem_sysname(ret, subsystem, name); };
        };
        // Device ids start with a letter for their kind: "b8:0" and "c1:3" are node numbers, "n1"
        // is an interface index, and "+sound:card0!pcm" is subsystem and name. Driver ids have one
        // more part, the bus, as in "+drivers:pci:e1000e". Zero is treated differently by kind:
        // "b0:0" gives -ENODEV but "n0" gives -EINVAL. A slash in a name is turned into "!", yet a
        // name that climbs out with ".." is refused.
        const struct {
            const char *what;
            std::function<int(cv_device **ret)> find;
            const char *syspath;
        } cases[] = {
            {"path", by_syspath("/sys//devices/./a/sda/"), "/sys/devices/a/sda"},
            {"link", by_syspath("/sys/class/block/sda"), "/sys/devices/a/sda"},
            {"link from outside", by_path("/run/disk"), "/sys/devices/a/sda"},
            {"link from outside, strictly", by_syspath("/run/disk"), "-EINVAL"},
            {"/sys", by_syspath("/sys"), "-EINVAL"},
            {"/sys, less strictly", by_path("/sys"), "-ENODEV"},
            {"another folder", by_path("/run"), "-ENODEV"},
            {"missing", by_syspath("/sys/devices/b"), "-ENODEV"},
            {"no device", by_syspath("/sys/devices/a/file"), "-ENODEV"},
            {"an attribute", by_syspath("/sys/devices/a/sda/uevent"), "-ENODEV"},
            {"/dev", by_path("/dev"), "-EINVAL"},
            {"node", by_path("/dev/null"), "/sys/devices/a/mem"},
            {"node by number", by_path("/dev/block/8:0"), "/sys/devices/a/sda"},
            {"missing node", by_path("/dev/no-such-node"), "-ENODEV"},
            {"not a node", by_path("/dev/fd"), "-ENOTTY"},
            {"without subsystem", by_path("/dev/block/8:1"), "-ENXIO"},
            {"another number", by_path("/dev/block/8:2"), "-ENXIO"},
            {"block id", by_id("b8:0"), "/sys/devices/a/sda"},
            {"character id", by_id("c1:3"), "/sys/devices/a/mem"},
            {"unknown id", by_id("c1:4"), "-ENODEV"},
            {"no number", by_id("b0:0"), "-ENODEV"},
            {"name id", by_id("+sound:card0!pcm"), "/sys/devices/a/card0!pcm"},
            {"driver id", by_id("+drivers:pci:e1000e"), "/sys/bus/pci/drivers/e1000e"},
            {"odd id", by_id("+sound"), "-EINVAL"},
            {"odd kind of id", by_id("x8:0"), "-EINVAL"},
            {"interface id", by_id("n1"), "/sys/devices/a/lo"},
            {"interface", by_ifname("lo"), "/sys/devices/a/lo"},
            {"interface by number", by_ifname("1"), "/sys/devices/a/lo"},
            {"interface 0", by_id("n0"), "-EINVAL"},
            {"name with slash", by_name("sound", "card0/pcm"), "/sys/devices/a/card0!pcm"},
            {"all drivers", by_name("drivers", "pci:drivers"), "/sys/bus/pci/drivers"},
            {"class", by_name("subsystem", "sound"), "/sys/class/sound"},
            {"unknown name", by_name("sound", "card1"), "-ENODEV"},
            {"way out", by_name("sound", "../block/sda"), "-EINVAL"},
        };
        for (const auto &c : cases) {
            OwnedDevice device;
            const int r = c.find(Out(device));
            // On failure the record is empty, so the syspath is asked for only when the lookup
            // worked.
            EXPECT_EQ(r < 0 ? text_or_error(r, nullptr) : ask(cv_device_get_syspath, device), c.syspath)
                << c.what;
        }
        unsetenv("CORVANE_DEVICE_VERIFY_SYSFS"); // this /sys isn't the kernel's
        OwnedDevice device;
        // The first row of the table found this very path. Once the variable is gone, the check of
        // the file system applies and the same lookup fails. This has to stay last, because the
        // variable isn't set again.
        EXPECT_EQ(cv_device_new_from_syspath(Out(device), "/sys/devices/a/sda"), -ENODEV);
    });
}

TEST(Device, ParentsAndChildren) {
    run_with_devices([] {
        make_device("/devices/pci0", {.subsystem = "pci"});
        make_device("/devices/pci0/usb1", {.subsystem = "usb", .uevent = "DEVTYPE=usb_device\n"});
        // The "port" folder in between is no device, so the search upwards from if0 has to step
        // over it to reach usb1.
        make_device("/devices/pci0/usb1/port/if0", {.subsystem = "usb", .uevent = "DEVTYPE=usb_interface\n"});
        const OwnedDevice interface = device_at("/sys/devices/pci0/usb1/port/if0"),
                          root = device_at("/sys/devices/pci0");
        // The parent pointer is left unset on failure and must not be read then. The test doesn't
        // release it, unlike the devices it holds in OwnedDevice.
        const auto above = [&](const char *subsystem, const char *devtype) -> std::string {
            cv_device *parent;
            const int r =
                cv_device_get_parent_with_subsystem_devtype(interface.get(), subsystem, devtype, &parent);
            return text_or_error(r, r < 0 ? nullptr : parent->devpath);
        };
        EXPECT_EQ(above("usb", nullptr), "/devices/pci0/usb1");
        // The interface itself has this type, but the search starts above it, and usb1 is a
        // usb_device.
        EXPECT_EQ(above("usb", "usb_interface"), "-ENOENT");
        EXPECT_EQ(above("pci", nullptr), "/devices/pci0");
        // The result pointer may be null when only the answer matters.
        EXPECT_EQ(cv_device_get_parent(root.get(), nullptr), -ENOENT);
        make_device("/devices"); // too late: the answer stands
        EXPECT_EQ(cv_device_get_parent(root.get(), nullptr), -ENOENT);

        // A set makes the comparison independent of the order in which children turn up. The
        // suffix is the path below the parent, so the "subsystem" link appears under its own name
        // with the devpath of its target. The interface below usb1 isn't among this device's
        // children.
        std::set<std::string> children;
        const char *suffix;
        for (cv_device *child = cv_device_get_child_first(root.get(), &suffix); child;
             child = cv_device_get_child_next(root.get(), &suffix))
            children.insert(std::string(suffix) + " " + child->devpath);
        EXPECT_EQ(children, (std::set<std::string>{"subsystem /class/pci", "usb1 /devices/pci0/usb1"}));
        OwnedDevice child;
        // Doubled slashes are tolerated, but ".." is refused even where, as in "../pci0", it would
        // lead back to the same device.
        EXPECT_EQ(cv_device_new_child(Out(child), root.get(), "usb1//port/if0"), 0);
        EXPECT_EQ(cv_device_new_child(Out(child), root.get(), "../pci0"), -EINVAL);
    });
}

// Every device of this machine can be found again by what it says about itself.
TEST(Device, ThisMachine) {
    // Taken before any lookup, so that the comparison at the end shows descriptors the library
    // left open. Unlike its neighbours, this test reads the real /sys.
    const auto before = open_descriptors();
    size_t count = 0;
    for (const char *kind : {"block", "char"}) {
        // With an error code the iterator doesn't throw when the folder is missing; the loop then
        // has nothing to visit.
        std::error_code error;
        for (const auto &entry :
             std::filesystem::directory_iterator(std::string("/sys/dev/") + kind, error)) {
            OwnedDevice device, again;
            if (cv_device_new_from_path(Out(device), entry.path().c_str()) == -ENODEV)
                continue; // gone meanwhile
            SCOPED_TRACE(entry.path());
            dev_t devnum = 0;
            EXPECT_EQ(cv_device_get_devnum(device.get(), &devnum), 0);
            // The first letter of the folder name, "b" or "c", tells block from character devices.
            // It is needed because the same number can exist as both.
            EXPECT_EQ(cv_device_new_from_devnum(Out(again), kind[0], devnum), 0);
            EXPECT_EQ(ask(cv_device_get_syspath, again), ask(cv_device_get_syspath, device));
            EXPECT_EQ(cv_device_new_from_subsystem_sysname(Out(again),
                                                           ask(cv_device_get_subsystem, device).c_str(),
                                                           ask(cv_device_get_sysname, device).c_str()),
                      0);
            EXPECT_EQ(ask(cv_device_get_syspath, again), ask(cv_device_get_syspath, device));
            count++;
        }
    }
    // Without this the test would pass having checked nothing, for example in a container without
    // these folders.
    if (count == 0)
        GTEST_SKIP() << "no devices here";
    EXPECT_EQ(open_descriptors(), before);
}

TEST(Device, ShortMemory) {
    run_with_devices([] {
        make_device("/devices/a/sda", {.subsystem = "block", .uevent = "MAJOR=8\nMINOR=0\nDEVNAME=sda\n"});
        // Repeats the same calls until again() ends the loop. A pass may succeed in spite of a
        // failed allocation, but an error is accepted only if an allocation did fail and the error
        // is -ENOMEM.
        for (FailingAllocation nth; nth.again();) {
            OwnedDevice device;
            // Goes through the class link instead of the real path, so resolving the link is
            // covered too.
            int r = cv_device_new_from_syspath(Out(device), "/sys/class/block/sda");
            // Each step runs only if the one before succeeded, so r still holds the first error
            // when it is checked.
            if (r >= 0)
                r = cv_device_get_subsystem(device.get(), nullptr);
            if (r >= 0)
                r = cv_device_get_property_value(device.get(), "DEVPATH", nullptr);
            EXPECT_TRUE(r == 0 || (nth.failed() && r == -ENOMEM)) << r;
        }
    });
}

} // namespace
