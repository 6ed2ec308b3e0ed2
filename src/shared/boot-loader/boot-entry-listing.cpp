/*
 * Prints boot entries for people as aligned text, or for programs as a JSON array. One loop walks
 * the entries of a loaded configuration and hands each to a text printer or to a builder of JSON
 * objects, as the format flags say. The text path also looks up on disk the files that an entry
 * names, so that a missing kernel shows in the output, while the JSON path reports just what is
 * held in memory. The configuration is only read here, so its default and selected indices have to
 * be settled before.
 */
#include "basic/files/safe-lookup.h"
#include "basic/log/log.h"
#include "basic/terminal/terminal-output.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/boot-loader/boot-entries.h"
#include "shared/json/json-build.h"
#include "shared/json/json-edit.h"
#include "shared/tools/hyperlinks.h"

#include <stdio.h>
#include <unistd.h>

#define GREEN "\033[0;1;32m"
#define MAGENTA "\033[0;1;35m"
#define INDENT "              " // below the values

// Both helpers give an empty string when colors are off, so they can be passed to printf without a
// condition.
static const char *grey() { return colors_enabled() ? ansi_grey() : ""; }
static const char *normal() { return if_colored(ANSI_NORMAL); }

// The label is left out for further files of a list.
static void boot_entry_file_list(const char *field, const char *root, const char *path, int *status) {
    const int r = chase_and_access(path, root, CHASE_PREFIX_ROOT | CHASE_REFUSE_SYMLINKS, F_OK, nullptr);
    // Without a field the empty label is still padded to 13 columns and a blank stands in for the
    // colon, so that further paths line up below the first.
    printf("%13s%s %s%s/%s", field ? field : "", field ? ":" : " ", grey(), or_empty(root), normal());
    if (r < 0) {
        // %m prints the text for errno, so the negative result has to be put there before the
        // call.
        errno = -r;
        printf("%s%s%s (%m)\n", if_colored(ANSI_HIGHLIGHT_RED), path, normal());
        // The first failure is the one kept; later ones still show in red but don't replace it.
        if (*status == 0)
            *status = r;
    } else {
        printf("%s\n", path);
    }
}

static void print_source(const BootEntry *e) {
    OwnedString text, link;
    // With root /efi and path /efi/loader/entries/a.conf, below is loader/entries/a.conf and the
    // text shows /efi greyed out in front of it. An entry without a root, or with a path outside
    // of it, leaves the text empty.
    if (const char *below = e->root ? path_startswith(e->path, e->root) : nullptr)
        text = format_text("%s%s/%s/%s", grey(), e->root, normal(), below);
    if (e->type == BOOT_ENTRY_TYPE1)
        (void) terminal_urlify_path(e->path, text.get(), Out(link));
    // Falls back step by step: the link if one was made, then the text with the grey root, then
    // the plain path. That is why a failure to make the link can be ignored above.
    printf("       source: %s\n", link ? link.get() : text ? text.get() : e->path);
}

static int print_options(strv options) {
    if (strv_is_empty(options))
        return 0;
    // Joining comes before splitting because an option may itself contain newlines. The options
    // "a" and "b\nc" are joined to "a b\nc" and come out as two lines, the second one indented.
    const OwnedString joined = strv_join(options, " ");
    OwnedStrings lines;
    if (!joined || strv_split_newlines_full(InOut(lines), joined.get(), EXTRACT_RETAIN_ESCAPE) < 0)
        return log_oom();
    const OwnedString text = strv_join(lines.get(), "\n" INDENT);
    if (!text)
        return log_oom();
    printf("      options: %s\n", text.get());
    return 0;
}

// Returns 0 when the files named by the entry were found, and otherwise the first lookup error as
// a positive number, since status holds it negated. A caller that stops on negative results
// therefore goes on to the next entry after a missing file, but not after a failure in
// print_options().
int show_boot_entry(const BootEntry *e, bool show_as_default, bool show_as_selected, bool show_reported) {
    check(e);
    int status = 0;
    const auto mark = [](const char *color, const char *text) {
        printf(" %s(%s)%s", if_colored(color), text, normal());
    };
    printf("         type: %s\n", boot_entry_type_to_string(e->type));
    printf("        title: %s%s%s", if_colored(ANSI_HIGHLIGHT), boot_entry_title(e), normal());
    if (show_as_default)
        mark(GREEN, "default");
    if (show_as_selected)
        mark(MAGENTA, "selected");
    // An entry of the loader type gets the first mark whatever its reported_by_loader says.
    // Automatic entries get neither, even when they were not reported.
    if (show_reported && e->type == BOOT_ENTRY_LOADER)
        mark(ANSI_HIGHLIGHT_RED, "reported/absent");
    else if (show_reported && !e->reported_by_loader && e->type != BOOT_ENTRY_AUTO)
        mark(GREEN, "not reported/new");
    putchar('\n');

    const auto line = [](const char *label, const char *value) {
        if (value)
            printf("%13s: %s\n", label, value);
    };
    const auto files = [&](const char *label, strv paths) {
        for (const char *path : each_string(paths)) {
            boot_entry_file_list(label, e->root, path, &status);
            // The label is a copy that belongs to this call, so clearing it after the first path
            // affects just the rest of this list.
            label = nullptr;
        }
    };
    // Wraps a single path as a list. A null path makes the list empty, so a field that isn't set
    // prints nothing.
    const auto file = [&](const char *label, char *path) {
        char *list[] = {path, nullptr};
        files(label, list);
    };
    line("id", e->id);
    if (e->path)
        print_source(e);
    // UINT_MAX stands for a counter that isn't set. The number of tries done is shown only next to
    // a number of tries left.
    if (e->tries_left != UINT_MAX) {
        printf("        tries: %u left", e->tries_left);
        if (e->tries_done != UINT_MAX)
            printf("; %u done", e->tries_done);
        putchar('\n');
    }
    line("sort-key", e->sort_key);
    line("version", e->version);
    line("machine-id", e->machine_id);
    line("architecture", e->architecture);
    file("linux", e->kernel);
    file("efi", e->efi);
    files("initrd", e->initrd);
    TRY(print_options(e->options));
    file("devicetree", e->device_tree);
    files("devicetree-overlay", e->device_tree_overlay);
    return -status;
}

