/*
 * Reads sysfs attributes of power_supply and typec devices to judge whether the machine is on
 * mains power and whether its batteries are nearly empty. on_ac_power passes the supplies one by
 * one to examine_supply, which only raises flags in a shared Findings, and draws its verdict after
 * the loop, so the order of the devices doesn't matter. An attribute that can't be read is logged
 * and then skipped or given an assumed value, while a failing enumerator is returned as a negative
 * error. battery_is_discharging_and_low asks on_ac_power first and looks at charge levels only
 * when that doesn't report mains power.
 */
#include "shared/power/power-supply.h"

#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-device/device-enumerator.h"
#include "libcorvane/cv-device/device-log.h"

constexpr int LOW_CAPACITY = 5; // percent

// All devices of a subsystem, below a parent when one is given.
static int list_devices(const char *subsystem, cv_device *parent, cv_device_enumerator **ret) {
    // The enumerator is handed over only at the end, so a failed step frees it through e and
    // leaves *ret untouched.
    OwnedDeviceEnumerator e;
    TRY(cv_device_enumerator_new(Out(e)));
    TRY(cv_device_enumerator_allow_uninitialized(e.get()));
    TRY(cv_device_enumerator_add_match_subsystem(e.get(), subsystem, true));
    if (parent)
        TRY(cv_device_enumerator_add_match_parent(e.get(), parent));
    *ret = e.release();
    return 0;
}

// Whether this machine is fed through the USB port of the supply, rather than feeding what is plugged in.
static int device_is_power_sink(cv_device *supply) {
    cv_device *parent;
    // The ports are searched below the parent of the supply, not below the supply itself. If this
    // fails, examine_supply ignores the supply.
    TRY(cv_device_get_parent(supply, &parent));
    OwnedDeviceEnumerator e;
    TRY(list_devices("typec", parent, Out(e)));

    bool found_source = false, found_sink = false;
    for (cv_device *port = cv_device_enumerator_get_device_first(e.get()); port;
         port = cv_device_enumerator_get_device_next(e.get())) {
        const char *role;
        // The kernel puts the active role in brackets, as in "source [sink]", so the brackets have
        // to be part of the match below. A port whose role can't be read counts as neither.
        const int r = cv_device_get_sysattr_value(port, "power_role", &role);
        if (r < 0) {
            if (r != -ENOENT)
                log_device_debug_errno(port, r, "Failed to read 'power_role' sysfs attribute, ignoring: %m");
        } else if (strstr(role, "[source]")) {
            log_device_debug(port, "The USB type-C port is in power source mode.");
            found_source = true;
        } else if (strstr(role, "[sink]")) {
            log_device_debug(port, "The USB type-C port is in power sink mode.");
            found_sink = true;
        }
    }
    if (found_sink)
        log_device_debug(supply, "The USB type-C device has at least one port in power sink mode.");
    else if (found_source)
        log_device_debug(supply, "All USB type-C ports are in power source mode.");
    else
        log_device_debug(supply,
                         "The USB type-C device has no port in power source mode, assuming the device is in "
                         "power sink mode.");
    // One sink port is enough. A source and a sink port give 1, a source port alone gives 0, and
    // no port with a readable role gives 1, so a plain USB charger still counts.
    return found_sink || !found_source;
}

// Tells whether this battery drains to run the machine. Doubt leans to true: only a device scope,
// an absent battery or a readable status other than "Discharging" gives false, so "Full" and "Not
// charging" do as well.
static bool battery_is_discharging(cv_device *battery) {
    const char *scope = nullptr, *status;
    int r = cv_device_get_sysattr_value(battery, "scope", &scope);
    if (r < 0 && r != -ENOENT)
        log_device_debug_errno(battery, r, "Failed to read 'scope' sysfs attribute, ignoring: %m");
    if (streq(scope, "Device")) {
        log_device_debug(battery, "The power supply is a device battery, ignoring device.");
        return false;
    }

    // Zero and failure are kept apart: 0 means that the battery is absent, while a negative value
    // lets the check go on to the status.
    r = device_get_sysattr_bool(battery, "present");
    if (r < 0)
        log_device_debug_errno(
            battery, r, "Failed to read 'present' sysfs attribute, assuming the battery is present: %m");
    if (r == 0) {
        log_device_debug(battery, "The battery is not present, ignoring the power supply.");
        return false;
    }

    r = cv_device_get_sysattr_value(battery, "status", &status);
    if (r < 0)
        log_device_debug_errno(
            battery, r, "Failed to read 'status' sysfs attribute, assuming the battery is discharging: %m");
    else if (!streq(status, "Discharging")) {
        log_device_debug(battery,
                         "The battery status is '%s', assuming the battery is not used as a power source of "
                         "this machine.",
                         status);
        return false;
    }
    return true;
}

// Collected over all supplies. The flags are set but not cleared, so one online supply or one
// discharging battery is enough, whatever comes after it.
struct Findings {
    bool online_supply, discharging_battery;
};

