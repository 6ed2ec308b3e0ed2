#include "basic/collections/hash-containers.h"
#include "basic/files/line-reading.h"
#include "basic/io/streams.h"
#include "shared/config/config-files.h"
#include "tests/support/captured-output.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <limits.h>
#include <string>
#include <sys/time.h>
#include <unistd.h>

namespace {

// Every setting that reaches its parser: "[section:line] key=value @line".
std::string seen;

CONFIG_PARSER(record) {
    if (streq(lvalue, "Fatal"))
        return -ENOEXEC;
    if (section)
        seen += "[" + std::string(section) + ":" + std::to_string(section_line) + "] ";
    seen += std::string(lvalue) + "=" + rvalue + " @" + std::to_string(line) + "\n";
    return 0;
}

int look_up(const void *, const char *, const char *key, ConfigParserCallback *ret_parse, int *ret_ltype,
            void **ret_data, void *) {
    if (streq(key, "Impossible"))
        return -EIO;
    const bool known = !startswith(key, "Un") && !startswith(key, "X-");
    *ret_parse = known && !streq(key, "Silent") ? record : nullptr;
    *ret_ltype = 0;
    *ret_data = nullptr;
    return known;
}

int parse(std::string text, const char *sections, ConfigParseFlags flags = {}) {
    seen.clear();
    // The stream takes no empty buffer.
    const OwnedStream f(text.empty() ? fopen("/dev/null", "re") : fmemopen(text.data(), text.size(), "r"));
    return config_parse("a.service", "f", f.get(), sections, look_up, nullptr, flags, nullptr, nullptr);
}

TEST(ConfigFiles, Lines) {
    const struct {
        const char *name, *text;
        const char *settings, *messages = "";
        int result = 1;
        const char *sections = nullptr;
        ConfigParseFlags flags = {};
    } cases[] = {
        {"nothing", "", ""},
        {"comments", "# a\n ; b=c\n\n\t\n", ""},
        {"blanks", " Key \t= value # note \n", "Key=value # note @1\n"},
        {"empty value", "Key=\nKey==\n", "Key= @1\nKey== @2\n"},
        {"no key", "Key\n=value\n", "",
         "f:1: Missing '=', ignoring line.\nf:2: Missing key name before '=', ignoring line.\n"},
        {"unknown keys", "[A]\nUnknown=1\nX-Key=1\nSilent=1\n", "",
         "f:2: Unknown key name 'Unknown' in section 'A', ignoring.\n"},
        {"relaxed", "Unknown=1\n[B]\nKey=1\n", "", "", 1, "A\0", CONFIG_PARSE_RELAXED},

        {"continuation", "Key=a \\\n# comment\n  b\nNext=\n", "Key=a    b @3\nNext= @4\n"},
        {"continued by nothing", "Key=a\\\n\nNext=\n", "Key=a @2\nNext= @3\n"},
        {"continued at the end", "Key=a\\\nb\\", "Key=a b @3\n"},
        {"escaped backslash", "Key=a\\\\\nNext=\\\\\\\nb", "Key=a\\\\ @1\nNext=\\\\ b @3\n"},
        {"byte-order mark", "\xef\xbb\xbf[A]\nKey=1\n", "[A:1] Key=1 @2\n"},
        {"later mark", "\n\xef\xbb\xbfKey=1\n\xef\xbb\xbf=2", "Key=1 @2\n\xef\xbb\xbf=2 @3\n"},

        {"sections", "Key=0\n[A]\nKey=1\n[Extra]\nKey=2\n[X-Vendor]\nKey=3\n[Other]\nKey=4\n[B b]\nKey=5\n",
         "[A:2] Key=1 @3\n[B b:10] Key=5 @11\n",
         "f:1: Assignment outside of section. Ignoring.\nf:8: Unknown section 'Other'. Ignoring.\n", 1,
         "A\0B b\0-Extra\0"},
        {"open header", "Key=1\n[A\nKey=2\n", "Key=1 @1\n", "f:2: Invalid section header '[A'\n", -EBADMSG},
        {"bracket alone", "[", "", "f:1: Invalid section header '['\n", -EBADMSG},
        {"unsafe header", "[A\"b]\n", "", "f:1: Bad characters in section header '[A\"b]'\n", -EBADMSG},

        {"not UTF-8", "Key=1\nKey=\xff\nKey=2\n", "Key=1 @1\n",
         "f:2: String is not UTF-8 clean, ignoring assignment: Key=\xef\xbf\xbd\n"
         "f:2: Failed to parse file: Invalid argument\n",
         -EINVAL, nullptr, CONFIG_PARSE_WARN},
        {"fatal value", "Fatal=1\nKey=2\n", "", "f:1: Failed to parse file: Exec format error\n", -ENOEXEC,
         nullptr, CONFIG_PARSE_WARN},
        {"failing lookup", "Impossible=1\nKey=2\n", "", "", -EIO},
    };
    for (const auto &c : cases) {
        int result = 0;
        const std::string messages = errors_of([&] { result = parse(c.text, c.sections, c.flags); });
        EXPECT_EQ(result, c.result) << c.name;
        EXPECT_EQ(seen, c.settings) << c.name;
        EXPECT_EQ(messages, c.messages) << c.name;
    }
}

TEST(ConfigFiles, LineLengths) {
    const std::string key = "Key=", end = " @1\n";
    EXPECT_EQ(parse(key + std::string(LONG_LINE_MAX - 1 - key.size(), 'x'), nullptr), 1);
    EXPECT_EQ(seen.size(), LONG_LINE_MAX - 1 + end.size());

    int result = 0;
    std::string messages = errors_of(
        [&] { result = parse("A=1\n" + std::string(LONG_LINE_MAX, 'x'), nullptr, CONFIG_PARSE_WARN); });
    EXPECT_EQ(result, -ENOBUFS);
    EXPECT_EQ(messages, "f:1: Line too long\n");

    // Joined lines may be one byte longer.
    const std::string half(LONG_LINE_MAX / 2 - 1, 'x');
    EXPECT_EQ(parse("A=" + half.substr(2) + "\\\n" + half + "y", nullptr), 1);
    EXPECT_EQ(seen.size(), LONG_LINE_MAX + end.size());
    messages =
        errors_of([&] { result = parse("A=" + half + "\\\n" + half + "y", nullptr, CONFIG_PARSE_WARN); });
    EXPECT_EQ(result, -ENOBUFS);
    EXPECT_EQ(messages, "f:2: Continuation line too long\n");
}

TEST(ConfigFiles, MissingAndUnreadableFiles) {
    const ScratchFolder folder;
    struct stat status = {};
    status.st_ino = 1;
    const std::string missing = folder.path("none");
    EXPECT_EQ(errors_of([&] {
                  EXPECT_EQ(config_parse(nullptr, missing.c_str(), nullptr, nullptr, look_up, nullptr,
                                         CONFIG_PARSE_WARN, nullptr, &status),
                            0);
              }),
              "");
    EXPECT_EQ(status.st_ino, 0u);

    const std::string path = folder.link("loop", "loop");
    for (const auto &[flags, message] :
         {std::pair(ConfigParseFlags{}, std::string()),
          std::pair(CONFIG_PARSE_WARN,
                    "Failed to open configuration file '" + path + "': Too many levels of symbolic links\n")})
        EXPECT_EQ(errors_of([&] {
                      EXPECT_EQ(config_parse(nullptr, path.c_str(), nullptr, nullptr, look_up, nullptr, flags,
                                             nullptr, nullptr),
                                -ELOOP);
                  }),
                  message);

    const std::string endless = folder.link("endless", "/dev/zero"); // a device stands for an empty file
    EXPECT_EQ(
        config_parse(nullptr, endless.c_str(), nullptr, nullptr, look_up, nullptr, {}, nullptr, nullptr), 1);

    const std::string huge = folder.file("huge", "");
    ASSERT_EQ(truncate(huge.c_str(), 1ll << 40), 0); // reading its lines would take days
    EXPECT_EQ(config_parse(nullptr, huge.c_str(), nullptr, nullptr, look_up, nullptr, {}, nullptr, nullptr),
              -EFBIG);
}

CONFIG_PARSER(store) {
    *static_cast<int *>(data) = ltype;
    return 0;
}

TEST(ConfigFiles, Tables) {
    int outside = 0, inside = 0;
    const ConfigTableItem table[] = {{nullptr, "Key", store, 1, &outside},
                                     {"A", "Key", store, 2, &inside},
                                     {"A", "Key", store, 3, &inside},
                                     {}};
    char text[] = "Key=\n[A]\nKey=\n[B]\nKey=\n";
    const OwnedStream f(fmemopen(text, strlen(text), "r"));
    EXPECT_EQ(config_parse(nullptr, "f", f.get(), nullptr, config_item_table_lookup, table,
                           CONFIG_PARSE_RELAXED, nullptr, nullptr),
              1);
    EXPECT_EQ(outside, 1);
    EXPECT_EQ(inside, 2);
}

TEST(ConfigFiles, PerfectHashTables) {
    struct Settings {
        int other, nice, top;
    } settings = {};
    static const std::string long_key = "A." + std::string(300, 'k');
    const ConfigPerfItemLookup find = [](const char *key, size_t length) -> const ConfigPerfItem * {
        static constexpr ConfigPerfItem items[] = {{"Service.Nice", store, 5, offsetof(Settings, nice)},
                                                   {"Top", store, 6, offsetof(Settings, top)}};
        EXPECT_EQ(strlen(key), length);
        if (key == long_key)
            return &items[0];
        for (const ConfigPerfItem &item : items)
            if (streq(item.key, key))
                return &item;
        return nullptr;
    };
    const struct {
        const char *section, *key;
        const int *target;
    } cases[] = {{"Service", "Nice", &settings.nice},
                 {nullptr, "Top", &settings.top},
                 {"A", long_key.c_str() + 2, &settings.nice},
                 {"Service", "Top", nullptr},
                 {nullptr, "Nice", nullptr}};
    for (const auto &[section, key, target] : cases) {
        ConfigParserCallback parser = store;
        int ltype = -1;
        void *data = &settings;
        EXPECT_EQ(config_item_perf_lookup(perf_table(find), section, key, &parser, &ltype, &data, &settings),
                  !!target);
        EXPECT_EQ(parser, target ? store : nullptr) << key;
        EXPECT_EQ(data, target) << key;
        EXPECT_EQ(ltype, target == &settings.nice ? 5 : target ? 6 : 0) << key;
    }
}

int parse_many(const ScratchFolder &root, Hashmap **ret_stats, strv *ret_dropins) {
    seen.clear();
    const std::string main_files[] = {root.path("etc/x.conf"), root.path("usr/x.conf")};
    const char *const candidates[] = {main_files[0].c_str(), main_files[1].c_str(), nullptr};
    const char *const directories[] = {"/etc", "/usr", nullptr};
    return config_parse_many(candidates, directories, "x.conf.d", root.path().c_str(), "A\0", look_up, "",
                             ConfigParseFlags{}, nullptr, ret_stats, ret_dropins);
}

TEST(ConfigFiles, DropIns) {
    const ScratchFolder root;
    root.file("usr/x.conf", "[A]\nMain=usr");
    root.file("usr/x.conf.d/10-a.conf", "[A]\nA=usr");
    root.file("usr/x.conf.d/30-c.conf", "[A]\nC=usr");
    root.file("etc/x.conf.d/20-b.conf", "[A]\nB=etc");
    root.link("etc/x.conf.d/30-c.conf", "/dev/null");
    root.file("etc/x.conf.d/40-d.txt", "[A]\nD=etc");

    OwnedHashmap stats;
    OwnedStrings dropins;
    EXPECT_EQ(parse_many(root, Out(stats), Out(dropins)), 0);
    EXPECT_EQ(seen, "[A:1] Main=usr @2\n[A:1] A=usr @2\n[A:1] B=etc @2\n");
    EXPECT_EQ(strv_length(dropins.get()), 3u);
    EXPECT_EQ(hashmap_size(stats.get()), 4u);
    EXPECT_TRUE(hashmap_contains(stats.get(), root.path("usr/x.conf").c_str()));

    // The preferred main file is a drop-in as well: it is read once, in the drop-in's place.
    root.link("etc/x.conf", "x.conf.d/20-b.conf");
    EXPECT_EQ(parse_many(root, nullptr, nullptr), 0);
    EXPECT_EQ(seen, "[A:1] A=usr @2\n[A:1] B=etc @2\n");

    const std::string pipe = root.path("usr/x.conf.d/12.conf"); // nobody will ever write to it
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    EXPECT_EQ(errors_of([&] { EXPECT_EQ(parse_many(root, nullptr, nullptr), 0); }),
              pipe + " is no regular file, ignoring.\n");
    EXPECT_EQ(seen, "[A:1] A=usr @2\n[A:1] B=etc @2\n");
    ASSERT_EQ(unlink(pipe.c_str()), 0);

    root.file("usr/x.conf.d/15.conf", "[A");
    EXPECT_EQ(errors_of([&] { EXPECT_EQ(parse_many(root, nullptr, nullptr), -EBADMSG); }),
              root.path("usr/x.conf.d/15.conf") + ":1: Invalid section header '[A'\n");
    EXPECT_EQ(seen, "[A:1] A=usr @2\n");
}

TEST(ConfigFiles, DaemonsOwnFile) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/etc/corvane", "/usr/lib/corvane"}}, [] {
        for (const auto &[path, text] : {std::pair("/etc/corvane/x.conf", "A=main"),
                                         std::pair("/usr/lib/corvane/x.conf.d/b.conf", "A=vendor"),
                                         std::pair("/usr/lib/corvane/x.conf.d/c.conf", "A=hidden"),
                                         std::pair("/etc/corvane/x.conf.d/c.conf", "A=local")}) {
            (void) mkdir("/usr/lib/corvane/x.conf.d", 0755);
            (void) mkdir("/etc/corvane/x.conf.d", 0755);
            const OwnedStream f(fopen(path, "we"));
            ASSERT_TRUE(f);
            fputs(text, f.get());
        }
        const auto read = [] {
            seen.clear();
            return config_parse_config_file("x.conf", nullptr, look_up, nullptr, CONFIG_PARSE_WARN, nullptr);
        };
        EXPECT_EQ(read(), 0);
        EXPECT_EQ(seen, "A=main @1\nA=vendor @1\nA=local @1\n");

