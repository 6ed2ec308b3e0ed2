#include "basic/text/suffix-table.h"

#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <errno.h>
#include <string.h>

static StrbufNode *free_node(StrbufNode *node) {
    for (int i = 0; i < node->children_count; i++)
        free_node(node->children[i].child);
    free(node->children);
    free(node);
    return nullptr;
}

Strbuf *strbuf_new() {
    OwnedStrbuf table(make_object<Strbuf>());
    if (!table || !greedy_realloc0(table->buf, 1))
        return nullptr;
    table->root = make_object<StrbufNode>();
    if (!table->root)
        return nullptr;
    table->len = 1; // the empty text
    table->nodes_count = 1;
    return table.release();
}

void strbuf_complete(Strbuf *table) {
    if (table && table->root)
        table->root = free_node(table->root);
}

Strbuf *strbuf_free(Strbuf *table) {
    if (!table)
        return nullptr;
    strbuf_complete(table);
    free(table->buf);
    return destroy_object(table);
}

// Where the character stands among the node's children, or belongs.
static unsigned child_position(const StrbufNode *node, uint8_t c) {
    unsigned low = 0, high = node->children_count;
    while (low < high) {
        const unsigned middle = (low + high) / 2;
        if (node->children[middle].c < c)
            low = middle + 1;
        else
            high = middle;
    }
    return low;
}

ssize_t strbuf_add_string(Strbuf *table, const char *text, size_t length) {
    check(table);
    check(text || length == 0);
    // A NUL would end the text early in the table, and be one character more than a node can count.
    if (!table->root || (length > 0 && memchr(text, 0, length)))
        return -EINVAL;

    table->in_count++;
    if (length == 0) {
        table->dedup_count++;
        return 0;
    }
    table->in_len += length;

    StrbufNode *node = table->root;
    unsigned position;
    uint8_t c;
    for (size_t depth = 0;; depth++) {
        const char *node_end = table->buf + node->value_off + node->value_len;
        if (depth == length || (node->value_len >= length && memcmp(node_end - length, text, length) == 0)) {
            table->dedup_len += length;
            table->dedup_count++;
            return node_end - length - table->buf;
        }
        c = static_cast<uint8_t>(text[length - 1 - depth]);
        position = child_position(node, c);
        if (position == node->children_count || node->children[position].c != c)
            break;
        node = node->children[position].child;
    }

    const size_t offset = table->len;
    if (!greedy_realloc(table->buf, offset + length + 1) ||
        !greedy_realloc(node->children, node->children_count + 1u))
        return -ENOMEM;
    StrbufNode *added = TRY_NEW(make_object(StrbufNode{offset, length, 0, nullptr}));

    memcpy(table->buf + offset, text, length);
    table->buf[offset + length] = 0;
    table->len += length + 1;
    memmove(node->children + position + 1, node->children + position,
            (node->children_count - position) * sizeof(StrbufChildEntry));
    node->children[position] = {c, added};
    node->children_count++;
    table->nodes_count++;
    return static_cast<ssize_t>(offset);
}