// Raises at most one of the two flags. A battery returns before 'online' is queried, so its own
// online attribute can't be mistaken for mains power.
static void examine_supply(cv_device *supply, Findings *found) {
    const char *type;
    int r = cv_device_get_sysattr_value(supply, "type", &type);
    if (r < 0) {
        log_device_debug_errno(supply, r, "Failed to read 'type' sysfs attribute, ignoring device: %m");
        return;
    }
    if (streq(type, "Battery")) {
        if (battery_is_discharging(supply)) {
            log_device_debug(supply, "The power supply is a battery and currently discharging.");
            found->discharging_battery = true;
        }
        return;
    }
    if (streq(type, "USB")) {
        // The role has to be settled before 'online' is read, as a port that feeds another device
        // is no source of power for this machine.
        r = device_is_power_sink(supply);
        if (r < 0) {
            log_device_debug_errno(supply, r,
                                   "Failed to determine the current power role, ignoring device: %m");
            return;
        }
        if (r == 0) {
            log_device_debug(supply, "USB power supply is in source mode, ignoring device.");
            return;
        }
    }
    r = device_get_sysattr_unsigned(supply, "online", nullptr);
    if (r < 0) {
        log_device_debug_errno(supply, r, "Failed to query 'online' sysfs attribute, ignoring device: %m");
        return;
    }
    log_device_debug(supply, "The power supply is currently %s.", r > 0 ? "online" : "offline");
    // The or keeps an earlier hit: an offline supply after an online one leaves the flag true.
    found->online_supply |= r > 0;
}

int on_ac_power(void) {
    OwnedDeviceEnumerator e;
    TRY(list_devices("power_supply", nullptr, Out(e)));
    Findings found = {};
    for (cv_device *supply = cv_device_enumerator_get_device_first(e.get()); supply;
         supply = cv_device_enumerator_get_device_next(e.get()))
        examine_supply(supply, &found);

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
    // An online supply outweighs a discharging battery. A desktop that lists no supplies gives
    // false || !false, so 1.
    return found.online_supply || !found.discharging_battery;
}

int battery_enumerator_new(cv_device_enumerator **ret) {
    OwnedDeviceEnumerator e;
    TRY(list_devices("power_supply", nullptr, Out(e)));
    TRY(cv_device_enumerator_add_match_sysattr(e.get(), "type", "Battery", true));
    TRY(cv_device_enumerator_add_match_sysattr(e.get(), "present", "1", true));
    // The false turns this match into an exclusion, while the two above are requirements.
    TRY(cv_device_enumerator_add_match_sysattr(e.get(), "scope", "Device", false));
    *ret = e.release();
    return 0;
}

// The result is the percentage itself, so 0 is a valid reading and only negative values are
// errors. A reading such as 101 becomes -ERANGE instead of passing for a full battery.
int battery_read_capacity_percentage(cv_device *device) {
    int capacity;
    const int r = device_get_sysattr_int(device, "capacity", &capacity);
    if (r < 0)
        return log_device_debug_errno(device, r, "Failed to read/parse POWER_SUPPLY_CAPACITY: %m");
    if (capacity < 0 || capacity > 100)
        return log_device_debug_errno(device, synthetic_errno(ERANGE), "Invalid battery capacity: %d",
                                      capacity);
    return capacity;
}

// Returns 1 only if mains power wasn't found and every battery listed was readable and at or below
// LOW_CAPACITY. Without a battery the loop doesn't run and the result is 0.
int battery_is_discharging_and_low(void) {
    int r = on_ac_power();
    if (r > 0)
        return 0;
    if (r < 0)
        log_debug_errno(r, "Failed to check if the system is running on AC, assuming it is not: %m");

    OwnedDeviceEnumerator e;
    r = battery_enumerator_new(Out(e));
    if (r < 0)
        return log_debug_errno(r, "Failed to initialize battery enumerator: %m");
    bool unsure = false, found_low = false;
    for (cv_device *battery = cv_device_enumerator_get_device_first(e.get()); battery;
         battery = cv_device_enumerator_get_device_next(e.get())) {
        const int capacity = battery_read_capacity_percentage(battery);
        if (capacity < 0) {
            unsure = true;
            continue;
        }
        // One battery above the limit ends the search, even if others are empty or unreadable: 3%
        // and 40% give 0. Exactly 5% still counts as low.
        if (capacity > LOW_CAPACITY) {
            log_device_full(battery, found_low ? LOG_INFO : LOG_DEBUG,
                            "Found battery with capacity above threshold (%d%% > %d%%).", capacity,
                            LOW_CAPACITY);
            return 0;
        }
        log_device_full(battery, LOG_INFO, "Found battery with capacity below threshold (%d%% <= %d%%).",
                        capacity, LOW_CAPACITY);
        found_low = true;
    }
    // Tested after the loop, because a later battery above the limit settles the matter anyway.
    // With one battery at 3% and one unreadable, the second may still hold charge, so the answer
    // is 0.
    if (unsure) {
        log_notice("Found battery with unreadable state, assuming not in low battery state.");
        return 0;
    }
    return found_low;
}
