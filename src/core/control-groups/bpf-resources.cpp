/*
 * Attaches, removes and hands over the kernel programs and links held in a unit's GroupPrograms.
 * One table pairs bits of a CGroupMask with an install and a remove function, and installing and
 * removing both walk it. Three more tables pair the keys of the saved state with the fields or
 * functions that receive the values, so that a later manager can pick up what this one attached.
 * Serializing writes programs and sets from those tables and leaves links to their own modules;
 * unit_take_back_bpf restores the attachment paths if the handover is called off.
 */
#include "core/control-groups/bpf-resources.h"

#include "basic/cgroup/layout.h"
#include "core/control-groups/bpf-firewall.h"
#include "core/control-groups/device-program.h"
#include "core/control-groups/foreign-programs.h"
#include "core/control-groups/socket-programs.h"
#include "shared/collections/descriptor-set.h"
#include "shared/confinement/bpf-programs.h"
#include "shared/state/state-lines.h"

// Compiling has to succeed before anything is installed, so a unit whose firewall can't be
// compiled keeps what it had. A failure to load the custom programs is ignored, and the compiled
// ones are installed all the same.
static int install_firewall(Unit *u) {
    const int r = bpf_firewall_compile(u);
    if (r < 0)
        return r;
    (void) bpf_firewall_load_custom(u);
    return bpf_firewall_install(u);
}

// The parameters are references to the unit's own fields, so each freed pointer is overwritten at
// once and a second removal doesn't meet it again.
static void remove_links(bpf_link *&first, bpf_link *&second, FDSet *&inherited) {
    first = bpf_link_free(first);
    second = bpf_link_free(second);
    inherited = fdset_free(inherited);
}

// A row is chosen when it shares at least one bit with the requested kinds. The device row answers
// to two bits but runs once even if both are set.
static constexpr struct {
    CGroupMask bits;
    int (*install)(Unit *u);
    void (*remove)(Unit *u);
} kinds_of_programs[] = {
    {CGROUP_MASK_DEVICES | CGROUP_MASK_BPF_DEVICES, bpf_devices_install,
     [](Unit *u) {
         u->programs.bpf_device_control_installed =
             bpf_program_free(u->programs.bpf_device_control_installed);
     }},
    {CGROUP_MASK_BPF_FIREWALL, install_firewall, bpf_firewall_remove},
    {CGROUP_MASK_BPF_FOREIGN, bpf_foreign_install,
     [](Unit *u) { u->programs.bpf_foreign_installed = set_free(u->programs.bpf_foreign_installed); }},
    {CGROUP_MASK_BPF_SOCKET_BIND, bpf_socket_bind_install,
     [](Unit *u) {
         remove_links(u->programs.ipv4_socket_bind_link, u->programs.ipv6_socket_bind_link,
                      u->programs.initial_socket_bind_link_fds);
     }},
    {CGROUP_MASK_BPF_RESTRICT_NETWORK_INTERFACES, restrict_network_interfaces_install,
     [](Unit *u) {
         remove_links(u->programs.restrict_ifaces_ingress_bpf_link,
                      u->programs.restrict_ifaces_egress_bpf_link,
                      u->programs.initial_restrict_ifaces_link_fds);
     }},
};

// Rows run in table order, and a kind that fails doesn't keep the later ones from being installed.
void unit_install_bpf(Unit *u, CGroupMask kinds) {
    for (const auto &kind : kinds_of_programs)
        if (kinds & kind.bits)
            (void) kind.install(u); // logs what fails
}

void unit_remove_bpf(Unit *u, CGroupMask kinds) {
    for (const auto &kind : kinds_of_programs)
        if (kinds & kind.bits)
            kind.remove(u);
}

// The firewall is removed first, which leaves its counters in place; closing it afterwards lets go
// of those too.
void unit_release_bpf(Unit *u) {
    unit_remove_bpf(u, CGROUP_MASK_BPF);
    bpf_firewall_close(u);
}

