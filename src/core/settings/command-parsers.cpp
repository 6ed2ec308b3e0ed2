/*
 * Parses the settings that say what a unit runs and in what surroundings: command lines, standard
 * input and output, environment, working directory, users and groups. A parser typically expands
 * specifiers, checks the result, and then replaces or extends the field it was given; an empty
 * value usually resets that field. Texts are checked after expansion, because a specifier can
 * bring in characters that weren't in the file. Mistakes are mostly logged and skipped with 0,
 * while those in a command, user, group or required directory return -ENOEXEC.
 */
#include "basic/io/descriptor.h"
#include "basic/text/binary-text.h"
#include "basic/text/environment-block.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/users/user-identity.h"
#include "core/execution/execution-records.h"
#include "core/settings/parser-tools.h"
#include "core/settings/setting-parsers.h"
#include "fundamental/result.h"
#include "shared/config/specifier-expansion.h"

// 67108864 bytes. It bounds the expansion of a single text as well as the total gathered over
// several lines.
constexpr size_t STDIN_DATA_MAX = 64 * 1024 * 1024;

// Whether the text begins with the given argument, and nothing else belongs to it.
static bool begins_with_argument(const char *text, const char *argument) {
    const char *const rest = startswith(text, argument);
    // With ";" as the argument, "; /bin/b" and a final ";" match, but ";b" doesn't, as there the
    // semicolon is part of a longer word.
    return rest && (!*rest || is_whitespace(*rest));
}

// In a reader: says why a command isn't accepted.
#define refuse(error, ...)                                                                                   \
    (static_cast<void>(log_syntax(unit_, level(), filename_, line_, error, __VA_ARGS__)), -ENOEXEC)

// Reads the commands of one line, which ";" separates. After -ENOEXEC the reason has been logged.
class CommandReader {
public:
    // value_ keeps pointing at the whole line for messages, while rest_ moves forward as words are
    // taken.
    CommandReader(const Unit *u, const char *unit, const char *filename, unsigned line, const char *value)
        : u_(u), unit_(unit), filename_(filename), line_(line), value_(value), rest_(value) {}

    // 1: a command, 0: there is none left.
    int next(ExecCommand **ret) {
        // The flags belong to one command. Without this reset, a mark that lets one command fail
        // would also soften errors in the next one on the line.
        flags_ = {};
        OwnedString word;
        const char *begin;
        // Skips separators with no command between them, so "; ; /bin/a" gives one command. begin
        // is set anew for each word, so that a message can quote the text from the command's
        // start.
        do {
            begin = rest_;
            const int r = take_word(word);
            // A word that can't be read ends the line like its regular end does; the commands
            // returned before it remain valid.
            if (r <= 0)
                return r == -ENOMEM ? r : 0;
        } while (streq(word.get(), ";"));

        bool named; // the first argument isn't the path
        // The flags have to be known before read_path() runs, since level() and suffix() use them
        // to word and grade its messages.
        const char *const name = exec_command_skip_marks(word.get(), &flags_, &named);
        OwnedString path;
        TRY(read_path(name, begin, Out(path)));
        OwnedStrings arguments;
        // Without a name of its own the program gets its path as argument zero. This happens
        // before path_simplify(), so for "/usr//bin/a" argument zero keeps both slashes while the
        // path becomes "/usr/bin/a".
        if (!named)
            TRY(strv_extend(InOut(arguments), path.get()));
        path_simplify(path.get());
        const char *const behind_path = rest_;
        TRY(read_arguments(InOut(arguments)));
        // Possible when the marks announce a separate argument zero but nothing follows the path,
        // or a ";" comes right after it.
        if (strv_is_empty(arguments.get()))
            return refuse(0, "Empty executable name or zeroeth argument%s: %s", suffix(),
                          or_empty(behind_path));

        // Path and arguments stay with their owning locals until the command exists, so a failed
        // allocation frees them.
        ExecCommand *const command = make_object(ExecCommand{});
        if (!command)
            return -ENOMEM;
        command->path = path.release();
        command->argv = arguments.release();
        command->flags = flags_;
        *ret = command;
        return 1;
    }

