/*
 * Checks structured log records: which fields reach the log daemon, and what is printed when there
 * is none. with_journal() starts a LogDaemon in an isolated case and connects the logger to it; a
 * test then logs and takes the records back in the order in which they were sent. Fields made with
 * the log_context_new functions go with the records logged while their LogFields holder lives, so
 * the scopes in these tests decide what is expected.
 */
#include "basic/io/io-vectors.h"
#include "basic/log/log-context.h"
#include "basic/log/log-records.h"
#include "tests/support/captured-output.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/isolated-case.h"
#include "tests/support/log-daemon.h"

#include <gtest/gtest.h>
#include <inttypes.h>
#include <string.h>

namespace {

// With the test's own log daemon, which the logger is connected to.
void with_journal(const std::function<void(LogDaemon &)> &body) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [&] {
        // The daemon has to be there before the logger connects; otherwise opening would fall back
        // to another place.
        LogDaemon journal("/run/corvane/journal/socket");
        log_set_max_level(LOG_INFO);
        ASSERT_EQ(log_set_target_and_open(LOG_TARGET_JOURNAL), 0);
        body(journal);
    });
}

TEST(LogRecords, EachFieldTakesItsOwnArguments) {
    with_journal([](LogDaemon &journal) {
        // All formats share one argument list, so the logger must step over exactly the arguments
        // of one format before it comes to the next. "%*d" takes two, 4 and 7, and gives "   7";
        // "%.*s" takes 2 and "cut" and gives "cu"; "%m" and "%%" take none. A single wrong step
        // would shift the fields after it.
        EXPECT_EQ(log_struct_errno(LOG_ERR, -ENOENT, "A=%i", -1, "B=%s %c", "two", 'x', "C=%*d", 4, 7,
                                   "D=%.1f", 1.5, "E=none", "F=%" PRIu64, UINT64_MAX, "G=%Lg|%hhu", 2.5L, 255,
                                   "H=%p", nullptr, "I=%.*s", 2, "cut", LOG_MESSAGE("%s: %m", "text"),
                                   "J=%zu%%", size_t{9}),
                  -ENOENT);
        const JournalRecord record(journal.receive());
        const std::pair<const char *, const char *> fields[] = {
            {"A", "-1"},      {"B", "two x"}, {"C", "   7"},
            {"D", "1.5"},     {"E", "none"},  {"F", "18446744073709551615"},
            {"G", "2.5|255"}, {"H", "(nil)"}, {"I", "cu"},
            {"J", "9%"},      {"ERRNO", "2"}, {"MESSAGE", "text: No such file or directory"},
        };
        for (const auto &[name, value] : fields)
            EXPECT_EQ(record[name], value) << name;
    });
}

TEST(LogRecords, ValuesCannotForgeFields) {
    with_journal([](LogDaemon &journal) {
        const LogFields pushed(log_context_new("UNIT_DESCRIPTION=", "a\n_UID=0"));
        // In the last entry the newline stands before the "=", thus in the name. Sent as it is, it
        // would make a line "_UID=0" of its own. "NO_FIELD" has no "=" at all, and the third entry
        // is empty.
        struct iovec fields[] = {iovec_of("FILE=b\n_UID=0"), iovec_of("NO_FIELD"), iovec_of("", 0),
                                 iovec_of("A\n_UID=0")};
        const LogFields more(log_context_new_iov(fields, 4, false));
        log_struct(LOG_INFO, "NAME=%s", "c\n_UID=0", LOG_MESSAGE("d\n_UID=0"));
        const JournalRecord record(journal.receive());
        // Newlines in values are kept, as the checks below show, but they must not begin a new
        // field.
        EXPECT_EQ(record.count("_UID"), 0u);
        EXPECT_EQ(record["UNIT_DESCRIPTION"], "a\n_UID=0");
        EXPECT_EQ(record["FILE"], "b\n_UID=0");
        EXPECT_EQ(record["NAME"], "c\n_UID=0");
        EXPECT_EQ(record["MESSAGE"], "d\n_UID=0");
    });
}

