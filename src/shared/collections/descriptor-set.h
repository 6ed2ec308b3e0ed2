#pragma once
// A set of file descriptors that owns them: freeing it closes them. It carries descriptors from one program
// to the next.
#include "basic/collections/hash-table.h"
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <stddef.h>

struct FDSet;

CV_API_BEGIN
FDSet *fdset_new(void);
int fdset_new_array(FDSet **ret, const int *fds, size_t n);
// All open descriptors above 2. Close-on-exec: negative for all, 0 for those without it, 1 for those with it.
int fdset_new_fill(int filter_cloexec, FDSet **ret);
int fdset_new_listen_fds(FDSet **ret, bool unset_environment);

int fdset_put(FDSet *set, int fd);     // takes it over on success
int fdset_consume(FDSet *set, int fd); // in any case
int fdset_put_dup(FDSet *set, int fd); // the duplicate's number
bool fdset_contains(const FDSet *set, int fd);
int fdset_remove(FDSet *set, int fd); // gives it back to the caller
int fdset_steal_first(FDSet *set);
int fdset_iterate(const FDSet *set, Iterator *at);

int fdset_cloexec(FDSet *set, bool on);
unsigned fdset_size(const FDSet *set);
bool fdset_isempty(const FDSet *set);
int fdset_to_array(const FDSet *set, int **ret);
int fdset_close_others(const FDSet *set); // everything that the process has open besides
void fdset_close(FDSet *set);
FDSet *fdset_free(FDSet *set);
void fdset_shallow_freep(FDSet **set); // leaves the descriptors open
CV_API_END

using OwnedFDSet = Owned<FDSet, fdset_free>;

// for (int fd : each_descriptor(set))
struct DescriptorRange {
    struct End {};
    struct Position {
        const FDSet *set;
        Iterator at = ITERATOR_START;
        int fd = fdset_iterate(set, &at);
        int operator*() const { return fd; }
        Position &operator++() { return fd = fdset_iterate(set, &at), *this; }
        bool operator!=(End) const { return fd >= 0; }
    };
    const FDSet *set;
    Position begin() const { return {set}; }
    End end() const { return {}; }
};
inline DescriptorRange each_descriptor(const FDSet *set) { return {set}; }
