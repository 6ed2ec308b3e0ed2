#pragma once
// Labels that the SELinux policy gives to files, sockets and processes. Without the module every call is a
// success that changes nothing. While the policy is only watched, failures are logged and ignored.
#include "fundamental/api.h"
#include "fundamental/ownership.h"
#include "shared/labels/labelled-files.h"

#include <sys/socket.h>

CV_API_BEGIN
int mac_selinux_init(void);
int mac_selinux_init_lazy(void); // the labels are read when they are first needed
void mac_selinux_finish(void);
void mac_selinux_maybe_reload(void); // after the policy changed
void mac_selinux_retest(void);       // whether the module is in use, which is remembered otherwise
bool mac_selinux_enforcing(void);
char *mac_selinux_free(char *label);

// The label of whatever the thread makes next.
int mac_selinux_create_file_prepare_at(int dir_fd, const char *path, mode_t mode);
int mac_selinux_create_file_prepare_label(const char *path, const char *label);
void mac_selinux_create_file_clear(void);
int mac_selinux_create_socket_prepare(const char *label);
void mac_selinux_create_socket_clear(void);
int mac_selinux_bind(int fd, const struct sockaddr *address, socklen_t length);

int mac_selinux_fix_full(int atfd, const char *inode_path, const char *label_path, LabelFixFlags flags);
int mac_selinux_apply(const char *path, const char *label);
int mac_selinux_apply_fd(int fd, const char *path, const char *label);

// Of processes. -EOPNOTSUPP where SELinux isn't in use.
int mac_selinux_get_our_label(char **ret);
int mac_selinux_get_create_label_from_exe(const char *exe, char **ret);
int mac_selinux_get_child_mls_label(int socket_fd, const char *exe, const char *exec_label, char **ret);
CV_API_END

using OwnedLabel = Owned<char, mac_selinux_free>;
