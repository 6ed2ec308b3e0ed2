/*
 * Runs the listening side of Varlink. Sockets come from a path, a ready descriptor, the service
 * manager or a serialized line, and end up in the server's list with an event source once an event
 * loop is attached. When a client arrives, the source accepts it, the peer is checked if a flag
 * asks for that, and the new connection is counted, linked and attached to the same loop. Closing
 * a connection runs the same steps backwards through varlink_detach_server(). Server and
 * connection hold references to each other meanwhile, so the server can only be destroyed after
 * its last connection is gone.
 */
#include "shared/varlink/varlink-listen.h"

#include "basic/collections/hash-containers.h"
#include "basic/collections/key-hashing.h"
#include "basic/log/error-names.h"
#include "basic/net/socket-address.h"
#include "basic/net/socket-helpers.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "fundamental/result.h"
#include "libcorvane/cv-daemon/socket-activation.h"
#include "libcorvane/cv-event/event-accept.h"
#include "shared/collections/descriptor-set.h"
#include "shared/labels/selinux-labels.h"
#include "shared/varlink/varlink-catalog.h"
#include "shared/varlink/varlink-internal.h"

#include <limits.h>
#include <stdarg.h>
#include <sys/epoll.h>
#include <sys/stat.h>
#include <unistd.h>

// Life of a server.

int varlink_server_new(VarlinkServer **ret, VarlinkServerFlags flags) {
    check_return(ret, -EINVAL);
    // Unknown bits are refused instead of ignored, so a caller notices a flag that this server
    // doesn't implement.
    check_return(!(flags & ~_VARLINK_SERVER_FLAGS_ALL), -EINVAL);
    OwnedVarlinkServer server(make_object(VarlinkServer{
        .flags = flags,
        .connections_max = varlink_server_connections_max(nullptr),
        .connections_per_uid_max = varlink_server_connections_per_uid_max(nullptr),
    }));
    if (!server)
        return log_oom_debug();
    // Both built-in interfaces go in before the caller sees the server, so adding an interface
    // with one of their names later gives -EEXIST. If this fails, the owner above frees the
    // half-built server and *ret stays untouched.
    TRY(varlink_server_add_interface_many(server.get(), &vl_interface_io_corvane,
                                          &vl_interface_org_varlink_service));
    *ret = server.release();
    return 0;
}

// The event source goes before the descriptor is closed, so that the loop never watches a number
// that may already belong to another file. The address is null for sockets that came in through
// varlink_server_listen_fd().
static VarlinkServerSocket *server_socket_free(VarlinkServerSocket *socket) {
    cv_event_source_disable_unref(socket->event_source);
    free(socket->address);
    safe_close(socket->fd);
    return destroy_object(socket);
}
using OwnedServerSocket = Owned<VarlinkServerSocket, server_socket_free>;

// Each round unlinks the head before freeing it, so the loop ends by itself and a second call
// finds nothing to do. Open connections are left alone; varlink_server_close_connections() ends
// those.
int varlink_server_shutdown(VarlinkServer *server) {
    check_return(server, -EINVAL);
    while (VarlinkServerSocket *socket = server->sockets) {
        list_remove<&VarlinkServerSocket::links>(server->sockets, socket);
        server_socket_free(socket);
    }
    return 0;
}

// Runs when the last reference is dropped. Each linked connection holds one, so no connection is
// left here. Sockets go first because their event sources belong to the loop whose reference is
// dropped further down.
static void varlink_server_destroy(VarlinkServer *server) {
    (void) varlink_server_shutdown(server);
    hashmap_free(server->methods); // the names are freed with the maps
    hashmap_free(server->interfaces);
    hashmap_free(server->symbols);
    hashmap_free(server->connections_by_uid);
    cv_event_unref(server->event);
    free(server->description);
    destroy_object(server);
}

VarlinkServer *varlink_server_ref(VarlinkServer *server) {
    if (server) {
        // The upper bound keeps the counter from wrapping to 0, which would destroy a server still
        // in use. A count of 0 means that the server is already being destroyed.
        check(server->n_ref > 0 && server->n_ref < UINT_MAX);
        server->n_ref++;
    }
    return server;
}

// Returns null so that a caller can release and clear its pointer in one assignment.
VarlinkServer *varlink_server_unref(VarlinkServer *server) {
    if (server) {
        check(server->n_ref > 0);
        if (--server->n_ref == 0)
            varlink_server_destroy(server);
    }
    return nullptr;
}