    // Speaks of the command that next() dealt with last, even if that one was refused.
    bool may_fail() const { return flags_ & EXEC_COMMAND_IGNORE_FAILURE; }

private:
    int take_word(OwnedString &word) {
        return extract_first_word_and_warn(&rest_, Out(word), nullptr, EXTRACT_UNQUOTE | EXTRACT_CUNESCAPE,
                                           unit_, filename_, line_, value_);
    }

    int level() const { return may_fail() ? LOG_WARNING : LOG_ERR; }
    const char *suffix() const { return may_fail() ? ", ignoring" : ""; }

    // Returns 0 with the expanded path, or -ENOEXEC after logging. The path isn't simplified yet.
    int read_path(const char *name, const char *begin, char **ret) const {
        OwnedString path;
        const int r = unit_full_printf_full(u_, name, SETTING_PATH_MAX, Out(path));
        if (r < 0)
            return refuse(r, "Failed to resolve unit specifiers in '%s'%s: %m", name, suffix());
        if (is_empty(path.get()))
            return refuse(0, "Empty path in command line%s: '%s'", suffix(), begin);
        if (!string_is_safe(path.get()))
            return refuse(0, "Executable name contains special characters%s: %s", suffix(), path.get());
        if (endswith(path.get(), "/"))
            return refuse(0, "Executable path specifies a directory%s: %s", suffix(), path.get());
        // A name without a leading slash has to be a single file name: "a" passes, "bin/a"
        // doesn't.
        if (!(path_is_absolute(path.get()) ? path_is_valid(path.get()) : filename_is_valid(path.get())))
            return refuse(0, "Neither a valid executable name nor an absolute path%s: %s", suffix(),
                          path.get());
        *ret = path.release();
        return 0;
    }

    // Stops behind the ";" that ends the command, so the following next() starts at the next one.
    // For "/bin/a x ; /bin/b \; y" the first call adds "x", and the second adds ";" and "y".
    int read_arguments(strv *arguments) {
        while (!is_empty(rest_)) {
            // Looks at the raw text before quotes are removed. A ";" in quotes therefore doesn't
            // match here and becomes an ordinary argument through take_word().
            if (begins_with_argument(rest_, ";")) {
                rest_ = skip_whitespace(rest_ + 1);
                return 0;
            }
            if (begins_with_argument(rest_, "\\;")) {
                rest_ = skip_whitespace(rest_ + 2);
                TRY(strv_extend(arguments, ";"));
                continue;
            }
            OwnedString word, argument;
            int r = take_word(word);
            // 0 means that the line is used up, which ends the command normally. For a syntax
            // error take_word() has logged the reason, hence the plain -ENOEXEC.
            if (r <= 0)
                return r == 0 || r == -ENOMEM ? r : -ENOEXEC;
            r = unit_full_printf_full(u_, word.get(), SETTING_TEXT_MAX, Out(argument));
            if (r < 0)
                return refuse(r, "Failed to resolve unit specifiers in %s%s: %m", word.get(), suffix());
            TRY(strv_consume(arguments, argument.release()));
        }
        return 0;
    }

    const Unit *const u_;
    const char *const unit_, *const filename_;
    const unsigned line_;
    const char *const value_;
    const char *rest_;
    ExecCommandFlags flags_ = {};
};

// ltype selects which of the unit's command lists the line belongs to.
CONFIG_PARSER(config_parse_exec) {
    TARGET(ExecCommand *, lists);
    ExecCommand **const list = &lists[ltype];
    if (is_empty(rvalue)) {
        *list = exec_command_free_list(*list);
        return 0;
    }
    CommandReader reader(static_cast<const Unit *>(userdata), unit, filename, line, rvalue);
    for (;;) {
        ExecCommand *command;
        const int r = reader.next(&command);
        if (r == -ENOMEM)
            return log_oom();
        // Reading stops at the first refused command, and those appended before it stay in the
        // list. If the refused command was marked as allowed to fail, the line still counts as
        // parsed. At the regular end r is 0, so both branches give 0.
        if (r <= 0)
            return reader.may_fail() ? 0 : r;
        exec_command_append_list(list, command);
    }
}

