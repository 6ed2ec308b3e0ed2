// The manager's methods on unit files and on the links that enable them.
#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "core/bus/bus-access.h"
#include "core/bus/manager-methods.h"
#include "core/bus/manager-signals.h"
#include "core/bus/object-tree.h"
#include "core/manager/foreign-lines.h"
#include "core/units/unit-file-facts.h"
#include "shared/install/unit-presets.h"

#define INVALID_ARGS BUS_ERROR_INVALID_ARGS

static Manager *manager_of(void *manager) { return static_cast<Manager *>(manager); }

// ---- What an operation did, or why it failed ----

// Each text takes the path of the change.
static constexpr struct {
    // A positive error number, compared with the negated type of a failed change.
    int error;
    // The name is appended to the manager's bus name and a dot. The text serves as a format with a
    // single argument, so it must hold exactly one %s.
    const char *name, *text;
} install_errors[] = {
    {EEXIST, "UnitExists", "File %s already exists."},
    {ERFKILL, "UnitMasked", "Unit file %s is masked."},
    {EADDRNOTAVAIL, "UnitGenerated", "Unit %s is transient or generated."},
    {ETXTBSY, "UnitBadPath", "File %s is under the corvane unit hierarchy already."},
    {EBADSLT, "BadUnitSetting", "Invalid specifier in %s."},
    {EIDRM, "BadUnitSetting", "Destination unit %s is a non-template unit."},
    {EUCLEAN, "BadUnitSetting", "\"%s\" is not a valid unit name."},
    {ELOOP, "UnitLinked", "Refusing to operate on alias name or linked unit file: %s"},
    {EXDEV, "BadUnitSetting", "Invalid unit reference %s."},
    {ENOENT, "NoSuchUnit", "Unit file %s does not exist."},
    {EUNATCH, "BadUnitSetting", "Cannot resolve specifiers in %s."},
};

// Turns one failed change into a bus error. The two cases that can name a source are tried first,
// as the table has room for the path only; without a source they fall through to the table. Codes
// that aren't listed there get a general text with the system's own description.
static int describe_failure(cv_bus_error *error, const InstallChange &change) {
    // A failed change carries a negative error number as its type, so -EEXIST becomes EEXIST here.
    const int code = -change.type;
    if (code == EEXIST && change.source)
        return cv_bus_error_setf(error, BUS_MANAGER_NAME ".UnitExists",
                                 "File %s already exists and is a symlink to %s.", change.path,
                                 change.source);
    // The source comes first in this text and the path second, the reverse of the text above.
    if (code == EXDEV && change.source)
        return cv_bus_error_setf(error, BUS_MANAGER_NAME ".BadUnitSetting", "Cannot alias %s as %s.",
                                 change.source, change.path);
    for (const auto &known : install_errors)
        if (known.error == code) {
            // The full error name is built at run time, as known.name isn't a literal that could
            // be joined while compiling.
            const OwnedString name(TRY_NEW(strjoin(BUS_MANAGER_NAME ".", known.name)));
            return cv_bus_error_setf(error, name.get(), known.text, change.path);
        }
    return cv_bus_error_set_errnof(error, code, "File %s: %m", change.path);
}

// The first change that failed says more than the result of the whole.
static int install_error(cv_bus_error *error, int result, const InstallChanges &changes) {
    for (const InstallChange &change : changes)
        if (change.type < 0)
            return describe_failure(error, change);
    // Reached when no change failed by itself. A result of 0 or more becomes -EINVAL, so this
    // branch can't hand a success to a caller that is reporting an error.
    return result < 0 ? result : -EINVAL;
}

static int append_changes(cv_bus_message *reply, const InstallChanges &changes) {
    TRY(cv_bus_message_open_container(reply, 'a', "(sss)"));
    // Failed changes are left out, since their type is an error number and not a kind of change
    // that has a name.
    for (const InstallChange &change : changes)
        if (change.type >= 0)
            TRY(cv_bus_message_append(
                reply, "(sss)", install_change_type_to_string(static_cast<InstallChangeType>(change.type)),
                change.path, change.source));
    return cv_bus_message_close_container(reply);
}

// Whether the units say how they are enabled, where the answer tells.
enum class Installable { Untold, No, Yes };

