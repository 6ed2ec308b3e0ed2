#pragma once
// A table of texts in one block, as files store it: each text once, and one that ends another shares its
// bytes.
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <stddef.h>
#include <stdint.h>
#include <sys/types.h>

struct StrbufNode;

struct StrbufChildEntry {
    uint8_t c;
    StrbufNode *child;
};

// The way from the root spells the end of the node's text, last character first.
struct StrbufNode {
    size_t value_off;
    size_t value_len;
    uint8_t children_count;
    StrbufChildEntry *children; // sorted by character
};

struct Strbuf {
    char *buf; // texts with their NUL; the empty one is at 0
    size_t len;
    StrbufNode *root; // NULL once the table is complete

    size_t nodes_count;
    size_t in_count, in_len;       // what was added
    size_t dedup_len, dedup_count; // what of it was there already
};

CV_API_BEGIN
Strbuf *strbuf_new(void);
// The text's offset in the table.
ssize_t strbuf_add_string(Strbuf *table, const char *text, size_t length);
// Frees what only serves adding.
void strbuf_complete(Strbuf *table);
Strbuf *strbuf_free(Strbuf *table);
CV_API_END

using OwnedStrbuf = Owned<Strbuf, strbuf_free>;
