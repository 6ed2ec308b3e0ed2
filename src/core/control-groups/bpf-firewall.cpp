/*
 * Filters and counts the IP packets of a unit's control group with BPF programs that are put
 * together here. bpf_firewall_compile gathers the address lists of the unit and its slices in maps
 * and builds a program for each direction; bpf_firewall_install attaches these, along with the
 * pinned ones that bpf_firewall_load_custom read. The state lies in u->programs, where new
 * programs wait until installing moves them to the fields of the installed ones. The accounting
 * maps outlive a new compilation, so the counts go on. How much is possible depends on
 * bpf_firewall_supported, which keeps what its probe found.
 */
#include "core/control-groups/bpf-firewall.h"

#include "basic/cgroup/layout.h"
#include "basic/io/descriptor.h"
#include "basic/system/virtualization.h"
#include "basic/text/string-vector.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/control-groups/foreign-programs.h"
#include "core/manager/manager.h"
#include "core/units/unit-dependencies.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "shared/confinement/bpf-instructions.h"
#include "shared/net/address-prefixes.h"

#include <initializer_list>
#include <linux/if_ether.h>
#include <netinet/in.h>
#include <sys/syscall.h>
#include <unistd.h>

// ---- What the kernel can do ----

enum Support : int { Unknown = -1, None, OneProgram, SeveralPrograms }; // for each group and direction
// Both hold for the whole process, as one kernel answers for all units. The reason is a negative
// errno and belongs to None.
static Support support = Unknown;
static int unsupported_reason;

// Attaches or detaches nothing at all: the error tells how far the kernel read.
static int try_without_descriptors(bpf_cmd command, uint32_t flags) {
    bpf_attr attributes = {};
    // Read as a signed number this is negative, so it can't be an open descriptor. A kernel that
    // knows the command and its flags gets as far as looking it up and says EBADF; one that
    // doesn't know a flag stops earlier with EINVAL. The result is a positive errno, or 0 if the
    // call was accepted.
    attributes.target_fd = attributes.attach_bpf_fd = static_cast<uint32_t>(-EBADF);
    attributes.attach_type = BPF_CGROUP_INET_EGRESS;
    attributes.attach_flags = flags;
    return syscall(__NR_bpf, command, &attributes, sizeof attributes) < 0 ? errno : 0;
}

static Support unsupported(int reason) {
    unsupported_reason = reason;
    return None;
}

static Support probe_programs() {
    // Returns 1, which lets a packet through. It is loaded but never attached, to learn whether
    // the kernel takes this type of program from this process.
    static constexpr bpf_insn trivial[] = {bpf::set(bpf::r0, 1), bpf::leave()};
    OwnedBPFProgram program;
    int r = bpf_program_new(BPF_PROG_TYPE_CGROUP_SKB, nullptr, Out(program));
    if (r < 0)
        return unsupported(log_debug_errno(
            r, "bpf-firewall: Can't allocate CGROUP SKB BPF program, BPF firewalling is not supported: %m"));
    r = bpf_program_add_instructions(program.get(), trivial, 2);
    if (r < 0)
        return unsupported(
            log_debug_errno(r, "bpf-firewall: Can't add trivial instructions to CGROUP SKB BPF program, "
                               "BPF firewalling is not supported: %m"));
    r = bpf_program_load_kernel(program.get(), nullptr, 0);
    if (r < 0)
        return unsupported(log_debug_errno(
            r,
            "bpf-firewall: Can't load kernel CGROUP SKB BPF program, BPF firewalling is not supported: %m"));

    int error = try_without_descriptors(BPF_PROG_DETACH, 0);
    if (error == 0) {
        log_debug("bpf-firewall: Wut? Kernel accepted our invalid BPF_PROG_DETACH call? Something is weird, "
                  "assuming BPF firewalling is broken and hence not supported.");
        // The call succeeded, so there is no errno to pass on, and this one stands for an answer
        // that makes no sense.
        return unsupported(-EBADE);
    }
    if (error != EBADF)
        return unsupported(log_debug_errno(
            error,
            "bpf-firewall: Didn't get EBADF from BPF_PROG_DETACH, BPF firewalling is not supported: %m"));

    // The detaching above had no flags and showed that groups take programs at all. Now the flag
    // alone makes the difference: EBADF means that it is known, and any other error leaves one
    // program for each group and direction.
    error = try_without_descriptors(BPF_PROG_ATTACH, BPF_F_ALLOW_MULTI);
    if (error == 0) {
        log_debug("bpf-firewall: Wut? Kernel accepted our invalid BPF_PROG_ATTACH+BPF_F_ALLOW_MULTI call? "
                  "Something is weird, assuming BPF firewalling is broken and hence not supported.");
        return unsupported(-EBADE);
    }
    if (error == EBADF) {
        log_debug(
            "bpf-firewall: Got EBADF when using BPF_F_ALLOW_MULTI, which indicates it is supported. Yay!");
        return SeveralPrograms;
    }
    if (error == EINVAL)
        log_debug("bpf-firewall: Got EINVAL error when using BPF_F_ALLOW_MULTI, which indicates it's not "
                  "supported.");
    else
        log_debug_errno(error, "bpf-firewall: Got unexpected error when using BPF_F_ALLOW_MULTI, assuming "
                               "it's not supported: %m");
    return OneProgram;
}

