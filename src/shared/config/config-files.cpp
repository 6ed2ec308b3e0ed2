/*
 * Reads INI-style settings files and hands each assignment to the parser that a lookup function
 * finds for its section and key. Text goes from a stream through a reader that joins continued
 * lines, tracks the current section and splits keys from values. With drop-ins, these are opened
 * first, then one main file is read, then the drop-ins, so that later assignments can replace
 * earlier ones. The rest opens such files without blocking on odd file types, records and compares
 * their stat data to notice changes, and identifies sections by file and line.
 */
#include "shared/config/config-files.h"

#include "basic/collections/hash-containers.h"
#include "basic/files/file-identity.h"
#include "basic/files/file-kinds.h"
#include "basic/files/line-reading.h"
#include "basic/files/ownership.h"
#include "basic/io/streams.h"
#include "basic/text/paths.h"
#include "basic/text/text-builder.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <limits.h>

// Walks the table from the front, so the first matching entry wins. An entry with a null lvalue
// must close the table, since nothing else stops the walk. On no match all outputs are cleared.
int config_item_table_lookup(const void *table, const char *section, const char *lvalue,
                             ConfigParserCallback *ret_parse, int *ret_ltype, void **ret_data, void *) {
    check(table && lvalue && ret_parse && ret_ltype && ret_data);
    const ConfigTableItem *item = static_cast<const ConfigTableItem *>(table);
    while (item->lvalue && !(streq(item->lvalue, lvalue) && streq(item->section, section)))
        item++;
    const bool found = item->lvalue;
    *ret_parse = found ? item->parse : nullptr;
    *ret_ltype = found ? item->ltype : 0;
    *ret_data = found ? item->data : nullptr;
    return found;
}

// Here the table is really a pointer to a lookup function, which gets one joined key: section
// "Match" and lvalue "Name" become "Match.Name". Entries hold offsets instead of addresses, so one
// table can serve many objects; userdata must point to the object the offsets belong to.
int config_item_perf_lookup(const void *table, const char *section, const char *lvalue,
                            ConfigParserCallback *ret_parse, int *ret_ltype, void **ret_data,
                            void *userdata) {
    check(table && lvalue && ret_parse && ret_ltype && ret_data);
    char buffer[128]; // holds any key that a table is likely to have
    // Owns the key that didn't fit into the buffer. It has to live until the lookup is over,
    // because key then points into it.
    OwnedString longer;
    const char *key = lvalue;
    if (section && strscpyl(buffer, sizeof buffer, section, ".", lvalue) > 0)
        key = buffer;
    else if (section)
        key = (longer = TRY_NEW(strjoin(section, ".", lvalue))).get();

    const ConfigPerfItem *item =
        reinterpret_cast<ConfigPerfItemLookup>(const_cast<void *>(table))(key, strlen(key));
    *ret_parse = item ? item->parse : nullptr;
    *ret_ltype = item ? item->ltype : 0;
    *ret_data = item ? static_cast<char *>(userdata) + item->offset : nullptr;
    return item != nullptr;
}

namespace {

// What the files of one call may hold, and what becomes of it.
struct Syntax {
    // A nulstr of known section names; an entry "-Name" silences the warning about an unknown
    // section "Name". Null accepts all sections, and assignments outside of them too.
    const char *sections;
    ConfigItemLookup lookup;
    const void *table;
    ConfigParseFlags flags;
    void *userdata;
};

// Serves one stream from start to end, as line number, section and pending text carry over from
// line to line. It keeps only pointers to the names and a reference to the syntax, so these must
// outlive it.
class FileReader {
public:
    FileReader(const char *unit, const char *filename, const Syntax &syntax)
        : unit_(unit), filename_(filename), syntax_(syntax) {}
    int read(FILE *f);

private:
    int take_line(char *line);
    int take_continued_text();
    int parse(char *text);
    int parse_line(char *text);
    int begin_section(char *header);
    int assign(char *text);
    bool is_silenced(const char *section) const;

    // Ends the reading, with a message about the line for callers who want it.
    int give_up(int level, int error, const char *format) const {
        // The file name and the line are the only arguments passed on, so a format has to take
        // exactly these two, in this order.
        return syntax_.flags & CONFIG_PARSE_WARN ? log_full_errno(level, error, format, filename_, line_)
                                                 : error;
    }

