/*
 * Tests the conditions that decide whether a unit may start, mostly as tables of type, parameter
 * and exact result: 1 for met, 0 for not met, negative for an error. The helper behind the tables
 * creates a new condition for each row, tests it and checks that the stored result agrees. Lists
 * of conditions get tests of their own for how single results add up to one verdict. Where a
 * result depends on the machine, the test either compares with what the system reports or builds
 * the files it needs in a child process, often with a mount namespace of its own.
 */
#include "basic/system/system-facts.h"
#include "basic/system/virtualization.h"
#include "shared/conditions/start-conditions.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <stdarg.h>
#include <sys/stat.h>
#include <sys/utsname.h>
#include <unistd.h>

namespace {

// Neither a trigger nor negated, so the result is that of the bare check. A new condition for each
// call means that no stored result carries over.
int test(ConditionType type, const std::string &parameter, strv environment = nullptr) {
    const OwnedCondition condition(condition_new(type, parameter.c_str(), false, false));
    const int r = condition_test(condition.get(), environment);
    EXPECT_EQ(condition->result, r > 0 ? CONDITION_SUCCEEDED : r == 0 ? CONDITION_FAILED : CONDITION_ERROR);
    return r;
}

struct Case {
    ConditionType type;
    std::string parameter;
    // The exact return value, error number included.
    int result;
};

// The text behind the check names the row that failed, as all rows share one line of code.
void expect(std::initializer_list<Case> cases, strv environment = nullptr) {
    for (const auto &[type, parameter, result] : cases)
        EXPECT_EQ(test(type, parameter, environment), result)
            << condition_type_to_string(type) << "=" << parameter;
}

TEST(Conditions, Names) {
    for (int i = 0; i < _CONDITION_TYPE_MAX; i++) {
        const ConditionType type = static_cast<ConditionType>(i);
        const std::string setting = condition_type_to_string(type), assertion = assert_type_to_string(type);
        // Cuts off "Condition" with 9 letters and "Assert" with 6, so that ConditionUser and
        // AssertUser both leave "User".
        EXPECT_EQ(setting.substr(9), assertion.substr(6));
        EXPECT_EQ(condition_type_from_string(setting.c_str()), type);
        EXPECT_EQ(assert_type_from_string(assertion.c_str()), type);
    }
    EXPECT_EQ(condition_type_to_string(_CONDITION_TYPE_MAX), nullptr);
    // Each lookup knows its own prefix only.
    EXPECT_EQ(condition_type_from_string("AssertUser"), -EINVAL);
}

// Lists are written as settings are: "|" for triggers, "!" for negation, and "?" for what can't be tested.
Condition *list_of(std::initializer_list<const char *> settings) {
    Condition *head = nullptr;
    for (const char *text : settings) {
        // The flag serves as an index and an offset: for "|!/none" trigger is 1, text[1] is the
        // "!", and the path starts at text + 2.
        const bool trigger = *text == '|', negate = text[trigger] == '!';
        const char *path = text + trigger + negate;
        // Appending keeps the order as written, which the expected results rely on. "?" is neither
        // yes nor no, so as the parameter of the first boot condition it gives an error.
        list_append<&Condition::links>(
            head, condition_new(*path == '?' ? CONDITION_FIRST_BOOT : CONDITION_PATH_EXISTS, path, trigger,
                                negate));
    }
    return head;
}

// A plain condition that fails or can't be tested ends the run, and later ones stay untested.
// Triggers are all tried, and if there are any, at least one has to succeed. An empty list passes.
// Negation doesn't turn an error into a success, as the row "!?" shows.
TEST(Conditions, Lists) {
    const struct {
        std::initializer_list<const char *> list;
        bool verdict;
        const char *results; // the first letter of each: untested, succeeded, failed, error
    } cases[] = {
        {{}, true, ""},
        {{"/", "!/none"}, true, "ss"},
        {{"/", "/none", "/"}, false, "sfu"},
        {{"?", "/"}, false, "eu"},
        {{"!?"}, false, "e"},
        {{"|/none", "|/", "|/none"}, true, "fsf"},
        {{"|/none", "|!/"}, false, "ff"},
        {{"|?", "/"}, false, "es"},
        {{"|?", "|/"}, true, "es"},
        {{"|/", "/none"}, false, "sf"},
    };
    for (const auto &[list, verdict, results] : cases) {
        Condition *head = list_of(list);
        EXPECT_EQ(condition_test_list(head, nullptr, nullptr, nullptr, nullptr), verdict) << results;
        std::string letters;
        for (const Condition *condition : each_in_list<&Condition::links>(head))
            letters += *condition_result_to_string(condition->result);
        EXPECT_EQ(letters, results);
        // The invalid type stands for all types, so the whole list is freed and no head is left.
        EXPECT_EQ(condition_free_list_type(head, _CONDITION_TYPE_INVALID), nullptr);
    }
}

int note_message(void *userdata, int level, int error, const char *, int, const char *, const char *format,
                 ...) {
    va_list arguments;
    va_start(arguments, format);
    char line[200];
    // The format may use %m, which prints the text for errno. Either sign of the error is
    // accepted.
    errno = error < 0 ? -error : error;
    vsnprintf(line, sizeof(line), format, arguments);
    va_end(arguments);
    *static_cast<std::string *>(userdata) += std::to_string(level) + " " + line + "\n";
    return 0;
}

TEST(Conditions, MessagesAndDump) {
    // /none doesn't exist, so the negated trigger succeeds and carries the list past the one that
    // can't be tested.
    Condition *head = list_of({"|!/none", "|?", "/"});
    std::string messages;
    // The names come from the function passed in, so the messages speak of assertions while the
    // dump below speaks of conditions.
    EXPECT_TRUE(condition_test_list(head, nullptr, assert_type_to_string, note_message, &messages));
    EXPECT_EQ(messages,
              "7 AssertPathExists=|!/none succeeded.\n"
              "4 Couldn't determine result for AssertFirstBoot=|?, assuming failed: Invalid argument\n"
              "7 AssertPathExists=/ succeeded.\n");
    // Drops only the entry of this type and returns the head of what is left, which the dump then
    // shows.
    head = condition_free_list_type(head, CONDITION_FIRST_BOOT);

    char *text = nullptr;
    size_t size = 0;
    FILE *stream = open_memstream(&text, &size);
    condition_dump_list(head, stream, "-", condition_type_to_string);
    // Prints this one condition and not its followers; a null prefix is left out, but the tab
    // stays.
    condition_dump(head, stream, nullptr, condition_type_to_string);
    // Text and size are sure to be up to date only after a flush or close. The buffer then belongs
    // to the test.
    fclose(stream);
    EXPECT_STREQ(text, "-\tConditionPathExists: |!/none succeeded\n-\tConditionPathExists: / succeeded\n"
                       "\tConditionPathExists: |!/none succeeded\n");
    free(text);
    condition_free_list_type(head, _CONDITION_TYPE_INVALID);
}

TEST(Conditions, Files) {
    const ScratchFolder folder;
    const std::string plain = folder.file("full/plain", "text"), empty = folder.file("empty-file"),
                      program = folder.file("program", "#!"), nothing = folder.folder("nothing"),
                      only_hidden = folder.folder("hidden"), link = folder.link("link", folder.path("full"));
    // A folder with nothing but hidden files counts as empty.
    folder.file("hidden/.dot");
    // The execute bits alone make the program pass; that its content can't be run doesn't matter.
    ASSERT_EQ(chmod(program.c_str(), 0711), 0);
    // A missing path gives 0 and no error. A link is followed when the question is whether it is a
    // folder, and it fails as a file with content because its target isn't a regular file. Folders
    // have execute bits too, but don't count as executable files.
    expect({
        {CONDITION_PATH_EXISTS, plain, 1},
        {CONDITION_PATH_EXISTS, plain + "x", 0},
        {CONDITION_PATH_EXISTS_GLOB, folder.path("f*/pl?in"), 1},
        {CONDITION_PATH_EXISTS_GLOB, folder.path("g*"), 0},
        {CONDITION_PATH_IS_DIRECTORY, link, 1},
        {CONDITION_PATH_IS_DIRECTORY, plain, 0},
        {CONDITION_PATH_IS_SYMBOLIC_LINK, link, 1},
        {CONDITION_PATH_IS_SYMBOLIC_LINK, nothing, 0},
        {CONDITION_PATH_IS_MOUNT_POINT, "/proc", 1},
        {CONDITION_PATH_IS_MOUNT_POINT, nothing, 0},
        {CONDITION_PATH_IS_READ_WRITE, nothing, 1},
        {CONDITION_PATH_IS_READ_WRITE, folder.path("missing"), 0},
        {CONDITION_PATH_IS_ENCRYPTED, "/proc", 0},
        {CONDITION_PATH_IS_ENCRYPTED, folder.path("missing"), 0},
        {CONDITION_DIRECTORY_NOT_EMPTY, folder.path("full"), 1},
        {CONDITION_DIRECTORY_NOT_EMPTY, nothing, 0},
        {CONDITION_DIRECTORY_NOT_EMPTY, only_hidden, 0},
        {CONDITION_DIRECTORY_NOT_EMPTY, plain, 0},
        {CONDITION_FILE_NOT_EMPTY, plain, 1},
        {CONDITION_FILE_NOT_EMPTY, empty, 0},
        {CONDITION_FILE_NOT_EMPTY, link, 0},
        {CONDITION_FILE_IS_EXECUTABLE, program, 1},
        {CONDITION_FILE_IS_EXECUTABLE, plain, 0},
        {CONDITION_FILE_IS_EXECUTABLE, nothing, 0},
    });
}

TEST(Conditions, KernelVersion) {
    struct utsname kernel;
    ASSERT_EQ(uname(&kernel), 0);
    const std::string release = kernel.release;
    // All words have to hold, and a blank behind the operator is allowed. A word without an
    // operator is a pattern: for a release 6.18.33 the first two characters give "6.*", which
    // matches, while "=6.1" from the first three is a different version. An operator with nothing
    // behind it or an open quote is an error.
    expect({
        {CONDITION_KERNEL_VERSION, "", 1},
        {CONDITION_KERNEL_VERSION, ">= 1.0", 1},
        {CONDITION_KERNEL_VERSION, ">=1.0 <999", 1},
        {CONDITION_KERNEL_VERSION, ">=1.0 <2.0", 0},
        {CONDITION_KERNEL_VERSION, "<1.0 nonsense", 0},
        {CONDITION_KERNEL_VERSION, release.substr(0, 2) + "*", 1},
        {CONDITION_KERNEL_VERSION, "$=" + release.substr(0, 2) + "*", 1},
        {CONDITION_KERNEL_VERSION, "!$=" + release.substr(0, 2) + "*", 0},
        {CONDITION_KERNEL_VERSION, "=" + release, 1},
        {CONDITION_KERNEL_VERSION, "=" + release.substr(0, 3), 0},
        {CONDITION_KERNEL_VERSION, "==" + release, 1},
        {CONDITION_KERNEL_VERSION, ">=1.0 <", -EINVAL},
        {CONDITION_KERNEL_VERSION, "<", -EINVAL},
        {CONDITION_KERNEL_VERSION, "'open", -EINVAL},
    });
}

TEST(Conditions, ReleaseOfTheSystem) {
    const ScratchFolder folder;
    const std::string file = folder.file("release", "ID=harrowfield\nVERSION_ID=3.1\nNAME='Two Words'\n");
    // The variable is set in a child, so the other tests still see the real release file.
    run_in_child([&] {
        setenv("CORVANE_OS_RELEASE", file.c_str(), 1);
        // Quotes keep a key and a value with blanks together in one word. No blank may follow the
        // operator, unlike in the kernel version. A missing key isn't an error, and 3.1 passes for
        // >=3 by the order of versions.
        expect({
            {CONDITION_OS_RELEASE, "", 1},
            {CONDITION_OS_RELEASE, "ID=harrowfield VERSION_ID>=3", 1},
            {CONDITION_OS_RELEASE, "ID=harrowfield VERSION_ID<3", 0},
            {CONDITION_OS_RELEASE, "ID$=h*d \"NAME=Two Words\"", 1},
            {CONDITION_OS_RELEASE, "MISSING!=x", 1},
            {CONDITION_OS_RELEASE, "MISSING$=x*", 0}, // compared like an empty value
            {CONDITION_OS_RELEASE, "MISSING!$=x*", 1},
            {CONDITION_OS_RELEASE, "ID", -EINVAL},
            {CONDITION_OS_RELEASE, "ID=", -EINVAL},
            {CONDITION_OS_RELEASE, "'ID= x'", -EINVAL},
            {CONDITION_OS_RELEASE, "9ID=x", -EINVAL},
            {CONDITION_OS_RELEASE, "=x", -EINVAL},
            {CONDITION_OS_RELEASE, "ID!x", -EINVAL},
        });
    });
}

TEST(Conditions, FirmwareFields) {
    // /sys/class is replaced by an empty folder in a mount namespace of its own, so that the
    // fields can be written there and the real ones don't show.
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/sys/class"}}, [] {
        // Each call returns 0 or -1, so the sum is 0 only if both worked.
        ASSERT_EQ(mkdir("/sys/class/dmi", 0755) + mkdir("/sys/class/dmi/id", 0755), 0);
        FILE *field = fopen("/sys/class/dmi/id/board_vendor", "w");
        // The blank and the line break at the end must not count, as the comparison with "Quill &
        // Co" below shows.
        fputs("Quill & Co \n", field);
        fclose(field);
        // A field that doesn't exist gives 0, and so does a word that isn't known. A name that
        // leads out through a path is an error, as are a value of two words without quotes and
        // anything behind the closing bracket.
        expect({
            {CONDITION_FIRMWARE, "smbios-field(board_vendor $= Q*)", 1},
            {CONDITION_FIRMWARE, "smbios-field(board_vendor = \"Quill & Co\")", 1},
            {CONDITION_FIRMWARE, "smbios-field(board_vendor != \"Quill & Co\")", 0},
            {CONDITION_FIRMWARE, "smbios-field(board_name = x)", 0},
            {CONDITION_FIRMWARE, "smbios-field(../id/board_vendor $= Q*)", -EINVAL},
            {CONDITION_FIRMWARE, "smbios-field(board_vendor = a b)", -EINVAL},
            {CONDITION_FIRMWARE, "smbios-field(board_vendor)", -EINVAL},
            {CONDITION_FIRMWARE, "smbios-field(board_vendor=)", -EINVAL},
            {CONDITION_FIRMWARE, "smbios-field(board_vendor=x) ", -EINVAL},
            {CONDITION_FIRMWARE, "smbios-field(board_vendor=x", -EINVAL},
            {CONDITION_FIRMWARE, "bios", 0},
        });
    });
}

