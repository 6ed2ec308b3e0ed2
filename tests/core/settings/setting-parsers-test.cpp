/*
 * Checks the parsers of single settings: command lines, streams, environment, conditions, and the
 * settings of services, sockets, timers, paths and swaps. Most tests create one unit, send it
 * lines through Loading and compare its fields and the logged messages, so later calls build on
 * the state left by earlier ones. A result that starts with "!" means that the lines keep the unit
 * from starting. The last test has no unit and calls the parsers of the manager's configuration
 * directly with a target variable.
 */
#include "core/settings/setting-parsers.h"

#include "basic/text/text-edit.h"
#include "core/settings/settings-table.h"
#include "core/unit-types/path.h"
#include "core/unit-types/service.h"
#include "core/unit-types/socket.h"
#include "core/unit-types/swap.h"
#include "core/unit-types/timer.h"
#include "core/units/unit-specifiers.h"
#include "shared/conditions/start-conditions.h"
#include "shared/net/address-text.h"
#include "tests/core/settings/read-settings.h"

#include <gmock/gmock.h>
#include <string>

using namespace std::string_literals;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

// "2:/bin/sh foo|-c": flags, path and arguments.
std::string commands(const ExecCommand *list) {
    std::string text;
    // The arguments include number zero, so "/bin/echo a" comes out as "0:/bin/echo /bin/echo|a".
    for (const ExecCommand *c = list; c; c = c->command.next)
        text += (c == list ? "" : " ; ") + std::to_string(c->flags) + ":" + c->path + " " + joined(c->argv);
    return text;
}

TEST(CommandParsers, CommandLines) {
    // A semicolon separates commands just when it stands alone, unquoted and unescaped; in "a;" it
    // belongs to the argument. The path is simplified, but argument zero keeps the spelling
    // /bin//echo, and @ takes it from the next word instead. Prefixes add up in the flags: : and +
    // together give 18. A leading - turns an error into a mere message, and the rest of the line
    // is dropped, as with /bin/z. A command read before a fatal error stays in the list.
    const struct {
        // A message that begins with "!" marks a row whose error must be fatal; the mark itself is
        // not part of the logged text.
        const char *value, *result, *message = "";
    } cases[] = {
        {"/bin/echo a ; /bin/echo b", "0:/bin/echo /bin/echo|a ; 0:/bin/echo /bin/echo|b"},
        {"/bin/echo a;", "0:/bin/echo /bin/echo|a;"},
        {"/bin/echo \\; x", "0:/bin/echo /bin/echo|;|x"},
        {"; /bin/echo ';'", "0:/bin/echo /bin/echo|;"},
        {"/bin//echo 'a b' \"\\x41\"", "0:/bin/echo /bin//echo|a b|A"},
        {"-/bin/false", "1:/bin/false /bin/false"},
        {"@/bin/sh foo -c x", "0:/bin/sh foo|-c|x"},
        {"!!/bin/true", "8:/bin/true /bin/true"},
        {":+true %i", "18:true true|b"},
        {"-", "", "Empty path in command line, ignoring: '-'"},
        {"@", "", "!Empty path in command line: '@'"},
        {"@/bin/sh", "", "!Empty executable name or zeroeth argument: "},
        {"/bin/a ; foo/bar", "0:/bin/a /bin/a",
         "!Neither a valid executable name nor an absolute path: foo/bar"},
        {"+!/bin/true", "", "!Neither a valid executable name nor an absolute path: !/bin/true"},
        {"/bin/", "", "!Executable path specifies a directory: /bin/"},
        {"-/bin/x %y ; /bin/z", "", "Failed to resolve unit specifiers in %y, ignoring: "},
        {"/bin/x 'a", "", "!Unbalanced quoting, ignoring: "},
    };
    const Loading<Service> s("a@b.service");
    for (const auto &[value, result, message] : cases) {
        // The empty ExecStart= removes the commands of the row before, since further lines would
        // be added to them.
        const std::string output = s("ExecStart=\nExecStart="s + value);
        EXPECT_EQ(commands(s->exec_command[SERVICE_EXEC_START]), result) << value;
        EXPECT_EQ(output.starts_with('!'), *message == '!') << output;
        // The comparison yields 0 or 1, so adding it to the pointer skips the mark. Rows without a
        // message must log nothing at all.
        EXPECT_THAT(output, *message ? testing::Matcher<std::string>(HasSubstr(message + (*message == '!')))
                                     : IsEmpty())
            << value;
    }
}

