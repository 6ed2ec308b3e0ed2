/*
 * Parses the settings that belong to one unit type: services, sockets, timers, paths and swaps,
 * along with the kill mode. Most of the longer parsers take the same route: expand the specifiers,
 * validate the expanded text, and only then replace the stored value or link a new item into the
 * unit's list. A rejected value therefore leaves the earlier one in place. For the lists of ports,
 * timer values and path specs, an empty value removes what earlier lines added. Paths below the
 * legacy runtime directory are rewritten by patch_var_run(), which the PID file and socket parsers
 * share.
 */
#include "basic/io/descriptor.h"
#include "basic/net/protocol-names.h"
#include "basic/net/socket-helpers.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/signal-names.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-parse.h"
#include "basic/units/unit-names.h"
#include "core/manager/manager-jobs.h"
#include "core/settings/parser-tools.h"
#include "core/settings/setting-parsers.h"
#include "core/unit-types/path.h"
#include "core/unit-types/service.h"
#include "core/unit-types/socket.h"
#include "core/unit-types/swap.h"
#include "core/unit-types/timer.h"
#include "core/units/unit-dependencies.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-names.h"
#include "shared/net/address-text.h"

// Each entry ties a parser to the type it stores, the function that turns the text into that type
// and the message for text that the function does not accept.
NAME_PARSER(service_type, ServiceType, service_type_from_string, "Failed to parse service type, ignoring: %s")
NAME_PARSER(service_exit_type, ServiceExitType, service_exit_type_from_string,
            "Failed to parse service exit type, ignoring: %s")
NAME_PARSER(service_restart, ServiceRestart, service_restart_from_string,
            "Failed to parse service restart specifier, ignoring: %s")
NAME_PARSER(service_restart_mode, ServiceRestartMode, service_restart_mode_from_string,
            "Failed to parse service restart mode, ignoring: %s")
NAME_PARSER(service_timeout_failure_mode, ServiceTimeoutFailureMode, service_timeout_failure_mode_from_string,
            "Failed to parse timeout failure mode, ignoring: %s")
NAME_PARSER(notify_access, NotifyAccess, notify_access_from_string,
            "Failed to parse notify access specifier, ignoring: %s")
NAME_PARSER(oom_policy, OOMPolicy, oom_policy_from_string, "Failed to parse OOM policy, ignoring: %s")
NAME_PARSER(socket_timestamping, SocketTimestamping, socket_timestamping_from_string_harder,
            "Failed to parse timestamping precision, ignoring: %s")
NAME_PARSER(socket_bind, SocketAddressBindIPv6Only, socket_address_bind_ipv6_only_or_bool_from_string,
            "Failed to parse bind IPv6 only value, ignoring: %s")

int patch_var_run(const char *unit, const char *filename, unsigned line, const char *lvalue, char **path) {
    check(path && *path);
    // rest points into *path, behind the prefix: "/var/run/foo.sock" gives "foo.sock" and then
    // "/run/foo.sock". It is null for a path elsewhere and empty for the bare directory, and both
    // are left as they are.
    const char *const rest = path_startswith(*path, "/var/run/");
    if (is_empty(rest))
        return 0;
    OwnedString moved = path_join("/run", rest);
    if (!moved)
        return log_oom();
    log_syntax(unit, LOG_NOTICE, filename, line, 0,
               "%s= references a path below legacy directory /var/run/, updating %s → %s; please update the "
               "unit file accordingly.",
               lvalue, *path, moved.get());
    // The old string has to live until here, since both rest and the message above still use it.
    free(*path);
    *path = moved.release();
    return 1;
}

CONFIG_PARSER(config_parse_service_timeout) {
    TARGET(Service, s);
    usec_t timeout;
    const int r = parse_sec_fix_0(rvalue, &timeout);
    if (r < 0)
        return ignore_setting(r, "Failed to parse %s= parameter, ignoring: %s", lvalue, rvalue);
    // Records that the unit file gave a start timeout, which the number alone could not tell from
    // a default.
    s->start_timeout_defined = true;
    s->timeout_start_usec = timeout;
    // TimeoutSec= covers both start and stop; any other key that leads here changes the start
    // timeout alone.
    if (streq(lvalue, "TimeoutSec"))
        s->timeout_stop_usec = timeout;
    return 0;
}

