#pragma once
// The word that the boot entries of an installation begin with, so that several can share a boot partition.
#include "basic/identifier-type.h"
#include "basic/text/name-table.h"
#include "fundamental/api.h"

enum BootEntryTokenType : int {
    BOOT_ENTRY_TOKEN_MACHINE_ID,
    BOOT_ENTRY_TOKEN_OS_IMAGE_ID,
    BOOT_ENTRY_TOKEN_OS_ID,
    BOOT_ENTRY_TOKEN_LITERAL,
    BOOT_ENTRY_TOKEN_AUTO,
    _BOOT_ENTRY_TOKEN_TYPE_MAX,
    _BOOT_ENTRY_TOKEN_TYPE_INVALID = -EINVAL,
};

CV_API_BEGIN
const char *boot_entry_token_type_to_string(BootEntryTokenType type);
bool boot_entry_token_valid(const char *s);
int parse_boot_entry_token_type(const char *s, BootEntryTokenType *type, char **token); // of "--entry-token="

// 1: found out, 0: there was one. A random machine ID is used only when there is nothing better.
int boot_entry_token_ensure(const char *root, const char *conf_root, cv_id128_t machine_id,
                            bool machine_id_is_random, BootEntryTokenType *type, char **token);
int boot_entry_token_ensure_at(int rfd, const char *conf_root, cv_id128_t machine_id,
                               bool machine_id_is_random, BootEntryTokenType *type, char **token);
CV_API_END