CONFIG_PARSER(config_parse_exec_input) {
    TARGET(ExecContext, c);
    const Unit *const u = static_cast<const Unit *>(userdata);
    // "fd:" without a name is accepted and stores a null name, while the input kind is still set
    // to a named descriptor.
    if (const char *name = startswith(rvalue, "fd:")) {
        OwnedString value;
        const int r = unit_full_printf_full(u, name, SETTING_NAME_MAX, Out(value));
        if (r < 0)
            return ignore_setting(r, "Failed to resolve unit specifiers in '%s', ignoring: %m", name);
        if (is_empty(value.get()))
            value.reset();
        else if (!fdname_is_valid(value.get()))
            return ignore_setting(0, "Invalid file descriptor name, ignoring: %s", value.get());
        // The old name is freed after the new one has passed its checks, so a bad line leaves the
        // earlier setting in force.
        free(c->stdio_fdname[STDIN_FILENO]);
        c->stdio_fdname[STDIN_FILENO] = value.release();
        c->std_input = EXEC_INPUT_NAMED_FD;
        return 0;
    }
    if (const char *path = startswith(rvalue, "file:")) {
        OwnedString value;
        const int r = unit_full_printf_full(u, path, SETTING_PATH_MAX, Out(value));
        if (r < 0)
            return ignore_setting(r, "Failed to resolve unit specifiers in '%s', ignoring: %m", path);
        if (check_setting_path(value.get(), PATH_CHECK_FATAL) < 0)
            return 0;
        free(c->stdio_file[STDIN_FILENO]);
        c->stdio_file[STDIN_FILENO] = value.release();
        c->std_input = EXEC_INPUT_FILE;
        return 0;
    }
    const ExecInput input = exec_input_from_string(rvalue);
    // A bare kind for files names no file, so it is turned down although the lookup knows it.
    // There is no error number to log in that case, hence the 0.
    if (input < 0 || input == EXEC_INPUT_FILE) // which one?
        return ignore_setting(input < 0 ? input : 0, "Failed to parse input specifier, ignoring: %s", rvalue);
    c->std_input = input;
    return 0;
}

// The size has to be cleared together with the pointer, because extend_stdin_data() uses it as the
// offset for new data.
static void free_stdin_data(ExecContext *c) {
    free(c->stdin_data);
    c->stdin_data = nullptr;
    c->stdin_data_size = 0;
}

// The room behind the data that is there, for the caller to fill.
static char *extend_stdin_data(ExecContext *c, size_t size) {
    // With 5 bytes present and 3 to add, the block grows to 8 and the result points at offset 5.
    // If realloc() fails, the old block and its size remain as they were. With nothing present
    // yet, realloc() of null allocates a new block.
    void *const data = realloc(c->stdin_data, c->stdin_data_size + size);
    if (!data)
        return nullptr;
    c->stdin_data = data;
    char *const added = static_cast<char *>(data) + c->stdin_data_size;
    // The new bytes count as data from here on although they aren't set yet, so the caller has to
    // fill all of them.
    c->stdin_data_size += size;
    return added;
}

