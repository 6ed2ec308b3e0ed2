#include "core/execution/unit-credentials.h"

#include "basic/files/mount-ids.h"
#include "basic/text/binary-text.h"
#include "core/manager/manager.h"
#include "shared/secrets/encrypted-credentials.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <string>
#include <sys/acl.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using Files = std::map<std::string, std::string>;

static Files files_in(const std::string &folder) {
    Files files;
    if (std::filesystem::exists(folder))
        for (const auto &entry : std::filesystem::directory_iterator(folder))
            files[entry.path().filename()] = text_of_file(entry.path());
    return files;
}

// The credentials of one unit, and where it finds them.
struct UnitWithCredentials {
    ExecContext context;
    ExecParameters parameters{};
    std::string runtime;
    char *prefixes[_EXEC_DIRECTORY_TYPE_MAX] = {};

    explicit UnitWithCredentials(const std::string &runtime = "/run") : runtime(runtime) {
        exec_context_init(&context);
        prefixes[EXEC_DIRECTORY_RUNTIME] = this->runtime.data();
        parameters.prefix = prefixes;
    }
    ~UnitWithCredentials() { exec_context_done(&context); }

    void set(const char *id, const std::string &text, bool encrypted = false) {
        auto *record = static_cast<ExecSetCredential *>(calloc(1, sizeof(ExecSetCredential)));
        *record = {strdup(id), encrypted, memcpy(malloc(text.size() + 1), text.data(), text.size()),
                   text.size()};
        ASSERT_GT(
            hashmap_ensure_put(&context.set_credentials, &exec_set_credential_hash_ops, record->id, record),
            0);
    }
    void load(const char *id, const std::string &path) {
        auto *record = static_cast<ExecLoadCredential *>(calloc(1, sizeof(ExecLoadCredential)));
        *record = {strdup(id), strdup(path.c_str()), false};
        ASSERT_GT(
            hashmap_ensure_put(&context.load_credentials, &exec_load_credential_hash_ops, record->id, record),
            0);
    }
    void import(const char *glob) {
        ASSERT_GT(set_ensure_put(&context.import_credentials, &string_hash_ops_free, strdup(glob)), 0);
    }
    int set_up(uid_t uid = 4711) {
        const auto before = open_descriptors();
        const int r = exec_setup_credentials(&context, &parameters, "a.service", uid, uid);
        EXPECT_EQ(open_descriptors(), before);
        return r;
    }
    std::string directory() const { return runtime + "/credentials/a.service"; }
    Files files() const { return files_in(directory()); }
};

static void write_text(const std::string &path, const std::string &text) {
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    std::ofstream(path) << text;
}

// As on a booted machine: mounts spread from one namespace to the others.
static void on_a_machine(const std::function<void()> &body) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}, .writable = {"/etc", "/usr/lib"}}, [&] {
        if (mount("/dev", "/dev", nullptr, MS_BIND | MS_REC, nullptr) < 0 ||
            mount(nullptr, "/", nullptr, MS_SHARED | MS_REC, nullptr) < 0)
            GTEST_SKIP() << "mounts can't be shared here: " << strerror(errno);
        body();
    });
}

