/*
 * Gives the rest of the program its answers on virtual machines, user namespaces and chroots, and
 * the names of the kinds. The detect functions put a cache for each thread in front of the probes
 * and pass them the real CPUID call. detect_virtualization() asks for a container first and for a
 * machine only if there is none. The two running_in functions read /proc anew at each call and
 * return 1, 0 or a negative errno.
 */
#include "basic/system/virtualization.h"

#include "basic/files/file-identity.h"
#include "basic/files/file-kinds.h"
#include "basic/files/file-reading.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/process/cpu-features.h"
#include "basic/process/process-identity.h"
#include "basic/system/virtualization-probes.h"
#include "basic/text/environment-block.h"
#include "basic/text/name-table.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"

#include <initializer_list>
#include <unistd.h>

static constexpr NameTable<Virtualization, _VIRTUALIZATION_MAX> kinds{{
    {VIRTUALIZATION_NONE, "none"},
    {VIRTUALIZATION_KVM, "kvm"},
    {VIRTUALIZATION_AMAZON, "amazon"},
    {VIRTUALIZATION_QEMU, "qemu"},
    {VIRTUALIZATION_BOCHS, "bochs"},
    {VIRTUALIZATION_XEN, "xen"},
    {VIRTUALIZATION_UML, "uml"},
    {VIRTUALIZATION_VMWARE, "vmware"},
    {VIRTUALIZATION_ORACLE, "oracle"},
    {VIRTUALIZATION_MICROSOFT, "microsoft"},
    {VIRTUALIZATION_ZVM, "zvm"},
    {VIRTUALIZATION_PARALLELS, "parallels"},
    {VIRTUALIZATION_BHYVE, "bhyve"},
    {VIRTUALIZATION_QNX, "qnx"},
    {VIRTUALIZATION_ACRN, "acrn"},
    {VIRTUALIZATION_POWERVM, "powervm"},
    {VIRTUALIZATION_APPLE, "apple"},
    {VIRTUALIZATION_SRE, "sre"},
    {VIRTUALIZATION_VM_OTHER, "vm-other"},
    {VIRTUALIZATION_PELLUX, "corvane-pellux"},
    {VIRTUALIZATION_LXC_LIBVIRT, "lxc-libvirt"},
    {VIRTUALIZATION_LXC, "lxc"},
    {VIRTUALIZATION_OPENVZ, "openvz"},
    {VIRTUALIZATION_DOCKER, "docker"},
    {VIRTUALIZATION_PODMAN, "podman"},
    {VIRTUALIZATION_RKT, "rkt"},
    {VIRTUALIZATION_WSL, "wsl"},
    {VIRTUALIZATION_PROOT, "proot"},
    {VIRTUALIZATION_POUCH, "pouch"},
    {VIRTUALIZATION_CONTAINER_OTHER, "container-other"},
}};
DEFINE_NAMES(virtualization, Virtualization, kinds);

static constexpr NameTable<ConfidentialVirtualization, _CONFIDENTIAL_VIRTUALIZATION_MAX> confidential_kinds{{
    {CONFIDENTIAL_VIRTUALIZATION_NONE, "none"},
    {CONFIDENTIAL_VIRTUALIZATION_SEV, "sev"},
    {CONFIDENTIAL_VIRTUALIZATION_SEV_ES, "sev-es"},
    {CONFIDENTIAL_VIRTUALIZATION_SEV_SNP, "sev-snp"},
    {CONFIDENTIAL_VIRTUALIZATION_QVR, "qvr"},
}};
DEFINE_NAMES(confidential_virtualization, ConfidentialVirtualization, confidential_kinds);

// The cache belongs to the thread, so no lock is needed, but each thread probes once for itself. A
// negative value means "not known yet", which is why a failed probe is repeated at the next call.
Virtualization detect_vm(void) {
    static thread_local Virtualization cached = _VIRTUALIZATION_INVALID;
    if (cached >= 0)
        return cached;
    const Virtualization found = probe_vm(cpuid);
    if (found >= 0) {
        cached = found;
        log_debug("Found VM virtualization %s", virtualization_to_string(found));
    }
    return found;
}