CONFIG_PARSER(config_parse_exec_input_text) {
    TARGET(ExecContext, c);
    if (is_empty(rvalue)) {
        free_stdin_data(c);
        return 0;
    }
    OwnedString unescaped, text;
    // Escapes are decoded before specifiers are expanded, so a percent sign written as an escape
    // can still begin a specifier.
    const ssize_t length = cunescape(rvalue, UnescapeFlags{}, Out(unescaped));
    if (length < 0)
        return ignore_setting(static_cast<int>(length), "Failed to decode C escaped text '%s', ignoring: %m",
                              rvalue);
    const int r = unit_full_printf_full(static_cast<const Unit *>(userdata), unescaped.get(), STDIN_DATA_MAX,
                                        Out(text));
    if (r < 0)
        return ignore_setting(r, "Failed to resolve unit specifiers in '%s', ignoring: %m", unescaped.get());

    const size_t size = strlen(text.get());
    // The extra byte is for the newline. With 10 bytes present, "abc" needs 10 + 3 + 1 = 14.
    if (c->stdin_data_size + size + 1 > STDIN_DATA_MAX)
        return ignore_setting(0, "Standard input data too large (%zu), maximum of %zu permitted, ignoring.",
                              c->stdin_data_size + size, STDIN_DATA_MAX);
    char *const added = extend_stdin_data(c, size + 1);
    if (!added)
        return log_oom();
    memcpy(added, text.get(), size);
    // The newline takes the place of a terminating zero: the data is a block with a size and not a
    // string. Two settings "a" and "b" give the 4 bytes "a\nb\n".
    added[size] = '\n';
    return 0;
}

// Appends the decoded bytes as they are, without expansion or a newline, so binary data can be
// split over several lines and joins up exactly.
CONFIG_PARSER(config_parse_exec_input_data) {
    TARGET(ExecContext, c);
    if (is_empty(rvalue)) {
        free_stdin_data(c);
        return 0;
    }
    OwnedBlock<void> bytes;
    size_t size;
    const int r = unbase64mem(rvalue, Out(bytes), &size);
    if (r < 0)
        return ignore_setting(r, "Failed to decode base64 data, ignoring: %s", rvalue);
    if (c->stdin_data_size + size > STDIN_DATA_MAX)
        return ignore_setting(0, "Standard input data too large (%zu), maximum of %zu permitted, ignoring.",
                              c->stdin_data_size + size, STDIN_DATA_MAX);
    // With no data present either, realloc() would be asked for zero bytes and may return null,
    // which would look like a lack of memory.
    if (size == 0)
        return 0;
    char *const added = extend_stdin_data(c, size);
    if (!added)
        return log_oom();
    memcpy(added, bytes.get(), size);
    return 0;
}

