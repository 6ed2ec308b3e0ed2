// Devices as lists of properties, and the monitor that passes them on.
#include "basic/io/descriptor.h"
#include "basic/text/string-vector.h"
#include "libcorvane/cv-device/device-database.h"
#include "libcorvane/cv-device/device-event.h"
#include "libcorvane/cv-device/device-manager.h"
#include "libcorvane/cv-device/device-message.h"
#include "libcorvane/cv-device/device-monitor-record.h"
#include "libcorvane/cv-device/device-names.h"
#include "libcorvane/cv-device/device-record.h"
#include "tests/libcorvane/cv-device/device-texts.h"
#include "tests/support/captured-output.h"
#include "tests/support/device-tree.h"
#include "tests/support/isolated-case.h"

#include <algorithm>
#include <sys/socket.h>
#include <sys/sysmacros.h>
#include <unistd.h>

namespace {

// Entries with blanks between become a list with NULs.
std::string as_list(std::string entries) {
    // "A=1 B=2" becomes 8 bytes, counting the NUL added at the end. A value that itself holds a
    // blank can't be written this way.
    std::replace(entries.begin(), entries.end(), ' ', '\0');
    return entries + '\0';
}

// The size passed on includes the last NUL, which the parser insists on.
int new_from_list(OwnedDevice &device, const std::string &entries) {
    const std::string list = as_list(entries);
    return device_new_from_nulstr(Out(device), list.data(), list.size());
}

// The least that makes a valid event; without SEQNUM the list is refused. The rows add to it by
// joining literals, and a repeated key is still checked: SEQNUM=0 behind SEQNUM=1 spoils the list.
#define EVENT "DEVPATH=/devices/x SUBSYSTEM=block ACTION=add SEQNUM=1"

TEST(DeviceEvent, Lists) {
    // Good lists come back in a settled form: DEVNAME gets "/dev/" in front and loses what follows
    // the newline, MAJOR and MINOR stand together, and CURRENT_TAGS also fills TAGS. Among the bad
    // ones are a number with a leading zero, a word without '=' and a major number of 4096, where
    // the kernel's 12 bits end at 4095. Bad rows have no properties to compare.
    const struct {
        const char *entries;
        int result;
        const char *properties;
    } cases[] = {
        {EVENT, 0, "DEVPATH=/devices/x SUBSYSTEM=block ACTION=add SEQNUM=1"},
        {EVENT " MINOR=1 DEVNAME=sda\nGARBAGE=1 MAJOR=8", 0,
         "DEVPATH=/devices/x SUBSYSTEM=block ACTION=add SEQNUM=1 DEVNAME=/dev/sda MAJOR=8 MINOR=1"},
        {EVENT " CURRENT_TAGS=:a: VORN_DATABASE_VERSION=1 DEVLINKS=/dev/l", 0,
         "DEVPATH=/devices/x SUBSYSTEM=block ACTION=add SEQNUM=1 DEVLINKS=/dev/l TAGS=:a: CURRENT_TAGS=:a:"},
        {EVENT " DEVUID=7 DEVMODE=0600 A=", 0,
         "DEVPATH=/devices/x SUBSYSTEM=block ACTION=add SEQNUM=1 DEVUID=7 DEVMODE=0600 A="},
        {"DEVPATH=/devices/x SUBSYSTEM=block ACTION=add", -EINVAL, nullptr},
        {EVENT " SEQNUM=0", -EINVAL, nullptr},
        {EVENT " ACTION=explode", -EINVAL, nullptr},
        {EVENT " DEVPATH=x", -EINVAL, nullptr},
        {EVENT " DEVUID=07", -EINVAL, nullptr},
        {EVENT " TAGS=a/b", -EINVAL, nullptr},
        {EVENT " MAJOR=4096", -EINVAL, nullptr},
        {EVENT " word", -EINVAL, nullptr},
        {"DEVPATH=/x SUBSYSTEM=drivers ACTION=add SEQNUM=1", -EINVAL, nullptr},
    };
    for (const auto &c : cases) {
        OwnedDevice device;
        EXPECT_EQ(new_from_list(device, c.entries), c.result) << c.entries;
        EXPECT_TRUE(!c.properties || properties(device) == c.properties) << properties(device);
    }
    OwnedDevice device;
    // strlen leaves out the final NUL. A list whose size doesn't take in its end is refused rather
    // than read beyond it.
    EXPECT_EQ(device_new_from_nulstr(Out(device), EVENT, strlen(EVENT)), -EINVAL);
    // The empty tag between the colons is skipped. A current tag is also one of all tags, so c
    // joins a and b, but only c is current.
    EXPECT_EQ(new_from_list(device, EVENT " TAGS=:a::b: CURRENT_TAGS=c VORN_DATABASE_VERSION=1"), 0);
    EXPECT_EQ(tags(device), "a b c");
    EXPECT_EQ(current_tags(device), "c");
}

TEST(DeviceEvent, PropertiesAsLists) {
    OwnedDevice device;
    ASSERT_EQ(new_from_list(device, EVENT), 0);
    EXPECT_EQ(device_add_propertyf(device.get(), ".FOO", "%i", 1), 0);
    // A leading dot keeps a property out of what is stored in the database, though the lists for
    // listeners below do contain it.
    EXPECT_FALSE(hashmap_contains(device->properties_db.get(), ".FOO"));
    // Fetches both forms and makes sure they agree in content and order, so each expectation below
    // holds for the two of them.
    const auto as_text = [&] {
        const char *list;
        size_t length;
        char **vector;
        EXPECT_EQ(device_get_properties_nulstr(device.get(), &list, &length), 0);
        EXPECT_EQ(device_get_properties_strv(device.get(), &vector), 0);
        EXPECT_EQ(as_list(strv_join(vector, " ").get()), std::string(list, length));
        // One more NUL stands behind the given length. The list therefore ends in an empty entry
        // and can be walked without knowing its size.
        EXPECT_EQ(list[length], 0);
        return std::string(strv_join(vector, " ").get());
    };
    EXPECT_EQ(as_text(), "VORN_DATABASE_VERSION=1 " EVENT " .FOO=1");
    // The lists have been built once already. A new tag has to make them be built again, or the
    // next call would still show the old ones.
    EXPECT_EQ(device_add_tag(device.get(), "a", false), 0);
    EXPECT_EQ(as_text(), "VORN_DATABASE_VERSION=1 " EVENT " .FOO=1 TAGS=:a:");
    // What is gone isn't told to listeners.
    device_cleanup_tags(device.get());
    EXPECT_EQ(as_text(), "VORN_DATABASE_VERSION=1 " EVENT " .FOO=1");
    // The property itself keeps its value after the cleanup; just the lists leave it out.
    EXPECT_EQ(property(device, "TAGS"), ":a:");
}

TEST(DeviceEvent, CloneKnowsTheDatabase) {
    run_with_devices([] {
        // The file is named after the device number, b for a block device and then 8:0. Its S line
        // gives a link, Q a tag and E a property.
        put_file("/run/vorn/data/b8:0", "S:l\nQ:seat\nE:A=1\nV:1\n");
        OwnedDevice device, clone;
        ASSERT_EQ(new_from_list(device, EVENT " MAJOR=8 MINOR=0 B=2"), 0);
        // A device made from an event doesn't look into the database by itself, so the link is
        // still unknown.
        EXPECT_EQ(devlinks(device), "");
        ASSERT_EQ(device_clone_with_db(device.get(), Out(clone)), 0);
        EXPECT_EQ(devlinks(clone), "/dev/l");
        EXPECT_EQ(tags(clone), "seat");
        // A comes from the database and B from the event, so "1" and "2" together show that the
        // clone holds both.
        EXPECT_EQ(property(clone, "A") + property(clone, "B"), "12");
        mode_t mode;
        // Neither the event nor the database gives a mode, which is reported as such and not
        // replaced by a default.
        EXPECT_EQ(device_get_devnode_mode(clone.get(), &mode), -ENOENT);
    });
}

// A sender and a receiver in the same process, joined by the kernel's netlink multicast. Receiving
// isn't switched on here: a test first adds its filters and then enables the receiver, and only
// after that can pass() and pass_raw() get anything through.
class Monitors {
public:
    Monitors() {
        // No socket is handed over, so each monitor opens its own.
        const auto open = [](OwnedDeviceMonitor &m) {
            return device_monitor_new_full(Out(m), MONITOR_GROUP_VORN, -EBADF);
        };
        put_file("/run/vorn/control", ""); // the device manager is there
        EXPECT_EQ(open(sender), 0);
        EXPECT_EQ(open(receiver), 0);
    }
    // What comes of an event: its path, or the result.
    std::string pass(const char *entries) {
        OwnedDevice device, received;
        EXPECT_EQ(new_from_list(device, entries), 0);
        // Netlink puts a message into the listeners' queues while it is being sent. Once this
        // returns it has either arrived or been dropped, so the receiver can be asked at once
        // without waiting.
        EXPECT_GE(device_monitor_send_device(sender.get(), nullptr, device.get()), 0);
        const int r = device_monitor_receive_device(receiver.get(), Out(received));
        // Whatever is accepted on this path has come from the device manager and therefore counts
        // as initialized.
        EXPECT_TRUE(r <= 0 || cv_device_get_is_initialized(received.get()) == 1);
        return r > 0 ? ask(cv_device_get_devpath, received) : r == 0 ? "filtered" : text_or_error(r, nullptr);
    }
    // A message as it is.
    int pass_raw(const std::string &message, unsigned group) {
        sockaddr_nl address = {};
        address.nl_family = AF_NETLINK;
        // Groups are a bit mask, so the value 2 means the second group.
        address.nl_groups = group;
        // With no group the message goes to the receiver's own port and to nobody else.
        if (group == 0)
            address.nl_pid = receiver->address.nl_pid;
        EXPECT_EQ(sendto(sender->socket.get(), message.data(), message.size(), 0,
                         reinterpret_cast<const sockaddr *>(&address), sizeof address),
                  static_cast<ssize_t>(message.size()));
        OwnedDevice device;
        const int r = device_monitor_receive_device(receiver.get(), Out(device));
        // Noted down because the device is gone after this call. It is false as well when no
        // device came.
        initialized = device && device->is_initialized;
        return r;
    }
    OwnedDeviceMonitor sender, receiver;
    bool initialized = false;
};

// With a network namespace of its own the test doesn't hear the machine's real events, and real
// listeners don't hear the test's.
void run_with_monitors(const std::function<void()> &body) {
    run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWNET, .empty = {"/sys", "/run"}}, body);
}

