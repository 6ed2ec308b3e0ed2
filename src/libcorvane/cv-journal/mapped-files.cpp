/*
 * Serves requests for ranges of files from shared mappings. A request tries the window of its
 * category, then the others of its file, and maps a new one only if none covers the range. A
 * window that no category uses any more stays mapped at the head of the unused list, from whose
 * tail windows are taken when there are too many or memory runs short. Faults are matched to files
 * through one list for the process, guarded by a lock. The rest of a cache has no lock, so a cache
 * and its files are for one thread at a time.
 */
#include "libcorvane/cv-journal/mapped-files.h"

#include "basic/collections/hash-containers.h"
#include "basic/collections/linked-list.h"
#include "basic/log/log.h"
#include "basic/process/mapped-faults.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <algorithm>
#include <pthread.h>
#include <sys/mman.h>

// The least size of a window before it is cut at the end of the file; a longer request gets a
// longer one.
constexpr uint64_t WINDOW_SIZE = 8 * 1024 * 1024;
constexpr off_t WHOLE_FILE_MAX = off_t{4} << 30;
// As many stay, whether somebody uses them or not. Readers go to and fro between their files, and in each
// between entries, their lists and their payloads.
constexpr unsigned WINDOWS_MIN = 64, WINDOWS_OF_FILE = 4;

enum WindowFlags : unsigned { // one bit for each category, and
    WINDOW_KEEP_ALWAYS = 1u << _MMAP_CACHE_CATEGORY_MAX,
    WINDOW_IN_UNUSED = 1u << (_MMAP_CACHE_CATEGORY_MAX + 1),
    // The mask takes in the bit for keeping, so such a window counts as used even without a
    // category and doesn't get into the unused list.
    WINDOW_USED_MASK = WINDOW_IN_UNUSED - 1,
};

namespace {

// A mapping of part of a file. It hangs in the list of its file and, once no category uses it,
// also in the unused list of the cache.
struct Window {
    MMapFileDescriptor *fd;
    unsigned flags;
    void *ptr;
    uint64_t offset;
    size_t size;
    ListLinks<Window> windows, unused;

    char *at(uint64_t position) const { return static_cast<char *>(ptr) + (position - offset); }
    // Compares differences instead of sums, so that a huge position or length can't overflow. A
    // window of 8192 bytes at offset 4096 covers up to 4096 bytes from position 8192.
    bool covers(const MMapFileDescriptor *f, uint64_t position, size_t length) const {
        return fd == f && position >= offset && position - offset <= size &&
               length <= size - (position - offset);
    }
    // Turns the address into a position in the file and leaves the rest to covers(). An address
    // below the window is turned down first, as the difference would wrap around.
    bool holds(const MMapFileDescriptor *f, const void *address, size_t length) const {
        const auto begin = reinterpret_cast<uintptr_t>(ptr), from = reinterpret_cast<uintptr_t>(address);
        return from >= begin && covers(f, offset + (from - begin), length);
    }
};

} // namespace

struct MMapFileDescriptor {
    MMapCache *cache;
    int fd, prot;
    bool sigbus;
    Window *windows; // newest first
    ListLinks<MMapFileDescriptor> files;

    // Read without the lock while another thread may be setting it in give_up(), hence the atomic
    // access.
    bool has_failed() const { return __atomic_load_n(&sigbus, __ATOMIC_RELAXED); }
};

// The references are those of the users and one for each file. A window may serve several
// categories at once, and its flags must agree with windows_by_category. last_unused is the tail
// of the unused list, kept by hand, and is null just when the list is empty.
struct MMapCache {
    unsigned n_ref, n_windows;
    unsigned n_category_cache_hit, n_window_list_hit, n_missed;
    Hashmap *fds;
    Window *unused, *last_unused;
    Window *windows_by_category[_MMAP_CACHE_CATEGORY_MAX];
};

