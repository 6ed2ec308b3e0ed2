#include "shared/interfaces/virtual-functions.h"

#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-log.h"
#include "libcorvane/cv-device/device.h"
#include "libcorvane/cv-netlink/netlink-message.h"

#include <algorithm>
#include <arpa/inet.h>
#include <linux/if_ether.h>
#include <linux/if_link.h>
#include <stdio.h>

// ---- Records ----

SriovSection *sr_iov_free(SriovSection *sr_iov) {
    if (!sr_iov)
        return nullptr;
    if (sr_iov->section)
        (void) hashmap_remove_value(sr_iov->sr_iov_by_section, sr_iov->section, sr_iov);
    free(sr_iov->section);
    return destroy_object(sr_iov);
}
using OwnedSriovSection = Owned<SriovSection, sr_iov_free>;

int sr_iov_new_static(OrderedHashmap **sr_iov_by_section, const char *filename, unsigned section_line,
                      SriovSection **ret) {
    check(sr_iov_by_section && filename && section_line > 0 && ret);
    OwnedConfigSection section;
    TRY(config_section_new(filename, section_line, Out(section)));
    if (auto *known = hashmap_get<SriovSection>(*sr_iov_by_section, section.get())) {
        *ret = known;
        return 0;
    }
    OwnedSriovSection sr_iov = TRY_NEW(OwnedSriovSection(make_object(SriovSection{
        .section = nullptr,
        .sr_iov_by_section = nullptr,
        .vf = UINT32_MAX,
        .vlan = 0,
        .qos = 0,
        .vlan_proto = ETH_P_8021Q,
        .vf_spoof_check_setting = -1,
        .query_rss = -1,
        .trust = -1,
        .link_state = _SR_IOV_LINK_STATE_INVALID,
        .mac = {},
    })));
    TRY(hashmap_ensure_put(sr_iov_by_section, &config_section_hash_ops, section.get(), sr_iov.get()));
    sr_iov->section = section.release();
    sr_iov->sr_iov_by_section = *sr_iov_by_section;
    *ret = sr_iov.release();
    return 0;
}

void sr_iov_free_or_set_invalidp(SriovSection **sr_iov) {
    check(sr_iov);
    if (*sr_iov && (*sr_iov)->section)
        (*sr_iov)->section->invalid = true;
    else
        (void) sr_iov_free(*sr_iov);
    *sr_iov = nullptr;
}

void sr_iov_hash_func(const SriovSection *sr_iov, SiphashState *state) {
    siphash24_compress_value(sr_iov->vf, state);
}
int sr_iov_compare_func(const SriovSection *a, const SriovSection *b) {
    return (a->vf > b->vf) - (a->vf < b->vf);
}
static constexpr hash_ops by_function = typed_hash_ops<sr_iov_hash_func, sr_iov_compare_func>;

// Says why the record is dropped.
static bool lacks_function(const SriovSection &sr_iov, uint32_t num_vfs) {
    const ConfigSection &section = *sr_iov.section;
    if (sr_iov.vf == UINT32_MAX)
        (void) log_warning_errno(synthetic_errno(EINVAL),
                                 "%s: [SR-IOV] section without VirtualFunction= field configured. "
                                 "Ignoring [SR-IOV] section from line %u.",
                                 section.filename, section.line);
    else if (sr_iov.vf >= num_vfs)
        (void) log_warning_errno(synthetic_errno(EINVAL),
                                 "%s: VirtualFunction= must be smaller than the value specified in "
                                 "SR-IOVVirtualFunctions=. Ignoring [SR-IOV] section from line %u.",
                                 section.filename, section.line);
    return sr_iov.vf >= num_vfs;
}

int sr_iov_drop_invalid_sections(uint32_t num_vfs, OrderedHashmap *sr_iov_by_section) {
    OwnedSet by_vf;
    for (SriovSection *sr_iov : values<SriovSection>(sr_iov_by_section)) {
        ConfigSection *section = sr_iov->section;
        if (section->invalid)
            continue;
        if (lacks_function(*sr_iov, num_vfs)) {
            section->invalid = true;
            continue;
        }
        if (auto *earlier = set_remove<SriovSection>(by_vf.get(), sr_iov)) {
            const unsigned line = earlier->section->line;
            log_warning("%s: Conflicting [SR-IOV] section is specified at line %u and %u, "
                        "dropping the [SR-IOV] section specified at line %u.",
                        section->filename, section->line, line, line);
            earlier->section->invalid = true;
        }
        if (set_ensure_put(InOut(by_vf), &by_function, sr_iov) < 0)
            return log_oom();
    }
    for (SriovSection *sr_iov : values<SriovSection>(sr_iov_by_section))
        if (sr_iov->section->invalid)
            (void) sr_iov_free(sr_iov);
    return 0;
}

// ---- The kernel ----

