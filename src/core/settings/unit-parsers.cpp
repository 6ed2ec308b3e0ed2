/*
 * Parses the settings that units of every type share: dependencies, mounts, the slice, conditions,
 * documentation, job timeouts and emergency actions. Specifiers are expanded with the unit as
 * context, and checks then run on the expanded text. Dependencies, mounts and the slice go
 * straight into the unit through the dependency functions, whereas the other parsers write to the
 * field that the settings table points at. Dependency lines first pass a test for templates that
 * would go on creating new instances of themselves.
 */
#include "basic/numbers/number-parse.h"
#include "basic/text/label-text.h"
#include "basic/text/paths.h"
#include "basic/time/time-parse.h"
#include "basic/units/unit-file-index.h"
#include "basic/units/unit-names.h"
#include "core/manager/manager-jobs.h"
#include "core/settings/parser-tools.h"
#include "core/settings/setting-parsers.h"
#include "core/units/implicit-dependencies.h"
#include "core/units/unit-dependencies.h"
#include "fundamental/result.h"
#include "shared/conditions/start-conditions.h"

// Tells whether the instance part of a name written in a template would expand to something longer
// than the current instance, or otherwise built from it. The text must still hold its specifiers;
// after expansion there is nothing left to find.
bool contains_instance_specifier_superset(const char *s) {
    check(s);
    const char *instance = strchr(s, '@');
    if (!instance)
        return false;
    instance++;
    // The last dot ends the instance, as an instance may contain dots itself: in
    // "foo@%i.x.service" it is "%i.x". Without a dot it runs to the end of the string.
    const char *dot = strrchr(instance, '.');
    // A bare "%i" is compared by its length as well, so "%i-x" with its length of 4 goes on to the
    // loop.
    const size_t length = dot ? static_cast<size_t>(dot - instance) : strlen(instance);
    if (length == 2 && memcmp(instance, "%i", 2) == 0)
        return false; // the same instance again is no new one

    // True while the character before was a % that opens a specifier. A second % clears it again,
    // so "%%i" is a literal percent sign followed by a letter and does not count, while "%i-x"
    // returns true at the i.
    bool specifier = false;
    for (size_t i = 0; i < length; i++) {
        if (instance[i] == '%')
            specifier = !specifier;
        else if (specifier) {
            // These are the specifiers whose expansion contains the instance: the instance itself
            // and the two forms of the unit's full name.
            if (strchr("inN", instance[i]))
                return true;
            specifier = false;
        }
    }
    return false;
}

// Returns 1 for a dependency that is likely to recurse, 0 for a harmless one and a negative value
// if the lookup fails. In foo@.service, a dependency on "foo@%i-x.service" makes foo@a ask for
// foo@a-x, which asks for foo@a-x-x, and so on. name is the expanded form, format the text as
// written.
int unit_is_likely_recursive_template_dependency(Unit *u, const char *name, const char *format) {
    check(u && name && format);
    // The cheap tests come first: recursion needs an instance of the same template, so the prefix
    // and the type must both match before the unit files are searched.
    if (!unit_name_is_valid(name, UNIT_NAME_INSTANCE) || !unit_name_prefix_equal(u->id, name) ||
        unit_name_to_type(name) != u->type)
        return 0;
    const char *fragment = nullptr;
    TRY(unit_file_find_fragment(u->manager->unit_id_map, u->manager->unit_name_map, name, &fragment,
                                nullptr));
    // The same prefix may still lead to another file, for instance one written for a single
    // instance, and then the chain ends. If either path is missing the pointers are compared,
    // which is true just when both are null.
    const bool same_file =
        fragment && u->fragment_path ? path_equal(fragment, u->fragment_path) : fragment == u->fragment_path;
    return same_file && contains_instance_specifier_superset(format);
}

