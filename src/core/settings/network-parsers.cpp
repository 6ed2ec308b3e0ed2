/*
 * Parses the settings that limit which devices, ports, network interfaces and file systems a unit
 * may use, and that name BPF programs for its control group. The parsers written out here check a
 * value and add it to a list or set, so that lines add up, and an empty value removes everything
 * gathered so far. For interfaces and file systems a leading "~" inverts a line, and the line that
 * starts the set decides whether it lists what is allowed or what is denied.
 */
#include "basic/files/device-paths.h"
#include "basic/net/socket-helpers.h"
#include "core/control-groups/bpf-firewall.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/control-groups/socket-programs.h"
#include "core/execution/execution-records.h"
#include "core/settings/parser-tools.h"
#include "core/settings/setting-parsers.h"
#include "shared/confinement/bpf-programs.h"

// ---- Devices ----

NAME_PARSER(device_policy, CGroupDevicePolicy, cgroup_device_policy_from_string,
            "Failed to parse device policy, ignoring: %s")

CONFIG_PARSER(config_parse_device_allow) {
    TARGET(CGroupContext, c);
    if (is_empty(rvalue)) {
        // Freeing an entry also unlinks it and moves the head on, which is what ends this loop.
        while (c->device_allow)
            cgroup_context_free_device_allow(c, c->device_allow);
        return 0;
    }
    OwnedString word, device;
    const char *rights = rvalue;
    // Cuts off the first word only and leaves the rest in rights: "/dev/null rw" gives the device
    // "/dev/null" and the rights "rw".
    int r = extract_first_word(&rights, Out(word), nullptr, EXTRACT_UNQUOTE);
    if (r == -ENOMEM)
        return log_oom();
    if (r <= 0)
        return ignore_setting(r, "Failed to extract device path and rights from '%s', ignoring.", rvalue);
    r = unit_full_printf_full(static_cast<const Unit *>(userdata), word.get(), SETTING_PATH_MAX, Out(device));
    if (r < 0)
        return ignore_setting(r, "Failed to resolve unit specifiers in '%s', ignoring: %m", word.get());
    // These prefixes name a whole group of devices by its driver and not a node, so the path
    // checks would wrongly refuse them.
    if (!startswith(device.get(), "block-") && !startswith(device.get(), "char-")) {
        // The check has already warned, so the line is dropped without another message.
        if (path_simplify_and_warn(device.get(), PathCheckFlags{}, unit, filename, line, lvalue) < 0)
            return 0;
        if (!valid_device_node_path(device.get()))
            return ignore_setting(0, "Invalid device node path '%s', ignoring.", device.get());
    }
    // A line with a device alone leaves no rights, which reach the parser as an empty string and
    // not as null.
    const CGroupDevicePermissions permissions = cgroup_device_permissions_from_string(or_empty(rights));
    if (permissions < 0)
        return ignore_setting(permissions, "Invalid device rights '%s', ignoring.", rights);
    return cgroup_context_add_device_allow(c, device.get(), permissions);
}

// ---- Programs that the administrator brings ----

CONFIG_PARSER(config_parse_ip_filter_bpf_progs) {
    TARGET(strv, paths);
    if (is_empty(rvalue)) {
        *paths = strv_free(*paths);
        return 0;
    }
    OwnedString path;
    int r = unit_full_printf_full(static_cast<const Unit *>(userdata), rvalue, SETTING_PATH_MAX, Out(path));
    if (r < 0)
        return ignore_setting(r, "Failed to resolve unit specifiers in '%s', ignoring: %m", rvalue);
    // A path that is listed already is dropped silently. Either way the check for kernel support
    // is skipped as well.
    if (check_setting_path(path.get(), PathCheckFlags{}) < 0 || strv_contains(*paths, path.get()))
        return 0;
    // strv_consume() takes the string over even when it fails, so it may be released without
    // waiting for the result.
    if (strv_consume(paths, path.release()) < 0)
        return log_oom();

    constexpr int SEVERAL_FILTERS = 2;
    // The path is stored by now, whatever the answer: full support ends quietly, less support
    // brings the warning, and a failed check is passed up as an error.
    r = bpf_firewall_supported();
    if (r < 0 || r == SEVERAL_FILTERS)
        return r < 0 ? r : 0;
    // Shared by all units for the life of the process: the first line to get here warns, later
    // ones only log at debug level.
    static bool warned;
    log_syntax(
        unit, warned ? LOG_DEBUG : LOG_WARNING, filename, line, 0,
        "File %s:%u configures an IP firewall with BPF programs (%s=%s), but the local system does not "
        "support BPF/cgroup based firewalling with multiple filters.\nStarting this unit will fail! "
        "(This warning is only shown for the first loaded unit using IP firewalling.)",
        filename, line, lvalue, rvalue);
    warned = true;
    return 0;
}

