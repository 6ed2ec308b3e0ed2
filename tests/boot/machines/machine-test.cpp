// Starts the finished image in emulated machines and compares what the kernel in it finds.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "tests/boot/machines/emulated-machine.h"

namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::Pair;

constexpr Firmware BIOS = Firmware::Bios, UEFI = Firmware::Uefi;

// A row lists just the reports that it is about; the others may have any value. The name becomes
// part of the test's name, so it must be unique and hold only letters, digits and underscores.
struct Boot {
    const char *name;
    MachineSetup machine;
    std::map<std::string, std::string> reports;
};
// GoogleTest finds this by the type of its argument. Without it a failure would print the bytes of
// the whole row.
void PrintTo(const Boot &boot, std::ostream *stream) { *stream << boot.name; }

// Must stand before the table: both are initialised in the order of their definition, and the rows
// read IMAGE.
const std::string IMAGE = built_image("bootimage");

// Fields that a row leaves out keep the defaults of MachineSetup, so {.memory = "512"} still means
// BIOS, processor "max" and "bootimage". Of two contrary words on a command line the later one
// counts, as mem_encrypt=off mem_encrypt=on shows. In BiosAbove4GiB, 4G$16M reserves 0x1000000 to
// 0x101000000 and mem= ends the memory at 0x102000000, which leaves 16 MiB at 0x101000000. The
// number before an initial RAM disk's text is its size: "one " and "two\n" make 8 bytes.
// text_of_file reads its files while the table is built, whichever tests run.
const Boot boots[] = {
    // On a BIOS boot loader's way the image moves and unpacks the kernel over its own old place.
    {"BiosWithoutRandomisation",
     {.command_line = "nokaslr root=/dev/sda", .initrd_text = "small disk\n"},
     {{"firmware", "BIOS"},
      {"levels", "5"},
      {"physical", "0x1000000"},
      {"virtual", "0x1000000"},
      {"random", "no"},
      {"memory", "256"},
      {"acpi", "yes"},
      {"initrd", "11 small disk"},
      {"command line", "nokaslr root=/dev/sda"}}},
    {"BiosAtRandom", {.memory = "512"}, {{"random", "yes"}, {"memory", "512"}}},
    {"BiosFourLevels", {.processor = "qemu64"}, {{"levels", "4"}}},
    {"BiosFourLevelsWanted", {.command_line = "no5lvl"}, {{"levels", "4"}}},
    {"BiosMemoryEncryption", {.command_line = "mem_encrypt=off mem_encrypt=on"}, {{"encryption", "yes"}}},
    {"BiosTextMode",
     {.command_line = "vga=0x0f01", .further_arguments = {"-device", "VGA"}},
     {{"screen", "80x50"}}},
    {"BiosGraphicsMode",
     {.command_line = "vga=0x0318", .further_arguments = {"-device", "VGA"}},
     {{"screen", "1024x768x24"}}},

    // The only free place lies where 32 bits don't reach.
    {"BiosAbove4GiB",
     {.memory = "5000", .command_line = "memmap=4G$16M mem=0x102000000", .further_arguments = {"-smp", "2"}},
     {{"physical", "0x101000000"}, {"memory", "5000"}}},
    {"BiosMemoryInTwoNodes",
     {.further_arguments = {"-object", "memory-backend-ram,id=a,size=64M", "-object",
                            "memory-backend-ram,id=b,size=192M", "-numa", "node,memdev=a", "-numa",
                            "node,memdev=b"}},
     {{"random", "yes"}}},

    // A payload that can't be compressed leaves the least room between what is read and what is written.
    {"BiosLargeKernel", {.image = "large-bootimage", .command_line = "nokaslr"}, {{"physical", "0x1000000"}}},
    {"BiosLargeKernelAtRandom", {.image = "large-bootimage"}, {{"random", "yes"}}},

    // The kernel acts as a boot loader that enters the image in every mode, loaded at an odd address.
    {"LongModeFourToFive",
     {.command_line = "no5lvl nokaslr chain=64 next=nokaslr", .further_arguments = {"-initrd", IMAGE}},
     {{"chain", "64"},
      {"levels", "5"},
      {"physical", "0x5000000"},
      {"acpi", "yes"},
      {"command line", "nokaslr"}}},
    {"LongModeFiveToFour",
     {.command_line = "nokaslr chain=64 next=no5lvl", .further_arguments = {"-initrd", IMAGE}},
     {{"chain", "64"}, {"levels", "4"}, {"random", "yes"}, {"command line", "no5lvl"}}},
    {"ProtectedModeAfterFiveLevels",
     {.command_line = "nokaslr chain=32 next=no5lvl", .further_arguments = {"-initrd", IMAGE}},
     {{"chain", "32"}, {"levels", "4"}}},
    {"ProtectedModeToFiveLevels",
     {.command_line = "no5lvl nokaslr chain=32 next=nokaslr", .further_arguments = {"-initrd", IMAGE}},
     {{"chain", "32"}, {"levels", "5"}, {"physical", "0x5000000"}}},

    {"UefiWithoutRandomisation",
     {.firmware = UEFI, .command_line = "nokaslr quiet", .initrd_text = "small disk\n"},
     {{"firmware", "EFI"},
      {"levels", "5"},
      {"virtual", "0x1000000"},
      {"random", "no"},
      {"initrd", "11 small disk"},
      {"command line", "nokaslr quiet initrd=initrd"}}},
    {"UefiFourLevels", {.firmware = UEFI, .processor = "qemu64"}, {{"levels", "4"}, {"random", "yes"}}},
    {"UefiWithEverything",
     {.firmware = UEFI,
      .memory = "5000",
      .command_line = "efi=disable_early_pci_dma video=efifb:1024x768",
      .further_arguments = {"-device", "VGA", "-device", "virtio-rng-pci", "-device", "e1000"}},
     {{"screen", "1024x768x32"},
      {"setup data", "3 3 "}, // option ROMs of the display and the network card
      {"secure boot", "2"},
      {"seed", "32"},
      {"memory map", "published"},
      {"measured", "nothing"}}},
    // The firmware's shell starts the image and puts its name first.
    {"UefiFilesInTheOptions",
     {.firmware = UEFI,
      .image = "",
      .volume = {{"startup.nsh", "fs0:\r\nimage.efi initrd=\\first initrd=/folder/second\r\n"},
                 {"image.efi", text_of_file(IMAGE)},
                 {"first", "one "},
                 {"folder/second", "two\n"}}},
     {{"initrd", "8 one two"}, {"command line", "image.efi initrd=\\first initrd=/folder/second"}}},
    {"UefiHandover",
     {.firmware = UEFI,
      .image = "",
      .volume = {{"EFI/BOOT/BOOTX64.EFI", text_of_file(HANDOVER_LOADER)},
                 {"bootimage", text_of_file(IMAGE)},
                 {"options", "nokaslr handed over"},
                 {"initrd", "small disk\n"}}},
     {{"levels", "5"},
      {"random", "no"},
      {"initrd", "11 small disk"},
      {"command line", "nokaslr handed over"}}},
    {"UefiLargeKernel", {.firmware = UEFI, .image = "large-bootimage"}, {{"firmware", "EFI"}}},
};

