/*
 * Keeps one system bus connection for each PAM handle, module and process, stored as module data
 * in the handle. Acquiring looks it up by a name made from module and process id, and opens and
 * stores one if there is none. Releasing stores null under that name, which makes PAM call
 * pam_bus_data_destroy on the old data. The logging functions turn errors into PAM results, so
 * that callers can log and return in one statement.
 */
#include "shared/users/pam-bus.h"

#include "basic/process/process-identity.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "libcorvane/cv-bus/cv-bus.h"

#include <errno.h>
#include <security/pam_ext.h>
#include <stdarg.h>
#include <syslog.h>

static PamBusData *free_bus_data(PamBusData *data) {
    cv_bus_flush_close_unref(data->bus);
    free(data->cache_id);
    free(data);
    return nullptr;
}
using OwnedPamBusData = Owned<PamBusData, free_bus_data>;

// Takes errors with either sign and puts them into errno for %m in the format. Both -ENOMEM and
// ENOMEM give PAM_BUF_ERR, anything else PAM_SERVICE_ERR. The caller's own errno is restored.
int pam_syslog_errno(pam_handle_t *handle, int level, int error, const char *format, ...) {
    const int saved_errno = errno;
    errno = error < 0 ? -error : error;
    // Noted before logging, which may change errno.
    const bool short_of_memory = errno == ENOMEM;
    va_list arguments;
    va_start(arguments, format);
    pam_vsyslog(handle, level, format, arguments);
    va_end(arguments);
    errno = saved_errno;
    return short_of_memory ? PAM_BUF_ERR : PAM_SERVICE_ERR;
}

int pam_syslog_pam_error(pam_handle_t *handle, int level, int error, const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    // The mark is replaced only at the very end of the format. The arguments stay in step, because
    // the mark takes none.
    if (const char *mark = endswith(format, "@PAMERR@")) {
        const char *message = pam_strerror(handle, error);
        if (!message || strchr(message, '%')) // it must not become part of the format
            message = "n/a";
        // The message's size includes its zero, which ends the joined text as well.
        const size_t length = static_cast<size_t>(mark - format), message_size = strlen(message) + 1;
        char *whole = static_cast<char *>(__builtin_alloca(length + message_size));
        memcpy(whole, format, length);
        memcpy(whole + length, message, message_size);
        pam_vsyslog(handle, level, whole, arguments);
    } else
        pam_vsyslog(handle, level, format, arguments);
    va_end(arguments);
    return error;
}

void pam_cleanup_free(pam_handle_t *, void *data, int) { free(data); }

static int log_no_memory(pam_handle_t *handle) {
    return pam_syslog_errno(handle, LOG_ERR, ENOMEM, "Out of memory.");
}

// With the process id in the name, a child after a fork doesn't find its parent's connection and
// opens its own: module "login" in process 812 uses "system-bus-login-812".
static OwnedString cache_id(const char *module_name) {
    return format_text("system-bus-%s-%i", module_name, getpid_cached());
}

int pam_acquire_bus_connection(pam_handle_t *handle, const char *module_name, cv_bus **ret_bus,
                               PamBusData **ret_bus_data) {
    check(handle && module_name && ret_bus);
    OwnedString id = cache_id(module_name);
    if (!id)
        return log_no_memory(handle);

    const void *stored = nullptr;
    int r = pam_get_data(handle, id.get(), &stored);
    if (r != PAM_SUCCESS && r != PAM_NO_MODULE_DATA)
        return pam_syslog_pam_error(handle, LOG_ERR, r, "Failed to get bus connection: @PAMERR@");
    // An entry may exist and still hold null, which is what a release stores. That counts as no
    // connection.
    PamBusData *data = r == PAM_SUCCESS ? static_cast<PamBusData *>(const_cast<void *>(stored)) : nullptr;
    if (!data) {
        OwnedPamBusData fresh(allocate_zeroed<PamBusData>());
        if (!fresh)
            return log_no_memory(handle);
        fresh->handle = handle;
        fresh->cache_id = id.release();
        r = cv_bus_open_system(&fresh->bus);
        if (r < 0)
            return pam_syslog_errno(handle, LOG_ERR, r, "Failed to connect to system bus: %m");
        r = pam_set_data(handle, fresh->cache_id, fresh.get(), pam_bus_data_destroy);
        // Until PAM has accepted the data, every return frees it through the owning pointer.
        // Afterwards it belongs to the handle, hence the release below; freeing it here too would
        // do so twice.
        if (r != PAM_SUCCESS)
            return pam_syslog_pam_error(handle, LOG_ERR, r, "Failed to set PAM bus data: @PAMERR@");
        data = fresh.release();
    }
    *ret_bus = cv_bus_ref(data->bus);
    // This pointer is only borrowed and ends with the stored entry, while the bus comes with a
    // reference of its own that the caller has to drop.
    if (ret_bus_data)
        *ret_bus_data = data;
    return PAM_SUCCESS;
}

int pam_release_bus_connection(pam_handle_t *handle, const char *module_name) {
    check(handle && module_name);
    const OwnedString id = cache_id(module_name);
    if (!id)
        return log_no_memory(handle);
    // Replacing the entry runs the cleanup function that was registered with the old data.
    const int r = pam_set_data(handle, id.get(), nullptr, nullptr);
    return r == PAM_SUCCESS
               ? r
               : pam_syslog_pam_error(handle, LOG_ERR, r, "Failed to release PAM user record data: @PAMERR@");
}

// Takes the address of a pointer so that it can serve as a cleanup at the end of a scope. Null
// means that nothing was acquired. The pointer isn't cleared and must not be used afterwards.
void pam_bus_data_disconnectp(PamBusData **data) {
    check(data);
    if (!*data)
        return;
    pam_handle_t *handle = (*data)->handle;
    const char *id = strdupa((*data)->cache_id); // that one goes away in the middle of the call
    const int r = pam_set_data(handle, id, nullptr, nullptr);
    if (r != PAM_SUCCESS)
        pam_syslog_pam_error(handle, LOG_ERR, r,
                             "Failed to release PAM user record data, ignoring: @PAMERR@");
}

// Runs when the entry is replaced or the handle ends, and is where stored data gives up its
// connection.
void pam_bus_data_destroy(pam_handle_t *handle, void *data, int error_status) {
    if (!data)
        return;
    if (error_status & PAM_DATA_SILENT)
        pam_syslog(handle, LOG_DEBUG, "Attempted to close cv-bus after fork, this should not happen.");
    free_bus_data(static_cast<PamBusData *>(data));
}
