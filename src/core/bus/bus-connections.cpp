/*
 * Opens, sets up and closes the manager's links to the message bus, and sends or counts what goes
 * over them. In a manager of the system, api_bus and system_bus are two references to one
 * connection, and whichever is wanted second borrows the first; a user's manager opens two. Loss,
 * a failed set_up_api() and shutdown all lead through bus_forget_clients(), which compares each
 * slot, track and message with the connection and so must run before the last reference goes. Over
 * a reload, the pending call is kept for one answer, and tracked clients are written out by name
 * and added again later.
 */
#include "core/bus/bus-connections.h"

#include "basic/text/string-vector.h"
#include "core/bus/bus-access.h"
#include "core/bus/connection-steps.h"
#include "core/bus/object-tree.h"
#include "core/control-groups/cgroup-processes.h"
#include "core/jobs/job-life.h"
#include "core/manager/all-units.h"
#include "core/manager/manager-jobs.h"
#include "core/manager/manager-state.h"
#include "core/units/unit-bus-names.h"
#include "core/units/unit-queues.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-connection.h"
#include "libcorvane/cv-bus/bus-track.h"
#include "shared/bus/bus-clients.h"
#include "shared/bus/bus-daemon.h"
#include "shared/bus/polkit-checks.h"
#include "shared/collections/descriptor-set.h"
#include "shared/state/state-lines.h"

#define BROKER "org.freedesktop.DBus"
// Used in both directions: the broker sends ActivationRequest on this interface, and a refused
// start goes back to it as ActivationFailure.
#define ACTIVATOR "org.freedesktop.corvane1.Activator"
#define AGENT "org.freedesktop.corvane1.Agent"
#define AGENT_PATH BUS_MANAGER_PATH "/agent"

// Anybody may send messages, and without end: they take turns with the manager's jobs.
static constexpr int64_t BUS_PRIORITY = CV_EVENT_PRIORITY_IDLE;

// ---- What connections have in common ----

int bus_offer_objects(Manager *m, cv_bus *bus) {
    bus->escapes_texts = true; // names, paths and arguments can have any bytes
    // The first one to see a message.
    const int r = cv_bus_add_filter(bus, nullptr, mac_selinux_filter, m);
    if (r < 0)
        return log_error_errno(r, "Failed to add SELinux access filter: %m");
    TRY(bus_add_implementation(bus, &manager_object, m));
    return bus_add_implementation(bus, &manager_log_control_object, m);
}

// In a manager of the system the lost connection can be both api_bus and system_bus, so these
// tests are no else-chain: each field has its own reference to give up. bus_done_api() empties
// only the manager's field, and the local pointer can still be compared with system_bus after it.
static int signal_disconnected(cv_bus_message *message, void *manager, cv_bus_error *) {
    auto *m = static_cast<Manager *>(manager);
    cv_bus *bus = cv_bus_message_get_bus(message);
    if (bus == m->api_bus)
        bus_done_api(m);
    if (bus == m->system_bus)
        bus_done_system(m);
    // Once out of the set, the connection's reference belongs to this function, which passes it on
    // to destroy_bus().
    if (set_remove(m->private_buses, bus)) {
        log_debug("Got disconnect on private connection.");
        destroy_bus(m, &bus);
    }
    return 0;
}

int bus_watch_for_loss(Manager *m, cv_bus *bus) {
    // This signal comes from no peer: the library makes it itself when a connection ends, hence
    // the Local names.
    const int r = cv_bus_match_signal_async(bus, nullptr, BROKER ".Local", "/org/freedesktop/DBus/Local",
                                            BROKER ".Local", "Disconnected", signal_disconnected, nullptr, m);
    return r < 0 ? log_error_errno(r, "Failed to request match for Disconnected message: %m") : 0;
}

