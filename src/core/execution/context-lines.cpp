// The settings of a unit's commands as lines of the stream to the executor program.
#include "basic/process/process-facts.h"
#include "basic/system/resource-limits.h"
#include "basic/text/binary-text.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "core/execution/invocation-stream.h"
#include "core/execution/sandbox-lines.h"
#include "core/execution/unit-credentials.h"
#include "core/state/stream-lines.h"
#include "fundamental/owned-bytes.h"
#include "shared/images/image-policy.h"

#include <algorithm>
#include <limits.h>

namespace {

// ---- Process attributes ----

// A value that comes with a marker of its own, which is a bit of the record.
#define MARKED_NUMBER(key_end, field)                                                                        \
    LINE(key_end, r.field##_set ? write_number(f, key, r.field) : 0, ({                                      \
             TRY(read_number(value, &r.field));                                                              \
             r.field##_set = true;                                                                           \
             0;                                                                                              \
         }))

// The filter travels in base 16 without a prefix, to match the "%lx" in the table: 0x33 goes out
// as "33", which base 10 would turn into 0x21. The marker is set only once the number has parsed,
// so a bad value never counts as a setting.
int read_coredump_filter(ExecContext &c, const char *value) {
    TRY(safe_atollu_full(value, 16, &c.coredump_filter));
    c.coredump_filter_set = true;
    return 0;
}

// Each limit gets a key of its own, the family with the resource's name on its end, so "limit-"
// gives lines such as "limit-NOFILE=...". A resource without a limit leaves no line, and its
// pointer stays as it was on the reading side.
int write_limits(const ExecContext &c, const char *family, FILE *f) {
    for (int resource = 0; resource < RLIM_NLIMITS; resource++) {
        if (!c.rlimit[resource])
            continue;
        OwnedString text;
        TRY(rlimit_format(c.rlimit[resource], Out(text)));
        const OwnedString key = TRY_NEW(strjoin(family, rlimit_to_string(resource)));
        TRY(serialize_item(f, key.get(), text.get()));
    }
    return 0;
}

// The value still begins with the end of the key, as in "NOFILE=1024", because the table knows
// just the family "limit-". The first "=" parts the name from the limit. A missing "=" or an
// unknown name gives -EINVAL.
int read_limit(ExecContext &c, const char *value) {
    const char *separator = strchr(value, '=');
    if (!separator)
        return -EINVAL;
    const OwnedString name(TRY_NEW(strndup(value, static_cast<size_t>(separator - value))));
    const int resource = rlimit_from_string(name.get());
    if (resource < 0)
        return -EINVAL;
    // Parsing goes into a local first, so a malformed limit neither changes one that was read
    // before nor leaves behind an allocation with nothing in it.
    struct rlimit limit;
    TRY(rlimit_parse(resource, separator + 1, &limit));
    // A second line for the same resource reuses the allocation and overwrites its contents, so
    // the last line wins and nothing leaks.
    if (!c.rlimit[resource])
        c.rlimit[resource] = TRY_NEW(allocate<struct rlimit>(1));
    *c.rlimit[resource] = limit;
    return 0;
}

// Policy, priority and reset-on-fork share the one marker cpu_sched_set. Their writers in the
// table stay silent without it, and each of their readers sets it, so the three lines may arrive
// in any order.
int write_policy(const ExecContext &c, const char *key, FILE *f) {
    if (!c.cpu_sched_set)
        return 0;
    OwnedString name;
    TRY(sched_policy_to_string_alloc(c.cpu_sched_policy, Out(name)));
    return serialize_item(f, key, name.get());
}
int read_policy(ExecContext &c, const char *value) {
    // The lookup reports an unknown name as a negative number, so the result is checked in a local
    // before it may replace the policy in the context.
    const int policy = sched_policy_from_string(value);
    if (policy < 0)
        return -EINVAL;
    c.cpu_sched_policy = policy;
    c.cpu_sched_set = true;
    return 0;
}
int read_priority(ExecContext &c, const char *value) {
    TRY(safe_atoi(value, &c.cpu_sched_priority));
    c.cpu_sched_set = true;
    return 0;
}
int read_reset_on_fork(ExecContext &c, const char *value) {
    // TRY hands on the parsed value as well as returning on an error, so a word that is no boolean
    // leaves both the field and the marker untouched.
    c.cpu_sched_reset_on_fork = TRY(parse_boolean(value));
    c.cpu_sched_set = true;
    return 0;
}

