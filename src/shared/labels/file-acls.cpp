#include "shared/labels/file-acls.h"

#include "basic/collections/hash-containers.h"
#include "basic/files/directory-entries.h"
#include "basic/files/link-targets.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/text/string-vector.h"
#include "basic/text/word-split.h"
#include "basic/users/user-identity.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-enumerator.h"
#include "libcorvane/cv-device/device-log.h"
#include "libcorvane/cv-device/device.h"

#include <acl/libacl.h>
#include <sys/stat.h>

static constexpr acl_perm_t permissions[] = {ACL_READ, ACL_WRITE, ACL_EXECUTE};

// ---- Entries ----

// Calls visit(entry, tag) until it gives something else than 0, which is the result.
template <typename Visitor> static int visit_entries(acl_t acl, Visitor visit) {
    acl_entry_t entry;
    int r, which = ACL_FIRST_ENTRY;
    while ((r = acl_get_entry(acl, which, &entry)) > 0) {
        which = ACL_NEXT_ENTRY;
        acl_tag_t tag;
        if (acl_get_tag_type(entry, &tag) < 0)
            return -errno;
        const int result = visit(entry, tag);
        if (result != 0)
            return result;
    }
    return r < 0 ? -errno : 0;
}

// The user or group that an entry is for.
static int get_id(acl_entry_t entry, id_t *ret) {
    const Owned<void, acl_free> id(acl_get_qualifier(entry));
    if (!id)
        return -errno;
    *ret = *static_cast<const id_t *>(id.get());
    return 0;
}

static constexpr bool has_id(acl_tag_t tag) { return tag == ACL_USER || tag == ACL_GROUP; }

static int find_entry(acl_t acl, acl_tag_t wanted, id_t wanted_id, acl_entry_t *ret) {
    acl_entry_t found = nullptr;
    const int r = visit_entries(acl, [&](acl_entry_t entry, acl_tag_t tag) {
        if (tag != wanted)
            return 0;
        id_t id = wanted_id;
        if (has_id(tag))
            TRY(get_id(entry, &id));
        found = id == wanted_id ? entry : nullptr;
        return int{found != nullptr};
    });
    if (r >= 0)
        *ret = found;
    return r;
}

static int find_or_add_user(acl_t *acl, uid_t uid, acl_entry_t *ret) {
    if (TRY(acl_find_uid(*acl, uid, ret)) > 0)
        return 0;
    if (acl_create_entry(acl, ret) < 0 || acl_set_tag_type(*ret, ACL_USER) < 0 ||
        acl_set_qualifier(*ret, &uid) < 0)
        return -errno;
    return 0;
}

// 1 when a permission changed.
static int change_permissions(acl_entry_t entry, unsigned add, unsigned remove) {
    acl_permset_t set;
    if (acl_get_permset(entry, &set) < 0)
        return -errno;
    int changed = 0;
    for (const acl_perm_t permission : permissions) {
        const int has = acl_get_perm(set, permission);
        if (has < 0)
            return -errno;
        if (has ? !(remove & permission) : !(add & permission))
            continue;
        if ((has ? acl_delete_perm : acl_add_perm)(set, permission) < 0)
            return -errno;
        changed = 1;
    }
    return changed;
}

int acl_find_uid(acl_t acl, uid_t uid, acl_entry_t *ret_entry) {
    check(acl);
    check(ret_entry);
    return find_entry(acl, ACL_USER, uid, ret_entry);
}

// ---- Completing a list ----

int calc_acl_mask_if_needed(acl_t *acl_p) {
    check(acl_p);
    bool needed = false;
    const int has_mask = TRY(visit_entries(*acl_p, [&](acl_entry_t, acl_tag_t tag) {
        needed |= has_id(tag);
        return int{tag == ACL_MASK};
    }));
    if (has_mask || !needed)
        return 0;
    return acl_calc_mask(acl_p) < 0 ? -errno : 1;
}

