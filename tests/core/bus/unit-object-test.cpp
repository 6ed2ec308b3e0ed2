// A unit as clients see and change it.
#include "core/bus/object-tables.h"
#include "core/bus/service-object.h"
#include "core/bus/transient-units.h"
#include "core/bus/unit-object.h"
#include "core/unit-types/service.h"
#include "tests/core/bus/bus-settings.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

// Builds messages from a type string and values and hands them straight to the code that answers
// for a unit. The helpers return plain text, so a test compares a whole answer at once.
struct UnitObject : BusSettings {
    // What a request does: the number of settings, or why it is refused.
    template <typename... Values> std::string request(Unit *u, const char *types, Values... values) {
        BusError error;
        const OwnedMessage m = message(types, values...);
        const int r = bus_unit_set_properties(u, m.get(), UNIT_RUNTIME, false, &error);
        return r < 0 ? error.name + std::string(": ") + error.message : std::to_string(r);
    }
    // Calls a method's handler directly, with the unit as its userdata, and keeps only the
    // message, not the error's name. An error without a message gives an empty text, since a
    // std::string can't be made from a null pointer.
    template <typename... Values>
    std::string refusal(int (*method)(cv_bus_message *, void *, cv_bus_error *), Unit *u, const char *types,
                        Values... values) {
        BusError error;
        const OwnedMessage m = message(types, values...);
        EXPECT_LT(method(m.get(), u, &error), 0);
        return error.message ? error.message : "";
    }
};

TEST_F(UnitObject, ShowsWhatItIs) {
    Unit *u = load("a.service", "[Unit]\nDescription=Something\nWants=b.target\nConditionPathExists=|!/none\n"
                                "[Service]\nExecStart=/bin/true\n");
    const std::string all = shown(u, bus_unit_vtable);
    // The dump has no blanks and puts each value right behind its type: UINT320 is the UINT32 0 of
    // a unit without a job. The two BOOLEANtrue of the condition come from the | and the ! before
    // /none.
    for (const char *part : {"STRING\"Id\";VARIANT\"s\"{STRING\"a.service\";",
                             "STRING\"Description\";VARIANT\"s\"{STRING\"Something\";",
                             "STRING\"Wants\";VARIANT\"as\"{ARRAY\"s\"{STRING\"b.target\";",
                             "STRING\"ActiveState\";VARIANT\"s\"{STRING\"inactive\";",
                             "STRING\"Job\";VARIANT\"(uo)\"{STRUCT\"uo\"{UINT320;",
                             "STRING\"ConditionPathExists\";BOOLEANtrue;BOOLEANtrue;STRING\"/none\";INT320;"})
        EXPECT_THAT(all, HasSubstr(part));
    EXPECT_THAT(
        shown(load("missing.service"), bus_unit_vtable),
        HasSubstr("STRING\"org.freedesktop.corvane1.NoSuchUnit\";STRING\"Unitmissing.servicenotfound.\";"));
    // These are the first digits of 18446744073709551615, the largest 64-bit number, shown for a
    // unit that has no peak to report.
    EXPECT_THAT(shown(u, bus_unit_cgroup_vtable),
                HasSubstr("STRING\"MemoryPeak\";VARIANT\"t\"{UINT64184467440"));
}

TEST_F(UnitObject, ShowsPathsAndArgumentsWithAnyBytes) {
    // Escaped in a unit name, \xff is the single byte 255, which is not valid UTF-8, while strings
    // on the bus have to be. So it must be shown as U+FFFD wherever it turns up: in paths made
    // from the name, where a dash is a slash, and in settings that take it in through %I.
    Unit *mount = load("x-\\xff-y.mount", "[Mount]\nWhat=tmpfs\n"),
         *service = load("a@\\xff.service", "[Service]\nExecStart=/bin/echo %I\nOpenFile=/\\xff:x\n"
                                            "LoadCredential=a:/%I\n");
    EXPECT_THAT(shown(mount, bus_unit_vtable), HasSubstr("STRING\"/x/\ufffd\""));
    EXPECT_THAT(shown(mount, bus_mount_vtable), HasSubstr("STRING\"/x/\ufffd/y\""));
    EXPECT_THAT(shown(service, bus_service_vtable),
                AllOf(HasSubstr("STRING\"\ufffd\""), HasSubstr("STRING\"/\ufffd\"")));
    EXPECT_THAT(shown(service, bus_exec_vtable, unit_get_exec_context(service)),
                HasSubstr("STRING\"/\ufffd\""));
}

