#pragma once
// Plays the kernel for finished module files: loads and links them into this process, offers what they call,
// and lets a test act as their hardware, their users and the rest of the kernel.
// What a kernel would hang or crash on (a lock that isn't released, freed memory with a running timer) ends
// the process with a message.
#include "platform/kernel/clocks.h"
#include "platform/kernel/network-devices.h"
#include "platform/kernel/pulse-sources.h"

#include <functional>
#include <span>
#include <string>
#include <vector>

namespace module_host {

// The parameters stand as "name=value", separated by blanks. Both return what the kernel's loader would.
int load_module(const std::string &path, const std::string &parameters = "");
int unload_module(const std::string &name);
void (*exported_function(const std::string &name))();

// The next call of this kernel function fails with the given error.
void fail_next(const std::string &function, int error);
// Messages since the last call.
std::string take_log();
// Names every object that modules made and have not given back, sorted.
std::string what_is_left();
// Runs once, on the thread that takes a spin lock next, while it holds that lock.
void when_next_locked(std::function<void()> action);
void wait_until_somebody_waits_for_a_lock();

void set_cpu_feature(CpuFeature feature, bool there);
// Without a window the device has no memory region.
PlatformDevice *add_platform_device(const std::string &acpi_id, void *window);
void remove_platform_device(PlatformDevice *device);
bool is_bound(const PlatformDevice *device);
// The names of the devices on the auxiliary bus, separated by blanks.
std::string auxiliary_devices();
AuxiliaryDevice *find_auxiliary_device(const std::string &name);
ptrdiff_t write_attribute(PlatformDevice *device, const std::string &name, const std::string &text);
std::string read_attribute(PlatformDevice *device, const std::string &name);

// The clock stands still unless a test moves it. Timers that come due run on a thread of their own.
uint64_t counter_at(int64_t real_time);
void run_clock(int64_t nanoseconds);
void start_next_timer(); // without waiting for its callback
void wait_for_timer();
unsigned waiting_timers();

PpsDevice *pps_source(const std::string &name); // nullptr: not registered
std::vector<int64_t> take_pps_events();
void switch_sources_on_at_once(bool on); // already while they are being registered

int create_link(const std::string &kind, const std::string &name, std::span<const uint8_t> address = {});
NetworkDevice *find_link(const std::string &name);
bool carrier(const NetworkDevice *device);
void send_packet(NetworkDevice *device, uint32_t length, uint8_t timestamp_flags = 0);
unsigned take_freed_packets();
unsigned take_packet_timestamps();

} // namespace module_host
