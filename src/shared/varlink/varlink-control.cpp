/*
 * Answers the calls that check on a daemon and change its log level. Each handler first checks the
 * parameters, then replies once, with an error or with an empty result.
 */
#include "shared/varlink/varlink-control.h"

#include "basic/log/log.h"
#include "fundamental/result.h"
#include "shared/json/json-fields.h"
#include "shared/varlink/varlink-answer.h"

#include <unistd.h>

int varlink_method_ping(Varlink *link, JsonVariant *parameters, VarlinkMethodFlags, void *) {
    check(link);
    if (json_variant_elements(parameters) != 0)
        return varlink_error_invalid_parameter(link, parameters);
    log_debug("Received io.corvane.service.Ping");
    return varlink_reply(link, nullptr);
}

int varlink_method_set_log_level(Varlink *link, JsonVariant *parameters, VarlinkMethodFlags, void *) {
    static constexpr JsonDispatch fields[] = {
        {"level", _JSON_VARIANT_TYPE_INVALID, json_dispatch_int64, 0, JSON_MANDATORY},
        {},
    };
    check(link);
    // Names and values count separately, so 2 means one pair, and extra fields are refused.
    if (json_variant_elements(parameters) != 2)
        return varlink_error_invalid_parameter(link, parameters);
    int64_t level;
    if (const int r = varlink_dispatch(link, parameters, fields, &level); r != 0)
        return r;
    // Must precede the cast to int, which could turn a huge value into a valid level.
    if (level < LOG_EMERG || level > LOG_DEBUG)
        return varlink_error_invalid_parameter(link, parameters);

    uid_t uid;
    // Only root and the daemon's own user may go on.
    TRY(varlink_get_peer_uid(link, &uid));
    if (uid != 0 && uid != getuid())
        return varlink_error(link, VARLINK_ERROR_PERMISSION_DENIED, parameters);

    log_debug("Received io.corvane.service.SetLogLevel(%li)", level);
    log_set_max_level(static_cast<int>(level));
    return varlink_reply(link, nullptr);
}
