#pragma once
// Values as lines of unit files and of kept state. Each form is the opposite of one way of reading, so that a
// value comes back as it was. For readers who expand specifiers "%" has to be doubled besides.
#include "fundamental/api.h"

CV_API_BEGIN
// A line break would end the setting and begin another one.
bool is_one_line(const char *text);
// Whether it can stand up to the end of a line as it is: there, blanks at its ends aren't read.
bool is_setting_text(const char *text);

// A word for EXTRACT_UNQUOTE, with quotes where it needs them. Only EXTRACT_CUNESCAPE brings line breaks
// back.
char *setting_word(const char *text);
// One of the fields of a word, which ":" separates, for EXTRACT_CUNESCAPE.
char *setting_field(const char *text);
// With a backslash before each of the characters, as they stand between quotes or are no separators.
char *protect_characters(const char *text, const char *characters);
CV_API_END