TEST(CommandParsers, StandardStreams) {
    const Loading<Service> s("a@b.service");
    ExecContext &c = s->exec_context;
    // The arrays are indexed by descriptor: 0 is the input, 1 the output. The file path is
    // simplified as well as expanded.
    EXPECT_EQ(s("StandardInput=fd:%i\nStandardOutput=append:/var//log/%i\nStandardError=fd"), "");
    EXPECT_EQ(c.std_input, EXEC_INPUT_NAMED_FD);
    EXPECT_STREQ(c.stdio_fdname[0], "b");
    EXPECT_EQ(c.std_output, EXEC_OUTPUT_FILE_APPEND);
    EXPECT_STREQ(c.stdio_file[1], "/var/log/b");
    EXPECT_EQ(c.std_error, EXEC_OUTPUT_NAMED_FD);
    // The obsolete type is still accepted and becomes the journal. The path of the earlier append:
    // has to go with it.
    EXPECT_THAT(s("StandardOutput=syslog"), HasSubstr("Standard output type syslog is obsolete"));
    EXPECT_EQ(c.std_output, EXEC_OUTPUT_JOURNAL);
    EXPECT_EQ(c.stdio_file[1], nullptr);
    EXPECT_THAT(s("StandardError=file:x"), HasSubstr("StandardError= path is not absolute"));
    EXPECT_THAT(s("StandardInput=file\nStandardError=truncate"),
                testing::AllOf(HasSubstr("input specifier, ignoring: file"),
                               HasSubstr("specifier, ignoring: truncate")));
    EXPECT_EQ(c.std_error, EXEC_OUTPUT_NAMED_FD);

    // Text lines are unescaped and get a newline each, while the decoded data is added as it is,
    // so the d ends without one.
    EXPECT_EQ(s("StandardInputText=a\\x42 %i\nStandardInputText=c\nStandardInputData=ZA=="), "");
    EXPECT_EQ(std::string(static_cast<char *>(c.stdin_data), c.stdin_data_size), "aB b\nc\nd");
    // Just the recorded size changes; the buffer still holds eight bytes. The limit must therefore
    // be checked before anything is written. One byte more than 64 MiB is 67108865.
    c.stdin_data_size = 64 * 1024 * 1024; // as if it were full
    EXPECT_THAT(s("StandardInputData=ZA=="), HasSubstr("Standard input data too large (67108865)"));
    EXPECT_THAT(s("StandardInputText=x"), HasSubstr("Standard input data too large (67108865)"));
    EXPECT_EQ(s("StandardInputData="), "");
    EXPECT_EQ(c.stdin_data_size, 0u);
}

