/*
 * Judges from sysfs whether the machine is fed from outside and whether its batteries are nearly
 * empty. on_ac_power runs examine_supply over the power supplies, each of which may set a flag in
 * Findings, and weighs the flags after the last one. battery_is_discharging_and_low starts from
 * that answer and goes through the supplies again for their charge. A supply whose attributes
 * can't be read doesn't end either search.
 */
#include "shared/machine/power-supply.h"

#include "basic/files/file-kinds.h"
#include "basic/files/file-reading.h"
#include "basic/files/tree-walk.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"

#include <fcntl.h>

// A battery at exactly this value still counts as low.
constexpr int LOW_CAPACITY = 5; // percent

// The level is evaluated once, and the arguments of the message not at all when it's filtered out,
// so nothing may depend on their side effects.
#define device_log(level, device, error, ...)                                                                \
    ({                                                                                                       \
        const int macro_level = (level);                                                                     \
        if (macro_level <= log_max_level)                                                                    \
            (void) log_object_internal(macro_level, error, __FILE__, __LINE__, __func__,                     \
                                       "DEVICE=", (device).name, nullptr, nullptr, __VA_ARGS__);             \
    })
#define device_debug(device, ...) device_log(LOG_DEBUG, device, 0, __VA_ARGS__)
#define device_debug_errno(device, error, ...) device_log(LOG_DEBUG, device, error, __VA_ARGS__)

namespace {

// A device by its name in the folder of its class.
struct Device {
    int class_fd;
    // Borrowed from the entries of a DeviceClass, as class_fd is from its folder, so a Device
    // mustn't outlive the class it came from.
    const char *name;

