/*
 * Checks how users, groups and memberships are looked up and listed across varlink services,
 * record files, libc's databases and the built-in root and nobody. on_own_machine() sets up small
 * databases below /etc, and Service forks a process that answers on a socket in the folder where
 * lookups search for services. The tests then combine flags, environment variables and faulty
 * answers, and judge by the returned code, the order of names or a source's name hidden in the
 * real name. Sockets outlive their killed process, so tests that go on remove them by hand.
 */
#include "shared/users/account-lookup.h"

#include "basic/io/descriptor.h"
#include "libcorvane/cv-event/event-loop.h"
#include "shared/varlink/varlink-answer.h"
#include "shared/varlink/varlink-listen.h"
#include "tests/shared/users/account-json.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/test-modules.h"

#include <algorithm>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <memory>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

const std::string SERVICES = "/run/corvane/userdb/";
// Leaves the varlink services as the single source, so that a result can be traced to them.
constexpr UserdbFlags SERVICES_ONLY = USERDB_NO_NSS | USERDB_NO_DROPIN | USERDB_NO_SYNTHESIS;

void write(const std::string &path, const std::string &text) {
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    EXPECT_TRUE(std::ofstream(path) << text) << path;
}

// Runs a case on a machine that has the users root and x, and the groups root, crew and empty.
void on_own_machine(const std::function<void()> &body) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}, .writable = {"/etc"}}, [&] {
        // Naming just "files" keeps other modules of the machine from adding accounts. The real
        // name "nss" in passwd later tells that a record came from here.
        write("/etc/nsswitch.conf", "passwd: files\ngroup: files\nshadow: files\ngshadow: files\n");
        write("/etc/passwd", "root:x:0:0:nss:/root:/bin/sh\nx:x:1000:1000:nss:/home/x:/bin/sh\n");
        write("/etc/shadow", "root:*:1::::::\nx:$6$x:1::::::\n");
        write("/etc/group", "root:x:0:\ncrew:x:7:x,a\nempty:x:8:\n");
        write("/etc/gshadow", "crew:!::\n");
        body();
    });
}

// A service that answers every question in the same way: with JSON objects, and an error's name where one
// fails. An empty answer: it ends.
class Service {
public:
    Service(const std::string &name, std::vector<std::string> answers,
            const std::string &directory = SERVICES) {
        std::filesystem::create_directories(directory);
        // The child writes one byte once it listens. Without waiting for it, a test could ask
        // before the socket exists.
        OwnedFdPair ready;
        EXPECT_EQ(pipe2(ready.fds, O_CLOEXEC), 0);
        name_ = name;
        answers_ = std::move(answers);
        // The name and answers are stored before the fork because the child works on its own copy
        // of this object. It leaves through _exit(), so it never returns into the test.
        pid_ = fork();
        if (pid_ == 0)
            _exit(run(directory + name, ready[1]));
        // With the parent's writing end closed, the read below returns 0 if the child dies early,
        // where it would otherwise wait forever.
        ready.close(1);
        char byte;
        EXPECT_EQ(read(ready[0], &byte, 1), 1) << name;
    }
    // Takes over the process alone; the name and answers matter just in the child, which has its
    // copy. The 0 left behind keeps the other destructor from killing it, which is needed when a
    // vector of services grows.
    Service(Service &&other) : pid_(std::exchange(other.pid_, 0)) {}
    ~Service() {
        // Besides moved-from objects this catches a failed fork: kill() takes 0 as the own process
        // group and -1 as every process it may signal.
        if (pid_ <= 0)
            return;
        kill(pid_, SIGKILL);
        waitpid(pid_, nullptr, 0);
    }

private:
    int run(const std::string &path, int ready) {
        OwnedVarlinkServer server;
        Owned<cv_event, cv_event_unref> event;
        if (varlink_server_new(Out(server), {}) < 0 || cv_event_new(Out(event)) < 0)
            return 1;
        varlink_server_set_userdata(server.get(), this);
        for (const char *method : {"GetUserRecord", "GetGroupRecord", "GetMemberships"})
            if (varlink_server_bind_method(
                    server.get(), (std::string("io.corvane.UserDatabase.") + method).c_str(), answer) < 0)
                return 2;
        // The byte goes out last, after listening and attaching have worked. The different exit
        // codes tell which step failed.
        if (varlink_server_listen_address(server.get(), path.c_str(), 0666) < 0 ||
            varlink_server_attach_event(server.get(), event.get(), CV_EVENT_PRIORITY_NORMAL) < 0 ||
            ::write(ready, "", 1) != 1)
            return 3;
        return cv_event_loop(event.get());
    }

