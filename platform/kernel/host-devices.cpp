/*
 * Plays the driver core for platform and auxiliary devices, together with their attributes,
 * managed memory and numbers. Devices and drivers may come in either order: whichever is added is
 * offered to those of the other side already there, and the driver's probe decides whether the two
 * stay together. Each device's core pointer leads to a Binding, which holds the current driver,
 * the managed memory and the attribute groups. When a device or a driver goes, the driver's remove
 * runs first and the managed memory is freed after it. The lists have no lock of their own.
 */
#include "platform/kernel/devices.h"
#include "platform/kernel/host-core.h"
#include "platform/kernel/module-host.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <set>

namespace module_host {
namespace {

// The driver core's side of a device.
struct Binding {
    std::vector<void *> memory;
    std::vector<const AttributeGroup *> groups;
    // Null while the device is free for a driver.
    const void *driver = nullptr;
};

struct SimulatedDevice {
    std::string acpi_id;
    Resource memory{};
    bool has_memory = false;
    Binding binding;
    PlatformDevice device{};
};

struct BusDevice {
    AuxiliaryDevice *device;
    std::string type; // module and device name, by which drivers match
};

std::string name_of(const BusDevice &entry) { return entry.type + "." + std::to_string(entry.device->id); }

// Held by pointer so that a growing list doesn't move them: each device points to its own name and
// binding, and drivers keep pointers to the device.
std::vector<std::unique_ptr<SimulatedDevice>> platform_devices;
std::vector<PlatformDriver *> platform_drivers;
std::vector<BusDevice> bus_devices;
std::vector<AuxiliaryDriver *> bus_drivers;
// Indexed by CpuFeature; both are there until a test takes one away.
bool cpu_features[]{true, true};

// Valid from add_platform_device or auxiliary_device_init on, which set the core pointer.
Binding &binding_of(const Device *device) { return *static_cast<Binding *>(device->core); }

// Finds the entry by the address of the Device inside it, so the device has to be one that
// add_platform_device made and that is still there.
SimulatedDevice &simulated(const Device *device) {
    return **std::find_if(platform_devices.begin(), platform_devices.end(),
                          [&](const auto &candidate) { return &candidate->device.device == device; });
}

// Memory goes in the reverse order of its allocation, as the driver core does it.
void release_managed(Device *device) {
    Binding &binding = binding_of(device);
    while (!binding.memory.empty()) {
        kfree(binding.memory.back());
        binding.memory.pop_back();
    }
    // From here on another driver can bind to the device.
    binding.driver = device->driver_data = nullptr;
}

template <typename Driver, typename... Arguments>
void bind(Device *device, const Driver *driver, Arguments... arguments) {
    // Set before probe, so the device already counts as taken while probe runs.
    binding_of(device).driver = driver;
    // After a failed probe the memory it got goes back, but remove isn't called: the driver has to
    // undo everything else itself.
    if (driver->probe(arguments...) < 0)
        release_managed(device);
}

// Does nothing for a device without a driver. The template's BusDevice is the bus's own device
// type and hides the struct of that name.
template <typename Driver, typename BusDevice> void unbind(Device *device, BusDevice *bus_device) {
    if (const auto *driver = static_cast<const Driver *>(binding_of(device).driver)) {
        // Has to come before the release, as remove may still use the managed memory and the
        // driver data.
        driver->remove(bus_device);
        release_managed(device);
    }
}

// No IDs are compared here. Each driver gets a try at a free device, and its probe turns down the
// ones it doesn't want.
void bind_platform(SimulatedDevice &simulated, const PlatformDriver *driver) {
    if (!simulated.binding.driver)
        bind(&simulated.device.device, driver, &simulated.device);
}

void bind_auxiliary(const BusDevice &entry, const AuxiliaryDriver *driver) {
    // An empty name ends the table. Once an entry has bound the device, the check for a driver
    // keeps later entries from probing it again.
    for (const AuxiliaryDeviceId *id = driver->ids; id->name[0]; id++)
        if (entry.type == id->name && !binding_of(&entry.device->device).driver)
            bind(&entry.device->device, driver, entry.device, id);
}

const DeviceAttribute *find_attribute(const Device *device, const std::string &name) {
    for (const AttributeGroup *group : binding_of(device).groups)
        for (auto *attribute = group->attributes; *attribute; attribute++)
            if (name == (*attribute)->name)
                return *attribute;
    return nullptr;
}

} // namespace

void set_cpu_feature(CpuFeature feature, bool there) { cpu_features[feature] = there; }

PlatformDevice *add_platform_device(const std::string &acpi_id, void *window) {
    auto &added = *platform_devices.emplace_back(std::make_unique<SimulatedDevice>());
    added.acpi_id = acpi_id;
    added.has_memory = window;
    // The end is the last byte of the region, so a window at 0x1000 reaches to 0x1fff, 4096 bytes.
    added.memory = {(uintptr_t) window, (uintptr_t) window + 0xfff};
    added.device.name = added.acpi_id.c_str();
    added.device.device.core = &added.binding;
    // Comes last because probe may already read the name, the memory region and the binding.
    for (const auto *driver : platform_drivers)
        bind_platform(added, driver);
    return &added.device;
}

void remove_platform_device(PlatformDevice *device) {
    unbind<PlatformDriver>(&device->device, device);
    // Destroys the device, so the driver has to be unbound before and the caller's pointer is
    // invalid afterwards.
    std::erase_if(platform_devices, [&](const auto &candidate) { return &candidate->device == device; });
}

bool is_bound(const PlatformDevice *device) { return binding_of(&device->device).driver; }

std::string auxiliary_devices() {
    std::string names;
    for (const BusDevice &entry : bus_devices)
        names += (names.empty() ? "" : " ") + name_of(entry);
    return names;
}

AuxiliaryDevice *find_auxiliary_device(const std::string &name) {
    for (const BusDevice &entry : bus_devices)
        if (name == name_of(entry))
            return entry.device;
    return nullptr;
}

ptrdiff_t write_attribute(PlatformDevice *device, const std::string &name, const std::string &text) {
    const DeviceAttribute *attribute = find_attribute(&device->device, name);
    return attribute ? attribute->store(&device->device, attribute, text.c_str(), text.size()) : -ENOENT;
}

std::string read_attribute(PlatformDevice *device, const std::string &name) {
    char page[4096];
    const DeviceAttribute *attribute = find_attribute(&device->device, name);
    // The attribute's show returns the length of its text, which has to fit the page that
    // sysfs_emit also assumes.
    return attribute ? std::string(page, (size_t) attribute->show(&device->device, attribute, page)) : "";
}

} // namespace module_host

