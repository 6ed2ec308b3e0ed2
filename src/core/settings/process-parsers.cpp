/*
 * Parses the settings that shape how a unit's processes run: CPU and I/O priority, scheduling,
 * processors and memory nodes, core dumps and rights. Several values have a flag ending in _set
 * that tells a configured value from the default, so the two have to change together. Where two
 * settings form one whole, such as I/O class and level, each parser keeps the half that the other
 * one set.
 */
#include "basic/numbers/number-parse.h"
#include "basic/process/io-priority.h"
#include "basic/process/process-facts.h"
#include "basic/system/kernel-names.h"
#include "core/execution/execution-records.h"
#include "core/settings/parser-tools.h"
#include "core/settings/setting-parsers.h"
#include "shared/confinement/secure-bits.h"
#include "shared/core-dumps/core-dumps.h"

#include <algorithm>

CONFIG_PARSER(config_parse_exec_nice) {
    TARGET(ExecContext, c);
    if (is_empty(rvalue)) {
        c->nice_set = false;
        return 0;
    }
    // nice_set is raised only after success. Since 0 is a valid priority, the number alone
    // couldn't tell whether it was configured.
    const int r = parse_nice(rvalue, &c->nice);
    if (r == -ERANGE)
        return ignore_setting(r, "Nice priority out of range, ignoring: %s", rvalue);
    if (r < 0)
        return ignore_setting(r, "Failed to parse nice priority '%s', ignoring: %m", rvalue);
    c->nice_set = true;
    return 0;
}

CONFIG_PARSER(config_parse_exec_oom_score_adjust) {
    TARGET(ExecContext, c);
    if (is_empty(rvalue)) {
        c->oom_score_adjust_set = false;
        return 0;
    }
    // A number outside the range is told apart from text that is no number, only for the sake of
    // the message; both leave the flag as it was.
    const int r = parse_oom_score_adjust(rvalue, &c->oom_score_adjust);
    if (r == -ERANGE)
        return ignore_setting(r, "OOM score adjust value out of range, ignoring: %s", rvalue);
    if (r < 0)
        return ignore_setting(r, "Failed to parse the OOM score adjust value '%s', ignoring: %m", rvalue);
    c->oom_score_adjust_set = true;
    return 0;
}

CONFIG_PARSER(config_parse_exec_coredump_filter) {
    TARGET(ExecContext, c);
    if (is_empty(rvalue)) {
        c->coredump_filter = 0;
        c->coredump_filter_set = false;
        return 0;
    }
    uint64_t filter;
    const int r = coredump_filter_mask_from_string(rvalue, &filter);
    if (r < 0)
        return ignore_setting(r, "Failed to parse the CoredumpFilter=%s, ignoring: %m", rvalue);
    // Lines add up: the mask 0x10 followed by 0x3 gives 0x13. Only an empty value starts again
    // from 0.
    c->coredump_filter |= filter;
    c->coredump_filter_set = true;
    return 0;
}

// ---- Input and output ----

// Processes without a class of their own are served like the others.
static void set_io_priority(ExecContext *c, int io_class, int level) {
    // Class and level are packed into one number. Replacing "none" here means that a level set
    // later joins a class in which it has an effect.
    if (io_class == IO_CLASS_NONE) {
        io_class = IO_CLASS_BEST_EFFORT;
        level = IO_LEVEL_NORMAL;
    }
    c->ioprio = io_priority(io_class, level);
}

CONFIG_PARSER(config_parse_exec_io_class) {
    TARGET(ExecContext, c);
    if (is_empty(rvalue)) {
        // The number is reset along with the flag, because a later line for the level alone takes
        // its class from it.
        set_io_priority(c, IO_CLASS_NONE, 0);
        c->ioprio_set = false;
        return 0;
    }
    const int io_class = ioprio_class_from_string(rvalue);
    if (io_class < 0 || io_class > 7) // it has three bits
        return ignore_setting(io_class < 0 ? io_class : 0,
                              "Failed to parse IO scheduling class, ignoring: %s", rvalue);
    // The level of an earlier line survives a change of class, except for "none", which brings the
    // normal level with it.
    set_io_priority(c, io_class, io_priority_level(c->ioprio));
    c->ioprio_set = true;
    return 0;
}

