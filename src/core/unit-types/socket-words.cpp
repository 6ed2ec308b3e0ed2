// The words that stand for commands, results and ports of sockets.
#include "core/unit-types/socket.h"

#include "basic/numbers/number-parse.h"

// Each table pairs the values of an enum with their words, and the DEFINE_NAMES() after it makes
// the conversion functions, such as the socket_timestamping_from_string() used below. Ports have
// no table, because their word may also depend on the address.
static constexpr NameTable<SocketExecCommand, _SOCKET_EXEC_COMMAND_MAX> commands{{
    {SOCKET_EXEC_START_PRE, "ExecStartPre"},
    {SOCKET_EXEC_START_CHOWN, "ExecStartChown"},
    {SOCKET_EXEC_START_POST, "ExecStartPost"},
    {SOCKET_EXEC_STOP_PRE, "ExecStopPre"},
    {SOCKET_EXEC_STOP_POST, "ExecStopPost"},
}};
DEFINE_NAMES(socket_exec_command, SocketExecCommand, commands);

static constexpr NameTable<SocketResult, _SOCKET_RESULT_MAX> results{{
    {SOCKET_SUCCESS, "success"},
    {SOCKET_FAILURE_RESOURCES, "resources"},
    {SOCKET_FAILURE_TIMEOUT, "timeout"},
    {SOCKET_FAILURE_EXIT_CODE, "exit-code"},
    {SOCKET_FAILURE_SIGNAL, "signal"},
    {SOCKET_FAILURE_CORE_DUMP, "core-dump"},
    {SOCKET_FAILURE_START_LIMIT_HIT, "start-limit-hit"},
    {SOCKET_FAILURE_TRIGGER_LIMIT_HIT, "trigger-limit-hit"},
    {SOCKET_FAILURE_SERVICE_START_LIMIT_HIT, "service-start-limit-hit"},
}};
DEFINE_NAMES(socket_result, SocketResult, results);

static constexpr NameTable<SocketTimestamping, _SOCKET_TIMESTAMPING_MAX> precisions{{
    {SOCKET_TIMESTAMPING_OFF, "off"},
    {SOCKET_TIMESTAMPING_US, "us"},
    {SOCKET_TIMESTAMPING_NS, "ns"},
}};
DEFINE_NAMES(socket_timestamping, SocketTimestamping, precisions);

// Tries the words of the table first, then other spellings of the units, then a boolean. Null and
// unknown text give the invalid value.
SocketTimestamping socket_timestamping_from_string_harder(const char *text) {
    if (!text)
        return _SOCKET_TIMESTAMPING_INVALID;
    const SocketTimestamping precision = socket_timestamping_from_string(text);
    if (precision >= 0)
        return precision;
    if (streq(text, "nsec"))
        return SOCKET_TIMESTAMPING_NS;
    // The two escapes look alike but are different characters, the micro sign and the Greek letter
    // mu, and keyboards produce either.
    if (streq_any(text, "usec", "\u00b5s", "\u03bcs"))
        return SOCKET_TIMESTAMPING_US;
    // A plain "yes" gets the finest precision, nanoseconds, and "no" turns timestamps off. A
    // negative result means that the text is no boolean either.
    const int on = parse_boolean(text);
    return on < 0 ? _SOCKET_TIMESTAMPING_INVALID : on ? SOCKET_TIMESTAMPING_NS : SOCKET_TIMESTAMPING_OFF;
}

// ---- Ports ----

static const char *socket_type_name(const SocketAddress &a) {
    switch (a.type) {
    case SOCK_STREAM:
        return "Stream";
    case SOCK_DGRAM:
        return "Datagram";
    case SOCK_SEQPACKET:
        return "SequentialPacket";
    case SOCK_RAW:
        // Among raw sockets only netlink has a word. Others yield null, which callers have to
        // expect.
        return a.sockaddr.sa.sa_family == AF_NETLINK ? "Netlink" : nullptr;
    default:
        return nullptr;
    }
}

// The words are constants, not to be freed. Null comes back for a type outside the enum and for a
// socket whose kind has no word.
const char *socket_port_type_to_string(const SocketPort *p) {
    check(p);
    switch (p->type) {
    case SOCKET_SOCKET:
        return socket_type_name(p->address);
    case SOCKET_FIFO:
        return "FIFO";
    case SOCKET_SPECIAL:
        return "Special";
    case SOCKET_MESSAGE_QUEUE:
        return "MessageQueue";
    case SOCKET_USB_FUNCTION:
        return "USBFunction";
    default:
        return nullptr;
    }
}

SocketPortType socket_port_type_from_string(const char *text) {
    check(text);
    // Four words fall together here: "Stream" and "Datagram" both give SOCKET_SOCKET. Converting a
    // word to a type and back therefore needs the address to find the same word again.
    return streq_any(text, "Stream", "Datagram", "SequentialPacket", "Netlink") ? SOCKET_SOCKET
           : streq(text, "FIFO")                                                ? SOCKET_FIFO
           : streq(text, "Special")                                             ? SOCKET_SPECIAL
           : streq(text, "MessageQueue")                                        ? SOCKET_MESSAGE_QUEUE
           : streq(text, "USBFunction")                                         ? SOCKET_USB_FUNCTION
                                                                                : _SOCKET_PORT_TYPE_INVALID;
}

// On success the caller owns the text and frees it. Ports other than sockets must have a path, as
// strdup() does not take null.
int socket_port_to_address(const SocketPort *p, char **ret) {
    check(p && ret);
    if (p->type == SOCKET_SOCKET)
        return socket_address_print(&p->address, ret);
    return (*ret = strdup(p->path)) ? 0 : -ENOMEM;
}
