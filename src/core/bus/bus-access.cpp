/*
 * Decides whether the sender of a bus message may do what it asks, by SELinux and by polkit.
 * mac_selinux_filter() picks a permission and a target for calls that the bus library answers
 * itself; handlers come in through the inline wrappers of the header. Both end in
 * mac_selinux_access_check_internal(), which opens the library's cache on first use, collects the
 * sender's credentials and hands the two labels to the library. The library calls back into
 * write_audit_info() and log_for_library() for its records. In permissive mode a refusal by the
 * policy is logged but not returned. The polkit functions at the end share the registry in the
 * manager.
 */
#include "core/bus/bus-access.h"

#include "basic/log/log.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/users/user-identity.h"
#include "core/bus/object-tree.h"
#include "core/manager/audit-log.h"
#include "core/manager/manager-jobs.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-names.h"
#include "shared/bus/polkit-checks.h"
#include "shared/labels/security-modules.h"
#include "shared/labels/selinux-labels.h"

#include <initializer_list>
#include <libaudit.h>
#include <linux/capability.h>
#include <selinux/avc.h>
#include <selinux/selinux.h>
#include <unistd.h>

// ---- What the kernel's policy says ----

// What the audit record of a check says besides.
struct AuditInfo {
    // All pointers are borrowed. The struct lives on the stack of
    // mac_selinux_access_check_internal() and is read by the callback while selinux_check_access()
    // runs.
    cv_bus_creds *sender;
    const char *path, *command_line, *function; // each may be NULL
};

// The array holds the longest 32-bit id, ten digits and the terminating null. If the getter fails,
// the text stays "n/a", so the record keeps its field.
struct IdText {
    char text[sizeof "4294967295"] = "n/a";
    IdText(int (*get)(cv_bus_creds *, uid_t *), cv_bus_creds *sender) {
        uid_t id;
        if (get(sender, &id) >= 0)
            snprintf(text, sizeof text, "%u", id);
    }
};

static int write_audit_info(void *data, security_class_t, char *buffer, size_t size) {
    const auto *info = static_cast<const AuditInfo *>(data);
    const IdText login(cv_bus_creds_get_audit_login_uid, info->sender),
        uid(cv_bus_creds_get_euid, info->sender), gid(cv_bus_creds_get_egid, info->sender);
    // Each optional field is printed as three pieces, which all become empty when the value is
    // null. With only a path of /a and a function f, the record ends in path="/a" function="f" and
    // has no cmdline at all.
    const auto field = [](const char *value, const char *text) { return value ? text : ""; };
    (void) snprintf(buffer, size, "auid=%s uid=%s gid=%s%s%s%s%s%s%s%s%s%s", login.text, uid.text, gid.text,
                    field(info->path, " path=\""), or_empty(info->path), field(info->path, "\""),
                    field(info->command_line, " cmdline=\""), or_empty(info->command_line),
                    field(info->command_line, "\""), field(info->function, " function=\""),
                    or_empty(info->function), field(info->function, "\""));
    return 0;
}

// Refusals belong in the audit log; the rest of what the library says is of interest only without one.
static int write_to_audit_log(int type, const char *message) {
    const int fd = get_audit_fd();
    // Types other than these two are dropped, so with an audit log open the library's warnings and
    // information go nowhere.
    if (type == SELINUX_AVC)
        return audit_log_user_avc_message(fd, AUDIT_USER_AVC, message, nullptr, nullptr, nullptr, getuid());
    if (type == SELINUX_ERROR)
        return audit_log_user_avc_message(fd, AUDIT_USER_SELINUX_ERR, message, nullptr, nullptr, nullptr,
                                          getuid());
    return 0;
}

[[gnu::format(printf, 2, 3)]] static int log_for_library(int type, const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    char *text = nullptr;
    // After a failure vasprintf() leaves the pointer undefined, and OwnedString would free it.
    if (vasprintf(&text, format, arguments) < 0)
        text = nullptr;
    va_end(arguments);
    const OwnedString message(text);
    if (!message)
        return 0;
    if (get_audit_fd() >= 0) {
        (void) write_to_audit_log(type, message.get());
        return 0;
    }
    // A refusal, SELINUX_AVC, has no case of its own and comes out as LOG_NOTICE.
    const int level = type == SELINUX_ERROR     ? LOG_ERR
                      : type == SELINUX_WARNING ? LOG_WARNING
                      : type == SELINUX_INFO    ? LOG_INFO
                                                : LOG_NOTICE;
    log_full(LOG_AUTH | level, "selinux: %s", message.get());
    return 0;
}

