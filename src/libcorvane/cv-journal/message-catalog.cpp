/*
 * Finds message texts by id and language in a database file and prints or copies them. The file
 * holds a header, then items of equal size in the order of catalog_compare_func(), then the texts,
 * to which the items point by offset. open() maps the file and checks this layout, the items are
 * searched by halves, and a text is checked when it is fetched. Pointers to texts lead into the
 * mapping and die with the CatalogDatabase, so catalog_get() returns a copy.
 */
#include "libcorvane/cv-journal/message-catalog.h"

#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"

#include <endian.h>
#include <locale.h>
#include <sys/mman.h>
#include <sys/stat.h>

namespace {

// A database as it lies in its file. Whatever the file says is checked before it is followed.
class CatalogDatabase {
public:
    CatalogDatabase() = default;
    // A copy would unmap the same memory a second time.
    CatalogDatabase(const CatalogDatabase &) = delete;
    ~CatalogDatabase() {
        if (data_)
            (void) munmap(const_cast<char *>(data_), size_);
    }

    // Must succeed before anything else is called, and only once for each object.
    int open(const char *path);
    uint64_t n_items() const { return n_items_; }
    CatalogItem item(uint64_t i) const;
    // The text of an item; -EBADMSG when it doesn't lie in the file.
    int text_of(const CatalogItem &item, const char **ret) const;
    // The best text for the locale.
    int find(cv_id128_t id, const char **ret) const;

private:
    int find(cv_id128_t id, const char *language, const char **ret) const;

    const char *data_ = nullptr;
    size_t size_ = 0;
    // The sizes are those the file states. They may be larger than the structures here, whose
    // fields are then just the beginning.
    uint64_t header_size_ = 0, n_items_ = 0, item_size_ = 0;
    uint64_t texts_ = 0; // where they begin
};

} // namespace

int CatalogDatabase::open(const char *path) {
    const OwnedFd fd(::open(path, O_RDONLY | O_CLOEXEC));
    struct stat status;
    if (!fd || fstat(fd.get(), &status) < 0)
        return -errno;
    // This also keeps an empty file from mmap(), which refuses a length of 0.
    if (status.st_size < static_cast<off_t>(sizeof(CatalogHeader)))
        return -EINVAL;
    void *mapped = mmap(nullptr, static_cast<size_t>(status.st_size), PROT_READ, MAP_SHARED, fd.get(), 0);
    if (mapped == MAP_FAILED)
        return -errno;
    // Set before the checks, so that the destructor unmaps the file when one of them fails.
    data_ = static_cast<const char *>(mapped);
    size_ = static_cast<size_t>(status.st_size);

    CatalogHeader header;
    memcpy(&header, data_, sizeof header);
    header_size_ = le64toh(header.header_size);
    n_items_ = le64toh(header.n_items);
    item_size_ = le64toh(header.catalog_item_size);
    uint64_t items_size;
    // The product and the sum are checked for overflow, since a wrapped one could pass as small. A
    // header of 100 bytes and 10 items of 60 would put the texts at 700, which must not lie beyond
    // the end of the file.
    if (memcmp(header.signature, CATALOG_SIGNATURE, sizeof header.signature) != 0 ||
        header.incompatible_flags != 0 || header_size_ < sizeof(CatalogHeader) || n_items_ == 0 ||
        item_size_ < sizeof(CatalogItem) || !multiply_fits(n_items_, item_size_, &items_size) ||
        !add_fits(header_size_, items_size, &texts_) || texts_ > size_)
        return -EBADMSG;
    return 0;
}

// The index must be below n_items(). The item is copied because a size from the file needn't keep
// it aligned.
CatalogItem CatalogDatabase::item(uint64_t i) const {
    CatalogItem item;
    memcpy(&item, data_ + header_size_ + i * item_size_, sizeof item);
    return item;
}

int CatalogDatabase::text_of(const CatalogItem &item, const char **ret) const {
    const uint64_t offset = le64toh(item.offset);
    // The offset is compared first so that the remaining length can't wrap around. The search for
    // a zero then makes sure that the text ends within the file.
    if (offset >= size_ - texts_ || !memchr(data_ + texts_ + offset, 0, size_ - texts_ - offset))
        return -EBADMSG;
    *ret = data_ + texts_ + offset;
    return 0;
}

int CatalogDatabase::find(cv_id128_t id, const char *language, const char **ret) const {
    CatalogItem key = {.id = id, .language = {}, .offset = 0};
    (void) strscpy(key.language, language);
    // The item can only lie from low up to, but not including, high. Of 5 items the one at 2 is
    // tried first, and a smaller key leaves 0 and 1.
    for (uint64_t low = 0, high = n_items_; low < high;) {
        const uint64_t middle = low + (high - low) / 2;
        const CatalogItem candidate = item(middle);
        const int order = catalog_compare_func(&key, &candidate);
        if (order == 0)
            return text_of(candidate, ret);
        (order < 0 ? high : low) = order < 0 ? middle : middle + 1;
    }
    return -ENOENT;
}

