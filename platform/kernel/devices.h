#pragma once
// Devices and their drivers: managed memory, log, sysfs attributes, the platform bus with its ACPI ids,
// and the auxiliary bus, on which one driver offers parts of its device to others.
#include "platform/kernel/modules.h"

struct Device {
    Device *parent;
    void (*release)(Device *device);
    void *platform_data;
    void *driver_data;
    void *core; // the driver core's own state
};

struct DeviceAttribute {
    const char *name;
    uint16_t mode;
    ptrdiff_t (*show)(Device *device, const DeviceAttribute *attribute, char *page);
    ptrdiff_t (*store)(Device *device, const DeviceAttribute *attribute, const char *text, size_t size);
};

struct AttributeGroup {
    const char *name;                         // of a folder for the attributes, or nullptr
    const DeviceAttribute *const *attributes; // ends with nullptr
};

struct AcpiDeviceId {
    char id[16];
    const void *driver_data;
};

struct Resource {
    uint64_t start, end;
};

struct PlatformDevice {
    const char *name;
    Device device;
};

struct PlatformDriver {
    const char *name;
    int (*probe)(PlatformDevice *device);
    void (*remove)(PlatformDevice *device);
    const AcpiDeviceId *acpi_ids; // ends with an empty id
};

struct AuxiliaryDevice {
    Device device;
    const char *name;
    uint32_t id;
};

struct AuxiliaryDeviceId {
    char name[40];
};

struct AuxiliaryDriver {
    const char *name;
    int (*probe)(AuxiliaryDevice *device, const AuxiliaryDeviceId *id);
    void (*remove)(AuxiliaryDevice *device);
    const AuxiliaryDeviceId *ids; // ends with an empty name
};

// Hands out the smallest free number from 0.
struct NumberAllocator {
    void *numbers;
};

enum CpuFeature { X86_FEATURE_TSC_KNOWN_FREQ, X86_FEATURE_ART };

extern "C" {
void dev_err(const Device *device, const char *format, ...) __attribute__((format(printf, 2, 3)));
void *devm_kzalloc(Device *device, size_t size);
void *devm_ioremap_resource(Device *device, const Resource *resource);

int sysfs_create_group(Device *device, const AttributeGroup *group);
void sysfs_remove_group(Device *device, const AttributeGroup *group);
int sysfs_emit(char *page, const char *format, ...) __attribute__((format(printf, 2, 3)));
int kstrtoint(const char *text, unsigned base, int *ret);

int platform_driver_register(PlatformDriver *driver, Module *owner);
void platform_driver_unregister(PlatformDriver *driver);
const Resource *platform_get_memory(PlatformDevice *device, unsigned index);
const AcpiDeviceId *acpi_match_device(const AcpiDeviceId *ids, const Device *device);

// A device that was initialised is freed by dropping the reference, through its release function.
int auxiliary_device_init(AuxiliaryDevice *device);
void auxiliary_device_uninit(AuxiliaryDevice *device);
int auxiliary_device_add(AuxiliaryDevice *device, const char *module_name);
void auxiliary_device_delete(AuxiliaryDevice *device);
int auxiliary_driver_register(AuxiliaryDriver *driver, Module *owner, const char *module_name);
void auxiliary_driver_unregister(AuxiliaryDriver *driver);

int ida_alloc(NumberAllocator *numbers);
void ida_free(NumberAllocator *numbers, unsigned number);
bool boot_cpu_has(CpuFeature feature);
}

// Zeroed memory that lives as long as the device is bound to its driver.
template <typename T> T *managed(Device *device) { return static_cast<T *>(devm_kzalloc(device, sizeof(T))); }
