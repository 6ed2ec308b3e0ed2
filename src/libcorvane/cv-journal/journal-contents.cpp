// What all files of a reader hold together: the values of a field, the names of fields, times and sizes. A
// value that an earlier file has, too, isn't given again.
#include "basic/log/log.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-journal/journal-appending.h"
#include "libcorvane/cv-journal/journal-reader.h"

#include <algorithm>
#include <string.h>
#include <sys/stat.h>

static JournalFile *file_after(cv_journal *j, const JournalFile *f) {
    return static_cast<JournalFile *>(ordered_hashmap_next(j->files, f->path));
}

// Asks the files before this one. A hash is good for those that aren't keyed.
static int is_in_earlier_file(cv_journal *j, const JournalFile *until, auto find, auto find_with_hash) {
    for (auto *f : values<JournalFile>(j->files)) {
        if (f == until)
            break;
        if (HEADER_HAS(f->header, n_fields) && f->header->n_fields == 0)
            continue;
        const bool keyed = JOURNAL_HEADER_KEYED_HASH(f->header) || JOURNAL_HEADER_KEYED_HASH(until->header);
        const int r = keyed ? find(f) : find_with_hash(f);
        if (r > 0)
            return 1;
        if (r < 0 && r != -EIO && !is_damaged(r)) // better twice than never because that file is damaged
            return r;
    }
    return 0;
}

// Whoever deletes a file clears it, too. That is no damage, and the others are still to come.
static int unless_deleted(JournalFile *f, int r) { return r < 0 && journal_file_fstat(f) == -EIDRM ? 0 : r; }

// ---- Values of a field ----

int cv_journal_query_unique(cv_journal *j, const char *field) {
    CHECK_READER(j);
    check_return(field && field_is_valid(field), -EINVAL);
    char *copy = TRY_NEW(strdup(field));
    free(j->unique_field);
    j->unique_field = copy;
    cv_journal_restart_unique(j);
    return 0;
}

void cv_journal_restart_unique(cv_journal *j) {
    if (!j || journal_origin_changed(j))
        return;
    j->unique_file = nullptr;
    j->unique_offset = 0;
    j->unique_file_lost = false;
}

// Damage is told once, and the next call goes on with the next file. After the last one nothing begins anew.
static int end_of_damaged_file(int r, const JournalFile *next, bool &ret_lost) {
    if (r < 0 && !next)
        ret_lost = true;
    return r;
}

// The next data object of the field in the present file; 0 at the end.
static int next_value_offset(cv_journal *j) {
    JournalFile *f = j->unique_file;
    Object *o;
    if (j->unique_offset == 0) {
        const int r =
            TRY(journal_file_find_field_object(f, j->unique_field, strlen(j->unique_field), &o, nullptr));
        j->unique_offset = r > 0 ? o->field.head_data_offset : 0;
    } else {
        TRY(journal_file_move_to_object(f, OBJECT_DATA, j->unique_offset, &o));
        if (o->data.next_field_offset >= j->unique_offset) // newer values come first, so this is a loop
            return -EBADMSG;
        j->unique_offset = o->data.next_field_offset;
    }
    return j->unique_offset > 0;
}

static int read_value(cv_journal *j, const void **ret, size_t *ret_size) {
    JournalFile *f = j->unique_file;
    const size_t length = strlen(j->unique_field);
    Object *o;
    TRY(journal_file_move_to_object(f, OBJECT_DATA, j->unique_offset, &o));
    TRY(journal_file_pin_object(f, o)); // others are looked at before the caller reads it
    void *data;
    size_t size;
    TRY(journal_file_data_payload(f, o, j->unique_offset, nullptr, 0, j->data_threshold, &data, &size));
    if (size <= length)
        return log_debug_errno(synthetic_errno(EBADMSG),
                               "%s:offset %06lx: object has size %zu, expected at least %zu", f->path,
                               j->unique_offset, size, length + 1);
    if (memcmp(data, j->unique_field, length) != 0 || static_cast<char *>(data)[length] != '=')
        return log_debug_errno(synthetic_errno(EBADMSG),
                               "%s:offset %06lx: object does not start with \"%s=\"", f->path,
                               j->unique_offset, j->unique_field);
    const uint64_t hash = o->data.hash;
    if (TRY(is_in_earlier_file(
            j, f,
            [&](JournalFile *g) { return journal_file_find_data_object(g, data, size, nullptr, nullptr); },
            [&](JournalFile *g) {
                return journal_file_find_data_object_with_hash(g, data, size, hash, nullptr, nullptr);
            })) > 0)
        return 0;
    *ret = data;
    *ret_size = size;
    return 1;
}

