/*
 * Reads, writes, removes and lists the firmware's boot options, handles their order, and asks the
 * firmware to open its setup at the next boot. An option is one packed block of header, UTF-16
 * title and device path, which efi_get_boot_option() takes apart and efi_add_boot_option() builds.
 * The functions for options and order return -EOPNOTSUPP without UEFI. Those for the setup request
 * first go through efi_reboot_to_firmware_supported() and share a cached copy of the OsIndications
 * variable.
 */
#include "shared/boot-loader/firmware-boot-options.h"

#include "basic/files/file-identity.h"
#include "basic/io/streams.h"
#include "basic/system/firmware-variables.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <algorithm>
#include <dirent.h>
#include <stdio.h>
#include <sys/stat.h>

namespace {

// An option's value: this header, the title, and a device path of several nodes.
struct [[gnu::packed]] OptionHeader {
    static constexpr uint32_t ACTIVE = 1;
    uint32_t attributes;
    // Counts the bytes of the device path only; the title's length follows from its NUL.
    uint16_t path_size;
};

struct NodeHeader {
    uint8_t type;
    uint8_t subtype;
    uint16_t size; // of the whole node
    // The size is left out because file path nodes vary in length, while the constant FILE_PATH
    // carries only that of a header.
    bool is(const NodeHeader &other) const { return type == other.type && subtype == other.subtype; }
};

struct [[gnu::packed]] PartitionNode {
    static constexpr uint8_t FORMAT_GPT = 2, SIGNATURE_GUID = 2;
    NodeHeader header;
    uint32_t number;
    uint64_t first_block;
    uint64_t blocks;
    uint8_t signature[16];
    uint8_t format;
    uint8_t signature_type;
};
// Without packing the struct would be padded to 48 bytes, and the node written behind it would
// start at the wrong place.
static_assert(sizeof(PartitionNode) == 42);

struct VariableName {
    // Large enough for any number, since 16 bits never need more than four hexadecimal digits.
    char text[sizeof(EFI_GLOBAL_VARIABLE("Boot0000"))];
};

} // namespace

static constexpr NodeHeader PARTITION{0x04, 0x01, sizeof(PartitionNode)};
static constexpr NodeHeader FILE_PATH{0x04, 0x04, sizeof(NodeHeader)};
static constexpr NodeHeader PATH_END{0x7f, 0xff, sizeof(NodeHeader)};

// The same bit is used in OsIndicationsSupported, for what the firmware can do, and in
// OsIndications, for what is wanted.
static constexpr uint64_t BOOT_TO_SETUP = 1;

// Where each byte of a GUID stands in a UUID, and the other way round.
static constexpr uint8_t guid_order[16] = {3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15};

cv_id128_t efi_guid_to_id128(const void *guid) {
    check(guid);
    cv_id128_t id;
    // A GUID stores its first three fields with the lowest byte first: the bytes 28 73 2a c1
    // become c12a7328.
    for (size_t i = 0; i < sizeof(id.bytes); i++)
        id.bytes[guid_order[i]] = static_cast<const uint8_t *>(guid)[i];
    return id;
}

void efi_id128_to_guid(cv_id128_t id, void *ret_guid) {
    check(ret_guid);
    for (size_t i = 0; i < sizeof(id.bytes); i++)
        static_cast<uint8_t *>(ret_guid)[i] = id.bytes[guid_order[i]];
}

static VariableName option_variable(uint16_t number) {
    VariableName name;
    (void) snprintf(name.text, sizeof(name.text), EFI_GLOBAL_VARIABLE("Boot%04X"), number);
    return name;
}

static int read_file_path(const char *units, size_t size, char **ret) {
    // Nodes can begin at any byte, characters can't.
    const OwnedBlock<void> aligned = TRY_NEW(OwnedBlock<void>(memdup(units, size)));
    *ret = string_replace_char(TRY_NEW(utf16_to_utf8(static_cast<const char16_t *>(aligned.get()), size)),
                               '\\', '/');
    return 0;
}

// Finds the partition and the file, where they are asked for. What can't be a node ends the path.
static int read_device_path(const char *path, size_t size, cv_id128_t *partition, OwnedString *file) {
    NodeHeader node;
    for (; size >= sizeof(node); path += node.size, size -= node.size) {
        memcpy(&node, path, sizeof(node));
        // A size below the header's could stop the loop from advancing, and one beyond the rest
        // would lead past the value.
        if (node.size < sizeof(node) || node.size > size || node.is(PATH_END))
            break;
        // A later GPT node replaces an earlier one, whereas for the file the first node counts.
        // Other partition formats leave the identifier as it was.
        if (node.is(PARTITION) && partition && node.size >= sizeof(PartitionNode)) {
            PartitionNode details;
            memcpy(&details, path, sizeof(details));
            if (details.format == PartitionNode::FORMAT_GPT &&
                details.signature_type == PartitionNode::SIGNATURE_GUID)
                *partition = efi_guid_to_id128(details.signature);
        } else if (node.is(FILE_PATH) && file && !*file)
            TRY(read_file_path(path + sizeof(node), node.size - sizeof(node), Out(*file)));
    }
    return 0;
}