    const char *const unit_, *const filename_;
    const Syntax &syntax_;
    unsigned line_ = 0;
    bool mark_seen_ = false;
    TextBuilder continued_; // the lines so far of a text that ended with a backslash
    // Null before the first header and also inside an ignored section; section_ignored_ tells the
    // two apart.
    OwnedString section_;
    unsigned section_line_ = 0;
    bool section_ignored_ = false;
};

// Goes on until the end of the file or the first negative result, so a failing line keeps the rest
// from being read. Lines that are merely ignored count as success.
int FileReader::read(FILE *f) {
    for (;;) {
        OwnedString line;
        const int r = read_line(f, LONG_LINE_MAX, Out(line));
        if (r == -ENOBUFS)
            return give_up(LOG_ERR, r, "%s:%u: Line too long");
        if (r < 0)
            return give_up(LOG_ERR, r, "%s:%u: Error while reading configuration file: %m");
        line_++;
        // A last line that ends with a backslash has nothing to continue it; what was gathered up
        // to there is still parsed.
        if (r == 0)
            return continued_.length() > 0 ? take_continued_text() : 0;
        TRY(take_line(line.get()));
    }
}

// True when the text ends with a backslash that no other one escapes.
bool is_continued(const char *text, size_t length) {
    size_t n_backslashes = 0;
    while (n_backslashes < length && text[length - n_backslashes - 1] == '\\')
        n_backslashes++;
    // Backslashes pair up from the end: with two, one escapes the other and the text is complete;
    // with one or three, a single one is left over and asks for the next line.
    return n_backslashes % 2;
}

// Comment lines are dropped whole, so one that ends with a backslash doesn't draw in the line
// after it. Other lines are either parsed at once or gathered in continued_ until one comes
// without a continuation.
int FileReader::take_line(char *line) {
    // Comes before continuations: a comment between two lines of a value doesn't end it.
    if (IN_SET(*skip_whitespace(line), '#', ';'))
        return 0;
    if (char *behind_mark = mark_seen_ ? nullptr : startswith(line, "\xef\xbb\xbf")) {
        mark_seen_ = true;
        line = behind_mark;
    }

    const size_t length = strlen(line);
    // Looks at the line before anything strips it: a blank behind the backslash makes it an
    // ordinary character.
    const bool more_follows = is_continued(line, length);
    if (!more_follows && continued_.length() == 0)
        return parse(line);

    // The limit for one line holds for the joined text too; otherwise many short continued lines
    // could grow it without end.
    if (continued_.length() + length > LONG_LINE_MAX)
        return give_up(LOG_ERR, -ENOBUFS, "%s:%u: Continuation line too long");
    // The backslash turns into a blank, so "Key=a\" followed by "b" becomes "Key=a b".
    if (more_follows)
        line[length - 1] = ' ';
    if (continued_.add(line, length) < 0)
        return syntax_.flags & CONFIG_PARSE_WARN ? log_oom() : -ENOMEM;
    return more_follows ? 0 : take_continued_text();
}

// A length above 0 is what marks a text as pending, so releasing the builder must leave it empty
// before the next line comes.
int FileReader::take_continued_text() {
    const OwnedString text(continued_.release());
    if (!text)
        return syntax_.flags & CONFIG_PARSE_WARN ? log_oom() : -ENOMEM;
    return parse(text.get());
}

// Turns positive results into 0, so whatever a parser callback returns, only a negative value ends
// the reading.
int FileReader::parse(char *text) {
    const int r = parse_line(text);
    return r < 0 ? give_up(LOG_WARNING, r, "%s:%u: Failed to parse file: %m") : 0;
}

int FileReader::parse_line(char *text) {
    text = strstrip(text);
    if (is_empty(text))
        return 0;
    if (!utf8_is_valid(text))
        return log_syntax_invalid_utf8(unit_, LOG_WARNING, filename_, line_, text);
    return *text == '[' ? begin_section(text) : assign(text);
}

int FileReader::begin_section(char *header) {
    const size_t length = strlen(header);
    // parse_line passes no empty text, so there is a last character to look at. A lone "[" fails
    // here, which also keeps length - 2 below from wrapping around.
    if (header[length - 1] != ']')
        return log_syntax(unit_, LOG_ERR, filename_, line_, synthetic_errno(EBADMSG),
                          "Invalid section header '%s'", header);
    // The header lies in a line buffer that is freed before the next line is read, while the name
    // is needed for all assignments below it. For "[Match]", 7 characters long, 5 are copied from
    // the second one on.
    OwnedString name = TRY_NEW(OwnedString(strndup(header + 1, length - 2)));
    if (!string_is_safe(name.get()))
        return log_syntax(unit_, LOG_ERR, filename_, line_, synthetic_errno(EBADMSG),
                          "Bad characters in section header '%s'", header);

    section_ignored_ = syntax_.sections && !nulstr_get(syntax_.sections, name.get());
    if (section_ignored_) {
        if (!is_silenced(name.get()))
            log_syntax(unit_, LOG_WARNING, filename_, line_, 0, "Unknown section '%s'. Ignoring.",
                       name.get());
        // Without a name, assign() skips everything up to the next header.
        name.reset();
    }
    section_ = static_cast<OwnedString &&>(name);
    section_line_ = section_ignored_ ? 0 : line_;
    return 0;
}

// Called only for sections that aren't in the list, so the list itself can't be null here.
bool FileReader::is_silenced(const char *section) const {
    if ((syntax_.flags & CONFIG_PARSE_RELAXED) || startswith(section, "X-"))
        return true;
    for (const char *known : each_nulstr(syntax_.sections))
        if (*known == '-' && streq(known + 1, section))
            return true;
    return false;
}

int FileReader::assign(char *text) {
    if (syntax_.sections && !section_) {
        // An ignored section has had its chance of a warning at the header; its assignments pass
        // without further ones.
        if (!section_ignored_ && !(syntax_.flags & CONFIG_PARSE_RELAXED))
            log_syntax(unit_, LOG_WARNING, filename_, line_, 0, "Assignment outside of section. Ignoring.");
        return 0;
    }
    char *separator = strchr(text, '=');
    // The text is already stripped, so a separator at its very start is the only way to an empty
    // key.
    if (!separator || separator == text) {
        log_syntax(unit_, LOG_WARNING, filename_, line_, 0,
                   separator ? "Missing key name before '=', ignoring line." : "Missing '=', ignoring line.");
        return 0;
    }
    *separator = '\0';
    // Only the first separator splits: "a=b=c" gives the key "a" and the value "b=c". Both point
    // into the line's buffer, so a parser that wants to keep the value has to copy it.
    const char *key = strstrip(text), *value = strstrip(separator + 1);

    ConfigParserCallback parser = nullptr;
    int ltype = 0;
    void *data = nullptr;
    // An entry that is found but has no parser is a key that is known and silently skipped, unlike
    // an unknown key, which gets a warning below.
    if (TRY(syntax_.lookup(syntax_.table, section_.get(), key, &parser, &ltype, &data, syntax_.userdata)) > 0)
        return parser ? parser(unit_, filename_, line_, section_.get(), section_line_, key, ltype, value,
                               data, syntax_.userdata)
                      : 0;
    if (!(syntax_.flags & CONFIG_PARSE_RELAXED) && !startswith(key, "X-"))
        log_syntax(unit_, LOG_WARNING, filename_, line_, 0,
                   "Unknown key name '%s' in section '%s', ignoring.", key, or_none(section_.get()));
    return 0;
}

// Far more than anybody writes; a file with holes can hold its reader for hours.
constexpr off_t FILE_SIZE_MAX = 64 * 1024 * 1024;

int cannot_open(int error, const char *path, const Syntax &syntax) {
    return syntax.flags & CONFIG_PARSE_WARN
               ? log_error_errno(error, "Failed to open configuration file '%s': %m", path)
               : error;
}

// Returns 1 when a file was read and 0 when there was none. Without a stream it opens the file by
// name and closes it again; a stream passed in stays open and remains the caller's.
int parse_file(const char *unit, const char *filename, FILE *f, const Syntax &syntax, struct stat *ret_stat) {
    check(filename && syntax.lookup);
    const bool warn = syntax.flags & CONFIG_PARSE_WARN;
    OwnedStream opened;
    if (!f) {
        struct stat ignored;
        const int r = open_config_file(filename, nullptr, {}, Out(opened), &ignored);
        if (r == -ENOENT) {
            log_debug_errno(r, "Failed to open configuration file '%s': %m", filename);
            // All zeros tell the caller that there was no file, since the result of config_parse
            // is the only other sign.
            if (ret_stat)
                *ret_stat = {};
            return 0;
        }
        if (r < 0)
            return cannot_open(r, filename, syntax);
        f = opened.get();
    }

    struct stat status = {};
    // Streams that live in memory have no descriptor. They are read without these checks, and
    // their status stays all zeros.
    const int fd = fileno(f);
    if (fd >= 0) {
        if (fstat(fd, &status) < 0)
            return log_full_errno(warn ? LOG_ERR : LOG_DEBUG, errno, "Failed to fstat(%s): %m", filename);
        // Only for regular files does the size say how much there is to read. Exactly 64 MiB still
        // passes.
        if (S_ISREG(status.st_mode) && status.st_size > FILE_SIZE_MAX)
            return log_full_errno(warn ? LOG_ERR : LOG_DEBUG, -EFBIG,
                                  "%s: Settings files can't be larger than 64 MiB, not reading it.",
                                  filename);
        (void) stat_warn_permissions(filename, &status);
    }
    // The status was taken before the reading, so a change made meanwhile shows up as a difference
    // when it is compared later.
    TRY(FileReader(unit, filename, syntax).read(f));
    if (ret_stat)
        *ret_stat = status;
    return 1;
}

// 1: here it is, 0: there is none to read.
int open_one(const char *path, const Syntax &syntax, OwnedStream &ret) {
    const int r = open_config_file_if_any(path, nullptr, Out(ret));
    return r < 0 ? cannot_open(r, path, syntax) : r;
}

// Streams by path, in the order in which they are read.
constexpr hash_ops open_file_hash_ops = typed_hash_ops<string_hash_func, strcmp, nullptr, safe_fclose>;

int open_files(strv_view paths, const Syntax &syntax, OrderedHashmap **ret) {
    OwnedOrderedHashmap files;
    for (const char *path : each_string(paths)) {
        OwnedStream f;
        if (TRY(open_one(path, syntax, f)) == 0)
            continue;
        // The map takes the stream only if this succeeds; until then f closes it. The keys aren't
        // copied, so the paths must outlive the map.
        TRY(hashmap_ensure_put(InOut(files), &open_file_hash_ops, path, f.get()));
        (void) f.release();
    }
    *ret = files.release();
    return 0;
}

// 1 when the stream's file is open under another path as well.
int is_among(FILE *f, const OrderedHashmap *files) {
    struct stat status, other;
    if (hashmap_isempty(files))
        return 0;
    if (fstat(fileno(f), &status) < 0)
        return -errno;
    for (FILE *file : values<FILE>(files)) {
        if (fstat(fileno(file), &other) < 0)
            return -errno;
        // Compares the files themselves and not their paths, which finds symlinks and hard links
        // alike.
        if (stat_inode_same(&status, &other))
            return 1;
    }
    return 0;
}

// The stream must not be null: with one, parse_file always fills in the status before it returns
// success.
int parse_and_record(const char *path, FILE *f, const Syntax &syntax, Hashmap **stats) {
    struct stat status;
    TRY(parse_file(nullptr, path, f, syntax, &status));
    return stats ? hashmap_put_stats_by_path(stats, path, &status) : 0;
}

// Only the first candidate that can be opened counts; those behind it aren't looked at, not even
// when it turns out to be a drop-in and is left for later.
int parse_main_file(strv_view candidates, const OrderedHashmap *dropins, const Syntax &syntax,
                    Hashmap **stats) {
    for (const char *path : each_string(candidates)) {
        OwnedStream f;
        if (TRY(open_one(path, syntax, f)) == 0)
            continue;
        if (TRY(is_among(f.get(), dropins)) > 0) {
            log_debug("%s: symlink to/symlinked as drop-in, will be read later.", path);
            return 0;
        }
        return parse_and_record(path, f.get(), syntax, stats);
    }
    return 0;
}

// All drop-ins are opened before the main file is parsed, because parse_main_file has to compare
// it with them. The caller gets the stats only if everything succeeded; after a failure some
// settings may already have been applied.
int parse_with_dropins(strv_view main_files, strv_view dropin_paths, const Syntax &syntax,
                       Hashmap **ret_stats) {
    OwnedHashmap stats;
    if (ret_stats)
        stats = OwnedHashmap(TRY_NEW(hashmap_new(&path_hash_ops_free_free)));
    Hashmap **wanted_stats = ret_stats ? InOut(stats) : nullptr;

    OwnedOrderedHashmap dropins;
    TRY(open_files(dropin_paths, syntax, Out(dropins)));
    TRY(parse_main_file(main_files, dropins.get(), syntax, wanted_stats));
    for (auto [path, f] : entries<const char, FILE>(dropins))
        TRY(parse_and_record(path, f, syntax, wanted_stats));
    if (ret_stats)
        *ret_stats = stats.release();
    return 0;
}

} // namespace

