/*
 * Answers whether a unit's file is enabled and what its preset says, and keeps each answer in the
 * unit. States are read from a snapshot that the manager owns and its units share; dropping that
 * snapshot leaves the answers already stored in units as they are.
 */
#include "core/units/unit-file-facts.h"

#include "basic/text/paths.h"
#include "core/manager/manager.h"
#include "fundamental/result.h"

#include <fcntl.h>

static int look_up_state(const Unit *u, UnitFileState *ret) {
    Manager *m = u->manager;
    TRY(unit_file_snapshot_refresh(m->runtime_scope, &m->unit_files));
    return unit_file_snapshot_get_state(m->unit_files, u->id, ret);
}

UnitFileState unit_get_unit_file_state(Unit *u) {
    if (u->unit_file_state < 0 && u->fragment_path && look_up_state(u, &u->unit_file_state) < 0)
        u->unit_file_state = UNIT_FILE_BAD;
    return u->unit_file_state;
}

void manager_forget_unit_files(Manager *m) { m->unit_files = unit_file_snapshot_free(m->unit_files); }

static int query_preset(const Unit *u) {
    OwnedString name; // that of the file: an alias has no rules of its own
    if (TRY(path_extract_filename(u->fragment_path, Out(name))) == O_DIRECTORY)
        return -EISDIR;
    return unit_file_query_preset(u->manager->runtime_scope, nullptr, name.get(), nullptr);
}

int unit_get_unit_file_preset(Unit *u) {
    // Just -1 stands for not asked yet, so a failure such as -EISDIR is kept and not tried again.
    if (u->unit_file_preset == -1 && u->fragment_path)
        u->unit_file_preset = query_preset(u);
    return u->unit_file_preset;
}
