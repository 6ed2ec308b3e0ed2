#pragma once
// RUNNING_ON_VALGRIND tells whether the memory checker runs the program; always 0 where its header was
// missing.
#if __has_include(<valgrind/valgrind.h>)
#include <valgrind/valgrind.h>
#else
#define RUNNING_ON_VALGRIND 0
#endif
