// For each boot, the files whose newest entry was made in it, with the latest of them on top. The queue's key
// is kept in that file.
#include "basic/log/log.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/journal-appending.h"
#include "libcorvane/cv-journal/journal-reader.h"

#include <string.h>

// The larger time sorts first: 900 in a and 500 in b give -1, so the file with 900 is on top. This
// is meaningful only because a queue holds files of one boot.
static int journal_file_newest_monotonic_compare(const void *a, const void *b) {
    const uint64_t x = static_cast<const JournalFile *>(a)->newest_monotonic_usec,
                   y = static_cast<const JournalFile *>(b)->newest_monotonic_usec;
    return x > y ? -1 : x < y ? 1 : 0;
}

// newest_boot_id must still be the one f was queued under, as it finds the queue. A file in no
// queue is left alone.
void journal_file_unlink_newest_by_boot_id(cv_journal *j, JournalFile *f) {
    if (f->newest_boot_id_prioq_idx == PRIOQ_IDX_NULL)
        return;
    Prioq *queue = hashmap_get<Prioq>(j->newest_by_boot_id, &f->newest_boot_id);
    check(queue && prioq_remove(queue, f, &f->newest_boot_id_prioq_idx) > 0);
    // The map's key may lie in f, so it is replaced by the equal id in the new top file before f
    // can go away.
    if (JournalFile *top = prioq_peek<JournalFile>(queue))
        check(hashmap_replace(j->newest_by_boot_id, &top->newest_boot_id, queue) >= 0);
    else {
        check(hashmap_remove<Prioq>(j->newest_by_boot_id, &f->newest_boot_id) == queue);
        prioq_free(queue);
    }
    f->newest_boot_id_prioq_idx = PRIOQ_IDX_NULL;
}

// The newest_* fields must be set first. A file already queued only moves to its new place; the
// first file of a boot brings the queue and lends the map its key.
static int put_into_queue(cv_journal *j, JournalFile *f) {
    if (Prioq *queue = hashmap_get<Prioq>(j->newest_by_boot_id, &f->newest_boot_id)) {
        if (f->newest_boot_id_prioq_idx != PRIOQ_IDX_NULL) {
            prioq_reshuffle(queue, f, &f->newest_boot_id_prioq_idx);
            return 0;
        }
        return prioq_put(queue, f, &f->newest_boot_id_prioq_idx) < 0 ? -ENOMEM : 0;
    }
    OwnedPrioq queue;
    if (prioq_ensure_put(InOut(queue), journal_file_newest_monotonic_compare, f,
                         &f->newest_boot_id_prioq_idx) < 0)
        return -ENOMEM;
    if (hashmap_ensure_put(&j->newest_by_boot_id, &id128_hash_ops, &f->newest_boot_id, queue.get()) < 0) {
        // Without this, a later unlink would look for a queue that the map lacks and fail its
        // check.
        f->newest_boot_id_prioq_idx = PRIOQ_IDX_NULL;
        return -ENOMEM;
    }
    (void) queue.release();
    return 0;
}

namespace {

struct Newest {
    cv_id128_t boot_id;
    uint64_t monotonic, realtime;
    explicit Newest(const EntryObject &e)
        : boot_id(e.boot_id), monotonic(e.monotonic), realtime(e.realtime) {}
    explicit Newest(const Header *h)
        : boot_id(h->tail_entry_boot_id), monotonic(h->tail_entry_monotonic),
          realtime(h->tail_entry_realtime) {}
};

} // namespace

static int find_newest(JournalFile *f, Newest *ret) {
    const Header *h = f->header;
    // A header without that field names only the last object, whose type is left open here and
    // checked after the move.
    const bool names_entry = HEADER_HAS(h, tail_entry_offset);
    const uint64_t tail = names_entry ? h->tail_entry_offset : h->tail_object_offset;
    if (tail == 0)
        return -ENODATA;
    Object *o;
    int r = journal_file_move_to_object(f, names_entry ? OBJECT_ENTRY : OBJECT_UNUSED, tail, &o);
    if (r < 0)
        log_debug_errno(r, "Failed to move to last object in journal file, ignoring: %m");
    else if (o->object.type == OBJECT_ENTRY) {
        *ret = Newest(o->entry);
        return 0;
    }
    // A tail that is unreadable or no entry leads here. The header's copy serves for archived
    // files with the flag; in others the last entry is searched for.
    if (h->compatible_flags & HEADER_COMPATIBLE_TAIL_ENTRY_BOOT_ID && h->state == STATE_ARCHIVED) {
        *ret = Newest(h);
        return 0;
    }
    r = TRY(journal_file_next_entry(f, 0, DIRECTION_UP, &o, nullptr));
    if (r == 0)
        return -ENODATA;
    *ret = Newest(o->entry);
    return 0;
}

// Whose entries they are. The header names the machine that wrote the file, which may have got them from
// others.
static cv_id128_t machine_of(JournalFile *f) {
    constexpr char name[] = "_MACHINE_ID";
    constexpr size_t length = sizeof name - 1;
    Object *o;
    void *data;
    size_t size;
    char text[CV_ID128_STRING_MAX] = {};
    cv_id128_t id;
    // The payload is name, '=' and id without a NUL. The NUL counted in sizeof text makes up for
    // the '=', so the sum is exact. Anything else yields the header's id.
    if (journal_file_find_field_object(f, name, length, &o, nullptr) <= 0 ||
        journal_file_data_payload(f, nullptr, o->field.head_data_offset, name, length, 0, &data, &size) <=
            0 ||
        size != length + sizeof text)
        return f->header->machine_id;
    memcpy(text, static_cast<const char *>(data) + length + 1, sizeof text - 1);
    return cv_id128_from_string(text, &id) < 0 ? f->header->machine_id : id;
}

int journal_file_read_tail_timestamp(cv_journal *j, JournalFile *f) {
    TRY(journal_file_fstat(f));
    const usec_t mtime = timespec_load(&f->last_stat.st_mtim);
    if (f->newest_mtime == mtime)
        return 0;
    Newest newest(f->header);
    TRY(find_newest(f, &newest));
    // newest_mtime is not yet set, so after this failure the next call reads the file again.
    if (newest.monotonic > newest.realtime)
        return -ENODATA;
    // The old boot id is needed to find the old queue, so f leaves it before the fields change.
    if (!cv_id128_equal(newest.boot_id, f->newest_boot_id))
        journal_file_unlink_newest_by_boot_id(j, f);
    f->newest_boot_id = newest.boot_id;
    f->newest_monotonic_usec = newest.monotonic;
    f->newest_realtime_usec = newest.realtime;
    f->newest_machine_id = machine_of(f);
    f->newest_mtime = mtime;
    return put_into_queue(j, f);
}

int journal_file_find_newest_for_boot_id(cv_journal *j, cv_id128_t boot_id, JournalFile **ret) {
    // An emptied queue is taken out of the map on unlinking, so one found here has a top file.
    const Prioq *queue = hashmap_get<Prioq>(j->newest_by_boot_id, &boot_id);
    if (!queue)
        return log_debug_errno(
            synthetic_errno(ENODATA),
            "Requested delta for boot ID %s, but we have no information about that boot ID.",
            id128_text(boot_id).text);
    *ret = prioq_peek<JournalFile>(queue);
    return 0;
}
