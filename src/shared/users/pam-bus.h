#pragma once
// For modules of the login system: messages with the text of an error, and one connection to the system bus
// that all calls of a login share.
#include "fundamental/api.h"

#include <security/pam_modules.h>

struct cv_bus;

// What the handle keeps. A forked child looks under another name, so that it makes a connection of its own.
struct PamBusData {
    cv_bus *bus;
    pam_handle_t *handle;
    char *cache_id;
};

CV_API_BEGIN
// Puts the text of an errno value in place of "%m". The result tells memory from other problems.
int pam_syslog_errno(pam_handle_t *handle, int level, int error, const char *format, ...)
    __attribute__((format(printf, 4, 5)));
// Puts the text of a result of the login system in place of "@PAMERR@" at the end, and returns that result.
int pam_syslog_pam_error(pam_handle_t *handle, int level, int error, const char *format, ...)
    __attribute__((format(printf, 4, 5)));

// For data that a module leaves with a handle.
void pam_cleanup_free(pam_handle_t *handle, void *data, int error_status);

// The data belongs to the handle; the caller gets a reference to the bus.
int pam_acquire_bus_connection(pam_handle_t *handle, const char *module_name, cv_bus **ret_bus,
                               PamBusData **ret_bus_data);
int pam_release_bus_connection(pam_handle_t *handle, const char *module_name);
// Closes the connection, when there is one, and forgets it.
void pam_bus_data_disconnectp(PamBusData **data);
void pam_bus_data_destroy(pam_handle_t *handle, void *data, int error_status);
CV_API_END
