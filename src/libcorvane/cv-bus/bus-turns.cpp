// Calls of many users on one connection: each user's wait in a queue of his own, and the users take turns,
// root first. The broker says who somebody is when his first message comes, and only his messages wait for
// that.
#include "libcorvane/cv-bus/bus-connection.h"
#include "libcorvane/cv-bus/bus-creds.h"

#include <unistd.h>

constexpr unsigned SENDERS_KNOWN = 1000;
constexpr size_t REFUSALS_MAX = 1000;
constexpr size_t DESCRIPTOR_COST = 64 << 10;

namespace {
// Something that all strangers use up together. Each may have as much as is left for the others then, and
// always a little.
struct Budget {
    size_t most, little, used;

    bool allows(size_t own) const { return own <= little || (used < most && own <= most - used); }
};
} // namespace
// What their messages take until they are freed.
static Budget memory = {.most = 32 << 20, .little = 128 << 10, .used = 0};
// Calls that have been looked at and wait for an authority: the broker allows 128 open questions in all.
static Budget questions = {.most = 100, .little = 1, .used = 0};

struct BusUser {
    unsigned n_ref; // his connections to the broker
    uid_t uid;      // UID_INVALID: one connection, until the broker has answered
    size_t memory, questions;
    BusQueue calls;           // that nobody has looked at
    ListLinks<BusUser> turns; // while he is known and calls wait
};

struct BusSender {
    unsigned n_ref; // by the list of those that are known, and by his messages
    char *name;
    BusUser *user;
    cv_bus_creds *creds; // NULL until the broker has answered
    unsigned n_asked;
    usec_t last_seen; // when the broker was asked whether he's still there
};

static void drop_user(BusUser *user) {
    if (--user->n_ref > 0)
        return;
    free(user->calls.messages);
    free(user);
}

static void drop_sender(BusSender *sender) {
    if (--sender->n_ref > 0)
        return;
    drop_user(sender->user);
    cv_bus_creds_unref(sender->creds);
    free(sender->name);
    free(sender);
}

static void forget_sender(cv_bus *bus, BusSender *sender) {
    hashmap_remove(bus->senders, sender->name);
    drop_sender(sender);
}

static bool has_no_limit(const BusUser *user) { return user->uid == 0 || user->uid == getuid(); }

static void set_begun(cv_bus_message *m, bool has_begun) {
    BusUser *user = m->known_sender->user;
    if (has_no_limit(user) || m->has_begun == has_begun)
        return;
    m->has_begun = has_begun;
    user->questions += has_begun ? 1 : -1;
    questions.used += has_begun ? 1 : -1;
}

cv_bus_creds *bus_sender_creds(const BusSender *sender) { return sender->creds; }

void bus_message_leave_sender(cv_bus_message *m) {
    BusSender *sender = m->known_sender;
    if (!sender)
        return;
    sender->user->memory -= m->counted;
    memory.used -= m->counted;
    set_begun(m, false);
    m->known_sender = nullptr;
    drop_sender(sender);
}

// ---- Turns ----

static BusUser *next_user(const cv_bus *bus) {
    if (bus->wqueue.size == 0) // else the broker doesn't even take the answers to earlier calls
        for (BusUser *user : each_in_list<&BusUser::turns>(bus->turns))
            if (questions.allows(user->questions + 1))
                return user;
    return nullptr;
}

bool bus_has_turn(const cv_bus *bus) { return next_user(bus); }

cv_bus_message *bus_take_turn(cv_bus *bus) {
    BusUser *user = next_user(bus);
    if (!user)
        return nullptr;
    list_remove<&BusUser::turns>(bus->turns, user);
    cv_bus_message *m = user->calls.take(0);
    if (user->calls.size > 0)
        list_append<&BusUser::turns>(bus->turns, user);
    set_begun(m, true);
    return m;
}

static void drop_calls_of(cv_bus *bus, const BusSender *sender) {
    BusUser *user = sender->user;
    BusQueue &calls = user->calls;
    const bool waited = calls.size > 0;
    for (size_t i = calls.size; i-- > 0;)
        if (calls[i]->known_sender == sender)
            bus_message_unref_queued(calls.take(i), bus);
    if (waited && calls.size == 0)
        list_remove<&BusUser::turns>(bus->turns, user);
}

