/*
 * Checks the words, names, escapes and bus paths that units go by, mostly with tables of inputs
 * and expected strings. The helper made() runs a function that returns a code and stores a text,
 * and folds both into one string, so a table can hold "EINVAL" or "NULL" next to a proper result.
 * Where the code or the log matters as well, the tests call the function directly. Some tables are
 * read in both directions, so that writing and reading a name can't drift apart.
 */
#include "basic/units/unit-names.h"

#include "basic/log/log.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/captured-output.h"
#include "tests/support/failing-allocations.h"

#include <gmock/gmock.h>
#include <string>

using std::string;
using testing::HasSubstr;

namespace {

// The text that a function makes, or the name of its error.
template <typename Function, typename... Arguments> string made(Function function, Arguments... arguments) {
    OwnedString text;
    const int r = function(arguments..., Out(text));
    // Success without a text gives "NULL", as for the instance of foo.service. Positive codes pass
    // as success too, since unit_name_to_instance returns the kind of the name.
    return r < 0 ? strerrorname_np(-r) : text ? text.get() : "NULL";
}

struct TextCase {
    string input, result;
};

TEST(UnitKinds, WordsStandForTheirStoredNumbers) {
    const auto round_trip = [](auto to_string, auto from_string, int count, const char *first,
                               const char *last) {
        using Value = decltype(from_string(nullptr));
        EXPECT_STREQ(to_string(Value(0)), first);
        EXPECT_STREQ(to_string(Value(count - 1)), last);
        // Finds gaps and duplicates: a value without a word gives null, which reads back as
        // -EINVAL, and two values with the same word can't both read back as themselves.
        for (int value = 0; value < count; value++)
            EXPECT_EQ(from_string(to_string(Value(value))), value);
        // One past the end has to be null, so a value added to an enum makes this fail until the
        // count below is raised.
        EXPECT_EQ(to_string(Value(count)), nullptr) << first;
        EXPECT_EQ(to_string(Value(-1)), nullptr) << first;
        EXPECT_EQ(from_string("1"), -EINVAL) << first;
        EXPECT_EQ(from_string(nullptr), -EINVAL) << first;
    };
    round_trip(unit_type_to_string, unit_type_from_string, 11, "service", "scope");
    round_trip(unit_load_state_to_string, unit_load_state_from_string, 7, "stub", "masked");
    round_trip(unit_active_state_to_string, unit_active_state_from_string, 7, "active", "maintenance");
    round_trip(freezer_state_to_string, freezer_state_from_string, 4, "running", "thawing");
    round_trip(unit_marker_to_string, unit_marker_from_string, 2, "needs-reload", "needs-restart");
    round_trip(notify_access_to_string, notify_access_from_string, 4, "none", "exec");
    round_trip(automount_state_to_string, automount_state_from_string, 4, "dead", "failed");
    round_trip(device_state_to_string, device_state_from_string, 3, "dead", "plugged");
    round_trip(mount_state_to_string, mount_state_from_string, 12, "dead", "cleaning");
    round_trip(path_state_to_string, path_state_from_string, 4, "dead", "failed");
    round_trip(scope_state_to_string, scope_state_from_string, 7, "dead", "failed");
    round_trip(service_state_to_string, service_state_from_string, 25, "dead", "cleaning");
    round_trip(slice_state_to_string, slice_state_from_string, 2, "dead", "active");
    round_trip(socket_state_to_string, socket_state_from_string, 14, "dead", "cleaning");
    round_trip(swap_state_to_string, swap_state_from_string, 9, "dead", "cleaning");
    round_trip(target_state_to_string, target_state_from_string, 2, "dead", "active");
    round_trip(timer_state_to_string, timer_state_from_string, 5, "dead", "failed");
    round_trip(unit_dependency_to_string, unit_dependency_from_string, 31, "Requires", "SliceOf");
    // In the middle of the longest tables, where a swapped line would go unnoticed.
    EXPECT_EQ(service_state_from_string("stop-post"), 14);
    EXPECT_EQ(unit_dependency_from_string("After"), 15);
    EXPECT_EQ(unit_type_from_string("Service"), -EINVAL);
}

TEST(UnitKinds, FactsOfTypes) {
    string may_alias, may_template;
    // Goes one step beyond the range on both sides, which gives 13 digits for 11 types. The digit
    // for a type stands at its number plus one, counted from zero.
    for (int type = -1; type <= _UNIT_TYPE_MAX; type++) {
        may_alias += unit_type_may_alias(UnitType(type)) ? '1' : '0';
        may_template += unit_type_may_template(UnitType(type)) ? '1' : '0';
    }
    EXPECT_EQ(may_alias, "0100111011000");
    // Differs from may_alias in the digit for type 5, which may have aliases but no templates.
    EXPECT_EQ(may_template, "0100110011000");
    EXPECT_STREQ(unit_dbus_interface_from_name("a.automount"), "org.freedesktop.corvane1.Automount");
    EXPECT_EQ(unit_dbus_interface_from_name("automount"), nullptr);
    EXPECT_STREQ(unit_type_to_capitalized_string(UNIT_SLICE), "Slice");
    EXPECT_EQ(unit_type_to_capitalized_string(_UNIT_TYPE_MAX), nullptr);
    EXPECT_EQ(unit_active_state_to_glyph(UNIT_FAILED), GLYPH_TIMES);
    EXPECT_EQ(unit_active_state_to_glyph(UNIT_MAINTENANCE), GLYPH_DOT_HOLLOW);
    EXPECT_EQ(unit_active_state_to_glyph(UnitActiveState(-5)), -EINVAL);
}

TEST(UnitNames, AreTakenApart) {
    struct Case {
        string name;
        int kind;
        string prefix, instance, stem;
    };
    // 247 letters and the 8 characters of ".service" make 255, the most that a name may have. One
    // more "a" in front makes it invalid.
    const string longest = string(247, 'a') + ".service";
    for (const auto &[name, kind, prefix, instance, stem] :
         std::initializer_list<Case>{{"foo.service", UNIT_NAME_PLAIN, "foo", "NULL", "foo"},
                                     {"foo.bar.service", UNIT_NAME_PLAIN, "foo.bar", "NULL", "foo.bar"},
                                     {"foo@.service", UNIT_NAME_TEMPLATE, "foo", "", "foo@"},
                                     {"foo@bar.service", UNIT_NAME_INSTANCE, "foo", "bar", "foo@bar"},
                                     {"foo@@.service", UNIT_NAME_INSTANCE, "foo", "@", "foo@@"},
                                     {"foo@a.b@c.service", UNIT_NAME_INSTANCE, "foo", "a.b@c", "foo@a.b@c"},
                                     {longest, UNIT_NAME_PLAIN, string(247, 'a'), "NULL", string(247, 'a')},
                                     {"a" + longest, 0, "EINVAL", "EINVAL", "EINVAL"},
                                     {"", 0, "EINVAL", "EINVAL", "EINVAL"},
                                     {"foo", 0, "EINVAL", "EINVAL", "EINVAL"},
                                     {".service", 0, "EINVAL", "EINVAL", "EINVAL"},
                                     {"@foo.service", 0, "EINVAL", "EINVAL", "EINVAL"},
                                     {"foo.Service", 0, "EINVAL", "EINVAL", "EINVAL"},
                                     {"foo bar.service", 0, "EINVAL", "EINVAL", "EINVAL"},
                                     {"foo/bar.service", 0, "EINVAL", "EINVAL", "EINVAL"}}) {
        // Tries each combination of kinds as a mask. A name passes when its own kind is among
        // them, so none passes with flags 0, and an invalid name, with kind 0, never does.
        for (int flags = 0; flags <= UNIT_NAME_ANY; flags++)
            EXPECT_EQ(unit_name_is_valid(name.c_str(), UnitNameFlags(flags)), (flags & kind) != 0) << name;
        // The place for the instance may be null when just the kind is wanted.
        EXPECT_EQ(unit_name_to_instance(name.c_str(), nullptr), kind ? kind : -EINVAL) << name;
        EXPECT_EQ(made(unit_name_to_prefix, name.c_str()), prefix);
        EXPECT_EQ(made(unit_name_to_instance, name.c_str()), instance);
        EXPECT_EQ(made(unit_name_to_prefix_and_instance, name.c_str()), stem);
    }
    EXPECT_FALSE(unit_name_is_valid(nullptr, UNIT_NAME_ANY));
    // What stands before the "@" or the suffix is compared, so kind and type may differ. Equal
    // texts that aren't unit names don't match.
    EXPECT_TRUE(unit_name_prefix_equal("foo@bar.service", "foo.socket"));
    EXPECT_FALSE(unit_name_prefix_equal("foo.service", "foobar.service"));
    EXPECT_FALSE(unit_name_prefix_equal("foo", "foo"));
}

TEST(UnitNames, ArePutTogether) {
    EXPECT_EQ(made(unit_name_build, "foo", "a@b", ".socket"), "foo@a@b.socket");
    EXPECT_EQ(made(unit_name_build, "foo", nullptr, ".socket"), "foo.socket");
    // An empty instance isn't the same as none: null makes a plain name, while "" is refused
    // instead of giving foo@.socket.
    EXPECT_EQ(made(unit_name_build, "foo", "", ".socket"), "EINVAL") << "no template";
    EXPECT_EQ(made(unit_name_build, "foo@", nullptr, ".socket"), "EINVAL");
    EXPECT_EQ(made(unit_name_build, "foo", nullptr, "socket"), "EINVAL");
    // 250 letters and the 7 characters of ".socket" make 257, two above the limit.
    EXPECT_EQ(made(unit_name_build, string(250, 'a').c_str(), nullptr, ".socket"), "EINVAL") << "too long";

    EXPECT_EQ(made(unit_name_change_suffix, "foo@bar.socket", ".service"), "foo@bar.service");
    EXPECT_EQ(made(unit_name_change_suffix, "foo.socket", "service"), "EINVAL");
    EXPECT_EQ(made(unit_name_replace_instance, "getty@.service", "tty2"), "getty@tty2.service");
    // All between the first "@" and the last dot is replaced, so "tty1@x" goes as a whole.
    EXPECT_EQ(made(unit_name_replace_instance, "getty@tty1@x.service", "tty2"), "getty@tty2.service");
    EXPECT_EQ(made(unit_name_replace_instance, "getty.service", "tty2"), "EINVAL");
    // The instance isn't escaped on the way, so the space makes the name invalid.
    EXPECT_EQ(made(unit_name_replace_instance, "getty@.service", "a b"), "EINVAL");
    EXPECT_EQ(made(unit_name_template, "getty@tty1.service"), "getty@.service");
    EXPECT_EQ(made(unit_name_template, "getty.service"), "EINVAL");
}

TEST(UnitNames, HoldEscapedTexts) {
    // A slash becomes "-", which is why a real "-" has to be written as \x2d. A dot is escaped at
    // the start and kept elsewhere, and the two UTF-8 bytes of "ü" are escaped one by one.
    for (const auto &[text, escaped] : std::initializer_list<TextCase>{{"foo/bar-baz", "foo-bar\\x2dbaz"},
                                                                       {".hidden.x", "\\x2ehidden.x"},
                                                                       {"a b\\", "a\\x20b\\x5c"},
                                                                       {"über", "\\xc3\\xbcber"},
                                                                       {"", ""}}) {
        EXPECT_EQ(string(OwnedString(unit_name_escape(text.c_str())).get()), escaped);
        EXPECT_EQ(made(unit_name_unescape, escaped.c_str()), text);
    }
    // Upper-case digits can be read, although escaping writes lower-case ones.
    EXPECT_EQ(made(unit_name_unescape, "\\x2D"), "-");
    // The last text is well formed, but its zero byte would end the C string after "foo".
    for (const char *broken : {"\\", "\\x", "\\x2", "\\n", "\\xg0", "foo\\x00bar"})
        EXPECT_EQ(made(unit_name_unescape, broken), "EINVAL") << broken;
}

TEST(UnitNames, HoldPaths) {
    // Slashes at the ends, repeated slashes and "." are dropped, so different spellings of a path
    // share one name. The root, of which nothing would be left, becomes "-".
    for (const auto &[path, escaped] :
         std::initializer_list<TextCase>{{"/dev/sda1", "dev-sda1"},
                                         {"/home/user name/", "home-user\\x20name"},
                                         {"//", "-"},
                                         {"", "-"},
                                         {"/a/./b//c", "a-b-c"},
                                         {"/a/../b", "EINVAL"}})
        EXPECT_EQ(made(unit_name_path_escape, path.c_str()), escaped) << path;
    // Refuses texts that escaping a path wouldn't give: "foo-" would mean "/foo/" and "-foo" would
    // mean "//foo".
    for (const auto &[text, path] : std::initializer_list<TextCase>{{"-", "/"},
                                                                    {"home-a\\x2db", "/home/a-b"},
                                                                    {"", "EINVAL"},
                                                                    {"foo-", "EINVAL"},
                                                                    {"-foo", "EINVAL"},
                                                                    {"a-..-b", "EINVAL"}})
        EXPECT_EQ(made(unit_name_path_unescape, text.c_str()), path) << text;
    EXPECT_EQ(unit_name_path_unescape("home", nullptr), 0);

    EXPECT_EQ(made(unit_name_from_path, "/", ".mount"), "-.mount");
    EXPECT_EQ(made(unit_name_from_path, "/dev/sda1", "device"), "EINVAL");
    EXPECT_EQ(made(unit_name_to_path, "home-user.mount"), "/home/user");
    EXPECT_EQ(made(unit_name_from_path_instance, "fsck", "/dev/sda1", ".service"), "fsck@dev-sda1.service");
    // The name would have 5 + 250 + 8 = 263 characters. It is refused, whereas unit_name_from_path
    // shortens such a name with a hash.
    EXPECT_EQ(made(unit_name_from_path_instance, "fsck", string(250, 'a').c_str(), ".service"),
              "ENAMETOOLONG");
}

TEST(UnitNames, HashPathsThatAreTooLong) {
    // Escaped, the path has 200 + 1 + 48 = 249 characters, and ".mount" brings it to 255, which
    // just fits.
    const string longest = "/" + string(200, 'a') + "/" + string(48, 'b');
    EXPECT_EQ(made(unit_name_from_path, longest.c_str(), ".mount").size(), 255u);
    EXPECT_FALSE(unit_name_is_hashed(made(unit_name_from_path, longest.c_str(), ".mount").c_str()));

    // One more letter makes 256, so the end gives way to "_" and 16 digits. The result has 200 + 1
    // + 31 + 1 + 16 + 6 = 255 characters again.
    const string hashed = made(unit_name_from_path, (longest + "c").c_str(), ".mount");
    // This very name stands in links on disk.
    EXPECT_EQ(hashed, string(200, 'a') + "-" + string(31, 'b') + "_3a10affc4055882b.mount");
    EXPECT_TRUE(unit_name_is_hashed(hashed.c_str()));
    // The end of the path is lost in a hashed name, so there is no way back.
    EXPECT_EQ(made(unit_name_to_path, hashed.c_str()), "ENAMETOOLONG");
    // Both paths have the same beginning, so the digits alone keep their names apart.
    EXPECT_NE(made(unit_name_from_path, (longest + "d").c_str(), ".mount"), hashed);

    // A name that fits isn't hashed, and one without a suffix is invalid at any length.
    EXPECT_EQ(made(unit_name_hash_long, "a.mount"), "EMSGSIZE");
    EXPECT_EQ(made(unit_name_hash_long, string(300, 'a').c_str()), "EINVAL");
    // The form decides, not the content: some text, "_", 16 lower-case hex digits and the suffix.
    EXPECT_TRUE(unit_name_is_hashed("a_0123456789abcdef.mount"));
    EXPECT_FALSE(unit_name_is_hashed("0123456789abcdef.mount"));
    EXPECT_FALSE(unit_name_is_hashed("a_0123456789ABCDEF.mount"));
}

TEST(UnitNames, AreMadeOfWhatUsersType) {
    struct Case {
        string input;
        int flags, result;
        string name, message;
    };
    log_set_target(LOG_TARGET_CONSOLE);
    const string hint = " (maybe you should use corvane-escape?).";
    // The result is 1 when the name differs from the input and 0 when it is taken as it is. A path
    // below /dev becomes a device and other absolute paths a mount, but "/a/../b" isn't
    // normalized, so it is escaped as text, with "-" for each slash, and gets the default suffix.
    // With UNIT_NAME_MANGLE_GLOB a star is kept and no suffix is added to the pattern.
    for (const auto &[input, flags, result, name, message] : std::initializer_list<Case>{
             {"foo", 0, 1, "foo.service", ""},
             {"foo@.socket", 0, 0, "foo@.socket", ""},
             {"/dev/sda1", 0, 1, "dev-sda1.device", ""},
             {"//home/", 0, 1, "home.mount", ""},
             {"/a/../b", 0, 1, "-a-..-b.service",
              "Invalid unit name \"/a/../b\" escaped as \"-a-..-b\"" + hint},
             {"foo bar", 0, 1, "foo\\x20bar.service",
              "Invalid unit name \"foo bar\" escaped as \"foo\\x20bar\"" + hint},
             {"foo*", 0, 1, "foo\\x2a.service",
              "Glob pattern passed to start, but globs are not supported for this.\n"
              "Invalid unit name \"foo*\" escaped as \"foo\\x2a\"."},
             {"foo*", UNIT_NAME_MANGLE_GLOB, 0, "foo*", ""},
             {"foo *", UNIT_NAME_MANGLE_GLOB, 1, "foo\\x20*", "escaped as \"foo\\x20*\""},
             {string(250, 'a'), 0, -EINVAL, "NULL", ""},
             {"", 0, -EINVAL, "NULL", ""}}) {
        OwnedString made;
        const string log = errors_of([&] {
            EXPECT_EQ(unit_name_mangle_with_suffix(input.c_str(), "to start",
                                                   UnitNameMangleFlags(flags | UNIT_NAME_MANGLE_WARN),
                                                   ".service", Out(made)),
                      result)
                << input;
        });
        EXPECT_EQ(made ? made.get() : "NULL", name);
        EXPECT_THAT(log, HasSubstr(message));
        // An empty message means that nothing may be logged, which HasSubstr alone wouldn't
        // notice.
        EXPECT_EQ(log.empty(), message.empty()) << log;
    }
    EXPECT_EQ(errors_of([&] {
                  OwnedString made;
                  unit_name_mangle_with_suffix("foo bar", nullptr, {}, ".service", Out(made));
              }),
              "")
        << "silent unless asked to warn";
}

TEST(UnitNames, AreNotMadeWhenMemoryIsShort) {
    // Escaped, this has 4 + 200 + 1 + 100 = 305 characters before the suffix, so the allocations
    // made for hashing are covered too.
    const string path = "/dev/" + string(200, 'a') + "/" + string(100, 'b');
    for (FailingAllocation nth; nth.again();) {
        OwnedString name;
        const int r = unit_name_mangle_with_suffix(path.c_str(), nullptr, {}, ".service", Out(name));
        // A text that can't be shortened to its length is as good.
        EXPECT_EQ(r, name ? 1 : -ENOMEM);
        // A missing name needs a failed allocation as its reason. The reverse doesn't hold, as the
        // call may succeed in spite of one.
        EXPECT_TRUE(name || nth.failed());
    }
    for (FailingAllocation nth; nth.again();) {
        OwnedString name;
        // The escaped space is there so that the name has something to unescape.
        const int r = unit_name_to_path("home-a\\x20b.mount", Out(name));
        EXPECT_EQ(r, name ? 0 : -ENOMEM);
        EXPECT_TRUE(name || nth.failed());
    }
}

TEST(UnitNames, PlaceSlices) {
    // The parent is found by cutting off the last part after a "-", and a slice with a single part
    // is below "-.slice". That root has no parent, which counts as success without a text. Empty
    // parts as in "a--b", instances and other unit types are refused.
    for (const auto &[slice, parent] : std::initializer_list<TextCase>{{"a-b-c.slice", "a-b.slice"},
                                                                       {"a.slice", "-.slice"},
                                                                       {"-.slice", "NULL"},
                                                                       {"a--b.slice", "EINVAL"},
                                                                       {"-a.slice", "EINVAL"},
                                                                       {"a-.slice", "EINVAL"},
                                                                       {"a@b.slice", "EINVAL"},
                                                                       {"a.service", "EINVAL"}}) {
        EXPECT_EQ(made(slice_build_parent_slice, slice.c_str()), parent);
        EXPECT_EQ(slice_name_is_valid(slice.c_str()), parent != "EINVAL") << slice;
    }
    // made() drops the code of a success, so the 0 for a slice without a parent is checked here.
    char *none;
    EXPECT_EQ(slice_build_parent_slice("-.slice", &none), 0);
    // The root's "-" isn't kept as a prefix, or this would become "--a.slice".
    EXPECT_EQ(made(slice_build_subslice, "-.slice", "a"), "a.slice");
    EXPECT_EQ(made(slice_build_subslice, "a-b.slice", "c"), "a-b-c.slice");
    EXPECT_EQ(made(slice_build_subslice, "a-b.slice", ""), "EINVAL");
}

TEST(UnitNames, HaveBusPaths) {
    // Bytes other than letters and digits become "_" and two hex digits, such as _2e for the dot,
    // since D-Bus allows just letters, digits and "_" in a path element. An element can't be empty
    // either, so an empty name becomes a single "_".
    for (const auto &[name, path] : std::initializer_list<TextCase>{
             {"dbus.service", "/org/freedesktop/corvane1/unit/dbus_2eservice"},
             {"getty@tty1.service", "/org/freedesktop/corvane1/unit/getty_40tty1_2eservice"},
             {"-.mount", "/org/freedesktop/corvane1/unit/_2d_2emount"},
             {"", "/org/freedesktop/corvane1/unit/_"}}) {
        EXPECT_EQ(string(OwnedString(unit_dbus_path_from_name(name.c_str())).get()), path);
        EXPECT_EQ(made(unit_name_from_dbus_path, path.c_str()), name);
    }
    // Paths of other objects, such as jobs, give no unit name.
    EXPECT_EQ(made(unit_name_from_dbus_path, "/org/freedesktop/corvane1/job/1"), "EINVAL");
}

} // namespace
