// Platform driver of the time-aware IO block: binds to it, publishes it for the function driver of its mode,
// and carries out that driver's requests.
#include "drivers/pulsegen/pulse-request.h"
#include "platform/kernel/devices.h"

namespace {

constexpr uint64_t CONTROL_ENABLE = 0x1;
constexpr uint64_t CONTROL_CLIENT = 0x2;
constexpr uint64_t CONTROL_GENERATOR = 0x8;
constexpr uint64_t CONTROL_MODE_BITS = 0xe;

constexpr PulseRegisters pmc_data{
    .control = 0x00, .compare = 0x10, .reserved = 0x30, .time_capture = 0x20, .event_count_capture = 0x28};

constexpr const char *mode_names[]{"generator", "client"};

// What hangs on the platform device. At most one of the two auxiliary devices exists at a time.
struct PulsegenAuxDevices {
    AuxiliaryDevice *by_mode[2];
    PulsegenDevice *block;
};

NumberAllocator pgn_ida;

template <typename Width> volatile Width &at(const PulsegenDevice *block, uint32_t offset) {
    return *reinterpret_cast<volatile Width *>(block->window + offset);
}

// The register may count on between the two halves: the high one has to stay the same around the low one.
uint64_t pulsegen_read(const PulsegenDevice *block, uint32_t reg) {
    for (uint32_t high = at<uint32_t>(block, reg + 4);;) {
        const uint32_t low = at<uint32_t>(block, reg);
        const uint32_t high_again = at<uint32_t>(block, reg + 4);
        if (high == high_again)
            return (uint64_t) high << 32 | low;
        high = high_again;
    }
}

void pps_compv_write(PulsegenDevice *block, uint64_t value) {
    const uint32_t reg = block->registers->compare;
    at<uint32_t>(block, reg + 4) = (uint32_t) (value >> 32);
    at<uint32_t>(block, reg) = (uint32_t) value;
}

void pps_ctl_write(PulsegenDevice *block, uint64_t value) {
    at<uint64_t>(block, block->registers->control) = value;
}

void pulsegen_enable(PulsegenDevice *block) {
    pps_ctl_write(block, pulsegen_read(block, block->registers->control) | CONTROL_ENABLE);
    block->enabled = true;
}

uint64_t pulsegen_disable(PulsegenDevice *block) {
    const uint64_t control = pulsegen_read(block, block->registers->control) & ~CONTROL_ENABLE;
    pps_compv_write(block, 0);
    pps_ctl_write(block, control);
    block->enabled = false;
    return control;
}

int pulsegen_configure(PulsegenDevice *block, uint32_t mode) {
    const uint64_t control = pulsegen_disable(block) & ~CONTROL_MODE_BITS;
    switch (mode) {
    case PULSEGEN_CLIENT:
        pps_ctl_write(block, control | CONTROL_CLIENT);
        break;
    case PULSEGEN_GENERATOR:
        pps_compv_write(block, 0);
        pps_ctl_write(block, control | CONTROL_GENERATOR);
        break;
    default:
        return -EINVAL;
    }
    pulsegen_enable(block);
    return 0;
}

constexpr PulsegenOperations pgn_ops{
    .read = pulsegen_read,
    .compare_write = pps_compv_write,
    .control_write = pps_ctl_write,
    .enable = pulsegen_enable,
    .disable = pulsegen_disable,
    .configure = pulsegen_configure,
};

} // namespace

int pps_ops_req(PulsegenDevice *block, PpsOpsRequest *request) {
    if (!block || !block->operations || !request)
        return -EINVAL;
    const PulsegenOperations &operations = *block->operations;
    InterruptsOff guard(block->lock);

    // Runs the operation if the block has it.
    const auto run = [&](auto operation, auto call) {
        if (!operation)
            return -EINVAL;
        call(operation);
        return 0;
    };
    switch (request->code) {
    case PULSEGEN_REQ_READ:
        if (request->reg == 0)
            return -EINVAL;
        return run(operations.read, [&](auto read) { request->value = read(block, request->reg); });
    case PULSEGEN_REQ_COMPV_WRITE:
        return run(operations.compare_write, [&](auto write) { write(block, request->value); });
    case PULSEGEN_REQ_CTL_WRITE:
        return run(operations.control_write, [&](auto write) { write(block, request->value); });
    case PULSEGEN_REQ_ENABLE:
        return run(operations.enable, [&](auto enable) { enable(block); });
    case PULSEGEN_REQ_DISABLE:
        return run(operations.disable, [&](auto disable) { request->value = disable(block); });
    case PULSEGEN_REQ_CONFIGURE:
        return operations.configure ? operations.configure(block, request->mode) : -EINVAL;
    default:
        return -EINVAL;
    }
}
EXPORT_SYMBOL_GPL(pps_ops_req, "PULSEGEN");

