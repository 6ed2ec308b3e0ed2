/*
 * Looks up the properties of a device in a compiled database that is mapped read-only into memory.
 * Opening a handle checks the header and takes the entry sizes from it. A lookup follows the
 * modalias down the tree while the text is literal, and hands over to fnmatch() where a pattern
 * begins. What matches is gathered in a map kept by the handle, whose names and entries point into
 * the mapping. Each lookup replaces the results of the one before, so a caller has to seek before
 * it enumerates.
 */
#include "libcorvane/cv-hwdb/hardware-database.h"

#include "basic/collections/hash-containers.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/time/time-values.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-hwdb/hardware-database-file.h"

#include <endian.h>
#include <fnmatch.h>
#include <stdio.h>
#include <sys/mman.h>
#include <sys/stat.h>

// In order of precedence: cv_hwdb_new() and open_below() go through them from the top and keep the
// first that opens, and hwdb_should_reload() looks at the first that exists.
static constexpr const char *database_paths[] = {
    "/etc/corvane/hwdb/hwdb.bin",
    "/etc/vorn/hwdb.bin",
    "/usr/lib/corvane/hwdb/hwdb.bin",
    "/usr/lib/vorn/hwdb.bin",
};

struct cv_hwdb {
    unsigned n_ref = 1;
    OwnedFd file{};
    // As it was when the file was opened; hwdb_should_reload() compares its modification time with
    // that on disk.
    struct stat status = {};
    const char *data = nullptr;
    size_t size = 0;
    // Distances between entries as the header gives them. They may exceed the structs declared for
    // them, so stepping through the file has to use these and not sizeof.
    uint64_t node_size = 0, child_size = 0, value_size = 0;

    // Keys and entries are borrowed from the mapping and mustn't be used after it is gone.
    OrderedHashmap *properties = nullptr; // names to their entries in the file
    Iterator position = ITERATOR_START;
    bool properties_changed = false; // since the last seek
};

// ---- Opening ----

static int open_file(const char *path, OwnedFd *ret) {
    log_debug("Trying to open \"%s\"...", path);
    ret->reset(open(path, O_RDONLY | O_CLOEXEC));
    return *ret ? 0 : -errno;
}

static int open_first(const char **ret_path, OwnedFd *ret) {
    for (const char *path : database_paths) {
        // Only a missing file lets the search go on. One that exists but can't be opened, say for
        // lack of permission, ends it, so that a database of lower precedence doesn't quietly take
        // its place.
        const int r = open_file(path, ret);
        if (r >= 0)
            *ret_path = path;
        else if (r != -ENOENT)
            return log_debug_errno(r, "Failed to open %s: %m", path);
        if (r >= 0)
            return 0;
    }
    return log_debug_errno(synthetic_errno(ENOENT),
                           "hwdb.bin does not exist, please run 'corvane-hwdb update'");
}

// Texts are only checked for where they begin: the last byte of the file ends them all.
static bool is_sound(const HwdbHeader &header, const cv_hwdb &hwdb) {
    // Needs data, size and the three entry sizes to be set in the handle already. Reading the last
    // byte relies on the caller having turned away files shorter than the header, so that size is
    // at least 80.
    return memcmp(header.signature, HWDB_SIGNATURE, sizeof header.signature) == 0 &&
           le64toh(header.file_size) == hwdb.size && hwdb.node_size >= sizeof(HwdbNode) &&
           hwdb.child_size >= sizeof(HwdbChild) && hwdb.value_size >= HWDB_OLD_VALUE_SIZE &&
           hwdb.data[hwdb.size - 1] == 0;
}

