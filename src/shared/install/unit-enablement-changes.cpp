#include "shared/install/unit-enablement.h"

#include "basic/log/log.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

static constexpr NameTable<InstallChangeType, _INSTALL_CHANGE_TYPE_MAX> change_types{{
    {INSTALL_CHANGE_SYMLINK, "symlink"},
    {INSTALL_CHANGE_UNLINK, "unlink"},
    {INSTALL_CHANGE_MASKED, "masked"},
    {INSTALL_CHANGE_MASKED_BY_GENERATOR, "masked by generator"},
    {INSTALL_CHANGE_DANGLING, "dangling"},
    {INSTALL_CHANGE_DESTINATION_NOT_PRESENT, "destination not present"},
    {INSTALL_CHANGE_AUXILIARY_UNIT_FAILED, "auxiliary unit failed"},
}};
DEFINE_NAMES(install_change_type, InstallChangeType, change_types);

static int copy_path(const char *path, char **ret) {
    *ret = path ? path_simplify(TRY_NEW(strdup(path))) : nullptr;
    return 0;
}

int install_changes_add(InstallChange **changes, size_t *n_changes, int type, const char *path,
                        const char *source) {
    check(!changes == !n_changes);
    check(INSTALL_CHANGE_TYPE_VALID(type));
    check(path);
    if (!changes)
        return type;
    OwnedString path_copy, source_copy;
    TRY(copy_path(path, Out(path_copy)));
    TRY(copy_path(source, Out(source_copy)));
    if (!greedy_append(*changes, *n_changes, {type, path_copy.get(), source_copy.get()}))
        return -ENOMEM;
    (void) path_copy.release();
    (void) source_copy.release();
    return type;
}

void install_changes_free(InstallChange *changes, size_t n_changes) {
    check(changes || n_changes == 0);
    for (size_t i = 0; i < n_changes; i++) {
        free(changes[i].path);
        free(changes[i].source);
    }
    free(changes);
}

static void report_step(const InstallChange *change) {
    switch (static_cast<InstallChangeType>(change->type)) {
    case INSTALL_CHANGE_SYMLINK:
        return log_info("Created symlink %s %s %s.", change->path, special_glyph(GLYPH_RIGHT),
                        change->source);
    case INSTALL_CHANGE_UNLINK:
        return log_info("Removed \"%s\".", change->path);
    case INSTALL_CHANGE_MASKED:
        return log_info("Unit %s is masked, ignoring.", change->path);
    case INSTALL_CHANGE_MASKED_BY_GENERATOR:
        return log_info("Unit %s is masked via a generator and cannot be unmasked.", change->path);
    case INSTALL_CHANGE_DANGLING:
        return log_info("Unit %s is an alias to a unit that is not present, ignoring.", change->path);
    case INSTALL_CHANGE_DESTINATION_NOT_PRESENT:
        return log_warning("Unit %s is added as a dependency to a non-existent unit %s.", change->source,
                           change->path);
    case INSTALL_CHANGE_AUXILIARY_UNIT_FAILED:
        return log_warning("Failed to enable auxiliary unit %s, ignoring.", change->path);
    default:
        check_not_reached();
    }
}

// What comes before and after the path of the change.
static constexpr struct {
    int error;
    const char *before, *after;
} error_texts[] = {
    {EEXIST, "file \"", "\" already exists."},
    {ERFKILL, "unit ", " is masked."},
    {EADDRNOTAVAIL, "unit ", " is transient or generated."},
    {ETXTBSY, "file ", " is under the corvane unit hierarchy already."},
    {EBADSLT, "invalid specifier in \"", "\"."},
    {EUCLEAN, "\"", "\" is not a valid unit name."},
    {ELOOP, "refusing to operate on linked unit file ", "."},
    {EXDEV, "invalid unit reference \"", "\"."},
    {ENOENT, "unit ", " does not exist."},
    {EUNATCH, "cannot resolve specifiers in \"", "\"."},
};

static int report_error(const InstallChange *change, const char *verb) {
    const char *path = change->path, *source = change->source;
    const int error = change->type;
    if (error == -EEXIST && source)
        return log_error_errno(error,
                               "Failed to %s unit, file \"%s\" already exists and is a symlink to \"%s\".",
                               verb, path, source);
    if (error == -EXDEV && source)
        return log_error_errno(error, "Failed to %s unit, cannot alias %s as %s.", verb, source, path);
    if (error == -EIDRM)
        return log_error_errno(error, "Failed to %s %s, destination unit %s is a non-template unit.", verb,
                               or_none(source), path);
    for (const auto &text : error_texts)
        if (error == -text.error)
            return log_error_errno(error, "Failed to %s unit, %s%s%s", verb, text.before, path, text.after);
    return log_error_errno(error, "Failed to %s unit, file \"%s\": %m", verb, path);
}

void install_changes_dump(int r, const char *verb, const InstallChange *changes, size_t n_changes,
                          bool quiet) {
    check(changes || n_changes == 0);
    check(verb || r >= 0);
    bool reported = false;
    for (const InstallChange *change = changes; change < changes + n_changes; change++)
        if (change->type < 0) {
            check(verb);
            (void) report_error(change, verb);
            reported = true;
        } else if (!quiet)
            report_step(change);
    if (r < 0 && !reported)
        (void) log_error_errno(r, "Failed to %s: %m.", verb);
}
