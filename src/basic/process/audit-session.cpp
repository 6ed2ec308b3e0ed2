/*
 * Reads the audit session and login user that the kernel keeps for a process from its proc files,
 * and finds out whether the audit subsystem can be used at all. The two readers work on their own
 * and don't ask use_audit() first. use_audit() sends one request over a netlink socket and
 * remembers the answer.
 */
#include "basic/process/audit-session.h"

#include "basic/files/line-reading.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/process-facts.h"
#include "basic/users/user-identity.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <sys/socket.h>

#include <linux/audit.h>
#include <linux/netlink.h>

int audit_session_from_pid(pid_t pid, uint32_t *ret) {
    check(ret);
    OwnedString line;
    TRY(read_one_line_file(ProcPath(pid, "sessionid"), Out(line)));
    uint32_t session;
    TRY(safe_atou(line.get(), &session));
    // UINT32_MAX is the kernel's mark for a session that was never set.
    if (IN_SET(session, 0u, UINT32_MAX))
        return -ENODATA;
    *ret = session;
    return 0;
}

int audit_loginuid_from_pid(pid_t pid, uid_t *ret) {
    check(ret);
    OwnedString line;
    TRY(read_one_line_file(ProcPath(pid, "loginuid"), Out(line)));
    // Only -ENXIO is translated, so that a missing login looks the same from both readers.
    const int r = parse_uid(line.get(), ret);
    return r == -ENXIO ? -ENODATA : r;
}

// Asks for something harmless: in a container the kernel refuses with ECONNREFUSED.
static int try_request(int fd) {
    // A header without payload. NLM_F_ACK asks for an answer in any case.
    struct nlmsghdr request = {.nlmsg_len = sizeof(request),
                               .nlmsg_type = AUDIT_GET_FEATURE,
                               .nlmsg_flags = NLM_F_REQUEST | NLM_F_ACK};
    if (send(fd, &request, sizeof(request), MSG_NOSIGNAL) < 0)
        return -errno;
    struct {
        struct nlmsghdr header;
        struct nlmsgerr error;
    } reply;
    const ssize_t n = recv(fd, &reply, sizeof(reply), 0);
    if (n < 0)
        return -errno;
    if (n != sizeof(reply))
        return -EIO;
    // An acknowledgement is an NLMSG_ERROR with error 0, and a refusal carries a negative errno,
    // so the field can be returned as it is.
    return reply.header.nlmsg_type == NLMSG_ERROR ? reply.error.error : -EINVAL;
}

static bool probe_audit() {
    const OwnedFd fd(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_AUDIT));
    if (!fd) {
        // Other failures, such as a lack of descriptors, say nothing about audit, so it counts as
        // present.
        if (!IN_SET(errno, EAFNOSUPPORT, EPROTONOSUPPORT, EPERM))
            return true;
        log_debug_errno(errno, "Won't talk to audit: %m");
        return false;
    }
    const int r = try_request(fd.get());
    if (r == -ECONNREFUSED) {
        log_debug_errno(r, "Won't talk to audit: %m");
        return false;
    }
    if (r < 0)
        log_debug_errno(r, "Failed to make request on audit fd, ignoring: %m");
    return true;
}

// Probes on the first call only; later changes go unnoticed while the process runs.
bool use_audit(void) {
    static int cached = -1;
    if (cached < 0)
        cached = probe_audit();
    return cached;
}
