#pragma once
// The kernel's own names for its numbers: address families, link types and capabilities. Names are found in
// any case.
#include "basic/text/string-vector.h"
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>

constexpr size_t CAPABILITY_TO_STRING_MAX = 5; // "0x3e"
constexpr int CAP_LIMIT = 62;                  // the highest number that a capability can have

CV_API_BEGIN
const char *af_to_name(int family);
int af_from_name(const char *name);
int af_max(void);
const char *af_to_ipv4_ipv6(int family);
int af_from_ipv4_ipv6(const char *text);

const char *arphrd_to_name(int type);
int arphrd_from_name(const char *name);
size_t arphrd_to_hw_addr_len(uint16_t type);

int capability_list_length(void);
const char *capability_to_name(int capability);
// Unnamed ones are written as a number into the buffer.
const char *capability_to_string(int capability, char buffer[CAPABILITY_TO_STRING_MAX]);
int capability_from_name(const char *text);

// 0 when an unknown word was ignored, 1 otherwise.
int capability_set_from_string(const char *text, uint64_t *ret);
int capability_set_to_string(uint64_t set, char **ret);
int capability_set_to_string_negative(uint64_t set, char **ret);
int capability_set_to_strv(uint64_t set, strv *ret);
CV_API_END
