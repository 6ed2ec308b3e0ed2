/*
 * Works on the list of boot entries in a BootConfig: orders it, makes titles distinct, merges in
 * the loader's own list and picks the default and the selected entry. The config owns the array
 * and the strings in it until boot_config_free. Sorting and appending move entries, so the indexes
 * stored by boot_config_select_special_entries hold only until the array changes again. Entries
 * reported by the loader are appended at the end and get into order only if boot_config_finalize
 * runs afterwards.
 */
#include "shared/boot-loader/boot-entries.h"

#include "basic/collections/hash-containers.h"
#include "basic/log/log.h"
#include "basic/system/firmware-variables.h"
#include "basic/text/name-table.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <algorithm>

static constexpr NameTable<BootEntryType, _BOOT_ENTRY_TYPE_MAX> names{{
    {BOOT_ENTRY_TYPE1, "Boot Loader Specification Type #1 (.conf)"},
    {BOOT_ENTRY_TYPE2, "Boot Loader Specification Type #2 (.efi)"},
    {BOOT_ENTRY_LOADER, "Reported by Boot Loader"},
    {BOOT_ENTRY_AUTO, "Automatic"},
}},
    json_names{{
        {BOOT_ENTRY_TYPE1, "type1"},
        {BOOT_ENTRY_TYPE2, "type2"},
        {BOOT_ENTRY_LOADER, "loader"},
        {BOOT_ENTRY_AUTO, "auto"},
    }};
const char *boot_entry_type_to_string(BootEntryType type) { return names.name(type); }
const char *boot_entry_type_json_to_string(BootEntryType type) { return json_names.name(type); }

void boot_entry_free(BootEntry *entry) {
    check(entry);
    // A new string member of BootEntry has to be added here, or it leaks. The pointers aren't
    // cleared, so the entry must not be used or freed again.
    for (char *text : {entry->id, entry->id_old, entry->path, entry->root, entry->title, entry->show_title,
                       entry->sort_key, entry->version, entry->machine_id, entry->architecture, entry->kernel,
                       entry->efi, entry->device_tree})
        free(text);
    for (strv list : {entry->options, entry->initrd, entry->device_tree_overlay})
        strv_free(list);
}

void boot_config_free(BootConfig *config) {
    check(config);
    for (char *text : {config->default_pattern, config->timeout, config->editor, config->auto_entries,
                       config->auto_firmware, config->console_mode, config->beep, config->entry_oneshot,
                       config->entry_default, config->entry_selected})
        free(text);
    for (size_t i = 0; i < config->n_entries; i++)
        boot_entry_free(config->entries + i);
    free(config->entries);
    // With the reset that follows, a second call finds null pointers and no entries.
    set_free_freep(&config->inodes_seen);
    *config = BOOT_CONFIG_NULL;
}

// ---- Order and titles ----

// As the boot loader lists them.
static int boot_entry_compare(const BootEntry &a, const BootEntry &b) {
    // Entries with a sort key come before those without one.
    if (!a.sort_key != !b.sort_key)
        return a.sort_key ? -1 : 1;
    if (a.sort_key) {
        if (const int r = strcmp(a.sort_key, b.sort_key))
            return r;
        if (const int r = strcmp(or_empty(a.machine_id), or_empty(b.machine_id)))
            return r;
        // Negated, so that among equal sort keys and machine ids the higher version comes first.
        if (const int r = strverscmp_improved(a.version, b.version))
            return -r;
    }
    // Reached without sort keys, or when all of the above are equal. Again the higher one goes
    // first.
    return -strverscmp_improved(a.id, b.id);
}

static bool title_is_unique(const BootConfig *config, size_t i) {
    // Compares the titles as shown, so the suffixes added by earlier rounds count, and an entry
    // without a title takes part with its id.
    for (size_t k = 0; k < config->n_entries; k++)
        if (k != i && streq(boot_entry_title(config->entries + i), boot_entry_title(config->entries + k)))
            return false;
    return true;
}

