#include "shared/install/unit-presets.h"

#include "basic/files/config-lists.h"
#include "basic/files/line-reading.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/streams.h"
#include "basic/log/log-records.h"
#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "basic/units/unit-names.h"
#include "fundamental/result.h"
#include "shared/config/config-files.h"
#include "shared/install/unit-enablement-internal.h"

#include <fnmatch.h>

static constexpr NameTable<PresetAction, _PRESET_ACTION_MAX> actions{{
    {PRESET_UNKNOWN, "unknown"},
    {PRESET_ENABLE, "enabled"},
    {PRESET_DISABLE, "disabled"},
    {PRESET_IGNORE, "ignored"},
}};
const char *preset_action_past_tense_to_string(PresetAction action) { return actions.name(action); }

static constexpr NameTable<UnitFilePresetMode, _UNIT_FILE_PRESET_MODE_MAX> modes{{
    {UNIT_FILE_PRESET_FULL, "full"},
    {UNIT_FILE_PRESET_ENABLE_ONLY, "enable-only"},
    {UNIT_FILE_PRESET_DISABLE_ONLY, "disable-only"},
}};
DEFINE_NAMES(unit_file_preset_mode, UnitFilePresetMode, modes);

static constexpr const char *system_directories[] = {
    "/etc/corvane/system-preset", "/run/corvane/system-preset", "/usr/local/lib/corvane/system-preset",
    "/usr/lib/corvane/system-preset", nullptr};
static constexpr const char *user_directories[] = {"/etc/corvane/user-preset", "/run/corvane/user-preset",
                                                   "/usr/local/lib/corvane/user-preset",
                                                   "/usr/lib/corvane/user-preset", nullptr};

static void clear_rule(UnitFilePresetRule *rule) {
    free(rule->pattern);
    strv_free(rule->instances);
}

void unit_file_presets_done(UnitFilePresets *presets) {
    if (!presets)
        return;
    for (size_t i = 0; i < presets->n_rules; i++)
        clear_rule(&presets->rules[i]);
    free(presets->rules);
    *presets = {};
}

namespace {

struct OwnedPresets : UnitFilePresets {
    OwnedPresets() : UnitFilePresets{} {}
    OwnedPresets(const OwnedPresets &) = delete;
    ~OwnedPresets() { unit_file_presets_done(this); }
};

} // namespace

// "enable PATTERN", or "enable TEMPLATE INSTANCE..."
static int parse_enable_rule(const char *rest, UnitFilePresetRule *ret) {
    OwnedString pattern;
    OwnedStrings instances;
    if (TRY(extract_first_word(&rest, Out(pattern), nullptr, EXTRACT_RETAIN_ESCAPE)) == 0)
        return -EINVAL;
    if (!is_empty(rest)) {
        if (!unit_name_is_valid(pattern.get(), UNIT_NAME_TEMPLATE))
            return -EINVAL;
        TRY(strv_split(Out(instances), rest, WHITESPACE));
        for (const char *instance : each_string(instances))
            if (!unit_instance_is_valid(instance))
                return -EINVAL;
    }
    *ret = {pattern.release(), PRESET_ENABLE, instances.release()};
    return 0;
}

// 1 with a rule, 0 for a line that begins with another word.
static int parse_rule(const char *line, UnitFilePresetRule *ret) {
    if (const char *rest = first_word(line, "enable")) {
        TRY(parse_enable_rule(rest, ret));
        return 1;
    }
    const char *rest = first_word(line, "disable");
    const PresetAction action = rest ? PRESET_DISABLE : PRESET_IGNORE;
    if (!rest && !(rest = first_word(line, "ignore")))
        return 0;
    *ret = {TRY_NEW(strdup(rest)), action, nullptr};
    return 1;
}

static int read_preset_file(const char *path, const char *root_dir, UnitFilePresets *presets) {
    OwnedStream stream;
    int r = TRY(open_config_file_if_any(path, root_dir, Out(stream)));
    if (r == 0)
        return 0;
    for (unsigned number = 1;; number++) {
        OwnedString line;
        if (TRY(read_stripped_line(stream.get(), LONG_LINE_MAX, Out(line))) == 0)
            return 0;
        if (is_empty(line.get()) || strchr("#;", *line.get()))
            continue;
        UnitFilePresetRule rule;
        r = parse_rule(line.get(), &rule);
        if (r == -ENOMEM)
            return r;
        if (r <= 0)
            (void) log_syntax(nullptr, LOG_WARNING, path, number, r, "Couldn't parse line '%s'. Ignoring.",
                              line.get());
        else if (!greedy_append(presets->rules, presets->n_rules, rule)) {
            clear_rule(&rule);
            return -ENOMEM;
        }
    }
}

