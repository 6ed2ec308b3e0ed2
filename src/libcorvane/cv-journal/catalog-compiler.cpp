/*
 * Compiles the text sources of the message catalog into one binary database. catalog_update()
 * finds the files and lets a CatalogReader add the entries of each to one table, keyed by
 * identifier and language. Then it gathers the texts in one block, sorts the items and replaces
 * the database. A reader collects an entry's text line by line and stores it when the next entry
 * begins or the file ends. An entry that is already in the table is merged with the later one, so
 * the order of the files affects the result.
 */
#include "basic/files/config-lists.h"
#include "basic/files/directory-making.h"
#include "basic/files/line-reading.h"
#include "basic/files/temporary-files.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/string-vector.h"
#include "basic/text/suffix-table.h"
#include "basic/text/text-builder.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/message-catalog.h"

#include <algorithm>
#include <endian.h>
#include <sys/stat.h>
#include <unistd.h>

const char *const catalog_file_dirs[] = {"/usr/local/lib/corvane/catalog/", "/usr/lib/corvane/catalog/",
                                         nullptr};

// Orders by identifier, then by language, so an entry without a language comes before its
// translations. The offset isn't part of the key.
int catalog_compare_func(const CatalogItem *a, const CatalogItem *b) {
    const int by_id = memcmp(a->id.bytes, b->id.bytes, sizeof a->id.bytes);
    return by_id != 0 ? by_id : strncmp(a->language, b->language, sizeof a->language);
}

// Covers just what catalog_compare_func() looks at. Bytes behind the language's NUL are left out,
// as they could give equal keys different hashes.
static void catalog_hash_func(const CatalogItem *item, SiphashState *state) {
    siphash24_compress(item->id.bytes, sizeof item->id.bytes, state);
    siphash24_compress(item->language, strnlen(item->language, sizeof item->language), state);
}

const hash_ops catalog_hash_ops = typed_hash_ops<catalog_hash_func, catalog_compare_func>;

// The table owns its keys and texts, and both are given to free().
static void *free_items(OrderedHashmap *items) { return _hashmap_free(items, ::free, ::free); }
using OwnedItems = Owned<OrderedHashmap, free_items>;

// Walks back from the suffix to the nearest dot: "dir/name.de.catalog" gives 1 and "de".
// "name.catalog" gives 0, as do an empty part, one that is too long for an item and a name without
// the suffix; ret is then left alone.
int catalog_file_lang(const char *filename, char **ret) {
    check(filename && ret);
    const char *end = endswith(filename, ".catalog"), *start = end;
    while (start && start > filename && start[-1] != '.' && start[-1] != '/' &&
           end - start < static_cast<ptrdiff_t>(CATALOG_LANGUAGE_MAX))
        start--;
    if (start == end || start == filename || start[-1] != '.' ||
        end - start >= static_cast<ptrdiff_t>(CATALOG_LANGUAGE_MAX))
        return 0;
    *ret = TRY_NEW(strndup(start, static_cast<size_t>(end - start)));
    return 1;
}

// The lines up to the first empty one.
static size_t header_length(const char *text) {
    // The length includes the newline of the last header line but not the empty line: "A:
    // b\n\nBody\n" gives 5. A text that starts with an empty line has no header, and one without
    // any empty line is all header.
    if (*text == '\n')
        return 0;
    const char *end = strstr(text, "\n\n");
    return end ? static_cast<size_t>(end + 1 - text) : strlen(text);
}

// Headers of both, the newer ones first, so that they are found first; and the newer body if there is one.
static char *merge_texts(const char *newer, const char *older) {
    // A newer "X: 1\n" and an older "Y: 2\n\nBody\n" become "X: 1\nY: 2\n\nBody\n". What follows a
    // header starts with the empty line, so the separator comes along with the body.
    const size_t newer_header = header_length(newer), older_header = header_length(older);
    TextBuilder text;
    return text.add(newer, newer_header) < 0 || text.add(older, older_header) < 0 ||
                   text.add(newer[newer_header] ? newer + newer_header : older + older_header) < 0
               ? nullptr
               : text.release();
}