// The slot may belong to another connection than the one that goes, so its bus is compared first.
// The field comes by reference and is emptied together with the release.
static void drop_slot(cv_bus_slot *&slot, const cv_bus *bus) {
    if (slot && cv_bus_slot_get_bus(slot) == bus)
        slot = cv_bus_slot_unref(slot);
}
// True only if a track was really dropped: bus_forget_clients() then has to see whether the job or
// unit is still needed by anybody.
static bool drop_track(cv_bus_track *&track, const cv_bus *bus) {
    if (!track || cv_bus_track_get_bus(track) != bus)
        return false;
    track = cv_bus_track_unref(track);
    return true;
}
static void drop_message(cv_bus_message *&message, const cv_bus *bus) {
    if (message && cv_bus_message_get_bus(message) == bus)
        message = cv_bus_message_unref(message);
}

// A second run for the same connection does no harm, as the fields are empty by then; this happens
// when api_bus and system_bus share one. watch_bus itself is left as it is, for set_up_api() to
// install the matches again on the next connection.
void bus_forget_clients(Manager *m, cv_bus *bus) {
    for (Unit *u : values<Unit>(m->watch_bus)) {
        drop_slot(u->name_owner_match_slot, bus);
        drop_slot(u->name_owner_call_slot, bus);
    }
    drop_track(m->subscribed, bus);
    // Jobs, and units below, are only put in queues here and not freed, so the tables can be
    // walked to their end.
    for (Job *j : values<Job>(m->jobs))
        if (drop_track(j->bus_track, bus))
            job_add_to_gc_queue(j);
    for (Unit *u : all_units(m)) {
        if (drop_track(u->bus_track, bus)) { // nothing else may have kept it
            unit_add_to_cgroup_empty_queue(u);
            unit_add_to_gc_queue(u);
        }
        drop_message(u->pending_freezer_invocation, bus);
    }
    drop_message(m->pending_reload_message, bus);
    // The manager's own tracks are gone by now, and what is left belongs to others. The loop
    // counts on each closed track leaving the head of the list.
    while (bus->tracks) // others that look after a client hear that it is gone
        bus_track_close(bus->tracks);
    if (bus == m->api_bus) // polkit's answers can't come any more
        m->polkit_registry = bus_verify_polkit_async_registry_free(m->polkit_registry);
}

// Gives up one reference, but closes the connection for all that share it. A null connection is no
// error, so bus_done() needn't know which ones were ever opened.
void destroy_bus(Manager *m, cv_bus **bus) {
    if (!*bus)
        return;
    bus_forget_clients(m, *bus);
    // The manager of the system must never wait for a client, a user's one not for long.
    if (MANAGER_IS_USER(m) && cv_bus_is_ready(*bus) > 0)
        (void) bus_flush_within(*bus, USEC_PER_SEC);
    *bus = cv_bus_close_unref(*bus);
}

// ---- The bus on which the manager offers its objects ----

static int start_for_broker(Manager *m, const char *name, cv_bus_error *error) {
    // This comes before the unit is even loaded: with the broker's socket or service down or on
    // its way there, a new start job would work against the shutdown.
    if (manager_unit_inactive_or_pending(m, "dbus.socket") ||
        manager_unit_inactive_or_pending(m, "dbus.service"))
        return cv_bus_error_set_const(error, BUS_MANAGER_NAME ".ShuttingDown",
                                      "Refusing activation, D-Bus is shutting down.");
    Unit *u;
    TRY(manager_load_unit(m, name, nullptr, error, &u));
    // A start that the broker asks for counts as a manual one, so it can't get round this setting
    // of the unit.
    if (u->refuse_manual_start)
        return cv_bus_error_setf(
            error, BUS_MANAGER_NAME ".OnlyByDependency",
            "Operation refused, %s may be requested by dependency only (it is configured "
            "to refuse manual start/stop).",
            u->id);
    return manager_add_job(m, JOB_START, u, JOB_REPLACE, nullptr, error, nullptr);
}

