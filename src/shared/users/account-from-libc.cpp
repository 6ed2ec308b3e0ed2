#include "shared/users/account-from-libc.h"

#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "basic/users/passwd-files.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "shared/json/json-build.h"
#include "shared/users/account-kinds.h"
#include "shared/users/password-hash.h"

constexpr long EXPIRY_DAYS_MAX = 213503981; // both as many as fit into 64 bits of microseconds
constexpr long DAYS_MAX = 213503982;

static usec_t days_to_usec(long days, long min, long max) {
    return days < min || days > max ? USEC_INFINITY : static_cast<usec_t>(days) * USEC_PER_DAY;
}

// A text that a record can hold, or nothing.
static int copy_valid(OwnedString &target, const char *text) {
    if (!is_empty(text) && utf8_is_valid(text))
        target = TRY_NEW(copy_text(text));
    return 0;
}

static int copy_hash(OwnedSecrets &target, const char *hash) {
    if (hash && utf8_is_valid(hash) && looks_like_hashed_password(hash))
        TRY(strv_extend(InOut(target), hash));
    return 0;
}

static int copy_real_name(OwnedString &target, const char *text, const char *user_name) {
    if (is_empty(text) || strcmp(text, user_name) == 0)
        return 0;
    target.reset(TRY_NEW(valid_gecos(text) ? strdup(text) : mangle_gecos(text)));
    return 0;
}

static int read_shadow(UserRecord *h, const struct spwd &shadow) {
    TRY(copy_hash(h->hashed_password, shadow.sp_pwdp));
    if (shadow.sp_expire >= 0)
        h->locked = shadow.sp_expire <= 1; // the first days of 1970 are how accounts get locked
    h->not_after_usec = days_to_usec(shadow.sp_expire, 2, EXPIRY_DAYS_MAX);
    if (shadow.sp_lstchg >= 0)
        h->password_change_now = shadow.sp_lstchg == 0;
    h->last_password_change_usec = days_to_usec(shadow.sp_lstchg, 1, DAYS_MAX);
    h->password_change_min_usec = days_to_usec(shadow.sp_min, 1, DAYS_MAX);
    h->password_change_max_usec = days_to_usec(shadow.sp_max, 1, DAYS_MAX);
    h->password_change_warn_usec = days_to_usec(shadow.sp_warn, 1, DAYS_MAX);
    h->password_change_inactive_usec = days_to_usec(shadow.sp_inact, 1, DAYS_MAX);
    return 0;
}

// The sections that a record from here can have.
static UserRecordMask finish(const OwnedJson &json, const OwnedSecrets &hashed_password) {
    if (!hashed_password)
        return USER_RECORD_REGULAR;
    json_variant_sensitive(json_variant_by_key(json.get(), "privileged"));
    return USER_RECORD_REGULAR | USER_RECORD_PRIVILEGED;
}

#define PRIVILEGED_PAIR(hashes)                                                                              \
    JSON_BUILD_PAIR_IF(hashes, "privileged",                                                                 \
                       JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRV("hashedPassword", (hashes).get())))

int nss_passwd_to_user_record(const struct passwd *entry, const struct spwd *shadow, UserRecord **ret) {
    check(entry);
    if (is_empty(entry->pw_name) || (shadow && !streq(shadow->sp_namp, entry->pw_name)))
        return -EINVAL;

    OwnedUserRecord h(TRY_NEW(user_record_new()));
    h->user_name = TRY_NEW(copy_text(entry->pw_name));
    h->uid = entry->pw_uid;
    h->gid = entry->pw_gid;
    TRY(copy_real_name(h->real_name, entry->pw_gecos, entry->pw_name));
    TRY(copy_valid(h->home_directory, entry->pw_dir));
    TRY(copy_valid(h->shell, entry->pw_shell));
    if (shadow)
        TRY(read_shadow(h.get(), *shadow));

    TRY(json_build(
        Out(h->json),
        JSON_BUILD_OBJECT(
            JSON_BUILD_PAIR_STRING("userName", h->user_name.get()), JSON_BUILD_PAIR_UNSIGNED("uid", h->uid),
            JSON_BUILD_PAIR_UNSIGNED("gid", h->gid),
            JSON_BUILD_PAIR_IF(h->real_name, "realName", JSON_BUILD_STRING(h->real_name.get())),
            JSON_BUILD_PAIR_IF(h->home_directory, "homeDirectory",
                               JSON_BUILD_STRING(h->home_directory.get())),
            JSON_BUILD_PAIR_IF(h->shell, "shell", JSON_BUILD_STRING(h->shell.get())),
            PRIVILEGED_PAIR(h->hashed_password),
            JSON_BUILD_PAIR_IF(h->locked >= 0, "locked", JSON_BUILD_BOOLEAN(h->locked)),
            JSON_BUILD_PAIR_FINITE_USEC("notAfterUSec", h->not_after_usec),
            JSON_BUILD_PAIR_IF(h->password_change_now >= 0, "passwordChangeNow",
                               JSON_BUILD_BOOLEAN(h->password_change_now)),
            JSON_BUILD_PAIR_FINITE_USEC("lastPasswordChangeUSec", h->last_password_change_usec),
            JSON_BUILD_PAIR_FINITE_USEC("passwordChangeMinUSec", h->password_change_min_usec),
            JSON_BUILD_PAIR_FINITE_USEC("passwordChangeMaxUSec", h->password_change_max_usec),
            JSON_BUILD_PAIR_FINITE_USEC("passwordChangeWarnUSec", h->password_change_warn_usec),
            JSON_BUILD_PAIR_FINITE_USEC("passwordChangeInactiveUSec", h->password_change_inactive_usec))));
    h->mask = finish(h->json, h->hashed_password);
    if (ret)
        *ret = h.release();
    return 0;
}

