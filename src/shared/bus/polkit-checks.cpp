/*
 * Decides about a privileged call by the named user, an earlier answer, the sender's own
 * privilege, and at last by asking polkit. The asynchronous way needs the handler to run twice:
 * the first run sends the question and stores a query in the registry under the message. The reply
 * callback notes the verdict and runs the handler again, which then finds that verdict instead of
 * asking anew. The blocking way sends the same question, waits for the reply and keeps nothing.
 */
#include "shared/bus/polkit-checks.h"

#include "basic/collections/linked-list.h"
#include "basic/log/log.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-connection.h"

#define INTERACTIVE_REQUIRED "org.freedesktop.DBus.Error.InteractiveAuthorizationRequired"

// Open lasts until the reply has been read. Failed differs from Denied in that it carries an error
// for the caller.
enum class Verdict { Open, Authorized, Denied, Failed };

// One question to polkit, and what became of it.
struct AsyncPolkitQueryAction {
    OwnedString action;
    OwnedStrings details;
    Verdict verdict = Verdict::Open;
    cv_bus_error error{}; // when failed
    ListLinks<AsyncPolkitQueryAction> links;
};

// What was asked about one method call. It lives until the call has been handled with the answer.
struct AsyncPolkitQuery {
    OwnedMessage request;
    // Null until the query has been put into the registry, which tells the freeing function
    // whether there is an entry to remove.
    Hashmap *registry = nullptr;
    OwnedSlot slot;                            // of the question that is open
    AsyncPolkitQueryAction *actions = nullptr; // the latest first
    AsyncPolkitQuery **at_work = nullptr;      // learns when the handler frees the query
};

static AsyncPolkitQueryAction *async_polkit_query_action_free(AsyncPolkitQueryAction *action) {
    cv_bus_error_free(&action->error);
    return destroy_object(action);
}

static AsyncPolkitQuery *async_polkit_query_free(AsyncPolkitQuery *q) {
    // The callback may be further up the stack with a pointer to this query. Clearing that pointer
    // tells it not to touch the query again.
    if (q->at_work)
        *q->at_work = nullptr;
    // The message is the key of the entry, so the entry goes while the query still holds its
    // reference.
    if (q->registry)
        hashmap_remove(q->registry, q->request.get());
    for (AsyncPolkitQueryAction *action : each_in_list<&AsyncPolkitQueryAction::links>(q->actions))
        async_polkit_query_action_free(action);
    return destroy_object(q);
}

// ---- Who asks ----

static int check_good_user(cv_bus_message *call, uid_t good_user) {
    if (good_user == UID_INVALID)
        return 0;
    OwnedCreds creds;
    TRY(cv_bus_query_sender_creds(call, CV_BUS_CREDS_EUID, Out(creds)));
    // Only what the bus vouches for counts.
    check_return(!(cv_bus_creds_get_augmented_mask(creds.get()) & CV_BUS_CREDS_EUID), -EPERM);
    uid_t sender;
    TRY(cv_bus_creds_get_euid(creds.get(), &sender));
    return sender == good_user;
}

// ---- Asking polkit ----

static int bus_message_new_polkit_auth_call(cv_bus_message *call, const char *action,
                                            const char *const *details, bool interactive,
                                            cv_bus_message **ret) {
    // Polkit is asked about the bus name of the sender, so a message without one cannot be judged.
    const char *sender = cv_bus_message_get_sender(call);
    if (!sender)
        return -EBADMSG;
    OwnedMessage m;
    TRY(cv_bus_message_new_method_call(cv_bus_message_get_bus(call), Out(m), "org.freedesktop.PolicyKit1",
                                       "/org/freedesktop/PolicyKit1/Authority",
                                       "org.freedesktop.PolicyKit1.Authority", "CheckAuthorization"));
    // The subject is a kind with a dictionary of properties; 1u is the number of entries in it.
    // The action follows behind the struct.
    TRY(cv_bus_message_append(m.get(), "(sa{sv})s", "system-bus-name", 1u, "name", "s", sender, action));
    TRY(cv_bus_message_open_container(m.get(), 'a', "{ss}"));
    for (const auto [name, value] : StringPairRange<const char *>{details})
        TRY(cv_bus_message_append(m.get(), "{ss}", name, value));
    TRY(cv_bus_message_close_container(m.get()));
    // Flag 1 allows polkit to ask the user, 0 makes it answer at once. The empty text means that
    // the question cannot be cancelled by an id.
    TRY(cv_bus_message_append(m.get(), "us", uint32_t(interactive), ""));
    *ret = m.release();
    return 0;
}

