/*
 * Holds what the rest of the host builds on: stopping the process, ordered failures, the list of
 * objects not yet given back and the log, and it gives modules memory, random bytes and locks.
 * kzalloc lists its memory, kfree takes it off, and what_is_left names the remainder. Each thread
 * counts the spin locks it holds, and functions that may sleep refuse to run while that count
 * isn't zero. Waiting for a lock goes through wait_until, so a deadlock ends in a message instead
 * of a hang.
 */
#include "platform/kernel/host-core.h"
#include "platform/kernel/locks.h"
#include "platform/kernel/module-host.h"

#include <atomic>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <mutex>
#include <random>
#include <set>
#include <thread>
#include <utility>

#include <malloc.h>

namespace module_host {
namespace {

std::mutex guard; // of the following
std::map<std::string, int> failures;
// One object can stand here several times: a number allocator is listed once for each number taken
// from it.
std::multiset<std::pair<const void *, std::string>> objects;
std::string messages;

std::function<void()> lock_action;
std::atomic<unsigned> lock_waiters;
// Nested spin locks add up, and an interrupt's thread counts one more from its start.
thread_local unsigned long locks_held;

} // namespace

void stop_machine(const std::string &reason) {
    fprintf(stderr, "module host: %s\n", reason.c_str());
    abort();
}

void fail_next(const std::string &function, int error) {
    std::lock_guard lock(guard);
    failures[function] = error;
}

int ordered_failure(const char *function) {
    std::lock_guard lock(guard);
    // Taking the entry out makes the order work once. A second order for the same function before
    // that replaces the first.
    const auto found = failures.extract(function);
    return found ? found.mapped() : 0;
}

void track(const void *object, const std::string &kind) {
    std::lock_guard lock(guard);
    objects.emplace(object, kind);
}

void untrack(const void *object, const std::string &kind) {
    std::lock_guard lock(guard);
    const auto found = objects.find({object, kind});
    if (found == objects.end())
        stop_machine(kind + " given back that nobody has");
    // Removes this one entry; erasing by value would drop all equal ones.
    objects.erase(found);
}

std::string what_is_left() {
    std::lock_guard lock(guard);
    // The objects are ordered by address, which changes from run to run; sorting the kinds gives a
    // steady text such as "driver memory memory".
    std::multiset<std::string> kinds;
    for (const auto &[object, kind] : objects)
        kinds.insert(kind);
    std::string text;
    for (const auto &kind : kinds)
        text += (text.empty() ? "" : " ") + kind;
    return text;
}

std::string take_log() {
    std::lock_guard lock(guard);
    return std::exchange(messages, {});
}

// The condition may have a side effect such as taking a lock: it isn't called again once it has
// returned true.
void wait_until(const std::function<bool()> &done, const char *what) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    while (!done()) {
        if (std::chrono::steady_clock::now() > end)
            stop_machine(std::string(what) + " in vain");
        std::this_thread::yield();
    }
}

void may_sleep(const char *function) {
    if (locks_held)
        stop_machine(std::string(function) + " called with interrupts off");
}

// Nothing lowers this again, so it suits only a thread that ends with its callback.
void enter_interrupt() { locks_held++; }

void when_next_locked(std::function<void()> action) { lock_action = std::move(action); }

void wait_until_somebody_waits_for_a_lock() {
    wait_until([] { return lock_waiters > 0; }, "waited for a lock to be wanted");
}

} // namespace module_host

using namespace module_host;

extern "C" {

void dev_err(const Device *, const char *format, ...) {
    char text[512];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    std::lock_guard lock(guard);
    messages += text;
    if (!messages.ends_with('\n'))
        messages += '\n';
}

void *kzalloc(size_t size) {
    may_sleep("kzalloc");
    if (ordered_failure("kzalloc"))
        return nullptr;
    void *memory = calloc(1, size);
    track(memory, "memory");
    return memory;
}

void kfree(const void *memory) {
    if (!memory)
        return;
    untrack(memory, "memory");
    // Looks through the whole block while it still exists, since a timer left in it would later be
    // run from freed memory.
    check_no_timer_in(memory, malloc_usable_size(const_cast<void *>(memory)));
    free(const_cast<void *>(memory));
}

void get_random_bytes(void *bytes, size_t size) {
    static std::random_device source;
    for (size_t i = 0; i < size; i++)
        static_cast<uint8_t *>(bytes)[i] = (uint8_t) source();
}

void cond_resched() { may_sleep("cond_resched"); }

void cpu_relax() { std::this_thread::yield(); }

void spin_lock_init(SpinLock *lock) { lock->taken = 0; }

unsigned long spin_lock_irqsave(SpinLock *lock) {
    std::atomic_ref taken(lock->taken);
    // The exchange returns the old value: 0 means that the lock was free and is now ours.
    if (taken.exchange(1)) {
        lock_waiters++;
        wait_until([&] { return !taken.exchange(1); }, "waited for a spin lock");
        lock_waiters--;
    }
    // The flags are the count before this lock: 0 for the outermost, 1 for one nested in it.
    const unsigned long flags = locks_held++;
    // The action is taken out before it runs, so a spin lock that it takes itself doesn't start it
    // again.
    if (auto action = std::exchange(lock_action, nullptr))
        action();
    return flags;
}

void spin_unlock_irqrestore(SpinLock *lock, unsigned long flags) {
    // Locks have to go in reverse order. With A taken at 0 and B at 1, releasing A first leaves a
    // count of 1 where 0 is expected.
    if (--locks_held != flags)
        stop_machine("interrupt flags restored out of order");
    if (!std::atomic_ref(lock->taken).exchange(0))
        stop_machine("spin lock released that nobody holds");
}

void mutex_init(Mutex *mutex) { mutex->taken = 0; }

void mutex_lock(Mutex *mutex) {
    may_sleep("mutex_lock");
    // Mutexes don't raise the count of held locks, so their holder may sleep.
    wait_until([taken = std::atomic_ref(mutex->taken)] { return !taken.exchange(1); }, "waited for a mutex");
}

void mutex_unlock(Mutex *mutex) {
    if (!std::atomic_ref(mutex->taken).exchange(0))
        stop_machine("mutex released that nobody holds");
}

} // extern "C"
