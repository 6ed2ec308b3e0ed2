/*
 * Reads the service manager's answers about units and sends it a few simple calls. Rows of a unit
 * list are parsed one at a time into a struct that borrows its strings from the message, and a
 * comparison function puts such rows in order. Changes of unit files are first gathered from the
 * whole message and then printed together. The calls at the end wait for their reply and log their
 * own failures.
 */
#include "shared/bus/unit-listings.h"

#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-units.h"
#include "basic/units/unit-names.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/bus/bus-locators.h"
#include "shared/install/unit-enablement.h"

// ---- Lists of units ----

int bus_parse_unit_info(cv_bus_message *m, UnitInfo *u) {
    check(m);
    check(u);
    // The record on the bus has no field for the machine, so it's cleared here and doesn't keep
    // what the caller's struct held before.
    u->machine = nullptr;
    return cv_bus_message_read(m, "(ssssssouso)", &u->id, &u->description, &u->load_state, &u->active_state,
                               &u->sub_state, &u->following, &u->unit_path, &u->job_id, &u->job_type,
                               &u->job_path);
}

// What is absent comes first.
static int compare_names(const char *a, const char *b) {
    // With one side NULL the difference of the two tests decides: NULL against "x" gives 0 - 1 =
    // -1, and two NULLs give 0.
    return a && b ? ascii_strcasecmp_nn(a, strlen(a), b, strlen(b)) : (a != nullptr) - (b != nullptr);
}

int unit_info_compare(const UnitInfo *a, const UnitInfo *b) {
    check(a);
    check(b);
    // A later key counts only when the earlier ones are equal. The type is the text from the last
    // dot, so "b.service" sorts before "a.socket", because ".service" comes before ".socket".
    return compare_names(a->machine, b->machine) ?: compare_names(strrchr(a->id, '.'), strrchr(b->id, '.'))
        ?: compare_names(a->id, b->id);
}

// ---- Changes of unit files ----

static int refuse_message(int error) { return log_error_errno(error, "Failed to parse bus message: %m"); }

int bus_deserialize_and_dump_unit_file_changes(cv_bus_message *m, bool quiet) {
    check(m);
    InstallChanges changes;
    int r = cv_bus_message_enter_container(m, 'a', "(sss)");
    if (r < 0)
        return refuse_message(r);
    const char *type_name, *path, *source;
    while ((r = cv_bus_message_read(m, "(sss)", &type_name, &path, &source)) > 0) {
        const InstallChangeType type = install_change_type_from_string(type_name);
        // A type that this program doesn't know costs only its own entry; the remaining changes
        // are still read and shown.
        if (type < 0)
            log_notice("Manager reported unknown change type \"%s\" for path \"%s\", ignoring.", type_name,
                       path);
        else
            TRY(install_changes_add(&changes.items, &changes.n, type, path, source));
    }
    // The loop ends with 0 at the end of the array or with a negative error. Only in the first
    // case may the container be left, and the check below reports failures of both steps.
    if (r >= 0)
        r = cv_bus_message_exit_container(m);
    if (r < 0)
        return refuse_message(r);
    // Printing waits until the message has been read to its end, so a broken one yields an error
    // and no partial list.
    install_changes_dump(0, nullptr, changes.items, changes.n, quiet);
    return 0;
}

// ---- Calls ----

int unit_load_state(cv_bus *bus, const char *name, char **ret) {
    check(bus);
    check(name);
    check(ret);
    const OwnedString path(unit_dbus_path_from_name(name));
    if (!path)
        return log_oom();
    BusError error;
    const int r = cv_bus_get_property_string(bus, bus_corvane_mgr->destination, path.get(),
                                             "org.freedesktop.corvane1.Unit", "LoadState", &error, ret);
    return r < 0
               ? log_error_errno(r, "Failed to get load state of %s: %s", name, BusErrorText(&error, r).text)
               : 0;
}

int bus_service_manager_reload(cv_bus *bus) {
    constexpr usec_t patience = 90 * USEC_PER_SEC; // reading all units takes its time
    check(bus);
    OwnedMessage call;
    int r = bus_message_new_method_call(bus, Out(call), bus_corvane_mgr, "Reload");
    if (r < 0)
        return log_error_errno(r, "Failed to create bus message: %m");
    BusError error;
    // No reply is asked for, because only success or failure matters here.
    r = cv_bus_call(bus, call.get(), patience, &error, nullptr);
    return r < 0 ? log_error_errno(r, "Failed to reload service manager: %s", BusErrorText(&error, r).text)
                 : 0;
}