// The broker hears of failures only: a queued job gets no answer, a refusal gets the unit's name,
// the error's name and its text. A message that can't be parsed is just logged, as there is no
// name to answer with.
static int signal_activation_request(cv_bus_message *message, void *manager, cv_bus_error *) {
    const char *name;
    int r = cv_bus_message_read(message, "s", &name);
    if (r < 0) {
        log_error_errno(r, "Failed to parse bus message: %m");
        return 0;
    }
    BusError error;
    r = start_for_broker(static_cast<Manager *>(manager), name, &error);
    if (r >= 0)
        return 0;

    // Some failures come back as a bare number, but the answer needs an error name as well, so one
    // is made from the number.
    if (!cv_bus_error_is_set(&error))
        cv_bus_error_set_errno(&error, r);
    const BusErrorText why(&error, r);
    log_debug("D-Bus activation failed for %s: %s", name, why.text);
    OwnedMessage answer;
    r = cv_bus_message_new_signal_to(cv_bus_message_get_bus(message), Out(answer), BROKER, BUS_MANAGER_PATH,
                                     ACTIVATOR, "ActivationFailure");
    if (r >= 0)
        r = cv_bus_message_append(answer.get(), "sss", name, error.name, why.text);
    if (r < 0)
        return log_error_errno(r, "Failed to create bus message: %m");
    r = cv_bus_message_send(answer.get());
    return r < 0 ? log_error_errno(r, "Failed to respond with to bus activation request: %m") : 0;
}

// Two steps can make this fail: offering the objects and asking for the name. The others are
// logged, and the manager goes on without them. The name is requested after the objects and
// matches are in place, so that calls sent to it find something to reach.
static int set_up_api(Manager *m, cv_bus *bus) {
    int r = cv_bus_negotiate_creds(bus, true,
                                   CV_BUS_CREDS_PID | CV_BUS_CREDS_UID | CV_BUS_CREDS_EUID |
                                       CV_BUS_CREDS_EFFECTIVE_CAPS | CV_BUS_CREDS_SELINUX_CONTEXT);
    if (r < 0)
        log_warning_errno(r, "Failed to enable credential passing, ignoring: %m");
    TRY(bus_offer_objects(m, bus));

    // Units can have watched names before this connection existed, for example on one that was
    // lost, and their matches ended with it.
    for (const auto &[name, u] : entries<const char, Unit>(m->watch_bus)) {
        r = unit_install_bus_match(u, bus, name);
        if (r < 0)
            log_error_errno(r, "Failed to subscribe to NameOwnerChanged signal for '%s': %m", name);
    }
    r = cv_bus_match_signal_async(bus, nullptr, BROKER, "/org/freedesktop/DBus", ACTIVATOR,
                                  "ActivationRequest", signal_activation_request, nullptr, m);
    if (r < 0)
        log_warning_errno(r, "Failed to subscribe to activation signal: %m");

    // Nobody waits for the answer: the connection ends when the name is refused.
    r = cv_bus_request_name_async(bus, nullptr, BUS_MANAGER_NAME,
                                  CV_BUS_NAME_REPLACE_EXISTING | CV_BUS_NAME_ALLOW_REPLACEMENT, nullptr,
                                  nullptr);
    if (r < 0)
        return log_error_errno(r, "Failed to request name: %m");
    r = bus_register_malloc_status(bus, BUS_MANAGER_NAME);
    if (r < 0)
        log_warning_errno(r, "Failed to register MemoryAllocation1, ignoring: %m");
    log_debug("Successfully connected to API bus.");
    return 0;
}

// The caller's ClosedBus owns the new connection from the start, so a step that fails here needs
// no clean-up: the connection closes when the caller returns.
static int connect_api(Manager *m, ClosedBus &bus) {
    int r = MANAGER_IS_SYSTEM(m) ? cv_bus_open_system_with_description(Out(bus), "bus-api-system")
                                 : cv_bus_open_user_with_description(Out(bus), "bus-api-user");
    if (r < 0)
        return log_error_errno(r, "Failed to connect to API bus: %m");
    r = cv_bus_attach_event(bus.get(), m->event, BUS_PRIORITY);
    if (r < 0)
        return log_error_errno(r, "Failed to attach API bus to event loop: %m");
    bus->takes_turns = true;
    return bus_watch_for_loss(m, bus.get());
}

