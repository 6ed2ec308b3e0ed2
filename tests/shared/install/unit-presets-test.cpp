/*
 * Checks how preset rules decide on a unit and what applying them does to the links in a tree. The
 * first two tests ask for single decisions, through action() or query_presets(); the later ones
 * apply the rules to all units or to named ones and compare the returned number, the noted changes
 * and the links left behind. A cache handed to a query keeps the rules it has read, so rule files
 * written afterwards count only once unit_file_presets_done() has emptied it.
 */
#include "shared/install/unit-presets.h"
#include "tests/shared/install/unit-tree.h"
#include "tests/support/captured-output.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

namespace {

// Without a cache the rules are read for this one query, which lets a test write rule files
// between calls. A negative answer is an errno and is returned by name.
std::string action(const UnitTree &tree, const char *name, UnitFilePresets *cache = nullptr) {
    const PresetAction action =
        unit_file_query_preset(RUNTIME_SCOPE_SYSTEM, tree.root.path().c_str(), name, cache);
    return action < 0 ? strerrorname_np(-action) : preset_action_past_tense_to_string(action);
}

TEST(Presets, RulesAndTheirOrder) {
    UnitTree tree;
    // With no rules at all a unit is to be enabled.
    EXPECT_EQ(action(tree, "any.service"), "enabled");
    // Comments, blank lines and indentation are passed over. The first rule that matches wins, so
    // "disable late-*" here beats the later "enable late-one.service".
    tree.file("preset/10-a.preset",
              "# comment\n; too\n\n  ignore odd.service \nenable early.service\ndisable late-*\n"
              "enable tty@.service a b c\\x2dd\ndisable two.service names.service\ndisable tty@*\n");
    // Files are ordered by their own names and not by directory: 10-a from usr comes before 20-b
    // from etc.
    tree.file("etc-preset/20-b.preset", "enable late-one.service\nenable back\\slash.service\ndisable *\n");
    tree.file("preset/30-hidden.preset", "enable x.service\n");
    tree.file("etc-preset/30-hidden.preset", "");
    const struct {
        const char *name, *action;
    } cases[] = {{"odd.service", "ignored"},       {"early.service", "enabled"},
                 {"late-one.service", "disabled"}, {"two.service", "disabled"},
                 {"x.service", "disabled"},        {"back\\slash.service", "enabled"},
                 {"tty@a.service", "disabled"}, // only the template names its instances
                 {"tty@.service", "enabled"},      {"not a unit", "EINVAL"}};
    for (const auto &[name, expected] : cases)
        EXPECT_EQ(action(tree, name), expected) << name;

    // The zeroed struct means that nothing has been read yet, so the first query fills it.
    UnitFilePresets presets = {};
    EXPECT_EQ(action(tree, "x.service", &presets), "disabled");
    tree.file("preset/00-new.preset", "enable x.service\n");
    EXPECT_EQ(action(tree, "x.service", &presets), "disabled"); // read once
    // Asked for instances, query_presets() returns those that the rule lists for the template. The
    // escaped dash in c\x2dd must come through unchanged.
    char **instances = nullptr;
    EXPECT_EQ(query_presets("tty@.service", &presets, &instances), PRESET_ENABLE);
    EXPECT_STREQ(strv_join(instances, " ").get(), "tty@a.service tty@b.service tty@c\\x2dd.service");
    // The list belongs to the caller. It is released before the variable is handed over again,
    // because the next query sets it to null.
    strv_free(instances);
    // When instances are asked for, one that the rule lists matches too: tty@b is enabled here,
    // although action() calls tty@a disabled. The name already is an instance, so no list comes
    // back. tty@c isn't listed, and "disable tty@*" takes it.
    EXPECT_EQ(query_presets("tty@b.service", &presets, &instances), PRESET_ENABLE);
    EXPECT_EQ(instances, nullptr);
    EXPECT_EQ(query_presets("tty@c.service", &presets, &instances), PRESET_DISABLE);
    unit_file_presets_done(&presets);
    // 00-new sorts before the other files, so its "enable x.service" is now the first match.
    EXPECT_EQ(action(tree, "x.service", &presets), "enabled"); // empty again, so the rules are read anew
    unit_file_presets_done(&presets);
}

TEST(Presets, LinesThatMakeNoSense) {
    UnitTree tree;
    // The second line gives an instance to a unit that is no template, and the third gives one
    // with a slash in it. Both are dropped whole, so a.service falls through to "disable a*" in
    // the fifth line.
    tree.file("preset/1.preset",
              "enable\nenable a.service b.service\nenable a@.service x/y\nenabled z\ndisable a*\n");
    std::string result;
    // The rules are parsed during the query, so the query itself has to run while messages are
    // being captured.
    const std::string errors = errors_of([&] { result = action(tree, "a.service"); });
    EXPECT_EQ(result, "disabled");
    for (const char *place : {"1.preset:1: Couldn't parse line 'enable'. Ignoring.", "1.preset:2: ",
                              "1.preset:3: ", "1.preset:4: Couldn't parse line 'enabled z'. Ignoring."})
        EXPECT_THAT(errors, testing::HasSubstr(place));
    // One message for each of the four bad lines, and none for the fifth.
    EXPECT_EQ(std::count(errors.begin(), errors.end(), '\n'), 4) << errors;
}

TEST(Presets, AppliedToAllUnits) {
    UnitTree tree;
    tree.file("preset/1.preset",
              "enable tty@.service one two\ndisable tty@*\nignore left.service\nenable on*\ndisable *\n");
    for (const char *name :
         {"on.service", "off.service", "left.service", "on-masked.service", "tty@.service"})
        tree.install(std::string("usr/") + name, "WantedBy=boot.target");
    tree.file("usr/boot.target");
    tree.install("usr/on-template@.service", "WantedBy=boot.target"); // which has no instance to link
    tree.link("etc/on-masked.service", "/dev/null");
    // The alias fits "enable on*", but the unit behind it is off.service, and that must still be
    // disabled under its own name.
    tree.link("usr/on-alias.service", "off.service");
    tree.root.file("opt/off-linked.service", "[Install]\nWantedBy=boot.target\n");
    tree.link("etc/off-linked.service", "/opt/off-linked.service");
    // Both units start out linked. The disabling run must take away the link of off.service and
    // leave that of left.service, which the rules ignore.
    for (const char *name : {"off.service", "left.service"})
        tree.link(std::string("etc/boot.target.wants/") + name, std::string("usr/") + name);

    const auto apply = [&](UnitFilePresetMode mode) {
        Changes changes;
        const int r = unit_file_preset_all(RUNTIME_SCOPE_SYSTEM, {}, tree.root.path().c_str(), mode,
                                           &changes.list, &changes.n);
        EXPECT_GE(r, 0) << strerrorname_np(-r);
        // The masked unit is noted as an error in each mode, yet the call as a whole succeeds.
        EXPECT_THAT(changes.text(tree), testing::HasSubstr("ERFKILL etc/on-masked.service"));
        return std::to_string(r) + ": " + tree.root.names("etc/corvane/system/boot.target.wants");
    };
    // Enabling only adds: off.service keeps its link although a rule disables it.
    EXPECT_EQ(apply(UNIT_FILE_PRESET_ENABLE_ONLY),
              "4: left.service off.service on.service tty@one.service tty@two.service");
    // The rule for the template names only one and two. Since that rule enables, an instance
    // linked by hand survives both later runs.
    tree.root.link("etc/corvane/system/boot.target.wants/tty@three.service",
                   "/usr/lib/corvane/system/tty@.service");
    EXPECT_EQ(apply(UNIT_FILE_PRESET_DISABLE_ONLY),
              "0: left.service on.service tty@one.service tty@three.service "
              "tty@two.service");
    // The unit file lies outside the search directories, so disabling it removes the very link
    // that made it known.
    EXPECT_FALSE(tree.has("etc/off-linked.service"));
    // The number is 4 again although those links already exist, so it doesn't count links newly
    // made.
    EXPECT_EQ(apply(UNIT_FILE_PRESET_FULL), "4: left.service on.service tty@one.service tty@three.service "
                                            "tty@two.service");
}

TEST(Presets, OneBadUnitLeavesTheOthersTheirs) {
    UnitTree tree;
    tree.link("etc/a-gone.service", "usr/gone.service");
    tree.install("usr/b@.service", "DefaultInstance=x/y\nWantedBy=boot.target");
    tree.file("usr/c.service", "[Install\n");
    // A blocking open of a pipe without a writer would hang, so reading the unit must end with
    // ENOTTY instead.
    ASSERT_EQ(mkfifo(tree.root.path("pipe").c_str(), 0600), 0);
    tree.link("etc/d.service", "/pipe");
    tree.install("usr/e.service", "WantedBy=boot.target");
    // The path leads through /dev/null as if that were a directory. The broken drop-in must not
    // keep e.service from being enabled.
    tree.link("etc/e.service.d/1.conf", "/dev/null/1.conf");
    // 300 characters are more than the 255 bytes that a file name may have on Linux.
    tree.link("etc/f.service", std::string(300, 'x'));
    tree.install("usr/z.service", "WantedBy=boot.target");
    tree.file("usr/boot.target");
    // The only rule file can't be read either, so no rule applies and the units fall under the
    // default, which is to enable.
    ASSERT_EQ(mkfifo(tree.root.path("usr/lib/corvane/system-preset/1.preset").c_str(), 0600), 0);
    Changes changes;
    EXPECT_EQ(unit_file_preset_all(RUNTIME_SCOPE_SYSTEM, {}, tree.root.path().c_str(), UNIT_FILE_PRESET_FULL,
                                   &changes.list, &changes.n),
              2);
    const std::string text = changes.text(tree);
    for (const char *change :
         {"ENOLINK a-gone.service\n", "EINVAL b@.service\n", "EBADMSG c.service\n", "ENOTTY d.service\n",
          "EINVAL f.service\n", "symlink etc/boot.target.wants/e.service < usr/e.service\n",
          "symlink etc/boot.target.wants/z.service < usr/z.service\n"})
        EXPECT_THAT(text, testing::HasSubstr(change));
    // Five errors and two new links, and nothing noted for the drop-in or the rule file.
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 7) << text;
}

