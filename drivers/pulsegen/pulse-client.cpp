// Function driver of a pulse block in client mode: polls it for captured edges
// and reports them as a pulse-per-second source.
#include "drivers/pulsegen/pulse-request.h"
#include "platform/kernel/clocks.h"
#include "platform/kernel/pulse-sources.h"

namespace {

constexpr int64_t POLL_PERIOD = NANOSECONDS_PER_SECOND / 10;
constexpr int TIMER_MODE = HRTIMER_MODE_ABS | HRTIMER_MODE_PINNED | HRTIMER_MODE_HARD;

struct PulsegenClient {
    AuxiliaryDevice *device;
    PpsSource source;
    PulsegenDevice *block;
    PpsDevice *pps;
    SpinLock lock; // of all that follows and of the source's enabled flag
    HighResolutionTimer timer;
    uint64_t last_event_count;
    bool closing;

    // The previous poll: a new edge is one whose time differs, and the conversion reaches back to there.
    uint64_t previous_capture;
    ClockSnapshot previous_snapshot;
};

int send(PulsegenClient *client, PulsegenRequestCode code) {
    PpsOpsRequest request{.code = code, .reg = 0, .value = 0, .mode = PULSEGEN_CLIENT};
    return pps_ops_req(client->block, &request);
}

int read(PulsegenClient *client, uint32_t reg, const char *name, uint64_t *ret) {
    PpsOpsRequest request{.code = PULSEGEN_REQ_READ, .reg = reg, .value = 0, .mode = 0};
    const int r = pps_ops_req(client->block, &request);
    if (r < 0)
        dev_err(&client->device->device, "%s Read Error %d", name, r);
    *ret = request.value;
    return r;
}

// The following two are called with the client's lock held.
void disable(PulsegenClient *client) {
    send(client, PULSEGEN_REQ_DISABLE);
    client->pps->enabled = false;
    client->last_event_count = 0;
}

int start_capture(PulsegenClient *client) {
    client->pps->enabled = false;
    client->last_event_count = 0;
    if (const int r = send(client, PULSEGEN_REQ_CONFIGURE); r < 0) {
        dev_err(&client->device->device, "client functionality not enabled\n");
        return r;
    }
    client->pps->enabled = true;
    hrtimer_start_range_ns(&client->timer, ktime_get_real() + POLL_PERIOD, 0, TIMER_MODE);
    return 0;
}

int pulsegen_client_poll(PpsDevice *pps, bool on) {
    auto *client = static_cast<PulsegenClient *>(pps->source.device->driver_data);
    InterruptsOff guard(client->lock);
    client->pps = pps; // the source can be switched on before its registration has returned
    if (on)
        return client->closing ? -ENODEV : pps->enabled ? 0 : start_capture(client);

    // The timer's callback may be waiting for the lock on another CPU: let it in, then try again.
    while (pps->enabled) {
        if (hrtimer_try_to_cancel(&client->timer) >= 0)
            disable(client);
        else
            guard.yield();
    }
    return 0;
}

int pulsegen_get_time(int64_t *device_time, CounterValue *counter, void *context) {
    const uint64_t capture = *static_cast<const uint64_t *>(context);
    *device_time = (int64_t) capture;
    *counter = {capture, CSID_X86_ART};
    return 0;
}

void report_edge(PulsegenClient *client, uint64_t capture) {
    CrossTimestamp edge;
    if (get_device_system_crosststamp(pulsegen_get_time, &capture, &client->previous_snapshot, &edge) < 0)
        return;
    const PpsEventTime time{{.tv_sec = edge.system_real / NANOSECONDS_PER_SECOND,
                             .tv_nsec = edge.system_real % NANOSECONDS_PER_SECOND}};
    pps_event(client->pps, &time, PPS_CAPTUREASSERT, nullptr);
}

TimerRestart hrtimer_callback(HighResolutionTimer *timer) {
    auto *client = OWNER_OF(timer, PulsegenClient, timer);
    const PulseRegisters &registers = *client->block->registers;
    InterruptsOff guard(client->lock);

    ClockSnapshot snapshot;
    ktime_get_snapshot(&snapshot);
    uint64_t capture, event_count;
    if (read(client, registers.time_capture, "TCV", &capture) < 0 ||
        read(client, registers.event_count_capture, "ECCV", &event_count) < 0) {
        disable(client);
        return HRTIMER_NORESTART;
    }
    if (capture != client->previous_capture)
        report_edge(client, capture);

    client->last_event_count = event_count;
    client->previous_capture = capture;
    client->previous_snapshot = snapshot;
    hrtimer_forward_now(timer, POLL_PERIOD);
    return HRTIMER_RESTART;
}

// The source is registered last, because it can be switched on at once.
int pulsegen_client_probe(AuxiliaryDevice *device, const AuxiliaryDeviceId *) {
    auto *client = managed<PulsegenClient>(&device->device);
    if (!client)
        return -ENOMEM;
    device->device.driver_data = client;
    client->device = device;
    client->source = {
        .name = "vorak_pgn_client",
        .path = "",
        .mode = PPS_CAPTUREASSERT | PPS_CANWAIT | PPS_CANPOLL | PPS_TSFMT_TSPEC,
        .poll = pulsegen_client_poll,
        .owner = &__this_module,
        .device = &device->device,
    };
    client->block = static_cast<PulsegenDevice *>(device->device.platform_data);
    spin_lock_init(&client->lock);
    send(client, PULSEGEN_REQ_DISABLE);
    hrtimer_setup(&client->timer, hrtimer_callback, CLOCK_REALTIME, TIMER_MODE);

    PpsDevice *pps = pps_register_source(&client->source, client->source.mode);
    if (is_error(pps))
        return error_of(pps);
    client->pps = pps;
    return 0;
}

void pulsegen_client_remove(AuxiliaryDevice *device) {
    auto *client = static_cast<PulsegenClient *>(device->device.driver_data);
    const auto locked = [&](auto action) {
        InterruptsOff guard(client->lock);
        action();
    };
    locked([&] { client->closing = true; }); // from here on nobody starts the timer again
    hrtimer_cancel(&client->timer);
    locked([&] { disable(client); });
    pps_unregister_source(client->pps);
}

constexpr AuxiliaryDeviceId client_ids[]{{"pulsegen_plat.client"}, {}};

AuxiliaryDriver client_driver{
    .name = "client", .probe = pulsegen_client_probe, .remove = pulsegen_client_remove, .ids = client_ids};

int start() { return auxiliary_driver_register(&client_driver, &__this_module, "pulsegen_client"); }

void stop() { auxiliary_driver_unregister(&client_driver); }

} // namespace

MODULE("pulsegen_client", start, stop);
MODULE_INFO("import_ns=PULSEGEN");
MODULE_INFO("license=GPL");
MODULE_INFO("description=Vorak PMC Time-Aware IO Client Driver");
MODULE_INFO("alias=auxiliary:pulsegen_plat.client");
MODULE_INFO("depends=pulsegen_plat");
