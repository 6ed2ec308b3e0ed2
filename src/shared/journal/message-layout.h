#pragma once
// Lays a message out on a terminal: its lines stand below each other, and long ones are cut.
#include "shared/tools/output-modes.h"

#include <stddef.h>
#include <stdio.h>

// From this size on a text is too long to be shown in one piece.
constexpr size_t PRINT_CHAR_THRESHOLD = 300;

struct MessageText {
    const char *text;
    size_t length;
    size_t highlight[2] = {0, 0}; // a range of the text
    // A link may stand for the first bytes of the text. It begins no highlight.
    const char *link = nullptr;
    size_t link_length = 0;
};

struct MessageLayout {
    size_t prefix; // the column where the message begins
    unsigned n_columns;
    OutputFlags flags;
    int priority; // chooses the colours
    bool audit;
};

// True when something was cut.
bool print_multiline(FILE *f, const MessageLayout &layout, const MessageText &message);