using namespace module_host;

extern "C" {

void *devm_kzalloc(Device *device, size_t size) {
    if (ordered_failure("devm_kzalloc"))
        return nullptr;
    // An order for kzalloc fails this call as well. Its null goes on the list too, and kfree skips
    // it on release.
    return binding_of(device).memory.emplace_back(kzalloc(size));
}

void *devm_ioremap_resource(Device *, const Resource *resource) {
    const int r = ordered_failure("devm_ioremap_resource");
    // An error travels as a pointer: -12 becomes an address 12 bytes below the top of the address
    // space. Otherwise the test's window is handed back as it is, so module and test share the
    // same memory.
    return (void *) (r < 0 ? (uintptr_t) (intptr_t) r : (uintptr_t) resource->start);
}

int sysfs_create_group(Device *device, const AttributeGroup *group) {
    may_sleep("sysfs_create_group");
    if (const int r = ordered_failure("sysfs_create_group"); r < 0)
        return r;
    binding_of(device).groups.push_back(group);
    track(group, "attributes");
    return 0;
}

void sysfs_remove_group(Device *device, const AttributeGroup *group) {
    std::erase(binding_of(device).groups, group);
    untrack(group, "attributes");
}

int sysfs_emit(char *page, const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int size = vsnprintf(page, 4096, format, arguments);
    va_end(arguments);
    // vsnprintf returns the length the text would have needed. For 5000 characters the page holds
    // 4095 and the closing zero, and 4095 is returned.
    return std::min(size, 4095);
}

int kstrtoint(const char *text, unsigned base, int *ret) {
    char *end;
    errno = 0;
    const long value = strtol(text, &end, (int) base);
    // The number has to fill the text up to one closing newline: "12" and "12\n" pass, while "",
    // "12x" and "12\n3" don't.
    if (end == text || (*end == '\n' ? end[1] : *end))
        return -EINVAL;
    // errno reports what doesn't fit a long, the comparison what doesn't fit an int, such as
    // 3000000000.
    if (errno || value != (int) value)
        return -ERANGE;
    *ret = (int) value;
    return 0;
}

int platform_driver_register(PlatformDriver *driver, Module *) {
    platform_drivers.push_back(driver);
    track(driver, "driver");
    // Probe errors don't make the registration fail; the driver stays listed for devices that come
    // later.
    for (const auto &device : platform_devices)
        bind_platform(*device, driver);
    return 0;
}

void platform_driver_unregister(PlatformDriver *driver) {
    // The devices stay in place without a driver, ready for the next one that registers.
    for (const auto &device : platform_devices)
        if (device->binding.driver == driver)
            unbind<PlatformDriver>(&device->device.device, &device->device);
    std::erase(platform_drivers, driver);
    untrack(driver, "driver");
}

const Resource *platform_get_memory(PlatformDevice *device, unsigned index) {
    const SimulatedDevice &found = simulated(&device->device);
    // There is only region 0, and only if the device was added with a window.
    return index == 0 && found.has_memory ? &found.memory : nullptr;
}

const AcpiDeviceId *acpi_match_device(const AcpiDeviceId *ids, const Device *device) {
    for (; ids->id[0]; ids++)
        if (simulated(device).acpi_id == ids->id)
            return ids;
    return nullptr;
}

int auxiliary_device_init(AuxiliaryDevice *device) {
    if (const int r = ordered_failure("auxiliary_device_init"); r < 0)
        return r;
    if (!device->device.parent || !device->name)
        return -EINVAL;
    // From here on the device has to be given back with auxiliary_device_uninit, which deletes the
    // binding and calls the release function. If init fails, neither happens.
    device->device.core = new Binding;
    track(device, "auxiliary-device");
    return 0;
}

void auxiliary_device_uninit(AuxiliaryDevice *device) {
    untrack(device, "auxiliary-device");
    delete &binding_of(&device->device);
    // Comes last, as the release function may free the memory that holds the device.
    device->device.release(&device->device);
}

int auxiliary_device_add(AuxiliaryDevice *device, const char *module_name) {
    may_sleep("auxiliary_device_add");
    if (const int r = ordered_failure("auxiliary_device_add"); r < 0)
        return r;
    // The drivers get this local copy, which stays valid even if a probe adds further devices and
    // the list moves.
    const BusDevice added{device, std::string(module_name) + "." + device->name};
    bus_devices.push_back(added);
    for (const auto *driver : bus_drivers)
        bind_auxiliary(added, driver);
    return 0;
}

void auxiliary_device_delete(AuxiliaryDevice *device) {
    // Off the list first, so the device can't be found by name any more while the driver's remove
    // runs. Its binding lives on until auxiliary_device_uninit.
    if (!std::erase_if(bus_devices, [&](const auto &entry) { return entry.device == device; }))
        stop_machine("auxiliary device deleted that isn't there");
    unbind<AuxiliaryDriver>(&device->device, device);
}

int auxiliary_driver_register(AuxiliaryDriver *driver, Module *, const char *) {
    bus_drivers.push_back(driver);
    track(driver, "driver");
    for (const auto &entry : bus_devices)
        bind_auxiliary(entry, driver);
    return 0;
}

void auxiliary_driver_unregister(AuxiliaryDriver *driver) {
    for (const auto &entry : bus_devices)
        if (binding_of(&entry.device->device).driver == driver)
            unbind<AuxiliaryDriver>(&entry.device->device, entry.device);
    std::erase(bus_drivers, driver);
    untrack(driver, "driver");
}

int ida_alloc(NumberAllocator *numbers) {
    if (const int r = ordered_failure("ida_alloc"); r < 0)
        return r;
    if (!numbers->numbers)
        numbers->numbers = new std::set<unsigned>;
    auto &taken = *static_cast<std::set<unsigned> *>(numbers->numbers);
    unsigned number = 0;
    // Gives the lowest free number: with 0 and 2 taken, the next is 1.
    while (taken.contains(number))
        number++;
    taken.insert(number);
    track(numbers, "number");
    return (int) number;
}

void ida_free(NumberAllocator *numbers, unsigned number) {
    auto *taken = static_cast<std::set<unsigned> *>(numbers->numbers);
    if (!taken || !taken->erase(number))
        stop_machine("number released that nobody has");
    untrack(numbers, "number");
    // The set goes with its last number, so an allocator with nothing taken owns no memory;
    // ida_alloc makes a new set when needed.
    if (taken->empty()) {
        delete taken;
        numbers->numbers = nullptr;
    }
}

bool boot_cpu_has(CpuFeature feature) { return cpu_features[feature]; }

} // extern "C"