TEST(UnitCredentials, ComeFromAllSourcesAndCanBeRenewed) {
    on_a_machine([] {
        UnitWithCredentials u;
        EXPECT_EQ(u.set_up(), 0);
        EXPECT_FALSE(std::filesystem::exists("/run/credentials"));

        write_text("/run/tree/a", "in a");
        write_text("/run/tree/sub/b", "in b");
        write_text("/run/tree/.c", "hidden");
        write_text("/run/file", "first");
        write_text("/run/credstore/named", "of this boot");
        write_text("/usr/lib/credstore/named", "of the vendor");
        write_text("/etc/credstore.encrypted/named", "cipher text");
        write_text("/etc/credstore/db.key", "of the host");
        write_text("/usr/lib/credstore/db.key", "of the vendor");
        const int server = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        sockaddr_un address = {AF_UNIX, "/run/tree/socket"};
        ASSERT_EQ(bind(server, reinterpret_cast<sockaddr *>(&address), sizeof address), 0);
        ASSERT_EQ(listen(server, 5), 0);
        const std::string long_name(90, 'x');
        std::filesystem::create_hard_link("/run/tree/socket", "/run/tree/" + long_name);
        std::string clients;
        std::thread serving([&] {
            for (int i = 0; i < 2; i++) {
                sockaddr_un peer = {};
                socklen_t length = sizeof peer;
                const int link = accept(server, reinterpret_cast<sockaddr *>(&peer), &length);
                clients +=
                    std::string(peer.sun_path + 1, length - offsetof(sockaddr_un, sun_path) - 1) + "\n";
                (void) !write(link, "served", 6);
                close(link);
            }
        });

        u.load("tree", "/run/tree");
        u.load("file", "/run/file");
        u.load("named", "named");
        u.load("nowhere", "nowhere");
        u.load("absent", "/run/absent");
        u.import("db.*");
        u.set("absent", std::string("a\0b", 3));
        u.set("file", "not needed");
        Files expected = {{"tree_a", "in a"},          {"tree_sub_b", "in b"},
                          {"tree_socket", "served"},   {"tree_" + long_name, "served"},
                          {"file", "first"},           {"named", "of this boot"},
                          {"db.key", "of the vendor"}, {"absent", std::string("a\0b", 3)}};
        EXPECT_EQ(u.set_up(), 0);
        shutdown(server, SHUT_RDWR);
        serving.join();
        close(server);
        EXPECT_EQ(u.files(), expected);
        EXPECT_NE(clients.find("/unit/a.service/tree_socket\n"), std::string::npos) << clients;
        EXPECT_EQ(path_is_mount_point(u.directory().c_str(), nullptr, 0), 1);
        EXPECT_FALSE(std::ofstream(u.directory() + "/new").is_open()); // for root, too

        // The user of the unit may read, others may not.
        for (uid_t uid : {4711, 4712}) {
            run_in_child([&] {
                ASSERT_EQ(setresgid(uid, uid, uid), 0);
                ASSERT_EQ(setresuid(uid, uid, uid), 0);
                EXPECT_EQ(access((u.directory() + "/file").c_str(), R_OK), uid == 4711 ? 0 : -1);
            });
        }

        write_text("/run/file", "second");
        expected["file"] = "second";
        write_text("/run/absent", "no longer");
        expected["absent"] = "no longer";
        EXPECT_EQ(u.set_up(), 0);
        EXPECT_EQ(u.files(), expected);
        EXPECT_FALSE(std::ofstream(u.directory() + "/new").is_open());

        Manager manager{};
        manager.prefix[EXEC_DIRECTORY_RUNTIME] = u.prefixes[EXEC_DIRECTORY_RUNTIME];
        Unit unit = {};
        unit.manager = &manager;
        unit.id = const_cast<char *>("a.service");
        EXPECT_EQ(exec_context_destroy_credentials(&unit), 0);
        EXPECT_FALSE(std::filesystem::exists(u.directory()));
    });
}

TEST(UnitCredentials, AreWrittenInPlaceWithoutTheRightToMount) {
    on_a_machine([] {
        ASSERT_EQ(chmod("/run", 0777), 0);
        std::filesystem::create_directories("/run/corvane");
        ASSERT_EQ(chmod("/run/corvane", 0777), 0);
        run_in_child([] {
            ASSERT_EQ(setresuid(1000, 1000, 1000), 0);
            UnitWithCredentials u;
            u.set("word", "secret");
            ASSERT_EQ(u.set_up(), 0);
            EXPECT_EQ(u.files(), (Files{{"word", "secret"}}));
            EXPECT_EQ(path_is_mount_point(u.directory().c_str(), nullptr, 0), 0);
            EXPECT_TRUE(std::filesystem::is_empty("/run/corvane/temporary-credentials"));
            struct stat status;
            ASSERT_EQ(stat((u.directory() + "/word").c_str(), &status), 0);
            EXPECT_EQ(status.st_uid, 1000u);
            EXPECT_EQ(status.st_mode & 0707, 0400u);
        });
        run_in_child([] {
            ASSERT_EQ(setresuid(4711, 4711, 4711), 0);
            EXPECT_EQ(text_of_file("/run/credentials/a.service/word"), "secret");
        });
    });
}