namespace {

PulsegenAuxDevices *aux_devices_of(Device *device) {
    return static_cast<PulsegenAuxDevices *>(device->driver_data);
}

void pulsegen_aux_release(Device *device) { kfree(OWNER_OF(device, AuxiliaryDevice, device)); }

// The block changes its mode only together with the device that stands for the mode.
int pulsegen_aux_create(PulsegenAuxDevices *devices, Device *parent, uint32_t mode) {
    auto *auxiliary = static_cast<AuxiliaryDevice *>(kzalloc(sizeof(AuxiliaryDevice)));
    if (!auxiliary)
        return -ENOMEM;
    auxiliary->name = mode_names[mode];
    auxiliary->id = devices->block->id;
    auxiliary->device.release = pulsegen_aux_release;
    auxiliary->device.parent = parent;
    auxiliary->device.platform_data = devices->block;

    if (const int r = auxiliary_device_init(auxiliary); r < 0) {
        kfree(auxiliary);
        return r;
    }
    if (const int r = auxiliary_device_add(auxiliary, "pulsegen_plat"); r < 0) {
        auxiliary_device_uninit(auxiliary);
        return r;
    }
    devices->by_mode[mode] = auxiliary;
    devices->block->mode = mode;
    return 0;
}

void pulsegen_aux_remove(PulsegenAuxDevices *devices, uint32_t mode) {
    AuxiliaryDevice *auxiliary = devices->by_mode[mode];
    if (!auxiliary)
        return;
    auxiliary_device_delete(auxiliary);
    auxiliary_device_uninit(auxiliary);
    devices->by_mode[mode] = nullptr;
}

ptrdiff_t pgn_mode_show(Device *device, const DeviceAttribute *, char *page) {
    return sysfs_emit(page, "%s\n", mode_names[aux_devices_of(device)->block->mode]);
}

ptrdiff_t pgn_mode_store(Device *device, const DeviceAttribute *, const char *text, size_t size) {
    int mode;
    if (const int r = kstrtoint(text, 0, &mode); r < 0)
        return r;
    if (mode != PULSEGEN_GENERATOR && mode != PULSEGEN_CLIENT)
        return -EINVAL;

    PulsegenAuxDevices *devices = aux_devices_of(device);
    PulsegenDevice *block = devices->block;
    Locked guard(block->mode_lock);
    if (devices->by_mode[mode])
        return (ptrdiff_t) size;
    if (block->enabled)
        return -EBUSY;
    pulsegen_aux_remove(devices, block->mode);
    const int r = pulsegen_aux_create(devices, device, (uint32_t) mode);
    return r < 0 ? r : (ptrdiff_t) size;
}

constexpr DeviceAttribute pgn_mode{"pgn_mode", 0644, pgn_mode_show, pgn_mode_store};
constexpr const DeviceAttribute *pulsegen_attributes[]{&pgn_mode, nullptr};
constexpr AttributeGroup pulsegen_attr_group{nullptr, pulsegen_attributes};

constexpr AcpiDeviceId pulsegen_acpi_match[]{{"VRKC1023", &pmc_data}, {"VRKC1024", &pmc_data}, {}};

int pulsegen_probe(PlatformDevice *platform) {
    Device *device = &platform->device;
    if (!boot_cpu_has(X86_FEATURE_TSC_KNOWN_FREQ) || !boot_cpu_has(X86_FEATURE_ART)) {
        dev_err(device, "TSC/ART is not enabled");
        return -ENODEV;
    }
    const AcpiDeviceId *match = acpi_match_device(pulsegen_acpi_match, device);
    if (!match) {
        dev_err(device, "No node entry in ACPI table\n");
        return -ENODEV;
    }

    auto *devices = managed<PulsegenAuxDevices>(device);
    auto *block = managed<PulsegenDevice>(device);
    if (!devices || !block)
        return -ENOMEM;
    devices->block = block;
    device->driver_data = devices;
    block->registers = static_cast<const PulseRegisters *>(match->driver_data);
    block->operations = &pgn_ops;
    spin_lock_init(&block->lock);
    mutex_init(&block->mode_lock);

    const Resource *memory = platform_get_memory(platform, 0);
    if (!memory) {
        dev_err(device, "Failed to get memory region\n");
        return -EINVAL;
    }
    void *window = devm_ioremap_resource(device, memory);
    if (is_error(window))
        return error_of(window);
    block->window = static_cast<volatile unsigned char *>(window);

    const int id = ida_alloc(&pgn_ida);
    if (id < 0) {
        dev_err(device, "ida out of range %d\n", id);
        return id;
    }
    block->id = (uint32_t) id;

    int r = pulsegen_aux_create(devices, device, PULSEGEN_GENERATOR);
    if (r < 0)
        dev_err(device, "aux device creation failed\n");
    else
        r = sysfs_create_group(device, &pulsegen_attr_group);
    if (r < 0) {
        pulsegen_aux_remove(devices, PULSEGEN_GENERATOR);
        ida_free(&pgn_ida, block->id);
    }
    return r;
}

void pulsegen_remove(PlatformDevice *platform) {
    PulsegenAuxDevices *devices = aux_devices_of(&platform->device);
    sysfs_remove_group(&platform->device, &pulsegen_attr_group);
    pulsegen_aux_remove(devices, PULSEGEN_GENERATOR);
    pulsegen_aux_remove(devices, PULSEGEN_CLIENT);
    ida_free(&pgn_ida, devices->block->id);
}

PlatformDriver pulsegen_plat{.name = "pulsegen_plat",
                             .probe = pulsegen_probe,
                             .remove = pulsegen_remove,
                             .acpi_ids = pulsegen_acpi_match};

int start() { return platform_driver_register(&pulsegen_plat, &__this_module); }

void stop() { platform_driver_unregister(&pulsegen_plat); }

} // namespace

MODULE("pulsegen_plat", start, stop);
MODULE_INFO("license=GPL");
MODULE_INFO("description=Vorak PMC Time-Aware IO Platform Driver");
MODULE_INFO("alias=acpi*:VRKC1023:*");
MODULE_INFO("alias=acpi*:VRKC1024:*");
MODULE_INFO("depends=");
