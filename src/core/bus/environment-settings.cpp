// What a new unit's processes find when they start, set over the bus: variables, streams and credentials;
// and what becomes of the messages that they write.
#include "basic/io/descriptor.h"
#include "basic/libraries/text-pattern.h"
#include "basic/log/log-names.h"
#include "basic/text/binary-text.h"
#include "basic/text/environment-block.h"
#include "basic/text/paths.h"
#include "basic/text/text-escape.h"
#include "basic/text/unicode-text.h"
#include "core/bus/execution-settings.h"
#include "shared/credentials/credential-names.h"

#include <algorithm>

// ---- Variables ----

static int set_variables(const TransientSetting &setting) {
    // Each check judges the whole list at once, so one bad entry refuses the message with that
    // row's complaint and none of its entries are taken.
    static constexpr struct {
        const char *name;
        bool (*is_valid)(strv_view entries);
        const char *complaint;
    } settings[] = {
        {"Environment", strv_env_is_valid, "Invalid environment block."},
        {"UnsetEnvironment", strv_env_name_or_assignment_is_valid, "Invalid UnsetEnvironment= list."},
        {"PassEnvironment", strv_env_name_is_valid, "Invalid PassEnvironment= block."},
    };
    // A setting that matches no row falls through to the 0 below, which lets
    // set_process_surroundings try its next function.
    for (const auto &known : settings)
        if (setting.is(known.name)) {
            OwnedStrings entries;
            TRY(cv_bus_message_read_strv(setting.message, Out(entries)));
            return known.is_valid(entries.get()) ? setting.take_words(entries.get(), UNIT_ESCAPE_SPECIFIERS)
                                                 : setting.refuse(known.complaint);
        }
    return 0;
}

