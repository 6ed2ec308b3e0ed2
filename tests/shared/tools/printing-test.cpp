/*
 * Compares the exact bytes written by several small output helpers: links to files, listings of
 * configuration files, a moving progress bar and printed identifiers. printed() captures standard
 * output and checks the return code on the way. Tests that set environment variables or the
 * working directory do so in a child process, so that nothing carries over into the next test.
 */
#include "shared/tools/config-listing.h"
#include "shared/tools/hyperlinks.h"
#include "shared/tools/identifier-printing.h"
#include "shared/tools/progress-animation.h"

#include "basic/log/log.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <sys/utsname.h>
#include <unistd.h>

namespace {

// A wrong return code fails the test, but the captured text is still returned for comparison.
std::string printed(const std::function<int()> &print, int result = 0) {
    testing::internal::CaptureStdout();
    EXPECT_EQ(print(), result);
    return testing::internal::GetCapturedStdout();
}

TEST(Hyperlinks, ToFilesNameTheHost) {
    struct utsname host;
    ASSERT_EQ(uname(&host), 0);
    run_in_child([&] {
        setenv("CORVANE_URLIFY", "1", true);
        ASSERT_EQ(chdir("/usr"), 0);
        OwnedString link;
        // A relative path is completed with the working directory, so "lib" in /usr links to
        // /usr/lib, while the text shown stays "lib" when none is given.
        EXPECT_EQ(terminal_urlify_path("lib", nullptr, Out(link)), 0);
        EXPECT_EQ(link.get(), std::string("\033]8;;file://") + host.nodename + "/usr/lib\alib\033]8;;\a");
        // Space, percent, hash, control and non-ASCII bytes become %XX, and slashes stay. A raw \a
        // would end the escape sequence early.
        EXPECT_EQ(terminal_urlify_path("/a b/50%\a#\xff", "x", Out(link)), 0);
        EXPECT_EQ(link.get(),
                  std::string("\033]8;;file://") + host.nodename + "/a%20b/50%25%07%23%FF\ax\033]8;;\a");
        EXPECT_EQ(terminal_urlify_path("", "x", Out(link)), -EINVAL);
    });
}

TEST(ConfigListing, ShowsDropInsOfAllPlaces) {
    ScratchFolder root;
    const std::string main = root.file("usr/lib/a/b.conf", "[One]\n# why\nx=1\n\n[Two]\n"),
                      dropin = root.file("etc/a/b.conf.d/10.conf", "[One]\ny=2\n [Three]\n;z\n[One]\nz=3\n");
    // It has the same name as the drop-in in etc, which takes precedence, so "hidden" must not
    // show up. The next file is left out because its name does not end in .conf.
    root.file("usr/lib/a/b.conf.d/10.conf", "hidden");
    root.file("run/a/b.conf.d/ignored", "ignored");
    const std::string preset = root.file("etc/corvane/system-preset/5.preset", "enable x\n");
    const auto show = [&](const char *name, CatFlags flags) {
        return printed([&] { return conf_files_cat(root.path().c_str(), name, flags); });
    };
    run_in_child([&] {
        setenv("CORVANE_COLORS", "0", true);
        EXPECT_EQ(show("a/b.conf", {}), "# " + main + "\n[One]\n# why\nx=1\n\n[Two]\n\n# " + dropin +
                                            "\n[One]\ny=2\n [Three]\n;z\n[One]\nz=3\n");
        // The short form drops comments, blank lines and sections without settings, such as [Two]
        // and [Three]. With [Three] gone, the second [One] of the drop-in continues the first, so
        // its header is not repeated and z=3 follows y=2.
        EXPECT_EQ(show("a/b.conf", CAT_TLDR | CAT_FORMAT_HAS_SECTIONS),
                  "# " + main + "\n[One]\nx=1\n\n# " + dropin + "\n[One]\ny=2\nz=3\n");
        EXPECT_EQ(show("corvane/system-preset/", {}), "# " + preset + "\nenable x\n");
        unlink(main.c_str());
        // Without CAT_FORMAT_HAS_SECTIONS headers count as ordinary lines, so [Three] and the
        // second [One] stay. A missing main file is only noted, and the listing goes on.
        EXPECT_EQ(show("a/b.conf", CAT_TLDR), "# Main configuration file a/b.conf not found\n# " + dropin +
                                                  "\n[One]\ny=2\n [Three]\n[One]\nz=3\n");
    });
    run_in_child([&] {
        setenv("CORVANE_COLORS", "16", true);
        setenv("CORVANE_URLIFY", "0", true);
        root.file("etc/c.d/1.conf", "[S]\n#c\nx\n");
        EXPECT_EQ(show("c.d", {}), "\033[0;1;34m# " + root.path("etc/c.d/1.conf") +
                                       "\033[0m\n\033[0;1;36m[S]\033[0m\n\033[0;1;90m#c\033[0m\nx\n");
    });
    EXPECT_EQ(cat_files(root.path("none").c_str(), nullptr, {}), -ENOENT);
}

TEST(ProgressAnimation, MovesThroughTheBar) {
    const bool colours = log_get_show_color();
    // Colour sequences would spoil the comparison. The setting belongs to the whole process, so it
    // is put back at the end.
    log_show_color(false);
    // The middle of the three stars is at column position - 1. Position 3 fills columns 1 to 3;
    // positions 0 and 7 have their middle just outside the six columns, so one star remains.
    for (const auto &[position, frame] :
         {std::pair{0u, "*     "}, {1u, "**    "}, {3u, " ***  "}, {6u, "    **"}, {7u, "     *"}}) {
        char buffer[6 + CYLON_OVERHEAD];
        draw_cylon(buffer, sizeof buffer, 6, position);
        EXPECT_STREQ(buffer, frame);
    }
    log_show_color(colours);
}

TEST(IdentifierPrinting, InEveryForm) {
    constexpr cv_id128_t id = CV_ID128("00112233445566778899aabbccddeeff");
    run_in_child([&] {
        setenv("CORVANE_COLORS", "0", true);
        const auto show = [&](Id128PrettyPrintMode mode) {
            return printed([&] { return id128_pretty_print(id, mode); });
        };
        EXPECT_EQ(show(ID128_PRINT_ID128), "00112233445566778899aabbccddeeff\n");
        EXPECT_EQ(show(ID128_PRINT_UUID), "00112233-4455-6677-8899-aabbccddeeff\n");
        EXPECT_EQ(show(ID128_PRINT_PRETTY),
                  "As string:\n00112233445566778899aabbccddeeff\n\n"
                  "As UUID:\n00112233-4455-6677-8899-aabbccddeeff\n\n"
                  "As corvane-id128(1) macro:\n"
                  "#define XYZ CV_ID128_MAKE(00,11,22,33,44,55,66,77,88,99,aa,bb,cc,dd,ee,ff)\n\n"
                  "As Python constant:\n>>> import uuid\n"
                  ">>> XYZ = uuid.UUID('00112233445566778899aabbccddeeff')\n");
        // A new identifier cannot be known beforehand, so only its length is checked: 32 digits, 4
        // dashes and the newline make 37.
        EXPECT_EQ(printed([] { return id128_print_new(ID128_PRINT_UUID); }).size(), 37u);
    });
}

} // namespace
