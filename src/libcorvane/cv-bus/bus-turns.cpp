// Calls of many users on one connection: each user's wait in a queue of his own, and the users take turns.
// The broker says who somebody is when his first message comes, and only his messages wait for that.
#include "libcorvane/cv-bus/bus-connection.h"
#include "libcorvane/cv-bus/bus-creds.h"

#include <unistd.h>

// What the messages of all strangers may take, until they are freed. Each user may have as much as is still
// left, so there is always room for a further one.
constexpr size_t KEPT_MAX = 64 * 1024 * 1024;
constexpr size_t DESCRIPTOR_COST = 64 * 1024;
// Calls of a user that wait for an authorization: the broker lets nobody have many questions open.
constexpr size_t AT_WORK_MAX = 16;
constexpr unsigned SENDERS_KNOWN = 1000;
constexpr size_t REFUSALS_MAX = 1000;
static size_t kept_by_all;

struct BusUser {
    unsigned n_ref; // his connections to the broker
    uid_t uid;      // UID_INVALID: one connection, until the broker has answered
    size_t kept, n_messages;
    BusQueue calls;           // that nobody has looked at
    ListLinks<BusUser> turns; // while he is known and calls wait
};

struct BusSender {
    unsigned n_ref; // by the list of those that are known, and by his messages
    char *name;
    BusUser *user;
    cv_bus_creds *creds; // NULL until the broker has answered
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

cv_bus_creds *bus_sender_creds(const BusSender *sender) { return sender->creds; }

void bus_message_leave_sender(cv_bus_message *m) {
    if (!m->origin)
        return;
    m->origin->user->kept -= m->kept;
    --m->origin->user->n_messages;
    kept_by_all -= m->kept;
    drop_sender(m->origin);
}

// ---- Turns ----

static bool has_no_limit(const BusUser *user) { return user->uid == 0 || user->uid == getuid(); }

static void append_call(cv_bus *bus, BusUser *user, cv_bus_message *m) {
    if (user->calls.make_room() < 0) {
        bus_message_unref_queued(m, bus);
        return;
    }
    user->calls.append(m);
    if (user->calls.size > 1 || user->uid == UID_INVALID)
        return;
    if (has_no_limit(user)) // before any number of others
        list_prepend<&BusUser::turns>(bus->turns, user);
    else
        list_append<&BusUser::turns>(bus->turns, user);
}

static BusUser *next_user(const cv_bus *bus) {
    if (bus->wqueue.size == 0) // else the broker doesn't even take the answers to earlier calls
        for (BusUser *user : each_in_list<&BusUser::turns>(bus->turns))
            if (user->n_messages - user->calls.size < AT_WORK_MAX || has_no_limit(user))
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
    return m;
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

// ---- Who is it? ----

static void join_user(cv_bus *bus, BusSender *sender) {
    BusUser *alone = sender->user, *user = alone;
    for (const BusSender *other : values<BusSender>(bus->senders))
        if (other->user->uid == sender->creds->euid)
            user = other->user;
    BusQueue calls = alone->calls;
    alone->calls = {};
    if (user == alone)
        user->uid = sender->creds->euid;
    else {
        ++user->n_ref;
        user->kept += alone->kept;
        user->n_messages += alone->n_messages;
        sender->user = user;
        drop_user(alone);
    }
    while (calls.size > 0)
        append_call(bus, user, calls.take(0));
    free(calls.messages);
}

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
    // He has gone, or the broker didn't answer in time.
    for (BusQueue &calls = sender->user->calls; calls.size > 0;) {
        cv_bus_message *m = calls.take(0);
        if (m->header->type == CV_BUS_MESSAGE_METHOD_CALL)
            (void) cv_bus_reply_method_errno(m, r, nullptr);
        bus_message_unref_queued(m, bus);
    }
    forget_sender(bus, sender);
    return 1;
}

static int ask_for_sender(cv_bus *bus, const char *name, BusSender **ret) {
    if (hashmap_size(bus->senders) >= SENDERS_KNOWN)
        if (auto *oldest = hashmap_first<BusSender>(bus->senders); oldest->n_ref == 1 && oldest->creds)
            forget_sender(bus, oldest);
    OwnedString copy = TRY_NEW(copy_text(name));
    OwnedBlock<BusUser> user(TRY_NEW(allocate_zeroed<BusUser>()));
    OwnedBlock<BusSender> sender(TRY_NEW(allocate_zeroed<BusSender>()));
    TRY(hashmap_ensure_put(&bus->senders, &string_hash_ops, copy.get(), sender.get()));
    *user = {.n_ref = 1, .uid = UID_INVALID};
    *sender = {.n_ref = 1, .name = copy.release(), .user = user.release(), .creds = nullptr};
    *ret = sender.release();
    const int r = cv_bus_call_method_async(bus, nullptr, BUS_DRIVER_NAME, BUS_DRIVER_PATH, BUS_DRIVER_NAME,
                                           "GetConnectionCredentials", on_sender_known, *ret, "s", name);
    if (r < 0)
        forget_sender(bus, *ret);
    return r;
}

// ---- Arrival ----

static void refuse(cv_bus *bus, cv_bus_message *m) {
    // Who sends faster than the broker takes answers gets none.
    if (m->header->type == CV_BUS_MESSAGE_METHOD_CALL && bus->wqueue.size < REFUSALS_MAX)
        (void) cv_bus_reply_method_errorf(m, "org.freedesktop.DBus.Error.LimitsExceeded",
                                          "Too many calls of this user are waiting.");
}

void bus_queue_received(cv_bus *bus, cv_bus_message *m) {
    // What the broker says, and answers, have been waited for.
    if (!bus->takes_turns || !m->sender || *m->sender != ':' ||
        IN_SET(m->header->type, CV_BUS_MESSAGE_METHOD_RETURN, CV_BUS_MESSAGE_METHOD_ERROR))
        return bus->rqueue.append(bus_message_ref_queued(m, bus));
    auto *sender = hashmap_get<BusSender>(bus->senders, m->sender);
    if (!sender && ask_for_sender(bus, m->sender, &sender) < 0)
        return refuse(bus, m);
    BusUser *user = sender->user;
    const size_t size = has_no_limit(user) ? 0 : bus_message_size(m) + sizeof *m + m->n_fds * DESCRIPTOR_COST;
    if (size > 0 && user->kept + size > KEPT_MAX - kept_by_all)
        return refuse(bus, m);
    m->origin = sender;
    ++sender->n_ref;
    m->kept = size;
    user->kept += size;
    ++user->n_messages;
    kept_by_all += size;
    append_call(bus, user, bus_message_ref_queued(m, bus));
}