class BootTest : public testing::TestWithParam<Boot> {};

// Each row gets a machine of its own that runs to its end. In the rows with "chain" a second
// kernel replaces the reports of the first, so their values describe the kernel that was entered
// last: LongModeFourToFive starts with no5lvl and still expects 5 levels.
TEST_P(BootTest, TheKernelFinds) {
    const Boot &boot = GetParam();
    // A computer that lacks what the emulation needs skips the row instead of failing it.
    if (const std::string missing = missing_for(boot.machine.firmware); !missing.empty())
        GTEST_SKIP() << missing;
    EmulatedMachine machine(boot.machine);
    // Ends the test at any other status, -1 for the time-out included, because the reports could
    // then be incomplete. The output tells how far the machine came.
    ASSERT_EQ(machine.wait_for_end(), KERNEL_IS_CONTENT) << machine.output();

    const auto reports = machine.reports();
    // Holds for every row, so the table doesn't repeat it.
    EXPECT_THAT(reports, Contains(Pair("data", "whole"))) << machine.output();
    for (const auto &[name, value] : boot.reports)
        EXPECT_THAT(reports, Contains(Pair(name, value))) << machine.output();
}

// Takes the row's name in place of a running number, so that one machine can be picked with a
// filter.
INSTANTIATE_TEST_SUITE_P(Machines, BootTest, testing::ValuesIn(boots),
                         [](const auto &info) { return info.param.name; });