// Faults are told to the process, so whoever hears of one must find the file among those of all caches. The
// lock guards the list and its files' lists of windows: another thread may be looking through them.
static MMapFileDescriptor *all_files;
static pthread_mutex_t lock = PTHREAD_MUTEX_INITIALIZER;

static void take_lock() { check(pthread_mutex_lock(&lock) == 0); }
static void release_lock() { check(pthread_mutex_unlock(&lock) == 0); }

// A forked child must not inherit a lock that another thread held.
static pthread_once_t care_once = PTHREAD_ONCE_INIT;
// The forking thread takes the lock before the fork, and parent and child each release their own
// copy after it.
static void care_for_children() { (void) pthread_atfork(take_lock, release_lock, release_lock); }

// The change must not call locked() again, since the lock isn't recursive.
static void locked(auto change) {
    check(pthread_once(&care_once, care_for_children) == 0);
    take_lock();
    change();
    release_lock();
}

// One is added so that descriptor 0 doesn't become a null key: 0 turns into 1, 3 into 4.
static const void *fd_key(int fd) { return reinterpret_cast<void *>(static_cast<intptr_t>(fd) + 1); }

// ---- Faults ----

static MMapFileDescriptor *file_at(const void *address) {
    for (auto *f : each_in_list<&MMapFileDescriptor::files>(all_files))
        for (const Window *w : each_in_list<&Window::windows>(f->windows))
            if (w->holds(f, address, 1))
                return f;
    return nullptr;
}

// Tells whether a window reaches beyond the pages that the file still has. A file whose status
// can't be had counts as cut off.
static bool was_cut_off(const MMapFileDescriptor *f) {
    struct stat status;
    if (fstat(f->fd, &status) < 0)
        return true;
    // The rest of the last page can still be read without a fault, so the size is rounded up: with
    // pages of 4096 bytes, a file of 5000 ends at 8192, and a window up to 12288 is cut off.
    const uint64_t page = page_size(), end = (static_cast<uint64_t>(status.st_size) + page - 1) & ~(page - 1);
    for (const Window *w : each_in_list<&Window::windows>(f->windows))
        if (w->offset + w->size > end)
            return true;
    return false;
}

// From here on there are zeros instead of the file, so that it causes no more faults.
static void give_up(MMapFileDescriptor *f) {
    __atomic_store_n(&f->sigbus, true, __ATOMIC_RELAXED);
    // MAP_FIXED puts the zeros at the same addresses, so pointers given out earlier stay valid and
    // the later munmap() still fits. Writes through them no longer reach the file.
    for (const Window *w : each_in_list<&Window::windows>(f->windows))
        check(mmap(w->ptr, w->size, f->prot, MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED | MAP_NORESERVE, -1,
                   0) == w->ptr);
}

static void give_up_file_at(const void *address) {
    MMapFileDescriptor *f = file_at(address);
    // Zeros can only be put over a known window, so a fault elsewhere ends the process.
    if (!f) {
        log_error("Unknown SIGBUS page, aborting.");
        abort();
    }
    give_up(f);
}

// Needs the lock. A positive result brings one address, 0 ends the loop, and a negative one means
// that the addresses alone don't tell which files are hit.
static void process_sigbus() {
    void *address;
    while (const int r = sigbus_pop(&address)) {
        if (r > 0) {
            give_up_file_at(address);
            continue;
        }
        // First come the addresses that can still be had, then a check of the files that haven't
        // failed yet.
        while (sigbus_pop_rest(&address))
            give_up_file_at(address);
        for (auto *f : each_in_list<&MMapFileDescriptor::files>(all_files)) // whose faults may be lost
            if (!f->sigbus && was_cut_off(f))
                give_up(f);
    }
}

// Deals with waiting faults before it answers. mmap_cache_fd_get() looks at the flag alone, so it
// doesn't notice a fault that nobody has processed yet.
bool mmap_cache_fd_got_sigbus(MMapFileDescriptor *f) {
    locked(process_sigbus);
    return f->has_failed();
}

