/*
 * Checks the base class of the command line programs: how it finds its own path and run folder,
 * handles common options, queues comments and reports progress. A small subclass makes the
 * protected or abstract parts usable and counts calls for help instead of printing. The fixture
 * builds a folder tree per test and restores PATH, which one test changes. The last test runs each
 * case in a fresh, empty /tmp, because the links for folders with blanks live at a fixed place
 * there.
 */
#include "profiler/application.h"
#include "tests/support/isolated-case.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include <unistd.h>

namespace {

namespace fs = std::filesystem;

class Program : public Application {
public:
    explicit Program(const std::string &name, char *home = nullptr) : Program(std::vector{name}, home) {}
    // The argument array is a temporary that lives only during the base constructor's call, and
    // the words end with this constructor. A pointer into either would dangle afterwards.
    Program(std::vector<std::string> words, char *home)
        : Application(1, std::vector{words[0].data()}.data(), home) {}
    void usage() override { usages++; }

    // Builds an argument list as main would get it: program name first, closing null pointer not
    // counted. The result of check_args is the index of the first argument that is no option.
    int check(std::vector<std::string> words) {
        std::vector<char *> arguments{const_cast<char *>("program")};
        for (std::string &word : words)
            arguments.push_back(word.data());
        arguments.push_back(nullptr);
        return check_args(static_cast<int>(arguments.size()) - 1, arguments.data());
    }

    int usages = 0;
};

class ApplicationTest : public testing::Test {
protected:
    void SetUp() override {
        // Made canonical because the tests compare with resolved paths; the process id keeps
        // parallel runs apart.
        folder_ = fs::canonical(testing::TempDir()) / ("application-" + std::to_string(getpid()));
        for (const char *name : {"first", "second", "home/bin", "plain"})
            fs::create_directories(folder_ / name);
        // An empty file without execute permission, which is enough for the search through PATH to
        // find it.
        std::ofstream(folder_ / "second/kelvar-tool");
    }
    void TearDown() override {
        fs::remove_all(folder_);
        setenv("PATH", search_path_.c_str(), 1);
    }

    const std::string search_path_ = getenv("PATH");
    fs::path folder_;
};

TEST_F(ApplicationTest, KnowsWhereItLives) {
    const fs::path itself = fs::read_symlink("/proc/self/exe"), tool = folder_ / "second/kelvar-tool";
    // A name with a slash is taken as a path and cleaned of "..". A bare name that PATH does not
    // lead to, or an empty one, falls back to the running binary.
    const struct {
        std::string started_as;
        fs::path path;
    } cases[]{
        {tool, tool}, {folder_ / "first/../second/kelvar-tool", tool}, {"kelvar-tool", itself}, {"", itself}};
    for (const auto &[started_as, path] : cases) {
        Program program(started_as);
        EXPECT_EQ(program.get_path(), path) << started_as;
        EXPECT_EQ(program.get_name(), path.filename());
        EXPECT_EQ(fs::canonical(program.get_run_dir()), path.parent_path()); // a link where that has blanks
    }

    Program program("program");
    // The empty entries and the first folder hold no such file, so the search has to go on to the
    // last entry.
    setenv("PATH", (":" + (folder_ / "first").string() + "::" + (folder_ / "second").string()).c_str(), 1);
    program.set_name("kelvar-tool");
    EXPECT_EQ(program.get_path(), tool);
    program.set_name("kelvar-nowhere");
    EXPECT_STREQ(program.get_path(), "kelvar-nowhere");
    EXPECT_EQ(program.get_cur_dir(), fs::current_path());

    testing::internal::CaptureStderr();
    // With no argument the folder comes from the program's path. That is a bare name by now, so a
    // message is printed and the current folder used.
    program.set_run_dir(nullptr);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "Can't find location of kelvar-nowhere\n");
    EXPECT_EQ(program.get_run_dir(), fs::current_path());
    // A given folder with a "bin" inside means that one; "plain" has none and is taken itself.
    program.set_run_dir((folder_ / "home").string().data());
    EXPECT_EQ(program.get_run_dir(), folder_ / "home/bin");
    program.set_run_dir((folder_ / "plain").string().data());
    EXPECT_EQ(program.get_run_dir(), folder_ / "plain");
}

TEST_F(ApplicationTest, HandlesTheCommonOptions) {
    Program program((folder_ / "second/kelvar-tool").string());
    EXPECT_EQ(program.check({"file", "other"}), 1);
    // Each unknown option calls for help once, hence two usages, and parsing goes on up to "file"
    // at index 3.
    EXPECT_EQ(program.check({"-x", "-y", "file"}), 3);
    EXPECT_EQ(program.usages, 2);
    // Everything after "--" is an operand, so "-V" at index 2 does not print the version.
    EXPECT_EQ(program.check({"--", "-V"}), 2);
    // The version goes to standard output, but the exit check reads only standard error, so the
    // one is redirected to the other first.
    EXPECT_EXIT((dup2(2, 1), program.check({"-V"})), testing::ExitedWithCode(0), "^kelvar-tool 2.41\n");
}

TEST_F(ApplicationTest, KeepsCommentsAndReportsProgress) {
    Program program("program");
    EXPECT_EQ(theApplication, &program);
    EXPECT_EQ(program.fetch_comments(), nullptr);
    program.queue_comment(new Emsg("first"));
    program.queue_comment(new Emsg("second"));
    EXPECT_STREQ(program.fetch_comments()->get_msg(), "first");
    EXPECT_STREQ(program.fetch_comments()->next->get_msg(), "second");
    program.delete_comments();
    EXPECT_EQ(program.fetch_comments(), nullptr);

    // Without a progress function the call does nothing and gives 0; with one, its return value is
    // passed on.
    EXPECT_EQ(program.set_progress(50, "half"), 0);
    Application::progress_func = [](int percent, const char *text) { return percent + text[0]; };
    EXPECT_EQ(program.set_progress(50, "half"), 50 + 'h');
    // The function pointer is static, so it would stay set for the tests that follow.
    Application::progress_func = nullptr;
}

// The link is used only when the folder that holds it belongs to nobody else.
TEST(ApplicationLinks, ReplaceAFolderWithABlank) {
    // Each command prepares /tmp before the program starts. With "true" nothing is there and the
    // links folder has to be created. A folder others can write to, a symbolic link even to a
    // private folder, a foreign owner and a plain file all prevent the link.
    const struct {
        const char *prepare;
        bool linked;
    } cases[]{{"true", true},
              {"mkdir -m 700 /tmp/.kelvarLinks", true},
              {"mkdir -m 777 /tmp/.kelvarLinks", false},
              {"mkdir -m 700 /tmp/other && ln -s other /tmp/.kelvarLinks", false},
              {"mkdir -m 700 /tmp/.kelvarLinks && chown 1:1 /tmp/.kelvarLinks", false},
              {"touch /tmp/.kelvarLinks", false}};
    for (const auto &each : cases)
        run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/tmp"}}, [&] {
            const auto &[prepare, linked] = each;
            ASSERT_EQ(system(prepare), 0);
            const fs::path folder = "/tmp/with a blank";
            fs::create_directory(folder);
            std::ofstream(folder / "tool");
            Program program((folder / "tool").string());
            // With or without the link, the run folder must lead to the same real place; only the
            // name differs.
            EXPECT_EQ(fs::canonical(program.get_run_dir()), folder);
            EXPECT_EQ(fs::path(program.get_run_dir()).parent_path() == "/tmp/.kelvarLinks", linked)
                << prepare;
            EXPECT_EQ(program.get_real_run_dir() != nullptr, linked) << prepare;
        });
}

} // namespace
