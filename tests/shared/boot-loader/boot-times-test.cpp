/*
 * Checks how boot times are found in three places: nanosecond files decoded by the kernel, the raw
 * FPDT table with the memory it points to, and the boot loader's variables. Small helpers write
 * these inputs under /sys/firmware, and the reader then gives microseconds or an error. The last
 * test turns such durations into timestamps, counted back from a given moment.
 */
#include "shared/boot-loader/boot-times.h"
#include "tests/support/firmware-folder.h"

#include <errno.h>
#include <filesystem>
#include <string.h>

namespace {

using namespace std::string_literals;

// The path is the real one, so callers must already be inside with_firmware or run_isolated.
void write_firmware_file(const std::string &name, const std::string &content) {
    const std::filesystem::path path = "/sys/firmware/acpi/" + name;
    std::filesystem::create_directories(path.parent_path());
    std::ofstream(path, std::ios::binary) << content;
}

void set_decoded_times(const char *launch, const char *exit) {
    write_firmware_file("fpdt/boot/bootloader_launch_ns", launch);
    write_firmware_file("fpdt/boot/exitbootservice_end_ns", exit);
}

template <typename T> std::string bytes(T value) {
    return {reinterpret_cast<const char *>(&value), sizeof value};
}

// The table's length field counts what is there, and more when the case wants it wrong.
void set_table(const std::string &records, uint32_t more = 0) {
    // The header has 36 bytes, 4 of signature, 4 of length and 28 of filler, so a single record of
    // 16 bytes gives a length of 52.
    write_firmware_file("tables/FPDT", "FPDT" + bytes(static_cast<uint32_t>(36 + records.size()) + more) +
                                           std::string(28, 'x') + records);
}

TEST(BootTimes, DecodedByTheKernel) {
    struct Case {
        const char *launch, *exit;
        int result;
    };
    with_firmware([] {
        usec_t start = 0, exit = 0;
        // Nanoseconds are cut down to microseconds, so 5000999 becomes 5000. The exit may be at
        // most one hour, 3600000000000, and not before the launch. A zero exit has its own error,
        // -ERANGE, although it is before the launch too.
        for (const auto &[launch, end, result] :
             std::initializer_list<Case>{{"5000000", "2000000000", 0},
                                         {"1", "3600000000001", -EINVAL},
                                         {"3", "2", -EINVAL},
                                         {"1", "0", -ERANGE},
                                         {"5000999", "3600000000000", 0}}) {
            set_decoded_times(launch, end);
            EXPECT_EQ(acpi_get_boot_usec(&start, &exit), result) << launch << " " << end;
        }
        EXPECT_EQ(start, 5000u);
        EXPECT_EQ(exit, 3600000000u);
        EXPECT_EQ(acpi_get_boot_usec(nullptr, nullptr), 0);
    });
}

// The second table lies in the machine's memory: a file takes its place.
TEST(BootTimes, FromTheTables) {
    // other is a complete record of 0x14, or 20, bytes. pointer claims 16 bytes but holds 8, since
    // the cases append the address. boot has 56 bytes: 8 of header, 8 that open a record of length
    // 0x30, and five 64-bit values, of which the third and the fifth are the expected times in
    // nanoseconds.
    const std::string other = "\1\0\x14\1"s + std::string(16, 'x'), pointer = "\0\0\x10\1\0\0\0\0"s,
                      boot = "FBPT" + bytes(uint32_t(56)) + "\2\0\x30\1\0\0\0\0"s + bytes(uint64_t(1)) +
                             bytes(uint64_t(2)) + bytes(uint64_t(7000)) + bytes(uint64_t(3)) +
                             bytes(uint64_t(9000));
    run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWPID, .empty = {"/sys/firmware", "/dev"}}, [&] {
        usec_t start = 0, exit = 0;
        EXPECT_EQ(acpi_get_boot_usec(&start, &exit), -ENOENT);
        // A record of length zero must end the walk, or it would never move on. The row without a
        // memory device has to stay last: its table is valid and remains in place for the memory
        // checks below.
        for (const auto &[name, records, more, result] :
             std::initializer_list<std::tuple<const char *, std::string, uint32_t, int>>{
                 {"too short", pointer, 0, -EINVAL},
                 {"wrong length", pointer + bytes(uint64_t(64)), 1, -EINVAL},
                 {"no address", pointer + bytes(uint64_t(0)), 0, -ENODATA},
                 {"no pointer", other, 0, -ENODATA},
                 {"empty record", std::string(16, '\0') + pointer + bytes(uint64_t(64)), 0, -ENODATA},
                 {"pointer beyond the end", other + pointer, 0, -ENODATA},
                 {"no memory device", other + pointer + bytes(uint64_t(64)), 0, -ENOENT}}) {
            set_table(records, more);
            EXPECT_EQ(acpi_get_boot_usec(&start, &exit), result) << name;
        }
        const auto with_memory = [&](std::string memory) {
            // The 64 bytes of filler put the content at address 64, where the table points.
            // Opening the file anew replaces the former content.
            std::ofstream("/dev/mem", std::ios::binary) << std::string(64, 'x') << memory;
            return acpi_get_boot_usec(&start, &exit);
        };
        EXPECT_EQ(with_memory(boot.substr(0, 55)), -EINVAL);
        EXPECT_EQ(with_memory("X" + boot.substr(1)), -EINVAL);
        EXPECT_EQ(with_memory(boot.substr(0, 48) + bytes(uint64_t(0))), -ENODATA);
        EXPECT_EQ(with_memory(boot), 0);
        EXPECT_EQ(start, 7u);
        EXPECT_EQ(exit, 9u);
    });
}

TEST(BootTimes, Timestamps) {
    with_firmware([] {
        const dual_timestamp late = {10000000, 500000}, early = {2000000, 500000};
        dual_timestamp firmware = {}, loader = {};
        EXPECT_EQ(boot_timestamps(&late, &firmware, &loader), -ENOENT);
        set_decoded_times("5000000", "2000000000");
        ASSERT_EQ(boot_timestamps(&late, &firmware, &loader), 0);
        // The firmware started 2000000 before the kernel and the loader 5000 later, so 1995000
        // before it. The kernel's own start is 10000000 - 500000 = 9500000, and 9500000 - 2000000
        // gives the 7500000 below.
        EXPECT_EQ(firmware.monotonic, 2000000u);
        EXPECT_EQ(firmware.realtime, 7500000u);
        EXPECT_EQ(loader.monotonic, 1995000u);
        EXPECT_EQ(loader.realtime, 7505000u);
        ASSERT_EQ(boot_timestamps(&early, &firmware, &loader), 0);
        // Here the kernel started at 1500000, less than the 2000000 to go back, so the result
        // stops at 0 instead of wrapping around.
        EXPECT_EQ(firmware.realtime, 0u);

        // Useless tables: the boot loader's own account counts.
        set_decoded_times("5000000", "0");
        store_text(EFI_LOADER_VARIABLE("LoaderTimeInitUSec"), "100");
        store_text(EFI_LOADER_VARIABLE("LoaderTimeExecUSec"), "300");
        ASSERT_EQ(boot_timestamps(nullptr, &firmware, &loader), 0);
        EXPECT_EQ(firmware.monotonic, 300u);
        EXPECT_EQ(loader.monotonic, 200u);
    });
}

} // namespace
