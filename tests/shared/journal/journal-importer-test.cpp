/*
 * Feeds journal export text to the importer, from a file or in pushed pieces, and checks the
 * entries, the errors and the memory held. Importer wraps the C interface: next() steps until
 * there is a result, and fields() copies what was collected. Collected fields stay until
 * journal_importer_drop_iovw(), so a test drops them before it looks at the next entry.
 */
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/journal/journal-importer.h"
#include "tests/support/captured-output.h"
#include "tests/support/scratch-folder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <malloc.h>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// A field in its binary form, which lets the value contain newlines: name, newline, eight bytes of
// size in the host's byte order, value, newline. For "DATA" and "a\nb" the size is 3 and the whole
// field takes 17 bytes.
std::string sized(const std::string &name, const std::string &value) {
    const uint64_t size = value.size();
    return name + "\n" + std::string(reinterpret_cast<const char *>(&size), sizeof size) + value + "\n";
}

struct Importer : JournalImporter {
    // A file with the text, or nothing but what is pushed in.
    explicit Importer(const std::string &text) {
        fd = open(folder.file("stream", text).c_str(), O_RDONLY | O_CLOEXEC);
    }
    Importer() {
        fd = STDIN_FILENO;
        passive = true;
    }
    // The body runs before the members are destroyed, so the scratch folder still exists during
    // the cleanup.
    ~Importer() { journal_importer_cleanup(this); }

    // The result of the last step: 1 for an entry, 0 for the end of the stream, or a failure.
    int next() {
        // A step may return 0 after a line that doesn't complete an entry, so 0 counts as a result
        // only at the end of the stream.
        for (;;)
            if (const int r = journal_importer_process_data(this); r != 0 || journal_importer_eof(this))
                return r;
    }
    // Goes by the stored lengths, as values may contain newlines.
    std::vector<std::string> fields() const {
        std::vector<std::string> list;
        for (size_t i = 0; i < iovw.count; i++)
            list.emplace_back(static_cast<char *>(iovw.iovec[i].iov_base), iovw.iovec[i].iov_len);
        return list;
    }
    void push(const std::string &bytes) {
        EXPECT_EQ(journal_importer_push_data(this, bytes.data(), bytes.size()), 0);
    }

    ScratchFolder folder;
};

const std::string boot = "_BOOT_ID=0027229ca0644181a76c4e92458afa2e";
// The four lines with two underscores don't come back as fields, while _BOOT_ID sets the boot id
// and is a field as well. EMPTY has size 0 and is left out. The empty line at the end completes
// the entry.
const std::string entry =
    "__CURSOR=x\n__REALTIME_TIMESTAMP=1700000000000000\n__MONOTONIC_TIMESTAMP=0\n__SEQNUM=1\n" + boot +
    "\nMESSAGE=a=b\tc\n" + sized("DATA", "a\nb") + sized("EMPTY", "") + "P=3\n\n";

TEST(JournalImporter, EntriesOfAStream) {
    // The extra newline makes an entry without fields. REST=1 has no newline and no empty line
    // after it, so it never becomes an entry.
    Importer importer(entry + "\nA=b\n\nREST=1");
    ASSERT_EQ(importer.next(), 1);
    EXPECT_THAT(importer.fields(), ElementsAre(boot, "MESSAGE=a=b\tc", "DATA=a\nb", "P=3"));
    EXPECT_EQ(importer.timestamps.realtime, 1700000000000000u);
    EXPECT_EQ(importer.timestamps.monotonic, 0u);
    EXPECT_STREQ(id128_text(importer.boot_id).text, boot.c_str() + 9);
    journal_importer_drop_iovw(&importer);
    EXPECT_EQ(importer.next(), 1); // an entry without fields
    EXPECT_EQ(importer.next(), 1);
    EXPECT_THAT(importer.fields(), ElementsAre("A=b"));
    journal_importer_drop_iovw(&importer);
    EXPECT_EQ(importer.next(), 0);
    EXPECT_TRUE(journal_importer_eof(&importer));
}

