/*
 * Compiles small programs, lets them crash and checks the text and JSON that parse_elf_object()
 * gives for the programs and for their core dumps. Each test works in a fresh folder under /tmp,
 * where build() has to come before crash(), which runs what was built. inspect() gathers the
 * parser's result and both outputs, so that they can be checked together. Where the rights for
 * namespaces or core files in the working folder are missing, the tests skip.
 */
#include "shared/core-dumps/stack-traces.h"

#include "basic/io/descriptor.h"
#include "fundamental/memory-blocks.h"
#include "shared/json/json-write.h"

#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using testing::AllOf;
using testing::HasSubstr;

namespace {

struct Inspected {
    int result;
    std::string text, json;
};

Inspected inspect(const std::string &path, const char *name) {
    const OwnedFd fd(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    OwnedString text, json;
    OwnedJson metadata;
    Inspected i = {parse_elf_object(fd.get(), name, false, Out(text), Out(metadata)), {}, {}};
    // The parser may leave both outputs unset, for instance on an error. They become empty
    // strings, as a std::string must not be made from a null pointer.
    if (metadata)
        json_variant_format(metadata.get(), {}, Out(json));
    i.text = text ? text.get() : "";
    i.json = json ? json.get() : "";
    return i;
}

class ProgramFiles : public testing::Test {
protected:
    char folder[32] = "/tmp/programs-XXXXXX";
    std::string path(const char *name) const { return folder + std::string("/") + name; }
    // mkdtemp() replaces the X's within folder itself, so path() gives useful names only after
    // this.
    void SetUp() override { ASSERT_TRUE(mkdtemp(folder)); }
    void TearDown() override { std::filesystem::remove_all(folder); }
    // The core dump of a program that was built before; "" when there is none.
    std::string crash(const char *program, const char *argument = nullptr) const {
        // Each way of crashing gets its own folder, so the search below can't pick up the other
        // one's core dump.
        const std::string place = path(argument ? "hanging" : "plain");
        std::filesystem::create_directory(place);
        if (const pid_t child = fork(); child > 0)
            waitpid(child, nullptr, 0);
        else {
            // The limit for core dumps is often 0, which would suppress them. If it can't be
            // raised, no file appears and the result is "".
            const rlimit unlimited = {RLIM_INFINITY, RLIM_INFINITY};
            setrlimit(RLIMIT_CORE, &unlimited);
            (void) !chdir(place.c_str());
            // A null argument ends the list early, so the program sees a count of 1 instead of 2,
            // and its main() chooses the way to crash by that count.
            execl(path(program).c_str(), program, argument, nullptr);
            _exit(1);
        }
        // The kernel may add the process id to the file's name, so whatever lies in the folder is
        // taken.
        for (const auto &entry : std::filesystem::directory_iterator(place))
            return entry.path();
        return "";
    }
    // Compiles a program that carries the note of its package.
    bool build(const char *name, const char *options, const char *note) {
        // The assembler works out the length of the note as the distance between labels 1 and 2,
        // so a note of any length fits. The stream is a temporary and closes at the end of the
        // statement, before the compiler reads the file.
        std::ofstream(path("note.S"))
            << ".section .note.package,\"a\",@note\n.long 4,2f-1f,0xcafe1a7e\n.asciz \"FDO\"\n"
               "1:.ascii \""
            << note
            << "\"\n2:.balign 4\n"
               ".section .note.GNU-stack,\"\",@progbits\n";
        // Without an argument the program aborts inside deep(). With one it starts a thread and
        // waits for its byte through the pipe, so the thread is surely in waits() when main()
        // calls the null pointer.
        std::ofstream(path("main.c"))
            << "#include <pthread.h>\n#include <stdlib.h>\n#include <unistd.h>\n"
               "__attribute__((noinline)) void deep(void) { abort(); }\n"
               "void *waits(void *ready) { write(*(int *) ready, \"\", 1); for (;;) pause(); }\n"
               "void (*volatile nowhere)(void);\n"
               "int main(int n, char **arguments) {\n"
               "    int ends[2]; char byte; pthread_t thread;\n"
               "    if (n == 1) deep();\n"
               "    pipe(ends); pthread_create(&thread, NULL, waits, &ends[1]); read(ends[0], &byte, 1);\n"
               "    nowhere();\n"
               "}\n";
        // Without optimisation the functions keep the frames that the stack traces are searched
        // for.
        return system(("cc -g -O0 -w -pthread " + std::string(options) + " -o " + path(name) + " " +
                       path("main.c") + " " + path("note.S"))
                          .c_str()) == 0;
    }
};

// The quotes keep their backslashes because the text lands inside a quoted .ascii string, where
// the assembler removes them.
constexpr char NOTE[] =
    R"({\"type\":\"deb\",\"name\":\"mine\",\"version\":\"1\",\"architecture\":\"amd64\"})";

} // namespace

TEST_F(ProgramFiles, NameTheirPackagesAndBuilds) {
    // A fixed build id, unlike one computed from the contents, can be compared letter by letter.
    ASSERT_TRUE(build("program", "-Wl,--build-id=0x00112233445566778899aabbccddeeff00112233", NOTE));
    const Inspected program = inspect(path("program"), "mine-program");
    if (program.result == -EPERM)
        GTEST_SKIP() << "no right to make the namespaces in which programs are read";
    EXPECT_EQ(program.result, 0);
    EXPECT_EQ(program.text,
              "Module mine-program from deb mine-1.amd64\nELF object binary architecture: AMD x86-64\n");
    EXPECT_EQ(
        program.json,
        R"({"elfType":"executable","elfArchitecture":"AMD x86-64","mine-program":{"type":"deb","name":"mine",)"
        R"("version":"1","architecture":"amd64","buildId":"00112233445566778899aabbccddeeff00112233"}})");

    // The note {} is valid JSON but names no package, so the module's line ends without a "from".
    ASSERT_TRUE(build("library.so", "-shared -fPIC -Wl,--build-id=none", "{}"));
    EXPECT_THAT(inspect(path("library.so"), nullptr).text,
                HasSubstr("Module (unnamed) without build-id.\nModule (unnamed)\n"));
    // This note is no complete JSON, which fails the whole inspection.
    ASSERT_TRUE(build("broken", "", "{"));
    EXPECT_EQ(inspect(path("broken"), nullptr).result, -EINVAL);
    std::ofstream(path("text")) << "no program";
    EXPECT_EQ(inspect(path("text"), nullptr).result, -EINVAL);
}

TEST_F(ProgramFiles, ShowWhereACrashedProgramWas) {
    std::ifstream pattern("/proc/sys/kernel/core_pattern");
    std::string name;
    // With any other pattern the kernel sends the dump to a program or another place, while
    // crash() looks only in the working folder.
    if (!(pattern >> name) || name != "core")
        GTEST_SKIP() << "core dumps don't land in files here";
    ASSERT_TRUE(build("program", "-Wl,--build-id", NOTE));
    const std::string core = crash("program"), hanging = crash("program", "with a thread");
    if (core.empty() || hanging.empty())
        GTEST_SKIP() << "no core dump was written";
    const Inspected dump = inspect(core, path("program").c_str());
    if (dump.result == -EPERM)
        GTEST_SKIP() << "no right to make the namespaces in which programs are read";
    EXPECT_EQ(dump.result, 0);
    EXPECT_THAT(dump.text, AllOf(HasSubstr("from deb mine-1.amd64\n"), HasSubstr("Stack trace of thread "),
                                 HasSubstr(" deep ("), HasSubstr(" main (")));
    EXPECT_THAT(dump.json, AllOf(HasSubstr(R"("elfType":"coredump")"), HasSubstr(R"("name":"mine")")));
    // After the call of a function that is nowhere only the other threads can be followed.
    EXPECT_THAT(inspect(hanging, path("program").c_str()).text,
                AllOf(HasSubstr("#0  0x0000000000000000 "), HasSubstr(" waits (")));
    // Cut anywhere, it gives an error or less, never a crash of ours.
    for (const size_t size : {100, 5000, 20000, 100000}) {
        std::filesystem::resize_file(core, size);
        // Every other result passes, be it 0 or a different error.
        EXPECT_NE(inspect(core, nullptr).result, -EPROTO) << size;
    }
}
