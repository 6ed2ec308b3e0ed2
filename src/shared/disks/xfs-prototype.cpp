/*
 * Writes a tree of files down as a prototype list for mkfs.xfs. describe() creates the list and a
 * folder for links, writes the head and walks the tree; handle_event() gets each step of the walk
 * and has the Writer print a line for a file, or ends a folder with "$". The walk also sets
 * has_blanks, so argument() is right only after describe() has succeeded. The object has to live
 * until the program has read the list, because the destructor deletes both the list and the links.
 */
#include "shared/disks/xfs-prototype.h"

#include "basic/files/link-targets.h"
#include "basic/files/temporary-files.h"
#include "basic/files/temporary-names.h"
#include "basic/files/tree-walk.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "shared/files/tree-removal.h"

#include <initializer_list>
#include <sys/stat.h>
#include <unistd.h>

XfsPrototype::~XfsPrototype() {
    // Cleaning up may change errno, which the code that drops the object may still need.
    const int error = errno;
    // Each path is unset when describe() stopped before creating it.
    if (list)
        (void) unlink(list.get());
    if (links)
        (void) rm_rf_at(AT_FDCWD, links.get(), REMOVE_TOP | REMOVE_ON_DISK);
    errno = error;
}

OwnedString XfsPrototype::argument() const {
    // The option holds for the whole list, so one name with a blank is enough to need it.
    return strjoin(has_blanks ? "slashes_are_spaces=1," : "", list.get());
}

namespace {
struct Writer {
    XfsPrototype *prototype;
    FILE *file;

    int print(const char *path, const char *name, const struct statx &status);
    int print_name(const char *name);
    int print_source(const char *path);
    int print_target(const char *path);
};
} // namespace

// The program reads words up to the next blank or end of line. Colons begin comments, and "$" ends a folder.
static bool is_one_word(const char *text) {
    // "a:b" and "$x" pass, while "a b", ":x" and "$" don't.
    return !strpbrk(text, WHITESPACE) && *text != ':' && !streq(text, "$");
}

int Writer::print_name(const char *name) {
    const OwnedString word = TRY_NEW(copy_text(name));
    // "my file" is written as "my/file". A name in a folder can't contain a slash, so this stays
    // unambiguous. Other blanks, such as tabs, are left in and refused below.
    if (strchr(name, ' ')) {
        string_replace_char(word.get(), ' ', '/');
        prototype->has_blanks = true;
    }
    if (!is_one_word(word.get()))
        return log_error_errno(synthetic_errno(EINVAL), "mkfs.xfs can't make a file with this name: %s",
                               name);
    fputs(word.get(), file);
    return 0;
}

// A path that isn't one word is reached through a link.
int Writer::print_source(const char *path) {
    OwnedString link;
    if (!is_one_word(path)) {
        int r = tempfn_random_child(prototype->links.get(), "mkfs-xfs", Out(link));
        if (r < 0)
            return log_error_errno(r, "Failed to generate random child name in %s: %m",
                                   prototype->links.get());
        if (symlink(path, link.get()) < 0)
            return log_error_errno(errno, "Failed to symlink %s to %s: %m", path, link.get());
    }
    fputs(link ? link.get() : path, file);
    return 0;
}

int Writer::print_target(const char *path) {
    OwnedString target;
    const int r = readlink_malloc(path, Out(target));
    if (r < 0)
        return log_error_errno(r, "Failed to read symlink %s: %m", path);
    // The target is what the new link will contain, so a detour through another link, as in
    // print_source(), would change it. Such a target ends the walk with an error.
    if (!is_one_word(target.get()))
        return log_error_errno(synthetic_errno(EINVAL),
                               "Symlinks to paths containing whitespace are not supported by mkfs.xfs: %m");
    fputs(target.get(), file);
    return 0;
}

