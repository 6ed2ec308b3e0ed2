#pragma once
// One setting of a unit that is being made over the bus. It is offered to one field after the other, until
// one has its name:
//     const TransientSetting setting(u, name, message, flags, error, UNIT_PRIVATE);
//     return setting.flag("Accept", s->accept) ?: setting.number("Backlog", s->backlog) ?: ...;
// Each gives 1 when it took the setting, 0 when the name is another, and a negative errno with the error set.
#include "basic/process/signal-names.h"
#include "basic/text/text-edit.h"
#include "core/bus/field-properties.h"
#include "core/bus/property-helpers.h"
#include "core/units/transient-files.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-bus/bus-error.h"

#include <signal.h>

bool is_user_or_group(const char *name);

class TransientSetting {
public:
    TransientSetting(Unit *u, const char *name, cv_bus_message *message, unsigned flags, cv_bus_error *error,
                     UnitWriteFlags more_flags = {})
        : unit(u), name(name), message(message), flags(UnitWriteFlags(flags) | more_flags), error(error) {}

    int flag(const char *own, bool &field) const { return take(own, bus_set_transient_bool, &field); }
    int number(const char *own, int &field) const { return take(own, bus_set_transient_int, &field); }
    int number(const char *own, unsigned &field) const {
        return take(own, bus_set_transient_unsigned, &field);
    }
    int number(const char *own, int64_t &field) const {
        return take(own, bus_set_transient_message_queue, &field);
    }
    int size(const char *own, size_t &field) const {
        return take(own, bus_set_transient_size_t_check_truncation, &field);
    }
    int mode(const char *own, mode_t &field) const { return take(own, bus_set_transient_mode_t, &field); }
    int text(const char *own, char *&field) const { return take(own, bus_set_transient_string, &field); }
    int path(const char *own, char *&field) const { return take(own, bus_set_transient_path, &field); }
    int user(const char *own, char *&field) const {
        return take(own, bus_set_transient_user_relaxed, &field);
    }
    int tristate(const char *own, int &field) const { return take(own, bus_set_transient_tristate, &field); }
    int capabilities(const char *own, uint64_t &field) const {
        return take(own, bus_set_transient_capability, &field);
    }
    int time(const char *own, usec_t &field) const { return take_time(own, field, false); }
    int timeout(const char *own, usec_t &field) const { return take_time(own, field, true); } // 0: none

    template <typename Value>
    int word(const char *own, Value &field, Value (*from_string)(const char *)) const {
        return streq(name, own) ? set_transient_name(unit, name, &field, message, flags, error, from_string)
                                : 0;
    }
    int signal(const char *own, int &field) const {
        if (!streq(name, own))
            return 0;
        int value;
        TRY(cv_bus_message_read(message, "i", &value));
        if (value <= 0 || value >= _NSIG)
            return refuse("Invalid %s setting: %i", name, value);
        if (applies()) {
            field = value;
            write(signal_to_string(value));
        }
        return 1;
    }
    int checked_text(const char *own, char *&field, bool (*is_valid)(const char *value)) const {
        return streq(name, own) ? set_transient_text(unit, name, &field, message, flags, error, is_valid) : 0;
    }

    // The line takes effect as when it is read from the unit's file, and is written there. 1: taken
    int take(const char *value, UnitWriteFlags escape = {}) const { return take_line(name, value, escape); }
    int take_line(const char *key, const char *value, UnitWriteFlags escape = {}) const;

    int take_words(strv_view words, UnitWriteFlags escape = {}, const char *mark = "") const; // none: a reset

    // Values of one kind, with the names of the settings that have it.
    int flag(auto... own) const { return is(own...) ? take_flag() : 0; }
    template <typename Number> int number(auto... own) const {
        return is(own...) ? take_number<Number>() : 0;
    }
    int mode(auto... own) const { return is(own...) ? take_mode() : 0; }
    int time(auto... own) const { return is(own...) ? take_time() : 0; } // "TimeoutUSec" as "TimeoutSec"
    int signal(auto... own) const { return is(own...) ? take_signal() : 0; }
    int text(auto... own) const { return is(own...) ? take_text(nullptr) : 0; }
    int path(auto... own) const { return is(own...) ? take_text(is_setting_path) : 0; }
    int user(auto... own) const { return is(own...) ? take_text(is_user_or_group) : 0; }
    int checked_text(bool (*is_valid)(const char *value), auto... own) const {
        return is(own...) ? take_text(is_valid) : 0;
    }
    template <typename Value> int word(Value (*from_string)(const char *), auto... own) const {
        if (!is(own...))
            return 0;
        const char *value;
        TRY(cv_bus_message_read(message, "s", &value));
        return from_string(value) < 0 ? refuse_value(value) : take(value);
    }

