#include "fundamental/memory-blocks.h"
#include "shared/journal/entry-output.h"
#include "shared/journal/journal-importer.h"
#include "shared/json/json-read.h"
#include "shared/json/json-write.h"
#include "tests/shared/journal/sample-journal.h"
#include "tests/support/pseudo-terminal.h"
#include "tests/support/written-text.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <locale.h>
#include <time.h>
#include <unistd.h>

namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

constexpr uint64_t TIME = 1700000000123456, MONOTONIC = 5000042; // 2023-11-14 22:13:20 UTC
const std::string HEAD = "Nov 14 22:13:20 host prog[7]: ";

struct Shown {
    std::string text;
    int result;
};

struct Display {
    OutputMode mode = OUTPUT_SHORT;
    unsigned flags = 0;
    unsigned n_columns = 80;
    std::vector<const char *> fields = {};
    std::vector<size_t> highlight = {};

    // All entries, with the result of the last one.
    Shown show(std::vector<SampleEntry> entries) const {
        setenv("TZ", "UTC", 1);
        const SampleJournal journal(std::move(entries));
        dual_timestamp time = {};
        cv_id128_t boot_id = {};
        OwnedSet names;
        for (const char *name : fields)
            set_put_strdup(InOut(names), name);
        int r = 0;
        const std::string text = written([&](FILE *f) {
            while (cv_journal_next(journal.reader()) > 0)
                r = show_journal_entry(f, journal.reader(), mode, n_columns, static_cast<OutputFlags>(flags),
                                       names.get(), highlight.empty() ? nullptr : highlight.data(), nullptr,
                                       &time, &boot_id);
        });
        return {text, r};
    }
    // One entry with the usual fields and more.
    Shown show_one(std::vector<std::string> more) const {
        std::vector<std::string> all = {"_HOSTNAME=host", "SYSLOG_IDENTIFIER=prog", "_PID=7", "_COMM=comm"};
        all.insert(all.end(), more.begin(), more.end());
        return show({{TIME, MONOTONIC, all}});
    }
};

TEST(ShortFormats, TimesOfAllModes) {
    for (const auto &[mode, time] : {std::pair{OUTPUT_SHORT, "Nov 14 22:13:20"},
                                     {OUTPUT_SHORT_PRECISE, "Nov 14 22:13:20.123456"},
                                     {OUTPUT_SHORT_ISO, "2023-11-14T22:13:20+00:00"},
                                     {OUTPUT_SHORT_ISO_PRECISE, "2023-11-14T22:13:20.123456+00:00"},
                                     {OUTPUT_SHORT_FULL, "Tue 2023-11-14 22:13:20 UTC"},
                                     {OUTPUT_SHORT_UNIX, "1700000000.123456"},
                                     {OUTPUT_SHORT_MONOTONIC, "[    5.000042]"},
                                     {OUTPUT_SHORT_DELTA, "[    5.000042                ]"},
                                     {OUTPUT_WITH_UNIT, "Tue 2023-11-14 22:13:20 UTC"}})
        EXPECT_EQ((Display{mode}.show_one({"MESSAGE=hello"}).text),
                  std::string(time) + " host prog[7]: hello\n");

    // The source's own times count, where they can be right.
    EXPECT_EQ(Display{OUTPUT_SHORT_UNIX}
                  .show_one({"MESSAGE=a", "_SOURCE_REALTIME_TIMESTAMP=1600000000000001"})
                  .text,
              "1600000000.000001 host prog[7]: a\n");
    EXPECT_EQ((Display{OUTPUT_SHORT_UNIX}.show_one({"MESSAGE=a", "_SOURCE_REALTIME_TIMESTAMP=0"}).text),
              "1700000000.123456 host prog[7]: a\n");
}

TEST(ShortFormats, DistancesBetweenEntries) {
    const cv_id128_t other = CV_ID128("fc2e22bc6ee647b6b90729ab34a250b1");
    EXPECT_EQ((Display{OUTPUT_SHORT_DELTA, OUTPUT_HIDE_HOSTNAME}
                   .show({{TIME, MONOTONIC, {"MESSAGE=a"}},
                          {TIME + 9, MONOTONIC + 1500000, {"MESSAGE=b"}},
                          {TIME + 9, MONOTONIC, {"MESSAGE=c"}},
                          {TIME + 2000009, 7, {"MESSAGE=d"}, other}})
                   .text),
              "[    5.000042                ] unknown: a\n"
              "[    6.500042 <    1.500000 >] unknown: b\n"
              "[    5.000042 <    0.000000 >] unknown: c\n"
              "[    0.000007 <    2.000000*>] unknown: d\n");
}

