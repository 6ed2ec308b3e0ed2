// What a service keeps over a reload of the manager: a line for each fact, and its descriptors.
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/errands.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/text/word-split.h"
#include "core/manager/manager-jobs.h"
#include "core/unit-types/common-steps.h"
#include "core/unit-types/service-steps.h"
#include "core/unit-types/socket.h"
#include "fundamental/result.h"
#include "shared/collections/descriptor-set.h"
#include "shared/state/state-lines.h"

#include <initializer_list>
#include <inttypes.h>

// ---- The command at hand: its kind, its place in the list, its path and arguments ----

static void write_command(FILE *f, const char *key, ServiceExecCommand id, const ExecCommand *c) {
    if (!c)
        return;
    unsigned position = 0;
    for (const ExecCommand *before = c->command.previous; before; before = before->command.previous)
        position++;
    OwnedString path(cescape(c->path));
    OwnedStrings words;
    for (const char *argument : each_string(const_cast<strv_view>(c->argv))) {
        const OwnedString escaped(cescape(argument));
        if (!escaped || strv_take(InOut(words), strjoin("\"", escaped.get(), "\"")) < 0)
            return static_cast<void>(log_oom());
    }
    const OwnedString arguments = strv_join(words.get(), " ");
    if (!path || !arguments)
        return static_cast<void>(log_oom());
    const char *quote = strchr(path.get(), ' ') ? "\"" : "";
    (void) serialize_item_format(f, key, "%s %s%u %s%s%s %s", service_exec_command_to_string(id),
                                 c->command.next ? "" : "+", position, quote, path.get(), quote,
                                 arguments.get());
}

static bool is_command(const ExecCommand *c, const char *path, strv_view argv) {
    return streq(c->path, path) && strv_equal(c->argv, argv);
}

static ExecCommand *find_command(Service *s, ServiceExecCommand id, unsigned position, const char *path,
                                 strv_view argv) {
    ExecCommand *found = nullptr;
    unsigned at = 0;
    for (ExecCommand *c : each_in_list<&ExecCommand::command>(s->exec_command[id])) {
        if (is_command(c, path, argv)) {
            if (at == position)
                return c;
            if (!found)
                found = c; // the list may have changed around it
        }
        at++;
    }
    return found;
}

