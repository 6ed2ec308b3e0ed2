// What a service keeps over a reload of the manager: a line for each fact, and its descriptors.
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/background-work.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/text/word-split.h"
#include "core/manager/manager-jobs.h"
#include "core/state/kept-lines.h"
#include "core/unit-types/common-steps.h"
#include "core/unit-types/service-steps.h"
#include "core/unit-types/socket.h"
#include "fundamental/result.h"
#include "shared/collections/descriptor-set.h"
#include "shared/state/state-lines.h"

#include <initializer_list>
#include <inttypes.h>

// ---- The command at hand: its kind, its place in the list, its path and arguments ----

static int write_command(FILE *f, const char *key, ServiceExecCommand id, const ExecCommand *c) {
    // Without a command no line is written, and 0 counts as success.
    if (!c)
        return 0;
    // The position is counted by walking back to the head of the list, so the third command gets
    // 2. find_command counts forward from 0 and must agree with this.
    unsigned position = 0;
    for (const ExecCommand *before = c->command.previous; before; before = before->command.previous)
        position++;
    const OwnedString path = TRY_NEW(OwnedString(cescape(c->path)));
    OwnedStrings words;
    // Each argument is escaped first and quoted afterwards, so one with blanks is still a single
    // word when read_command splits the line, unquotes and unescapes.
    for (const char *argument : each_string(const_cast<strv_view>(c->argv))) {
        const OwnedString escaped = TRY_NEW(OwnedString(cescape(argument)));
        TRY(strv_take(InOut(words), strjoin("\"", escaped.get(), "\"")));
    }
    const OwnedString arguments = TRY_NEW(strv_join(words.get(), " "));
    // The path has been escaped too, but it needs quotes only where a blank would split it in two.
    const char *quote = strchr(path.get(), ' ') ? "\"" : "";
    // The second of three commands, /bin/x with the arguments x and -v, is written as the name of
    // its list and then 1 /bin/x "x" "-v". The third one would have +2 in place of 1, as the plus
    // marks a command that nothing follows.
    return serialize_item_format(f, key, "%s %s%u %s%s%s %s", service_exec_command_to_string(id),
                                 c->command.next ? "" : "+", position, quote, path.get(), quote,
                                 arguments.get());
}

// The whole argument vector counts, its first word included. One changed argument makes it another
// command.
static bool is_command(const ExecCommand *c, const char *path, strv_view argv) {
    return streq(c->path, path) && strv_equal(c->argv, argv);
}

// Looks for the command in the list as it is loaded now. The same command at the same position
// wins, otherwise the first equal one anywhere. If a new command was put in front, one that was
// saved at 1 now stands at 2 and is still found. Null means that no command has this path and
// these arguments.
static ExecCommand *find_command(Service *s, ServiceExecCommand id, unsigned position, const char *path,
                                 strv_view argv) {
    ExecCommand *found = nullptr;
    unsigned at = 0;
    for (ExecCommand *c : each_in_list<&ExecCommand::command>(s->exec_command[id])) {
        if (is_command(c, path, argv)) {
            // The position decides between duplicates: if the same command stands at 0 and 1 and 1
            // was saved, the first only becomes the fallback and the second is returned.
            if (at == position)
                return c;
            if (!found)
                found = c; // the list may have changed around it
        }
        at++;
    }
    return found;
}

// Takes apart what write_command wrote. A malformed line is an error, but a command that is no
// longer in the unit is only logged, and the pointer in the service stays as it was.
static int read_command(Service *s, bool is_main, const char *value) {
    OwnedStrings words;
    const int n = TRY(strv_split(Out(words), value, nullptr, EXTRACT_CUNESCAPE | EXTRACT_UNQUOTE));
    // The least is the kind, the position, the path and one argument.
    if (n < 4)
        return -EINVAL;
    const ServiceExecCommand id = service_exec_command_from_string(words[0]);
    TRY(id);
    // The flag also serves as the offset of the number: +2 is parsed from its second character, 1
    // from its first. It chooses the log level below as well, because losing the last command of a
    // list leaves nothing to resume.
    const bool last = words[1][0] == '+';
    unsigned position;
    TRY(safe_atou(words[1] + last, &position));
    // What follows the third word, up to the null that ends the vector, is the argument vector.
    ExecCommand *c = find_command(s, id, position, words[2], words.get() + 3);
    if (c && is_main)
        s->main_command = c;
    else if (c) {
        // Both fields are set together, since write_command takes the kind of the control command
        // from the second one at the next reload.
        s->control_command = c;
        s->control_command_id = id;
    } else if (last)
        log_unit_debug(&s->meta, "Current command vanished from the unit file.");
    else
        log_unit_warning(&s->meta,
                         "Current command vanished from the unit file, execution of the command list "
                         "won't be resumed.");
    return 0;
}