static int store_item(OrderedHashmap *items, const CatalogItem &key, OwnedString text) {
    if (char *older = hashmap_get<char>(items, &key)) {
        OwnedString merged(merge_texts(text.get(), older));
        if (!merged)
            return log_oom();
        if (const int r = hashmap_update(items, &key, merged.get()); r < 0)
            return log_error_errno(r, "Failed to update catalog item: %m");
        (void) merged.release();
        // Freed only after the update, when the table no longer points to it. Had the update
        // failed, the table would still need it.
        free(older);
        return 0;
    }
    // The key is copied because the reader uses the same item again for its next entry.
    OwnedBlock<CatalogItem> item(static_cast<CatalogItem *>(memdup(&key, sizeof key)));
    if (!item)
        return log_oom();
    // Until this succeeds, the two owners free the key and the text on every way out. Afterwards
    // the table does, so they are released only then.
    if (const int r = hashmap_put(items, item.get(), text.get()); r < 0)
        return log_error_errno(r, "Failed to insert catalog item: %m");
    (void) item.release();
    (void) text.release();
    return 0;
}

namespace {

// Reads one source file, line by line.
class CatalogReader {
public:
    CatalogReader(OrderedHashmap *items, const char *path) : items_(items), path_(path) {}
    int read();

private:
    int read_line(char *line);
    bool begins_entry(const char *line, cv_id128_t *ret) const;
    int begin_entry(cv_id128_t id, char *language);
    int finish_entry();
    void find_language();
    int set_language(const char *language);

    OrderedHashmap *items_;
    const char *path_;
    unsigned line_ = 0;
    // Null when the file's name tells no language; otherwise the default for entries that name
    // none.
    OwnedString file_language_;
    // True from the start, so that an identifier may stand in the first line.
    bool after_empty_line_ = true;
    bool in_entry_ = false;
    CatalogItem entry_ = {};
    TextBuilder text_;
};

} // namespace

void CatalogReader::find_language() {
    const int r = catalog_file_lang(path_, Out(file_language_));
    // Not fatal: the file is read without a default language.
    if (r < 0)
        (void) log_error_errno(r, "Failed to determine language for file %s: %m", path_);
    if (r <= 0)
        return;
    if (strlen(file_language_.get()) < 2) // "name.1.catalog"
        file_language_.reset();
    else
        log_debug("File %s has language %s.", path_, file_language_.get());
}

// "-- " and the id, and perhaps a language behind it.
bool CatalogReader::begins_entry(const char *line, cv_id128_t *ret) const {
    constexpr size_t ID_START = 3, ID_END = ID_START + 32;
    // An identifier counts only after an empty line or at the start of the file. Anything that
    // doesn't fit is no error here but ordinary text, so a paragraph may contain a line that
    // begins with dashes. The length is tested before the character behind the digits is read.
    if (!after_empty_line_ || !startswith(line, "-- ") || strlen(line) < ID_END ||
        (line[ID_END] && line[ID_END] != ' '))
        return false;
    // The 32 digits are cut out because cv_id128_from_string() accepts nothing behind them.
    char id[CV_ID128_STRING_MAX];
    (void) strnscpy_full(id, sizeof id, line + ID_START, ID_END - ID_START, nullptr);
    return cv_id128_from_string(id, ret) >= 0;
}

int CatalogReader::set_language(const char *language) {
    if (strlen(language) < 2)
        return log_error_errno(synthetic_errno(EINVAL), "[%s:%u] Language too short.", path_, line_);
    // The limit leaves room for the NUL in the item's fixed array.
    if (strlen(language) >= CATALOG_LANGUAGE_MAX)
        return log_error_errno(synthetic_errno(EINVAL), "[%s:%u] language too long.", path_, line_);
    if (streq(language, file_language_.get()))
        log_warning("[%s:%u] language specified unnecessarily", path_, line_);
    else if (file_language_)
        log_warning("[%s:%u] language differs from default for file", path_, line_);
    (void) strscpy(entry_.language, language);
    return 0;
}

