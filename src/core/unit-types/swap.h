#pragma once
// An area that the kernel swaps memory to.
#include "basic/process/process-reference.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/execution/execution-records.h"
#include "core/execution/kill-settings.h"
#include "core/units/unit.h"

struct cv_device;

enum SwapExecCommand : int {
    SWAP_EXEC_ACTIVATE,
    SWAP_EXEC_DEACTIVATE,
    _SWAP_EXEC_COMMAND_MAX,
    _SWAP_EXEC_COMMAND_INVALID = -EINVAL,
};
enum SwapResult : int {
    SWAP_SUCCESS,
    SWAP_FAILURE_RESOURCES,
    SWAP_FAILURE_TIMEOUT,
    SWAP_FAILURE_EXIT_CODE,
    SWAP_FAILURE_SIGNAL,
    SWAP_FAILURE_CORE_DUMP,
    SWAP_FAILURE_START_LIMIT_HIT,
    _SWAP_RESULT_MAX,
    _SWAP_RESULT_INVALID = -EINVAL,
};

struct SwapParameters {
    char *what, *options;
    int priority;
    bool priority_set;
};

struct Swap {
    static constexpr UnitType unit_type = UNIT_SWAP;
    Unit meta;

    char *what, *devnode; // what may be a link to the device node
    SwapParameters parameters_proc_swaps, parameters_fragment;
    bool from_proc_swaps, from_fragment;
    bool is_active, just_activated; // as the last reading of the swap table found it

    SwapResult result, clean_result;
    usec_t timeout_usec;

    ExecCommand exec_command[_SWAP_EXEC_COMMAND_MAX];
    ExecContext exec_context;
    KillContext kill_context;
    CGroupContext cgroup_context;
    ExecRuntime *exec_runtime;

    SwapState state, deserialized_state;
    ExecCommand *control_command; // an item of exec_command
    SwapExecCommand control_command_id;
    PidRef control_pid;
    cv_event_source *timer_event_source;

    ListLinks<Swap> same_devnode;
};

CV_API_BEGIN
int swap_process_device_new(Manager *m, cv_device *device);
int swap_process_device_remove(Manager *m, cv_device *device);
DECLARE_NAMES(swap_exec_command, SwapExecCommand);
DECLARE_NAMES(swap_result, SwapResult);

int swap_get_priority(const Swap *s); // -1: the kernel's choice
const char *swap_get_options(const Swap *s);
CV_API_END

// Between the unit, its commands and the kernel's table.
const SwapParameters *swap_parameters(const Swap *s); // in force
int swap_set_devnode(Swap *s, const char *devnode);
int swap_find_devnode(Swap *s);  // of what the unit names
Swap *swap_chain(const Swap *s); // the first of all units of one device node

inline bool swap_has_command(SwapState state) { return !IN_SET(state, SWAP_DEAD, SWAP_ACTIVE, SWAP_FAILED); }
void swap_set_state(Swap *s, SwapState state);
void swap_enter_dead(Swap *s, SwapResult f);
void swap_cycle_clear(Swap *s);
int swap_start(Unit *u);
int swap_stop(Unit *u);
int swap_clean(Unit *u, unsigned mask);
int swap_can_start(Unit *u);
int swap_coldplug(Unit *u);
void swap_sigchld_event(Unit *u, pid_t pid, int code, int status);
void swap_reset_failed(Unit *u);

int swap_process_proc_swaps(Manager *m);
void swap_enumerate(Manager *m);
void swap_shutdown(Manager *m);
bool swap_supported(void);
