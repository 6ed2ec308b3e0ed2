/*
 * Runs the client's side of a Varlink connection: it opens links and starts method calls on them.
 * A link comes from a socket address, a forked program, a URL or an open descriptor, and each way
 * ends in the idle client state. Every call goes through start_call(), where a CallKind says which
 * states permit it, how the message is marked and which state follows. varlink_send(),
 * varlink_invoke() and varlink_observe() return once the message is queued. varlink_call() and
 * varlink_collect() also process the link until the answer is complete, and the count in n_pending
 * follows the replies still due.
 */
#include "shared/varlink/varlink-call.h"

#include "basic/net/socket-address.h"
#include "basic/net/socket-helpers.h"
#include "basic/process/child-process.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "fundamental/result.h"
#include "libcorvane/cv-daemon/socket-activation.h"
#include "shared/json/json-build.h"
#include "shared/json/json-edit.h"
#include "shared/varlink/varlink-internal.h"

#include <stdlib.h>
#include <unistd.h>

static int new_client(OwnedVarlink &link, OwnedFd fd, int socket_family) {
    const int r = varlink_new(Out(link));
    if (r < 0)
        return log_debug_errno(r, "Failed to create varlink object: %m");
    // From here on the descriptor belongs to the link. If varlink_new() fails, fd still owns it
    // and closes it.
    link->fd = fd.release();
    link->socket_family = socket_family;
    return 0;
}

// Returns 0 when connected and 1 when the socket is still connecting, so -EINPROGRESS becomes 1
// while -ENOENT is returned as an error.
static int start_connecting(int fd, const char *address) {
    sockaddr_union target;
    const int size = sockaddr_un_set_path(&target.un, address);
    // A path too long for a socket address isn't an error yet: the negative size leads to
    // connect_unix_path() below, which gets the path itself.
    if (size < 0 && size != -ENAMETOOLONG)
        return log_debug_errno(size, "Failed to set socket address '%s': %m", address);
    const int r = size < 0 ? connect_unix_path(fd, AT_FDCWD, address)
                  : connect(fd, &target.sa, static_cast<socklen_t>(size)) < 0 ? -errno
                                                                              : 0;
    // The socket doesn't block, so these two results don't count as failures. EAGAIN is what a
    // Unix socket gives when the server's queue is full.
    if (r < 0 && !IN_SET(r, -EINPROGRESS, -EAGAIN))
        return log_debug_errno(r, "Failed to connect to %s: %m", address);
    return r < 0; // still connecting
}

int varlink_connect_address(Varlink **ret, const char *address) {
    check_return(ret, -EINVAL);
    check_return(address, -EINVAL);
    OwnedFd fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!fd)
        return log_debug_errno(errno, "Failed to create AF_UNIX socket: %m");
    // Moves the socket away from 0, 1 and 2, which other code takes for the standard streams.
    fd.reset(fd_move_above_stdio(fd.release()));
    OwnedVarlink link;
    TRY(new_client(link, static_cast<OwnedFd &&>(fd), AF_UNIX));
    // The link exists before connecting starts and owns the socket, so a failure here cleans up
    // both.
    link->connect_in_progress = TRY(start_connecting(link->fd, address)) > 0;
    varlink_set_state(link.get(), VARLINK_IDLE_CLIENT);
    *ret = link.release();
    return 0;
}

