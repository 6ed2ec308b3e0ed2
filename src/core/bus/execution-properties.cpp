// How a unit's processes run, as clients see it.
#include "basic/process/io-priority.h"
#include "basic/process/process-facts.h"
#include "basic/text/text-edit.h"
#include "core/bus/field-properties.h"
#include "core/bus/object-tables.h"
#include "core/bus/property-helpers.h"
#include "core/execution/execution-queries.h"
#include "core/execution/unit-credentials.h"
#include "fundamental/result.h"
#include "shared/images/image-policy.h"
#include "shared/images/partition-designators.h"

#include <algorithm>
#include <linux/capability.h>
#include <span>
#include <sys/mount.h>
#include <syslog.h>

// ---- What a function says of the settings ----

template <auto value_of> static int append_value(const ExecContext *c, cv_bus_message *reply) {
    // The D-Bus type follows from what the function returns. The const of this variable is part of
    // its decltype and has to be removed before the signature is looked up.
    const auto value = value_of(c);
    return cv_bus_message_append(reply, bus_signature_of<std::remove_const_t<decltype(value)>>(), value);
}
// The call with nullptr stands inside decltype and is never run; it just yields the type. Both
// this signature and the one in append_value come from the same return type, so changing a
// function's return type changes the type that clients see. Offset 0 hands the getter the whole
// context.
#define VALUE(name, value_of)                                                                                \
    bus_property(name, bus_signature_of<decltype(value_of(nullptr))>(), bus_getter<append_value<value_of>>,  \
                 0, BUS_CONST)

// Class and level are two parts of one effective value, which the hidden "IOScheduling" property
// at the end of the table still reports undivided.
static int io_class(const ExecContext *c) { return io_priority_class(exec_context_get_effective_ioprio(c)); }
static int io_level(const ExecContext *c) { return io_priority_level(exec_context_get_effective_ioprio(c)); }
static int numa_policy(const ExecContext *c) { return numa_policy_get_type(&c->numa_policy); }
// The stored priority combines both numbers, with the level in the lowest three bits: 30 is level
// 6 and facility 3, since 3 * 8 + 6 = 30.
static int log_level(const ExecContext *c) { return LOG_PRI(c->syslog_priority); }
// LOG_FAC shifts the facility down, so clients get 3 and not the 24 that syslog's own constants
// would use.
static int log_facility(const ExecContext *c) { return LOG_FAC(c->syslog_priority); }

// Stream numbers are those of the descriptors: 0 is input, 1 output and 2 error. A stream without
// a name is reported as an empty string, as a bus string can't be null.
template <int stream> static int append_fdname(const ExecContext *c, cv_bus_message *reply) {
    return cv_bus_message_append(reply, "s", or_empty(exec_context_fdname(c, stream)));
}

// Joins three fields into one text in the form of the setting: "!" if the directory may be
// missing, then "~" for the home directory or else the path. An optional home gives "!~", an
// optional "/srv" gives "!/srv", and no directory at all gives an empty string. The home flag wins
// over a path that is also set.
static int append_working_directory(const ExecContext *c, cv_bus_message *reply) {
    const OwnedString path =
        TRY_NEW(strjoin(c->working_directory_missing_ok ? "!" : "",
                        c->working_directory_home ? "~" : or_empty(c->working_directory)));
    return cv_bus_message_append(reply, "s", path.get());
}

// A personality without a name, such as an unset one, becomes an empty string.
static int append_personality(const ExecContext *c, cv_bus_message *reply) {
    return cv_bus_message_append(reply, "s", or_empty(personality_to_string(c->personality)));
}

// Keeps a property that clients may still ask for, though no field stands behind it; the table
// uses it for "Capabilities".
static int append_nothing(const ExecContext *, cv_bus_message *reply) {
    return cv_bus_message_append(reply, "s", "");
}

