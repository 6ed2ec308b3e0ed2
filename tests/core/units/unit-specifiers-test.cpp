/*
 * Checks how specifiers in unit settings turn into free text and into unit names. The units are
 * made by name in the manager of the base fixture, and expand folds success and failure into one
 * string, so a table row can expect either a text or the name of an error. The second test also
 * captures the log, since some specifiers expand as usual but warn.
 */
#include "core/units/unit-specifiers.h"

#include "tests/core/units/units-by-name.h"

struct UnitSpecifiers : UnitsByName {
    static std::string expand(const Unit *u, const char *format) {
        OwnedString text;
        const int r = unit_full_printf_full(u, format, 100, Out(text));
        return r < 0 ? strerrorname_np(-r) : text.get();
    }
};

TEST_F(UnitSpecifiers, TellOfTheUnit) {
    // The fragment is a link, so the row with %y and %Y shows that these give the file it points
    // to and that file's folder.
    make("getty@tty1.service")->fragment_path =
        strdup(folder.link("getty@.service", folder.file("real/g.service")).c_str());
    for (const auto &[name, format, text] :
         std::initializer_list<std::tuple<const char *, const char *, std::string>>{
             {"getty@tty1.service", "%n %N %p %i %j", "getty@tty1.service getty@tty1 getty tty1 getty"},
             {"getty@tty1.service", "%f %% %d", "/tty1 % /run/credentials/getty@tty1.service"},
             {"getty@tty1.service", "%y %Y", folder.path("real/g.service") + " " + folder.path("real")},
             {"foo-bar.service", "%j[%i%I]%f", "bar[]/foo/bar"},
             {"foo-bar.service", "%y", "ENOENT"},
             {"foo-bar.service", "%C %E %L %S %t", "/var/cache /etc /var/log /var/lib /run"},
             {"foo-bar.service", "%z", "EBADSLT"},
             {"foo-.service", "[%j%J]", "[]"},
             {"a\\x2db@x\\x2dy.service", "%i %I %f %p %P %J", "x\\x2dy x-y /x-y a\\x2db a-b a-b"}}) {
        // Several rows share a name, so a later row takes the unit that an earlier one made.
        const Unit *u = named(name) ? named(name) : make(name);
        EXPECT_EQ(expand(u, format), text) << name << " " << format;
    }
    OwnedString text;
    EXPECT_EQ(unit_name_printf(named("getty@tty1.service"), "x-%i.service", Out(text)), 0);
    EXPECT_STREQ(text.get(), "x-tty1.service");
    EXPECT_EQ(unit_name_printf(named("getty@tty1.service"), "%f", Out(text)),
              -EBADSLT); // no name has slashes
    EXPECT_EQ(
        unit_name_printf(named("getty@tty1.service"), (std::string(256, 'a') + "%i").c_str(), Out(text)),
        -ENAMETOOLONG);
}

TEST_F(UnitSpecifiers, WarnOfThoseThatTellOfControlGroups) {
    m->cgroup_root = strdup("/top");
    Unit *u = make("a.service"), *slice = make("a.slice");
    u->cgroup_path = strdup("/top/a");
    slice->cgroup_path = strdup("/top/a.slice");
    const std::string said = errors_of([&] {
        EXPECT_EQ(expand(u, "%c %r %R"), "/top/a /top /top");
        unit_add_dependency(u, UNIT_IN_SLICE, slice, false, UNIT_DEPENDENCY_FILE);
        EXPECT_EQ(expand(u, "%r"), "/top/a.slice");
    });
    // One line for each use: three from the first expansion and one from the second, so %r warns
    // again.
    EXPECT_EQ(std::count(said.begin(), said.end(), '\n'), 4);
    EXPECT_THAT(said, testing::HasSubstr("Specifier '%c' used in unit configuration, which is deprecated."));
}