// The probe has no negative results, so its first answer stays for the life of the thread.
ConfidentialVirtualization detect_confidential_virtualization(void) {
    static thread_local ConfidentialVirtualization cached = _CONFIDENTIAL_VIRTUALIZATION_INVALID;
    if (cached < 0)
        cached = probe_confidential_virtualization(cpuid);
    return cached;
}

// An error from detect_container() differs from "none" as well and is returned without a look at
// the machine.
Virtualization detect_virtualization(void) {
    const Virtualization container = detect_container();
    return container != VIRTUALIZATION_NONE ? container : detect_vm();
}

// 1 when the map shows a user namespace.
static int ids_are_mapped(const char *path) {
    // A kernel without user namespaces has no such file, hence 0 for ENOENT.
    const OwnedStream map(fopen(path, "re"));
    if (!map)
        return errno == ENOENT ? 0 : log_debug_errno(errno, "Failed to open %s: %m", path);
    unsigned inside, outside, count;
    // fscanf() returns EOF for an empty file and for a failed read alike. Clearing errno keeps an
    // older error out of the message below.
    errno = 0;
    // The first line is enough, since a full mapping fits into one line.
    const int n = fscanf(map.get(), "%u %u %u\n", &inside, &outside, &count);
    if (n == EOF) {
        if (ferror(map.get()))
            return log_debug_errno(errno > 0 ? errno : EIO, "Failed to read %s: %m", path);
        log_debug("%s is empty, we're in an uninitialized user namespace", path);
        return 1;
    }
    if (n != 3)
        return log_debug_errno(EBADMSG, "Failed to parse %s: %m", path);
    // The first namespace shows "0 0 4294967295". A line like "0 100000 65536" maps only a part
    // and means a namespace of its own.
    if (inside == 0 && outside == 0 && count == UINT32_MAX) {
        log_debug("%s has a full 1:1 mapping", path);
        return 0;
    }
    log_debug("Mapping found in %s, we're in a user namespace", path);
    return 1;
}

// Both maps must look full before the last check is made. An error in one of them is returned like
// a hit, as both are nonzero.
int running_in_userns(void) {
    for (const char *path : {"/proc/self/uid_map", "/proc/self/gid_map"})
        if (const int mapped = ids_are_mapped(path))
            return mapped;
    // Full maps can be given to a namespace, too, but only the first one always allows changes of groups.
    OwnedString text;
    // Kernels without this file get 0, as nothing else points to a namespace.
    const int r = read_full_virtual_file("/proc/self/setgroups", Out(text), nullptr);
    if (r < 0) {
        log_debug_errno(r, "/proc/self/setgroups: %m");
        return r == -ENOENT ? 0 : r;
    }
    truncate_nl(text.get());
    const bool denied = streq(strstrip(text.get()), "deny");
    log_debug("/proc/self/setgroups contains \"%s\", %s user namespace", text.get(),
              denied ? "in" : "not in");
    return denied;
}

// Compares the root directory of process 1 with our own: the same inode means no chroot. The
// variable counts only when it is true.
int running_in_chroot(void) {
    if (getenv_bool("CORVANE_IGNORE_CHROOT") > 0)
        return 0;
    const int same = inode_same_at(AT_FDCWD, "/proc/1/root", AT_FDCWD, "/", 0);
    if (same != -ENOENT)
        return same < 0 ? same : !same;
    const int mounted = proc_mounted();
    // With /proc mounted, the missing link has another cause, and the question can't be answered.
    if (mounted != 0)
        return mounted < 0 ? mounted : -ENOSYS;
    // Process 1 may run before anything has mounted /proc, so its absence says nothing there.
    if (getpid_cached() == 1)
        return 0; // early at boot
    log_debug("/proc is not mounted, assuming we're in a chroot.");
    return 1;
}
