/*
 * Builds a small tree of made-up power devices for each row of a table and checks what
 * on_ac_power() and battery_is_discharging_and_low() answer for it. A row maps places such as
 * a/power_supply/B0 to attributes, and make_devices() turns them into devices. That has to happen
 * inside run_with_devices(), before both questions are put to the same tree.
 */
#include "shared/power/power-supply.h"

#include "tests/support/device-tree.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <map>

namespace {

using Attributes = std::map<std::string, std::string>;

// Devices by their place; the folder above a device's name is its class, the one above that its parent.
void make_devices(const std::map<std::string, Attributes> &devices) {
    for (const auto &[place, attributes] : devices) {
        // For "a/power_supply/B0" the device is /devices/a/power_supply/B0 and kind is
        // /devices/a/power_supply, whose last part becomes the subsystem and whose parent is
        // /devices/a.
        const std::filesystem::path device = "/devices/" + place, kind = device.parent_path();
        // Places with a common parent, such as u/power_supply/U and u/typec/port0, come here with
        // /devices/u more than once, so make_device() has to bear a repeated path.
        make_device(kind.parent_path());
        make_device(device, {.subsystem = kind.filename(), .attributes = attributes});
    }
}

Attributes battery(const char *capacity, Attributes more = {}) {
    // insert() leaves keys that are already there alone, so what the caller passes in more wins:
    // battery("2", {{"status", "Full"}}) stays "Full".
    more.insert({{"type", "Battery"}, {"present", "1"}, {"status", "Discharging"}, {"capacity", capacity}});
    return more;
}

TEST(PowerSupply, ByDevices) {
    const Attributes usb = {{"type", "USB"}, {"online", "1"}}, off = {{"type", "Mains"}, {"online", "0"}},
                     on = {{"type", "Mains"}, {"online", "1"}};
    const struct {
        const char *what;
        std::map<std::string, Attributes> devices;
        // Compared as whole numbers, so a negative error fails the row too. A lone battery at 5 is
        // low; of two, one at 50 keeps the answer at 0, and so does an impossible 150.
        int on_mains, low;
    } cases[] = {
        {"nothing", {}, 1, 0},
        {"on the road", {{"a/power_supply/AC", off}, {"a/power_supply/B0", battery("50")}}, 0, 0},
        {"plugged in", {{"a/power_supply/AC", on}, {"a/power_supply/B0", battery("2")}}, 1, 0},
        {"nearly empty", {{"a/power_supply/B0", battery("5")}}, 0, 1},
        {"full", {{"a/power_supply/B0", battery("2", {{"status", "Full"}})}}, 1, 0},
        {"one of two empty",
         {{"a/power_supply/B0", battery("3")}, {"a/power_supply/B1", battery("50")}},
         0,
         0},
        {"one of two unknown",
         {{"a/power_supply/B0", battery("4")}, {"a/power_supply/B1", battery("150")}},
         0,
         0},
        {"mouse", {{"a/power_supply/M", battery("1", {{"scope", "Device"}})}}, 1, 0},
        {"mouse and machine",
         {{"a/power_supply/A", battery("90", {{"scope", "Device"}})}, {"a/power_supply/B0", battery("1")}},
         0,
         1},
        {"taken out", {{"a/power_supply/B0", battery("0", {{"present", "0"}})}}, 1, 0},
        {"untold status",
         {{"a/power_supply/B0", {{"type", "Battery"}, {"present", "1"}, {"capacity", "1"}}}},
         0,
         1},
        {"feeding a phone",
         {{"a/power_supply/B0", battery("9")},
          {"u/power_supply/U", usb},
          {"u/typec/port0", {{"power_role", "[source] sink"}}},
          {"v/typec/port1", {{"power_role", "source [sink]"}}}},
         0,
         0},
        {"fed by one port",
         {{"a/power_supply/B0", battery("9")},
          {"u/power_supply/U", usb},
          {"u/typec/port0", {{"power_role", "[source] sink"}}},
          {"u/typec/port1", {{"power_role", "source [sink]"}}}},
         1,
         0},
        {"fed by an old port", {{"a/power_supply/B0", battery("9")}, {"u/power_supply/U", usb}}, 1, 0},
        {"broken", {{"a/power_supply/X", {{"type", "Mains"}}}, {"a/power_supply/Y", {}}}, 1, 0},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        run_with_devices([&] {
            make_devices(c.devices);
            EXPECT_EQ(on_ac_power(), c.on_mains);
            EXPECT_EQ(battery_is_discharging_and_low(), c.low);
        });
    }
}

} // namespace
