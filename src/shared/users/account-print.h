#pragma once
// Prints accounts for people, one line for each thing that is known.
#include "shared/users/account-types.h"

CV_API_BEGIN
// Full information asks the system for the account's groups or members, too.
void user_record_show(UserRecord *h, bool show_full_group_info);
void group_record_show(GroupRecord *h, bool show_full_group_info);

// For the state of a home directory; NULL when it has none. Empty where colours are off.
const char *user_record_state_color(const char *state);
CV_API_END
