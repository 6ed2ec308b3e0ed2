#pragma once
// Presets: the policy of which units are enabled by default. Lines such as "enable a.service" or "disable *"
// stand in files of the administrator and the vendor; the first rule that fits a unit decides.
#include "shared/install/unit-enablement.h"

enum PresetAction : int {
    PRESET_UNKNOWN,
    PRESET_ENABLE,
    PRESET_DISABLE,
    PRESET_IGNORE,
    _PRESET_ACTION_MAX,
    _PRESET_ACTION_INVALID = -EINVAL,
};

enum UnitFilePresetMode : int {
    UNIT_FILE_PRESET_FULL,
    UNIT_FILE_PRESET_ENABLE_ONLY,
    UNIT_FILE_PRESET_DISABLE_ONLY,
    _UNIT_FILE_PRESET_MODE_MAX,
    _UNIT_FILE_PRESET_MODE_INVALID = -EINVAL,
};

struct UnitFilePresetRule {
    char *pattern;
    PresetAction action;
    char **instances; // of a template: those that are enabled
};

// The caller keeps this for as long as the rules shall not be read again. It begins as zeros.
struct UnitFilePresets {
    UnitFilePresetRule *rules;
    size_t n_rules;
    bool initialized;
};

CV_API_BEGIN
int read_presets(RuntimeScope scope, const char *root_dir, UnitFilePresets *presets);
void unit_file_presets_done(UnitFilePresets *presets);

// For a template the rule can name instances: these are the units to enable then. A negative result is
// -ENOMEM.
PresetAction query_presets(const char *name, const UnitFilePresets *presets, char ***ret_instances);
PresetAction unit_file_query_preset(RuntimeScope scope, const char *root_dir, const char *name,
                                    UnitFilePresets *cache);

// These return the number of units that have links afterwards.
int unit_file_preset(RuntimeScope scope, UnitFileFlags flags, const char *root_dir, char **names,
                     UnitFilePresetMode mode, InstallChange **changes, size_t *n_changes);
int unit_file_preset_all(RuntimeScope scope, UnitFileFlags flags, const char *root_dir,
                         UnitFilePresetMode mode, InstallChange **changes, size_t *n_changes);

const char *preset_action_past_tense_to_string(PresetAction action);
DECLARE_NAMES(unit_file_preset_mode, UnitFilePresetMode);
CV_API_END
