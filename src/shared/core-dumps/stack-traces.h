#pragma once
// What programs, libraries and core dumps say about themselves: their packages and builds, and for a core
// dump where each thread was. Strangers' files are read in a process of its own.
#include "fundamental/api.h"
#include "shared/json/json-value.h"

CV_API_BEGIN
int dlopen_dw(void); // these two open the libraries that know the formats
int dlopen_elf(void);
// Outputs may be left out. The text is for people.
int parse_elf_object(int fd, const char *exe_name, bool disable_dump, char **ret_text,
                     JsonVariant **ret_metadata);
CV_API_END
