// Addresses of buses: lists of ways to reach one, such as
// "unix:path=/run/dbus/system_bus_socket;tcp:host=::1,port=55556".
#include "basic/net/ip-address.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/process-reference.h"
#include "basic/system/host-names.h"
#include "basic/system/kernel-names.h"
#include "basic/text/binary-text.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "libcorvane/cv-bus/bus-connection.h"
#include "libcorvane/cv-bus/bus-names.h"
#include "libcorvane/cv-id128/identifier.h"

#include <initializer_list>
#include <netdb.h>
#include <unistd.h>

#define DEFAULT_SYSTEM_BUS_ADDRESS "unix:path=/run/dbus/system_bus_socket"

// The highest argument index that an address may use; parse_exec_address() has a slot for each
// index from 0 to this one.
constexpr unsigned EXEC_ARGUMENT_MAX = 256;

// Clears what one way in the address list has filled in, so that nothing of it leaks into the
// next. The address itself and address_index stay, as they say where to go on.
void bus_reset_parsed_address(cv_bus *bus) {
    bus->sockaddr = {};
    bus->sockaddr_size = 0;
    free(bus->exec_path);
    free(bus->machine);
    bus->exec_path = bus->machine = nullptr;
    bus->exec_argv = strv_free(bus->exec_argv);
    bus->nspid = 0;
    bus->server_id = {};
}

// ---- Keys and values ----

static int decode_value(const char **at, OwnedString *value) {
    const size_t length = strcspn(*at, ",;");
    OwnedString text(allocate<char>(length + 1));
    if (!text)
        return -ENOMEM;
    char *to = text.get();
    const char *end = *at + length;
    for (const char *from = *at; from < end; ++from) {
        if (*from != '%') {
            *to++ = *from;
            continue;
        }
        // Both digits must lie before the end of the value, so a lone "%4" there is refused. "%3d"
        // gives 3 and 13, which make the character "=". A bad first digit makes low negative as
        // well, so one test covers both.
        const int high = end - from > 2 ? unhexchar(from[1]) : -EINVAL,
                  low = high < 0 ? -EINVAL : unhexchar(from[2]);
        if (low < 0 || (high | low) == 0) // a NUL would cut the value short
            return -EINVAL;
        *to++ = static_cast<char>(high << 4 | low);
        from += 2;
    }
    *to = 0;
    *value = static_cast<OwnedString &&>(text);
    *at = *end == ',' ? end + 1 : end;
    return 0;
}

// 1 when the pair at the position has this key.
static int parse_address_key(const char **at, const char *key, OwnedString *value) {
    // The "=" must follow at once, or "path" would also match a longer key that begins with it.
    // Without a match the position stays, so the caller can try another key on the same pair.
    const char *text = startswith(*at, key);
    if (!text || *text != '=')
        return 0;
    // A key that is given twice is an error; the later value doesn't win.
    if (*value)
        return -EINVAL;
    *at = text + 1;
    TRY(decode_value(at, value));
    return 1;
}

static void skip_address_key(const char **at) {
    *at += strcspn(*at, ",;");
    // A ";" is left in place, because the loops that call this stop at it.
    if (**at == ',')
        ++*at;
}

struct AddressKey {
    const char *name;
    OwnedString *value;
};

// Reads the pairs of one way, in whatever order they come. Unknown keys are skipped, not refused,
// and a key that is absent leaves its string NULL, which the callers test for.
static int parse_keys(const char **at, std::initializer_list<AddressKey> keys) {
    while (**at && **at != ';') {
        bool known = false;
        for (const auto &[name, value] : keys)
            if (TRY(parse_address_key(at, name, value)) > 0) {
                known = true;
                break;
            }
        if (!known)
            skip_address_key(at);
    }
    return 0;
}

// The guid is optional: without one, server_id keeps the empty value that
// bus_reset_parsed_address() gave it.
static int take_server_id(cv_bus *bus, const OwnedString &guid) {
    return guid ? cv_id128_from_string(guid.get(), &bus->server_id) : 0;
}

// ---- Ways to reach a bus ----

