/*
 * Runs the server's side of a Varlink connection: it takes one received call, finds the method's
 * callback, and sends what the callback answers. varlink_dispatch_method() reads the message and
 * sets a processing state, and the reply functions accept or refuse an answer by that state. A
 * final answer given inside the callback leaves the link in the processed state, and the
 * dispatcher then makes it idle. If the callback returns without one, the link becomes pending,
 * and a later varlink_reply() or varlink_error() makes it idle itself. Notifications leave the
 * state alone, so several can precede the final answer.
 */
#include "shared/varlink/varlink-answer.h"

#include "basic/collections/hash-containers.h"
#include "basic/system/build-identity.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "shared/json/json-build.h"
#include "shared/json/json-fields.h"
#include "shared/varlink/varlink-internal.h"
#include "shared/varlink/varlink-schema.h"

// True from the start of a call until its final answer. A second answer finds the processed or
// idle state and is refused with -EBUSY.
static bool takes_reply(VarlinkState state) {
    return IN_SET(state, VARLINK_PROCESSING_METHOD, VARLINK_PROCESSING_METHOD_MORE,
                  VARLINK_PROCESSING_METHOD_ONEWAY, VARLINK_PENDING_METHOD, VARLINK_PENDING_METHOD_MORE);
}

// Sends the last message of a call, if anybody waits for it. While the callback still runs, the rest is left
// to whoever called it.
static int finish_call(Varlink *link, JsonVariant *message) {
    // The caller expects nothing, so the message is dropped, and with it the descriptors that were
    // to travel along.
    if (link->state == VARLINK_PROCESSING_METHOD_ONEWAY)
        link->pushed_fds.close();
    else if (const int r = varlink_enqueue_json(link, message); r < 0)
        return varlink_log_errno(link, r, "Failed to enqueue json message: %m");
    // A late answer has no dispatcher above it that would tidy up, so the call ends here. During
    // the callback the current message has to stay, and varlink_dispatch_method() clears it
    // afterwards. If queueing failed above, the state is unchanged and an error can still be sent
    // for the call.
    if (IN_SET(link->state, VARLINK_PENDING_METHOD, VARLINK_PENDING_METHOD_MORE)) {
        varlink_clear_current(link);
        varlink_set_state(link, VARLINK_IDLE_SERVER);
    } else
        varlink_set_state(link, VARLINK_PROCESSED_METHOD);
    return 1;
}

// Serves final replies and notifications, which differ in one member: with continues the message
// is {"parameters":{...},"continues":true}, without it the member is left out.
static int build_reply(Varlink *link, JsonVariant *parameters, bool continues, OwnedJson &message) {
    TRY(varlink_sanitize_parameters(link, &parameters));
    int r =
        json_build(Out(message),
                   JSON_BUILD_OBJECT(JSON_BUILD_PAIR_VARIANT("parameters", parameters),
                                     JSON_BUILD_PAIR_IF(continues, "continues", JSON_BUILD_BOOLEAN(true))));
    if (r < 0)
        return varlink_log_errno(link, r, "Failed to build json message: %m");

    const char *bad_field = nullptr;
    // A mismatch with the interface description is logged and the reply goes out all the same.
    // Calls are treated more strictly: run_callback() refuses them.
    r = varlink_idl_validate_method_reply(link->current_method, parameters, &bad_field);
    if (r < 0)
        log_debug_errno(
            r, "Return parameters for method reply %s() didn't pass validation on field '%s', ignoring: %m",
            link->current_method->name, or_none(bad_field));
    return 0;
}

int varlink_reply(Varlink *link, JsonVariant *parameters) {
    check_return(link, -EINVAL);
    if (link->state == VARLINK_DISCONNECTED)
        return -ENOTCONN;
    if (!takes_reply(link->state))
        return -EBUSY;
    OwnedJson message;
    TRY(build_reply(link, parameters, false, message));
    // Returns 1 both for a queued reply and for one that a oneway caller doesn't want, so a method
    // can return this result directly.
    return finish_call(link, message.get());
}

