// How a new unit's processes run, set over the bus: as whom, with which priority and within which limits.
// The other subjects have files of their own.
#include "core/bus/execution-settings.h"

#include "basic/log/log-names.h"
#include "basic/process/io-priority.h"
#include "basic/process/process-facts.h"
#include "basic/system/resource-limits.h"
#include "basic/text/text-escape.h"
#include "basic/users/user-identity.h"
#include "core/bus/unit-settings.h"
#include "core/execution/system-call-actions.h"
#include "shared/confinement/secure-bits.h"

#include <algorithm>
#include <sched.h>
#include <syslog.h>

// ---- Numbers ----

static int name_errno(int error, char **ret) {
    *ret = TRY_NEW(strdup(error == SECCOMP_ERRNO_KILL ? "kill" : action_text(error).text));
    return 0;
}
static int name_numa_policy(int policy, char **ret) {
    *ret = TRY_NEW(strdup(mpol_to_string(policy)));
    return 0;
}

static void store_policy(ExecContext *c, int policy) {
    c->cpu_sched_policy = policy;
    c->cpu_sched_priority =
        std::clamp(c->cpu_sched_priority, sched_get_priority_min(policy), sched_get_priority_max(policy));
    c->cpu_sched_set = true;
}

// Processes without a class of their own are served like the others.
static void store_io_priority(ExecContext *c, int io_class, int level) {
    c->ioprio = io_class == IO_CLASS_NONE ? io_priority(IO_CLASS_BEST_EFFORT, IO_LEVEL_NORMAL)
                                          : io_priority(io_class, level);
    c->ioprio_set = true;
}

struct NumberSetting {
    const char *name;
    bool (*is_valid)(int value);
    const char *complaint;
    void (*store)(ExecContext *c, int value);
    int (*to_text)(int value, char **ret) = nullptr; // for the unit's file; NULL: as a number
};
template <int lowest, int highest> static bool within(int value) {
    return value >= lowest && value <= highest;
}
static constexpr NumberSetting numbers[] = {
    {"Nice", within<-20, 19>, "Invalid Nice value: %i",
     [](ExecContext *c, int value) {
         c->nice = value;
         c->nice_set = true;
     }},
    {"OOMScoreAdjust", within<-1000, 1000>, "OOM score adjust value out of range",
     [](ExecContext *c, int value) {
         c->oom_score_adjust = value;
         c->oom_score_adjust_set = true;
     }},
    {"CPUSchedulingPolicy",
     [](int policy) { return IN_SET(policy, SCHED_OTHER, SCHED_FIFO, SCHED_RR, SCHED_BATCH, SCHED_IDLE); },
     "Invalid CPU scheduling policy: %i", store_policy, sched_policy_to_string_alloc},
    {"CPUSchedulingPriority", within<0, 99>, "Invalid CPU scheduling priority: %i",
     [](ExecContext *c, int value) {
         c->cpu_sched_priority = value;
         c->cpu_sched_set = true;
     }},
    {"IOSchedulingClass", within<IO_CLASS_NONE, IO_CLASS_IDLE>, "Invalid IO scheduling class: %i",
     [](ExecContext *c, int value) { store_io_priority(c, value, io_priority_level(c->ioprio)); },
     ioprio_class_to_string_alloc},
    {"IOSchedulingPriority", within<0, 7>, "Invalid IO scheduling priority: %i",
     [](ExecContext *c, int value) { store_io_priority(c, io_priority_class(c->ioprio), value); }},
    {"NUMAPolicy", within<MPOL_DEFAULT, MPOL_LOCAL>, "Invalid NUMAPolicy value: %i",
     [](ExecContext *c, int value) { c->numa_policy.type = value; }, name_numa_policy},
    {"SecureBits", within<0, 4095>, "Invalid SecureBits setting: %i",
     [](ExecContext *c, int value) { c->secure_bits = value; }, secure_bits_to_string_alloc},
    {"SystemCallErrorNumber", [](int value) { return within<1, 4095>(value) || value == SECCOMP_ERRNO_KILL; },
     "Invalid SystemCallErrorNumber setting: %i", [](ExecContext *c, int value) { c->syscall_errno = value; },
     name_errno},
    {"LogLevelMax", within<LOG_EMERG, LOG_DEBUG>, "Invalid LogLevelMax setting: %i",
     [](ExecContext *c, int value) { c->log_level_max = value; }},
    {"SyslogLevel", within<LOG_EMERG, LOG_DEBUG>, "Log level value out of range",
     [](ExecContext *c, int value) { c->syslog_priority = (c->syslog_priority & LOG_FACMASK) | value; }},
    {"SyslogFacility", within<0, LOG_FAC(LOG_FACMASK)>, "Log facility value out of range",
     [](ExecContext *c, int value) { c->syslog_priority = value << 3 | LOG_PRI(c->syslog_priority); }},
};

