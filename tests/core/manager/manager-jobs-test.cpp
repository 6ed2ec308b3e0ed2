#include "core/manager/manager-jobs.h"

#include "core/unit-types/target.h"
#include "tests/core/support/test-manager.h"

struct ManagerJobs : TestManager {};

TEST_F(ManagerJobs, UnitsAreFoundByNameAndByFile) {
    const std::string path = folder.file("elsewhere/b.target", "[Unit]\nDescription=B\n");
    Unit *a = load("a.target", "[Unit]\nDescription=A\n");
    EXPECT_EQ(a->load_state, UNIT_LOADED);
    EXPECT_STREQ(unit_description(a), "A");
    EXPECT_EQ(load("a.target"), a);
    Unit *b = nullptr;
    ASSERT_EQ(manager_load_unit(m, nullptr, path.c_str(), nullptr, &b), 0);
    EXPECT_EQ(manager_get_unit(m, "b.target"), b);
}

TEST_F(ManagerJobs, BadNamesAreExplained) {
    struct {
        const char *name, *path, *message;
    } cases[] = {
        {"x@.service", nullptr, "Unit name x@.service is missing the instance name."},
        {"x", nullptr, "Unit name x is not valid."},
        {"a.target", "b/a.target", "Path b/a.target is not absolute."},
        {nullptr, "/b/a.target/", "Path '/b/a.target/' refers to directory, refusing."},
        {nullptr, "/", "Path '/' refers to directory, refusing."},
    };
    for (const auto &c : cases) {
        BusError error;
        Unit *u;
        EXPECT_EQ(manager_load_unit(m, c.name, c.path, &error, &u), -EINVAL) << c.message;
        EXPECT_STREQ(error.message, c.message);
    }
    EXPECT_EQ(hashmap_size(m->units), 0u);
}

TEST_F(ManagerJobs, AMissingFileMayComeLater) {
    Unit *u = load("late.target");
    EXPECT_EQ(u->load_state, UNIT_NOT_FOUND);
    EXPECT_FALSE(manager_unit_cache_should_retry_load(u));
    add_file("late.target", "[Unit]\nDescription=At last\n");
    EXPECT_EQ(load("late.target"), u);
    EXPECT_EQ(u->load_state, UNIT_LOADED);
}
