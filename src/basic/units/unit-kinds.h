#pragma once
// What units are and what state they are in: every enumeration that describes them, with the words that unit
// files, the bus and stored state use. The values are stored, too: they keep their numbers.
#include "basic/terminal/display-glyphs.h"
#include "basic/text/name-table.h"
#include "fundamental/api.h"

#include <errno.h>

enum UnitType : int {
    UNIT_SERVICE,
    UNIT_MOUNT,
    UNIT_SWAP,
    UNIT_SOCKET,
    UNIT_TARGET,
    UNIT_DEVICE,
    UNIT_AUTOMOUNT,
    UNIT_TIMER,
    UNIT_PATH,
    UNIT_SLICE,
    UNIT_SCOPE,
    _UNIT_TYPE_MAX,
    _UNIT_TYPE_INVALID = -EINVAL,
};

enum UnitLoadState : int {
    UNIT_STUB, // not loaded yet
    UNIT_LOADED,
    UNIT_NOT_FOUND,
    UNIT_BAD_SETTING,
    UNIT_ERROR,
    UNIT_MERGED,
    UNIT_MASKED,
    _UNIT_LOAD_STATE_MAX,
    _UNIT_LOAD_STATE_INVALID = -EINVAL,
};

enum UnitActiveState : int {
    UNIT_ACTIVE,
    UNIT_RELOADING,
    UNIT_INACTIVE,
    UNIT_FAILED,
    UNIT_ACTIVATING,
    UNIT_DEACTIVATING,
    UNIT_MAINTENANCE,
    _UNIT_ACTIVE_STATE_MAX,
    _UNIT_ACTIVE_STATE_INVALID = -EINVAL,
};

enum FreezerState : int {
    FREEZER_RUNNING,
    FREEZER_FREEZING,
    FREEZER_FROZEN,
    FREEZER_THAWING,
    _FREEZER_STATE_MAX,
    _FREEZER_STATE_INVALID = -EINVAL,
};

enum UnitMarker : int {
    UNIT_MARKER_NEEDS_RELOAD,
    UNIT_MARKER_NEEDS_RESTART,
    _UNIT_MARKER_MAX,
    _UNIT_MARKER_INVALID = -EINVAL,
};

// Whose notification messages a service's manager listens to.
enum NotifyAccess : int {
    NOTIFY_NONE,
    NOTIFY_ALL,
    NOTIFY_MAIN,
    NOTIFY_EXEC,
    _NOTIFY_ACCESS_MAX,
    _NOTIFY_ACCESS_INVALID = -EINVAL,
};

enum AutomountState : int {
    AUTOMOUNT_DEAD,
    AUTOMOUNT_WAITING,
    AUTOMOUNT_RUNNING,
    AUTOMOUNT_FAILED,
    _AUTOMOUNT_STATE_MAX,
    _AUTOMOUNT_STATE_INVALID = -EINVAL,
};

enum DeviceState : int {
    DEVICE_DEAD,
    DEVICE_TENTATIVE, // seen by something else than the device manager
    DEVICE_PLUGGED,
    _DEVICE_STATE_MAX,
    _DEVICE_STATE_INVALID = -EINVAL,
};

enum MountState : int {
    MOUNT_DEAD,
    MOUNT_MOUNTING,
    MOUNT_MOUNTING_DONE,
    MOUNT_MOUNTED,
    MOUNT_REMOUNTING,
    MOUNT_UNMOUNTING,
    MOUNT_REMOUNTING_SIGTERM,
    MOUNT_REMOUNTING_SIGKILL,
    MOUNT_UNMOUNTING_SIGTERM,
    MOUNT_UNMOUNTING_SIGKILL,
    MOUNT_FAILED,
    MOUNT_CLEANING,
    _MOUNT_STATE_MAX,
    _MOUNT_STATE_INVALID = -EINVAL,
};

enum PathState : int {
    PATH_DEAD,
    PATH_WAITING,
    PATH_RUNNING,
    PATH_FAILED,
    _PATH_STATE_MAX,
    _PATH_STATE_INVALID = -EINVAL,
};

enum ScopeState : int {
    SCOPE_DEAD,
    SCOPE_START_CHOWN,
    SCOPE_RUNNING,
    SCOPE_ABANDONED,
    SCOPE_STOP_SIGTERM,
    SCOPE_STOP_SIGKILL,
    SCOPE_FAILED,
    _SCOPE_STATE_MAX,
    _SCOPE_STATE_INVALID = -EINVAL,
};

enum ServiceState : int {
    SERVICE_DEAD,
    SERVICE_CONDITION,
    SERVICE_START_PRE,
    SERVICE_START,
    SERVICE_START_POST,
    SERVICE_RUNNING,
    SERVICE_EXITED, // nothing is running any more, but it counts as active
    SERVICE_RELOAD,
    SERVICE_RELOAD_SIGNAL,
    SERVICE_RELOAD_NOTIFY,
    SERVICE_STOP,
    SERVICE_STOP_WATCHDOG,
    SERVICE_STOP_SIGTERM,
    SERVICE_STOP_SIGKILL,
    SERVICE_STOP_POST,
    SERVICE_FINAL_WATCHDOG,
    SERVICE_FINAL_SIGTERM,
    SERVICE_FINAL_SIGKILL,
    SERVICE_FAILED,
    SERVICE_DEAD_BEFORE_AUTO_RESTART,
    SERVICE_FAILED_BEFORE_AUTO_RESTART,
    SERVICE_DEAD_RESOURCES_PINNED,
    SERVICE_AUTO_RESTART,
    SERVICE_AUTO_RESTART_QUEUED,
    SERVICE_CLEANING,
    _SERVICE_STATE_MAX,
    _SERVICE_STATE_INVALID = -EINVAL,
};