// Here the tags come as CURRENT_TAGS, in PART as TAGS; the filters on tags have to find both.
#define DISK                                                                                                 \
    "DEVPATH=/disk SUBSYSTEM=block DEVTYPE=disk ACTION=add SEQNUM=1 CURRENT_TAGS=:a:b: "                     \
    "VORN_DATABASE_VERSION=1"
#define PART "DEVPATH=/part SUBSYSTEM=block DEVTYPE=partition ACTION=add SEQNUM=2 TAGS=:b:"
// Has neither tags nor a device type, so a filter that asks for one of these drops it.
#define CARD "DEVPATH=/card SUBSYSTEM=sound ACTION=add SEQNUM=3"

TEST(DeviceMonitor, Filters) {
    run_with_monitors([] {
        using Filter = std::function<int(cv_device_monitor * m)>;
        // A null devtype lets devices of each type through, so "block" alone accepts both DISK and
        // PART.
        const auto subsystem = [](const char *name, const char *devtype) -> Filter {
            return [=](auto *m) {
                return cv_device_monitor_filter_add_match_subsystem_devtype(m, name, devtype);
            };
        };
        const auto tag = [](const char *name) -> Filter {
            return [=](auto *m) { return cv_device_monitor_filter_add_match_tag(m, name); };
        };
        // With 0 to 99 and a these are 101 tags. The kernel then lets the messages pass and the
        // monitor sorts them out after receiving, so PART and CARD end as "filtered" and not as
        // "-EAGAIN".
        const Filter many_tags = [](auto *m) {
            for (int i = 0; i < 100; i++)
                EXPECT_EQ(cv_device_monitor_filter_add_match_tag(m, std::to_string(i).c_str()), 1);
            return cv_device_monitor_filter_add_match_tag(m, "a");
        };
        // The place in the tree is also checked in the monitor and not by the kernel. The card is
        // released on return, so the filter can't depend on it.
        const Filter below_card = [](auto *m) {
            OwnedDevice card;
            EXPECT_EQ(new_from_list(card, CARD), 0);
            return cv_device_monitor_filter_add_match_parent(m, card.get(), true);
        };
        // "-EAGAIN": the kernel has dropped it.
        const struct {
            const char *what;
            // Filters of one kind are alternatives, but different kinds must all fit: with tag b
            // and the type partition, DISK fails on its type.
            std::vector<Filter> filters;
            // What pass() has to give for DISK, PART and CARD in turn.
            const char *disk, *part, *card;
        } cases[] = {
            {"none", {}, "/disk", "/part", "/card"},
            {"subsystem", {subsystem("block", nullptr)}, "/disk", "/part", "-EAGAIN"},
            {"type", {subsystem("block", "disk"), subsystem("sound", "x")}, "/disk", "-EAGAIN", "-EAGAIN"},
            {"two types",
             {subsystem("block", "disk"), subsystem("block", "partition")},
             "/disk",
             "/part",
             "-EAGAIN"},
            {"tag", {tag("a")}, "/disk", "-EAGAIN", "-EAGAIN"},
            {"either tag", {tag("a"), tag("b"), tag("c")}, "/disk", "/part", "-EAGAIN"},
            {"both kinds", {tag("b"), subsystem("block", "partition")}, "-EAGAIN", "/part", "-EAGAIN"},
            {"more tags than the kernel can test", {many_tags}, "/disk", "filtered", "filtered"},
            {"place", {below_card}, "filtered", "filtered", "/card"},
        };
        for (const auto &c : cases) {
            SCOPED_TRACE(c.what);
            Monitors monitors;
            for (const Filter &filter : c.filters)
                EXPECT_EQ(filter(monitors.receiver.get()), 1);
            // Comes after the filters, so that the kernel already drops what doesn't fit when the
            // first message is sent.
            ASSERT_EQ(device_monitor_enable_receiving(monitors.receiver.get()), 0);
            EXPECT_EQ(monitors.pass(DISK), c.disk);
            EXPECT_EQ(monitors.pass(PART), c.part);
            EXPECT_EQ(monitors.pass(CARD), c.card);
            // Removing the filters has to reach the kernel's copy as well; otherwise CARD would go
            // on being dropped there.
            EXPECT_EQ(cv_device_monitor_filter_remove(monitors.receiver.get()), 0);
            EXPECT_EQ(monitors.pass(CARD), "/card");
        }
        Monitors monitors;
        // Repeated entries aren't merged: each call gives 1. 200 of them are too many for the
        // kernel's filter, and unlike too many tags this makes enabling fail.
        for (int i = 0; i < 200; i++)
            EXPECT_EQ(subsystem("x", nullptr)(monitors.receiver.get()), 1);
        EXPECT_EQ(device_monitor_enable_receiving(monitors.receiver.get()), -E2BIG);
    });
}

