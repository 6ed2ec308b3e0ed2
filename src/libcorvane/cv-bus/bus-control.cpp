// Names on the bus: who owns them, and having some oneself. The broker answers all of this.
#include "basic/process/process-facts.h"
#include "basic/text/label-text.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "libcorvane/cv-bus/bus-connection.h"
#include "libcorvane/cv-bus/bus-names.h"
#include "libcorvane/cv-id128/identifier.h"

// Sends a method call to the broker itself and waits for the reply. With types and name both null
// the call has no arguments, which the listing methods need.
static int call_driver(cv_bus *bus, const char *member, cv_bus_error *error, cv_bus_message **ret,
                       const char *types, const char *name) {
    return cv_bus_call_method(bus, BUS_DRIVER_NAME, BUS_DRIVER_PATH, BUS_DRIVER_NAME, member, error, ret,
                              types, name);
}

// Asks for one number about a name.
static int ask_number(cv_bus *bus, const char *member, const char *name, uint32_t *ret) {
    OwnedMessage reply;
    TRY(call_driver(bus, member, nullptr, Out(reply), "s", name));
    return cv_bus_message_read(reply.get(), "u", ret);
}

int cv_bus_get_unique_name(cv_bus *bus, const char **ret) {
    BUS_ARGUMENT(bus);
    check_return(ret, -EINVAL);
    BUS_ORIGIN(bus);
    if (!bus->bus_client)
        return -EINVAL;
    // The broker assigns the unique name while the connection is set up, so that has to be
    // finished first. The caller gets the connection's own string, not a copy: it must not free
    // it, and must not use it after the connection is gone.
    TRY(bus_ensure_running(bus));
    *ret = bus->unique_name;
    return 0;
}

// ---- Having a name ----

enum { REQUEST_NAME_ALLOW_REPLACEMENT = 1, REQUEST_NAME_REPLACE_EXISTING = 2, REQUEST_NAME_DO_NOT_QUEUE = 4 };
enum { PRIMARY_OWNER = 1, IN_QUEUE = 2, EXISTS = 3, ALREADY_OWNER = 4 };
enum { RELEASED = 1, NON_EXISTENT = 2, NOT_OWNER = 3 };

// Takes the address of the caller's pointer because BUS_ARGUMENT may replace the bus by the
// connection it resolves to, and the caller has to go on with that one. Names that start with ':'
// are refused, since the broker hands those out itself, and so are the two reserved names. The
// state is checked last, so a bad argument gives -EINVAL even on a closed connection.
static int validate_release_name_parameters(cv_bus **bus, const char *name) {
    BUS_ARGUMENT(*bus);
    check_return(name, -EINVAL);
    BUS_ORIGIN((*bus));
    check_return(service_name_is_valid(name) && *name != ':', -EINVAL);
    if (!(*bus)->bus_client || streq_any(name, BUS_DRIVER_NAME, BUS_LOCAL_NAME))
        return -EINVAL;
    return BUS_IS_OPEN((*bus)->state) ? 0 : -ENOTCONN;
}

// Does the checks for a release, then turns the public flags into the broker's. Queueing has the
// opposite sense on the wire: the caller asks for it, while the broker has to be told not to. So
// flags of 0 become 4 (do not queue), and CV_BUS_NAME_QUEUE with CV_BUS_NAME_REPLACE_EXISTING
// becomes 2.
static int validate_request_name_parameters(cv_bus **bus, const char *name, uint64_t flags, uint32_t *ret) {
    check_return(
        !(flags & ~(CV_BUS_NAME_ALLOW_REPLACEMENT | CV_BUS_NAME_REPLACE_EXISTING | CV_BUS_NAME_QUEUE)),
        -EINVAL);
    TRY(validate_release_name_parameters(bus, name));
    *ret = (flags & CV_BUS_NAME_ALLOW_REPLACEMENT ? REQUEST_NAME_ALLOW_REPLACEMENT : 0) |
           (flags & CV_BUS_NAME_REPLACE_EXISTING ? REQUEST_NAME_REPLACE_EXISTING : 0) |
           (flags & CV_BUS_NAME_QUEUE ? 0 : REQUEST_NAME_DO_NOT_QUEUE);
    return 0;
}

