/*
 * Tests how a tool's command line is interpreted: which verb runs and with which arguments, and
 * how the values of common options are parsed. The verb test feeds argument lists to
 * dispatch_verb() with a table whose entries all lead to note(), which reports what it was given.
 * The option tests check three things together: the return value, the variable written, and any
 * text printed for "help" or "list". Global state such as optind and environment variables is set
 * by the tests themselves.
 */
#include "shared/tools/option-values.h"
#include "shared/tools/output-modes.h"
#include "shared/tools/verbs.h"

#include "basic/text/text-edit.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"

#include <getopt.h>
#include <unistd.h>

namespace {

// Writes its arguments to the string in userdata and returns 40 plus their number, so "status a b"
// gives 43. A list that does not end in a null pointer gives -1.
int note(int argc, char *argv[], void *userdata) {
    auto &seen = *static_cast<std::string *>(userdata);
    for (int i = 0; i < argc; i++)
        seen += std::string(argv[i]) + ";";
    return argv[argc] ? -1 : 40 + argc;
}

// The two numbers are the least and greatest argument counts, with the verb itself included:
// "start" takes one or two arguments of its own. The empty entry ends the table.
constexpr Verb verbs[] = {
    {"list-units", VERB_ANY, VERB_ANY, VERB_DEFAULT, note},
    {"list-jobs", 1, 1, {}, note},
    {"status", 2, VERB_ANY, {}, note},
    {"start", 2, 3, VERB_ONLINE_ONLY, note},
    {},
};

TEST(Verbs, AreRunOrSuggested) {
    // Without a verb the default one runs and is given its own name. "list-" lacks four letters of
    // "list-jobs" but five of "list-units", so the nearer one is suggested; "reconfigure" is close
    // to no verb and gets no suggestion.
    const struct {
        std::vector<const char *> arguments;
        int result;
        const char *seen, *message;
    } cases[] = {
        {{"tool", "list-jobs"}, 41, "list-jobs;", ""},
        {{"tool", "status", "a", "b"}, 43, "status;a;b;", ""},
        {{"tool"}, 41, "list-units;", ""},
        {{"tool", "start", "a"}, 0, "", "ignoring command 'start'"},
        {{"tool", "status"}, -EINVAL, "", "Too few arguments."},
        {{"tool", "list-jobs", "x"}, -EINVAL, "", "Too many arguments."},
        {{"tool", "list-"}, -EINVAL, "", "'list-', did you mean 'list-jobs'?"},
        {{"tool", "stauts"}, -EINVAL, "", "'stauts', did you mean 'status'?"},
        {{"tool", "reconfigure"}, -EINVAL, "", "Unknown command verb 'reconfigure'."},
    };
    // Affects just "start", the entry marked as online only: it is skipped, and that counts as
    // success.
    setenv("CORVANE_OFFLINE", "yes", true);
    // Each row is copied, because the terminating null pointer is appended to its arguments.
    for (auto [arguments, result, seen, message] : cases) {
        const int n = static_cast<int>(arguments.size());
        arguments.push_back(nullptr);
        std::string got;
        int r = 7;
        // getopt's global index tells where the verb is looked for, so it is put back behind the
        // program name each time.
        optind = 1;
        const std::string errors =
            errors_of([&] { r = dispatch_verb(n, const_cast<char **>(arguments.data()), verbs, &got); });
        EXPECT_EQ(r, result) << errors;
        EXPECT_EQ(got, seen);
        // An empty message is found in any text, so rows that expect none do not prove that the
        // log is empty.
        EXPECT_NE(errors.find(message), errors.npos) << errors;
    }
    optind = 1;
    char *none[] = {const_cast<char *>("tool"), nullptr};
    // Starting at the second entry leaves the table without a default, so a missing verb is an
    // error.
    EXPECT_EQ(dispatch_verb(1, none, verbs + 1, nullptr), -EINVAL);
    setenv("CORVANE_OFFLINE", "no", true);
    EXPECT_FALSE(running_in_chroot_or_offline());
    unsetenv("CORVANE_OFFLINE");
}

TEST(OptionValues, Json) {
    // A recognisable start value shows that neither "help" nor a misspelt mode touches the flags.
    JsonFormatFlags flags = JSON_FORMAT_SSE;
    testing::internal::CaptureStdout();
    EXPECT_EQ(parse_json_argument("help", &flags), 0);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "pretty\nshort\noff\n");
    EXPECT_EQ(parse_json_argument("Pretty", &flags), -EINVAL);
    EXPECT_EQ(flags, JSON_FORMAT_SSE);
    for (const auto &[text, wanted] : {std::pair{"pretty", 0x12u}, {"short", 0x1u}, {"off", 0x400u}}) {
        EXPECT_EQ(parse_json_argument(text, &flags), 1);
        EXPECT_EQ(+flags, wanted);
    }
    EXPECT_EQ(output_mode_to_json_format_flags(output_mode_from_string("json-seq")), JSON_FORMAT_SEQ);
    EXPECT_EQ(output_mode_to_json_format_flags(OUTPUT_CAT), JSON_FORMAT_NEWLINE);
}