int add_base_acls_if_needed(acl_t *acl_p, const char *path) {
    check(acl_p);
    check(path);
    int found = 0;
    TRY(visit_entries(*acl_p, [&](acl_entry_t, acl_tag_t tag) {
        found |= tag;
        return 0;
    }));
    constexpr int base = ACL_USER_OBJ | ACL_GROUP_OBJ | ACL_OTHER;
    if ((found & base) == base)
        return 0;
    struct stat status;
    if (stat(path, &status) < 0)
        return -errno;
    const OwnedAcl of_mode(acl_from_mode(status.st_mode));
    if (!of_mode)
        return -errno;
    return visit_entries(of_mode.get(), [&](acl_entry_t entry, acl_tag_t tag) {
        acl_entry_t copy;
        return !(found & tag) && (acl_create_entry(acl_p, &copy) < 0 || acl_copy_entry(copy, entry) < 0)
                   ? -errno
                   : 0;
    });
}

// ---- Open files ----

// Changes the entries of an open file's list, or its mode where there are no lists.
template <typename Visitor> static int change_or(int fd, int (*fallback)(int fd), Visitor change) {
    const OwnedAcl acl(acl_get_fd(fd));
    if (!acl)
        return ERRNO_IS_NOT_SUPPORTED(errno) ? fallback(fd) : -errno;
    // What the mode shows as the group's permissions is the mask where there is one.
    const int has_mask =
        TRY(visit_entries(acl.get(), [](acl_entry_t, acl_tag_t tag) { return int{tag == ACL_MASK}; }));
    int changed = 0;
    TRY(visit_entries(acl.get(), [&](acl_entry_t entry, acl_tag_t tag) {
        changed |= TRY(change(entry, tag == ACL_GROUP_OBJ && !has_mask ? ACL_MASK : tag));
        return 0;
    }));
    if (!changed)
        return 0;
    if (acl_set_fd(fd, acl.get()) < 0)
        return ERRNO_IS_NOT_SUPPORTED(errno) ? fallback(fd) : -errno;
    return 1;
}

int fd_acl_make_read_only(int fd) {
    return change_or(fd, fd_acl_make_read_only_fallback, [](acl_entry_t entry, acl_tag_t tag) {
        return tag == ACL_USER_OBJ || tag == ACL_MASK || tag == ACL_OTHER
                   ? change_permissions(entry, 0, ACL_WRITE)
                   : 0;
    });
}

int fd_acl_make_writable(int fd) {
    return change_or(fd, fd_acl_make_writable_fallback, [](acl_entry_t entry, acl_tag_t tag) {
        return tag == ACL_USER_OBJ ? change_permissions(entry, ACL_WRITE, 0) : 0;
    });
}

int fd_acl_make_read_only_fallback(int fd) {
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    if (!(status.st_mode & 0222))
        return 0;
    return fchmod(fd, status.st_mode & 0555) < 0 ? -errno : 1;
}

int fd_acl_make_writable_fallback(int fd) {
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    if (status.st_mode & 0200)
        return 0;
    return fchmod(fd, (status.st_mode & 07777) | 0200) < 0 ? -errno : 1;
}

// The mask holds back whatever it doesn't have itself. What it held back from others stays so.
static int widen_mask(acl_t acl, acl_entry_t user, unsigned wanted) {
    acl_entry_t mask;
    acl_permset_t set;
    if (TRY(find_entry(acl, ACL_MASK, 0, &mask)) == 0)
        return 0;
    if (acl_get_permset(mask, &set) < 0)
        return -errno;
    unsigned missing = 0;
    for (const acl_perm_t permission : permissions)
        missing |= acl_get_perm(set, permission) > 0 ? 0 : permission & wanted;
    TRY(visit_entries(acl, [&](acl_entry_t entry, acl_tag_t tag) {
        if (entry == user || !(has_id(tag) || tag == ACL_GROUP_OBJ))
            return 0;
        return TRY(change_permissions(entry, 0, missing)), 0;
    }));
    return change_permissions(mask, missing, 0);
}

int fd_add_uid_acl_permission(int fd, uid_t uid, unsigned mask) {
    OwnedAcl acl(acl_get_fd(fd));
    if (!acl)
        return -errno;
    acl_entry_t entry;
    TRY(find_or_add_user(InOut(acl), uid, &entry));
    TRY(change_permissions(entry, mask, 0));
    TRY(widen_mask(acl.get(), entry, mask));
    TRY(calc_acl_mask_if_needed(InOut(acl)));
    return acl_set_fd(fd, acl.get()) < 0 ? -errno : 0;
}

