// What a new unit's processes see of the file system, set over the bus: paths, directories, mounts and
// images.
#include "basic/text/binary-text.h"
#include "basic/text/paths.h"
#include "basic/text/text-escape.h"
#include "core/bus/execution-settings.h"
#include "shared/images/image-policy.h"

#include <sys/mount.h>

// ---- Lists of paths ----

static int set_path_list(const TransientSetting &setting, ExecContext *c) {
    static constexpr struct {
        const char *name;
        char **ExecContext::*list;
    } settings[] = {
        {"ReadWritePaths", &ExecContext::read_write_paths},
        {"ReadWriteDirectories", &ExecContext::read_write_paths},
        {"ReadOnlyPaths", &ExecContext::read_only_paths},
        {"ReadOnlyDirectories", &ExecContext::read_only_paths},
        {"InaccessiblePaths", &ExecContext::inaccessible_paths},
        {"InaccessibleDirectories", &ExecContext::inaccessible_paths},
        {"ExecPaths", &ExecContext::exec_paths},
        {"NoExecPaths", &ExecContext::no_exec_paths},
        {"ExtensionDirectories", &ExecContext::extension_directories},
    };
    for (const auto &known : settings) {
        if (!setting.is(known.name))
            continue;
        OwnedStrings paths;
        TRY(cv_bus_message_read_strv(setting.message, Out(paths)));
        for (char *path : each_string(paths))
            if (char *const plain = path + count_path_marks(path); !is_setting_path(plain))
                return setting.refuse("Invalid %s", setting.name);
            else
                path_simplify(plain);
        if (!setting.applies())
            return 1;
        if (strv_is_empty(paths.get()))
            c->*known.list = strv_free(c->*known.list);
        TRY(strv_extend_strv(&(c->*known.list), paths.get(), true));
        const OwnedString words(
            TRY_NEW(unit_concat_strv(paths.get(), UNIT_ESCAPE_SPECIFIERS | UNIT_ESCAPE_EXEC_SYNTAX)));
        setting.write(words.get());
        return 1;
    }
    return 0;
}

static int set_search_path(const TransientSetting &setting, ExecContext *c) {
    if (!setting.is("ExecSearchPath"))
        return 0;
    OwnedStrings paths;
    TRY(cv_bus_message_read_strv(setting.message, Out(paths)));
    for (const char *path : each_string(paths))
        if (!is_setting_path(path) || !is_setting_text(path) || !path_is_normalized(path) ||
            strchr(path, ':'))
            return setting.refuse("Invalid %s", setting.name);
    if (!setting.applies())
        return 1;
    if (strv_is_empty(paths.get()))
        c->exec_search_path = strv_free(c->exec_search_path);
    TRY(strv_extend_strv(&c->exec_search_path, paths.get(), true));
    SettingLines lines(setting, setting.name);
    if (c->exec_search_path) {
        const OwnedString joined = TRY_NEW(strv_join(c->exec_search_path, ":"));
        TRY(lines.add(OwnedString(TRY_NEW(protect_characters(joined.get(), ""))).get()));
    }
    TRY(lines.write());
    return 1;
}

// ---- Directories of the unit's own ----

static int check_own_directory(const TransientSetting &setting, const char *path) {
    return path_startswith(path, "private")
               ? setting.refuse("%s= path can't be 'private': %s", setting.name, path)
               : 0;
}

static int set_directories(const TransientSetting &setting, ExecDirectory *directory) {
    OwnedStrings paths;
    TRY(cv_bus_message_read_strv(setting.message, Out(paths)));
    for (const char *path : each_string(paths)) {
        if (!path_is_normalized(path))
            return setting.refuse("%s= path is not normalized: %s", setting.name, path);
        if (path_is_absolute(path))
            return setting.refuse("%s= path is absolute: %s", setting.name, path);
        TRY(check_own_directory(setting, path));
    }
    if (!setting.applies())
        return 1;
    if (strv_is_empty(paths.get()))
        exec_directory_done(directory);
    OwnedString words = copy_text("");
    for (const char *path : each_string(paths)) {
        TRY(exec_directory_add(directory, path, nullptr));
        const OwnedString field(TRY_NEW(setting_field(path)));
        TRY_NEW(strextend(InOut(words), *words.get() ? " \"" : "\"", field.get(), "\""));
    }
    exec_directory_sort(directory);
    setting.write(TRY_NEW(words.get()), UNIT_ESCAPE_SPECIFIERS);
    return 1;
}

// Of a directory and of the link to it.
static int check_link_part(const TransientSetting &setting, const char *part, const char *path) {
    if (!path_is_valid(path))
        return setting.refuse("%s path %s is not valid.", part, path);
    if (path_is_absolute(path))
        return setting.refuse("%s path %s is absolute.", part, path);
    if (!path_is_normalized(path))
        return setting.refuse("%s path %s is not normalized.", part, path);
    return 0;
}