static int entry_to_json(const BootConfig *config, size_t i, JsonVariant **ret) {
    const BootEntry *e = config->entries + i;
    OwnedString options;
    // Declared outside of the builder because the joined string has to live until json_build() has
    // returned. Unlike in the text output, newlines stay as they are.
    if (!strv_is_empty(e->options))
        options = TRY_NEW(strv_join(e->options, " "));
    // The configuration's indices are signed, as a negative one means that there is no such entry.
    // In that case isDefault or isSelected is left out of the object rather than set to false.
    const auto is = [&](ssize_t index) { return static_cast<ssize_t>(i) == index; };
    return json_build(
        ret,
        JSON_BUILD_OBJECT(
            JSON_BUILD_PAIR("type", JSON_BUILD_STRING(boot_entry_type_json_to_string(e->type))),
            JSON_BUILD_PAIR_IF(e->id, "id", JSON_BUILD_STRING(e->id)),
            JSON_BUILD_PAIR_IF(e->path, "path", JSON_BUILD_STRING(e->path)),
            JSON_BUILD_PAIR_IF(e->root, "root", JSON_BUILD_STRING(e->root)),
            JSON_BUILD_PAIR_IF(e->title, "title", JSON_BUILD_STRING(e->title)),
            JSON_BUILD_PAIR("showTitle", JSON_BUILD_STRING(boot_entry_title(e))),
            JSON_BUILD_PAIR_IF(e->sort_key, "sortKey", JSON_BUILD_STRING(e->sort_key)),
            JSON_BUILD_PAIR_IF(e->version, "version", JSON_BUILD_STRING(e->version)),
            JSON_BUILD_PAIR_IF(e->machine_id, "machineId", JSON_BUILD_STRING(e->machine_id)),
            JSON_BUILD_PAIR_IF(e->architecture, "architecture", JSON_BUILD_STRING(e->architecture)),
            JSON_BUILD_PAIR_IF(options, "options", JSON_BUILD_STRING(options.get())),
            JSON_BUILD_PAIR_IF(e->kernel, "linux", JSON_BUILD_STRING(e->kernel)),
            JSON_BUILD_PAIR_IF(e->efi, "efi", JSON_BUILD_STRING(e->efi)),
            JSON_BUILD_PAIR_IF(!strv_is_empty(e->initrd), "initrd", JSON_BUILD_STRV(e->initrd)),
            JSON_BUILD_PAIR_IF(e->device_tree, "devicetree", JSON_BUILD_STRING(e->device_tree)),
            JSON_BUILD_PAIR_IF(!strv_is_empty(e->device_tree_overlay), "devicetreeOverlay",
                               JSON_BUILD_STRV(e->device_tree_overlay)),
            JSON_BUILD_PAIR("isReported", JSON_BUILD_BOOLEAN(e->reported_by_loader)),
            JSON_BUILD_PAIR_IF(e->tries_left != UINT_MAX, "triesLeft", JSON_BUILD_UNSIGNED(e->tries_left)),
            JSON_BUILD_PAIR_IF(e->tries_done != UINT_MAX, "triesDone", JSON_BUILD_UNSIGNED(e->tries_done)),
            JSON_BUILD_PAIR_IF(config->default_entry >= 0, "isDefault",
                               JSON_BUILD_BOOLEAN(is(config->default_entry))),
            JSON_BUILD_PAIR_IF(config->selected_entry >= 0, "isSelected",
                               JSON_BUILD_BOOLEAN(is(config->selected_entry)))));
}

int show_boot_entries(const BootConfig *config, JsonFormatFlags json_format) {
    check(config);
    OwnedJson list;
    for (size_t i = 0; i < config->n_entries; i++) {
        if (json_format & JSON_FORMAT_OFF) {
            // The blank line goes in front of each entry but the first, so the output neither
            // begins nor ends with one.
            if (i > 0)
                putchar('\n');
            TRY(show_boot_entry(config->entries + i, static_cast<ssize_t>(i) == config->default_entry,
                                static_cast<ssize_t>(i) == config->selected_entry, true));
            continue;
        }
        OwnedJson entry;
        if (entry_to_json(config, i, Out(entry)) < 0 ||
            json_variant_append_array(InOut(list), entry.get()) < 0)
            return log_oom();
    }
    // Without entries nothing was ever appended and the list is still null; the extra flag has it
    // written as an empty array, so that readers get an array either way.
    return json_format & JSON_FORMAT_OFF
               ? 0
               : json_variant_dump(list.get(), json_format | JSON_FORMAT_EMPTY_ARRAY, nullptr, nullptr);
}