int bpf_firewall_supported() {
    // A hierarchy that can't be determined isn't remembered, so the next call asks again. Each
    // other outcome, None included, is final for this process.
    if (support != Unknown)
        return support;
    const int unified = cg_unified_controller(MANAGER_HIERARCHY);
    if (unified < 0)
        return log_error_errno(unified,
                               "bpf-firewall: Can't determine whether the unified hierarchy is used: %m");
    if (unified == 0) {
        log_debug(
            "bpf-firewall: Not running with unified cgroup hierarchy, BPF firewalling is not supported.");
        return support = unsupported(-EUCLEAN);
    }
    return support = probe_programs();
}

void emit_bpf_firewall_warning(Unit *u) {
    static bool warned;
    check(u);
    if (warned || MANAGER_IS_TEST_RUN(u->manager))
        return;
    // Missing privileges are normal in a container, so the message drops to debug level there.
    const bool quiet = ERRNO_IS_PRIVILEGE(unsupported_reason) && detect_container() > 0;
    log_unit_full_errno(
        u, quiet ? LOG_DEBUG : LOG_WARNING, unsupported_reason,
        "unit configures an IP firewall, but %s.\n(This warning is only shown for the first unit using "
        "IP firewalling.)",
        getuid() != 0 ? "not running as root" : "the local system does not support BPF/cgroup firewalling");
    // The quiet message counts, too: units that come later log nothing.
    warned = true;
}

// ---- The addresses ----

enum Verdict : int { ALLOW = 1, DENY = 2 };

// The maps of one verdict while they are filled. They close with this object when something fails,
// and pass to u->programs after success. A family without addresses keeps an unset descriptor, for
// which append_lookup writes no code.
struct AccessMaps {
    OwnedFd ipv4, ipv6;
    bool any = false; // every address: no map is needed
};

static Set *address_set(CGroupContext *c, Verdict verdict) {
    return verdict == ALLOW ? c->ip_address_allow : c->ip_address_deny;
}

static int reduce_once(CGroupContext *c, Verdict verdict) {
    // A reference into the context, so the mark outlasts this call. It is set after a success, and
    // a failed reduction is tried again next time. Whoever changes the set must clear the mark, or
    // the new entries stay unreduced.
    bool &reduced = verdict == ALLOW ? c->ip_address_allow_reduced : c->ip_address_deny_reduced;
    if (!reduced)
        TRY(in_addr_prefixes_reduce(address_set(c, verdict)));
    reduced = true;
    return 0;
}