TEST(DeviceMonitor, ForeignAndBrokenMessages) {
    run_with_monitors([] {
        Monitors monitors;
        ASSERT_EQ(device_monitor_enable_receiving(monitors.receiver.get()), 0);
        ASSERT_EQ(device_monitor_enable_receiving(monitors.sender.get()), 0);

        // Builds the device manager's form, a fixed head followed by the properties. The magic
        // travels in big-endian order, the offset in the machine's own.
        const auto manager = [](uint32_t magic, uint32_t offset, const std::string &properties) {
            DeviceMessageHead head = {};
            memcpy(head.prefix, DEVICE_MESSAGE_PREFIX, sizeof head.prefix);
            head.magic = htobe32(magic);
            head.properties_offset = offset;
            return std::string(reinterpret_cast<const char *>(&head), sizeof head) + properties;
        };
        const std::string disk = as_list(DISK);
        // The head ends at 40, where the properties begin. 31 bytes behind it are too few to be a
        // list of properties. UINT32_MAX - 7 tests the bounds check itself: adding 8 to it in 32
        // bits gives 0, which would look like a place inside the message.
        const struct {
            const char *what;
            std::string message;
            unsigned group;
            // -EAGAIN means that the message is passed over as if none had come; -EINVAL means
            // that it is too short or its properties are incomplete.
            int result;
        } cases[] = {
            {"good", manager(DEVICE_MESSAGE_MAGIC, 40, disk), 2, 1},
            {"other magic", manager(1, 40, disk), 2, -EAGAIN},
            {"offset at the end", manager(DEVICE_MESSAGE_MAGIC, 40, std::string(31, 0)), 2, -EAGAIN},
            {"offset far outside", manager(DEVICE_MESSAGE_MAGIC, UINT32_MAX - 7, disk), 2, -EAGAIN},
            {"short", "add@/disk", 2, -EINVAL},
            {"kernel's form", as_list("add@/disk " DISK), 2, 1},
            {"nothing behind the head", as_list("add@/disk/with/a/path/that/is/long/enough"), 2, -EAGAIN},
            {"no NUL", std::string(40, 'x'), 2, -EAGAIN},
            {"other form", as_list("add/disk " DISK), 2, -EAGAIN},
            {"bad properties", as_list("add@/disk DEVPATH=/disk SUBSYSTEM=block"), 2, -EINVAL},
            {"for this monitor alone", manager(DEVICE_MESSAGE_MAGIC, 40, disk), 0, -EAGAIN},
        };
        // recv takes one byte and drops the rest of the message, so each call removes one. With
        // the queue empty it gives -1 and the loop ends.
        const auto drain = [&] { // the sender hears itself
            char byte;
            while (recv(monitors.sender->socket.get(), &byte, 1, MSG_DONTWAIT) >= 0)
                ;
        };
        for (const auto &c : cases) {
            EXPECT_EQ(monitors.pass_raw(c.message, c.group), c.result) << c.what;
            // The kernel's form is accepted too, but only the device manager's announcement makes
            // a device count as initialized.
            EXPECT_EQ(monitors.initialized, c.what == std::string("good")) << c.what;
            drain();
        }
        // The first row's bytes are those that were refused when sent to this monitor alone. Now
        // that the sender is allowed, they get through.
        EXPECT_EQ(device_monitor_allow_unicast_sender(monitors.receiver.get(), monitors.sender.get()), 0);
        EXPECT_EQ(monitors.pass_raw(cases[0].message, 0), 1);
    });
}