int varlink_server_set_description(VarlinkServer *server, const char *description) {
    check_return(server, -EINVAL);
    return free_and_strdup(&server->description, description);
}

// With VARLINK_SERVER_INHERIT_USERDATA a connection copies this pointer when it is added, so a
// later change doesn't reach connections that exist already. The connect and disconnect callbacks
// get the pointer as it is at the time of their call.
void *varlink_server_set_userdata(VarlinkServer *server, void *userdata) {
    check_return(server, nullptr);
    void *previous = server->userdata;
    server->userdata = userdata;
    return previous;
}

void *varlink_server_get_userdata(VarlinkServer *server) {
    check_return(server, nullptr);
    return server->userdata;
}

// The result is borrowed: no reference is added. It is null until a loop is attached and again
// after varlink_server_detach_event().
cv_event *varlink_server_get_event(VarlinkServer *server) {
    check_return(server, nullptr);
    return server->event;
}

// Methods, interfaces and callbacks.

static bool varlink_symbol_in_interface(const char *method, const char *interface) {
    const char *rest = startswith(method, interface);
    // What follows the interface must be one dot and a name without dots. "io.corvane.Foo" is in
    // "io.corvane", but "io.corvane.service.Ping" isn't: the rest ".service.Ping" has a second
    // dot, so it belongs to a longer interface name.
    return rest && *rest == '.' && !strchr(rest + 1, '.');
}

int varlink_server_bind_method(VarlinkServer *server, const char *method, VarlinkMethod callback) {
    check_return(server, -EINVAL);
    check_return(method, -EINVAL);
    check_return(callback, -EINVAL);
    // Names directly inside these two interfaces are reserved. Longer names such as
    // "io.corvane.service.Ping" can still be bound.
    if (varlink_symbol_in_interface(method, "org.varlink.service") ||
        varlink_symbol_in_interface(method, "io.corvane"))
        return log_debug_errno(synthetic_errno(EEXIST), "Cannot bind server to '%s'.", method);

    // The map keeps its key for as long as the server lives, so it gets a copy and the caller's
    // string may go away.
    OwnedString name = copy_text(method);
    if (!name)
        return log_oom_debug();
    const int r = hashmap_ensure_put(&server->methods, &string_hash_ops_free, name.get(),
                                     reinterpret_cast<void *>(callback));
    if (r == -ENOMEM)
        return log_oom_debug();
    if (r < 0)
        return log_debug_errno(r, "Failed to register callback: %m");
    // Only a positive result means that the map took the name. On 0 the copy stays with its owner
    // here and is freed on return.
    if (r > 0)
        (void) name.release();
    return 0;
}

int varlink_server_bind_method_many_internal(VarlinkServer *server, ...) {
    check_return(server, -EINVAL);
    int r = 0;
    va_list methods;
    va_start(methods, server);
    // The name is fetched in the condition and its callback in the body, so the closing null must
    // stand where a name is expected. After an error no further argument is read; methods bound
    // before it stay bound.
    while (const char *name = r >= 0 ? va_arg(methods, const char *) : nullptr)
        r = varlink_server_bind_method(server, name, va_arg(methods, VarlinkMethod));
    va_end(methods);
    return r;
}

// Null clears the binding and the same callback may be set again. Replacing one callback by
// another gives -EBUSY unless null is bound in between.
template <typename Callback> static int bind_callback(Callback &bound, Callback callback) {
    if (callback && bound && callback != bound)
        return log_debug_errno(synthetic_errno(EBUSY), "A different callback was already set.");
    bound = callback;
    return 0;
}

int varlink_server_bind_connect(VarlinkServer *server, VarlinkConnect callback) {
    check_return(server, -EINVAL);
    return bind_callback(server->on_connect, callback);
}

int varlink_server_bind_disconnect(VarlinkServer *server, VarlinkDisconnect callback) {
    check_return(server, -EINVAL);
    return bind_callback(server->on_disconnect, callback);
}

