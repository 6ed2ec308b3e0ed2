/*
 * Checks how boot entries are read from a folder that plays the boot partition, then sorted,
 * titled, matched with the loader's own list and printed, and also how tries are read from file
 * names, tokens chosen and partitions found. The fixture gives a test a fresh folder and an empty
 * config. A test writes its files first and then loads them, since finding, selecting and showing
 * work on the entries that loading put into the config. The partition test needs real mounts and
 * runs isolated instead.
 */
#include "shared/boot-loader/boot-entries.h"

#include "basic/io/streams.h"
#include "shared/boot-loader/boot-entry-tokens.h"
#include "shared/boot-loader/boot-partitions.h"
#include "tests/support/captured-output.h"
#include "tests/support/file-system-image.h"
#include "tests/support/isolated-case.h"
#include "tests/support/program-image.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/mount.h>

using std::operator""s;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

void put(const std::string &path, const std::string &content) {
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    std::ofstream(path) << content;
}

// The folder serves as a partition in some tests and as the root of an installation in another, so
// nothing in it is made beforehand.
class BootEntries : public testing::Test {
protected:
    // mkdtemp writes the final name over the six X, so this must be an array that can be changed.
    char folder[32] = "/tmp/boot-XXXXXX";
    std::string esp;
    // Starts out empty so that TearDown can free it even after a test that loads nothing.
    BootConfig config = BOOT_CONFIG_NULL;

    void SetUp() override {
        ASSERT_TRUE(mkdtemp(folder));
        esp = folder;
        // Colours and translated messages would change the texts that the tests compare.
        setenv("CORVANE_COLORS", "0", 1);
        setenv("LC_ALL", "C", 1);
    }
    void TearDown() override {
        boot_config_free(&config);
        std::filesystem::remove_all(folder);
    }
    void entry(const std::string &name, const std::string &text) {
        put(esp + "/loader/entries/" + name, text);
    }
    std::vector<std::string> ids() const {
        std::vector<std::string> all;
        for (size_t i = 0; i < config.n_entries; i++)
            all.emplace_back(config.entries[i].id);
        return all;
    }
    std::string shown(JsonFormatFlags format) {
        testing::internal::CaptureStdout();
        // EXPECT and not ASSERT, because ASSERT returns without a value and this method has to
        // return a string.
        EXPECT_EQ(show_boot_entries(&config, format), 0);
        fflush(stdout);
        return testing::internal::GetCapturedStdout();
    }
};

} // namespace

TEST_F(BootEntries, AreReadSortedAndShown) {
    entry("old+3-1.conf",
          "title Linux\nsort-key os\nversion 6.1\nlinux old\n# a comment\n\nlinux /a/../b\ninitrd /boot/\n");
    entry("new.CONF", "title Linux\nsort-key os\nversion 6.2\nlinux /new\ninitrd a\ninitrd /b\noptions a "
                      "b\noptions c\nodd x\n");
    entry("plain.conf", "title Plain\n");
    entry(".hidden.conf", "title Hidden\n");
    entry("bad name.conf", "title Bad\n");
    put(esp + "/EFI/Linux/uki.efi", program_image({{".linux", "x"},
                                                   {".initrd", "x"},
                                                   {".osrel", "ID=small\nVERSION_ID=7\nNAME=Small\n"},
                                                   {".cmdline", " quiet \n"}}));
    put(esp + "/EFI/Linux/text.efi", "no image");
    put(esp + "/loader/loader.conf", "timeout 3\ndefault PLAIN*\nfuture x\n");
    put(esp + "/new", "kernel");
    // One file under two names must give one entry. With the hidden file, the bad name and the
    // text that is no image left out, four remain.
    std::filesystem::create_hard_link(esp + "/loader/entries/plain.conf", esp + "/loader/entries/again.conf");

    const std::string problems = errors_of([&] { ASSERT_EQ(boot_config_load(&config, folder, nullptr), 0); });
    EXPECT_THAT(problems, HasSubstr("loader.conf:3: Unknown line 'future', ignoring."));
    EXPECT_THAT(problems,
                HasSubstr("old+3-1.conf:7: Path in field 'linux' is not normalized, ignoring: /a/../b"));
    EXPECT_THAT(problems, HasSubstr("text.efi"));
    ASSERT_EQ(config.n_entries, 4u) << problems << testing::PrintToString(ids());
    // Of the two with the sort key os the newer version comes first, and the entry without a key
    // or version comes last.
    EXPECT_THAT(ids(),
                ElementsAre("new.CONF", "old.conf", "uki.efi", testing::AnyOf("plain.conf", "again.conf")));
    EXPECT_STREQ(config.timeout, "3");
    const BootEntry &old = config.entries[1], &uki = config.entries[2];
    EXPECT_STREQ(boot_entry_title(&old), "Linux (6.1)");
    EXPECT_STREQ(old.kernel, "/old");
    EXPECT_EQ(old.initrd, nullptr);
    EXPECT_EQ(old.tries_left, 3u);
    EXPECT_EQ(old.tries_done, 1u);
    EXPECT_STREQ(uki.id_old, "small-7");
    EXPECT_STREQ(uki.kernel, "/EFI/Linux/uki.efi");
    EXPECT_STREQ(uki.options[0], "quiet");

    // "old" stands for old.conf, which is thereby marked as reported; "auto-windows" becomes a new
    // entry, and "other" is dropped, so four entries become five.
    char loader[][16] = {"old", "auto-windows", "other"};
    char *reported[] = {loader[0], loader[1], loader[2], nullptr};
    EXPECT_EQ(boot_config_augment_from_loader(&config, reported, true), 0);
    ASSERT_EQ(config.n_entries, 5u);
    EXPECT_TRUE(config.entries[1].reported_by_loader);
    EXPECT_EQ(boot_config_select_special_entries(&config, true), 0);
    const bool names_the_default = ids()[3] == "plain.conf"; // the folder's order decides between two names
    // The pattern PLAIN* ignores case and finds plain.conf at index 3. If the file was read as
    // again.conf, nothing matches and the first entry is the default.
    EXPECT_EQ(config.default_entry, names_the_default ? 3 : 0);
    EXPECT_EQ(config.selected_entry, -1);

    const std::string text = shown(JSON_FORMAT_OFF), root = folder;
    // The root ends without a slash, yet two appear, because one is added before a path that has
    // its own. /new was written above and gets no remark, unlike the two missing initrds.
    EXPECT_THAT(text,
                HasSubstr("        title: Linux (6.2) " + std::string(names_the_default ? "" : "(default) ") +
                          "(not reported/new)\n           id: new.CONF\n       source: " + root +
                          "//loader/entries/new.CONF\n     sort-key: os\n"
                          "      version: 6.2\n        linux: " +
                          root +
                          "//new\n"
                          "       initrd: " +
                          root +
                          "//a (No such file or directory)\n"
                          "               " +
                          root + "//b (No such file or directory)\n      options: a b c\n"));
    EXPECT_THAT(text, HasSubstr("        tries: 3 left; 1 done\n"));
    EXPECT_THAT(text, HasSubstr("         type: Automatic\n        title: Windows Boot Manager\n"));
    EXPECT_THAT(shown({}), HasSubstr(R"("type":"type2","id":"uki.efi")"));
}

