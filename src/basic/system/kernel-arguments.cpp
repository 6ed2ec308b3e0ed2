#include "basic/system/kernel-arguments.h"

#include "basic/files/file-reading.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/process-facts.h"
#include "basic/system/firmware-options.h"
#include "basic/system/system-facts.h"
#include "basic/system/virtualization.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "fundamental/result.h"

#include <limits.h>
#include <stdarg.h>

namespace {

enum class Argument { None, Attached, Required };

struct LongOption {
    const char *name;
    Argument argument;
};

} // namespace

// What process 1 accepts, as far as it matters for telling its arguments from words for the kernel.
static constexpr LongOption long_options[] = {
    {"log-level", Argument::Required},
    {"log-target", Argument::Required},
    {"log-color", Argument::Attached},
    {"log-location", Argument::Attached},
    {"log-time", Argument::Attached},
    {"unit", Argument::Required},
    {"system", Argument::None},
    {"user", Argument::None},
    {"test", Argument::None},
    {"no-pager", Argument::None},
    {"help", Argument::None},
    {"version", Argument::None},
    {"dump-configuration-items", Argument::None},
    {"dump-bus-properties", Argument::None},
    {"bus-introspect", Argument::Required},
    {"dump-core", Argument::Attached},
    {"crash-chvt", Argument::Required},
    {"crash-shell", Argument::Attached},
    {"crash-reboot", Argument::Attached},
    {"confirm-spawn", Argument::Attached},
    {"show-status", Argument::Attached},
    {"deserialize", Argument::Required},
    {"switched-root", Argument::None},
    {"default-standard-output", Argument::Required},
    {"default-standard-error", Argument::Required},
    {"machine-id", Argument::Required},
    {"service-watchdogs", Argument::Required},
    {"exit-code", Argument::Required},
    {"timeout", Argument::Required},
};

static bool long_option_takes_next(const char *option) {
    for (const LongOption &known : long_options) {
        const char *rest = startswith(option, known.name);
        if (rest && *rest == '=')
            return false;
        if (rest && !*rest)
            return known.argument == Argument::Required;
    }
    return false;
}

// "z" is the one short option with an argument: what follows it in the word or, at its end, the next word.
static bool short_options_take_next(const char *options) {
    const char *z = strchr(options, 'z');
    return z && !z[1];
}

int proc_cmdline_filter_pid1_args(char **argv, char ***ret) {
    check(ret);
    OwnedStrings kept;
    bool skip = true; // the program's name
    for (strv word = argv; word && *word; word++) {
        if (skip)
            skip = false;
        else if (**word != '-')
            TRY(strv_extend(InOut(kept), *word));
        else if (streq(*word, "--")) {
            TRY(strv_extend_strv(InOut(kept), word + 1, false));
            break;
        } else if ((*word)[1] == '-')
            skip = long_option_takes_next(*word + 2);
        else
            skip = short_options_take_next(*word + 1);
    }
    *ret = kept.release();
    return 0;
}

static int split_words(const char *text, strv *ret) {
    const int r = strv_split(ret, text, nullptr, EXTRACT_UNQUOTE | EXTRACT_RELAX | EXTRACT_RETAIN_ESCAPE);
    return r < 0 ? r : 0;
}

int proc_cmdline(char **ret) {
    check(ret);
    if (const char *given = secure_getenv("CORVANE_PROC_CMDLINE")) {
        *ret = TRY_NEW(strdup(given));
        return 0;
    }
    if (detect_container() > 0)
        return pid_get_cmdline(1, SIZE_MAX, ProcessCmdlineFlags{}, ret);
    const int r = read_full_virtual_file("/proc/cmdline", ret, nullptr);
    return r < 0 ? r : 0;
}

// A container's words for the kernel are arguments of its process 1, which has options of its own, too.
static int read_words(bool without_options, strv *ret) {
    if (const char *given = secure_getenv("CORVANE_PROC_CMDLINE"))
        return split_words(given, ret);
    if (detect_container() > 0) {
        OwnedStrings arguments;
        TRY(pid_get_cmdline_strv(1, ProcessCmdlineFlags{}, Out(arguments)));
        if (without_options)
            return proc_cmdline_filter_pid1_args(arguments.get(), ret);
        *ret = arguments.release();
        return 0;
    }
    OwnedString line;
    TRY(read_full_file("/proc/cmdline", Out(line), nullptr));
    return split_words(line.get(), ret);
}

