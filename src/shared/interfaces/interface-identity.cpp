/*
 * Derives stable names, numbers and type strings for network interfaces, and checks hardware
 * addresses before they are assigned. A lasting name from the device's properties is hashed
 * together with the machine's ID into a number that stays the same across boots. Address checking
 * goes by interface type, edits the address in place where it can be mended, and refuses it with
 * -EINVAL where it can't; warnings are logged for static addresses alone.
 */
#include "shared/interfaces/interface-identity.h"

#include "basic/collections/key-hashing.h"
#include "basic/log/log.h"
#include "basic/system/kernel-names.h"
#include "basic/text/text-edit.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-log.h"
#include "libcorvane/cv-device/device.h"
#include "libcorvane/cv-id128/identifier.h"

#include <initializer_list>
#include <linux/if.h>
#include <net/if_arp.h>

// The order is the ranking: the first property present wins. Changing it would give devices that
// have several of them another name, and with it another number from
// net_get_unique_predictable_data().
const char *net_get_persistent_name(cv_device *device) {
    check(device);
    for (const char *property :
         {"ID_NET_NAME_ONBOARD", "ID_NET_NAME_SLOT", "ID_NET_NAME_PATH", "ID_NET_NAME_MAC"})
        if (const char *name; cv_device_get_property_value(device, property, &name) >= 0)
            return name;
    return nullptr;
}

// The device's own type comes first, as it is the finer one: a wireless card can say "wlan" where
// its hardware type is that of Ethernet. Otherwise the kernel's name for the type is lowercased,
// so "ETHER" becomes "ether". -ENOENT means that neither is known. The caller frees the result.
int net_get_type_string(cv_device *device, uint16_t iftype, char **ret) {
    check(ret);
    const char *type = nullptr;
    if (device && cv_device_get_devtype(device, &type) >= 0 && !is_empty(type)) {
        *ret = TRY_NEW(strdup(type));
        return 0;
    }
    type = arphrd_to_name(iftype);
    if (!type)
        return -ENOENT;
    *ret = ascii_strlower(TRY_NEW(strdup(type)));
    return 0;
}

int net_get_unique_predictable_data_from_name(const char *name, const cv_id128_t *key, uint64_t *ret) {
    check(name && key && ret);
    cv_id128_t machine;
    TRY(cv_id128_get_machine(&machine));
    SiphashState state;
    siphash24_init(&state, key->bytes);
    // The machine's ID goes in first and the name after it, without its final NUL. Order, lengths
    // and key all shape the result, so changing any of them changes every number derived here.
    siphash24_compress(&machine, sizeof machine, &state);
    siphash24_compress(name, strlen(name), &state);
    *ret = siphash24_finalize(&state);
    return 0;
}

int net_get_unique_predictable_data(cv_device *device, bool use_sysname, uint64_t *ret) {
    // Never to be changed: the hardware addresses of interfaces come from it.
    static constexpr cv_id128_t key = CV_ID128("82a040263243bfd245afecf834b5d32f");
    check(device && ret);
    const char *name = net_get_persistent_name(device);
    // The kernel's name is a fallback that the caller has to ask for, since it can differ from one
    // boot to the next. A failure leaves the name NULL, which is handled below.
    if (!name && use_sysname)
        (void) cv_device_get_sysname(device, &name);
    if (!name)
        return log_device_debug_errno(device, synthetic_errno(ENODATA),
                                      "No stable identifying information found");
    log_device_debug(device, "Using \"%s\" as stable identifying information", name);
    return net_get_unique_predictable_data_from_name(name, &key, ret);
}

// In the unknown state the link must be up below and running, and not dormant: the mask includes
// IFF_DORMANT but the expected value doesn't, so a set dormant flag makes the comparison fail.
bool netif_has_carrier(uint8_t operstate, unsigned flags) {
    // Some drivers never tell the state; then the flags do.
    return operstate == IF_OPER_UP ||
           (operstate == IF_OPER_UNKNOWN &&
            (flags & (IFF_LOWER_UP | IFF_DORMANT | IFF_RUNNING)) == (IFF_LOWER_UP | IFF_RUNNING));
}