TEST(ShortFormats, WhoWroteIt) {
    const auto line = [](const Display &display, const std::vector<std::string> &fields) {
        return display.show({{TIME, 0, fields}}).text.substr(strlen("Nov 14 22:13:20"));
    };
    EXPECT_EQ(line({}, {"MESSAGE=a", "_COMM=c", "SYSLOG_PID=3"}), " c[3]: a\n");
    EXPECT_EQ(line({}, {"MESSAGE=a", "_COMM=c", "SYSLOG_IDENTIFIER=a\nNov 14 root"}), " c: a\n");
    EXPECT_EQ(line({}, {"MESSAGE=a", "_HOSTNAME=h", "_COMM=c\033[2J"}), " h unknown: a\n");
    EXPECT_EQ(line({OUTPUT_SHORT, OUTPUT_HIDE_HOSTNAME}, {"MESSAGE=a", "_HOSTNAME=h"}), " unknown: a\n");
    EXPECT_EQ((Display{OUTPUT_WITH_UNIT}
                   .show_one({"MESSAGE=a\nb", "_CORVANE_UNIT=a.service", "_CORVANE_USER_UNIT=b.service"})
                   .text),
              "Tue 2023-11-14 22:13:20 UTC host a.service/b.service[7]: a\n" + std::string(57, ' ') + "b\n");
    EXPECT_EQ((Display{}.show_one({"A=b"}).text), "");
}

TEST(ShortFormats, MessagesAreCutAndCleaned) {
    const std::string indent(HEAD.size(), ' '), wide(400, 'x');
    const struct {
        std::string message;
        unsigned flags, n_columns;
        std::string shown;
        int result;
    } cases[] = {
        {"a\nb", 0, 80, "a\n" + indent + "b\n", 0},
        {"a\nb\nc", 0, 80, "a\n" + indent + "b\n" + indent + "c...\n", 1},
        {"a\nb\nc\nd", 0, 80, "a\n" + indent + "b\n" + indent + "c...\n", 1},
        {"a\nb\nc\nd", OUTPUT_WIDE, 80, "a\n" + indent + "b\n" + indent + "c\n" + indent + "d\n", 0},
        {"a\nb\nc\nd", OUTPUT_FIRST_LINE_ONLY, 80, "a\n", 0},
        {wide, OUTPUT_WIDE, 80, wide + "\n", 0},
        {wide.substr(0, 350), 0, 500, wide.substr(0, 350) + "...\n", 1},
        {"a", 0, 20, "...\n", 1},
        {"a\tb\033[31mc\033[0m\r", 0, 80, "a        bc\n", 0},
        {"a\tb\033[31mc", OUTPUT_NO_LIMITS, 80, "a\tb\033[31mc\n", 0},
        {"\033[2Ja\xff", 0, 80, "[6B blob data]\n", 0},
        {"", 0, 80, "\n", 0},
    };
    for (const auto &[message, flags, n_columns, shown, result] : cases) {
        const Shown found = Display{OUTPUT_SHORT, flags, n_columns}.show_one({"MESSAGE=" + message});
        EXPECT_EQ(found.text, HEAD + shown);
        EXPECT_EQ(found.result, result) << shown;
    }
    EXPECT_EQ((Display{}.show_one({"MESSAGE=" + wide}).text),
              HEAD + std::string(80 - HEAD.size() - 1, 'x') + "…\n");
}

TEST(EntryFormats, WholeEntries) {
    const std::vector<std::string> fields = {"MESSAGE=a\nb", "_X=\xff", "CONFIG_FILE=/etc/x"};
    EXPECT_EQ((Display{OUTPUT_VERBOSE}.show_one(fields).text),
              "Tue 2023-11-14 22:13:20.123456 UTC [s=0;i=1]\n"
              "    _HOSTNAME=host\n    SYSLOG_IDENTIFIER=prog\n    _PID=7\n    _COMM=comm\n"
              "    MESSAGE=a\n            b\n    _X=[1B blob data]\n    CONFIG_FILE=/etc/x\n");
    EXPECT_EQ((Display{OUTPUT_VERBOSE, OUTPUT_NO_LIMITS, 80, {"_X", "Y"}}.show_one(fields).text),
              "Tue 2023-11-14 22:13:20.123456 UTC [s=0;i=1]\n    _X=\xff\n");
    EXPECT_EQ((Display{OUTPUT_VERBOSE}.show_one({"x=1"}).result), -EINVAL);

    EXPECT_EQ((Display{OUTPUT_CAT}.show_one({"MESSAGE=\033[31ma\xff"}).text), "\033[31ma\xff\n");
    EXPECT_EQ((Display{OUTPUT_CAT, 0, 80, {"_PID"}}.show_one({"MESSAGE=a"}).text), "7\n");
}

