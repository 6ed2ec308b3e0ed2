/*
 * Finds the file in which a system tree or extension image describes itself, and reads pairs of
 * keys and values from it. open_extension_release_at() chooses the place: os-release without an
 * extension name, else the file named after the image, else a search through its directory. The
 * variants that take a root path open that root, go through the same function and put the root
 * back in front of the path found. Lookups yield a descriptor that only holds the file, and the
 * parsers pass it through open_for_reading() before they read.
 */
#include "basic/files/release-files.h"

#include "basic/files/directory-entries.h"
#include "basic/files/environment-files.h"
#include "basic/files/extended-attributes.h"
#include "basic/files/file-kinds.h"
#include "basic/files/regular-files.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "basic/time/time-values.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"

#include <time.h>
#include <unistd.h>

static constexpr NameTable<ImageClass, _IMAGE_CLASS_MAX> image_classes{{
    {IMAGE_MACHINE, "machine"},
    {IMAGE_PORTABLE, "portable"},
    {IMAGE_SYSEXT, "sysext"},
    {IMAGE_CONFEXT, "confext"},
}};
DEFINE_NAMES(image_class, ImageClass, image_classes);

#define STRICT_ATTRIBUTE "user.extension-release.strict"
#define FILE_PREFIX "extension-release."

// Null for classes that have no such directory, which open_extension_release_at() turns into
// -EINVAL.
static const char *release_directory(ImageClass image_class) {
    switch (image_class) {
    case IMAGE_SYSEXT:
        return "/usr/lib/extension-release.d";
    case IMAGE_CONFEXT:
        return "/etc/extension-release.d";
    default:
        return nullptr;
    }
}

bool image_name_is_valid(const char *name) {
    return filename_is_valid(name) && !string_has_cc(name, nullptr) && utf8_is_valid(name) &&
           !startswith(name, ".#");
}

int open_os_release_at(int root_fd, char **ret_path, int *ret_fd) {
    // secure_getenv() gives null in programs that run with raised rights, so whoever starts them
    // can't choose the file. The chosen path is looked up inside the root as well, and nothing
    // else is tried when it is missing.
    const char *chosen = secure_getenv("CORVANE_OS_RELEASE");
    if (chosen)
        return chaseat(root_fd, chosen, CHASE_AT_RESOLVE_IN_ROOT, ret_path, ret_fd);
    const int r = chaseat(root_fd, "/etc/os-release", CHASE_AT_RESOLVE_IN_ROOT, ret_path, ret_fd);
    // Only a missing file leads on to /usr/lib. Any other error for the one in /etc is final.
    return r != -ENOENT ? r
                        : chaseat(root_fd, "/usr/lib/os-release", CHASE_AT_RESOLVE_IN_ROOT, ret_path, ret_fd);
}

// Whether a release file under another name may speak for the image.
static bool accept_other_name(int dir_fd, const char *directory, const char *name, bool relax) {
    if (relax)
        return true;
    const int strict = getxattr_at_bool(dir_fd, name, STRICT_ATTRIBUTE, 0);
    if (strict == -ENODATA || (strict < 0 && ERRNO_IS_NOT_SUPPORTED(strict)))
        log_debug("%s/%s does not have " STRICT_ATTRIBUTE " xattr, ignoring.", directory, name);
    else if (strict < 0)
        log_debug_errno(
            strict, "%s/%s: Failed to read '" STRICT_ATTRIBUTE "' extended attribute from file, ignoring: %m",
            directory, name);
    else if (strict > 0)
        log_debug("%s/%s: '" STRICT_ATTRIBUTE "' attribute is true, ignoring file.", directory, name);
    else
        log_debug("%s/%s: '" STRICT_ATTRIBUTE "' attribute is false%s", directory, name,
                  special_glyph(GLYPH_ELLIPSIS));
    // Only an attribute that is there and false lets the file through. True, a missing attribute
    // and a failure to read it all refuse.
    return strict == 0;
}