// ---- Kept descriptors ----

static int write_fd_store(const Service *s, const char *key, FILE *f, FDSet *fds) {
    // One line for each entry, from the head of the list on. read_stored_fd relies on this order.
    // The first failure ends the writing and is returned.
    for (const ServiceFDStore *entry : each_in_list<&ServiceFDStore::fd_store>(s->fd_store)) {
        // The set gets a duplicate and the service keeps its own descriptor. The line has to hold
        // the number of the duplicate, as this is the one looked up in the set later.
        const int copy = fdset_put_dup(fds, entry->fd);
        if (copy < 0)
            return log_unit_error_errno(&s->meta, copy,
                                        "Failed to copy file descriptor for serialization: %m");
        // The name is escaped here and quoted in the format, so that blanks in it don't shift the
        // third word.
        const OwnedString name(cescape(entry->fdname));
        if (!name)
            return log_oom();
        (void) serialize_item_format(f, key, "%i \"%s\" %i", copy, name.get(), entry->fdpoll);
    }
    return 0;
}

// Reads one line of write_fd_store: number, quoted name, and whether the descriptor is polled. A
// descriptor that can't be had or stored costs only itself, while a malformed line is an error.
static int read_stored_fd(Service *s, const char *value, FDSet *fds) {
    Unit *u = &s->meta;
    const char *rest = value;
    OwnedString number, name, polled;
    if (extract_first_word(&rest, Out(number), nullptr) <= 0)
        return -EINVAL;
    // Until it is released below, the descriptor belongs to this variable, so each early return
    // closes it.
    OwnedFd fd(deserialize_fd(fds, number.get()));
    if (!fd)
        return 0;
    if (extract_first_word(&rest, Out(name), nullptr, EXTRACT_CUNESCAPE | EXTRACT_UNQUOTE) <= 0)
        return -EINVAL;
    int poll = 1; // earlier managers wrote no third word
    // At the end of the line this gives 0 and poll stays 1. A failure here or in the parsing of
    // the number is returned by the check below.
    int r = extract_first_word(&rest, Out(polled), nullptr);
    if (r > 0)
        r = safe_atoi(polled.get(), &poll);
    TRY(r);
    // service_add_fd_store takes the descriptor even when it fails, so ownership ends before the
    // call, or it would be closed twice. The plain number is still needed for the log.
    const int stored = fd.release();
    // The limit grows by just enough for this descriptor: with a limit of 0 and three stored, it
    // becomes 4. A unit that did load keeps its own limit.
    if (u->load_state != UNIT_LOADED && s->n_fd_store_max <= s->n_fd_store) // the file that allows it is gone
        s->n_fd_store_max = static_cast<unsigned>(s->n_fd_store) + 1;
    r = service_add_fd_store(s, stored, name.get(), poll);
    if (r < 0)
        log_unit_debug_errno(u, r, "Failed to store deserialized fd %i, ignoring: %m", stored);
    // With 0 the descriptor was there already. The head of the list is then some older entry,
    // which must not be moved.
    if (r <= 0)
        return 0;
    // The new entry is taken from the head and moved to the tail. Lines for A, B and C thus give
    // the list A, B, C again and not its reverse.
    ServiceFDStore *entry = s->fd_store; // they come in the order of the list
    list_remove<&ServiceFDStore::fd_store>(s->fd_store, entry);
    list_append<&ServiceFDStore::fd_store>(s->fd_store, entry);
    return 0;
}

// ---- Descriptors of the processes ----

static int read_slow_descriptor(int *field, const char *value, FDSet *fds) {
    // The field may hold a descriptor already, which would leak if it were merely overwritten. On
    // failure the field is left with the negative result.
    asynchronous_close(*field);
    *field = deserialize_fd(fds, value);
    return *field;
}

// One stream that was restored is enough to mark the context as using descriptors for its standard
// streams. A missing one is no error of the line.
static int read_stream(Service *s, int *field, const char *value, FDSet *fds) {
    if (read_slow_descriptor(field, value, fds) >= 0)
        s->exec_context.stdio_as_fds = true;
    return 0;
}