int varlink_error(Varlink *link, const char *error_id, JsonVariant *parameters) {
    check_return(link, -EINVAL);
    check_return(error_id, -EINVAL);
    if (link->state == VARLINK_DISCONNECTED)
        return varlink_log_errno(link, synthetic_errno(ENOTCONN), "Not connected.");
    if (!takes_reply(link->state))
        return varlink_log_errno(link, synthetic_errno(EBUSY), "Connection busy.");
    link->pushed_fds.close(); // they belong to the reply that doesn't come

    TRY(varlink_sanitize_parameters(link, &parameters));
    OwnedJson message;
    int r = json_build(Out(message), JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("error", error_id),
                                                       JSON_BUILD_PAIR_VARIANT("parameters", parameters)));
    if (r < 0)
        return varlink_log_errno(link, r, "Failed to build json message: %m");

    // Errors are looked up by their full name in the same table as methods. The outcome of the
    // validation goes to the debug log and doesn't hold the error back.
    const auto *symbol = hashmap_get<const VarlinkSymbol>(link->server->symbols, error_id);
    if (!symbol)
        log_debug("No interface description defined for error '%s', not validating.", error_id);
    const char *bad_field = nullptr;
    r = varlink_idl_validate_error(symbol, parameters, &bad_field);
    if (r < 0)
        log_debug_errno(r, "Parameters for error %s didn't pass validation on field '%s', ignoring: %m",
                        error_id, or_none(bad_field));
    return finish_call(link, message.get());
}

int varlink_notify(Varlink *link, JsonVariant *parameters) {
    check_return(link, -EINVAL);
    if (link->state == VARLINK_DISCONNECTED)
        return varlink_log_errno(link, synthetic_errno(ENOTCONN), "Not connected.");
    // The caller didn't ask for more than one reply, so it gets an error instead of the
    // notification. That error is the final answer: the call is over, and a varlink_reply() after
    // it returns -EBUSY. For a oneway call nothing is sent, but the call ends in the same way.
    if (IN_SET(link->state, VARLINK_PROCESSING_METHOD, VARLINK_PROCESSING_METHOD_ONEWAY,
               VARLINK_PENDING_METHOD))
        return varlink_error(link, VARLINK_ERROR_EXPECTED_MORE, nullptr);
    if (!IN_SET(link->state, VARLINK_PROCESSING_METHOD_MORE, VARLINK_PENDING_METHOD_MORE))
        return varlink_log_errno(link, synthetic_errno(EBUSY), "Connection busy.");
    OwnedJson message;
    TRY(build_reply(link, parameters, true, message));
    // The state stays as it is, so further notifications and the final reply are still accepted.
    const int r = varlink_enqueue_json(link, message.get());
    return r < 0 ? varlink_log_errno(link, r, "Failed to enqueue json message: %m") : 1;
}

int varlink_replyb(Varlink *link, ...) {
    check_return(link, -EINVAL);
    // The macro gets the last named argument, behind which the json_build() list starts, and
    // declares the parameters used below. A new argument in front of the list has to be named here
    // instead.
    PARAMETERS_BEHIND(link, link);
    return varlink_reply(link, parameters.get());
}

int varlink_errorb(Varlink *link, const char *error_id, ...) {
    check_return(link, -EINVAL);
    check_return(error_id, -EINVAL);
    PARAMETERS_BEHIND(link, error_id);
    return varlink_error(link, error_id, parameters.get());
}

int varlink_notifyb(Varlink *link, ...) {
    check_return(link, -EINVAL);
    PARAMETERS_BEHIND(link, link);
    return varlink_notify(link, parameters.get());
}

int varlink_error_errno(Varlink *link, int error) {
    // Takes either sign and sends the positive value: -2 and 2 both become {"errno":2}.
    return varlink_errorb(link, VARLINK_ERROR_SYSTEM,
                          JSON_BUILD_OBJECT(JSON_BUILD_PAIR_INTEGER("errno", error < 0 ? -error : error)));
}

static int refuse_parameter(Varlink *link, const char *name) {
    return varlink_errorb(link, VARLINK_ERROR_INVALID_PARAMETER,
                          JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("parameter", name)));
}

// A string is itself the name. For an object the element at index 0 is the name of its first
// member, so {"a":1,"b":2} is refused with "a". With anything else, or an empty object, nothing is
// sent and -EINVAL goes back, which run_callback() turns into an error answer if the method
// returns it.
int varlink_error_invalid_parameter(Varlink *link, JsonVariant *parameter) {
    check_return(link, -EINVAL);
    check_return(parameter, -EINVAL);
    if (json_variant_is_string(parameter))
        return refuse_parameter(link, json_variant_string(parameter));
    if (json_variant_is_object(parameter) && json_variant_elements(parameter) > 0)
        return refuse_parameter(link, json_variant_string(json_variant_by_index(parameter, 0)));
    return -EINVAL;
}

