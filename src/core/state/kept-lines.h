#pragma once
// What a unit leaves to the next manager, as one table for each type, which the writer and the reader both
// walk:
//     using StreamRecord = Target;
//     static constexpr StreamLine<Target> lines[] = {STATE(target_state)};
//     … .serialize = write_kept<lines>, .deserialize_item = read_kept<lines>, …
// Keys and forms stay as they are, since the state of an older manager has to be read, too.
#include "basic/io/descriptor.h"
#include "basic/text/text-edit.h"
#include "core/execution/execution-records.h"
#include "core/state/stream-lines.h"
#include "core/units/unit.h"

#define KEY ""

// The state counts once the unit is taken up again.
#define STATE(names)                                                                                         \
    LINE("state", serialize_item(f, key, names##_to_string(r.state)),                                        \
         STORE(r.deserialized_state, names##_from_string(value)))
// A failure that has come to light meanwhile stays.
#define RESULT(key_end, field, names)                                                                        \
    LINE(key_end, serialize_item(f, key, names##_to_string(r.field)),                                        \
         keep_failure(&r.field, names##_from_string(value)))
#define PROCESS(key_end, field)                                                                              \
    LINE(key_end, serialize_pidref(f, fds, key, &r.field), read_process(&r.field, value, fds))
#define DESCRIPTOR(key_end, field)                                                                           \
    LINE(key_end, serialize_fd(f, fds, key, r.field), read_descriptor(&r.field, value, fds))
#define RATE_LIMIT(key_end, field)                                                                           \
    LINE(key_end, serialize_ratelimit(f, key, &r.field),                                                     \
         (deserialize_ratelimit(&r.field, KEY key_end, value), 0))
#define TIMESTAMP(key_end, field)                                                                            \
    LINE(key_end, serialize_dual_timestamp(f, key, &r.field), deserialize_dual_timestamp(value, &r.field))
// The kind of the command that changes the unit just now.
#define CONTROL_COMMAND(names)                                                                               \
    LINE("control-command",                                                                                  \
         r.control_command_id < 0 ? 0 : serialize_item(f, key, names##_to_string(r.control_command_id)),     \
         read_control_command(r, names##_from_string(value)))

template <typename Result> int keep_failure(Result *field, Result result) {
    TRY(result);
    if (result != Result())
        *field = result;
    return 0;
}
inline int read_process(PidRef *field, const char *value, FDSet *fds) {
    pidref_done(field);
    (void) deserialize_pidref(fds, value, field); // it may have ended
    return 0;
}
inline int read_descriptor(int *field, const char *value, FDSet *fds) {
    safe_close(*field);
    *field = deserialize_fd(fds, value);
    return 0;
}

// Some types have one command of each kind, others a list.
inline ExecCommand *first_command(ExecCommand &command) { return &command; }
inline ExecCommand *first_command(ExecCommand *list) { return list; }
template <typename Type, typename Command> int read_control_command(Type &r, Command id) {
    TRY(id);
    r.control_command_id = id;
    r.control_command = first_command(r.exec_command[id]);
    return 0;
}

template <typename Record> Record &record_of(const StreamLine<Record> &, Unit *u) { return *as<Record>(u); }

// A value that no line can hold is left out, and the unit lives on without it. Without room for the others
// the manager goes on as it is.
template <const auto &lines> int write_kept(Unit *u, FILE *f, FDSet *fds) {
    for (const auto &line : lines) {
        const int r = line.write(record_of(line, u), line.key, f, fds);
        if (r < 0 && r != -EINVAL)
            return r;
    }
    return 0;
}

template <const auto &lines> int read_kept(Unit *u, const char *key, const char *value, FDSet *fds) {
    const auto *line = line_of(lines, key);
    if (!line)
        log_unit_debug(u, "Unknown serialization key: %s", key);
    else if (line->read(record_of(*line, u), value, fds) < 0)
        log_unit_debug(u, "Failed to parse %s value: %s", key, value);
    return 0;
}
