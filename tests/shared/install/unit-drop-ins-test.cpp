/*
 * Looks for drop-in files below a scratch tree with two search directories, etc before usr, and
 * writes some of its own. The tests lay out files, pass a unit name or aliases through find(), and
 * compare paths relative to the tree. Results are ordered by the file's own name rather than by
 * directory, so the expected lists follow that order. Where two directories hold the same file
 * name, one copy survives, and several tests settle which.
 */
#include "shared/install/unit-drop-ins.h"

#include "basic/collections/hash-containers.h"
#include "basic/log/log.h"
#include "basic/text/string-vector.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <vector>

using std::string;
using std::vector;

namespace {

class UnitDropIns : public testing::Test {
protected:
    // The files' paths below the tree; {"none"} when no directory was found.
    vector<string> find(const char *name, const vector<string> &aliases = {}, Set *cache = nullptr,
                        bool in_root = false) {
        // etc comes first and so takes precedence over usr. Both already carry the tree's path,
        // also when a root is passed below.
        const OwnedStrings path = strv_new(tree.path("etc").c_str(), tree.path("usr").c_str());
        OwnedSet names;
        for (const string &alias : aliases)
            set_put_strdup(InOut(names), alias.c_str());
        OwnedStrings files;
        const int r = unit_file_find_dropin_paths(in_root ? tree.path().c_str() : nullptr, path.get(), cache,
                                                  ".d", ".conf", name, names.get(), Out(files));
        // The return value must agree with the list: 1 with files, 0 without. A negative error
        // fails here too, instead of passing for an empty result.
        EXPECT_EQ(r, files ? 1 : 0);
        if (!files)
            return {"none"};
        vector<string> list;
        for (const char *file : each_string(files))
            list.push_back(string(file).substr(tree.path().size() + 1));
        // The extra character is the slash after the tree's path, so usr/... remains.
        return list;
    }
    // One file in each directory, so that the list tells which directories count.
    void add_drop_ins(const vector<string> &units) {
        // The unit foo.service gets usr/foo.service.d/foo.service.conf. Since every base name
        // differs, no file can hide another.
        for (const string &unit : units)
            tree.file("usr/" + unit + ".d/" + unit + ".conf");
    }
    ScratchFolder tree;
};
using List = vector<string>;

TEST_F(UnitDropIns, OfRelatedNames) {
    add_drop_ins({"foo-bar-waldo.service", "foo-bar-.service", "foo-.service", "foo.service", "service",
                  "socket", "foo--bar.service", "foo--.service", "-foo.service", "-.service"});
    const auto path = [](const string &unit) { return "usr/" + unit + ".d/" + unit + ".conf"; };
    // Names are cut after each dash and keep it: foo-bar-waldo gives foo-bar- and foo-. Therefore
    // foo.service.d doesn't count, while the bare type, service.d, does.
    EXPECT_EQ(find("foo-bar-waldo.service"), (List{path("foo-.service"), path("foo-bar-.service"),
                                                   path("foo-bar-waldo.service"), path("service")}));
    // Two dashes in a row are two places to cut, which gives foo-- and foo-.
    EXPECT_EQ(find("foo--bar.service"),
              (List{path("foo--.service"), path("foo--bar.service"), path("foo-.service"), path("service")}));
    // A leading dash is no place to cut, so the existing -.service.d stays out.
    EXPECT_EQ(find("-foo.service"), (List{path("-foo.service"), path("service")}));
    // Aliases are enough without a name. With neither, the search ends with 0 rather than an
    // error.
    EXPECT_EQ(find(nullptr, {"foo.service"}), (List{path("foo.service"), path("service")}));
    EXPECT_EQ(find("foo.timer"), List{"none"});
    EXPECT_EQ(find(nullptr), List{"none"});
}

TEST_F(UnitDropIns, OfInstances) {
    add_drop_ins({"foo-bar@x.service", "foo-bar@.service", "foo-.service", "foo-@x.service", "foo-@.service",
                  "foo-bar@y.service", "foo-bar.service"});
    const auto path = [](const string &unit) { return "usr/" + unit + ".d/" + unit + ".conf"; };
    // An instance draws on its template as well, at each level of the cut name: foo-@x, foo-@ and
    // foo-. Another instance, y, and the plain foo-bar.service are different units.
    EXPECT_EQ(find("foo-bar@x.service"),
              (List{path("foo-.service"), path("foo-@.service"), path("foo-@x.service"),
                    path("foo-bar@.service"), path("foo-bar@x.service")}));
}

TEST_F(UnitDropIns, HideTheirNamesakes) {
    // The search directory counts first, then how special the directory is.
    tree.file("etc/foo-.service.d/10-x.conf");
    // This 10-x.conf loses to the one in etc although its directory names the unit exactly. Both
    // 20-y.conf are in usr, so there the exact name wins over foo-.
    tree.file("usr/foo-bar.service.d/10-x.conf");
    tree.file("usr/foo-bar.service.d/20-y.conf");
    tree.file("usr/foo-.service.d/20-y.conf");
    tree.file("usr/service.d/05-z.conf");
    // Lacks the .conf suffix and must not be listed.
    tree.file("usr/service.d/README");
    EXPECT_EQ(find("foo-bar.service"), (List{"usr/service.d/05-z.conf", "etc/foo-.service.d/10-x.conf",
                                             "usr/foo-bar.service.d/20-y.conf"}));

    // Among aliases the alphabet decides.
    for (const char *alias : {"a1", "a2", "a3", "a4"})
        tree.file(string("usr/") + alias + ".service.d/30-a.conf");
    // Index 0 is 05-z.conf from service.d, so the shared 30-a.conf is at index 1. The aliases are
    // given out of order, and go through a set, to show that their sequence doesn't matter.
    EXPECT_EQ(find("none.service", {"a4.service", "a2.service", "a3.service", "a1.service"})[1],
              "usr/a1.service.d/30-a.conf");
}

TEST_F(UnitDropIns, AreOnlySoughtWhereTheCacheKnowsThem) {
    tree.file("usr/foo.service.d/a.conf");
    tree.file("usr/service.d/b.conf");
    OwnedSet cache;
    // foo.service.d exists on disk but is missing from the cache, so its a.conf must not turn up.
    set_put_strdup(InOut(cache), tree.path("usr/service.d").c_str());
    EXPECT_EQ(find("foo.service", {}, cache.get()), List{"usr/service.d/b.conf"});
}

TEST_F(UnitDropIns, AreTheSameWhereManyUnitsAreLoaded) {
    // The set of folder names starts empty and is handed on from unit to unit, so later rounds run
    // with whatever earlier calls left in it.
    OwnedSet cache, folder_names;
    for (const char *folder : {"foo-bar@x.service.d", "foo-.service.d", "foo-@.service.d", "service.d"}) {
        tree.file(string("usr/") + folder + "/" + folder + ".conf");
        set_put_strdup(InOut(cache), tree.path(string("usr/") + folder).c_str());
    }
    // In turn these match all four folders, two of them (foo- and service), service.d alone, and
    // none.
    for (const char *name : {"foo-bar@x.service", "foo-a-b.service", "bar.service", "foo.timer"}) {
        const OwnedStrings path = strv_new(tree.path("etc").c_str(), tree.path("usr").c_str());
        OwnedStrings files, known;
        (void) unit_file_find_dropin_paths(nullptr, path.get(), cache.get(), ".d", ".conf", name, nullptr,
                                           Out(files));
        // The ordinary search provides the expected result, so both functions have to agree on the
        // return value as well as on the files and their order.
        EXPECT_EQ(unit_file_find_known_dropin_paths(path.get(), cache.get(), InOut(folder_names), ".d",
                                                    ".conf", name, nullptr, Out(known)),
                  files ? 1 : 0);
        EXPECT_TRUE(strv_equal(files.get(), known.get())) << name;
    }
}

TEST_F(UnitDropIns, LieBelowTheRoot) {
    tree.file("elsewhere/a.conf");
    tree.folder("usr");
    // The target is absolute. Taken from the root it is the tree's elsewhere folder; taken from
    // the host it would lead out of the tree.
    tree.link("usr/foo.service.d", "/elsewhere");
    EXPECT_EQ(find("foo.service", {}, nullptr, true), List{"elsewhere/a.conf"});
}

TEST_F(UnitDropIns, AreNotSkippedWhenMemoryIsShort) {
    tree.file("usr/foo-.service.d/a.conf");
    const OwnedStrings path = strv_new(tree.path("usr").c_str());
    // The capture reads the current log target, so this must stand before the target is changed.
    const OnExit restore([target = log_get_target()] { log_set_target(target); });
    log_set_target(LOG_TARGET_NULL);
    for (FailingAllocation nth; nth.again();) {
        OwnedStrings files;
        const int r = unit_file_find_dropin_paths(nullptr, path.get(), nullptr, ".d", ".conf",
                                                  "foo-bar@x.service", nullptr, Out(files));
        // A list that lacks a.conf because of a failed allocation would return 0 or 1 here. Only
        // -ENOMEM is accepted then, so that a caller can't mistake a partial search for a full
        // one.
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 1);
    }
}

