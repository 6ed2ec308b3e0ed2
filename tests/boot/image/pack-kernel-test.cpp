/*
 * Runs the packing program as a process of its own and judges it by its exit status, its messages
 * and the files it leaves behind. One test hands it unusable kernels through refusal_of(), which
 * expects a failure without any output files. The other builds a tiny kernel with the assembler
 * and the linker, packs it and looks for the expected ranges in the facts. Scratch folders hold
 * the inputs and outputs.
 */
#include <gtest/gtest.h>

#include <cstdio>

#include "tests/support/scratch-folder.h"

namespace {

// What the program says when it refuses a file.
std::string refusal_of(const std::string &kernel) {
    // A folder apart from the kernel's, so that anything listed in it at the end was left by the
    // refused run.
    const ScratchFolder folder;
    FILE *program = popen(
        ("'" PACK_KERNEL "' " + kernel + " " + folder.path("payload") + " " + folder.path("facts") + " 2>&1")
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
    // "cut-off" keeps a valid ELF header but lacks the second half of the file. "program" is this
    // test itself, a complete ELF file for the same processor that isn't linked like a kernel.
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
    // Stripping also drops the relocations that the linker had kept for the packer.
    ASSERT_EQ(system(("objcopy --strip-all '" TEST_KERNEL "' " + stripped).c_str()), 0);
    EXPECT_NE(refusal_of(stripped).find("link it with --emit-relocs"), std::string::npos);
}

// Whole pages of code are protected. A page that also holds data isn't, and must not become a range without
// end.
TEST(PackKernel, ProtectsNothingThatIsWrittenTo) {
    const ScratchFolder folder;
    // .shared is code between the written sections .data and .more, all within the first page.
    folder.file("kernel.S", ".data\n .quad start\n"
                            ".section .shared, \"ax\"\n start: ret\n"
                            ".section .more, \"aw\"\n .quad 2\n"
                            ".text\n ret\n");
    // Load addresses are 0xffffffff80000000 below the virtual ones, so .data lies at 0x1000000.
    // The ALIGN gives .text a page of its own, 0x1000 further on.
    folder.file("kernel.lds", "PHDRS { all PT_LOAD FLAGS(7); } SECTIONS { . = 0xffffffff81000000;\n"
                              ".data : AT(ADDR(.data) - 0xffffffff80000000) { *(.data) } :all\n"
                              ".shared : { *(.shared) } .more : { *(.more) }\n"
                              ". = ALIGN(4096); .text : { *(.text) } }");
    // The page size of 0x200000 aligns the segment to 2 MiB and --emit-relocs keeps the
    // relocations; the packer refuses kernels without them.
    ASSERT_EQ(
        system(("cd " + folder.path() +
                " && as -o kernel.o kernel.S && ld -z max-page-size=0x200000 --no-warn-rwx-segments "
                "--emit-relocs -T kernel.lds -o kernel kernel.o && '" PACK_KERNEL "' kernel payload facts")
                   .c_str()),
        0);
    const std::string facts = text_of_file(folder.path("facts"));
    EXPECT_NE(facts.find("{{0x1000, 0x1000}, {0x1000, 0x0}}"), std::string::npos) << facts;
}

} // namespace
