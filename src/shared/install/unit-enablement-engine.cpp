// Finds unit files along the search path, reads what their [Install] sections want, and follows links between
// them.
#include "shared/install/unit-enablement-internal.h"

#include "basic/files/config-lists.h"
#include "basic/files/file-kinds.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "basic/units/unit-file-index.h"
#include "basic/units/unit-names.h"
#include "fundamental/result.h"
#include "shared/config/config-files.h"
#include "shared/config/config-values.h"
#include "shared/config/specifier-expansion.h"
#include "shared/install/search-path-contents.h"

#include <initializer_list>
#include <sys/stat.h>

static constexpr unsigned FOLLOWED_LINKS_MAX = 64;

static constexpr NameTable<InstallMode, _INSTALL_MODE_MAX> install_modes{{
    {INSTALL_MODE_REGULAR, "regular"},
    {INSTALL_MODE_LINKED, "linked"},
    {INSTALL_MODE_ALIAS, "alias"},
    {INSTALL_MODE_MASKED, "masked"},
}};

const char *install_mode_to_string(InstallMode mode) {
    const char *name = install_modes.name(mode);
    return name ? name : "invalid";
}

void install_info_clear(InstallInfo *info) {
    for (char **text :
         {&info->name, &info->path, &info->root, &info->default_instance, &info->symlink_target}) {
        free(*text);
        *text = nullptr;
    }
    for (strv *list : {&info->aliases, &info->wanted_by, &info->required_by, &info->upheld_by, &info->also})
        *list = strv_free(*list);
}

static InstallInfo *install_info_free(InstallInfo *info) {
    if (info)
        install_info_clear(info);
    return destroy_object(info);
}

static constexpr hash_ops install_info_hash_ops =
    typed_hash_ops<string_hash_func, strcmp, nullptr, install_info_free>;

bool install_info_has_rules(const InstallInfo *info) {
    return !strv_is_empty(info->aliases) || !strv_is_empty(info->wanted_by) ||
           !strv_is_empty(info->required_by) || !strv_is_empty(info->upheld_by);
}

int install_info_default_name(const InstallInfo *info, char **ret) {
    if (unit_name_is_valid(info->name, UNIT_NAME_TEMPLATE) && info->default_instance)
        return unit_name_replace_instance(info->name, info->default_instance, ret);
    *ret = TRY_NEW(strdup(info->name));
    return 0;
}

InstallContext::~InstallContext() { install_context_done(this); }

void install_context_done(InstallContext *context) {
    context->will_process = hashmap_free(context->will_process);
    context->have_processed = hashmap_free(context->have_processed);
}

static InstallInfo *find_info(const InstallContext *context, const char *name) {
    InstallInfo *info = hashmap_get<InstallInfo>(context->have_processed, name);
    return info ? info : hashmap_get<InstallInfo>(context->will_process, name);
}

bool install_context_knows(const InstallContext *context, const char *name) {
    return find_info(context, name);
}

int install_context_next(InstallContext *context, InstallInfo **ret) {
    InstallInfo *info = hashmap_first<InstallInfo>(context->will_process);
    if (!info)
        return 0;
    TRY(hashmap_ensure_allocated(&context->have_processed, &install_info_hash_ops));
    TRY(hashmap_move_one(context->have_processed, context->will_process, info->name));
    *ret = info;
    return 1;
}

int install_info_add(InstallContext *context, const char *name, const char *path, const char *root,
                     bool auxiliary, InstallInfo **ret) {
    OwnedString file_name;
    if (!name) {
        check(path);
        TRY(path_extract_filename(path, Out(file_name)));
        name = file_name.get();
    }
    if (!unit_name_is_valid(name, UNIT_NAME_ANY))
        return -EINVAL;
    InstallInfo *info = find_info(context, name);
    const bool added = !info;
    if (info)
        info->auxiliary = info->auxiliary && auxiliary;
    else {
        Owned<InstallInfo, install_info_free> fresh = TRY_NEW((Owned<InstallInfo, install_info_free>(
            make_object(InstallInfo{.install_mode = _INSTALL_MODE_INVALID, .auxiliary = auxiliary}))));
        TRY(free_and_strdup(&fresh->name, name));
        TRY(free_and_strdup(&fresh->root, root));
        TRY(free_and_strdup(&fresh->path, path));
        TRY(hashmap_ensure_put(&context->will_process, &install_info_hash_ops, fresh->name, fresh.get()));
        info = fresh.release();
    }
    if (ret)
        *ret = info;
    return added;
}

