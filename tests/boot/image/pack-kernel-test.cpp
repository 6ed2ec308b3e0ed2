#include <gtest/gtest.h>

#include <cstdio>

#include "tests/support/scratch-folder.h"

namespace {

// What the program says when it refuses a file.
std::string refusal_of(const std::string &kernel) {
    const ScratchFolder folder;
    FILE *program =
        popen((PACK_KERNEL " " + kernel + " " + folder.path("payload") + " " + folder.path("facts") + " 2>&1")
                  .c_str(),
              "r");
    char text[512]{};
    const size_t length = fread(text, 1, sizeof text - 1, program);
    EXPECT_NE(pclose(program), 0) << kernel;
    EXPECT_EQ(folder.names(), "") << kernel;
    return {text, length};
}

TEST(PackKernel, RefusesWhatCannotStart) {
    const ScratchFolder folder;
    const std::string kernel = text_of_file(TEST_KERNEL);
    for (const auto &[name, content, words] :
         std::initializer_list<std::tuple<const char *, std::string, const char *>>{
             {"text", "no kernel at all, but as long as the header of one would have to be",
              "no ELF file for x86-64"},
             {"cut-off", kernel.substr(0, kernel.size() / 2), "cut off"},
             {"program", text_of_file("/proc/self/exe"), "segments must be aligned to 2 MiB"},
         })
        EXPECT_NE(refusal_of(folder.file(name, content)).find(words), std::string::npos) << name;
    EXPECT_NE(refusal_of(folder.path("missing")).find("No such file"), std::string::npos);

    const std::string stripped = folder.path("stripped");
    ASSERT_EQ(system(("objcopy --strip-all " TEST_KERNEL " " + stripped).c_str()), 0);
    EXPECT_NE(refusal_of(stripped).find("link it with --emit-relocs"), std::string::npos);
}

} // namespace
