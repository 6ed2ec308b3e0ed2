// What clients see of the manager, and the settings that they may change.
#include "core/bus/manager-signals.h"
#include "core/manager/manager-state.h"
#include "core/unit-types/service.h"
#include "tests/core/bus/manager-calls.h"

#include <gmock/gmock.h>
#include <sys/prctl.h>
#include <sys/resource.h>

using testing::HasSubstr;
using testing::StartsWith;

// Adds the log control interface to the same path and with the same manager behind it, so that a
// change made through one interface can be read through the other.
struct ManagerProperties : ManagerCalls {
    ManagerProperties() {
        EXPECT_GE(cv_bus_add_object_vtable(buses.server.get(), nullptr, BUS_MANAGER_PATH,
                                           "org.freedesktop.LogControl1", bus_manager_log_control_vtable, m),
                  0);
    }
};

TEST_F(ManagerProperties, ShowFactsAndDefaults) {
    load("a.service", "[Service]\nExecStart=/bin/true\n");
    // Fields are written directly, with small numbers that differ, so a property that reads the
    // wrong field shows up in the comparison.
    m->timestamps[MANAGER_TIMESTAMP_INITRD_UNITS_LOAD_FINISH] = {.realtime = 5, .monotonic = 6};
    m->n_installed_jobs = 4;
    m->defaults.timeout_stop_usec = 7;
    // Has no effect until timeout_abort_set is true. Until then the abort timeout follows the stop
    // timeout and reads 7; once the flag is set below, it reads 8.
    m->defaults.timeout_abort_usec = 8;
    // The manager is lent the address of this local variable, so it must be taken out again before
    // the test ends. The plain property gives the hard limit, 20, and the one with "Soft" gives
    // 10. For RLIMIT_NOFILE no default is set, and the process's own hard limit appears.
    rlimit own, set = {.rlim_cur = 10, .rlim_max = 20};
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &own), 0);
    m->defaults.rlimit[RLIMIT_CORE] = &set;
    // For values that depend on the machine or on the manager's defaults, and so cannot be written
    // out.
    const auto number = [](uint64_t value) { return "<" + std::to_string(value) + ">"; };
    const struct {
        const char *name;
        std::string value;
    } cases[] = {
        {"Version", "<'255-34.hfx26'>"},
        {"Architecture", "<'x86-64'>"},
        {"InitRDUnitsLoadFinishTimestamp", "<5>"},
        {"InitRDUnitsLoadFinishTimestampMonotonic", "<6>"},
        {"NNames", number(hashmap_size(m->units))},
        {"NInstalledJobs", "<4>"},
        {"NFailedJobs", "<0>"},
        {"Progress", "<1.000000>"},
        {"SystemState", "<'initializing'>"},
        {"ConfirmSpawn", "<false>"},
        {"ControlGroup", "<'" + std::string(m->cgroup_root) + "'>"},
        {"DefaultStandardOutput", "<'journal'>"},
        {"DefaultTimeoutAbortUSec", "<7>"},
        {"DefaultStartLimitInterval", number(m->defaults.start_limit_interval_usec)},
        {"DefaultLimitCORE", "<20>"},
        {"DefaultLimitCORESoft", "<10>"},
        {"DefaultLimitNOFILE", number(own.rlim_max)},
        {"DefaultMemoryPressureWatch", "<'auto'>"},
        {"DefaultOOMPolicy", "<'stop'>"},
        {"CtrlAltDelBurstAction", "<'none'>"},
        {"TimerSlackNSec", number(prctl(PR_GET_TIMERSLACK))},
    };
    for (const auto &[name, value] : cases)
        EXPECT_EQ(property(name), value) << name;
    m->defaults.timeout_abort_set = true;
    EXPECT_EQ(property("DefaultTimeoutAbortUSec"), "<8>");
    m->defaults.rlimit[RLIMIT_CORE] = nullptr;

    // Every one of them can be read; former names stay out of the description.
    const std::string all = call_at("org.freedesktop.DBus.Properties", "GetAll", "s",
                                    BUS_MANAGER_NAME ".Manager"),
                      xml = call_at("org.freedesktop.DBus.Introspectable", "Introspect", nullptr);
    EXPECT_THAT(all, HasSubstr("('Features' <'+PAM "));
    // The quotation marks belong to the search: without them the former name would be found as the
    // beginning of the new one, and the next check would fail.
    EXPECT_THAT(xml, HasSubstr("\"DefaultStartLimitIntervalUSec\""));
    EXPECT_THAT(xml, testing::Not(HasSubstr("\"DefaultStartLimitInterval\"")));
    EXPECT_THAT(xml, testing::Not(HasSubstr("\"ShutdownWatchdogUSec\"")));
}

