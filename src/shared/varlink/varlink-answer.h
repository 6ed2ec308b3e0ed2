#pragma once
// How a Varlink method answers its caller: with a final reply or an error, at once or later, and before it
// with any number of notifications when the caller takes them.
#include "shared/varlink/varlink-link.h"

struct JsonDispatch;

#define VARLINK_ERROR_INTERFACE_NOT_FOUND "org.varlink.service.InterfaceNotFound"
#define VARLINK_ERROR_METHOD_NOT_FOUND "org.varlink.service.MethodNotFound"
#define VARLINK_ERROR_METHOD_NOT_IMPLEMENTED "org.varlink.service.MethodNotImplemented"
#define VARLINK_ERROR_INVALID_PARAMETER "org.varlink.service.InvalidParameter"
#define VARLINK_ERROR_PERMISSION_DENIED "org.varlink.service.PermissionDenied"
#define VARLINK_ERROR_EXPECTED_MORE "org.varlink.service.ExpectedMore"
#define VARLINK_ERROR_SYSTEM "io.corvane.System"

CV_API_BEGIN
// 1 when the answer is on its way, or dropped because the caller wants none.
int varlink_reply(Varlink *link, JsonVariant *parameters);
int varlink_error(Varlink *link, const char *error_id, JsonVariant *parameters);
int varlink_notify(Varlink *link, JsonVariant *parameters);

// The same with the parameters as a json_build() list.
int varlink_replyb(Varlink *link, ...);
int varlink_errorb(Varlink *link, const char *error_id, ...);
int varlink_notifyb(Varlink *link, ...);

int varlink_error_errno(Varlink *link, int error);
// Names the parameter, or the first member of an object.
int varlink_error_invalid_parameter(Varlink *link, JsonVariant *parameter);

// Reads the parameters into a record. For every other result than 0 the call is answered or the result says
// why not: the method returns it.
int varlink_dispatch(Varlink *link, JsonVariant *parameters, const JsonDispatch table[], void *userdata);
CV_API_END
