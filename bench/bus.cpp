// Messages, and calls that wait for their reply: to a peer that answers in a thread of this process, and to a
// broker of our own, where only this process's time counts.
#include "libcorvane/cv-bus/bus-message.h"

#include <benchmark/benchmark.h>
#include <dbus/dbus.h>
#include <signal.h>
#include <sys/socket.h>
#include <thread>

namespace {

// Compares our bus library with libdbus at building, parsing and calling. Both sides get the same
// two messages, one of four plain arguments and one with a dictionary of 1000 entries; the parse
// benchmarks take their bytes from the build functions. Calls go over connections that main makes
// once, either to a detached thread that answers with a fixed text or to the dbus-daemon that
// Broker starts. A call that fails ends the program through abort.
constexpr int LARGE = 1000; // entries of the dictionary

// ---- Ours ----

cv_bus *ours() {
    // Made at the first use and kept until the process ends, because messages of ours are created
    // and parsed on a bus. Nobody answers at the other end of the pair, which does no harm: these
    // messages are never sent.
    static cv_bus *const bus = [] {
        static int ends[2];
        cv_bus *made = nullptr;
        if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) < 0 || cv_bus_new(&made) < 0 ||
            cv_bus_set_fd(made, ends[0], ends[0]) < 0 || cv_bus_start(made) < 0)
            abort();
        return made;
    }();
    return bus;
}

cv_bus_message *build_ours(bool large) {
    cv_bus_message *m;
    if (cv_bus_message_new_method_call(ours(), &m, "org.example.Service", "/org/example/object",
                                       "org.example.Interface", "Method") < 0)
        abort();
    if (large) {
        cv_bus_message_open_container(m, 'a', "{sv}");
        for (int i = 0; i < LARGE; ++i)
            cv_bus_message_append(m, "{sv}", "SomePropertyName", "u", i);
        cv_bus_message_close_container(m);
    } else
        cv_bus_message_append(m, "ssub", "some-unit.service", "replace", 7u, 1);
    cv_bus_message_seal(m, 1, 0);
    return m;
}

void build_ours(benchmark::State &state, bool large) {
    for (auto _ : state)
        cv_bus_message_unref(build_ours(large));
}

void read_ours(benchmark::State &state, bool large) {
    cv_bus_message *m = build_ours(large);
    void *blob;
    size_t size;
    if (bus_message_get_blob(m, &blob, &size) < 0)
        abort();
    for (auto _ : state) {
        cv_bus_message *parsed;
        // Each round parses a fresh copy, since the message takes over its buffer while blob is
        // needed again in the next round. The copying is part of the measured time.
        if (bus_message_from_malloc(ours(), memdup(blob, size), size, nullptr, 0, nullptr, &parsed) < 0)
            abort();
        const char *text, *other;
        uint32_t number;
        int on;
        if (large) {
            cv_bus_message_enter_container(parsed, 'a', "{sv}");
            while (cv_bus_message_read(parsed, "{sv}", &text, "u", &number) > 0)
                benchmark::DoNotOptimize(number);
            cv_bus_message_exit_container(parsed);
        } else if (cv_bus_message_read(parsed, "ssub", &text, &other, &number, &on) <= 0)
            abort();
        cv_bus_message_unref(parsed);
    }
    free(blob);
    cv_bus_message_unref(m);
}

// ---- libdbus ----

DBusMessage *build_theirs(bool large) {
    DBusMessage *m = dbus_message_new_method_call("org.example.Service", "/org/example/object",
                                                  "org.example.Interface", "Method");
    if (large) {
        // One iterator for each level: the arguments, the array, an entry, and the variant around
        // the number. An inner level has to be closed before the level around it can take its next
        // element.
        DBusMessageIter all, dictionary, entry, variant;
        dbus_message_iter_init_append(m, &all);
        dbus_message_iter_open_container(&all, DBUS_TYPE_ARRAY, "{sv}", &dictionary);
        const char *name = "SomePropertyName";
        for (dbus_uint32_t i = 0; i < LARGE; ++i) {
            dbus_message_iter_open_container(&dictionary, DBUS_TYPE_DICT_ENTRY, nullptr, &entry);
            dbus_message_iter_append_basic(&entry, DBUS_TYPE_STRING, &name);
            dbus_message_iter_open_container(&entry, DBUS_TYPE_VARIANT, "u", &variant);
            dbus_message_iter_append_basic(&variant, DBUS_TYPE_UINT32, &i);
            dbus_message_iter_close_container(&entry, &variant);
            dbus_message_iter_close_container(&dictionary, &entry);
        }
        dbus_message_iter_close_container(&all, &dictionary);
    } else {
        const char *unit = "some-unit.service", *mode = "replace";
        dbus_uint32_t number = 7;
        // libdbus reads four bytes for a boolean, so a bool of one byte wouldn't do here.
        dbus_bool_t on = true;
        dbus_message_append_args(m, DBUS_TYPE_STRING, &unit, DBUS_TYPE_STRING, &mode, DBUS_TYPE_UINT32,
                                 &number, DBUS_TYPE_BOOLEAN, &on, DBUS_TYPE_INVALID);
    }
    // D-Bus forbids the serial 0, and a message that isn't sent gets no other by itself: without
    // this line, read_theirs would have bytes that can't be parsed. The lock fills in the length
    // of the body and ends all changes.
    dbus_message_set_serial(m, 1);
    dbus_message_lock(m);
    return m;
}

