#pragma once
// Security labels of new files. Code that creates files calls these; a program that labels files installs
// the two functions behind them.
#include "fundamental/api.h"

#include <sys/types.h>

struct LabelOps {
    int (*pre)(int dir_fd, const char *path, mode_t mode);
    int (*post)(int dir_fd, const char *path); // without a path nothing was made
};

CV_API_BEGIN
int label_ops_set(const LabelOps *ops);
int label_ops_pre(int dir_fd, const char *path, mode_t mode);
int label_ops_post(int dir_fd, const char *path);
CV_API_END
