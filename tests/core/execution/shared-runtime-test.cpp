#include "core/execution/shared-runtime.h"

#include "shared/collections/descriptor-set.h"
#include <fcntl.h>
#include <gtest/gtest.h>
#include <string>

struct Runtimes {
    Manager manager{};
    ~Runtimes() {
        exec_shared_runtime_vacuum(&manager);
        hashmap_free(manager.exec_shared_runtime_by_id);
    }
    ExecSharedRuntime *get(const char *id) {
        return hashmap_get<ExecSharedRuntime>(manager.exec_shared_runtime_by_id, id);
    }
};

TEST(SharedRuntime, IsSharedAndOutlivesAReload) {
    ExecContext c;
    exec_context_init(&c);
    Runtimes before, after;
    ExecSharedRuntime *first = nullptr, *second = nullptr;
    EXPECT_EQ(exec_shared_runtime_acquire(&before.manager, &c, "a.service", true, &first), 0);
    c.private_network = true;
    EXPECT_EQ(exec_shared_runtime_acquire(&before.manager, &c, "a.service", false, &first), 0);
    ASSERT_EQ(exec_shared_runtime_acquire(&before.manager, &c, "a.service", true, &first), 1);
    ASSERT_EQ(exec_shared_runtime_acquire(&before.manager, nullptr, "a.service", false, &second), 1);
    EXPECT_EQ(first, second);
    EXPECT_EQ(first->n_ref, 2u);
    EXPECT_EQ(first->ipcns_storage_socket[0], -EBADF);
    c.private_ipc = true; // whoever joins may need more
    ASSERT_EQ(exec_shared_runtime_acquire(&before.manager, &c, "a.service", false, &second), 1);
    EXPECT_GE(first->ipcns_storage_socket[0], 0);
    exec_shared_runtime_unref(second);

    char *text = nullptr;
    size_t size;
    OwnedFDSet fds(fdset_new());
    FILE *f = open_memstream(&text, &size);
    ASSERT_EQ(exec_shared_runtime_serialize(&before.manager, f, fds.get()), 0);
    fclose(f);
    std::string line(text, size - 1); // without the end of the line
    free(text);
    ASSERT_TRUE(line.starts_with("exec-runtime=a.service netns-socket-0=")) << line;
    EXPECT_EQ(exec_shared_runtime_unref(first), nullptr);
    EXPECT_EQ(exec_shared_runtime_unref(second), nullptr);
    EXPECT_EQ(before.get("a.service"), nullptr);

    ASSERT_EQ(exec_shared_runtime_deserialize_one(&after.manager, line.c_str() + strlen("exec-runtime="),
                                                  fds.get()),
              0);
    ASSERT_TRUE(after.get("a.service"));
    EXPECT_GE(fcntl(after.get("a.service")->netns_storage_socket[1], F_GETFD), 0);
    exec_shared_runtime_vacuum(&after.manager);
    EXPECT_EQ(after.get("a.service"), nullptr);
    exec_context_done(&c);
}

TEST(SharedRuntime, ReadsFieldsInTheirOrderOnly) {
    Runtimes r;
    const OwnedFDSet fds(fdset_new());
    ASSERT_EQ(exec_shared_runtime_deserialize_one(&r.manager, "a var-tmp-dir=/v tmp-dir=/t", fds.get()), 0);
    EXPECT_STREQ(r.get("a")->var_tmp_dir, "/v");
    EXPECT_EQ(r.get("a")->tmp_dir, nullptr);
    EXPECT_EQ(exec_shared_runtime_deserialize_one(&r.manager, "a", fds.get()), -EEXIST);
    EXPECT_LT(exec_shared_runtime_deserialize_one(&r.manager, "b tmp-dir=/t netns-socket-0=77", fds.get()),
              0);
    EXPECT_EQ(r.get("b"), nullptr);

    Unit u = {};
    u.manager = &r.manager;
    u.id = const_cast<char *>("old.service");
    EXPECT_EQ(exec_shared_runtime_deserialize_compat(&u, "colour", "red", fds.get()), 0);
    EXPECT_EQ(r.get("old.service"), nullptr);
    EXPECT_EQ(exec_shared_runtime_deserialize_compat(&u, "tmp-dir", "/t", fds.get()), 1);
    EXPECT_EQ(exec_shared_runtime_deserialize_compat(&u, "var-tmp-dir", "/v", fds.get()), 1);
    EXPECT_STREQ(r.get("old.service")->tmp_dir, "/t");
    EXPECT_STREQ(r.get("old.service")->var_tmp_dir, "/v");
}
