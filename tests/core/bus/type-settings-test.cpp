// New units of each type take their settings over the bus, and show them there.
#include "core/bus/object-tables.h"
#include "core/unit-types/mount.h"
#include "core/unit-types/path.h"
#include "core/unit-types/scope.h"
#include "core/unit-types/service.h"
#include "core/unit-types/socket.h"
#include "core/unit-types/timer.h"
#include "tests/core/bus/bus-settings.h"

#include <gmock/gmock.h>

// Makes a unit of each type, gives it the settings of that type and checks three views of them:
// the line or error text that set returns, the field in the unit, and the properties shown over
// the bus. The views often differ on purpose, as the line keeps what the client wrote while the
// unit holds a simplified or converted value. The expected bus texts have no blanks, so "INT323;"
// is an INT32 with the value 3. Within a test the order counts, because shown covers all that was
// set before.
struct TypeSettings : NewUnit {};
using testing::HasSubstr;

TEST_F(TypeSettings, Sockets) {
    Socket *s = make<Socket>("a.socket");
    // The first text of each pair completes the name of the line: Stream becomes ListenStream.
    EXPECT_EQ(set("Listen", "a(ss)", 2, "Stream", "/run/x.sock", "Datagram", "127.0.0.1:53"),
              "ListenStream=/run/x.sock\nListenDatagram=127.0.0.1:53\n");
    // The address itself is valid, but this kind of socket does not exist for IP.
    EXPECT_EQ(set("Listen", "a(ss)", 1, "SequentialPacket", "127.0.0.1:5"),
              "Address family not supported: 127.0.0.1:5");
    EXPECT_EQ(set("Listen", "a(ss)", 1, "FIFO", "fifo"), "Invalid socket path: fifo");
    EXPECT_EQ(set("Listen", "a(ss)", 1, "Pipe", "/x"), "Unknown Socket type: Pipe");
    EXPECT_EQ(set("Listen", "a(ss)", 1, "FIFO", "/a\nAccept=yes"), "Invalid Listen setting: /a\nAccept=yes");
    // 6 is the number of TCP and 132 that of SCTP. A known protocol is not enough; it must be one
    // that this setting takes.
    EXPECT_EQ(set("SocketProtocol", "i", 6), "Invalid SocketProtocol setting: 6");
    EXPECT_EQ(set("SocketProtocol", "i", 132), "SocketProtocol=sctp\n");
    EXPECT_EQ(set("Timestamping", "s", "usec"), "Timestamping=usec\n");
    EXPECT_EQ(s->timestamping, SOCKET_TIMESTAMPING_US);
    EXPECT_EQ(set("FileDescriptorName", "s", "a:b"), "Invalid FileDescriptorName setting: a:b");
    // Zero means to wait without limit, so the unit holds USEC_INFINITY.
    EXPECT_EQ(set("TimeoutUSec", "t", uint64_t(0)), "TimeoutSec=0\n");
    EXPECT_EQ(s->timeout_usec, USEC_INFINITY);
    EXPECT_EQ(set("IPTOS", "i", 8), "IPTOS=throughput\n");
    EXPECT_EQ(set("Symlinks", "as", 1, "here"), "Symlink path is not absolute: here");
    EXPECT_EQ(set("Symlinks", "as", 2, "/a", "/b"), "Symlinks=/a /b\n");
    // Signals on Linux end at 64 on common machines, so 65 is the first one beyond.
    EXPECT_EQ(set("KillSignal", "i", 65), "Invalid KillSignal setting: 65");
    EXPECT_EQ(set("KillSignal", "i", 15), "KillSignal=TERM\n");
    EXPECT_EQ(set("NonBlocking", "b", 1), "");

    const std::string all = shown(u, bus_socket_vtable);
    EXPECT_THAT(all, HasSubstr("STRING\"Stream\";STRING\"/run/x.sock\";"));
    // The name "a:b" was refused above, so the unit's own name is shown as the default.
    EXPECT_THAT(all, HasSubstr("STRING\"FileDescriptorName\";VARIANT\"s\"{STRING\"a.socket\";"));
    // An empty list removes the ports of every kind, though the line written for it names only
    // ListenStream.
    EXPECT_EQ(set("Listen", "a(ss)", 0), "ListenStream=\n");
    EXPECT_EQ(s->ports, nullptr);
}