// ---- Windows ----

static void leave_unused(MMapCache *m, Window *w) {
    if (!(w->flags & WINDOW_IN_UNUSED))
        return;
    // The tail moves first, as removal may clear the link to the previous window. For the only
    // window in the list it becomes null.
    if (m->last_unused == w)
        m->last_unused = w->unused.previous;
    list_remove<&Window::unused>(m->unused, w);
    w->flags &= ~WINDOW_IN_UNUSED;
}

// Takes the window from the category but leaves it mapped, so that a later request can find it
// again. It becomes unused only when no other category holds it and it needn't be kept.
static void detach(MMapCache *m, MMapCacheCategory category) {
    Window *w = m->windows_by_category[category];
    if (!w)
        return;
    m->windows_by_category[category] = nullptr;
    w->flags &= ~(1u << category);
    if (w->flags & WINDOW_USED_MASK)
        return;
    list_prepend<&Window::unused>(m->unused, w);
    // The list was empty, so its new head is also its tail.
    if (!m->last_unused)
        m->last_unused = w;
    w->flags |= WINDOW_IN_UNUSED;
}

static void attach(MMapCache *m, Window *w, MMapCacheCategory category) {
    if (m->windows_by_category[category] == w)
        return;
    detach(m, category);
    // A window found through its file may be waiting in the unused list, from which it could be
    // taken away while the category points to it.
    leave_unused(m, w);
    m->windows_by_category[category] = w;
    w->flags |= 1u << category;
}

static void unlink_window(MMapCache *m, Window *w) {
    // Unmapping and leaving the list are one step under the lock. In between, give_up() in another
    // thread could put zeros over addresses that already belong to something else.
    locked([&] {
        process_sigbus(); // while it is known whose pages they are
        (void) munmap(w->ptr, w->size);
        list_remove<&Window::windows>(w->fd->windows, w);
    });
    leave_unused(m, w);
    // Cleared directly, since detach() would put the window back into the unused list.
    for (Window *&of_category : m->windows_by_category)
        if (of_category == w)
            of_category = nullptr;
}

static void free_window(MMapCache *m, Window *w) {
    unlink_window(m, w);
    m->n_windows--;
    free(w);
}

// Gives a record for a new window, either the one unused for longest or a fresh one. If too many
// exist but all are in use, their number still grows.
static Window *window_record(MMapCache *m) {
    // With 10 files 64 windows may stay, with 20 files 80.
    if (m->last_unused && m->n_windows > std::max(WINDOWS_MIN, hashmap_size(m->fds) * WINDOWS_OF_FILE)) {
        Window *w = m->last_unused;
        unlink_window(m, w);
        // It still counts in n_windows and holds its old values until add_window() overwrites
        // them.
        return w;
    }
    Window *w = allocate_zeroed<Window>();
    if (w)
        m->n_windows++;
    return w;
}

