/*
 * Turns the text of sandbox settings into fields of an ExecContext or into a list of strings. A
 * parser gets the value as rvalue and its destination through TARGET. In the parsers of lists, an
 * empty value drops what earlier lines of the unit collected, and another value adds to it. An
 * entry that can't be used is reported through ignore_setting and left out, while lack of memory
 * ends the parser with log_oom. The path parsers expand unit specifiers first and check the path
 * afterwards, because only the expanded text is the path that gets stored.
 */
#include "basic/files/mount-points.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/namespace-names.h"
#include "basic/text/text-edit.h"
#include "core/execution/execution-records.h"
#include "core/settings/parser-tools.h"
#include "core/settings/setting-parsers.h"

#include <limits.h>

NAME_PARSER(protect_home, ProtectHome, protect_home_from_string,
            "Failed to parse protect home value, ignoring: %s")
NAME_PARSER(protect_system, ProtectSystem, protect_system_from_string,
            "Failed to parse protect system value, ignoring: %s")
NAME_PARSER(protect_proc, ProtectProc, protect_proc_from_string,
            "Failed to parse /proc/ protection mode, ignoring: %s")
NAME_PARSER(proc_subset, ProcSubset, proc_subset_from_string,
            "Failed to parse /proc/ subset mode, ignoring: %s")

CONFIG_PARSER(config_parse_exec_mount_propagation_flag) {
    TARGET(unsigned long, flag);
    const int r = mount_propagation_flag_from_string(rvalue, flag);
    return r < 0 ? ignore_setting(r, "Failed to parse mount propagation flag, ignoring: %s", rvalue) : 0;
}

CONFIG_PARSER(config_parse_exec_mount_apivfs) {
    TARGET(ExecContext, c);
    if (is_empty(rvalue)) {
        // Clearing both fields goes back to "not configured", which differs from an explicit "no":
        // that leaves mount_apivfs_set true.
        c->mount_apivfs = c->mount_apivfs_set = false;
        return 0;
    }
    const int mounts = parse_boolean(rvalue);
    if (mounts < 0)
        return ignore_setting(mounts, "Failed to parse boolean value, ignoring: %s", rvalue);
    c->mount_apivfs = mounts;
    c->mount_apivfs_set = true;
    return 0;
}

// Keeps a mask of the namespace types that stay allowed, where ULONG_MAX means that nothing was
// configured yet. "yes" allows none (0) and "no" allows NAMESPACE_FLAGS_ALL. Lists build on
// earlier lines: with the types A and B, a first line "A" gives A, a second line "B" gives A|B,
// and a third line "~A" leaves B.
CONFIG_PARSER(config_parse_restrict_namespaces) {
    TARGET(ExecContext, c);
    constexpr unsigned long unrestricted = ULONG_MAX;
    unsigned long &allowed = c->restrict_namespaces;
    if (is_empty(rvalue)) {
        allowed = unrestricted;
        return 0;
    }
    const int restrict_all = parse_boolean(rvalue);
    if (restrict_all >= 0) {
        allowed = restrict_all ? 0 : NAMESPACE_FLAGS_ALL;
        return 0;
    }
    // The bool counts as 0 or 1 in the addition, so names starts behind the "~" if there is one.
    // The types are parsed into a variable of their own, which keeps the old mask when a name is
    // unknown.
    const bool invert = *rvalue == '~';
    const char *const names = rvalue + invert;
    unsigned long types;
    const int r = namespace_flags_from_string(names, &types);
    if (r < 0)
        return ignore_setting(r, "Failed to parse namespace type string, ignoring: %s", names);
    // Only the first list picks a starting point: "~A" takes A away from all types, a plain "A"
    // adds it to none. Without this step ULONG_MAX | types would stay ULONG_MAX, and the list
    // would have no effect.
    if (allowed == unrestricted)
        allowed = invert ? NAMESPACE_FLAGS_ALL : 0;
    allowed = invert ? allowed & ~types : allowed | types;
    return 0;
}

// ---- Paths that are shown, hidden or mounted ----

CONFIG_PARSER(config_parse_namespace_path_strv) {
    TARGET(strv, paths);
    if (is_empty(rvalue)) {
        *paths = strv_free(*paths);
        return 0;
    }
    // Words are handled one by one, so a bad path costs only itself and the others are still
    // added.
    SettingWords words(rvalue, EXTRACT_UNQUOTE);
    while (words.next()) {
        const char *name = words.word.get();
        // The prefixes are taken off before expansion and the check, and strjoin puts them back in
        // front of the result. "-+/srv" becomes "-", "+" and "/srv". The order is fixed: in
        // "+-/srv" the "-" stays part of the path.
        const char *const missing_ok = *name == '-' ? (name++, "-") : "";
        const char *const in_root = *name == '+' ? (name++, "+") : "";
        OwnedString path;
        const int r =
            unit_full_printf_full(static_cast<const Unit *>(userdata), name, SETTING_PATH_MAX, Out(path));
        if (r < 0) {
            ignore_setting(r, "Failed to resolve unit specifiers in %s: %m", name);
            continue;
        }
        if (check_setting_path(path.get(), PathCheckFlags{}) < 0)
            continue;
        if (strv_take(paths, strjoin(missing_ok, in_root, path.get())) < 0)
            return log_oom();
    }
    return finish_words(words, "Failed to extract first word, ignoring: %s", rvalue);
}

