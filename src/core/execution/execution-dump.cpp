/*
 * Prints execution settings, run parameters and command results as named lines on a stdio stream,
 * each line behind the caller's prefix. exec_context_dump writes the plain settings itself and
 * hands groups of related ones to helpers, which share one Lines object that carries stream and
 * prefix. exec_command_dump_list walks a chain of commands, and exec_command_dump prints each
 * command line followed by its status one tab deeper. Many settings have a marker for "not set"
 * and get no line while they hold it, so a missing line tells something, too. The records are only
 * read, and the functions return nothing, so a failed write shows up only in the state of the
 * stream.
 */
#include "core/execution/execution-dump.h"

#include "basic/collections/key-hashing.h"
#include "basic/log/log-names.h"
#include "basic/process/io-priority.h"
#include "basic/process/namespace-names.h"
#include "basic/process/process-facts.h"
#include "basic/system/kernel-names.h"
#include "basic/system/resource-limits.h"
#include "basic/text/binary-text.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "core/execution/execution-queries.h"
#include "core/execution/system-call-actions.h"
#include "core/units/dump-lines.h"
#include "fundamental/check.h"
#include "shared/config/open-file-entries.h"
#include "shared/confinement/secure-bits.h"
#include "shared/confinement/system-call-names.h"
#include "shared/images/partition-designators.h"

#include <span>
#include <syslog.h>

