#pragma once
// Whether the machine runs on mains power, and whether its battery is nearly empty. Doubt counts as mains
// power.
#include "fundamental/api.h"

CV_API_BEGIN
// 1 or 0; negative when the power supplies can't be listed.
int on_ac_power(void);
int battery_is_discharging_and_low(void);
CV_API_END
