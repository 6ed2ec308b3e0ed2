/*
 * Writes a command and all that belongs to it as lines of text, and reads them back. Tables pair
 * the name of a line with an expression that writes it and one that reads it, and write_section()
 * and read_section() apply such a table to one record. exec_serialize_invocation() puts context,
 * command, parameters, runtime and control group one after another, and
 * exec_deserialize_invocation() takes them in the same order. Some lines build on earlier ones:
 * the counts of descriptors come before the descriptors, and the dynamic user before the group
 * that may be its copy.
 */
#include "core/execution/invocation-stream.h"

#include "basic/collections/hash-containers.h"
#include "basic/io/descriptor.h"
#include "basic/process/descriptor-sweep.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/text/word-split.h"
#include "core/execution/dynamic-users.h"
#include "core/execution/shared-runtime.h"
#include "core/state/stream-lines.h"
#include "fundamental/check.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/config/open-file-entries.h"

#include <algorithm>

// ---- What the tables share ----

int write_ranges(FILE *f, const char *key, const CPUSet &set) {
    const OwnedString ranges(TRY_NEW(cpu_set_to_range_string(&set)));
    return serialize_item(f, key, ranges.get());
}

// A mask that already has memory is refused, so a repeated line can't overwrite the pointer and
// lose the first allocation.
int read_ranges(const char *value, CPUSet *set) { return set->set ? -EINVAL : parse_cpu_set(value, set); }

// Blanks and quotes are spelled as numbers, so that splitting a line into words needn't know of the pieces.
OwnedString escape_piece(const char *text, const char *separators) {
    // With ":" as separator, the text a b:c becomes a\x20b\:c. The numbers are put in after
    // shell_escape(), which would otherwise escape their backslashes again. The result is null
    // when memory runs out, so callers have to test it.
    OwnedString escaped(shell_escape(text, separators));
    static constexpr const char *spelled[][2] = {{" ", "\\x20"}, {"\"", "\\x22"}, {"'", "\\x27"}};
    for (const auto &[character, number] : spelled)
        if (escaped && strstr(escaped.get(), character))
            escaped.reset(strreplace(escaped.get(), character, number));
    return escaped;
}

// Undoes escape_piece(): EXTRACT_CUNESCAPE turns \x20 back into a blank, and
// EXTRACT_UNESCAPE_SEPARATORS takes the backslash from a separator. Separators aren't merged, so
// a::b gives a, an empty piece and b, and every piece keeps its place.
int next_piece(const char **cursor, char **ret, const char *separators) {
    return extract_first_word(cursor, ret, separators,
                              EXTRACT_CUNESCAPE | EXTRACT_UNESCAPE_SEPARATORS |
                                  EXTRACT_DONT_COALESCE_SEPARATORS);
}

// A descriptor that can't be taken leaves the field as it is.
static int read_fd(FDSet *fds, const char *value, int *fd) {
    const int taken = deserialize_fd(fds, value);
    if (taken >= 0) {
        // The field may already hold a descriptor, which would leak if it were just overwritten.
        safe_close(*fd);
        *fd = taken;
    }
    return 0;
}
// For descriptors that the command itself must not inherit. The close-on-exec flag also makes
// exec_fd close at the moment the command is executed, which is how its other end learns of it.
static int read_private_fd(FDSet *fds, const char *value, int *fd) {
    const int taken = deserialize_fd(fds, value);
    if (taken < 0)
        return 0;
    safe_close(*fd);
    *fd = taken;
    // A descriptor that can't be taken is passed over above, but one that can't be marked fails
    // the line.
    return fd_cloexec(taken, true);
}

// A pair goes whole or not at all: for {5, -EBADF} no line is written, and the reader keeps what
// it has.
static int write_pair(FILE *f, FDSet *fds, const char *key, const int pair[2]) {
    return pair[0] >= 0 && pair[1] >= 0 ? serialize_fd_many(f, fds, key, pair, 2) : 0;
}
static int read_pair(FDSet *fds, const char *value, int pair[2]) {
    OwnedFdPair taken;
    // The swap leaves the old pair in taken, which closes it on return. If the descriptors can't
    // be taken, the field stays as it was.
    if (deserialize_fd_many(fds, value, 2, taken.fds) >= 0)
        std::swap_ranges(pair, pair + 2, taken.fds);
    return 0;
}

