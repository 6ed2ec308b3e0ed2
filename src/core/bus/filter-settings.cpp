// What the kernel refuses to a new unit's processes, set over the bus: namespaces, system calls, address
// families and file systems.
#include "basic/files/mount-points.h"
#include "basic/process/namespace-names.h"
#include "basic/system/kernel-names.h"
#include "core/bus/execution-settings.h"
#include "core/control-groups/socket-programs.h"
#include "shared/confinement/system-call-filters.h"
#include "shared/confinement/system-call-names.h"

// Names that are allowed, or those that aren't.
struct RuleNames {
    bool allow;
    OwnedStrings names;

    int read(const TransientSetting &setting) {
        int value;
        TRY(cv_bus_message_enter_container(setting.message, 'r', "bas"));
        TRY(cv_bus_message_read(setting.message, "b", &value));
        TRY(setting.read_words(names));
        TRY(cv_bus_message_exit_container(setting.message));
        allow = value;
        return 0;
    }
    bool empty() const { return strv_is_empty(names.get()); }
    int write(const TransientSetting &setting) const {
        return setting.write_words(names.get(), allow || empty() ? "" : "~");
    }
};

// ---- System calls ----

// Only calls that aren't allowed can have an error of their own.
static int split_entry(const char *entry, bool allow, OwnedString &name, int *error) {
    TRY(parse_syscall_and_errno(entry, Out(name), error));
    return allow && *error >= 0 ? -EINVAL : 0;
}

static int add_system_call(const TransientSetting &setting, const char *entry, bool takes_errors, bool invert,
                           Hashmap *calls, bool is_allow_list) {
    OwnedString name;
    int error = -1;
    if (takes_errors)
        TRY(split_entry(entry, !invert, name, &error));
    return seccomp_parse_syscall_filter(name ? name.get() : entry, error, calls,
                                        SECCOMP_PARSE_LOG | SECCOMP_PARSE_PERMISSIVE |
                                            flag_if(invert, SECCOMP_PARSE_INVERT) |
                                            flag_if(is_allow_list, SECCOMP_PARSE_ALLOW_LIST),
                                        setting.unit->id, nullptr, 0);
}

static int set_system_calls(const TransientSetting &setting, ExecContext *c) {
    const bool filters = setting.is("SystemCallFilter");
    if (!filters && !setting.is("SystemCallLog"))
        return 0;
    RuleNames rule;
    TRY(rule.read(setting));
    for (const char *entry : each_string(rule.names)) {
        OwnedString name;
        int error;
        if (filters)
            TRY(split_entry(entry, rule.allow, name, &error));
    }
    if (!setting.applies())
        return 1;

    Hashmap *&calls = filters ? c->syscall_filter : c->syscall_log;
    if (rule.empty())
        calls = hashmap_free(calls);
    const bool is_new = !calls;
    const bool is_allow_list = is_new    ? rule.allow && !rule.empty()
                               : filters ? c->syscall_allow_list
                                         : c->syscall_log_allow_list;
    if (filters)
        c->syscall_allow_list = is_allow_list;
    else
        c->syscall_log_allow_list = is_allow_list;
    if (!rule.empty())
        TRY(hashmap_ensure_allocated(&calls, nullptr));
    if (is_new && filters && is_allow_list) // no program gets along without these
        TRY(add_system_call(setting, "@default", false, false, calls, true));
    for (const char *entry : each_string(rule.names))
        TRY(add_system_call(setting, entry, filters, !rule.allow, calls, is_allow_list));
    return rule.write(setting);
}

static int set_architectures(const TransientSetting &setting, ExecContext *c) {
    if (!setting.is("SystemCallArchitectures"))
        return 0;
    OwnedStrings names;
    TRY(setting.read_words(names));
    uint32_t id;
    for (const char *name : each_string(names))
        TRY(seccomp_arch_from_string(name, &id));
    if (!setting.applies())
        return 1;
    if (strv_is_empty(names.get()))
        c->syscall_archs = set_free(c->syscall_archs);
    for (const char *name : each_string(names)) {
        TRY(seccomp_arch_from_string(name, &id));
        TRY(set_ensure_put(&c->syscall_archs, nullptr, number_pointer(id + 1)));
    }
    return setting.write_words(names.get());
}

// ---- Address families and file systems ----