int read_presets(RuntimeScope scope, const char *root_dir, UnitFilePresets *presets) {
    check(presets);
    OwnedStrings files;
    TRY(conf_files_list_strv(Out(files), ".preset", root_dir, ConfFilesFlags{},
                             scope == RUNTIME_SCOPE_SYSTEM ? system_directories : user_directories));
    OwnedPresets read;
    for (const char *file : each_string(files))
        TRY(read_preset_file(file, root_dir, &read));
    read.initialized = true;
    unit_file_presets_done(presets);
    *presets = read;
    static_cast<UnitFilePresets &>(read) = {};
    return 0;
}

// 1 when the rule names instances and the unit is one of them, or their template, which gives them all.
static int match_instances(const UnitFilePresetRule *rule, const char *name, strv *ret_instances) {
    OwnedString template_name, instance;
    const int r = unit_name_template(name, Out(template_name));
    if (r < 0)
        return r == -ENOMEM ? r : 0;
    if (!streq(template_name.get(), rule->pattern))
        return 0;
    if (TRY(unit_name_to_instance(name, Out(instance))) == UNIT_NAME_INSTANCE)
        return strv_contains(rule->instances, instance.get());
    OwnedStrings names;
    for (const char *wanted : each_string(rule->instances)) {
        OwnedString unit;
        TRY(unit_name_replace_instance(name, wanted, Out(unit)));
        TRY(strv_take(InOut(names), static_cast<OwnedString &&>(unit)));
    }
    *ret_instances = names.release();
    return 1;
}

static int match_rule(const UnitFilePresetRule *rule, const char *name, strv *ret_instances) {
    if (ret_instances && rule->instances && TRY(match_instances(rule, name, ret_instances)) > 0)
        return 1;
    return fnmatch(rule->pattern, name, FNM_NOESCAPE) == 0;
}

PresetAction query_presets(const char *name, const UnitFilePresets *presets, char ***ret_instances) {
    check(name && presets);
    OwnedStrings instances;
    PresetAction action = PRESET_UNKNOWN;
    for (size_t i = 0; i < presets->n_rules && action == PRESET_UNKNOWN; i++) {
        const int r = match_rule(&presets->rules[i], name, ret_instances ? InOut(instances) : nullptr);
        if (r < 0)
            return static_cast<PresetAction>(r);
        if (r > 0)
            action = presets->rules[i].action;
    }
    switch (action) {
    case PRESET_DISABLE:
        log_debug("Preset files say disable %s.", name);
        break;
    case PRESET_IGNORE:
        log_debug("Preset files say ignore %s.", name);
        break;
    case PRESET_ENABLE:
        for (const char *instance : each_string(instances))
            log_debug("Preset files say enable %s.", instance);
        if (!instances)
            log_debug("Preset files say enable %s.", name);
        break;
    default:
        log_debug("Preset files don't specify rule for %s. Enabling.", name);
        action = PRESET_ENABLE;
    }
    if (ret_instances)
        *ret_instances = instances.release();
    return action;
}

PresetAction unit_file_query_preset(RuntimeScope scope, const char *root_dir, const char *name,
                                    UnitFilePresets *cache) {
    OwnedPresets own;
    UnitFilePresets *presets = cache ? cache : &own;
    if (!presets->initialized) {
        const int r = read_presets(scope, root_dir, presets);
        if (r < 0)
            return static_cast<PresetAction>(r);
    }
    return unit_name_is_valid(name, UNIT_NAME_ANY) ? query_presets(name, presets, nullptr)
                                                   : _PRESET_ACTION_INVALID;
}

namespace {

// Sorts units into those to enable and those to disable, and then does both.
class PresetRun {
public:
    PresetRun(RuntimeScope scope, UnitFileFlags flags, ChangeList changes)
        : scope_(scope), flags_(flags), changes_(changes), enable_(scope), disable_(scope) {}

    int begin(const char *root_dir);
    int sort(const char *name);
    int sort_all();
    int execute(UnitFilePresetMode mode);

private:
    int sort_directory(const char *path);