    static int answer(Varlink *link, JsonVariant *parameters, VarlinkMethodFlags, void *) {
        const Service &service =
            *static_cast<Service *>(varlink_server_get_userdata(varlink_get_server(link)));
        // Callers must name the service they mean, and a wrong name is answered with an error.
        // This also checks that the lookup passes on the name it found in the folder.
        if (!streq(json_variant_string(json_variant_by_key(parameters, "service")), service.name_.c_str()))
            return varlink_error(link, "io.corvane.UserDatabase.BadService", nullptr);
        // Answers before the last are sent as notifications, which announce that more follows; the
        // last is a reply and ends the call. A text that doesn't begin with a brace is sent as the
        // name of an error.
        for (size_t i = 0; i < service.answers_.size(); i++) {
            const std::string &text = service.answers_[i];
            // The process ends without a reply, so the caller sees its connection break.
            if (text.empty())
                _exit(0);
            const bool is_last = i + 1 == service.answers_.size();
            const int r = text[0] != '{' ? varlink_error(link, text.c_str(), nullptr)
                          : is_last      ? varlink_reply(link, record_json(text).get())
                                         : varlink_notify(link, record_json(text).get());
            if (r < 0)
                return r;
        }
        return 0;
    }

    std::string name_;
    std::vector<std::string> answers_;
    pid_t pid_ = 0;
};

// The source goes into the real name, where the test can read who answered.
std::string user_reply(const std::string &name, unsigned uid, const std::string &from) {
    return R"({"record":{"userName":")" + name + R"(","uid":)" + std::to_string(uid) + R"(,"realName":")" +
           from + R"(","service":"tests"}})";
}

