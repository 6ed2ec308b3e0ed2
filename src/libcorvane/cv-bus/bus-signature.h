#pragma once
// Signatures: the types of several values in a row, such as "sa{sv}".
#include "fundamental/api.h"

#include <stddef.h>

constexpr size_t BUS_SIGNATURE_LENGTH_MAX = 255;
constexpr unsigned BUS_ARRAY_DEPTH_MAX = 32; // arrays and structs are counted apart
constexpr unsigned BUS_STRUCT_DEPTH_MAX = 32;

// What the names of parameters in an object table have shown so far.
enum NamesFlags : unsigned {
    NAMES_FIRST_PART = 1u << 0, // the first of two lists in a row
    NAMES_PRESENT = 1u << 1,
    NAMES_SINGLE_PART = 1u << 2,
};

CV_API_BEGIN
// How many characters the first complete type takes.
int signature_element_length(const char *signature, size_t *ret);
bool signature_is_single(const char *signature, bool allow_dict_entry);
bool signature_is_pair(const char *signature); // what a dictionary entry holds
bool signature_is_valid(const char *signature, bool allow_dict_entry);
// Whether a list of NUL-terminated names has one valid name for each type; moves behind them.
bool names_are_valid(const char *signature, const char **names, unsigned *flags);
CV_API_END
