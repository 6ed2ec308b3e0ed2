#include "basic/cgroup/attributes.h"

#include "basic/cgroup/group-names.h"
#include "basic/cgroup/layout.h"
#include "basic/cgroup/placement.h"
#include "basic/collections/hash-containers.h"
#include "basic/files/extended-attributes.h"
#include "basic/files/file-kinds.h"
#include "basic/files/file-reading.h"
#include "basic/files/file-writing.h"
#include "basic/files/line-reading.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"

#include <sys/xattr.h>
#include <unistd.h>

int cg_set_attribute(const char *controller, const char *path, const char *attribute, const char *value) {
    OwnedString file;
    TRY(cg_get_path(controller, path, attribute, Out(file)));
    return write_string_file(file.get(), value, WRITE_STRING_FILE_UNBUFFERED);
}

int cg_get_attribute(const char *controller, const char *path, const char *attribute, char **ret) {
    OwnedString file;
    TRY(cg_get_path(controller, path, attribute, Out(file)));
    return read_one_line_file(file.get(), ret);
}

// For attributes whose absence is an answer of its own.
static int get_value(const char *controller, const char *path, const char *attribute, char **ret) {
    const int r = cg_get_attribute(controller, path, attribute, ret);
    return r == -ENOENT ? -ENODATA : r;
}

int cg_get_attribute_as_uint64(const char *controller, const char *path, const char *attribute,
                               uint64_t *ret) {
    check(ret);
    OwnedString value;
    TRY(get_value(controller, path, attribute, Out(value)));
    if (!streq(value.get(), "max"))
        return safe_atollu(value.get(), ret);
    *ret = UINT64_MAX;
    return 0;
}

int cg_get_attribute_as_bool(const char *controller, const char *path, const char *attribute, bool *ret) {
    check(ret);
    OwnedString value;
    TRY(get_value(controller, path, attribute, Out(value)));
    *ret = TRY(parse_boolean(value.get()));
    return 0;
}

// Keys and values

// All lines as they were at one moment.
static int read_attribute(const char *controller, const char *path, const char *attribute, OwnedString *ret) {
    OwnedString file;
    TRY(cg_get_path(controller, path, attribute, Out(file)));
    return read_full_virtual_file(file.get(), Out(*ret), nullptr);
}

// Cuts the next line off; NULL at the end.
static char *next_line(char **rest) {
    if (!**rest)
        return nullptr;
    char *line = *rest;
    *rest += strcspn(line, NEWLINE);
    if (**rest)
        *(*rest)++ = '\0';
    return line;
}

int cg_get_keyed_attribute_full(const char *controller, const char *path, const char *attribute, char **keys,
                                char **ret_values, int flags) {
    OwnedString contents;
    TRY(read_attribute(controller, path, attribute, &contents));
    const size_t n_keys = strv_length(keys);
    if (n_keys == 0)
        return 0;
    check(ret_values);

    const OwnedBlock<char *> values = TRY_NEW(OwnedBlock<char *>(allocate_zeroed<char *>(n_keys)));
    OnExit drop([&] {
        for (size_t i = 0; i < n_keys; i++)
            free(values[i]);
    });
    size_t n_found = 0;
    char *rest = contents.get();
    for (const char *line; n_found < n_keys && (line = next_line(&rest));)
        for (size_t i = 0; i < n_keys; i++) {
            const char *value = values[i] ? nullptr : first_word(line, keys[i]);
            if (!value)
                continue;
            values[i] = TRY_NEW(strdup(value));
            n_found++;
            break;
        }

    const bool graceful = flags & CG_KEY_MODE_GRACEFUL;
    if (n_found < n_keys && !graceful)
        return -ENXIO;
    memcpy(ret_values, values.get(), n_keys * sizeof(char *));
    drop.dismiss();
    return graceful ? static_cast<int>(n_found) : 0;
}

int cg_read_event(const char *controller, const char *path, const char *event, char **ret) {
    check(event && ret);
    OwnedString contents;
    TRY(read_attribute(controller, path, "cgroup.events", &contents));
    char *rest = contents.get();
    while (char *line = next_line(&rest)) {
        char *value = line + strcspn(line, " ");
        if (value == line)
            return -EINVAL;
        if (*value)
            *value++ = '\0';
        if (!streq(line, event))
            continue;
        *ret = TRY_NEW(strdup(value));
        return 0;
    }
    return -ENOENT;
}

