#include "basic/terminal/terminal-output.h"

#include "basic/files/file-identity.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/process-identity.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <limits.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

// Answers that aren't known yet are 0 for the size and negative for the rest.
static unsigned cached_columns, cached_lines;
static int cached_on_tty = -1, cached_on_dev_null = -1, cached_underline = -1;
static ColorMode cached_color_mode = _COLOR_MODE_INVALID;

void columns_lines_cache_reset(void) { cached_columns = cached_lines = 0; }

void reset_terminal_feature_caches(void) {
    columns_lines_cache_reset();
    cached_on_tty = cached_on_dev_null = cached_underline = -1;
    cached_color_mode = _COLOR_MODE_INVALID;
}

static int terminal_dimension(int fd, unsigned short winsize::*dimension) {
    if (fd < 0)
        return -EBADF;
    struct winsize size = {};
    if (ioctl(fd, TIOCGWINSZ, &size) < 0)
        return -errno;
    return size.*dimension > 0 ? size.*dimension : -EIO;
}

int fd_columns(int fd) { return terminal_dimension(fd, &winsize::ws_col); }
int fd_lines(int fd) { return terminal_dimension(fd, &winsize::ws_row); }

static unsigned output_dimension(const char *variable, int (*of_terminal)(int), unsigned otherwise) {
    const char *text = getenv(variable);
    int value;
    if (!text || safe_atoi(text, &value) < 0 || value <= 0 || value > USHRT_MAX)
        value = of_terminal(STDOUT_FILENO);
    return value > 0 ? static_cast<unsigned>(value) : otherwise;
}

unsigned columns(void) {
    if (cached_columns == 0)
        cached_columns = output_dimension("COLUMNS", fd_columns, 80);
    return cached_columns;
}

unsigned lines(void) {
    if (cached_lines == 0)
        cached_lines = output_dimension("LINES", fd_lines, 24);
    return cached_lines;
}

bool on_tty(void) {
    if (cached_on_tty < 0)
        cached_on_tty = isatty(STDOUT_FILENO) && isatty(STDERR_FILENO);
    return cached_on_tty;
}

static bool on_dev_null() {
    if (cached_on_dev_null < 0) {
        struct stat null, output, error;
        cached_on_dev_null = stat("/dev/null", &null) >= 0 && fstat(STDOUT_FILENO, &output) >= 0 &&
                             fstat(STDERR_FILENO, &error) >= 0 && stat_inode_same(&null, &output) &&
                             stat_inode_same(&null, &error);
    }
    return cached_on_dev_null;
}

static bool terminal_type_is_dumb() {
    const char *type = getenv("TERM");
    return !type || streq(type, "dumb");
}

bool terminal_is_dumb(void) { return (!isatty(STDOUT_FILENO) && !on_dev_null()) || terminal_type_is_dumb(); }

ColorMode parse_corvane_colors() {
    const char *text = getenv("CORVANE_COLORS");
    if (!text)
        return _COLOR_MODE_INVALID;
    if (streq(text, "16"))
        return COLOR_MODE_16;
    if (streq(text, "256"))
        return COLOR_MODE_256;
    const int on = parse_boolean(text);
    return on < 0 ? _COLOR_MODE_INVALID : on ? COLOR_MODE_ON : COLOR_MODE_OFF;
}

static ColorMode detect_color_mode() {
    const ColorMode asked_for = parse_corvane_colors();
    if (asked_for >= 0)
        return asked_for;
    if (getenv("NO_COLOR"))
        return COLOR_MODE_OFF;
    // Process 1 opens the console only while it writes, so its standard output says nothing.
    if (getpid_cached() == 1 ? terminal_type_is_dumb() : terminal_is_dumb())
        return COLOR_MODE_OFF;
    return streq_any(getenv("COLORTERM"), "truecolor", "24bit") ? COLOR_MODE_24BIT : COLOR_MODE_256;
}

ColorMode get_color_mode(void) {
    if (cached_color_mode < 0)
        cached_color_mode = detect_color_mode();
    return cached_color_mode;
}

bool underline_enabled(void) {
    // The kernel's own terminal shows underlined text in another colour.
    if (cached_underline < 0)
        cached_underline = colors_enabled() && !streq(getenv("TERM"), "linux");
    return cached_underline;
}

void get_log_colors(int priority, const char **on, const char **off, const char **highlight) {
    struct Colors {
        const char *on, *highlight;
    };
    const bool few = get_color_mode() == COLOR_MODE_16;
    Colors colors;
    if (priority <= LOG_ERR)
        colors = {ANSI_HIGHLIGHT_RED, ANSI_HIGHLIGHT};
    else if (priority == LOG_WARNING)
        colors = {few ? "\033[0;1;33m" : "\033[0;1;38;5;185m", ANSI_HIGHLIGHT};
    else if (priority == LOG_NOTICE)
        colors = {ANSI_HIGHLIGHT, ANSI_HIGHLIGHT_RED};
    else if (priority == LOG_INFO)
        return;
    else
        colors = {ansi_grey(), ANSI_HIGHLIGHT_RED};

    const auto set = [](const char **output, const char *sequence) {
        if (output)
            *output = colors_enabled() ? sequence : "";
    };
    set(on, colors.on);
    set(off, ANSI_NORMAL);
    set(highlight, colors.highlight);
}

int set_terminal_cursor_position(int fd, unsigned row, unsigned column) {
    check(fd >= 0);
    char sequence[sizeof("\033[4294967295;4294967295H")];
    (void) snprintf(sequence, sizeof(sequence), "\033[%u;%uH", row, column);
    const int r = loop_write(fd, sequence, SIZE_MAX);
    return r < 0 ? log_warning_errno(r, "Failed to set cursor position, ignoring: %m") : 0;
}