TEST(CommandParsers, Environment) {
    const Loading<Service> s("a@b.service");
    ExecContext &c = s->exec_context;
    // The later A=4 replaces A=1 at its old place in the list.
    EXPECT_EQ(s("Environment=A=1 \"B=2 3\" A=4 I=%i"), "");
    EXPECT_EQ(joined(c.environment), "A=4|B=2 3|I=b");
    EXPECT_THAT(s("Environment=1A=x C=5"), HasSubstr("Invalid environment assignment, ignoring: 1A=x"));
    EXPECT_EQ(joined(c.environment), "A=4|B=2 3|I=b|C=5");
    // PassEnvironment= takes bare names and stores the repeated A once. UnsetEnvironment= takes
    // assignments too, and keeps the words read before the open quote.
    EXPECT_THAT(s("PassEnvironment=A B A=1 A\nUnsetEnvironment=A=1 X 'Y"),
                testing::AllOf(HasSubstr("Invalid environment name for PassEnvironment, ignoring: A=1"),
                               HasSubstr("Trailing garbage in UnsetEnvironment")));
    EXPECT_EQ(joined(c.pass_environment), "A|B");
    EXPECT_EQ(joined(c.unset_environment), "A=1|X");
    EXPECT_THAT(s("EnvironmentFile=-/etc//a\nEnvironmentFile=b"), HasSubstr("path is not absolute"));
    EXPECT_EQ(joined(c.environment_files), "-/etc/a");

    // There is no unit to resolve specifiers with here, and none that owns the list, so the test
    // frees it itself.
    char **own = nullptr; // the manager's own configuration
    EXPECT_EQ(config_parse_environ(nullptr, "f", 1, "Manager", 1, "DefaultEnvironment", RUNTIME_SCOPE_SYSTEM,
                                   "U=%U T=%T", &own, nullptr),
              0);
    EXPECT_EQ(joined(own), "U=0|T=/tmp");
    strv_free(own);
}

TEST(CommandParsers, WorkingDirectory) {
    // The rows share one unit and depend on their order. The refused values -x, - and x leave the
    // home directory from "-~" in place, and only the one without a dash is fatal. The empty value
    // clears the path and the home flag, but missing_ok stays true.
    const struct {
        const char *value, *path;
        bool home, missing_ok, fatal;
    } cases[] = {
        {"/a//%i", "/a/b", false, false, false},
        {"-/c", "/c", false, true, false},
        {"-~", nullptr, true, true, false},
        {"-x", nullptr, true, true, false}, // refused: nothing changes
        {"-", nullptr, true, true, false},
        {"x", nullptr, true, true, true},
        {"", nullptr, false, true, false},
    };
    const Loading<Service> s("a@b.service");
    for (const auto &[value, path, home, missing_ok, fatal] : cases) {
        EXPECT_EQ(s("WorkingDirectory="s + value).starts_with('!'), fatal) << value;
        EXPECT_STREQ(s->exec_context.working_directory, path) << value;
        EXPECT_EQ(s->exec_context.working_directory_home, home) << value;
        EXPECT_EQ(s->exec_context.working_directory_missing_ok, missing_ok) << value;
    }
}

TEST(CommandParsers, UsersAndGroupsThatAreNotValidKeepAUnitFromStarting) {
    const Loading<Service> s("a@b.service");
    EXPECT_THAT(s("User=nobody\nGroup=0\nSupplementaryGroups=%i wheel"),
                HasSubstr("Special user nobody configured, this is not safe!"));
    EXPECT_STREQ(s->exec_context.user, "nobody");
    EXPECT_STREQ(s->exec_context.group, "0");
    EXPECT_EQ(joined(s->exec_context.supplementary_groups), "b|wheel");
    // One bad name is enough: the valid ok in front of a:b does not save the line.
    for (const char *line : {"User=a:b", "Group=%y", "SupplementaryGroups=ok a:b"})
        EXPECT_THAT(s(line), testing::StartsWith("!")) << line;
    EXPECT_STREQ(s->exec_context.user, "nobody");
}

TEST(UnitParsers, Conditions) {
    const Loading<Service> s("a@b.service");
    const auto conditions = [](const Condition *list) {
        std::string text;
        for (const Condition *c = list; c; c = c->links.next)
            text += condition_type_to_string(c->type) + " "s + (c->trigger ? "|" : "") +
                    (c->negate ? "!" : "") + c->parameter + ";";
        return text;
    };
    // These settings belong to [Unit], so the text goes to read() with its own header; s() would
    // put it into the section of the service. New conditions go to the front, hence the reversed
    // order, and blanks after | and ! are dropped.
    EXPECT_EQ(s.read("[Unit]\nConditionPathExists=|!/a//%i\nConditionHost=| ! x\nAssertHost=y\n"), "");
    EXPECT_EQ(conditions(s->meta.conditions), "ConditionHost |!x;ConditionPathExists |!/a/b;");
    EXPECT_THAT(s.read("[Unit]\nConditionPathExists=| /a\n"), HasSubstr("path is not absolute"));
    // An empty value clears conditions of every kind, the path condition included, but leaves the
    // asserts alone.
    EXPECT_EQ(s.read("[Unit]\nConditionHost=\n"), "");
    EXPECT_EQ(conditions(s->meta.conditions), "");
    EXPECT_EQ(conditions(s->meta.asserts), "ConditionHost y;");
}

