#pragma once
// The client's side of Varlink: connecting to a service and calling its methods.
//
//     OwnedVarlink link;
//     JsonVariant *reply;       // these two belong to the connection, until its next call
//     const char *error_id;
//     TRY(varlink_connect_address(Out(link), "/run/corvane/io.corvane.service"));
//     TRY(varlink_callb(link.get(), "io.corvane.service.SetLogLevel", &reply, &error_id, nullptr,
//                       JSON_BUILD_OBJECT(JSON_BUILD_PAIR_INTEGER("level", LOG_DEBUG))));
#include "shared/varlink/varlink-link.h"

CV_API_BEGIN
int varlink_connect_address(Varlink **ret, const char *address); // a path, or "@" and an abstract name
// Starts the program, which serves its descriptor 3 and ends with the connection.
int varlink_connect_exec(Varlink **ret, const char *command, char **argv);
int varlink_connect_url(Varlink **ret, const char *url); // "unix:…" or "exec:…"
int varlink_connect_fd(Varlink **ret, int fd);           // takes it over on success

// Replies go to the callback, which is called with the connection's user data.
int varlink_bind_reply(Varlink *link, VarlinkReply callback);
int varlink_send(Varlink *link, const char *method, JsonVariant *parameters);    // no reply
int varlink_invoke(Varlink *link, const char *method, JsonVariant *parameters);  // one reply
int varlink_observe(Varlink *link, const char *method, JsonVariant *parameters); // any number of replies

// Waits for the reply: 1, also when it is an error. Outputs may be NULL and belong to the connection.
int varlink_call(Varlink *link, const char *method, JsonVariant *parameters, JsonVariant **ret_parameters,
                 const char **ret_error_id, VarlinkReplyFlags *ret_flags);
// Waits for all replies: 1 and an array of their parameters, or 0 and an error. Both belong to the caller.
int varlink_collect(Varlink *link, const char *method, JsonVariant *parameters, JsonVariant **ret_parameters,
                    char **ret_error_id, VarlinkReplyFlags *ret_flags);

// The same with the parameters as a json_build() list.
int varlink_sendb(Varlink *link, const char *method, ...);
int varlink_invokeb(Varlink *link, const char *method, ...);
int varlink_observeb(Varlink *link, const char *method, ...);
int varlink_callb(Varlink *link, const char *method, JsonVariant **ret_parameters, const char **ret_error_id,
                  VarlinkReplyFlags *ret_flags, ...);
int varlink_collectb(Varlink *link, const char *method, JsonVariant **ret_parameters, char **ret_error_id,
                     VarlinkReplyFlags *ret_flags, ...);
CV_API_END
