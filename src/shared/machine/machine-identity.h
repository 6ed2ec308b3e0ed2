#pragma once
// The identifier of this machine in /etc/machine-id: chosen at the first boot, and kept in /run as long as
// /etc can't be written. Failures are logged.
#include "basic/identifier-type.h"
#include "fundamental/api.h"

CV_API_BEGIN
// With a root the system that lies below it is meant. The null identifier leaves the choice to the function.
int machine_id_setup(const char *root, bool keep_transient, cv_id128_t machine_id, cv_id128_t *ret);
// Writes one that only lives until the next boot into /etc/machine-id itself.
int machine_id_commit(const char *root);
CV_API_END
