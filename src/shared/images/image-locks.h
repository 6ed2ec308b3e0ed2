#pragma once
// Keeps programs from changing the same image at the same time, or from giving two images one name. The
// operation is LOCK_EX or LOCK_SH, and LOCK_NB.
#include "basic/files/lock-files.h"

CV_API_BEGIN
// One lock beside the image and one for whatever path leads to it. Either may be empty.
int image_path_lock(const char *path, int operation, LockFile *ret_global, LockFile *ret_local);
int image_name_lock(const char *name, int operation, LockFile *ret);
CV_API_END