// Blocks until the broker answers. Success has two forms: 1 means the name is owned now, 0 that
// the request waits in the queue behind another owner. A caller that passes CV_BUS_NAME_QUEUE and
// tests only for negative values can't tell them apart.
int cv_bus_request_name(cv_bus *bus, const char *name, uint64_t flags) {
    uint32_t broker_flags, answer;
    TRY(validate_request_name_parameters(&bus, name, flags, &broker_flags));
    OwnedMessage reply;
    TRY(cv_bus_call_method(bus, BUS_DRIVER_NAME, BUS_DRIVER_PATH, BUS_DRIVER_NAME, "RequestName", nullptr,
                           Out(reply), "su", name, broker_flags));
    TRY(cv_bus_message_read(reply.get(), "u", &answer));
    switch (answer) {
    case PRIMARY_OWNER:
        return 1;
    case IN_QUEUE:
        return 0;
    case EXISTS:
        return -EEXIST;
    case ALREADY_OWNER:
        return -EALREADY;
    default:
        return -EIO;
    }
}

// The answer is a number in an ordinary reply, so "not taken" and "owned by another" arrive as
// successful calls and become errors only here.
int cv_bus_release_name(cv_bus *bus, const char *name) {
    TRY(validate_release_name_parameters(&bus, name));
    uint32_t answer;
    TRY(ask_number(bus, "ReleaseName", name, &answer));
    return answer == RELEASED       ? 0
           : answer == NON_EXISTENT ? -ESRCH
           : answer == NOT_OWNER    ? -EADDRINUSE
                                    : -EIO;
}

// What an answer means to somebody who gave no handler.
struct NameAnswer {
    const char *text;
    // True if the connection is to be closed because of this answer.
    bool fails;
};

// Common part of the two default handlers. Without a handler of the caller's own, nobody would
// learn of a failure, so it is made visible by closing the connection: for an error reply, and for
// the answers that explain() marks as failing. A reply that holds no number returns the read error
// instead.
static int note_answer(cv_bus_message *reply, const char *verb, NameAnswer (*explain)(uint32_t answer)) {
    cv_bus *bus = cv_bus_message_get_bus(reply);
    if (cv_bus_message_is_method_error(reply, nullptr) > 0) {
        log_debug_errno(cv_bus_message_get_errno(reply), "Unable to %s name, failing connection: %s", verb,
                        or_empty(cv_bus_message_get_error(reply)->message));
        bus_enter_closing(bus);
        return 1;
    }
    uint32_t answer;
    TRY(cv_bus_message_read(reply, "u", &answer));
    const auto [text, fails] = explain(answer);
    log_debug("%s", text);
    if (fails)
        bus_enter_closing(bus);
    return 1;
}

// Being the owner already counts as harmless here, while cv_bus_request_name() reports it as
// -EALREADY. Only a name held by somebody else, or an unknown number, ends the connection.
static int default_request_name_handler(cv_bus_message *reply, void *, cv_bus_error *) {
    return note_answer(reply, "request", [](uint32_t answer) -> NameAnswer {
        switch (answer) {
        case PRIMARY_OWNER:
            return {"Successfully acquired requested service name.", false};
        case IN_QUEUE:
            return {"In queue for requested service name.", false};
        case EXISTS:
            return {"Requested service name already owned, failing connection.", true};
        case ALREADY_OWNER:
            return {"Already owner of requested service name, ignoring.", false};
        default:
            return {"Unexpected response from RequestName(), failing connection.", true};
        }
    });
}

// The name isn't ours after any of the three known answers, so none of them ends the connection;
// only an unknown number does.
static int default_release_name_handler(cv_bus_message *reply, void *, cv_bus_error *) {
    return note_answer(reply, "release", [](uint32_t answer) -> NameAnswer {
        switch (answer) {
        case RELEASED:
            return {"Name successfully released.", false};
        case NON_EXISTENT:
            return {"Name asked to release is not taken currently, ignoring.", false};
        case NOT_OWNER:
            return {"Name asked to release is owned by somebody else, ignoring.", false};
        default:
            return {"Unexpected response from ReleaseName(), failing connection.", true};
        }
    });
}

