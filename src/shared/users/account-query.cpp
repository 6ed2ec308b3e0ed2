/*
 * Sends one varlink query to the account services and turns their replies into records or
 * membership pairs. userdb_start_query() decides whom to ask: the multiplexer alone if it can be
 * reached, otherwise the admitted entries of the services directory. Open connections sit in the
 * iterator's links and share one event loop. userdb_process() runs that loop until
 * userdb_on_query_reply() has stored an answer or no link is left. The caller must empty the
 * found_ slots between two calls, or the old answer is reported again.
 */
#include "shared/users/account-query.h"

#include "basic/files/directory-entries.h"
#include "basic/io/streams.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "fundamental/result.h"
#include "shared/json/json-edit.h"
#include "shared/varlink/varlink-call.h"

#define SERVICES_DIRECTORY "/run/corvane/userdb/"
#define SERVICE_MULTIPLEXER "io.corvane.Multiplexer" // asks all others
#define SERVICE_NSS "io.corvane.NameServiceSwitch"
#define SERVICE_DROPIN "io.corvane.DropIn"
#define SERVICE_DYNAMIC_USER "io.corvane.DynamicUser"

// Serves twice: as the destructor in link_hash_ops for links still open when the set is freed, and
// in the reply callback for a link that is finished.
static void close_link(void *link) { varlink_close_unref(static_cast<Varlink *>(link)); }
static constexpr hash_ops link_hash_ops = {trivial_hash_func, trivial_compare_func, close_link, nullptr};

// ---- Answers ----

static void remember_error(UserdbIterator *iterator, int error) {
    // "There is none" says more than that somebody couldn't tell.
    if (error == ESRCH || iterator->error == 0)
        iterator->error = error;
}

// Gives positive errno values, as remember_error() expects them. A name that isn't listed becomes
// EIO.
static int error_of_name(const char *name) {
    // A conflicting record counts as no record. As ESRCH it also wins in remember_error(): EIO
    // followed by ESRCH leaves ESRCH, and so does the reverse order.
    if (streq_any(name, "io.corvane.UserDatabase.NoRecordFound",
                  "io.corvane.UserDatabase.ConflictingRecordFound"))
        return ESRCH;
    if (streq(name, "io.corvane.UserDatabase.ServiceNotAvailable"))
        return EHOSTDOWN;
    if (streq(name, "io.corvane.UserDatabase.EnumerationNotSupported"))
        return EOPNOTSUPP;
    return streq(name, VARLINK_ERROR_TIMEOUT) ? ETIMEDOUT : EIO;
}

namespace {

// The record is borrowed from the reply's parameters, since the dispatcher takes no reference, so
// it can't be used once the callback has returned.
struct RecordReply {
    JsonVariant *record = nullptr;
    bool incomplete = false;
};

struct MembershipReply {
    OwnedString user_name, group_name;
};

} // namespace

static int read_record_reply(JsonVariant *parameters, RecordReply *ret) {
    static constexpr JsonDispatch fields[] = {
        {"record", _JSON_VARIANT_TYPE_INVALID, json_dispatch_variant_noref, offsetof(RecordReply, record)},
        {"incomplete", JSON_VARIANT_BOOLEAN, json_dispatch_boolean, offsetof(RecordReply, incomplete)},
        {},
    };
    TRY(json_dispatch_full(parameters, fields, nullptr, {}, ret, nullptr));
    // The table doesn't mark the field as mandatory, so a reply without a record shows up only
    // here.
    return ret->record ? 0 : log_debug_errno(synthetic_errno(EIO), "Reply is missing record key");
}

// No service has a reason to tell passwords in the clear.
constexpr UserRecordLoadFlags REPLY_FLAGS = USER_RECORD_REQUIRE_REGULAR | USER_RECORD_ALLOW_PRIVILEGED |
                                            USER_RECORD_ALLOW_PER_MACHINE | USER_RECORD_ALLOW_BINDING |
                                            USER_RECORD_ALLOW_STATUS | USER_RECORD_ALLOW_SIGNATURE |
                                            USER_RECORD_PERMISSIVE;

