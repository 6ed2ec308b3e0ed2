#include "shared/hardware/hardware-database-compiler.h"

#include "basic/files/config-lists.h"
#include "basic/files/line-reading.h"
#include "basic/files/safe-lookup.h"
#include "basic/files/temporary-files.h"
#include "basic/io/streams.h"
#include "basic/log/log-records.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/suffix-table.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "libcorvane/cv-hwdb/hardware-database-file.h"
#include "shared/labels/labelled-files.h"

#include <endian.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

static constexpr const char *source_directories[] = {"/etc/vorn/hwdb.d", "/usr/lib/vorn/hwdb.d", nullptr};
constexpr uint64_t TOOL_VERSION = 255;

namespace {

struct TrieNode;

struct TrieChild {
    uint8_t character;
    TrieNode *node;
};

// Texts are offsets in the trie's table.
struct TrieValue {
    size_t key, value, filename;
    uint32_t line_number;
    uint16_t file_priority;
};

struct TrieNode {
    size_t prefix = 0;
    TrieChild *children = nullptr; // sorted by character
    size_t n_children = 0;
    TrieValue *values = nullptr; // sorted by key
    size_t n_values = 0;
};

TrieNode *trie_node_cleanup(TrieNode *node) {
    if (!node)
        return nullptr;
    for (size_t i = 0; i < node->n_children; i++)
        (void) trie_node_cleanup(node->children[i].node);
    free(node->children);
    free(node->values);
    return destroy_object(node);
}
using OwnedTrieNode = Owned<TrieNode, trie_node_cleanup>;

// Where a property comes from.
struct SourceLine {
    const char *filename;
    uint16_t file_priority;
    uint32_t line_number;
};

class Trie {
public:
    explicit Trie(bool compat) : compat_(compat) {}
    int begin();
    int import_file(const char *path, uint16_t priority);
    void complete();
    int store(const char *path) const;

private:
    int insert_data(char **matches, const char *line, const SourceLine &source);
    int insert(const char *match, const char *key, const char *value, const SourceLine &source);
    int split(TrieNode *node, size_t position);
    int trie_node_add_value(TrieNode *node, const char *key, const char *value, const SourceLine &source);
    int add_text(const char *text, size_t *ret);
    const char *text(size_t offset) const { return texts_->buf + offset; }

    uint64_t value_size() const { return compat_ ? HWDB_OLD_VALUE_SIZE : sizeof(HwdbValue); }
    uint64_t trie_store_nodes_size(const TrieNode *node) const;
    int trie_store_nodes(FILE *f, const TrieNode *node, uint64_t texts_start, uint64_t *position,
                         uint64_t *ret_offset) const;
    int write(FILE *f) const;

    bool compat_;
    OwnedTrieNode root_;
    OwnedStrbuf texts_;
    size_t n_nodes_ = 1, n_children_ = 0, n_values_ = 0;
};

} // namespace

// ---- The tree ----

int Trie::begin() {
    root_ = TRY_NEW(OwnedTrieNode(make_object(TrieNode{})));
    texts_ = TRY_NEW(OwnedStrbuf(strbuf_new()));
    return 0;
}

int Trie::add_text(const char *text, size_t *ret) {
    const ssize_t offset = strbuf_add_string(texts_.get(), text, strlen(text));
    if (offset < 0)
        return static_cast<int>(offset);
    *ret = static_cast<size_t>(offset);
    return 0;
}

// The first of the sorted items that isn't less than what is looked for.
template <typename Item, typename Compare>
static size_t find_place(const Item *items, size_t count, const Compare &compare) {
    size_t low = 0;
    for (size_t high = count; low < high;) {
        const size_t middle = (low + high) / 2;
        (compare(items[middle]) < 0 ? low : high) = compare(items[middle]) < 0 ? middle + 1 : middle;
    }
    return low;
}

template <typename Item>
static int insert_at(Item *&items, size_t &count, size_t position, const Item &item) {
    TRY_NEW(greedy_realloc(items, count + 1));
    memmove(items + position + 1, items + position, (count - position) * sizeof(Item));
    items[position] = item;
    count++;
    return 0;
}

static size_t place_of_child(const TrieNode *node, uint8_t character) {
    return find_place(node->children, node->n_children,
                      [=](const TrieChild &child) { return child.character - character; });
}

