#pragma once
// The texts that stand for a mounted file system and for the machine when they are measured into the chip.
#include "fundamental/api.h"

CV_API_BEGIN
// "file-system:" with the mount point and what identifies the file system. -ENOTDIR: no mount point.
int pcrextend_file_system_word(const char *path, char **ret_word, char **ret_normalized_path);
int pcrextend_machine_id_word(char **ret_word);
CV_API_END
