/*
 * Chooses between the plain and the UTF-8 form of a character for the output. special_glyph_full()
 * uses the enumeration's value as index into one table. Ordinary characters depend on the locale,
 * emoji on emoji_enabled(), which is stricter and remembers its first answer for the whole
 * process.
 */
#include "basic/terminal/display-glyphs.h"

#include "basic/terminal/locale-names.h"
#include "basic/text/environment-block.h"
#include "fundamental/check.h"
#include "fundamental/text-basics.h"

#include <stdlib.h>

// The first member isn't needed for the lookup. It lets the compiler check the order of the table.
struct Glyph {
    SpecialGlyph glyph;
    const char *plain, *utf8;
};

static constexpr Glyph glyphs[] = {
    {GLYPH_TREE_BAR, "| ", "\u2502 "},
    {GLYPH_TREE_FORK, "|-", "\u251C\u2500"},
    {GLYPH_TREE_LAST, "`-", "\u2514\u2500"},
    {GLYPH_TREE_GAP, "  ", "  "},
    {GLYPH_TREE_FIRST, ",-", "\u250C\u2500"},
    {GLYPH_DOTTED_BAR, ":", "\u2506"},
    {GLYPH_POINTER, ">", "\u2023"},
    {GLYPH_DOT_FILLED, "*", "\u25CF"},
    {GLYPH_DOT_HOLLOW, "*", "\u25CB"},
    {GLYPH_TIMES, "x", "\u00D7"},
    {GLYPH_CYCLE, "*", "\u21BB"},
    {GLYPH_BULLET, "*", "\u2022"},
    {GLYPH_MICRO, "u", "\u03BC"},
    {GLYPH_CHECK, "+", "\u2713"},
    {GLYPH_CROSS, "-", "\u2717"},
    {GLYPH_SHADE_LIGHT, "-", "\u2591"},
    {GLYPH_SHADE_DARK, "X", "\u2592"},
    {GLYPH_BLOCK, "#", "\u2588"},
    {GLYPH_SUM, "S", "\u03A3"},
    {GLYPH_UP, "^", "\u2191"},
    {GLYPH_DOWN, "v", "\u2193"},
    {GLYPH_LEFT, "<-", "\u2190"},
    {GLYPH_RIGHT, "->", "\u2192"},
    {GLYPH_ELLIPSIS, "...", "\u2026"},
    {GLYPH_LINK, "[LNK]", "[\U0001F855]"},
    {GLYPH_FACE_HALO, ":-]", "\U0001F607"},
    {GLYPH_FACE_GRIN, ":-}", "\U0001F600"},
    {GLYPH_FACE_SMILE, ":-)", "\U0001F642"},
    {GLYPH_FACE_NEUTRAL, ":-|", "\U0001F610"},
    {GLYPH_FACE_FROWN, ":-(", "\U0001F641"},
    {GLYPH_FACE_FEAR, ":-{", "\U0001F628"},
    {GLYPH_FACE_SICK, ":-[", "\U0001F922"},
    {GLYPH_LOCK_KEY, "o-,", "\U0001F510"},
    {GLYPH_FINGER_UP, "O=", "\U0001F446"},
    {GLYPH_RECYCLE, "~", "\u267B\uFE0F"},
    {GLYPH_CURVED_DOWN, "\\", "\u2935\uFE0F"},
    {GLYPH_SPARKLES, "*", "\u2728"},
    {GLYPH_BATTERY_LOW, "!", "\U0001FAAB"},
    {GLYPH_WARNING, "!", "\u26A0\uFE0F"},
    {GLYPH_DISK, "", "\U0001F4BD"},
    {GLYPH_GLOBE, "", "\U0001F30D"},
};
// An entry that is missing, doubled or out of place stops the build. Otherwise the lookup by index
// would return the wrong character.
static_assert([] {
    int next = 0;
    for (const Glyph &entry : glyphs)
        if (entry.glyph != next++)
            return false;
    return next == _GLYPH_MAX;
}());

// A valid $CORVANE_EMOJI wins. Otherwise a terminal must be named that is neither "dumb" nor
// "linux", and the locale must be UTF-8. Later changes of the environment have no effect.
bool emoji_enabled(void) {
    static int cached = -1;
    if (cached < 0) {
        cached = getenv_bool("CORVANE_EMOJI");
        if (cached < 0) {
            const char *terminal = getenv("TERM");
            cached = terminal && !streq_any(terminal, "dumb", "linux") && is_locale_utf8();
        }
    }
    return cached;
}

// A negative glyph gives a null pointer, so callers can pass _GLYPH_INVALID for "no character".
// force_utf skips the locale and the emoji setting. The strings are constants and must not be
// freed.
const char *special_glyph_full(SpecialGlyph glyph, bool force_utf) {
    if (glyph < 0)
        return nullptr;
    check(glyph < _GLYPH_MAX);
    const bool utf8 = force_utf || (glyph < _GLYPH_FIRST_EMOJI ? is_locale_utf8() : emoji_enabled());
    return utf8 ? glyphs[glyph].utf8 : glyphs[glyph].plain;
}
