// What a socket unit keeps over a reload of the manager: above all its open ports.
#include "basic/files/file-kinds.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "core/unit-types/control-processes.h"
#include "core/unit-types/socket-steps.h"
#include "shared/collections/descriptor-set.h"
#include "shared/net/address-text.h"
#include "shared/state/state-lines.h"

#include <inttypes.h>

static auto ports_of(const Socket *s) { return each_in_list<&SocketPort::port>(s->ports); }

// Ports that have a path, under the name of their kind.
static constexpr struct {
    SocketPortType type;
    const char *key;
} kinds[] = {{SOCKET_FIFO, "fifo"},
             {SOCKET_SPECIAL, "special"},
             {SOCKET_MESSAGE_QUEUE, "mqueue"},
             {SOCKET_USB_FUNCTION, "ffs"}};

// ---- Writing ----

static int write_port(Socket *s, const SocketPort *p, FILE *f, FDSet *fds) {
    const int copy = fdset_put_dup(fds, p->fd);
    if (copy < 0)
        return log_unit_warning_errno(&s->meta, copy, "Failed to serialize socket fd: %m");
    for (const auto &kind : kinds)
        if (p->type == kind.type)
            return serialize_item_format(f, kind.key, "%i %s", copy, p->path), 0;
    OwnedString address;
    const int r = socket_address_print(&p->address, Out(address));
    if (r < 0)
        return log_unit_error_errno(&s->meta, r, "Failed to format socket address: %m");
    if (p->address.sockaddr.sa.sa_family == AF_NETLINK)
        (void) serialize_item_format(f, "netlink", "%i %s", copy, address.get());
    else
        (void) serialize_item_format(f, "socket", "%i %i %s", copy, p->address.type, address.get());
    return 0;
}

static unsigned position_of(const ExecCommand *c) {
    unsigned position = 0;
    while (c && (c = c->command.previous))
        position++;
    return position;
}

int socket_serialize(Unit *u, FILE *f, FDSet *fds) {
    Socket *s = as<Socket>(u);
    (void) serialize_item(f, "state", socket_state_to_string(s->state));
    (void) serialize_item(f, "result", socket_result_to_string(s->result));
    (void) serialize_item_format(f, "n-accepted", "%u", s->n_accepted);
    (void) serialize_item_format(f, "n-refused", "%u", s->n_refused);
    (void) serialize_pidref(f, fds, "control-pid", &s->control_pid);
    if (s->control_command_id >= 0)
        (void) serialize_item(f, "control-command", socket_exec_command_to_string(s->control_command_id));
    if (const unsigned position = position_of(s->control_command); position > 0)
        (void) serialize_item_format(f, "control-command-position", "%u", position);
    if (usec_t time; time_of_timer(s, &time) > 0 && time > deadline_of_state(s))
        (void) serialize_item_format(f, "extended-timer-usec", "%" PRIu64, time);
    for (const SocketPort *p : ports_of(s))
        if (p->fd >= 0)
            TRY(write_port(s, p, f, fds));
    (void) serialize_ratelimit(f, "trigger-ratelimit", &s->trigger_limit);
    return 0;
}

// ---- Reading ----

// Gives the descriptor to the first closed port that fits. What fits nowhere stays in the set.
template <typename Fits> static bool claim(Socket *s, int fd, FDSet *fds, const Fits &fits) {
    for (SocketPort *p : ports_of(s))
        if (p->fd < 0 && fits(p)) {
            p->fd = fdset_remove(fds, fd);
            return true;
        }
    return false;
}

// Takes the descriptor's number off the front.
static int read_number(Unit *u, const char **rest, FDSet *fds, const char *value, const char *what,
                       int *ret) {
    OwnedString number;
    const int r = extract_first_word(rest, Out(number));
    if (r <= 0) {
        log_unit_debug(u, "Failed to parse %s: %s", what, value);
        return -EINVAL;
    }
    *ret = parse_fd(number.get());
    return *ret >= 0 && fdset_contains(fds, *ret) ? 0 : -EBADF;
}

static bool path_equal_or_inode_same(const char *a, const char *b) {
    return path_equal(a, b) || inode_same_at(AT_FDCWD, a, AT_FDCWD, b, 0) > 0;
}

static bool read_port_with_path(Socket *s, const char *key, const char *value, FDSet *fds) {
    Unit *u = &s->meta;
    for (const auto &kind : kinds) {
        if (!streq(key, kind.key))
            continue;
        const char *rest = value;
        int fd;
        const int r = read_number(u, &rest, fds, value, strjoin(key, " value").get(), &fd);
        if (r == -EBADF)
            log_unit_debug(u, "Invalid %s value: %s", key, value);
        else if (r >= 0 && !claim(s, fd, fds, [&](const SocketPort *p) {
                     return p->type == kind.type &&
                            (kind.type == SOCKET_MESSAGE_QUEUE ? streq(p->path, rest)
                                                               : path_equal_or_inode_same(p->path, rest));
                 }))
            log_unit_debug(u, "No matching %s socket found: %s", key, or_empty(rest));
        return true;
    }
    return false;
}

