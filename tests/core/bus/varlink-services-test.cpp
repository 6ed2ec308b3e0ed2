/*
 * Talks to the manager's varlink services over real sockets: the records of dynamic users, and the
 * policies for memory pressure that a daemon subscribes to. Each test runs with a /run of its own,
 * opens or connects the services with manager_varlink_init and compares the raw JSON that comes
 * back. Test and manager share one thread, so nothing is answered until the manager's event loop
 * is turned, which the clients do before they read. A manager of a user works the other way round:
 * it connects to the daemon and reports to it, and there the test plays the daemon.
 */
#include "core/bus/varlink-services.h"

#include "basic/io/descriptor.h"
#include "basic/net/socket-helpers.h"
#include "core/execution/dynamic-users.h"
#include "core/unit-types/service.h"
#include "core/units/unit-processes.h"
#include "shared/json/json-write.h"
#include "shared/varlink/varlink-listen.h"
#include "tests/core/support/test-manager.h"
#include "tests/support/isolated-case.h"

#include <signal.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>

// A manager that serves at its real addresses, on a machine whose /run is the test's own.
struct ServingManager : ManagerInFolder {
    explicit ServingManager(RuntimeScope scope = RUNTIME_SCOPE_SYSTEM) : ManagerInFolder(scope) {
        m->test_run_flags = {};
    }
    // Runs before the destructor of the base, so the manager is torn down with the flags of a
    // minimal test run again.
    ~ServingManager() { m->test_run_flags = TEST_RUN_MINIMAL; }

    // A service that may be ended under memory pressure.
    Unit *run(const char *name, const char *settings, ServiceState state = SERVICE_RUNNING) {
        Unit *u = load(name, "[Unit]\nDefaultDependencies=no\n[Service]\nExecStart=/bin/true\n" +
                                 std::string(settings));
        // No process is started: the group's path, such as /a.service, and the state are simply
        // filled in. The path is a heap copy because the unit outlives the temporary string.
        u->cgroup_path = strdup(("/" + std::string(name)).c_str());
        as<Service>(u)->state = state;
        return u;
    }
};
static void with_own_run(const std::function<void()> &body) {
    run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWIPC, .empty = {"/run"}}, [&] {
        // The sockets are made below this folder, and /run starts out empty. If this fails, the
        // assertion leaves the lambda and the body doesn't run.
        ASSERT_EQ(mkdir("/run/corvane", 0755), 0);
        body();
    });
}

// Sends texts as they are.
struct PlainClient {
    ManagerInFolder &in;
    OwnedFd fd{socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)};

    // Succeeds before the manager has accepted anything, since the kernel queues the connection at
    // the listening socket. It returns the result instead of asserting, so a forked child can use
    // it too. The address is zeroed and one byte is held back from the copy, which keeps the path
    // terminated.
    int connect_to(const char *path) const {
        sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
        strncpy(address.sun_path, path, sizeof address.sun_path - 1);
        return connect(fd.get(), reinterpret_cast<sockaddr *>(&address), sizeof address);
    }
    std::string ask(const std::string &method, const std::string &parameters, bool more = false) {
        const std::string text = "{\"method\":\"io.corvane." + method + "\",\"parameters\":{" + parameters +
                                 "}" + (more ? ",\"more\":true}" : "}");
        // The extra byte is the string's terminating null, which ends a message in varlink.
        EXPECT_EQ(write(fd.get(), text.c_str(), text.size() + 1), static_cast<ssize_t>(text.size() + 1));
        return news();
    }
    // One answer a line.
    std::string news() {
        // Without this turn the manager would have neither read the request nor written an answer.
        in.turn();
        std::string all;
        char bytes[4096];
        // MSG_DONTWAIT ends the loop as soon as nothing more is waiting, so silence gives an empty
        // text instead of a test that hangs.
        for (ssize_t n; (n = recv(fd.get(), bytes, sizeof bytes, MSG_DONTWAIT)) > 0;)
            all.append(bytes, static_cast<size_t>(n));
        // Each message ends in a null byte, so the number of line breaks is the number of answers.
        for (char &c : all)
            c = c ? c : '\n';
        return all;
    }
};

static std::string error(const char *name, const char *parameters = "") {
    return "{\"error\":\"" + std::string(name) + "\",\"parameters\":{" + parameters + "}}\n";
}

