// How a network card talks to the one at the other end. Older drivers know only the first 32 link modes, and
// have a record of their own for them.
#include "shared/interfaces/ethtool-request.h"
#include "shared/interfaces/ethtool.h"

#include "basic/log/log.h"
#include "fundamental/result.h"

#include <algorithm>

namespace {

// The record is followed by three masks: supported modes, those that are advertised, and the partner's.
class LinkSettings {
public:
    int read(int *fd, const char *ifname);
    int write(int *fd, const char *ifname);
    bool advertise(const uint32_t modes[N_ADVERTISE]);
    ethtool_link_settings *operator->() { return settings_.get(); }

private:
    int read_new(int *fd, const char *ifname);
    int read_old(int *fd, const char *ifname);
    int write_old(int *fd, const char *ifname);
    uint32_t *mask(int which) {
        return settings_->link_mode_masks + which * settings_->link_mode_masks_nwords;
    }
    int allocate(uint32_t command, int n_words);

    OwnedBlock<ethtool_link_settings> settings_;
};

enum { SUPPORTED, ADVERTISED, PARTNER, N_MASKS };

} // namespace

int LinkSettings::allocate(uint32_t command, int n_words) {
    settings_ = TRY_NEW(new_command<ethtool_link_settings>(command, static_cast<size_t>(n_words) * N_MASKS *
                                                                        sizeof(uint32_t)));
    settings_->link_mode_masks_nwords = static_cast<int8_t>(n_words);
    return 0;
}

int LinkSettings::read_new(int *fd, const char *ifname) {
    // Asked for no words, the kernel tells how many it has as a negative number.
    TRY(allocate(ETHTOOL_GLINKSETTINGS, 0));
    TRY(ethtool_request(fd, ifname, settings_.get()));
    const int n_words = -settings_->link_mode_masks_nwords;
    if (n_words <= 0 || n_words > INT8_MAX || settings_->cmd != ETHTOOL_GLINKSETTINGS)
        return -EOPNOTSUPP;
    TRY(allocate(ETHTOOL_GLINKSETTINGS, n_words));
    TRY(ethtool_request(fd, ifname, settings_.get()));
    return settings_->link_mode_masks_nwords == n_words && settings_->cmd == ETHTOOL_GLINKSETTINGS
               ? 0
               : -EOPNOTSUPP;
}

int LinkSettings::read_old(int *fd, const char *ifname) {
    ethtool_cmd old = {};
    old.cmd = ETHTOOL_GSET;
    TRY(ethtool_request(fd, ifname, &old));
    TRY(allocate(ETHTOOL_GSET, 1));
    settings_->speed = ethtool_cmd_speed(&old);
    settings_->duplex = old.duplex;
    settings_->port = old.port;
    settings_->phy_address = old.phy_address;
    settings_->autoneg = old.autoneg;
    settings_->mdio_support = old.mdio_support;
    settings_->eth_tp_mdix = old.eth_tp_mdix;
    settings_->eth_tp_mdix_ctrl = old.eth_tp_mdix_ctrl;
    *mask(SUPPORTED) = old.supported;
    *mask(ADVERTISED) = old.advertising;
    *mask(PARTNER) = old.lp_advertising;
    return 0;
}

int LinkSettings::read(int *fd, const char *ifname) {
    return read_new(fd, ifname) < 0 ? read_old(fd, ifname) : 0;
}

int LinkSettings::write_old(int *fd, const char *ifname) {
    ethtool_cmd old = {};
    old.cmd = ETHTOOL_SSET;
    ethtool_cmd_speed_set(&old, settings_->speed);
    old.duplex = settings_->duplex;
    old.port = settings_->port;
    old.phy_address = settings_->phy_address;
    old.autoneg = settings_->autoneg;
    old.mdio_support = settings_->mdio_support;
    old.eth_tp_mdix = settings_->eth_tp_mdix;
    old.eth_tp_mdix_ctrl = settings_->eth_tp_mdix_ctrl;
    old.supported = *mask(SUPPORTED);
    old.advertising = *mask(ADVERTISED);
    old.lp_advertising = *mask(PARTNER);
    return ethtool_request(fd, ifname, &old);
}

int LinkSettings::write(int *fd, const char *ifname) {
    if (settings_->cmd == ETHTOOL_GSET)
        return write_old(fd, ifname);
    settings_->cmd = ETHTOOL_SLINKSETTINGS;
    return ethtool_request(fd, ifname, settings_.get());
}

// Whether that differs from what is advertised now.
bool LinkSettings::advertise(const uint32_t modes[N_ADVERTISE]) {
    const int n_words = settings_->link_mode_masks_nwords, n_modes = N_ADVERTISE;
    bool changed =
        std::any_of(modes + std::min(n_words, n_modes), modes + n_modes, [](uint32_t w) { return w != 0; });
    for (int i = 0; i < n_words; i++)
        changed |= change_field(mask(ADVERTISED)[i], i < n_modes ? modes[i] : 0);
    return changed;
}

int ethtool_set_glinksettings(int *fd, const char *ifname, int autonegotiation,
                              const uint32_t advertise[N_ADVERTISE], uint64_t speed, int duplex, int port,
                              uint8_t mdi) {
    check(advertise);
    const bool advertises =
        std::any_of(advertise, advertise + N_ADVERTISE, [](uint32_t w) { return w != 0; });
    bool fixed = speed != 0 || duplex >= 0 || port >= 0;
    if (autonegotiation < 0 && !advertises && !fixed && mdi == ETH_TP_MDI_INVALID)
        return 0;
    if (fixed && (autonegotiation > 0 || advertises)) {
        log_debug("ethtool: autonegotiation is enabled, ignoring speed, duplex, or port settings.");
        fixed = false;
    } else if (fixed) {
        log_debug("ethtool: setting speed, duplex, or port, disabling autonegotiation.");
        autonegotiation = AUTONEG_DISABLE;
    }

    LinkSettings settings;
    int r = settings.read(fd, ifname);
    if (r < 0)
        return log_debug_errno(r, "ethtool: Cannot get device settings for %s: %m", ifname);

    bool changed = false;
    if (fixed && speed != 0)
        changed |=
            change_field(settings->speed, static_cast<uint32_t>(speed / 1000000 + (speed % 1000000 != 0)));
    if (fixed && duplex >= 0)
        changed |= change_field(settings->duplex, static_cast<uint8_t>(duplex));
    if (fixed && port >= 0)
        changed |= change_field(settings->port, static_cast<uint8_t>(port));
    if (advertises || autonegotiation >= 0)
        changed |= change_field(settings->autoneg,
                                static_cast<uint8_t>(advertises ? AUTONEG_ENABLE : autonegotiation));
    if (advertises)
        changed |= settings.advertise(advertise);
    if (mdi != ETH_TP_MDI_INVALID && settings->eth_tp_mdix_ctrl == ETH_TP_MDI_INVALID)
        log_debug("ethtool: setting MDI not supported for %s, ignoring.", ifname);
    else if (mdi != ETH_TP_MDI_INVALID)
        changed |= change_field(settings->eth_tp_mdix_ctrl, mdi);
    if (!changed)
        return 0;
    r = settings.write(fd, ifname);
    return r < 0 ? log_debug_errno(r, "ethtool: Cannot set device settings for %s: %m", ifname) : 0;
}