// Bad arguments and a closed connection are reported by the return value at once; what the broker
// decides comes later, through the callback. A null callback selects the default handler, which
// ignores userdata and may close the connection.
int cv_bus_request_name_async(cv_bus *bus, cv_bus_slot **ret_slot, const char *name, uint64_t flags,
                              cv_bus_message_handler callback, void *userdata) {
    uint32_t broker_flags;
    TRY(validate_request_name_parameters(&bus, name, flags, &broker_flags));
    return cv_bus_call_method_async(bus, ret_slot, BUS_DRIVER_NAME, BUS_DRIVER_PATH, BUS_DRIVER_NAME,
                                    "RequestName", callback ? callback : default_request_name_handler,
                                    userdata, "su", name, broker_flags);
}

// Like the request, this returns before the broker has answered. Passing no callback means that a
// name which wasn't ours to release is only logged.
int cv_bus_release_name_async(cv_bus *bus, cv_bus_slot **ret_slot, const char *name,
                              cv_bus_message_handler callback, void *userdata) {
    TRY(validate_release_name_parameters(&bus, name));
    return cv_bus_call_method_async(bus, ret_slot, BUS_DRIVER_NAME, BUS_DRIVER_PATH, BUS_DRIVER_NAME,
                                    "ReleaseName", callback ? callback : default_release_name_handler,
                                    userdata, "s", name);
}

// Either list may be left out by passing null, but not both. Each one wanted costs a call of its
// own to the broker.
int cv_bus_list_names(cv_bus *bus, char ***ret_acquired, char ***ret_activatable) {
    BUS_ARGUMENT(bus);
    check_return(ret_acquired || ret_activatable, -EINVAL);
    BUS_ORIGIN(bus);
    if (!bus->bus_client)
        return -EINVAL;
    if (!BUS_IS_OPEN(bus->state))
        return -ENOTCONN;
    auto ask = [bus](const char *member, OwnedStrings *ret) -> int {
        OwnedMessage reply;
        TRY(call_driver(bus, member, nullptr, Out(reply), nullptr, nullptr));
        return cv_bus_message_read_strv(reply.get(), Out(*ret));
    };
    OwnedStrings acquired, activatable;
    if (ret_acquired)
        TRY(ask("ListNames", &acquired));
    if (ret_activatable)
        TRY(ask("ListActivatableNames", &activatable));
    // Handed over only after every wanted call has succeeded: if the second fails, the first list
    // is freed by its owner and the caller's variables stay as they were.
    if (ret_acquired)
        *ret_acquired = acquired.release();
    if (ret_activatable)
        *ret_activatable = activatable.release();
    return 0;
}

// ---- Who owns a name ----

// Facts that are read from /proc, so that the process must be known.
constexpr uint64_t CREDS_BY_PROCESS =
    CV_BUS_CREDS_UID | CV_BUS_CREDS_SUID | CV_BUS_CREDS_FSUID | CV_BUS_CREDS_GID | CV_BUS_CREDS_EGID |
    CV_BUS_CREDS_SGID | CV_BUS_CREDS_FSGID | CV_BUS_CREDS_SUPPLEMENTARY_GIDS | CV_BUS_CREDS_COMM |
    CV_BUS_CREDS_EXE | CV_BUS_CREDS_CMDLINE | CV_BUS_CREDS_CGROUP | CV_BUS_CREDS_UNIT | CV_BUS_CREDS_SLICE |
    CV_BUS_CREDS_USER_UNIT | CV_BUS_CREDS_SESSION | CV_BUS_CREDS_OWNER_UID | CV_BUS_CREDS_EFFECTIVE_CAPS |
    CV_BUS_CREDS_PERMITTED_CAPS | CV_BUS_CREDS_INHERITABLE_CAPS | CV_BUS_CREDS_BOUNDING_CAPS |
    CV_BUS_CREDS_SELINUX_CONTEXT | CV_BUS_CREDS_AUDIT_SESSION_ID | CV_BUS_CREDS_AUDIT_LOGIN_UID;