static int parse_unix_address(cv_bus *bus, const char **at) {
    OwnedString guid, path, abstract;
    TRY(parse_keys(at, {{"guid", &guid}, {"path", &path}, {"abstract", &abstract}}));
    // True when both are given or neither is: there must be exactly one.
    if (!path == !abstract)
        return -EINVAL;
    const char *name = path ? path.get() : abstract.get();
    const size_t length = strlen(name), skipped = !path; // abstract names begin with NUL
    sockaddr_un &address = bus->sockaddr.un;
    // Leaves room for a final NUL in both cases. With the 108 bytes that Linux has here, a path
    // may have 107 characters and an abstract name 106.
    if (skipped + length >= sizeof address.sun_path)
        return -E2BIG;
    address = {.sun_family = AF_UNIX, .sun_path = {}};
    memcpy(address.sun_path + skipped, name, length);
    // A path counts its final NUL, but an abstract name must not, since its size is part of the
    // name. Behind the offset, "/a" counts 2 + 1 bytes and the abstract name "ab" counts 1 + 2.
    bus->sockaddr_size =
        static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + skipped + length + !skipped);
    bus->is_local = true;
    return take_server_id(bus, guid);
}

static int parse_tcp_address(cv_bus *bus, const char **at) {
    OwnedString guid, host, port, family;
    TRY(parse_keys(at, {{"guid", &guid}, {"host", &host}, {"port", &port}, {"family", &family}}));
    if (!host || !port)
        return -EINVAL;
    addrinfo hints{}, *found;
    hints.ai_socktype = SOCK_STREAM;
    if (family) {
        hints.ai_family = af_from_ipv4_ipv6(family.get());
        // Zeroed hints already mean either family, so an unknown family has to be refused here or
        // it would pass for that.
        if (hints.ai_family == AF_UNSPEC)
            return -EINVAL;
    }
    // This can block while a host name is looked up. Only the first address found is used.
    const int r = getaddrinfo(host.get(), port.get(), &hints, &found);
    if (r != 0)
        return r == EAI_SYSTEM ? -errno : -EADDRNOTAVAIL;
    memcpy(&bus->sockaddr, found->ai_addr, found->ai_addrlen);
    bus->sockaddr_size = found->ai_addrlen;
    freeaddrinfo(found);
    bus->is_local = false;
    return take_server_id(bus, guid);
}

// Arguments may come in any order: each goes to the slot of its number, and n ends up one above
// the highest number seen. Repeating a number replaces the earlier value, unlike the other keys.
static int parse_exec_address(cv_bus *bus, const char **at) {
    OwnedString guid, path;
    OwnedString arguments[EXEC_ARGUMENT_MAX + 1];
    unsigned n = 0;
    while (**at && **at != ';') {
        if (TRY(parse_address_key(at, "guid", &guid)) > 0 || TRY(parse_address_key(at, "path", &path)) > 0)
            continue;
        const char *number = startswith(*at, "argv");
        if (!number) {
            skip_address_key(at);
            continue;
        }
        unsigned index = 0;
        const char *end = number;
        // Stopping above the maximum keeps a long row of digits from overflowing: "99999" stops at
        // 999 and is refused below.
        for (; is_digit(*end) && index <= EXEC_ARGUMENT_MAX; ++end)
            index = index * 10 + static_cast<unsigned>(*end - '0');
        if (end == number || *end != '=' || index > EXEC_ARGUMENT_MAX)
            return -EINVAL;
        *at = end + 1;
        TRY(decode_value(at, &arguments[index]));
        n = index >= n ? index + 1 : n;
    }
    if (!path)
        return -EINVAL;
    // Without argv0, the program's path takes its place, so "path=ssh,argv1=-xT" runs with the
    // arguments "ssh" and "-xT".
    if (!arguments[0]) {
        arguments[0] = TRY_NEW(copy_text(path.get()));
        n = n ? n : 1;
    }
    OwnedStrings argv;
    for (unsigned i = 0; i < n; ++i) {
        // A gap in the numbers, such as argv1 and argv3 without argv2, is an error.
        if (!arguments[i])
            return -EINVAL;
        TRY(strv_take(InOut(argv), static_cast<OwnedString &&>(arguments[i])));
    }
    // The bus takes the strings over only now; on the early returns above, their owners free them.
    bus->exec_path = path.release();
    bus->exec_argv = argv.release();
    bus->is_local = false;
    return take_server_id(bus, guid);
}

