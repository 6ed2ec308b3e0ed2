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
#include "core/execution/execution-queries.h"
#include "core/settings/setting-parsers.h"
#include "shared/credentials/credential-names.h"

#include <algorithm>

// ---- Variables ----

// Adds texts to a list and to the unit's file; none at all empties both.
static int extend_list(const TransientSetting &setting, char **&list, char **added, UnitWriteFlags escape) {
    if (!setting.applies())
        return 1;
    if (strv_is_empty(added))
        list = strv_free(list);
    TRY(strv_extend_strv(&list, added, true));
    const OwnedString words(TRY_NEW(unit_concat_strv(added, UNIT_ESCAPE_SPECIFIERS | escape)));
    setting.write(words.get());
    return 1;
}

static int set_variables(const TransientSetting &setting, ExecContext *c) {
    const bool sets = setting.is("Environment"), unsets = setting.is("UnsetEnvironment");
    if (!sets && !unsets && !setting.is("PassEnvironment"))
        return 0;
    OwnedStrings entries;
    TRY(cv_bus_message_read_strv(setting.message, Out(entries)));
    if (unsets)
        return strv_env_name_or_assignment_is_valid(entries.get())
                   ? extend_list(setting, c->unset_environment, entries.get(), UNIT_ESCAPE_C)
                   : setting.refuse("Invalid UnsetEnvironment= list.");
    if (!sets)
        return strv_env_name_is_valid(entries.get())
                   ? extend_list(setting, c->pass_environment, entries.get(), UnitWriteFlags{})
                   : setting.refuse("Invalid PassEnvironment= block.");

    if (!strv_env_is_valid(entries.get()))
        return setting.refuse("Invalid environment block.");
    if (!setting.applies())
        return 1;
    if (strv_is_empty(entries.get()))
        c->environment = strv_free(c->environment);
    for (const char *entry : each_string(entries))
        TRY(strv_env_replace_strdup(&c->environment, entry));
    const OwnedString words(TRY_NEW(unit_concat_strv(entries.get(), UNIT_ESCAPE_SPECIFIERS | UNIT_ESCAPE_C)));
    setting.write(words.get());
    return 1;
}