CONFIG_PARSER(config_parse_exec_io_priority) {
    TARGET(ExecContext, c);
    if (is_empty(rvalue)) {
        set_io_priority(c, IO_CLASS_NONE, 0);
        c->ioprio_set = false;
        return 0;
    }
    int level;
    const int r = ioprio_parse_priority(rvalue, &level);
    if (r < 0)
        return ignore_setting(r, "Failed to parse IO priority, ignoring: %s", rvalue);
    // The counterpart of the class parser: the class stays and only the level is replaced.
    set_io_priority(c, io_priority_class(c->ioprio), level);
    c->ioprio_set = true;
    return 0;
}

// ---- Processors and memory nodes ----

CONFIG_PARSER(config_parse_exec_cpu_sched_policy) {
    TARGET(ExecContext, c);
    if (is_empty(rvalue)) {
        c->cpu_sched_policy = SCHED_OTHER;
        c->cpu_sched_priority = 0;
        c->cpu_sched_set = false;
        return 0;
    }
    const int policy = sched_policy_from_string(rvalue);
    // An unknown policy makes these calls return -1, so they can be asked before the policy itself
    // has been checked.
    const int lowest = sched_get_priority_min(policy), highest = sched_get_priority_max(policy);
    if (policy < 0 || lowest < 0 || highest < lowest) // the kernel knows no such policy
        return ignore_setting(policy < 0 ? policy : 0, "Failed to parse CPU scheduling policy, ignoring: %s",
                              rvalue);
    // Moves the priority of an earlier line into the bounds of the new policy. On Linux SCHED_FIFO
    // takes 1 to 99, so an unset 0 becomes 1; SCHED_OTHER takes only 0, so 50 becomes 0.
    c->cpu_sched_priority = std::clamp(c->cpu_sched_priority, lowest, highest);
    c->cpu_sched_policy = policy;
    c->cpu_sched_set = true;
    return 0;
}

CONFIG_PARSER(config_parse_exec_cpu_sched_prio) {
    TARGET(ExecContext, c);
    int priority;
    const int r = safe_atoi(rvalue, &priority);
    if (r < 0)
        return ignore_setting(r, "Failed to parse CPU scheduling priority, ignoring: %s", rvalue);
    // The policy, whose bounds are narrower, may only follow.
    if (priority < 0 || priority > sched_get_priority_max(SCHED_RR))
        return ignore_setting(0, "CPU scheduling priority is out of range, ignoring: %s", rvalue);
    // Kept as given, whatever policy is set now; a policy line that follows clamps it.
    c->cpu_sched_priority = priority;
    c->cpu_sched_set = true;
    return 0;
}

CONFIG_PARSER(config_parse_exec_cpu_affinity) {
    TARGET(ExecContext, c);
    // "numa" and an explicit list exclude each other, so the processors gathered so far are
    // dropped here.
    if (streq(rvalue, "numa")) {
        c->cpu_affinity_from_numa = true;
        cpu_set_reset(&c->cpu_affinity);
        return 0;
    }
    OwnedString processors;
    const int r =
        unit_full_printf_full(static_cast<const Unit *>(userdata), rvalue, SETTING_TEXT_MAX, Out(processors));
    if (r < 0)
        return ignore_setting(r, "Failed to resolve unit specifiers in '%s', ignoring: %m", rvalue);
    // Extends the set: "0-1" and then "4" give 0, 1 and 4. The flag is cleared only after success,
    // so a malformed list leaves "numa" in force.
    if (parse_cpu_set_extend(processors.get(), &c->cpu_affinity, true, unit, filename, line, lvalue) >= 0)
        c->cpu_affinity_from_numa = false;
    return 0;
}

