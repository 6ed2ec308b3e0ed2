/*
 * Finds the file that configures a unit, reads it into the unit and then gives the unit the other
 * names that lead to that file. unit_load_fragment() drives this: it brings the manager's name map
 * up to date, looks up file and names there, settles the main name, parses, and merges the
 * remaining names last. The load state tells the outcome: loaded, masked, or still a stub when no
 * file was found.
 */
#include "core/settings/fragment-loader.h"

#include "basic/files/extended-attributes.h"
#include "basic/files/file-kinds.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/units/unit-file-index.h"
#include "basic/units/unit-names.h"
#include "core/manager/generators.h"
#include "core/manager/manager-jobs.h"
#include "core/settings/settings-table.h"
#include "core/units/unit-loading.h"
#include "fundamental/result.h"
#include "shared/labels/security-modules.h"

#include <fcntl.h>
#include <unistd.h>

static void drop_security_label(Unit *u) {
    free(u->access_selinux_context);
    u->access_selinux_context = nullptr;
}

// Access checks on the bus ask for the label of the unit's file.
static void read_security_label(Unit *u, int fd) {
    // The old label goes first, so that a failed read, or a system without SELinux, can't leave
    // the label of an earlier file behind.
    drop_security_label(u);
    if (!mac_selinux_use())
        return;
    // With AT_EMPTY_PATH and no path the label is read from the open descriptor. It thus belongs
    // to the very file that gets parsed, even if the path is replaced meanwhile.
    const int r =
        getxattr_at_malloc(fd, nullptr, "security.selinux", AT_EMPTY_PATH, &u->access_selinux_context);
    if (r < 0)
        log_unit_warning_errno(u, r, "Failed to read SELinux context of '%s', ignoring: %m",
                               u->fragment_path);
}

static int read_fragment(Unit *u, const char *path) {
    OwnedStream f;
    struct stat st;
    const int opened = open_config_file(path, nullptr, {}, Out(f), &st);
    if (opened < 0)
        return log_unit_notice_errno(u, opened, "Failed to open %s: %m", path);
    // Stored before the checks below, so that a masked unit has its path too, and the label
    // warning and the parser can use it.
    TRY(free_and_strdup(&u->fragment_path, path));

    // An empty file or a link to /dev/null masks the unit. A perpetual unit counts as loaded
    // instead, with no settings from the file.
    if (null_or_empty(&st)) {
        u->load_state = u->perpetual ? UNIT_LOADED : UNIT_MASKED;
        u->fragment_mtime = 0;
        drop_security_label(u);
        return 0;
    }

    read_security_label(u, fileno(f.get()));
    // Set before parsing and not taken back here: when the parser fails, only the return value
    // tells.
    u->load_state = UNIT_LOADED;
    u->fragment_mtime = timespec_load(&st.st_mtim);
    const int r =
        config_parse(u->id, u->fragment_path, f.get(), UNIT_VTABLE(u)->sections, config_item_perf_lookup,
                     perf_table(load_fragment_gperf_lookup), ConfigParseFlags{}, u, nullptr);
    if (r == -ENOEXEC)
        log_unit_notice_errno(u, r, "Unit configuration has fatal error, unit will not be started.");
    return r;
}

// The name under which the unit's file lies, with the instance that a template's file lacks.
static int name_of_fragment(const Unit *u, const char *path, char **ret) {
    OwnedString name;
    const int r = path_extract_filename(path, Out(name));
    if (r < 0)
        return log_unit_debug_errno(u, r, "Failed to extract filename from fragment '%s': %m", path);
    if (unit_name_is_valid(name.get(), UNIT_NAME_TEMPLATE)) {
        check(u->instance);
        OwnedString instance;
        const int q = unit_name_replace_instance(name.get(), u->instance, Out(instance));
        if (q < 0)
            return log_unit_debug_errno(u, q, "Failed to build id (%s + %s): %m", name.get(), u->instance);
        name = static_cast<OwnedString &&>(instance);
    }
    *ret = name.release();
    return 0;
}

// Uses the names up. Where one belongs to another unit already, this unit becomes part of that one.
static int merge_by_names(Unit *u, Set *names, const char *preferred) {
    while (const OwnedString name{set_steal_first<char>(names)}) {
        const int r = unit_merge_by_name(u, name.get());
        if (r >= 0) {
            if (streq(preferred, name.get()))
                unit_choose_id(u, name.get());
            continue;
        }
        // When no unit has that name, the merge was refused for another reason, and its error is
        // passed on.
        Unit *other = manager_get_unit(u->manager, name.get());
        if (!other)
            return r;
        TRY(unit_merge(other, u));
        // The remaining names go to the surviving unit, as the old one is now part of it. The
        // caller's own pointer isn't changed.
        u = other;
        preferred = nullptr;
    }
    return 0;
}

int unit_load_fragment(Unit *u) {
    check(u);
    check(u->load_state == UNIT_STUB);
    check(u->id);
    if (u->transient) {
        drop_security_label(u);
        u->load_state = UNIT_LOADED;
        return 0;
    }

    Manager *m = u->manager;
    int r = unit_file_build_name_map(&m->lookup_paths, &m->unit_cache_timestamp_hash, &m->unit_id_map,
                                     &m->unit_name_map, &m->unit_path_cache);
    if (r < 0)
        return log_error_errno(r, "Failed to rebuild name map: %m");
    // A positive result means that the map was rebuilt, so the folder names kept beside the old
    // one are dropped too.
    if (r > 0)
        m->unit_folder_names = set_free(m->unit_folder_names);

    const char *fragment = nullptr;
    OwnedSet names;
    r = unit_file_find_fragment(m->unit_id_map, m->unit_name_map, u->id, &fragment, Out(names));
    // -ENOENT doesn't end the load: fragment stays null, nothing is parsed, and the names are
    // still merged.
    if (r < 0 && r != -ENOENT)
        return r;
    // A client's unit that ran when the map was made has taken its file along, which may have hidden another.
    const char *of_clients = m->lookup_paths.transient;
    // AT_SYMLINK_NOFOLLOW asks about the entry itself, so a link whose target is gone still counts
    // as present.
    if (fragment && of_clients && path_startswith(fragment, of_clients) &&
        faccessat(AT_FDCWD, fragment, F_OK, AT_SYMLINK_NOFOLLOW) < 0) {
        // Without the maps the second call has to scan the folders again. The unit is still an
        // untouched stub here, which the check at the top demands.
        manager_free_unit_name_maps(m);
        return unit_load_fragment(u);
    }

    OwnedString preferred;
    if (fragment) {
        TRY(name_of_fragment(u, fragment, Out(preferred)));
        // Specifiers stand for the main name, whichever name the unit was asked for by.
        if (set_contains(names.get(), preferred.get()) && unit_merge_by_name(u, preferred.get()) >= 0)
            unit_choose_id(u, preferred.get());
        // If parsing fails, the function ends here and the other names aren't merged.
        TRY(read_fragment(u, fragment));
    } else
        preferred = TRY_NEW(copy_text(u->id));
    return merge_by_names(u, names.get(), preferred.get());
}
