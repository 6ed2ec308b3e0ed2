#pragma once
// Whether the machine runs on mains power, and whether its battery is nearly empty. Doubt counts as mains
// power.
#include "fundamental/api.h"

struct cv_device;
struct cv_device_enumerator;

CV_API_BEGIN
// 1 or 0; negative when the power supplies can't be listed.
int on_ac_power(void);
int battery_is_discharging_and_low(void);

// The batteries of this machine, not those of a mouse, and how full one is: 0 to 100.
int battery_enumerator_new(cv_device_enumerator **ret);
int battery_read_capacity_percentage(cv_device *device);
CV_API_END
