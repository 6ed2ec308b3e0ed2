/*
 * Handles locale variables, lists the installed locales and decides whether the output may be
 * UTF-8. For the list, names from the C library's archive and from the directories beside it go
 * through add_name() into one set, which get_locales() then filters, tests and sorts. The answer
 * on UTF-8 is found once and kept for the process.
 */
#include "basic/terminal/locale-names.h"

#include "basic/collections/hash-containers.h"
#include "basic/files/directory-entries.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/environment-block.h"
#include "basic/text/name-table.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "fundamental/result.h"

#include <initializer_list>
#include <langinfo.h>
#include <locale.h>
#include <stdlib.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

constexpr NameTable<LocaleVariable, _VARIABLE_LC_MAX> variable_names{{
    {VARIABLE_LANG, "LANG"},
    {VARIABLE_LANGUAGE, "LANGUAGE"},
    {VARIABLE_LC_CTYPE, "LC_CTYPE"},
    {VARIABLE_LC_NUMERIC, "LC_NUMERIC"},
    {VARIABLE_LC_TIME, "LC_TIME"},
    {VARIABLE_LC_COLLATE, "LC_COLLATE"},
    {VARIABLE_LC_MONETARY, "LC_MONETARY"},
    {VARIABLE_LC_MESSAGES, "LC_MESSAGES"},
    {VARIABLE_LC_PAPER, "LC_PAPER"},
    {VARIABLE_LC_NAME, "LC_NAME"},
    {VARIABLE_LC_ADDRESS, "LC_ADDRESS"},
    {VARIABLE_LC_TELEPHONE, "LC_TELEPHONE"},
    {VARIABLE_LC_MEASUREMENT, "LC_MEASUREMENT"},
    {VARIABLE_LC_IDENTIFICATION, "LC_IDENTIFICATION"},
}};
DEFINE_NAMES(locale_variable, LocaleVariable, variable_names);

// The pointers are cleared too, so the array can be filled or freed again. The array itself stays
// with the caller.
void locale_variables_free(char *values[_VARIABLE_LC_MAX]) {
    for (int i = 0; i < _VARIABLE_LC_MAX; i++) {
        free(values[i]);
        values[i] = nullptr;
    }
}

// Drops what says nothing beyond LANG: empty values and copies of it. With LANG and LC_TIME both
// "de_DE.UTF-8", LC_TIME goes. LANG itself must stay, as the others are compared with it.
void locale_variables_simplify(char *values[_VARIABLE_LC_MAX]) {
    for (int i = 0; i < _VARIABLE_LC_MAX; i++) {
        if (i == VARIABLE_LANG || !values[i] || (*values[i] && !streq(values[i], values[VARIABLE_LANG])))
            continue;
        free(values[i]);
        values[i] = nullptr;
    }
}

// Checks the form only, not whether the locale exists. A name has 127 bytes at most.
bool locale_is_valid(const char *name) {
    constexpr size_t length_max = 128;
    return !is_empty(name) && strlen(name) < length_max && utf8_is_valid(name) && filename_is_valid(name) &&
           string_is_safe(name);
}

// 1, 0 or -ENOMEM. The name is checked first, also because newlocale() takes an empty one as
// "whatever the environment says".
int locale_is_installed(const char *name) {
    if (!locale_is_valid(name))
        return 0;
    if (streq_any(name, "C", "POSIX"))
        return 1;
    // Loading the locale is the test. Failures other than a lack of memory count as not installed.
    locale_t loaded = newlocale(LC_ALL_MASK, name, nullptr);
    if (!loaded)
        return errno == ENOMEM ? -ENOMEM : 0;
    freelocale(loaded);
    return 1;
}

// The C library lists "de_DE.utf8" for what everybody writes as "de_DE.UTF-8".
static OwnedString normalized_name(const char *name) {
    if (const char *suffix = endswith(name, ".utf8")) {
        const OwnedString base(strndup(name, static_cast<size_t>(suffix - name)));
        return base ? strjoin(base.get(), ".UTF-8") : nullptr;
    }
    // With a modifier behind it, the codeset is in the middle: "sr_RS.utf8@latin" is cut before
    // ".utf8" and gets ".UTF-8" and "@latin" appended.
    if (const char *middle = strstr(name, ".utf8@")) {
        const OwnedString base(strndup(name, static_cast<size_t>(middle - name)));
        return base ? strjoin(base.get(), ".UTF-8", middle + strlen(".utf8")) : nullptr;
    }
    return copy_text(name);
}

static int add_name(Set *names, const char *name) {
    // Both sources spell names through this one step, so that the same locale has one form in the
    // set. The set takes over the string.
    OwnedString normalized = TRY_NEW(normalized_name(name));
    return set_consume(names, normalized.release());
}

// The C library's file of compiled locales. Numbers are in host byte order, offsets count from its start.
struct ArchiveTable {
    uint32_t offset, used, size;
};
struct ArchiveHeader {
    uint32_t magic, serial;
    ArchiveTable names, strings, records, sums;
};
// Two numbers and four tables of twelve bytes each: 8 + 48 = 56. Padding would shift everything
// that is read from the file.
static_assert(sizeof(ArchiveHeader) == 56);
struct ArchiveName {
    uint32_t hash, name_offset, record_offset; // a record at 0: an unused entry
};
constexpr uint32_t ARCHIVE_MAGIC = 0xde020109;

