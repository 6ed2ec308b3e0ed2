#pragma once
// Users and groups that exist only while a unit needs them.
#include "core/manager/manager.h"

// One name and its number. The number waits as a datagram in the socket pair, together with the lock of its
// file, so that the manager and the processes it starts see the same one.
struct DynamicUser {
    Manager *manager; // NULL in the executor
    unsigned n_ref;
    int storage_socket[2];
    char name[];
};
struct DynamicCreds {
    DynamicUser *user, *group; // may be the same object, which then counts both
};

CV_API_BEGIN
int dynamic_user_acquire(Manager *m, const char *name, DynamicUser **ret);
DynamicUser *dynamic_user_ref(DynamicUser *d);
DynamicUser *dynamic_user_free(DynamicUser *d);
int dynamic_creds_make(Manager *m, const char *user, const char *group, DynamicCreds **ret);
DynamicCreds *dynamic_creds_unref(DynamicCreds *creds);   // keeps the numbers
DynamicCreds *dynamic_creds_destroy(DynamicCreds *creds); // the last one gives the numbers back

int dynamic_user_serialize(Manager *m, FILE *f, FDSet *fds);
int dynamic_user_serialize_one(DynamicUser *d, const char *key, FILE *f, FDSet *fds);
void dynamic_user_deserialize_one(Manager *m, const char *value, FDSet *fds, DynamicUser **ret);
void dynamic_user_vacuum(Manager *m, bool close_user);

// -EAGAIN: it has no number yet, or that of a static user or group, about whom others know more.
int dynamic_user_current(DynamicUser *d, uid_t *ret);
int dynamic_user_lookup_name(Manager *m, const char *name, uid_t *ret);
int dynamic_user_lookup_uid(Manager *m, uid_t uid, char **ret);

// For the executor.
int dynamic_creds_realize(DynamicCreds *creds, char **suggested_paths, uid_t *uid, gid_t *gid);
void dynamic_creds_done(DynamicCreds *creds);
void dynamic_creds_close(DynamicCreds *creds);
CV_API_END