TEST_F(ManagerProperties, ChangeLogging) {
    const std::string before = property("LogLevel"), target = property("LogTarget");
    EXPECT_EQ(set("LogLevel", "s", "emerg"), "");
    // A second change on top of the first shows that the empty string below goes back to the level
    // before both, not to "emerg".
    EXPECT_EQ(set("LogLevel", "s", "crit"), "");
    EXPECT_EQ(property("LogLevel"), "<'crit'>");
    EXPECT_EQ(set("LogLevel", "s", "loud"), "InvalidArgs: Invalid log level 'loud'");
    EXPECT_EQ(set("LogLevel", "s", ""), "");
    EXPECT_EQ(property("LogLevel"), before);

    // The target is set through the log control interface but read from the manager's own, which
    // shows that both work on the same state.
    const auto set_control = [&](const char *name, const char *value) {
        return call_at("org.freedesktop.DBus.Properties", "Set", "ssv", "org.freedesktop.LogControl1", name,
                       "s", value);
    };
    EXPECT_EQ(set_control("LogTarget", "null"), "");
    EXPECT_EQ(property("LogTarget"), "<'null'>");
    EXPECT_EQ(set_control("LogTarget", "nowhere"), "InvalidArgs: Invalid log target 'nowhere'");
    EXPECT_EQ(set_control("LogTarget", ""), "");
    EXPECT_EQ(property("LogTarget"), target);
}

TEST_F(ManagerProperties, ChangeWatchdogs) {
    m->watchdog[WATCHDOG_REBOOT] = 5;
    // Infinity means that nothing overrides the configured 5. Setting the property fills this
    // field, so 6 wins until infinity is written again and the 5 returns. The calls alternate
    // between two names for the same watchdog.
    m->watchdog_overridden[WATCHDOG_REBOOT] = USEC_INFINITY;
    EXPECT_EQ(property("RebootWatchdogUSec"), "<5>");
    EXPECT_EQ(set("ShutdownWatchdogUSec", "t", uint64_t(6)), "");
    EXPECT_EQ(property("RebootWatchdogUSec"), "<6>");
    EXPECT_EQ(set("RebootWatchdogUSec", "t", USEC_INFINITY), "");
    EXPECT_EQ(property("ShutdownWatchdogUSec"), "<5>");
    EXPECT_EQ(set("KExecWatchdogUSec", "t", uint64_t(7)), "");
    EXPECT_EQ(m->watchdog_overridden[WATCHDOG_KEXEC], 7u);
    EXPECT_THAT(set("RuntimeWatchdogPreGovernor", "s", "a\"b"), StartsWith("InvalidArgs: "));
    // A boolean is passed as an int on the bus, so 0 is the right width for "b".
    EXPECT_EQ(set("ServiceWatchdogs", "b", 0), "");
    EXPECT_FALSE(m->service_watchdogs);
    EXPECT_THAT(set("Version", "s", "1"), StartsWith("PropertyReadOnly: "));

    // In a user's manager the change is accepted without an error, yet the property reads as
    // infinity, 2^64 - 1, and not as the 7 just written.
    m->runtime_scope = RUNTIME_SCOPE_USER;
    EXPECT_EQ(set("RuntimeWatchdogUSec", "t", uint64_t(7)), "");
    EXPECT_EQ(property("RuntimeWatchdogUSec"), "<18446744073709551615>");
    // The manager was set up for the system scope and should be taken down in the same one.
    m->runtime_scope = RUNTIME_SCOPE_SYSTEM;
}

TEST_F(ManagerProperties, AreAnnounced) {
    Unit *u = load("a.service", "[Service]\nExecStart=/bin/true\n");
    // Throws away whatever loading the unit has announced, so that the next reading holds just the
    // change of the count.
    news();
    EXPECT_GE(manager_update_failed_units(m, u, true), 0);
    // The count goes from 0 to 1 and travels with its new value; the empty list at the end would
    // name properties sent without one. The blank after each signal comes from the way they are
    // gathered.
    EXPECT_EQ(news(), "PropertiesChanged('org.freedesktop.corvane1.Manager' [('NFailedUnits' <1>)] []) ");
    EXPECT_GE(manager_update_failed_units(m, u, false), 0);
    news();
    // Six different numbers reveal a swapped argument.
    bus_manager_send_finished(m, 1, 2, 3, 4, 5, 6);
    bus_manager_send_reloading(m, true);
    EXPECT_EQ(news(), "StartupFinished(1 2 3 4 5 6) Reloading(true) ");
}
