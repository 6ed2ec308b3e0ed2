#pragma once
// Settings of control groups that arrive over the bus, by subject. 1: taken, 0: the name is another.
#include "core/bus/transient-setting.h"
#include "core/control-groups/cgroup-settings.h"

int set_network_access(const TransientSetting &set, CGroupContext *c);
int set_network_programs(const TransientSetting &set); // only while the unit is made

// A list as the unit's file gets it, whole: the first line drops what the files before it say. A running unit
// has a drop-in for each setting, which the next value replaces, so only the stored list can tell it all.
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
