#pragma once
// Settings changed at run time, written down as lines of unit files.
#include "core/units/unit.h"
#include "fundamental/flags.h"

enum UnitWriteFlags : unsigned {
    UNIT_RUNTIME = 1u << 0,
    UNIT_PERSISTENT = 1u << 1, // wins over runtime
    UNIT_PRIVATE = 1u << 2,    // for the section of the unit's type
    UNIT_ESCAPE_SPECIFIERS = 1u << 3,
    UNIT_ESCAPE_EXEC_SYNTAX_ENV = 1u << 4,
    UNIT_ESCAPE_EXEC_SYNTAX = 1u << 5,
    UNIT_ESCAPE_C = 1u << 6,
};
CV_FLAGS(UnitWriteFlags);
// Without one of the two nothing is written.
constexpr bool UNIT_WRITE_FLAGS_NOOP(UnitWriteFlags flags) {
    return !(flags & (UNIT_RUNTIME | UNIT_PERSISTENT));
}

CV_API_BEGIN
const char *unit_escape_setting(const char *value, UnitWriteFlags flags, char **buffer);
char *unit_concat_strv(char *const *list, UnitWriteFlags flags);
int unit_write_setting(Unit *u, UnitWriteFlags flags, const char *name, const char *data);
int unit_write_settingf(Unit *u, UnitWriteFlags flags, const char *name, const char *format, ...)
    __attribute__((format(printf, 4, 5)));
int unit_make_transient(Unit *u);
CV_API_END