static int on_answer(cv_bus_message *reply, void *call, cv_bus_error *) {
    const BusSender *sender = static_cast<cv_bus_message *>(call)->known_sender;
    int is_there;
    if (sender && cv_bus_message_read(reply, "b", &is_there) > 0 && !is_there)
        drop_calls_of(reply->bus, sender);
    return 1;
}

static void on_answer_done(void *data) {
    auto *call = static_cast<cv_bus_message *>(data);
    bus_message_unref_queued(call, call->bus);
}

// Nobody wants the answers to hundreds of long calls any more when their sender has gone.
static void ask_whether_gone(cv_bus_message *call) {
    BusSender *sender = call->known_sender;
    const usec_t present = now(CLOCK_MONOTONIC);
    cv_bus_slot *slot;
    if (present - sender->last_seen < USEC_PER_SEC ||
        cv_bus_call_method_async(call->bus, &slot, BUS_DRIVER_NAME, BUS_DRIVER_PATH, BUS_DRIVER_NAME,
                                 "NameHasOwner", on_answer, call, "s", sender->name) < 0)
        return;
    sender->last_seen = present;
    bus_message_ref_queued(call, call->bus);
    (void) cv_bus_slot_set_destroy_callback(slot, on_answer_done);
    (void) cv_bus_slot_set_floating(slot, true);
    cv_bus_slot_unref(slot);
}

int bus_wait_for_next_turn(cv_bus_message *call) {
    ask_whether_gone(call);
    BusUser *user = call->known_sender->user;
    TRY(user->calls.prepend(call));
    bus_message_ref_queued(call, call->bus);
    set_begun(call, false);
    if (user->calls.size == 1)
        list_append<&BusUser::turns>(call->bus->turns, user);
    return 1;
}

void bus_drop_turns(cv_bus *bus) {
    bus->turns = nullptr;
    for (BusSender *sender : values<BusSender>(bus->senders))
        for (BusQueue &calls = sender->user->calls; calls.size > 0;)
            bus_message_unref_queued(calls.take(0), bus);
}

void bus_forget_senders(cv_bus *bus) {
    bus_drop_turns(bus);
    while (auto *sender = hashmap_steal_first<BusSender>(bus->senders))
        drop_sender(sender);
    hashmap_free(bus->senders);
}

// ---- Arrival ----

static void refuse(cv_bus *bus, cv_bus_message *m) {
    // Who sends faster than the broker takes answers gets none.
    if (m->header->type == CV_BUS_MESSAGE_METHOD_CALL && bus->wqueue.size < REFUSALS_MAX)
        (void) cv_bus_reply_method_errorf(
            m, "org.freedesktop.DBus.Error.LimitsExceeded",
            m->lacks_fds
                ? "A descriptor of this call is a file that another user's program serves, or too many "
                  "calls with descriptors came at once."
                : "Too many calls of this user are waiting.");
}

static void admit(cv_bus *bus, BusSender *sender, cv_bus_message *m) {
    BusUser *user = sender->user;
    const size_t size = has_no_limit(user) ? 0 : bus_message_size(m) + sizeof *m + m->n_fds * DESCRIPTOR_COST;
    if ((size > 0 && !memory.allows(user->memory + size)) || user->calls.make_room() < 0)
        return refuse(bus, m);
    ++sender->n_ref;
    m->known_sender = sender;
    m->counted = size;
    user->memory += size;
    memory.used += size;
    user->calls.append(bus_message_ref_queued(m, bus));
    if (user->calls.size > 1 || !sender->creds)
        return;
    if (has_no_limit(user)) // before any number of others
        list_prepend<&BusUser::turns>(bus->turns, user);
    else
        list_append<&BusUser::turns>(bus->turns, user);
}

// ---- Who is it? ----

static BusUser *find_user(const cv_bus *bus, uid_t uid) {
    for (const BusSender *sender : values<BusSender>(bus->senders))
        if (sender->user->uid == uid)
            return sender->user;
    return nullptr;
}

// From here on what he sends counts for the user, and so does what he has sent until now.
static void join_user(cv_bus *bus, BusSender *sender) {
    BusUser *alone = sender->user;
    BusQueue calls = alone->calls;
    alone->calls = {};
    for (size_t i = 0; i < calls.size; i++)
        bus_message_leave_sender(calls[i]);

    const uid_t uid = sender->creds->euid;
    if (BusUser *user = find_user(bus, uid)) {
        ++user->n_ref;
        sender->user = user;
        drop_user(alone);
    } else
        alone->uid = uid;
    while (calls.size > 0) {
        cv_bus_message *m = calls.take(0);
        admit(bus, sender, m);
        bus_message_unref_queued(m, bus);
    }
    free(calls.messages);
}

