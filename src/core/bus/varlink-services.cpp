/*
 * Passes on over Varlink which control groups may be ended under memory pressure, and serves
 * lookups of users and groups. manager_varlink_init picks one of two roles: the system's manager
 * listens and waits for the daemon to subscribe, while a user's manager connects to the daemon.
 * Both keep their link in managed_oom_varlink, over which manager_varlink_send_managed_oom_update
 * reports a single unit. A new link starts with the full list, and updates follow. Calling
 * manager_varlink_init again changes nothing once the server or the link exists.
 */
#include "core/bus/varlink-services.h"

#include "basic/log/error-names.h"
#include "basic/log/log.h"
#include "core/bus/dynamic-user-records.h"
#include "core/control-groups/cgroup-setup.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"
#include "shared/json/json-build.h"
#include "shared/json/json-edit.h"
#include "shared/labels/labelled-files.h"
#include "shared/varlink/varlink-answer.h"
#include "shared/varlink/varlink-call.h"
#include "shared/varlink/varlink-catalog.h"
#include "shared/varlink/varlink-listen.h"

#include <initializer_list>
#include <unistd.h>

#define OOM_DAEMON "corvane-zelmd"
// The daemon's own socket, to which users' managers connect. The daemon subscribes at another one,
// which the system's manager opens in serve.
static constexpr char oom_daemon_address[] = "/run/corvane/oom/io.corvane.ManagedOOM";

static constexpr size_t CALL_SIZE_MAX = 16 << 10; // a name and a number

// Anybody may call, and without end: callers take turns with the manager's jobs.
static constexpr int64_t SERVER_PRIORITY = CV_EVENT_PRIORITY_IDLE;
static constexpr unsigned CONNECTIONS_OF_A_USER = 128; // each has its turn, and an answer takes no time

static Manager *manager_of(void *manager) { return static_cast<Manager *>(manager); }

// ---- Which groups may be ended under memory pressure ----

enum class OomProperty { Swap, MemoryPressure };

static ManagedOOMMode mode_of(const CGroupContext *c, OomProperty property) {
    return property == OomProperty::Swap ? c->managed_oom_swap : c->managed_oom_memory_pressure;
}

// Nobody has to look after a unit that doesn't run.
static int append_policy(JsonVariant **policies, Unit *u, const CGroupContext *c, OomProperty property) {
    // A stopped unit is reported as auto, which takes back a kill that was told before: with kill
    // set for swap, it gives kill while it runs and auto afterwards. The limit goes along just for
    // the memory pressure of a running unit.
    const bool runs = !UNIT_IS_INACTIVE_OR_FAILED(unit_active_state(u)),
               is_pressure = property == OomProperty::MemoryPressure;
    return json_variant_append_arrayb(
        policies,
        JSON_BUILD_OBJECT(
            JSON_BUILD_PAIR_STRING(
                "mode", managed_oom_mode_to_string(runs ? mode_of(c, property) : MANAGED_OOM_AUTO)),
            JSON_BUILD_PAIR_STRING("path", u->cgroup_path),
            JSON_BUILD_PAIR_STRING("property", is_pressure ? "ManagedOOMMemoryPressure" : "ManagedOOMSwap"),
            JSON_BUILD_PAIR_IF(runs && is_pressure, "limit",
                               JSON_BUILD_UNSIGNED(c->managed_oom_memory_pressure_limit))));
}

static int build_message(JsonVariant *policies, JsonVariant **ret) {
    // Without policies the list goes out as an empty array, so that the reader finds "cgroups" in
    // any case.
    return json_build(ret, JSON_BUILD_OBJECT(JSON_BUILD_PAIR_VARIANT(
                               "cgroups", policies ? policies : JSON_VARIANT_CONST_EMPTY_ARRAY)));
}

// The full state for a new link. What isn't set to kill is left out, as there is nothing to take
// back yet. A running slice with kill for both properties gives two entries.
static int build_managed_oom_cgroups_json(Manager *m, JsonVariant **ret) {
    OwnedJson policies;
    for (const UnitType type : {UNIT_SERVICE, UNIT_SLICE, UNIT_SCOPE})
        for (Unit *u : each_in_list<&Unit::units_by_type>(m->units_by_type[type])) {
            const CGroupContext *c = unit_get_cgroup_context(u);
            if (!c || !u->cgroup_path || UNIT_IS_INACTIVE_OR_FAILED(unit_active_state(u)))
                continue;
            for (const OomProperty property : {OomProperty::Swap, OomProperty::MemoryPressure})
                if (mode_of(c, property) == MANAGED_OOM_KILL)
                    TRY(append_policy(InOut(policies), u, c, property));
        }
    return build_message(policies.get(), ret);
}

