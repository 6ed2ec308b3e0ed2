/*
 * Checks the path from textual hardware rules to looked-up properties. A test writes rule files
 * below a scratch folder, hwdb_update compiles them into one binary file, and the cv_hwdb
 * functions open that file, seek a name and enumerate what matched. The fixture's folder is shared
 * by these steps, so sources have to be written before the update, and the update has to run
 * before a lookup. Other tests cover strict updates, links, reloading and damaged databases.
 */
#include "fundamental/memory-blocks.h"
#include "libcorvane/cv-hwdb/hardware-database-file.h"
#include "libcorvane/cv-hwdb/hardware-database.h"
#include "shared/hardware/hardware-database-compiler.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <gmock/gmock.h>
#include <random>
#include <sys/stat.h>
#include <unistd.h>

namespace {

using std::string;
using testing::HasSubstr;

class HardwareDatabase : public testing::Test {
protected:
    void source(const string &name, const string &text) { folder.file("usr/lib/vorn/hwdb.d/" + name, text); }
    int update(bool strict = false, bool compat = false) {
        return hwdb_update(folder.path().c_str(), nullptr, strict, compat);
    }
    // "A=1 B=2 ", in the order of the lookup.
    string properties(const char *modalias) const { return properties(modalias, database); }
    // Gives an error as its name, such as "EINVAL", so that a test can compare failures and
    // results alike. No match is not an error but an empty string. Enumeration has to end with 0;
    // a negative end is reported as a failure of the test.
    static string properties(const char *modalias, const string &path) {
        OwnedHwdb hwdb;
        int r = cv_hwdb_new_from_path(path.c_str(), Out(hwdb));
        if (r >= 0)
            r = cv_hwdb_seek(hwdb.get(), modalias);
        if (r < 0)
            return strerrorname_np(-r);
        string found;
        for (const char *key, *value; (r = cv_hwdb_enumerate(hwdb.get(), &key, &value)) > 0;)
            found += string(key) + "=" + value + " ";
        EXPECT_EQ(r, 0);
        return found;
    }

