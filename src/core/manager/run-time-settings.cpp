/*
 * Changes settings while the manager runs and puts them into effect on the watchdog, the log and
 * the flag files below /run/corvane. Watchdog time-outs and the status mode have a configured and
 * an overriding value: a configured one that changes under an override is stored, and takes effect
 * once the override is dropped. Logging instead remembers the original value at the first override
 * and returns to it. The setters for the watchdog, the status and the first boot leave a user
 * manager untouched.
 */
#include "core/manager/run-time-settings.h"

#include "basic/files/making-and-removing.h"
#include "basic/log/log-names.h"
#include "basic/log/log.h"
#include "basic/system/kernel-settings.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "fundamental/result.h"
#include "shared/machine/hardware-watchdog.h"

#include <sys/stat.h>
#include <unistd.h>

// An empty file tells other programs that something is so.
static int raise_flag(const char *path) {
    return touch_file(path, false, USEC_INFINITY, UID_INVALID, GID_INVALID, 0644);
}
// Failures are ignored, among them the removal of a file that isn't there.
static void set_flag(const char *path, bool on) {
    if (on)
        (void) raise_flag(path);
    else
        (void) unlink(path);
}

// ---- Hardware watchdog ----

usec_t manager_get_watchdog(Manager *m, WatchdogType type) {
    check(m);
    if (MANAGER_IS_USER(m))
        return USEC_INFINITY;
    // An override of 0 counts too: with 30 s configured and 0 overriding, the result is 0.
    return m->watchdog_overridden[type] != USEC_INFINITY ? m->watchdog_overridden[type] : m->watchdog[type];
}

// The time-outs of a reboot are read when it comes.
static void apply_watchdog(WatchdogType type, usec_t timeout) {
    if (type == WATCHDOG_RUNTIME)
        (void) watchdog_setup(timeout);
    else if (type == WATCHDOG_PRETIMEOUT)
        (void) watchdog_setup_pretimeout(timeout);
}

void manager_set_watchdog(Manager *m, WatchdogType type, usec_t timeout) {
    check(m);
    if (MANAGER_IS_USER(m) || m->watchdog[type] == timeout)
        return;
    // Under an override the new value is merely stored, for manager_override_watchdog() to return
    // to.
    if (m->watchdog_overridden[type] == USEC_INFINITY)
        apply_watchdog(type, timeout);
    m->watchdog[type] = timeout;
}

void manager_override_watchdog(Manager *m, WatchdogType type, usec_t timeout) {
    check(m);
    if (MANAGER_IS_USER(m) || m->watchdog_overridden[type] == timeout)
        return;
    // USEC_INFINITY drops the override: with 30 s configured and 10 s overriding, it applies the
    // 30 s again.
    apply_watchdog(type, timeout == USEC_INFINITY ? m->watchdog[type] : timeout);
    m->watchdog_overridden[type] = timeout;
}

static int set_governor(Manager *m, char **stored, const char *governor) {
    check(m);
    if (MANAGER_IS_USER(m) || streq(*stored, governor))
        return 0;
    // Copied before the watchdog is touched, so that a lack of memory changes nothing. The old
    // name goes only after the new one has been accepted.
    OwnedString copy = TRY_NEW(OwnedString(strdup(governor)));
    TRY(watchdog_setup_pretimeout_governor(governor));
    free(*stored);
    *stored = copy.release();
    return 0;
}

int manager_set_watchdog_pretimeout_governor(Manager *m, const char *governor) {
    return set_governor(m, &m->watchdog_pretimeout_governor, governor);
}
int manager_override_watchdog_pretimeout_governor(Manager *m, const char *governor) {
    return set_governor(m, &m->watchdog_pretimeout_governor_overridden, governor);
}

// ---- Status lines on the console ----

static bool shows(ShowStatus mode) { return mode == SHOW_STATUS_TEMPORARY || mode == SHOW_STATUS_YES; }

static ShowStatus effective_show_status(const Manager *m) {
    return m->show_status_overridden >= 0 ? m->show_status_overridden : m->show_status;
}

bool manager_get_show_status_on(Manager *m) {
    check(m);
    return MANAGER_IS_SYSTEM(m) && shows(effective_show_status(m));
}

static void announce_show_status(const char *what, ShowStatus mode, const char *reason) {
    log_debug("%s (%s) showing of status (%s).", what, show_status_to_string(mode), reason);
    set_flag("/run/corvane/show-status", shows(mode));
}