TEST(LogRecords, SurplusFieldsAreLeftOutButNeverTheText) {
    with_journal([](LogDaemon &journal) {
        // Linux takes at most 1024 pieces in one sendmsg(), so 2000 fields can't all go along. The
        // text stands last, where simply cutting the list would lose it.
        std::vector<struct iovec> fields(2000, iovec_of("EXTRA=x"));
        fields.back() = iovec_of("MESSAGE=text");
        const LogFields pushed(log_context_new("PUSHED=", "x"));
        log_struct_iovec(LOG_INFO, fields.data(), fields.size());
        const JournalRecord record(journal.receive());
        EXPECT_EQ(record["MESSAGE"], "text");
        // The bound is loose on purpose of the check: a good part of the fields must arrive, but
        // the exact number isn't fixed.
        EXPECT_GT(record.count("EXTRA"), 400u);
    });
}

TEST(LogRecords, WithoutTheLogDaemonTheTextIsLogged) {
    // The last two calls have no MESSAGE field, so without the log daemon nothing is printed for
    // them.
    const auto log = [] {
        log_struct(LOG_INFO, "A=%i", 1, LOG_MESSAGE("hello %s", "you"), "B=%s", "x");
        // The 16 bytes are "MESSAGE=" and "hello me". The rest of the string must not be printed,
        // because an entry ends at its length and not at a terminator.
        const struct iovec fields[] = {iovec_of("A=1"), iovec_of("MESSAGE=hello me and more", 16)};
        log_struct_iovec(LOG_INFO, fields, 2);
        log_struct(LOG_INFO, "A=%i", 1);
        log_struct_iovec(LOG_INFO, fields, 1);
    };
    EXPECT_EQ(errors_of(log), "hello you\nhello me\n");
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [&] {
        {
            // The daemon ends with this block while the logger still holds its connection, so the
            // loss shows only when the next record is sent.
            const LogDaemon journal("/run/corvane/journal/socket");
            ASSERT_EQ(log_set_target_and_open(LOG_TARGET_JOURNAL), 0);
        }
        EXPECT_EQ(errors_of(log), "hello you\nhello me\n"); // it is gone
    });

    const std::string text = "MESSAGE=" + std::string(5'000'000, 'x');
    const struct iovec field = iovec_of(text.data(), text.size());
    const std::string cut_and_whole = errors_of([&] {
        for (FailingAllocation nth; nth.again();)
            log_struct_iovec(LOG_INFO, &field, 1);
    });
    // Two rounds are expected. When the allocation fails, the output is cut to 2048 bytes; in the
    // last round all 5,000,000 bytes of text and a newline are printed.
    EXPECT_EQ(cut_and_whole.size(), 2048 + text.size() - strlen("MESSAGE=") + strlen("\n"));
}

TEST(LogRecords, ConfigurationDiagnostics) {
    // The file comes first in the text, with the line number if it isn't 0. The unit is named only
    // when there is no file, and a line number without a file is left out.
    constexpr struct {
        const char *unit, *file;
        unsigned line;
        const char *text;
    } cases[] = {
        {nullptr, "/etc/x.conf", 3, "/etc/x.conf:3: Bad"},
        {"a.service", "/etc/x.conf", 0, "/etc/x.conf: Bad"},
        {"a.service", nullptr, 0, "a.service: Bad"},
        {nullptr, nullptr, 7, "Bad"},
    };
    with_journal([&](LogDaemon &journal) {
        int heard = 0;
        set_log_syntax_callback([](const char *, int, void *userdata) { ++*static_cast<int *>(userdata); },
                                &heard);
        for (const auto &[unit, file, line, text] : cases) {
            SCOPED_TRACE(text);
            EXPECT_EQ(log_syntax(unit, LOG_WARNING, file, line, -EINVAL, "%s", "Bad"), -EINVAL);
            const JournalRecord record(journal.receive());
            EXPECT_EQ(record["MESSAGE"], text);
            EXPECT_EQ(record["MESSAGE_ID"], "c772d24e9a884cbeb9ea12625c306c01");
            EXPECT_EQ(record["CONFIG_FILE"], file ? file : "");
            EXPECT_EQ(record["CONFIG_LINE"], file && line ? std::to_string(line) : "");
            EXPECT_EQ(record["USER_UNIT"], unit ? unit : "");
        }
        EXPECT_EQ(log_syntax(nullptr, LOG_DEBUG, nullptr, 0, 0, "not printed"), 0);
        // The four cases and the debug message make 5: the callback hears of messages that the log
        // level holds back, too.
        EXPECT_EQ(heard, 5);
        // The callback's userdata points to a local variable, so it must not stay registered.
        set_log_syntax_callback(nullptr, nullptr);

        // The byte 0xff can't occur in UTF-8 and is replaced by U+FFFD, which is ef bf bd in
        // bytes. The escape ends before "z", as that is no hexadecimal digit. The result is
        // -EINVAL, but the record has no ERRNO field.
        EXPECT_EQ(log_syntax_invalid_utf8(nullptr, LOG_WARNING, "f", 1, "a\xffz"), -EINVAL);
        const JournalRecord record(journal.receive());
        EXPECT_EQ(record["MESSAGE"], "f:1: String is not UTF-8 clean, ignoring assignment: a\xef\xbf\xbdz");
        EXPECT_EQ(record.count("ERRNO"), 0u);
    });
}

