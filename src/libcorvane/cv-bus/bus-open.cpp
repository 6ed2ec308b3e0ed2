// The usual ways to a bus, and the connections that a thread's code shares.
#include "basic/cgroup/placement.h"
#include "basic/process/process-identity.h"
#include "basic/system/host-names.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "libcorvane/cv-bus/bus-connection.h"

#include <unistd.h>

// Without a reference: the connection clears its place when it goes away.
static thread_local cv_bus *default_system_bus, *default_user_bus, *default_starter_bus;

using NewBus = Owned<cv_bus, cv_bus_unref>;

static int new_bus(const char *description, NewBus *ret) {
    TRY(cv_bus_new(Out(*ret)));
    return description ? cv_bus_set_description(ret->get(), description) : 0;
}

static int start_and_return(NewBus bus, cv_bus **ret) {
    TRY(cv_bus_start(bus.get()));
    *ret = bus.release();
    return 0;
}

static void distrust_peers(cv_bus *bus) {
    bus->trusted = false;
    bus->creds_mask |= CV_BUS_CREDS_UID | CV_BUS_CREDS_EUID | CV_BUS_CREDS_EFFECTIVE_CAPS;
}

int cv_bus_open_system_with_description(cv_bus **ret, const char *description) {
    check_return(ret, -EINVAL);
    NewBus bus;
    TRY(new_bus(description, &bus));
    TRY(bus_set_address_system(bus.get()));
    bus->bus_client = bus->is_local = true;
    distrust_peers(bus.get());
    return start_and_return(static_cast<NewBus &&>(bus), ret);
}

int cv_bus_open_user_with_description(cv_bus **ret, const char *description) {
    check_return(ret, -EINVAL);
    NewBus bus;
    TRY(new_bus(description, &bus));
    TRY(bus_set_address_user(bus.get()));
    // Everybody there is the same user.
    bus->bus_client = bus->trusted = bus->is_local = true;
    return start_and_return(static_cast<NewBus &&>(bus), ret);
}

static bool runs_for_a_user() {
    uid_t uid;
    return cg_pid_get_owner_uid(0, &uid) >= 0;
}

int cv_bus_open_with_description(cv_bus **ret, const char *description) {
    check_return(ret, -EINVAL);
    const char *type = secure_getenv("DBUS_STARTER_BUS_TYPE");
    if (streq(type, "system"))
        return cv_bus_open_system_with_description(ret, description);
    if (streq_any(type, "session", "user"))
        return cv_bus_open_user_with_description(ret, description);
    const char *address = secure_getenv("DBUS_STARTER_ADDRESS");
    if (!address)
        return runs_for_a_user() ? cv_bus_open_user_with_description(ret, description)
                                 : cv_bus_open_system_with_description(ret, description);
    NewBus bus;
    TRY(new_bus(description, &bus));
    TRY(cv_bus_set_address(bus.get(), address));
    bus->bus_client = true;
    distrust_peers(bus.get());
    return start_and_return(static_cast<NewBus &&>(bus), ret);
}

int cv_bus_open(cv_bus **ret) { return cv_bus_open_with_description(ret, nullptr); }
int cv_bus_open_system(cv_bus **ret) { return cv_bus_open_system_with_description(ret, nullptr); }
int cv_bus_open_user(cv_bus **ret) { return cv_bus_open_user_with_description(ret, nullptr); }

int cv_bus_open_system_remote(cv_bus **ret, const char *host) {
    check_return(host, -EINVAL);
    check_return(ret, -EINVAL);
    NewBus bus;
    TRY(cv_bus_new(Out(bus)));
    TRY(bus_set_address_system_remote(bus.get(), host));
    bus->bus_client = true;
    bus->runtime_scope = RUNTIME_SCOPE_SYSTEM;
    return start_and_return(static_cast<NewBus &&>(bus), ret);
}

// ---- Containers, given as USER@MACHINE, USER@, @MACHINE or MACHINE ----

// Whether this is just a way to name ourselves.
static int user_and_machine_equivalent(const char *user_and_machine) {
    if (streq(user_and_machine, "@.host"))
        return true;
    if (geteuid() == 0 && streq_any(user_and_machine, ".host", "root@.host", "0@.host"))
        return true;
    char uid[16];
    snprintf(uid, sizeof uid, "%u", geteuid());
    const char *rest = startswith(user_and_machine, uid);
    if (!rest) {
        OwnedString name(getusername_malloc());
        if (!name)
            return -ENOMEM;
        rest = startswith(user_and_machine, name.get());
    }
    return streq_any(rest, "@", "@.host");
}

