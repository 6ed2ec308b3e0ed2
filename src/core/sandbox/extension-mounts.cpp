/*
 * Mounts disk images and read-only overlays for a unit, and checks that extensions fit the system
 * they are laid over. For a directory the release data are compared here, whereas for an image the
 * host's values go along to the code that mounts it. Both take these values from Host, which reads
 * them from the os-release below the given root. An entry marked to be ignored turns a missing
 * source into 0 instead of an error.
 */
#include "core/sandbox/extension-mounts.h"

#include "basic/files/file-kinds.h"
#include "basic/files/release-files.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/images/dissected-images.h"
#include "shared/images/extension-release.h"
#include "shared/labels/labelled-files.h"
#include "shared/mounts/mounting.h"

namespace {
// The system that an extension has to fit.
struct Host {
    // Only the ID is required. The others stay null where os-release doesn't have them.
    OwnedString id, version_id, sysext_level, confext_level;

    int read(const char *root) {
        root = empty_to_root(root);
        const int r = parse_os_release(root, "ID", Out(id), "VERSION_ID", Out(version_id), "SYSEXT_LEVEL",
                                       Out(sysext_level), "CONFEXT_LEVEL", Out(confext_level));
        if (r < 0)
            return log_debug_errno(r, "Failed to acquire 'os-release' data of OS tree '%s': %m", root);
        if (is_empty(id.get()))
            return log_debug_errno(synthetic_errno(EINVAL),
                                   "'ID' field not found or empty in 'os-release' data of OS tree '%s': %m",
                                   root);
        return 0;
    }
};
} // namespace

static int extract_name(const char *source, OwnedString &name) {
    const int r = path_extract_filename(source, Out(name));
    return r < 0 ? log_debug_errno(r, "Failed to extract extension name from %s: %m", source) : 0;
}

// Mounts nothing: it only decides whether the tree at the source may be used, and 1 means that it
// fits.
int check_extension_directory(const MountEntry *m, const char *root) {
    check(m);
    const char *source = mount_entry_source(m);
    OwnedString name;
    TRY(extract_name(source, name));

    OwnedStrings release;
    ImageClass image_class = IMAGE_SYSEXT;
    int r = load_extension_release_pairs(source, image_class, name.get(), false, Out(release));
    // The tree doesn't say which kind of extension it is, so it is first read as a system
    // extension and then as a configuration extension. Only a missing file leads to the second
    // attempt; other errors count at once.
    if (r == -ENOENT) {
        image_class = IMAGE_CONFEXT;
        r = load_extension_release_pairs(source, image_class, name.get(), false, Out(release));
    }
    if (r == -ENOENT && m->ignore)
        return 0;
    if (r < 0)
        return log_debug_errno(r, "Failed to acquire 'extension-release' data of extension tree %s: %m",
                               source);

    Host host;
    TRY(host.read(root));
    // Each kind has its own level in os-release, so the level has to follow the kind that was
    // found above.
    const OwnedString &level = image_class == IMAGE_CONFEXT ? host.confext_level : host.sysext_level;
    r = extension_release_validate(name.get(), host.id.get(), host.version_id.get(), level.get(), nullptr,
                                   release.get(), image_class);
    // 0 is an answer, not an error: the data could be read but belong to another system. It
    // becomes -ESTALE so that callers can tell it from a failure.
    if (r == 0)
        return log_debug_errno(synthetic_errno(ESTALE),
                               "Directory %s extension-release metadata does not match the root's", source);
    if (r < 0)
        return log_debug_errno(
            r, "Failed to compare directory %s extension-release metadata with the root's os-release: %m",
            source);
    return 1;
}

// Fields the host doesn't have are left out together with their labels. With ID "x", VERSION_ID
// "12" and no levels, the text ends in "ID=x VERSION_ID=12".
static int log_foreign_extension(int error, const char *source, const Host &host) {
    const auto label = [](const OwnedString &value, const char *text) { return value ? text : ""; };
    return log_error_errno(error,
                           "Failed to mount image %s, extension-release metadata does not match the lower "
                           "layer's: ID=%s%s%s%s%s%s%s",
                           source, host.id.get(), label(host.version_id, " VERSION_ID="),
                           or_empty(host.version_id.get()), label(host.sysext_level, " SYSEXT_LEVEL="),
                           or_empty(host.sysext_level.get()), label(host.confext_level, " CONFEXT_LEVEL="),
                           or_empty(host.confext_level.get()));
}

int mount_image(const MountEntry *m, const char *root, const ImagePolicy *image_policy) {
    check(m);
    const char *source = mount_entry_source(m), *path = mount_entry_path(m);
    OwnedString name;
    TRY(extract_name(source, name));
    // Stays empty for an image that is no extension, so null goes along for each of the host's
    // values.
    Host host;
    if (m->mode == MOUNT_EXTENSION_IMAGE)
        TRY(host.read(root));
    const int r = verity_dissect_and_mount(-EBADF, source, path, m->image_options, image_policy,
                                           host.id.get(), host.version_id.get(), host.sysext_level.get(),
                                           host.confext_level.get(), nullptr, nullptr);
    if (r == -ENOENT && m->ignore)
        return 0;
    // An ID is there only if the host was read, thus only for an extension. This failure is logged
    // as an error with the host's values, others just at debug level.
    if (r == -ESTALE && host.id)
        return log_foreign_extension(r, source, host);
    return r < 0 ? log_debug_errno(r, "Failed to mount image %s on %s: %m", source, path) : 1;
}

static constexpr char SPECIAL[] = ",:\"'"; // in the options of an overlay

// The uppermost comes first, as the kernel wants it. Not every extension has something for every folder.
static int list_layers(strv_view layers, OwnedString &list) {
    // Runs from the end because later layers lie above earlier ones: "/x/1/usr" and "/x/2/usr"
    // become "/x/2/usr:/x/1/usr".
    for (size_t i = strv_length(layers); i-- > 0;) {
        const int r = is_dir(layers[i], false);
        if (r < 0 && r != -ENOENT)
            log_debug_errno(r, "Failed to check whether overlay layer source path '%s' exists, ignoring: %m",
                            layers[i]);
        // Drops what is missing, could not be checked or is no directory. If nothing is left, the
        // list stays null, which mount_overlay takes as nothing to do.
        if (r <= 0)
            continue;
        // A colon separates layers and a comma separates mount options, so either of them within a
        // path has to be escaped.
        const OwnedString escaped(shell_escape(layers[i], SPECIAL));
        if (!escaped || !strextend_with_separator(InOut(list), ":", escaped.get()))
            return log_oom_debug();
    }
    return 0;
}

int mount_overlay(const MountEntry *m) {
    check(m);
    const char *path = mount_entry_path(m);
    OwnedString layers;
    TRY(list_layers(m->overlay_layers, layers));
    if (!layers) {
        log_debug("None of the overlays specified in '%s' exist at the source, skipping.", path);
        return 0;
    }
    (void) mkdir_p_label(path, 0755);
    // The folder itself becomes the lowest layer, so its own files stay visible wherever no
    // extension covers them. There is no upper layer to write to.
    const OwnedString lowest(shell_escape(path, SPECIAL));
    // The condition matters: joining with a null would not report the failed allocation but could
    // end the text early.
    const OwnedString options = lowest ? strjoin("lowerdir=", layers.get(), ":", lowest.get()) : nullptr;
    if (!options)
        return log_oom_debug();
    const int r = mount_nofollow_verbose(LOG_DEBUG, "overlay", path, "overlay", MS_RDONLY, options.get());
    return r == -ENOENT && m->ignore ? 0 : r < 0 ? r : 1;
}