// Facts and marks of a group

static int get_directory(const char *path, OwnedString *ret) {
    return cg_get_path("_corvane", path, nullptr, Out(*ret));
}

int cg_get_owner(const char *path, uid_t *ret_uid) {
    check(ret_uid);
    OwnedString directory;
    TRY(get_directory(path, &directory));
    struct stat status;
    if (stat(directory.get(), &status) < 0)
        return -errno;
    TRY(stat_verify_directory(&status));
    *ret_uid = status.st_uid;
    return 0;
}

int cg_is_threaded(const char *path) {
    OwnedString type;
    const int r = read_attribute("_corvane", path, "cgroup.type", &type);
    if (r == -ENOENT)
        return 0;
    TRY(r);
    // "domain invalid" can hold nothing but threads, either.
    static constexpr const char *threaded[] = {"threaded", "invalid", nullptr};
    return string_contains_word_strv(type.get(), nullptr, threaded, nullptr);
}

int cg_path_get_cgroupid(const char *fs_path, uint64_t *ret) {
    check(fs_path && ret);
    alignas(struct file_handle) char space[sizeof(struct file_handle) + sizeof(uint64_t)] = {};
    auto *handle = reinterpret_cast<struct file_handle *>(space);
    handle->handle_bytes = sizeof(uint64_t);
    int mount_id;
    if (name_to_handle_at(AT_FDCWD, fs_path, handle, &mount_id, 0) < 0)
        return -errno;
    memcpy(ret, handle->f_handle, sizeof(uint64_t));
    return 0;
}

int cg_set_xattr(const char *path, const char *name, const void *value, size_t size, int flags) {
    check(name && (value || size == 0));
    OwnedString directory;
    TRY(get_directory(path, &directory));
    return setxattr(directory.get(), name, value, size, flags) < 0 ? -errno : 0;
}

int cg_get_xattr(const char *path, const char *name, void *value, size_t size) {
    check(name);
    OwnedString directory;
    TRY(get_directory(path, &directory));
    const ssize_t length = getxattr(directory.get(), name, value, size);
    return length < 0 ? -errno : static_cast<int>(length);
}

int cg_get_xattr_malloc(const char *path, const char *name, char **ret) {
    OwnedString directory;
    TRY(get_directory(path, &directory));
    return getxattr_at_malloc(AT_FDCWD, directory.get(), name, 0, ret);
}

int cg_get_xattr_bool(const char *path, const char *name) {
    OwnedString directory;
    TRY(get_directory(path, &directory));
    return getxattr_at_bool(AT_FDCWD, directory.get(), name, 0);
}

int cg_remove_xattr(const char *path, const char *name) {
    check(name);
    OwnedString directory;
    TRY(get_directory(path, &directory));
    return removexattr(directory.get(), name) < 0 ? -errno : 0;
}

static int false_when_absent(int r) { return r < 0 && ERRNO_IS_XATTR_ABSENT(r) ? 0 : r; }

// Only root sets the first mark; a user's service manager has to do with the second.
static int is_delegated(int dir_fd, const char *path) {
    const int r = getxattr_at_bool(dir_fd, path, "trusted.delegate", 0);
    return r >= 0 || !ERRNO_IS_XATTR_ABSENT(r)
               ? r
               : false_when_absent(getxattr_at_bool(dir_fd, path, "user.delegate", 0));
}

int cg_is_delegated(const char *path) {
    OwnedString directory;
    TRY(get_directory(path, &directory));
    return is_delegated(AT_FDCWD, directory.get());
}

int cg_is_delegated_fd(int fd) {
    check(fd >= 0);
    return is_delegated(fd, nullptr);
}

int cg_has_coredump_receive(const char *path) {
    return false_when_absent(cg_get_xattr_bool(path, "user.coredump_receive"));
}

// What the kernel offers