static void read_socket(Socket *s, const char *value, FDSet *fds) {
    Unit *u = &s->meta;
    const char *rest = value;
    int fd, type;
    const int r = read_number(u, &rest, fds, value, "socket fd from value", &fd);
    if (r == -EBADF)
        return log_unit_debug(u, "Invalid socket fd: %s", value);
    if (r < 0)
        return;
    OwnedString word;
    if (extract_first_word(&rest, Out(word)) <= 0)
        return log_unit_debug(u, "Failed to parse socket type from value: %s", value);
    if (safe_atoi(word.get(), &type) < 0 || type < 0)
        return log_unit_debug(u, "Invalid socket type: %s", word.get());
    // As it was written, with escapes that no unit file has; an address may also have other spellings.
    const auto is_printed_so = [&](const SocketPort *p) {
        OwnedString printed;
        return p->type == SOCKET_SOCKET && p->address.type == type &&
               socket_address_print(&p->address, Out(printed)) >= 0 && streq(printed.get(), rest);
    };
    if (!claim(s, fd, fds, is_printed_so) && !claim(s, fd, fds, [&](const SocketPort *p) {
            return socket_address_is(&p->address, or_empty(rest), type);
        }))
        log_unit_debug(u, "No matching %s socket found: %s", or_none(socket_address_type_to_string(type)),
                       or_empty(rest));
}

static void read_netlink(Socket *s, const char *value, FDSet *fds) {
    Unit *u = &s->meta;
    const char *rest = value;
    int fd;
    const int r = read_number(u, &rest, fds, value, "socket value", &fd);
    if (r == -EBADF)
        log_unit_debug(u, "Invalid socket value: %s", value);
    else if (r >= 0 && !claim(s, fd, fds, [&](const SocketPort *p) {
                 return socket_address_is_netlink(&p->address, or_empty(rest));
             }))
        log_unit_debug(u, "No matching netlink socket found: %s", or_empty(rest));
}

static void add_count(Unit *u, const char *key, const char *value, unsigned *count) {
    unsigned more;
    if (safe_atou(value, &more) < 0)
        log_unit_debug(u, "Failed to parse %s value: %s", key, value);
    else
        *count += more;
}

int socket_deserialize_item(Unit *u, const char *key, const char *value, FDSet *fds) {
    Socket *s = as<Socket>(u);
    if (streq(key, "state"))
        read_state(value, &s->deserialized_state, socket_state_from_string);
    else if (streq(key, "result"))
        read_result(u, value, &s->result, socket_result_from_string);
    else if (streq(key, "n-accepted"))
        add_count(u, key, value, &s->n_accepted);
    else if (streq(key, "n-refused"))
        add_count(u, key, value, &s->n_refused);
    else if (streq(key, "control-pid")) {
        pidref_done(&s->control_pid);
        (void) deserialize_pidref(fds, value, &s->control_pid);
    } else if (streq(key, "control-command")) {
        const SocketExecCommand id = socket_exec_command_from_string(value);
        if (id < 0)
            log_unit_debug(u, "Failed to parse exec-command value: %s", value);
        else {
            s->control_command_id = id;
            s->control_command = s->exec_command[id];
        }
    } else if (streq(key, "control-command-position")) {
        unsigned position = 0;
        if (safe_atou(value, &position) < 0)
            log_unit_debug(u, "Failed to parse control-command-position value: %s", value);
        for (; position > 0 && s->control_command; position--)
            s->control_command = s->control_command->command.next;
    } else if (streq(key, "extended-timer-usec"))
        (void) deserialize_usec(value, &s->extended_timer_usec);
    else if (streq(key, "socket"))
        read_socket(s, value, fds);
    else if (streq(key, "netlink"))
        read_netlink(s, value, fds);
    else if (streq(key, "trigger-ratelimit"))
        deserialize_ratelimit(&s->trigger_limit, key, value);
    else if (!read_port_with_path(s, key, value, fds))
        log_unit_debug(u, "Unknown serialization key: %s", key);
    return 0;
}

// ---- Taking up again ----

// Sockets that the manager itself was started with.
void socket_distribute_fds(Unit *u, FDSet *fds) {
    Socket *s = as<Socket>(u);
    for (SocketPort *p : ports_of(s)) {
        if (p->type != SOCKET_SOCKET || p->fd >= 0)
            continue;
        Iterator at = ITERATOR_START;
        for (int fd; (fd = fdset_iterate(fds, &at)) >= 0;)
            if (socket_address_matches_fd(&p->address, fd)) {
                p->fd = fdset_remove(fds, fd);
                s->deserialized_state = SOCKET_LISTENING;
                break;
            }
    }
}

static void warn_of_closed_ports(Socket *s) {
    bool some_open = false, some_closed = false;
    for (const SocketPort *p : ports_of(s))
        (p->fd >= 0 ? some_open : some_closed) = true;
    if (!some_open)
        log_unit_warning(
            &s->meta,
            "Socket unit configuration has changed while unit has been running, no open socket file "
            "descriptor left. The socket unit is not functional until restarted.");
    else if (some_closed)
        log_unit_warning(
            &s->meta,
            "Socket unit configuration has changed while unit has been running, and some socket file "
            "descriptors have not been opened yet. The socket unit is not fully functional until "
            "restarted.");
}

int socket_coldplug(Unit *u) {
    Socket *s = as<Socket>(u);
    check(s->state == SOCKET_DEAD);
    const SocketState state = s->deserialized_state;
    if (state == SOCKET_DEAD)
        return 0;
    if (!IN_SET(state, SOCKET_LISTENING, SOCKET_RUNNING, SOCKET_FAILED))
        TRY(resume_control_process(s, socket_dispatch_timer, s->extended_timer_usec));
    if (IN_SET(state, SOCKET_START_CHOWN, SOCKET_START_POST, SOCKET_LISTENING, SOCKET_RUNNING))
        warn_of_closed_ports(s);
    if (state == SOCKET_LISTENING)
        TRY(socket_watch_fds(s));
    if (!IN_SET(state, SOCKET_FAILED, SOCKET_CLEANING))
        (void) unit_setup_exec_runtime(u);
    socket_set_state(s, state);
    return 0;
}
