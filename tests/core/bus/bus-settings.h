#pragma once
// Settings of new units that arrive over the bus, and what they leave in the unit's file.
#include "core/units/transient-files.h"
#include "tests/core/support/test-manager.h"
#include "tests/libcorvane/cv-bus/bus-pair.h"
#include "tests/support/written-text.h"

struct BusSettings : TestManager {
    BusPair buses;

    template <typename... Values> OwnedMessage message(const char *types, Values... values) {
        OwnedMessage m;
        EXPECT_EQ(cv_bus_message_new_signal(buses.client.get(), Out(m), "/", "a.b", "C"), 0);
        EXPECT_GE(cv_bus_message_append(m.get(), types, values...), 0);
        EXPECT_GE(cv_bus_message_seal(m.get(), 1, 0), 0);
        return m;
    }

    // The lines that a setter writes, or why it refuses the value. It must say the same when it only checks,
    // and change nothing.
    template <typename Set> std::string outcome(Unit *u, cv_bus_message *value, Set set) {
        std::string outcomes[2];
        for (const UnitWriteFlags flags : {UnitWriteFlags{}, UNIT_RUNTIME | UNIT_PRIVATE}) {
            BusError error;
            const std::string before = written(u);
            cv_bus_message_rewind(value, true);
            const int r = set(value, flags, &error);
            EXPECT_EQ(r, error.name ? -EINVAL : 1);
            outcomes[!!flags] = error.name ? error.message : written(u).substr(before.size());
            if (!flags) {
                EXPECT_EQ(written(u), before);
            } else if (error.name) {
                EXPECT_EQ(outcomes[0], outcomes[1]);
            }
        }
        return outcomes[1];
    }

    // The lines in the section of the unit's type.
    std::string written(const Unit *u) {
        fflush(u->transient_file);
        const std::string text = text_of_file(folder.path("transient/" + std::string(u->id)));
        const std::string title = "[" + std::string(UNIT_VTABLE(u)->private_section) + "]\n";
        const size_t section = text.find(title);
        return section == std::string::npos ? "" : text.substr(section + title.size());
    }

    // All properties as a client gets them.
    std::string shown(Unit *u, const cv_bus_vtable *table) {
        std::string answer;
        const char *interface = unit_dbus_interface_from_type(u->type);
        cv_bus_slot *slot = nullptr;
        EXPECT_EQ(cv_bus_add_object_vtable(buses.server.get(), &slot, "/u", interface, table, u), 0);
        const auto note = [](cv_bus_message *reply, void *text, cv_bus_error *) {
            EXPECT_FALSE(cv_bus_message_get_error(reply)) << cv_bus_message_get_error(reply)->message;
            *static_cast<std::string *>(text) =
                ::written([&](FILE *f) { cv_bus_message_dump(reply, f, CV_BUS_MESSAGE_DUMP_SUBTREE_ONLY); });
            return 0;
        };
        EXPECT_EQ(cv_bus_call_method_async(buses.client.get(), nullptr, nullptr, "/u",
                                           "org.freedesktop.DBus.Properties", "GetAll", note, &answer, "s",
                                           interface),
                  1);
        EXPECT_TRUE(buses.settle());
        cv_bus_slot_unref(slot);
        std::erase(answer, '\n');
        std::erase(answer, ' ');
        return answer;
    }
};