TEST(DeviceManager, WaitingForDevices) {
    run_with_monitors([] {
        // Here /sys is put together from ordinary files, so the check for a real sysfs has to be
        // off.
        setenv("CORVANE_DEVICE_VERIFY_SYSFS", "0", 1);
        make_device("/devices/x", {.subsystem = "x"});
        const OwnedDevice device = device_at("/sys/devices/x");
        OwnedDevice ready;
        // With a limit of 0 it looks once and gives up: the device has no entry in the database
        // yet.
        EXPECT_EQ(device_wait_for_initialization(device.get(), nullptr, 0, Out(ready)), -ETIMEDOUT);
        EXPECT_EQ(device_wait_for_devlink("/dev/no-such-link", "block", 20 * USEC_PER_MSEC, Out(ready)),
                  -ETIMEDOUT);

        Monitors monitors;
        // A multicast message isn't kept for those who start listening later, and the parent
        // begins to listen at some point inside the wait below. 1000 rounds 5 ms apart cover the 5
        // seconds it may take.
        const pid_t manager = fork(); // says it again and again, until somebody has listened
        if (manager == 0) {
            for (int i = 0; i < 1000; i++) {
                OwnedDevice announced;
                (void) new_from_list(
                    announced, "DEVPATH=/devices/y SUBSYSTEM=block SEQNUM=1 DEVLINKS=/dev/no-such-link " +
                                   std::string(i == 0 ? "ACTION=remove" : "ACTION=add"));
                (void) device_monitor_send_device(monitors.sender.get(), nullptr, announced.get());
                usleep(5000);
            }
            // Leaves at once, so the child doesn't go on with the parent's tests or their cleanup.
            _exit(0);
        }
        EXPECT_EQ(device_wait_for_devlink("/dev/no-such-link", "block", 5 * USEC_PER_SEC, Out(ready)), 0);
        // The first message was a removal with the same link. The action shows that it was an add
        // that ended the wait.
        EXPECT_TRUE(ready && device_for_action(ready.get(), CV_DEVICE_ADD));
        EXPECT_EQ(kill(manager, SIGKILL), 0);

        // An entry in the database is enough, even one without content: the call that timed out
        // above now succeeds at once and gives back the same device, not a copy.
        put_file("/run/vorn/data/+x:x", "");
        EXPECT_EQ(device_wait_for_initialization(device.get(), nullptr, 0, Out(ready)), 0);
        EXPECT_EQ(ready.get(), device.get());
    });
}