int varlink_dispatch(Varlink *link, JsonVariant *parameters, const JsonDispatch table[], void *userdata) {
    check_return(link, -EINVAL);
    check_return(table, -EINVAL);
    const char *bad_field = nullptr;
    const int r = json_dispatch_full(parameters, table, nullptr, {}, userdata, &bad_field);
    // Positive results become 0, because 1 has a meaning of its own here: the caller was already
    // sent an InvalidParameter error. A method that goes on after 1 would try to answer twice, so
    // it has to test for nonzero and not just for negative results.
    if (r >= 0)
        return 0;
    return bad_field ? refuse_parameter(link, bad_field) : r;
}

static int generic_method_get_info(Varlink *link, JsonVariant *parameters, VarlinkMethodFlags, void *) {
    if (json_variant_elements(parameters) > 0)
        return varlink_error_invalid_parameter(link, parameters);

    // One element more than there are interfaces, zeroed, so that the list ends with a null
    // pointer. The names still belong to the server's table, and only the array is freed.
    const OwnedBlock<char *> names =
        TRY_NEW(OwnedBlock<char *>(allocate_zeroed<char *>(hashmap_size(link->server->interfaces) + 1)));
    size_t n = 0;
    for (char *name : keys<char>(link->server->interfaces))
        names[n++] = name;
    const OwnedString product = TRY_NEW(strjoin("corvane (", program_invocation_short_name, ")"));
    // The list is sorted in place, as the table yields its keys in no useful order.
    return varlink_replyb(link,
                          JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("vendor", "The corvane Project"),
                                            JSON_BUILD_PAIR_STRING("product", product.get()),
                                            JSON_BUILD_PAIR_STRING("version", "255 (" BUILD_VERSION ")"),
                                            JSON_BUILD_PAIR_STRING("url", "man:corvane(1)"),
                                            JSON_BUILD_PAIR_STRV("interfaces", strv_sort(names.get()))));
}

static int generic_method_get_interface_description(Varlink *link, JsonVariant *parameters,
                                                    VarlinkMethodFlags, void *) {
    // The field sits at offset 0 because the record is the single pointer name, whose address is
    // passed below.
    static constexpr JsonDispatch fields[] = {
        {"interface", JSON_VARIANT_STRING, json_dispatch_const_string, 0, JSON_MANDATORY},
        {},
    };
    const char *name = nullptr;
    // A failure isn't answered here: the negative result goes back to run_callback(), which sends
    // it as a system error.
    TRY(json_dispatch_full(parameters, fields, nullptr, {}, &name, nullptr));
    const auto *interface = hashmap_get<const VarlinkInterface>(link->server->interfaces, name);
    if (!interface)
        return varlink_errorb(link, VARLINK_ERROR_INTERFACE_NOT_FOUND,
                              JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("interface", name)));
    OwnedString text;
    TRY(varlink_idl_format(interface, Out(text)));
    return varlink_replyb(link, JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("description", text.get())));
}

// The server's own table comes first, so a method registered there under one of the two built-in
// names takes precedence. Null means that the method is unknown.
static VarlinkMethod find_method(const VarlinkServer *server, const char *name) {
    if (auto *callback = hashmap_get(server->methods, name))
        return reinterpret_cast<VarlinkMethod>(callback);
    return streq(name, "org.varlink.service.GetInfo") ? generic_method_get_info
           : streq(name, "org.varlink.service.GetInterfaceDescription")
               ? generic_method_get_interface_description
               : nullptr;
}

namespace {
// What read_call() found in a message. The pointers lead into that message and last as long as
// varlink_dispatch_method() holds its reference.
struct Call {
    const char *method = nullptr;
    JsonVariant *parameters = nullptr;
    VarlinkMethodFlags flags = {};
};
} // namespace