// Which facts the broker is asked for. The answers go into the credentials, except the PID, which
// is returned separately because it may be needed only for looking things up.
struct NameQuestions {
    bool pid, uid, label;
};

static void take_uid(cv_bus_creds *c, uint32_t uid) {
    c->euid = uid;
    c->mask |= CV_BUS_CREDS_EUID;
}

// The label comes as an array of bytes with its length, so strndup() adds the terminator. An
// earlier label is freed first, since nothing keeps the dictionary from holding the same key
// twice; the last one then counts.
static int take_label(cv_bus_creds *c, cv_bus_message *reply) {
    const void *bytes;
    size_t size;
    TRY(cv_bus_message_read_array(reply, CV_BUS_TYPE_BYTE, &bytes, &size));
    char *label = strndup(static_cast<const char *>(bytes), size);
    if (!label)
        return -ENOMEM;
    free(c->label);
    c->label = label;
    c->mask |= CV_BUS_CREDS_SELINUX_CONTEXT;
    return 0;
}

// Walks a dictionary from names to variants. Each entry must be consumed completely before it is
// left, so the values of unknown or unwanted keys are skipped. A wanted key that is absent is no
// error here: its mask bit, or *ret_pid, just stays unchanged, and the callers decide whether that
// matters.
static int read_answers(cv_bus_message *reply, NameQuestions wanted, cv_bus_creds *c, pid_t *ret_pid) {
    TRY(cv_bus_message_enter_container(reply, CV_BUS_TYPE_ARRAY, "{sv}"));
    while (TRY(cv_bus_message_enter_container(reply, CV_BUS_TYPE_DICT_ENTRY, "sv")) > 0) {
        const char *key;
        uint32_t number;
        TRY(cv_bus_message_read(reply, "s", &key));
        if (wanted.uid && streq(key, "UnixUserID")) {
            TRY(cv_bus_message_read(reply, "v", "u", &number));
            take_uid(c, number);
        } else if (wanted.pid && streq(key, "ProcessID")) {
            TRY(cv_bus_message_read(reply, "v", "u", &number));
            *ret_pid = static_cast<pid_t>(number);
        } else if (wanted.label && streq(key, "LinuxSecurityLabel")) {
            TRY(cv_bus_message_enter_container(reply, CV_BUS_TYPE_VARIANT, "ay"));
            TRY(take_label(c, reply));
            TRY(cv_bus_message_exit_container(reply));
        } else
            TRY(cv_bus_message_skip(reply, "v"));
        TRY(cv_bus_message_exit_container(reply));
    }
    return 0;
}

static int ask_at_once(cv_bus *bus, const char *name, NameQuestions wanted, cv_bus_error *error,
                       cv_bus_creds *c, pid_t *ret_pid) {
    OwnedMessage reply;
    TRY(call_driver(bus, "GetConnectionCredentials", error, Out(reply), "s", name));
    return read_answers(reply.get(), wanted, c, ret_pid);
}

// Reads a reply that has already arrived, asking for all three facts. A missing PID or label is
// tolerated and shows in the mask, but without a user ID the result is -EPROTO.
int bus_read_connection_creds(cv_bus_message *reply, cv_bus_creds **ret) {
    OwnedCreds c(TRY_NEW(bus_creds_new()));
    TRY(read_answers(reply, {.pid = true, .uid = true, .label = true}, c.get(), &c->pid));
    if (c->pid > 0)
        c->mask |= CV_BUS_CREDS_PID;
    if (!(c->mask & CV_BUS_CREDS_EUID))
        return -EPROTO;
    *ret = c.release();
    return 0;
}

