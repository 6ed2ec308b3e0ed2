#include "core/bus/dynamic-user-records.h"

#include "basic/users/user-identity.h"
#include "core/execution/dynamic-users.h"
#include "fundamental/result.h"
#include "shared/json/json-build.h"
#include "shared/json/json-fields.h"
#include "shared/varlink/varlink-answer.h"

#define NO_RECORD "io.corvane.UserDatabase.NoRecordFound"

// What a caller looks for. A dynamic user and its group have the same name and number.
struct RecordQuery {
    const char *name, *service;
    uid_t id;

    bool wants(const char *its_name, uid_t its_id) const {
        return (!name || streq(name, its_name)) && (!uid_is_valid(id) || id == its_id);
    }
};

static consteval JsonDispatch name_field(const char *name, size_t offset) {
    return {name, JSON_VARIANT_STRING, json_dispatch_const_string, offset, JSON_SAFE};
}
static consteval JsonDispatch id_field(const char *name) {
    return {name, JSON_VARIANT_UNSIGNED, json_dispatch_uid_gid, offsetof(RecordQuery, id), {}};
}
static constexpr JsonDispatch service_field = {
    "service", JSON_VARIANT_STRING, json_dispatch_const_string, offsetof(RecordQuery, service), {}};

// ---- The records ----

using RecordBuilder = int (*)(const char *name, uid_t id, JsonVariant **ret);

static int build_user(const char *name, uid_t id, JsonVariant **ret) {
    return json_build(ret,
                      JSON_BUILD_OBJECT(JSON_BUILD_PAIR(
                          "record", JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("userName", name),
                                                      JSON_BUILD_PAIR_UNSIGNED("uid", id),
                                                      JSON_BUILD_PAIR_UNSIGNED("gid", id),
                                                      JSON_BUILD_PAIR_STRING("realName", "Dynamic User"),
                                                      JSON_BUILD_PAIR_STRING("homeDirectory", "/"),
                                                      JSON_BUILD_PAIR_STRING("shell", "/usr/sbin/nologin"),
                                                      JSON_BUILD_PAIR_BOOLEAN("locked", true),
                                                      JSON_BUILD_PAIR_STRING("service", DYNAMIC_USER_SERVICE),
                                                      JSON_BUILD_PAIR_STRING("disposition", "dynamic")))));
}
static int build_group(const char *name, uid_t id, JsonVariant **ret) {
    return json_build(ret,
                      JSON_BUILD_OBJECT(JSON_BUILD_PAIR(
                          "record", JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("groupName", name),
                                                      JSON_BUILD_PAIR_STRING("description", "Dynamic Group"),
                                                      JSON_BUILD_PAIR_UNSIGNED("gid", id),
                                                      JSON_BUILD_PAIR_STRING("service", DYNAMIC_USER_SERVICE),
                                                      JSON_BUILD_PAIR_STRING("disposition", "dynamic")))));
}

// ---- Looking for them ----

// -ESRCH: the name or the number belongs to nobody, -EEXIST: they belong to different users.
static int find_one(Manager *m, const RecordQuery &query, OwnedString &ret_name, uid_t *ret_id) {
    if (uid_is_valid(query.id)) {
        *ret_id = query.id;
        TRY(dynamic_user_lookup_uid(m, query.id, Out(ret_name)));
    }
    if (query.name) {
        TRY(dynamic_user_lookup_name(m, query.name, ret_id));
        if (!ret_name)
            ret_name = OwnedString(TRY_NEW(strdup(query.name)));
    }
    return query.wants(ret_name.get(), *ret_id) ? 0 : -EEXIST;
}

static int reply_one(Varlink *link, Manager *m, const RecordQuery &query, RecordBuilder build) {
    OwnedString name;
    uid_t id;
    const int r = find_one(m, query, name, &id);
    if (r == -ESRCH)
        return varlink_error(link, NO_RECORD, nullptr);
    if (r == -EEXIST)
        return varlink_error(link, "io.corvane.UserDatabase.ConflictingRecordFound", nullptr);
    TRY(r);
    OwnedJson record;
    TRY(build(name.get(), id, Out(record)));
    return varlink_reply(link, record.get());
}

// The last record ends the call, so each waits for the next.
static int reply_all(Varlink *link, Manager *m, VarlinkMethodFlags flags, RecordBuilder build) {
    OwnedJson record;
    for (DynamicUser *user : values<DynamicUser>(m->dynamic_users)) {
        uid_t id;
        const int r = dynamic_user_current(user, &id);
        if (r == -EAGAIN) // it has no number of its own
            continue;
        TRY(r);
        if (record) {
            if (!(flags & VARLINK_METHOD_MORE))
                return varlink_error(link, VARLINK_ERROR_EXPECTED_MORE, nullptr);
            TRY(varlink_notify(link, record.get()));
        }
        TRY(build(user->name, id, Out(record)));
    }
    return record ? varlink_reply(link, record.get()) : varlink_error(link, NO_RECORD, nullptr);
}

static int answer(Varlink *link, JsonVariant *parameters, VarlinkMethodFlags flags, void *manager,
                  const JsonDispatch fields[], RecordBuilder build) {
    auto *m = static_cast<Manager *>(manager);
    RecordQuery query = {.name = nullptr, .service = nullptr, .id = UID_INVALID};
    if (const int r = varlink_dispatch(link, parameters, fields, &query))
        return r;
    if (!streq(query.service, DYNAMIC_USER_SERVICE))
        return varlink_error(link, "io.corvane.UserDatabase.BadService", nullptr);
    return query.name || uid_is_valid(query.id) ? reply_one(link, m, query, build)
                                                : reply_all(link, m, flags, build);
}

int varlink_method_get_user_record(Varlink *link, JsonVariant *parameters, VarlinkMethodFlags flags,
                                   void *manager) {
    static constexpr JsonDispatch fields[] = {
        id_field("uid"), name_field("userName", offsetof(RecordQuery, name)), service_field, {}};
    return answer(link, parameters, flags, manager, fields, build_user);
}

int varlink_method_get_group_record(Varlink *link, JsonVariant *parameters, VarlinkMethodFlags flags,
                                    void *manager) {
    static constexpr JsonDispatch fields[] = {
        id_field("gid"), name_field("groupName", offsetof(RecordQuery, name)), service_field, {}};
    return answer(link, parameters, flags, manager, fields, build_group);
}

// Dynamic users are in no other group than their own.
int varlink_method_get_memberships(Varlink *link, JsonVariant *parameters, VarlinkMethodFlags, void *) {
    struct {
        const char *user, *group, *service;
    } query = {};
    using Query = decltype(query);
    static constexpr JsonDispatch fields[] = {
        name_field("userName", offsetof(Query, user)),
        name_field("groupName", offsetof(Query, group)),
        {"service", JSON_VARIANT_STRING, json_dispatch_const_string, offsetof(Query, service), {}},
        {}};
    if (const int r = varlink_dispatch(link, parameters, fields, &query))
        return r;
    return varlink_error(
        link, streq(query.service, DYNAMIC_USER_SERVICE) ? NO_RECORD : "io.corvane.UserDatabase.BadService",
        nullptr);
}
