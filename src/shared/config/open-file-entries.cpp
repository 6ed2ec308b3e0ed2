/*
 * Turns a text such as "/var/log/app:log:append" into a checked entry and back. open_file_parse()
 * splits the text, has parse_flags() read the options, derives a missing descriptor name from the
 * path and lets open_file_validate() decide. open_file_to_string() leaves out a name that parsing
 * would derive again. An entry owns both of its strings.
 */
#include "shared/config/open-file-entries.h"

#include "basic/io/descriptor.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <initializer_list>

// _OPENFILE_MAX follows the highest flag, 8, and is therefore 9; values between the single bits,
// such as 3, have no name.
static constexpr NameTable<OpenFileFlag, _OPENFILE_MAX> open_file_flags{{
    {OPENFILE_READ_ONLY, "read-only"},
    {OPENFILE_APPEND, "append"},
    {OPENFILE_TRUNCATE, "truncate"},
    {OPENFILE_GRACEFUL, "graceful"},
}};
DEFINE_NAMES_WITH_GAPS(open_file_flags, OpenFileFlag, open_file_flags);

static constexpr OpenFileFlag access_flags = OPENFILE_READ_ONLY | OPENFILE_APPEND | OPENFILE_TRUNCATE;
static constexpr OpenFileFlag all_flags = access_flags | OPENFILE_GRACEFUL;

static int parse_flags(const char *options, OpenFileFlag *ret) {
    OpenFileFlag flags = {};
    OwnedString word;
    while (TRY(extract_first_word(&options, Out(word), ",")) > 0) {
        const OpenFileFlag flag = open_file_flags_from_string(word.get());
        // An unknown word is negative and has to be caught first, as its bits could overlap with
        // flags. A repeated one is refused too: "append,append" gives -EINVAL.
        if (flag < 0 || (flags & flag))
            return -EINVAL;
        flags |= flag;
    }
    *ret = flags;
    return 0;
}

int open_file_parse(const char *text, OpenFile **ret) {
    check(text && ret);
    // Zeroed, so that an early return frees only fields that were set.
    OwnedOpenFile of(TRY_NEW(allocate_zeroed<OpenFile>()));
    OwnedString options;
    // Separators come escaped from open_file_to_string().
    const ExtractFlags splitting =
        EXTRACT_DONT_COALESCE_SEPARATORS | EXTRACT_CUNESCAPE | EXTRACT_UNESCAPE_SEPARATORS;
    // Empty text gives 0 words, and a fourth field stays behind in text; both are refused. As
    // separators aren't coalesced, "/var/log/app::append" has an empty second field.
    if (TRY(extract_many_words(&text, ":", splitting, &of->path, &of->fdname, Out(options), nullptr)) == 0 ||
        !is_empty(text))
        return -EINVAL;
    TRY(parse_flags(options.get(), &of->flags));
    if (is_empty(of->fdname)) {
        free(of->fdname);
        // The owner frees this field too, so it mustn't keep the old pointer if the next step
        // fails.
        of->fdname = nullptr;
        TRY(path_extract_filename(of->path, &of->fdname));
    }
    TRY(open_file_validate(of.get()));
    *ret = of.release();
    return 0;
}

int open_file_validate(const OpenFile *of) {
    check(of);
    // "graceful" goes with any access flag, but "append,truncate" has two access bits and is
    // refused.
    const bool valid = of->path && path_is_valid(of->path) && path_is_absolute(of->path) &&
                       fdname_is_valid(of->fdname) && !(of->flags & ~all_flags) &&
                       __builtin_popcount(static_cast<unsigned>(of->flags & access_flags)) <= 1;
    return valid ? 0 : -EINVAL;
}

int open_file_to_string(const OpenFile *of, char **ret) {
    check(of && ret);
    OwnedString name;
    TRY(path_extract_filename(of->path, Out(name)));
    OwnedString text = TRY_NEW(OwnedString(shell_escape(of->path, ":")));
    const bool is_named = !streq(name.get(), of->fdname);
    if (is_named) {
        const OwnedString escaped = TRY_NEW(OwnedString(shell_escape(of->fdname, ":")));
        if (!strextend(InOut(text), ":", escaped.get()))
            return -ENOMEM;
    }
    // Stands before the first flag. Without a name, two colons keep the flags in the third field:
    // "/var/log/app::append,graceful".
    const char *separator = is_named ? ":" : "::";
    for (const OpenFileFlag flag :
         {OPENFILE_READ_ONLY, OPENFILE_APPEND, OPENFILE_TRUNCATE, OPENFILE_GRACEFUL})
        if (of->flags & flag) {
            if (!strextend(InOut(text), separator, open_file_flags_to_string(flag)))
                return -ENOMEM;
            separator = ",";
        }
    *ret = text.release();
    return 0;
}

// Doesn't unlink the entry, so one that is in a list has to be taken out first.
OpenFile *open_file_free(OpenFile *of) {
    if (of) {
        free(of->path);
        free(of->fdname);
        free(of);
    }
    return nullptr;
}

void open_file_free_many(OpenFile **head) {
    for (OpenFile *of : each_in_list<&OpenFile::links>(*head))
        open_file_free(of);
    *head = nullptr;
}