static int add_prefix(const AccessMaps &maps, const InAddrPrefix &prefix, Verdict verdict) {
    // The key of a longest-prefix map: the length in bits, then the address in network order. For
    // IPv4 the map's key size is 4 + 4 = 8 bytes, so the kernel doesn't read the rest of the
    // union; for IPv6 it is 4 + 16 = 20.
    struct {
        uint32_t length;
        in_addr_union address;
    } key = {prefix.prefixlen, prefix.address};
    uint64_t value = verdict;
    switch (prefix.family) {
    case AF_INET:
        return bpf_map_update_element(maps.ipv4.get(), &key, &value);
    case AF_INET6:
        return bpf_map_update_element(maps.ipv6.get(), &key, &value);
    default:
        return -EAFNOSUPPORT;
    }
}

static int make_map(const Unit *u, const char *prefix, bpf_map_type type, size_t key_size, size_t n,
                    uint32_t flags, OwnedFd &ret) {
    // A long id is cut so that the name has at most 31 characters. The prefix stands in front and
    // survives that.
    char name[32];
    snprintf(name, sizeof name, "%s%s", prefix, u->id);
    ret = OwnedFd(TRY(bpf_map_new(name, type, key_size, sizeof(uint64_t), n, flags)));
    return 0;
}

// The lists of the unit and of all slices around it, together.
static int prepare_access_maps(Unit *u, Verdict verdict, AccessMaps &ret) {
    // Counting takes a pass of its own, because a map's capacity is fixed when it is made. Two
    // IPv4 prefixes of the unit and one of its slice give room for 3. A prefix that stands in both
    // lists is counted twice but fills one entry, so the count may be too high, never too low.
    size_t n_ipv4 = 0, n_ipv6 = 0;
    for (Unit *p = u; p; p = UNIT_GET_SLICE(p))
        if (CGroupContext *c = unit_get_cgroup_context(p)) {
            TRY(reduce_once(c, verdict));
            const Set *set = address_set(c, verdict);
            // One such list, be it the unit's or that of a slice further out, covers the rest. No
            // map has been made at this point, so the counts so far are simply dropped.
            if (in_addr_prefixes_is_any(set)) {
                ret.any = true;
                return 0;
            }
            for (const InAddrPrefix *prefix : values<InAddrPrefix>(set))
                (prefix->family == AF_INET ? n_ipv4 : n_ipv6)++;
        }
    // The kernel refuses a map without room for entries, so an empty family gets none. It also
    // insists on BPF_F_NO_PREALLOC for this type of map.
    if (n_ipv4 > 0)
        TRY(make_map(u, "4_", BPF_MAP_TYPE_LPM_TRIE, sizeof(uint32_t) + sizeof(in_addr), n_ipv4,
                     BPF_F_NO_PREALLOC, ret.ipv4));
    if (n_ipv6 > 0)
        TRY(make_map(u, "6_", BPF_MAP_TYPE_LPM_TRIE, sizeof(uint32_t) + sizeof(in6_addr), n_ipv6,
                     BPF_F_NO_PREALLOC, ret.ipv6));
    // The same walk as above, so that what was counted is what goes in. A prefix that is there
    // already is overwritten with the same verdict.
    for (Unit *p = u; p; p = UNIT_GET_SLICE(p))
        if (CGroupContext *c = unit_get_cgroup_context(p))
            for (const InAddrPrefix *prefix : values<InAddrPrefix>(address_set(c, verdict)))
                TRY(add_prefix(ret, *prefix, verdict));
    return 0;
}

// ---- Counting ----

enum Counter : uint32_t { PACKETS, BYTES, N_COUNTERS };

static int prepare_accounting_map(const Unit *u, const char *prefix, int *fd) {
    if (*fd >= 0) // it goes on counting
        return 0;
    OwnedFd map;
    TRY(make_map(u, prefix, BPF_MAP_TYPE_ARRAY, sizeof(uint32_t), N_COUNTERS, 0, map));
    *fd = map.release();
    return 0;
}