        ASSERT_EQ(symlink("d.conf", "/etc/corvane/x.conf.d/d.conf"), 0);
        EXPECT_EQ(errors_of([&] { EXPECT_EQ(read(), -ELOOP); }),
                  "Failed to open configuration file '/etc/corvane/x.conf.d/d.conf': "
                  "Too many levels of symbolic links\n");
    });
}

TEST(ConfigFiles, NoticeChangedFiles) {
    const ScratchFolder root;
    const std::string main_file = root.file("etc/a.network", "1"),
                      dropin = root.file("usr/a.network.d/x.conf", "2");
    const char *const directories[] = {"/etc", "/usr", nullptr};
    const auto stats = [&](bool check_dropins) {
        OwnedHashmap result;
        EXPECT_EQ(config_get_stats_by_path(".network", root.path().c_str(), ConfFilesFlags{}, directories,
                                           check_dropins, Out(result)),
                  0);
        return result;
    };
    const OwnedHashmap before = stats(true);
    EXPECT_EQ(hashmap_size(before.get()), 2u);
    EXPECT_EQ(hashmap_size(stats(false).get()), 1u);
    EXPECT_TRUE(stats_by_path_equal(before.get(), stats(true).get()));
    EXPECT_FALSE(stats_by_path_equal(before.get(), stats(false).get()));
    EXPECT_TRUE(stats_by_path_equal(nullptr, nullptr));

    const struct timeval times[2] = {};
    ASSERT_EQ(utimes(dropin.c_str(), times), 0);
    EXPECT_FALSE(stats_by_path_equal(before.get(), stats(true).get()));

    ASSERT_EQ(unlink(main_file.c_str()), 0);
    EXPECT_EQ(stats(true).get(), nullptr);
}