// Nothing in the file is believed before it is compared with the size of the mapping. Names found
// before an error stay in the set.
static int add_archived_names(Set *names, const char *archive, size_t size) {
    const auto *header = reinterpret_cast<const ArchiveHeader *>(archive);
    if (header->magic != ARCHIVE_MAGIC)
        return -EBADMSG;
    // The sum is made in 64 bits, since two 32-bit numbers could wrap around to a small one and
    // pass.
    for (const ArchiveTable &table : {header->names, header->strings, header->records, header->sums})
        if (uint64_t{table.offset} + table.size > size)
            return -EBADMSG;
    // For this table the size counts entries, not bytes. 1000 entries need 12000 bytes, so the
    // bounds are checked again with the real length, and the offset must suit 32-bit numbers.
    const size_t count = header->names.size, offset = header->names.offset;
    if (offset % alignof(ArchiveName) != 0 || offset + count * sizeof(ArchiveName) > size)
        return -EBADMSG;

    const auto *entries = reinterpret_cast<const ArchiveName *>(archive + offset);
    for (size_t i = 0; i < count; i++) {
        const size_t start = entries[i].name_offset;
        if (entries[i].record_offset == 0)
            continue;
        // The name must end within the mapping, or the string functions would read past it.
        if (start >= size || !memchr(archive + start, '\0', size - start))
            return -EBADMSG;
        if (utf8_is_valid(archive + start))
            TRY(add_name(names, archive + start));
    }
    return 0;
}

static int add_names_from_archive(Set *names) {
    const OwnedFd fd(open("/usr/lib/locale/locale-archive", O_RDONLY | O_NOCTTY | O_CLOEXEC));
    if (!fd)
        return errno == ENOENT ? 0 : -errno;
    struct stat status;
    if (fstat(fd.get(), &status) < 0)
        return -errno;
    // The header is read without further checks later, so a file shorter than it has to be refused
    // here.
    if (!S_ISREG(status.st_mode) || status.st_size < static_cast<off_t>(sizeof(ArchiveHeader)))
        return -EBADMSG;
    const size_t size = static_cast<size_t>(status.st_size);
    void *archive = mmap(nullptr, size, PROT_READ, MAP_SHARED, fd.get(), 0);
    if (archive == MAP_FAILED)
        return -errno;
    // Runs after add_archived_names() has returned, so its pointers into the mapping stay valid
    // while it works.
    const OnExit unmap([&] { (void) munmap(archive, size); });
    return add_archived_names(names, static_cast<const char *>(archive), size);
}

static int add_names_from_directory(Set *names) {
    const OwnedDirectory directory(opendir("/usr/lib/locale"));
    if (!directory)
        return errno == ENOENT ? 0 : -errno;
    while (const struct dirent *entry = readdir_ensure_type(directory.get()))
        if (entry->d_type == DT_DIR && !hidden_or_backup_file(entry->d_name))
            TRY(add_name(names, entry->d_name));
    // The loop ends both after the last entry and on an error, and errno tells which it was.
    return -errno;
}

// Expects names that normalized_name() has already rewritten, so ".utf8" needn't be looked for.
static bool is_utf8_name(const char *name) { return endswith(name, "UTF-8") || strstr(name, ".UTF-8@"); }

// On success the caller owns the sorted list. On an error *ret isn't touched.
int get_locales(char ***ret) {
    check(ret);
    const OwnedSet names(set_new(&string_hash_ops_free));
    if (!names)
        return -ENOMEM;
    TRY(add_names_from_archive(names.get()));
    TRY(add_names_from_directory(names.get()));

    // Unset or false, the variable leaves only UTF-8 locales in the list. When true, it lets the
    // others in as well.
    const int all = getenv_bool("CORVANE_LIST_NON_UTF8_LOCALES");
    if (all < 0 && all != -ENXIO)
        log_debug_errno(all, "Failed to parse $CORVANE_LIST_NON_UTF8_LOCALES as boolean");

    OwnedStrings locales = TRY_NEW(strv_copy(nullptr));
    for (const char *name : values<const char>(names.get())) {
        if ((all == 0 || all == -ENXIO) && !is_utf8_name(name))
            continue;
        // A name in the archive or a directory proves little, so only locales that the C library
        // can load are listed.
        if (TRY(locale_is_installed(name)) > 0)
            TRY(strv_extend(InOut(locales), name));
    }
    strv_sort(locales.get());
    *ret = locales.release();
    return 0;
}

// In a locale of its own: the program's may be another one on purpose, such as for the numbers in its files.
static bool output_is_utf8() {
    // The empty name stands for the user's choice in the environment. If that can't be loaded,
    // UTF-8 is assumed.
    const locale_t users = newlocale(LC_ALL_MASK, "", nullptr);
    if (!users)
        return true;
    const bool utf8 = streq(nl_langinfo_l(CODESET, users), "UTF-8");
    freelocale(users);
    // Without any locale set, most terminals show UTF-8 all the same.
    return utf8 || (!getenv("LC_ALL") && !getenv("LC_CTYPE") && !getenv("LANG"));
}

// $CORVANE_UTF8 decides if it holds a boolean. Otherwise the main thread asks the locale, while
// other threads get true without storing it, so a guess never becomes the lasting answer.
bool is_locale_utf8(void) {
    static int cached = -1;
    if (cached >= 0)
        return cached;
    int wanted = getenv_bool_secure("CORVANE_UTF8");
    if (wanted < 0) {
        if (wanted != -ENXIO)
            log_debug_errno(wanted, "Failed to parse $CORVANE_UTF8, ignoring: %m");
        // Only the main thread looks, and keeps the answer.
        if (gettid() != getpid())
            return true;
        wanted = output_is_utf8();
    }
    cached = wanted;
    return cached;
}