int varlink_server_add_interface(VarlinkServer *server, const VarlinkInterface *interface) {
    check_return(server, -EINVAL);
    check_return(interface, -EINVAL);
    check_return(interface->name, -EINVAL);
    if (hashmap_contains(server->interfaces, interface->name))
        return log_debug_errno(synthetic_errno(EEXIST), "Duplicate registration of interface '%s'.",
                               interface->name);
    // The key is the description's own string, so this map must not free its keys, unlike the
    // symbol map below, whose keys are built here.
    TRY(hashmap_ensure_put(&server->interfaces, &string_hash_ops, interface->name,
                           const_cast<VarlinkInterface *>(interface)));
    for (const VarlinkSymbol *symbol : each_symbol(interface)) {
        // Only methods and errors are looked up by their full name; other kinds of symbol get no
        // entry.
        if (!IN_SET(symbol->symbol_type, VARLINK_METHOD, VARLINK_ERROR))
            continue;
        // The key is the full name: symbol "Ping" of "io.corvane.service" is stored as
        // "io.corvane.service.Ping".
        OwnedString name = TRY_NEW(strjoin(interface->name, ".", symbol->name));
        TRY(hashmap_ensure_put(&server->symbols, &string_hash_ops_free, name.get(),
                               const_cast<VarlinkSymbol *>(symbol)));
        (void) name.release();
    }
    return 0;
}

int varlink_server_add_interface_many_internal(VarlinkServer *server, ...) {
    check_return(server, -EINVAL);
    int r = 0;
    va_list interfaces;
    va_start(interfaces, server);
    // Stops at the closing null or at the first failure. Interfaces added before the failure stay
    // registered.
    while (const auto *interface = r >= 0 ? va_arg(interfaces, const VarlinkInterface *) : nullptr)
        r = varlink_server_add_interface(server, interface);
    va_end(interfaces);
    return r;
}

// Limits.

unsigned varlink_server_connections_max(VarlinkServer *server) {
    if (server)
        return server->connections_max;
    const int descriptors = getdtablesize();
    check(descriptors > 0);
    // Three quarters of the descriptor limit, but at most 4096: a limit of 1024 gives 1024 / 4 * 3
    // = 768, one of 65536 gives 4096. Dividing first keeps the product within range.
    const unsigned most = static_cast<unsigned>(descriptors) / 4 * 3; // the rest is for everything else
    return most < 4096 ? most : 4096;
}

unsigned varlink_server_connections_per_uid_max(VarlinkServer *server) {
    if (server)
        return server->connections_per_uid_max;
    const unsigned all = varlink_server_connections_max(nullptr);
    // One user can't use up the default total: with 768 connections in all he gets 768 / 4 * 3 =
    // 576, with 4096 he gets 1024.
    return all < 1024 ? all / 4 * 3 : 1024;
}

// The new limit is looked at when the next peer is validated. Lowering it closes nothing by
// itself.
int varlink_server_set_connections_max(VarlinkServer *server, unsigned max) {
    check_return(server, -EINVAL);
    check_return(max > 0, -EINVAL);
    server->connections_max = max;
    return 0;
}

int varlink_server_set_connections_per_uid_max(VarlinkServer *server, unsigned max) {
    check_return(server, -EINVAL);
    check_return(max > 0, -EINVAL);
    server->connections_per_uid_max = max;
    return 0;
}

int varlink_server_set_call_size_max(VarlinkServer *server, size_t max) {
    check_return(server, -EINVAL);
    check_return(max > 0 && max <= VARLINK_BUFFER_MAX, -EINVAL);
    server->call_size_max = max;
    return 0;
}

// 0 turns sharing off: all users then have the same limit and make_room() closes nobody's
// connection. The limit itself is compared only with VARLINK_SERVER_ACCOUNT_UID, which is also
// what fills the counts that make_room() goes by.
void varlink_server_share_fairly(VarlinkServer *server, unsigned max_of_others) {
    server->connections_per_other_max = max_of_others;
}

// A missing server gives UINT_MAX, so that it can't be mistaken for a server without connections.
unsigned varlink_server_current_connections(VarlinkServer *server) {
    check_return(server, UINT_MAX);
    return server->n_connections;
}

// Called when the setting changes and after each connection that goes away. Without an event loop
// there is nothing to end, so the setting can be switched on before a loop is attached.
static void exit_when_idle(VarlinkServer *server) {
    if (server->exit_on_idle && server->event && server->n_connections == 0)
        (void) cv_event_exit(server->event, 0);
}

int varlink_server_set_exit_on_idle(VarlinkServer *server, bool on) {
    check_return(server, -EINVAL);
    server->exit_on_idle = on;
    exit_when_idle(server);
    return 0;
}

// Connections.

static unsigned connections_of(const VarlinkServer *server, uid_t uid) {
    // The map stores plain numbers in its pointers. The key is the UID plus one, since root's 0
    // would otherwise be a null key; root is found at 1 and user 1000 at 1001. A user without an
    // entry counts as 0.
    return pointer_number<unsigned>(hashmap_get(server->connections_by_uid, number_pointer(size_t{uid} + 1)));
}

