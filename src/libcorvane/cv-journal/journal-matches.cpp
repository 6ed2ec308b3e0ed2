// Which entries a reader shows, and how a file finds them: each value leads to the list of its entries, and
// terms advance through several lists at once.
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/journal-appending.h"
#include "libcorvane/cv-journal/journal-reader.h"
#include "libcorvane/cv-journal/lookup-hash.h"

#include <algorithm>
#include <string.h>

// ---- The tree ----

static auto children_of(const Match *m) { return each_in_list<&Match::siblings>(m->children); }

static Match *match_new(Match *parent, MatchType type) {
    Match *m = allocate_zeroed<Match>();
    if (!m)
        return nullptr;
    m->type = type;
    m->parent = parent;
    if (parent)
        list_prepend<&Match::siblings>(parent->children, m);
    return m;
}

static Match *match_free(Match *m) {
    if (!m)
        return nullptr;
    while (m->children)
        match_free(m->children);
    if (m->parent)
        list_remove<&Match::siblings>(m->parent->children, m);
    free(m->data);
    free(m);
    return nullptr;
}

static void free_if_empty(Match *&m) {
    if (m && !m->children)
        m = match_free(m);
}

// The length of the name that a text begins with; 0 when it begins with none that may be asked for.
static size_t field_name_length(const char *text, size_t size) {
    size_t n = 0;
    while (n < size && ((text[n] >= 'A' && text[n] <= 'Z') || is_digit(text[n]) || text[n] == '_'))
        n++;
    return n >= 2 && text[0] == '_' && text[1] == '_' ? 0 : n;
}

bool field_is_valid(const char *name) {
    const size_t length = strlen(name);
    return length > 0 && field_name_length(name, length) == length;
}

static bool match_is_valid(const char *data, size_t size) {
    const size_t n = field_name_length(data, size);
    return n > 0 && n < size && data[n] == '=';
}

static bool same_field(const Match *m, const char *data, size_t size) {
    for (size_t i = 0; i < size && i < m->size && m->data[i] == data[i]; i++)
        if (data[i] == '=')
            return true;
    return false;
}

static int add_value(cv_journal *j, const char *data, size_t size) {
    const uint64_t hash = jenkins_hash64(data, size);
    Match *field = nullptr;
    for (Match *group : children_of(j->level2)) {
        const Match *newest = group->children;
        if (!newest || !same_field(newest, data, size))
            continue;
        if (newest->hash == hash && newest->size == size && memcmp(newest->data, data, size) == 0)
            return 0;
        field = group;
        break;
    }
    OwnedString copy(TRY_NEW(static_cast<char *>(memdup(data, size))));
    const bool is_new = !field;
    if (is_new)
        field = TRY_NEW(match_new(j->level2, MATCH_OR_TERM));
    Match *value = match_new(field, MATCH_DISCRETE);
    if (!value) {
        if (is_new)
            match_free(field);
        return -ENOMEM;
    }
    value->hash = hash;
    value->size = size;
    value->data = copy.release();
    detach_location(j);
    return 0;
}

int cv_journal_add_match(cv_journal *j, const void *data, size_t size) {
    CHECK_READER(j);
    check_return(data, -EINVAL);
    const char *text = static_cast<const char *>(data);
    if (size == 0)
        size = strlen(text);
    if (!match_is_valid(text, size))
        return -EINVAL;
    if (!j->level0)
        j->level0 = TRY_NEW(match_new(nullptr, MATCH_AND_TERM));
    if (!j->level1)
        j->level1 = TRY_NEW(match_new(j->level0, MATCH_OR_TERM));
    if (!j->level2)
        j->level2 = TRY_NEW(match_new(j->level1, MATCH_AND_TERM));
    const int r = add_value(j, text, size);
    if (r < 0) {
        free_if_empty(j->level2);
        free_if_empty(j->level1);
        free_if_empty(j->level0);
    }
    return r;
}

int cv_journal_add_conjunction(cv_journal *j) {
    CHECK_READER(j);
    if (j->level0 && j->level1 && j->level1->children)
        j->level1 = j->level2 = nullptr;
    return 0;
}

int cv_journal_add_disjunction(cv_journal *j) {
    CHECK_READER(j);
    if (j->level0 && j->level1 && j->level2 && j->level2->children)
        j->level2 = nullptr;
    return 0;
}

void cv_journal_flush_matches(cv_journal *j) {
    if (!j || journal_origin_changed(j))
        return;
    j->level0 = j->level1 = j->level2 = match_free(j->level0);
    detach_location(j);
}

static OwnedString match_make_string(const Match *m) {
    if (!m)
        return OwnedString(strdup("none"));
    if (m->type == MATCH_DISCRETE)
        return OwnedString(cescape_length(m->data, m->size));
    OwnedString text;
    for (const Match *child : children_of(m)) {
        const OwnedString part = match_make_string(child);
        if (!part ||
            !strextend_with_separator(InOut(text), m->type == MATCH_AND_TERM ? " AND " : " OR ", part.get()))
            return nullptr;
    }
    return m->children && m->children->siblings.next ? strjoin("(", text.get(), ")")
                                                     : static_cast<OwnedString &&>(text);
}

char *journal_make_match_string(cv_journal *j) {
    check(j);
    return match_make_string(j->level0).release();
}

// ---- Searching a file ----