// Maps a window around the request and puts it into the list of the file, but gives it to no
// category; that is left to the caller. Without a status the end of the file isn't looked at.
static int add_window(MMapFileDescriptor *f, uint64_t position, size_t length, const struct stat *status,
                      bool keep_always, Window **ret) {
    MMapCache *m = f->cache;
    const uint64_t page = page_size();
    uint64_t offset = position & ~(page - 1), size = position - offset;
    // Neither the sum nor the rounding up to a page below may overflow.
    if (__builtin_add_overflow(size, length, &size) || size > UINT64_MAX - page)
        return -EADDRNOTAVAIL;
    size = (size + page - 1) & ~(page - 1);
    if (size < WINDOW_SIZE) { // with the request in its middle
        // For 200 bytes at 20 MiB and pages of 4096 bytes, the size is 4096 and 4 MiB go before
        // it, so the window reaches from 16 to 24 MiB. Near the start of the file it begins at 0
        // instead.
        const uint64_t before = ((WINDOW_SIZE - size) / 2 + page - 1) & ~(page - 1);
        offset = offset > before ? offset - before : 0;
        size = WINDOW_SIZE;
    }
    if (status) {
        const uint64_t end = static_cast<uint64_t>(status->st_size);
        if (offset >= end)
            return -EADDRNOTAVAIL;
        // Pages wholly behind the end would fault when touched, so the window stops with the last
        // page of the file.
        if (size > end - offset)
            size = (end - offset + page - 1) & ~(page - 1);
        // The cut may have taken away part of the request itself.
        if (position + length > offset + size)
            return -EADDRNOTAVAIL;
    }

    // Readers get the whole file where there is room for it: its objects refer to each other all over it.
    // Writers let it grow, which would map it again and again, and what is kept can't make room for others.
    void *ptr = MAP_FAILED;
    if (status && status->st_size <= WHOLE_FILE_MAX && !keep_always && !(f->prot & PROT_WRITE)) {
        const uint64_t whole = (static_cast<uint64_t>(status->st_size) + page - 1) & ~(page - 1);
        ptr = mmap(nullptr, whole, f->prot, MAP_SHARED, f->fd, 0);
        // If this fails, the loop below still tries the smaller window worked out above.
        if (ptr != MAP_FAILED) {
            offset = 0;
            size = whole;
        }
    }
    // Each round that runs out of memory gives up the window unused for longest and tries again,
    // until the mapping succeeds or no unused one is left. Other errors wouldn't go away by that.
    while (ptr == MAP_FAILED && (ptr = mmap(nullptr, size, f->prot, MAP_SHARED, f->fd,
                                            static_cast<off_t>(offset))) == MAP_FAILED) {
        if (errno != ENOMEM)
            return -errno;
        if (!m->last_unused)
            return -ENOMEM;
        free_window(m, m->last_unused);
    }
    Window *w = window_record(m);
    if (!w) {
        (void) munmap(ptr, size);
        return -ENOMEM;
    }
    *w = {.fd = f, .flags = 0, .ptr = ptr, .offset = offset, .size = size, .windows = {}, .unused = {}};
    // Done before the pointer is given out, so that a fault on it finds its file.
    locked([&] { list_prepend<&Window::windows>(f->windows, w); });
    *ret = w;
    return 0;
}

// ---- The cache and its files ----

MMapCache *mmap_cache_new(void) {
    MMapCache *m = allocate_zeroed<MMapCache>();
    if (m)
        m->n_ref = 1;
    return m;
}

MMapCache *mmap_cache_ref(MMapCache *m) {
    if (m)
        m->n_ref++;
    return m;
}

// Returns null in any case, so that callers can clear their pointer with the result.
MMapCache *mmap_cache_unref(MMapCache *m) {
    if (!m || --m->n_ref > 0)
        return nullptr;
    // Each file holds a reference, so with the last one gone no file and no window may be left.
    check(hashmap_isempty(m->fds) && !m->unused && m->n_windows == 0);
    hashmap_free(m->fds);
    free(m);
    return nullptr;
}

void mmap_cache_stats_log_debug(MMapCache *m) {
    log_debug("mmap cache statistics: %u category cache hit, %u window list hit, %u miss",
              m->n_category_cache_hit, m->n_window_list_hit, m->n_missed);
}

// Files are told apart by the number of their descriptor, which must stay open and the same until
// mmap_cache_fd_free().
int mmap_cache_add_fd(MMapCache *m, int fd, int prot, MMapFileDescriptor **ret) {
    check(m && fd >= 0);
    if (auto *f = hashmap_get<MMapFileDescriptor>(m->fds, fd_key(fd))) {
        if (f->prot != prot)
            return -EEXIST;
        if (ret)
            *ret = f;
        return 0;
    }
    OwnedBlock<MMapFileDescriptor> f(TRY_NEW(allocate_zeroed<MMapFileDescriptor>()));
    // The last step that can fail, taken while there is nothing to undo but the block itself.
    TRY(hashmap_ensure_put(&m->fds, nullptr, fd_key(fd), f.get()));
    f->fd = fd;
    f->prot = prot;
    f->cache = mmap_cache_ref(m);
    locked([&] { list_prepend<&MMapFileDescriptor::files>(all_files, f.get()); });
    if (ret)
        *ret = f.get();
    (void) f.release();
    return 1;
}

