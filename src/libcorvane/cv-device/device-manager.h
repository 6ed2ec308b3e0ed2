#pragma once
// The device manager as its clients see it: whether it is there, how loud it is, and waiting for it to finish
// a device.
#include "basic/time/time-units.h"
#include "fundamental/api.h"

struct cv_device;

CV_API_BEGIN
// False where /sys can't be written, as in containers: nobody manages devices there.
bool vorn_available(void);
int vorn_queue_is_empty(void); // 1 when all events have been dealt with

// Take the log level from the device manager's configuration, or from a text, which is changed.
int vorn_parse_config(void);
int vorn_set_max_log_level(char *text);

// Wait until the device is initialised, or until one with this node or link is. -ETIMEDOUT: not in time.
int device_wait_for_initialization(cv_device *device, const char *subsystem, usec_t timeout, cv_device **ret);
int device_wait_for_devlink(const char *path, const char *subsystem, usec_t timeout, cv_device **ret);
CV_API_END