// Checks the open descriptor and not the path, so what was checked is also what gets read, even if
// the path is replaced meanwhile. O_NOCTTY keeps a terminal at that path from becoming the
// controlling one.
int open_config_file(const char *path, const char *root, ChaseFlags flags, FILE **ret_file,
                     struct stat *ret_status) {
    // A FIFO would hold the caller until somebody writes to it.
    OwnedFd fd(TRY(chase_and_open(path, root, flags, O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY, nullptr)));
    struct stat status;
    if (fstat(fd.get(), &status) < 0)
        return -errno;
    // Any device stands for an empty file. Some never come to an end.
    if (S_ISCHR(status.st_mode)) {
        // Only the descriptor is swapped; the status handed back still describes the device found
        // at the path.
        fd.reset(open("/dev/null", O_RDONLY | O_CLOEXEC));
        if (!fd)
            return -errno;
    } else
        TRY(stat_verify_regular(&status));
    TRY(take_fdopen_unlocked(InOut(fd), "re", ret_file));
    *ret_status = status;
    return 0;
}

// Returns 1 with a stream, 0 when nothing is there or it is no regular file, and a negative error
// otherwise, such as for missing permissions.
int open_config_file_if_any(const char *path, const char *root, FILE **ret_file) {
    struct stat status;
    const int r = open_config_file(path, root, {}, ret_file, &status);
    if (r == -ENOENT)
        return 0;
    // Opening a socket fails with ENXIO, before its type could be looked at.
    if (IN_SET(r, -EBADFD, -EISDIR, -ENXIO)) {
        (void) log_warning_errno(r, "%s is no regular file, ignoring.", path);
        return 0;
    }
    return r < 0 ? r : 1;
}

