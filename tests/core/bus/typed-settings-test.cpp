// What users type for a new unit does the same as that line in the unit's file.
#include "core/bus/object-tables.h"
#include "core/bus/transient-units.h"
#include "core/execution/execution-queries.h"
#include "core/unit-types/mount.h"
#include "core/unit-types/path.h"
#include "core/unit-types/scope.h"
#include "core/unit-types/service.h"
#include "core/unit-types/slice.h"
#include "core/unit-types/socket.h"
#include "core/unit-types/timer.h"
#include "shared/bus/unit-assignments.h"
#include "tests/core/bus/bus-settings.h"

// Takes lines as users type them and sends each along two paths: give turns it into a bus message
// and applies that to a transient unit, while read has the unit file parser put it into a twin.
// expect_same compares everything that both units show after each line, so a side effect on
// another property counts too. Lines add up within one call, and both units must get them in the
// same order. The last test compares the written file instead, for settings that these property
// tables do not show in one place.
struct TypedSettings : BusSettings {
    // Why the manager refuses the setting.
    std::string give(Unit *u, const char *assignment) {
        OwnedMessage m;
        EXPECT_EQ(cv_bus_message_new_signal(buses.client.get(), Out(m), "/", "a.b", "C"), 0);
        // Only the outer array is opened here, since the function that parses the assignment adds
        // the pairs of name and value itself.
        EXPECT_GE(cv_bus_message_open_container(m.get(), 'a', "(sv)"), 0);
        // The unit's type goes along because the same name can stand for different properties,
        // such as TimeoutSec in services and sockets. 1 means that the assignment was understood.
        EXPECT_EQ(bus_append_unit_property_assignment(m.get(), u->type, assignment), 1) << assignment;
        EXPECT_GE(cv_bus_message_close_container(m.get()), 0);
        EXPECT_GE(cv_bus_message_seal(m.get(), 1, 0), 0);
        BusError error;
        const int r = bus_unit_set_properties(u, m.get(), UNIT_RUNTIME, false, &error);
        return r < 0 ? BusErrorText(&error, r).text : "";
    }
    void read(Unit *u, const char *assignment) {
        // The parser knows settings by section, so the line gets the header of the section that
        // belongs to this type of unit.
        std::string text = std::string("[") + UNIT_VTABLE(u)->private_section + "]\n" + assignment + "\n";
        FILE *f = fmemopen(text.data(), text.size(), "r");
        EXPECT_GE(config_parse(u->id, "file", f, UNIT_VTABLE(u)->sections, config_item_perf_lookup,
                               perf_table(load_fragment_gperf_lookup), ConfigParseFlags{}, u, nullptr),
                  0);
        fclose(f);
    }
    std::string all(Unit *u, const cv_bus_vtable *own) {
        std::string text = shown(u, own);
        // These settings are shared by several types of unit and have tables of their own. A type
        // without such a context gives a null pointer, and its table is left out.
        const std::pair<const cv_bus_vtable *, void *> records[] = {
            {bus_cgroup_vtable, unit_get_cgroup_context(u)},
            {bus_exec_vtable, unit_get_exec_context(u)},
            {bus_kill_vtable, unit_get_kill_context(u)},
        };
        for (const auto &[table, record] : records)
            if (record)
                text += shown(u, table, record);
        return text;
    }

    void expect_same(const std::string &name, const cv_bus_vtable *own,
                     std::initializer_list<const char *> lines) {
        Unit *u = load(name), *twin = load("twin-" + name);
        // Only the first unit has to be transient, as the twin gets its settings from the parser
        // and not over the bus.
        ASSERT_EQ(unit_make_transient(u), 0);
        for (const char *line : lines) {
            const std::string before = all(u, own);
            EXPECT_EQ(give(u, line), "") << line;
            read(twin, line);
            const std::string given = all(u, own), read = all(twin, own);
            // A line that changes nothing visible would make the comparison below worthless, so
            // each one must differ from the default or from what was set before.
            EXPECT_NE(given, before) << line;
            // at is the index of the first character that differs, or the length of given if there
            // is none.
            const size_t at = size_t(std::ranges::mismatch(given, read).in1 - given.begin());
            if (at < given.size()) {
                // Goes back to the start of the entry so that the message has the property's name.
                // Both texts are equal up to at, so the same start fits both.
                const size_t start = given.rfind("ENTRY", at);
                ADD_FAILURE() << line << "\ngiven: " << given.substr(start, 200)
                              << "\nread:  " << read.substr(start, 200);
                // The lines after this one would only report the same difference again.
                return;
            }
        }
    }
};