// ---- From one manager program to the next ----

static constexpr struct {
    // The key is both written and matched on reading, so changing it would make the next manager
    // miss what this one saved.
    const char *key;
    BPFProgram *GroupPrograms::*field;
} programs[] = {
    {"ip-bpf-ingress-installed", &GroupPrograms::ip_bpf_ingress_installed},
    {"ip-bpf-egress-installed", &GroupPrograms::ip_bpf_egress_installed},
    {"bpf-device-control-installed", &GroupPrograms::bpf_device_control_installed},
};
static constexpr struct {
    const char *key;
    Set *GroupPrograms::*field;
} program_sets[] = {
    {"ip-bpf-custom-ingress-installed", &GroupPrograms::ip_bpf_custom_ingress_installed},
    {"ip-bpf-custom-egress-installed", &GroupPrograms::ip_bpf_custom_egress_installed},
    {"bpf-foreign-installed", &GroupPrograms::bpf_foreign_installed},
};
// Used for reading alone. Several keys may lead to the same function, which is handed just the
// descriptor and not the key it came under.
static constexpr struct {
    const char *key;
    int (*keep)(Unit *u, int fd);
} links[] = {
    {"ipv4-socket-bind-bpf-link-fd", bpf_socket_bind_add_initial_link_fd},
    {"ipv6-socket-bind-bpf-link-fd", bpf_socket_bind_add_initial_link_fd},
    {"ipv4-socket-bind-bpf-link", bpf_socket_bind_add_initial_link_fd}, // as earlier managers wrote them
    {"ipv6-socket-bind-bpf-link", bpf_socket_bind_add_initial_link_fd},
    {"restrict-ifaces-bpf-fd", restrict_network_interfaces_add_initial_link_fd},
};

void unit_serialize_bpf(Unit *u, FILE *f, FDSet *fds) {
    (void) bpf_serialize_socket_bind(u, f, fds);
    for (const auto &program : programs)
        (void) bpf_program_serialize_attachment(f, fds, program.key, u->programs.*program.field);
    for (const auto &set : program_sets)
        (void) bpf_program_serialize_attachment_set(f, fds, set.key, u->programs.*set.field);
    (void) serialize_restrict_network_interfaces(u, f, fds);
}

// Does nothing without a group path. Otherwise each program that has no attached path gets its own
// copy of the group's path, since the local string is released on return; a path already set stays
// as it is.
void unit_take_back_bpf(Unit *u) {
    OwnedString group;
    if (!u->cgroup_path || cg_get_path(MANAGER_HIERARCHY, u->cgroup_path, nullptr, Out(group)) < 0)
        return;
    const auto take_back = [&](BPFProgram *p) {
        if (p && !p->attached_path)
            p->attached_path = strdup(group.get());
    };
    for (const auto &program : programs)
        take_back(u->programs.*program.field);
    for (const auto &set : program_sets)
        for (BPFProgram *p : values<BPFProgram>(u->programs.*set.field))
            take_back(p);
}

// Returns 1 as soon as the key is recognized, even if its value couldn't be used, and 0 if it is
// in none of the three tables. For example, "ip-bpf-egress-installed" passes all the links and
// then matches the second program row.
int unit_deserialize_bpf(Unit *u, const char *key, const char *value, FDSet *fds) {
    for (const auto &link : links)
        if (streq(key, link.key)) {
            // A descriptor that can't be recovered is dropped, yet the key still counts as
            // handled.
            const int fd = deserialize_fd(fds, value);
            if (fd >= 0)
                (void) link.keep(u, fd);
            return 1;
        }
    for (const auto &program : programs)
        if (streq(key, program.key)) {
            (void) bpf_program_deserialize_attachment(value, fds, &(u->programs.*program.field));
            return 1;
        }
    for (const auto &set : program_sets)
        if (streq(key, set.key)) {
            (void) bpf_program_deserialize_attachment_set(value, fds, &(u->programs.*set.field));
            return 1;
        }
    return 0;
}
