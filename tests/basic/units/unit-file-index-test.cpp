/*
 * Checks how unit files on disk become an index, and how names are looked up in it. The fixture
 * makes two scratch directories, build() scans them into two maps and a set of paths, and small
 * helpers turn the raw results into strings and sets that can be compared. Files and links have to
 * be made before build(), as id() and names_from() see nothing but the maps. The later tests need
 * no index: they check which links may be aliases, where a single link leads, and which target a
 * run level stands for.
 */
#include "basic/units/unit-file-index.h"

#include "basic/collections/hash-containers.h"
#include "basic/log/log.h"
#include "basic/system/system-facts.h"
#include "basic/units/unit-search-paths.h"
#include "tests/support/captured-output.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/scratch-folder.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <map>
#include <set>
#include <sys/stat.h>
#include <sys/time.h>

using std::string;
using testing::HasSubstr;

namespace {

// Two search directories, where "high" comes first.
class UnitFileIndex : public testing::Test {
protected:
    void SetUp() override {
        tree.folder("high");
        tree.folder("low");
        paths.search_path = strv_new(tree.path("high").c_str(), tree.path("low").c_str()).release();
    }
    void TearDown() override {
        hashmap_free(ids);
        hashmap_free(names);
        set_free(cache);
    }
    // Without a hash there is no earlier state to compare with, so the tests expect 1 from a build
    // that works. IsReadAnewAfterChanges passes a hash and gets 0 when nothing has changed.
    int build() { return unit_file_build_name_map(&paths, nullptr, &ids, &names, &cache); }
    string id(const string &name) {
        // The value is a path for a unit with a file and another unit name for an alias.
        const char *value = hashmap_get<const char>(ids, name.c_str());
        return value ? value : "";
    }
    std::set<string> names_from(const string &defining_name) {
        std::set<string> result;
        for (const char *name : each_string(hashmap_get<char *>(names, defining_name.c_str())))
            result.insert(name);
        return result;
    }
    // The path below the tree and all names, or the error.
    std::pair<string, std::set<string>> find(const string &name) {
        const char *path;
        OwnedSet found;
        const int r = unit_file_find_fragment(ids, names, name.c_str(), &path, Out(found));
        if (r < 0)
            return {strerrorname_np(-r), {}};
        std::set<string> texts;
        for (const char *text : values<const char>(found))
            texts.insert(text);
        // Cuts off the tree's path and the slash after it, which leaves "low/foo@.service" for
        // example. A unit without a file has a null path, which becomes an empty string.
        return {path ? string(path).substr(tree.path().size() + 1) : "", texts};
    }