TEST_F(TypedSettings, Services) {
    // The two ExecStart lines check that commands add up in order. In the first, a\x20b is a
    // single argument with a blank in it; in the second, !sh is the first argument and its "!" no
    // prefix, as prefixes stand only before the path.
    expect_same("a.service", bus_service_vtable,
                {
                    "Type=notify",
                    "PIDFile=/run/x.pid",
                    "TimeoutSec=5min",
                    "RestartSec=1s 500ms",
                    "RestartSteps=3",
                    "ExecStart=-/bin/sh -c 'echo \"$HOME\"; exit 1' a\\x20b",
                    "ExecStart=@/bin/sh !sh",
                    "ExecStop=!!:/bin/true",
                    "ExecReload=-+/bin/kill -HUP $MAINPID",
                    "SuccessExitStatus=1 DATAERR SIGHUP TERM",
                    "OpenFile=/var/log/x:log:append,graceful",
                    "FileDescriptorStoreMax=7",
                    "KillMode=mixed",
                    "KillSignal=SIGINT",
                    "SendSIGHUP=yes",
                });
}

TEST_F(TypedSettings, Processes) {
    // Order matters for some of these: a priority of 7 has a meaning only under a real-time
    // policy, and rr is set just before it. The credential token has a zero byte in it, so its
    // value must travel with a length and not as a C string. Lists that start with ~ are inverted,
    // and quotes keep blanks inside one item, as in "B=two words".
    expect_same("a.service", bus_service_vtable,
                {
                    "User=nobody",
                    "UMask=0027",
                    "Nice=-5",
                    "IOSchedulingClass=idle",
                    "CPUSchedulingPolicy=rr",
                    "CPUSchedulingPriority=7",
                    "CPUAffinity=0-2 9",
                    "NUMAPolicy=bind",
                    "NUMAMask=0",
                    "TimerSlackNSec=1ms",
                    "CoredumpFilter=private-anonymous elf-headers",
                    "LimitNOFILE=1024:4096",
                    "LimitCPU=1min",
                    "Environment=A=1 \"B=two words\" C=\\t",
                    "EnvironmentFile=-/etc/default/x",
                    "SetCredential=token:a\\x00b",
                    "LoadCredential=cert:/etc/ssl/c.pem",
                    "ImportCredential=a.*",
                    "StandardInputText=a\\tb",
                    "StandardInputData=YWJj",
                    "StandardOutput=append:/var/log/x",
                    "StandardError=journal",
                    "LogExtraFields=A=b",
                    "LogFilterPatterns=~noise",
                    "LogRateLimitIntervalSec=30s",
                    "SyslogFacility=local0",
                    "SyslogLevel=notice",
                    "CapabilityBoundingSet=~CAP_SYS_ADMIN CAP_KILL",
                    "AmbientCapabilities=CAP_KILL",
                    "SecureBits=noroot keep-caps",
                    "SystemCallFilter=@basic-io",
                    "SystemCallErrorNumber=EPERM",
                    "RestrictAddressFamilies=~AF_PACKET",
                    "RestrictNamespaces=~net user",
                    "ProtectSystem=strict",
                    "PrivateTmp=yes",
                    "MountFlags=slave",
                    "ReadWritePaths=/a -/b '/c d'",
                    "ExecPaths=/a",
                    "NoExecPaths=/",
                    "BindPaths=/a /b:/c -/d:/e:norbind",
                    "BindReadOnlyPaths='/a b':/c",
                    "TemporaryFileSystem=/run:size=10M /tmp",
                    "RootHash=000102030405060708090a0b0c0d0e0f",
                    "RootImageOptions=ro usr:noexec",
                    "MountImages=/img.raw:/mnt:root:ro,nodev:usr:noexec",
                    "ExtensionImages=-/ext.raw",
                    "StateDirectory=foo bar:baz",
                    "RuntimeDirectoryMode=0700",
                });
}

