// What the service manager gets for the settings that users type, and what users are told about bad ones.
#include "shared/bus/unit-assignments.h"

#include "fundamental/result.h"
#include "tests/libcorvane/cv-bus/bus-pair.h"
#include "tests/support/captured-output.h"
#include "tests/support/message-text.h"

#include <gmock/gmock.h>
#include <span>
#include <sys/mman.h>

namespace {

using testing::HasSubstr;

// A method call whose body is an array of names and variants. The constructor leaves the array
// open, so the code under test can append records to it; settings() then closes it and turns the
// records into text. The message is declared after the buses and is therefore released before
// them.
struct Request {
    BusPair buses;
    OwnedMessage m;

    Request() {
        EXPECT_GE(cv_bus_message_new_method_call(buses.client.get(), Out(m), nullptr, "/", "x.Y", "Z"), 0);
        EXPECT_GE(cv_bus_message_open_container(m.get(), 'a', "(sv)"), 0);
    }
    // Can be called once, after everything has been appended, as it closes the array and seals the
    // message.
    std::string settings() {
        EXPECT_GE(cv_bus_message_close_container(m.get()), 0);
        // A message can be read only once it is sealed, and rewinding it completely puts the
        // reader back in front of the array.
        EXPECT_GE(cv_bus_message_seal(m.get(), 1, 0), 0);
        EXPECT_GE(cv_bus_message_rewind(m.get(), true), 0);
        EXPECT_GT(cv_bus_message_enter_container(m.get(), 'a', "(sv)"), 0);
        std::string all;
        // Entering a record gives 0 at the end of the array, which ends the loop. The name has to
        // be read first, because only then is the variant next, and its type is needed to enter
        // it.
        while (cv_bus_message_enter_container(m.get(), 'r', "sv") > 0) {
            const char *name, *type;
            EXPECT_GT(cv_bus_message_read(m.get(), "s", &name), 0);
            EXPECT_GT(cv_bus_message_peek_type(m.get(), nullptr, &type), 0);
            EXPECT_GT(cv_bus_message_enter_container(m.get(), 'v', type), 0);
            // Records are joined with "; ", each as name, type and value, such as
            // "TimeoutStartUSec t 90000000; TimeoutStopUSec t 90000000".
            all += (all.empty() ? "" : "; ") + std::string(name) + " " + type + " " + text_of_values(m.get());
            // First out of the variant, then out of the record; otherwise the next record couldn't
            // be entered.
            EXPECT_GT(cv_bus_message_exit_container(m.get()), 0);
            EXPECT_GT(cv_bus_message_exit_container(m.get()), 0);
        }
        return all;
    }
};

// The records, or what the user is told.
std::string sent(UnitType type, const char *assignment, bool *ret_refused) {
    Request request;
    const std::string complaint = errors_of(
        [&] { *ret_refused = bus_append_unit_property_assignment(request.m.get(), type, assignment) < 0; });
    // A refusal has to come with a message and a success without one, so neither a silent failure
    // nor a needless complaint passes.
    EXPECT_EQ(*ret_refused, !complaint.empty()) << assignment << ": " << complaint;
    return *ret_refused ? complaint : request.settings();
}

// The outcome is the whole text of the records if the assignment is accepted, but just a part of
// the message if it is refused.
struct Case {
    const char *assignment, *outcome;
};
void expect_sent(UnitType type, std::span<const Case> cases) {
    for (const auto &[assignment, outcome] : cases) {
        bool refused;
        const std::string text = sent(type, assignment, &refused);
        // An empty outcome means that the assignment is accepted and sends nothing. It must not
        // reach HasSubstr, as an empty text is part of any message and each refusal would pass.
        if (refused && *outcome)
            EXPECT_THAT(text, HasSubstr(outcome)) << assignment;
        else
            EXPECT_EQ(text, outcome) << assignment;
    }
}

// The first "=" separates name and value, so "Description=a=b" sends 'a=b'. Names are matched by
// case, and an empty name is merely unknown, while a text without "=" is no assignment at all.
TEST(UnitAssignments, EveryUnit) {
    // Times are sent in microseconds under a name ending in USec: 5min is 300 s, or 300000000. An
    // exit status has to fit 0 to 255, and an empty one sends -1. Conditions carry the name,
    // whether "|" was given, whether "!" was given, and the rest. The "|" has to come first: in
    // "!|/etc/x" it stays part of the path. An empty list setting still sends an empty array.
    static constexpr Case any_unit[] = {
        {"Description=", "Description s ''"},
        {"Description=a=b", "Description s 'a=b'"},
        {"=x", "Unknown assignment: =x"},
        {"Description", "Not an assignment: Description"},
        {"description=x", "Unknown assignment: description=x"},
        {"Delegate=yes", "Unknown assignment: Delegate=yes"},
        {"After=a.service 'b c.service'", "After as ['a.service' 'b c.service']"},
        {"WantedBy=", "WantedBy as []"},
        {"After='a", "Invalid syntax: 'a"},
        {"JobTimeoutSec=5min", "JobTimeoutUSec t 300000000"},
        {"JobTimeoutSec=soon", "Failed to parse JobTimeoutSec=soon: Invalid argument"},
        {"StartLimitBurst=0x10", "StartLimitBurst u 16"},
        {"AllowIsolate=maybe", "Failed to parse AllowIsolate: maybe"},
        {"SuccessActionExitStatus=", "SuccessActionExitStatus i -1"},
        {"SuccessActionExitStatus=255", "SuccessActionExitStatus i 255"},
        {"FailureActionExitStatus=256", "Failed to parse FailureActionExitStatus=256"},
        {"ConditionPathExists=|!/etc/x", "Conditions a(sbbs) [('ConditionPathExists' true true '/etc/x')]"},
        {"ConditionPathExists=!|/etc/x", "Conditions a(sbbs) [('ConditionPathExists' false true '|/etc/x')]"},
        {"ConditionPathExists=", "Conditions a(sbbs) []"},
        {"AssertPathExists=!/x", "Asserts a(sbbs) [('AssertPathExists' false true '/x')]"},
    };
    // A target doesn't know Delegate, which the slice in ControlGroups accepts: the type decides
    // which names are tried.
    expect_sent(UNIT_TARGET, any_unit);
}

TEST(UnitAssignments, TimersPathsAndMounts) {
    // Settings of one kind share a property, and each record names the setting it came from. A
    // number without a unit counts as seconds, so AccuracySec=1 gives 1000000.
    static constexpr Case timers[] = {
        {"OnBootSec=5min", "TimersMonotonic a(st) [('OnBootSec' 300000000)]"},
        {"OnBootSec=", "TimersMonotonic a(st) []"},
        {"OnBootSec=x", "Failed to parse OnBootSec=x: Invalid argument"},
        {"OnCalendar=daily", "TimersCalendar a(ss) [('OnCalendar' 'daily')]"},
        {"AccuracySec=1", "AccuracyUSec t 1000000"},
        {"Nice=5", "Unknown assignment: Nice=5"},
        {"SetCredential=token:secret", "Unknown assignment: SetCredential"},
    };
    expect_sent(UNIT_TIMER, timers);
    // Modes are octal: 0750 is 7*64 + 5*8 = 488, and 8 is no octal digit.
    static constexpr Case paths[] = {
        {"PathChanged=/etc/foo", "Paths a(ss) [('PathChanged' '/etc/foo')]"},
        {"PathChanged=", "Paths a(ss) []"},
        {"DirectoryMode=0750", "DirectoryMode u 488"},
        {"DirectoryMode=8", "Failed to parse DirectoryMode=8: "},
    };
    expect_sent(UNIT_PATH, paths);
    // A mount has one timeout, whereas the same TimeoutSec sends two properties for a service.
    // ReadwriteOnly shows that a property may be spelled differently from its setting.
    static constexpr Case mounts[] = {
        {"TimeoutSec=10", "TimeoutUSec t 10000000"},
        {"ReadwriteOnly=yes", "ReadWriteOnly b true"},
    };
    expect_sent(UNIT_MOUNT, mounts);
    static constexpr Case automounts[] = {
        {"TimeoutIdleSec=1", "TimeoutIdleUSec t 1000000"},
    };
    expect_sent(UNIT_AUTOMOUNT, automounts);
    static constexpr Case scopes[] = {
        {"TimeoutStopSec=5min", "TimeoutStopUSec t 300000000"},
    };
    expect_sent(UNIT_SCOPE, scopes);
}

// Commands are sent in one of two forms. The plain one has path, arguments and a flag for ignored
// failure, which is enough for the prefix "-". Other prefixes that change how the command runs
// need the form with a list of flag names, and the property then ends in "Ex". A setting that
// already ends in "Ex" uses that form even with no flags.
TEST(UnitAssignments, Commands) {
    // In "!!-:/x" the prefixes give 'ambient', 'ignore-failure' and 'no-env-expand', but the list
    // is sent in a fixed order. A prefix that can't be combined with an earlier one ends the
    // prefixes: after "+" the "!" belongs to the path, and of "!!!" the third does. With "@" the
    // word after the path becomes the first argument, so "@/bin/sh" alone has no arguments and
    // sends an empty list. Quotes and escapes are resolved, but $HOME is sent as typed.
    static constexpr Case cases[] = {
        {"ExecStart=", "ExecStart a(sasb) []"},
        {"ExecStart=-", "ExecStart a(sasb) []"},
        {"ExecStart=-/bin/false x", "ExecStart a(sasb) [('/bin/false' ['/bin/false' 'x'] true)]"},
        {"ExecStart=/bin/echo 'a b' c\\x20d $HOME",
         "ExecStart a(sasb) [('/bin/echo' ['/bin/echo' 'a b' 'c d' '$HOME'] false)]"},
        {"ExecStart=+/bin/true", "ExecStartEx a(sasas) [('/bin/true' ['/bin/true'] ['privileged'])]"},
        {"ExecStop=!!-:/x",
         "ExecStopEx a(sasas) [('/x' ['/x'] ['ignore-failure' 'ambient' 'no-env-expand'])]"},
        {"ExecStart=-!/x", "ExecStartEx a(sasas) [('/x' ['/x'] ['ignore-failure' 'no-setuid'])]"},
        {"ExecStart=+!/x", "ExecStartEx a(sasas) [('!/x' ['!/x'] ['privileged'])]"},
        {"ExecStart=!!!--/x", "ExecStartEx a(sasas) [('!--/x' ['!--/x'] ['ambient'])]"},
        {"ExecStartEx=/bin/true", "ExecStartEx a(sasas) [('/bin/true' ['/bin/true'] [])]"},
        {"ExecStart=@/bin/sh sh -c true", "ExecStart a(sasb) [('/bin/sh' ['sh' '-c' 'true'] false)]"},
        {"ExecStart=@/bin/sh", "ExecStart a(sasb) []"},
        {"ExecStart=@", "ExecStart a(sasb) []"},
        {"ExecStart=@'/bin/sh", "Failed to parse path: Invalid argument"},
        {"ExecStart=/bin/sh 'a", "Failed to parse command line: Invalid argument"},
    };
    expect_sent(UNIT_SERVICE, cases);
    // Commands of sockets follow the same rules, including the change to the "Ex" form.
    static constexpr Case socket[] = {
        {"ExecStopPre=/x", "ExecStopPre a(sasb) [('/x' ['/x'] false)]"},
        {"ExecStopPost=!/x", "ExecStopPostEx a(sasas) [('/x' ['/x'] ['no-setuid'])]"}};
    expect_sent(UNIT_SOCKET, socket);
}

TEST(UnitAssignments, ServicesAndSockets) {
    // Statuses and signals are typed in one list but sent as two: DATAERR is status 65, while
    // SIGTERM and HUP are signals 15 and 1. TimeoutSec is handled as the start timeout and then
    // the stop timeout, which is why its error names TimeoutStartSec. An empty name in OpenFile
    // becomes the last part of the path, here 'app', and the two options add up to 10. RTMIN+2 is
    // 36 because glibc's first real-time signal is 34.
    static constexpr Case services[] = {
        {"SuccessExitStatus=1 2 SIGTERM 'HUP' DATAERR", "SuccessExitStatus (aiai) ([1 2 65] [15 1])"},
        {"RestartPreventExitStatus=", "RestartPreventExitStatus (aiai) ([] [])"},
        {"SuccessExitStatus=300", "Invalid status or signal 300 in SuccessExitStatus: "},
        {"SuccessExitStatus='1", "Invalid syntax in SuccessExitStatus: '1"},
        {"TimeoutSec=90", "TimeoutStartUSec t 90000000; TimeoutStopUSec t 90000000"},
        {"TimeoutSec=x", "Failed to parse TimeoutStartSec=x: Invalid argument"},
        {"OpenFile=/var/log/app::append,graceful", "OpenFile a(sst) [('/var/log/app' 'app' 10)]"},
        {"OpenFile=/a:b:c", "Failed to parse OpenFile= setting: "},
        {"KillSignal=SIGKILL", "KillSignal i 9"},
        {"KillSignal=RTMIN+2", "KillSignal i 36"},
        {"KillSignal=GILL", "Failed to parse KillSignal: GILL"},
        {"SendSIGHUP=maybe", "Failed to parse SendSIGHUP: maybe"},
        {"Backlog=5", "Unknown assignment: Backlog=5"},
    };
    expect_sent(UNIT_SERVICE, services);
    // ReceiveBuffer counts in steps of 1024, so 1M is 1048576. MessageQueueMaxMessages has a
    // signed type and takes -1. Protocols have to be known ones: udplite is 136, but 250 is
    // refused even as a number.
    static constexpr Case sockets[] = {
        {"TimeoutSec=90", "TimeoutUSec t 90000000"},
        {"ListenStream=0.0.0.0:80", "Listen a(ss) [('Stream' '0.0.0.0:80')]"},
        {"ListenFIFO=", "Listen a(ss) []"},
        {"ReceiveBuffer=1M", "ReceiveBuffer t 1048576"},
        {"MessageQueueMaxMessages=-1", "MessageQueueMaxMessages x -1"},
        {"SocketProtocol=udplite", "SocketProtocol i 136"},
        {"SocketProtocol=250", "Failed to parse SocketProtocol: 250"},
        {"IPTOS=low-delay", "IPTOS i 16"},
    };
    expect_sent(UNIT_SOCKET, sockets);
}

// Several values are numbers in disguise. UMask is octal, so 0027 is 2*8 + 7 = 23. TimerSlackNSec
// is sent in nanoseconds, unlike other times, so 50us is 50000. MountFlags=slave is the kernel's
// MS_SLAVE, 1 << 19. For SystemCallErrorNumber, "kill" is no errno and is sent as one less than
// the greatest int.
TEST(UnitAssignments, Processes) {
    // Credentials are sent as bytes, because their data may hold a zero, as in "a\x00b". "token:"
    // has empty data, but "token" has none and is refused. LoadCredential splits at the first
    // colon only and uses the name as path if there is none. StandardInputText gets a newline
    // appended, so an empty text is the single byte 10, while StandardInputData is sent as
    // decoded. LimitNOFILE=1024:4096 has the soft limit first but sends the hard one first, under
    // the plain name; a soft limit above the hard one is refused.
    static constexpr Case cases[] = {
        {"Environment=A=1 \"B=two words\" C=\\t", "Environment as ['A=1' 'B=two words' 'C=\t']"},
        {"ReadWritePaths=", "ReadWritePaths as []"},
        {"UMask=0027", "UMask u 23"},
        {"SystemCallErrorNumber=EPERM", "SystemCallErrorNumber i 1"},
        {"SystemCallErrorNumber=kill", "SystemCallErrorNumber i 2147483646"},
        {"SystemCallErrorNumber=EGG", "Failed to parse SystemCallErrorNumber: EGG"},
        {"LogRateLimitIntervalSec=30s", "LogRateLimitIntervalUSec t 30000000"},
        {"TimerSlackNSec=50us", "TimerSlackNSec t 50000"},
        {"Nice=20", "Failed to parse Nice=20: Numerical result out of range"},
        {"MountFlags=slave", "MountFlags t 524288"},

        {"EnvironmentFile=-/etc/default/x", "EnvironmentFiles a(sb) [('/etc/default/x' true)]"},
        {"EnvironmentFile=", "EnvironmentFiles a(sb) []"},
        {"SetCredential=token:a\\x00b", "SetCredential a(say) [('token' [97 0 98])]"},
        {"SetCredential=token:", "SetCredential a(say) [('token' [])]"},
        {"SetCredential=token", "Missing argument to SetCredential=."},
        {"SetCredentialEncrypted=t:YW Jj", "SetCredentialEncrypted a(say) [('t' [97 98 99])]"},
        {"SetCredentialEncrypted=t:?", "Failed to base64 decode encrypted credential: "},
        {"LoadCredential=cert", "LoadCredential a(ss) [('cert' 'cert')]"},
        {"LoadCredential=cert:", "LoadCredential a(ss) [('cert' 'cert')]"},
        {"LoadCredential=cert:/etc/ssl/c:1.pem", "LoadCredential a(ss) [('cert' '/etc/ssl/c:1.pem')]"},
        {"ImportCredential=a.*", "ImportCredential as ['a.*']"},
        {"LogExtraFields=A=b", "LogExtraFields aay [[65 61 98]]"},
        {"LogFilterPatterns=~a b", "LogFilterPatterns a(bs) [(false 'a b')]"},
        {"StandardOutput=append:/var/log/x", "StandardOutputFileToAppend s '/var/log/x'"},
        {"StandardInput=fd:a", "StandardInputFileDescriptorName s 'a'"},
        {"StandardError=journal", "StandardError s 'journal'"},
        {"StandardInputText=a\\t", "StandardInputText ay [97 9 10]"},
        {"StandardInputText=", "StandardInputText ay [10]"},
        {"StandardInputText=\\", "Failed to unescape text '\\': "},
        {"StandardInputData=YWJj", "StandardInputData ay [97 98 99]"},
        {"LimitNOFILE=1024:4096", "LimitNOFILE t 4096; LimitNOFILESoft t 1024"},
        {"LimitNOFILE=5:4", "Failed to parse resource limit: 5:4"},
        {"LimitX=5", "Unknown assignment: LimitX=5"},
        {"CPUAffinity=0-1 9", "CPUAffinity ay [3 2 0 0 0 0 0 0]"},
        {"CPUAffinity=numa", "CPUAffinityFromNUMA b true"},
        {"CPUAffinity=x", "Failed to parse CPUAffinity value: x"},
        {"NUMAPolicy=bind", "NUMAPolicy i 2"},
        {"NUMAPolicy=x", "Failed to parse NUMAPolicy value: x"},
        {"NUMAMask=3", "NUMAMask ay [8 0 0 0 0 0 0 0]"},
        {"AppArmorProfile=-p", "AppArmorProfile (bs) (true 'p')"},
        {"CapabilityBoundingSet=~CAP_SYS_ADMIN", "CapabilityBoundingSet t 18446744073707454463"},
        {"SystemCallFilter=~@mount 'write:kill'", "SystemCallFilter (bas) (false ['@mount' 'write:kill'])"},
        {"SystemCallFilter=", "SystemCallFilter (bas) (true [])"},
        {"RestrictAddressFamilies=", "RestrictAddressFamilies (bas) (false [])"},
        {"RestrictAddressFamilies=none", "RestrictAddressFamilies (bas) (true [])"},
        {"RestrictAddressFamilies=~AF_UNIX", "RestrictAddressFamilies (bas) (false ['AF_UNIX'])"},
        {"RestrictNamespaces=", "RestrictNamespaces t 2114060288"},
        {"RestrictNamespaces=yes", "RestrictNamespaces t 0"},
        {"RestrictNamespaces=no", "RestrictNamespaces t 2114060288"},
        {"RestrictNamespaces=~net", "RestrictNamespaces t 1040318464"},
        {"RestrictNamespaces=~moon", "Failed to parse RestrictNamespaces value moon."},
    };
    // CPU and node sets are bit masks, lowest byte first: CPUs 0 and 1 give 1 + 2 = 3 in the first
    // byte, and CPU 9 is bit 1 of the second. RestrictNamespaces sends the namespaces that remain
    // allowed: "yes" leaves 0, "no" all of them, and "~net" all but CLONE_NEWNET, 2114060288 -
    // 1073741824 = 1040318464. "~CAP_SYS_ADMIN" clears bit 21 of 64 set ones. In filters the flag
    // is true for a list of what is allowed, so RestrictAddressFamilies=none is a true flag with
    // an empty list.
    expect_sent(UNIT_SERVICE, cases);
}

// Many of these values are parts separated by colons, in words separated by spaces. A colon inside
// a part has to be quoted or escaped, as in "/b\:c", and a leading "-" sets the flag for a missing
// source.
TEST(UnitAssignments, MountsAndImages) {
    // In BindPaths a missing target is the source itself. Mounts are recursive unless "norbind" is
    // given: 16384 is MS_REC, and empty options mean the same. RootHash takes a path or at least
    // 16 bytes in hex, so 15 bytes are too short. Image options go to the partition 'root' if no
    // other is named: "/b\:c:/d:ro" ends in ('root' 'ro').
    static constexpr Case cases[] = {
        {"BindPaths=/a /b:/c  -/d:/e:norbind ",
         "BindPaths a(ssbt) [('/a' '/a' false 16384) ('/b' '/c' false 16384) ('/d' '/e' true 0)]"},
        {"BindPaths='/a b':/c:rbind /d:/e: /f",
         "BindPaths a(ssbt) [('/a b' '/c' false 16384) ('/d' '/e' false 16384) ('/f' '/f' false 16384)]"},
        {"BindPaths=/a:", "Missing argument after ':': /a:"},
        {"BindPaths=/a:/b:ro", "Unknown options: /a:/b:ro"},
        {"BindPaths='/a", "Failed to parse argument: Invalid argument"},
        {"BindReadOnlyPaths=", "BindReadOnlyPaths a(ssbt) []"},
        {"TemporaryFileSystem=/run:size=10M,mode=0:x /tmp",
         "TemporaryFileSystem a(ss) [('/run' 'size=10M,mode=0:x') ('/tmp' '')]"},
        {"TemporaryFileSystem=''", "Failed to parse argument: ''"},

        {"RootHash=000102030405060708090a0b0c0d0E0f", "RootHash ay [0 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15]"},
        {"RootHash=000102030405060708090a0b0c0d0e",
         "RootHash= '000102030405060708090a0b0c0d0e' is too short: "},
        {"RootHash=x", "Failed to decode RootHash= 'x': "},
        {"RootHash=/x.roothash", "RootHashPath s '/x.roothash'"},
        {"RootHashSignature=base64:YWJj", "RootHashSignature ay [97 98 99]"},
        {"RootHashSignature=/x.p7s", "RootHashSignaturePath s '/x.p7s'"},
        {"RootHashSignature=YWJj", "'YWJj', not a path but doesn't start with 'base64:': Invalid argument"},
        {"RootImageOptions=ro usr:noexec", "RootImageOptions a(ss) [('root' 'ro') ('usr' 'noexec')]"},
        {"RootImageOptions=", "RootImageOptions a(ss) []"},
        {"MountImages=/img.raw:/mnt:root:ro,nodev:usr:noexec /b\\:c:/d:ro",
         "MountImages a(ssba(ss)) [('/img.raw' '/mnt' false [('root' 'ro,nodev') ('usr' 'noexec')]) ('/b:c' "
         "'/d' false [('root' 'ro')])]"},
        {"MountImages=/img.raw", "Missing argument after ':': /img.raw"},
        {"MountImages=/a\\q:/b", "Failed to parse MountImages= property: /a\\q:/b"},
        {"ExtensionImages=-/ext.raw /b:usr:ro",
         "ExtensionImages a(sba(ss)) [('/ext.raw' true []) ('/b' false [('usr' 'ro')])]"},

        {"StateDirectory=foo bar:baz",
         "StateDirectory as ['foo']; StateDirectorySymlink a(sst) [('bar' 'baz' 0)]"},
        {"StateDirectory=a//b/", "StateDirectory as ['a/b']"},
        {"LogsDirectory=a:b//c", "LogsDirectorySymlink a(sst) [('a' 'b/c' 0)]"},
        {"StateDirectory=", ""},
        {"StateDirectory='a", "Failed to parse argument: Invalid argument"},
    };
    // "foo bar:baz" is split over two properties, since a name with a colon asks for a symlink. A
    // property without entries isn't sent, so "a:b//c" gives the symlink alone and an empty
    // StateDirectory gives nothing. Repeated and trailing slashes are removed.
    expect_sent(UNIT_SERVICE, cases);
}

// Percentages of memory and tasks go to a property of their own, ending in "Scale", as a share of
// 2^32: 50% is 2147483648. 100% would not fit 32 bits and is sent as 4294967295. CPUQuota is CPU
// time per second instead and may exceed one CPU: 250% is 2500000 microseconds.
TEST(UnitAssignments, ControlGroups) {
    // An empty value restores a default that depends on the setting: no limit for MemoryMax, which
    // is the greatest 64-bit number, but 0 for MemoryLow. CPUWeight=idle is sent as 0, yet a typed
    // 0 is refused. MemoryMax counts in steps of 1024 and IOReadBandwidthMax in steps of 1000, so
    // there 1M is 1000000.
    static constexpr Case cases[] = {
        {"MemoryMax=50%", "MemoryMaxScale u 2147483648"},
        {"MemoryMax=1G", "MemoryMax t 1073741824"},
        {"MemoryMax=infinity", "MemoryMax t 18446744073709551615"},
        {"MemoryMax=", "MemoryMax t 18446744073709551615"},
        {"MemoryMax=150%", "Failed to parse MemoryMax=150%: "},
        {"MemoryLow=", "MemoryLow t 0"},
        {"TasksMax=100", "TasksMax t 100"},
        {"TasksMax=100%", "TasksMaxScale u 4294967295"},
        {"TasksMax=1K", "Failed to parse TasksMax=1K: Invalid argument"},
        {"CPUQuota=20%", "CPUQuotaPerSecUSec t 200000"},
        {"CPUQuota=250%", "CPUQuotaPerSecUSec t 2500000"},
        {"CPUQuota=", "CPUQuotaPerSecUSec t 18446744073709551615"},
        {"CPUQuota=0%", "CPU quota too small."},
        {"CPUQuota=2", "CPU quota '2' invalid."},
        {"CPUQuotaPeriodSec=10ms", "CPUQuotaPeriodUSec t 10000"},
        {"CPUWeight=idle", "CPUWeight t 0"},
        {"CPUWeight=0", "Failed to parse CPUWeight=0: "},
        {"AllowedCPUs=1", "AllowedCPUs ay [2 0 0 0 0 0 0 0]"},
        {"ManagedOOMMemoryPressureLimit=50%", "ManagedOOMMemoryPressureLimit u 2147483648"},
        {"Delegate=yes", "Delegate b true"},
        {"Delegate=cpu memory", "DelegateControllers as ['cpu' 'memory']"},

        {"DeviceAllow=/dev/null rw", "DeviceAllow a(ss) [('/dev/null' 'rw')]"},
        {"DeviceAllow=char-pts", "DeviceAllow a(ss) [('char-pts' '')]"},
        {"DeviceAllow=", "DeviceAllow a(ss) []"},
        {"IOReadBandwidthMax=/dev/sda 1M", "IOReadBandwidthMax a(st) [('/dev/sda' 1000000)]"},
        {"IOWriteIOPSMax=/dev/sda infinity", "IOWriteIOPSMax a(st) [('/dev/sda' 18446744073709551615)]"},
        {"IOReadBandwidthMax=/dev/sda", "Failed to parse IOReadBandwidthMax value /dev/sda."},
        {"IOReadBandwidthMax=/dev/sda x", "Failed to parse byte value x: Invalid argument"},
        {"IODeviceWeight=/dev/sda x", "Failed to parse IODeviceWeight value x: Invalid argument"},
        {"IODeviceLatencyTargetSec=", "IODeviceLatencyTargetUSec a(st) []"},
        {"IODeviceLatencyTargetSec=/dev/sda 5ms", "IODeviceLatencyTargetUSec a(st) [('/dev/sda' 5000)]"},

        {"IPAddressDeny=any",
         "IPAddressDeny a(iayu) [(2 [0 0 0 0] 0) (10 [0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0] 0)]"},
        {"IPAddressAllow=10.0.0.0/8 fe80::1",
         "IPAddressAllow a(iayu) [(2 [10 0 0 0] 8) (10 [254 128 0 0 0 0 0 0 0 0 0 0 0 0 0 1] 128)]"},
        {"IPAddressAllow=", "IPAddressAllow a(iayu) []"},
        {"IPAddressAllow=any 10.0.0.1", "Failed to parse IP address prefix: any"},
        {"SocketBindAllow=ipv4:tcp:80-89", "SocketBindAllow a(iiqq) [(2 6 10 80)]"},
        {"SocketBindDeny=", "SocketBindDeny a(iiqq) []"},
        {"SocketBindDeny=x", "Failed to parse SocketBindDeny"},
        {"BPFProgram=egress:/sys/fs/bpf/a:b", "BPFProgram a(ss) [('egress' '/sys/fs/bpf/a:b')]"},
        {"NFTSet=cgroup:inet:filter:set1 user:ip:a:b",
         "NFTSet a(iiss) [(3 1 'filter' 'set1') (4 2 'a' 'b')]"},
        {"NFTSet=address:inet:filter:set1", "Failed to parse NFTSet"},
        {"NFTSet=cgroup:inet:filter", "Failed to parse NFTSet"},
        {"NFTSet=cgroup:inet:filter:set1:x", "Failed to parse NFTSet"},
    };
    // Addresses are sent as family, bytes and prefix length. "any" covers IPv4 and IPv6 with
    // length 0 but has to be the whole value, and an address without a prefix gets the full
    // length, 128 for fe80::1. Ports are sent as count and first port: 80-89 is 10 and 80. NFTSet
    // needs exactly four parts, while BPFProgram splits at the first colon, so its path may
    // contain more.
    expect_sent(UNIT_SLICE, cases);
}

// What users and the log see of a credential whose data can't be read.
TEST(UnitAssignments, SecretsStayOutOfMessages) {
    // The data fails in different places: at an unknown escape after the colon, at the missing
    // colon, and at a lone backslash without any colon.
    for (const char *assignment :
         {"SetCredential=token:sesame\\q", "SetCredential=sesame", "SetCredential=sesame\\"}) {
        bool refused;
        const std::string complaint = sent(UNIT_SERVICE, assignment, &refused);
        // The message still has to name the setting, so that users can find the mistake.
        EXPECT_THAT(complaint, HasSubstr("SetCredential="));
        EXPECT_THAT(complaint, testing::Not(HasSubstr("sesame")));
    }
}

TEST(UnitAssignments, ListsEndAtTheFirstError) {
    Request request;
    // The second entry is refused. CollectMode comes after it and would appear among the settings
    // if the loop went on.
    const char *list[] = {"Description=a", "AllowIsolate=maybe", "CollectMode=b", nullptr};
    const std::string complaints = errors_of([&] {
        EXPECT_EQ(
            bus_append_unit_property_assignment_many(request.m.get(), UNIT_TARGET, const_cast<char **>(list)),
            -EINVAL);
    });
    EXPECT_THAT(complaints, HasSubstr("AllowIsolate"));
    // What was appended before the error stays in the request, so a caller that gets an error
    // holds a partly filled message.
    EXPECT_EQ(request.settings(), "Description s 'a'");
}

TEST(UnitAssignments, ScopesTakeProcesses) {
    Request request;
    const auto append = [&](const PidRef *process) {
        return bus_append_scope_pidref(request.m.get(), process);
    };
    // Nothing looks the number up, so no process 1234 has to exist. The memfd takes the place of a
    // process descriptor because it has contents, by which the text of the message shows that this
    // very file was sent.
    const PidRef none, plain = {.pid = 1234},
                       held = {.pid = 1234, .fd = memfd_create("process", MFD_CLOEXEC)};
    EXPECT_EQ(write(held.fd, "the process", 11), 11);
    // No process and a PidRef without a number are both refused, and neither leaves a record
    // behind.
    EXPECT_EQ(append(nullptr), -ESRCH);
    EXPECT_EQ(append(&none), -ESRCH);
    EXPECT_GE(append(&plain), 0);
    EXPECT_GE(append(&held), 0);
    // With a descriptor, the descriptor is sent instead of the number, under another name and
    // type.
    EXPECT_EQ(request.settings(), "PIDs au [1234]; PIDFDs ah [the process]");
    close(held.fd);
}

} // namespace
