/*
 * Drives the two pulsegen modules through the module host against a window of registers in memory.
 * The platform module binds to a device and offers an auxiliary one, generator or client, as
 * pgn_mode says. In client mode the client module registers a PPS source, whose timer polls the
 * registers for new edges. The tests play the hardware by setting registers and running the clock,
 * then look at events, log, timers and register accesses. The fixture takes all of it down in
 * order and checks that nothing is left.
 */
#include "drivers/pulsegen/pulse-request.h"
#include "platform/kernel/module-host.h"
#include "tests/drivers/register-window.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>

namespace {

using namespace module_host;

// These are offsets into the window, and the access traces below use them too: TCV is read in
// halves, r20 for the low and r24 for the high one, while CTL is written whole as w0.
constexpr unsigned CTL = 0x00, COMPV = 0x10, TCV = 0x20, ECCV = 0x28;
constexpr int64_t MS = 1'000'000;

// Both modules are loaded and one block is there.
class Pulsegen : public testing::Test {
protected:
    void SetUp() override {
        // The platform module goes first because the client can't be loaded without it.
        ASSERT_EQ(load_module(MODULES "pulsegen_plat.ko"), 0);
        ASSERT_EQ(load_module(MODULES "pulsegen_client.ko"), 0);
        // Taking the type from the declaration keeps this cast in step with the function's
        // signature.
        request_ = reinterpret_cast<decltype(&pps_ops_req)>(exported_function("pps_ops_req"));
        device_ = add_platform_device("VRKC1024", window_.driver_view());
        ASSERT_TRUE(is_bound(device_));
    }

    void TearDown() override {
        remove_platform_device(device_);
        // The client still uses the platform module, so that one can't be unloaded until the
        // client has gone.
        EXPECT_EQ(unload_module("pulsegen_plat"), -EBUSY);
        EXPECT_EQ(unload_module("pulsegen_client"), 0);
        EXPECT_EQ(unload_module("pulsegen_plat"), 0);
        EXPECT_EQ(what_is_left(), "");
        EXPECT_EQ(waiting_timers(), 0u);
    }

    PpsDevice *client_source() {
        // A successful write returns the number of bytes taken, here 2 with the newline.
        EXPECT_EQ(write_attribute(device_, "pgn_mode", "1\n"), 2);
        PpsDevice *pps = pps_source("vorak_pgn_client");
        EXPECT_TRUE(pps);
        return pps;
    }

    // It is the source's poll operation that starts and stops the capture.
    int switch_source(PpsDevice *pps, bool on) { return pps->source.poll(pps, on); }

    PulsegenDevice *block() {
        // auxiliary_devices gives all names in one text, so this finds a block only while there is
        // a single device. It is looked up again on each call, as a mode switch replaces the
        // device.
        AuxiliaryDevice *device = find_auxiliary_device(auxiliary_devices());
        return device ? static_cast<PulsegenDevice *>(device->device.platform_data) : nullptr;
    }

    // An edge some time before now; returns when it was.
    int64_t capture_edge(int64_t ago) {
        const int64_t time = ktime_get_real() - ago;
        window_[TCV] = counter_at(time);
        // The count tells the driver that there is a new edge, and TCV tells when it was.
        window_[ECCV]++;
        return time;
    }