// A refused reply returns before anything in the iterator changes; the slot and the emit flags are
// touched only after all checks.
static int take_user(UserdbIterator *iterator, JsonVariant *parameters) {
    RecordReply reply;
    TRY(read_record_reply(parameters, &reply));
    OwnedUserRecord h(TRY_NEW(user_record_new()));
    TRY(user_record_load(h.get(), reply.record, REPLY_FLAGS));
    if (!h->service)
        return log_debug_errno(synthetic_errno(EINVAL),
                               "User record does not carry service information, refusing.");
    h->incomplete = reply.incomplete;
    // A service's own root or nobody takes the place of the built-in record, which would otherwise
    // come out a second time. Root is known by its name, nobody by its number.
    if (streq(h->user_name.get(), "root"))
        iterator->emit_root = false;
    if (h->uid == UID_NOBODY)
        iterator->emit_nobody = false;
    // userdb_process() runs the loop only while no answer is waiting, so the slot has to be empty
    // here. Overwriting it would lose a record.
    check(!iterator->found_user);
    iterator->found_user = static_cast<OwnedUserRecord &&>(h);
    return 0;
}

static int take_group(UserdbIterator *iterator, JsonVariant *parameters) {
    RecordReply reply;
    TRY(read_record_reply(parameters, &reply));
    OwnedGroupRecord h(TRY_NEW(group_record_new()));
    TRY(group_record_load(h.get(), reply.record, REPLY_FLAGS));
    if (!h->service)
        return log_debug_errno(synthetic_errno(EINVAL),
                               "Group record does not carry service information, refusing.");
    h->incomplete = reply.incomplete;
    if (streq(h->group_name.get(), "root"))
        iterator->emit_root = false;
    if (h->gid == GID_NOBODY)
        iterator->emit_nobody = false;
    check(!iterator->found_group);
    iterator->found_group = static_cast<OwnedGroupRecord &&>(h);
    return 0;
}

static int take_membership(UserdbIterator *iterator, JsonVariant *parameters) {
    static constexpr JsonDispatch fields[] = {
        {"userName", JSON_VARIANT_STRING, json_dispatch_user_group_name, offsetof(MembershipReply, user_name),
         JSON_RELAX},
        {"groupName", JSON_VARIANT_STRING, json_dispatch_user_group_name,
         offsetof(MembershipReply, group_name), JSON_RELAX},
        {},
    };
    MembershipReply reply;
    TRY(json_dispatch_full(parameters, fields, nullptr, {}, &reply, nullptr));
    if (!reply.user_name || !reply.group_name)
        return log_debug_errno(synthetic_errno(EINVAL),
                               "Reply names only one side of a membership, refusing.");
    // Both names are set together, which is why has_answer() can look at the user name alone.
    check(!iterator->found_user_name && !iterator->found_group_name);
    iterator->found_user_name = static_cast<OwnedString &&>(reply.user_name);
    iterator->found_group_name = static_cast<OwnedString &&>(reply.group_name);
    return 0;
}

static int take_reply(UserdbIterator *iterator, JsonVariant *parameters) {
    switch (iterator->what) {
    case LOOKUP_USER:
        return take_user(iterator, parameters);
    case LOOKUP_GROUP:
        return take_group(iterator, parameters);
    case LOOKUP_MEMBERSHIP:
        return take_membership(iterator, parameters);
    }
    check_not_reached();
}

