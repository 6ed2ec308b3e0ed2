#pragma once
// What the parts of the module host share among themselves.
#include <functional>
#include <string>

namespace module_host {

[[noreturn]] void stop_machine(const std::string &reason);

// The error that a test ordered for this function, else 0.
int ordered_failure(const char *function);

// Everything that a module has to give back is on this list.
void track(const void *object, const std::string &kind);
void untrack(const void *object, const std::string &kind);

// Stops the machine when the caller holds a spin lock.
void may_sleep(const char *function);
// From here on this thread runs like an interrupt.
void enter_interrupt();

// Waits for what another thread has to do, but not for ever.
void wait_until(const std::function<bool()> &done, const char *what);

void check_no_timer_in(const void *memory, size_t size);

} // namespace module_host