static int report(Manager *m, JsonVariant *message) {
    // The daemon's subscription is a call that stays open, so the system's manager sends one more
    // reply to it. A user's manager has no such call and makes one of its own.
    return MANAGER_IS_SYSTEM(m)
               ? varlink_notify(m->managed_oom_varlink, message)
               : varlink_send(m->managed_oom_varlink, "io.corvane.oom.ReportManagedOOMCGroups", message);
}

int manager_varlink_send_managed_oom_update(Unit *u) {
    check(u);
    Manager *m = u->manager;
    if (!UNIT_VTABLE(u)->can_set_managed_oom || !m || !u->cgroup_path)
        return 0;
    if (MANAGER_IS_USER(m)) {
        // Connecting sends the full list, so this unit may be reported twice in a row, the second
        // time by the code below. 0 means that no daemon is there or that this is a test run.
        if (TRY(manager_varlink_init(m)) == 0)
            return 0;
    } else if (!m->managed_oom_varlink)
        return 0;
    const CGroupContext *c = unit_get_cgroup_context(u);
    if (!c)
        return 0;
    OwnedJson policies, message;
    // Both properties go out whatever their mode is, or a change from kill to auto would not reach
    // the daemon.
    TRY(append_policy(InOut(policies), u, c, OomProperty::Swap));
    TRY(append_policy(InOut(policies), u, c, OomProperty::MemoryPressure));
    TRY(build_message(policies.get(), Out(message)));
    return report(m, message.get());
}

// ---- The manager of the system: the daemon subscribes ----

static int subscribe(Varlink *link, JsonVariant *parameters, VarlinkMethodFlags flags, void *manager) {
    Manager *m = manager_of(manager);
    pid_t pid;
    // The socket's mode lets anybody connect, so the caller is told by the unit that its process
    // belongs to.
    TRY(varlink_get_peer_pid(link, &pid));
    const Unit *u = manager_get_unit_by_pid(m, pid);
    if (!u || !streq(u->id, OOM_DAEMON ".service"))
        return varlink_error(link, VARLINK_ERROR_PERMISSION_DENIED, nullptr);
    if (json_variant_elements(parameters) > 0)
        return varlink_error_invalid_parameter(link, parameters);
    const bool stays = flags & VARLINK_METHOD_MORE;
    // One link at a time is kept for updates. A call without the "more" flag gets the list once,
    // even while a subscriber is there.
    if (stays && m->managed_oom_varlink)
        return varlink_error(link, "io.corvane.ManagedOOM.SubscriptionTaken", nullptr);

    OwnedJson message;
    TRY(build_managed_oom_cgroups_json(m, Out(message)));
    if (!stays)
        return varlink_reply(link, message.get());
    // The list goes out before the link is kept: if this fails, the place stays free for another
    // try.
    TRY(varlink_notify(link, message.get()));
    // The manager's own reference, given back in forget_subscriber or manager_varlink_done.
    m->managed_oom_varlink = varlink_ref(link);
    return 1;
}

// Connections that just looked up a user end here, too, hence the comparison.
static void forget_subscriber(VarlinkServer *, Varlink *link, void *manager) {
    Manager *m = manager_of(manager);
    if (link == m->managed_oom_varlink)
        m->managed_oom_varlink = varlink_unref(link);
}

// A socket that is there during a reload comes back with the manager's state.
static int listen_at(Manager *m, VarlinkServer *server, const char *address) {
    if (MANAGER_IS_RELOADING(m)) {
        if (access(address, F_OK) >= 0)
            return 0;
        // A missing socket is the one error that leads on to listening, as at a first start.
        if (errno != ENOENT)
            return log_error_errno(errno, "Failed to check if varlink socket '%s' exists: %m", address);
    }
    const int r = varlink_server_listen_address(server, address, 0666);
    return r < 0 ? log_error_errno(r, "Failed to bind to varlink socket '%s': %m", address) : 0;
}

static int make_server(Manager *m, VarlinkServer **ret) {
    OwnedVarlinkServer server;
    // Connections inherit the manager as their userdata, which subscribe and forget_subscriber
    // cast back.
    int r = varlink_server_new(Out(server), VARLINK_SERVER_ACCOUNT_UID | VARLINK_SERVER_INHERIT_USERDATA);
    if (r < 0)
        return log_error_errno(r, "Failed to allocate varlink server object: %m");
    varlink_server_set_userdata(server.get(), m);
    varlink_server_set_call_size_max(server.get(), CALL_SIZE_MAX);
    varlink_server_share_fairly(server.get(), CONNECTIONS_OF_A_USER);
    r = varlink_server_add_interface_many(server.get(), &vl_interface_io_corvane_UserDatabase,
                                          &vl_interface_io_corvane_ManagedOOM);
    if (r < 0)
        return log_error_errno(r, "Failed to add interfaces to varlink server: %m");
    r = varlink_server_bind_method_many(
        server.get(), "io.corvane.UserDatabase.GetUserRecord", varlink_method_get_user_record,
        "io.corvane.UserDatabase.GetGroupRecord", varlink_method_get_group_record,
        "io.corvane.UserDatabase.GetMemberships", varlink_method_get_memberships,
        "io.corvane.ManagedOOM.SubscribeManagedOOMCGroups", subscribe);
    if (r < 0)
        return log_error_errno(r, "Failed to register varlink methods: %m");
    r = varlink_server_bind_disconnect(server.get(), forget_subscriber);
    if (r < 0)
        return log_error_errno(r, "Failed to register varlink disconnect handler: %m");
    *ret = server.release();
    return 0;
}

