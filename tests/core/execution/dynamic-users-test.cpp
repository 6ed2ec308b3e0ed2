/*
 * Runs its tests inside with_accounts, which sets up a small account database, hands over a new
 * Manager and afterwards demands that no user and no descriptor is left. A test makes credentials
 * from names, realizes them into numbers and then gives them up. The manager's map, what a forked
 * process has stored and the entries in FOLDER have to agree on a number at each stage. Destroying
 * the last credentials gives the number back, whereas after an unref the user stays until a
 * vacuum.
 */
#include "core/execution/dynamic-users.h"

#include "shared/collections/descriptor-set.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

static const std::string FOLDER = "/run/corvane/dynamic-uid/";

// A machine with few accounts, on which nobody has a dynamic number yet.
static void with_accounts(const std::function<void(Manager &)> &body) {
    // The body rewrites the account files and fills /run, so it gets a mount namespace of its own
    // and the machine's accounts stay as they are.
    run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWIPC, .empty = {"/run"}, .writable = {"/etc"}},
                 [&] {
                     std::filesystem::create_directories("/run/corvane");
                     std::ofstream("/etc/nsswitch.conf") << "passwd: files\ngroup: files\n";
                     // The numbers overlap on purpose: games is user 5 with primary group 60,
                     // while the group games is 61 and group 5 is tty. Mixing up any of these
                     // lookups gives a visibly wrong number. The user lone has no group of the
                     // same name.
                     std::ofstream("/etc/passwd")
                         << "root:x:0:0::/root:/bin/sh\ngames:x:5:60::/:/bin/sh\nlone:x:7:60::/:/bin/sh\n";
                     std::ofstream("/etc/group") << "root:x:0:\ntty:x:5:\ngames:x:61:\ncrew:x:8:\n";
                     // Taken before the manager exists, so whatever is opened for its users has to
                     // be closed again by the comparison at the end.
                     const auto before = open_descriptors();
                     Manager manager{};
                     body(manager);
                     // Only users without a reference can go here. A body that forgets to destroy
                     // its credentials therefore fails the size check below.
                     dynamic_user_vacuum(&manager, true);
                     EXPECT_EQ(manager.dynamic_users ? hashmap_size(manager.dynamic_users) : 0, 0u);
                     hashmap_free(manager.dynamic_users);
                     EXPECT_EQ(open_descriptors(), before);
                 });
}

struct Ids {
    int result;
    uid_t uid;
    gid_t gid;
    bool operator==(const Ids &) const = default;
};
static void PrintTo(const Ids &ids, std::ostream *out) {
    *out << ids.result << ": " << ids.uid << ":" << ids.gid;
}
// Both numbers start as 0, so a call that fails without storing anything compares equal to {error,
// 0, 0}.
static Ids realize(DynamicCreds *creds, char **suggested = nullptr) {
    Ids ids{0, 0, 0};
    ids.result = dynamic_creds_realize(creds, suggested, &ids.uid, &ids.gid);
    return ids;
}