MMapFileDescriptor *mmap_cache_fd_free(MMapFileDescriptor *f) {
    if (!f)
        return nullptr;
    // free_window() takes the head off the list, which ends the loop.
    while (f->windows)
        free_window(f->cache, f->windows);
    locked([&] { list_remove<&MMapFileDescriptor::files>(all_files, f); });
    // Must come before the reference is dropped, because the last one demands an empty map.
    hashmap_remove(f->cache->fds, fd_key(f->fd));
    mmap_cache_unref(f->cache);
    free(f);
    return nullptr;
}

MMapCache *mmap_cache_fd_cache(MMapFileDescriptor *f) { return f->cache; }

int mmap_cache_fd_get(MMapFileDescriptor *f, MMapCacheCategory category, bool keep_always, uint64_t offset,
                      size_t size, const struct stat *status, void **ret) {
    check(f && size > 0 && category >= 0 && category < _MMAP_CACHE_CATEGORY_MAX && ret);
    if (f->has_failed())
        return -EIO;
    MMapCache *m = f->cache;
    Window *w = m->windows_by_category[category];
    if (w && w->covers(f, offset, size))
        m->n_category_cache_hit++;
    else {
        // Let go before a new window is mapped, so that the old one can make room for it. If the
        // mapping then fails, the category has no window, and its earlier pointer may be dead.
        detach(m, category);
        for (w = f->windows; w && !w->covers(f, offset, size); w = w->windows.next)
            ;
        if (w)
            m->n_window_list_hit++;
        else {
            m->n_missed++;
            TRY(add_window(f, offset, size, status, keep_always, &w));
        }
    }
    // Later requests without keep_always don't take this back; the window stays until its file is
    // freed.
    if (keep_always)
        w->flags |= WINDOW_KEEP_ALWAYS;
    attach(m, w, category);
    *ret = w->at(offset);
    return 0;
}

// Only for an offset that the category has just been given, since neither the window nor the range
// is checked. With a window from 0 to 8192, a file of 5000 bytes and offset 4000, the result is
// 1000.
uint64_t mmap_cache_fd_room(const MMapFileDescriptor *f, MMapCacheCategory category, uint64_t offset,
                            const struct stat *status) {
    const Window *w = f->cache->windows_by_category[category];
    return std::min(w->offset + w->size, static_cast<uint64_t>(status->st_size)) - offset;
}

// Finds the window by the address in memory, and never maps one: an address that no window of the
// file holds is an error.
int mmap_cache_fd_pin(MMapFileDescriptor *f, MMapCacheCategory category, void *address, size_t size) {
    check(f && size > 0 && category >= 0 && category < _MMAP_CACHE_CATEGORY_MAX);
    if (f->has_failed())
        return -EIO;
    MMapCache *m = f->cache;
    Window *w = m->windows_by_category[category];
    if (w && w->holds(f, address, size))
        m->n_category_cache_hit++;
    else {
        for (w = f->windows; w && !w->holds(f, address, size); w = w->windows.next)
            ;
        if (!w) {
            m->n_missed++;
            return -EADDRNOTAVAIL;
        }
        m->n_window_list_hit++;
    }
    if (w->flags & WINDOW_KEEP_ALWAYS)
        return 0;
    // The pin is a category like the others, so the window stays in use when the first one moves
    // on, and the window pinned before is let go.
    attach(m, w, MMAP_CACHE_CATEGORY_PIN);
    return 1;
}