// A user may have thousands of subordinate ones. Root's connections stay, and those that wait for news.
static bool make_room(VarlinkServer *server) {
    // Picks a victim in one pass. With the newest first and a comparison that accepts equal
    // counts, the last match is the oldest eligible connection of the user who has most. For A, B,
    // A, B, where A has 5 in all and B has 7, the choice goes to A, then B, skips the second A and
    // ends at the second B.
    Varlink *oldest = nullptr;
    unsigned most = 1;
    if (server->connections_per_other_max == 0)
        return false;
    for (Varlink *link : each_in_list<&Varlink::connections>(server->connections)) // the newest first
        if (const unsigned n = connections_of(server, link->peer_creds.uid);
            n >= most && link->peer_creds.uid != 0 && link->state != VARLINK_PENDING_METHOD_MORE) {
            oldest = link;
            most = n;
        }
    // Closing takes the victim off the counters through varlink_detach_server(), which is what
    // frees the place. False means that nobody could be closed and the newcomer must be refused.
    return oldest && varlink_close(oldest) >= 0;
}

static bool validate_connection(VarlinkServer *server, const struct ucred &peer) {
    const bool root_only = server->flags & VARLINK_SERVER_ROOT_ONLY,
               myself_only = server->flags & VARLINK_SERVER_MYSELF_ONLY;
    // Each flag admits one kind of peer, and with both either kind will do. If the server runs as
    // user 1000 with both flags, peers 0 and 1000 pass and 1001 is refused; with
    // VARLINK_SERVER_ROOT_ONLY alone, 1000 is refused too.
    if ((root_only || myself_only) && !(root_only && peer.uid == 0) &&
        !(myself_only && peer.uid == getuid())) {
        varlink_log(server, "Unprivileged client attempted connection, refusing.");
        return false;
    }
    if (server->n_connections >= server->connections_max && !make_room(server)) {
        varlink_log(server, "Connection limit of %u reached, refusing.", server->connections_max);
        return false;
    }
    if (!(server->flags & VARLINK_SERVER_ACCOUNT_UID))
        return true;
    if (!uid_is_valid(peer.uid)) {
        varlink_log(server, "Client with invalid UID attempted connection, refusing.");
        return false;
    }
    // With a general limit of 1024 and 64 for others, root may have 1024 connections and user 1000
    // may have 64. Without sharing the general limit holds for everybody.
    const unsigned max = server->connections_per_other_max > 0 && peer.uid != 0
                             ? server->connections_per_other_max
                             : server->connections_per_uid_max;
    if (connections_of(server, peer.uid) >= max) {
        varlink_log(server, "Per-UID connection limit of %u reached, refusing.", max);
        return false;
    }
    return true;
}

// The total is raised last, when nothing can fail any more. After an error neither count has
// changed, so the caller has nothing to undo.
static int count_connection(VarlinkServer *server, uid_t uid) {
    if (server->flags & VARLINK_SERVER_ACCOUNT_UID) {
        int r = hashmap_ensure_allocated(&server->connections_by_uid, &trivial_hash_ops);
        if (r < 0)
            return log_debug_errno(r, "Failed to allocate UID hash table: %m");
        const unsigned n = connections_of(server, uid);
        varlink_log(server, "Connections of user %u: %u (of %u max)", uid, n,
                    server->connections_per_uid_max);
        r = hashmap_replace(server->connections_by_uid, number_pointer(size_t{uid} + 1),
                            number_pointer(n + 1));
        if (r < 0)
            return log_debug_errno(r, "Failed to increment counter in UID hash table: %m");
    }
    server->n_connections++;
    return 0;
}

// Reverses count_connection() and needs the credentials that were stored in the link at that time.
// A user's last connection removes his entry, so the map doesn't grow with each user who ever
// connected.
static void uncount_connection(VarlinkServer *server, const Varlink *link) {
    if (server->connections_by_uid && link->peer_creds_acquired && uid_is_valid(link->peer_creds.uid)) {
        void *key = number_pointer(size_t{link->peer_creds.uid} + 1);
        const unsigned n = connections_of(server, link->peer_creds.uid);
        check(n > 0);
        if (n == 1)
            (void) hashmap_remove(server->connections_by_uid, key);
        else
            (void) hashmap_update(server->connections_by_uid, key, number_pointer(n - 1));
    }
    check(server->n_connections > 0);
    server->n_connections--;
}