// The line holds only the id of the unit, which is loaded here if need be. A unit that fails to
// load or has another type leaves the service without its socket, but doesn't fail the reading.
static int read_accept_socket(Service *s, const char *value) {
    Unit *u = &s->meta, *socket;
    const int r = manager_load_unit(u->manager, value, nullptr, nullptr, &socket);
    if (r < 0)
        log_unit_debug_errno(u, r, "Failed to load accept-socket unit '%s': %m", value);
    else if (socket->type != UNIT_SOCKET)
        log_unit_debug(u, "Failed to deserialize accept-socket: unit is not a socket");
    else {
        // The socket's count of connections is built up again from its services: each one that
        // names it adds one.
        unit_ref_set(&s->accept_socket, u, socket);
        as<Socket>(socket)->n_connections++;
    }
    return 0;
}

// The old event source is given up before one is made for the new descriptor. If that fails, the
// descriptor still belongs to the local variable and is closed on return.
static int read_exec_fd(Service *s, const char *value, FDSet *fds) {
    OwnedFd fd(deserialize_fd(fds, value));
    if (!fd)
        return 0;
    s->exec_fd_event_source = cv_event_source_disable_unref(s->exec_fd_event_source);
    if (service_allocate_exec_fd_event_source(s, fd.get(), &s->exec_fd_event_source) >= 0)
        (void) fd.release(); // the source's now
    return 0;
}

// ---- Times ----

// Time that the service asked for, or that each of several commands has for itself.
static int write_extension(FILE *f, const char *key, cv_event_source *timer, usec_t deadline) {
    // Only a timer that ends later than the computed deadline is worth a line. With a deadline at
    // 90 s and a timer at 120 s, 120 s is written; with both at 90 s nothing is, as the deadline
    // can be computed again.
    usec_t time;
    return timer && cv_event_source_get_time(timer, &time) >= 0 && time > deadline
               ? write_number(f, key, time)
               : 0;
}

// The line is written only while the override is enabled, so its presence also restores the flag.
// A value that can't be parsed leaves the flag alone.
static int read_watchdog_override(Service *s, const char *value) {
    TRY(deserialize_usec(value, &s->watchdog_override_usec));
    s->watchdog_override_enable = true;
    return 0;
}

// ---- All of it ----

static int read_main_process(Service *s, const char *value, FDSet *fds) {
    // service_set_main_pidref takes the reference over only on success. Otherwise it is released
    // here, and the service goes on without it.
    OwnedPidRef pid;
    if (deserialize_pidref(fds, value, &pid) >= 0)
        (void) service_set_main_pidref(s, &pid);
    return 0;
}

// The file of a running service may be masked, or not allow it to speak any more. But its watchdog goes on.
static int read_notify_access(Service *s, const char *value) {
    // Both 0 and infinity stand for no watchdog.
    const bool is_watched = !IN_SET(service_get_watchdog_usec(s), usec_t(0), USEC_INFINITY);
    // The kept value goes into the override, because notify_access itself comes from the
    // configuration. It fills a gap only: a setting other than none, or an override that has been
    // read already, wins.
    if (s->notify_access == NOTIFY_NONE && s->notify_access_override < 0 &&
        (is_watched || s->meta.load_state != UNIT_LOADED))
        s->notify_access_override = notify_access_from_string(value);
    return 0;
}

// The text is unescaped into a new string before the old one is freed, so a malformed line leaves
// the old status in place.
static int read_status_text(Service *s, const char *value) {
    char *text;
    TRY(cunescape(value, UnescapeFlags(), &text));
    free(s->status_text);
    s->status_text = text;
    return 0;
}

using StreamRecord = Service;
// The same field is written and read, and key_end is the whole key here.
#define STREAM(key_end, field)                                                                               \
    LINE(key_end, serialize_fd(f, fds, key, r.field), read_stream(&r, &r.field, value, fds))
// Nothing is written before a main process has been recorded. The condition narrows this further:
// code and status have a meaning only once the exit time is set.
#define MAIN_STATUS(key_end, condition, write_it, read_it)                                                   \
    LINE("main-exec-status-" key_end, r.main_exec_status.pid > 0 && (condition) ? write_it : 0, read_it)

