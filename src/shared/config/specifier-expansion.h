#pragma once
// Specifiers: "%" and a letter, which stand for a value when a setting is read: "%H" for the host name.
// Callers bring a table of the letters that they know, ended by an empty entry.
#include "basic/collections/key-hashing.h"
#include "basic/system/system-facts.h"
#include "fundamental/api.h"

#include <stddef.h>

// Finds the value of a specifier: a new text, or NULL for nothing. root and userdata are those of the
// expansion, data is that of the entry.
typedef int SpecifierLookup(char specifier, const void *data, const char *root, const void *userdata,
                            char **ret);

struct Specifier {
    char specifier;
    SpecifierLookup *lookup;
    const void *data;
};

// Any of these behind a "%" is either known or an error; everything else stays as it is.
#define SPECIFIER_CHARACTERS "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789%"

CV_API_BEGIN
// -EBADSLT: an unknown specifier, -ENAMETOOLONG: the result has more than max_length bytes.
int specifier_printf(const char *text, size_t max_length, const Specifier table[], const char *root,
                     const void *userdata, char **ret);
// Protects texts from an expansion.
int specifier_escape_strv(char **list, char ***ret);

// For tables: what an entry's data points to, be it a text, a number, an identifier or a path.
SpecifierLookup specifier_string, specifier_uint64, specifier_id128, specifier_uuid;
SpecifierLookup specifier_real_path, specifier_real_directory;
// About the user who runs this.
SpecifierLookup specifier_user_home, specifier_user_shell;

// About the machine and its system, for SYSTEM_SPECIFIERS.
SpecifierLookup specifier_architecture, specifier_kernel_release, specifier_boot_id, specifier_machine_id;
SpecifierLookup specifier_hostname, specifier_short_hostname, specifier_pretty_hostname;
SpecifierLookup specifier_os_id, specifier_os_version_id, specifier_os_variant_id, specifier_os_build_id;
SpecifierLookup specifier_os_image_id, specifier_os_image_version;
// For USER_SPECIFIERS and TMP_SPECIFIERS.
SpecifierLookup specifier_user_name, specifier_user_id, specifier_group_name, specifier_group_id;
SpecifierLookup specifier_tmp_dir, specifier_var_tmp_dir;

// The first and the last of the groups below.
extern const Specifier system_and_tmp_specifier_table[];
CV_API_END

// Groups of entries that many tables begin with, in this order.
// clang-format off
#define SYSTEM_SPECIFIERS                       \
    {'a', specifier_architecture, nullptr},     \
    {'A', specifier_os_image_version, nullptr}, \
    {'b', specifier_boot_id, nullptr},          \
    {'B', specifier_os_build_id, nullptr},      \
    {'H', specifier_hostname, nullptr},         \
    {'l', specifier_short_hostname, nullptr},   \
    {'q', specifier_pretty_hostname, nullptr},  \
    {'m', specifier_machine_id, nullptr},       \
    {'M', specifier_os_image_id, nullptr},      \
    {'o', specifier_os_id, nullptr},            \
    {'v', specifier_kernel_release, nullptr},   \
    {'w', specifier_os_version_id, nullptr},    \
    {'W', specifier_os_variant_id, nullptr}

// The user and group that units of a scope run as.
#define USER_SPECIFIERS(scope)                          \
    {'g', specifier_group_name, number_pointer(scope)}, \
    {'G', specifier_group_id, number_pointer(scope)},   \
    {'u', specifier_user_name, number_pointer(scope)},  \
    {'U', specifier_user_id, number_pointer(scope)}

#define TMP_SPECIFIERS                 \
    {'T', specifier_tmp_dir, nullptr}, \
    {'V', specifier_var_tmp_dir, nullptr}
// clang-format on
