/*
 * Restricts which filesystems the processes of a control group may access, through a BPF program
 * on a security module hook. The rules lie in a map of maps: the outer one, held by the Manager's
 * object, leads from a group id to an inner map with the mode and the filesystem magics.
 * lsm_bpf_setup must load and attach the program before lsm_bpf_restrict_filesystems can fill in
 * groups, and lsm_bpf_cleanup takes them out again. When the manager's state is handed on, the
 * outer map travels as a descriptor and its entries are copied into the new one.
 */
#include "basic/files/filesystem-names.h"
#include "basic/io/descriptor.h"
#include "core/control-groups/carried-programs.h"
#include "core/control-groups/foreign-programs.h"
#include "core/control-groups/socket-programs.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/labels/security-modules.h"
#include "shared/state/state-lines.h"

extern "C" const char filesystem_restriction_file[], filesystem_restriction_file_end[];

struct restrict_fs_bpf : CarriedObject {
    // The outer map. Its key is the 64-bit id of a group, its value that group's rules map.
    bpf_map *cgroup_hash;
    bpf_program *restrict_filesystems;
    bpf_link *restrict_filesystems_link;
};
static void restrict_fs_bpf__destroy(restrict_fs_bpf *o) { close_carried_object(o); }
using OwnedObject = Owned<restrict_fs_bpf, restrict_fs_bpf__destroy>;

// The 128 places of a rules map include the one for the mode, which leaves 127 for magics.
constexpr uint32_t MAX_GROUPS = 2048, MAX_FILESYSTEMS = 128;

// The rules of one group.
static int new_rules_map() {
    return bpf_map_new("", BPF_MAP_TYPE_HASH, sizeof(uint32_t), sizeof(uint32_t), MAX_FILESYSTEMS, 0);
}

static int prepare_restrict_fs_bpf(restrict_fs_bpf **ret) {
    OwnedObject o(TRY_NEW(allocate_zeroed<restrict_fs_bpf>()));
    int r = open_carried_object(
        o.get(), "restrict_fs_bpf", filesystem_restriction_file, filesystem_restriction_file_end,
        {{"cgroup_hash", &o->cgroup_hash, nullptr}},
        {{"restrict_filesystems", &o->restrict_filesystems, &o->restrict_filesystems_link}});
    if (r < 0)
        return log_error_errno(r, "bpf-lsm: Failed to open BPF object: %m");
    // Size and inner form must be set before the object is loaded, since loading creates the maps
    // in the kernel.
    r = sym_bpf_map__set_max_entries(o->cgroup_hash, MAX_GROUPS);
    if (r < 0)
        return log_error_errno(r, "bpf-lsm: Failed to resize BPF map '%s': %m",
                               sym_bpf_map__name(o->cgroup_hash));
    const OwnedFd form(new_rules_map()); // only the form counts
    if (!form)
        return log_error_errno(form.get(), "bpf-lsm: Failed to create BPF map: %m");
    r = sym_bpf_map__set_inner_map_fd(o->cgroup_hash, form.get());
    if (r < 0)
        return log_error_errno(r, "bpf-lsm: Failed to set inner map fd: %m");
    r = sym_bpf_object__load_skeleton(o->skeleton);
    if (r < 0)
        return log_error_errno(r, "bpf-lsm: Failed to load BPF object: %m");
    *ret = o.release();
    return 0;
}

static int attach(restrict_fs_bpf *o) {
    OwnedLink link(sym_bpf_program__attach_lsm(o->restrict_filesystems));
    TRY(static_cast<int>(sym_libbpf_get_error(link.get())));
    o->restrict_filesystems_link = link.release();
    return 0;
}

static bool probe() {
    if (!cgroup_bpf_supported())
        return false;
    const int r = lsm_supported("bpf");
    if (r < 0) {
        log_warning_errno(r, "bpf-lsm: Can't determine whether the BPF LSM module is used: %m");
        return false;
    }
    if (r == 0) {
        log_info_errno(EOPNOTSUPP, "bpf-lsm: BPF LSM hook not enabled in the kernel, BPF LSM not supported");
        return false;
    }
    // A trial run: the program is really loaded and attached, and closing the object on return
    // removes it again.
    OwnedObject o;
    if (prepare_restrict_fs_bpf(Out(o)) < 0)
        return false;
    if (attach(o.get()) < 0) {
        log_warning_errno(EOPNOTSUPP, "bpf-lsm: Failed to link program; assuming BPF LSM is not available");
        return false;
    }
    return true;
}