// Each entry joins a key with one expression that writes it and one that reads it. Both use the
// names f, fds, key, value and r. A writing expression of 0 means that there is nothing to keep.
// The entry for socket-fd drops the result of its reader with a comma, so a lost descriptor is not
// an error of the line.
static constexpr StreamLine<Service> lines[] = {
    STATE(service_state),
    RESULT("result", result, service_result),
    RESULT("reload-result", reload_result, service_result),
    PROCESS("control-pid", control_pid),
    LINE("main-pid", r.main_pid_known ? serialize_pidref(f, fds, key, &r.main_pid) : 0,
         read_main_process(&r, value, fds)),
    YES_NO("main-pid-known", main_pid_known),
    YES_NO("bus-name-good", bus_name_good),
    TEXT("bus-name-owner", bus_name_owner),
    NUMBER("n-restarts", n_restarts),
    YES_NO("flush-n-restarts", flush_n_restarts),
    LINE("status-text", serialize_item_escaped(f, key, r.status_text), read_status_text(&r, value)),
    LINE("control-command", write_command(f, key, r.control_command_id, r.control_command),
         read_command(&r, false, value)),
    LINE("main-command", write_command(f, key, SERVICE_EXEC_START, r.main_command),
         read_command(&r, true, value)),
    STREAM("stdin-fd", stdin_fd),
    STREAM("stdout-fd", stdout_fd),
    STREAM("stderr-fd", stderr_fd),
    LINE("exec-fd",
         r.exec_fd_event_source ? serialize_fd(f, fds, key, cv_event_source_get_io_fd(r.exec_fd_event_source))
                                : 0,
         read_exec_fd(&r, value, fds)),
    LINE("exec-fd-hot", r.exec_fd_event_source ? serialize_item(f, key, yes_no(r.exec_fd_hot)) : 0,
         STORE(r.exec_fd_hot, parse_boolean(value))),
    LINE("accept-socket", r.accept_socket.target ? serialize_item(f, key, r.accept_socket.target->id) : 0,
         read_accept_socket(&r, value)),
    LINE("socket-fd", serialize_fd(f, fds, key, r.socket_fd),
         (read_slow_descriptor(&r.socket_fd, value, fds), 0)),
    LINE("fd-store-fd", write_fd_store(&r, key, f, fds), read_stored_fd(&r, value, fds)),
    MAIN_STATUS("pid", true, write_number(f, key, r.main_exec_status.pid),
                parse_pid(value, &r.main_exec_status.pid)),
    MAIN_STATUS("start", true, serialize_dual_timestamp(f, key, &r.main_exec_status.start_timestamp),
                deserialize_dual_timestamp(value, &r.main_exec_status.start_timestamp)),
    MAIN_STATUS("exit", true, serialize_dual_timestamp(f, key, &r.main_exec_status.exit_timestamp),
                deserialize_dual_timestamp(value, &r.main_exec_status.exit_timestamp)),
    MAIN_STATUS("code", dual_timestamp_is_set(&r.main_exec_status.exit_timestamp),
                write_number(f, key, r.main_exec_status.code), safe_atoi(value, &r.main_exec_status.code)),
    MAIN_STATUS("status", dual_timestamp_is_set(&r.main_exec_status.exit_timestamp),
                write_number(f, key, r.main_exec_status.status),
                safe_atoi(value, &r.main_exec_status.status)),
    NAME("notify-access-override", notify_access_override, notify_access),
    TIMESTAMP("watchdog-timestamp", watchdog_timestamp),
    LINE("extended-timer-usec", write_extension(f, key, r.timer_event_source, service_deadline(&r, r.state)),
         deserialize_usec(value, &r.extended_timer_usec)),
    LINE("extended-watchdog-usec",
         write_extension(f, key, r.watchdog_event_source,
                         usec_add(r.watchdog_timestamp.monotonic, service_get_watchdog_usec(&r))),
         deserialize_usec(value, &r.extended_watchdog_usec)),
    YES_NO("forbid-restart", forbid_restart),
    YES_NO("lacked-room", lacked_room),
    LINE("watchdog-override-usec",
         r.watchdog_override_enable ? write_number(f, key, r.watchdog_override_usec) : 0,
         read_watchdog_override(&r, value)),
    TIME_SPAN("watchdog-original-usec", watchdog_original_usec),
    LINE("notify-access",
         service_has_processes(r.state) && r.notify_access != NOTIFY_NONE
             ? serialize_item(f, key, notify_access_to_string(r.notify_access))
             : 0,
         read_notify_access(&r, value)),
    TIME_SPAN("reload-begin-usec", reload_begin_usec),
    LINE("notify-state",
         r.notify_state == NOTIFY_UNKNOWN ? 0
                                          : serialize_item(f, key, notify_state_to_string(r.notify_state)),
         STORE(r.notify_state, notify_state_from_string(value))),
    NUMBER_IF("status-errno", status_errno, r.status_errno != 0),
};

// Writing and reading go through the same table, so a new fact needs a single entry there.
int service_serialize(Unit *u, FILE *f, FDSet *fds) { return write_kept<lines>(u, f, fds); }
int service_deserialize_item(Unit *u, const char *key, const char *value, FDSet *fds) {
    return read_kept<lines>(u, key, value, fds);
}
