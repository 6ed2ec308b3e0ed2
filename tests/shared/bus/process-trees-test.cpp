/*
 * Checks the process trees that are printed for control groups, in two ways. The first test makes
 * real groups, starts sleeping processes in them and compares what is printed with their process
 * numbers. The second has a peer on a private bus answer as the service manager, so groups and
 * numbers are made up and the output can be compared as a whole. Both turn colours off and choose
 * a UTF-8 locale, because the expected text holds plain tree glyphs.
 */
#include "shared/bus/process-trees.h"

#include "basic/cgroup/attributes.h"
#include "basic/files/extended-attributes.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/bus-peer.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/own-groups.h"
#include "tests/support/private-bus.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/waiting.h"

#include <fcntl.h>
#include <limits.h>
#include <locale.h>
#include <signal.h>
#include <unistd.h>

namespace {

std::string printed(const std::function<int()> &print) {
    testing::internal::CaptureStdout();
    EXPECT_EQ(print(), 0);
    return testing::internal::GetCapturedStdout();
}

// The long number makes a command line that has to be cut in narrow output, and keeps the process
// alive until the test kills it.
pid_t sleeper(const std::string &group) {
    return start_in_group(group, [] { execlp("sleep", "sleep", "1000000000000000000000", nullptr); });
}

TEST(ProcessTrees, ShowGroupsOfTheKernel) {
    run_in_own_groups([] {
        setlocale(LC_ALL, "C.UTF-8");
        setenv("CORVANE_COLORS", "0", true);
        make_group("/a/empty");
        const pid_t first = sleeper("/a"), second = sleeper("/a"), inner = sleeper("/a/_b.slice"),
                    other = sleeper("/other");
        // Until exec has happened, a child still shows the command line of the test itself, so
        // printing earlier would give the wrong text.
        for (const pid_t pid : {first, second, inner, other})
            wait_until([=] {
                return text_of_file("/proc/" + std::to_string(pid) + "/cmdline").starts_with("sleep");
            });
        ASSERT_EQ(xsetxattr(AT_FDCWD, "/sys/fs/cgroup/a/_b.slice", "user.delegate", "1", SIZE_MAX, 0), 0);
        ASSERT_EQ(xsetxattr(AT_FDCWD, "/sys/fs/cgroup/a/_b.slice", "user.x", "a\tb", SIZE_MAX, 0), 0);

        const std::string a = std::to_string(first), b = std::to_string(second), c = std::to_string(inner);

        const std::string whole = " sleep 1000000000000000000000\n", cut = " sleep 1000000000000…\n";
        // Although only 4 columns are asked for, commands keep 20 characters: "sleep ", 13 digits
        // and the ellipsis. The group "empty" is left out, and "_b.slice" loses its underscore.
        EXPECT_EQ(printed([] { return show_cgroup_by_path("/a", "  ", 4, {}); }),
                  "  ├─" + a + cut + "  ├─" + b + cut + "  └─b.slice …\n    └─" + c + cut);
        uint64_t id;
        ASSERT_EQ(cg_path_get_cgroupid("/sys/fs/cgroup/a/_b.slice", &id), 0);
        const std::string all = printed([] {
            return show_cgroup("_corvane", "/a", nullptr, 0,
                               OUTPUT_SHOW_ALL | OUTPUT_FULL_WIDTH | OUTPUT_CGROUP_XATTRS | OUTPUT_CGROUP_ID);
        });
        // The flags bring in the group's id, its attributes with the tab escaped, the empty group
        // and uncut commands.
        EXPECT_NE(all.find("b.slice … (#" + std::to_string(id) + ")\n"), all.npos) << all;
        EXPECT_NE(all.find("→ user.x: a\\tb\n"), all.npos) << all;
        EXPECT_NE(all.find("─empty (#"), all.npos) << all;
        EXPECT_NE(all.find(c + whole), all.npos) << all;

        // "inner" is already in the tree and must not be repeated, "other" is given twice but
        // shown once, and the last number is dropped.
        const pid_t extra[] = {inner, other, other, INT32_MAX}; // nobody has the last one
        const std::string with_extra =
            printed([&] { return show_cgroup_and_extra("_corvane", "/a", nullptr, 100, extra, 4, {}); });
        EXPECT_TRUE(with_extra.ends_with("└─" + c + whole + "‣ " + std::to_string(other) + whole))
            << with_extra;
        EXPECT_EQ(show_cgroup_by_path("/none", nullptr, 0, {}), -ENOENT);
        OwnedString path;
        EXPECT_EQ(show_cgroup_get_path_and_warn(nullptr, "x", Out(path)), 0);
        EXPECT_TRUE(std::string(path.get()).ends_with("/x"));
        EXPECT_EQ(show_cgroup_get_path_and_warn("../x", nullptr, Out(path)), -EINVAL);
        for (const pid_t pid : {first, second, inner, other})
            kill(pid, SIGKILL);
    });
}

int answer(cv_bus_message *call) {
    if (!cv_bus_message_is_method_call(call, "org.freedesktop.corvane1.Manager", "GetUnitProcesses"))
        return 0;
    // The loop adds four characters at a time until the path has at least PATH_MAX of them. It
    // lies below "/s/u", yet process 8 must not show up there, nor process 4, whose group "bad"
    // has no leading slash.
    std::string deep; // no group of the kernel's has so long a path
    while (deep.size() < PATH_MAX)
        deep += "/s/u";
    return cv_bus_reply_method_return(call, "a(sus)", 8u, deep.c_str(), 8u, "lost, too", "/s/u", 20u,
                                      "main --with many arguments", "/s/u/sub", 5u, "five", "/s/u/a/b", 7u,
                                      "seven", "/s/u", 3u, "three", "/s/u-x", 100u, "elsewhere", "bad", 4u,
                                      "lost", "", 9u, "root");
}

TEST(ProcessTrees, ShowWhatTheServiceManagerKnows) {
    const PrivateBus broker;
    if (!broker.runs())
        GTEST_SKIP() << "no message broker is installed";
    run_in_child([&] {
        setlocale(LC_ALL, "C.UTF-8");
        setenv("CORVANE_COLORS", "0", true);
        const BusPeer manager(broker.address(), {"org.freedesktop.corvane1"}, answer);
        const OwnedBus bus = connect_to(broker.address());
        const auto show = [&](const char *group, unsigned n_columns, OutputFlags flags) {
            return printed([&] {
                return unit_show_processes(bus.get(), "u.service", group, " ", n_columns, flags, nullptr);
            });
        };
        // Processes are sorted by number, 3 before 20, and padded to the widest number beside
        // them. "/s/u/a" has no process of its own but is shown as the parent of "b". "/s/u-x"
        // merely starts with the same letters, so 100 is listed after the tree.
        EXPECT_EQ(show("/s/u", 20, {}), " ├─ 3 three\n"
                                        " ├─20 main --with many ar…\n"
                                        " ├─a\n"
                                        " │ └─b\n"
                                        " │   └─7 seven\n"
                                        " └─sub\n"
                                        "   └─5 five\n"
                                        " ‣   9 root\n"
                                        " ‣ 100 elsewhere\n");
        // Seen from "/s/u/a", process 3 is outside the tree and moves to the list after it.
        EXPECT_EQ(show("/s/u/a", 5, OUTPUT_FULL_WIDTH).find(" └─b\n   └─7 seven\n ‣   3 three\n"), 0u);
        EXPECT_NE(show("/none", 5, OUTPUT_FULL_WIDTH).find(" ‣  20 main --with many arguments\n"),
                  std::string::npos);
        // With an empty group name the tree starts at the root, so process 9 becomes a branch.
        EXPECT_EQ(show("", 80, {}).find(" ├─9 root\n └─s\n   ├─u\n"), 0u);
    });
}

} // namespace