// Runs in the forked child and hands the socket over by the protocol for socket activation:
// descriptor 3, described by LISTEN_ variables. Failures end in _exit(), so that the exit handlers
// and buffered output copied from the parent don't run a second time.
[[noreturn]] static void run_service(int fd, const char *command, char **argv) {
    // The logger may hold the number that the service looks at.
    log_close();
    // Lets the messages below reopen the log, now that the number is free for the service.
    log_set_open_when_needed(true);
    const int r = move_fd(fd, CV_LISTEN_FDS_START, false);
    if (r < 0) {
        log_debug_errno(r, "Failed to move file descriptor to 3: %m");
        _exit(EXIT_FAILURE);
    }
    // The service compares LISTEN_PID with its own process ID. It has to be this child's, and
    // execvp() keeps it. An int takes at most 11 characters and the ending zero, so 16 bytes are
    // enough.
    char pid[16];
    (void) snprintf(pid, sizeof pid, "%i", getpid());
    // Names and values alternate, and the loop takes them in pairs: LISTEN_FDS=1, then LISTEN_PID,
    // then LISTEN_FDNAMES=varlink.
    const char *const variables[] = {"LISTEN_FDS",     "1",       "LISTEN_PID", pid,
                                     "LISTEN_FDNAMES", "varlink", nullptr};
    for (auto [name, value] : StringPairRange<const char *>{variables})
        if (setenv(name, value, true) < 0) {
            log_debug_errno(errno, "Failed to set environment variable '%s': %m", name);
            _exit(EXIT_FAILURE);
        }
    execvp(command, argv);
    log_debug_errno(errno, "Failed to invoke process '%s': %m", command);
    _exit(EXIT_FAILURE);
}

int varlink_connect_exec(Varlink **ret, const char *command, char **argv) {
    check_return(ret, -EINVAL);
    check_return(command, -EINVAL);
    // Without arguments the program gets its own name as argv[0]. The list is made before the
    // fork, so that a lack of memory is reported to the caller.
    const OwnedStrings arguments = TRY_NEW(strv_is_empty(argv) ? strv_new(command) : strv_copy(argv));

    log_debug("Forking off Varlink child process '%s'.", command);
    OwnedFdPair pair;
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0, pair.fds) < 0)
        return log_debug_errno(errno, "Failed to allocate AF_UNIX socket pair: %m");

    pid_t pid = 0;
    // The child closes its descriptors except its end of the pair, which is named here.
    const int r = safe_fork_full("(cv-vlexec)", nullptr, &pair.fds[1], 1,
                                 FORK_RESET_SIGNALS | FORK_CLOSE_ALL_FDS | FORK_DEATHSIG_SIGTERM |
                                     FORK_REOPEN_LOG | FORK_LOG | FORK_RLIMIT_NOFILE_SAFE,
                                 &pid);
    if (r < 0)
        return log_debug_errno(r, "Failed to spawn process: %m");
    if (r == 0)
        run_service(pair.release(1), command, arguments.get());

    // Until the link has taken over the process ID, an early return has to kill and reap the
    // child.
    OnExit end_child([&] { sigkill_waitp(&pid); });
    // The child's end has to be closed in the parent, or the parent would see no end of the
    // connection when the child exits.
    pair.close(1);
    OwnedVarlink link;
    TRY(new_client(link, OwnedFd(pair.release(0)), AF_UNIX));
    link->child_pid = pid;
    end_child.dismiss();
    varlink_set_state(link.get(), VARLINK_IDLE_CLIENT);
    *ret = link.release();
    return 0;
}

// "unix:/run/a" connects to that socket and "exec:/usr/bin/a" starts that program. A target that
// starts with "@" is accepted for "unix:" alone and skips the path checks, as it names no file;
// with "exec:" it fails as not absolute.
int varlink_connect_url(Varlink **ret, const char *url) {
    check_return(ret, -EINVAL);
    check_return(url, -EINVAL);
    const char *socket_address = startswith(url, "unix:"), *program = startswith(url, "exec:");
    const char *target = socket_address ? socket_address : program;
    if (!target)
        return log_debug_errno(synthetic_errno(EPROTONOSUPPORT), "URL scheme not supported.");
    if (chars_intersect(target, ";?#"))
        return log_debug_errno(synthetic_errno(EPROTONOSUPPORT),
                               "URL parameterization with ';', '?', '#' not supported.");
    if (socket_address && *target == '@')
        return varlink_connect_address(ret, target);
    if (!path_is_absolute(target))
        return log_debug_errno(synthetic_errno(EINVAL), "Specified path not absolute, refusing.");
    // The copy is there because path_simplify() changes the text in place. What is still not
    // normalized afterwards is refused.
    const OwnedString path = TRY_NEW(copy_text(target));
    path_simplify(path.get());
    if (!path_is_normalized(path.get()))
        return log_debug_errno(synthetic_errno(EINVAL), "Specified path is not normalized, refusing.");
    return socket_address ? varlink_connect_address(ret, path.get())
                          : varlink_connect_exec(ret, path.get(), nullptr);
}