// Sets the error with the errno's own text, and returns its negative value.
#define deny(error, code, text)                                                                              \
    ({                                                                                                       \
        errno = (code);                                                                                      \
        cv_bus_error_setf(error, BUS_ERROR_ACCESS_DENIED, text ": %m");                                      \
    })

// 1: ready, 0: not, which doesn't matter.
static int open_access_cache(cv_bus_error *error) {
    // Set only after success, so a failed attempt is repeated with the next check.
    static bool opened;
    if (opened)
        return 1;
    if (avc_open(nullptr, 0) < 0) {
        // Saved at once, since the calls that follow may change errno.
        const int code = errno;
        // security_getenforce() returns -1 when it can't tell, which counts as enforcing here.
        const bool enforcing = security_getenforce() != 0;
        log_full_errno(enforcing ? LOG_ERR : LOG_WARNING, code, "Failed to open the SELinux AVC: %m");
        return enforcing ? deny(error, code, "Failed to open the SELinux AVC") : 0;
    }
    selinux_set_callback(SELINUX_CB_AUDIT, {.func_audit = write_audit_info});
    selinux_set_callback(SELINUX_CB_LOG, {.func_log = log_for_library});
    opened = true;
    return 1;
}

// 1: found, 0: there is none, which doesn't matter.
static int get_own_label(bool enforcing, const char *permission, OwnedLabel &ret, cv_bus_error *error) {
    if (getcon_raw(Out(ret)) < 0) {
        const int code = errno;
        log_warning_errno(code, "SELinux getcon_raw() failed%s (perm=%s): %m", enforcing ? "" : ", ignoring",
                          permission);
        return enforcing ? deny(error, code, "Failed to get current context") : 0;
    }
    // getcon_raw() can succeed and still give a null label, so success alone doesn't prove that
    // there is one.
    if (ret)
        return 1;
    return enforcing ? deny(error, EOPNOTSUPP, "We appear not to have any SELinux context") : 0;
}

int mac_selinux_access_check_internal(cv_bus_message *message, const char *unit_path,
                                      const char *unit_context, const char *permission, const char *function,
                                      cv_bus_error *error) {
    check(message && permission && function);
    // An open failure in permissive mode ends here as allowed; in enforcing mode TRY returns the
    // error.
    if (!mac_selinux_use() || TRY(open_access_cache(error)) == 0)
        return 0;
    const bool enforcing = mac_selinux_enforcing(); // once: it may change at any time

    OwnedCreds sender;
    // CV_BUS_CREDS_AUGMENT lets the library fill in what the message doesn't carry by looking at
    // the process. That will do for the text of the record, but a label gained that way is refused
    // below, because the decision rests on it.
    TRY(cv_bus_query_sender_creds(message,
                                  CV_BUS_CREDS_PID | CV_BUS_CREDS_EUID | CV_BUS_CREDS_EGID |
                                      CV_BUS_CREDS_CMDLINE | CV_BUS_CREDS_SELINUX_CONTEXT |
                                      CV_BUS_CREDS_AUDIT_LOGIN_UID | CV_BUS_CREDS_AUGMENT,
                                  Out(sender)));
    // The process may be another one by now.
    check_return(!(cv_bus_creds_get_augmented_mask(sender.get()) & CV_BUS_CREDS_SELINUX_CONTEXT), -EPERM);
    const char *context;
    TRY(cv_bus_creds_get_selinux_context(sender.get(), &context));

    OwnedLabel own;
    // The manager's own label is fetched only if the unit has none. A result of 0 means permissive
    // mode without a label, and the call is allowed.
    if (!unit_context && TRY(get_own_label(enforcing, permission, own, error)) == 0)
        return 0;
    // Target and class go together: a unit's label is checked as "service", the manager's own as
    // "system". A unit without a label is therefore judged like the manager itself.
    const char *target = unit_context ? unit_context : own.get(),
               *target_class = unit_context ? "service" : "system";

    // A failure leaves words null, and the record then goes without a command line.
    char **words = nullptr;
    (void) cv_bus_creds_get_cmdline(sender.get(), &words);
    const OwnedString joined = words ? strv_join(words, " ") : OwnedString();
    // The sender chose it: it must not look like further fields of the record.
    const OwnedString command_line(joined ? xescape(joined.get(), "\"") : nullptr);
    AuditInfo info{sender.get(), unit_path, command_line.get(), function};

    int r = 0;
    // The library may refuse without setting errno. Cleared first, a leftover value can't pass for
    // the reason, and -EPERM stands in.
    errno = 0;
    if (selinux_check_access(context, target, target_class, permission, &info) < 0) {
        r = errno > 0 ? -errno : -EPERM;
        if (enforcing)
            deny(error, -r, "SELinux policy denies access");
    }
    log_debug_errno(r,
                    "SELinux access check scon=%s tcon=%s tclass=%s perm=%s state=%s function=%s path=%s "
                    "cmdline=%s: %m",
                    context, target, target_class, permission, enforcing ? "enforcing" : "permissive",
                    function, unit_path ? unit_path : "n/a",
                    is_empty(command_line.get()) ? "n/a" : command_line.get());
    // In permissive mode r may hold a refusal, which has only been logged by now, and the caller
    // still gets 0.
    return enforcing ? r : 0;
}