static int prepare_accounting_maps(Unit *u, bool enabled) {
    if (enabled) {
        TRY(prepare_accounting_map(u, "I_", &u->programs.ip_accounting_ingress_map_fd));
        return prepare_accounting_map(u, "E_", &u->programs.ip_accounting_egress_map_fd);
    }
    // Counting again later makes new maps that begin at zero, so the extra amounts must go as
    // well, or old traffic would show up in the new sums.
    u->programs.ip_accounting_ingress_map_fd = safe_close(u->programs.ip_accounting_ingress_map_fd);
    u->programs.ip_accounting_egress_map_fd = safe_close(u->programs.ip_accounting_egress_map_fd);
    for (uint64_t &extra : u->ip_accounting_extra)
        extra = 0;
    return 0;
}

// Either result may be null and is then not looked up. Nothing is written unless the lookups
// succeed. They are separate calls, so a packet that arrives between them may be in the bytes and
// not yet in the packets.
int bpf_firewall_read_accounting(int map_fd, uint64_t *ret_bytes, uint64_t *ret_packets) {
    if (map_fd < 0)
        return -EBADF;
    uint64_t packets = 0, bytes = 0;
    uint32_t key = PACKETS;
    if (ret_packets)
        TRY(bpf_map_lookup_element(map_fd, &key, &packets));
    key = BYTES;
    if (ret_bytes)
        TRY(bpf_map_lookup_element(map_fd, &key, &bytes));
    if (ret_packets)
        *ret_packets = packets;
    if (ret_bytes)
        *ret_bytes = bytes;
    return 0;
}

// Writes zeros into the same map, so an attached program goes on counting there and needn't be
// replaced.
int bpf_firewall_reset_accounting(int map_fd) {
    if (map_fd < 0)
        return -EBADF;
    uint64_t zero = 0;
    for (uint32_t key = 0; key < N_COUNTERS; key++)
        TRY(bpf_map_update_element(map_fd, &key, &zero));
    return 0;
}

// ---- The program ----

// r6: the packet, r7: its protocol, r8: the verdicts so far. A packet is dropped when its address is denied
// and not allowed.
using namespace bpf;
// Calls of kernel helpers overwrite r0 to r5 and leave r6 to r9 alone, which is why what must last
// through the program stands in these. r10 is the end of the stack frame and can't be written, so
// addresses on the stack are made from a copy of it.
static constexpr Register Packet = r6, Protocol = r7, Verdicts = r8, Frame = r10;

template <size_t n> static int append(BPFProgram *program, const bpf_insn (&instructions)[n]) {
    return bpf_program_add_instructions(program, instructions, n);
}

// Adds the check of one family against one map, and nothing when there is no such map. A packet of
// another protocol jumps over the block, so blocks can stand one behind the other.
static int append_lookup(BPFProgram *program, int map_fd, int protocol, bool is_ingress, Verdict verdict) {
    if (map_fd < 0)
        return 0;
    const bool ipv4 = protocol == ETH_P_IP;
    const int size = ipv4 ? sizeof(in_addr) : sizeof(in6_addr);
    // Offsets in the IP header, with which the packet begins for this type of program. An arriving
    // packet is judged by its source, at 12 or 8; a leaving one by its destination, at 12 + 4 = 16
    // for IPv4 and 8 + 16 = 24 for IPv6.
    const int source = ipv4 ? 12 : 8,
              remote = is_ingress ? source : source + size; // the destination stands behind it
    // Jumps count instructions after their own, and loading a map takes two, so 14 leads just past
    // the block; a line more or less changes it. For IPv4 the key begins at Frame - 8 with the
    // length 32, and the address follows at Frame - 4. For IPv6 it is Frame - 20 with 128, and
    // Frame - 16. Asking with the full length finds any prefix that covers the address, and a null
    // result skips setting the verdict's bit.
    return append(program, {
                               jump_unless(Protocol, htons(static_cast<uint16_t>(protocol)), 14),
                               // The address comes to the end of the frame, and its length in bits before it.
                               move(r1, Packet),
                               set32(r2, remote),
                               move(r3, Frame),
                               add(r3, -size),
                               set32(r4, size),
                               call(BPF_FUNC_skb_load_bytes),
                               load_map(r1, map_fd),
                               load_map_end(),
                               move(r2, Frame),
                               add(r2, -(size + 4)),
                               store32_value(r2, 0, size * 8),
                               call(BPF_FUNC_map_lookup_elem),
                               jump_if(r0, 0, 1),
                               or32(Verdicts, verdict),
                           });
}