static int set_environment_files(const TransientSetting &setting) {
    if (!setting.is("EnvironmentFiles"))
        return 0;
    // Clients name the setting in the plural, but the line is written under this singular key.
    constexpr const char *key = "EnvironmentFile";
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(sb)"));
    bool any = false;
    const char *path;
    int may_be_missing;
    // A positive result means that one more pair was read and 0 means the end of the array; TRY
    // leaves the function on an error.
    while (TRY(cv_bus_message_read(setting.message, "(sb)", &path, &may_be_missing)) > 0) {
        any = true;
        if (!is_setting_path(path) || !is_setting_text(path))
            return setting.refuse("Path %s is not absolute.", path);
        // The flag turns into a leading dash: ("/etc/a.env", true) is written as "-/etc/a.env" and
        // ("/etc/a.env", false) as "/etc/a.env". append_environment_files takes the dash off
        // again.
        TRY(setting.take_line(key, TRY_NEW(strjoin(may_be_missing ? "-" : "", path)).get(),
                              UNIT_ESCAPE_SPECIFIERS));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    // An empty array still writes a line, with an empty value, so that it isn't mistaken for a
    // setting that nobody handled.
    return any ? 1 : setting.take_line(key, "");
}

// ---- Standard streams ----

static int set_stream_name(const TransientSetting &setting, int stream, const char *key) {
    // Indexed by stream number, in the same order as the streams in set_stream.
    static constexpr const char *own_names[] = {"stdin", "stdout", "stderr"};
    const char *name;
    TRY(cv_bus_message_read(setting.message, "s", &name));
    // An empty name passes here because it stands for the stream's own name below.
    if (!is_setting_text(name) || (*name && !fdname_is_valid(name)))
        return setting.refuse("Invalid file descriptor name");
    // For stream 1, "log" gives "fd:log" and an empty name gives "fd:stdout".
    return setting.take_line(key, TRY_NEW(strjoin("fd:", *name ? name : own_names[stream])).get(),
                             UNIT_ESCAPE_SPECIFIERS);
}

// The prefix tells how the file is opened and comes from the table in set_stream: "append:" and
// "/var/log/a" become "append:/var/log/a".
static int set_stream_file(const TransientSetting &setting, const char *key, const char *prefix) {
    const char *path;
    TRY(cv_bus_message_read(setting.message, "s", &path));
    // Tested before normalization, so that a relative path gets the message that fits it.
    if (!path_is_absolute(path))
        return setting.refuse("Path %s is not absolute", path);
    if (!path_is_normalized(path) || !is_setting_text(path))
        return setting.refuse("Path %s is not normalized", path);
    return setting.take_line(key, TRY_NEW(strjoin(prefix, path)).get(), UNIT_ESCAPE_SPECIFIERS);
}

// Takes the settings whose names extend a stream's name, by splitting the name in two:
// "StandardOutputFileToAppend" is the key "StandardOutput" and the rest "FileToAppend". The value
// is then written under the key alone.
static int set_stream(const TransientSetting &setting) {
    static constexpr const char *streams[] = {"StandardInput", "StandardOutput", "StandardError"};
    static constexpr struct {
        const char *name, *prefix;
    } files[] = {{"File", "file:"}, {"FileToAppend", "append:"}, {"FileToTruncate", "truncate:"}};
    for (int stream = 0; stream < 3; stream++) {
        // The rest is null if the setting's name doesn't start with this key, and the next stream
        // is tried.
        const char *const key = streams[stream], *const rest = setting.behind(key);
        if (!rest)
            continue;
        if (streq(rest, "FileDescriptorName"))
            return set_stream_name(setting, stream, key);
        // Input can be read from a file but not appended to or truncated, so stream 0 accepts just
        // "File". "StandardInputFileToAppend" matches nothing and ends in the 0 below.
        for (const auto &file : files)
            if (streq(rest, file.name) && (stream > 0 || streq(rest, "File")))
                return set_stream_file(setting, key, file.prefix);
    }
    return 0;
}

// The context is needed for the data that the unit already holds, because the limit applies to the
// old and new bytes together.
static int set_input_data(const TransientSetting &setting, const ExecContext *c) {
    constexpr size_t most = 64 * 1024 * 1024;
    // A multiple of three, so base64 needs no padding except perhaps in the last piece: 393216
    // bytes become exactly 524288 characters.
    constexpr size_t piece = 384 * 1024;             // becomes a line that the reader of the file still takes
    constexpr const char *key = "StandardInputData"; // text arrives as bytes, too
    if (!setting.is(key, "StandardInputText"))
        return 0;
    const void *data;
    size_t size;
    TRY(cv_bus_message_read_array(setting.message, 'y', &data, &size));
    // The first test keeps the subtraction from wrapping around, and subtracting avoids a sum that
    // could overflow. With 10 MiB held and 60 MiB arriving, 4 MiB are left, and 10 is more than 4,
    // so the call fails.
    if (size > most || c->stdin_data_size > most - size)
        return -E2BIG;
    // The size is checked even if nothing is to be applied; the costly encoding is skipped.
    if (!setting.applies())
        return 1;
    if (size == 0)
        return setting.take_line(key, "");
    // One MiB is written as three lines, of 393216, 393216 and 262144 bytes before encoding.
    for (size_t done = 0; done < size; done += piece) {
        OwnedString text;
        TRY(base64mem(static_cast<const char *>(data) + done, std::min(piece, size - done), Out(text)) < 0
                ? -ENOMEM
                : 0);
        TRY(setting.take_line(key, text.get()));
    }
    return 1;
}

// ---- Credentials ----

static int take_secret(const TransientSetting &setting, const char *id, const char *data, size_t size) {
    // Encrypted data is written as base64, plain data as escaped text; the setting's name decides
    // which.
    const bool encrypted = setting.is("SetCredentialEncrypted");
    // A last blank is cut off before escaping and put back as an escape sequence: the four bytes
    // "key " become "key" followed by "\x20". Base64 has no blanks, so encrypted data needs none
    // of this.
    const bool ends_with_blank = !encrypted && size > 0 && data[size - 1] == ' '; // that isn't read
    OwnedSecret text;
    if (!encrypted)
        text = OwnedSecret(TRY_NEW(cescape_length(data, size - ends_with_blank)));
    else if (base64mem(data, size, Out(text)) < 0)
        return -ENOMEM;
    // Specifiers are escaped here by hand, in the name alone, because the finished value is passed
    // to take without UNIT_ESCAPE_SPECIFIERS.
    const OwnedString plain_name(TRY_NEW(protect_characters(id, ""))),
        name = TRY_NEW(escape_specifiers(plain_name.get()));
    // The joined text holds the secret too, so ownership of the buffer moves straight into an
    // OwnedSecret.
    const OwnedSecret value(strjoin(name.get(), ":", text.get(), ends_with_blank ? "\\x20" : "").release());
    return setting.take(TRY_NEW(value.get()));
}

static int set_secrets(const TransientSetting &setting) {
    if (!setting.is("SetCredential", "SetCredentialEncrypted"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(say)"));
    bool any = false;
    // The struct is entered by hand since its byte array is fetched with a call of its own. It
    // must be left again before the next one can be entered.
    while (TRY(cv_bus_message_enter_container(setting.message, 'r', "say")) > 0) {
        any = true;
        const char *id;
        const void *data;
        size_t size;
        TRY(cv_bus_message_read(setting.message, "s", &id));
        TRY(cv_bus_message_read_array(setting.message, 'y', &data, &size));
        TRY(cv_bus_message_exit_container(setting.message));
        if (!credential_name_valid(id) || !is_setting_text(id))
            return setting.refuse("Credential ID is invalid: %s", id);
        // IDs are checked even if nothing is applied, so a bad one is refused in either case.
        if (setting.applies())
            TRY(take_secret(setting, id, static_cast<const char *>(data), size));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    return any ? 1 : setting.take("");
}

static int set_credential_sources(const TransientSetting &setting) {
    if (!setting.is("LoadCredential", "LoadCredentialEncrypted"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(ss)"));
    bool any = false;
    const char *id, *source;
    while (TRY(cv_bus_message_read(setting.message, "(ss)", &id, &source)) > 0) {
        any = true;
        if (!credential_name_valid(id) || !is_setting_text(id))
            return setting.refuse("Credential ID is invalid: %s", id);
        // A source is either an absolute, normalized path such as "/etc/keys/db" or a bare
        // credential name such as "db"; a relative path with a slash is neither.
        if (!is_setting_text(source) ||
            !(path_is_absolute(source) ? path_is_normalized(source) : credential_name_valid(source)))
            return setting.refuse("Credential source is invalid: %s", source);
        const OwnedString name(TRY_NEW(protect_characters(id, "")));
        // Unlike in take_secret, the flag has the whole text escaped, the source as well as the
        // ID.
        TRY(setting.take(TRY_NEW(strjoin(name.get(), ":", source)).get(), UNIT_ESCAPE_SPECIFIERS));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    return any ? 1 : setting.take("");
}

static int set_imported_credentials(const TransientSetting &setting) {
    if (!setting.is("ImportCredential"))
        return 0;
    OwnedStrings patterns;
    TRY(cv_bus_message_read_strv(setting.message, Out(patterns)));
    for (const char *pattern : each_string(patterns)) {
        if (!credential_glob_valid(pattern) || !is_setting_text(pattern))
            return setting.refuse("Credential name or glob is invalid: %s", pattern);
        TRY(setting.take(pattern, UNIT_ESCAPE_SPECIFIERS));
    }
    // No patterns at all counts as an empty assignment; otherwise the loop has taken them and 1
    // reports the setting as handled.
    return strv_is_empty(patterns.get()) ? setting.take("") : 1;
}

// The ?: chain stops at the first result that isn't 0, be it success or error, so a function must
// return 0 for settings that aren't its own. The plain stream names are tried as words before
// set_stream looks at the longer ones.
int set_process_surroundings(const TransientSetting &set, const ExecContext *c) {
    return set_variables(set) ?: set_environment_files(set) ?: set.word(exec_input_from_string, "StandardInput")
        ?: set.word(exec_output_from_string, "StandardOutput", "StandardError") ?: set_stream(set)
        ?: set_input_data(set, c)
        ?: set.number<unsigned>("TTYRows", "TTYColumns") ?: set_secrets(set) ?: set_credential_sources(set)
        ?: set_imported_credentials(set);
}

// ---- Logging ----

static int set_log_namespace(const TransientSetting &setting) {
    if (!setting.is("LogNamespace"))
        return 0;
    const char *name;
    TRY(cv_bus_message_read(setting.message, "s", &name));
    // The empty name skips the check and is taken as it is.
    return *name && !log_namespace_name_valid(name) ? setting.refuse("Log namespace name not valid")
                                                    : setting.take(name, UNIT_ESCAPE_SPECIFIERS);
}

// Takes one field of the form NAME=value, given as bytes with a length and no terminator. An empty
// field has no equals sign and is refused.
static int take_log_field(const TransientSetting &setting, const void *bytes, size_t size) {
    // Must come before the copy below, which would stop at a zero byte and silently lose the rest.
    if (memchr(bytes, 0, size))
        return setting.refuse("Journal field contains zero byte");
    // The first sign ends the name, so the value may contain more of them: in "A=b=c" the name is
    // "A" and the value "b=c".
    const void *const equals = memchr(bytes, '=', size);
    if (!equals)
        return setting.refuse("Journal field contains no '=' character");
    const char *const text = static_cast<const char *>(bytes);
    if (!journal_field_valid(text, size_t(static_cast<const char *>(equals) - text), false))
        return setting.refuse("Journal field invalid");
    const OwnedString field(TRY_NEW(strndup(text, size)));
    if (!utf8_is_valid(field.get()))
        return setting.refuse("Journal field is not valid UTF-8");
    // A list of one word, ended by a null as string lists are, so that a field with blanks is
    // handed over as a single word.
    char *const list[] = {field.get(), nullptr};
    return setting.take_words(list, UNIT_ESCAPE_SPECIFIERS);
}

static int set_log_fields(const TransientSetting &setting) {
    if (!setting.is("LogExtraFields"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "ay"));
    bool any = false;
    const void *field;
    size_t size;
    while (TRY(cv_bus_message_read_array(setting.message, 'y', &field, &size)) > 0) {
        any = true;
        TRY(take_log_field(setting, field, size));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    return any ? 1 : setting.take("");
}

static int set_log_patterns(const TransientSetting &setting) {
    if (!setting.is("LogFilterPatterns"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(bs)"));
    bool any = false;
    int allow;
    const char *pattern;
    while (TRY(cv_bus_message_read(setting.message, "(bs)", &allow, &pattern)) > 0) {
        // Skipped before the flag below is set, so an array of nothing but empty patterns has the
        // same effect as an empty array.
        if (!*pattern)
            continue;
        any = true;
        TRY(setting.check_text(pattern));
        // Compiled just to reject a broken pattern now; the result isn't kept.
        TRY(pattern_compile_and_log(pattern, PATTERN_CASE_AUTO, nullptr));
        // A leading tilde marks a denied pattern, so an allowed one that begins with a tilde gets
        // a backslash: allowed "~x" becomes "\~x", denied "x" becomes "~x", and allowed "x" stays
        // as it is.
        const char *const kind = !allow ? "~" : *pattern == '~' ? "\\" : ""; // which isn't meant as the mark
        TRY(setting.take(TRY_NEW(strjoin(kind, pattern)).get()));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    return any ? 1 : setting.take("");
}

// Works like set_process_surroundings: 0 passes the setting on, and the first other result is
// returned.
int set_process_logging(const TransientSetting &set) {
    return set_log_namespace(set) ?: set_log_fields(set) ?: set_log_patterns(set);
}