static int set_directory_links(const TransientSetting &setting, ExecDirectory *directory, const char *key) {
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(sst)"));
    const char *path, *link;
    uint64_t flags;
    while (TRY(cv_bus_message_read(setting.message, "(sst)", &path, &link, &flags)) > 0) {
        TRY(check_link_part(setting, "Source", path));
        TRY(check_link_part(setting, "Destination", link));
        TRY(check_own_directory(setting, path));
        if (flags != 0)
            return setting.refuse("Flags must be zero.");
        if (!setting.applies())
            continue;
        TRY(exec_directory_add(directory, path, link));
        const OwnedString from(TRY_NEW(setting_field(path))), to(TRY_NEW(setting_field(link)));
        setting.write_line(key, TRY_NEW(strjoin(from.get(), ":", to.get())).get(), UNIT_ESCAPE_SPECIFIERS);
    }
    TRY(cv_bus_message_exit_container(setting.message));
    if (setting.applies())
        exec_directory_sort(directory);
    return 1;
}

static int set_any_directory(const TransientSetting &setting, ExecContext *c) {
    for (int i = 0; i < _EXEC_DIRECTORY_TYPE_MAX; i++) {
        const auto type = static_cast<ExecDirectoryType>(i);
        ExecDirectory &directory = c->directories[type];
        const char *const key = exec_directory_type_to_string(type), *const rest =
                                                                         startswith(setting.name, key);
        if (!rest)
            continue;
        if (!*rest)
            return set_directories(setting, &directory);
        if (streq(rest, "Mode"))
            return setting.mode(setting.name, directory.mode);
        if (streq(rest, "Symlink") && type != EXEC_DIRECTORY_CONFIGURATION)
            return set_directory_links(setting, &directory, key);
    }
    return setting.word("RuntimeDirectoryPreserve", c->runtime_directory_preserve_mode,
                        exec_preserve_mode_from_string);
}

// ---- Mounts ----

