// Questions that somebody else puts to the person: an agent that watches the directory of questions, or the
// boot splash.
#include "basic/files/making-and-removing.h"
#include "basic/files/temporary-files.h"
#include "basic/io/streams.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/net/boot-splash.h"
#include "basic/net/socket-address.h"
#include "basic/net/socket-helpers.h"
#include "basic/process/child-process.h"
#include "basic/process/process-identity.h"
#include "basic/random/random-source.h"
#include "basic/text/unicode-text.h"
#include "fundamental/check.h"
#include "fundamental/owned-bytes.h"
#include "fundamental/result.h"
#include "shared/credentials/credential-names.h"
#include "shared/labels/labelled-files.h"
#include "shared/passwords/password-waiting.h"
#include "shared/process/agent-start.h"

#include <inttypes.h>
#include <string.h>
#include <sys/signalfd.h>
#include <sys/stat.h>
#include <unistd.h>

#define AGENT "/usr/bin/corvane-tty-ask-password-agent"

// ---- The protocol of agents: a file with the question, a socket for the answer ----

namespace {

// Everything that stands in the directory for as long as the question is open.
class PublishedQuestion {
public:
    PublishedQuestion() = default;
    // The destructor removes files by name, so a copy would remove them while the original still
    // needs them.
    PublishedQuestion(const PublishedQuestion &) = delete;
    ~PublishedQuestion();

    // Must come before publish(), which writes the socket's path into the question.
    int open_socket();
    int publish(const char *message, const char *icon, const char *id, usec_t until, AskPasswordFlags flags);
    int socket() const { return socket_.get(); }

private:
    OwnedFd socket_;
    // An empty path here or below means that there is nothing to remove, so each is filled only
    // while its file exists or is being made.
    struct sockaddr_un address_ = {};
    char written_[sizeof PASSWORD_QUESTIONS "/tmp.XXXXXX"] = "",
                                            final_[sizeof PASSWORD_QUESTIONS "/ask.XXXXXX"] = "";
};

} // namespace

PublishedQuestion::~PublishedQuestion() {
    const char *const paths[] = {address_.sun_path, written_, final_};
    for (const char *path : paths)
        if (*path)
            (void) unlink(path);
}

// Binds a datagram socket under a random name. Until bind() succeeds the address stays in a local
// variable, so that the destructor can't remove a file that this object didn't make.
int PublishedQuestion::open_socket() {
    socket_.reset(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!socket_)
        return -errno;
    struct sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    snprintf(address.sun_path, sizeof address.sun_path, PASSWORD_QUESTIONS "/sck.%" PRIx64, random_u64());
    // Leaves 0777 & ~0177 = 0600 for the socket's file. The mask belongs to the whole process, so
    // it is put back before any error is returned.
    const mode_t old_mask = umask(0177);
    const int r = bind(socket_.get(), reinterpret_cast<const struct sockaddr *>(&address), sizeof address) < 0
                      ? -errno
                      : 0;
    umask(old_mask);
    TRY(r);
    address_ = address;
    const int on = 1;
    // Makes the kernel attach the sender's credentials to each packet; receive_answer() ignores
    // packets without them.
    return setsockopt(socket_.get(), SOL_SOCKET, SO_PASSCRED, &on, sizeof on) < 0 ? -errno : 0;
}

// A line of the question; a line break in the text would begin another, and agents show it at terminals.
static void write_line(FILE *f, const char *name, const char *text) {
    if (!text)
        return;
    fprintf(f, "%s=", name);
    while (*text) {
        // Yields the length of a control character at this place, or 0 for anything else. A whole
        // control character becomes one space, so "a\nb" is written as "a b"; other text is copied
        // byte by byte.
        const size_t control = utf8_control_size(text);
        fputc(control ? ' ' : *text, f);
        text += control ?: 1;
    }
    fputc('\n', f);
}

