// Settings of services and sockets, and how the processes of units are stopped.
#include "basic/log/log.h"
#include "basic/process/signal-names.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "shared/bus/setting-encoders.h"
#include "shared/config/open-file-entries.h"
#include "shared/process/directory-runs.h"
#include "shared/process/exit-codes.h"

// ---- Commands ----

// The plain form of the record tells only whether the command may fail; settings that end in "Ex" name all
// flags.
static int bus_append_exec_command(cv_bus_message *m, const char *name, const char *value) {
    // Both the path and the arguments are split by these rules, so quotes and C escapes work alike
    // in either.
    constexpr ExtractFlags syntax = EXTRACT_UNQUOTE | EXTRACT_CUNESCAPE;
    ExecCommandFlags flags;
    bool has_path;
    // From here on rest is the command without its leading marks, and what the marks said is in
    // flags and has_path.
    const char *rest = exec_command_skip_marks(value, &flags, &has_path);

    OwnedString long_name;
    // The plain record has one boolean, with no room for other flags. ExecStart with such a flag
    // is therefore sent as ExecStartEx, without another look at the settings table. A name that
    // ends in "Ex" already is kept.
    if (!endswith(name, "Ex") && (flags & ~EXEC_COMMAND_IGNORE_FAILURE)) {
        long_name = strjoin(name, "Ex");
        if (!long_name)
            return log_oom();
        // The name now points into long_name, which has to live until the record has been begun.
        name = long_name.get();
    }
    const bool names_flags = endswith(name, "Ex");
    OwnedStrings flag_names, arguments;
    OwnedString path;
    int r = exec_command_flags_to_strv(flags, Out(flag_names));
    if (r < 0)
        return log_error_errno(r, "Failed to convert ExecCommandFlags to strv: %m");
    // With has_path the first word is the file to run, and the words after it are the arguments
    // from argv[0] on. "/bin/sh -sh -c true" gives the path "/bin/sh" and the arguments "-sh",
    // "-c" and "true". Without it nothing is taken off, and r is 0.
    r = has_path ? extract_first_word(&rest, Out(path), nullptr, syntax) : 0;
    if (r < 0)
        return log_error_errno(r, "Failed to parse path: %m");
    // The or_empty() covers a rest that is null, so that splitting gets a text in either case.
    r = strv_split(Out(arguments), or_empty(rest), nullptr, syntax);
    if (r < 0)
        return log_error_errno(r, "Failed to parse command line: %m");

    // Nothing is appended before this point, so a command that can't be parsed leaves the message
    // as it was.
    SettingRecord record(m, name, names_flags ? "a(sasas)" : "a(sasb)");
    record.open('a', names_flags ? "(sasas)" : "(sasb)");
    // Without arguments the array stays empty, which is how a list is reset. This test also guards
    // arguments[0] below.
    if (!strv_is_empty(arguments.get())) {
        record.open('r', names_flags ? "sasas" : "sasb");
        // The file to run comes first, then the full argument list. Where no path was given, the
        // first argument serves as both.
        record.add("s", path ? path.get() : arguments[0]).add_texts(arguments.get());
        if (names_flags)
            record.add_texts(flag_names.get());
        else
            record.add("b", int(flags & EXEC_COMMAND_IGNORE_FAILURE));
    }
    return record.done();
}

// ---- Services ----

// Statuses and signals come in arrays of their own. A number is a status.
static int append_exit_statuses(cv_bus_message *m, const char *name, const char *value) {
    OwnedStrings words;
    int r = strv_split(Out(words), value, nullptr, EXTRACT_UNQUOTE);
    if (r < 0)
        return r == -ENOMEM ? log_oom() : log_error_errno(r, "Invalid syntax in %s: %s", name, value);
    SettingRecord record(m, name, "(aiai)");
    record.open('r', "aiai");
    // Two passes over the same words fill the two arrays, statuses first. "1 SIGTERM" gives [1] in
    // the first pass and [15] in the second.
    for (const bool signals : {false, true}) {
        record.open('a', "i");
        for (const char *word : each_string(words)) {
            int number = exit_status_from_string(word);
            // A word that exit_status_from_string() doesn't know counts as a signal. The first
            // pass skips those words, the second skips the statuses.
            if (signals != (number < 0))
                continue;
            if (signals)
                number = signal_from_string(word);
            // Only the signal pass can get here with a negative number. The record is left with
            // open containers then, so the message is of no use after this error.
            if (number < 0)
                return log_error_errno(number, "Invalid status or signal %s in %s: %m", word, name);
            record.add("i", number);
        }
        // Closes the inner array alone; the structure around it has to stay open for the second
        // one.
        record.close();
    }
    return record.done();
}

static int bus_append_open_file(cv_bus_message *m, const char *name, const char *value) {
    OwnedOpenFile file;
    const int r = open_file_parse(value, Out(file));
    // The 1 is the number of array elements. The flags are widened because "t" takes 64 bits from
    // the argument list.
    return r < 0 ? log_error_errno(r, "Failed to parse OpenFile= setting: %m")
                 : append_setting(m, name, "a(sst)", 1, file->path, file->fdname, uint64_t(file->flags));
}

// One setting becomes two in the message, TimeoutStartUSec and TimeoutStopUSec. A bad value is
// refused by the first call, before anything is appended, and the error then names
// TimeoutStartSec.
static int append_both_timeouts(cv_bus_message *m, const char *, const char *value) {
    TRY(bus_append_parse_sec_rename(m, "TimeoutStartSec", value));
    return bus_append_parse_sec_rename(m, "TimeoutStopSec", value);
}

