/*
 * Checks the lines in which a unit's state is kept, and the dump made for people. The read helper
 * feeds text to the reader from memory, and written collects what the writer or the dump prints.
 * One test mixes bad lines with good ones, and another writes the state of a and reads it into b.
 * The rest cover passing over a unit's lines and what the dump shows or leaves out.
 */
#include "core/units/unit-state-lines.h"
#include "tests/support/written-text.h"

#include "core/bus/bus-connections.h"
#include "core/control-groups/socket-programs.h"
#include "core/manager/generators.h"
#include "core/units/unit-dump.h"
#include "core/units/unit-execution.h"
#include "core/units/unit-loading.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/collections/descriptor-set.h"
#include "tests/core/jobs/jobs-by-hand.h"

using testing::HasSubstr;
using testing::Not;

struct UnitStateLines : JobsByHand {
    UnitStateLines() {
        // 0 is a real id, that of root, so having none must be set explicitly.
        for (Unit *u : {a, b}) {
            u->ref_uid = UID_NONE;
            u->ref_gid = UID_NONE;
        }
    }
    ~UnitStateLines() override {
        manager_free_unit_name_maps(m);
        hashmap_free(m->units_by_invocation_id);
    }
    static constexpr uint32_t UID_NONE = UINT32_MAX;

    static int read(Unit *u, const std::string &lines) {
        // The stream reads straight from the string's memory. Mode "r" never writes to it, which
        // is why the const can be cast away.
        FILE *f = fmemopen(const_cast<char *>(lines.data()), lines.size(), "r");
        // The temporary descriptor set lives until the end of this statement and so outlasts the
        // call.
        const int r = unit_deserialize_state(u, f, OwnedFDSet(fdset_new()).get());
        fclose(f);
        return r;
    }
};

TEST_F(UnitStateLines, BadValuesLeaveTheFieldsAsTheyWere) {
    // These start values differ from false and 0, so a field left alone can be told from one that
    // was reset.
    a->condition_result = a->transient = true;
    a->cpu_usage_last = a->io_accounting_last[CGROUP_IO_WRITE_BYTES] = 5;
    // A bad line is passed over and the reading goes on, so the result is still 0 and the good
    // lines take effect. 0x10 is read as 16, and of "bogus needs-restart" the known word is kept.
    ASSERT_EQ(read(a, "condition-result=perhaps\ntransient=no\ncpu-usage-last=many\ncpuacct-usage-base=123\n"
                      "io-accounting-write-bytes-last=-\nio-accounting-write-bytes-base=0x10\n"
                      "freezer-state=melting\nmarkers=bogus needs-restart\nref-uid=65535\ninvocation-id=1\n"
                      "job=5\nfrobnicate=1\ncgroup-enabled-mask=cpu memory\n\ntransient=yes\n"),
              0);
    EXPECT_TRUE(a->condition_result);
    EXPECT_FALSE(a->transient); // and what follows the empty line is another unit's
    EXPECT_EQ(a->cpu_usage_last, 5u);
    EXPECT_EQ(a->cpu_usage_base, 123u);
    EXPECT_EQ(a->io_accounting_last[CGROUP_IO_WRITE_BYTES], 5u);
    EXPECT_EQ(a->io_accounting_base[CGROUP_IO_WRITE_BYTES], 16u);
    EXPECT_EQ(a->freezer_state, FREEZER_RUNNING);
    EXPECT_EQ(a->markers, 1u << UNIT_MARKER_NEEDS_RESTART);
    // 65535 is -1 cut to 16 bits and does not count as a user id.
    EXPECT_EQ(a->ref_uid, UID_NONE);
    EXPECT_TRUE(cv_id128_is_null(a->invocation_id));
    EXPECT_EQ(a->job, nullptr);
    EXPECT_EQ(a->cgroup_enabled_mask, CGROUP_MASK_CPU | CGROUP_MASK_MEMORY);
    EXPECT_TRUE(dual_timestamp_is_set(&a->state_change_timestamp)); // since now, as nothing is known
}

