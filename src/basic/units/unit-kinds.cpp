#include "basic/units/unit-kinds.h"

#include "fundamental/check.h"
#include "fundamental/flags.h"

static constexpr NameTable<UnitType, _UNIT_TYPE_MAX> unit_types{{
    {UNIT_SERVICE, "service"},
    {UNIT_MOUNT, "mount"},
    {UNIT_SWAP, "swap"},
    {UNIT_SOCKET, "socket"},
    {UNIT_TARGET, "target"},
    {UNIT_DEVICE, "device"},
    {UNIT_AUTOMOUNT, "automount"},
    {UNIT_TIMER, "timer"},
    {UNIT_PATH, "path"},
    {UNIT_SLICE, "slice"},
    {UNIT_SCOPE, "scope"},
}};
DEFINE_NAMES(unit_type, UnitType, unit_types);

static constexpr NameTable<UnitLoadState, _UNIT_LOAD_STATE_MAX> load_states{{
    {UNIT_STUB, "stub"},
    {UNIT_LOADED, "loaded"},
    {UNIT_NOT_FOUND, "not-found"},
    {UNIT_BAD_SETTING, "bad-setting"},
    {UNIT_ERROR, "error"},
    {UNIT_MERGED, "merged"},
    {UNIT_MASKED, "masked"},
}};
DEFINE_NAMES(unit_load_state, UnitLoadState, load_states);

static constexpr NameTable<UnitActiveState, _UNIT_ACTIVE_STATE_MAX> active_states{{
    {UNIT_ACTIVE, "active"},
    {UNIT_RELOADING, "reloading"},
    {UNIT_INACTIVE, "inactive"},
    {UNIT_FAILED, "failed"},
    {UNIT_ACTIVATING, "activating"},
    {UNIT_DEACTIVATING, "deactivating"},
    {UNIT_MAINTENANCE, "maintenance"},
}};
DEFINE_NAMES(unit_active_state, UnitActiveState, active_states);

static constexpr NameTable<FreezerState, _FREEZER_STATE_MAX> freezer_states{{
    {FREEZER_RUNNING, "running"},
    {FREEZER_FREEZING, "freezing"},
    {FREEZER_FROZEN, "frozen"},
    {FREEZER_THAWING, "thawing"},
}};
DEFINE_NAMES(freezer_state, FreezerState, freezer_states);

static constexpr NameTable<UnitMarker, _UNIT_MARKER_MAX> markers{{
    {UNIT_MARKER_NEEDS_RELOAD, "needs-reload"},
    {UNIT_MARKER_NEEDS_RESTART, "needs-restart"},
}};
DEFINE_NAMES(unit_marker, UnitMarker, markers);

static constexpr NameTable<NotifyAccess, _NOTIFY_ACCESS_MAX> notify_accesses{{
    {NOTIFY_NONE, "none"},
    {NOTIFY_ALL, "all"},
    {NOTIFY_MAIN, "main"},
    {NOTIFY_EXEC, "exec"},
}};
DEFINE_NAMES(notify_access, NotifyAccess, notify_accesses);

static constexpr NameTable<AutomountState, _AUTOMOUNT_STATE_MAX> automount_states{{
    {AUTOMOUNT_DEAD, "dead"},
    {AUTOMOUNT_WAITING, "waiting"},
    {AUTOMOUNT_RUNNING, "running"},
    {AUTOMOUNT_FAILED, "failed"},
}};
DEFINE_NAMES(automount_state, AutomountState, automount_states);

static constexpr NameTable<DeviceState, _DEVICE_STATE_MAX> device_states{{
    {DEVICE_DEAD, "dead"},
    {DEVICE_TENTATIVE, "tentative"},
    {DEVICE_PLUGGED, "plugged"},
}};
DEFINE_NAMES(device_state, DeviceState, device_states);

static constexpr NameTable<MountState, _MOUNT_STATE_MAX> mount_states{{
    {MOUNT_DEAD, "dead"},
    {MOUNT_MOUNTING, "mounting"},
    {MOUNT_MOUNTING_DONE, "mounting-done"},
    {MOUNT_MOUNTED, "mounted"},
    {MOUNT_REMOUNTING, "remounting"},
    {MOUNT_UNMOUNTING, "unmounting"},
    {MOUNT_REMOUNTING_SIGTERM, "remounting-sigterm"},
    {MOUNT_REMOUNTING_SIGKILL, "remounting-sigkill"},
    {MOUNT_UNMOUNTING_SIGTERM, "unmounting-sigterm"},
    {MOUNT_UNMOUNTING_SIGKILL, "unmounting-sigkill"},
    {MOUNT_FAILED, "failed"},
    {MOUNT_CLEANING, "cleaning"},
}};
DEFINE_NAMES(mount_state, MountState, mount_states);

static constexpr NameTable<PathState, _PATH_STATE_MAX> path_states{{
    {PATH_DEAD, "dead"},
    {PATH_WAITING, "waiting"},
    {PATH_RUNNING, "running"},
    {PATH_FAILED, "failed"},
}};
DEFINE_NAMES(path_state, PathState, path_states);

