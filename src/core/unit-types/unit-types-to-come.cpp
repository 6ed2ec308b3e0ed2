// Stand-ins for the types of units that have no file of their own yet. Whoever writes one defines its table
// there, which takes the place of the weak one here, and removes its line.
#include "core/control-groups/cgroup-settings.h"
#include "core/execution/execution-records.h"
#include "core/execution/kill-settings.h"
#include "core/units/unit-loading.h"

#include <stddef.h>

struct PlainUnit {
    Unit meta;
    ExecContext exec_context;
    CGroupContext cgroup_context;
    KillContext kill_context;
    ExecRuntime *exec_runtime;
};

static int load(Unit *u) { return unit_load_fragment_and_dropin(u, true); }
static UnitActiveState active_state(Unit *) { return UNIT_INACTIVE; }
static const char *sub_state(Unit *) { return "dead"; }

static constexpr UnitVTable type(const char *section, const char *sections, bool has_processes,
                                 bool has_cgroup) {
    UnitVTable table = {};
    table.object_size = sizeof(PlainUnit);
    if (has_processes) {
        table.exec_context_offset = offsetof(PlainUnit, exec_context);
        table.kill_context_offset = offsetof(PlainUnit, kill_context);
        table.exec_runtime_offset = offsetof(PlainUnit, exec_runtime);
    }
    if (has_cgroup)
        table.cgroup_context_offset = offsetof(PlainUnit, cgroup_context);
    table.private_section = section;
    table.sections = sections;
    table.load = load;
    table.active_state = active_state;
    table.sub_state_to_string = sub_state;
    table.can_fail = true;
    return table;
}

#define TYPE_TO_COME(name, ...)                                                                              \
    extern constinit const UnitVTable name __attribute__((weak)) = type(__VA_ARGS__)
TYPE_TO_COME(service_vtable, "Service", "Unit\0Service\0Install\0", true, true);
TYPE_TO_COME(mount_vtable, "Mount", "Unit\0Mount\0Install\0", true, true);
TYPE_TO_COME(swap_vtable, "Swap", "Unit\0Swap\0Install\0", true, true);
TYPE_TO_COME(socket_vtable, "Socket", "Unit\0Socket\0Install\0", true, true);
TYPE_TO_COME(target_vtable, nullptr, "Unit\0Target\0Install\0", false, false);
TYPE_TO_COME(device_vtable, nullptr, "Unit\0Device\0Install\0", false, false);
TYPE_TO_COME(automount_vtable, "Automount", "Unit\0Automount\0Install\0", false, false);
TYPE_TO_COME(timer_vtable, "Timer", "Unit\0Timer\0Install\0", false, false);
TYPE_TO_COME(path_vtable, "Path", "Unit\0Path\0Install\0", false, false);
TYPE_TO_COME(slice_vtable, "Slice", "Unit\0Slice\0Install\0", false, true);
TYPE_TO_COME(scope_vtable, "Scope", "Unit\0Scope\0Install\0", false, true);
