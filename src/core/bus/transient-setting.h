#pragma once
// One setting of a unit that arrives over the bus. It is offered to one group of names after the other, until
// one of them is its own:
//     const TransientSetting set(u, name, message, flags, error, UNIT_PRIVATE);
//     return set.word(kill_mode_from_string, "KillMode") ?: set_ports(set) ?: … ?: set.take_as_read();
// Each gives 1 when it took the setting, 0 when the name is another, and a negative errno with the error set.
#include "basic/text/text-edit.h"
#include "core/bus/field-properties.h"
#include "core/bus/property-helpers.h"
#include "core/units/transient-files.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-bus/bus-error.h"
#include "shared/config/setting-text.h"

bool is_user_or_group(const char *name);
inline TimeText exact_timespan(usec_t span) {
    return timespan_text(span, span % USEC_PER_MSEC ? 1 : USEC_PER_MSEC);
}

class TransientSetting {
public:
    TransientSetting(Unit *u, const char *name, cv_bus_message *message, unsigned flags, cv_bus_error *error,
                     UnitWriteFlags more_flags = {})
        : unit(u), name(name), message(message), flags(UnitWriteFlags(flags) | more_flags), error(error) {}

    // Each setting meets hundreds of names, of which the first character rules out most.
    bool is(auto... own) const { return ((*name == *own && streq(name, own)) || ...); }
    // What follows in the name, or NULL.
    const char *behind(const char *start) const {
        return *name == *start ? startswith(name, start) : nullptr;
    }
    bool applies() const { return !UNIT_WRITE_FLAGS_NOOP(flags); } // the first pass only checks

    // The line takes effect as when it is read from the unit's file, and is written there. 1: taken. Nobody
    // hears of a value that its reader ignores: what it may refuse is checked before.
    int take(const char *value, UnitWriteFlags escape = {}) const { return take_line(name, value, escape); }
    int take_line(const char *key, const char *value, UnitWriteFlags escape = {}) const;
    // Without words it takes the old ones away.
    int take_words(strv_view words, UnitWriteFlags escape = {}, const char *mark = "") const;
    // Takes any setting whose reader takes one flag, number, time, text or path: clients send such a value.
    int take_as_read() const { return take_as_read(nullptr, SIZE_MAX); }
    // Only those of a record in the unit.
    template <typename Record> int take_as_read(const Record *record) const {
        return take_as_read(record, sizeof(Record));
    }

    // Values of one kind, with the names of the settings that have it.
    int flag(auto... own) const { return is(own...) ? take_flag() : 0; }
    template <typename Number> int number(auto... own) const {
        return is(own...) ? take_number<Number>() : 0;
    }
    int mode(auto... own) const { return is(own...) ? take_mode() : 0; }
    int time(auto... own) const { return is(own...) ? take_time() : 0; }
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
    // "ExecStart" is also "ExecStartEx", where flags have names.
    int commands(auto... own) const {
        int r = 0;
        (void) ((r = take_commands(own)) || ...);
        return r;
    }

    // A value that the file will have up to the end of a line, or as a word.
    int check_text(const char *value) const { return is_setting_text(value) ? 0 : refuse_value(value); }
    int check_word(const char *value) const { return is_one_line(value) ? 0 : refuse_value(value); }
    int read_words(OwnedStrings &ret) const;

    int refuse_value(const char *value) const { return refuse("Invalid %s setting: %s", name, value); }
    int refuse(const char *reason) const { return cv_bus_error_set(error, BUS_ERROR_INVALID_ARGS, reason); }
    template <typename... Arguments> int refuse(const char *format, Arguments... arguments) const {
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, format, arguments...);
    }

    // For a value that the caller stores: its line says less, or takes effect in another way.
    void write(const char *value, UnitWriteFlags more = {}) const { write_line(name, value, more); }
    void write_line(const char *key, const char *value, UnitWriteFlags more = {}) const {
        (void) unit_write_settingf(unit, flags | more, key, "%s=%s", key, value);
    }

    Unit *const unit;
    const char *const name;
    cv_bus_message *const message;
    const UnitWriteFlags flags;
    cv_bus_error *const error;

private:
    struct Reader;
    int find_reader(const char *key, Reader *ret) const;
    int take_as_read(const void *record, size_t size) const;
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
    template <auto is_valid> int take_valid_text() const { return take_text(is_valid); }
    int take_commands(const char *key) const;
    int take_command(const char *key, bool flags_have_names) const;
};