// Announces changed links, then answers with the list of changes or with an error. The signal is
// sent before the reply is built, so other clients hear of new links even if the reply fails.
static int reply_changes(Manager *m, cv_bus_message *message, Installable installable,
                         const InstallChanges &changes, cv_bus_error *error) {
    bool any_link = false, any_success = false;
    for (const InstallChange &change : changes) {
        any_link |= change.type == INSTALL_CHANGE_SYMLINK || change.type == INSTALL_CHANGE_UNLINK;
        any_success |= change.type >= 0;
    }
    if (any_link)
        bus_manager_send_unit_files_changed(m);
    // An error is sent only if every change failed. With one link made and one change at -EEXIST,
    // the client gets a normal reply that lists just the link. No changes at all is a success with
    // an empty list.
    if (changes.n > 0 && !any_success)
        return install_error(error, 0, changes);

    OwnedMessage reply;
    TRY(cv_bus_message_new_method_return(message, Out(reply)));
    // The boolean stands before the list in the reply, and methods that don't tell it must leave
    // it out entirely, as it is part of the reply's signature.
    if (installable != Installable::Untold)
        TRY(cv_bus_message_append(reply.get(), "b", installable == Installable::Yes));
    TRY(append_changes(reply.get(), changes));
    return cv_bus_message_send(reply.get());
}

// ---- Operations ----

// For callers that may do it. The operation gets the list for its changes.
static int run_install(Manager *m, cv_bus_message *message, bool tells_info, cv_bus_error *error,
                       auto operation) {
    InstallChanges changes;
    const int r = operation(&changes.items, &changes.n);
    // This comes before the look at the result, because an operation that fails midway may already
    // have changed some files. Without it the manager would go on with what it knew of the unit
    // files before.
    if (changes.n > 0) {
        m->unit_file_state_outdated = true;
        manager_forget_unit_files(m);
    }
    if (r < 0)
        return install_error(error, r, changes);
    // A positive result of the operation counts as a yes and 0 as a no. Where the method doesn't
    // tell, the difference is dropped.
    return reply_changes(m, message,
                         !tells_info ? Installable::Untold
                         : r > 0     ? Installable::Yes
                                     : Installable::No,
                         changes, error);
}

// Reads the runtime boolean and, where the method has one, the force boolean after it. With
// runtime true and no force argument the result is UNIT_FILE_RUNTIME alone. Nothing is written to
// ret if a read fails.
static int read_booleans(cv_bus_message *message, bool has_force, UnitFileFlags *ret) {
    // These are ints because the bus library stores a "b" as an int; a bool would be too small for
    // it.
    int runtime, force = false;
    TRY(cv_bus_message_read(message, "b", &runtime));
    if (has_force)
        TRY(cv_bus_message_read(message, "b", &force));
    *ret = flag_if(runtime, UNIT_FILE_RUNTIME) | flag_if(force, UNIT_FILE_FORCE);
    return 0;
}

static int read_flags(cv_bus_message *message, bool has_force, UnitFileFlags *ret) {
    uint64_t flags;
    TRY(cv_bus_message_read(message, "t", &flags));
    // Force counts as known only for methods that accept it, so elsewhere the same bit is refused
    // and not silently ignored.
    const UnitFileFlags known = UNIT_FILE_RUNTIME | UNIT_FILE_PORTABLE | flag_if(has_force, UNIT_FILE_FORCE);
    // Tested on all 64 bits, before the cast to the flag type. A stray bit such as 1 << 40 is
    // therefore refused here, where a narrowing cast could lose it.
    if (flags & ~uint64_t(known))
        return -EINVAL;
    *ret = static_cast<UnitFileFlags>(flags);
    return 0;
}

// Common path of the operations that take a list of names and some flags. The form says how the
// flags are encoded, whether force is among them and whether the reply tells of install
// information. It has to match the method's signature, or the reads fail.
int manager_install(Manager *m, cv_bus_message *message, UnitFileOperation operation, InstallForm form,
                    cv_bus_error *error) {
    OwnedStrings names;
    UnitFileFlags flags;
    TRY(cv_bus_message_read_strv(message, Out(names)));
    TRY((form & INSTALL_FLAGS ? read_flags : read_booleans)(message, form & INSTALL_FORCE, &flags));
    // Comes after the arguments and before the operation: a malformed message is refused without
    // asking for permission, and no file is touched without it.
    REQUIRE_ACCESS(bus_verify_manage_unit_files_async(m, message, error));
    return run_install(
        m, message, form & INSTALL_TELL_INFO, error, [&](InstallChange **changes, size_t *n_changes) {
            return operation(m->runtime_scope, flags, nullptr, names.get(), changes, n_changes);
        });
}