// The manager's own methods check their calls themselves. This is for those that the bus library answers.
#define BUS_PROPERTIES "org.freedesktop.DBus.Properties"
static const char *permission_for(cv_bus_message *m) {
    // Has to come before the loop, which accepts any member of the same interface and would give
    // "status" for a Set, too.
    if (cv_bus_message_is_method_call(m, BUS_PROPERTIES, "Set") > 0)
        return "reload";
    for (const char *interface : {"org.freedesktop.DBus.Introspectable", BUS_PROPERTIES,
                                  "org.freedesktop.DBus.ObjectManager", "org.freedesktop.DBus.Peer"})
        if (cv_bus_message_is_method_call(m, interface, nullptr) > 0)
            return "status";
    return nullptr;
}

int mac_selinux_filter(cv_bus_message *message, void *manager, cv_bus_error *error) {
    if (!mac_selinux_use())
        return 0;
    const char *permission = permission_for(message), *path = cv_bus_message_get_path(message);
    // Calls without a permission here are left to the checks in their own handlers.
    if (!permission || !path)
        return 0;
    // The manager's path is the first argument, the message's the second. Unit and job paths have
    // to get past this test to reach the lookups below, which find the unit whose label counts.
    if (object_path_startswith(BUS_MANAGER_PATH, path))
        return mac_selinux_access_check(message, permission, error);

    auto *m = static_cast<Manager *>(manager);
    // Must start as null, because the results of two lookups below are ignored and only u shows
    // whether there is a unit.
    Unit *u = nullptr;
    Job *j;
    if (streq(path, BUS_OWN_UNIT_PATH))
        (void) bus_find_sender_unit(m, message, &u);
    else if (manager_get_job_from_dbus_path(m, path, &j) >= 0)
        u = j->unit;
    else
        (void) manager_load_unit_from_dbus_path(m, path, nullptr, &u);
    // Without a unit there is no label to check, so the message passes on. The function named in
    // the record is mac_selinux_filter, since the default argument is evaluated at this call.
    return u ? mac_selinux_unit_access_check(u, message, permission, error) : 0;
}

// ---- What polkit says ----

#define VERIFY(function, action)                                                                             \
    int function(Manager *m, cv_bus_message *call, cv_bus_error *error) {                                    \
        return bus_verify_polkit_async(call, CAP_SYS_ADMIN, BUS_MANAGER_NAME "." action, nullptr, false,     \
                                       UID_INVALID, &m->polkit_registry, error);                             \
    }
// The action is joined to BUS_MANAGER_NAME and a dot as one string literal, so a new entry needs
// only the last part of the action's name. Each function also needs its declaration in the header.
VERIFY(bus_verify_manage_units_async, "manage-units")
VERIFY(bus_verify_manage_unit_files_async, "manage-unit-files")
VERIFY(bus_verify_reload_daemon_async, "reload-daemon")
VERIFY(bus_verify_set_environment_async, "set-environment")
VERIFY(bus_verify_bypass_dump_ratelimit_async, "bypass-dump-ratelimit")
