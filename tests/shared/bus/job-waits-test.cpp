/*
 * Checks what callers learn about a queued job once it ends. A peer on a private bus plays the
 * manager and sends JobRemoved before it replies to the Start call, so by the time a test knows
 * the job's path, its end has already been announced. The waiter must therefore exist before Start
 * is called, and must keep results that arrive while the connection is busy with something else.
 * The tests cover the error and text for each result, signals handled before the wait begins, and
 * a bus that goes away.
 */
#include "shared/bus/job-waits.h"

#include "fundamental/result.h"
#include "shared/bus/bus-locators.h"
#include "tests/support/bus-peer.h"
#include "tests/support/captured-output.h"
#include "tests/support/private-bus.h"

namespace {

// The id is 7 for whichever job is meant, so only the object path tells two of these signals
// apart.
int send_removed(cv_bus *bus, const char *job, const char *unit, const char *result) {
    return cv_bus_emit_signal(bus, bus_corvane_mgr->path, bus_corvane_mgr->interface, "JobRemoved", "uoss",
                              7u, job, unit, result);
}

// Jobs end as soon as they are queued: "Start" takes a unit and the result that its job will have.
int play_manager(cv_bus_message *m) {
    cv_bus *bus = cv_bus_message_get_bus(m);
    // A property request doesn't name the unit in its arguments, so the answer depends on the
    // object path. A path with "often" in it gets start-limit-hit, which leads to the longer
    // advice expected for "too often.service"; other units get a result that has no special text.
    if (cv_bus_message_is_method_call(m, nullptr, "Get"))
        return cv_bus_reply_method_return(
            m, "v", "s", strstr(cv_bus_message_get_path(m), "often") ? "start-limit-hit" : "unheard-of");
    const char *unit, *result;
    if (!cv_bus_message_is_method_call(m, bus_corvane_mgr->interface, "Start"))
        return 0;
    TRY(cv_bus_message_read(m, "ss", &unit, &result));
    // Another job's failure comes first. A waiter that didn't compare paths would report it even
    // for the cases that expect "done".
    TRY(send_removed(bus, "/job/other", "other.service", "failed"));
    // Sent ahead of the reply, so the client reads the signal while it still waits for Start to
    // return.
    TRY(send_removed(bus, "/job/1", unit, result));
    return cv_bus_reply_method_return(m, "o", "/job/1");
}

TEST(JobWaits, TellWhatBecameOfAJob) {
    const PrivateBus broker;
    if (!broker.runs())
        GTEST_SKIP() << "no message broker is installed";
    const BusPeer manager(broker.address(), {bus_corvane_mgr->destination}, play_manager);
    const OwnedBus bus = connect_to(broker.address());
    const char *user[] = {"--user", "--now", nullptr};
    const struct {
        const char *unit, *result;
        int error;
        const char *message;
        const char *const *arguments = nullptr;
    } cases[] = {
        {"a.service", "done", 0, ""},
        {"a.service", "skipped", 0, ""},
        {"a.mount", "canceled", -ECANCELED, "Job for a.mount canceled.\n"},
        {"a.mount", "timeout", -ETIME, "Job for a.mount timed out.\n"},
        {"a.mount", "invalid", -ENOEXEC, "a.mount is not active, cannot reload.\n"},
        {"a.mount", "once", -ESTALE, "Unit a.mount was started already once and can't be started again.\n"},
        {"a.mount", "failed", -EIO, "Job failed. See \"kestrinctl -xe\" for details.\n"},
        {"a.service", "failed", -EIO,
         "Job for a.service failed.\nSee \"corvanectl status a.service\" and \"kestrinctl -xeu a.service\" "
         "for details.\n"},
        {"too often.service", "failed", -EIO,
         "Job for too often.service failed because start of the service was attempted too often.\n"
         "See \"corvanectl --user --now status \"too often.service\"\" and \"kestrinctl --user --now -xeu "
         "\"too often.service\"\" for details.\n"
         "To force a start use \"corvanectl --user --now reset-failed \"too often.service\"\"\n"
         "followed by \"corvanectl --user --now start \"too often.service\"\" again.\n",
         user},
    };
    // Each case runs twice: quiet must silence the text but leave the error code as it is.
    for (const auto &[unit, result, error, message, arguments] : cases)
        for (const bool quiet : {false, true}) {
            // A new waiter for each run keeps earlier results out, and it has to be there before
            // Start, because the signal overtakes the reply.
            OwnedJobWaits jobs;
            ASSERT_EQ(bus_wait_for_jobs_new(bus.get(), Out(jobs)), 0);
            OwnedMessage reply;
            const char *job = "";
            ASSERT_GE(
                bus_call_method(bus.get(), bus_corvane_mgr, "Start", nullptr, Out(reply), "ss", unit, result),
                0);
            ASSERT_GT(cv_bus_message_read(reply.get(), "o", &job), 0);
            const std::string told = errors_of(
                [&] { EXPECT_EQ(bus_wait_for_jobs_one(jobs.get(), job, quiet, arguments), error); });
            EXPECT_EQ(told, quiet ? "" : message) << result;
        }
}

// As when somebody waits for a unit on the same connection first.
TEST(JobWaits, HearWhatOthersMadeTheConnectionRead) {
    const PrivateBus broker;
    if (!broker.runs())
        GTEST_SKIP() << "no message broker is installed";
    const BusPeer manager(broker.address(), {bus_corvane_mgr->destination}, play_manager);
    const OwnedBus bus = connect_to(broker.address());
    OwnedJobWaits jobs;
    ASSERT_EQ(bus_wait_for_jobs_new(bus.get(), Out(jobs)), 0);
    for (const char *result : {"timeout", "done"}) {
        // The same path is added in both rounds and must count as newly added each time, so the
        // first round's signal has to have taken it off the list.
        ASSERT_GT(bus_wait_for_jobs_add(jobs.get(), "/job/1"), 0);
        ASSERT_GE(
            bus_call_method(bus.get(), bus_corvane_mgr, "Start", nullptr, nullptr, "ss", "a.mount", result),
            0);
        // Handles the queued signals here, so nothing is left to read when bus_wait_for_jobs is
        // called below.
        while (cv_bus_process(bus.get(), nullptr) > 0)
            ;
    }
    // The "done" of the second round doesn't hide the earlier timeout. Reporting it also clears
    // it, so the next wait, with no jobs left, returns 0.
    EXPECT_EQ(bus_wait_for_jobs(jobs.get(), true, nullptr), -ETIME);
    EXPECT_EQ(bus_wait_for_jobs(jobs.get(), true, nullptr), 0);
}

TEST(JobWaits, EndWithTheConnection) {
    PrivateBus broker;
    if (!broker.runs())
        GTEST_SKIP() << "no message broker is installed";
    const OwnedBus bus = connect_to(broker.address());
    OwnedJobWaits jobs;
    ASSERT_EQ(bus_wait_for_jobs_new(bus.get(), Out(jobs)), 0);
    // Sends out whatever is still queued while the broker is there to take it.
    ASSERT_EQ(cv_bus_flush(bus.get()), 0);
    broker.stop();
    const std::string told =
        errors_of([&] { EXPECT_LT(bus_wait_for_jobs_one(jobs.get(), "/job/1", true, nullptr), 0); });
    // The warning is expected although quiet was true: quiet covers the results of jobs, not the
    // loss of the connection.
    EXPECT_NE(told.find("Warning! D-Bus connection terminated."), told.npos) << told;
}

} // namespace
