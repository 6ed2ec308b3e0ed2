#include "basic/random/random-source.h"

#include "basic/files/line-reading.h"
#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/sha256-digest.h"

#include <linux/random.h>
#include <poll.h>
#include <string.h>
#include <sys/auxv.h>
#include <sys/ioctl.h>
#include <sys/random.h>
#include <unistd.h>

static OwnedFd open_device(const char *path, int access) {
    return OwnedFd(open(path, access | O_CLOEXEC | O_NOCTTY));
}

// Fills as much of the buffer as the kernel gives at once, and returns how much is left.
static size_t fill_from_kernel(uint8_t *&at, size_t left) {
    static bool have_getrandom = true, have_insecure_mode = true;
    while (left > 0 && have_getrandom) {
        // The insecure mode gives bytes early in the boot, too, when the pool isn't initialised yet.
        const unsigned flags = have_insecure_mode ? GRND_INSECURE : GRND_NONBLOCK;
        const ssize_t n = getrandom(at, left, flags);
        if (n > 0)
            at += n, left -= n;
        else if (n < 0 && errno == EINVAL && flags == GRND_INSECURE)
            have_insecure_mode = false;
        else if (n < 0 && ERRNO_IS_NOT_SUPPORTED(errno))
            have_getrandom = false;
        else
            break;
    }
    return left;
}

// For systems without any source: hashes what differs between calls, threads, processes and boots.
static void fill_from_hashes(uint8_t *at, size_t left) {
    static thread_local uint64_t n_calls;
    struct {
        char label[32];
        uint64_t call, block;
        usec_t monotonic, realtime;
        pid_t pid, tid;
        uint8_t start_bytes[16];
    } record = {{}, n_calls++, 0, now(CLOCK_MONOTONIC), now(CLOCK_REALTIME), getpid(), gettid(), {}};
    static_assert(sizeof record == 88);
    memcpy(record.label, "corvane fallback random bytes v1", sizeof record.label);
    if (const auto *start_bytes = reinterpret_cast<const void *>(getauxval(AT_RANDOM)))
        memcpy(record.start_bytes, start_bytes, sizeof record.start_bytes);

    for (; left > 0; record.block++) {
        uint8_t digest[SHA256_DIGEST_SIZE];
        sha256_direct(&record, sizeof record, digest);
        const size_t n = left < sizeof digest ? left : sizeof digest;
        memcpy(at, digest, n);
        at += n, left -= n;
    }
}

// Neither logs nor makes hash maps: both may ask for random bytes.
void random_bytes(void *buffer, size_t size) {
    check(buffer || size == 0);
    uint8_t *at = static_cast<uint8_t *>(buffer);
    size = fill_from_kernel(at, size);
    if (size == 0)
        return;
    const OwnedFd device = open_device("/dev/urandom", O_RDONLY);
    if (!device || loop_read_exact(device.get(), at, size, false) < 0)
        fill_from_hashes(at, size);
}

static int wait_for_pool() {
    static bool ready = false;
    if (ready)
        return 0;
    const OwnedFd device = open_device("/dev/random", O_RDONLY);
    if (!device)
        return -errno;
    TRY(fd_wait_for_event(device.get(), POLLIN, USEC_INFINITY));
    ready = true;
    return 0;
}

int crypto_random_bytes(void *buffer, size_t size) {
    check(buffer || size == 0);
    static bool have_getrandom = true;
    uint8_t *at = static_cast<uint8_t *>(buffer);
    while (size > 0 && have_getrandom) {
        const ssize_t n = getrandom(at, size, 0);
        if (n == 0)
            return -EIO;
        if (n > 0)
            at += n, size -= n;
        else if (ERRNO_IS_NOT_SUPPORTED(errno))
            have_getrandom = false;
        else
            return -errno;
    }
    if (size == 0)
        return 0;

    TRY(wait_for_pool());
    const OwnedFd device = open_device("/dev/urandom", O_RDONLY);
    return device ? loop_read_exact(device.get(), at, size, false) : -errno;
}

uint64_t random_u64_range(uint64_t max) {
    if (max == 1)
        return 0;
    uint64_t value;
    do
        random_bytes(&value, sizeof value);
    while (max > 0 && value >= UINT64_MAX - UINT64_MAX % max); // beyond, some results would come more often
    return max > 0 ? value % max : value;
}

size_t random_pool_size(void) {
    constexpr size_t min = 32, max = 10 * 1024 * 1024;
    OwnedString line;
    if (const int r = read_one_line_file("/proc/sys/kernel/random/poolsize", Out(line)); r < 0) {
        log_debug_errno(r, "Failed to read pool size from kernel: %m");
        return min;
    }
    unsigned n_bits;
    if (safe_atou(line.get(), &n_bits) < 0) {
        log_debug("Failed to parse pool size: %s", line.get());
        return min;
    }
    const size_t size = n_bits / 8;
    return size < min ? min : size > max ? max : size;
}

int random_write_entropy(int fd, const void *seed, size_t size, bool credit) {
    check(seed || size == 0);
    if (size == 0)
        return 0;
    if (credit && size >= 256 * 1024 * 1024)
        return -EOVERFLOW;

    OwnedFd opened;
    if (fd < 0) {
        opened = open_device("/dev/urandom", O_WRONLY);
        if (!opened)
            return -errno;
        fd = opened.get();
    }
    if (!credit) {
        TRY(loop_write(fd, seed, size));
        return 1;
    }

    // Erased when it is freed: whoever knows the seed knows what the pool gives next.
    const Owned<rand_pool_info, erase_and_free> info(
        static_cast<rand_pool_info *>(malloc(sizeof(rand_pool_info) + size)));
    if (!info)
        return -ENOMEM;
    info->entropy_count = static_cast<int>(size * 8);
    info->buf_size = static_cast<int>(size);
    memcpy(info->buf, seed, size);
    return ioctl(fd, RNDADDENTROPY, info.get()) < 0 ? -errno : 1;
}
