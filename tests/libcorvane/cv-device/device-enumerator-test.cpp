/*
 * Checks which devices the enumerator finds and in what order, first in a made-up device tree,
 * then against the real /sys of the machine. A test takes an enumerator, adds filters and lets
 * found() walk it; the sysnames joined into one string show choice and order at once. Asking for
 * the first entry makes the enumerator scan, and a new filter makes earlier results stale, so the
 * order of these calls matters. A last test covers the table of patterns by itself.
 */
#include "libcorvane/cv-device/device-enumerator.h"

#include "libcorvane/cv-device/device-match.h"
#include "libcorvane/cv-device/device-record.h"
#include "tests/libcorvane/cv-device/device-texts.h"
#include "tests/support/device-tree.h"
#include "tests/support/failing-allocations.h"

#include <filesystem>
#include <functional>

namespace {

// Walks the devices or, if asked, the subsystems. It has to begin with the matching first call,
// because next alone gives nothing on an enumerator that hasn't scanned yet.
std::string found(const OwnedDeviceEnumerator &e, bool subsystems = false) {
    std::string all;
    const auto next =
        subsystems ? cv_device_enumerator_get_subsystem_next : cv_device_enumerator_get_device_next;
    for (cv_device *device = subsystems ? cv_device_enumerator_get_subsystem_first(e.get())
                                        : cv_device_enumerator_get_device_first(e.get());
         device; device = next(e.get())) {
        const char *name = nullptr;
        EXPECT_EQ(cv_device_get_sysname(device, &name), 0);
        all += (all.empty() ? "" : " ") + std::string(name);
    }
    return all;
}

OwnedDeviceEnumerator new_enumerator() {
    OwnedDeviceEnumerator e;
    EXPECT_EQ(cv_device_enumerator_new(Out(e)), 0);
    return e;
}

TEST(DeviceEnumerator, FiltersAndOrder) {
    run_with_devices([] {
        // By its path dm-0 would come first among the block devices; the lists below expect it
        // behind all others.
        make_device("/devices/b/block/dm-0", {.subsystem = "block"});
        make_device("/devices/b/block/sda",
                    {.subsystem = "block", .attributes = {{"size", "9"}, {"ro", "0"}}});
        make_device("/devices/b/block/sda/sda1", {.subsystem = "block", .uevent = "PARTN=1\nKIND=small\n"});
        // sdb has a device number but no entry in the database, so by default it is left out as
        // not ready. sda1 has neither, and is taken.
        make_device("/devices/b/block/sdb", {.subsystem = "block", .uevent = "MAJOR=8\nMINOR=16\n"});
        for (const char *name :
             {"card1", "card1/controlC1", "card1/pcm", "card10", "card10/controlC10", "card10/midi"})
            make_device(std::string("/devices/c/sound/") + name, {.subsystem = "sound"});
        make_device("/devices/z");
        std::filesystem::create_symlink("/sys/class/bus",
                                        "/sys/devices/z/subsystem"); // found only from below
        make_device("/devices/z/leaf", {.subsystem = "leaf"});
        // The class exists but holds no link to z, so looking through the classes alone would miss
        // it. It turns up as the parent of leaf.
        std::filesystem::create_directories("/sys/class/bus");
        // Entries in the database are what makes sda and card1 initialized; the row that asks for
        // initialized devices finds just these two.
        put_file("/run/vorn/data/+block:sda", "G:a\nV:1\n");
        put_file("/run/vorn/data/+sound:card1", "G:b\nV:1\n");
        // The last entry belongs to a device that doesn't exist. A stale tag has to be passed over
        // without spoiling the search.
        for (const char *entry : {"a/+block:sda", "b/+sound:card1", "b/+block:gone"})
            put_file(std::string("/run/vorn/tags/") + entry, "");

        using Filter = std::function<int(cv_device_enumerator * e)>;
        // match is 1 to take the subsystems that fit the pattern and 0 to leave them out.
        const auto subsystem = [](const char *pattern, int match) -> Filter {
            return [=](auto *e) { return cv_device_enumerator_add_match_subsystem(e, pattern, match); };
        };
        const auto sysname = [](const char *pattern) -> Filter {
            return [=](auto *e) { return cv_device_enumerator_add_match_sysname(e, pattern); };
        };
        // Takes away from what the other name filter allows: "sd*" fits sda, sda1 and sdb, "*1"
        // removes sda1, and sdb isn't ready, which leaves sda.
        const auto not_named = [](const char *pattern) -> Filter {
            return [=](auto *e) { return cv_device_enumerator_add_nomatch_sysname(e, pattern); };
        };
        // A null value asks only whether the attribute is there. Several values for one name are
        // alternatives: sda's size is 9, so "7" misses but "[89]" fits. With match 0 a device
        // without the attribute stays in, as sda1 and dm-0 do.
        const auto has = [](const char *name, const char *value, int match) -> Filter {
            return [=](auto *e) { return cv_device_enumerator_add_match_sysattr(e, name, value, match); };
        };
        // One fitting property is enough: sda1 has PARTN=1 and not 7, but KIND=small fits "KIN?",
        // so it is found.
        const auto any_property = [](const char *name, const char *value) -> Filter {
            return [=](auto *e) { return cv_device_enumerator_add_match_property(e, name, value); };
        };
        // Here all of them have to fit, so PARTN=7 keeps sda1 out in spite of its KIND. A null
        // value accepts whatever PARTN holds.
        const auto all_properties = [](const char *name, const char *value) -> Filter {
            return [=](auto *e) { return cv_device_enumerator_add_match_property_required(e, name, value); };
        };
        // Tags are alternatives to each other, but other kinds of filters still narrow the result:
        // a or b gives sda and card1, and with the subsystem sound only card1 is left.
        const auto tag = [](const char *name) -> Filter {
            return [=](auto *e) { return cv_device_enumerator_add_match_tag(e, name); };
        };
        // The parent itself is among the results. A second parent replaces the first instead of
        // adding to it.
        const auto below = [](const char *syspath) -> Filter {
            // The device is released as soon as the filter has been added, so the enumerator can't
            // count on the caller to keep it.
            return
                [=](auto *e) { return cv_device_enumerator_add_match_parent(e, device_at(syspath).get()); };
        };
        // Replaces the default rule. MATCH_INITIALIZED_NO takes whatever lacks a database entry,
        // with or without a device number: sda1, sdb and dm-0.
        const auto state = [](MatchInitializedType type) -> Filter {
            return [=](auto *e) { return device_enumerator_add_match_is_initialized(e, type); };
        };
        // Moves the devices of this subsystem to the front. z is of another one but comes along
        // before leaf, since a parent has to precede its children.
        const auto first = [](const char *name) -> Filter {
            return [=](auto *e) { return device_enumerator_add_prioritized_subsystem(e, name); };
        };
        // By path controlC1 would come before pcm. The lists want a card's control device after
        // the card's other devices, yet before the next card.
        const struct {
            const char *what;
            std::vector<Filter> filters;
            const char *names;
        } cases[] = {
            {"all that are ready", {}, "sda sda1 card1 pcm controlC1 card10 midi controlC10 z leaf dm-0"},
            {"subsystem", {subsystem("bl*", 1)}, "sda sda1 dm-0"},
            {"not ready either",
             {subsystem("block", 1), cv_device_enumerator_allow_uninitialized},
             "sda sda1 sdb dm-0"},
            {"only those", {subsystem("block", 1), state(MATCH_INITIALIZED_NO)}, "sda1 sdb dm-0"},
            {"only others", {state(MATCH_INITIALIZED_YES)}, "sda card1"},
            {"not this subsystem", {subsystem("sound", 0), subsystem("block", 0)}, "z leaf"},
            {"names", {sysname("sd*"), not_named("*1")}, "sda"},
            {"attribute", {has("size", nullptr, 1)}, "sda"},
            {"attribute's value", {has("size", "7", 1), has("size", "[89]", 1)}, "sda"},
            {"not this value", {subsystem("block", 1), has("ro", "0", 0)}, "sda1 dm-0"},
            {"a property", {any_property("PARTN", "7"), any_property("KIN?", "small")}, "sda1"},
            {"all properties", {all_properties("PARTN", "7"), all_properties("KIND", "small")}, ""},
            {"any value", {all_properties("PARTN", nullptr), all_properties("KIND", "small")}, "sda1"},
            {"either tag", {tag("a"), tag("b")}, "sda card1"},
            {"tag and subsystem", {tag("a"), tag("b"), subsystem("sound", 1)}, "card1"},
            {"parent", {below("/sys/devices/b/block/sda")}, "sda sda1"},
            {"last parent only", {below("/sys/devices/b/block/sda"), below("/sys/devices/z")}, "z leaf"},
            {"priority",
             {subsystem("block", 0), first("leaf")},
             "z leaf card1 pcm controlC1 card10 midi controlC10"},
        };
        for (const auto &c : cases) {
            // A fresh enumerator for each row, as the filters of the row before would otherwise
            // still count.
            const OwnedDeviceEnumerator e = new_enumerator();
            for (const Filter &filter : c.filters)
                EXPECT_EQ(filter(e.get()), 1) << c.what;
            EXPECT_EQ(found(e), c.names) << c.what;
        }
    });
}

TEST(DeviceEnumerator, IterationsAndOwnDevices) {
    run_with_devices([] {
        make_device("/devices/a", {.subsystem = "x"});
        make_device("/devices/b", {.subsystem = "x"});
        std::filesystem::create_directories("/sys/module/ext4");
        std::filesystem::create_directories("/sys/bus/pci/drivers/e1000e");
        const OwnedDeviceEnumerator e = new_enumerator();
        // Nothing has been scanned yet, so there is no place to go on from.
        EXPECT_FALSE(cv_device_enumerator_get_device_next(e.get()));
        ASSERT_TRUE(cv_device_enumerator_get_device_first(e.get()));
        EXPECT_EQ(cv_device_enumerator_add_match_subsystem(e.get(), "*", true), 1);
        // The new filter has made the results stale. next gives nothing until first has scanned
        // again, so a walk can't mix old and new results.
        EXPECT_FALSE(cv_device_enumerator_get_device_next(e.get()));
        ASSERT_TRUE(cv_device_enumerator_get_device_first(e.get()));
        // The same pattern again changes nothing: the result is 0, and the walk that was begun may
        // go on.
        EXPECT_EQ(cv_device_enumerator_add_match_subsystem(e.get(), "*", true), 0);
        EXPECT_TRUE(cv_device_enumerator_get_device_next(e.get()));

        // The bus, its folder of drivers, the driver and the module make four. The joint scan
        // further down adds the devices a and b: 4 + 2 = 6.
        EXPECT_EQ(found(e, true), "pci drivers e1000e ext4");
        ASSERT_TRUE(cv_device_enumerator_get_subsystem_first(e.get()));
        // A walk over subsystems can't be continued as one over devices.
        EXPECT_FALSE(cv_device_enumerator_get_device_next(e.get()));
        EXPECT_EQ(device_enumerator_scan_devices_and_subsystems(e.get()), 0);
        size_t count;
        ASSERT_TRUE(device_enumerator_get_devices(e.get(), &count));
        EXPECT_EQ(count, 6u);

        const OwnedDevice device = device_at("/sys/class/x");
        EXPECT_EQ(device_enumerator_add_device(e.get(), device.get()), 1);
        // A second handle for the same path counts as a duplicate, so the number of devices goes
        // from 6 to 7 and not to 8.
        EXPECT_EQ(device_enumerator_add_device(e.get(), device_at("/sys/class/x").get()), 0);
        ASSERT_TRUE(device_enumerator_get_devices(e.get(), &count));
        EXPECT_EQ(count, 7u);
    });
}

// In each round an allocation may fail. The round then has to end in an error or with both
// devices, but not with success and a shorter list.
TEST(DeviceEnumerator, WithoutMemoryItNeverFindsTooFewWithoutAnError) {
    run_with_devices([] {
        make_device("/devices/a", {.subsystem = "x"});
        make_device("/devices/b", {.subsystem = "x"});
        for (FailingAllocation nth; nth.again();) {
            OwnedDeviceEnumerator e;
            if (cv_device_enumerator_new(Out(e)) < 0 || device_enumerator_scan_devices(e.get()) < 0)
                continue;
            // Starts at 0, so that a call which gives no list fails the check instead of leaving
            // an unset number to compare.
            size_t count = 0;
            (void) device_enumerator_get_devices(e.get(), &count);
            EXPECT_EQ(count, 2u);
        }
    });
}

TEST(DeviceEnumerator, ThisMachine) {
    const OwnedDeviceEnumerator e = new_enumerator();
    // Devices that aren't ready are wanted too, because the folders compared below list them as
    // well.
    EXPECT_EQ(cv_device_enumerator_allow_uninitialized(e.get()), 1);
    // A set drops repeats, so its size equals count only if no device was given twice.
    std::set<std::string> syspaths;
    size_t count = 0;
    for (cv_device *device = cv_device_enumerator_get_device_first(e.get()); device;
         device = cv_device_enumerator_get_device_next(e.get()), count++)
        syspaths.insert(device->syspath.get());
    if (count == 0)
        GTEST_SKIP() << "no devices here";
    EXPECT_EQ(syspaths.size(), count);
    // Entries here are links to the devices' own folders, and canonical() follows them to the
    // syspath that the enumerator reports. Plain files among them, such as bonding_masters in
    // /sys/class/net, are no devices and are passed over.
    for (const char *folder : {"/sys/class/net", "/sys/class/mem", "/sys/bus/cpu/devices"})
        for (const auto &entry : std::filesystem::directory_iterator(folder))
            EXPECT_TRUE(!entry.is_directory() || syspaths.contains(std::filesystem::canonical(entry)))
                << entry;
}

TEST(DeviceMatch, Patterns) {
    OwnedHashmap table;
    // The result tells whether the table changed: a new pattern gives 1 and a repeated one 0.
    // Clearing gives 1 while there are patterns to drop and 0 once they are gone.
    const struct {
        const char *pattern;
        bool clear;
        int result;
    } steps[] = {{"a", false, 1},     {"a", false, 0},    {"b", false, 1},
                 {nullptr, false, 0}, {nullptr, true, 1}, {nullptr, true, 0}};
    for (const auto &step : steps)
        EXPECT_EQ(update_match_strv(InOut(table), "x", step.pattern, step.clear), step.result);
    // The key stays although its patterns are gone, so whoever reads the table has to tell a null
    // list from a missing key.
    EXPECT_TRUE(hashmap_contains(table.get(), "x"));
    EXPECT_FALSE(hashmap_get(table.get(), "x"));
}

} // namespace
