#include "shared/machine/kernel-modules.h"

#include "basic/log/log.h"
#include "basic/system/kernel-arguments.h"
#include "basic/text/string-vector.h"
#include "basic/text/word-split.h"
#include "fundamental/result.h"

#include <libkmod.h>

using OwnedModule = Owned<struct kmod_module, kmod_module_unref>;
using OwnedModules = Owned<struct kmod_list, kmod_module_unref_list>;

namespace {

// Read when the kernel refuses the first module.
struct KernelDenyList {
    OwnedStrings names;
    bool known = false;

    bool contains(const char *name, bool verbose) {
        if (!known) {
            known = true;
            const int r = proc_cmdline_parse(parse_proc_cmdline_item, InOut(names), ProcCmdlineFlags{});
            if (r < 0)
                log_full_errno(verbose ? LOG_WARNING : LOG_DEBUG, r,
                               "Failed to parse kernel command line, ignoring: %m");
        }
        return strv_contains(names.get(), name);
    }
};

} // namespace

int parse_proc_cmdline_item(const char *key, const char *value, void *data) {
    check(key);
    if (!proc_cmdline_key_streq(key, "module_blacklist"))
        return 0;
    if (!value) {
        log_warning("Missing argument for %s= kernel command line switch, ignoring.", key);
        return 0;
    }
    TRY(strv_split_and_extend_full(static_cast<strv *>(data), value, ",", true, EXTRACT_RETAIN_ESCAPE));
    return 0;
}

static int level_of_failure(int error) {
    return error == -ENODEV ? LOG_NOTICE : error == -ENOENT ? LOG_WARNING : LOG_ERR;
}

static int load_module(struct kmod_module *module, bool verbose, KernelDenyList *denied) {
    const int level = verbose ? LOG_INFO : LOG_DEBUG;
    const char *name = kmod_module_get_name(module);
    switch (kmod_module_get_initstate(module)) {
    case KMOD_MODULE_BUILTIN:
        log_full(level, "Module '%s' is built in", name);
        return 0;
    case KMOD_MODULE_LIVE:
        log_debug("Module '%s' is already loaded", name);
        return 0;
    }

    const int r = kmod_module_probe_insert_module(module, KMOD_PROBE_APPLY_BLACKLIST, nullptr, nullptr,
                                                  nullptr, nullptr);
    if (r == 0)
        log_full(level, "Inserted module '%s'", name);
    else if (r == KMOD_PROBE_APPLY_BLACKLIST)
        log_full(level, "Module '%s' is deny-listed (by kmod)", name);
    else if (r == -EPERM && denied->contains(name, verbose))
        log_full(level, "Module '%s' is deny-listed (by kernel)", name);
    else {
        log_full_errno(verbose ? level_of_failure(r) : LOG_DEBUG, r, "Failed to insert module '%s': %m",
                       name);
        return r == -ENODEV || r == -ENOENT ? 0 : r;
    }
    return 0;
}

int module_load_and_warn(struct kmod_ctx *ctx, const char *module, bool verbose) {
    check(ctx);
    check(module);
    log_debug("Loading module: %s", module);
    const int failure_level = verbose ? LOG_ERR : LOG_DEBUG;
    OwnedModules found;
    int r = kmod_module_new_from_lookup(ctx, module, Out(found));
    if (r < 0)
        return log_full_errno(failure_level, r, "Failed to look up module alias '%s': %m", module);
    if (!found)
        return log_full_errno(failure_level, -ENOENT, "Failed to find module '%s'", module);

    KernelDenyList denied;
    struct kmod_list *entry;
    kmod_list_foreach(entry, found.get()) {
        const OwnedModule candidate(kmod_module_get_module(entry));
        const int loaded = load_module(candidate.get(), verbose, &denied);
        if (loaded < 0)
            r = loaded;
    }
    return r;
}
