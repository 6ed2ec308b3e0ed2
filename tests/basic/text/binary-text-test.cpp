/*
 * Checks the hex, base32 and base64 conversions in both directions, and the hex dump. Decoders go
 * through decode(), which turns their results into a comparable Decoded and checks the rules
 * common to them: outputs stay untouched on error, and a zero byte follows the data on success.
 * Encoders return allocated text, which taken() copies into a string and frees. Appending is also
 * repeated with allocations that fail.
 */
#include "basic/text/binary-text.h"

#include "fundamental/memory-blocks.h"
#include "tests/support/failing-allocations.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <optional>
#include <string>

using std::string;

namespace {

// What a decoder gives: an error or bytes.
struct Decoded {
    // Zero or a negative errno value; after an error, bytes is empty.
    int result;
    string bytes;
    bool operator==(const Decoded &) const = default;
};
std::ostream &operator<<(std::ostream &out, const Decoded &d) {
    return out << d.result << " " << testing::PrintToString(d.bytes);
}

// Runs a decoder with outputs that are filled beforehand with recognisable values. The address of
// a local variable serves as the pointer, since no allocation can return it.
template <typename Decoder> Decoded decode(const string &text, Decoder decoder) {
    void *const untouched = &decoder;
    void *bytes = untouched;
    size_t size = 4711;
    // A block of exactly this size, so that reading behind it is noticed.
    OwnedBlock<char> exact(static_cast<char *>(memdup(text.data(), text.size())));
    const int r = decoder(exact.get(), text.size(), &bytes, &size);
    if (r < 0) {
        EXPECT_EQ(bytes, untouched) << text;
        EXPECT_EQ(size, 4711u) << text;
        return {r, ""};
    }
    OwnedBlock<char> owned(static_cast<char *>(bytes));
    // This terminator isn't counted in size. Decoded data may contain zero bytes itself, so the
    // string below is built from the size.
    EXPECT_EQ(owned[size], 0) << text;
    return {r, string(owned.get(), size)};
}

// Takes ownership of the text. Null becomes a visible word, because a std::string can't be made
// from a null pointer.
string taken(char *text) {
    OwnedString owned(text);
    return owned ? owned.get() : "(null)";
}

TEST(Hex, DecodesPairsBetweenWhitespace) {
    const auto hex = [](const char *text, size_t length, void **ret, size_t *size) {
        return unhexmem_full(text, length, true, ret, size);
    };
    // Whitespace may even stand between the two digits of a byte: " 0 a" is 0x0a. A digit without
    // a partner gives -EPIPE, as if the text had been cut off, and a foreign character gives
    // -EINVAL, including a zero byte within the length.
    const std::pair<string, Decoded> cases[] = {
        {"", {0, ""}},
        {"0A ff", {0, "\x0a\xff"}},
        {" 0 a\n\t", {0, "\x0a"}},
        {"abc", {-EPIPE, ""}},
        {"ab c ", {-EPIPE, ""}},
        {"0g", {-EINVAL, ""}},
        {string("00\0", 3), {-EINVAL, ""}},
    };
    for (const auto &[text, expected] : cases)
        EXPECT_EQ(decode(text, hex), expected) << text;
    // SIZE_MAX stands for the length up to the terminator, and both outputs may be null when just
    // the validity matters.
    EXPECT_EQ(unhexmem_full("00", SIZE_MAX, true, nullptr, nullptr), 0);
    EXPECT_EQ(taken(hexmem("\x00\xff", 2)), "00ff");
}

TEST(Base32, PaddedAndBare) {
    const auto bare = [](const char *text, size_t length, void **ret, size_t *size) {
        return unbase32hexmem(text, length, false, ret, size);
    };
    const auto padded = [](const char *text, size_t length, void **ret, size_t *size) {
        return unbase32hexmem(text, length, true, ret, size);
    };
    // "f" is 01100110, which splits into 01100 and 110 filled up with zeros to 11000, so 12 and
    // 24, written as "C" and "O".
    const string vectors[][2] = {{"", ""},
                                 {"f", "CO======"},
                                 {"fo", "CPNG===="},
                                 {"foo", "CPNMU==="},
                                 {"foob", "CPNMUOG="},
                                 {"fooba", "CPNMUOJ1"},
                                 {"foobar", "CPNMUOJ1E8======"},
                                 {"\xff", "VS======"}};
    for (const auto &[bytes, text] : vectors) {
        // Without a "=", find() returns npos and substr() keeps the whole text, as for "CPNMUOJ1".
        const string without = text.substr(0, text.find('='));
        EXPECT_EQ(taken(base32hexmem(bytes.data(), bytes.size(), true)), text);
        EXPECT_EQ(taken(base32hexmem(bytes.data(), bytes.size(), false)), without);
        EXPECT_EQ(decode(text, padded), (Decoded{0, bytes})) << text;
        EXPECT_EQ(decode(without, bare), (Decoded{0, bytes})) << text;
    }

    // Bits without a byte that aren't zero, lengths that no data has, and foreign characters.
    for (const char *text : {"VT", "CPNH", "CPNMV", "CPNMUOH", "V", "CPN", "CPNMUO", "vs", "V ", "VS======"})
        EXPECT_EQ(decode(text, bare).result, -EINVAL) << text;
    // "S" is 11100 and "T" is 11101. Two characters carry 10 bits, of which 8 make the byte 0xff,
    // and the 2 left over must be zero, so "VT" is refused. Padding has to fill the group to
    // exactly 8 characters, and only at its end.
    for (const char *text : {"VT======", "VS", "========", "VS=====", "V=S====="})
        EXPECT_EQ(decode(text, padded).result, -EINVAL) << text;
}

TEST(Base64, DecodesBothAlphabetsAndTellsBrokenEndings) {
    const auto base64 = [](const char *text, size_t length, void **ret, size_t *size) {
        return unbase64mem_full(text, length, true, ret, size);
    };
    // The errors tell three endings apart: -EPIPE where more text could complete the data,
    // -ENAMETOOLONG where something follows finished padding, and -EINVAL where nothing could
    // help. In "AR==" the "R" is 010001, so its last four bits would be lost without being zero.
    // Both alphabets may be mixed: "+" and "-" are 62, "/" and "_" are 63.
    const std::pair<string, Decoded> cases[] = {
        {"", {0, ""}},
        {" \n", {0, ""}},
        {"AQIDBA==", {0, "\1\2\3\4"}},
        {" A Q\nID BA = =\t", {0, "\1\2\3\4"}},
        {"AQIDBAU=", {0, "\1\2\3\4\5"}},
        {"+/-_", {0, "\xfb\xff\xbf"}},
        {"AQIDBA", {-EPIPE, ""}},
        {"AQIDBA=", {-EPIPE, ""}},
        {"A", {-EPIPE, ""}},
        {"AQIDBA==x", {-ENAMETOOLONG, ""}},
        {"AQIDBAU=AQID", {-ENAMETOOLONG, ""}},
        {"A===", {-EINVAL, ""}},
        {"====", {-EINVAL, ""}},
        {"AQ=A", {-EINVAL, ""}},
        {"AR==", {-EINVAL, ""}},
        {"AQJ=", {-EINVAL, ""}},
        {"AQ!D", {-EINVAL, ""}},
        {string("AQID\0", 5), {-EINVAL, ""}},
    };
    for (const auto &[text, expected] : cases)
        EXPECT_EQ(decode(text, base64), expected) << text;
    EXPECT_EQ(unbase64mem_full("AQID", SIZE_MAX, true, nullptr, nullptr), 0);
}

TEST(Base64, BreaksLines) {
    // Grows by one byte at the end of each round, so lengths from 0 to 255 are covered, with all
    // possible remainders of a group of three.
    string bytes;
    for (int i = 0; i < 256; i++) {
        char *text;
        const ssize_t length = base64mem_full(bytes.data(), bytes.size(), 7, &text);
        const string lines = taken(text);
        ASSERT_EQ(length, ssize_t(lines.size()));
        for (size_t at = 0, end; at < lines.size(); at = end + 1) {
            end = std::min(lines.find('\n', at), lines.size());
            // Only the last line may be shorter than 7 characters, and no line is empty.
            ASSERT_TRUE(end - at == 7 || end == lines.size()) << lines;
            ASSERT_GT(end, at);
        }
        void *decoded;
        size_t size;
        // The line breaks count as whitespace, so the decoder gets the original bytes back.
        ASSERT_EQ(unbase64mem(lines.c_str(), &decoded, &size), 0);
        ASSERT_EQ(string(static_cast<char *>(decoded), size), bytes);
        free(decoded);
        bytes += static_cast<char>(i);
    }
}

TEST(Base64, AppendsToALineOfText) {
    struct {
        string text;
        size_t length, indent, width;
        string expected;
    } cases[] = {
        {"key:", 0, 2, 20, "key:"},
        {"key:", 3, 2, 20, "key: AQID"},
        {"key:", 9, 2, 13, "key: AQIDBAUG\n     BwgJ"},
        {"a long key:", 9, 2, 10, "a long key:\n  AQIDBAUG\n  BwgJ"},
        {"", 9, 2, 9, "AQIDBAUG\n BwgJ"},
        {"", 9, 12, 10, "AQIDBAUGBwgJ"}, // no column is left for the data
        {"key", 9, 10, 10, "key\n          AQIDBAUGBwgJ"},
        {"key", 9, 12, 10, "key\n            AQIDBAUGBwgJ"},
        {"x", 9, 0, 2, "x AQIDBAUGBwgJ"},
        {"", 9, 0, 0, "AQIDBAUGBwgJ"},
    };
    for (const auto &c : cases)
        for (FailingAllocation nth; nth.again();) {
            // The copy made here may itself be the allocation that fails, and then there is
            // nothing to append to.
            char *text = strdup(c.text.c_str());
            if (!text)
                continue;
            const ssize_t r =
                base64_append(&text, c.text.size(), "\1\2\3\4\5\6\7\10\11", c.length, c.indent, c.width);
            EXPECT_EQ(r, nth.failed() ? -ENOMEM : ssize_t(c.expected.size()));
            // A failure leaves the text as it was, still owned by the caller.
            EXPECT_EQ(taken(text), nth.failed() ? c.text : c.expected);
        }

    char *text = nullptr;
    // An indent this large can't be added to the other lengths without overflow, and has to end as
    // an error.
    EXPECT_EQ(base64_append(&text, 0, "abc", 3, SIZE_MAX, 10), -ENOMEM);
}

TEST(HexDump, WritesLinesOfSixteen) {
    char *text;
    size_t size;
    FILE *f = open_memstream(&text, &size);
    hexdump(f,
            "ABCDEFGHIJ\n\xff|~ ."
            "Q",
            17);
    hexdump(f, nullptr, 0);
    // Closing the stream completes text and size. The buffer then belongs to the caller.
    fclose(f);
    // The 17th byte begins a second line, padded so that the text column stays aligned. Bytes that
    // can't be printed, here 0a and ff, appear as dots.
    EXPECT_EQ(taken(text), "0000  41 42 43 44 45 46 47 48  49 4a 0a ff 7c 7e 20 2e  ABCDEFGHIJ..|~ .\n"
                           "0010  51                                                Q               \n");
}

} // namespace
