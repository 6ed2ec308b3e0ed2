#include "core/units/unit-file-facts.h"

#include "basic/text/paths.h"
#include "core/manager/manager.h"
#include "fundamental/result.h"

#include <fcntl.h>

UnitFileState unit_get_unit_file_state(Unit *u) {
    if (u->unit_file_state >= 0 || !u->fragment_path)
        return u->unit_file_state;
    if (unit_file_get_state(u->manager->runtime_scope, nullptr, u->id, &u->unit_file_state) < 0)
        u->unit_file_state = UNIT_FILE_BAD;
    return u->unit_file_state;
}

static int query_preset(const Unit *u) {
    OwnedString name; // that of the file: an alias has no rules of its own
    if (TRY(path_extract_filename(u->fragment_path, Out(name))) == O_DIRECTORY)
        return -EISDIR;
    return unit_file_query_preset(u->manager->runtime_scope, nullptr, name.get(), nullptr);
}

int unit_get_unit_file_preset(Unit *u) {
    if (u->unit_file_preset == -1 && u->fragment_path)
        u->unit_file_preset = query_preset(u);
    return u->unit_file_preset;
}
