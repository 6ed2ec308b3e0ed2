#pragma once
// What the boot loader will offer at the next start, as seen from the running system: entry files, unified
// kernel images and what the loader itself has reported.
//
//     BootConfig config = BOOT_CONFIG_NULL;
//     boot_config_load_auto(&config, …), boot_config_augment_from_loader(…),
//     boot_config_select_special_entries(…)
#include "basic/text/string-vector.h"
#include "fundamental/api.h"
#include "shared/json/json-write.h"

#include <limits.h>
#include <stddef.h>
#include <stdio.h>
#include <sys/types.h>

struct Set;

enum BootEntryType : int {
    BOOT_ENTRY_TYPE1,  // a text file
    BOOT_ENTRY_TYPE2,  // a unified kernel image
    BOOT_ENTRY_LOADER, // only the loader knows it
    BOOT_ENTRY_AUTO,   // the loader found another system
    _BOOT_ENTRY_TYPE_MAX,
    _BOOT_ENTRY_TYPE_INVALID = -EINVAL,
};

struct BootEntry {
    BootEntryType type;
    bool reported_by_loader;
    char *id;     // the file's name without the counter of tries
    char *id_old; // matches, too
    char *path;   // of the entry
    char *root;   // of the partition that it lies on
    char *title;
    char *show_title; // made unique
    char *sort_key;
    char *version;
    char *machine_id;
    char *architecture;
    strv options;
    char *kernel; // this and the paths below are seen from the root
    char *efi;
    strv initrd;
    char *device_tree;
    strv device_tree_overlay;
    unsigned tries_left, tries_done; // UINT_MAX: not counted
};

struct BootConfig {
    char *default_pattern;
    char *timeout, *editor, *auto_entries, *auto_firmware, *console_mode, *beep;
    char *entry_oneshot, *entry_default, *entry_selected;
    BootEntry *entries;
    size_t n_entries;
    ssize_t default_entry, selected_entry; // -1: none
    Set *inodes_seen;
};
constexpr BootConfig BOOT_CONFIG_NULL = {.default_entry = -1, .selected_entry = -1};

CV_API_BEGIN
const char *boot_entry_type_to_string(BootEntryType type);
const char *boot_entry_type_json_to_string(BootEntryType type);
void boot_entry_free(BootEntry *entry); // what it holds, not itself
void boot_config_free(BootConfig *config);

int boot_config_load_auto(BootConfig *config, const char *override_esp_path,
                          const char *override_xbootldr_path);
int boot_config_load(BootConfig *config, const char *esp_path, const char *xbootldr_path);
int boot_config_finalize(BootConfig *config); // sorts the entries and makes their titles unique
int boot_config_augment_from_loader(BootConfig *config, char **list, bool only_auto);
int boot_config_select_special_entries(BootConfig *config, bool skip_efivars);
ssize_t boot_config_find(const BootConfig *config, const char *pattern);
BootEntry *boot_config_find_entry(BootConfig *config, const char *id);

// One file each. What is wrong with one is logged.
int boot_loader_read_conf(BootConfig *config, FILE *file, const char *path);
int boot_config_load_type1(BootConfig *config, FILE *file, const char *root, const char *dir,
                           const char *fname);
int boot_entry_load_unified(const char *root, const char *path, const char *osrelease_text,
                            const char *cmdline_text, BootEntry *ret);
int boot_entries_find_type1(BootConfig *config, const char *root);
int boot_entries_find_unified(BootConfig *config, const char *root);
int config_check_inode_relevant_and_unseen(BootConfig *config, int fd, const char *name);

// "name+3-1.conf" has 3 tries left and failed once.
int boot_filename_extract_tries(const char *fname, char **ret_stripped, unsigned *ret_tries_left,
                                unsigned *ret_tries_done);
int parse_tries(const char *fname, const char **p, unsigned *ret);
bool bootspec_pick_name_version_sort_key(const char *os_pretty_name, const char *os_image_id,
                                         const char *os_name, const char *os_id, const char *os_image_version,
                                         const char *os_version, const char *os_version_id,
                                         const char *os_build_id, const char **ret_name,
                                         const char **ret_version, const char **ret_sort_key);

// Above 0: the errno of the first file that is missing.
int show_boot_entry(const BootEntry *e, bool show_as_default, bool show_as_selected, bool show_reported);
int show_boot_entries(const BootConfig *config, JsonFormatFlags json_format);
CV_API_END

inline const char *boot_entry_title(const BootEntry *e) {
    return e->show_title ? e->show_title : e->title ? e->title : e->id;
}
