#pragma once
// The boots that a journal holds entries of. Except for the two that add matches, all of these drop the
// reader's matches.
#include "basic/identifier-type.h"
#include "basic/time/time-units.h"
#include "fundamental/api.h"

#include <stddef.h>

struct cv_journal;

struct JournalBoot {
    cv_id128_t boot_id;
    usec_t first_realtime, last_realtime; // of its entries
};

CV_API_BEGIN
int add_match_boot_id(cv_journal *j, cv_id128_t id);
// The boot that runs now, here or in a local container.
int add_match_this_boot(cv_journal *j, const char *machine);

// 1: the reader is at the boot's first entry, 0: there is none.
int journal_find_boot_by_id(cv_journal *j, cv_id128_t id);
// 1 is the oldest boot, 2 the next; 0 is the newest, -1 the one before. The result is 0 when there is no such
// boot.
int journal_find_boot_by_offset(cv_journal *j, int offset, cv_id128_t *ret);
// 1 with all boots, oldest first, 0 when there are no entries.
int journal_get_boots(cv_journal *j, JournalBoot **ret, size_t *ret_n);
CV_API_END