// Writes the question under a temporary name and renames it when complete, because agents look for
// names that begin with "ask." and must not read half a file.
int PublishedQuestion::publish(const char *message, const char *icon, const char *id, usec_t until,
                               AskPasswordFlags flags) {
    strcpy(written_, PASSWORD_QUESTIONS "/tmp.XXXXXX");
    OwnedStream f;
    const int r = fmkostemp_safe(written_, "w", Out(f));
    if (r < 0) {
        // No file was made, so the destructor must not look for one.
        written_[0] = 0;
        return r;
    }
    // Temporary files start out readable by their owner only, but agents of other users have to
    // read the question.
    if (fchmod(fileno(f.get()), 0644) < 0)
        return -errno;
    // NotAfter=0 tells agents that the question has no time limit.
    fprintf(f.get(), "[Ask]\nPID=%i\nSocket=%s\nAcceptCached=%i\nEcho=%i\nNotAfter=%" PRIu64 "\nSilent=%i\n",
            getpid_cached(), address_.sun_path, !!(flags & ASK_PASSWORD_CACHED_OK),
            !!(flags & ASK_PASSWORD_SHOW_INPUT), until == USEC_INFINITY ? 0 : until,
            !!(flags & ASK_PASSWORD_NO_FEEDBACK));
    write_line(f.get(), "Message", message);
    write_line(f.get(), "Icon", icon);
    write_line(f.get(), "Id", id);
    // Write errors surface here, before the rename can show an incomplete question.
    TRY(fflush_and_check(f.get()));
    char final_name[sizeof final_];
    strcpy(final_name, written_);
    // Both names have the same length, so three bytes turn "tmp.Ab12Cd" into "ask.Ab12Cd" and keep
    // the random part.
    memcpy(final_name + strlen(PASSWORD_QUESTIONS "/"), "ask", 3);
    if (rename(written_, final_name) < 0)
        return -errno;
    strcpy(final_, final_name);
    written_[0] = 0;
    return 0;
}

static int ignore(const char *why) {
    log_debug("%s", why);
    return 0;
}

// 1 with an answer, 0 for what is to be ignored.
static int receive_answer(int fd, strv *ret) {
    // One byte for the leading '+' and the rest for the passwords.
    char packet[PASSWORD_SIZE_MAX + 1];
    const OnExit wipe([&] { explicit_bzero(packet, sizeof packet); });
    struct iovec iov = {packet, sizeof packet};
    // Leaves room for the most descriptors that a packet can carry besides the credentials, so
    // that they all arrive and can be closed below.
    alignas(struct cmsghdr) char
        control[CMSG_SPACE(sizeof(struct ucred)) + CMSG_SPACE(SCM_RIGHTS_MAX * sizeof(int))];
    struct msghdr message = {};
    message.msg_iov = &iov;
    message.msg_iovlen = 1;
    message.msg_control = control;
    message.msg_controllen = sizeof control;
    const ssize_t size = recvmsg_safe(fd, &message, 0);
    if (size == -EAGAIN || size == -EINTR)
        return 0;
    if (size == -EXFULL)
        return ignore("Got message with truncated control data, ignoring.");
    TRY(static_cast<int>(size));
    // Nobody wants descriptors here, and any that a sender passes along would otherwise stay open
    // in this process.
    cmsg_close_all(&message);

    if (size == 0)
        return ignore("Message too short");
    // The packet was longer than the buffer and its end is lost, so it can't be used as a
    // password.
    if (message.msg_flags & MSG_TRUNC)
        return ignore("Invalid packet");
    struct ucred sender;
    if (!cmsg_find_and_copy_data(&message, SOL_SOCKET, SCM_CREDENTIALS, &sender, sizeof sender))
        return ignore("Received message without credentials. Ignoring.");
    // Only root may answer. Anyone else's packet is dropped and the question stays open.
    if (sender.uid != 0)
        return ignore("Got request from unprivileged user. Ignoring.");
    // The agent reports that the person has cancelled, which ends the question.
    if (packet[0] == '-')
        return -ECANCELED;
    if (packet[0] != '+')
        return ignore("Invalid packet");
    // After the '+' come passwords separated by zero bytes: "+one\0two\0" gives two. A '+' alone
    // means a single empty password, not an empty list.
    OwnedSecrets passwords(size == 1
                               ? strv_new("").release()
                               : strv_parse_nulstr_full(packet + 1, static_cast<size_t>(size) - 1, false));
    if (!passwords)
        return -ENOMEM;
    *ret = passwords.release();
    return 1;
}

