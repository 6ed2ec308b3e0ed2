#pragma once
// Whether the system runs in a container, in a virtual machine or on bare metal, and in which kind.
// Answers are remembered, errors aren't.
#include "fundamental/api.h"

#include <errno.h>

enum Virtualization : int {
    VIRTUALIZATION_NONE,
    VIRTUALIZATION_KVM,
    VIRTUALIZATION_AMAZON,
    VIRTUALIZATION_QEMU,
    VIRTUALIZATION_BOCHS,
    VIRTUALIZATION_XEN,
    VIRTUALIZATION_UML,
    VIRTUALIZATION_VMWARE,
    VIRTUALIZATION_ORACLE,
    VIRTUALIZATION_MICROSOFT,
    VIRTUALIZATION_ZVM,
    VIRTUALIZATION_PARALLELS,
    VIRTUALIZATION_BHYVE,
    VIRTUALIZATION_QNX,
    VIRTUALIZATION_ACRN,
    VIRTUALIZATION_POWERVM,
    VIRTUALIZATION_APPLE,
    VIRTUALIZATION_SRE,
    VIRTUALIZATION_VM_OTHER,

    VIRTUALIZATION_PELLUX, // the first container
    VIRTUALIZATION_LXC_LIBVIRT,
    VIRTUALIZATION_LXC,
    VIRTUALIZATION_OPENVZ,
    VIRTUALIZATION_DOCKER,
    VIRTUALIZATION_PODMAN,
    VIRTUALIZATION_RKT,
    VIRTUALIZATION_WSL,
    VIRTUALIZATION_PROOT,
    VIRTUALIZATION_POUCH,
    VIRTUALIZATION_CONTAINER_OTHER,
    _VIRTUALIZATION_MAX,
    _VIRTUALIZATION_INVALID = -EINVAL,
};

// Virtual machines whose memory the host can't read.
enum ConfidentialVirtualization : int {
    CONFIDENTIAL_VIRTUALIZATION_NONE,
    CONFIDENTIAL_VIRTUALIZATION_SEV,
    CONFIDENTIAL_VIRTUALIZATION_SEV_ES,
    CONFIDENTIAL_VIRTUALIZATION_SEV_SNP,
    CONFIDENTIAL_VIRTUALIZATION_QVR,
    _CONFIDENTIAL_VIRTUALIZATION_MAX,
    _CONFIDENTIAL_VIRTUALIZATION_INVALID = -EINVAL,
};

CV_API_BEGIN
const char *virtualization_to_string(Virtualization kind);
Virtualization virtualization_from_string(const char *name);
const char *confidential_virtualization_to_string(ConfidentialVirtualization kind);
ConfidentialVirtualization confidential_virtualization_from_string(const char *name);

// A negative value is an error.
Virtualization detect_container(void);
Virtualization detect_vm(void);
Virtualization detect_virtualization(void); // the innermost
ConfidentialVirtualization detect_confidential_virtualization(void);

// 1 or 0.
int running_in_userns(void);
int running_in_chroot(void);
CV_API_END

constexpr bool virtualization_is_vm(Virtualization kind) {
    return kind > VIRTUALIZATION_NONE && kind <= VIRTUALIZATION_VM_OTHER;
}
constexpr bool virtualization_is_container(Virtualization kind) {
    return kind > VIRTUALIZATION_VM_OTHER && kind < _VIRTUALIZATION_MAX;
}