TEST_F(UnitStateLines, WhatIsWrittenComesBack) {
    a->state_change_timestamp = {111, 222};
    a->assert_timestamp = {333, 444};
    a->assert_result = a->exported_log_level_max = true;
    a->markers = 3;
    a->freezer_state = FREEZER_FROZEN;
    // UINT64_MAX stands for no value and gets no line, while one less, as set below, is a real
    // value that must come back exactly.
    a->cpu_usage_last = UINT64_MAX;
    a->io_accounting_base[CGROUP_IO_READ_OPERATIONS] = UINT64_MAX - 1;
    a->oom_kill_last = 7;
    a->cgroup_realized_mask = CGROUP_MASK_PIDS;
    a->invocation_id = CV_ID128("b61fdac612e94b9182285b998843061f");
    Job job = {.unit = a, .id = 8, .type = JOB_START, .held_by_private_bus = true};
    a->job = &job;

    // With true as the last argument the job is left out; with false, as further down, it follows
    // as a block of its own.
    const std::string text =
        written([&](FILE *f) { EXPECT_EQ(unit_serialize_state(a, f, nullptr, true), 0); });
    EXPECT_THAT(text, testing::StartsWith("a.target\nstate="));
    EXPECT_THAT(text, HasSubstr("\nmarkers=needs-reload needs-restart\n"));
    for (const char *absent : {"condition-", "cpu-usage-last", "managed-oom", "ref-uid", "\njob"})
        EXPECT_THAT(text, Not(HasSubstr(absent)));
    EXPECT_THAT(written([&](FILE *f) { (void) unit_serialize_state(a, f, nullptr, false); }),
                testing::ContainsRegex("\njob\njob-id=8\n(.+\n)*job-held-by-private-bus=yes\n"));
    // The job lives on this test's stack, so a must let go of it before the test ends.
    a->job = nullptr;

    // The first line is the name a.target. Cutting it off lets the remaining lines be read into b.
    ASSERT_EQ(read(b, text.substr(text.find('\n') + 1)), 0);
    EXPECT_EQ(b->state_change_timestamp.monotonic, 222u);
    EXPECT_EQ(b->assert_timestamp.realtime, 333u);
    EXPECT_TRUE(b->assert_result && b->exported_log_level_max);
    EXPECT_EQ(b->markers, 3u);
    EXPECT_EQ(b->freezer_state, FREEZER_FROZEN);
    EXPECT_EQ(b->io_accounting_base[CGROUP_IO_READ_OPERATIONS], UINT64_MAX - 1);
    EXPECT_EQ(b->oom_kill_last, 7u);
    EXPECT_EQ(b->cgroup_realized_mask, CGROUP_MASK_PIDS);
    EXPECT_STREQ(b->invocation_id_string, "b61fdac612e94b9182285b998843061f");
}

TEST_F(UnitStateLines, ABlockCanBePassedOver) {
    char lines[] = "a=1\njob\njob-id=1\n\njob\njob-id=2\n\n\nb=2\n";
    FILE *f = fmemopen(lines, strlen(lines), "r");
    // The empty line after job-id=1 ends just that job, and so does the next one for job 2. The
    // third ends the unit, which gives 1. The second call then finds b=2 and the end of the file
    // without an empty line, which gives 0.
    EXPECT_EQ(unit_deserialize_state_skip(f), 1);
    EXPECT_EQ(unit_deserialize_state_skip(f), 0);
    fclose(f);
}

TEST_F(UnitStateLines, TheDumpTellsWhyEdgesExist) {
    ASSERT_GE(unit_add_dependency_impl(a, UNIT_WANTS, b, UNIT_DEPENDENCY_FILE | UNIT_DEPENDENCY_DEFAULT), 0);
    // -1 and USEC_INFINITY mean that nothing is set, so they get no line below, while the 3 gets
    // one.
    a->failure_action_exit_status = -1;
    a->success_action_exit_status = 3;
    a->job_timeout = USEC_INFINITY;
    const std::string text = written([&](FILE *f) { unit_dump(a, f, nullptr); });
    EXPECT_THAT(text, testing::StartsWith("-> Unit a.target:\n\tDescription: a.target\n\tInstance: n/a\n"));
    EXPECT_THAT(text, HasSubstr("\n\tWants: b.target (origin-file origin-default)\n"));
    EXPECT_THAT(text, HasSubstr("\n\tSuccess Action Exit Status: 3\n"));
    EXPECT_THAT(text, HasSubstr("\n\tTarget State: dead\n"));
    for (const char *absent : {"Markers", "Slice", "CGroup", "Failure Action", "Job Timeout", "Load Error"})
        EXPECT_THAT(text, Not(HasSubstr(absent)));

    // The markers and the load error that were absent above now have lines, and the prefix given
    // by the caller stands before the tabs.
    a->load_state = UNIT_ERROR;
    a->load_error = -ENOENT;
    a->markers = 3;
    const std::string broken = written([&](FILE *f) { unit_dump(a, f, "> "); });
    EXPECT_THAT(broken, HasSubstr("\n> \tMarkers: needs-reload needs-restart\n"));
    EXPECT_THAT(broken, HasSubstr("\n> \tLoad Error Code: No such file or directory\n"));
}
