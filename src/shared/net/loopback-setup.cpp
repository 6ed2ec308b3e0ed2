#include "basic/log/log.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "libcorvane/cv-netlink/netlink-connection.h"
#include "libcorvane/cv-netlink/route-messages.h"
#include "shared/net/local-addresses.h"

#include <net/if.h>

// Linux gives the loopback interface index 1 in every network namespace, so no lookup by name is
// needed.
constexpr int LOOPBACK_IFINDEX = 1;
constexpr usec_t TIMEOUT = 5 * USEC_PER_SEC; // an answer may get lost

// Only builds the request; nothing is sent. On an early return the unfinished message is released
// by its owner, and *ret stays untouched.
static int new_address(cv_netlink *nl, int family, uint8_t prefixlen, const in_addr_union &address,
                       cv_netlink_message **ret) {
    OwnedNetlinkMessage m;
    TRY(cv_rtnl_message_new_addr(nl, Out(m), RTM_NEWADDR, LOOPBACK_IFINDEX, family));
    TRY(cv_rtnl_message_addr_set_prefixlen(m.get(), prefixlen));
    TRY(cv_rtnl_message_addr_set_flags(m.get(), IFA_F_PERMANENT));
    TRY(cv_rtnl_message_addr_set_scope(m.get(), RT_SCOPE_HOST));
    // IFA_F_NOPREFIXROUTE is 0x200 and doesn't fit the 8-bit flags of the message header, hence
    // the 32-bit attribute. It takes the place of the header's flags, so IFA_F_PERMANENT is
    // repeated.
    if (family == AF_INET6)
        TRY(cv_netlink_message_append_u32(m.get(), IFA_FLAGS, IFA_F_PERMANENT | IFA_F_NOPREFIXROUTE));
    TRY(netlink_message_append_in_addr_union(m.get(), IFA_LOCAL, family, &address));
    *ret = m.release();
    return 0;
}

// The interface serves without it, too: usually it has the address already.
static int add_address(cv_netlink *nl, int family, uint8_t prefixlen, const in_addr_union &address,
                       const char *text) {
    // An error is returned only when the request can't be built. A refusal by the kernel is logged
    // and still gives 0.
    OwnedNetlinkMessage m;
    TRY(new_address(nl, family, prefixlen, address, Out(m)));
    const int r = cv_netlink_call(nl, m.get(), TIMEOUT, nullptr);
    if (r == -EEXIST)
        log_debug_errno(r, "%s has already been added to loopback interface", text);
    else if (r < 0)
        log_debug_errno(r, "Failed to add address %s to loopback interface: %m", text);
    else
        log_debug("Successfully added address %s to loopback interface", text);
    return 0;
}

static int bring_up(cv_netlink *nl) {
    OwnedNetlinkMessage m;
    TRY(cv_rtnl_message_new_link(nl, Out(m), RTM_SETLINK, LOOPBACK_IFINDEX));
    // The first IFF_UP is the value and the second the mask, so the interface's other flags stay
    // as they are.
    TRY(cv_rtnl_message_link_set_flags(m.get(), IFF_UP, IFF_UP));
    return cv_netlink_call(nl, m.get(), TIMEOUT, nullptr);
}

// 1 if the interface is up, 0 if it is down, negative if that couldn't be found out.
static int is_up(cv_netlink *nl) {
    OwnedNetlinkMessage question, reply;
    TRY(cv_rtnl_message_new_link(nl, Out(question), RTM_GETLINK, LOOPBACK_IFINDEX));
    TRY(cv_netlink_call(nl, question.get(), TIMEOUT, Out(reply)));
    unsigned flags;
    TRY(cv_rtnl_message_link_get_flags(reply.get(), &flags));
    return (flags & IFF_UP) != 0;
}

int loopback_setup() {
    OwnedNetlink nl;
    int r = cv_netlink_open(Out(nl));
    if (r < 0)
        return log_warning_errno(r, "Failed to open netlink, ignoring: %m");
    // Once it is up, the kernel adds both addresses itself. Had it ::1 before that, the kernel would check
    // the address first, and whoever listens there at once would fail.
    const int started = bring_up(nl.get());
    r = add_address(nl.get(), AF_INET, 8, {.in = {htonl(INADDR_LOOPBACK)}}, "127.0.0.1");
    if (r < 0)
        return log_warning_errno(r, "Failed to enqueue IPv4 loopback address add request, ignoring: %m");
    r = add_address(nl.get(), AF_INET6, 128, {.in6 = IN6ADDR_LOOPBACK_INIT}, "::1");
    if (r < 0)
        return log_warning_errno(r, "Failed to enqueue IPv6 loopback address add request, ignoring: %m");

    // Reached even if the kernel refused both addresses; only the interface's own state matters
    // from here on.
    if (started >= 0) {
        log_debug("Successfully brought loopback interface up");
        return 0;
    }
    log_debug_errno(started, "Failed to bring loopback interface up: %m");
    // Containers often get a loopback interface that is ready, and no right to touch it.
    if (ERRNO_IS_PRIVILEGE(started)) {
        // Reading the state of a link needs no privilege, so this can work where changing it was
        // denied. If it fails too, the first error is the one reported.
        r = is_up(nl.get());
        if (r < 0)
            log_debug_errno(r, "Failed to check if loopback device might already be up, ignoring: %m");
        if (r > 0) {
            log_debug("Configuring loopback failed, but device is already up, suppressing failure.");
            return 0;
        }
    }
    return log_warning_errno(started, "Failed to configure loopback network device, ignoring: %m");
}
