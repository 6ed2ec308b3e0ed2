// Settings of the processes that units run.
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/namespace-names.h"
#include "basic/system/kernel-names.h"
#include "basic/system/resource-limits.h"
#include "basic/text/binary-text.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "fundamental/result.h"
#include "shared/bus/setting-encoders.h"
#include "shared/machine/numa-nodes.h"

// Takes a mark off the front of a value.
static bool take_mark(const char **value, char mark) {
    // The comparison yields 0 or 1, so the pointer moves by one character just when the mark is
    // there. "-/etc/env" becomes "/etc/env" and "--x" becomes "-x". An empty value stands at its
    // terminator, which matches no mark used here, so the pointer doesn't run past the end.
    const bool marked = **value == mark;
    *value += marked;
    return marked;
}

// ---- Environment and credentials ----

static int append_environment_file(cv_bus_message *m, const char *, const char *value) {
    // Must be read before the mark is taken off: a lone "-" still counts as a given value, though
    // what is left of it is empty.
    const bool given = *value;
    const int may_be_missing = take_mark(&value, '-');
    return append_element_if(given, m, "EnvironmentFiles", "a(sb)", value, may_be_missing);
}

// Takes the credential's name off the value; what follows the ":" remains, or NULL.
static int take_credential_name(const char **value, OwnedString *ret) {
    // Separators aren't merged, so one ":" ends the name and further ones belong to what follows:
    // "id::x" gives the name "id" and leaves ":x".
    return extract_first_word(value, Out(*ret), ":", EXTRACT_DONT_COALESCE_SEPARATORS);
}

// The user's terminal and the log aren't places for the data: messages only have the credential's name.
static int append_credential_data(cv_bus_message *m, const char *name, const char *value) {
    // An empty value is sent as an array without elements; the 0 is the number of elements.
    if (!*value)
        return append_setting(m, name, "a(say)", 0);
    OwnedString id;
    int r = take_credential_name(&value, &id);
    if (r < 0)
        return log_error_errno(r, "Failed to parse %s= parameter: %m", name);
    // NULL means that there was no ":" at all. The message names the setting but leaves the value
    // out, since it may be the secret itself.
    if (!value)
        return log_error_errno(-EINVAL, "Missing argument to %s=.", name);
    Owned<void, erase_and_free> data;
    size_t size;
    // Marks the message before any of the data is decoded or put into it, so there is no moment at
    // which it holds the secret unmarked.
    TRY(cv_bus_message_sensitive(m));
    if (endswith(name, "Encrypted")) {
        r = unbase64mem_full(value, SIZE_MAX, true, Out(data), &size);
        if (r < 0)
            return log_error_errno(r, "Failed to base64 decode encrypted credential: %m");
    } else {
        OwnedSecret text;
        // The data may contain NUL bytes, so its size has to come from the returned length; a
        // strlen() would cut "a\x00b" down to one byte instead of three.
        const ssize_t length = cunescape(value, UNESCAPE_ACCEPT_NUL, Out(text));
        if (length < 0)
            return log_error_errno(int(length), "Failed to unescape %s= value: %s", name, id.get());
        // Moves the text to the owner that the other branch fills too. Both ways then share the
        // append below, and erase_and_free clears the buffer whichever way the function is left.
        data.reset(text.release());
        size = size_t(length);
    }
    return SettingRecord(m, name, "a(say)")
        .open('a', "(say)")
        .open('r', "say")
        .add("s", id.get())
        .add_array('y', data.get(), size)
        .done();
}

// Without a place of its own the credential comes from the manager's, where it has the same name.
static int append_credential_source(cv_bus_message *m, const char *name, const char *value) {
    if (!*value)
        return append_setting(m, name, "a(ss)", 0);
    OwnedString id;
    // A second pointer walks over the name, so that the error message can still show the whole
    // value.
    const char *source = value;
    const int r = take_credential_name(&source, &id);
    if (r < 0)
        return log_error_errno(r, "Failed to parse %s= parameter: %s", name, value);
    // "id:/run/key" gives ("id", "/run/key"). Both "id" and "id:" give ("id", "id"), as is_empty()
    // accepts the NULL left without a ":" as well as the empty rest behind one.
    return append_setting(m, name, "a(ss)", 1, id.get(), is_empty(source) ? id.get() : source);
}

static int append_credential_pattern(cv_bus_message *m, const char *name, const char *value) {
    return append_element_if(*value, m, name, "as", value);
}

// ---- Messages and standard streams ----

