#include "core/bus/transient-setting.h"

#include "basic/users/user-identity.h"
#include "core/settings/settings-table.h"

int TransientSetting::take_line(const char *key, const char *value, UnitWriteFlags escape) const {
    if (!applies())
        return 1;
    OwnedString buffer;
    value = TRY_NEW(unit_escape_setting(value, escape, Out(buffer)));
    const char *const section = flags & UNIT_PRIVATE ? UNIT_VTABLE(unit)->private_section : "Unit";
    ConfigParserCallback parse;
    int ltype;
    void *data;
    TRY(config_item_perf_lookup(perf_table(load_fragment_gperf_lookup), section, key, &parse, &ltype, &data,
                                unit));
    check(parse);
    TRY(parse(unit->id, unit->fragment_path ?: unit->id, 0, section, 0, key, ltype, value, data, unit));
    (void) unit_write_settingf(unit, flags, key, "%s=%s", key, value);
    return 1;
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
    const char *const suffix = endswith(name, "USec");
    const OwnedString key = TRY_NEW(format_text("%.*sSec", int(suffix - name), name));
    return take_line(key.get(), timespan_text(value, value % USEC_PER_MSEC ? 1 : USEC_PER_MSEC).text);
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

bool is_user_or_group(const char *name) {
    return valid_user_group_name(name, VALID_USER_ALLOW_NUMERIC | VALID_USER_RELAX);
}