// Reports the processors that follow from the NUMA nodes if the unit takes its affinity from
// there, and the configured set otherwise. The getter computes the former anew on each read and
// leaves the context as it was.
static int append_affinity(const ExecContext *c, cv_bus_message *reply) {
    if (!exec_context_get_cpu_affinity_from_numa(c))
        return bus_append_bits(&c->cpu_affinity, reply);
    CPUSet processors = {};
    // Set up before the conversion, so that whatever the set has allocated is released on the
    // error path as well as after the reply is filled.
    const OnExit clean([&] { cpu_set_reset(&processors); });
    TRY(numa_to_cpu_set(&c->numa_policy, &processors));
    return bus_append_bits(&processors, reply);
}

// The field is an unsigned int but the property is a 16-bit "q", so larger sizes are capped
// instead of losing their upper bits: 80 stays 80, while 70000 becomes 65535 rather than 4464.
static int append_terminal_size(const unsigned *size, cv_bus_message *reply) {
    return cv_bus_message_append(reply, "q", std::min(*size, unsigned{UINT16_MAX}));
}

// Takes pointers to two members, the bytes and their count, which have to belong together; BYTES
// pairs them by name.
template <auto bytes, auto size> static int append_bytes(const ExecContext *c, cv_bus_message *reply) {
    return cv_bus_message_append_array(reply, 'y', c->*bytes, c->*size);
}

// Gets the address of the field, which is itself a pointer. Without a policy of its own the unit
// reports the text of image_policy_service, so clients don't see an empty string.
static int append_policy(ImagePolicy *const *policy, cv_bus_message *reply) {
    OwnedString text;
    TRY(image_policy_to_string(*policy ? *policy : &image_policy_service, true, Out(text)));
    return cv_bus_message_append(reply, "s", text.get());
}

// ---- Lists ----

static int append_environment_files(const ExecContext *c, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "(sb)"));
    for (const char *path : each_string(c->environment_files)) {
        // Used both as the flag and as the number of characters to skip: "-/etc/a.env" is sent as
        // "/etc/a.env" with 1, and "/etc/a.env" unchanged with 0.
        const bool may_be_missing = *path == '-';
        // The bus library reads a boolean argument as an int, hence the explicit conversion here
        // and in the other lists.
        TRY(cv_bus_message_append(reply, "(sb)", path + may_be_missing, int{may_be_missing}));
    }
    return cv_bus_message_close_container(reply);
}

static int append_log_fields(const ExecContext *c, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "ay"));
    // Fields are sent as byte arrays with their stored length, so nothing here depends on a
    // terminator.
    for (const iovec &field : std::span(c->log_extra_fields, c->n_log_extra_fields))
        TRY(cv_bus_message_append_array(reply, 'y', field.iov_base, field.iov_len));
    return cv_bus_message_close_container(reply);
}

// The two sets are sent one after the other, allowed patterns first, so the reply doesn't show the
// order in which the patterns were configured. The boolean takes the place of the tilde that
// set_log_patterns writes.
static int append_log_patterns(const ExecContext *c, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "(bs)"));
    for (const char *pattern : values<const char>(c->log_filter_allowed_patterns))
        TRY(cv_bus_message_append(reply, "(bs)", 1, pattern));
    for (const char *pattern : values<const char>(c->log_filter_denied_patterns))
        TRY(cv_bus_message_append(reply, "(bs)", 0, pattern));
    return cv_bus_message_close_container(reply);
}

// ---- Credentials ----

static bool may_see_secrets(cv_bus_message *reply) {
    // The reply doesn't know who asked, so the sender is looked up through the message that the
    // connection is handling at the moment. There may be none, for instance if properties are sent
    // without a call.
    cv_bus_message *const call = cv_bus_get_current_message(cv_bus_message_get_bus(reply));
    // Needs a clear yes: no current message, a missing capability and a failed query all count as
    // no.
    return call && cv_bus_query_sender_privilege(call, CAP_SYS_ADMIN) > 0;
}