    ScratchFolder tree;
    OwnedLookupPaths paths;
    Hashmap *ids = nullptr, *names = nullptr;
    Set *cache = nullptr;
};
using Found = std::pair<string, std::set<string>>;

TEST_F(UnitFileIndex, KnowsFilesLinksAndMasks) {
    tree.file("high/foo.service", "[Unit]\n");
    tree.file("low/foo.service", "[Unit]\n");
    tree.file("low/foo@.service", "[Unit]\n");
    tree.link("high/foo-alias.service", "../low/foo.service");
    tree.link("high/foo-alias@.service", tree.path("low/foo@.service"));
    tree.link("high/getty@tty1.service", "../low/foo@.service");
    tree.link("low/masked.service", "/dev/null");
    tree.file("low/empty.service");
    tree.file("elsewhere/bar.service", "[Unit]\n");
    tree.link("low/bar.service", "../elsewhere/bar.service");
    tree.link("low/not-a-type.service", "foo.socket");
    tree.file("low/readme.txt", "x");
    ASSERT_EQ(build(), 1);

    EXPECT_EQ(id("foo.service"), tree.path("high/foo.service")) << "the first directory wins";
    // An alias is stored as a name, not as the file behind the link: this link leads to
    // low/foo.service, yet find() below ends at high/foo.service.
    EXPECT_EQ(id("foo-alias.service"), "foo.service");
    EXPECT_EQ(id("masked.service"), tree.path("low/masked.service"));
    EXPECT_EQ(id("bar.service"), tree.path("low/bar.service")) << "the link, not what lies elsewhere";
    EXPECT_EQ(id("not-a-type.service"), "");
    // Eleven entries lie in the two directories. The second foo.service, the link from a service
    // to a socket and readme.txt drop out, which leaves eight.
    EXPECT_EQ(hashmap_size(ids), 8u);

    EXPECT_EQ(names_from("foo.service"), (std::set<string>{"foo.service", "foo-alias.service"}));
    EXPECT_EQ(names_from("foo@.service"), (std::set<string>{"foo@.service", "foo-alias@.service"}));
    EXPECT_EQ(names_from("foo@tty1.service"), (std::set<string>{"getty@tty1.service"}));
    EXPECT_EQ(names_from("masked.service"), std::set<string>{});
    EXPECT_EQ(names_from("empty.service"), std::set<string>{});

    EXPECT_EQ(find("foo-alias.service"), Found("high/foo.service", {"foo-alias.service", "foo.service"}));
    // There is no entry for instance x, so the template is used: foo-alias@.service leads to
    // foo@.service, and x is put into that name too.
    EXPECT_EQ(find("foo-alias@x.service"),
              Found("low/foo@.service", {"foo-alias@x.service", "foo@.service", "foo@x.service"}));
    EXPECT_EQ(find("foo@tty1.service"),
              Found("low/foo@.service",
                    {"foo@tty1.service", "getty@tty1.service", "foo@.service", "foo-alias@tty1.service"}));
    EXPECT_EQ(find("masked.service"), Found("low/masked.service", {"masked.service"}));
    // A valid name that nothing defines is no error: the path is null and the set holds the name
    // itself.
    EXPECT_EQ(find("nothing.service"), Found("", {"nothing.service"}));
    EXPECT_EQ(find("nothing"), Found("EINVAL", {}));
}

TEST_F(UnitFileIndex, LeavesInstancesWithTheirOwnFileAlone) {
    tree.file("low/foo@.service", "[Unit]\n");
    tree.link("low/bar@.service", "foo@.service");
    tree.file("low/bar@1.service", "[Unit]\n");
    ASSERT_EQ(build(), 1);
    EXPECT_EQ(find("foo@1.service"), Found("low/foo@.service", {"foo@1.service", "foo@.service"}));
    EXPECT_EQ(find("foo@2.service"),
              Found("low/foo@.service", {"foo@2.service", "foo@.service", "bar@2.service"}));
}

TEST_F(UnitFileIndex, FollowsAliasesSoFar) {
    tree.file("low/a0.service", "[Unit]\n");
    // Each name links to the one before, so a7 is seven links away from a0.service, which still
    // works, and a8 is one too many. The build succeeds all the same; the limit shows at lookup.
    for (int i = 1; i <= 8; i++)
        tree.link("low/a" + std::to_string(i) + ".service", "a" + std::to_string(i - 1) + ".service");
    tree.link("low/gone.service", "missing.service");
    tree.file("low/foo@.service", "[Unit]\n");
    tree.link("low/bar@1.service", "foo@1.service");
    ASSERT_EQ(build(), 1);

    const char *path;
    EXPECT_EQ(unit_ids_map_get(ids, "a7.service", &path), 0);
    EXPECT_EQ(path, tree.path("low/a0.service"));
    EXPECT_EQ(unit_ids_map_get(ids, "a8.service", &path), -ELOOP);
    EXPECT_EQ(find("a8.service").first, "ELOOP");
    // The alias is known but its target isn't, which is told apart from a name without an entry.
    EXPECT_EQ(unit_ids_map_get(ids, "gone.service", &path), -ENXIO);
    EXPECT_EQ(unit_ids_map_get(ids, "other.service", &path), -ENOENT);
    EXPECT_EQ(unit_ids_map_get(ids, "bar@1.service", &path), 0);
    EXPECT_EQ(path, tree.path("low/foo@.service"));
}

TEST_F(UnitFileIndex, CachesDirectoriesOfUnits) {
    // The first three count. A bare unit type such as "socket" will do before the ending, but
    // "bar" is no type, and ".x" is no known ending.
    for (const char *folder :
         {"foo.service.d", "foo-.service.wants", "socket.requires", "bar.d", "foo.service.x"})
        tree.folder(string("low/") + folder);
    tree.folder("elsewhere");
    // A link to a directory is cached under its own path, while a dangling one is skipped.
    tree.link("low/linked.service.d", "../elsewhere");
    tree.link("low/dangling.service.d", "../nowhere");
    tree.file("low/foo.service", "[Unit]\n");
    ASSERT_EQ(build(), 1);
    std::set<string> cached;
    for (const char *path : values<const char>(cache))
        cached.insert(string(path).substr(tree.path("low/").size()));
    EXPECT_EQ(cached, (std::set<string>{"foo.service.d", "foo-.service.wants", "socket.requires",
                                        "linked.service.d", "foo.service"}));
}

TEST_F(UnitFileIndex, IsReadAnewAfterChanges) {
    uint64_t hash = 0;
    const auto rebuild = [&] { return unit_file_build_name_map(&paths, &hash, &ids, &names, nullptr); };
    tree.file("low/foo.service", "[Unit]\n");
    EXPECT_EQ(rebuild(), 1);
    EXPECT_EQ(rebuild(), 0);
    // The second stamp is the modification time, one microsecond after second 1 of the epoch.
    // Setting it outright makes the change certain, however coarse the file system's clock is, and
    // shows that a step back in time counts too.
    const timespec stamps[] = {{1, 0}, {1, 1000}};
    ASSERT_EQ(utimensat(AT_FDCWD, tree.path("high").c_str(), stamps, 0), 0);
    EXPECT_EQ(rebuild(), 1);
    EXPECT_EQ(id("foo.service"), tree.path("low/foo.service"));

    // Changes to directories that the manager itself writes don't count.
    paths.transient = strdup(tree.path("high").c_str());
    EXPECT_EQ(rebuild(), 1);
    tree.file("high/bar.service", "[Unit]\n");
    EXPECT_EQ(rebuild(), 0);
    EXPECT_EQ(id("bar.service"), "");
}

TEST_F(UnitFileIndex, StaysAsItIsWhenMemoryIsShort) {
    tree.file("low/old.service", "[Unit]\n");
    ASSERT_EQ(build(), 1);
    tree.file("low/foo@.service", "[Unit]\n");
    tree.link("high/bar@1.service", "../low/foo@.service");
    tree.link("high/masked.service", "/dev/null");
    tree.link("high/old.service.d", "../low");
    log_set_target(LOG_TARGET_NULL);
    for (FailingAllocation nth; nth.again();) {
        const int r = build();
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 1);
        // A failed round has to leave the result of the first build, with old.service alone. The
        // round that succeeds finds four units, and a fifth path for the cache, the directory
        // old.service.d.
        EXPECT_EQ(hashmap_size(ids), nth.failed() ? 1u : 4u);
        EXPECT_EQ(set_size(cache), nth.failed() ? 1u : 5u);
    }
    for (FailingAllocation nth; nth.again();) {
        const char *path;
        OwnedSet found;
        const int r = unit_file_find_fragment(ids, names, "foo@1.service", &path, Out(found));
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
    }
}