static int set_number(const TransientSetting &setting, ExecContext *c) {
    for (const NumberSetting &number : numbers)
        if (setting.is(number.name)) {
            int value;
            TRY(cv_bus_message_read(setting.message, "i", &value));
            if (!number.is_valid(value))
                return setting.refuse(number.complaint, value);
            if (!setting.applies())
                return 1;
            OwnedString text;
            if (number.to_text)
                TRY(number.to_text(value, Out(text)));
            else
                text = TRY_NEW(format_text("%i", value));
            number.store(c, value);
            setting.write(or_empty(text.get()));
            return 1;
        }
    return 0;
}

static int set_wide_number(const TransientSetting &setting, ExecContext *c) {
    const bool is_filter = setting.is("CoredumpFilter");
    if (!is_filter && !setting.is("TimerSlackNSec"))
        return 0;
    uint64_t value;
    TRY(cv_bus_message_read(setting.message, "t", &value));
    if (!setting.applies())
        return 1;
    if (is_filter) {
        c->coredump_filter = value;
        c->coredump_filter_set = true;
        setting.write(TRY_NEW(format_text("0x%lx", value)).get());
    } else {
        c->timer_slack_nsec = value;
        setting.write(value == NSEC_INFINITY ? "infinity" : TRY_NEW(format_text("%lu", value)).get());
    }
    return 1;
}

// "LimitNOFILESoft" is the soft limit, "LimitNOFILE" the hard one.
static int set_resource_limit(const TransientSetting &setting, ExecContext *c) {
    const char *const name = startswith(setting.name, "Limit");
    if (!name)
        return 0;
    int resource = rlimit_from_string(name);
    const char *const soft = resource < 0 ? endswith(name, "Soft") : nullptr;
    if (soft)
        resource = rlimit_from_string(TRY_NEW(OwnedString(strndup(name, size_t(soft - name)))).get());
    if (resource < 0)
        return 0;

    rlim_t value;
    TRY(cv_bus_message_read(setting.message, "t", &value));
    if (!setting.applies())
        return 1;
    constexpr rlim_t every_nice_level = 40; // its reader knows no "infinity"
    if (resource == RLIMIT_NICE)
        value = std::min(value, every_nice_level);
    struct rlimit *&limit = c->rlimit[resource];
    if (!limit)
        limit = TRY_NEW(make_object(rlimit{value, value}));
    (soft ? limit->rlim_cur : limit->rlim_max) = value;
    OwnedString text;
    TRY(rlimit_format(limit, Out(text)));
    setting.write_line(TRY_NEW(strjoin("Limit", rlimit_to_string(resource))).get(), text.get());
    return 1;
}

// ---- Processors and memory nodes ----

static int set_bits(const TransientSetting &setting, const char *own, CPUSet &field) {
    if (!setting.is(own))
        return 0;
    const void *bits;
    size_t size;
    TRY(cv_bus_message_read_array(setting.message, 'y', &bits, &size));
    CPUSet added = {};
    TRY(cpu_set_from_dbus(static_cast<const uint8_t *>(bits), size, &added));
    const OnExit clean([&] { cpu_set_reset(&added); });
    if (!setting.applies())
        return 1;
    if (added.set)
        TRY(cpu_set_add_all(&field, &added));
    else
        cpu_set_reset(&field);
    const OwnedString text(TRY_NEW(cpu_set_to_string(&added)));
    setting.write(text.get());
    return 1;
}

// The processors can also be those of the memory nodes. In the unit's file one setting has both.
static int set_affinity(const TransientSetting &setting, ExecContext *c) {
    if (const int r = set_bits(setting, "CPUAffinity", c->cpu_affinity)) {
        if (r > 0 && setting.applies())
            c->cpu_affinity_from_numa = false;
        return r;
    }
    if (!setting.is("CPUAffinityFromNUMA"))
        return 0;
    int from_numa;
    TRY(cv_bus_message_read(setting.message, "b", &from_numa));
    if (!setting.applies())
        return 1;
    c->cpu_affinity_from_numa = from_numa;
    const OwnedString processors(from_numa ? strdup("numa") : cpu_set_to_string(&c->cpu_affinity));
    setting.write_line("CPUAffinity", TRY_NEW(processors.get()));
    return 1;
}

// ---- Texts ----

static int set_personality(const TransientSetting &setting, ExecContext *c) {
    if (!setting.is("Personality"))
        return 0;
    const char *name;
    TRY(cv_bus_message_read(setting.message, "s", &name));
    const unsigned long personality = personality_from_string(name);
    if (personality == PERSONALITY_INVALID)
        return setting.refuse("Invalid %s setting: %s", setting.name, name);
    if (setting.applies()) {
        c->personality = personality;
        setting.write(name);
    }
    return 1;
}

static int set_working_directory(const TransientSetting &setting, ExecContext *c) {
    if (!setting.is("WorkingDirectory"))
        return 0;
    const char *path;
    TRY(cv_bus_message_read(setting.message, "s", &path));
    const bool may_be_missing = *path == '-' && path[1];
    path += *path == '-';
    const bool is_home = streq(path, "~");
    if (*path && !is_home && !(is_setting_path(path) && is_setting_text(path)))
        return setting.refuse("WorkingDirectory= expects an absolute path or '~'");
    if (setting.applies()) {
        TRY(free_and_strdup(&c->working_directory, is_home ? nullptr : null_if_empty(path)));
        c->working_directory_home = is_home;
        c->working_directory_missing_ok = may_be_missing;
        setting.write(TRY_NEW(strjoin(may_be_missing ? "-" : "", path)).get(), UNIT_ESCAPE_SPECIFIERS);
    }
    return 1;
}

