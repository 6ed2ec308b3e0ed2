/*
 * Chooses the directory for temporary files and builds names for them. The directory comes from
 * the environment if a usable one is set there, else from the fixed default. The names all pass
 * through build_name(), which keeps them within the length of one file name; name_beside() first
 * splits a target, so that the new name lands in the same directory.
 */
#include "basic/files/temporary-names.h"

#include "basic/files/file-kinds.h"
#include "basic/random/random-source.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <limits.h>
#include <stdio.h>

static int usable_directory(const char *path) {
    if (!path_is_absolute(path))
        return -ENOTDIR;
    if (!path_is_normalized(path))
        return -EPERM;
    return TRY(is_dir(path, true)) ? 0 : -ENOTDIR;
}

static int temporary_directory(const char *usual, const char **ret) {
    check(ret);
    int error = 0;
    // The first usable one wins. An unusable one is passed over, but the first such error is kept
    // in case the default fails too. secure_getenv() hides the variables from programs that run
    // with raised privileges.
    constexpr const char *variables[] = {"TMPDIR", "TEMP", "TMP"};
    for (const char *name : variables) {
        const char *value = secure_getenv(name);
        if (!value)
            continue;
        const int r = usable_directory(value);
        if (r >= 0) {
            *ret = value;
            return 0;
        }
        if (error == 0)
            error = r;
    }
    const int r = usable_directory(usual);
    if (r < 0)
        return error < 0 ? error : r; // what the user asked for says more than what is usual
    *ret = usual;
    return 0;
}

int tmp_dir(const char **ret) { return temporary_directory("/tmp", ret); }
int var_tmp_dir(const char **ret) { return temporary_directory("/var/tmp", ret); }

static int build_name(const char *directory, const char *filename, const char *extra, const char *suffix,
                      char **ret) {
    extra = or_empty(extra);
    const size_t taken = strlen(extra) + strlen(suffix);
    // A slash would turn the name into a path. The 2 is for ".#", and the file name gets what is
    // left: with a suffix of 16 and no extra text, 255 - 2 - 16 = 237 bytes, the rest being cut
    // off.
    if (strchr(extra, '/') || taken > NAME_MAX - 2)
        return -EINVAL;
    const OwnedString name =
        TRY_NEW(format_text(".#%s%.*s%s", extra, static_cast<int>(NAME_MAX - 2 - taken), filename, suffix));
    OwnedString path = TRY_NEW(directory ? path_join(directory, name.get()) : copy_text(name.get()));
    if (!path_is_valid(path_simplify(path.get())))
        return -EINVAL;
    *ret = path.release();
    return 0;
}

static int name_beside(const char *target, const char *extra, const char *suffix, char **ret) {
    check(target);
    check(ret);
    OwnedString directory, filename;
    // For a bare name the directory stays null, and the result is a bare name as well.
    const int r = path_extract_directory(target, Out(directory));
    if (r < 0 && r != -EDESTADDRREQ)
        return r;
    TRY(path_extract_filename(target, Out(filename)));
    return build_name(directory.get(), filename.get(), extra, suffix, ret);
}

struct RandomSuffix {
    // 64 bits make 16 hexadecimal digits, and one more byte ends the string.
    char text[17];
    RandomSuffix() {
        uint64_t number;
        random_bytes(&number, sizeof(number));
        snprintf(text, sizeof(text), "%016lx", number);
    }
};

int tempfn_xxxxxx(const char *target, const char *extra, char **ret) {
    return name_beside(target, extra, "XXXXXX", ret);
}

int tempfn_random(const char *target, const char *extra, char **ret) {
    // The temporary object lives until the call has returned, long enough for its text to be
    // copied.
    return name_beside(target, extra, RandomSuffix().text, ret);
}

int tempfn_random_child(const char *directory, const char *extra, char **ret) {
    check(ret);
    if (!directory)
        TRY(tmp_dir(&directory));
    return build_name(directory, "", extra, RandomSuffix().text, ret);
}
