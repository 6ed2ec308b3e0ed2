#include "shared/users/account-group.h"

#include "basic/text/text-edit.h"
#include "basic/users/system-ids.h"
#include "fundamental/result.h"
#include "shared/users/account-kinds.h"
#include "shared/users/account-record-fields.h"
#include "shared/users/account-record.h"

#define ANY _JSON_VARIANT_TYPE_INVALID
#define STRING JSON_VARIANT_STRING
#define UNSIGNED JSON_VARIANT_UNSIGNED
#define ARRAY JSON_VARIANT_ARRAY
#define OBJECT JSON_VARIANT_OBJECT
#define AT(member) offsetof(GroupRecord, member)

static int dispatch_privileged(const char *, JsonVariant *variant, JsonDispatchFlags flags, void *target) {
    static constexpr JsonDispatch fields[] = {
        {"hashedPassword", ANY, json_dispatch_strv, AT(hashed_password), JSON_SAFE},
        {},
    };
    return json_dispatch_full(variant, fields, nullptr, flags, target, nullptr);
}

static constexpr JsonDispatch regular[] = {
    {"groupName", STRING, json_dispatch_user_group_name, AT(group_name), JSON_RELAX},
    {"realm", STRING, json_dispatch_realm, AT(realm)},
    {"description", STRING, json_dispatch_gecos, AT(description)},
    {"disposition", STRING, json_dispatch_user_disposition, AT(disposition)},
    {"service", STRING, json_dispatch_string, AT(service), JSON_SAFE},
    {"lastChangeUSec", ANY, json_dispatch_uint64_or_unset, AT(last_change_usec)},
    {"gid", UNSIGNED, json_dispatch_uid_gid, AT(gid)},
    {"members", ARRAY, json_dispatch_user_group_list, AT(members), JSON_RELAX},
    {"administrators", ARRAY, json_dispatch_user_group_list, AT(administrators), JSON_RELAX},
    {"privileged", OBJECT, dispatch_privileged},
    {"secret", OBJECT, json_dispatch_unsupported}, // a group has none
    {"perMachine", ARRAY},                         // these three are read afterwards
    {"binding", OBJECT},
    {"status", OBJECT},
    {"signature", ARRAY},
    {},
};

static constexpr JsonDispatch per_machine[] = {
    {"matchMachineId"},
    {"matchHostname"},
    {"gid", UNSIGNED, json_dispatch_uid_gid, AT(gid)},
    {"members", ARRAY, json_dispatch_user_group_list, AT(members), JSON_RELAX},
    {"administrators", ARRAY, json_dispatch_user_group_list, AT(administrators), JSON_RELAX},
    {},
};

static constexpr JsonDispatch binding[] = {{"gid", UNSIGNED, json_dispatch_uid_gid, AT(gid)}, {}};
static constexpr JsonDispatch status[] = {{"service", STRING, json_dispatch_string, AT(service), JSON_SAFE},
                                          {}};

GroupRecord *group_record_new() { return make_object<GroupRecord>(); }

GroupRecord *group_record_ref(GroupRecord *h) {
    if (h) {
        check(h->n_ref > 0 && h->n_ref < UINT_MAX);
        h->n_ref++;
    }
    return h;
}

GroupRecord *group_record_unref(GroupRecord *h) {
    if (!h)
        return nullptr;
    check(h->n_ref > 0);
    return --h->n_ref == 0 ? destroy_object(h) : nullptr;
}

const char *group_record_group_name_and_realm(GroupRecord *h) {
    return h->group_name_and_realm_auto ? h->group_name_and_realm_auto.get() : h->group_name.get();
}

UserDisposition group_record_disposition(GroupRecord *h) {
    return h->disposition >= 0 ? h->disposition : disposition_of_id(h->gid, gid_is_system(h->gid));
}

int group_record_load(GroupRecord *h, JsonVariant *v, UserRecordLoadFlags load_flags) {
    check(h && !h->json);
    const JsonDispatchFlags flags = json_flags_of(load_flags);
    if (load_flags & (USER_RECORD_REQUIRE_SECRET | USER_RECORD_REQUIRE_PRIVILEGED))
        return json_log(v, flags, synthetic_errno(EINVAL),
                        "Secret and privileged section currently not available for groups, refusing.");
    TRY(user_group_record_mangle(v, load_flags, Out(h->json), &h->mask));

    JsonVariant *json = h->json.get();
    TRY(json_dispatch_full(json, regular, nullptr, flags, h, nullptr));
    TRY(dispatch_account_sections(json, {.per_machine = per_machine, .binding = binding, .status = status},
                                  flags, h));

    if (h->mask & USER_RECORD_REGULAR && !h->group_name)
        return json_log(json, flags, synthetic_errno(EINVAL), "Group name field missing, refusing.");
    if (h->realm) {
        h->group_name_and_realm_auto = strjoin(h->group_name.get(), "@", h->realm.get());
        if (!h->group_name_and_realm_auto)
            return log_oom();
    }
    return 0;
}

int group_record_build(GroupRecord **ret, ...) {
    check(ret);
    va_list fields;
    va_start(fields, ret);
    const int r = build_account(fields, ret);
    va_end(fields);
    return r;
}

int group_record_clone(GroupRecord *h, UserRecordLoadFlags load_flags, GroupRecord **ret) {
    check(h && ret);
    return load_account(h->json.get(), load_flags, ret);
}
