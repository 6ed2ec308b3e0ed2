/*
 * Checks the answers about a unit file's install state and preset. A unit keeps the answer it got,
 * so later changes on disk don't alter it, while a unit that asks for the first time must see the
 * files of that moment. The tests ask, change files or links, and ask again, either through the
 * same units or through new ones.
 */
#include "core/units/unit-file-facts.h"

#include "tests/core/support/test-manager.h"
#include "tests/core/units/units-by-name.h"
#include "tests/support/isolated-case.h"

#include <filesystem>
#include <fstream>

struct UnitFileFacts : UnitsByName {};

TEST_F(UnitFileFacts, AreLookedUpOnce) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/etc"}}, [&] {
        folder.file("real.service", "[Install]\nWantedBy=a.target\n");
        ASSERT_EQ(set_unit_path(folder.path().c_str()), 0);
        std::filesystem::create_directories("/etc/corvane/system-preset");
        std::ofstream("/etc/corvane/system-preset/1.preset") << "enable real.service\ndisable *\n";

        Unit *u = make("real.service"), *alias = make("alias.service");
        // Without a fragment path both questions fail, and the failure must not be kept: the same
        // unit gets real answers once the path is set.
        EXPECT_LT(unit_get_unit_file_state(u), 0);
        EXPECT_EQ(unit_get_unit_file_preset(u), -1);
        u->fragment_path = strdup(folder.path("real.service").c_str());
        alias->fragment_path = strdup(u->fragment_path);
        EXPECT_EQ(unit_get_unit_file_state(u), UNIT_FILE_DISABLED);
        // The preset goes by the file name in the fragment path, real.service, so "disable *" does
        // not hit the alias. The state goes by the unit's own name.
        EXPECT_EQ(unit_get_unit_file_preset(alias), PRESET_ENABLE);
        EXPECT_EQ(unit_get_unit_file_state(alias), UNIT_FILE_BAD); // no file of that name

        // Now each source of the answers is different, so a fresh lookup would show.
        std::filesystem::remove(u->fragment_path);
        std::filesystem::remove_all("/etc/corvane");
        folder.file("alias.service");
        EXPECT_EQ(unit_get_unit_file_state(u), UNIT_FILE_DISABLED);
        EXPECT_EQ(unit_get_unit_file_preset(alias), PRESET_ENABLE);
        EXPECT_EQ(unit_get_unit_file_state(alias), UNIT_FILE_BAD);

        Unit *folder_unit = make("folder.service");
        // The trailing slash leaves no file name to compare with the presets.
        folder_unit->fragment_path = strdup("/etc/folder/");
        EXPECT_EQ(unit_get_unit_file_preset(folder_unit), -EISDIR);
    });
}

// Others make links, too, while no unit is loaded.
TEST_F(UnitFileFacts, AreThoseOfTheMoment) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/etc"}}, [&] {
        const std::string etc = "/etc/corvane/system/";
        ASSERT_EQ(set_unit_path(etc.c_str()), 0);
        std::filesystem::create_directories(etc + "a.target.wants");
        const auto state_of = [&](const std::string &name) {
            Unit *u = make(name.c_str());
            u->fragment_path = strdup((etc + name).c_str());
            return unit_get_unit_file_state(u);
        };
        for (const char *name : {"first.service", "second.service"})
            std::ofstream(etc + name) << "[Install]\nWantedBy=a.target\n";
        EXPECT_EQ(state_of("first.service"), UNIT_FILE_DISABLED);
        // The link comes after the first lookup; links remembered from then would leave
        // second.service disabled.
        std::filesystem::create_symlink(etc + "second.service", etc + "a.target.wants/second.service");
        usleep(50'000);
        EXPECT_EQ(state_of("second.service"), UNIT_FILE_ENABLED);
    });
}

TEST(UnitFileFactsOfAll, KnowFilesThatCameAfterTheFirstQuestion) {
    ManagerInFolder in;
    // The second file comes after the first question, so a remembered list of files would miss
    // b.target. Without an [Install] section the state is static.
    for (const char *name : {"a.target", "b.target"})
        EXPECT_EQ(unit_get_unit_file_state(in.load(name, "[Unit]\nDescription=A\n")), UNIT_FILE_STATIC)
            << name;
}