TEST(AccountLookup, AsksTheRightSource) {
    on_own_machine([] {
        write("/etc/userdb/x.user", R"({"userName":"x","uid":1000,"realName":"file"})");
        // The services are started once, in a folder that lookups don't search. Each case then
        // links the sockets it wants into the real one.
        const std::string all = "/run/all/";
        std::vector<Service> services;
        for (const char *name : {"Multiplexer", "NameServiceSwitch", "DropIn", "DynamicUser", "Other"})
            services.emplace_back(std::string("io.corvane.") + name,
                                  std::vector<std::string>{user_reply("x", 1000, name)}, all);
        // Without restrictions the multiplexer is asked before other services, and services before
        // files and libc. Turning off a source also turns off the service that stands for it, so
        // {"DropIn"} with USERDB_NO_DROPIN ends at "nss". The multiplexer is skipped as well when
        // synthesis or dynamic users are unwanted. The bypass variable takes yes, no or a list
        // separated by colons, in which an empty item does no harm.
        const struct {
            std::vector<std::string> services;
            UserdbFlags flags;
            const char *source; // NULL: nobody knows the user
            const char *bypass = nullptr, *only = nullptr;
        } cases[] = {
            {{}, {}, "file"},
            {{}, USERDB_NO_DROPIN, "nss"},
            {{}, USERDB_NO_DROPIN | USERDB_NO_NSS, nullptr},
            {{"Multiplexer", "Other"}, {}, "Multiplexer"},
            {{"Multiplexer", "Other"}, USERDB_NO_MULTIPLEXER, "Other"},
            {{"Multiplexer", "Other"}, USERDB_NO_SYNTHESIS, "Other"},
            {{"Multiplexer"}, USERDB_NO_DYNAMIC_USER, "file"},
            {{"Multiplexer", "Other"}, USERDB_NO_VARLINK, "file"},
            {{"DropIn"}, {}, "DropIn"},
            {{"DropIn"}, USERDB_NO_MULTIPLEXER, "file"},
            {{"DropIn"}, USERDB_NO_DROPIN, "nss"},
            {{"NameServiceSwitch"}, USERDB_NO_DROPIN, "NameServiceSwitch"},
            {{"NameServiceSwitch"}, USERDB_NO_NSS, "file"},
            {{"DynamicUser"}, {}, "DynamicUser"},
            {{"DynamicUser"}, USERDB_NO_DYNAMIC_USER, "file"},
            {{"Multiplexer", "Other"}, {}, "file", "yes"},
            {{"Multiplexer", "Other"}, {}, "Multiplexer", "no"},
            {{"Multiplexer", "Other"}, {}, "Other", "io.corvane.Multiplexer::io.corvane.DropIn"},
            {{"Multiplexer", "DropIn", "Other"}, {}, "Other", nullptr, "io.corvane.Other"},
            {{"Multiplexer"}, {}, "file", nullptr, "io.corvane.Other"},
        };
        for (const auto &[present, flags, source, bypass, only] : cases) {
            std::filesystem::remove_all(SERVICES);
            std::filesystem::create_directories(SERVICES);
            for (const std::string &name : present)
                std::filesystem::create_symlink(all + "io.corvane." + name, SERVICES + "io.corvane." + name);
            // Set or cleared in every round, so that no case inherits the variables of the one
            // before.
            bypass ? setenv("CORVANE_BYPASS_USERDB", bypass, true) : unsetenv("CORVANE_BYPASS_USERDB");
            only ? setenv("CORVANE_ONLY_USERDB", only, true) : unsetenv("CORVANE_ONLY_USERDB");
            OwnedUserRecord h;
            EXPECT_EQ(userdb_by_name("x", flags, Out(h)), source ? 0 : -ESRCH) << &source - &cases[0].source;
            // The record stays null when nobody knows the user, and two null pointers count as
            // equal here.
            EXPECT_STREQ(h ? h->real_name.get() : nullptr, source)
                << flags << testing::PrintToString(present);
        }
    });
}

TEST(AccountLookup, KnowsRootAndNobody) {
    on_own_machine([] {
        // With both databases empty, root and nobody can come just from the lookup's own built-in
        // records.
        write("/etc/passwd", "");
        write("/etc/group", "");
        OwnedUserRecord h;
        OwnedGroupRecord g;
        ASSERT_EQ(userdb_by_name("root", {}, Out(h)), 0);
        EXPECT_EQ(text_of(h->json),
                  R"({"userName":"root","uid":0,"gid":0,"homeDirectory":"/root","disposition":"intrinsic"})");
        ASSERT_EQ(userdb_by_uid(65534, {}, Out(h)), 0);
        EXPECT_EQ(text_of(h->json),
                  R"({"userName":"nobody","uid":65534,"gid":65534,"shell":"/usr/sbin/nologin",)"
                  R"("locked":true,"disposition":"intrinsic"})");
        ASSERT_EQ(groupdb_by_gid(0, {}, Out(g)), 0);
        EXPECT_EQ(text_of(g->json), R"({"groupName":"root","gid":0,"disposition":"intrinsic"})");
        EXPECT_EQ(groupdb_by_name("nobody", {}, nullptr), 0);
        EXPECT_EQ(userdb_by_name("root", USERDB_NO_SYNTHESIS, nullptr), -ESRCH);
        EXPECT_EQ(userdb_by_name("a:b", {}, nullptr), -EINVAL);
        EXPECT_EQ(userdb_by_uid(UID_INVALID, {}, nullptr), -EINVAL);
    });
}

