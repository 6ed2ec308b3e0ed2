// Enabling and disabling units over the bus. All files lie in folders of the test's own, as a user's do.
#include "tests/core/bus/manager-calls.h"

#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::StartsWith;

struct ManagerUnitFiles : ManagerCalls {
    std::string units, config, runtime;

    // The manager already exists when the variables are set, so they bear on the lookups that its
    // calls make afterwards.
    ManagerUnitFiles() : ManagerCalls(RUNTIME_SCOPE_USER) {
        setenv("XDG_CONFIG_HOME", folder.folder("config").c_str(), 1);
        // The slash at the end matters, as the tests append file names directly.
        units = folder.path("units/");
        config = folder.path("config/corvane/user/");
        runtime = folder.path("run/corvane/user/");
        // Earlier folders win over later ones. That is why a link in the config folder can mask a
        // unit whose file lies in the units folder.
        setenv("CORVANE_UNIT_PATH", (config + ":" + runtime + ":" + units).c_str(), 1);
        add_file("a.service", "[Service]\nExecStart=/bin/true\n[Install]\nWantedBy=b.target\n");
        add_file("b.target", "[Unit]\nDescription=B\n");
    }
    // The text of one change in a reply: its kind, the path that changed and what the link points
    // to. A removal leaves the last part empty.
    std::string link(const std::string &path, const std::string &source) {
        return "('symlink' '" + path + "' '" + source + "')";
    }
    static std::string unlink(const std::string &path) { return "('unlink' '" + path + "' '')"; }
};

TEST_F(ManagerUnitFiles, AreEnabledAndDisabled) {
    const std::string wanted = config + "b.target.wants/a.service",
                      link_it = link(wanted, units + "a.service"),
                      for_now = runtime + "b.target.wants/a.service";
    EXPECT_EQ(call("GetUnitFileState", "s", "a.service"), "'disabled'");
    // The first of the two zeros asks for a lasting change rather than one for this run, so the
    // link goes to the config folder. The WantedBy line of a.service decides on b.target.wants.
    EXPECT_EQ(call("EnableUnitFiles", "asbb", 1, "a.service", 0, 0), "true [" + link_it + "]");
    EXPECT_EQ(news(), "UnitFilesChanged() ");
    // Apart from the signal, the call marks what the manager knows about unit files as outdated.
    EXPECT_TRUE(m->unit_file_state_outdated);
    EXPECT_EQ(call("GetUnitFileState", "s", "a.service"), "'enabled'");
    EXPECT_THAT(call("ListUnitFiles"), HasSubstr("('" + units + "a.service' 'enabled')"));
    // The first array filters by state and the second by name.
    EXPECT_EQ(call("ListUnitFilesByPatterns", "asas", 1, "enabled", 1, "a*"),
              "[('" + units + "a.service' 'enabled')]");

    // Nothing new is no news.
    EXPECT_EQ(call("EnableUnitFilesWithFlags", "ast", 1, "a.service", uint64_t(0)), "true []");
    EXPECT_EQ(call("GetUnitFileLinks", "sb", "a.service", 0), "['" + wanted + "']");
    EXPECT_EQ(call("GetUnitFileState", "s", "a.service"), "'enabled'");
    EXPECT_EQ(news(), "");

    // Two changes in order: the old link is removed, then the same one is made again.
    EXPECT_EQ(call("ReenableUnitFiles", "asbb", 1, "a.service", 0, 0),
              "true [" + unlink(wanted) + " " + link_it + "]");
    EXPECT_EQ(call("DisableUnitFiles", "asb", 1, "a.service", 0), "[" + unlink(wanted) + "]");
    // The flag 1 puts the link into the runtime folder, so it takes the same flag to remove it.
    // Afterwards the call with 0 finds nothing in the config folder and reports an empty list.
    EXPECT_EQ(call("EnableUnitFilesWithFlags", "ast", 1, "a.service", uint64_t(1)),
              "true [" + link(for_now, units + "a.service") + "]");
    EXPECT_EQ(call("DisableUnitFilesWithFlagsAndInstallInfo", "ast", 1, "a.service", uint64_t(1)),
              "true [" + unlink(for_now) + "]");
    EXPECT_EQ(call("DisableUnitFilesWithFlags", "ast", 1, "a.service", uint64_t(0)), "[]");

    // Flags that a method does not take are refused instead of being ignored.
    EXPECT_THAT(call("EnableUnitFilesWithFlags", "ast", 1, "a.service", uint64_t(8)),
                StartsWith("InvalidArgs: "));
    EXPECT_THAT(call("DisableUnitFilesWithFlags", "ast", 1, "a.service", uint64_t(2)),
                StartsWith("InvalidArgs: "));
}