// The field is set after the last step that can fail, so a failed attempt leaves it empty and the
// next call starts anew.
static int serve(Manager *m) {
    if (m->varlink_server)
        return 1;
    OwnedVarlinkServer server;
    TRY(make_server(m, Out(server)));
    // A test run gets a server that listens nowhere.
    if (!MANAGER_IS_TEST_RUN(m)) {
        (void) mkdir_p_label("/run/corvane/userdb", 0755);
        for (const char *address :
             {"/run/corvane/userdb/" DYNAMIC_USER_SERVICE, "/run/corvane/io.corvane.ManagedOOM"})
            TRY(listen_at(m, server.get(), address));
        varlink_server_refuse_fds(server.get());
    }
    const int r = varlink_server_attach_event(server.get(), m->event, SERVER_PRIORITY);
    if (r < 0)
        return log_error_errno(r, "Failed to attach varlink connection to event loop: %m");
    m->varlink_server = server.release();
    return 1;
}

// ---- A user's manager: it goes to the daemon ----

static int on_reply(Varlink *link, JsonVariant *, const char *error_id, VarlinkReplyFlags flags,
                    void *manager) {
    Manager *m = manager_of(manager);
    if (error_id)
        log_debug("varlink " OOM_DAEMON " client error: %s", error_id);
    // An error that the daemon itself sent lacks the LOCAL flag, and the link stays in use.
    if (!FLAGS_SET(flags, VARLINK_REPLY_ERROR | VARLINK_REPLY_LOCAL))
        return 0;
    // The connection is lost.
    if (link == m->managed_oom_varlink)
        m->managed_oom_varlink = varlink_close_unref(link);
    // Who drops each connection at once would do so without end. The next update of a unit tries again.
    if (!ratelimit_below(&m->managed_oom_reconnects))
        return 0;
    log_debug("Reconnecting to %s", oom_daemon_address);
    // 1 for a new link and 0 for an absent daemon both count as success here, so just failures are
    // passed on.
    const int r = manager_varlink_init(m);
    return r <= 0 ? r : 0;
}

static int connect_to_daemon(Manager *m) {
    if (m->managed_oom_varlink)
        return 1;
    if (MANAGER_IS_TEST_RUN(m))
        return 0;
    OwnedVarlinkClose link;
    int r = varlink_connect_address(Out(link), oom_daemon_address);
    // A user's manager also runs where no daemon does, so an absent socket isn't a failure.
    if (r == -ENOENT || ERRNO_IS_DISCONNECT(r)) {
        log_debug(OOM_DAEMON " varlink unix socket not found, skipping user manager varlink setup");
        return 0;
    }
    if (r < 0)
        return log_error_errno(r, "Failed to connect to %s: %m", oom_daemon_address);
    varlink_set_userdata(link.get(), m);
    TRY(varlink_bind_reply(link.get(), on_reply));
    r = varlink_attach_event(link.get(), m->event, CV_EVENT_PRIORITY_NORMAL);
    if (r < 0)
        return log_error_errno(r, "Failed to attach varlink connection to event loop: %m");
    // Kept before the list is sent, because report takes the link from this field.
    m->managed_oom_varlink = link.release();

    OwnedJson message;
    // A list that can't be built or sent doesn't undo the connection, which later updates still
    // use.
    if (build_managed_oom_cgroups_json(m, Out(message)) >= 0)
        (void) report(m, message.get());
    return 1;
}

// ---- Beginning and end ----

int manager_varlink_init(Manager *m) {
    check(m);
    if (MANAGER_IS_USER(m))
        return connect_to_daemon(m);
    const int r = serve(m);
    return r < 0 ? log_error_errno(r, "Failed to set up varlink server: %m") : r;
}

void manager_varlink_done(Manager *m) {
    check(m);
    // Closing it calls back, and finds nothing to forget any more.
    Varlink *link = m->managed_oom_varlink;
    m->managed_oom_varlink = nullptr;
    (void) varlink_close_unref(link);
    if (m->varlink_server)
        varlink_server_close_connections(m->varlink_server); // they would outlive the manager
    m->varlink_server = varlink_server_unref(m->varlink_server);
}