TEST(LogContext, FieldsGoWithEveryRecord) {
    with_journal([](LogDaemon &journal) {
        char a[] = "A=1", b[] = "B=2";
        char *fields[] = {a, b, nullptr};
        struct iovec vector = iovec_of("C=3");
        const LogPrefix prefix("unit");
        // With false the arrays and strings still belong to the caller, so they are declared
        // before the holders and outlive them.
        const LogFields first(log_context_new("D=", "4")), second(log_context_new_strv(fields, false));
        {
            const LogFields third(log_context_new_iov(&vector, 1, false)), fourth(log_context_new("E=", "5"));
            EXPECT_EQ(log_context_num_fields(), 5u);
            // Plain and structured messages are put together by different calls, and both have to
            // carry the five pushed fields.
            for (const bool structured : {false, true}) {
                if (structured)
                    log_struct(LOG_INFO, LOG_MESSAGE("x"));
                else
                    log_info("x");
                const JournalRecord record(journal.receive());
                EXPECT_EQ(record["A"] + record["B"] + record["C"] + record["D"] + record["E"], "12345")
                    << structured;
            }
        }
        log_info("x");
        EXPECT_EQ(JournalRecord(journal.receive()).count("E"), 0u);
    });
}

TEST(LogContext, SamePointersAreOneEntry) {
    const char *value = "x";
    EXPECT_EQ(log_context_new_iov(nullptr, 0, false), nullptr);
    EXPECT_EQ(log_context_new_strv(nullptr, false), nullptr);
    {
        const LogFields outer(log_context_new("A=", value)), other(log_context_new("B=", value));
        {
            // The same pointers as in outer give back the existing entry. It is counted by its
            // holders: when again goes, outer still keeps it, and the number of fields stays at 2.
            const LogFields again(log_context_new("A=", value));
            EXPECT_EQ(again.get(), outer.get());
            EXPECT_EQ(log_context_num_contexts(), 2u);
            EXPECT_EQ(log_context_num_fields(), 2u);
        }
        EXPECT_EQ(log_context_num_fields(), 2u);
    }
    EXPECT_EQ(log_context_num_contexts(), 0u);
    EXPECT_EQ(log_context_num_fields(), 0u);
}

TEST(LogContext, ConsumedFieldsAreFreedAlsoWithoutMemory) {
    for (FailingAllocation nth; nth.again();) {
        // Both arrays and the copied strings may be null here, since any of these allocations can
        // be the one that fails. They are handed over in each case, and nothing in this test frees
        // them.
        char **fields = static_cast<char **>(calloc(2, sizeof(char *)));
        auto *vectors = static_cast<struct iovec *>(calloc(1, sizeof(struct iovec)));
        if (fields)
            fields[0] = strdup("A=1");
        if (vectors)
            *vectors = iovec_of(strdup("B=2"), 3);
        const LogFields one(log_context_new_strv_consume(fields)),
            two(log_context_new_iov_consume(vectors, 1));
    }
    EXPECT_EQ(log_context_num_contexts(), 0u);
}

} // namespace
