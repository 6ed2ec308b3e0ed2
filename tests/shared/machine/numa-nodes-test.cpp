/*
 * Checks NUMA memory policies from three sides: which pairs of type and node list count as valid,
 * what the kernel reports after a policy was applied, and how node numbers turn into a list of
 * processors. The policies come from a small helper that parses the node list and frees it again
 * when it goes out of scope. The kernel part runs in a child process, since a memory policy stays
 * with the thread that set it and would reach the tests that follow. The processor part reads a
 * made-up node tree below an emptied /sys.
 */
#include "shared/machine/numa-nodes.h"

#include "fundamental/memory-blocks.h"
#include "tests/support/isolated-case.h"

#include <errno.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <linux/mempolicy.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

struct Policy : NumaPolicy {
    Policy(int kind, const char *list) {
        type = kind;
        // A failed parse is only noted here: the fatal ASSERT macros return from the function,
        // which a constructor can't do.
        EXPECT_EQ(parse_cpu_set(list, &nodes), 0);
    }
    ~Policy() { numa_policy_reset(this); }
};

std::string text_of(const CPUSet &set) { return OwnedString(cpu_set_to_range_string(&set)).get(); }

TEST(NumaNodes, FitTheirPolicy) {
    const struct {
        int type;
        const char *nodes;
        bool valid;
    } cases[] = {
        {-1, "", false},
        {-1, "3", true},
        {-1, "1-2", false},
        {5, "1", false},
        {MPOL_DEFAULT, "", true},
        {MPOL_LOCAL, "", true},
        {MPOL_PREFERRED, "", true},
        {MPOL_BIND, "", false},
        {MPOL_BIND, "1-2", true},
        {MPOL_LOCAL, "1-2", true},
        {MPOL_INTERLEAVE, "", false},
        {MPOL_PREFERRED, "1-2", false},
    };
    // The temporary policy lives until the end of the whole expression, so the bare pointer stays
    // good for the call.
    for (const auto &[type, nodes, valid] : cases)
        EXPECT_EQ(numa_policy_is_valid(std::make_unique<Policy>(type, nodes).get()), valid)
            << type << " " << nodes;
    EXPECT_STREQ(mpol_to_string(MPOL_INTERLEAVE), "interleave");
    EXPECT_EQ(mpol_to_string(5), nullptr);
    EXPECT_EQ(mpol_from_string("remote"), -EINVAL);
}

TEST(NumaNodes, PolicyReachesTheKernel) {
    run_in_child([] {
        const Policy bound(MPOL_BIND, "0"), none(MPOL_DEFAULT, ""), missing(MPOL_BIND, "900"),
            wrong(MPOL_BIND, "");
        const int r = apply_numa_policy(&bound);
        // Kernels without NUMA support and sandboxes that filter the call say no here, which tells
        // nothing about the tested code.
        if (r == -EOPNOTSUPP || r == -EPERM)
            GTEST_SKIP() << "no memory policies here";
        ASSERT_EQ(r, 0);
        int mode = -1;
        // The kernel refuses a mask that is smaller than its own count of possible nodes; 16 longs
        // of 64 bits have room for 1024.
        unsigned long nodes[16] = {};
        ASSERT_EQ(syscall(SYS_get_mempolicy, &mode, nodes, sizeof(nodes) * 8, nullptr, 0UL), 0);
        EXPECT_EQ(mode, MPOL_BIND);
        // Node 0 is the lowest bit, so a policy for it alone reads as 1.
        EXPECT_EQ(nodes[0], 1u);
        EXPECT_EQ(apply_numa_policy(&missing), -EINVAL);
        EXPECT_EQ(apply_numa_policy(&wrong), -EINVAL);
        EXPECT_EQ(apply_numa_policy(&none), 0);
        ASSERT_EQ(syscall(SYS_get_mempolicy, &mode, nullptr, 0UL, nullptr, 0UL), 0);
        EXPECT_EQ(mode, MPOL_DEFAULT);
    });
}

TEST(NumaNodes, HaveProcessors) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/sys"}}, [] {
        CPUSet all = {}, cpus = {};
        // With no node folder at all the mask falls back to the full range instead of failing.
        ASSERT_EQ(numa_mask_add_all(&all), 0);
        EXPECT_EQ(text_of(all), "0-1023");
        cpu_set_reset(&all);

        const std::string folder = "/sys/devices/system/node/";
        for (const char *name : {"node0", "node2", "node10", "power", "nodes"})
            std::filesystem::create_directories(folder + name);
        // Neither a plain file nor a name without a number may raise the upper end: the highest
        // folder is node10, and the gaps below it are filled, hence 0-10.
        std::ofstream(folder + "node77") << "a file";
        ASSERT_EQ(numa_mask_add_all(&all), 0);
        EXPECT_EQ(text_of(all), "0-10");
        cpu_set_reset(&all);

        std::ofstream(folder + "node0/cpulist") << "0-3,8\n";
        std::ofstream(folder + "node2/cpulist") << "4-5\n";
        std::ofstream(folder + "node10/cpulist") << "\n"; // memory only
        // The blank list of node10 adds nothing: 0-3,8 and 4-5 together make 0-5 8.
        EXPECT_EQ(numa_to_cpu_set(std::make_unique<Policy>(-1, "0 2 10").get(), &cpus), 0);
        EXPECT_EQ(text_of(cpus), "0-5 8");
        cpu_set_reset(&cpus);
        // There is no node1, and one unknown node fails the whole request.
        EXPECT_EQ(numa_to_cpu_set(std::make_unique<Policy>(-1, "0 1").get(), &cpus), -ENOENT);
        EXPECT_EQ(numa_to_cpu_set(std::make_unique<Policy>(-1, "").get(), &cpus), 0);
        // An empty node list succeeds without allocating a set.
        EXPECT_EQ(cpus.set, nullptr);
    });
}

} // namespace