int boot_config_finalize(BootConfig *config) {
    check(config);
    std::sort(config->entries, config->entries + config->n_entries,
              [](const BootEntry &a, const BootEntry &b) { return boot_entry_compare(a, b) < 0; });
    // Entries of the same title are told apart by one thing after the other.
    OwnedBlock<bool> duplicate(allocate_zeroed<bool>(config->n_entries + 1));
    // The block has one element more than there are entries, so an empty list doesn't ask for zero
    // bytes, where a null result could pass for lack of memory.
    if (!duplicate)
        return log_error_errno(synthetic_errno(ENOMEM), "Failed to uniquify boot entries: %m");
    // Each round adds a detail just to titles that still collide. Two entries "Linux" with
    // versions 1 and 2 become "Linux (1)" and "Linux (2)" and are done; had both version 1, the
    // next round would add the machine id to "Linux (1)".
    for (char *BootEntry::*detail : {&BootEntry::version, &BootEntry::machine_id, &BootEntry::id}) {
        // All marks are set before a title changes. Otherwise renaming the first of two twins
        // would make the second look unique, and it would stay without its detail.
        for (size_t i = 0; i < config->n_entries; i++)
            duplicate[i] = !title_is_unique(config, i);
        for (size_t i = 0; i < config->n_entries; i++) {
            BootEntry *entry = config->entries + i;
            if (!duplicate[i] || !(entry->*detail))
                continue;
            OwnedString title = format_text("%s (%s)", boot_entry_title(entry), entry->*detail);
            if (!title)
                return log_error_errno(synthetic_errno(ENOMEM), "Failed to uniquify boot entries: %m");
            // Freed only now, as the old show_title may be what the new one was formatted from.
            free(entry->show_title);
            entry->show_title = title.release();
        }
    }
    return 0;
}

// ---- What the loader says ----

BootEntry *boot_config_find_entry(BootConfig *config, const char *id) {
    // The result points into the array, so it goes stale when entries are sorted or appended.
    for (size_t i = 0; i < config->n_entries; i++)
        if (streq(config->entries[i].id, id) ||
            (config->entries[i].id_old && streq(config->entries[i].id_old, id)))
            return config->entries + i;
    return nullptr;
}

static const char *title_of_automatic(const char *id) {
    static constexpr const char *titles[][2] = {
        {"auto-osx", "macOS"},
        {"auto-windows", "Windows Boot Manager"},
        {"auto-efi-shell", "EFI Shell"},
        {"auto-efi-default", "EFI Default Loader"},
        {"auto-poweroff", "Power Off The System"},
        {"auto-reboot", "Reboot The System"},
        {"auto-reboot-to-firmware-setup", "Reboot Into Firmware Interface"},
    };
    for (const auto &[known, title] : titles)
        if (streq(known, id))
            return title;
    return nullptr;
}

static int append_reported(BootConfig *config, const char *id, bool automatic) {
    // No file belongs to such an entry, so its path names the EFI variable that holds the loader's
    // list.
    OwnedString own_id(strdup(id)), title, path(strdup(EFI_VARIABLES EFI_LOADER_VARIABLE("LoaderEntries")));
    const char *known = title_of_automatic(id);
    if (known)
        title.reset(strdup(known));
    // A missing title is an error only if there was one to copy; for an unknown id both are null
    // and the entry goes without.
    if (!own_id || !path || !title != !known)
        return log_oom();
    const BootEntry entry = {
        .type = automatic ? BOOT_ENTRY_AUTO : BOOT_ENTRY_LOADER,
        .reported_by_loader = true,
        .id = own_id.get(),
        .path = path.get(),
        .title = title.get(),
        .tries_left = UINT_MAX,
        .tries_done = UINT_MAX,
    };
    // The array gets a copy of the struct with the same pointers. They are released only after it
    // has grown, so on failure the strings are freed here, once.
    if (!greedy_append(config->entries, config->n_entries, entry))
        return log_oom();
    (void) own_id.release();
    (void) path.release();
    (void) title.release();
    return 0;
}

