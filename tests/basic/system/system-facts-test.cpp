/*
 * Checks what the program learns about the system it runs on: initrd, memory, processor time,
 * tasks and pressure, besides the rules for session ids and scope names. For facts that come from
 * the kernel, with_proc covers /proc with an empty directory, fills in small files and then runs
 * the checks, so the results follow from known text. Other cases parse strings directly or read
 * from a scratch folder. Outputs often start at 7, which must survive a failure.
 */
#include "basic/io/descriptor.h"
#include "basic/numbers/number-parse.h"
#include "basic/system/system-facts.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

namespace {

// Puts files of the test's own in place of those of the kernel.
void with_proc(const std::map<std::string, std::string> &files, const std::function<void()> &body) {
    // The body sees only the files listed here. The real /proc is hidden, so code that needs other
    // entries, such as /proc/self, won't find them.
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/proc"}}, [&] {
        for (const auto &[name, text] : files) {
            // Names may contain folders, like "sys/kernel/pid_max", and opening a file for writing
            // doesn't create them.
            std::filesystem::create_directories(std::filesystem::path("/proc/" + name).parent_path());
            // The temporary stream is closed at the end of the statement, so the text is complete
            // before the body reads it.
            std::ofstream("/proc/" + name) << text;
        }
        body();
    });
}

TEST(SystemFacts, Initrd) {
    // The variable beats the file, in both directions. If it is unset or can't be understood, as
    // with "?", the presence of the file decides.
    const struct {
        const char *variable;
        bool file, expected;
    } cases[] = {{"1", false, true},
                 {"0", true, false},
                 {nullptr, true, true},
                 {nullptr, false, false},
                 {"?", true, true}};
    for (const auto &[variable, file, expected] : cases)
        run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/etc"}}, [&] {
            variable ? setenv("CORVANE_IN_INITRD", variable, 1) : unsetenv("CORVANE_IN_INITRD");
            if (file)
                std::ofstream("/etc/initrd-release").flush();
            EXPECT_EQ(in_initrd(), expected) << (variable ? variable : "unset") << file;
            // Forcing comes after the real lookup, as it overrides the answer from then on. Each
            // row therefore gets an isolated run of its own.
            in_initrd_force(!expected);
            EXPECT_EQ(in_initrd(), !expected);
        });
}

TEST(SystemFacts, SessionIds) {
    for (const char *id : {"c12", "1", "Z"})
        EXPECT_TRUE(session_id_valid(id)) << id;
    // Only ASCII letters and digits are allowed, and at least one of them.
    for (const char *id : {"", "c1-2", "a b", "\xc3\xa4"})
        EXPECT_FALSE(session_id_valid(id)) << id;
    EXPECT_FALSE(session_id_valid(nullptr));
}

TEST(SystemFacts, MemoryValues) {
    // Values are multiplied by 1024. 18014398509481983 kB is the largest that fits, giving 2^64 -
    // 1024; one more would be exactly 2^64 and is -EOVERFLOW. The blank before the unit is
    // required, and nothing may follow the unit.
    const struct {
        const char *text;
        int result;
        uint64_t bytes;
    } cases[] = {{"  16 kB", 0, 16384},
                 {"0 \tkB", 0, 0},
                 {"18014398509481983 kB", 0, 18446744073709550592u},
                 {"18014398509481984 kB", -EOVERFLOW, 7},
                 {"18446744073709551615 kB", -EINVAL, 7},
                 {"16kB", -EINVAL, 7},
                 {"16 ", -EINVAL, 7},
                 {"16 kB ", -EINVAL, 7},
                 {"kB", -EINVAL, 7},
                 {"-16 kB", -EINVAL, 7}};
    for (const auto &[text, result, expected] : cases) {
        uint64_t bytes = 7;
        EXPECT_EQ(convert_meminfo_value_to_uint64_bytes(text, &bytes), result) << text;
        EXPECT_EQ(bytes, expected) << text;
    }
}

