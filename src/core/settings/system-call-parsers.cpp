/*
 * Turns unit file lines on system calls, address families and memory pressure into fields of the
 * execution context or of the unit's memory settings. The parsers for the filter, the log list and
 * the address families share a pattern: an empty value drops what is stored, the first line after
 * that fixes whether the list allows or denies, and later lines edit it without changing that
 * kind. A leading ~ inverts a line. A single word that cannot be parsed is reported and skipped,
 * so the rest of its line still counts.
 */
#include "basic/cgroup/group-names.h"
#include "basic/numbers/number-parse.h"
#include "basic/system/kernel-names.h"
#include "basic/units/unit-names.h"
#include "core/execution/execution-records.h"
#include "core/settings/parser-tools.h"
#include "core/settings/setting-parsers.h"
#include "fundamental/result.h"
#include "shared/confinement/system-call-filters.h"
#include "shared/confinement/system-call-names.h"

// ---- System calls ----

static SeccompParseFlags list_flags(bool invert, bool allow_list) {
    // The two facts are independent: invert is the sign of the current line, allow_list the kind
    // of list that the first line fixed. After "read", a line "~write" passes both flags; after
    // "~write", a line "read" passes neither.
    return SECCOMP_PARSE_LOG | SECCOMP_PARSE_PERMISSIVE | flag_if(invert, SECCOMP_PARSE_INVERT) |
           flag_if(allow_list, SECCOMP_PARSE_ALLOW_LIST);
}

CONFIG_PARSER(config_parse_syscall_filter) {
    TARGET(ExecContext, c);
    if (is_empty(rvalue)) {
        c->syscall_filter = hashmap_free(c->syscall_filter);
        c->syscall_allow_list = false;
        return 0;
    }
    // A bool counts as 0 or 1 here, so adding it steps over the ~ when there is one.
    const bool invert = *rvalue == '~';
    const char *const calls = rvalue + invert;
    // A missing map marks the first line since the start or the last reset. Later lines find the
    // map and leave syscall_allow_list alone, whatever their sign.
    if (!c->syscall_filter) {
        if (hashmap_ensure_allocated(&c->syscall_filter, nullptr) < 0)
            return log_oom();
        c->syscall_allow_list = !invert;
        if (!invert) // no program gets along without these
            TRY(seccomp_parse_syscall_filter("@default", -1, c->syscall_filter,
                                             SECCOMP_PARSE_PERMISSIVE | SECCOMP_PARSE_ALLOW_LIST, unit,
                                             filename, line));
    }
    SettingWords words(calls);
    while (words.next()) {
        OwnedString name;
        int error;
        // A word may carry an error number after the call's name, as in "mount:EPERM". A negative
        // error stands for none, the same -1 that is passed for "@default" above.
        const int r = parse_syscall_and_errno(words.word.get(), Out(name), &error);
        if (r == -ENOMEM)
            return log_oom();
        // An error number is refused by the sign of this line, not by the kind of list: any line
        // without ~ is an allowing one here, and the word is dropped whole rather than stored
        // without its number.
        if (r < 0)
            ignore_setting(r, "Failed to parse syscall:errno, ignoring: %s", words.word.get());
        else if (!invert && error >= 0)
            ignore_setting(0, "Allow-listed system calls cannot take error number, ignoring: %s",
                           words.word.get());
        else
            TRY(seccomp_parse_syscall_filter(name.get(), error, c->syscall_filter,
                                             list_flags(invert, c->syscall_allow_list), unit, filename,
                                             line));
    }
    return finish_words(words, "Invalid syntax, ignoring: %s", calls);
}

CONFIG_PARSER(config_parse_syscall_log) {
    TARGET(ExecContext, c);
    if (is_empty(rvalue)) {
        c->syscall_log = hashmap_free(c->syscall_log);
        c->syscall_log_allow_list = false;
        return 0;
    }
    const bool invert = *rvalue == '~';
    const char *const calls = rvalue + invert;
    // Works as for the filter, but adds no "@default" group, since this list selects what is
    // logged and holds back no call. Words here take no error number either.
    if (!c->syscall_log) {
        if (hashmap_ensure_allocated(&c->syscall_log, nullptr) < 0)
            return log_oom();
        c->syscall_log_allow_list = !invert;
    }
    SettingWords words(calls);
    while (words.next())
        TRY(seccomp_parse_syscall_filter(words.word.get(), -1, c->syscall_log,
                                         list_flags(invert, c->syscall_log_allow_list), unit, filename,
                                         line));
    return finish_words(words, "Invalid syntax, ignoring: %s", calls);
}

