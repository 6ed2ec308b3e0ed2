#pragma once
// Lines of a unit file, read into a unit: const Loading<Service> s; EXPECT_EQ(s("Nice=5"), "");
#include "basic/text/string-vector.h"
#include "core/manager/manager.h"
#include "core/settings/settings-table.h"
#include "shared/config/config-files.h"
#include "tests/support/captured-output.h"

#include <string>

inline Manager manager = {};

// A unit that reads its settings from a text. They stay reachable for the leak check.
template <typename Type> struct Loading {
    Type *object;

    explicit Loading(const char *name = nullptr) {
        manager.prefix[EXEC_DIRECTORY_RUNTIME] = const_cast<char *>("/run");
        const std::string plain = std::string("a.") + unit_type_to_string(Type::unit_type);
        hashmap_remove(manager.units, name ? name : plain.c_str()); // of an earlier test
        Unit *u = nullptr;
        EXPECT_EQ(unit_new_for_name(&manager, sizeof(Type), name ? name : plain.c_str(), &u), 0);
        object = as<Type>(u);
    }
    Type *operator->() const { return object; }

    // What was logged about the lines, and "!" when they keep the unit from starting.
    std::string operator()(std::string text) const {
        const std::string file =
            std::string("[") + UNIT_VTABLE(&object->meta)->private_section + "]\n" + text + "\n";
        return read(file);
    }
    std::string read(std::string text) const {
        int r = 0;
        const std::string messages = errors_of([&] {
            FILE *f = fmemopen(text.data(), text.size(), "r");
            r = config_parse(object->meta.id, "f", f, UNIT_VTABLE(&object->meta)->sections,
                             config_item_perf_lookup, perf_table(load_fragment_gperf_lookup),
                             ConfigParseFlags{}, &object->meta, nullptr);
            fclose(f);
        });
        EXPECT_TRUE(r >= 0 || r == -ENOEXEC) << r;
        return (r < 0 ? "!" : "") + messages;
    }
};

inline std::string joined(char **list) { return strv_join(list, "|").get(); }
