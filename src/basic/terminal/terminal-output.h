#pragma once
// What the terminal behind the output can do: its size, colours and underlining. Answers are kept per
// process.
#include "fundamental/api.h"

#include <errno.h>

enum ColorMode {
    COLOR_MODE_OFF,
    COLOR_MODE_ON, // asked for without a depth: 256 colours
    COLOR_MODE_16,
    COLOR_MODE_256,
    COLOR_MODE_24BIT,
    _COLOR_MODE_INVALID = -EINVAL,
};

#define ANSI_NORMAL "\033[0m"
#define ANSI_RED "\033[0;31m"
#define ANSI_BLUE "\033[0;34m"
#define ANSI_BRIGHT_BLUE "\033[0;94m"
#define ANSI_UNDERLINE "\033[0;4m"
#define ANSI_HIGHLIGHT "\033[0;1;39m"
#define ANSI_HIGHLIGHT_RED "\033[0;1;31m"
#define ANSI_HIGHLIGHT_BLUE "\033[0;1;34m"
#define ANSI_HIGHLIGHT_MAGENTA "\033[0;1;35m"
#define ANSI_HIGHLIGHT_CYAN "\033[0;1;36m"

CV_API_BEGIN
int fd_columns(int fd);
int fd_lines(int fd);
unsigned columns(void);
unsigned lines(void);
// Forget the size, or all answers, when the standard streams changed.
void columns_lines_cache_reset(void);
void reset_terminal_feature_caches(void);

bool on_tty(void);
bool terminal_is_dumb(void);
ColorMode get_color_mode(void);
bool underline_enabled(void);
// Sets the sequences for a log priority. Outputs may be NULL; they stay as they are where nothing applies.
void get_log_colors(int priority, const char **on, const char **off, const char **highlight);

int set_terminal_cursor_position(int fd, unsigned row, unsigned column);
CV_API_END

// What $CORVANE_COLORS asks for, _COLOR_MODE_INVALID when it leaves the choice open.
ColorMode parse_corvane_colors();

inline bool colors_enabled() { return get_color_mode() != COLOR_MODE_OFF; }

// The sequence where there are colours, "" elsewhere.
inline const char *if_colored(const char *sequence) { return colors_enabled() ? sequence : ""; }

inline const char *ansi_underline() { return underline_enabled() ? ANSI_UNDERLINE : ANSI_NORMAL; }

// The grey of a terminal with 16 colours isn't readable on all of the others.
inline const char *ansi_grey() {
    return get_color_mode() == COLOR_MODE_16 ? "\033[0;90m" : "\033[0;38;5;245m";
}
inline const char *ansi_highlight_grey() {
    return get_color_mode() == COLOR_MODE_16 ? "\033[0;1;90m" : "\033[0;1;38;5;245m";
}
