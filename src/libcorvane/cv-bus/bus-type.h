#pragma once
// The types of values on the bus: one character each, with its alignment and size in messages.
#include "fundamental/api.h"

#include <initializer_list>
#include <stddef.h>
#include <stdint.h>

constexpr char CV_BUS_TYPE_BYTE = 'y';
constexpr char CV_BUS_TYPE_BOOLEAN = 'b';
constexpr char CV_BUS_TYPE_INT16 = 'n';
constexpr char CV_BUS_TYPE_UINT16 = 'q';
constexpr char CV_BUS_TYPE_INT32 = 'i';
constexpr char CV_BUS_TYPE_UINT32 = 'u';
constexpr char CV_BUS_TYPE_INT64 = 'x';
constexpr char CV_BUS_TYPE_UINT64 = 't';
constexpr char CV_BUS_TYPE_DOUBLE = 'd';
constexpr char CV_BUS_TYPE_STRING = 's';
constexpr char CV_BUS_TYPE_OBJECT_PATH = 'o';
constexpr char CV_BUS_TYPE_SIGNATURE = 'g';
constexpr char CV_BUS_TYPE_UNIX_FD = 'h';
constexpr char CV_BUS_TYPE_ARRAY = 'a';
constexpr char CV_BUS_TYPE_VARIANT = 'v';
constexpr char CV_BUS_TYPE_STRUCT = 'r'; // where a container is named; inside of signatures it is "(...)"
constexpr char CV_BUS_TYPE_STRUCT_BEGIN = '(';
constexpr char CV_BUS_TYPE_STRUCT_END = ')';
constexpr char CV_BUS_TYPE_DICT_ENTRY = 'e'; // inside of signatures "{...}"
constexpr char CV_BUS_TYPE_DICT_ENTRY_BEGIN = '{';
constexpr char CV_BUS_TYPE_DICT_ENTRY_END = '}';

CV_API_BEGIN
bool bus_type_is_valid(char type);
bool bus_type_is_basic(char type);
bool bus_type_is_trivial(char type); // can be copied as memory
bool bus_type_is_container(char type);
// -EINVAL for a character that has none.
int bus_type_get_alignment(char type);
int bus_type_get_size(char type);
CV_API_END

// The same without a call, for code that runs for every value. 0: not valid, or no fixed size.
struct BusTypeFacts {
    uint8_t alignment = 0, size = 0;
    bool basic = false, trivial = false, container = false;
};
struct BusTypeTable {
    BusTypeFacts types[128];

    constexpr BusTypeTable() {
        for (char type : {'y', 'b', 'n', 'q', 'i', 'u', 'x', 't', 'd', 's', 'o', 'g', 'h'})
            types[size_t(type)].basic = true;
        for (char type : {'y', 'b', 'n', 'q', 'i', 'u', 'x', 't', 'd'})
            types[size_t(type)].trivial = true;
        for (char type : {'a', 'v', 'r', 'e'})
            types[size_t(type)].container = true;
        set("y", 1, 1);
        set("nq", 2, 2);
        set("biuh", 4, 4);
        set("xtd", 8, 8);
        set("soa", 4, 0);
        set("gv", 1, 0);
        set("re({", 8, 0);
    }
    constexpr void set(const char *characters, uint8_t alignment, uint8_t size) {
        for (; *characters; ++characters) {
            types[size_t(*characters)].alignment = alignment;
            types[size_t(*characters)].size = size;
        }
    }
    constexpr BusTypeFacts operator[](char type) const {
        return type > 0 ? types[size_t(type)] : BusTypeFacts{};
    }
};
inline constexpr BusTypeTable bus_type_facts;
