/*
 * Talks to network cards through the SIOCETHTOOL ioctl, with ethtool_request() as the one way to
 * the kernel. A setter first returns early if nothing is wanted, then reads the card's current
 * record, edits that same record, and sends it back under the matching "set" command only if a
 * field really changed. Fields nobody asked for therefore go back with the values just read.
 * Between reading and writing nothing is locked, so a change made by somebody else in that time
 * can be overwritten.
 */
#include "shared/interfaces/ethtool.h"

#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/interfaces/ethtool-request.h"

#include <initializer_list>
#include <linux/sockios.h>
#include <net/if.h>
#include <sys/ioctl.h>

// Opens the socket on first use and leaves it in the caller's place, so later calls with the same
// place reuse it. On failure the place stays negative and the next call tries again. The caller
// owns the descriptor.
int ethtool_connect(int *fd) {
    check(fd);
    if (*fd >= 0)
        return 0;
    const int r = socket_ioctl_fd();
    if (r < 0)
        return log_debug_errno(r, "ethtool: could not create control socket: %m");
    *fd = r;
    return 0;
}

// The kernel reads the command number from the start of the record and writes its answer into the
// same memory, so the record must be big enough for that command, including data behind the
// struct.
int ethtool_request(int *fd, const char *ifname, void *command) {
    check(ifname);
    // The limit includes the final NUL: with an IFNAMSIZ of 16, names of up to 15 characters pass.
    if (strlen(ifname) >= IFNAMSIZ) // cut off, it could be the name of another one
        return -ENODEV;
    TRY(ethtool_connect(fd));
    ifreq request = {};
    (void) strscpy(request.ifr_name, ifname);
    request.ifr_data = static_cast<char *>(command);
    return ioctl(*fd, SIOCETHTOOL, &request) < 0 ? -errno : 0;
}

// ---- Questions ----

int ethtool_get_driver(int *fd, const char *ifname, char **ret) {
    check(ret);
    ethtool_drvinfo info = {};
    info.cmd = ETHTOOL_GDRVINFO;
    TRY(ethtool_request(fd, ifname, &info));
    // A driver that gives no name is reported as missing data rather than as an empty string. The
    // copy below is bounded by the field's size, so it doesn't depend on a final NUL.
    if (!*info.driver)
        return -ENODATA;
    *ret = TRY_NEW(strndup(info.driver, sizeof info.driver));
    return 0;
}

int ethtool_get_link_info(int *fd, const char *ifname, int *ret_autonegotiation, uint64_t *ret_speed,
                          Duplex *ret_duplex, EthernetPort *ret_port) {
    ethtool_cmd settings = {};
    settings.cmd = ETHTOOL_GSET;
    TRY(ethtool_request(fd, ifname, &settings));
    if (ret_autonegotiation)
        *ret_autonegotiation = settings.autoneg;
    if (ret_speed) {
        // The kernel counts megabits, with all bits set for an unknown speed. That mark is widened
        // to UINT64_MAX instead of being multiplied. The product needs 64 bits: 10000 megabits are
        // 10000000000 bits, more than 32 bits can hold.
        const uint32_t megabits = ethtool_cmd_speed(&settings);
        *ret_speed = megabits == UINT32_MAX ? UINT64_MAX : megabits * uint64_t(1000000);
    }
    if (ret_duplex)
        *ret_duplex = static_cast<Duplex>(settings.duplex);
    if (ret_port)
        *ret_port = static_cast<EthernetPort>(settings.port);
    return 0;
}

int ethtool_get_permanent_hw_addr(int *fd, const char *ifname, hw_addr_data *ret) {
    check(ret);
    // Serves callers that pass no place for a socket: this one is opened for the request and
    // closed on return.
    OwnedFd own;
    const auto address = TRY_NEW(new_command<ethtool_perm_addr>(ETHTOOL_GPERMADDR, HW_ADDR_MAX_SIZE));
    // On the way in, size tells the kernel how much room lies behind the struct; on the way out it
    // is the length of the address.
    address->size = HW_ADDR_MAX_SIZE;
    TRY(ethtool_request(fd ? fd : InOut(own), ifname, address.get()));
    if (address->size == 0)
        return -ENODATA;
    // Checked before the copy, because a length beyond the room would read past the allocated
    // block.
    if (address->size > HW_ADDR_MAX_SIZE)
        return -EINVAL;
    (void) hw_addr_set(ret, address->data, address->size);
    return 0;
}