static int set_address_families(const TransientSetting &setting, ExecContext *c) {
    if (!setting.is("RestrictAddressFamilies"))
        return 0;
    RuleNames rule;
    TRY(rule.read(setting));
    for (const char *name : each_string(rule.names))
        TRY(af_from_name(name));
    if (!setting.applies())
        return 1;
    if (rule.empty()) {
        c->address_families = set_free(c->address_families);
        c->address_families_allow_list = rule.allow;
        setting.write(rule.allow ? "none" : "");
        return 1;
    }
    if (!c->address_families) {
        TRY(set_ensure_allocated(&c->address_families, nullptr));
        c->address_families_allow_list |= rule.allow; // after "none" it is an allow list already
    }
    for (const char *name : each_string(rule.names)) {
        const int family = TRY(af_from_name(name));
        if (c->address_families_allow_list == rule.allow)
            TRY(set_put(c->address_families, number_pointer(family)));
        else
            set_remove(c->address_families, number_pointer(family));
    }
    return rule.write(setting);
}

static int set_filesystems(const TransientSetting &setting, ExecContext *c) {
    if (!setting.is("RestrictFileSystems"))
        return 0;
    RuleNames rule;
    TRY(rule.read(setting));
    if (!setting.applies())
        return 1;
    if (rule.empty())
        c->restrict_filesystems = set_free(c->restrict_filesystems);
    if (!c->restrict_filesystems)
        c->restrict_filesystems_allow_list = rule.allow && !rule.empty();
    for (const char *name : each_string(rule.names))
        TRY(lsm_bpf_parse_filesystem(
            name, &c->restrict_filesystems,
            FILESYSTEM_PARSE_LOG | flag_if(!rule.allow, FILESYSTEM_PARSE_INVERT) |
                flag_if(c->restrict_filesystems_allow_list, FILESYSTEM_PARSE_ALLOW_LIST),
            setting.unit->id, nullptr, 0));
    return rule.write(setting);
}

// ---- Namespaces ----

static int set_namespaces(const TransientSetting &setting, ExecContext *c) {
    if (!setting.is("RestrictNamespaces"))
        return 0;
    uint64_t allowed;
    TRY(cv_bus_message_read(setting.message, "t", &allowed));
    OwnedString names;
    const int r = namespace_flags_to_string(allowed, Out(names));
    if (r == -ENOMEM)
        return r;
    if (r < 0)
        return setting.refuse("Invalid %s setting: %lu", setting.name, allowed);
    if (setting.applies()) {
        c->restrict_namespaces = allowed;
        setting.write(names ? names.get() : "yes"); // an empty value would allow all of them
    }
    return 1;
}

static int set_mount_propagation(const TransientSetting &setting, ExecContext *c) {
    if (!setting.is("MountFlags"))
        return 0;
    uint64_t flag;
    TRY(cv_bus_message_read(setting.message, "t", &flag));
    if (!mount_propagation_flag_is_valid(flag))
        return setting.refuse("Invalid %s setting: %lu", setting.name, flag);
    if (setting.applies()) {
        c->mount_propagation_flag = flag;
        setting.write(or_empty(mount_propagation_flag_to_string(flag)));
    }
    return 1;
}

// ---- The whole ----

int set_sandbox_filters(const TransientSetting &set, ExecContext *c) {
    return set.flag("PrivateTmp", c->private_tmp) ?: set.flag("PrivateDevices", c->private_devices)
        ?: set.flag("PrivateNetwork", c->private_network) ?: set.flag("PrivateIPC", c->private_ipc)
        ?: set.flag("PrivateUsers", c->private_users) ?: set.tristate("PrivateMounts", c->private_mounts)
        ?: set.path("NetworkNamespacePath", c->network_namespace_path)
        ?: set.path("IPCNamespacePath", c->ipc_namespace_path) ?: set_namespaces(set, c)
        ?: set_mount_propagation(set, c) ?: set.word("ProtectSystem", c->protect_system, protect_system_from_string)
        ?: set.word("ProtectHome", c->protect_home, protect_home_from_string)
        ?: set.word("ProtectProc", c->protect_proc, protect_proc_from_string)
        ?: set.word("ProcSubset", c->proc_subset, proc_subset_from_string)
        ?: set.flag("ProtectKernelTunables", c->protect_kernel_tunables)
        ?: set.flag("ProtectKernelModules", c->protect_kernel_modules)
        ?: set.flag("ProtectKernelLogs", c->protect_kernel_logs) ?: set.flag("ProtectClock", c->protect_clock)
        ?: set.flag("ProtectControlGroups", c->protect_control_groups)
        ?: set.flag("ProtectHostname", c->protect_hostname)
        ?: set.flag("MemoryDenyWriteExecute", c->memory_deny_write_execute)
        ?: set.flag("RestrictRealtime", c->restrict_realtime) ?: set.flag("RestrictSUIDSGID", c->restrict_suid_sgid)
        ?: set_system_calls(set, c) ?: set_architectures(set, c) ?: set_address_families(set, c)
        ?: set_filesystems(set, c);
}