    // Has to be declared before the database path, which is computed from it, since members are
    // initialised in order of declaration.
    ScratchFolder folder;
    const string database = folder.path("etc/vorn/hwdb.bin");
};

TEST_F(HardwareDatabase, PatternsGiveProperties) {
    // A comment after a value is dropped, and only the first "=" splits, so ID_B becomes "x=y".
    // Two patterns in a row share the properties that follow.
    source("10.hwdb", "# comment\n"
                      "usb:v046D*\n  \t ID_A=1 # one\n ID_B=x=y\n\n"
                      "usb:v046Dp0A37*\nusb:other\n ID_A=2\n\n"
                      "*:dvd:*\n ID_DVD=\n\n"
                      "pci:v[12]?\n ID_C=3\n\n"
                      "pci:v1\n ID_C=4\n\n"
                      "abc\n X=1\n\nabd\n X=2\n\nab\n X=3\n");
    // The lookups have to be the same in both formats. "usb:v046Dp0A37d0001" matches both usb
    // patterns with a star, and the later ID_A=2 replaces ID_A=1 while ID_B stays. "pci:v[12]?"
    // needs two characters after the "v": "pci:v23" fits, "pci:v33" fails at the set, and "pci:v1"
    // gets only its own ID_C=4. "a" is merely a shared beginning of other patterns and has no
    // properties.
    for (const bool compat : {false, true}) {
        ASSERT_EQ(update(true, compat), 0);
        for (const auto &[modalias, found] : std::initializer_list<std::pair<const char *, const char *>>{
                 {"usb:v046Dp0A37d0001", "ID_A=2 ID_B=x=y "},
                 {"usb:v046D", "ID_A=1 ID_B=x=y "},
                 {"usb:other", "ID_A=2 "},
                 {"usb:othe", ""},
                 {"a:dvd:b", "ID_DVD= "},
                 {"pci:v1", "ID_C=4 "},
                 {"pci:v23", "ID_C=3 "},
                 {"pci:v33", ""},
                 {"ab", "X=3 "},
                 {"abc", "X=1 "},
                 {"abd", "X=2 "},
                 {"a", ""},
                 {"", ""}})
            EXPECT_EQ(properties(modalias), found) << modalias;
    }
}

TEST_F(HardwareDatabase, LaterFilesAndLinesWin) {
    // Written before 10.hwdb on purpose: the file names decide the order, not the time of writing.
    source("20.hwdb", "a*\n A=20\n\nabc\n B=20\n");
    source("10.hwdb", "abc\n A=10\n B=first\n B=10\n\nab*\n C=1\n\na*\n C=2\n");
    folder.file("etc/vorn/hwdb.d/30.hwdb", "abc\n C=30\n");
    source("30.hwdb", "abc\n C=hidden\n");
    source("40.hwdb", "abc\n C=masked\n");
    // A link to /dev/null in etc masks the file of the same name in usr/lib, so C=masked must not
    // appear.
    folder.link("etc/vorn/hwdb.d/40.hwdb", "/dev/null");
    ASSERT_EQ(update(), 0);
    // The later line wins even if its pattern is less exact. For "abc", A=10 gives way to A=20
    // from "a*" in 20.hwdb, and C goes from 1 to 2 and then to 30, as the 30.hwdb in etc replaces
    // the one in usr/lib. "abx" misses the exact records and keeps C=2, which stands after C=1 in
    // 10.hwdb.
    EXPECT_EQ(properties("abc"), "A=20 C=30 B=20 ");
    EXPECT_EQ(properties("abx"), "A=20 C=2 ");

    struct stat status;
    ASSERT_EQ(stat(database.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode, S_IFREG | 0444u);
}

TEST_F(HardwareDatabase, BadLinesAreLeftOut) {
    source("10.hwdb", " EARLY=1\n"
                      "unused\n\n"
                      "a\n NOVALUE\n =empty\n A=1\nb\n B=1\n\n"
                      "last\n");
    const string errors = errors_of([&] { EXPECT_EQ(update(true), 0); });
    for (const char *message :
         {"10.hwdb:1: Match expected but got indented property \" EARLY=1\", ignoring line.",
          "10.hwdb:3: Property expected, ignoring record with no properties.",
          "10.hwdb:5: Key-value pair expected but got \" NOVALUE\", ignoring.",
          "10.hwdb:6: Empty key in \" =empty\", ignoring.",
          "10.hwdb:8: Property or empty line expected, got \"b\", ignoring record.",
          "10.hwdb:9: Match expected but got indented property \" B=1\", ignoring line.",
          "10.hwdb:11: Property expected, ignoring record with no properties."})
        EXPECT_THAT(errors, HasSubstr(message));
    EXPECT_EQ(properties("a"), "A=1 ");
    EXPECT_EQ(properties("b"), "");
}

TEST_F(HardwareDatabase, OnlyStrictnessMindsUnreadableFiles) {
    source("10.hwdb", "a\n A=1\n");
    folder.folder("usr/lib/vorn/hwdb.d/05.hwdb"); // opens, but can't be read
    // One line of more than 1 MiB, too long for the reader.
    source("06.hwdb", "b\n A=" + string(1024 * 1024, 'x') + "\n");
    EXPECT_EQ(update(), 0);
    EXPECT_EQ(properties("a"), "A=1 ");
    // Removed so that the next lookup can only see what the strict update wrote. Strictness
    // changes the result to an error, but the records that could be read are still written.
    unlink(database.c_str());
    EXPECT_EQ(update(true), -ENOBUFS);
    EXPECT_EQ(properties("a"), "A=1 ");
}

TEST_F(HardwareDatabase, WithoutSourcesThereIsNone) {
    EXPECT_EQ(update(), 0);
    // A database left from earlier sources has to go, or its properties would outlive the rules
    // they came from.
    folder.file("etc/vorn/hwdb.bin", "old");
    EXPECT_EQ(update(), 0);
    EXPECT_FALSE(folder.has("etc/vorn/hwdb.bin"));
}

TEST_F(HardwareDatabase, StaysInTheTreeWhereLinksLeadOut) {
    const ScratchFolder host;
    source("10.hwdb", "a\n A=1\n");
    folder.folder("etc");
    // The link's target is an absolute path outside the tree. Update and query both have to
    // resolve it below the given root: the first must not write to the other folder, and the
    // second has to find what was written.
    ASSERT_EQ(symlink(host.path().c_str(), folder.path("etc/vorn").c_str()), 0);
    ASSERT_EQ(update(), 0);
    EXPECT_FALSE(host.has("hwdb.bin"));
    testing::internal::CaptureStdout();
    EXPECT_EQ(hwdb_query("a", folder.path().c_str()), 0);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "A=1\n");
}

TEST_F(HardwareDatabase, AGetEndsAnEnumeration) {
    source("10.hwdb", "a\n A=1\n");
    ASSERT_EQ(update(), 0);
    OwnedHwdb hwdb;
    ASSERT_EQ(cv_hwdb_new_from_path(database.c_str(), Out(hwdb)), 0);
    const char *key, *value;
    EXPECT_EQ(cv_hwdb_get(hwdb.get(), "a", "A", &value), 0);
    EXPECT_STREQ(value, "1");
    EXPECT_EQ(cv_hwdb_get(hwdb.get(), "a", "B", &value), -ENOENT);
    // The get has dropped the position of any enumeration, so a new seek is needed before
    // properties can be listed again.
    EXPECT_EQ(cv_hwdb_enumerate(hwdb.get(), &key, &value), -EAGAIN);
    EXPECT_EQ(cv_hwdb_seek(hwdb.get(), "a"), 0);
    EXPECT_EQ(cv_hwdb_enumerate(hwdb.get(), &key, &value), 1);
    EXPECT_EQ(cv_hwdb_enumerate(hwdb.get(), &key, &value), 0);
}

TEST_F(HardwareDatabase, TheFirstOfTheSystemIsUsedUntilItChanges) {
    source("10.hwdb", "a\n A=1\n B=2\n");
    ASSERT_EQ(update(), 0);
    testing::internal::CaptureStdout();
    EXPECT_EQ(hwdb_query("a", folder.path().c_str()), 0);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "A=1\nB=2\n");
    EXPECT_EQ(hwdb_query("a", "/nowhere"), -ENOENT);

