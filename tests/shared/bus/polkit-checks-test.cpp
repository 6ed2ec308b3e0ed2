/*
 * Checks how a service asks polkit whether a caller may do something, both asynchronously and
 * blocking. Three parties share a private bus: the service, driven by the event loop on the test's
 * thread; a client on its own thread with another user id; and, in the first test, an authority
 * whose answer depends on the action's name. A call lists the actions it needs, and the handler
 * starts over after each answer until all are granted or one is refused.
 */
#include "shared/bus/polkit-checks.h"

#include "basic/text/string-vector.h"
#include "basic/users/user-identity.h"
#include "fundamental/result.h"
#include "libcorvane/cv-event/event-loop.h"
#include "tests/support/bus-peer.h"
#include "tests/support/private-bus.h"

#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

constexpr uid_t NOBODY = 65534;

// A service whose callers are ordinary users, and the authority that it asks.
class Polkit : public testing::Test {
protected:
    // Without these rules, clients with other user ids could be turned away before they reach the
    // service.
    PrivateBus broker{"<allow user='*'/><allow send_destination='*' eavesdrop='true'/><allow "
                      "eavesdrop='true'/><allow own='*'/>"};
    OwnedEvent event;
    OwnedBus service;
    // Holds the pending questions and their answers; the asynchronous check creates it on first
    // use.
    Hashmap *registry = nullptr;
    std::vector<std::string> asked; // of polkit: action and details
    std::string name, message;      // of the error that the client got
    int handled = 0;
    // This user passes without a question. UID_INVALID stands for nobody.
    uid_t good_user = UID_INVALID;
    bool blocking = false;

    void SetUp() override {
        if (!broker.runs())
            GTEST_SKIP() << "no message broker is installed";
        if (geteuid() != 0)
            GTEST_SKIP() << "only root can play other users";
        // Despite its name this is the path of the socket: for "unix:path=/x/bus" it is "/x/bus",
        // and cutting at the last slash gives "/x". Other users need to pass through the directory
        // and to write to the socket to connect.
        const std::string folder = broker.address().substr(strlen("unix:path="));
        ASSERT_EQ(chmod(folder.substr(0, folder.rfind('/')).c_str(), 0755), 0);
        ASSERT_EQ(chmod(folder.c_str(), 0777), 0);
        service = connect_to(broker.address());
        ASSERT_EQ(cv_event_new(Out(event)), 0);
        ASSERT_EQ(cv_bus_request_name(service.get(), "test.Door", 0), 1);
        ASSERT_EQ(cv_bus_attach_event(service.get(), event.get(), 0), 0);
        ASSERT_EQ(cv_bus_add_object(service.get(), nullptr, "/door", handle, this), 0);
    }
    void TearDown() override { bus_verify_polkit_async_registry_free(registry); }

    // The call names the actions that it needs.
    static int handle(cv_bus_message *m, void *userdata, cv_bus_error *error) {
        // Runs again from the top for the same message whenever an answer arrives. With "allow"
        // and "allow2", the first run asks about one, the second finds that answer and asks about
        // the other, and the third replies: two questions, three runs.
        auto *test = static_cast<Polkit *>(userdata);
        ++test->handled;
        OwnedStrings actions;
        TRY(cv_bus_message_read_strv(m, Out(actions)));
        // The last name has no value, and must not turn up in the question that polkit gets.
        static constexpr const char *details[] = {"unit", "a.service", "odd", nullptr};
        for (const char *action : each_string(actions)) {
            const int r =
                TRY(test->blocking
                        ? bus_test_polkit(m, CAP_SYS_ADMIN, action, details, test->good_user, nullptr, error)
                        : bus_verify_polkit_async(m, CAP_SYS_ADMIN, action, details, false, test->good_user,
                                                  &test->registry, error));
            // The question is still open: 1 marks the message as handled, and the reply comes from
            // a later run.
            if (r == 0)
                return 1;
        }
        return cv_bus_reply_method_return(m, nullptr);
    }

    int answer(cv_bus_message *m) {
        const char *kind, *key, *sender, *action, *cancel;
        if (!cv_bus_message_is_method_call(m, "org.freedesktop.PolicyKit1.Authority", "CheckAuthorization"))
            return 0;
        TRY(cv_bus_message_read(m, "(sa{sv})s", &kind, 1u, &key, "s", &sender, &action));
        // Callers must be identified by their unique name, which starts with a colon. Anything
        // else puts a question mark into the text, and the comparison in the test fails.
        std::string question = std::string(kind) + " " + key + (*sender == ':' ? " " : " ? ") + action;
        TRY(cv_bus_message_enter_container(m, 'a', "{ss}"));
        const char *detail, *value;
        while (TRY(cv_bus_message_read(m, "{ss}", &detail, &value)) > 0)
            question += std::string(" ") + detail + "=" + value;
        TRY(cv_bus_message_exit_container(m));
        uint32_t flags;
        TRY(cv_bus_message_read(m, "us", &flags, &cancel));
        asked.push_back(question + (flags ? " interactive" : ""));
        if (strcmp(action, "fail") == 0)
            return cv_bus_reply_method_errorf(m, "test.Broken", "It is broken");
        // "wait" is taken but never answered. Otherwise the two booleans say whether the action is
        // allowed and whether asking the user could still help; "allow2" counts as allowed, since
        // only five letters are compared.
        return strcmp(action, "wait") == 0
                   ? 1
                   : cv_bus_reply_method_return(m, "(bba{ss})", strncmp(action, "allow", 5) == 0,
                                                strcmp(action, "ask") == 0, 0u);
    }

