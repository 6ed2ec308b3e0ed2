#pragma once
// How virtual machines are told apart, on a processor of the caller's choice.
#include "basic/system/virtualization.h"
#include "fundamental/api.h"

#include <stdint.h>

// Takes the leaf in eax and the sub-leaf in ecx, as the instruction does.
typedef void (*CpuidCall)(uint32_t *eax, uint32_t *ebx, uint32_t *ecx, uint32_t *edx);

CV_API_BEGIN
Virtualization probe_vm(CpuidCall processor);
ConfidentialVirtualization probe_confidential_virtualization(CpuidCall processor);
CV_API_END
