#pragma once
// What a service keeps of its clients: their names, and objects that belong to one of them.
#include "libcorvane/cv-bus/cv-bus.h"

CV_API_BEGIN
int bus_name_has_owner(cv_bus *bus, const char *name, cv_bus_error *error); // 1 or 0
// Adds what it can; the first error.
int bus_track_add_name_many(cv_bus_track *track, char **names);

// PREFIX/SENDER/ID. The connection fills in what isn't given: its own name, and an id that no other path has.
int bus_path_encode_unique(cv_bus *bus, const char *prefix, const char *sender_id, const char *external_id,
                           char **ret_path);
// 1, or 0 and two times NULL for any other path.
int bus_path_decode_unique(const char *path, const char *prefix, char **ret_sender, char **ret_external);
CV_API_END