// Undoes what varlink_server_add_connection() set up. The link is uncounted and unlinked before
// the callback runs, so the callback sees the server without it and gets the server as an
// argument, as link->server is already null. The two references are dropped at the very end
// because either may be the last one.
static void varlink_detach_server(Varlink *link) {
    VarlinkServer *server = link->server;
    uncount_connection(server, link);
    list_remove<&Varlink::connections>(server->connections, link);
    link->server = nullptr;
    link->server_side = nullptr;
    if (server->on_disconnect)
        server->on_disconnect(server, link, server->userdata);
    exit_when_idle(server);
    varlink_server_unref(server);
    varlink_unref(link);
}

// Through this table a connection reaches the server's code: one entry handles incoming calls, the
// other takes the connection off its server.
static constexpr VarlinkServerSide server_side = {varlink_dispatch_method, varlink_detach_server};

// On success the connection takes the descriptor over; on failure the caller keeps it and has to
// close it. The pointer in *ret is borrowed from the server's list: whoever needs it beyond a
// close takes a reference, as connect_callback() does.
int varlink_server_add_connection(VarlinkServer *server, int fd, Varlink **ret) {
    check_return(server, -EINVAL);
    check_return(fd >= 0, -EBADF);

    // Without a flag that needs the peer, these invalid values stay and peer_creds_acquired is
    // false, so uncount_connection() leaves the counts per user alone.
    struct ucred peer = {0, UID_INVALID, GID_INVALID};
    const bool needs_peer =
        server->flags & (VARLINK_SERVER_ROOT_ONLY | VARLINK_SERVER_MYSELF_ONLY | VARLINK_SERVER_ACCOUNT_UID);
    if (needs_peer) {
        const int r = getpeercred(fd, &peer);
        if (r < 0)
            return varlink_log_errno(server, r,
                                     "Failed to acquire peer credentials of incoming socket, refusing: %m");
        if (!validate_connection(server, peer))
            return -EPERM;
    }
    OwnedVarlink link;
    int r = varlink_new(Out(link));
    if (r < 0)
        return varlink_log_errno(server, r, "Failed to allocate connection object: %m");
    // Counted before the link gets its descriptor or its server, so that a failure just drops an
    // empty link.
    TRY(count_connection(server, peer.uid));

    link->fd = fd;
    if (server->flags & VARLINK_SERVER_INHERIT_USERDATA)
        link->userdata = server->userdata;
    link->peer_creds = peer;
    link->peer_creds_acquired = needs_peer;
    link->description = format_text("%s-%i", varlink_name(server), fd).release();
    // The connection and its server keep each other until it is closed.
    link->server = varlink_server_ref(server);
    link->server_side = &server_side;
    list_prepend<&Varlink::connections>(server->connections, link.get());
    // This reference belongs to the server's list and is dropped in varlink_detach_server(). The
    // one from varlink_new() ends with this function.
    varlink_ref(link.get());
    varlink_set_state(link.get(), VARLINK_IDLE_SERVER);

    // By now the connection is counted and linked, so a failure has to go through varlink_close(),
    // which undoes both, instead of a plain return.
    if (server->event && (r = varlink_attach_event(link.get(), server->event, server->event_priority)) < 0) {
        varlink_log_errno(link.get(), r, "Failed to attach new connection: %m");
        link->fd = -EBADF; // stays the caller's
        (void) varlink_close(link.get());
        return r;
    }
    if (ret)
        *ret = link.get();
    return 0;
}

void varlink_server_close_connections(VarlinkServer *server) {
    // Each connection that closes drops a reference to the server, perhaps the last one. This
    // extra reference keeps the server valid while the loop still reads its list.
    const OwnedVarlinkServer keep(varlink_server_ref(server));
    while (server->connections)
        (void) varlink_close(server->connections);
}

// Listening sockets.

