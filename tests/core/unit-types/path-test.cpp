/*
 * Checks that a path unit notices changes to its files in two awkward moments: when news of other
 * files arrives together with them, and when the change falls between saving the state and
 * restoring it.
 */
#include "core/unit-types/path.h"

#include "core/units/unit-state-lines.h"
#include "shared/collections/descriptor-set.h"
#include "tests/core/support/test-manager.h"
#include "tests/support/written-text.h"

struct Paths : TestManager {};

// News of the directory in which two of them are still to come arrive together with the change.
TEST_F(Paths, MissNoChangeForNewsOfOtherFiles) {
    add_file("a.service", "[Unit]\nDefaultDependencies=no\n[Service]\nExecStart=/bin/true\n");
    std::string text = "[Path]\n";
    for (const char *name : {"first", "log", "last"})
        text += "PathModified=" + folder.path(name) + "\n";
    folder.file("log", "");
    Path *p = as<Path>(load("a.path", text));
    ASSERT_EQ(UNIT_VTABLE(&p->meta)->start(&p->meta), 1);
    // Both files are written before the event loop runs, so the unit finds the two pieces of news
    // waiting at once.
    folder.file("other", "");
    folder.file("log", "more");
    // Stops as soon as the unit has reacted; turn() would go on with the events that follow. The
    // bound of 20 rounds ends the test if the change is missed.
    for (int i = 0; i < 20 && p->state == PATH_WAITING; i++)
        cv_event_run(m->event, 0);
    EXPECT_EQ(p->state, PATH_RUNNING);
}

// Upgrades write new settings, and then reload the manager.
TEST_F(Paths, MissNoChangeDuringAReload) {
    folder.file("settings", "");
    // One round without a change, one with a change to a file that exists, and one with a file
    // that appears. "new" comes last, because the file stays in the folder.
    for (const char *changed : {"", "settings", "new"}) {
        const std::string name = std::string("a") + changed;
        add_file(name + ".target", "[Unit]\nDefaultDependencies=no\n");
        const std::string text = "[Path]\nUnit=" + name + ".target\nPathChanged=" + folder.path("settings") +
                                 "\nPathChanged=" + folder.path("new") + "\n";
        // Two units with the same settings play the same unit before and after the reload.
        Path *p = as<Path>(load(name + "-1.path", text)), *next = as<Path>(load(name + "-2.path", text));
        ASSERT_EQ(UNIT_VTABLE(&p->meta)->start(&p->meta), 1);
        const OwnedFDSet fds(fdset_new());
        std::string lines =
            written([&](FILE *to) { (void) unit_serialize_state(&p->meta, to, fds.get(), false); });
        // Ends the old watches before the file changes. From here on the saved lines are all that
        // can tell the new unit what the files were like.
        path_free_specs(p);
        if (*changed)
            folder.file(changed, "more");
        FILE *f = fmemopen(lines.data(), lines.size(), "r");
        EXPECT_EQ(unit_deserialize_state(&next->meta, f, fds.get()), 0);
        fclose(f);
        EXPECT_EQ(UNIT_VTABLE(&next->meta)->coldplug(&next->meta), 0);
        turn();
        EXPECT_EQ(next->state, *changed ? PATH_RUNNING : PATH_WAITING) << changed;
    }
}