static TrieNode *child_of(const TrieNode *node, uint8_t character) {
    const size_t position = place_of_child(node, character);
    return position < node->n_children && node->children[position].character == character
               ? node->children[position].node
               : nullptr;
}

// The node takes the child over.
static int node_add_child(TrieNode *node, uint8_t character, OwnedTrieNode *child) {
    TRY(insert_at(node->children, node->n_children, place_of_child(node, character),
                  {character, child->get()}));
    (void) child->release();
    return 0;
}

int Trie::trie_node_add_value(TrieNode *node, const char *key, const char *value, const SourceLine &source) {
    TrieValue added = {.line_number = source.line_number, .file_priority = source.file_priority};
    TRY(add_text(key, &added.key));
    TRY(add_text(value, &added.value));
    if (!compat_)
        TRY(add_text(source.filename, &added.filename));

    const size_t position = find_place(node->values, node->n_values,
                                       [&](const TrieValue &other) { return strcmp(text(other.key), key); });
    if (position < node->n_values && streq(text(node->values[position].key), key)) {
        node->values[position] = added;
        return 0;
    }
    TRY(insert_at(node->values, node->n_values, position, added));
    n_values_++;
    return 0;
}

// The node keeps the characters before the position; a new one below it gets the rest, and all it held.
int Trie::split(TrieNode *node, size_t position) {
    const size_t old_prefix = node->prefix;
    const auto character = static_cast<uint8_t>(text(old_prefix)[position]);
    const OwnedString kept = TRY_NEW(OwnedString(strndup(text(old_prefix), position)));
    size_t prefix;
    TRY(add_text(kept.get(), &prefix));

    TrieNode shorter = {.prefix = prefix};
    OwnedTrieNode below = TRY_NEW(OwnedTrieNode(make_object(TrieNode{})));
    TrieNode *moved = below.get();
    TRY(node_add_child(&shorter, character, &below));
    *moved = *node;
    moved->prefix = old_prefix + position + 1;
    *node = shorter;
    n_nodes_++;
    n_children_++;
    return 0;
}

int Trie::insert(const char *match, const char *key, const char *value, const SourceLine &source) {
    for (TrieNode *node = root_.get();;) {
        const char *prefix = text(node->prefix);
        size_t common = 0;
        while (prefix[common] && prefix[common] == match[common])
            common++;
        if (prefix[common])
            TRY(split(node, common));
        match += common;
        if (!*match)
            return trie_node_add_value(node, key, value, source);

        const auto character = static_cast<uint8_t>(*match++);
        if (TrieNode *child = child_of(node, character)) {
            node = child;
            continue;
        }
        OwnedTrieNode child = TRY_NEW(OwnedTrieNode(make_object(TrieNode{})));
        TRY(add_text(match, &child->prefix));
        TRY(trie_node_add_value(child.get(), key, value, source));
        TRY(node_add_child(node, character, &child));
        n_nodes_++;
        n_children_++;
        return 0;
    }
}

// ---- Source files ----

#define ignore_line(source, ...)                                                                             \
    ((void) log_syntax(nullptr, LOG_WARNING, (source).filename, (source).line_number, 0, __VA_ARGS__))

int Trie::insert_data(char **matches, const char *line, const SourceLine &source) {
    const char *equals = strchr(line, '=');
    if (!equals) {
        ignore_line(source, "Key-value pair expected but got \"%s\", ignoring.", line);
        return 0;
    }
    // One space in front marks a property, however far the line is indented.
    const char *name = line + strspn(line, " \t");
    const OwnedString key = TRY_NEW(format_text(" %.*s", static_cast<int>(equals - name), name));
    if (!key[1]) {
        ignore_line(source, "Empty key in \"%s=%s\", ignoring.", key.get(), equals + 1);
        return 0;
    }
    for (const char *match : each_string(matches))
        TRY(insert(match, key.get(), equals + 1, source));
    return 0;
}