int config_parse(const char *unit, const char *filename, FILE *f, const char *sections,
                 ConfigItemLookup lookup, const void *table, ConfigParseFlags flags, void *userdata,
                 struct stat *ret_stat) {
    return parse_file(unit, filename, f, {sections, lookup, table, flags, userdata}, ret_stat);
}

// The entries of conf_files are alternatives, of which at most one is read, while all drop-ins
// found in the directories are applied after it.
int config_parse_many(strv_view conf_files, strv_view conf_file_dirs, const char *dropin_dirname,
                      const char *root, const char *sections, ConfigItemLookup lookup, const void *table,
                      ConfigParseFlags flags, void *userdata, Hashmap **ret_stats_by_path,
                      strv *ret_dropin_files) {
    check(conf_file_dirs && dropin_dirname && sections && table);
    OwnedStrings dropins;
    TRY(conf_files_list_dropins(Out(dropins), dropin_dirname, root, conf_file_dirs));
    TRY(parse_with_dropins(conf_files, dropins.get(), {sections, lookup, table, flags, userdata},
                           ret_stats_by_path));
    if (ret_dropin_files)
        *ret_dropin_files = dropins.release();
    return 0;
}

// For "foo.conf" the main file is looked for only as /etc/corvane/foo.conf, but drop-ins come from
// foo.conf.d in all four directories.
int config_parse_config_file(const char *conf_file, const char *sections, ConfigItemLookup lookup,
                             const void *table, ConfigParseFlags flags, void *userdata) {
    check(conf_file);
    const auto out_of_memory = [&] { return flags & CONFIG_PARSE_WARN ? log_oom() : -ENOMEM; };
    const char *const directories[] = {"/etc/corvane/", "/run/corvane/", "/usr/local/lib/corvane/",
                                       "/usr/lib/corvane/", nullptr};
    OwnedStrings dropin_directories, dropins;
    const OwnedString main_file = strjoin("/etc/corvane/", conf_file),
                      dropin_directory = strjoin(conf_file, ".d");
    if (!main_file || !dropin_directory ||
        strv_extend_strv_concat(InOut(dropin_directories), directories, dropin_directory.get()) < 0)
        return out_of_memory();
    TRY(conf_files_list_strv(Out(dropins), ".conf", nullptr, ConfFilesFlags{}, dropin_directories.get()));
    const char *const main_files[] = {main_file.get(), nullptr};
    return parse_with_dropins(main_files, dropins.get(), {sections, lookup, table, flags, userdata}, nullptr);
}

