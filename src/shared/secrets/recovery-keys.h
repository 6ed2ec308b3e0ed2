#pragma once
// Random secrets that a person writes down and types in again. Their letters stand at the same place of most
// keyboards: cbdefghi-jklnrtuv-…, eight groups of eight.
#include "fundamental/api.h"

#include <stddef.h>

constexpr size_t RECOVERY_KEY_BYTES = 32;
// With dashes and the NUL.
constexpr size_t RECOVERY_KEY_MODHEX_FORMATTED_LENGTH = RECOVERY_KEY_BYTES * 2 + RECOVERY_KEY_BYTES / 4;

CV_API_BEGIN
extern const char modhex_alphabet[16];
int decode_modhex_char(char c);

int make_recovery_key(char **ret);
// From the way somebody typed it: capitals and missing dashes are fine.
int normalize_recovery_key(const char *password, char **ret);
CV_API_END
