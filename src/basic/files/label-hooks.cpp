#include "basic/files/label-hooks.h"

#include <errno.h>

static const LabelOps *registered;

int label_ops_set(const LabelOps *ops) {
    if (registered)
        return -EBUSY;
    registered = ops;
    return 0;
}

int label_ops_pre(int dir_fd, const char *path, mode_t mode) {
    return registered && registered->pre ? registered->pre(dir_fd, path, mode) : 0;
}

int label_ops_post(int dir_fd, const char *path) {
    return registered && registered->post ? registered->post(dir_fd, path) : 0;
}