// Others learn only the names of those that aren't encrypted.
template <bool encrypted> static int append_credentials(const ExecContext *c, cv_bus_message *reply) {
    // Plain and encrypted credentials share one set in the context, and each of the two properties
    // picks its own kind from it.
    TRY(cv_bus_message_open_container(reply, 'a', "(say)"));
    for (const ExecSetCredential *credential : values<ExecSetCredential>(c->set_credentials)) {
        if (credential->encrypted != encrypted)
            continue;
        // Opened by hand because the byte array inside needs its own append call, so "(say)" can't
        // be written in one go.
        TRY(cv_bus_message_open_container(reply, 'r', "say"));
        TRY(cv_bus_message_append(reply, "s", credential->id));
        // The entry stays in the list even if its content is withheld. A plain credential of 12
        // bytes arrives with 12 bytes for a caller with CAP_SYS_ADMIN and with an empty array for
        // others; encrypted data is sent in full to either.
        TRY(cv_bus_message_append_array(reply, 'y', credential->data,
                                        encrypted || may_see_secrets(reply) ? credential->size : 0));
        TRY(cv_bus_message_close_container(reply));
    }
    return cv_bus_message_close_container(reply);
}

// Sends the ID and where the content is to be loaded from, but never the content, so no privilege
// is asked for here.
template <bool encrypted> static int append_credential_sources(const ExecContext *c, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "(ss)"));
    for (const ExecLoadCredential *credential : values<ExecLoadCredential>(c->load_credentials))
        if (credential->encrypted == encrypted)
            TRY(cv_bus_message_append(reply, "(ss)", credential->id, credential->path));
    return cv_bus_message_close_container(reply);
}

// ---- Rules ----

template <auto label, auto may_fail> static int append_label(const ExecContext *c, cv_bus_message *reply) {
    // The flag comes first, as in the "(bs)" signature; it tells whether a failure to apply the
    // label is ignored. LABEL supplies both members.
    return cv_bus_message_append(reply, "(bs)", int{c->*may_fail}, c->*label);
}

// Names that are allowed, or those that aren't.
template <auto is_allow_list, auto names_of>
static int append_rule(const ExecContext *c, cv_bus_message *reply) {
    // The function builds a new list for this reply, which is owned here and freed on return.
    const OwnedStrings names(TRY_NEW(names_of(c)));
    TRY(cv_bus_message_open_container(reply, 'r', "bas"));
    // Without this flag the names mean nothing: the same list is what may be used if it is true
    // and what may not if it is false.
    TRY(cv_bus_message_append(reply, "b", int{is_allow_list(c)}));
    TRY(cv_bus_message_append_strv(reply, names.get()));
    return cv_bus_message_close_container(reply);
}
// The lambda turns a field's name into a function that append_rule can take as a template
// argument, so the first macro argument after the name has to be a boolean member of ExecContext
// and the second a function that returns a new list of names.
#define RULE(name, is_allow_list, names_of)                                                                  \
    bus_property(                                                                                            \
        name, "(bas)",                                                                                       \
        bus_getter<append_rule<[](const ExecContext *c) -> bool { return c->is_allow_list; }, names_of>>, 0, \
        BUS_CONST)

// The names are built for this call, too, and freed after they are copied into the reply.
static int append_architectures(const ExecContext *c, cv_bus_message *reply) {
    const OwnedStrings names(TRY_NEW(exec_context_get_syscall_archs(c)));
    return cv_bus_message_append_strv(reply, names.get());
}

// ---- Directories and mounts ----

static int append_directories(const ExecDirectory *directory, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "s"));
    for (const ExecDirectoryItem &item : std::span(directory->items, directory->n_items))
        TRY(cv_bus_message_append(reply, "s", item.path));
    return cv_bus_message_close_container(reply);
}

// Sends one entry per link, not per directory: "a" with the links "b" and "c" gives ("a", "b", 0)
// and ("a", "c", 0), and a directory without links doesn't appear. The last number is a constant 0
// here.
static int append_directory_links(const ExecDirectory *directory, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "(sst)"));
    for (const ExecDirectoryItem &item : std::span(directory->items, directory->n_items))
        for (const char *link : each_string(item.symlinks))
            TRY(cv_bus_message_append(reply, "(sst)", item.path, link, uint64_t{0}));
    return cv_bus_message_close_container(reply);
}