TEST(JournalImporter, PushedByteByByte) {
    log_set_max_level(LOG_ERR);
    Importer importer;
    for (int round = 0; round < 2000; round++) {
        // Stops before the last newline, which alone completes the entry. The importer must
        // therefore resume anywhere, even within the eight size bytes.
        for (size_t i = 0; i + 1 < entry.size(); i++) {
            importer.push(entry.substr(i, 1));
            ASSERT_EQ(importer.next(), -EAGAIN);
        }
        importer.push("\n");
        ASSERT_EQ(importer.next(), 1);
        ASSERT_THAT(importer.fields(), ElementsAre(boot, "MESSAGE=a=b\tc", "DATA=a\nb", "P=3"));
        journal_importer_drop_iovw(&importer);
    }
    // 2000 rounds of 177 bytes push 354000 bytes, so the buffer stays this small only if used
    // bytes make room for new ones.
    EXPECT_LT(malloc_usable_size(importer.buf), 4096u);
}

TEST(JournalImporter, FaultsOfStrangers) {
    log_set_max_level(LOG_INFO);
    // The length is given because the text contains zero bytes. On a little-endian host the size
    // reads 0x30000001, which is 805306369 and one above the limit.
    const std::string too_large("X\n\1\0\0\x30\0\0\0\0", 10);
    // An empty message matches any log output. Escape characters from the stream must show up in
    // the log as \033, not raw.
    for (const auto &[text, result, message] :
         std::initializer_list<std::tuple<std::string, int, const char *>>{
             {"__REALTIME_TIMESTAMP=0\n", -ERANGE, "__REALTIME_TIMESTAMP out of range, ignoring: 0"},
             {"__MONOTONIC_TIMESTAMP=36028797018963968\n", -ERANGE, "__MONOTONIC_TIMESTAMP out of range"},
             {"__REALTIME_TIMESTAMP=\033[2J\n", -EINVAL, "'\\033[2J'"},
             {"_BOOT_ID=0027229ca0644181a76c4e92458afa2\n", -EINVAL, "Failed to parse _BOOT_ID"},
             {"__X\033[2J=1\n", 0, ""},
             {"__FOO=\033[2J\n", 0, "Unknown dunder line __FOO=\\033[2J, ignoring."},
             {"foo=1\n=\n", 0, ""},
             {too_large, -EINVAL, "Stream declares field with size 805306369 > DATA_SIZE_MAX = 805306368"},
             {sized("X", "a").substr(0, 11) + "\033", -EINVAL, "Expected newline, got '\\033'"}}) {
        Importer importer(text);
        EXPECT_THAT(errors_of([&] { EXPECT_EQ(importer.next(), result) << text; }), HasSubstr(message));
        // The last text ends in an escape character where the newline of X belongs. X has been
        // collected by then, so one field is there despite the error. The field that is too large
        // is refused before it is collected.
        EXPECT_EQ(importer.iovw.count, result == -EINVAL && text[0] == 'X' && text != too_large ? 1u : 0u)
            << text;
    }
    std::string many;
    // No empty line comes between them, so all 1025 fields belong to one entry.
    for (int i = 0; i < 1025; i++)
        many += "A=b\n";
    Importer importer(many);
    EXPECT_EQ(importer.next(), -E2BIG);
}

// Lines that are no fields may go on for ever.
TEST(JournalImporter, IgnoredLinesTakeNoMemory) {
    log_set_max_level(LOG_ERR);
    std::string junk;
    while (junk.size() < (8 << 20))
        junk += "foo=1\n" + sized("ZERO", "");
    Importer from_file(junk + "C=d\n\n"), pushed;
    EXPECT_EQ(from_file.next(), 1);
    // The stream has 8 MiB, so ignored lines must leave the buffer before the entry is reached.
    EXPECT_LT(malloc_usable_size(from_file.buf), 1u << 20);
    EXPECT_THAT(from_file.fields(), ElementsAre("C=d"));
    for (size_t i = 0; i < junk.size(); i += 1000) {
        pushed.push(junk.substr(i, 1000));
        // Without an empty line no entry ends, so the importer keeps asking for more.
        ASSERT_EQ(pushed.next(), -EAGAIN);
    }
    EXPECT_LT(malloc_usable_size(pushed.buf), 1u << 20);
}

} // namespace