// The mask is octal on both sides: the table writes it with "%04o", so a mask of 18 is sent as
// "0022" and must be read back in base 8.
int read_umask(ExecContext &c, const char *value) { return parse_mode(value, &c.umask); }

// ---- Directories: MODE PATH:ONLY-CREATE:LINK... ... ----

int write_directories(const ExecContext &c, const char *family, FILE *f) {
    // Every directory type gets a line, even one without items, because its mode has to arrive
    // too. With mode 0755 and an item "foo" that has the link "bar", the line's value is "0755
    // foo:no:bar".
    for (int type = 0; type < _EXEC_DIRECTORY_TYPE_MAX; type++) {
        const ExecDirectory &directory = c.directories[type];
        OwnedString line;
        TRY(strextendf(InOut(line), "%04o", directory.mode));
        for (const ExecDirectoryItem &item : std::span(directory.items, directory.n_items)) {
            // Spaces part the items and colons part the pieces of an item, so a path that holds a
            // colon has to be escaped or the reader would take its tail for the only-create word.
            const OwnedString path = TRY_NEW(escape_piece(item.path, ":"));
            TRY_NEW(strextend(InOut(line), " ", path.get(), ":", yes_no(item.only_create)));
            for (const char *link : each_string(const_cast<strv_view>(item.symlinks))) {
                const OwnedString escaped = TRY_NEW(escape_piece(link, ":"));
                TRY_NEW(strextend(InOut(line), ":", escaped.get()));
            }
        }
        // The type is named in the key and not in the value, so the reader finds it in front of
        // the "=" of what it is given.
        const OwnedString key =
            TRY_NEW(strjoin(family, exec_resource_type_to_string(static_cast<ExecDirectoryType>(type))));
        TRY(serialize_item(f, key.get(), line.get()));
    }
    return 0;
}

// Takes one item apart at its colons, with text moving on past each piece. The path and the
// only-create word come first, and whatever follows is links.
int read_directory_item(ExecDirectory &directory, const char *text) {
    OwnedString path, only_create, link;
    TRY(next_piece(&text, Out(path), ":"));
    // An item that ends after its path adds nothing and is no error.
    if (TRY(next_piece(&text, Out(only_create), ":")) == 0)
        return 0;
    const bool is_parent = TRY(parse_boolean(only_create.get()));
    // The first add carries no link, so that an item without links exists as well. The flag is
    // then set through the index n_items - 1, which counts on the new item being the last, so
    // nothing may be added in between.
    TRY(exec_directory_add(&directory, path.get(), nullptr));
    directory.items[directory.n_items - 1].only_create = is_parent;
    // Every link is added under the same path as the item. For "foo:no:a:b" that makes three adds:
    // "foo" alone, "foo" with "a", and "foo" with "b".
    while (TRY(next_piece(&text, Out(link), ":")) > 0)
        TRY(exec_directory_add(&directory, path.get(), link.get()));
    return 0;
}

// Undoes write_directories for one type. From "NAME=0755 foo:no:bar" the first call takes NAME and
// 0755, since both "=" and the space separate there, and leaves value at "foo:no:bar" for the
// loop.
int read_directories(ExecContext &c, const char *value) {
    OwnedString name, mode, item;
    if (TRY(extract_many_words(&value, "= ", 0, Out(name), Out(mode), nullptr)) != 2)
        return -EINVAL;
    const ExecDirectoryType type = exec_resource_type_from_string(name.get());
    // An unknown type name is negative and has to be turned away here, before it is used as an
    // index into the directories.
    TRY(type);
    ExecDirectory &directory = c.directories[type];
    TRY(parse_mode(mode.get(), &directory.mode));
    // The backslashes are kept at this stage because read_directory_item still has to split at
    // colons. If they were resolved now, an escaped colon in a path could no longer be told from a
    // separator.
    while (TRY(extract_first_word(&value, Out(item), nullptr, EXTRACT_RETAIN_ESCAPE)) > 0)
        TRY(read_directory_item(directory, item.get()));
    return 0;
}