// Expects the verdict in r0, 0 or 1, and needs another instruction behind it: a dropped packet
// jumps over all 21 that follow the first, to whatever comes next.
static int append_accounting(BPFProgram *program, int map_fd) {
    // The key lies in the last 4 bytes of the frame, first for the packets and then for the bytes.
    // Each lookup gives the address of the counter, and null skips the two instructions that add
    // to it. Adding is atomic because several processors may run the program at once. The lookups
    // overwrite r0, so the last line brings back the 1 that lets the packet through.
    return append(program, {
                               jump_if(r0, 0, 21), // what is dropped doesn't count
                               set(r0, PACKETS),
                               store32(Frame, -4, r0),
                               move(r2, Frame),
                               add(r2, -4),
                               load_map(r1, map_fd),
                               load_map_end(),
                               call(BPF_FUNC_map_lookup_elem),
                               jump_if(r0, 0, 2),
                               set(r1, 1),
                               atomic_add(r0, 0, r1),
                               set(r0, BYTES),
                               store32(Frame, -4, r0),
                               move(r2, Frame),
                               add(r2, -4),
                               load_map(r1, map_fd),
                               load_map_end(),
                               call(BPF_FUNC_map_lookup_elem),
                               jump_if(r0, 0, 2),
                               load32(r1, Packet, offsetof(__sk_buff, len)),
                               atomic_add(r0, 0, r1),
                               set(r0, 1),
                           });
}

static int compile_program(Unit *u, const char *name, bool is_ingress, bool allow_any, bool deny_any,
                           BPFProgram **ret) {
    const bool checks = allow_any || deny_any || u->programs.ipv4_allow_map_fd >= 0 ||
                        u->programs.ipv6_allow_map_fd >= 0 || u->programs.ipv4_deny_map_fd >= 0 ||
                        u->programs.ipv6_deny_map_fd >= 0;
    const int accounting_fd =
        is_ingress ? u->programs.ip_accounting_ingress_map_fd : u->programs.ip_accounting_egress_map_fd;
    // With nothing to check or count, no program is made and *ret stays null. Installing that
    // takes away the earlier program without a successor.
    if (!checks && accounting_fd < 0)
        return 0;
    OwnedBPFProgram p;
    TRY(bpf_program_new(BPF_PROG_TYPE_CGROUP_SKB, name, Out(p)));
    // The packet comes in r1, which the first call would overwrite, so it moves to a lasting
    // register at once. The verdicts begin with no bit set.
    TRY(append(p.get(), {move(Packet, r1), load32(Protocol, Packet, offsetof(__sk_buff, protocol)),
                         set32(Verdicts, 0)}));
    // Each lookup just adds its bit, so their order doesn't change the outcome.
    TRY(append_lookup(p.get(), u->programs.ipv4_deny_map_fd, ETH_P_IP, is_ingress, DENY));
    TRY(append_lookup(p.get(), u->programs.ipv6_deny_map_fd, ETH_P_IPV6, is_ingress, DENY));
    TRY(append_lookup(p.get(), u->programs.ipv4_allow_map_fd, ETH_P_IP, is_ingress, ALLOW));
    TRY(append_lookup(p.get(), u->programs.ipv6_allow_map_fd, ETH_P_IPV6, is_ingress, ALLOW));
    if (allow_any)
        TRY(append(p.get(), {or32(Verdicts, ALLOW)}));
    if (deny_any)
        TRY(append(p.get(), {or32(Verdicts, DENY)}));
    // Only the value 2, denied and not allowed, skips the jump and sets 0. No match gives 0,
    // allowed gives 1 and both give 1 | 2 = 3, and these pass. So with everything denied and one
    // prefix allowed, an address within the prefix gets 3 and passes, and one outside gets 2 and
    // is dropped.
    TRY(append(p.get(), {set(r0, 1), jump_unless(Verdicts, DENY, 1), set(r0, 0)}));
    // Must come after the verdict, which it reads from r0, and before the program is left, as its
    // first jump leads there.
    if (accounting_fd >= 0)
        TRY(append_accounting(p.get(), accounting_fd));
    TRY(append(p.get(), {leave()}));
    *ret = p.release();
    return 0;
}

