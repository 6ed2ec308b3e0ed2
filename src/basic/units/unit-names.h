#pragma once
// Unit names: prefix, "@" and an instance if there is one, and the type: "getty@tty1.service". Unit files,
// their drop-in directories and the links that enable them bear these names, so paths and other texts are
// escaped in them. New texts belong to the caller; -EINVAL stands for a name that isn't valid.
#include "basic/units/unit-kinds.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <stddef.h>

constexpr size_t UNIT_NAME_MAX = 256; // with the NUL
constexpr size_t UNIT_NAME_HASH_LENGTH_CHARS = 16;

enum UnitNameFlags : int {
    UNIT_NAME_PLAIN = 1 << 0,    // foo.service
    UNIT_NAME_TEMPLATE = 1 << 1, // foo@.service
    UNIT_NAME_INSTANCE = 1 << 2, // foo@bar.service
    UNIT_NAME_ANY = UNIT_NAME_PLAIN | UNIT_NAME_TEMPLATE | UNIT_NAME_INSTANCE,
};
CV_FLAGS(UnitNameFlags);

enum UnitNameMangleFlags : int {
    UNIT_NAME_MANGLE_GLOB = 1 << 0, // patterns are as good as names
    UNIT_NAME_MANGLE_WARN = 1 << 1, // tell the user what was changed
};
CV_FLAGS(UnitNameMangleFlags);

CV_API_BEGIN
bool unit_name_is_valid(const char *name, UnitNameFlags flags);
bool unit_prefix_is_valid(const char *prefix);
bool unit_instance_is_valid(const char *instance);
bool unit_suffix_is_valid(const char *suffix); // with its dot
bool unit_name_is_hashed(const char *name);
bool slice_name_is_valid(const char *name);

int unit_name_to_prefix(const char *name, char **ret);
// Which kind of name it is: one of UnitNameFlags. *ret, which may be left out, is NULL without "@", "" for a
// template.
int unit_name_to_instance(const char *name, char **ret);
int unit_name_to_prefix_and_instance(const char *name, char **ret);
UnitType unit_name_to_type(const char *name);
bool unit_name_prefix_equal(const char *a, const char *b);

// Without an instance the name is a plain one.
int unit_name_build(const char *prefix, const char *instance, const char *suffix, char **ret);
int unit_name_build_from_type(const char *prefix, const char *instance, UnitType type, char **ret);
int unit_name_change_suffix(const char *name, const char *suffix, char **ret);
int unit_name_replace_instance(const char *name, const char *instance, char **ret);
int unit_name_template(const char *name, char **ret); // -EINVAL for a plain name, too

char *unit_name_escape(const char *text);
int unit_name_unescape(const char *text, char **ret);
int unit_name_path_escape(const char *path, char **ret);
int unit_name_path_unescape(const char *text, char **ret);

// A path that is too long for a name is cut and gets a hash, from which no path can be found any more.
int unit_name_hash_long(const char *name, char **ret);
int unit_name_from_path(const char *path, const char *suffix, char **ret);
int unit_name_from_path_instance(const char *prefix, const char *path, const char *suffix, char **ret);
int unit_name_to_path(const char *name, char **ret); // -ENAMETOOLONG: only a hash is left of it

// Makes a unit name of what a user typed. 1: it had to be changed, 0: it was one.
int unit_name_mangle_with_suffix(const char *name, const char *operation, UnitNameMangleFlags flags,
                                 const char *suffix, char **ret);

// "a-b.slice" lies in "a.slice", and that in "-.slice". 0 and NULL for the root slice, 1 otherwise.
int slice_build_parent_slice(const char *slice, char **ret);
int slice_build_subslice(const char *slice, const char *name, char **ret);

// Bus objects of units: "/org/freedesktop/corvane1/unit/dbus_2eservice".
const char *unit_dbus_interface_from_name(const char *name);
char *unit_dbus_path_from_name(const char *name);
int unit_name_from_dbus_path(const char *path, char **ret);
CV_API_END