TEST(Measurement, ReachesTheSecurityChip) {
    std::string missing = missing_for(UEFI);
    // The chip's emulator is needed in addition to what UEFI machines need. When both are missing,
    // this message replaces the other.
    if (access("/usr/bin/swtpm", X_OK) != 0)
        missing = "/usr/bin/swtpm is not installed";
    if (!missing.empty())
        GTEST_SKIP() << missing;
    // The emulated chip runs beside the machine and ends with it.
    const ScratchFolder folder;
    // The folder is declared before the machine and so removed after it: the socket and the chip's
    // state have to last as long as the machine uses them.
    const std::string socket = folder.path("socket");
    // With --daemon the command returns while the chip goes on in the background. It must have
    // succeeded before the machine starts, since the emulator connects to the socket then.
    ASSERT_EQ(system(("/usr/bin/swtpm socket --tpm2 --daemon --terminate --tpmstate dir=" + folder.path() +
                      " --ctrl type=unixio,path=" + socket)
                         .c_str()),
              0);
    EmulatedMachine machine(
        {.firmware = UEFI,
         .command_line = "root=/dev/sda",
         .initrd_text = "small disk\n",
         .further_arguments = {"-chardev", "socket,id=chip,path=" + socket, "-tpmdev",
                               "emulator,id=tpm,chardev=chip", "-device", "tpm-crb,tpmdev=tpm"}});
    ASSERT_EQ(machine.wait_for_end(), KERNEL_IS_CONTENT) << machine.output();
    // Both the command line and the RAM disk are given, so both must have been measured.
    // UefiWithEverything, which has no chip, expects "nothing" here.
    EXPECT_THAT(machine.reports(), Contains(Pair("measured", "options initrd in format 2")))
        << machine.output();
}

// Machines in which no kernel starts say why.
TEST(Refusal, OfAnOldProcessor) {
    if (const std::string missing = missing_for(BIOS); !missing.empty())
        GTEST_SKIP() << missing;
    // earlyprintk sends the messages to the serial port, the only place where wait_for can find
    // them. A kernel that refuses to start makes no reports that could be compared instead.
    EmulatedMachine machine({.processor = "qemu32", .command_line = "earlyprintk=ttyS0,115200"});
    EXPECT_TRUE(machine.wait_for("This kernel requires an x86-64 CPU, but only detected an i686 CPU."))
        << machine.output();
    // The search goes on behind the first message, so this also checks the order of the two.
    EXPECT_TRUE(machine.wait_for("Unable to boot")) << machine.output();
}

TEST(Refusal, OfADamagedPayload) {
    if (const std::string missing = missing_for(BIOS); !missing.empty())
        GTEST_SKIP() << missing;
    // The large image consists mostly of payload, so its middle lies in the compressed data and
    // not in the code that has to detect the damage.
    std::string image = text_of_file(built_image("large-bootimage"));
    // Flips a single bit and keeps the size, so that only the content can give the damage away.
    image[image.size() / 2] ^= 1;
    const ScratchFolder folder;
    // The image is given as a path here, not as the name of a built one. The folder that holds it
    // outlives the machine.
    EmulatedMachine machine(
        {.image = folder.file("damaged", image), .command_line = "earlyprintk=ttyS0,115200"});
    EXPECT_TRUE(machine.wait_for("ZSTD-compressed data is corrupt")) << machine.output();
    EXPECT_TRUE(machine.wait_for(" -- System halted")) << machine.output();
}