CONFIG_PARSER(config_parse_unit_deps) {
    check(filename && lvalue && rvalue);
    Unit *const u = static_cast<Unit *>(userdata);
    const UnitDependency dependency = static_cast<UnitDependency>(ltype);
    // Backslashes are kept, because escaped unit names such as "foo\x2dbar" contain them as part
    // of the name.
    SettingWords words(rvalue, EXTRACT_RETAIN_ESCAPE);
    while (words.next()) {
        const char *const word = words.word.get();
        OwnedString name;
        int r = unit_name_printf(u, word, Out(name));
        if (r < 0) {
            ignore_setting(r, "Failed to resolve unit specifiers in '%s', ignoring: %m", word);
            continue;
        }
        // Needs both forms: the expanded name to find the unit file, and the word as written to
        // see which specifiers it used.
        r = unit_is_likely_recursive_template_dependency(u, name.get(), word);
        if (r < 0) {
            ignore_setting(r, "Failed to determine if '%s' is a recursive dependency, ignoring: %m",
                           name.get());
            continue;
        }
        if (r > 0) {
            // Logged at debug level, unlike the real errors around it, since the line itself is
            // valid and each new instance of the template would repeat the message.
            log_syntax(unit, LOG_DEBUG, filename, line, 0,
                       "Dropping dependency %s=%s that likely leads to infinite recursion.",
                       unit_dependency_to_string(dependency), word);
            continue;
        }
        // One name that fails is reported and the loop goes on, so the other dependencies of the
        // line are still added.
        r = unit_add_dependency_by_name(u, dependency, name.get(), true, UNIT_DEPENDENCY_FILE);
        if (r < 0)
            ignore_setting(r, "Failed to add dependency on %s, ignoring: %m", name.get());
    }
    return finish_words(words, "Invalid syntax, ignoring: %s", rvalue);
}

CONFIG_PARSER(config_parse_obsolete_unit_deps) {
    // For an old key, ltype holds the dependency that replaces it. The same value therefore serves
    // for the message and for the parser called below.
    log_syntax(unit, LOG_WARNING, filename, line, 0,
               "Unit dependency type %s= is obsolete, replacing by %s=, please update your unit file", lvalue,
               unit_dependency_to_string(static_cast<UnitDependency>(ltype)));
    return config_parse_unit_deps(unit, filename, line, section, section_line, lvalue, ltype, rvalue, data,
                                  userdata);
}

// Expands the value and hands the result to a parser that knows nothing of specifiers.
#define EXPANDING_PARSER(parser, plain_parser)                                                               \
    CONFIG_PARSER(parser) {                                                                                  \
        check(filename &&lvalue &&rvalue &&data);                                                            \
        OwnedString value;                                                                                   \
        const int r = unit_full_printf_full(static_cast<const Unit *>(userdata), rvalue, SETTING_TEXT_MAX,   \
                                            Out(value));                                                     \
        if (r < 0)                                                                                           \
            return ignore_setting(r, "Failed to resolve unit specifiers in '%s', ignoring: %m", rvalue);     \
        return plain_parser(unit, filename, line, section, section_line, lvalue, ltype, value.get(), data,   \
                            userdata);                                                                       \
    }
// Only the value is replaced on the way; the key, ltype, data and userdata reach the plain parser
// unchanged. The expanded text lives until that parser has returned.
EXPANDING_PARSER(config_parse_unit_string_printf, config_parse_string)
EXPANDING_PARSER(config_parse_unit_strv_printf, config_parse_strv)

CONFIG_PARSER(config_parse_unit_path_printf) {
    check(filename && lvalue && rvalue && data);
    // ltype is a flag here: nonzero makes a failed expansion an error that returns -ENOEXEC, zero
    // makes it a warning after which the setting is skipped. It is passed on to
    // config_parse_path() as well.
    const bool fatal = ltype;
    OwnedString path;
    const int r =
        unit_full_printf_full(static_cast<const Unit *>(userdata), rvalue, SETTING_PATH_MAX, Out(path));
    if (r < 0) {
        log_syntax(unit, fatal ? LOG_ERR : LOG_WARNING, filename, line, r,
                   "Failed to resolve unit specifiers in '%s'%s: %m", rvalue, fatal ? "" : ", ignoring");
        return fatal ? -ENOEXEC : 0;
    }
    return config_parse_path(unit, filename, line, section, section_line, lvalue, ltype, path.get(), data,
                             userdata);
}