int Trie::import_file(const char *path, uint16_t priority) {
    const OwnedStream f(fopen(path, "re"));
    if (!f)
        return -errno;
    enum { NONE, MATCH, DATA } state = NONE;
    OwnedStrings matches;
    SourceLine source = {path, priority, 0};
    for (OwnedString line; TRY(read_line(f.get(), LONG_LINE_MAX, Out(line))) > 0;) {
        source.line_number++;
        if (line[0] == '#')
            continue;
        line[strcspn(line.get(), "#")] = 0;
        (void) delete_trailing_chars(line.get(), WHITESPACE "\v\f");

        const bool is_property = line[0] == ' ';
        if (!line[0]) {
            if (state == MATCH)
                ignore_line(source, "Property expected, ignoring record with no properties.");
            state = NONE;
        } else if (is_property && state == NONE)
            ignore_line(source, "Match expected but got indented property \"%s\", ignoring line.",
                        line.get());
        else if (is_property) {
            TRY(insert_data(matches.get(), line.get(), source));
            state = DATA;
        } else if (state == DATA) {
            ignore_line(source, "Property or empty line expected, got \"%s\", ignoring record.", line.get());
            state = NONE;
        } else {
            TRY(strv_extend(InOut(matches), line.get()));
            state = MATCH;
        }
        if (state == NONE)
            matches.reset();
    }
    if (state == MATCH)
        ignore_line(source, "Property expected, ignoring record with no properties.");
    return 0;
}

void Trie::complete() {
    strbuf_complete(texts_.get());
    log_debug("=== trie in-memory ===");
    log_debug("nodes:            %8zu bytes (%8zu)", n_nodes_ * sizeof(TrieNode), n_nodes_);
    log_debug("children arrays:  %8zu bytes (%8zu)", n_children_ * sizeof(TrieChild), n_children_);
    log_debug("values arrays:    %8zu bytes (%8zu)", n_values_ * sizeof(TrieValue), n_values_);
    log_debug("strings:          %8zu bytes", texts_->len);
    log_debug("strings incoming: %8zu bytes (%8zu)", texts_->in_len, texts_->in_count);
    log_debug("strings dedup'ed: %8zu bytes (%8zu)", texts_->dedup_len, texts_->dedup_count);
}

// ---- The compiled file ----

uint64_t Trie::trie_store_nodes_size(const TrieNode *node) const {
    uint64_t size = sizeof(HwdbNode) + node->n_children * sizeof(HwdbChild) + node->n_values * value_size();
    for (size_t i = 0; i < node->n_children; i++)
        size += trie_store_nodes_size(node->children[i].node);
    return size;
}

static int write_items(FILE *f, const void *items, size_t size, uint64_t *position) {
    if (size > 0 && fwrite(items, size, 1, f) != 1)
        return errno > 0 ? -errno : -EIO;
    *position += size;
    return 0;
}

// Children come before their parent, which has to know where they are.
int Trie::trie_store_nodes(FILE *f, const TrieNode *node, uint64_t texts_start, uint64_t *position,
                           uint64_t *ret_offset) const {
    const OwnedBlock<HwdbChild> children =
        TRY_NEW(OwnedBlock<HwdbChild>(allocate_zeroed<HwdbChild>(node->n_children)));
    for (size_t i = 0; i < node->n_children; i++) {
        uint64_t offset;
        TRY(trie_store_nodes(f, node->children[i].node, texts_start, position, &offset));
        children[i].character = node->children[i].character;
        children[i].node = htole64(offset);
    }

    *ret_offset = *position;
    const HwdbNode stored = {.prefix = htole64(texts_start + node->prefix),
                             .n_children = static_cast<uint8_t>(node->n_children),
                             .padding = {},
                             .n_values = htole64(node->n_values)};
    TRY(write_items(f, &stored, sizeof stored, position));
    TRY(write_items(f, children.get(), node->n_children * sizeof(HwdbChild), position));
    for (size_t i = 0; i < node->n_values; i++) {
        const TrieValue &value = node->values[i];
        const HwdbValue entry = {.key = htole64(texts_start + value.key),
                                 .value = htole64(texts_start + value.value),
                                 .filename = htole64(texts_start + value.filename),
                                 .line_number = htole32(value.line_number),
                                 .file_priority = htole16(value.file_priority),
                                 .padding = 0};
        TRY(write_items(f, &entry, value_size(), position));
    }
    return 0;
}

