#pragma once
// Loads kernel modules by name or alias, and says why one wasn't loaded.
#include "fundamental/api.h"

struct kmod_ctx;

CV_API_BEGIN
// Modules that are there already, denied by the administrator or without their device are no failure.
int module_load_and_warn(struct kmod_ctx *ctx, const char *module, bool verbose);
// Collects the modules that the kernel command line denies; data is a string vector.
int parse_proc_cmdline_item(const char *key, const char *value, void *data);
CV_API_END