TEST(UnitParsers, TextsAndPaths) {
    const Loading<Service> s("a@b.service");
    EXPECT_THAT(s.read("[Unit]\nDescription=The %i\nDocumentation=https://x.y/%i word man:z(1)\n"),
                HasSubstr("Invalid URL, ignoring: word"));
    EXPECT_STREQ(s->meta.description, "The b");
    EXPECT_EQ(joined(s->meta.documentation), "https://x.y/b|man:z(1)");
    // The empty element between the two colons is refused, and the /c behind it is not taken
    // either.
    EXPECT_THAT(s("ExecSearchPath=/a/%i::/c"), HasSubstr("path is not absolute"));
    EXPECT_EQ(joined(s->exec_context.exec_search_path), "/a/b");
    EXPECT_EQ(s("ExecSearchPath="), "");
    EXPECT_EQ(s->exec_context.exec_search_path, nullptr);
    // A relative path is merely logged for TTYPath= but fatal for RootDirectory=.
    EXPECT_THAT(s("TTYPath=x"), testing::Not(testing::StartsWith("!")));
    EXPECT_THAT(s("RootDirectory=x"), testing::StartsWith("!"));
    EXPECT_THAT(s("RootDirectory=%y"), testing::StartsWith("!"));
}

TEST(UnitParsers, JobTimesAndActions) {
    const Loading<Service> s;
    Unit &u = s->meta;
    // The general timeout comes second and must not overwrite the running timeout that was given
    // explicitly.
    EXPECT_EQ(s.read("[Unit]\nJobRunningTimeoutSec=10\nJobTimeoutSec=5\n"), "");
    EXPECT_EQ(u.job_timeout, 5 * USEC_PER_SEC);
    EXPECT_EQ(u.job_running_timeout, 10 * USEC_PER_SEC);
    // A timeout of 0 means no timeout and is stored as USEC_INFINITY.
    EXPECT_EQ(s.read("[Unit]\nJobTimeoutSec=0\nFailureActionExitStatus=7\nOnFailureJobMode=flush\n"), "");
    EXPECT_EQ(u.job_timeout, USEC_INFINITY);
    EXPECT_EQ(u.on_failure_job_mode, JOB_FLUSH);
    EXPECT_EQ(u.failure_action_exit_status, 7);
    // An exit status fits in one byte, so 256 is the first value too large. The deprecated setting
    // still takes effect.
    EXPECT_THAT(s.read("[Unit]\nFailureActionExitStatus=256\nOnFailureIsolate=yes\n"),
                testing::AllOf(HasSubstr("Failed to parse exit status '256'"), HasSubstr("is deprecated")));
    EXPECT_EQ(u.on_failure_job_mode, JOB_ISOLATE);
    EXPECT_EQ(s.read("[Unit]\nFailureActionExitStatus=\n"), "");
    EXPECT_EQ(u.failure_action_exit_status, -1);
}

TEST(UnitParsers, FindInstancesThatAskForNewOnes) {
    // These put something next to the instance, so the name grows with each round: a@%i%i makes xx
    // from x, then xxxx. %n and %N contain the instance as well.
    for (const char *text : {"a@%i%i.service", "a@x%n.service", "a@%%%N.service", "a@%i.b.service"})
        EXPECT_TRUE(contains_instance_specifier_superset(text)) << text;
    // A plain %i reproduces the same instance and ends there. In a@%%i the percent sign is
    // escaped, and in a%i the specifier stands outside the instance.
    for (const char *text :
         {"a@%i.service", "a@%i", "a@x.service", "a%i.service", "a@%%i.service", "a@%j.service"})
        EXPECT_FALSE(contains_instance_specifier_superset(text)) << text;
}