static int hwdb_new(const char *path, cv_hwdb **ret) {
    OwnedHwdb hwdb = TRY_NEW(OwnedHwdb(make_object(cv_hwdb{})));
    if (!path)
        TRY(open_first(&path, &hwdb->file));
    else if (const int r = open_file(path, &hwdb->file); r < 0)
        return log_debug_errno(r, "Failed to open %s: %m", path);
    if (fstat(hwdb->file.get(), &hwdb->status) < 0)
        return log_debug_errno(errno, "Failed to stat %s: %m", path);
    // Has to come before the header is copied out of the mapping. The cast keeps the comparison
    // signed, as off_t is.
    if (hwdb->status.st_size < static_cast<off_t>(sizeof(HwdbHeader)))
        return log_debug_errno(synthetic_errno(EIO), "File %s is too short: %m", path);

    const auto size = static_cast<size_t>(hwdb->status.st_size);
    void *data = mmap(nullptr, size, PROT_READ, MAP_SHARED, hwdb->file.get(), 0);
    if (data == MAP_FAILED)
        return log_debug_errno(errno, "Failed to map %s: %m", path);
    hwdb->data = static_cast<const char *>(data);
    hwdb->size = size;

    HwdbHeader header;
    memcpy(&header, data, sizeof header);
    hwdb->node_size = le64toh(header.node_size);
    hwdb->child_size = le64toh(header.child_entry_size);
    hwdb->value_size = le64toh(header.value_entry_size);
    // The handle reaches the caller only after this check; on failure *ret stays untouched.
    if (!is_sound(header, *hwdb))
        return log_debug_errno(synthetic_errno(EINVAL), "Failed to recognize the format of %s", path);

    log_debug("=== trie on-disk ===");
    log_debug("tool version:          %lu", le64toh(header.tool_version));
    log_debug("file size:        %8li bytes", hwdb->status.st_size);
    log_debug("header size       %8lu bytes", le64toh(header.header_size));
    log_debug("strings           %8lu bytes", le64toh(header.strings_length));
    log_debug("nodes             %8lu bytes", le64toh(header.nodes_length));
    *ret = hwdb.release();
    return 0;
}

int cv_hwdb_new(cv_hwdb **ret) {
    check_return(ret, -EINVAL);
    return hwdb_new(nullptr, ret);
}

int cv_hwdb_new_from_path(const char *path, cv_hwdb **ret) {
    check_return(!is_empty(path), -EINVAL);
    check_return(ret, -EINVAL);
    return hwdb_new(path, ret);
}

cv_hwdb *cv_hwdb_ref(cv_hwdb *hwdb) {
    if (hwdb)
        hwdb->n_ref++;
    return hwdb;
}

cv_hwdb *cv_hwdb_unref(cv_hwdb *hwdb) {
    // Returns null while other references remain, too, so the result can always overwrite the
    // caller's pointer.
    if (!hwdb || --hwdb->n_ref > 0)
        return nullptr;
    if (hwdb->data)
        (void) munmap(const_cast<char *>(hwdb->data), hwdb->size);
    (void) hashmap_free(hwdb->properties);
    return destroy_object(hwdb);
}

bool hwdb_should_reload(cv_hwdb *hwdb) {
    if (!hwdb || !hwdb->file)
        return false;
    for (const char *path : database_paths) {
        struct stat status;
        // Only the first existing path counts. If the handle came from the third path and a file
        // has since appeared at the first, the times of these two are compared. Any difference
        // asks for a reload, even an older time, as after restoring a backup.
        if (stat(path, &status) >= 0)
            return timespec_load(&status.st_mtim) != timespec_load(&hwdb->status.st_mtim);
    }
    // None of the files exists any more, so what the handle holds is out of date.
    return true;
}

// ---- Looking up ----

namespace {

constexpr char PATTERN_BEGINNINGS[] = {'*', '?', '['};
// Has to name the same characters as PATTERN_BEGINNINGS: run() stops at them within a prefix,
// try_patterns_below() looks for them among the children.
constexpr bool begins_pattern(char c) { return IN_SET(c, '*', '?', '['); }

// A node whose children and values lie in the file.
struct Node {
    const char *prefix;
    const char *children, *values;
    uint64_t n_children, n_values;
};

// A pattern as it is spelled on the way down. What is added vanishes when the walk turns back.
struct Pattern {
    char text[2048] = "";
    size_t length = 0;