int CatalogReader::begin_entry(cv_id128_t id, char *language) {
    // Must come before entry_ is overwritten, as the entry that ends here is stored under it.
    TRY(finish_entry());
    in_entry_ = true;
    entry_ = {.id = id, .language = {}, .offset = 0};
    // The rest of the line may be empty or just spaces; then the file's language applies.
    if (*strstrip(language))
        return set_language(strstrip(language));
    (void) strscpy(entry_.language, or_empty(file_language_.get()));
    return 0;
}

int CatalogReader::finish_entry() {
    // Nothing to store before the first identifier, so a file without entries succeeds.
    if (!in_entry_)
        return 0;
    // An identifier without text is refused, which also means that every stored text has at least
    // one byte.
    if (text_.length() == 0)
        return log_error_errno(synthetic_errno(EINVAL), "[%s:%u] No payload text.", path_, line_);
    OwnedString text(text_.release());
    return text ? store_item(items_, entry_, static_cast<OwnedString &&>(text)) : log_oom();
}

int CatalogReader::read_line(char *line) {
    // Empty lines are only noted here and written once more text follows.
    if (!*line) {
        after_empty_line_ = true;
        return 0;
    }
    // Comments leave after_empty_line_ as it is, so one may stand between an empty line and an
    // identifier.
    if (*line == '#' || *line == ';')
        return 0;
    cv_id128_t id;
    if (begins_entry(line, &id)) {
        after_empty_line_ = false;
        return begin_entry(id, line + strlen("-- ") + 32);
    }
    if (!in_entry_)
        return log_error_errno(synthetic_errno(EINVAL), "[%s:%u] Got payload before ID.", path_, line_);
    // Several empty lines shrink to one and those at the end of an entry vanish: "A", "", "", "B"
    // become "A\n\nB\n". An empty line right behind the identifier is kept, which tells
    // header_length() that there is no header.
    if ((after_empty_line_ && text_.add("\n") < 0) || text_.add(line) < 0 || text_.add("\n") < 0)
        return log_oom();
    after_empty_line_ = false;
    return 0;
}

int CatalogReader::read() {
    OwnedStream f(fopen(path_, "re"));
    if (!f)
        return log_error_errno(errno, "Failed to open file %s: %m", path_);
    find_language();
    for (;;) {
        OwnedString line;
        // The global function, not the member of the same name.
        const int r = ::read_line(f.get(), LONG_LINE_MAX, Out(line));
        if (r < 0)
            return log_error_errno(r, "Failed to read file %s: %m", path_);
        // No further identifier follows to finish the last entry, so the end of the file does it.
        if (r == 0)
            return finish_entry();
        line_++;
        TRY(read_line(line.get()));
    }
}

int catalog_import_file(OrderedHashmap *items, const char *path) {
    check(items && path);
    return CatalogReader(items, path).read();
}

static int write_database(FILE *f, const char *path, const CatalogItem *items, size_t n_items,
                          const Strbuf *texts) {
    // The file holds this header, then the items, then the block of texts. Numbers are
    // little-endian whatever the machine.
    CatalogHeader header = {
        .signature = {},
        .compatible_flags = 0,
        .incompatible_flags = 0,
        .header_size = htole64(sizeof(CatalogHeader)),
        .n_items = htole64(n_items),
        .catalog_item_size = htole64(sizeof(CatalogItem)),
    };
    memcpy(header.signature, CATALOG_SIGNATURE, sizeof header.signature);
    if (fwrite(&header, sizeof header, 1, f) != 1)
        return log_error_errno(synthetic_errno(EIO), "%s: failed to write header.", path);
    if (fwrite(items, sizeof *items, n_items, f) != n_items)
        return log_error_errno(synthetic_errno(EIO), "%s: failed to write database.", path);
    // Relies on at least one byte of text, as fwrite() returns 0 for an empty block.
    // catalog_update() comes here only with items, and none of them has an empty text.
    if (fwrite(texts->buf, texts->len, 1, f) != 1)
        return log_error_errno(synthetic_errno(EIO), "%s: failed to write strings.", path);
    // Buffered data may fail only now, so this has to come before the file gets its final name.
    if (const int r = fflush_and_check(f); r < 0)
        return log_error_errno(r, "%s: failed to write database: %m", path);
    return 0;
}