// Lists of paths with specifiers, which differ in what stands between the paths. One bad path ends the list.
#define PATHS_PARSER(parser, split_flags, separators, message)                                               \
    CONFIG_PARSER(parser) {                                                                                  \
        TARGET(strv, paths);                                                                                 \
        if (is_empty(rvalue)) {                                                                              \
            *paths = strv_free(*paths);                                                                      \
            return 0;                                                                                        \
        }                                                                                                    \
        SettingWords words(rvalue, split_flags, separators);                                                 \
        while (words.next()) {                                                                               \
            OwnedString path;                                                                                \
            const int r = unit_full_printf_full(static_cast<const Unit *>(userdata), words.word.get(),       \
                                                SETTING_PATH_MAX, Out(path));                                \
            if (r < 0)                                                                                       \
                return ignore_setting(r, "Failed to resolve unit specifiers in '%s', ignoring: %m",          \
                                      words.word.get());                                                     \
            if (check_setting_path(path.get(), PathCheckFlags{}) < 0)                                        \
                return 0;                                                                                    \
            if (strv_consume(paths, path.release()) < 0)                                                     \
                return log_oom();                                                                            \
        }                                                                                                    \
        return finish_words(words, message, rvalue);                                                         \
    }
// Adjacent colons are not merged, so the empty part in "/a::/b" comes through as a word of its
// own. In both lists, paths stored before a bad one remain.
PATHS_PARSER(config_parse_colon_separated_paths, EXTRACT_DONT_COALESCE_SEPARATORS, ":",
             "Failed to extract first word, ignoring: %s")
PATHS_PARSER(config_parse_unit_path_strv_printf, EXTRACT_UNQUOTE, nullptr, "Invalid syntax, ignoring: %s")

CONFIG_PARSER(config_parse_documentation) {
    TARGET(strv, documentation);
    if (is_empty(rvalue)) {
        *documentation = strv_free(*documentation);
        return 0;
    }
    // Adds the new words to the list first; the URLs are checked afterwards in the list itself.
    // Entries from earlier lines are thus checked again, which changes nothing for those already
    // found valid.
    TRY(config_parse_unit_strv_printf(unit, filename, line, section, section_line, lvalue, ltype, rvalue,
                                      data, userdata));
    // Compacts the list in place. kept never runs ahead of the entry being read, so nothing unread
    // is overwritten. For valid, invalid, valid, the third string moves to index 1 and the end
    // marker goes to index 2.
    strv kept = *documentation;
    for (char *url : each_string(*documentation)) {
        if (documentation_url_is_valid(url)) {
            *kept++ = url;
            continue;
        }
        ignore_setting(0, "Invalid URL, ignoring: %s", url);
        // The list owned this string. Its slot is reused by the next valid URL or cut off by the
        // end marker.
        free(url);
    }
    // The list can still be null if nothing was stored, and then there is no slot for an end
    // marker.
    if (kept)
        *kept = nullptr;
    return 0;
}

CONFIG_PARSER(config_parse_unit_requires_mounts_for) {
    check(filename && lvalue && rvalue);
    Unit *const u = static_cast<Unit *>(userdata);
    SettingWords words(rvalue, EXTRACT_UNQUOTE);
    while (words.next()) {
        OwnedString path;
        int r = unit_full_printf_full(u, words.word.get(), SETTING_PATH_MAX, Out(path));
        if (r < 0) {
            ignore_setting(r, "Failed to resolve unit specifiers in '%s', ignoring: %m", words.word.get());
            continue;
        }
        // Skips this path alone; the mounts for the others on the line are still added.
        if (check_setting_path(path.get(), PathCheckFlags{}) < 0)
            continue;
        r = unit_require_mounts_for(u, path.get(), UNIT_DEPENDENCY_FILE);
        if (r < 0)
            ignore_setting(r, "Failed to add required mount '%s', ignoring: %m", path.get());
    }
    return finish_words(words, "Invalid syntax, ignoring: %s", rvalue);
}

