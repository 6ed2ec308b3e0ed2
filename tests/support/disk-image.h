#pragma once
// A disk image with partitions that hold real file systems.
//     const DiskImage disk({{.type = "root-x86-64", .folder = scratch.path("tree")}, …});
//     if (!disk)
//         GTEST_SKIP() << disk.problem();
#include <stdint.h>
#include <string>
#include <vector>

struct DiskPartition {
    std::string type; // as in gpt_partition_type_from_string()
    std::string label = "";
    std::string file_system = "ext4"; // empty: none is made
    std::string folder = "";          // what the file system holds
    std::string attributes = "";      // as sfdisk writes them: "GUID:60"
    std::string uuid = "";
    std::string data = ""; // written to its beginning, without a file system
    unsigned megabytes = 8;
};

class DiskImage {
public:
    explicit DiskImage(const std::vector<DiskPartition> &partitions);
    DiskImage(const DiskImage &) = delete;
    ~DiskImage();

    explicit operator bool() const { return problem_.empty(); }
    const std::string &problem() const { return problem_; }
    const std::string &path() const { return path_; }
    std::string next_to(const std::string &suffix) const { return folder_ + "/disk" + suffix; }

private:
    std::string folder_, path_, problem_;
};
