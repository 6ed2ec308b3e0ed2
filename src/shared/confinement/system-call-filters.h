#pragma once
// Filters of system calls: what settings write is parsed into a map, which is loaded into the calling thread
// for each architecture whose calls it can make. A filter stays until the process ends.
#include "fundamental/api.h"
#include "fundamental/flags.h"
#include "fundamental/ownership.h"
#include "shared/confinement/system-call-groups.h"

#include <seccomp.h>
#include <stddef.h>
#include <stdint.h>

struct Hashmap;
struct Set;

enum SeccompParseFlags : unsigned {
    SECCOMP_PARSE_INVERT = 1u << 0,     // the entry comes from a list that begins with "~"
    SECCOMP_PARSE_ALLOW_LIST = 1u << 1, // the map has what is allowed
    SECCOMP_PARSE_LOG = 1u << 2,        // problems are warnings, not only for debugging
    SECCOMP_PARSE_PERMISSIVE = 1u << 3, // unknown names are skipped
};
CV_FLAGS(SeccompParseFlags);

// What a map has for a call in place of an errno value; -1 stands for the filter's own action.
constexpr int SECCOMP_ERRNO_KILL = INT32_MAX - 1;

CV_API_BEGIN
// The architectures of this machine, ended by UINT32_MAX; 0 in place of one that is no longer allowed.
extern uint32_t seccomp_local_archs[];

bool is_seccomp_available(void);
uint32_t scmp_act_kill_process(void);
int seccomp_init_for_arch(scmp_filter_ctx *ret, uint32_t arch, uint32_t default_action);

// "read", "read:EPERM" or "read:kill"; without an action the error is -1.
int parse_syscall_and_errno(const char *in, char **ret_name, int *ret_error);
// A set of the architectures' identifiers + 1; NULL without names.
int parse_syscall_archs(char **names, Set **ret);

// Both change a map from the numbers of calls + 1 to what happens at them.
int seccomp_parse_syscall_filter(const char *name, int errno_num, Hashmap *filter, SeccompParseFlags flags,
                                 const char *unit, const char *filename, unsigned line);
int seccomp_filter_set_add(Hashmap *filter, bool add, const SyscallFilterSet *set);

// Gives a call, or all of a group, the action. The names that got it are appended to *added.
int seccomp_add_syscall_filter_item(scmp_filter_ctx seccomp, const char *name, uint32_t action,
                                    char **exclude, bool log_missing, char ***added);

// Calls that are newer than this program fail as if the kernel didn't have them, unless the default is to
// allow or to log.
int seccomp_load_syscall_filter_set(uint32_t default_action, const SyscallFilterSet *set, uint32_t action,
                                    bool log_missing);
int seccomp_load_syscall_filter_set_raw(uint32_t default_action, Hashmap *filter, uint32_t action,
                                        bool log_missing);
int seccomp_restrict_archs(Set *archs);
CV_API_END

using OwnedFilter = Owned<void, seccomp_release>;

// 0 when the filter is in force, or when this architecture has to do without: the message, which takes its
// name, says so. Negative: nothing may go on.
int load_filter(scmp_filter_ctx filter, uint32_t arch, const char *message);

// While there is one of these in a thread, its filters of arguments are put together, and come into force
// with load(). Each filter of its own would cost every system call some time.
class CollectedFilters {
public:
    CollectedFilters() { current = this; }
    CollectedFilters(const CollectedFilters &) = delete;
    ~CollectedFilters() { current = nullptr; }
    int load();

    OwnedFilter filters[3]; // as the architectures are listed
    static thread_local CollectedFilters *current;
};

// Loads a filter for each architecture, which allows everything else. add_rules(filter, arch) returns 0 for
// one that is left out.
template <typename AddRules> int load_filters(const char *message, AddRules add_rules) {
    for (size_t i = 0; seccomp_local_archs[i] != UINT32_MAX; i++) {
        const uint32_t arch = seccomp_local_archs[i];
        if (arch == 0)
            continue;
        CollectedFilters *const collected = CollectedFilters::current;
        OwnedFilter own, &filter = collected ? collected->filters[i] : own;
        int r = filter ? 0 : seccomp_init_for_arch(Out(filter), arch, SCMP_ACT_ALLOW);
        if (r >= 0)
            r = add_rules(filter.get(), arch);
        if (r > 0 && !collected)
            r = load_filter(filter.get(), arch, message);
        if (r < 0)
            return r;
    }
    return 0;
}