static int connect_callback(cv_event_source *source, int fd, uint32_t, void *userdata) {
    VarlinkServer *server = static_cast<VarlinkServerSocket *>(userdata)->server;
    varlink_log(server, "New incoming connection.");
    OwnedFd connection(event_accept(source, fd));
    // The owner holds either a descriptor or a negative error number, so the sign tells them
    // apart.
    if (const int error = -connection.get(); error > 0) {
        // The client went away before it was accepted, or there was nothing to accept after all.
        // That concerns one client, not the listening socket.
        if (IN_SET(error, EAGAIN, EINTR, EOPNOTSUPP) || ERRNO_IS_DISCONNECT(error))
            return 0;
        varlink_log_errno(server, error, "Failed to accept incoming socket: %m");
        // A shortage of descriptors or memory may pass, so the server goes on listening. Other
        // errors are handed to the event loop.
        return IN_SET(error, EMFILE, ENFILE, ENOBUFS, ENOMEM) ? 0 : -error;
    }

    Varlink *added;
    // A refused client isn't an error of the listening socket. The descriptor still belongs to its
    // owner here, which closes it on return.
    if (varlink_server_add_connection(server, connection.get(), &added) < 0)
        return 0;
    (void) connection.release();
    if (!server->on_connect)
        return 0;
    const OwnedVarlink link(varlink_ref(added)); // the callback may close it
    const int r = server->on_connect(server, link.get(), server->userdata);
    if (r < 0) {
        varlink_log_errno(link.get(), r, "Connection callback returned error, disconnecting client: %m");
        (void) varlink_close(link.get());
    }
    return 0;
}

// Needs an attached loop and a socket without a source. If setting the priority fails, the source
// stays in the socket and is released together with it or by varlink_server_detach_event().
static int varlink_server_add_socket_event_source(VarlinkServerSocket *socket, int64_t priority) {
    check(socket->server->event && socket->fd >= 0 && !socket->event_source);
    TRY(cv_event_add_io(socket->server->event, &socket->event_source, socket->fd, EPOLLIN, connect_callback,
                        socket));
    return cv_event_source_set_priority(socket->event_source, priority);
}

// Prepares a socket without putting it into the server's list, so a failure leaves the server as
// it was. Without a loop it gets no event source yet; varlink_server_attach_event() adds that
// later.
static int varlink_server_create_listen_fd_socket(VarlinkServer *server, int fd, OwnedServerSocket &ret) {
    OwnedServerSocket socket(make_object(VarlinkServerSocket{.server = server}));
    if (!socket)
        return log_oom_debug();
    socket->fd = fd;
    if (server->event) {
        const int r = varlink_server_add_socket_event_source(socket.get(), server->event_priority);
        if (r < 0) {
            socket->fd = -EBADF; // stays the caller's
            return r;
        }
    }
    ret = static_cast<OwnedServerSocket &&>(socket);
    return 0;
}

// The last step of each way to listen: from here on the server's list owns the socket. The
// socket's pointer back to its server is not a counted reference, since that would keep the server
// alive until its sockets were shut down.
static void start_listening(OwnedServerSocket socket) {
    VarlinkServer *server = socket->server;
    list_prepend<&VarlinkServerSocket::links>(server->sockets, socket.release());
}

int varlink_server_listen_fd(VarlinkServer *server, int fd) {
    check_return(server, -EINVAL);
    check_return(fd >= 0, -EBADF);
    // The descriptor may come from anywhere. If it could block, a client that gives up between the
    // event and the accept would stall the whole loop.
    TRY(fd_nonblock(fd, true));
    TRY(fd_cloexec(fd, true));
    OwnedServerSocket socket;
    TRY(varlink_server_create_listen_fd_socket(server, fd, socket));
    start_listening(static_cast<OwnedServerSocket &&>(socket));
    return 0;
}

int varlink_server_listen_address(VarlinkServer *server, const char *path, mode_t mode) {
    check_return(server, -EINVAL);
    check_return(path, -EINVAL);
    check_return(!(mode & ~mode_t{0777}), -EINVAL);
    sockaddr_union address;
    const auto size = static_cast<socklen_t>(TRY(sockaddr_un_set_path(&address.un, path)));
    OwnedFd fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!fd)
        return -errno;
    // Keeps the socket off the numbers 0 to 2, which other code takes for standard input, output
    // and error.
    fd.reset(fd_move_above_stdio(fd.release()));
    (void) sockaddr_un_unlink(&address.un);

    // Bind creates the socket file with the permissions that the umask leaves over. Mode 0666
    // gives the mask 0111, and 0777 without 0111 is 0666 again. The umask belongs to the whole
    // process, so the old one is put back before the result is even looked at.
    const mode_t previous = umask(~mode & 0777);
    const int r = mac_selinux_bind(fd.get(), &address.sa, size);
    (void) umask(previous);
    if (r < 0)
        return r;
    // The kernel cuts the backlog down to its own maximum, so this asks for as much as the system
    // allows.
    if (listen(fd.get(), INT_MAX) < 0)
        return -errno;

    // Copied while the descriptor still has its owner. Once that is released nothing can fail any
    // more, so neither can leak.
    OwnedString copy = TRY_NEW(copy_text(path));
    OwnedServerSocket socket;
    TRY(varlink_server_create_listen_fd_socket(server, fd.get(), socket));
    (void) fd.release();
    // varlink_server_serialize() needs the address; a socket without one makes it fail.
    socket->address = copy.release();
    start_listening(static_cast<OwnedServerSocket &&>(socket));
    return 0;
}

