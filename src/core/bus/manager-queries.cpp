// What clients ask the manager about all of its units and jobs, and who hears of their changes.
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/time/time-values.h"
#include "basic/units/unit-names.h"
#include "basic/users/user-identity.h"
#include "core/bus/bus-access.h"
#include "core/bus/bus-connections.h"
#include "core/bus/job-object.h"
#include "core/bus/manager-methods.h"
#include "core/bus/object-tree.h"
#include "core/execution/dynamic-users.h"
#include "core/manager/all-units.h"
#include "core/manager/foreign-lines.h"
#include "core/manager/manager-dump.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-connection.h"
#include "shared/files/data-descriptors.h"

#include <fnmatch.h>

static Manager *manager_of(void *manager) { return static_cast<Manager *>(manager); }

static bool is_too_large(cv_bus_message *message, size_t answer) {
    // The limit counts only on a connection to a message bus; a direct connection may get an
    // answer of any size. An answer of exactly BUS_ANSWER_MAX still passes, and a failed check of
    // the connection counts as a direct one.
    return answer > BUS_ANSWER_MAX && cv_bus_is_bus_client(cv_bus_message_get_bus(message)) > 0;
}

// ---- Lists ----

static int append_unit(cv_bus_message *reply, Unit *u) {
    if (is_too_large(reply, reply->body_size)) // clients may ask for one unit any number of times
        return -EMSGSIZE;
    // Running out of memory returns from here, so later on a null job_path can only mean that the
    // unit has no job.
    const OwnedString unit_path(TRY_NEW(unit_dbus_path(u))),
        job_path(u->job ? TRY_NEW(job_dbus_path(u->job)) : nullptr);
    const Unit *followed = unit_following(u);
    // The order and types must match the array that the callers opened. A unit without a job ends
    // in 0, an empty type and "/", since the bus allows no empty object path.
    return cv_bus_message_append(
        reply, "(ssssssouso)", u->id, unit_description(u), unit_load_state_to_string(u->load_state),
        unit_active_state_to_string(unit_active_state(u)), unit_sub_state_to_string(u),
        followed ? followed->id : "", unit_path.get(), u->job ? u->job->id : 0,
        u->job ? job_type_to_string(u->job->type) : "", job_path ? job_path.get() : "/");
}

static bool is_in_state(Unit *u, strv_view states) {
    // One hit is enough, whichever of the three kinds of state it names, so a single list can mix
    // load, sub and active states.
    return strv_contains(states, unit_load_state_to_string(u->load_state)) ||
           strv_contains(states, unit_sub_state_to_string(u)) ||
           strv_contains(states, unit_active_state_to_string(unit_active_state(u)));
}

// Reads the next list of texts from the message, which the caller then owns. The size checked is
// that of the whole message body, not of this one list: with two lists of 200 KiB each, the first
// read already fails, as 400 KiB is above the limit of 256 KiB.
int manager_read_filter(cv_bus_message *message, char ***ret, cv_bus_error *error) {
    constexpr size_t FILTER_SIZE_MAX = 256 << 10; // more would hold up the manager for seconds
    if (message->body_size > FILTER_SIZE_MAX)
        return cv_bus_error_set(error, "org.freedesktop.DBus.Error.LimitsExceeded",
                                "There are too many patterns to choose by.");
    return cv_bus_message_read_strv(message, ret);
}

// Empty lists leave out nothing.
static int list_units_filtered(Manager *m, cv_bus_message *message, strv_view states, strv_view patterns,
                               cv_bus_error *error) {
    // Access is checked before any work is done for the reply, so a refused client costs no walk
    // over the units.
    TRY(mac_selinux_access_check(message, "status", error));
    OwnedMessage reply;
    TRY(cv_bus_message_new_method_return(message, Out(reply)));
    TRY(cv_bus_message_open_container(reply.get(), 'a', "(ssssssouso)"));
    // A unit has to pass both filters. Patterns are held only against its id, and a backslash in
    // them is an ordinary character, as escaped unit names such as "a\x2db" contain it. One failed
    // append gives up the whole listing, and the unfinished reply is dropped.
    for (Unit *u : all_units(m))
        if ((strv_is_empty(states) || is_in_state(u, states)) &&
            (strv_is_empty(patterns) || strv_fnmatch_full(patterns, u->id, FNM_NOESCAPE, nullptr)))
            TRY(append_unit(reply.get(), u));
    TRY(cv_bus_message_close_container(reply.get()));
    return cv_bus_message_send(reply.get());
}