static int ask_who(cv_bus *bus, BusSender *sender);

static int on_sender_known(cv_bus_message *reply, void *userdata, cv_bus_error *) {
    auto *sender = static_cast<BusSender *>(userdata);
    cv_bus *bus = reply->bus;
    int r = -cv_bus_message_get_errno(reply);
    if (r >= 0)
        r = bus_read_connection_creds(reply, &sender->creds);
    if (r >= 0) {
        join_user(bus, sender);
        return 1;
    }
    // Where somebody floods it, the broker has no room for some answers.
    if (IN_SET(r, -ETIMEDOUT, -ENOBUFS) && ask_who(bus, sender) >= 0)
        return 1;
    // He has gone, or the broker doesn't answer.
    for (BusQueue &calls = sender->user->calls; calls.size > 0;) {
        cv_bus_message *m = calls.take(0);
        if (m->header->type == CV_BUS_MESSAGE_METHOD_CALL)
            (void) cv_bus_reply_method_errno(m, r, nullptr);
        bus_message_unref_queued(m, bus);
    }
    forget_sender(bus, sender);
    return 1;
}

static int ask_who(cv_bus *bus, BusSender *sender) {
    constexpr unsigned QUESTIONS_MAX = 4;
    if (sender->n_asked >= QUESTIONS_MAX)
        return -ETIMEDOUT;
    const usec_t patience = 2 * USEC_PER_SEC << sender->n_asked++; // an answer may also be late
    OwnedMessage question;
    TRY(cv_bus_message_new_method_call(bus, Out(question), BUS_DRIVER_NAME, BUS_DRIVER_PATH, BUS_DRIVER_NAME,
                                       "GetConnectionCredentials"));
    TRY(cv_bus_message_append(question.get(), "s", sender->name));
    return cv_bus_call_async(bus, nullptr, question.get(), on_sender_known, sender, patience);
}

// Those that have nothing here any more, the oldest first. Who has moves to the end.
static void forget_old_senders(cv_bus *bus) {
    for (int tries = 2; tries > 0 && hashmap_size(bus->senders) >= SENDERS_KNOWN; tries--) {
        auto *oldest = hashmap_steal_first<BusSender>(bus->senders);
        if (oldest->n_ref == 1 && oldest->creds)
            drop_sender(oldest);
        else
            (void) hashmap_put(bus->senders, oldest->name, oldest); // whose place is free
    }
}

static int ask_for_sender(cv_bus *bus, const char *name, BusSender **ret) {
    forget_old_senders(bus);
    OwnedString copy = TRY_NEW(copy_text(name));
    OwnedBlock<BusUser> user(TRY_NEW(allocate_zeroed<BusUser>()));
    OwnedBlock<BusSender> sender(TRY_NEW(allocate_zeroed<BusSender>()));
    TRY(hashmap_ensure_put(&bus->senders, &string_hash_ops, copy.get(), sender.get()));
    *user = {.n_ref = 1, .uid = UID_INVALID};
    *sender = {.n_ref = 1, .name = copy.release(), .user = user.release(), .creds = nullptr, .n_asked = 0};
    *ret = sender.release();
    const int r = ask_who(bus, *ret);
    if (r < 0)
        forget_sender(bus, *ret);
    return r;
}

void bus_queue_received(cv_bus *bus, cv_bus_message *m) {
    // What the broker says, and answers, have been waited for.
    if (!bus->takes_turns || !m->sender || *m->sender != ':' ||
        IN_SET(m->header->type, CV_BUS_MESSAGE_METHOD_RETURN, CV_BUS_MESSAGE_METHOD_ERROR))
        return bus->rqueue.append(bus_message_ref_queued(m, bus));
    if (m->lacks_fds)
        return refuse(bus, m);
    auto *sender = hashmap_get<BusSender>(bus->senders, m->sender);
    if (!sender && ask_for_sender(bus, m->sender, &sender) < 0)
        return refuse(bus, m);
    admit(bus, sender, m);
}