    // False when there is no room.
    [[nodiscard]] bool add(const char *more, size_t more_length) {
        // Equality fails as well, which keeps a byte for the NUL: at length 2046 one more
        // character fits, at 2047 none does.
        if (more_length >= sizeof text - length)
            return false;
        memcpy(text + length, more, more_length);
        cut(length + more_length);
        return true;
    }
    void cut(size_t new_length) {
        length = new_length;
        text[length] = 0;
    }
};

// Collects the properties of one device.
class HwdbSearch {
public:
    HwdbSearch(cv_hwdb *hwdb, const char *modalias) : hwdb_(hwdb), rest_(modalias) {}
    int run();

private:
    int read_node(uint64_t offset, Node *ret) const;
    uint64_t child(const Node &node, char character) const;
    int try_patterns(const Node &node, const char *prefix);
    int try_patterns_from(const Node &node, const char *prefix);
    int try_patterns_below(const Node &node);
    int add_values(const Node &node);
    int add_property(const char *entry);

    cv_hwdb *hwdb_;
    const char *rest_; // of the modalias
    Pattern pattern_;
    size_t unread_ = 0; // bytes that a sound tree can still have
};

} // namespace

static const char *text_at(const cv_hwdb *hwdb, uint64_t offset) {
    return offset < hwdb->size ? hwdb->data + offset : nullptr;
}

static HwdbValue read_value(const cv_hwdb *hwdb, const char *entry) {
    HwdbValue value = {};
    // Entries smaller than the full struct are read as old ones of 16 bytes; file and line then
    // stay zero.
    memcpy(&value, entry, hwdb->value_size < sizeof value ? HWDB_OLD_VALUE_SIZE : sizeof value);
    return value;
}

int HwdbSearch::read_node(uint64_t offset, Node *ret) const {
    HwdbNode node;
    // The first test keeps the subtraction in the second from wrapping around. Both matter because
    // offsets come straight from the file.
    if (offset > hwdb_->size || hwdb_->size - offset < hwdb_->node_size)
        return -EBADMSG;
    memcpy(&node, hwdb_->data + offset, sizeof node);
    uint64_t room = hwdb_->size - offset - hwdb_->node_size;
    const uint64_t n_values = le64toh(node.n_values);
    // Dividing the room avoids a product that could overflow: with 100 bytes left and children of
    // 16, at most 6 are accepted. The sizes were found to be nonzero on opening.
    if (node.n_children > room / hwdb_->child_size)
        return -EBADMSG;
    const uint64_t children_size = node.n_children * hwdb_->child_size;
    room -= children_size;
    const char *prefix = node.prefix ? text_at(hwdb_, le64toh(node.prefix)) : "";
    if (n_values > room / hwdb_->value_size || !prefix)
        return -EBADMSG;
    const char *children = hwdb_->data + offset + hwdb_->node_size;
    *ret = {prefix, children, children + children_size, node.n_children, n_values};
    return 0;
}

// The offset of the child, or 0.
uint64_t HwdbSearch::child(const Node &node, char character) const {
    // The file sorts characters as unsigned bytes. 0xE4 is 228 there and stands behind 'z' at 122,
    // while as a signed char it would be -28 and the search would turn the wrong way.
    const auto wanted = static_cast<uint8_t>(character);
    for (uint64_t low = 0, high = node.n_children; low < high;) {
        const uint64_t middle = (low + high) / 2;
        HwdbChild child;
        memcpy(&child, node.children + middle * hwdb_->child_size, sizeof child);
        if (child.character == wanted)
            return le64toh(child.node);
        (child.character < wanted ? low : high) = child.character < wanted ? middle + 1 : middle;
    }
    // 0 can stand for "none" because the header lies at that offset.
    return 0;
}

// Later files and later lines win.
static bool ranks_lower(const HwdbValue &a, const HwdbValue &b) {
    // The priority of a decides for both which field is compared, so that a priority is never held
    // against a filename offset. Entries equal in file and line don't rank lower, so the one met
    // last replaces the other.
    const uint64_t file_a = a.file_priority ? le16toh(a.file_priority) : le64toh(a.filename);
    const uint64_t file_b = a.file_priority ? le16toh(b.file_priority) : le64toh(b.filename);
    return file_a != file_b ? file_a < file_b : le32toh(a.line_number) < le32toh(b.line_number);
}