TEST(Conditions, DeviceTree) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/proc", "/sys/firmware"}}, [] {
        // Without the folders each question is answered with no, not with an error.
        expect({{CONDITION_FIRMWARE, "device-tree", 0},
                {CONDITION_FIRMWARE, "device-tree-compatible(corp,board)", 0},
                {CONDITION_FIRMWARE, "uefi", 0}});
        ASSERT_EQ(mkdir("/proc/device-tree", 0755) + mkdir("/sys/firmware/devicetree", 0755), 0);
        const int fd = open("/proc/device-tree/compatible", O_WRONLY | O_CREAT | O_CLOEXEC, 0644);
        static constexpr char names[] = "corp,board\0corp,chip";
        // 10 characters, a zero byte and 9 more make 20; the zero byte at the end of the array is
        // held back on purpose.
        ASSERT_EQ(write(fd, names, sizeof(names) - 1), 20);
        expect({{CONDITION_FIRMWARE, "device-tree", 1},
                {CONDITION_FIRMWARE, "device-tree-compatible(corp,board)", 0}}); // the last name has no end
        // Adds the missing zero byte behind the 20 bytes, as the descriptor is still open at that
        // place.
        ASSERT_EQ(write(fd, "", 1), 1);
        close(fd);
        // Now both names are found. They have to match as a whole: "corp" is only the beginning of
        // one, and a blank behind the bracket spoils the match.
        expect({{CONDITION_FIRMWARE, "device-tree-compatible(corp,board)", 1},
                {CONDITION_FIRMWARE, "device-tree-compatible(corp,chip)", 1},
                {CONDITION_FIRMWARE, "device-tree-compatible(corp,chip) ", 0},
                {CONDITION_FIRMWARE, "device-tree-compatible(corp)", 0}});
    });
}