TEST_F(TypeSettings, Services) {
    const Service *s = make<Service>("a.service");
    EXPECT_EQ(set("Type", "s", "forking"), "Type=forking\n");
    EXPECT_EQ(set("Type", "s", "spoon"), "Invalid Type setting: spoon");
    // The line keeps the path as given, but the unit stores it below /run, as pid_file shows
    // further down.
    EXPECT_EQ(set("PIDFile", "s", "/var/run/x.pid"), "PIDFile=/var/run/x.pid\n");
    EXPECT_EQ(set("PIDFile", "s", "/run/../x.pid"), "PIDFile= path '/run/../x.pid' is not valid");
    EXPECT_STREQ(s->pid_file, "/run/x.pid");
    // A timeout of zero is still one that was set: start_timeout_defined becomes true although the
    // time is infinite.
    EXPECT_EQ(set("TimeoutStartUSec", "t", uint64_t(0)), "TimeoutStartSec=0\n");
    EXPECT_TRUE(s->start_timeout_defined);
    EXPECT_EQ(s->timeout_start_usec, USEC_INFINITY);
    EXPECT_EQ(set("ReloadSignal", "i", 0), "Invalid ReloadSignal setting: 0");
    // A bus name needs at least two parts with a dot between them.
    EXPECT_EQ(set("BusName", "s", "a"), "Invalid BusName setting: a");
    // The number holds the flags for opening the file, and 2 is the one written as append.
    EXPECT_EQ(set("OpenFile", "a(sst)", 1, "/a", "log", uint64_t(2)), "OpenFile=/a:log:append\n");
    EXPECT_EQ(set("ExecStart", "a(sasb)", 1, "/bin/true", 1, "/bin/true", 0), "ExecStart=\"/bin/true\"\n");
    EXPECT_EQ(set("SuccessExitStatus", "(aiai)", 1, 3, 1, 15),
              "SuccessExitStatus=3\nSuccessExitStatus=TERM\n");
    // The command was given through ExecStart, but it also shows under ExecStartEx, whose structs
    // have more members than the three that a client sends.
    const std::string all = shown(u, bus_service_vtable);
    for (const char *part :
         {"STRING\"PIDFile\";VARIANT\"s\"{STRING\"/run/x.pid\";",
          "STRING\"SuccessExitStatus\";VARIANT\"(aiai)\"{STRUCT\"aiai\"{ARRAY\"i\"{INT323;",
          "STRING\"ExecStartEx\";VARIANT\"a(sasasttttuii)\"{", "STRING\"/a\";STRING\"log\";UINT642;"})
        EXPECT_THAT(all, HasSubstr(part));
}

TEST_F(TypeSettings, Timers) {
    const Timer *t = make<Timer>("a.timer");
    // The base of the timer is a member of the struct and becomes the name of the line; 90000000
    // microseconds are 1min 30s.
    EXPECT_EQ(set("TimersMonotonic", "a(st)", 1, "OnBootSec", uint64_t(90000000)), "OnBootSec=1min 30s\n");
    // A calendar time is no span after some event, so this list does not take it.
    EXPECT_EQ(set("TimersMonotonic", "a(st)", 1, "OnCalendar", uint64_t(5)),
              "Invalid timer base: OnCalendar");
    EXPECT_EQ(set("TimersCalendar", "a(ss)", 1, "OnCalendar", "bogus"), "Invalid calendar spec");
    EXPECT_EQ(set("OnCalendar", "s", "daily"), "OnCalendar=daily\n");
    EXPECT_EQ(set("AccuracySec", "t", uint64_t(1000000)), "AccuracySec=1s\n");
    const std::string all = shown(u, bus_timer_vtable);
    EXPECT_THAT(all, HasSubstr("STRING\"OnBootUSec\";UINT6490000000;"));
    // The calendar text is shown in its full form: "daily" becomes "*-*-* 00:00:00", here without
    // the blanks.
    EXPECT_THAT(all, HasSubstr("STRING\"OnCalendar\";STRING\"*-*-*00:00:00\";"));
    // Clearing the monotonic timers also removes the calendar one set above, as both kinds are in
    // the same list.
    EXPECT_EQ(set("TimersMonotonic", "a(st)", 0), "OnActiveSec=\n");
    EXPECT_EQ(t->values, nullptr);
}

TEST_F(TypeSettings, PathsAndMounts) {
    make<Path>("a.path");
    EXPECT_EQ(set("Paths", "a(ss)", 2, "PathChanged", "/a//b", "PathExists", "/c"),
              "PathChanged=/a//b\nPathExists=/c\n");
    EXPECT_EQ(set("Paths", "a(ss)", 1, "PathChanged", "b"), "Path in PathChanged is not absolute: b");
    // The newest path comes first here, so /c stands before /a/b. The doubled slash is gone from
    // the unit but not from the line.
    EXPECT_THAT(shown(u, bus_path_vtable),
                HasSubstr("STRING\"/c\";};STRUCT\"ss\"{STRING\"PathChanged\";STRING\"/a/b\";"));

    // From here on, set and shown work on the mount.
    const Mount *m = make<Mount>("mnt.mount");
    EXPECT_EQ(set("What", "s", "/dev/x"), "What=/dev/x\n");
    EXPECT_EQ(set("Where", "s", "mnt"), "Invalid Where setting: mnt");
    EXPECT_EQ(set("LazyUnmount", "b", 1), "LazyUnmount=yes\n");
    EXPECT_TRUE(m->lazy_unmount);
    EXPECT_THAT(shown(u, bus_mount_vtable), HasSubstr("STRING\"LazyUnmount\";VARIANT\"b\"{BOOLEANtrue;"));
}

TEST_F(TypeSettings, Scopes) {
    const Scope *s = make<Scope>("a.scope");
    EXPECT_EQ(set("OOMPolicy", "s", "stop"), "OOMPolicy=stop\n");
    BusError error;
    const OwnedMessage controller = message("s", ":1.5"); // a private connection has no names
    // The handler is called directly because the error code matters here and not a text.
    EXPECT_EQ(UNIT_VTABLE(u)->bus_set_property(u, "Controller", controller.get(), UNIT_RUNTIME, &error),
              -EOPNOTSUPP);
    EXPECT_EQ(s->controller, nullptr);
    // A scope takes in processes that exist already, so an empty list of them is an error.
    const OwnedMessage none = message("au", 0);
    EXPECT_EQ(UNIT_VTABLE(u)->bus_set_property(u, "PIDs", none.get(), UNIT_RUNTIME, &error), -EINVAL);
    EXPECT_THAT(shown(u, bus_scope_vtable), HasSubstr("STRING\"OOMPolicy\";VARIANT\"s\"{STRING\"stop\";"));
}
