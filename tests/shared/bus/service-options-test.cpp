/*
 * Runs the option parser of a service with several command lines and compares its result and
 * standard output, then checks how links for terminals are written. A result of 1 means that the
 * service should start, 0 that the question was answered, and a negative number that the arguments
 * were refused. The environment is set inside run_in_child, before the code under test reads it.
 */
#include "shared/bus/service-options.h"

#include "shared/bus/object-trees.h"
#include "shared/tools/hyperlinks.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"

#include "fundamental/memory-blocks.h"

#include <getopt.h>
#include <gtest/gtest.h>

namespace {

constexpr BusObjectImplementation clock_object = {.path = "/test/clock", .interface = "test.Clock"};
// The list ends with a null pointer.
constexpr const BusObjectImplementation *objects[] = {&clock_object, nullptr};

TEST(ServiceOptions, AnswerOrStart) {
    const struct {
        std::vector<const char *> arguments;
        int result;
        const char *printed; // a part of it
    } cases[] = {
        {{"timed"}, 1, ""},
        {{"timed", "--"}, 1, ""},
        {{"timed", "extra"}, -EINVAL, ""},
        {{"timed", "--wrong"}, -EINVAL, ""},
        {{"timed", "--version"}, 0, "+PAM"},
        {{"timed", "--bus-introspect=list"}, 0, "/test/clock\ttest.Clock\n"},
        {{"timed", "--bus-introspect=/none"}, -ENOENT, ""},
        {{"timed", "-h"},
         0,
         "timed [OPTIONS...]\n\nKeeps the time.\n\nThis program takes no positional "
         "arguments.\n\nOptions:\n"},
        {{"timed", "--help"}, 0, "See the corvane-timed.service(8) man page for details.\n"},
    };
    run_in_child([&] {
        setenv("CORVANE_COLORS", "0", true);
        setenv("CORVANE_URLIFY", "0", true);
        for (auto [arguments, result, printed] : cases) {
            SCOPED_TRACE(arguments.back());
            // Zero makes glibc's getopt start afresh; otherwise it would go on from where the
            // previous case stopped.
            optind = 0;
            // Counted before the null pointer is added, since argc doesn't include it.
            const int n = static_cast<int>(arguments.size());
            arguments.push_back(nullptr);
            // No case expects 7, so a result that was never assigned is noticed.
            int r = 7;
            testing::internal::CaptureStdout();
            (void) errors_of([&] {
                r = service_parse_argv("corvane-timed.service", "Keeps the time.", objects, n,
                                       const_cast<char **>(arguments.data()));
            });
            const std::string output = testing::internal::GetCapturedStdout();
            EXPECT_EQ(r, result);
            EXPECT_NE(output.find(printed), output.npos) << output;
            // An empty text is found in any output, so these cases need a check of their own.
            if (!*printed) {
                EXPECT_EQ(output, "");
            }
        }
    });
}

TEST(Hyperlinks, WhereTheTerminalHasThem) {
    // In the first link "\a" ends the address and the "a" after it is the text. Without links the
    // text stands alone, or the address if the text is empty.
    for (const auto &[enabled, url, text, link] :
         std::initializer_list<std::tuple<const char *, const char *, const char *, const char *>>{
             {"1", "man:a(8)", "a", "\033]8;;man:a(8)\aa\033]8;;\a"},
             {"0", "man:a(8)", "a", "a"},
             {"0", "man:a(8)", "", "man:a(8)"}})
        run_in_child([&] {
            setenv("CORVANE_URLIFY", enabled, true);
            OwnedString made;
            EXPECT_EQ(terminal_urlify(url, text, Out(made)), 0);
            EXPECT_STREQ(made.get(), link);
        });
}

} // namespace