// ---- Lists of files and in texts ----

int acl_search_groups(const char *path, char ***ret_groups) {
    check(path);
    const OwnedAcl acl(acl_get_file(path, ACL_TYPE_DEFAULT));
    if (!acl)
        return -errno;
    OwnedStrings names;
    bool is_member = false;
    TRY(visit_entries(acl.get(), [&](acl_entry_t entry, acl_tag_t tag) {
        if (tag != ACL_GROUP)
            return 0;
        gid_t gid;
        TRY(get_id(entry, &gid));
        is_member = is_member || TRY(in_gid(gid)) > 0;
        if (!ret_groups)
            return int{is_member};
        return strv_take(InOut(names), OwnedString(gid_to_name(gid)));
    }));
    if (ret_groups)
        *ret_groups = names.release();
    return is_member;
}

// Sorts one entry of a text into the three lists.
static int parse_entry(const char *text, OwnedStrings &access, OwnedStrings &exec, OwnedStrings &defaults) {
    OwnedStrings fields;
    const size_t n = static_cast<size_t>(TRY(
        strv_split_full(Out(fields), text, ":", EXTRACT_DONT_COALESCE_SEPARATORS | EXTRACT_RETAIN_ESCAPE)));
    if (n < 3 || n > 4)
        return -EINVAL;
    bool has_exec = false;
    for (char *c = fields[n - 1]; *c; c++)
        if (*c == 'X') {
            *c = 'x';
            has_exec = true;
        }
    if (n == 4 && !streq_any(fields[0], "default", "d"))
        return -EINVAL;
    OwnedStrings &list = n == 4 ? defaults : has_exec ? exec : access;
    return strv_take(InOut(list), strv_join(fields.get() + (n - 3), ":"));
}

static int read_list(const OwnedStrings &entries, bool want_mask, OwnedAcl &ret) {
    if (strv_is_empty(entries.get()))
        return 0;
    ret.reset(acl_from_text(TRY_NEW(strv_join(entries.get(), ",")).get()));
    if (!ret)
        return -errno;
    return want_mask ? calc_acl_mask_if_needed(InOut(ret)) : 0;
}

int parse_acl(const char *text, acl_t *ret_acl_access, acl_t *ret_acl_access_exec, acl_t *ret_acl_default,
              bool want_mask) {
    check(text);
    check(ret_acl_access);
    check(ret_acl_access_exec);
    check(ret_acl_default);
    OwnedStrings entries, access, exec, defaults;
    TRY(strv_split_full(Out(entries), text, ",", EXTRACT_RETAIN_ESCAPE));
    for (const char *entry : each_string(entries.get()))
        TRY(parse_entry(entry, access, exec, defaults));

    OwnedAcl access_acl, exec_acl, default_acl;
    TRY(read_list(access, want_mask, access_acl));
    TRY(read_list(exec, false, exec_acl)); // it isn't complete without the file's own list
    TRY(read_list(defaults, want_mask, default_acl));
    *ret_acl_access = access_acl.release();
    *ret_acl_access_exec = exec_acl.release();
    *ret_acl_default = default_acl.release();
    return 0;
}

int acls_for_file(const char *path, acl_type_t type, acl_t added, acl_t *ret) {
    check(path);
    OwnedAcl merged(acl_get_file(path, type));
    if (!merged)
        return -errno;
    TRY(visit_entries(added, [&](acl_entry_t entry, acl_tag_t tag) {
        id_t id = 0;
        if (has_id(tag))
            TRY(get_id(entry, &id));
        acl_entry_t place;
        if (TRY(find_entry(merged.get(), tag, id, &place)) == 0 &&
            acl_create_entry(InOut(merged), &place) < 0)
            return -errno;
        return acl_copy_entry(place, entry) < 0 ? -errno : 0;
    }));
    if (ret)
        *ret = merged.release();
    return 0;
}

// ---- Device nodes ----