int varlink_connect_fd(Varlink **ret, int fd) {
    check_return(ret, -EINVAL);
    check_return(fd >= 0, -EBADF);
    const int r = fd_nonblock(fd, true);
    if (r < 0)
        return log_debug_errno(r, "Failed to make fd %d nonblocking: %m", fd);
    OwnedVarlink link;
    // The link is made without a descriptor and gets fd once nothing can fail any more. On an
    // error the descriptor therefore still belongs to the caller.
    TRY(new_client(link, OwnedFd(), -1));
    link->fd = fd;
    varlink_set_state(link.get(), VARLINK_IDLE_CLIENT);
    *ret = link.release();
    return 0;
}

// Binding the same callback again is allowed, and null removes it. To change to a different one,
// null has to be bound first.
int varlink_bind_reply(Varlink *link, VarlinkReply callback) {
    check_return(link, -EINVAL);
    if (callback && link->reply_callback && callback != link->reply_callback)
        return varlink_log_errno(link, synthetic_errno(EBUSY), "A different callback was already set.");
    link->reply_callback = callback;
    return 0;
}

namespace {
// How the four ways of calling differ. A kind that leaves next at its invalid default expects no
// reply: start_call() then keeps the state and counts nothing.
struct CallKind {
    bool while_awaiting; // further calls may follow before the reply
    const char *mark;    // the member that tells the server
    VarlinkState next = _VARLINK_STATE_INVALID;
};
} // namespace
static constexpr CallKind send_call{true, "oneway"};
static constexpr CallKind invoke_call{true, nullptr, VARLINK_AWAITING_REPLY};
static constexpr CallKind observe_call{false, "more", VARLINK_AWAITING_REPLY_MORE};
static constexpr CallKind synchronous_call{false, nullptr, VARLINK_CALLING};

static int start_call(Varlink *link, const CallKind &kind, const char *method, JsonVariant *parameters) {
    check_return(link, -EINVAL);
    check_return(method, -EINVAL);
    if (link->state == VARLINK_DISCONNECTED)
        return varlink_log_errno(link, synthetic_errno(ENOTCONN), "Not connected.");
    // An idle link takes every kind of call. One that awaits plain replies also takes send and
    // invoke, so several calls can be under way; observe and synchronous calls need the link to
    // themselves.
    if (link->state != VARLINK_IDLE_CLIENT && !(kind.while_awaiting && link->state == VARLINK_AWAITING_REPLY))
        return varlink_log_errno(link, synthetic_errno(EBUSY), "Connection busy.");
    TRY(varlink_sanitize_parameters(link, &parameters));

    OwnedJson message;
    int r = json_build(Out(message),
                       JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("method", method),
                                         JSON_BUILD_PAIR_VARIANT("parameters", parameters),
                                         JSON_BUILD_PAIR_IF(kind.mark, kind.mark, JSON_BUILD_BOOLEAN(true))));
    if (r < 0)
        return varlink_log_errno(link, r, "Failed to build json message: %m");
    // What an earlier synchronous call returned would be taken for the reply to this one.
    if (link->state == VARLINK_IDLE_CLIENT)
        varlink_clear_current(link);
    // State and count change after the message is queued, so a failure leaves the link ready for
    // another call.
    r = varlink_enqueue_json(link, message.get());
    if (r < 0)
        return varlink_log_errno(link, r, "Failed to enqueue json message: %m");

    // Two invokes in a row leave the state at awaiting reply and n_pending at 2. The second finds
    // the state already set and just counts.
    if (kind.next >= 0) {
        if (link->state != kind.next)
            varlink_set_state(link, kind.next);
        link->n_pending++;
    }
    // Marks the start of the wait with a clock that changes of the system time don't move.
    link->timestamp = now(CLOCK_MONOTONIC);
    return 0;
}

