#include "shared/journal-files/journal-vacuum.h"

#include "basic/files/directory-entries.h"
#include "basic/files/extended-attributes.h"
#include "basic/files/making-and-removing.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/journal-format.h"
#include "libcorvane/cv-journal/limited-messages.h"

#include <algorithm>
#include <fcntl.h>
#include <span>
#include <stdio.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// A file that may go.
struct VacuumInfo {
    uint64_t usage;
    char *filename;
    uint64_t realtime;
    cv_id128_t seqnum_id;
    uint64_t seqnum;
    bool have_seqnum;
};

class Vacuum {
public:
    Vacuum(const char *directory, DIR *stream, bool verbose)
        : directory_(directory), stream_(stream), level_(verbose ? LOG_INFO : LOG_DEBUG) {}
    ~Vacuum() {
        for (const VacuumInfo &info : std::span(list_, n_))
            free(info.filename);
        free(list_);
    }

    int collect();
    void remove_oldest(uint64_t max_use, uint64_t n_max_files, usec_t limit, usec_t *oldest_usec);
    void summarize() const {
        log_full(level_, "Vacuuming done, freed %s of archived journals from %s.", format_bytes(freed_).text,
                 directory_);
    }

private:
    int look_at(const char *name);
    void remove_empty(const char *name, uint64_t usage);

    const char *directory_;
    DIR *stream_;
    int level_;
    VacuumInfo *list_ = nullptr;
    size_t n_ = 0;
    uint64_t sum_ = 0, freed_ = 0, n_active_ = 0;
};

} // namespace

// ---- Names ----

// "….@ID-SEQNUM-REALTIME.journal" and "…@REALTIME-RANDOM.journal~"
static bool parse_archived_name(const char *name, VacuumInfo *ret) {
    const size_t q = strlen(name);
    if (!endswith(name, ".journal") || q < 75 || name[q - 25] != '-' || name[q - 42] != '-' ||
        name[q - 75] != '@')
        return false;
    char id[CV_ID128_STRING_MAX] = {};
    memcpy(id, name + q - 74, sizeof id - 1);
    unsigned long long seqnum, realtime;
    if (cv_id128_from_string(id, &ret->seqnum_id) < 0 ||
        sscanf(name + q - 41, "%16llx-%16llx.journal", &seqnum, &realtime) != 2)
        return false;
    ret->seqnum = seqnum;
    ret->realtime = realtime;
    ret->have_seqnum = true;
    return true;
}

static bool parse_disposed_name(const char *name, VacuumInfo *ret) {
    const size_t q = strlen(name);
    unsigned long long realtime, random;
    if (!endswith(name, ".journal~") || q < 43 || name[q - 26] != '-' || name[q - 43] != '@' ||
        sscanf(name + q - 42, "%16llx-%16llx.journal~", &realtime, &random) != 2)
        return false;
    ret->realtime = realtime;
    return true;
}

// ---- Files ----

static int journal_file_empty(int dir_fd, const char *name) {
    constexpr int flags = O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK;
    OwnedFd fd(openat(dir_fd, name, flags | O_NOATIME));
    if (!fd) // only the owner may leave the time as it is
        fd.reset(openat(dir_fd, name, flags));
    struct stat status;
    if (!fd || fstat(fd.get(), &status) < 0)
        return -errno;
    if (static_cast<uint64_t>(status.st_size) < sizeof(Header))
        return 1;
    uint64_t n_entries;
    const ssize_t n = pread(fd.get(), &n_entries, sizeof n_entries, offsetof(Header, n_entries));
    return n < 0 ? -errno : n != sizeof n_entries ? -EIO : n_entries == 0;
}

// Clocks were wrong now and then, and files are copied: the oldest time counts.
static void patch_realtime(int dir_fd, const char *name, const struct stat &status, uint64_t *realtime) {
    usec_t created = 0;
    (void) fd_getcrtime_at(dir_fd, name, AT_SYMLINK_FOLLOW, &created);
    const usec_t times[] = {timespec_load(&status.st_ctim), timespec_load(&status.st_atim),
                            timespec_load(&status.st_mtim), created};
    for (const usec_t time : times)
        if (time > 0 && time != USEC_INFINITY)
            *realtime = std::min(*realtime, time);
}

void Vacuum::remove_empty(const char *name, uint64_t usage) {
    static constinit MessageLimit failures;
    const int r = unlinkat_deallocate(dirfd(stream_), name, {});
    if (r >= 0) {
        log_full(level_, "Deleted empty archived journal %s/%s (%s).", directory_, name,
                 format_bytes(usage).text);
        freed_ += usage;
    } else if (r != -ENOENT)
        log_limited(&failures, LOG_WARNING, r, "Failed to delete empty archived journal %s/%s: %m",
                    directory_, name);
}