// ---- Hardware addresses ----

#define log_interface_warning(ifname, ...)                                                                   \
    ((void) log_object_internal(LOG_WARNING, 0, __FILE__, __LINE__, __func__, "INTERFACE=", ifname, nullptr, \
                                nullptr, __VA_ARGS__))
// Generated addresses are refused and mended in silence.
#define warn_if_static(...) (is_static ? log_interface_warning(ifname, __VA_ARGS__) : (void) 0)

static int verify_ethernet_address(const char *ifname, bool is_static, hw_addr_data *address) {
    constexpr uint8_t MULTICAST = 1, LOCALLY_ADMINISTERED = 2;
    uint8_t *bytes = address->bytes;
    if (memeqbyte(0, bytes, ETH_ALEN)) {
        warn_if_static("Specified MAC address is null, refusing.");
        return -EINVAL;
    }
    // Must come before the multicast check: a broadcast address has that bit too and would be
    // turned into fe:ff:ff:ff:ff:ff instead of being refused.
    if (memeqbyte(0xff, bytes, ETH_ALEN)) {
        warn_if_static("Specified MAC address is broadcast, refusing.");
        return -EINVAL;
    }
    if (bytes[0] & MULTICAST) {
        warn_if_static("Specified MAC address has the multicast bit set, clearing the bit.");
        bytes[0] &= static_cast<uint8_t>(~MULTICAST);
    }
    // Marks a generated address as not assigned by a manufacturer; a configured one keeps the bit
    // as given. A generated first byte 0x5d becomes 0x5c above and 0x5e here.
    if (!is_static)
        bytes[0] |= LOCALLY_ADMINISTERED;
    return 0;
}

static int verify_infiniband_address(const char *ifname, bool is_static, const hw_addr_data *current,
                                     hw_addr_data *address) {
    constexpr size_t LENGTH = 20, FIXED = 12;
    check(current && current->length == LENGTH);
    uint8_t *bytes = address->bytes;
    if (!memeqbyte(0, bytes, FIXED) || memcmp(bytes, current->bytes, FIXED) != 0)
        warn_if_static("Only the last 8 bytes of the InifniBand MAC address can be changed, "
                       "ignoring the first 12 bytes.");
    // Checked before the fixed part is filled in, and on the last 8 bytes alone, because they are
    // all that the caller can choose.
    if (memeqbyte(0, bytes + FIXED, LENGTH - FIXED)) {
        warn_if_static("The last 8 bytes of the InfiniBand MAC address cannot be null, refusing.");
        return -EINVAL;
    }
    // The first 12 bytes are taken from the current address whatever was given, so the result
    // differs from it in the last 8 at most.
    memcpy(bytes, current->bytes, FIXED);
    return 0;
}

int net_verify_hardware_address(const char *ifname, bool is_static, uint16_t iftype,
                                const hw_addr_data *infiniband_address, hw_addr_data *address) {
    check(address);
    // An empty address means that none is wanted, which is fine for any interface type.
    if (address->length == 0)
        return 0;
    const size_t expected = arphrd_to_hw_addr_len(iftype);
    // The checks below read and write a fixed number of bytes, so the length has to be right
    // before they run.
    if (address->length != expected) {
        warn_if_static("Specified MAC address with invalid length (%zu, expected %zu), refusing.",
                       address->length, expected);
        return -EINVAL;
    }
    // For InfiniBand the current address must be given, 20 bytes long; for Ethernet it isn't used
    // and may be NULL.
    switch (iftype) {
    case ARPHRD_ETHER:
        return verify_ethernet_address(ifname, is_static, address);
    case ARPHRD_INFINIBAND:
        return verify_infiniband_address(ifname, is_static, infiniband_address, address);
    default:
        warn_if_static("Unsupported interface type %s%u to set MAC address, refusing.",
                       or_none(arphrd_to_name(iftype)), iftype);
        return -EINVAL;
    }
}
