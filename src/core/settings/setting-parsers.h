#pragma once
// The parsers of the settings that only units and the manager have. Each stores in the field behind data; a
// comment says so where data is something larger. A value that isn't valid leaves a warning and the old
// value, unless the comment calls it fatal: then the unit doesn't load.
#include "core/units/unit.h"
#include "shared/config/config-files.h"
#include "shared/config/config-values.h"

// Gives a unit a credential, or the one of that name another content.
int hashmap_put_secret(Hashmap **credentials, const char *id, OwnedSecret data, size_t size, bool encrypted);

// Moves a path below /var/run/ to /run/. 1: it was moved.
int patch_var_run(const char *unit, const char *filename, unsigned line, const char *lvalue, char **path);

CV_API_BEGIN
// [Unit], and texts and paths with specifiers (unit-parsers)
CONFIG_PARSER(config_parse_unit_deps);          // Unit, ltype: UnitDependency
CONFIG_PARSER(config_parse_obsolete_unit_deps); // the same, with a warning
CONFIG_PARSER(config_parse_unit_string_printf); // char *
CONFIG_PARSER(config_parse_unit_strv_printf);   // char **
CONFIG_PARSER(config_parse_unit_path_printf);   // char *, ltype 1: fatal
CONFIG_PARSER(config_parse_colon_separated_paths);
CONFIG_PARSER(config_parse_unit_path_strv_printf);
CONFIG_PARSER(config_parse_documentation);
CONFIG_PARSER(config_parse_unit_requires_mounts_for); // Unit
CONFIG_PARSER(config_parse_unit_slice);               // Unit
CONFIG_PARSER(config_parse_unit_condition_path);      // Condition *, ltype: ConditionType
CONFIG_PARSER(config_parse_unit_condition_string);
CONFIG_PARSER(config_parse_job_mode);
CONFIG_PARSER(config_parse_job_mode_isolate);
CONFIG_PARSER(config_parse_job_timeout_sec);         // Unit
CONFIG_PARSER(config_parse_job_running_timeout_sec); // Unit
CONFIG_PARSER(config_parse_emergency_action);        // ltype: RuntimeScope, when there is no unit
CONFIG_PARSER(config_parse_collect_mode);
CONFIG_PARSER(config_parse_exit_status); // int, -1: none
// Guards against templates whose instances ask for ever new instances. 1: likely, 0: no.
int unit_is_likely_recursive_template_dependency(Unit *u, const char *name, const char *format);
bool contains_instance_specifier_superset(const char *s);

// What one type of unit has (type-parsers)
CONFIG_PARSER(config_parse_service_type);
CONFIG_PARSER(config_parse_service_exit_type);
CONFIG_PARSER(config_parse_service_restart);
CONFIG_PARSER(config_parse_service_restart_mode);
CONFIG_PARSER(config_parse_service_timeout);       // Service
CONFIG_PARSER(config_parse_service_timeout_abort); // Service
CONFIG_PARSER(config_parse_timeout_abort);         // usec_t. 1: set, 0: unset, negative: not valid
CONFIG_PARSER(config_parse_service_timeout_failure_mode);
CONFIG_PARSER(config_parse_service_sockets); // Service
CONFIG_PARSER(config_parse_bus_name);
CONFIG_PARSER(config_parse_pid_file);
CONFIG_PARSER(config_parse_notify_access);
CONFIG_PARSER(config_parse_oom_policy);
CONFIG_PARSER(config_parse_set_status);     // ExitStatusSet
CONFIG_PARSER(config_parse_socket_listen);  // Socket, ltype: SocketPortType
CONFIG_PARSER(config_parse_socket_service); // Socket
CONFIG_PARSER(config_parse_socket_protocol);
CONFIG_PARSER(config_parse_socket_bind);
CONFIG_PARSER(config_parse_socket_bindtodevice);
CONFIG_PARSER(config_parse_socket_timestamping);
CONFIG_PARSER(config_parse_ip_tos);
CONFIG_PARSER(config_parse_fdname);        // Socket
CONFIG_PARSER(config_parse_timer);         // Timer, ltype: TimerBase
CONFIG_PARSER(config_parse_trigger_unit);  // Unit
CONFIG_PARSER(config_parse_path_spec);     // Path
CONFIG_PARSER(config_parse_swap_priority); // Swap
CONFIG_PARSER(config_parse_kill_mode);

