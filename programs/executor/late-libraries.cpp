#include "programs/executor/late-libraries.h"

#include "programs/executor/started-command.h"

#include <dlfcn.h>

static int open_flags = RTLD_NOW;

void open_no_more_libraries() { open_flags |= RTLD_NOLOAD; }

void open_library(const char *name) {
    NEED("EXCEPTION", dlopen(name, open_flags) ? 0 : -ELIBACC, "Failed to open %s: %m", name);
}

extern "C" void *find_late_function(const char *library, const char *name) {
    void *opened = dlopen(library, open_flags);
    void *function = opened ? dlsym(opened, name) : nullptr;
    NEED("EXCEPTION", function ? 0 : -ELIBACC, "Failed to find %s in %s: %m", name, library);
    return function;
}
