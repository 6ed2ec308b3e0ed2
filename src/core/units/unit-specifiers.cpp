#include "core/units/unit-specifiers.h"

#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/units/unit-names.h"
#include "core/control-groups/cgroup-paths.h"
#include "core/manager/manager.h"
#include "core/units/unit-dependencies.h"
#include "fundamental/result.h"
#include "shared/config/specifier-expansion.h"

#define LOOKUP(name)                                                                                         \
    static int name([[maybe_unused]] char specifier, [[maybe_unused]] const void *data, const char *,        \
                    const void *userdata, char **ret)
static const Unit *unit_of(const void *userdata) { return static_cast<const Unit *>(userdata); }

static int give(OwnedString value, char **ret) {
    *ret = TRY_NEW(value.release());
    return 0;
}

// ---- Names ----

LOOKUP(name_without_suffix) { return unit_name_to_prefix_and_instance(unit_of(userdata)->id, ret); }
LOOKUP(prefix) { return unit_name_to_prefix(unit_of(userdata)->id, ret); }

LOOKUP(unescaped_prefix) {
    OwnedString escaped;
    TRY(unit_name_to_prefix(unit_of(userdata)->id, Out(escaped)));
    return unit_name_unescape(escaped.get(), ret);
}

LOOKUP(unescaped_instance) {
    const char *instance = unit_of(userdata)->instance;
    if (!is_empty(instance))
        return unit_name_unescape(instance, ret);
    *ret = nullptr;
    return 0;
}

LOOKUP(last_component) {
    OwnedString whole;
    TRY(unit_name_to_prefix(unit_of(userdata)->id, Out(whole)));
    const char *dash = strrchr(whole.get(), '-');
    if (!dash)
        *ret = whole.release();
    else if (dash[1])
        return give(copy_text(dash + 1), ret);
    else
        *ret = nullptr;
    return 0;
}

LOOKUP(unescaped_last_component) {
    OwnedString escaped;
    TRY(last_component(specifier, data, nullptr, userdata, Out(escaped)));
    if (escaped)
        return unit_name_unescape(escaped.get(), ret);
    *ret = nullptr;
    return 0;
}

LOOKUP(path_in_name) {
    const Unit *u = unit_of(userdata);
    return u->instance ? unit_name_path_unescape(u->instance, ret) : unit_name_to_path(u->id, ret);
}

// ---- Control groups ----

void bad_specifier(const Unit *u, char specifier) {
    log_unit_warning(u,
                     "Specifier '%%%c' used in unit configuration, which is deprecated. Please update your "
                     "unit file, as it does not work as intended.",
                     specifier);
}

static int group_of(const Unit *u, char **ret) {
    return u->cgroup_path ? give(copy_text(u->cgroup_path), ret) : unit_default_cgroup_path(u, ret);
}

LOOKUP(own_group) {
    bad_specifier(unit_of(userdata), specifier);
    return group_of(unit_of(userdata), ret);
}

LOOKUP(manager_group) {
    bad_specifier(unit_of(userdata), specifier);
    return give(copy_text(or_empty(unit_of(userdata)->manager->cgroup_root)), ret);
}

LOOKUP(slice_group) {
    const Unit *slice = UNIT_GET_SLICE(unit_of(userdata));
    if (!slice)
        return manager_group(specifier, data, nullptr, userdata, ret);
    bad_specifier(unit_of(userdata), specifier);
    return group_of(slice, ret);
}

// ---- Directories ----

LOOKUP(directory) {
    return give(copy_text(unit_of(userdata)->manager->prefix[pointer_number<ExecDirectoryType>(data)]), ret);
}

LOOKUP(credentials_directory) {
    const Unit *u = unit_of(userdata);
    return give(strjoin(u->manager->prefix[EXEC_DIRECTORY_RUNTIME], "/credentials/", u->id), ret);
}

// ---- Tables ----

// What they give has to stay valid in names of units.
int unit_name_printf(const Unit *u, const char *format, char **ret) {
    const Specifier table[] = {
        {'i', specifier_string, u->instance},
        {'j', last_component, nullptr},
        {'n', specifier_string, u->id},
        {'N', name_without_suffix, nullptr},
        {'p', prefix, nullptr},
        SYSTEM_SPECIFIERS,
        USER_SPECIFIERS(u->manager->runtime_scope),
        {},
    };
    return specifier_printf(format, UNIT_NAME_MAX, table, nullptr, u, ret);
}

int unit_full_printf_full(const Unit *u, const char *format, size_t max_length, char **ret) {
    const Specifier table[] = {
        {'i', specifier_string, u->instance},
        {'I', unescaped_instance, nullptr},
        {'j', last_component, nullptr},
        {'J', unescaped_last_component, nullptr},
        {'n', specifier_string, u->id},
        {'N', name_without_suffix, nullptr},
        {'p', prefix, nullptr},
        {'P', unescaped_prefix, nullptr},
        {'f', path_in_name, nullptr},
        {'y', specifier_real_path, u->fragment_path},
        {'Y', specifier_real_directory, u->fragment_path},
        {'c', own_group, nullptr},
        {'r', slice_group, nullptr},
        {'R', manager_group, nullptr},
        {'C', directory, number_pointer(EXEC_DIRECTORY_CACHE)},
        {'d', credentials_directory, nullptr},
        {'E', directory, number_pointer(EXEC_DIRECTORY_CONFIGURATION)},
        {'L', directory, number_pointer(EXEC_DIRECTORY_LOGS)},
        {'S', directory, number_pointer(EXEC_DIRECTORY_STATE)},
        {'t', directory, number_pointer(EXEC_DIRECTORY_RUNTIME)},
        {'h', specifier_user_home, nullptr},
        {'s', specifier_user_shell, nullptr},
        SYSTEM_SPECIFIERS,
        USER_SPECIFIERS(u->manager->runtime_scope),
        TMP_SPECIFIERS,
        {},
    };
    return specifier_printf(format, max_length, table, nullptr, u, ret);
}