CONFIG_PARSER(config_parse_unit_slice) {
    check(filename && lvalue && rvalue);
    Unit *const u = static_cast<Unit *>(userdata);
    OwnedString name;
    int r = unit_name_printf(u, rvalue, Out(name));
    if (r < 0)
        return ignore_setting(r, "Failed to resolve unit specifiers in %s, ignoring: %m", rvalue);
    BusError error;
    Unit *slice = nullptr;
    // The slice has to be loaded as a unit before it can be assigned. Whether it fits this unit is
    // left to unit_set_slice(), whose refusal is reported below.
    r = manager_load_unit(u->manager, name.get(), nullptr, &error, &slice);
    if (r < 0)
        return ignore_setting(r, "Failed to load slice unit %s, ignoring: %s", name.get(),
                              BusErrorText(&error, r).text);
    r = unit_set_slice(u, slice);
    if (r < 0)
        return ignore_setting(r, "Failed to assign slice %s to unit %s, ignoring: %m", slice->id, u->id);
    return 0;
}

// The marks before a condition's value.
struct ConditionMarks {
    bool trigger, negate;
};
// Moves the caller's pointer past the marks, so that what remains is the value. skip says what
// else may be passed over after a mark: nothing for paths, whitespace for strings.
template <typename Skip> static ConditionMarks take_marks(const char **value, Skip skip) {
    const auto take = [&](char mark) {
        const bool found = **value == mark;
        if (found)
            *value = skip(*value + 1);
        return found;
    };
    // The order is fixed: | comes before !. For "|!/etc/foo" both marks are set and "/etc/foo"
    // remains, while for "!|/etc/foo" just negate is set and the | stays in the value.
    const bool trigger = take('|');
    return {trigger, take('!')};
}

static int add_condition(Condition **list, int type, const char *parameter, ConditionMarks marks) {
    // The parameter is still owned by the caller, whose string is freed when its parser returns.
    Condition *const c =
        condition_new(static_cast<ConditionType>(type), parameter, marks.trigger, marks.negate);
    if (!c)
        return log_oom();
    // Prepending means that the list holds the conditions in reverse order of the lines.
    list_prepend<&Condition::links>(*list, c);
    return 0;
}

CONFIG_PARSER(config_parse_unit_condition_path) {
    TARGET(Condition *, list);
    if (is_empty(rvalue)) {
        *list = condition_free_list_type(*list, _CONDITION_TYPE_INVALID);
        return 0;
    }
    // The marks come off before the expansion, so a | or ! that a specifier produces is part of
    // the value. For a path, a space after a mark is not skipped and stays at its front.
    const ConditionMarks marks = take_marks(&rvalue, [](const char *rest) { return rest; });
    OwnedString path;
    const int r =
        unit_full_printf_full(static_cast<const Unit *>(userdata), rvalue, SETTING_PATH_MAX, Out(path));
    if (r < 0)
        return ignore_setting(r, "Failed to resolve unit specifiers in %s, ignoring: %m", rvalue);
    if (check_setting_path(path.get(), PathCheckFlags{}) < 0)
        return 0;
    return add_condition(list, ltype, path.get(), marks);
}

// Differs from the path variant in two ways: whitespace is allowed after each mark, so "| ! foo"
// leaves "foo", and the expanded text is not checked here.
CONFIG_PARSER(config_parse_unit_condition_string) {
    TARGET(Condition *, list);
    if (is_empty(rvalue)) {
        *list = condition_free_list_type(*list, _CONDITION_TYPE_INVALID);
        return 0;
    }
    const ConditionMarks marks = take_marks(&rvalue, skip_whitespace);
    OwnedString parameter;
    const int r =
        unit_full_printf_full(static_cast<const Unit *>(userdata), rvalue, SETTING_TEXT_MAX, Out(parameter));
    if (r < 0)
        return ignore_setting(r, "Failed to resolve unit specifiers in '%s', ignoring: %m", rvalue);
    return add_condition(list, ltype, parameter.get(), marks);
}