// An empty text selects the full mode. An unknown one gives -EINVAL and leaves a negative value in
// ret, which callers must not use.
static int read_preset_mode(cv_bus_message *message, UnitFilePresetMode *ret) {
    const char *name;
    TRY(cv_bus_message_read(message, "s", &name));
    *ret = is_empty(name) ? UNIT_FILE_PRESET_FULL : unit_file_preset_mode_from_string(name);
    return *ret < 0 ? -EINVAL : 0;
}

// Serves both preset methods. The mode sits between the names and the booleans in the message, so
// it has to be read at just that point; without it the full mode set here applies.
static int preset_files(void *manager, cv_bus_message *message, bool has_mode, cv_bus_error *error) {
    Manager *m = manager_of(manager);
    OwnedStrings names;
    UnitFilePresetMode mode = UNIT_FILE_PRESET_FULL;
    UnitFileFlags flags;
    TRY(cv_bus_message_read_strv(message, Out(names)));
    if (has_mode)
        TRY(read_preset_mode(message, &mode));
    TRY(read_booleans(message, true, &flags));
    REQUIRE_ACCESS(bus_verify_manage_unit_files_async(m, message, error));
    // The reply tells whether the units have install information, unlike the one for presetting
    // all units.
    return run_install(m, message, true, error, [&](InstallChange **changes, size_t *n_changes) {
        return unit_file_preset(m->runtime_scope, flags, nullptr, names.get(), mode, changes, n_changes);
    });
}
MANAGER_METHOD(manager_method_preset_unit_files) { return preset_files(manager, message, false, error); }
MANAGER_METHOD(manager_method_preset_unit_files_with_mode) {
    return preset_files(manager, message, true, error);
}

MANAGER_METHOD(manager_method_preset_all_unit_files) {
    Manager *m = manager_of(manager);
    TRY(mac_selinux_access_check(message, "enable", error));
    UnitFilePresetMode mode;
    UnitFileFlags flags;
    TRY(read_preset_mode(message, &mode));
    TRY(read_booleans(message, true, &flags));
    REQUIRE_ACCESS(bus_verify_manage_unit_files_async(m, message, error));
    // There is no list of names to report on, so the reply holds only the changes.
    return run_install(m, message, false, error, [&](InstallChange **changes, size_t *n_changes) {
        return unit_file_preset_all(m->runtime_scope, flags, nullptr, mode, changes, n_changes);
    });
}

MANAGER_METHOD(manager_method_revert_unit_files) {
    Manager *m = manager_of(manager);
    OwnedStrings names;
    TRY(cv_bus_message_read_strv(message, Out(names)));
    REQUIRE_ACCESS(bus_verify_manage_unit_files_async(m, message, error));
    return run_install(m, message, false, error, [&](InstallChange **changes, size_t *n_changes) {
        // Reverting takes no flags, and the message is read for names alone.
        return unit_file_revert(m->runtime_scope, nullptr, names.get(), changes, n_changes);
    });
}

MANAGER_METHOD(manager_method_add_dependency_unit_files) {
    Manager *m = manager_of(manager);
    // Here permission is asked for before the arguments are read, so a caller without it gets that
    // error even for a malformed message.
    REQUIRE_ACCESS(bus_verify_manage_unit_files_async(m, message, error));
    OwnedStrings names;
    const char *target, *type;
    UnitFileFlags flags;
    TRY(cv_bus_message_read_strv(message, Out(names)));
    TRY(cv_bus_message_read(message, "ss", &target, &type));
    TRY(read_booleans(message, true, &flags));
    const UnitDependency dependency = unit_dependency_from_string(type);
    // Only these two kinds can be added through unit files. Any other text, a valid dependency
    // type included, ends in -EINVAL before a file is touched.
    if (!IN_SET(dependency, UNIT_WANTS, UNIT_REQUIRES))
        return -EINVAL;
    return run_install(m, message, false, error, [&](InstallChange **changes, size_t *n_changes) {
        return unit_file_add_dependency(m->runtime_scope, flags, nullptr, names.get(), target, dependency,
                                        changes, n_changes);
    });
}

// ---- The default target ----

MANAGER_METHOD(manager_method_set_default_target) {
    Manager *m = manager_of(manager);
    TRY(mac_selinux_access_check(message, "enable", error));
    const char *name;
    int force;
    TRY(cv_bus_message_read(message, "sb", &name, &force));
    REQUIRE_ACCESS(bus_verify_manage_unit_files_async(m, message, error));
    InstallChanges changes; // no loaded unit is out of date with them
    // Called directly and not through run_install, which would mark the known unit file states as
    // outdated. The signal about changed links is still sent, as that happens in reply_changes.
    const int r = unit_file_set_default(m->runtime_scope, flag_if(force, UNIT_FILE_FORCE), nullptr, name,
                                        &changes.items, &changes.n);
    return r < 0 ? install_error(error, r, changes)
                 : reply_changes(m, message, Installable::Untold, changes, error);
}