// ---- Standard streams ----

// A line holds only so much: what is left goes into further ones.
constexpr size_t BYTES_IN_LINE = (LONG_LINE_MAX - 1024) / 4 * 3;

// The first chunk goes out under key and the later ones under more_key, which tells the reader to
// append. BYTES_IN_LINE is a multiple of three, so chunks before the last become base64 without
// padding, and 1024 characters of the longest line stay free for the key. Without data no line is
// written.
int write_stdin_data(const ExecContext &c, const char *key, const char *more_key, FILE *f) {
    const auto *const data = static_cast<const char *>(c.stdin_data);
    for (size_t done = 0; done < c.stdin_data_size; done += BYTES_IN_LINE)
        TRY(serialize_item_base64mem(f, done == 0 ? key : more_key, data + done,
                                     std::min(c.stdin_data_size - done, BYTES_IN_LINE)));
    return 0;
}
int read_stdin_data(ExecContext &c, const char *value) {
    // Just one line may start the data. A second one under this key is refused, as it would
    // overwrite the pointer to the first buffer; further chunks have to come under
    // "stdin-data-more".
    return c.stdin_data ? -EINVAL : unbase64mem(value, &c.stdin_data, &c.stdin_data_size);
}
// Serves the continuation lines of both the standard input data and the credentials. The chunk is
// decoded into a buffer of its own and then appended, so a chunk that fails to decode leaves what
// was gathered so far unchanged.
int append_base64(const char *value, void **data, size_t *size) {
    SecretBytes more;
    TRY(unbase64mem_full(value, SIZE_MAX, true, Out(more.data), &more.size));
    return greedy_realloc_append(data, size, more.data.get(), more.size, 1) ? 0 : -ENOMEM;
}

// The text is sent only if the stream is of the wanted kind, so a name or path left over from
// another kind stays behind. The reader doesn't check the kind, which has a line of its own, and a
// repeated line replaces the text.
#define STREAM_TEXT(key_end, kind, wanted, field)                                                            \
    LINE(key_end, r.kind == wanted ? serialize_item(f, key, r.field) : 0, free_and_strdup(&r.field, value))
// The three file kinds share the field stdio_file[stream] and differ only in their key. A stream
// has one kind, so at most one of these four lines is written for it: an appending output yields
// just the "-file-append" line.
#define OUTPUT_TEXTS(name, kind, stream)                                                                     \
    STREAM_TEXT(name "-fd-name", kind, EXEC_OUTPUT_NAMED_FD, stdio_fdname[stream]),                          \
        STREAM_TEXT(name "-file", kind, EXEC_OUTPUT_FILE, stdio_file[stream]),                               \
        STREAM_TEXT(name "-file-append", kind, EXEC_OUTPUT_FILE_APPEND, stdio_file[stream]),                 \
        STREAM_TEXT(name "-file-truncate", kind, EXEC_OUTPUT_FILE_TRUNCATE, stdio_file[stream])

// ---- Logging ----

int write_extra_fields(const ExecContext &c, const char *key, FILE *f) {
    for (const iovec &field : std::span(c.log_extra_fields, c.n_log_extra_fields)) {
        // An iovec has a length and no terminator, so the field is copied into a proper string
        // before strpbrk and serialize_item may walk it.
        const OwnedString text(TRY_NEW(strndup(static_cast<const char *>(field.iov_base), field.iov_len)));
        if (strpbrk(text.get(), NEWLINE)) // what is sent is a line
            log_warning("Leaving a field with a line break out of the messages about the command's start.");
        else
            TRY(serialize_item(f, key, text.get()));
    }
    return 0;
}
int read_extra_field(ExecContext &c, const char *value) {
    OwnedString copy(TRY_NEW(strdup(value)));
    // The array owns the string only after the append has worked. The release therefore comes
    // last: if the append fails, copy still frees the string. The stored length leaves out the
    // terminating zero, as the writer expects.
    TRY_NEW(greedy_append(c.log_extra_fields, c.n_log_extra_fields, iovec{copy.get(), strlen(value)}));
    (void) copy.release();
    return 0;
}

