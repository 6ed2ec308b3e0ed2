// How processes run: over the bus, in the unit's file, and back.
#include "core/bus/object-tables.h"
#include "core/bus/unit-settings.h"
#include "core/execution/execution-queries.h"
#include "core/execution/unit-credentials.h"
#include "core/unit-types/service.h"
#include "shared/confinement/system-call-filters.h"
#include "tests/core/bus/bus-settings.h"

#include <gmock/gmock.h>
#include <sched.h>
#include <sys/mount.h>

// Sends execution settings to a service over the bus and compares the lines for its unit file, or
// the message of the refusal, with what is expected. SetUp() makes the service, so the tests can
// call set() at once, and one unit serves a whole test, so that later calls meet the values of
// earlier ones. Where the text can't tell enough, settings() gives a look at the context itself.
// store() goes straight to the unit's setter, for values whose result code matters. Tests whose
// data doesn't suit plain arguments build their messages by hand.
static void *execution_settings(Unit *u) { return unit_get_exec_context(u); }

struct ExecutionSettings : SettingsReadBack<execution_settings> {
    ExecutionSettings() : SettingsReadBack(bus_exec_vtable) {}
    void SetUp() override { make<Service>("a.service"); }

    // Asks the unit under test anew at each call, so it shows the state after the latest set().
    const ExecContext &settings() const { return *unit_get_exec_context(u); }
    // A value that is only refused when it is stored.
    template <typename... Values> int store(const char *name, const char *types, Values... values) {
        BusError error;
        // The bare result is the point: 1 means stored, 0 that the name is not known, and a
        // negative number that the value is refused. The text for the file is not made or read
        // back.
        return UNIT_VTABLE(u)->bus_set_property(u, name, message(types, values...).get(), UNIT_RUNTIME,
                                                &error);
    }
};
using testing::HasSubstr;

