/*
 * Attaches BPF programs that others pinned in the BPF file system to a unit's control group, and
 * finds out whether cgroup programs can be used here at all. An install first gathers the
 * configured programs in a set, then exchanges that set for the one kept in the unit, so that a
 * program found in both stays attached throughout. An error doesn't stop the work: the remaining
 * programs still get their turn, and the first error is returned at the end.
 */
#include "core/control-groups/foreign-programs.h"

#include "basic/cgroup/layout.h"
#include "basic/files/file-kinds.h"
#include "basic/system/system-facts.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/manager/manager.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <fcntl.h>
#include <linux/magic.h>

// The kernel attaches a program only once to a group for one purpose, whoever opened it.
static BPFProgram *find_same(const Set *programs, const BPFProgram *program) {
    uint32_t id, other_id;
    // Each opening of a pinned program gives another descriptor, so the kernel's ids are compared
    // instead. A program whose id can't be read counts as new.
    if (bpf_program_get_id_by_fd(program->kernel_fd, &id) < 0)
        return nullptr;
    for (BPFProgram *other : values<BPFProgram>(programs))
        if (other->attached_type == program->attached_type &&
            bpf_program_get_id_by_fd(other->kernel_fd, &other_id) >= 0 && other_id == id)
            return other;
    return nullptr;
}

int add_pinned_program(Set **loaded, int attach_type, OwnedBPFProgram program) {
    // The type has to be set first, because find_same compares it. A duplicate is freed together
    // with the parameter on return.
    program->attached_type = attach_type;
    if (find_same(*loaded, program.get()))
        return 0;
    TRY(set_ensure_consume(loaded, &bpf_program_hash_ops, program.release()));
    return 1;
}

int replace_pinned_programs(const char *group, Set **loaded, Set **installed, bool some_missing) {
    // This is the most that the new set can have to hold, when no program is in both sets.
    const unsigned n = set_size(*loaded) + set_size(*installed);
    if (n == 0)
        return 0;
    OwnedSet next(TRY_NEW(set_new(&bpf_program_hash_ops)));
    TRY(hashmap_reserve(next.get(), n)); // nothing gets lost on the way

    int result = 0;
    // With A and B installed and B and C loaded, the installed object of B is taken over and its
    // new copy freed, C is attached, and A remains in the installed set.
    while (OwnedBPFProgram program{set_steal_first<BPFProgram>(*loaded)}) {
        if (BPFProgram *same = find_same(*installed, program.get()))
            program.reset(set_remove<BPFProgram>(*installed, same));
        else if (const int r = bpf_program_cgroup_attach(program.get(), program->attached_type, group,
                                                         BPF_F_ALLOW_MULTI);
                 r < 0) {
            result = result < 0 ? result : r;
            continue;
        }
        (void) set_put(next.get(), program.release());
    }
    if (result < 0 || some_missing)
        (void) hashmap_move(next.get(), *installed);
    // What was neither taken over nor moved is given up only here, after the new programs are
    // attached.
    set_free(*installed);
    *installed = next.release();
    return result;
}

// 1: loaded, 0: it isn't there.
static int load(Unit *u, int attach_type, const char *path, Set **loaded) {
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
    r = add_pinned_program(loaded, attach_type, static_cast<OwnedBPFProgram &&>(program));
    if (r < 0)
        return log_unit_error_errno(u, r, "bpf-foreign: Failed to put foreign BPF program into map: %m");
    // A duplicate still counts as loaded. With 0 the caller would keep the old programs as if one
    // were missing.
    if (r == 0)
        log_unit_warning_errno(u, EEXIST, "bpf-foreign: Foreign BPF program already exists, ignoring: %m");
    return 1;
}

int bpf_foreign_install(Unit *u) {
    check(u);
    const CGroupContext *c = unit_get_cgroup_context(u);
    // With nothing configured but something installed the work goes on, and the empty set then
    // displaces the old programs.
    if (!c || (!c->bpf_foreign_programs && set_isempty(u->programs.bpf_foreign_installed)))
        return 0;
    OwnedString group;
    int r = cg_get_path(MANAGER_HIERARCHY, u->cgroup_path, nullptr, Out(group));
    if (r < 0)
        return log_unit_error_errno(u, r, "bpf-foreign: Failed to get cgroup path: %m");

    OwnedSet loaded;
    int result = 0;
    bool some_missing = false;
    for (const CGroupBPFForeignProgram *p :
         each_in_list<&CGroupBPFForeignProgram::programs>(c->bpf_foreign_programs)) {
        r = load(u, p->attach_type, p->bpffs_path, InOut(loaded));
        // A program that failed to load counts like a missing one: either keeps the old programs
        // in place.
        some_missing |= r <= 0;
        result = result < 0 ? result : r < 0 ? r : 0;
    }
    r = replace_pinned_programs(group.get(), InOut(loaded), &u->programs.bpf_foreign_installed, some_missing);
    if (r < 0)
        log_unit_error_errno(u, r, "bpf-foreign: Attaching foreign BPF program to cgroup %s failed: %m",
                             group.get());
    return result < 0 ? result : r;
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
    // The answer is kept for the life of the process, a negative one too, so the probe and its
    // messages come once.
    if (supported < 0)
        supported = probe_cgroup_programs();
    return supported;
}
