/*
 * Builds a GPT disk image in a temporary folder by running the system's own tools. The constructor
 * writes a table for sfdisk, sizes the image, then makes each partition as a separate file and
 * copies it into place. A failed step that is checked leaves its reason in problem_, which makes
 * the object false. The destructor removes the folder with all that is in it.
 */
#include "tests/support/disk-image.h"

#include "libcorvane/cv-id128/identifier.h"
#include "shared/images/partition-designators.h"

#include <filesystem>
#include <fstream>
#include <stdlib.h>

constexpr unsigned FIRST_MEGABYTE = 1;

static bool run(const std::string &command) { return system((command + " >/dev/null 2>&1").c_str()) == 0; }

// A folder's content goes only into ext4 and squashfs; other file systems are made empty.
static std::string make_file_system(const DiskPartition &p, const std::string &path) {
    const std::string source = p.folder.empty() ? "" : " -d " + p.folder;
    if (p.file_system == "ext4")
        return "mkfs.ext4 -q -F" + source + " " + path;
    if (p.file_system == "squashfs")
        return "mksquashfs " + p.folder + " " + path + " -noappend";
    return "mkfs." + p.file_system + " " + path;
}

DiskImage::DiskImage(const std::vector<DiskPartition> &partitions) {
    char folder[] = "/tmp/disk-XXXXXX";
    if (!mkdtemp(folder)) {
        problem_ = "no temporary folder";
        return;
    }
    folder_ = folder;
    path_ = next_to(".raw");

    std::ofstream table(next_to(".table"));
    table << "label: gpt\n";
    // Partitions lie back to back, in MiB. Two of 8 start at 1 and 9, so end is 17 and the file
    // gets 18: the last MiB leaves room for the backup table.
    unsigned end = FIRST_MEGABYTE;
    for (const DiskPartition &p : partitions) {
        GptPartitionType type;
        if (gpt_partition_type_from_string(p.type.c_str(), &type) < 0) {
            problem_ = "no such type of partition: " + p.type;
            return;
        }
        char id[CV_ID128_UUID_STRING_MAX];
        table << "start=" << end << "MiB, size=" << p.megabytes
              << "MiB, type=" << cv_id128_to_uuid_string(type.uuid, id);
        table << (p.label.empty() ? "" : ", name=\"" + p.label + "\"")
              << (p.uuid.empty() ? "" : ", uuid=" + p.uuid);
        table << (p.attributes.empty() ? "" : ", attrs=\"" + p.attributes + "\"") << '\n';
        end += p.megabytes;
    }
    // Closing flushes the table, which sfdisk reads next.
    table.close();
    std::ofstream(path_).close();
    std::filesystem::resize_file(path_, uintmax_t{end + 1} << 20);
    if (!run("sfdisk " + path_ + " < " + next_to(".table"))) {
        problem_ = "sfdisk is missing or failed";
        return;
    }

    unsigned at = FIRST_MEGABYTE;
    for (const DiskPartition &p : partitions) {
        const std::string part = next_to(".part");
        std::ofstream(part) << p.data;
        // Given data is copied as it is, and file_system is then ignored. Otherwise the file gets
        // its full size first, since mkfs takes the size from it.
        if (p.data.empty())
            std::filesystem::resize_file(part, uintmax_t{p.megabytes} << 20);
        if (p.data.empty() && !p.file_system.empty() && !run(make_file_system(p, part)))
            problem_ = "mkfs." + p.file_system + " is missing or failed";
        // Without notrunc, dd would cut off the image after this partition.
        run("dd conv=notrunc,sparse bs=1M seek=" + std::to_string(at) + " if=" + part + " of=" + path_);
        std::filesystem::remove(part);
        at += p.megabytes;
    }
}

DiskImage::~DiskImage() {
    // With an error code, remove_all reports a failure there and doesn't throw from the
    // destructor.
    std::error_code ignored;
    if (!folder_.empty())
        std::filesystem::remove_all(folder_, ignored);
}