TEST_F(ExecutionSettings, Numbers) {
    // Most names come with a refused and an accepted value, at the edge where there is one: a nice
    // value of -20 passes, 20 doesn't. SecureBits 5 has bits 0 and 2, noroot and no-setuid-fixup,
    // while 1 << 12 is a bit without a name. Numbers turn into names where the file has them, such
    // as 1 into EPERM; log levels and facilities stay numbers.
    for (const auto &[name, value, outcome] :
         std::initializer_list<std::tuple<const char *, int, const char *>>{
             {"Nice", 20, "Invalid Nice value: 20"},
             {"Nice", -20, "Nice=-20\n"},
             {"OOMScoreAdjust", 1001, "OOM score adjust value out of range"},
             {"OOMScoreAdjust", -1000, "OOMScoreAdjust=-1000\n"},
             {"CPUSchedulingPolicy", 4, "Invalid CPU scheduling policy: 4"},
             {"CPUSchedulingPolicy", SCHED_RR, "CPUSchedulingPolicy=rr\n"},
             {"CPUSchedulingPriority", 100, "Invalid CPU scheduling priority: 100"},
             {"CPUSchedulingPriority", 5, "CPUSchedulingPriority=5\n"},
             {"IOSchedulingPriority", 3, "IOSchedulingPriority=3\n"},
             {"IOSchedulingClass", 1, "IOSchedulingClass=realtime\n"},
             {"NUMAPolicy", 5, "Invalid NUMAPolicy value: 5"},
             {"NUMAPolicy", 2, "NUMAPolicy=bind\n"},
             {"SecureBits", 1 << 12, "Invalid SecureBits setting: 4096"},
             {"SecureBits", 5, "SecureBits=no-setuid-fixup noroot\n"},
             {"SystemCallErrorNumber", 0, "Invalid SystemCallErrorNumber setting: 0"},
             {"SystemCallErrorNumber", 1, "SystemCallErrorNumber=EPERM\n"},
             {"SystemCallErrorNumber", SECCOMP_ERRNO_KILL, "SystemCallErrorNumber=kill\n"},
             {"LogLevelMax", 8, "Invalid LogLevelMax setting: 8"},
             {"LogLevelMax", 4, "LogLevelMax=4\n"},
             {"SyslogLevel", 2, "SyslogLevel=2\n"},
             {"SyslogFacility", 128, "Log facility value out of range"},
             {"SyslogFacility", 16, "SyslogFacility=16\n"},
         })
        EXPECT_EQ(set(name, "i", value), outcome);
    // The order of the two rows for LimitNOFILE matters: the soft limit alone gives 1024, and the
    // hard one then joins it as 1024:4096. Masks become names: 3 is bits 0 and 1, the first two
    // capabilities. A mask of no namespaces is written as yes, since none are left to use.
    for (const auto &[name, value, outcome] :
         std::initializer_list<std::tuple<const char *, uint64_t, const char *>>{
             {"TimerSlackNSec", 1234567, "TimerSlackNSec=1234567\n"},
             {"TimerSlackNSec", UINT64_MAX, "TimerSlackNSec=infinity\n"},
             {"CoredumpFilter", 0x7b, "CoredumpFilter=0x7b\n"},
             {"RestrictNamespaces", CLONE_NEWNET | CLONE_NEWUSER, "RestrictNamespaces=net user\n"},
             {"RestrictNamespaces", 0, "RestrictNamespaces=yes\n"},
             {"MountFlags", MS_SLAVE, "MountFlags=slave\n"},
             {"MountFlags", 1, "Invalid MountFlags setting: 1"},
             {"CapabilityBoundingSet", 3, "CapabilityBoundingSet=cap_chown cap_dac_override\n"},
             {"LogRateLimitIntervalUSec", 5000000, "LogRateLimitIntervalSec=5s\n"},
             {"LimitNOFILESoft", 1024, "LimitNOFILE=1024\n"},
             {"LimitNOFILE", 4096, "LimitNOFILE=1024:4096\n"},
             {"LimitCPU", UINT64_MAX, "LimitCPU=infinity\n"},
             {"LimitRTTIME", 1500, "LimitRTTIME=1500\n"},
             {"LimitNICE", 25, "LimitNICE=25\n"},
         })
        EXPECT_EQ(set(name, "t", value), outcome);
    // The byte 5 has bits 0 and 2 set, hence CPUs 0 and 2.
    EXPECT_EQ(set("CPUAffinity", "ay", 1, 5), "CPUAffinity=0 2\n");
    EXPECT_EQ(set("CPUAffinity", "ay", 0), "CPUAffinity=\n");
    EXPECT_EQ(set("NUMAMask", "ay", 1, 1), "NUMAMask=0\n");
    EXPECT_EQ(set("CPUAffinityFromNUMA", "b", 1), "CPUAffinity=numa\n");
    EXPECT_EQ(set("CPUAffinityFromNUMA", "b", 0), "CPUAffinity=\n");
    // A name that merely begins like a limit is not an error but "not mine", so that the caller
    // can try elsewhere.
    EXPECT_EQ(store("LimitNOTHING", "t", uint64_t(1)), 0);
}