int Writer::print(const char *path, const char *name, const struct statx &status) {
    const mode_t mode = status.stx_mode;
    const char type = S_ISDIR(mode)    ? 'd'
                      : S_ISREG(mode)  ? '-'
                      : S_ISLNK(mode)  ? 'l'
                      : S_ISFIFO(mode) ? 'p'
                      : S_ISBLK(mode)  ? 'b'
                      : S_ISCHR(mode)  ? 'c'
                                       : 0;
    // Sockets have no letter in the list and are passed over without an error.
    if (!type)
        return 0;
    TRY(print_name(name));
    // A program "su" with mode 04755 that belongs to root gets "su -u-755 0 0 " and then its path.
    fprintf(file, " %c%c%c%03o %u %u ", type, mode & S_ISUID ? 'u' : '-', mode & S_ISGID ? 'g' : '-',
            mode & 0777, status.stx_uid, status.stx_gid);
    if (type == '-')
        TRY(print_source(path));
    else if (type == 'l')
        TRY(print_target(path));
    else if (type == 'b' || type == 'c')
        fprintf(file, "%u %u", status.stx_rdev_major, status.stx_rdev_minor);
    fputc('\n', file);
    return 0;
}

static int handle_event(RecurseDirEvent event, const char *path, int, int, const struct dirent64 *entry,
                        const struct statx *status, void *userdata) {
    Writer *writer = static_cast<Writer *>(userdata);
    switch (event) {
    case RECURSE_DIR_ENTER:
    case RECURSE_DIR_ENTRY:
        return writer->print(path, entry->d_name, *status);
    case RECURSE_DIR_LEAVE:
        fputs("$\n", writer->file);
        return RECURSE_DIR_CONTINUE;
    default: // a file that can't be read must not be missing later
        // These events are a base plus an errno value: base + 13 becomes -13, which is -EACCES.
        // The largest base has to come first, because an event above it is above the smaller ones
        // too.
        for (const int base : {RECURSE_DIR_SKIP_STAT_INODE_ERROR_BASE, RECURSE_DIR_SKIP_OPEN_INODE_ERROR_BASE,
                               RECURSE_DIR_SKIP_OPEN_DIR_ERROR_BASE})
            if (event >= base)
                return base - event;
        return -ELOOP;
    }
}

int XfsPrototype::describe(const char *root) {
    OwnedString source; // links lead to it
    int r = path_make_absolute_cwd(root, Out(source));
    if (r < 0)
        return log_error_errno(r, "Failed to make path %s absolute: %m", root);
    const char *directory;
    r = var_tmp_dir(&directory);
    if (r < 0)
        return log_error_errno(r, "Failed to get persistent temporary directory: %m");
    OwnedStream file;
    r = fopen_temporary_child_at(AT_FDCWD, directory, Out(file), Out(list));
    if (r < 0)
        return log_error_errno(r, "Failed to open temporary file: %m");
    r = mkdtemp_malloc("/tmp/corvane-mkfs-XXXXXX", Out(links));
    if (r < 0)
        return log_error_errno(r, "Failed to create temporary directory: %m");

    Writer writer = {this, file.get()};
    // The format wants the first two lines ahead of the tree. The third is the root folder, which
    // gets mode 755 and owner 0 whatever the given folder has; the "$" after the walk ends it.
    fputs("/\n0 0\nd--755 0 0\n", file.get());
    r = recurse_dir_at(AT_FDCWD, source.get(), STATX_TYPE | STATX_MODE | STATX_UID | STATX_GID,
                       RECURSE_DIR_DEFAULT_DEPTH, RECURSE_DIR_SORT, handle_event, &writer);
    if (r < 0)
        return log_error_errno(r, "Failed to recurse through %s: %m", root);
    fputs("$\n", file.get());
    // Nothing looked at the results of the writes before, so a full disk shows up here. The
    // program opens the list by its name and needs all of it in the file.
    r = fflush_and_check(file.get());
    return r < 0 ? log_error_errno(r, "Failed to flush %s: %m", list.get()) : 0;
}