namespace {

// Adds list and conversion forms to DumpLines, whose call operator writes one formatted line.
// Helpers that need a line built piece by piece take stream() and prefix() and must write the
// prefix and the newline themselves.
class Lines : public DumpLines {
public:
    using DumpLines::DumpLines;
    // A line for each text.
    void each(const char *name, char **list) const {
        // The text goes in as an argument and not as the format, because an entry such as
        // "RATE=50%" may hold percent signs.
        for (const char *text : each_string(list))
            (*this)(name, "%s", text);
    }
    // All texts in one line.
    void list(const char *name, char **list) const {
        // Without this check an empty list would leave a name with nothing behind it.
        if (strv_is_empty(list))
            return;
        // No space follows the colon because each text brings its own in front: /a and /b give
        // "ReadOnlyPaths: /a /b".
        fprintf(stream(), "%s%s:", prefix(), name);
        for (const char *text : each_string(list))
            fprintf(stream(), " %s", text);
        fputc('\n', stream());
    }
    // A name that a function makes; without one there is no line.
    template <typename Value> void made(const char *name, int (*make)(Value, char **), Value value) const {
        // Value is deduced from the function and from the argument, and both must agree exactly. A
        // new caller whose value has another integer type than the function's parameter fails to
        // compile until it converts the value. The made string is freed on return.
        OwnedString made;
        if (make(value, Out(made)) >= 0)
            text(name, made.get());
    }
    // The dash in front is the notation for a setting whose failure is ignored: "-web" is the
    // label web with may_fail set. A null value gives no line, whatever may_fail says.
    void label(const char *name, const char *value, bool may_fail) const {
        if (value)
            (*this)(name, "%s%s", may_fail ? "-" : "", value);
    }
};

// An unset path means the root of the file system, so the reader sees "/" and not an empty value.
const char *or_root(const char *path) { return is_empty(path) ? "/" : path; }

// Root hash and signature can each come as bytes or as the path of a file. Both forms are printed
// under the same name, so a reader tells them apart by the value.
void dump_root_image(const Lines &dump, const ExecContext *c) {
    dump.text("RootImage", c->root_image);
    if (c->root_image_options) {
        fprintf(dump.stream(), "%sRootImageOptions:", dump.prefix());
        // Walks the linked list, one node for each partition, and skips nodes without options. The
        // name and the newline are written for any list that exists, even if all its nodes are
        // skipped.
        for (const MountOptions *o = c->root_image_options; o; o = o->mount_options.next)
            if (!is_empty(o->options))
                fprintf(dump.stream(), " %s:%s", partition_designator_to_string(o->partition_designator),
                        o->options);
        fputc('\n', dump.stream());
    }
    // The temporary OwnedString lives until the end of the whole statement, so the hex text is
    // still there while the line is written.
    if (c->root_hash)
        dump.text("RootHash", OwnedString(hexmem(c->root_hash, c->root_hash_size)).get());
    dump.text("RootHash", c->root_hash_path);
    OwnedString signature;
    // The "base64:" in front marks the value as the signature itself and not as a path to it. If
    // encoding fails, the line is dropped and the dump goes on.
    if (c->root_hash_sig && base64mem(c->root_hash_sig, c->root_hash_sig_size, Out(signature)) >= 0)
        dump("RootHashSignature", "base64:%s", signature.get());
    dump.text("RootHashSignature", c->root_hash_sig_path);
    dump.text("RootVerity", c->root_verity);
}

// Each directory type gets its mode line even when no directory of that type is configured. The
// lines for paths and links follow only for existing items.
void dump_directories(const Lines &dump, const ExecContext *c) {
    for (int i = 0; i < _EXEC_DIRECTORY_TYPE_MAX; i++) {
        const auto type = static_cast<ExecDirectoryType>(i);
        const ExecDirectory &directory = c->directories[type];
        // Four octal digits with leading zeros, as modes are usually written: the number 493 comes
        // out as "0755".
        dump(exec_directory_type_mode_to_string(type), "%04o", directory.mode);
        for (const ExecDirectoryItem &item : std::span(directory.items, directory.n_items)) {
            dump(exec_directory_type_to_string(type), "%s", item.path);
            // A link is printed together with the directory it leads to, so item "app" with link
            // "old" gives "app:old" on a line of its own.
            for (const char *link : each_string(item.symlinks))
                dump(exec_directory_type_symlink_to_string(type), "%s:%s", item.path, link);
        }
    }
}

// A null entry means that the limit isn't configured, which differs from a configured limit of 0.
// The hard limit comes first under the plain name, and the soft one follows with "Soft" added.
void dump_limits(const ExecContext *c, FILE *f, const char *prefix) {
    for (int resource = 0; resource < RLIM_NLIMITS; resource++)
        if (const struct rlimit *limit = c->rlimit[resource]) {
            const char *name = rlimit_to_string(resource);
            // RLIM_INFINITY gets no special text. On 64-bit Linux it appears as
            // 18446744073709551615.
            fprintf(f, "%sLimit%s: %lu\n", prefix, name, limit->rlim_max);
            fprintf(f, "%sLimit%sSoft: %lu\n", prefix, name, limit->rlim_cur);
        }
}

// I/O and CPU scheduling each have a flag that says whether their fields mean anything, so the
// fields are read only behind it. A priority of 0 is a valid setting and couldn't serve as a
// marker.
void dump_scheduling(const Lines &dump, const ExecContext *c) {
    if (c->ioprio_set) {
        // Linux packs class and level into one number, with the class from bit 13 upward. 16388 is
        // 2 * 8192 + 4, so class 2 with level 4.
        dump.made("IOSchedulingClass", ioprio_class_to_string_alloc, io_priority_class(c->ioprio));
        dump("IOPriority", "%d", io_priority_level(c->ioprio));
    }
    if (c->cpu_sched_set) {
        dump.made("CPUSchedulingPolicy", sched_policy_to_string_alloc, c->cpu_sched_policy);
        dump("CPUSchedulingPriority", "%i", c->cpu_sched_priority);
        dump.flag("CPUSchedulingResetOnFork", c->cpu_sched_reset_on_fork);
    }
    if (c->cpu_affinity.set)
        dump.set("CPUAffinity", c->cpu_affinity);
    // A policy type without a name leaves out both lines, the mask included.
    if (const char *policy = mpol_to_string(numa_policy_get_type(&c->numa_policy))) {
        // The range text is made only for a mask that is set. The fallback "(null)" below is
        // spelled out because a null pointer for %s is undefined in printf.
        const OwnedString nodes(c->numa_policy.nodes.set ? cpu_set_to_range_string(&c->numa_policy.nodes)
                                                         : nullptr);
        dump("NUMAPolicy", "%s", policy);
        dump("NUMAMask", "%s", nodes ? nodes.get() : "(null)");
    }
    if (c->timer_slack_nsec != NSEC_INFINITY)
        dump.number("TimerSlackNSec", c->timer_slack_nsec);
}

// The kinds of the three streams are always shown. A descriptor name or a file path is shown only
// if the kind of its stream uses it, so leftovers from another kind don't mislead.
void dump_streams(const Lines &dump, const ExecContext *c) {
    dump("StandardInput", "%s", exec_input_to_string(c->std_input));
    dump("StandardOutput", "%s", exec_output_to_string(c->std_output));
    dump("StandardError", "%s", exec_output_to_string(c->std_error));
    if (c->std_input == EXEC_INPUT_NAMED_FD)
        dump("StandardInputFileDescriptorName", "%s", or_empty(c->stdio_fdname[0]));
    if (c->std_input == EXEC_INPUT_FILE)
        dump("StandardInputFile", "%s", or_empty(c->stdio_file[0]));

    // One row for each output kind that has a detail to show, with the setting's name for standard
    // output and for standard error.
    struct Target {
        ExecOutput kind;
        const char *of_output, *of_error;
    };
    static constexpr Target targets[] = {
        {EXEC_OUTPUT_NAMED_FD, "StandardOutputFileDescriptorName", "StandardErrorFileDescriptorName"},
        {EXEC_OUTPUT_FILE, "StandardOutputFile", "StandardErrorFile"},
        {EXEC_OUTPUT_FILE_APPEND, "StandardOutputFileToAppend", "StandardErrorFileToAppend"},
        {EXEC_OUTPUT_FILE_TRUNCATE, "StandardOutputFileToTruncate", "StandardErrorFileToTruncate"},
    };
    // The stream number serves as the descriptor number and also as the index into stdio_fdname
    // and stdio_file. If standard error appends to a file, the third row matches and stdio_file[2]
    // is printed as StandardErrorFileToAppend. Kinds outside the table, such as the journal, print
    // nothing here.
    for (int stream : {1, 2})
        for (const Target &target : targets)
            if (target.kind == (stream == 1 ? c->std_output : c->std_error))
                dump(stream == 1 ? target.of_output : target.of_error, "%s",
                     or_empty(target.kind == EXEC_OUTPUT_NAMED_FD ? c->stdio_fdname[stream]
                                                                  : c->stdio_file[stream]));
    // The other terminal settings appear only together with a configured path, also when they are
    // switched on without one.
    if (c->tty_path) {
        dump("TTYPath", "%s", c->tty_path);
        dump.flag("TTYReset", c->tty_reset);
        dump.flag("TTYVHangup", c->tty_vhangup);
        dump.flag("TTYVTDisallocate", c->tty_vt_disallocate);
        dump.number("TTYRows", c->tty_rows);
        dump.number("TTYColumns", c->tty_cols);
    }
}

void dump_logging(const Lines &dump, const ExecContext *c) {
    // The kinds whose output ends up in the kernel log or the journal. Facility and level are of
    // interest only if at least one stream is of such a kind.
    const auto goes_to_log = [](ExecOutput output) {
        return output == EXEC_OUTPUT_KMSG || output == EXEC_OUTPUT_KMSG_AND_CONSOLE ||
               output == EXEC_OUTPUT_JOURNAL || output == EXEC_OUTPUT_JOURNAL_AND_CONSOLE;
    };
    if (goes_to_log(c->std_output) || goes_to_log(c->std_error)) {
        // A syslog priority is facility * 8 + level. For 30 the shift gives facility 3 and LOG_PRI
        // gives level 6. The conversion function wants the facility already shifted down, unlike
        // the LOG_* facility constants.
        dump.made("SyslogFacility", log_facility_unshifted_to_string_alloc, c->syslog_priority >> 3);
        dump.made("SyslogLevel", log_level_to_string_alloc, LOG_PRI(c->syslog_priority));
    }
    // A negative value means that no maximum is set. 0 is the level of emergencies and therefore
    // gets a line.
    if (c->log_level_max >= 0) {
        OwnedString level;
        (void) log_level_to_string_alloc(c->log_level_max, Out(level));
        dump("LogLevelMax", "%s", level ? level.get() : "n/a");
    }
    if (c->log_ratelimit_interval_usec > 0)
        dump.span("LogRateLimitIntervalSec", c->log_ratelimit_interval_usec, USEC_PER_SEC);
    if (c->log_ratelimit_burst > 0)
        dump.number("LogRateLimitBurst", c->log_ratelimit_burst);
    // Allowed and denied patterns share one line, and "~" marks the denied ones: "good ~bad". The
    // order within each group is that of the set, so it shouldn't be compared between dumps.
    if (!set_isempty(c->log_filter_allowed_patterns) || !set_isempty(c->log_filter_denied_patterns)) {
        fprintf(dump.stream(), "%sLogFilterPatterns:", dump.prefix());
        for (const char *pattern : values<const char>(c->log_filter_allowed_patterns))
            fprintf(dump.stream(), " %s", pattern);
        for (const char *pattern : values<const char>(c->log_filter_denied_patterns))
            fprintf(dump.stream(), " ~%s", pattern);
        fputc('\n', dump.stream());
    }
    for (const iovec &field : std::span(c->log_extra_fields, c->n_log_extra_fields)) {
        fprintf(dump.stream(), "%sLogExtraFields: ", dump.prefix());
        // A journal field is counted bytes without a terminating null, so it is written by length.
        // With %s the output would run past its end.
        fwrite(field.iov_base, 1, field.iov_len, dump.stream());
        fputc('\n', dump.stream());
    }
    dump.text("LogNamespace", c->log_namespace);
}

// Each of the three bit masks is left out at its own neutral value, which isn't the same for all
// of them.
void dump_identity(const Lines &dump, const ExecContext *c) {
    if (c->secure_bits)
        dump.made("Secure Bits", secure_bits_to_string_alloc, c->secure_bits);
    // All bits set means that nothing is taken away, so there is no line. A bounding set of 0
    // takes away everything and must be shown, while for the ambient set below 0 is the neutral
    // value.
    if (c->capability_bounding_set != UINT64_MAX)
        dump.made("CapabilityBoundingSet", capability_set_to_string, c->capability_bounding_set);
    if (c->capability_ambient_set)
        dump.made("AmbientCapabilities", capability_set_to_string, c->capability_ambient_set);
    dump.text("User", c->user);
    dump.text("Group", c->group);
    dump.flag("DynamicUser", c->dynamic_user);
    dump.list("SupplementaryGroups", c->supplementary_groups);
    dump.text("PAMName", c->pam_name);
}

void dump_mounts(const Lines &dump, const ExecContext *c) {
    dump.list("ReadWritePaths", c->read_write_paths);
    dump.list("ReadOnlyPaths", c->read_only_paths);
    dump.list("InaccessiblePaths", c->inaccessible_paths);
    dump.list("ExecPaths", c->exec_paths);
    dump.list("NoExecPaths", c->no_exec_paths);
    dump.list("ExecSearchPath", c->exec_search_path);
    // Source, destination and kind are joined by colons: an optional, recursive mount of /a on /b
    // reads "-/a:/b:rbind".
    for (const BindMount &mount : std::span(c->bind_mounts, c->n_bind_mounts))
        dump(mount.read_only ? "BindReadOnlyPaths" : "BindPaths", "%s%s:%s:%s",
             mount.ignore_enoent ? "-" : "", mount.source, mount.destination,
             mount.recursive ? "rbind" : "norbind");
    // The colon belongs to the options and is left out with them, so a bare path stays a bare
    // path.
    for (const TemporaryFileSystem &t : std::span(c->temporary_filesystems, c->n_temporary_filesystems))
        dump("TemporaryFileSystem", "%s%s%s", t.path, is_empty(t.options) ? "" : ":", or_empty(t.options));
}

// Serves two settings with the same record type, hence the name as a parameter. Each image gets
// one line, with its mount options added as pairs of partition and options.
void dump_images(const Lines &dump, const char *name, const MountImage *images, size_t n) {
    for (const MountImage &image : std::span(images, n)) {
        fprintf(dump.stream(), "%s%s: %s%s", dump.prefix(), name, image.ignore_enoent ? "-" : "",
                image.source);
        // Only a discrete image has a mount point of its own to print. For other types the
        // partition pairs follow the source directly.
        if (image.type == MOUNT_IMAGE_DISCRETE)
            fprintf(dump.stream(), ":%s", or_empty(image.destination));
        // An entry with empty options is kept here and ends in a bare colon, whereas
        // dump_root_image skips it.
        for (const MountOptions *o = image.mount_options; o; o = o->mount_options.next)
            fprintf(dump.stream(), ":%s:%s", partition_designator_to_string(o->partition_designator),
                    or_empty(o->options));
        fputc('\n', dump.stream());
    }
}

void dump_filters(const Lines &dump, const ExecContext *c) {
    FILE *f = dump.stream();
    if (c->syscall_filter) {
        // "~" says that the calls listed are the forbidden ones. Without it the list holds what is
        // allowed.
        fprintf(f, "%sSystemCallFilter: %s", dump.prefix(), c->syscall_allow_list ? "" : "~");
        const char *separator = "";
        for (const auto &[key, value] : entries<const void, void>(c->syscall_filter)) {
            // Keys are stored one higher than the call number, since number 0 would otherwise be a
            // null pointer. Key 1 thus stands for call 0.
            const OwnedString name(system_call_name(pointer_number<int>(key) - 1));
            fprintf(f, "%s%s", separator, name ? name.get() : "n/a");
            // A negative value means that the call has no action of its own, so only its name is
            // printed.
            if (const int action = pointer_number<int>(value); action >= 0)
                fprintf(f, ":%s", action_text(action).text);
            separator = " ";
        }
        fputc('\n', f);
    }
    if (c->syscall_archs) {
        fprintf(f, "%sSystemCallArchitectures:", dump.prefix());
        for (const void *member : values<const void>(c->syscall_archs)) {
            // Architectures are stored one higher as well, for the same reason as the system
            // calls.
            const char *name = seccomp_arch_to_string(pointer_number<uint32_t>(member) - 1);
            fprintf(f, " %s", name ? name : "n/a");
        }
        fputc('\n', f);
    }
    // The mask leaves the namespace bits that are not set. If all of them are set, the result is 0
    // and there is no line. Otherwise the names printed are those of the bits that are set.
    if (~c->restrict_namespaces & NAMESPACE_FLAGS_ALL) {
        OwnedString names;
        (void) namespace_flags_to_string(c->restrict_namespaces, Out(names));
        dump("RestrictNamespaces", "%s", names ? names.get() : "n/a");
    }
    for (const char *name : values<const char>(c->restrict_filesystems))
        dump("RestrictFileSystems", "%s", name);
    dump.text("NetworkNamespacePath", c->network_namespace_path);
    if (c->syscall_errno > 0)
        dump("SystemCallErrorNumber", "%s", action_text(c->syscall_errno).text);
}

} // namespace

