/*
 * Draws one frame of a moving three-star bar into a buffer, the middle star brighter; the caller
 * moves pos between frames.
 */
#include "shared/tools/progress-animation.h"

#include "basic/log/log.h"
#include "basic/terminal/terminal-output.h"

#include <string.h>

static char *put(char *at, const char *text) { return stpcpy(at, text); }

static char *blanks(char *at, unsigned n) {
    memset(at, ' ', n);
    return at + n;
}

// Width 5 and pos 3 give a blank, three stars and a blank. At pos 0 only the right star shows, in
// the first column; at pos 6 only the left one, in the last.
void draw_cylon(char *buffer, size_t buflen, unsigned width, unsigned pos) {
    check(buflen >= width + CYLON_OVERHEAD);
    check(pos <= width + 1);
    const bool colours = log_get_show_color();
    const auto colour = [&](const char *sequence) { return colours ? sequence : ""; };
    char *at = buffer;
    if (pos > 1) {
        at = blanks(at, pos - 2);
        at = put(put(at, colour(ANSI_RED)), "*");
    }
    if (pos > 0 && pos <= width)
        at = put(put(at, colour(ANSI_HIGHLIGHT_RED)), "*");
    at = put(at, colour(ANSI_NORMAL));
    if (pos < width) {
        at = put(put(at, colour(ANSI_RED)), "*");
        if (pos + 1 < width)
            at = blanks(at, width - pos - 1);
        at = put(at, colour(ANSI_NORMAL));
    }
    *at = 0;
}
