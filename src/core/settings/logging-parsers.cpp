/*
 * Parses the settings that decide what a unit's processes log, which security label they run
 * under, and which terminal size and open files they get. Values are expanded and checked before
 * the target is touched, so a refused one is reported and leaves the result of earlier lines in
 * place. Lists grow from line to line, single values are replaced, and an empty value clears
 * either.
 */
#include "basic/libraries/text-pattern.h"
#include "basic/log/log-names.h"
#include "basic/text/paths.h"
#include "core/execution/execution-records.h"
#include "core/manager/manager.h"
#include "core/settings/parser-tools.h"
#include "core/settings/setting-parsers.h"
#include "shared/config/open-file-entries.h"

#include <limits.h>

NAME_PARSER(exec_keyring_mode, ExecKeyringMode, exec_keyring_mode_from_string,
            "Failed to parse keyring mode, ignoring: %s")
NAME_PARSER(exec_utmp_mode, ExecUtmpMode, exec_utmp_mode_from_string,
            "Failed to parse utmp mode, ignoring: %s")
NAME_PARSER(exec_preserve_mode, ExecPreserveMode, exec_preserve_mode_from_string,
            "Failed to parse resource preserve mode, ignoring: %s")

// ---- What is logged ----

CONFIG_PARSER(config_parse_log_extra_fields) {
    TARGET(ExecContext, c);
    if (is_empty(rvalue)) {
        exec_context_free_log_extra_fields(c);
        return 0;
    }
    // Quotes are removed and C escapes decoded while splitting, so a field may contain blanks:
    // "NOTE=two words" in quotes is one word.
    SettingWords words(rvalue, EXTRACT_UNQUOTE | EXTRACT_CUNESCAPE);
    while (words.next()) {
        OwnedString field;
        // Specifiers are expanded after the split, word by word, so blanks in an expanded value
        // don't break a field in two.
        const int r = unit_full_printf_full(static_cast<const Unit *>(userdata), words.word.get(),
                                            SETTING_TEXT_MAX, Out(field));
        if (r < 0) {
            ignore_setting(r, "Failed to resolve unit specifiers in %s, ignoring: %m", words.word.get());
            continue;
        }
        const char *const equals = strchr(field.get(), '=');
        if (!equals) {
            ignore_setting(0, "Log field lacks '=' character, ignoring: %s", field.get());
            continue;
        }
        // Only the part before '=' has to be a valid name: for "FOO=bar" the length passed is 3.
        if (!journal_field_valid(field.get(), static_cast<size_t>(equals - field.get()), false)) {
            ignore_setting(0, "Log field name is invalid, ignoring: %s", field.get());
            continue;
        }
        // The array stores the bare pointer, so the string is released to it only once the append
        // has worked. Released earlier, it would leak when memory runs out. The length leaves out
        // the closing zero byte.
        if (!greedy_append(c->log_extra_fields, c->n_log_extra_fields,
                           iovec{field.get(), strlen(field.get())}))
            return log_oom();
        (void) field.release();
    }
    // Fields appended before a syntax error stay in the list.
    return finish_words(words, "Invalid syntax, ignoring: %s", rvalue);
}

CONFIG_PARSER(config_parse_log_namespace) {
    TARGET(ExecContext, c);
    OwnedString name;
    // An empty value skips this block and leaves name null, which clears the namespace below.
    if (!is_empty(rvalue)) {
        const int r =
            unit_full_printf_full(static_cast<const Unit *>(userdata), rvalue, SETTING_NAME_MAX, Out(name));
        if (r < 0)
            return ignore_setting(r, "Failed to resolve unit specifiers in %s, ignoring: %m", rvalue);
        if (!log_namespace_name_valid(name.get()))
            return ignore_setting(0, "Specified log namespace name is not valid, ignoring: %s", name.get());
    }
    free(c->log_namespace);
    c->log_namespace = name.release();
    return 0;
}

