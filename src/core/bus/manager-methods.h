#pragma once
// What stands behind the methods of the manager's object. The user data of each is the manager.
#include "core/bus/unit-jobs.h"
#include "core/manager/manager.h"
#include "libcorvane/cv-bus/cv-bus.h"
#include "shared/install/unit-enablement.h"

#define MANAGER_METHOD(name)                                                                                 \
    int name([[maybe_unused]] cv_bus_message *message, [[maybe_unused]] void *manager,                       \
             [[maybe_unused]] cv_bus_error *error)

// ---- Units and jobs ----

MANAGER_METHOD(manager_method_get_unit);
MANAGER_METHOD(manager_method_get_unit_by_pid);
MANAGER_METHOD(manager_method_get_unit_by_invocation_id);
MANAGER_METHOD(manager_method_get_unit_by_control_group);
MANAGER_METHOD(manager_method_get_unit_by_pidfd);
MANAGER_METHOD(manager_method_load_unit);
MANAGER_METHOD(manager_method_start_unit_replace);
MANAGER_METHOD(manager_method_start_transient_unit);
MANAGER_METHOD(manager_method_abandon_scope);
MANAGER_METHOD(manager_method_dump_unit_descriptor_store);
MANAGER_METHOD(manager_method_get_job);
MANAGER_METHOD(manager_method_clear_jobs);
MANAGER_METHOD(manager_method_reset_failed);
MANAGER_METHOD(manager_method_enqueue_marked_jobs);

// An empty name stands for the unit of the caller. The first finds only units that the manager has already.
int bus_get_unit_by_name(Manager *m, cv_bus_message *message, const char *name, Unit **ret,
                         cv_bus_error *error);
int bus_load_unit_by_name(Manager *m, cv_bus_message *message, const char *name, Unit **ret,
                          cv_bus_error *error);

// These read the name of the unit or the number of the job, and leave the rest of the call to a handler.
int manager_queue_job(Manager *m, cv_bus_message *message, JobType type, bool reload_if_possible,
                      cv_bus_error *error);
enum UnitLookup : unsigned {
    UNIT_LOOKUP_GET = 0,            // among those that the manager has
    UNIT_LOOKUP_LOAD = 1u << 0,     // from its file, where that is to be done first
    UNIT_LOOKUP_VALIDATE = 1u << 1, // it has to be loaded well
};
CV_FLAGS(UnitLookup);
int manager_call_unit(Manager *m, cv_bus_message *message, cv_bus_message_handler handler, UnitLookup lookup,
                      cv_bus_error *error);
int manager_call_job(Manager *m, cv_bus_message *message, cv_bus_message_handler handler,
                     cv_bus_error *error);

// ---- Lists, subscriptions and dumps ----

// Reads what a list is to be chosen by. Anybody may ask, and each text is compared with every unit.
int manager_read_filter(cv_bus_message *message, char ***ret, cv_bus_error *error);
MANAGER_METHOD(manager_method_list_units);
MANAGER_METHOD(manager_method_list_units_filtered);
MANAGER_METHOD(manager_method_list_units_by_patterns);
MANAGER_METHOD(manager_method_list_units_by_names);
MANAGER_METHOD(manager_method_list_jobs);
MANAGER_METHOD(manager_method_subscribe);
MANAGER_METHOD(manager_method_unsubscribe);
MANAGER_METHOD(manager_method_dump);
MANAGER_METHOD(manager_method_dump_matching);
MANAGER_METHOD(manager_method_dump_by_descriptor);
MANAGER_METHOD(manager_method_dump_matching_by_descriptor);

// ---- The manager itself ----

MANAGER_METHOD(manager_method_reload);
MANAGER_METHOD(manager_method_reexecute);
MANAGER_METHOD(manager_method_exit);
MANAGER_METHOD(manager_method_reboot);
MANAGER_METHOD(manager_method_soft_reboot);
MANAGER_METHOD(manager_method_poweroff);
MANAGER_METHOD(manager_method_halt);
MANAGER_METHOD(manager_method_kexec);
MANAGER_METHOD(manager_method_switch_root);
MANAGER_METHOD(manager_method_set_environment);
MANAGER_METHOD(manager_method_unset_environment);
MANAGER_METHOD(manager_method_unset_and_set_environment);
MANAGER_METHOD(manager_method_set_show_status);
MANAGER_METHOD(manager_method_set_exit_code);

// ---- Unit files ----

MANAGER_METHOD(manager_method_list_unit_files);
MANAGER_METHOD(manager_method_list_unit_files_by_patterns);
MANAGER_METHOD(manager_method_get_unit_file_state);
MANAGER_METHOD(manager_method_get_unit_file_links);
MANAGER_METHOD(manager_method_get_default_target);
MANAGER_METHOD(manager_method_set_default_target);
MANAGER_METHOD(manager_method_preset_unit_files);
MANAGER_METHOD(manager_method_preset_unit_files_with_mode);
MANAGER_METHOD(manager_method_preset_all_unit_files);
MANAGER_METHOD(manager_method_revert_unit_files);
MANAGER_METHOD(manager_method_add_dependency_unit_files);

// For operations on a list of files, which follows: what the call says besides, and whether the answer tells
// if the units can be enabled at all.
enum InstallForm : unsigned {
    INSTALL_RUNTIME = 0,        // "b": for this boot only
    INSTALL_FORCE = 1u << 0,    // "bb": also whether to replace what is in the way
    INSTALL_FLAGS = 1u << 1,    // "t": flags, of which INSTALL_FORCE allows the one to replace
    INSTALL_TELL_INFO = 1u << 2 // "b" before the list of changes
};
CV_FLAGS(InstallForm);
typedef int (*UnitFileOperation)(RuntimeScope scope, UnitFileFlags flags, const char *root_dir, char **names,
                                 InstallChange **changes, size_t *n_changes);
int manager_install(Manager *m, cv_bus_message *message, UnitFileOperation operation, InstallForm form,
                    cv_bus_error *error);

// ---- Users that exist only while a unit needs them ----

MANAGER_METHOD(manager_method_lookup_dynamic_user_by_name);
MANAGER_METHOD(manager_method_lookup_dynamic_user_by_uid);
MANAGER_METHOD(manager_method_get_dynamic_users);