// Even a descriptor that nobody takes in ends in the manager, which would wait for a connection that lingers.
TEST(ManagersAddresses, TakeNoDescriptors) {
    with_own_run([] {
        ServingManager in;
        ASSERT_GE(manager_varlink_init(in.m), 0);
        for (const char *address :
             {"/run/corvane/userdb/io.corvane.DynamicUser", "/run/corvane/io.corvane.ManagedOOM"}) {
            const PlainClient client{in};
            ASSERT_EQ(client.connect_to(address), 0);
            char byte = 0;
            // On a stream socket a descriptor can travel only along with at least one byte of
            // data.
            const iovec data = {&byte, 1};
            // The refusal comes from the kernel while sending, so the manager's loop needs no turn
            // here.
            const ssize_t r = send_one_fd_iov_sa(client.fd.get(), STDERR_FILENO, &data, 1, nullptr, 0, 0);
            if (r >= 0)
                GTEST_SKIP() << "this kernel can't refuse them";
            EXPECT_EQ(r, -EPERM);
        }
    });
}

// ---- Dynamic users ----

TEST(DynamicUserRecords, AreFoundByNameAndNumber) {
    with_own_run([] {
        ServingManager in;
        DynamicCreds *creds[4] = {};
        uid_t uids[3];
        gid_t gid;
        const char *names[] = {"web", "letters", "mail", "later"}; // "mail" is a static user
        for (int i = 0; i < 4; i++)
            ASSERT_EQ(dynamic_creds_make(in.m, names[i], nullptr, &creds[i]), 0);
        // Only the first three get a number. "later" has credentials but no user yet, so it must
        // not be found below.
        for (int i = 0; i < 3; i++)
            ASSERT_EQ(dynamic_creds_realize(creds[i], nullptr, &uids[i], &gid), 0);
        ASSERT_EQ(manager_varlink_init(in.m), 1);
        // A second call gives the same result and leaves the addresses serving.
        ASSERT_EQ(manager_varlink_init(in.m), 1);

        PlainClient client{in};
        ASSERT_EQ(client.connect_to("/run/corvane/userdb/io.corvane.DynamicUser"), 0);
        const std::string us = "\"service\":\"io.corvane.DynamicUser\"", web = std::to_string(uids[0]);
        // The query follows the service in the same object, so it brings its own leading comma.
        const auto user = [&](const std::string &query, bool more = false) {
            return client.ask("UserDatabase.GetUserRecord", us + query, more);
        };
        const std::string record =
            "{\"parameters\":{\"record\":{\"userName\":\"web\",\"uid\":" + web + ",\"gid\":" + web +
            ",\"realName\":\"Dynamic User\",\"homeDirectory\":\"/\",\"shell\":\"/usr/sbin/nologin\","
            "\"locked\":true," +
            us + ",\"disposition\":\"dynamic\"}}}\n";
        EXPECT_EQ(user(",\"userName\":\"web\""), record);
        EXPECT_EQ(user(",\"uid\":" + web), record);
        EXPECT_EQ(user(",\"userName\":\"web\",\"uid\":" + web), record);
        EXPECT_EQ(
            client.ask("UserDatabase.GetGroupRecord", us + ",\"gid\":" + web),
            "{\"parameters\":{\"record\":{\"groupName\":\"web\",\"description\":\"Dynamic Group\",\"gid\":" +
                web + "," + us + ",\"disposition\":\"dynamic\"}}}\n");

        const std::string none = error("io.corvane.UserDatabase.NoRecordFound");
        // Both halves of the query exist but belong to different users, which is a conflict. With
        // a name that isn't a dynamic user, as in the next check, the answer is that there is no
        // record, even though the number is known.
        EXPECT_EQ(user(",\"userName\":\"letters\",\"uid\":" + web),
                  error("io.corvane.UserDatabase.ConflictingRecordFound"));
        EXPECT_EQ(user(",\"userName\":\"nobody\",\"uid\":" + web), none);
        EXPECT_EQ(user(",\"uid\":1000"), none);
        EXPECT_EQ(user(",\"userName\":\"later\""), none);
        EXPECT_EQ(user(",\"userName\":\"mail\""), none);
        EXPECT_EQ(client.ask("UserDatabase.GetMemberships", us), none);
        for (const char *method : {"UserDatabase.GetMemberships", "UserDatabase.GetUserRecord"})
            EXPECT_EQ(client.ask(method, "\"service\":\"io.corvane.Other\""),
                      error("io.corvane.UserDatabase.BadService"));
        EXPECT_EQ(user(",\"gid\":1"), error("org.varlink.service.InvalidParameter", "\"parameter\":\"gid\""));

        // All of them, when the caller takes several answers.
        const std::string all = user("", true);
        // Two answers, for "web" and "letters": the static user and the one without a number are
        // left out. The mark for more to come appears once, in the first line, so the last answer
        // closes the series.
        EXPECT_EQ(std::count(all.begin(), all.end(), '\n'), 2) << all;
        EXPECT_EQ(all.find("\"continues\":true"), all.rfind("\"continues\":true")) << all;
        EXPECT_LT(all.find("\"continues\":true"), all.find('\n')) << all;
        // A list may need several answers, so a caller that takes only one is refused.
        EXPECT_EQ(user(""), error("org.varlink.service.ExpectedMore"));
        for (DynamicCreds *c : creds)
            dynamic_creds_destroy(c);
        EXPECT_EQ(user("", true), none);
    });
}

