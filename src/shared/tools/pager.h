#pragma once
// Long output goes through a pager: a program like less, which the user moves through the text with.
// There is one for each process, and only the main thread opens it.
#include "fundamental/api.h"
#include "fundamental/flags.h"

enum PagerFlags : unsigned {
    PAGER_DISABLE = 1u << 0,
    PAGER_JUMP_TO_END = 1u << 1,
};
CV_FLAGS(PagerFlags);

CV_API_BEGIN
// From here on standard output and standard error go to the pager, unless there is no terminal or no wish for
// one.
void pager_open(PagerFlags flags);
void pager_close(void); // waits until the user has left it
bool pager_have(void);
CV_API_END