// Readers see the old database or the whole new one. The result is its size.
static long replace_database(const char *database, const CatalogItem *items, size_t n_items,
                             const Strbuf *texts) {
    if (const int r = mkdirat_parents(AT_FDCWD, database, 0755); r < 0)
        return log_error_errno(r, "Failed to create parent directories of %s: %m", database);
    OwnedStream f;
    OwnedString temporary;
    if (const int r = fopen_temporary_at(AT_FDCWD, database, Out(f), Out(temporary)); r < 0)
        return log_error_errno(r, "Failed to open database for writing: %s: %m", database);
    // Covers each early return below. It is declared after the name that it uses, so it runs while
    // that still exists.
    OnExit remove_temporary([&] { (void) unlink(temporary.get()); });

    TRY(write_database(f.get(), temporary.get(), items, n_items, texts));
    // Set before the file is moved into place, so that nobody finds it there with the temporary
    // file's mode.
    if (fchmod(fileno(f.get()), 0644) < 0)
        return log_error_errno(errno, "%s: failed to write database: %m", temporary.get());
    if (const int r =
            flink_tmpfile(f.get(), temporary.get(), database, LINK_TMPFILE_REPLACE | LINK_TMPFILE_SYNC);
        r < 0)
        return log_error_errno(r, "rename (%s -> %s) failed: %m", temporary.get(), database);
    // The temporary name is gone once the file was renamed, so there is nothing left to remove.
    remove_temporary.dismiss();
    // Writing ended at the end of the file, so the position is its size.
    return ftell(f.get());
}

int catalog_update(const char *database, const char *root, const char *const *directories) {
    check(database);
    const OwnedItems items(ordered_hashmap_new(&catalog_hash_ops));
    const OwnedStrbuf texts(strbuf_new());
    if (!items || !texts)
        return log_oom();
    OwnedStrings files;
    if (const int r = conf_files_list_strv(Out(files), ".catalog", root, ConfFilesFlags{}, directories);
        r < 0)
        return log_error_errno(r, "Failed to get catalog files: %m");
    for (const char *file : each_string(files)) {
        log_debug("Reading file '%s'", file);
        // One bad file ends the whole update and leaves the old database in place.
        if (const int r = catalog_import_file(items.get(), file); r < 0)
            return log_error_errno(r, "Failed to import file '%s': %m", file);
    }
    const unsigned n_items = hashmap_size(items.get());
    // This is no error, and a database that exists already is left as it is.
    if (n_items == 0) {
        log_info("No items in catalog.");
        return 0;
    }
    log_debug("Found %u items in catalog.", n_items);

    const OwnedBlock<CatalogItem> sorted(allocate<CatalogItem>(n_items));
    if (!sorted)
        return log_oom();
    CatalogItem *end = sorted.get();
    for (const auto &[item, text] : entries<CatalogItem, char>(items)) {
        // The offset counts from the start of the block of texts, not of the file.
        const ssize_t offset = strbuf_add_string(texts.get(), text, strlen(text));
        if (offset < 0)
            return log_oom();
        *end = *item;
        end++->offset = htole64(static_cast<uint64_t>(offset));
    }
    // The offsets are already filled in, so each item takes its own along when it moves. Without
    // this the items would stand in the order of the table, not by identifier and language.
    std::sort(sorted.get(), end,
              [](const CatalogItem &a, const CatalogItem &b) { return catalog_compare_func(&a, &b) < 0; });

    const long size = replace_database(database, sorted.get(), n_items, texts.get());
    if (size < 0)
        return log_error_errno(static_cast<int>(size), "Failed to write %s: %m", database);
    log_debug("%s: wrote %u items, with %zu bytes of strings, %li total size.", database, n_items, texts->len,
              size);
    return 0;
}