int varlink_send(Varlink *link, const char *method, JsonVariant *parameters) {
    return start_call(link, send_call, method, parameters);
}

int varlink_invoke(Varlink *link, const char *method, JsonVariant *parameters) {
    return start_call(link, invoke_call, method, parameters);
}

int varlink_observe(Varlink *link, const char *method, JsonVariant *parameters) {
    return start_call(link, observe_call, method, parameters);
}

// One step of a blocking call. It sleeps without a limit of its own, and just when there was
// nothing to process, so messages already read aren't left lying while it waits.
static int process_or_wait(Varlink *link) {
    return TRY(varlink_process(link)) > 0 ? 1 : varlink_wait(link, USEC_INFINITY);
}

static int call_ended_early(const Varlink *link) {
    if (link->state == VARLINK_PENDING_TIMEOUT)
        return varlink_log_errno(link, synthetic_errno(ETIME), "Connection timed out.");
    return varlink_log_errno(link, synthetic_errno(ECONNRESET), "Connection was closed.");
}

// Returns 1 for every reply, including an error reply; the caller has to look at the error name.
// Both results point into the link's current message. They are borrowed, and the next call that
// starts on the idle link clears them.
int varlink_call(Varlink *link, const char *method, JsonVariant *parameters, JsonVariant **ret_parameters,
                 const char **ret_error_id, VarlinkReplyFlags *ret_flags) {
    TRY(start_call(link, synchronous_call, method, parameters));
    while (link->state == VARLINK_CALLING)
        TRY(process_or_wait(link));
    if (link->state != VARLINK_CALLED)
        return call_ended_early(link);

    // The reply is used up, so the link is free again, but its message is kept for the results
    // below.
    varlink_set_state(link, VARLINK_IDLE_CLIENT);
    link->n_pending--;
    if (ret_parameters)
        *ret_parameters = json_variant_by_key(link->current, "parameters");
    if (ret_error_id)
        *ret_error_id = json_variant_string(json_variant_by_key(link->current, "error"));
    if (ret_flags)
        *ret_flags = {};
    return 1;
}

namespace {
// Shared by varlink_collect() and its callback through the link's userdata while the collection
// runs.
struct VarlinkCollectContext {
    OwnedJson parameters;
    OwnedString error_id;
    VarlinkReplyFlags flags = {};
    int failure = 0; // a reply that couldn't be kept
};
} // namespace

// Called for each reply. Parameters are added to one array, so three replies give an array of
// three elements. An error reply stores its name and not its parameters.
static int collect_callback(Varlink *link, JsonVariant *parameters, const char *error_id,
                            VarlinkReplyFlags flags, void *userdata) {
    auto *context = static_cast<VarlinkCollectContext *>(userdata);
    context->flags = flags;
    if (error_id) {
        context->error_id = copy_text(error_id);
        // The failure is also kept in the context, where the loop in varlink_collect() looks for
        // it after each step.
        return context->failure = context->error_id ? 0 : -ENOMEM;
    }
    const int r = json_variant_append_array(InOut(context->parameters), parameters);
    if (r < 0)
        return context->failure = varlink_log_errno(link, r, "Failed to append JSON object to array: %m");
    return 1;
}