TEST(AccountLookup, JudgesAnswers) {
    on_own_machine([] {
        const char *none = "io.corvane.UserDatabase.NoRecordFound",
                   *unavailable = "io.corvane.UserDatabase.ServiceNotAvailable";
        // A record from one service wins over another's refusal. "Not found" wins over "not
        // available" in either order. A record that names no service, a reply with an unknown
        // field and one with a secret section are refused, each with its own code.
        const struct {
            std::vector<std::string> answers; // one from each service
            int result;
        } cases[] = {
            {{none}, -ESRCH},
            {{unavailable}, -EHOSTDOWN},
            {{none, unavailable}, -ESRCH},
            {{unavailable, none}, -ESRCH},
            {{"io.corvane.Strange"}, -EIO},
            {{none, user_reply("x", 1000, "a")}, 0},
            {{R"({"record":{"userName":"x"}})"}, -EINVAL},                            // from no service
            {{R"({"record":{"userName":"x","service":"t","secret":{}}})"}, -EBADMSG}, // tells too much
            {{R"({"record":{"userName":"x","service":"t"},"more":1})"}, -EADDRNOTAVAIL},
            {{"{}"}, -EIO},
        };
        for (const auto &[answers, result] : cases) {
            std::vector<Service> services;
            for (size_t i = 0; i < answers.size(); i++)
                services.emplace_back("service" + std::to_string(i), std::vector{answers[i]});
            EXPECT_EQ(userdb_by_name("x", SERVICES_ONLY, nullptr), result) << answers[0];
            // The sockets of this case would otherwise still be found in the next, with nobody
            // listening.
            std::filesystem::remove_all(SERVICES);
        }
    });
}

TEST(AccountLookup, KeepsHashesOutOfTheLog) {
    on_own_machine([] {
        const Service service(
            "s",
            {R"({"record":{"userName":"x","service":"t","privileged":{"hashedPassword":["$6$hidden"]}}})"});
        const std::string log = errors_of([] {
            log_set_max_level(LOG_DEBUG);
            OwnedUserRecord h;
            EXPECT_EQ(userdb_by_name("x", SERVICES_ONLY, Out(h)), 0);
            EXPECT_EQ(joined(h->hashed_password), "$6$hidden");
        });
        // Shows that the call was logged at all; with an empty log the check for the hash would
        // pass for nothing.
        EXPECT_NE(log.find("GetUserRecord"), std::string::npos) << log;
        EXPECT_EQ(log.find("hidden"), std::string::npos) << log;
    });
}

// All that an iterator gives, and what ended it.
std::string everybody(UserdbFlags flags) {
    // A failure to start skips the loop, so the text is then the bare error number. The usual end
    // is -3, which is -ESRCH.
    OwnedUserdbIterator iterator;
    int r = userdb_all(flags, Out(iterator));
    std::string text;
    for (OwnedUserRecord h; r >= 0 && (r = userdb_iterator_get(iterator.get(), Out(h))) >= 0;)
        text += std::string(h->user_name.get()) + (h->incomplete ? "? " : " ");
    return text + std::to_string(r);
}

