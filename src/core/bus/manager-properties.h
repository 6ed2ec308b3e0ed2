#pragma once
// Properties of the manager that are more than one of its fields, and those that clients may set.
#include "shared/bus/property-values.h"

CV_PROPERTY_GETTER(show_version);
CV_PROPERTY_GETTER(show_features);
CV_PROPERTY_GETTER(show_virtualization);
CV_PROPERTY_GETTER(show_confidential_virtualization);
CV_PROPERTY_GETTER(show_architecture);
CV_PROPERTY_GETTER(show_taints);
CV_PROPERTY_GETTER(show_count); // of a Hashmap * or Set *
CV_PROPERTY_GETTER(show_progress);
CV_PROPERTY_GETTER(show_environment);
CV_PROPERTY_GETTER(show_confirm_spawn);
CV_PROPERTY_GETTER(show_status_output);
CV_PROPERTY_GETTER(show_system_state);
CV_PROPERTY_GETTER(show_watchdog_device);
CV_PROPERTY_GETTER(show_watchdog_governor);
CV_PROPERTY_GETTER(show_default_abort_timeout);
CV_PROPERTY_GETTER(show_default_oom_score);
CV_PROPERTY_GETTER(show_timer_slack);

CV_PROPERTY_SETTER(set_watchdog_governor);
CV_PROPERTY_SETTER(set_log_level);
CV_PROPERTY_SETTER(set_log_target);
