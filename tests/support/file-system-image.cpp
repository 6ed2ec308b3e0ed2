/*
 * Makes a sparse file, formats it and mounts it through a loop device, all in one temporary
 * folder. Whichever step fails leaves its reason in problem_, which makes the object false. The
 * destructor unmounts before it deletes the folder.
 */
#include "tests/support/file-system-image.h"

#include <filesystem>
#include <fstream>
#include <stdlib.h>
#include <sys/mount.h>

FileSystemImage::FileSystemImage(const std::string &type, unsigned megabytes) : type_(type) {
    char folder[] = "/tmp/image-XXXXXX";
    if (!mkdtemp(folder)) {
        problem_ = "no temporary folder";
        return;
    }
    folder_ = folder;
    path_ = folder_ + "/files";
    const std::string image = folder_ + "/image";
    std::filesystem::create_directory(path_);
    std::ofstream(image).close();
    // Widening first keeps 4096 megabytes and more from overflowing 32 bits; 200 become 209715200
    // bytes.
    std::filesystem::resize_file(image, uintmax_t{megabytes} << 20);
    if (system(("mkfs." + type + " -q " + image + " >/dev/null 2>&1").c_str()) != 0)
        problem_ = "mkfs." + type + " is missing or failed";
    else if (system(("mount -o loop " + image + " " + path_ + " >/dev/null 2>&1").c_str()) != 0)
        problem_ = "no right to mount, or no " + type + " in this kernel";
}

std::string FileSystemImage::after_power_cut() {
    const std::string copy = folder_ + "/cut-image", place = folder_ + "/cut";
    // Takes away the mount of an earlier call, so that the image can be copied again; on the first
    // call this fails harmlessly.
    umount2(place.c_str(), 0);
    std::filesystem::create_directory(place);
    // It has the identity of the original, which is still mounted.
    const std::string command = "cp --sparse=always " + folder_ + "/image " + copy + " && mount -o loop" +
                                (type_ == "xfs" ? ",nouuid " : " ") + copy + " " + place + " >&2";
    return system(command.c_str()) == 0 ? place : "";
}

FileSystemImage::~FileSystemImage() {
    if (!path_.empty()) {
        // Detaching works even while files are open. It has to come before remove_all(), which
        // would otherwise descend into the mounted files.
        umount2((folder_ + "/cut").c_str(), MNT_DETACH);
        umount2(path_.c_str(), MNT_DETACH);
    }
    std::error_code ignored;
    if (!folder_.empty())
        std::filesystem::remove_all(folder_, ignored);
}
