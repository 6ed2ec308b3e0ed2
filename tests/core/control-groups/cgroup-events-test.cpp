/*
 * Takes a unit through freezing and thawing in real control groups. The test plays both sides: it
 * sets the underway state, writes the order into cgroup.freeze itself and waits for the answer in
 * cgroup.events. Calling the check before and after that shows that the state settles when the
 * kernel is done, not when the order is given.
 */
#include "core/control-groups/cgroup-events.h"

#include "core/control-groups/cgroup-accounting.h"
#include "tests/core/control-groups/scope-in-group.h"
#include "tests/support/own-groups.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/waiting.h"

#include <fstream>
#include <sys/stat.h>

TEST(GroupEvents, EndFreezingAndThawingWhenTheKernelIsDone) {
    run_in_own_groups([] {
        ScopeInGroup s;
        Unit *u = &s.meta;
        // The root group has no cgroup.freeze, so the probe needs a child. It must not be /a,
        // which the loop below expects to be missing.
        if (access((make_group("/init.scope") + "/cgroup.freeze").c_str(), F_OK) < 0)
            GTEST_SKIP() << "this kernel freezes no groups";
        for (const FreezerAction action : {FREEZER_FREEZE, FREEZER_THAW}) { // there is no such group yet
            EXPECT_LT(unit_cgroup_freezer_action(u, action), 0);
            EXPECT_EQ(u->freezer_state, FREEZER_RUNNING);
        }
        make_group("/a");
        const struct {
            FreezerState underway, done;
            const char *order, *answer;
        } steps[] = {{FREEZER_FREEZING, FREEZER_FROZEN, "1", "frozen 1"},
                     {FREEZER_THAWING, FREEZER_RUNNING, "0", "frozen 0"}};
        for (const auto &step : steps) {
            u->freezer_state = step.underway;
            // The kernel still reports the opposite here, for instance frozen 0 while freezing, so
            // the state must not move.
            unit_check_cgroup_events(u); // of something else
            EXPECT_EQ(u->freezer_state, step.underway) << step.answer;
            std::ofstream("/sys/fs/cgroup/a/cgroup.freeze") << step.order;
            ASSERT_TRUE(wait_until([&] {
                return text_of_file("/sys/fs/cgroup/a/cgroup.events").find(step.answer) != std::string::npos;
            }));
            unit_check_cgroup_events(u);
            EXPECT_EQ(u->freezer_state, step.done) << step.answer;
        }
    });
}
