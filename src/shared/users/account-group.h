#pragma once
// Reads the record of a group from JSON; its sections work like those of a user.
#include "shared/users/account-types.h"

CV_API_BEGIN
GroupRecord *group_record_new(void);
GroupRecord *group_record_ref(GroupRecord *h);
GroupRecord *group_record_unref(GroupRecord *h);

int group_record_load(GroupRecord *h, JsonVariant *v, UserRecordLoadFlags load_flags);
int group_record_build(GroupRecord **ret, ...);
int group_record_clone(GroupRecord *h, UserRecordLoadFlags load_flags, GroupRecord **ret);

const char *group_record_group_name_and_realm(GroupRecord *h);
UserDisposition group_record_disposition(GroupRecord *h);
CV_API_END

using OwnedGroupRecord = Owned<GroupRecord, group_record_unref>;