TEST(Presets, AppliedToNamedUnits) {
    UnitTree tree;
    tree.file("preset/1.preset", "disable off.service\n");
    tree.install("usr/on.service", "WantedBy=boot.target");
    tree.install("usr/off.service", "WantedBy=boot.target");
    tree.file("usr/boot.target");
    tree.link("etc/boot.target.wants/off.service", "usr/off.service");
    const auto apply = [&](OwnedStrings names) {
        Changes changes;
        const int r = unit_file_preset(RUNTIME_SCOPE_SYSTEM, {}, tree.root.path().c_str(), names.get(),
                                       UNIT_FILE_PRESET_FULL, &changes.list, &changes.n);
        return (r < 0 ? strerrorname_np(-r) : std::to_string(r)) + "\n" + changes.text(tree);
    };
    // on.service comes before the missing name and still gets no link: the names are checked
    // before anything is changed.
    EXPECT_EQ(apply(strv_new("on.service", "missing.service", "off.service")),
              "ENOENT\nENOENT missing.service\n");
    // Links are removed before new ones are made, whatever the order of the names. The 1 stands
    // for on.service.
    EXPECT_EQ(apply(strv_new("on.service", "off.service")),
              "1\nunlink etc/boot.target.wants/off.service\nsymlink etc/boot.target.wants/on.service < "
              "usr/on.service\n");
}

} // namespace