int efi_get_boot_option(uint16_t number, char **ret_title, cv_id128_t *ret_partition, char **ret_path,
                        bool *ret_active) {
    if (!is_efi_boot())
        return -EOPNOTSUPP;
    OwnedBlock<void> value;
    size_t size;
    TRY(efi_get_variable(option_variable(number).text, nullptr, Out(value), &size));
    OptionHeader header;
    if (size < sizeof(header))
        return -ENOENT;
    memcpy(&header, value.get(), sizeof(header));

    const char *const bytes = static_cast<const char *>(value.get()) + sizeof(header);
    size -= sizeof(header);
    const char16_t *const title_text = reinterpret_cast<const char16_t *>(bytes);
    // The NULs behind the value end the search, but only one within it ends a title.
    const size_t title_size = (char16_strlen(title_text) + 1) * sizeof(char16_t);
    // The title is compared first, so that the subtraction can't wrap. With 20 bytes behind the
    // header, the title "Linux" takes 12 with its NUL and leaves at most 8 for the path.
    if (title_size > size || header.path_size > size - title_size)
        return -EINVAL;

    // Results are kept here until the whole value has been read, so a failure leaves the outputs
    // untouched.
    OwnedString title, path;
    cv_id128_t partition = {};
    if (ret_title)
        title = TRY_NEW(OwnedString(utf16_to_utf8(title_text, title_size)));
    TRY(read_device_path(bytes + title_size, header.path_size, ret_partition ? &partition : nullptr,
                         ret_path ? &path : nullptr));

    // A path without the wanted nodes is no error: the partition is then all zero and the file
    // path NULL.
    if (ret_title)
        *ret_title = title.release();
    if (ret_partition)
        *ret_partition = partition;
    if (ret_path)
        *ret_path = path.release();
    if (ret_active)
        *ret_active = header.attributes & OptionHeader::ACTIVE;
    return 0;
}

static char *append(char *to, const auto &part) {
    return static_cast<char *>(mempcpy(to, &part, sizeof(part)));
}

namespace {

// A text as the firmware has it, with its end.
struct FirmwareText {
    OwnedBlock<char16_t> units;
    size_t size = 0;

    // The size is in bytes and includes the NUL: "Linux" gives 12.
    int convert(const char *text) {
        units = TRY_NEW(OwnedBlock<char16_t>(utf8_to_utf16(text, SIZE_MAX)));
        size = (char16_strlen(units.get()) + 1) * sizeof(char16_t);
        return 0;
    }
    char *append_to(char *end) const { return static_cast<char *>(mempcpy(end, units.get(), size)); }
};

} // namespace

int efi_add_boot_option(uint16_t number, const char *title, uint32_t partition_number, uint64_t first_block,
                        uint64_t blocks, cv_id128_t partition, const char *path) {
    check(title && path);
    if (!is_efi_boot())
        return -EOPNOTSUPP;
    // The separators are changed in place, and the caller's path is const.
    const OwnedString file = TRY_NEW(OwnedString(strdup(path)));
    string_replace_char(file.get(), '/', '\\');
    FirmwareText title_text, file_text;
    TRY(title_text.convert(title));
    TRY(file_text.convert(file.get()));
    const size_t file_size = sizeof(NodeHeader) + file_text.size;
    const size_t path_size = sizeof(PartitionNode) + file_size + sizeof(PATH_END);
    // Both size fields have 16 bits. The file's node is smaller than the whole path, so this one
    // check covers both casts below.
    if (path_size > UINT16_MAX)
        return -ENAMETOOLONG;

    PartitionNode node = {PARTITION,
                          partition_number,
                          first_block,
                          blocks,
                          {},
                          PartitionNode::FORMAT_GPT,
                          PartitionNode::SIGNATURE_GUID};
    efi_id128_to_guid(partition, node.signature);

    // The appended parts must add up to exactly this. With the title "Linux" and the path "/a"
    // these are 6 + 12 + 56 bytes, where 56 is 42 + 10 + 4.
    const size_t size = sizeof(OptionHeader) + title_text.size + path_size;
    const OwnedString value = TRY_NEW(OwnedString(allocate<char>(size)));
    char *end = append(value.get(), OptionHeader{OptionHeader::ACTIVE, static_cast<uint16_t>(path_size)});
    end = title_text.append_to(end);
    end = append(end, node);
    end = append(end, NodeHeader{FILE_PATH.type, FILE_PATH.subtype, static_cast<uint16_t>(file_size)});
    end = file_text.append_to(end);
    append(end, PATH_END);
    return efi_set_variable(option_variable(number).text, value.get(), size);
}

int efi_remove_boot_option(uint16_t number) {
    // Writing no data is how a firmware variable is deleted.
    return is_efi_boot() ? efi_set_variable(option_variable(number).text, nullptr, 0) : -EOPNOTSUPP;
}

