#pragma once
// Secrets and settings that the manager puts into a directory that only the unit's processes can read.
#include "basic/collections/key-hashing.h"
#include "core/execution/execution-records.h"
#include "core/units/unit.h"

struct ExecSetCredential {
    char *id;
    bool encrypted;
    void *data;
    size_t size;
};
struct ExecLoadCredential {
    char *id;
    char *path; // a file, a directory, a socket, or a name in the credential stores
    bool encrypted;
};

CV_API_BEGIN
extern const hash_ops exec_set_credential_hash_ops, exec_load_credential_hash_ops;
ExecSetCredential *exec_set_credential_free(ExecSetCredential *credential);
ExecLoadCredential *exec_load_credential_free(ExecLoadCredential *credential);

bool exec_context_has_credentials(const ExecContext *c);
bool exec_context_has_encrypted_credentials(const ExecContext *c);
int get_credential_directory(const char *runtime_prefix, const char *unit, char **ret); // 0: there is none
int exec_context_get_credential_directory(const ExecContext *c, const ExecParameters *p, const char *unit,
                                          char **ret);
int exec_setup_credentials(const ExecContext *c, const ExecParameters *p, const char *unit, uid_t uid,
                           gid_t gid);
int unit_add_default_credential_dependencies(Unit *u, const ExecContext *c);
int exec_context_destroy_credentials(Unit *u);
CV_API_END

using OwnedSetCredential = Owned<ExecSetCredential, exec_set_credential_free>;
using OwnedLoadCredential = Owned<ExecLoadCredential, exec_load_credential_free>;