void manager_set_show_status(Manager *m, ShowStatus mode, const char *reason) {
    check(m);
    check(mode >= 0 && mode < _SHOW_STATUS_MAX);
    if (MANAGER_IS_USER(m) || m->show_status == mode)
        return;
    // An override hides the change, so neither the log nor the flag file may speak of it yet.
    if (m->show_status_overridden < 0)
        announce_show_status(shows(mode) ? "Enabling" : "Disabling", mode, reason);
    m->show_status = mode;
}

void manager_override_show_status(Manager *m, ShowStatus mode, const char *reason) {
    check(m);
    // A negative mode is allowed here, unlike in manager_set_show_status(): it drops the override.
    check(mode < _SHOW_STATUS_MAX);
    if (MANAGER_IS_USER(m) || m->show_status_overridden == mode)
        return;
    // Stored first, because effective_show_status() reads it: when an override is dropped, the
    // configured mode is announced.
    m->show_status_overridden = mode;
    announce_show_status(mode >= 0 ? "Overriding" : "Restoring", effective_show_status(m), reason);
}

// ---- Logging ----

static OwnedString level_name(int level) {
    OwnedString name;
    (void) log_level_to_string_alloc(level, Out(name));
    return name;
}

void manager_override_log_level(Manager *m, int level) {
    check(m);
    // Only the first override saves the level. Going from info to debug and then to err, a restore
    // still leads back to info.
    if (!m->log_level_overridden) {
        m->original_log_level = log_get_max_level();
        m->log_level_overridden = true;
    }
    // Logged before the change, so the old level decides whether this line appears.
    log_info("Setting log level to %s.", or_none(level_name(level).get()));
    log_set_max_level(level);
}

void manager_restore_original_log_level(Manager *m) {
    check(m);
    if (!m->log_level_overridden)
        return;
    log_info("Restoring log level to original (%s).", or_none(level_name(m->original_log_level).get()));
    log_set_max_level(m->original_log_level);
    m->log_level_overridden = false;
}

void manager_override_log_target(Manager *m, LogTarget target) {
    check(m);
    if (!m->log_target_overridden) {
        m->original_log_target = log_get_target();
        m->log_target_overridden = true;
    }
    // This line still goes to the old target.
    log_info("Setting log target to %s.", log_target_to_string(target));
    log_set_target(target);
}

void manager_restore_original_log_target(Manager *m) {
    check(m);
    if (!m->log_target_overridden)
        return;
    log_info("Restoring log target to original %s.", log_target_to_string(m->original_log_target));
    log_set_target(m->original_log_target);
    m->log_target_overridden = false;
}

// ---- This boot ----

const char *manager_get_confirm_spawn(Manager *m) {
    // Keeps the same error from being logged at each call. A success resets it to 0, so a failure
    // after that is reported again.
    static int last_error;
    check(m);
    if (!m->confirm_spawn || path_equal(m->confirm_spawn, "/dev/console"))
        return m->confirm_spawn;
    struct stat status;
    // A path that exists but is no character device counts as -ENOTTY and leads to the default
    // console as well.
    const int r = stat(m->confirm_spawn, &status) < 0 ? -errno : S_ISCHR(status.st_mode) ? 0 : -ENOTTY;
    if (r < 0 && r != last_error)
        log_warning_errno(r, "Failed to open %s, using default console: %m", m->confirm_spawn);
    last_error = r;
    return r < 0 ? "/dev/console" : m->confirm_spawn;
}

int manager_disable_confirm_spawn() { return raise_flag("/run/corvane/confirm_spawn_disabled"); }

void manager_set_first_boot(Manager *m, bool first_boot) {
    check(m);
    if (MANAGER_IS_USER(m))
        return;
    // Compares with an int that may be -1, so the file is also set right when nothing was known
    // before.
    if (m->first_boot != first_boot)
        set_flag("/run/corvane/first-boot", first_boot);
    m->first_boot = first_boot;
}

void disable_printk_ratelimit() {
    // Lifts the kernel's limit on what programs write to /dev/kmsg. A failure is just noted, and
    // the caller isn't told.
    const int r = sysctl_write("kernel/printk_devkmsg", "on");
    if (r < 0)
        log_debug_errno(r, "Failed to set sysctl kernel.printk_devkmsg=on: %m");
}