// A name added here must suit its encoder: those of bus_append_parse_sec_rename() have to end in
// "Sec", or its check fails. Texts of bus_append_string() are passed on unread, so a wrong Type or
// Restart isn't noticed here.
static constexpr SettingNames service_settings[] = {
    {bus_append_string,
     {"PIDFile", "Type", "ExitType", "Restart", "RestartMode", "BusName", "NotifyAccess",
      "USBFunctionDescriptors", "USBFunctionStrings", "OOMPolicy", "TimeoutStartFailureMode",
      "TimeoutStopFailureMode", "FileDescriptorStorePreserve"}},
    {bus_append_parse_boolean,
     {"PermissionsStartOnly", "RootDirectoryStartOnly", "RemainAfterExit", "GuessMainPID"}},
    {bus_append_parse_sec_rename,
     {"RestartSec", "RestartMaxDelaySec", "TimeoutStartSec", "TimeoutStopSec", "TimeoutAbortSec",
      "RuntimeMaxSec", "RuntimeRandomizedExtraSec", "WatchdogSec"}},
    {append_both_timeouts, {"TimeoutSec"}},
    {bus_append_safe_atou, {"FileDescriptorStoreMax", "RestartSteps"}},
    {bus_append_exec_command,
     {"ExecCondition", "ExecStartPre", "ExecStart", "ExecStartPost", "ExecReload", "ExecStop", "ExecStopPost",
      "ExecConditionEx", "ExecStartPreEx", "ExecStartEx", "ExecStartPostEx", "ExecReloadEx", "ExecStopEx",
      "ExecStopPostEx"}},
    {append_exit_statuses, {"RestartPreventExitStatus", "RestartForceExitStatus", "SuccessExitStatus"}},
    {bus_append_open_file, {"OpenFile"}},
};
int bus_append_service_property(cv_bus_message *m, const char *name, const char *value) {
    return append_listed(service_settings, m, name, value);
}

// ---- Sockets ----

static int append_listener(cv_bus_message *m, const char *name, const char *value) {
    // What follows "Listen" becomes the kind: ListenStream=/run/x is sent as the element
    // ("Stream", "/run/x"). The names share one list, so an empty value for one of them sends the
    // empty list for them all.
    return append_element_if(*value, m, "Listen", "a(ss)", startswith(name, "Listen"), value);
}

// TimeoutSec is a single setting of sockets and goes out as TimeoutUSec, while the table of
// services splits it in two. The names for append_listener() must begin with "Listen", as the kind
// is cut from them.
static constexpr SettingNames socket_settings[] = {
    {bus_append_parse_boolean,
     {"Accept", "FlushPending", "Writable", "KeepAlive", "NoDelay", "FreeBind", "Transparent", "Broadcast",
      "PassCredentials", "PassSecurity", "PassPacketInfo", "ReusePort", "RemoveOnStop",
      "SELinuxContextFromNet"}},
    {bus_append_safe_atoi, {"Priority", "IPTTL", "Mark"}},
    {bus_append_ip_tos_from_string, {"IPTOS"}},
    {bus_append_safe_atou,
     {"Backlog", "MaxConnections", "MaxConnectionsPerSource", "KeepAliveProbes", "TriggerLimitBurst",
      "PollLimitBurst"}},
    {bus_append_parse_mode, {"SocketMode", "DirectoryMode"}},
    {bus_append_safe_atoi64, {"MessageQueueMaxMessages", "MessageQueueMessageSize"}},
    {bus_append_parse_sec_rename,
     {"TimeoutSec", "KeepAliveTimeSec", "KeepAliveIntervalSec", "DeferAcceptSec", "TriggerLimitIntervalSec",
      "PollLimitIntervalSec"}},
    {bus_append_parse_size, {"ReceiveBuffer", "SendBuffer", "PipeSize"}},
    {bus_append_exec_command, {"ExecStartPre", "ExecStartPost", "ExecReload", "ExecStopPre", "ExecStopPost"}},
    {bus_append_string,
     {"SmackLabel", "SmackLabelIPIn", "SmackLabelIPOut", "TCPCongestion", "BindIPv6Only", "BindToDevice",
      "FileDescriptorName", "SocketUser", "SocketGroup", "Timestamping"}},
    {append_words, {"Symlinks"}},
    {bus_append_parse_ip_protocol, {"SocketProtocol"}},
    {append_listener,
     {"ListenStream", "ListenDatagram", "ListenSequentialPacket", "ListenNetlink", "ListenSpecial",
      "ListenMessageQueue", "ListenFIFO", "ListenUSBFunction"}},
};
// The table has just the plain command names, yet a command with further flags still leaves as its
// "Ex" form, since the encoder changes the name itself.
int bus_append_socket_property(cv_bus_message *m, const char *name, const char *value) {
    return append_listed(socket_settings, m, name, value);
}

// ---- Stopping ----

static constexpr SettingNames kill_settings[] = {
    {bus_append_string, {"KillMode"}},
    {bus_append_parse_boolean, {"SendSIGHUP", "SendSIGKILL"}},
    {bus_append_signal_from_string,
     {"KillSignal", "RestartKillSignal", "FinalKillSignal", "WatchdogSignal", "ReloadSignal"}},
};
// Signals are turned into numbers here, while KillMode travels as text.
int bus_append_kill_property(cv_bus_message *m, const char *name, const char *value) {
    return append_listed(kill_settings, m, name, value);
}
