#include "core/unit-types/path.h"

#include "tests/core/support/test-manager.h"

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
    folder.file("other", "");
    folder.file("log", "more");
    for (int i = 0; i < 20 && p->state == PATH_WAITING; i++)
        cv_event_run(m->event, 0);
    EXPECT_EQ(p->state, PATH_RUNNING);
}