int proc_cmdline_strv(char ***ret) {
    check(ret);
    return read_words(false, ret);
}

// -ENODATA when the boot loader left no options.
static int read_firmware_words(strv *ret) {
    OwnedString options;
    TRY(corvane_efi_options_variable(Out(options)));
    return split_words(options.get(), ret);
}

// The same for those to whom a failure doesn't matter.
static OwnedStrings firmware_words_if_wanted(ProcCmdlineFlags flags) {
    OwnedStrings words;
    if (flags & PROC_CMDLINE_IGNORE_EFI_OPTIONS)
        return words;
    const int r = read_firmware_words(Out(words));
    if (r < 0 && r != -ENODATA)
        log_debug_errno(r, "Failed to get CorvaneOptions EFI variable, ignoring: %m");
    return words;
}

// The word as the caller wants to see it, or NULL when it isn't meant for this stage of the boot.
static char *word_for_here(char *word, ProcCmdlineFlags flags) {
    if (char *rest = startswith(word, "rd."))
        return !in_initrd() ? nullptr : flags & PROC_CMDLINE_STRIP_RD_PREFIX ? rest : word;
    return (flags & PROC_CMDLINE_RD_STRICT) && in_initrd() ? nullptr : word;
}

static bool same_key_character(char a, char b) {
    return a == b || (a == '-' && b == '_') || (a == '_' && b == '-');
}

const char *proc_cmdline_key_startswith(const char *text, const char *prefix) {
    check(text);
    check(prefix);
    for (; *prefix; text++, prefix++)
        if (!same_key_character(*text, *prefix))
            return nullptr;
    return text;
}

bool proc_cmdline_key_streq(const char *a, const char *b) {
    const char *rest = proc_cmdline_key_startswith(a, b);
    return rest && !*rest;
}

static int parse_words(const OwnedStrings &words, proc_cmdline_parse_t parse, void *userdata,
                       ProcCmdlineFlags flags) {
    for (char *word : each_string(words)) {
        char *key = word_for_here(word, flags);
        if (!key)
            continue;
        char *value = strchr(key, '=');
        if (value)
            *value++ = '\0';
        TRY(parse(key, value, userdata));
    }
    return 0;
}

int proc_cmdline_parse(proc_cmdline_parse_t parse, void *userdata, ProcCmdlineFlags flags) {
    check(parse);
    check(!(flags & (PROC_CMDLINE_VALUE_OPTIONAL | PROC_CMDLINE_TRUE_WHEN_MISSING)));
    // First, so that the command line has the last word.
    TRY(parse_words(firmware_words_if_wanted(flags), parse, userdata, flags));
    OwnedStrings words;
    TRY(read_words(true, Out(words)));
    return parse_words(words, parse, userdata, flags);
}

static int find_bare_key(const OwnedStrings &words, const char *key, ProcCmdlineFlags flags) {
    for (char *word : each_string(words)) {
        const char *here = word_for_here(word, flags);
        if (here && proc_cmdline_key_streq(here, key))
            return 1;
    }
    return 0;
}

// The last value counts.
static int find_key(const OwnedStrings &words, const char *key, ProcCmdlineFlags flags, char **ret) {
    const char *value = nullptr;
    bool found = false;
    for (char *word : each_string(words)) {
        const char *here = word_for_here(word, flags);
        const char *rest = here ? proc_cmdline_key_startswith(here, key) : nullptr;
        if (!rest)
            continue;
        if (*rest == '=') {
            value = rest + 1;
            found = true;
        } else if (!*rest && (flags & PROC_CMDLINE_VALUE_OPTIONAL))
            found = true;
    }
    *ret = value ? TRY_NEW(strdup(value)) : nullptr;
    return found;
}

