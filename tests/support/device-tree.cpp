/*
 * Builds a small device tree out of plain files and symbolic links. The body runs isolated, with a
 * mount namespace and empty /sys and /run, and calls the other functions to fill them.
 */
#include "tests/support/device-tree.h"

#include "tests/support/isolated-case.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <stdlib.h>

namespace fs = std::filesystem;

void run_with_devices(const std::function<void()> &body) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/sys", "/run"}}, [&] {
        setenv("CORVANE_DEVICE_VERIFY_SYSFS", "0", 1);
        body();
    });
}

void put_file(const std::string &path, const std::string &text) {
    fs::create_directories(fs::path(path).parent_path());
    std::ofstream(path) << text;
}

static void put_link(const fs::path &path, const std::string &target) {
    fs::create_directories(path.parent_path());
    fs::create_symlink(target, path);
}

// For "/devices/pci0/sda" in "block", /sys/class/block/sda points to /sys/devices/pci0/sda, whose
// subsystem link points back to /sys/class/block. A second call with the same path and a subsystem
// throws, as the links exist.
std::string make_device(const std::string &devpath, const DeviceFacts &facts) {
    const std::string syspath = "/sys" + devpath;
    put_file(syspath + "/uevent", facts.uevent);
    for (const auto &[name, value] : facts.attributes)
        put_file(syspath + "/" + name, value + "\n");
    if (!facts.subsystem.empty()) {
        const std::string listed = "/sys/class/" + facts.subsystem;
        put_link(listed + "/" + fs::path(devpath).filename().string(), syspath);
        put_link(syspath + "/subsystem", listed);
    }
    if (!facts.driver.empty()) {
        // The folder is made first so that the driver link has a target.
        fs::create_directories("/sys" + facts.driver);
        put_link(syspath + "/driver", "/sys" + facts.driver);
    }
    return syspath;
}
