/*
 * Checks the functions that change capabilities against what the kernel reports in
 * /proc/self/status. run_as_root() gives each case a fresh child, because what a process gives up
 * can't be had back, and current() reads the five sets after each step. Records are written in the
 * order effective, bounding, inheritable, permitted, ambient, and UNSET marks a set that is to
 * stay as it is. The order of steps inside a test matters, since each starts from the sets the
 * last one left.
 */
#include "basic/process/capabilities.h"

#include "basic/log/log.h"
#include "basic/process/last-capability.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <fstream>
#include <gmock/gmock.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <linux/capability.h>
#include <ostream>
#include <sys/mount.h>
#include <unistd.h>

// Compares the bytes of the whole record, so padding or a further field would count too.
bool operator==(const CapabilityQuintet &a, const CapabilityQuintet &b) {
    return memcmp(&a, &b, sizeof a) == 0;
}
// googletest finds this through the type's own namespace, so it has to stay outside the unnamed
// one below. Otherwise a failed comparison would show raw bytes.
void PrintTo(const CapabilityQuintet &q, std::ostream *out) {
    *out << std::hex << "effective " << q.effective << " bounding " << q.bounding << " inheritable "
         << q.inheritable << " permitted " << q.permitted << " ambient " << q.ambient;
}

namespace {

// One bit for each capability, at the place of its number: CAP_CHOWN is 0 and gives 0x1, CAP_KILL
// is 5 and gives 0x20, together 0x21 or 33.
constexpr uint64_t CHOWN = 1ull << CAP_CHOWN, KILL = 1ull << CAP_KILL, SETPCAP = 1ull << CAP_SETPCAP,
                   RAW = 1ull << CAP_NET_RAW;
constexpr uint64_t UNSET = CAP_MASK_UNSET;

// The sets of this process, as the kernel tells them.
CapabilityQuintet current() {
    std::ifstream status("/proc/self/status");
    // Reads on from where the last call stopped and never goes back. The fields must therefore be
    // asked for in the order of the file: inheritable, permitted, effective, bounding, ambient.
    const auto field = [&](const std::string &name) {
        for (std::string line; std::getline(status, line);)
            if (line.starts_with(name + ":"))
                return std::stoull(line.substr(name.size() + 1), nullptr, 16);
        // An ASSERT can't be used here, as it returns without a value.
        ADD_FAILURE() << "no field " << name;
        return 0ull;
    };
    CapabilityQuintet q;
    q.inheritable = field("CapInh");
    q.permitted = field("CapPrm");
    q.effective = field("CapEff");
    q.bounding = field("CapBnd");
    q.ambient = field("CapAmb");
    return q;
}

void run_as_root(const std::function<void()> &body) {
    run_in_child([&] {
        // Asked inside the child, so that a run without the rights skips instead of failing.
        if (have_effective_cap(CAP_SETPCAP) <= 0 || geteuid() != 0)
            GTEST_SKIP() << "needs root's capabilities";
        body();
    });
}

TEST(Capabilities, SingleOnes) {
    run_as_root([] {
        EXPECT_EQ(drop_capability(CAP_KILL), 0);
        EXPECT_EQ(have_effective_cap(CAP_KILL), 0);
        EXPECT_FALSE(current().permitted & KILL);
        EXPECT_EQ(keep_capability(CAP_KILL), -EPERM) << "what was given up stays away";
        EXPECT_EQ(keep_capability(CAP_CHOWN), 0);
        EXPECT_EQ(current().inheritable & CHOWN, CHOWN);
    });
}

TEST(Capabilities, Ambient) {
    run_as_root([] {
        // Differs from the 33 that is expected, so the check below holds only if the call has
        // written its result.
        uint64_t set = 77;
        ASSERT_TRUE(ambient_capabilities_supported());
        // With true the call also makes the capabilities inheritable, which the kernel demands of
        // ambient ones. With false it doesn't, so RAW is refused below, while KILL passes because
        // it is inheritable from here.
        EXPECT_EQ(capability_ambient_set_apply(CHOWN | KILL, true), 0);
        EXPECT_EQ(capability_get_ambient(&set), 1);
        EXPECT_EQ(set, CHOWN | KILL);
        EXPECT_EQ(current().inheritable, CHOWN | KILL);
        EXPECT_EQ(capability_ambient_set_apply(RAW, false), -EPERM) << "it isn't inheritable";
        EXPECT_EQ(capability_ambient_set_apply(KILL, false), 0);
        EXPECT_EQ(current().ambient, KILL);

        // What lies out of bounds is left out instead of failing.
        EXPECT_EQ(capability_bounding_set_drop(UNSET & ~RAW, false), 0);
        // Lets debug messages through too, as the next check looks for a text in the log.
        log_set_max_level(LOG_DEBUG);
        EXPECT_THAT(errors_of([] { EXPECT_EQ(capability_ambient_set_apply(RAW | CHOWN, true), 0); }),
                    testing::HasSubstr("Ambient capability cap_net_raw requested but missing"));
        EXPECT_EQ(current().ambient, CHOWN);
    });
}

TEST(Capabilities, BoundingSet) {
    run_as_root([] {
        const CapabilityQuintet before = current();
        // With false only what programs started later may gain is cut down; effective and
        // permitted stay. With true, as below, these shrink at once, and CAP_SETPCAP goes with
        // them.
        EXPECT_EQ(capability_bounding_set_drop(CHOWN | KILL, false), 0);
        EXPECT_EQ(current(), (CapabilityQuintet{before.effective, CHOWN | KILL, 0, before.permitted, 0}));
        EXPECT_EQ(capability_bounding_set_drop(KILL, true), 0);
        EXPECT_EQ(current(), (CapabilityQuintet{KILL, KILL, 0, KILL, 0}));
        EXPECT_EQ(capability_bounding_set_drop(KILL, true), 0) << "nothing is left to drop";
        // KILL would have to leave the bounding set now, which needs CAP_SETPCAP. The call before
        // needed nothing, as the set was already down to KILL.
        EXPECT_EQ(capability_bounding_set_drop(0, true), -EPERM) << "without CAP_SETPCAP";
        EXPECT_EQ(current().bounding, KILL);
    });
    // CAP_SETPCAP is taken only for as long as it is needed.
    run_as_root([] {
        // CAP_SETPCAP is permitted but not effective. The call has to raise it for the drop and
        // lower it again, so KILL alone must be effective afterwards.
        const CapabilityQuintet q = {KILL, UNSET, UNSET, KILL | SETPCAP, UNSET};
        ASSERT_EQ(capability_quintet_enforce(&q), 0);
        EXPECT_EQ(capability_bounding_set_drop(RAW, false), 0);
        EXPECT_EQ(current(), (CapabilityQuintet{KILL, RAW, 0, KILL | SETPCAP, 0}));
    });
}

TEST(Capabilities, OfProgramsThatTheKernelStarts) {
    run_isolated({.namespaces = CLONE_NEWNS}, [] {
        const ScratchFolder folder;
        // The kernel writes such a set as two decimal halves of 32 bits, the lower first. Plain
        // files are mounted over the real ones, so the settings of the machine aren't touched.
        const std::string inheritable = folder.file("inheritable", "4294967295\t511\n"),
                          bounding = folder.file("bset", "33\t1\n");
        const std::string helpers = "/proc/sys/kernel/usermodehelper/";
        ASSERT_EQ(mount(inheritable.c_str(), (helpers + "inheritable").c_str(), nullptr, MS_BIND, nullptr),
                  0);
        ASSERT_EQ(mount(bounding.c_str(), (helpers + "bset").c_str(), nullptr, MS_BIND, nullptr), 0);
        EXPECT_EQ(capability_bounding_set_drop_usermode(0x1'0000'0021), 0);
        // 0x100000021 splits into 0x21, which is 33, and 1. Only five characters are compared,
        // because the rest of the longer old text may still follow in a plain file.
        EXPECT_EQ(text_of_file(inheritable).substr(0, 5), "33 1\n");
        EXPECT_EQ(text_of_file(bounding), "33\t1\n") << "it had no more before";
        // A single number is half a set, and must be an error rather than be taken for a whole
        // one.
        std::ofstream(bounding) << "33\n";
        EXPECT_EQ(capability_bounding_set_drop_usermode(0), -EIO);
    });
}

TEST(Capabilities, AnotherUser) {
    for (const uint64_t keep : {CHOWN | RAW, uint64_t(0)})
        run_as_root([&] {
            const gid_t groups[] = {4, 5};
            ASSERT_EQ(setgroups(2, groups), 0);
            // Groups and an ambient capability are set first, so that drop_privileges() has
            // something to clear.
            ASSERT_EQ(capability_ambient_set_apply(KILL, true), 0);
            ASSERT_EQ(drop_privileges(1234, 2345, keep), 0);
            EXPECT_EQ(current(), (CapabilityQuintet{keep, keep, 0, keep, 0}));
            uid_t uids[3];
            gid_t gids[3];
            // Each call returns 0 or -1, so the sum is 0 only if both succeeded.
            EXPECT_EQ(getresuid(&uids[0], &uids[1], &uids[2]) + getresgid(&gids[0], &gids[1], &gids[2]), 0);
            for (int i = 0; i < 3; i++)
                EXPECT_EQ(std::pair(uids[i], gids[i]), std::pair(1234u, 2345u));
            EXPECT_EQ(getgroups(0, nullptr), 0);
            // The saved user must have changed as well, or the process could become root again.
            EXPECT_LT(setresuid(0, 0, 0), 0);
        });
}

TEST(Capabilities, AllFiveSets) {
    // The kernel allows an ambient capability only if it is permitted and inheritable too. That is
    // why asking for ambient RAW alone is expected to add RAW to the inheritable set.
    const struct {
        const char *what;
        CapabilityQuintet wanted, result; // UNSET in the result: as before
    } cases[] = {
        {"nothing", {UNSET, UNSET, UNSET, UNSET, UNSET}, {UNSET, UNSET, UNSET, UNSET, UNSET}},
        {"bounds alone", {UNSET, CHOWN, UNSET, UNSET, UNSET}, {UNSET, CHOWN, UNSET, UNSET, UNSET}},
        {"no CAP_SETPCAP at the end",
         {CHOWN, CHOWN | KILL, KILL, CHOWN, UNSET},
         {CHOWN, CHOWN | KILL, KILL, CHOWN, 0}},
        {"ambient makes inheritable", {UNSET, UNSET, UNSET, UNSET, RAW}, {UNSET, UNSET, RAW, UNSET, RAW}},
        {"all", {KILL, KILL | RAW, RAW, KILL | RAW, RAW}, {KILL, KILL | RAW, RAW, KILL | RAW, RAW}},
        {"effective alone", {0, UNSET, UNSET, UNSET, UNSET}, {0, UNSET, UNSET, UNSET, UNSET}},
    };
    for (const auto &c : cases)
        run_as_root([&] {
            const CapabilityQuintet before = current();
            const auto expected = [](uint64_t wanted, uint64_t old) {
                return wanted == UNSET ? old : wanted;
            };
            EXPECT_EQ(capability_quintet_enforce(&c.wanted), 0) << c.what;
            EXPECT_EQ(current(), (CapabilityQuintet{expected(c.result.effective, before.effective),
                                                    expected(c.result.bounding, before.bounding),
                                                    expected(c.result.inheritable, before.inheritable),
                                                    expected(c.result.permitted, before.permitted),
                                                    expected(c.result.ambient, before.ambient)}))
                << c.what;
        });
}

TEST(Capabilities, OutOfBounds) {
    run_as_root([] {
        ASSERT_EQ(capability_bounding_set_drop(CHOWN | KILL, false), 0);
        // The bounding set is CHOWN and KILL, 0x21, and each set asked for fits in, so nothing
        // changes. With RAW added, permitted 0x2020 is cut to 0x20, and so is ambient. The unset
        // inheritable set must stay unset instead of being cut like a mask.
        CapabilityQuintet q = {CHOWN, CHOWN | KILL, UNSET, KILL, UNSET};
        EXPECT_FALSE(capability_quintet_mangle(&q));
        q.permitted |= RAW;
        q.ambient = RAW | KILL;
        EXPECT_TRUE(capability_quintet_mangle(&q));
        EXPECT_EQ(q, (CapabilityQuintet{CHOWN, CHOWN | KILL, UNSET, KILL, KILL}));
    });
}

} // namespace