struct PolkitAnswer {
    int authorized, challenge;
};

static int read_answer(cv_bus_message *reply, PolkitAnswer *ret) {
    TRY(cv_bus_message_enter_container(reply, 'r', "bba{ss}"));
    TRY(cv_bus_message_read(reply, "bb", &ret->authorized, &ret->challenge));
    return 0;
}

// ---- Its answer ----

static int async_polkit_read_reply(cv_bus_message *reply, AsyncPolkitQueryAction *action) {
    if (cv_bus_message_is_method_error(reply, nullptr) > 0) {
        const cv_bus_error *error = cv_bus_message_get_error(reply);
        if (bus_error_is_unknown_service(error)) {
            action->verdict = Verdict::Denied; // nobody is there who could allow it
            return 0;
        }
        action->verdict = Verdict::Failed;
        return cv_bus_error_copy(&action->error, error) == -ENOMEM ? -ENOMEM : 0;
    }
    PolkitAnswer answer;
    TRY(read_answer(reply, &answer));
    if (answer.authorized)
        action->verdict = Verdict::Authorized;
    else if (answer.challenge) {
        action->verdict = Verdict::Failed;
        cv_bus_error_set_const(&action->error, INTERACTIVE_REQUIRED, "Interactive authentication required.");
    } else
        action->verdict = Verdict::Denied;
    return 0;
}

static int async_polkit_callback(cv_bus_message *reply, void *userdata, cv_bus_error *) {
    auto *q = static_cast<AsyncPolkitQuery *>(userdata);
    // The slot stands for an open question. It has to be empty before the handler runs, both for
    // the check before a further question and for the test at the end.
    q->slot.reset();
    // The handler may free the query and with it the query's reference, but the call is still
    // needed for an error reply.
    const OwnedMessage call(cv_bus_message_ref(q->request.get()));
    // One question is open at a time and new ones go to the front, so the first action is the one
    // answered here.
    int r = async_polkit_read_reply(reply, q->actions);
    // From here on, freeing the query sets the local q to null.
    q->at_work = &q;
    if (r >= 0) // from the start, and finds the answer
        r = bus_handle_again(call.get());
    if (r < 0) {
        log_debug_errno(r, "Processing asynchronous PolicyKit reply failed, ignoring: %m");
        (void) cv_bus_reply_method_errno(call.get(), r, nullptr);
    }
    // With a further question open, the query waits for the next reply, and at_work must not keep
    // pointing into this stack frame. Otherwise the call is finished and the query goes.
    if (q && q->slot) // the handler asked a further question
        q->at_work = nullptr;
    else if (q)
        async_polkit_query_free(q);
    return 1;
}

// 1 or negative when the action was decided before, 0 when it has to be asked for.
static int find_verdict(AsyncPolkitQuery *q, const char *action, const char *const *details,
                        cv_bus_error *ret_error) {
    const auto actions = each_in_list<&AsyncPolkitQueryAction::links>(q->actions);
    for (const AsyncPolkitQueryAction *known : actions)
        if (known->verdict == Verdict::Authorized && streq(known->action.get(), action) &&
            strv_equal(known->details.get(), details))
            return 1;
    for (const AsyncPolkitQueryAction *known : actions) {
        if (!streq(known->action.get(), action))
            continue;
        if (known->verdict == Verdict::Failed)
            return cv_bus_error_copy(ret_error, &known->error);
        if (known->verdict == Verdict::Denied)
            return -EACCES;
    }
    return 0;
}

