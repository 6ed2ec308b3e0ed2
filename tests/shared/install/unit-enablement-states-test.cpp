/*
 * Builds small unit trees out of files and symlinks and checks which enablement state comes back
 * for a name. Each test fills its UnitTree first and queries afterwards. Single answers pass
 * through state(), which folds result and error into one string, so that one table column can
 * expect either. The big table runs twice, with the tree as root_dir and, where chroot is
 * permitted, from inside it. The other tests cover how far aliases are followed, what a listing
 * contains and how install specifiers expand.
 */
#include "basic/collections/hash-containers.h"
#include "basic/units/unit-search-paths.h"
#include "shared/install/unit-enablement-internal.h"
#include "tests/shared/install/unit-tree.h"

namespace {

// A failed call turns into the name of its errno, so -ENOENT reads "ENOENT" and can stand in the
// same column as "enabled" or "masked".
std::string state(const char *root_dir, const std::string &name) {
    UnitFileState state = _UNIT_FILE_STATE_INVALID;
    const int r = unit_file_get_state(RUNTIME_SCOPE_SYSTEM, root_dir, name.c_str(), &state);
    return r < 0 ? strerrorname_np(-r) : unit_file_state_to_string(state);
}

TEST(UnitFileStates, EveryKindOfFileAndLink) {
    UnitTree tree;
    const std::string wanted = "WantedBy=boot.target";
    for (const char *name : {"enabled", "runtime", "elsewhere", "disabled", "alias-only", "named"})
        tree.install(std::string("usr/") + name + ".service", wanted);
    // The directory that holds the link decides the answer: one under etc gives "enabled", one
    // under run gives "enabled-runtime". A .requires directory counts just like .wants.
    tree.link("etc/boot.target.wants/enabled.service", "usr/enabled.service");
    tree.link("run/boot.target.requires/runtime.service", "usr/runtime.service");
    tree.link("usr/boot.target.wants/elsewhere.service", "../elsewhere.service"); // the vendor's own doing
    // No Alias= line of the unit asks for this name, so the unit itself is only "indirect". The
    // next unit lists its link in Alias= and therefore counts as enabled.
    tree.link("etc/other-name.service", "usr/alias-only.service");
    tree.install("usr/own-alias.service", "Alias=own-name.service");
    tree.link("etc/own-name.service", "usr/own-alias.service");

    // The file lies outside the search directories and is reached only through its link, which is
    // what separates "linked" from an ordinary unit.
    tree.root.file("opt/linked.service", "[Unit]\n");
    tree.link("etc/linked.service", "/opt/linked.service");
    tree.root.file("opt/run-linked.service", "[Unit]\n");
    tree.link("run/run-linked.service", "/opt/run-linked.service");

    tree.link("etc/masked.service", "/dev/null");
    // An empty file masks a unit just as a link to /dev/null does.
    tree.file("run/run-masked.service", "");
    tree.file("usr/static.service");
    tree.install("usr/also.service", "Also=disabled.service");
    tree.file("generator/generated.service");
    tree.file("transient/transient.service");

    // The template counts as enabled because the linked instance, tty1, is its DefaultInstance.
    // For other@ below no default is given, so a link for x leaves that template "indirect" while
    // other@x itself is enabled.
    tree.install("usr/getty@.service", wanted + "\nDefaultInstance=tty1");
    tree.link("etc/boot.target.wants/getty@tty1.service", "usr/getty@.service");
    tree.install("usr/vendor@.service", wanted);
    tree.link("usr/boot.target.wants/vendor@x.service", "../vendor@.service");
    tree.install("usr/other@.service", wanted);
    tree.link("etc/boot.target.wants/other@x.service", "usr/other@.service");

    tree.file("usr/dropin.service");
    // The unit file has no [Install] section of its own. The drop-in supplies it, which makes the
    // answer "disabled" where "static" would stand otherwise.
    tree.install("etc/dropin.service.d/install.conf", wanted);
    // A link whose target is gone gives ENOLINK, so it can be told apart from a name found
    // nowhere, which gives ENOENT.
    tree.link("etc/dangling.service", "usr/missing.service");
    tree.link("etc/loop-a.service", "etc/loop-b.service");
    tree.link("etc/loop-b.service", "etc/loop-a.service");
    tree.install("usr/bad.service", "Also=%Z.service");
    // The file inside makes folder.service a directory, hence EISDIR.
    tree.file("usr/folder.service/file");

    const struct {
        const char *name, *state;
    } cases[] = {
        {"enabled.service", "enabled"},
        {"runtime.service", "enabled-runtime"},
        {"elsewhere.service", "disabled"},
        {"disabled.service", "disabled"},
        {"own-alias.service", "enabled"},
        {"own-name.service", "alias"},
        {"alias-only.service", "indirect"},
        {"other-name.service", "alias"},
        {"linked.service", "linked"},
        {"run-linked.service", "linked-runtime"},
        {"masked.service", "masked"},
        {"run-masked.service", "masked-runtime"},
        {"static.service", "static"},
        {"also.service", "indirect"},
        {"generated.service", "generated"},
        {"transient.service", "transient"},
        {"getty@.service", "enabled"},
        {"getty@tty1.service", "enabled"},
        {"getty@tty2.service", "disabled"},
        {"vendor@x.service", "static"},
        {"other@x.service", "enabled"},
        {"other@.service", "indirect"}, // enabled for an instance that isn't its default
        {"dropin.service", "disabled"},
        {"missing.service", "ENOENT"},
        {"dangling.service", "ENOLINK"},
        {"loop-a.service", "ELOOP"},
        {"bad.service", "EBADSLT"},
        {"folder.service", "EISDIR"},
        {"not a unit", "EINVAL"},
    };
    // With a root_dir, absolute links such as /opt/linked.service have to be resolved below the
    // tree. Inside the chroot root_dir is null and the same links resolve as they stand, so both
    // runs must agree on every row.
    tree.both_ways([&](const char *root_dir) {
        for (const auto &[name, expected] : cases)
            EXPECT_EQ(state(root_dir, name), expected) << name << (root_dir ? "" : " inside");
    });
}

TEST(UnitFileStates, ChainsOfAliases) {
    UnitTree tree;
    // n0 lies in usr while its first alias n1 lies in etc and points to a plain "n0.service". No
    // such file exists beside the link, so the chain ends well only if the target is looked up by
    // name across the search directories.
    tree.file("usr/n0.service");
    for (int i = 1; i <= 65; i++)
        tree.link("etc/n" + std::to_string(i) + ".service", "n" + std::to_string(i - 1) + ".service");
    const std::string root = tree.root.path();
    // n64 is 64 links away from the real file and is still followed; one link more gives ELOOP.
    EXPECT_EQ(state(root.c_str(), "n64.service"), "alias");
    EXPECT_EQ(state(root.c_str(), "n65.service"), "ELOOP");

    // Without leave to follow the administrator's links, the first one ends the search.
    OwnedLookupPaths paths;
    ASSERT_EQ(lookup_paths_init(&paths, RUNTIME_SCOPE_SYSTEM, {}, root.c_str()), 0);
    // The answers are 1 for a unit that exists, 0 for one that doesn't, and a negative errno
    // otherwise. "missing" without a suffix is no valid unit name, hence -EINVAL rather than 0.
    EXPECT_EQ(unit_file_exists(RUNTIME_SCOPE_SYSTEM, &paths, "n0.service"), 1);
    EXPECT_EQ(unit_file_exists(RUNTIME_SCOPE_SYSTEM, &paths, "n1.service"), -ELOOP);
    EXPECT_EQ(unit_file_exists(RUNTIME_SCOPE_SYSTEM, &paths, "missing.service"), 0);
    EXPECT_EQ(unit_file_exists(RUNTIME_SCOPE_SYSTEM, &paths, "missing"), -EINVAL);
}

TEST(UnitFileStates, Lists) {
    UnitTree tree;
    // a.socket exists in both directories; the listing must show it once, with the path in etc,
    // which goes before usr.
    for (const char *name : {"usr/a.socket", "etc/a.socket", "usr/b.socket", "usr/c.socket", "usr/d.service"})
        tree.install(name, "WantedBy=sockets.target");
    tree.link("etc/sockets.target.wants/a.socket", "etc/a.socket");
    tree.link("etc/sockets.target.wants/b.socket", "usr/b.socket");
    tree.link("etc/e.socket", "usr/missing.socket");
    // Neither of these two may show up in a listing: README has no unit suffix, and the other name
    // begins with a dot.
    tree.file("usr/README");
    tree.file("usr/.hidden.socket");

    const auto list = [&](OwnedStrings states, OwnedStrings patterns) {
        const OwnedHashmap files(hashmap_new(&unit_file_list_hash_ops_free));
        EXPECT_EQ(unit_file_get_list(RUNTIME_SCOPE_SYSTEM, tree.root.path().c_str(), files.get(),
                                     states.get(), patterns.get()),
                  0);
        // A hashmap has no dependable order, so the lines are sorted here before they are
        // compared.
        std::set<std::string> lines;
        for (const auto &[name, file] : entries<const char, UnitFileList>(files)) {
            const std::string path = file->path;
            EXPECT_TRUE(path.ends_with(std::string("/") + name));
            // Skips the root and the slash after it, then keeps three characters:
            // "/etc/corvane/system/a.socket" below the root becomes "etc".
            lines.insert(path.substr(tree.root.path().size() + 1, 3) + " " + name + " " +
                         unit_file_state_to_string(file->state) + "\n");
        }
        std::string text;
        for (const std::string &line : lines)
            text += line;
        return text;
    };
    // Both filters must hold: c.socket fits the pattern but is disabled, and d.service fits
    // neither.
    EXPECT_EQ(list(strv_new("enabled"), strv_new("*.socket")),
              "etc a.socket enabled\nusr b.socket enabled\n");
    // Empty lists filter nothing. The dangling e.socket is then listed as "bad" instead of failing
    // the whole call.
    EXPECT_EQ(list({}, {}),
              "etc a.socket enabled\netc e.socket bad\nusr b.socket enabled\nusr c.socket disabled\n"
              "usr d.service disabled\n");
}

TEST(InstallNames, Specifiers) {
    // A name's own instance beats the default: a-b@x keeps x although "one" is offered. A bare
    // template takes the default, also within %n and %N; without one %i is empty and the @ stays.
    // %j is the part of the prefix after its last dash, so "a-b" gives "b" and "plain" gives
    // itself.
    const struct {
        const char *name, *default_instance, *format, *result;
    } cases[] = {{"a-b@x.service", "one", "%i %j %n %N %p", "x b a-b@x.service a-b@x a-b"},
                 {"a-b@.service", "one", "%i %j %n %N %p", "one b a-b@one.service a-b@one a-b"},
                 {"a-b@.service", nullptr, "%i|%j|%n|%N|%p", "|b|a-b@.service|a-b@|a-b"},
                 {"plain.service", nullptr, "%i|%j|%n|%N|%p|%%", "|plain|plain.service|plain|plain|%"},
                 {"plain.service", nullptr, "%u", "root"}};
    for (const auto &[name, default_instance, format, result] : cases) {
        InstallInfo info = {};
        // The info merely borrows these literals, so nothing may write to them or free them; text
        // is the only thing owned here.
        info.name = const_cast<char *>(name);
        info.default_instance = const_cast<char *>(default_instance);
        OwnedString text;
        ASSERT_EQ(install_name_printf(RUNTIME_SCOPE_SYSTEM, &info, format, Out(text)), 0) << format;
        EXPECT_STREQ(text.get(), result);
    }
}

} // namespace
