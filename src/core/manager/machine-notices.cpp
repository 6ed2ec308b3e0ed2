/*
 * Tells the audit log and the Plymouth boot splash about units. Both are best effort: callers get
 * no result, and a failure is at most logged. Nothing is sent by a manager that isn't the
 * system's, or during a reload.
 */
#include "core/manager/machine-notices.h"

#include "basic/log/error-names.h"
#include "basic/log/log.h"
#include "basic/net/boot-splash.h"
#include "basic/system/virtualization.h"
#include "basic/text/text-edit.h"
#include "basic/units/unit-names.h"
#include "core/manager/audit-log.h"
#include "fundamental/error-classes.h"

#include <libaudit.h>
#include <string.h>
#include <sys/socket.h>

void manager_send_unit_audit(Manager *m, Unit *u, int type, bool success) {
    check(m && u);
    if (!MANAGER_IS_SYSTEM(m) || MANAGER_IS_RELOADING(m))
        return;
    const int fd = get_audit_fd();
    if (fd < 0)
        return;
    OwnedString name;
    const int r = unit_name_to_prefix_and_instance(u->id, Out(name));
    if (r < 0) {
        log_warning_errno(r, "Failed to extract prefix and instance of unit name, ignoring: %m");
        return;
    }
    const OwnedString message = strjoin("unit=", name.get());
    if (!message || audit_log_user_comm_message(fd, type, message.get(), "corvane", nullptr, nullptr, nullptr,
                                                success) >= 0)
        return;
    // Lacking the privilege is expected in some setups, so this is no warning, and the socket is
    // closed instead of being tried for every unit.
    if (ERRNO_IS_PRIVILEGE(errno)) {
        log_debug_errno(errno, "Failed to send audit message, closing audit socket: %m");
        close_audit_fd();
    } else
        log_warning_errno(errno, "Failed to send audit message, ignoring: %m");
}

// 'U', 2, the length of the name with its end, and the name.
void manager_send_unit_plymouth(Manager *m, Unit *u) {
    check(m && u);
    // An error from detect_container is negative and so counts as no container.
    if (!MANAGER_IS_SYSTEM(m) || MANAGER_IS_RELOADING(m) || detect_container() > 0 ||
        !UNIT_VTABLE(u)->notify_plymouth)
        return;
    // "a.service" has 9 characters, so the length is 10 and 13 bytes are sent. The longest name
    // that fits has 254.
    const size_t length = strlen(u->id) + 1;
    char message[3 + UINT8_MAX + 1];
    if (length > UINT8_MAX) // its length wouldn't fit
        return;
    message[0] = 'U';
    message[1] = 2;
    message[2] = static_cast<char>(length);
    memcpy(message + 3, u->id, length);
    // Nonblocking, so that a splash that doesn't read can't hold up the manager. One that is busy,
    // absent or gone is worth no more than a debug message.
    const int r = plymouth_send_raw(message, 3 + length, SOCK_NONBLOCK);
    if (r < 0)
        log_full_errno(r == -EAGAIN || r == -ENOENT || ERRNO_IS_DISCONNECT(r) ? LOG_DEBUG : LOG_WARNING, r,
                       "Failed to communicate with plymouth: %m");
}
