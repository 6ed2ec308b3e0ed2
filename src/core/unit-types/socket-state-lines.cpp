// What a socket unit keeps over a reload of the manager: above all its open ports.
#include "basic/files/file-kinds.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "core/manager/manager-jobs.h"
#include "core/state/kept-lines.h"
#include "core/unit-types/control-processes.h"
#include "core/unit-types/socket-steps.h"
#include "core/units/unit-dependencies.h"
#include "shared/collections/descriptor-set.h"
#include "shared/net/address-text.h"
#include "shared/state/state-lines.h"

// Writes a socket unit's state as lines of key and value, reads it back after a reload, and puts
// the unit to work again. The table lines pairs a writer and a reader for each key, and both
// directions run over it. Descriptors travel in an FDSet, while the text holds their numbers and
// enough of the address to find the right port again. Once ports are filled from those lines or by
// socket_distribute_fds, socket_coldplug moves the unit from dead to its kept state.
static auto ports_of(const Socket *s) { return each_in_list<&SocketPort::port>(s->ports); }

// ---- Ports ----

static int write_port(const Socket *s, const SocketPort *p, const char *key, FILE *f, FDSet *fds) {
    // The line holds the number of the duplicate in the set, not that of p->fd. A stream socket
    // may give "12 1 /run/a.sock": descriptor, type, address. Netlink lines leave out the type and
    // so need a key and a reader of their own.
    const int copy = fdset_put_dup(fds, p->fd);
    if (copy < 0)
        return log_unit_warning_errno(&s->meta, copy, "Failed to serialize socket fd: %m");
    if (p->type != SOCKET_SOCKET)
        return serialize_item_format(f, key, "%i %s", copy, p->path);
    OwnedString address;
    const int r = socket_address_print(&p->address, Out(address));
    if (r < 0)
        return log_unit_error_errno(&s->meta, r, "Failed to format socket address: %m");
    return p->address.sockaddr.sa.sa_family == AF_NETLINK
               ? serialize_item_format(f, key, "%i %s", copy, address.get())
               : serialize_item_format(f, key, "%i %i %s", copy, p->address.type, address.get());
}

static int write_ports(const Socket *s, SocketPortType type, bool netlink, const char *key, FILE *f,
                       FDSet *fds) {
    for (const SocketPort *p : ports_of(s))
        if (p->fd >= 0 && p->type == type &&
            (type != SOCKET_SOCKET || (p->address.sockaddr.sa.sa_family == AF_NETLINK) == netlink))
            TRY(write_port(s, p, key, f, fds));
    return 0;
}

// Gives the descriptor to the first closed port that fits. What fits nowhere stays in the set.
template <typename Fits> static bool claim(Socket *s, int fd, FDSet *fds, const Fits &fits) {
    // Filled ports are passed over, so if two ports have the same address, two lines for it fill
    // one after the other instead of the second replacing the first.
    for (SocketPort *p : ports_of(s))
        if (p->fd < 0 && fits(p)) {
            p->fd = fdset_remove(fds, fd);
            return true;
        }
    return false;
}

// Takes the descriptor's number off the front.
static int read_own_descriptor(Unit *u, const char **rest, FDSet *fds, const char *value, const char *what,
                               int *ret) {
    OwnedString number;
    const int r = extract_first_word(rest, Out(number));
    if (r <= 0) {
        log_unit_debug(u, "Failed to parse %s: %s", what, value);
        return -EINVAL;
    }
    *ret = parse_fd(number.get());
    // A number outside the set could belong to some other open file of the manager, so it is
    // refused. -EBADF is left for the caller to log, while -EINVAL was logged above. After "12
    // /run/a.fifo", rest is left at the path.
    return *ret >= 0 && fdset_contains(fds, *ret) ? 0 : -EBADF;
}

static bool path_equal_or_inode_same(const char *a, const char *b) {
    // Text is compared first, so a port is found even if its file is gone. A failed inode
    // comparison is negative and counts as different.
    return path_equal(a, b) || inode_same_at(AT_FDCWD, a, AT_FDCWD, b, 0) > 0;
}

static void read_port_with_path(Socket *s, SocketPortType type, const char *key, const char *value,
                                FDSet *fds) {
    Unit *u = &s->meta;
    const char *rest = value;
    int fd;
    const int r = read_own_descriptor(u, &rest, fds, value, strjoin(key, " value").get(), &fd);
    if (r == -EBADF)
        log_unit_debug(u, "Invalid %s value: %s", key, value);
    else if (r >= 0 && !claim(s, fd, fds, [&](const SocketPort *p) {
                 return p->type == type &&
                        (type == SOCKET_MESSAGE_QUEUE ? streq(p->path, rest)
                                                      : path_equal_or_inode_same(p->path, rest));
             }))
        log_unit_debug(u, "No matching %s socket found: %s", key, or_empty(rest));
}

static void read_socket(Socket *s, const char *value, FDSet *fds) {
    Unit *u = &s->meta;
    const char *rest = value;
    int fd, type;
    const int r = read_own_descriptor(u, &rest, fds, value, "socket fd from value", &fd);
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
    // The exact text is tried on all ports before the looser comparison, so that a port spelled
    // just as in the line is preferred to an earlier one that merely means the same address.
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
    const int r = read_own_descriptor(u, &rest, fds, value, "socket value", &fd);
    if (r == -EBADF)
        log_unit_debug(u, "Invalid socket value: %s", value);
    else if (r >= 0 && !claim(s, fd, fds, [&](const SocketPort *p) {
                 return socket_address_is_netlink(&p->address, or_empty(rest));
             }))
        log_unit_debug(u, "No matching netlink socket found: %s", or_empty(rest));
}

// ---- All of it ----