TEST(AccountEnumeration, GivesAllSourcesInTurn) {
    on_own_machine([] {
        // One user in two files must be listed once. The file called 1002 holds uid 1003 and is
        // skipped, and the empty file in /etc hides 1004 from /run.
        write("/etc/userdb/1001.user", R"({"userName":"file","uid":1001})");
        write("/etc/userdb/file.user", R"({"userName":"file","uid":1001})");
        write("/etc/userdb/1002.user", R"({"userName":"wrong","uid":1003})");
        write("/run/userdb/1004.user", R"({"userName":"masked","uid":1004})");
        write("/etc/userdb/1004.user", "");
        EXPECT_EQ(everybody({}), "root x file nobody -3");
        // The question mark stands for a record without its privileged part. The built-in nobody
        // has none to miss and stays complete.
        EXPECT_EQ(everybody(USERDB_NO_SHADOW), "root? x? file? nobody -3");
        EXPECT_EQ(everybody(USERDB_NO_NSS | USERDB_NO_DROPIN), "-3");
        // root was already given by libc in the first list and wasn't repeated. Without libc it is
        // built in and comes after the files.
        EXPECT_EQ(everybody(USERDB_NO_NSS), "file root nobody -3");

        // User b takes the uid of nobody, so the built-in nobody is left out of the full list
        // below.
        const Service service(
            "s", {user_reply("a", 1, "s"), user_reply("b", 65534, "s"), user_reply("c", 3, "s")});
        EXPECT_EQ(everybody({}), "root x file a b c -3");
        EXPECT_EQ(everybody(SERVICES_ONLY), "a b c -3");
        // A service that can't list is passed over while another one can. Once the socket of "s"
        // is gone, its error is what remains: -95, which is -EOPNOTSUPP.
        const Service broken("t", {"io.corvane.UserDatabase.EnumerationNotSupported"});
        EXPECT_EQ(everybody(SERVICES_ONLY), "a b c -3");
        std::filesystem::remove(SERVICES + "s");
        EXPECT_EQ(everybody(SERVICES_ONLY), "-95");

        OwnedUserdbIterator groups;
        ASSERT_EQ(groupdb_all({}, Out(groups)), 0);
        std::string names;
        for (OwnedGroupRecord g; groupdb_iterator_get(groups.get(), Out(g)) >= 0;)
            names += std::string(g->group_name.get()) + " ";
        EXPECT_EQ(names, "root crew empty nobody ");
    });
}

// The call that starts the iterator is an argument here too. Taking the iterator by reference
// makes the order of the arguments harmless, as it is read inside, after the start.
std::string memberships(int started, const OwnedUserdbIterator &iterator) {
    std::string text;
    int r = started;
    for (OwnedString user, group;
         r >= 0 && (r = membershipdb_iterator_get(iterator.get(), Out(user), Out(group))) >= 0;)
        text += std::string(user.get()) + ":" + group.get() + " ";
    return text + std::to_string(r);
}

TEST(AccountMemberships, ComeFromAllSources) {
    on_own_machine([] {
        // "y:" has no group and "a b" no colon, so neither shows up in the lists below.
        for (const char *name : {"x:files", "y:crew", "y:", "a b"})
            write(std::string("/etc/userdb/") + name + ".membership", "\n");
        write("/etc/userdb/z:crew.membership", ""); // masked
        const auto service = std::make_unique<Service>(
            "s", std::vector<std::string>{R"({"userName":"x","groupName":"crew"})",
                                          R"({"userName":"s","groupName":"crew"})"});
        const auto by_group = [](const char *name, UserdbFlags flags = {}) {
            OwnedStrings members;
            const int r = membershipdb_by_group_strv(name, flags, Out(members));
            return joined(members) + " " + std::to_string(r);
        };
        OwnedUserdbIterator all, of_x, of_crew;
        EXPECT_EQ(memberships(membershipdb_all(USERDB_NO_VARLINK, Out(all)), all),
                  "x:crew a:crew x:files y:crew -3");
        all.reset();
        EXPECT_EQ(memberships(membershipdb_by_user("x", USERDB_NO_VARLINK, Out(of_x)), of_x),
                  "x:crew x:files -3");
        of_x.reset();
        // The iterator passes on x:crew twice, from libc and from the service. The list made from
        // it below is sorted and has x once.
        EXPECT_EQ(memberships(membershipdb_by_group("crew", {}, Out(of_crew)), of_crew),
                  "x:crew a:crew y:crew x:crew s:crew -3");
        EXPECT_EQ(by_group("crew"), "a s x y 0");
        EXPECT_EQ(by_group("a:b"), " -22");

        // What others know isn't lost with a service that fails.
        std::filesystem::remove(SERVICES + "s");
        const Service broken("t", {"io.corvane.UserDatabase.ServiceNotAvailable"});
        EXPECT_EQ(by_group("crew", USERDB_NO_DROPIN), "a x 0");
        // Nobody is known to be in this group, so the unreachable service can't be passed over:
        // -112 is -EHOSTDOWN. For crew, libc's members were enough to succeed.
        EXPECT_EQ(by_group("empty", USERDB_NO_DROPIN), " -112");
        std::filesystem::remove(SERVICES + "t");
        // The first answer lacks its group, which fails the whole question; the valid membership
        // behind it isn't returned.
        const Service half("u", {R"({"userName":"x"})", R"({"userName":"s","groupName":"crew"})"});
        EXPECT_EQ(by_group("crew", SERVICES_ONLY), " -22");
    });
}