// One call for each fact, for brokers that don't know GetConnectionCredentials and for the case
// where only one fact is wanted. With nothing wanted it sends nothing.
static int ask_one_by_one(cv_bus *bus, const char *name, NameQuestions wanted, cv_bus_creds *c,
                          pid_t *ret_pid) {
    uint32_t number;
    if (wanted.pid) {
        TRY(ask_number(bus, "GetConnectionUnixProcessID", name, &number));
        *ret_pid = static_cast<pid_t>(number);
    }
    if (wanted.uid) {
        TRY(ask_number(bus, "GetConnectionUnixUser", name, &number));
        take_uid(c, number);
    }
    if (wanted.label) {
        OwnedMessage reply;
        BusError error;
        const int r = call_driver(bus, "GetConnectionSELinuxSecurityContext", &error, Out(reply), "s", name);
        // A peer without a security context is normal, so that error leaves the label unset; other
        // errors are passed on.
        if (r >= 0)
            TRY(take_label(c, reply.get()));
        else if (!cv_bus_error_has_name(&error, BUS_ERROR_NO_SECURITY_CONTEXT))
            return r;
    }
    return 0;
}

// Adds what the mask asks for beyond the facts already present. The process may have exited since
// its PID was learnt; the -ESRCH from that is turned into success, so callers must look at the
// mask of the result to see what was really found.
static int complete(cv_bus_creds *c, uint64_t mask, pid_t pid) {
    const int r = bus_creds_add_more(c, mask, pid, 0);
    return r == -ESRCH ? 0 : r; // what is known already stays true
}

// A mask of 0 only asks whether the name has an owner: ret may then be null, and otherwise
// receives null. For other masks the result holds what the broker tells and, with
// CV_BUS_CREDS_AUGMENT on a local bus, what can be read about the process.
int cv_bus_get_name_creds(cv_bus *bus, const char *name, uint64_t mask, cv_bus_creds **ret) {
    BUS_ARGUMENT(bus);
    check_return(name, -EINVAL);
    check_return(!(mask & ~CV_BUS_CREDS_AUGMENT & ~_CV_BUS_CREDS_ALL), -EOPNOTSUPP);
    check_return(mask == 0 || ret, -EINVAL);
    BUS_ORIGIN(bus);
    check_return(service_name_is_valid(name), -EINVAL);
    if (!bus->bus_client)
        return -EINVAL;
    if (!bus->is_local) // its processes are not ours
        mask &= ~CV_BUS_CREDS_AUGMENT;
    if (streq(name, BUS_LOCAL_NAME))
        return -EINVAL;
    // The broker is the other end of the socket, so its credentials come from the connection and
    // need no call.
    if (streq(name, BUS_DRIVER_NAME))
        return ret ? cv_bus_get_owner_creds(bus, mask, ret) : 0;
    if (!BUS_IS_OPEN(bus->state))
        return -ENOTCONN;

    const char *unique = *name == ':' ? name : nullptr;
    OwnedMessage owner;
    // For a well-known name the owner is looked up first if its unique name is wanted; the later
    // questions then go to that unique name and concern one and the same connection, even if the
    // well-known name changes hands in between. With a mask of 0 a unique name is looked up too,
    // as the call is what proves that it exists. The string belongs to the owner message, which
    // therefore lives until the function ends.
    if (mask == 0 || (!unique && (mask & CV_BUS_CREDS_UNIQUE_NAME))) {
        TRY(call_driver(bus, "GetNameOwner", nullptr, Out(owner), "s", name));
        TRY(cv_bus_message_read(owner.get(), "s", &unique));
    }
    if (mask == 0) {
        if (ret)
            *ret = nullptr;
        return 0;
    }
    OwnedCreds c(bus_creds_new());
    if (!c)
        return -ENOMEM;
    if (unique && (mask & CV_BUS_CREDS_UNIQUE_NAME)) {
        c->unique_name = TRY_NEW(copy_text(unique)).release();
        c->mask |= CV_BUS_CREDS_UNIQUE_NAME;
    }

    // The PID is also needed when only facts from /proc are wanted. For CV_BUS_CREDS_AUGMENT |
    // CV_BUS_CREDS_COMM, .pid is true and the others false, so the broker is asked for the PID
    // alone; it serves the lookup in complete() but isn't marked as known, because the caller
    // didn't ask for it. On a bus that isn't local the augment bit is already gone, and nothing
    // would be asked.
    const NameQuestions wanted{
        .pid = (mask & CV_BUS_CREDS_PID) || ((mask & CV_BUS_CREDS_AUGMENT) && (mask & CREDS_BY_PROCESS)),
        .uid = (mask & CV_BUS_CREDS_EUID) != 0,
        .label = (mask & CV_BUS_CREDS_SELINUX_CONTEXT) != 0,
    };
    const char *asked = unique ? unique : name;
    pid_t pid = 0;
    bool answered = false;
    // Two or more facts are worth the combined call: PID and user ID give 1 + 1 + 0 = 2, so one
    // round trip replaces two. Only a broker that doesn't know the method leads to the single
    // questions; any other failure is final.
    if (wanted.pid + wanted.uid + wanted.label >= 2) {
        BusError error;
        const int r = ask_at_once(bus, asked, wanted, &error, c.get(), &pid);
        answered = r >= 0;
        if (r < 0 && !cv_bus_error_has_name(&error, BUS_ERROR_UNKNOWN_METHOD))
            return r;
    }
    if (!answered)
        TRY(ask_one_by_one(bus, asked, wanted, c.get(), &pid));
    if (wanted.pid) {
        // The combined answer may lack the process ID, which leaves pid at its initial 0.
        if (pid <= 0)
            return -EPROTO;
        if (mask & CV_BUS_CREDS_PID) {
            c->pid = pid;
            c->mask |= CV_BUS_CREDS_PID;
        }
    }
    TRY(complete(c.get(), mask, pid));
    *ret = c.release();
    return 0;
}

