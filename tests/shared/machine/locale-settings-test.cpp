#include "shared/machine/locale-settings.h"

#include "basic/text/string-vector.h"
#include "shared/machine/keymaps.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

namespace {

std::string joined(strv_view texts) {
    OwnedString text = strv_join(texts, " ");
    return text.get();
}

std::string values_of(const LocaleContext &context) {
    OwnedStrings assignments;
    EXPECT_EQ(locale_context_build_env(&context, Out(assignments), nullptr), 0);
    return joined(assignments.get());
}

const Isolation own_etc = {.namespaces = CLONE_NEWNS, .empty = {"/etc"}};

TEST(LocaleSettings, EnterAnEnvironment) {
    const struct {
        const char *what, *arguments, *file, *before, *after;
    } cases[] = {
        {"nothing", "quiet", nullptr, nullptr, "LANG=C.UTF-8"},
        {"command line", "locale.LANG=de_DE.UTF-8 locale.LC_TIME=C", "LANG=fr_FR.UTF-8\nLC_PAPER=C\n",
         "A=1 LANG=C", "A=1 LANG=de_DE.UTF-8 LC_TIME=C"},
        {"file", "quiet", "LANG='fr_FR.UTF-8'\nOTHER=x\nLC_PAPER=\n", "B=2", "B=2 LANG=fr_FR.UTF-8"},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        run_isolated(own_etc, [&] {
            setenv("CORVANE_PROC_CMDLINE", c.arguments, true);
            if (c.file)
                std::ofstream("/etc/locale.conf") << c.file;
            OwnedStrings environment;
            if (c.before) {
                ASSERT_GT(strv_split(Out(environment), c.before), 0);
            }
            EXPECT_EQ(locale_setup(InOut(environment)), 0);
            EXPECT_EQ(joined(environment.get()), c.after);
        });
    }
}

TEST(LocaleSettings, AreReadOnceAndSaved) {
    run_isolated(own_etc, [] {
        LocaleContext context = {};
        std::ofstream("/etc/locale.conf") << "LANG=C.UTF-8\nLC_TIME=C.UTF-8\nLC_NAME=C\n";
        ASSERT_EQ(locale_context_load(&context, LOCALE_FROM_CONF | LOCALE_SIMPLIFY), 0);
        EXPECT_EQ(values_of(context), "LANG=C.UTF-8 LC_NAME=C");
        // The values of an unchanged file stay as they are, also when the caller has changed them.
        context.locale[VARIABLE_LANG][0] = 'X';
        ASSERT_EQ(locale_context_load(&context, LOCALE_FROM_CONF), 0);
        EXPECT_EQ(values_of(context), "LANG=X.UTF-8 LC_NAME=C");

        OwnedStrings assignments, unset_names;
        char *more[_VARIABLE_LC_MAX] = {};
        ASSERT_EQ(locale_context_merge(&context, more), 0);
        EXPECT_TRUE(locale_context_equal(&context, more));
        more[VARIABLE_LC_PAPER] = strdup("C");
        EXPECT_FALSE(locale_context_equal(&context, more));
        locale_context_take(&context, more);
        EXPECT_EQ(more[VARIABLE_LANG], nullptr);
        ASSERT_EQ(locale_context_save(&context, Out(assignments), Out(unset_names)), 0);
        EXPECT_EQ(text_of_file("/etc/locale.conf"), "LANG=X.UTF-8\nLC_PAPER=C\nLC_NAME=C\n");
        EXPECT_EQ(strv_length(unset_names.get()), 11u);

        // Without any value there is no file, and the environment decides.
        locale_context_clear(&context);
        ASSERT_EQ(locale_context_save(&context, Out(assignments), Out(unset_names)), 0);
        ASSERT_EQ(locale_context_save(&context, nullptr, nullptr), 0);
        EXPECT_EQ(unset_names.get(), nullptr);
        EXPECT_FALSE(std::filesystem::exists("/etc/locale.conf"));
        for (int i = 0; i < _VARIABLE_LC_MAX; i++)
            unsetenv(locale_variable_to_string(static_cast<LocaleVariable>(i)));
        setenv("LC_TIME", "C", true);
        setenv("LC_NAME", "", true);
        ASSERT_EQ(locale_context_load(&context, LOCALE_FROM_CONF | LOCALE_FROM_ENV), 0);
        EXPECT_EQ(values_of(context), "LC_TIME=C");
        std::filesystem::create_directory("/etc/locale.conf");
        EXPECT_LT(locale_context_load(&context, LOCALE_FROM_CONF), 0);
        EXPECT_EQ(values_of(context), "");
    });
}

TEST(Keymaps, AreFoundInAllFolders) {
    run_isolated({.namespaces = CLONE_NEWNS, .writable = {"/usr/share", "/usr/lib"}}, [] {
        for (const char *folder : {"/usr/share/keymaps", "/usr/share/kbd", "/usr/lib/kbd"})
            std::filesystem::remove_all(folder);
        OwnedStrings names;
        EXPECT_EQ(get_keymaps(Out(names)), -ENOENT);
        for (const char *file :
             {"/usr/share/keymaps/i386/qwertz/de.map.gz", "/usr/share/keymaps/.hidden/no.map",
              "/usr/lib/kbd/keymaps/de.map.gz", "/usr/lib/kbd/keymaps/us.map",
              "/usr/lib/kbd/keymaps/fr.map.bz2", "/usr/lib/kbd/keymaps/a\\b.map"}) {
            std::filesystem::create_directories(std::filesystem::path(file).parent_path());
            std::ofstream(file) << "";
        }
        std::filesystem::create_symlink("us.map", "/usr/lib/kbd/keymaps/en.map");
        ASSERT_EQ(get_keymaps(Out(names)), 0);
        EXPECT_EQ(joined(names.get()), "de en us");
        EXPECT_EQ(keymap_exists("us"), 1);
        EXPECT_EQ(keymap_exists("no"), 0);
        EXPECT_EQ(keymap_exists(std::string(128, 'a').c_str()), -EINVAL);
        EXPECT_EQ(keymap_exists("../us"), -EINVAL);
    });
}

} // namespace
