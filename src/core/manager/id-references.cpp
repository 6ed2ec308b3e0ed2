/*
 * Counts, per user and per group, the references that units hold, and has the IPC of an id cleaned
 * when the last one goes. One 32-bit number per id sits in a hashmap of the manager: the low 31
 * bits count, the top bit says that there is IPC to clean. A reload carries over just the top bit.
 * Units then take their references again, and a vacuum after that deals with the ids that nobody
 * took.
 */
#include "core/manager/id-references.h"

#include "basic/log/log.h"
#include "basic/users/user-identity.h"
#include "shared/state/state-lines.h"
#include "shared/users/ipc-removal.h"

#include <stdint.h>

// The number of units that use an id, and whether its shared memory goes with the last of them.
static constexpr uint32_t CLEAN_IPC = 1u << 31;

namespace {
// Lets the same functions serve users and groups: it picks the hashmap in the manager and the
// argument of clean_ipc_soon that gets the id, while the other argument is the invalid id.
struct IdKind {
    const char *name;
    Hashmap *Manager::*references;
    void (*clean_ipc)(uint32_t id);
};
} // namespace
static constexpr IdKind users{"UID", &Manager::uid_refs,
                              [](uint32_t id) { clean_ipc_soon(id, GID_INVALID); }},
    groups{"GID", &Manager::gid_refs, [](uint32_t id) { clean_ipc_soon(UID_INVALID, id); }};

// NULL can't be a key, so each number is one higher.
static void *key_of(uint32_t id) { return number_pointer(static_cast<uint64_t>(id) + 1); }
static uint32_t count_of(const void *value) { return pointer_number<uint32_t>(value); }

// The mark sticks: once a caller asked for cleaning, a later one that passes false doesn't take it
// back. A first reference with clean_ipc turns 0 into 0x80000001, a second one without it gives
// 0x80000002.
static int add_reference(Manager *m, const IdKind &kind, uint32_t id, bool clean_ipc) {
    check(m);
    check(uid_is_valid(id));
    if (id == 0) // root's is never cleaned
        return 0;
    Hashmap *&references = m->*kind.references;
    if (hashmap_ensure_allocated(&references, &trivial_hash_ops) < 0)
        return -ENOMEM;
    const uint32_t old = count_of(hashmap_get(references, key_of(id)));
    // One more than 0x7fffffff would carry into the mark.
    if ((old & ~CLEAN_IPC) == CLEAN_IPC - 1)
        return -EOVERFLOW;
    return hashmap_replace(references, key_of(id), number_pointer((old + 1) | (clean_ipc ? CLEAN_IPC : 0)));
}

static void drop_reference(Manager *m, const IdKind &kind, uint32_t id, bool destroy_now) {
    check(m);
    check(uid_is_valid(id));
    if (id == 0)
        return;
    Hashmap *references = m->*kind.references;
    const uint32_t old = count_of(hashmap_get(references, key_of(id)));
    // Callers may drop only what they added. With a count of zero the subtraction below would
    // borrow from the mark or wrap.
    check((old & ~CLEAN_IPC) > 0);
    const uint32_t left = old - 1;
    // From 0x80000001 there is 0x80000000 left: no users, but marked. Without destroy_now that
    // entry stays for a later vacuum, with it the entry goes and the IPC is cleaned. An unmarked 1
    // leaves 0 and is removed either way.
    if (left & ~CLEAN_IPC || (left && !destroy_now)) { // with nothing to clean there is nothing to remember
        check(hashmap_update(references, key_of(id), number_pointer(left)) >= 0);
        return;
    }
    hashmap_remove(references, key_of(id));
    if (old & CLEAN_IPC) {
        log_debug("%s %u is no longer referenced, cleaning up its IPC.", kind.name, id);
        kind.clean_ipc(id);
    }
}

// What nobody took up again after a reload.
static void vacuum(Manager *m, const IdKind &kind) {
    check(m);
    Hashmap *references = m->*kind.references;
    for (const auto &[key, value] : entries<void, void>(references)) {
        const uint32_t id = pointer_number<uint32_t>(key) - 1, n = count_of(value);
        if (n & ~CLEAN_IPC)
            continue;
        if (n & CLEAN_IPC) {
            log_debug("Found unreferenced %s %u after reload/reexec. Cleaning up.", kind.name, id);
            kind.clean_ipc(id);
        }
        hashmap_remove(references, key);
    }
}

int manager_ref_uid(Manager *m, uid_t uid, bool clean_ipc) { return add_reference(m, users, uid, clean_ipc); }
int manager_ref_gid(Manager *m, gid_t gid, bool clean_ipc) {
    return add_reference(m, groups, gid, clean_ipc);
}
void manager_unref_uid(Manager *m, uid_t uid, bool destroy_now) {
    drop_reference(m, users, uid, destroy_now);
}
void manager_unref_gid(Manager *m, gid_t gid, bool destroy_now) {
    drop_reference(m, groups, gid, destroy_now);
}
void manager_vacuum_uid_refs(Manager *m) { vacuum(m, users); }
void manager_vacuum_gid_refs(Manager *m) { vacuum(m, groups); }

void manager_serialize_uid_refs_internal(FILE *f, Hashmap *references, const char *key) {
    for (const auto &[id, value] : entries<void, void>(references))
        if (count_of(value) & CLEAN_IPC)
            (void) serialize_item_format(f, key, "%u", pointer_number<uint32_t>(id) - 1);
}

void manager_deserialize_uid_refs_one_internal(Hashmap **references, const char *value) {
    uid_t id;
    // Root is refused here too: add_reference doesn't count it, so the vacuum would find its entry
    // unused and clean its IPC.
    if (parse_uid(value, &id) < 0 || id == 0) {
        log_debug("Unable to parse UID/GID reference serialization: %s", value);
        return;
    }
    if (hashmap_ensure_allocated(references, &trivial_hash_ops) < 0) {
        (void) log_oom();
        return;
    }
    // A count that is already there is kept and just the mark is added.
    const uint32_t old = count_of(hashmap_get(*references, key_of(id)));
    const int r = hashmap_replace(*references, key_of(id), number_pointer(old | CLEAN_IPC));
    if (r < 0)
        log_debug_errno(r, "Failed to add UID/GID reference entry: %m");
}
