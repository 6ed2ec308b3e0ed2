#pragma once
// Users and groups that units run as: when the last unit lets go of one, its shared memory and queues are
// removed.
#include "core/manager/manager.h"

CV_API_BEGIN
int manager_ref_uid(Manager *m, uid_t uid, bool clean_ipc);
int manager_ref_gid(Manager *m, gid_t gid, bool clean_ipc);
void manager_unref_uid(Manager *m, uid_t uid, bool destroy_now);
void manager_unref_gid(Manager *m, gid_t gid, bool destroy_now);
void manager_vacuum_uid_refs(Manager *m);
void manager_vacuum_gid_refs(Manager *m);

// Over a reload only this is kept: whose memory is to be cleaned. For users and groups alike.
void manager_serialize_uid_refs_internal(FILE *f, Hashmap *references, const char *key);
void manager_deserialize_uid_refs_one_internal(Hashmap **references, const char *value);
CV_API_END
