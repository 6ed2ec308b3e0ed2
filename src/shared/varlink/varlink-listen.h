#pragma once
// A Varlink server: listens on sockets, admits peers, and knows the methods and interfaces that it offers.
//
//     TRY(varlink_server_new(&server, VARLINK_SERVER_ACCOUNT_UID));
//     TRY(varlink_server_add_interface(server, &vl_interface_io_corvane_service));
//     TRY(varlink_server_bind_method_many(server, "io.corvane.service.Ping", varlink_method_ping));
//     TRY(varlink_server_listen_address(server, "/run/corvane/io.corvane.service", 0666));
//     TRY(varlink_server_attach_event(server, event, CV_EVENT_PRIORITY_NORMAL));
#include "shared/varlink/varlink-link.h"

#include <stdio.h>

struct FDSet;
struct VarlinkInterface;

enum VarlinkServerFlags : unsigned {
    VARLINK_SERVER_ROOT_ONLY = 1u << 0,
    VARLINK_SERVER_MYSELF_ONLY = 1u << 1, // with ROOT_ONLY: both may connect
    VARLINK_SERVER_ACCOUNT_UID = 1u << 2, // a limit of connections for each user
    VARLINK_SERVER_INHERIT_USERDATA = 1u << 3,
    _VARLINK_SERVER_FLAGS_ALL = (1u << 4) - 1,
};
CV_FLAGS(VarlinkServerFlags);

enum VarlinkInvocationFlags : unsigned {
    VARLINK_ALLOW_LISTEN = 1u << 0,
    VARLINK_ALLOW_ACCEPT = 1u << 1,
};
CV_FLAGS(VarlinkInvocationFlags);

// A negative result closes.
typedef int (*VarlinkConnect)(VarlinkServer *server, Varlink *link, void *userdata);
typedef void (*VarlinkDisconnect)(VarlinkServer *server, Varlink *link, void *userdata);

CV_API_BEGIN
int varlink_server_new(VarlinkServer **ret, VarlinkServerFlags flags);
VarlinkServer *varlink_server_ref(VarlinkServer *server);
VarlinkServer *varlink_server_unref(VarlinkServer *server); // open connections keep their server alive

int varlink_server_set_description(VarlinkServer *server, const char *description);
void *varlink_server_set_userdata(VarlinkServer *server, void *userdata);
void *varlink_server_get_userdata(VarlinkServer *server);
cv_event *varlink_server_get_event(VarlinkServer *server);

int varlink_server_bind_method(VarlinkServer *server, const char *method, VarlinkMethod callback);
// Names and callbacks, ended by NULL.
int varlink_server_bind_method_many_internal(VarlinkServer *server, ...);
int varlink_server_bind_connect(VarlinkServer *server, VarlinkConnect callback);
int varlink_server_bind_disconnect(VarlinkServer *server, VarlinkDisconnect callback);
// Descriptions are used in place: they outlive the server.
int varlink_server_add_interface(VarlinkServer *server, const VarlinkInterface *interface);
int varlink_server_add_interface_many_internal(VarlinkServer *server, ...);

// Without a server: the default limits.
unsigned varlink_server_connections_max(VarlinkServer *server);
unsigned varlink_server_connections_per_uid_max(VarlinkServer *server);
int varlink_server_set_connections_max(VarlinkServer *server, unsigned max);
int varlink_server_set_connections_per_uid_max(VarlinkServer *server, unsigned max);
// For servers that everybody needs: only root may have as many connections as any user has elsewhere, and
// when there is no room for a new one, who has most loses his oldest.
void varlink_server_share_fairly(VarlinkServer *server, unsigned max_of_others);
unsigned varlink_server_current_connections(VarlinkServer *server);
int varlink_server_set_exit_on_idle(VarlinkServer *server, bool on);

int varlink_server_listen_address(VarlinkServer *server, const char *path, mode_t mode);
int varlink_server_listen_fd(VarlinkServer *server, int fd); // takes it over on success
// Clients of the addresses can't send descriptors, whose ends the server might have to wait for.
void varlink_server_refuse_fds(VarlinkServer *server);
// For servers that anybody may call, so that nobody fills their memory with calls that never end.
int varlink_server_set_call_size_max(VarlinkServer *server, size_t max);
int varlink_server_listen_auto(VarlinkServer *server); // what the service manager passed; returns how many
// The server owns the connection.
int varlink_server_add_connection(VarlinkServer *server, int fd, Varlink **ret);
int varlink_server_attach_event(VarlinkServer *server, cv_event *event, int64_t priority);
int varlink_server_detach_event(VarlinkServer *server);
int varlink_server_shutdown(VarlinkServer *server); // listens no more
// For owners whose user data goes away: otherwise connections live on without the other references to the
// server.
void varlink_server_close_connections(VarlinkServer *server);
int varlink_server_loop_auto(VarlinkServer *server);

// Hands the listening sockets over to the next incarnation of this program.
int varlink_server_serialize(VarlinkServer *server, FILE *f, FDSet *fds);
int varlink_server_deserialize_one(VarlinkServer *server, const char *value, FDSet *fds);

// 1 when this process was started to serve Varlink at a passed socket.
int varlink_invocation(VarlinkInvocationFlags flags);
CV_API_END

using OwnedVarlinkServer = Owned<VarlinkServer, varlink_server_unref>;

#define varlink_server_bind_method_many(server, ...)                                                         \
    varlink_server_bind_method_many_internal(server, __VA_ARGS__, nullptr)
#define varlink_server_add_interface_many(server, ...)                                                       \
    varlink_server_add_interface_many_internal(server, __VA_ARGS__, nullptr)
