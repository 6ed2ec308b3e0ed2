// What network cards do in place of the processor: each feature has a name and a bit that only the kernel
// knows.
#include "shared/interfaces/ethtool-request.h"
#include "shared/interfaces/ethtool.h"

#include "basic/log/log.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <algorithm>

// As the kernel names them. The last one stands for all that begin so.
static constexpr const char *feature_names[] = {
    "tx-scatter-gather",
    "tx-checksum-ipv4",
    "tx-checksum-ip-generic",
    "tx-checksum-ipv6",
    "highdma",
    "tx-scatter-gather-fraglist",
    "tx-vlan-hw-insert",
    "rx-vlan-hw-parse",
    "rx-vlan-filter",
    "tx-vlan-stag-hw-insert",
    "rx-vlan-stag-hw-parse",
    "rx-vlan-stag-filter",
    "vlan-challenged",
    "tx-generic-segmentation",
    "tx-lockless",
    "netns-local",
    "rx-gro",
    "rx-gro-hw",
    "rx-lro",
    "tx-tcp-segmentation",
    "tx-gso-robust",
    "tx-tcp-ecn-segmentation",
    "tx-tcp-mangleid-segmentation",
    "tx-tcp6-segmentation",
    "tx-fcoe-segmentation",
    "tx-gre-segmentation",
    "tx-gre-csum-segmentation",
    "tx-ipxip4-segmentation",
    "tx-ipxip6-segmentation",
    "tx-udp_tnl-segmentation",
    "tx-udp_tnl-csum-segmentation",
    "tx-gso-partial",
    "tx-tunnel-remcsum-segmentation",
    "tx-sctp-segmentation",
    "tx-esp-segmentation",
    "tx-udp-segmentation",
    "tx-gso-list",
    "tx-checksum-fcoe-crc",
    "tx-checksum-sctp",
    "fcoe-mtu",
    "rx-ntuple-filter",
    "rx-hashing",
    "rx-checksum",
    "tx-nocache-copy",
    "loopback",
    "rx-fcs",
    "rx-all",
    "l2-fwd-offload",
    "hw-tc-offload",
    "esp-hw-offload",
    "esp-tx-csum-hw-offload",
    "rx-udp_tunnel-port-offload",
    "tls-hw-record",
    "tls-hw-tx-offload",
    "tls-hw-rx-offload",
    "rx-gro-list",
    "macsec-hw-offload",
    "rx-udp-gro-forwarding",
    "hsr-tag-ins-offload",
    "hsr-tag-rm-offload",
    "hsr-fwd-offload",
    "hsr-dup-offload",
    "tx-checksum-",
};
static_assert(ELEMENTSOF(feature_names) == N_ETHTOOL_FEATURES);
constexpr int ALL_CHECKSUMS = N_ETHTOOL_FEATURES - 1;

namespace {

// The names of the running kernel's features, by their bits.
struct FeatureNames {
    OwnedBlock<ethtool_gstrings> strings;
    uint32_t count;

    // Without a NUL when it is as long as it can be.
    const char *operator[](uint32_t bit) const {
        return reinterpret_cast<const char *>(strings->data) + size_t(bit) * ETH_GSTRING_LEN;
    }
};

// What the card can do, and what it shall do from now on.
struct FeatureChange {
    const ethtool_get_features_block *current;
    ethtool_set_features_block *wanted;

    int set(uint32_t bit, bool on) {
        const uint32_t word = bit / 32, mask = uint32_t(1) << bit % 32;
        if (!(current[word].available & mask) || (current[word].never_changed & mask))
            return -EOPNOTSUPP;
        wanted[word].valid |= mask;
        wanted[word].requested = on ? wanted[word].requested | mask : wanted[word].requested & ~mask;
        return 0;
    }
    bool is_set(uint32_t bit) const { return wanted[bit / 32].valid & uint32_t(1) << bit % 32; }
};

} // namespace

static int read_names(int *fd, const char *ifname, FeatureNames *ret) {
    const auto info = TRY_NEW(new_command<ethtool_sset_info>(ETHTOOL_GSSET_INFO, sizeof(uint32_t)));
    info->sset_mask = 1u << ETH_SS_FEATURES;
    TRY(ethtool_request(fd, ifname, info.get()));
    const uint32_t count = info->data[0];
    if (info->sset_mask == 0 || count == 0)
        return -EOPNOTSUPP;
    ret->strings = TRY_NEW(new_command<ethtool_gstrings>(ETHTOOL_GSTRINGS, size_t(count) * ETH_GSTRING_LEN));
    ret->strings->string_set = ETH_SS_FEATURES;
    ret->strings->len = count;
    TRY(ethtool_request(fd, ifname, ret->strings.get()));
    ret->count = count;
    return 0;
}

static int set_feature(const FeatureNames &names, FeatureChange &change, const char *name, bool on) {
    for (uint32_t bit = 0; bit < names.count; bit++)
        if (strneq(names[bit], name, ETH_GSTRING_LEN))
            return change.set(bit, on);
    return -ENODATA;
}

// Those that were asked for by their whole names keep what they got.
static int set_all_checksums(const FeatureNames &names, FeatureChange &change, bool on) {
    const char *prefix = feature_names[ALL_CHECKSUMS];
    int error = -ENODATA;
    bool any = false;
    for (uint32_t bit = 0; bit < names.count; bit++) {
        if (!strneq(names[bit], prefix, strlen(prefix)) || change.is_set(bit))
            continue;
        if (const int r = change.set(bit, on); r < 0)
            error = r;
        else
            any = true;
    }
    return any ? 0 : error;
}

int ethtool_set_features(int *fd, const char *ifname, const int features[N_ETHTOOL_FEATURES]) {
    check(features);
    if (std::all_of(features, features + N_ETHTOOL_FEATURES, [](int feature) { return feature < 0; }))
        return 0;
    FeatureNames names;
    int r = read_names(fd, ifname, &names);
    if (r < 0)
        return log_debug_errno(r, "ethtool: could not get ethtool feature strings: %m");

    const uint32_t n_words = (names.count + 31) / 32;
    const auto current =
        new_command<ethtool_gfeatures>(ETHTOOL_GFEATURES, n_words * sizeof(ethtool_get_features_block));
    const auto wanted =
        new_command<ethtool_sfeatures>(ETHTOOL_SFEATURES, n_words * sizeof(ethtool_set_features_block));
    if (!current || !wanted)
        return log_oom_debug();
    current->size = wanted->size = n_words;
    r = ethtool_request(fd, ifname, current.get());
    if (r < 0)
        return log_debug_errno(r, "ethtool: could not get ethtool features for %s: %m", ifname);

    FeatureChange change = {current->features, wanted->features};
    for (int i = 0; i <= ALL_CHECKSUMS; i++) {
        if (features[i] < 0)
            continue;
        r = i == ALL_CHECKSUMS ? set_all_checksums(names, change, features[i] > 0)
                               : set_feature(names, change, feature_names[i], features[i] > 0);
        if (r < 0)
            (void) log_debug_errno(r, "ethtool: could not set feature %s for %s, ignoring: %m",
                                   feature_names[i], ifname);
    }
    r = ethtool_request(fd, ifname, wanted.get());
    return r < 0 ? log_debug_errno(r, "ethtool: could not set ethtool features for %s", ifname) : 0;
}
