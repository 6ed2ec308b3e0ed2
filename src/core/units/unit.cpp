#include "core/units/unit.h"

#include "basic/process/process-facts.h"
#include "basic/text/environment-block.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "basic/units/unit-names.h"
#include "basic/users/user-identity.h"
#include "core/control-groups/cgroup-accounting.h"
#include "core/execution/kill-settings.h"
#include "core/manager/manager.h"
#include "core/units/unit-queues.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-id128/identifier.h"

#include <initializer_list>
#include <stdlib.h>

static constexpr unsigned MANAGER_MAX_NAMES = 131072;

const UnitVTable *const unit_vtable[_UNIT_TYPE_MAX] = {
    /* UNIT_SERVICE */ &service_vtable,
    /* UNIT_MOUNT */ &mount_vtable,
    /* UNIT_SWAP */ &swap_vtable,
    /* UNIT_SOCKET */ &socket_vtable,
    /* UNIT_TARGET */ &target_vtable,
    /* UNIT_DEVICE */ &device_vtable,
    /* UNIT_AUTOMOUNT */ &automount_vtable,
    /* UNIT_TIMER */ &timer_vtable,
    /* UNIT_PATH */ &path_vtable,
    /* UNIT_SLICE */ &slice_vtable,
    /* UNIT_SCOPE */ &scope_vtable,
};

static constexpr NameTable<CollectMode, _COLLECT_MODE_MAX> collect_modes{{
    {COLLECT_INACTIVE, "inactive"},
    {COLLECT_INACTIVE_OR_FAILED, "inactive-or-failed"},
}};
DEFINE_NAMES(collect_mode, CollectMode, collect_modes);

// ---- Creation ----

Unit *unit_new(Manager *m, size_t size) {
    check(size >= sizeof(Unit));
    auto *u = static_cast<Unit *>(calloc(1, size));
    if (!u)
        return nullptr;
    u->manager = m;
    u->type = _UNIT_TYPE_INVALID;
    u->default_dependencies = true;
    u->unit_file_state = _UNIT_FILE_STATE_INVALID;
    u->unit_file_preset = -1;
    u->on_success_job_mode = JOB_FAIL;
    u->on_failure_job_mode = JOB_REPLACE;
    u->cgroup_control_inotify_wd = u->cgroup_memory_inotify_wd = -1;
    u->job_timeout = u->job_running_timeout = USEC_INFINITY;
    u->ref_uid = UID_INVALID;
    u->ref_gid = GID_INVALID;
    u->cpu_usage_last = NSEC_INFINITY;
    unit_reset_memory_accounting_last(u);
    unit_reset_io_accounting_last(u);
    u->cgroup_invalidated_mask |= CGROUP_MASK_BPF_FIREWALL;
    u->failure_action_exit_status = u->success_action_exit_status = -1;
    u->programs = {};
    u->last_section_private = -1;
    u->start_ratelimit = {m->defaults.start_limit_interval_usec, m->defaults.start_limit_burst, 0, 0};
    u->auto_start_stop_ratelimit = {10 * USEC_PER_SEC, 16, 0, 0};
    return u;
}

int unit_new_for_name(Manager *m, size_t size, const char *name, Unit **ret) {
    OwnedUnit u(unit_new(m, size));
    if (!u)
        return -ENOMEM;
    TRY(unit_add_name(u.get(), name));
    *ret = u.release();
    return 0;
}

// The first name decides on the type, and so on which parts the unit has.
static void unit_init(Unit *u) {
    const UnitDefaults &defaults = u->manager->defaults;
    if (CGroupContext *c = unit_get_cgroup_context(u)) {
        cgroup_context_init(c);
        c->cpu_accounting = defaults.cpu_accounting;
        c->io_accounting = defaults.io_accounting;
        c->blockio_accounting = defaults.blockio_accounting;
        c->memory_accounting = defaults.memory_accounting;
        c->tasks_accounting = defaults.tasks_accounting;
        c->ip_accounting = defaults.ip_accounting;
        if (u->type != UNIT_SLICE)
            c->tasks_max = defaults.tasks_max;
        c->memory_pressure_watch = defaults.memory_pressure_watch;
        c->memory_pressure_threshold_usec = defaults.memory_pressure_threshold_usec;
    }
    if (ExecContext *c = unit_get_exec_context(u)) {
        exec_context_init(c);
        if (defaults.oom_score_adjust_set) {
            c->oom_score_adjust = defaults.oom_score_adjust;
            c->oom_score_adjust_set = true;
        }
        if (MANAGER_IS_SYSTEM(u->manager))
            c->keyring_mode = EXEC_KEYRING_SHARED;
        else {
            c->keyring_mode = EXEC_KEYRING_INHERIT;
            (void) get_process_umask(0, &c->umask);
        }
    }
    if (KillContext *c = unit_get_kill_context(u))
        kill_context_init(c);
    if (UNIT_VTABLE(u)->init)
        UNIT_VTABLE(u)->init(u);
}