TEST(TypeParsers, Service) {
    const Loading<Service> s;
    // TimeoutSec= sets the start and the stop timeout at once, and 0 means none. TimeoutStartSec=
    // below changes the start alone, so the stop timeout stays infinite.
    EXPECT_EQ(s("Type=notify-reload\nRestart=on-abort\nTimeoutSec=0\nTimeoutAbortSec=3\nKillMode=mixed"), "");
    EXPECT_EQ(s->type, SERVICE_NOTIFY_RELOAD);
    EXPECT_EQ(s->restart, SERVICE_RESTART_ON_ABORT);
    EXPECT_EQ(s->timeout_start_usec, USEC_INFINITY);
    EXPECT_EQ(s->timeout_stop_usec, USEC_INFINITY);
    EXPECT_TRUE(s->start_timeout_defined && s->timeout_abort_set);
    EXPECT_EQ(s->kill_context.kill_mode, KILL_MIXED);
    EXPECT_THAT(s("TimeoutAbortSec=x\nTimeoutStartSec=4\nKillMode=none\nType=x"),
                testing::AllOf(HasSubstr("Failed to parse TimeoutAbortSec= setting"),
                               HasSubstr("This is unsafe"), HasSubstr("Failed to parse service type")));
    EXPECT_EQ(s->timeout_abort_usec, 3 * USEC_PER_SEC);
    EXPECT_EQ(s->timeout_stop_usec, USEC_INFINITY);
    EXPECT_EQ(s("TimeoutAbortSec=\nKillMode="), "");
    EXPECT_FALSE(s->timeout_abort_set);
    EXPECT_EQ(s->kill_context.kill_mode, KILL_CONTROL_GROUP);

    // TEMPFAIL is the name of status 75, which is thus given twice. The 300 is skipped, but the 3
    // behind it still counts. Signals go into a set of their own.
    EXPECT_THAT(s("SuccessExitStatus=75 SIGHUP\nSuccessExitStatus=TEMPFAIL 300 3"),
                HasSubstr("Failed to parse value, ignoring: 300"));
    EXPECT_TRUE(bitmap_isset(&s->success_status.status, 75) && bitmap_isset(&s->success_status.status, 3));
    EXPECT_TRUE(bitmap_isset(&s->success_status.signal, SIGHUP));
    EXPECT_EQ(s("SuccessExitStatus="), "");
    EXPECT_TRUE(exit_status_set_is_empty(&s->success_status));
}

TEST(TypeParsers, ServicePathsAndNames) {
    const Loading<Service> s("a@b.service");
    // A relative PID file is placed below the runtime prefix of the manager, which Loading sets to
    // /run.
    EXPECT_EQ(s("PIDFile=%i.pid\nBusName=org.x.%i"), "");
    EXPECT_STREQ(s->pid_file, "/run/b.pid");
    EXPECT_STREQ(s->bus_name, "org.x.b");
    // An empty BusName= is an invalid name and not a reset, so the old one stays.
    EXPECT_THAT(
        s("PIDFile=/var/run/c.pid\nBusName="),
        testing::AllOf(HasSubstr("updating /var/run/c.pid → /run/c.pid"), HasSubstr("Invalid bus name")));
    EXPECT_STREQ(s->pid_file, "/run/c.pid");
    EXPECT_STREQ(s->bus_name, "org.x.b");
    EXPECT_THAT(s("PIDFile=../x"), HasSubstr("is not normalized"));
    EXPECT_STREQ(s->pid_file, "/run/c.pid");
}