static int ask(AsyncPolkitQuery *q, cv_bus_message *question, const char *action,
               const char *const *details) {
    Owned<AsyncPolkitQueryAction, async_polkit_query_action_free> asked(
        TRY_NEW(make_object<AsyncPolkitQueryAction>()));
    asked->action = TRY_NEW(copy_text(action));
    asked->details = TRY_NEW(strv_copy(details));
    // The action joins the list only after the question was sent, so a failed call leaves no entry
    // without an answer to come.
    TRY(cv_bus_call_async(cv_bus_message_get_bus(question), Out(q->slot), question, async_polkit_callback, q,
                          0));
    list_prepend<&AsyncPolkitQueryAction::links>(q->actions, asked.release());
    return 0;
}

int bus_verify_polkit_async(cv_bus_message *call, int capability, const char *action,
                            const char *const *details, bool interactive, uid_t good_user, Hashmap **registry,
                            cv_bus_error *ret_error) {
    check(call);
    check(action);
    check(registry);
    check(ret_error);
    int r = TRY(check_good_user(call, good_user));
    if (r > 0)
        return 1;
    // On the second run the handler passes the same message, which leads back to the query of the
    // first.
    auto *q = hashmap_get<AsyncPolkitQuery>(*registry, call);
    if (q) {
        r = TRY(find_verdict(q, action, details, ret_error));
        if (r > 0)
            return 1;
    }
    if (TRY(cv_bus_query_sender_privilege(call, capability)) > 0)
        return 1;
    // Either the argument or the flag in the message is enough to allow a dialogue.
    if (TRY(cv_bus_message_get_allow_interactive_authorization(call)) > 0)
        interactive = true;

    OwnedMessage question;
    TRY(bus_message_new_polkit_auth_call(call, action, details, interactive, Out(question)));
    if (q) {
        // The query has room for one slot, so the handler must return after a 0 and not ask for a
        // second action before the first is answered.
        check(!q->slot);
        return ask(q, question.get(), action, details);
    }
    Owned<AsyncPolkitQuery, async_polkit_query_free> created(TRY_NEW(make_object<AsyncPolkitQuery>()));
    created->request.reset(cv_bus_message_ref(call));
    TRY(hashmap_ensure_put(registry, nullptr, call, created.get()));
    // Set only after the entry exists. If asking fails now, freeing the new query takes the entry
    // out again.
    created->registry = *registry;
    TRY(ask(created.get(), question.get(), action, details));
    (void) created.release();
    return 0;
}

Hashmap *bus_verify_polkit_async_registry_free(Hashmap *registry) {
    // Freeing a query removes it from the registry, so the first entry is a new one each time
    // until none is left.
    while (auto *q = hashmap_first<AsyncPolkitQuery>(registry))
        async_polkit_query_free(q);
    return hashmap_free(registry);
}

int bus_test_polkit(cv_bus_message *call, int capability, const char *action, const char *const *details,
                    uid_t good_user, bool *ret_challenge, cv_bus_error *ret_error) {
    check(call);
    check(action);
    if (TRY(check_good_user(call, good_user)) > 0 || TRY(cv_bus_query_sender_privilege(call, capability)) > 0)
        return 1;
    OwnedMessage question, reply;
    // Asked without interaction, polkit does not wait for a person but reports a challenge if one
    // could help.
    TRY(bus_message_new_polkit_auth_call(call, action, details, false, Out(question)));
    BusError error;
    const int r = cv_bus_call(cv_bus_message_get_bus(call), question.get(), 0, &error, Out(reply));
    if (r < 0) {
        if (bus_error_is_unknown_service(&error))
            return -EACCES;
        cv_bus_error_move(ret_error, &error);
        return r;
    }
    PolkitAnswer answer;
    TRY(read_answer(reply.get(), &answer));
    if (answer.authorized)
        return 1;
    // A caller that passes ret_challenge gets 0 for any answer short of permission, even when no
    // challenge is possible, and has to look at the value.
    if (!ret_challenge)
        return -EACCES;
    *ret_challenge = answer.challenge;
    return 0;
}
