#include "shared/tools/file-editing.h"

#include "basic/files/file-reading.h"
#include "basic/files/file-writing.h"
#include "basic/files/ownership.h"
#include "basic/files/syncing.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "fundamental/result.h"
#include "shared/files/copying.h"
#include "shared/labels/labelled-files.h"

#include <initializer_list>
#include <sys/stat.h>
#include <unistd.h>

bool edit_files_contains(const EditFileContext *context, const char *path) {
    check(context && path);
    for (size_t i = 0; i < context->n_files; i++)
        if (path_equal(context->files[i].path, path))
            return true;
    return false;
}

int edit_files_add(EditFileContext *context, const char *path, const char *original_path,
                   const char *const *comment_paths) {
    check(context && path);
    if (edit_files_contains(context, path))
        return 0;
    OwnedString path_copy = copy_text(path), original_copy;
    OwnedStrings comments_copy;
    if (original_path)
        original_copy = copy_text(original_path);
    if (comment_paths)
        comments_copy = strv_copy(comment_paths);
    if (!path_copy || (original_path && !original_copy) || (comment_paths && !comments_copy) ||
        !greedy_append(context->files, context->n_files,
                       EditFile{.context = context,
                                .path = path_copy.get(),
                                .original_path = original_copy.get(),
                                .comment_paths = comments_copy.get(),
                                .line = 1}))
        return log_oom();
    (void) path_copy.release();
    (void) original_copy.release();
    (void) comments_copy.release();
    return 1;
}

static void remove_empty_parent(const char *path) {
    OwnedString directory;
    int r = path_extract_directory(path, Out(directory));
    if (r < 0) {
        log_debug_errno(r, "Failed to extract directory from '%s', ignoring: %m", path);
        return;
    }
    if (rmdir(directory.get()) < 0 && !IN_SET(errno, ENOENT, ENOTEMPTY))
        log_debug_errno(errno, "Failed to remove parent directory '%s', ignoring: %m", directory.get());
}

void edit_file_context_done(EditFileContext *context) {
    check(context);
    for (size_t i = 0; i < context->n_files; i++) {
        EditFile &file = context->files[i];
        if (file.temp)
            (void) unlink(file.temp);
        if (context->remove_parent)
            remove_empty_parent(file.path);
        free(file.temp);
        free(file.path);
        free(file.original_path);
        strv_free(file.comment_paths);
    }
    free(context->files);
    context->files = nullptr;
    context->n_files = 0;
}

// ---- What the editor gets ----

static bool exists(const char *path) { return path && access(path, F_OK) >= 0; }

// The file that the text begins with, or NULL.
static const char *source_of(const EditFile &file) {
    const bool has_target = exists(file.path);
    if (exists(file.original_path) && (!has_target || file.context->overwrite_with_origin))
        return file.original_path;
    return has_target ? file.path : nullptr;
}

static int put_comment(const char *path, FILE *f) {
    OwnedString text;
    const int r = read_full_file(path, Out(text), nullptr);
    if (r < 0)
        return log_error_errno(r, "Failed to read comment file '%s': %m", path);
    fprintf(f, "\n\n### %s", path);
    const char *stripped = strstrip(text.get());
    if (!*stripped)
        return 0;
    const OwnedString commented(strreplace(stripped, "\n", "\n# "));
    if (!commented)
        return log_oom();
    fprintf(f, "\n# %s", commented.get());
    return 0;
}

static int put_text_with_comments(EditFile &file, const char *source, FILE *f) {
    const EditFileContext *context = file.context;
    check(context->marker_start && context->marker_end);
    OwnedString text;
    if (source) {
        const int r = read_full_file(source, Out(text), nullptr);
        if (r < 0)
            return log_error_errno(r, "Failed to read source file '%s': %m", source);
    }
    const char *start = or_empty(text.get());
    fprintf(f, "### Editing %s\n%s\n\n%s%s\n%s\n", file.path, context->marker_start, start,
            endswith(start, "\n") ? "" : "\n", context->marker_end);
    file.line = 4; // where the text begins

    for (const char *path : each_string(file.comment_paths))
        if (!path_equal(path, file.path) && !(source && path_equal(path, source)))
            TRY(put_comment(path, f));
    return 0;
}

static int put_text(EditFile &file, const char *temp, FILE *f) {
    const char *source = source_of(file);
    if (file.comment_paths)
        return put_text_with_comments(file, source, f);
    file.line = 1;
    const int r = source ? copy_file_fd(source, fileno(f), COPY_REFLINK) : 0;
    return r < 0 ? log_error_errno(r, "Failed to copy file '%s' to temporary file '%s': %m", source, temp)
                 : 0;
}

// An existing file keeps its owner and mode, but doesn't take those of /dev/null where a link to it masks the
// file. A new one is no more open than the file that it begins with.
static int set_rights(const EditFile &file, int fd) {
    struct stat status;
    if (stat(file.path, &status) >= 0 && S_ISREG(status.st_mode)) {
        const int r = fchmod_and_chown(fd, status.st_mode & 0777, status.st_uid, status.st_gid);
        if (r != -EPERM)
            return r;
        status.st_mode = 0600; // somebody else's file in a folder of ours
    } else if (!file.original_path || stat(file.original_path, &status) < 0)
        status.st_mode = 0644;
    return fchmod(fd, 0600 | (status.st_mode & 0044)) < 0 ? -errno : 0;
}

