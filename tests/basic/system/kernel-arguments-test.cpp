/*
 * Checks how the kernel command line is split into words, searched for keys, handed to a callback
 * and filtered when it belongs to process 1. Cases that need a certain line call boot_with, which
 * sets the command line, the firmware's options and the initrd state together. The last two cases
 * remove the variable for the command line and let the code find its real sources, once below a
 * changed root and once in a made-up container. Lists of words are compared as one string with "|"
 * between them.
 */
#include "basic/system/kernel-arguments.h"
#include "basic/system/system-facts.h"
#include "basic/text/string-vector.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <limits.h>
#include <unistd.h>

namespace {

constexpr ProcCmdlineFlags NONE{};

// The settings outlast the call, so all three are set each time. The defaults clear firmware
// options and initrd state that an earlier test left behind.
void boot_with(const char *command_line, const char *firmware = "", bool initrd = false) {
    setenv("CORVANE_PROC_CMDLINE", command_line, 1);
    setenv("CORVANE_EFI_OPTIONS", firmware, 1);
    in_initrd_force(initrd);
}

// The joined text is a temporary that lives until the end of the return statement, long enough to
// be copied into the result.
std::string joined(const OwnedStrings &words) { return or_empty(strv_join(words.get(), "|").get()); }

TEST(KernelArguments, Words) {
    // Quotes group words and vanish, even next to unquoted text, while the backslash in "d\n"
    // stays a plain character. Blanks and the real newline separate words, and a quote left open
    // runs to the end. The unsplit line keeps everything as it was.
    boot_with("a=1  'b c=2' \"d\\n\"x\n'open end");
    OwnedStrings words;
    ASSERT_EQ(proc_cmdline_strv(Out(words)), 0);
    EXPECT_EQ(joined(words), "a=1|b c=2|d\\nx|open end");
    OwnedString line;
    ASSERT_EQ(proc_cmdline(Out(line)), 0);
    EXPECT_STREQ(line.get(), "a=1  'b c=2' \"d\\n\"x\n'open end");
}

TEST(KernelArguments, KeysAreComparedLoosely) {
    // Hyphen and underscore are equal in keys, but a blank is not equal to either. Both orders of
    // the shorter and the longer key are tried, so a mere prefix can't pass as a match.
    EXPECT_TRUE(proc_cmdline_key_streq("foo-bar_baz", "foo_bar-baz"));
    EXPECT_FALSE(proc_cmdline_key_streq("foo-bar", "foo-ba"));
    EXPECT_FALSE(proc_cmdline_key_streq("foo-ba", "foo-bar"));
    EXPECT_FALSE(proc_cmdline_key_streq("foo-bar", "foo bar"));
    // The result points at what follows the key, so a caller can see whether "=" comes next.
    EXPECT_STREQ(proc_cmdline_key_startswith("foo-bar=1", "foo_bar"), "=1");
    EXPECT_EQ(proc_cmdline_key_startswith("fo", "foo"), nullptr);
}

TEST(KernelArguments, OneKey) {
    constexpr ProcCmdlineFlags OPTIONAL = PROC_CMDLINE_VALUE_OPTIONAL, STRIP = PROC_CMDLINE_STRIP_RD_PREFIX,
                               STRICT = PROC_CMDLINE_RD_STRICT, NO_EFI = PROC_CMDLINE_IGNORE_EFI_OPTIONS;
    // The last assignment wins, and the command line beats the firmware's options. Keys with "rd."
    // count only in the initrd, even when asked for by their full name. With STRICT in the initrd
    // it is the other way round: a key without "rd." is ignored.
    const struct {
        const char *line, *firmware;
        bool initrd;
        ProcCmdlineFlags flags;
        const char *key;
        int found;
        const char *value;
        // With a null value pointer only the bare word counts, so "foo=1" gives 0 and "foo=1 foo"
        // would give 1. An optional value makes no sense without a place to put it, hence -EINVAL.
        int found_bare; // without asking for a value
    } cases[] = {
        {"foo_bar=1", "", false, NONE, "foo-bar", 1, "1", 0},
        {"foobar=1", "", false, NONE, "foo", 0, nullptr, 0},
        {"foo=1 foo=2 foo", "", false, NONE, "foo", 1, "2", 1},
        {"foo=1 foo", "", false, OPTIONAL, "foo", 1, "1", -EINVAL},
        {"foo", "", false, OPTIONAL, "foo", 1, nullptr, -EINVAL},
        {"foo", "", false, NONE, "foo", 0, nullptr, 1},
        {"foo=", "", false, NONE, "foo", 1, "", 0},
        {"rd.foo=1", "", false, STRIP, "foo", 0, nullptr, 0},
        {"rd.foo=1", "", false, NONE, "rd.foo", 0, nullptr, 0},
        {"rd.foo=1", "", true, NONE, "rd.foo", 1, "1", 0},
        {"rd.foo=1", "", true, STRIP, "foo", 1, "1", 0},
        {"foo=1", "", true, STRICT, "foo", 0, nullptr, 0},
        {"foo=1", "", false, STRICT, "foo", 1, "1", 0},
        {"foo=1", "foo=2", false, NONE, "foo", 1, "1", 0},
        {"x", "foo=2 foo", false, NONE, "foo", 1, "2", 1},
        {"x", "foo=2 foo", false, NO_EFI, "foo", 0, nullptr, 0},
        {"x", "", false, NONE, "", -EINVAL, "before", -EINVAL},
    };
    for (const auto &c : cases) {
        boot_with(c.line, c.firmware, c.initrd);
        // The marker text shows what happens to the output: a key that isn't found sets it to
        // null, whereas an invalid call leaves "before" in place.
        char *value = strdup("before");
        const OwnedString before(value);
        EXPECT_EQ(proc_cmdline_get_key(c.key, c.flags, &value), c.found) << c.line << " " << c.key;
        // If the call left the pointer alone, the string already belongs to "before", and a second
        // owner would free it twice.
        const OwnedString owned(value == before.get() ? nullptr : value);
        EXPECT_EQ(std::string(value ? value : "NULL"), c.value ? c.value : "NULL") << c.line << " " << c.key;
        EXPECT_EQ(proc_cmdline_get_key(c.key, c.flags, nullptr), c.found_bare) << c.line << " " << c.key;
    }
}

TEST(KernelArguments, Booleans) {
    // A bare word means true. The flag matters only for a key that is absent, so "no=off" stays
    // false despite it, and the result 0 still tells that nothing was found.
    boot_with("yes=1 no=off bare odd=maybe");
    const struct {
        const char *key;
        ProcCmdlineFlags flags;
        int result;
        bool value;
    } cases[] = {{"yes", NONE, 1, true},
                 {"no", PROC_CMDLINE_TRUE_WHEN_MISSING, 1, false},
                 {"bare", NONE, 1, true},
                 {"missing", NONE, 0, false},
                 {"missing", PROC_CMDLINE_TRUE_WHEN_MISSING, 0, true},
                 {"odd", NONE, -EINVAL, false}};
    for (const auto &[key, flags, result, expected] : cases) {
        bool value = false;
        EXPECT_EQ(proc_cmdline_get_bool(key, flags, &value), result) << key;
        EXPECT_EQ(value, expected) << key;
    }
}

TEST(KernelArguments, Parsed) {
    // Notes each key with its value in angle brackets, or alone if it has none. The state travels
    // through the void pointer, as a lambda without captures can become a plain function pointer.
    const auto collect = [](const char *key, const char *value, void *seen) {
        *static_cast<std::string *>(seen) +=
            std::string(key) + (value ? "<" + std::string(value) + ">" : "") + " ";
        // The 7 shows that a positive result neither stops the parsing nor reaches the caller. A
        // negative one does both.
        return streq(key, "stop") ? -ECANCELED : 7;
    };
    std::string seen;
    // The firmware's options come first, so a callback that keeps the latest value prefers the
    // command line. Words are split at the first "=", which leaves "1=2" as a value, and "rd.b"
    // arrives as "b".
    boot_with("a=1=2 rd.b quiet", "a=0", true);
    EXPECT_EQ(proc_cmdline_parse(collect, &seen, PROC_CMDLINE_STRIP_RD_PREFIX), 0);
    EXPECT_EQ(seen, "a<0> a<1=2> b quiet ");
    boot_with("a stop b", "a=0");
    seen.clear();
    EXPECT_EQ(proc_cmdline_parse(collect, &seen, PROC_CMDLINE_IGNORE_EFI_OPTIONS), -ECANCELED);
    EXPECT_EQ(seen, "a stop ");
}

TEST(KernelArguments, ManyKeys) {
    boot_with("x=2 y z=3", "x=1 w=0");
    OwnedString w, x, y, z;
    // The result counts assignments, not keys: x=1 and w=0 from the firmware plus x=2 and z=3 from
    // the line make 4. The bare y has no value, so it isn't counted and its output stays null.
    EXPECT_EQ(proc_cmdline_get_key_many(NONE, "x", Out(x), "y", Out(y), "z", Out(z), "w", Out(w)), 4);
    EXPECT_STREQ(w.get(), "0");
    EXPECT_STREQ(x.get(), "2");
    EXPECT_EQ(y.get(), nullptr);
    EXPECT_STREQ(z.get(), "3");
}

TEST(KernelArguments, OptionsOfProcess1) {
    // The program name and options go, other words stay. An option that requires an argument takes
    // the next word with it, unless the argument is attached: "-z 5" and "-Dz 5" swallow the 5,
    // but in "-zz c" the second z is the argument and c stays. "--log-color" and unknown options
    // leave the next word alone, and after "--" everything is kept.
    const std::pair<const char *, const char *> cases[] = {
        {"init --log-level debug splash -z 5 quiet", "splash|quiet"},
        {"init --log-level=debug a --log-color b --unit=x c --unit x d", "a|b|c|d"},
        {"init -z5 a -Dz 5 b -zz c -s d", "a|b|c|d"},
        {"init --unknown a --log-levels b - c", "a|b|c"},
        {"init a -- --unit -z b", "a|--unit|-z|b"},
        {"init --unit", ""},
        {"", ""},
    };
    for (const auto &[line, expected] : cases) {
        OwnedStrings arguments, kept;
        ASSERT_GE(strv_split(Out(arguments), line), 0);
        EXPECT_EQ(proc_cmdline_filter_pid1_args(arguments.get(), Out(kept)), 0);
        EXPECT_EQ(joined(kept), expected) << line;
    }
}

TEST(KernelArguments, TerminalSize) {
    boot_with("corvane.tty.columns.tty1=80 corvane.tty.rows.tty2=many");
    unsigned rows = 0, columns = 0;
    // The "/dev/" prefix is dropped before the lookup. A dimension that the line doesn't mention
    // is reported as UINT_MAX.
    EXPECT_EQ(proc_cmdline_tty_size("/dev/tty1", &rows, &columns), 0);
    EXPECT_EQ(rows, UINT_MAX);
    EXPECT_EQ(columns, 80u);
    EXPECT_EQ(proc_cmdline_tty_size("ttyS-0", &rows, nullptr), -EINVAL);
    // "many" is no number, and the failure leaves the 80 columns of the earlier call untouched.
    EXPECT_EQ(proc_cmdline_tty_size("tty2", &rows, &columns), -EINVAL);
    EXPECT_EQ(columns, 80u);
    // With no output wanted the call succeeds even for a name with a hyphen, while "ttyS-0" above
    // is refused.
    EXPECT_EQ(proc_cmdline_tty_size("any-thing", nullptr, nullptr), 0);
}

TEST(KernelArguments, OfTheKernel) {
    const ScratchFolder root; // where nothing looks like a container
    root.file("proc/cmdline", "quiet a='1 2'\n");
    // A process can't simply go back to its old root, so a child makes the change.
    run_in_child([&] {
        if (chroot(root.path().c_str()) < 0)
            GTEST_SKIP() << "no right to change the root";
        unsetenv("CORVANE_PROC_CMDLINE");
        OwnedString line, value;
        EXPECT_EQ(proc_cmdline(Out(line)), 0);
        // The raw line keeps the kernel's final newline. The split into words drops it, otherwise
        // "quiet" or the value of "a" could carry it along.
        EXPECT_STREQ(line.get(), "quiet a='1 2'\n");
        EXPECT_EQ(proc_cmdline_get_key("a", NONE, Out(value)), 1);
        EXPECT_STREQ(value.get(), "1 2");
        EXPECT_EQ(proc_cmdline_get_key("quiet", NONE, nullptr), 1);
    });
}

TEST(KernelArguments, InContainers) {
    run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWPID, .empty = {"/run"}}, [] {
        unsetenv("CORVANE_PROC_CMDLINE");
        std::filesystem::create_directories("/run/host");
        // This marker makes the code believe it runs in a container, where process arguments take
        // the place of the kernel's line. That is why the name of the test program turns up as the
        // first word.
        std::ofstream("/run/host/container-manager") << "lxc\n";
        OwnedStrings words;
        ASSERT_EQ(proc_cmdline_strv(Out(words)), 0); // of this very process
        EXPECT_NE(std::string(words[0]).find("test-basic-system"), std::string::npos);
        OwnedString line;
        ASSERT_EQ(proc_cmdline(Out(line)), 0);
        EXPECT_NE(std::string(line.get()).find("test-basic-system"), std::string::npos);
        // The callback would fail on its first call, so a result of 0 proves that it was never
        // called: the program name and its options are filtered out beforehand.
        const auto refuse = [](const char *, const char *, void *) { return -EIO; };
        EXPECT_EQ(proc_cmdline_parse(refuse, nullptr, PROC_CMDLINE_IGNORE_EFI_OPTIONS), 0); // only options
    });
}

} // namespace