// ---- The command ----

static int write_command_flags(FILE *f, const char *key, ExecCommandFlags flags) {
    return write_number(f, key, static_cast<int>(flags));
}
static int read_command_flags(const char *value, ExecCommandFlags *ret) {
    int flags;
    // Text that isn't a number returns here, before *ret is touched.
    TRY(safe_atoi(value, &flags));
    *ret = static_cast<ExecCommandFlags>(flags);
    return 0;
}

using StreamRecord = ExecCommand;
// Comes before the name of each line in the table, so "path" is written as exec-command-path=.
#define KEY "exec-command-"
// The status and the list links aren't sent, as they concern only the side that keeps the command.
// A new field that the executor needs must get a line here, or it silently keeps its default
// there.
static constexpr StreamLine<ExecCommand> command_lines[] = {
    TEXT("path", path),
    TEXTS("argv", argv),
    LINE("flags", write_command_flags(f, key, r.flags), read_command_flags(value, &r.flags)),
};
#undef KEY

// ---- What this start of the command adds ----

namespace parameters {

size_t n_fds(const ExecParameters &p) { return p.n_socket_fds + p.n_storage_fds; }

// No process can have more descriptors than that.
size_t most_fds() {
    // If the limit can't be read or is absurdly low, 524288 is taken instead. The result bounds
    // what read_fds() allocates on the word of the stream.
    const int limit = read_nr_open();
    return limit < 3 ? 512 * 1024 : static_cast<size_t>(limit);
}

int read_count(const ExecParameters &p, const char *value, size_t *ret) {
    size_t n;
    TRY(read_number(value, &n));
    // A count that changed after the array was made would no longer match its length, so counts
    // are accepted only before the descriptors.
    if (p.fds || n > most_fds())
        return -EINVAL;
    *ret = n;
    return 0;
}

int read_fds(ExecParameters &p, const char *value, FDSet *fds) {
    const size_t n = n_fds(p);
    if (n == 0) {
        log_warning("Got exec-parameters-fds= without prior exec-parameters-n-socket-fds= or "
                    "exec-parameters-n-storage-fds=");
        return -EINVAL;
    }
    // Each count has passed read_count() by itself, but their sum may still be too large: with a
    // limit of 1000, 600 and 600 pass one by one and fail here. A second line is refused as well,
    // since the first array would be lost.
    if (n > most_fds() || p.fds)
        return -EINVAL;
    p.fds = TRY_NEW(allocate<int>(n));
    // The result of taking the descriptors is ignored, so the entries are set first: one that gets
    // no descriptor then holds -EBADF and not whatever was in memory.
    std::fill_n(p.fds, n, -EBADF);
    (void) deserialize_fd_many(fds, value, n, p.fds);
    return 0;
}

// Zero isn't written, and the reader then keeps the value its record started with.
// write_controllers() does the same.
int write_flags(const ExecParameters &p, const char *key, FILE *f) {
    return p.flags ? write_number(f, key, static_cast<unsigned>(p.flags)) : 0;
}
int read_flags(ExecParameters &p, const char *value) {
    unsigned flags;
    TRY(safe_atou(value, &flags));
    p.flags = static_cast<ExecFlags>(flags);
    return 0;
}
int write_controllers(const ExecParameters &p, const char *key, FILE *f) {
    return p.cgroup_supported ? write_number(f, key, static_cast<unsigned>(p.cgroup_supported)) : 0;
}
int read_controllers(ExecParameters &p, const char *value) {
    unsigned mask;
    TRY(safe_atou(value, &mask));
    p.cgroup_supported = static_cast<CGroupMask>(mask);
    return 0;
}

// The key is only the start of a name here, and each type completes it. All types get a line, with
// empty text where there is no prefix.
int write_prefixes(const ExecParameters &p, const char *family, FILE *f) {
    for (int type = 0; type < _EXEC_DIRECTORY_TYPE_MAX; type++) {
        const OwnedString key =
            TRY_NEW(strjoin(family, exec_resource_type_to_string(static_cast<ExecDirectoryType>(type))));
        TRY(serialize_item(f, key.get(), p.prefix ? or_empty(p.prefix[type]) : ""));
    }
    return 0;
}
// The table knows only the common start of the key, so the value still begins with the type, as in
// TYPE=PATH. An unknown type is an error.
int read_prefix(ExecParameters &p, const char *value) {
    OwnedString name;
    if (TRY(extract_first_word(&value, Out(name), "=", EXTRACT_RETAIN_ESCAPE)) == 0)
        return -EINVAL;
    const ExecDirectoryType type = exec_resource_type_from_string(name.get());
    TRY(type);
    // Made by the first of these lines. There are five types and six entries, so the last stays
    // null.
    if (!p.prefix)
        p.prefix = TRY_NEW(allocate_zeroed<char *>(_EXEC_DIRECTORY_TYPE_MAX + 1));
    // Empty text becomes null again, which undoes what write_prefixes() did with a missing prefix.
    return free_and_strdup(&p.prefix[type], is_empty(value) ? nullptr : value);
}

int write_idle_pipe(const ExecParameters &p, const char *key, FILE *f, FDSet *fds) {
    // The pipe is of use only with all its ends, so a single closed one among the four keeps the
    // whole line out.
    const bool is_open =
        p.idle_pipe && std::all_of(p.idle_pipe, p.idle_pipe + 4, [](int fd) { return fd >= 0; });
    return is_open ? serialize_fd_many(f, fds, key, p.idle_pipe, 4) : 0;
}
int read_idle_pipe(ExecParameters &p, const char *value, FDSet *fds) {
    // A second line would replace the array and leak the first one with its descriptors.
    if (p.idle_pipe)
        return -EINVAL;
    p.idle_pipe = TRY_NEW(allocate<int>(4));
    std::fill_n(p.idle_pipe, 4, -EBADF);
    (void) deserialize_fd_many(fds, value, 4, p.idle_pipe);
    return 0;
}

// Writes one line for each file under the same key. read_open_file() appends each at the end,
// which keeps their order.
int write_open_files(const ExecParameters &p, const char *key, FILE *f) {
    for (const OpenFile *file : each_in_list<&OpenFile::links>(p.open_files)) {
        OwnedString text;
        TRY(open_file_to_string(file, Out(text)));
        TRY(serialize_item(f, key, text.get()));
    }
    return 0;
}
int read_open_file(ExecParameters &p, const char *value) {
    OwnedOpenFile file;
    TRY(open_file_parse(value, Out(file)));
    // The list takes over the file only once it has been parsed; until then an early return frees
    // it.
    list_append<&OpenFile::links>(p.open_files, file.release());
    return 0;
}

int write_invocation_id(const ExecParameters &p, const char *key, FILE *f) {
    char text[CV_ID128_STRING_MAX];
    return serialize_item(f, key, cv_id128_to_string(p.invocation_id, text));
}
int read_invocation_id(ExecParameters &p, const char *value) {
    // The field has 33 bytes, so text of 33 characters or more is refused before it is parsed.
    if (strlen(value) >= sizeof p.invocation_id_string)
        return -EINVAL;
    TRY(cv_id128_from_string(value, &p.invocation_id));
    // Written anew from the parsed number rather than copied, so text and number can't differ.
    cv_id128_to_string(p.invocation_id, p.invocation_id_string);
    return 0;
}

using StreamRecord = ExecParameters;
#define KEY "exec-parameters-"
// For descriptors that need no close-on-exec mark from the reader; the others use
// read_private_fd().
#define FD(key_end, field) LINE(key_end, serialize_fd(f, fds, key, r.field), read_fd(fds, value, &r.field))
// The two counts must stay above "fds", because read_fds() sizes its array by them and
// read_count() refuses them afterwards.
constexpr StreamLine<ExecParameters> lines[] = {
    NAME("runtime-scope", runtime_scope, runtime_scope),
    TEXTS("environment", environment),
    LINE("n-socket-fds", r.fds &&r.n_socket_fds > 0 ? write_number(f, key, r.n_socket_fds) : 0,
         read_count(r, value, &r.n_socket_fds)),
    LINE("n-storage-fds", r.fds &&r.n_storage_fds > 0 ? write_number(f, key, r.n_storage_fds) : 0,
         read_count(r, value, &r.n_storage_fds)),
    LINE("fds", r.fds ? serialize_fd_many(f, fds, key, r.fds, n_fds(r)) : 0, read_fds(r, value, fds)),
    TEXTS("fd-names", fd_names),
    LINE("flags", write_flags(r, key, f), read_flags(r, value)),
    FLAG("selinux-context-net", selinux_context_net),
    LINE("cgroup-supported", write_controllers(r, key, f), read_controllers(r, value)),
    TEXT("cgroup-path", cgroup_path),
    NUMBER("cgroup-id", cgroup_id),
    LINE("prefix-directories-", write_prefixes(r, key, f), read_prefix(r, value)),
    TEXT("received-credentials-directory", received_credentials_directory),
    TEXT("received-encrypted-credentials-directory", received_encrypted_credentials_directory),
    TEXT("confirm-spawn", confirm_spawn),
    FLAG("shall-confirm-spawn", shall_confirm_spawn),
    LINE("watchdog-usec", r.watchdog_usec > 0 ? serialize_usec(f, key, r.watchdog_usec) : 0,
         deserialize_usec(value, &r.watchdog_usec)),
    LINE("idle-pipe", write_idle_pipe(r, key, f, fds), read_idle_pipe(r, value, fds)),
    FD("stdin-fd", stdin_fd),
    FD("stdout-fd", stdout_fd),
    FD("stderr-fd", stderr_fd),
    LINE("exec-fd", serialize_fd(f, fds, key, r.exec_fd), read_private_fd(fds, value, &r.exec_fd)),
    LINE("bpf-outer-map-fd", serialize_fd(f, fds, key, r.bpf_outer_map_fd),
         read_private_fd(fds, value, &r.bpf_outer_map_fd)),
    TEXT("notify-socket", notify_socket),
    LINE("open-file", write_open_files(r, key, f), read_open_file(r, value)),
    TEXT("fallback-smack-process-label", fallback_smack_process_label),
    FD("user-lookup-fd", user_lookup_fd),
    TEXTS("files-env", files_env),
    TEXT("unit-id", unit_id),
    LINE("invocation-id-string", write_invocation_id(r, key, f), read_invocation_id(r, value)),
};
#undef FD
#undef KEY

int write(const ExecParameters &p, const ExecContext *context, FILE *f, FDSet *fds) {
    // The map serves the unit's restriction of file systems alone.
    ExecParameters sent = p;
    // Changes a copy of the record, so the caller's descriptor stays open and in place. An allow
    // list needs the map even when it is empty, as it then permits nothing; an empty deny list
    // restricts nothing.
    if (!context ||
        !(context->restrict_filesystems_allow_list || !set_isempty(context->restrict_filesystems)))
        sent.bpf_outer_map_fd = -EBADF;
    return write_section(lines, sent, f, fds);
}

int read(ExecParameters &p, FILE *f, FDSet *fds) {
    TRY(read_section(lines, p, f, fds));
    // Catches a stream that announced descriptors but had no line for them. Later code would
    // otherwise trust the count and read through a null pointer.
    return n_fds(p) > 0 && !p.fds ? -EINVAL : 0;
}

} // namespace parameters