MANAGER_METHOD(manager_method_list_units) {
    return list_units_filtered(manager_of(manager), message, nullptr, nullptr, error);
}
MANAGER_METHOD(manager_method_list_units_filtered) {
    OwnedStrings states;
    TRY(manager_read_filter(message, Out(states), error));
    return list_units_filtered(manager_of(manager), message, states.get(), nullptr, error);
}
MANAGER_METHOD(manager_method_list_units_by_patterns) {
    OwnedStrings states, patterns;
    // States come before patterns in the message, and reading moves forward through it, so these
    // two lines can't change places.
    TRY(manager_read_filter(message, Out(states), error));
    TRY(manager_read_filter(message, Out(patterns), error));
    return list_units_filtered(manager_of(manager), message, states.get(), patterns.get(), error);
}

// A name may bring a hundred units to load.
struct ListingByNames {
    Manager *m;
    // Grows from part to part. Its array stays open until the last name has been read, so it can't
    // be sent before that.
    OwnedMessage reply;
};

// Handles names until they run out or the time for one part is over. It returns 0 with the reply
// unsent when time is up, and the read position in the message marks where the next part goes on.
// If the last name uses up the time, one more part follows that finds no name and only closes and
// sends the reply.
static int list_next_names(cv_bus_message *message, ListingByNames &listing, cv_bus_error *error) {
    const usec_t end = now(CLOCK_MONOTONIC) + BUS_PART_OF_CALL;
    for (const char *name; TRY(cv_bus_message_read(message, "s", &name)) > 0;) {
        // Invalid names are passed over without an error, so the answer can have fewer entries
        // than the question had names.
        if (!unit_name_is_valid(name, UNIT_NAME_ANY))
            continue;
        Unit *u;
        // Unlike an invalid name, a valid one that fails here ends the whole listing with its
        // error.
        TRY(bus_load_unit_by_name(listing.m, message, name, &u, error));
        TRY(append_unit(listing.reply.get(), u));
        // The clock is looked at after an entry was added, so a part gets at least one unit done
        // even if loading it takes longer than the whole share.
        if (now(CLOCK_MONOTONIC) >= end)
            return 0;
    }
    TRY(cv_bus_message_close_container(listing.reply.get()));
    return cv_bus_message_send(listing.reply.get());
}

// Prepares both messages for list_next_names: the array in the reply is opened for entries and the
// one in the request is entered, so that names can be read from it one at a time.
MANAGER_METHOD(manager_method_list_units_by_names) {
    OwnedMessage reply;
    TRY(cv_bus_message_new_method_return(message, Out(reply)));
    TRY(cv_bus_message_open_container(reply.get(), 'a', "(ssssssouso)"));
    TRY(cv_bus_message_enter_container(message, 'a', "s"));
    // The reply moves into the listing, which has to outlive this function when there is more than
    // one part. The local variable must not be used after this.
    return bus_work_in_parts<list_next_names>(
        message, ListingByNames{manager_of(manager), static_cast<OwnedMessage &&>(reply)}, error);
}

MANAGER_METHOD(manager_method_list_jobs) {
    TRY(mac_selinux_access_check(message, "status", error));
    OwnedMessage reply;
    TRY(cv_bus_message_new_method_return(message, Out(reply)));
    TRY(cv_bus_message_open_container(reply.get(), 'a', "(usssoo)"));
    // Each entry has to fit the signature of the array opened above; the first that fails drops
    // the reply and returns its error.
    for (const Job *j : values<Job>(manager_of(manager)->jobs))
        TRY(bus_append_job(reply.get(), j));
    TRY(cv_bus_message_close_container(reply.get()));
    return cv_bus_message_send(reply.get());
}

// ---- Subscribers ----

// Clients on a connection of their own hear everything.
static bool may_subscribe(const Manager *m, cv_bus_message *message) {
    return cv_bus_message_get_bus(message) == m->api_bus;
}