// The result carries more than success: 1 for a parsed time, 0 for an empty value that resets it,
// negative for text that does not parse. config_parse_service_timeout_abort() relies on these
// three cases.
CONFIG_PARSER(config_parse_timeout_abort) {
    TARGET(usec_t, timeout);
    if (is_empty(rvalue)) {
        *timeout = 0;
        return 0;
    }
    const int r = parse_sec(rvalue, timeout);
    if (r >= 0)
        return 1;
    // Logs directly and returns r, so that the caller can tell a failure from the 0 of an empty
    // value.
    log_syntax(unit, LOG_WARNING, filename, line, r, "Failed to parse %s= setting, ignoring: %s", lvalue,
               rvalue);
    return r;
}

CONFIG_PARSER(config_parse_service_timeout_abort) {
    TARGET(Service, s);
    const int r = config_parse_timeout_abort(unit, filename, line, section, section_line, lvalue, ltype,
                                             rvalue, &s->timeout_abort_usec, userdata);
    // Stores the 1 or 0 as the flag, so an empty value marks the abort timeout as not set again.
    // After a failure the flag keeps its earlier state, and the error, already logged, is not
    // passed on.
    if (r >= 0)
        s->timeout_abort_set = r;
    return 0;
}

CONFIG_PARSER(config_parse_service_sockets) {
    check(filename && lvalue && rvalue);
    Unit *const u = static_cast<Unit *>(userdata);
    SettingWords words(rvalue);
    while (words.next()) {
        OwnedString name;
        int r = unit_name_printf(u, words.word.get(), Out(name));
        if (r < 0) {
            ignore_setting(r, "Failed to resolve unit specifiers in '%s', ignoring: %m", words.word.get());
            continue;
        }
        // Checked on the expanded name, since a specifier may supply the suffix.
        if (!endswith(name.get(), ".socket")) {
            ignore_setting(0, "Unit must be of type socket, ignoring: %s", name.get());
            continue;
        }
        // The service wants the socket and is ordered after it; the second call records that the
        // socket triggers the service. The two are tried separately, so a failure of the first
        // does not keep the second from being added.
        r = unit_add_two_dependencies_by_name(u, UNIT_WANTS, UNIT_AFTER, name.get(), true,
                                              UNIT_DEPENDENCY_FILE);
        if (r < 0)
            ignore_setting(r, "Failed to add dependency on %s, ignoring: %m", name.get());
        r = unit_add_dependency_by_name(u, UNIT_TRIGGERED_BY, name.get(), true, UNIT_DEPENDENCY_FILE);
        if (r < 0)
            ignore_setting(r, "Failed to add dependency on %s, ignoring: %m", name.get());
    }
    return finish_words(words, "Trailing garbage in sockets, ignoring: %s", rvalue);
}

CONFIG_PARSER(config_parse_bus_name) {
    TARGET(char *, target);
    OwnedString name;
    const int r =
        unit_full_printf_full(static_cast<const Unit *>(userdata), rvalue, SETTING_NAME_MAX, Out(name));
    if (r < 0)
        return ignore_setting(r, "Failed to resolve unit specifiers in %s, ignoring: %m", rvalue);
    // The limit and this check both apply to the expanded text, which is what gets stored.
    if (!service_name_is_valid(name.get()))
        return ignore_setting(0, "Invalid bus name, ignoring: %s", name.get());
    // Reached after the last check, so an invalid line does not cost the unit the name it already
    // had.
    free(*target);
    *target = name.release();
    return 0;
}

CONFIG_PARSER(config_parse_pid_file) {
    TARGET(char *, target);
    const Unit *const u = static_cast<const Unit *>(userdata);
    // Stays null for an empty value, and the end of the parser then stores that null, which clears
    // the setting.
    OwnedString path;
    if (!is_empty(rvalue)) {
        OwnedString value;
        const int r = unit_full_printf_full(u, rvalue, SETTING_PATH_MAX, Out(value));
        if (r < 0)
            return ignore_setting(r, "Failed to resolve unit specifiers in '%s', ignoring: %m", rvalue);
        // A relative path is taken to lie in the manager's runtime directory: with the prefix
        // "/run", "foo.pid" becomes "/run/foo.pid". This comes before the path check so that the
        // full path is what is checked.
        path.reset(path_make_absolute(value.get(), u->manager->prefix[EXEC_DIRECTORY_RUNTIME]));
        if (!path)
            return log_oom();
        if (check_setting_path(path.get(), PathCheckFlags{}) < 0)
            return 0;
        // May swap the string inside path for a new one, so path must not be read through an older
        // pointer after this.
        TRY(patch_var_run(unit, filename, line, lvalue, InOut(path)));
    }
    free(*target);
    *target = path.release();
    return 0;
}