TEST_F(ExecutionSettings, Texts) {
    // Paths are refused for two reasons with messages of their own: var/log is not absolute,
    // /a/./b is not normalized. Percent signs are doubled, as the file would otherwise expand
    // them. The line break in SyslogIdentifier would start a second setting, User=root, and so the
    // value is refused.
    for (const auto &[name, value, outcome] :
         std::initializer_list<std::tuple<const char *, const char *, const char *>>{
             {"WorkingDirectory", "-~", "WorkingDirectory=-~\n"},
             {"WorkingDirectory", "/a b", "WorkingDirectory=/a b\n"},
             {"WorkingDirectory", "/a/../b", "WorkingDirectory= expects an absolute path or '~'"},
             {"StandardOutputFileToAppend", "/var/log/x%.log", "StandardOutput=append:/var/log/x%%.log\n"},
             {"StandardOutputFileToAppend", "var/log", "Path var/log is not absolute"},
             {"StandardErrorFile", "/a/./b", "Path /a/./b is not normalized"},
             {"StandardInputFileDescriptorName", "", "StandardInput=fd:stdin\n"},
             {"StandardErrorFileDescriptorName", "a:b", "Invalid file descriptor name"},
             {"StandardInput", "tty", "StandardInput=tty\n"},
             {"StandardOutput", "spoon", "Invalid StandardOutput setting: spoon"},
             {"Personality", "x86", "Personality=x86\n"},
             {"Personality", "vax", "Invalid Personality setting: vax"},
             {"ProtectSystem", "strict", "ProtectSystem=strict\n"},
             {"ProtectHome", "tmpfs", "ProtectHome=tmpfs\n"},
             {"KeyringMode", "shared", "KeyringMode=shared\n"},
             {"ProtectProc", "invisible", "ProtectProc=invisible\n"},
             {"ProcSubset", "pid", "ProcSubset=pid\n"},
             {"UtmpMode", "login", "UtmpMode=login\n"},
             {"User", "DOMAIN\\someone", "User=DOMAIN\\someone\n"},
             {"SELinuxContext", "-a:b:c", "SELinuxContext=-a:b:c\n"},
             {"SyslogIdentifier", "a\nUser=root", "Invalid SyslogIdentifier setting: a\nUser=root"},
             {"LogNamespace", "a/b", "Log namespace name not valid"},
             {"LogNamespace", "some", "LogNamespace=some\n"},
             {"RootDirectory", "/srv/x", "RootDirectory=/srv/x\n"},
         })
        EXPECT_EQ(set(name, "s", value), outcome);
    // The minus in front of the context from the table above is kept as a flag of its own. No
    // later row may set SELinuxContext without it.
    EXPECT_TRUE(settings().selinux_context_ignore);
    // Here the boolean is what becomes the minus in the file.
    EXPECT_EQ(set("SmackProcessLabel", "(bs)", 1, "x"), "SmackProcessLabel=-x\n");
    EXPECT_EQ(set("PrivateTmp", "b", 1), "PrivateTmp=yes\n");
    EXPECT_EQ(set("MountAPIVFS", "b", 0), "MountAPIVFS=no\n");
    EXPECT_EQ(set("PrivateMounts", "b", 0), "PrivateMounts=no\n");
    // Modes are written in octal with a leading zero: 077 gives 0077, not the decimal 63.
    EXPECT_EQ(set("UMask", "u", 077), "UMask=0077\n");
    EXPECT_EQ(set("TTYRows", "u", 24), "TTYRows=24\n");
}

TEST_F(ExecutionSettings, Environment) {
    // One line holds both variables, so the space needs quotes. The line break becomes a backslash
    // and an n, the inner quotes get backslashes, and the percent sign is doubled.
    EXPECT_EQ(set("Environment", "as", 2, "A=1 %n", "B=\n\"x\""),
              "Environment=\"A=1 %%n\" \"B=\\n\\\"x\\\"\"\n");
    // The text has just the variables of this call: B from the call before is not repeated.
    EXPECT_EQ(set("Environment", "as", 1, "A=2"), "Environment=A=2\n");
    EXPECT_EQ(set("Environment", "as", 1, "A"), "Invalid environment block.");
    // UnsetEnvironment takes names as well as assignments, whereas PassEnvironment takes names
    // alone and refuses A=1 below.
    EXPECT_EQ(set("UnsetEnvironment", "as", 2, "A", "B=2"), "UnsetEnvironment=A B=2\n");
    EXPECT_EQ(set("PassEnvironment", "as", 1, "PATH"), "PassEnvironment=PATH\n");
    EXPECT_EQ(set("PassEnvironment", "as", 1, "A=1"), "Invalid PassEnvironment= block.");
    EXPECT_EQ(set("Environment", "as", 0), "Environment=\n");
    // The boolean asks to ignore a file that is missing and becomes the minus. The path takes the
    // rest of the line, so its space stays without quotes.
    EXPECT_EQ(set("EnvironmentFiles", "a(sb)", 1, "/a%b c", 1), "EnvironmentFile=-/a%%b c\n");
    EXPECT_EQ(set("EnvironmentFiles", "a(sb)", 1, "/d", 0), "EnvironmentFile=/d\n");
    EXPECT_EQ(set("EnvironmentFiles", "a(sb)", 1, "d", 0), "Path d is not absolute.");
    // Groups are separated by spaces, so the space within a name gets a backslash, and the name's
    // own backslash is doubled.
    EXPECT_EQ(set("SupplementaryGroups", "as", 2, "adm", "DOM\\some group"),
              "SupplementaryGroups=adm DOM\\\\some\\ group\n");
    EXPECT_EQ(set("ExecSearchPath", "as", 2, "/a", "/b"), "ExecSearchPath=/a:/b\n");
    // The bytes 1, 2 and 3 are written in base64, as input may hold bytes that a line of text
    // can't.
    EXPECT_EQ(set("StandardInputData", "ay", 3, 1, 2, 3), "StandardInputData=AQID\n");
}

