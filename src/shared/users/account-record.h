#pragma once
// Reads the record of a user from JSON. A record never changes afterwards, and it belongs to one thread.
//
//     OwnedUserRecord user;
//     TRY(user_record_build(Out(user), JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("userName", "lena"),
//                                                        JSON_BUILD_PAIR_UNSIGNED("uid", 1000))));
#include "shared/json/json-fields.h"
#include "shared/users/account-types.h"

CV_API_BEGIN
UserRecord *user_record_new(void);
UserRecord *user_record_ref(UserRecord *h);
UserRecord *user_record_unref(UserRecord *h);

// The record has to be new; after a failure it is of no use. -EBADMSG: a section is missing or not allowed.
int user_record_load(UserRecord *h, JsonVariant *v, UserRecordLoadFlags load_flags);
// Makes the JSON as json_build() does, and reads all of it.
int user_record_build(UserRecord **ret, ...);
int user_record_clone(UserRecord *h, UserRecordLoadFlags load_flags, UserRecord **ret);

// What loading itself needs to know; the rest stands in account-defaults.h.
const char *user_record_user_name_and_realm(UserRecord *h);
UserStorage user_record_storage(UserRecord *h);
UserDisposition user_record_disposition(UserRecord *h);

const char *get_home_root(void);
// 1 with a path, 0 for a storage that has no image of its own.
int user_record_build_image_path(UserStorage storage, const char *user_name_and_realm, char **ret);

DECLARE_NAMES(user_disposition, UserDisposition);
DECLARE_NAMES(user_storage, UserStorage);
DECLARE_NAMES(auto_resize_mode, AutoResizeMode);
CV_API_END

using OwnedUserRecord = Owned<UserRecord, user_record_unref>;

// What the number of a user or a group tells about it.
UserDisposition disposition_of_id(uid_t id, bool is_system);