TEST(DeviceNames, Cleaning) {
    // Runs of blanks become one underscore, and those at either end vanish. length limits what is
    // read: of "a  b c" the first 5 characters are "a  b ", which gives "a_b".
    const struct {
        const char *text;
        size_t length;
        const char *trimmed;
    } trims[] = {
        {"  a  b  ", 100, "a_b"}, {"a b", 2, "a"}, {"a  b c", 5, "a_b"}, {" \t", 9, ""}, {"abc", 2, "ab"}};
    for (const auto &[text, length, trimmed] : trims) {
        // Holds the largest length in the table, 100, and the NUL.
        char out[101];
        EXPECT_EQ(vorn_replace_whitespace(text, out, length), strlen(trimmed)) << text;
        EXPECT_STREQ(out, trimmed);
    }
    // Valid UTF-8 and escapes such as \x2f stay, while a single \xff byte or the backslash before
    // y becomes an underscore. If extra allows the blank, other white space turns into one: the
    // tab is replaced by ' ' and counted, and the allowed slash is kept.
    const struct {
        const char *text, *extra, *cleaned;
        size_t replaced;
    } cases[] = {{"a \u00e9/c", nullptr, "a_\u00e9_c", 2},
                 {"a\tb/", " /", "a b/", 1},
                 {"a\\x2fb\\y", nullptr, "a\\x2fb_y", 1},
                 {"\xff", nullptr, "_", 1}};
    for (const auto &[text, extra, cleaned, replaced] : cases) {
        // The text is changed in place, so a literal can't be passed directly.
        std::string copy = text;
        EXPECT_EQ(vorn_replace_chars(copy.data(), extra), replaced) << text;
        EXPECT_EQ(copy, cleaned);
    }
}

