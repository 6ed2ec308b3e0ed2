#pragma once
// From which memory nodes of the machine a process gets its memory.
#include "fundamental/api.h"
#include "shared/collections/bit-sets.h"

#include <linux/mempolicy.h>

struct NumaPolicy {
    int type = -1;  // MPOL_…; -1: unset
    CPUSet nodes{}; // each bit is a node
};

CV_API_BEGIN
const char *mpol_to_string(int type);
int mpol_from_string(const char *name);

bool numa_policy_is_valid(const NumaPolicy *policy);
int apply_numa_policy(const NumaPolicy *policy);            // to the calling thread
int numa_to_cpu_set(const NumaPolicy *policy, CPUSet *ret); // the processors of its nodes
int numa_mask_add_all(CPUSet *mask);                        // every node there is
CV_API_END

// A policy that only lists nodes prefers them.
constexpr int numa_policy_get_type(const NumaPolicy *policy) {
    return policy->type < 0 && policy->nodes.set ? MPOL_PREFERRED : policy->type;
}
inline void numa_policy_reset(NumaPolicy *policy) {
    cpu_set_reset(&policy->nodes);
    policy->type = -1;
}
