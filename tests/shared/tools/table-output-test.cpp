/*
 * Builds small tables and compares their text and JSON forms character by character. shown() and
 * as_json() make the two strings, and with_output() runs a test in a child with fixed locale, time
 * zone, terminal type and colours, so the results do not depend on the machine's settings. The
 * tests go from single cells through widths, sorting, colours and vertical layout to errors.
 * Making a string does not use a table up: several tests change a setting and format the same
 * table again, and the change must show.
 */
#include "shared/tools/table-output.h"

#include "basic/net/ip-address.h"
#include "basic/terminal/terminal-output.h"
#include "basic/time/time-values.h"
#include "libcorvane/cv-id128/identifier.h"
#include "tests/support/captured-output.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/isolated-case.h"
#include "tests/support/pseudo-terminal.h"

#include <deque>
#include <locale.h>
#include <sys/sysmacros.h>
#include <unistd.h>

namespace {

std::string shown(const OwnedTable &t) {
    OwnedString text;
    EXPECT_EQ(table_format(t.get(), Out(text)), 0);
    // Text may be null, which would not do for a std::string, so it counts as empty.
    return text ? text.get() : "";
}

std::string as_json(const OwnedTable &t) {
    OwnedJson json;
    OwnedString text;
    EXPECT_EQ(table_to_json(t.get(), Out(json)), 0);
    // Without flags the JSON has no spaces or line breaks, which the expected strings rely on. A
    // positive return is fine too.
    EXPECT_GE(json_variant_format(json.get(), JsonFormatFlags{}, Out(text)), 0);
    return text ? text.get() : "";
}

// Colours and the character set are settled once in each process.
void with_output(const char *colors, const std::function<void()> &body) {
    run_in_child([&] {
        // The check marks, ellipses and wide characters in the expected texts need a UTF-8 locale,
        // and the timestamps need UTC.
        setlocale(LC_ALL, "C.UTF-8");
        setenv("CORVANE_COLORS", colors, true);
        setenv("TZ", "UTC", true);
        setenv("TERM", "xterm", true);
        body();
    });
}

// value points to data of just the kind that type stands for, as a void pointer carries no type to
// check. text is the cell as printed, without the final newline.
struct Cell {
    TableDataType type;
    const void *value;
    const char *text, *json;
};

// Keeps a copy for as long as the process runs and returns its address. A deque does not move its
// elements when it grows at the end, so addresses given out earlier stay valid; a vector's would
// not. There is one deque for each Value, so write uint64_t{512} rather than 512 where the cell
// needs 64 bits.
template <typename Value> const void *stored(Value value) {
    static std::deque<Value> values;
    return &values.emplace_back(value);
}

TEST(TableOutput, EveryTypeOfCell) {
    const in_addr_union v4 = {.in = {htonl(0xc0000201)}}, v6 = {.in6 = IN6ADDR_LOOPBACK_INIT};
    // Times are in microseconds since 1970; day is 2012-09-22 14:34:22 UTC.
    constexpr uint64_t second = 1'000'000, day = 1348324462 * second;
    constexpr cv_id128_t id = CV_ID128("00112233445566778899aabbccddeeff");
    static const char *const words[] = {"a", "b", nullptr}, *const none[] = {nullptr};
    // Text and JSON may differ for the same value. Mode 0100644 prints only its permission bits,
    // 0644, while JSON has the whole number, 33188. Some types have a value for "unset" that gives
    // empty text and null: UINT64_MAX does so for TABLE_SIZE and TABLE_BPS but is an ordinary
    // number for TABLE_UINT64. Signal 0 still prints as SIG0 though its JSON is null, and an
    // interface index without a name falls back to its number.
    const Cell cells[] = {
        {TABLE_EMPTY, nullptr, "", "null"},
        {TABLE_STRING, "a b", "a b", "\"a b\""},
        {TABLE_STRING, nullptr, "", "null"},
        {TABLE_HEADER, "head", "HEAD", "\"head\""},
        {TABLE_FIELD, "Boot ID", "Boot ID:", "\"Boot ID\""},
        {TABLE_STRV, words, "a\nb", "[\"a\",\"b\"]"},
        {TABLE_STRV, none, "", "[]"},
        {TABLE_STRV_WRAPPED, words, "a b", "[\"a\",\"b\"]"},
        {TABLE_PATH, "/usr//lib", "/usr//lib", "\"/usr//lib\""},
        {TABLE_PATH_BASENAME, "/usr/lib/", "lib", "\"/usr/lib/\""},
        {TABLE_PATH_BASENAME, "/", "/", "\"/\""},
        {TABLE_BOOLEAN, stored(true), "yes", "true"},
        {TABLE_BOOLEAN_CHECKMARK, stored(false), "✗", "false"},
        {TABLE_TIMESTAMP, stored(day), "Sat 2012-09-22 14:34:22 UTC", "1348324462000000"},
        {TABLE_TIMESTAMP_UTC, stored(uint64_t{0}), "-", "0"},
        {TABLE_TIMESTAMP_RELATIVE, stored(USEC_INFINITY), "-", "null"},
        {TABLE_TIMESTAMP_DATE, stored(day), "Sat 2012-09-22", "1348324462000000"},
        {TABLE_TIMESPAN, stored(90 * second + 5), "1min 30.000005s", "90000005"},
        {TABLE_TIMESPAN_MSEC, stored(90 * second + 5), "1min 30.000s", "90000005"},
        {TABLE_SIZE, stored(uint64_t{1536}), "1.5K", "1536"},
        {TABLE_SIZE, stored(uint64_t{512}), "512B", "512"},
        {TABLE_SIZE, stored(UINT64_MAX), "", "null"},
        {TABLE_BPS, stored(uint64_t{100'000'000}), "100Mbps", "100000000"},
        {TABLE_BPS, stored(UINT64_MAX), "", "null"},
        {TABLE_INT8, stored(int8_t{-128}), "-128", "-128"},
        {TABLE_INT64, stored(INT64_MIN), "-9223372036854775808", "-9223372036854775808"},
        {TABLE_UINT16, stored(uint16_t{65535}), "65535", "65535"},
        {TABLE_UINT64, stored(UINT64_MAX), "18446744073709551615", "18446744073709551615"},
        {TABLE_UINT32_HEX, stored(0xabcu), "abc", "2748"},
        {TABLE_PERCENT, stored(42), "42%", "42"},
        {TABLE_IFINDEX, stored(1), "lo", "1"},
        {TABLE_IFINDEX, stored(987654), "987654", "987654"},
        {TABLE_IFINDEX, stored(0), "", "null"},
        {TABLE_IN_ADDR, &v4, "192.0.2.1", "[192,0,2,1]"},
        {TABLE_IN6_ADDR, &v6, "::1", "[0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,1]"},
        {TABLE_ID128, &id, "00112233445566778899aabbccddeeff", "\"00112233445566778899aabbccddeeff\""},
        {TABLE_UUID, &id, "00112233-4455-6677-8899-aabbccddeeff", "\"00112233-4455-6677-8899-aabbccddeeff\""},
        {TABLE_UID, stored(uid_t{7}), "7", "7"},
        {TABLE_GID, stored(gid_t{65535}), "", "null"},
        {TABLE_PID, stored(pid_t{0}), "", "null"},
        {TABLE_SIGNAL, stored(15), "SIGTERM", "15"},
        {TABLE_SIGNAL, stored(0), "SIG0", "null"},
        {TABLE_MODE, stored(mode_t{0100644}), "0644", "33188"},
        {TABLE_MODE, stored(static_cast<mode_t>(-1)), "", "null"},
        {TABLE_MODE_INODE_TYPE, stored(mode_t{S_IFSOCK}), "sock", "49152"},
        {TABLE_MODE_INODE_TYPE, stored(mode_t{0}), "", "0"},
        {TABLE_DEVNUM, stored(dev_t{makedev(8, 300)}), "8:300", "[8,300]"},
        {TABLE_DEVNUM, stored(dev_t{0}), "", "null"},
    };
    with_output("0", [&] {
        for (const auto &[type, value, text, json] : cells) {
            SCOPED_TRACE(type);
            const OwnedTable t(table_new_raw(1));
            // The first row is the header. It is hidden from the text below, but JSON still takes
            // the field name "x" from it.
            ASSERT_EQ(table_add_many(t.get(), TABLE_HEADER, "x"), 0);
            ASSERT_EQ(table_add_cell(t.get(), nullptr, type, value), 0);
            table_set_header(t.get(), false);
            EXPECT_EQ(shown(t), std::string(text) + "\n");
            EXPECT_EQ(as_json(t), std::string("[{\"x\":") + json + "}]");
        }
    });
}

TEST(TableOutput, FitsItsWidth) {
    static const char *const words[] = {"network-online.target", "sysinit.target", "local-fs.target",
                                        nullptr};
    // Widths count columns on the screen, not characters or bytes. Seven wide characters and
    // ".service" take 14 + 8 = 22 columns, and the combining accent takes none. At width 30 SIZE
    // keeps its 4, two separators take 2, and the other columns get 12 each; the shortened name is
    // five wide characters, the ellipsis and "e", again 12. Width 0 sets no limit. Width 2 cannot
    // be met: three columns of one character with separators need 5.
    const struct {
        size_t width, height;
        const char *text;
    } cases[] = {
        {0, SIZE_MAX,
         "UNIT                   SIZE AFTER\n"
         "日本語サービス.service 1.5K network-online.target sysinit.target local-fs.target\n"
         "a\u0301.mount                   - x\n"
         "                            y\n"
         "                            z\n"},
        {50, SIZE_MAX,
         "UNIT                   SIZE AFTER\n"
         "日本語サービス.service 1.5K network-online.target\n"
         "                            sysinit.target\n"
         "                            local-fs.target\n"
         "a\u0301.mount                   - x\n"
         "                            y\n"
         "                            z\n"},
        {30, 2,
         "UNIT         SIZE AFTER\n"
         "日本語サー…e 1.5K network-onl…\n"
         "                  sysinit.tar…\n"
         "a\u0301.mount         - x\n"
         "                  y…\n"},
        {2, 1, "… … …\n… … …\n… - …\n"},
    };
    static const char *const letters[] = {"x", "y", "z", nullptr};
    with_output("0", [&] {
        for (const auto &[width, height, text] : cases) {
            const OwnedTable t = table_new("unit", "size", "after");
            // The alignment applies to the size cell just before it, and the size in the next row
            // follows suit: its dash stands below the K of 1.5K.
            ASSERT_EQ(table_add_many(t.get(), TABLE_STRING, "日本語サービス.service", TABLE_SIZE,
                                     uint64_t{1536}, TABLE_SET_ALIGN_PERCENT, 100u, TABLE_STRV_WRAPPED, words,
                                     TABLE_STRING, "a\u0301.mount", TABLE_SIZE, UINT64_MAX, TABLE_STRV,
                                     letters),
                      0);
            table_set_width(t.get(), width);
            // At height 2 the third line of a cell is dropped, and the ellipsis in "y…" marks the
            // cut.
            table_set_cell_height_max(t.get(), height);
            // UINT64_MAX is an unset size with no text of its own, so the dash appears in its
            // place.
            table_set_ersatz_string(t.get(), TABLE_ERSATZ_DASH);
            EXPECT_EQ(shown(t), text) << width;
        }
    });
}

TEST(TableOutput, CapitalsCanBeTakenBack) {
    with_output("0", [] {
        const OwnedTable t = table_new("name");
        TableCell *cell = table_get_cell(t.get(), 0, 0);
        // The first formatting matters: it produces the capitals once, so the second one shows
        // that they are not kept after the setting changes.
        EXPECT_EQ(shown(t), "NAME\n");
        ASSERT_EQ(table_set_uppercase(t.get(), cell, false), 1);
        EXPECT_EQ(shown(t), "name\n");
    });
}

TEST(TableOutput, SortsAndSelects) {
    with_output("0", [] {
        const OwnedTable t = table_new("name", "on", "n");
        for (const auto &[name, on, n] : {std::tuple{"b", 1, 2}, {"c", 0, 10}, {"a", 1, 10}})
            ASSERT_EQ(table_add_many(t.get(), TABLE_STRING, name, TABLE_BOOLEAN, on, TABLE_INT, n), 0);
        // Columns count from 0, so this sorts by "on" and then by "n". Numbers compare as numbers:
        // 2 comes before 10, which as text would be the other way round.
        ASSERT_EQ(table_set_sort(t.get(), 1, 2), 0);
        EXPECT_EQ(shown(t), "NAME ON  N\nc    no  10\nb    yes 2\na    yes 10\n");
        // Only "on" is reversed, so yes comes first while "n" still rises within it. Hiding the
        // column does not stop it from deciding the order.
        ASSERT_EQ(table_set_reverse(t.get(), 1, true), 0);
        ASSERT_EQ(table_hide_column_from_display(t.get(), 1), 0);
        EXPECT_EQ(shown(t), "NAME N\nb    2\na    10\nc    10\n");
        ASSERT_EQ(table_set_json_field_name(t.get(), 2, "count"), 1);
        // JSON has the same order and leaves out the hidden column, and the name set for column 2
        // replaces its header text.
        EXPECT_EQ(as_json(t), "[{\"name\":\"b\",\"count\":2},{\"name\":\"a\",\"count\":10},"
                              "{\"name\":\"c\",\"count\":10}]");
        // Null takes the name away again and returns 1. Column 3 never had one, so there the
        // result is 0.
        EXPECT_EQ(table_set_json_field_name(t.get(), 2, nullptr), 1);
        EXPECT_EQ(table_set_json_field_name(t.get(), 3, nullptr), 0);
        // The columns are added to those already on display, name and n, and one may appear twice.
        // That gives name, n, on, name.
        ASSERT_EQ(table_set_display(t.get(), 1, 0), 0);
        table_set_header(t.get(), false);
        EXPECT_EQ(shown(t), "b 2  yes b\na 10 yes a\nc 10 no  c\n");
    });
}

TEST(TableOutput, ColoursAndLinks) {
    with_output("16", [] {
        const OwnedTable t = table_new("ab", "c");
        const char *const lines[] = {"x", "y", nullptr};
        // Each TABLE_SET_ entry applies to the cell before it: the link to "z", the first red to
        // the list and the second to "q".
        ASSERT_EQ(table_add_many(t.get(), TABLE_STRING, "z", TABLE_SET_URL, "u:z", TABLE_STRV, lines,
                                 TABLE_SET_COLOR, ANSI_RED, TABLE_STRING, "q", TABLE_SET_BOTH_COLORS,
                                 ANSI_RED, TABLE_EMPTY),
                  0);
        // The header's underline covers the separator as well. Padding after "z" stays outside the
        // link, and the list's second line leaves the first column blank. For "q" both the padding
        // and the separator behind it are red, and the empty cell is grey.
        EXPECT_EQ(shown(t), "\033[0;4mAB\033[0m\033[0;4m \033[0m\033[0;4mC\033[0m\n"
                            "\033]8;;u:z\az\033]8;;\a  \033[0;31mx\033[0m\n"
                            "   \033[0;31my\033[0m\n" // not a link without a text
                            "\033[0;31mq \033[0m\033[0;31m \033[0m\033[0;90m \033[0m\n");
    });
}

TEST(TableOutput, VerticalTables) {
    with_output("0", [] {
        const OwnedTable t(table_new_vertical());
        EXPECT_EQ(as_json(t), "{}");
        // Fields and values come in pairs, one pair to a line, with the names aligned to the
        // right.
        ASSERT_EQ(table_add_many(t.get(), TABLE_FIELD, "Boot ID", TABLE_STRING, "abc", TABLE_FIELD, "Up",
                                 TABLE_INT, 5),
                  0);
        EXPECT_EQ(shown(t), "Boot ID: abc\n     Up: 5\n");
        // In a vertical table the index counts pairs, so 1 is "Up". Without a set name JSON uses
        // the field's text with the space replaced, as in "Boot_ID".
        ASSERT_EQ(table_set_json_field_name(t.get(), 1, "uptime"), 1);
        EXPECT_EQ(as_json(t), "{\"Boot_ID\":\"abc\",\"uptime\":5}");
    });
}

TEST(TableOutput, KnowsTheTerminal) {
    with_output("0", [] {
        PseudoTerminal terminal;
        ASSERT_GE(dup2(terminal.terminal(), STDOUT_FILENO), 0);
        // The width comes from COLUMNS here: 8 + 1 + 3 = 12, so the ten letters are cut to seven
        // and an ellipsis, and "bbb" fits whole.
        setenv("COLUMNS", "12", true);
        const OwnedTable t = table_new("one", "two");
        ASSERT_EQ(table_add_many(t.get(), TABLE_STRING, "aaaaaaaaaa", TABLE_STRING, "bbb"), 0);
        // The last argument turns the header off, and without a pager the text goes straight to
        // the terminal.
        EXPECT_EQ(table_print_with_pager(t.get(), JSON_FORMAT_OFF, PAGER_DISABLE, false), 0);
        EXPECT_EQ(terminal.output(), "aaaaaaa… bbb\r\n");
    });
}

TEST(TableOutput, ReportsWhatFails) {
    with_output("0", [] {
        const OwnedTable t = table_new("a");
        // The byte is not valid UTF-8. Adding it succeeds, and only making text or JSON reports
        // it, each with an error of its own.
        ASSERT_EQ(table_add_many(t.get(), TABLE_STRING, "\xff"), 0);
        OwnedString text;
        OwnedJson json;
        EXPECT_EQ(table_format(t.get(), Out(text)), -EINVAL);
        EXPECT_EQ(table_to_json(t.get(), Out(json)), -EUCLEAN);

        const char *const words[] = {"x", "y", nullptr};
        for (FailingAllocation nth; nth.again();) {
            // table_new can itself be the one to run out of memory. It then returns null, and the
            // round has nothing more to check.
            const OwnedTable small = table_new("a", "b");
            if (!small)
                continue;
            // Later steps are skipped after an error, so r keeps the first one. A round with a
            // failed allocation must end in -ENOMEM from one of the three steps, and a round
            // without must get through them all with 0.
            int r = table_add_many(small.get(), TABLE_STRV_WRAPPED, words, TABLE_INT, 5);
            if (r >= 0)
                r = table_format(small.get(), Out(text));
            if (r >= 0)
                r = table_to_json(small.get(), Out(json));
            EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
        }
    });
}

} // namespace