static int parse_container_address(cv_bus *bus, const char **at) {
    OwnedString guid, machine, pid;
    TRY(parse_keys(at, {{"guid", &guid}, {"machine", &machine}, {"pid", &pid}}));
    if (!machine == !pid)
        return -EINVAL;
    if (machine) {
        if (!hostname_is_valid(machine.get(), HOSTNAME_VALID_DOT_HOST))
            return -EINVAL;
        bus->machine = machine.release();
    } else
        TRY(parse_pid(pid.get(), &bus->nspid));
    // As the container sees it.
    bus->sockaddr.un = {.sun_family = AF_UNIX, .sun_path = "/var/run/dbus/system_bus_socket"};
    // sizeof counts the literal's NUL, as parse_unix_address() does for a path.
    bus->sockaddr_size = offsetof(sockaddr_un, sun_path) + sizeof "/var/run/dbus/system_bus_socket";
    bus->is_local = false;
    return take_server_id(bus, guid);
}

// Fills the bus with the next way that has a known transport. Returns 1 when there is one, 0 when
// the list is used up or no address is set, and a negative errno value when a way is malformed.
// address_index moves on only after success, so calling again after a 1 gives the following way.
int bus_parse_next_address(cv_bus *bus) {
    static constexpr struct {
        const char *prefix;
        int (*parse)(cv_bus *bus, const char **at);
    } transports[] = {
        {"unix:", parse_unix_address},
        {"tcp:", parse_tcp_address},
        {"unixexec:", parse_exec_address},
        {"x-machine-unix:", parse_container_address},
    };
    if (!bus->address)
        return 0;
    bus_reset_parsed_address(bus);
    for (const char *at = bus->address + bus->address_index; *at;) {
        if (*at == ';') {
            ++at;
            continue;
        }
        // The colon belongs to the prefix, so "unix:" doesn't match "unixexec:".
        for (const auto &[prefix, parse] : transports)
            if (const char *keys = startswith(at, prefix)) {
                TRY(parse(bus, &keys));
                // The parser stopped at a ";" or the end; the next call steps over the ";" itself.
                bus->address_index = static_cast<size_t>(keys - bus->address);
                return 1;
            }
        at += strcspn(at, ";"); // a way that we don't know
    }
    bus->address_index = strlen(bus->address);
    return 0;
}

// ---- Addresses that we make ----

static int replace_address(cv_bus *bus, OwnedString address) {
    if (!address)
        return -ENOMEM;
    free(bus->address);
    bus->address = address.release();
    return 0;
}

int bus_set_address_system(cv_bus *bus) {
    // secure_getenv() returns NULL in a process that gained privileges when it started, so the
    // default applies there whatever the environment says.
    const char *address = secure_getenv("DBUS_SYSTEM_BUS_ADDRESS");
    TRY(cv_bus_set_address(bus, address ? address : DEFAULT_SYSTEM_BUS_ADDRESS));
    bus->runtime_scope = RUNTIME_SCOPE_SYSTEM;
    return 0;
}

int bus_set_address_user(cv_bus *bus) {
    if (const char *address = secure_getenv("DBUS_SESSION_BUS_ADDRESS"))
        TRY(cv_bus_set_address(bus, address));
    else {
        const char *folder = secure_getenv("XDG_RUNTIME_DIR");
        if (!folder)
            return log_debug_errno(synthetic_errno(ENOMEDIUM),
                                   "cv-bus: $XDG_RUNTIME_DIR not set, cannot connect to user bus.");
        // Characters such as "," and ";" have a meaning in an address, so the folder can't go in
        // as it is.
        OwnedString escaped(bus_address_escape(folder));
        TRY(escaped ? replace_address(bus, strjoin("unix:path=", escaped.get(), "/bus")) : -ENOMEM);
    }
    bus->runtime_scope = RUNTIME_SCOPE_USER;
    return 0;
}

static bool is_number(const char *text, size_t length) {
    return length > 0 && strspn(text, DIGITS) == length;
}

