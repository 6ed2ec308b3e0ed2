#pragma once
// Settings of new units that arrive over the bus, and what they leave in the unit's file.
#include "core/settings/settings-table.h"
#include "core/units/transient-files.h"
#include "shared/config/config-files.h"
#include "tests/core/support/test-manager.h"
#include "tests/libcorvane/cv-bus/bus-pair.h"
#include "tests/support/captured-output.h"
#include "tests/support/written-text.h"

#include <algorithm>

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

    // All properties of a unit, or of a record that it has, as a client gets them.
    std::string shown(Unit *u, const cv_bus_vtable *table, void *record = nullptr) {
        std::string answer = shown_with_blanks(u, table, record);
        std::erase(answer, '\n');
        std::erase(answer, ' ');
        return answer;
    }
    std::string shown_with_blanks(Unit *u, const cv_bus_vtable *table, void *record) {
        std::string answer;
        buses.server->escapes_texts = true;
        const char *interface = unit_dbus_interface_from_type(u->type);
        cv_bus_slot *slot = nullptr;
        EXPECT_EQ(
            cv_bus_add_object_vtable(buses.server.get(), &slot, "/u", interface, table, record ? record : u),
            0);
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
        return answer;
    }
};

// A unit that is being made: set("Backlog", "u", 5) gives the lines that its file gets, or why the value is
// refused.
struct NewUnit : BusSettings {
    Unit *u = nullptr;

    template <typename Type> Type *make(const char *name) {
        u = load(name);
        EXPECT_EQ(unit_make_transient(u), 0);
        return as<Type>(u);
    }
    template <typename... Values> std::string set(const char *name, const char *types, Values... values) {
        return set_message(name, message(types, values...).get());
    }
    virtual std::string set_message(const char *name, cv_bus_message *value) {
        return outcome(u, value, [&](cv_bus_message *m, UnitWriteFlags flags, cv_bus_error *error) {
            return UNIT_VTABLE(u)->bus_set_property(u, name, m, flags, error);
        });
    }
};

// The same with a twin that reads the lines from its file: clients must not see a difference. There are
// tables for records that the units have.
template <void *(*record)(Unit *u)> struct SettingsReadBack : NewUnit {
    const cv_bus_vtable *table;
    Unit *twin = nullptr;

    explicit SettingsReadBack(const cv_bus_vtable *table) : table(table) {}
    template <typename Type> Type *make(const char *name) {
        twin = load(std::string("twin-") + name);
        return NewUnit::make<Type>(name);
    }
    std::string set_message(const char *name, cv_bus_message *value) override {
        const std::string before = written(u), result = NewUnit::set_message(name, value);
        if (written(u) != before) {
            EXPECT_EQ(read(result), "");
            EXPECT_EQ(difference(), "") << result;
        }
        return result;
    }

    // What is logged when the twin reads the lines.
    std::string read(const std::string &lines) {
        std::string text = std::string("[") + UNIT_VTABLE(twin)->private_section + "]\n" + lines;
        return errors_of([&] {
            FILE *f = fmemopen(text.data(), text.size(), "r");
            EXPECT_GE(config_parse(twin->id, "file", f, UNIT_VTABLE(twin)->sections, config_item_perf_lookup,
                                   perf_table(load_fragment_gperf_lookup), ConfigParseFlags{}, twin, nullptr),
                      0);
            fclose(f);
        });
    }

private:
    std::string difference() {
        const std::string own = shown(u, table, record(u)), read = shown(twin, table, record(twin));
        const size_t at = size_t(std::ranges::mismatch(own, read).in1 - own.begin());
        const size_t start = own.rfind("ENTRY", at);
        return own == read ? "" : own.substr(start, 200) + "\nread back: " + read.substr(start, 200);
    }
};
