/*
 * Checks how calls on the bus are put before the SELinux policy. Functions with the names of the
 * library's own are defined here and answer from the global policy, which also records what was
 * asked and the audit text. The fixture makes messages that look as if a sender had come with
 * them, hands them to the access checks or to the filter, and compares the recorded question with
 * the expected labels, class and permission. Whether SELinux is in use is remembered by the code
 * under test, so mac_selinux_retest() has to follow each change of policy.in_use.
 */
#include "core/bus/bus-access.h"

#include "basic/io/descriptor.h"
#include "libcorvane/cv-bus/bus-message.h"
#include "shared/labels/security-modules.h"
#include "shared/labels/selinux-labels.h"
#include "tests/core/support/test-manager.h"
#include "tests/support/captured-output.h"

#include <errno.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <selinux/avc.h>
#include <selinux/selinux.h>
#include <string>
#include <sys/socket.h>
#include <unistd.h>

// ---- A policy of the test's own: these stand before the library's functions ----

static struct Policy {
    // Assigning {} brings back these defaults and sets the rest to zero, so a test begins without
    // counts from the one before.
    bool in_use, enforcing, allows = true, has_cache = true;
    int checks, opened;
    std::string last, audit;
} policy;
// Set when the code under test registers its audit callback, and needed before the first access
// check, which calls it.
static int (*write_audit)(void *, security_class_t, char *, size_t);

extern "C" {
int access(const char *path, int mode) noexcept {
    // Other paths still get a real answer, since this function stands in for access() in the whole
    // program.
    return policy.in_use && strcmp(path, "/sys/fs/selinux") == 0 ? 0 : faccessat(AT_FDCWD, path, mode, 0);
}
int is_selinux_enabled(void) { return policy.in_use; }
int security_getenforce(void) { return policy.enforcing; }
// The comma makes the result 0. The caller gets a copy of its own to free.
int getcon_raw(char **ret) { return *ret = strdup("the_manager"), 0; }
int avc_open(struct selinux_opt *, unsigned) {
    policy.opened++;
    errno = ENOENT;
    return policy.has_cache ? 0 : -1;
}
void selinux_set_callback(int type, selinux_callback callback) {
    if (type == SELINUX_CB_AUDIT)
        write_audit = callback.func_audit;
}
int selinux_check_access(const char *source, const char *target, const char *target_class,
                         const char *permission, void *data) {
    char text[512];
    // The text is made here, while data is still valid, and kept for the tests to compare.
    write_audit(data, 0, text, sizeof text);
    policy.audit = text;
    policy.last = std::string(source) + " " + target + " " + target_class + " " + permission;
    policy.checks++;
    errno = EACCES;
    return policy.allows ? 0 : -1;
}
}

struct BusAccess : TestManager {
    OwnedFd peer;
    Owned<cv_bus, cv_bus_close_unref> bus; // nobody would read what is left
    OwnedMessage message;
    BusError error;

    void SetUp() override {
        int ends[2];
        // Nobody answers at the other end. The bus is there to make messages for, and the tests
        // hand these over directly.
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0, ends), 0);
        peer.reset(ends[1]);
        ASSERT_EQ(cv_bus_new(Out(bus)), 0);
        ASSERT_EQ(cv_bus_set_fd(bus.get(), ends[0], ends[0]), 0);
        ASSERT_GE(cv_bus_start(bus.get()), 0);
        policy = {};
        policy.in_use = policy.enforcing = true;
        mac_selinux_retest();
    }
    void TearDown() override {
        policy = {};
        mac_selinux_retest();
    }

    // A call whose sender's label came with it.
    cv_bus_message *call(const char *path, const char *interface, const char *member) {
        EXPECT_GE(cv_bus_message_new_method_call(bus.get(), Out(message), nullptr, path, interface, member),
                  0);
        // Sealing ends the writing, after which the message can be treated like one that has
        // arrived. Its credentials are filled in by hand, as it never went through a socket.
        EXPECT_GE(cv_bus_message_seal(message.get(), 1, 0), 0);
        // Two arguments, the second of which tries to look like a field of the audit text. They
        // are static because the credentials hold just pointers.
        static char label[] = "the_sender", command_line[] = "tool\0x\" function=\"y";
        cv_bus_creds &creds = message->creds;
        creds.mask = CV_BUS_CREDS_SELINUX_CONTEXT | CV_BUS_CREDS_EUID | CV_BUS_CREDS_EGID | CV_BUS_CREDS_PID |
                     CV_BUS_CREDS_CMDLINE | CV_BUS_CREDS_AUDIT_LOGIN_UID;
        creds.pid = getpid();
        creds.euid = 7;
        creds.egid = 8;
        creds.audit_login_uid = UINT32_MAX; // never logged in
        creds.label = label;
        creds.cmdline = command_line;
        creds.cmdline_size = sizeof command_line;
        return message.get();
    }
    cv_bus_message *any_call() { return call("/a", "org.example.A", "B"); }
    const char *refusal() {
        const char *text = error.message;
        EXPECT_STREQ(error.name, "org.freedesktop.DBus.Error.AccessDenied");
        return text ? text : "";
    }
};