TEST_F(UnitFileIndex, StaysBelowTheRoot) {
    paths.root_dir = strdup(tree.path().c_str());
    tree.file("low/foo.service", "[Unit]\n");
    // Absolute, but taken as below root_dir, so it means low/foo.service in the tree. The link to
    // /dev/null is still a mask, although the tree has no such file.
    tree.link("high/bar.service", "/low/foo.service");
    tree.link("high/masked.service", "/dev/null");
    ASSERT_EQ(build(), 1);
    EXPECT_EQ(id("bar.service"), "foo.service");
    EXPECT_EQ(names_from("foo.service"), (std::set<string>{"foo.service", "bar.service"}));
    EXPECT_EQ(names_from("masked.service"), std::set<string>{});
}

TEST(UnitAliases, AreChecked) {
    struct Case {
        const char *link, *target;
        int result;
        const char *message;
    };
    log_set_target(LOG_TARGET_CONSOLE);
    // A result of 0 allows the alias. Directories are ignored on both sides, and an instance may
    // point to a template or to the same instance of another name. Here -EINVAL means that the
    // link's own name rules it out, -EXDEV that the target doesn't fit, and -ELOOP that both names
    // are the same.
    for (const auto &[link, target, result, message] : std::initializer_list<Case>{
             {"/a/a.service", "b.service", 0, ""},
             {"a@1.service", "/x/b@.service", 0, ""},
             {"a@1.service", "b@1.service", 0, ""},
             {"a", "b.service", -EINVAL, "a: not a valid unit name \"a\": Invalid argument"},
             {"a.mount", "b.mount", -EINVAL, "symlinks are not allowed for units of this type, rejecting."},
             {"a@.device", "b@.device", -EINVAL, "templates not allowed for device units, rejecting."},
             {"a.service", "a.service", -ELOOP, ""},
             {"a.service", "b", -EXDEV, "a.service points to \"b\" which is not a valid unit name: "},
             {"x@.service", "x@1.service", -EXDEV, "target name type \"x@1.service\" does not match source"},
             {"a.service", "b@.service", -EXDEV, "does not match source"},
             {"a@1.service", "b@2.service", -EXDEV,
              "target \"b@2.service\" instance name doesn't match, rejecting."},
             {"/a/a.service", "b.socket", -EXDEV,
              "/a/a.service: symlink target \"b.socket\" has incompatible suffix, rejecting."}}) {
        const string log = errors_of([&] {
            EXPECT_EQ(unit_validate_alias_symlink_or_warn(LOG_NOTICE, link, target), result) << link;
        });
        EXPECT_THAT(log, HasSubstr(message));
        // HasSubstr accepts any log when the message is empty, so silence has to be checked apart.
        EXPECT_EQ(log.empty(), !*message) << log;
    }
}

