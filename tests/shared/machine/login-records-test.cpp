#include "shared/machine/login-records.h"

#include "tests/support/isolated-case.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/utsname.h>
#include <utmpx.h>

namespace {

template <size_t size> std::string field(const char (&text)[size]) {
    return std::string(text, strnlen(text, size));
}

// Every record of a file: type, PID, line, id and user.
std::string records(const char *file) {
    std::string all;
    utmpxname(file);
    setutxent();
    while (const utmpx *record = getutxent())
        all += std::to_string(record->ut_type) + " " + std::to_string(record->ut_pid) + " " +
               field(record->ut_line) + " " + field(record->ut_id) + " " + field(record->ut_user) + "\n";
    endutxent();
    return all;
}

const Isolation own_files = {.namespaces = CLONE_NEWNS, .empty = {"/run", "/var/log"}};

void make_files() {
    unsetenv("RUNLEVEL");
    std::ofstream(_PATH_UTMPX) << "";
    std::ofstream(_PATH_WTMPX) << "";
}

TEST(LoginRecords, ProcessesComeAndGo) {
    run_isolated(own_files, [] {
        make_files();
        const std::string user(40, 'u'), kept = user.substr(0, 31);
        EXPECT_EQ(utmp_put_init_process("tty10", 7, 7, "tty10", USER_PROCESS, user.c_str()), 0);
        EXPECT_EQ(utmp_put_init_process("ab", 8, 8, nullptr, INIT_PROCESS, nullptr), 0);
        EXPECT_EQ(records(_PATH_UTMPX), "7 7 tty10 ty10 " + kept + "\n5 8  ab \n");
        EXPECT_EQ(records(_PATH_WTMPX),
                  "5 7 tty10 ty10 \n6 7 tty10 ty10 \n7 7 tty10 ty10 " + kept + "\n5 8  ab \n");

        std::ofstream(_PATH_WTMPX) << "";
        EXPECT_EQ(utmp_put_dead_process("tty10", 9, 1, 2), 0); // somebody else has that line by now
        EXPECT_EQ(utmp_put_dead_process("tty11", 7, 1, 2), 0);
        EXPECT_EQ(records(_PATH_WTMPX), "");
        EXPECT_EQ(utmp_put_dead_process("tty10", 7, 1, 2), 0);
        EXPECT_EQ(records(_PATH_UTMPX), "8 7 tty10 ty10 \n5 8  ab \n");
        EXPECT_EQ(records(_PATH_WTMPX), "8 7 tty10 ty10 \n");
        utmpxname(_PATH_UTMPX);
        setutxent();
        const utmpx *dead = getutxent();
        ASSERT_NE(dead, nullptr);
        EXPECT_EQ(dead->ut_exit.e_termination, 1);
        EXPECT_EQ(dead->ut_exit.e_exit, 2);
        EXPECT_EQ(dead->ut_tv.tv_sec, 0);
        endutxent();
    });
}

TEST(LoginRecords, SystemStarts) {
    run_isolated(own_files, [] {
        make_files();
        int level = 0, previous = 0;
        EXPECT_EQ(utmp_get_runlevel(&level, &previous), -ESRCH);
        EXPECT_EQ(utmp_put_reboot(1234567 * USEC_PER_SEC + 5), 0);
        setutxent();
        const utmpx *boot = getutxent();
        ASSERT_NE(boot, nullptr);
        EXPECT_EQ(boot->ut_tv.tv_sec, 1234567);
        EXPECT_EQ(boot->ut_tv.tv_usec, 5);
        utsname system;
        uname(&system);
        EXPECT_EQ(field(boot->ut_host), system.release);
        endutxent();

        EXPECT_EQ(utmp_put_runlevel('3', 0), 0);
        EXPECT_EQ(utmp_put_runlevel('3', 0), 0); // no news
        EXPECT_EQ(utmp_put_runlevel('5', 0), 0);
        EXPECT_EQ(utmp_get_runlevel(&level, &previous), 0);
        EXPECT_EQ(level, '5');
        EXPECT_EQ(previous, '3');
        EXPECT_EQ(records(_PATH_WTMPX), "2 0 ~ ~~ reboot\n1 51 ~ ~~ runlevel\n1 13109 ~ ~~ runlevel\n");
        EXPECT_EQ(utmp_put_shutdown(), 0);
        EXPECT_EQ(records(_PATH_UTMPX), "2 0 ~ ~~ reboot\n1 0 ~ ~~ shutdown\n");

        setenv("RUNLEVEL", "2", true);
        EXPECT_EQ(utmp_get_runlevel(&level, &previous), 0);
        EXPECT_EQ(level, '2');
        EXPECT_EQ(previous, 0);
    });
}

TEST(LoginRecords, NeedNoFiles) {
    run_isolated(own_files, [] {
        unsetenv("RUNLEVEL");
        EXPECT_EQ(utmp_put_reboot(0), 0);
        EXPECT_EQ(utmp_put_runlevel('5', 0), 0);
        EXPECT_FALSE(std::filesystem::exists(_PATH_UTMPX));
        EXPECT_FALSE(std::filesystem::exists(_PATH_WTMPX));
    });
}

} // namespace
