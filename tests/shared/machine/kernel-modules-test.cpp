#include "shared/machine/kernel-modules.h"

#include "basic/log/log.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"

#include <gtest/gtest.h>
#include <libkmod.h>

// Modules that aren't there: these functions take the place of the library's.
struct kmod_module {
    const char *name;
    int state, inserted;
};
struct kmod_list {
    kmod_module module;
};
static kmod_list *modules;
static int n_modules;

extern "C" {
int kmod_module_new_from_lookup(kmod_ctx *, const char *alias, kmod_list **list) {
    *list = n_modules ? modules : nullptr;
    return strcmp(alias, "bad") == 0 ? -EINVAL : 0;
}
kmod_list *kmod_list_next(const kmod_list *, const kmod_list *entry) {
    return entry + 1 < modules + n_modules ? const_cast<kmod_list *>(entry + 1) : nullptr;
}
kmod_module *kmod_module_get_module(const kmod_list *entry) {
    return const_cast<kmod_module *>(&entry->module);
}
kmod_module *kmod_module_unref(kmod_module *) { return nullptr; }
int kmod_module_unref_list(kmod_list *) { return 0; }
const char *kmod_module_get_name(const kmod_module *module) { return module->name; }
int kmod_module_get_initstate(const kmod_module *module) { return module->state; }
int kmod_module_probe_insert_module(kmod_module *module, unsigned flags, const char *,
                                    int (*)(kmod_module *, const char *, void *), const void *,
                                    void (*)(kmod_module *, bool, const char *)) {
    EXPECT_EQ(flags, unsigned{KMOD_PROBE_APPLY_BLACKLIST});
    return module->inserted;
}
}

namespace {

TEST(KernelModules, SayWhyTheyAreNotLoaded) {
    const struct {
        const char *alias;
        std::vector<kmod_list> found;
        int result;
        const char *said;
    } cases[] = {
        {"bad", {}, -EINVAL, "Failed to look up module alias 'bad': Invalid argument\n"},
        {"none", {}, -ENOENT, "Failed to find module 'none'\n"},
        {"there",
         {{{"a", KMOD_MODULE_BUILTIN, -EIO}}, {{"b", KMOD_MODULE_LIVE, -EIO}}, {{"c", -ENOENT, 0}}},
         0,
         "Module 'a' is built in\nInserted module 'c'\n"},
        {"denied",
         {{{"a", -ENOENT, KMOD_PROBE_APPLY_BLACKLIST}},
          {{"foo", -ENOENT, -EPERM}},
          {{"b_r", -ENOENT, -EPERM}}},
         0,
         "Module 'a' is deny-listed (by kmod)\nModule 'foo' is deny-listed (by kernel)\n"
         "Module 'b_r' is deny-listed (by kernel)\n"},
        {"failing",
         {{{"a", -ENOENT, -EIO}},
          {{"b", -ENOENT, -ENODEV}},
          {{"c", -ENOENT, -EPERM}},
          {{"d", -ENOENT, -ENOENT}}},
         -EPERM,
         "Failed to insert module 'a': Input/output error\nFailed to insert module 'b': No such device\n"
         "Failed to insert module 'c': Operation not permitted\n"
         "Failed to insert module 'd': No such file or directory\n"},
    };
    run_in_child([&] {
        setenv("CORVANE_PROC_CMDLINE", "module_blacklist=foo,bar module-blacklist=b_r,foo module_blacklist",
               true);
        ASSERT_EQ(log_set_target_and_open(LOG_TARGET_CONSOLE), 0);
        for (auto c : cases) {
            modules = c.found.data();
            n_modules = static_cast<int>(c.found.size());
            int result = 1;
            const std::string said = errors_of(
                [&] { result = module_load_and_warn(reinterpret_cast<kmod_ctx *>(&result), c.alias, true); });
            // The key without a value is mentioned wherever the list is read.
            const std::string warning =
                "Missing argument for module_blacklist= kernel command line switch, ignoring.\n";
            const size_t at = said.find(warning);
            EXPECT_EQ(at == said.npos ? said : said.substr(0, at) + said.substr(at + warning.size()), c.said);
            EXPECT_EQ(at != said.npos, c.result == -EPERM || strcmp(c.alias, "denied") == 0);
            EXPECT_EQ(result, c.result) << c.alias;
            EXPECT_EQ(errors_of([&] {
                          EXPECT_EQ(
                              module_load_and_warn(reinterpret_cast<kmod_ctx *>(&result), c.alias, false),
                              c.result);
                      }),
                      at == said.npos ? "" : warning);
        }
    });
}

} // namespace