int boot_config_augment_from_loader(BootConfig *config, char **list, bool only_auto) {
    check(config);
    for (const char *id : each_string(list)) {
        const bool automatic = startswith(id, "auto-");
        // Entries appended earlier in this loop are found as well, so an id listed twice isn't
        // added twice.
        if (BootEntry *entry = boot_config_find_entry(config, id))
            entry->reported_by_loader = true;
        else if (automatic || !only_auto)
            TRY(append_reported(config, id, automatic));
    }
    return 0;
}

// ---- The default, and the one that was started ----

ssize_t boot_config_find(const BootConfig *config, const char *pattern) {
    check(config);
    // "@saved", in upper or lower case, stands for the entry in entry_selected. Other names with
    // "@" match nothing.
    if (pattern && pattern[0] == '@')
        pattern = strcaseeq(pattern, "@saved") ? config->entry_selected : nullptr;
    // A null pattern skips the loop and gives -1. Errors of the match count as no match, and
    // id_old isn't tried.
    for (size_t i = 0; pattern && i < config->n_entries; i++)
        if (fnmatch_no_case(pattern, config->entries[i].id) > 0)
            return static_cast<ssize_t>(i);
    return -1;
}

static ssize_t choose_default(const BootConfig *config) {
    if (config->n_entries == 0) {
        log_debug("Found no default boot entry :(");
        return -1;
    }
    // From here the first source that matches an entry wins: the one-shot variable, the default
    // variable, the configured pattern, then simply the first entry. A pattern without a match
    // falls through, so -1 is left to an empty list.
    ssize_t i = boot_config_find(config, config->entry_oneshot);
    if (i >= 0) {
        log_debug("Found default: id \"%s\" is matched by LoaderEntryOneShot", config->entries[i].id);
        return i;
    }
    i = boot_config_find(config, config->entry_default);
    if (i >= 0) {
        log_debug("Found default: id \"%s\" is matched by LoaderEntryDefault", config->entries[i].id);
        return i;
    }
    i = boot_config_find(config, config->default_pattern);
    if (i >= 0) {
        log_debug("Found default: id \"%s\" is matched by pattern \"%s\"", config->entries[i].id,
                  config->default_pattern);
        return i;
    }
    log_debug("Found default: first entry \"%s\"", config->entries[0].id);
    return 0;
}

int boot_config_select_special_entries(BootConfig *config, bool skip_efivars) {
    check(config);
    const struct {
        const char *variable, *name;
        char **value;
    } pointers[] = {
        {EFI_LOADER_VARIABLE("LoaderEntryOneShot"), "LoaderEntryOneShot", &config->entry_oneshot},
        {EFI_LOADER_VARIABLE("LoaderEntryDefault"), "LoaderEntryDefault", &config->entry_default},
        {EFI_LOADER_VARIABLE("LoaderEntrySelected"), "LoaderEntrySelected", &config->entry_selected},
    };
    // If the variables aren't read, the config keeps the values it has and the choice below is
    // still made.
    if (!skip_efivars && is_efi_boot())
        for (const auto &[variable, name, value] : pointers) {
            OwnedString text;
            const int r = efi_get_variable_string(variable, Out(text));
            if (r == -ENOMEM)
                return log_oom();
            // An unset variable is normal and passes silently. Other failures but lack of memory
            // are logged and leave the old value in place.
            if (r < 0 && r != -ENOENT && r != -ENODATA)
                log_warning_errno(r, "Failed to read EFI variable \"%s\", ignoring: %m", name);
            if (r >= 0) {
                free(*value);
                *value = text.release();
            }
        }
    // Must follow the reading above: the default may be "@saved", which needs entry_selected.
    // Unlike the default, the selected entry has no fallback and is -1 without a match.
    config->default_entry = choose_default(config);
    config->selected_entry = boot_config_find(config, config->entry_selected);
    return 0;
}
