#pragma once
// A queue that gives out its smallest item first, and searching in sorted arrays.
// An owner can keep the place of its item: the queue writes it to the given index, so that the item is found
// at once.
#include "basic/collections/key-hashing.h"
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <stddef.h>
#include <stdint.h>

constexpr unsigned PRIOQ_IDX_NULL = UINT32_MAX; // what owners store while their item isn't queued

struct PrioqItem {
    void *data;
    unsigned *idx; // may be NULL
};

struct Prioq {
    int (*compare)(const void *a, const void *b); // negative: a comes out before b
    unsigned n_items;
    unsigned capacity;
    PrioqItem *items; // a heap with its top at 0
};

CV_API_BEGIN
Prioq *prioq_new(int (*compare)(const void *a, const void *b));
Prioq *prioq_free(Prioq *queue);
int prioq_ensure_allocated(Prioq **queue, int (*compare)(const void *a, const void *b));

int prioq_put(Prioq *queue, void *data, unsigned *idx);
int prioq_ensure_put(Prioq **queue, int (*compare)(const void *a, const void *b), void *data, unsigned *idx);
void *prioq_pop(Prioq *queue);
int prioq_remove(Prioq *queue, const void *data, unsigned *idx);     // 1: it was queued
void prioq_reshuffle(Prioq *queue, const void *data, unsigned *idx); // after the item's priority has changed
void *prioq_peek_by_index(const Prioq *queue, unsigned position);
unsigned prioq_size(const Prioq *queue);
bool prioq_isempty(const Prioq *queue);

int cmp_int(const int *a, const int *b);
int cmp_uint16(const uint16_t *a, const uint16_t *b);
void *xbsearch_r(const void *key, const void *base, size_t count, size_t size,
                 int (*compare)(const void *key, const void *element, void *userdata), void *userdata);
CV_API_END

using OwnedPrioq = Owned<Prioq, prioq_free>;

// With types: prioq_ensure_put<job_compare>(&queue, job, &job->idx); Job *next = prioq_peek<Job>(queue);
template <auto compare, typename Item> int prioq_ensure_put(Prioq **queue, Item *item, unsigned *idx) {
    return prioq_ensure_put(queue, untyped_compare<compare>, item, idx);
}
template <typename Item> Item *prioq_peek(const Prioq *queue) {
    return static_cast<Item *>(prioq_peek_by_index(queue, 0));
}
template <typename Item> Item *prioq_pop(Prioq *queue) { return static_cast<Item *>(prioq_pop(queue)); }

// -1, 0 or 1, for compare functions.
template <typename T> constexpr int compare_values(const T &a, const T &b) { return a < b ? -1 : b < a; }