CONFIG_PARSER(config_parse_fdname) {
    TARGET(Socket, s);
    OwnedString name;
    if (!is_empty(rvalue)) {
        const int r =
            unit_full_printf_full(static_cast<const Unit *>(userdata), rvalue, SETTING_NAME_MAX, Out(name));
        if (r < 0)
            return ignore_setting(r, "Failed to resolve unit specifiers in '%s', ignoring: %m", rvalue);
        if (!fdname_is_valid(name.get()))
            return ignore_setting(0, "Invalid file descriptor name, ignoring: %s", name.get());
    }
    // With an empty value name is still null here, so the old name is dropped and none takes its
    // place.
    free(s->fdname);
    s->fdname = name.release();
    return 0;
}

// Collects exit statuses and signals in two bitmaps of the same set. Lines add up until an empty
// value clears both.
CONFIG_PARSER(config_parse_set_status) {
    TARGET(ExitStatusSet, set);
    if (is_empty(rvalue)) {
        exit_status_set_free(set);
        return 0;
    }
    SettingWords words(rvalue);
    while (words.next()) {
        const char *const word = words.word.get();
        // Each word is tried as an exit status first and as a signal only if that fails. A word
        // that both functions would accept therefore counts as an exit status.
        Bitmap *bitmap = &set->status;
        int value = exit_status_from_string(word);
        if (value < 0) {
            bitmap = &set->signal;
            value = signal_from_string(word);
        }
        if (value < 0) {
            ignore_setting(value, "Failed to parse value, ignoring: %s", word);
            continue;
        }
        const int r = bitmap_set(bitmap, static_cast<unsigned>(value));
        if (r < 0)
            ignore_setting(r, "Failed to set signal or status %s, ignoring: %m", word);
    }
    return finish_words(words, "Failed to parse %s=%s, ignoring: %m", lvalue, rvalue);
}

// Anything but the two named keys falls through to SOCK_SEQPACKET, so a new key for stream or
// datagram sockets needs a case of its own here.
static int socket_type_of_key(const char *key) {
    return streq(key, "ListenStream")     ? SOCK_STREAM
           : streq(key, "ListenDatagram") ? SOCK_DGRAM
                                          : SOCK_SEQPACKET;
}

// Adds one port for each line. The port is built on the stack and moved to the heap once
// everything has been checked, so the early returns leave nothing half built in the socket's list.
CONFIG_PARSER(config_parse_socket_listen) {
    TARGET(Socket, s);
    if (is_empty(rvalue)) {
        socket_free_ports(s);
        return 0;
    }
    OwnedString value;
    int r = unit_full_printf_full(&s->meta, rvalue, SETTING_PATH_MAX, Out(value));
    if (r < 0)
        return ignore_setting(r, "Failed to resolve unit specifiers in '%s', ignoring: %m", rvalue);

    SocketPort port = {};
    port.socket = s;
    port.type = static_cast<SocketPortType>(ltype);
    // Zero is a valid descriptor, so a port that is not open yet needs a negative one.
    port.fd = -EBADF;
    // Ports other than sockets are plain paths in the file system. Of these, just the FIFO has its
    // path moved away from the legacy runtime directory.
    if (port.type != SOCKET_SOCKET) {
        if (check_setting_path(value.get(), PathCheckFlags{}) < 0)
            return 0;
        if (port.type == SOCKET_FIFO)
            TRY(patch_var_run(unit, filename, line, lvalue, InOut(value)));
    } else if (streq(lvalue, "ListenNetlink")) {
        r = socket_address_parse_netlink(&port.address, value.get());
        if (r < 0)
            return ignore_setting(r, "Failed to parse address value in '%s', ignoring: %m", value.get());
    } else {
        // A leading slash means a socket in the file system, whose path can be patched. Other
        // forms, such as a port number or an abstract name, go to the address parser as they are.
        if (value[0] == '/')
            TRY(patch_var_run(unit, filename, line, lvalue, InOut(value)));
        r = socket_address_parse_and_warn(&port.address, value.get());
        if (r == -EAFNOSUPPORT)
            return 0; // the function has said so
        if (r < 0)
            return ignore_setting(r, "Failed to parse address value in '%s', ignoring: %m", value.get());
        // The address text does not say which kind of socket is wanted; that comes from the key.
        // It is set after parsing, because the parser fills in the address.
        port.address.type = socket_type_of_key(lvalue);
        if (port.address.type == SOCK_SEQPACKET && port.address.sockaddr.sa.sa_family != AF_UNIX)
            return ignore_setting(0, "Address family not supported, ignoring: %s", rvalue);
    }

    SocketPort *const item = make_object(static_cast<SocketPort &&>(port));
    if (!item)
        return log_oom();
    // A path port takes over the expanded string. For a socket the address already holds what is
    // needed, and the string is freed with value.
    if (item->type != SOCKET_SOCKET)
        item->path = value.release();
    // Appending keeps the ports in the order of the lines in the unit file.
    list_append<&SocketPort::port>(s->ports, item);
    return 0;
}

