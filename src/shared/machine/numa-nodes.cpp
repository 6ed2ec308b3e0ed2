/*
 * Checks a memory policy, hands it to the kernel, and uses sysfs to find the nodes there are and
 * the processors that belong to them. Checking and applying both go by the type that
 * numa_policy_get_type derives, not by the raw field, so a bare list of nodes is treated as
 * MPOL_PREFERRED in both.
 */
#include "shared/machine/numa-nodes.h"

#include "basic/files/directory-entries.h"
#include "basic/files/line-reading.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/name-table.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"

#include <limits.h>
#include <sys/syscall.h>
#include <unistd.h>

#define NODE_FOLDER "/sys/devices/system/node"

constexpr unsigned NODE_MAX = 1023; // the most that the kernel can be built for

// A type without a name here is refused by numa_policy_is_valid, and so is -1, the unset type.
static constexpr NameTable<int, MPOL_LOCAL + 1> memory_policies{{
    {MPOL_DEFAULT, "default"},
    {MPOL_PREFERRED, "preferred"},
    {MPOL_BIND, "bind"},
    {MPOL_INTERLEAVE, "interleave"},
    {MPOL_LOCAL, "local"},
}};
DEFINE_NAMES(mpol, int, memory_policies);

bool numa_policy_is_valid(const NumaPolicy *policy) {
    check(policy);
    const int type = numa_policy_get_type(policy);
    if (!mpol_to_string(type))
        return false;
    // Binding and interleaving need nodes, whereas preferring may go without; if it has a set,
    // that must hold exactly one. Nodes given with default or local pass, and apply_numa_policy
    // leaves them out.
    if (!policy->nodes.set)
        return type != MPOL_BIND && type != MPOL_INTERLEAVE;
    return type != MPOL_PREFERRED || CPU_COUNT_S(policy->nodes.allocated, policy->nodes.set) == 1;
}

int apply_numa_policy(const NumaPolicy *policy) {
    check(policy);
    if (syscall(SYS_get_mempolicy, nullptr, nullptr, 0UL, nullptr, 0UL) < 0 && errno == ENOSYS)
        return -EOPNOTSUPP;
    if (!numa_policy_is_valid(policy))
        return -EINVAL;

    const int type = numa_policy_get_type(policy);
    const bool without_nodes = type == MPOL_DEFAULT || type == MPOL_LOCAL || !policy->nodes.set;
    // Sets of processors and of nodes look the same to the kernel, which expects one bit more than it reads.
    const void *nodes = without_nodes ? nullptr : policy->nodes.set;
    // A set of 8 bytes gives 65, of which the kernel reads 64 bits.
    const unsigned long limit = without_nodes ? 0 : policy->nodes.allocated * CHAR_BIT + 1;
    return syscall(SYS_set_mempolicy, type, nodes, limit) < 0 ? -errno : 0;
}

int numa_to_cpu_set(const NumaPolicy *policy, CPUSet *ret) {
    check(policy);
    check(ret);
    CPUSet cpus = {}, node = {};
    const OnExit free_sets([&] {
        cpu_set_reset(&cpus);
        cpu_set_reset(&node);
    });
    const CPUSet &nodes = policy->nodes;
    for (size_t i = 0; i < nodes.allocated * CHAR_BIT; i++) {
        if (!CPU_ISSET_S(i, nodes.allocated, nodes.set))
            continue;
        const OwnedString path = TRY_NEW(format_text(NODE_FOLDER "/node%zu/cpulist", i));
        OwnedString list;
        TRY(read_one_line_file(path.get(), Out(list)));
        cpu_set_reset(&node);
        TRY(parse_cpu_set(list.get(), &node));
        TRY(cpu_set_add_all(&cpus, &node));
    }
    *ret = cpus;
    // The caller owns the set from here on; emptying cpus keeps free_sets from freeing it as well.
    cpus = {};
    return 0;
}

static unsigned last_node() {
    const OwnedDirectory folder(opendir(NODE_FOLDER));
    if (!folder) {
        log_debug_errno(errno, "Failed to determine maximum NUMA node index, assuming 1023: %m");
        return NODE_MAX;
    }
    unsigned last = 0;
    while (const struct dirent *entry = readdir_ensure_type(folder.get())) {
        unsigned node;
        const char *number = startswith(static_cast<const char *>(entry->d_name), "node");
        // Entries such as "possible" lack the prefix and are passed over; node0 beside node3 gives
        // 3.
        if (entry->d_type == DT_DIR && number && safe_atou_full(number, 10 | SAFE_ATO_NO_SIGN, &node) >= 0 &&
            node > last)
            last = node;
    }
    return last;
}

int numa_mask_add_all(CPUSet *mask) {
    check(mask);
    const unsigned last = last_node();
    // Gaps are filled too: if just node0 and node2 exist, bit 1 is set as well.
    for (unsigned node = 0; node <= last; node++)
        TRY(cpu_set_add(mask, node));
    return 0;
}
