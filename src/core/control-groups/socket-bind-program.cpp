/*
 * Limits which ports the processes of a unit's control group may bind(), by turning the unit's
 * allow and deny lists into two tables for a pair of kernel programs, one for IPv4 and one for
 * IPv6. The object is opened, sized, loaded and filled, then linked to the group, and the finished
 * links replace those in the unit. Without a unit the same preparation tests for support. Links
 * inherited from an earlier manager program are held until an install succeeds.
 */
#include "basic/cgroup/layout.h"
#include "basic/io/descriptor.h"
#include "core/control-groups/carried-programs.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/control-groups/foreign-programs.h"
#include "core/control-groups/kernel-programs/socket-bind-rule.h"
#include "core/control-groups/socket-programs.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/collections/descriptor-set.h"

#include <algorithm>

extern "C" const char socket_binding_file[], socket_binding_file_end[];

// The pointers are set when the object is opened and end with it. The links that a unit keeps are
// not these but those that link_programs makes.
struct socket_bind_bpf : CarriedObject {
    bpf_map *allow, *deny, *constants;
    socket_bind_counts *counts; // among the constants, until they are loaded
    bpf_program *bind4, *bind6;
    bpf_link *link4, *link6;
};
static void socket_bind_bpf__destroy(socket_bind_bpf *o) { close_carried_object(o); }
using OwnedObject = Owned<socket_bind_bpf, socket_bind_bpf__destroy>;

static auto rules(CGroupSocketBindItem *first) {
    return each_in_list<&CGroupSocketBindItem::socket_bind_items>(first);
}

static uint32_t count(CGroupSocketBindItem *first) {
    uint32_t n = 0;
    for ([[maybe_unused]] const CGroupSocketBindItem *item : rules(first))
        n++;
    return n;
}

// Rules go to the places 0, 1, 2 and so on, and the kernel program reads as many from the start as
// the counts say, so the map needs room for the whole list.
static int update_rules_map(int map_fd, CGroupSocketBindItem *first) {
    uint32_t index = 0;
    for (const CGroupSocketBindItem *item : rules(first)) {
        // The values follow the order of the fields, with the number of ports before the first
        // port. A first port of 8000 and 10 ports match 8000 to 8009; 0 ports match any.
        const socket_bind_rule rule = {static_cast<uint32_t>(item->address_family),
                                       static_cast<uint32_t>(item->ip_protocol), item->nr_ports,
                                       item->port_min};
        if (sym_bpf_map_update_elem(map_fd, &index, &rule, BPF_ANY) < 0)
            return -errno;
        index++;
    }
    return 0;
}

// Without a unit this is a test of what the kernel can do.
static int prepare_socket_bind_bpf(Unit *u, CGroupSocketBindItem *allow, CGroupSocketBindItem *deny,
                                   socket_bind_bpf **ret) {
    const int level = u ? LOG_ERR : LOG_WARNING, level_of_support = u ? LOG_ERR : LOG_DEBUG;
    const uint32_t n_allow = count(allow), n_deny = count(deny);
    // The kernel program looks at no more than 128 rules of a list, so further ones would have no
    // effect. 128 in each list are accepted; 129 in either give -EINVAL before anything is opened.
    if (std::max(n_allow, n_deny) > SOCKET_BIND_MAX_RULES)
        return log_unit_full_errno(u, level, EINVAL,
                                   "bpf-socket-bind: Maximum number of socket bind rules=%i is exceeded",
                                   SOCKET_BIND_MAX_RULES);

    OwnedObject o(TRY_NEW(allocate_zeroed<socket_bind_bpf>()));
    // The names must match those in the kernel program. In "socket_b.rodata" libbpf has cut the
    // object's name to 8 characters, so that 15 hold it and the suffix.
    int r = open_carried_object(o.get(), "socket_bind_bpf", socket_binding_file, socket_binding_file_end,
                                {{"cv_bind_allow", &o->allow, nullptr},
                                 {"cv_bind_deny", &o->deny, nullptr},
                                 {"socket_b.rodata", &o->constants, reinterpret_cast<void **>(&o->counts)}},
                                {{"cv_bind4", &o->bind4, &o->link4}, {"cv_bind6", &o->bind6, &o->link6}});
    if (r < 0)
        return log_unit_full_errno(u, level_of_support, r, "bpf-socket-bind: Failed to open BPF object: %m");
    // The kernel refuses an array of no entries. Two allowing rules and no denying one give sizes
    // 2 and 1 but counts 2 and 0: the spare entry is all zeros, which would match any bind(), and
    // only the count keeps it from being read.
    for (const auto &[map, n] : {std::pair{o->allow, n_allow}, {o->deny, n_deny}}) {
        r = sym_bpf_map__set_max_entries(map, std::max(n, 1u));
        if (r < 0)
            return log_unit_full_errno(u, level, r, "bpf-socket-bind: Failed to resize BPF map '%s': %m",
                                       sym_bpf_map__name(map));
    }
    *o->counts = {n_allow, n_deny};
    // Sizes and counts must be set by now. Loading creates the maps and freezes the constants,
    // which the kernel's check of the program relies on.
    r = sym_bpf_object__load_skeleton(o->skeleton);
    if (r < 0)
        return log_unit_full_errno(u, level_of_support, r, "bpf-socket-bind: Failed to load BPF object: %m");

    // The maps can be filled only once they are loaded. The programs aren't linked yet, so no
    // bind() meets a half-filled table.
    r = update_rules_map(sym_bpf_map__fd(o->allow), allow);
    if (r < 0)
        return log_unit_full_errno(u, level, r,
                                   "bpf-socket-bind: Failed to put socket bind allow rules into BPF map '%s'",
                                   sym_bpf_map__name(o->allow));
    r = update_rules_map(sym_bpf_map__fd(o->deny), deny);
    if (r < 0)
        return log_unit_full_errno(u, level, r,
                                   "bpf-socket-bind: Failed to put socket bind deny rules into BPF map '%s'",
                                   sym_bpf_map__name(o->deny));
    *ret = o.release();
    return 0;
}

