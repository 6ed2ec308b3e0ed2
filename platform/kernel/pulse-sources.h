#pragma once
// The pulse-per-second subsystem: sources announce themselves here and report the edges they see.
#include "platform/kernel/devices.h"

#include <time.h>

constexpr int PPS_CAPTUREASSERT = 0x1;
constexpr int PPS_CANWAIT = 0x100;
constexpr int PPS_CANPOLL = 0x200;
constexpr int PPS_TSFMT_TSPEC = 0x1000;

struct PpsDevice;

struct PpsSource {
    char name[32];
    char path[32];
    int mode;
    int (*poll)(PpsDevice *pps, bool on); // switches the source on and off
    Module *owner;
    Device *device;
};

struct PpsDevice {
    PpsSource source;
    bool enabled; // kept by the source's driver
};

struct PpsEventTime {
    timespec real;
};

extern "C" {
PpsDevice *pps_register_source(const PpsSource *source, int default_mode);
void pps_unregister_source(PpsDevice *pps);
void pps_event(PpsDevice *pps, const PpsEventTime *time, int event, void *data);
}