int proc_cmdline_get_key(const char *key, ProcCmdlineFlags flags, char **ret) {
    check(!(flags & PROC_CMDLINE_TRUE_WHEN_MISSING));
    if (is_empty(key) || ((flags & PROC_CMDLINE_VALUE_OPTIONAL) && !ret))
        return -EINVAL;
    const auto find = [&](const OwnedStrings &words) {
        return ret ? find_key(words, key, flags, ret) : find_bare_key(words, key, flags);
    };
    OwnedStrings words;
    TRY(read_words(true, Out(words)));
    int r = find(words);
    if (r != 0 || (flags & PROC_CMDLINE_IGNORE_EFI_OPTIONS))
        return r;
    r = read_firmware_words(Out(words));
    return r == -ENODATA ? 0 : r < 0 ? r : find(words);
}

int proc_cmdline_get_bool(const char *key, ProcCmdlineFlags flags, bool *ret) {
    check(ret);
    OwnedString value;
    const ProcCmdlineFlags lookup = (flags | PROC_CMDLINE_VALUE_OPTIONAL) & ~PROC_CMDLINE_TRUE_WHEN_MISSING;
    const int found = TRY(proc_cmdline_get_key(key, lookup, Out(value)));
    *ret = !found ? bool(flags & PROC_CMDLINE_TRUE_WHEN_MISSING) : !value || TRY(parse_boolean(value.get()));
    return found;
}

// Stores the values of all keys that the words have, and returns how many words that were.
static int store_values(const OwnedStrings &words, ProcCmdlineFlags flags, va_list pairs) {
    int n = 0;
    while (const char *key = va_arg(pairs, const char *)) {
        char **value = va_arg(pairs, char **);
        check(value);
        for (char *word : each_string(words)) {
            const char *here = word_for_here(word, flags);
            const char *rest = here ? proc_cmdline_key_startswith(here, key) : nullptr;
            if (!rest || *rest != '=')
                continue;
            TRY(free_and_strdup(value, rest + 1));
            n++;
        }
    }
    return n;
}

int proc_cmdline_get_key_many_internal(unsigned flag_word, ...) {
    const ProcCmdlineFlags flags = static_cast<ProcCmdlineFlags>(flag_word);
    check(!(flags & (PROC_CMDLINE_VALUE_OPTIONAL | PROC_CMDLINE_TRUE_WHEN_MISSING)));
    va_list pairs;
    va_start(pairs, flag_word);
    const int in_firmware = store_values(firmware_words_if_wanted(flags), flags, pairs);
    va_end(pairs);
    TRY(in_firmware);

    OwnedStrings words;
    TRY(proc_cmdline_strv(Out(words)));
    va_start(pairs, flag_word);
    const int in_command_line = store_values(words, flags, pairs);
    va_end(pairs);
    return in_firmware + TRY(in_command_line);
}

static int parse_dimension(const char *key, const char *value, unsigned *ret) {
    *ret = UINT_MAX;
    const int r = value ? safe_atou(value, ret) : 0;
    return r < 0 ? log_debug_errno(r, "Failed to parse %s=%s: %m", key, value) : 0;
}

int proc_cmdline_tty_size(const char *tty, unsigned *ret_rows, unsigned *ret_columns) {
    check(tty);
    if (!ret_rows && !ret_columns)
        return 0;
    if (const char *below_dev = path_startswith(tty, "/dev/"))
        tty = below_dev;
    if (!only_characters(tty, LETTERS DIGITS))
        return log_debug_errno(synthetic_errno(EINVAL), "%s contains non-alphanumeric characters", tty);

    const OwnedString rows_key = TRY_NEW(strjoin("corvane.tty.rows.", tty));
    const OwnedString columns_key = TRY_NEW(strjoin("corvane.tty.columns.", tty));
    OwnedString rows_text, columns_text;
    const int r = proc_cmdline_get_key_many(ProcCmdlineFlags{}, rows_key.get(), Out(rows_text),
                                            columns_key.get(), Out(columns_text));
    if (r < 0)
        return log_debug_errno(r, "Failed to read TTY size of %s from kernel cmdline: %m", tty);
    unsigned rows, columns;
    TRY(parse_dimension(rows_key.get(), rows_text.get(), &rows));
    TRY(parse_dimension(columns_key.get(), columns_text.get(), &columns));
    if (ret_rows)
        *ret_rows = rows;
    if (ret_columns)
        *ret_columns = columns;
    return 0;
}
