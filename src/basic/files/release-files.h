#pragma once
// The files in which operating-system trees and extension images describe themselves, found inside the tree.
#include "basic/text/name-table.h"
#include "basic/time/time-units.h"
#include "fundamental/api.h"

#include <stdarg.h>

enum ImageClass : int {
    IMAGE_MACHINE,
    IMAGE_PORTABLE,
    IMAGE_SYSEXT,
    IMAGE_CONFEXT,
    _IMAGE_CLASS_MAX,
    _IMAGE_CLASS_INVALID = -EINVAL,
};

CV_API_BEGIN
DECLARE_NAMES(image_class, ImageClass);
bool image_name_is_valid(const char *name);

int open_os_release_at(int root_fd, char **ret_path, int *ret_fd);
int open_os_release(const char *root, char **ret_path, int *ret_fd);
// Without an extension name this is the os-release file. An image that got another name is found by its
// file's attribute, or in any case when relaxed.
int open_extension_release_at(int root_fd, ImageClass image_class, const char *extension, bool relax,
                              char **ret_path, int *ret_fd);
int open_extension_release(const char *root, ImageClass image_class, const char *extension, bool relax,
                           char **ret_path, int *ret_fd);
int path_is_extension_tree(ImageClass image_class, const char *path, const char *extension, bool relax);

// Pairs of a key and a char **, ended by NULL.
int parse_extension_release_atv(int root_fd, ImageClass image_class, const char *extension, bool relax,
                                va_list pairs);
int parse_extension_release_at_sentinel(int root_fd, ImageClass image_class, bool relax,
                                        const char *extension, ...) __attribute__((sentinel));
int parse_extension_release_sentinel(const char *root, ImageClass image_class, bool relax,
                                     const char *extension, ...) __attribute__((sentinel));
int load_extension_release_pairs(const char *root, ImageClass image_class, const char *extension, bool relax,
                                 char ***ret);
int load_os_release_pairs_with_prefix(const char *root, const char *prefix, char ***ret);

const char *os_release_pretty_name(const char *pretty_name, const char *name);
// 1 when support has ended. Without a date the host's own file is asked.
int os_release_support_ended(const char *support_end, bool quiet, usec_t *ret);
CV_API_END

template <typename... Pairs> int parse_os_release(const char *root, Pairs... pairs) {
    return parse_extension_release_sentinel(root, _IMAGE_CLASS_INVALID, false, nullptr, pairs..., nullptr);
}