// Probes at most once. With initialize false it only reports what is known so far, and that is
// false as long as nobody has probed.
bool lsm_bpf_supported(bool initialize) {
    static int supported = -1;
    if (supported < 0 && initialize)
        supported = probe();
    return supported > 0;
}

int lsm_bpf_setup(Manager *m) {
    check(m);
    OwnedObject o;
    TRY(prepare_restrict_fs_bpf(Out(o)));
    const int r = attach(o.get());
    if (r < 0)
        return log_error_errno(r, "bpf-lsm: Failed to link '%s' LSM BPF program: %m",
                               sym_bpf_program__name(o->restrict_filesystems));
    log_info("bpf-lsm: LSM BPF program attached");
    m->restrict_fs = o.release();
    return 0;
}

void lsm_bpf_destroy(restrict_fs_bpf *object) { restrict_fs_bpf__destroy(object); }

static int add_rules(int rules_fd, const char *filesystem) {
    const statfs_f_type_t *magic;
    // An unknown name is skipped with success, so one bad entry does not cost the group its other
    // rules.
    if (fs_type_from_string(filesystem, &magic) < 0) {
        log_warning("bpf-lsm: Invalid filesystem name '%s', ignoring.", filesystem);
        return 0;
    }
    log_debug("bpf-lsm: Restricting filesystem access to '%s'", filesystem);
    // One name may stand for several magics. A zero ends the list early, so no magic can take key
    // 0, where the mode is kept.
    for (size_t i = 0; i < FILESYSTEM_MAGIC_MAX && magic[i] != 0; i++) {
        const uint32_t key = static_cast<uint32_t>(magic[i]);
        uint32_t listed = 1;
        const int r = bpf_map_update_element(rules_fd, &key, &listed);
        if (r < 0)
            return log_error_errno(r, "bpf-lsm: Failed to update BPF map: %m");
    }
    return 0;
}

int lsm_bpf_restrict_filesystems(const Set *filesystems, uint64_t cgroup_id, int outer_map_fd,
                                 bool allow_list) {
    const OwnedFd rules(new_rules_map());
    if (!rules)
        return log_error_errno(rules.get(), "bpf-lsm: Failed to create inner BPF map: %m");
    // Key 0 says how to read the rest: 1 for a list of allowed filesystems, 0 for denied ones. An
    // allow list with only ext4 becomes the entries 0 = 1 and 0xEF53 = 1.
    const uint32_t mode_key = 0;
    uint32_t mode = allow_list;
    int r = bpf_map_update_element(rules.get(), &mode_key, &mode);
    if (r < 0)
        return log_error_errno(r, "bpf-lsm: Error initializing map: %m");
    for (const char *filesystem : values<char>(filesystems))
        TRY(add_rules(rules.get(), filesystem));

    // Only complete rules come into force: other processes of the group are running.
    uint32_t rules_fd = static_cast<uint32_t>(rules.get());
    // This single update replaces any former rules of the group at once. The outer map then keeps
    // the inner one alive, so the descriptor may be closed on return.
    r = bpf_map_update_element(outer_map_fd, &cgroup_id, &rules_fd);
    return r < 0 ? log_error_errno(r, "bpf-lsm: Error populating BPF map: %m") : 0;
}

static int outer_map(const Manager *m) {
    return m->restrict_fs ? sym_bpf_map__fd(m->restrict_fs->cgroup_hash) : -ENOMEDIUM;
}

int lsm_bpf_map_restrict_fs_fd(Unit *unit) {
    check(unit);
    return outer_map(unit->manager);
}