CONFIG_PARSER(config_parse_exec_output) {
    TARGET(ExecContext, c);
    const Unit *const u = static_cast<const Unit *>(userdata);
    // One parser serves both output settings. The three pointers below select the fields of one
    // stream, so the rest needn't tell them apart.
    const bool is_error = streq(lvalue, "StandardError");
    ExecOutput *const kind = is_error ? &c->std_error : &c->std_output;
    char **const fdname = &c->stdio_fdname[is_error ? STDERR_FILENO : STDOUT_FILENO];
    char **const file = &c->stdio_file[is_error ? STDERR_FILENO : STDOUT_FILENO];

    OwnedString value;
    if (const char *name = startswith(rvalue, "fd:")) {
        const int r = unit_full_printf_full(u, name, SETTING_NAME_MAX, Out(value));
        if (r < 0)
            return ignore_setting(r, "Failed to resolve unit specifiers in %s: %m", name);
        // As for the input, an empty name is stored as null.
        if (is_empty(value.get()))
            value.reset();
        else if (!fdname_is_valid(value.get()))
            return ignore_setting(0, "Invalid file descriptor name, ignoring: %s", value.get());
        free(*fdname);
        *fdname = value.release();
        *kind = EXEC_OUTPUT_NAMED_FD;
        return 0;
    }

    static constexpr struct {
        const char *prefix;
        ExecOutput kind;
    } file_kinds[] = {
        {"file:", EXEC_OUTPUT_FILE},
        {"append:", EXEC_OUTPUT_FILE_APPEND},
        {"truncate:", EXEC_OUTPUT_FILE_TRUNCATE},
    };
    // For "append:/a/b" the second row matches and leaves "/a/b" to expand. The field is changed
    // after the path has passed its check.
    for (const auto &to_file : file_kinds)
        if (const char *path = startswith(rvalue, to_file.prefix)) {
            const int r = unit_full_printf_full(u, path, SETTING_PATH_MAX, Out(value));
            if (r < 0)
                return ignore_setting(r, "Failed to resolve unit specifiers in %s, ignoring: %m", path);
            if (check_setting_path(value.get(), PATH_CHECK_FATAL) < 0)
                return 0;
            free(*file);
            *file = value.release();
            *kind = to_file.kind;
            return 0;
        }

    ExecOutput output;
    // The old names are handled before the lookup, mapped to their journal counterparts and
    // reported as a notice, so the setting still takes effect.
    if (streq_any(rvalue, "syslog", "syslog+console")) {
        output = streq(rvalue, "syslog") ? EXEC_OUTPUT_JOURNAL : EXEC_OUTPUT_JOURNAL_AND_CONSOLE;
        log_syntax(
            unit, LOG_NOTICE, filename, line, 0,
            "Standard output type %s is obsolete, automatically updating to %s. Please update your unit "
            "file, and consider removing the setting altogether.",
            rvalue, exec_output_to_string(output));
    } else {
        output = exec_output_from_string(rvalue);
        // The file kinds need a path, which just the prefixed forms above can give.
        if (output < 0 || IN_SET(output, EXEC_OUTPUT_FILE, EXEC_OUTPUT_FILE_APPEND,
                                 EXEC_OUTPUT_FILE_TRUNCATE)) // which one?
            return ignore_setting(output < 0 ? output : 0, "Failed to parse output specifier, ignoring: %s",
                                  rvalue);
    }
    // A plain kind comes without a name or path, so a leftover from an earlier line is dropped:
    // the descriptor name if a named descriptor is chosen, the file path otherwise.
    char **const obsolete = output == EXEC_OUTPUT_NAMED_FD ? fdname : file;
    free(*obsolete);
    *obsolete = nullptr;
    *kind = output;
    return 0;
}

// The manager's own configuration knows the specifiers that need no unit.
static int expand_without_unit(const char *text, RuntimeScope scope, char **ret) {
    // The scope is needed for the user specifiers. The empty entry ends the table.
    const Specifier table[] = {
        SYSTEM_SPECIFIERS,
        USER_SPECIFIERS(scope),
        {'h', specifier_user_home, nullptr},
        {'s', specifier_user_shell, nullptr},
        TMP_SPECIFIERS,
        {},
    };
    return specifier_printf(text, sc_arg_max(), table, nullptr, nullptr, ret);
}

CONFIG_PARSER(config_parse_environ) {
    TARGET(strv, environment);
    if (is_empty(rvalue)) {
        *environment = strv_free(*environment);
        return 0;
    }
    const Unit *const u = static_cast<const Unit *>(userdata);
    SettingWords words(rvalue, EXTRACT_CUNESCAPE | EXTRACT_UNQUOTE);
    while (words.next()) {
        const char *const word = words.word.get();
        OwnedString assignment;
        // Without a unit, ltype carries the runtime scope; with one, it isn't looked at here.
        int r = u ? unit_full_printf_full(u, word, sc_arg_max(), Out(assignment))
                  : expand_without_unit(word, static_cast<RuntimeScope>(ltype), Out(assignment));
        if (r < 0) {
            ignore_setting(r, "Failed to resolve specifiers in %s, ignoring: %m", word);
            // A bad word costs just itself: the remaining assignments on the line are still read.
            continue;
        }
        if (!env_assignment_is_valid(assignment.get())) {
            ignore_setting(0, "Invalid environment assignment, ignoring: %s", assignment.get());
            continue;
        }
        // Assignments are merged by name, so "A=1" followed by "A=2" leaves "A=2". The environment
        // is changed word by word, and what was merged before a failure stays.
        r = strv_env_replace_consume(environment, assignment.release());
        if (r < 0)
            return log_error_errno(r, "Failed to update environment: %m");
    }
    return finish_words(words, "Invalid syntax, ignoring: %s", rvalue);
}