int bus_init_api(Manager *m) {
    check(m);
    if (m->api_bus)
        return 0;
    ClosedBus bus;
    // A borrowed connection was already attached to the event loop and watched for loss by
    // connect_system(), so only a new one goes through connect_api().
    if (MANAGER_IS_SYSTEM(m) && m->system_bus)
        bus.reset(cv_bus_ref(m->system_bus));
    else
        TRY(connect_api(m, bus));

    const int r = set_up_api(m, bus.get());
    if (r < 0) {
        log_error_errno(r, "Failed to set up API bus: %m");
        // The next attempt needs a new connection, also where this one was shared.
        bus_forget_clients(m, bus.get());
        // A system_bus that shares the connection must go as well, or bus_init_system() would find
        // it set and take a closed connection for a working one. The reference in bus is given up
        // on return.
        if (m->system_bus == bus.get())
            bus_done_system(m);
        return r;
    }
    // Without release() the connection would be closed on return. The field is set only after
    // success, so a failed attempt leaves it null and can be repeated.
    m->api_bus = bus.release();
    return 0;
}

void bus_done_api(Manager *m) { destroy_bus(m, &m->api_bus); }

// ---- The system's bus, which for a manager of the system is the same ----

static int signal_agent_released(cv_bus_message *message, void *manager, cv_bus_error *) {
    // Any client of the system's bus can emit this signal, so a sender is heard only if its
    // effective user is known and is 0.
    OwnedCreds sender;
    TRY(cv_bus_query_sender_creds(message, CV_BUS_CREDS_EUID, Out(sender)));
    uid_t uid;
    if (cv_bus_creds_get_euid(sender.get(), &uid) < 0 || uid != 0)
        return 0;
    const char *path;
    const int r = cv_bus_message_read(message, "s", &path);
    if (r < 0)
        log_error_errno(r, "Failed to parse bus message: %m");
    else
        (void) manager_notify_cgroup_empty(static_cast<Manager *>(manager), path);
    return 0;
}

static int connect_system(Manager *m, ClosedBus &bus) {
    int r = cv_bus_open_system_with_description(Out(bus), "bus-system");
    if (r < 0)
        return log_error_errno(r, "Failed to connect to system bus: %m");
    r = cv_bus_attach_event(bus.get(), m->event, BUS_PRIORITY);
    if (r < 0)
        return log_error_errno(r, "Failed to attach system bus to event loop: %m");
    bus->takes_turns = true;
    return bus_watch_for_loss(m, bus.get());
}

// The counterpart of bus_init_api(), without objects or a name of its own. A user's manager
// listens here for what bus_forward_agent_released() sends from the manager of the system; if the
// match fails, only these messages are missed.
int bus_init_system(Manager *m) {
    check(m);
    if (m->system_bus)
        return 0;
    ClosedBus bus;
    if (MANAGER_IS_SYSTEM(m) && m->api_bus)
        bus.reset(cv_bus_ref(m->api_bus));
    else
        TRY(connect_system(m, bus));

    if (MANAGER_IS_USER(m)) {
        const int r = cv_bus_match_signal_async(bus.get(), nullptr, nullptr, AGENT_PATH, AGENT, "Released",
                                                signal_agent_released, nullptr, m);
        if (r < 0)
            log_warning_errno(r, "Failed to request Released match on system bus: %m");
    }
    log_debug("Successfully connected to system bus.");
    m->system_bus = bus.release();
    return 0;
}

void bus_done_system(Manager *m) { destroy_bus(m, &m->system_bus); }

// Returns 1 if the signal was emitted, 0 if this manager has nobody to tell, and a negative error
// otherwise. Path, interface and member must stay the same as in the match of bus_init_system().
int bus_forward_agent_released(Manager *m, const char *path) {
    check(m && path);
    if (!MANAGER_IS_SYSTEM(m) || !m->system_bus)
        return 0;
    const int r = cv_bus_emit_signal(m->system_bus, AGENT_PATH, AGENT, "Released", "s", path);
    return r < 0 ? log_debug_errno(r, "Failed to propagate agent release message: %m") : 1;
}

// ---- All connections ----

void bus_done(Manager *m) {
    check(m);
    bus_done_api(m);
    bus_done_system(m);
    bus_done_private(m);
    // The track is dropped together with its connection in bus_forget_clients(), so with all
    // connections closed none may be left.
    check(!m->subscribed);
    // These names hang on no connection, so nothing above has freed them. The same can be true of
    // polkit's registry: without an API connection, destroy_bus() returns before it gets there.
    m->deserialized_subscribed = strv_free(m->deserialized_subscribed);
    m->polkit_registry = bus_verify_polkit_async_registry_free(m->polkit_registry);
}

