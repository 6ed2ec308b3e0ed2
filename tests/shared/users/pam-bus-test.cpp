/*
 * Exercises PAM log helpers and bus connections that are kept with a PAM handle, from inside a
 * real pam_authenticate(). in_a_login() writes a throwaway service that loads a test module and
 * hands it the address of the function to run. What gets logged is read back from a socket at
 * /dev/log, while the connections are made to a private broker, or to an address where there is
 * none.
 */
#include "shared/users/pam-bus.h"

#include "libcorvane/cv-bus/cv-bus.h"
#include "tests/support/isolated-case.h"
#include "tests/support/log-daemon.h"
#include "tests/support/private-bus.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/test-modules.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <security/pam_appl.h>
#include <sys/wait.h>
#include <syslog.h>
#include <unistd.h>

namespace {

// Runs the function as part of a login.
void in_a_login(void (*body)(pam_handle_t *handle)) {
    const ScratchFolder folder;
    // The link gives the module a path in the scratch folder, since a blank would split the
    // configuration line below.
    folder.link("module.so", test_module("login-module.so")); // whose own path may have blanks
    char line[4096];
    // The address travels as text in the module's argument and is valid only in this process. It
    // has to be a plain function, so the lambdas below capture nothing and reach outside through
    // statics.
    snprintf(line, sizeof(line), "auth required %s %p\n", folder.path("module.so").c_str(),
             reinterpret_cast<void *>(body));
    folder.file("tests", line);
    // libpam also reads the service "other" as its fallback.
    folder.file("other", line); // would be missed
    const pam_conv conversation{};
    pam_handle_t *handle = nullptr;
    ASSERT_EQ(pam_start_confdir("tests", "nobody", &conversation, folder.path().c_str(), &handle),
              PAM_SUCCESS);
    EXPECT_EQ(pam_authenticate(handle, 0), PAM_SUCCESS);
    // pam_end() runs the cleanup functions of the data stored in the handle, so what a body left
    // there is given up here.
    EXPECT_EQ(pam_end(handle, PAM_SUCCESS), PAM_SUCCESS);
}

// The name belongs to the connection; the copy can still be compared once that connection is
// replaced.
std::string name_of(cv_bus *bus) {
    const char *name = nullptr;
    EXPECT_GE(cv_bus_get_unique_name(bus, &name), 0);
    return name ? name : "";
}

TEST(PamLog, PutsErrorTextsIn) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/dev", "/run"}}, [] {
        static LogDaemon *daemon;
        LogDaemon listening("/dev/log");
        daemon = &listening;
        in_a_login([](pam_handle_t *handle) {
            // An error that none of the calls is given: it must neither appear in place of %m nor
            // be changed by them.
            errno = EXDEV;
            // Building the table already sends all four messages; they wait in the socket until
            // the loop receives them in the same order. Both signs of an errno value are accepted,
            // and ENOMEM gets a PAM code of its own. The placeholder is replaced at the end of a
            // format but kept as it is at the front.
            const struct {
                int result, expected;
                const char *text;
            } cases[] = {
                {pam_syslog_errno(handle, LOG_ERR, -ENOENT, "No %s: %m", "bus"), PAM_SERVICE_ERR,
                 "No bus: No such file or directory"},
                {pam_syslog_errno(handle, LOG_ERR, ENOMEM, "Out of memory."), PAM_BUF_ERR, "Out of memory."},
                {pam_syslog_pam_error(handle, LOG_ERR, PAM_AUTH_ERR, "%s: @PAMERR@", "Login"), PAM_AUTH_ERR,
                 "Login: Authentication failure"},
                {pam_syslog_pam_error(handle, LOG_ERR, PAM_AUTH_ERR, "@PAMERR@ at %s", "front"), PAM_AUTH_ERR,
                 "@PAMERR@ at front"},
            };
            // Checked before receive(), which may set errno itself.
            EXPECT_EQ(errno, EXDEV);
            for (const auto &[result, expected, text] : cases) {
                EXPECT_EQ(result, expected) << text;
                const std::string message = daemon->receive();
                EXPECT_NE(message.find(text), std::string::npos) << message;
            }
        });
    });
}

TEST(PamBus, IsSharedWithinAProcess) {
    const PrivateBus broker;
    if (!broker.runs())
        GTEST_SKIP() << "no broker is installed";
    setenv("DBUS_SYSTEM_BUS_ADDRESS", broker.address().c_str(), true);
    in_a_login([](pam_handle_t *handle) {
        OwnedBus first, second, other;
        PamBusData *data = nullptr, *data_again = nullptr;
        ASSERT_EQ(pam_acquire_bus_connection(handle, "a", Out(first), &data), PAM_SUCCESS);
        ASSERT_EQ(pam_acquire_bus_connection(handle, "a", Out(second), &data_again), PAM_SUCCESS);
        ASSERT_EQ(pam_acquire_bus_connection(handle, "b", Out(other), nullptr), PAM_SUCCESS);
        // The same name on the same handle gives the same connection and data; another name gives
        // another connection, with a unique name of its own on the bus.
        EXPECT_EQ(first.get(), second.get());
        EXPECT_EQ(data, data_again);
        EXPECT_NE(first.get(), other.get());
        const std::string name = name_of(first.get());
        EXPECT_NE(name, name_of(other.get()));

        // A child gets a connection of its own and leaves ours alone, whatever it does with the data.
        const pid_t child = fork();
        // Failed expectations in a child wouldn't reach the parent, so the outcome travels in the
        // exit status, where 0 means fine. _exit() also skips the destructors of the inherited
        // connections.
        if (child == 0) {
            cv_bus *bus = nullptr;
            const bool fine = pam_acquire_bus_connection(handle, "a", &bus, nullptr) == PAM_SUCCESS &&
                              bus != first.get() && name_of(bus) != name;
            pam_bus_data_destroy(handle, data, PAM_DATA_SILENT);
            _exit(!fine);
        }
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
        OwnedMessage reply;
        // A full round trip shows that the parent's connection still works after the child
        // destroyed its copy of the data.
        EXPECT_GE(cv_bus_call_method(first.get(), "org.freedesktop.DBus", "/", "org.freedesktop.DBus",
                                     "GetId", nullptr, Out(reply), ""),
                  0);

        // After the release the handle no longer knows the old connection, although first still
        // refers to it, so the next request has to open a new one.
        ASSERT_EQ(pam_release_bus_connection(handle, "a"), PAM_SUCCESS);
        ASSERT_EQ(pam_acquire_bus_connection(handle, "a", Out(second), &data), PAM_SUCCESS);
        EXPECT_NE(name_of(second.get()), name);
        pam_bus_data_disconnectp(&data);
        // The function takes the address of a pointer, as a cleanup helper does, and has to accept
        // one that is null.
        data = nullptr;
        pam_bus_data_disconnectp(&data);
    });
}

TEST(PamBus, TellsWhyThereIsNone) {
    setenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/no/such/bus", true);
    in_a_login([](pam_handle_t *handle) {
        OwnedBus bus;
        // No broker is needed here, so this also runs where the case above is skipped.
        EXPECT_EQ(pam_acquire_bus_connection(handle, "a", Out(bus), nullptr), PAM_SERVICE_ERR);
        EXPECT_FALSE(bus);
    });
}

} // namespace