    const RuntimeScope scope_;
    const UnitFileFlags flags_;
    const ChangeList changes_;
    OwnedLookupPaths paths_;
    OwnedPresets presets_;
    const char *config_ = nullptr;
    InstallContext enable_, disable_;
};

int PresetRun::begin(const char *root_dir) {
    TRY(lookup_paths_init(&paths_, scope_, LookupPathsFlags{}, root_dir));
    config_ = flags_ & UNIT_FILE_RUNTIME ? paths_.runtime_config : paths_.persistent_config;
    return config_ ? read_presets(scope_, root_dir, &presets_) : -ENXIO;
}

int PresetRun::sort(const char *name) {
    if (install_context_knows(&enable_, name) || install_context_knows(&disable_, name))
        return 0;
    InstallContext lookup(scope_);
    InstallInfo *info;
    TRY(install_info_discover(&lookup, &paths_, name, SEARCH_FOLLOW_CONFIG_SYMLINKS, &info, changes_));
    if (!streq(name, info->name)) {
        log_debug("Skipping %s because it is an alias for %s.", name, info->name);
        return 0;
    }

    constexpr SearchFlags with_rules = SEARCH_LOAD | SEARCH_FOLLOW_CONFIG_SYMLINKS;
    OwnedStrings instances;
    switch (const PresetAction action = query_presets(name, &presets_, Out(instances))) {
    case PRESET_ENABLE:
        for (const char *instance : each_string(instances))
            TRY(install_info_discover_and_check(&enable_, &paths_, instance, with_rules, nullptr, changes_));
        return instances
                   ? 0
                   : install_info_discover_and_check(&enable_, &paths_, name, with_rules, nullptr, changes_);
    case PRESET_DISABLE:
        return install_info_discover(&disable_, &paths_, name, SEARCH_FOLLOW_CONFIG_SYMLINKS, nullptr,
                                     changes_);
    default:
        return action < 0 ? static_cast<int>(action) : 0;
    }
}

int PresetRun::sort_directory(const char *path) {
    OwnedDirectory directory;
    const int r = chase_and_opendir(path, paths_.root_dir, ChaseFlags{}, nullptr, Out(directory));
    if (r < 0)
        return r == -ENOENT ? 0 : r;
    const struct dirent *entry;
    while (TRY(next_visible_entry(directory.get(), &entry)) > 0) {
        if (!unit_name_is_valid(entry->d_name, UNIT_NAME_ANY) || !IN_SET(entry->d_type, DT_REG, DT_LNK))
            continue;
        // What is wrong with one unit doesn't keep the others from their presets.
        if (sort(entry->d_name) == -ENOMEM)
            return -ENOMEM;
    }
    return 0;
}

int PresetRun::sort_all() {
    for (const char *directory : each_string(paths_.search_path))
        TRY(sort_directory(directory));
    return 0;
}

int PresetRun::execute(UnitFilePresetMode mode) {
    int disabled = 0, enabled = 0;
    if (mode != UNIT_FILE_PRESET_ENABLE_ONLY) {
        OwnedSet marked;
        TRY(install_context_mark_for_removal(&disable_, &paths_, InOut(marked), changes_));
        disabled = remove_marked_symlinks(InOut(marked), config_, &paths_, false, changes_);
    }
    if (mode != UNIT_FILE_PRESET_DISABLE_ONLY)
        enabled = install_context_apply(&enable_, &paths_, flags_ | UNIT_FILE_IGNORE_AUXILIARY_FAILURE,
                                        config_, SEARCH_LOAD, changes_);
    return disabled < 0 ? disabled : enabled < 0 ? enabled : disabled + enabled;
}

} // namespace

int unit_file_preset(RuntimeScope scope, UnitFileFlags flags, const char *root_dir, char **names,
                     UnitFilePresetMode mode, InstallChange **changes, size_t *n_changes) {
    check(mode >= 0 && mode < _UNIT_FILE_PRESET_MODE_MAX);
    PresetRun run(scope, flags, {changes, n_changes});
    TRY(run.begin(root_dir));
    for (const char *name : each_string(names))
        TRY(run.sort(name));
    return run.execute(mode);
}

int unit_file_preset_all(RuntimeScope scope, UnitFileFlags flags, const char *root_dir,
                         UnitFilePresetMode mode, InstallChange **changes, size_t *n_changes) {
    check(mode >= 0 && mode < _UNIT_FILE_PRESET_MODE_MAX);
    PresetRun run(scope, flags, {changes, n_changes});
    TRY(run.begin(root_dir));
    TRY(run.sort_all());
    return run.execute(mode);
}
