/*
 * Builds arrays of iovec entries and steps through them after partial transfers. The wrapper
 * functions grow their array through iovw_put(), which stores the pointer it gets and copies no
 * data. Ownership of the bases is therefore up to the callers: iovw_put_string_field() and
 * iovw_append() store heap copies, which suit iovw_free_free(), while iovw_free() releases only
 * the array.
 */
#include "basic/io/io-vectors.h"

#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <errno.h>

size_t iovec_total_size(const struct iovec *vectors, size_t count) {
    check(vectors || count == 0);
    size_t total = 0;
    for (size_t i = 0; i < count; i++)
        total += vectors[i].iov_len;
    return total;
}

// The entries are changed in place, so they can go straight into the next call. With lengths 4 and
// 6 and done = 5, the first drops to 0 and the second to 5, its base one byte further. done must
// not exceed the total, or the check at the end fails.
bool iovec_increment(struct iovec *vectors, size_t count, size_t done) {
    check(vectors || count == 0);
    bool empty = true;
    for (size_t i = 0; i < count; i++) {
        const size_t step = vectors[i].iov_len < done ? vectors[i].iov_len : done;
        if (step > 0)
            vectors[i].iov_base = static_cast<char *>(vectors[i].iov_base) + step;
        vectors[i].iov_len -= step;
        done -= step;
        empty = empty && vectors[i].iov_len == 0;
    }
    check(done == 0);
    return empty;
}

// The array needs room for one more entry, as nothing here can grow it. The returned string is the
// memory that the entry points to, so it must outlive the entry's use. On failure the count stays.
char *set_iovec_string_field(struct iovec *vectors, size_t *count, const char *field, const char *value) {
    OwnedString text = strjoin(field, value);
    if (text)
        vectors[(*count)++] = iovec_of(text.get());
    return text.release();
}

// value is freed on failure as well, so the caller must not touch it afterwards.
char *set_iovec_string_field_free(struct iovec *vectors, size_t *count, const char *field, char *value) {
    const OwnedString consumed(value);
    return set_iovec_string_field(vectors, count, field, value);
}

void iovec_done(struct iovec *vector) {
    free(vector->iov_base);
    *vector = {};
}

void iovec_array_free(struct iovec *vectors, size_t count) {
    for (size_t i = 0; vectors && i < count; i++)
        free(vectors[i].iov_base);
    free(vectors);
}

iovec_wrapper *iovw_new() { return allocate_zeroed<iovec_wrapper>(); }

void iovw_free_contents(iovec_wrapper *vectors, bool free_bases) {
    if (free_bases)
        iovec_array_free(vectors->iovec, vectors->count);
    else
        free(vectors->iovec);
    *vectors = {};
}

static iovec_wrapper *free_wrapper(iovec_wrapper *vectors, bool free_bases) {
    if (vectors)
        iovw_free_contents(vectors, free_bases);
    free(vectors);
    return nullptr;
}

iovec_wrapper *iovw_free(iovec_wrapper *vectors) { return free_wrapper(vectors, false); }
iovec_wrapper *iovw_free_free(iovec_wrapper *vectors) { return free_wrapper(vectors, true); }

int iovw_put(iovec_wrapper *vectors, void *data, size_t size) {
    if (size == 0)
        return 0;
    check(data);
    if (vectors->count >= IOVW_MAX)
        return -E2BIG;
    return greedy_append(vectors->iovec, vectors->count, iovec_of(data, size)) ? 0 : -ENOMEM;
}

int iovw_put_string_field(iovec_wrapper *vectors, const char *field, const char *value) {
    OwnedString text = strjoin(field, value);
    if (!text)
        return -ENOMEM;
    // iovw_put() also returns 0 for an empty text, without storing it. Only a grown count shows
    // that the vector now holds the string; otherwise it is freed here.
    const size_t before = vectors->count;
    TRY(iovw_put(vectors, text.get(), strlen(text.get())));
    if (vectors->count > before)
        (void) text.release();
    return 0;
}

int iovw_put_string_field_free(iovec_wrapper *vectors, const char *field, char *value) {
    const OwnedString consumed(value);
    return iovw_put_string_field(vectors, field, value);
}

int iovw_append(iovec_wrapper *target, const iovec_wrapper *source) {
    const size_t before = target->count;
    // On an early return this frees the copies added so far and restores the old count, so the
    // target gets all entries or none.
    OnExit undo([&] {
        while (target->count > before)
            iovec_done(&target->iovec[--target->count]);
    });
    for (size_t i = 0; source && i < source->count; i++) {
        const struct iovec &from = source->iovec[i];
        if (from.iov_len == 0)
            continue;
        OwnedString copy(static_cast<char *>(memdup(from.iov_base, from.iov_len)));
        if (!copy)
            return -ENOMEM;
        TRY(iovw_put(target, copy.get(), from.iov_len));
        (void) copy.release();
    }
    undo.dismiss();
    return 0;
}

// Needed when the buffer behind the bases has moved: each base keeps its offset, so one at
// old_start + 12 becomes new_start + 12. Every base must lie in that buffer.
void iovw_rebase(iovec_wrapper *vectors, char *old_start, char *new_start) {
    for (size_t i = 0; i < vectors->count; i++) {
        char *base = static_cast<char *>(vectors->iovec[i].iov_base);
        check(base >= old_start);
        vectors->iovec[i].iov_base = new_start + (base - old_start);
    }
}

size_t iovw_size(const iovec_wrapper *vectors) {
    return vectors ? iovec_total_size(vectors->iovec, vectors->count) : 0;
}
