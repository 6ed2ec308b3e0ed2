#pragma once
// Settings of new units that arrive over the bus, and what they leave in the unit's file.
#include "core/units/transient-files.h"
#include "tests/core/support/test-manager.h"
#include "tests/libcorvane/cv-bus/bus-pair.h"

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
};
