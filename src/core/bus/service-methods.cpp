/*
 * Carries out the bus calls that act on a live service: mounting a directory or a disk image into
 * its mount namespace, and listing the descriptors it has stored. Both mount calls are thin
 * wrappers around one function, which reads the request, asks for authorization, checks the state
 * of the unit and then mounts through the main process. That order matters, because the last step
 * relies on an execution context and a main process that the state check has confirmed. The
 * listing builds its whole reply first and leaves out descriptors that can't be examined.
 */
#include "core/bus/service-object.h"

#include "basic/files/file-identity.h"
#include "basic/files/proc-descriptor.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "core/bus/bus-access.h"
#include "core/bus/property-helpers.h"
#include "core/bus/unit-object.h"
#include "core/execution/execution-queries.h"
#include "core/unit-types/service.h"
#include "core/units/unit-processes.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"
#include "shared/images/image-policy.h"
#include "shared/images/namespace-mounts.h"

#include <fcntl.h>
#include <linux/capability.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

// ---- Mounts that a running service gets ----

struct MountRequest {
    // The two strings point into the message, so a request must not outlive it. The flags are int
    // because the bus writes a boolean as an int, which would overrun a bool. Options are filled
    // for images and stay empty for bind mounts.
    const char *source, *destination;
    int read_only, make_mount_point;
    OwnedMountOptions options;
};

static int refuse(cv_bus_error *error, const char *reason) {
    return cv_bus_error_set(error, BUS_ERROR_INVALID_ARGS, reason);
}

// The destination is later compared by prefix with the inaccessible paths. With ".." inside,
// /srv/../etc would be judged by its spelling and not by the place it leads to.
static bool is_plain_path(const char *path) { return path_is_absolute(path) && path_is_normalized(path); }

static int read_request(cv_bus_message *message, bool is_image, MountRequest *ret, cv_bus_error *error) {
    // Values must be read in the order of the method's signature; for an image the options follow
    // these four and are read last.
    TRY(cv_bus_message_read(message, "ssbb", &ret->source, &ret->destination, &ret->read_only,
                            &ret->make_mount_point));
    if (!is_plain_path(ret->source))
        return refuse(error, "Source path must be absolute and normalized.");
    // A bind mount may leave the destination out: "/srv/data" with "" appears at /srv/data in the
    // service too. An image has no such default, so its empty destination fails the next test.
    if (!is_image && is_empty(ret->destination))
        ret->destination = ret->source;
    if (!is_plain_path(ret->destination))
        return refuse(error, "Destination path must be absolute and normalized.");
    return is_image ? bus_read_mount_options(message, error, InOut(ret->options), nullptr, "") : 0;
}

static int check_service(Unit *u, const char *destination, cv_bus_error *error) {
    if (u->type != UNIT_SERVICE)
        return refuse(error, "Unit is not of type .service");
    const ExecContext *c = unit_get_exec_context(u);
    if (!c)
        return refuse(error, "Cannot access unit execution context");
    // Entries can carry leading marks, which are skipped before the comparison. An entry with one
    // mark before /srv/keys is compared as /srv/keys, so the destination /srv/keys/a is refused.
    for (const char *path : each_string(c->inaccessible_paths))
        if (path_startswith(destination, path + count_path_marks(path)))
            return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "%s is not accessible to this unit",
                                     destination);
    // A service without a mount namespace of its own has no private place where the mount could
    // go.
    if (!exec_needs_mount_namespace(c, nullptr, unit_get_exec_runtime(u)))
        return refuse(error, "Unit not running in private mount namespace, cannot activate bind mount");
    // The namespace is reached through the main process, so an active unit without one is refused
    // as well. A reloading service still counts as running.
    const UnitActiveState state = unit_active_state(u);
    if (!pidref_is_set(unit_main_pid(u)) || !IN_SET(state, UNIT_ACTIVE, UNIT_RELOADING))
        return refuse(error, "Unit is not running");
    return 0;
}