// Before the others, which open it for good.
TEST_F(BusAccess, NothingIsAllowedUntilThePolicyCanBeAsked) {
    policy.has_cache = false;
    errors_of([&] {
        EXPECT_EQ(mac_selinux_access_check(any_call(), "reload", &error), -EACCES);
        EXPECT_STREQ(refusal(), "Failed to open the SELinux AVC: No such file or directory");
        // A policy that isn't enforced lets the call through even though it can't be asked.
        policy.enforcing = false;
        EXPECT_EQ(mac_selinux_access_check(any_call(), "reload", nullptr), 0);
    });
    EXPECT_EQ(policy.opened, 2) << "each call tries again";
    EXPECT_EQ(policy.checks, 0);
}

TEST_F(BusAccess, AsksThePolicyForTheManagerOrTheUnitsLabel) {
    Unit *u = load("a.target", "[Unit]\nDescription=A\n");
    ASSERT_EQ(mac_selinux_access_check(any_call(), "reload", &error), 0);
    EXPECT_EQ(policy.last, "the_sender the_manager system reload");
    // A unit without a label of its own is judged by the manager's label and class.
    ASSERT_EQ(mac_selinux_unit_access_check(u, any_call(), "start", &error), 0);
    EXPECT_EQ(policy.last, "the_sender the_manager system start");
    u->access_selinux_context = strdup("the_unit");
    ASSERT_EQ(mac_selinux_unit_access_check(u, any_call(), "start", &error), 0);
    EXPECT_EQ(policy.last, "the_sender the_unit service start");
    // This needs the cache to be still closed when the test begins. It stays open afterwards, so a
    // test that opened it earlier would make this 0.
    EXPECT_EQ(policy.opened, 1);
    // What the sender is called can't pass for another field.
    EXPECT_EQ(policy.audit, "auid=n/a uid=7 gid=8 path=\"" + std::string(u->fragment_path) +
                                "\" cmdline=\"tool x\\x22 function=\\x22y\" function=\"TestBody\"");
}

TEST_F(BusAccess, OnlyAnEnforcedPolicyRefuses) {
    policy.allows = false;
    EXPECT_EQ(mac_selinux_access_check(any_call(), "reload", &error), -EACCES);
    EXPECT_STREQ(refusal(), "SELinux policy denies access: Permission denied");
    policy.enforcing = false;
    // The policy is asked here too, as the count below shows, but its refusal has no effect.
    EXPECT_EQ(mac_selinux_access_check(any_call(), "reload", nullptr), 0);
    EXPECT_EQ(policy.checks, 2);

    // A label from /proc may be that of another process by now.
    any_call()->creds.augmented = CV_BUS_CREDS_SELINUX_CONTEXT;
    // Such a label is refused before the policy is asked, even though it isn't enforced at this
    // point. Once SELinux is out of use, the same message passes.
    errors_of([&] { EXPECT_EQ(mac_selinux_access_check(message.get(), "reload", nullptr), -EPERM); });
    policy.in_use = false;
    mac_selinux_retest();
    EXPECT_EQ(mac_selinux_access_check(message.get(), "reload", nullptr), 0);
    EXPECT_EQ(policy.checks, 2);
}

TEST_F(BusAccess, CallsThatTheLibraryAnswersAreCheckedBefore) {
    load("a.target", "[Unit]\nDescription=A\n")->access_selinux_context = strdup("the_unit");
    static constexpr char PROPERTIES[] = "org.freedesktop.DBus.Properties";
    // The last column is what the policy should have been asked, without the sender, and an empty
    // one means not at all. In a path, a_2etarget stands for a.target, as 2e is the code of the
    // dot.
    static constexpr struct {
        const char *path, *interface, *member, *asked;
    } cases[] = {
        {"/org/freedesktop/corvane1", PROPERTIES, "Set", "the_manager system reload"},
        {"/org/freedesktop/corvane1", PROPERTIES, "Get", "the_manager system status"},
        {"/", "org.freedesktop.DBus.Introspectable", "Introspect", "the_manager system status"},
        {"/org/freedesktop/corvane1/unit/a_2etarget", PROPERTIES, "GetAll", "the_unit service status"},
        {"/org/freedesktop/corvane1", "org.freedesktop.corvane1.Manager", "Reload", ""}, // checks itself
        {"/org/freedesktop/corvane1/unit/self", PROPERTIES, "Get", ""},                  // belongs to none
    };
    for (const auto &[path, interface, member, asked] : cases) {
        policy.last.clear();
        // The filter returns 0 so that the call goes on to whoever answers it. An error ends it
        // there.
        EXPECT_EQ(mac_selinux_filter(call(path, interface, member), m, &error), 0);
        EXPECT_EQ(policy.last, *asked ? std::string("the_sender ") + asked : "") << path << " " << member;
    }
    policy.allows = false;
    EXPECT_EQ(mac_selinux_filter(call("/org", PROPERTIES, "Get"), m, &error), -EACCES);
}