// As when it is upgraded.
TEST(AccountLookup, GoesOnWithoutAMultiplexerThatEnds) {
    on_own_machine([] {
        // Keeps a multiplexer that breaks the connection on its first question alive just while
        // ask runs.
        const auto meanwhile = [](const auto &ask) {
            const Service ending("io.corvane.Multiplexer", {""});
            return ask();
        };
        EXPECT_EQ(meanwhile([] { return userdb_by_name("x", {}, nullptr); }), 0);
        EXPECT_EQ(meanwhile([] { return groupdb_by_gid(7, {}, nullptr); }), 0);
        // No other source knows this user, and the broken connection leaves open whether the
        // multiplexer did, so the result isn't -ESRCH.
        EXPECT_EQ(meanwhile([] { return userdb_by_name("a", {}, nullptr); }), -EIO) << "it may have known a";
        EXPECT_EQ(meanwhile([] { return everybody({}); }), "root x nobody -3");
        EXPECT_EQ(meanwhile([] {
                      OwnedUserdbIterator of_x;
                      return memberships(membershipdb_by_user("x", {}, Out(of_x)), of_x);
                  }),
                  "x:crew -3");
    });
}

TEST(AccountLookup, KeepsItsOwnModuleQuiet) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}, .writable = {"/usr/lib"}}, [] {
        const char *path = "/usr/lib/libnss_corvane.so.2";
        EXPECT_EQ(userdb_block_nss_corvane(true), 0); // there is none
        // A test module takes the place of the system's own one, under the path where the lookup
        // expects it.
        std::filesystem::copy_file(test_module("login-module.so"), path);
        void *module = dlopen(path, RTLD_NOW);
        ASSERT_NE(module, nullptr) << dlerror();
        // Loading a library twice in one process gives the same copy, so these variables show the
        // calls that the lookup makes.
        const int *times_blocked = static_cast<int *>(dlsym(module, "times_blocked")),
                  *is_blocked = static_cast<int *>(dlsym(module, "is_blocked"));
        EXPECT_EQ(userdb_by_name("root", {}, nullptr), 0);
        // The lookup blocked the module for its own duration and let it go again.
        EXPECT_EQ(*times_blocked, 1);
        EXPECT_EQ(*is_blocked, 0);
        OwnedUserdbIterator iterator;
        ASSERT_EQ(userdb_all(USERDB_NO_DROPIN, Out(iterator)), 0);
        // An iterator keeps the module blocked for as long as it lives, not just during one call.
        EXPECT_EQ(*is_blocked, 1);
        iterator.reset();
        EXPECT_EQ(*is_blocked, 0);
        EXPECT_EQ(userdb_by_name("root", USERDB_NO_NSS, nullptr), 0);
        // The enumeration raised the count to 2; the lookup without libc's databases had no need
        // to block and leaves it there.
        EXPECT_EQ(*times_blocked, 2);
    });
}

} // namespace