int cv_journal_enumerate_unique(cv_journal *j, const void **ret, size_t *ret_size) {
    CHECK_READER(j);
    check_return(ret && ret_size && j->unique_field, -EINVAL);
    if (!j->unique_file) {
        if (j->unique_file_lost)
            return 0;
        j->unique_file = hashmap_first<JournalFile>(j->files);
        j->unique_offset = 0;
    }
    while (j->unique_file) {
        const int r = unless_deleted(j->unique_file, next_value_offset(j));
        if (r <= 0) {
            j->unique_file = file_after(j, j->unique_file);
            j->unique_offset = 0;
            TRY(end_of_damaged_file(r, j->unique_file, j->unique_file_lost));
            continue;
        }
        if (TRY(unless_deleted(j->unique_file, read_value(j, ret, ret_size))) > 0)
            return 1;
    }
    return 0;
}

int cv_journal_enumerate_available_unique(cv_journal *j, const void **ret, size_t *ret_size) {
    int r;
    do
        r = cv_journal_enumerate_unique(j, ret, ret_size);
    while (is_unavailable(r));
    return r;
}

// ---- Names of fields ----

void cv_journal_restart_fields(cv_journal *j) {
    if (!j || journal_origin_changed(j))
        return;
    j->fields_file = nullptr;
    j->fields_offset = j->fields_bucket = 0;
    j->fields_file_lost = false;
}

// The next field object in the present file; 0 at the end.
static int next_field_offset(cv_journal *j) {
    JournalFile *f = j->fields_file;
    if (j->fields_offset > 0) {
        Object *o;
        TRY(journal_file_move_to_object(f, OBJECT_FIELD, j->fields_offset, &o));
        const uint64_t next = o->field.next_hash_offset;
        if (next != 0 && next <= j->fields_offset)
            return -EBADMSG;
        j->fields_offset = next;
        if (next > 0)
            return 1;
        j->fields_bucket++;
    }
    if (f->header->field_hash_table_offset == 0) // its writer ended right after it was made
        return 0;
    TRY(journal_file_map_field_hash_table(f));
    for (const uint64_t n = f->header->field_hash_table_size / sizeof(HashItem); j->fields_bucket < n;
         j->fields_bucket++)
        if ((j->fields_offset = f->field_hash_table[j->fields_bucket].head_hash_offset) > 0)
            return 1;
    return 0;
}

