#include "basic/terminal/display-glyphs.h"
#include "basic/terminal/locale-names.h"
#include "basic/text/string-vector.h"
#include "tests/support/isolated-case.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <locale.h>
#include <sched.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <thread>

namespace {

TEST(LocaleVariables, SimplifiedAgainstLang) {
    char *values[_VARIABLE_LC_MAX] = {};
    values[VARIABLE_LANG] = strdup("de_DE.UTF-8");
    values[VARIABLE_LC_TIME] = strdup("de_DE.UTF-8");
    values[VARIABLE_LC_PAPER] = strdup("");
    values[VARIABLE_LC_NUMERIC] = strdup("C");
    locale_variables_simplify(values);
    EXPECT_NE(values[VARIABLE_LANG], nullptr);
    EXPECT_EQ(values[VARIABLE_LC_TIME], nullptr);
    EXPECT_EQ(values[VARIABLE_LC_PAPER], nullptr);
    EXPECT_STREQ(values[VARIABLE_LC_NUMERIC], "C");
    locale_variables_free(values);
    values[VARIABLE_LANG] = strdup("");
    locale_variables_simplify(values);
    EXPECT_STREQ(values[VARIABLE_LANG], "");
    locale_variables_free(values);
    EXPECT_EQ(locale_variable_from_string("LC_IDENTIFICATION"), 13);
}

TEST(LocaleNames, ValidAndInstalled) {
    EXPECT_TRUE(locale_is_valid("de_DE.UTF-8@euro"));
    for (const char *bad : {"", "a/b", "a\"b", "..", "a\nb", "\xff"})
        EXPECT_FALSE(locale_is_valid(bad)) << bad;
    EXPECT_FALSE(locale_is_valid(std::string(128, 'a').c_str()));
    EXPECT_EQ(locale_is_installed("C"), 1);
    EXPECT_EQ(locale_is_installed("xx_XX.UTF-8"), 0);
}

// The C library's archive with the given names, some numbers of which can be spoiled.
std::string archive(const std::vector<std::string> &names, uint32_t count_added = 0,
                    uint32_t name_offset_added = 0) {
    // Unused entries end the search of the library, which needs a prime number of them.
    constexpr uint32_t header_size = 56, entry_size = 12, count = 7,
                       strings = header_size + count * entry_size;
    std::vector<uint32_t> numbers = {
        0xde020109, 0, header_size, 0, count + count_added, strings, 0, 0, strings, 0, 0, strings, 0, 0};
    std::string texts;
    for (const std::string &name : names) {
        numbers.insert(numbers.end(),
                       {0, strings + static_cast<uint32_t>(texts.size()) + name_offset_added, 1});
        texts += name + '\0';
    }
    numbers.resize(strings / sizeof(uint32_t));
    return std::string(reinterpret_cast<char *>(numbers.data()), strings) + texts;
}

int list(const std::string &archive_bytes, std::vector<std::string> *ret) {
    FILE *f = fopen("/usr/lib/locale/locale-archive", "w");
    fwrite(archive_bytes.data(), 1, archive_bytes.size(), f);
    fclose(f);
    OwnedStrings locales;
    const int r = get_locales(Out(locales));
    ret->assign(locales.get(), locales.get() + strv_length(locales.get()));
    return r;
}

TEST(ListingLocales, FromArchiveAndFolders) {
    run_isolated({.namespaces = CLONE_NEWNS, .writable = {"/usr/lib/locale"}}, [] {
        std::vector<std::string> found;
        const auto times = [&](const char *name) { return std::count(found.begin(), found.end(), name); };
        mkdir("/usr/lib/locale/yy_YY.utf8", 0755);
        EXPECT_EQ(list(archive({"C.utf8", "POSIX", "xx_XX.utf8"}), &found), 0);
        EXPECT_EQ(times("C.UTF-8"), locale_is_installed("C.UTF-8"));
        EXPECT_EQ(times("POSIX"), 0);
        EXPECT_EQ(times("xx_XX.UTF-8") + times("yy_YY.UTF-8"), 0); // listed, but they don't load
        EXPECT_TRUE(std::is_sorted(found.begin(), found.end()));
        setenv("CORVANE_LIST_NON_UTF8_LOCALES", "1", true);
        EXPECT_EQ(list(archive({"POSIX", "POSIX"}), &found), 0);
        EXPECT_EQ(times("POSIX"), 1);
    });
}

TEST(ListingLocales, ADamagedArchiveIsRefused) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/usr/lib/locale"}}, [] {
        std::vector<std::string> found;
        std::string other_magic = archive({"C"}), open_end = archive({"C"});
        other_magic[0]++;
        open_end.pop_back();
        for (const std::string &bytes :
             {std::string("short"), other_magic, open_end, archive({"C"}, 1000), archive({"C"}, 3),
              archive({"C"}, UINT32_MAX - 7), archive({"C"}, 0, 1 << 30)})
            EXPECT_EQ(list(bytes, &found), -EBADMSG) << bytes.size();
    });
}

TEST(Utf8Output, DecidedByLocaleAndEnvironment) {
    const struct {
        const char *variable, *value;
        bool utf8;
    } cases[] = {
        {"LANG", nullptr, true},   {"LANG", "C", false},         {"LC_ALL", "POSIX", false},
        {"LANG", "C.UTF-8", true}, {"CORVANE_UTF8", "0", false}, {"LANG", "xx_XX", true},
    };
    for (const auto &[variable, value, utf8] : cases)
        run_in_child([&, variable = variable, value = value, utf8 = utf8] {
            for (const char *name : {"LC_ALL", "LC_CTYPE", "LANG", "CORVANE_UTF8"})
                unsetenv(name);
            if (value)
                setenv(variable, value, true);
            // Another thread gets an answer without fixing that of the process.
            std::thread([&] {
                EXPECT_EQ(is_locale_utf8(), !strcmp(variable, "CORVANE_UTF8") ? utf8 : true);
            }).join();
            EXPECT_EQ(is_locale_utf8(), utf8) << variable << "=" << (value ? value : "");
            EXPECT_STREQ(setlocale(LC_ALL, nullptr), "C") << "the program's own locale has changed";
            EXPECT_STREQ(special_glyph(GLYPH_RIGHT), utf8 ? "\u2192" : "->");
            EXPECT_STREQ(special_glyph_full(GLYPH_RIGHT, true), "\u2192");
        });
}

TEST(Glyphs, EmojiDependOnTheTerminal) {
    const struct {
        const char *emoji, *term, *shown;
    } cases[] = {{nullptr, "xterm", "\U0001F642"},
                 {nullptr, "linux", ":-)"},
                 {nullptr, nullptr, ":-)"},
                 {"1", "linux", "\U0001F642"},
                 {"0", "xterm", ":-)"}};
    for (const auto &[emoji, term, shown] : cases)
        run_in_child([&, emoji = emoji, term = term, shown = shown] {
            setenv("CORVANE_UTF8", "1", true);
            emoji ? setenv("CORVANE_EMOJI", emoji, true) : unsetenv("CORVANE_EMOJI");
            term ? setenv("TERM", term, true) : unsetenv("TERM");
            EXPECT_STREQ(special_glyph(GLYPH_FACE_SMILE), shown);
            EXPECT_STRNE(special_glyph(GLYPH_GLOBE), nullptr);
        });
    EXPECT_EQ(special_glyph(_GLYPH_INVALID), nullptr);
}

} // namespace