// Both ways out return 0: failures are kept in the iterator, so one service that fails doesn't
// stop the loop for the others.
static int userdb_on_query_reply(Varlink *link, JsonVariant *parameters, const char *error_id,
                                 VarlinkReplyFlags flags, void *userdata) {
    UserdbIterator *iterator = static_cast<UserdbIterator *>(userdata);
    if (error_id) {
        log_debug("Got lookup error: %s", error_id);
        remember_error(iterator, error_of_name(error_id));
        // With both flags cleared lost_multiplexer() becomes true, and the caller can tell that
        // nothing was covered after all. An error without the local flag leaves them set.
        if (flags & VARLINK_REPLY_LOCAL && iterator->asks_multiplexer)
            iterator->covers_nss = iterator->covers_dropins = false;
    } else {
        const int r = take_reply(iterator, parameters);
        if (r < 0)
            remember_error(iterator, -r);
        else {
            iterator->n_found++;
            // More replies are to come, so the link stays in the set. A reply that couldn't be
            // used doesn't get here and ends its link, even if more would follow.
            if (flags & VARLINK_REPLY_CONTINUES)
                return 0;
        }
    }
    // Taking the link out of the set is what lets userdb_process() see the end.
    close_link(hashmap_remove<Varlink>(iterator->links.get(), link));
    return 0;
}

static bool has_answer(const UserdbIterator *iterator) {
    return iterator->found_user || iterator->found_group || iterator->found_user_name;
}

int userdb_process(UserdbIterator *iterator) {
    // Answers are looked for before links, because the last reply of the last service stores its
    // record and removes its link in one go.
    while (!has_answer(iterator)) {
        if (hashmap_isempty(iterator->links.get()))
            return iterator->error ? -iterator->error : -ESRCH;
        TRY(cv_event_run(iterator->event.get(), USEC_INFINITY));
    }
    return 0;
}

// ---- Questions ----

static int userdb_connect(UserdbIterator *iterator, const char *path, const char *method, bool more,
                          JsonVariant *query) {
    OwnedVarlinkClose link;
    int r = varlink_connect_address(Out(link), path);
    if (r < 0)
        return log_debug_errno(r, "Unable to connect to %s: %m", path);
    // The callback gets this address back, so the iterator has to stay where it is while a link
    // can still answer.
    varlink_set_userdata(link.get(), iterator);
    varlink_set_input_sensitive(link.get()); // hashed passwords may come

    // The first connection creates the loop and later ones join it, so a single run waits for all
    // services.
    if (!iterator->event) {
        r = cv_event_new(Out(iterator->event));
        if (r < 0)
            return log_debug_errno(r, "Unable to allocate event loop: %m");
    }
    r = varlink_attach_event(link.get(), iterator->event.get(), CV_EVENT_PRIORITY_NORMAL);
    if (r < 0)
        return log_debug_errno(r, "Failed to attach varlink connection to event loop: %m");
    (void) varlink_set_description(link.get(), path);
    r = varlink_bind_reply(link.get(), userdb_on_query_reply);
    if (r < 0)
        return log_debug_errno(r, "Failed to bind reply callback: %m");
    // Observing allows many replies to one call, each but the last marked as continued; invoking
    // expects a single one.
    r = more ? varlink_observe(link.get(), method, query) : varlink_invoke(link.get(), method, query);
    if (r < 0)
        return log_debug_errno(r, "Failed to invoke varlink method: %m");
    // Until the set has taken the link, every early return closes it through its owner. Afterwards
    // the set owns it, and without the release it would be closed twice.
    r = set_ensure_put(InOut(iterator->links), &link_hash_ops, link.get());
    if (r < 0)
        return log_debug_errno(r, "Failed to add varlink connection to set: %m");
    (void) link.release();
    return 0;
}

static int ask_service(UserdbIterator *iterator, const char *service, const char *method, bool more,
                       JsonVariant *query) {
    // The caller uses the same query for several services, so the service name goes in through a
    // reference of our own.
    OwnedJson named(json_variant_ref(query));
    const int r = json_variant_set_field_string(InOut(named), "service", service);
    if (r < 0)
        return log_debug_errno(r, "Unable to set service JSON field: %m");
    const OwnedString path = TRY_NEW(path_join(SERVICES_DIRECTORY, service));
    return userdb_connect(iterator, path.get(), method, more, named.get());
}