// ---- What the unit's processes share ----

namespace shared_state {

int write_user(DynamicUser *user, const char *key, FILE *f, FDSet *fds) {
    return user ? dynamic_user_serialize_one(user, key, f, fds) : 0;
}
// The group is the user's own object here, so it takes another reference instead of being read a
// second time. That works only after the user's line, and without a user the line is an error.
int read_group_copy(DynamicCreds *creds, const char *value) {
    if (TRY(parse_boolean(value)) == 0)
        return 0;
    if (!creds->user)
        return -EINVAL;
    creds->group = dynamic_user_ref(creds->user);
    return 0;
}
// Returns 0 in any case, so a user that can't be restored doesn't end the reading of the section.
int read_user(DynamicUser **user, const char *value, FDSet *fds) {
    dynamic_user_deserialize_one(nullptr, value, fds, user);
    return 0;
}
// Compares addresses, not names: it holds only where both fields share one object. Such a user is
// written once, with a mark for the group, so that the reader shares it again.
bool is_one_user(const DynamicCreds *creds) { return creds && creds->group && creds->group == creds->user; }

using StreamRecord = ExecRuntime;
#define KEY "exec-runtime-"
// Writing copes with a missing shared part, but reading stores into it unasked, so the reader must
// have one ready.
#define SHARED_TEXT(key_end, field)                                                                          \
    LINE(key_end, r.shared ? serialize_item(f, key, r.shared->field) : 0,                                    \
         free_and_strdup(&r.shared->field, value))
#define SHARED_PAIR(key_end, field)                                                                          \
    LINE(key_end, r.shared ? write_pair(f, fds, key, r.shared->field) : 0,                                   \
         read_pair(fds, value, r.shared->field))
constexpr StreamLine<ExecRuntime> lines[] = {
    SHARED_TEXT("id", id),
    SHARED_TEXT("tmp-dir", tmp_dir),
    SHARED_TEXT("var-tmp-dir", var_tmp_dir),
    SHARED_PAIR("netns-storage-socket", netns_storage_socket),
    SHARED_PAIR("ipcns-storage-socket", ipcns_storage_socket),
    LINE("dynamic-creds-user", r.dynamic_creds ? write_user(r.dynamic_creds->user, key, f, fds) : 0,
         read_user(&r.dynamic_creds->user, value, fds)),
    LINE("dynamic-creds-group-copy", serialize_bool_elide(f, key, is_one_user(r.dynamic_creds)),
         read_group_copy(r.dynamic_creds, value)),
    LINE("dynamic-creds-group",
         r.dynamic_creds && !is_one_user(r.dynamic_creds) ? write_user(r.dynamic_creds->group, key, f, fds)
                                                          : 0,
         read_user(&r.dynamic_creds->group, value, fds)),
    TEXT("ephemeral-copy", ephemeral_copy),
    LINE("ephemeral-storage-socket", write_pair(f, fds, key, r.ephemeral_storage_socket),
         read_pair(fds, value, r.ephemeral_storage_socket)),
};
#undef KEY

} // namespace shared_state