CONFIG_PARSER(config_parse_log_filter_patterns) {
    TARGET(ExecContext, c);
    if (is_empty(rvalue)) {
        c->log_filter_allowed_patterns = set_free(c->log_filter_allowed_patterns);
        c->log_filter_denied_patterns = set_free(c->log_filter_denied_patterns);
        return 0;
    }
    // The flag doubles as an offset: "~foo" gives 1 and the pattern "foo", while "foo" gives 0 and
    // stays whole.
    const bool denied = *rvalue == '~';
    const char *const pattern = rvalue + denied;
    // A lone "~" has no pattern behind it and is refused. It doesn't clear the denied patterns,
    // which takes a wholly empty value.
    if (is_empty(pattern))
        return ignore_setting(0, "Regex pattern invalid, ignoring: %s=%s", lvalue, rvalue);
    // Compiled only as a test: null asks for no result, and it is the text that gets stored. The
    // call logs a failure itself, so the line is simply skipped.
    if (pattern_compile_and_log(pattern, PATTERN_CASE_AUTO, nullptr) < 0)
        return 0;
    // Both lists are sets, so repeating a pattern has no further effect.
    const int r =
        set_put_strdup(denied ? &c->log_filter_denied_patterns : &c->log_filter_allowed_patterns, pattern);
    return r < 0 ? ignore_setting(r, "Failed to store log filtering pattern, ignoring: %s=%s", lvalue, rvalue)
                 : 0;
}

// ---- Labels of processes ----

// With "-" in front a label may be refused, here and when the process starts.
#define LABEL_PARSER(parser, label)                                                                          \
    CONFIG_PARSER(config_parse_exec_##parser) {                                                              \
        TARGET(ExecContext, c);                                                                              \
        const bool ignore = *rvalue == '-';                                                                  \
        OwnedString expanded;                                                                                \
        if (!is_empty(rvalue)) {                                                                             \
            const int r = unit_full_printf_full(static_cast<const Unit *>(userdata), rvalue + ignore,        \
                                                SETTING_TEXT_MAX, Out(expanded));                            \
            if (r < 0) {                                                                                     \
                log_syntax(unit, ignore ? LOG_WARNING : LOG_ERR, filename, line, r,                          \
                           "Failed to resolve unit specifiers in '%s'%s: %m", rvalue + ignore,               \
                           ignore ? ", ignoring" : "");                                                      \
                return ignore ? 0 : -ENOEXEC;                                                                \
            }                                                                                                \
        }                                                                                                    \
        free(c->label);                                                                                      \
        c->label = expanded.release();                                                                       \
        c->label##_ignore = ignore;                                                                          \
        return 0;                                                                                            \
    }
// Each use defines a parser that writes two fields, the label and its _ignore flag. "-foo" stores
// "foo" and true, "foo" stores "foo" and false, and an empty value stores null and false. If
// specifiers can't be expanded, both fields keep their values; the dash then turns the error
// -ENOEXEC, which keeps the unit from starting, into a warning with result 0.
LABEL_PARSER(selinux_context, selinux_context)
LABEL_PARSER(apparmor_profile, apparmor_profile)
LABEL_PARSER(smack_process_label, smack_process_label)

// Only units that clients make have one.
CONFIG_PARSER(config_parse_apparmor_profile_of_client) {
    // The place of the file decides, not the unit: the setting counts only in files below the
    // manager's transient folder.
    const char *const folder = static_cast<const Unit *>(userdata)->manager->lookup_paths.transient;
    const ConfigParserCallback parse = folder && path_startswith(filename, folder)
                                           ? config_parse_exec_apparmor_profile
                                           : config_parse_warn_compat;
    // DISABLED_CONFIGURATION takes the place of ltype and is meant for config_parse_warn_compat().
    // The profile parser doesn't read ltype, so both can be called alike.
    return parse(unit, filename, line, section, section_line, lvalue, DISABLED_CONFIGURATION, rvalue, data,
                 userdata);
}

// ---- Terminals and files ----

CONFIG_PARSER(config_parse_tty_size) {
    TARGET(unsigned, size);
    // UINT_MAX marks the size as not given, so 0 remains a value that a line may set.
    if (is_empty(rvalue)) {
        *size = UINT_MAX;
        return 0;
    }
    return config_parse_unsigned(unit, filename, line, section, section_line, lvalue, ltype, rvalue, data,
                                 userdata);
}

CONFIG_PARSER(config_parse_open_file) {
    TARGET(OpenFile *, files);
    if (is_empty(rvalue)) {
        open_file_free_many(files);
        return 0;
    }
    OpenFile *file = nullptr;
    const int r = open_file_parse(rvalue, &file);
    // Lack of memory is passed up as an error, while a malformed value costs only this line.
    if (r == -ENOMEM)
        return log_oom();
    if (r < 0)
        return ignore_setting(r, "Failed to parse OpenFile= setting, ignoring: %s", rvalue);
    // Appending keeps the files in the order of the configuration. The list owns the record from
    // here on, until an empty value frees them all.
    list_append<&OpenFile::links>(*files, file);
    return 0;
}
