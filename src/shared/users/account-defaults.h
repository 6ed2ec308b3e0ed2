#pragma once
// What counts for an account whose record leaves something open, whether it may log in, and which of two
// records is newer.
#include "shared/users/account-record.h"

CV_API_BEGIN
const char *user_record_file_system_type(UserRecord *h);
const char *user_record_skeleton_directory(UserRecord *h);
mode_t user_record_access_mode(UserRecord *h);
const char *user_record_home_directory(UserRecord *h);
const char *user_record_image_path(UserRecord *h); // NULL when there is none
const char *user_record_cifs_user_name(UserRecord *h);
unsigned long user_record_mount_flags(UserRecord *h);
const char *user_record_real_name(UserRecord *h);
const char *user_record_shell(UserRecord *h);
gid_t user_record_gid(UserRecord *h);

const char *user_record_luks_cipher(UserRecord *h);
const char *user_record_luks_cipher_mode(UserRecord *h);
uint64_t user_record_luks_volume_key_size(UserRecord *h); // bytes
const char *user_record_luks_pbkdf_type(UserRecord *h);
const char *user_record_luks_pbkdf_hash_algorithm(UserRecord *h);
uint64_t user_record_luks_pbkdf_force_iterations(UserRecord *h); // UINT64_MAX: as many as time allows
uint64_t user_record_luks_pbkdf_time_cost_usec(UserRecord *h);
uint64_t user_record_luks_pbkdf_memory_cost(UserRecord *h); // bytes
uint64_t user_record_luks_pbkdf_parallel_threads(UserRecord *h);
uint64_t user_record_luks_sector_size(UserRecord *h);
bool user_record_luks_discard(UserRecord *h);
bool user_record_luks_offline_discard(UserRecord *h);

int user_record_removable(UserRecord *h); // -1: nobody can tell
bool user_record_drop_caches(UserRecord *h);
AutoResizeMode user_record_auto_resize_mode(UserRecord *h);
uint64_t user_record_rebalance_weight(UserRecord *h);

// Masks of capabilities; UINT64_MAX when the record has none.
uint64_t user_record_capability_bounding_set(UserRecord *h);
uint64_t user_record_capability_ambient_set(UserRecord *h);

bool user_record_can_authenticate(UserRecord *h);
uint64_t user_record_ratelimit_interval_usec(UserRecord *h);
uint64_t user_record_ratelimit_burst(UserRecord *h);
// When the next attempt to log in counts: 0 for now, UINT64_MAX when nothing is known.
usec_t user_record_ratelimit_next_try(UserRecord *h);

// -ENOLCK: locked, -EL2HLT: not valid yet, -EL3HLT: not any more, -ESTALE: changed in the future.
int user_record_test_blocked(UserRecord *h);
// 0: no, -EKEYREVOKED: somebody asked for it, -EOWNERDEAD: expired, -EKEYREJECTED: expired for good,
// -EKEYEXPIRED: soon, -EROFS: a change isn't allowed yet, -ESTALE: the last one lies in the future,
// -ENETDOWN: nobody knows when the last one was.
int user_record_test_password_change_required(UserRecord *h);

bool user_record_equal(UserRecord *a, UserRecord *b);
// Compares these sections only: 1 or 0.
int user_record_masked_equal(UserRecord *a, UserRecord *b, UserRecordMask mask);
bool user_record_compatible(UserRecord *a, UserRecord *b); // both are of the same user
int user_record_compare_last_change(UserRecord *a, UserRecord *b);
CV_API_END