int Trie::write(FILE *f) const {
    HwdbHeader header = {.signature = {},
                         .tool_version = htole64(TOOL_VERSION),
                         .file_size = 0,
                         .header_size = htole64(sizeof(HwdbHeader)),
                         .node_size = htole64(sizeof(HwdbNode)),
                         .child_entry_size = htole64(sizeof(HwdbChild)),
                         .value_entry_size = htole64(value_size()),
                         .nodes_root = 0,
                         .nodes_length = 0,
                         .strings_length = htole64(texts_->len)};
    memcpy(header.signature, HWDB_SIGNATURE, sizeof header.signature);

    if (fseeko(f, sizeof header, SEEK_SET) < 0)
        return -errno;
    const uint64_t texts_start = sizeof header + trie_store_nodes_size(root_.get());
    uint64_t position = sizeof header, root;
    TRY(trie_store_nodes(f, root_.get(), texts_start, &position, &root));
    check(position == texts_start);
    TRY(write_items(f, texts_->buf, texts_->len, &position));
    header.file_size = htole64(position);
    header.nodes_root = htole64(root);
    header.nodes_length = htole64(texts_start - sizeof header);
    if (fseeko(f, 0, SEEK_SET) < 0)
        return -errno;
    uint64_t header_end = 0;
    TRY(write_items(f, &header, sizeof header, &header_end));

    log_debug("=== trie on-disk ===");
    log_debug("size:             %8lu bytes", position);
    log_debug("header:           %8zu bytes", sizeof header);
    log_debug("nodes:            %8lu bytes (%8lu)", n_nodes_ * sizeof(HwdbNode), n_nodes_);
    log_debug("child pointers:   %8lu bytes (%8lu)", n_children_ * sizeof(HwdbChild), n_children_);
    log_debug("value pointers:   %8lu bytes (%8lu)", n_values_ * value_size(), n_values_);
    log_debug("string store:     %8zu bytes", texts_->len);
    log_debug("strings start:    %8lu", texts_start);
    return 0;
}

// Readers see the old database or the whole new one.
int Trie::store(const char *path) const {
    OwnedStream f;
    OwnedString temporary;
    TRY(fopen_tmpfile_linkable(path, O_WRONLY | O_CLOEXEC, Out(temporary), Out(f)));
    OnExit remove_temporary([&] {
        if (temporary)
            (void) unlink(temporary.get());
    });
    if (fchmod(fileno(f.get()), 0444) < 0)
        return -errno;
    TRY(write(f.get()));
    TRY(flink_tmpfile(f.get(), temporary.get(), path, LINK_TMPFILE_REPLACE | LINK_TMPFILE_SYNC));
    remove_temporary.dismiss();
    return 0;
}

static int remove_database(const char *path) {
    if (unlink(path) >= 0)
        log_info("No hwdb files found, compiled hwdb database %s removed.", path);
    else if (errno == ENOENT)
        log_info("No hwdb files found, skipping.");
    else
        return log_error_errno(errno, "Failed to remove compiled hwdb database %s: %m", path);
    return 0;
}

int hwdb_update(const char *root, const char *hwdb_bin_dir, bool strict, bool compat) {
    const char *folder = hwdb_bin_dir ? hwdb_bin_dir : "/etc/vorn";
    OwnedString below;
    if (!is_empty(root)) // links in another system's tree lead to places in that tree
        TRY(chase(folder, root, CHASE_PREFIX_ROOT | CHASE_NONEXISTENT, Out(below), nullptr));
    const OwnedString path = TRY_NEW(path_join(below ? below.get() : folder, "hwdb.bin"));
    Trie trie(compat);
    TRY(trie.begin());
    OwnedStrings files;
    if (const int r =
            conf_files_list_strv(Out(files), ".hwdb", root, CONF_FILES_FILTER_MASKED, source_directories);
        r < 0)
        return log_error_errno(r, "Failed to enumerate hwdb files: %m");
    if (strv_is_empty(files.get()))
        return remove_database(path.get());

    int result = 0;
    uint16_t priority = 1;
    for (const char *file : each_string(files)) {
        log_debug("Reading file \"%s\"", file);
        const int r = trie.import_file(file, priority++);
        if (r == -ENOMEM) // a database with holes would look whole
            return log_oom();
        if (r < 0 && strict)
            result = r;
    }
    trie.complete();

    (void) mkdirat_parents_label(AT_FDCWD, path.get(), 0755);
    if (const int r = trie.store(path.get()); r < 0)
        return log_error_errno(r, "Failed to write database %s: %m", path.get());
    TRY(label_fix_full(AT_FDCWD, path.get(), path.get(), LabelFixFlags{}));
    return result;
}
