/*
 * Turns options of the manager into values: status output, the terminal to switch to after a
 * crash, the default output of units, watchdog times and the console for confirming spawns. The
 * functions named parse_ take plain text and leave it to their caller to report an error, as
 * config_parse_crash_chvt() does for configuration files.
 */
#include "basic/numbers/number-parse.h"
#include "basic/text/text-edit.h"
#include "core/manager/manager.h"
#include "core/manager/status-output.h"
#include "core/settings/parser-tools.h"
#include "core/settings/setting-parsers.h"
#include "fundamental/result.h"

CONFIG_PARSER(config_parse_show_status) {
    TARGET(ShowStatus, target);
    const int r = parse_show_status(rvalue, target);
    return r < 0 ? ignore_setting(r, "Failed to parse show status setting, ignoring: %s", rvalue) : 0;
}

NAME_PARSER(status_unit_format, StatusUnitFormat, status_unit_format_from_string,
            "Failed to parse status unit format, ignoring: %s")

int parse_crash_chvt(const char *value, int *ret) {
    check(value && ret);
    // Numbers come first, because "1" and "0" would pass as booleans too: "1" gives 1, whereas
    // "yes" gives 0 and "no" gives -1.
    if (safe_atoi(value, ret) >= 0)
        return 0;
    *ret = TRY(parse_boolean(value)) ? 0 : -1;
    return 0;
}

CONFIG_PARSER(config_parse_crash_chvt) {
    TARGET(int, target);
    const int r = parse_crash_chvt(rvalue, target);
    return r < 0 ? ignore_setting(r, "Failed to parse CrashChangeVT= setting, ignoring: %s", rvalue) : 0;
}

CONFIG_PARSER(config_parse_output_restricted) {
    TARGET(ExecOutput, target);
    ExecOutput output;
    if (streq_any(rvalue, "syslog", "syslog+console")) {
        output = streq(rvalue, "syslog") ? EXEC_OUTPUT_JOURNAL : EXEC_OUTPUT_JOURNAL_AND_CONSOLE;
        log_syntax(unit, LOG_NOTICE, filename, line, 0,
                   "Standard output type %s is obsolete, automatically updating to %s. Please update your "
                   "configuration.",
                   rvalue, exec_output_to_string(output));
    } else {
        output = exec_output_from_string(rvalue);
        if (output < 0)
            return ignore_setting(output, "Failed to parse output type, ignoring: %s", rvalue);
        // These need something that belongs to one unit.
        if (output >= EXEC_OUTPUT_SOCKET)
            return ignore_setting(0,
                                  "Standard output types socket, fd:, file:, append:, truncate: are not "
                                  "supported as defaults, ignoring: %s",
                                  rvalue);
    }
    *target = output;
    return 0;
}

CONFIG_PARSER(config_parse_watchdog_sec) {
    TARGET(usec_t, timeout);
    // These two words aren't time spans, so they are caught before the general parser.
    // USEC_INFINITY stands for the default, 0 for no watchdog.
    if (streq(rvalue, "default"))
        *timeout = USEC_INFINITY;
    else if (streq(rvalue, "off"))
        *timeout = 0;
    else
        return config_parse_sec(unit, filename, line, section, section_line, lvalue, ltype, rvalue, data,
                                userdata);
    return 0;
}

int parse_confirm_spawn(const char *value, char **ret_console) {
    check(ret_console);
    // No value or a true one gives "/dev/console", a false one null. Text that is no boolean names
    // the terminal: "tty2" becomes "/dev/tty2", while "/dev/pts/3" has a slash and is copied as it
    // is. The caller has to free the result.
    const int confirm = value ? parse_boolean(value) : true;
    OwnedString console;
    if (confirm > 0)
        console = TRY_NEW(copy_text("/dev/console"));
    else if (confirm < 0)
        console = TRY_NEW(strchr(value, '/') ? copy_text(value) : strjoin("/dev/", value));
    *ret_console = console.release();
    return 0;
}