// Both kinds of bind mounts lie in one array, and the template argument selects those for
// "BindPaths" or for "BindReadOnlyPaths". Their order within each kind is kept.
template <bool read_only> static int append_binds(const ExecContext *c, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "(ssbt)"));
    // The last member of the struct is a set of mount flags in which just MS_REC can occur, so a
    // mount that isn't recursive has 0.
    for (const BindMount &mount : std::span(c->bind_mounts, c->n_bind_mounts))
        if (mount.read_only == read_only)
            TRY(cv_bus_message_append(reply, "(ssbt)", mount.source, mount.destination,
                                      int{mount.ignore_enoent},
                                      mount.recursive ? uint64_t{MS_REC} : uint64_t{0}));
    return cv_bus_message_close_container(reply);
}

static int append_temporary_filesystems(const ExecContext *c, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "(ss)"));
    for (const TemporaryFileSystem &t : std::span(c->temporary_filesystems, c->n_temporary_filesystems))
        TRY(cv_bus_message_append(reply, "(ss)", t.path, t.options));
    return cv_bus_message_close_container(reply);
}

// Takes the address of the list's head, which suits both uses: the getter for "RootImageOptions"
// passes a field's address, and the image functions below pass that of a member. An empty list
// yields an empty array, which the signature still requires.
static int append_mount_options(MountOptions *const *options, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "(ss)"));
    // The partition is sent by name rather than by its number in the enumeration.
    for (const MountOptions *o : each_in_list<&MountOptions::mount_options>(*options))
        TRY(cv_bus_message_append(reply, "(ss)", partition_designator_to_string(o->partition_designator),
                                  o->options));
    return cv_bus_message_close_container(reply);
}

static int append_mount_images(const ExecContext *c, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "(ssba(ss))"));
    for (const MountImage &image : std::span(c->mount_images, c->n_mount_images)) {
        // The options are a nested array written by another function, so the struct is opened by
        // hand and stays open until they are in. The members must be appended in the order of the
        // signature.
        TRY(cv_bus_message_open_container(reply, 'r', "ssba(ss)"));
        TRY(cv_bus_message_append(reply, "ssb", image.source, image.destination, int{image.ignore_enoent}));
        TRY(append_mount_options(&image.mount_options, reply));
        TRY(cv_bus_message_close_container(reply));
    }
    return cv_bus_message_close_container(reply);
}

// Differs from append_mount_images in that an extension has no destination to report, so its
// struct starts "sb" and not "ssb".
static int append_extension_images(const ExecContext *c, cv_bus_message *reply) {
    TRY(cv_bus_message_open_container(reply, 'a', "(sba(ss))"));
    for (const MountImage &image : std::span(c->extension_images, c->n_extension_images)) {
        TRY(cv_bus_message_open_container(reply, 'r', "sba(ss)"));
        TRY(cv_bus_message_append(reply, "sb", image.source, int{image.ignore_enoent}));
        TRY(append_mount_options(&image.mount_options, reply));
        TRY(cv_bus_message_close_container(reply));
    }
    return cv_bus_message_close_container(reply);
}

// ---- The table ----

#define FIELD(name, field) BUS_FIELD(ExecContext, name, field, BUS_CONST)
// For enumerations: clients get the name that to_string returns, not the number.
#define NAME(name, field, to_string) BUS_NAME(ExecContext, name, field, to_string, BUS_CONST)
// With offset 0 the function gets the whole ExecContext, for values that are drawn from several
// fields or from none. The signature has to match what the function appends, as nothing here
// compares the two.
#define APPENDED(name, signature, append) bus_property(name, signature, bus_getter<append>, 0, BUS_CONST)
// Here the function gets the address of the field, so its first parameter must point to the
// field's type. This lets one function serve several fields, as append_terminal_size does for rows
// and columns.
#define FIELD_APPENDED(name, signature, field, append)                                                       \
    bus_property(name, signature, bus_getter<append>, offsetof(ExecContext, field), BUS_CONST)
// Announced as a plain boolean, so a client can't tell an unset field from one that is set.
#define TRISTATE(name, field)                                                                                \
    bus_property(name, "b", bus_property_get_tristate, offsetof(ExecContext, field), BUS_CONST)
