/*
 * Works out which mounts of a unit's file system are read-only, noexec or nosuid, and remounts
 * them so. Each entry first gets answers for writing and executing from its mode; entries for one
 * place are then joined, the stricter setting winning over a plain permission. After mounting,
 * apply_answers goes through the mount table, gathers for each mount the entries it lies in,
 * closest first, and derives the flags from them. This relies on the list having outer places
 * before inner ones and equal places side by side.
 */
#include "core/sandbox/mount-access.h"

#include "basic/text/paths.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/mounts/mount-attributes.h"
#include "shared/mounts/mount-table.h"

#include <algorithm>
#include <span>
#include <sys/mount.h>

// The answers are merged by maximum at the end, so calling this can only raise what an entry
// already has, never lower it.
void add_answers_of_mode(MountEntry *m) {
    check(m);
    Answer write = Answer::NotAsked, execute = Answer::NotAsked;
    switch (m->mode) {
    case MOUNT_INACCESSIBLE:
        write = execute = Answer::No;
        break;
    case MOUNT_PRIVATE_TMP_READ_ONLY:
        write = Answer::No;
        break;
    case MOUNT_PRIVATE_SYSFS:
    case MOUNT_BIND_SYSFS:
    case MOUNT_PROCFS:
        execute = Answer::Protected;
        break;
    case MOUNT_READ_ONLY:
        write = Answer::Protected;
        break;
    case MOUNT_READ_WRITE:
        write = Answer::Yes;
        break;
    case MOUNT_READ_WRITE_IMPLICIT:
        write = Answer::LeftOpen;
        break;
    case MOUNT_NOEXEC:
        execute = Answer::No;
        break;
    case MOUNT_EXEC:
        execute = Answer::Yes;
        break;
    case MOUNT_PRIVATE_DEV:
    case MOUNT_BIND_DEV:
        break; // as the host's
    case MOUNT_TMPFS:
    case MOUNT_EMPTY_DIR:
        // This answer goes for mounts further down too. A read-only tmpfs still becomes read-only
        // at its own place, through flags_for.
        write = Answer::AsItComes; // what is mounted below has a reason of its own
        break;
    default:
        // Other modes follow the entry's own read-only setting.
        write = m->read_only ? Answer::No : Answer::AsItComes;
    }
    m->write = std::max(m->write, write);
    m->execute = std::max(m->execute, execute);
}

// Puts the joined answers into m alone; the other entry stays as it was.
void join_answers(MountEntry *m, const MountEntry *other_of_place, const char *root) {
    check(m && other_of_place && root);
    const Answer write = std::max(m->write, other_of_place->write);
    // Protected ranks above Yes, so the permission is lost, and the user is told. This holds in
    // whichever order the two come.
    if (write == Answer::Protected && std::min(m->write, other_of_place->write) == Answer::Yes) {
        OwnedString place;
        mount_entry_path_debug_string(root, m, Out(place));
        log_warning("ReadWritePaths=%s has no effect, as another setting protects all of it.",
                    or_empty(place.get()));
    }
    m->write = write;
    m->execute = std::max(m->execute, other_of_place->execute);
}

// The entries that a place lies in, the closest one first.
using Surroundings = std::span<const MountEntry *const>;

// The closest entry with an opinion decides. LeftOpen only cancels a Protected further out: with
// LeftOpen on /a/b and Protected on /a, a mount in /a/b stays writable, but with No on /a it
// doesn't. Without any opinion it may be written.
static bool may_write(Surroundings around) {
    bool is_left_open = false;
    for (const MountEntry *m : around)
        if (m->write == Answer::LeftOpen)
            is_left_open = true;
        else if (m->write != Answer::NotAsked && !(m->write == Answer::Protected && is_left_open))
            return m->write == Answer::AsItComes || m->write == Answer::Yes;
    return true;
}