TEST_F(UnitDropIns, SurviveDamagedDirectories) {
    tree.folder("usr");
    // The link leads to itself and can't be opened. The search has to go on to usr nonetheless.
    tree.link("etc/foo.service.d", "foo.service.d");
    tree.file("usr/foo.service.d/a.conf");
    EXPECT_EQ(find("foo.service"), List{"usr/foo.service.d/a.conf"});
}

TEST_F(UnitDropIns, AreWritten) {
    struct Case {
        unsigned level;
        string name, file;
    };
    // Slash, dot, backslash and non-ASCII bytes in the name become \x and two hex digits, so ü
    // yields two escapes for its two UTF-8 bytes. The level is not padded: 7 gives 7-.
    for (const auto &[level, name, file] :
         std::initializer_list<Case>{{50, "MemoryMax", "50-MemoryMax.conf"},
                                     {0, "a/b.c\\", "0-a\\x2fb\\x2ec\\x5c.conf"},
                                     {7, "ü", "7-\\xc3\\xbc.conf"}}) {
        EXPECT_EQ(write_drop_in_format(tree.path("run").c_str(), "foo.service", level, name.c_str(),
                                       "%s=%i\n", "A", 5),
                  0);
        EXPECT_EQ(text_of_file(tree.path("run/foo.service.d/" + file)), "A=5\n") << file;
    }
    // An empty name is refused, and so is one whose file name would exceed the 255 bytes Linux
    // file systems usually allow.
    EXPECT_EQ(write_drop_in(tree.path("run").c_str(), "foo.service", 50, "", "x"), -EINVAL);
    EXPECT_EQ(write_drop_in(tree.path("run").c_str(), "foo.service", 50, string(256, 'a').c_str(), "x"),
              -EINVAL);
}

} // namespace