TEST(EntryFormats, ColorsAndHighlights) {
    setenv("CORVANE_COLORS", "16", 1);
    setenv("CORVANE_URLIFY", "0", 1);
    const std::string red = "\033[0;1;31m", white = "\033[0;1;39m", off = "\033[0m";
    const std::vector<std::string> fields = {"MESSAGE=a\tbcd\nef", "PRIORITY=3"};
    const std::string indent(HEAD.size(), ' ');
    EXPECT_EQ((Display{OUTPUT_SHORT, OUTPUT_COLORS, 80, {}, {3, 7}}.show_one(fields).text),
              HEAD + red + "a        b" + white + "cd" + off + "\n" + indent + red + white + "e" + red + "f" +
                  off + "\n");
    EXPECT_EQ((Display{OUTPUT_CAT, OUTPUT_COLORS, 80, {}, {0, 1}}.show_one(fields).text),
              red + white + "a" + red + "\tbcd\nef" + off + "\n");
    EXPECT_EQ((Display{OUTPUT_SHORT, OUTPUT_COLORS}.show_one({"MESSAGE=a", "PRIORITY=33"}).text),
              HEAD + "a\n");
    EXPECT_EQ((Display{OUTPUT_SHORT, OUTPUT_COLORS}.show_one({"MESSAGE=a", "_TRANSPORT=audit"}).text),
              HEAD + "\033[0;34ma" + off + "\n");
    const std::string edge = "\033[0;90m░░", green = off + " \033[0;32m";
    EXPECT_EQ((Display{OUTPUT_CAT, OUTPUT_WITH_CATALOG}.show_one({"MESSAGE=a"}).text), "a\n");
    EXPECT_EQ((Display{OUTPUT_SHORT, OUTPUT_WITH_CATALOG}
                   .show_one({"MESSAGE=a", "MESSAGE_ID=0027229ca0644181a76c4e92458afa2e"})
                   .text),
              HEAD + "a\n" + edge + " " + off + "\033[0;32mSubject: S" + off + "\n" + edge + green +
                  "Documentation: man:x(1)" + off + "\n" + edge + green + off + "\n" + edge + green + "Body" +
                  off + "\n");
}

TEST(EntryFormats, LinksStandForFilesAndDocumentation) {
    setenv("CORVANE_COLORS", "16", 1);
    setenv("CORVANE_URLIFY", "1", 1);
    const std::string text =
        Display{}
            .show_one({"MESSAGE=/etc/x.conf:7: Unknown", "CONFIG_FILE=/etc/x.conf", "DOCUMENTATION=man:x(1)"})
            .text;
    EXPECT_THAT(text, HasSubstr("\033]8;;man:x(1)\a[🡕]\033]8;;\a \033]8;;file://"));
    EXPECT_THAT(text, HasSubstr("/etc/x.conf\a/etc/x.conf\033]8;;\a:7: Unknown\n"));
    EXPECT_THAT(
        (Display{OUTPUT_SHORT, OUTPUT_NO_LIMITS}.show_one({"MESSAGE=a", "DOCUMENTATION=man:\033[2J"}).text),
        Not(HasSubstr("\033]8")));
}

// What strangers logged can't steer the terminal of who reads it.
// But where the text is asked for as it is.
TEST(EntryFormats, TerminalsGetNoControlCharacters) {
    const std::string evil = "=\033]0;x\a\033[2J\x9b\xc2\x9b\b";
    const SampleJournal journal(
        {{TIME, 1, {"MESSAGE" + evil, "_COMM" + evil, "_HOSTNAME" + evil, "X" + evil}}});
    ASSERT_EQ(cv_journal_next(journal.reader()), 1);
    for (int mode = 0; mode < _OUTPUT_MODE_MAX; mode++)
        for (const OutputFlags flags : {OutputFlags{}, OUTPUT_NO_LIMITS}) {
            PseudoTerminal terminal;
            FILE *f = fdopen(dup(terminal.terminal()), "w");
            dual_timestamp time = {};
            cv_id128_t boot_id = {};
            EXPECT_GE(show_journal_entry(f, journal.reader(), static_cast<OutputMode>(mode), 80, flags,
                                         nullptr, nullptr, nullptr, &time, &boot_id),
                      0);
            fclose(f);
            const std::string output = terminal.output();
            const bool raw = IN_SET(mode, OUTPUT_CAT, OUTPUT_EXPORT) ||
                             (flags && (mode < OUTPUT_JSON || mode > OUTPUT_JSON_SEQ));
            EXPECT_EQ(output.find_first_of("\033\a\b\x9b") != std::string::npos, raw) << mode << output;
        }
}