// An image file that got a new name keeps its release file under the old one.
static int search_release_file(int root_fd, const char *directory, bool relax, char **ret_path, int *ret_fd) {
    OwnedString directory_path, found_path;
    OwnedDirectory entries;
    OwnedFd found;
    int r =
        chase_and_opendirat(root_fd, directory, CHASE_AT_RESOLVE_IN_ROOT, Out(directory_path), Out(entries));
    if (r < 0)
        return log_debug_errno(r, "Cannot open %s, ignoring: %m", directory);
    // This descriptor belongs to the directory stream and must not be closed here.
    const int dir_fd = dirfd(entries.get());

    while (const struct dirent *entry = readdir_ensure_type(entries.get())) {
        // For "extension-release.foo" this points at "foo", and it is null for names without the
        // prefix.
        const char *name = entry->d_name, *image = startswith(name, FILE_PREFIX);
        if (hidden_or_backup_file(name) || entry->d_type != DT_REG || !image)
            continue;
        if (!image_name_is_valid(image)) {
            log_debug("%s/%s is not a valid release file name, ignoring.", directory, name);
            continue;
        }
        // With O_PATH a link is not an error in spite of O_NOFOLLOW: the descriptor then holds the
        // link itself, which the check of the type refuses.
        OwnedFd fd(openat(dir_fd, name, O_PATH | O_CLOEXEC | O_NOFOLLOW));
        if (!fd)
            return log_debug_errno(-errno, "Failed to open release file %s/%s: %m", directory, name);
        // The type in the directory entry may be out of date by now, so the object that is held
        // gets checked again.
        r = fd_verify_regular(fd.get());
        if (r < 0) {
            log_debug_errno(r, "%s/%s is not a regular file, ignoring: %m", directory, name);
            continue;
        }
        if (!accept_other_name(dir_fd, directory, name, relax))
            continue;
        // With two candidates nothing tells which one speaks for the image, and the order of a
        // directory means nothing. This holds for a relaxed search, too.
        if (found)
            return -ENOTUNIQ;
        found = static_cast<OwnedFd &&>(fd);
        found_path = TRY_NEW(path_join(directory_path.get(), name));
    }
    // The loop ends on null both after the last entry and on an error, and only errno tells them
    // apart. Nothing that could change it may come in between.
    if (errno > 0)
        return -errno;
    if (!found)
        return -ENOENT;
    // Nothing is handed out before this point, so a failed search leaves the caller's variables
    // alone.
    if (ret_path)
        *ret_path = found_path.release();
    if (ret_fd)
        *ret_fd = found.release();
    return 0;
}

int open_extension_release_at(int root_fd, ImageClass image_class, const char *extension, bool relax,
                              char **ret_path, int *ret_fd) {
    // The class isn't looked at in this case, so callers who want os-release can pass
    // _IMAGE_CLASS_INVALID.
    if (!extension)
        return open_os_release_at(root_fd, ret_path, ret_fd);
    const char *directory = release_directory(image_class);
    if (!directory)
        return -EINVAL;
    if (!image_name_is_valid(extension))
        return log_debug_errno(synthetic_errno(EINVAL), "The extension name %s is invalid.", extension);

    // IMAGE_SYSEXT and "foo" give /usr/lib/extension-release.d/extension-release.foo.
    const OwnedString path = TRY_NEW(strjoin(directory, "/" FILE_PREFIX, extension));
    const int r = chaseat(root_fd, path.get(), CHASE_AT_RESOLVE_IN_ROOT, ret_path, ret_fd);
    log_debug_errno(r < 0 ? r : 0, "Checking for %s: %m", path.get());
    // A file with the exact name needs no attribute. Other names count only when it is missing.
    return r != -ENOENT ? r : search_release_file(root_fd, directory, relax, ret_path, ret_fd);
}

int open_extension_release(const char *root, ImageClass image_class, const char *extension, bool relax,
                           char **ret_path, int *ret_fd) {
    const OwnedFd root_fd(open(is_empty(root) ? "/" : root, O_PATH | O_CLOEXEC | O_DIRECTORY));
    if (!root_fd)
        return -errno;
    OwnedString inside, path;
    OwnedFd fd;
    TRY(open_extension_release_at(root_fd.get(), image_class, extension, relax,
                                  ret_path ? Out(inside) : nullptr, ret_fd ? Out(fd) : nullptr));
    if (ret_path) {
        // Inside a tree the path found is relative, like "etc/os-release", and gets the root in
        // front. On the host it is absolute already and stays as it is. The descriptor is released
        // only afterwards, so that a failure here closes it.
        TRY(chaseat_prefix_root(inside.get(), root, Out(path)));
        *ret_path = path.release();
    }
    if (ret_fd)
        *ret_fd = fd.release();
    return 0;
}

int open_os_release(const char *root, char **ret_path, int *ret_fd) {
    return open_extension_release(root, _IMAGE_CLASS_INVALID, nullptr, false, ret_path, ret_fd);
}

int path_is_extension_tree(ImageClass image_class, const char *path, const char *extension, bool relax) {
    check(path);
    // The tree itself has to be there: only its release file may be missing.
    if (faccessat(AT_FDCWD, path, F_OK, AT_SYMLINK_NOFOLLOW) < 0)
        return -errno;
    // Without outputs this only asks whether the file can be found. A missing directory for
    // release files means 0 as well, while other errors, such as -ENOTUNIQ from the search, reach
    // the caller.
    const int r = open_extension_release(path, image_class, extension, relax, nullptr, nullptr);
    return r == -ENOENT ? 0 : r < 0 ? r : 1;
}

// Whoever made the image may have put anything in the place of the file.
static int open_for_reading(const OwnedFd &place, FILE **ret) {
    OwnedFd fd(TRY(reopen_regular(place.get())));
    return take_fdopen_unlocked(InOut(fd), "re", ret);
}