TEST(OptionValues, BooleansAndSignals) {
    bool value = false;
    // An option given without a value means yes. The result is the parsed value itself, 1 or 0,
    // with negative numbers left for errors.
    EXPECT_EQ(parse_boolean_argument("--quiet", nullptr, &value), 1);
    EXPECT_TRUE(value);
    EXPECT_EQ(parse_boolean_argument("--quiet", "off", &value), 0);
    EXPECT_FALSE(value);
    EXPECT_EQ(parse_boolean_argument("--quiet", "perhaps", &value), -EINVAL);

    int signal = 0;
    EXPECT_EQ(parse_signal_argument("KILL", &signal), 1);
    EXPECT_EQ(signal, 9);
    EXPECT_EQ(parse_signal_argument("SIGNOT", &signal), -EINVAL);
    run_in_child([&] {
        // Colour sequences would break up the text compared below.
        setenv("CORVANE_COLORS", "0", true);
        testing::internal::CaptureStdout();
        EXPECT_EQ(parse_signal_argument("help", &signal), 0);
        EXPECT_EQ(parse_signal_argument("list", &signal), 0);
        const std::string output = testing::internal::GetCapturedStdout();
        EXPECT_EQ(output.find("0\nHUP\nINT\n"), 0u) << output;
        // Both calls print into one capture, so the table's heading directly follows the last name
        // of the plain list.
        EXPECT_NE(output.find("RTMIN+30\nSIGNAL NAME\n1      SIGHUP\n"), output.npos) << output;
        // With glibc SIGRTMIN is 34, so SIGRTMIN+30 is signal 64, the last one.
        EXPECT_TRUE(output.ends_with("\n64     SIGRTMIN+30\n")) << output;
    });
}

TEST(OptionValues, Paths) {
    const std::string here = OwnedString(get_current_dir_name()).get();
    // Relative paths are completed with the current directory, written HERE in the table, and all
    // are simplified. The flag turns a bare root into no path at all, and so does an empty or
    // missing text in any case.
    const std::tuple<const char *, bool, const char *> cases[] = {
        {"foo//bar/", false, "HERE/foo/bar"},
        {"/a/./b/", true, "/a/b"},
        {"/", false, "/"},
        {"//", true, nullptr},
        {"", false, nullptr},
        {nullptr, false, nullptr},
    };
    for (const auto &[text, suppress_root, wanted] : cases) {
        // Starting from a set path shows that the old value is replaced even when the new one is
        // null.
        OwnedString path = copy_text("old");
        EXPECT_EQ(parse_path_argument(text, suppress_root, InOut(path)), 0);
        std::string full = wanted ? wanted : "";
        if (full.starts_with("HERE"))
            full.replace(0, 4, here);
        EXPECT_EQ(path ? path.get() : "", full);
    }
}

} // namespace
