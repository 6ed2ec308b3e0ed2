#pragma once
// Device numbers as texts and as paths below /dev.
#include "fundamental/api.h"

#include <stddef.h>
#include <sys/types.h>

CV_API_BEGIN
int parse_devnum(const char *text, dev_t *ret);
int device_path_make_major_minor(mode_t mode, dev_t device, char **ret);
int device_path_make_inaccessible(mode_t mode, char **ret);
int device_path_make_canonical(mode_t mode, dev_t device, char **ret);
int device_path_parse_major_minor(const char *path, mode_t *ret_mode, dev_t *ret_device);

// What names below /dev consist of, and the extra characters.
bool allow_listed_char_for_devnode(char c, const char *extra);
// Writes a text so that it can be the name of a link below /dev. -EINVAL: the buffer is too small.
int encode_devnode_name(const char *text, char *buffer, size_t size);

bool is_device_path(const char *path);
bool valid_device_node_path(const char *path);
bool valid_device_allow_pattern(const char *pattern);
CV_API_END
