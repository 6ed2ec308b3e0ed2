#pragma once
// What triggered the start of a unit: its processes learn it from their environment.
#include "core/units/unit.h"
#include "fundamental/ownership.h"

// The types that trigger others keep more behind this head.
struct ActivationDetails {
    unsigned n_ref;
    UnitType trigger_unit_type;
    char *trigger_unit_name;
};

// An operation that is NULL has nothing to do.
struct ActivationDetailsVTable {
    size_t object_size;
    void (*init)(ActivationDetails *details, Unit *trigger_unit);
    void (*done)(ActivationDetails *details);
    void (*serialize)(const ActivationDetails *details, FILE *f);
    int (*deserialize)(const char *key, const char *value, ActivationDetails **details);
    int (*append_env)(const ActivationDetails *details, char ***strv);
    int (*append_pair)(const ActivationDetails *details, char ***strv);
};

CV_API_BEGIN
extern const ActivationDetailsVTable *const activation_details_vtable[_UNIT_TYPE_MAX];
extern const ActivationDetailsVTable activation_details_timer_vtable, activation_details_path_vtable;

ActivationDetails *activation_details_new(Unit *trigger_unit);
ActivationDetails *activation_details_ref(ActivationDetails *details);
ActivationDetails *activation_details_unref(ActivationDetails *details);
void activation_details_serialize(const ActivationDetails *details, FILE *f);
int activation_details_deserialize(const char *key, const char *value, ActivationDetails **details);
// The number of variables or pairs that were added.
int activation_details_append_env(const ActivationDetails *details, char ***strv);
int activation_details_append_pair(const ActivationDetails *details, char ***strv);
CV_API_END

using OwnedActivationDetails = Owned<ActivationDetails, activation_details_unref>;