static int add_name_or_path(InstallContext *context, const LookupPaths *paths, const char *name_or_path,
                            InstallInfo **ret) {
    if (!path_is_absolute(name_or_path))
        return install_info_add(context, name_or_path, nullptr, paths->root_dir, false, ret);
    const OwnedString path = TRY_NEW(path_join(paths->root_dir, name_or_path));
    return install_info_add(context, nullptr, path.get(), paths->root_dir, false, ret);
}

// The settings of the [Install] section.

static CONFIG_PARSER(config_parse_alias) {
    const UnitType type = unit_name_to_type(unit);
    if (type >= 0 && !unit_type_may_alias(type))
        return ignore_setting(0, "Alias= is not allowed for %s units, ignoring.", unit_type_to_string(type));
    return config_parse_strv(unit, filename, line, section, section_line, lvalue, ltype, rvalue, data,
                             userdata);
}

static CONFIG_PARSER(config_parse_also) {
    InstallContext *context = static_cast<InstallContext *>(data);
    InstallInfo *info = static_cast<InstallInfo *>(userdata);
    for (const char *rest = rvalue;;) {
        OwnedString word, name;
        if (TRY(extract_first_word(&rest, Out(word), nullptr, EXTRACT_RETAIN_ESCAPE)) == 0)
            return 0;
        const int r = install_name_printf(context->scope, info, word.get(), Out(name));
        if (r < 0)
            return log_syntax(unit, LOG_WARNING, filename, line, r,
                              "Failed to resolve unit name in Also=\"%s\": %m", word.get());
        TRY(install_info_add(context, name.get(), nullptr, info->root, true, nullptr));
        TRY(strv_push(&info->also, name.get()));
        (void) name.release();
    }
}

static CONFIG_PARSER(config_parse_default_instance) {
    const InstallContext *context = static_cast<const InstallContext *>(data);
    InstallInfo *info = static_cast<InstallInfo *>(userdata);
    if (unit_name_is_valid(unit, UNIT_NAME_INSTANCE))
        return 0; // the template's default, but this one has an instance
    if (!unit_name_is_valid(unit, UNIT_NAME_TEMPLATE))
        return ignore_setting(0, "DefaultInstance= only makes sense for template units, ignoring.");
    OwnedString instance;
    const int r = install_name_printf(context->scope, info, rvalue, Out(instance));
    if (r < 0)
        return log_syntax(unit, LOG_WARNING, filename, line, r,
                          "Failed to resolve instance name in DefaultInstance=\"%s\": %m", rvalue);
    if (is_empty(instance.get()))
        instance.reset();
    else if (!unit_instance_is_valid(instance.get()))
        return log_syntax(unit, LOG_WARNING, filename, line, synthetic_errno(EINVAL),
                          "Invalid DefaultInstance= value \"%s\".", instance.get());
    free(info->default_instance);
    info->default_instance = instance.release();
    return 0;
}

static int read_install_section(InstallContext *context, InstallInfo *info, const char *path, FILE *stream) {
    const ConfigTableItem settings[] = {
        {"Install", "Alias", config_parse_alias, 0, &info->aliases},
        {"Install", "WantedBy", config_parse_strv, 0, &info->wanted_by},
        {"Install", "RequiredBy", config_parse_strv, 0, &info->required_by},
        {"Install", "UpheldBy", config_parse_strv, 0, &info->upheld_by},
        {"Install", "DefaultInstance", config_parse_default_instance, 0, context},
        {"Install", "Also", config_parse_also, 0, context},
        {},
    };
    const int r =
        config_parse(info->name, path, stream,
                     "Install\0-Unit\0-Automount\0-Device\0-Mount\0-Path\0-Scope\0-Service\0-Slice\0"
                     "-Socket\0-Swap\0-Target\0-Timer\0",
                     config_item_table_lookup, settings, ConfigParseFlags{}, info, nullptr);
    return r < 0 ? log_debug_errno(r, "Failed to parse \"%s\": %m", info->name) : 0;
}