TEST(Refusal, OfTooLittleMemory) {
    if (const std::string missing = missing_for(BIOS); !missing.empty())
        GTEST_SKIP() << missing;
    // Shared by both machines, which differ only in memory and RAM disk.
    MachineSetup setup{
        .memory = "40", .image = "large-bootimage", .command_line = "earlyprintk=ttyS0,115200"};
    EmulatedMachine without_room(setup);
    EXPECT_TRUE(without_room.wait_for("too little memory for the kernel")) << without_room.output();
    // There must be enough memory to get past the first refusal, yet not enough for kernel and
    // disk side by side. The disk takes 16 << 20 bytes, that is 16 MiB, exactly what this machine
    // has more than the first.
    setup.memory = "56";
    setup.initrd_text = std::string(16 << 20, 'x');
    EmulatedMachine with_disk(setup);
    EXPECT_TRUE(with_disk.wait_for("the kernel overwrites the initial RAM disk")) << with_disk.output();
}

// The decompressor must go on as if nothing had happened.
TEST(Unpacking, CountsInterruptsThatNobodyCanMask) {
    if (const std::string missing = missing_for(BIOS); !missing.empty())
        GTEST_SKIP() << missing;
    // The large image has the most to unpack, which gives the interrupts time to arrive during the
    // work.
    EmulatedMachine machine({.image = "large-bootimage", .command_line = "nokaslr earlyprintk=ttyS0,115200"});
    // Shows that the decompressor is running. Interrupts sent before that would meet other code.
    ASSERT_TRUE(machine.wait_for("KASLR disabled: 'nokaslr' on cmdline.")) << machine.output();
    for (int i = 0; i < 5; i++)
        machine.command("nmi");
    ASSERT_EQ(machine.wait_for_end(), KERNEL_IS_CONTENT) << machine.output();
    // The number behind the text is left open: it may be below five, because interrupts that
    // arrive while one is being handled can merge.
    EXPECT_THAT(machine.output(), HasSubstr("Spurious early NMIs ignored: "));
    EXPECT_THAT(machine.reports(), Contains(Pair("data", "whole"))) << machine.output();
}

TEST(VideoMenu, SetsTheChosenMode) {
    if (const std::string missing = missing_for(BIOS); !missing.empty())
        GTEST_SKIP() << missing;
    EmulatedMachine machine(
        {.command_line = "vga=ask earlyprintk=ttyS0,115200", .further_arguments = {"-device", "VGA"}});
    // Every key waits for the text that asks for it; one pressed too early could be lost or answer
    // another question.
    ASSERT_TRUE(machine.wait_for("Press <ENTER> to see video modes")) << machine.output();
    machine.command("sendkey ret");
    ASSERT_TRUE(machine.wait_for("Enter a video mode or \"scan\"")) << machine.output();
    // The list comes before the prompt, so it has been read by now. Its entry 3 is the one chosen
    // at the end.
    EXPECT_THAT(machine.output(), HasSubstr("3 F03   80x28")) << machine.output();
    // sendkey presses one key at a time, so the word is spelled out.
    for (const char *key : {"s", "c", "a", "n", "ret"})
        machine.command(std::string("sendkey ") + key);
    // This mode comes up only after the scan. Waiting for it also moves the search on, so that the
    // next wait finds the new prompt and not an old one.
    ASSERT_TRUE(machine.wait_for(" 001   40x25      VGA ")) << machine.output();
    ASSERT_TRUE(machine.wait_for("Enter a video mode or \"scan\"")) << machine.output();
    for (const char *key : {"e", "e", "e", "ret"}) // there is no such mode
        machine.command(std::string("sendkey ") + key);
    ASSERT_TRUE(machine.wait_for("Undefined video mode number: eee")) << machine.output();
    // After an unknown mode the menu wants ENTER again before it takes another number.
    machine.command("sendkey ret");
    ASSERT_TRUE(machine.wait_for("Enter a video mode or \"scan\"")) << machine.output();
    // The short number from the list is enough: 3 stands for F03, which has 80 x 28 characters, as
    // the kernel then reports.
    for (const char *key : {"3", "ret"})
        machine.command(std::string("sendkey ") + key);
    ASSERT_EQ(machine.wait_for_end(), KERNEL_IS_CONTENT) << machine.output();
    EXPECT_THAT(machine.reports(), Contains(Pair("screen", "80x28"))) << machine.output();
}

} // namespace
