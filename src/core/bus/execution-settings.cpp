// How a new unit's processes run, set over the bus: as whom, with which priority and within which limits.
// The other subjects have files of their own.
#include "core/bus/execution-settings.h"

#include "basic/log/log-names.h"
#include "basic/process/io-priority.h"
#include "basic/process/process-facts.h"
#include "basic/system/kernel-names.h"
#include "basic/system/resource-limits.h"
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

// One row for each setting that comes as a single int. set_number finds the row by name, asks
// is_valid and then makes the text, so another setting of this kind needs only a row.
struct NumberSetting {
    const char *name;
    bool (*is_valid)(int value);
    const char *complaint;
    int (*to_text)(int value, char **ret) = nullptr; // for the unit's file; NULL: as a number
};
template <int lowest, int highest> static bool within(int value) {
    return value >= lowest && value <= highest;
}
static constexpr NumberSetting numbers[] = {
    {"Nice", within<-20, 19>, "Invalid Nice value: %i"},
    {"OOMScoreAdjust", within<-1000, 1000>, "OOM score adjust value out of range"},
    {"CPUSchedulingPolicy",
     [](int policy) { return IN_SET(policy, SCHED_OTHER, SCHED_FIFO, SCHED_RR, SCHED_BATCH, SCHED_IDLE); },
     "Invalid CPU scheduling policy: %i", sched_policy_to_string_alloc},
    {"CPUSchedulingPriority", within<0, 99>, "Invalid CPU scheduling priority: %i"},
    {"IOSchedulingClass", within<IO_CLASS_NONE, IO_CLASS_IDLE>, "Invalid IO scheduling class: %i",
     ioprio_class_to_string_alloc},
    {"IOSchedulingPriority", within<0, 7>, "Invalid IO scheduling priority: %i"},
    {"NUMAPolicy", within<MPOL_DEFAULT, MPOL_LOCAL>, "Invalid NUMAPolicy value: %i", name_numa_policy},
    {"SystemCallErrorNumber", [](int value) { return within<1, 4095>(value) || value == SECCOMP_ERRNO_KILL; },
     "Invalid SystemCallErrorNumber setting: %i", name_errno},
    {"LogLevelMax", within<LOG_EMERG, LOG_DEBUG>, "Invalid LogLevelMax setting: %i"},
    {"SyslogLevel", within<LOG_EMERG, LOG_DEBUG>, "Log level value out of range"},
    {"SyslogFacility", within<0, LOG_FAC(LOG_FACMASK)>, "Log facility value out of range"},
};

static int set_number(const TransientSetting &setting) {
    for (const NumberSetting &number : numbers)
        if (setting.is(number.name)) {
            int value;
            TRY(cv_bus_message_read(setting.message, "i", &value));
            // The check comes before to_text, so the naming functions get only values that their
            // row admits.
            if (!number.is_valid(value))
                return setting.refuse(number.complaint, value);
            OwnedString text;
            if (number.to_text)
                TRY(number.to_text(value, Out(text)));
            else
                text = TRY_NEW(format_text("%i", value));
            return setting.take(text.get());
        }
    return 0;
}

// Both values are unsigned 64-bit numbers but differ in their text: a CoredumpFilter of 51 becomes
// "0x33", a TimerSlackNSec of 51 stays "51".
static int set_wide_number(const TransientSetting &setting) {
    const bool is_filter = setting.is("CoredumpFilter");
    if (!is_filter && !setting.is("TimerSlackNSec"))
        return 0;
    uint64_t value;
    TRY(cv_bus_message_read(setting.message, "t", &value));
    return !is_filter && value == NSEC_INFINITY
               ? setting.take("infinity")
               : setting.take(TRY_NEW(format_text(is_filter ? "0x%lx" : "%lu", value)).get());
}