void build_theirs(benchmark::State &state, bool large) {
    for (auto _ : state)
        dbus_message_unref(build_theirs(large));
}

void read_theirs(benchmark::State &state, bool large) {
    DBusMessage *m = build_theirs(large);
    char *blob;
    int size;
    if (!dbus_message_marshal(m, &blob, &size))
        abort();
    for (auto _ : state) {
        // The library copies the bytes, so one blob serves all rounds and is freed after the last.
        // This matches the copy that read_ours makes itself.
        DBusMessage *parsed = dbus_message_demarshal(blob, size, nullptr);
        const char *text, *other;
        dbus_uint32_t number;
        dbus_bool_t on;
        if (large) {
            DBusMessageIter all, dictionary, entry, variant;
            dbus_message_iter_init(parsed, &all);
            dbus_message_iter_recurse(&all, &dictionary);
            for (; dbus_message_iter_get_arg_type(&dictionary) != DBUS_TYPE_INVALID;
                 dbus_message_iter_next(&dictionary)) {
                dbus_message_iter_recurse(&dictionary, &entry);
                dbus_message_iter_get_basic(&entry, &text);
                dbus_message_iter_next(&entry);
                dbus_message_iter_recurse(&entry, &variant);
                dbus_message_iter_get_basic(&variant, &number);
                benchmark::DoNotOptimize(number);
            }
        } else if (!dbus_message_get_args(parsed, nullptr, DBUS_TYPE_STRING, &text, DBUS_TYPE_STRING, &other,
                                          DBUS_TYPE_UINT32, &number, DBUS_TYPE_BOOLEAN, &on,
                                          DBUS_TYPE_INVALID))
            abort();
        dbus_message_unref(parsed);
    }
    dbus_free(blob);
    dbus_message_unref(m);
}

// ---- Calls ----

int answer_ours(cv_bus_message *m, void *, cv_bus_error *) {
    // The member isn't looked at. A call of GetId gets one string back, as it does from a broker,
    // so call_ours can read both replies in the same way.
    return cv_bus_reply_method_return(m, "s", "reply");
}

// Both ends of the socket pair live in this process. The server is set up completely before its
// thread starts and is used by that thread alone afterwards; the caller gets the client.
cv_bus *direct_ours() {
    int ends[2];
    cv_bus *server, *client;
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) < 0 || cv_bus_new(&server) < 0 ||
        cv_bus_set_fd(server, ends[0], ends[0]) < 0 ||
        cv_bus_set_server(server, true, {.qwords = {1, 2}}) < 0 || cv_bus_start(server) < 0 ||
        cv_bus_add_object(server, nullptr, "/", answer_ours, nullptr) < 0 || cv_bus_new(&client) < 0 ||
        cv_bus_set_fd(client, ends[1], ends[1]) < 0 || cv_bus_start(client) < 0)
        abort();
    std::thread([server] {
        // A result above 0 leads straight to the next cv_bus_process. At 0 there is nothing left
        // to do, and the thread sleeps in cv_bus_wait. A negative result of either call ends the
        // loop and drops the server.
        for (int r = 0; r >= 0;) {
            r = cv_bus_process(server, nullptr);
            if (r == 0)
                r = cv_bus_wait(server, UINT64_MAX);
        }
        cv_bus_unref(server);
    }).detach();
    return client;
}

DBusHandlerResult answer_theirs(DBusConnection *bus, DBusMessage *m, void *) {
    if (dbus_message_get_type(m) != DBUS_MESSAGE_TYPE_METHOD_CALL)
        return DBUS_HANDLER_RESULT_NOT_YET_HANDLED;
    DBusMessage *reply = dbus_message_new_method_return(m);
    const char *text = "reply";
    dbus_message_append_args(reply, DBUS_TYPE_STRING, &text, DBUS_TYPE_INVALID);
    // The connection keeps its own reference while the reply is queued, hence the unref. Returning
    // HANDLED stops libdbus from answering the call as well, with an error about an unknown
    // method.
    dbus_connection_send(bus, reply, nullptr);
    dbus_message_unref(reply);
    return DBUS_HANDLER_RESULT_HANDLED;
}

