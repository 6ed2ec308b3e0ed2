#pragma once
// Settings of an SR-IOV network card's virtual functions, which guests use as cards of their own. Each
// [SR-IOV] section of a configuration file is about one of them.
#include "basic/collections/hash-containers.h"
#include "basic/text/name-table.h"
#include "fundamental/api.h"
#include "shared/config/config-files.h"

#include <net/ethernet.h>
#include <stdint.h>

struct cv_device;
struct cv_netlink_message;

// The kernel's numbers.
enum SriovLinkState : int {
    SR_IOV_LINK_STATE_AUTO, // that of the card
    SR_IOV_LINK_STATE_ENABLE,
    SR_IOV_LINK_STATE_DISABLE,
    _SR_IOV_LINK_STATE_INVALID = -EINVAL,
};

struct SriovSection {
    ConfigSection *section;
    OrderedHashmap *sr_iov_by_section; // where the record is listed; not its own

    uint32_t vf;                                  // UINT32_MAX: not told yet
    uint32_t vlan;                                // 0: none
    uint32_t qos;                                 // priority in the VLAN
    uint16_t vlan_proto;                          // ETHERTYPE_VLAN or 802.1ad, in host order
    int vf_spoof_check_setting, query_rss, trust; // negative: unset
    SriovLinkState link_state;
    ether_addr mac; // zeros: unset
};

CV_API_BEGIN
// Finds the section's record, or makes one. The map and its records belong to the caller.
int sr_iov_new_static(OrderedHashmap **sr_iov_by_section, const char *filename, unsigned section_line,
                      SriovSection **ret);
SriovSection *sr_iov_free(SriovSection *sr_iov);
// What a parser does with the record when the value is bad.
void sr_iov_free_or_set_invalidp(SriovSection **sr_iov);
void sr_iov_hash_func(const SriovSection *sr_iov, SiphashState *state);
int sr_iov_compare_func(const SriovSection *a, const SriovSection *b);

// To be called once all files are read: of two sections about one function the later one stays.
int sr_iov_drop_invalid_sections(uint32_t num_vfs, OrderedHashmap *sr_iov_by_section);

int sr_iov_set_netlink_message(SriovSection *sr_iov, cv_netlink_message *request);
int sr_iov_get_num_vfs(cv_device *device, uint32_t *ret);
// UINT32_MAX: as many as there are or as the sections need, whichever is more.
int sr_iov_set_num_vfs(cv_device *device, uint32_t num_vfs, OrderedHashmap *sr_iov_by_section);

CONFIG_PARSER(config_parse_sr_iov_uint32); // all but the last one: OrderedHashmap * with the sections
CONFIG_PARSER(config_parse_sr_iov_boolean);
CONFIG_PARSER(config_parse_sr_iov_link_state);
CONFIG_PARSER(config_parse_sr_iov_vlan_proto);
CONFIG_PARSER(config_parse_sr_iov_mac);
CONFIG_PARSER(config_parse_sr_iov_num_vfs); // uint32_t
CV_API_END