// ---- Who is at the other end of the socket ----

// Programs that use this library bind their sockets to a name that says who they are.
static int parse_bind_name(cv_bus *bus, uint64_t mask, cv_bus_creds *c) {
    // The first byte of an abstract address is NUL and is skipped. The caller has checked that
    // sun_path holds at least this byte, so length is 1 or more and length - 1 can't wrap around.
    const char *path = bus->sockaddr_peer.un.sun_path;
    const size_t length = bus->sockaddr_size_peer - offsetof(sockaddr_un, sun_path);
    OwnedString name;
    const int r = make_cstring(path + 1, length - 1, MAKE_CSTRING_ALLOW_TRAILING_NUL, Out(name));
    if (r == -ENOMEM)
        return r;
    if (r < 0) {
        log_debug_errno(r, "Can't extract string from peer socket address, ignoring: %m");
        return 0;
    }
    // For "x/bus/tool/user" the command is "tool" and the description "user"; "x/bus//user" gives
    // only a description, and "x/bus/tool/" only a command. Names of another form aren't errors,
    // since a peer may bind to whatever it likes.
    const char *command = strstr(name.get(), "/bus/");
    if (!command) {
        log_debug("Didn't find /bus/ substring in peer socket address, ignoring.");
        return 0;
    }
    command += strlen("/bus/");
    const char *end = strchr(command, '/');
    if (!end) {
        log_debug("Didn't find / substring after /bus/ in peer socket address, ignoring.");
        return 0;
    }
    if (end > command) {
        c->comm = strndup(command, static_cast<size_t>(end - command));
        if (!c->comm)
            return -ENOMEM;
        c->mask |= CV_BUS_CREDS_COMM & mask;
    }
    if (end[1]) {
        c->description = TRY_NEW(copy_text(end + 1)).release();
        c->mask |= CV_BUS_CREDS_DESCRIPTION & mask;
    }
    return 0;
}