int devnode_acl(const char *path, bool flush, bool del, uid_t old_uid, bool add, uid_t new_uid) {
    check(path);
    OwnedAcl acl(acl_get_file(path, ACL_TYPE_ACCESS));
    if (!acl)
        return -errno;
    int changed = 0;
    if (flush || (del && old_uid != 0))
        TRY(visit_entries(acl.get(), [&](acl_entry_t entry, acl_tag_t tag) {
            if (tag != ACL_USER)
                return 0;
            uid_t uid;
            TRY(get_id(entry, &uid));
            if (!flush && uid != old_uid)
                return 0;
            changed = 1;
            return acl_delete_entry(acl.get(), entry) < 0 ? -errno : 0;
        }));
    if (add && new_uid != 0) {
        acl_entry_t entry;
        TRY(find_or_add_user(InOut(acl), new_uid, &entry));
        changed |= TRY(change_permissions(entry, ACL_READ | ACL_WRITE, 0));
    }
    if (!changed)
        return 0;
    if (acl_calc_mask(InOut(acl)) < 0 || acl_set_file(path, ACL_TYPE_ACCESS, acl.get()) < 0)
        return -errno;
    return 0;
}

static constexpr char static_nodes[] = "/run/vorn/static_node-tags/uaccess";

static const char *seat_or_default(const char *seat) { return is_empty(seat) ? "seat0" : seat; }

static int collect_devices(const char *seat, Set **nodes) {
    OwnedDeviceEnumerator devices;
    TRY(cv_device_enumerator_new(Out(devices)));
    TRY(cv_device_enumerator_add_match_tag(devices.get(), "uaccess"));
    TRY(device_enumerator_scan_devices(devices.get()));
    for (cv_device *device = cv_device_enumerator_get_device_first(devices.get()); device;
         device = cv_device_enumerator_get_device_next(devices.get())) {
        if (cv_device_has_current_tag(device, "uaccess") <= 0) // it may have had it before
            continue;
        const char *own_seat = nullptr, *node;
        (void) cv_device_get_property_value(device, "ID_SEAT", &own_seat);
        if (!streq(seat_or_default(own_seat), seat) || cv_device_get_devname(device, &node) < 0)
            continue;
        log_device_debug(device, "Found vorn node %s for seat %s", node, seat);
        TRY(set_put_strdup(nodes, node));
    }
    return 0;
}

// Nodes of drivers that are loaded when somebody opens them: no device tells of those.
static int collect_static_nodes(const char *seat, Set **nodes) {
    const OwnedDirectory directory(opendir(static_nodes));
    if (!directory)
        return 0;
    for (;;) {
        errno = 0;
        const struct dirent *entry = readdir_no_dot(directory.get());
        if (!entry)
            return -errno;
        if (hidden_or_backup_file(entry->d_name))
            continue;
        OwnedString node;
        const int r = readlinkat_malloc(dirfd(directory.get()), entry->d_name, Out(node));
        if (r == -ENOMEM)
            return r;
        if (r < 0) {
            if (r != -ENOENT)
                log_debug_errno(r, "Unable to read symlink '%s/%s', ignoring: %m", static_nodes,
                                entry->d_name);
            continue;
        }
        log_debug("Found static node %s for seat %s", node.get(), seat);
        TRY(set_put_strdup(nodes, node.get()));
    }
}

int devnode_acl_all(const char *seat, bool flush, bool del, uid_t old_uid, bool add, uid_t new_uid) {
    seat = seat_or_default(seat);
    OwnedSet nodes;
    TRY(collect_devices(seat, InOut(nodes)));
    TRY(collect_static_nodes(seat, InOut(nodes)));
    int result = 0;
    for (const char *node : values<char>(nodes.get())) {
        log_debug("Changing ACLs at %s for seat %s (uid %u%s%u%s%s)", node, seat, old_uid,
                  special_glyph(GLYPH_RIGHT), new_uid, del ? " del" : "", add ? " add" : "");
        const int r = devnode_acl(node, flush, del, old_uid, add, new_uid);
        if (r == -ENOENT)
            log_debug_errno(r, "Device %s disappeared while setting ACLs", node);
        else if (r < 0 && result == 0)
            result = r;
    }
    return result;
}
