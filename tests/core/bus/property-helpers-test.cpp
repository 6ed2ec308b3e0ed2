#include "core/bus/property-helpers.h"

#include "shared/images/partition-designators.h"
#include "tests/core/bus/bus-settings.h"

struct PropertyHelpers : BusSettings {
    Unit *u = load("a.service", "[Service]\nExecStart=/bin/true\n");
    Service *s = as<Service>(u);
};

TEST_F(PropertyHelpers, MountOptions) {
    OwnedMountOptions list;
    OwnedString text = copy_text("usr:rw");
    const auto read = [&](auto... values) -> std::string {
        BusError error;
        const int r =
            bus_read_mount_options(message("a(ss)", values...).get(), &error, InOut(list), InOut(text), " ");
        return r < 0 ? error.message : text.get();
    };
    EXPECT_EQ(read(0), "usr:rw");
    EXPECT_EQ(read(2, "root", "ro,x:y", "home", "nodev"), "usr:rw root:ro,x\\:y home:nodev");
    EXPECT_EQ(read(2, "root", "ro", "rooot", "ro"), "Invalid partition name rooot");
    EXPECT_EQ(read(1, "rooot", "r o"), "Invalid mount options string, contains whitespace character(s): r o");
    EXPECT_STREQ(text.get(), "usr:rw root:ro,x\\:y home:nodev");
    ASSERT_TRUE(list && list->mount_options.next);
    EXPECT_STREQ(list->options, "ro,x:y");
    EXPECT_EQ(list->mount_options.next->partition_designator, PARTITION_HOME);
    EXPECT_EQ(list->mount_options.next->mount_options.next, nullptr);
}

TEST_F(PropertyHelpers, CommandsAreReported) {
    ExecCommand *&list = s->exec_command[SERVICE_EXEC_START];
    list->flags = EXEC_COMMAND_IGNORE_FAILURE | EXEC_COMMAND_NO_ENV_EXPAND;
    list->exec_status.pid = 42;
    OwnedMessage m;
    ASSERT_EQ(cv_bus_message_new_signal(buses.client.get(), Out(m), "/", "a.b", "C"), 0);
    EXPECT_GE(bus_property_get_exec_command_list(nullptr, "", "", "", m.get(), &list, nullptr), 0);
    EXPECT_GE(bus_property_get_exec_ex_command_list(nullptr, "", "", "", m.get(), &list, nullptr), 0);
    ExecCommand none = {};
    EXPECT_GE(bus_property_get_exec_command(nullptr, "", "", "", m.get(), &none, nullptr), 0);
    ASSERT_GE(cv_bus_message_seal(m.get(), 1, 0), 0);

    const char *path;
    int ignore;
    uint32_t pid;
    EXPECT_EQ(cv_bus_message_enter_container(m.get(), 'a', "(sasbttttuii)"), 1);
    EXPECT_EQ(cv_bus_message_enter_container(m.get(), 'r', "sasbttttuii"), 1);
    EXPECT_EQ(cv_bus_message_read(m.get(), "s", &path), 1);
    EXPECT_EQ(cv_bus_message_skip(m.get(), "as"), 1);
    EXPECT_EQ(cv_bus_message_read(m.get(), "b", &ignore), 1);
    EXPECT_EQ(cv_bus_message_skip(m.get(), "tttt"), 1);
    EXPECT_EQ(cv_bus_message_read(m.get(), "u", &pid), 1);
    EXPECT_EQ(cv_bus_message_skip(m.get(), "ii"), 1);
    EXPECT_GE(cv_bus_message_exit_container(m.get()), 0);
    EXPECT_GE(cv_bus_message_exit_container(m.get()), 0);
    EXPECT_STREQ(path, "/bin/true");
    EXPECT_EQ(ignore, 1);
    EXPECT_EQ(pid, 42u);

    OwnedStrings flags;
    EXPECT_EQ(cv_bus_message_enter_container(m.get(), 'a', "(sasasttttuii)"), 1);
    EXPECT_EQ(cv_bus_message_enter_container(m.get(), 'r', "sasasttttuii"), 1);
    EXPECT_EQ(cv_bus_message_skip(m.get(), "sas"), 1);
    EXPECT_EQ(cv_bus_message_read_strv(m.get(), Out(flags)), 1);
    EXPECT_EQ(std::string(strv_join(flags.get(), " ").get()), "ignore-failure no-env-expand");
}
