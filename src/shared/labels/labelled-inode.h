#pragma once
// The inode whose label is to be mended, and the path by which the policy knows it.
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/text/paths.h"
#include "fundamental/result.h"
#include "shared/labels/labelled-files.h"

#include <errno.h>
#include <fcntl.h>

class LabelledInode {
public:
    // 0: there is no such inode, and that is fine. Without inode_path it is atfd itself.
    int open(int atfd, const char *inode_path, const char *label_path, LabelFixFlags flags) {
        fd = atfd;
        if (inode_path) {
            opened_.reset(openat(atfd, inode_path, O_PATH | O_CLOEXEC | O_NOFOLLOW));
            if (!opened_)
                return errno == ENOENT && flags & LABEL_IGNORE_ENOENT ? 0 : -errno;
            fd = opened_.get();
        }
        path = label_path ?: inode_path && path_is_absolute(inode_path) ? inode_path : nullptr;
        if (!path) {
            TRY(fd_get_path(fd, Out(real_path_)));
            path = real_path_.get();
        }
        return 1;
    }

    int fd = -EBADF;
    const char *path = nullptr;

private:
    OwnedFd opened_;
    OwnedString real_path_;
};