// The reader of unit files takes lines of a megabyte.
TEST_F(ExecutionSettings, MuchInputData) {
    // Three megabytes become four in base64, more than one line may have, so the data must be
    // spread over several lines.
    const std::string data(3 << 20, 'x');
    OwnedMessage m;
    ASSERT_EQ(cv_bus_message_new_signal(buses.client.get(), Out(m), "/", "a.b", "C"), 0);
    // The bytes go in as one block, since a message made from separate arguments would need one
    // for each byte.
    ASSERT_GE(cv_bus_message_append_array(m.get(), 'y', data.data(), data.size()), 0);
    ASSERT_GE(cv_bus_message_seal(m.get(), 1, 0), 0);
    BusError error;
    ASSERT_EQ(UNIT_VTABLE(u)->bus_set_property(u, "StandardInputData", m.get(), UNIT_RUNTIME, &error), 1);
    EXPECT_EQ(read(written(u)), "");
    // The twin has what was read from the written text, so equal data shows that the lines were
    // joined without a byte lost or added.
    const ExecContext &copy = *unit_get_exec_context(twin);
    EXPECT_EQ(std::string(static_cast<char *>(copy.stdin_data), copy.stdin_data_size), data);
    ExecContext &full = *unit_get_exec_context(u); // a byte less would leave room below the 64 MB
    // The size is 61 MB and one byte, so that the 3 MB of the message end one byte above 64 MB.
    full.stdin_data_size = (64 << 20) - data.size() + 1;
    // The buffer has to grow with the size, which the setter trusts when it appends. It comes from
    // realloc() and stays the context's own.
    full.stdin_data = realloc(full.stdin_data, full.stdin_data_size);
    // The first call has read the message to its end. Without going back, the second would find no
    // data and not reach the limit.
    cv_bus_message_rewind(m.get(), true);
    EXPECT_EQ(UNIT_VTABLE(u)->bus_set_property(u, "StandardInputData", m.get(), UNIT_RUNTIME, &error),
              -E2BIG);
}

TEST_F(ExecutionSettings, Credentials) {
    // The four bytes show the kinds of escape: a letter stays, the zero byte becomes \000, the
    // backslash is doubled, and the space becomes \x20 so that it isn't lost at the end of the
    // line.
    EXPECT_EQ(set("SetCredential", "a(say)", 1, "id", 4, 'a', 0, '\\', ' '),
              "SetCredential=id:a\\000\\\\\\x20\n");
    EXPECT_EQ(set("SetCredential", "a(say)", 1, "empty", 0), "SetCredential=empty:\n");
    // A credential without data is still a credential: its name must be in the map.
    EXPECT_TRUE(hashmap_contains(settings().set_credentials, "empty"));
    // Encrypted data is written in base64 rather than with escapes.
    EXPECT_EQ(set("SetCredentialEncrypted", "a(say)", 1, "id", 2, 1, 2), "SetCredentialEncrypted=id:AQI=\n");
    EXPECT_EQ(set("SetCredential", "a(say)", 1, "a/b", 0), "Credential ID is invalid: a/b");
    EXPECT_EQ(set("SetCredential", "a(say)", 0), "SetCredential=\n");
    EXPECT_EQ(set("LoadCredential", "a(ss)", 1, "id", "/a%b"), "LoadCredential=id:/a%%b\n");
    // A source needn't be a path: a plain name will do. Once it is a path, it has to be
    // normalized, as the one with two dots shows.
    EXPECT_EQ(set("LoadCredentialEncrypted", "a(ss)", 1, "id", "other"),
              "LoadCredentialEncrypted=id:other\n");
    EXPECT_EQ(set("LoadCredential", "a(ss)", 1, "id", "/a/../b"), "Credential source is invalid: /a/../b");
    // The star may stand at the end of the name, but not at its beginning.
    EXPECT_EQ(set("ImportCredential", "as", 1, "net.*"), "ImportCredential=net.*\n");
    EXPECT_EQ(set("ImportCredential", "as", 1, "*.net"), "Credential name or glob is invalid: *.net");
}

