#include "programs/service-manager/machine-start.h"

#include "basic/files/file-writing.h"
#include "basic/files/mount-ids.h"
#include "basic/log/log-settings.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/system/virtualization.h"
#include "core/manager/boot-credentials.h"
#include "core/manager/boot-modules.h"
#include "core/manager/run-time-settings.h"
#include "core/manager/security-setup.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "programs/service-manager/next-stage.h"
#include "shared/labels/labelled-files.h"
#include "shared/machine/host-name.h"
#include "shared/machine/machine-identity.h"
#include "shared/machine/system-clock.h"
#include "shared/mounts/api-filesystems.h"
#include "shared/net/local-addresses.h"

#include <fcntl.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

static int load_security_policies(bool *ret_loaded) {
    TRY(mac_selinux_setup(ret_loaded));
    TRY(mac_smack_setup(ret_loaded));
    TRY(mac_apparmor_setup());
    return ima_setup();
}

static void set_clock() {
    const int r = clock_is_localtime(nullptr) > 0 ? clock_set_timezone(nullptr)
                  : in_initrd()                   ? 0 // the real system knows better
                                                  : clock_reset_timewarp();
    if (r < 0)
        log_warning_errno(r, "Failed to tell the kernel the time zone, ignoring: %m");
    EpochAdjustment adjustment;
    const int adjusted = clock_apply_epoch(&adjustment);
    if (adjusted < 0)
        log_error_errno(adjusted, "The system clock can't be right, and setting it failed: %m");
    else if (adjusted > 0)
        log_info("The system clock was %s, setting it to the time this system was made.",
                 adjustment == EPOCH_MOVED_FORWARD ? "behind" : "far ahead");
}

// Kernel and hardware are the host's business where there is one.
static int start_hardware(bool *ret_loaded_policy) {
    disable_printk_ratelimit();
    TRY(load_security_policies(ret_loaded_policy));
    set_clock();
    return kmod_setup();
}

static bool is_first_boot() {
    cv_id128_t id;
    return IN_SET(id128_read_at(AT_FDCWD, "/etc/machine-id", ID128_FORMAT_PLAIN, &id), -ENOENT, -ENOPKG);
}

static void name_machine(cv_id128_t machine_id, bool first_boot) {
    (void) hostname_setup(true);
    const int r = machine_id_setup(nullptr, first_boot, machine_id, nullptr);
    if (first_boot && ERRNO_IS_PRIVILEGE(r)) // we may not mount
        (void) machine_id_setup(nullptr, false, machine_id, nullptr);
}

void commit_machine_id() {
    if (access("/etc", W_OK) < 0 || path_is_mount_point("/etc/machine-id", nullptr, 0) <= 0)
        return;
    // It waits for the disks. Should the way back from the namespace in which it writes be barred, that must
    // not be our problem either.
    pid_t child;
    if (safe_fork("(machine-id)", FORK_LOG, &child) == 0)
        _exit(machine_id_commit(nullptr) < 0 ? EXIT_FAILURE : EXIT_SUCCESS);
}

void choose_log() {
    log_parse_environment();
    if (log_get_target() == LOG_TARGET_AUTO) // the kernel's log is the host's where there is one
        log_set_target(detect_container() > 0 ? LOG_TARGET_JOURNAL : LOG_TARGET_JOURNAL_OR_KMSG);
}

int start_machine(cv_id128_t machine_id, MachineStart &start) {
    umask(022); // a former manager needs none, and leaves that to us
    TRY(mount_setup_early());
    choose_log(); // the kernel command line can be read only now
    (void) log_open();
    const bool is_owner = owns_machine();
    bool loaded_policy = false;
    dual_timestamp_now(&start.security_start);
    if (is_owner)
        TRY(start_hardware(&loaded_policy));
    dual_timestamp_now(&start.security_finish);
    (void) mac_init(); // what is mounted next gets its labels; it says itself what fails
    TRY(mount_setup(loaded_policy, false));
    TRY(mount_cgroup_controllers());
    // Other processes can't always look at this one's environment.
    if (const char *manager = detect_container() > 0 ? getenv("container") : nullptr)
        (void) write_string_file("/run/corvane/container", manager, WRITE_STRING_FILE_CREATE);
    (void) import_credentials(); // one may hold the machine's identifier
    start.first_boot = !in_initrd() && is_first_boot();
    name_machine(machine_id, start.first_boot);
    const int r = loopback_setup();
    if (r < 0)
        log_warning_errno(r, "Failed to set up the loopback interface, ignoring: %m");
    if (is_owner)
        lock_down_efi_variables();
    return 0;
}