// ---- The whole stream ----

#define TRY_SECTION(result, message)                                                                         \
    do {                                                                                                     \
        const int section_result = (result);                                                                 \
        if (section_result < 0)                                                                              \
            return log_debug_errno(section_result, message);                                                 \
    } while (false)

// Stops at the first section that fails and returns its error. What was written before remains in
// f, so the stream is of no use then.
int exec_serialize_invocation(FILE *f, FDSet *fds, const ExecContext *context, const ExecCommand *command,
                              const ExecParameters *params, const ExecRuntime *runtime,
                              const CGroupContext *cgroup_context) {
    check(f);
    check(fds);
    check(command);
    // Stands in when there is no runtime. Its descriptors are negative because write_pair() would
    // take zeros for open ones.
    static constexpr ExecRuntime nothing_shared = {nullptr, nullptr, nullptr, {-EBADF, -EBADF}};
    TRY_SECTION(exec_context_serialize(context, f), "Failed to serialize context: %m");
    TRY_SECTION(write_section(command_lines, *command, f, fds), "Failed to serialize command: %m");
    // Without parameters their section is left out entirely, whereas a missing runtime still gets
    // one.
    if (params)
        TRY_SECTION(parameters::write(*params, context, f, fds), "Failed to serialize parameters: %m");
    TRY_SECTION(write_section(shared_state::lines, runtime ? *runtime : nothing_shared, f, fds),
                "Failed to serialize runtime: %m");
    TRY_SECTION(exec_cgroup_context_serialize(cgroup_context, f), "Failed to serialize cgroup context: %m");
    return 0;
}

// Fills records that the caller has made. After an error some of them may be filled in part, and
// they still have to be released.
int exec_deserialize_invocation(FILE *f, FDSet *fds, ExecContext *context, ExecCommand *command,
                                ExecParameters *params, ExecRuntime *runtime, CGroupContext *cgroup_context) {
    check(f);
    check(fds);
    check(command);
    check(params);
    // The lines of the runtime store through both pointers without testing them.
    check(runtime && runtime->shared && runtime->dynamic_creds);
    TRY_SECTION(exec_context_deserialize(context, f), "Failed to deserialize context: %m");
    TRY_SECTION(read_section(command_lines, *command, f, fds), "Failed to deserialize command: %m");
    TRY_SECTION(parameters::read(*params, f, fds), "Failed to deserialize parameters: %m");
    TRY_SECTION(read_section(shared_state::lines, *runtime, f, fds), "Failed to deserialize runtime: %m");
    TRY_SECTION(exec_cgroup_context_deserialize(cgroup_context, f),
                "Failed to deserialize cgroup context: %m");
    return 0;
}