CONFIG_PARSER(config_parse_pass_environ) {
    TARGET(strv, names);
    if (is_empty(rvalue)) {
        *names = strv_free(*names);
        return 0;
    }
    // Names are gathered apart from the target and merged in one call at the end, so running out
    // of memory in the loop leaves the earlier list untouched.
    OwnedStrings accepted;
    SettingWords words(rvalue, EXTRACT_UNQUOTE);
    while (words.next()) {
        const char *const word = words.word.get();
        OwnedString name;
        const int r =
            unit_full_printf_full(static_cast<const Unit *>(userdata), word, sc_arg_max(), Out(name));
        if (r < 0)
            ignore_setting(r, "Failed to resolve specifiers in %s, ignoring: %m", word);
        else if (!env_name_is_valid(name.get()))
            ignore_setting(0, "Invalid environment name for %s, ignoring: %s", lvalue, name.get());
        else if (strv_consume(InOut(accepted), name.release()) < 0)
            return log_oom();
    }
    TRY(finish_words(words, "Trailing garbage in %s, ignoring: %s", lvalue, rvalue));
    return strv_extend_strv(names, accepted.get(), true) < 0 ? log_oom() : 0;
}

CONFIG_PARSER(config_parse_unset_environ) {
    TARGET(strv, entries);
    if (is_empty(rvalue)) {
        *entries = strv_free(*entries);
        return 0;
    }
    OwnedStrings accepted;
    SettingWords words(rvalue, EXTRACT_CUNESCAPE | EXTRACT_UNQUOTE);
    while (words.next()) {
        const char *const word = words.word.get();
        OwnedString entry;
        const int r =
            unit_full_printf_full(static_cast<const Unit *>(userdata), word, sc_arg_max(), Out(entry));
        if (r < 0)
            ignore_setting(r, "Failed to resolve unit specifiers in %s, ignoring: %m", word);
        else if (!env_assignment_is_valid(entry.get()) && !env_name_is_valid(entry.get()))
            ignore_setting(0, "Invalid environment name or assignment %s, ignoring: %s", lvalue, entry.get());
        else if (strv_consume(InOut(accepted), entry.release()) < 0)
            return log_oom();
    }
    TRY(finish_words(words, "Trailing garbage in %s, ignoring: %s", lvalue, rvalue));
    return strv_extend_strv(entries, accepted.get(), true) < 0 ? log_oom() : 0;
}

CONFIG_PARSER(config_parse_unit_env_file) {
    TARGET(strv, files);
    if (is_empty(rvalue)) {
        *files = strv_free(*files);
        return 0;
    }
    OwnedString path;
    const int r = unit_full_printf_full(static_cast<const Unit *>(userdata), rvalue, PATH_MAX, Out(path));
    if (r < 0)
        return ignore_setting(r, "Failed to resolve unit specifiers in '%s', ignoring: %m", rvalue);
    // A leading "-" isn't part of the path but stays in the stored text for later use. For "-/a/b"
    // the comparison adds 1, so the check sees "/a/b" while the list gets "-/a/b".
    if (check_setting_path(path.get() + (path[0] == '-'), PathCheckFlags{}) < 0)
        return 0;
    return strv_consume(files, path.release()) < 0 ? log_oom() : 0;
}