// "LimitNOFILESoft" is the soft limit, "LimitNOFILE" the hard one.
static int set_resource_limit(const TransientSetting &setting, const ExecContext *c) {
    const char *const name = setting.behind("Limit");
    if (!name)
        return 0;
    int resource = rlimit_from_string(name);
    // The whole name is tried first, and "Soft" is cut off only when that fails. For
    // "LimitNOFILESoft" the name is "NOFILESoft", which is no resource; soft then points 6
    // characters in, and strndup leaves "NOFILE".
    const char *const soft = resource < 0 ? endswith(name, "Soft") : nullptr;
    if (soft)
        resource = rlimit_from_string(TRY_NEW(OwnedString(strndup(name, size_t(soft - name)))).get());
    if (resource < 0)
        return 0;

    rlim_t value;
    TRY(cv_bus_message_read(setting.message, "t", &value));
    constexpr rlim_t every_nice_level = 40; // its reader knows no "infinity"
    // A nice limit of n allows nice values down to 20 - n, so 40 already reaches -20, the lowest,
    // and larger values lose nothing by the cap.
    if (resource == RLIMIT_NICE)
        value = std::min(value, every_nice_level);
    // The bus brings one half but the line holds both, so the other half comes from the limit in
    // c. With 1024 soft and 4096 hard there, a soft 2048 gives the pair 2048 and 4096. With no
    // limit there, the value counts for both.
    struct rlimit limit = c->rlimit[resource] ? *c->rlimit[resource] : rlimit{value, value};
    (soft ? limit.rlim_cur : limit.rlim_max) = value;
    OwnedString text;
    TRY(rlimit_format(&limit, Out(text)));
    return setting.take_line(TRY_NEW(strjoin("Limit", rlimit_to_string(resource))).get(), text.get());
}

// ---- Masks, whose bits without a name stay until the unit's file is read again ----

static int set_secure_bits(const TransientSetting &setting, ExecContext *c) {
    if (!setting.is("SecureBits"))
        return 0;
    int bits;
    TRY(cv_bus_message_read(setting.message, "i", &bits));
    // The number is signed on the bus, so the lower bound matters too: -1 would otherwise pass as
    // all bits set.
    if (!within<0, 4095>(bits))
        return setting.refuse("Invalid SecureBits setting: %i", bits);
    OwnedString names;
    TRY(secure_bits_to_string_alloc(bits, Out(names)));
    // The names are made before this point, so a failure there leaves both the field and the
    // unit's file as they were.
    if (setting.applies()) {
        c->secure_bits = bits;
        setting.write(or_empty(names.get()));
    }
    return 1;
}

// Serves both capability sets: own is the setting's name and field the member it belongs to. The
// caller must pair them correctly, as nothing here can tell.
static int set_capabilities(const TransientSetting &setting, const char *own, uint64_t &field) {
    if (!setting.is(own))
        return 0;
    uint64_t capabilities;
    TRY(cv_bus_message_read(setting.message, "t", &capabilities));
    OwnedString names;
    TRY(capability_set_to_string(capabilities, Out(names)));
    if (setting.applies()) {
        field = capabilities;
        setting.write(names.get());
    }
    return 1;
}

// ---- Processors and memory nodes ----

static int set_bits(const TransientSetting &setting) {
    if (!setting.is("CPUAffinity", "NUMAMask"))
        return 0;
    const void *bits;
    size_t size;
    TRY(cv_bus_message_read_array(setting.message, 'y', &bits, &size));
    CPUSet added = {};
    TRY(cpu_set_from_dbus(static_cast<const uint8_t *>(bits), size, &added));
    // Runs on each return from here on, also when the text can't be allocated.
    const OnExit clean([&] { cpu_set_reset(&added); });
    const OwnedString text(TRY_NEW(cpu_set_to_string(&added)));
    return setting.take(text.get());
}

// The processors can also be those of the memory nodes. In the unit's file one setting has both.
static int set_affinity_from_nodes(const TransientSetting &setting, const ExecContext *c) {
    if (!setting.is("CPUAffinityFromNUMA"))
        return 0;
    int from_numa;
    TRY(cv_bus_message_read(setting.message, "b", &from_numa));
    // Turning it off writes the processors that c holds. TRY_NEW below checks the text of either
    // branch.
    const OwnedString processors(from_numa ? strdup("numa") : cpu_set_to_string(&c->cpu_affinity));
    return setting.take_line("CPUAffinity", TRY_NEW(processors.get()));
}

// ---- Texts ----

static int check_personality(const char *name) {
    // Turns PERSONALITY_INVALID into a negative errno, so that set.word can use this like the
    // other functions it is given.
    return personality_from_string(name) == PERSONALITY_INVALID ? -EINVAL : 0;
}

static int set_working_directory(const TransientSetting &setting) {
    if (!setting.is("WorkingDirectory"))
        return 0;
    const char *directory;
    TRY(cv_bus_message_read(setting.message, "s", &directory));
    // The dash is stepped over for the check only: "-/srv" is checked as "/srv" and written whole.
    // A lone "-" leaves an empty path and is written as "", just like an empty text.
    const char *const path = directory + (*directory == '-'); // which may be missing
    if (*path && !streq(path, "~") && !(is_setting_path(path) && is_setting_text(path)))
        return setting.refuse("WorkingDirectory= expects an absolute path or '~'");
    return setting.take(*path ? directory : "", UNIT_ESCAPE_SPECIFIERS);
}

