#pragma once
// What triggered the start of a unit: its processes learn it from their environment.
#include "core/units/unit.h"

CV_API_BEGIN
ActivationDetails *activation_details_new(Unit *trigger_unit);
ActivationDetails *activation_details_ref(ActivationDetails *details);
ActivationDetails *activation_details_unref(ActivationDetails *details);
void activation_details_serialize(const ActivationDetails *details, FILE *f);
int activation_details_deserialize(const char *key, const char *value, ActivationDetails **details);
// The number of variables or pairs that were added.
int activation_details_append_env(const ActivationDetails *details, char ***strv);
int activation_details_append_pair(const ActivationDetails *details, char ***strv);
CV_API_END