// The library accepts peers only through a main loop: this one watches the listening socket alone.
DBusConnection *accepted;
DBusWatch *listening;
// The order matters. Setting the watch functions fills listening at once; the client then connects
// while nobody has accepted it yet, and handling the watch accepts it and fills accepted. The
// filter is added before the thread starts to dispatch, so that no call comes in without its
// answer.
DBusConnection *direct_theirs() {
    dbus_threads_init_default();
    DBusServer *server = dbus_server_listen("unix:tmpdir=/tmp", nullptr);
    dbus_server_set_watch_functions(
        server, [](DBusWatch *watch, void *) -> dbus_bool_t { return listening = watch, true; },
        [](DBusWatch *, void *) {}, nullptr, nullptr, nullptr);
    // libdbus drops a new connection after this callback unless the callback takes a reference.
    dbus_server_set_new_connection_function(
        server, [](DBusServer *, DBusConnection *bus, void *) { accepted = dbus_connection_ref(bus); },
        nullptr, nullptr);
    char *address = dbus_server_get_address(server);
    DBusConnection *client = dbus_connection_open_private(address, nullptr);
    dbus_free(address);
    dbus_watch_handle(listening, DBUS_WATCH_READABLE);
    dbus_connection_add_filter(accepted, answer_theirs, nullptr, nullptr);
    std::thread([] {
        // Sleeps without a time limit until there is traffic, and returns false once the
        // connection is lost, which ends the thread.
        while (dbus_connection_read_write_dispatch(accepted, -1))
            ;
    }).detach();
    return client;
}

// One round is a whole trip: send the call, wait for the reply, read its string. A direct peer has
// no bus name, so destination is null there.
void call_ours(benchmark::State &state, cv_bus *bus, const char *destination, const char *path,
               const char *member) {
    for (auto _ : state) {
        cv_bus_message *reply;
        const char *text;
        if (cv_bus_call_method(bus, destination, path, "org.freedesktop.DBus", member, nullptr, &reply,
                               nullptr) < 0 ||
            cv_bus_message_read(reply, "s", &text) <= 0)
            abort();
        cv_bus_message_unref(reply);
    }
}

void call_theirs(benchmark::State &state, DBusConnection *bus, const char *destination, const char *path,
                 const char *member) {
    for (auto _ : state) {
        DBusMessage *m = dbus_message_new_method_call(destination, path, "org.freedesktop.DBus", member);
        DBusMessage *reply = dbus_connection_send_with_reply_and_block(bus, m, -1, nullptr);
        const char *text;
        if (!reply || !dbus_message_get_args(reply, nullptr, DBUS_TYPE_STRING, &text, DBUS_TYPE_INVALID))
            abort();
        dbus_message_unref(reply);
        dbus_message_unref(m);
    }
}

struct Broker {
    char address[256] = "";
    pid_t pid = 0;

    Broker() {
        // The daemon prints its address and then its pid, and fscanf waits for both. It stays in
        // the foreground, so this pid is the one that the destructor has to signal. Should the
        // destructor not run, as after abort, timeout ends the daemon after 300 seconds. All
        // benchmarks have to fit into that time, because main runs them after this start.
        FILE *f = popen("exec timeout 300 dbus-daemon --session --nofork --print-address=1 --print-pid=1 "
                        "--address=unix:tmpdir=/tmp 2>/dev/null",
                        "re");
        if (!f || fscanf(f, "%255s %d", address, &pid) != 2)
            abort();
    }
    ~Broker() { kill(pid, SIGTERM); }
};

} // namespace

int main(int argc, char **argv) {
    benchmark::Initialize(&argc, argv);
    for (const bool large : {false, true}) {
        const std::string what = large ? "dictionary" : "call";
        benchmark::RegisterBenchmark(("build/" + what + "/ours").c_str(),
                                     [=](auto &state) { build_ours(state, large); });
        benchmark::RegisterBenchmark(("build/" + what + "/libdbus").c_str(),
                                     [=](auto &state) { build_theirs(state, large); });
        benchmark::RegisterBenchmark(("parse and read/" + what + "/ours").c_str(),
                                     [=](auto &state) { read_ours(state, large); });
        benchmark::RegisterBenchmark(("parse and read/" + what + "/libdbus").c_str(),
                                     [=](auto &state) { read_theirs(state, large); });
    }
    cv_bus *const direct = direct_ours();
    DBusConnection *const direct_peer = direct_theirs();
    benchmark::RegisterBenchmark("call/peer/ours",
                                 [=](auto &state) { call_ours(state, direct, nullptr, "/", "GetId"); });
    benchmark::RegisterBenchmark(
        "call/peer/libdbus", [=](auto &state) { call_theirs(state, direct_peer, nullptr, "/", "GetId"); });

    const Broker broker;
    cv_bus *client;
    if (cv_bus_new(&client) < 0 || cv_bus_set_address(client, broker.address) < 0 ||
        cv_bus_set_bus_client(client, true) < 0 || cv_bus_start(client) < 0)
        abort();
    DBusConnection *const client_peer = dbus_connection_open_private(broker.address, nullptr);
    // Opening only connects. This sends the Hello that a broker demands before it serves any other
    // call.
    dbus_bus_register(client_peer, nullptr);
    const char *const driver = "org.freedesktop.DBus", *const path = "/org/freedesktop/DBus";
    benchmark::RegisterBenchmark("call/broker/ours",
                                 [=](auto &state) { call_ours(state, client, driver, path, "GetId"); });
    benchmark::RegisterBenchmark(
        "call/broker/libdbus", [=](auto &state) { call_theirs(state, client_peer, driver, path, "GetId"); });
    benchmark::RunSpecifiedBenchmarks();
}
