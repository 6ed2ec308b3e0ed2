#include "shared/machine/host-name.h"

#include "basic/io/streams.h"
#include "fundamental/memory-blocks.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/machine/locale-settings.h"
#include "shared/machine/system-clock.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

std::string kernel_name() {
    char name[65] = {};
    gethostname(name, sizeof name);
    return name;
}

TEST(HostName, ComesFromTheFirstSourceThatHasOne) {
    const struct {
        const char *what, *arguments, *file, *before;
        int result;
        const char *after, *hint; // NULL: no hint
        bool apply = true;
    } cases[] = {
        {"command line", "corvane.hostname=a corvane.hostname=foo.example.", "other\n", "old", 1,
         "foo.example.", nullptr},
        {"bad command line", "corvane.hostname=-foo", "other\n", "old", 1, "other", nullptr},
        {"file", "quiet", "# ours\n\n  My_Host.example. \n", "old", 1, "MyHost.example", nullptr},
        {"same", "quiet", "old", "old", 0, "old", nullptr},
        {"neither", "quiet", "# nothing\n", "localhost", 0, "localhost", "stale"},
        {"no name at all", "quiet", nullptr, "(none)", 1, "fallback", "fallback\n"},
        {"unusable file", "quiet", "...\n", "", 1, "fallback", "fallback\n"},
        {"only asked", "corvane.hostname=new", nullptr, "old", 1, "old", "stale", false},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        run_isolated({.namespaces = CLONE_NEWUTS | CLONE_NEWNS, .empty = {"/etc", "/run"}}, [&] {
            setenv("CORVANE_PROC_CMDLINE", c.arguments, true);
            setenv("CORVANE_DEFAULT_HOSTNAME", "fallback", true);
            ASSERT_EQ(sethostname(c.before, strlen(c.before)), 0);
            std::filesystem::create_directory("/run/corvane");
            std::ofstream("/run/corvane/default-hostname") << "stale";
            if (c.file)
                std::ofstream("/etc/hostname") << c.file;
            EXPECT_EQ(hostname_setup(c.apply), c.result);
            EXPECT_EQ(kernel_name(), c.after);
            EXPECT_EQ(std::filesystem::exists("/run/corvane/default-hostname"), c.hint != nullptr);
            if (c.hint) {
                EXPECT_EQ(text_of_file("/run/corvane/default-hostname"), c.hint);
            }
        });
    }
}

// Process 1 reads them before anybody could write to one.
TEST(FilesAtBoot, MayBePipesWithoutAWriter) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/etc"}}, [] {
        for (const char *file : {"/etc/hostname", "/etc/machine-id", "/etc/adjtime", "/etc/locale.conf"})
            ASSERT_EQ(mkfifo(file, 0644), 0);
        OwnedString name;
        EXPECT_EQ(read_etc_hostname(nullptr, Out(name)), -ENOENT);
        EXPECT_EQ(cv_id128_get_machine(nullptr), -ENOMEDIUM);
        EXPECT_EQ(clock_is_localtime(nullptr), 0);
        LocaleContext locale = {};
        EXPECT_EQ(locale_context_load(&locale, LOCALE_FROM_CONF), -EBADFD);
    });
}

TEST(HostName, IsShortenedUntilItFits) {
    const std::string longest(64, 'a');
    const struct {
        std::string name;
        int result;
        std::string shortened;
    } cases[] = {
        {"host.example", 0, "host.example"},
        {std::string(70, 'a') + ".example", 1, longest},
        {"host." + longest, 1, "host"},
        {"host.", 1, "host"},
        {"-host.example", -EDOM, ""},
        {std::string(63, 'a') + "-a.example", -EDOM, ""}, // the cut leaves a dash at the end
    };
    for (const auto &[name, result, shortened] : cases) {
        OwnedString text;
        EXPECT_EQ(shorten_overlong(name.c_str(), Out(text)), result) << name;
        EXPECT_EQ(text ? text.get() : "", shortened) << name;
    }
}

} // namespace