TEST_F(TypedSettings, ControlGroups) {
    // Shares such as MemoryMax=50% depend on the machine, but both units are read on the same one
    // and must come to the same result. Settings for a device add one entry per line, and
    // /dev/null is used as a device that is there on any Linux system. With bus_slice_vtable as
    // the table of the type, the control group settings come in through all.
    expect_same("a.slice", bus_slice_vtable,
                {
                    "CPUWeight=idle",
                    "StartupIOWeight=77",
                    "CPUShares=99",
                    "CPUQuota=250%",
                    "CPUQuotaPeriodSec=10ms",
                    "AllowedCPUs=0-2 9",
                    "MemoryMax=50%",
                    "MemoryHigh=1G",
                    "MemoryLow=infinity",
                    "TasksMax=100",
                    "DeviceAllow=/dev/null rw",
                    "DeviceAllow=char-pts",
                    "DevicePolicy=closed",
                    "IOReadBandwidthMax=/dev/null 1M",
                    "IOWriteIOPSMax=/dev/null 1K",
                    "IODeviceWeight=/dev/null 5",
                    "IODeviceLatencyTargetSec=/dev/null 5ms",
                    "BlockIODeviceWeight=/dev/null 50",
                    "BlockIOWriteBandwidth=/dev/null 5M",
                    "IPAddressDeny=any",
                    "IPAddressAllow=10.0.0.0/8 fe80::1",
                    "SocketBindAllow=ipv4:tcp:80-89",
                    "IPIngressFilterPath=/sys/fs/bpf/a",
                    "BPFProgram=egress:/sys/fs/bpf/a",
                    "ManagedOOMSwap=kill",
                    "ManagedOOMMemoryPressureLimit=50%",
                    "MemoryPressureThresholdSec=100ms",
                    "DisableControllers=cpu io",
                    "NFTSet=cgroup:inet:filter:set1 user:ip:a:b",
                });
    // A scope gets these because they concern processes in the unit itself, which a slice does not
    // have.
    expect_same("a.scope", bus_scope_vtable, {"Delegate=cpu memory", "RuntimeMaxSec=5", "OOMPolicy=stop"});
}

TEST_F(TypedSettings, OtherTypes) {
    // Each Listen line ends up in one common list with its kind, so the three lines also check the
    // order of that list. TimeoutSec=7 has no unit of time and means seconds.
    expect_same("a.socket", bus_socket_vtable,
                {
                    "FileDescriptorName=x",
                    "ListenStream=/run/x.sock",
                    "ListenFIFO=/run/fifo",
                    "ListenNetlink=kobject-uevent 1",
                    "SocketProtocol=sctp",
                    "SocketMode=0600",
                    "IPTOS=low-delay",
                    "ReceiveBuffer=1M",
                    "MessageQueueMaxMessages=7",
                    "TimeoutSec=7",
                    "Symlinks=/a /b",
                    "ExecStartPre=!/bin/true",
                    "Timestamping=us",
                    "TriggerLimitBurst=9",
                });
    // Both timers must appear, although they are shown by different properties.
    expect_same("a.timer", bus_timer_vtable,
                {"OnBootSec=5min", "OnCalendar=daily", "AccuracySec=1us", "Persistent=yes"});
    expect_same(
        "a.path", bus_path_vtable,
        {"PathChanged=/etc/foo", "PathExistsGlob=/a/*", "DirectoryMode=0700", "TriggerLimitIntervalSec=1"});
    // TimeoutSec and the two switches belong to the mount's own table.
    expect_same("mnt.mount", bus_mount_vtable, {"TimeoutSec=10", "LazyUnmount=yes", "ReadWriteOnly=yes"});
    expect_same("srv.automount", bus_automount_vtable, {"ExtraOptions=a", "TimeoutIdleSec=5"});
}

// Where clients don't see a setting in one property, the line in the unit's file does.
TEST_F(TypedSettings, ComeBackAsLines) {
    // All lines of one call must belong to the same section, since a second header between them
    // would break the comparison. They also have to be in the form that the manager writes, such
    // as 5min and not 300s.
    const auto expect_lines = [&](const char *name, std::initializer_list<const char *> given) {
        Unit *u = load(name);
        ASSERT_EQ(unit_make_transient(u), 0);
        std::string lines;
        for (const char *line : given) {
            EXPECT_EQ(give(u, line), "") << line;
            lines += std::string(line) + "\n";
        }
        // The unit's file is still open, so its buffer must be written out before the text is
        // read.
        fflush(u->transient_file);
        const std::string text = text_of_file(folder.path(std::string("transient/") + name));
        // Everything from the first line to the end of the file is compared, which also catches
        // extra lines and a changed order.
        EXPECT_EQ(text.substr(text.find(given.begin()[0])), lines);
    };
    // These are settings that any type of unit has, with a timer as the example. The description
    // has a comma and a second equals sign, and only the first one may separate name and value.
    expect_lines("a.timer", {"Description=A, b=c", "Documentation=man:x(1)", "After=b.service",
                             "JobTimeoutSec=5min", "ConditionPathExists=|!/etc/x", "AssertPathExists=/x",
                             "SuccessActionExitStatus=7", "FailureAction=reboot", "StartLimitBurst=3",
                             "CollectMode=inactive-or-failed", "RequiresMountsFor=/srv"});
    // The mount's own settings are in another section and so need a call of their own.
    expect_lines("opt.mount", {"What=/dev/x", "Type=ext4", "Options=ro,nodev"});
}
