#include "core/bus/transient-setting.h"

#include "basic/process/signal-names.h"
#include "basic/text/paths.h"
#include "basic/users/user-identity.h"
#include "core/settings/setting-parsers.h"
#include "core/settings/settings-table.h"

#include <signal.h>
#include <sys/stat.h>

struct TransientSetting::Reader {
    const char *section;
    ConfigParserCallback parse;
    int ltype;
    void *data;
};

// 0: units of this type have no such line
int TransientSetting::find_reader(const char *key, Reader *ret) const {
    ret->section = flags & UNIT_PRIVATE ? UNIT_VTABLE(unit)->private_section : "Unit";
    return config_item_perf_lookup(perf_table(load_fragment_gperf_lookup), ret->section, key, &ret->parse,
                                   &ret->ltype, &ret->data, unit);
}

int TransientSetting::take_line(const char *key, const char *value, UnitWriteFlags escape) const {
    if (!applies())
        return 1;
    OwnedString buffer;
    value = TRY_NEW(unit_escape_setting(value, escape, Out(buffer)));
    Reader reader;
    if (TRY(find_reader(key, &reader)) == 0)
        return -EOPNOTSUPP;
    TRY(reader.parse(unit->id, unit->fragment_path ?: unit->id, 0, reader.section, 0, key, reader.ltype,
                     value, reader.data, unit));
    (void) unit_write_settingf(unit, flags, key, "%s=%s", key, value);
    return 1;
}

// "TimeoutUSec" as "TimeoutSec"
static OwnedString line_key(const char *name) {
    const char *const suffix = endswith(name, "USec");
    return suffix ? format_text("%.*sSec", int(suffix - name), name) : copy_text(name);
}

bool is_user_or_group(const char *name) {
    return valid_user_group_name(name, VALID_USER_ALLOW_NUMERIC | VALID_USER_RELAX);
}

int TransientSetting::take_as_read(const void *record, size_t size) const {
    using Set = TransientSetting;
    static constexpr struct {
        ConfigParserCallback parse;
        int (Set::*take)() const;
    } kinds[] = {
        {config_parse_bool, &Set::take_flag},
        {config_parse_tristate, &Set::take_flag},
        {config_parse_int, &Set::take_number<int>},
        {config_parse_unsigned, &Set::take_number<unsigned>},
        {config_parse_long, &Set::take_number<int64_t>},
        {config_parse_iec_size, &Set::take_number<uint64_t>},
        {config_parse_mode, &Set::take_mode},
        {config_parse_signal, &Set::take_signal},
        {config_parse_unit_string_printf, &Set::take_valid_text<nullptr>},
        {config_parse_unit_path_printf, &Set::take_valid_text<is_setting_path>},
        {config_parse_user_group_compat, &Set::take_valid_text<is_user_or_group>},
        {config_parse_sec, &Set::take_time},
        {config_parse_sec_fix_0, &Set::take_time},
    };
    if (is("TimeoutCleanUSec")) // only files set it
        return 0;
    Reader reader;
    if (TRY(find_reader(TRY_NEW(line_key(name)).get(), &reader)) > 0 &&
        reinterpret_cast<uintptr_t>(reader.data) - reinterpret_cast<uintptr_t>(record) < size)
        for (const auto &[parse, take] : kinds)
            if (parse == reader.parse && (take == &Set::take_time) == (endswith(name, "USec") != nullptr))
                return (this->*take)();
    return 0;
}

int TransientSetting::take_words(strv_view words, UnitWriteFlags escape, const char *mark) const {
    OwnedString line = TRY_NEW(copy_text(strv_is_empty(words) ? "" : mark));
    const char *separator = "";
    for (const char *text : each_string(words)) {
        const OwnedString word(TRY_NEW(setting_word(text)));
        TRY_NEW(strextend(InOut(line), separator, word.get()));
        separator = " ";
    }
    return take(line.get(), escape);
}

int TransientSetting::read_words(OwnedStrings &ret) const {
    TRY(cv_bus_message_read_strv(message, Out(ret)));
    for (const char *word : each_string(ret))
        TRY(check_word(word));
    return 0;
}

// ---- Kinds of values ----

int TransientSetting::take_flag() const {
    int value;
    TRY(cv_bus_message_read(message, "b", &value));
    return take(value ? "yes" : "no");
}

