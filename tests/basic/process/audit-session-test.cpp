/*
 * Checks how the audit session and login user of a process are read from /proc, and in which cases
 * auditing counts as usable. The first test writes the files of a made-up process 77 into an empty
 * /proc inside its own mount namespace. The second lets socket() fail with a chosen error in a
 * child of its own.
 */
#include "basic/process/audit-session.h"
#include "tests/support/failing-calls.h"
#include "tests/support/isolated-case.h"

#include <errno.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

namespace {

TEST(Audit, LoginOfAProcess) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/proc"}}, [] {
        std::filesystem::create_directories("/proc/77");
        const struct {
            const char *text;
            int session, user;
        } cases[] = {
            {"5", 0, 0}, {"4294967295", -ENODATA, -ENODATA}, {"0", -ENODATA, 0}, {"x", -EINVAL, -EINVAL}};
        for (const auto &[text, session_result, user_result] : cases) {
            std::ofstream("/proc/77/sessionid") << text;
            std::ofstream("/proc/77/loginuid") << text;
            // Neither file ever holds 9, so a session that is still 9 shows that the failed call
            // left it alone.
            uint32_t session = 9;
            uid_t uid = 9;
            EXPECT_EQ(audit_session_from_pid(77, &session), session_result) << text;
            EXPECT_EQ(audit_loginuid_from_pid(77, &uid), user_result) << text;
            EXPECT_EQ(session, session_result == 0 ? 5u : 9u) << text;
        }
    });
}

TEST(Audit, UsedWhereTheKernelLetsUs) {
    for (const auto &[error, used] : std::initializer_list<std::pair<int, bool>>{
             {EPERM, false}, {EPROTONOSUPPORT, false}, {EMFILE, true}})
        run_in_child([&] {
            refuse_calls({{SYS_socket, error}});
            EXPECT_EQ(use_audit(), used) << error;
        });
}

} // namespace