static int make_copy(EditFile &file) {
    int r = mkdirat_parents_label(AT_FDCWD, file.path, 0755);
    if (r < 0)
        return log_error_errno(r, "Failed to create parent directories for '%s': %m", file.path);
    OwnedStream f;
    OwnedString temp;
    r = fopen_temporary_at_label(AT_FDCWD, file.path, file.path, Out(f), Out(temp));
    if (r < 0)
        return log_error_errno(r, "Failed to create temporary file for '%s': %m", file.path);
    OnExit remove([&] { (void) unlink(temp.get()); });
    r = set_rights(file, fileno(f.get()));
    if (r < 0)
        return log_error_errno(r, "Failed to change mode of temporary file '%s': %m", temp.get());

    TRY(put_text(file, temp.get(), f.get()));
    r = fflush_and_check(f.get());
    if (r < 0)
        return log_error_errno(r, "Failed to write to temporary file '%s': %m", temp.get());
    remove.dismiss();
    file.temp = temp.release();
    return 0;
}

// ---- The editor ----

static const char *editor_from_environment() {
    for (const char *variable : {"CORVANE_EDITOR", "EDITOR", "VISUAL"})
        if (const char *editor = getenv(variable))
            return editor;
    return nullptr;
}

// Runs a program with its own words before the names of the files. It returns only when that fails.
static int execute_editor(OwnedStrings command, const EditFileContext *context) {
    if (context->n_files == 1 && context->files[0].line > 1)
        TRY(strv_extendf(InOut(command), "+%u", context->files[0].line));
    for (size_t i = 0; i < context->n_files; i++)
        TRY(strv_extend(InOut(command), context->files[i].temp));
    execvp(command[0], command.get());
    return -errno;
}

static int become_editor(const EditFileContext *context) {
    OwnedStrings command;
    const char *editor = editor_from_environment();
    if (!is_empty(editor) && strv_split(Out(command), editor, WHITESPACE) < 0)
        return log_oom();
    if (!strv_is_empty(command.get()) &&
        execute_editor(static_cast<OwnedStrings &&>(command), context) == -ENOMEM)
        return log_oom();

    for (const char *name : {"editor", "nano", "vim", "vi"}) {
        command = strv_new(name);
        const int r = command ? execute_editor(static_cast<OwnedStrings &&>(command), context) : -ENOMEM;
        if (r == -ENOMEM)
            return log_oom();
        if (r != -ENOENT)
            return log_error_errno(r, "Failed to execute '%s': %m", name);
    }
    return log_error_errno(synthetic_errno(ENOENT),
                           "Cannot edit files, no editor available. Please set either "
                           "$CORVANE_EDITOR, $EDITOR or $VISUAL.");
}

static int run_editor(const EditFileContext *context) {
    const int r = safe_fork(
        "(editor)",
        FORK_RESET_SIGNALS | FORK_DEATHSIG_SIGTERM | FORK_RLIMIT_NOFILE_SAFE | FORK_LOG | FORK_WAIT, nullptr);
    if (r != 0)
        return r;
    (void) become_editor(context);
    _exit(EXIT_FAILURE);
}

// ---- What comes back ----

// The part between the markers, without blanks around it. Cuts the text in place.
static char *own_part(char *text, const EditFileContext *context) {
    if (context->marker_start)
        if (char *marker = strstr(text, context->marker_start))
            text = marker + strlen(context->marker_start);
    if (context->marker_end)
        if (char *marker = strstr(text, context->marker_end))
            *marker = 0;
    return strstrip(text);
}

static int install(EditFile &file) {
    OwnedString text;
    int r = read_full_file(file.temp, Out(text), nullptr);
    if (r < 0)
        return log_error_errno(r, "Failed to read temporary file '%s': %m", file.temp);
    const OwnedString edited = copy_text(text.get());
    if (!edited)
        return log_oom();
    const char *part = own_part(edited.get(), file.context);
    if (!*part)
        return 0;

    const OwnedString result = strjoin(part, "\n");
    if (!result)
        return log_oom();
    if (!streq(result.get(), text.get())) {
        r = write_string_file(file.temp, result.get(),
                              WRITE_STRING_FILE_CREATE | WRITE_STRING_FILE_TRUNC |
                                  WRITE_STRING_FILE_NO_NEWLINE);
        if (r < 0)
            return log_error_errno(r, "Failed to strip temporary file '%s': %m", file.temp);
    }
    r = fsync_path_at(AT_FDCWD, file.temp);
    if (r < 0)
        return log_error_errno(r, "Failed to sync temporary file '%s': %m", file.temp);
    if (rename(file.temp, file.path) < 0)
        return log_error_errno(errno, "Failed to rename temporary file '%s' to target file '%s': %m",
                               file.temp, file.path);
    free(file.temp);
    file.temp = nullptr;
    log_info("Successfully installed edited file '%s'.", file.path);
    return 0;
}

int do_edit_files_and_install(EditFileContext *context) {
    check(context);
    if (context->n_files == 0)
        return log_debug_errno(synthetic_errno(ENOENT), "Got no files to edit.");
    for (size_t i = 0; i < context->n_files; i++)
        if (!context->files[i].temp)
            TRY(make_copy(context->files[i]));
    TRY(run_editor(context));
    for (size_t i = 0; i < context->n_files; i++)
        TRY(install(context->files[i]));
    return 0;
}