    // What a user gets who calls the service.
    int call_as(uid_t uid, std::vector<const char *> actions, bool interactive = false) {
        std::atomic<bool> done = false;
        int result = -1;
        handled = 0;
        name = message = "";
        std::thread client([&] {
            // The library's setresuid would change all threads, and the service on the test's
            // thread has to stay root.
            syscall(SYS_setresuid, uid, uid, uid); // of this thread alone
            const OwnedBus bus = connect_to(broker.address());
            OwnedMessage m;
            actions.push_back(nullptr);
            BusError error;
            EXPECT_EQ(cv_bus_message_new_method_call(bus.get(), Out(m), "test.Door", "/door", "x.Y", "Open"),
                      0);
            EXPECT_GE(cv_bus_message_set_allow_interactive_authorization(m.get(), interactive), 0);
            EXPECT_GE(cv_bus_message_append_strv(m.get(), const_cast<char **>(actions.data())), 0);
            // The short limit is what ends a call whose question is never answered.
            result = cv_bus_call(bus.get(), m.get(), 300 * USEC_PER_MSEC, &error, nullptr);
            name = error.name ? error.name : "";
            message = error.message ? error.message : "";
            // Set last, as it stops the loop below. The results are read only after join.
            done = true;
        });
        while (!done)
            EXPECT_GE(cv_event_run(event.get(), 5 * USEC_PER_MSEC), 0);
        client.join();
        // Deals with events still waiting after the client has gone, so that the registry is up to
        // date when a test looks at it.
        while (cv_event_run(event.get(), 0) > 0)
            ;
        return result < 0 ? result : 0;
    }
};

TEST_F(Polkit, DecidesForOrdinaryUsers) {
    const BusPeer authority(broker.address(), {"org.freedesktop.PolicyKit1"},
                            [this](cv_bus_message *m) { return answer(m); });
    const struct {
        uid_t uid;
        std::vector<const char *> actions;
        int result;
        size_t questions;
        const char *error = "";
        bool interactive = false;
    } cases[] = {
        {0, {"deny"}, 0, 0},
        {NOBODY, {"allow"}, 0, 1},
        {NOBODY, {"allow", "allow2"}, 0, 2},
        {NOBODY, {"deny"}, -EACCES, 1, "org.freedesktop.DBus.Error.AccessDenied"},
        {NOBODY, {"allow", "deny"}, -EACCES, 2, "org.freedesktop.DBus.Error.AccessDenied"},
        {NOBODY, {"fail"}, -EIO, 1, "test.Broken"},
        {NOBODY, {"ask"}, -EACCES, 1, "org.freedesktop.DBus.Error.InteractiveAuthorizationRequired", true},
    };
    for (const auto &[uid, actions, result, questions, error, interactive] : cases) {
        SCOPED_TRACE(actions.back());
        asked.clear();
        const int r = call_as(uid, actions, interactive);
        // Only the sign is compared; the exact error is checked by its name.
        EXPECT_EQ(r < 0, result < 0) << r;
        EXPECT_EQ(name, error) << message;
        EXPECT_EQ(asked.size(), questions);
        // One run for the call itself and one more for each answer.
        EXPECT_EQ(handled, int(questions) + 1);
        if (questions) {
            EXPECT_EQ(asked[0], std::string("system-bus-name name ") + actions[0] + " unit=a.service" +
                                    (interactive ? " interactive" : ""));
        }
        EXPECT_TRUE(hashmap_isempty(registry)) << "an answer is forgotten once the call is over";
    }
    // Even "deny" passes now, and nothing reaches the authority.
    good_user = NOBODY;
    asked.clear();
    EXPECT_EQ(call_as(NOBODY, {"deny"}), 0);
    EXPECT_TRUE(asked.empty());
    good_user = UID_INVALID;

    EXPECT_LT(call_as(NOBODY, {"wait"}), 0);
    // The client gave up, but the question has no answer yet and so keeps its entry.
    EXPECT_EQ(hashmap_size(registry), 1u);
    // Storing the result keeps TearDown from freeing the same registry twice.
    registry = bus_verify_polkit_async_registry_free(registry);

    blocking = true;
    EXPECT_EQ(call_as(NOBODY, {"allow"}), 0);
    // The blocking check gets no place to report that asking could help, so "ask" ends in the same
    // error as "deny".
    for (const char *action : {"deny", "ask"}) {
        EXPECT_LT(call_as(NOBODY, {action}), 0);
        EXPECT_EQ(name, "org.freedesktop.DBus.Error.AccessDenied") << action;
    }
}

TEST_F(Polkit, NobodyThereMeansNo) {
    // Runs twice, first asynchronously and then blocking. No authority is on the bus, and both
    // must refuse, even for "allow".
    for (blocking = false;; blocking = true) {
        EXPECT_LT(call_as(NOBODY, {"allow"}), 0);
        EXPECT_EQ(name, "org.freedesktop.DBus.Error.AccessDenied") << message;
        if (blocking)
            break;
    }
}

} // namespace
