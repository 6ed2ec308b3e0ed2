/*
 * Opens the connection to the audit log on the first request and keeps the outcome, a descriptor
 * or a negative error, as the answer to later requests, so a failed attempt isn't repeated.
 */
#include "core/manager/audit-log.h"

#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/process/capabilities.h"

#include <libaudit.h>
#include <linux/capability.h>

static bool initialized;
static int audit_fd;

int get_audit_fd() {
    if (initialized)
        return audit_fd;
    initialized = true;
    if (have_effective_cap(CAP_AUDIT_WRITE) <= 0)
        return audit_fd = -EPERM;
    errno = 0;
    audit_fd = audit_open();
    if (audit_fd < 0) {
        const int error = errno > 0 ? errno : EINVAL;
        if (error != EAFNOSUPPORT && error != EPROTONOSUPPORT) // this kernel has no audit log
            log_error_errno(error, "Failed to connect to audit log: %m");
        audit_fd = -error;
    }
    return audit_fd;
}

void close_audit_fd() {
    if (initialized && audit_fd >= 0)
        safe_close(audit_fd);
    // Set even if nothing was opened before, so that a later get_audit_fd() gets -ECONNRESET and
    // doesn't connect anew.
    initialized = true;
    audit_fd = -ECONNRESET;
}
