/*
 * Checks what an account record answers when a field is absent, out of range or in conflict with
 * another, and how two records are compared. Records come either from JSON through user() or from
 * user_record_new() with fields set by hand, and the getters are then asked for the resulting
 * value. The password, blocking and rate limit checks depend on the current time, so their records
 * are built around now(), with margins of a day or more wherever a limit must lie clearly before
 * or after it.
 */
#include "shared/users/account-defaults.h"

#include "basic/time/time-values.h"
#include "tests/shared/users/account-json.h"

#include <sys/mount.h>

namespace {

constexpr usec_t DAY = USEC_PER_DAY;

TEST(AccountDefaults, Texts) {
    // The storage and the uid pick the defaults: the image path is the home directory itself, gets
    // ".home" appended for luks, and is null for cifs. The low uid 100 gets "/" and a shell that
    // refuses logins.
    const struct {
        const char *fields, *home, *image, *shell;
    } cases[] = {
        {R"("uid":1000)", "/home/x", "/home/x", "/usr/bin/bash"},
        {R"("uid":1000,"storage":"luks")", "/home/x", "/home/x.home", "/usr/bin/bash"},
        {R"("uid":1000,"storage":"cifs")", "/home/x", nullptr, "/usr/bin/bash"},
        {R"("uid":1000,"homeDirectory":"/h","shell":"/s")", "/h", "/h", "/s"},
        {R"("uid":100)", "/", "/", "/usr/sbin/nologin"},
    };
    for (const auto &[fields, home, image, shell] : cases) {
        const OwnedUserRecord h = user(std::string(R"({"userName":"x",)") + fields + "}");
        EXPECT_STREQ(user_record_home_directory(h.get()), home) << fields;
        EXPECT_STREQ(user_record_image_path(h.get()), image) << fields;
        EXPECT_STREQ(user_record_shell(h.get()), shell) << fields;
    }
    // The unknown name cap_x is dropped, which leaves bit 0 for cap_chown. The ambient set loses
    // cap_kill because the bounding set lacks it. The gid follows the uid, and nosuid and nodev
    // are set without being asked for.
    const OwnedUserRecord root =
        user(R"({"userName":"root","uid":0,"capabilityBoundingSet":["cap_chown","cap_x"],
                                          "capabilityAmbientSet":["cap_chown","cap_kill"],"mountNoExecute":true})");
    EXPECT_STREQ(user_record_home_directory(root.get()), "/root");
    EXPECT_STREQ(user_record_shell(root.get()), "/bin/sh");
    EXPECT_STREQ(user_record_real_name(root.get()), "root");
    EXPECT_STREQ(user_record_cifs_user_name(root.get()), "root");
    EXPECT_EQ(user_record_capability_bounding_set(root.get()), 1u);
    EXPECT_EQ(user_record_capability_ambient_set(root.get()), 1u);
    EXPECT_EQ(user_record_mount_flags(root.get()), MS_NOSUID | MS_NODEV | MS_NOEXEC);
    EXPECT_EQ(user_record_gid(root.get()), 0u);
    EXPECT_FALSE(user_record_can_authenticate(root.get()));
}

TEST(AccountDefaults, EncryptedDisks) {
    // Times are rounded up to whole milliseconds and memory to whole KiB: 1001 gives 2000, 1025
    // gives 2048. Sector sizes are rounded down to a power of two between 512 and 4096, so 3000
    // gives 2048 and 9000 gives 4096. Values too large for 32 bits are cut to UINT32_MAX of their
    // unit, and 0 forced iterations become 1. With pbkdf2, memory and threads are 0.
    const struct {
        const char *fields;
        uint64_t iterations, time, memory, threads, sector;
    } cases[] = {
        {R"("uid":1)", UINT64_MAX, 500000, 64 << 20, 1, 512},
        {R"("luksPbkdfType":"pbkdf2")", UINT64_MAX, 500000, 0, 0, 512},
        {R"("luksPbkdfForceIterations":0,"luksPbkdfTimeCostUSec":1001,"luksPbkdfMemoryCost":1025,
             "luksPbkdfParallelThreads":4294967296,"luksSectorSize":3000)",
         1, 2000, 2048, UINT32_MAX, 2048},
        {R"("luksPbkdfForceIterations":4294967296,"luksPbkdfTimeCostUSec":18446744073709551614,
             "luksPbkdfMemoryCost":18446744073709551614,"luksSectorSize":9000)",
         UINT32_MAX, UINT32_MAX * uint64_t(1000), UINT32_MAX * uint64_t(1024), 1, 4096},
        {R"("luksSectorSize":1000)", UINT64_MAX, 500000, 64 << 20, 1, 512},
    };
    for (const auto &[fields, iterations, time, memory, threads, sector] : cases) {
        const OwnedUserRecord h = user(std::string(R"({"userName":"x",)") + fields + "}");
        EXPECT_EQ(user_record_luks_pbkdf_force_iterations(h.get()), iterations) << fields;
        EXPECT_EQ(user_record_luks_pbkdf_time_cost_usec(h.get()), time) << fields;
        EXPECT_EQ(user_record_luks_pbkdf_memory_cost(h.get()), memory) << fields;
        EXPECT_EQ(user_record_luks_pbkdf_parallel_threads(h.get()), threads) << fields;
        EXPECT_EQ(user_record_luks_sector_size(h.get()), sector) << fields;
    }
}

