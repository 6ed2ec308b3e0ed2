// What the kernel refuses to a new unit's processes, set over the bus: namespaces, system calls, address
// families and file systems.
#include "basic/files/mount-points.h"
#include "basic/process/namespace-names.h"
#include "basic/system/kernel-names.h"
#include "core/bus/execution-settings.h"
#include "shared/confinement/system-call-filters.h"
#include "shared/confinement/system-call-names.h"

// Only calls that aren't allowed can have an error of their own.
static int check_call(const char *entry, bool allow) {
    OwnedString name;
    int error;
    TRY(parse_syscall_and_errno(entry, Out(name), &error));
    return allow && error >= 0 ? -EINVAL : 0;
}

// Names that are allowed, or those that aren't.
static int set_rules(const TransientSetting &setting) {
    if (!setting.is("SystemCallFilter", "SystemCallLog", "RestrictAddressFamilies", "RestrictFileSystems"))
        return 0;
    int allow;
    OwnedStrings names;
    TRY(cv_bus_message_enter_container(setting.message, 'r', "bas"));
    TRY(cv_bus_message_read(setting.message, "b", &allow));
    TRY(setting.read_words(names));
    TRY(cv_bus_message_exit_container(setting.message));
    for (const char *name : each_string(names))
        if (setting.is("SystemCallFilter"))
            TRY(check_call(name, allow));
        else if (setting.is("RestrictAddressFamilies"))
            TRY(af_from_name(name));
    return setting.is("RestrictAddressFamilies") && allow && strv_is_empty(names.get())
               ? setting.take("none")
               : setting.take_words(names.get(), {}, allow ? "" : "~");
}

static int set_architectures(const TransientSetting &setting) {
    if (!setting.is("SystemCallArchitectures"))
        return 0;
    OwnedStrings names;
    TRY(setting.read_words(names));
    uint32_t id;
    for (const char *name : each_string(names))
        TRY(seccomp_arch_from_string(name, &id));
    return setting.take_words(names.get());
}

// Also bits without a name stay, until the unit's file is read again.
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

static int set_mount_propagation(const TransientSetting &setting) {
    if (!setting.is("MountFlags"))
        return 0;
    uint64_t flag;
    TRY(cv_bus_message_read(setting.message, "t", &flag));
    return mount_propagation_flag_is_valid(flag)
               ? setting.take(or_empty(mount_propagation_flag_to_string(flag)))
               : setting.refuse("Invalid %s setting: %lu", setting.name, flag);
}

int set_sandbox_filters(const TransientSetting &set, ExecContext *c) {
    return set_namespaces(set, c) ?: set_mount_propagation(set)
        ?: set.word(protect_system_from_string, "ProtectSystem") ?: set.word(protect_home_from_string, "ProtectHome")
        ?: set.word(protect_proc_from_string, "ProtectProc") ?: set.word(proc_subset_from_string, "ProcSubset")
        ?: set_rules(set) ?: set_architectures(set);
}
