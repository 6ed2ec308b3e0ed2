// What gives a container away: kernels of its own kind, a tracer, what its manager says, and marks it leaves.
#include "basic/system/virtualization.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/layout.h"
#include "basic/files/file-reading.h"
#include "basic/files/line-reading.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/process-facts.h"
#include "basic/process/process-identity.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <stdlib.h>
#include <unistd.h>

static int exists(const char *path) { return access(path, F_OK) >= 0 ? 1 : errno == ENOENT ? 0 : -errno; }

static bool in_openvz() {
    // On the host both are there.
    int r = exists("/proc/vz");
    if (r < 0)
        log_debug_errno(r, "Failed to check if /proc/vz exists, ignoring: %m");
    if (r <= 0)
        return false;
    r = exists("/proc/bc");
    if (r < 0)
        log_debug_errno(r, "Failed to check if /proc/bc exists, ignoring: %m");
    return r == 0;
}

static bool in_wsl() {
    OwnedString release;
    const int r = read_one_line_file("/proc/sys/kernel/osrelease", Out(release));
    if (r < 0) {
        log_debug_errno(r, "Failed to read /proc/sys/kernel/osrelease, ignoring: %m");
        return false;
    }
    return strstr(release.get(), "Microsoft") || strstr(release.get(), "WSL");
}

// That one has no kernel features of its own: it traces what runs inside.
static bool in_proot() {
    OwnedString text, name;
    int r = get_proc_field("/proc/self/status", "TracerPid", WHITESPACE, Out(text));
    if (r < 0) {
        log_debug_errno(r, "Failed to read our own trace PID, ignoring: %m");
        return false;
    }
    if (streq(text.get(), "0"))
        return false;
    pid_t tracer;
    r = parse_pid(text.get(), &tracer);
    if (r < 0) {
        log_debug_errno(r, "Failed to parse our own tracer PID, ignoring: %m");
        return false;
    }
    const ProcPath path(tracer, "comm");
    r = read_one_line_file(path, Out(name));
    if (r < 0) {
        log_debug_errno(r, "Failed to read %s, ignoring: %m", static_cast<const char *>(path));
        return false;
    }
    return startswith(name.get(), "proot");
}

static Virtualization kind_by_files() {
    static constexpr struct {
        const char *path;
        Virtualization kind;
    } marks[] = {{"/run/.containerenv", VIRTUALIZATION_PODMAN}, {"/.dockerenv", VIRTUALIZATION_DOCKER}};
    for (const auto &mark : marks) {
        const int r = exists(mark.path);
        if (r > 0)
            return mark.kind;
        if (r < 0)
            log_debug_errno(r, "Checking if %s exists failed, ignoring: %m", mark.path);
    }
    return VIRTUALIZATION_NONE;
}

// A container whose manager says nothing has at least a control-group namespace, as a rule. Only the real
// root group lacks some files, or has some that no other group has.
static int in_cgroup_namespace() {
    if (!cg_ns_supported())
        return false;
    if (TRY(cg_all_unified()) > 0) {
        if (TRY(exists("/sys/fs/cgroup/cgroup.events")) == 0)
            return false;
        if (TRY(exists("/sys/fs/cgroup/cgroup.type")) > 0)
            return true;
        return TRY(exists("/sys/kernel/cgroup/features")) == 0;
    }
    return TRY(exists("/sys/fs/cgroup/corvane")) > 0 &&
           TRY(exists("/sys/fs/cgroup/corvane/release_agent")) == 0;
}

static Virtualization kind_by_traces() {
    const Virtualization kind = kind_by_files();
    if (kind != VIRTUALIZATION_NONE)
        return kind;
    const int r = in_cgroup_namespace();
    if (r < 0)
        log_debug_errno(r, "Failed to detect cgroup namespace: %m");
    return r > 0 ? VIRTUALIZATION_CONTAINER_OTHER : VIRTUALIZATION_NONE;
}

static Virtualization kind_by_name(const char *name) {
    Virtualization kind = VIRTUALIZATION_NONE;
    if (streq(name, "oci")) // what several managers say that follow a common standard
        kind = kind_by_files();
    else if (const Virtualization known = virtualization_from_string(name);
             virtualization_is_container(known) && known != VIRTUALIZATION_OPENVZ)
        kind = known;
    return kind == VIRTUALIZATION_NONE ? VIRTUALIZATION_CONTAINER_OTHER : kind;
}

// 1 with the first line, 0 when the file is missing or empty.
static int read_declaration(const char *path, char **ret) {
    const int r = read_one_line_file(path, ret);
    return r == -ENOENT ? 0 : r < 0 ? log_debug_errno(r, "Failed to read %s: %m", path) : r > 0;
}

static Virtualization probe_container() {
    if (in_openvz())
        return VIRTUALIZATION_OPENVZ;
    if (in_wsl())
        return VIRTUALIZATION_WSL;
    if (in_proot())
        return VIRTUALIZATION_PROOT;

    OwnedString name;
    int r = read_declaration("/run/host/container-manager", Out(name));
    if (r == 0 && getpid_cached() == 1) {
        const char *declared = getenv("container");
        return !declared ? kind_by_traces() : *declared ? kind_by_name(declared) : VIRTUALIZATION_NONE;
    }
    if (r == 0)
        r = read_declaration("/run/corvane/container", Out(name)); // process 1 keeps its variable there
    if (r < 0)
        return static_cast<Virtualization>(r);
    if (r == 0) {
        r = getenv_for_pid(1, "container", Out(name));
        if (r < 0)
            log_debug_errno(r, "Failed to read $container of PID 1, ignoring: %m");
    }
    return r > 0 ? kind_by_name(name.get()) : kind_by_traces();
}

Virtualization detect_container(void) {
    static thread_local Virtualization cached = _VIRTUALIZATION_INVALID;
    if (cached >= 0)
        return cached;
    const Virtualization found = probe_container();
    if (found >= 0) {
        cached = found;
        log_debug("Found container virtualization %s.", virtualization_to_string(found));
    }
    return found;
}
