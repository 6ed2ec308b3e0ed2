// What a new unit's processes see of the file system, set over the bus: paths, directories, mounts and
// images.
#include "basic/text/binary-text.h"
#include "basic/text/paths.h"
#include "basic/text/text-escape.h"
#include "core/bus/execution-settings.h"
#include "shared/images/image-policy.h"

#include <sys/mount.h>

// ---- Lists of paths ----

static int set_path_list(const TransientSetting &setting) {
    if (!setting.is("ReadWritePaths", "ReadOnlyPaths", "InaccessiblePaths", "ExecPaths", "NoExecPaths",
                    "ReadWriteDirectories", "ReadOnlyDirectories", "InaccessibleDirectories",
                    "ExtensionDirectories"))
        return 0;
    OwnedStrings paths;
    TRY(cv_bus_message_read_strv(setting.message, Out(paths)));
    for (const char *path : each_string(paths))
        if (!is_setting_path(path + count_path_marks(path)))
            return setting.refuse("Invalid %s", setting.name);
    return setting.take_words(paths.get(), UNIT_ESCAPE_SPECIFIERS);
}

static int set_search_path(const TransientSetting &setting) {
    if (!setting.is("ExecSearchPath"))
        return 0;
    OwnedStrings paths;
    TRY(cv_bus_message_read_strv(setting.message, Out(paths)));
    for (const char *path : each_string(paths))
        if (!is_setting_path(path) || !is_setting_text(path) || !path_is_normalized(path) ||
            strchr(path, ':'))
            return setting.refuse("Invalid %s", setting.name);
    const OwnedString joined = TRY_NEW(strv_join(paths.get(), ":"));
    return setting.take(OwnedString(TRY_NEW(protect_characters(joined.get(), ""))).get(),
                        UNIT_ESCAPE_SPECIFIERS);
}

// ---- Directories of the unit's own ----

static int check_own_directory(const TransientSetting &setting, const char *path) {
    return path_startswith(path, "private")
               ? setting.refuse("%s= path can't be 'private': %s", setting.name, path)
               : 0;
}