// The firmware itself writes capital letters only.
static bool is_option_variable(const char *name) {
    const char *digits = startswith(name, "Boot");
    // Exactly four digits and then the vendor's suffix: this leaves out BootOrder, and BootCurrent
    // too, where only the C counts as a digit.
    return digits && strspn(digits, DIGITS "ABCDEF") == 4 && streq(digits + 4, EFI_GLOBAL_VARIABLE(""));
}

int efi_get_boot_options(uint16_t **ret_numbers) {
    check(ret_numbers);
    if (!is_efi_boot())
        return -EOPNOTSUPP;
    const OwnedDirectory directory(opendir(EFI_VARIABLES));
    if (!directory)
        return -errno;
    OwnedBlock<uint16_t> numbers;
    size_t count = 0;
    // readdir() returns NULL both at the end and on failure, and only errno tells them apart. It
    // is cleared again after each entry because the loop's body may change it.
    errno = 0;
    while (const dirent *entry = readdir(directory.get())) {
        if (is_option_variable(entry->d_name))
            TRY_NEW(
                greedy_append(*InOut(numbers), count,
                              static_cast<uint16_t>(strtoul(entry->d_name + strlen("Boot"), nullptr, 16))));
        errno = 0;
    }
    if (errno != 0)
        return -errno;
    // A directory has no useful order of its own. Without any option the result is 0 with a NULL
    // array.
    std::sort(numbers.get(), numbers.get() + count);
    *ret_numbers = numbers.release();
    return static_cast<int>(count);
}

int efi_get_boot_order(uint16_t **ret_numbers) {
    check(ret_numbers);
    if (!is_efi_boot())
        return -EOPNOTSUPP;
    OwnedBlock<void> value;
    size_t size;
    TRY(efi_get_variable(EFI_GLOBAL_VARIABLE("BootOrder"), nullptr, Out(value), &size));
    // An empty order is reported like a missing one. The result otherwise counts numbers, not
    // bytes: 6 bytes give 3.
    if (size == 0)
        return -ENOENT;
    if (size % sizeof(uint16_t) != 0)
        return -EINVAL;
    *ret_numbers = static_cast<uint16_t *>(value.release());
    return static_cast<int>(size / sizeof(uint16_t));
}

int efi_set_boot_order(const uint16_t *numbers, size_t count) {
    return is_efi_boot()
               ? efi_set_variable(EFI_GLOBAL_VARIABLE("BootOrder"), numbers, count * sizeof(*numbers))
               : -EOPNOTSUPP;
}

static int read_mask(const char *variable, uint64_t *ret) {
    OwnedBlock<void> value;
    size_t size;
    TRY(efi_get_variable(variable, nullptr, Out(value), &size));
    if (size != sizeof(*ret))
        return -EINVAL;
    memcpy(ret, value.get(), sizeof(*ret));
    return 0;
}

static int firmware_offers_setup(void) {
    if (!is_efi_boot())
        return false;
    uint64_t supported;
    const int r = read_mask(EFI_GLOBAL_VARIABLE("OsIndicationsSupported"), &supported);
    // Firmware without the variable simply doesn't offer the setup; other errors are passed on.
    return r == -ENOENT ? false : r < 0 ? r : (supported & BOOT_TO_SETUP) != 0;
}

int efi_reboot_to_firmware_supported(void) {
    // Only a real answer is kept. After an error TRY returns before the assignment, so the next
    // call asks again.
    static int answer = -1;
    if (answer < 0)
        answer = TRY(firmware_offers_setup());
    return answer ? 0 : -EOPNOTSUPP;
}

// The last value read, and its file as it was then.
static uint64_t indications;
static struct stat indications_status;

int get_os_indications(uint64_t *ret) {
    check(ret);
    TRY(efi_reboot_to_firmware_supported());

    struct stat status;
    int r = stat(EFI_VARIABLES EFI_GLOBAL_VARIABLE("OsIndications"), &status) < 0 ? -errno : 0;
    if (r >= 0 && !stat_inode_unmodified(&status, &indications_status)) {
        r = read_mask(EFI_GLOBAL_VARIABLE("OsIndications"), &indications);
        // The status was taken before the reading. If the variable changes in between, the next
        // call sees a different file and reads it again.
        if (r >= 0)
            indications_status = status;
    }
    // A missing variable means that nothing was requested, which gives 0.
    if (r < 0 && r != -ENOENT)
        return r;
    *ret = r >= 0 ? indications : 0;
    return 0;
}

int efi_get_reboot_to_firmware(void) {
    uint64_t current;
    TRY(get_os_indications(&current));
    return (current & BOOT_TO_SETUP) != 0;
}

int efi_set_reboot_to_firmware(bool value) {
    uint64_t current;
    TRY(get_os_indications(&current));
    // Touches only the one bit, so other requests to the firmware survive.
    const uint64_t wanted = value ? current | BOOT_TO_SETUP : current & ~BOOT_TO_SETUP;
    if (wanted == current)
        return 0;
    indications_status = {}; // a write right after the reading may leave the file's times as they were
    return efi_set_variable(EFI_GLOBAL_VARIABLE("OsIndications"), &wanted, sizeof(wanted));
}
