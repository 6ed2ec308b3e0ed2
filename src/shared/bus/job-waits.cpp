/*
 * Follows jobs of the service manager by their D-Bus signals and turns their results into messages
 * and error codes. The caller adds object paths to a set; when a JobRemoved signal names one of
 * them, the handler takes it out and puts its unit and result on a list. bus_wait_for_jobs()
 * alternates between handling the connection and evaluating that list until the set is empty.
 * Signals for paths that aren't in the set are dropped, so a path has to be added before its
 * signal is handled. The first failure becomes the return value, but later ones are still
 * evaluated and logged.
 */
#include "shared/bus/job-waits.h"

#include "basic/collections/hash-containers.h"
#include "basic/log/log.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/units/unit-names.h"
#include "shared/bus/bus-locators.h"
#include "shared/bus/bus-turn.h"

#include <utility>

// The handlers get a bare pointer to this object, so it must stay at its address while the slots
// exist. Members are destroyed in reverse order: the slots go first, then the data that the
// handlers use, and the reference to the connection last.
struct BusWaitForJobs {
    Owned<cv_bus, cv_bus_unref> bus;
    OwnedSet jobs;      // object paths
    OwnedStrings ended; // of each job that has ended since the last look, its unit and its result
    int lost = 0;       // the error that kept us from noting these
    OwnedSlot slot_job_removed, slot_disconnected;
};

static int note_disconnected(cv_bus_message *m, void *, cv_bus_error *) {
    log_error("Warning! D-Bus connection terminated.");
    // No JobRemoved can arrive any more, so the set would not become empty. Closing the connection
    // lets the loop in bus_wait_for_jobs() end through an error of bus_process_next() instead.
    cv_bus_close(cv_bus_message_get_bus(m));
    return 0;
}

static int note_job_removed(cv_bus_message *m, void *userdata, cv_bus_error *) {
    auto *d = static_cast<BusWaitForJobs *>(userdata);
    uint32_t id;
    const char *path, *unit, *result;
    const int r = cv_bus_message_read(m, "uoss", &id, &path, &unit, &result);
    // A message that can't be read is logged and dropped; the set stays as it was and the wait
    // goes on.
    if (r < 0) {
        log_error_errno(r, "Failed to parse bus message: %m");
        return 0;
    }
    // The set hands back its own copy of the path, which is freed on return. NULL means a job that
    // nobody here waits for. The path is gone from the set even when the unit or the result turns
    // out to be empty, so such a job no longer holds up the wait.
    const OwnedString awaited(set_remove<char>(d->jobs.get(), path));
    if (!awaited || is_empty(unit) || is_empty(result))
        return 0;
    const char *const job[] = {unit, result, nullptr};
    // Unit and result must both be added even if the list already has equal strings, such as a
    // second "done": evaluate_ended() reads it in pairs, and one string left out would shift all
    // that follow. The job has already left the set, so an error is kept for evaluate_ended() to
    // return.
    if (const int error = strv_extend_strv(InOut(d->ended), job, false); error < 0)
        d->lost = error;
    return 0;
}

int bus_wait_for_jobs_new(cv_bus *bus, BusWaitForJobs **ret) {
    check(bus);
    check(ret);
    // Owns the half-made object, so that an early return on an error frees it together with any
    // slot it has. The caller's pointer is set at the very end.
    OwnedJobWaits d(TRY_NEW(make_object<BusWaitForJobs>()));
    d->bus.reset(cv_bus_ref(bus));
    // The manager has no name where it talks to us directly.
    TRY(cv_bus_match_signal_async(
        bus, Out(d->slot_job_removed), cv_bus_is_bus_client(bus) > 0 ? bus_corvane_mgr->destination : nullptr,
        bus_corvane_mgr->path, bus_corvane_mgr->interface, "JobRemoved", note_job_removed, nullptr, d.get()));
    // This signal is made by the local end of the connection, not sent by the manager, hence the
    // sender and interface of its own.
    TRY(cv_bus_match_signal_async(bus, Out(d->slot_disconnected), "org.freedesktop.DBus.Local", nullptr,
                                  "org.freedesktop.DBus.Local", "Disconnected", note_disconnected, nullptr,
                                  d.get()));
    *ret = d.release();
    return 0;
}

BusWaitForJobs *bus_wait_for_jobs_free(BusWaitForJobs *d) { return destroy_object(d); }

int bus_wait_for_jobs_add(BusWaitForJobs *d, const char *path) {
    check(d);
    check(path);
    // The set holds a path once, however often it is added. A job may already be over at this
    // point, as long as its signal hasn't been handled yet.
    return set_put_strdup(InOut(d->jobs), path);
}

// ---- How a job ended ----

static OwnedString service_result(cv_bus *bus, const char *name) {
    OwnedString result;
    const OwnedString path(unit_dbus_path_from_name(name));
    // A path that couldn't be allocated becomes an error code too, so both kinds of failure end in
    // the same debug message.
    const int r = !path ? -ENOMEM
                        : cv_bus_get_property_string(bus, bus_corvane_mgr->destination, path.get(),
                                                     "org.freedesktop.corvane1.Service", "Result", nullptr,
                                                     Out(result));
    if (r < 0)
        log_debug_errno(r, "Failed to get Result property of unit %s: %m", name);
    return result;
}