int nss_group_to_group_record(const struct group *entry, const struct sgrp *shadow, GroupRecord **ret) {
    check(entry);
    if (is_empty(entry->gr_name) || (shadow && !streq(shadow->sg_namp, entry->gr_name)))
        return -EINVAL;

    OwnedGroupRecord h(TRY_NEW(group_record_new()));
    h->group_name = TRY_NEW(copy_text(entry->gr_name));
    h->gid = entry->gr_gid;
    TRY(strv_extend_strv_utf8_only(InOut(h->members), entry->gr_mem, true));
    if (shadow) {
        TRY(copy_hash(h->hashed_password, shadow->sg_passwd));
        TRY(strv_extend_strv_utf8_only(InOut(h->members), shadow->sg_mem, true));
        TRY(strv_extend_strv_utf8_only(InOut(h->administrators), shadow->sg_adm, true));
    }

    TRY(json_build(Out(h->json), JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("groupName", h->group_name.get()),
                                                   JSON_BUILD_PAIR_UNSIGNED("gid", h->gid),
                                                   JSON_BUILD_PAIR_STRV_NONEMPTY("members", h->members.get()),
                                                   PRIVILEGED_PAIR(h->hashed_password),
                                                   JSON_BUILD_PAIR_STRV_NONEMPTY("administrators",
                                                                                 h->administrators.get()))));
    h->mask = finish(h->json, h->hashed_password);
    if (ret)
        *ret = h.release();
    return 0;
}

// Calls one of the library's lookups with a buffer that grows until the entry fits. The buffer may get to
// hold passwords.
template <typename Entry, typename Key>
static int look_up(int (*function)(Key, Entry *, char *, size_t, Entry **), Key key, Entry *ret,
                   OwnedSecret *ret_buffer, const char *name_for_log) {
    size_t size = 4096;
    for (int attempt = 0; attempt < 52; attempt++, size *= 2) {
        OwnedSecret buffer(TRY_NEW(static_cast<char *>(malloc(size))));
        Entry *found = nullptr;
        const int r = function(key, ret, buffer.get(), size, &found);
        if (r == 0) {
            if (!found)
                return -ESRCH;
            *ret_buffer = static_cast<OwnedSecret &&>(buffer);
            return 0;
        }
        if (r < 0) {
            if (name_for_log)
                log_debug("%s() returned a negative value", name_for_log);
            return -EIO;
        }
        if (r != ERANGE)
            return -r;
    }
    return -ERANGE;
}

int nss_spwd_for_passwd(const struct passwd *entry, struct spwd *ret, char **ret_buffer) {
    check(entry && ret && ret_buffer);
    OwnedSecret buffer;
    TRY(look_up<struct spwd>(getspnam_r, static_cast<const char *>(entry->pw_name), ret, &buffer, nullptr));
    *ret_buffer = buffer.release();
    return 0;
}

int nss_sgrp_for_group(const struct group *entry, struct sgrp *ret, char **ret_buffer) {
    check(entry && ret && ret_buffer);
    OwnedSecret buffer;
    TRY(look_up<struct sgrp>(getsgnam_r, static_cast<const char *>(entry->gr_name), ret, &buffer, nullptr));
    *ret_buffer = buffer.release();
    return 0;
}

// Adds the shadow entry when it is wanted and can be had.
template <typename Record>
static int to_record(const typename AccountKind<Record>::Entry &entry, bool with_shadow,
                     const char *shadow_of, Record **ret) {
    using Kind = AccountKind<Record>;
    typename Kind::Shadow shadow;
    OwnedSecret buffer;
    bool incomplete = true;
    if (with_shadow) {
        const int r = Kind::shadow_of(&entry, &shadow, Out(buffer));
        if (r < 0)
            log_debug_errno(r, "Failed to do shadow lookup for %s, ignoring: %m", shadow_of);
        incomplete = r < 0 && ERRNO_IS_PRIVILEGE(r);
    }
    typename Kind::Owner record;
    TRY(Kind::convert(&entry, buffer ? &shadow : nullptr, Out(record)));
    record->incomplete = incomplete;
    if (ret)
        *ret = record.release();
    return 0;
}

int nss_user_record_by_name(const char *name, bool with_shadow, UserRecord **ret) {
    check(name);
    struct passwd entry;
    OwnedSecret buffer;
    TRY(look_up<struct passwd>(getpwnam_r, name, &entry, &buffer, "getpwnam_r"));
    return to_record(entry, with_shadow, TRY_NEW(strjoin("user ", name)).get(), ret);
}

int nss_user_record_by_uid(uid_t uid, bool with_shadow, UserRecord **ret) {
    struct passwd entry;
    OwnedSecret buffer;
    TRY(look_up(getpwuid_r, uid, &entry, &buffer, "getpwuid_r"));
    return to_record(entry, with_shadow, TRY_NEW(format_text("UID %u", uid)).get(), ret);
}

int nss_group_record_by_name(const char *name, bool with_shadow, GroupRecord **ret) {
    check(name);
    struct group entry;
    OwnedSecret buffer;
    TRY(look_up<struct group>(getgrnam_r, name, &entry, &buffer, "getgrnam_r"));
    return to_record(entry, with_shadow, TRY_NEW(strjoin("group ", entry.gr_name)).get(), ret);
}

int nss_group_record_by_gid(gid_t gid, bool with_shadow, GroupRecord **ret) {
    struct group entry;
    OwnedSecret buffer;
    TRY(look_up(getgrgid_r, gid, &entry, &buffer, "getgrgid_r"));
    return to_record(entry, with_shadow, TRY_NEW(strjoin("group ", entry.gr_name)).get(), ret);
}
