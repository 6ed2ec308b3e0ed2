#include "basic/cgroup/group-names.h"

#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "basic/units/unit-names.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

constexpr NameTable<CGroupController, _CGROUP_CONTROLLER_MAX> controllers{{
    {CGROUP_CONTROLLER_CPU, "cpu"},
    {CGROUP_CONTROLLER_CPUACCT, "cpuacct"},
    {CGROUP_CONTROLLER_CPUSET, "cpuset"},
    {CGROUP_CONTROLLER_IO, "io"},
    {CGROUP_CONTROLLER_BLKIO, "blkio"},
    {CGROUP_CONTROLLER_MEMORY, "memory"},
    {CGROUP_CONTROLLER_DEVICES, "devices"},
    {CGROUP_CONTROLLER_PIDS, "pids"},
    {CGROUP_CONTROLLER_BPF_FIREWALL, "bpf-firewall"},
    {CGROUP_CONTROLLER_BPF_DEVICES, "bpf-devices"},
    {CGROUP_CONTROLLER_BPF_FOREIGN, "bpf-foreign"},
    {CGROUP_CONTROLLER_BPF_SOCKET_BIND, "bpf-socket-bind"},
    {CGROUP_CONTROLLER_BPF_RESTRICT_NETWORK_INTERFACES, "bpf-restrict-network-interfaces"},
}};
DEFINE_NAMES(cgroup_controller, CGroupController, controllers);

constexpr NameTable<CGroupIOLimitType, _CGROUP_IO_LIMIT_TYPE_MAX> io_limit_types{{
    {CGROUP_IO_RBPS_MAX, "IOReadBandwidthMax"},
    {CGROUP_IO_WBPS_MAX, "IOWriteBandwidthMax"},
    {CGROUP_IO_RIOPS_MAX, "IOReadIOPSMax"},
    {CGROUP_IO_WIOPS_MAX, "IOWriteIOPSMax"},
}};
DEFINE_NAMES(cgroup_io_limit_type, CGroupIOLimitType, io_limit_types);

const uint64_t cgroup_io_limit_defaults[_CGROUP_IO_LIMIT_TYPE_MAX] = {UINT64_MAX, UINT64_MAX, UINT64_MAX,
                                                                      UINT64_MAX};

constexpr NameTable<ManagedOOMMode, _MANAGED_OOM_MODE_MAX> oom_modes{
    {{MANAGED_OOM_AUTO, "auto"}, {MANAGED_OOM_KILL, "kill"}}};
DEFINE_NAMES(managed_oom_mode, ManagedOOMMode, oom_modes);

constexpr NameTable<ManagedOOMPreference, _MANAGED_OOM_PREFERENCE_MAX> oom_preferences{
    {{MANAGED_OOM_PREFERENCE_NONE, "none"},
     {MANAGED_OOM_PREFERENCE_AVOID, "avoid"},
     {MANAGED_OOM_PREFERENCE_OMIT, "omit"}}};
DEFINE_NAMES(managed_oom_preference, ManagedOOMPreference, oom_preferences);

bool cg_controller_is_valid(const char *name) {
    if (!name)
        return false;
    if (streq(name, "_corvane"))
        return true;
    if (const char *hierarchy = startswith(name, "name="))
        name = hierarchy;
    const size_t length = strspn(name, DIGITS LETTERS "_");
    return length > 0 && length <= 255 && !name[length] && *name != '_';
}

int cg_mask_to_string(CGroupMask mask, char **ret) {
    check(ret);
    OwnedString text;
    for (const CGroupController controller : each_controller(mask))
        if (!strextend_with_separator(InOut(text), " ", controllers.name(controller)))
            return -ENOMEM;
    *ret = text.release();
    return 0;
}

int cg_mask_from_string(const char *value, CGroupMask *ret) {
    check(value && ret);
    CGroupMask mask{};
    for (;;) {
        OwnedString word;
        if (TRY(extract_first_word(&value, Out(word))) == 0)
            break;
        const CGroupController controller = controllers.value(word.get());
        if (controller >= 0)
            mask |= controller_mask(controller);
    }
    *ret = mask;
    return 0;
}

bool cg_needs_escape(const char *name) {
    if (!filename_is_valid(name) || *name == '.' || *name == '_' ||
        streq_any(name, "notify_on_release", "release_agent", "tasks") || startswith(name, "cgroup."))
        return true;
    // The kernel names the files of a controller after it: "memory.max".
    for (const CGroupController controller : each_controller(CGROUP_MASK_ALL)) {
        const char *rest = startswith(name, controllers.name(controller));
        if (rest && *rest == '.')
            return true;
    }
    return false;
}

int cg_escape(const char *name, char **ret) {
    check(name && ret);
    const bool needs_escape = cg_needs_escape(name);
    OwnedString escaped = TRY_NEW(strjoin(needs_escape ? "_" : "", name));
    if (needs_escape && !filename_is_valid(escaped.get()))
        return -EINVAL;
    *ret = escaped.release();
    return 0;
}

const char *cg_unescape(const char *name) {
    check(name);
    return *name == '_' ? name + 1 : name;
}

int cg_slice_to_path(const char *unit, char **ret) {
    check(unit && ret);
    if (!slice_name_is_valid(unit))
        return -EINVAL;
    OwnedString path = TRY_NEW(copy_text(""));
    const auto append = [&](const char *slice, const char *slash) {
        OwnedString escaped;
        TRY(cg_escape(slice, Out(escaped)));
        return strextend(InOut(path), escaped.get(), slash) ? 0 : -ENOMEM;
    };
    if (!streq(unit, "-.slice")) {
        for (const char *dash = unit; (dash = strchr(dash, '-')); dash++) {
            const OwnedString parent =
                TRY_NEW(format_text("%.*s.slice", static_cast<int>(dash - unit), unit));
            TRY(append(parent.get(), "/"));
        }
        TRY(append(unit, ""));
    }
    *ret = path.release();
    return 0;
}