MANAGER_METHOD(manager_method_get_default_target) {
    TRY(mac_selinux_access_check(message, "status", error));
    OwnedString name;
    const int r = unit_file_get_default(manager_of(manager)->runtime_scope, nullptr, Out(name));
    // A masked default target gets a named error, so that clients can tell it from a default that
    // can't be read.
    if (r == -ERFKILL)
        return cv_bus_error_set(error, BUS_MANAGER_NAME ".UnitMasked", "Unit file is masked.");
    TRY(r);
    return cv_bus_reply_method_return(message, "s", name.get());
}

// ---- What there is ----

static int list_files(void *manager, cv_bus_message *message, char **states, char **patterns,
                      cv_bus_error *error) {
    TRY(mac_selinux_access_check(message, "status", error));
    // The map owns the entries for the length of the call; paths and states are copied into the
    // reply from there before it goes.
    const OwnedHashmap files(TRY_NEW(hashmap_new(&unit_file_list_hash_ops_free)));
    TRY(unit_file_get_list(manager_of(manager)->runtime_scope, nullptr, files.get(), states, patterns));
    OwnedMessage reply;
    TRY(cv_bus_message_new_method_return(message, Out(reply)));
    TRY(cv_bus_message_open_container(reply.get(), 'a', "(ss)"));
    for (const UnitFileList *file : values<UnitFileList>(files))
        TRY(cv_bus_message_append(reply.get(), "(ss)", file->path, unit_file_state_to_string(file->state)));
    TRY(cv_bus_message_close_container(reply.get()));
    return cv_bus_message_send(reply.get());
}
MANAGER_METHOD(manager_method_list_unit_files) {
    return list_files(manager, message, nullptr, nullptr, error);
}
MANAGER_METHOD(manager_method_list_unit_files_by_patterns) {
    OwnedStrings states, patterns;
    // Both lists are read and checked for size before the unit files are searched, so an oversized
    // request costs no disk access.
    TRY(manager_read_filter(message, Out(states), error));
    TRY(manager_read_filter(message, Out(patterns), error));
    return list_files(manager, message, states.get(), patterns.get(), error);
}

MANAGER_METHOD(manager_method_get_unit_file_state) {
    TRY(mac_selinux_access_check(message, "status", error));
    const char *name;
    UnitFileState state;
    TRY(cv_bus_message_read(message, "s", &name));
    // A failure returns here, before state is used, as it has no value until the call succeeds.
    TRY(unit_file_get_state(manager_of(manager)->runtime_scope, nullptr, name, &state));
    return cv_bus_reply_method_return(message, "s", unit_file_state_to_string(state));
}

// The links that disabling the unit would remove.
MANAGER_METHOD(manager_method_get_unit_file_links) {
    char *name;
    int runtime;
    TRY(cv_bus_message_read(message, "sb", &name, &runtime));
    // The operation expects a list that ends in null, so the single name is wrapped in one.
    char *names[] = {name, nullptr};
    InstallChanges changes;
    // A dry run goes through the same steps as disabling but removes nothing, and its list of
    // changes is the answer. As no file changes, the manager's knowledge stays valid and no signal
    // is sent.
    const int r = unit_file_disable(manager_of(manager)->runtime_scope,
                                    UNIT_FILE_DRY_RUN | flag_if(runtime, UNIT_FILE_RUNTIME), nullptr, names,
                                    &changes.items, &changes.n);
    if (r < 0) {
        const OwnedString shown(cescape(name)); // a line end in it would begin another line of the log
        return log_full_errno(level_of_foreign_line(LOG_ERR), r, "Failed to get file links for %s: %m",
                              or_none(shown.get()));
    }
    OwnedMessage reply;
    TRY(cv_bus_message_new_method_return(message, Out(reply)));
    TRY(cv_bus_message_open_container(reply.get(), 'a', "s"));
    // Only removals are links in the sense of this method; other entries, failed ones among them,
    // are left out without an error. No match gives an empty array.
    for (const InstallChange &change : changes)
        if (change.type == INSTALL_CHANGE_UNLINK)
            TRY(cv_bus_message_append(reply.get(), "s", change.path));
    TRY(cv_bus_message_close_container(reply.get()));
    return cv_bus_message_send(reply.get());
}