// Needs a valid context and stream. Switches and modes are printed whatever their value, while
// optional settings are tested first. A new setting with a marker for "not set" needs such a test,
// or the dump shows the marker as if somebody had configured it.
void exec_context_dump(const ExecContext *c, FILE *f, const char *prefix) {
    check(c);
    check(f);
    const Lines dump(f, prefix);
    dump("UMask", "%04o", c->umask);
    dump("WorkingDirectory", "%s", or_root(c->working_directory));
    dump("RootDirectory", "%s", or_root(c->root_directory));
    dump.flag("RootEphemeral", c->root_ephemeral);
    dump.flag("NonBlocking", c->non_blocking);
    dump.flag("PrivateTmp", c->private_tmp);
    dump.flag("PrivateDevices", c->private_devices);
    dump.flag("ProtectKernelTunables", c->protect_kernel_tunables);
    dump.flag("ProtectKernelModules", c->protect_kernel_modules);
    dump.flag("ProtectKernelLogs", c->protect_kernel_logs);
    dump.flag("ProtectClock", c->protect_clock);
    dump.flag("ProtectControlGroups", c->protect_control_groups);
    dump.flag("PrivateNetwork", c->private_network);
    dump.flag("PrivateUsers", c->private_users);
    dump("ProtectHome", "%s", protect_home_to_string(c->protect_home));
    dump("ProtectSystem", "%s", protect_system_to_string(c->protect_system));
    // This is the value in effect, which can follow from the root directory or image, and not the
    // stored field.
    dump.flag("MountAPIVFS", exec_context_get_effective_mount_apivfs(c));
    dump.flag("IgnoreSIGPIPE", c->ignore_sigpipe);
    dump.flag("MemoryDenyWriteExecute", c->memory_deny_write_execute);
    dump.flag("RestrictRealtime", c->restrict_realtime);
    dump.flag("RestrictSUIDSGID", c->restrict_suid_sgid);
    dump("KeyringMode", "%s", exec_keyring_mode_to_string(c->keyring_mode));
    dump.flag("ProtectHostname", c->protect_hostname);
    dump("ProtectProc", "%s", protect_proc_to_string(c->protect_proc));
    dump("ProcSubset", "%s", proc_subset_to_string(c->proc_subset));
    // Three states in one integer: negative is not set, 0 is off, and positive is on. MemoryKSM
    // below works alike.
    if (c->set_login_environment >= 0)
        dump.flag("SetLoginEnvironment", c->set_login_environment > 0);
    dump_root_image(dump, c);

    dump.each("Environment", c->environment);
    dump.each("EnvironmentFile", c->environment_files);
    dump.each("PassEnvironment", c->pass_environment);
    dump.each("UnsetEnvironment", c->unset_environment);
    dump("RuntimeDirectoryPreserve", "%s", exec_preserve_mode_to_string(c->runtime_directory_preserve_mode));
    dump_directories(dump, c);
    dump.span("TimeoutCleanSec", c->timeout_clean_usec, USEC_PER_SEC);

    if (c->memory_ksm >= 0)
        dump.flag("MemoryKSM", c->memory_ksm > 0);
    if (c->nice_set)
        dump("Nice", "%i", c->nice);
    if (c->oom_score_adjust_set)
        dump("OOMScoreAdjust", "%i", c->oom_score_adjust);
    if (c->coredump_filter_set)
        dump("CoredumpFilter", "0x%lx", c->coredump_filter);
    dump_limits(c, f, dump.prefix());
    dump_scheduling(dump, c);
    dump_streams(dump, c);
    dump_logging(dump, c);
    dump_identity(dump, c);
    dump_mounts(dump, c);

    dump.text("UtmpIdentifier", c->utmp_id);
    dump.label("SELinuxContext", c->selinux_context, c->selinux_context_ignore);
    dump.label("AppArmorProfile", c->apparmor_profile, c->apparmor_profile_ignore);
    dump.label("SmackProcessLabel", c->smack_process_label, c->smack_process_label_ignore);
    if (c->personality != PERSONALITY_INVALID) {
        const char *name = personality_to_string(c->personality);
        dump("Personality", "%s", name ? name : "n/a");
    }
    dump.flag("LockPersonality", c->lock_personality);
    dump_filters(dump, c);
    dump_images(dump, "MountImages", c->mount_images, c->n_mount_images);
    dump_images(dump, "ExtensionImages", c->extension_images, c->n_extension_images);
    dump.list("ExtensionDirectories", c->extension_directories);
}

