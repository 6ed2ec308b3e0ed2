/*
 * Turns the text given with a command-line option into a value. The JSON and signal parsers return
 * 1 once *ret is set, so a caller goes on only with a result above 0. The boolean parser differs:
 * its 0 is the value no. The path parser gives 0 on success and takes charge of the string in
 * *path.
 */
#include "shared/tools/option-values.h"

#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/signal-names.h"
#include "basic/text/paths.h"
#include "fundamental/result.h"
#include "shared/tools/table-output.h"

#include <stdio.h>

int parse_json_argument(const char *text, JsonFormatFlags *ret) {
    check(text && ret);
    if (streq(text, "pretty"))
        *ret = JSON_FORMAT_PRETTY | JSON_FORMAT_COLOR_AUTO;
    else if (streq(text, "short"))
        *ret = JSON_FORMAT_NEWLINE;
    else if (streq(text, "off"))
        *ret = JSON_FORMAT_OFF;
    else if (streq(text, "help")) {
        puts("pretty\nshort\noff");
        return 0;
    } else
        return log_error_errno(synthetic_errno(EINVAL), "Unknown argument to --json= switch: %s", text);
    return 1;
}

int parse_boolean_argument(const char *option, const char *text, bool *ret) {
    check(option);
    // NULL counts as 1, so "--option" alone means yes. Text that can't be read gives a negative
    // value, which is passed on as the error.
    const int value = text ? parse_boolean(text) : 1;
    if (value < 0)
        return log_error_errno(value, "Failed to parse boolean argument to %s: %s.", option, text);
    // ret may be NULL for callers to whom the result is enough.
    if (ret)
        *ret = value;
    return value;
}

int parse_path_argument(const char *text, bool suppress_root, char **path) {
    check(path);
    OwnedString absolute;
    if (!is_empty(text)) {
        const int r = path_make_absolute_cwd(text, Out(absolute));
        if (r < 0)
            return log_error_errno(r, "Failed to parse path \"%s\" and make it absolute: %m", text);
        path_simplify(absolute.get());
        // With suppress_root, "/" is dropped here and *path becomes NULL.
        if (suppress_root && empty_or_root(absolute.get()))
            absolute.reset();
    }
    // The old string goes only after everything that can fail, so an error leaves *path unchanged.
    // It must be NULL or come from malloc().
    free(*path);
    *path = absolute.release();
    return 0;
}

static int list_signals() {
    const OwnedTable table = table_new("signal", "name");
    if (!table)
        return log_oom();
    for (int signal = 1; signal < _NSIG; signal++) {
        // One number fills both cells of a row, shown first as a number and then as a signal.
        const int r = table_add_many(table.get(), TABLE_INT, signal, TABLE_SIGNAL, signal);
        if (r < 0)
            return log_error_errno(r, "Failed to add cells to table: %m");
    }
    const int r = table_print(table.get(), nullptr);
    return r < 0 ? log_error_errno(r, "Failed to print table: %m") : 0;
}

int parse_signal_argument(const char *text, int *ret) {
    check(text && ret);
    if (streq(text, "help")) {
        for (int signal = 0; signal < _NSIG; signal++)
            puts(signal_to_string(signal));
        return 0;
    }
    if (streq(text, "list"))
        return list_signals();
    const int signal = signal_from_string(text);
    if (signal < 0)
        return log_error_errno(signal, "Failed to parse signal string \"%s\".", text);
    *ret = signal;
    return 1;
}