// Adds the sender to the tracker of the API bus. A client on another connection gets a plain
// success without being tracked, so it may repeat the call and won't be told that it is already
// subscribed.
MANAGER_METHOD(manager_method_subscribe) {
    Manager *m = manager_of(manager);
    TRY(mac_selinux_access_check(message, "status", error));
    if (may_subscribe(m, message)) {
        // The tracker is made with the first subscription and kept in the manager, where later
        // calls find it.
        if (!m->subscribed)
            TRY(cv_bus_track_new(m->api_bus, &m->subscribed, nullptr, nullptr));
        // 0 means that the sender was in the tracker before, which is reported as an error and not
        // ignored.
        if (TRY(cv_bus_track_add_sender(m->subscribed, message)) == 0)
            return cv_bus_error_set(error, BUS_MANAGER_NAME ".AlreadySubscribed",
                                    "Client is already subscribed.");
    }
    return cv_bus_reply_method_return(message, nullptr);
}

MANAGER_METHOD(manager_method_unsubscribe) {
    Manager *m = manager_of(manager);
    TRY(mac_selinux_access_check(message, "status", error));
    // The order of the conditions keeps callers from other connections away from the tracker; they
    // get a plain success. For the rest, 0 means that the sender wasn't tracked.
    if (may_subscribe(m, message) && TRY(cv_bus_track_remove_sender(m->subscribed, message)) == 0)
        return cv_bus_error_set(error, BUS_MANAGER_NAME ".NotSubscribed", "Client is not subscribed.");
    return cv_bus_reply_method_return(message, nullptr);
}

// ---- Dumps ----

// A dump is much work for one call, so not everybody may ask for many of them. 1: allowed, 0: polkit was
// asked.
static int check_dump_limit(Manager *m, cv_bus_message *message, cv_bus_error *error) {
    // Below the limit nobody is asked for further rights. Beyond it, the caller needs both the
    // access check for "reload" and the permission to bypass the limit.
    if (ratelimit_below(&m->dump_ratelimit))
        return 1;
    int r = mac_selinux_access_check(message, "reload", error);
    if (r >= 0)
        r = bus_verify_bypass_dump_ratelimit_async(m, message, error);
    // Passes on both good results, so the caller has to tell 0 from 1: after 0 no dump may be made
    // yet.
    if (r >= 0)
        return r;
// A macro and not a variable, so that the log and the bus error can both use it as a literal
// format.
#define REJECTED "Dump request rejected due to rate limit on unprivileged callers, blocked for %s."
    const TimeText left = timespan_text(ratelimit_left(&m->dump_ratelimit));
    log_full(level_of_foreign_line(LOG_WARNING), REJECTED, left.text);
    // The failed check may have left its own error here. It is dropped, so that the client reads
    // about the rate limit and how long it lasts.
    cv_bus_error_free(error);
    return cv_bus_error_setf(error, "org.freedesktop.DBus.Error.LimitsExceeded", REJECTED, left.text);
}

static int reply_text(cv_bus_message *message, const char *text) {
    // Only the length of the text is measured. A client that is refused can ask for the same dump
    // through a descriptor.
    if (is_too_large(message, strlen(text)))
        return cv_bus_reply_method_errorf(message, "org.freedesktop.DBus.Error.LimitsExceeded",
                                          "The dump is too large for the bus, ask for it as a descriptor.");
    return cv_bus_reply_method_return(message, "s", text);
}
static int reply_descriptor(cv_bus_message *message, const char *text) {
    // The text goes into the descriptor and not into the message body, so the size limit for
    // answers isn't applied here.
    const OwnedFd fd(TRY(acquire_data_fd(text, strlen(text), {})));
    return cv_bus_reply_method_return(message, "h", fd.get());
}

// Common path of the four dump methods: access, rate limit, building the text, then the given way
// to reply. The limit comes before the building, as that is the costly step it guards.
static int dump_impl(void *manager, cv_bus_message *message, char **patterns,
                     int (*reply)(cv_bus_message *message, const char *text), cv_bus_error *error) {
    Manager *m = manager_of(manager);
    TRY(mac_selinux_access_check(message, "status", error));
    // Polkit has yet to answer, so this leaves with 1 and without having sent a reply.
    if (TRY(check_dump_limit(m, message, error)) == 0)
        return 1;
    OwnedString text;
    TRY(manager_get_dump_string(m, patterns, Out(text)));
    return reply(message, text.get());
}