static constexpr NameTable<ScopeState, _SCOPE_STATE_MAX> scope_states{{
    {SCOPE_DEAD, "dead"},
    {SCOPE_START_CHOWN, "start-chown"},
    {SCOPE_RUNNING, "running"},
    {SCOPE_ABANDONED, "abandoned"},
    {SCOPE_STOP_SIGTERM, "stop-sigterm"},
    {SCOPE_STOP_SIGKILL, "stop-sigkill"},
    {SCOPE_FAILED, "failed"},
}};
DEFINE_NAMES(scope_state, ScopeState, scope_states);

static constexpr NameTable<ServiceState, _SERVICE_STATE_MAX> service_states{{
    {SERVICE_DEAD, "dead"},
    {SERVICE_CONDITION, "condition"},
    {SERVICE_START_PRE, "start-pre"},
    {SERVICE_START, "start"},
    {SERVICE_START_POST, "start-post"},
    {SERVICE_RUNNING, "running"},
    {SERVICE_EXITED, "exited"},
    {SERVICE_RELOAD, "reload"},
    {SERVICE_RELOAD_SIGNAL, "reload-signal"},
    {SERVICE_RELOAD_NOTIFY, "reload-notify"},
    {SERVICE_STOP, "stop"},
    {SERVICE_STOP_WATCHDOG, "stop-watchdog"},
    {SERVICE_STOP_SIGTERM, "stop-sigterm"},
    {SERVICE_STOP_SIGKILL, "stop-sigkill"},
    {SERVICE_STOP_POST, "stop-post"},
    {SERVICE_FINAL_WATCHDOG, "final-watchdog"},
    {SERVICE_FINAL_SIGTERM, "final-sigterm"},
    {SERVICE_FINAL_SIGKILL, "final-sigkill"},
    {SERVICE_FAILED, "failed"},
    {SERVICE_DEAD_BEFORE_AUTO_RESTART, "dead-before-auto-restart"},
    {SERVICE_FAILED_BEFORE_AUTO_RESTART, "failed-before-auto-restart"},
    {SERVICE_DEAD_RESOURCES_PINNED, "dead-resources-pinned"},
    {SERVICE_AUTO_RESTART, "auto-restart"},
    {SERVICE_AUTO_RESTART_QUEUED, "auto-restart-queued"},
    {SERVICE_CLEANING, "cleaning"},
}};
DEFINE_NAMES(service_state, ServiceState, service_states);

static constexpr NameTable<SliceState, _SLICE_STATE_MAX> slice_states{{
    {SLICE_DEAD, "dead"},
    {SLICE_ACTIVE, "active"},
}};
DEFINE_NAMES(slice_state, SliceState, slice_states);

static constexpr NameTable<SocketState, _SOCKET_STATE_MAX> socket_states{{
    {SOCKET_DEAD, "dead"},
    {SOCKET_START_PRE, "start-pre"},
    {SOCKET_START_CHOWN, "start-chown"},
    {SOCKET_START_POST, "start-post"},
    {SOCKET_LISTENING, "listening"},
    {SOCKET_RUNNING, "running"},
    {SOCKET_STOP_PRE, "stop-pre"},
    {SOCKET_STOP_PRE_SIGTERM, "stop-pre-sigterm"},
    {SOCKET_STOP_PRE_SIGKILL, "stop-pre-sigkill"},
    {SOCKET_STOP_POST, "stop-post"},
    {SOCKET_FINAL_SIGTERM, "final-sigterm"},
    {SOCKET_FINAL_SIGKILL, "final-sigkill"},
    {SOCKET_FAILED, "failed"},
    {SOCKET_CLEANING, "cleaning"},
}};
DEFINE_NAMES(socket_state, SocketState, socket_states);

static constexpr NameTable<SwapState, _SWAP_STATE_MAX> swap_states{{
    {SWAP_DEAD, "dead"},
    {SWAP_ACTIVATING, "activating"},
    {SWAP_ACTIVATING_DONE, "activating-done"},
    {SWAP_ACTIVE, "active"},
    {SWAP_DEACTIVATING, "deactivating"},
    {SWAP_DEACTIVATING_SIGTERM, "deactivating-sigterm"},
    {SWAP_DEACTIVATING_SIGKILL, "deactivating-sigkill"},
    {SWAP_FAILED, "failed"},
    {SWAP_CLEANING, "cleaning"},
}};
DEFINE_NAMES(swap_state, SwapState, swap_states);

static constexpr NameTable<TargetState, _TARGET_STATE_MAX> target_states{{
    {TARGET_DEAD, "dead"},
    {TARGET_ACTIVE, "active"},
}};
DEFINE_NAMES(target_state, TargetState, target_states);

static constexpr NameTable<TimerState, _TIMER_STATE_MAX> timer_states{{
    {TIMER_DEAD, "dead"},
    {TIMER_WAITING, "waiting"},
    {TIMER_RUNNING, "running"},
    {TIMER_ELAPSED, "elapsed"},
    {TIMER_FAILED, "failed"},
}};
DEFINE_NAMES(timer_state, TimerState, timer_states);

