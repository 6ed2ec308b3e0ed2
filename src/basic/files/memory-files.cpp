#include "basic/files/memory-files.h"

#include "basic/io/descriptor.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"

#include <sys/prctl.h>
#include <sys/stat.h>
#include <unistd.h>

int memfd_create_wrapper(const char *name, unsigned flags) {
    int fd = memfd_create(name, flags);
    // Kernels before 6.3 don't know these two.
    if (fd < 0 && errno == EINVAL && (flags & (MFD_EXEC | MFD_NOEXEC_SEAL)))
        fd = memfd_create(name, flags & ~(MFD_EXEC | MFD_NOEXEC_SEAL));
    return fd < 0 ? -errno : fd;
}

int memfd_new(const char *name) {
    OwnedString own_name;
    if (!name) {
        char thread[17] = {};
        check(prctl(PR_GET_NAME, thread) >= 0);
        if (is_empty(thread)) {
            name = "cv";
        } else {
            const OwnedString escaped = TRY_NEW(OwnedString(utf8_escape_invalid(thread)));
            own_name = TRY_NEW(strjoin("cv-", escaped.get()));
            name = own_name.get();
        }
    }
    return memfd_create_wrapper(name, MFD_CLOEXEC | MFD_ALLOW_SEALING | MFD_NOEXEC_SEAL);
}

int memfd_new_and_map(const char *name, size_t size, void **ret) {
    check(size > 0);
    OwnedFd fd(TRY(memfd_new(name)));
    TRY(memfd_set_size(fd.get(), size));
    TRY(memfd_map(fd.get(), 0, size, ret));
    return fd.release();
}

int memfd_new_and_seal(const char *name, const void *data, size_t size) {
    check(data || size == 0);
    OwnedFd fd(TRY(memfd_new(name)));
    if (size > 0) {
        const ssize_t written = write(fd.get(), data, size);
        if (written < 0)
            return -errno;
        if (static_cast<size_t>(written) != size)
            return -EIO;
        if (lseek(fd.get(), 0, SEEK_SET) < 0)
            return -errno;
    }
    TRY(memfd_set_sealed(fd.get()));
    return fd.release();
}

int memfd_add_seals(int fd, unsigned seals) {
    check(fd >= 0);
    return fcntl(fd, F_ADD_SEALS, seals) < 0 ? -errno : 0;
}

int memfd_get_seals(int fd, unsigned *ret) {
    check(fd >= 0);
    const int seals = fcntl(fd, F_GET_SEALS);
    if (seals < 0)
        return -errno;
    if (ret)
        *ret = static_cast<unsigned>(seals);
    return 0;
}

int memfd_set_sealed(int fd) {
    return memfd_add_seals(fd, F_SEAL_SEAL | F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_WRITE);
}

int memfd_get_sealed(int fd) {
    unsigned seals;
    TRY(memfd_get_seals(fd, &seals));
    return FLAGS_SET(seals, unsigned{F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_WRITE});
}

int memfd_map(int fd, uint64_t offset, size_t size, void **ret) {
    check(size > 0);
    check(ret);
    unsigned seals;
    TRY(memfd_get_seals(fd, &seals));
    const bool sealed = seals & F_SEAL_WRITE;
    void *memory = mmap(nullptr, size, PROT_READ | (sealed ? 0 : PROT_WRITE),
                        sealed ? MAP_PRIVATE : MAP_SHARED, fd, static_cast<off_t>(offset));
    if (memory == MAP_FAILED)
        return -errno;
    *ret = memory;
    return 0;
}

int memfd_set_size(int fd, uint64_t size) { return ftruncate(fd, static_cast<off_t>(size)) < 0 ? -errno : 0; }

int memfd_get_size(int fd, uint64_t *ret) {
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    *ret = static_cast<uint64_t>(status.st_size);
    return 0;
}