TEST(Conditions, Pressure) {
    const Isolation without_files = {.namespaces = CLONE_NEWNS, .empty = {"/proc"}};
    // Without pressure files the condition holds, and the parameter isn't even read: the same
    // empty one is an error further down.
    run_isolated(without_files, [] { expect({{CONDITION_MEMORY_PRESSURE, "", 1}}); });
    run_isolated(without_files, [] {
        ASSERT_EQ(mkdir("/proc/pressure", 0755), 0);
        const struct {
            // The "some" line is far above all limits used below, so reading it in place of "full"
            // would turn the expected successes into failures.
            const char *path, *text;
        } files[] = {{"/proc/pressure/memory", "some avg10=90.00 avg60=90.00 avg300=90.00 total=1\n"
                                               "full avg10=1.00 avg60=10.00 avg300=20.01 total=1\n"},
                     {"/proc/pressure/cpu", "some avg10=1.00 avg60=5.00 avg300=9.00 total=1\n"},
                     {"/proc/pressure/io", "nonsense\n"}};
        for (const auto &[path, text] : files) {
            FILE *file = fopen(path, "w");
            fputs(text, file);
            fclose(file);
        }
        // The limit itself still passes: 20.01 against 20.01% gives 1, against 20% gives 0.
        // Without a time the average over five minutes counts. "9.99%/1min" fails because avg60 is
        // 10.00, and only the spans found in the file are accepted, so 2min is an error.
        expect({
            {CONDITION_MEMORY_PRESSURE, "20%", 0},
            {CONDITION_MEMORY_PRESSURE, "20.01%", 1},
            {CONDITION_MEMORY_PRESSURE, " 2% / 10sec", 1},
            {CONDITION_MEMORY_PRESSURE, "9.99%/1min", 0},
            {CONDITION_MEMORY_PRESSURE, "21%/5min", 1},
            {CONDITION_MEMORY_PRESSURE, "21%/2min", -EINVAL},
            {CONDITION_MEMORY_PRESSURE, "21%/", -EINVAL},
            {CONDITION_MEMORY_PRESSURE, "", -EINVAL},
            {CONDITION_MEMORY_PRESSURE, " :20%", -EINVAL},
            {CONDITION_MEMORY_PRESSURE, "much", -EINVAL},
            {CONDITION_CPU_PRESSURE, "8%", 0}, // without a "full" line the "some" line counts
            {CONDITION_CPU_PRESSURE, "9%", 1},
        });
        // Which error comes back is left open; it only has to be one. Once the file is gone the
        // condition holds again.
        EXPECT_LT(test(CONDITION_IO_PRESSURE, "50%"), 0);
        unlink("/proc/pressure/io");
        expect({{CONDITION_IO_PRESSURE, "50%", 1}});
    });
}

