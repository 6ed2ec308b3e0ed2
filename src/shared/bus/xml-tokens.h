#pragma once
// Reads introspection data and similar simple XML piece by piece: no entities, no namespaces, no validation.
#include "fundamental/api.h"

enum XmlToken {
    XML_END,
    XML_TEXT,
    XML_TAG_OPEN,
    XML_TAG_CLOSE,       // "</name"
    XML_TAG_CLOSE_EMPTY, // "/>"
    XML_ATTRIBUTE_NAME,
    XML_ATTRIBUTE_VALUE,
};

CV_API_BEGIN
// The next token, whose text is a new one or NULL. The caller keeps the position, the state (0 at first) and,
// if wanted, the number of the line. After a failure the position is as before.
int xml_tokenize(const char **p, char **name, int *state, unsigned *line);
CV_API_END