static int type_must_fit_name(const InstallInfo *info, const char *path) {
    const UnitType type = unit_name_to_type(info->name);
    if (type < 0)
        return -EINVAL;
    if (unit_name_is_valid(info->name, UNIT_NAME_TEMPLATE | UNIT_NAME_INSTANCE) &&
        !unit_type_may_template(type))
        return log_error_errno(synthetic_errno(EINVAL), "%s: unit type %s cannot be templated, ignoring.",
                               path, unit_type_to_string(type));
    return 0;
}

static int classify_file(InstallInfo *info, const char *path, const char *root_dir) {
    struct stat status;
    TRY(chase_and_stat(path, root_dir, CHASE_NOFOLLOW_FINAL, nullptr, &status));
    if (null_or_empty(&status))
        info->install_mode = INSTALL_MODE_MASKED;
    else if (S_ISREG(status.st_mode))
        info->install_mode = INSTALL_MODE_REGULAR;
    else
        return S_ISLNK(status.st_mode) ? -ELOOP : S_ISDIR(status.st_mode) ? -EISDIR : -ENOTTY;
    return 0;
}

// Reads the unit file itself, or with SEARCH_DROPIN one of its drop-ins. The result is the number of its
// rules.
static int unit_file_load(InstallContext *context, InstallInfo *info, const char *path, const char *root_dir,
                          SearchFlags flags) {
    const bool is_dropin = flags & SEARCH_DROPIN;
    if (!is_dropin)
        TRY(type_must_fit_name(info, path));
    if (!(flags & SEARCH_LOAD))
        return is_dropin ? 0 : classify_file(info, path, root_dir);

    OwnedStream stream;
    struct stat status;
    TRY(open_config_file(path, root_dir, is_dropin ? ChaseFlags{} : CHASE_NOFOLLOW_FINAL, Out(stream),
                         &status));
    if (null_or_empty(&status)) {
        if (!is_dropin)
            info->install_mode = INSTALL_MODE_MASKED;
        return 0;
    }
    TRY(read_install_section(context, info, path, stream.get()));
    if (!is_dropin)
        info->install_mode = INSTALL_MODE_REGULAR;
    return static_cast<int>(strv_length(info->aliases) + strv_length(info->wanted_by) +
                            strv_length(info->required_by) + strv_length(info->upheld_by));
}

static int unit_file_load_or_readlink(InstallContext *context, InstallInfo *info, const char *path,
                                      const LookupPaths *paths, SearchFlags flags) {
    int r = unit_file_load(context, info, path, paths->root_dir, flags);
    if (r != -ELOOP || flags & SEARCH_DROPIN)
        return r;

    OwnedString target;
    const bool outside = TRY(unit_file_resolve_symlink(paths->root_dir, paths->search_path, nullptr, AT_FDCWD,
                                                       path, true, Out(target))) > 0;
    // A long row of aliases is no failure here: whoever follows it counts the links.
    r = null_or_empty_path_with_root(target.get(), paths->root_dir);
    if (r < 0 && !IN_SET(r, -ENOENT, -ELOOP))
        return log_debug_errno(r, "Failed to stat %s: %m", target.get());
    info->install_mode = r > 0 ? INSTALL_MODE_MASKED : outside ? INSTALL_MODE_LINKED : INSTALL_MODE_ALIAS;
    free(info->symlink_target);
    info->symlink_target = target.release();
    return 0;
}

static bool may_have(const InstallContext *context, size_t directory, const char *name) {
    return !context || !context->contents || context->contents->begin()[directory].may_have(name);
}

// Takes the file of that name in the first directory that has one. -ENOENT: none has.
static int load_first_file(InstallContext *context, InstallInfo *info, const char *name,
                           const LookupPaths *paths, SearchFlags flags) {
    for (size_t i = 0; paths->search_path[i]; i++) {
        if (!may_have(context, i, name))
            continue;
        OwnedString path = TRY_NEW(path_join(paths->search_path[i], name));
        const int r = unit_file_load_or_readlink(context, info, path.get(), paths, flags);
        if (r >= 0) {
            info->path = path.release();
            return r;
        }
        if (!IN_SET(r, -ENOENT, -ENOTDIR, -EACCES))
            return r;
    }
    return -ENOENT;
}

