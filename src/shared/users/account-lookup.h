#pragma once
// Finds users, groups and who belongs to which group, wherever this machine keeps them: with the services in
// /run/corvane/userdb, in files, in the C library's database, or built in (root and nobody). Every call waits
// until the answer is there.
//
//     OwnedUserdbIterator people;
//     TRY(userdb_all(USERDB_NO_SHADOW, Out(people)));
//     for (OwnedUserRecord user; (r = userdb_iterator_get(people.get(), Out(user))) >= 0;)
//         puts(user->user_name.get());
#include "shared/users/account-types.h"

struct UserdbIterator;

CV_API_BEGIN
// -ESRCH: nobody has the name or number, -EINVAL: nobody can have it. The place for the record may be NULL.
int userdb_by_name(const char *name, UserdbFlags flags, UserRecord **ret);
int userdb_by_uid(uid_t uid, UserdbFlags flags, UserRecord **ret);
int groupdb_by_name(const char *name, UserdbFlags flags, GroupRecord **ret);
int groupdb_by_gid(gid_t gid, UserdbFlags flags, GroupRecord **ret);

// One after the other, then -ESRCH. The C library allows only one of these at a time. An account can come
// twice, from different sources.
int userdb_all(UserdbFlags flags, UserdbIterator **ret);
int groupdb_all(UserdbFlags flags, UserdbIterator **ret);
int userdb_iterator_get(UserdbIterator *iterator, UserRecord **ret);
int groupdb_iterator_get(UserdbIterator *iterator, GroupRecord **ret);

int membershipdb_by_user(const char *name, UserdbFlags flags, UserdbIterator **ret);
int membershipdb_by_group(const char *name, UserdbFlags flags, UserdbIterator **ret);
int membershipdb_all(UserdbFlags flags, UserdbIterator **ret);
int membershipdb_iterator_get(UserdbIterator *iterator, char **ret_user, char **ret_group);
// The members in order, each once.
int membershipdb_by_group_strv(const char *name, UserdbFlags flags, char ***ret);

UserdbIterator *userdb_iterator_free(UserdbIterator *iterator);

// The C library asks this system's own module, too, which would ask us again: it can be told to keep quiet.
int userdb_block_nss_corvane(int block);
CV_API_END

using OwnedUserdbIterator = Owned<UserdbIterator, userdb_iterator_free>;
