#include "basic/files/config-lists.h"

#include "basic/collections/hash-containers.h"
#include "basic/files/directory-entries.h"
#include "basic/files/file-kinds.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"

#include <stdlib.h>

namespace {

// Where the directories are resolved.
struct Root {
    const char *path;
    int fd;
    bool by_descriptor;

    int open(const char *directory, char **ret_path, DIR **ret_dir) const {
        return by_descriptor ? chase_and_opendirat(fd, directory, CHASE_AT_RESOLVE_IN_ROOT, ret_path, ret_dir)
                             : chase_and_opendir(directory, path, CHASE_PREFIX_ROOT, ret_path, ret_dir);
    }
};

class Listing {
public:
    Listing(const char *suffix, ConfFilesFlags flags) : suffix_(suffix), flags_(flags) {}

    int add_directory(DIR *directory, const char *path) {
        while (const struct dirent *entry = readdir_ensure_type(directory))
            TRY(add(dirfd(directory), path, entry->d_name));
        return -errno;
    }

    int finish(char ***ret) {
        OwnedStrings list;
        size_t length = 0;
        for (const char *file : values<char>(files_.get()))
            TRY(strv_extend_with_size(InOut(list), &length, file));
        if (!list)
            list = TRY_NEW(strv_new());
        qsort(list.get(), length, sizeof(char *), [](const void *a, const void *b) {
            return path_compare_filename(*static_cast<char *const *>(a), *static_cast<char *const *>(b));
        });
        *ret = list.release();
        return 0;
    }

private:
    int add(int dir_fd, const char *path, const char *name) {
        if (hidden_or_backup_file(name) || (suffix_ && !endswith(name, suffix_)))
            return 0;
        if (hashmap_contains(files_.get(), name)) {
            log_debug("Skipping overridden file '%s/%s'.", path, name);
            return 0;
        }
        if (set_contains(masked_.get(), name)) {
            log_debug("File '%s/%s' is masked by previous entry.", path, name);
            return 0;
        }
        if ((flags_ & ~CONF_FILES_BASENAME) && TRY(passes_filters(dir_fd, path, name)) == 0)
            return 0;

        OwnedString key = TRY_NEW(copy_text(name));
        OwnedString value = TRY_NEW(flags_ & CONF_FILES_BASENAME ? copy_text(name) : path_join(path, name));
        TRY(hashmap_ensure_put(InOut(files_), &string_hash_ops_free_free, key.get(), value.get()));
        (void) key.release();
        (void) value.release();
        return 0;
    }

    int passes_filters(int dir_fd, const char *path, const char *name) {
        struct stat status;
        if (fstatat(dir_fd, name, &status, 0) < 0) {
            log_debug_errno(errno, "Failed to stat '%s/%s', ignoring: %m", path, name);
            return 0;
        }
        if ((flags_ & CONF_FILES_FILTER_MASKED) && null_or_empty(&status)) {
            TRY(set_put_strdup(InOut(masked_), name));
            log_debug("File '%s/%s' is a mask.", path, name);
            return 0;
        }
        if ((flags_ & (CONF_FILES_REGULAR | CONF_FILES_DIRECTORY)) &&
            !((flags_ & CONF_FILES_REGULAR) && S_ISREG(status.st_mode)) &&
            !((flags_ & CONF_FILES_DIRECTORY) && S_ISDIR(status.st_mode))) {
            log_debug("Ignoring '%s/%s', as it does not have the right type.", path, name);
            return 0;
        }
        if ((flags_ & CONF_FILES_EXECUTABLE) && !(status.st_mode & 0111)) {
            log_debug("Ignoring '%s/%s', as it is not marked executable.", path, name);
            return 0;
        }
        return 1;
    }

