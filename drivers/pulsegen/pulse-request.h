#pragma once
// A pulse block and the one request function through which a function driver reads and programs it.
#include "platform/kernel/locks.h"

#include <stdint.h>

// Offsets of the 64-bit registers from the start of the block's window.
struct PulseRegisters {
    uint32_t control;
    uint32_t compare;
    uint32_t reserved;
    uint32_t time_capture;
    uint32_t event_count_capture;
};

enum PulsegenMode : uint32_t { PULSEGEN_GENERATOR, PULSEGEN_CLIENT };

enum PulsegenRequestCode : uint32_t {
    PULSEGEN_REQ_READ,        // the register at `reg` into `value`
    PULSEGEN_REQ_COMPV_WRITE, // `value` into the compare register
    PULSEGEN_REQ_CTL_WRITE,   // `value` into the control register
    PULSEGEN_REQ_ENABLE,
    PULSEGEN_REQ_DISABLE,   // `value` receives the new control register
    PULSEGEN_REQ_CONFIGURE, // programs the block for `mode` and enables it
};

struct PpsOpsRequest {
    uint32_t code;
    uint32_t reg;
    uint64_t value;
    uint32_t mode;
};

struct PulsegenDevice;

// Called with the block's lock held.
struct PulsegenOperations {
    uint64_t (*read)(const PulsegenDevice *block, uint32_t reg);
    void (*compare_write)(PulsegenDevice *block, uint64_t value);
    void (*control_write)(PulsegenDevice *block, uint64_t value);
    void (*enable)(PulsegenDevice *block);
    uint64_t (*disable)(PulsegenDevice *block);
    int (*configure)(PulsegenDevice *block, uint32_t mode);
};

struct PulsegenDevice {
    const PulseRegisters *registers;
    const PulsegenOperations *operations;
    volatile unsigned char *window;
    SpinLock lock;
    uint32_t id;
    uint32_t mode;
    bool enabled;
    Mutex mode_lock;
};

// 0, or -EINVAL for a request that makes no sense. May be called with interrupts off.
extern "C" int pps_ops_req(PulsegenDevice *block, PpsOpsRequest *request);