TEST_F(ExecutionSettings, LogFieldsAndPatterns) {
    // Builds the message by hand because a field is an array of bytes, not a string. That way a
    // test can send \xff, which is not UTF-8, and the terminating zero is left out.
    const auto field = [&](const char *text) {
        OwnedMessage m;
        EXPECT_EQ(cv_bus_message_new_signal(buses.client.get(), Out(m), "/", "a.b", "C"), 0);
        EXPECT_GE(cv_bus_message_open_container(m.get(), 'a', "ay"), 0);
        EXPECT_GE(cv_bus_message_append_array(m.get(), 'y', text, strlen(text)), 0);
        EXPECT_GE(cv_bus_message_close_container(m.get()), 0);
        EXPECT_GE(cv_bus_message_seal(m.get(), 1, 0), 0);
        return set_message("LogExtraFields", m.get());
    };
    // The quotes keep the two spaces between the words.
    EXPECT_EQ(field("FOO=bar  baz%"), "LogExtraFields=\"FOO=bar  baz%%\"\n");
    EXPECT_EQ(field("FOO"), "Journal field contains no '=' character");
    // Names that begin with an underscore are kept for the journal's own fields, so clients can't
    // set them.
    EXPECT_EQ(field("_FOO=1"), "Journal field invalid");
    EXPECT_EQ(field("FOO=\xff"), "Journal field is not valid UTF-8");
    // The boolean 0 marks a pattern for lines to leave out, written with a tilde.
    EXPECT_EQ(set("LogFilterPatterns", "a(bs)", 1, 0, "no.*"), "LogFilterPatterns=~no.*\n");
    EXPECT_EQ(set("LogFilterPatterns", "a(bs)", 1, 1, ""), "LogFilterPatterns=\n");
    // An open parenthesis is not a complete expression, so it can't be compiled.
    EXPECT_LT(store("LogFilterPatterns", "a(bs)", 1, 1, "("), 0);
}

TEST_F(ExecutionSettings, PathsAndDirectories) {
    // The prefixes - and + stay in front of the path and are not taken for a part of it. The
    // second path needs quotes for its space, and its own quotes need backslashes.
    EXPECT_EQ(set("ReadOnlyPaths", "as", 2, "-+/a//b", "/c \"d\""),
              "ReadOnlyPaths=-+/a//b \"/c \\\"d\\\"\"\n");
    EXPECT_EQ(set("InaccessibleDirectories", "as", 1, "/x"), "InaccessibleDirectories=/x\n");
    EXPECT_EQ(set("InaccessiblePaths", "as", 1, "/a/../x"), "Invalid InaccessiblePaths");
    EXPECT_EQ(set("ReadOnlyPaths", "as", 0), "ReadOnlyPaths=\n");

    // A bare colon would separate the directory from its symlink, as in the call for
    // RuntimeDirectorySymlink below. One within a name therefore gets a backslash, and a space
    // becomes \x20.
    EXPECT_EQ(set("StateDirectory", "as", 2, "a", "b:c d"), "StateDirectory=a b\\:c\\x20d\n");
    EXPECT_EQ(set("StateDirectory", "as", 1, "private/x"),
              "StateDirectory= path can't be 'private': private/x");
    EXPECT_EQ(set("StateDirectory", "as", 1, "/x"), "StateDirectory= path is absolute: /x");
    EXPECT_EQ(set("StateDirectory", "as", 1, "../x"), "StateDirectory= path is not normalized: ../x");
    // The symlink has a property of its own on the bus, but in the file it is the second half of
    // RuntimeDirectory=.
    EXPECT_EQ(set("RuntimeDirectorySymlink", "a(sst)", 1, "a b", "c", uint64_t(0)),
              "RuntimeDirectory=a\\x20b:c\n");
    EXPECT_EQ(set("RuntimeDirectorySymlink", "a(sst)", 1, "a", "b", uint64_t(1)), "Flags must be zero.");
    EXPECT_EQ(set("RuntimeDirectorySymlink", "a(sst)", 1, "a", "/b", uint64_t(0)),
              "Destination path /b is absolute.");
    EXPECT_EQ(set("RuntimeDirectoryMode", "u", 0700), "RuntimeDirectoryMode=0700\n");
    EXPECT_EQ(set("RuntimeDirectoryPreserve", "s", "restart"), "RuntimeDirectoryPreserve=restart\n");
}