static int dump_matching(void *manager, cv_bus_message *message,
                         int (*reply)(cv_bus_message *message, const char *text), cv_bus_error *error) {
    OwnedStrings patterns;
    // The patterns are read ahead of the rate limit, so a list that is too large is refused
    // without counting as a dump.
    TRY(manager_read_filter(message, Out(patterns), error));
    return dump_impl(manager, message, patterns.get(), reply, error);
}

MANAGER_METHOD(manager_method_dump) { return dump_impl(manager, message, nullptr, reply_text, error); }
MANAGER_METHOD(manager_method_dump_by_descriptor) {
    return dump_impl(manager, message, nullptr, reply_descriptor, error);
}
MANAGER_METHOD(manager_method_dump_matching) { return dump_matching(manager, message, reply_text, error); }
MANAGER_METHOD(manager_method_dump_matching_by_descriptor) {
    return dump_matching(manager, message, reply_descriptor, error);
}

// ---- Dynamic users ----

static int require_dynamic_users(const Manager *m, cv_bus_error *error) {
    return MANAGER_IS_SYSTEM(m)
               ? 0
               : cv_bus_error_set(error, "org.freedesktop.DBus.Error.NotSupported",
                                  "Dynamic users are only supported in the system instance.");
}

MANAGER_METHOD(manager_method_lookup_dynamic_user_by_name) {
    Manager *m = manager_of(manager);
    const char *name;
    TRY(cv_bus_message_read(message, "s", &name));
    TRY(require_dynamic_users(m, error));
    // The name is checked before the lookup, so a malformed one is told apart from one that is
    // well formed but belongs to no dynamic user.
    if (!valid_user_group_name(name, VALID_USER_RELAX))
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "User name invalid: %s", name);
    uid_t uid;
    const int r = dynamic_user_lookup_name(m, name, &uid);
    // Only a missing user gets an error name of its own; other failures leave as plain error
    // numbers through the TRY below.
    if (r == -ESRCH)
        return cv_bus_error_setf(error, BUS_MANAGER_NAME ".NoSuchDynamicUser",
                                 "Dynamic user %s does not exist.", name);
    TRY(r);
    return cv_bus_reply_method_return(message, "u", uid);
}

MANAGER_METHOD(manager_method_lookup_dynamic_user_by_uid) {
    Manager *m = manager_of(manager);
    uid_t uid;
    TRY(cv_bus_message_read(message, "u", &uid));
    TRY(require_dynamic_users(m, error));
    if (!uid_is_valid(uid))
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "User ID invalid: %u", uid);
    OwnedString name;
    const int r = dynamic_user_lookup_uid(m, uid, Out(name));
    if (r == -ESRCH)
        return cv_bus_error_setf(error, BUS_MANAGER_NAME ".NoSuchDynamicUser",
                                 "Dynamic user ID %u does not exist.", uid);
    // Must stay ahead of the reply, since name is only filled when the lookup succeeded.
    TRY(r);
    return cv_bus_reply_method_return(message, "s", name.get());
}

MANAGER_METHOD(manager_method_get_dynamic_users) {
    Manager *m = manager_of(manager);
    TRY(require_dynamic_users(m, error));
    OwnedMessage reply;
    TRY(cv_bus_message_new_method_return(message, Out(reply)));
    TRY(cv_bus_message_open_container(reply.get(), 'a', "(us)"));
    for (DynamicUser *user : values<DynamicUser>(m->dynamic_users)) {
        uid_t uid;
        const int r = dynamic_user_current(user, &uid);
        if (r == -EAGAIN) // it has no number of its own
            continue;
        // Any failure besides -EAGAIN gives up the whole list, so clients don't take a partial one
        // for complete.
        if (r < 0)
            return cv_bus_error_set(error, BUS_ERROR_FAILED, "Failed to look up a dynamic user.");
        TRY(cv_bus_message_append(reply.get(), "(us)", uid, user->name));
    }
    TRY(cv_bus_message_close_container(reply.get()));
    return cv_bus_message_send(reply.get());
}
