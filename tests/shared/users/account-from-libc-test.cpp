/*
 * Checks how libc's passwd, shadow, group and gshadow entries become account records. The
 * conversion tests build the structures by hand, convert them and compare the record's exact JSON,
 * covering what is dropped, changed or refused. One test repeats a conversion while allocations
 * fail, and the last asks libc itself, relying on the machine having a root user and group with id
 * 0.
 */
#include "shared/users/account-from-libc.h"

#include "tests/shared/users/account-json.h"
#include "tests/support/failing-allocations.h"

#include <grp.h>
#include <gshadow.h>
#include <pwd.h>
#include <shadow.h>

namespace {

// libc's structures hold plain char pointers. Literals must not be written to, so this works as
// long as the conversion just reads them.
char *w(const char *text) { return const_cast<char *>(text); }

TEST(AccountFromLibc, PasswdEntries) {
    // Empty, null and non-UTF-8 values are left out, and so is a real name that equals the user
    // name. A colon in the real name becomes a space.
    const struct {
        const char *gecos, *home, *shell, *json; // behind the ids
    } cases[] = {
        {"", "", "", ""},
        {"x", "/home/x", "/bin/sh", R"(,"homeDirectory":"/home/x","shell":"/bin/sh")"},
        {"Lena M,,", "/\xff", nullptr, R"(,"realName":"Lena M,,")"},
        {"a:b", nullptr, "", R"(,"realName":"a b")"},
    };
    for (const auto &[gecos, home, shell, json] : cases) {
        const struct passwd entry = {w("x"), w("x"), 1000, 1001, w(gecos), w(home), w(shell)};
        OwnedUserRecord h;
        ASSERT_EQ(nss_passwd_to_user_record(&entry, nullptr, Out(h)), 0);
        EXPECT_EQ(text_of(h->json), std::string(R"({"userName":"x","uid":1000,"gid":1001)") + json + "}");
        EXPECT_EQ(h->mask, USER_RECORD_REGULAR);
    }
    const struct passwd nameless = {w(""), w("x"), 1000, 1001, w(""), w(""), w("")};
    EXPECT_EQ(nss_passwd_to_user_record(&nameless, nullptr, nullptr), -EINVAL);
}

TEST(AccountFromLibc, ShadowEntries) {
    // Days become microseconds, so 2 gives 172800000000; -1 leaves a field out, and so does 0
    // except as the day of the last change, where it demands a new password. Day 213503982 is the
    // last that fits into 64 bits, so a minimum of 213503983 vanishes. The expiry accepts one day
    // less, up to 213503981, and also drops day 1.
    const struct {
        const char *hash;
        long changed, min, max, warn, inactive, expire;
        const char *json;
    } cases[] = {
        {"*", -1, -1, -1, -1, -1, -1, ""},
        {"!x", -1, 0, 0, 0, 0, 0, R"(,"locked":true)"},
        {"!", -1, -1, -1, -1, -1, 1, R"(,"privileged":{"hashedPassword":["!"]},"locked":true)"},
        {"$6$x", 0, 1, 2, 3, 4, 2,
         R"(,"privileged":{"hashedPassword":["$6$x"]},"locked":false,"notAfterUSec":172800000000)"
         R"(,"passwordChangeNow":true,"passwordChangeMinUSec":86400000000,"passwordChangeMaxUSec":172800000000)"
         R"(,"passwordChangeWarnUSec":259200000000,"passwordChangeInactiveUSec":345600000000)"},
        {"x", 213503982, 213503983, -1, -1, -1, 213503982,
         R"(,"locked":false,"passwordChangeNow":false,"lastPasswordChangeUSec":18446744044800000000)"},
        {"x", -1, -1, -1, -1, -1, 213503981, R"(,"locked":false,"notAfterUSec":18446743958400000000)"},
    };
    const struct passwd entry = {w("x"), w("x"), 1, 2, w(""), w(""), w("")};
    for (const auto &[hash, changed, min, max, warn, inactive, expire, json] : cases) {
        const struct spwd shadow = {w("x"), w(hash), changed, min, max, warn, inactive, expire, 0};
        OwnedUserRecord h;
        ASSERT_EQ(nss_passwd_to_user_record(&entry, &shadow, Out(h)), 0);
        EXPECT_EQ(text_of(h->json), std::string(R"({"userName":"x","uid":1,"gid":2)") + json + "}");
        // Rows that expect a privileged section must also have it in the mask and marked as
        // sensitive; the others must have neither.
        const bool privileged = strstr(json, "privileged");
        EXPECT_EQ(!!(h->mask & USER_RECORD_PRIVILEGED), privileged);
        EXPECT_EQ(json_variant_is_sensitive(json_variant_by_key(h->json.get(), "privileged")), privileged);
        // Reading the JSON back gives the same record.
        const OwnedUserRecord read = user(text_of(h->json));
        EXPECT_EQ(read->last_password_change_usec, h->last_password_change_usec);
        EXPECT_EQ(read->locked, h->locked);
    }
    // A shadow entry that belongs to another name is refused.
    const struct spwd other = {w("y"), w("x"), 0, 0, 0, 0, 0, 0, 0};
    EXPECT_EQ(nss_passwd_to_user_record(&entry, &other, nullptr), -EINVAL);
}

TEST(AccountFromLibc, GroupEntries) {
    // Both member lists are joined in their order. The second "a" is dropped as a duplicate and
    // "\xff" because it isn't UTF-8, which leaves b, a, c.
    char *members[] = {w("b"), w("a"), w("\xff"), nullptr}, *more[] = {w("c"), w("a"), nullptr},
         *administrators[] = {w("z"), w("a"), nullptr}, *none[] = {nullptr};
    struct group entry = {w("g"), w("x"), 7, members};
    const struct sgrp shadow = {w("g"), w("$6$x"), administrators, more};
    OwnedGroupRecord h;
    ASSERT_EQ(nss_group_to_group_record(&entry, &shadow, Out(h)), 0);
    EXPECT_EQ(text_of(h->json), R"({"groupName":"g","gid":7,"members":["b","a","c"],)"
                                R"("privileged":{"hashedPassword":["$6$x"]},"administrators":["z","a"]})");
    // With nobody in the list, the members key is left out altogether.
    entry.gr_mem = none;
    ASSERT_EQ(nss_group_to_group_record(&entry, nullptr, Out(h)), 0);
    EXPECT_EQ(text_of(h->json), R"({"groupName":"g","gid":7})");
}

TEST(AccountFromLibc, EndsWhenMemoryIsShort) {
    const struct passwd entry = {w("x"), w("x"), 1, 2, w("a:b"), w("/home/x"), w("/bin/sh")};
    const struct spwd shadow = {w("x"), w("$6$x"), 1, 2, 3, 4, 5, 6, 0};
    for (FailingAllocation nth; nth.again();) {
        OwnedUserRecord h;
        const int r = nss_passwd_to_user_record(&entry, &shadow, Out(h));
        // An error without a failed allocation is compared with 0 and so reported. A success must
        // have kept the optional texts, so a shortage can't pass as an absent field.
        if (r < 0)
            EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
        else
            EXPECT_TRUE(h->real_name && h->home_directory && h->shell && h->hashed_password);
    }
}

TEST(AccountFromLibc, Lookups) {
    OwnedUserRecord h;
    ASSERT_EQ(nss_user_record_by_name("root", false, Out(h)), 0);
    EXPECT_TRUE(h->incomplete);
    ASSERT_EQ(nss_user_record_by_uid(0, true, Out(h)), 0);
    EXPECT_STREQ(h->user_name.get(), "root");
    // Hashes can be read by root, so completeness is demanded for that user alone.
    EXPECT_TRUE(geteuid() != 0 || !h->incomplete);
    OwnedGroupRecord g;
    ASSERT_EQ(nss_group_record_by_gid(0, true, Out(g)), 0);
    EXPECT_STREQ(g->group_name.get(), "root");
    EXPECT_EQ(nss_group_record_by_name("no-such-group", true, nullptr), -ESRCH);
    EXPECT_EQ(nss_user_record_by_uid(54321, true, nullptr), -ESRCH);
}

} // namespace
