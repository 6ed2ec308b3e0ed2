#pragma once
// Files that are opened for a service and passed to it as named descriptors: "/var/log/app:log:append".
#include "basic/collections/linked-list.h"
#include "basic/text/name-table.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"
#include "fundamental/ownership.h"

enum OpenFileFlag : int {
    OPENFILE_READ_ONLY = 1 << 0,
    OPENFILE_APPEND = 1 << 1,
    OPENFILE_TRUNCATE = 1 << 2,
    OPENFILE_GRACEFUL = 1 << 3, // the service starts without a file that can't be opened
    _OPENFILE_MAX,
};
CV_FLAGS(OpenFileFlag);

struct OpenFile {
    char *path;
    char *fdname;
    OpenFileFlag flags;
    ListLinks<OpenFile> links;
};

CV_API_BEGIN
int open_file_parse(const char *text, OpenFile **ret);
int open_file_validate(const OpenFile *of);
int open_file_to_string(const OpenFile *of, char **ret);
OpenFile *open_file_free(OpenFile *of);
void open_file_free_many(OpenFile **head);

DECLARE_NAMES(open_file_flags, OpenFileFlag); // of single flags
CV_API_END

using OwnedOpenFile = Owned<OpenFile, open_file_free>;
