/*
 * Restricts a unit's control group to certain network interfaces, or bars it from them, with two
 * kernel programs that look at incoming and outgoing packets. The carried object is opened, sized,
 * loaded and filled with interface numbers, then linked to the group, and only after that do the
 * new links take the place of those in the unit. The same preparation without a unit serves as the
 * test for support. Links can also be handed to the next manager program, which holds them until
 * it installs its own.
 */
#include "basic/cgroup/layout.h"
#include "basic/io/descriptor.h"
#include "core/control-groups/carried-programs.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/control-groups/foreign-programs.h"
#include "core/control-groups/socket-programs.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/cv-netlink/link-helpers.h"
#include "libcorvane/cv-netlink/netlink-connection.h"
#include "shared/collections/descriptor-set.h"

#include <algorithm>

// The bounds of the compiled kernel program within this binary, from which the object is opened.
extern "C" const char interface_restriction_file[], interface_restriction_file_end[];

// The pointers are filled in when the object is opened, so none of them may be used before that or
// after the object is closed.
struct restrict_ifaces_bpf : CarriedObject {
    bpf_map *interfaces, *constants;
    uint8_t *is_allow_list; // among the constants, until they are loaded
    bpf_program *egress, *ingress;
    bpf_link *egress_link, *ingress_link;
};
static void restrict_ifaces_bpf__destroy(restrict_ifaces_bpf *o) { close_carried_object(o); }
using OwnedObject = Owned<restrict_ifaces_bpf, restrict_ifaces_bpf__destroy>;

// Without a unit this is a test of what the kernel can do.
static int prepare_restrict_ifaces_bpf(Unit *u, bool is_allow_list, Set *names, restrict_ifaces_bpf **ret) {
    // In a test a lack of support is an expected answer and only worth a debug message, while
    // other failures are warnings.
    const int level = u ? LOG_ERR : LOG_WARNING, level_of_support = u ? LOG_ERR : LOG_DEBUG;
    OwnedObject o(TRY_NEW(allocate_zeroed<restrict_ifaces_bpf>()));
    // The names must match those in the kernel program. libbpf names the map of constants after
    // the object, cut so that it fits into 15 characters: 8 of "restrict_ifaces_bpf" and 7 of
    // ".rodata".
    int r = open_carried_object(
        o.get(), "restrict_ifaces_bpf", interface_restriction_file, interface_restriction_file_end,
        {{"cv_restrictif", &o->interfaces, nullptr},
         {"restrict.rodata", &o->constants, reinterpret_cast<void **>(&o->is_allow_list)}},
        {{"cv_restrictif_e", &o->egress, &o->egress_link},
         {"cv_restrictif_i", &o->ingress, &o->ingress_link}});
    if (r < 0)
        return log_unit_full_errno(u, level_of_support, r,
                                   "restrict-interfaces: Failed to open BPF object: %m");
    // The size is fixed once the map is created, and the kernel refuses a hash map for no entries.
    // Three names give 3, an empty list gives 1.
    r = sym_bpf_map__set_max_entries(o->interfaces, std::max(set_size(names), 1u));
    if (r < 0)
        return log_unit_full_errno(u, level, r, "restrict-interfaces: Failed to resize BPF map '%s': %m",
                                   sym_bpf_map__name(o->interfaces));
    *o->is_allow_list = is_allow_list;
    // Sizes and constants have to be set before this, as loading creates the maps and freezes the
    // constants. The maps have descriptors only afterwards.
    r = sym_bpf_object__load_skeleton(o->skeleton);
    if (r < 0)
        return log_unit_full_errno(u, level_of_support, r,
                                   "restrict-interfaces: Failed to load BPF object: %m");

    OwnedNetlink netlink;
    // Names become numbers at this moment. With an allow list of one interface that has number 2,
    // a packet on number 3 isn't found and is dropped; with a deny list it would pass.
    for (const char *name : values<char>(names)) {
        const int interface = rtnl_resolve_interface(InOut(netlink), name);
        if (interface < 0) {
            log_unit_warning_errno(
                u, interface,
                "restrict-interfaces: Couldn't find index of network interface '%s', ignoring: %m", name);
            continue;
        }
        // The kernel program asks only whether the key exists and doesn't read the value.
        const uint8_t unused = 0;
        if (sym_bpf_map_update_elem(sym_bpf_map__fd(o->interfaces), &interface, &unused, BPF_ANY) < 0)
            return log_unit_full_errno(u, level, errno,
                                       "restrict-interfaces: Failed to update BPF map '%s' fd: %m",
                                       sym_bpf_map__name(o->interfaces));
    }
    *ret = o.release();
    return 0;
}

