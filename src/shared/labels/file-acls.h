#pragma once
// Access control lists: rights on files for more users and groups than the mode tells, and on the device
// nodes of a seat for the user who sits there. acl_…() calls that aren't declared here are libacl's.
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <sys/acl.h>
#include <sys/types.h>

CV_API_BEGIN
int calc_acl_mask_if_needed(acl_t *acl_p); // 1: now it has one
int add_base_acls_if_needed(acl_t *acl_p, const char *path);
int acl_find_uid(acl_t acl, uid_t uid, acl_entry_t *ret_entry); // 0 and NULL: there is no entry of the user

// 1: changed, 0: it was so already. Where the file system knows no lists, the mode is changed.
int fd_acl_make_read_only(int fd);
int fd_acl_make_writable(int fd);
int fd_acl_make_read_only_fallback(int fd);
int fd_acl_make_writable_fallback(int fd);
// Adds ACL_READ, ACL_WRITE and ACL_EXECUTE to what the user may do already. Others can do what they could:
// what a mask has held back from them is taken off their entries.
int fd_add_uid_acl_permission(int fd, uid_t uid, unsigned mask);

// Whether the caller is in a group that a directory's default list names; the names of all those groups too.
int acl_search_groups(const char *path, char ***ret_groups);
// Reads "u:1000:rwX,d:g:wheel:rx". What bears an "X" comes in a list of its own; lists without entries are
// NULL.
int parse_acl(const char *text, acl_t *ret_acl_access, acl_t *ret_acl_access_exec, acl_t *ret_acl_default,
              bool want_mask);
// The list of a file with new entries, which replace those for the same user or group.
int acls_for_file(const char *path, acl_type_t type, acl_t added, acl_t *ret);

// Takes a device node from all users (flush) or the old one (del) and gives it to the new one (add). Root has
// it anyway.
int devnode_acl(const char *path, bool flush, bool del, uid_t old_uid, bool add, uid_t new_uid);
int devnode_acl_all(const char *seat, bool flush, bool del, uid_t old_uid, bool add, uid_t new_uid);
CV_API_END

using OwnedAcl = Owned<__acl_ext, acl_free>;