CONFIG_PARSER(config_parse_socket_service) {
    TARGET(Socket, s);
    OwnedString name;
    int r = unit_name_printf(&s->meta, rvalue, Out(name));
    if (r < 0)
        return ignore_setting(r, "Failed to resolve unit specifiers in %s, ignoring: %m", rvalue);
    // The suffix is checked before loading, so a name of another type does not pull a unit into
    // the manager.
    if (!endswith(name.get(), ".service"))
        return ignore_setting(0, "Unit must be of type service, ignoring: %s", rvalue);
    BusError error;
    Unit *service = nullptr;
    r = manager_load_unit(s->meta.manager, name.get(), nullptr, &error, &service);
    if (r < 0)
        return ignore_setting(r, "Failed to load unit %s, ignoring: %s", name.get(),
                              BusErrorText(&error, r).text);
    // Goes through unit_ref_set() rather than a plain assignment, so that the reference is
    // recorded with both units.
    unit_ref_set(&s->service, &s->meta, service);
    return 0;
}

CONFIG_PARSER(config_parse_socket_protocol) {
    TARGET(int, protocol);
    const int value = is_empty(rvalue) ? 0 : parse_ip_protocol(rvalue);
    // Two protocols can be chosen by name; an empty value stores 0, the default of the socket
    // type. value may be negative for an unknown name or a valid protocol that is not accepted
    // here, and only the first is passed on as an error code.
    if (!is_empty(rvalue) && value != IPPROTO_SCTP && value != IPPROTO_UDPLITE)
        return ignore_setting(value < 0 ? value : 0, "Failed to parse socket protocol, ignoring: %s", rvalue);
    *protocol = value;
    return 0;
}

CONFIG_PARSER(config_parse_ip_tos) {
    TARGET(int, tos);
    // The -1 of an empty value means that no TOS is set, so the check below has to tell it from
    // the negative result of a failed parse.
    const int value = is_empty(rvalue) ? -1 : ip_tos_from_string(rvalue);
    if (value < 0 && !is_empty(rvalue))
        return ignore_setting(value, "Failed to parse IP TOS value, ignoring: %s", rvalue);
    *tos = value;
    return 0;
}

CONFIG_PARSER(config_parse_socket_bindtodevice) {
    TARGET(char *, interface);
    // An empty value and "*" both mean no binding to one interface, which is stored as a null
    // pointer.
    const bool any = is_empty(rvalue) || streq(rvalue, "*");
    if (!any && !ifname_valid(rvalue))
        return ignore_setting(0, "Invalid interface name, ignoring: %s", rvalue);
    return free_and_strdup(interface, any ? nullptr : rvalue) < 0 ? log_oom() : 0;
}

// Adds one trigger time for each line. Calendar times and time spans share one list and are told
// apart by their base.
CONFIG_PARSER(config_parse_timer) {
    TARGET(Timer, t);
    if (is_empty(rvalue)) {
        timer_free_values(t);
        return 0;
    }
    OwnedString value;
    int r = unit_full_printf_full(&t->meta, rvalue, SETTING_TEXT_MAX, Out(value));
    if (r < 0)
        return ignore_setting(r, "Failed to resolve unit specifiers in '%s', ignoring: %m", rvalue);

    // The key's ltype says which event the time counts from, and TIMER_CALENDAR selects the other
    // syntax. Just one of span and calendar gets filled; the other stays 0 or null in the stored
    // item.
    const TimerBase base = static_cast<TimerBase>(ltype);
    usec_t span = 0;
    OwnedCalendarSpec calendar;
    if (base == TIMER_CALENDAR) {
        r = calendar_spec_from_string(value.get(), Out(calendar));
        if (r < 0)
            return ignore_setting(r, "Failed to parse calendar specification, ignoring: %s", value.get());
    } else {
        r = parse_sec(value.get(), &span);
        if (r < 0)
            return ignore_setting(r, "Failed to parse timer value, ignoring: %s", value.get());
    }
    TimerValue *const item = allocate_zeroed<TimerValue>();
    if (!item)
        return log_oom();
    item->base = base;
    item->value = span;
    // Ownership of the calendar passes to the item here, after the allocation. If that had failed,
    // calendar would have freed it on return.
    item->calendar_spec = calendar.release();
    // Prepending puts the value of the last line first in the list.
    list_prepend<&TimerValue::value_links>(t->values, item);
    return 0;
}