// Relies on the naming of the members: root_hash needs a root_hash_size beside it. The extra
// parentheses keep the comma between the template arguments from splitting the macro's argument.
#define BYTES(name, field)                                                                                   \
    APPENDED(name, "ay", (append_bytes<&ExecContext::field, &ExecContext::field##_size>) )
// Likewise expects a second member with the suffix _ignore, such as selinux_context_ignore.
#define LABEL(name, field)                                                                                   \
    APPENDED(name, "(bs)", (append_label<&ExecContext::field, &ExecContext::field##_ignore>) )
// Makes two properties per resource, for example "LimitNOFILE" and "LimitNOFILESoft". Both point
// to the same rlimit and use the same getter, so the name is what distinguishes them.
#define LIMIT(resource)                                                                                      \
    bus_property("Limit" #resource, "t", bus_property_get_rlimit,                                            \
                 offsetof(ExecContext, rlimit[RLIMIT_##resource]), BUS_CONST),                               \
        bus_property("Limit" #resource "Soft", "t", bus_property_get_rlimit,                                 \
                     offsetof(ExecContext, rlimit[RLIMIT_##resource]), BUS_CONST)
// Yields two entries, for example "StateDirectoryMode" and "StateDirectory", both from the
// directory entry of that type.
#define DIRECTORY(name, type)                                                                                \
    FIELD(name "Mode", directories[type].mode),                                                              \
        FIELD_APPENDED(name, "as", directories[type], append_directories)
// Separate from DIRECTORY because "ConfigurationDirectory" has no property for links.
#define DIRECTORY_LINKS(name, type)                                                                          \
    FIELD_APPENDED(name "Symlink", "a(sst)", directories[type], append_directory_links)
// An older name for a field that is also listed under its present name. Reads still work, but the
// entry is hidden from introspection.
#define FORMER(name, field) BUS_FIELD(ExecContext, name, field, BUS_CONST | CV_BUS_VTABLE_HIDDEN)

// The names and signatures are what clients rely on, so changing either breaks them. Offsets are
// relative to ExecContext, and the object that the getters receive has to be one. The start and
// end entries must enclose all others.
constexpr cv_bus_vtable bus_exec_vtable[] = {
    bus_vtable_start(),
    FIELD("Environment", environment),
    APPENDED("EnvironmentFiles", "a(sb)", append_environment_files),
    FIELD("PassEnvironment", pass_environment),
    FIELD("UnsetEnvironment", unset_environment),
    FIELD("UMask", umask),
    EACH_RESOURCE(LIMIT),

    APPENDED("WorkingDirectory", "s", append_working_directory),
    FIELD("RootDirectory", root_directory),
    FIELD("RootImage", root_image),
    FIELD_APPENDED("RootImageOptions", "a(ss)", root_image_options, append_mount_options),
    BYTES("RootHash", root_hash),
    FIELD("RootHashPath", root_hash_path),
    BYTES("RootHashSignature", root_hash_sig),
    FIELD("RootHashSignaturePath", root_hash_sig_path),
    FIELD("RootVerity", root_verity),
    FIELD("RootEphemeral", root_ephemeral),
    FIELD("ExtensionDirectories", extension_directories),
    APPENDED("ExtensionImages", "a(sba(ss))", append_extension_images),
    APPENDED("MountImages", "a(ssba(ss))", append_mount_images),

    VALUE("OOMScoreAdjust", exec_context_get_oom_score_adjust),
    VALUE("CoredumpFilter", exec_context_get_coredump_filter),
    VALUE("Nice", exec_context_get_nice),
    VALUE("IOSchedulingClass", io_class),
    VALUE("IOSchedulingPriority", io_level),
    VALUE("CPUSchedulingPolicy", exec_context_get_cpu_sched_policy),
    VALUE("CPUSchedulingPriority", exec_context_get_cpu_sched_priority),
    APPENDED("CPUAffinity", "ay", append_affinity),
    FIELD("CPUAffinityFromNUMA", cpu_affinity_from_numa),
    VALUE("NUMAPolicy", numa_policy),
    FIELD_APPENDED("NUMAMask", "ay", numa_policy.nodes, bus_append_bits),
    VALUE("TimerSlackNSec", exec_context_get_timer_slack_nsec),
    FIELD("CPUSchedulingResetOnFork", cpu_sched_reset_on_fork),
    FIELD("NonBlocking", non_blocking),

    NAME("StandardInput", std_input, exec_input_to_string),
    APPENDED("StandardInputFileDescriptorName", "s", append_fdname<0>),
    BYTES("StandardInputData", stdin_data),
    NAME("StandardOutput", std_output, exec_output_to_string),
    APPENDED("StandardOutputFileDescriptorName", "s", append_fdname<1>),
    NAME("StandardError", std_error, exec_output_to_string),
    APPENDED("StandardErrorFileDescriptorName", "s", append_fdname<2>),
    FIELD("TTYPath", tty_path),
    FIELD("TTYReset", tty_reset),
    FIELD("TTYVHangup", tty_vhangup),
    FIELD("TTYVTDisallocate", tty_vt_disallocate),
    FIELD_APPENDED("TTYRows", "q", tty_rows, append_terminal_size),
    FIELD_APPENDED("TTYColumns", "q", tty_cols, append_terminal_size),

    FIELD("SyslogPriority", syslog_priority),
    FIELD("SyslogIdentifier", syslog_identifier),
    FIELD("SyslogLevelPrefix", syslog_level_prefix),
    VALUE("SyslogLevel", log_level),
    VALUE("SyslogFacility", log_facility),
    FIELD("LogLevelMax", log_level_max),
    FIELD("LogRateLimitIntervalUSec", log_ratelimit_interval_usec),
    FIELD("LogRateLimitBurst", log_ratelimit_burst),
    APPENDED("LogExtraFields", "aay", append_log_fields),
    APPENDED("LogFilterPatterns", "a(bs)", append_log_patterns),
    FIELD("LogNamespace", log_namespace),

    FIELD("SecureBits", secure_bits),
    FIELD("CapabilityBoundingSet", capability_bounding_set),
    FIELD("AmbientCapabilities", capability_ambient_set),
    FIELD("User", user),
    FIELD("Group", group),
    FIELD("DynamicUser", dynamic_user),
    TRISTATE("SetLoginEnvironment", set_login_environment),
    FIELD("RemoveIPC", remove_ipc),
    APPENDED("SetCredential", "a(say)", append_credentials<false>),
    APPENDED("SetCredentialEncrypted", "a(say)", append_credentials<true>),
    APPENDED("LoadCredential", "a(ss)", append_credential_sources<false>),
    APPENDED("LoadCredentialEncrypted", "a(ss)", append_credential_sources<true>),
    bus_property("ImportCredential", "as", bus_property_get_string_set,
                 offsetof(ExecContext, import_credentials), BUS_CONST),
    FIELD("SupplementaryGroups", supplementary_groups),
    FIELD("PAMName", pam_name),

    FIELD("ReadWritePaths", read_write_paths),
    FIELD("ReadOnlyPaths", read_only_paths),
    FIELD("InaccessiblePaths", inaccessible_paths),
    FIELD("ExecPaths", exec_paths),
    FIELD("NoExecPaths", no_exec_paths),
    FIELD("ExecSearchPath", exec_search_path),
    FIELD("MountFlags", mount_propagation_flag),
    FIELD("PrivateTmp", private_tmp),
    FIELD("PrivateDevices", private_devices),
    FIELD("ProtectClock", protect_clock),
    FIELD("ProtectKernelTunables", protect_kernel_tunables),
    FIELD("ProtectKernelModules", protect_kernel_modules),
    FIELD("ProtectKernelLogs", protect_kernel_logs),
    FIELD("ProtectControlGroups", protect_control_groups),
    FIELD("PrivateNetwork", private_network),
    FIELD("PrivateUsers", private_users),
    TRISTATE("PrivateMounts", private_mounts),
    FIELD("PrivateIPC", private_ipc),
    NAME("ProtectHome", protect_home, protect_home_to_string),
    NAME("ProtectSystem", protect_system, protect_system_to_string),
    FIELD("SameProcessGroup", same_pgrp),
    FIELD("UtmpIdentifier", utmp_id),
    NAME("UtmpMode", utmp_mode, exec_utmp_mode_to_string),
    LABEL("SELinuxContext", selinux_context),
    LABEL("AppArmorProfile", apparmor_profile),
    LABEL("SmackProcessLabel", smack_process_label),
    FIELD("IgnoreSIGPIPE", ignore_sigpipe),
    FIELD("NoNewPrivileges", no_new_privileges),

    RULE("SystemCallFilter", syscall_allow_list, exec_context_get_syscall_filter),
    APPENDED("SystemCallArchitectures", "as", append_architectures),
    FIELD("SystemCallErrorNumber", syscall_errno),
    RULE("SystemCallLog", syscall_log_allow_list, exec_context_get_syscall_log),
    APPENDED("Personality", "s", append_personality),
    FIELD("LockPersonality", lock_personality),
    RULE("RestrictAddressFamilies", address_families_allow_list, exec_context_get_address_families),

    DIRECTORY_LINKS("RuntimeDirectory", EXEC_DIRECTORY_RUNTIME),
    NAME("RuntimeDirectoryPreserve", runtime_directory_preserve_mode, exec_preserve_mode_to_string),
    DIRECTORY("RuntimeDirectory", EXEC_DIRECTORY_RUNTIME),
    DIRECTORY_LINKS("StateDirectory", EXEC_DIRECTORY_STATE),
    DIRECTORY("StateDirectory", EXEC_DIRECTORY_STATE),
    DIRECTORY_LINKS("CacheDirectory", EXEC_DIRECTORY_CACHE),
    DIRECTORY("CacheDirectory", EXEC_DIRECTORY_CACHE),
    DIRECTORY_LINKS("LogsDirectory", EXEC_DIRECTORY_LOGS),
    DIRECTORY("LogsDirectory", EXEC_DIRECTORY_LOGS),
    DIRECTORY("ConfigurationDirectory", EXEC_DIRECTORY_CONFIGURATION),
    FIELD("TimeoutCleanUSec", timeout_clean_usec),

    FIELD("MemoryDenyWriteExecute", memory_deny_write_execute),
    FIELD("RestrictRealtime", restrict_realtime),
    FIELD("RestrictSUIDSGID", restrict_suid_sgid),
    FIELD("RestrictNamespaces", restrict_namespaces),
    RULE("RestrictFileSystems", restrict_filesystems_allow_list, exec_context_get_restrict_filesystems),
    APPENDED("BindPaths", "a(ssbt)", append_binds<false>),
    APPENDED("BindReadOnlyPaths", "a(ssbt)", append_binds<true>),
    APPENDED("TemporaryFileSystem", "a(ss)", append_temporary_filesystems),
    VALUE("MountAPIVFS", exec_context_get_effective_mount_apivfs),
    NAME("KeyringMode", keyring_mode, exec_keyring_mode_to_string),
    NAME("ProtectProc", protect_proc, protect_proc_to_string),
    NAME("ProcSubset", proc_subset, proc_subset_to_string),
    FIELD("ProtectHostname", protect_hostname),
    TRISTATE("MemoryKSM", memory_ksm),
    FIELD("NetworkNamespacePath", network_namespace_path),
    FIELD("IPCNamespacePath", ipc_namespace_path),
    FIELD_APPENDED("RootImagePolicy", "s", root_image_policy, append_policy),
    FIELD_APPENDED("MountImagePolicy", "s", mount_image_policy, append_policy),
    FIELD_APPENDED("ExtensionImagePolicy", "s", extension_image_policy, append_policy),

    // What older clients ask for.
    bus_property("Capabilities", "s", bus_getter<append_nothing>, 0, BUS_CONST | CV_BUS_VTABLE_HIDDEN),
    FORMER("ReadWriteDirectories", read_write_paths),
    FORMER("ReadOnlyDirectories", read_only_paths),
    FORMER("InaccessibleDirectories", inaccessible_paths),
    bus_property("IOScheduling", "i", bus_getter<append_value<exec_context_get_effective_ioprio>>, 0,
                 BUS_CONST | CV_BUS_VTABLE_HIDDEN),
    bus_vtable_end(),
};
// Counts array entries, not lines: the start and end are included, LIMIT adds two for each
// resource and DIRECTORY adds two each time. Adding or removing a property means changing this
// number as well, so an entry can't vanish unnoticed.
static_assert(std::size(bus_exec_vtable) == 180);
