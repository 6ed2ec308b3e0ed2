#include "shared/machine/locale-settings.h"

#include "basic/files/environment-files.h"
#include "basic/files/file-identity.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/system/kernel-arguments.h"
#include "basic/text/environment-block.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "shared/labels/labelled-files.h"

#include <stdlib.h>
#include <unistd.h>

#define LOCALE_CONF "/etc/locale.conf"

// Pairs of a key and where its value goes, as the readers of assignments take them.
#define KEY(prefix, values, name) prefix #name, &(values)[VARIABLE_##name]
#define EACH_KEY(prefix, values)                                                                             \
    KEY(prefix, values, LANG), KEY(prefix, values, LANGUAGE), KEY(prefix, values, LC_CTYPE),                 \
        KEY(prefix, values, LC_NUMERIC), KEY(prefix, values, LC_TIME), KEY(prefix, values, LC_COLLATE),      \
        KEY(prefix, values, LC_MONETARY), KEY(prefix, values, LC_MESSAGES), KEY(prefix, values, LC_PAPER),   \
        KEY(prefix, values, LC_NAME), KEY(prefix, values, LC_ADDRESS), KEY(prefix, values, LC_TELEPHONE),    \
        KEY(prefix, values, LC_MEASUREMENT), KEY(prefix, values, LC_IDENTIFICATION)

static const char *name_of(int variable) {
    return locale_variable_to_string(static_cast<LocaleVariable>(variable));
}

void locale_context_clear(LocaleContext *c) {
    check(c);
    c->parsed = {};
    locale_variables_free(c->locale);
}

// These three return 1 when the source decides, 0 when the next one is to be asked.
static int load_from_kernel_arguments(LocaleContext *c) {
    locale_context_clear(c);
    const int r = proc_cmdline_get_key_many(PROC_CMDLINE_STRIP_RD_PREFIX, EACH_KEY("locale.", c->locale));
    if (r >= 0)
        return r > 0;
    log_debug_errno(r, "Failed to read /proc/cmdline: %m");
    locale_context_clear(c);
    return 0;
}

static int load_from_file(LocaleContext *c) {
    const OwnedFd fd(open(LOCALE_CONF, O_PATH | O_CLOEXEC));
    if (!fd)
        return errno == ENOENT ? 0 : log_debug_errno(errno, "Failed to open " LOCALE_CONF ": %m");
    struct stat status;
    if (fstat(fd.get(), &status) < 0)
        return log_debug_errno(errno, "Failed to stat " LOCALE_CONF ": %m");
    if (stat_inode_unmodified(&status, &c->parsed))
        return 1;

    locale_context_clear(c);
    c->parsed = status;
    const int r = S_ISFIFO(status.st_mode) // which would hold the caller up
                      ? -EBADFD
                      : parse_env_file_fd(fd.get(), LOCALE_CONF, EACH_KEY("", c->locale));
    return r < 0 ? log_debug_errno(r, "Failed to read " LOCALE_CONF ": %m") : 1;
}

static int load_from_environment(LocaleContext *c) {
    locale_context_clear(c);
    for (int i = 0; i < _VARIABLE_LC_MAX; i++) {
        const char *value = getenv(name_of(i));
        if (!is_empty(value) && !(c->locale[i] = strdup(value)))
            return log_oom_debug();
    }
    return 1;
}

int locale_context_load(LocaleContext *c, LocaleSourceFlags flags) {
    check(c);
    int r = 0;
    if (flags & LOCALE_FROM_CMDLINE)
        r = load_from_kernel_arguments(c);
    if (r == 0 && (flags & LOCALE_FROM_CONF))
        r = load_from_file(c);
    if (r == 0 && (flags & LOCALE_FROM_ENV))
        r = load_from_environment(c);
    if (r <= 0) {
        locale_context_clear(c);
        return r;
    }
    if (flags & LOCALE_SIMPLIFY)
        locale_variables_simplify(c->locale);
    return 0;
}

int locale_context_build_env(const LocaleContext *c, char ***ret_assignments, char ***ret_unset_names) {
    check(c);
    OwnedStrings assignments, unset_names;
    for (int i = 0; i < _VARIABLE_LC_MAX; i++) {
        if (is_empty(c->locale[i])) {
            if (ret_unset_names)
                TRY(strv_extend(InOut(unset_names), name_of(i)));
        } else if (ret_assignments)
            TRY(strv_take(InOut(assignments), strjoin(name_of(i), "=", c->locale[i])));
    }
    if (ret_assignments)
        *ret_assignments = assignments.release();
    if (ret_unset_names)
        *ret_unset_names = unset_names.release();
    return 0;
}

int locale_context_save(LocaleContext *c, char ***ret_assignments, char ***ret_unset_names) {
    check(c);
    OwnedStrings assignments, unset_names;
    TRY(locale_context_build_env(c, Out(assignments), ret_unset_names ? Out(unset_names) : nullptr));
    if (strv_is_empty(assignments.get())) {
        if (unlink(LOCALE_CONF) < 0 && errno != ENOENT)
            return -errno;
        c->parsed = {};
        assignments.reset();
        unset_names.reset();
    } else {
        TRY(write_env_file_label(AT_FDCWD, LOCALE_CONF, nullptr, assignments.get()));
        if (stat(LOCALE_CONF, &c->parsed) < 0)
            return -errno;
    }
    if (ret_assignments)
        *ret_assignments = assignments.release();
    if (ret_unset_names)
        *ret_unset_names = unset_names.release();
    return 0;
}

int locale_context_merge(const LocaleContext *c, char *l[_VARIABLE_LC_MAX]) {
    check(c);
    check(l);
    for (int i = 0; i < _VARIABLE_LC_MAX; i++)
        if (!is_empty(c->locale[i]) && is_empty(l[i]))
            TRY(free_and_strdup(&l[i], c->locale[i]));
    return 0;
}

void locale_context_take(LocaleContext *c, char *l[_VARIABLE_LC_MAX]) {
    check(c);
    check(l);
    for (int i = 0; i < _VARIABLE_LC_MAX; i++) {
        free(c->locale[i]);
        c->locale[i] = l[i];
        l[i] = nullptr;
    }
}

bool locale_context_equal(const LocaleContext *c, char *l[_VARIABLE_LC_MAX]) {
    check(c);
    check(l);
    for (int i = 0; i < _VARIABLE_LC_MAX; i++)
        if (!streq(c->locale[i], l[i]))
            return false;
    return true;
}

int locale_setup(char ***environment) {
    check(environment);
    LocaleContext context = {};
    const OnExit clear([&] { locale_context_clear(&context); });
    TRY(locale_context_load(&context, LOCALE_FROM_CMDLINE | LOCALE_FROM_CONF));

    OwnedStrings added;
    TRY(locale_context_build_env(&context, Out(added), nullptr));
    if (strv_is_empty(added.get()))
        added = TRY_NEW(strv_new("LANG=C.UTF-8"));
    if (!strv_is_empty(*environment))
        added = TRY_NEW(strv_env_merge(*environment, added.get()));
    strv_free(*environment);
    *environment = added.release();
    return 0;
}
