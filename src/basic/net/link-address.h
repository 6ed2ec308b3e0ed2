/*
 * Declares a hardware address of variable length with its conversions, and the same for the fixed
 * ether_addr. Texts go into buffers of the caller, sized by the constants here; hw_addr_text
 * brings its own buffer along for use within one expression.
 */
#pragma once
// Hardware addresses of network links, up to 32 bytes long, and the 6 bytes of Ethernet.
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <net/ethernet.h>
#include <stddef.h>
#include <stdint.h>

struct hash_ops;
struct SiphashState;

constexpr size_t HW_ADDR_MAX_SIZE = 32;
// Two digits and a separator for each byte; the last byte has no separator, and its place goes to
// the NUL.
constexpr size_t HW_ADDR_TO_STRING_MAX = 3 * HW_ADDR_MAX_SIZE;
constexpr size_t ETHER_ADDR_TO_STRING_MAX = 3 * ETH_ALEN;

// Only the first length bytes belong to the address: comparing, hashing and printing ignore the
// rest.
struct hw_addr_data {
    size_t length;
    uint8_t bytes[HW_ADDR_MAX_SIZE];
};

enum HwAddrStringFlags : unsigned {
    HW_ADDR_STRING_NO_SEPARATOR = 1u << 0,
};
CV_FLAGS(HwAddrStringFlags);

CV_API_BEGIN
hw_addr_data *hw_addr_set(hw_addr_data *ret, const void *bytes, size_t length);
int hw_addr_compare(const hw_addr_data *a, const hw_addr_data *b);
void hw_addr_hash_func(const hw_addr_data *address, SiphashState *state);
char *hw_addr_to_string_full(const hw_addr_data *address, HwAddrStringFlags flags,
                             char buffer[HW_ADDR_TO_STRING_MAX]);
// Expected length 0: that of any link or IP address, SIZE_MAX: any.
int parse_hw_addr_full(const char *text, size_t expected_length, hw_addr_data *ret);

int ether_addr_compare(const ether_addr *a, const ether_addr *b);
char *ether_addr_to_string(const ether_addr *address, char buffer[ETHER_ADDR_TO_STRING_MAX]);
int ether_addr_to_string_alloc(const ether_addr *address, char **ret);
int parse_ether_addr(const char *text, ether_addr *ret);

extern const hash_ops hw_addr_hash_ops;
extern const hash_ops hw_addr_hash_ops_free;
extern const hash_ops ether_addr_hash_ops;
extern const hash_ops ether_addr_hash_ops_free;
CV_API_END

// For messages: log_info("New link %s", hw_addr_text(&link->address).text)
struct HwAddrText {
    char text[HW_ADDR_TO_STRING_MAX];
};
// The text lives inside the returned object. As a temporary it lasts until the end of the full
// expression, long enough for a log call, but a pointer to it must not be kept.
inline HwAddrText hw_addr_text(const hw_addr_data *address) {
    HwAddrText result;
    hw_addr_to_string_full(address, HwAddrStringFlags{}, result.text);
    return result;
}
