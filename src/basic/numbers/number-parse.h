#pragma once
// Strict readers of numbers, sizes and percentages: the whole text has to be one. They store their result
// only on success; -EINVAL is bad syntax, -ERANGE a value out of range.
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <net/if.h>
#include <stddef.h>
#include <stdint.h>
#include <sys/types.h>

// Added to the base. Base 0 takes it from the text: "0x", "0o" or just "0", and "0b".
constexpr unsigned SAFE_ATO_NO_LEADING_SPACE = 1u << 28;
constexpr unsigned SAFE_ATO_NO_LEADING_ZERO = 1u << 29;
constexpr unsigned SAFE_ATO_NO_SIGN = 1u << 30;
constexpr unsigned SAFE_ATO_ALL_FLAGS =
    SAFE_ATO_NO_LEADING_SPACE | SAFE_ATO_NO_LEADING_ZERO | SAFE_ATO_NO_SIGN;
constexpr unsigned SAFE_ATO_MASK_FLAGS(unsigned base) { return base & ~SAFE_ATO_ALL_FLAGS; }

enum FormatBytesFlags : unsigned {
    FORMAT_BYTES_IEC = 1u << 0, // powers of 1024
    FORMAT_BYTES_TENTHS = 1u << 1,
    FORMAT_BYTES_SUFFIX_B = 1u << 2,
};
CV_FLAGS(FormatBytesFlags);
constexpr size_t FORMAT_BYTES_MAX = 16;

enum FormatIfnameFlags : unsigned {
    FORMAT_IFNAME_FALLBACK_INDEX = 1u << 0,
    FORMAT_IFNAME_FALLBACK_PERCENT = 1u << 1, // "%7"
};
CV_FLAGS(FormatIfnameFlags);

CV_API_BEGIN
int parse_boolean(const char *text);                                         // 1, 0 or -EINVAL
int parse_tristate_full(const char *text, const char *unset_word, int *ret); // *ret is -1, 0 or 1

int safe_atou_full(const char *text, unsigned base_and_flags, unsigned *ret);
int safe_atollu_full(const char *text, unsigned base_and_flags, uint64_t *ret);
int safe_atou8_full(const char *text, unsigned base_and_flags, uint8_t *ret);
int safe_atou16_full(const char *text, unsigned base_and_flags, uint16_t *ret);
int safe_atou_bounded(const char *text, unsigned min, unsigned max, unsigned *ret);
int safe_atoi(const char *text, int *ret);
int safe_atoi16(const char *text, int16_t *ret);
int safe_atolli(const char *text, int64_t *ret);
int safe_atod(const char *text, double *ret);

int parse_mode(const char *text, mode_t *ret);
int parse_range(const char *text, unsigned *lower, unsigned *upper);
int parse_ip_port_range(const char *text, uint16_t *low, uint16_t *high);
int parse_ip_port(const char *text, uint16_t *ret);
int parse_ip_prefix_length(const char *text, int *ret);
int parse_ifindex(const char *text); // these three return the value
int parse_errno(const char *text);
int parse_fd(const char *text);
int parse_nice(const char *text, int *ret);
int parse_pid(const char *text, pid_t *ret);
int parse_oom_score_adjust(const char *text, int *ret);
int parse_sector_size(const char *text, uint64_t *ret);
int parse_loadavg_fixed_point(const char *text, uint64_t *ret);
int store_loadavg_fixed_point(uint64_t whole, uint64_t hundredths, uint64_t *ret);
int parse_fractional_part_u(const char **cursor, size_t digits, unsigned *ret);
int parse_size(const char *text, uint64_t base, uint64_t *ret);
int parse_mtu(int family, const char *text, uint32_t *ret);

// These return the value. Bounded forms refuse more than the whole.
int parse_percent_unbounded(const char *text);
int parse_percent(const char *text);
int parse_permille_unbounded(const char *text);
int parse_permille(const char *text);
int parse_permyriad_unbounded(const char *text);
int parse_permyriad(const char *text);
uint32_t permyriad_to_uint32(int permyriad); // the same share of UINT32_MAX

char *format_bytes_full(char *buffer, size_t size, uint64_t bytes, FormatBytesFlags flags);
int format_ifname_full(int ifindex, FormatIfnameFlags flags, char buffer[IF_NAMESIZE]);
int format_ifname_full_alloc(int ifindex, FormatIfnameFlags flags, char **ret);
CV_API_END

inline int parse_tristate(const char *text, int *ret) { return parse_tristate_full(text, nullptr, ret); }
inline int safe_atou(const char *text, unsigned *ret) { return safe_atou_full(text, 0, ret); }
inline int safe_atollu(const char *text, uint64_t *ret) { return safe_atollu_full(text, 0, ret); }
inline int safe_atou8(const char *text, uint8_t *ret) { return safe_atou8_full(text, 0, ret); }
inline int safe_atou16(const char *text, uint16_t *ret) { return safe_atou16_full(text, 0, ret); }

// For messages: log_info("%s free", format_bytes(size).text)
struct BytesText {
    char text[FORMAT_BYTES_MAX];
};
inline BytesText format_bytes(uint64_t bytes) {
    BytesText result{};
    format_bytes_full(result.text, sizeof(result.text), bytes,
                      FORMAT_BYTES_IEC | FORMAT_BYTES_TENTHS | FORMAT_BYTES_SUFFIX_B);
    return result;
}