TEST_F(BootEntries, OfTheSameTitleAreToldApart) {
    entry("a.conf", "title Linux\nversion 1\n");
    entry("b.conf", "title Linux\nversion 1\n");
    entry("c.conf", "title Linux\nversion 2\n");
    // The same folder is passed in the other place this time, as the second partition and without
    // a first.
    ASSERT_EQ(boot_config_load(&config, nullptr, folder), 0);
    std::vector<std::string> titles;
    for (size_t i = 0; i < config.n_entries; i++)
        titles.emplace_back(boot_entry_title(config.entries + i));
    // The version is enough to single out c.conf. The other two share title and version, so their
    // ids are added as well.
    EXPECT_THAT(titles, ElementsAre("Linux (2)", "Linux (1) (b.conf)", "Linux (1) (a.conf)"));
    // Allocated with strdup because the config owns its strings and TearDown frees them.
    config.entry_selected = strdup("B.conf");
    EXPECT_EQ(boot_config_find(&config, "@Saved"), 1);
    EXPECT_EQ(boot_config_find(&config, "@other"), -1);
    // The pattern fits b.conf at index 1 and a.conf at index 2, and the first one wins.
    EXPECT_EQ(boot_config_find(&config, "[ab].conf"), 1);
}

TEST(BootEntryNames, CarryCounters) {
    // UINT_MAX means that the name has no such counter. Just the last plus sign can begin one, and
    // what follows must be numbers right up to .conf; otherwise the name stays whole, as with
    // a+5x.conf.
    const struct {
        const char *name, *stripped;
        unsigned left, done;
    } cases[] = {{"a+5-2.conf", "a.conf", 5, 2},
                 {"a+3.conf", "a.conf", 3, UINT_MAX},
                 {"a+b+1.conf", "a+b.conf", 1, UINT_MAX},
                 {"a+b.conf", "a+b.conf", UINT_MAX, UINT_MAX},
                 {"a+5-x.conf", "a+5-x.conf", UINT_MAX, UINT_MAX},
                 {"a+5x.conf", "a+5x.conf", UINT_MAX, UINT_MAX},
                 {"a+5-2", "a+5-2", UINT_MAX, UINT_MAX}};
    OwnedString stripped;
    unsigned left, done;
    for (const auto &c : cases) {
        ASSERT_EQ(boot_filename_extract_tries(c.name, Out(stripped), &left, &done), 0);
        EXPECT_STREQ(stripped.get(), c.stripped);
        EXPECT_EQ(left, c.left) << c.name;
        EXPECT_EQ(done, c.done) << c.name;
    }
    // One more than INT_MAX is refused instead of being wrapped or cut.
    EXPECT_EQ(boot_filename_extract_tries("a+2147483648.conf", Out(stripped), &left, &done), -ERANGE);
}