TEST(Conditions, NeedsUpdate) {
    const ScratchFolder folder;
    const std::string updated = folder.path(".updated");
    struct stat usr;
    // The slash at the end makes this look at the folder itself even if /usr is a link.
    ASSERT_EQ(lstat("/usr/", &usr), 0);
    // There is no .updated yet, so an update is needed. A path that isn't absolute gives the same
    // answer.
    expect({{CONDITION_NEEDS_UPDATE, folder.path(), 1}, {CONDITION_NEEDS_UPDATE, "etc", 1}});

    const struct {
        long seconds, nanoseconds; // on top of the time of /usr; -1: none at all
        int result;
    } cases[] = {{-1, 0, 1}, {1, 0, 0}, {0, 0, 0}};
    for (const auto &[seconds, nanoseconds, result] : cases) {
        folder.file(".updated");
        // The first time is that of the last access, the second that of the last change, which is
        // the one that counts. With -1 the file is a second older than /usr and an update is
        // needed; with the same time or a later one it isn't. The times have to be set after the
        // file is written, as writing changes them.
        const struct timespec times[2] = {usr.st_mtim, {usr.st_mtim.tv_sec + seconds, usr.st_mtim.tv_nsec}};
        ASSERT_EQ(utimensat(AT_FDCWD, updated.c_str(), times, 0), 0);
        expect({{CONDITION_NEEDS_UPDATE, folder.path(), result}});
    }
    // The rest needs a fraction that can get lost. Without one the shortened time would equal that
    // of /usr.
    if (usr.st_mtim.tv_nsec == 0)
        GTEST_SKIP() << "/usr has a time of whole seconds";
    // A file system that drops fractions of seconds: what the file says counts.
    const unsigned long time = static_cast<unsigned long>(usr.st_mtim.tv_sec) * 1000000000 +
                               static_cast<unsigned long>(usr.st_mtim.tv_nsec);
    const struct {
        std::string text;
        int result;
    } contents[] = {{"TIMESTAMP_NSEC=" + std::to_string(time), 0},
                    {"TIMESTAMP_NSEC=" + std::to_string(time - 1), 1},
                    {"TIMESTAMP_NSEC=soon", 1},
                    {"", 1}};
    for (const auto &[text, result] : contents) {
        folder.file(".updated", text);
        // The same second without its fraction, so by its own time the file looks older than /usr.
        const struct timespec times[2] = {usr.st_mtim, {usr.st_mtim.tv_sec, 0}};
        ASSERT_EQ(utimensat(AT_FDCWD, updated.c_str(), times, 0), 0);
        EXPECT_EQ(test(CONDITION_NEEDS_UPDATE, folder.path()), result) << text;
    }
    // The last file above called for an update, so the 0 comes from the initrd alone. The setting
    // is undone afterwards because it holds for the whole process.
    in_initrd_force(true);
    expect({{CONDITION_NEEDS_UPDATE, folder.path(), 0}});
    in_initrd_force(false);
}