static constexpr NameTable<UnitDependency, _UNIT_DEPENDENCY_MAX> dependencies{{
    {UNIT_REQUIRES, "Requires"},
    {UNIT_REQUISITE, "Requisite"},
    {UNIT_WANTS, "Wants"},
    {UNIT_BINDS_TO, "BindsTo"},
    {UNIT_PART_OF, "PartOf"},
    {UNIT_UPHOLDS, "Upholds"},
    {UNIT_REQUIRED_BY, "RequiredBy"},
    {UNIT_REQUISITE_OF, "RequisiteOf"},
    {UNIT_WANTED_BY, "WantedBy"},
    {UNIT_BOUND_BY, "BoundBy"},
    {UNIT_CONSISTS_OF, "ConsistsOf"},
    {UNIT_UPHELD_BY, "UpheldBy"},
    {UNIT_CONFLICTS, "Conflicts"},
    {UNIT_CONFLICTED_BY, "ConflictedBy"},
    {UNIT_BEFORE, "Before"},
    {UNIT_AFTER, "After"},
    {UNIT_ON_SUCCESS, "OnSuccess"},
    {UNIT_ON_SUCCESS_OF, "OnSuccessOf"},
    {UNIT_ON_FAILURE, "OnFailure"},
    {UNIT_ON_FAILURE_OF, "OnFailureOf"},
    {UNIT_TRIGGERS, "Triggers"},
    {UNIT_TRIGGERED_BY, "TriggeredBy"},
    {UNIT_PROPAGATES_RELOAD_TO, "PropagatesReloadTo"},
    {UNIT_RELOAD_PROPAGATED_FROM, "ReloadPropagatedFrom"},
    {UNIT_PROPAGATES_STOP_TO, "PropagatesStopTo"},
    {UNIT_STOP_PROPAGATED_FROM, "StopPropagatedFrom"},
    {UNIT_JOINS_NAMESPACE_OF, "JoinsNamespaceOf"},
    {UNIT_REFERENCES, "References"},
    {UNIT_REFERENCED_BY, "ReferencedBy"},
    {UNIT_IN_SLICE, "InSlice"},
    {UNIT_SLICE_OF, "SliceOf"},
}};
DEFINE_NAMES(unit_dependency, UnitDependency, dependencies);

#define INTERFACE_PREFIX "org.freedesktop.corvane1."

static constexpr NameTable<UnitType, _UNIT_TYPE_MAX> interfaces{{
    {UNIT_SERVICE, INTERFACE_PREFIX "Service"},
    {UNIT_MOUNT, INTERFACE_PREFIX "Mount"},
    {UNIT_SWAP, INTERFACE_PREFIX "Swap"},
    {UNIT_SOCKET, INTERFACE_PREFIX "Socket"},
    {UNIT_TARGET, INTERFACE_PREFIX "Target"},
    {UNIT_DEVICE, INTERFACE_PREFIX "Device"},
    {UNIT_AUTOMOUNT, INTERFACE_PREFIX "Automount"},
    {UNIT_TIMER, INTERFACE_PREFIX "Timer"},
    {UNIT_PATH, INTERFACE_PREFIX "Path"},
    {UNIT_SLICE, INTERFACE_PREFIX "Slice"},
    {UNIT_SCOPE, INTERFACE_PREFIX "Scope"},
}};
static_assert(interfaces.complete());

const char *unit_dbus_interface_from_type(UnitType type) { return interfaces.name(type); }

const char *unit_type_to_capitalized_string(UnitType type) {
    const char *interface = interfaces.name(type);
    return interface ? interface + strlen(INTERFACE_PREFIX) : nullptr;
}

// Units that stand for a file system, a swap area or a group of processes have one name.
bool unit_type_may_alias(UnitType type) {
    return IN_SET(type, UNIT_SERVICE, UNIT_SOCKET, UNIT_TARGET, UNIT_DEVICE, UNIT_TIMER, UNIT_PATH);
}

bool unit_type_may_template(UnitType type) {
    return IN_SET(type, UNIT_SERVICE, UNIT_SOCKET, UNIT_TARGET, UNIT_TIMER, UNIT_PATH);
}

SpecialGlyph unit_active_state_to_glyph(UnitActiveState state) {
    static constexpr SpecialGlyph glyphs[] = {
        GLYPH_DOT_FILLED, GLYPH_CYCLE,      GLYPH_DOT_HOLLOW, GLYPH_TIMES,
        GLYPH_DOT_FILLED, GLYPH_DOT_FILLED, GLYPH_DOT_HOLLOW,
    };
    static_assert(ELEMENTSOF(glyphs) == _UNIT_ACTIVE_STATE_MAX);
    if (state < 0)
        return _GLYPH_INVALID;
    check(state < _UNIT_ACTIVE_STATE_MAX);
    return glyphs[state];
}
