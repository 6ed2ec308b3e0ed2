#include "core/jobs/job-state-lines.h"

#include "basic/numbers/number-parse.h"
#include "basic/text/string-vector.h"
#include "core/bus/bus-connections.h"
#include "core/jobs/job-life.h"
#include "core/units/activation-details.h"
#include "fundamental/result.h"
#include "shared/state/state-lines.h"

int job_serialize(Job *j, FILE *f) {
    (void) serialize_item_format(f, "job-id", "%u", j->id);
    (void) serialize_item(f, "job-type", job_type_to_string(j->type));
    (void) serialize_item(f, "job-state", job_state_to_string(j->state));
    (void) serialize_item(f, "job-irreversible", yes_no(j->irreversible));
    (void) serialize_item(f, "job-sent-dbus-new-signal", yes_no(j->sent_dbus_new_signal));
    (void) serialize_item(f, "job-ignore-order", yes_no(j->ignore_order));
    if (j->held_by_private_bus) // its client's connection outlives a reload
        (void) serialize_item(f, "job-held-by-private-bus", yes_no(true));
    if (j->begin_usec > 0)
        (void) serialize_usec(f, "job-begin", j->begin_usec);
    if (j->begin_running_usec > 0)
        (void) serialize_usec(f, "job-begin-running", j->begin_running_usec);
    bus_track_serialize(j->bus_track, f, "subscribed");
    if (j->activation_details)
        activation_details_serialize(j->activation_details, f);
    fputc('\n', f); // the end of the block
    return 0;
}

// Each of these reads one value; a negative result means that it is none.
static int read_type(Job *j, const char *value) {
    const JobType type = job_type_from_string(value);
    if (type < 0)
        return type;
    if (type >= _JOB_TYPE_MAX_IN_TRANSACTION)
        log_debug("Cannot deserialize job of type: %s", value);
    else
        j->type = type;
    return 0;
}
static int read_state(Job *j, const char *value) {
    const JobState state = job_state_from_string(value);
    if (state < 0)
        return state;
    job_set_state(j, state);
    return 0;
}
static int read_irreversible(Job *j, const char *value) {
    j->irreversible = TRY(parse_boolean(value)) || j->irreversible;
    return 0;
}
static int read_sent_new_signal(Job *j, const char *value) {
    j->sent_dbus_new_signal = TRY(parse_boolean(value)) || j->sent_dbus_new_signal;
    return 0;
}
static int read_ignore_order(Job *j, const char *value) {
    j->ignore_order = TRY(parse_boolean(value)) || j->ignore_order;
    return 0;
}
static int read_held_by_private_bus(Job *j, const char *value) {
    j->held_by_private_bus = TRY(parse_boolean(value)) || j->held_by_private_bus;
    return 0;
}

static constexpr struct {
    const char *key;
    int (*read)(Job *j, const char *value);
    const char *what;
} items[] = {
    {"job-id", [](Job *j, const char *value) { return safe_atou(value, &j->id); }, "id value"},
    {"job-type", read_type, "type"},
    {"job-state", read_state, "state"},
    {"job-irreversible", read_irreversible, "irreversible flag"},
    {"job-sent-dbus-new-signal", read_sent_new_signal, "sent_dbus_new_signal flag"},
    {"job-ignore-order", read_ignore_order, "ignore_order flag"},
    {"job-held-by-private-bus", read_held_by_private_bus, "held_by_private_bus flag"},
};

static int read_item(Job *j, const char *key, const char *value) {
    for (const auto &item : items)
        if (streq(key, item.key)) {
            if (item.read(j, value) < 0)
                log_debug("Failed to parse job %s: %s", item.what, value);
            return 0;
        }
    if (streq(key, "job-begin")) {
        (void) deserialize_usec(value, &j->begin_usec);
    } else if (streq(key, "job-begin-running")) {
        (void) deserialize_usec(value, &j->begin_running_usec);
    } else if (streq(key, "subscribed")) {
        if (strv_extend(&j->subscribed_names, value) < 0)
            return log_oom();
    } else if (startswith(key, "activation-details")) {
        if (activation_details_deserialize(key, value, &j->activation_details) < 0)
            log_debug("Failed to parse job ActivationDetails element: %s", value);
    } else {
        log_debug("Unknown job serialization key: %s", key);
    }
    return 0;
}

int job_deserialize(Job *j, FILE *f) {
    for (;;) {
        OwnedString line;
        if (TRY(deserialize_read_line(f, Out(line))) == 0)
            return 0;
        char *value = strchr(line.get(), '=');
        if (value)
            *value++ = 0;
        TRY(read_item(j, line.get(), value ? value : ""));
    }
}