// ---- Orders ----

int ethtool_set_wol(int *fd, const char *ifname, uint32_t options, const uint8_t password[6]) {
    // A password alone is enough to act: with options unset, the current ones are kept and
    // SecureOn is added if the card supports it. With neither, the card isn't even asked.
    if (options == WOL_UNSET && !password)
        return 0;
    ethtool_wolinfo current = {};
    current.cmd = ETHTOOL_GWOL;
    // The kernel's answer can contain the current password, and the new one is copied in later, so
    // the record is wiped on each way out, including errors.
    const OnExit forget_password([&] { explicit_bzero(&current, sizeof current); });
    TRY(ethtool_request(fd, ifname, &current));

    if (options == WOL_UNSET)
        options = current.wolopts | (current.supported & WOL_SECUREON);
    // Options the card lacks are dropped instead of failing the whole order. Wanting magic and
    // SecureOn, 0x60, from a card that supports 0x21 leaves 0x60 & 0x21 = 0x20, magic alone.
    if (const uint32_t unsupported = options & ~current.supported) {
        OwnedString names;
        (void) wol_options_to_string_alloc(unsupported, Out(names));
        log_debug("Network interface %s does not support requested Wake on LAN options \"%s\", ignoring.",
                  ifname, or_none(names.get()));
        options &= current.supported;
    }

    bool changed = change_field(current.wolopts, options);
    // The password counts only while SecureOn survived the masking above. A new password must set
    // the mark by itself, since the options may be the same as before.
    if ((options & WOL_SECUREON) && password &&
        memcmp(current.sopass, password, sizeof current.sopass) != 0) {
        memcpy(current.sopass, password, sizeof current.sopass);
        changed = true;
    }
    if (!changed)
        return 0;
    current.cmd = ETHTOOL_SWOL;
    return ethtool_request(fd, ifname, &current);
}

// A count that the card has, how many it can have, and how many there shall be.
struct CardCount {
    // Refers into the record read from the card, so a change made here is what gets sent back.
    uint32_t &current;
    uint32_t max;
    OptionalU32 wanted;
};

// A wanted 0 or anything above the maximum becomes the maximum: with a maximum of 4096, both 0 and
// 8192 give 4096. The comparison comes after that, so a card already at 4096 needs no order.
static bool change_counts(std::initializer_list<CardCount> counts) {
    bool changed = false;
    for (const auto &[current, max, wanted] : counts)
        if (wanted.set)
            changed |= change_field(current, wanted.value == 0 || wanted.value > max ? max : wanted.value);
    return changed;
}

int ethtool_set_nic_buffer_size(int *fd, const char *ifname, const EthtoolRingSizes *sizes) {
    check(sizes);
    if (!sizes->rx.set && !sizes->rx_mini.set && !sizes->rx_jumbo.set && !sizes->tx.set)
        return 0;
    ethtool_ringparam ring = {};
    ring.cmd = ETHTOOL_GRINGPARAM;
    TRY(ethtool_request(fd, ifname, &ring));
    if (!change_counts({{ring.rx_pending, ring.rx_max_pending, sizes->rx},
                        {ring.rx_mini_pending, ring.rx_mini_max_pending, sizes->rx_mini},
                        {ring.rx_jumbo_pending, ring.rx_jumbo_max_pending, sizes->rx_jumbo},
                        {ring.tx_pending, ring.tx_max_pending, sizes->tx}}))
        return 0;
    ring.cmd = ETHTOOL_SRINGPARAM;
    return ethtool_request(fd, ifname, &ring);
}

int ethtool_set_channels(int *fd, const char *ifname, const EthtoolChannels *channels) {
    check(channels);
    if (!channels->rx.set && !channels->tx.set && !channels->other.set && !channels->combined.set)
        return 0;
    ethtool_channels current = {};
    current.cmd = ETHTOOL_GCHANNELS;
    TRY(ethtool_request(fd, ifname, &current));
    if (!change_counts({{current.rx_count, current.max_rx, channels->rx},
                        {current.tx_count, current.max_tx, channels->tx},
                        {current.other_count, current.max_other, channels->other},
                        {current.combined_count, current.max_combined, channels->combined}}))
        return 0;
    current.cmd = ETHTOOL_SCHANNELS;
    return ethtool_request(fd, ifname, &current);
}