// Prints as much as the life of the process has produced: nothing before a start, then PID and
// start time, and the result only after the exit.
void exec_status_dump(const ExecStatus *s, FILE *f, const char *prefix) {
    check(s);
    check(f);
    if (s->pid <= 0)
        return;
    const DumpLines dump(f, prefix);
    dump("PID", "%i", s->pid);
    if (dual_timestamp_is_set(&s->start_timestamp))
        dump("Start Timestamp", "%s", timestamp_text(s->start_timestamp.realtime).text);
    if (!dual_timestamp_is_set(&s->exit_timestamp))
        return;
    dump("Exit Timestamp", "%s", timestamp_text(s->exit_timestamp.realtime).text);
    dump("Exit Code", "%s", or_empty(sigchld_code_to_string(s->code)));
    // What the number means depends on the code above it: an exit status if the process exited, a
    // signal number if it was killed.
    dump("Exit Status", "%i", s->status);
}

void exec_command_dump(const ExecCommand *c, FILE *f, const char *prefix) {
    check(c);
    check(f);
    // Quoting keeps the borders between arguments visible, and an empty argument is still seen as
    // one.
    const OwnedString line(quote_command_line(const_cast<const char *const *>(c->argv), SHELL_ESCAPE_EMPTY));
    DumpLines(f, prefix)("Command Line", "%s", line ? line.get() : "(null)");
    // If there is no memory for the longer prefix, the status is printed at the same depth as the
    // command and not lost.
    const OwnedString deeper = strjoin(or_empty(prefix), "\t");
    exec_status_dump(&c->exec_status, f, deeper ? deeper.get() : prefix);
}

