#include "core/units/unit-state-files.h"

#include "basic/files/making-and-removing.h"
#include "basic/files/temporary-files.h"
#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/text/text-edit.h"
#include "core/execution/execution-records.h"
#include "core/manager/manager.h"
#include "core/units/unit-execution.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/labels/labelled-files.h"

#include <span>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

// Small values are the targets of links, which can be replaced in one step.
static OwnedString state_path(const Unit *u, const char *name) {
    return strjoin("/run/corvane/units/", name, ":", u->id);
}

static void unit_export_invocation_id(Unit *u) {
    if (u->exported_invocation_id || cv_id128_is_null(u->invocation_id))
        return;
    OwnedString path;
    int r = unit_get_invocation_path(u, Out(path));
    if (r < 0)
        return static_cast<void>(log_unit_debug_errno(u, r, "Failed to get invocation path: %m"));
    r = symlink_atomic_full_label(u->invocation_id_string, path.get(), false);
    if (r < 0)
        (void) log_unit_debug_errno(u, r, "Failed to create invocation ID symlink %s: %m", path.get());
    else
        u->exported_invocation_id = true;
}

// True when the link is there.
static bool export_link(const Unit *u, const char *name, const OwnedString &target, const char *what) {
    const OwnedString path = state_path(u, name);
    if (!path || !target)
        return log_oom(), false;
    const int r = symlink_atomic(target.get(), path.get());
    if (r < 0)
        (void) log_unit_debug_errno(u, r, "Failed to create %s symlink %s: %m", what, path.get());
    return r >= 0;
}

static void unit_export_log_level_max(Unit *u, const ExecContext *c) {
    if (u->exported_log_level_max || c->log_level_max < 0)
        return;
    check(c->log_level_max <= LOG_DEBUG);
    u->exported_log_level_max =
        export_link(u, "log-level-max", format_text("%i", c->log_level_max), "maximum log level");
}

static void unit_export_log_ratelimit_interval(Unit *u, const ExecContext *c) {
    if (!u->exported_log_ratelimit_interval && c->log_ratelimit_interval_usec)
        u->exported_log_ratelimit_interval =
            export_link(u, "log-rate-limit-interval", format_text("%lu", c->log_ratelimit_interval_usec),
                        "log rate limit interval");
}

static void unit_export_log_ratelimit_burst(Unit *u, const ExecContext *c) {
    if (!u->exported_log_ratelimit_burst && c->log_ratelimit_burst)
        u->exported_log_ratelimit_burst = export_link(
            u, "log-rate-limit-burst", format_text("%u", c->log_ratelimit_burst), "log rate limit burst");
}

// Each field behind its length. One block, as a call takes only so many pieces.
static OwnedBlock<char> pack_fields(std::span<const iovec> fields, size_t *ret_size) {
    size_t size = 0;
    for (const iovec &field : fields)
        size += sizeof(uint64_t) + field.iov_len;
    OwnedBlock<char> packed(allocate<char>(size));
    if (char *at = packed.get())
        for (const iovec &field : fields) {
            const uint64_t length = field.iov_len;
            at = static_cast<char *>(mempcpy(at, &length, sizeof length));
            at = static_cast<char *>(mempcpy(at, field.iov_base, field.iov_len));
        }
    *ret_size = size;
    return packed;
}

static void unit_export_log_extra_fields(Unit *u, const ExecContext *c) {
    if (u->exported_log_extra_fields || !c->n_log_extra_fields)
        return;
    size_t size;
    const OwnedBlock<char> packed = pack_fields({c->log_extra_fields, c->n_log_extra_fields}, &size);
    const OwnedString path = state_path(u, "log-extra-fields");
    const OwnedString temporary(path ? strjoin(path.get(), ".XXXXXX") : nullptr);
    if (!packed || !temporary)
        return static_cast<void>(log_oom());

    const OwnedFd fd(mkostemp_safe(temporary.get()));
    if (!fd)
        return static_cast<void>(
            log_unit_debug_errno(u, fd.get(), "Failed to create extra fields file %s: %m", path.get()));
    OnExit remove([&] { (void) unlink(temporary.get()); });
    const int r = loop_write(fd.get(), packed.get(), size);
    if (r < 0)
        return static_cast<void>(log_unit_debug_errno(u, r, "Failed to write extra fields: %m"));
    (void) fchmod(fd.get(), 0644);
    if (rename(temporary.get(), path.get()) < 0)
        return static_cast<void>(log_unit_debug_errno(u, errno, "Failed to rename extra fields file: %m"));
    remove.dismiss();
    u->exported_log_extra_fields = true;
}

void unit_export_state_files(Unit *u) {
    if (!u->id || MANAGER_IS_TEST_RUN(u->manager))
        return;
    unit_export_invocation_id(u);
    const ExecContext *c = unit_get_exec_context(u);
    if (!c || !MANAGER_IS_SYSTEM(u->manager))
        return;
    unit_export_log_level_max(u, c);
    unit_export_log_extra_fields(u, c);
    unit_export_log_ratelimit_interval(u, c);
    unit_export_log_ratelimit_burst(u, c);
}

// Whether the file is still there for all that is known.
static bool remove_file(const Unit *u, const char *name) {
    const OwnedString path = state_path(u, name);
    if (path)
        (void) unlink(path.get());
    return !path;
}

void unit_unlink_state_files(Unit *u) {
    if (!u->id)
        return;
    OwnedString path;
    if (u->exported_invocation_id && unit_get_invocation_path(u, Out(path)) >= 0) {
        (void) unlink(path.get());
        u->exported_invocation_id = false;
    }
    if (!MANAGER_IS_SYSTEM(u->manager))
        return;
    if (u->exported_log_level_max)
        u->exported_log_level_max = remove_file(u, "log-level-max");
    if (u->exported_log_extra_fields)
        u->exported_log_extra_fields = remove_file(u, "log-extra-fields");
    if (u->exported_log_ratelimit_interval)
        u->exported_log_ratelimit_interval = remove_file(u, "log-rate-limit-interval");
    if (u->exported_log_ratelimit_burst)
        u->exported_log_ratelimit_burst = remove_file(u, "log-rate-limit-burst");
}