int lsm_bpf_cleanup(const Unit *u) {
    check(u);
    // An id of 0 means that no group is known for the unit.
    if (!lsm_bpf_supported(false) || !u->manager->restrict_fs || u->cgroup_id == 0)
        return 0;
    const int fd = sym_bpf_map__fd(u->manager->restrict_fs->cgroup_hash);
    if (fd < 0)
        return log_unit_error_errno(u, fd, "bpf-lsm: Failed to get BPF map fd: %m");
    // A group without rules has no entry, so ENOENT is no failure. Entries that stayed behind
    // would use up the 2048 places of the outer map.
    if (sym_bpf_map_delete_elem(fd, &u->cgroup_id) < 0 && errno != ENOENT)
        return log_unit_debug_errno(u, errno, "bpf-lsm: Failed to delete cgroup entry from LSM BPF map: %m");
    return 0;
}

int lsm_bpf_serialize(const Manager *m, FILE *f, FDSet *fds) {
    const int fd = outer_map(m);
    return fd < 0 ? 0 : serialize_fd(f, fds, "restrict-fs-rules-fd", fd);
}

int lsm_bpf_copy_rules(int from_outer_map_fd, int to_outer_map_fd) {
    uint64_t group;
    const uint64_t *previous = nullptr;
    // Commands that just start may change the map meanwhile: that must not keep this going for ever.
    for (uint32_t n = 0; n < MAX_GROUPS && bpf_map_next_key(from_outer_map_fd, previous, &group) >= 0; n++) {
        // The next search starts from this key. If it has been deleted meanwhile, the kernel
        // begins again with the first one, which is why the loop is bounded.
        previous = &group;
        uint32_t value;
        // An entry that vanished since its key was read is passed over.
        if (bpf_map_lookup_element(from_outer_map_fd, &group, &value) < 0)
            continue;
        // Reading an outer map yields the id of the inner one, but writing wants a descriptor. So
        // the id is opened first, and value then carries the descriptor.
        const OwnedFd rules(bpf_map_open_by_id(value));
        if (!rules)
            return rules.get();
        value = static_cast<uint32_t>(rules.get());
        TRY(bpf_map_update_element(to_outer_map_fd, &group, &value));
    }
    return 0;
}

// Needs the new outer map, so lsm_bpf_setup has to come first; without it, or without a usable
// descriptor, nothing is copied. The former map is closed on return.
int lsm_bpf_deserialize(const Manager *m, const char *value, FDSet *fds) {
    const OwnedFd former(deserialize_fd(fds, value));
    const int fd = outer_map(m);
    if (!former || fd < 0)
        return 0;
    const int r = lsm_bpf_copy_rules(former.get(), fd);
    if (r < 0)
        log_warning_errno(r, "bpf-lsm: Failed to take over the rules of running units, ignoring: %m");
    return 0;
}

int lsm_bpf_parse_filesystem(const char *name, Set **filesystems, FilesystemParseFlags flags,
                             const char *unit, const char *filename, unsigned line) {
    check(name);
    check(filesystems);
    const bool logs = flags & FILESYSTEM_PARSE_LOG;
    if (name[0] == '@') {
        const FileSystemSetEntry *group = filesystem_set_find(name);
        if (!group) {
            log_syntax(unit, logs ? LOG_WARNING : LOG_DEBUG, filename, line, 0,
                       "bpf-lsm: Unknown filesystem group, ignoring: %s", name);
            return 0;
        }
        // Members go through the same function, so a group may contain further groups. Their
        // messages drop to debug level.
        for (const char *member : each_nulstr(group->value))
            TRY(lsm_bpf_parse_filesystem(member, filesystems, flags & ~FILESYSTEM_PARSE_LOG, unit, filename,
                                         line));
        return 0;
    }
    // "~" takes names off a list of allowed ones, and adds them to a list of denied ones.
    const bool inverts = flags & FILESYSTEM_PARSE_INVERT, allows = flags & FILESYSTEM_PARSE_ALLOW_LIST;
    // Equal flags mean that the name contradicts the list and leaves it: after "~tmpfs" has begun
    // a list of denied names, a plain "tmpfs" takes it off again. The set owns its strings, so the
    // removed one is freed here.
    if (inverts == allows) {
        free(set_remove<char>(*filesystems, name));
        return 0;
    }
    const int r = set_put_strdup(filesystems, name);
    return r >= 0 ? 0 : logs ? log_oom() : r;
}