static int bus_service_method_mount(cv_bus_message *message, Unit *u, cv_bus_error *error, bool is_image) {
    if (!MANAGER_IS_SYSTEM(u->manager))
        return cv_bus_error_set(error, "org.freedesktop.DBus.Error.NotSupported",
                                "Adding bind mounts at runtime is only supported for system managers.");
    TRY(mac_selinux_unit_access_check(u, message, "start", error));
    MountRequest request = {};
    // Parsed before the authorization, so a malformed request fails without asking anybody to
    // authenticate.
    TRY(read_request(message, is_image, &request, error));
    REQUIRE_ACCESS(bus_verify_manage_units_async_full(
        u, is_image ? "mount-image" : "bind-mount", CAP_SYS_ADMIN,
        "Authentication is required to mount on '$(unit)'.", true, message, error));
    // Comes after the authorization, so the unit is judged as it is just before the mount. The
    // code below uses the main process and the execution context without testing them again.
    TRY(check_service(u, request.destination, error));

    static constexpr char incoming[] = "/run/corvane/incoming/";
    // The propagate directory carries the unit's id and so differs between services, while the
    // incoming path is the same for them.
    const OwnedString propagated = TRY_NEW(strjoin("/run/corvane/propagate/", u->id));
    const PidRef *process = unit_main_pid(u);
    // The service's own image policy wins; without one, the default for services applies.
    const ImagePolicy *policy = unit_get_exec_context(u)->mount_image_policy;
    const int r =
        is_image ? mount_image_in_namespace(process, propagated.get(), incoming, request.source,
                                            request.destination, request.read_only, request.make_mount_point,
                                            request.options.get(), policy ? policy : &image_policy_service)
                 : bind_mount_in_namespace(process, propagated.get(), incoming, request.source,
                                           request.destination, request.read_only, request.make_mount_point);
    if (r < 0)
        return cv_bus_error_set_errnof(error, r, "Failed to mount %s on %s in unit's namespace: %m",
                                       request.source, request.destination);
    return cv_bus_reply_method_return(message, nullptr);
}

int bus_service_method_bind_mount(cv_bus_message *message, void *unit, cv_bus_error *error) {
    return bus_service_method_mount(message, static_cast<Unit *>(unit), error, false);
}
int bus_service_method_mount_image(cv_bus_message *message, void *unit, cv_bus_error *error) {
    return bus_service_method_mount(message, static_cast<Unit *>(unit), error, true);
}

// ---- The descriptors that a service gave into keeping ----

static int append_stored(cv_bus_message *reply, const ServiceFDStore *entry) {
    struct stat status;
    const int r = fd_stat_cached(entry->fd, &status); // whose file system may be the service's own
    if (r < 0) {
        log_debug_errno(r, "Failed to stat() file descriptor entry '%s', skipping.", or_none(entry->fdname));
        return 0;
    }
    const int flags = fcntl(entry->fd, F_GETFL);
    if (flags < 0) {
        log_debug_errno(errno, "Failed to issue F_GETFL on file descriptor entry '%s', skipping.",
                        or_none(entry->fdname));
        return 0;
    }
    // A failed lookup is ignored, so a descriptor without a path is still listed.
    OwnedString path;
    (void) fd_get_path(entry->fd, Out(path));
    constexpr int LARGE_FILE = 0x8000; // the C library hides it where all files may be large
    // The argument widths must match the signature exactly, hence the casts: the inode goes out as
    // 64 bits, the flags as 32. Flags 0x8002 are sent as 0x0002.
    return cv_bus_message_append(reply, "(suuutuusu)", entry->fdname, status.st_mode, major(status.st_dev),
                                 minor(status.st_dev), static_cast<uint64_t>(status.st_ino),
                                 major(status.st_rdev), minor(status.st_rdev), path.get(),
                                 static_cast<uint32_t>(flags & ~LARGE_FILE));
}

int bus_service_method_dump_file_descriptor_store(cv_bus_message *message, void *unit, cv_bus_error *error) {
    // The mount methods take the same pointer as a Unit. Both casts hold only while meta is the
    // first member of Service.
    Service *s = static_cast<Service *>(unit);
    TRY(mac_selinux_unit_access_check(&s->meta, message, "status", error));
    // Both counts must be zero. A store whose limit is 0 but which still holds two descriptors is
    // listed, and an enabled but empty store gives an empty array.
    if (s->n_fd_store_max == 0 && s->n_fd_store == 0)
        return cv_bus_error_setf(error, "org.freedesktop.corvane1.FileDescriptorStoreDisabled",
                                 "File descriptor store not enabled for %s.", s->meta.id);
    OwnedMessage reply;
    TRY(cv_bus_message_new_method_return(message, Out(reply)));
    TRY(cv_bus_message_open_container(reply.get(), 'a', "(suuutuusu)"));
    for (const ServiceFDStore *entry : each_in_list<&ServiceFDStore::fd_store>(s->fd_store))
        TRY(append_stored(reply.get(), entry));
    TRY(cv_bus_message_close_container(reply.get()));
    return cv_bus_message_send(reply.get());
}
