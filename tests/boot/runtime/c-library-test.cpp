/*
 * Compiles the image's own C library into the test under other names and compares it with the real
 * one on the same input. The macros rename the functions only while the source is included;
 * afterwards the plain names mean the C library again. Where the two may differ, as in the size of
 * a comparison's result, only the sign is compared. The number parsers have no such partner and
 * are checked against a table.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <string>

// The image's own functions under other names, beside the C library's.
#define memcpy own_memcpy
#define memmove own_memmove
#define memset own_memset
#define memcmp own_memcmp
#define strcmp own_strcmp
#define strncmp own_strncmp
#define strlen own_strlen
#define strnlen own_strnlen
#define strstr own_strstr
#define strchr own_strchr
extern "C" {
// The macros already apply here, so these lines declare own_strlen and own_memcmp.
size_t strlen(const char *text);
int memcmp(const void *a, const void *b, size_t size);
}
#include "boot/runtime/c-library.cpp"
#undef memcpy
#undef memmove
#undef memset
#undef memcmp
#undef strcmp
#undef strncmp
#undef strlen
#undef strnlen
#undef strstr
#undef strchr

namespace {

// The C library promises only the sign of a comparison, not its size.
int sign(int value) { return (value > 0) - (value < 0); }

// Global because the lambda that counts captures nothing.
int warnings;

TEST(CLibrary, CopiesWhateverOverlaps) {
    copy_warning = [](const char *) { warnings++; };
    // The block starts at 30 and moves by 20 at most, so it stays between 10 and 90 of the 100
    // bytes.
    for (size_t size : {0, 1, 7, 8, 9, 40})
        for (int distance = -20; distance <= 20; distance++) {
            // Every byte gets a value of its own, so a misplaced one shows.
            std::string expected(100, 0), moved, copied;
            for (size_t i = 0; i < expected.size(); i++)
                expected[i] = static_cast<char>(i);
            moved = copied = expected;
            memmove(&expected[30 + distance], &expected[30], size);
            own_memmove(&moved[30 + distance], &moved[30], size);
            EXPECT_EQ(moved, expected) << size << " bytes by " << distance;
            warnings = 0;
            own_memcpy(&copied[30 + distance], &copied[30], size);
            EXPECT_EQ(copied, expected) << size << " bytes by " << distance;
            // Overlapping is copied correctly either way, but it is reported, once, only when the
            // target starts inside the source: for 8 bytes at distances 1 to 7, not at 8 or -3.
            EXPECT_EQ(warnings, distance > 0 && distance < static_cast<int>(size));
        }
    copy_warning = nullptr;
    char filled[4] = "abc";
    own_memset(filled, 'x', 2);
    EXPECT_STREQ(filled, "xxc");
}

TEST(CLibrary, ReadsTextsLikeAnyOther) {
    // "\xff" must sort behind the letters, which fails if characters are compared as signed.
    const char *texts[] = {"", "a", "ab", "abc", "b", "\xff", "cabcab"};
    for (const char *a : texts) {
        EXPECT_EQ(own_strlen(a), strlen(a));
        EXPECT_EQ(own_strnlen(a, 2), strnlen(a, 2));
        for (int character : {'a', 'b', '\0'})
            EXPECT_EQ(own_strchr(a, character), strchr(a, character)) << a;
        for (const char *b : texts) {
            EXPECT_EQ(sign(own_strcmp(a, b)), sign(strcmp(a, b))) << a << " and " << b;
            // Without sign() on the left: this one must return exactly -1, 0 or 1.
            EXPECT_EQ(own_strncmp(a, b, 2), sign(strncmp(a, b, 2))) << a << " and " << b;
            EXPECT_EQ(own_strstr(a, b), strstr(a, b)) << b << " in " << a;
        }
    }
    // 1 means only "different", since b comes before c. The zero in the middle doesn't end the
    // comparison.
    EXPECT_EQ(own_memcmp("a\0b", "a\0c", 3), 1);
    EXPECT_EQ(own_memcmp("a\0b", "a\0c", 2), 0);
}

TEST(Numbers, AreReadInTheBaseThatTheyName) {
    struct Case {
        const char *text;
        unsigned base;
        uint64_t value;
        const char *rest;
    };
    // Base 0 lets the prefix decide, so 017 is 15. An "0x" without a digit behind it is just the
    // number 0, and the rest starts at the x.
    for (const auto &[text, base, value, rest] : std::initializer_list<Case>{
             {"12k", 0, 12, "k"},
             {"0x1Fg", 0, 0x1f, "g"},
             {"0X1f", 16, 0x1f, ""},
             {"0xg", 0, 0, "xg"},
             {"0x", 16, 0, "x"},
             {"017 8", 0, 15, " 8"},
             {"ff", 16, 0xff, ""},
             {"ff", 0, 0, "ff"},
             {"", 0, 0, ""},
         }) {
        const char *end;
        EXPECT_EQ(parse_number(text, &end, base), value) << text;
        EXPECT_STREQ(end, rest) << text;
    }
    EXPECT_EQ(parse_signed_number("-0x10", nullptr, 0), -16);
}

} // namespace