int bpf_socket_bind_supported() {
    if (!cgroup_bpf_supported())
        return false;
    if (!kernel_runs_program_type(BPF_PROG_TYPE_CGROUP_SOCK_ADDR)) {
        log_debug("bpf-socket-bind: BPF program type cgroup_sock_addr is not supported");
        return false;
    }
    OwnedObject o;
    // Two empty lists are enough to see whether the kernel takes the object. The result isn't kept
    // here, so each call that gets this far loads it again.
    const int r = prepare_socket_bind_bpf(nullptr, nullptr, nullptr, Out(o));
    if (r < 0) {
        log_debug_errno(r, "bpf-socket-bind: socket bind filtering is not supported: %m");
        return false;
    }
    return bpf_can_link_program(o->bind4);
}

static int link_programs(Unit *u, const CGroupContext *c, const char *group, OwnedLink &ipv4,
                         OwnedLink &ipv6) {
    // The object is closed on return, but in the kernel a link holds its program and the program
    // its maps.
    OwnedObject o;
    int r = prepare_socket_bind_bpf(u, c->socket_bind_allow, c->socket_bind_deny, Out(o));
    if (r < 0)
        return log_unit_error_errno(u, r, "bpf-socket-bind: Failed to load BPF object: %m");
    const OwnedFd directory(open(group, O_RDONLY | O_CLOEXEC));
    if (!directory)
        return log_unit_error_errno(u, errno, "bpf-socket-bind: Failed to open cgroup %s for reading: %m",
                                    group);
    // The links go straight into the caller's owners. If the second program fails, the caller
    // still owns the first link and drops it when it returns.
    for (const auto &[program, link] : {std::pair{o->bind4, &ipv4}, {o->bind6, &ipv6}}) {
        r = link_to_group(program, directory.get(), Out(*link));
        if (r < 0)
            return log_unit_error_errno(u, r, "bpf-socket-bind: Failed to link '%s' cgroup-bpf program: %m",
                                        sym_bpf_program__name(program));
    }
    return 0;
}

int bpf_socket_bind_install(Unit *u) {
    check(u);
    const CGroupContext *c = unit_get_cgroup_context(u);
    if (!c)
        return 0;
    OwnedString group;
    const int r = cg_get_path(MANAGER_HIERARCHY, u->cgroup_path, nullptr, Out(group));
    if (r < 0)
        return log_unit_error_errno(u, r, "bpf-socket-bind: Failed to get cgroup path: %m");
    // Without rules both stay empty, and replacing the old links with them lifts the restriction.
    // An error on the way leaves the unit's links as they were.
    OwnedLink ipv4, ipv6;
    if (c->socket_bind_allow || c->socket_bind_deny)
        TRY(link_programs(u, c, group.get(), ipv4, ipv6));
    // The old rules held until here, whichever manager program made them.
    replace_link(&u->programs.ipv4_socket_bind_link, ipv4);
    replace_link(&u->programs.ipv6_socket_bind_link, ipv6);
    // The inherited descriptors keep the earlier links alive, so they are closed only when the new
    // links are in place.
    u->programs.initial_socket_bind_link_fds = fdset_free(u->programs.initial_socket_bind_link_fds);
    return 0;
}

int bpf_serialize_socket_bind(Unit *u, FILE *f, FDSet *fds) {
    check(u);
    // Links that were inherited and not yet replaced are passed on as well, so the rules outlast
    // several changes of the manager program in a row.
    return serialize_links(f, fds, u->programs.initial_socket_bind_link_fds,
                           {{"ipv4-socket-bind-bpf-link-fd", u->programs.ipv4_socket_bind_link},
                            {"ipv6-socket-bind-bpf-link-fd", u->programs.ipv6_socket_bind_link}});
}

int bpf_socket_bind_add_initial_link_fd(Unit *u, int fd) {
    check(u);
    // The descriptor is only held, whichever family it belongs to, until an install succeeds.
    const int r = keep_inherited_link(&u->programs.initial_socket_bind_link_fds, fd);
    return r < 0 ? log_unit_error_errno(u, r, "bpf-socket-bind: Failed to put BPF fd %d to initial fdset", fd)
                 : 0;
}