// The text continues "Job for NAME failed because ", so a new row must read on from there. A
// result without a row gives NULL, and the sentence then ends after "failed".
static const char *explain_service_result(const char *result) {
    static constexpr struct {
        const char *result, *explanation;
    } explanations[] = {
        {"resources", "of unavailable resources or another system error"},
        {"protocol", "the service did not take the steps required by its unit configuration"},
        {"timeout", "a timeout was exceeded"},
        {"exit-code", "the control process exited with error code"},
        {"signal", "a fatal signal was delivered to the control process"},
        {"core-dump", "a fatal signal was delivered causing the control process to dump core"},
        {"watchdog", "the service failed to send watchdog ping"},
        {"start-limit", "start of the service was attempted too often"}, // older managers say so
        {"start-limit-hit", "start of the service was attempted too often"},
    };
    for (const auto &known : explanations)
        if (streq(known.result, result))
            return known.explanation;
    return nullptr;
}

static void log_failed_service(cv_bus *bus, const char *name, const char *const *extra_args) {
    const OwnedString result = service_result(bus, name);
    const OwnedString quoted(shell_maybe_quote(name, ShellEscapeFlags{}));
    // The name is quoted because the user is to paste it into a shell. Without memory for that, a
    // placeholder keeps the advice readable.
    const char *unit = quoted ? quoted.get() : "<service>";
    OwnedString arguments;
    if (!strv_is_empty(extra_args))
        arguments = strv_join(extra_args, " ");
    // The blank belongs to the arguments, so that there is no double space without them:
    // {"--user"} gives "corvanectl --user status a.service", an empty list gives "corvanectl
    // status a.service".
    const char *blank = strv_is_empty(extra_args) ? "" : " ", *more = strv_is_empty(extra_args) ? ""
                                                                      : arguments ? arguments.get()
                                                                                  : "<args>";

    const char *explanation = explain_service_result(result.get());
    log_error("Job for %s failed%s%s.\n"
              "See \"corvanectl%s%s status %s\" and \"kestrinctl%s%s -xeu %s\" for details.\n",
              name, explanation ? " because " : "", or_empty(explanation), blank, more, unit, blank, more,
              unit);
    if (streq_any(result.get(), "start-limit", "start-limit-hit"))
        log_info("To force a start use \"corvanectl%s%s reset-failed %s\"\n"
                 "followed by \"corvanectl%s%s start %s\" again.",
                 blank, more, unit, blank, more, unit);
}

static int evaluate_result(cv_bus *bus, const char *name, const char *result, bool quiet,
                           const char *const *extra_args) {
    static constexpr struct {
        const char *result;
        int error;
        const char *before, *after; // the unit's name stands between them
    } failures[] = {
        {"canceled", ECANCELED, "Job for ", " canceled."},
        {"timeout", ETIME, "Job for ", " timed out."},
        {"dependency", EIO, "A dependency job for ", " failed. See 'kestrinctl -xe' for details."},
        {"invalid", ENOEXEC, "", " is not active, cannot reload."},
        {"assert", EPROTO, "Assertion failed on job for ", "."},
        {"unsupported", EOPNOTSUPP, "Operation on or unit type of ", " not supported on this system."},
        {"collected", ECANCELED, "Queued job for ", " was garbage collected."},
        {"once", ESTALE, "Unit ", " was started already once and can't be started again."},
    };
    // A skipped job counts as a success.
    if (streq_any(result, "done", "skipped"))
        return 0;
    // These results carry their whole explanation. "timeout" for a.service logs "Job for a.service
    // timed out." and returns -ETIME. "canceled" and "collected" share a code, so a caller can't
    // tell them apart by it.
    for (const auto &failure : failures)
        if (streq(failure.result, result)) {
            if (!quiet)
                log_error("%s%s%s", failure.before, name, failure.after);
            return -failure.error;
        }
    // Just "failed" and results without a row get this far. Services get the longer message, since
    // the property that explains a failure belongs to their interface.
    if (!quiet) {
        if (endswith(name, ".service"))
            log_failed_service(bus, name, extra_args);
        else
            log_error("Job failed. See \"kestrinctl -xe\" for details.");
    }
    if (streq(result, "failed"))
        return -EIO;
    return log_debug_errno(synthetic_errno(EIO),
                           "Unexpected job result, assuming server side newer than us: %s", result);
}

// Of the jobs that have ended since the last look: 0, or the first failure.
static int evaluate_ended(BusWaitForJobs *d, bool quiet, const char *const *extra_args) {
    // Takes the list away from the waiter, so that no job is evaluated twice and the handler
    // starts a new list.
    const OwnedStrings ended(d->ended.release());
    // An error in noting a job comes before the results of the jobs, and it is reported once.
    int result = std::exchange(d->lost, 0);
    for (char **job = ended.get(); job && *job; job += 2) {
        const int r = evaluate_result(d->bus.get(), job[0], job[1], quiet, extra_args);
        log_debug_errno(r, "Got result %s/%m for job %s", job[1], job[0]);
        if (result == 0)
            result = r;
    }
    return result;
}

int bus_wait_for_jobs(BusWaitForJobs *d, bool quiet, const char *const *extra_args) {
    check(d);
    int result = evaluate_ended(d, quiet, extra_args); // some may have ended while others used the connection
    while (!set_isempty(d->jobs.get())) {
        int r = bus_process_next(d->bus.get());
        // An error of the connection ends the wait at once and replaces any job's failure found so
        // far; jobs that haven't ended stay in the set.
        if (r < 0)
            return log_error_errno(r, "Failed to wait for response: %m");
        r = evaluate_ended(d, quiet, extra_args);
        if (result == 0)
            result = r;
    }
    return result;
}

int bus_wait_for_jobs_one(BusWaitForJobs *d, const char *path, bool quiet, const char *const *extra_args) {
    check(d);
    if (bus_wait_for_jobs_add(d, path) < 0)
        return log_oom();
    // Waits for everything in the set, so also for jobs that were added earlier.
    return bus_wait_for_jobs(d, quiet, extra_args);
}