int ask_password_agent(const char *message, const char *icon, const char *id, const char *key_name,
                       usec_t until, AskPasswordFlags flags, char ***ret) {
    check(ret);
    if (flags & ASK_PASSWORD_FORBID_AGENT)
        return -EUNATCH;
    // These signals end the question, and the process only after its files are gone.
    sigset_t ending, old_mask;
    sigemptyset(&ending);
    sigaddset(&ending, SIGINT);
    sigaddset(&ending, SIGTERM);
    check(pthread_sigmask(SIG_BLOCK, &ending, &old_mask) == 0);
    // Declared before the published question and therefore run after its destructor, so a signal
    // that is still pending strikes only when the files are gone.
    const OnExit restore([&] { check(pthread_sigmask(SIG_SETMASK, &old_mask, nullptr) == 0); });

    TRY(mkdir_p_label(PASSWORD_QUESTIONS, 0755));
    WaitingQuestion question = {
        .until = until, .flag_file = nullptr, .key_name = key_name, .flags = flags, .changes{}};
    // An answer that is already in the cache ends the matter before anything is published.
    if (TRY(question.watch_cache(ret)) > 0)
        return 0;
    const OwnedFd signals(signalfd(-1, &ending, SFD_NONBLOCK | SFD_CLOEXEC));
    if (!signals)
        return -errno;
    // The socket is bound before the question appears, so even the quickest agent finds it.
    PublishedQuestion published;
    TRY(published.open_socket());
    TRY(published.publish(message, icon, id, until, flags));
    for (;;) {
        struct pollfd fds[3] = {{.fd = published.socket(), .events = POLLIN, .revents = 0},
                                {.fd = signals.get(), .events = POLLIN, .revents = 0},
                                {}};
        if (TRY(question.wait(fds, 3, ret)) > 0)
            return 0;
        // Looked at before the socket, so a signal wins over an answer that arrives at the same
        // moment.
        if (fds[1].revents) {
            (void) flush_fd(signals.get()); // it has done its work
            return -EINTR;
        }
        // Any event other than plain readability means that the socket is broken, and waiting on
        // would spin.
        if (fds[0].revents && fds[0].revents != POLLIN)
            return -EIO;
        // Ignored packets give 0 and the loop waits for the next one.
        if (fds[0].revents && TRY(receive_answer(published.socket(), ret)) > 0) {
            add_to_keyring_and_log(key_name, flags, *ret);
            return 0;
        }
    }
}

// ---- The boot splash ----

constexpr char SPLASH_NO_ANSWER = 5, SPLASH_ANSWER = 2, SPLASH_ANSWERS = 9;

static int send_to_splash(int fd, const char *message, bool cached) {
    // The length 2 includes the closing zero byte.
    if (cached)
        return loop_write_full(fd, "c", 2, USEC_INFINITY);
    // The size byte also counts the closing zero, so at most 254 bytes of text fit. A longer text
    // is cut there, then moved back while the cut would fall inside a UTF-8 character: if one
    // covers bytes 253 to 255, only the first 253 bytes are sent.
    size_t length = strlen(message);
    if (length >= UINT8_MAX) // there is one byte for the size
        for (length = UINT8_MAX - 1; length > 0 && (message[length] & 0xc0) == 0x80;)
            length--;
    // "PIN:" is sent as '*', 2, 5, the four letters and a zero, 8 bytes in all. The initializer
    // supplies the zero.
    char request[3 + UINT8_MAX] = {'*', 2, static_cast<char>(length + 1)};
    memcpy(request + 3, message, length);
    return loop_write_full(fd, request, 3 + length + 1, USEC_INFINITY);
}

// 1 with an answer, 0 when more has to come, -ENOENT when there is none.
static int read_splash_answer(const char *received, size_t size, strv *ret) {
    if (received[0] == SPLASH_NO_ANSWER)
        return -ENOENT;
    if (received[0] != SPLASH_ANSWER && received[0] != SPLASH_ANSWERS)
        return -EIO;
    uint32_t length;
    if (size < 1 + sizeof length)
        return 0;
    memcpy(&length, received + 1, sizeof length);
    // Type, length and content must fit the caller's buffer of PASSWORD_SIZE_MAX bytes, or the
    // answer could never become complete.
    if (length > PASSWORD_SIZE_MAX - 1 - sizeof length)
        return -EIO;
    // With a length of 7 the answer is 1 + 4 + 7 = 12 bytes; after 9 of them there is more to wait
    // for.
    if (size < 1 + sizeof length + length)
        return 0;
    *ret = strv_parse_nulstr_full(received + 1 + sizeof length, length, false);
    return *ret ? 1 : -ENOMEM;
}

