#pragma once
// Turns what the C library knows about users and groups into records.
#include "shared/users/account-types.h"

struct passwd;
struct spwd;
struct group;
struct sgrp;

CV_API_BEGIN
// The shadow entry may be NULL; otherwise it has to be of the same name.
int nss_passwd_to_user_record(const struct passwd *entry, const struct spwd *shadow, UserRecord **ret);
int nss_group_to_group_record(const struct group *entry, const struct sgrp *shadow, GroupRecord **ret);

// The texts of the entry live in the buffer, which the caller erases and frees. -ESRCH: there is none.
int nss_spwd_for_passwd(const struct passwd *entry, struct spwd *ret, char **ret_buffer);
int nss_sgrp_for_group(const struct group *entry, struct sgrp *ret, char **ret_buffer);

// -ESRCH: nobody has the name or number. A record without its password, for want of rights, is incomplete.
int nss_user_record_by_name(const char *name, bool with_shadow, UserRecord **ret);
int nss_user_record_by_uid(uid_t uid, bool with_shadow, UserRecord **ret);
int nss_group_record_by_name(const char *name, bool with_shadow, GroupRecord **ret);
int nss_group_record_by_gid(gid_t gid, bool with_shadow, GroupRecord **ret);
CV_API_END