TEST(DynamicUsers, HoldANumberUntilTheLastReferenceGoes) {
    with_accounts([](Manager &m) {
        DynamicCreds *creds = nullptr, *other = nullptr;
        ASSERT_EQ(dynamic_creds_make(&m, "web", "web", &creds), 0);
        // A null group stands for the user's own, so both credentials lead to one shared record
        // for "web" in the manager.
        ASSERT_EQ(dynamic_creds_make(&m, "web", nullptr, &other), 0);
        EXPECT_EQ(creds->user, other->group);
        // The record exists, but no number has been chosen for it yet.
        EXPECT_EQ(dynamic_user_lookup_name(&m, "web", nullptr), -ESRCH);

        // An executor stores the number, and the manager sees it.
        const pid_t executor = fork();
        // The child leaves with _exit, so it runs neither the rest of the test nor the clean-up
        // inherited from the parent. Its status is 0 only if realizing worked.
        if (executor == 0)
            _exit(realize(creds).result != 0);
        int status;
        // Waiting first guarantees that the number is stored before the parent looks it up.
        ASSERT_EQ(waitpid(executor, &status, 0), executor);
        ASSERT_EQ(status, 0);
        uid_t uid = 0;
        ASSERT_EQ(dynamic_user_lookup_name(&m, "web", &uid), 0);
        EXPECT_TRUE(uid >= 61184 && uid <= 65519) << uid;
        // The second credentials take over the stored number instead of choosing another one.
        EXPECT_EQ(realize(other), (Ids{0, uid, uid}));

        const std::string number = std::to_string(uid);
        // A number is recorded three times: a file named after it that holds the name, and two
        // links that translate in either direction.
        EXPECT_EQ(text_of_file(FOLDER + number), "web\n");
        EXPECT_EQ(std::filesystem::read_symlink(FOLDER + "direct:web"), number);
        EXPECT_EQ(std::filesystem::read_symlink(FOLDER + "direct:" + number), "web");
        char *name = nullptr;
        ASSERT_EQ(dynamic_user_lookup_uid(&m, uid, &name), 0);
        EXPECT_STREQ(name, "web");
        free(name);
        // 61183 lies just below the dynamic range. The next check takes the upper end of the
        // range, or its neighbour if "web" happens to have that very number.
        EXPECT_EQ(dynamic_user_lookup_uid(&m, 61183, &name), -ESRCH);
        EXPECT_EQ(dynamic_user_lookup_uid(&m, uid == 65519 ? 65518 : 65519, &name), -ESRCH);

        // Another manager finds the name's own number taken.
        Manager second{};
        DynamicCreds *rival = nullptr;
        ASSERT_EQ(dynamic_creds_make(&second, "web", nullptr, &rival), 0);
        // The second manager has an empty map of its own, so only what is kept outside the
        // managers can tell it that the number is in use. It has to move on to another one instead
        // of failing.
        const Ids theirs = realize(rival);
        EXPECT_EQ(theirs.result, 0);
        EXPECT_NE(theirs.uid, uid);
        dynamic_creds_destroy(rival);
        // with_accounts looks after the first manager only, so this map is freed by hand.
        hashmap_free(second.dynamic_users);

        dynamic_creds_destroy(creds);
        EXPECT_TRUE(std::filesystem::exists(FOLDER + number));
        dynamic_creds_destroy(other);
        EXPECT_TRUE(std::filesystem::is_empty(FOLDER));
        EXPECT_EQ(dynamic_user_lookup_name(&m, "web", nullptr), -ESRCH);

        // The number depends on the name alone, unless a directory belongs to another one.
        ASSERT_EQ(dynamic_creds_make(&m, "web", nullptr, &creds), 0);
        EXPECT_EQ(realize(creds), (Ids{0, uid, uid}));
        dynamic_creds_destroy(creds);
        std::ofstream("/run/state");
        // Changing the owner needs privileges; without them this part is left out.
        if (chown("/run/state", 61999, 61999) == 0) {
            char missing[] = "/run/missing", root[] = "/", state[] = "/run/state";
            // The search has to get past a path that doesn't exist and past the root directory
            // before it reaches the one owned by 61999, which lies within 61184 to 65519.
            char *suggested[] = {missing, root, state, nullptr};
            ASSERT_EQ(dynamic_creds_make(&m, "web", nullptr, &creds), 0);
            EXPECT_EQ(realize(creds, suggested), (Ids{0, 61999, 61999}));
            dynamic_creds_destroy(creds);
        }
    });
}