int ask_password_plymouth(const char *message, usec_t until, AskPasswordFlags flags, const char *flag_file,
                          char ***ret) {
    check(ret);
    message = message ? message : "Password:";
    bool cached = flags & ASK_PASSWORD_CACHED_OK;
    WaitingQuestion question = {
        .until = until, .flag_file = flag_file, .key_name = nullptr, .flags = flags, .changes{}};
    TRY(question.watch_flag_file());
    const OwnedFd fd(TRY(plymouth_connect(SOCK_NONBLOCK)));
    TRY(send_to_splash(fd.get(), message, cached));

    char received[PASSWORD_SIZE_MAX];
    const OnExit wipe([&] { explicit_bzero(received, sizeof received); });
    // Bytes gather in the buffer across reads until read_splash_answer() finds a whole answer or
    // an error.
    for (size_t size = 0;;) {
        struct pollfd fds[2] = {{.fd = fd.get(), .events = POLLIN, .revents = 0}, {}};
        TRY(question.wait(fds, 2, ret));
        const ssize_t n = read(fd.get(), received + size, sizeof received - size);
        // The wait can end without data from the splash, and the descriptor doesn't block, so this
        // just waits again.
        if (n < 0 && (errno == EAGAIN || errno == EINTR))
            continue;
        if (n <= 0)
            return n < 0 ? -errno : -EIO;
        size += static_cast<size_t>(n);
        const int r = read_splash_answer(received, size, ret);
        // The splash has no remembered password, so the person is asked over the same connection.
        // The buffer starts afresh, or the old reply would be read again.
        if (r == -ENOENT && cached) {
            cached = false;
            size = 0;
            TRY(send_to_splash(fd.get(), message, false));
        } else if (r != 0) {
            return r < 0 ? r : 0;
        }
    }
}

// ---- Which way to ask ----

static int password_from_credential(const char *name, strv *ret) {
    SecretBytes content;
    TRY(read_credential(name, Out(content.data), &content.size));
    *ret = strv_parse_nulstr_full(static_cast<const char *>(content.data.get()), content.size, false);
    return *ret ? 0 : -ENOMEM;
}

int ask_password_auto(const char *message, const char *icon, const char *id, const char *key_name,
                      const char *credential_name, usec_t until, AskPasswordFlags flags, char ***ret) {
    check(ret);
    if (credential_name && !(flags & ASK_PASSWORD_FORBID_CREDENTIAL)) {
        const int r = password_from_credential(credential_name, ret);
        // Only these two errors let the search go on to the person. Success and any other error
        // are final.
        if (r != -ENXIO && r != -ENOENT)
            return r;
    }
    const bool at_terminal = !(flags & ASK_PASSWORD_FORBID_TTY) && isatty(STDIN_FILENO);
    if (at_terminal)
        return ask_password_tty(-EBADF, message, key_name, until, flags, nullptr, ret);
    if (!(flags & ASK_PASSWORD_FORBID_AGENT))
        return ask_password_agent(message, icon, id, key_name, until, flags, ret);
    // Reached only when neither terminal nor agent may be used. Those two get the key name and
    // flags themselves, so the cache isn't consulted here for them.
    if (key_name && flags & ASK_PASSWORD_CACHED_OK) {
        const int r = ask_password_keyring(key_name, flags, ret);
        if (r != -ENOKEY)
            return r;
    }
    return -EUNATCH;
}

// ---- The terminal agent of this process ----

static pid_t agent_pid = 0;

// Returns 1 when it has started an agent and 0 when one is already running or standard input is no
// terminal. At most one agent is remembered, in agent_pid.
int ask_password_agent_open(void) {
    if (agent_pid > 0 || !isatty(STDIN_FILENO))
        return 0;
    if (!is_main_thread())
        return -EPERM;
    const int r = fork_agent("(cv-askpwagent)", nullptr, 0, &agent_pid, AGENT, AGENT, "--watch", nullptr);
    return r < 0 ? log_error_errno(r, "Failed to fork TTY ask password agent: %m") : 1;
}

int ask_password_agent_open_if_enabled(BusTransport transport, bool ask_password) {
    return transport == BUS_TRANSPORT_LOCAL && ask_password ? ask_password_agent_open() : 0;
}

void ask_password_agent_close(void) {
    if (agent_pid <= 0)
        return;
    const pid_t pid = agent_pid;
    // Forgotten before the wait, so a second call does nothing and ask_password_agent_open() can
    // start a new agent.
    agent_pid = 0;
    (void) sigterm_wait(pid);
}