static int set_environment_files(const TransientSetting &setting, ExecContext *c) {
    if (!setting.is("EnvironmentFiles"))
        return 0;
    OwnedStrings files;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(sb)"));
    const char *path;
    int may_be_missing;
    while (TRY(cv_bus_message_read(setting.message, "(sb)", &path, &may_be_missing)) > 0) {
        if (!is_setting_path(path) || !is_setting_text(path))
            return setting.refuse("Path %s is not absolute.", path);
        TRY(strv_take(InOut(files), strjoin(may_be_missing ? "-" : "", path)));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    if (!setting.applies())
        return 1;
    if (!files)
        c->environment_files = strv_free(c->environment_files);
    TRY(strv_extend_strv(&c->environment_files, files.get(), true));
    SettingLines lines(setting, "EnvironmentFile");
    for (const char *file : each_string(c->environment_files))
        TRY(lines.add(file));
    TRY(lines.write());
    return 1;
}

// ---- Standard streams ----

static void store_kind(ExecContext *c, int stream, ExecInput input, ExecOutput output) {
    if (stream == 0)
        c->std_input = input;
    else
        (stream == 1 ? c->std_output : c->std_error) = output;
}

static int set_stream_name(const TransientSetting &setting, ExecContext *c, int stream, const char *key) {
    const char *name;
    TRY(cv_bus_message_read(setting.message, "s", &name));
    if (!is_setting_text(name) || (*name && !fdname_is_valid(name)))
        return setting.refuse("Invalid file descriptor name");
    if (setting.applies()) {
        TRY(free_and_strdup(&c->stdio_fdname[stream], null_if_empty(name)));
        store_kind(c, stream, EXEC_INPUT_NAMED_FD, EXEC_OUTPUT_NAMED_FD);
        const OwnedString value = TRY_NEW(strjoin("fd:", exec_context_fdname(c, stream)));
        setting.write_line(key, value.get(), UNIT_ESCAPE_SPECIFIERS);
    }
    return 1;
}

static int set_stream_file(const TransientSetting &setting, ExecContext *c, int stream, const char *key,
                           ExecOutput kind, const char *prefix) {
    const char *path;
    TRY(cv_bus_message_read(setting.message, "s", &path));
    if (!path_is_absolute(path))
        return setting.refuse("Path %s is not absolute", path);
    if (!path_is_normalized(path) || !is_setting_text(path))
        return setting.refuse("Path %s is not normalized", path);
    if (setting.applies()) {
        TRY(free_and_strdup(&c->stdio_file[stream], path));
        store_kind(c, stream, EXEC_INPUT_FILE, kind);
        setting.write_line(key, TRY_NEW(strjoin(prefix, path)).get(), UNIT_ESCAPE_SPECIFIERS);
    }
    return 1;
}

static int set_stream(const TransientSetting &setting, ExecContext *c) {
    static constexpr const char *streams[] = {"StandardInput", "StandardOutput", "StandardError"};
    static constexpr struct {
        const char *name;
        ExecOutput kind;
        const char *prefix;
    } files[] = {
        {"File", EXEC_OUTPUT_FILE, "file:"},
        {"FileToAppend", EXEC_OUTPUT_FILE_APPEND, "append:"},
        {"FileToTruncate", EXEC_OUTPUT_FILE_TRUNCATE, "truncate:"},
    };
    for (int stream = 0; stream < 3; stream++) {
        const char *const key = streams[stream], *const rest = startswith(setting.name, key);
        if (!rest)
            continue;
        if (streq(rest, "FileDescriptorName"))
            return set_stream_name(setting, c, stream, key);
        for (const auto &file : files)
            if (streq(rest, file.name) && (stream > 0 || file.kind == EXEC_OUTPUT_FILE))
                return set_stream_file(setting, c, stream, key, file.kind, file.prefix);
    }
    return 0;
}

static int set_input_data(const TransientSetting &setting, ExecContext *c) {
    constexpr size_t most = 64 * 1024 * 1024;
    constexpr size_t piece = 384 * 1024;             // becomes a line that the reader of the file still takes
    constexpr const char *key = "StandardInputData"; // text arrives as bytes, too
    if (!setting.is(key) && !setting.is("StandardInputText"))
        return 0;
    const void *data;
    size_t size;
    TRY(cv_bus_message_read_array(setting.message, 'y', &data, &size));
    if (size > most || c->stdin_data_size > most - size)
        return -E2BIG;
    if (!setting.applies())
        return 1;
    if (size == 0) {
        free(c->stdin_data);
        c->stdin_data = nullptr;
        c->stdin_data_size = 0;
        setting.write_line(key, "");
        return 1;
    }
    c->stdin_data = TRY_NEW(realloc(c->stdin_data, c->stdin_data_size + size));
    memcpy(static_cast<char *>(c->stdin_data) + c->stdin_data_size, data, size);
    c->stdin_data_size += size;
    for (size_t done = 0; done < size; done += piece) {
        OwnedString text;
        TRY(base64mem(static_cast<const char *>(data) + done, std::min(piece, size - done), Out(text)) < 0
                ? -ENOMEM
                : 0);
        setting.write_line(key, text.get());
    }
    return 1;
}

// ---- Credentials ----

static int write_secret(const TransientSetting &setting, const char *id, const char *data, size_t size,
                        bool encrypted) {
    const bool ends_with_blank = !encrypted && size > 0 && data[size - 1] == ' '; // that isn't read
    OwnedSecret text;
    if (!encrypted)
        text = OwnedSecret(TRY_NEW(cescape_length(data, size - ends_with_blank)));
    else if (base64mem(data, size, Out(text)) < 0)
        return -ENOMEM;
    const OwnedString plain_name(TRY_NEW(protect_characters(id, ""))),
        name = TRY_NEW(escape_specifiers(plain_name.get()));
    const OwnedSecret value(strjoin(name.get(), ":", text.get(), ends_with_blank ? "\\x20" : "").release());
    setting.write(TRY_NEW(value.get()));
    return 0;
}

static int set_secrets(const TransientSetting &setting, ExecContext *c) {
    const bool encrypted = setting.is("SetCredentialEncrypted");
    if (!encrypted && !setting.is("SetCredential"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(say)"));
    bool any = false;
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
        if (!setting.applies())
            continue;
        OwnedSecret copy(TRY_NEW(allocate<char>(size + 1)));
        memcpy_safe(copy.get(), data, size);
        copy[size] = 0;
        TRY(hashmap_put_secret(&c->set_credentials, id, static_cast<OwnedSecret &&>(copy), size, encrypted));
        TRY(write_secret(setting, id, static_cast<const char *>(data), size, encrypted));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    if (!any && setting.applies()) {
        c->set_credentials = hashmap_free(c->set_credentials);
        setting.write("");
    }
    return 1;
}

static int set_credential_sources(const TransientSetting &setting, ExecContext *c) {
    const bool encrypted = setting.is("LoadCredentialEncrypted");
    if (!encrypted && !setting.is("LoadCredential"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(ss)"));
    bool any = false;
    const char *id, *source;
    while (TRY(cv_bus_message_read(setting.message, "(ss)", &id, &source)) > 0) {
        any = true;
        if (!credential_name_valid(id) || !is_setting_text(id))
            return setting.refuse("Credential ID is invalid: %s", id);
        if (!is_setting_text(source) ||
            !(path_is_absolute(source) ? path_is_normalized(source) : credential_name_valid(source)))
            return setting.refuse("Credential source is invalid: %s", source);
        if (setting.applies()) {
            TRY(hashmap_put_credential(&c->load_credentials, id, source, encrypted));
            const OwnedString name(TRY_NEW(protect_characters(id, "")));
            setting.write(TRY_NEW(strjoin(name.get(), ":", source)).get(), UNIT_ESCAPE_SPECIFIERS);
        }
    }
    TRY(cv_bus_message_exit_container(setting.message));
    if (!any && setting.applies()) {
        c->load_credentials = hashmap_free(c->load_credentials);
        setting.write("");
    }
    return 1;
}

static int set_imported_credentials(const TransientSetting &setting, ExecContext *c) {
    if (!setting.is("ImportCredential"))
        return 0;
    OwnedStrings patterns;
    TRY(cv_bus_message_read_strv(setting.message, Out(patterns)));
    for (const char *pattern : each_string(patterns))
        if (!credential_glob_valid(pattern) || !is_setting_text(pattern))
            return setting.refuse("Credential name or glob is invalid: %s", pattern);
    if (!setting.applies())
        return 1;
    if (strv_is_empty(patterns.get())) {
        c->import_credentials = set_free(c->import_credentials);
        setting.write("");
    }
    for (const char *pattern : each_string(patterns)) {
        TRY(set_put_strdup(&c->import_credentials, pattern));
        setting.write(pattern, UNIT_ESCAPE_SPECIFIERS);
    }
    return 1;
}

int set_process_surroundings(const TransientSetting &set, ExecContext *c) {
    return set_variables(set, c) ?: set_environment_files(set, c)
        ?: set.word("StandardInput", c->std_input, exec_input_from_string)
        ?: set.word("StandardOutput", c->std_output, exec_output_from_string)
        ?: set.word("StandardError", c->std_error, exec_output_from_string) ?: set_stream(set, c)
        ?: set_input_data(set, c) ?: set.path("TTYPath", c->tty_path) ?: set.flag("TTYReset", c->tty_reset)
        ?: set.flag("TTYVHangup", c->tty_vhangup) ?: set.flag("TTYVTDisallocate", c->tty_vt_disallocate)
        ?: set.number("TTYRows", c->tty_rows) ?: set.number("TTYColumns", c->tty_cols) ?: set_secrets(set, c)
        ?: set_credential_sources(set, c) ?: set_imported_credentials(set, c);
}

// ---- Logging ----

static int set_log_namespace(const TransientSetting &setting, ExecContext *c) {
    if (!setting.is("LogNamespace"))
        return 0;
    const char *name;
    TRY(cv_bus_message_read(setting.message, "s", &name));
    if (*name && !log_namespace_name_valid(name))
        return setting.refuse("Log namespace name not valid");
    if (setting.applies()) {
        TRY(free_and_strdup(&c->log_namespace, null_if_empty(name)));
        setting.write(name);
    }
    return 1;
}

static int add_log_field(const TransientSetting &setting, ExecContext *c, const void *bytes, size_t size) {
    if (memchr(bytes, 0, size))
        return setting.refuse("Journal field contains zero byte");
    const void *const equals = memchr(bytes, '=', size);
    if (!equals)
        return setting.refuse("Journal field contains no '=' character");
    const char *const text = static_cast<const char *>(bytes);
    if (!journal_field_valid(text, size_t(static_cast<const char *>(equals) - text), false))
        return setting.refuse("Journal field invalid");
    OwnedString field(TRY_NEW(strndup(text, size)));
    if (!utf8_is_valid(field.get()))
        return setting.refuse("Journal field is not valid UTF-8");
    if (!setting.applies())
        return 0;
    char *const list[] = {field.get(), nullptr};
    const OwnedString word(TRY_NEW(unit_concat_strv(list, UNIT_ESCAPE_SPECIFIERS | UNIT_ESCAPE_C)));
    TRY_NEW(greedy_append(c->log_extra_fields, c->n_log_extra_fields, iovec{field.get(), size}));
    (void) field.release();
    setting.write(word.get());
    return 0;
}

static int set_log_fields(const TransientSetting &setting, ExecContext *c) {
    if (!setting.is("LogExtraFields"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "ay"));
    bool any = false;
    const void *field;
    size_t size;
    while (TRY(cv_bus_message_read_array(setting.message, 'y', &field, &size)) > 0) {
        any = true;
        TRY(add_log_field(setting, c, field, size));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    if (!any && setting.applies()) {
        exec_context_free_log_extra_fields(c);
        setting.write("");
    }
    return 1;
}

static int set_log_patterns(const TransientSetting &setting, ExecContext *c) {
    if (!setting.is("LogFilterPatterns"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(bs)"));
    bool any = false;
    int allow;
    const char *pattern;
    while (TRY(cv_bus_message_read(setting.message, "(bs)", &allow, &pattern)) > 0) {
        if (!*pattern)
            continue;
        any = true;
        TRY(setting.check_text(pattern));
        TRY(pattern_compile_and_log(pattern, PATTERN_CASE_AUTO, nullptr));
        if (!setting.applies())
            continue;
        TRY(set_put_strdup(allow ? &c->log_filter_allowed_patterns : &c->log_filter_denied_patterns,
                           pattern));
        const char *const kind = !allow ? "~" : *pattern == '~' ? "\\" : ""; // which isn't meant as the mark
        setting.write(TRY_NEW(strjoin(kind, pattern)).get());
    }
    TRY(cv_bus_message_exit_container(setting.message));
    if (!any && setting.applies()) {
        c->log_filter_allowed_patterns = set_free(c->log_filter_allowed_patterns);
        c->log_filter_denied_patterns = set_free(c->log_filter_denied_patterns);
        setting.write("");
    }
    return 1;
}

int set_process_logging(const TransientSetting &set, ExecContext *c) {
    return set.text("SyslogIdentifier", c->syslog_identifier)
        ?: set.flag("SyslogLevelPrefix", c->syslog_level_prefix)
        ?: set.time("LogRateLimitIntervalUSec", c->log_ratelimit_interval_usec)
        ?: set.number("LogRateLimitBurst", c->log_ratelimit_burst) ?: set_log_namespace(set, c)
        ?: set_log_fields(set, c) ?: set_log_patterns(set, c);
}