TEST(DynamicUsers, LeaveExistingAccountsAsTheyAre) {
    with_accounts([](Manager &m) {
        constexpr uid_t none = UINT_MAX;
        // "games" alone yields the primary group 60 from the account, not group 61. "1234" needs
        // no account and serves as both numbers. A group alone leaves the user at the invalid
        // number. "lone" is known as a user but not as a group, so that pair ends in -EILSEQ.
        const struct {
            const char *user, *group;
            Ids ids;
        } cases[] = {
            {"games", nullptr, {0, 5, 60}},
            {"1234", nullptr, {0, 1234, 1234}},
            {nullptr, "crew", {0, none, 8}},
            {"root", "games", {0, 0, 61}}, // not the number of the user "games"
            {"crew2", "lone", {-EILSEQ, 0, 0}},
        };
        std::vector<DynamicCreds *> all;
        for (const auto &c : cases) {
            DynamicCreds *creds = nullptr;
            ASSERT_EQ(dynamic_creds_make(&m, c.user, c.group, &creds), 0);
            all.push_back(creds);
            for (int time : {1, 2}) // what the first one stored serves the second
                EXPECT_EQ(realize(creds), c.ids) << (c.user ?: "-") << ":" << (c.group ?: "-") << " " << time;
        }
        // User 5 belongs to the account files, so nothing may be recorded for it as a dynamic
        // number.
        EXPECT_FALSE(std::filesystem::exists(FOLDER + "5"));
        std::ofstream("/etc/passwd") << "root:x:0:0::/root:/bin/sh\n";
        std::ofstream("/etc/group") << "root:x:0:\n";
        // With games gone from the account files, the stored 5 no longer matches an account and
        // the call fails. The call after it is expected to yield a dynamic number.
        EXPECT_EQ(realize(all[0]).result, -ESRCH);
        EXPECT_GE(realize(all[0]).uid, 61184u);
        for (DynamicCreds *creds : all)
            dynamic_creds_destroy(creds);

        DynamicCreds *creds = nullptr;
        // The user's name is fine and only the group's is refused. A reference kept for "fine"
        // would show up in the final check of with_accounts.
        EXPECT_EQ(dynamic_creds_make(&m, "fine", "not/fine", &creds), -EINVAL);
        // Without any name there is nothing to hold: the call succeeds and leaves the pointer
        // null.
        EXPECT_EQ(dynamic_creds_make(&m, nullptr, nullptr, &creds), 0);
        EXPECT_EQ(creds, nullptr);
    });
}

TEST(DynamicUsers, OutliveAReload) {
    with_accounts([](Manager &m) {
        DynamicCreds *creds = nullptr;
        ASSERT_EQ(dynamic_creds_make(&m, "web", nullptr, &creds), 0);
        const Ids ids = realize(creds);
        ASSERT_EQ(ids.result, 0);
        char *text = nullptr;
        size_t size;
        OwnedFDSet fds(fdset_new());
        FILE *f = open_memstream(&text, &size);
        ASSERT_EQ(dynamic_user_serialize(&m, f, fds.get()), 0);
        // The text and its size are only valid once the stream is flushed or closed.
        fclose(f);
        const std::string line(text, size - 1);
        free(text);
        ASSERT_TRUE(line.starts_with("dynamic-user=web ")) << line;
        // Unref, unlike destroy, leaves the number taken. The vacuum with false then drops the
        // user from memory but keeps its entries in FOLDER, as a reload needs.
        dynamic_creds_unref(creds);
        dynamic_user_vacuum(&m, false);

        const std::string value = line.substr(line.find('=') + 1);
        // One value too few, one too many, and two descriptors that the set does not hold. None of
        // them may add a user.
        for (const std::string &wrong : {std::string("web 3"), value + " 4", std::string("web 1000 1001")})
            dynamic_user_deserialize_one(&m, wrong.c_str(), fds.get(), nullptr);
        EXPECT_EQ(hashmap_size(m.dynamic_users), 0u);
        dynamic_user_deserialize_one(&m, value.c_str(), fds.get(), nullptr);
        uid_t uid = 0;
        // The line itself carries no user number, only descriptors, so the number must have
        // travelled through these.
        EXPECT_EQ(dynamic_user_lookup_name(&m, "web", &uid), 0);
        EXPECT_EQ(uid, ids.uid);
        dynamic_user_vacuum(&m, true); // no unit claimed it
        EXPECT_TRUE(std::filesystem::is_empty(FOLDER));
    });
}