// Only services have a line for it, as the commands of other units are passed no descriptors.
static int set_non_blocking(const TransientSetting &setting, ExecContext *c) {
    // For a service this gives 0 with the message unread, so the name goes on to the later
    // setters. Other units get only the field, with nothing written.
    if (!setting.is("NonBlocking") || setting.unit->type == UNIT_SERVICE)
        return 0;
    int value;
    TRY(cv_bus_message_read(setting.message, "b", &value));
    if (setting.applies())
        c->non_blocking = value;
    return 1;
}

static int set_groups(const TransientSetting &setting) {
    if (!setting.is("SupplementaryGroups"))
        return 0;
    OwnedStrings groups;
    TRY(setting.read_words(groups));
    // Empty words go first, then all names are checked before the line is built, so one bad name
    // refuses the whole list.
    strv_remove(groups.get(), "");
    for (const char *group : each_string(groups))
        if (!valid_user_group_name(group, VALID_USER_ALLOW_NUMERIC | VALID_USER_RELAX | VALID_USER_WARN))
            return setting.refuse("Invalid supplementary group names");
    // Starts as an empty text and not as null, so that a list without names still gives take() a
    // text.
    OwnedString line = TRY_NEW(copy_text(""));
    for (const char *group : each_string(groups)) {
        const OwnedString word(TRY_NEW(protect_characters(group, WHITESPACE))); // the reader knows no quotes
        TRY_NEW(strextend_with_separator(InOut(line), " ", word.get()));
    }
    return setting.take(line.get(), UNIT_ESCAPE_SPECIFIERS);
}

// ---- Labels of security modules ----

// With "-" in front it may be refused when the process starts.
static int set_label(const TransientSetting &setting) {
    if (!setting.is("SELinuxContext", "AppArmorProfile", "SmackProcessLabel"))
        return 0;
    int may_fail = false;
    const char *label;
    if (setting.is("SELinuxContext")) {
        TRY(cv_bus_message_read(setting.message, "s", &label));
        // The comparison gives 0 or 1, which is also the step over the dash: "-label" leaves
        // may_fail at 1 and label at "label".
        may_fail = *label == '-';
        label += may_fail;
    } else
        TRY(cv_bus_message_read(setting.message, "(bs)", &may_fail, &label));
    TRY(setting.check_text(label));
    // An empty label gets no dash, so true with "" is written as "" and not as "-".
    return setting.take(TRY_NEW(strjoin(may_fail && *label ? "-" : "", label)).get(), UNIT_ESCAPE_SPECIFIERS);
}

// ---- The whole ----

static int set_identity(const TransientSetting &set, ExecContext *c) {
    // a ?: b gives a unless that is 0, so the chain ends at the first setter that took the name
    // (1) or failed (negative), and its result is returned.
    return set_groups(set) ?: set.word(exec_utmp_mode_from_string, "UtmpMode")
        ?: set.word(exec_keyring_mode_from_string, "KeyringMode")
        ?: set_capabilities(set, "CapabilityBoundingSet", c->capability_bounding_set)
        ?: set_capabilities(set, "AmbientCapabilities", c->capability_ambient_set) ?: set_label(set);
}

// Setters that get c as a plain pointer store a value in it themselves. Those with a const pointer
// only look up what the unit has now, to complete the line they write.
static int set_resources(const TransientSetting &set, ExecContext *c) {
    return set_number(set) ?: set_secure_bits(set, c) ?: set_wide_number(set) ?: set_resource_limit(set, c)
        ?: set_bits(set) ?: set_affinity_from_nodes(set, c)
        ?: set.word(check_personality, "Personality") ?: set_working_directory(set)
        ?: set_non_blocking(set, c);
}

int bus_exec_context_set_transient_property(Unit *u, ExecContext *c, const char *name,
                                            cv_bus_message *message, unsigned flags, cv_bus_error *error) {
    // The setters share this object and with it the message's read position, so each must know
    // that the name is its own before it reads. A setter that read and then gave 0 would spoil the
    // value for the next.
    const TransientSetting set(u, name, message, flags, error, UNIT_PRIVATE);
    return set_identity(set, c) ?: set_resources(set, c) ?: set_process_surroundings(set, c)
        ?: set_process_logging(set) ?: set_sandbox_paths(set) ?: set_sandbox_filters(set, c)
        ?: set.take_as_read(c);
}
