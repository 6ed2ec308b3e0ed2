#pragma once
// What differs between users and groups where both are looked up in the same way.
#include "basic/text/string-vector.h"
#include "fundamental/result.h"
#include "shared/json/json-build.h"
#include "shared/users/account-from-libc.h"
#include "shared/users/account-group.h"
#include "shared/users/account-record.h"

#include <grp.h>
#include <gshadow.h>
#include <pwd.h>
#include <shadow.h>

// What an account is looked up by: its name or, without one, its number.
struct AccountKey {
    const char *name = nullptr;
    uid_t id = UID_INVALID;

    bool is(const char *other_name, uid_t other_id) const {
        return name ? streq(name, other_name) : id == other_id;
    }
};

template <typename Record> struct AccountKind;

template <> struct AccountKind<UserRecord> {
    using Owner = OwnedUserRecord;
    static constexpr const char *noun = "user", *id_noun = "UID";
    static constexpr const char *name_field = "userName", *id_field = "uid";
    static constexpr const char *method = "io.corvane.UserDatabase.GetUserRecord";
    static constexpr const char *suffix = ".user", *privileged_suffix = ".user-privileged";

    static constexpr auto make = user_record_new;
    static constexpr auto load = user_record_load;
    static const char *name(const UserRecord *h) { return h->user_name.get(); }
    static uid_t id(const UserRecord *h) { return h->uid; }

    // Entries of the C library's database.
    using Entry = struct passwd;
    using Shadow = struct spwd;
    static constexpr auto nss_by_name = nss_user_record_by_name;
    static constexpr auto nss_by_id = nss_user_record_by_uid;
    static constexpr auto first_entry = setpwent;
    static constexpr auto next_entry = getpwent;
    static constexpr auto shadow_of = nss_spwd_for_passwd;
    static constexpr auto convert = nss_passwd_to_user_record;
    static const char *name(const Entry *entry) { return entry->pw_name; }
    static uid_t id(const Entry *entry) { return entry->pw_uid; }
};

template <> struct AccountKind<GroupRecord> {
    using Owner = OwnedGroupRecord;
    static constexpr const char *noun = "group", *id_noun = "GID";
    static constexpr const char *name_field = "groupName", *id_field = "gid";
    static constexpr const char *method = "io.corvane.UserDatabase.GetGroupRecord";
    static constexpr const char *suffix = ".group", *privileged_suffix = ".group-privileged";

    static constexpr auto make = group_record_new;
    static constexpr auto load = group_record_load;
    static const char *name(const GroupRecord *h) { return h->group_name.get(); }
    static gid_t id(const GroupRecord *h) { return h->gid; }

    using Entry = struct group;
    using Shadow = struct sgrp;
    static constexpr auto nss_by_name = nss_group_record_by_name;
    static constexpr auto nss_by_id = nss_group_record_by_gid;
    static constexpr auto first_entry = setgrent;
    static constexpr auto next_entry = getgrent;
    static constexpr auto shadow_of = nss_sgrp_for_group;
    static constexpr auto convert = nss_group_to_group_record;
    static const char *name(const Entry *entry) { return entry->gr_name; }
    static gid_t id(const Entry *entry) { return entry->gr_gid; }
};

template <typename Record> int load_account(JsonVariant *json, UserRecordLoadFlags load_flags, Record **ret) {
    typename AccountKind<Record>::Owner record(TRY_NEW(AccountKind<Record>::make()));
    TRY(AccountKind<Record>::load(record.get(), json, load_flags));
    *ret = record.release();
    return 0;
}

template <typename Record> int build_account(va_list fields, Record **ret) {
    OwnedJson json;
    TRY(json_buildv(Out(json), fields));
    return load_account(json.get(), USER_RECORD_LOAD_FULL, ret);
}
