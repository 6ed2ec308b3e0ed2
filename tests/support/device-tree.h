#pragma once
// Devices of the test's own, in a /sys and a /run that only the test sees.
//
//     run_with_devices([] {
//         make_device("/devices/pci0/sda", {.subsystem = "block", .uevent = "MAJOR=8\nMINOR=0\n"});
#include <functional>
#include <map>
#include <string>

struct DeviceFacts {
    std::string subsystem{}; // the device is listed in its class, too
    std::string uevent{};
    std::map<std::string, std::string> attributes{}; // by their names below the device
    std::string driver{};                            // its place below /sys
};

void run_with_devices(const std::function<void()> &body);
std::string make_device(const std::string &devpath, const DeviceFacts &facts = {}); // its path in /sys
void put_file(const std::string &path, const std::string &text); // makes the folders on the way