TEST(TypeParsers, SocketPorts) {
    const Loading<Socket> s;
    // Writes the ports as type and path or address. A freshly parsed port must point back to its
    // socket and hold no open descriptor yet. The address is formatted only when there is no path.
    const auto ports = [&] {
        std::string text;
        for (const SocketPort *p = s->ports; p; p = p->port.next) {
            EXPECT_EQ(p->fd, -EBADF);
            EXPECT_EQ(p->socket, s.object);
            OwnedString address;
            EXPECT_TRUE(p->path || socket_address_print(&p->address, Out(address)) == 0);
            text += std::to_string(p->type) + ":" + (p->path ?: address.get()) + " ";
        }
        return text;
    };
    // ListenFIFO= moves /var/run to /run, while ListenSpecial= keeps the path as written. Unlike
    // timers, ports stay in the order of their lines.
    EXPECT_THAT(s("ListenStream=127.0.0.1:80\nListenFIFO=/var/run/f\nListenSpecial=/var/run/s\n"
                  "ListenSequentialPacket=/run/x\nListenNetlink=route 1"),
                HasSubstr("updating /var/run/f → /run/f"));
    EXPECT_THAT(ports(), "0:127.0.0.1:80 1:/run/f 2:/var/run/s 0:/run/x 0:route 1 ");
    EXPECT_EQ(s->ports->address.type, SOCK_STREAM);
    EXPECT_THAT(s("ListenSequentialPacket=127.0.0.1:80\nListenDatagram=x y\nListenFIFO=f"),
                testing::AllOf(HasSubstr("Address family not supported, ignoring: 127.0.0.1:80"),
                               HasSubstr("Failed to parse address value"), HasSubstr("is not absolute")));
    // Clears the ports of all kinds, not just the streams.
    EXPECT_EQ(s("ListenStream="), "");
    EXPECT_EQ(s->ports, nullptr);
}

TEST(TypeParsers, SocketOptions) {
    const Loading<Socket> s;
    EXPECT_EQ(
        s("SocketProtocol=sctp\nIPTOS=low-delay\nBindToDevice=eth0\nTimestamping=usec\nBindIPv6Only=yes\n"
          "FileDescriptorName=web"),
        "");
    EXPECT_EQ(s->socket_protocol, IPPROTO_SCTP);
    EXPECT_EQ(s->ip_tos, 16);
    EXPECT_STREQ(s->bind_to_device, "eth0");
    EXPECT_EQ(s->timestamping, SOCKET_TIMESTAMPING_US);
    EXPECT_EQ(s->bind_ipv6_only, SOCKET_ADDRESS_IPV6_ONLY);
    EXPECT_STREQ(s->fdname, "web");
    // The interface name has 16 characters; with its closing zero byte it would need 17, one more
    // than IFNAMSIZ allows. A type of service is one byte, so 256 is too large.
    EXPECT_THAT(s("SocketProtocol=tcp\nIPTOS=256\nBindToDevice=sixteen-letters-\nFileDescriptorName=a:b"),
                testing::AllOf(HasSubstr("Failed to parse socket protocol"),
                               HasSubstr("Failed to parse IP TOS"), HasSubstr("Invalid interface name"),
                               HasSubstr("Invalid file descriptor name")));
    // The * stands for no particular device and is stored as null.
    EXPECT_EQ(s("BindToDevice=*\nIPTOS="), "");
    EXPECT_EQ(s->bind_to_device, nullptr);
    EXPECT_EQ(s->ip_tos, -1);
}

TEST(TypeParsers, TimersAndPathsKeepTheNewestFirst) {
    const Loading<Timer> t;
    // New values go to the front, so the calendar entry precedes the five seconds. The two refused
    // lines add nothing.
    EXPECT_THAT(t("OnBootSec=5\nOnCalendar=daily\nOnCalendar=x\nOnActiveSec=y"),
                testing::AllOf(HasSubstr("Failed to parse calendar specification, ignoring: x"),
                               HasSubstr("Failed to parse timer value, ignoring: y")));
    ASSERT_TRUE(t->values && t->values->value_links.next);
    EXPECT_TRUE(t->values->base == TIMER_CALENDAR && t->values->calendar_spec);
    EXPECT_EQ(t->values->value_links.next->value, 5 * USEC_PER_SEC);
    // Empties the whole list, the calendar entry included.
    EXPECT_EQ(t("OnActiveSec="), "");
    EXPECT_EQ(t->values, nullptr);

    const Loading<Path> p;
    EXPECT_THAT(p("PathExists=/a//b\nPathChanged=/c\nPathModified=d"), HasSubstr("is not absolute"));
    ASSERT_TRUE(p->specs && p->specs->spec.next);
    EXPECT_EQ(p->specs->type, PATH_CHANGED);
    EXPECT_STREQ(p->specs->spec.next->path, "/a/b");
    EXPECT_EQ(p("PathModified="), "");
    EXPECT_EQ(p->specs, nullptr);
}