static int append_log_field(cv_bus_message *m, const char *name, const char *value) {
    // The bytes go out as they were given, without unescaping and without the terminating NUL.
    return SettingRecord(m, name, "aay").open('a', "ay").add_array('y', value, strlen(value)).done();
}

static int append_log_pattern(cv_bus_message *m, const char *name, const char *value) {
    // "~debug" gives (false, "debug") and "debug" gives (true, "debug"). An int, because "b" is
    // read as one from variable arguments.
    const int allow = !take_mark(&value, '~');
    return append_setting(m, name, "a(bs)", 1, allow, value);
}

static int append_stream(cv_bus_message *m, const char *name, const char *value) {
    static constexpr struct {
        const char *prefix, *suffix;
    } kinds[] = {
        {"fd:", "FileDescriptorName"},
        {"file:", "File"},
        {"append:", "FileToAppend"},
        {"truncate:", "FileToTruncate"},
    };
    // A prefix turns the assignment into one of another setting, whose name is put together here:
    // StandardOutput with "append:/var/log/x" is sent as StandardOutputFileToAppend with
    // "/var/log/x". No prefix is the start of another one, so the order of the rows doesn't
    // matter. A value without such a prefix, like "null", goes out under the setting's own name.
    for (const auto &kind : kinds)
        if (const char *target = startswith(value, kind.prefix)) {
            const OwnedString long_name = strjoin(name, kind.suffix);
            return long_name ? bus_append_string(m, long_name.get(), target) : log_oom();
        }
    return bus_append_string(m, name, value);
}

static int append_input_text(cv_bus_message *m, const char *name, const char *value) {
    OwnedString text;
    const ssize_t length = cunescape(value, UnescapeFlags{}, Out(text));
    if (length < 0)
        return log_error_errno(int(length), "Failed to unescape text '%s': %m", value);
    // The newline takes the place of the terminating NUL, so from here on the text is no C string
    // and its length must be passed along: "hello" is sent as 6 bytes.
    text[length] = '\n';
    return bus_append_byte_array(m, name, text.get(), size_t(length) + 1);
}

static int append_input_data(cv_bus_message *m, const char *name, const char *value) {
    OwnedBlock<void> data;
    size_t size;
    // Unlike the text above, decoded data gets no newline added and may hold any bytes.
    const int r = unbase64mem(value, Out(data), &size);
    return r < 0 ? log_error_errno(r, "Failed to decode base64 data '%s': %m", value)
                 : bus_append_byte_array(m, name, data.get(), size);
}

// ---- Resources ----

static int append_resource_limit(cv_bus_message *m, const char *name, const char *value) {
    const char *rest = startswith(name, "Limit");
    const int resource = rest ? rlimit_from_string(rest) : -EINVAL;
    // 0 says that the name isn't a resource limit, which is no error here: nothing has been
    // appended or logged, and the caller can still treat the setting as unknown. "LimitNOFILE" is
    // looked up as "NOFILE".
    if (resource < 0)
        return 0;
    struct rlimit limit;
    const int r = rlimit_parse(resource, value, &limit);
    if (r < 0)
        return log_error_errno(r, "Failed to parse resource limit: %s", value);
    // Made before the first append, so that a lack of memory is noticed while the message has
    // neither half of the pair.
    const OwnedString soft_name = strjoin(name, "Soft");
    if (!soft_name)
        return log_oom();
    // One assignment becomes two settings, the hard limit under the plain name and the soft one
    // under the longer name. With a soft limit of 1024 and a hard one of 4096, LimitNOFILE is 4096
    // and LimitNOFILESoft is 1024. The casts matter because "t" takes exactly 64 bits from the
    // variable arguments.
    TRY(append_setting(m, name, "t", uint64_t(limit.rlim_max)));
    return append_setting(m, soft_name.get(), "t", uint64_t(limit.rlim_cur));
}

static int append_affinity(cv_bus_message *m, const char *name, const char *value) {
    // The word "numa" isn't a list of CPUs but switches on a boolean setting of its own.
    return streq(value, "numa") ? append_setting(m, "CPUAffinityFromNUMA", "b", 1)
                                : append_number_list(m, name, value, name);
}

static int append_numa_policy(cv_bus_message *m, const char *name, const char *value) {
    const int policy = mpol_from_string(value);
    return policy < 0 ? log_error_errno(policy, "Failed to parse %s value: %s", name, value)
                      : append_setting(m, name, "i", policy);
}