int bus_fdset_add_all(Manager *m, FDSet *fds) {
    check(m && fds);
    const auto add = [fds](cv_bus *bus) {
        const int fd = cv_bus_get_fd(bus);
        return fd < 0 ? 0 : fdset_put_dup(fds, fd);
    };
    if (m->api_bus)
        TRY(add(m->api_bus));
    for (cv_bus *bus : values<cv_bus>(m->private_buses))
        TRY(add(bus));
    return 0;
}

int bus_foreach_bus(Manager *m, cv_bus_track *subscribed2, bus_send_handler send_message, void *userdata) {
    check(m && send_message);
    // A failure doesn't keep the others from getting their message, and the last one is returned:
    // if the first of three sends fails with -ENOBUFS and the others succeed, the result is
    // -ENOBUFS.
    int result = 0;
    const auto send = [&](cv_bus *bus) {
        const int r = send_message(bus, userdata);
        if (r < 0)
            result = r;
    };
    for (cv_bus *bus : values<cv_bus>(m->private_buses))
        if (cv_bus_is_ready(bus) > 0) // others haven't said yet who they are
            send(bus);
    // Private clients get the message without asking for it; on the API bus, a client in one of
    // the two tracks must want it.
    if (m->api_bus && (cv_bus_track_count(m->subscribed) > 0 || cv_bus_track_count(subscribed2) > 0))
        send(m->api_bus);
    return result;
}

// A connection that can't tell its number is logged and counts as 0, so the sum can be too low,
// but the query as a whole never fails.
size_t manager_bus_n_queued_write(Manager *m) {
    check(m);
    size_t all = 0;
    const auto count = [&all](cv_bus *bus, const char *which) {
        uint64_t n;
        const int r = cv_bus_get_n_queued_write(bus, &n);
        if (r < 0)
            log_debug_errno(r, "Failed to query queued messages for %s bus: %m", which);
        else
            all += n;
    };
    for (cv_bus *bus : values<cv_bus>(m->private_buses))
        count(bus, "private");
    if (m->api_bus)
        count(m->api_bus, "API");
    return all;
}

// Takes the call out of the manager before answering it, so that it gets one answer, be it success
// or refusal, and is released on return even if sending fails. With no call pending nothing
// happens.
static void answer_reload(Manager *m, auto answer) {
    const OwnedMessage call(m->pending_reload_message);
    m->pending_reload_message = nullptr;
    const int r = call ? answer(call.get()) : 0;
    if (r < 0)
        log_warning_errno(r, "Failed to send queued message, ignoring: %m");
}

int bus_send_pending_reload_message(Manager *m) {
    check(m);
    answer_reload(m, [](cv_bus_message *call) { return cv_bus_reply_method_return(call, nullptr); });
    return 0;
}

void bus_refuse_pending_reload(Manager *m, int error) {
    answer_reload(m, [=](cv_bus_message *call) {
        return cv_bus_reply_method_errnof(call, error,
                                          "Failed to reload, the old settings stay in force: %m");
    });
}

// ---- Clients that are known by name, over a reload ----

void bus_track_serialize(cv_bus_track *t, FILE *f, const char *prefix) {
    // A name that is counted twice is written twice, and bus_track_coldplug() gets the count back
    // from these repeated entries.
    for (const char *name = cv_bus_track_first(t); name; name = cv_bus_track_next(t))
        for (int n = cv_bus_track_count_name(t, name); n > 0; n--)
            (void) serialize_item(f, prefix, name);
}

int bus_track_coldplug(Manager *m, cv_bus_track **t, bool recursive, char **names) {
    check(m && t);
    // The names are valid on the API bus only. Without it, or without names, no track is made and
    // *t stays as it was.
    if (strv_is_empty(names) || !m->api_bus)
        return 0;
    if (!*t)
        TRY(cv_bus_track_new(m->api_bus, t, nullptr, nullptr));
    // Set before the names go in, since it governs how a name that comes several times is counted.
    TRY(cv_bus_track_set_recursive(*t, recursive));
    return bus_track_add_name_many(*t, names);
}
