#pragma once
// The sections of account records: which ones a record has, and where those for single machines apply.
#include "shared/json/json-fields.h"
#include "shared/users/account-types.h"

// Tables for the sections that are read after the fields at the top.
struct AccountSections {
    const JsonDispatch *per_machine;
    const JsonDispatch *binding;
    const JsonDispatch *status;
};

CV_API_BEGIN
// Removes the sections that the flags strip and tells which ones are left. -EBADMSG: one is missing or not
// allowed.
int user_group_record_mangle(JsonVariant *v, UserRecordLoadFlags load_flags, JsonVariant **ret_variant,
                             UserRecordMask *ret_mask);

// Whether a name or a list of them means this machine: 1 or 0. Texts that make no sense match nothing.
int per_machine_id_match(JsonVariant *ids, JsonDispatchFlags flags);
int per_machine_hostname_match(JsonVariant *names, JsonDispatchFlags flags);
CV_API_END

int dispatch_account_sections(JsonVariant *v, const AccountSections &sections, JsonDispatchFlags flags,
                              void *record);

constexpr UserRecordLoadFlags USER_RECORD_ALLOW(UserRecordMask mask) {
    check((mask & ~_USER_RECORD_MASK_MAX) == 0);
    return static_cast<UserRecordLoadFlags>(mask << 14);
}
constexpr JsonDispatchFlags json_flags_of(UserRecordLoadFlags flags) {
    return flag_if(flags & USER_RECORD_LOG, JSON_LOG) |
           flag_if(flags & USER_RECORD_PERMISSIVE, JSON_PERMISSIVE);
}