static int set_groups(const TransientSetting &setting, ExecContext *c) {
    if (!setting.is("SupplementaryGroups"))
        return 0;
    OwnedStrings groups;
    TRY(setting.read_words(groups));
    strv_remove(groups.get(), "");
    for (const char *group : each_string(groups))
        if (!valid_user_group_name(group, VALID_USER_ALLOW_NUMERIC | VALID_USER_RELAX | VALID_USER_WARN))
            return setting.refuse("Invalid supplementary group names");
    if (!setting.applies())
        return 1;
    if (strv_is_empty(groups.get()))
        c->supplementary_groups = strv_free(c->supplementary_groups);
    TRY(strv_extend_strv(&c->supplementary_groups, groups.get(), true));
    SettingLines lines(setting, setting.name);
    for (const char *group : each_string(c->supplementary_groups)) {
        const OwnedString word(TRY_NEW(protect_characters(group, WHITESPACE))); // the reader knows no quotes
        TRY(lines.add(word.get()));
    }
    TRY(lines.write());
    return 1;
}

// A label of a security module. With "-" in front it may be refused when the process starts.
struct Label {
    char *&text;
    bool &may_fail;

    int store(const TransientSetting &setting, const char *label, bool label_may_fail) const {
        TRY(setting.check_text(label));
        if (!setting.applies())
            return 1;
        TRY(free_and_strdup(&text, null_if_empty(label)));
        may_fail = *label && label_may_fail;
        setting.write(TRY_NEW(strjoin(may_fail ? "-" : "", label)).get(), UNIT_ESCAPE_SPECIFIERS);
        return 1;
    }
};

static int set_label(const TransientSetting &setting, const char *own, const Label &field) {
    if (!setting.is(own))
        return 0;
    int may_fail;
    const char *label;
    TRY(cv_bus_message_read(setting.message, "(bs)", &may_fail, &label));
    return field.store(setting, label, may_fail);
}

static int set_selinux_context(const TransientSetting &setting, ExecContext *c) {
    if (!setting.is("SELinuxContext"))
        return 0;
    const char *context;
    TRY(cv_bus_message_read(setting.message, "s", &context));
    const bool may_fail = *context == '-';
    return Label{c->selinux_context, c->selinux_context_ignore}.store(setting, context + may_fail, may_fail);
}

// ---- The whole ----

static int set_identity(const TransientSetting &set, ExecContext *c) {
    return set.user("User", c->user) ?: set.user("Group", c->group) ?: set_groups(set, c)
        ?: set.flag("DynamicUser", c->dynamic_user)
        ?: set.tristate("SetLoginEnvironment", c->set_login_environment) ?: set.text("PAMName", c->pam_name)
        ?: set.text("UtmpIdentifier", c->utmp_id)
        ?: set.word("UtmpMode", c->utmp_mode, exec_utmp_mode_from_string)
        ?: set.word("KeyringMode", c->keyring_mode, exec_keyring_mode_from_string)
        ?: set.flag("NoNewPrivileges", c->no_new_privileges) ?: set.flag("RemoveIPC", c->remove_ipc)
        ?: set.capabilities("CapabilityBoundingSet", c->capability_bounding_set)
        ?: set.capabilities("AmbientCapabilities", c->capability_ambient_set) ?: set_selinux_context(set, c)
        ?: set_label(set, "AppArmorProfile", {c->apparmor_profile, c->apparmor_profile_ignore})
        ?: set_label(set, "SmackProcessLabel", {c->smack_process_label, c->smack_process_label_ignore});
}

static int set_resources(const TransientSetting &set, ExecContext *c) {
    return set_number(set, c) ?: set_wide_number(set, c) ?: set_resource_limit(set, c) ?: set_affinity(set, c)
        ?: set_bits(set, "NUMAMask", c->numa_policy.nodes)
        ?: set.flag("CPUSchedulingResetOnFork", c->cpu_sched_reset_on_fork)
        ?: set.flag("NonBlocking", c->non_blocking) ?: set.flag("IgnoreSIGPIPE", c->ignore_sigpipe)
        ?: set.mode("UMask", c->umask) ?: set_personality(set, c)
        ?: set.flag("LockPersonality", c->lock_personality) ?: set.tristate("MemoryKSM", c->memory_ksm)
        ?: set_working_directory(set, c);
}

int bus_exec_context_set_transient_property(Unit *u, ExecContext *c, const char *name,
                                            cv_bus_message *message, unsigned flags, cv_bus_error *error) {
    const TransientSetting set(u, name, message, flags, error, UNIT_PRIVATE);
    return set_identity(set, c) ?: set_resources(set, c) ?: set_process_surroundings(set, c)
        ?: set_process_logging(set, c) ?: set_sandbox_paths(set, c) ?: set_sandbox_filters(set, c);
}