// The next two follow the same scheme for enums without any rule beyond the name lookup.
NAME_PARSER(job_mode, JobMode, job_mode_from_string, "Failed to parse job mode, ignoring: %s")
NAME_PARSER(collect_mode, CollectMode, collect_mode_from_string,
            "Failed to parse garbage collection mode, ignoring: %s")

CONFIG_PARSER(config_parse_job_mode_isolate) {
    TARGET(JobMode, mode);
    const int isolate = parse_boolean(rvalue);
    if (isolate < 0)
        return ignore_setting(isolate, "Failed to parse boolean, ignoring: %s", rvalue);
    // Logged after the value has parsed, so a bad boolean gives just its own message.
    log_notice("%s is deprecated. Please use OnFailureJobMode= instead", lvalue);
    *mode = isolate ? JOB_ISOLATE : JOB_REPLACE;
    return 0;
}

CONFIG_PARSER(config_parse_job_timeout_sec) {
    TARGET(Unit, u);
    usec_t timeout;
    const int r = parse_sec_fix_0(rvalue, &timeout);
    if (r < 0)
        return ignore_setting(r, "Failed to parse JobTimeoutSec= parameter, ignoring: %s", rvalue);
    u->job_timeout = timeout;
    // The running timeout follows JobTimeoutSec= until it has been set itself. With 5 seconds here
    // and 2 for JobRunningTimeoutSec=, the result is 5 and 2 in either order of the lines.
    if (!u->job_running_timeout_set)
        u->job_running_timeout = timeout;
    return 0;
}

CONFIG_PARSER(config_parse_job_running_timeout_sec) {
    TARGET(Unit, u);
    usec_t timeout;
    const int r = parse_sec_fix_0(rvalue, &timeout);
    if (r < 0)
        return ignore_setting(r, "Failed to parse JobRunningTimeoutSec= parameter, ignoring: %s", rvalue);
    u->job_running_timeout = timeout;
    // From now on config_parse_job_timeout_sec() leaves the running timeout alone.
    u->job_running_timeout_set = true;
    return 0;
}

CONFIG_PARSER(config_parse_emergency_action) {
    TARGET(EmergencyAction, action);
    // Without a unit name the line does not come from a unit file, and userdata must not be read
    // as a unit. The scope is then taken from ltype instead of the unit's manager.
    const Unit *const u = unit ? static_cast<const Unit *>(userdata) : nullptr;
    const RuntimeScope scope = u ? u->manager->runtime_scope : static_cast<RuntimeScope>(ltype);
    const int r = parse_emergency_action(rvalue, scope, action);
    // This error means that the action exists but not for this scope, so it gets a message that
    // names the scope.
    if (r == -EOPNOTSUPP)
        return ignore_setting(r, "%s= specified as %s mode action, ignoring: %s", lvalue,
                              runtime_scope_to_string(scope), rvalue);
    return r < 0 ? ignore_setting(r, "Failed to parse %s=, ignoring: %s", lvalue, rvalue) : 0;
}

// Stores 0 to 255, the range that fits in the uint8_t. An empty value stores -1, which lies
// outside that range and so cannot be mistaken for a status.
CONFIG_PARSER(config_parse_exit_status) {
    TARGET(int, status);
    if (is_empty(rvalue)) {
        *status = -1;
        return 0;
    }
    uint8_t value;
    const int r = safe_atou8(rvalue, &value);
    if (r < 0)
        return ignore_setting(r, "Failed to parse exit status '%s', ignoring: %m", rvalue);
    *status = value;
    return 0;
}