static int user_and_machine_valid(const char *user_and_machine) {
    const char *at = strchr(user_and_machine, '@');
    if (!at)
        return hostname_is_valid(user_and_machine, HOSTNAME_VALID_DOT_HOST);
    if (at > user_and_machine) {
        OwnedString user(strndup(user_and_machine, static_cast<size_t>(at - user_and_machine)));
        if (!user)
            return -ENOMEM;
        if (!valid_user_group_name(user.get(), VALID_USER_RELAX | VALID_USER_ALLOW_NUMERIC))
            return false;
    }
    return at[1] ? hostname_is_valid(at + 1, HOSTNAME_VALID_DOT_HOST) : at > user_and_machine;
}

static int open_machine(cv_bus **ret, RuntimeScope scope, const char *user_and_machine) {
    const bool system = scope == RUNTIME_SCOPE_SYSTEM;
    check_return(user_and_machine, -EINVAL);
    check_return(ret, -EINVAL);
    if (TRY(user_and_machine_equivalent(user_and_machine)) > 0)
        return system ? cv_bus_open_system(ret) : cv_bus_open_user(ret);
    if (TRY(user_and_machine_valid(user_and_machine)) == 0)
        return -EINVAL;
    NewBus bus;
    TRY(cv_bus_new(Out(bus)));
    TRY(bus_set_address_machine(bus.get(), scope, user_and_machine));
    bus->bus_client = true;
    if (system)
        bus->runtime_scope = scope;
    else
        bus->trusted = true;
    return start_and_return(static_cast<NewBus &&>(bus), ret);
}

int cv_bus_open_system_machine(cv_bus **ret, const char *user_and_machine) {
    return open_machine(ret, RUNTIME_SCOPE_SYSTEM, user_and_machine);
}
int cv_bus_open_user_machine(cv_bus **ret, const char *user_and_machine) {
    return open_machine(ret, RUNTIME_SCOPE_USER, user_and_machine);
}

// ---- Shared connections ----

struct DefaultBus {
    cv_bus **place;
    int (*open)(cv_bus **ret);
};

static DefaultBus choose_default() {
    const char *type = secure_getenv("DBUS_STARTER_BUS_TYPE");
    if (streq(type, "system"))
        return {&default_system_bus, cv_bus_open_system};
    if (streq_any(type, "session", "user"))
        return {&default_user_bus, cv_bus_open_user};
    if (secure_getenv("DBUS_STARTER_ADDRESS"))
        return {&default_starter_bus, cv_bus_open};
    return runs_for_a_user() ? DefaultBus{&default_user_bus, cv_bus_open_user}
                             : DefaultBus{&default_system_bus, cv_bus_open_system};
}

static int get_default(DefaultBus bus, cv_bus **ret) {
    if (!ret)
        return !!*bus.place;
    if (*bus.place) {
        if (bus_origin_changed(*bus.place))
            return -ECHILD;
        *ret = cv_bus_ref(*bus.place);
        return 0;
    }
    cv_bus *opened;
    TRY(bus.open(&opened));
    opened->default_bus_ptr = bus.place;
    opened->tid = gettid();
    *bus.place = *ret = opened;
    return 1;
}

int cv_bus_default(cv_bus **ret) { return get_default(choose_default(), ret); }
int cv_bus_default_user(cv_bus **ret) { return get_default({&default_user_bus, cv_bus_open_user}, ret); }
int cv_bus_default_system(cv_bus **ret) {
    return get_default({&default_system_bus, cv_bus_open_system}, ret);
}

void cv_bus_default_flush_close(void) {
    for (cv_bus *bus : {default_starter_bus, default_user_bus, default_system_bus})
        if (bus)
            cv_bus_flush_close_unref(cv_bus_ref(bus));
}

cv_bus *bus_resolve(cv_bus *bus) {
    if (bus == CV_BUS_DEFAULT)
        return *choose_default().place;
    if (bus == CV_BUS_DEFAULT_USER)
        return default_user_bus;
    if (bus == CV_BUS_DEFAULT_SYSTEM)
        return default_system_bus;
    return bus;
}