// Clears what an earlier compilation left waiting. A program that is already loaded holds its maps
// by itself, so closing the descriptors here doesn't empty the filter of an installed one.
static void drop_uninstalled(Unit *u) {
    u->programs.ip_bpf_ingress = bpf_program_free(u->programs.ip_bpf_ingress);
    u->programs.ip_bpf_egress = bpf_program_free(u->programs.ip_bpf_egress);
    for (int *fd : {&u->programs.ipv4_allow_map_fd, &u->programs.ipv6_allow_map_fd,
                    &u->programs.ipv4_deny_map_fd, &u->programs.ipv6_deny_map_fd})
        *fd = safe_close(*fd);
}

// How many programs a group may have, or -EOPNOTSUPP. The only one of a slice would take the place of those
// below it.
static int get_support_for(const Unit *u) {
    const int supported = TRY(bpf_firewall_supported());
    if (supported == None)
        return log_unit_debug_errno(u, EOPNOTSUPP,
                                    "bpf-firewall: BPF firewalling not supported, proceeding without.");
    if (supported == OneProgram && u->type == UNIT_SLICE)
        return log_unit_debug_errno(
            u, EOPNOTSUPP,
            "bpf-firewall: BPF_F_ALLOW_MULTI not supported, not doing BPF firewall on slice units.");
    return supported;
}

int bpf_firewall_compile(Unit *u) {
    check(u);
    const CGroupContext *c = unit_get_cgroup_context(u);
    if (!c)
        return -EINVAL;
    // Asked before anything is dropped, so a refusal leaves the unit's programs and maps as they
    // were.
    const int supported = TRY(get_support_for(u));

    drop_uninstalled(u);
    AccessMaps allow, deny;
    if (u->type != UNIT_SLICE) { // those of slices are part of each unit's
        int r = prepare_access_maps(u, ALLOW, allow);
        if (r < 0)
            return log_unit_error_errno(u, r, "bpf-firewall: Preparation of BPF allow maps failed: %m");
        r = prepare_access_maps(u, DENY, deny);
        if (r < 0)
            return log_unit_error_errno(u, r, "bpf-firewall: Preparation of BPF deny maps failed: %m");
        // Handed over after both verdicts are ready; a failure before closes the new maps. They
        // must stay open from here on, since the instructions name a map by its descriptor and the
        // programs aren't loaded yet.
        u->programs.ipv4_allow_map_fd = allow.ipv4.release();
        u->programs.ipv6_allow_map_fd = allow.ipv6.release();
        u->programs.ipv4_deny_map_fd = deny.ipv4.release();
        u->programs.ipv6_deny_map_fd = deny.ipv6.release();
    }
    // Needed for slices, too: having no address maps, their programs do nothing but count. It must
    // come before compiling, which takes the descriptors from u->programs.
    int r = prepare_accounting_maps(u, c->ip_accounting);
    if (r < 0)
        return log_unit_error_errno(u, r, "bpf-firewall: Preparation of BPF accounting maps failed: %m");

    const bool named = supported == SeveralPrograms; // older kernels know no names
    // A list that covers every address has no map and comes in as a flag. The two programs share
    // the address maps and differ in which address they look at and where they count.
    r = compile_program(u, named ? "cv_fw_ingress" : nullptr, true, allow.any, deny.any,
                        &u->programs.ip_bpf_ingress);
    if (r < 0)
        return log_unit_error_errno(u, r, "bpf-firewall: Compilation of ingress BPF program failed: %m");
    r = compile_program(u, named ? "cv_fw_egress" : nullptr, false, allow.any, deny.any,
                        &u->programs.ip_bpf_egress);
    if (r < 0)
        return log_unit_error_errno(u, r, "bpf-firewall: Compilation of egress BPF program failed: %m");
    return 0;
}