static int set_binds(const TransientSetting &setting, ExecContext *c) {
    const bool read_only = setting.is("BindReadOnlyPaths");
    if (!read_only && !setting.is("BindPaths"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(ssbt)"));
    bool any = false;
    const char *source, *destination;
    int may_be_missing;
    uint64_t flags;
    while (TRY(cv_bus_message_read(setting.message, "(ssbt)", &source, &destination, &may_be_missing,
                                   &flags)) > 0) {
        any = true;
        if (!is_setting_path(source))
            return setting.refuse("Source path %s is not absolute.", source);
        if (!is_setting_path(destination))
            return setting.refuse("Destination path %s is not absolute.", destination);
        if (flags & ~uint64_t{MS_REC})
            return setting.refuse("Unknown mount flags.");
        if (!setting.applies())
            continue;
        const BindMount mount = {
            .source = const_cast<char *>(source),
            .destination = const_cast<char *>(destination),
            .read_only = read_only,
            .nosuid = false,
            .recursive = flags != 0,
            .ignore_enoent = may_be_missing != 0,
        };
        TRY(bind_mount_add(&c->bind_mounts, &c->n_bind_mounts, &mount));
        constexpr const char *special = ":'\"" WHITESPACE;
        const OwnedString from(TRY_NEW(protect_characters(source, special))),
            to(TRY_NEW(protect_characters(destination, special)));
        setting.write(TRY_NEW(strjoin(may_be_missing ? "-" : "", from.get(), ":", to.get(),
                                      flags ? ":rbind" : ":norbind"))
                          .get(),
                      UNIT_ESCAPE_SPECIFIERS);
    }
    TRY(cv_bus_message_exit_container(setting.message));
    if (!any && setting.applies()) {
        bind_mount_free_many(c->bind_mounts, c->n_bind_mounts);
        c->bind_mounts = nullptr;
        c->n_bind_mounts = 0;
        setting.write("");
    }
    return 1;
}

static int set_temporary_filesystems(const TransientSetting &setting, ExecContext *c) {
    if (!setting.is("TemporaryFileSystem"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(ss)"));
    bool any = false;
    const char *path, *options;
    while (TRY(cv_bus_message_read(setting.message, "(ss)", &path, &options)) > 0) {
        any = true;
        if (!is_setting_path(path))
            return setting.refuse("Mount point %s is not absolute.", path);
        TRY(setting.check_word(options));
        if (!setting.applies())
            continue;
        TRY(temporary_filesystem_add(&c->temporary_filesystems, &c->n_temporary_filesystems, path, options));
        // The path is a field of the word and may have specifiers; the options are the rest as it stands.
        const OwnedString field(TRY_NEW(protect_characters(path, ":")));
        const OwnedString mount_point = TRY_NEW(escape_specifiers(field.get()));
        char *const word[] = {TRY_NEW(strjoin(mount_point.get(), ":", options)).release(), nullptr};
        const OwnedString whole(word[0]);
        setting.write(OwnedString(TRY_NEW(unit_concat_strv(word, UNIT_ESCAPE_EXEC_SYNTAX))).get());
    }
    TRY(cv_bus_message_exit_container(setting.message));
    if (!any && setting.applies()) {
        temporary_filesystem_free_many(c->temporary_filesystems, c->n_temporary_filesystems);
        c->temporary_filesystems = nullptr;
        c->n_temporary_filesystems = 0;
        setting.write("");
    }
    return 1;
}

static int set_api_mounts(const TransientSetting &setting, ExecContext *c) {
    const int r = setting.flag("MountAPIVFS", c->mount_apivfs);
    if (r > 0 && setting.applies())
        c->mount_apivfs_set = true;
    return r;
}

// ---- Images ----

static int set_root_image_options(const TransientSetting &setting, ExecContext *c) {
    if (!setting.is("RootImageOptions"))
        return 0;
    OwnedMountOptions options;
    OwnedString text;
    TRY(bus_read_mount_options(setting.message, setting.error, InOut(options), InOut(text), " "));
    if (!setting.applies())
        return 1;
    if (!options)
        c->root_image_options = mount_options_free_all(c->root_image_options);
    while (MountOptions *item = options.get()) {
        list_remove<&MountOptions::mount_options>(*InOut(options), item);
        list_append<&MountOptions::mount_options>(c->root_image_options, item);
    }
    setting.write(or_empty(text.get()), UNIT_ESCAPE_SPECIFIERS);
    return 1;
}

static int check_image_path(const TransientSetting &setting, const char *part, const char *path) {
    if (!path_is_absolute(path))
        return setting.refuse("%s path %s is not absolute.", part, path);
    if (!path_is_normalized(path))
        return setting.refuse("%s path %s is not normalized.", part, path);
    return 0;
}

// Reads one image and appends it to the list and to the words of the unit's file. 1: there was one.
static int add_image(const TransientSetting &setting, MountImageType type, MountImage **images,
                     size_t *n_images, char **words) {
    const bool has_destination = type == MOUNT_IMAGE_DISCRETE;
    if (const int r =
            cv_bus_message_enter_container(setting.message, 'r', has_destination ? "ssba(ss)" : "sba(ss)");
        r <= 0)
        return r;
    const char *source, *destination = nullptr;
    int may_be_missing;
    OwnedMountOptions options;
    OwnedString option_text;
    TRY(cv_bus_message_read(setting.message, "s", &source));
    TRY(check_image_path(setting, "Source", source));
    if (has_destination) {
        TRY(cv_bus_message_read(setting.message, "s", &destination));
        TRY(check_image_path(setting, "Destination", destination));
    }
    TRY(cv_bus_message_read(setting.message, "b", &may_be_missing));
    TRY(bus_read_mount_options(setting.message, setting.error, InOut(options), InOut(option_text), ":"));
    TRY(cv_bus_message_exit_container(setting.message));

    const MountImage image = {const_cast<char *>(source), const_cast<char *>(destination), options.get(),
                              may_be_missing != 0, type};
    TRY(mount_image_add(images, n_images, &image));
    const OwnedString from(TRY_NEW(setting_field(source))), to(TRY_NEW(setting_field(or_empty(destination))));
    TRY_NEW(strextend(words, *words ? " " : "", may_be_missing ? "-" : "", from.get(), destination ? ":" : "",
                      to.get(), options ? ":" : "", or_empty(option_text.get())));
    return 1;
}

static int set_images(const TransientSetting &setting, const char *own, MountImageType type,
                      MountImage *&images, size_t &n_images) {
    if (!setting.is(own))
        return 0;
    MountImage *added = nullptr;
    size_t n_added = 0;
    const OnExit clean([&] { added = mount_image_free_many(added, &n_added); });
    OwnedString words;
    TRY(cv_bus_message_enter_container(setting.message, 'a',
                                       type == MOUNT_IMAGE_DISCRETE ? "(ssba(ss))" : "(sba(ss))"));
    while (TRY(add_image(setting, type, &added, &n_added, InOut(words))) > 0)
        ;
    TRY(cv_bus_message_exit_container(setting.message));
    if (!setting.applies())
        return 1;
    if (n_added == 0)
        images = mount_image_free_many(images, &n_images);
    for (size_t i = 0; i < n_added; i++)
        TRY(mount_image_add(&images, &n_images, &added[i]));
    setting.write(or_empty(words.get()), UNIT_ESCAPE_SPECIFIERS);
    return 1;
}

static int set_image_policy(const TransientSetting &setting, const char *own, ImagePolicy *&field) {
    if (!setting.is(own))
        return 0;
    const char *text;
    TRY(cv_bus_message_read(setting.message, "s", &text));
    OwnedBlock<ImagePolicy> policy;
    if (image_policy_from_string(text, Out(policy)) < 0)
        return setting.refuse("Failed to parse image policy string: %s", text);
    if (!setting.applies())
        return 1;
    OwnedString simplified;
    TRY(image_policy_to_string(policy.get(), true, Out(simplified)));
    free(field);
    field = policy.release();
    setting.write(or_empty(simplified.get()));
    return 1;
}

// ---- The hash that a root image must have, and its signature ----

// Either a file or the bytes themselves.
struct FileOrBytes {
    const char *bytes_name, *path_name, *key;
    size_t least; // that the reader of the unit's file takes
    char *ExecContext::*path;
    void *ExecContext::*bytes;
    size_t ExecContext::*size;
    int (*to_text)(const void *bytes, size_t size, char **ret);

    void clear_bytes(ExecContext *c) const {
        free(c->*bytes);
        c->*bytes = nullptr;
        c->*size = 0;
    }
    int set_path(const TransientSetting &setting, ExecContext *c) const {
        const char *given;
        TRY(cv_bus_message_read(setting.message, "s", &given));
        if (*given && !(is_setting_path(given) && is_setting_text(given)))
            return setting.refuse("Invalid %s setting: %s", key, given);
        if (!setting.applies())
            return 1;
        TRY(free_and_strdup(&(c->*path), null_if_empty(given)));
        clear_bytes(c);
        setting.write_line(key, given);
        return 1;
    }
    int set_bytes(const TransientSetting &setting, ExecContext *c) const {
        const void *given;
        size_t given_size;
        TRY(cv_bus_message_read_array(setting.message, 'y', &given, &given_size));
        if (given_size > 0 && given_size < least)
            return setting.refuse("%s= is too short", key);
        if (!setting.applies())
            return 1;
        OwnedBlock<void> copy;
        OwnedString text;
        if (given_size > 0) {
            copy = OwnedBlock<void>(TRY_NEW(memdup(given, given_size)));
            TRY(to_text(given, given_size, Out(text)));
        }
        clear_bytes(c);
        free(c->*path);
        c->*path = nullptr;
        c->*bytes = copy.release();
        c->*size = given_size;
        setting.write_line(key, or_empty(text.get()));
        return 1;
    }
};

static int hash_to_text(const void *bytes, size_t size, char **ret) {
    *ret = TRY_NEW(hexmem(bytes, size));
    return 0;
}
static int signature_to_text(const void *bytes, size_t size, char **ret) {
    OwnedString text;
    if (base64mem(bytes, size, Out(text)) < 0)
        return -ENOMEM;
    *ret = TRY_NEW(strjoin("base64:", text.get())).release();
    return 0;
}

static int set_root_hash(const TransientSetting &setting, ExecContext *c) {
    static constexpr FileOrBytes settings[] = {
        {"RootHash", "RootHashPath", "RootHash", 16, &ExecContext::root_hash_path, &ExecContext::root_hash,
         &ExecContext::root_hash_size, hash_to_text},
        {"RootHashSignature", "RootHashSignaturePath", "RootHashSignature", 1,
         &ExecContext::root_hash_sig_path, &ExecContext::root_hash_sig, &ExecContext::root_hash_sig_size,
         signature_to_text},
    };
    for (const FileOrBytes &known : settings)
        if (setting.is(known.bytes_name))
            return known.set_bytes(setting, c);
        else if (setting.is(known.path_name))
            return known.set_path(setting, c);
    return 0;
}

// ---- The whole ----

int set_sandbox_paths(const TransientSetting &set, ExecContext *c) {
    return set_path_list(set, c) ?: set_search_path(set, c) ?: set_any_directory(set, c) ?: set_binds(set, c)
        ?: set_temporary_filesystems(set, c) ?: set_api_mounts(set, c)
        ?: set.path("RootDirectory", c->root_directory) ?: set.path("RootImage", c->root_image)
        ?: set.path("RootVerity", c->root_verity) ?: set.flag("RootEphemeral", c->root_ephemeral)
        ?: set_root_hash(set, c) ?: set_root_image_options(set, c)
        ?: set_images(set, "MountImages", MOUNT_IMAGE_DISCRETE, c->mount_images, c->n_mount_images)
        ?: set_images(set, "ExtensionImages", MOUNT_IMAGE_EXTENSION, c->extension_images, c->n_extension_images)
        ?: set_image_policy(set, "RootImagePolicy", c->root_image_policy)
        ?: set_image_policy(set, "MountImagePolicy", c->mount_image_policy)
        ?: set_image_policy(set, "ExtensionImagePolicy", c->extension_image_policy);
}
