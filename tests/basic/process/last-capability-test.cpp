/*
 * Mounts files with chosen contents over the kernel's cap_last_cap and compares the answers of
 * cap_last_cap(). 63 is cut to 62, 37 is believed though the kernel knows more, and text that is
 * no number leads to the true value by another way. Each case has its own mount namespace, which
 * keeps the mount from the next.
 */
#include "basic/process/last-capability.h"

#include "tests/support/isolated-case.h"

#include <fstream>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <thread>

namespace {

TEST(LastCapability, FromTheKernelsFileOrByProbing) {
    const unsigned known = cap_last_cap();
    EXPECT_GE(known, 40u);
    for (const auto &[contents, last] : std::initializer_list<std::pair<const char *, unsigned>>{
             {"63\n", 62}, {"37\n", 37}, {"many\n", known}})
        run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/tmp"}}, [&] {
            std::ofstream("/tmp/last") << contents;
            ASSERT_EQ(mount("/tmp/last", "/proc/sys/kernel/cap_last_cap", nullptr, MS_BIND, nullptr), 0);
            // The answer is kept for each thread, and this one is new.
            unsigned found = 0;
            std::thread([&] { found = cap_last_cap(); }).join();
            EXPECT_EQ(found, last) << contents;
        });
}

} // namespace