int HwdbSearch::add_property(const char *entry) {
    const HwdbValue value = read_value(hwdb_, entry);
    const char *key = text_at(hwdb_, le64toh(value.key));
    if (!key || !text_at(hwdb_, le64toh(value.value)))
        return -EBADMSG;
    if (*key != ' ')
        return 0;
    const char *name = key + 1;
    const char *known = hashmap_get<const char>(hwdb_->properties, name);
    // Old entries carry no file or line to compare; with them the one met last wins.
    if (known && hwdb_->value_size >= sizeof(HwdbValue) && ranks_lower(value, read_value(hwdb_, known)))
        return 0;
    TRY(hashmap_ensure_allocated(&hwdb_->properties, &string_hash_ops));
    // The map keeps the entry rather than its value, so that a later rival can be ranked against
    // it. The name leaves out the leading space, which is how callers ask for it.
    TRY(hashmap_replace(hwdb_->properties, name, const_cast<char *>(entry)));
    return 0;
}

int HwdbSearch::add_values(const Node &node) {
    for (uint64_t i = 0; i < node.n_values; i++)
        TRY(add_property(node.values + i * hwdb_->value_size));
    return 0;
}

// From here down keys are patterns for the rest of the modalias.
int HwdbSearch::try_patterns(const Node &node, const char *prefix) {
    // No part of a sound tree is met twice.
    const uint64_t node_size =
        hwdb_->node_size + node.n_children * hwdb_->child_size + node.n_values * hwdb_->value_size;
    // Without this budget, a child offset leading back up would send the recursion round in
    // circles. A node with two children of 16 bytes and one value of 32 uses up 24 + 32 + 32 = 88
    // bytes. The products can't overflow, as read_node() has checked them against the file size.
    if (node_size > unread_)
        return -EBADMSG;
    unread_ -= node_size;

    const size_t length = pattern_.length;
    // A pattern too long for the buffer is skipped with all that lies below it, without failing
    // the lookup.
    if (!pattern_.add(prefix, strlen(prefix)))
        return 0;
    for (uint64_t i = 0; i < node.n_children; i++) {
        HwdbChild entry;
        memcpy(&entry, node.children + i * hwdb_->child_size, sizeof entry);
        const char character = static_cast<char>(entry.character);
        const size_t prefix_end = pattern_.length;
        if (!pattern_.add(&character, 1))
            break;
        Node child;
        TRY(read_node(le64toh(entry.node), &child));
        TRY(try_patterns(child, child.prefix));
        pattern_.cut(prefix_end);
    }
    // By now the children's characters are cut off again, so the text spells this node's own
    // pattern. Without flags, '*' matches slashes too.
    if (node.n_values > 0 && fnmatch(pattern_.text, rest_, 0) == 0)
        TRY(add_values(node));
    pattern_.cut(length);
    return 0;
}

int HwdbSearch::try_patterns_from(const Node &node, const char *prefix) {
    // Each start gets the whole file as its budget, since a walk begun at one node says nothing
    // about what another may visit.
    unread_ = hwdb_->size;
    return try_patterns(node, prefix);
}

int HwdbSearch::try_patterns_below(const Node &node) {
    // Called with an empty pattern: the edge's character begins it, the prefix of the node below
    // goes on, and cutting to 0 readies it for the next character.
    for (const char character : PATTERN_BEGINNINGS)
        if (const uint64_t offset = child(node, character)) {
            Node below;
            TRY(read_node(offset, &below));
            (void) pattern_.add(&character, 1);
            TRY(try_patterns_from(below, below.prefix));
            pattern_.cut(0);
        }
    return 0;
}