// ---- Memory pressure ----

static std::string policy(const char *mode, const char *path, const char *property, const char *limit = "") {
    // The property gets its prefix here, so "Swap" becomes ManagedOOMSwap. A limit brings its own
    // leading comma.
    return "{\"mode\":\"" + std::string(mode) + "\",\"path\":\"" + path + "\",\"property\":\"ManagedOOM" +
           property + "\"" + limit + "}";
}
static std::string policies(const std::string &list, const char *more = "") {
    return "{\"parameters\":{\"cgroups\":[" + list + "]}" + more + "}\n";
}

TEST(OomPolicies, GoToTheDaemonThatSubscribed) {
    with_own_run([] {
        ServingManager in;
        Unit *a = in.run("a.service", "ManagedOOMSwap=kill\n");
        Unit *idle = in.run("idle.service", "ManagedOOMSwap=kill\n", SERVICE_DEAD);
        Unit *daemon = in.run("corvane-zelmd.service", "");
        ASSERT_EQ(manager_varlink_init(in.m), 1);
        EXPECT_EQ(manager_varlink_send_managed_oom_update(a), 0) << "nobody is there";

        const char address[] = "/run/corvane/io.corvane.ManagedOOM",
                   method[] = "ManagedOOM.SubscribeManagedOOMCGroups";
        // This connection is made by the test's own process, which belongs to no unit of the
        // daemon, and so it may not subscribe.
        PlainClient stranger{in};
        ASSERT_EQ(stranger.connect_to(address), 0);
        EXPECT_EQ(stranger.ask(method, "", true), error("org.varlink.service.PermissionDenied"));

        // These connect in a process of the daemon.
        PlainClient first{in}, second{in};
        int ready[2];
        ASSERT_EQ(pipe(ready), 0);
        // The kernel notes as a socket's peer the process that called connect. The child therefore
        // connects, while the parent holds the same sockets and can go on using them in the
        // child's name.
        const pid_t process = fork();
        if (process == 0) {
            const char done = first.connect_to(address) == 0 && second.connect_to(address) == 0;
            (void) !write(ready[1], &done, 1);
            // The child has to stay alive for its pid to be referenced and watched. It leaves
            // through _exit, so that its copy of the manager is never torn down.
            pause();
            _exit(0);
        }
        char done = 0;
        ASSERT_EQ(read(ready[0], &done, 1), 1);
        ASSERT_TRUE(done);
        OwnedPidRef reference;
        ASSERT_EQ(pidref_set_pid(&reference, process), 0);
        // Ties the child to the daemon's unit; this has to happen before the first request, which
        // is when the manager looks at who is asking.
        ASSERT_GE(unit_watch_pidref(daemon, &reference, false), 0);

        const std::string of_a = policy("kill", "/a.service", "Swap");
        EXPECT_EQ(first.ask(method, "\"x\":1"),
                  error("org.varlink.service.InvalidParameter", "\"parameter\":\"x\""));
        // Asked for a single answer, the manager gives the list without subscribing anyone, so the
        // place is still free for the next request. The dead service isn't listed, though its
        // setting says kill.
        EXPECT_EQ(first.ask(method, ""), policies(of_a));
        EXPECT_EQ(first.ask(method, "", true), policies(of_a, ",\"continues\":true"));
        EXPECT_EQ(second.ask(method, "", true), error("io.corvane.ManagedOOM.SubscriptionTaken"));

        unit_get_cgroup_context(a)->managed_oom_memory_pressure_limit = 7;
        EXPECT_EQ(manager_varlink_send_managed_oom_update(a), 1);
        // An update names both properties of the unit, even the one left at auto, while the first
        // list holds only those set to kill.
        EXPECT_EQ(first.news(),
                  policies(of_a + "," + policy("auto", "/a.service", "MemoryPressure", ",\"limit\":7"),
                           ",\"continues\":true"));
        // A unit that isn't running is reported as auto for both, whatever its settings say, so
        // the daemon drops what it knew of it.
        EXPECT_EQ(manager_varlink_send_managed_oom_update(idle), 1);
        EXPECT_EQ(first.news(), policies(policy("auto", "/idle.service", "Swap") + "," +
                                             policy("auto", "/idle.service", "MemoryPressure"),
                                         ",\"continues\":true"));

        // The place is free again when the connection ends.
        kill(process, SIGKILL);
        // Two processes hold the connection, so it ends only when both have let go: the child by
        // its death, awaited here, and the test by the reset.
        waitpid(process, nullptr, 0);
        first.fd.reset();
        in.turn();
        EXPECT_EQ(in.m->managed_oom_varlink, nullptr);
        // The new subscriber gets the full list again. The limit of 7 is missing from it because
        // memory pressure is still at auto for that unit.
        EXPECT_EQ(second.ask(method, "", true), policies(of_a, ",\"continues\":true"));
        unit_unwatch_pidref(daemon, &reference);
    });
}