// ---- Credentials: NAME ENCRYPTED DATA-OR-PATH ----

int write_set_credential(const ExecSetCredential &credential, const char *key, const char *more_key,
                         FILE *f) {
    const auto *const data = static_cast<const char *>(credential.data);
    const OwnedString id = TRY_NEW(escape_piece(credential.id, ""));
    size_t done = 0;
    // The body runs at least once, so a credential without a byte still sends its id and its
    // encrypted mark. One that is a byte longer than BYTES_IN_LINE gives two lines, the second
    // with that single byte.
    do {
        const size_t size = std::min(credential.size - done, BYTES_IN_LINE);
        OwnedSecret text;
        if (base64mem(data + done, size, Out(text)) < 0)
            return -ENOMEM;
        // The id and the mark are repeated on each line, since a continuation has to name the
        // credential it belongs to. Both the encoded text and the joined line hold the
        // credential's contents, so both are kept as OwnedSecret.
        const OwnedSecret line(
            TRY_NEW(strjoin(id.get(), " ", yes_no(credential.encrypted), " ", or_empty(text.get())))
                .release());
        TRY(serialize_item(f, done == 0 ? key : more_key, line.get()));
        done += size;
    } while (done < credential.size);
    return 0;
}
int write_set_credentials(const ExecContext &c, const char *key, const char *more_key, FILE *f) {
    // The order of the credentials doesn't matter, because readers find them by id. What matters
    // is that the chunks of one credential follow each other in order, which a single call per
    // credential ensures.
    for (const ExecSetCredential *credential : values<ExecSetCredential>(c.set_credentials))
        TRY(write_set_credential(*credential, key, more_key, f));
    return 0;
}

// Data without a byte leaves no word.
int read_credential_words(const char *value, int n_least, char **id, bool *encrypted, char **last) {
    // Common to the three credential readers. n_least is 2 where the last word may be missing and
    // 3 where it is required. The id is returned unescaped, while last is handed back as it stood
    // in the line, so a caller that expects escapes there has to resolve them.
    OwnedString escaped_id, encrypted_word;
    const int n = TRY(extract_many_words(&value, nullptr, EXTRACT_RETAIN_ESCAPE, Out(escaped_id),
                                         Out(encrypted_word), last, nullptr));
    // Too few words are refused, and so is anything left after the third, so a space that was not
    // escaped cannot silently cut a path short.
    if (n < n_least || !is_empty(value))
        return -EINVAL;
    // With no separators given, next_piece takes the whole word as one piece and only resolves its
    // escapes, the reverse of escape_piece with an empty set.
    const char *cursor = escaped_id.get();
    TRY(next_piece(&cursor, id, ""));
    *encrypted = TRY(parse_boolean(encrypted_word.get()));
    return 0;
}

// Starts a credential from its first line; later chunks reach it through append_to_credential. Two
// words are enough, and missing data is decoded as an empty string, which gives a credential of
// size zero.
int read_set_credential(ExecContext &c, const char *value) {
    OwnedSetCredential credential(TRY_NEW(allocate_zeroed<ExecSetCredential>()));
    OwnedSecret data;
    TRY(read_credential_words(value, 2, &credential->id, &credential->encrypted, Out(data)));
    TRY(unbase64mem_full(or_empty(data.get()), SIZE_MAX, true, &credential->data, &credential->size));
    // The map takes over the credential only if the put succeeds. Until the release below, any
    // early return frees it together with its id and data.
    TRY(hashmap_ensure_put(&c.set_credentials, &exec_set_credential_hash_ops, credential->id,
                           credential.get()));
    (void) credential.release();
    return 0;
}

