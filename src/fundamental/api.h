#pragma once
// Marks what a library offers to others: C linkage and an exported symbol.
// Everything outside of such a block stays inside the library.

#define CV_API_BEGIN                                                                                         \
    extern "C" {                                                                                             \
    _Pragma("GCC visibility push(default)")
#define CV_API_END                                                                                           \
    _Pragma("GCC visibility pop")                                                                            \
    }