static bool probe() {
    if (!cgroup_bpf_supported())
        return false;
    if (!kernel_runs_program_type(BPF_PROG_TYPE_CGROUP_SKB)) {
        log_debug("restrict-interfaces: BPF program type cgroup_skb is not supported");
        return false;
    }
    OwnedObject o;
    // An empty allow list is enough to see whether the kernel accepts the object.
    const int r = prepare_restrict_ifaces_bpf(nullptr, true, nullptr, Out(o));
    if (r < 0) {
        log_debug_errno(r, "restrict-interfaces: Failed to load BPF object: %m");
        return false;
    }
    return bpf_can_link_program(o->ingress);
}

int restrict_network_interfaces_supported() {
    static int supported = -1;
    if (supported < 0)
        supported = probe();
    return supported;
}

static int link_programs(Unit *u, const CGroupContext *c, const char *group, OwnedLink &ingress,
                         OwnedLink &egress) {
    // The object is closed on return. In the kernel each link keeps its program, and that its
    // maps, so the restriction lasts as long as the link.
    OwnedObject o;
    TRY(prepare_restrict_ifaces_bpf(u, c->restrict_network_interfaces_is_allow_list,
                                    c->restrict_network_interfaces, Out(o)));
    const OwnedFd directory(open(group, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!directory)
        return -errno;
    int r = link_to_group(o->ingress, directory.get(), Out(ingress));
    if (r < 0)
        return log_unit_error_errno(u, r, "restrict-interfaces: Failed to create ingress cgroup link: %m");
    r = link_to_group(o->egress, directory.get(), Out(egress));
    if (r < 0)
        return log_unit_error_errno(u, r, "restrict-interfaces: Failed to create egress cgroup link: %m");
    return 0;
}

int restrict_network_interfaces_install(Unit *u) {
    check(u);
    const CGroupContext *c = unit_get_cgroup_context(u);
    if (!c)
        return 0;
    // These stay empty when no interfaces are configured, and the exchange below then ends an
    // earlier restriction. If linking fails, the function returns before the unit is touched.
    OwnedLink ingress, egress;
    if (!set_isempty(c->restrict_network_interfaces)) {
        OwnedString group;
        const int r = cg_get_path(MANAGER_HIERARCHY, u->cgroup_path, nullptr, Out(group));
        if (r < 0)
            return log_unit_error_errno(u, r, "restrict-interfaces: Failed to get cgroup path: %m");
        TRY(link_programs(u, c, group.get(), ingress, egress));
    }
    // The old list held until here, whichever manager program made it.
    replace_link(&u->programs.restrict_ifaces_ingress_bpf_link, ingress);
    replace_link(&u->programs.restrict_ifaces_egress_bpf_link, egress);
    // Closing the inherited descriptors lets go of the earlier links, so it must come after the
    // new ones are in force.
    u->programs.initial_restrict_ifaces_link_fds = fdset_free(u->programs.initial_restrict_ifaces_link_fds);
    return 0;
}

int serialize_restrict_network_interfaces(Unit *u, FILE *f, FDSet *fds) {
    check(u);
    // Both directions share one key, since the next manager program needs the descriptors only to
    // keep the links alive and doesn't have to tell them apart.
    return serialize_links(f, fds, u->programs.initial_restrict_ifaces_link_fds,
                           {{"restrict-ifaces-bpf-fd", u->programs.restrict_ifaces_ingress_bpf_link},
                            {"restrict-ifaces-bpf-fd", u->programs.restrict_ifaces_egress_bpf_link}});
}

int restrict_network_interfaces_add_initial_link_fd(Unit *u, int fd) {
    check(u);
    // The descriptor is just held here. The next successful install drops it.
    const int r = keep_inherited_link(&u->programs.initial_restrict_ifaces_link_fds, fd);
    return r < 0
               ? log_unit_error_errno(
                     u, r,
                     "restrict-interfaces: Failed to put restrict-ifaces-bpf-fd %d to restored fdset: %m", fd)
               : 0;
}
