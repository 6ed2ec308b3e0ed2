#pragma once
// Lets the user edit configuration files in an editor of their choice. The editor gets copies, and only when
// it is left without an error do they take the place of the files.
//
//     EditFileContext context = {.marker_start = "### Yours below", .marker_end = "### Discarded below"};
//     TRY(edit_files_add(&context, "/etc/x.conf.d/mine.conf", nullptr, paths_of_the_other_settings));
//     r = do_edit_files_and_install(&context);
//     edit_file_context_done(&context);
#include "fundamental/api.h"

#include <stddef.h>

struct EditFileContext;

struct EditFile {
    EditFileContext *context;
    char *path;
    char *original_path;  // what a new file begins with; may be NULL
    char **comment_paths; // shown below the text as comments; needs both markers
    char *temp;
    unsigned line; // for the cursor
};

struct EditFileContext {
    EditFile *files;
    size_t n_files;
    const char *marker_start, *marker_end; // lines around what counts of a text; may be NULL
    bool remove_parent;                    // folders that stay empty go with the temporary files
    bool overwrite_with_origin;            // begin with the original also where the file exists
};

CV_API_BEGIN
int edit_files_add(EditFileContext *context, const char *path, const char *original_path,
                   const char *const *comment_paths); // 1: added, 0: it was there already
bool edit_files_contains(const EditFileContext *context, const char *path);
int do_edit_files_and_install(EditFileContext *context);
void edit_file_context_done(EditFileContext *context);
CV_API_END
