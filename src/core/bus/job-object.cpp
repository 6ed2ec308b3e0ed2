/*
 * Shows jobs to bus clients as objects with methods and properties. bus_job_find turns an object
 * path into a Job, and the handlers and getters in bus_job_vtable work on such a Job, passed as an
 * untyped pointer. Finding and listing get the manager in that place instead. bus_append_job
 * writes the record with which jobs are described in replies.
 */
#include "core/bus/job-object.h"

#include "core/bus/bus-access.h"
#include "core/bus/object-tables.h"
#include "core/bus/object-tree.h"
#include "core/bus/property-helpers.h"
#include "core/jobs/job-life.h"
#include "core/manager/manager-jobs.h"
#include "fundamental/result.h"

// ---- Finding ----

int bus_job_find(cv_bus *, const char *path, const char *, void *manager, void **ret_found, cv_bus_error *) {
    Job *j;
    // A path without a job is no error: 0 says that there is no such object, and ret_found stays
    // untouched.
    if (manager_get_job_from_dbus_path(static_cast<Manager *>(manager), path, &j) < 0)
        return 0;
    *ret_found = j;
    return 1;
}

int bus_job_enumerate(cv_bus *, const char *, void *manager, char ***ret_paths, cv_bus_error *) {
    // Owns the paths until the end, so a failure halfway hands the caller no partial list.
    OwnedStrings paths;
    for (const Job *j : values<Job>(static_cast<Manager *>(manager)->jobs))
        TRY(strv_take(InOut(paths), OwnedString(job_dbus_path(j))));
    *ret_paths = paths.release();
    return 0;
}

// ---- Methods ----

int bus_job_method_cancel(cv_bus_message *call, void *job, cv_bus_error *error) {
    auto *j = static_cast<Job *>(job);
    TRY(mac_selinux_unit_access_check(j->unit, call, "stop", error));
    // Who asked for the job may take that back.
    const char *sender = cv_bus_message_get_sender(call);
    // Skips only the second check; the SELinux one above holds for the job's own clients too.
    // Without a tracker or a sender name, the caller has to be authorised.
    if (!j->bus_track || !sender || !cv_bus_track_contains(j->bus_track, sender))
        REQUIRE_ACCESS(bus_verify_manage_units_async(j->manager, call, error));
    // Ends the job, so nothing below may use j; the reply needs only the call.
    job_finish_and_invalidate(j, JOB_CANCELED, true, false);
    return cv_bus_reply_method_return(call, nullptr);
}

// The signature is repeated in bus_job_method_get_waiting_jobs and bus_job_vtable, and all of them
// must change together.
int bus_append_job(cv_bus_message *reply, const Job *j) {
    const OwnedString job_path(TRY_NEW(job_dbus_path(j))), unit_path(TRY_NEW(unit_dbus_path(j->unit)));
    return cv_bus_message_append(reply, "(usssoo)", j->id, j->unit->id, job_type_to_string(j->type),
                                 job_state_to_string(j->state), job_path.get(), unit_path.get());
}

int bus_job_method_get_waiting_jobs(cv_bus_message *call, void *job, cv_bus_error *) {
    auto *j = static_cast<Job *>(job);
    OwnedBlock<Job *> jobs;
    // One handler serves two methods: "GetAfter" contains "After" and picks job_get_after,
    // "GetBefore" doesn't and picks job_get_before.
    const bool after = strstr(cv_bus_message_get_member(call), "After");
    const int n = TRY((after ? job_get_after : job_get_before)(j, Out(jobs)));

    OwnedMessage reply;
    TRY(cv_bus_message_new_method_return(call, Out(reply)));
    TRY(cv_bus_message_open_container(reply.get(), 'a', "(usssoo)"));
    for (int i = 0; i < n; i++)
        TRY(bus_append_job(reply.get(), jobs[i]));
    TRY(cv_bus_message_close_container(reply.get()));
    return cv_bus_message_send(reply.get());
}

// ---- Properties ----

static CV_PROPERTY_GETTER(get_unit) {
    Unit *u = static_cast<Job *>(userdata)->unit;
    const OwnedString unit_path(TRY_NEW(unit_dbus_path(u)));
    return cv_bus_message_append(reply, "(so)", u->id, unit_path.get());
}
static CV_PROPERTY_GETTER(get_type) {
    return cv_bus_message_append(reply, "s", job_type_to_string(static_cast<Job *>(userdata)->type));
}
static CV_PROPERTY_GETTER(get_state) {
    return cv_bus_message_append(reply, "s", job_state_to_string(static_cast<Job *>(userdata)->state));
}

// Offset 0 hands a getter the Job itself, while ActivationDetails gets the address of its field.
// "Id" has no getter and is read straight from the field, whose type must therefore fit "u".
constexpr cv_bus_vtable bus_job_vtable[] = {
    bus_vtable_start(),
    bus_method("Cancel", "", "", bus_job_method_cancel, CV_BUS_VTABLE_UNPRIVILEGED),
    bus_method("GetAfter", "", "a(usssoo)", bus_job_method_get_waiting_jobs, CV_BUS_VTABLE_UNPRIVILEGED, 0,
               "jobs\0"),
    bus_method("GetBefore", "", "a(usssoo)", bus_job_method_get_waiting_jobs, CV_BUS_VTABLE_UNPRIVILEGED, 0,
               "jobs\0"),
    bus_property("Id", "u", nullptr, offsetof(Job, id), CV_BUS_VTABLE_PROPERTY_CONST),
    bus_property("Unit", "(so)", get_unit, 0, CV_BUS_VTABLE_PROPERTY_CONST),
    bus_property("JobType", "s", get_type, 0, CV_BUS_VTABLE_PROPERTY_CONST),
    bus_property("State", "s", get_state, 0, CV_BUS_VTABLE_PROPERTY_EMITS_CHANGE),
    bus_property("ActivationDetails", "a(ss)", bus_property_get_activation_details,
                 offsetof(Job, activation_details), CV_BUS_VTABLE_PROPERTY_CONST),
    bus_vtable_end(),
};
