/*
 * Runs the operations that enable, disable, link, mask and revert units on a throwaway tree used
 * as root directory, and compares their outcome as text. A helper calls the operation, puts its
 * result on the first line and each recorded change on a line of its own; links() then shows what
 * is really on disk. Within a test the steps build on each other, so the links left by one call
 * are the starting point of the next. Child processes hold the cases that alter the process
 * itself, such as refused system calls or a changed root.
 */
#include "shared/install/unit-enablement.h"
#include "tests/shared/install/unit-tree.h"
#include "tests/support/captured-output.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/failing-calls.h"
#include "tests/support/isolated-case.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <sys/stat.h>

namespace {

constexpr RuntimeScope SYSTEM = RUNTIME_SCOPE_SYSTEM;

// The fixture turns results into strings, so that one comparison covers the return value, the
// changes and their order.
class UnitOperations : public testing::Test {
protected:
    // The result and the changes of an operation on some units.
    template <typename Operation>
    std::string run(Operation operation, std::initializer_list<const char *> names,
                    UnitFileFlags flags = {}) {
        Changes changes;
        // The temporary string list lives until the end of this statement, which is long enough
        // for the call.
        const int r = operation(SYSTEM, flags, root(), list(names).get(), &changes.list, &changes.n);
        return result(r) + "\n" + changes.text(tree);
    }
    // Reverting takes no flags, so it doesn't fit the signature that run() expects.
    std::string revert(std::initializer_list<const char *> names) {
        Changes changes;
        const int r = unit_file_revert(SYSTEM, root(), list(names).get(), &changes.list, &changes.n);
        return result(r) + "\n" + changes.text(tree);
    }
    // Errors appear by name, -EEXIST as EEXIST, and other results as numbers.
    static std::string result(int r) { return r < 0 ? strerrorname_np(-r) : std::to_string(r); }
    static OwnedStrings list(std::initializer_list<const char *> names) {
        // Starts as null and grows with each name. The returned object then takes over the vector
        // and its strings.
        char **vector = nullptr;
        for (const char *name : names)
            EXPECT_EQ(strv_extend(&vector, name), 0);
        return OwnedStrings(vector);
    }
    const char *root() const { return tree.root.path().c_str(); }
    // All links below the configuration directory, with their targets.
    std::string links(const std::string &directory = "etc") {
        // Directory iteration has no fixed order; the set sorts the lines so that they can be
        // compared.
        std::set<std::string> lines;
        const std::string top = tree.root.path(UnitTree::full_name(directory + "/"));
        // The iterator doesn't descend into linked folders by default. A link to a folder is
        // therefore listed itself, but not what is behind it.
        for (const auto &entry : std::filesystem::recursive_directory_iterator(top))
            if (entry.is_symlink())
                lines.insert(entry.path().string().substr(top.size()) + " > " +
                             std::filesystem::read_symlink(entry.path()).string() + "\n");
        std::string text;
        for (const std::string &line : lines)
            text += line;
        return text;
    }

