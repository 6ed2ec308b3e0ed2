#include "shared/users/account-record.h"

#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/users/system-ids.h"
#include "fundamental/result.h"
#include "shared/users/account-kinds.h"
#include "shared/users/account-record-fields.h"

static constexpr NameTable<UserDisposition, _USER_DISPOSITION_MAX> dispositions{{
    {USER_INTRINSIC, "intrinsic"},
    {USER_SYSTEM, "system"},
    {USER_DYNAMIC, "dynamic"},
    {USER_REGULAR, "regular"},
    {USER_CONTAINER, "container"},
    {USER_RESERVED, "reserved"},
}};
DEFINE_NAMES(user_disposition, UserDisposition, dispositions);

static constexpr NameTable<UserStorage, _USER_STORAGE_MAX> storages{{
    {USER_CLASSIC, "classic"},
    {USER_LUKS, "luks"},
    {USER_DIRECTORY, "directory"},
    {USER_SUBVOLUME, "subvolume"},
    {USER_FSCRYPT, "fscrypt"},
    {USER_CIFS, "cifs"},
}};
DEFINE_NAMES(user_storage, UserStorage, storages);

static constexpr NameTable<AutoResizeMode, _AUTO_RESIZE_MODE_MAX> auto_resize_modes{{
    {AUTO_RESIZE_OFF, "off"},
    {AUTO_RESIZE_GROW, "grow"},
    {AUTO_RESIZE_SHRINK_AND_GROW, "shrink-and-grow"},
}};
DEFINE_NAMES(auto_resize_mode, AutoResizeMode, auto_resize_modes);

UserRecord *user_record_new() { return make_object<UserRecord>(); }

UserRecord *user_record_ref(UserRecord *h) {
    if (h) {
        check(h->n_ref > 0 && h->n_ref < UINT_MAX);
        h->n_ref++;
    }
    return h;
}

UserRecord *user_record_unref(UserRecord *h) {
    if (!h)
        return nullptr;
    check(h->n_ref > 0);
    return --h->n_ref == 0 ? destroy_object(h) : nullptr;
}

UserDisposition disposition_of_id(uid_t id, bool is_system) {
    if (!uid_is_valid(id))
        return _USER_DISPOSITION_INVALID;
    if (id == 0 || id == UID_NOBODY)
        return USER_INTRINSIC;
    if (is_system)
        return USER_SYSTEM;
    if (uid_is_dynamic(id))
        return USER_DYNAMIC;
    if (uid_is_container(id))
        return USER_CONTAINER;
    return id > INT32_MAX ? USER_RESERVED : USER_REGULAR;
}

const char *user_record_user_name_and_realm(UserRecord *h) {
    return h->user_name_and_realm_auto ? h->user_name_and_realm_auto.get() : h->user_name.get();
}

UserStorage user_record_storage(UserRecord *h) { return h->storage >= 0 ? h->storage : USER_CLASSIC; }

UserDisposition user_record_disposition(UserRecord *h) {
    return h->disposition >= 0 ? h->disposition : disposition_of_id(h->uid, uid_is_system(h->uid));
}

const char *get_home_root() {
    const char *root = secure_getenv("CORVANE_HOME_ROOT");
    return root && path_is_absolute(root) && path_is_normalized(root) ? root : "/home";
}

int user_record_build_image_path(UserStorage storage, const char *user_name_and_realm, char **ret) {
    check(storage >= 0 && user_name_and_realm && ret);
    if (!IN_SET(storage, USER_LUKS, USER_DIRECTORY, USER_SUBVOLUME, USER_FSCRYPT)) {
        *ret = nullptr;
        return 0;
    }
    OwnedString path = TRY_NEW(
        strjoin(get_home_root(), "/", user_name_and_realm, storage == USER_LUKS ? ".home" : ".homedir"));
    path_simplify(path.get());
    *ret = path.release();
    return 1;
}

// What follows from the fields that are there.
static int complete(UserRecord *h, JsonDispatchFlags flags) {
    if (h->realm) {
        h->user_name_and_realm_auto = strjoin(h->user_name.get(), "@", h->realm.get());
        if (!h->user_name_and_realm_auto)
            return log_oom();
    }
    if (user_record_disposition(h) != USER_REGULAR)
        return 0;
    if (!h->home_directory) {
        h->home_directory_auto = path_join(get_home_root(), h->user_name.get());
        if (!h->home_directory_auto)
            return log_oom();
    }
    if (!h->image_path) {
        const int r = user_record_build_image_path(user_record_storage(h), user_record_user_name_and_realm(h),
                                                   Out(h->image_path_auto));
        if (r < 0)
            return json_log(h->json.get(), flags, r, "Failed to determine default image path: %m");
    }
    return 0;
}

int user_record_load(UserRecord *h, JsonVariant *v, UserRecordLoadFlags load_flags) {
    check(h && !h->json);
    TRY(user_group_record_mangle(v, load_flags, Out(h->json), &h->mask));

    const JsonDispatchFlags flags = json_flags_of(load_flags);
    JsonVariant *json = h->json.get();
    TRY(json_dispatch_full(json, user_record_fields, nullptr, flags, h, nullptr));
    TRY(dispatch_account_sections(json, user_record_sections, flags, h));

    if (!(h->mask & USER_RECORD_REGULAR))
        return 0;
    if (!h->user_name)
        return json_log(json, flags, synthetic_errno(EINVAL), "User name field missing, refusing.");
    return complete(h, flags);
}

int user_record_build(UserRecord **ret, ...) {
    check(ret);
    va_list fields;
    va_start(fields, ret);
    const int r = build_account(fields, ret);
    va_end(fields);
    return r;
}

int user_record_clone(UserRecord *h, UserRecordLoadFlags load_flags, UserRecord **ret) {
    check(h && ret);
    return load_account(h->json.get(), load_flags, ret);
}
