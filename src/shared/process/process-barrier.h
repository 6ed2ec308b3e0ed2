#pragma once
// Lets a parent and the child that it forked wait for each other at agreed points
// and notice when the other side gives up or dies.
#include "fundamental/api.h"

#include <errno.h>
#include <stdint.h>

// Values of the count that say who gave up.
constexpr int64_t BARRIER_BOTH_ABORTED = INT64_MIN + 1;
constexpr int64_t BARRIER_PEER_ABORTED = INT64_MIN + 2;
constexpr int64_t BARRIER_SELF_ABORTED = INT64_MIN + 3;

enum BarrierRole : unsigned { BARRIER_PARENT, BARRIER_CHILD };

struct Barrier {
    int me = -EBADF;
    int other = -EBADF;
    int pipe[2] = {-EBADF, -EBADF};
    int64_t count = 0; // placed by this side less placed by the other
};

constexpr bool barrier_is_aborted(const Barrier *barrier) { return barrier->count <= BARRIER_SELF_ABORTED; }

CV_API_BEGIN
int barrier_create(Barrier *barrier);
void barrier_destroy(Barrier *barrier);
void barrier_set_role(Barrier *barrier, BarrierRole role); // once on each side, after the fork

// All of these are false once a side has given up.
bool barrier_place(Barrier *barrier);     // signals one barrier to the other side
bool barrier_wait_next(Barrier *barrier); // until the other side places one more
bool barrier_sync_next(Barrier *barrier); // the same if this side is ahead
bool barrier_sync(Barrier *barrier);      // until the other side has placed as many

bool barrier_abort(Barrier *barrier);         // true when the other side hadn't given up before
bool barrier_wait_abortion(Barrier *barrier); // true when this side hadn't
CV_API_END