TEST(TypeParsers, SwapPriority) {
    const Loading<Swap> s;
    const SwapParameters &p = s->parameters_fragment;
    EXPECT_EQ(s("Priority=32767"), "");
    EXPECT_TRUE(p.priority_set && p.priority == 32767);
    // Negative priorities are left to the kernel, and 32767 is the highest one accepted. The
    // refused lines keep it in place.
    EXPECT_THAT(s("Priority=-2\nPriority=32768\nPriority=x"),
                testing::AllOf(HasSubstr("only be assigned by the kernel itself"), HasSubstr("out of range"),
                               HasSubstr("Invalid swap priority 'x'")));
    EXPECT_EQ(p.priority, 32767);
    EXPECT_EQ(s("Priority="), "");
    EXPECT_TRUE(!p.priority_set && p.priority == -1);
}

TEST(ManagerParsers, ValuesOfTheManagersOwnConfiguration) {
    // The parsers return 0 even for a value they refuse, so a failure shows just in the messages
    // and in the untouched target.
    const auto parse = [](ConfigParserCallback parser, const char *value, void *target) {
        return errors_of(
            [&] { EXPECT_EQ(parser(nullptr, "f", 1, "Manager", 1, "Key", 0, value, target, nullptr), 0); });
    };
    // No row expects 9, so a parser that wrote nothing would be noticed.
    int terminal = 9;
    for (const auto &[value, number] :
         std::initializer_list<std::pair<const char *, int>>{{"5", 5}, {"yes", 0}, {"off", -1}}) {
        EXPECT_EQ(parse(config_parse_crash_chvt, value, &terminal), "");
        EXPECT_EQ(terminal, number);
    }
    EXPECT_THAT(parse(config_parse_crash_chvt, "tty5", &terminal),
                HasSubstr("Failed to parse CrashChangeVT="));

    // Outputs that need a path or a socket are refused here, and the old value stays.
    ExecOutput output = EXEC_OUTPUT_NULL;
    for (const char *value : {"file:/x", "socket", "append"})
        EXPECT_THAT(parse(config_parse_output_restricted, value, &output), HasSubstr("ignoring")) << value;
    EXPECT_EQ(output, EXEC_OUTPUT_NULL);
    EXPECT_EQ(parse(config_parse_output_restricted, "kmsg+console", &output), "");
    EXPECT_EQ(output, EXEC_OUTPUT_KMSG_AND_CONSOLE);

    usec_t watchdog = 9;
    for (const auto &[value, time] : std::initializer_list<std::pair<const char *, usec_t>>{
             {"default", USEC_INFINITY}, {"off", 0}, {"30s", 30 * USEC_PER_SEC}, {"0", 0}}) {
        EXPECT_EQ(parse(config_parse_watchdog_sec, value, &watchdog), "");
        EXPECT_EQ(watchdog, time) << value;
    }

    // No value at all counts as yes, and no succeeds with a null path. A bare terminal name gets
    // /dev/ in front, while an absolute path is kept.
    for (const auto &[value, console] :
         std::initializer_list<std::pair<const char *, const char *>>{{nullptr, "/dev/console"},
                                                                      {"1", "/dev/console"},
                                                                      {"no", nullptr},
                                                                      {"tty3", "/dev/tty3"},
                                                                      {"/x/y", "/x/y"}}) {
        OwnedString path;
        EXPECT_EQ(parse_confirm_spawn(value, Out(path)), 0);
        EXPECT_STREQ(path.get(), console);
    }
}

} // namespace