TEST_F(UnitObject, ARequestTakesEffectWholeOrNotAtAll) {
    Unit *u = load("a.timer");
    ASSERT_EQ(unit_make_transient(u), 0);
    // RefuseManualStart is valid and comes first, yet the flag stays false below: the whole
    // message is checked before any of it is applied.
    EXPECT_EQ(
        request(u, "a(sv)", 2, "RefuseManualStart", "b", 1, "Nonsense", "b", 1),
        "org.freedesktop.DBus.Error.PropertyReadOnly: Cannot set property Nonsense, or unknown property.");
    EXPECT_FALSE(u->refuse_manual_start);
    EXPECT_EQ(request(u, "a(sv)", 2, "RefuseManualStart", "b", 1, "JobTimeoutUSec", "t", uint64_t(0)), "2");
    EXPECT_TRUE(u->refuse_manual_start);
    // A timeout of 0 means no limit and is stored as infinity. The running timeout holds the same,
    // though the request doesn't name it.
    EXPECT_EQ(u->job_timeout, USEC_INFINITY);
    EXPECT_EQ(u->job_running_timeout, USEC_INFINITY);
    EXPECT_EQ(request(u, "a(sv)", 1, "RefuseManualStart", "s", "x"),
              "System.Error.ENXIO: Failed to set unit properties: Unexpected message contents");
}

// Clients make it of command lines.
TEST_F(UnitObject, ADescriptionMayHaveSeveralLines) {
    Unit *u = load("a.timer");
    ASSERT_EQ(unit_make_transient(u), 0);
    EXPECT_EQ(request(u, "a(sv)", 2, "Description", "s", "sh -c 'a\nb' \\", "AllowIsolate", "b", 1), "2");
    EXPECT_STREQ(u->description, "sh -c 'a\nb' \\");
    // The file is written through a stdio buffer, so without the flush the text read below could
    // lack its end.
    fflush(u->transient_file);
    // A setting takes one line, so the break becomes a space. The last backslash gets a space
    // behind it, or it would join the next line to this one and swallow AllowIsolate=yes.
    EXPECT_THAT(text_of_file(u->fragment_path), HasSubstr("Description=sh -c 'a b' \\ \nAllowIsolate=yes\n"));
}

TEST_F(UnitObject, SaysWhatCannotBeKept) {
    Unit *u = load("a.service", "[Service]\nExecStart=/bin/true\n");
    folder.file("etc.control/a.service.d", "in the way of the folder");
    BusError error;
    const OwnedMessage m = message("a(sv)", 2, "CPUWeight", "t", uint64_t(7), "Description", "s", "x");
    EXPECT_EQ(bus_unit_set_properties(u, m.get(), UNIT_PERSISTENT, true, &error), -ENOTDIR);
    EXPECT_THAT(error.message, HasSubstr("can't be kept"));
    // Only the copy on disk failed: both settings are in force on the unit although the call
    // returned an error.
    EXPECT_EQ(unit_get_cgroup_context(u)->cpu_weight, 7u);
    EXPECT_STREQ(u->description, "x");
}

