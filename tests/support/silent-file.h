/*
 * Mounts a FUSE file system that consists of one file, and forks a server that answers only what
 * is needed to mount and open it. Closing the file makes the kernel send a flush, which gets no
 * answer, so close() hangs as long as the server lives. The destructor therefore kills the server
 * first; fd is closed after that, as members go after the destructor's body.
 */
#pragma once
// A file whose close() never returns while the test runs, as on a file system that somebody's program serves.
#include "basic/io/descriptor.h"

#include <fcntl.h>
#include <linux/fuse.h>
#include <signal.h>
#include <string>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

class SilentFile {
public:
    // Needs a mount namespace of its own, and the right to mount there.
    explicit SilentFile(const std::string &place, uid_t mounter = 0) {
        const OwnedFd device(::open("/dev/fuse", O_RDWR | O_CLOEXEC));
        // The mount needs a regular file to lie on, because rootmode=100000 is the octal mode of
        // one.
        const OwnedFd below(creat(place.c_str(), 0600));
        const std::string options =
            "rootmode=100000,group_id=0,allow_other,user_id=" + std::to_string(mounter) +
            ",fd=" + std::to_string(device.get());
        // On failure fd stays empty and server_ 0, so the destructor has nothing to end.
        if (!device || mount("silent", place.c_str(), "fuse", MS_NOSUID | MS_NODEV, options.c_str()) < 0)
            return;
        server_ = fork();
        if (server_ == 0)
            serve(device.get());
        // Returns only when the child has answered the questions for the start and the opening, so
        // the fork has to come first.
        fd.reset(::open(place.c_str(), O_RDONLY | O_CLOEXEC));
    }
    ~SilentFile() {
        if (server_ > 0) {
            kill(server_, SIGKILL);
            waitpid(server_, nullptr, 0);
        }
    }

    OwnedFd fd;

private:
    template <class Answer> static void answer(int device, uint64_t question, const Answer &body) {
        // Header and body leave in a single write, since the kernel takes each write as one whole
        // answer. The number of the question tells it which request is meant.
        struct {
            fuse_out_header header;
            Answer body;
        } const whole = {{sizeof whole, 0, question}, body};
        (void) !write(device, &whole, sizeof whole);
    }

    [[noreturn]] static void serve(int device) {
        alarm(100); // or nothing could end a test that fails
        alignas(fuse_in_header) static char question[1 << 17];
        while (read(device, question, sizeof question) > 0) {
            const auto *const header = reinterpret_cast<const fuse_in_header *>(question);
            // The kernel holds other requests back until this one is answered.
            if (header->opcode == FUSE_INIT) {
                fuse_init_out facts = {};
                facts.major = FUSE_KERNEL_VERSION;
                facts.minor = FUSE_KERNEL_MINOR_VERSION;
                facts.max_write = 4096;
                answer(device, header->unique, facts);
            } else if (header->opcode == FUSE_OPEN)
                answer(device, header->unique, fuse_open_out{});
            else if (header->opcode == FUSE_STATFS)
                answer(device, header->unique, fuse_statfs_out{});
        }
        _exit(0);
    }

    pid_t server_ = 0;
};