static int append_numa_nodes(cv_bus_message *m, const char *name, const char *value) {
    if (!streq(value, "all"))
        return append_number_list(m, name, value, name);
    CPUSet nodes = {};
    // Runs on both ways out, after append_number_set() has read the nodes. The set is zeroed
    // above, so the reset has a defined state to work on even when filling it fails.
    const OnExit clean([&] { cpu_set_reset(&nodes); });
    const int r = numa_mask_add_all(&nodes);
    return r < 0 ? log_error_errno(r, "Failed to create NUMA mask representing \"all\" NUMA nodes: %m")
                 : append_number_set(m, name, &nodes, name);
}

// ---- Rights ----

static int append_label(cv_bus_message *m, const char *name, const char *value) {
    const int may_fail = take_mark(&value, '-');
    return append_setting(m, name, "(bs)", may_fail, value);
}

static int append_capabilities(cv_bus_message *m, const char *name, const char *value) {
    // The mark is taken off a copy of the pointer, so that messages show the value with its "~".
    const char *list = value;
    const bool invert = take_mark(&list, '~');
    uint64_t set;
    const int r = capability_set_from_string(list, &set);
    // The inversion flips all 64 bits, also those that stand for no capability: "~CAP_CHOWN",
    // which is bit 0, gives 0xFFFFFFFFFFFFFFFE.
    return r < 0 ? log_error_errno(r, "Failed to parse %s value %s: %m", name, value)
                 : append_setting(m, name, "t", invert ? ~set : set);
}

// What is allowed or, behind "~", what isn't.
static int append_filter(cv_bus_message *m, const char *name, const char *value) {
    const char *list = value;
    // The mark counts once, at the very front, and holds for the whole list: "~@mount @swap" gives
    // (false, ["@mount", "@swap"]).
    const int allow = !take_mark(&list, '~');
    OwnedStrings words;
    const int r = strv_split(Out(words), list, nullptr, EXTRACT_UNQUOTE);
    if (r < 0)
        return r == -ENOMEM ? log_oom() : log_error_errno(r, "Invalid syntax: %s", value);
    return SettingRecord(m, name, "(bas)").open('r', "bas").add("b", allow).add_texts(words.get()).done();
}

// An empty value takes the restriction back, as it does in a unit's file.
static int append_address_families(cv_bus_message *m, const char *name, const char *value) {
    const bool none = streq(value, "none");
    // Both cases send an empty list, and the boolean tells them apart. For "none" it is true, a
    // list of what is allowed with nothing in it; for an empty value it is false, a list of what
    // is forbidden with nothing in it. Other values are lists for append_filter().
    return none || !*value ? append_setting(m, name, "(bas)", none, 0) : append_filter(m, name, value);
}

// The record has the namespaces that remain allowed.
static int append_namespaces(cv_bus_message *m, const char *name, const char *value) {
    if (!*value)
        return append_setting(m, name, "t", uint64_t{NAMESPACE_FLAGS_ALL});
    // The boolean says whether to restrict, while the record says what stays allowed, so the sense
    // turns round: "yes" sends 0 and "no" sends the full set. A negative result means that the
    // value is no boolean, and it is read as a list below.
    if (const int restrict = parse_boolean(value); restrict >= 0)
        return append_setting(m, name, "t", restrict ? uint64_t{0} : uint64_t{NAMESPACE_FLAGS_ALL});
    const bool invert = take_mark(&value, '~');
    uint64_t flags;
    const int r = namespace_flags_from_string(value, &flags);
    // The mask keeps bits that are no namespace flags out of an inverted set. "~net" sends the
    // full set without the flag for net, "net" sends that flag alone.
    return r < 0 ? log_error_errno(r, "Failed to parse %s value %s.", name, value)
                 : append_setting(m, name, "t", invert ? NAMESPACE_FLAGS_ALL & ~flags : flags);
}

// ---- The whole ----

