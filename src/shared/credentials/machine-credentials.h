#pragma once
// Credentials for a container or virtual machine, as command lines give them: "--set-credential=NAME:TEXT"
// and
// "--load-credential=NAME:SOURCE", where a source is a file, a socket or a credential of the tool's own.
#include "fundamental/api.h"

#include <stddef.h>

struct MachineCredential {
    char *id;
    void *data; // may hold NUL bytes, and is erased before it is freed
    size_t size;
};

CV_API_BEGIN
// Add an entry. Failures are logged and change nothing.
int machine_credential_set(MachineCredential **credentials, size_t *n_credentials, const char *argument);
int machine_credential_load(MachineCredential **credentials, size_t *n_credentials, const char *argument);
void machine_credential_free_all(MachineCredential *credentials, size_t n);
CV_API_END