int CatalogDatabase::find(cv_id128_t id, const char **ret) const {
    // A null locale only asks for the current one and changes nothing.
    const char *locale = or_empty(setlocale(LC_MESSAGES, nullptr));
    // Cuts off encoding and variant: "de_DE.UTF-8" gives the 5 characters "de_DE".
    const size_t length = strcspn(locale, ".@");
    char language[CATALOG_LANGUAGE_MAX] = "";
    if (length >= sizeof language)
        log_debug("LC_MESSAGES value too long, ignoring: \"%.*s\"", static_cast<int>(length), locale);
    else if (!streq_any(locale, "C", "POSIX"))
        (void) strnscpy_full(language, sizeof language, locale, length, nullptr);

    // "de_DE", then "de", then the text for all.
    for (;;) {
        // Each round without a match shortens the language, so the empty one is the last. Another
        // error, such as a text outside the file, is returned at once and not covered up by a more
        // general text.
        const int r = find(id, language, ret);
        if (r != -ENOENT || !*language)
            return r;
        char *country = strchr(language, '_');
        *(country ? country : language) = 0;
    }
}

// The caller owns the copy, and on failure the result is left alone.
int catalog_get(const char *database, cv_id128_t id, char **ret) {
    check(database && ret);
    CatalogDatabase catalog;
    TRY(catalog.open(database));
    const char *text;
    TRY(catalog.find(id, &text));
    *ret = TRY_NEW(strdup(text));
    return 0;
}

// The value of a line before the first empty one.
static void print_header(FILE *f, const char *text, const char *name) {
    // The first line that begins with the name wins.
    for (const char *line = text; *line && *line != '\n';) {
        if (const char *value = startswith(line, name)) {
            value = skip_whitespace(value);
            (void) fwrite(value, 1, strcspn(value, NEWLINE), f);
            return;
        }
        line += strcspn(line, "\n");
        // The last line may lack its newline; then this stays on the final zero and the loop ends.
        line += *line == '\n';
    }
    (void) fputs("n/a", f);
}

// The short form is one line with the id, the origin and the subject, the long one has the whole
// text below the id.
static void print_entry(FILE *f, cv_id128_t id, const char *text, bool oneline) {
    if (!oneline) {
        (void) fprintf(f, "-- %s\n%s\n", id128_text(id).text, text);
        return;
    }
    (void) fprintf(f, "%s ", id128_text(id).text);
    print_header(f, text, "Defined-By:");
    (void) fputs(": ", f);
    print_header(f, text, "Subject:");
    (void) fputc('\n', f);
}

int catalog_list(FILE *f, const char *database, bool oneline) {
    check(f && database);
    CatalogDatabase catalog;
    TRY(catalog.open(database));
    cv_id128_t last = {};
    for (uint64_t i = 0; i < catalog.n_items(); i++) {
        const CatalogItem item = catalog.item(i);
        // Items with the same id are neighbours, so comparing with the last one is enough to print
        // each id once. The first item has none before it, and its id might equal the initial
        // zeros.
        if (i > 0 && cv_id128_equal(item.id, last))
            continue;
        last = item.id;
        const char *text;
        int r = catalog.find(item.id, &text);
        if (r == -ENOENT) // only in other languages: better one of them than nothing
            r = catalog.text_of(item, &text);
        // A broken text ends the list, though earlier entries have been printed by then.
        TRY(r);
        print_entry(f, item.id, text, oneline);
    }
    return 0;
}

static int list_item(FILE *f, const char *database, bool oneline, const char *text) {
    cv_id128_t id;
    if (const int r = cv_id128_from_string(text, &id); r < 0)
        return log_error_errno(r, "Failed to parse id128 '%s': %m", text);
    OwnedString entry;
    // An id that the database doesn't have is worth a notice only, but is still returned as an
    // error.
    if (const int r = catalog_get(database, id, Out(entry)); r < 0)
        return log_full_errno(r == -ENOENT ? LOG_NOTICE : LOG_ERR, r,
                              "Failed to retrieve catalog entry for '%s': %m", text);
    print_entry(f, id, entry.get(), oneline);
    return 0;
}

// A failure doesn't keep the ids after it from being printed. The first error is returned, or 0 if
// there was none, as for an empty list.
int catalog_list_items(FILE *f, const char *database, bool oneline, char **ids) {
    check(f && database);
    int first_error = 0;
    for (const char *id : each_string(ids)) {
        const int r = list_item(f, database, oneline, id);
        if (first_error == 0)
            first_error = r;
    }
    return first_error;
}