TEST(Conditions, Machine) {
    const std::string memory = std::to_string(physical_memory());
    cpu_set_t one;
    CPU_ZERO(&one);
    // The CPU this runs on is one that the process may use, so pinning the child to it works.
    CPU_SET(sched_getcpu(), &one);
    // EMPTY has no "=" at all and still counts as present. FOOBAR is there to show that a name
    // isn't matched by its beginning.
    const OwnedStrings environment = strv_new("FOO=bar", "EMPTY", "FOOBAR=1");
    run_in_child([&] {
        // With a single CPU allowed the results for the number of CPUs are known: 1, whatever the
        // machine has.
        ASSERT_EQ(sched_setaffinity(0, sizeof(one), &one), 0);
        // A bare number means "at least", for memory as for CPUs. Unknown names mostly give 0, but
        // an unknown capability is an error and an unknown controller passes. The rows for the
        // architecture and SSE2 expect an x86-64 machine. A host pattern that is broken, such as
        // "[", simply doesn't match.
        expect(
            {
                {CONDITION_ARCHITECTURE, "native", 1},
                {CONDITION_ARCHITECTURE, "x86-64", 1},
                {CONDITION_ARCHITECTURE, "arm64", 0},
                {CONDITION_ARCHITECTURE, "abacus", 0},
                {CONDITION_MEMORY, "4K", 1},
                {CONDITION_MEMORY, memory, 1},
                {CONDITION_MEMORY, ">" + memory, 0},
                {CONDITION_MEMORY, "=" + memory, 1},
                {CONDITION_MEMORY, "<1T much", -EINVAL},
                {CONDITION_CPUS, "1", 1},
                {CONDITION_CPUS, "2", 0},
                {CONDITION_CPUS, "<3", 1},
                {CONDITION_CPUS, "!=1", 0},
                {CONDITION_CPUS, "all", -EINVAL},
                {CONDITION_CPU_FEATURE, "SSE2", 1},
                {CONDITION_CPU_FEATURE, "abacus", 0},
                {CONDITION_ENVIRONMENT, "FOO", 1},
                {CONDITION_ENVIRONMENT, "EMPTY", 1},
                {CONDITION_ENVIRONMENT, "FOO=bar", 1},
                {CONDITION_ENVIRONMENT, "FOO=ba", 0},
                {CONDITION_ENVIRONMENT, "FO", 0},
                {CONDITION_CAPABILITY, "cap_nonsense", -EINVAL},
                {CONDITION_SECURITY, "nonsense", 0},
                {CONDITION_SECURITY, "uefi-secureboot", 0},
                {CONDITION_SECURITY, "tpm2", 0},
                {CONDITION_CONTROL_GROUP_CONTROLLER, "nonsense", 1},
                {CONDITION_HOST, "[", 0},
                {CONDITION_HOST, "*", 1},
                {CONDITION_HOST, "00000000000000000000000000000001", 0},
            },
            environment.get());
        // FOO was found only in the list handed over above; without a list it isn't there.
        EXPECT_EQ(test(CONDITION_ENVIRONMENT, "FOO"), 0);
        // Either version may be in use, so the test only asks that exactly one of the two answers
        // is yes.
        const int unified = test(CONDITION_CONTROL_GROUP_CONTROLLER, "v2");
        EXPECT_EQ(test(CONDITION_CONTROL_GROUP_CONTROLLER, "v1"), !unified);
    });
}

