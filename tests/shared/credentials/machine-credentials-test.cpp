#include "shared/credentials/machine-credentials.h"

#include "tests/support/captured-output.h"

#include <errno.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

using std::operator""s;

TEST(MachineCredentials, AreSetAndLoadedOnce) {
    char folder[] = "/tmp/credentials-XXXXXX";
    ASSERT_TRUE(mkdtemp(folder));
    std::ofstream(folder + "/own"s) << "secret";
    unsetenv("CREDENTIALS_DIRECTORY");

    MachineCredential *all = nullptr;
    size_t n = 0;
    EXPECT_EQ(machine_credential_load(&all, &n, "early:own"), -ENXIO);
    setenv("CREDENTIALS_DIRECTORY", folder, 1);
    EXPECT_EQ(machine_credential_set(&all, &n, "zero:a\\x00b"), 0);
    EXPECT_EQ(machine_credential_load(&all, &n, ("file:"s + folder + "/own").c_str()), 0);
    EXPECT_EQ(machine_credential_load(&all, &n, "own:own"), 0);
    ASSERT_EQ(n, 3u);
    const std::pair<std::string, std::string> expected[] = {
        {"zero", "a\0b"s}, {"file", "secret"}, {"own", "secret"}};
    for (size_t i = 0; i < n; i++) {
        EXPECT_EQ(all[i].id, expected[i].first);
        EXPECT_EQ(std::string(static_cast<char *>(all[i].data), all[i].size), expected[i].second);
    }

    const struct {
        const char *argument;
        int set, load;
    } refused[] = {{"name:", -EINVAL, -EINVAL},   {"name", -EINVAL, -EINVAL},
                   {":text", -EINVAL, -EINVAL},   {"file:other", -EEXIST, -EEXIST},
                   {"name:\\", -EINVAL, -ENOENT}, {"new:missing", 0, -ENOENT}};
    for (const auto &[argument, set, load] : refused) {
        EXPECT_EQ(machine_credential_load(&all, &n, argument), load) << argument;
        EXPECT_EQ(machine_credential_set(&all, &n, argument), set) << argument;
    }
    const std::string told =
        errors_of([&] { EXPECT_EQ(machine_credential_set(&all, &n, "token=hidden"), -EINVAL); });
    EXPECT_EQ(told, "Missing value for --set-credential=: token\n");
    machine_credential_free_all(all, n);
    std::filesystem::remove_all(folder);
}