    // A value that the file will have up to the end of a line, or as a word.
    int check_text(const char *value) const {
        return is_setting_text(value) ? 0 : refuse("Invalid %s setting: %s", name, value);
    }
    int check_word(const char *value) const {
        return is_one_line(value) ? 0 : refuse("Invalid %s setting: %s", name, value);
    }
    int read_words(OwnedStrings &ret) const {
        TRY(cv_bus_message_read_strv(message, Out(ret)));
        for (const char *word : each_string(ret))
            TRY(check_word(word));
        return 0;
    }
    int write_words(strv_view words, const char *mark = "", UnitWriteFlags more = {}) const {
        OwnedString line = TRY_NEW(copy_text(mark));
        const char *separator = "";
        for (const char *text : each_string(words)) {
            const OwnedString word(TRY_NEW(setting_word(text)));
            TRY_NEW(strextend(InOut(line), separator, word.get()));
            separator = " ";
        }
        write(line.get(), more);
        return 1;
    }
    bool is(auto... own) const { return (streq(name, own) || ...); }
    bool applies() const { return !UNIT_WRITE_FLAGS_NOOP(flags); } // the first pass only looks
    void write(const char *value, UnitWriteFlags more = {}) const { write_line(name, value, more); }
    void write_line(const char *key, const char *value, UnitWriteFlags more = {}) const {
        (void) unit_write_settingf(unit, flags | more, name, "%s=%s", key, value);
    }
    int refuse_value(const char *value) const { return refuse("Invalid %s setting: %s", name, value); }
    int refuse(const char *reason) const { return cv_bus_error_set(error, BUS_ERROR_INVALID_ARGS, reason); }
    template <typename... Arguments> int refuse(const char *format, Arguments... arguments) const {
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, format, arguments...);
    }

    Unit *const unit;
    const char *const name;
    cv_bus_message *const message;
    const UnitWriteFlags flags;
    cv_bus_error *const error;

private:
    int take_flag() const;
    template <typename Number> int take_number() const {
        Number value;
        TRY(cv_bus_message_read(message, bus_signature_of<Number>(), &value));
        constexpr const char *format = std::is_signed_v<Number> ? "%li" : "%lu";
        return take(TRY_NEW(format_text(format, static_cast<long>(value))).get());
    }
    int take_mode() const;
    int take_time() const;
    int take_signal() const;
    int take_text(bool (*is_valid)(const char *value)) const; // an empty one takes the old value away

    template <typename Field>
    int take(const char *own,
             int (*set)(Unit *, const char *, Field *, cv_bus_message *, UnitWriteFlags, cv_bus_error *),
             Field *field) const {
        return streq(name, own) ? set(unit, name, field, message, flags, error) : 0;
    }
    int take_time(const char *own, usec_t &field, bool zero_is_infinity) const {
        return streq(name, own) ? bus_set_transient_usec_internal(unit, name, &field, zero_is_infinity,
                                                                  message, flags, error)
                                : 0;
    }
};

// A list as the unit's file gets it, whole: the first line drops what the files before it say.
class SettingLines {
public:
    SettingLines(const TransientSetting &setting, const char *key)
        : setting_(setting), key_(key), text_(strjoin(key, "=\n")) {}

    // Pieces of one line's value, with quotes and escapes where they need them. Specifiers are escaped here.
    template <typename... Texts> [[nodiscard]] int add(Texts... pieces) {
        return text_ && strextend(InOut(text_), key_, "=", pieces..., "\n") ? 0 : -ENOMEM;
    }
    [[nodiscard]] int write() const {
        const char *const text = TRY_NEW(text_.get());
        (void) unit_write_setting(setting_.unit, setting_.flags | UNIT_ESCAPE_SPECIFIERS, setting_.name,
                                  text);
        return 0;
    }

private:
    const TransientSetting &setting_;
    const char *const key_;
    OwnedString text_;
};
