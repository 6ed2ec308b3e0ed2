#include "basic/log/log.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "libcorvane/cv-netlink/netlink-connection.h"
#include "libcorvane/cv-netlink/route-messages.h"
#include "shared/net/local-addresses.h"

#include <net/if.h>

constexpr int LOOPBACK_IFINDEX = 1;
constexpr usec_t LINK_TIMEOUT = 5 * USEC_PER_SEC;

// One request on its way, and what its reply means.
struct LoopbackRequest {
    const char *success, *failure;
    const char *already; // NULL: can't be there before
    unsigned n_pending = 0;
    int result = 0;
};

static int generic_handler(cv_netlink *, cv_netlink_message *m, void *userdata) {
    auto *request = static_cast<LoopbackRequest *>(userdata);
    check(request->n_pending > 0);
    request->n_pending--;
    errno = 0;
    request->result = cv_netlink_message_get_errno(m);
    if (request->result == -EEXIST && request->already)
        log_debug_errno(request->result, "%s", request->already);
    else if (request->result < 0)
        log_debug_errno(request->result, "%s: %m", request->failure);
    else
        log_debug("%s", request->success);
    return 0;
}

static int send_request(cv_netlink *nl, cv_netlink_message *m, usec_t timeout, const char *description,
                        LoopbackRequest *request) {
    TRY(cv_netlink_call_async(nl, nullptr, m, generic_handler, nullptr, request, timeout, description));
    request->n_pending++;
    return 0;
}

static int add_address(cv_netlink *nl, int family, uint8_t prefixlen, const in_addr_union &address,
                       const char *description, LoopbackRequest *request) {
    OwnedNetlinkMessage m;
    TRY(cv_rtnl_message_new_addr(nl, Out(m), RTM_NEWADDR, LOOPBACK_IFINDEX, family));
    TRY(cv_rtnl_message_addr_set_prefixlen(m.get(), prefixlen));
    TRY(cv_rtnl_message_addr_set_flags(m.get(), IFA_F_PERMANENT));
    TRY(cv_rtnl_message_addr_set_scope(m.get(), RT_SCOPE_HOST));
    if (family == AF_INET6)
        TRY(cv_netlink_message_append_u32(m.get(), IFA_FLAGS, IFA_F_PERMANENT | IFA_F_NOPREFIXROUTE));
    TRY(netlink_message_append_in_addr_union(m.get(), IFA_LOCAL, family, &address));
    return send_request(nl, m.get(), USEC_INFINITY, description, request);
}

static int start_interface(cv_netlink *nl, LoopbackRequest *request) {
    OwnedNetlinkMessage m;
    TRY(cv_rtnl_message_new_link(nl, Out(m), RTM_SETLINK, LOOPBACK_IFINDEX));
    TRY(cv_rtnl_message_link_set_flags(m.get(), IFF_UP, IFF_UP));
    return send_request(nl, m.get(), LINK_TIMEOUT, "corvane-start-loopback", request);
}

static int is_up(cv_netlink *nl) {
    OwnedNetlinkMessage question, reply;
    TRY(cv_rtnl_message_new_link(nl, Out(question), RTM_GETLINK, LOOPBACK_IFINDEX));
    TRY(cv_netlink_call(nl, question.get(), USEC_INFINITY, Out(reply)));
    unsigned flags;
    TRY(cv_rtnl_message_link_get_flags(reply.get(), &flags));
    return (flags & IFF_UP) != 0;
}

int loopback_setup() {
    LoopbackRequest ipv4 = {.success = "Successfully added address 127.0.0.1 to loopback interface",
                            .failure = "Failed to add address 127.0.0.1 to loopback interface",
                            .already = "127.0.0.1 has already been added to loopback interface"};
    LoopbackRequest ipv6 = {.success = "Successfully added address ::1 to loopback interface",
                            .failure = "Failed to add address ::1 to loopback interface",
                            .already = "::1 has already been added to loopback interface"};
    LoopbackRequest start = {.success = "Successfully brought loopback interface up",
                             .failure = "Failed to bring loopback interface up",
                             .already = nullptr};
    OwnedNetlink nl; // goes first, and the callbacks with it
    int r = cv_netlink_open(Out(nl));
    if (r < 0)
        return log_warning_errno(r, "Failed to open netlink, ignoring: %m");

    r = add_address(nl.get(), AF_INET, 8, {.in = {htonl(INADDR_LOOPBACK)}}, "corvane-loopback-ipv4", &ipv4);
    if (r < 0)
        return log_warning_errno(r, "Failed to enqueue IPv4 loopback address add request, ignoring: %m");
    r = add_address(nl.get(), AF_INET6, 128, {.in6 = IN6ADDR_LOOPBACK_INIT}, "corvane-loopback-ipv6", &ipv6);
    if (r < 0)
        return log_warning_errno(r, "Failed to enqueue IPv6 loopback address add request, ignoring: %m");
    r = start_interface(nl.get(), &start);
    if (r < 0)
        return log_warning_errno(r, "Failed to enqueue loopback interface start request, ignoring: %m");

    while (ipv4.n_pending + ipv6.n_pending + start.n_pending > 0) {
        r = cv_netlink_wait(nl.get(), LINK_TIMEOUT);
        if (r < 0)
            return log_warning_errno(r, "Failed to wait for netlink event, ignoring: %m");
        r = cv_netlink_process(nl.get(), nullptr);
        if (r < 0)
            return log_warning_errno(r, "Failed to process netlink event, ignoring: %m");
    }

    // Containers often get a loopback interface that is ready, and no right to touch it.
    if (ERRNO_IS_PRIVILEGE(start.result)) {
        r = is_up(nl.get());
        if (r < 0)
            log_debug_errno(r, "Failed to check if loopback device might already be up, ignoring: %m");
        if (r > 0) {
            log_debug("Configuring loopback failed, but device is already up, suppressing failure.");
            return 0;
        }
    }
    return start.result < 0
               ? log_warning_errno(start.result, "Failed to configure loopback network device, ignoring: %m")
               : 0;
}
