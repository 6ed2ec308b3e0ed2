#pragma once
// The pieces that assignments of unit settings are made of: encoders, which read the text of a value and
// append it as the service manager wants it, and tables that give each setting its encoder.
#include "basic/text/string-vector.h"
#include "basic/text/word-split.h"
#include "libcorvane/cv-bus/cv-bus.h"
#include "shared/collections/bit-sets.h"

#include <initializer_list>
#include <span>

// 1: appended. 0: the setting is unknown here. Negative: refused, and the user has been told why.
using SettingEncoder = int(cv_bus_message *m, const char *name, const char *value);

struct SettingNames {
    SettingEncoder *encode;
    std::initializer_list<const char *> names;
};
int append_listed(std::span<const SettingNames> settings, cv_bus_message *m, const char *name,
                  const char *value);

// One setting in the making. The first failure ends the writing, and done() reports it.
class SettingRecord {
public:
    SettingRecord(cv_bus_message *m, const char *name, const char *type) : m_(m) {
        open('r', "sv").add("s", name).open('v', type);
    }
    SettingRecord &open(char type, const char *contents) {
        ++depth_;
        return note([&] { return cv_bus_message_open_container(m_, type, contents); });
    }
    SettingRecord &close() {
        --depth_;
        return note([&] { return cv_bus_message_close_container(m_); });
    }
    template <typename... Values> SettingRecord &add(const char *types, Values... values) {
        return note([&] { return cv_bus_message_append(m_, types, values...); });
    }
    SettingRecord &add_texts(char **texts) {
        return note([&] { return cv_bus_message_append_strv(m_, texts); });
    }
    SettingRecord &add_array(char type, const void *values, size_t size) {
        return note([&] { return cv_bus_message_append_array(m_, type, values, size); });
    }
    int done(); // 1, after closing what is open

private:
    SettingRecord &note(auto append) {
        if (result_ >= 0)
            result_ = append();
        return *this;
    }
    cv_bus_message *m_;
    int result_ = 0, depth_ = 0;
};

// append_setting(m, "Listen", "a(ss)", 1, "Stream", "/run/x")
template <typename... Values>
int append_setting(cv_bus_message *m, const char *name, const char *type, Values... values) {
    return SettingRecord(m, name, type).add(type, values...).done();
}
// A list with this one element, or the empty one that takes the old elements away.
template <typename... Fields>
int append_element_if(bool given, cv_bus_message *m, const char *name, const char *type, Fields... fields) {
    return given ? append_setting(m, name, type, 1, fields...) : append_setting(m, name, type, 0);
}

int bus_append_strv(cv_bus_message *m, const char *name, const char *value, ExtractFlags flags);
int bus_append_byte_array(cv_bus_message *m, const char *name, const void *bytes, size_t size);
SettingEncoder append_words, append_unescaped_words; // bus_append_strv() for tables

// Numbers as bits. What they are is told when memory is short.
int append_number_set(cv_bus_message *m, const char *name, const CPUSet *set, const char *what);
int append_number_list(cv_bus_message *m, const char *name, const char *value, const char *what); // "0-3 8"

SettingEncoder bus_append_string, bus_append_parse_boolean, bus_append_parse_mode;
// Numbers.
SettingEncoder bus_append_safe_atoi, bus_append_safe_atou, bus_append_safe_atou64, bus_append_safe_atoi64,
    bus_append_parse_size;
SettingEncoder bus_append_parse_nsec, bus_append_parse_sec_rename; // the latter's "Sec" becomes "USec"
// Weights of control groups.
SettingEncoder bus_append_cg_weight_parse, bus_append_cg_cpu_weight_parse, bus_append_cg_cpu_shares_parse,
    bus_append_cg_blkio_weight_parse;
// Names that stand for numbers.
SettingEncoder bus_append_parse_nice, bus_append_ioprio_parse_priority, bus_append_ioprio_class_from_string,
    bus_append_sched_policy_from_string, bus_append_coredump_filter_mask_from_string,
    bus_append_mount_propagation_flag_from_string, bus_append_signal_from_string,
    bus_append_log_level_from_string, bus_append_log_facility_unshifted_from_string,
    bus_append_secure_bits_from_string, bus_append_seccomp_parse_errno_or_action,
    bus_append_ip_tos_from_string, bus_append_parse_ip_protocol;

// The settings by subject. Those of processes have the view of the file system in a table of its own.
SettingEncoder append_mount_view_setting;
SettingEncoder bus_append_cgroup_property, bus_append_execute_property, bus_append_kill_property,
    bus_append_service_property, bus_append_socket_property;
SettingEncoder bus_append_unit_property, bus_append_timer_property, bus_append_path_property,
    bus_append_mount_property, bus_append_automount_property, bus_append_scope_property;