int Vacuum::look_at(const char *name) {
    struct stat status;
    if (fstatat(dirfd(stream_), name, &status, AT_SYMLINK_NOFOLLOW) < 0) {
        log_debug_errno(errno, "Failed to stat file %s while vacuuming, ignoring: %m", name);
        return 0;
    }
    if (!S_ISREG(status.st_mode))
        return 0;
    VacuumInfo info = {.usage = static_cast<uint64_t>(status.st_blocks) * 512,
                       .filename = nullptr,
                       .realtime = 0,
                       .seqnum_id = {},
                       .seqnum = 0,
                       .have_seqnum = false};
    if (!parse_archived_name(name, &info) && !parse_disposed_name(name, &info)) {
        if (endswith(name, ".journal") || endswith(name, ".journal~")) { // somebody writes to it
            n_active_++;
            sum_ += info.usage;
        } else
            log_debug("Not vacuuming unknown file %s.", name);
        return 0;
    }
    const int r = journal_file_empty(dirfd(stream_), name);
    if (r < 0) {
        log_debug_errno(r, "Failed check if %s is empty, ignoring: %m", name);
        return 0;
    }
    if (r > 0) {
        remove_empty(name, info.usage);
        return 0;
    }
    patch_realtime(dirfd(stream_), name, status, &info.realtime);
    OwnedString copy(TRY_NEW(strdup(name)));
    info.filename = copy.get();
    if (!greedy_append(list_, n_, info))
        return -ENOMEM;
    (void) copy.release();
    sum_ += info.usage;
    return 0;
}

int Vacuum::collect() {
    for (;;) {
        errno = 0;
        const struct dirent *entry = readdir_no_dot(stream_);
        if (!entry)
            return -errno;
        TRY(look_at(entry->d_name));
    }
}

// ---- What goes first ----

static bool is_older(const VacuumInfo &a, const VacuumInfo &b) {
    if (a.realtime != b.realtime)
        return a.realtime < b.realtime;
    const int r = a.have_seqnum && b.have_seqnum ? memcmp(&a.seqnum_id, &b.seqnum_id, sizeof a.seqnum_id) : 0;
    return (r ?: strcmp(a.filename, b.filename)) < 0;
}

// By time; but the files of one series change places until their numbers are in order, whatever the clock
// said. At equal times ids and names may contradict each other, which std::sort() wouldn't stand.
static void sort(std::span<VacuumInfo> list) {
    for (size_t i = 1; i < list.size(); i++)
        for (size_t j = i; j > 0 && is_older(list[j], list[j - 1]); j--)
            std::swap(list[j], list[j - 1]);
    for (size_t i = 0; i < list.size(); i++)
        for (size_t j = i + 1; list[i].have_seqnum && j < list.size(); j++)
            if (list[j].have_seqnum && list[j].seqnum < list[i].seqnum &&
                cv_id128_equal(list[j].seqnum_id, list[i].seqnum_id))
                std::swap(list[i], list[j]);
}

void Vacuum::remove_oldest(uint64_t max_use, uint64_t n_max_files, usec_t limit, usec_t *oldest_usec) {
    static constinit MessageLimit failures;
    sort({list_, n_});
    size_t i = 0;
    for (; i < n_; i++) {
        const VacuumInfo &info = list_[i];
        const uint64_t left = n_active_ + n_ - i;
        if ((limit == 0 || info.realtime >= limit) && (max_use == 0 || sum_ <= max_use) &&
            (n_max_files == 0 || left <= n_max_files))
            break;
        const int r = unlinkat_deallocate(dirfd(stream_), info.filename, {});
        if (r >= 0 || r == -ENOENT) // gone is gone, also when somebody else was first
            sum_ -= std::min(sum_, info.usage);
        if (r >= 0) {
            log_full(level_, "Deleted archived journal %s/%s (%s).", directory_, info.filename,
                     format_bytes(info.usage).text);
            freed_ += info.usage;
        } else if (r != -ENOENT)
            log_limited(&failures, LOG_WARNING, r, "Failed to delete archived journal %s/%s: %m", directory_,
                        info.filename);
    }
    if (oldest_usec && i < n_ && (*oldest_usec == 0 || list_[i].realtime < *oldest_usec))
        *oldest_usec = list_[i].realtime;
}

int journal_directory_vacuum(const char *directory, uint64_t max_use, uint64_t n_max_files,
                             usec_t max_retention_usec, usec_t *oldest_usec, bool verbose) {
    check(directory);
    if (max_use == 0 && n_max_files == 0 && max_retention_usec == 0)
        return 0;
    const usec_t limit = max_retention_usec > 0 ? usec_sub(now(CLOCK_REALTIME), max_retention_usec) : 0;
    const OwnedDirectory stream(opendir(directory));
    if (!stream)
        return -errno;
    Vacuum vacuum(directory, stream.get(), verbose);
    TRY(vacuum.collect());
    vacuum.remove_oldest(max_use, n_max_files, limit, oldest_usec);
    vacuum.summarize();
    return 0;
}
