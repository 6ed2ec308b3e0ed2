#pragma once
// File descriptors: ownership, closing, moving, and their flags.
// A negative number is no descriptor; the empty value is -EBADF, which every function that closes returns.
#include "fundamental/api.h"

#include <errno.h>
#include <fcntl.h>
#include <stddef.h>
#include <stdint.h>
#include <sys/types.h>

struct msghdr;

CV_API_BEGIN
// Closing keeps errno. Closing a number that isn't open is a programming error.
int safe_close(int fd);
int close_nointr(int fd);
void safe_close_pair(int pair[2]);
void close_many(const int fds[], size_t n);
void close_many_unset(int fds[], size_t n);
void close_many_and_free(int *fds, size_t n);
// Closes every descriptor that a received message carries.
void cmsg_close_all(struct msghdr *message);
bool fd_in_set(int fd, const int fds[], size_t n);

// Gives standard input, output and error a number above them. Stays as it is when that fails.
int fd_move_above_stdio(int fd);
// Makes one descriptor the other and closes the first. A negative cloexec keeps the flag.
int move_fd(int from, int to, int cloexec);
// Installs the three standard descriptors; a negative one becomes /dev/null. Takes all three over.
int rearrange_stdio(int input, int output, int error);

int fd_nonblock(int fd, bool on);
int fd_cloexec(int fd, bool on);
// 1 when any was handled, 0 when there was none, else the first failure.
int fd_cloexec_many(const int fds[], size_t n, bool on);
int fd_is_opath(int fd);

// Like openat(), and says whether this call made the file.
int openat_report_new(int dir_fd, const char *path, int flags, mode_t mode, bool *ret_newly_created);
int fd_get_diskseq(int fd, uint64_t *ret);

// The access mode of open flags: "ro", "wo" or "rw".
const char *accmode_to_string(int flags);
// Whether a descriptor may bear this name when it is passed on to a service.
bool fdname_is_valid(const char *name);
CV_API_END

// One descriptor, closed on every way out.
class OwnedFd {
public:
    constexpr OwnedFd() = default;
    constexpr explicit OwnedFd(int fd) : fd_(fd) {}
    OwnedFd(OwnedFd &&other) : fd_(other.release()) {}
    OwnedFd &operator=(OwnedFd &&other) {
        reset(other.release());
        return *this;
    }
    ~OwnedFd() { reset(); }

    int get() const { return fd_; }
    explicit operator bool() const { return fd_ >= 0; }

    // Hands the descriptor over: the caller closes it from now on.
    [[nodiscard]] int release() {
        const int fd = fd_;
        fd_ = -EBADF;
        return fd;
    }
    void reset(int fd = -EBADF) {
        const int old = fd_;
        fd_ = fd;
        if (old >= 0)
            safe_close(old);
    }

private:
    friend int *Out(OwnedFd &owned);
    friend int *InOut(OwnedFd &owned);
    int fd_ = -EBADF;
};

// For a function that writes a new descriptor on success.
inline int *Out(OwnedFd &owned) {
    owned.reset();
    return &owned.fd_;
}

// For a function that takes the descriptor over or replaces it.
inline int *InOut(OwnedFd &owned) { return &owned.fd_; }

// Both ends of a pipe or a pair of sockets: OwnedFdPair ends; pipe2(ends.fds, O_CLOEXEC);
struct OwnedFdPair {
    int fds[2] = {-EBADF, -EBADF};

    constexpr OwnedFdPair() = default;
    OwnedFdPair(const OwnedFdPair &) = delete;
    ~OwnedFdPair() { safe_close_pair(fds); }
    int operator[](int end) const { return fds[end]; }
    void close(int end) { fds[end] = safe_close(fds[end]); }
    [[nodiscard]] int release(int end) {
        const int fd = fds[end];
        fds[end] = -EBADF;
        return fd;
    }
};