int HwdbSearch::run() {
    HwdbHeader header;
    memcpy(&header, hwdb_->data, sizeof header);
    uint64_t offset = le64toh(header.nodes_root);
    do {
        Node node;
        TRY(read_node(offset, &node));
        const char *prefix = node.prefix;
        // The end of the modalias counts as a mismatch here, since its NUL differs from any
        // character of the prefix. Properties found higher up remain.
        for (; *prefix && !begins_pattern(*prefix); prefix++, rest_++)
            if (*prefix != *rest_)
                return 0;
        // For "usb:v1234p0001" and a node with prefix "usb:v1234*", the loop stops at the star
        // with "p0001" left over, and "*" is matched against that.
        if (*prefix)
            return try_patterns_from(node, prefix);
        TRY(try_patterns_below(node));
        if (!*rest_)
            return add_values(node);
        // Each round uses up a character of the modalias, so the walk ends even if offsets form a
        // loop.
        offset = child(node, *rest_++);
    } while (offset);
    return 0;
}

static int look_up(cv_hwdb *hwdb, const char *modalias) {
    hashmap_clear(hwdb->properties);
    // Set before the search, so that enumerating is refused after a failed seek and after
    // cv_hwdb_get(), which shares the map.
    hwdb->properties_changed = true;
    const int r = HwdbSearch(hwdb, modalias).run();
    return r == -EBADMSG ? log_debug_errno(r, "The hardware database is damaged: %m") : r;
}

int cv_hwdb_get(cv_hwdb *hwdb, const char *modalias, const char *key, const char **ret_value) {
    check_return(hwdb && hwdb->file, -EINVAL);
    check_return(modalias, -EINVAL);
    check_return(key, -EINVAL);
    check_return(ret_value, -EINVAL);
    // Does a whole lookup for a single key. To read several properties of one device, seeking once
    // and enumerating is cheaper.
    TRY(look_up(hwdb, modalias));
    const char *entry = hashmap_get<const char>(hwdb->properties, key);
    if (!entry)
        return -ENOENT;
    *ret_value = text_at(hwdb, le64toh(read_value(hwdb, entry).value));
    return 0;
}

int cv_hwdb_seek(cv_hwdb *hwdb, const char *modalias) {
    check_return(hwdb && hwdb->file, -EINVAL);
    check_return(modalias, -EINVAL);
    TRY(look_up(hwdb, modalias));
    // Only a lookup that succeeded opens the results to cv_hwdb_enumerate(), which starts from the
    // beginning again.
    hwdb->properties_changed = false;
    hwdb->position = ITERATOR_START;
    return 0;
}

int cv_hwdb_enumerate(cv_hwdb *hwdb, const char **ret_key, const char **ret_value) {
    check_return(hwdb, -EINVAL);
    check_return(ret_key, -EINVAL);
    check_return(ret_value, -EINVAL);
    if (hwdb->properties_changed)
        return -EAGAIN;
    void *entry;
    const void *name;
    // Gives 1 with each pair and 0 at the end. The strings lie in the mapping and stay valid until
    // the last reference is dropped.
    if (!_hashmap_iterate(hwdb->properties, &hwdb->position, &entry, &name))
        return 0;
    *ret_key = static_cast<const char *>(name);
    *ret_value = text_at(hwdb, le64toh(read_value(hwdb, static_cast<const char *>(entry)).value));
    return 1;
}

static int open_below(const char *root, cv_hwdb **ret) {
    int r = -ENOENT;
    for (const char *path : database_paths) {
        OwnedString below; // also where a link leads elsewhere
        r = chase(path, root, CHASE_PREFIX_ROOT, Out(below), nullptr);
        // Unlike open_first(), this goes on to the next path after any failure, a damaged file
        // included. If none works, the error of the last path is returned.
        if (r >= 0)
            r = hwdb_new(below.get(), ret);
        if (r >= 0)
            break;
    }
    return r;
}

int hwdb_query(const char *modalias, const char *root) {
    check(modalias);
    OwnedHwdb hwdb;
    TRY(is_empty(root) ? cv_hwdb_new(Out(hwdb)) : open_below(root, Out(hwdb)));
    TRY(cv_hwdb_seek(hwdb.get(), modalias));
    // A modalias that matches nothing prints nothing and still counts as success.
    for (const char *name, *value; cv_hwdb_enumerate(hwdb.get(), &name, &value) > 0;)
        printf("%s=%s\n", name, value);
    return 0;
}
