/*
 * Talks to the kernel's autofs control device by ioctls that carry one common block, Request.
 * open_dev_autofs opens the device once and keeps it in the manager. open_ioctl_fd then gets a
 * descriptor for one mount point, which the calls for protocol, timeout, answers and expiry take
 * beside that of the device.
 */
#include "core/unit-types/autofs.h"

#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/labels/labelled-files.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

static constexpr char DEVICE[] = "/dev/autofs";

// The kernel's own header for this device isn't C++.
struct Request {
    // The caller states the interface version it speaks, and the kernel writes its own back, which
    // open_dev_autofs logs.
    uint32_t major = 1, minor = 0;
    uint32_t size = sizeof(Request);
    int32_t ioctl_fd;
    union {
        uint32_t words[2] = {}; // version, token, device, …
        uint64_t seconds;
    };
};
// The kernel reads this block byte by byte, and its size is part of the ioctl numbers, too: four
// fields of 4 bytes and a union of 8 make 24.
static_assert(sizeof(Request) == 24);

static constexpr unsigned long VERSION = _IOWR(0x93, 0x71, Request), PROTOCOL = _IOWR(0x93, 0x72, Request),
                               SUB_PROTOCOL = _IOWR(0x93, 0x73, Request),
                               OPEN_MOUNT = _IOWR(0x93, 0x74, Request), READY = _IOWR(0x93, 0x76, Request),
                               FAIL = _IOWR(0x93, 0x77, Request), TIMEOUT = _IOWR(0x93, 0x7a, Request),
                               EXPIRE = _IOWR(0x93, 0x7c, Request);

static int issue(int dev_autofs_fd, unsigned long code, Request *block) {
    return ioctl(dev_autofs_fd, code, block) < 0 ? -errno : 0;
}

bool automount_supported() {
    // -1 means that nobody has asked yet; later calls reuse the first answer.
    static int supported = -1;
    if (supported < 0)
        supported = access(DEVICE, F_OK) >= 0;
    return supported;
}

int open_dev_autofs(Manager *m) {
    check(m);
    if (m->dev_autofs_fd >= 0)
        return m->dev_autofs_fd;
    (void) label_fix_full(AT_FDCWD, DEVICE, DEVICE, LabelFixFlags{});
    OwnedFd fd(open(DEVICE, O_CLOEXEC | O_RDONLY));
    if (fd.get() < 0)
        return log_error_errno(errno, "Failed to open /dev/autofs: %m");
    Request block = {.ioctl_fd = -1};
    // The descriptor goes to the manager after this has succeeded; until then fd closes it on any
    // return.
    const int r = issue(fd.get(), VERSION, &block);
    if (r < 0)
        return log_error_errno(r, "Failed to issue AUTOFS_DEV_IOCTL_VERSION ioctl: %m");
    log_debug("Autofs kernel version %u.%u", block.major, block.minor);
    return m->dev_autofs_fd = fd.release();
}

int open_ioctl_fd(int dev_autofs_fd, const char *where, dev_t devid) {
    check(dev_autofs_fd >= 0 && where);
    const size_t path_size = strlen(where) + 1;
    // The path follows the block directly, with its zero byte: "/mnt" needs 24 + 5 = 29 bytes, and
    // size has to say so.
    OwnedBlock<Request> block(TRY_NEW(static_cast<Request *>(malloc(sizeof(Request) + path_size))));
    *block = {.size = static_cast<uint32_t>(sizeof(Request) + path_size), .ioctl_fd = -1};
    // The device number tells the wanted autofs from other mounts stacked on the same path.
    block->words[0] = static_cast<uint32_t>(devid);
    memcpy(block.get() + 1, where, path_size);
    TRY(issue(dev_autofs_fd, OPEN_MOUNT, block.get()));
    if (block->ioctl_fd < 0)
        return -EIO;
    (void) fd_cloexec(block->ioctl_fd, true);
    return block->ioctl_fd;
}

int autofs_protocol(int dev_autofs_fd, int ioctl_fd) {
    Request version = {.ioctl_fd = ioctl_fd}, sub_version = {.ioctl_fd = ioctl_fd};
    TRY(issue(dev_autofs_fd, PROTOCOL, &version));
    TRY(issue(dev_autofs_fd, SUB_PROTOCOL, &sub_version));
    log_debug("Autofs protocol version %u.%u", version.words[0], sub_version.words[0]);
    return 0;
}

int autofs_set_timeout(int dev_autofs_fd, int ioctl_fd, usec_t timeout) {
    Request block = {.ioctl_fd = ioctl_fd};
    // The kernel counts in seconds, so parts are rounded up: 1.5 s becomes 2. Infinity becomes 0,
    // which turns expiry off.
    block.seconds = timeout == USEC_INFINITY ? 0 : timeout / USEC_PER_SEC + (timeout % USEC_PER_SEC != 0);
    return issue(dev_autofs_fd, TIMEOUT, &block);
}

int autofs_send_ready(int dev_autofs_fd, int ioctl_fd, uint32_t token, int status) {
    check(dev_autofs_fd >= 0 && ioctl_fd >= 0);
    Request block = {.ioctl_fd = ioctl_fd};
    block.words[0] = token;
    block.words[1] = static_cast<uint32_t>(status);
    // The token names the waiting request; the status in the second word matters to FAIL alone.
    return issue(dev_autofs_fd, status == 0 ? READY : FAIL, &block);
}

int asynchronous_expire(int dev_autofs_fd, int ioctl_fd) {
    check(dev_autofs_fd >= 0 && ioctl_fd >= 0);
    const int keep[] = {dev_autofs_fd, ioctl_fd};
    // EXPIRE blocks until the unmount request it causes is answered, and the manager is the one to
    // answer, so a child has to wait instead. The parent returns 1 here.
    if (TRY(safe_fork_full("(cv-expire)", nullptr, keep, 2,
                           FORK_RESET_SIGNALS | FORK_CLOSE_ALL_FDS | FORK_REOPEN_LOG, nullptr)) > 0)
        return 1;
    for (;;) {
        Request block = {.ioctl_fd = ioctl_fd};
        const int r = issue(dev_autofs_fd, EXPIRE, &block);
        // One call expires one mount at most, so it is repeated until the kernel has no more.
        if (r == 0)
            continue;
        if (r != -EAGAIN) // nothing is left
            log_warning_errno(r, "Failed to expire automount, ignoring: %m");
        _exit(EXIT_SUCCESS);
    }
}