static int set_directories(const TransientSetting &setting) {
    OwnedStrings paths;
    TRY(cv_bus_message_read_strv(setting.message, Out(paths)));
    OwnedString words = TRY_NEW(copy_text(""));
    for (const char *path : each_string(paths)) {
        if (!path_is_normalized(path))
            return setting.refuse("%s= path is not normalized: %s", setting.name, path);
        if (path_is_absolute(path))
            return setting.refuse("%s= path is absolute: %s", setting.name, path);
        TRY(check_own_directory(setting, path));
        const OwnedString field(TRY_NEW(setting_field(path)));
        TRY_NEW(strextend_with_separator(InOut(words), " ", field.get()));
    }
    return setting.take(words.get(), UNIT_ESCAPE_SPECIFIERS);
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

static int set_directory_links(const TransientSetting &setting, const char *key) {
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(sst)"));
    const char *path, *link;
    uint64_t flags;
    while (TRY(cv_bus_message_read(setting.message, "(sst)", &path, &link, &flags)) > 0) {
        TRY(check_link_part(setting, "Source", path));
        TRY(check_link_part(setting, "Destination", link));
        TRY(check_own_directory(setting, path));
        if (flags != 0)
            return setting.refuse("Flags must be zero.");
        const OwnedString from(TRY_NEW(setting_field(path))), to(TRY_NEW(setting_field(link)));
        TRY(setting.take_line(key, TRY_NEW(strjoin(from.get(), ":", to.get())).get(),
                              UNIT_ESCAPE_SPECIFIERS));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    return 1;
}

static int set_any_directory(const TransientSetting &setting) {
    for (int i = 0; i < _EXEC_DIRECTORY_TYPE_MAX; i++) {
        const auto type = static_cast<ExecDirectoryType>(i);
        const char *const key = exec_directory_type_to_string(type), *const rest = setting.behind(key);
        if (!rest)
            continue;
        if (!*rest)
            return set_directories(setting);
        if (streq(rest, "Mode"))
            return setting.mode(setting.name);
        if (streq(rest, "Symlink") && type != EXEC_DIRECTORY_CONFIGURATION)
            return set_directory_links(setting, key);
    }
    return setting.word(exec_preserve_mode_from_string, "RuntimeDirectoryPreserve");
}

// ---- Mounts ----

static int set_binds(const TransientSetting &setting) {
    if (!setting.is("BindPaths", "BindReadOnlyPaths"))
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
        constexpr const char *special = ":'\"" WHITESPACE;
        const OwnedString from(TRY_NEW(protect_characters(source, special))),
            to(TRY_NEW(protect_characters(destination, special)));
        TRY(setting.take(TRY_NEW(strjoin(may_be_missing ? "-" : "", from.get(), ":", to.get(),
                                         flags ? ":rbind" : ":norbind"))
                             .get(),
                         UNIT_ESCAPE_SPECIFIERS));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    return any ? 1 : setting.take("");
}

static int set_temporary_filesystems(const TransientSetting &setting) {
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
        // The path is a field of the word and may have specifiers; the options are the rest as it stands.
        const OwnedString field(TRY_NEW(protect_characters(path, ":")));
        const OwnedString mount_point = TRY_NEW(escape_specifiers(field.get()));
        const OwnedString word = TRY_NEW(strjoin(mount_point.get(), ":", options));
        char *const words[] = {word.get(), nullptr};
        TRY(setting.take_words(words));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    return any ? 1 : setting.take("");
}

// ---- Images ----

static int set_root_image_options(const TransientSetting &setting) {
    if (!setting.is("RootImageOptions"))
        return 0;
    OwnedString text;
    TRY(bus_read_mount_options(setting.message, setting.error, nullptr, InOut(text), " "));
    return setting.take(or_empty(text.get()), UNIT_ESCAPE_SPECIFIERS);
}

static int check_image_path(const TransientSetting &setting, const char *part, const char *path) {
    if (!path_is_absolute(path))
        return setting.refuse("%s path %s is not absolute.", part, path);
    if (!path_is_normalized(path))
        return setting.refuse("%s path %s is not normalized.", part, path);
    return 0;
}

// Appends one image to the words of the unit's file. 1: there was one.
static int add_image(const TransientSetting &setting, bool has_destination, char **words) {
    if (const int r =
            cv_bus_message_enter_container(setting.message, 'r', has_destination ? "ssba(ss)" : "sba(ss)");
        r <= 0)
        return r;
    const char *source, *destination = nullptr;
    int may_be_missing;
    OwnedString options;
    TRY(cv_bus_message_read(setting.message, "s", &source));
    TRY(check_image_path(setting, "Source", source));
    if (has_destination) {
        TRY(cv_bus_message_read(setting.message, "s", &destination));
        TRY(check_image_path(setting, "Destination", destination));
    }
    TRY(cv_bus_message_read(setting.message, "b", &may_be_missing));
    TRY(bus_read_mount_options(setting.message, setting.error, nullptr, InOut(options), ":"));
    TRY(cv_bus_message_exit_container(setting.message));

    const OwnedString from(TRY_NEW(setting_field(source))), to(TRY_NEW(setting_field(or_empty(destination))));
    TRY_NEW(strextend(words, *words ? " " : "", may_be_missing ? "-" : "", from.get(), destination ? ":" : "",
                      to.get(), options ? ":" : "", options.get()));
    return 1;
}

static int set_images(const TransientSetting &setting) {
    const bool has_destination = setting.is("MountImages");
    if (!has_destination && !setting.is("ExtensionImages"))
        return 0;
    OwnedString words;
    TRY(cv_bus_message_enter_container(setting.message, 'a', has_destination ? "(ssba(ss))" : "(sba(ss))"));
    while (TRY(add_image(setting, has_destination, InOut(words))) > 0)
        ;
    TRY(cv_bus_message_exit_container(setting.message));
    return setting.take(or_empty(words.get()), UNIT_ESCAPE_SPECIFIERS);
}

static int set_image_policy(const TransientSetting &setting) {
    if (!setting.is("RootImagePolicy", "MountImagePolicy", "ExtensionImagePolicy"))
        return 0;
    const char *text;
    TRY(cv_bus_message_read(setting.message, "s", &text));
    OwnedBlock<ImagePolicy> policy;
    if (image_policy_from_string(text, Out(policy)) < 0)
        return setting.refuse("Failed to parse image policy string: %s", text);
    OwnedString simplified;
    TRY(image_policy_to_string(policy.get(), true, Out(simplified)));
    return setting.take(or_empty(simplified.get()));
}

// ---- The hash that a root image must have, and its signature ----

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

// Either the bytes themselves or a file that has them.
struct FileOrBytes {
    const char *key, *path_name;
    size_t least; // that the reader of the unit's file takes
    int (*to_text)(const void *bytes, size_t size, char **ret);

    int set_path(const TransientSetting &setting) const {
        const char *path;
        TRY(cv_bus_message_read(setting.message, "s", &path));
        return *path && !(is_setting_path(path) && is_setting_text(path))
                   ? setting.refuse("Invalid %s setting: %s", key, path)
                   : setting.take_line(key, path);
    }
    int set_bytes(const TransientSetting &setting) const {
        const void *bytes;
        size_t size;
        TRY(cv_bus_message_read_array(setting.message, 'y', &bytes, &size));
        if (size == 0)
            return setting.take("");
        if (size < least)
            return setting.refuse("%s= is too short", key);
        OwnedString text;
        TRY(to_text(bytes, size, Out(text)));
        return setting.take(text.get());
    }
};

static int set_root_hash(const TransientSetting &setting) {
    static constexpr FileOrBytes settings[] = {
        {"RootHash", "RootHashPath", 16, hash_to_text},
        {"RootHashSignature", "RootHashSignaturePath", 1, signature_to_text},
    };
    for (const FileOrBytes &known : settings)
        if (setting.is(known.key))
            return known.set_bytes(setting);
        else if (setting.is(known.path_name))
            return known.set_path(setting);
    return 0;
}

// ---- The whole ----

int set_sandbox_paths(const TransientSetting &set) {
    return set_path_list(set) ?: set_search_path(set) ?: set_any_directory(set) ?: set_binds(set)
        ?: set_temporary_filesystems(set) ?: set.flag("MountAPIVFS")
        ?: set_root_hash(set) ?: set_root_image_options(set)
        ?: set_images(set) ?: set_image_policy(set);
}
