// A call and its reply over a socket pair, both ends in one thread, beside the bare transfer of the same
// bytes: what the kernel takes in any case.
#include <benchmark/benchmark.h>

#include "shared/json/json-build.h"
#include "shared/varlink/varlink-answer.h"
#include "shared/varlink/varlink-call.h"
#include "shared/varlink/varlink-listen.h"

#include <stdlib.h>
#include <string>
#include <sys/socket.h>
#include <unistd.h>

namespace {

// Non-blocking, because one thread serves both ends: a blocking send of more than the socket holds
// would wait for a reader that can't run. The structure doesn't close its ends; whoever uses it
// hands them on or closes them.
struct SocketPair {
    int ends[2];
    SocketPair() {
        if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0, ends) < 0)
            abort();
    }
};

int echo(Varlink *link, JsonVariant *parameters, VarlinkMethodFlags, void *) {
    return varlink_reply(link, parameters);
}

// Takes every step that can be taken now.
void settle(Varlink *link) {
    // A positive result means that a step was made and another may follow, zero that the link has
    // to wait for the other end.
    int r;
    while ((r = varlink_process(link)) > 0)
        ;
    if (r < 0)
        abort();
}

void call_ours(benchmark::State &state, size_t size) {
    const std::string text(size, 'x');
    const SocketPair pair;
    OwnedVarlinkServer server;
    OwnedVarlink client;
    // The server's side of the connection. It is driven directly below, with no event loop.
    Varlink *accepted;
    if (varlink_server_new(Out(server), {}) < 0 ||
        varlink_server_bind_method(server.get(), "a.Echo", echo) < 0 ||
        varlink_server_add_connection(server.get(), pair.ends[0], &accepted) < 0 ||
        varlink_connect_fd(Out(client), pair.ends[1]) < 0)
        abort();
    for (auto _ : state) {
        if (varlink_invokeb(client.get(), "a.Echo",
                            JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("text", text.c_str()))) < 0)
            abort();
        // The two ends take turns until the reply has come back. A megabyte may not fit into the
        // socket at once, so a large call can need several rounds, in which one end makes room for
        // the other.
        while (!varlink_is_idle(client.get())) {
            settle(client.get());
            settle(accepted);
        }
    }
    varlink_server_close_connections(server.get());
}

// Sends and receives in turn until all bytes have arrived. When the socket is full or empty, the
// call fails and counts as 0 bytes, so the loop simply tries again. Once everything is sent, it
// goes on receiving alone.
void transfer(int from, int to, const std::string &text, std::string &room) {
    for (size_t sent = 0, received = 0; received < text.size();) {
        const ssize_t n = sent < text.size() ? send(from, text.data() + sent, text.size() - sent, 0) : 0;
        sent += n > 0 ? static_cast<size_t>(n) : 0;
        const ssize_t m = recv(to, room.data(), room.size(), 0);
        received += m > 0 ? static_cast<size_t>(m) : 0;
    }
}

void call_kernel(benchmark::State &state, size_t size) {
    // The zero byte ends a message in Varlink. With "x" as text, the call is
    // {"method":"a.Echo","parameters":{"text":"x"}} and the reply is the same without the method,
    // each followed by that byte.
    const std::string parameters = R"("parameters":{"text":")" + std::string(size, 'x') + "\"}}" + '\0';
    const std::string call = R"({"method":"a.Echo",)" + parameters, reply = "{" + parameters;
    std::string room(1 << 16, 0);
    const SocketPair pair;
    for (auto _ : state) {
        // The call goes from end 1 to end 0 and the reply back, the same directions as between
        // client and server above.
        transfer(pair.ends[1], pair.ends[0], call, room);
        transfer(pair.ends[0], pair.ends[1], reply, room);
    }
    close(pair.ends[0]);
    close(pair.ends[1]);
}

} // namespace

int main(int argc, char **argv) {
    benchmark::Initialize(&argc, argv);
    for (const size_t size : {10, 10'000, 1'000'000}) {
        const std::string work = "call/" + std::to_string(size) + " bytes";
        // The size is copied into the lambda, since the loop variable is gone by the time the
        // benchmarks run.
        benchmark::RegisterBenchmark((work + "/ours").c_str(), [=](auto &state) { call_ours(state, size); });
        benchmark::RegisterBenchmark((work + "/kernel").c_str(),
                                     [=](auto &state) { call_kernel(state, size); });
    }
    benchmark::RunSpecifiedBenchmarks();
}