// ---- Names ----

bool unit_has_name(const Unit *u, const char *name) {
    return streq(name, u->id) || set_contains(u->aliases, name);
}

// A template stands for the instance that the unit is.
static int name_for(const Unit *u, const char *name, OwnedString *ret) {
    if (unit_name_is_valid(name, UNIT_NAME_TEMPLATE)) {
        if (!u->instance)
            return -EINVAL;
        return unit_name_replace_instance(name, u->instance, Out(*ret));
    }
    *ret = TRY_NEW(copy_text(name));
    return 0;
}

int unit_add_name(Unit *u, const char *text) {
    Manager *m = u->manager;
    constexpr int invalid = -EINVAL, taken = -EEXIST;
    OwnedString name, instance;
    if (const int r = name_for(u, text, &name); r < 0) {
        if (!u->instance)
            return log_unit_debug_errno(u, r, "instance is not set when adding name '%s': %m", text);
        return log_unit_debug_errno(u, r, "failed to build instance name from '%s': %m", text);
    }
    if (unit_has_name(u, name.get()))
        return 0;
    if (hashmap_contains(m->units, name.get()))
        return log_unit_debug_errno(u, taken, "unit already exist when adding name '%s': %m", name.get());
    if (!unit_name_is_valid(name.get(), UNIT_NAME_PLAIN | UNIT_NAME_INSTANCE))
        return log_unit_debug_errno(u, invalid, "name '%s' is invalid: %m", name.get());

    const UnitType type = unit_name_to_type(name.get());
    if (type < 0)
        return log_unit_debug_errno(u, invalid, "failed to derive unit type from name '%s': %m", name.get());
    if (u->type >= 0 && type != u->type)
        return log_unit_debug_errno(u, invalid,
                                    "unit type is illegal: u->type(%d) and t(%d) for name '%s': %m", u->type,
                                    type, name.get());
    if (const int r = unit_name_to_instance(name.get(), Out(instance)); r < 0)
        return log_unit_debug_errno(u, r, "failed to extract instance from name '%s': %m", name.get());
    if (instance && !unit_type_may_template(type))
        return log_unit_debug_errno(u, invalid, "templates are not allowed for name '%s': %m", name.get());
    if (u->type >= 0 && !streq(u->instance, instance.get()))
        return log_unit_debug_errno(u, invalid,
                                    "cannot add name %s, the instances don't match (\"%s\" != \"%s\").",
                                    name.get(), or_none(instance.get()), or_none(u->instance));
    if (u->id && !unit_type_may_alias(type))
        return log_unit_debug_errno(u, taken, "cannot add name %s, aliases are not allowed for %s units.",
                                    name.get(), unit_type_to_string(type));
    if (hashmap_size(m->units) >= MANAGER_MAX_NAMES)
        return log_unit_warning_errno(u, -E2BIG, "cannot add name, manager has too many units: %m");

    if (const int r = hashmap_ensure_put(&m->units, &string_hash_ops, name.get(), u); r < 0)
        return log_unit_debug_errno(u, r, "add unit to hashmap failed for name '%s': %m", name.get());
    if (u->id) {
        if (const int r = set_ensure_put(&u->aliases, &string_hash_ops_free, name.get()); r < 0) {
            hashmap_remove(m->units, name.get());
            return r;
        }
        (void) name.release();
    } else {
        u->type = type;
        u->id = name.release();
        u->instance = instance.release();
        list_prepend<&Unit::units_by_type>(m->units_by_type[type], u);
        unit_init(u);
    }
    unit_add_to_dbus_queue(u);
    return 0;
}