    UnitTree tree;
};

// An image's folder can be a link with an absolute target. The host has a folder of that name, too.
TEST_F(UnitOperations, StayBelowTheRootDirectory) {
    const ScratchFolder host;
    host.file("a.service.d/10.conf", "[Unit]\n");
    tree.install("usr/a.service", "WantedBy=boot.target");
    // Removes the empty folder, so that a link can take its place.
    std::filesystem::remove(tree.root.path("etc/corvane/system"));
    // The same absolute path now exists twice, on the host and below the root; substr(1) drops the
    // leading slash to make it relative to the root. If an operation followed the link from the
    // host's root, it would work in the host's folder.
    tree.root.file(host.path("a.service.d/10.conf").substr(1));
    tree.root.link("etc/corvane/system", host.path());

    EXPECT_THAT(run(unit_file_enable, {"a.service"}), testing::StartsWith("1\n"));
    EXPECT_THAT(run(unit_file_mask, {"b.service"}), testing::StartsWith("0\n"));
    // The new links went into the folder below the root.
    EXPECT_EQ(tree.root.names(host.path().substr(1)), "a.service.d b.service boot.target.wants");
    // A relative and an absolute link to a unit in the search path both count as aliases. The link
    // to /opt leads out of the search path and counts as linked.
    tree.root.link(host.path("c.service").substr(1), "a.service");
    tree.root.link(host.path("d.service").substr(1), "/usr/lib/corvane/system/a.service");
    tree.root.file("opt/e.service", "[Install]\nWantedBy=boot.target\n");
    tree.root.link(host.path("e.service").substr(1), "/opt/e.service");
    for (const auto &[name, state] : {std::pair{"a.service", UNIT_FILE_ENABLED},
                                      {"b.service", UNIT_FILE_MASKED},
                                      {"c.service", UNIT_FILE_ALIAS},
                                      {"d.service", UNIT_FILE_ALIAS},
                                      {"e.service", UNIT_FILE_LINKED}}) {
        UnitFileState found;
        EXPECT_EQ(unit_file_get_state(SYSTEM, root(), name, &found), 0) << name;
        EXPECT_EQ(found, state) << name;
    }
    // The host's folder still has just what the test put there.
    EXPECT_EQ(host.names(), "a.service.d");
    // Equal links on the host are bait: disabling and unmasking the units below the root must
    // leave them alone.
    host.link("boot.target.wants/a.service", "/usr/lib/corvane/system/a.service");
    host.link("b.service", "/dev/null");
    EXPECT_THAT(run(unit_file_disable, {"a.service"}), testing::StartsWith("1\n"));
    EXPECT_THAT(run(unit_file_unmask, {"b.service"}), testing::StartsWith("0\n"));
    EXPECT_THAT(revert({"a.service"}), testing::StartsWith("0\n"));
    // Disabling and reverting a.service also took the aliases c and d along. The link e.service
    // belongs to another unit and stays.
    EXPECT_EQ(tree.root.names(host.path().substr(1)), "e.service");
    EXPECT_EQ(host.names(), "a.service.d b.service boot.target.wants");
}

TEST_F(UnitOperations, SkipDropInsThatHoldNothing) {
    tree.install("usr/a.service", "WantedBy=boot.target");
    tree.file("usr/boot.target");
    tree.file("usr/a.service.d/10-masked.conf");
    // Hides the file of the same name in usr, as etc comes first.
    tree.link("etc/a.service.d/10-masked.conf", "/dev/null");
    tree.link("etc/a.service.d/20-dangling.conf", "/nowhere");
    // Below the root the mask's target no longer exists, which must not turn the mask into an
    // error.
    std::filesystem::remove(tree.root.path("dev/null"));
    // Opening a FIFO for reading blocks until a writer comes, so enabling would hang here if it
    // didn't pass over what is no regular file.
    ASSERT_EQ(mkfifo(tree.root.path(UnitTree::full_name("usr/a.service.d/30.conf")).c_str(), 0600), 0);
    EXPECT_EQ(run(unit_file_enable, {"a.service"}),
              "1\nsymlink etc/boot.target.wants/a.service < usr/a.service\n");
}

TEST_F(UnitOperations, EnableAndDisable) {
    tree.file("usr/boot.target");
    // The alias a.service is the unit's own name and needs no link. The alias in boot.target.wants
    // is the same link that WantedBy asks for, so it is reported once.
    tree.install("usr/a.service",
                 "Alias=b.service a.service boot.target.wants/a.service\nWantedBy=boot.target\n"
                 "RequiredBy=other.target\nUpheldBy=boot.target\nAlso=also.socket missing.service");
    tree.install("usr/also.socket", "WantedBy=boot.target");
    const std::string all = "b.service > /usr/lib/corvane/system/a.service\n"
                            "boot.target.upholds/a.service > /usr/lib/corvane/system/a.service\n"
                            "boot.target.wants/a.service > /usr/lib/corvane/system/a.service\n"
                            "boot.target.wants/also.socket > /usr/lib/corvane/system/also.socket\n"
                            "other.target.requires/a.service > /usr/lib/corvane/system/a.service\n";
    // The 2 stands for the units with something to install, a.service and also.socket, not for the
    // number of links. Neither the missing target nor the missing auxiliary unit makes the call
    // fail; the link for other.target is made all the same.
    EXPECT_EQ(run(unit_file_enable, {"a.service"}),
              "2\n"
              "symlink etc/b.service < usr/a.service\n"
              "symlink etc/boot.target.wants/a.service < usr/a.service\n"
              "symlink etc/other.target.requires/a.service < usr/a.service\n"
              "destination not present other.target < usr/a.service\n"
              "symlink etc/boot.target.upholds/a.service < usr/a.service\n"
              "symlink etc/boot.target.wants/also.socket < usr/also.socket\n"
              "auxiliary unit failed missing.service\n");
    EXPECT_EQ(links(), all);
    // Again: the same result, and nothing that changes.
    EXPECT_EQ(
        run(unit_file_enable, {"a.service"}),
        "2\ndestination not present other.target < usr/a.service\nauxiliary unit failed missing.service\n");

    // Nor does anything go that couldn't come again, as on a full disk.
    run_in_child([&] {
        // The refusal is confined to the child, so the parent can still make links afterwards.
        refuse_calls({{SYS_symlinkat, ENOSPC}});
        // No unlink line comes before the error: whether links can be made is found out before the
        // old ones go.
        EXPECT_EQ(run(unit_file_reenable, {"a.service"}), "ENOSPC\nENOSPC /etc/corvane/system\n");
    });
    EXPECT_EQ(links(), all);
    // An alias stands for its unit, also when its own link goes meanwhile.
    EXPECT_THAT(run(unit_file_reenable, {"b.service"}), testing::StartsWith("2\nunlink"));
    EXPECT_EQ(links(), all);

    const std::string dry = run(unit_file_disable, {"a.service"}, UNIT_FILE_DRY_RUN);
    // One line for the result and five for the links, also.socket's among them because Also= is
    // followed when disabling, too.
    EXPECT_EQ(std::count(dry.begin(), dry.end(), '\n'), 6) << dry;
    EXPECT_EQ(links(), all);
    tree.link("etc/third.service", "b.service"); // leads to the unit by way of another link
    // A link to itself leads to no unit. It must neither stop the search for links nor be removed.
    tree.link("etc/circle.service", "circle.service");
    EXPECT_THAT(run(unit_file_disable, {"a.service"}), testing::StartsWith("1\nunlink etc/"));
    EXPECT_EQ(links(), "circle.service > circle.service\n");
    std::filesystem::remove(tree.root.path(UnitTree::full_name("etc/circle.service")));
    // A folder of dependencies goes with its last link.
    EXPECT_FALSE(tree.has("etc/boot.target.wants"));
    EXPECT_EQ(run(unit_file_disable, {"a.service"}), "1\n"); // nothing is left, but it can be enabled
    // Also after its file was deleted.
    run(unit_file_enable, {"a.service"});
    // Moves the file out of the search path. Its links can still be recognised by name, but its
    // Also= line can't be read any more.
    std::filesystem::rename(tree.root.path(UnitTree::full_name("usr/a.service")), tree.root.path("gone"));
    EXPECT_THAT(run(unit_file_disable, {"a.service"}), testing::StartsWith("1\nunlink etc/"));
    // So the link of also.socket stays behind.
    EXPECT_EQ(links(), "boot.target.wants/also.socket > /usr/lib/corvane/system/also.socket\n");
    // With neither a file nor a link left, the name is unknown.
    EXPECT_EQ(run(unit_file_disable, {"a.service"}), "ENOENT\nENOENT a.service\n");
    tree.file("usr/plain.service");
    // 0 means that the unit has nothing to install, in contrast to the 1 above for one that has.
    EXPECT_EQ(run(unit_file_disable, {"plain.service"}), "0\n");
    EXPECT_EQ(run(unit_file_enable, {"plain.service"}), "0\n");
}

// Process 1 follows such a link, and so does enabling.
TEST_F(UnitOperations, TheFolderOfDependenciesMayBeALink) {
    tree.file("usr/boot.target");
    tree.install("usr/a.service", "WantedBy=boot.target");
    tree.root.folder("data/wants");
    // Absolute again, and meant from the root: the links really land in the tree's data/wants.
    tree.link("etc/boot.target.wants", "/data/wants");
    // Leads back to the folder it is in. Reading the state must not go round in circles here, nor
    // fail on the next link, which leads to no folder at all.
    tree.link("etc/circle.target.wants", ".");
    tree.link("etc/nothing.target.wants", "/dev/null");
    const auto state = [this] {
        UnitFileState found;
        EXPECT_EQ(unit_file_get_state(SYSTEM, root(), "a.service", &found), 0);
        return found;
    };
    EXPECT_EQ(run(unit_file_enable, {"a.service"}),
              "1\nsymlink etc/boot.target.wants/a.service < usr/a.service\n");
    EXPECT_EQ(state(), UNIT_FILE_ENABLED);
    EXPECT_EQ(run(unit_file_disable, {"a.service"}), "1\nunlink etc/boot.target.wants/a.service\n");
    EXPECT_EQ(state(), UNIT_FILE_DISABLED);
    // The link is gone from the folder behind the link, while the folder itself remains.
    EXPECT_EQ(tree.root.names("data/wants"), "");
}

TEST_F(UnitOperations, Templates) {
    tree.file("usr/boot.target");
    tree.file("usr/boot@.target");
    tree.install("usr/tty@.service", "WantedBy=boot.target\nDefaultInstance=x\nAlias=alias@.service");
    tree.install("usr/bare@.service", "WantedBy=boot.target");
    tree.install("usr/fit@.service", "WantedBy=boot@.target");

    // A plain target can't want a template, so DefaultInstance fills in x there. The alias is a
    // template itself and needs no instance.
    EXPECT_EQ(run(unit_file_enable, {"tty@.service"}),
              "1\nsymlink etc/alias@.service < usr/tty@.service\n"
              "symlink etc/boot.target.wants/tty@x.service < usr/tty@.service\n");
    // A given instance replaces the default one and is carried over into the alias. The links
    // still lead to the template's file, as there is none for y.
    EXPECT_EQ(run(unit_file_enable, {"tty@y.service"}),
              "1\nsymlink etc/alias@y.service < usr/tty@.service\n"
              "symlink etc/boot.target.wants/tty@y.service < usr/tty@.service\n");
    EXPECT_EQ(run(unit_file_disable, {"tty@y.service"}), "1\nunlink etc/boot.target.wants/tty@y.service\n");
    // Nothing was enabled for z, so there are no unlink lines.
    EXPECT_EQ(run(unit_file_reenable, {"tty@z.service"}),
              "1\nsymlink etc/alias@z.service < usr/tty@.service\n"
              "symlink etc/boot.target.wants/tty@z.service < usr/tty@.service\n");
    // A mask of one instance is no sign of being enabled. Disabling the template clears the links
    // of its instances and aliases, but leaves this one.
    tree.link("etc/tty@m.service", "/dev/null");
    EXPECT_THAT(run(unit_file_disable, {"tty@.service"}), testing::StartsWith("1\n"));
    EXPECT_EQ(links(), "tty@m.service > /dev/null\n");

    // Without a default instance there is nothing to put into boot.target.wants, hence the error.
    EXPECT_EQ(run(unit_file_enable, {"bare@.service"}), "EIDRM\nEIDRM boot.target < bare@.service\n");
    // Here the target is a template as well, so the template can be linked without an instance.
    EXPECT_EQ(run(unit_file_enable, {"fit@.service"}),
              "1\nsymlink etc/boot@.target.wants/fit@.service < usr/fit@.service\n");
    // Enabling the template would start from instance x, which is masked, so the mask wins over
    // the link that could be made.
    tree.link("etc/tty@x.service", "/dev/null");
    EXPECT_THAT(run(unit_file_enable, {"tty@.service"}), testing::HasSubstr("ERFKILL etc/tty@x.service"));
}

TEST_F(UnitOperations, WhatCantBeEnabled) {
    // An alias must keep the unit's type. The faulty one doesn't hold up WantedBy: the link is
    // made and the call still reports EXDEV.
    tree.install("usr/a.service", "Alias=a.socket\nWantedBy=boot.target");
    // Two faults in one unit: an alias path that climbs out of the folder and an unknown
    // specifier. Both are recorded, and the first gives the result.
    tree.install("usr/b.service", "Alias=../../b.wants/b.service\nWantedBy=%Z.target");
    tree.file("usr/c.service");
    tree.install("usr/d.service", "Alias=c.service");
    tree.link("etc/masked.service", "/dev/null");
    // Generated units are found but can't be enabled.
    tree.file("generator/made.service");
    tree.link("etc/alias.service", "usr/c.service");
    tree.link("etc/dangling.service", "usr/nothing.service");
    // The name to enable and the expected text. The units share one tree, but none of the rows
    // depends on the links of another.
    const struct {
        const char *name, *changes;
    } cases[] = {
        {"a.service",
         "EXDEV\nEXDEV a.socket < a.service\nsymlink etc/boot.target.wants/a.service < usr/a.service\n"
         "destination not present boot.target < usr/a.service\n"},
        {"b.service", "EXDEV\nEXDEV ../../b.wants/b.service\nEBADSLT %Z.target\n"},
        {"masked.service", "ERFKILL\nERFKILL etc/masked.service\n"},
        {"made.service", "EADDRNOTAVAIL\nEADDRNOTAVAIL /run/corvane/generator/made.service\n"},
        {"missing.service", "ENOENT\nENOENT missing.service\n"},
        {"alias.service", "ELOOP\nELOOP alias.service\n"},
        {"dangling.service", "ENOLINK\nENOLINK dangling.service\n"},
        {"what", "EINVAL\nEINVAL what\n"},
    };
    for (const auto &[name, changes] : cases)
        EXPECT_EQ(run(unit_file_enable, {name}), changes) << name;

    // A file in the way is never replaced, a link only by force.
    tree.file("etc/c.service");
    // Even with force the regular file stays, and no unlink is reported.
    EXPECT_EQ(run(unit_file_enable, {"d.service"}, UNIT_FILE_FORCE), "EEXIST\nEEXIST etc/c.service\n");
    tree.install("usr/e.service", "Alias=alias.service");
    EXPECT_EQ(run(unit_file_enable, {"e.service"}), "EEXIST\nEEXIST etc/alias.service < usr/c.service\n");
    // With force the old link is removed first and then made anew, which gives two changes.
    EXPECT_EQ(run(unit_file_enable, {"e.service"}, UNIT_FILE_FORCE),
              "1\nunlink etc/alias.service\nsymlink etc/alias.service < usr/e.service\n");
    tree.install("usr/f.service", "Alias=dangling.service"); // a link to nothing gives way
    EXPECT_EQ(run(unit_file_enable, {"f.service"}),
              "1\nunlink etc/dangling.service\nsymlink etc/dangling.service < usr/f.service\n");
}

TEST_F(UnitOperations, FilesFromElsewhere) {
    tree.file("usr/boot.target");
    tree.root.file("opt/x.service", "[Install]\nWantedBy=boot.target\n");
    // Lies below the search path, but not directly in a directory where units are looked up.
    tree.file("usr/sub/deep.service");
    tree.link("usr/link.service", "/opt/x.service");
    // Naming a file twice makes one link and one change.
    EXPECT_EQ(run(unit_file_link, {"/opt/x.service", "/opt/x.service"}),
              "0\nsymlink etc/x.service < /opt/x.service\n");
    // Linking is repeatable, and a file that is already in the search path needs no link. Refused
    // are a path that isn't absolute, a folder, a missing file, a link, and a file in a subfolder
    // of the search path.
    const struct {
        const char *path, *changes;
    } cases[] = {
        {"/opt/x.service", "0\n"},
        {"/usr/lib/corvane/system/boot.target", "0\n"},
        {"/usr/lib/corvane/system/sub/deep.service", "ETXTBSY\nETXTBSY usr/sub/deep.service\n"},
        {"x.service", "EINVAL\nEINVAL x.service\n"},
        {"/opt", "EUCLEAN\nEUCLEAN /opt\n"},
        {"/opt/y.service", "ENOENT\nENOENT /opt/y.service\n"},
        {"/usr/lib/corvane/system/link.service", "ELOOP\nELOOP usr/link.service\n"},
    };
    for (const auto &[path, changes] : cases)
        EXPECT_EQ(run(unit_file_link, {path}), changes) << path;

    // Disabling takes the file's own link away, too; enabling again by name remembers where the file was.
    EXPECT_EQ(run(unit_file_enable, {"x.service"}),
              "1\nsymlink etc/boot.target.wants/x.service < /opt/x.service\n");
    // The link in etc is the sole hint at /opt/x.service, and disabling removes it. The path has
    // to be kept before that, or x.service couldn't be found again by name.
    EXPECT_THAT(run(unit_file_reenable, {"x.service"}), testing::StartsWith("1\nunlink"));
    const std::string both = "boot.target.wants/x.service > /opt/x.service\nx.service > /opt/x.service\n";
    EXPECT_EQ(links(), both);
    // A unit that can't be enabled again keeps the others from being disabled.
    tree.link("etc/masked.service", "/dev/null");
    // All units are checked before the first is disabled. Otherwise x.service, named first, would
    // have lost its links by the time the mask is met.
    EXPECT_EQ(run(unit_file_reenable, {"x.service", "masked.service"}),
              "ERFKILL\nERFKILL etc/masked.service\n");
    EXPECT_THAT(links(), testing::HasSubstr("boot.target.wants/x.service"));
    // Drop-ins have the last word.
    tree.install("etc/x.service.d/1.conf", "WantedBy=\nWantedBy=other.target");
    // The empty WantedBy= drops the boot.target from the unit's file, and other.target takes its
    // place. Both ways of enabling have to read the drop-in.
    for (const auto operation : {unit_file_enable, unit_file_reenable}) {
        run(unit_file_disable, {"x.service"});
        // Disabling has just removed the unit's own link, so it must be linked again before it can
        // be enabled by name.
        run(unit_file_link, {"/opt/x.service"});
        run(operation, {"x.service"});
        EXPECT_EQ(links(), "masked.service > /dev/null\nother.target.wants/x.service > /opt/x.service\n"
                           "x.service > /opt/x.service\n");
    }
    // Without the drop-in, the file's own WantedBy=boot.target counts again below.
    std::filesystem::remove_all(tree.root.path("etc/corvane/system/x.service.d"));
    std::filesystem::remove(tree.root.path("etc/corvane/system/masked.service"));
    run(unit_file_disable, {"x.service"});
    EXPECT_EQ(links(), "");
    // Enabling by path does both steps at once: it links the file and then enables it.
    EXPECT_EQ(run(unit_file_enable, {"/opt/x.service"}),
              "1\nsymlink etc/x.service < /opt/x.service\n"
              "symlink etc/boot.target.wants/x.service < /opt/x.service\n");
    EXPECT_EQ(links(), both);
    // A path that ends in a slash names a folder. The call fails as a whole, so no change is
    // recorded.
    EXPECT_EQ(run(unit_file_reenable, {"/opt/"}), "EISDIR\n");
}

TEST_F(UnitOperations, MaskAndUnmask) {
    tree.file("etc/own.service");
    // A bad name doesn't keep the others from being masked. The first error is the result, and the
    // later EEXIST is still listed for its unit.
    EXPECT_EQ(run(unit_file_mask, {"bad", "a.service", "own.service"}),
              "EINVAL\nsymlink etc/a.service < /dev/null\nEEXIST etc/own.service\n");
    // Already masked, so there is nothing to change.
    EXPECT_EQ(run(unit_file_mask, {"a.service"}), "0\n");
    // The runtime flag puts the mask into run, independent of the one in etc.
    EXPECT_EQ(run(unit_file_mask, {"a.service"}, UNIT_FILE_RUNTIME),
              "0\nsymlink run/a.service < /dev/null\n");
    // Named twice, the unit is listed once. As this is a dry run, the link is still there for the
    // next call to remove.
    EXPECT_EQ(run(unit_file_unmask, {"a.service", "a.service"}, UNIT_FILE_DRY_RUN),
              "0\nunlink etc/a.service\n");
    // A regular file is no mask, and a unit that doesn't exist has none. Both are passed over
    // without an error.
    EXPECT_EQ(run(unit_file_unmask, {"own.service", "a.service", "missing.service"}),
              "0\nunlink etc/a.service\n");
    // Without the runtime flag the mask in run isn't touched.
    EXPECT_TRUE(tree.has("run/a.service"));
    EXPECT_TRUE(tree.has("etc/own.service"));
    EXPECT_EQ(run(unit_file_unmask, {"bad"}), "EINVAL\n");

    // A mask made by a generator, which unmasking doesn't remove but has to mention.
    tree.link("early/gen.service", "/dev/null");
    run_in_child([&] {
        // No root is passed to the call below, so the child makes the tree its own root directory.
        // That needs a privilege, and the parent keeps its root.
        if (chroot(root()) < 0)
            GTEST_SKIP() << "no right to change the root directory";
        Changes changes;
        ASSERT_EQ(
            unit_file_unmask(SYSTEM, {}, nullptr, list({"gen.service"}).get(), &changes.list, &changes.n), 0);
        // There is no unlink line, just the hint at where the mask comes from.
        EXPECT_EQ(changes.text(tree),
                  "masked by generator gen.service < /run/corvane/generator.early/gen.service\n");
    });
}

TEST_F(UnitOperations, Revert) {
    // The vendor's version, which makes it possible to remove the one in etc.
    tree.file("usr/a.service");
    tree.file("etc/a.service");
    tree.file("etc/a.service.d/1.conf");
    tree.file("control/a.service.d/50-x.conf");
    tree.file("usr/a.service.d/vendor.conf");
    tree.link("run/a.service", "/dev/null");
    tree.link("etc/alias.service", "a.service");
    tree.file("etc/own.service");
    tree.file("run/own.service.d/1.conf");
    // Drop-ins go before the folder that holds them, since a folder must be empty to be removed.
    // The alias comes last, after both units. For own.service just the drop-ins are listed.
    EXPECT_EQ(revert({"a.service", "own.service"}),
              "0\n"
              "unlink /etc/corvane/system.control/a.service.d/50-x.conf\n"
              "unlink /etc/corvane/system.control/a.service.d\n"
              "unlink etc/a.service.d/1.conf\n"
              "unlink etc/a.service.d\n"
              "unlink etc/a.service\n"
              "unlink run/a.service\n"
              "unlink run/own.service.d/1.conf\n"
              "unlink run/own.service.d\n"
              "unlink etc/alias.service\n");
    EXPECT_TRUE(tree.has("etc/own.service")); // all there is of that unit
    EXPECT_TRUE(tree.has("usr/a.service.d/vendor.conf"));

    // A generated file serves as the version to return to, just as one in usr does.
    tree.file("generator/b.service");
    tree.file("etc/b.service");
    EXPECT_EQ(revert({"b.service"}), "0\nunlink etc/b.service\n");
    EXPECT_EQ(revert({"bad"}), "EINVAL\n");
}

TEST_F(UnitOperations, DefaultTargetAndAddedDependencies) {
    tree.file("usr/boot.target");
    tree.file("usr/rescue.target");
    tree.install("usr/a.service", "WantedBy=rescue.target");
    // A default target is a single name and not a list, so run() can't be used for it.
    const auto set_default = [&](const char *target, UnitFileFlags flags = {}) {
        Changes changes;
        const int r = unit_file_set_default(SYSTEM, flags, root(), target, &changes.list, &changes.n);
        return result(r) + "\n" + changes.text(tree);
    };
    OwnedString name;
    // There is no default.target link yet.
    EXPECT_EQ(unit_file_get_default(SYSTEM, root(), Out(name)), -ENOENT);
    EXPECT_EQ(set_default("boot.target"), "1\nsymlink etc/default.target < usr/boot.target\n");
    EXPECT_EQ(unit_file_get_default(SYSTEM, root(), Out(name)), 0);
    // The name is that of the link's target, not default.target itself.
    EXPECT_STREQ(name.get(), "boot.target");
    // Another default isn't replaced unless forced, and the message shows the present one.
    EXPECT_EQ(set_default("rescue.target"), "EEXIST\nEEXIST etc/default.target < usr/boot.target\n");
    EXPECT_EQ(set_default("rescue.target", UNIT_FILE_FORCE),
              "1\nunlink etc/default.target\nsymlink etc/default.target < usr/rescue.target\n");
    // Refused are the link's own name, another unit type, a name without a type, a template and an
    // instance.
    for (const char *bad : {"default.target", "a.service", "target", "boot@.target", "boot@x.target"})
        EXPECT_EQ(set_default(bad), "EINVAL\n") << bad;

    Changes changes;
    // The dependency follows the default.target link set above to rescue.target, so the folder is
    // rescue.target.requires. The unit's own WantedBy plays no part in it.
    EXPECT_EQ(unit_file_add_dependency(SYSTEM, {}, root(), list({"a.service"}).get(), "default.target",
                                       UNIT_REQUIRES, &changes.list, &changes.n),
              1);
    EXPECT_EQ(changes.text(tree), "symlink etc/rescue.target.requires/a.service < usr/a.service\n");
}

TEST_F(UnitOperations, ShortMemoryIsAnErrorAndNothingWorse) {
    tree.file("usr/boot.target");
    // The specifier makes the expansion of names part of the run, with allocations of its own.
    tree.install("usr/boot.service", "WantedBy=%j.target");
    const OwnedStrings names = list({"boot.service"});
    for (FailingAllocation nth; nth.again();) {
        // Declared inside the loop, so that no round sees the changes of the one before.
        Changes changes;
        const int enabled = unit_file_enable(SYSTEM, {}, root(), names.get(), &changes.list, &changes.n);
        // Runs even if enabling failed, and so also meets what a call that broke off left behind.
        const int disabled = unit_file_disable(SYSTEM, {}, root(), names.get(), &changes.list, &changes.n);
        // A failed allocation may end either call, so its exact result isn't fixed. Where none
        // failed, both must return 1. Crashes are what the other rounds would reveal.
        EXPECT_TRUE(nth.failed() || (enabled == 1 && disabled == 1)) << enabled << " " << disabled;
    }
}

TEST(InstallChanges, Messages) {
    Changes changes;
    // The doubled and the trailing slash are cleaned up: the message below says /etc/x.
    install_changes_add(&changes.list, &changes.n, INSTALL_CHANGE_UNLINK, "/etc//x/", nullptr);
    // Hands the error back, so that a caller can record and return it in one statement.
    EXPECT_EQ(install_changes_add(&changes.list, &changes.n, -EEXIST, "/etc/a", "b"), -EEXIST);
    install_changes_add(&changes.list, &changes.n, -ELOOP, "a.service", nullptr);
    install_changes_add(&changes.list, &changes.n, -EIDRM, "boot.target", "a@.service");
    // Without a list nothing is recorded, but the error comes back all the same.
    EXPECT_EQ(install_changes_add(nullptr, nullptr, -EPERM, "x", nullptr), -EPERM);
    const std::string errors =
        errors_of([&] { install_changes_dump(-EEXIST, "enable", changes.list, changes.n, false); });
    // The source appears where the text has a use for it: as the link's target for EEXIST, and as
    // the unit being enabled for EIDRM.
    EXPECT_EQ(errors, "Removed \"/etc/x\".\n"
                      "Failed to enable unit, file \"/etc/a\" already exists and is a symlink to \"b\".\n"
                      "Failed to enable unit, refusing to operate on linked unit file a.service.\n"
                      "Failed to enable a@.service, destination unit boot.target is a non-template unit.\n");
    // With a count of 1 just the removal is seen, and the last argument silences it. None of the
    // entries explains the error then, so a general message has to.
    EXPECT_EQ(errors_of([&] { install_changes_dump(-EPERM, "mask", changes.list, 1, true); }),
              "Failed to mask: Operation not permitted.\n");
}

} // namespace
