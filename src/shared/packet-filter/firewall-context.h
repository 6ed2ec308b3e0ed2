#pragma once
// Changes the packet filter: address translation for networks and containers, and the sets that settings
// name.
#include "basic/net/ip-address.h"
#include "basic/text/name-table.h"
#include "fundamental/api.h"

#include <errno.h>
#include <stddef.h>
#include <stdint.h>

struct FirewallContext;

enum FirewallBackend : int {
    FW_BACKEND_NONE,
    FW_BACKEND_NFTABLES,
    _FW_BACKEND_MAX,
    _FW_BACKEND_INVALID = -EINVAL,
};

CV_API_BEGIN
DECLARE_NAMES(firewall_backend, FirewallBackend);

int fw_ctx_new(FirewallContext **ret);
// Succeeds also where there is no packet filter.
int fw_ctx_new_full(FirewallContext **ret, bool init_tables);
FirewallContext *fw_ctx_free(FirewallContext *ctx);
size_t fw_ctx_get_reply_callback_count(FirewallContext *ctx);

int fw_add_masquerade(FirewallContext **ctx, bool add, int af, const in_addr_union *source,
                      unsigned prefixlen);
int fw_add_local_dnat(FirewallContext **ctx, bool add, int af, int protocol, uint16_t local_port,
                      const in_addr_union *remote, uint16_t remote_port,
                      const in_addr_union *previous_remote);

// The same for a context whose backend is known, and how it gets its connection.
int fw_nftables_init(FirewallContext *ctx);
int fw_nftables_init_full(FirewallContext *ctx, bool init_tables);
void fw_nftables_exit(FirewallContext *ctx);
int fw_nftables_add_masquerade(FirewallContext *ctx, bool add, int af, const in_addr_union *source,
                               unsigned prefixlen);
int fw_nftables_add_local_dnat(FirewallContext *ctx, bool add, int af, int protocol, uint16_t local_port,
                               const in_addr_union *remote, uint16_t remote_port,
                               const in_addr_union *previous_remote);

// Elements of any set. -EOPNOTSUPP: there is no packet filter.
int nft_set_element_modify_any(FirewallContext *ctx, bool add, int nfproto, const char *table,
                               const char *set, const void *element, size_t size);
int nft_set_element_modify_ip(FirewallContext *ctx, bool add, int nfproto, int af, const char *table,
                              const char *set, const in_addr_union *address);
int nft_set_element_modify_iprange(FirewallContext *ctx, bool add, int nfproto, int af, const char *table,
                                   const char *set, const in_addr_union *source, unsigned prefixlen);
CV_API_END
