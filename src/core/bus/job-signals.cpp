/*
 * Tells bus clients about a job, from JobNew through changes of its state to JobRemoved, and keeps
 * track of the clients that hold it. sent_dbus_new_signal decides whether a change goes out as
 * JobNew or as a changed property. The clients are in bus_track, which also goes to
 * bus_foreach_bus with each signal. When the last of them leaves, the job is queued for
 * collection.
 */
#include "core/bus/job-signals.h"

#include "basic/text/string-vector.h"
#include "core/bus/bus-connections.h"
#include "core/bus/manager-signals.h"
#include "core/bus/object-tree.h"
#include "core/bus/unit-signals.h"
#include "core/jobs/job-life.h"
#include "fundamental/result.h"
#include "shared/bus/bus-clients.h"

// ---- Signals ----

static int send_new(cv_bus *bus, void *job) {
    const auto *j = static_cast<Job *>(job);
    const OwnedString path(TRY_NEW(job_dbus_path(j)));
    return emit_manager_signal(bus, "JobNew", j->id, path.get(), j->unit->id);
}

static int send_changed(cv_bus *bus, void *job) {
    const OwnedString path(TRY_NEW(job_dbus_path(static_cast<Job *>(job))));
    return cv_bus_emit_properties_changed(bus, path.get(), BUS_MANAGER_NAME ".Job", "State", nullptr);
}

static int send_removed(cv_bus *bus, void *job) {
    const auto *j = static_cast<Job *>(job);
    const OwnedString path(TRY_NEW(job_dbus_path(j)));
    return emit_manager_signal(bus, "JobRemoved", j->id, path.get(), j->unit->id,
                               job_result_to_string(j->result));
}

void bus_job_send_change_signal(Job *j) {
    bus_unit_send_pending_change_signal(j->unit, true); // clients know the unit before its job
    if (j->manager->dbus_job_queue.remove(j))
        job_add_to_gc_queue(j);
    const int r =
        bus_foreach_bus(j->manager, j->bus_track, j->sent_dbus_new_signal ? send_changed : send_new, j);
    if (r < 0)
        (void) log_debug_errno(r, "Failed to send job change signal for %u: %m", j->id);
    // Set even if sending failed, so the next call reports a changed state and not a second
    // JobNew.
    j->sent_dbus_new_signal = true;
}

void bus_job_send_pending_change_signal(Job *j, bool including_new) {
    if (j->dbus_queue.waits() && (j->sent_dbus_new_signal || including_new) &&
        !MANAGER_IS_RELOADING(j->manager))
        bus_job_send_change_signal(j);
}

void bus_job_send_removed_signal(Job *j) {
    // A job that was never announced gets its JobNew first, so clients don't see the removal of an
    // unknown job.
    if (!j->sent_dbus_new_signal)
        bus_job_send_change_signal(j);
    bus_unit_send_pending_change_signal(j->unit, true);
    const int r = bus_foreach_bus(j->manager, j->bus_track, send_removed, j);
    if (r < 0)
        (void) log_debug_errno(r, "Failed to send job remove signal for %u: %m", j->id);
}

// ---- Clients ----

static int no_client_left(cv_bus_track *track, void *job) {
    auto *j = static_cast<Job *>(job);
    check(j->bus_track == track);
    // The job lets go of its tracker here, so that ensure_tracker can make another if a client
    // comes later.
    j->bus_track = cv_bus_track_unref(track);
    job_add_to_gc_queue(j); // nobody may want it any more
    return 0;
}

static int ensure_tracker(Job *j) {
    // Needs api_bus to be there: bus_job_track_sender has matched it with the message's bus, and
    // bus_job_coldplug_bus_track tests it.
    return j->bus_track ? 0 : cv_bus_track_new(j->manager->api_bus, &j->bus_track, no_client_left, j);
}

int bus_job_track_sender(Job *j, cv_bus_message *m) {
    if (cv_bus_message_get_bus(m) != j->manager->api_bus) {
        j->held_by_private_bus = true; // clients have no names there
        return 0;
    }
    TRY(ensure_tracker(j));
    return cv_bus_track_add_sender(j->bus_track, m);
}

int bus_job_coldplug_bus_track(Job *j) {
    // Takes over the job's list, and the field is cleared at once so that it isn't freed twice.
    // The names are gone after this call, even when there is no bus to track them on.
    const OwnedStrings names(j->subscribed_names);
    j->subscribed_names = nullptr;
    if (strv_is_empty(names.get()) || !j->manager->api_bus)
        return 0;
    TRY(ensure_tracker(j));
    return bus_track_add_name_many(j->bus_track, names.get());
}