TEST(Conditions, Virtualization) {
    // Expectations follow from what is detected here, so the test fits real machines, virtual ones
    // and containers.
    const Virtualization kind = detect_virtualization();
    ASSERT_GE(kind, 0);
    // A kind also matches by its own name, except that the name for none of them doesn't match on
    // a real machine.
    expect({
        {CONDITION_VIRTUALIZATION, "yes", kind != VIRTUALIZATION_NONE},
        {CONDITION_VIRTUALIZATION, "no", kind == VIRTUALIZATION_NONE},
        {CONDITION_VIRTUALIZATION, "vm", virtualization_is_vm(kind)},
        {CONDITION_VIRTUALIZATION, "container", virtualization_is_container(kind)},
        {CONDITION_VIRTUALIZATION, virtualization_to_string(kind), kind != VIRTUALIZATION_NONE},
        {CONDITION_VIRTUALIZATION, "abacus", 0},
    });
}

TEST(Conditions, Credentials) {
    const ScratchFolder folder;
    folder.file("plain/one");
    folder.file("encrypted/two");
    run_in_child([&] {
        // Only the encrypted folder is known at first, so "two" is found and "one" isn't.
        unsetenv("CREDENTIALS_DIRECTORY");
        setenv("ENCRYPTED_CREDENTIALS_DIRECTORY", folder.path("encrypted").c_str(), 1);
        expect({{CONDITION_CREDENTIAL, "one", 0}, {CONDITION_CREDENTIAL, "two", 1}});
        setenv("CREDENTIALS_DIRECTORY", folder.path("plain").c_str(), 1);
        // Both folders are searched. A name with a path in it finds nothing, even though that path
        // leads to a real file.
        expect({{CONDITION_CREDENTIAL, "one", 1},
                {CONDITION_CREDENTIAL, "two", 1},
                {CONDITION_CREDENTIAL, "three", 0},
                {CONDITION_CREDENTIAL, "../plain/one", 0}});
        // The folder has to be given as an absolute path.
        setenv("CREDENTIALS_DIRECTORY", "plain", 1);
        expect({{CONDITION_CREDENTIAL, "one", -EINVAL}});
    });
}

