#pragma once
// A real file system of a chosen type in an image file, mounted for a test in the mount namespace that it
// runs in.
//     const FileSystemImage image("btrfs", 200);
//     if (!image)
//         GTEST_SKIP() << image.problem();
#include <string>

class FileSystemImage {
public:
    FileSystemImage(const std::string &type, unsigned megabytes);
    FileSystemImage(const FileSystemImage &) = delete;
    ~FileSystemImage();

    explicit operator bool() const { return problem_.empty(); }
    const std::string &problem() const { return problem_; }
    const std::string &path() const { return path_; } // where it is mounted
    std::string after_power_cut();                    // the same, as the disk has it at this moment

private:
    std::string type_, folder_, path_, problem_;
};