TEST_F(UnitObject, RefusesWhatNoUnitCanBe) {
    Unit *u = load("a.service");
    ASSERT_EQ(unit_make_transient(u), 0);
    // Cuts at the first ": ", which ends the error's name; the message may have another one, as
    // the one about Documentation does. For an accepted request, "1", nothing is found, npos + 2
    // wraps to 1 and the reason is empty.
    const auto reason = [&](const char *name, const char *value) {
        const std::string answer = request(u, "a(sv)", 1, name, "as", 1, value);
        return answer.substr(answer.find(": ") + 2);
    };
    EXPECT_EQ(reason("Wants", "b@.service"), "Invalid unit name b@.service");
    EXPECT_EQ(reason("WantedBy", "b.service"), "Dependency type WantedBy may not be created transiently.");
    EXPECT_EQ(reason("RequiresMountsFor", "srv"), "Path specified in RequiresMountsFor is not absolute: srv");
    EXPECT_EQ(reason("Documentation", "here"), "Invalid URL in Documentation: here");
    EXPECT_EQ(reason("Markers", "dirty"), "Unknown marker \"dirty\".");
    EXPECT_EQ(request(u, "a(sv)", 1, "Slice", "s", "b.service"),
              "org.freedesktop.DBus.Error.InvalidArgs: Unit name 'b.service' is not a slice");
    EXPECT_EQ(request(load("a.timer"), "a(sv)", 1, "Slice", "s", "a.slice"),
              "org.freedesktop.DBus.Error.PropertyReadOnly: Cannot set property Slice, or unknown property.");

    // needs-reload is bit 1 and needs-restart bit 2: adding 2 to 1 gives 3, and taking 1 away
    // leaves 2. Names with and without a sign can't be mixed in one list.
    EXPECT_EQ(request(u, "a(sv)", 1, "Markers", "as", 1, "needs-reload"), "1");
    EXPECT_EQ(request(u, "a(sv)", 1, "Markers", "as", 1, "+needs-restart"), "1");
    EXPECT_EQ(u->markers, 3u);
    EXPECT_EQ(request(u, "a(sv)", 1, "Markers", "as", 1, "-needs-reload"), "1");
    EXPECT_EQ(u->markers, 2u);
    EXPECT_THAT(request(u, "a(sv)", 1, "Markers", "as", 2, "+needs-restart", "needs-reload"),
                HasSubstr("Bad marker syntax."));
}

TEST_F(UnitObject, MethodsCheckTheirArguments) {
    Unit *u = load("a.service", "[Service]\nExecStart=/bin/true\n");
    EXPECT_EQ(refusal(bus_unit_method_kill, u, "si", "nobody", 15), "Invalid who argument: nobody");
    // An empty first argument is accepted, so the answer is about the signal: 65 is one above 64,
    // the highest on common Linux machines.
    EXPECT_EQ(refusal(bus_unit_method_kill, u, "si", "", 65), "Signal number out of range.");
    EXPECT_EQ(refusal(bus_unit_method_clean, u, "as", 1, "attic"), "Invalid resource type: attic");
    EXPECT_EQ(refusal(bus_unit_method_attach_processes, u, "sau", "a", 0),
              "Control group path is not absolute: a");
    // An empty path passes the check of its form, so the next check answers: this service lacks
    // Delegate=yes.
    EXPECT_EQ(refusal(bus_unit_method_attach_processes, u, "sau", "", 0),
              "Process migration not available on non-delegated units.");
    EXPECT_EQ(refusal(bus_unit_method_unref, u, ""), "Unit has not been referenced yet.");

    // Whatever came in there would go on beside a service that is dead.
    Unit *delegating = load("c.service", "[Service]\nExecStart=/bin/true\nDelegate=yes\n");
    for (const ServiceState state : {SERVICE_CLEANING, SERVICE_AUTO_RESTART}) {
        as<Service>(delegating)->state = state;
        EXPECT_EQ(refusal(bus_unit_method_attach_processes, delegating, "sau", "", 0),
                  "Unit is not active, refusing.");
    }
    as<Service>(delegating)->state = SERVICE_DEAD;

    // The marks - and + before a path don't count when it is compared, so -+/opt covers /opt/b. A
    // target is refused when it is the hidden path itself or lies below it.
    Unit *hiding = load("b.service", "[Service]\nExecStart=/bin/true\nInaccessiblePaths=-/srv -+/opt\n");
    for (const char *hidden : {"/srv", "/srv/a", "/opt/b"})
        EXPECT_EQ(refusal(bus_service_method_bind_mount, hiding, "ssbb", "/tmp", hidden, 0, 0),
                  hidden + std::string(" is not accessible to this unit"));
}