TEST(DeviceNames, Nodes) {
    // 0 is kept for two nodes that exist but differ. A missing path and a regular file, which has
    // no device number, are errors of their own.
    const struct {
        const char *a, *b;
        int result;
    } pairs[] = {{"/dev/null", "/dev/null", 1},
                 {"/dev/null", "/dev/zero", 0},
                 {"/dev/null", "/dev/no-such-node", -ENOENT},
                 {"/dev/null", "/etc/passwd", -EINVAL}};
    for (const auto &[a, b, result] : pairs)
        EXPECT_EQ(devnode_same(a, b), result) << b;
    OwnedString name;
    // Number 0 belongs to no real device, so the name of a placeholder for character devices is
    // given. For a regular file there is no such placeholder.
    EXPECT_EQ(devname_from_devnum(S_IFCHR, 0, Out(name)), 0);
    EXPECT_STREQ(name.get(), "/run/corvane/inaccessible/chr");
    EXPECT_EQ(devname_from_devnum(S_IFREG, 0, Out(name)), -ENODEV);
    // On Linux character device 1:3 is /dev/null. The way from the number to the node leads
    // through /sys.
    const OwnedFd fd(device_open_from_devnum(S_IFCHR, makedev(1, 3), O_RDONLY | O_CLOEXEC, Out(name)));
    // On failure the error number comes in place of the descriptor.
    if (fd.get() == -ENODEV)
        GTEST_SKIP() << "no /sys here";
    EXPECT_TRUE(fd);
    EXPECT_STREQ(name.get(), "/dev/null");
}

TEST(DeviceManager, LogLevel) {
    // The configuration is written below /etc, so this needs a writable one in a mount namespace
    // of its own.
    run_isolated({.namespaces = CLONE_NEWNS, .writable = {"/etc"}}, [] {
        EXPECT_EQ(vorn_parse_config(), 0); // no file, no change
        // The quotes round the value aren't part of it.
        put_file("/etc/vorn/vorn.conf", "vorn_log='debug'\n");
        EXPECT_EQ(vorn_parse_config(), 0);
        EXPECT_EQ(log_get_max_level(), LOG_DEBUG);
        put_file("/etc/vorn/vorn.conf", "vorn_log=loud\n");
        // An unknown level is merely logged. The result stays 0, so a typing error in the file
        // doesn't count as a failure.
        EXPECT_NE(errors_of([] {
                      EXPECT_EQ(vorn_parse_config(), 0);
                  }).find("Failed to set vorn log level 'loud', ignoring"),
                  std::string::npos);
        // These are arrays because the function takes text that it may write to. A pair of quotes
        // is removed; a single one makes the value invalid.
        char quoted[] = "\"err\"", half_quoted[] = "\"err";
        EXPECT_EQ(vorn_set_max_log_level(quoted), 0);
        EXPECT_EQ(log_get_max_level(), LOG_ERR);
        EXPECT_EQ(vorn_set_max_log_level(half_quoted), -EINVAL);
    });
}

} // namespace