TEST_F(BootEntries, HaveATokenOfTheInstallation) {
    const cv_id128_t machine = CV_ID128("0123456789abcdef0123456789abcdef");
    // Gives the error as text, or the token with its type. The call writes the type back, so the
    // result shows what AUTO settled on.
    const auto token = [&](BootEntryTokenType type, bool random, cv_id128_t id = {}) {
        OwnedString text;
        const int r = boot_entry_token_ensure(folder, "/etc/kernel", id, random, &type, Out(text));
        return r < 0 ? std::to_string(r) : text.get() + ":"s + boot_entry_token_type_to_string(type);
    };
    EXPECT_EQ(token(BOOT_ENTRY_TOKEN_AUTO, false), std::to_string(-EINVAL));
    put(esp + "/etc/os-release", "IMAGE_ID=..\nID=small\n");
    // IMAGE_ID=.. can't serve as a file name, so ID is taken. With a random machine id the
    // system's name is preferred, and with a lasting one the machine id.
    EXPECT_EQ(token(BOOT_ENTRY_TOKEN_AUTO, true, machine), "small:os-id");
    EXPECT_EQ(token(BOOT_ENTRY_TOKEN_AUTO, false, machine), "0123456789abcdef0123456789abcdef:machine-id");
    EXPECT_EQ(token(BOOT_ENTRY_TOKEN_OS_IMAGE_ID, false, machine), std::to_string(-EINVAL));
    put(esp + "/etc/kernel/entry-token", "mine\n");
    // A token file outweighs the rest for AUTO, but a type that is asked for by name, as below,
    // passes it by.
    EXPECT_EQ(token(BOOT_ENTRY_TOKEN_AUTO, false, machine), "mine:literal");
    EXPECT_EQ(token(BOOT_ENTRY_TOKEN_OS_ID, false, machine), "small:os-id");

    BootEntryTokenType type = BOOT_ENTRY_TOKEN_AUTO;
    OwnedString text;
    EXPECT_EQ(parse_boot_entry_token_type("literal:x", &type, InOut(text)), 0);
    EXPECT_STREQ(text.get(), "x");
    EXPECT_EQ(boot_entry_token_ensure("/", nullptr, machine, false, &type, InOut(text)), 0);
    for (const char *bad : {"literal:", "literal:a/b", "literal:..", "auto", "x"})
        EXPECT_EQ(parse_boot_entry_token_type(bad, &type, InOut(text)), -EINVAL) << bad;
    EXPECT_EQ(parse_boot_entry_token_type("os-id", &type, InOut(text)), 0);
    // A type that isn't literal also clears the text, so the x from before can't be taken for its
    // token.
    EXPECT_EQ(text.get(), nullptr);
}

TEST(BootPartitions, AreVerified) {
    // The mounts below happen in a mount namespace of their own, so the system that runs the tests
    // doesn't see them.
    run_isolated({.namespaces = CLONE_NEWNS, .writable = {"/mnt"}}, [] {
        const FileSystemImage image("ext4", 4);
        if (!image)
            GTEST_SKIP() << image.problem();
        const std::string inside = image.path() + "/inside";
        std::filesystem::create_directory(inside);
        OwnedString path;
        // Starts at 7 so that the zero expected later must have been written by the call.
        uint32_t number = 7;
        const auto find = [&](const char *root, const char *place) {
            return find_esp_and_warn(root, place, 0, Out(path), &number, nullptr, nullptr, nullptr, nullptr);
        };
        EXPECT_EQ(find(nullptr, image.path().c_str()), -ENODEV); // it has another type
        EXPECT_EQ(find(nullptr, inside.c_str()), -ENODEV);
        EXPECT_EQ(find(nullptr, "/proc"), -ENODEV);
        EXPECT_EQ(find(nullptr, "/nowhere/at/all"), -ENOENT);
        setenv("CORVANE_RELAX_ESP_CHECKS", "1", 1);
        EXPECT_EQ(find(nullptr, image.path().c_str()), 0);
        EXPECT_EQ(path.get(), image.path());
        EXPECT_EQ(number, 0u);
        unsetenv("CORVANE_RELAX_ESP_CHECKS");

        // In another tree the devices don't matter.
        std::filesystem::create_directories("/mnt/efi");
        // /mnt/efi is an ordinary folder so far. Once the image is bound to it, the same call
        // finds it.
        EXPECT_EQ(find("/mnt", nullptr), -ENOKEY);
        ASSERT_EQ(mount(image.path().c_str(), "/mnt/efi", nullptr, MS_BIND, nullptr), 0);
        EXPECT_EQ(find("/mnt", nullptr), 0);
        EXPECT_STREQ(path.get(), "/mnt/efi");
        EXPECT_EQ(find_xbootldr_and_warn("/mnt", nullptr, 0, Out(path), nullptr, nullptr), -ENOKEY);

        // The variable must hold an absolute path to a folder. /etc is taken although it is no
        // boot partition, so a path given this way skips the checks of the file system.
        for (const auto &[place, result] :
             {std::pair{"efi", -EINVAL}, {"/etc/passwd", -ENOTDIR}, {"/etc", 0}}) {
            setenv("CORVANE_ESP_PATH", place, 1);
            EXPECT_EQ(find(nullptr, nullptr), result) << place;
        }
    });
}