CONFIG_PARSER(config_parse_working_directory) {
    TARGET(ExecContext, c);
    OwnedString path;
    const bool reset = is_empty(rvalue);
    // An empty value resets the directory but keeps the earlier choice about a missing one.
    // Otherwise a leading "-" decides.
    const bool missing_ok = reset ? c->working_directory_missing_ok : *rvalue == '-';
    if (!reset && missing_ok)
        rvalue++;
    // Compared after the "-" has been stepped over, so "-~" means the home directory, with its
    // absence tolerated.
    const bool home = streq(rvalue, "~");
    if (!reset && !home) {
        const int r =
            unit_full_printf_full(static_cast<const Unit *>(userdata), rvalue, SETTING_PATH_MAX, Out(path));
        if (r < 0)
            log_syntax(unit, missing_ok ? LOG_WARNING : LOG_ERR, filename, line, r,
                       "Failed to resolve unit specifiers in working directory path '%s'%s: %m", rvalue,
                       missing_ok ? ", ignoring" : "");
        // The order matters: after a failed expansion there is no path to check. With "-" the
        // earlier directory stays in force, without it the unit is refused.
        if (r < 0 || check_setting_path(path.get(), flag_if(!missing_ok, PATH_CHECK_FATAL)) < 0)
            return missing_ok ? 0 : -ENOEXEC;
    }
    // For a reset and for "~" the path is null here, so a former directory is cleared, and
    // working_directory_home tells the two cases apart.
    free(c->working_directory);
    c->working_directory = path.release();
    c->working_directory_home = home;
    c->working_directory_missing_ok = missing_ok;
    return 0;
}

// Expands and checks a name. What isn't valid keeps the unit from starting: it would run as somebody else.
static int read_user_or_group(const Unit *u, const char *unit, const char *filename, unsigned line,
                              const char *value, char **ret) {
    OwnedString name;
    const int r = unit_full_printf_full(u, value, SETTING_TEXT_MAX, Out(name));
    if (r < 0) {
        log_syntax(unit, LOG_ERR, filename, line, r, "Failed to resolve unit specifiers in %s: %m", value);
        return -ENOEXEC;
    }
    // Numeric IDs are accepted as well as names.
    if (!valid_user_group_name(name.get(), VALID_USER_ALLOW_NUMERIC | VALID_USER_RELAX | VALID_USER_WARN)) {
        log_syntax(unit, LOG_ERR, filename, line, 0, "Invalid user/group name or numeric ID: %s", name.get());
        return -ENOEXEC;
    }
    *ret = name.release();
    return 0;
}

CONFIG_PARSER(config_parse_user_group_compat) {
    TARGET(char *, target);
    OwnedString name;
    if (!is_empty(rvalue)) {
        // Returns before the target is touched, so a refused name doesn't replace the earlier one.
        TRY(read_user_or_group(static_cast<const Unit *>(userdata), unit, filename, line, rvalue, Out(name)));
        // Warns without refusing: the name is still stored. Testing the setting's name keeps a
        // group called "nobody" from setting it off.
        if (strstr(lvalue, "User") && streq(name.get(), "nobody"))
            log_struct(LOG_NOTICE,
                       LOG_MESSAGE("%s:%u: Special user %s configured, this is not safe!", filename, line,
                                   name.get()),
                       "UNIT=%s", or_empty(unit), "MESSAGE_ID=b480325f9c394a7b802c231e51a2752c",
                       "OFFENDING_USER=%s", name.get(), "CONFIG_FILE=%s", filename, "CONFIG_LINE=%u", line);
    }
    free(*target);
    *target = name.release();
    return 0;
}

CONFIG_PARSER(config_parse_user_group_strv_compat) {
    TARGET(strv, names);
    if (is_empty(rvalue)) {
        *names = strv_free(*names);
        return 0;
    }
    SettingWords words(rvalue);
    while (words.next()) {
        OwnedString name;
        // One bad name refuses the whole setting, unlike the environment parsers, which skip a bad
        // word. Names already taken from the line remain in the list.
        TRY(read_user_or_group(static_cast<const Unit *>(userdata), unit, filename, line, words.word.get(),
                               Out(name)));
        if (strv_consume(names, name.release()) < 0)
            return log_oom();
    }
    if (words.result == -ENOMEM)
        return log_oom();
    // The loop also ends on broken quoting or the like, so the result has to be checked here, or a
    // line read halfway would pass as complete.
    if (words.result < 0) {
        log_syntax(unit, LOG_ERR, filename, line, words.result, "Invalid syntax: %s", rvalue);
        return -ENOEXEC;
    }
    return 0;
}
