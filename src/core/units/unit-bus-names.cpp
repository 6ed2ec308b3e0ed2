/*
 * Tells a unit who owns the bus name it waits for, through the bus_name_owner_change hook of the
 * unit's type. Two sources feed that hook: a match on NameOwnerChanged reports later changes, and
 * one GetNameOwner call reports the state at the start. The unit holds the slots of both. The
 * manager's watch_bus maps the name to the unit, even while there is no API bus to ask.
 */
#include "core/units/unit-bus-names.h"

#include "basic/text/text-edit.h"
#include "core/manager/manager.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-connection.h"
#include "libcorvane/cv-bus/bus-error.h"
#include "libcorvane/cv-bus/bus-match.h"

#define BROKER "org.freedesktop.DBus"
#define BROKER_PATH "/org/freedesktop/DBus"

// An empty name is how the broker writes "no owner" in its signal; the hook gets null for that, as
// it does when GetNameOwner finds none.
static void tell_owner(Unit *u, const char *owner) {
    if (const auto tell = UNIT_VTABLE(u)->bus_name_owner_change)
        tell(u, null_if_empty(owner));
}

static int signal_name_owner_changed(cv_bus_message *message, void *unit, cv_bus_error *) {
    const char *name, *old_owner, *new_owner;
    const int r = cv_bus_message_read(message, "sss", &name, &old_owner, &new_owner);
    if (r < 0) {
        (void) log_error_errno(r, "Failed to parse bus message: %m");
        return 0;
    }
    tell_owner(static_cast<Unit *>(unit), new_owner);
    return 0;
}

static int get_name_owner_handler(cv_bus_message *message, void *unit, cv_bus_error *) {
    auto *u = static_cast<Unit *>(unit);
    u->name_owner_call_slot = cv_bus_slot_unref(u->name_owner_call_slot);

    const char *owner = nullptr;
    // Having no owner is a normal answer: owner stays null and is passed on without a log line.
    // Another error is logged, then reported as no owner too.
    if (const cv_bus_error *error = cv_bus_message_get_error(message)) {
        if (!cv_bus_error_has_name(error, BUS_ERROR_NAME_HAS_NO_OWNER))
            log_unit_error(u, "Unexpected error response from GetNameOwner(): %s", or_none(error->message));
    } else if (const int r = cv_bus_message_read(message, "s", &owner); r < 0)
        return log_error_errno(r, "Failed to parse bus message: %m");
    tell_owner(u, owner);
    return 0;
}

// One rule more than the broker takes is a loss for the unit alone, not for the whole connection.
static int match_installed(cv_bus_message *message, void *unit, cv_bus_error *) {
    const cv_bus_error *error = cv_bus_message_get_error(message);
    if (!error)
        return 1;
    log_unit_warning(static_cast<Unit *>(unit), "The message bus won't tell who owns the unit's name: %s",
                     or_none(error->message));
    if (!cv_bus_error_has_name(error, "org.freedesktop.DBus.Error.LimitsExceeded"))
        bus_enter_closing(cv_bus_message_get_bus(message));
    return 1;
}

int unit_install_bus_match(Unit *u, cv_bus *bus, const char *name) {
    // A set slot means that a watch is in place or under way; a second one would overwrite it and
    // lose the reference.
    if (u->name_owner_match_slot || u->name_owner_call_slot)
        return -EBUSY;
    const auto timeout_of = UNIT_VTABLE(u)->get_timeout_start_usec;
    const usec_t timeout = timeout_of ? timeout_of(u) : 0; // 0: as the bus library has it

    const OwnedString match = TRY_NEW(strjoin("type='signal',sender='" BROKER "',path='" BROKER_PATH
                                              "',interface='" BROKER "',member='NameOwnerChanged',arg0='",
                                              name, "'"));
    // The match is asked for before the question is put. The other way round, an owner that
    // changes after the answer but before the match would go unnoticed.
    TRY(bus_add_match_full(bus, &u->name_owner_match_slot, true, match.get(), signal_name_owner_changed,
                           match_installed, u, timeout));
    // Until the dismissal below, a failing step takes the match back, so that it can't block a
    // later attempt with -EBUSY.
    OnExit forget_match([&] { u->name_owner_match_slot = cv_bus_slot_unref(u->name_owner_match_slot); });

    Owned<cv_bus_message, cv_bus_message_unref> question;
    TRY(cv_bus_message_new_method_call(bus, Out(question), BROKER, BROKER_PATH, BROKER, "GetNameOwner"));
    TRY(cv_bus_message_append(question.get(), "s", name));
    TRY(cv_bus_call_async(bus, &u->name_owner_call_slot, question.get(), get_name_owner_handler, u, timeout));
    forget_match.dismiss();
    log_unit_debug(u, "Watching D-Bus name '%s'.", name);
    return 0;
}

static void forget_slots(Unit *u) {
    u->name_owner_match_slot = cv_bus_slot_unref(u->name_owner_match_slot);
    u->name_owner_call_slot = cv_bus_slot_unref(u->name_owner_call_slot);
}

int unit_watch_bus_name(Unit *u, const char *name) {
    Manager *m = u->manager;
    if (m->api_bus) { // otherwise the match comes with the connection
        const int r = unit_install_bus_match(u, m->api_bus, name);
        if (r < 0)
            return log_warning_errno(r, "Failed to subscribe to NameOwnerChanged signal for '%s': %m", name);
    }
    const int r = hashmap_ensure_put(&m->watch_bus, &string_hash_ops, name, u);
    // Without the entry the manager doesn't know the unit as the watcher of this name, so the
    // match and the question go too.
    if (r < 0) {
        forget_slots(u);
        return log_warning_errno(r, "Failed to put bus name to hashmap: %m");
    }
    return 0;
}

void unit_unwatch_bus_name(Unit *u, const char *name) {
    hashmap_remove_value(u->manager->watch_bus, name, u);
    forget_slots(u);
}