CONFIG_PARSER(config_parse_bpf_foreign_program) {
    TARGET(CGroupContext, c);
    if (is_empty(rvalue)) {
        while (c->bpf_foreign_programs)
            cgroup_context_remove_bpf_foreign_program(c, c->bpf_foreign_programs);
        return 0;
    }
    OwnedString word, path;
    const char *rest = rvalue;
    // Splits at the first colon only: "egress:/sys/fs/bpf/prog" gives the type "egress" and leaves
    // the path in rest. Further colons stay part of the path.
    int r = extract_first_word(&rest, Out(word), ":", ExtractFlags{});
    if (r == -ENOMEM)
        return log_oom();
    if (r < 0)
        return ignore_setting(r, "Failed to parse foreign BPF program, ignoring: %s", rvalue);
    // Nothing extracted means that there is no type, an empty rest that there is no path; both are
    // needed.
    if (r == 0 || is_empty(rest))
        return ignore_setting(0, "Invalid syntax in %s=, ignoring: %s", lvalue, rvalue);
    const int attach_type = bpf_cgroup_attach_type_from_string(word.get());
    if (attach_type < 0)
        return ignore_setting(attach_type, "Unknown BPF attach type=%s, ignoring: %s", word.get(), rvalue);
    // Only the path may hold specifiers; the attach type was looked up as written.
    r = unit_full_printf_full(static_cast<const Unit *>(userdata), rest, SETTING_PATH_MAX, Out(path));
    if (r < 0)
        return ignore_setting(r, "Failed to resolve unit specifiers in '%s', ignoring: %s", rest, rvalue);
    if (check_setting_path(path.get(), PathCheckFlags{}) < 0)
        return 0;
    r = cgroup_context_add_bpf_foreign_program(c, static_cast<uint32_t>(attach_type), path.get());
    return r < 0 ? log_error_errno(r, "Failed to add foreign BPF program to cgroup context: %m") : 0;
}

// ---- What a unit may use ----

CONFIG_PARSER(config_parse_cgroup_socket_bind) {
    TARGET(CGroupSocketBindItem *, items);
    if (is_empty(rvalue)) {
        cgroup_context_remove_socket_bind(items);
        return 0;
    }
    int family, protocol;
    uint16_t nr_ports, port_min;
    // The results go into locals, so a record is allocated only for a valid line and no error path
    // has to free one.
    const int r = parse_socket_bind_item(rvalue, &family, &protocol, &nr_ports, &port_min);
    if (r == -ENOMEM)
        return log_oom();
    if (r < 0)
        return ignore_setting(r, "Unable to parse %s= assignment, ignoring: %s", lvalue, rvalue);
    CGroupSocketBindItem *const item = allocate_zeroed<CGroupSocketBindItem>();
    if (!item)
        return log_oom();
    item->address_family = family;
    item->ip_protocol = protocol;
    item->nr_ports = nr_ports;
    item->port_min = port_min;
    // Prepending puts the newest line at the head, so the list runs against the order of the
    // configuration.
    list_prepend<&CGroupSocketBindItem::socket_bind_items>(*items, item);
    return 0;
}

CONFIG_PARSER(config_parse_restrict_network_interfaces) {
    TARGET(CGroupContext, c);
    if (is_empty(rvalue)) {
        c->restrict_network_interfaces = set_free(c->restrict_network_interfaces);
        return 0;
    }
    const bool allow = *rvalue != '~';
    // The mode is chosen only while the set is empty. After "eth0 eth1" it is an allow list of
    // both, and "~eth1" then leaves eth0 alone. Had "~eth0" followed too, the set would be empty
    // and the next line would choose the mode anew.
    if (set_isempty(c->restrict_network_interfaces))
        c->restrict_network_interfaces_is_allow_list = allow;
    SettingWords words(rvalue + !allow, EXTRACT_UNQUOTE);
    while (words.next()) {
        const char *const name = words.word.get();
        // A bad name is skipped and the rest of the line still counts. A line of the opposite kind
        // takes names out; set_remove() hands back the stored copy, which has to be freed here.
        if (!ifname_valid(name))
            ignore_setting(0, "Invalid interface name, ignoring: %s", name);
        else if (c->restrict_network_interfaces_is_allow_list != allow)
            free(set_remove(c->restrict_network_interfaces, name));
        else if (set_put_strdup(&c->restrict_network_interfaces, name) < 0)
            return log_oom();
    }
    return finish_words(words, "Trailing garbage in %s, ignoring: %s", lvalue, rvalue);
}

CONFIG_PARSER(config_parse_restrict_filesystems) {
    TARGET(ExecContext, c);
    if (is_empty(rvalue)) {
        c->restrict_filesystems = set_free(c->restrict_filesystems);
        c->restrict_filesystems_allow_list = false;
        return 0;
    }
    const bool invert = *rvalue == '~';
    // Asks whether there is a set at all, unlike the parser for interfaces, which asks whether it
    // is empty. A set that exists keeps its mode even without names, until an empty value frees
    // it.
    if (!c->restrict_filesystems)
        c->restrict_filesystems_allow_list = !invert;
    // The sign of this line and the mode of the set are both passed on, as only together do they
    // tell whether a name is to be added or taken out.
    const FilesystemParseFlags flags =
        FILESYSTEM_PARSE_LOG | flag_if(invert, FILESYSTEM_PARSE_INVERT) |
        flag_if(c->restrict_filesystems_allow_list, FILESYSTEM_PARSE_ALLOW_LIST);
    SettingWords words(rvalue + invert, EXTRACT_UNQUOTE);
    while (words.next()) {
        const int r =
            lsm_bpf_parse_filesystem(words.word.get(), &c->restrict_filesystems, flags, unit, filename, line);
        // An error ends the parser and goes to the caller; names handled before it keep their
        // effect.
        if (r < 0)
            return r;
    }
    return finish_words(words, "Trailing garbage in %s, ignoring: %s", lvalue, rvalue);
}
