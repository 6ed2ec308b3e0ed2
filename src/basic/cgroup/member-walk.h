#pragma once
// What killing and moving have in common: something is done to each process of a group, and then to the
// groups below.
#include "basic/cgroup/members.h"
#include "basic/collections/hash-containers.h"
#include "basic/io/streams.h"
#include "basic/process/process-identity.h"
#include "basic/text/string-vector.h"

enum class MemberList { Processes, Threads };

int open_members(const char *controller, const char *path, MemberList list, FILE **ret);
// Like cg_read_pid(). A thread stands for its process.
int read_member(FILE *f, MemberList list, const Set *met, pid_t *ret);

// The paths of the groups right below. They are read at once, so going down a deep tree keeps nothing open.
int list_subgroups(const char *controller, const char *path, OwnedStrings *ret);
int remove_when_asked(const char *controller, const char *path, CGroupFlags flags, int result);

// Meets each process that isn't in the set once, and adds it. The list is read until it shows nobody new,
// because processes fork meanwhile. An error doesn't spare the others; the first one is the result, -ESRCH is
// none.
template <typename Meet>
int meet_members(const char *controller, const char *path, MemberList list, CGroupFlags flags, Set *met,
                 Meet meet) {
    int result = 0;
    const auto keep_first_error = [&result](int r) {
        if (r < 0 && result >= 0)
            result = r;
        return result;
    };
    for (bool any_new = true; any_new;) {
        any_new = false;
        OwnedStream members;
        int r = open_members(controller, path, list, Out(members));
        if (r < 0)
            return r == -ENOENT ? result : keep_first_error(r);
        for (;;) {
            pid_t pid;
            r = read_member(members.get(), list, met, &pid);
            if (r == 0)
                break;
            if (r < 0) {
                keep_first_error(r);
                if (r == -EIO && !ferror(members.get()))
                    continue;
                return result;
            }
            if (((flags & CGROUP_IGNORE_SELF) && pid == getpid_cached()) ||
                set_contains(met, number_pointer(pid)))
                continue;
            r = meet(pid);
            if (r != -ESRCH) // one that is gone may have left a child
                keep_first_error(r);
            r = set_put(met, number_pointer(pid));
            if (r < 0)
                return keep_first_error(r);
            any_new = true;
        }
    }
    return result;
}

// Descends into the groups below one that is done with the given result, and removes it if the flags say so.
template <typename Descend>
int meet_subgroups(const char *controller, const char *path, CGroupFlags flags, int result, Descend descend) {
    OwnedStrings subgroups;
    const int listed = list_subgroups(controller, path, &subgroups);
    for (const char *subgroup : each_string(subgroups)) {
        const int r = descend(subgroup);
        if (r != 0 && result >= 0)
            result = r;
    }
    if (listed < 0)
        return listed == -ENOENT || result < 0 ? result : listed;
    return remove_when_asked(controller, path, flags, result);
}
