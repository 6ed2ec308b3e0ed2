/*
 * Logs about a unit and reads each record back from a journal socket of its own, to check text,
 * priority and the fields by which messages are found. The daemon must listen before log_open, and
 * an empty /run keeps the real journal out of it. A table pairs each call with the record it must
 * give; after that the level limit of the service is tried.
 */
#include "core/units/unit-messages.h"

#include "basic/process/process-facts.h"
#include "tests/core/units/units-by-name.h"
#include "tests/support/isolated-case.h"
#include "tests/support/log-daemon.h"

#include <signal.h>

struct UnitMessages : UnitsByName {};

TEST_F(UnitMessages, CarryWhatTheLogIsSearchedFor) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        LogDaemon journal("/run/corvane/journal/socket");
        log_set_target(LOG_TARGET_JOURNAL);
        log_set_max_level(LOG_DEBUG);
        ASSERT_GE(log_open(), 0);
        Unit *u = make("a.service");
        strcpy(u->invocation_id_string, "0123");
        ExecContext *c = unit_get_exec_context(u);
        char field[] = "COLOR=red";
        iovec extra = {field, strlen(field)};
        // Only a pointer to the local variable, which therefore has to outlive the logging below.
        c->log_extra_fields = &extra;
        c->n_log_extra_fields = 1;

        // Priorities are syslog numbers, where lower is more urgent: 4 is a warning, 5 a notice, 6
        // info and 7 debug. A process killed by a signal gives 4, a failing exit code 5, and an
        // end that counts as success 7.
        const struct {
            void (*log)(Unit *u);
            const char *priority, *message;
        } cases[] = {
            {unit_log_success, "6", "a.service: Deactivated successfully."},
            {[](Unit *u) { unit_log_failure(u, "timeout"); }, "4",
             "a.service: Failed with result 'timeout'."},
            {[](Unit *u) { unit_log_skip(u, "condition"); }, "6", "a.service: Skipped due to 'condition'."},
            {[](Unit *u) { unit_log_process_exit(u, "Main process", "/a", false, CLD_KILLED, SIGTERM); }, "4",
             "a.service: Main process exited, code=killed, status=15/TERM"},
            {[](Unit *u) { unit_log_process_exit(u, "Control process", nullptr, true, CLD_EXITED, 0); }, "7",
             "a.service: Control process exited, code=exited, status=0/SUCCESS (success)"},
            {[](Unit *u) { unit_log_process_exit(u, "Main process", nullptr, false, CLD_EXITED, 1); }, "5",
             "a.service: Main process exited, code=exited, status=1/FAILURE"},
            {[](Unit *u) { log_unit_info(u, "Hello."); }, "6", "a.service: Hello."},
        };
        for (const auto &[log, priority, message] : cases) {
            log(u);
            const JournalRecord record(journal.receive());
            EXPECT_EQ(record["MESSAGE"], message);
            EXPECT_EQ(record["PRIORITY"], priority) << message;
            EXPECT_EQ(record["UNIT"] + record["INVOCATION_ID"] + record["COLOR"], "a.service0123red")
                << message;
        }

        // Info (6) is now beyond the limit of 4, so the next two calls send nothing, though the
        // second still hands back its error. The failure has priority 4 and passes. It must be the
        // next record received; one that slipped through would be read in its place.
        c->log_level_max = LOG_WARNING;
        unit_log_success(u);
        EXPECT_EQ(log_unit_info_errno(u, -EIO, "Nobody reads this."), -EIO);
        unit_log_failure(u, "signal");
        EXPECT_EQ(JournalRecord(journal.receive())["UNIT_RESULT"], "signal");
    });
}