// The later of two entries as one goes in a direction.
static uint64_t farther(uint64_t a, uint64_t b, Direction direction) {
    return direction == DIRECTION_DOWN ? std::max(a, b) : std::min(a, b);
}
static uint64_t nearer(uint64_t a, uint64_t b, Direction direction) {
    return farther(a, b, direction) == a ? b : a;
}

static int find_data(const Match *m, JournalFile *f, Object **ret, uint64_t *ret_offset) {
    const uint64_t hash =
        JOURNAL_HEADER_KEYED_HASH(f->header) ? journal_file_hash_data(f, m->data, m->size) : m->hash;
    const int r = journal_file_find_data_object_with_hash(f, m->data, m->size, hash, ret, ret_offset);
    return is_damaged(r) ? 0 : r; // newer values come later, so it was lost with them or never there
}

// The first entry at the offset or beyond it that the match holds for.
static int next_for_match(const Match *m, JournalFile *f, uint64_t after, Direction direction,
                          uint64_t *ret) {
    if (m->type == MATCH_DISCRETE) {
        Object *d;
        const int r = find_data(m, f, &d, nullptr);
        return r <= 0 ? r
                      : journal_file_move_to_entry_by_offset_for_data(f, d, after, direction, nullptr, ret);
    }
    if (m->type == MATCH_OR_TERM) { // the nearest of them
        bool found = false;
        for (const Match *child : children_of(m)) {
            uint64_t p;
            if (TRY(next_for_match(child, f, after, direction, &p)) == 0)
                continue;
            *ret = found ? nearer(*ret, p, direction) : p;
            found = true;
        }
        return found;
    }

    // All of them: each in turn moves on to the last one's entry, until none has to.
    uint64_t p = after;
    const Match *last_moved = nullptr;
    for (const Match *child = m->children; child != last_moved; child = child->siblings.next ?: m->children) {
        uint64_t q;
        const int r = next_for_match(child, f, p, direction, &q);
        if (r <= 0)
            return r;
        if (farther(p, q, direction) != q) // a damaged list could make this go round for ever
            return -EBADMSG;
        if (q != p || !last_moved) {
            p = q;
            last_moved = child;
        }
    }
    if (!last_moved)
        return 0;
    *ret = p;
    return 1;
}

// An entry is listed before the lists of all its values have it, but the entry itself names them.
static int holds_for(const Match *m, JournalFile *f, uint64_t entry) {
    if (m->type == MATCH_DISCRETE) {
        uint64_t p;
        const int r = find_data(m, f, nullptr, &p);
        if (r <= 0)
            return r;
        Object *o;
        TRY(journal_file_move_to_object(f, OBJECT_ENTRY, entry, &o));
        for (uint64_t i = 0, n = journal_file_entry_n_items(f, o); i < n; i++)
            if (journal_file_entry_item_object_offset(f, o, i) == p)
                return 1;
        return 0;
    }
    const bool any = m->type == MATCH_OR_TERM;
    for (const Match *child : children_of(m)) {
        const int r = holds_for(child, f, entry);
        if (r < 0 || (r > 0) == any)
            return r;
    }
    return !any && m->children;
}

// The newest entry may not be in all lists yet, and while it is looked at there may come others.
static int next_of_online_file(const Match *m, JournalFile *f, uint64_t place, uint64_t *ret) {
    for (;;) {
        const uint64_t newest = journal_file_newest_entry(f);
        const int r = next_for_match(m, f, place, DIRECTION_DOWN, ret);
        if (r < 0 || (r > 0 && *ret <= newest))
            return r;
        if (newest >= place) {
            if (holds_for(m, f, newest) > 0) {
                *ret = newest;
                return 1;
            }
            place = newest + 1;
        }
        if (journal_file_newest_entry(f) == newest)
            return r;
    }
}

static int next_of_all(const cv_journal *j, JournalFile *f, uint64_t place, Direction direction,
                       uint64_t *ret) {
    const bool down = direction == DIRECTION_DOWN;
    if (!j->level0)
        return journal_file_next_entry(f, down ? place - 1 : place, direction, nullptr, ret);
    return down && f->header->state == STATE_ONLINE
               ? next_of_online_file(j->level0, f, place, ret)
               : next_for_match(j->level0, f, down ? place : place - 1, direction, ret);
}

int next_from_place(const cv_journal *j, JournalFile *f, Direction direction, Object **ret,
                    uint64_t *ret_offset) {
    const bool down = direction == DIRECTION_DOWN;
    const uint64_t newest = journal_file_newest_entry(f);
    if (down ? f->place > newest : f->place == BEGINNING)
        return 0;
    const bool is_whole = // and no copy in the making
        down && j->level0 && journal_file_move_to_object(f, OBJECT_ENTRY, newest, nullptr) >= 0;
    for (uint64_t place = down && f->searched_place == f->place ? f->searched_until : f->place;;) {
        uint64_t p;
        const int r = next_of_all(j, f, place, direction, &p);
        if (r == 0 && is_whole) { // whoever follows the log comes here for each new entry
            f->searched_place = f->place;
            f->searched_until = newest; // which may not be in all lists yet
        }
        if (r <= 0)
            return r;
        if (down ? p < place : p >= place) // a damaged list could make this go round for ever
            return -EBADMSG;
        const int mapped = journal_file_move_to_object(f, OBJECT_ENTRY, p, ret);
        if (!is_damaged(mapped)) {
            *ret_offset = p;
            return mapped < 0 ? mapped : 1;
        }
        place = down ? p + 1 : p;
    }
}