int parse_extension_release_atv(int root_fd, ImageClass image_class, const char *extension, bool relax,
                                va_list pairs) {
    OwnedString path;
    OwnedFd place;
    OwnedStream file;
    TRY(open_extension_release_at(root_fd, image_class, extension, relax, Out(path), Out(place)));
    TRY(open_for_reading(place, Out(file)));
    return parse_env_filev(file.get(), path.get(), pairs);
}

int parse_extension_release_at_sentinel(int root_fd, ImageClass image_class, bool relax,
                                        const char *extension, ...) {
    va_list pairs;
    // The pairs start behind extension, the last named parameter. It follows relax here but
    // precedes it in the variant with a va_list, so mind the order when passing both on.
    va_start(pairs, extension);
    const int r = parse_extension_release_atv(root_fd, image_class, extension, relax, pairs);
    va_end(pairs);
    return r;
}

int parse_extension_release_sentinel(const char *root, ImageClass image_class, bool relax,
                                     const char *extension, ...) {
    OwnedString path;
    OwnedFd place;
    OwnedStream file;
    TRY(open_extension_release(root, image_class, extension, relax, Out(path), Out(place)));
    TRY(open_for_reading(place, Out(file)));
    // Begun only after the last early return, as va_start() needs its va_end() in the same
    // function.
    va_list pairs;
    va_start(pairs, extension);
    const int r = parse_env_filev(file.get(), path.get(), pairs);
    va_end(pairs);
    return r;
}

int load_extension_release_pairs(const char *root, ImageClass image_class, const char *extension, bool relax,
                                 char ***ret) {
    OwnedString path;
    OwnedFd place;
    OwnedStream file;
    TRY(open_extension_release(root, image_class, extension, relax, Out(path), Out(place)));
    TRY(open_for_reading(place, Out(file)));
    return load_env_file_pairs(file.get(), path.get(), ret);
}

int load_os_release_pairs_with_prefix(const char *root, const char *prefix, char ***ret) {
    OwnedStrings pairs, prefixed;
    TRY(load_extension_release_pairs(root, _IMAGE_CLASS_INVALID, nullptr, false, Out(pairs)));
    for (auto [key, value] : each_pair(pairs)) {
        if (!streq_any(key, "ID", "VERSION_ID", "BUILD_ID", "VARIANT_ID"))
            continue;
        // Only the key is lowered: the prefix "HOST_" and VERSION_ID with the value 12 give
        // "HOST_version_id=12".
        TRY(strv_take(InOut(prefixed), strjoin(prefix, ascii_strlower(key), "=", value)));
    }
    *ret = prefixed.release();
    return 0;
}

const char *os_release_pretty_name(const char *pretty_name, const char *name) {
    return !is_empty(pretty_name) ? pretty_name : !is_empty(name) ? name : "Linux";
}

int os_release_support_ended(const char *support_end, bool quiet, usec_t *ret) {
    const int level = quiet ? LOG_DEBUG : LOG_WARNING;
    // Declared out here because support_end may point into it until the date has been parsed.
    OwnedString from_host;
    if (!support_end) {
        const int r = parse_os_release(nullptr, "SUPPORT_END", InOut(from_host));
        // A host without the file is treated like one whose file names no date: the result is 0.
        if (r < 0 && r != -ENOENT)
            return log_full_errno(level, r, "Failed to read os-release file, ignoring: %m");
        support_end = from_host.get();
    }
    if (is_empty(support_end))
        return 0;

    // strptime() sets only what the format names, so the zeros make it midnight.
    struct tm date = {};
    const char *end = strptime(support_end, "%Y-%m-%d", &date);
    // The whole text has to be a date: for "2030-01-01x" the end stays at the "x" and the value is
    // refused.
    if (!end || *end)
        return log_full_errno(level, synthetic_errno(EINVAL),
                              "Failed to parse SUPPORT_END= in os-release file, ignoring: %m");
    // Taken as UTC, whatever the local time zone is. The test below refuses days before 1970 along
    // with the -1 of a failure, while 1970-01-01 itself gives 0 and passes.
    const time_t day = timegm(&date);
    if (day < 0)
        return log_full_errno(level, synthetic_errno(EINVAL),
                              "Failed to convert SUPPORT_END= in os-release file, ignoring: %m");

    const usec_t ended = static_cast<usec_t>(day) * USEC_PER_SEC;
    if (ret)
        *ret = ended;
    // Support ends when the named day begins. For 2030-01-01 this is 0 up to 00:00:00 UTC on that
    // day and 1 from the next microsecond on, since the clock is rounded up to whole seconds.
    return ended < (now(CLOCK_REALTIME) + USEC_PER_SEC - 1) / USEC_PER_SEC * USEC_PER_SEC;
}