TEST(SystemFacts, Memory) {
    // Used memory is the total less what is available: 10240 - 4096 = 6144, with MemFree playing
    // no part. If the available memory is missing or exceeds the total, both outputs stay at 7.
    const struct {
        const char *text;
        int result;
        uint64_t total, used;
    } cases[] = {{"MemTotal:  10 kB\nMemFree: 1 kB\nMemAvailable: 4 kB\nrest\n", 0, 10240, 6144},
                 {"MemTotal:  10 kB\nMemAvailable: 11 kB\n", -EINVAL, 7, 7},
                 {"MemTotal:  10 kB\n", -EINVAL, 7, 7}};
    for (const auto &[text, result, expected_total, expected_used] : cases)
        with_proc({{"meminfo", text}}, [&] {
            uint64_t total = 7, used = 7;
            EXPECT_EQ(procfs_memory_get(&total, &used), result) << text;
            EXPECT_EQ(total, expected_total) << text;
            EXPECT_EQ(used, expected_used) << text;
        });
}

TEST(SystemFacts, ProcessorTime) {
    // Idle, I/O wait and stolen time don't count as usage, so the first row adds up 10 + 2 + 3 + 4
    // + 5 = 24. Seven fields are the least that is accepted, and the line of a single processor
    // can't replace the total.
    const struct {
        const char *text;
        int result;
        uint64_t ticks;
    } cases[] = {
        {"cpu  10 2 3 1000 1000 4 5 1000 9 1\ncpu0 1 2\n", 0, 24}, // guests are part of user and nice
        {"cpu 1 1 1 1 1 1 1\n", 0, 5},
        {"cpu 1 1 1 1 1 1\n", -EINVAL, 0},
        {"cpu0 1 1 1 1 1 1 1\n", -EINVAL, 0}};
    for (const auto &[text, result, ticks] : cases)
        with_proc({{"stat", text}}, [&] {
            uint64_t time = 0;
            EXPECT_EQ(procfs_cpu_get_usage(&time), result) << text;
            // Ticks become nanoseconds: at 100 ticks a second, 24 ticks are 240000000.
            EXPECT_EQ(time, ticks * 1000000000 / static_cast<uint64_t>(sysconf(_SC_CLK_TCK))) << text;
        });
}

TEST(SystemFacts, Tasks) {
    // Process ids stay below pid_max, so it must be at least the limit plus one: 32767 fits into
    // 32768, but 32768 needs 32769. It is raised where needed and not lowered for a small limit.
    // The thread limit is held between 20 and 4194303, and a limit of 0 is refused. An expected
    // text without a newline means that the file was left as it was.
    const struct {
        uint64_t limit;
        int result;
        const char *pid_max, *threads_max;
    } cases[] = {{5, 0, "32768", "20\n"},
                 {0, -EINVAL, "32768", "9999\n"},
                 {32767, 0, "32768", "32767\n"},
                 {32768, 0, "32769\n", "32768\n"},
                 {UINT64_MAX, 0, "4194304\n", "4194303\n"}};
    for (const auto &[limit, result, pid_max, threads_max] : cases)
        with_proc({{"sys/kernel/pid_max", "32768"},
                   {"sys/kernel/threads-max", "9999\n"},
                   {"loadavg", "0.1 0.2 0.3 4/567 8\n"}},
                  [&] {
                      uint64_t current;
                      EXPECT_EQ(procfs_tasks_get_current(&current), 0);
                      // The count is the number after the slash in "4/567", which covers all tasks
                      // and not just those running.
                      EXPECT_EQ(current, 567u);
                      EXPECT_EQ(procfs_tasks_set_limit(limit), result) << limit;
                      // These are plain files: a shorter text leaves the end of a longer one.
                      EXPECT_EQ(text_of_file("/proc/sys/kernel/pid_max").substr(0, strlen(pid_max)), pid_max);
                      EXPECT_EQ(text_of_file("/proc/sys/kernel/threads-max").substr(0, strlen(threads_max)),
                                threads_max);
                  });
}