int TransientSetting::take_mode() const {
    uint32_t value;
    TRY(cv_bus_message_read(message, "u", &value));
    return value > ALLPERMS ? refuse("Invalid %s setting: %o", name, value)
                            : take(TRY_NEW(format_text("%04o", value)).get());
}

int TransientSetting::take_time() const {
    usec_t value;
    TRY(cv_bus_message_read(message, "t", &value));
    return take_line(TRY_NEW(line_key(name)).get(), exact_timespan(value).text);
}

int TransientSetting::take_signal() const {
    int value;
    TRY(cv_bus_message_read(message, "i", &value));
    return value <= 0 || value >= _NSIG ? refuse("Invalid %s setting: %i", name, value)
                                        : take(signal_to_string(value));
}

int TransientSetting::take_text(bool (*is_valid)(const char *value)) const {
    const char *value;
    TRY(cv_bus_message_read(message, "s", &value));
    return !is_setting_text(value) || (*value && is_valid && !is_valid(value))
               ? refuse_value(value)
               : take(value, UNIT_ESCAPE_SPECIFIERS);
}

// ---- Commands ----

static int read_command_flags(cv_bus_message *message, bool have_names, ExecCommandFlags *ret) {
    if (have_names) {
        OwnedStrings names;
        TRY(cv_bus_message_read_strv(message, Out(names)));
        return exec_command_flags_from_strv(names.get(), ret);
    }
    int may_fail;
    TRY(cv_bus_message_read(message, "b", &may_fail));
    *ret = flag_if(may_fail, EXEC_COMMAND_IGNORE_FAILURE);
    return 0;
}

static OwnedString command_marks(ExecCommandFlags flags) {
    return strjoin(flags & EXEC_COMMAND_IGNORE_FAILURE ? "-" : "",
                   flags & EXEC_COMMAND_NO_ENV_EXPAND ? ":" : "",
                   flags & EXEC_COMMAND_FULLY_PRIVILEGED ? "+" : "",
                   flags & EXEC_COMMAND_NO_SETUID ? "!" : "", flags & EXEC_COMMAND_AMBIENT_MAGIC ? "!!" : "");
}

// 1: there was a command, 0: there is none left.
int TransientSetting::take_command(const char *key, bool flags_have_names) const {
    const int r = cv_bus_message_enter_container(message, 'r', flags_have_names ? "sasas" : "sasb");
    if (r <= 0)
        return r;
    const char *given;
    TRY(cv_bus_message_read(message, "s", &given));
    const OwnedString path = TRY_NEW(copy_text(given));
    path_simplify(path.get());
    // In the unit's file a name could begin with the marks of a command.
    if (!string_is_safe(given) ||
        !(path_is_absolute(given) ? !endswith(path.get(), "/")
                                  : filename_is_valid(given) && !strchr("-@:+!", *given)))
        return refuse("\"%s\" is neither a valid executable name nor an absolute path", given);
    OwnedStrings arguments;
    TRY(cv_bus_message_read_strv(message, Out(arguments)));
    if (strv_is_empty(arguments.get()))
        return refuse("\"%s\" argv cannot be empty", name);
    ExecCommandFlags command_flags;
    TRY(read_command_flags(message, flags_have_names, &command_flags));
    TRY(cv_bus_message_exit_container(message));

    constexpr UnitWriteFlags escape = UNIT_ESCAPE_SPECIFIERS | UNIT_ESCAPE_EXEC_SYNTAX;
    OwnedString path_word;
    if (!streq(arguments[0], path.get())) {
        path_word = OwnedString(TRY_NEW(setting_word(path.get())));
        path_word = TRY_NEW(strjoin("@", TRY_NEW(escape_specifiers(path_word.get())).get(), " "));
    }
    const OwnedString words(TRY_NEW(unit_concat_strv(arguments.get(), escape))),
        marks = TRY_NEW(command_marks(command_flags));
    return take_line(key, TRY_NEW(strjoin(marks.get(), path_word.get(), words.get())).get());
}

int TransientSetting::take_commands(const char *key) const {
    const char *const rest = behind(key);
    if (!rest || (*rest && !streq(rest, "Ex")))
        return 0;
    const bool flags_have_names = *rest;
    TRY(cv_bus_message_enter_container(message, 'a', flags_have_names ? "(sasas)" : "(sasb)"));
    bool any = false;
    while (TRY(take_command(key, flags_have_names)) > 0)
        any = true;
    TRY(cv_bus_message_exit_container(message));
    return any ? 1 : take_line(key, "");
}
