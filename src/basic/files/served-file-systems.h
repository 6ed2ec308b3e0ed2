#pragma once
// File systems that a program or another machine serves. They take any time to answer, and ordinary users can
// mount some of them. The questions here are answered without waiting for them.
#include "fundamental/api.h"

#include <sys/types.h>

CV_API_BEGIN
// 1: such a file system, and who mounted it; 0: an ordinary one.
int file_system_is_served(dev_t device, uid_t *ret_mounter);
// For process 1, which nothing may hold up: waits for a second at most, and not at all for a file system that
// hasn't answered since it was last asked. 0, or -EHOSTDOWN.
int file_system_answers(dev_t device, int fd);
CV_API_END