int cg_kernel_controllers(Set **ret) {
    check(ret);
    OwnedStream file;
    const int r = xfopenat_full(AT_FDCWD, "/proc/cgroups", "re", 0, XFOPEN_NO_LOCKING, nullptr, Out(file));
    if (r == -ENOENT) {
        *ret = nullptr;
        return 0;
    }
    TRY(r);
    OwnedSet controllers;
    OwnedString line;
    bool is_header = true;
    while (TRY(read_line(file.get(), LONG_LINE_MAX, Out(line))) > 0) {
        if (is_header) {
            is_header = false;
            continue;
        }
        OwnedString name;
        int enabled;
        if (sscanf(line.get(), "%ms %*i %*i %i", Out(name), &enabled) != 2)
            return -EBADMSG;
        if (!enabled)
            continue;
        if (!cg_controller_is_valid(name.get()))
            return -EBADMSG;
        TRY(set_ensure_consume(InOut(controllers), &string_hash_ops_free, name.release()));
    }
    *ret = controllers.release();
    return 0;
}

int cg_mask_supported_subtree(const char *root, CGroupMask *ret) {
    check(ret);
    CGroupMask mask{};
    if (TRY(cg_all_unified())) {
        OwnedString controllers;
        TRY(cg_get_attribute("_corvane", root, "cgroup.controllers", Out(controllers)));
        TRY(cg_mask_from_string(controllers.get(), &mask));
        mask = mask & CGROUP_MASK_V2;
    } else
        for (const CGroupController controller : each_controller(CGROUP_MASK_V1))
            if (check_hierarchy(cgroup_controller_to_string(controller), or_empty(root)) >= 0)
                mask |= controller_mask(controller);
    *ret = mask;
    return 0;
}

int cg_mask_supported(CGroupMask *ret) {
    OwnedString root;
    TRY(cg_get_root_path(Out(root)));
    return cg_mask_supported_subtree(root.get(), ret);
}

bool cg_ns_supported(void) {
    static thread_local int cached = -1;
    if (cached < 0) {
        cached = access("/proc/self/ns/cgroup", F_OK) >= 0;
        if (!cached && errno != ENOENT)
            log_debug_errno(errno,
                            "Failed to check whether /proc/self/ns/cgroup is available, assuming not: %m");
    }
    return cached;
}

// Every group has these files but the root, so the group of process 1 is asked.
bool cg_freezer_supported(void) {
    static thread_local int cached = -1;
    if (cached < 0)
        cached = cg_all_unified() > 0 && access("/sys/fs/cgroup/init.scope/cgroup.freeze", F_OK) >= 0;
    return cached;
}

bool cg_kill_supported(void) {
    static thread_local int cached = -1;
    if (cached < 0) {
        cached = cg_all_unified() > 0;
        if (cached && access("/sys/fs/cgroup/init.scope/cgroup.kill", F_OK) < 0) {
            if (errno != ENOENT)
                log_debug_errno(errno, "Failed to check if cgroup.kill is available, assuming not: %m");
            cached = false;
        }
    }
    return cached;
}

// The release agent

int cg_install_release_agent(const char *controller, const char *agent) {
    check(agent);
    if (TRY(cg_unified_controller(controller)))
        return -EOPNOTSUPP;
    OwnedString current;
    TRY(cg_get_attribute(controller, nullptr, "release_agent", Out(current)));
    const char *installed = strstrip(current.get());
    if (is_empty(installed))
        TRY(cg_set_attribute(controller, nullptr, "release_agent", agent));
    else if (!path_equal(installed, agent))
        return -EEXIST;

    TRY(cg_get_attribute(controller, nullptr, "notify_on_release", Out(current)));
    const char *notify = strstrip(current.get());
    if (streq(notify, "1"))
        return 0;
    if (!streq(notify, "0"))
        return -EIO;
    TRY(cg_set_attribute(controller, nullptr, "notify_on_release", "1"));
    return 1;
}

int cg_uninstall_release_agent(const char *controller) {
    if (TRY(cg_unified_controller(controller)))
        return -EOPNOTSUPP;
    TRY(cg_set_attribute(controller, nullptr, "notify_on_release", "0"));
    return cg_set_attribute(controller, nullptr, "release_agent", "");
}