    RegisterWindow window_;
    PlatformDevice *device_ = nullptr;
    decltype(&pps_ops_req) request_ = nullptr;
};

TEST_F(Pulsegen, ReportsEachEdgeOnceWithItsTime) {
    EXPECT_EQ(read_attribute(device_, "pgn_mode"), "generator\n");
    EXPECT_EQ(auxiliary_devices(), "pulsegen_plat.generator.0");
    PpsDevice *pps = client_source();
    EXPECT_EQ(read_attribute(device_, "pgn_mode"), "client\n");
    EXPECT_EQ(auxiliary_devices(), "pulsegen_plat.client.0");
    EXPECT_EQ(pps->source.mode, 0x1301);

    // Switching on clears bits 2 and 3, sets bits 0 and 1 and keeps the rest, which turns 0xf0c
    // into 0xf03. Switching off clears just bit 0 and leaves 0xf02.
    window_[CTL] = 0xf0c;
    ASSERT_EQ(switch_source(pps, true), 0);
    // Switching on twice must not start a second timer.
    EXPECT_EQ(switch_source(pps, true), 0);
    EXPECT_EQ(waiting_timers(), 1u);
    EXPECT_EQ(window_[CTL], 0xf03u);
    run_clock(250 * MS);
    EXPECT_EQ(take_pps_events(), std::vector<int64_t>{});

    // The event must carry the time of the edge, not that of the poll that finds it. The 500 ms
    // are long enough for more than one poll, yet the edge is reported once.
    const int64_t first = capture_edge(30 * MS);
    run_clock(500 * MS);
    EXPECT_EQ(take_pps_events(), std::vector{first});
    const int64_t second = capture_edge(7 * MS);
    run_clock(100 * MS);
    EXPECT_EQ(take_pps_events(), std::vector{second});

    // The mode can't change under a running source, and the refused write leaves the client in
    // place.
    EXPECT_EQ(write_attribute(device_, "pgn_mode", "0"), -EBUSY);
    EXPECT_EQ(read_attribute(device_, "pgn_mode"), "client\n");
    EXPECT_EQ(switch_source(pps, false), 0);
    EXPECT_EQ(waiting_timers(), 0u);
    EXPECT_EQ(window_[CTL], 0xf02u);
    // Emptying the record first lets the next check show that switching off again touches no
    // register.
    window_.take_accesses();
    EXPECT_EQ(switch_source(pps, false), 0);
    EXPECT_EQ(window_.take_accesses(), "");
    EXPECT_EQ(write_attribute(device_, "pgn_mode", "0"), 1);
    EXPECT_EQ(pps_source("vorak_pgn_client"), nullptr);
}

TEST_F(Pulsegen, FailedReadStopsCaptureUntilSwitchedOnAgain) {
    // The fourth entry is the offset of TCV and the fifth that of ECCV. A 0 there makes reading
    // that register fail with -EINVAL, the -22 in the log.
    static constexpr PulseRegisters no_time{0, 0x10, 0x30, 0, 0x28}, no_count{0, 0x10, 0x30, 0x20, 0};
    PpsDevice *pps = client_source();
    const PulseRegisters *registers = block()->registers;
    for (const auto &[broken, message] :
         {std::pair{&no_time, "TCV Read Error -22\n"}, {&no_count, "ECCV Read Error -22\n"}}) {
        ASSERT_EQ(switch_source(pps, true), 0);
        // The table is swapped after switching on, so that it is the timer's poll that fails. That
        // poll has to stop the capture by itself, without starting its timer again.
        block()->registers = broken;
        capture_edge(MS);
        run_clock(300 * MS);
        EXPECT_EQ(take_log(), message);
        EXPECT_EQ(take_pps_events().size(), 0u);
        EXPECT_FALSE(pps->enabled);
        EXPECT_EQ(waiting_timers(), 0u);
        EXPECT_FALSE(window_[CTL] & 1);
        block()->registers = registers;
    }
    // No new edge is made here. Those from the failed rounds were never reported, and they now
    // come out as one event, since the registers hold just the latest time.
    ASSERT_EQ(switch_source(pps, true), 0);
    run_clock(100 * MS);
    EXPECT_EQ(take_pps_events().size(), 1u);
}

TEST_F(Pulsegen, SwitchesOffWhileThePollWaitsForTheLock) {
    PpsDevice *pps = client_source();
    ASSERT_EQ(switch_source(pps, true), 0);
    // This runs once switching off holds the lock: the timer's poll starts and gets stuck on that
    // lock. Switching off must therefore not wait for the poll while holding it, or neither could
    // go on. When the poll gets the lock at last, it must see that capture is off and not start
    // the timer again.
    when_next_locked([] {
        start_next_timer();
        wait_until_somebody_waits_for_a_lock();
    });
    EXPECT_EQ(switch_source(pps, false), 0);
    wait_for_timer();
    EXPECT_FALSE(pps->enabled);
    EXPECT_EQ(waiting_timers(), 0u);
}

TEST_F(Pulsegen, SourceMayBeSwitchedOnWhileItIsRegisteredAndLeavesRunning) {
    // The source is switched on from within its registration, so everything the poll needs must be
    // ready before that. The setting is taken back once the source is there.
    switch_sources_on_at_once(true);
    PpsDevice *pps = client_source();
    switch_sources_on_at_once(false);
    EXPECT_TRUE(pps->enabled);
    const int64_t edge = capture_edge(MS);
    run_clock(100 * MS);
    EXPECT_EQ(take_pps_events(), std::vector{edge});
    // Taking the device away must stop the timer; the fixture looks for it.
}

TEST_F(Pulsegen, RequestsTouchTheRegistersInOrder) {
    const auto send = [&](PpsOpsRequest request) {
        // The constructor of pair takes the value by reference, so it is read after the call has
        // filled it in, whatever the order of the arguments.
        return std::pair(request_(block(), &request), request.value);
    };
    window_.take_accesses();
    using Answer = std::pair<int, uint64_t>;

    // The counter overflows into its high half between the two reads.
    window_[TCV] = 0x1ffffffff;
    window_.before_access = [&](unsigned access) {
        if (access == 1)
            window_[TCV] = 0x200000000;
    };
    EXPECT_EQ(send({.code = PULSEGEN_REQ_READ, .reg = TCV, .value = 9, .mode = 0}), Answer(0, 0x200000000));
    // The high half is read as 1, then the counter moves on and the low half is read as 0. The
    // high half is now 2, so both are read again until it stays the same. Without that check the
    // answer would be 0x100000000.
    EXPECT_EQ(window_.take_accesses(), "r24 r20 r24 r20 r24");
    window_.before_access = nullptr;

    EXPECT_EQ(send({PULSEGEN_REQ_COMPV_WRITE, 0, 0x1234567890, 0}).first, 0);
    EXPECT_EQ(window_[COMPV], 0x1234567890u);
    EXPECT_EQ(window_.take_accesses(), "w14 w10");
    EXPECT_EQ(send({PULSEGEN_REQ_CTL_WRITE, 0, 0xa000000f0, 0}).first, 0);
    EXPECT_EQ(window_[CTL], 0xa000000f0u);
    EXPECT_EQ(window_.take_accesses(), "w0");

    EXPECT_EQ(send({PULSEGEN_REQ_ENABLE, 0, 0, 0}).first, 0);
    EXPECT_EQ(window_[CTL], 0xa000000f1u);
    // Disabling returns the new content of CTL, with bit 0 cleared, and also clears the compare
    // value written above.
    EXPECT_EQ(send({PULSEGEN_REQ_DISABLE, 0, 0, 0}), Answer(0, 0xa000000f0));
    EXPECT_EQ(window_[COMPV], 0u);
    // Configuring the generator clears bits 1 and 2 and sets bits 0 and 3, which turns 0x16 into
    // 0x19. Bit 4 is kept.
    window_[CTL] = 0x16;
    EXPECT_EQ(send({PULSEGEN_REQ_CONFIGURE, 0, 0, PULSEGEN_GENERATOR}).first, 0);
    EXPECT_EQ(window_[CTL], 0x19u);
    EXPECT_TRUE(block()->enabled);
    // An unknown mode is refused, but the block has been disabled by then and stays so.
    EXPECT_EQ(send({PULSEGEN_REQ_CONFIGURE, 0, 0, 2}).first, -EINVAL);
    EXPECT_FALSE(block()->enabled);

    // What follows must be refused before any register is touched: a read of a register that can't
    // be asked for, an unknown code, and null pointers.
    window_.take_accesses();
    EXPECT_EQ(send({PULSEGEN_REQ_READ, CTL, 0, 0}).first, -EINVAL);
    EXPECT_EQ(send({6, TCV, 0, 0}).first, -EINVAL);
    EXPECT_EQ(request_(block(), nullptr), -EINVAL);
    EXPECT_EQ(request_(nullptr, nullptr), -EINVAL);
    EXPECT_EQ(window_.take_accesses(), "");
}

TEST_F(Pulsegen, ModeSwitchRefusesNonsenseAndRecoversFromFailure) {
    // 0x0 is zero in hexadecimal and succeeds with its length of 3. The device is a generator
    // already and remains one.
    for (const auto &[text, result] : {std::pair{"2", -EINVAL}, {"-1", -EINVAL}, {"x", -EINVAL}, {"0x0", 3}})
        EXPECT_EQ(write_attribute(device_, "pgn_mode", text), result) << text;
    EXPECT_EQ(auxiliary_devices(), "pulsegen_plat.generator.0");

    for (const char *function : {"auxiliary_device_init", "auxiliary_device_add", "kzalloc"}) {
        fail_next(function, -ENOMEM);
        EXPECT_EQ(write_attribute(device_, "pgn_mode", "1"), -ENOMEM) << function;
        // The old device is gone before the new one is made, so a failure leaves none at all.
        // Writing the mode again must still work from there.
        EXPECT_EQ(auxiliary_devices(), "");
        EXPECT_EQ(write_attribute(device_, "pgn_mode", "0"), 1) << function;
        EXPECT_EQ(auxiliary_devices(), "pulsegen_plat.generator.0");
    }
}

TEST_F(Pulsegen, FailedProbeLeavesNothingBehind) {
    // The fixture's own device is bound, so something is left at all times here, and a failed
    // probe must bring the state back to exactly this.
    const std::string before = what_is_left();
    const struct {
        const char *function;
        int error;
        const char *message;
    } cases[]{
        {"devm_kzalloc", -ENOMEM, ""},
        {"devm_ioremap_resource", -EBUSY, ""},
        {"ida_alloc", -ENOSPC, "ida out of range -28\n"},
        {"auxiliary_device_add", -EEXIST, "aux device creation failed\n"},
        {"sysfs_create_group", -EEXIST, ""},
    };
    const auto expect_refused = [&](const char *name, void *window, const char *message) {
        PlatformDevice *other = add_platform_device(name, window);
        EXPECT_FALSE(is_bound(other)) << message;
        EXPECT_EQ(take_log(), message);
        EXPECT_EQ(what_is_left(), before) << message;
        // A device whose probe failed still exists unbound and has to be removed.
        remove_platform_device(other);
    };
    for (const auto &[function, error, message] : cases) {
        fail_next(function, error);
        expect_refused("VRKC1023", window_.driver_view(), message);
    }
    expect_refused("VRKC1023", nullptr, "Failed to get memory region\n");
    expect_refused("VRKC1000", window_.driver_view(), "No node entry in ACPI table\n");
    set_cpu_feature(X86_FEATURE_ART, false);
    expect_refused("VRKC1023", window_.driver_view(), "TSC/ART is not enabled\n");
    // The probe that must succeed below needs this feature again.
    set_cpu_feature(X86_FEATURE_ART, true);

    PlatformDevice *other = add_platform_device("VRKC1023", window_.driver_view());
    // The new device gets number 1, so the failed probes have given back the numbers they took.
    EXPECT_EQ(auxiliary_devices(), "pulsegen_plat.generator.0 pulsegen_plat.generator.1");
    remove_platform_device(other);

    fail_next("pps_register_source", -ENOMEM);
    // The write succeeds although the client can't register its source. The mode has changed, and
    // the failure shows only in the missing source.
    EXPECT_EQ(write_attribute(device_, "pgn_mode", "1"), 1);
    EXPECT_EQ(pps_source("vorak_pgn_client"), nullptr);
}

// A copy of a module with one text of its description changed.
std::string changed_module(const std::string &name, const std::string &from, const std::string &to) {
    std::ifstream stream(MODULES + name, std::ios::binary);
    std::string file(std::istreambuf_iterator<char>(stream), {});
    // In the uses below both texts have the same length, so nothing else in the file moves. If the
    // old text were not found, replace would throw.
    file.replace(file.find(from), from.size(), to);
    const std::string path = testing::TempDir() + "changed-" + std::to_string(getpid()) + name;
    // The temporary stream is closed at the end of this statement, so the file is complete before
    // anybody loads it.
    std::ofstream(path, std::ios::binary) << file;
    return path;
}

TEST(KernelModules, LoadOnlyWhereTheyFit) {
    // The function that the client imports isn't there yet. With the platform module loaded below,
    // each refusal is due to the changed text.
    EXPECT_EQ(load_module(MODULES "pulsegen_client.ko"), -ENOENT);
    ASSERT_EQ(load_module(MODULES "pulsegen_plat.ko"), 0);
    for (const auto &[from, to, result] : {std::tuple{"import_ns=PULSEGEN", "import_ns=PULSEGEM", -EINVAL},
                                           {"license=GPL", "license=own", -EINVAL},
                                           {"vermagic=6.18.33", "vermagic=6.18.34", -ENOEXEC}}) {
        const std::string path = changed_module("pulsegen_client.ko", from, to);
        EXPECT_EQ(load_module(path), result) << to;
        std::filesystem::remove(path);
    }
    EXPECT_EQ(load_module(MODULES "pulsegen_plat.ko"), -EEXIST);
    EXPECT_EQ(unload_module("pulsegen_plat"), 0);
    EXPECT_EQ(what_is_left(), "");
}

} // namespace
