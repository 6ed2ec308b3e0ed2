#pragma once
// Asks the services that know accounts, all at once, and hands out what they answer one by one.
#include "basic/collections/hash-containers.h"
#include "libcorvane/cv-event/event-loop.h"
#include "shared/users/account-group.h"
#include "shared/users/account-record.h"

enum LookupWhat { LOOKUP_USER, LOOKUP_GROUP, LOOKUP_MEMBERSHIP };

struct Varlink;

struct UserdbIterator {
    LookupWhat what;
    UserdbFlags flags;

    // The services that still have to answer, and the loop that waits for them.
    Owned<cv_event, cv_event_unref> event;
    OwnedSet links;
    int error = 0; // what they failed with, as a positive errno value

    // The last answer. It has to be taken before the loop runs again.
    OwnedUserRecord found_user;
    OwnedGroupRecord found_group;
    OwnedString found_user_name, found_group_name;

    // What a service delivers already needn't be looked up here.
    bool covers_nss = false;
    bool covers_dropins = false;
    bool asks_multiplexer = false;
    // One that went away meanwhile, as in an upgrade, covers nothing.
    bool lost_multiplexer() const { return asks_multiplexer && !covers_nss; }

    bool nss_module_blocked = false;
    bool nss_enumerating = false;
    bool emit_root = false; // the built-in records that are still to come
    bool emit_nobody = false;
    unsigned n_found = 0;

    OwnedStrings dropin_files;
    size_t next_dropin = 0;

    // Members of one group from the C library's database, and the filters of a membership query.
    OwnedString group_name;
    OwnedStrings group_members;
    size_t next_member = 0;
    OwnedString only_user_name, only_group_name;

    UserdbIterator(LookupWhat what, UserdbFlags flags)
        : what(what), flags(flags), emit_root(!(flags & USERDB_NO_SYNTHESIS)), emit_nobody(emit_root) {}
    UserdbIterator(UserdbIterator &&) = default;
};

// Begins to ask. -ENOLINK: nobody may be asked, -ESRCH: there is no service.
int userdb_start_query(UserdbIterator *iterator, const char *method, bool more, JsonVariant *query);
// Waits for the next answer: 0 when it is there, -ESRCH after the last one.
int userdb_process(UserdbIterator *iterator);