CONFIG_PARSER(config_parse_bind_paths) {
    TARGET(ExecContext, c);
    const Unit *const u = static_cast<const Unit *>(userdata);
    if (is_empty(rvalue)) {
        bind_mount_free_many(c->bind_mounts, c->n_bind_mounts);
        c->bind_mounts = nullptr;
        c->n_bind_mounts = 0;
        return 0;
    }
    // The separator behind a word tells whether the next one belongs to the same mount.
    constexpr ExtractFlags word_flags = EXTRACT_UNQUOTE | EXTRACT_DONT_COALESCE_SEPARATORS;
    const char *rest = rvalue;
    // Looks at the separator that extract_first_word has just stepped over. In "/a:/b /c" it is
    // ":" after "/a", so "/b" is the destination, and a space after "/b", so "/c" starts another
    // mount.
    const auto continues = [&] { return rest && rest[-1] == ':'; };
    // Separators aren't coalesced here, so a second blank between two mounts would otherwise read
    // as an empty source.
    while (rest && *(rest = skip_whitespace(rest))) {
        OwnedString source, destination, option, from, to;
        int r = extract_first_word(&rest, Out(source), ":" WHITESPACE, word_flags);
        if (r == -ENOMEM)
            return log_oom();
        // A syntax error ends the whole value, since the start of the next mount is then unknown.
        // Mounts added before it remain.
        if (r < 0)
            return ignore_setting(r, "Failed to parse %s, ignoring: %s", lvalue, rvalue);
        // Has to be asked before the next extraction, which moves rest.
        const bool has_destination = continues();
        if (has_destination) {
            r = extract_first_word(&rest, Out(destination), ":" WHITESPACE, word_flags);
            if (r == -ENOMEM)
                return log_oom();
            if (r < 0)
                return ignore_setting(r, "Failed to parse %s, ignoring: %s", lvalue, rvalue);
        }
        if (has_destination && continues()) {
            r = extract_first_word(&rest, Out(option), nullptr, EXTRACT_UNQUOTE);
            if (r == -ENOMEM)
                return log_oom();
            if (r < 0)
                return ignore_setting(r, "Failed to parse %s=, ignoring: %s", lvalue, rvalue);
        }

        r = unit_full_printf_full(u, source.get(), SETTING_PATH_MAX + 1, Out(from)); // with the "-"
        if (r < 0) {
            ignore_setting(r, "Failed to resolve unit specifiers in \"%s\", ignoring: %m", source.get());
            continue;
        }
        // The "-" is looked for after expansion, and source_path then starts behind it. from still
        // owns the whole string.
        const bool missing_ok = *from.get() == '-';
        char *const source_path = from.get() + missing_ok;
        if (check_setting_path(source_path, PathCheckFlags{}) < 0)
            continue;
        if (has_destination) {
            if (is_empty(destination.get())) {
                ignore_setting(0, "Missing argument after ':', ignoring: %s", source.get());
                continue;
            }
            r = unit_full_printf_full(u, destination.get(), SETTING_PATH_MAX, Out(to));
            if (r < 0) {
                ignore_setting(r, "Failed to resolve specifiers in \"%s\", ignoring: %m", destination.get());
                continue;
            }
            if (check_setting_path(to.get(), PathCheckFlags{}) < 0)
                continue;
        }
        const bool plain = streq(or_empty(option.get()), "norbind");
        if (!plain && !is_empty(option.get()) && !streq(option.get(), "rbind")) {
            ignore_setting(0, "Invalid option string, ignoring setting: %s", option.get());
            continue;
        }
        // The record merely points into from and to, which live for one round of the loop, so it
        // must be handed over within that round. Without a destination the source is mounted at
        // its own path. The key decides about writing: "BindReadOnlyPaths" contains "ReadOnly",
        // "BindPaths" doesn't.
        const BindMount mount = {
            .source = source_path,
            .destination = to ? to.get() : source_path,
            .read_only = strstr(lvalue, "ReadOnly") != nullptr,
            .nosuid = false,
            .recursive = !plain,
            .ignore_enoent = missing_ok,
        };
        if (bind_mount_add(&c->bind_mounts, &c->n_bind_mounts, &mount) < 0)
            return log_oom();
    }
    return 0;
}

CONFIG_PARSER(config_parse_temporary_filesystems) {
    TARGET(ExecContext, c);
    if (is_empty(rvalue)) {
        temporary_filesystem_free_many(c->temporary_filesystems, c->n_temporary_filesystems);
        c->temporary_filesystems = nullptr;
        c->n_temporary_filesystems = 0;
        return 0;
    }
    SettingWords words(rvalue, EXTRACT_UNQUOTE);
    while (words.next()) {
        OwnedString name, path;
        const char *options = words.word.get();
        // Splits at the first ":" only, so options is left at the remainder: "/var:ro,size=10M"
        // gives "/var" and "ro,size=10M". Because separators aren't coalesced, ":ro" yields an
        // empty name, which is refused below, instead of a path "ro". The options are passed on
        // without expanding specifiers.
        int r = extract_first_word(&options, Out(name), ":", EXTRACT_DONT_COALESCE_SEPARATORS);
        if (r == -ENOMEM)
            return log_oom();
        if (r < 0) {
            ignore_setting(r, "Failed to extract first word, ignoring: %s", words.word.get());
            continue;
        }
        if (is_empty(name.get())) {
            ignore_setting(0, "Invalid syntax, ignoring: %s", words.word.get());
            continue;
        }
        r = unit_full_printf_full(static_cast<const Unit *>(userdata), name.get(), SETTING_PATH_MAX,
                                  Out(path));
        if (r < 0) {
            ignore_setting(r, "Failed to resolve unit specifiers in %s, ignoring: %m", name.get());
            continue;
        }
        if (check_setting_path(path.get(), PathCheckFlags{}) < 0)
            continue;
        if (temporary_filesystem_add(&c->temporary_filesystems, &c->n_temporary_filesystems, path.get(),
                                     options) < 0)
            return log_oom();
    }
    return finish_words(words, "Failed to extract first word, ignoring: %s", rvalue);
}