// ---- Programs that the administrator pinned ----

// Leaves nothing of an incomplete list.
static int load_pinned_programs(Unit *u, int attach_type, char *const *paths, Set **set) {
    *set = set_free(*set);
    // The new programs gather in a set of their own, which is handed over once each path has been
    // loaded. An error on the way frees those loaded so far.
    OwnedSet loaded;
    for (const char *path : each_string(paths)) {
        OwnedBPFProgram program;
        int r = bpf_program_new(BPF_PROG_TYPE_CGROUP_SKB, nullptr, Out(program));
        if (r < 0)
            return log_unit_error_errno(u, r, "bpf-firewall: Allocation of SKB BPF program failed: %m");
        r = bpf_program_load_from_bpf_fs(program.get(), path);
        if (r < 0)
            return log_unit_error_errno(u, r, "bpf-firewall: Loading of BPF program from %s failed: %m",
                                        path);
        if (add_pinned_program(InOut(loaded), attach_type, static_cast<OwnedBPFProgram &&>(program)) < 0)
            return log_oom();
    }
    *set = loaded.release();
    return 0;
}

int bpf_firewall_load_custom(Unit *u) {
    check(u);
    const CGroupContext *c = unit_get_cgroup_context(u);
    // A unit without such filters ends here before the kernel is probed.
    if (!c || (!c->ip_ingress_filter_paths && !c->ip_egress_filter_paths))
        return 0;
    // Pinned programs run beside the one made here, so a group must take more than one for each
    // direction.
    if (TRY(bpf_firewall_supported()) != SeveralPrograms)
        return log_unit_debug_errno(
            u, EOPNOTSUPP,
            "bpf-firewall: BPF_F_ALLOW_MULTI not supported, cannot attach custom BPF programs.");
    TRY(load_pinned_programs(u, BPF_CGROUP_INET_INGRESS, c->ip_ingress_filter_paths,
                             &u->programs.ip_bpf_custom_ingress));
    return load_pinned_programs(u, BPF_CGROUP_INET_EGRESS, c->ip_egress_filter_paths,
                                &u->programs.ip_bpf_custom_egress);
}

static int install_pinned_programs(Unit *u, const char *group, char *const *paths, Set **loaded,
                                   Set **installed) {
    // The last argument is true when the unit names paths but none of their programs is loaded. It
    // tells this case from a unit that names no filters at all.
    const int r = replace_pinned_programs(group, loaded, installed, paths && set_isempty(*loaded));
    return r < 0 ? log_unit_error_errno(
                       u, r, "bpf-firewall: Attaching custom BPF program to cgroup %s failed: %m", group)
                 : 0;
}

// ---- Installing ----

static int install_program(Unit *u, const char *group, const char *direction, int attach_type, uint32_t flags,
                           BPFProgram **compiled, BPFProgram **installed) {
    if (*compiled) {
        // The new program is attached before the old one goes, so there is no moment without a
        // filter. After a failure nothing has moved: the old one stays installed and the new one
        // stays compiled.
        const int r = bpf_program_cgroup_attach(*compiled, attach_type, group, flags);
        if (r < 0)
            return log_unit_error_errno(
                u, r, "bpf-firewall: Attaching %s BPF program to cgroup %s failed: %m", direction, group);
        // Where a group has only one, the new program took the old one's place and would be detached for it.
        if (*installed && !(flags & BPF_F_ALLOW_MULTI)) {
            free((*installed)->attached_path);
            (*installed)->attached_path = nullptr;
        }
    }
    // With nothing compiled, this ends what was installed for the direction. Otherwise ownership
    // passes on, and the compiled field is emptied so that drop_uninstalled can't free the program
    // that is now installed.
    bpf_program_free(*installed);
    *installed = *compiled;
    *compiled = nullptr;
    return 0;
}