// What was mounted for the unit has the right flags, which only a "no" around it changes.
static Answer may_execute(Surroundings around) {
    bool is_new = false;
    for (const MountEntry *m : around) {
        // Tested before the entry's own mount is counted, so only mounts closer to the place make
        // a Yes needless. NotAsked means that the flag stays as it is.
        if (m->execute != Answer::NotAsked)
            return m->execute == Answer::Yes && is_new ? Answer::NotAsked : m->execute;
        is_new |= mount_entry_mounts(m);
    }
    return Answer::NotAsked;
}

static bool may_gain_rights(Surroundings around) {
    // The closest entry that mounts something decides; without one, nothing forbids it.
    const auto mount = std::find_if(around.begin(), around.end(), mount_entry_mounts);
    return mount == around.end() || !(*mount)->nosuid;
}

namespace {
// The mask names the flags to change and wanted their new values. A flag in the mask alone is
// cleared, as MS_NOEXEC is for an execute answer of Yes; one in neither is left alone.
struct Flags {
    unsigned long wanted = 0, mask = 0;
    void set(unsigned long flag, bool is_wanted = true) {
        wanted |= is_wanted ? flag : 0;
        mask |= flag;
    }
};
} // namespace

static Flags flags_for(const char *path, Surroundings around, bool nosuid) {
    // Holds for the very place of the entry and not for mounts below it, which get their answer
    // from may_write.
    const auto is_read_only_itself = [path](const MountEntry *m) {
        return (m->read_only || m->mode == MOUNT_PRIVATE_DEV) && path_equal(path, mount_entry_path(m));
    };
    Flags flags;
    // MS_RDONLY and MS_NOSUID are only ever added. A Yes for writing doesn't lift a read-only flag
    // that is there already.
    if (std::any_of(around.begin(), around.end(), is_read_only_itself) || !may_write(around))
        flags.set(MS_RDONLY);
    if (const Answer answer = may_execute(around); answer != Answer::NotAsked)
        flags.set(MS_NOEXEC, answer != Answer::Yes);
    if (nosuid || !may_gain_rights(around))
        flags.set(MS_NOSUID);
    return flags;
}

// Links may have led several entries to one place after they were mounted. The last one speaks for all.
static void join_answers_behind_links(MountList *ml, const char *root) {
    const MountEntry *previous = nullptr;
    for (MountEntry &m : *ml) {
        if (m.state != MOUNT_APPLIED)
            continue;
        // Each entry joins the one before, so the last of several carries the answers of all.
        // apply_answers walks from the end and thus meets that one first.
        if (previous && path_equal(mount_entry_path(&m), mount_entry_path(previous)))
            join_answers(&m, previous, root);
        previous = &m;
    }
}

int apply_answers(MountList *ml, const char *root, bool nosuid, FILE *proc_self_mountinfo,
                  const MountEntry **ret_failed) {
    check(ml && root && proc_self_mountinfo && ret_failed);
    join_answers_behind_links(ml, root);
    const OwnedBlock<const MountEntry *> around(TRY_NEW(allocate_zeroed<const MountEntry *>(ml->n_mounts)));
    return for_each_mount(proc_self_mountinfo, LOG_DEBUG, [&](libmnt_fs *fs) {
        const char *path = mnt_fs_get_target(fs);
        // Mounts outside the root belong to others and are left alone.
        if (!path || !path_startswith(path, root))
            return 0;
        // Counts the entries around this mount; the block is reused for each one and has room for
        // the whole list.
        size_t n = 0;
        for (const MountEntry *m = ml->end(); m-- != ml->begin();)
            if (m->state == MOUNT_APPLIED && path_startswith(path, mount_entry_path(m)))
                around[n++] = m;
        if (n == 0)
            return 0;
        const Flags flags = flags_for(path, {around.get(), n}, nosuid);
        const int r = remount_listed(fs, flags.wanted, flags.mask);
        // Nobody asked for the others by name, and the unit may not even reach them.
        if (r >= 0 || !path_equal(path, mount_entry_path(around[0])))
            return 0;
        *ret_failed = around[0];
        // Only a failure at the entry's own place counts. The entry reported belongs to the list,
        // so it must not outlive it.
        return log_debug_errno(r, "Failed to re-mount '%s': %m", path);
    });
}