TEST_F(ManagerUnitFiles, TellWhyTheyFail) {
    EXPECT_EQ(call("EnableUnitFiles", "asbb", 1, "none.service", 0, 0),
              "NoSuchUnit: Unit file none.service does not exist.");
    // Masking puts a link to /dev/null into the config folder, which is searched before the one
    // with the real file. Enabling therefore meets the mask, until unmasking removes the link.
    EXPECT_EQ(call("MaskUnitFiles", "asbb", 1, "b.target", 0, 0),
              "[" + link(config + "b.target", "/dev/null") + "]");
    EXPECT_EQ(call("EnableUnitFiles", "asbb", 1, "b.target", 0, 0),
              "UnitMasked: Unit file " + config + "b.target is masked.");
    EXPECT_EQ(call("UnmaskUnitFiles", "asb", 1, "b.target", 0), "[" + unlink(config + "b.target") + "]");

    // Lies outside the search path, so it takes the link to make the unit known by name.
    const std::string other = folder.file("elsewhere/c.service", "[Service]\nExecStart=/bin/true\n");
    EXPECT_EQ(call("LinkUnitFiles", "asbb", 1, other.c_str(), 0, 0),
              "[" + link(config + "c.service", other) + "]");
    // The link made just above is in the way, and with the last argument at 0 it is not replaced.
    EXPECT_EQ(call("MaskUnitFiles", "asbb", 1, "c.service", 0, 0),
              "UnitExists: File " + config + "c.service already exists and is a symlink to " + other + ".");
    EXPECT_THAT(call("AddDependencyUnitFiles", "asssbb", 1, "a.service", "b.target", "After", 0, 0),
                StartsWith("InvalidArgs: "));
    // The kind of dependency picks the folder: Requires leads to b.target.requires, whereas After
    // above has no such folder and is refused.
    EXPECT_EQ(call("AddDependencyUnitFiles", "asssbb", 1, "a.service", "b.target", "Requires", 0, 0),
              "[" + link(config + "b.target.requires/a.service", units + "a.service") + "]");
}

TEST_F(ManagerUnitFiles, FollowPresetsAndDefaults) {
    const std::string wanted = config + "b.target.wants/a.service", on = link(wanted, units + "a.service");
    EXPECT_EQ(call("PresetUnitFiles", "asbb", 1, "a.service", 0, 0), "true [" + on + "]");
    // The link from the preset survives this: nothing is reported here, and the next call still
    // finds it to remove.
    EXPECT_EQ(call("RevertUnitFiles", "as", 1, "a.service"), "[]");
    EXPECT_EQ(call("DisableUnitFiles", "asb", 1, "a.service", 0), "[" + unlink(wanted) + "]");
    // The preset would enable the unit, which this mode leaves undone, so there is no change.
    EXPECT_EQ(call("PresetUnitFilesWithMode", "assbb", 1, "a.service", "disable-only", 0, 0), "false []");
    EXPECT_THAT(call("PresetUnitFilesWithMode", "assbb", 1, "a.service", "maybe", 0, 0),
                StartsWith("InvalidArgs: "));
    // Covers the other units in the search path as well, so the expected link is looked for within
    // the reply.
    EXPECT_THAT(call("PresetAllUnitFiles", "sbb", "enable-only", 0, 0), HasSubstr(on));
    EXPECT_THAT(call("PresetAllUnitFiles", "sbb", "maybe", 0, 0), StartsWith("InvalidArgs: "));

    // The calls before have set the flag. Cleared here, it shows that changing the default target
    // does not set it.
    m->unit_file_state_outdated = false;
    EXPECT_EQ(call("SetDefaultTarget", "sb", "b.target", 0),
              "[" + link(config + "default.target", units + "b.target") + "]");
    EXPECT_FALSE(m->unit_file_state_outdated);
    EXPECT_EQ(call("GetDefaultTarget"), "'b.target'");
    // The alias itself is named, so the link default.target goes while b.target stays.
    EXPECT_EQ(call("DisableUnitFiles", "asb", 1, "default.target", 0),
              "[" + unlink(config + "default.target") + "]");
    EXPECT_THAT(call("MaskUnitFiles", "asbb", 1, "default.target", 0, 0), HasSubstr("/dev/null"));
    EXPECT_EQ(call("GetDefaultTarget"), "UnitMasked: Unit file is masked.");
}
