/*
 * Tells bus clients about start-up, reloading and changes of the manager. Each public function
 * wraps the sending to one bus in a lambda and gives it to send_to_all, which runs it through
 * bus_foreach_bus. Failures end there in a debug message, so callers never learn of them.
 */
#include "core/bus/manager-signals.h"

#include "basic/log/log.h"
#include "core/bus/bus-connections.h"
#include "core/bus/object-tree.h"

// To everybody who listens, even when some can't be reached.
static void send_to_all(Manager *m, const char *what, auto send) {
    // A lambda with captures can't become a plain function pointer. So its address travels as the
    // void pointer, and the lambda without captures casts it back and calls it for the bus at
    // hand.
    const int r = bus_foreach_bus(
        m, nullptr,
        [](cv_bus *bus, void *function) { return (*static_cast<decltype(send) *>(function))(bus); }, &send);
    if (r < 0)
        log_debug_errno(r, "Failed to send %s signal: %m", what);
}

void bus_manager_send_finished(Manager *m, usec_t firmware, usec_t loader, usec_t kernel, usec_t initrd,
                               usec_t userspace, usec_t total) {
    check(m);
    send_to_all(m, "finished", [=](cv_bus *bus) {
        return emit_manager_signal(bus, "StartupFinished", firmware, loader, kernel, initrd, userspace,
                                   total);
    });
}

void bus_manager_send_reloading(Manager *m, bool active) {
    check(m);
    send_to_all(m, "reloading",
                [=](cv_bus *bus) { return emit_manager_signal(bus, "Reloading", int(active)); });
}

void bus_manager_send_unit_files_changed(Manager *m) {
    check(m);
    send_to_all(m, "UnitFilesChanged",
                [](cv_bus *bus) { return emit_manager_signal(bus, "UnitFilesChanged"); });
}

void bus_manager_send_change_signal(Manager *m) {
    check(m);
    send_to_all(m, "manager change", [](cv_bus *bus) {
        return cv_bus_emit_properties_changed_strv(bus, BUS_MANAGER_PATH, BUS_MANAGER_NAME ".Manager",
                                                   nullptr);
    });
}