static constexpr SettingNames execution_settings[] = {
    {bus_append_string,
     {"User",
      "Group",
      "UtmpIdentifier",
      "UtmpMode",
      "PAMName",
      "TTYPath",
      "WorkingDirectory",
      "RootDirectory",
      "SyslogIdentifier",
      "ProtectSystem",
      "ProtectHome",
      "SELinuxContext",
      "RootImage",
      "RootVerity",
      "RuntimeDirectoryPreserve",
      "Personality",
      "KeyringMode",
      "ProtectProc",
      "ProcSubset",
      "NetworkNamespacePath",
      "IPCNamespacePath",
      "LogNamespace",
      "RootImagePolicy",
      "MountImagePolicy",
      "ExtensionImagePolicy"}},
    {bus_append_parse_boolean,
     {"IgnoreSIGPIPE",
      "TTYVHangup",
      "TTYReset",
      "TTYVTDisallocate",
      "PrivateTmp",
      "PrivateDevices",
      "PrivateNetwork",
      "PrivateUsers",
      "PrivateMounts",
      "PrivateIPC",
      "NoNewPrivileges",
      "SyslogLevelPrefix",
      "MemoryDenyWriteExecute",
      "RestrictRealtime",
      "DynamicUser",
      "RemoveIPC",
      "ProtectKernelTunables",
      "ProtectKernelModules",
      "ProtectKernelLogs",
      "ProtectClock",
      "ProtectControlGroups",
      "MountAPIVFS",
      "CPUSchedulingResetOnFork",
      "LockPersonality",
      "ProtectHostname",
      "MemoryKSM",
      "RestrictSUIDSGID",
      "RootEphemeral",
      "SetLoginEnvironment"}},
    {append_words,
     {"ReadWriteDirectories", "ReadOnlyDirectories", "InaccessibleDirectories", "ReadWritePaths",
      "ReadOnlyPaths", "InaccessiblePaths", "ExecPaths", "NoExecPaths", "ExecSearchPath",
      "ExtensionDirectories", "ConfigurationDirectory", "SupplementaryGroups", "SystemCallArchitectures"}},
    {append_unescaped_words, {"Environment", "UnsetEnvironment", "PassEnvironment"}},
    {bus_append_log_level_from_string, {"SyslogLevel", "LogLevelMax"}},
    {bus_append_log_facility_unshifted_from_string, {"SyslogFacility"}},
    {bus_append_secure_bits_from_string, {"SecureBits"}},
    {bus_append_sched_policy_from_string, {"CPUSchedulingPolicy"}},
    {bus_append_safe_atoi, {"CPUSchedulingPriority", "OOMScoreAdjust"}},
    {bus_append_coredump_filter_mask_from_string, {"CoredumpFilter"}},
    {bus_append_parse_nice, {"Nice"}},
    {bus_append_seccomp_parse_errno_or_action, {"SystemCallErrorNumber"}},
    {bus_append_ioprio_class_from_string, {"IOSchedulingClass"}},
    {bus_append_ioprio_parse_priority, {"IOSchedulingPriority"}},
    {bus_append_parse_mode,
     {"RuntimeDirectoryMode", "StateDirectoryMode", "CacheDirectoryMode", "LogsDirectoryMode",
      "ConfigurationDirectoryMode", "UMask"}},
    {bus_append_parse_nsec, {"TimerSlackNSec"}},
    {bus_append_parse_sec_rename, {"LogRateLimitIntervalSec"}},
    {bus_append_safe_atou, {"TTYRows", "TTYColumns", "LogRateLimitBurst"}},
    {bus_append_mount_propagation_flag_from_string, {"MountFlags"}},

    {append_environment_file, {"EnvironmentFile"}},
    {append_credential_data, {"SetCredential", "SetCredentialEncrypted"}},
    {append_credential_source, {"LoadCredential", "LoadCredentialEncrypted"}},
    {append_credential_pattern, {"ImportCredential"}},
    {append_log_field, {"LogExtraFields"}},
    {append_log_pattern, {"LogFilterPatterns"}},
    {append_stream, {"StandardInput", "StandardOutput", "StandardError"}},
    {append_input_text, {"StandardInputText"}},
    {append_input_data, {"StandardInputData"}},
    {append_affinity, {"CPUAffinity"}},
    {append_numa_policy, {"NUMAPolicy"}},
    {append_numa_nodes, {"NUMAMask"}},
    {append_label, {"AppArmorProfile", "SmackProcessLabel"}},
    {append_capabilities, {"CapabilityBoundingSet", "AmbientCapabilities"}},
    {append_address_families, {"RestrictAddressFamilies"}},
    {append_filter,
     {"RestrictFileSystems", "SystemCallFilter", "SystemCallLog", "RestrictNetworkInterfaces"}},
    {append_namespaces, {"RestrictNamespaces"}},
};
// Each row of the table pairs a function with the names it serves, and the function is given the
// name, so that one function can serve several settings and tell them apart. A new setting whose
// value has a known form needs no more than its name in the right row.
int bus_append_execute_property(cv_bus_message *m, const char *name, const char *value) {
    // 0 means that a step doesn't know the name, and just then the next one is asked. Success and
    // failure are both other than 0 and end the chain, so functions in the tables must not return
    // 0 for a setting they have handled. If all three give 0, so does this function.
    return append_listed(execution_settings, m, name, value) ?: append_mount_view_setting(m, name, value)
        ?: append_resource_limit(m, name, value);
}
