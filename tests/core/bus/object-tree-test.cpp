#include "core/bus/object-tree.h"

#include "core/unit-types/service.h"
#include "core/unit-types/slice.h"
#include "tests/core/support/test-manager.h"
#include "tests/support/written-text.h"

#include <gmock/gmock.h>

struct ObjectTree : TestManager {};

TEST_F(ObjectTree, AUnitHasTheInterfacesOfItsType) {
    Unit *service = load("a.service", "[Service]\nExecStart=/bin/true\n"),
         *slice = load("b.slice", "[Slice]\n"), *target = load("c.target", "[Unit]\nDescription=C\n");
    OwnedBus bus;
    ASSERT_EQ(cv_bus_new(Out(bus)), 0);
#define SERVICE "/org/freedesktop/corvane1/unit/a_2eservice"
#define SLICE "/org/freedesktop/corvane1/unit/b_2eslice"
#define TARGET "/org/freedesktop/corvane1/unit/c_2etarget"
#define OF(type) "org.freedesktop.corvane1." type
    const struct {
        cv_bus_object_finder find;
        const char *path, *interface;
        const void *found;
    } cases[] = {
        {bus_unit_find, TARGET, OF("Unit"), target},
        {bus_unit_interface_find, TARGET, OF("Target"), target},
        {bus_unit_interface_find, TARGET, OF("Service"), nullptr},
        {bus_unit_cgroup_find, SERVICE, OF("Service"), service},
        {bus_unit_cgroup_find, TARGET, OF("Target"), nullptr},
        {bus_cgroup_context_find, SLICE, OF("Slice"), &as<Slice>(slice)->cgroup_context},
        {bus_cgroup_context_find, SLICE, OF("Service"), nullptr},
        {bus_exec_context_find, SERVICE, OF("Service"), &as<Service>(service)->exec_context},
        {bus_exec_context_find, SLICE, OF("Slice"), nullptr},
        {bus_kill_context_find, SERVICE, OF("Service"), &as<Service>(service)->kill_context},
        {bus_kill_context_find, SLICE, OF("Slice"), nullptr},
        {bus_unit_find, "/org/freedesktop/corvane1/unit/self", OF("Unit"), nullptr}, // nobody asks
        {bus_unit_find, "/org/freedesktop/corvane1/unit/", OF("Unit"), nullptr},
    };
    for (const auto &[find, path, interface, expected] : cases) {
        BusError error;
        void *found = nullptr;
        EXPECT_EQ(find(bus.get(), path, interface, m, &found, &error), expected != nullptr)
            << path << " " << interface;
        EXPECT_EQ(found, expected) << path << " " << interface;
    }
}

TEST(ObjectDescriptions, ListEveryInterface) {
    const std::string list =
        written([](FILE *f) { EXPECT_EQ(bus_manager_introspect_implementations(f, "list"), 0); });
    for (const char *line : {"/org/freedesktop/corvane1\torg.freedesktop.corvane1.Manager\n",
                             "/org/freedesktop/corvane1/job\torg.freedesktop.corvane1.Job\n",
                             "/org/freedesktop/corvane1/unit\torg.freedesktop.corvane1.Timer\n",
                             "/org/freedesktop/LogControl1\torg.freedesktop.LogControl1\n"})
        EXPECT_THAT(list, testing::HasSubstr(line));
}