// Returns 1 with the array of all replies, or 0 with the name of an error, in which case what was
// gathered before is dropped. Unlike in varlink_call(), both results belong to the caller.
int varlink_collect(Varlink *link, const char *method, JsonVariant *parameters, JsonVariant **ret_parameters,
                    char **ret_error_id, VarlinkReplyFlags *ret_flags) {
    check_return(link, -EINVAL);
    if (link->state == VARLINK_DISCONNECTED)
        return varlink_log_errno(link, synthetic_errno(ENOTCONN), "Not connected.");
    if (link->state != VARLINK_IDLE_CLIENT)
        return varlink_log_errno(link, synthetic_errno(EBUSY), "Connection busy.");

    const VarlinkReply earlier_callback = link->reply_callback;
    // Refused if the link already has a different callback, so an owner that handles replies
    // itself can't collect on the same link.
    int r = varlink_bind_reply(link, collect_callback);
    if (r < 0)
        return varlink_log_errno(link, r, "Failed to bind collect callback");
    VarlinkCollectContext context;
    void *earlier_userdata = varlink_set_userdata(link, &context);
    // No reply that comes late may find this context, nor pass for the reply to a later call.
    const OnExit unbind([&] {
        // Callback and userdata go back before the link is closed, so that nothing the close sets
        // off can reach the context. This guard is declared after the context and therefore runs
        // before the context is destroyed.
        link->reply_callback = earlier_callback;
        link->userdata = earlier_userdata;
        // Replies are still due when the collection stopped halfway. The link can't be used again
        // then, as they would mix with later ones.
        if (link->n_pending > 0)
            (void) varlink_close(link);
    });

    r = varlink_observe(link, method, parameters);
    if (r < 0)
        return varlink_log_errno(link, r, "Failed to collect varlink method: %m");
    while (link->state == VARLINK_AWAITING_REPLY_MORE) {
        r = TRY(varlink_process(link));
        // Checked before the error name, because a name that couldn't be copied is null and would
        // look like no error at all.
        TRY(context.failure);
        if (context.error_id) {
            if (ret_parameters)
                *ret_parameters = nullptr;
            if (ret_error_id)
                *ret_error_id = context.error_id.release();
            if (ret_flags)
                *ret_flags = context.flags;
            return 0;
        }
        // Waits just when the last step did nothing; otherwise the state is looked at again first.
        if (r == 0)
            TRY(varlink_wait(link, USEC_INFINITY));
    }
    // The loop also ends on a timeout or a lost connection. Then the array is incomplete, and an
    // error is returned instead.
    if (link->state != VARLINK_IDLE_CLIENT)
        return call_ended_early(link);

    if (ret_parameters)
        *ret_parameters = context.parameters.release();
    if (ret_error_id)
        *ret_error_id = nullptr;
    if (ret_flags)
        *ret_flags = context.flags;
    return 1;
}

int varlink_sendb(Varlink *link, const char *method, ...) {
    check_return(link, -EINVAL);
    PARAMETERS_BEHIND(link, method);
    return varlink_send(link, method, parameters.get());
}

int varlink_invokeb(Varlink *link, const char *method, ...) {
    check_return(link, -EINVAL);
    PARAMETERS_BEHIND(link, method);
    return varlink_invoke(link, method, parameters.get());
}

int varlink_observeb(Varlink *link, const char *method, ...) {
    check_return(link, -EINVAL);
    PARAMETERS_BEHIND(link, method);
    return varlink_observe(link, method, parameters.get());
}

int varlink_callb(Varlink *link, const char *method, JsonVariant **ret_parameters, const char **ret_error_id,
                  VarlinkReplyFlags *ret_flags, ...) {
    check_return(link, -EINVAL);
    // The list starts behind ret_flags here, since the results stand in front of it, unlike in the
    // three functions above.
    PARAMETERS_BEHIND(link, ret_flags);
    return varlink_call(link, method, parameters.get(), ret_parameters, ret_error_id, ret_flags);
}

int varlink_collectb(Varlink *link, const char *method, JsonVariant **ret_parameters, char **ret_error_id,
                     VarlinkReplyFlags *ret_flags, ...) {
    check_return(link, -EINVAL);
    PARAMETERS_BEHIND(link, ret_flags);
    return varlink_collect(link, method, parameters.get(), ret_parameters, ret_error_id, ret_flags);
}