TEST(Conditions, FirstBoot) {
    // Each value needs a process of its own, as the answer is kept from the first question on.
    for (const bool first : {false, true})
        run_in_child([first] {
            setenv("CORVANE_FIRST_BOOT", first ? "1" : "0", 1);
            expect({{CONDITION_FIRST_BOOT, "yes", first}, {CONDITION_FIRST_BOOT, "no", !first}});
            setenv("CORVANE_FIRST_BOOT", first ? "0" : "1", 1); // the first answer holds
            // "yes" still follows the first value although the variable now says the opposite.
            expect({{CONDITION_FIRST_BOOT, "yes", first}, {CONDITION_FIRST_BOOT, "maybe", -EINVAL}});
        });
}

TEST(Conditions, WhoRunsIt) {
    // A name that no database knows gives 0, not an error.
    expect({{CONDITION_USER, std::to_string(getuid()), 1},
            {CONDITION_USER, "54321", 0},
            {CONDITION_USER, "no-such-user", 0},
            {CONDITION_GROUP, std::to_string(getgid()), 1},
            {CONDITION_GROUP, "54321", 0},
            {CONDITION_GROUP, "no-such-group", 0}});
    // What follows switches to another user, which takes root.
    if (getuid() != 0)
        GTEST_SKIP() << "not root";
    expect({{CONDITION_USER, "root", 1}, {CONDITION_USER, "@system", 1}, {CONDITION_USER, "nobody", 0}});
    // All three user IDs are given up, so there is no way back; only the child pays for it.
    run_in_child([] {
        ASSERT_EQ(setresuid(1, 1, 1), 0);
        // User 1 is found by its name daemon, and neither the former user nor another system user
        // matches.
        expect({{CONDITION_USER, "daemon", 1}, {CONDITION_USER, "root", 0}, {CONDITION_USER, "bin", 0}});
    });
    // Process 1 asks no user database.
    run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWPID}, [] {
        // In the new process namespace this is process 1. It is user 1 again, but the name daemon
        // is no longer looked up, so only the number matches. The group was not changed and is
        // still 0, and the name root works without a database.
        ASSERT_EQ(setresuid(1, 1, 1), 0);
        expect({{CONDITION_USER, "daemon", 0}, {CONDITION_USER, "1", 1}, {CONDITION_GROUP, "root", 1}});
        expect({{CONDITION_GROUP, "daemon", 0}});
    });
}

} // namespace