TEST_F(ExecutionSettings, MountsAndImages) {
    // The values are source, destination, whether a missing source is ignored, and mount flags.
    // The boolean becomes the minus, MS_REC becomes rbind and 0 norbind; other flags are refused,
    // as the 1 below.
    EXPECT_EQ(set("BindReadOnlyPaths", "a(ssbt)", 1, "/a", "/b", 1, uint64_t(MS_REC)),
              "BindReadOnlyPaths=-/a:/b:rbind\n");
    EXPECT_EQ(set("BindPaths", "a(ssbt)", 1, "/a:b c", "/d%", 0, uint64_t(0)),
              "BindPaths=/a\\:b\\ c:/d%%:norbind\n");
    EXPECT_EQ(set("BindPaths", "a(ssbt)", 1, "/a", "/b", 0, uint64_t(1)), "Unknown mount flags.");
    EXPECT_EQ(set("BindPaths", "a(ssbt)", 1, "a", "/b", 0, uint64_t(0)), "Source path a is not absolute.");
    EXPECT_EQ(set("BindPaths", "a(ssbt)", 0), "BindPaths=\n"); // the read-only ones, too
    // Looks at the context, as clearing one of the two names has to drop the mounts made under
    // both.
    EXPECT_EQ(settings().n_bind_mounts, 0u);
    // The path is escaped twice: its colon gets a backslash to tell it from the one before the
    // options, and the quotes around the whole double that backslash.
    EXPECT_EQ(set("TemporaryFileSystem", "a(ss)", 1, "/a:b%", "size=10%,mode=0700"),
              "TemporaryFileSystem=\"/a\\\\:b%%:size=10%,mode=0700\"\n");

    EXPECT_EQ(set("RootImageOptions", "a(ss)", 2, "root", "ro", "usr", "a:b"),
              "RootImageOptions=root:ro usr:a\\:b\n");
    // The number behind the boolean is the length of the inner list: the first image has 0
    // options, the second has 1. The minus belongs to the first alone, whose boolean is 1.
    EXPECT_EQ(set("MountImages", "a(ssba(ss))", 2, "/a:b", "/c d", 1, 0, "/e", "/f", 0, 1, "root", "x:y"),
              "MountImages=-/a\\:b:/c\\x20d /e:/f:root:x\\:y\n");
    EXPECT_EQ(set("MountImages", "a(ssba(ss))", 1, "/a", "b", 0, 0), "Destination path b is not absolute.");
    EXPECT_EQ(set("ExtensionImages", "a(sba(ss))", 1, "/a", 1, 1, "usr", "ro"),
              "ExtensionImages=-/a:usr:ro\n");
    EXPECT_EQ(set("ExtensionImages", "a(sba(ss))", 0), "ExtensionImages=\n");

    // The bytes 0 to 15 in hexadecimal, two digits each, so sixteen bytes make 32 characters.
    const std::string hash = "000102030405060708090a0b0c0d0e0f";
    EXPECT_EQ(set("RootHash", "ay", 16, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15),
              "RootHash=" + hash + "\n");
    EXPECT_EQ(set("RootHash", "ay", 1, 0), "RootHash= is too short");
    EXPECT_EQ(set("RootHashPath", "s", "/x"), "RootHash=/x\n");
    // A path takes the place of the hash set before. If both stayed, the unit would have two
    // sources for one value.
    EXPECT_EQ(settings().root_hash, nullptr);
    EXPECT_EQ(set("RootHashSignature", "ay", 2, 1, 2), "RootHashSignature=base64:AQI=\n");
}

