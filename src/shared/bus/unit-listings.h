#pragma once
// What tools read from the service manager and tell the user: lists of units, what became of unit files.
#include "libcorvane/cv-bus/cv-bus.h"

// A row of a list of units. Its texts belong to the message.
struct UnitInfo {
    const char *machine; // NULL: this one
    const char *id, *description;
    const char *load_state, *active_state, *sub_state;
    const char *following;
    const char *unit_path;
    uint32_t job_id; // 0: none
    const char *job_type, *job_path;
};

CV_API_BEGIN
int bus_parse_unit_info(cv_bus_message *m, UnitInfo *u); // 1, or 0 at the end of the list
// By machine, then by type, then by name.
int unit_info_compare(const UnitInfo *a, const UnitInfo *b);

int bus_deserialize_and_dump_unit_file_changes(cv_bus_message *m, bool quiet);

// These two tell the user about a failure.
int unit_load_state(cv_bus *bus, const char *name, char **ret);
int bus_service_manager_reload(cv_bus *bus);
CV_API_END