// For all three numbers negative means unset, 0 off, and a positive value is passed on as it is.
int ethtool_set_flow_control(int *fd, const char *ifname, int rx, int tx, int autonegotiation) {
    if (rx < 0 && tx < 0 && autonegotiation < 0)
        return 0;
    ethtool_pauseparam pause = {};
    pause.cmd = ETHTOOL_GPAUSEPARAM;
    TRY(ethtool_request(fd, ifname, &pause));
    const auto change = [](uint32_t &field, int wanted) {
        return wanted >= 0 && change_field(field, static_cast<uint32_t>(wanted));
    };
    // Both changes are made before the condition below, because its && stops early and would
    // otherwise leave a wanted value out of the record.
    const bool rx_changed = change(pause.rx_pause, rx), tx_changed = change(pause.tx_pause, tx);
    if (!change(pause.autoneg, autonegotiation) && !rx_changed && !tx_changed)
        return 0;
    pause.cmd = ETHTOOL_SPAUSEPARAM;
    return ethtool_request(fd, ifname, &pause);
}

// Pairs each optional setting with the kernel field of the same name, so that one loop can check
// them all and another can apply them. The two adaptive switches are plain ints with a negative
// unset value and are handled by hand.
static constexpr struct {
    OptionalU32 EthtoolCoalesce::*wanted;
    uint32_t ethtool_coalesce::*current;
} coalesce_fields[] = {
#define FIELD(name)                                                                                          \
    { &EthtoolCoalesce::name, &ethtool_coalesce::name }
    FIELD(rx_coalesce_usecs),
    FIELD(rx_max_coalesced_frames),
    FIELD(rx_coalesce_usecs_irq),
    FIELD(rx_max_coalesced_frames_irq),
    FIELD(tx_coalesce_usecs),
    FIELD(tx_max_coalesced_frames),
    FIELD(tx_coalesce_usecs_irq),
    FIELD(tx_max_coalesced_frames_irq),
    FIELD(stats_block_coalesce_usecs),
    FIELD(pkt_rate_low),
    FIELD(rx_coalesce_usecs_low),
    FIELD(rx_max_coalesced_frames_low),
    FIELD(tx_coalesce_usecs_low),
    FIELD(tx_max_coalesced_frames_low),
    FIELD(pkt_rate_high),
    FIELD(rx_coalesce_usecs_high),
    FIELD(rx_max_coalesced_frames_high),
    FIELD(tx_coalesce_usecs_high),
    FIELD(tx_max_coalesced_frames_high),
    FIELD(rate_sample_interval),
#undef FIELD
};

int ethtool_set_nic_coalesce_settings(int *fd, const char *ifname, const EthtoolCoalesce *coalesce) {
    check(coalesce);
    // A copy, because the interval is converted in place and the caller's settings are const.
    EthtoolCoalesce wanted = *coalesce;
    OptionalU32 &interval = wanted.rate_sample_interval;
    // Microseconds become whole seconds, rounded up so that a short interval doesn't turn into 0:
    // 1500000 gives 1 + 1 = 2, and 1 gives 0 + 1 = 1. Adding 999999 before dividing could overflow
    // near the top of the range.
    interval.value = interval.value / 1000000 + (interval.value % 1000000 != 0);

    bool any = wanted.use_adaptive_rx_coalesce >= 0 || wanted.use_adaptive_tx_coalesce >= 0;
    for (const auto &field : coalesce_fields)
        any |= (wanted.*field.wanted).set;
    if (!any)
        return 0;

    ethtool_coalesce current = {};
    current.cmd = ETHTOOL_GCOALESCE;
    TRY(ethtool_request(fd, ifname, &current));
    // Uses |= throughout, so that each wanted field is stored even after an earlier one has
    // already changed.
    bool changed = false;
    for (const auto &field : coalesce_fields)
        if (const OptionalU32 value = wanted.*field.wanted; value.set)
            changed |= change_field(current.*field.current, value.value);
    if (wanted.use_adaptive_rx_coalesce >= 0)
        changed |= change_field(current.use_adaptive_rx_coalesce, uint32_t(wanted.use_adaptive_rx_coalesce));
    if (wanted.use_adaptive_tx_coalesce >= 0)
        changed |= change_field(current.use_adaptive_tx_coalesce, uint32_t(wanted.use_adaptive_tx_coalesce));
    if (!changed)
        return 0;
    current.cmd = ETHTOOL_SCOALESCE;
    return ethtool_request(fd, ifname, &current);
}