// The credential must already be in the map, so its "set-credentials" line has to come first; an
// unknown id gives -EINVAL. The data word is required, because the writer starts another line only
// while bytes are left. The encrypted word is checked for form but not stored again.
int append_to_credential(ExecContext &c, const char *value) {
    OwnedString id;
    OwnedSecret data;
    bool encrypted;
    TRY(read_credential_words(value, 3, Out(id), &encrypted, Out(data)));
    auto *const credential = static_cast<ExecSetCredential *>(hashmap_get(c.set_credentials, id.get()));
    return credential ? append_base64(data.get(), &credential->data, &credential->size) : -EINVAL;
}

int write_load_credentials(const ExecContext &c, const char *key, FILE *f) {
    for (const ExecLoadCredential *credential : values<ExecLoadCredential>(c.load_credentials)) {
        // Spaces separate the three words of the line, so the id and the path are escaped: a path
        // with a space in it would otherwise be read as two words and the line refused.
        const OwnedString id = TRY_NEW(escape_piece(credential->id, "")),
                          path = TRY_NEW(escape_piece(credential->path, ""));
        TRY(serialize_item_format(f, key, "%s %s %s", id.get(), yes_no(credential->encrypted), path.get()));
    }
    return 0;
}

int read_load_credential(ExecContext &c, const char *value) {
    OwnedLoadCredential credential(TRY_NEW(allocate_zeroed<ExecLoadCredential>()));
    OwnedString path;
    TRY(read_credential_words(value, 3, &credential->id, &credential->encrypted, Out(path)));
    // The path comes out of read_credential_words with its escapes still in place and is resolved
    // here. An empty path is an error, unlike the empty data of a set credential.
    const char *cursor = path.get();
    if (TRY(next_piece(&cursor, &credential->path, "")) == 0)
        return -EINVAL;
    TRY(hashmap_ensure_put(&c.load_credentials, &exec_load_credential_hash_ops, credential->id,
                           credential.get()));
    (void) credential.release();
    return 0;
}

// ---- The sandbox ----

template <typename Decode> int replace_bytes(Decode decode, const char *value, void **bytes, size_t *size) {
    // Decoding goes into locals, so on failure the old bytes and their size stay valid and still
    // belong together. Only after success are the old bytes freed, which makes a repeated line
    // replace the value and not extend it.
    void *decoded;
    size_t decoded_size;
    TRY(decode(value, &decoded, &decoded_size));
    free(*bytes);
    *bytes = decoded;
    *size = decoded_size;
    return 0;
}

// PERSONALITY_INVALID stands for no setting and has no name to send, so no line is written. The
// reader gets the same value for a name it doesn't know and refuses it, so it can't slip in as a
// setting.
int write_personality(const ExecContext &c, const char *key, FILE *f) {
    return c.personality == PERSONALITY_INVALID
               ? 0
               : serialize_item(f, key, personality_to_string(c.personality));
}
int read_personality(ExecContext &c, const char *value) {
    const unsigned long personality = personality_from_string(value);
    if (personality == PERSONALITY_INVALID)
        return -EINVAL;
    c.personality = personality;
    return 0;
}

// This boolean has three states: yes, no and not set. The table therefore sends an explicit "no"
// as well, and the marker set here keeps it apart from a setting that was never made.
int read_mount_apivfs(ExecContext &c, const char *value) {
    c.mount_apivfs = TRY(parse_boolean(value));
    c.mount_apivfs_set = true;
    return 0;
}

