/*
 * Saves a job as a block of "key=value" lines and reads such a block back into a job. One table
 * drives both directions: each row pairs a key with the code that writes a field and the code that
 * parses it. Activation details are handled beside the table, under their own key prefix. An empty
 * line closes the block, and the reader skips unknown keys and bad values so that the remaining
 * fields still load.
 */
#include "core/jobs/job-state-lines.h"

#include "core/bus/bus-connections.h"
#include "core/jobs/job-life.h"
#include "core/state/stream-lines.h"
#include "core/units/activation-details.h"

using StreamRecord = Job;
#define KEY ""

static int read_type(Job &j, const char *value) {
    const int type = TRY(job_type_from_string(value));
    // A type that can't be in a transaction is logged and dropped without an error, leaving j.type
    // as it was.
    if (type >= _JOB_TYPE_MAX_IN_TRANSACTION)
        log_debug("Cannot deserialize job of type: %s", value);
    else
        j.type = static_cast<JobType>(type);
    return 0;
}

// One that is set stays.
#define MARK_IF(key_end, field, condition)                                                                   \
    CALLED(#field " flag", LINE(key_end, (condition) ? serialize_item(f, key, yes_no(r.field)) : 0,          \
                                (r.field = TRY(parse_boolean(value)) || r.field, 0)))
// Written for both values, but a "no" that is read never clears a flag already set.
#define MARK(key_end, field) MARK_IF(key_end, field, true)
// A time of 0 means unset and is not written.
#define MOMENT(key_end, field)                                                                               \
    LINE(key_end, r.field > 0 ? serialize_usec(f, key, r.field) : 0, deserialize_usec(value, &r.field))

// The expressions in the rows use r, f, key and value, names the row macros must provide.
// Subscribers are written from bus_track but read into subscribed_names, one name added per line.
static constexpr StreamLine<Job> lines[] = {
    CALLED("id value", NUMBER("job-id", id)),
    CALLED("type", LINE("job-type", serialize_item(f, key, job_type_to_string(r.type)), read_type(r, value))),
    CALLED("state", NAME("job-state", state, job_state)),
    MARK("job-irreversible", irreversible),
    MARK("job-sent-dbus-new-signal", sent_dbus_new_signal),
    MARK("job-ignore-order", ignore_order),
    MARK_IF("job-held-by-private-bus", held_by_private_bus, r.held_by_private_bus), // the connection stays
    MOMENT("job-begin", begin_usec),
    MOMENT("job-begin-running", begin_running_usec),
    LINE("subscribed", (bus_track_serialize(r.bus_track, f, key), 0),
         strv_extend(&r.subscribed_names, value)),
};

int job_serialize(Job *j, FILE *f) {
    // A failed write doesn't keep the later fields from being written, and the function returns 0
    // regardless.
    for (const auto &line : lines)
        (void) line.write(*j, line.key, f, nullptr);
    if (j->activation_details)
        activation_details_serialize(j->activation_details, f);
    fputc('\n', f); // the end of the block
    return 0;
}

// What can't be parsed is left out.
static int read_item(Job *j, const char *key, const char *value) {
    // Matched by prefix and before the table, which has no row for these keys.
    if (startswith(key, "activation-details")) {
        if (activation_details_deserialize(key, value, &j->activation_details) < 0)
            log_debug("Failed to parse job ActivationDetails element: %s", value);
        return 0;
    }
    const auto *line = line_of(lines, key);
    const int r = line ? line->read(*j, value, nullptr) : 0;
    // Running out of memory is the only failure passed on; it ends job_deserialize early, with the
    // fields read so far kept.
    if (r == -ENOMEM)
        return log_oom();
    if (!line)
        log_debug("Unknown job serialization key: %s", key);
    else if (r < 0 && line->what)
        log_debug("Failed to parse job %s: %s", line->what, value);
    return 0;
}

int job_deserialize(Job *j, FILE *f) {
    for (;;) {
        OwnedString line;
        if (TRY(deserialize_read_line(f, Out(line))) == 0)
            return 0;
        // Only the first '=' splits, so a value may contain more of them. "job-id=42" gives
        // "job-id" and "42"; without '=' the value is the empty string at the line's end.
        char *value = strchrnul(line.get(), '=');
        if (*value)
            *value++ = 0;
        TRY(read_item(j, line.get(), value));
    }
}