// [USER@]HOST[:PORT][/MACHINE], where an IPv6 address stands in brackets.
int bus_set_address_system_remote(cv_bus *bus, const char *host) {
    const char *user_end = strchr(host, '@');
    // A bracket counts only at the very start or right behind the first "@".
    const char *bracket = *host == '[' ? host : user_end && user_end[1] == '[' ? user_end + 1 : nullptr;
    const char *rest = host;
    OwnedString plain;
    if (bracket) {
        rest = strchr(bracket + 1, ']');
        if (!rest || rest == bracket + 1)
            return -EINVAL;
        // "bob@[::1]:22" is taken apart into the user "bob@" and the address "::1", which join to
        // "bob@::1"; rest is then ":22".
        OwnedString address = TRY_NEW(copy_text(bracket + 1));
        address[rest - bracket - 1] = 0;
        OwnedString user = TRY_NEW(copy_text(host));
        user[bracket - host] = 0;
        plain = TRY_NEW(strjoin(user.get(), address.get()));
        ++rest;
    } else {
        plain = TRY_NEW(copy_text(host));
        plain[strcspn(host, ":/")] = 0;
    }
    if (user_end) {
        // Looks at the cut text, not at host: in "a/b@c" the "@" was cut away, and that is
        // refused. So are an empty host and a second "@".
        const char *name = strchr(plain.get(), '@');
        if (!name || !name[1] || strchr(name + 1, '@'))
            return -EINVAL;
    }

    OwnedString port, machine;
    // Digits after the colon are a port. Anything else must be a machine name, and then no "/" may
    // follow: "host:web" means the machine "web", as "host/web" does.
    if (const char *colon = strchr(rest, ':')) {
        const char *slash = strchr(colon, '/');
        const size_t length = slash ? static_cast<size_t>(slash - colon - 1) : strlen(colon + 1);
        OwnedString text = TRY_NEW(copy_text(colon + 1));
        text[length] = 0;
        if (is_number(text.get(), length))
            port = static_cast<OwnedString &&>(text);
        else if (!slash && hostname_is_valid(text.get(), HostnameValidFlags{}))
            machine = static_cast<OwnedString &&>(text);
        else
            return -EINVAL;
    }
    if (const char *slash = machine ? nullptr : strchr(rest, '/'))
        if (!is_number(slash + 1, strlen(slash + 1)) && hostname_is_valid(slash + 1, HostnameValidFlags{}))
            machine = TRY_NEW(copy_text(slash + 1));

    OwnedString escaped(bus_address_escape(plain.get()));
    if (!escaped)
        return -ENOMEM;
    // The number of the first argument behind the options, as parse_exec_address() allows no gaps.
    // With port 22, argv2 and argv3 hold "-p" and "22", "--" is argv4, the host argv5, the bridge
    // argv6 and a machine argv7. The "--" keeps a host that begins with "-" from being read as an
    // option.
    const unsigned n = port ? 4 : 2;
    OwnedString address = TRY_NEW(format_text("unixexec:path=ssh,argv1=-xT%s%s,argv%u=--,argv%u=%s,"
                                              "argv%u=corvane-stdio-bridge",
                                              port ? ",argv2=-p,argv3=" : "", port ? port.get() : "", n,
                                              n + 1, escaped.get(), n + 2));
    if (machine)
        address = TRY_NEW(format_text("%s,argv%u=--machine=%s", address.get(), n + 3, machine.get()));
    return replace_address(bus, static_cast<OwnedString &&>(address));
}

int bus_set_address_machine(cv_bus *bus, RuntimeScope scope, const char *user_and_machine) {
    const char *at = strchr(user_and_machine, '@');
    const char *machine = at ? at + 1 : user_and_machine;
    // An empty machine name, as in "bob@", stands for ".host".
    OwnedString escaped_machine(bus_address_escape(*machine ? machine : ".host"));
    if (!escaped_machine)
        return -ENOMEM;
    // Only the system bus without a named user is reached directly.
    if (!at && scope == RUNTIME_SCOPE_SYSTEM)
        return replace_address(bus, strjoin("x-machine-unix:machine=", escaped_machine.get()));

    // Through a session of the user, which the program on the other side starts.
    OwnedString user;
    // No "@" means root, and an "@" with nothing before it means the name that
    // getusername_malloc() gives.
    if (!at)
        user = TRY_NEW(copy_text("root"));
    else if (at == user_and_machine)
        user.reset(getusername_malloc());
    else
        user.reset(strndup(user_and_machine, static_cast<size_t>(at - user_and_machine)));
    // One test below covers a user name that couldn't be had and an escape that failed.
    OwnedString escaped_user(user ? bus_address_escape(user.get()) : nullptr);
    if (!escaped_user)
        return -ENOMEM;
    // decode_value() turns the %XX parts back, so the last argument arrives as
    // "-punix:path=${XDG_RUNTIME_DIR}/bus", with the variable still unexpanded. It is added for
    // the user scope only.
    return replace_address(
        bus, strjoin("unixexec:path=corvane-run,argv1=-M", escaped_machine.get(),
                     ",argv2=-PGq,argv3=--wait,argv4=-pUser%3d", escaped_user.get(),
                     ",argv5=-pPAMName%3dlogin,argv6=corvane-stdio-bridge",
                     scope == RUNTIME_SCOPE_USER ? ",argv7=-punix:path%3d%24%7bXDG_RUNTIME_DIR%7d/bus" : ""));
}
