/*
 * Opens a shared library at run time and fills the caller's function pointers from a list of slots
 * and names that ends with a null slot.
 */
#include "basic/libraries/optional-library.h"

#include "basic/log/log.h"

#include <dlfcn.h>

int dlsym_many_or_warnv(void *library, int log_level, va_list symbols) {
    while (void **slot = va_arg(symbols, void **)) {
        const char *name = va_arg(symbols, const char *);
        void *address = dlsym(library, name);
        if (!address)
            return log_full_errno(log_level, synthetic_errno(ELIBBAD), "Can't find symbol %s: %s", name,
                                  dlerror());
        *slot = address;
    }
    return 0;
}

int dlsym_many_or_warn_sentinel(void *library, int log_level, ...) {
    va_list symbols;
    va_start(symbols, log_level);
    const int r = dlsym_many_or_warnv(library, log_level, symbols);
    va_end(symbols);
    return r;
}

int dlopen_many_sym_or_warn_sentinel(void **library, const char *filename, int log_level, ...) {
    check(library);
    if (*library)
        return 0;
    void *opened = dlopen(filename, RTLD_LAZY);
    // Logged for debugging whatever log_level says, which applies to missing symbols.
    if (!opened)
        return log_debug_errno(synthetic_errno(EOPNOTSUPP), "%s is not installed: %s", filename, dlerror());
    va_list symbols;
    va_start(symbols, log_level);
    const int r = dlsym_many_or_warnv(opened, log_level, symbols);
    va_end(symbols);
    // The handle is stored after the whole list has resolved, so a non-null *library vouches for
    // its pointers. After a failure, slots filled before the missing symbol must not be called.
    if (r < 0) {
        (void) dlclose(opened);
        return r;
    }
    *library = opened;
    return 1;
}
