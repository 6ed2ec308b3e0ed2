// Stand-ins for the types of units that have no file of their own yet. Whoever writes one defines its table
// there, which takes the place of the weak one here, and removes its line.
#include "core/unit-types/socket.h"
#include "core/units/unit-loading.h"

#include <stddef.h>

static int load(Unit *u) { return unit_load_fragment_and_dropin(u, true); }
static UnitActiveState active_state(Unit *) { return UNIT_INACTIVE; }
static const char *sub_state(Unit *) { return "dead"; }

template <typename Record> static constexpr UnitVTable type(const char *section, const char *sections) {
    UnitVTable table = {};
    table.object_size = sizeof(Record);
    if constexpr (requires(Record r) { r.exec_context; }) {
        table.exec_context_offset = offsetof(Record, exec_context);
        table.exec_runtime_offset = offsetof(Record, exec_runtime);
    }
    if constexpr (requires(Record r) { r.kill_context; })
        table.kill_context_offset = offsetof(Record, kill_context);
    if constexpr (requires(Record r) { r.cgroup_context; })
        table.cgroup_context_offset = offsetof(Record, cgroup_context);
    table.private_section = section;
    table.sections = sections;
    table.load = load;
    table.active_state = active_state;
    table.sub_state_to_string = sub_state;
    table.can_fail = true;
    return table;
}

#define TYPE_TO_COME(name, Record, ...)                                                                      \
    extern constinit const UnitVTable name __attribute__((weak)) = type<Record>(__VA_ARGS__)
TYPE_TO_COME(socket_vtable, Socket, "Socket", "Unit\0Socket\0Install\0");