int sr_iov_set_netlink_message(SriovSection *sr_iov, cv_netlink_message *request) {
    check(sr_iov && request);
    const auto append = [&](uint16_t type, const auto &record) {
        return cv_netlink_message_append_data(request, type, &record, sizeof record);
    };
    const auto append_setting = [&](uint16_t type, int setting) {
        const ifla_vf_spoofchk record = {sr_iov->vf,
                                         static_cast<uint32_t>(setting)}; // they all look like this
        return setting < 0 ? 0 : append(type, record);
    };
    TRY(cv_netlink_message_open_container(request, IFLA_VFINFO_LIST));
    TRY(cv_netlink_message_open_container(request, IFLA_VF_INFO));
    if (!memeqbyte(0, &sr_iov->mac, sizeof sr_iov->mac)) {
        ifla_vf_mac mac = {.vf = sr_iov->vf, .mac = {}};
        memcpy(mac.mac, &sr_iov->mac, sizeof sr_iov->mac);
        TRY(append(IFLA_VF_MAC, mac));
    }
    TRY(append_setting(IFLA_VF_SPOOFCHK, sr_iov->vf_spoof_check_setting));
    TRY(append_setting(IFLA_VF_RSS_QUERY_EN, sr_iov->query_rss));
    TRY(append_setting(IFLA_VF_TRUST, sr_iov->trust));
    TRY(append_setting(IFLA_VF_LINK_STATE, sr_iov->link_state));
    if (sr_iov->vlan > 0) {
        ifla_vf_vlan_info vlan;
        memset(&vlan, 0, sizeof vlan); // the gap at its end as well
        vlan.vf = sr_iov->vf;
        vlan.vlan = sr_iov->vlan;
        vlan.qos = sr_iov->qos;
        vlan.vlan_proto = htons(sr_iov->vlan_proto);
        TRY(cv_netlink_message_open_container(request, IFLA_VF_VLAN_LIST));
        TRY(append(IFLA_VF_VLAN_INFO, vlan));
        TRY(cv_netlink_message_close_container(request));
    }
    TRY(cv_netlink_message_close_container(request));
    TRY(cv_netlink_message_close_container(request));
    return 0;
}

int sr_iov_get_num_vfs(cv_device *device, uint32_t *ret) {
    check(device && ret);
    const char *text;
    TRY(cv_device_get_sysattr_value(device, "device/sriov_numvfs", &text));
    return safe_atou(text, ret);
}

// -ERANGE: the card can't have so many.
static int check_limit(cv_device *device, uint32_t num_vfs) {
    const char *text;
    int r = cv_device_get_sysattr_value(device, "device/sriov_totalvfs", &text);
    if (r == -ENOENT)
        return 0;
    if (r < 0)
        return log_device_debug_errno(device, r, "Failed to read device/sriov_totalvfs sysfs attribute: %m");
    uint32_t max;
    r = safe_atou(text, &max);
    if (r < 0)
        return log_device_debug_errno(device, r,
                                      "Failed to parse device/sriov_totalvfs sysfs attribute '%s': %m", text);
    if (num_vfs > max)
        return log_device_debug_errno(device, synthetic_errno(ERANGE),
                                      "Specified number of virtual functions is out of range. "
                                      "The maximum allowed value is %u.",
                                      max);
    return 0;
}

int sr_iov_set_num_vfs(cv_device *device, uint32_t num_vfs, OrderedHashmap *sr_iov_by_section) {
    check(device);
    if (num_vfs == UINT32_MAX) {
        num_vfs = 0;
        for (const SriovSection *sr_iov : values<SriovSection>(sr_iov_by_section))
            num_vfs = std::max(num_vfs, sr_iov->vf + 1);
        if (num_vfs == 0)
            return 0;
        uint32_t current;
        if (const int r = sr_iov_get_num_vfs(device, &current); r < 0)
            return log_device_debug_errno(device, r,
                                          "Failed to get the current number of SR-IOV virtual functions: %m");
        if (current >= num_vfs)
            return 0;
    } else if (num_vfs == 0) {
        const int r = cv_device_set_sysattr_value(device, "device/sriov_numvfs", "0");
        if (r < 0)
            (void) log_device_debug_errno(
                device, r, "Failed to write device/sriov_numvfs sysfs attribute, ignoring: %m");
        return r == -ENOENT ? 0 : r;
    }

    TRY(check_limit(device, num_vfs));
    char text[sizeof "4294967295"];
    (void) snprintf(text, sizeof text, "%u", num_vfs);
    int r = cv_device_set_sysattr_value(device, "device/sriov_numvfs", text);
    if (r == -EBUSY) { // from one number to another the way leads over none
        r = cv_device_set_sysattr_value(device, "device/sriov_numvfs", "0");
        if (r >= 0)
            r = cv_device_set_sysattr_value(device, "device/sriov_numvfs", text);
    }
    if (r < 0)
        return log_device_debug_errno(device, r, "Failed to write device/sriov_numvfs sysfs attribute: %m");
    log_device_debug(device, "device/sriov_numvfs sysfs attribute set to '%s'.", text);
    return 0;
}