enum SliceState : int {
    SLICE_DEAD,
    SLICE_ACTIVE,
    _SLICE_STATE_MAX,
    _SLICE_STATE_INVALID = -EINVAL,
};

enum SocketState : int {
    SOCKET_DEAD,
    SOCKET_START_PRE,
    SOCKET_START_CHOWN,
    SOCKET_START_POST,
    SOCKET_LISTENING,
    SOCKET_RUNNING,
    SOCKET_STOP_PRE,
    SOCKET_STOP_PRE_SIGTERM,
    SOCKET_STOP_PRE_SIGKILL,
    SOCKET_STOP_POST,
    SOCKET_FINAL_SIGTERM,
    SOCKET_FINAL_SIGKILL,
    SOCKET_FAILED,
    SOCKET_CLEANING,
    _SOCKET_STATE_MAX,
    _SOCKET_STATE_INVALID = -EINVAL,
};

enum SwapState : int {
    SWAP_DEAD,
    SWAP_ACTIVATING,
    SWAP_ACTIVATING_DONE,
    SWAP_ACTIVE,
    SWAP_DEACTIVATING,
    SWAP_DEACTIVATING_SIGTERM,
    SWAP_DEACTIVATING_SIGKILL,
    SWAP_FAILED,
    SWAP_CLEANING,
    _SWAP_STATE_MAX,
    _SWAP_STATE_INVALID = -EINVAL,
};

enum TargetState : int {
    TARGET_DEAD,
    TARGET_ACTIVE,
    _TARGET_STATE_MAX,
    _TARGET_STATE_INVALID = -EINVAL,
};

enum TimerState : int {
    TIMER_DEAD,
    TIMER_WAITING,
    TIMER_RUNNING,
    TIMER_ELAPSED,
    TIMER_FAILED,
    _TIMER_STATE_MAX,
    _TIMER_STATE_INVALID = -EINVAL,
};

// Each is also the name of a setting or a bus property. Behind every one that units set comes its other side.
enum UnitDependency : int {
    UNIT_REQUIRES,
    UNIT_REQUISITE,
    UNIT_WANTS,
    UNIT_BINDS_TO,
    UNIT_PART_OF,
    UNIT_UPHOLDS,
    UNIT_REQUIRED_BY,
    UNIT_REQUISITE_OF,
    UNIT_WANTED_BY,
    UNIT_BOUND_BY,
    UNIT_CONSISTS_OF,
    UNIT_UPHELD_BY,
    UNIT_CONFLICTS,
    UNIT_CONFLICTED_BY,
    UNIT_BEFORE,
    UNIT_AFTER,
    UNIT_ON_SUCCESS,
    UNIT_ON_SUCCESS_OF,
    UNIT_ON_FAILURE,
    UNIT_ON_FAILURE_OF,
    UNIT_TRIGGERS,
    UNIT_TRIGGERED_BY,
    UNIT_PROPAGATES_RELOAD_TO,
    UNIT_RELOAD_PROPAGATED_FROM,
    UNIT_PROPAGATES_STOP_TO,
    UNIT_STOP_PROPAGATED_FROM,
    UNIT_JOINS_NAMESPACE_OF,
    UNIT_REFERENCES,
    UNIT_REFERENCED_BY,
    UNIT_IN_SLICE,
    UNIT_SLICE_OF,
    _UNIT_DEPENDENCY_MAX,
    _UNIT_DEPENDENCY_INVALID = -EINVAL,
};

CV_API_BEGIN
DECLARE_NAMES(unit_type, UnitType);
DECLARE_NAMES(unit_load_state, UnitLoadState);
DECLARE_NAMES(unit_active_state, UnitActiveState);
DECLARE_NAMES(freezer_state, FreezerState);
DECLARE_NAMES(unit_marker, UnitMarker);
DECLARE_NAMES(notify_access, NotifyAccess);
DECLARE_NAMES(automount_state, AutomountState);
DECLARE_NAMES(device_state, DeviceState);
DECLARE_NAMES(mount_state, MountState);
DECLARE_NAMES(path_state, PathState);
DECLARE_NAMES(scope_state, ScopeState);
DECLARE_NAMES(service_state, ServiceState);
DECLARE_NAMES(slice_state, SliceState);
DECLARE_NAMES(socket_state, SocketState);
DECLARE_NAMES(swap_state, SwapState);
DECLARE_NAMES(target_state, TargetState);
DECLARE_NAMES(timer_state, TimerState);
DECLARE_NAMES(unit_dependency, UnitDependency);

const char *unit_dbus_interface_from_type(UnitType type);   // "org.freedesktop.corvane1.Service"
const char *unit_type_to_capitalized_string(UnitType type); // "Service"
bool unit_type_may_alias(UnitType type);
bool unit_type_may_template(UnitType type);
SpecialGlyph unit_active_state_to_glyph(UnitActiveState state);
CV_API_END