// Commands and what they are given (command-parsers)
CONFIG_PARSER(config_parse_exec);            // ExecCommand *[], ltype: the list. Fatal without "-"
CONFIG_PARSER(config_parse_exec_input);      // ExecContext
CONFIG_PARSER(config_parse_exec_input_text); // ExecContext
CONFIG_PARSER(config_parse_exec_input_data); // ExecContext
CONFIG_PARSER(config_parse_exec_output);     // ExecContext
CONFIG_PARSER(config_parse_environ);         // char **, ltype: RuntimeScope, when there is no unit
CONFIG_PARSER(config_parse_pass_environ);
CONFIG_PARSER(config_parse_unset_environ);
CONFIG_PARSER(config_parse_unit_env_file);
CONFIG_PARSER(config_parse_working_directory);      // ExecContext. Fatal without "-"
CONFIG_PARSER(config_parse_user_group_compat);      // fatal
CONFIG_PARSER(config_parse_user_group_strv_compat); // fatal

// The manager's own configuration (manager-parsers)
CONFIG_PARSER(config_parse_show_status);
CONFIG_PARSER(config_parse_status_unit_format);
CONFIG_PARSER(config_parse_crash_chvt);
CONFIG_PARSER(config_parse_output_restricted); // ExecOutput
CONFIG_PARSER(config_parse_watchdog_sec);
int parse_crash_chvt(const char *value, int *ret);              // 0: "yes", -1: "no"
int parse_confirm_spawn(const char *value, char **ret_console); // NULL: nobody confirms

// Attributes of processes (process-parsers)
CONFIG_PARSER(config_parse_exec_nice); // ExecContext, as are the next
CONFIG_PARSER(config_parse_exec_oom_score_adjust);
CONFIG_PARSER(config_parse_exec_coredump_filter);
CONFIG_PARSER(config_parse_exec_io_class);
CONFIG_PARSER(config_parse_exec_io_priority);
CONFIG_PARSER(config_parse_exec_cpu_sched_policy);
CONFIG_PARSER(config_parse_exec_cpu_sched_prio);
CONFIG_PARSER(config_parse_exec_cpu_affinity);
CONFIG_PARSER(config_parse_cpu_affinity2); // CPUSet
CONFIG_PARSER(config_parse_numa_policy);   // NumaPolicy
CONFIG_PARSER(config_parse_numa_mask);     // NumaPolicy
CONFIG_PARSER(config_parse_exec_secure_bits);
CONFIG_PARSER(config_parse_capability_set); // uint64_t

// Sandboxes (sandbox-parsers)
CONFIG_PARSER(config_parse_exec_mount_apivfs); // ExecContext
CONFIG_PARSER(config_parse_exec_mount_propagation_flag);
CONFIG_PARSER(config_parse_protect_proc);
CONFIG_PARSER(config_parse_proc_subset);
CONFIG_PARSER(config_parse_protect_home);
CONFIG_PARSER(config_parse_protect_system);
CONFIG_PARSER(config_parse_restrict_namespaces);   // ExecContext
CONFIG_PARSER(config_parse_namespace_path_strv);   // char **
CONFIG_PARSER(config_parse_temporary_filesystems); // ExecContext
CONFIG_PARSER(config_parse_bind_paths);            // ExecContext