// Stores copies of the path and the status, so the caller's own may go away. The map takes them
// over only when the insertion succeeds; otherwise both are freed here.
int hashmap_put_stats_by_path(Hashmap **stats_by_path, const char *path, const struct stat *st) {
    check(stats_by_path && path && st);
    OwnedString key = TRY_NEW(copy_text(path));
    OwnedBlock<void> value(TRY_NEW(memdup(st, sizeof *st)));
    TRY(hashmap_ensure_put(stats_by_path, &path_hash_ops_free_free, key.get(), value.get()));
    (void) key.release();
    (void) value.release();
    return 0;
}

static int record_stats(Hashmap **stats, strv_view paths) {
    for (const char *path : each_string(paths)) {
        struct stat status;
        // Follows symlinks. A file that has vanished since it was listed, or a link that leads
        // nowhere, is left out instead of failing the whole call.
        if (stat(path, &status) >= 0)
            TRY(hashmap_put_stats_by_path(stats, path, &status));
        else if (errno != ENOENT)
            return -errno;
    }
    return 0;
}

// Finds the files with the suffix and, if wanted, the drop-ins of each: for "a.conf" those in
// "a.conf.d" below the same directories. The map is created with its first entry, so the result is
// null when nothing was recorded.
int config_get_stats_by_path(const char *suffix, const char *root, ConfFilesFlags flags, strv_view dirs,
                             bool check_dropins, Hashmap **ret) {
    check(suffix && dirs && ret);
    OwnedHashmap stats;
    OwnedStrings files;
    TRY(conf_files_list_strv(Out(files), suffix, root, flags, dirs));
    TRY(record_stats(InOut(stats), files.get()));
    for (const char *path : each_string(check_dropins ? files.get() : nullptr)) {
        OwnedString name;
        OwnedStrings dropins;
        // The path ends with a slash and thus names a directory, which can't have drop-ins as a
        // file has.
        if (TRY(path_extract_filename(path, Out(name))) == O_DIRECTORY)
            return -EINVAL;
        TRY(conf_files_list_dropins(Out(dropins), TRY_NEW(strjoin(name.get(), ".d")).get(), root, dirs));
        TRY(record_stats(InOut(stats), dropins.get()));
    }
    *ret = stats.release();
    return 0;
}

