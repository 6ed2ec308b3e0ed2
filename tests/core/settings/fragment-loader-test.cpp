/*
 * Writes unit files into a scratch folder, loads units from them with unit_load_fragment and
 * checks the return code, the load state and what reached the unit. The fixture makes that folder
 * the one search path of the manager, so a unit finds just what the test put there. The files must
 * exist before the load.
 */
#include "core/settings/fragment-loader.h"

#include "core/manager/manager-jobs.h"
#include "core/settings/setting-parsers.h"
#include "core/unit-types/service.h"
#include "tests/support/captured-output.h"
#include "tests/support/scratch-folder.h"

#include <gmock/gmock.h>
#include <string>

namespace {

Manager manager = {};

struct FragmentLoader : testing::Test {
    ScratchFolder folder;

    // The lookup paths take over the released list, and the destructor frees it together with
    // them.
    FragmentLoader() { manager.lookup_paths.search_path = strv_new(folder.path().c_str()).release(); }
    ~FragmentLoader() { lookup_paths_free(&manager.lookup_paths); }

    // Allocates room for a whole Service, because the tests later read the exec_context of the
    // same object through as<Service>.
    static Unit *make(const char *name) {
        Unit *u = nullptr;
        EXPECT_EQ(unit_new_for_name(&manager, sizeof(Service), name, &u), 0);
        return u;
    }
};

TEST_F(FragmentLoader, ReadsTheFileAndItsState) {
    folder.file("good.service",
                "[Unit]\nStopWhenUnneeded=yes\n[Service]\nUMask=0077\n[Socket]\nAccept=yes\n");
    folder.file("fatal.service", "[Service]\nDynamicUser=maybe\nUMask=0077\n");
    folder.file("odd.service", "[Service]\nPrivateTmp=maybe\nX-Own=1\nUMask=0077\n");
    folder.file("empty.service");
    folder.link("null.service", "/dev/null");
    const ScratchFolder elsewhere;
    ASSERT_EQ(mkfifo(elsewhere.path("fifo.service").c_str(), 0600), 0);
    folder.link("fifo.service", elsewhere.path("fifo.service"));
    // A fatal value ends the reading: UMask= after it is not applied, so the umask stays 0022, yet
    // the state is UNIT_LOADED. The bad value in odd.service is skipped and UMask= still counts.
    // An empty file masks a unit just as a link to /dev/null does. A missing file is no error and
    // leaves the unit a stub.
    const struct {
        const char *name;
        int result;
        UnitLoadState state;
        mode_t umask;
        const char *message;
    } cases[] = {
        {"good.service", 0, UNIT_LOADED, 0077, "Unknown section 'Socket'. Ignoring."},
        {"fatal.service", -ENOEXEC, UNIT_LOADED, 0022,
         "Unit configuration has fatal error, unit will not be started."},
        {"odd.service", 0, UNIT_LOADED, 0077, "Failed to parse boolean value, ignoring: maybe"},
        {"empty.service", 0, UNIT_MASKED, 0022, ""},
        {"null.service", 0, UNIT_MASKED, 0022, ""},
        {"fifo.service", -EBADFD, UNIT_STUB, 0022, "Failed to open"},
        {"missing.service", 0, UNIT_STUB, 0022, ""},
    };
    for (const auto &[name, result, state, umask, message] : cases) {
        Unit *u = make(name);
        EXPECT_THAT(errors_of([&] { EXPECT_EQ(unit_load_fragment(u), result) << name; }),
                    testing::HasSubstr(message));
        EXPECT_EQ(u->load_state, state) << name;
        EXPECT_EQ(as<Service>(u)->exec_context.umask, umask) << name;
        EXPECT_EQ(u->fragment_mtime > 0, state == UNIT_LOADED) << name;
    }
}

TEST_F(FragmentLoader, GivesAnInstanceTheNameOfItsFile) {
    folder.file("real@.service", "[Unit]\nStopWhenUnneeded=yes\n");
    folder.link("alias@.service", "real@.service");
    Unit *u = make("alias@x.service");
    EXPECT_EQ(unit_load_fragment(u), 0);
    EXPECT_STREQ(u->id, "real@x.service");
    EXPECT_TRUE(unit_has_name(u, "alias@x.service"));
    EXPECT_EQ(u->fragment_path, folder.path("real@.service"));
    EXPECT_TRUE(u->stop_when_unneeded);

    // Another instance of the same file would ask for the next one, and so on.
    EXPECT_EQ(unit_is_likely_recursive_template_dependency(u, "real@x-x.service", "real@%i-%i.service"), 1);
    // With the instance x this expands to the unit itself, so no longer name arises. The two lines
    // below differ in unit type or template and are no recursion through this file either.
    EXPECT_EQ(unit_is_likely_recursive_template_dependency(u, "real@x.service", "real@%i.service"), 0);
    EXPECT_EQ(unit_is_likely_recursive_template_dependency(u, "real@x-x.socket", "real@%i-%i.socket"), 0);
    EXPECT_EQ(unit_is_likely_recursive_template_dependency(u, "other@x-x.service", "other@%i-%i.service"), 0);
}

TEST_F(FragmentLoader, TakesNoFileForATransientUnit) {
    folder.file("t.service", "[Unit]\nStopWhenUnneeded=yes\n");
    Unit *u = make("t.service");
    // Has to be set before the load, which then reports success without reading t.service.
    u->transient = true;
    EXPECT_EQ(unit_load_fragment(u), 0);
    EXPECT_EQ(u->load_state, UNIT_LOADED);
    EXPECT_FALSE(u->stop_when_unneeded);
}

} // namespace
