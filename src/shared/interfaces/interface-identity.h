#pragma once
// What identifies a network interface across boots, what type it is, and which hardware addresses it can be
// given.
#include "basic/identifier-type.h"
#include "basic/net/link-address.h"
#include "fundamental/api.h"

struct cv_device;

CV_API_BEGIN
// The best of the device's lasting names, which belongs to the device; NULL when it has none.
const char *net_get_persistent_name(cv_device *device);
int net_get_type_string(cv_device *device, uint16_t iftype, char **ret); // "wlan", or "ether" and its likes

// A number that only this machine has for the name, always the same one. -ENODATA: the device has no name
// that lasts.
int net_get_unique_predictable_data(cv_device *device, bool use_sysname, uint64_t *ret);
int net_get_unique_predictable_data_from_name(const char *name, const cv_id128_t *key, uint64_t *ret);

// By the kernel's operational state and flags.
bool netif_has_carrier(uint8_t operstate, unsigned flags);

// Makes a new address fit for the interface, or refuses it with -EINVAL. An address that somebody configured
// (is_static) is changed only where it must be, and not in silence. InfiniBand keeps a part of the current
// one.
int net_verify_hardware_address(const char *ifname, bool is_static, uint16_t iftype,
                                const hw_addr_data *infiniband_address, hw_addr_data *address);
CV_API_END
