/*
 * Judges whether an extension fits the system it is to be laid over, which directories extensions
 * may cover, and whether a tree holds a file that no extension may bring. The judgement compares
 * the extension's release fields with the values the caller gives for the host, from the broadest
 * condition to the narrowest, and stops at the first that settles it. Answers are 1 or 0 with the
 * reason in the debug log, and negative codes are kept for real failures.
 */
#include "shared/images/extension-release.h"

#include "basic/files/safe-lookup.h"
#include "basic/log/log.h"
#include "basic/system/build-identity.h"
#include "basic/text/environment-block.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

// Makes a field that is set to nothing count as missing, so the comparisons below have one case
// less.
static const char *empty_to_none(const char *text) { return is_empty(text) ? nullptr : text; }

// 0, with the reason in the log.
#define refuse(...) (log_debug(__VA_ARGS__), 0)
#define accept(...) (log_debug(__VA_ARGS__), 1)

// An extension that names no scopes fits "system" and "portable" but no other scope; for "initrd",
// say, it has to name it. Once it names scopes, only those count.
static int is_for_scope(const char *scopes, const char *wanted) {
    OwnedStrings all;
    if (scopes)
        TRY(strv_split(InOut(all), scopes));
    return scopes ? strv_contains(all.get(), wanted) : streq(wanted, "system") || streq(wanted, "portable");
}

int extension_release_validate(const char *name, const char *host_os_release_id, const char *host_version_id,
                               const char *host_level, const char *host_scope, char **extension_release,
                               ImageClass image_class) {
    check(name && !is_empty(host_os_release_id));
    if (strv_is_empty(extension_release))
        return refuse("Extension '%s' carries no release data, ignoring.", name);
    const auto field = [&](const char *key) {
        return empty_to_none(strv_env_pairs_get(extension_release, key));
    };
    const bool confext = image_class == IMAGE_CONFEXT;

    // A caller that gives no scope skips this test.
    if (host_scope && TRY(is_for_scope(field(confext ? "CONFEXT_SCOPE" : "SYSEXT_SCOPE"), host_scope)) == 0)
        return refuse("Extension '%s' is not suitable for scope %s, ignoring.", name, host_scope);
    const char *architecture = field("ARCHITECTURE");
    if (architecture && !streq(architecture, "_any") &&
        architecture_from_string(architecture) != uname_architecture())
        return refuse("Extension '%s' is for architecture '%s', but deployed on top of '%s'.", name,
                      architecture, or_none(architecture_to_string(uname_architecture())));

    const char *id = field("ID");
    if (!id)
        return refuse(
            "Extension '%s' does not contain ID in release file but requested to match '%s' or be '_any'",
            name, host_os_release_id);
    // Comes before level and version, so an extension for any system isn't held to either of them.
    if (streq(id, "_any"))
        return accept("Extension '%s' matches '_any' OS.", name);
    if (!streq(id, host_os_release_id))
        return refuse("Extension '%s' is for OS '%s', but deployed on top of '%s'.", name, id,
                      host_os_release_id);

    // The level of the interface decides where both sides name one, else the version.
    const char *level = field(confext ? "CONFEXT_LEVEL" : "SYSEXT_LEVEL"), *version = field("VERSION_ID");
    host_level = empty_to_none(host_level);
    host_version_id = empty_to_none(host_version_id);
    if (host_level && level && !streq(host_level, level))
        return refuse("Extension '%s' is for API level '%s', but running on API level '%s'", name, level,
                      host_level);
    // If both sides name level 1, an extension for version 38 fits a host of version 39. If only
    // one side names a level, the versions must be equal as text, and an extension without one is
    // refused.
    if (!(host_level && level) && host_version_id) {
        if (!version)
            return refuse(
                "Extension '%s' does not contain VERSION_ID in release file but requested to match '%s'",
                name, host_version_id);
        if (!streq(version, host_version_id))
            return refuse("Extension '%s' is for OS '%s', but deployed on top of '%s'.", name, version,
                          host_version_id);
    }
    if (!host_level && !host_version_id)
        return accept("No version info on the host (rolling release?), but ID in %s matched.", name);
    return accept("Version info of extension '%s' matches host.", name);
}

// A variable that is set decides alone, and an error in reading it is returned as it is. Only
// -ENXIO, for one that is not set, leads to the built-in directories, and only for the three names
// known here; for others it is passed on.
int parse_env_extension_hierarchies(char ***ret, const char *hierarchy_env) {
    check(ret && hierarchy_env);
    const int r = getenv_path_list(hierarchy_env, ret);
    if (r != -ENXIO)
        return r;
    const bool both = streq(hierarchy_env, "CORVANE_SYSEXT_AND_CONFEXT_HIERARCHIES"),
               sysext = both || streq(hierarchy_env, "CORVANE_SYSEXT_HIERARCHIES"),
               confext = both || streq(hierarchy_env, "CORVANE_CONFEXT_HIERARCHIES");
    if (!sysext && !confext)
        return -ENXIO;
    *ret = TRY_NEW(strv_new(sysext ? "/usr" : nullptr, sysext ? "/opt" : nullptr, confext ? "/etc" : nullptr))
               .release();
    return 0;
}

// Returns 1 if the file is there, 0 if it is missing, and a negative code if that can't be told.
// Laid over /usr, such a file would hide the host's own description of itself. accept() stands
// only for "yes" here, not for approval.
int extension_has_forbidden_content(const char *root) {
    const int r = chase("/usr/lib/os-release", root, CHASE_PREFIX_ROOT, nullptr, nullptr);
    if (r > 0)
        return accept("Extension contains '/usr/lib/os-release', which is not allowed, refusing.");
    return r == -ENOENT
               ? 0
               : log_debug_errno(
                     r, "Failed to determine whether '/usr/lib/os-release' exists in the extension: %m");
}
