/*
 * Checks how state is written as lines of key and value and read back, together with the
 * descriptors that travel beside it in a set. Most tests write to a stream of the Lines helper and
 * compare its text, or rewind it and read the lines again. Writers return 1 for a line written, 0
 * when there was nothing to write and a negative error, after which no part of an item may be in
 * the stream. Descriptors are copied into the set when written and taken out of it when read, so
 * the tests also count what stays open.
 */
#include "basic/collections/hash-containers.h"
#include "basic/io/streams.h"
#include "basic/text/text-edit.h"
#include "shared/collections/descriptor-set.h"
#include "shared/state/state-lines.h"
#include "tests/support/captured-output.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/open-descriptors.h"

#include <algorithm>
#include <fcntl.h>
#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <unistd.h>

namespace {

// A stream to write to and to read back.
class Lines {
public:
    Lines() { EXPECT_EQ(open_serialization_file("test", Out(stream_)), 0); }
    operator FILE *() const { return stream_.get(); }
    std::string text() const {
        // The text is read through the descriptor, past the stream's buffer, so the buffer has to
        // be flushed first. pread leaves the position at the end, and further items are still
        // appended.
        EXPECT_EQ(fflush(stream_.get()), 0);
        std::string text(static_cast<size_t>(lseek(fileno(stream_.get()), 0, SEEK_END)), 0);
        EXPECT_EQ(pread(fileno(stream_.get()), text.data(), text.size(), 0),
                  static_cast<ssize_t>(text.size()));
        return text;
    }

private:
    OwnedStream stream_;
};

TEST(StateLines, Items) {
    // A monotonic time of 0 beside a real one is still written, as "5 0". With 0 and infinity
    // neither clock is set, so there is no line.
    const dual_timestamp times = {5, 0}, unset = {0, USEC_INFINITY};
    const RateLimit limit = {.interval = 5000000, .burst = 10, .num = 3, .begin = 100};
    // These need escaping for different reasons: a line break would end the item, and a space at
    // the end would be stripped when the line is read. Spaces elsewhere stay as they are.
    const char *const texts[] = {"a\nb", "PS1=> ", " \xc3\xa9'\\ ", nullptr};
    OwnedSet set;
    ASSERT_GT(set_put_strdup(InOut(set), "x y"), 0);
    const struct {
        const char *line;
        std::function<int(FILE *)> write;
    } cases[] = {
        {"", [](FILE *f) { return serialize_item(f, "k", nullptr); }},
        {"k=\n", [](FILE *f) { return serialize_item(f, "k", ""); }},
        {"k=a \\ \n", [](FILE *f) { return serialize_item(f, "k", "a \\ "); }},
        {"", [](FILE *f) { return serialize_item_escaped(f, "k", nullptr); }},
        {"k=a\\nb  c\\040\n", [](FILE *f) { return serialize_item_escaped(f, "k", "a\nb  c "); }},
        {"k=7 x\n", [](FILE *f) { return serialize_item_format(f, "k", "%i %s", 7, "x"); }},
        {"", [](FILE *f) { return serialize_bool_elide(f, "k", false); }},
        {"k=yes\n", [](FILE *f) { return serialize_bool_elide(f, "k", true); }},
        {"k=0\n", [](FILE *f) { return serialize_usec(f, "k", 0); }},
        {"", [](FILE *f) { return serialize_usec(f, "k", USEC_INFINITY); }},
        {"k=5 0\n", [&](FILE *f) { return serialize_dual_timestamp(f, "k", &times); }},
        {"", [&](FILE *f) { return serialize_dual_timestamp(f, "k", &unset); }},
        {"k=100 5000000 3 10\n", [&](FILE *f) { return serialize_ratelimit(f, "k", &limit); }},
        {"k=a\\nb\nk=PS1=>\\040\nk= \\303\\251\\'\\\\\\040\n",
         [&](FILE *f) { return serialize_strv(f, "k", texts); }},
        {"", [](FILE *f) { return serialize_strv(f, "k", nullptr); }},
        {"k=x y\n", [&](FILE *f) { return serialize_string_set(f, "k", set.get()); }},
        {"", [](FILE *f) { return serialize_string_set(f, "k", nullptr); }},
        {"k=00ff\n", [](FILE *f) { return serialize_item_hexmem(f, "k", "\0\xff", 2); }},
        {"", [](FILE *f) { return serialize_item_hexmem(f, "k", nullptr, 0); }},
        {"k=AP8=\n", [](FILE *f) { return serialize_item_base64mem(f, "k", "\0\xff", 2); }},
        {"", [](FILE *f) { return serialize_item_base64mem(f, "k", nullptr, 0); }},
    };
    for (const auto &[line, write] : cases) {
        const Lines lines;
        // An empty line in the table means that nothing is written, so the expected result follows
        // from it: 1 with a line, 0 without.
        EXPECT_EQ(write(lines), *line ? 1 : 0) << line;
        EXPECT_EQ(lines.text(), line);
    }
}

TEST(StateLines, LongItems) {
    // "k=" takes 2 bytes and the line break 1, so this value fills LONG_LINE_MAX exactly. With the
    // key "kk" the same value is one byte too long.
    const std::string longest(LONG_LINE_MAX - 3, 'x'), middle(300, 'y');
    const Lines lines;
    EXPECT_EQ(serialize_item(lines, "k", longest.c_str()), 1);
    EXPECT_EQ(serialize_item_format(lines, "k", "%s", middle.c_str()), 1);
    EXPECT_EQ(errors_of([&] {
                  EXPECT_EQ(serialize_item(lines, "kk", longest.c_str()), -EINVAL);
                  EXPECT_EQ(serialize_item_format(lines, "kk", "%s", longest.c_str()), -EINVAL);
              }),
              "Attempted to serialize overly long item 'kk', refusing.\n"
              "Attempted to serialize overly long item 'kk', refusing.\n");
    EXPECT_EQ(lines.text(), "k=" + longest + "\nk=" + middle + "\n");

    // The longest item that can be written must also be readable, or state would be lost. A stream
    // has to be repositioned between writing and reading.
    rewind(lines);
    for (const std::string &expected : {longest, middle}) {
        OwnedString line;
        EXPECT_EQ(deserialize_read_line(lines, Out(line)), 1);
        EXPECT_TRUE(line && line.get() == "k=" + expected);
    }
}

// What follows the break would be taken for another item.
TEST(StateLines, PlainValuesAreOneLine) {
    const Lines lines;
    OwnedSet set;
    ASSERT_GT(set_put_strdup(InOut(set), "a\nuser=root"), 0);
    EXPECT_EQ(errors_of([&] {
                  EXPECT_EQ(serialize_item(lines, "k", "a\nuser=root"), -EINVAL);
                  // A carriage return counts as a line break too, and so does a break at the very
                  // end, as in "a\n" below.
                  EXPECT_EQ(serialize_item(lines, "k", "a\ruser=root"), -EINVAL);
                  EXPECT_EQ(serialize_item_format(lines, "k", "%s", "a\n"), -EINVAL);
                  EXPECT_EQ(serialize_string_set(lines, "k", set.get()), -EINVAL);
              }),
              "Attempted to serialize item 'k' with a line break, refusing.\n"
              "Attempted to serialize item 'k' with a line break, refusing.\n"
              "Attempted to serialize item 'k' with a line break, refusing.\n"
              "Attempted to serialize item 'k' with a line break, refusing.\n");
    EXPECT_EQ(lines.text(), "");
}

TEST(StateLines, Blocks) {
    const Lines lines;
    fputs("a=1 \n\n b=2", lines);
    rewind(lines);
    // The blank line ends the first block and gives 0 without a line, and reading can go on after
    // it. The second item loses its leading space and needs no line break at the end. From there
    // on each call gives 0.
    for (const char *expected :
         std::initializer_list<const char *>{"a=1", nullptr, "b=2", nullptr, nullptr}) {
        OwnedString line;
        EXPECT_EQ(deserialize_read_line(lines, Out(line)), expected != nullptr);
        EXPECT_STREQ(line.get(), expected);
    }
}

TEST(StateLines, TextsComeBack) {
    const char *const texts[] = {"a\nb", "PS1=> ", " x\t", "\xc3\xa9'\\\"", "", nullptr};
    const Lines lines;
    ASSERT_EQ(serialize_strv(lines, "k", texts), 1);
    rewind(lines);
    OwnedStrings read;
    OwnedString line;
    // Splits at the first '=', since a value such as "PS1=> " has one of its own. Each line adds
    // one text to the list.
    while (deserialize_read_line(lines, Out(line)) > 0)
        EXPECT_EQ(deserialize_strv(strchr(line.get(), '=') + 1, InOut(read)), 0);
    EXPECT_TRUE(strv_equal(read.get(), texts));
    EXPECT_EQ(deserialize_strv("\\q", InOut(read)), -EINVAL);

    OwnedStrings environment;
    // The second A replaces the first in its old place, so the list stays at two entries, and the
    // escaped break in B is undone.
    for (const char *assignment : {"A=1", "B=\\n", "A=2"})
        EXPECT_EQ(deserialize_environment(assignment, InOut(environment)), 0);
    EXPECT_STREQ(strv_join(environment.get(), "|").get(), "A=2|B=\n");
    EXPECT_EQ(errors_of([&] { EXPECT_EQ(deserialize_environment("A=\\q", InOut(environment)), -EINVAL); }),
              "Failed to unescape: Invalid argument\n");
}

TEST(StateLines, Times) {
    usec_t time = 99;
    // A minus sign is refused: converted without a check it would turn into a huge unsigned
    // number.
    EXPECT_EQ(deserialize_usec("-1", &time), -ERANGE);
    EXPECT_EQ(deserialize_usec("7", &time), 0);
    EXPECT_EQ(time, 7u);

    // Exactly two numbers are accepted, with nothing after them. On failure neither half may have
    // been stored, hence the 99 that has to survive.
    for (const char *text : {"-1 5", "5 -1", "5 6 7", "5", "5 x", "", "5 6x"}) {
        dual_timestamp ts = {99, 99};
        EXPECT_EQ(deserialize_dual_timestamp(text, &ts), -EINVAL) << text;
        EXPECT_EQ(ts.realtime, 99u);
    }
    dual_timestamp ts = {};
    EXPECT_EQ(deserialize_dual_timestamp(" 5 6", &ts), 0);
    EXPECT_EQ(ts.realtime, 5u);
    EXPECT_EQ(ts.monotonic, 6u);
}

TEST(StateLines, RateLimits) {
    // The interval is the same in all cases. With an equal burst the count of 3 and the start are
    // taken over. With a burst of 20 instead of 10 the stored count no longer fits the limit and
    // becomes 0, while the start is kept. An incomplete value is logged and leaves the 7 and the 1
    // alone.
    const struct {
        const char *value;
        unsigned burst, num;
        usec_t begin;
        const char *message = "";
    } cases[] = {{"100 5000000 3 10", 10, 3, 100},
                 {"100 5000000 3 10", 20, 0, 100},
                 {"100 5000000 3", 10, 7, 1, "Failed to parse k, ignoring: 100 5000000 3\n"}};
    for (const auto &[value, burst, num, begin, message] : cases) {
        RateLimit limit = {.interval = 5 * USEC_PER_SEC, .burst = burst, .num = 7, .begin = 1};
        EXPECT_EQ(errors_of([&] { deserialize_ratelimit(&limit, "k", value); }), message);
        EXPECT_EQ(limit.num, num);
        EXPECT_EQ(limit.begin, begin);
    }
}

TEST(StateLines, DescriptorsTravelInTheSet) {
    // The inner block closes the set and all owned descriptors before the final count, so any leak
    // shows up as a difference.
    const auto before = open_descriptors();
    {
        const Lines lines;
        const OwnedFDSet fds(fdset_new());
        OwnedFdPair ends;
        ASSERT_EQ(pipe2(ends.fds, O_CLOEXEC), 0);
        OwnedPidRef self;
        ASSERT_EQ(pidref_set_pid(&self, getpid()), 0);
        EXPECT_EQ(serialize_fd(lines, fds.get(), "k", -1), 0);
        EXPECT_EQ(serialize_fd_many(lines, fds.get(), "k", nullptr, 0), 0);
        EXPECT_EQ(serialize_pidref(lines, fds.get(), "k", &PIDREF_NULL), 0);
        // The first descriptor is copied into the set before the -1 is met. No line is written for
        // it, but the copy stays in the set, which the size at the end accounts for.
        const int bad[] = {ends[0], -1};
        EXPECT_EQ(serialize_fd_many(lines, fds.get(), "k", bad, 2), -EBADF);
        EXPECT_EQ(lines.text(), "");

        EXPECT_EQ(serialize_fd(lines, fds.get(), "one", ends[1]), 1);
        EXPECT_EQ(serialize_fd_many(lines, fds.get(), "many", ends.fds, 2), 1);
        EXPECT_EQ(serialize_pidref(lines, fds.get(), "process", &self), 1);

        rewind(lines);
        OwnedString line;
        ASSERT_EQ(deserialize_read_line(lines, Out(line)), 1);
        // Reading takes the descriptor out of the set, so from here on it belongs to the caller.
        const OwnedFd writer(deserialize_fd(fds.get(), startswith(line.get(), "one=")));
        EXPECT_EQ(write(writer.get(), "x", 1), 1);
        ASSERT_EQ(deserialize_read_line(lines, Out(line)), 1);
        OwnedFdPair many;
        ASSERT_EQ(deserialize_fd_many(fds.get(), startswith(line.get(), "many="), 2, many.fds), 0);
        char c = 0;
        // The byte went in through the end stored as "one" and comes out of the first of "many",
        // so both are copies of the same pipe and in the right order.
        EXPECT_EQ(read(many[0], &c, 1), 1);
        EXPECT_EQ(c, 'x');
        ASSERT_EQ(deserialize_read_line(lines, Out(line)), 1);
        OwnedPidRef process;
        EXPECT_EQ(deserialize_pidref(fds.get(), startswith(line.get(), "process="), &process), 0);
        EXPECT_EQ(process.pid, getpid());
        EXPECT_EQ(fdset_size(fds.get()), 1u); // the copy that the failure left behind
    }
    EXPECT_EQ(open_descriptors(), before);
}

TEST(StateLines, FailuresCloseWhatTheyTook) {
    const OwnedFDSet fds(fdset_new());
    int numbers[3];
    // Separate copies of stderr, so that closing them does no harm to the real one.
    for (int &number : numbers)
        number = fdset_put_dup(fds.get(), STDERR_FILENO);
    const auto text = [&](size_t n) {
        std::string text;
        for (size_t i = 0; i < n; i++)
            text += std::to_string(numbers[i]) + " ";
        return text;
    };
    int taken[2] = {-1, -1};
    // Three numbers where two are wanted. The first two are taken out and closed, the output stays
    // untouched, and the third, which was never reached, remains in the set.
    EXPECT_EQ(deserialize_fd_many(fds.get(), text(3).c_str(), 2, taken), -EINVAL);
    EXPECT_EQ(taken[0], -1);
    EXPECT_EQ(fdset_size(fds.get()), 1u);
    for (int i : {0, 1})
        EXPECT_EQ(fcntl(numbers[i], F_GETFD), -1);
    // Now the opposite: one number where two are wanted. It is the last one left, and since it is
    // closed on failure the set ends up empty.
    numbers[0] = numbers[2];
    EXPECT_EQ(deserialize_fd_many(fds.get(), text(1).c_str(), 2, taken), -EINVAL);
    EXPECT_TRUE(fdset_isempty(fds.get()));

    for (const auto &[value, result] :
         {std::pair("-1", -EBADF), std::pair("x", -EINVAL), std::pair("9999", -ENOENT)})
        EXPECT_EQ(deserialize_fd(fds.get(), value), result) << value;
    OwnedPidRef process;
    // '@' marks a descriptor in the set, so 9999 isn't found there. Without it the value is a
    // process number, for which 0 is out of range.
    for (const auto &[value, result] :
         {std::pair("@9999", -ENOENT), std::pair("0", -ERANGE), std::pair("x", -EINVAL)})
        EXPECT_EQ(deserialize_pidref(fds.get(), value, &process), result) << value;
}

TEST(StateLines, ShortMemoryWritesNothing) {
    const std::function<int(FILE *)> writers[] = {
        [](FILE *f) { return serialize_item_escaped(f, "k", "a "); },
        [](FILE *f) { return serialize_item_format(f, "k", "%0300i", 0); },
        [](FILE *f) { return serialize_item_hexmem(f, "k", "a", 1); },
        [](FILE *f) { return serialize_item_base64mem(f, "k", "a", 1); },
    };
    for (const auto &write : writers) {
        const Lines lines;
        fputs("\n", lines); // the stream has its buffer now
        // Starts at 1 for the line break written above.
        long n_written = 1;
        (void) errors_of([&] {
            for (FailingAllocation nth; nth.again();) {
                const int r = write(lines);
                // Running out of memory is accepted as a result only if an allocation was really
                // made to fail in this round.
                EXPECT_TRUE(r == 1 || (r == -ENOMEM && nth.failed())) << r;
                n_written += r == 1;
            }
        });
        const std::string text = lines.text();
        // Each success adds one line break, so a higher count would mean that a failed call had
        // written its line all the same.
        EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), n_written);
    }
}

} // namespace