TEST_F(ExecutionSettings, Filters) {
    // The boolean 0 makes a list of denied calls, written with a tilde. What follows a call's
    // colon is what happens on its use, an error or kill.
    EXPECT_EQ(set("SystemCallFilter", "(bas)", 0, 2, "read:EPERM", "write:kill"),
              "SystemCallFilter=~read:EPERM write:kill\n");
    EXPECT_EQ(set("SystemCallFilter", "(bas)", 1, 1, "read"),
              "SystemCallFilter=read\n"); // it is no longer denied
    EXPECT_EQ(set("SystemCallFilter", "(bas)", 1, 0), "SystemCallFilter=\n");
    EXPECT_EQ(set("SystemCallFilter", "(bas)", 0, 1, "a\nUser=root"),
              "Invalid SystemCallFilter setting: a\nUser=root");
    EXPECT_EQ(set("SystemCallLog", "(bas)", 1, 1, "@clock"), "SystemCallLog=@clock\n");
    EXPECT_EQ(set("SystemCallArchitectures", "as", 1, "x86-64"), "SystemCallArchitectures=x86-64\n");
    EXPECT_EQ(set("RestrictAddressFamilies", "(bas)", 0, 2, "AF_INET", "AF_UNIX"),
              "RestrictAddressFamilies=~AF_INET AF_UNIX\n");
    // An empty list of allowed families forbids them all and has to be written as none. An empty
    // list of denied ones, as for the file systems below, is no restriction and gives a bare
    // assignment.
    EXPECT_EQ(set("RestrictAddressFamilies", "(bas)", 1, 0), "RestrictAddressFamilies=none\n");
    EXPECT_EQ(set("RestrictFileSystems", "(bas)", 0, 1, "ext4"), "RestrictFileSystems=~ext4\n");
    EXPECT_EQ(set("RestrictFileSystems", "(bas)", 0, 0), "RestrictFileSystems=\n");

    // These show when the list is put together.
    EXPECT_EQ(store("SystemCallFilter", "(bas)", 1, 1, "read:EPERM"), -EINVAL);
    // Well formed as text, but no address family has this name, so the lookup fails.
    EXPECT_LT(store("RestrictAddressFamilies", "(bas)", 1, 1, "AF_SPOON"), 0);
}

TEST_F(ExecutionSettings, AreToldFromThoseOfTheirNeighbours) {
    auto *s = as<Service>(u);
    // The two numbers are the results expected from the two setters: 1 from the one that knows the
    // name, 0 from the other. GuessMainPID belongs to neither, so both must pass it on without an
    // error.
    for (const auto &[name, type, executes, kills] :
         std::initializer_list<std::tuple<const char *, const char *, int, int>>{
             {"TTYReset", "b", 1, 0},
             {"Nice", "i", 1, 0},
             {"SendSIGHUP", "b", 0, 1},
             {"KillSignal", "i", 0, 1},
             {"GuessMainPID", "b", 0, 0},
         }) {
        // The 1 serves as a boolean and as an integer alike. One message is enough for both calls,
        // as no name in the table is taken by both setters.
        const OwnedMessage value = message(type, 1);
        EXPECT_EQ(bus_exec_context_set_transient_property(u, &s->exec_context, name, value.get(), 0, nullptr),
                  executes)
            << name;
        // Offered the same name after the execution setter, whatever that one answered. A 1 from
        // both would mean that two contexts claim one setting.
        EXPECT_EQ(bus_kill_context_set_transient_property(u, &s->kill_context, name, value.get(), 0, nullptr),
                  kills)
            << name;
    }
}