TEST(UnitAliases, ResolveSingleLinks) {
    ScratchFolder tree;
    tree.file("units/sub/b.service", "x");
    const string link = tree.link("units/a.service", "sub/../sub/b.service");
    tree.link("units/c.service", "../x.service");
    const OwnedStrings search_path = strv_new(tree.path("units").c_str());
    const auto resolve = [&](const string &path, bool full) {
        OwnedString destination;
        const int r = unit_file_resolve_symlink(nullptr, search_path.get(), nullptr, AT_FDCWD, path.c_str(),
                                                full, Out(destination));
        return std::pair(r, string(destination ? destination.get() : ""));
    };
    log_set_target(LOG_TARGET_CONSOLE);
    // The target lies in a folder below the search directory, not directly in it. That is reported
    // but still resolved, and without "full" the result is the bare name.
    EXPECT_THAT(errors_of([&] { EXPECT_EQ(resolve(link, false), std::pair(0, string("b.service"))); }),
                HasSubstr("Suspicious symlink " + link));
    EXPECT_EQ(resolve(link, true), std::pair(0, tree.path("units/sub/b.service")));
    // This link leads out of the search path, which gives 1. Without "full" the link's own path
    // comes back, with it the target's, which needn't exist.
    EXPECT_EQ(resolve(tree.path("units/c.service"), false), std::pair(1, tree.path("units/c.service")));
    EXPECT_EQ(resolve(tree.path("units/c.service"), true), std::pair(1, tree.path("x.service")));
    EXPECT_EQ(resolve(tree.path("units/sub/b.service"), true).first, -EINVAL) << "no link";
}

TEST(UnitAliases, OfEnabledUnits) {
    struct Case {
        const char *link, *target;
        int compatible, with_instances;
    };
    // The third argument matters in one row: a template linked to its own name is compatible when
    // it is true and not otherwise. Equal names still fail if they aren't valid unit names.
    for (const auto &[link, target, compatible, with_instances] :
         std::initializer_list<Case>{{"a.service", "a.service", 1, 1},
                                     {"a@1.service", "a@1.service", 1, 1},
                                     {"a@1.service", "a@.service", 1, 1},
                                     {"a@.service", "a@.service", 0, 1},
                                     {"a@1.service", "b@.service", 0, 0},
                                     {"a.service", "b.service", 0, 0},
                                     {"a", "a", 0, 0}}) {
        EXPECT_EQ(unit_symlink_name_compatible(link, target, false), compatible) << link;
        EXPECT_EQ(unit_symlink_name_compatible(link, target, true), with_instances) << link;
    }
}

TEST(RunLevels, HaveTargets) {
    in_initrd_force(false);
    EXPECT_STREQ(runlevel_to_target("3"), "multi-user.target");
    EXPECT_STREQ(runlevel_to_target("-b"), "emergency.target");
    EXPECT_EQ(runlevel_to_target("rd.rescue"), nullptr);
    EXPECT_EQ(runlevel_to_target(nullptr), nullptr);
    // Now the words need the prefix "rd.", while outside the initrd those with it are unknown. Run
    // level numbers have no such form.
    in_initrd_force(true);
    EXPECT_STREQ(runlevel_to_target("rd.rescue"), "rescue.target");
    EXPECT_EQ(runlevel_to_target("rescue"), nullptr);
    EXPECT_EQ(runlevel_to_target("rd.3"), nullptr);
}

} // namespace
