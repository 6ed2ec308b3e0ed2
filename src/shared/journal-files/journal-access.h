#pragma once
// What a reader of the journal wasn't allowed to see, and the journals of local machines.
#include "fundamental/api.h"

struct cv_journal;

CV_API_BEGIN
bool journal_access_blocked(cv_journal *j);
// -EACCES when nothing could be opened.
int journal_access_check_and_warn(cv_journal *j, bool quiet, bool want_other_users);
int journal_open_machine(cv_journal **ret, const char *machine);
CV_API_END
