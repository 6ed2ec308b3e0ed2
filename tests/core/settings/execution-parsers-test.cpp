#include "basic/process/io-priority.h"
#include "core/execution/unit-credentials.h"
#include "core/settings/setting-parsers.h"
#include "core/unit-types/service.h"
#include "shared/config/open-file-entries.h"
#include "shared/images/partition-designators.h"
#include "tests/core/settings/read-settings.h"

#include <gmock/gmock.h>
#include <limits.h>
#include <linux/capability.h>
#include <sched.h>

using testing::AllOf;
using testing::HasSubstr;

namespace {

struct ExecutionParsers : testing::Test {
    const Loading<Service> s{"a@b.service"};
    // Bound to the unit that s creates, so it has to stay declared after s: members are
    // initialised in the order of their declaration.
    ExecContext &c = s->exec_context;
};

TEST_F(ExecutionParsers, Priorities) {
    EXPECT_EQ(s("Nice=-5\nOOMScoreAdjust=-1000"), "");
    // Both numbers lie one past the end of their range: nice stops at 19 and the OOM adjustment at
    // 1000. The refused lines leave -5 and -1000 in place.
    EXPECT_THAT(s("Nice=20\nOOMScoreAdjust=1001\nNice=x"),
                AllOf(HasSubstr("Nice priority out of range, ignoring: 20"),
                      HasSubstr("OOM score adjust value out of range, ignoring: 1001"),
                      HasSubstr("Failed to parse nice priority 'x'")));
    EXPECT_TRUE(c.nice_set && c.nice == -5 && c.oom_score_adjust_set && c.oom_score_adjust == -1000);
    EXPECT_EQ(s("Nice=\nOOMScoreAdjust="), "");
    EXPECT_FALSE(c.nice_set || c.oom_score_adjust_set);

    // The second line adds to the first instead of replacing it: bits 0 and 1 together give 3.
    EXPECT_EQ(s("CoredumpFilter=private-anonymous\nCoredumpFilter=shared-anonymous"), "");
    EXPECT_EQ(c.coredump_filter, 3u);

    EXPECT_EQ(s("IOSchedulingPriority=2\nIOSchedulingClass=idle"), "");
    EXPECT_EQ(c.ioprio, io_priority(IO_CLASS_IDLE, 2));
    EXPECT_EQ(s("IOSchedulingClass=none"), "");
    EXPECT_EQ(c.ioprio, 0x4004);

    // Real-time policies on Linux take priorities 1 to 99, so choosing fifo lifts the 0 to 1 and
    // the 100 below is refused. Going back to other pulls the priority down to 0 again.
    EXPECT_EQ(s("CPUSchedulingPriority=0\nCPUSchedulingPolicy=fifo"), "");
    EXPECT_TRUE(c.cpu_sched_policy == SCHED_FIFO && c.cpu_sched_priority == 1);
    EXPECT_THAT(s("CPUSchedulingPriority=100"),
                HasSubstr("CPU scheduling priority is out of range, ignoring: 100"));
    EXPECT_EQ(s("CPUSchedulingPolicy=other"), "");
    EXPECT_EQ(c.cpu_sched_priority, 0);
    EXPECT_THAT(s("CPUSchedulingPolicy=42\nIOSchedulingClass=8"),
                AllOf(HasSubstr("scheduling policy, ignoring: 42"), HasSubstr("class, ignoring: 8")));
    EXPECT_EQ(c.cpu_sched_policy, SCHED_OTHER);
}

TEST_F(ExecutionParsers, ProcessorsAndNodes) {
    // The word numa and a list of CPUs exclude each other: numa drops 0-3, and the lists in the
    // next call turn numa off. Two lists in a row are merged.
    EXPECT_EQ(s("CPUAffinity=0-3\nCPUAffinity=numa"), "");
    EXPECT_TRUE(c.cpu_affinity_from_numa && !c.cpu_affinity.set);
    EXPECT_EQ(s("CPUAffinity=1\nCPUAffinity=3"), "");
    EXPECT_FALSE(c.cpu_affinity_from_numa);
    EXPECT_STREQ(OwnedString(cpu_set_to_range_string(&c.cpu_affinity)).get(), "1 3");
    EXPECT_EQ(s("NUMAPolicy=bind\nNUMAMask=0 2"), "");
    EXPECT_THAT(s("NUMAPolicy=weird"), HasSubstr("Invalid NUMA policy type, ignoring: weird"));
    EXPECT_EQ(c.numa_policy.type, MPOL_BIND);
    EXPECT_STREQ(OwnedString(cpu_set_to_range_string(&c.numa_policy.nodes)).get(), "0 2");
    EXPECT_EQ(s("NUMAPolicy="), "");
    EXPECT_EQ(c.numa_policy.type, -1);
}

TEST_F(ExecutionParsers, Capabilities) {
    constexpr uint64_t chown = 1u << CAP_CHOWN, kill = 1u << CAP_KILL;
    // The rows build on one another, so their order matters. The first line replaces the default
    // set. After that 1 | 32 is 33, taking away chown leaves 32, and taking away an unknown name
    // changes nothing. A bare ~ gives the full set, from which the last row removes 32.
    const struct {
        const char *lines;
        uint64_t set;
    } cases[] = {
        {"CapabilityBoundingSet=CAP_CHOWN", chown},
        {"CapabilityBoundingSet=CAP_KILL", chown | kill},
        {"CapabilityBoundingSet=~CAP_CHOWN", kill},
        {"CapabilityBoundingSet=~CAP_OF_ANOTHER_KERNEL", kill}, // not everything
        {"CapabilityBoundingSet=", 0},
        {"CapabilityBoundingSet=~", UINT64_MAX},
        {"CapabilityBoundingSet=~CAP_KILL", ~kill},
    };
    for (const auto &[lines, set] : cases) {
        // An empty HasSubstr matches any text, so the message is checked just for the row with the
        // unknown capability.
        EXPECT_THAT(s(lines), HasSubstr(strstr(lines, "ANOTHER") ? "Ignoring unknown capabilities" : ""));
        EXPECT_EQ(c.capability_bounding_set, set) << lines;
    }
    EXPECT_THAT(s("SecureBits=noroot nowhere"), HasSubstr("Ignoring unknown secure bit: nowhere"));
    EXPECT_EQ(s("AmbientCapabilities=CAP_KILL\nSecureBits=noroot keep-caps"), "");
    EXPECT_EQ(c.capability_ambient_set, kill);
    EXPECT_EQ(c.secure_bits, 0x11);
}

TEST_F(ExecutionParsers, RestrictedNamespaces) {
    // CLONE_NEWNS is 0x00020000, and the six flags from CLONE_NEWCGROUP, 0x02000000, up to
    // CLONE_NEWNET, 0x40000000, add up to 0x7e000000.
    constexpr unsigned long all = 0x7e020000;
    // The field holds the namespaces that stay allowed, so yes gives 0 and no gives the full mask.
    // An inverted line after a reset starts from the full mask: without net that is 0x3e020000. A
    // reset alone gives ULONG_MAX, which tells a missing setting from an explicit no.
    const struct {
        const char *lines;
        unsigned long allowed;
    } cases[] = {
        {"RestrictNamespaces=cgroup ipc\nRestrictNamespaces=~ipc", CLONE_NEWCGROUP},
        {"RestrictNamespaces=\nRestrictNamespaces=~net", all & ~0x40000000ul},
        {"RestrictNamespaces=yes", 0},
        {"RestrictNamespaces=no", all},
        {"RestrictNamespaces=", ULONG_MAX},
    };
    for (const auto &[lines, allowed] : cases) {
        EXPECT_EQ(s(lines), "");
        EXPECT_EQ(c.restrict_namespaces, allowed) << lines;
    }
    EXPECT_THAT(s("RestrictNamespaces=~Net"),
                HasSubstr("Failed to parse namespace type string, ignoring: Net"));
}

TEST_F(ExecutionParsers, PathsOfTheSandbox) {
    EXPECT_EQ(s("ReadOnlyPaths=/a\nReadOnlyPaths=\nReadOnlyPaths=-+/x//%i /y"), "");
    EXPECT_EQ(joined(c.read_only_paths), "-+/x/b|/y");
    EXPECT_THAT(s("ReadOnlyPaths=z"), HasSubstr("not absolute"));
    EXPECT_EQ(s("ProtectSystem=strict\nMountAPIVFS=yes\nMountFlags=slave"), "");
    // An empty value is an error here and strict stays, while the empty MountAPIVFS= below is a
    // reset.
    EXPECT_THAT(s("ProtectSystem="), HasSubstr("Failed to parse protect system value, ignoring: "));
    EXPECT_EQ(c.protect_system, PROTECT_SYSTEM_STRICT);
    EXPECT_EQ(s("MountAPIVFS="), "");
    EXPECT_FALSE(c.mount_apivfs_set);

    EXPECT_EQ(s("TemporaryFileSystem=/run:size=10M,mode=0700 /var"), "");
    ASSERT_EQ(c.n_temporary_filesystems, 2u);
    EXPECT_STREQ(c.temporary_filesystems[0].options, "size=10M,mode=0700");
    EXPECT_EQ(c.temporary_filesystems[1].options, nullptr);
}

// Writes the mounts on one line for comparison, such as "-/a>/a,ro,rec", where the leading - marks
// a source that may be missing.
std::string binds(const ExecContext &c) {
    std::string text;
    for (size_t i = 0; i < c.n_bind_mounts; i++) {
        const BindMount &b = c.bind_mounts[i];
        text += std::string(i ? " " : "") + (b.ignore_enoent ? "-" : "") + b.source + ">" + b.destination +
                (b.read_only ? ",ro" : "") + (b.recursive ? ",rec" : "");
    }
    return text;
}

TEST_F(ExecutionParsers, BindPaths) {
    // A path without a destination is mounted on itself, and mounts are recursive unless norbind
    // is given. A faulty entry drops out alone, so the /c behind it is still mounted. An open
    // quote ends the line, but the /a read before it stays.
    const struct {
        const char *lines, *mounts, *message = "";
    } cases[] = {
        {"BindPaths=/a:/b:norbind  /c//d '/e f':/g:rbind", "/a>/b /c/d>/c/d,rec /e f>/g,rec"},
        {"BindReadOnlyPaths=-/a", "-/a>/a,ro,rec"},
        {"BindPaths=/a:/b:ro /c", "/c>/c,rec", "Invalid option string, ignoring setting: ro"},
        {"BindPaths=/a: /c", "/c>/c,rec", "Missing argument after ':', ignoring: /a"},
        {"BindPaths=a:/b /c", "/c>/c,rec", "not absolute"}, // the destination is no mount of its own
        {"BindPaths=/a '/b", "/a>/a,rec", "Failed to parse BindPaths, ignoring"},
    };
    for (const auto &[lines, mounts, message] : cases) {
        // The empty first line clears the mounts of the row before, those of BindReadOnlyPaths=
        // included. Without it they would pile up.
        EXPECT_THAT(s(std::string("BindPaths=\n") + lines), HasSubstr(message)) << lines;
        EXPECT_EQ(binds(c), mounts) << lines;
    }
}

TEST_F(ExecutionParsers, Credentials) {
    EXPECT_EQ(s("SetCredential=foo:a\\x00b"), "");
    // The pointer is used again after the next calls, which needs a new value for the same name to
    // change the entry in place. If the parser put another entry there, set would dangle.
    const auto *set = hashmap_get<ExecSetCredential>(c.set_credentials, "foo");
    ASSERT_TRUE(set);
    EXPECT_EQ(std::string(static_cast<char *>(set->data), set->size), std::string("a\0b", 3));
    EXPECT_EQ(s("SetCredentialEncrypted=foo:eHl6"), "");
    EXPECT_EQ(hashmap_size(c.set_credentials), 1u);
    EXPECT_TRUE(set->encrypted);
    EXPECT_EQ(std::string(static_cast<char *>(set->data), set->size), "xyz");
    EXPECT_EQ(s("SetCredential=foo:"), "");
    EXPECT_EQ(set->size, 0u);
    // The refused text may itself be the secret, so the message must name the setting without
    // repeating the value.
    EXPECT_THAT(s("SetCredential=secret"), AllOf(HasSubstr("Invalid syntax, ignoring: SetCredential="),
                                                 testing::Not(HasSubstr("secret"))));
    EXPECT_THAT(s("SetCredential=foo:secret\\q"),
                AllOf(HasSubstr("Can't unescape \"foo\""), testing::Not(HasSubstr("secret"))));

    EXPECT_EQ(s("LoadCredential=foo\nLoadCredentialEncrypted=%i:/etc/x"), "");
    EXPECT_STREQ(hashmap_get<ExecLoadCredential>(c.load_credentials, "foo")->path, "foo");
    EXPECT_TRUE(hashmap_get<ExecLoadCredential>(c.load_credentials, "b")->encrypted);
    EXPECT_THAT(
        s("LoadCredential=foo:../x\nLoadCredential=foo:/etc/./x"),
        AllOf(HasSubstr("Credential source \"../x\" not valid"), HasSubstr("\"/etc/./x\" not valid")));
    EXPECT_EQ(s("ImportCredential=foo*\nImportCredential=*\nImportCredential=*"), "");
    EXPECT_THAT(s("ImportCredential=fo*o"), HasSubstr("Credential name or glob \"fo*o\" not valid"));
    EXPECT_EQ(set_size(c.import_credentials), 2u);
}

TEST_F(ExecutionParsers, Directories) {
    const ExecDirectory &state = c.directories[EXEC_DIRECTORY_STATE];
    // The second line names a again and just adds the link d to it, so there are two items and not
    // three.
    EXPECT_EQ(s("StateDirectory=a %i:c\nStateDirectory=a:d"), "");
    ASSERT_EQ(state.n_items, 2u);
    EXPECT_EQ(joined(state.items[0].symlinks), "d");
    EXPECT_STREQ(state.items[1].path, "b");
    EXPECT_EQ(joined(state.items[1].symlinks), "c");
    EXPECT_THAT(s("StateDirectory=a:private"),
                HasSubstr("path can't be 'private', ignoring assignment: a:private"));
    EXPECT_EQ(joined(state.items[0].symlinks), "d");
    EXPECT_THAT(s("StateDirectory=private/x /abs ../up\nConfigurationDirectory=a:b"),
                AllOf(HasSubstr("StateDirectory= path can't be 'private', ignoring assignment: private/x"),
                      HasSubstr("/abs"), HasSubstr("../up"),
                      HasSubstr("Destination parameter is not supported for ConfigurationDirectory")));
    EXPECT_EQ(state.n_items, 2u);
    EXPECT_EQ(c.directories[EXEC_DIRECTORY_CONFIGURATION].n_items, 0u);
}

// Puts a space behind each entry, the last one too, which is why the expected texts end in a
// space.
std::string options(const MountOptions *list) {
    std::string text;
    for (const MountOptions *o = list; o; o = o->mount_options.next)
        text += std::string(partition_designator_to_string(o->partition_designator)) + ":" + o->options + " ";
    return text;
}

TEST_F(ExecutionParsers, Images) {
    EXPECT_EQ(s("MountImages=-/img.raw:/mnt /i:/m:ro"), "");
    // What follows the destination is read in pairs of partition and options. The pair with bogus
    // is skipped and the image keeps home:ro, while an image without a destination is dropped, so
    // the count ends at 3.
    EXPECT_THAT(s("MountImages=/i:/m:home:ro:bogus:rw\nMountImages=/img.raw"),
                AllOf(HasSubstr("Invalid partition name bogus, ignoring"),
                      HasSubstr("Missing destination in MountImages, ignoring: /img.raw")));
    ASSERT_EQ(c.n_mount_images, 3u);
    EXPECT_TRUE(c.mount_images[0].ignore_enoent && !c.mount_images[1].ignore_enoent);
    EXPECT_EQ(options(c.mount_images[1].mount_options), "root:ro ");
    EXPECT_EQ(options(c.mount_images[2].mount_options), "home:ro ");
    // Extension images take no destination, so the part after the first colon is already the
    // partition.
    EXPECT_EQ(s("ExtensionImages=/x:usr:ro"), "");
    EXPECT_EQ(c.extension_images[0].destination, nullptr);
    EXPECT_EQ(options(c.extension_images[0].mount_options), "usr:ro ");

    EXPECT_EQ(s("RootImageOptions=ro\nRootImageOptions=home:rw"), "");
    EXPECT_EQ(options(c.root_image_options), "root:ro home:rw ");
    // This line holds no valid partition, and it also empties the list that was there before.
    EXPECT_THAT(s("RootImageOptions=bogus:ro"), HasSubstr("Invalid partition name bogus"));
    EXPECT_EQ(c.root_image_options, nullptr);

    // Two hex digits make a byte, so 32 digits are 16 bytes. The 30 digits below make 15, which is
    // refused.
    EXPECT_EQ(s("RootHash=00112233445566778899aabbccddeeff\nRootHashSignature=base64:eHl6"), "");
    EXPECT_TRUE(c.root_hash_size == 16 && c.root_hash_sig_size == 3);
    EXPECT_THAT(s("RootHash=00112233445566778899aabbccddee"), HasSubstr("RootHash= is too short"));
    EXPECT_EQ(s("RootHash=/x"), "");
    EXPECT_TRUE(!c.root_hash && c.root_hash_size == 0 && c.root_hash_path);
}

TEST_F(ExecutionParsers, Logging) {
    EXPECT_EQ(s("LogExtraFields=FOO=1 \"BAR=two %i\""), "");
    EXPECT_THAT(s("LogExtraFields=foo=1 _PID=1 X"),
                AllOf(HasSubstr("Log field name is invalid, ignoring: foo=1"), HasSubstr("_PID=1"),
                      HasSubstr("Log field lacks '=' character, ignoring: X")));
    ASSERT_EQ(c.n_log_extra_fields, 2u);
    EXPECT_EQ(std::string(static_cast<char *>(c.log_extra_fields[1].iov_base), c.log_extra_fields[1].iov_len),
              "BAR=two b");
    EXPECT_EQ(s("LogFilterPatterns=~error\nLogFilterPatterns=ok\nLogFilterPatterns=ok"), "");
    EXPECT_THAT(s("LogFilterPatterns=~"), HasSubstr("Regex pattern invalid, ignoring: LogFilterPatterns=~"));
    EXPECT_NE(s("LogFilterPatterns=("), "");
    EXPECT_TRUE(set_contains(c.log_filter_denied_patterns, "error"));
    EXPECT_EQ(set_size(c.log_filter_allowed_patterns), 1u);
    EXPECT_EQ(s("LogNamespace=%i"), "");
    EXPECT_THAT(s("LogNamespace=a/b"), HasSubstr("Specified log namespace name is not valid"));
    EXPECT_STREQ(c.log_namespace, "b");
}

TEST_F(ExecutionParsers, LabelsModesAndFiles) {
    EXPECT_EQ(s("SmackProcessLabel=-%i"), "");
    // With a leading - a failure is just logged; without it the unit is kept from starting.
    // Neither line touches the label and flag set before.
    EXPECT_THAT(s("SmackProcessLabel=-%y"), HasSubstr("Failed to resolve unit specifiers in '%y', ignoring"));
    EXPECT_THAT(s("SmackProcessLabel=%y"), testing::StartsWith("!"));
    EXPECT_STREQ(c.smack_process_label, "b");
    EXPECT_TRUE(c.smack_process_label_ignore);

    EXPECT_EQ(s("TTYRows=7\nTTYColumns=8\nTTYRows=\nRuntimeDirectoryPreserve=true"), "");
    EXPECT_TRUE(c.tty_rows == UINT_MAX && c.tty_cols == 8);
    EXPECT_EQ(c.runtime_directory_preserve_mode, EXEC_PRESERVE_YES);
    EXPECT_THAT(s("UtmpMode="), HasSubstr("Failed to parse utmp mode, ignoring: "));

    // Files are kept in the order of their lines, so /b comes second.
    EXPECT_EQ(s("OpenFile=/a\nOpenFile=/b:x:append"), "");
    ASSERT_TRUE(s->open_files && s->open_files->links.next);
    EXPECT_STREQ(s->open_files->links.next->path, "/b");
    EXPECT_EQ(s("OpenFile="), "");
    EXPECT_EQ(s->open_files, nullptr);
}

} // namespace