static bool read_call(JsonVariant *message, Call &call) {
    if (!json_variant_is_object(message))
        return false;
    // Each member has to be known, of the right type and not yet set, or the whole message is
    // refused. Thus a second "method" fails, and so does "more":true together with "oneway":true.
    // A flag that is false leaves flags empty, so "more":false followed by "oneway":true passes.
    for (auto [name, value] : json_members(message))
        if (streq(name, "method") && !call.method && json_variant_is_string(value))
            call.method = json_variant_string(value);
        else if (streq(name, "parameters") && !call.parameters && json_variant_is_object(value))
            call.parameters = value;
        else if (streq_any(name, "oneway", "more") && !call.flags && json_variant_is_boolean(value))
            call.flags = flag_if(json_variant_boolean(value),
                                 streq(name, "more") ? VARLINK_METHOD_MORE : VARLINK_METHOD_ONEWAY);
        else
            return false;
    // A call may leave its parameters out; callbacks then get an empty object and needn't test for
    // null.
    if (!call.parameters)
        call.parameters = JSON_VARIANT_CONST_EMPTY_OBJECT;
    return call.method;
}

static int run_callback(Varlink *link, VarlinkMethod callback, const Call &call) {
    const bool oneway = call.flags & VARLINK_METHOD_ONEWAY;
    // Kept on the link because build_reply() checks the replies against it, including those that
    // come after the callback has returned.
    link->current_method = hashmap_get<const VarlinkSymbol>(link->server->symbols, call.method);
    if (!link->current_method)
        log_debug("No interface description defined for method '%s', not validating.", call.method);
    const char *bad_field = nullptr;
    int r = varlink_idl_validate_method_call(link->current_method, call.parameters, &bad_field);
    if (r < 0) {
        log_debug_errno(r, "Parameters for method %s() didn't pass validation on field '%s': %m", call.method,
                        or_none(bad_field));
        // A oneway caller gets no error message, so the failure is just returned.
        return oneway ? r : refuse_parameter(link, bad_field);
    }

    r = callback(link, call.parameters, call.flags, link->userdata);
    if (r >= 0)
        return r;
    log_debug_errno(r, "Callback for %s returned error: %m", call.method);
    // The callback has answered or closed the link before it failed, so no error can be sent any
    // more. The failure ends in the log.
    if (IN_SET(link->state, VARLINK_PROCESSED_METHOD, VARLINK_DISCONNECTED))
        return 0;
    // Answers on behalf of a callback that returned an error without sending one, so that the
    // caller isn't left waiting.
    return oneway ? r : varlink_error_errno(link, r);
}

int varlink_dispatch_method(Varlink *link) {
    // One call is handled at a time: while an answer is pending the link isn't idle, and the next
    // message has to wait.
    if (link->state != VARLINK_IDLE_SERVER || !link->current)
        return 0;
    // The callback may answer or close before it returns.
    const OwnedJson message(json_variant_ref(link->current));
    Call call;
    if (!read_call(message.get(), call)) {
        // A malformed call can't be answered, as it isn't known what was asked. The owner of the
        // link is told first, then the connection ends.
        varlink_set_state(link, VARLINK_PROCESSING_FAILURE);
        varlink_dispatch_local_error(link, VARLINK_ERROR_PROTOCOL);
        (void) varlink_close(link);
        return -EINVAL;
    }
    const bool oneway = call.flags & VARLINK_METHOD_ONEWAY;
    // Has to be set before the callback runs, since the reply functions go by it.
    varlink_set_state(link, call.flags & VARLINK_METHOD_MORE ? VARLINK_PROCESSING_METHOD_MORE
                            : oneway                         ? VARLINK_PROCESSING_METHOD_ONEWAY
                                                             : VARLINK_PROCESSING_METHOD);

    int r = 0;
    if (const VarlinkMethod callback = find_method(link->server, call.method))
        r = run_callback(link, callback, call);
    else if (!oneway)
        r = varlink_errorb(link, VARLINK_ERROR_METHOD_NOT_FOUND,
                           JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("method", call.method)));

    // The state tells what became of the call. The first two cases are finished, a oneway call
    // even if the callback sent nothing. The next two have no final answer yet and keep the
    // current message until finish_call() clears it. After a close the link is left alone.
    switch (link->state) {
    case VARLINK_PROCESSED_METHOD:
    case VARLINK_PROCESSING_METHOD_ONEWAY:
        varlink_clear_current(link);
        varlink_set_state(link, VARLINK_IDLE_SERVER);
        return r;
    case VARLINK_PROCESSING_METHOD: // the answer comes later, unless r says that it can't be sent
        varlink_set_state(link, VARLINK_PENDING_METHOD);
        return r;
    case VARLINK_PROCESSING_METHOD_MORE:
        varlink_set_state(link, VARLINK_PENDING_METHOD_MORE);
        return r;
    case VARLINK_DISCONNECTED:
        return 1;
    default:
        check_not_reached();
    }
}