// The name of the ignore bit is pasted together from the field's, so selinux_context goes with
// selinux_context_ignore. A new label needs a field pair named in this way.
#define LABEL(key_end, field)                                                                                \
    LINE(key_end, write_label(r.field, r.field##_ignore, key, f),                                            \
         read_label(value, &r.field, &r.field##_ignore))
// A policy that is already there is refused, since parsing a second one into the same pointer
// would lose the first.
#define IMAGE_POLICY(key_end, field)                                                                         \
    LINE(key_end, serialize_image_policy(f, key, r.field),                                                   \
         r.field ? -EINVAL : image_policy_from_string(value, &r.field))

using StreamRecord = ExecContext;
// An entry passes its writer one key. A writer that also needs the key of continuation lines gets
// it spelled out with this prefix, as in KEY "stdin-data-more", and that text has to match the
// entry which reads it.
#define KEY "exec-context-"
// Each entry pairs the writer of a setting with its reader, so both directions change together.
// Entries with 0 as their writer only read: their lines come from the writer of a related entry,
// as "bind-read-only-path" does from "bind-path". A key that ends in "-" is a family whose members
// finish the name. A value that is left out, such as a bounding set of UINT64_MAX, leaves the
// receiver's field as it was, so the receiver has to start from the same default.
constexpr StreamLine<ExecContext> lines[] = {
    TEXTS("environment", environment),
    TEXTS("environment-files", environment_files),
    TEXTS("pass-environment", pass_environment),
    TEXTS("unset-environment", unset_environment),
    TEXT("working-directory", working_directory),
    TEXT("root-directory", root_directory),
    TEXT("root-image", root_image),
    LINE("root-image-options", write_image_options(r, key, f), read_image_options(r, value)),
    TEXT("root-verity", root_verity),
    TEXT("root-hash-path", root_hash_path),
    TEXT("root-hash-sig-path", root_hash_sig_path),
    LINE("root-hash", serialize_item_hexmem(f, key, r.root_hash, r.root_hash_size),
         replace_bytes(unhexmem, value, &r.root_hash, &r.root_hash_size)),
    LINE("root-hash-sig", serialize_item_base64mem(f, key, r.root_hash_sig, r.root_hash_sig_size),
         replace_bytes(unbase64mem, value, &r.root_hash_sig, &r.root_hash_sig_size)),
    FLAG("root-ephemeral", root_ephemeral),
    LINE("umask", serialize_item_format(f, key, "%04o", r.umask), read_umask(r, value)),
    FLAG("non-blocking", non_blocking),
    NUMBER_IF("private-mounts", private_mounts, r.private_mounts >= 0),
    NUMBER_IF("memory-ksm", memory_ksm, r.memory_ksm >= 0),
    FLAG("private-tmp", private_tmp),
    FLAG("private-devices", private_devices),
    FLAG("protect-kernel-tunables", protect_kernel_tunables),
    FLAG("protect-kernel-modules", protect_kernel_modules),
    FLAG("protect-kernel-logs", protect_kernel_logs),
    FLAG("protect-clock", protect_clock),
    FLAG("protect-control-groups", protect_control_groups),
    FLAG("private-network", private_network),
    FLAG("private-users", private_users),
    FLAG("private-ipc", private_ipc),
    FLAG("remove-ipc", remove_ipc),
    NAME("protect-home", protect_home, protect_home),
    NAME("protect-system", protect_system, protect_system),
    LINE("mount-api-vfs", r.mount_apivfs_set ? serialize_item(f, key, yes_no(r.mount_apivfs)) : 0,
         read_mount_apivfs(r, value)),
    FLAG("same-pgrp", same_pgrp),
    FLAG("cpu-sched-reset-on-fork", cpu_sched_reset_on_fork),
    YES_NO("ignore-sigpipe", ignore_sigpipe),
    FLAG("memory-deny-write-execute", memory_deny_write_execute),
    FLAG("restrict-realtime", restrict_realtime),
    FLAG("restrict-suid-sgid", restrict_suid_sgid),
    NAME("keyring-mode", keyring_mode, exec_keyring_mode),
    FLAG("protect-hostname", protect_hostname),
    NAME("protect-proc", protect_proc, protect_proc),
    NAME("proc-subset", proc_subset, proc_subset),
    NAME("runtime-directory-preserve-mode", runtime_directory_preserve_mode, exec_preserve_mode),
    LINE("directories-", write_directories(r, key, f), read_directories(r, value)),
    TIME_SPAN("timeout-clean-usec", timeout_clean_usec),
    MARKED_NUMBER("nice", nice),
    FLAG("working-directory-missing-ok", working_directory_missing_ok),
    FLAG("working-directory-home", working_directory_home),
    MARKED_NUMBER("oom-score-adjust", oom_score_adjust),
    LINE("coredump-filter",
         r.coredump_filter_set ? serialize_item_format(f, key, "%lx", r.coredump_filter) : 0,
         read_coredump_filter(r, value)),
    LINE("limit-", write_limits(r, key, f), read_limit(r, value)),
    MARKED_NUMBER("ioprio", ioprio),
    LINE("cpu-scheduling-policy", write_policy(r, key, f), read_policy(r, value)),
    LINE("cpu-scheduling-priority", r.cpu_sched_set ? write_number(f, key, r.cpu_sched_priority) : 0,
         read_priority(r, value)),
    LINE("cpu-scheduling-reset-on-fork",
         serialize_bool_elide(f, key, r.cpu_sched_set &&r.cpu_sched_reset_on_fork),
         read_reset_on_fork(r, value)),
    LINE("cpu-affinity", r.cpu_affinity.set ? write_ranges(f, key, r.cpu_affinity) : 0,
         read_ranges(value, &r.cpu_affinity)),
    LINE("numa-mask", numa_policy_is_valid(&r.numa_policy) ? write_ranges(f, key, r.numa_policy.nodes) : 0,
         read_ranges(value, &r.numa_policy.nodes)),
    NUMBER_IF("numa-policy", numa_policy.type, numa_policy_is_valid(&r.numa_policy)),
    FLAG("cpu-affinity-from-numa", cpu_affinity_from_numa),
    NUMBER_IF("timer-slack-nsec", timer_slack_nsec, r.timer_slack_nsec != NSEC_INFINITY),
    NAME("std-input", std_input, exec_input),
    NAME("std-output", std_output, exec_output),
    NAME("std-error", std_error, exec_output),
    FLAG("stdio-as-fds", stdio_as_fds),
    STREAM_TEXT("std-input-fd-name", std_input, EXEC_INPUT_NAMED_FD, stdio_fdname[0]),
    STREAM_TEXT("std-input-file", std_input, EXEC_INPUT_FILE, stdio_file[0]),
    OUTPUT_TEXTS("std-output", std_output, 1),
    OUTPUT_TEXTS("std-error", std_error, 2),
    LINE("stdin-data", write_stdin_data(r, key, KEY "stdin-data-more", f), read_stdin_data(r, value)),
    LINE("stdin-data-more", 0, append_base64(value, &r.stdin_data, &r.stdin_data_size)),
    TEXT("tty-path", tty_path),
    FLAG("tty-reset", tty_reset),
    FLAG("tty-vhangup", tty_vhangup),
    FLAG("tty-vt-disallocate", tty_vt_disallocate),
    NUMBER("tty-rows", tty_rows),
    NUMBER("tty-columns", tty_cols),
    NUMBER("syslog-priority", syslog_priority),
    YES_NO("syslog-level-prefix", syslog_level_prefix),
    TEXT("syslog-identifier", syslog_identifier),
    NUMBER("log-level-max", log_level_max),
    LINE("log-ratelimit-interval-usec",
         r.log_ratelimit_interval_usec > 0 ? serialize_usec(f, key, r.log_ratelimit_interval_usec) : 0,
         deserialize_usec(value, &r.log_ratelimit_interval_usec)),
    NUMBER_IF("log-ratelimit-burst", log_ratelimit_burst, r.log_ratelimit_burst > 0),
    TEXT_SET("log-filter-allowed-patterns", log_filter_allowed_patterns),
    TEXT_SET("log-filter-denied-patterns", log_filter_denied_patterns),
    LINE("log-extra-fields", write_extra_fields(r, key, f), read_extra_field(r, value)),
    TEXT("log-namespace", log_namespace),
    NUMBER_IF("secure-bits", secure_bits, r.secure_bits != 0),
    NUMBER_IF("capability-bounding-set", capability_bounding_set, r.capability_bounding_set != UINT64_MAX),
    NUMBER_IF("capability-ambient-set", capability_ambient_set, r.capability_ambient_set != 0),
    TEXT("user", user),
    TEXT("group", group),
    FLAG("dynamic-user", dynamic_user),
    TEXTS("supplementary-groups", supplementary_groups),
    NUMBER_IF("set-login-environment", set_login_environment, r.set_login_environment >= 0),
    TEXT("pam-name", pam_name),
    TEXTS("read-write-paths", read_write_paths),
    TEXTS("read-only-paths", read_only_paths),
    TEXTS("inaccessible-paths", inaccessible_paths),
    TEXTS("exec-paths", exec_paths),
    TEXTS("no-exec-paths", no_exec_paths),
    TEXTS("exec-search-path", exec_search_path),
    NUMBER("mount-propagation-flag", mount_propagation_flag),
    LINE("bind-path", write_bind_mounts(r, key, KEY "bind-read-only-path", f),
         read_bind_mount(r, value, false)),
    LINE("bind-read-only-path", 0, read_bind_mount(r, value, true)),
    LINE("temporary-filesystems", write_temporary_filesystems(r, key, f),
         read_temporary_filesystem(r, value)),
    TEXT("utmp-id", utmp_id),
    NAME("utmp-mode", utmp_mode, exec_utmp_mode),
    FLAG("no-new-privileges", no_new_privileges),
    FLAG("selinux-context-ignore", selinux_context_ignore),
    FLAG("apparmor-profile-ignore", apparmor_profile_ignore),
    FLAG("smack-process-label-ignore", smack_process_label_ignore),
    LABEL("selinux-context", selinux_context),
    LABEL("apparmor-profile", apparmor_profile),
    LABEL("smack-process-label", smack_process_label),
    LINE("personality", write_personality(r, key, f), read_personality(r, value)),
    FLAG("lock-personality", lock_personality),
    LINE("syscall-filter", write_system_calls(r.syscall_filter, key, f),
         read_system_call(value, &r.syscall_filter)),
    LINE("syscall-archs", write_architectures(r.syscall_archs, key, f),
         read_architecture(value, &r.syscall_archs)),
    NUMBER_IF("syscall-errno", syscall_errno, r.syscall_errno > 0),
    FLAG("syscall-allow-list", syscall_allow_list),
    LINE("syscall-log", write_system_calls(r.syscall_log, key, f), read_system_call(value, &r.syscall_log)),
    FLAG("syscall-log-allow-list", syscall_log_allow_list),
    NUMBER_IF("restrict-namespaces", restrict_namespaces, r.restrict_namespaces != ULONG_MAX),
    TEXT_SET("restrict-filesystems", restrict_filesystems),
    FLAG("restrict-filesystems-allow-list", restrict_filesystems_allow_list),
    LINE("address-families", write_address_families(r.address_families, key, f),
         read_address_family(value, &r.address_families)),
    FLAG("address-families-allow-list", address_families_allow_list),
    TEXT("network-namespace-path", network_namespace_path),
    TEXT("ipc-namespace-path", ipc_namespace_path),
    LINE("mount-image", write_images(r.mount_images, r.n_mount_images, key, f),
         read_image(r, value, MOUNT_IMAGE_DISCRETE)),
    LINE("extension-image", write_images(r.extension_images, r.n_extension_images, key, f),
         read_image(r, value, MOUNT_IMAGE_EXTENSION)),
    TEXTS("extension-directories", extension_directories),
    LINE("set-credentials", write_set_credentials(r, key, KEY "set-credentials-more", f),
         read_set_credential(r, value)),
    LINE("set-credentials-more", 0, append_to_credential(r, value)),
    LINE("load-credentials", write_load_credentials(r, key, f), read_load_credential(r, value)),
    TEXT_SET("import-credentials", import_credentials),
    IMAGE_POLICY("root-image-policy", root_image_policy),
    IMAGE_POLICY("mount-image-policy", mount_image_policy),
    IMAGE_POLICY("extension-image-policy", extension_image_policy),
};
#undef KEY

} // namespace

// Without a context nothing is written, and the reader below takes nothing from the stream in that
// case. Both sides must therefore agree on whether there is a context, or the reader would be out
// of step with what follows.
int exec_context_serialize(const ExecContext *c, FILE *f) {
    return c ? write_section(lines, *c, f, nullptr) : 0;
}
// Goes through the same table as the writer. Several readers append to or refuse what is already
// set, so the context should be a freshly initialised one; on an error it may be left partly
// filled.
int exec_context_deserialize(ExecContext *c, FILE *f) { return c ? read_section(lines, *c, f, nullptr) : 0; }
