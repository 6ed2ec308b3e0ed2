#pragma once
// Users and groups by number and by name, and those that this process runs as.
// "root" and "nobody" are known without asking the user database.
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <stddef.h>
#include <sys/types.h>

constexpr uid_t UID_INVALID = static_cast<uid_t>(-1);
constexpr gid_t GID_INVALID = static_cast<gid_t>(-1);
constexpr uid_t UID_NOBODY = 65534;
constexpr gid_t GID_NOBODY = 65534;

enum UserCredsFlags : unsigned {
    USER_CREDS_PREFER_NSS = 1u << 0,    // the database decides about home and shell of root and nobody, too
    USER_CREDS_ALLOW_MISSING = 1u << 1, // a number needs no entry when only the id is asked for
    USER_CREDS_CLEAN = 1u << 2,         // NULL for a home or a shell that only fills the field
};
CV_FLAGS(UserCredsFlags);

enum ValidUserFlags : unsigned {
    VALID_USER_RELAX = 1u << 0, // whatever the database can hold without confusion
    VALID_USER_WARN = 1u << 1,  // say so when only the relaxed rules accept a name
    VALID_USER_ALLOW_NUMERIC = 1u << 2,
};
CV_FLAGS(ValidUserFlags);

CV_API_BEGIN
bool valid_user_group_name(const char *name, ValidUserFlags flags);
bool uid_is_valid(uid_t uid); // not the marks for none
bool gid_is_valid(gid_t gid);
// For groups, too. -ENXIO: a number, but one that means none.
int parse_uid(const char *text, uid_t *ret);
int parse_uid_range(const char *text, uid_t *ret_lower, uid_t *ret_upper);

// A heap copy; the number as text when nobody bears it.
char *uid_to_name(uid_t uid);
char *gid_to_name(gid_t gid);
char *getusername_malloc(void);
char *getlogname_malloc(void); // whose terminal standard input is
// Whether nobody is taken as known. An administrator can leave that to the database.
bool synthesize_nobody(void);

// *name becomes the name in the database. The texts stay valid until the next lookup. -ESRCH: no such entry.
int get_user_creds(const char **name, uid_t *ret_uid, gid_t *ret_gid, const char **ret_home,
                   const char **ret_shell, UserCredsFlags flags);
int get_group_creds(const char **name, gid_t *ret_gid, UserCredsFlags flags);

// About the caller: 1 or 0.
int is_this_me(const char *name);
int in_gid(gid_t gid);
int in_group(const char *name);
int get_home_dir(char **ret);
int get_shell(char **ret);
const char *default_root_shell_at(int dir_fd);
const char *default_root_shell(const char *root);
bool is_nologin_shell(const char *shell);

// These two return the number of groups.
int getgroups_alloc(gid_t **ret);
int merge_gid_lists(const gid_t first[], size_t n_first, const gid_t second[], size_t n_second, gid_t **ret);
// Joins only these groups. An empty list is left out where the user namespace forbids changes.
int maybe_setgroups(size_t n, const gid_t groups[]);
// Becomes root of the user namespace that was entered.
int reset_uid_gid(void);
CV_API_END