TEST(UnitCredentials, RefuseWhatIsMissingOrTooLarge) {
    on_a_machine([] {
        std::filesystem::create_directories("/run/corvane");
        constexpr size_t most = 1024 * 1024;
        write_text("/run/large", std::string(most + 1, 'x'));
        write_text("/run/half", std::string(most / 2, 'x'));
        write_text("/run/odd/a\nb", "x");
        const struct {
            const char *name;
            std::vector<std::pair<const char *, const char *>> sources;
        } cases[] = {
            {"missing", {{"a", "/run/missing"}}},
            {"large", {{"a", "/run/large"}}},
            {"together too large", {{"a", "/run/half"}, {"b", "/run/half"}}},
            {"odd name", {{"a", "/run/odd"}}},
        };
        for (const auto &[name, sources] : cases) {
            UnitWithCredentials u;
            for (const auto &[id, path] : sources)
                u.load(id, path);
            EXPECT_EQ(u.set_up(), -EPROTO) << name;
            EXPECT_EQ(u.files(), Files{}) << name;
        }
        UnitWithCredentials nothing;
        nothing.load("nowhere", "nowhere");
        EXPECT_EQ(nothing.set_up(), 0);
        EXPECT_FALSE(std::filesystem::exists(nothing.directory()));
    });
}

// Where there are none, the directory comes and goes meanwhile.
TEST(UnitCredentials, AreSetUpForSeveralCommandsAtOnce) {
    on_a_machine([] {
        pid_t commands[4];
        for (pid_t &command : commands) {
            command = fork();
            if (command == 0) {
                UnitWithCredentials u;
                u.import("nowhere");
                int r = 0;
                for (int i = 0; i < 50 && r == 0; i++)
                    r = u.set_up();
                _exit(r != 0);
            }
        }
        for (const pid_t command : commands) {
            int status = -1;
            EXPECT_EQ(waitpid(command, &status, 0), command);
            EXPECT_EQ(status, 0);
        }
    });
}

static std::string sealed(const char *name, const std::string &text) {
    void *blob = nullptr;
    size_t size = 0;
    EXPECT_EQ(encrypt_credential_and_warn(CREDENTIAL_KEY_HOST, name, USEC_INFINITY, USEC_INFINITY, nullptr, 0,
                                          nullptr, 0, text.data(), text.size(), &blob, &size),
              0);
    const std::string result(static_cast<char *>(blob), size);
    free(blob);
    return result;
}

TEST(UnitCredentials, AreDecryptedUnderTheirOwnNameOnly) {
    on_a_machine([] {
        setenv("CORVANE_CREDENTIAL_SECRET", "/run/secret/of-host", 1);
        const std::string blob = sealed("stored", "from the store");
        char *text = nullptr;
        ASSERT_GT(base64mem_full(blob.data(), blob.size(), 70, &text), 0);
        write_text("/etc/credstore.encrypted/stored", text);
        free(text);

        UnitWithCredentials u;
        u.import("sto*");
        u.set("given", sealed("given", "in the unit"), true);
        EXPECT_TRUE(exec_context_has_encrypted_credentials(&u.context));
        EXPECT_EQ(u.set_up(), 0);
        EXPECT_EQ(u.files(), (Files{{"stored", "from the store"}, {"given", "in the unit"}}));

        UnitWithCredentials other("/run/other");
        std::filesystem::create_directories("/run/other");
        other.set("taken", sealed("given", "in the unit"), true);
        EXPECT_EQ(other.set_up(), -EPROTO);
        EXPECT_EQ(other.files(), Files{});
    });
}