static int read_command(Service *s, bool is_main, const char *value) {
    OwnedStrings words;
    const int n = TRY(strv_split(Out(words), value, nullptr, EXTRACT_CUNESCAPE | EXTRACT_UNQUOTE));
    if (n < 4)
        return -EINVAL;
    const ServiceExecCommand id = service_exec_command_from_string(words[0]);
    TRY(id);
    const bool last = words[1][0] == '+';
    unsigned position;
    TRY(safe_atou(words[1] + last, &position));
    ExecCommand *c = find_command(s, id, position, words[2], words.get() + 3);
    if (c && is_main)
        s->main_command = c;
    else if (c) {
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

static int write_fd_store(Service *s, FILE *f, FDSet *fds) {
    for (const ServiceFDStore *entry : each_in_list<&ServiceFDStore::fd_store>(s->fd_store)) {
        const int copy = fdset_put_dup(fds, entry->fd);
        if (copy < 0)
            return log_unit_error_errno(&s->meta, copy,
                                        "Failed to copy file descriptor for serialization: %m");
        const OwnedString name(cescape(entry->fdname));
        if (!name)
            return log_oom();
        (void) serialize_item_format(f, "fd-store-fd", "%i \"%s\" %i", copy, name.get(), entry->fdpoll);
    }
    return 0;
}

static void read_stored_fd(Service *s, const char *value, FDSet *fds) {
    Unit *u = &s->meta;
    const char *rest = value;
    OwnedString number, name, polled;
    if (extract_first_word(&rest, Out(number), nullptr) <= 0)
        return log_unit_debug(u, "Failed to parse fd-store-fd value, ignoring: %s", value);
    OwnedFd fd(deserialize_fd(fds, number.get()));
    if (!fd)
        return;
    if (extract_first_word(&rest, Out(name), nullptr, EXTRACT_CUNESCAPE | EXTRACT_UNQUOTE) <= 0)
        return log_unit_debug(u, "Failed to parse fd-store-fd value, ignoring: %s", value);
    int poll = 1; // earlier managers wrote no third word
    int r = extract_first_word(&rest, Out(polled), nullptr);
    if (r > 0)
        r = safe_atoi(polled.get(), &poll);
    if (r < 0) {
        log_unit_debug_errno(u, r, "Failed to parse fd-store-fd value \"%s\", ignoring: %m", value);
        return;
    }
    const int stored = fd.release();
    r = service_add_fd_store(s, stored, name.get(), poll);
    if (r < 0)
        log_unit_debug_errno(u, r, "Failed to store deserialized fd %i, ignoring: %m", stored);
    if (r <= 0)
        return;
    ServiceFDStore *entry = s->fd_store; // they come in the order of the list
    list_remove<&ServiceFDStore::fd_store>(s->fd_store, entry);
    list_append<&ServiceFDStore::fd_store>(s->fd_store, entry);
}

// ---- Writing ----

// Time that the service asked for, or that each of several commands has for itself.
static void write_extension(FILE *f, const char *key, cv_event_source *timer, usec_t deadline) {
    usec_t time;
    if (timer && cv_event_source_get_time(timer, &time) >= 0 && time > deadline)
        (void) serialize_item_format(f, key, "%" PRIu64, time);
}

static void write_main_exec_status(const Service *s, FILE *f) {
    const ExecStatus &status = s->main_exec_status;
    if (status.pid <= 0)
        return;
    (void) serialize_item_format(f, "main-exec-status-pid", "%i", status.pid);
    (void) serialize_dual_timestamp(f, "main-exec-status-start", &status.start_timestamp);
    (void) serialize_dual_timestamp(f, "main-exec-status-exit", &status.exit_timestamp);
    if (dual_timestamp_is_set(&status.exit_timestamp)) {
        (void) serialize_item_format(f, "main-exec-status-code", "%i", status.code);
        (void) serialize_item_format(f, "main-exec-status-status", "%i", status.status);
    }
}

static int write_descriptors(Service *s, FILE *f, FDSet *fds) {
    TRY(serialize_fd(f, fds, "stdin-fd", s->stdin_fd));
    TRY(serialize_fd(f, fds, "stdout-fd", s->stdout_fd));
    TRY(serialize_fd(f, fds, "stderr-fd", s->stderr_fd));
    if (s->exec_fd_event_source) {
        TRY(serialize_fd(f, fds, "exec-fd", cv_event_source_get_io_fd(s->exec_fd_event_source)));
        (void) serialize_item(f, "exec-fd-hot", yes_no(s->exec_fd_hot));
    }
    if (const Unit *socket = s->accept_socket.target)
        TRY(serialize_item(f, "accept-socket", socket->id));
    TRY(serialize_fd(f, fds, "socket-fd", s->socket_fd));
    return write_fd_store(s, f, fds);
}

int service_serialize(Unit *u, FILE *f, FDSet *fds) {
    Service *s = as<Service>(u);
    (void) serialize_item(f, "state", service_state_to_string(s->state));
    (void) serialize_item(f, "result", service_result_to_string(s->result));
    (void) serialize_item(f, "reload-result", service_result_to_string(s->reload_result));
    (void) serialize_pidref(f, fds, "control-pid", &s->control_pid);
    if (s->main_pid_known)
        (void) serialize_pidref(f, fds, "main-pid", &s->main_pid);
    (void) serialize_item(f, "main-pid-known", yes_no(s->main_pid_known));
    (void) serialize_item(f, "bus-name-good", yes_no(s->bus_name_good));
    (void) serialize_item(f, "bus-name-owner", s->bus_name_owner);
    (void) serialize_item_format(f, "n-restarts", "%u", s->n_restarts);
    (void) serialize_item(f, "flush-n-restarts", yes_no(s->flush_n_restarts));
    TRY(serialize_item_escaped(f, "status-text", s->status_text));
    write_command(f, "control-command", s->control_command_id, s->control_command);
    write_command(f, "main-command", SERVICE_EXEC_START, s->main_command);
    TRY(write_descriptors(s, f, fds));
    write_main_exec_status(s, f);
    if (s->notify_access_override >= 0)
        (void) serialize_item(f, "notify-access-override",
                              notify_access_to_string(s->notify_access_override));
    (void) serialize_dual_timestamp(f, "watchdog-timestamp", &s->watchdog_timestamp);
    write_extension(f, "extended-timer-usec", s->timer_event_source, service_deadline(s, s->state));
    write_extension(f, "extended-watchdog-usec", s->watchdog_event_source,
                    usec_add(s->watchdog_timestamp.monotonic, service_get_watchdog_usec(s)));
    (void) serialize_item(f, "forbid-restart", yes_no(s->forbid_restart));
    if (s->watchdog_override_enable)
        (void) serialize_item_format(f, "watchdog-override-usec", "%" PRIu64, s->watchdog_override_usec);
    if (s->watchdog_original_usec != USEC_INFINITY)
        (void) serialize_item_format(f, "watchdog-original-usec", "%" PRIu64, s->watchdog_original_usec);
    if (s->reload_begin_usec != USEC_INFINITY)
        (void) serialize_item_format(f, "reload-begin-usec", "%" PRIu64, s->reload_begin_usec);
    if (s->notify_state != NOTIFY_UNKNOWN)
        (void) serialize_item(f, "notify-state", notify_state_to_string(s->notify_state));
    if (s->status_errno != 0)
        (void) serialize_item_format(f, "status-errno", "%i", s->status_errno);
    return 0;
}

// ---- Reading. Each returns whether the key is one of its own. ----

static bool read_processes(Service *s, const char *key, const char *value, FDSet *fds) {
    ExecStatus &status = s->main_exec_status;
    if (streq(key, "control-pid")) {
        pidref_done(&s->control_pid);
        (void) deserialize_pidref(fds, value, &s->control_pid);
    } else if (streq(key, "main-pid")) {
        OwnedPidRef pid;
        if (deserialize_pidref(fds, value, &pid) >= 0)
            (void) service_set_main_pidref(s, &pid);
    } else if (streq(key, "main-exec-status-pid")) {
        if (parse_pid(value, &status.pid) < 0)
            log_unit_debug(&s->meta, "Failed to parse main-exec-status-pid value: %s", value);
    } else if (streq(key, "main-exec-status-code")) {
        if (safe_atoi(value, &status.code) < 0)
            log_unit_debug(&s->meta, "Failed to parse main-exec-status-code value: %s", value);
    } else if (streq(key, "main-exec-status-status")) {
        if (safe_atoi(value, &status.status) < 0)
            log_unit_debug(&s->meta, "Failed to parse main-exec-status-status value: %s", value);
    } else if (streq(key, "main-exec-status-start"))
        (void) deserialize_dual_timestamp(value, &status.start_timestamp);
    else if (streq(key, "main-exec-status-exit"))
        (void) deserialize_dual_timestamp(value, &status.exit_timestamp);
    else if (streq_any(key, "control-command", "main-command")) {
        const int r = read_command(s, streq(key, "main-command"), value);
        if (r < 0)
            log_unit_debug_errno(&s->meta, r, "Failed to parse serialized command \"%s\": %m", value);
    } else
        return false;
    return true;
}

static void read_accept_socket(Service *s, const char *value) {
    Unit *u = &s->meta, *socket;
    const int r = manager_load_unit(u->manager, value, nullptr, nullptr, &socket);
    if (r < 0)
        log_unit_debug_errno(u, r, "Failed to load accept-socket unit '%s': %m", value);
    else if (socket->type != UNIT_SOCKET)
        log_unit_debug(u, "Failed to deserialize accept-socket: unit is not a socket");
    else {
        unit_ref_set(&s->accept_socket, u, socket);
        as<Socket>(socket)->n_connections++;
    }
}

static void read_exec_fd(Service *s, const char *value, FDSet *fds) {
    OwnedFd fd(deserialize_fd(fds, value));
    if (!fd)
        return;
    s->exec_fd_event_source = cv_event_source_disable_unref(s->exec_fd_event_source);
    if (service_allocate_exec_fd_event_source(s, fd.get(), &s->exec_fd_event_source) >= 0)
        (void) fd.release(); // the source's now
}

static bool read_descriptors(Service *s, const char *key, const char *value, FDSet *fds) {
    const struct {
        const char *key;
        int *fd;
    } streams[] = {{"stdin-fd", &s->stdin_fd}, {"stdout-fd", &s->stdout_fd}, {"stderr-fd", &s->stderr_fd}};
    for (const auto &stream : streams) {
        if (!streq(key, stream.key))
            continue;
        asynchronous_close(*stream.fd);
        *stream.fd = deserialize_fd(fds, value);
        if (*stream.fd >= 0)
            s->exec_context.stdio_as_fds = true;
        return true;
    }
    if (streq(key, "accept-socket"))
        read_accept_socket(s, value);
    else if (streq(key, "socket-fd")) {
        asynchronous_close(s->socket_fd);
        s->socket_fd = deserialize_fd(fds, value);
    } else if (streq(key, "fd-store-fd"))
        read_stored_fd(s, value, fds);
    else if (streq(key, "exec-fd"))
        read_exec_fd(s, value, fds);
    else
        return false;
    return true;
}

static bool read_results(Service *s, const char *key, const char *value) {
    const bool of_reload = streq(key, "reload-result");
    if (!of_reload && !streq(key, "result"))
        return false;
    const ServiceResult result = service_result_from_string(value);
    if (result < 0)
        log_unit_debug(&s->meta, "Failed to parse %s value: %s", of_reload ? "reload result" : "result",
                       value);
    else if (result != SERVICE_SUCCESS)
        (of_reload ? s->reload_result : s->result) = result;
    return true;
}

static bool read_switch(Service *s, const char *key, const char *value) {
    if (!streq_any(key, "main-pid-known", "bus-name-good", "forbid-restart", "exec-fd-hot",
                   "flush-n-restarts"))
        return false;
    const int on = parse_boolean(value);
    if (on < 0) {
        if (streq(key, "flush-n-restarts"))
            log_unit_debug_errno(&s->meta, on,
                                 "Failed to parse serialized flush restart counter setting '%s': %m", value);
        else
            log_unit_debug(&s->meta, "Failed to parse %s value: %s", key, value);
    } else if (streq(key, "main-pid-known"))
        s->main_pid_known = on;
    else if (streq(key, "bus-name-good"))
        s->bus_name_good = on;
    else if (streq(key, "forbid-restart"))
        s->forbid_restart = on;
    else if (streq(key, "exec-fd-hot"))
        s->exec_fd_hot = on;
    else
        s->flush_n_restarts = on;
    return true;
}

static bool read_time(Service *s, const char *key, const char *value) {
    if (streq(key, "watchdog-timestamp"))
        (void) deserialize_dual_timestamp(value, &s->watchdog_timestamp);
    else if (streq(key, "watchdog-override-usec")) {
        if (deserialize_usec(value, &s->watchdog_override_usec) < 0)
            log_unit_debug(&s->meta, "Failed to parse watchdog_override_usec value: %s", value);
        else
            s->watchdog_override_enable = true;
    } else if (streq(key, "watchdog-original-usec")) {
        if (deserialize_usec(value, &s->watchdog_original_usec) < 0)
            log_unit_debug(&s->meta, "Failed to parse watchdog_original_usec value: %s", value);
    } else if (streq(key, "extended-timer-usec"))
        (void) deserialize_usec(value, &s->extended_timer_usec);
    else if (streq(key, "extended-watchdog-usec"))
        (void) deserialize_usec(value, &s->extended_watchdog_usec);
    else if (streq(key, "reload-begin-usec")) {
        const int r = deserialize_usec(value, &s->reload_begin_usec);
        if (r < 0)
            log_unit_debug_errno(
                &s->meta, r, "Failed to parse serialized reload begin timestamp '%s', ignoring: %m", value);
    } else
        return false;
    return true;
}

static bool read_texts(Service *s, const char *key, const char *value) {
    if (streq(key, "bus-name-owner")) {
        const int r = free_and_strdup(&s->bus_name_owner, value);
        if (r < 0)
            log_unit_error_errno(&s->meta, r, "Unable to deserialize current bus owner %s: %m", value);
    } else if (streq(key, "status-text")) {
        char *text;
        const ssize_t length = cunescape(value, UnescapeFlags(), &text);
        if (length < 0)
            log_unit_debug_errno(&s->meta, static_cast<int>(length),
                                 "Failed to unescape status text '%s': %m", value);
        else {
            free(s->status_text);
            s->status_text = text;
        }
    } else if (streq(key, "notify-access-override")) {
        const NotifyAccess access = notify_access_from_string(value);
        if (access < 0)
            log_unit_debug(&s->meta, "Failed to parse notify-access-override value: %s", value);
        else
            s->notify_access_override = access;
    } else if (streq(key, "notify-state"))
        read_state(value, &s->notify_state, notify_state_from_string);
    else if (streq(key, "status-errno")) {
        if (safe_atoi(value, &s->status_errno) < 0)
            log_unit_debug(&s->meta, "Failed to parse status-errno value: %s", value);
    } else if (streq(key, "n-restarts")) {
        const int r = safe_atou(value, &s->n_restarts);
        if (r < 0)
            log_unit_debug_errno(&s->meta, r, "Failed to parse serialized restart counter '%s': %m", value);
    } else
        return false;
    return true;
}

int service_deserialize_item(Unit *u, const char *key, const char *value, FDSet *fds) {
    Service *s = as<Service>(u);
    if (streq(key, "state"))
        read_state(value, &s->deserialized_state, service_state_from_string);
    else if (!read_results(s, key, value) && !read_switch(s, key, value) && !read_time(s, key, value) &&
             !read_texts(s, key, value) && !read_processes(s, key, value, fds) &&
             !read_descriptors(s, key, value, fds))
        log_unit_debug(u, "Unknown serialization key: %s", key);
    return 0;
}
