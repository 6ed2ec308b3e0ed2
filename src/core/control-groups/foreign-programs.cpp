#include "core/control-groups/foreign-programs.h"

#include "basic/cgroup/layout.h"
#include "basic/files/file-kinds.h"
#include "basic/system/system-facts.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/manager/manager.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/confinement/bpf-programs.h"

#include <fcntl.h>
#include <linux/magic.h>

struct ForeignKey {
    uint32_t prog_id, attach_type;
};
static void foreign_key_hash(const ForeignKey *key, SiphashState *state) {
    siphash24_compress(&key->prog_id, sizeof key->prog_id, state);
    siphash24_compress(&key->attach_type, sizeof key->attach_type, state);
}
static int foreign_key_compare(const ForeignKey *a, const ForeignKey *b) {
    return a->prog_id != b->prog_id ? (a->prog_id < b->prog_id ? -1 : 1)
                                    : (a->attach_type > b->attach_type) - (a->attach_type < b->attach_type);
}
static constexpr hash_ops foreign_by_key_hash_ops =
    typed_hash_ops<foreign_key_hash, foreign_key_compare, free, bpf_program_free>;

// Opens one pinned program and remembers it with the unit.
static int prepare(Unit *u, int attach_type, const char *path) {
    int r = is_fs_type_at(AT_FDCWD, path, BPF_FS_MAGIC);
    if (r == -ENOENT) {
        log_unit_warning(u, "bpf-foreign: foreign program %s does not exist, skipping.", path);
        return 0;
    }
    if (r < 0)
        return log_unit_error_errno(u, r, "bpf-foreign: Failed to determine filesystem type of %s: %m", path);
    if (r == 0)
        return log_unit_error_errno(u, EINVAL, "bpf-foreign: Path in BPF filesystem is expected.");

    OwnedBPFProgram program;
    r = bpf_program_new_from_bpffs_path(path, Out(program));
    if (r < 0)
        return log_unit_error_errno(u, r, "bpf-foreign: Failed to create foreign BPF program: %m");
    uint32_t id;
    r = bpf_program_get_id_by_fd(program->kernel_fd, &id);
    if (r < 0)
        return log_unit_error_errno(u, r, "bpf-foreign: Failed to get BPF program id from fd: %m");
    OwnedBlock<ForeignKey> key(make_object(ForeignKey{id, static_cast<uint32_t>(attach_type)}));
    if (!key)
        return log_unit_error_errno(
            u, ENOMEM, "bpf-foreign: Failed to create foreign BPF program key from path '%s': %m", path);
    r = hashmap_ensure_put(&u->bpf_foreign_by_key, &foreign_by_key_hash_ops, key.get(), program.get());
    if (r == -EEXIST) {
        log_unit_warning_errno(u, r, "bpf-foreign: Foreign BPF program already exists, ignoring: %m");
        return 0;
    }
    if (r < 0)
        return log_unit_error_errno(u, r, "bpf-foreign: Failed to put foreign BPF program into map: %m");
    (void) key.release();
    (void) program.release();
    return 0;
}

int bpf_foreign_install(Unit *u) {
    check(u);
    const CGroupContext *c = unit_get_cgroup_context(u);
    if (!c)
        return 0;
    OwnedString group;
    int result = cg_get_path(MANAGER_HIERARCHY, u->cgroup_path, nullptr, Out(group));
    if (result < 0)
        return log_unit_error_errno(u, result, "bpf-foreign: Failed to get cgroup path: %m");

    result = 0;
    const auto note = [&](int r) { result = result < 0 ? result : r < 0 ? r : 0; };
    for (const CGroupBPFForeignProgram *p :
         each_in_list<&CGroupBPFForeignProgram::programs>(c->bpf_foreign_programs))
        note(prepare(u, p->attach_type, p->bpffs_path));
    for (const auto &[key, program] : entries<ForeignKey, BPFProgram>(u->bpf_foreign_by_key)) {
        const int r = bpf_program_cgroup_attach(program, static_cast<int>(key->attach_type), group.get(),
                                                BPF_F_ALLOW_MULTI);
        if (r < 0)
            log_unit_error_errno(u, r, "bpf-foreign: Attaching foreign BPF program to cgroup %s failed: %m",
                                 group.get());
        note(r);
    }
    return result;
}

static bool probe_cgroup_programs() {
    int r = cg_unified_controller(MANAGER_HIERARCHY);
    if (r < 0) {
        log_warning_errno(r, "Can't determine whether the unified hierarchy is used: %m");
        return false;
    }
    if (r == 0) {
        log_info_errno(EOPNOTSUPP,
                       "Not running with unified cgroup hierarchy, disabling cgroup BPF features.");
        return false;
    }
    r = dlopen_bpf();
    if (r < 0)
        log_full_errno(in_initrd() ? LOG_DEBUG : LOG_INFO, r,
                       "Failed to open libbpf, cgroup BPF features disabled: %m");
    return r >= 0;
}

bool cgroup_bpf_supported() {
    static int supported = -1;
    if (supported < 0)
        supported = probe_cgroup_programs();
    return supported;
}
