#pragma once
// What is known about hardware by its name: properties for all devices whose modalias matches a pattern.
// They come from one compiled file, which a handle keeps as it was when it was opened.
#include "fundamental/api.h"
#include "fundamental/ownership.h"

struct cv_hwdb;

CV_API_BEGIN
int cv_hwdb_new(cv_hwdb **ret); // -ENOENT: nobody has compiled a database yet
int cv_hwdb_new_from_path(const char *path, cv_hwdb **ret);
cv_hwdb *cv_hwdb_ref(cv_hwdb *hwdb);
cv_hwdb *cv_hwdb_unref(cv_hwdb *hwdb);

// Texts belong to the handle. -ENOENT: the device has no such property, -EBADMSG: the file is damaged.
int cv_hwdb_get(cv_hwdb *hwdb, const char *modalias, const char *key, const char **ret_value);
int cv_hwdb_seek(cv_hwdb *hwdb, const char *modalias);
// 1 with the next property of the device that was sought, 0 after the last; -EAGAIN: another one was looked
// up.
int cv_hwdb_enumerate(cv_hwdb *hwdb, const char **ret_key, const char **ret_value);

// Writes a device's properties to standard output.
int hwdb_query(const char *modalias, const char *root);
// Whether the file has changed or vanished since it was opened.
bool hwdb_should_reload(cv_hwdb *hwdb);
CV_API_END

using OwnedHwdb = Owned<cv_hwdb, cv_hwdb_unref>;