// With equal sizes it is enough to look up the paths of one map in the other: a path that only b
// has would leave one of a's without a partner.
bool stats_by_path_equal(Hashmap *a, Hashmap *b) {
    if (hashmap_size(a) != hashmap_size(b))
        return false;
    for (auto [path, status] : entries<const char, const struct stat>(a)) {
        const struct stat *other = hashmap_get<const struct stat>(b, path);
        if (!other || !stat_inode_unmodified(status, other))
            return false;
    }
    return true;
}

int config_section_new(const char *filename, unsigned line, ConfigSection **ret) {
    check(filename && line > 0 && ret);
    const size_t size = strlen(filename) + 1;
    // Structure and file name share one block, so a single free releases both. The size includes
    // the closing zero byte.
    ConfigSection *section = static_cast<ConfigSection *>(TRY_NEW(calloc(1, sizeof *section + size)));
    section->line = line;
    memcpy(section->filename, filename, size);
    *ret = section;
    return 0;
}

// Covers the same two fields as the comparison below. Both must stay in step, or equal sections
// could land in different buckets and not be found.
void config_section_hash_func(const ConfigSection *section, SiphashState *state) {
    siphash24_compress(section->filename, strlen(section->filename), state);
    siphash24_compress_value(section->line, state);
}

int config_section_compare_func(const ConfigSection *a, const ConfigSection *b) {
    const int order = strcmp(a->filename, b->filename);
    return order ? order : (a->line > b->line) - (a->line < b->line);
}

const hash_ops config_section_hash_ops =
    typed_hash_ops<config_section_hash_func, config_section_compare_func>;

// Goes one past the highest line in use and doesn't fill holes: 3 and 8 give 9, and no entries
// give 1. Without a file name the sections of all files count.
int _hashmap_by_section_find_unused_line(HashmapHead *entries_by_section, const char *filename,
                                         unsigned *ret) {
    check(ret);
    unsigned last = 0;
    for (const ConfigSection *section : keys<const ConfigSection>(entries_by_section))
        if ((!filename || streq(section->filename, filename)) && section->line > last)
            last = section->line;
    // One more would wrap around to 0, which config_section_new doesn't accept as a line.
    if (last == UINT_MAX)
        return -EFBIG;
    *ret = last + 1;
    return 0;
}
