#pragma once
// The fields of account records: how each one is read, and in which sections it may stand.
#include "shared/users/account-sections.h"

CV_API_BEGIN
// Callbacks that the records of users and groups share.
int json_dispatch_realm(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target);
int json_dispatch_gecos(const char *name, JsonVariant *variant, JsonDispatchFlags flags, void *target);
int json_dispatch_user_disposition(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                   void *target);
// Adds names to the list that is there.
int json_dispatch_user_group_list(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                  void *target);
CV_API_END

// Numbers of 64 bits, for which null means that they aren't set.
int json_dispatch_uint64_or_unset(const char *name, JsonVariant *variant, JsonDispatchFlags flags,
                                  void *target);

extern const JsonDispatch *const user_record_fields; // at the top of a record
extern const AccountSections user_record_sections;
