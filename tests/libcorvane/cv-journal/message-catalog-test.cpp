/*
 * Builds a message catalog database from small text sources and reads it back by message ID. The
 * fixture keeps sources and database in one scratch folder: source() writes a file, update()
 * compiles the folder into the database, and get() returns a text or the name of an error. A
 * lookup finds an entry only after an update that succeeded, so tests that go on to read assert on
 * update() first. Two tests go past the normal path, one with sources that are refused and one
 * with bytes changed in a finished database.
 */
#include "fundamental/memory-blocks.h"
#include "libcorvane/cv-journal/message-catalog.h"
#include "tests/support/captured-output.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/written-text.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <locale.h>

namespace {

using testing::HasSubstr;

// The same two IDs twice, as text for the sources and as values for lookups, so the literals have
// to change together. The expected listing puts A before B.
constexpr char A_ID[] = "0027229ca0644181a76c4e92458afa2e", B_ID[] = "fc2e22bc6ee647b6b90729ab34a250b1";
constexpr cv_id128_t A = CV_ID128("0027229ca0644181a76c4e92458afa2e"),
                     B = CV_ID128("fc2e22bc6ee647b6b90729ab34a250b1");
const std::string A_LINE = "-- " + std::string(A_ID), B_LINE = "-- " + std::string(B_ID);

class MessageCatalog : public testing::Test {
protected:
    void source(const std::string &name, const std::string &text) { folder.file("sources/" + name, text); }
    // The folder name stays in a local string because the list, which ends with a null pointer,
    // only borrows its characters.
    int update() {
        const std::string sources = folder.path("sources");
        const char *const directories[] = {sources.c_str(), nullptr};
        return catalog_update(database.c_str(), nullptr, directories);
    }
    // Errors come back as names such as "ENOENT", so one string comparison covers both success and
    // failure.
    std::string get(cv_id128_t id) {
        OwnedString text;
        const int r = catalog_get(database.c_str(), id, Out(text));
        return r < 0 ? strerrorname_np(-r) : text.get();
    }
    ScratchFolder folder;
    // Initialised from folder, so it has to stay declared after it. The folder "new" does not
    // exist yet; a test below relies on that to see whether an update wrote anything.
    const std::string database = folder.path("new/database");
};

TEST_F(MessageCatalog, TheLocaleChoosesTheText) {
    // The text without a language reads back as "Subject: all\n\nBody\ngoes on\n": three blank
    // lines shrink to one, the comment inside the body drops out, and so does the blank line at
    // the end. The space after de_AT must not become part of the language.
    source("a.catalog", "# comment\n" + A_LINE + "\nSubject: all\n\n\n\nBody\n; comment\ngoes on\n\n" +
                            A_LINE + " de_AT \nSubject: Servus\n\n" + B_LINE + " fr\nSubject: B\n");
    // These entries name no language, so it comes from the file name.
    source("a.de.catalog", A_LINE + "\nSubject: deutsch\n");
    ASSERT_EQ(update(), 0);

    // The one locale that every machine has, under other names.
    setenv("LOCPATH", folder.path().c_str(), 1);
    // de_DE has no text of its own and falls back to de, de_AT@euro finds de_AT, and French has
    // nothing for A and gets the text without a language. "C" comes last and stays set, which the
    // lookup of B after the loop needs: under fr_FR it would succeed.
    for (const auto &[locale, text] : {std::pair{"de_DE.UTF-8", "Subject: deutsch\n"},
                                       {"de_AT@euro", "Subject: Servus\n"},
                                       {"fr_FR.UTF-8", "Subject: all\n\nBody\ngoes on\n"},
                                       {"C", "Subject: all\n\nBody\ngoes on\n"}}) {
        std::filesystem::copy("/usr/lib/locale/C.utf8", folder.path(locale),
                              std::filesystem::copy_options::recursive);
        // If the locale did not load, the lookup would run under the previous one and test the
        // wrong language.
        ASSERT_STREQ(setlocale(LC_MESSAGES, locale), locale);
        EXPECT_EQ(get(A), text) << locale;
    }
    EXPECT_EQ(get(CV_ID128("00000000000000000000000000000001")), "ENOENT");
    EXPECT_EQ(get(B), "ENOENT"); // French only, but it is listed
    // Each line has the ID, the Defined-By value or "n/a" without one, and the subject.
    const std::string listed = written([&](FILE *f) { catalog_list(f, database.c_str(), true); });
    EXPECT_EQ(listed, std::string(A_ID) + " n/a: all\n" + B_ID + " n/a: B\n");
}

TEST_F(MessageCatalog, LaterFilesAddHeadersAndReplaceBodies) {
    source("1.catalog", A_LINE + "\nSubject: old\nDefined-By: me\n\nOld body\n");
    source("2.catalog", A_LINE + "\nSubject: new\n");
    source("3.catalog", A_LINE + "\nSupport: none\n\nNew body\n");
    ASSERT_EQ(update(), 0);
    // Headers of later files go in front: Support from 3, Subject from 2, then those of 1. Bodies
    // are not joined; the one from 3 displaces the one from 1. The short listing below takes the
    // first Subject, "new".
    EXPECT_EQ(get(A), "Support: none\nSubject: new\nSubject: old\nDefined-By: me\n\nNew body\n");

    // Only A gives a line. "nonsense" is no ID and B is not in the database, and the call still
    // prints what it can before it returns the error.
    std::string ids[] = {A_ID, "nonsense", B_ID};
    char *list[] = {ids[0].data(), ids[1].data(), ids[2].data(), nullptr};
    int r = 0;
    EXPECT_EQ(written([&](FILE *f) { r = catalog_list_items(f, database.c_str(), true, list); }),
              std::string(A_ID) + " me: new\n");
    EXPECT_EQ(r, -EINVAL);
}

TEST_F(MessageCatalog, FaultsOfSourcesLeaveTheDatabaseAlone) {
    // Sources without a single entry are no error, but no database is made for them either.
    source("a.catalog", "# nothing\n\n");
    EXPECT_EQ(update(), 0);
    EXPECT_FALSE(folder.has("new"));
    source("a.catalog", A_LINE + "\nSubject: A\n");
    ASSERT_EQ(update(), 0);
    // The number before the bracket is the line of the fault. An ID with "zz" in front makes no
    // header, so its line counts as payload; a language of one character is too short and one of
    // 32 too long.
    for (const auto &[text, message] : {
             std::pair{"payload\n", ":1] Got payload before ID."},
             {"-- zz27229ca0644181a76c4e92458afa2e\n", ":1] Got payload before ID."},
             {"-- 0027229ca0644181a76c4e92458afa2e\n\n", ":2] No payload text."},
             {"-- 0027229ca0644181a76c4e92458afa2e d\n", ":1] Language too short."},
             {"-- 0027229ca0644181a76c4e92458afa2e 32345678901234567890123456789012\n",
              ":1] language too long."},
         }) {
        source("b.catalog", text);
        EXPECT_THAT(errors_of([&] { EXPECT_EQ(update(), -EINVAL) << text; }), HasSubstr(message));
        // a.catalog is still valid, but one bad file fails the whole update, and the old database
        // stays readable.
        EXPECT_EQ(get(A), "Subject: A\n");
    }
    // Failed updates leave no temporary file beside the database.
    EXPECT_EQ(folder.names("new"), "database");
}

TEST_F(MessageCatalog, LanguagesOfFilesAndEntries) {
    for (const auto &[name, language] :
         {std::pair{"a.de.catalog", "de"},
          {"/x.y/a.de_DE.catalog", "de_DE"},
          {"a.catalog", ""},
          {"/x.de/catalog", ""},
          {"/x.de/a.catalog", ""},
          {"a.de.txt", ""},
          {"a.1234567890123456789012345678901.catalog", "1234567890123456789012345678901"},
          {"a.12345678901234567890123456789012.catalog", ""}}) {
        OwnedString found;
        // The language is what stands between the last two dots of the base name, if the name ends
        // in ".catalog". Dots in folders do not count, and 31 characters are accepted where 32
        // give none.
        EXPECT_EQ(catalog_file_lang(name, Out(found)), *language ? 1 : 0) << name;
        EXPECT_STREQ(found ? found.get() : "", language) << name;
    }
    source("a.de.catalog", A_LINE + " de\nx\n\n" + B_LINE + " fr\nx\n");
    EXPECT_THAT(errors_of([&] { EXPECT_EQ(update(), 0); }),
                AllOf(HasSubstr(":1] language specified unnecessarily"),
                      HasSubstr(":4] language differs from default for file")));
}

TEST_F(MessageCatalog, DamagedDatabases) {
    source("a.catalog", A_LINE + "\nSubject: A\n\n" + B_LINE + "\nSubject: B\n");
    ASSERT_EQ(update(), 0);
    const std::string good = text_of_file(database);
    EXPECT_EQ(good.substr(0, 8), "RHHHKSLP");
    // Each call starts from the good bytes, so damage does not add up, and replaces as many bytes
    // as it is given, so the size stays the same.
    const auto read_with = [&](size_t offset, const std::string &bytes) {
        std::string damaged = good;
        damaged.replace(offset, bytes.size(), bytes);
        std::ofstream(database, std::ios::binary) << damaged;
        return get(A);
    };
    // Read as an unsigned 64-bit number this is the largest there is, so adding anything to it
    // overflows.
    const std::string huge(8, '\xff');
    EXPECT_EQ(read_with(8, "\1"), "Subject: A\n"); // a compatible flag
    EXPECT_EQ(read_with(0, "X"), "EBADMSG");
    EXPECT_EQ(read_with(12, "\1"), "EBADMSG");
    EXPECT_EQ(read_with(16, "\x27"), "EBADMSG");
    EXPECT_EQ(read_with(16, huge), "EBADMSG");
    // Built by length, because the literal "\0" would convert to an empty string and replace
    // nothing.
    EXPECT_EQ(read_with(24, std::string(1, '\0')), "EBADMSG");
    EXPECT_EQ(read_with(24, huge), "EBADMSG");
    EXPECT_EQ(read_with(32, huge), "EBADMSG");
    EXPECT_EQ(read_with(40 + 48, huge), "EBADMSG");             // the text's offset
    EXPECT_EQ(read_with(good.size() - 1, "x"), "Subject: A\n"); // the end of another text
    // A file this short is refused with EINVAL, unlike the damaged ones of full length, which give
    // EBADMSG.
    std::ofstream(database) << good.substr(0, 39);
    EXPECT_EQ(get(A), "EINVAL");
}

} // namespace