TEST(EntryFormats, ExportedEntriesCanBeImported) {
    const std::vector<std::string> fields = {"MESSAGE=a\tb", "DATA=x\ny\xff", "DATA=z"};
    const std::string text =
        Display{OUTPUT_EXPORT}
            .show({{TIME, 7, fields},
                   {TIME, 8, {"_SOURCE_REALTIME_TIMESTAMP=7", "_SOURCE_MONOTONIC_TIMESTAMP=7", DAMAGED}},
                   {TIME, 9, {"C=d"}}})
            .text;
    EXPECT_THAT(text,
                HasSubstr("__CURSOR=s=0;i=1\n__REALTIME_TIMESTAMP=1700000000123456\n__MONOTONIC_TIMESTAMP=7\n"
                          "__SEQNUM=1\n__SEQNUM_ID=00000000000000000000000000000000\n"
                          "_BOOT_ID=0027229ca0644181a76c4e92458afa2e\nMESSAGE=a\tb\nDATA\n"));
    JournalImporter importer = {.fd = STDIN_FILENO, .passive = true};
    ASSERT_EQ(journal_importer_push_data(&importer, text.data(), text.size()), 0);
    for (const std::vector<std::string> &expected :
         {fields, {"_SOURCE_REALTIME_TIMESTAMP=7", "_SOURCE_MONOTONIC_TIMESTAMP=7"}, {"C=d"}}) {
        int r;
        while ((r = journal_importer_process_data(&importer)) == 0)
            ;
        ASSERT_EQ(r, 1);
        ASSERT_EQ(importer.iovw.count, expected.size() + 1); // and the boot
        for (size_t i = 0; i < expected.size(); i++)
            EXPECT_EQ(std::string(static_cast<char *>(importer.iovw.iovec[i + 1].iov_base),
                                  importer.iovw.iovec[i + 1].iov_len),
                      expected[i]);
        journal_importer_drop_iovw(&importer);
    }
    journal_importer_cleanup(&importer);
}

TEST(EntryFormats, JsonObjects) {
    const std::vector<std::string> fields = {"MESSAGE=a\"\n",
                                             "FOO=1",
                                             "FOO=2",
                                             "RAW=\xff\1",
                                             "_BOOT_ID=x",
                                             "ABCDE=" + std::string(4090, 'x'),
                                             "SHORT=" + std::string(4089, 'x')};
    const auto parse = [](const std::string &text) {
        OwnedJson object;
        EXPECT_EQ(json_parse(text.c_str(), JsonParseFlags{}, Out(object), nullptr, nullptr), 0) << text;
        return object;
    };
    const OwnedJson object = parse(Display{OUTPUT_JSON}.show_one(fields).text);
    const auto text_of = [&](const char *name) {
        OwnedString text;
        json_variant_format(json_variant_by_key(object.get(), name), JsonFormatFlags{}, Out(text));
        return std::string(text.get());
    };
    EXPECT_EQ(text_of("__REALTIME_TIMESTAMP"), "\"1700000000123456\"");
    EXPECT_EQ(text_of("_BOOT_ID"), "\"0027229ca0644181a76c4e92458afa2e\"");
    EXPECT_EQ(text_of("MESSAGE"), "\"a\\\"\\n\"");
    EXPECT_EQ(text_of("FOO"), "[\"1\",\"2\"]");
    EXPECT_EQ(text_of("RAW"), "[255,1]");
    EXPECT_EQ(text_of("ABCDE"), "null");
    EXPECT_EQ(text_of("SHORT").size(), 4091u);
    EXPECT_EQ(json_variant_elements(object.get()), 2 * (6 + 4 + 5u));
    const OwnedJson few =
        parse((Display{OUTPUT_JSON, OUTPUT_NO_LIMITS, 80, {"ABCDE"}}.show_one(fields).text));
    EXPECT_EQ(json_variant_elements(few.get()), 2 * (6 + 1u));
    EXPECT_EQ(strlen(json_variant_string(json_variant_by_key(few.get(), "ABCDE"))), 4090u);

    EXPECT_THAT((Display{OUTPUT_JSON_SSE}.show_one(fields).text),
                AllOf(StartsWith("data: {"), EndsWith("}\n\n")));
    EXPECT_THAT((Display{OUTPUT_JSON_SEQ}.show_one(fields).text),
                AllOf(StartsWith("\x1e{"), EndsWith("}\n")));
    EXPECT_EQ((Display{OUTPUT_JSON}.show_one({"A=b", DAMAGED}).text), "");
}

TEST(JsonEscape, TextsAndBytes) {
    for (const auto &[value, flags, json] :
         std::initializer_list<std::tuple<std::string, OutputFlags, std::string>>{
             {"\1\2\3", {}, "[ 1, 2, 3 ]"},
             {"a\"b\n\\", {}, "\"a\\\"b\\n\\\\\""},
             {"\1\xff", OUTPUT_NO_LIMITS, "\"\\u0001\xff\""},
             {std::string(4096, 'x'), {}, "null"}})
        EXPECT_EQ(written([&](FILE *f) { json_escape(f, value.data(), value.size(), flags); }), json);
}

} // namespace
