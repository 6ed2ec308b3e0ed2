#pragma once
// Units that a manager knows by their names, and a folder for their files. They are freed with the process.
#include "basic/units/unit-names.h"
#include "core/manager/manager-jobs.h"
#include "core/unit-types/service.h"
#include "core/units/unit-dependencies.h"
#include "tests/support/captured-output.h"
#include "tests/support/scratch-folder.h"

#include <gmock/gmock.h>
#include <set>

struct UnitsByName : testing::Test {
    static inline Manager *m; // so the leak check can still reach everything
    ScratchFolder folder;

    UnitsByName() {
        log_set_max_level(LOG_INFO);
        m = allocate_zeroed<Manager>();
        m->unit_log_field = "UNIT=";
        m->unit_log_format_string = "UNIT=%s";
        m->invocation_log_field = "INVOCATION_ID=";
        m->invocation_log_format_string = "INVOCATION_ID=%s";
        m->lookup_paths.search_path = strv_new(folder.path().c_str()).release();
        const char *directories[] = {"/run", "/var/lib", "/var/cache", "/var/log", "/etc"};
        for (int type = 0; type < _EXEC_DIRECTORY_TYPE_MAX; type++)
            m->prefix[type] = strdup(directories[type]);
    }

    static Unit *make(const std::string &name, UnitLoadState state = UNIT_LOADED) {
        Unit *u = nullptr;
        EXPECT_EQ(
            unit_new_for_name(m, unit_vtable[unit_name_to_type(name.c_str())]->object_size, name.c_str(), &u),
            0)
            << name;
        u->load_state = state;
        return u;
    }
    static Unit *named(const char *name) { return hashmap_get<Unit>(m->units, name); }
    // The other ends of all edges of a kind, in order of their names.
    static std::string others(const Unit *u, UnitDependency kind) {
        std::set<std::string> names;
        for (const Unit *other : keys<Unit>(hashmap_get<Hashmap>(u->dependencies, number_pointer(kind))))
            names.insert(other->id);
        std::string all;
        for (const std::string &name : names)
            all += (all.empty() ? "" : " ") + name;
        return all;
    }
};