TEST(AccountDefaults, FollowTheStorage) {
    // Removable is -1 while no storage is named. A luks image on a device node counts as removable
    // and discards by default, while one below /home does neither. Values given in the record win,
    // as "luksDiscard":false and "grow" show.
    const struct {
        const char *fields;
        int removable;
        bool discard, offline_discard, drop_caches;
        AutoResizeMode resize;
    } cases[] = {
        {R"("uid":1000)", -1, false, true, false, AUTO_RESIZE_OFF},
        {R"("storage":"luks","uid":1000)", 0, false, true, false, AUTO_RESIZE_SHRINK_AND_GROW},
        {R"("storage":"luks","imagePath":"/dev/sda")", 1, true, true, false, AUTO_RESIZE_SHRINK_AND_GROW},
        {R"("storage":"luks","imagePath":"/dev/sda","luksDiscard":false)", 1, false, false, false,
         AUTO_RESIZE_SHRINK_AND_GROW},
        {R"("storage":"fscrypt","uid":1000)", 0, false, true, true, AUTO_RESIZE_OFF},
        {R"("storage":"cifs","autoResizeMode":"grow")", 0, false, false, false, AUTO_RESIZE_GROW},
    };
    for (const auto &[fields, removable, discard, offline_discard, drop_caches, resize] : cases) {
        const OwnedUserRecord h = user(std::string(R"({"userName":"x",)") + fields + "}");
        EXPECT_EQ(user_record_removable(h.get()), removable) << fields;
        EXPECT_EQ(user_record_luks_discard(h.get()), discard) << fields;
        EXPECT_EQ(user_record_luks_offline_discard(h.get()), offline_discard) << fields;
        EXPECT_EQ(user_record_drop_caches(h.get()), drop_caches) << fields;
        EXPECT_EQ(user_record_auto_resize_mode(h.get()), resize) << fields;
    }
}

TEST(AccountTests, PasswordChange) {
    constexpr usec_t unset = UINT64_MAX;
    // The first five columns are days. With the last change 10 days ago, a maximum of 7 has run
    // out; 2 inactive days end on day 9, which is too late to change it, while 4 end on day 11, so
    // a change is still possible. With a maximum of 14, a warning of 7 days began on day 7, one of
    // 3 begins on day 11. A minimum of 30 forbids a change until then.
    const struct {
        usec_t days_ago, min, max, warn, inactive;
        int result;
    } cases[] = {
        {10, unset, unset, unset, unset, 0},
        {10, unset, 7, unset, unset, -EOWNERDEAD},
        {10, 30, 7, unset, unset, -EKEYREJECTED},
        {10, unset, 7, unset, 2, -EKEYREJECTED},
        {10, unset, 7, unset, 4, -EOWNERDEAD},
        {10, unset, 14, 7, unset, -EKEYEXPIRED},
        {10, 30, 14, 7, unset, -EROFS},
        {10, unset, 14, 3, unset, 0},
        {10, unset, 14, 30000, unset, -EKEYEXPIRED}, // longer than the time since 1970
        {10, 30, 40, unset, unset, -EROFS},
        {10, 30, unset, unset, unset, -EROFS},
        {unset, 1, unset, unset, unset, -ENETDOWN},
        {unset, unset, 7, unset, unset, 0},
    };
    // The unset marker must pass through unscaled, as multiplying it would wrap around to an
    // ordinary time.
    const auto days = [](usec_t n) { return n == UINT64_MAX ? n : n * DAY; };
    for (const auto &[days_ago, min, max, warn, inactive, result] : cases) {
        const OwnedUserRecord h(user_record_new());
        h->last_password_change_usec = days_ago == unset ? unset : now(CLOCK_REALTIME) - days(days_ago);
        h->password_change_min_usec = days(min);
        h->password_change_max_usec = days(max);
        h->password_change_warn_usec = days(warn);
        h->password_change_inactive_usec = days(inactive);
        EXPECT_EQ(user_record_test_password_change_required(h.get()), result)
            << days_ago << " " << min << " " << max << " " << warn << " " << inactive;
    }
    const OwnedUserRecord h(user_record_new());
    // A last change in the future does no harm while there is no maximum to measure from it, but
    // is -ESTALE as soon as there is one.
    h->last_password_change_usec = now(CLOCK_REALTIME) + DAY;
    EXPECT_EQ(user_record_test_password_change_required(h.get()), 0);
    h->password_change_max_usec = UINT64_MAX - 1; // no sum may overflow
    EXPECT_EQ(user_record_test_password_change_required(h.get()), -ESTALE);
    // The largest maximum that isn't the unset marker, added to one day, goes beyond 64 bits. A
    // wrapped sum would look long expired; the expected 0 means it hasn't run out.
    h->last_password_change_usec = DAY;
    EXPECT_EQ(user_record_test_password_change_required(h.get()), 0);
    h->password_change_now = 1;
    EXPECT_EQ(user_record_test_password_change_required(h.get()), -EKEYREVOKED);
}

