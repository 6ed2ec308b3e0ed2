/*
 * Fills in the limits on space and files that were left at UINT64_MAX and makes them fit each
 * other. journal_reset_metrics() marks all six as open; a caller may set some before
 * journal_default_metrics() derives the rest from the size of the file system behind fd. The order
 * of steps matters, since min_use and max_size depend on max_use, and min_size is bounded by
 * max_size.
 */
#include "libcorvane/cv-journal/journal-metrics.h"

#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "fundamental/memory-blocks.h"

#include <algorithm>
#include <sys/statvfs.h>

constexpr uint64_t AUTOMATIC = UINT64_MAX, KIBIBYTE = 1024, MEBIBYTE = 1024 * KIBIBYTE,
                   GIBIBYTE = 1024 * MEBIBYTE;
constexpr uint64_t USE_MIN = MEBIBYTE, MAX_USE_MAX = 4 * GIBIBYTE, MIN_USE_MAX = 16 * MEBIBYTE;
constexpr uint64_t FILE_SIZE_MIN = 512 * KIBIBYTE;
constexpr uint64_t KEEP_FREE_MAX = 4 * GIBIBYTE, KEEP_FREE_UNKNOWN = MEBIBYTE, FILES_MAX = 100;

void journal_reset_metrics(JournalMetrics *m) {
    *m = {AUTOMATIC, AUTOMATIC, AUTOMATIC, AUTOMATIC, AUTOMATIC, AUTOMATIC};
}

static uint64_t whole_pages(uint64_t size) { return ALIGN_TO(size, page_size()); }

static uint64_t size_of_file_system(int fd) {
    struct statvfs status;
    if (fstatvfs(fd, &status) < 0) {
        log_debug_errno(errno, "Failed to determine disk size: %m");
        return 0;
    }
    uint64_t size;
    // A product beyond 64 bits counts as unknown, like a failed call, and the fixed values apply.
    return __builtin_mul_overflow(status.f_frsize, status.f_blocks, &size) ? 0 : size;
}

void journal_default_metrics(JournalMetrics *m, int fd, bool compact) {
    const uint64_t disk = size_of_file_system(fd);
    // A disk of 20 GiB gives 2 GiB; for 100 GiB the tenth is cut to 4 GiB. A limit set to 0 stays
    // 0.
    if (m->max_use == AUTOMATIC)
        m->max_use = disk ? std::clamp(whole_pages(disk / 10), USE_MIN, MAX_USE_MAX) : USE_MIN;
    else if ((m->max_use = whole_pages(m->max_use)) != 0)
        m->max_use = std::max(m->max_use, USE_MIN);

    if (m->min_use == AUTOMATIC)
        m->min_use = disk ? std::clamp(whole_pages(disk / 50), USE_MIN, MIN_USE_MAX) : USE_MIN;
    m->min_use = std::min(m->min_use, m->max_use);

    m->max_size = m->max_size == AUTOMATIC ? std::min(whole_pages(m->max_use / 8), JOURNAL_FILE_SIZE_USUAL)
                                           : whole_pages(m->max_size);
    if (compact)
        m->max_size = std::min<uint64_t>(m->max_size, UINT32_MAX);
    if (m->max_size != 0) {
        // Two files of full size have to fit: a max_size of 100 MiB raises a max_use of 50 MiB to
        // 200 MiB.
        m->max_size = std::max(m->max_size, FILE_SIZE_MIN);
        if (m->max_use != 0)
            m->max_use = std::max(m->max_use, m->max_size * 2);
    }

    // std::clamp needs bounds in order, which holds because max_size is by now either 0 or at
    // least FILE_SIZE_MIN.
    if (m->min_size == AUTOMATIC)
        m->min_size = FILE_SIZE_MIN;
    else
        m->min_size =
            std::clamp(whole_pages(m->min_size), FILE_SIZE_MIN, m->max_size ? m->max_size : UINT64_MAX);
    if (m->keep_free == AUTOMATIC)
        m->keep_free = disk ? std::min(whole_pages(disk / 20), KEEP_FREE_MAX) : KEEP_FREE_UNKNOWN;
    if (m->n_max_files == AUTOMATIC)
        m->n_max_files = FILES_MAX;
    log_debug("Fixed min_use=%s max_use=%s max_size=%s min_size=%s keep_free=%s n_max_files=%lu",
              format_bytes(m->min_use).text, format_bytes(m->max_use).text, format_bytes(m->max_size).text,
              format_bytes(m->min_size).text, format_bytes(m->keep_free).text, m->n_max_files);
}
