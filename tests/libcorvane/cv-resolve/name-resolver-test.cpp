/*
 * Checks a resolver that hands name lookups to threads and delivers the answers through callbacks.
 * A query is queued first; its callback runs only when the caller processes or waits, or when an
 * attached event loop runs. The callbacks note what they got in an object passed as user data,
 * which has to outlive the query. The later tests cover the limits: an answer too large to pass
 * on, a full table of queries, and a resolver that ends while queries or answers are outstanding.
 */
#include "libcorvane/cv-resolve/name-resolver.h"

#include "basic/time/time-units.h"
#include "tests/support/failing-calls.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"

#include <arpa/inet.h>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/syscall.h>

namespace {

// A ret of -1 means that no answer has come yet; the event loop test waits for it to change.
struct Answer {
    int ret = -1, error = 0, count = 0;
    std::string text;
};

// Saves errno first, since getnameinfo may overwrite it and it explains an EAI_SYSTEM result. The
// text is that of the last address, while the count adds up over all calls that share the same
// Answer.
int take_addresses(cv_resolve_query *, int ret, const addrinfo *result, void *userdata) {
    auto *answer = static_cast<Answer *>(userdata);
    answer->error = errno;
    answer->ret = ret;
    for (; result; result = result->ai_next) {
        char text[100];
        getnameinfo(result->ai_addr, result->ai_addrlen, text, sizeof(text), nullptr, 0, NI_NUMERICHOST);
        answer->text = text;
        answer->count++;
    }
    return 0;
}

// Runs until the resolver waits for no more events, which means that no query is open. A failed
// assertion leaves only this function, not the test that called it.
void finish(cv_resolve *r) {
    while (cv_resolve_get_events(r) != 0)
        ASSERT_GE(cv_resolve_wait(r, 20 * USEC_PER_SEC), 0);
}

TEST(NameResolver, AnswersBothWays) {
    const auto before = open_descriptors();
    {
        OwnedResolve r;
        ASSERT_EQ(cv_resolve_new(Out(r)), 0);
        Answer numeric, bad;
        // AI_NUMERICHOST keeps the test off the network: a text that is no address fails with
        // EAI_NONAME instead of being looked up. The socket type limits the answer to one entry
        // per address.
        addrinfo hints{};
        hints.ai_flags = AI_NUMERICHOST;
        hints.ai_socktype = SOCK_STREAM;
        OwnedResolveQuery query;
        ASSERT_EQ(
            cv_resolve_getaddrinfo(r.get(), Out(query), "192.0.2.7", "80", &hints, take_addresses, &numeric),
            0);
        ASSERT_EQ(
            cv_resolve_getaddrinfo(r.get(), nullptr, "no number", nullptr, &hints, take_addresses, &bad), 0);
        // Nothing has been processed so far, so the query counts as open even if a thread has
        // finished it.
        EXPECT_EQ(cv_resolve_query_is_done(query.get()), 0);

        std::string names;
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(80);
        inet_pton(AF_INET, "192.0.2.9", &address.sin_addr);
        // Captures nothing, so that it can serve as a plain function pointer; the string arrives
        // as user data. A name that was not asked for comes as null and is written as "-".
        const auto take_names = [](cv_resolve_query *, int ret, const char *host, const char *service,
                                   void *userdata) {
            *static_cast<std::string *>(userdata) =
                std::to_string(ret) + " " + (host ? host : "-") + " " + (service ? service : "-");
            return 0;
        };
        const auto *sa = reinterpret_cast<sockaddr *>(&address);
        ASSERT_EQ(cv_resolve_getnameinfo(r.get(), nullptr, sa, sizeof(address),
                                         NI_NUMERICHOST | NI_NUMERICSERV, CV_RESOLVE_GET_SERVICE, take_names,
                                         &names),
                  0);
        finish(r.get());
        EXPECT_EQ(numeric.ret, 0);
        EXPECT_EQ(numeric.text, "192.0.2.7");
        EXPECT_EQ(bad.ret, EAI_NONAME);
        EXPECT_EQ(names, "0 - 80");
        EXPECT_EQ(cv_resolve_query_is_done(query.get()), 1);
        EXPECT_EQ(cv_resolve_process(r.get()), 0);

        // Wrong arguments are refused at the call and queue nothing: 8 bytes are too few for an
        // IPv4 socket address, which has 16, and the next line has the right length but an unknown
        // selection, 4.
        EXPECT_EQ(cv_resolve_getnameinfo(r.get(), nullptr, sa, 8, 0, 1, take_names, &names), -EINVAL);
        EXPECT_EQ(cv_resolve_getnameinfo(r.get(), nullptr, sa, 16, 0, 4, take_names, &names), -EINVAL);
        EXPECT_EQ(cv_resolve_getaddrinfo(r.get(), nullptr, std::string(20000, 'x').c_str(), nullptr, nullptr,
                                         take_addresses, &bad),
                  -ENAMETOOLONG);
        // The child holds a copy of the parent's resolver. It may not process it, and dropping the
        // copy must leave the parent's threads working, which the lookup after this proves.
        run_in_child([&] {
            EXPECT_EQ(cv_resolve_process(r.get()), -ECHILD);
            r.reset();
        });
        // Cleared so that the earlier answer cannot pass for the new one.
        names.clear();
        ASSERT_EQ(cv_resolve_getnameinfo(r.get(), nullptr, sa, sizeof(address),
                                         NI_NUMERICHOST | NI_NUMERICSERV, CV_RESOLVE_GET_HOST, take_names,
                                         &names),
                  0);
        finish(r.get());
        EXPECT_EQ(names, "0 192.0.2.9 -");
    }
    EXPECT_EQ(open_descriptors(), before);
}

// One name with more addresses than a record holds must not take the others down.
TEST(NameResolver, TooManyAddressesFailOneQueryOnly) {
    run_isolated({.namespaces = CLONE_NEWNS, .writable = {"/etc"}}, [] {
        std::ofstream hosts("/etc/hosts");
        for (int i = 1; i <= 250; i++)
            hosts << "192.0.2." << i << " many.test\n";
        hosts << "192.0.2.77 one.test\n";
        hosts.close();
        // Restricts lookups to the hosts file, so that no name server is asked.
        std::ofstream("/etc/nsswitch.conf") << "hosts: files\n";

        OwnedResolve r;
        OwnedEvent loop;
        ASSERT_EQ(cv_event_new(Out(loop)), 0);
        ASSERT_EQ(cv_resolve_new(Out(r)), 0);
        ASSERT_EQ(cv_resolve_attach_event(r.get(), loop.get(), 0), 0);
        EXPECT_EQ(cv_resolve_attach_event(r.get(), loop.get(), 0), -EBUSY);
        Answer many, one;
        ASSERT_EQ(
            cv_resolve_getaddrinfo(r.get(), nullptr, "many.test", nullptr, nullptr, take_addresses, &many),
            0);
        while (many.ret == -1)
            ASSERT_GE(cv_event_run(loop.get(), 20 * USEC_PER_SEC), 0);
        // The answer did not fit, which is reported as a system error with the reason in errno.
        // The query after this one shows that the resolver still works.
        EXPECT_EQ(many.ret, EAI_SYSTEM);
        EXPECT_EQ(many.error, ENOBUFS);
        ASSERT_EQ(
            cv_resolve_getaddrinfo(r.get(), nullptr, "one.test", nullptr, nullptr, take_addresses, &one), 0);
        while (one.ret == -1)
            ASSERT_GE(cv_event_run(loop.get(), 20 * USEC_PER_SEC), 0);
        EXPECT_EQ(one.text, "192.0.2.77");
        EXPECT_EQ(cv_resolve_detach_event(r.get()), 1);
    });
}

TEST(NameResolver, QueriesEndWithTheirResolver) {
    // Static because the destroy callback below captures nothing; reset here so that the test can
    // be repeated.
    static int destroyed;
    destroyed = 0;
    OwnedResolve r;
    ASSERT_EQ(cv_resolve_new(Out(r)), 0);
    addrinfo hints{};
    hints.ai_flags = AI_NUMERICHOST;
    OwnedResolveQuery held;
    Answer answer;
    ASSERT_EQ(
        cv_resolve_getaddrinfo(r.get(), Out(held), "192.0.2.1", nullptr, &hints, take_addresses, &answer), 0);
    // Starts at 1 for the held query. The loop adds queries until one is refused, so 256 is the
    // most that can be open at once.
    int made = 1;
    while (resolve_getaddrinfo_with_destroy_callback(
               r.get(), nullptr, "192.0.2.1", nullptr, &hints, take_addresses, [](void *) { destroyed++; },
               &answer) >= 0)
        made++;
    EXPECT_EQ(made, 256);
    held.reset(); // its answer is dropped
    EXPECT_EQ(cv_resolve_process(r.get()) >= 0, true);
    r.reset();
    // All but the held query have the callback: 256 - 1 = 255. The refused one must not run it,
    // and neither processing nor the end of the resolver may run it twice.
    EXPECT_EQ(destroyed, 255);
}

// Without larger buffers, the threads soon wait for room to answer.
TEST(NameResolver, EndsWhileNobodyTakesItsAnswers) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/mnt"}}, [] {
        std::ofstream hosts("/mnt/hosts");
        for (int i = 1; i <= 50; i++)
            hosts << "192.0.2." << i << " some.test\n";
        hosts.close();
        ASSERT_EQ(mount("/mnt/hosts", "/etc/hosts", nullptr, MS_BIND, nullptr), 0);
        // Setting socket options fails from here on, so the buffers keep their default size and
        // fill up early.
        refuse_calls({{SYS_setsockopt, EPERM}});
        // Should the threads never end, the signal kills the process instead of leaving the test
        // hanging.
        alarm(60);
        OwnedResolve r;
        ASSERT_EQ(cv_resolve_new(Out(r)), 0);
        Answer answer;
        for (int i = 0; i < 256; i++)
            ASSERT_EQ(cv_resolve_getaddrinfo(r.get(), nullptr, "some.test", nullptr, nullptr, take_addresses,
                                             &answer),
                      0);
        ASSERT_EQ(cv_resolve_wait(r.get(), USEC_PER_MINUTE), 1);
        // Without hints, each of the 50 addresses comes once per socket type: stream, datagram and
        // raw, 50 * 3 = 150. As all queries share this Answer, the number also proves that just
        // one was delivered.
        EXPECT_EQ(answer.count, 150);
        // Gives the threads time to fill the buffers and block before the resolver is dropped.
        usleep(300 * USEC_PER_MSEC);
        r.reset();
    });
}

} // namespace