void varlink_server_refuse_fds(VarlinkServer *server) {
    // SO_PASSRIGHTS, which the C library doesn't know yet, nor do older kernels.
    constexpr int PASS_RIGHTS = 83;
    const int off = 0;
    // Reaches the sockets that are in the list now. One added later isn't affected, so this is
    // called after listening has been set up.
    for (const VarlinkServerSocket *socket : each_in_list<&VarlinkServerSocket::links>(server->sockets))
        if (setsockopt(socket->fd, SOL_SOCKET, PASS_RIGHTS, &off, sizeof off) < 0)
            varlink_log_errno(server, errno, "Failed to refuse descriptors, ignoring: %m");
}

// Gives 1 for a listening socket, 0 for one that is connected, and a negative error for a
// descriptor that can't be asked.
static int is_listening(int fd) {
    int listening;
    socklen_t size = sizeof listening;
    if (getsockopt(fd, SOL_SOCKET, SO_ACCEPTCONN, &listening, &size) < 0)
        return -errno;
    return size == sizeof listening ? listening != 0 : -EINVAL;
}

int varlink_server_listen_auto(VarlinkServer *server) {
    check_return(server, -EINVAL);
    OwnedStrings names;
    const int n = TRY(cv_listen_fds_with_names(false, Out(names)));
    int taken = 0;
    for (int i = 0; i < n; i++) {
        if (!streq(names[i], "varlink"))
            continue;
        // Names and descriptors run in parallel. With the names "varlink", "other", "varlink", the
        // first and third descriptors are used and the result is 2.
        const int fd = CV_LISTEN_FDS_START + i;
        // The inner TRY returns if the socket can't be examined. A listening socket joins the
        // list, while a connected one becomes a connection at once, with no accept and no connect
        // callback.
        TRY(TRY(is_listening(fd)) ? varlink_server_listen_fd(server, fd)
                                  : varlink_server_add_connection(server, fd, nullptr));
        taken++;
    }
    return taken;
}

// Without an event the default loop is used. Only listening sockets get their sources here;
// connections are attached when they are added, so a loop should be attached before them.
int varlink_server_attach_event(VarlinkServer *server, cv_event *event, int64_t priority) {
    check_return(server, -EINVAL);
    check_return(!server->event, -EBUSY);
    if (event)
        server->event = cv_event_ref(event);
    else
        TRY(cv_event_default(&server->event));
    for (VarlinkServerSocket *socket : each_in_list<&VarlinkServerSocket::links>(server->sockets)) {
        // If one socket fails, detaching also removes the sources of those before it and the
        // reference to the loop, so the call can be repeated.
        const int r = varlink_server_add_socket_event_source(socket, priority);
        if (r < 0) {
            (void) varlink_server_detach_event(server);
            return r;
        }
    }
    server->event_priority = priority;
    server->flush_deadline = USEC_INFINITY;
    return 0;
}

// The sockets stay open and in the list, so another loop can be attached later. Connections aren't
// touched and keep their own attachment.
int varlink_server_detach_event(VarlinkServer *server) {
    check_return(server, -EINVAL);
    for (VarlinkServerSocket *socket : each_in_list<&VarlinkServerSocket::links>(server->sockets))
        socket->event_source = cv_event_source_disable_unref(socket->event_source);
    server->event = cv_event_unref(server->event);
    return 0;
}

int varlink_server_loop_auto(VarlinkServer *server) {
    check_return(server, -EINVAL);
    check_return(!server->event, -EBUSY);
    OwnedEvent event;
    TRY(cv_event_new(Out(event)));
    // The order matters. Exit on idle is set while there is no loop, as the server has no
    // connections yet and would otherwise ask the loop to end at once. The loop is attached before
    // the passed sockets are taken, so that connections among them are driven by it too.
    TRY(varlink_server_set_exit_on_idle(server, true));
    TRY(varlink_server_attach_event(server, event.get(), CV_EVENT_PRIORITY_NORMAL));
    TRY(varlink_server_listen_auto(server));
    return cv_event_loop(event.get());
}

