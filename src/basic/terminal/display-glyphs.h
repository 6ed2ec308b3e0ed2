/*
 * Names the characters that the output may use and declares the lookup that turns them into text
 * for the terminal at hand.
 */
#pragma once
// Special characters of the output, each with a plain form for terminals that can't show it.
#include "fundamental/api.h"

#include <errno.h>

// The values are indexes into the table of glyphs, so both must keep the same order. Emoji have to
// stay behind _GLYPH_FIRST_EMOJI, because the lookup tells the two groups apart by that border
// alone.
enum SpecialGlyph {
    GLYPH_TREE_BAR,
    GLYPH_TREE_FORK,
    GLYPH_TREE_LAST,
    GLYPH_TREE_GAP,
    GLYPH_TREE_FIRST,
    GLYPH_DOTTED_BAR,
    GLYPH_POINTER,
    GLYPH_DOT_FILLED,
    GLYPH_DOT_HOLLOW,
    GLYPH_TIMES,
    GLYPH_CYCLE,
    GLYPH_BULLET,
    GLYPH_MICRO,
    GLYPH_CHECK,
    GLYPH_CROSS,
    GLYPH_SHADE_LIGHT,
    GLYPH_SHADE_DARK,
    GLYPH_BLOCK,
    GLYPH_SUM,
    GLYPH_UP,
    GLYPH_DOWN,
    GLYPH_LEFT,
    GLYPH_RIGHT,
    GLYPH_ELLIPSIS,
    GLYPH_LINK,
    _GLYPH_FIRST_EMOJI,
    GLYPH_FACE_HALO = _GLYPH_FIRST_EMOJI,
    GLYPH_FACE_GRIN,
    GLYPH_FACE_SMILE,
    GLYPH_FACE_NEUTRAL,
    GLYPH_FACE_FROWN,
    GLYPH_FACE_FEAR,
    GLYPH_FACE_SICK,
    GLYPH_LOCK_KEY,
    GLYPH_FINGER_UP,
    GLYPH_RECYCLE,
    GLYPH_CURVED_DOWN,
    GLYPH_SPARKLES,
    GLYPH_BATTERY_LOW,
    GLYPH_WARNING,
    GLYPH_DISK,
    GLYPH_GLOBE,
    _GLYPH_MAX,
    _GLYPH_INVALID = -EINVAL,
};
// Adding or removing a character means changing this number too.
static_assert(_GLYPH_MAX == 41);

CV_API_BEGIN
bool emoji_enabled(void);
// With force_utf the UTF-8 form is returned whatever the locale.
const char *special_glyph_full(SpecialGlyph glyph, bool force_utf);
CV_API_END

inline const char *special_glyph(SpecialGlyph glyph) { return special_glyph_full(glyph, false); }