// Credentials, directories and images (credential-parsers); all have an ExecContext
CONFIG_PARSER(config_parse_exec_root_hash);
CONFIG_PARSER(config_parse_exec_root_hash_sig);
CONFIG_PARSER(config_parse_root_image_options);
CONFIG_PARSER(config_parse_extension_images);
CONFIG_PARSER(config_parse_mount_images);
CONFIG_PARSER(config_parse_set_credential);  // ltype 1: encrypted
CONFIG_PARSER(config_parse_load_credential); // ltype 1: encrypted
CONFIG_PARSER(config_parse_import_credential);
CONFIG_PARSER(config_parse_exec_directories); // ExecDirectory
// Adds a credential to those that a unit loads, or gives the one of that name another source.
int hashmap_put_credential(Hashmap **h, const char *id, const char *path, bool encrypted);

// Logging, labels and modes (logging-parsers)
CONFIG_PARSER(config_parse_exec_keyring_mode);
CONFIG_PARSER(config_parse_exec_utmp_mode);
CONFIG_PARSER(config_parse_exec_preserve_mode);
CONFIG_PARSER(config_parse_exec_selinux_context);     // ExecContext, fatal
CONFIG_PARSER(config_parse_exec_apparmor_profile);    // ExecContext, fatal
CONFIG_PARSER(config_parse_exec_smack_process_label); // ExecContext, fatal
CONFIG_PARSER(config_parse_apparmor_profile_of_client);
CONFIG_PARSER(config_parse_log_namespace);       // ExecContext
CONFIG_PARSER(config_parse_log_extra_fields);    // ExecContext
CONFIG_PARSER(config_parse_log_filter_patterns); // ExecContext
CONFIG_PARSER(config_parse_tty_size);
CONFIG_PARSER(config_parse_open_file); // OpenFile *

// Resources of control groups (group-parsers)
CONFIG_PARSER(config_parse_allowed_cpuset);
CONFIG_PARSER(config_parse_cg_cpu_weight);
CONFIG_PARSER(config_parse_cpu_shares);
CONFIG_PARSER(config_parse_cg_weight);
CONFIG_PARSER(config_parse_blockio_weight);
CONFIG_PARSER(config_parse_tasks_max);
CONFIG_PARSER(config_parse_memory_pressure_watch);
CONFIG_PARSER(config_parse_cpu_quota); // CGroupContext, as are the next
CONFIG_PARSER(config_parse_memory_limit);
CONFIG_PARSER(config_parse_io_device_weight);
CONFIG_PARSER(config_parse_io_limit);
CONFIG_PARSER(config_parse_io_device_latency);
CONFIG_PARSER(config_parse_blockio_device_weight);
CONFIG_PARSER(config_parse_blockio_bandwidth);
CONFIG_PARSER(config_parse_delegate);
CONFIG_PARSER(config_parse_delegate_subgroup);
CONFIG_PARSER(config_parse_disable_controllers);
CONFIG_PARSER(config_parse_cgroup_nft_set);

// System calls, and running out of memory (system-call-parsers)
CONFIG_PARSER(config_parse_syscall_filter); // ExecContext
CONFIG_PARSER(config_parse_syscall_archs);  // Set *
CONFIG_PARSER(config_parse_syscall_errno);
CONFIG_PARSER(config_parse_syscall_log);      // ExecContext
CONFIG_PARSER(config_parse_address_families); // ExecContext
CONFIG_PARSER(config_parse_managed_oom_mode);
CONFIG_PARSER(config_parse_managed_oom_mem_pressure_limit);
CONFIG_PARSER(config_parse_managed_oom_preference);

// Devices and networks (network-parsers)
CONFIG_PARSER(config_parse_device_allow); // CGroupContext
CONFIG_PARSER(config_parse_device_policy);
CONFIG_PARSER(config_parse_ip_filter_bpf_progs);         // char **
CONFIG_PARSER(config_parse_bpf_foreign_program);         // CGroupContext
CONFIG_PARSER(config_parse_cgroup_socket_bind);          // CGroupSocketBindItem *
CONFIG_PARSER(config_parse_restrict_network_interfaces); // CGroupContext
CONFIG_PARSER(config_parse_restrict_filesystems);        // ExecContext
CV_API_END