int bpf_firewall_install(Unit *u) {
    check(u);
    // Programs are attached to the group's directory, so the group must have been made before.
    if (!UNIT_HAS_CGROUP_CONTEXT(u) || !u->cgroup_path || !u->cgroup_realized)
        return -EINVAL;
    const int supported = TRY(get_support_for(u));
    if (supported == OneProgram &&
        (!set_isempty(u->programs.ip_bpf_custom_ingress) || !set_isempty(u->programs.ip_bpf_custom_egress)))
        return log_unit_debug_errno(
            u, EOPNOTSUPP,
            "bpf-firewall: BPF_F_ALLOW_MULTI not supported, cannot attach custom BPF programs.");

    OwnedString path;
    const int r = cg_get_path(MANAGER_HIERARCHY, u->cgroup_path, nullptr, Out(path));
    if (r < 0)
        return log_unit_error_errno(u, r, "bpf-firewall: Failed to determine cgroup path: %m");
    // A failure leaves the old programs of that kind and doesn't keep the others from being replaced.
    const CGroupContext *c = unit_get_cgroup_context(u);
    GroupPrograms &p = u->programs;
    // The same flags for both directions; install_program also reads from them whether the old
    // program has been displaced.
    const uint32_t flags = supported == SeveralPrograms ? BPF_F_ALLOW_MULTI : 0;
    int result = 0;
    // The list is evaluated from left to right and in full before the loop begins, so each of the
    // four is tried. The loop then keeps the first failure: results of 0, -1, 0 and -12 give -1.
    for (const int r :
         {install_program(u, path.get(), "egress", BPF_CGROUP_INET_EGRESS, flags, &p.ip_bpf_egress,
                          &p.ip_bpf_egress_installed),
          install_program(u, path.get(), "ingress", BPF_CGROUP_INET_INGRESS, flags, &p.ip_bpf_ingress,
                          &p.ip_bpf_ingress_installed),
          install_pinned_programs(u, path.get(), c->ip_egress_filter_paths, &p.ip_bpf_custom_egress,
                                  &p.ip_bpf_custom_egress_installed),
          install_pinned_programs(u, path.get(), c->ip_ingress_filter_paths, &p.ip_bpf_custom_ingress,
                                  &p.ip_bpf_custom_ingress_installed)})
        result = result < 0 ? result : r;
    return result;
}

// Takes away filters and programs, installed or not, but leaves the accounting maps open, so the
// counts can still be read afterwards.
void bpf_firewall_remove(Unit *u) {
    check(u);
    drop_uninstalled(u);
    u->programs.ip_bpf_ingress_installed = bpf_program_free(u->programs.ip_bpf_ingress_installed);
    u->programs.ip_bpf_egress_installed = bpf_program_free(u->programs.ip_bpf_egress_installed);
    for (Set **set :
         {&u->programs.ip_bpf_custom_ingress, &u->programs.ip_bpf_custom_egress,
          &u->programs.ip_bpf_custom_ingress_installed, &u->programs.ip_bpf_custom_egress_installed})
        *set = set_free(*set);
}

// The final step for a unit: the counters go as well, and reading them gives -EBADF from then on.
void bpf_firewall_close(Unit *u) {
    bpf_firewall_remove(u);
    for (int *fd : {&u->programs.ip_accounting_ingress_map_fd, &u->programs.ip_accounting_egress_map_fd})
        *fd = safe_close(*fd);
}