// They come after the unit's file, because they can take back what it says: for a link, that is its target.
static int load_dropins(InstallContext *context, InstallInfo *info, const LookupPaths *paths,
                        SearchFlags flags) {
    if (info->install_mode != INSTALL_MODE_REGULAR)
        return 0;
    OwnedString template_name;
    OwnedStrings directories, files;
    if (unit_name_is_valid(info->name, UNIT_NAME_INSTANCE))
        TRY(unit_name_template(info->name, Out(template_name)));
    for (const char *name : {info->name, template_name.get()}) {
        if (!name)
            continue;
        const OwnedString folder = TRY_NEW(strjoin(name, ".d"));
        for (size_t i = 0; paths->search_path[i]; i++)
            if (may_have(context, i, folder.get()))
                TRY(strv_take(InOut(directories),
                              path_join(skip_root(paths->root_dir, paths->search_path[i]), folder.get())));
    }
    int r = conf_files_list_strv(Out(files), ".conf", paths->root_dir, ConfFilesFlags{}, directories.get());
    if (r < 0)
        return log_debug_errno(r, "Failed to get list of conf files: %m");
    for (const char *file : each_string(files)) {
        r = unit_file_load_or_readlink(context, info, file, paths, flags | SEARCH_DROPIN);
        // Missing is also /dev/null below most root directories, the target of a mask.
        if (IN_SET(r, -ENOENT, -ENOTDIR, -EISDIR, -EBADFD, -ENXIO))
            (void) log_debug_errno(r, "Skipping conf file \"%s\": %m", file);
        else if (r < 0)
            return log_debug_errno(r, "Failed to load conf file \"%s\": %m", file);
    }
    return 0;
}

static int load_with_dropins(InstallContext *context, InstallInfo *info, const LookupPaths *paths,
                             SearchFlags flags) {
    const int r = TRY(unit_file_load_or_readlink(context, info, info->path, paths, flags));
    TRY(load_dropins(context, info, paths, flags));
    return r;
}

int unit_file_search(InstallContext *context, InstallInfo *info, const LookupPaths *paths,
                     SearchFlags flags) {
    if (info->install_mode != _INSTALL_MODE_INVALID)
        return 0;
    if (info->path)
        return load_with_dropins(context, info, paths, flags);

    OwnedString template_name;
    if (unit_name_is_valid(info->name, UNIT_NAME_INSTANCE))
        TRY(unit_name_template(info->name, Out(template_name)));
    int r = load_first_file(context, info, info->name, paths, flags);
    if (r == -ENOENT && template_name)
        r = load_first_file(context, info, template_name.get(), paths, flags);
    if (r == -ENOENT)
        return log_debug_errno(synthetic_errno(ENOENT), "Cannot find unit %s%s%s.", info->name,
                               template_name ? " or " : "", or_empty(template_name.get()));
    TRY(r);
    TRY(load_dropins(context, info, paths, flags));
    return r;
}

// Makes the link's target the unit's file. -EXDEV: the target is another unit.
static int install_info_follow(InstallContext *context, InstallInfo *info, const LookupPaths *paths,
                               SearchFlags flags, bool ignore_different_name) {
    if (!IN_SET(info->install_mode, INSTALL_MODE_ALIAS, INSTALL_MODE_LINKED) || !info->symlink_target)
        return -EINVAL;
    if (!ignore_different_name && !streq(last_path_component(info->symlink_target), info->name))
        return -EXDEV;
    free(info->path);
    info->path = info->symlink_target;
    info->symlink_target = nullptr;
    info->install_mode = _INSTALL_MODE_INVALID;
    return load_with_dropins(context, info, paths, flags);
}

// Goes over to the unit that *info is an alias of.
static int switch_to_target(InstallContext *context, const LookupPaths *paths, InstallInfo **info,
                            SearchFlags flags) {
    const char *target = last_path_component((*info)->symlink_target);
    OwnedString instance, instantiated;
    if (unit_name_is_valid((*info)->name, UNIT_NAME_INSTANCE) &&
        unit_name_is_valid(target, UNIT_NAME_TEMPLATE)) {
        TRY(unit_name_to_instance((*info)->name, Out(instance)));
        TRY(unit_name_replace_instance(target, instance.get(), Out(instantiated)));
        if (streq(instantiated.get(), (*info)->name)) // a link for this instance to its own template
            return install_info_follow(context, *info, paths, flags, true);
        target = instantiated.get();
    }
    TRY(install_info_add(context, target, nullptr, paths->root_dir, false, info));
    const int r = unit_file_search(context, *info, paths, flags);
    return r == -ENOENT ? -ENOLINK : r;
}