    int read(const char *attribute, OwnedString *ret) const {
        const OwnedString path = TRY_NEW(strjoin(name, "/", attribute));
        TRY(read_virtual_file_at(class_fd, path.get(), SIZE_MAX, Out(*ret), nullptr));
        // sysfs ends its values with a newline, which would spoil comparisons such as the one with
        // "Battery".
        truncate_nl(ret->get());
        return 0;
    }
};

// The devices of a class, in the order of their names; a class that the kernel doesn't have is empty.
class DeviceClass {
public:
    int list(const char *path) {
        folder_.reset(::open(path, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        if (!folder_)
            return errno == ENOENT ? 0 : -errno;
        return readdir_all(folder_.get(), RECURSE_DIR_SORT | RECURSE_DIR_IGNORE_DOT, Out(entries_));
    }
    // A missing folder leaves entries_ null, so the size is 0 and the callers' loops do nothing.
    // operator[] relies on an index below this size.
    size_t size() const { return entries_ ? entries_->n_entries : 0; }
    Device operator[](size_t index) const { return {folder_.get(), entries_->entries[index]->d_name}; }

private:
    OwnedFd folder_;
    OwnedBlock<DirectoryEntries> entries_;
};

struct Findings {
    bool online_supply, discharging_battery;
};

} // namespace

// Whether this machine is fed through the USB port of the supply, rather than feeding what is plugged in.
static int device_is_power_sink(const Device &supply) {
    const OwnedString parent = TRY_NEW(strjoin(supply.name, "/device"));
    TRY(is_dir_full(supply.class_fd, parent.get(), true));
    DeviceClass ports;
    TRY(ports.list("/sys/class/typec"));

    bool found_source = false, found_sink = false;
    for (size_t i = 0; i < ports.size(); i++) {
        const Device port = ports[i];
        const OwnedString port_parent = TRY_NEW(strjoin(port.name, "/device"));
        // Port and supply belong together if their device links lead to the same folder. An error
        // in the comparison passes the port over, just like a mismatch.
        if (inode_same_at(supply.class_fd, parent.get(), port.class_fd, port_parent.get(), 0) <= 0)
            continue;
        OwnedString role;
        // The kernel puts the current role in brackets, as in "[source] sink"; a search for the
        // bare word would match in either role.
        const int r = port.read("power_role", &role);
        if (r < 0) {
            if (r != -ENOENT)
                device_debug_errno(port, r, "Failed to read 'power_role' sysfs attribute, ignoring: %m");
        } else if (strstr(role.get(), "[source]")) {
            device_debug(port, "The USB type-C port is in power source mode.");
            found_source = true;
        } else if (strstr(role.get(), "[sink]")) {
            device_debug(port, "The USB type-C port is in power sink mode.");
            found_sink = true;
        }
    }
    if (found_sink)
        device_debug(supply, "The USB type-C device has at least one port in power sink mode.");
    else if (found_source)
        device_debug(supply, "All USB type-C ports are in power source mode.");
    else
        device_debug(supply,
                     "The USB type-C device has no port in power source mode, assuming the device is in "
                     "power sink mode.");
    // One sink is enough for 1. Sources alone give 0, and without a port whose role is known the
    // answer is 1.
    return found_sink || !found_source;
}

// Doubt speaks for a discharging battery: a present or status that can't be read doesn't rule it
// out. What does is the scope "Device", a present of 0, or a status such as "Full" or "Charging".
static bool battery_is_discharging(const Device &battery) {
    OwnedString scope, present, status;
    int r = battery.read("scope", &scope);
    if (r < 0 && r != -ENOENT)
        device_debug_errno(battery, r, "Failed to read 'scope' sysfs attribute, ignoring: %m");
    if (streq(scope.get(), "Device")) {
        device_debug(battery, "The power supply is a device battery, ignoring device.");
        return false;
    }

    r = battery.read("present", &present);
    if (r >= 0)
        r = parse_boolean(present.get());
    if (r < 0)
        device_debug_errno(battery, r,
                           "Failed to read 'present' sysfs attribute, assuming the battery is present: %m");
    if (r == 0) {
        device_debug(battery, "The battery is not present, ignoring the power supply.");
        return false;
    }

    r = battery.read("status", &status);
    if (r < 0)
        device_debug_errno(
            battery, r, "Failed to read 'status' sysfs attribute, assuming the battery is discharging: %m");
    else if (!streq(status.get(), "Discharging")) {
        device_debug(battery,
                     "The battery status is '%s', assuming the battery is not used as a power source of "
                     "this machine.",
                     status.get());
        return false;
    }
    return true;
}

// A battery can only set discharging_battery; the other types go on to the online attribute. For
// USB the role is settled first, because a port that feeds a phone mustn't pass for a source of
// this machine's power.
static void examine_supply(const Device &supply, Findings *found) {
    OwnedString type, online;
    int r = supply.read("type", &type);
    if (r < 0) {
        device_debug_errno(supply, r, "Failed to read 'type' sysfs attribute, ignoring device: %m");
        return;
    }
    if (streq(type.get(), "Battery")) {
        if (battery_is_discharging(supply)) {
            device_debug(supply, "The power supply is a battery and currently discharging.");
            found->discharging_battery = true;
        }
        return;
    }
    if (streq(type.get(), "USB")) {
        r = device_is_power_sink(supply);
        if (r < 0) {
            device_debug_errno(supply, r, "Failed to determine the current power role, ignoring device: %m");
            return;
        }
        if (r == 0) {
            device_debug(supply, "USB power supply is in source mode, ignoring device.");
            return;
        }
    }
    unsigned value;
    r = supply.read("online", &online);
    if (r >= 0)
        r = safe_atou(online.get(), &value);
    if (r < 0) {
        device_debug_errno(supply, r, "Failed to query 'online' sysfs attribute, ignoring device: %m");
        return;
    }
    device_debug(supply, "The power supply is currently %s.", value > 0 ? "online" : "offline");
    // Or-ed in, so that a supply that is offline doesn't undo what an earlier one has shown.
    found->online_supply |= value > 0;
}

// Returns 1 for outside power, 0 for battery, and a negative error if the class can't be listed.
// An online supply outweighs a discharging battery. An offline adapter beside a discharging
// battery gives 0, and a desktop with neither finding gives 1.
int on_ac_power(void) {
    DeviceClass supplies;
    TRY(supplies.list("/sys/class/power_supply"));
    Findings found = {};
    for (size_t i = 0; i < supplies.size(); i++)
        examine_supply(supplies[i], &found);

    if (found.online_supply)
        log_debug("Found at least one online non-battery power supply, system is running on AC.");
    else if (found.discharging_battery)
        log_debug(
            "Found at least one discharging battery and no online power sources, assuming system is running "
            "from battery.");
    else
        log_debug(
            "No power supply reported online and no discharging battery found, assuming system is running on "
            "AC.");
    return found.online_supply || !found.discharging_battery;
}

// Built in and plugged in, unlike the battery of a mouse.
static bool is_battery_of_machine(const Device &device) {
    // Stricter than battery_is_discharging: here the battery has to be readable as present, while
    // a scope that can't be read is still accepted.
    OwnedString type, present, scope;
    return device.read("type", &type) >= 0 && streq(type.get(), "Battery") &&
           device.read("present", &present) >= 0 && streq(present.get(), "1") &&
           !(device.read("scope", &scope) >= 0 && streq(scope.get(), "Device"));
}

static int battery_read_capacity_percentage(const Device &battery) {
    OwnedString text;
    int capacity;
    int r = battery.read("capacity", &text);
    if (r >= 0)
        r = safe_atoi(text.get(), &capacity);
    if (r < 0) {
        device_debug_errno(battery, r, "Failed to read/parse POWER_SUPPLY_CAPACITY: %m");
        return r;
    }
    // Limits the result to 0 to 100, so that the caller can take whatever is negative for a
    // failure.
    if (capacity < 0 || capacity > 100) {
        device_debug_errno(battery, synthetic_errno(ERANGE), "Invalid battery capacity: %d", capacity);
        return -ERANGE;
    }
    return capacity;
}

// Gives 1 only if the machine has batteries and each of them is known to be at or below
// LOW_CAPACITY. With 3% in one and 60% in another the result is 0. If the state of the AC supply
// can't be found out, the charge alone decides.
int battery_is_discharging_and_low(void) {
    int r = on_ac_power();
    if (r > 0)
        return 0;
    if (r < 0)
        log_debug_errno(r, "Failed to check if the system is running on AC, assuming it is not: %m");

    DeviceClass supplies;
    r = supplies.list("/sys/class/power_supply");
    if (r < 0)
        return log_debug_errno(r, "Failed to initialize battery enumerator: %m");
    bool unsure = false, found_low = false;
    for (size_t i = 0; i < supplies.size(); i++) {
        const Device battery = supplies[i];
        if (!is_battery_of_machine(battery))
            continue;
        const int capacity = battery_read_capacity_percentage(battery);
        if (capacity < 0) {
            // Only noted for now, because a later battery above the threshold settles the answer
            // without the notice.
            unsure = true;
            continue;
        }
        if (capacity > LOW_CAPACITY) {
            // Raised to LOG_INFO once a low battery has been reported at that level, so that the
            // log also shows why the result is 0 after all.
            device_log(found_low ? LOG_INFO : LOG_DEBUG, battery, 0,
                       "Found battery with capacity above threshold (%d%% > %d%%).", capacity, LOW_CAPACITY);
            return 0;
        }
        device_log(LOG_INFO, battery, 0, "Found battery with capacity below threshold (%d%% <= %d%%).",
                   capacity, LOW_CAPACITY);
        found_low = true;
    }
    if (unsure) {
        log_notice("Found battery with unreadable state, assuming not in low battery state.");
        return 0;
    }
    return found_low;
}