CONFIG_PARSER(config_parse_cpu_affinity2) {
    // Works on a bare set, without specifiers or "numa". The helper reports a bad value itself, so
    // its result can be dropped.
    TARGET(CPUSet, processors);
    (void) parse_cpu_set_extend(rvalue, processors, true, unit, filename, line, lvalue);
    return 0;
}

CONFIG_PARSER(config_parse_numa_policy) {
    TARGET(NumaPolicy, policy);
    if (is_empty(rvalue)) {
        // -1 is no policy of the kernel's and marks the type as unset. The node mask isn't
        // touched.
        policy->type = -1;
        return 0;
    }
    const int type = mpol_from_string(rvalue);
    if (type < 0)
        return ignore_setting(type, "Invalid NUMA policy type, ignoring: %s", rvalue);
    policy->type = type;
    return 0;
}

CONFIG_PARSER(config_parse_numa_mask) {
    TARGET(NumaPolicy, policy);
    // Here "all" is resolved at once into a mask of nodes, which joins whatever earlier lines put
    // there.
    if (streq(rvalue, "all")) {
        const int r = numa_mask_add_all(&policy->nodes);
        return r < 0 ? ignore_setting(
                           r, "Failed to create NUMA mask representing \"all\" NUMA nodes, ignoring: %m")
                     : 0;
    }
    const int r = parse_cpu_set_extend(rvalue, &policy->nodes, true, unit, filename, line, lvalue);
    return r < 0 ? ignore_setting(r, "Failed to parse NUMA node mask, ignoring: %s", rvalue) : 0;
}

// ---- Rights ----

CONFIG_PARSER(config_parse_capability_set) {
    TARGET(uint64_t, set);
    // What the set holds before any line: everything for the bounding set, nothing for others. A
    // set with this value is replaced and not merged, since adding names to a full set would
    // change nothing.
    const uint64_t initial = streq(lvalue, "CapabilityBoundingSet") ? UINT64_MAX : 0;
    const bool invert = *rvalue == '~';
    const char *const names = rvalue + invert;
    uint64_t mask;
    const int r = capability_set_from_string(names, &mask);
    if (r < 0)
        return ignore_setting(r, "Failed to parse %s= specifier '%s', ignoring: %m", lvalue, names);
    // Zero means that some names weren't known; the known ones are in the mask and still count.
    if (r == 0)
        log_syntax(unit, LOG_WARNING, filename, line, 0, "Ignoring unknown capabilities in %s=%s", lvalue,
                   rvalue);

    // A lone "~" asks for everything. One with names that only other kernels know takes nothing away, but
    // mustn't give back what earlier lines took.
    const bool resets = mask == 0 && (!invert || is_empty(names));
    // For a full bounding set a line with the mask 0x3 replaces everything and gives 0x3. Another
    // with 0x4 adds up to 0x7, and an inverted 0x1 leaves 0x6. An empty value gives 0 and a lone
    // "~" all bits.
    if (resets || *set == initial)
        *set = invert ? ~mask : mask;
    else if (invert)
        *set &= ~mask;
    else
        *set |= mask;
    return 0;
}

CONFIG_PARSER(config_parse_exec_secure_bits) {
    TARGET(int, secure_bits);
    // The result replaces the bits of earlier lines and isn't added to them; an error leaves them
    // alone.
    const int bits = secure_bits_from_string(rvalue);
    if (bits < 0)
        return ignore_setting(bits, "Failed to parse secure bits, ignoring: %s", rvalue);
    OwnedStrings names;
    (void) strv_split(Out(names), rvalue);
    // The combined number can't show which names were unknown, so each word is looked up again by
    // itself, and 0 means that it stands for no bit. This only serves the warnings: the bits to
    // store are settled already.
    for (const char *name : each_string(names))
        if (secure_bits_from_string(name) == 0)
            log_syntax(unit, LOG_WARNING, filename, line, 0, "Ignoring unknown secure bit: %s", name);
    *secure_bits = bits;
    return 0;
}