// Answers from what was recorded about the peer on this connection, without sending a message, so
// it also works where there is no broker.
int cv_bus_get_owner_creds(cv_bus *bus, uint64_t mask, cv_bus_creds **ret) {
    BUS_ARGUMENT(bus);
    check_return(!(mask & ~CV_BUS_CREDS_AUGMENT & ~_CV_BUS_CREDS_ALL), -EOPNOTSUPP);
    check_return(ret, -EINVAL);
    BUS_ORIGIN(bus);
    if (!BUS_IS_OPEN(bus->state))
        return -ENOTCONN;
    if (!bus->is_local)
        mask &= ~CV_BUS_CREDS_AUGMENT;
    const bool has_label = (mask & CV_BUS_CREDS_SELINUX_CONTEXT) && bus->label;
    // SIZE_MAX means that the groups aren't known, unlike 0, which is a known empty list.
    const bool has_groups = (mask & CV_BUS_CREDS_SUPPLEMENTARY_GIDS) && bus->n_groups != SIZE_MAX;
    // The size is tested first, as an unnamed socket has no sun_path at all. A leading NUL marks
    // an abstract address; a path in the file system begins with another byte.
    const bool has_bind_name = bus->sockaddr_size_peer >= offsetof(sockaddr_un, sun_path) + 1 &&
                               bus->sockaddr_peer.sa.sa_family == AF_UNIX &&
                               !bus->sockaddr_peer.un.sun_path[0];
    if (!has_label && !has_groups && !has_bind_name && !bus->ucred_valid)
        return -ENODATA;

    OwnedCreds c(bus_creds_new());
    if (!c)
        return -ENOMEM;
    pid_t pid = 0;
    if (bus->ucred_valid) {
        // The kernel reports 0 for a process that has no PID in our namespace. A valid one is kept
        // for complete() even if the mask doesn't ask for it, and only the mask bit depends on
        // that.
        if (bus->ucred.pid > 0) {
            pid = c->pid = bus->ucred.pid;
            c->mask |= CV_BUS_CREDS_PID & mask;
        }
        if (uid_is_valid(bus->ucred.uid)) {
            c->euid = bus->ucred.uid;
            c->mask |= CV_BUS_CREDS_EUID & mask;
        }
        if (gid_is_valid(bus->ucred.gid)) {
            c->egid = bus->ucred.gid;
            c->mask |= CV_BUS_CREDS_EGID & mask;
        }
    }
    if (has_label) {
        c->label = TRY_NEW(copy_text(bus->label)).release();
        c->mask |= CV_BUS_CREDS_SELINUX_CONTEXT;
    }
    if (has_groups) {
        c->supplementary_gids = allocate<gid_t>(bus->n_groups);
        if (!c->supplementary_gids)
            return -ENOMEM;
        memcpy_safe(c->supplementary_gids, bus->groups, bus->n_groups * sizeof(gid_t));
        c->n_supplementary_gids = static_cast<unsigned>(bus->n_groups);
        c->mask |= CV_BUS_CREDS_SUPPLEMENTARY_GIDS;
    }
    if (has_bind_name)
        TRY(parse_bind_name(bus, mask, c.get()));
    TRY(complete(c.get(), mask, pid));
    *ret = c.release();
    return 0;
}

// This question goes to the owner of the name, not to the broker: it is a method of the standard
// Peer interface, so the text in the reply comes from that program and must still parse as an ID.
int cv_bus_get_name_machine_id(cv_bus *bus, const char *name, cv_id128_t *ret) {
    BUS_ARGUMENT(bus);
    check_return(name, -EINVAL);
    check_return(ret, -EINVAL);
    BUS_ORIGIN(bus);
    check_return(service_name_is_valid(name), -EINVAL);
    if (!bus->bus_client)
        return -EINVAL;
    if (!BUS_IS_OPEN(bus->state))
        return -ENOTCONN;
    if (streq(name, bus->unique_name))
        return cv_id128_get_machine(ret);
    OwnedMessage m, reply;
    TRY(cv_bus_message_new_method_call(bus, Out(m), name, "/", "org.freedesktop.DBus.Peer", "GetMachineId"));
    // Asking for the machine must not start a service that isn't running.
    TRY(cv_bus_message_set_auto_start(m.get(), false));
    TRY(cv_bus_call(bus, m.get(), 0, nullptr, Out(reply)));
    const char *text;
    TRY(cv_bus_message_read(reply.get(), "s", &text));
    return cv_id128_from_string(text, ret);
}
