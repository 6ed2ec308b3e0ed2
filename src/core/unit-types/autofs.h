#pragma once
// How the kernel is told about automount points: over its control device, which all of them share.
#include "core/manager/manager.h"

#include <linux/auto_fs.h>

bool automount_supported();
int open_dev_autofs(Manager *m); // the control device
int open_ioctl_fd(int dev_autofs_fd, const char *where,
                  dev_t devid); // for one mount point; the caller closes it
int autofs_protocol(int dev_autofs_fd, int ioctl_fd);
int autofs_set_timeout(int dev_autofs_fd, int ioctl_fd, usec_t timeout);
// Answers a request: 0, or why it failed.
int autofs_send_ready(int dev_autofs_fd, int ioctl_fd, uint32_t token, int status);
// Unmounts what wasn't used lately, in a child process.
int asynchronous_expire(int dev_autofs_fd, int ioctl_fd);