int unit_choose_id(Unit *u, const char *text) {
    OwnedString name;
    TRY(name_for(u, text, &name));
    if (streq(u->id, name.get()))
        return 0;
    char *alias = set_get<char>(u->aliases, name.get());
    if (!alias)
        return -ENOENT;
    if (u->id)
        TRY(set_remove_and_put(u->aliases, alias, u->id));
    else
        set_remove(u->aliases, alias);
    u->id = alias;
    unit_add_to_dbus_queue(u);
    return 0;
}

int unit_set_description(Unit *u, const char *description) {
    // It may be a path, which can have any bytes, and lists of units can't.
    const OwnedString valid(TRY_NEW(utf8_escape_invalid(or_empty(description))));
    if (TRY(free_and_strdup(&u->description, null_if_empty(valid.get()))) > 0)
        unit_add_to_dbus_queue(u);
    return 0;
}

const char *unit_description(const Unit *u) { return u->description ? u->description : or_none(u->id); }

char *unit_dbus_path(Unit *u) { return u->id ? unit_dbus_path_from_name(u->id) : nullptr; }

char *unit_dbus_path_invocation_id(Unit *u) {
    return cv_id128_is_null(u->invocation_id) ? nullptr : unit_dbus_path_from_name(u->invocation_id_string);
}

int set_unit_path(const char *path) { return setenv("CORVANE_UNIT_PATH", path, 1) < 0 ? -errno : 0; }

// ---- Parts ----

template <typename Part> static Part *unit_part(const Unit *u, size_t UnitVTable::*offset) {
    if (u->type < 0 || !(UNIT_VTABLE(u)->*offset))
        return nullptr;
    return reinterpret_cast<Part *>(reinterpret_cast<uintptr_t>(u) + UNIT_VTABLE(u)->*offset);
}

ExecContext *unit_get_exec_context(const Unit *u) {
    return unit_part<ExecContext>(u, &UnitVTable::exec_context_offset);
}
KillContext *unit_get_kill_context(const Unit *u) {
    return unit_part<KillContext>(u, &UnitVTable::kill_context_offset);
}
CGroupContext *unit_get_cgroup_context(const Unit *u) {
    return unit_part<CGroupContext>(u, &UnitVTable::cgroup_context_offset);
}
ExecRuntime *unit_get_exec_runtime(const Unit *u) {
    ExecRuntime **runtime = unit_part<ExecRuntime *>(u, &UnitVTable::exec_runtime_offset);
    return runtime ? *runtime : nullptr;
}

bool unit_log_level_test(const Unit *u, int level) {
    const ExecContext *c = unit_get_exec_context(u);
    return !c || c->log_level_max < 0 || (level & LOG_PRIMASK) <= c->log_level_max;
}

bool unit_type_supported(UnitType type) {
    enum : int8_t { UNKNOWN, ENABLED, DISABLED };
    static int8_t setting[_UNIT_TYPE_MAX];
    check(type >= 0 && type < _UNIT_TYPE_MAX);
    if (setting[type] == UNKNOWN) {
        const OwnedString variable = strjoin("CORVANE_SUPPORT_", unit_type_to_string(type));
        if (!variable)
            return true; // asked again when there is memory
        ascii_strupper(variable.get());
        const int enabled = getenv_bool(variable.get());
        if (enabled < 0 && enabled != -ENXIO)
            (void) log_debug_errno(enabled, "Failed to parse $%s, ignoring: %m", variable.get());
        setting[type] = enabled == 0 ? DISABLED : ENABLED;
    }
    if (setting[type] == DISABLED)
        return false;
    return !unit_vtable[type]->supported || unit_vtable[type]->supported();
}

// ---- References ----

Unit *unit_ref_set(UnitRef *ref, Unit *source, Unit *target) {
    unit_ref_unset(ref);
    ref->source = source;
    ref->target = target;
    list_prepend<&UnitRef::refs_by_target>(target->refs_by_target, ref);
    return target;
}

void unit_ref_unset(UnitRef *ref) {
    if (!ref->target)
        return;
    // Nothing may hold the target any more.
    unit_add_to_gc_queue(ref->target);
    list_remove<&UnitRef::refs_by_target>(ref->target->refs_by_target, ref);
    *ref = {};
}

Unit *unit_follow_merge(Unit *u) {
    while (u->load_state == UNIT_MERGED)
        u = u->merged_into;
    return u;
}