TEST(SystemFacts, TaskLimitThatHoldsAlready) {
    with_proc({{"sys/kernel/pid_max", "32768"}, {"sys/kernel/threads-max", "9999\n"}}, [] {
        // The mode must change while the process still owns the file. Giving up root comes next,
        // since root could write despite the mode.
        ASSERT_EQ(chmod("/proc/sys/kernel/threads-max", 0444), 0);
        ASSERT_EQ(setresuid(65534, 65534, 65534), 0);
        // The write fails, but the file already holds 9999, so the call succeeds. Asking for 9998
        // brings the error to light.
        EXPECT_EQ(procfs_tasks_set_limit(9999), 0);
        EXPECT_EQ(procfs_tasks_set_limit(9998), -EACCES);
    });
}

TEST(SystemFacts, PressureSupport) {
    const std::map<std::string, std::string> all = {
        {"pressure/cpu", "x"}, {"pressure/io", "x"}, {"pressure/memory", "x"}};
    with_proc(all, [] {
        EXPECT_EQ(is_pressure_supported(), 1);
        std::filesystem::remove("/proc/pressure/io");
        EXPECT_EQ(is_pressure_supported(), 1); // remembered
    });
    // This needs a run of its own, because the answer above is remembered. One file out of three
    // is not enough.
    with_proc({{"pressure/cpu", "x"}}, [] { EXPECT_EQ(is_pressure_supported(), 0); });
}

TEST(SystemFacts, Pressure) {
    // The "full" line holds a field that the parser doesn't know, which it must skip.
    constexpr char full[] =
        "some avg10=1.50 avg60=0.25 avg300=0.00 total=42\nfull avg10=0.50 new=7 avg60=0.00 "
        "avg300=2.00 total=41\n";
    const struct {
        const char *text;
        PressureType type;
        int result;
        // Averages are fixed-point numbers with 11 fractional bits: 1.50 is 1.5 * 2048 = 3072,
        // written 3 << 10, and 2.00 is 2 << 11. The total is a plain number.
        uint64_t avg10, avg300, total;
    } cases[] = {
        {full, PRESSURE_TYPE_SOME, 0, 3 << 10, 0, 42},
        {full, PRESSURE_TYPE_FULL, 0, 1 << 10, 2 << 11, 41},
        {"some avg10=1 avg60=1 avg300=1 total=1\n", PRESSURE_TYPE_FULL, -ENODATA, 7, 7, 7},
        {"some avg10=1.00 avg60=1.00 avg300=1.00\n", PRESSURE_TYPE_SOME, -EINVAL, 7, 7, 7},
        {"some avg10=1.00 avg10=1.00 avg60=1.00 avg300=1.00 total=1\n", PRESSURE_TYPE_SOME, -EINVAL, 7, 7, 7},
        {"some avg10=x avg60=1.00 avg300=1.00 total=1\n", PRESSURE_TYPE_SOME, -EINVAL, 7, 7, 7}};
    const ScratchFolder folder;
    for (const auto &[text, type, result, avg10, avg300, total] : cases) {
        // A missing line is -ENODATA, while a missing, repeated or unreadable field is -EINVAL. In
        // these cases the checked fields keep their 7.
        ResourcePressure pressure = {7, 7, 7, 7};
        EXPECT_EQ(read_resource_pressure(folder.file("p", text).c_str(), type, &pressure), result) << text;
        EXPECT_EQ(pressure.avg10, avg10) << text;
        EXPECT_EQ(pressure.avg300, avg300) << text;
        EXPECT_EQ(pressure.total, total) << text;
    }
}

TEST(SystemFacts, Scopes) {
    EXPECT_STREQ(runtime_scope_cmdline_option_to_string(RUNTIME_SCOPE_GLOBAL), "--global");
    EXPECT_EQ(runtime_scope_from_string("user"), RUNTIME_SCOPE_USER);
    // The form with dashes is only produced for command lines and not accepted as a scope name.
    EXPECT_EQ(runtime_scope_from_string("--user"), _RUNTIME_SCOPE_INVALID);
}

} // namespace
