/*
 * Splits simple XML into tokens, one for each call, with the position and a small state kept by
 * the caller. A call works on a cursor of its own, which moves between text, the inside of a tag
 * and the place after an attribute name. Comments, declarations and the end of an opening tag
 * produce no token, so one call may pass over several of them. The caller's variables are written
 * only after everything has succeeded.
 */
#include "shared/bus/xml-tokens.h"

#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <algorithm>

// The start state reads like text and exists so that the first call can set the line number to 1.
// The caller passes it as 0, so it must stay first.
enum XmlState : int { XML_STATE_START, XML_STATE_TEXT, XML_STATE_TAG, XML_STATE_ATTRIBUTE };

struct XmlCursor {
    const char *at;
    int state;
    const char *text = nullptr; // of the token
    size_t length = 0;

    int next();

private:
    // Hands out a piece of the input without copying it and moves right behind it.
    int take(XmlToken token, const char *begin, size_t size, XmlState after) {
        text = begin;
        length = size;
        at = begin + size;
        state = after;
        return token;
    }
    int skip_unread_markup();
    int next_in_text();
    int next_in_tag();
    int next_value();
};

// Comments, processing instructions and declarations say nothing to the caller. 1 when there was one.
int XmlCursor::skip_unread_markup() {
    // "<!--" must be tried before "<!", otherwise "<!-- a > b -->" would end at its first '>'.
    static constexpr struct {
        const char *begin, *end;
    } markup[] = {{"<!--", "-->"}, {"<?", "?>"}, {"<!", ">"}};
    for (const auto &[begin, end] : markup)
        if (const char *inside = startswith(at, begin)) {
            const char *found = strstr(inside, end);
            if (!found)
                return -EINVAL;
            at = found + strlen(end);
            return 1;
        }
    return 0;
}

int XmlCursor::next_in_text() {
    do {
        if (!*at)
            return XML_END;
        if (*at != '<')
            return take(XML_TEXT, at, strcspn(at, "<"), XML_STATE_TEXT);
    } while (TRY(skip_unread_markup()) > 0);
    // The bool adds one to the offset: in "</node>" the name begins at at + 2, in "<node>" at at +
    // 1.
    const bool closes = at[1] == '/';
    const char *name = at + 1 + closes;
    const size_t size = strcspn(name, WHITESPACE "/>");
    // A name that runs to the end of the input belongs to a tag cut short, hence the error.
    return name[size] ? take(closes ? XML_TAG_CLOSE : XML_TAG_OPEN, name, size, XML_STATE_TAG) : -EINVAL;
}

int XmlCursor::next_in_tag() {
    at = skip_whitespace(at);
    if (const size_t size = strcspn(at, WHITESPACE "=/>"))
        return take(XML_ATTRIBUTE_NAME, at, size, XML_STATE_ATTRIBUTE);
    if (at[0] == '/' && at[1] == '>') {
        // No text is set for this token, so the caller receives NULL as its name.
        at += 2;
        state = XML_STATE_TEXT;
        return XML_TAG_CLOSE_EMPTY;
    }
    if (*at != '>')
        return -EINVAL;
    // The '>' is no token, so the same call goes on: for "<a>hi" the second call returns the text
    // "hi".
    ++at;
    return next_in_text();
}

int XmlCursor::next_value() {
    // An attribute without a value is accepted; whatever follows its name is read as the rest of
    // the tag.
    if (*at != '=')
        return next_in_tag();
    const char *value = ++at;
    if (*value == '"' || *value == '\'') {
        const char *end = strchr(value + 1, *value);
        if (!end)
            return -EINVAL;
        take(XML_ATTRIBUTE_VALUE, value + 1, static_cast<size_t>(end - value - 1), XML_STATE_TAG);
        // take() stopped at the closing quote, which has to be passed too.
        at = end + 1;
        return XML_ATTRIBUTE_VALUE;
    }
    const size_t size = strcspn(value, WHITESPACE ">");
    return take(XML_ATTRIBUTE_VALUE, value, value[size] ? size : 0, XML_STATE_TAG);
}

int XmlCursor::next() {
    switch (state) {
    case XML_STATE_TEXT:
        return next_in_text();
    case XML_STATE_TAG:
        return next_in_tag();
    case XML_STATE_ATTRIBUTE:
        return next_value();
    }
    check_not_reached();
}

int xml_tokenize(const char **p, char **name, int *state, unsigned *line) {
    check(p && *p);
    check(name);
    check(state);
    XmlCursor cursor{.at = *p, .state = *state == XML_STATE_START ? XML_STATE_TEXT : *state};
    // A failure returns here, or at the allocation below, before any of the caller's variables has
    // changed.
    const int token = TRY(cursor.next());
    OwnedString text;
    if (cursor.text)
        text = OwnedString(TRY_NEW(strndup(cursor.text, cursor.length)));
    // Counts the line breaks passed by this call, so the number is that of the token's end: a
    // first token of two line breaks gives 1 + 2 = 3.
    if (line)
        *line =
            (*state == XML_STATE_START ? 1 : *line) + static_cast<unsigned>(std::count(*p, cursor.at, '\n'));
    *p = cursor.at;
    *state = cursor.state;
    *name = text.release();
    return token;
}