// Follows the chain in its stored order. A null first command prints nothing.
void exec_command_dump_list(const ExecCommand *first, FILE *f, const char *prefix) {
    for (const ExecCommand *c = first; c; c = c->command.next)
        exec_command_dump(c, f, prefix);
}

// Unlike exec_context_dump, this shows most fields even if they are unset, with an empty text for
// a missing string. Flags and the mask of control group controllers are plain numbers here.
void exec_params_dump(const ExecParameters *p, FILE *f, const char *prefix) {
    check(p);
    check(f);
    const Lines dump(f, prefix);
    dump("RuntimeScope", "%s", or_empty(runtime_scope_to_string(p->runtime_scope)));
    dump.number("ExecFlags", static_cast<uint64_t>(p->flags));
    dump.flag("SELinuxContextNetwork", p->selinux_context_net);
    dump.number("CgroupSupportedMask", static_cast<unsigned>(p->cgroup_supported));
    dump("CgroupPath", "%s", or_empty(p->cgroup_path));
    dump("CrededentialsDirectory", "%s", or_empty(p->received_credentials_directory));
    dump("EncryptedCredentialsDirectory", "%s", or_empty(p->received_encrypted_credentials_directory));
    dump("ConfirmSpawn", "%s", or_empty(p->confirm_spawn));
    dump.flag("ShallConfirmSpawn", p->shall_confirm_spawn);
    dump.number("WatchdogUSec", p->watchdog_usec);
    dump("NotifySocket", "%s", or_empty(p->notify_socket));
    dump("FallbackSmackProcessLabel", "%s", or_empty(p->fallback_smack_process_label));
    dump.list("FdNames", p->fd_names);
    dump.list("Environment", p->environment);
    dump.list("Prefix", p->prefix);
    for (const OpenFile *file = p->open_files; file; file = file->links.next)
        dump("OpenFile", "%s %s", file->path, or_empty(open_file_flags_to_string(file->flags)));
    dump.list("FilesEnv", p->files_env);
}