namespace {

// Which services the flags and the environment leave.
class ServiceFilter {
public:
    // -ENOLINK: none.
    int read(UserdbFlags flags) {
        flags_ = flags;
        if (flags & USERDB_NO_VARLINK)
            return -ENOLINK;
        // Either a boolean or a list of services to skip, separated by colons. A true value
        // bypasses all of them, a false one changes nothing, and what isn't a boolean is split.
        if (const char *bypass = secure_getenv("CORVANE_BYPASS_USERDB")) {
            const int r = parse_boolean(bypass);
            if (r > 0)
                return -ENOLINK;
            if (r < 0)
                TRY(split(bypass, &skipped_));
        }
        if (const char *only = secure_getenv("CORVANE_ONLY_USERDB")) {
            TRY(split(only, &allowed_));
            // Kept apart from the list, so that a variable that is set but names nobody admits
            // nobody, while an unset one sets no limit.
            is_limited_ = true;
        }
        return 0;
    }

    bool admits(const char *service) const {
        return !strv_contains(skipped_.get(), service) &&
               (!is_limited_ || strv_contains(allowed_.get(), service)) && !(flags_ & flags_against(service));
    }

private:
    static int split(const char *list, OwnedStrings *ret) {
        return strv_split(Out(*ret), list, ":");
    }
    // Any of these keeps us from asking the service.
    static UserdbFlags flags_against(const char *service) {
        // The multiplexer asks the others on our behalf, so excluding a single source already
        // rules it out and the services have to be asked one by one.
        if (streq(service, SERVICE_MULTIPLEXER))
            return USERDB_NO_NSS | USERDB_NO_DROPIN | USERDB_NO_DYNAMIC_USER | USERDB_NO_MULTIPLEXER |
                   USERDB_NO_SYNTHESIS;
        if (streq(service, SERVICE_DYNAMIC_USER))
            return USERDB_NO_DYNAMIC_USER;
        if (streq(service, SERVICE_NSS))
            return USERDB_NO_NSS | USERDB_NO_MULTIPLEXER;
        return streq(service, SERVICE_DROPIN) ? USERDB_NO_DROPIN | USERDB_NO_MULTIPLEXER : UserdbFlags{};
    }

    UserdbFlags flags_{};
    OwnedStrings skipped_, allowed_;
    bool is_limited_ = false;
};

} // namespace

int userdb_start_query(UserdbIterator *iterator, const char *method, bool more, JsonVariant *query) {
    ServiceFilter filter;
    TRY(filter.read(iterator->flags));
    // Any failure to reach it, not just a missing socket, falls through to asking the services
    // directly.
    if (filter.admits(SERVICE_MULTIPLEXER) &&
        ask_service(iterator, SERVICE_MULTIPLEXER, method, more, query) >= 0) {
        iterator->covers_nss = iterator->covers_dropins = iterator->asks_multiplexer = true;
        return 0;
    }

    const OwnedDirectory directory(opendir(SERVICES_DIRECTORY));
    if (!directory)
        return errno == ENOENT ? -ESRCH : -errno;
    int result = 0;
    for (;;) {
        // readdir() returns NULL both at the end and on failure. Only errno tells them apart, so
        // it is cleared before each call and checked after the loop.
        errno = 0;
        const struct dirent *entry = readdir(directory.get());
        if (!entry)
            break;
        const char *service = entry->d_name;
        if (hidden_or_backup_file(service) || streq(service, SERVICE_MULTIPLEXER) || !filter.admits(service))
            continue;
        const int r = ask_service(iterator, service, method, more, query);
        // Running out of memory ends the search at once; other failures only skip the service, and
        // the first of them is kept.
        if (r == -ENOMEM)
            return r;
        if (r < 0) {
            if (result == 0)
                result = r;
            continue;
        }
        iterator->covers_nss |= streq(service, SERVICE_NSS);
        iterator->covers_dropins |= streq(service, SERVICE_DROPIN);
    }
    if (errno > 0)
        return -errno;
    // One open link is enough for success, whatever happened to the other services.
    if (!hashmap_isempty(iterator->links.get()))
        return 0;
    return result < 0 ? result : -ESRCH;
}
