/*
 * Finds out when the firmware had started the boot loader and when boot services ended, and dates
 * both phases relative to the kernel's start. acpi_get_boot_usec() prefers the values the kernel
 * has decoded and reads the ACPI table from physical memory only where those files are missing.
 * boot_timestamps() falls back to the loader's EFI variables if ACPI gives nothing usable.
 */
#include "shared/boot-loader/boot-times.h"

#include "basic/files/file-reading.h"
#include "basic/files/line-reading.h"
#include "basic/io/descriptor.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/boot-loader/boot-loader-variables.h"

#include <fcntl.h>
#include <string.h>
#include <unistd.h>

namespace {

// The firmware's performance tables, as ACPI lays them out.
struct TableHeader {
    char signature[4];
    uint32_t length;
};

struct RecordHeader {
    uint16_t type;
    uint8_t length;
    uint8_t revision;
    uint32_t reserved;
};

// Says where the boot table lies in memory.
struct BootTablePointer {
    static constexpr uint16_t TYPE = 0;
    RecordHeader header;
    uint64_t address;
};
// Records are copied as raw bytes, so padding would shift the fields: 8 bytes of header and 8 of
// address.
static_assert(sizeof(BootTablePointer) == 16);

struct BootRecord {
    static constexpr uint16_t TYPE = 2;
    RecordHeader header;
    nsec_t reset_end;
    nsec_t load_image_start;
    nsec_t start_image_start;
    nsec_t exit_boot_services_entry;
    nsec_t exit_boot_services_exit;
};
// 8 bytes of header and five times of 8 bytes.
static_assert(sizeof(BootRecord) == 48);

struct LoaderTimes {
    nsec_t start;
    nsec_t exit;
    // Also guarantees that exit - start can't wrap in boot_timestamps(). A start of 2 s and an
    // exit of 5 s pass; an exit after more than an hour doesn't.
    bool plausible() const { return start != 0 && start <= exit && exit <= 3600 * NSEC_PER_SEC; }
};

} // namespace

// The standard header of an ACPI table takes 36 bytes. The boot table it leads to has just the 8
// bytes of TableHeader.
static constexpr size_t FIRST_RECORD = 36;

// The kernel decodes the tables where it was built to.
static int read_decoded_times(LoaderTimes *ret) {
    TRY(read_timestamp_file("/sys/firmware/acpi/fpdt/boot/exitbootservice_end_ns", &ret->exit));
    return read_timestamp_file("/sys/firmware/acpi/fpdt/boot/bootloader_launch_ns", &ret->start);
}

static int find_boot_table(uint64_t *ret_address) {
    OwnedString table;
    size_t size;
    TRY(read_full_virtual_file("/sys/firmware/acpi/tables/FPDT", Out(table), &size));
    TableHeader header;
    if (size < FIRST_RECORD + sizeof(BootTablePointer))
        return -EINVAL;
    memcpy(&header, table.get(), sizeof(header));
    if (header.length != size || memcmp(header.signature, "FPDT", 4) != 0)
        return -EINVAL;

    BootTablePointer record;
    // Each step goes by the record's own length, so unknown records are skipped. The condition
    // keeps the copy within the file.
    for (size_t at = FIRST_RECORD; at + sizeof(record) <= size; at += record.header.length) {
        memcpy(&record, table.get() + at, sizeof(record));
        // A length of 0 would keep the loop at the same place forever.
        if (record.header.length == 0)
            break;
        if (record.header.type != BootTablePointer::TYPE || record.header.length != sizeof(record))
            continue;
        *ret_address = record.address;
        return record.address ? 0 : -ENODATA;
    }
    return -ENODATA;
}

template <typename T> static int read_memory(int fd, uint64_t address, T *ret) {
    const ssize_t n = pread(fd, ret, sizeof(T), static_cast<off_t>(address));
    return n < 0 ? -errno : n == sizeof(T) ? 0 : -EINVAL;
}

static int read_boot_table(LoaderTimes *ret) {
    uint64_t address;
    TRY(find_boot_table(&address));
    const OwnedFd memory(open("/dev/mem", O_RDONLY | O_CLOEXEC));
    if (!memory)
        return -errno;
    TableHeader header;
    BootRecord record;
    TRY(read_memory(memory.get(), address, &header));
    if (memcmp(header.signature, "FBPT", 4) != 0 || header.length < sizeof(header) + sizeof(record))
        return -EINVAL;
    // The basic boot record is expected directly behind the header.
    TRY(read_memory(memory.get(), address + sizeof(header), &record));
    if (record.header.type != BootRecord::TYPE || record.header.length != sizeof(record))
        return -EINVAL;
    if (record.exit_boot_services_exit == 0)
        return -ENODATA;
    *ret = {record.start_image_start, record.exit_boot_services_exit};
    return 0;
}

int acpi_get_boot_usec(usec_t *ret_loader_start, usec_t *ret_loader_exit) {
    LoaderTimes times;
    const int r = read_decoded_times(&times);
    // Only missing files lead to the table in memory; other errors are returned.
    TRY(r == -ENOENT ? read_boot_table(&times) : r);
    if (!times.plausible())
        return -EINVAL;
    if (ret_loader_start)
        *ret_loader_start = times.start / NSEC_PER_USEC;
    if (ret_loader_exit)
        *ret_loader_exit = times.exit / NSEC_PER_USEC;
    return 0;
}

static dual_timestamp before(const dual_timestamp &reference, usec_t duration) {
    // The reference minus its monotonic part is the kernel's start. With a realtime of 1000 s, a
    // monotonic part of 10 s and a duration of 5 s the result is 985 s.
    return {.realtime = usec_sub(reference.realtime, usec_add(duration, reference.monotonic)),
            .monotonic = duration};
}

int boot_timestamps(const dual_timestamp *reference, dual_timestamp *ret_firmware,
                    dual_timestamp *ret_loader) {
    check(ret_firmware && ret_loader);
    dual_timestamp current;
    if (!reference)
        reference = dual_timestamp_now(&current);
    usec_t start, exit;
    // With a start of 3 s and an exit of 8 s, the firmware began 8 s before the kernel and the
    // loader 5 s before it.
    if (acpi_get_boot_usec(&start, &exit) < 0)
        TRY(efi_loader_get_boot_usec(&start, &exit));
    *ret_firmware = before(*reference, exit);
    *ret_loader = before(*reference, exit - start);
    return 0;
}
