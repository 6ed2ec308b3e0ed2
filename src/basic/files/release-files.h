#pragma once
// The files in which operating-system trees and their extension images describe themselves.
// Roots are looked up safely: links inside of a tree never lead out of it.
#include "basic/time/time-units.h"
#include "fundamental/api.h"

#include <errno.h>

enum ImageClass {
    IMAGE_MACHINE,
    IMAGE_PORTABLE,
    IMAGE_SYSEXT,
    IMAGE_CONFEXT,
    _IMAGE_CLASS_MAX,
    _IMAGE_CLASS_INVALID = -EINVAL,
};

CV_API_BEGIN
const char *image_class_to_string(ImageClass image_class);
ImageClass image_class_from_string(const char *name);
bool image_name_is_valid(const char *name);

int open_os_release_at(int root_fd, char **ret_path, int *ret_fd);
int open_os_release(const char *root, char **ret_path, int *ret_fd);
// Without a name of an extension these find the tree's own file. Relaxed ones accept a renamed image.
int open_extension_release_at(int root_fd, ImageClass image_class, const char *extension, bool relax,
                              char **ret_path, int *ret_fd);
int open_extension_release(const char *root, ImageClass image_class, const char *extension, bool relax,
                           char **ret_path, int *ret_fd);
int path_is_extension_tree(ImageClass image_class, const char *path, const char *extension, bool relax);

// Pairs of a key and a char ** output, ended by NULL.
int parse_extension_release_at_sentinel(int root_fd, ImageClass image_class, bool relax,
                                        const char *extension, ...) __attribute__((sentinel));
int parse_extension_release_sentinel(const char *root, ImageClass image_class, bool relax,
                                     const char *extension, ...) __attribute__((sentinel));
int load_extension_release_pairs(const char *root, ImageClass image_class, const char *extension, bool relax,
                                 char ***ret);
int load_os_release_pairs_with_prefix(const char *root, const char *prefix, char ***ret);

const char *os_release_pretty_name(const char *pretty_name, const char *name);
// 1 when support has ended, 0 when it hasn't or no date is known.
int os_release_support_ended(const char *support_end, bool quiet, usec_t *ret);
CV_API_END

// parse_os_release(root, "ID", Out(id), "VERSION_ID", Out(version))
template <typename... Pairs> int parse_os_release(const char *root, Pairs... pairs) {
    return parse_extension_release_sentinel(root, _IMAGE_CLASS_INVALID, false, nullptr, pairs..., nullptr);
}
