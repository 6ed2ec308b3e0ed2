/*
 * Runs tables of good and bad texts through the bus library's checks for names, signatures and
 * prefixes, with limits pinned down by values one step to either side. The first tests keep their
 * cases in local arrays walked by a loop, so a new case is a new row. The later ones go both ways
 * through conversions: labels into object paths and back, errno numbers into error names and back.
 * The tests share no objects, but the error map that one of them registers stays registered, as
 * nothing here removes it.
 */
#include "libcorvane/cv-bus/bus-names.h"

#include "fundamental/memory-blocks.h"
#include "libcorvane/cv-bus/bus-error.h"
#include "libcorvane/cv-bus/bus-signature.h"
#include "libcorvane/cv-bus/cv-bus.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <sstream>
#include <string>

namespace {

// A count of zero or less gives the empty string.
std::string repeat(const std::string &text, int n) {
    std::string result;
    while (n-- > 0)
        result += text;
    return result;
}

TEST(BusNames, Valid) {
    // The long names stand at the limits. A path of 65536 characters, slash included, passes and
    // one of 65537 fails. For service and interface names "a." plus 253 letters makes 255 and
    // passes, one letter more fails; member names end at 255 too.
    const struct {
        bool (*is_valid)(const char *name);
        std::string good, bad; // separated by blanks
    } cases[] = {
        {object_path_is_valid, "/ /a /0/_x /a/b " + ("/" + std::string(65535, 'a')),
         "a // /a/ /a//b /a-b " + ("/" + std::string(65536, 'a'))},
        {service_name_is_valid, ":1.42 :1.1example org.example.Foo org.ex-ample a." + std::string(253, 'b'),
         "org :1 : org.1example org..a org.a. .a a." + std::string(254, 'b')},
        {interface_name_is_valid, "a.b a.b1._c a." + std::string(253, 'b'),
         "a a.b-c a.1b :1.2 a..b a. a." + std::string(254, 'b')},
        {member_name_is_valid, "9Foo _x " + std::string(255, 'b'), "Foo.Bar a-b " + std::string(256, 'b')},
    };
    for (const auto &[is_valid, good, bad] : cases) {
        // Null and the empty string are asked for by hand, since a list split at blanks can't hold
        // either.
        EXPECT_FALSE(is_valid(nullptr));
        EXPECT_FALSE(is_valid(""));
        for (const bool expected : {true, false})
            for (std::istringstream names(expected ? good : bad); !names.eof();) {
                // The lists must not end in a blank: that would give one more round with an empty
                // name, which fails among the good ones.
                std::string name;
                names >> name;
                EXPECT_EQ(is_valid(name.c_str()), expected) << name.substr(0, 40);
            }
    }
}

TEST(BusNames, Signatures) {
    // A single is exactly one complete type; a pair is exactly two, the first of them basic, so
    // "sv" is a pair and "vs" isn't. Array and struct depth are counted apart: 32 arrays around 32
    // structs pass, while 33 levels of one kind fail. The whole text may have 255 characters.
    const struct {
        std::string signature;
        bool valid, single, pair;
    } cases[] = {
        {"", true, false, false},
        {"s", true, true, false},
        {"sv", true, false, true},
        {"vs", true, false, false},
        {"sa{sv}", true, false, true},
        {"a{sv}", true, true, false},
        {"a(ss)", true, true, false},
        {"()", false, false, false},
        {"a", false, false, false},
        {"r", false, false, false},
        {"{sv}", false, false, false},
        {"a{vs}", false, false, false},
        {"a{sss}", false, false, false},
        {"(s", false, false, false},
        {repeat("a", 32) + "y", true, true, false},
        {repeat("a", 33) + "y", false, false, false},
        {repeat("(", 32) + "y" + repeat(")", 32), true, true, false},
        {repeat("(", 33) + "y" + repeat(")", 33), false, false, false},
        {repeat("a", 32) + repeat("(", 32) + "y" + repeat(")", 32), true, true, false},
        {std::string(255, 'y'), true, false, false},
        {std::string(256, 'y'), false, false, false},
    };
    for (const auto &[signature, valid, single, pair] : cases) {
        EXPECT_EQ(signature_is_valid(signature.c_str(), false), valid) << signature;
        EXPECT_EQ(signature_is_single(signature.c_str(), false), single) << signature;
        EXPECT_EQ(signature_is_pair(signature.c_str()), pair) << signature;
    }
    // The table refuses a lone dict entry with the flag false; with the flag set it counts as one
    // complete type.
    EXPECT_TRUE(signature_is_single("{sv}", true));
}

TEST(BusNames, Prefixes) {
    // A simple pattern matches the value itself or anything below it, and the match must end at a
    // separator: "/a/b" takes "/a/b/c" but not "/a/bc". The complex path match works both ways,
    // but the shorter side must end in a slash: "/aa/bb/" takes "/aa/" above it and "/aa/bb/cc"
    // below it, yet not "/aa/bb".
    const struct {
        bool (*matches)(const char *pattern, const char *value);
        const char *pattern, *value;
        bool expected;
    } cases[] = {
        {path_simple_pattern, "/a/b", "/a/b", true},
        {path_simple_pattern, "/a/b", "/a/b/c", true},
        {path_simple_pattern, "/a/b", "/a/bc", false},
        {path_simple_pattern, "/", "/x", true},
        {path_simple_pattern, "/a/b", "/a", false},
        {path_complex_pattern, "/aa/bb/", "/", true},
        {path_complex_pattern, "/aa/bb/", "/aa/", true},
        {path_complex_pattern, "/aa/bb/", "/aa/bb/cc", true},
        {path_complex_pattern, "/aa/bb/", "/aa/bb", false},
        {path_complex_pattern, "/aa/bb/", "/aa/b", false},
        {path_complex_pattern, "/aa/", "/aa/bb", true},
        {namespace_simple_pattern, "org.x", "org.x.y", true},
        {namespace_simple_pattern, "org.x", "org.xy", false},
        {namespace_simple_pattern, nullptr, "org", false},
        {namespace_complex_pattern, nullptr, nullptr, true},
    };
    // Null is printed as a dash, since a null char pointer must not be streamed.
    for (const auto &[matches, pattern, value, expected] : cases)
        EXPECT_EQ(matches(pattern, value), expected)
            << (pattern ? pattern : "-") << " " << (value ? value : "-");

    // The result is what follows the prefix and its slash, so equal paths give an empty string and
    // not null. Null means no match.
    EXPECT_STREQ(object_path_startswith("/a/b", "/a"), "b");
    EXPECT_STREQ(object_path_startswith("/a/b", "/a/b"), "");
    EXPECT_STREQ(object_path_startswith("/a/b", "/"), "a/b");
    EXPECT_EQ(object_path_startswith("/foo", "/fo"), nullptr);
    // A prefix with a slash at its end doesn't match, though the text does begin with it; "/"
    // alone is the exception.
    EXPECT_EQ(object_path_startswith("/a/b", "/a/"), nullptr);
    // The two bytes of the accented letter are escaped one by one, in lower-case hex.
    OwnedString escaped(bus_address_escape("a b\xc3\xa9/-"));
    EXPECT_STREQ(escaped.get(), "a%20b%c3%a9/-");
}

TEST(BusNames, PathsOfNamedThings) {
    OwnedString path, name, a, b;
    // The dot is byte 0x2e, hence "_2e". Decoding with the same prefix gives the label back.
    ASSERT_EQ(cv_bus_path_encode("/units", "a.b", Out(path)), 0);
    EXPECT_STREQ(path.get(), "/units/a_2eb");
    EXPECT_EQ(cv_bus_path_decode(path.get(), "/units", Out(name)), 1);
    EXPECT_STREQ(name.get(), "a.b");
    // The prefix itself counts as a match with an empty label, which differs from the 0 and null
    // of a foreign path.
    EXPECT_EQ(cv_bus_path_decode("/units", "/units", Out(name)), 1);
    EXPECT_STREQ(name.get(), "");
    EXPECT_EQ(cv_bus_path_decode("/other", "/units", Out(name)), 0);
    EXPECT_EQ(name.get(), nullptr);

    // Each percent sign takes one label. A digit at the start of a label is escaped ('1' is 0x31),
    // and an empty label becomes "_", which together with the literal "_end" gives "__end".
    ASSERT_EQ(cv_bus_path_encode_many(Out(path), "/x/%/y/%_end", "1a", ""), 0);
    EXPECT_STREQ(path.get(), "/x/_31a/y/__end");
    EXPECT_EQ(cv_bus_path_encode_many(Out(path), "/x/%", nullptr), -EINVAL);
    EXPECT_EQ(cv_bus_path_decode_many("/x/_31a/y/__end", "/x/%/y/%_end", Out(a), Out(b)), 1);
    EXPECT_STREQ(a.get(), "1a");
    EXPECT_STREQ(b.get(), "");
    // In turn: a wrong fixed part, a missing suffix, a component too many, and an end too short
    // for the suffix. Null is accepted where a label isn't wanted.
    for (const char *other : {"/x/a/z/b_end", "/x/a/y/b", "/x/a/y/b_end/c", "/x/a/y/_en"})
        EXPECT_EQ(cv_bus_path_decode_many(other, "/x/%/y/%_end", nullptr, nullptr), 0) << other;
}

// ---- Errors ----

TEST(BusError, NamesAndNumbers) {
    // The maps are static because the registration outlives this test.
    static const cv_bus_error_map more[] = {{"test.Added", EDOM}, CV_BUS_ERROR_MAP_END};
    static const cv_bus_error_map bad[] = {{"test.Zero", 0}, CV_BUS_ERROR_MAP_END};
    static const cv_bus_error_map empty[] = {CV_BUS_ERROR_MAP_END};
    // A new map gives 1 and a known one 0. An entry with error 0 is refused, since 0 would mean
    // success; a map with nothing but its end mark is accepted.
    EXPECT_EQ(cv_bus_error_add_map(more), 1);
    EXPECT_EQ(cv_bus_error_add_map(more), 0);
    EXPECT_EQ(cv_bus_error_add_map(bad), -EINVAL);
    EXPECT_EQ(cv_bus_error_add_map(empty), 1);
    // Names that no map knows give EIO, and no name at all gives EINVAL. "test.Added" is found
    // only because the map was registered above.
    const struct {
        const char *name;
        int error;
    } names[] = {
        {"System.Error.ENOENT", ENOENT},
        {"System.Error.ENONSENSE", EIO},
        {"org.freedesktop.corvane1.UnitMasked", ERFKILL},
        {"org.freedesktop.DBus.Error.ServiceUnknown", EHOSTUNREACH}, // the last one of the last map
        {"org.freedesktop.DBus.Error.Failed", EACCES},
        {"test.Added", EDOM},
        {"test.Unknown", EIO},
        {nullptr, EINVAL},
    };
    for (const auto &[name, error] : names)
        EXPECT_EQ(bus_error_name_to_errno(name), error) << name;

    // Either sign is accepted, and the result is negative. The way back can end at another number,
    // as several share a name: EPERM becomes AccessDenied, which reads back as EACCES.
    const struct {
        int error;
        const char *name, *message;
        int back;
    } numbers[] = {
        {-EPERM, "org.freedesktop.DBus.Error.AccessDenied", "Operation not permitted", EACCES},
        {ETIME, "org.freedesktop.DBus.Error.Timeout", "Timer expired", ETIMEDOUT},
        {EBADR, "System.Error.EBADR", "Invalid request descriptor", EBADR},
        {41, "org.freedesktop.DBus.Error.Failed", "Unknown error 41", EACCES},
    };
    for (const auto &[error, name, message, back] : numbers) {
        // A fresh error for each row, since a filled one refuses to be set again.
        BusError e;
        EXPECT_EQ(cv_bus_error_set_errno(&e, error), -abs(error));
        EXPECT_STREQ(e.name, name);
        EXPECT_STREQ(e.message, message);
        EXPECT_EQ(cv_bus_error_get_errno(&e), back);
    }
}

TEST(BusError, FillingCopyingAndMoving) {
    BusError e, copy, moved;
    EXPECT_EQ(cv_bus_error_set(&e, nullptr, "x"), 0);
    EXPECT_FALSE(bus_error_is_dirty(&e));
    // Without a place to store the error, its number is still returned.
    EXPECT_EQ(cv_bus_error_set(nullptr, BUS_ERROR_ACCESS_DENIED, nullptr), -EACCES);
    // The %m must show the ENOENT that is passed in, not the ENOTTY that happens to be in errno,
    // and errno must come out unchanged.
    errno = ENOTTY;
    EXPECT_EQ(cv_bus_error_set_errnof(&e, ENOENT, "No %s: %m", "door"), -ENOENT);
    EXPECT_EQ(errno, ENOTTY);
    EXPECT_STREQ(e.message, "No door: No such file or directory");
    EXPECT_EQ(cv_bus_error_set(&e, "a.b", nullptr), -EINVAL); // the first one stays
    EXPECT_STREQ(BusErrorText(&e, 0).text, "No door: No such file or directory");
    EXPECT_EQ(cv_bus_error_copy(&copy, &e), -ENOENT);
    // The formatted message is duplicated, so both errors can be freed on their own.
    EXPECT_NE(copy.message, e.message);
    // Moving empties the source, which is why copy can be filled again below.
    EXPECT_EQ(cv_bus_error_move(&moved, &copy), -ENOENT);
    EXPECT_FALSE(cv_bus_error_is_set(&copy));
    const cv_bus_error constant{BUS_ERROR_ACCESS_DENIED, "because", 0};
    EXPECT_EQ(cv_bus_error_copy(&copy, &constant), -EACCES);
    // Constant texts are shared by pointer instead of being duplicated.
    EXPECT_EQ(copy.message, constant.message);
    // For access denied the text is a fixed one, and "because" isn't shown.
    EXPECT_STREQ(BusErrorText(&copy, 0).text, "Access denied");
    EXPECT_TRUE(cv_bus_error_has_names(&copy, "x.y", BUS_ERROR_ACCESS_DENIED));
    EXPECT_FALSE(bus_error_is_unknown_service(&copy));
}

} // namespace
