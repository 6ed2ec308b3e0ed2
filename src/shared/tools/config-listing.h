#pragma once
// Shows configuration files as they are on disk, each below its name and followed by its drop-ins.
#include "fundamental/api.h"
#include "fundamental/flags.h"

enum CatFlags : unsigned {
    CAT_CONFIG_ON = 1u << 0, // for callers: whether anything is to be shown
    CAT_FORMAT_HAS_SECTIONS = 1u << 1,
    CAT_TLDR = 1u << 2, // without comments, empty lines and empty sections
};
CV_FLAGS(CatFlags);

CV_API_BEGIN
int cat_files(const char *file, const char *const *dropins, CatFlags flags);
// A file such as "corvane/sleep.conf", or a collection such as "corvane/system-preset", wherever below the
// root they lie.
int conf_files_cat(const char *root, const char *name, CatFlags flags);
void print_separator(void);
CV_API_END