    const string text = text_of_file(database);
    // Works on the system's own paths, hence the mount namespace with empty directories in their
    // place.
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/etc/vorn", "/usr/lib/vorn", "/etc/corvane"}}, [&] {
        OwnedHwdb hwdb;
        EXPECT_EQ(cv_hwdb_new(Out(hwdb)), -ENOENT);
        // The stream is a temporary, so the file is closed and complete before the next statement
        // opens it.
        const auto write = [&](const char *path) { std::ofstream(path) << text; };
        write("/usr/lib/vorn/hwdb.bin");
        ASSERT_EQ(cv_hwdb_new(Out(hwdb)), 0);
        EXPECT_FALSE(hwdb_should_reload(hwdb.get()));
        write("/etc/vorn/hwdb.bin");
        const timespec old[2] = {};
        // The file in /etc takes precedence over the one in use, although its time is set back to
        // 1970. A check that only looked for a newer time would miss it.
        utimensat(AT_FDCWD, "/etc/vorn/hwdb.bin", old, 0);
        EXPECT_TRUE(hwdb_should_reload(hwdb.get()));
        ASSERT_EQ(cv_hwdb_new(Out(hwdb)), 0);
        EXPECT_FALSE(hwdb_should_reload(hwdb.get()));
        unlink("/etc/vorn/hwdb.bin");
        unlink("/usr/lib/vorn/hwdb.bin");
        // With no database left at all, the open one still counts as outdated.
        EXPECT_TRUE(hwdb_should_reload(hwdb.get()));
    });
    EXPECT_FALSE(hwdb_should_reload(nullptr));
}

TEST_F(HardwareDatabase, DamageIsNoticed) {
    // "usb:v0416" matches all five patterns, so the lookup passes through a star, a question mark
    // and a set, the places where damaged data can lead it astray.
    source("10.hwdb", "usb:v*\n A=1\n\nusb:v04*\n B=2\n\nusb:v04?6*\nusb:v04[12]6*\n*\n C=3\n");
    ASSERT_EQ(update(), 0);
    string sound = text_of_file(database);
    const string damaged = folder.path("damaged");
    const auto found_in = [&](const string &text) {
        folder.file("damaged", text);
        return properties("usb:v0416", damaged);
    };
    EXPECT_EQ(found_in(sound), properties("usb:v0416"));
    // One byte more than the header's file_size is enough for a refusal.
    EXPECT_EQ(found_in(sound + '\0'), "EINVAL");
    EXPECT_EQ(found_in(sound.substr(0, 79)), "EIO");

    // With a last page that is full, reading on leaves the mapping.
    HwdbHeader header;
    memcpy(&header, sound.data(), sizeof header);
    sound.resize(4096);
    // The padding changes the length of the file, so file_size has to follow, or the file would be
    // refused before any lookup.
    header.file_size = sound.size();
    memcpy(sound.data(), &header, sizeof header);
    ASSERT_EQ(found_in(sound), properties("usb:v0416"));

    // A tree that bites its own tail.
    string circle = sound;
    // Looks in steps of 8 bytes for child entries: a wildcard character, seven zero bytes, then
    // the offset of the child. That offset is replaced by the root's, so following the wildcard
    // leads back to the start, and the lookup has to give up instead of running forever. The test
    // for a zero character is needed because strchr also finds the terminator of its string.
    for (size_t at = sizeof header; at + sizeof(HwdbChild) < sizeof header + header.nodes_length; at += 8)
        if (strchr("*?[", circle[at]) && circle[at] && circle.compare(at + 1, 7, string(7, '\0')) == 0)
            memcpy(&circle[at + 8], &header.nodes_root, sizeof header.nodes_root);
    EXPECT_EQ(found_in(circle), "EBADMSG");

    // The fixed seed gives the same 3000 files in every run, so a failure can be repeated.
    std::mt19937 random(1);
    for (int i = 0; i < 3000; i++) {
        string text = sound;
        // Overwrites one to four bytes, since n counts down to 0 from at most 3. The first 40
        // bytes of the file stay as they are.
        for (int n = random() % 4; n >= 0; n--)
            text[40 + random() % (header.nodes_length)] = static_cast<char>(random());
        (void) found_in(text);
    }
}

} // namespace