int varlink_invocation(VarlinkInvocationFlags flags) {
    OwnedStrings names;
    const int n = TRY(cv_listen_fds_with_names(false, Out(names)));
    if (n == 0)
        return 0;
    // Such a process serves exactly one socket. More than one is an error whatever their names
    // are.
    if (n > 1)
        return -ETOOMANYREFS;
    if (!streq(names[0], "varlink"))
        return 0;
    // If both kinds are allowed, the socket needn't be examined.
    if (FLAGS_SET(flags, VARLINK_ALLOW_LISTEN | VARLINK_ALLOW_ACCEPT))
        return 1;
    if (!(flags & (VARLINK_ALLOW_LISTEN | VARLINK_ALLOW_ACCEPT)))
        return -EISCONN;
    const bool listening = TRY(is_listening(CV_LISTEN_FDS_START));
    // The kind of socket selects the flag that must be set: a connected socket with only
    // VARLINK_ALLOW_LISTEN gives -EISCONN. So 0 means "not started for Varlink", and this error
    // means "started for it, but in a way that the caller doesn't support".
    return flags & (listening ? VARLINK_ALLOW_LISTEN : VARLINK_ALLOW_ACCEPT) ? 1 : -EISCONN;
}

// One line for each socket: "varlink-server-socket-address=PATH varlink-server-socket-fd=NUMBER".

int varlink_server_serialize(VarlinkServer *server, FILE *f, FDSet *fds) {
    check_return(f, -EINVAL);
    check_return(fds, -EINVAL);
    if (!server)
        return 0;
    for (const VarlinkServerSocket *socket : each_in_list<&VarlinkServerSocket::links>(server->sockets)) {
        // Such a line couldn't be read back.
        if (!socket->address || chars_intersect(socket->address, " " NEWLINE))
            return varlink_log_errno(server, synthetic_errno(EINVAL), "Socket '%s' can't be serialized.",
                                     or_none(socket->address));
        // The set gets a duplicate and the line names the duplicate's number. If socket 5 is
        // copied to 9, the line says 9, and the server goes on using 5.
        const int copy = TRY(fdset_put_dup(fds, socket->fd));
        fprintf(f, "varlink-server-socket-address=%s varlink-server-socket-fd=%i\n", socket->address, copy);
    }
    return 0;
}

// Expects what follows "varlink-server-socket-address=" in the line. For "/run/a
// varlink-server-socket-fd=9" the address is the first 6 characters and the rest begins after the
// space. A loop must be attached already, as the event source is added right here.
int varlink_server_deserialize_one(VarlinkServer *server, const char *value, FDSet *fds) {
    check_return(server, -EINVAL);
    check_return(value, -EINVAL);
    check_return(fds, -EINVAL);
    const size_t length = strcspn(value, " ");
    OwnedString address(strndup(value, length));
    if (!address)
        return log_oom_debug();
    if (value[length] == 0)
        return log_debug_errno(-EINVAL, "Failed to deserialize VarlinkServerSocket: %s: %m", value);
    const char *rest = value + length + 1;
    const char *number = startswith(rest, "varlink-server-socket-fd=");
    if (!number)
        return log_debug_errno(-EINVAL, "Failed to deserialize VarlinkServerSocket fd %s: %m", rest);
    // The number ends at a space or at the end of the text, so more fields may follow it.
    const OwnedString digits(strndup(number, strcspn(number, " ")));
    if (!digits)
        return log_oom_debug();
    const int fd = parse_fd(digits.get());
    if (fd < 0)
        return log_debug_errno(fd, "Unable to parse VarlinkServerSocket varlink-server-socket-fd=%s: %m",
                               digits.get());
    // Only a descriptor that was handed over in the set is accepted. Any other number could be a
    // file that this program opened for something else.
    if (!fdset_contains(fds, fd))
        return log_debug_errno(-EBADF, "VarlinkServerSocket varlink-server-socket-fd= has unknown fd %d: %m",
                               fd);

    OwnedServerSocket socket(make_object(VarlinkServerSocket{.server = server}));
    if (!socket)
        return log_oom_debug();
    socket->address = address.release();
    // Ownership moves from the set to the socket, so if the next step fails, the descriptor is
    // closed together with the socket.
    socket->fd = fdset_remove(fds, fd);
    const int r = varlink_server_add_socket_event_source(socket.get(), server->event_priority);
    if (r < 0)
        return log_debug_errno(r, "Failed to add VarlinkServerSocket event source to the event loop: %m");
    start_listening(static_cast<OwnedServerSocket &&>(socket));
    return 0;
}