static int read_field_name(cv_journal *j, const char **ret) {
    JournalFile *f = j->fields_file;
    Object *o;
    TRY(journal_file_move_to_object(f, OBJECT_UNUSED, j->fields_offset, &o));
    if (o->object.type != OBJECT_FIELD)
        return log_debug_errno(synthetic_errno(EBADMSG), "%s:offset %06lx: object has type %i, expected %i",
                               f->path, j->fields_offset, o->object.type, OBJECT_FIELD);
    const char *name = object_items<char>(o, sizeof(FieldObject));
    const uint64_t whole = o->object.size;
    if (whole <= sizeof(FieldObject)) // whoever deletes a file may clear it meanwhile
        return -EBADMSG;
    size_t size = whole - sizeof(FieldObject);
    const uint64_t hash = o->field.hash;
    // The files that are asked map fields of their own.
    TRY(journal_file_pin_object(f, o));
    if (TRY(is_in_earlier_file(
            j, f,
            [&](JournalFile *g) { return journal_file_find_field_object(g, name, size, nullptr, nullptr); },
            [&](JournalFile *g) {
                return journal_file_find_field_object_with_hash(g, name, size, hash, nullptr, nullptr);
            })) > 0)
        return 0;
    if (memchr(name, 0, size))
        return -EBADMSG;
    if (j->data_threshold > 0)
        size = std::min(size, j->data_threshold);
    if (!greedy_realloc(j->fields_buffer, size + 1))
        return -ENOMEM;
    memcpy(j->fields_buffer, name, size);
    j->fields_buffer[size] = 0;
    if (!field_is_valid(j->fields_buffer))
        return -EBADMSG;
    *ret = j->fields_buffer;
    return 1;
}

int cv_journal_enumerate_fields(cv_journal *j, const char **ret) {
    CHECK_READER(j);
    check_return(ret, -EINVAL);
    if (!j->fields_file) {
        if (j->fields_file_lost)
            return 0;
        j->fields_file = hashmap_first<JournalFile>(j->files);
        j->fields_offset = j->fields_bucket = 0;
    }
    while (j->fields_file) {
        const int r = unless_deleted(j->fields_file, next_field_offset(j));
        if (r <= 0) {
            j->fields_file = file_after(j, j->fields_file);
            j->fields_offset = j->fields_bucket = 0;
            TRY(end_of_damaged_file(r, j->fields_file, j->fields_file_lost));
            continue;
        }
        if (TRY(unless_deleted(j->fields_file, read_field_name(j, ret))) > 0)
            return 1;
    }
    *ret = nullptr;
    return 0;
}

// ---- Times and sizes ----

int cv_journal_get_cutoff_realtime_usec(cv_journal *j, uint64_t *ret_from, uint64_t *ret_to) {
    CHECK_READER(j);
    check_return(ret_from != ret_to, -EINVAL);
    usec_t first = 0, last = 0;
    bool found = false;
    for (auto *f : values<JournalFile>(j->files)) {
        usec_t from, to;
        const int r = journal_file_get_cutoff_realtime_usec(f, &from, &to);
        if (r == -ENOENT || r == 0)
            continue;
        TRY(r);
        first = found ? std::min(first, from) : from;
        last = std::max(last, to);
        found = true;
    }
    if (ret_from)
        *ret_from = first;
    if (ret_to)
        *ret_to = last;
    return found;
}

int cv_journal_get_cutoff_monotonic_usec(cv_journal *j, cv_id128_t boot_id, uint64_t *ret_from,
                                         uint64_t *ret_to) {
    CHECK_READER(j);
    check_return(ret_from != ret_to, -EINVAL);
    usec_t first = UINT64_MAX, last = UINT64_MAX;
    bool found = false;
    for (auto *f : values<JournalFile>(j->files)) {
        usec_t from, to;
        if (TRY(journal_file_get_cutoff_monotonic_usec(f, boot_id, &from, &to)) == 0)
            continue;
        first = std::min(first, from);
        last = found ? std::max(last, to) : to;
        found = true;
    }
    if (ret_from)
        *ret_from = first;
    if (ret_to)
        *ret_to = last;
    return found;
}

int cv_journal_get_usage(cv_journal *j, uint64_t *ret) {
    CHECK_READER(j);
    check_return(ret, -EINVAL);
    uint64_t sum = 0;
    for (const auto *f : values<JournalFile>(j->files)) {
        struct stat status;
        uint64_t size;
        if (fstat(f->fd, &status) < 0)
            return -errno;
        if (__builtin_mul_overflow(status.st_blocks, 512, &size) || __builtin_add_overflow(sum, size, &sum))
            return -EOVERFLOW;
    }
    *ret = sum;
    return 0;
}