static unsigned position_of(const ExecCommand *c) {
    // Counts the commands before this one: the first in a list gives 0, the third 2, and no
    // command 0 as well. A 0 isn't written, as the reader starts at the first anyway.
    unsigned position = 0;
    while (c && (c = c->command.previous))
        position++;
    return position;
}

static int go_to_command(Socket *s, const char *value) {
    unsigned position;
    TRY(safe_atou(value, &position));
    // Steps on from the command that is already set, so that one has to be read before its
    // position. If the list has become shorter, the walk runs off its end and leaves
    // control_command null.
    for (; position > 0 && s->control_command; position--)
        s->control_command = s->control_command->command.next;
    return 0;
}

static int write_extension(const Socket *s, const char *key, FILE *f) {
    usec_t time;
    // Writes the timer only if it ends later than the state alone would allow: with a deadline at
    // 90 s, one at 120 s is kept and one at 90 s is not. time is read only after time_of_timer has
    // filled it.
    return time_of_timer(s, &time) > 0 && time > deadline_of_state(s) ? write_number(f, key, time) : 0;
}

// Connections that came meanwhile count, too.
static int add_count(unsigned *count, const char *value) {
    unsigned more;
    // Parsed into a separate variable, so a bad value leaves the count alone. A kept 5 on top of 2
    // new connections gives 7.
    TRY(safe_atou(value, &more));
    *count += more;
    return 0;
}

// Services of connections: those that failed are still to be collected.
static int write_instances(const Socket *s, const char *key, FILE *f) {
    if (s->accept)
        for (const Unit *service : units_over(&s->meta, UNIT_ATOM_TRIGGERS))
            TRY(serialize_item(f, key, service->id));
    return 0;
}

static int read_instance(Socket *s, const char *value) {
    Unit *service;
    // The service is loaded by name and tied to the socket again. Through UNIT_TRIGGERS,
    // write_instances finds it at the next reload.
    TRY(manager_load_unit(s->meta.manager, value, nullptr, nullptr, &service));
    return unit_add_two_dependencies(&s->meta, UNIT_BEFORE, UNIT_TRIGGERS, service, false,
                                     UNIT_DEPENDENCY_IMPLICIT);
}

using StreamRecord = Socket;
#define COUNT(key_end, field) LINE(key_end, write_number(f, key, r.field), add_count(&r.field, value))
// The reader returns nothing, so the comma supplies 0: a port that no longer fits is logged but
// doesn't fail the line.
#define PORTS(key_end, type)                                                                                 \
    LINE(key_end, write_ports(&r, type, false, key, f, fds),                                                 \
         (read_port_with_path(&r, type, key_end, value, fds), 0))

static constexpr StreamLine<Socket> lines[] = {
    STATE(socket_state),
    RESULT("result", result, socket_result),
    COUNT("n-accepted", n_accepted),
    COUNT("n-refused", n_refused),
    PROCESS("control-pid", control_pid),
    CONTROL_COMMAND(socket_exec_command),
    LINE("control-command-position",
         position_of(r.control_command) > 0 ? write_number(f, key, position_of(r.control_command)) : 0,
         go_to_command(&r, value)),
    LINE("extended-timer-usec", write_extension(&r, key, f), deserialize_usec(value, &r.extended_timer_usec)),
    LINE("socket", write_ports(&r, SOCKET_SOCKET, false, key, f, fds), (read_socket(&r, value, fds), 0)),
    LINE("netlink", write_ports(&r, SOCKET_SOCKET, true, key, f, fds), (read_netlink(&r, value, fds), 0)),
    PORTS("fifo", SOCKET_FIFO),
    PORTS("special", SOCKET_SPECIAL),
    PORTS("mqueue", SOCKET_MESSAGE_QUEUE),
    PORTS("ffs", SOCKET_USB_FUNCTION),
    RATE_LIMIT("trigger-ratelimit", trigger_limit),
    LINE("instance", write_instances(&r, key, f), read_instance(&r, value)),
};

int socket_serialize(Unit *u, FILE *f, FDSet *fds) { return write_kept<lines>(u, f, fds); }
int socket_deserialize_item(Unit *u, const char *key, const char *value, FDSet *fds) {
    return read_kept<lines>(u, key, value, fds);
}

// ---- Taking up again ----

// Sockets that the manager itself was started with.
void socket_distribute_fds(Unit *u, FDSet *fds) {
    Socket *s = as<Socket>(u);
    for (SocketPort *p : ports_of(s)) {
        if (p->type != SOCKET_SOCKET || p->fd >= 0)
            continue;
        Iterator at = ITERATOR_START;
        // The search stops at the first match, as the set has just changed under the iterator. The
        // descriptor leaves the set, so no second port can take it, and the state set here makes
        // socket_coldplug watch the port.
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
    // One closed port out of three gives the second warning, none open gives the first, and all
    // open gives neither.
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
    // In the states left over a control process may still be at work, so it is taken up again
    // along with its timer, which may have been extended.
    if (!IN_SET(state, SOCKET_LISTENING, SOCKET_RUNNING, SOCKET_FAILED))
        TRY(resume_control_process(s, socket_dispatch_timer, s->extended_timer_usec));
    if (IN_SET(state, SOCKET_START_CHOWN, SOCKET_START_POST, SOCKET_LISTENING, SOCKET_RUNNING))
        warn_of_closed_ports(s);
    // A running socket is left unwatched here. If watching fails, the function returns before
    // socket_set_state, and the unit stays dead.
    if (state == SOCKET_LISTENING)
        TRY(socket_watch_fds(s));
    if (!IN_SET(state, SOCKET_FAILED, SOCKET_CLEANING))
        (void) unit_setup_exec_runtime(u);
    socket_set_state(s, state);
    return 0;
}