    const char *const suffix_;
    const ConfFilesFlags flags_;
    OwnedHashmap files_; // name to what is listed
    OwnedSet masked_;
};

int list_files(char ***ret, const char *suffix, const Root &root, ConfFilesFlags flags,
               const char *const *directories) {
    check(ret);
    Listing listing(suffix, flags);
    for (const char *directory : each_string(directories)) {
        OwnedString path;
        OwnedDirectory entries;
        int r = root.open(directory, Out(path), Out(entries));
        if (r == -ENOMEM)
            return r;
        if (r < 0) {
            if (r != -ENOENT)
                log_debug_errno(r, "Failed to chase and open directory '%s', ignoring: %m", directory);
            continue;
        }
        r = listing.add_directory(entries.get(), path.get());
        if (r == -ENOMEM)
            return r;
        if (r < 0)
            log_debug_errno(r, "Failed to search for files in '%s', ignoring: %m", path.get());
    }
    return listing.finish(ret);
}

struct OneDirectory {
    const char *list[2];
    explicit OneDirectory(const char *directory) : list{directory, nullptr} {}
};

} // namespace

int conf_files_list_strv(char ***ret, const char *suffix, const char *root, ConfFilesFlags flags,
                         const char *const *directories) {
    return list_files(ret, suffix, {root, -EBADF, false}, flags, directories);
}

int conf_files_list(char ***ret, const char *suffix, const char *root, ConfFilesFlags flags,
                    const char *directory) {
    return conf_files_list_strv(ret, suffix, root, flags, OneDirectory(directory).list);
}

int conf_files_list_nulstr(char ***ret, const char *suffix, const char *root, ConfFilesFlags flags,
                           const char *directories) {
    return conf_files_list_strv(ret, suffix, root, flags,
                                TRY_NEW(OwnedStrings(strv_split_nulstr(directories))).get());
}

int conf_files_list_strv_at(char ***ret, const char *suffix, int root_fd, ConfFilesFlags flags,
                            const char *const *directories) {
    return list_files(ret, suffix, {nullptr, root_fd, true}, flags, directories);
}

int conf_files_list_at(char ***ret, const char *suffix, int root_fd, ConfFilesFlags flags,
                       const char *directory) {
    return conf_files_list_strv_at(ret, suffix, root_fd, flags, OneDirectory(directory).list);
}

int conf_files_list_nulstr_at(char ***ret, const char *suffix, int root_fd, ConfFilesFlags flags,
                              const char *directories) {
    return conf_files_list_strv_at(ret, suffix, root_fd, flags,
                                   TRY_NEW(OwnedStrings(strv_split_nulstr(directories))).get());
}

int conf_files_list_dropins(char ***ret, const char *dropin_dirname, const char *root,
                            const char *const *directories) {
    check(dropin_dirname);
    OwnedStrings dropin_directories;
    const OwnedString suffix = TRY_NEW(strjoin("/", dropin_dirname));
    TRY(strv_extend_strv_concat(InOut(dropin_directories), directories, suffix.get()));
    return conf_files_list_strv(ret, ".conf", root, ConfFilesFlags{}, dropin_directories.get());
}

int conf_files_insert(char ***list, const char *root, char **directories, const char *path) {
    check(list);
    check(path);
    OwnedString full = TRY_NEW(path_join(root, path));
    size_t position = 0;
    for (; *list && (*list)[position]; position++) {
        char *&entry = (*list)[position];
        const int order = path_compare_filename(entry, path);
        if (order > 0)
            break;
        if (order < 0)
            continue;
        // The same name twice: the earlier directory wins.
        for (const char *directory : each_string(directories)) {
            if (path_startswith(entry, TRY_NEW(path_join(root, directory)).get()))
                return 0;
            if (path_startswith(path, directory)) {
                free(entry);
                entry = full.release();
                return 0;
            }
        }
    }
    TRY(strv_insert(list, position, full.get()));
    (void) full.release();
    return 0;
}

int conf_files_list_with_replacement(const char *root, char **config_directories, const char *replacement,
                                     char ***ret_files, char **ret_replacement_path) {
    check(ret_files);
    check(ret_replacement_path || !replacement);
    OwnedStrings files;
    OwnedString path;
    int r = conf_files_list_strv(Out(files), ".conf", root, ConfFilesFlags{}, config_directories);
    if (r < 0)
        return log_error_errno(r, "Failed to enumerate config files: %m");
    if (replacement) {
        r = conf_files_insert(InOut(files), root, config_directories, replacement);
        if (r < 0)
            return log_error_errno(r, "Failed to extend config file list: %m");
        path = path_join(root, replacement);
        if (!path)
            return log_oom();
    }
    *ret_files = files.release();
    if (ret_replacement_path)
        *ret_replacement_path = path.release();
    return 0;
}
