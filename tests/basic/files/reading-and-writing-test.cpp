/*
 * Checks how whole files are read, written, renamed and parsed as environment assignments. Most
 * tests prepare a file in a scratch folder, make one call and compare both its result and what is
 * in the folder afterwards, since a leftover temporary file counts as a failure too. Where timing
 * matters, a second thread plays the reader or the server and is joined before its findings are
 * compared. The environment tests go from parsing fixed texts to writing a file that both the
 * parser and a real shell have to understand.
 */
#include "basic/files/environment-files.h"
#include "basic/files/file-reading.h"
#include "basic/files/file-writing.h"
#include "basic/files/renaming.h"
#include "basic/files/temporary-files.h"
#include "basic/files/temporary-names.h"
#include "basic/io/descriptor.h"
#include "basic/text/environment-block.h"
#include "basic/text/string-vector.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"

#include <atomic>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <thread>
#include <unistd.h>

namespace {

// Writes a temporary file first and renames it over the target, so the target changes in one step.
constexpr WriteStringFileFlags ATOMIC = WRITE_STRING_FILE_CREATE | WRITE_STRING_FILE_VIA_TEMPORARY;

TEST(ReadingFiles, SizesFlagsAndOffsets) {
    const ScratchFolder folder;
    struct Case {
        const char *what;
        std::string contents;
        uint64_t offset;
        size_t size;
        ReadFullFileFlags flags;
        int result;
        std::string expected;
    };
    const std::string long_text(5000, 'x');
    // The largest values mean "no offset" and "no limit", which leaves 0 free as an ordinary
    // offset.
    constexpr uint64_t start = UINT64_MAX;
    constexpr size_t all = SIZE_MAX;
    // Without this flag a size just cuts the text: 5 of "0123456789" gives "01234". With it, 10
    // bytes pass a limit of 10, while 11 bytes give -E2BIG. The base64 case has 9 bytes in the
    // file and 5 once decoded, so a limit of 4 is too small for either.
    constexpr ReadFullFileFlags none{}, limit = READ_FULL_FILE_FAIL_WHEN_LARGER;
    for (const Case &c : std::initializer_list<Case>{
             {"whole", long_text, start, all, none, 0, long_text},
             {"one buffer", std::string(2048, 'y'), start, all, none, 0, std::string(2048, 'y')},
             {"first bytes", "0123456789", start, 5, none, 0, "01234"},
             {"from an offset", "0123456789", 7, all, none, 0, "789"},
             {"behind the end", "0123456789", 70, all, none, 0, ""},
             {"at the limit", "0123456789", start, 10, limit, 0, "0123456789"},
             {"above the limit", "0123456789x", start, 10, limit, -E2BIG, ""},
             {"secret", long_text, start, all, READ_FULL_FILE_WIPE, 0, long_text},
             {"base64", "aGVsbG8=\n", start, all, READ_FULL_FILE_UNBASE64, 0, "hello"},
             {"base64 with a limit", "aGVsbG8=\n", start, 4, READ_FULL_FILE_UNBASE64 | limit, -E2BIG, ""},
             {"hex", "68 65\n", start, all, READ_FULL_FILE_UNHEX | READ_FULL_FILE_WIPE, 0, "he"},
         }) {
        const std::string path = folder.file("file", c.contents);
        OwnedString text;
        size_t size = 0;
        EXPECT_EQ(
            read_full_file_full(AT_FDCWD, path.c_str(), c.offset, c.size, c.flags, nullptr, Out(text), &size),
            c.result)
            << c.what;
        // After a failure text is still null and size is 0, which makes the empty string the
        // expected value of those cases.
        EXPECT_EQ(std::string(text ? text.get() : "", size), c.expected) << c.what;
    }

    const std::string with_nul = folder.file("nul", std::string("a\0b", 3));
    OwnedString text;
    size_t size;
    // A caller who doesn't ask for the size couldn't notice that the text goes on behind a NUL, so
    // this is an error. With a size the same file is read in full.
    EXPECT_EQ(read_full_file(with_nul.c_str(), Out(text), nullptr), -EBADMSG);
    EXPECT_EQ(read_full_file(with_nul.c_str(), Out(text), &size), 0);
    EXPECT_EQ(size, 3u);
}

TEST(ReadingFiles, KernelFilesAndTheirFields) {
    OwnedString text;
    EXPECT_EQ(read_full_file("/proc/self/smaps", Out(text), nullptr), 0); // reports no size
    EXPECT_GT(strlen(text.get()), 10000u);
    const ScratchFolder folder;
    const std::string ten = folder.file("ten", "0123456789");
    // The result tells whether the file was read to its end: 0 when 4 of 10 bytes fit, 1 when all
    // 10 do.
    EXPECT_EQ(read_virtual_file(ten.c_str(), 4, Out(text), nullptr), 0);
    EXPECT_STREQ(text.get(), "0123");
    EXPECT_EQ(read_virtual_file(ten.c_str(), 10, Out(text), nullptr), 1);
    EXPECT_EQ(read_virtual_file("/dev/null", SIZE_MAX, Out(text), nullptr), -EBADF);

    // "XPPid" comes first to show that a name has to match from the start of its line. Leading
    // zeros go, so "0001" becomes "1", but a lone "0" stays. The third argument holds the
    // characters that end a value, so with a tab among them the "7" is left out.
    const std::string status = folder.file("status", "XPPid:\t5\nPPid:\t0001\nUid: \t0\t7\n");
    EXPECT_EQ(get_proc_field(status.c_str(), "PPid", "\n", Out(text)), 0);
    EXPECT_STREQ(text.get(), "1");
    EXPECT_EQ(get_proc_field(status.c_str(), "Uid", "\t\n", Out(text)), 0);
    EXPECT_STREQ(text.get(), "0");
    EXPECT_EQ(get_proc_field(status.c_str(), "id", "\n", Out(text)), -ENOENT);
}

TEST(ReadingFiles, WhatASocketServerWrites) {
    const ScratchFolder folder;
    const OwnedFd server(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_un address{AF_UNIX, {}};
    strcpy(address.sun_path, folder.path("socket").c_str());
    ASSERT_EQ(bind(server.get(), reinterpret_cast<sockaddr *>(&address), sizeof(address)), 0);
    ASSERT_EQ(listen(server.get(), 1), 0);
    // The server accepts one connection. The first read below has to fail without connecting, or
    // it would use up the answer that is meant for the second.
    std::thread answer([&] {
        const OwnedFd client(accept(server.get(), nullptr, nullptr));
        EXPECT_EQ(write(client.get(), "secret", 6), 6);
    });
    OwnedString text;
    EXPECT_EQ(read_full_file(address.sun_path, Out(text), nullptr), -ENXIO);
    EXPECT_EQ(read_full_file_full(AT_FDCWD, address.sun_path, UINT64_MAX, SIZE_MAX, READ_FULL_FILE_SOCKET,
                                  nullptr, Out(text), nullptr),
              0);
    answer.join();
    EXPECT_STREQ(text.get(), "secret");
}

TEST(WritingFiles, InPlace) {
    const ScratchFolder folder;
    const std::string path = folder.path("deep/er/file");
    // Creating the file doesn't include creating its folders; that takes a flag of its own.
    EXPECT_EQ(write_string_file(path.c_str(), "a", WRITE_STRING_FILE_CREATE), -ENOENT);
    EXPECT_EQ(write_string_file(path.c_str(), "a", WRITE_STRING_FILE_CREATE | WRITE_STRING_FILE_MAKE_PARENTS),
              0);
    EXPECT_EQ(text_of_file(path), "a\n");
    // A newline is added only where the text doesn't end in one, so "bc\n" doesn't get a second.
    EXPECT_EQ(write_string_file(path.c_str(), "bc\n", WRITE_STRING_FILE_TRUNC), 0);
    EXPECT_EQ(text_of_file(path), "bc\n");
    EXPECT_EQ(write_string_file(path.c_str(), "d", WRITE_STRING_FILE_TRUNC | WRITE_STRING_FILE_NO_NEWLINE),
              0);
    EXPECT_EQ(text_of_file(path), "d");
    EXPECT_EQ(verify_file_at(AT_FDCWD, path.c_str(), "d", true), 1);
    // The file holds "d", which "dd" starts with; agreeing up to the end of the file isn't enough.
    EXPECT_EQ(verify_file_at(AT_FDCWD, path.c_str(), "dd", true), 0);
    EXPECT_EQ(write_timestamp_file_atomic(path.c_str(), 0), -ERANGE);
    EXPECT_EQ(write_timestamp_file_atomic(path.c_str(), 1234), 0);
    EXPECT_EQ(text_of_file(path), "1234\n");
}

// A kernel attribute has to get its value and the newline in one call, and none when nothing changes.
TEST(WritingFiles, AttributesGetOneCall) {
    const ScratchFolder folder;
    const std::string path = folder.path("fifo");
    ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
    // Without O_NONBLOCK this would wait for a writer, and the writer comes later in the same
    // thread. An open reader also keeps the writer from waiting.
    const OwnedFd reader(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    ASSERT_TRUE(reader);
    std::vector<std::string> pieces;
    std::thread collect([&] {
        pollfd ready{reader.get(), POLLIN, 0};
        char buffer[64];
        // A wait of 200 ms without data ends the loop. Once the writer has closed its end, poll
        // reports that and read returns 0, which ends it sooner.
        while (poll(&ready, 1, 200) > 0) {
            const ssize_t length = read(reader.get(), buffer, sizeof(buffer));
            if (length <= 0)
                break;
            // Pieces stay separate, so that a newline that arrives later than its value shows up
            // as a second element.
            pieces.emplace_back(buffer, static_cast<size_t>(length));
        }
    });
    EXPECT_EQ(write_string_file(path.c_str(), "max", WRITE_STRING_FILE_UNBUFFERED), 0);
    collect.join();
    EXPECT_EQ(pieces, std::vector<std::string>{"max\n"});

    const std::string value = folder.file("value", "1\n");
    struct stat before, after;
    ASSERT_EQ(stat(value.c_str(), &before), 0);
    // Files are stamped with a clock that moves in ticks of some milliseconds. The wait is longer
    // than a tick, so a rewrite would show in the time of the last change.
    usleep(20000);
    // The file holds "1\n" and still counts as unchanged: the newline that writing would add is
    // part of the comparison.
    EXPECT_EQ(write_string_file(value.c_str(), "1", WRITE_STRING_FILE_SKIP_UNCHANGED), 0);
    ASSERT_EQ(stat(value.c_str(), &after), 0);
    EXPECT_EQ(before.st_mtim.tv_nsec, after.st_mtim.tv_nsec);
    EXPECT_EQ(write_string_file(value.c_str(), "0", WRITE_STRING_FILE_SKIP_UNCHANGED), 0);
    EXPECT_EQ(text_of_file(value), "0\n");
}

TEST(WritingFiles, ReadersNeverSeeHalf) {
    const ScratchFolder folder;
    // The texts differ in length and in their letters, so a file that is empty, cut or mixed
    // equals neither of them.
    const std::string path = folder.path("state"), texts[] = {std::string(70000, 'a') + "\n", "b\n"};
    ASSERT_EQ(write_string_file(path.c_str(), texts[0].c_str(), ATOMIC), 0);
    std::atomic<bool> stop = false;
    std::atomic<int> bad = 0;
    std::thread reader([&] {
        while (!stop) {
            const std::string seen = text_of_file(path);
            bad += seen != texts[0] && seen != texts[1];
        }
    });
    for (int i = 0; i < 1000; i++)
        ASSERT_EQ(write_string_file(path.c_str(), texts[i % 2].c_str(), ATOMIC), 0);
    stop = true;
    reader.join();
    EXPECT_EQ(bad, 0);

    // A rename that fails leaves nothing behind either.
    folder.file("folder/inside");
    // A file can't be renamed over a folder, so the failure comes after the temporary file was
    // written. The names show that it was removed again.
    EXPECT_LT(write_string_file(folder.path("folder").c_str(), "x", ATOMIC), 0);
    EXPECT_EQ(folder.names(), "folder state");
    struct stat status;
    // This mask alone would leave a new file at 0644, so 0600 has to come from the flag for
    // private files.
    umask(022);
    ASSERT_EQ(
        write_string_file(path.c_str(), "x", ATOMIC | WRITE_STRING_FILE_PRIVATE | WRITE_STRING_FILE_SYNC), 0);
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 07777, 0600u);
}

TEST(Renaming, NeverLosesAFile) {
    const ScratchFolder folder;
    const std::string a = folder.file("a", "same"), b = folder.file("b", "same"),
                      c = folder.file("c", "same+");
    // The result is 1 if the file took its new name and 0 if the target was left as it was.
    const auto conservative = [](const std::string &from, const std::string &to) {
        return conservative_renameat(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str());
    };
    EXPECT_EQ(rename_noreplace(AT_FDCWD, a.c_str(), AT_FDCWD, b.c_str()), -EEXIST);
    EXPECT_EQ(conservative(a, a), 0);
    // Both paths lead to one file. Treating them as two files with the same text would remove the
    // source, and with it the only copy.
    EXPECT_EQ(conservative(a, folder.path("./a")), 0);
    EXPECT_EQ(folder.names(), "a b c");
    EXPECT_EQ(conservative(a, b), 0); // the same text: the new one stays
    EXPECT_EQ(folder.names(), "b c");
    // "same" is the beginning of "same+", so a comparison that stops at the shorter end would
    // wrongly keep the old text.
    EXPECT_EQ(conservative(b, c), 1);
    EXPECT_EQ(text_of_file(c), "same");
    ASSERT_EQ(link(c.c_str(), a.c_str()), 0);
    EXPECT_EQ(conservative(a, c), 0); // two names of one file
    EXPECT_EQ(folder.names(), "c");
    EXPECT_EQ(rename_noreplace(AT_FDCWD, c.c_str(), AT_FDCWD, a.c_str()), 0);
    EXPECT_EQ(folder.names(), "a");
}

TEST(TemporaryFiles, NamesAndLinking) {
    const ScratchFolder folder;
    OwnedString name;
    ASSERT_EQ(tempfn_random("/etc/foo.conf", nullptr, Out(name)), 0);
    EXPECT_TRUE(std::string(name.get()).starts_with("/etc/.#foo.conf"));
    // The additions are ".#" in front of the name and 16 random characters behind it.
    EXPECT_EQ(strlen(name.get()), strlen("/etc/.#foo.conf") + 16);
    ASSERT_EQ(tempfn_xxxxxx(std::string(255, 'n').c_str(), nullptr, Out(name)), 0);
    // File names may have 255 bytes. The prefix takes 2 and the pattern 6, so 255 - 2 - 6 = 247
    // bytes of the name remain.
    EXPECT_EQ(name.get(), ".#" + std::string(247, 'n') + "XXXXXX");
    EXPECT_EQ(tempfn_random("a", "b/c", Out(name)), -EINVAL);

    const std::string target = folder.path("target");
    // The order matters: the first round needs a free name and creates the target, which the
    // second then has to replace.
    for (const LinkTmpfileFlags flags : {LinkTmpfileFlags{}, LINK_TMPFILE_REPLACE | LINK_TMPFILE_SYNC}) {
        OwnedString path;
        const OwnedFd fd(open_tmpfile_linkable_at(AT_FDCWD, target.c_str(), O_WRONLY | O_CLOEXEC, Out(path)));
        ASSERT_TRUE(fd);
        ASSERT_EQ(write(fd.get(), "x", 1), 1);
        EXPECT_EQ(link_tmpfile_at(fd.get(), AT_FDCWD, path.get(), target.c_str(), flags), 0);
        // The target exists by now in both rounds, so linking without the flag for replacing fails
        // and must leave no other name behind.
        EXPECT_EQ(link_tmpfile_at(fd.get(), AT_FDCWD, path.get(), target.c_str(), LinkTmpfileFlags{}),
                  -EEXIST);
        EXPECT_EQ(folder.names(), "target");
    }
}

TEST(TemporaryFiles, ReplaceFilesInFoldersThatTheirWriterCantList) {
    if (getuid() != 0)
        GTEST_SKIP() << "needs root to become somebody else";
    const ScratchFolder folder;
    // With 0733 others can enter the folder and create files, but opening it for reading fails.
    // Writing has to work without that.
    ASSERT_EQ(chmod(folder.path().c_str(), 0733), 0);
    run_in_child([&] {
        // Root can't be regained after this, hence the child process. The parent is still root and
        // reads the result.
        ASSERT_EQ(setuid(65534), 0);
        char assignment[] = "A=1", *assignments[] = {assignment, nullptr};
        EXPECT_EQ(write_env_file(AT_FDCWD, folder.path("state").c_str(), nullptr, assignments), 0);
    });
    EXPECT_EQ(text_of_file(folder.path("state")), "A=1\n");
}

TEST(EnvironmentFiles, ReadAsAShellDoes) {
    struct Case {
        const char *text;
        std::vector<std::string> expected;
    };
    // Spaces around "=" are dropped, unlike in a shell, and so are those behind an unquoted value
    // unless a backslash protects them. A "#" inside a value starts no comment. Within double
    // quotes a backslash stays if the next character needs none, as in "\q". A backslash at the
    // end of a comment doesn't continue it, so the A=1 below it counts. Lines without "=" and
    // values that aren't UTF-8 are left out without failing the call, and the last of two
    // assignments wins.
    for (const auto &[text, expected] : std::initializer_list<Case>{
             {"A=1\nB = two words  \nC=\"x \\\"y\\\" \\$\"\n", {"A=1", "B=two words", "C=x \"y\" $"}},
             {"A='a # b'\nB=a #b", {"A=a # b", "B=a #b"}},
             {"A=foo\\\nbar\n", {"A=foobar"}},
             {"A=\"a\\qb\"\n", {"A=a\\qb"}},
             {"A='x'\"y\"z\n", {"A=xyz"}},
             {"A=\"keep  \"  \n", {"A=keep  "}},
             {"KEY\nA=\n", {"A="}},
             {"# comment\\\nA=1\n; other\n", {"A=1"}},
             {"A=1\nA=2\nB=\xff\n", {"A=2"}},
             {"A=a\\ \n", {"A=a "}},
         }) {
        const ScratchFolder folder;
        OwnedStrings block;
        EXPECT_EQ(load_env_file(nullptr, folder.file("env", text).c_str(), Out(block)), 0) << text;
        std::vector<std::string> entries;
        for (const char *entry : each_string(block))
            entries.push_back(entry);
        EXPECT_EQ(entries, expected) << text;
    }
}

// A service can write the file that process 1 reads before it starts the service again.
TEST(EnvironmentFiles, AreReadInTimeHoweverManyVariablesTheySet) {
    constexpr size_t n = 400000; // for comparisons of each with all others these are too many
    std::string text;
    // Each name is set twice, first to 0 and then to 1: i = 399999 gives A399999=0, and i = 799999
    // gives A399999=1.
    for (size_t i = 0; i < 2 * n; i++)
        text += "A" + std::to_string(i % n) + "=" + std::to_string(i / n) + "\n";
    const ScratchFolder folder;
    OwnedStrings block;
    ASSERT_EQ(load_env_file(nullptr, folder.file("env", text).c_str(), Out(block)), 0);
    strv_env_clean(block.get());
    EXPECT_EQ(strv_length(block.get()), n);
    // Cleaning keeps the order of the names, so the last one is still at the end, with its later
    // value.
    EXPECT_STREQ(block[n - 1], "A399999=1");
}

TEST(EnvironmentFiles, WhatIsWrittenIsReadBack) {
    const ScratchFolder folder;
    const std::string path = folder.path("env");
    const OwnedStrings values =
        strv_new("PLAIN=word", "BLANK=a b", "EMPTY=", "QUOTES=\"'`$HOME\\", "STARS=*?[", "TAB=\t.");
    // The heading is a comment in the file, so it mustn't turn up among the values that are read
    // back.
    ASSERT_EQ(write_env_file(AT_FDCWD, path.c_str(), strv_new("# head").get(), values.get()), 0);
    OwnedStrings read;
    ASSERT_EQ(load_env_file(nullptr, path.c_str(), Out(read)), 0);
    EXPECT_TRUE(strv_equal(values.get(), read.get())) << text_of_file(path);

    // Reading back with the same library would miss an error that writer and parser share. The
    // shell is an independent reader, and the three values hold characters that it would expand if
    // they weren't quoted.
    FILE *shell = popen((". " + path + " && printf %s \"$QUOTES$BLANK$STARS\"").c_str(), "r");
    char output[100] = {};
    EXPECT_GT(fread(output, 1, sizeof(output) - 1, shell), 0u);
    pclose(shell);
    EXPECT_STREQ(output, "\"'`$HOME\\a b*?[");

    // An empty value replaces the old string by null instead of leaving "old" in place.
    OwnedString plain, missing(strdup("old"));
    EXPECT_EQ(parse_env_file(nullptr, path.c_str(), "PLAIN", InOut(plain), "EMPTY", InOut(missing)), 0);
    EXPECT_STREQ(plain.get(), "word");
    EXPECT_FALSE(missing);
}

} // namespace
