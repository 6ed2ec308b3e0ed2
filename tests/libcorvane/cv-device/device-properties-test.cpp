// Properties, tags, links, attributes, the database behind them, and opening nodes.
#include "basic/io/descriptor.h"
#include "libcorvane/cv-device/device-database.h"
#include "libcorvane/cv-device/device-event.h"
#include "libcorvane/cv-device/device-record.h"
#include "libcorvane/cv-id128/identifier.h"
#include "tests/libcorvane/cv-device/device-texts.h"
#include "tests/support/device-tree.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <sys/sysmacros.h>
#include <unistd.h>

namespace {

// Checks what a device reports beyond its uevent file: properties, tags, links, attributes, and
// the database in /run/vorn/data that keeps some of them. The tests put files in place, look the
// device up and compare; in the other direction they change a device, write it out and compare the
// file. A record can remember what it has read, so several tests look the same path up again to
// see new contents. The last ones write to the uevent file and open device nodes, which must match
// the record's number and type.
TEST(DeviceDatabase, Reading) {
    run_with_devices([] {
        make_device("/devices/sda", {.subsystem = "block", .uevent = "MAJOR=8\nMINOR=0\nGONE=1\n"});
        // Each line is a letter, a colon and a value. "E:GONE=" removes the property that the
        // uevent file set, and "E:B=2=3" is split at its first "=". "E:odd", "E:", "Q:a/b" and
        // "Xfoo" are malformed and must not stop the lines after them from being read. I:0x10 is
        // hexadecimal for 16. The last line has no newline and is dropped.
        put_file("/run/vorn/data/b8:0",
                 "S:disk/by-id/x\nL:-5\nI:0x10\nE:A=1\nE:GONE=\nE:odd\nG:old\nQ:seat\nQ:a/b\n"
                 "Xfoo\nE:\nW:7\nZ:1\nE:B=2=3\nV:1\nE:LOST=1");
        const OwnedDevice device = device_at("/sys/devices/sda");
        EXPECT_EQ(cv_device_get_is_initialized(device.get()), 1);
        EXPECT_EQ(devlinks(device), "/dev/disk/by-id/x");
        // "old" comes from a G line and "seat" from a Q line alone: a current tag also counts as a
        // tag, but not the other way round.
        EXPECT_EQ(tags(device), "old seat");
        EXPECT_EQ(current_tags(device), "seat");
        EXPECT_EQ(property(device, "A"), "1");
        EXPECT_EQ(property(device, "B"), "2=3");
        EXPECT_EQ(property(device, "GONE"), "-ENOENT");
        EXPECT_EQ(property(device, "LOST"), "-ENOENT");
        // Colons stand at both ends as well, so a whole tag can be searched for as ":seat:".
        EXPECT_EQ(property(device, "CURRENT_TAGS"), ":seat:");
        EXPECT_EQ(property(device, "DEVLINKS"), "/dev/disk/by-id/x");
        int priority;
        EXPECT_EQ(device_get_devlink_priority(device.get(), &priority), 0);
        EXPECT_EQ(priority, -5);
        uint64_t when, since;
        EXPECT_EQ(cv_device_get_usec_initialized(device.get(), &when), 0);
        EXPECT_EQ(when, 16u);
        // The value depends on the clock, so only success is checked.
        EXPECT_EQ(cv_device_get_usec_since_initialized(device.get(), &since), 0);

        make_device("/devices/sdb", {.subsystem = "block", .uevent = "MAJOR=8\nMINOR=16\n"});
        const OwnedDevice other = device_at("/sys/devices/sdb");
        EXPECT_EQ(cv_device_get_usec_initialized(other.get(), &when), -EBUSY);
        put_file("/run/vorn/data/b8:16", "G:old\n"); // from before current tags were told from others
        EXPECT_EQ(cv_device_get_usec_initialized(other.get(), &when), -ENODATA);
        // The file has no V line, so its G tags are taken as current ones too.
        EXPECT_EQ(current_tags(other), "old");
        EXPECT_EQ(cv_device_has_current_tag(other.get(), "old"), 1);

        // With neither number nor subsystem there is nothing to look up a database by; the answer
        // is a plain 0, not an error.
        make_device("/devices/nobody");
        EXPECT_EQ(cv_device_get_is_initialized(device_at("/sys/devices/nobody").get()), 0);
    });
}

TEST(DeviceDatabase, WritingAndIds) {
    run_with_devices([] {
        make_device("/devices/sda", {.subsystem = "block", .uevent = "MAJOR=8\nMINOR=0\n"});
        make_device("/devices/tty1", {.subsystem = "tty", .uevent = "MAJOR=4\nMINOR=1\n"});
        make_device("/devices/lo", {.subsystem = "net", .uevent = "IFINDEX=1\n"});
        make_device("/devices/card0!x", {.subsystem = "sound"});
        std::filesystem::create_directories("/sys/bus/pci/drivers/e1000e");
        const auto fill = [](const OwnedDevice &device) {
            // A relative link is placed below /dev and doubled slashes are folded. The next call
            // names the same link in full, so it returns 0 for "already there".
            EXPECT_EQ(device_add_devlink(device.get(), "disk//x"), 1);
            EXPECT_EQ(device_add_devlink(device.get(), "/dev/disk/x"), 0);
            EXPECT_EQ(device_add_property(device.get(), "A", "1"), 0);
            // A name with a leading dot stays in memory: no E line for .B appears in the expected
            // text.
            EXPECT_EQ(device_add_property(device.get(), ".B", "2"), 0);
            // Written as it is, the value would put "Q:uaccess" on a line of its own. The expected
            // text ends the value at the newline, as "E:C=3".
            EXPECT_EQ(device_add_property(device.get(), "C", "3\nQ:uaccess"), 0); // must not become a tag
            EXPECT_EQ(device_add_tag(device.get(), "seat", true), 0);
            device_set_devlink_priority(device.get(), 3);
            device_set_usec_initialized(device.get(), 9);
        };
        // A null text means that no file may remain. tty1 has nothing to store, but its device
        // number is enough to keep an empty file; the sound card and the driver have neither, so
        // theirs goes away. lo is filled just like sda, but having no node it gets no S or L line.
        const struct {
            const char *syspath, *id;
            bool filled;
            const char *text;
        } cases[] = {
            {"/sys/devices/sda", "b8:0", true, "S:disk/x\nL:3\nI:9\nE:A=1\nE:C=3\nG:seat\nQ:seat\nV:1\n"},
            {"/sys/devices/tty1", "c4:1", false, ""},
            {"/sys/devices/lo", "n1", true, "I:9\nE:A=1\nE:C=3\nG:seat\nQ:seat\nV:1\n"},
            {"/sys/devices/card0!x", "+sound:card0!x", false, nullptr},
            {"/sys/bus/pci/drivers/e1000e", "+drivers:pci:e1000e", false, nullptr},
        };
        for (const auto &c : cases) {
            SCOPED_TRACE(c.syspath);
            const OwnedDevice device = device_at(c.syspath);
            EXPECT_EQ(ask(device_get_device_id, device), c.id);
            const std::string path = std::string("/run/vorn/data/") + c.id;
            // An empty file is there beforehand, so the update must replace or remove it, not
            // merely refrain from writing one.
            put_file(path, "");
            if (c.filled)
                fill(device);
            // Persistence shows as the sticky bit, the 01000 in the expected mode 01644.
            device_set_db_persist(device.get());
            EXPECT_EQ(device_update_db(device.get()), 0);
            struct stat status;
            ASSERT_EQ(stat(path.c_str(), &status), c.text ? 0 : -1);
            if (c.text) {
                EXPECT_EQ(text_of_file(path), c.text);
                EXPECT_EQ(status.st_mode, static_cast<mode_t>(S_IFREG | 01644));
            }
            EXPECT_EQ(device_delete_db(device.get()), 0);
            // Deleting a file that is already gone counts as success.
            EXPECT_EQ(device_delete_db(device.get()), 0);
            // Asks a new object, since the old one still holds what was added to it.
            EXPECT_EQ(cv_device_get_is_initialized(device_at(c.syspath).get()), 0);
        }
        EXPECT_TRUE(std::filesystem::is_empty("/run/vorn/data"));

        // An update that fails leaves nothing behind.
        const OwnedDevice device = device_at("/sys/devices/sda");
        // A folder in the place of the file makes the update fail with -EISDIR. Once it is cleared
        // away, the data folder must be empty, so no temporary file may be left either.
        std::filesystem::create_directories("/run/vorn/data/b8:0/x");
        EXPECT_EQ(device_update_db(device.get()), -EISDIR);
        std::filesystem::remove_all("/run/vorn/data/b8:0");
        EXPECT_TRUE(std::filesystem::is_empty("/run/vorn/data"));
    });
}

TEST(DeviceDatabase, TagIndex) {
    run_with_devices([] {
        make_device("/devices/sda", {.subsystem = "block", .uevent = "MAJOR=8\nMINOR=0\n"});
        // Two objects for one device play its earlier and its later state.
        const OwnedDevice old_device = device_at("/sys/devices/sda"), device = device_at("/sys/devices/sda");
        for (const char *tag : {"a", "b"})
            EXPECT_EQ(device_add_tag(old_device.get(), tag, false), 0);
        for (const char *tag : {"b", "c"})
            EXPECT_EQ(device_add_tag(device.get(), tag, false), 0);
        // Names the tags whose folder holds an entry for b8:0, so "ab" means indexed under a and b
        // but not c.
        const auto indexed = [] {
            std::string found;
            for (const char *tag : {"a", "b", "c"})
                if (access((std::string("/run/vorn/tags/") + tag + "/b8:0").c_str(), F_OK) == 0)
                    found += tag;
            return found;
        };
        EXPECT_EQ(device_tag_index(old_device.get(), nullptr, true), 0);
        EXPECT_EQ(indexed(), "ab");
        // Given the earlier state, the call drops what is no longer wanted: from a, b to b, c the
        // entry under a goes, b stays and c is added.
        EXPECT_EQ(device_tag_index(device.get(), old_device.get(), true), 0);
        EXPECT_EQ(indexed(), "bc");
        // With false, the entries for the device's own tags are removed.
        EXPECT_EQ(device_tag_index(device.get(), nullptr, false), 0);
        EXPECT_EQ(indexed(), "");
    });
}

TEST(DeviceProperties, ChangesEndIterations) {
    run_with_devices([] {
        const OwnedDevice device = device_at(make_device("/devices/x", {.subsystem = "x"}));
        // An iteration has to be under way, because adding a property must end it: the next step
        // returns null instead of going on through a changed list.
        ASSERT_TRUE(cv_device_get_property_first(device.get(), nullptr));
        EXPECT_EQ(device_add_property(device.get(), "A", "1"), 0);
        EXPECT_FALSE(cv_device_get_property_next(device.get(), nullptr));

        // The colon separates tags in CURRENT_TAGS, and a tag is also a folder name in the index,
        // so "/" and ".." can't be allowed in one.
        for (const char *tag : {"", "a:b", "a/b", "a b", ".."})
            EXPECT_EQ(device_add_tag(device.get(), tag, true), -EINVAL) << tag;
        EXPECT_EQ(device_add_tag(device.get(), "a", true), 0);
        EXPECT_EQ(device_add_tag(device.get(), "b", true), 0);
        ASSERT_TRUE(cv_device_get_tag_first(device.get()));
        // Takes the tag out of the current ones only: "b" is still listed by tags() but is gone
        // from CURRENT_TAGS.
        device_remove_tag(device.get(), "b");
        EXPECT_FALSE(cv_device_get_tag_next(device.get()));
        EXPECT_EQ(tags(device), "a b");
        EXPECT_EQ(property(device, "CURRENT_TAGS"), ":a:");

        // "/etc/x" is outside /dev, and "/dev/", "/dev/." and "." all mean /dev itself, which
        // can't be a link.
        for (const char *link : {"", "/etc/x", "/dev/", "/dev/.", "."})
            EXPECT_EQ(device_add_devlink(device.get(), link), -EINVAL) << link;
        EXPECT_EQ(device_add_devlink(device.get(), "a"), 1);
        EXPECT_EQ(property(device, "DEVLINKS"), "/dev/a");
        // Paths are normalized before they are compared, so "/dev//a/" finds the link added as
        // "a". The return value tells whether there was one to remove.
        EXPECT_EQ(device_remove_devlink(device.get(), "/dev//a/"), 1);
        EXPECT_EQ(device_remove_devlink(device.get(), "a"), 0);
        EXPECT_EQ(devlinks(device), "");

        int number;
        EXPECT_EQ(device_get_property_int(device.get(), "A", &number), 0);
        // Here 1 is the value "true" and not a count; text that is no boolean, like the DEVPATH
        // below, gives -EINVAL.
        EXPECT_EQ(device_get_property_bool(device.get(), "A"), 1);
        EXPECT_EQ(device_get_property_bool(device.get(), "DEVPATH"), -EINVAL);
    });
}

TEST(DeviceAttributes, ReadingWritingAndListing) {
    run_with_devices([] {
        const std::string syspath = make_device(
            "/devices/x", {.subsystem = "pci",
                           .attributes = {{"size", "12\n"}, {"power/control", "auto"}, {"secret", "1"}}});
        // A device nested in this one. Its attribute "own" must not turn up in the parent's list.
        make_device("/devices/x/child", {.attributes = {{"own", "1"}}});
        std::filesystem::create_symlink("size", syspath + "/link");
        ASSERT_EQ(chmod((syspath + "/secret").c_str(), 0), 0);
        const OwnedDevice device = device_at(syspath);
        // The newline after 12 is cut off. Of the links, "subsystem" gives the last part of its
        // target, while an ordinary link is refused with -EINVAL.
        const std::pair<const char *, const char *> cases[] = {
            {"size", "12"},       {"power/control", "auto"}, {"subsystem", "pci"}, {"link", "-EINVAL"},
            {"power", "-EISDIR"}, {"secret", "-EPERM"},      {"none", "-ENOENT"},
        };
        for (const auto &[name, value] : cases)
            EXPECT_EQ(attribute(device, name), value) << name;
        put_file(syspath + "/none", "late");
        EXPECT_EQ(attribute(device, "none"), "-ENOENT"); // remembered
        // A null value writes nothing and makes the record forget what it remembered, so that the
        // next read goes to the file again.
        EXPECT_EQ(cv_device_set_sysattr_value(device.get(), "none", nullptr), 0);
        EXPECT_EQ(attribute(device, "none"), "late");

        int number;
        unsigned positive;
        EXPECT_EQ(device_get_sysattr_int(device.get(), "size", &number), 1);
        EXPECT_EQ(number, 12);
        EXPECT_EQ(device_get_sysattr_unsigned(device.get(), "power/control", &positive), -EINVAL);

        EXPECT_EQ(cv_device_set_sysattr_valuef(device.get(), "size", "%i\n\n", 1), 0);
        EXPECT_EQ(attribute(device, "size"), "1");
        // Only the first two characters are compared; anything after them in this ordinary file is
        // left open.
        EXPECT_EQ(text_of_file(syspath + "/size").substr(0, 2), "1\n");
        // One more than 4096 characters is too long. Neither this write nor the one through the
        // link may change the value read back afterwards.
        EXPECT_EQ(cv_device_set_sysattr_value(device.get(), "size", std::string(4097, 'x').c_str()), -EINVAL);
        EXPECT_EQ(cv_device_set_sysattr_value(device.get(), "link", "3"), -ELOOP);
        EXPECT_EQ(attribute(device, "size"), "1");

        // The unreadable "secret" is left out, as is the folder "power", whose file is listed with
        // its path. "none" is there because it was created above.
        EXPECT_EQ(attributes(device), "link none power/control size subsystem uevent");
    });
}

TEST(DeviceNode, TriggerAndLogFields) {
    run_with_devices([] {
        const std::string syspath = make_device("/devices/x7", {.subsystem = "x"});
        OwnedDevice device = device_at(syspath);
        // The action just past the last valid one must be refused before anything is written.
        EXPECT_EQ(cv_device_trigger(device.get(), _CV_DEVICE_ACTION_MAX), -EINVAL);
        EXPECT_EQ(cv_device_trigger(device.get(), CV_DEVICE_CHANGE), 0);
        EXPECT_EQ(text_of_file(syspath + "/uevent"), "change\n");
        cv_id128_t id, found;
        EXPECT_EQ(cv_device_trigger_with_uuid(device.get(), CV_DEVICE_ADD, &id), 0);
        // The id returned to the caller has to be the one written after the action, or the
        // resulting event couldn't be matched to this trigger.
        EXPECT_EQ(text_of_file(syspath + "/uevent"), std::string("add ") + id128_uuid_text(id).text + "\n");

        // No kernel answers in this tree, so the test itself writes the uevent text that carries
        // the id back. The device is looked up again to read it.
        put_file(syspath + "/uevent",
                 std::string("SYNTH_UUID=") + id128_uuid_text(id).text + "\nMAJOR=1\nMINOR=3\n");
        device = device_at(syspath);
        EXPECT_EQ(cv_device_get_trigger_uuid(device.get(), &found), 0);
        EXPECT_TRUE(cv_id128_equal(id, found));
        const OwnedStrings fields(device_make_log_fields(device.get()));
        // Fields without a value are left out: there is no driver here, so no DRIVER entry.
        EXPECT_STREQ(
            strv_join(fields.get(), " ").get(),
            "SYSPATH=/sys/devices/x7 SUBSYSTEM=x DEVPATH=/devices/x7 SYSNAME=x7 SYSNUM=7 DEVNUM=1:3");
    });
}

TEST(DeviceNode, OpensOnlyTheDeviceItself) {
    run_with_devices([] {
        // All five claim number 1:3, which on Linux is the character device /dev/null. "zero"
        // names a node with another number and "disk" expects a block node, so both give -ENXIO;
        // "none" has no node name at all.
        make_device("/devices/null", {.subsystem = "mem", .uevent = "MAJOR=1\nMINOR=3\nDEVNAME=null\n"});
        make_device("/devices/zero", {.subsystem = "mem", .uevent = "MAJOR=1\nMINOR=3\nDEVNAME=zero\n"});
        make_device("/devices/disk", {.subsystem = "block", .uevent = "MAJOR=1\nMINOR=3\nDEVNAME=null\n"});
        make_device("/devices/none", {.subsystem = "mem", .uevent = "MAJOR=1\nMINOR=3\n"});
        make_device("/devices/seq",
                    {.subsystem = "mem", .uevent = "MAJOR=1\nMINOR=3\nDEVNAME=null\nDISKSEQ=1\n"});
        // O_NOFOLLOW is accepted together with O_PATH but refused without it. "seq" still opens
        // here, because no database exists for it yet.
        const struct {
            const char *name;
            int flags, result;
        } cases[] = {
            {"null", O_RDWR | O_CLOEXEC, 0},
            {"null", O_PATH | O_NOFOLLOW | O_CLOEXEC, 0},
            {"null", O_RDONLY | O_NOFOLLOW, -EINVAL},
            {"zero", O_RDONLY, -ENXIO},
            {"disk", O_RDONLY, -ENXIO},
            {"none", O_RDONLY, -ENOEXEC},
            {"seq", O_RDONLY | O_CLOEXEC, 0},
        };
        for (const auto &c : cases) {
            const OwnedFd fd(cv_device_open(device_at(std::string("/sys/devices/") + c.name).get(), c.flags));
            // A failed open leaves its negative errno in the descriptor, which is then compared
            // directly.
            EXPECT_EQ(fd ? 0 : fd.get(), c.result) << c.name;
        }
        // Once the device manager knows the device, its sequence number counts, too.
        put_file("/run/vorn/data/c1:3", "V:1\n");
        // /dev/null has no disk sequence number to compare with DISKSEQ=1, so the open must fail;
        // which error it gives is left open.
        EXPECT_LT(cv_device_open(device_at("/sys/devices/seq").get(), O_RDONLY), 0);
        // This property turns the comparison off even though a database is present. A fresh object
        // is needed to read the new file.
        put_file("/run/vorn/data/c1:3", "E:ID_IGNORE_DISKSEQ=1\n");
        const OwnedFd fd(cv_device_open(device_at("/sys/devices/seq").get(), O_RDONLY | O_CLOEXEC));
        EXPECT_TRUE(fd);
    });
}

} // namespace