int install_info_traverse(InstallContext *context, const LookupPaths *paths, InstallInfo *start,
                          SearchFlags flags, InstallInfo **ret) {
    InstallInfo *info = start;
    TRY(unit_file_search(context, info, paths, flags));
    for (unsigned links = 0; IN_SET(info->install_mode, INSTALL_MODE_ALIAS, INSTALL_MODE_LINKED); links++) {
        if (links >= FOLLOWED_LINKS_MAX)
            return -ELOOP;
        if (!(flags & SEARCH_FOLLOW_CONFIG_SYMLINKS) && path_is_config(paths, info->path))
            return -ELOOP;
        int r = install_info_follow(context, info, paths, flags, info->install_mode == INSTALL_MODE_LINKED);
        if (r == -EXDEV)
            r = switch_to_target(context, paths, &info, flags);
        TRY(r);
    }
    if (ret)
        *ret = info;
    return 0;
}

int install_info_discover(InstallContext *context, const LookupPaths *paths, const char *name_or_path,
                          SearchFlags flags, InstallInfo **ret, ChangeList changes) {
    InstallInfo *info = nullptr;
    int r = add_name_or_path(context, paths, name_or_path, &info);
    if (r >= 0)
        r = install_info_traverse(context, paths, info, flags, ret);
    return r < 0 ? changes.add(r, name_or_path) : r;
}

int install_info_discover_and_check(InstallContext *context, const LookupPaths *paths,
                                    const char *name_or_path, SearchFlags flags, InstallInfo **ret,
                                    ChangeList changes) {
    InstallInfo *info;
    TRY(install_info_discover(context, paths, name_or_path, flags, &info, changes));
    if (info->install_mode == INSTALL_MODE_MASKED)
        return changes.add(-ERFKILL, info->path);
    if (path_is_generator(paths, info->path) || path_is_transient(paths, info->path))
        return changes.add(-EADDRNOTAVAIL, info->path);
    if (ret)
        *ret = info;
    return 0;
}

// The specifiers of the [Install] section, which are about the unit's name.

static const InstallInfo *info_of(const void *userdata) { return static_cast<const InstallInfo *>(userdata); }

static int specifier_instance(char, const void *, const char *, const void *userdata, char **ret) {
    const InstallInfo *info = info_of(userdata);
    OwnedString instance;
    TRY(unit_name_to_instance(info->name, Out(instance)));
    if (is_empty(instance.get()))
        instance = TRY_NEW(copy_text(or_empty(info->default_instance)));
    *ret = instance.release();
    return 0;
}

static int specifier_prefix(char, const void *, const char *, const void *userdata, char **ret) {
    return unit_name_to_prefix(info_of(userdata)->name, ret);
}

static int specifier_last_component(char, const void *, const char *, const void *userdata, char **ret) {
    OwnedString prefix;
    TRY(unit_name_to_prefix(info_of(userdata)->name, Out(prefix)));
    const char *dash = strrchr(prefix.get(), '-');
    *ret = TRY_NEW(strdup(dash ? dash + 1 : prefix.get()));
    return 0;
}

static int specifier_name(char, const void *, const char *, const void *userdata, char **ret) {
    return install_info_default_name(info_of(userdata), ret);
}

static int specifier_prefix_and_instance(char, const void *, const char *, const void *userdata, char **ret) {
    const InstallInfo *info = info_of(userdata);
    OwnedString text;
    TRY(unit_name_to_prefix_and_instance(info->name, Out(text)));
    if (endswith(text.get(), "@") && info->default_instance &&
        !strextend(InOut(text), info->default_instance))
        return -ENOMEM;
    *ret = text.release();
    return 0;
}

int install_name_printf(RuntimeScope scope, const InstallInfo *info, const char *format, char **ret) {
    check(info && format && ret);
    const Specifier specifiers[] = {
        {'i', specifier_instance, nullptr},
        {'j', specifier_last_component, nullptr},
        {'n', specifier_name, nullptr},
        {'N', specifier_prefix_and_instance, nullptr},
        {'p', specifier_prefix, nullptr},
        SYSTEM_SPECIFIERS,
        USER_SPECIFIERS(scope),
        {},
    };
    return specifier_printf(format, UNIT_NAME_MAX, specifiers, info->root, info, ret);
}