CONFIG_PARSER(config_parse_syscall_archs) {
    TARGET(Set *, architectures);
    if (is_empty(rvalue)) {
        *architectures = set_free(*architectures);
        return 0;
    }
    SettingWords words(rvalue, EXTRACT_UNQUOTE);
    while (words.next()) {
        // The set holds id + 1, because an id of 0 would otherwise be stored as a null pointer.
        // Whoever reads the set has to subtract 1 again.
        uint32_t id;
        const int r = seccomp_arch_from_string(words.word.get(), &id);
        if (r < 0)
            ignore_setting(r, "Failed to parse system call architecture \"%s\", ignoring: %m",
                           words.word.get());
        else if (set_ensure_put(architectures, nullptr, number_pointer(id + 1)) < 0)
            return log_oom();
    }
    return finish_words(words, "Invalid syntax, ignoring: %s", rvalue);
}

CONFIG_PARSER(config_parse_syscall_errno) {
    TARGET(int, error);
    if (is_empty(rvalue) || streq(rvalue, "kill")) {
        *error = SECCOMP_ERRNO_KILL;
        return 0;
    }
    const int number = parse_errno(rvalue);
    if (number < 0)
        return ignore_setting(number, "Failed to parse error number, ignoring: %s", rvalue);
    // Zero parses without error but means success as an errno, so it is refused apart from the
    // parse failures.
    if (number == 0)
        return ignore_setting(0, "Invalid error number, ignoring: %s", rvalue);
    *error = number;
    return 0;
}

// An empty value and "none" both drop the set but differ in the flag. "none" leaves an allow list
// with nothing in it; an empty value clears the flag too.
CONFIG_PARSER(config_parse_address_families) {
    TARGET(ExecContext, c);
    const bool none = streq(rvalue, "none");
    if (is_empty(rvalue) || none) {
        c->address_families = set_free(c->address_families);
        c->address_families_allow_list = none;
        return 0;
    }
    const bool invert = *rvalue == '~';
    const char *const names = rvalue + invert;
    if (!c->address_families) {
        if (set_ensure_allocated(&c->address_families, nullptr) < 0)
            return log_oom();
        c->address_families_allow_list |= !invert; // after "none" it is an allow list already
    }
    SettingWords words(names, EXTRACT_UNQUOTE);
    while (words.next()) {
        // A line of the list's own sign adds families, one of the opposite sign takes them out.
        // With "AF_INET AF_UNIX" and then "~AF_INET", the flag and invert are both true, so
        // AF_INET is removed and AF_UNIX stays.
        const int family = af_from_name(words.word.get());
        if (family < 0)
            ignore_setting(family, "Failed to parse address family, ignoring: %s", words.word.get());
        else if (c->address_families_allow_list == invert)
            set_remove(c->address_families, number_pointer(family));
        else if (set_put(c->address_families, number_pointer(family)) < 0)
            return log_oom();
    }
    return finish_words(words, "Invalid syntax, ignoring: %s", names);
}

// ---- When memory runs out ----

NAME_PARSER(managed_oom_preference, ManagedOOMPreference, managed_oom_preference_from_string,
            "Failed to parse ManagedOOMPreference=, ignoring: %s")

static bool can_set_managed_oom(const char *unit) {
    const UnitType type = unit_name_to_type(unit);
    // The type is the index into unit_vtable, so a negative one must not get past this line.
    check(type >= 0);
    return unit_vtable[type]->can_set_managed_oom;
}

CONFIG_PARSER(config_parse_managed_oom_mode) {
    TARGET(ManagedOOMMode, mode);
    if (!can_set_managed_oom(unit))
        return ignore_setting(0, "%s= is not supported for this unit type, ignoring.", lvalue);
    // An empty value goes back to the automatic mode without passing through the name lookup.
    const ManagedOOMMode value = is_empty(rvalue) ? MANAGED_OOM_AUTO : managed_oom_mode_from_string(rvalue);
    if (value < 0)
        return ignore_setting(value, "Invalid syntax, ignoring: %s", rvalue);
    *mode = value;
    return 0;
}

CONFIG_PARSER(config_parse_managed_oom_mem_pressure_limit) {
    TARGET(uint32_t, limit);
    if (!can_set_managed_oom(unit))
        return ignore_setting(0, "%s= is not supported for this unit type, ignoring.", lvalue);
    // The share is counted in ten-thousandths, so half is 5000, and is then scaled to the uint32_t
    // range of the field. An empty value stores the conversion of 0.
    const int share = is_empty(rvalue) ? 0 : parse_permyriad(rvalue);
    if (share < 0)
        return ignore_setting(share, "Failed to parse memory pressure limit value, ignoring: %s", rvalue);
    *limit = permyriad_to_uint32(share);
    return 0;
}
