#pragma once
// The files of the user database: reading and writing their entries with errors as results, and their lock.
#include "fundamental/api.h"

#include <stdio.h>
#include <sys/types.h>

struct passwd;
struct spwd;
struct group;
struct sgrp;

CV_API_BEGIN
int putpwent_sane(const struct passwd *entry, FILE *stream);
int putspent_sane(const struct spwd *entry, FILE *stream);
int putgrent_sane(const struct group *entry, FILE *stream);
int putsgent_sane(const struct sgrp *entry, FILE *stream);

// 1 with an entry, which stays valid until the next one is read; 0 at the end.
int fgetpwent_sane(FILE *stream, struct passwd **ret);
int fgetspent_sane(FILE *stream, struct spwd **ret);
int fgetgrent_sane(FILE *stream, struct group **ret);
int fgetsgent_sane(FILE *stream, struct sgrp **ret);

// From the files alone, as other sources may wait for the caller: the entry, valid until the next one is
// read, or null; and whether somebody belongs to a group.
const struct passwd *user_in_files(uid_t uid);
bool is_group_member_in_files(uid_t uid, gid_t gid);

// The descriptor that holds the lock of the database below the root.
int take_etc_passwd_lock(const char *root);

// What the fields for the real name and the home directory may hold.
bool valid_gecos(const char *text);
bool valid_home(const char *path);
char *mangle_gecos(const char *text); // a copy with blanks in place of what isn't allowed
CV_API_END