// A unit can trigger one other unit, so the first valid line wins and later ones are refused.
CONFIG_PARSER(config_parse_trigger_unit) {
    TARGET(Unit, u);
    if (unit_has_dependency(u, UNIT_ATOM_TRIGGERS, nullptr))
        return ignore_setting(0, "Multiple units to trigger specified, ignoring: %s", rvalue);
    OwnedString name;
    int r = unit_name_printf(u, rvalue, Out(name));
    if (r < 0)
        return ignore_setting(r, "Failed to resolve unit specifiers in %s, ignoring: %m", rvalue);
    if (unit_name_to_type(name.get()) < 0)
        return ignore_setting(0, "Unit type not valid, ignoring: %s", rvalue);
    // Compares with all names of the unit, so an alias of its own is caught as well.
    if (unit_has_name(u, name.get()))
        return ignore_setting(0, "Units cannot trigger themselves, ignoring: %s", rvalue);
    r = unit_add_two_dependencies_by_name(u, UNIT_BEFORE, UNIT_TRIGGERS, name.get(), true,
                                          UNIT_DEPENDENCY_FILE);
    return r < 0 ? ignore_setting(r, "Failed to add trigger on %s, ignoring: %m", name.get()) : 0;
}

CONFIG_PARSER(config_parse_path_spec) {
    TARGET(Path, p);
    if (is_empty(rvalue)) {
        path_free_specs(p);
        return 0;
    }
    // The kind of watch comes from the key itself, not from ltype as for timers.
    const PathType type = path_type_from_string(lvalue);
    if (type < 0)
        return ignore_setting(type, "Failed to parse path type, ignoring: %s", lvalue);
    OwnedString path;
    const int r = unit_full_printf_full(&p->meta, rvalue, SETTING_PATH_MAX, Out(path));
    if (r < 0)
        return ignore_setting(r, "Failed to resolve unit specifiers in %s, ignoring: %m", rvalue);
    if (check_setting_path(path.get(), PathCheckFlags{}) < 0)
        return 0;

    PathSpec *const spec = allocate_zeroed<PathSpec>();
    if (!spec)
        return log_oom();
    // The spec points back to its unit and does not own it, while the path string does pass to the
    // spec.
    spec->unit = &p->meta;
    spec->path = path.release();
    spec->type = type;
    // No inotify descriptor is open yet, and 0 would look like a valid one.
    spec->inotify_fd = -EBADF;
    list_prepend<&PathSpec::spec>(p->specs, spec);
    return 0;
}

// Accepts -1 to 32767. The flag beside the number is needed because a written "-1" stores the same
// number as an empty value: the first sets priority_set, the second clears it.
CONFIG_PARSER(config_parse_swap_priority) {
    TARGET(Swap, s);
    SwapParameters *const parameters = &s->parameters_fragment;
    if (is_empty(rvalue)) {
        parameters->priority = -1;
        parameters->priority_set = false;
        return 0;
    }
    int priority;
    const int r = safe_atoi(rvalue, &priority);
    if (r < 0)
        return ignore_setting(r, "Invalid swap priority '%s', ignoring.", rvalue);
    if (priority < -1)
        return ignore_setting(0,
                              "Sorry, swap priorities smaller than -1 may only be assigned by the kernel "
                              "itself, ignoring: %s",
                              rvalue);
    if (priority > 32767)
        return ignore_setting(0, "Swap priority out of range, ignoring: %s", rvalue);
    parameters->priority = priority;
    parameters->priority_set = true;
    return 0;
}

CONFIG_PARSER(config_parse_kill_mode) {
    TARGET(KillMode, target);
    const KillMode mode = is_empty(rvalue) ? KILL_CONTROL_GROUP : kill_mode_from_string(rvalue);
    if (mode < 0)
        return ignore_setting(mode, "Failed to parse kill mode specification, ignoring: %s", rvalue);
    // KILL_NONE is still accepted: the warning is logged and the mode stored like any other.
    if (mode == KILL_NONE)
        log_syntax(unit, LOG_WARNING, filename, line, 0,
                   "Unit uses KillMode=none. This is unsafe, as it disables corvane's process lifecycle "
                   "management for the service. Please update the service to use a safer KillMode=, such as "
                   "'mixed' or 'control-group'. Support for KillMode=none is deprecated and will eventually "
                   "be removed.");
    *target = mode;
    return 0;
}