TEST(AccountTests, BlockedAndLimited) {
    const usec_t n = now(CLOCK_REALTIME);
    OwnedUserRecord h(user_record_new());
    EXPECT_EQ(user_record_test_blocked(h.get()), 0);
    // Conditions pile up in the same record, and each new one hides those before it. This pins the
    // order of the checks: locked, not yet valid, no longer valid, changed in the future.
    h->last_change_usec = n + DAY;
    EXPECT_EQ(user_record_test_blocked(h.get()), -ESTALE);
    h->not_after_usec = n - DAY;
    EXPECT_EQ(user_record_test_blocked(h.get()), -EL3HLT);
    h->not_before_usec = n + DAY;
    EXPECT_EQ(user_record_test_blocked(h.get()), -EL2HLT);
    h->locked = 1;
    EXPECT_EQ(user_record_test_blocked(h.get()), -ENOLCK);

    EXPECT_EQ(user_record_ratelimit_next_try(h.get()), USEC_INFINITY);
    // The record sets no limits of its own, so 30 tries a minute apply: after 29 the next may come
    // at once, after 30 it waits until a minute past the beginning. A beginning in the future
    // gives no usable time.
    h->ratelimit_begin_usec = n;
    h->ratelimit_count = 29;
    EXPECT_EQ(user_record_ratelimit_next_try(h.get()), 0u);
    h->ratelimit_count = 30;
    EXPECT_EQ(user_record_ratelimit_next_try(h.get()), n + USEC_PER_MINUTE);
    h->ratelimit_begin_usec = n + DAY;
    EXPECT_EQ(user_record_ratelimit_next_try(h.get()), USEC_INFINITY);
}

TEST(AccountComparison, ByNameSectionsAndTime) {
    // richer and same differ in the order of their keys, which doesn't count, and in the secret
    // section, which does unless the mask leaves it out.
    const OwnedUserRecord
        plain = user(R"({"userName":"x"})"),
        richer = user(R"({"shell":"/s","userName":"x","lastChangeUSec":5,"secret":{"password":["p"]}})"),
        same = user(R"({"userName":"x","lastChangeUSec":5,"shell":"/s"})"),
        other = user(R"({"userName":"y","lastChangeUSec":6})");
    EXPECT_FALSE(user_record_equal(richer.get(), same.get()));
    EXPECT_EQ(user_record_masked_equal(richer.get(), same.get(), USER_RECORD_REGULAR), 1);
    EXPECT_EQ(user_record_masked_equal(richer.get(), same.get(), USER_RECORD_SECRET), 0);
    EXPECT_EQ(user_record_masked_equal(plain.get(), other.get(), USER_RECORD_BINDING), 1); // neither has one
    EXPECT_EQ(user_record_masked_equal(plain.get(), other.get(), USER_RECORD_REGULAR), 0);
    EXPECT_TRUE(user_record_compatible(plain.get(), richer.get()));
    EXPECT_FALSE(user_record_compatible(plain.get(), other.get()));
    // A record without a time of change counts as older than one that has it.
    EXPECT_EQ(user_record_compare_last_change(plain.get(), richer.get()), -1);
    EXPECT_EQ(user_record_compare_last_change(other.get(), richer.get()), 1);
    EXPECT_EQ(user_record_compare_last_change(same.get(), richer.get()), 0);
}

} // namespace