// Plays the daemon's side of a report and adds it as one line to the string behind the userdata.
// Reports are one-way calls, so no reply is sent.
static int keep_report(Varlink *, JsonVariant *parameters, VarlinkMethodFlags flags, void *reports) {
    OwnedString text;
    EXPECT_EQ(flags, VARLINK_METHOD_ONEWAY);
    EXPECT_GE(json_variant_format(parameters, {}, Out(text)), 0);
    *static_cast<std::string *>(reports) += std::string(text.get()) + "\n";
    return 0;
}

TEST(OomPolicies, AreReportedByManagersOfUsers) {
    with_own_run([] {
        ServingManager in(RUNTIME_SCOPE_USER);
        Unit *a = in.run("a.service", "ManagedOOMSwap=kill\n");
        // Nobody listens at the daemon's address yet; that is no failure, just 0.
        EXPECT_EQ(manager_varlink_init(in.m), 0);
        EXPECT_EQ(manager_varlink_send_managed_oom_update(a), 0);

        std::string reports;
        OwnedVarlinkServer daemon;
        ASSERT_EQ(mkdir("/run/corvane/oom", 0755), 0);
        // With this flag each connection gets the server's userdata, which is how the string
        // reaches the method.
        ASSERT_EQ(varlink_server_new(Out(daemon), VARLINK_SERVER_INHERIT_USERDATA), 0);
        varlink_server_set_userdata(daemon.get(), &reports);
        ASSERT_EQ(
            varlink_server_bind_method(daemon.get(), "io.corvane.oom.ReportManagedOOMCGroups", keep_report),
            0);
        ASSERT_EQ(varlink_server_listen_address(daemon.get(), "/run/corvane/oom/io.corvane.ManagedOOM", 0666),
                  0);
        // The daemon runs on the manager's own loop, so one turn moves both ends.
        ASSERT_EQ(varlink_server_attach_event(daemon.get(), in.m->event, 0), 0);

        const std::string all = "{\"cgroups\":[" + policy("kill", "/a.service", "Swap") + "]}\n";
        // Empties the string as it returns it, so each check sees only what came since the last
        // one.
        const auto take = [&] {
            in.turn();
            return std::exchange(reports, {});
        };
        EXPECT_EQ(manager_varlink_init(in.m), 1);
        EXPECT_EQ(take(), all);
        as<Service>(a)->state = SERVICE_DEAD;
        EXPECT_GE(manager_varlink_send_managed_oom_update(a), 0);
        EXPECT_EQ(take(), "{\"cgroups\":[" + policy("auto", "/a.service", "Swap") + "," +
                              policy("auto", "/a.service", "MemoryPressure") + "]}\n");
        // Running again, so the list sent after a new connection equals the first one.
        as<Service>(a)->state = SERVICE_RUNNING;

        varlink_server_close_connections(daemon.get());
        EXPECT_EQ(take(), all) << "it didn't connect again";
        // A daemon that drops every connection doesn't keep the manager busy for ever.
        const auto refuse = [](VarlinkServer *, Varlink *, void *) { return -EPERM; };
        ASSERT_EQ(varlink_server_bind_connect(daemon.get(), refuse), 0);
        varlink_server_close_connections(daemon.get());
        // The manager tries again, is turned away and gives up, which leaves it without a link
        // instead of in a loop.
        EXPECT_EQ(take(), "");
        EXPECT_EQ(in.m->managed_oom_varlink, nullptr);
        ASSERT_EQ(varlink_server_shutdown(daemon.get()), 0);
        varlink_server_close_connections(daemon.get());
        EXPECT_EQ(take(), "");
        EXPECT_EQ(in.m->managed_oom_varlink, nullptr);
    });
}
