#pragma once
// Labels of the SMACK module, which live in extended attributes. Without the module every call is a success
// that changes nothing.
#include "basic/text/name-table.h"
#include "fundamental/api.h"
#include "shared/labels/labelled-files.h"

#include <sys/types.h>

enum SmackAttr : int {
    SMACK_ATTR_ACCESS,
    SMACK_ATTR_EXEC,
    SMACK_ATTR_MMAP,
    SMACK_ATTR_TRANSMUTE,
    SMACK_ATTR_IPIN,
    SMACK_ATTR_IPOUT,
    _SMACK_ATTR_MAX,
    _SMACK_ATTR_INVALID = -EINVAL,
};

CV_API_BEGIN
int mac_smack_init(void);
int mac_smack_read(const char *path, SmackAttr attr, char **label);
int mac_smack_read_fd(int fd, SmackAttr attr, char **label);
// These take a label away where it is NULL.
int mac_smack_apply_fd(int fd, SmackAttr attr, const char *label);
int mac_smack_apply_at(int dir_fd, const char *path, SmackAttr attr, const char *label);
int mac_smack_apply_pid(pid_t pid, const char *label); // 0: this process
int mac_smack_copy(const char *dest, const char *src);
// Nodes and directories below /dev get the label that the module expects there.
int mac_smack_fix_full(int atfd, const char *inode_path, const char *label_path, LabelFixFlags flags);
int renameat_and_apply_smack_floor_label(int fdf, const char *from, int fdt, const char *to);
DECLARE_NAMES(smack_attr, SmackAttr);
CV_API_END