TEST(ConfigFiles, RepeatedSections) {
    OwnedHashmap sections;
    unsigned line = 0;
    EXPECT_EQ(_hashmap_by_section_find_unused_line(nullptr, nullptr, &line), 0);
    EXPECT_EQ(line, 1u);

    constexpr hash_ops owning = typed_hash_ops<config_section_hash_func, config_section_compare_func, free>;
    const auto add = [&](const char *file, unsigned at) {
        OwnedConfigSection section;
        EXPECT_EQ(config_section_new(file, at, Out(section)), 0);
        const int r = hashmap_ensure_put(InOut(sections), &owning, section.get(), &sections);
        if (r > 0)
            (void) section.release();
        return r;
    };
    EXPECT_EQ(add("a", 3), 1);
    EXPECT_EQ(add("a", 7), 1);
    EXPECT_EQ(add("b", 12), 1);
    EXPECT_EQ(add("a", 7), 0);
    for (const auto &[file, unused] : {std::pair("a", 8u), std::pair("b", 13u), std::pair("c", 1u),
                                       std::pair(static_cast<const char *>(nullptr), 13u)}) {
        EXPECT_EQ(_hashmap_by_section_find_unused_line(sections.get(), file, &line), 0);
        EXPECT_EQ(line, unused);
    }
    EXPECT_EQ(add("c", UINT_MAX), 1);
    EXPECT_EQ(_hashmap_by_section_find_unused_line(sections.get(), "c", &line), -EFBIG);
}

TEST(ConfigFiles, ShortMemory) {
    const ScratchFolder root;
    root.file("etc/x.conf", "[A]\nKey=a \\\nb");
    root.file("etc/x.conf.d/10.conf", "[A]\nKey=c");
    for (FailingAllocation nth; nth.again();) {
        OwnedHashmap stats;
        OwnedStrings dropins;
        const int r = parse_many(root, Out(stats), Out(dropins));
        EXPECT_TRUE(r == 0 || (r == -ENOMEM && nth.failed())) << r; // a stream can do without its buffer
        EXPECT_EQ(!stats, r < 0);
        EXPECT_EQ(!dropins, r < 0);
        EXPECT_TRUE(r < 0 || seen == "[A:1] Key=a  b @3\n[A:1] Key=c @2\n") << seen;
    }
}

} // namespace
